/*
 * Turns an alignment into rows placed in the display of one region of the master sequence.
 * gather_align_data wraps the region in a Region and hands the alignment to a RowList, whose add
 * first asks extent_of whether the master lies there at all and then picks a walk by segment type.
 * Each walk gets a place from Region::show or SeqLocOffset, the cut-off ends from Region::trims,
 * and passes pieces to record, which begins or extends the row of the current chain. Insertions
 * push later pieces along through a running offset, so segments must be visited in display order.
 * get_align_ends needs extent_of alone.
 */
#include "seqaccess/gather/align_rows.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>
#include <vector>

#include "objects/alignment.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/gather/stack_interval.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"

namespace quorl {

namespace {

// Serves as the start of a gap's range, as the mark of a row that has no letters yet, and in
// add_continuous as the mark that no master piece has been met.
constexpr int32_t kGap = -1;

using Piece = AlignPiece;

// Only minus counts as a direction of its own: plus, unknown and other strands are alike here, so
// unknown against plus isn't reversed.
bool is_reversed(uint8_t strand, uint8_t against) {
  return (strand == STRAND_MINUS) != (against == STRAND_MINUS);
}

// The extent of the master in an alignment, piece by piece.
struct Extent {
  // These values make the first add win both comparisons, and a negative stop means that nothing
  // was added. The strand is that of the piece added last.
  int32_t start = std::numeric_limits<int32_t>::max(), stop = -1;
  uint8_t strand = STRAND_UNKNOWN;
  bool empty() const { return stop < 0; }
  void add(const Piece& piece) {
    start = std::min(start, piece.start);
    stop = std::max(stop, piece.stop);
    strand = piece.strand;
  }
};

// With a master the result can be a gap that names it, so callers test is_gap before they take
// positions from it. Without one, the first location that isn't a gap is taken. Null when no
// location fits.
const SeqLoc* location_on(const StdSeg& segment, const SeqId* master) {
  for (const SeqLoc& location : each(segment.loc)) {
    if (!master ? !is_gap(&location) : SeqIdMatch(SeqLocId(&location), master)) return &location;
  }
  return nullptr;
}

// Gives nothing both when the master isn't in the alignment and when it has no letters there, and
// also for a segment type that isn't handled. RowList::add then shows no rows.
std::optional<Extent> extent_of(const SeqAlign* alignment, const SeqId* master) {
  Extent extent;
  switch (alignment->segtype) {
    case SEGS_DENDIAG:
      for (const DenseDiag& diagonal : each(static_cast<const DenseDiag*>(alignment->segs))) {
        const int row = row_of(diagonal.id, master, rows_of(diagonal.dim));
        if (row != kNoRow) extent.add(diagonal_piece(diagonal, row));
      }
      break;
    case SEGS_DENSEG: {
      const DenseTable table{*static_cast<const DenseSeg*>(alignment->segs)};
      const int row = row_of(table.dense.ids, master, table.rows);
      if (row == kNoRow) return std::nullopt;
      for (int i = 0; i < table.dense.numseg; ++i) {
        if (table.has_letters(i, row)) extent.add(table.piece(i, row));
      }
      // The first segment decides the strand, even if the master has a gap in it; add_dense
      // derives the direction of the whole walk from this value.
      extent.strand = table.strand(0, row);
      break;
    }
    case SEGS_STD:
      for (const StdSeg& segment : each(static_cast<const StdSeg*>(alignment->segs))) {
        for (const SeqLoc& location : each(segment.loc)) {
          if (is_gap(&location)) continue;
          // This compares more than the id as written: another id of the same sequence fits, too.
          // Only the first fitting location of a segment counts, hence the break below.
          if (master && !SeqIdForSameBioseq(SeqLocId(&location), master)) continue;
          extent.add(piece_of(&location));
          break;
        }
      }
      break;
    case SEGS_DISC:
      for (const SeqAlign& member : each(static_cast<const SeqAlign*>(alignment->segs))) {
        const std::optional<Extent> inner = extent_of(&member, master);
        // One member without the master leaves the whole set without an extent.
        if (!inner) return std::nullopt;
        extent.add({inner->start, inner->stop, inner->strand});
      }
      break;
    default:
      break;
  }
  return extent.empty() ? std::nullopt : std::optional(extent);
}

// How much of a piece of the master reaches out of the region that is shown.
struct Trims {
  int32_t left, right;
};

// The region of the master that is shown.
class Region {
 public:
  explicit Region(const SeqLoc* location)
      : location_(location), id_(SeqLocId(location)), strand_(SeqLocStrand(location)) {
    // Gaps between the parts are dropped, so parts_ holds only stretches with letters, in the
    // order of the location.
    for (const SeqLoc& part : parts_of(location)) {
      if (!is_gap(&part)) parts_.push_back(piece_of(&part));
    }
  }

  const SeqLoc* location() const { return location_; }
  SeqId* id() const { return id_; }
  uint8_t strand() const { return strand_; }
  // Where a piece of the master is shown; false when it lies outside.
  bool show(const Piece& piece, int32_t offset, MappedSpan* span) const {
    const StackInterval interval(piece.start, piece.stop, piece.strand, id_);
    return SeqLocOffset(location_, interval, span, offset);
  }
  bool overlaps(const Piece& piece) const { return common(piece).has_value(); }
  // Turns the pieces of an alignment so that they come as the region shows them. It begins in
  // their midst when it runs over the origin of a circular master. True when they were turned.
  template <class Segment, class PieceOf>
  bool turn_to_start(std::vector<Segment>& segments, PieceOf master_piece) const {
    // A region of a single part can't run over the origin, so its segments are in order already.
    if (parts_.size() < 2) return false;
    auto first = segments.end(), leftmost = first;
    int32_t left = std::numeric_limits<int32_t>::max();
    for (auto at = segments.begin(); at != segments.end(); ++at) {
      const std::optional<Piece> piece = master_piece(*at);
      MappedSpan place;
      // Segments without the master, or outside the region, can't be the new start, but they keep
      // their place among their neighbours in the rotation.
      if (!piece || !show(*piece, 0, &place)) continue;
      if (first == segments.end()) first = at;
      if (place.left < left) leftmost = at;
      left = std::min(left, place.left);
    }
    // Also true when no segment is shown, as both are then still the end. Otherwise the one
    // furthest left comes first: segments shown at 60, 80, 0 and 20 become 0, 20, 60 and 80.
    if (leftmost == first) return false;
    std::rotate(segments.begin(), leftmost, segments.end());
    return true;
  }
  Trims trims(const Piece& piece) const {
    const std::optional<Piece> shown = common(piece);
    if (!shown) return {0, 0};
    // A piece 10..50 under a part 20..40 loses 10 on either side. As common returns whole parts,
    // not the overlap, a part that reaches beyond the piece gives a negative difference, which
    // counts as no trim.
    return {std::max(0, clamped_position(int64_t{shown->start} - piece.start)),
            std::max(0, clamped_position(int64_t{piece.stop} - shown->stop))};
  }

 private:
  // From the first to the last position of those parts that the piece touches. A region over the
  // origin of a circular sequence has two, with nothing between them.
  std::optional<Piece> common(const Piece& piece) const {
    // Parts are joined at full length. With parts 0..9 and 90..99, a piece 5..95 touches both and
    // gives 0..99, so trims cuts nothing from its middle. Nothing is returned when no part is
    // touched.
    std::optional<Piece> all;
    for (const Piece& part : parts_) {
      if (piece.start > part.stop || piece.stop < part.start) continue;
      if (!all) all = part;
      all->start = std::min(all->start, part.start);
      all->stop = std::max(all->stop, part.stop);
    }
    return all;
  }

  const SeqLoc* location_;
  SeqId* id_;
  uint8_t strand_;
  std::vector<Piece> parts_;
};

// In alignments of proteins with translated sequences one letter stands for three.
class LetterRatio {
 public:
  // Takes the ratio from the first segment where both lengths are exact and one divides the other;
  // segments with a gap or a partial end can't tell it. With no such segment the ratio stays 1. A
  // master of 30 letters beside 90 gives 3 with the other longer, so to_other(10) is 30 and
  // to_master(9) is 3.
  LetterRatio(const StdSeg* first, const SeqId* master) {
    for (const StdSeg& segment : each(first)) {
      const SeqLoc* own = location_on(segment, master);
      const SeqLoc* other = nullptr;
      for (const SeqLoc& location : each(segment.loc)) {
        if (&location != own) other = &location;
      }
      const int32_t length = exact_length(own), other_length = exact_length(other);
      if (length == 0 || other_length == 0) continue;
      const auto [shorter, longer] = std::minmax(length, other_length);
      if (longer % shorter != 0) continue;
      ratio_ = longer / shorter;
      other_is_longer_ = other_length > length;
      return;
    }
  }
  int32_t to_master(int32_t length) const {
    return other_is_longer_ ? length / ratio_ : clamped_position(int64_t{length} * ratio_);
  }
  // Towards the shorter side the division drops a remainder: 10 letters at a ratio of 3 become 3.
  int32_t to_other(int32_t length) const {
    return other_is_longer_ ? clamped_position(int64_t{length} * ratio_) : length / ratio_;
  }

 private:
  static int32_t exact_length(const SeqLoc* location) {
    if (!location || is_gap(location)) return 0;
    if (location->choice == SEQLOC_INT) {
      const auto* interval = record_of<SeqInt>(location);
      // An end with fuzz may lie inside a codon, so its length would spoil the division test; 0
      // makes the constructor pass on to the next segment.
      if (interval->if_from || interval->if_to) return 0;
    }
    return std::max(SeqLocLen(location), 0);
  }

  int32_t ratio_ = 1;
  bool other_is_longer_ = false;
};

// A dense alignment as the region shows it.
struct ShownDense {
  DenseTable table;
  int master;  // its row
  uint8_t master_strand;
  bool reversed;  // shown from the other end

  bool has_master(int segment) const { return table.has_letters(segment, master); }
  Piece master_piece(int segment) const { return table.piece(segment, master); }
  // Gives segment numbers, not positions in the walk: four segments shown from the other end come
  // as 3, 2, 1, 0. Segments without length are dropped, so they produce no ranges.
  std::vector<int> segments() const {  // in the order that they are shown in
    std::vector<int> order;
    for (int i = 0; i < table.dense.numseg; ++i) {
      const int segment = reversed ? table.dense.numseg - 1 - i : i;
      if (table.length(segment) > 0) order.push_back(segment);
    }
    return order;
  }
};

// Builds the list of rows and owns it until release; what is left then is freed by the destructor.
// The region is held by reference and must outlive this object. Nothing may be added after
// release, since tail_ still points into the records given away.
class RowList {
 public:
  RowList(const Region& region, int32_t offset, bool with_ranges, bool other_rows_only)
      : region_(region),
        offset_(offset),
        with_ranges_(with_ranges),
        other_rows_only_(other_rows_only) {}
  ~RowList() { FreeAlignData(head_); }
  // A copy would free the same records twice, and its tail_ would point into the other object.
  RowList(const RowList&) = delete;
  RowList& operator=(const RowList&) = delete;
  AlignData* release() { return std::exchange(head_, nullptr); }

  void add(const SeqAlign* alignment);

 private:
  void add_diagonals(const DenseDiag* first);
  void add_dense(const ShownDense& shown);
  void record_segment(const ShownDense& shown, int segment, const Trims& trims,
                      const MappedSpan& display);
  void record_insertions(const ShownDense& shown, int segment, const MappedSpan& place);
  void add_continuous(const StdSeg* first);
  void record_aligned(const StdSeg& segment, const SeqLoc* own, const LetterRatio& letters,
                      const MappedSpan& display, bool reversed);
  void record_inserted(const StdSeg& segment, const SeqLoc* own, int32_t width,
                       const MappedSpan& display, bool reversed);
  void add_separate(const StdSeg* first);

  // Forgetting the rows of the last chain makes record begin new ones for the same row numbers;
  // the records themselves stay in the list.
  void start_chain(uint16_t number) {
    chain_ = number;
    rows_.clear();
  }
  bool shows(int row, int master) const { return !other_rows_only_ || row != master; }
  void record(int row, SeqId* id, uint8_t kind, const Piece& piece, const MappedSpan& display,
              bool reversed);

  const Region& region_;
  const int32_t offset_;
  const bool with_ranges_, other_rows_only_;
  AlignData* head_ = nullptr;
  AlignData** tail_ = &head_;
  uint16_t chain_ = 0;
  // Indexed by row number and not owning; null for a row that has had no record yet.
  std::vector<AlignData*> rows_;  // of the current chain
};

// The one place where rows come into being. The first piece of a row in this chain creates its
// AlignData, later ones widen it, so calls for different rows may be mixed. The piece is on the
// row's own sequence and the display is shared coordinates.
void RowList::record(int row, SeqId* id, uint8_t kind, const Piece& piece,
                     const MappedSpan& display, bool reversed) {
  uint8_t strand = piece.strand;
  // From here on the strand is the one displayed; an unknown strand becomes minus when turned.
  if (reversed) strand = strand == STRAND_MINUS ? STRAND_PLUS : STRAND_MINUS;
  if (size_t(row) >= rows_.size()) rows_.resize(size_t(row) + 1);
  AlignData*& data = rows_[size_t(row)];
  if (!data && !id) return;  // a gap that names no sequence can't begin a row
  if (!data) {
    data = *tail_ = new_record<AlignData>();
    tail_ = &data->next;
    data->order = uint16_t(row);
    data->chain = chain_;
    data->id = id;
    data->extremes = display;
    data->extremes.strand = strand;
    data->start = data->stop = kGap;
    data->strand = strand;
  } else {
    // The cut mark goes with the end that sets the limit. When two pieces reach equally far, the
    // mark of the earlier one stays.
    if (display.left < data->extremes.left) {
      data->extremes.left = display.left;
      data->extremes.left_cut = display.left_cut;
    }
    if (display.right > data->extremes.right) {
      data->extremes.right = display.right;
      data->extremes.right_cut = display.right_cut;
    }
  }
  if (kind != ALIGNRANGE_GAP) {
    // The first letters must replace the mark, as the minimum with -1 would stay -1. The stop
    // needs no such test, since -1 lies below every position.
    data->start = data->start == kGap ? piece.start : std::min(data->start, piece.start);
    data->stop = std::max(data->stop, piece.stop);
  }
  if (!with_ranges_) return;
  // Ranges are appended, so they stay in the order of the walk. A new row has to come with a null
  // last_range for its first range to become the head.
  auto* range = new_record<AlignRange>();
  range->kind = kind;
  range->display = display;
  range->start = piece.start;
  range->stop = piece.stop;
  range->strand = strand;
  (data->last_range ? data->last_range->next : data->first_range) = range;
  data->last_range = range;
}

// The place found for the whole extent only decides whether anything is shown; each walk computes
// its own places with the real offset. For a set of alignments the members are tested again one by
// one, and each numbers its chains from 1 anew.
void RowList::add(const SeqAlign* alignment) {
  const std::optional<Extent> extent = extent_of(alignment, region_.id());
  MappedSpan span;
  if (!extent || !region_.show({extent->start, extent->stop, extent->strand}, 0, &span)) return;
  switch (alignment->segtype) {
    case SEGS_DENDIAG:
      return add_diagonals(static_cast<const DenseDiag*>(alignment->segs));
    case SEGS_DENSEG: {
      const auto& dense = *static_cast<const DenseSeg*>(alignment->segs);
      return add_dense({.table = {dense},
                        .master = row_of(dense.ids, region_.id(), rows_of(dense.dim)),
                        .master_strand = extent->strand,
                        .reversed = is_reversed(region_.strand(), extent->strand)});
    }
    case SEGS_STD: {
      auto* segments = static_cast<const StdSeg*>(alignment->segs);
      // Partial alignments are read as one run of segments, where letters that the master lacks
      // take room between its pieces. In other types each segment stands alone as a chain with its
      // own rows.
      return alignment->type == ALIGN_PARTIAL ? add_continuous(segments) : add_separate(segments);
    }
    case SEGS_DISC:
      for (const SeqAlign& member : each(static_cast<const SeqAlign*>(alignment->segs))) {
        add(&member);
      }
      return;
    default:
      return;
  }
}

// What is cut off from the master goes from the other rows, too.
Piece trimmed(Piece piece, Trims trims, bool against_master) {
  // The master's low end faces the high end of a row that runs against it. With 10 cut on the
  // left, such a row of 100..140 keeps 100..130.
  if (against_master) std::swap(trims.left, trims.right);
  piece.start = clamped_position(int64_t{piece.start} + trims.left);
  piece.stop = clamped_position(int64_t{piece.stop} - trims.right);
  return piece;
}

void RowList::add_diagonals(const DenseDiag* first) {
  uint16_t number = 0;
  for (const DenseDiag& diagonal : each(first)) {
    // The number rises for diagonals that aren't shown as well, so a chain tells the position in
    // the alignment's list.
    start_chain(++number);
    const int master = row_of(diagonal.id, region_.id(), rows_of(diagonal.dim));
    if (master == kNoRow) continue;
    const Piece own = diagonal_piece(diagonal, master);
    MappedSpan display;
    if (!region_.show(own, offset_, &display)) continue;
    const Trims trims = region_.trims(own);
    int row = -1;
    for (const SeqId& id : each(diagonal.id)) {
      // The id list may be longer than the number of rows; what goes beyond has no start in the
      // diagonal.
      if (++row == rows_of(diagonal.dim)) break;
      if (!shows(row, master)) continue;
      const Piece piece = diagonal_piece(diagonal, row);
      // A diagonal has no gaps, so one display place and one pair of trims serve all its rows;
      // only the side that the trims apply to depends on the row's strand.
      record(row, const_cast<SeqId*>(&id), ALIGNRANGE_DIAG,
             trimmed(piece, trims, is_reversed(piece.strand, own.strand)), display,
             is_reversed(region_.strand(), own.strand));
    }
  }
}

// Records one segment for the rows to be shown. Callers pass empty trims for segments without the
// master, as there is nothing to measure a cut against.
void RowList::record_segment(const ShownDense& shown, int segment, const Trims& trims,
                             const MappedSpan& display) {
  int row = -1;
  for (const SeqId& id : each(std::as_const(shown.table.dense.ids))) {
    if (++row == shown.table.rows) break;
    if (!shows(row, shown.master)) continue;
    Piece piece = shown.table.piece(segment, row);
    const bool has_letters = shown.table.has_letters(segment, row);
    if (has_letters) {
      piece = trimmed(piece, trims, is_reversed(piece.strand, shown.master_strand));
    } else {
      // By the convention for gaps the start is -1 and the stop holds a length, not a position.
      piece.start = kGap;
      piece.stop = shown.table.length(segment);
    }
    record(row, const_cast<SeqId*>(&id), has_letters ? ALIGNRANGE_DENSE : ALIGNRANGE_GAP, piece,
           display, shown.reversed);
  }
}

void RowList::record_insertions(const ShownDense& shown, int segment, const MappedSpan& place) {
  int row = -1;
  for (const SeqId& id : each(std::as_const(shown.table.dense.ids))) {
    if (++row == shown.table.rows) break;
    // Rows with a gap get no range: the insertion takes no room in the display, so there is
    // nothing to leave blank.
    if (row == shown.master || !shown.table.has_letters(segment, row)) continue;
    record(row, const_cast<SeqId*>(&id), ALIGNRANGE_INSERT, shown.table.piece(segment, row), place,
           shown.reversed);
  }
}

// Goes through the segments from left to right and sorts them into three kinds: those with the
// master, overhanging ends before its first or behind its last piece, and insertions in between.
// The offset carries the room that the last two have taken to the pieces that follow.
void RowList::add_dense(const ShownDense& shown) {
  start_chain(1);
  std::vector<int> walk = shown.segments();
  const auto has_master = [&shown](int segment) { return shown.has_master(segment); };
  const bool is_turned = region_.turn_to_start(walk, [&](int segment) {
    return has_master(segment) ? std::optional(shown.master_piece(segment)) : std::nullopt;
  });
  const auto first = std::ranges::find_if(walk, has_master);
  // After a turn the walk begins with a piece of the master and its old ends meet in the middle.
  // So nothing counts as an end any more, and segments without the master are all treated as
  // insertions.
  const auto last =
      is_turned ? walk.end() : std::ranges::find_if(walk.rbegin(), walk.rend(), has_master).base();
  // Must come before the lines below, which read the pieces at first and before last.
  if (first == walk.end()) return;
  // An overhang is shown only if the master's piece next to it reaches into the region; otherwise
  // it would stick to an edge where the alignment goes on.
  const bool first_is_shown = region_.overlaps(shown.master_piece(*first));
  const bool last_is_shown = region_.overlaps(shown.master_piece(*(last - 1)));

  int32_t offset = offset_;
  MappedSpan display{};
  Piece own{};  // the master's last piece
  for (auto at = walk.begin(); at != walk.end(); ++at) {
    const int segment = *at;
    const int32_t length = shown.table.length(segment);
    if (has_master(segment)) {
      own = shown.master_piece(segment);
      if (region_.show(own, offset, &display)) {
        record_segment(shown, segment, region_.trims(own), display);
      }
    } else if (at < first || at >= last) {
      // At the ends the others stand out.
      const bool leads = at < first;
      if (other_rows_only_ || !(leads ? first_is_shown : last_is_shown)) continue;
      // A leading segment of 5 letters at offset 0 takes 0..4 and moves the offset to 5, so the
      // master's first piece starts behind it. A trailing one follows what was placed last, and
      // the next starts from its display.
      const int32_t left = leads ? offset : display.right + 1;
      const int32_t right = clamped_position(int64_t{left} + length - 1);
      display = {left, right, false, false, display.strand};
      if (leads) offset = right + 1;
      record_segment(shown, segment, {}, display);
    } else {
      // Letters that the others have in between come behind the master's last one.
      const uint8_t shown_strand = shown.reversed ? STRAND_MINUS : STRAND_PLUS;
      // Picks the end of the master's piece that is furthest right in the display: the stop for a
      // region on the plus strand, the start on the minus strand. own is set by now, as first has
      // been passed.
      const int32_t anchor = is_reversed(own.strand, shown_strand) ? own.start : own.stop;
      MappedSpan place;
      // When the region cuts that end off, the insertion lies outside as well.
      if (!region_.show({anchor, anchor, own.strand}, offset, &place)) continue;
      // The left must be set before the right moves. With the anchor shown at 30, 4 letters take
      // 31..34, and the offset grows by 4 so that the master goes on at 35.
      place.left = place.right + 1;
      place.right = clamped_position(int64_t{place.right} + length);
      // Without the master's row the offset stays, so the range overlaps the places of the pieces
      // behind it.
      if (other_rows_only_) {
        record_insertions(shown, segment, place);
        continue;
      }
      offset = clamped_position(int64_t{offset} + length);
      display = place;
      record_segment(shown, segment, {}, place);
    }
  }
}

// A row of a standard segment with what is cut off from the master. A protein loses whole letters
// only, so it may begin later or end earlier than the display does. That runs from the master's
// right end when the region is on the minus strand.
Piece trimmed(const SeqLoc* location, const Piece& master, const Trims& trims,
              uint8_t region_strand, MappedSpan* display) {
  constexpr int32_t kCodon = 3;
  const Piece piece = piece_of(location);
  const int64_t length = piece.length(), master_length = master.length();
  // Turns a trim in the master's letters into the row's, and tells how many places of the display
  // a partly cut codon leaves empty. With 30 bases over 10 amino acids a trim of 4 removes 2 amino
  // acids, (4 * 10 + 29) / 30, and leaves 2 places unused. A row with three letters for each of
  // the master's is exact: a trim of 2 removes 6.
  auto scale = [&](int32_t trim, int32_t* unused) {
    *unused = 0;
    if (trim == 0 || length == master_length) return trim;
    if (length > 0 && master_length / length == kCodon) {
      *unused = (kCodon - trim % kCodon) % kCodon;
      return int32_t((trim * length + master_length - 1) / master_length);
    }
    return int32_t(trim * length / master_length);
  };
  int32_t unused_left, unused_right;
  const Trims own{scale(trims.left, &unused_left), scale(trims.right, &unused_right)};
  if (region_strand == STRAND_MINUS) std::swap(unused_left, unused_right);
  // Changes the caller's display, so each row has to bring a copy of its own.
  display->left += unused_left;
  display->right -= unused_right;
  return trimmed(piece, own, is_reversed(piece.strand, master.strand));
}

void RowList::record_aligned(const StdSeg& segment, const SeqLoc* own, const LetterRatio& letters,
                             const MappedSpan& display, bool reversed) {
  const Piece shown = piece_of(own);
  const Trims trims = region_.trims(shown);
  int row = -1;
  for (const SeqLoc& location : each(segment.loc)) {
    ++row;
    if (&location == own && other_rows_only_) continue;
    if (is_gap(&location)) {
      // The gap is as long as the master's piece, told in the letters of the other rows.
      const int32_t length = letters.to_other(shown.length());
      record(row, SeqLocId(&location), ALIGNRANGE_GAP, {kGap, length, SeqLocStrand(&location)},
             display, reversed);
    } else {
      MappedSpan place = display;
      const Piece piece = trimmed(&location, shown, trims, region_.strand(), &place);
      if (piece.start > piece.stop) continue;  // no whole letter is left
      record(row, SeqLocId(&location), ALIGNRANGE_STD, piece, place, reversed);
    }
  }
}

// Letters that the master lacks; `width` counts them in its letters.
void RowList::record_inserted(const StdSeg& segment, const SeqLoc* own, int32_t width,
                              const MappedSpan& display, bool reversed) {
  int row = -1;
  for (const SeqLoc& location : each(segment.loc)) {
    ++row;
    if (&location == own && other_rows_only_) continue;
    if (is_gap(&location)) {
      // The master's own row comes here too when it is shown, since it is the gap that makes this
      // an insertion.
      record(row, SeqLocId(&location), ALIGNRANGE_GAP, {kGap, width, SeqLocStrand(&location)},
             display, reversed);
    } else {
      const Piece piece = piece_of(&location);
      MappedSpan place = display;
      // The caller has left the right end on the anchor in this mode. With 30 there, a row with 5
      // letters takes 31..35, counted in its own letters, not in the master's.
      if (other_rows_only_) place.right += piece.length();
      record(row, SeqLocId(&location), other_rows_only_ ? ALIGNRANGE_INSERT : ALIGNRANGE_STD, piece,
             place, reversed);
    }
  }
}

void RowList::add_continuous(const StdSeg* first) {
  // Read from the whole list before the walk, as the first segments may be gaps or partial.
  const LetterRatio letters(first, region_.id());
  start_chain(1);
  std::vector<const StdSeg*> walk;
  for (const StdSeg& segment : each(first)) walk.push_back(&segment);
  bool reversed = false;
  for (const StdSeg* segment : walk) {
    const SeqLoc* own = location_on(*segment, region_.id());
    if (!own || is_gap(own)) continue;
    // The first segment with letters of the master decides for all. The order is reversed before
    // the turn, because turn_to_start only rotates and can't change the direction.
    reversed = is_reversed(region_.strand(), SeqLocStrand(own));
    break;
  }
  if (reversed) std::ranges::reverse(walk);
  region_.turn_to_start(walk, [this](const StdSeg* segment) {
    const SeqLoc* own = location_on(*segment, region_.id());
    return own && !is_gap(own) ? std::optional(piece_of(own)) : std::nullopt;
  });

  int32_t offset = offset_;
  Piece shown{kGap, kGap, STRAND_UNKNOWN};  // the master's last piece
  for (const StdSeg* segment : walk) {
    const SeqLoc* own = location_on(*segment, region_.id());
    if (!own) continue;
    MappedSpan display;
    if (!is_gap(own)) {
      // Kept even when the piece lies outside the region; an insertion behind it then fails the
      // test of its anchor and is left out, too.
      shown = piece_of(own);
      if (region_.show(shown, offset, &display)) {
        record_aligned(*segment, own, letters, display, reversed);
      }
      continue;
    }
    const int32_t anchor = region_.strand() == STRAND_MINUS ? shown.start : shown.stop;
    // Letters of the others before the master's first piece have nothing to stand behind and
    // aren't shown.
    if (anchor == kGap || !region_.show({anchor, anchor, shown.strand}, offset, &display)) continue;
    display.left = display.right + 1;
    int32_t width = 0;
    for (const SeqLoc& location : each(segment->loc)) {
      if (is_gap(&location)) continue;
      // The first row with letters sets the room for all of them: with a protein as the master, 9
      // inserted bases take 3 places.
      width = letters.to_master(SeqLocLen(&location));
      break;
    }
    if (!other_rows_only_) {
      display.right = clamped_position(int64_t{display.right} + width);
      offset = clamped_position(int64_t{offset} + width);
    }
    record_inserted(*segment, own, width, display, reversed);
  }
}

// Here the master's row is the first location that maps into the region, so it is found by place
// rather than by a row number. Segments that don't reach the region use up a chain number all the
// same.
void RowList::add_separate(const StdSeg* first) {
  uint16_t number = 0;
  for (const StdSeg& segment : each(first)) {
    start_chain(++number);
    MappedSpan display;
    const SeqLoc* own = nullptr;
    for (const SeqLoc& location : each(segment.loc)) {
      if (is_gap(&location) || !SeqLocOffset(region_.location(), &location, &display, offset_)) {
        continue;
      }
      own = &location;
      break;
    }
    if (!own) continue;
    const Piece shown = piece_of(own);
    const Trims trims = region_.trims(shown);
    // When the master's row is shown as well, strands stay as the alignment gives them; alone, the
    // others are turned to suit the region.
    const bool reversed = other_rows_only_ && is_reversed(region_.strand(), shown.strand);
    int row = -1;
    for (const SeqLoc& location : each(segment.loc)) {
      ++row;
      if ((&location == own && other_rows_only_) || is_gap(&location)) continue;
      MappedSpan place = display;
      const Piece piece = trimmed(&location, shown, trims, region_.strand(), &place);
      if (piece.start > piece.stop) continue;
      // The marks from cutting the master at the region's edge don't hold for this row; they are
      // set again from its own partial ends.
      place.left_cut = place.right_cut = false;
      if (location.choice == SEQLOC_INT) {
        auto has_limit = [](const IntFuzz* fuzz, int32_t limit) {
          return fuzz && fuzz->choice == FUZZ_LIM && fuzz->a == limit;
        };
        const auto* interval = record_of<SeqInt>(&location);
        place.left_cut = has_limit(interval->if_from, LIM_LT);
        place.right_cut = has_limit(interval->if_to, LIM_GT);
        // The low end of the row is on the right of the display when the two run against each
        // other.
        if (is_reversed(piece.strand, display.strand)) std::swap(place.left_cut, place.right_cut);
      }
      record(row, SeqLocId(&location), ALIGNRANGE_STD, piece, place, reversed);
    }
  }
}

}  // namespace

// Any of the three results may be null if it isn't wanted. They are left unchanged when false is
// returned.
bool get_align_ends(const SeqAlign* alignment, const SeqId* master, int32_t* start, int32_t* stop,
                    uint8_t* strand) {
  const std::optional<Extent> extent = alignment ? extent_of(alignment, master) : std::nullopt;
  if (!extent) return false;
  if (start) *start = extent->start;
  if (stop) *stop = extent->stop;
  if (strand) *strand = extent->strand;
  return true;
}

AlignData* gather_align_data(const SeqLoc* master, const SeqAlign* alignment, int32_t offset,
                             bool with_ranges, bool other_rows_only) {
  if (!master || !alignment) return nullptr;
  // Declared before the rows, which refer to it. A location without a single id has no master to
  // look for, so it gives no rows.
  const Region region(master);
  if (!region.id()) return nullptr;
  RowList rows(region, offset, with_ranges, other_rows_only);
  rows.add(alignment);
  return rows.release();
}

// The ids belong to the alignment and aren't freed, so it must live as long as the rows are used.
// Null is accepted, and the null returned lets a caller clear its pointer in one statement.
AlignData* FreeAlignData(AlignData* rows) {
  for (AlignData& row : each(rows)) {
    for (AlignRange& range : each(row.first_range)) Qel_MemFree(&range);
    Qel_MemFree(&row);
  }
  return nullptr;
}

}  // namespace quorl
