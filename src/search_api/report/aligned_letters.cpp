/*
 * Turns the first hit of an alignment into two rows of letters of equal length, and measures or
 * cuts such hits. first_hit brings the different kinds of segments into one form, a Hit with
 * stretches for both rows. aligned_letters then fetches the two sequences, works out each row's
 * range and frame, and lets a RowReader append letters stretch by stretch. The order matters,
 * since a reader loads exactly the range that its row has when it is made. hit_extremes starts
 * from the same Hit but needs no sequences.
 */
#include "search_api/report/aligned_letters.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <vector>

#include "align/row_letters.h"
#include "objects/alignment.h"
#include "objects/descriptor.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "runtime/record.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/bioseq_context.h"
#include "seqaccess/residues/trans_table.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

namespace {

// One segment of a hit, for both rows; it starts at -1 in the row that has a gap.
using Stretch = std::array<AlignPiece, 2>;

// A hit of any kind of alignment, its segments in the order in which they are read.
struct Hit {
  // Borrowed from the alignment. An id stays null when its row is missing or has nothing but gaps,
  // which has_both() tells the callers.
  std::array<const SeqId*, 2> ids = {};
  std::array<uint8_t, 2> strands = {};
  std::vector<Stretch> stretches = {};
  bool may_be_translated = false;
  bool has_both() const { return ids[0] && ids[1]; }
};

// Damaged or edited alignments may have one row only.
bool has_two_rows(const SeqId* ids, int16_t dim) { return rows_of(dim) >= 2 && ids && ids->next; }

// The strands of the first segment stand for the whole row. With fewer than two rows the result is
// an empty Hit, which fails has_both().
Hit hit_of(const DenseSeg& segments) {
  if (!has_two_rows(segments.ids, segments.dim)) return {};
  const DenseTable table{segments};
  Hit hit{.ids = {segments.ids, segments.ids->next},
          .strands = {table.strand(0, 0), table.strand(0, 1)}};
  hit.stretches.reserve(segments.numseg);
  for (int i = 0; i < segments.numseg; ++i) {
    hit.stretches.push_back({table.piece(i, 0), table.piece(i, 1)});
  }
  return hit;
}

Hit hit_of(const DenseDiag& diagonal) {
  if (!has_two_rows(diagonal.id, diagonal.dim)) return {};
  const Stretch stretch = {diagonal_piece(diagonal, 0), diagonal_piece(diagonal, 1)};
  return {.ids = {diagonal.id, diagonal.id->next},
          .strands = {stretch[0].strand, stretch[1].strand},
          .stretches = {stretch}};
}

// `end` is the segment behind the hit.
Hit hit_of(const StdSeg* first, const StdSeg* end) {
  // As an inclusive range, -1 to -2 holds no residues, and the negative start is what marks a gap
  // everywhere else.
  constexpr AlignPiece kGap{-1, -2, STRAND_UNKNOWN};
  Hit hit{.may_be_translated = true};
  for (const StdSeg* segment = first; segment != end; segment = segment->next) {
    Stretch& stretch = hit.stretches.emplace_back(Stretch{kGap, kGap});
    const SeqLoc* location = segment->loc;
    for (int row : {0, 1}) {
      // A segment without a location for each row makes the whole hit unusable, not just this
      // stretch.
      if (!location) return {};
      if (!is_gap(location)) {
        stretch[row] = piece_of(location);
        // Gaps leave id and strand alone, so a row takes both from its last segment that has
        // residues.
        hit.ids[row] = SeqLocId(location);
        hit.strands[row] = stretch[row].strand;
      }
      location = location->next;
    }
  }
  return hit;
}

// All segments of one hit with gaps; otherwise each is a hit by itself.
bool is_continuous(const SeqAlign* align) { return align->type == ALIGN_PARTIAL; }

// Nothing comes back for a missing alignment or an unknown kind of segments, but an empty Hit for
// a damaged one, so callers test both the optional and has_both().
std::optional<Hit> first_hit(const SeqAlign* align) {
  if (!align || !align->segs) return std::nullopt;
  switch (align->segtype) {
    case SEGS_DENSEG:
      return hit_of(*static_cast<const DenseSeg*>(align->segs));
    case SEGS_DENDIAG:
      return hit_of(*static_cast<const DenseDiag*>(align->segs));
    case SEGS_STD: {
      auto* segment = static_cast<const StdSeg*>(align->segs);
      // The end is exclusive: null takes in the whole list, the next segment just the first one.
      return hit_of(segment, is_continuous(align) ? nullptr : segment->next);
    }
    case SEGS_DISC:
      // The segments are themselves a list of alignments here, and only the first of them is
      // followed.
      return first_hit(static_cast<const SeqAlign*>(align->segs));
    default:
      return std::nullopt;
  }
}

// Nucleotides are shown with the first row forwards.
void turn_round(Hit& hit) {
  // Positions stay as they are, because they count along the sequence whichever way it is read.
  // Order and strands have to change together: stretches 50..59, 20..29 on the minus strand become
  // 20..29, 50..59 on the plus strand.
  std::ranges::reverse(hit.stretches);
  for (uint8_t& strand : hit.strands) {
    strand = strand == STRAND_MINUS ? STRAND_PLUS : STRAND_MINUS;
  }
}

// Falls back to 1, the standard code, when the source, its organism, the name or the code itself
// is missing or 0.
int16_t genetic_code(Bioseq* sequence) {
  BioseqContext* context = BioseqContextNew(sequence);  // null for one that was read for a report
  const SeqDescr* source = context
                               ? BioseqContextGetSeqDescr(context, DESCR_SOURCE, nullptr, nullptr)
                               : BioseqGetSeqDescr(sequence, DESCR_SOURCE, nullptr);
  BioseqContextFree(context);
  const OrgRef* organism = source ? record_of<BioSource>(source)->org : nullptr;
  const OrgName* name = organism ? organism->orgname : nullptr;
  return name && name->gcode ? name->gcode : int16_t{1};
}

// The letters of one row, stretch after stretch.
class RowReader {
 public:
  // Loads the row's whole range at once, in reading direction. The row must have its range, strand
  // and frame by now and must outlive the reader, which keeps a reference to it.
  RowReader(Bioseq* sequence, const AlignedRow& row)
      : row_(row), stored_(read_letters(sequence, row.from, row.to, row.strand)) {
    if (row.translated()) table_ = PersistentTransTableByGenCode(genetic_code(sequence));
  }

  // False when the sequence is too short.
  bool read(const AlignPiece& piece, int32_t columns, std::string& letters) const {
    // On the minus strand the stored letters begin at row.to. For a row 100..199 and a piece
    // 150..179 the offset is 199 - 179 = 20 there, and 150 - 100 = 50 on the plus strand.
    const size_t at = row_.strand == STRAND_MINUS ? row_.to - piece.stop : piece.start - row_.from;
    if (!table_) {
      if (at + columns > stored_.size()) return false;
      letters.append(stored_, at, columns);
      return true;
    }
    // A codon that runs past the stored letters becomes a question mark, so a translated read
    // doesn't fail as an untranslated one does.
    for (size_t codon = at; codon < at + 3 * size_t(columns); codon += 3) {
      letters += codon + 3 > stored_.size()
                     ? '?'
                     : table_->amino_acid[table_->codon(&stored_[codon])][TransTable::plus];
    }
    return true;
  }

 private:
  const AlignedRow& row_;
  const std::string stored_;
  const TransTable* table_ = nullptr;
};

// A protein's residues tell how many columns a stretch has: beside them the other sequence may have
// some bases more or less than their codons.
int32_t columns_of(const Stretch& stretch, const AlignedRow* const rows[2]) {
  // The first row with residues and no translation decides. Ten residues beside 31 bases make 10
  // columns; 30 bases beside a gap in the protein have no such row and make 30 / 3 = 10. The
  // frames must be set before, as translated() depends on them.
  for (int i : {0, 1}) {
    if (stretch[i].start >= 0 && !rows[i]->translated()) return stretch[i].length();
  }
  return std::max(stretch[0].length(), stretch[1].length()) / 3;
}

int32_t letter_width(const AlignedRow& row) { return row.translated() ? 3 : 1; }

// Keeps the columns from `first` up to `end`.
void cut_row(AlignedRow& row, size_t first, size_t end) {
  // Gaps take up columns but no positions, so they are left out of the count.
  const auto residues = [&row](size_t from, size_t to) {
    const auto begin = row.letters.begin();
    const auto gaps = std::count(begin + ptrdiff_t(from), begin + ptrdiff_t(to), '-');
    return letter_width(row) * int32_t(ptrdiff_t(to - from) - gaps);
  };
  const int32_t before = residues(0, first), kept = residues(first, end);
  // A reversed row begins at its high end, so columns cut off in front lower `to`. With 2 codons
  // cut and 5 kept, a row 100..129 becomes 106..120 when read forwards and 109..123 when reversed.
  if (row.reversed()) {
    row.to -= before;
    row.from = row.to - kept + 1;
  } else {
    row.from += before;
    row.to = row.from + kept - 1;
  }
  row.letters = row.letters.substr(first, end - first);
}

}  // namespace

// Asking for another query unlocks the one before, so a pointer from here lasts only until then. A
// failed lock is not remembered and is tried again the next time.
Bioseq* ReportedSequences::query(const SeqId* id) {
  if (!query_ || !SeqIdIn(id, query_->id)) query_.reset(BioseqLockById(id));
  return query_.get();
}

// Looks at the two subjects at hand first, then reads from the databases, and locks the sequence
// only when that fails. The record that was read is reused at the same address, so an earlier
// pointer to it shows the new subject afterwards.
Bioseq* ReportedSequences::subject(const SeqId* id) {
  const auto is_it = [id](const Bioseq& sequence) {
    return std::ranges::any_of(each(sequence.id),
                               [id](const SeqId& own) { return has_same_spelling(id, &own); });
  };
  if (is_it(read_subject_)) return &read_subject_;
  if (loaded_subject_ && is_it(*loaded_subject_)) return loaded_subject_.get();
  forget_subject();
  if (ReadDBBioseqRead(id, &read_subject_)) return &read_subject_;
  // Clears whatever the failed read left, so that a later call can't match it.
  forget_subject();
  loaded_subject_.reset(BioseqLockById(id));
  return loaded_subject_.get();
}

void ReportedSequences::forget_subject() {
  BioseqFreeComponents(&read_subject_);
  SeqIdSetFree(read_subject_.id);
  // Without this the next call, or the destructor, would free the same pointers again.
  read_subject_ = {};
}

std::optional<AlignedPair> aligned_letters(const SeqAlign* align, ReportedSequences& sequences,
                                           RowOrder order) {
  std::optional<Hit> hit = first_hit(align);
  if (!hit || !hit->has_both()) return std::nullopt;
  Bioseq* const locked[] = {sequences.query(hit->ids[0]), sequences.subject(hit->ids[1])};
  if (!locked[0] || !locked[1]) return std::nullopt;
  AlignedPair pair;
  pair.is_protein = hit->may_be_translated || !is_nucleotide(locked[0]->mol);
  // Only nucleotide pairs are turned; in a protein alignment the frame's sign carries the
  // direction. A pair stored as minus and plus comes out as plus and minus.
  if (!pair.is_protein && hit->strands[0] == STRAND_MINUS && order == RowOrder::kMasterForwards) {
    turn_round(*hit);
  }
  AlignedRow* const rows[] = {&pair.master, &pair.target};
  for (int i : {0, 1}) {
    AlignedRow& row = *rows[i];
    row.id = hit->ids[i];
    row.strand = hit->strands[i];
    // The range spans all pieces of the row, in whatever order they come, and passes over its
    // gaps.
    for (const Stretch& stretch : hit->stretches) {
      const AlignPiece& piece = stretch[i];
      if (piece.start < 0) continue;
      row.from = row.from < 0 ? piece.start : std::min(row.from, piece.start);
      row.to = std::max(row.to, piece.stop);
    }
    if (row.from < 0) return std::nullopt;
    const Bioseq* sequence = locked[i];
    // Needs the finished range, since the frame is counted from one of its ends.
    if (pair.is_protein && is_nucleotide(sequence->mol))
      row.frame = frame_of(row, sequence->length);
  }

  // Made only now, when ranges and frames are final.
  const RowReader readers[] = {{locked[0], pair.master}, {locked[1], pair.target}};
  int32_t shift = 0;  // that the last stretch left behind
  for (const Stretch& stretch : hit->stretches) {
    // A shift is noted at the column where the next stretch begins, so bases left over by the last
    // stretch are not reported.
    if (shift != 0) pair.shifts.push_back({int32_t(pair.master.letters.size()), shift});
    shift = 0;
    const int32_t columns = columns_of(stretch, rows);
    for (int i : {0, 1}) {
      AlignedRow& row = *rows[i];
      if (stretch[i].start < 0) {
        row.letters.append(columns, '-');
        continue;
      }
      if (!readers[i].read(stretch[i], columns, row.letters)) return std::nullopt;
      // With 10 columns, 31 bases leave a shift of 1 that is passed over, and 29 give -1, a base
      // that is read twice.
      if (row.translated()) shift = stretch[i].length() - 3 * columns;
    }
  }
  return pair;
}

// Walks along the master's residues and keeps the columns from the first to the last that lies
// wholly inside the range. Gaps between those stay; gaps at the edges go, because a gap moves
// neither bound.
std::optional<AlignedPair> part_of(const AlignedPair& pair, int32_t from, int32_t to) {
  const size_t columns = pair.master.letters.size();
  size_t first = columns, end = 0;
  const int32_t width = letter_width(pair.master);
  int32_t passed = 0;
  for (size_t column = 0; column < columns; ++column) {
    if (pair.master.letters[column] == '-') continue;
    // The lowest position of this letter. In a reversed, translated row that ends at 299 the first
    // codon is 297..299 and the second 299 - 3 - 3 + 1 = 294..296.
    const int32_t low =
        pair.master.reversed() ? pair.master.to - passed - width + 1 : pair.master.from + passed;
    passed += width;
    if (low < from || low + width - 1 > to) continue;
    first = std::min(first, column);
    end = column + 1;
  }
  // Still at their starting values when no residue fits.
  if (first >= end) return std::nullopt;
  AlignedPair part = pair;
  part.shifts.clear();
  cut_row(part.master, first, end);
  cut_row(part.target, first, end);
  return part;
}

// Each copy points at its own segment, but that segment is still linked to the ones behind it.
// Readers must stop after the first, as first_hit does, and must not free the copies' contents.
std::vector<SeqAlign> hits_of(const SeqAlign* align) {
  std::vector<SeqAlign> hits;
  auto add_each = [&](auto* segment) {
    for (; segment; segment = segment->next) hits.emplace_back(*align).segs = segment;
  };
  if (align->segtype == SEGS_DENDIAG) {
    add_each(static_cast<DenseDiag*>(align->segs));
  } else if (align->segtype == SEGS_STD && !is_continuous(align)) {
    add_each(static_cast<StdSeg*>(align->segs));
  } else {
    hits.push_back(*align);
  }
  return hits;
}

std::optional<HitExtremes> hit_extremes(const SeqAlign* align) {
  const std::optional<Hit> hit = first_hit(align);
  if (!hit || !hit->has_both()) return std::nullopt;
  const auto is_pair = [](const Stretch& stretch) {
    return stretch[0].start >= 0 && stretch[1].start >= 0;
  };
  // Letters for each column. Beside a protein the other sequence has about three.
  std::array<int32_t, 2> letters = {1, 1};
  // Widths can only be told where both rows have residues, so a hit without such a stretch has no
  // extremes.
  const auto pair = std::ranges::find_if(hit->stretches, is_pair);
  if (pair == hit->stretches.end()) return std::nullopt;
  if (hit->may_be_translated) {
    const int32_t first = (*pair)[0].length(), second = (*pair)[1].length();
    // Compares with a factor of two so that a few bases too many or too few don't matter: 31
    // beside 10 gives 3 and 1, 30 beside 30 gives 3 and 3.
    letters = {2 * first > second ? 3 : 1, 2 * second > first ? 3 : 1};
  }
  HitExtremes extremes{.master = {INT32_MAX, -1, hit->strands[0]},
                       .target = {INT32_MAX, -1, hit->strands[1]},
                       .columns = 0,
                       .gaps = 0};
  for (const Stretch& stretch : hit->stretches) {
    HitExtremes::Side* const sides[] = {&extremes.master, &extremes.target};
    for (int i : {0, 1}) {
      if (stretch[i].start < 0) continue;
      sides[i]->from = std::min(sides[i]->from, stretch[i].start);
      sides[i]->to = std::max(sides[i]->to, stretch[i].stop);
    }
    // Picks the row that tells the columns, the second one if it has a letter for each. For 29
    // bases beside 10 residues that gives 10, where 29 / 3 would give 9.
    const int shown = stretch[0].start < 0 || (is_pair(stretch) && letters[1] == 1);
    extremes.columns += stretch[shown].length() / letters[shown];
    // Counts stretches, not columns, so a gap of 5 columns adds 1.
    extremes.gaps += !is_pair(stretch);
  }
  return extremes;
}

// The range is kept even when the sequence can't be locked; only the letters are empty then.
// Proteins keep strand 0.
AlignedRow sequence_row(const SeqId* id, int32_t from, int32_t to) {
  AlignedRow row{.id = id, .letters = "", .from = from, .to = to};
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  if (sequence) {
    row.letters = read_letters(sequence.get(), from, to, STRAND_PLUS);
    if (is_nucleotide(sequence->mol)) row.strand = STRAND_PLUS;
  }
  return row;
}

// Frames on the minus strand count from the sequence's end: with length 100 and `to` 97, two bases
// are passed and the frame is -3. Forwards, `from` 4 gives frame 2.
int16_t frame_of(const AlignedRow& row, int32_t sequence_length) {
  if (row.strand != STRAND_MINUS) return int16_t(row.from % 3 + 1);
  return int16_t(-((sequence_length - row.to - 1) % 3 + 1));
}

AlignedRow translated_row(Bioseq* sequence, int32_t from, int32_t to, int16_t frame) {
  // Bases before the first codon, in reading order.
  const int32_t passed = frame > 0 ? from : sequence->length - to - 1;
  // Bases to drop until the frame's next codon begins; adding 3 keeps the dividend from going
  // below 0. For frame 2 and the range 6..20 it is (1 + 3 - 0) % 3 = 1, which leaves 14 bases, 4
  // codons and the row 7..18.
  const int32_t skipped = (std::abs(frame) - 1 + 3 - passed % 3) % 3;
  const int32_t codons = std::max(to - from + 1 - skipped, 0) / 3;
  AlignedRow row{.id = sequence->id,
                 .letters = "",
                 .strand = frame > 0 ? STRAND_PLUS : STRAND_MINUS,
                 .frame = frame};
  row.from = frame > 0 ? from + skipped : to - skipped - 3 * codons + 1;
  row.to = row.from + 3 * codons - 1;
  // Without a whole codon the row ends one before it starts, and nothing is read.
  if (codons > 0) {
    RowReader(sequence, row).read({row.from, row.to, row.strand}, codons, row.letters);
  }
  return row;
}

}  // namespace quorl
