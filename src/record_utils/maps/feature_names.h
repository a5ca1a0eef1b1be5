// What maps write beside a feature: a short name of its content, or else of its kind.
#pragma once

#include <optional>
#include <string>

#include "objects/forward.h"

namespace quorl {

// An apostrophe stands for an end that is not on the sequence, as in "'geneA". Empty for a feature
// without a kind.
std::string label_feature(const SeqFeat& feature);

struct GeneNames {
  std::string locus, synonyms;  // with blanks between them; both empty for other features
};
GeneNames get_gene_syn(const SeqFeat& feature);

struct FeatureIdName {
  std::string name, database;  // a local name has no database
};
std::optional<FeatureIdName> get_feat_id(const FeatId& id);  // only names, not numbers

}  // namespace quorl
