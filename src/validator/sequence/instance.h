// A sequence by itself: identifiers, representation, residues, the parts that it is built from, and
// its history.
#pragma once

#include "validator/state.h"

namespace quorl {

void ValidateBioseqInst(ValidStruct* state, Bioseq* sequence);
void ValidateBioseqHist(ValidStruct* state, const Bioseq* sequence);

// What the steps of the check know of the sequence.
struct InstanceCheck {
  ValidStruct* state;
  Bioseq* sequence;
  const SeqDescr* molinfo_item;  // null for none
  const MolInfo* info;           // the same
  bool is_contig;                // a curated one: NT or NC
  bool is_chromosome;            // NC

  // Keywords of high-throughput records.
  bool active_finishing = false, draft = false, full_top = false, prefinished = false;

  uint8_t tech() const;             // TECH_..., 0 for unknown
  bool is_high_throughput() const;  // of an unfinished phase, or finished
};

// residues.cpp. False when the check of this sequence ends here.
bool check_stored_data(InstanceCheck& check);
bool check_ns_beside_gaps(InstanceCheck& check);
void check_runs_of_n(InstanceCheck& check);
void check_ends(InstanceCheck& check);
int32_t CountAdjacentNsInInterval(Bioseq* sequence, int32_t from, int32_t to);

// assembly.cpp
void check_segments(InstanceCheck& check);
void CheckSegBspAgainstParts(InstanceCheck& check);
void check_delta_parts(InstanceCheck& check);
void CheckDeltaForReuse(InstanceCheck& check);
void check_delta_gaps(InstanceCheck& check);

// titles.cpp
void check_keywords(InstanceCheck& check);
void check_phase_and_length(InstanceCheck& check);
void check_titles(InstanceCheck& check);

const char* representation_name(uint8_t repr);

}  // namespace quorl
