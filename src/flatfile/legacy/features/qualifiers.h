// The qualifiers that a printed feature has besides those of its own data.
#pragma once

#include <cstdint>
#include <string>

#include "flatfile/legacy/entries.h"

namespace quorl {

// Copies the feature's own qualifiers, but for those that come from its gene.
void GetNonGeneQuals(const Awp& run, const SeqFeat& feature, PrintedFeature& to, NoteStruct& notes);
// Adds what comes from gene, notes, product, cross-references and citations.
void ComposeVQQuals(const Awp& run, const VQEntry& entry, SortStruct& from, PrintedFeature& to);
void ComposeCodeBreakQuals(const Awp& run, const VQEntry& entry, SortStruct& from,
                           PrintedFeature& to);
void GetGeneticCode(const SeqFeat& coding_region, PrintedFeature& to);
// Makes the mark of a partial feature tell only what its location doesn't.
void LookForPartialImpFeat(PrintedFeature& feature);

// Cross-references, "FLYBASE:FBgn0000001".
bool is_known_database(const char* name);
std::string reference_text(const Dbtag& tag);  // empty when it names nothing
void GetDBXrefFromGene(const GeneRef& gene, PrintedFeature& to);
// Those of the feature that its kind and the mode allow.
void Add_dbxref(const Awp& run, const SeqFeat& feature, PrintedFeature& to);

}  // namespace quorl
