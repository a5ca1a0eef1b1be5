// Gapped alignment from a start point in one direction, by the X-drop rule: paths that fall further
// than the drop-off below the best score are given up.
#pragma once

#include <cstdint>
#include <utility>
#include <vector>

namespace quorl {

struct GapAlignBlk;

// What the best alignment gives, and how many letters of both sequences it covers.
struct XDropExtent {
  int32_t score = 0;
  int32_t first = 0, second = 0;
};

// Aligns `first` with `second` by the costs and scores of `align`. Forward, both are passed one
// letter before the first one to align, so that letters count from 1. With `reverse_sequence` they
// are the stretches before the start point, read from their ends. The letter past either end of
// `second` may be read, whatever it is.
//
// A position-specific matrix is read from the row after `query_offset` on; backwards with
// `reversed`, which is for sequences that were reversed before. The operations (see
// core/edit_script.h) are appended; none are found without `operations`, which is faster.
XDropExtent SEMI_G_ALIGN_EX(const uint8_t* first, const uint8_t* second, int32_t first_length,
                            int32_t second_length, std::vector<int32_t>* operations,
                            GapAlignBlk* align, int32_t query_offset, bool reversed,
                            bool reverse_sequence);

// The same for sequences that are read forward.
XDropExtent SEMI_G_ALIGN(const uint8_t* first, const uint8_t* second, int32_t first_length,
                         int32_t second_length, std::vector<int32_t>* operations,
                         GapAlignBlk* align, int32_t query_offset, bool reversed);

// Score only, from the seed to the left, which takes part, and behind it and its run to the right.
std::pair<XDropExtent, XDropExtent> align_both_ways(GapAlignBlk* align);

// Score only, with a second sequence of four bases a byte. The start point is the last base of a
// byte: forward that byte is passed, with `reverse` the whole sequence up to it.
XDropExtent ALIGN_packed_nucl(const uint8_t* query, const uint8_t* packed_subject,
                              int32_t query_length, int32_t subject_length, GapAlignBlk* align,
                              bool reverse);

}  // namespace quorl
