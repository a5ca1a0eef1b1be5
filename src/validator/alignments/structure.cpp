/*
 * Tests one alignment for faults of structure and returns them as a list, empty when nothing was
 * found. ValidateSeqAlignFunc hands segment types from SEGS_DENDIAG to SEGS_PACKED to
 * AlignCheck::run() and answers the others with a single fault about their type. run() works on
 * parts_, the uniform rows made at construction, and goes back to the record where those rows
 * don't hold enough. Without any part it stops at once, because later checks read parts_[0]. The
 * checks share faults_, which grows through add(), directly or by way of ValMessage, and is moved
 * out when run() ends.
 */
#include "validator/alignments/structure.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <functional>

#include "objects/alignment.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/fetched_letters.h"
#include "validator/alignments/identity.h"
#include "validator/alignments/rows.h"
#include "validator/features/product.h"
#include "validator/records.h"

namespace quorl {
namespace {

class AlignCheck {
 public:
  // Keeps references to the alignment and the options, not copies, so both must outlive the
  // object.
  AlignCheck(const SeqAlign* alignment, const AlignValOptions& options)
      : alignment_(*alignment), options_(options), parts_(rows_of(alignment)) {}

  // Meant for one call per object, since the faults are moved out at the end.
  std::vector<AlignFault> run() {
    // Held until run() returns, so that it spans every sequence lookup made by the checks below.
    const EntityScope own(alignment_.index.entity_id);
    if (parts_.empty()) {
      add(SEV_ERROR, AlignError::NullSegs, "Segs",
          "This alignment is missing all segments.  This is a non-correctable error -- look for "
          "serious formatting problems.");
      // The move is needed to avoid a copy: a member, unlike a local variable, isn't moved by a
      // plain return.
      return std::move(faults_);
    }
    // Parts are numbered from 1 here, but from 0 for Segment_Gap_In_SeqAlign below, which adds the
    // 1 itself when it writes its message.
    for (size_t i = 0; i < parts_.size(); ++i) ValidateDimSeqIds(parts_[i], long(i) + 1);
    if (options_.check_bioseqs) {
      for (const AlignRows& rows : parts_) ValidateSeqIdInSeqAlign(rows);
      ValidateSeqlengthinSeqAlign();
    }
    if (alignment_.segtype == SEGS_STD) {
      ValidateStrandInStdSeg();
    } else if (alignment_.segtype == SEGS_DENSEG) {
      // A dense segment alignment has one set of rows for the whole, so the first part is all
      // there is to check.
      ValidateStrandInPack_DenseSeg(parts_[0]);
    }
    Is_Fasta_Seqalign();
    for (size_t i = 0; i < parts_.size(); ++i) Segment_Gap_In_SeqAlign(parts_[i], long(i));
    check_identity();
    return std::move(faults_);
  }

 private:
  // The format is argument 5 and not 4, because a member function's hidden `this` counts as the
  // first.
  __attribute__((format(printf, 5, 6))) void add(int severity, AlignError kind, const char* tag,
                                                 const char* format, ...);
  // One that names a row, and says where.
  void ValMessage(AlignError kind, const AlignRows& rows, const SeqId* id, long segment);

  bool is_in_pieces() const {  // with rows of their own
    return alignment_.segtype == SEGS_DENDIAG || alignment_.segtype == SEGS_STD;
  }
  static std::string name(const SeqId* id) {
    if (!id) return "";
    return single_id_text(*id, SEQID_TEXT_FASTA_LONG);
  }
  // Names the alignment in messages by its first row that has an identifier; empty when no row has
  // one.
  static std::string context(const AlignRows& rows) {
    const auto first = std::ranges::find_if(rows.ids, std::identity{});
    return first == rows.ids.end() ? "" : seqid_text(*first, SEQID_TEXT_REPORT);
  }
  long valmsggetseqpos(long segment, const SeqId* id) const;
  long position_in_row(const AlignRows& rows, size_t row, long segment) const;

  void ValidateDimSeqIds(const AlignRows& rows, long number);
  void ValidateSeqIdInSeqAlign(const AlignRows& rows);
  void ValidateSeqlengthinSeqAlign();
  void ValidateSeqlengthInDenseDiag(const AlignRows& rows, size_t row, long number, int64_t length);
  void ValidateSeqlengthInDenseSeg(const AlignRows& rows, size_t row, int64_t length);
  void ValidateSeqlengthInPackSeg(const AlignRows& rows, size_t row, int64_t length);
  void ValidateSeqlengthInStdSeg(const StdSeg& segment, const AlignRows& rows, long number);
  void ValidateStrandInPack_DenseSeg(const AlignRows& rows);
  void ValidateStrandInStdSeg();
  void Is_Fasta_Seqalign();
  void Segment_Gap_In_SeqAlign(const AlignRows& rows, long number);
  void check_identity();

  const SeqAlign& alignment_;
  const AlignValOptions& options_;
  const std::vector<AlignRows> parts_;
  std::vector<AlignFault> faults_;
};

// The text is cut at 1023 characters, which long identifiers can reach. The tag is joined on
// afterwards and so is never cut.
void AlignCheck::add(int severity, AlignError kind, const char* tag, const char* format, ...) {
  char text[1024];
  va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text, sizeof text, format, arguments);
  va_end(arguments);
  faults_.push_back({severity, kind, std::string(tag) + ": " + text});
}

// Looks up the position itself, so callers pass just the segment number in the counting of their
// segment type. The order of the arguments differs between the formats: some name the sequence
// first, others the segment, and each list must follow its own text.
void AlignCheck::ValMessage(AlignError kind, const AlignRows& rows, const SeqId* id, long segment) {
  const std::string who = name(id), ids = context(rows);
  const long position = valmsggetseqpos(segment, id);
  switch (kind) {
    case AlignError::StrandRev:
      return add(SEV_ERROR, kind, "Strand",
                 "The strand labels for SeqId %s are inconsistent across the alignment; the first "
                 "inconsistent region is the %ld(th) region, near sequence position %ld, context "
                 "%s",
                 who.c_str(), segment, position, ids.c_str());
    case AlignError::DensegLenStart:
      return add(SEV_ERROR, kind, "Start/Length",
                 "There is a problem with sequence %s, in segment %ld (near sequence position "
                 "%ld), context %s: the segment is too long or short or the next segment has an "
                 "incorrect start position",
                 who.c_str(), segment, position, ids.c_str());
    case AlignError::StartLessthanZero:
      return add(SEV_ERROR, kind, "Start",
                 "Start point is less than zero in segment %ld (near sequence position %ld) for "
                 "sequence ID: %s in the context of %s",
                 segment, position, who.c_str(), ids.c_str());
    case AlignError::EndLessthanZero:
      return add(SEV_ERROR, kind, "Length",
                 "End point is less than zero in segment %ld (near position %ld) for sequence ID: "
                 "%s in the context of %s.  This could be a formatting error",
                 segment, position, who.c_str(), ids.c_str());
    case AlignError::LenLessthanZero:
      return add(SEV_ERROR, kind, "Length",
                 "Segment length is less than zero in segment %ld (near sequence position %ld) for "
                 "sequence ID: %s in the context of %s.  Look for extra characters in this segment "
                 "or flanking segments",
                 segment, position, who.c_str(), ids.c_str());
    // Takes StartMorethanBiolen, EndMorethanBiolen, LenMorethanBiolen and SumLenStart. The last
    // one is tagged "Start", like the first.
    default: {  // past the end of the sequence
      const bool is_length =
          kind == AlignError::EndMorethanBiolen || kind == AlignError::LenMorethanBiolen;
      return add(SEV_ERROR, kind, is_length ? "Length" : "Start",
                 "In sequence %s, segment %ld (near sequence position %ld) context %s, the "
                 "alignment claims to contain residue coordinates that are past the end of the "
                 "sequence.  Either the sequence is too short, or there are extra characters or "
                 "formatting errors in the alignment",
                 who.c_str(), segment, position, ids.c_str());
    }
  }
}

// Where a row has its last letter up to a segment.
long AlignCheck::position_in_row(const AlignRows& rows, size_t row, long segment) const {
  // Looks at the first `segment` segments. A packed alignment adds up the lengths where the row
  // has letters: lengths 10, 5, 8 with a gap in the second give 18 for segment 3. Other types keep
  // the latest start above 0: starts 100, -1, 130 give 100 for segment 2 and 130 for segment 3.
  long position = 0;
  for (long i = 0; i < segment; ++i) {
    const AlignSegment& one = rows.segments[size_t(i)];
    if (alignment_.segtype == SEGS_PACKED) {
      if (one.starts[row] >= 0) position += one.length;
    } else if (one.starts[row] > 0) {
      position = one.starts[row];
    }
  }
  return position;
}

// The position that a message shows for a segment, counted as the message does: on the sequence, or
// in columns without an identifier. -1 when there is none.
long AlignCheck::valmsggetseqpos(long segment, const SeqId* id) const {
  // Number 0 also ends here, so a message on the first diagonal shows position -1.
  if (segment <= 0) return -1;
  // Gives the number of identifiers when none matches, which the callers catch by a range test
  // before they use it as an index.
  const auto row_of = [&](const AlignRows& rows) {
    const auto found = std::ranges::find_if(
        rows.ids, [&](const SeqId* one) { return one && SeqIdComp(one, id) == SEQID_COMP_SAME; });
    return size_t(found - rows.ids.begin());
  };
  const auto length_of = [](const auto& segments, long count, auto length) {
    long sum = 0;
    for (long i = 0; i < count; ++i) sum += length(segments[size_t(i)]);
    return sum;
  };
  if (!is_in_pieces()) {
    const AlignRows& rows = parts_[0];
    // The number may equal the count of segments, because it says how many to walk through and
    // isn't used as an index.
    if (segment > std::ssize(rows.segments)) return -1;
    // Sums the columns before a segment counted from 0: with lengths 10, 5, 8, segment 2 begins at
    // column 15.
    if (!id) {
      return length_of(rows.segments, segment, [](const AlignSegment& one) { return one.length; });
    }
    const size_t row = row_of(rows);
    return row < size_t(rows.dim) && row < rows.ids.size() ? position_in_row(rows, row, segment)
                                                           : -1;
  }
  // Diagonals count from 0, standard segments from 1.
  const long passed = alignment_.segtype == SEGS_DENDIAG ? segment : segment - 1;
  if (passed > std::ssize(parts_)) return -1;
  if (!id) {
    return length_of(parts_, passed, [](const AlignRows& one) { return one.segments[0].length; });
  }
  // A sum over all parts was still possible above, but no part stands at this index to look for a
  // row in.
  if (passed == std::ssize(parts_)) return -1;
  const AlignRows& rows = parts_[size_t(passed)];
  const size_t row = row_of(rows);
  return row < rows.segments[0].starts.size() ? rows.segments[0].starts[row] : -1;
}

// Compares the number of rows that the record gives with the identifiers present: 3 rows with one
// identifier missing count as 2 and are reported. Parts with rows of their own get the Segs...
// kinds and their number, a whole alignment the Align... kinds. Both faults can be reported for
// the same part.
void AlignCheck::ValidateDimSeqIds(const AlignRows& rows, long number) {
  const std::string ids = context(rows);
  // A location can be a gap that names no sequence.
  const bool is_complete = rows.dim == std::ranges::count_if(rows.ids, std::identity{});
  if (is_in_pieces()) {
    if (rows.dim == 1) {
      add(SEV_ERROR, AlignError::SegsDimOne, "Segs",
          "Segment %ld apparently has only one sequence.  Each portion of the alignment must have "
          "at least two sequences.  context %s",
          number, ids.c_str());
    }
    if (!is_complete) {
      add(SEV_ERROR, AlignError::SegsDimSeqIdNotMatch, "SeqId",
          "In segment %ld, there are more or fewer rows than there are seqids (context %s).  Look "
          "for possible formatting errors in the ids.",
          number, ids.c_str());
    }
    return;
  }
  if (rows.dim == 1) {
    add(SEV_ERROR, AlignError::AlignDimOne, "Dim",
        "This seqalign apparently has only one sequence.  Each alignment must have at least two "
        "sequences.  context %s",
        ids.c_str());
  }
  if (!is_complete) {
    add(SEV_ERROR, AlignError::AlignDimSeqIdNotMatch, "SeqId",
        "The Seqalign has more or fewer ids than the number of rows in the alignment (context %s). "
        " "
        "Look for possible formatting errors in the ids.",
        ids.c_str());
  }
}

// Only local identifiers are looked up; others pass without a test. An identifier that can't be
// found is reported once for every row that names it.
void AlignCheck::ValidateSeqIdInSeqAlign(const AlignRows& rows) {
  for (const SeqId* id : rows.ids) {
    if (!id || id->choice != SEQID_LOCAL || find_own_first(id)) continue;
    add(SEV_ERROR, AlignError::SeqIdProblem, "SeqId",
        "The sequence corresponding to SeqId %s could not be found", name(id).c_str());
  }
}

// Picks the length check that fits the segment type. Standard segments are read from the record,
// since a part keeps only the length of the first row while each location has its own.
void AlignCheck::ValidateSeqlengthinSeqAlign() {
  size_t number = 0;
  if (alignment_.segtype == SEGS_STD) {
    for (const StdSeg& segment : each(static_cast<const StdSeg*>(alignment_.segs))) {
      // `number` is also the index into parts_, so the walk ends at a segment without locations
      // and doesn't go on with the two out of step.
      if (!segment.loc) return;
      ValidateSeqlengthInStdSeg(segment, parts_[number], long(number) + 1);
      ++number;
    }
    return;
  }
  for (const AlignRows& rows : parts_) {
    // A negative row count becomes a huge number in the cast, and the number of identifiers then
    // sets the limit.
    for (size_t row = 0; row < std::min(rows.ids.size(), size_t(rows.dim)); ++row) {
      const SeqId* id = rows.ids[row];
      const ProductSequence sequence(id, find_own_first(id), options_.fetch);
      const int64_t length = sequence.sequence() ? sequence.sequence()->length : -1;
      // Runs even for a sequence that isn't found, because the starts of a row can be compared
      // with each other without it. The other types need the length and are skipped.
      if (alignment_.segtype == SEGS_DENSEG) {
        ValidateSeqlengthInDenseSeg(rows, row, length);
      } else if (length < 0 || rows.segments.empty() || row >= rows.segments[0].starts.size()) {
        continue;
      } else if (alignment_.segtype == SEGS_DENDIAG) {
        ValidateSeqlengthInDenseDiag(rows, row, long(number), length);
      } else {
        ValidateSeqlengthInPackSeg(rows, row, length);
      }
    }
    ++number;
  }
}

// The four tests are independent, so one diagonal can give several faults. On a sequence of 100
// letters, start 80 with length 20 ends at exactly 100 and passes; start 90 with length 20 gives
// 110 and is reported. The sum is made in 64 bits and can't overflow.
void AlignCheck::ValidateSeqlengthInDenseDiag(const AlignRows& rows, size_t row, long number,
                                              int64_t length) {
  const AlignSegment& diagonal = rows.segments[0];
  const int64_t start = diagonal.starts[row];
  const SeqId* id = rows.ids[row];
  if (start < 0) ValMessage(AlignError::StartLessthanZero, rows, id, number);
  if (start >= length) ValMessage(AlignError::StartMorethanBiolen, rows, id, number);
  if (diagonal.length < 0) ValMessage(AlignError::LenLessthanZero, rows, id, number);
  if (start + diagonal.length > length) ValMessage(AlignError::SumLenStart, rows, id, number);
}

// Does each segment begin where the last one of the row ended? `length` is below 0 when the
// sequence isn't known.
void AlignCheck::ValidateSeqlengthInDenseSeg(const AlignRows& rows, size_t row, int64_t length) {
  if (rows.segments.empty()) return;
  std::vector<size_t> order;  // in which the sequence is read
  for (size_t i = 0; i < rows.segments.size(); ++i) {
    // A gap takes no letters, so the segments on both sides of it must still join.
    if (rows.segments[i].starts[row] != -1) order.push_back(i);
  }
  // On the minus strand the starts fall from segment to segment. Starts 20 and 10, each of length
  // 10, are read backwards: 10 + 10 meets 20. The strand of the first segment decides for the row,
  // even if the row has a gap there.
  if (rows.segments[0].strands[row] == STRAND_MINUS) std::ranges::reverse(order);
  for (size_t i = 0; i < order.size(); ++i) {
    const AlignSegment& segment = rows.segments[order[i]];
    const int64_t end = int64_t{segment.starts[row]} + segment.length;
    // Taken from the place in the record and not from the reading order, so that the message names
    // the right segment on either strand.
    const long number = long(order[i]) + 1;
    if (i + 1 < order.size() && rows.segments[order[i + 1]].starts[row] != end) {
      ValMessage(AlignError::DensegLenStart, rows, rows.ids[row], number);
    }
    if (length >= 0 && end > length) {
      ValMessage(AlignError::SumLenStart, rows, rows.ids[row], number);
    }
  }
}

// A packed alignment gives one start for each row, and the segments follow from it by their
// lengths. With start 5, lengths 10, 5, 10 and a gap in the second, the end moves to 15, stays,
// and reaches 25, which is too far for a sequence of 20. Each later segment with letters is
// reported again.
void AlignCheck::ValidateSeqlengthInPackSeg(const AlignRows& rows, size_t row, int64_t length) {
  const auto* packed = static_cast<const PackSeg*>(alignment_.segs);
  const SeqId* id = rows.ids[row];
  int64_t end = packed->starts[row];
  if (end < 0) ValMessage(AlignError::StartLessthanZero, rows, id, 0);
  if (end >= length) ValMessage(AlignError::StartMorethanBiolen, rows, id, 0);
  for (const AlignSegment& segment : rows.segments) {
    if (segment.starts[row] == -1) continue;
    end += segment.length;
    if (end > length) {
      ValMessage(AlignError::SumLenStart, rows, id, long(rows.segments.size()));
    }
  }
}

void AlignCheck::ValidateSeqlengthInStdSeg(const StdSeg& segment, const AlignRows& rows,
                                           long number) {
  for (const SeqLoc& location : each(segment.loc)) {
    const SeqId* id = SeqLocId(&location);
    // An empty location names a sequence but covers none of it, so it has no start or end to test.
    if (!id || location.choice == SEQLOC_EMPTY) continue;
    const ProductSequence sequence(id, find_own_first(id), options_.fetch);
    if (!sequence.sequence()) continue;
    const int32_t length = sequence.sequence()->length;
    // Positions count from 0, so 99 is the last one allowed in a sequence of 100, while the length
    // of a location may be the full 100.
    const auto check = [&](int32_t value, int32_t most, AlignError below, AlignError above) {
      if (value < 0) ValMessage(below, rows, id, number);
      if (value > most) ValMessage(above, rows, id, number);
    };
    check(SeqLocStart(&location), length - 1, AlignError::StartLessthanZero,
          AlignError::StartMorethanBiolen);
    check(SeqLocStop(&location), length - 1, AlignError::EndLessthanZero,
          AlignError::EndMorethanBiolen);
    check(SeqLocLen(&location), length, AlignError::LenLessthanZero, AlignError::LenMorethanBiolen);
  }
}

// An unset strand can't contradict another. All other values are compared just as they stand.
constexpr bool is_known(uint8_t strand) {
  return strand != STRAND_UNKNOWN && strand != STRAND_OTHER;
}

// The first known strand of a row is the measure for the rest, and each segment that differs gives
// its own fault: plus, unknown, minus, minus reports segments 3 and 4. Every segment needs a
// strand entry for each row up to `dim`.
void AlignCheck::ValidateStrandInPack_DenseSeg(const AlignRows& rows) {
  for (size_t row = 0; row < size_t(rows.dim); ++row) {
    uint8_t first = STRAND_UNKNOWN;
    for (size_t i = 0; i < rows.segments.size(); ++i) {
      const uint8_t strand = rows.segments[i].strands[row];
      if (!is_known(strand)) continue;
      if (!is_known(first)) first = strand;
      if (strand == first) continue;
      ValMessage(AlignError::StrandRev, rows, row < rows.ids.size() ? rows.ids[row] : nullptr,
                 long(i) + 1);
    }
  }
}

// Each sequence must keep its strand wherever segments name it.
void AlignCheck::ValidateStrandInStdSeg() {
  std::vector<const SeqId*> seen;
  for (size_t i = 0; i < parts_.size(); ++i) {
    for (const SeqId* id : parts_[i].ids) {
      const auto is_same = [id](const SeqId* other) {
        return other && SeqIdComp(other, id) == SEQID_COMP_SAME;
      };
      // Each sequence is judged once, from the first segment that names it; no earlier segment can
      // hold it, so the inner loop starts there. The null test comes first because is_same passes
      // `id` on to the comparison.
      if (!id || std::ranges::any_of(seen, is_same)) continue;
      seen.push_back(id);
      uint8_t first = STRAND_UNKNOWN;
      for (size_t k = i; k < parts_.size(); ++k) {
        // The first location on a sequence speaks for the segment.
        const auto row = std::ranges::find_if(parts_[k].ids, is_same);
        if (row == parts_[k].ids.end()) continue;
        const uint8_t strand = parts_[k].segments[0].strands[size_t(row - parts_[k].ids.begin())];
        if (!is_known(strand)) continue;
        if (!is_known(first)) first = strand;
        if (strand != first) ValMessage(AlignError::StrandRev, parts_[i], id, long(k) + 1);
      }
    }
  }
}

// Compares only the common length, and N matches any letter: ACGN against ACTT gives 75. The
// result is rounded down, and 0 when either string is empty. The count is 64 bits wide because it
// is multiplied by 100 before the division.
int PercentStringMatch(const std::string& a, const std::string& b) {
  const size_t length = std::min(a.size(), b.size());
  if (length == 0) return 0;
  int64_t same = 0;
  for (size_t i = 0; i < length; ++i) same += a[i] == b[i] || a[i] == 'N' || b[i] == 'N';
  return int(same * 100 / int64_t(length));
}

// Sequences that were only put below each other, with gaps behind the short ones.
void AlignCheck::Is_Fasta_Seqalign() {
  if (alignment_.type != ALIGN_GLOBAL && alignment_.type != ALIGN_PARTIAL) return;
  if (alignment_.segtype != SEGS_DENSEG) {
    add(SEV_ERROR, AlignError::UnexpectedAlignmentType, "UnexpectedAlignmentType",
        "This is not a DenseSeg alignment.");
    return;
  }
  const AlignRows& rows = parts_[0];
  const size_t count = std::min(rows.ids.size(), size_t(rows.dim));
  if (rows.dim < 3) return;
  // Goes on only if gaps stand at the end of the rows. Starts 0, 10, -1 pass; 0, -1, 10 show
  // letters after a gap, so the alignment was not simply padded and the check ends. This comes
  // before the sequences are read, which costs more.
  for (size_t row = 0; row < count; ++row) {
    bool has_gap = false;
    for (const AlignSegment& segment : rows.segments) {
      if (segment.starts[row] >= 0 && has_gap) return;
      has_gap |= segment.starts[row] < 0;
    }
  }
  std::string first;
  for (size_t row = 0; row < rows.ids.size(); ++row) {
    // Asks for fetching whatever the options say. The letters are compared from the start of each
    // sequence, without regard to the starts in the alignment.
    const ProductSequence sequence(rows.ids[row], nullptr, true);
    const std::string letters = GetSequenceByBsp(sequence.sequence());
    if (row == 0) first = letters;
    if (row == 0 || PercentStringMatch(first, letters) >= 50) continue;
    // One differing row is enough, and the warning names the first row, with which all others are
    // compared.
    add(SEV_WARNING, AlignError::FastaLike, "Fasta",
        "This may be a fasta-like alignment for SeqId: %s in the context of %s",
        name(rows.ids[0]).c_str(), context(rows).c_str());
    return;
  }
}

void AlignCheck::Segment_Gap_In_SeqAlign(const AlignRows& rows, long number) {
  for (size_t i = 0; i < rows.segments.size(); ++i) {
    const AlignSegment& segment = rows.segments[i];
    // The test for empty starts is needed because all_of is true for an empty range, which would
    // report a segment without rows as a gap.
    const bool is_gap = alignment_.segtype != SEGS_DENDIAG && !segment.starts.empty() &&
                        std::ranges::all_of(segment.starts, [](int32_t at) { return at == -1; });
    if (!is_gap) continue;
    // A part with rows of its own stands for one segment, so the part's number is used there and
    // the index within the rows elsewhere.
    const long place = is_in_pieces() ? number : long(i);
    add(SEV_ERROR, AlignError::SegmentGap, "Segs",
        "Segment %ld (near alignment position %ld) in the context of %s contains only gaps.  Each "
        "segment must contain at least one actual sequence -- look for columns with all gaps and "
        "delete them.",
        place + 1, valmsggetseqpos(place, nullptr), context(rows).c_str());
  }
}

// A sequence that can't be had counts as not third-party.
bool is_third_party(const SeqId* id) {
  const ProductSequence sequence(id, nullptr, true);
  return sequence.sequence() && HasTpaUserObject(sequence.sequence());
}

// Says nothing if any row is third-party. A negative percentage is passed over as well, and
// exactly 50 is still accepted.
void AlignCheck::check_identity() {
  constexpr int kLowest = 50;
  for (const AlignRows& rows : parts_) {
    if (std::ranges::any_of(rows.ids, is_third_party)) return;
  }
  const int percent = AlignmentPercentIdentity(&alignment_, false, true);
  if (percent < 0 || percent >= kLowest) return;
  add(SEV_WARNING, AlignError::PercentIdentity, "PercentIdentity",
      "This alignment has a percent identity of %d%%", percent);
}

}  // namespace

// The alignment must not be null. The range test leans on the numeric order of the SEGS_
// constants: a type placed between these two would also go to AlignCheck.
std::vector<AlignFault> ValidateSeqAlignFunc(const SeqAlign* alignment,
                                             const AlignValOptions& options) {
  if (alignment->segtype >= SEGS_DENDIAG && alignment->segtype <= SEGS_PACKED) {
    return AlignCheck(alignment, options).run();
  }
  // Spliced and sparse alignments are only warned about, as known types without checks here; any
  // other number is an error.
  const bool is_known_kind =
      alignment->segtype == SEGS_SPLICED || alignment->segtype == SEGS_SPARSE;
  return {{is_known_kind ? SEV_WARNING : SEV_ERROR, AlignError::Segtype,
           "Segs: This alignment has a undefined or unsupported Seqalign segtype " +
               std::to_string(alignment->segtype)}};
}

}  // namespace quorl
