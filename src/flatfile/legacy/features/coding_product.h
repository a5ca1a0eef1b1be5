// The protein that a coding region makes, and what its record says.
#pragma once

#include <optional>
#include <string>

#include "flatfile/legacy/entries.h"

namespace quorl {

// The residues of the product as its record has them; none when it isn't loaded.
std::optional<std::string> GetProductFromCDS(const Awp& run, const SeqFeat& coding_region);
bool ProductIsLocal(const VQEntry& entry, const SeqFeat& coding_region);
// Does the coding region translate to these residues? An unknown end doesn't count.
bool CompareTranslation(const SeqFeat& coding_region, std::string residues);

// How the coding region and its product agree, when the record marks a conflict.
enum class Conflict { none, unknown, confirmed };
// Adds the protein's names to the gene, and comments, methods and sources to the notes.
void GatherProductGeneInfo(const Awp& run, SortStruct& from, Conflict conflict);

}  // namespace quorl
