// Locations for similarity searches: the strand to search, the letters there, and locations that a
// person names in short.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

// Sets the strand of an interval; false for any other location.
bool Change_Loc_Strand(SeqLoc* location, uint8_t strand);

// Whether both strands are to be searched. A protein has one: its location is corrected.
bool check_strand_mol(SeqLoc* location, bool* is_nucleotide);

// The letters of a whole sequence or an interval. What is no letter becomes A, and with
// `only_bases` what is no single base. An interval loses as many positions at its left end on the
// minus strand, else at its right end, as the sequence has no letters for.
std::string make_sim_seq(SeqLoc* location, bool only_bases);

// A stretch of a sequence, from 0, both ends included.
struct NamedStretch {
  std::string name;
  int32_t from = 0;
  int32_t to = -1;  // -1: to the end
  uint8_t strand;
};
// From "NAME|FROM|TO|STRAND", with positions from 1 and "+" or "-"; the name alone is enough.
NamedStretch parse_buf_val(std::string_view text);
// What stands before the last "."; none without one.
std::optional<std::string> get_local_seq_name(std::string_view name);

// The stretch as an interval on its sequence, which is locked in memory; null when there is none. A
// name with a "." is that of a local sequence; a number is a kx number.
SeqLoc* prepare_align_data(std::string_view text);

}  // namespace quorl
