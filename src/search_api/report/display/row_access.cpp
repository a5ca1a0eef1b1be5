/*
 * Answers questions about a row by walking over its letters and insertions. segments_of() splits
 * the row into gaps, aligned runs and insertions and keeps count of the sequence position on the
 * way, and columns_of() turns positions within such a piece back into columns. Features have to be
 * collected into a row before it is split, since the segments get copies of those that the row has
 * by then. The lookups by item numbers take the first match.
 */
#include "search_api/report/display/row_access.h"

#include <algorithm>
#include <array>

#include "objects/features/feature.h"
#include "objects/features/feature_label.h"
#include "objects/registry_hooks.h"
#include "objmgr/bioseq_lock.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr size_t kShortLabel = 10;

bool is_one_of(char letter, std::string_view letters) {
  return letters.find(letter) != letters.npos;
}

// Expects a segment with positions, so segments_of() calls it after from and to are set and not
// for gaps. Parts outside the segment are dropped, and a feature without any part left is dropped
// too.
std::vector<FeatNode> features_on(const AlignNode& row, const AlignSeg& segment) {
  std::vector<FeatNode> features;
  for (const FeatNode& feature : row.features) {
    std::vector<FeatInterval> parts;
    for (const FeatInterval& part : feature.parts) {
      if (part.to < segment.from || part.from > segment.to) continue;
      parts.push_back(columns_of(row, segment, part.from, part.to));
    }
    // The copy keeps the label and the other fields of the feature, but its parts now count
    // columns, so they can't be compared with those in row.features.
    if (!parts.empty()) features.emplace_back(feature).parts = std::move(parts);
  }
  return features;
}

}  // namespace

std::vector<AlignSeg> segments_of(const AlignNode& row) {
  const AlignedRow& sequence = row.sequence;
  const bool reversed = sequence.reversed();
  // The walk goes from left to right, and on a reversed row the leftmost letter has the highest
  // position, so it starts at `to` and counts down.
  int32_t next = reversed ? sequence.to : sequence.from;
  std::vector<AlignSeg> segments;
  // Appends a segment and moves `next` past its letters. With 10 letters on a reversed row and
  // next = 99, the segment gets 90..99 and next becomes 89. A translated row takes three positions
  // for each letter. Without letters from and to stay -1 and next doesn't move.
  const auto add = [&](AlignSeg::Kind kind, int32_t left, int32_t columns, int32_t letters) {
    AlignSeg& segment = segments.emplace_back(AlignSeg{kind, left, left + columns - 1, -1, -1, {}});
    if (letters == 0) return;
    const int32_t positions = sequence.translated() ? 3 * letters : letters;
    segment.from = reversed ? next - positions + 1 : next;
    segment.to = segment.from + positions - 1;
    next = reversed ? segment.from - 1 : segment.to + 1;
    segment.features = features_on(row, segment);
  };

  auto insertion = row.insertions.begin();
  for (int32_t column = row.column, end = row.end_column(); column < end;) {
    // Insertions come before the letter at their column, so they are handled first. This also
    // leaves the next insertion to the right of `column`, which makes sure that the run below
    // takes at least one column.
    for (; insertion != row.insertions.end() && insertion->column <= column; ++insertion) {
      const auto size = int32_t(insertion->letters.size());
      if (size == 0) {
        // An insertion without letters shows nothing, but the sequence goes on from another
        // position after it.
        next = insertion->position;
      } else {
        add(AlignSeg::kInsertion, column, size, size);
      }
    }
    const auto at = [&](int32_t place) { return sequence.letters[place - row.column]; };
    const bool is_gap = at(column) == '-';
    // A run stops where the next insertion belongs, even in the middle of aligned letters, as the
    // positions on both sides don't follow each other.
    const int32_t limit =
        insertion == row.insertions.end() ? end : std::min(insertion->column, end);
    const int32_t left = column;
    int32_t letters = 0;
    for (; column < limit && (at(column) == '-') == is_gap; ++column) {
      // Blanks share a run with letters but use up no position. A run of nothing but blanks ends
      // up as a gap.
      letters += !is_gap && at(column) != ' ';
    }
    add(letters == 0 ? AlignSeg::kGap : AlignSeg::kAligned, left, column - left, letters);
  }
  return segments;
}

// The positions must overlap the segment, and are first cut to it. A translated segment has three
// positions for each column: with columns 0..9 for positions 100..129, the range 103..105 gives
// first = 3 and end = 6, thus column 1 alone.
FeatInterval columns_of(const AlignNode& row, const AlignSeg& segment, int32_t from, int32_t to) {
  from = std::max(from, segment.from);
  to = std::min(to, segment.to);
  // The products below can exceed 32 bits on long segments.
  const int64_t columns = int64_t{segment.right} - segment.left + 1;
  const int64_t positions = int64_t{segment.to} - segment.from + 1;
  const int64_t first = row.sequence.reversed() ? segment.to - to : from - segment.from;
  const int64_t end = first + to - from + 1;
  // The left end is rounded down and the right end up, so a codon that is covered in part still
  // gets its column: position 104 alone gives 40 / 30 = 1 on the left and (50 + 29) / 30 - 1 = 1
  // on the right.
  return {int32_t(segment.left + first * columns / positions),
          int32_t(segment.left + (end * columns + positions - 1) / positions - 1)};
}

void SortAlignmentFeature(std::vector<AlignSeg>& segments, const FeatureOrder& order) {
  for (AlignSeg& segment : segments) SortFeatNode(segment.features, order);
}

bool CollectAlignFeature(AlignNode& row, const FeatureOrder& order,
                         std::span<const uint8_t, 256> label_types) {
  const AlignedRow& aligned = row.sequence;
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(aligned.id));
  // Both failures return before row.features is touched, so the row keeps the features that it
  // had.
  if (!sequence || std::ranges::count(order.rank, 0) == std::ssize(order.rank)) return false;
  row.features = FeaturesOfSequence().CollectFeatureForAlignNode(sequence.get(), aligned.from,
                                                                 aligned.to, order);
  for (FeatNode& feature : row.features) {
    if (!feature.codons.empty()) continue;  // named after their sequence
    const uint8_t type = label_types[feature.subtype];
    char label[kShortLabel] = "";
    const auto* record = static_cast<const SeqFeat*>(
        GetPointerForIDs(feature.item.entity, feature.item.item_id, OBJ_SEQFEAT));
    // From type 4 on, or when the record isn't found, the buffer stays an empty string and the
    // feature gets an empty label.
    if (record && type < 4) FeatDefLabel(record, label, sizeof label, type);
    feature.label = label;
  }
  return true;
}

bool CollectFeatureForAlign(AlignNode& row, const FeatureOrder& order) {
  std::array<uint8_t, 256> label_types;
  label_types.fill(1);
  return CollectAlignFeature(row, order, label_types);
}

void CollectMismatchForAlign(AlignNode& row, const AlignNode& master, bool is_protein) {
  constexpr std::string_view kNoLetters = "- ?", kBases = "ACGT";
  row.record.mismatches.clear();
  // Only columns that both rows reach are compared. Each row has its own first column, hence the
  // two different offsets into the letters.
  const int32_t end = std::min(row.end_column(), master.end_column());
  for (int32_t column = std::max(row.column, master.column); column < end; ++column) {
    const char letter = row.sequence.letters[column - row.column];
    const char own = master.sequence.letters[column - master.column];
    // Gaps, blanks and question marks on either side don't count as mismatches. In a nucleotide
    // row an N against an A is noted, but as ambiguous.
    if (letter == own || is_one_of(letter, kNoLetters) || is_one_of(own, kNoLetters)) continue;
    row.record.mismatches.push_back({column, !is_protein && !is_one_of(letter, kBases)});
  }
}

int32_t GetAlignLengthFromAlignNode(const AlignNode& row) {
  size_t length = row.sequence.letters.size();
  for (const Insertion& insertion : row.insertions) length += insertion.letters.size();
  return int32_t(length);
}

SeqLoc* CollectSeqLocFromAlignNode(const AlignNode& row) {
  int32_t from = INT32_MAX, to = -1;
  for (const AlignSeg& segment : segments_of(row)) {
    // Insertions are left out of the search for the ends, though the interval runs from the lowest
    // to the highest aligned position and so covers those in between.
    if (segment.kind != AlignSeg::kAligned) continue;
    from = std::min(from, segment.from);
    to = std::max(to, segment.to);
  }
  if (to < 0) return nullptr;
  return SeqLocIntNew(from, to, row.sequence.reversed() ? STRAND_MINUS : STRAND_PLUS,
                      row.sequence.id);
}

std::optional<size_t> AlignNodeIndex(std::span<const AlignNode> rows, const ItemNumbers& sequence) {
  const AlignNode* row = AlignNodeFind(rows, sequence);
  // The pointer points into `rows`, so its distance from the start is the index.
  return row ? std::optional(size_t(row - rows.data())) : std::nullopt;
}

const AlignNode* AlignNodeFind(std::span<const AlignNode> rows, const ItemNumbers& sequence) {
  const auto found = std::ranges::find_if(
      rows, [&](const AlignNode& row) { return row.record.sequence == sequence; });
  return found == rows.end() ? nullptr : &*found;
}

const SeqId* SeqIdFromAlignNode(std::span<const AlignNode> rows, const ItemNumbers& sequence) {
  const AlignNode* row = AlignNodeFind(rows, sequence);
  return row ? row->sequence.id : nullptr;
}

// A sequence that isn't found gives STRAND_UNKNOWN, just like a row with that strand. Use
// AlignNodeFind() to tell them apart.
uint8_t StrandFromAlignNode(std::span<const AlignNode> rows, const ItemNumbers& sequence) {
  const AlignNode* row = AlignNodeFind(rows, sequence);
  return row ? row->sequence.strand : uint8_t{STRAND_UNKNOWN};
}

const TextAlignBuf* TextAlignBufFind(std::span<const TextAlignBuf> lines, const ItemNumbers& item) {
  const auto found = std::ranges::find(lines, item, &TextAlignBuf::item);
  return found == lines.end() ? nullptr : &*found;
}

std::vector<std::string_view> buf2array(std::span<const TextAlignBuf> lines, size_t from,
                                        size_t to) {
  std::vector<std::string_view> letters;
  // `to` is inclusive, so 0 and 2 give up to three lines, and equal numbers give none.
  if (to <= from) return letters;
  size_t number = 0;
  for (const TextAlignBuf& line : lines) {
    // Feature lines don't take a number. Lines of inserted letters do, since text_rows.cpp lists
    // them as letters.
    if (line.is_feature) continue;
    if (number >= from && number <= to) letters.push_back(line.letters);
    ++number;
  }
  return letters;
}

}  // namespace quorl
