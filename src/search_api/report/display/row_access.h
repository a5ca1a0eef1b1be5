// Questions of viewers to the rows that they show: what a row is made of, and which row or line
// shows an item of a record.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "search_api/report/display/feature_rows.h"
#include "search_api/report/display/text_rows.h"

namespace quorl {

// A piece of a row: letters that follow each other, or none.
struct AlignSeg {
  enum Kind : uint8_t { kGap = 1, kAligned = 2, kInsertion = 3 } kind;
  int32_t left, right;  // columns, inclusive; an insertion takes those that it would have
  int32_t from, to;     // on the row's sequence, 0-based, inclusive; -1 for a gap
  std::vector<FeatNode> features;  // what lies there, with columns in place of positions
};
std::vector<AlignSeg> segments_of(const AlignNode& row);
// The columns of what a segment of the row has of the positions from..to.
FeatInterval columns_of(const AlignNode& row, const AlignSeg& segment, int32_t from, int32_t to);
// Orders the features of each segment.
void SortAlignmentFeature(std::vector<AlignSeg>& segments, const FeatureOrder& order);

// Marks the features of a row's sequence below the row, in place of those that it had, with short
// labels. False when the order hides all of them, or the sequence can't be had.
bool CollectFeatureForAlign(AlignNode& row, const FeatureOrder& order);
// The same with labels that tell, by subtype, what FeatDefLabel() has for that kind; from 4 on
// there is none.
bool CollectAlignFeature(AlignNode& row, const FeatureOrder& order,
                         std::span<const uint8_t, 256> label_types);

// Notes in a row where it has other letters than the master.
void CollectMismatchForAlign(AlignNode& row, const AlignNode& master, bool is_protein);

int32_t GetAlignLengthFromAlignNode(const AlignNode& row);  // with its insertions
// What is aligned of the row's sequence, as a new interval; null for none.
SeqLoc* CollectSeqLocFromAlignNode(const AlignNode& row);

// The row of a sequence, by its place (from 0), itself, or only its identifier or strand.
std::optional<size_t> AlignNodeIndex(std::span<const AlignNode> rows, const ItemNumbers& sequence);
const AlignNode* AlignNodeFind(std::span<const AlignNode> rows, const ItemNumbers& sequence);
const SeqId* SeqIdFromAlignNode(std::span<const AlignNode> rows, const ItemNumbers& sequence);
uint8_t StrandFromAlignNode(std::span<const AlignNode> rows, const ItemNumbers& sequence);

// The first line that shows the sequence or feature; null for none.
const TextAlignBuf* TextAlignBufFind(std::span<const TextAlignBuf> lines, const ItemNumbers& item);
// Of the lines with letters those from one number to another, from 0, to be compared: at least two.
std::vector<std::string_view> buf2array(std::span<const TextAlignBuf> lines, size_t from,
                                        size_t to);

}  // namespace quorl
