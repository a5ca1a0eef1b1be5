// A first look over a record: what the checks of its parts need to know of the whole.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "validator/state.h"

namespace quorl {

// Counted once for a run.
struct Tally {
  int misplaced_features = 0, misplaced_graphs = 0;
  int genes = 0, gene_xrefs = 0;
  int tpa_with_history = 0, tpa_without_history = 0;
  bool has_kx = false, location_has_kx = false, product_has_kx = false;
  bool no_publication = true, no_source = true;
  bool has_population = false;  // a set of the same sequence from many
  bool is_product_set = false;  // a genome with all that it makes
};

// Counts all that the entity has. Publications and sources are looked for in the entry and, with
// its siblings, in those behind it.
Tally tally_of(SeqEntry* entry, uint16_t entity, bool with_siblings);
// Which databases and kinds of records there are.
void note_record_kind(ValidStruct* state, SeqEntry* entry, Tally* tally);

// For one entry: what it has, and the texts by which its publications are compared.
void note_contents(ValidStruct* state, SeqEntry* entry);
void SetPubScratchData(ValidStruct* state, SeqEntry* entry);
// Each feature gets the gene, mRNA and coding region before it; the first that follow belong to a
// gene that has none yet.
void SetupFeatureScratchData(ValidStruct* state, Bioseq* sequence);

}  // namespace quorl
