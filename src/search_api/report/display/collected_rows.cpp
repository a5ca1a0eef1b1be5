/*
 * Collects the alignments of an entity as display rows under a stretch of a master sequence. The
 * alignments and their annotations are listed first; then the master's row is built, and each
 * alignment is turned into rows whose letters, labels, blocks, features and mismatches are filled
 * in. The entry points differ in what they do with this result: they drop the master's row, sort
 * and flatten the rows under it, or regroup them into separate alignments. Rows refer to their
 * annotation by item number, with 0 for a history, so rows and annotation list belong together.
 */
#include "search_api/report/display/collected_rows.h"

#include <algorithm>
#include <span>
#include <string>
#include <utility>

#include "align/alignment_access.h"
#include "align/row_letters.h"
#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/registry.h"
#include "runtime/errors/error_post.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/display/anchored_rows.h"
#include "search_api/report/display/row_access.h"
#include "search_api/report/display/translated_query.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/gather/stack_interval.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/map_records.h"

namespace quorl {

namespace {

// What annotations say of the consistency of their alignments. Those that are only named have no
// rows, and are left out when they tell of other masters.
constexpr uint8_t kAmbiguous = 2, kOnlyNamed = 3;

struct FoundAlignment {
  const SeqAlign* align;
  ItemNumbers item;
  uint32_t annotation;  // 0 for a history
  RowStatus status;
};

// Lists the alignments of an entity. Their rows are made afterwards: that may index records, which
// cleans them up, and nobody may walk over them meanwhile.
class AlignmentList {
 public:
  AlignmentList(const Bioseq* master, const CollectOption& option, std::vector<AnnotInfo>& annots)
      : master_(master), option_(option), annotations_(annots) {}

  std::vector<FoundAlignment> of(uint16_t entity) {
    // The target spans the whole master, not just the locations asked for; rows are cut to the
    // locations later.
    const StackInterval all(0, master_->length - 1, STRAND_PLUS, master_->id);
    GatherParams params = {};
    params.target = all;
    params.no_intervals = true;
    // Everything is ignored at first and then a few types are let through again: histories in any
    // case, annotations and their alignments unless just histories are wanted.
    std::ranges::fill(params.ignore, true);
    params.ignore[OBJ_SEQANNOT] = params.ignore[OBJ_SEQALIGN] = option_.histories_only;
    params.ignore[OBJ_SEQHIST] = params.ignore[OBJ_SEQHIST_ALIGN] = false;
    const auto visit = [](GatherItemContext* context) {
      static_cast<AlignmentList*>(context->user_data)->add(*context);
      return true;
    };
    GatherEntity(entity, this, visit, &params);
    // The list is moved out, so an object of this class serves for one call.
    return std::move(found_);
  }

 private:
  void add(const GatherItemContext& context) {
    const ItemNumbers item = {context.entity_id, context.item_id, context.this_type};
    const auto* align = static_cast<const SeqAlign*>(context.this_item);
    if (context.this_type == OBJ_SEQANNOT) {
      begin_annotation(*static_cast<const SeqAnnot*>(context.this_item), context.item_id);
    } else if (context.this_type == OBJ_SEQHIST_ALIGN) {
      found_.push_back({align, item, 0, RowStatus::kNone});
    } else if (context.this_type == OBJ_SEQALIGN && current_ != 0) {
      found_.push_back({align, item, current_, status_});
    }
  }

  void begin_annotation(const SeqAnnot& annot, uint32_t item_id) {
    // Cleared before the tests, so that alignments of a rejected annotation aren't credited to the
    // one before it.
    current_ = 0;
    if (annot.type != ANNOT_ALIGN) return;
    if (!option_.all_annotations && !is_annot_for_hist_alignment(&annot)) return;
    AlignmentMark mark = get_align_annot_qual(&annot);
    status_ = mark.label == "Mapping Status"      ? RowStatus::kMapping
              : mark.label == "Sequencing Status" ? RowStatus::kSequencing
                                                  : RowStatus::kNone;
    // An annotation that only names its alignments leaves the current number at 0, so it gives no
    // rows, yet it is still listed below if it concerns this master.
    if (mark.kind != AlignmentMark::kConsistency || mark.value != kOnlyNamed) {
      current_ = item_id;
    } else if (!does_annot_match_target(annot)) {
      return;
    }
    annotations_.push_back({item_id, std::move(mark)});
  }

  // Looks at the first alignment alone. An annotation without alignments doesn't match.
  bool does_annot_match_target(const SeqAnnot& annot) const {
    const auto* first = static_cast<const SeqAlign*>(annot.data);
    return first && row_of(SeqIdPtrFromSeqAlign(first), master_->id) != kNoRow;
  }

  const Bioseq* master_;
  const CollectOption& option_;
  std::vector<AnnotInfo>& annotations_;
  std::vector<FoundAlignment> found_;
  uint32_t current_ = 0;  // annotation, whose alignments are taken
  RowStatus status_ = RowStatus::kNone;
};

// Is it of a damaged alignment, which names positions that its sequence doesn't have?
bool wants_too_much(const AlignData& row) {
  const int32_t length = sequence_length(row.id, true);
  // Positions count from 0: in a sequence of 100 letters, a stop of 99 is the last good one. A
  // negative length counts as unknown and rejects nothing.
  return length >= 0 && row.stop >= length;
}

// Proteins have no strand, but displays may run against them.
std::string letters_along(Bioseq* sequence, int32_t from, int32_t to, uint8_t strand) {
  if (is_nucleotide(sequence->mol)) return read_letters(sequence, from, to, strand);
  std::string letters = read_letters(sequence, from, to, STRAND_PLUS);
  // The letters are turned around but not complemented, which has no meaning for a protein.
  if (strand == STRAND_MINUS) std::ranges::reverse(letters);
  return letters;
}

// Puts a row together from its left end on, and notes where letters don't follow those before.
class RowWriter {
 public:
  // Reads range, strand and frame from the row at once, so these must be set before a writer is
  // made for it.
  explicit RowWriter(AlignNode& row)
      : row_(row),
        step_((row.sequence.translated() ? 3 : 1) * (row.sequence.reversed() ? -1 : 1)),
        next_(start(row.sequence.from, row.sequence.to)) {}

  // What the alignment passes over in the master is a gap, too.
  void go_to(int32_t column) { row_.sequence.letters.resize(size_t(column - row_.column), '-'); }
  void add_gap(int32_t columns) { row_.sequence.letters.append(size_t(columns), '-'); }
  void add(int32_t from, int32_t to, const std::string& letters) {
    // The jump is noted before the letters are appended, because the mark takes the row's end as
    // its column.
    pass(start(from, to), letters);
    row_.sequence.letters += letters;
  }
  void insert(int32_t from, int32_t to, const std::string& letters) {
    if (letters.empty()) return;
    pass(start(from, to), letters);
    std::vector<Insertion>& all = row_.insertions;
    // Ranges inserted at the same column join into one insertion. A jump mark has no letters and
    // must stay that way, so after one a new insertion begins.
    if (all.empty() || all.back().column != row_.end_column() || all.back().letters.empty()) {
      all.push_back({row_.end_column(), "", start(from, to)});
    }
    all.back().letters += letters;
  }

 private:
  int32_t start(int32_t from, int32_t to) const { return row_.sequence.reversed() ? to : from; }
  void pass(int32_t position, const std::string& letters) {
    // An insertion without letters is the jump mark; it holds the position at which the row goes
    // on.
    if (position != next_) row_.insertions.push_back({row_.end_column(), "", position});
    // Blanks only spread a protein's letters over codons and stand for no position. Four letters
    // of a reversed translated row that start at 111 leave 99 as the next position, 111 less 4
    // times 3.
    const auto blanks = std::ranges::count(letters, ' ');
    next_ = position + step_ * int32_t(std::ssize(letters) - blanks);
  }

  AlignNode& row_;
  const int32_t step_;
  int32_t next_;  // position that follows the last letter
};

class RowCollector {
 public:
  RowCollector(const SeqLoc* locations, Bioseq* master, const CollectOption& option)
      : locations_(locations),
        master_(master),
        is_protein_(!is_nucleotide(master->mol)),
        option_(option),
        order_(option.feature_order ? *option.feature_order : usual_features(master)) {
    // Decided before the repeats are added below, so that these alone don't switch on features for
    // the subjects. The master's row in the anchored style takes its features by the raised ranks
    // all the same.
    shows_features_ = option.style != RowStyle::kHistory &&
                      std::ranges::any_of(order_.rank, [](uint8_t rank) { return rank != 0; });
    if (!alignment_are_quorl_hits(master)) return;
    for (const uint8_t shown : {FEATDEF_REPEAT_REGION, FEATDEF_REPEAT_UNIT}) {
      // A rank of 0 means not shown. Raising it to at least 1 shows the repeats without lowering a
      // rank that was given.
      order_.rank[shown] = std::max(order_.rank[shown], uint8_t{1});
    }
  }

  AlignNode collect_master_align_node(const SeqId* id);
  // Adds the rows of an alignment.
  void coll_align_data(const FoundAlignment& found, const AlignNode& master,
                       std::vector<AlignNode>& rows);

 private:
  AlignNode new_row(const FoundAlignment& found, const AlignData& data, bool with_details);
  void write_letters(const AlignData& data, Bioseq* sequence, AlignNode& row) const;
  std::string letters_of(const AlignRange& range, Bioseq* sequence) const;
  bool is_master(const SeqId* id) const { return SeqIdForSameBioseq(id, master_->id); }

  const SeqLoc* locations_;
  Bioseq* master_;
  const bool is_protein_;
  const CollectOption& option_;
  FeatureOrder order_;
  bool shows_features_;
  FeaturesOfSequence master_features_, features_;
  uint32_t annotation_ = 0;  // of the last alignment,
  int32_t row_count_ = 0;    // and how many rows it has so far
};

AlignNode RowCollector::collect_master_align_node(const SeqId* id) {
  AlignNode row{.label = row_label(id, master_, option_.longest_label),
                .sequence = {.id = id, .letters = "", .strand = SeqLocStrand(locations_)}};
  AlignedRow& sequence = row.sequence;
  // The row's range is the hull of all locations. It has to be complete before the writer is made,
  // which takes its first expected position from it.
  sequence.from = INT32_MAX;
  for (const SeqLoc& location : each(locations_)) {
    sequence.from = std::min(sequence.from, SeqLocStart(&location));
    sequence.to = std::max(sequence.to, SeqLocStop(&location));
  }
  RowWriter writer(row);
  for (const SeqLoc& location : each(locations_)) {
    for (const SeqLoc& part : parts_of(&location)) {
      const AlignPiece piece = piece_of(&part);
      std::string letters = letters_along(master_, piece.start, piece.stop, piece.strand);
      // Letters that couldn't be read become question marks, so that the columns of what follows
      // stay right. Plus strand locations 10 to 19 and 30 to 39 give 20 letters side by side, with
      // a jump mark for position 30 before the eleventh.
      letters.resize(size_t(piece.length()), '?');
      writer.add(piece.start, piece.stop, letters);
    }
  }
  describe_row(master_, row);
  make_blocks(row, master_);
  if (option_.style == RowStyle::kAnchored) {
    row.features =
        master_features_.CollectFeatureForAlignNode(master_, sequence.from, sequence.to, order_);
  }
  return row;
}

void RowCollector::coll_align_data(const FoundAlignment& found, const AlignNode& master,
                                   std::vector<AlignNode>& rows) {
  // Rows are counted per annotation, and the count starts anew when the annotation changes;
  // alignments of one annotation must therefore come in succession.
  if (std::exchange(annotation_, found.annotation) != found.annotation) row_count_ = 0;
  const uint8_t kind = found.align->segtype;
  // Judged once for the whole alignment, by the rows made before it. With a limit of 20, an
  // alignment that begins after 20 rows still gets details and one after 21 doesn't; a negative
  // limit means none.
  const bool is_late = option_.max_detail_rows >= 0 && row_count_ > option_.max_detail_rows;
  const bool with_details =
      found.status == RowStatus::kNone && kind != SEGS_STD && !(kind == SEGS_DENSEG && is_late);
  int32_t offset = 0;
  // A copy, since cutting it off from its successors must not change the caller's list.
  for (SeqLoc location : each(locations_)) {
    location.next = nullptr;
    const Owned<AlignData, FreeAlignData> all(
        gather_align_data(&location, found.align, offset, true, option_.style != RowStyle::kPairs));
    // Advanced before a damaged alignment can be skipped, or the rows of later locations would
    // stand too far left.
    offset += SeqLocLen(&location);
    // One bad row discards all rows of the alignment at this location, as the others are aligned
    // to it.
    if (std::ranges::any_of(each(all.get()), wants_too_much)) continue;
    // An index rather than an iterator, because adding rows may move the vector's storage.
    const size_t first = rows.size();
    for (const AlignData& data : each(all.get())) {
      rows.push_back(new_row(found, data, with_details));
      ++row_count_;
    }
    if (!with_details || !option_.mismatches) continue;
    const std::span<AlignNode> added = std::span(rows).subspan(first);
    // In pairs the master has a row of its own, with gaps.
    const auto own_row = [&](uint16_t chain) -> const AlignNode& {
      if (option_.style != RowStyle::kPairs) return master;
      const auto own = std::ranges::find_if(added, [&](const AlignNode& row) {
        return row.record.chain == chain && is_master(row.sequence.id);
      });
      return own == added.end() ? master : *own;
    };
    // Mismatches wait until all rows of the location are there, since in pairs the row to compare
    // with may come after the one compared.
    for (AlignNode& row : added) {
      if (is_master(row.sequence.id)) continue;
      CollectMismatchForAlign(row, own_row(row.record.chain), is_protein_);
    }
  }
}

AlignNode RowCollector::new_row(const FoundAlignment& found, const AlignData& data,
                                bool with_details) {
  AlignNode row{.label = "",
                .sequence = {.id = data.id,
                             .letters = "",
                             .from = data.start,
                             .to = data.stop,
                             .strand = data.strand},
                .column = data.extremes.left};
  row.record = {.alignment = found.item,
                .annotation = found.annotation,
                .order = data.order,
                .chain = data.chain,
                .status = found.status};
  const bool has_letters = found.status == RowStatus::kNone;
  // Rows that show a mapping or sequencing status don't load their sequence. Their letters become
  // question marks that merely keep the length.
  const Owned<Bioseq, BioseqUnlock> sequence(has_letters ? BioseqLockById(data.id) : nullptr);
  write_letters(data, sequence.get(), row);
  row.label = row_label(data.id, sequence.get(), option_.longest_label);
  if (!has_letters) {
    const auto* work = data.id->choice == SEQID_GENERAL ? record_of<Dbtag>(data.id) : nullptr;
    // Needs a general id with a database name and a positive number, not text. The name then
    // becomes the label, and one block with that number covers the whole row.
    if (!work || !work->db || !work->tag || work->tag->str || work->tag->id <= 0) return row;
    row.label = work->db;
    row.record.blocks.push_back({row.column, row.end_column() - 1, work->tag->id});
    return row;
  }
  const std::vector<int32_t> numbers = GetUseThisKx(found.align);
  // The first number the alignment carries replaces the accession as label, except in the master's
  // own row.
  if (!numbers.empty() && !is_master(data.id)) row.label = std::to_string(numbers[0]);
  row.record.has_history = sequence_has_alignment(master_, data.id);
  make_blocks(row, master_);
  // A sequence that couldn't be loaded still has its row, with question marks for letters, but no
  // description and no features.
  if (!sequence) return row;
  describe_row(sequence.get(), row);
  if (with_details && shows_features_) {
    FeaturesOfSequence& reader = sequence.get() == master_ ? master_features_ : features_;
    row.features = reader.CollectFeatureForAlignNode(sequence.get(), data.start, data.stop, order_);
  }
  return row;
}

void RowCollector::write_letters(const AlignData& data, Bioseq* sequence, AlignNode& row) const {
  // One of the two is a protein, and the other one codes for it.
  const bool is_mixed = sequence && is_protein_ == is_nucleotide(sequence->mol);
  // Set before the writer is made, which takes steps of 3 through a translated sequence and of 1
  // otherwise.
  if (is_mixed && is_protein_) row.sequence.frame = frame_of(row.sequence, sequence->length);
  RowWriter writer(row);
  for (const AlignRange& range : each(data.first_range)) {
    writer.go_to(range.display.left);
    const int32_t columns = range.display.right - range.display.left + 1;
    if (range.kind == ALIGNRANGE_GAP) {
      writer.add_gap(columns);
      continue;
    }
    std::string letters = letters_of(range, sequence);
    // Insertions take no columns yet, so they are neither spread over codons nor fitted to a
    // width.
    if (range.kind == ALIGNRANGE_INSERT) {
      writer.insert(range.start, range.stop, letters);
      continue;
    }
    if (is_mixed && !is_protein_) {
      // The old letters are taken out first, and the same string is filled anew with each of them
      // widened to a codon.
      for (const char letter : std::exchange(letters, "")) add_codon(letters, letter);
    }
    // Letters must fill exactly the columns of the range. In a mixed pair blanks make up the
    // difference, which the writer doesn't count as positions; elsewhere question marks show what
    // couldn't be read.
    letters.resize(size_t(columns), is_mixed ? ' ' : '?');
    writer.add(range.start, range.stop, letters);
  }
}

std::string RowCollector::letters_of(const AlignRange& range, Bioseq* sequence) const {
  // One question mark for each position keeps the columns right without a sequence.
  if (!sequence) return std::string(size_t(range.stop - range.start + 1), '?');
  if (!is_protein_ || !is_nucleotide(sequence->mol)) {
    return letters_along(sequence, range.start, range.stop, range.strand);
  }
  // Reached for a nucleotide under a protein master. The frame is worked out for each piece by
  // itself, so that a shift between ranges is followed.
  const AlignedRow piece{
      .letters = "", .from = range.start, .to = range.stop, .strand = range.strand};
  return translated_row(sequence, piece.from, piece.to, frame_of(piece, sequence->length)).letters;
}

// Each annotation's rows by themselves.
void sort_rows(std::vector<AlignNode>& rows) {
  // Works on runs of neighbouring rows with the same annotation, so the annotations keep their
  // order. The offset of 0 leaves the columns as they are.
  for (auto first = rows.begin(); first != rows.end();) {
    const auto end = std::find_if(first, rows.end(), [&](const AlignNode& row) {
      return row.record.annotation != first->record.annotation;
    });
    SortAlignNode({first, end}, 0);
    first = end;
  }
}

// Rows of translated searches have no columns in common.
bool is_translated(const AnnotInfo& annotation) {
  // Relies on the numbering of the searches: from kSearchQuorlx on, they are translated.
  return annotation.mark.kind == AlignmentMark::kSearch && annotation.mark.value >= kSearchQuorlx;
}

// All rows, and that of the master.
std::optional<CollectedRows> collect(const SeqLoc* locations, uint16_t entity,
                                     const CollectOption& option) {
  const SeqId* id = locations ? SeqLocId(locations) : nullptr;
  const Owned<Bioseq, BioseqUnlock> master(id && entity != 0 ? BioseqLockById(id) : nullptr);
  if (!master) return std::nullopt;
  for (const SeqLoc& location : each(locations)) {
    // All locations must agree with the strand of the first, as the master's row has a single
    // strand.
    const uint8_t strand = common_strand(SeqLocStrand(locations), SeqLocStrand(&location));
    if (strand == STRAND_OTHER || SeqLocCheck(&location) == 0) return std::nullopt;
  }
  CollectedRows rows;
  // A copy that the result owns. The master's row points to it and outlives the lock on the
  // sequence.
  rows.master_id.reset(SeqIdDup(id));
  rows.nodes.is_protein = !is_nucleotide(master->mol);
  // This call must be over before the collector makes rows, for the reason given at the list's
  // class.
  const std::vector<FoundAlignment> alignments =
      AlignmentList(master.get(), option, rows.annotations).of(entity);
  RowCollector collector(locations, master.get(), option);
  rows.nodes.master = collector.collect_master_align_node(rows.master_id.get());
  for (const FoundAlignment& one : alignments) {
    collector.coll_align_data(one, rows.nodes.master, rows.nodes.others);
  }
  return rows;
}

// A master must reach as far as its rows; columns count from its first one.
void widen_master(AlignNodes& nodes) {
  AlignNode& master = nodes.master;
  int32_t left = master.column, end = master.end_column();
  for (const AlignNode& row : nodes.others) {
    left = std::min(left, row.column);
    end = std::max(end, row.end_column());
  }
  // Blanks go in on the left and the column moves back by as many, so the master's marks still
  // fit. A master at 5 to 14 with a row at 2 to 19 gets 3 blanks before and 5 after it; then
  // everything moves left by 2.
  master.sequence.letters.insert(0, size_t(master.column - left), ' ');
  master.column = left;
  master.sequence.letters.resize(size_t(end - left), ' ');
  AddOffsetToAlignNode(master, -left);
  for (AlignNode& row : nodes.others) AddOffsetToAlignNode(row, -left);
}

}  // namespace

std::optional<CollectOption> set_option_for_collect_align(int style) {
  if (style < 1 || style > 4) {
    post_error("Display", SEV_INFO, 0, 0, "Illegal style for alignment display %d", style);
    return std::nullopt;
  }
  CollectOption option;
  // Numbers above that of kPairs are taken as kPairs.
  option.style = RowStyle(std::min(style, int(RowStyle::kPairs)));
  option.histories_only = option.style != RowStyle::kPairs;
  option.mismatches = option.style != RowStyle::kHistory;
  return option;
}

std::optional<CollectedRows> CollectItemForAlignment(const SeqLoc* locations, uint16_t entity,
                                                     const CollectOption& option) {
  std::optional<CollectedRows> rows = collect(locations, entity, option);
  // The master's row was needed to find mismatches, but isn't part of this result.
  if (rows) rows->nodes.master = {};
  return rows;
}

std::optional<CollectedRows> collect_anpnode_with_option(const SeqLoc* locations, uint16_t entity,
                                                         const CollectOption& option) {
  std::optional<CollectedRows> rows = collect(locations, entity, option);
  if (!rows) return rows;
  if (option.style != RowStyle::kAnchored) {
    rows->nodes.master = {};
    return rows;
  }
  if (rows->nodes.master.sequence.letters.empty()) {
    post_error("Display", SEV_INFO, 0, 0, "Fail to make AlignNode for the master sequence");
    return std::nullopt;
  }
  // Sorting comes before flattening, because it goes by the length of the rows, which then would
  // include inserted letters and filling.
  if (option.sorted) sort_rows(rows->nodes.others);
  // A single translated search among the annotations keeps all rows unflattened.
  if (option.flat_insertions && std::ranges::none_of(rows->annotations, is_translated)) {
    FlatAlignNode(rows->nodes);
  }
  return rows;
}

std::optional<CollectedRows> CollAlignFromSeqAnnot(SeqAnnot* annot, const SeqLoc* locations,
                                                   CollectOption option) {
  if (!annot || annot->type != ANNOT_ALIGN || option.style == RowStyle::kHistory) {
    return std::nullopt;
  }
  uint16_t entity = ObjMgrGetEntityIDForPointer(annot);
  // Alignments are found through the entity, so an annotation that has none yet is registered.
  // Rows come from everything in that entity, not just from this annotation.
  if (entity == 0) entity = ObjMgrRegister(OBJ_SEQANNOT, annot);
  option.histories_only = false;
  option.all_annotations = true;
  // Without mismatches to look for, the limit on detailed rows is lifted.
  if (!option.mismatches) option.max_detail_rows = -1;
  return collect_anpnode_with_option(locations, entity, option);
}

// Rows of one alignment and chain must still be neighbours, as collected and not sorted. The first
// becomes the master of its group and the rest stand under it. The rows are moved out, which
// leaves the collection without any.
std::vector<AlignNodes> ExtractAlignNodes(CollectedRows& rows) {
  std::vector<AlignNodes> alignments;
  const AlignNode* last = nullptr;
  for (AlignNode& row : rows.nodes.others) {
    const bool goes_on = last && last->record.alignment == row.record.alignment &&
                         last->record.chain == row.record.chain;
    if (goes_on) {
      alignments.back().others.push_back(std::move(row));
    } else {
      alignments.push_back(
          {.master = std::move(row), .others = {}, .is_protein = rows.nodes.is_protein});
    }
    last = &row;  // its numbers are still there
  }
  rows.nodes.others.clear();
  for (AlignNodes& nodes : alignments) widen_master(nodes);
  return alignments;
}

void CleanUpAmbiguousYAC(CollectedRows& rows, AmbiguousClones which, const SeqId* master) {
  const auto is_ambiguous = [&](const AnnotInfo& annotation) {
    return annotation.mark.kind == AlignmentMark::kConsistency &&
           annotation.mark.value == kAmbiguous &&
           (which == AmbiguousClones::kAll || annotation.mark.label == "Ambiguous");
  };
  // Besides rows of ambiguous annotations, those with mismatches and those of the given master go.
  // Rows of a history have annotation 0, find no entry in the list and are judged by the other two
  // tests.
  std::erase_if(rows.nodes.others, [&](const AlignNode& row) {
    const auto annotation =
        std::ranges::find(rows.annotations, row.record.annotation, &AnnotInfo::item_id);
    return (annotation != rows.annotations.end() && is_ambiguous(*annotation)) ||
           !row.record.mismatches.empty() ||
           (master && SeqIdForSameBioseq(row.sequence.id, master));
  });
  // Comes last, since the rows above are judged by looking up their annotation in this list.
  std::erase_if(rows.annotations, is_ambiguous);
}

}  // namespace quorl
