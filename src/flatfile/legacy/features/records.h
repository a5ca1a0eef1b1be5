// The features of an entry as they are kept until they are printed.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "flatfile/report.h"
#include "objects/features/feature.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

// What a gene, and the protein names of a feature, add to its qualifiers.
struct GeneStruct {
  std::string name;     // the symbol, else the description
  std::string synonym;  // the first one
  std::vector<std::string> products, standard_names, ec_numbers, functions;
  std::string map;
  bool pseudo = false;                 // the gene or the feature
  const GeneRef* reference = nullptr;  // belongs to the record
};

// The parts of a feature's /note, in order.
struct NotePart {
  std::string prefix;  // or empty
  std::string text;
};
using NoteStruct = std::vector<NotePart>;

// One feature to print.
struct SortStruct {
  const SeqFeat* feature = nullptr;
  Owned<SeqFeat, SeqFeatFree> made;           // the same, when this generator made it
  Owned<SeqLoc, SeqLocFree> mapped_location;  // on the printed sequence; null for the feature's
  // Of code breaks or an anticodon, mapped; null for those that lie elsewhere.
  std::vector<Owned<SeqLoc, SeqLocFree>> extra_locations;
  int32_t start = 0;  // on the printed sequence
  ItemRef item;
  bool duplicate = false;
  GeneStruct gene;
  NoteStruct notes;

  const SeqLoc* location() const {
    return mapped_location ? mapped_location.get() : feature->location;
  }
};
using FeatureList = std::vector<SortStruct>;

// The features of an entry by what becomes of them, each list in the order of the feature table.
struct OrganizeFeat {
  FeatureList main;                // printed in the feature table
  FeatureList genes;               // that others look for theirs in
  FeatureList comments;            // about the whole sequence
  FeatureList organisms;           // older records name their organism so
  FeatureList sources;             // an imported one about the whole sequence, at most
  FeatureList biological_sources;  // also in `main`
  FeatureList sites;               // "Site-ref" without a citation
  FeatureList cross_references;    // to other sequences
  NoteStruct notes;                // of the source feature
  bool loose_gene_match = true;    // features of any kind take the gene around them
};

struct PrintedQualifier {
  std::string name;
  std::optional<std::string> value;
};
using Qualifiers = std::vector<PrintedQualifier>;

// A feature as it is printed: what every other kind is converted to.
struct PrintedFeature {
  std::string key;
  std::string location_text;
  const SeqLoc *location = nullptr, *product = nullptr;  // belong to the record or the list
  std::string comment;
  Qualifiers qualifiers;
  uint8_t evidence = 0;  // 1 experimental, 2 not
  bool partial = false, pseudo = false, except = false;
};

void NoteToCharPtrStack(NoteStruct& notes, std::string_view text, std::string_view prefix = {});

// Does the list have the qualifier with that value? One without a value takes it.
bool CheckForQual(Qualifiers& list, std::string_view name, std::optional<std::string_view> value);
// Adds a qualifier unless it is there.
void AddVQQual(Qualifiers& list, std::string_view name, std::optional<std::string_view> value);
void AddVQQual(Qualifiers& list, const VQQual& own);  // of the record
// Only when the vocabulary of flat files allows it for the key.
void AddVQQualEx(const std::string& key, Qualifiers& list, const char* name,
                 std::string_view value);
VQQual* VQQualCopy(const Qualifiers& list);  // as records, for VQQualFree
bool VQQualPresent(std::string_view name, const Qualifiers& list);

}  // namespace quorl
