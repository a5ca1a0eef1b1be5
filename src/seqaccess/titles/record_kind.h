// What the identifiers, descriptors and keywords of a sequence say about the kind of record that it
// is, as far as titles depend on it.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct BioseqContext;
struct TitleSource;  // title.h

struct RecordKind {
  bool whole_genome_master = false;                          // stands for a whole shotgun project
  bool chromosome = false, mrna = false, other_rna = false;  // curated records
  bool third_party = false;
  bool is_structure = false;
  const PDBSeqId* structure = nullptr;  // the first with a chain of its own
  const PatentSeqId* patent = nullptr;
  const ObjectId* general_tag = nullptr;  // the last
  const char* general_text = nullptr;     // the last that is a text

  explicit RecordKind(const SeqId* ids);
};

struct Keywords {
  bool draft = false, cancelled = false, pooled = false;
  bool experimental = false, inferential = false, reassembly = false;

  Keywords() = default;
  explicit Keywords(const ValNode* list);
};

// The phase of a high-throughput record, or -1.
int high_throughput_phase(uint8_t technique);

// The first descriptor of a kind that holds for the sequence: its own, or one of the sets around
// it. `context` is null for a record that was never registered. `item`, unless it is null, receives
// which item of its entity the descriptor is.
const SeqDescr* GatherDescrOnBioseq(TitleSource* item, Bioseq* sequence, BioseqContext* context,
                                    int16_t kind);
// The title of a set holds for its nucleotides, not for the proteins in it.
const SeqDescr* title_descriptor(Bioseq* sequence, BioseqContext* context, const RecordKind& kind);
// Tells which item of its entity a descriptor is.
TitleSource item_of(Bioseq* sequence, const SeqDescr* descriptor);

}  // namespace quorl
