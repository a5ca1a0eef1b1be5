/*
 * Writes alignments as text, either pair by pair or with the subjects in rows along one query. The
 * public functions fill a Display, and most let `show` pick the layout from it. In each layout an
 * alignment is split into hits, aligned_letters fetches the letters of a hit, the query is masked,
 * features are collected for the rows, and add_rows sets the result. Pairs are written in portions
 * as they come; the other two layouts gather their hits first, because the range of the query is
 * known only then. Sequences and features are kept in objects that the hits of one call share.
 */
#include "search_api/report/display/alignment_text.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <span>
#include <string>
#include <unordered_map>
#include <utility>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "runtime/text/paragraph_printer.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/alignment_summary.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/display/anchored_rows.h"
#include "search_api/report/display/annotation_marks.h"
#include "search_api/report/display/feature_rows.h"
#include "search_api/report/display/query_masks.h"
#include "search_api/report/display/text_rows.h"
#include "search_api/report/display/translated_query.h"
#include "search_api/report/report_links.h"
#include "search_api/report/report_options.h"
#include "search_api/report/report_text.h"
#include "search_api/report/score_header.h"
#include "search_api/report/subject_pruning.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// For the score header of pairs with shifted frames, in place of the width and margin that the
// rows have.
constexpr int16_t kFrameshiftHeaderWidth = 72, kFrameshiftHeaderIndent = 12;

// The caller's settings, copied so that one group of annotations can change options, matrix and
// profile without touching the next group, and the state of the current run. Pointers in it still
// lead to the caller's data.
struct Display : TextAlignSettings {
  explicit Display(const TextAlignSettings& settings)
      : TextAlignSettings(settings), masked(settings.masks) {}
  MaskedRanges masked;
  bool translated_query = false;  // its protein is the master of the pair
  bool out_of_frame = false;
  std::optional<FeatNode> marked;  // a place on the query

  bool has(uint32_t option) const { return options & option; }
  // Limits that leave nothing out, so that callers can skip the cutting.
  bool shows_all() const { return left <= 0 && right == INT32_MAX; }
};

// The subject is null for a query. A hit may restrict it to some of its numbers.
std::string id_label(const Display& display, const SeqId* id, const Bioseq* subject = nullptr,
                     const SeqAlign* hit = nullptr) {
  // Numbers from the scores of the hit go before everything else, even without kShowKx. Of several
  // the first is the label.
  if (hit) {
    const std::vector<int32_t> numbers = GetUseThisKx(hit);
    if (!numbers.empty()) return std::to_string(numbers[0]);
  }
  if (display.has(kShowKx) && id->choice == SEQID_KX) return std::to_string(id->data.int_value);
  return row_label(id, subject);
}

// Where the frame shifts, marks get columns of their own.
void mark_shifts(const std::vector<FrameShift>& shifts, AlignedRow& row) {
  // From the last shift to the first, since an insertion moves the columns behind it: with shifts
  // at 10 and 20, the mark at 20 leaves column 10 where it is. This needs shifts in rising order
  // of their columns.
  for (size_t i = shifts.size(); i-- > 0;) {
    // The translated row gets the slashes and the other row as many blanks, so that both grow by
    // the same length. A shift of -2 gives two backslashes, one of 1 a single forward slash.
    const char mark = !row.translated() ? ' ' : shifts[i].bases > 0 ? '/' : '\\';
    row.letters.insert(shifts[i].column, std::abs(shifts[i].bases), mark);
  }
}

// What is marked below the rows of a query and its subjects. Translated rows have no marks.
class MarkedFeatures {
 public:
  explicit MarkedFeatures(const Display& display) : display_(display) {}

  // The query decides which kinds are shown.
  void choose_for(const Bioseq* query) {
    // Compared by address, so that a run of hits with one query asks for the kinds once. What was
    // collected for a subject is dropped together with the kinds it was collected for.
    if (query == last_query_ || !query) return;
    last_query_ = query;
    subject_ = {};
    order_ = display_.feature_order ? *display_.feature_order : usual_features(query);
  }
  // This or choose_for has to be called before of_subject, which uses the kinds that the query has
  // set.
  std::vector<FeatNode> of_query(Bioseq* query, const AlignedRow& row) {
    choose_for(query);
    if (row.translated()) return {};
    std::vector<FeatNode> features =
        query_.CollectFeatureForAlignNode(query, row.from, row.to, order_);
    // Added to each untranslated query row, without a look at the range of the row.
    if (display_.marked) features.push_back(*display_.marked);
    return features;
  }
  std::vector<FeatNode> of_subject(Bioseq* subject, const AlignedRow& row) {
    if (row.translated()) return {};
    return subject_.CollectFeatureForAlignNode(subject, row.from, row.to, order_);
  }

 private:
  const Display& display_;
  const Bioseq* last_query_ = nullptr;
  FeatureOrder order_;
  FeaturesOfSequence query_, subject_;
};

// Builds the two rows from copies, so that the shift marks put into them don't reach `pair`, which
// the caller may still count columns in.
AlignNodes pair_rows(const Display& display, const SeqAlign* hit, const AlignedPair& pair,
                     ReportedSequences& sequences, MarkedFeatures& features) {
  Bioseq* sequence = sequences.subject(pair.target.id);
  const bool fixed = display.has(kQuerySubjectLabels);
  AlignNode query{.label = fixed ? "Query:" : id_label(display, pair.master.id),
                  .sequence = pair.master};
  AlignNode subject{.label = fixed ? "Sbjct:" : id_label(display, pair.target.id, sequence, hit),
                    .sequence = pair.target};
  // The query goes first because it chooses the kinds of features for both rows.
  query.features = features.of_query(sequences.query(pair.master.id), pair.master);
  subject.features = features.of_subject(sequences.annotated_subject(pair.target.id), pair.target);
  for (AlignNode* row : {&query, &subject}) mark_shifts(pair.shifts, row->sequence);
  // Labels and features are in the nodes by now and move with them. The subject becomes the master
  // of the rows; master_last is set from the same flag and belongs to this swap.
  if (display.translated_query) std::swap(query, subject);
  AlignNodes rows{.master = std::move(query),
                  .others = {},
                  .is_protein = pair.is_protein,
                  .matrix = display.matrix,
                  .profile = display.profile,
                  .master_last = display.translated_query,
                  .out_of_frame = display.out_of_frame};
  rows.others.push_back(std::move(subject));
  return rows;
}

// A hit may stand for a cluster of subjects. Its identifiers go on with those of the others, each
// of which gets a line.
void add_cluster(const Display& display, const SeqAlign* hit, bool are_nucleotides, size_t width,
                 std::string& text) {
  // In an alignment of two rows the chain of the subject's identifiers can hold a cluster. A
  // single identifier means that there is none.
  const SeqId* shown = rows_of(hit->dim) == 2 ? TxGetSubjectIdFromSeqAlign(hit) : nullptr;
  if (!shown || !shown->next) return;
  text += " Other sequences in the cluster (" +
          std::to_string(std::ranges::distance(each(shown->next))) + " total)\n";
  ReportedSequences sequences;
  for (const SeqId& other : each(shown->next)) {
    // A copy without its successor, so that the text and the lookup take this identifier alone
    // while the chain stays whole. It borrows what the original points to and must not be freed.
    SeqId id = other;
    id.next = nullptr;
    const std::string label = seqid_text(&id, SEQID_TEXT_FASTA_LONG);
    const Bioseq* sequence = sequences.subject(&id);
    const char* title = sequence ? BioseqGetTitle(sequence) : nullptr;
    // What the label and a blank leave of the width: 80 - 25 - 1 = 54 letters of the title. The
    // minimum keeps the unsigned difference from wrapping when the label is longer than the width.
    const size_t room = width - std::min(width, label.size() + 1);
    const std::string start = std::string(title ? title : "").substr(0, room);
    const bool html = display.has(kHtml);
    const LinkedSubject linked{
        .ids = &id, .is_nucleotide = are_nucleotides, .options = display.options};
    text += "    + " + (html ? link_row(linked, html_text(label), false) : label) + " " +
            (html ? html_text(start) : start) + "\n";
  }
  text += "\n\n";
}

void add_header(const Display& display, const SeqAlign* hit, Bioseq* subject,
                const AlignedPair& pair, int16_t margin, bool follower, std::string& text) {
  const bool out_of_frame = display.out_of_frame;
  // Links and the cluster go with the first hit of a subject; a follower is a further hit of the
  // same one.
  const bool has_links = display.has(kHtml) && !follower;
  // Has a name because the argument below takes a pointer into it, which must hold until
  // FormatScoreFunc returns.
  const std::string ranges = has_links ? subject_ranges(hit) : "";
  FormatScoreFunc(
      {.options = display.options,
       .line_len = out_of_frame ? kFrameshiftHeaderWidth : int16_t(display.line_len + margin),
       .indent_len = out_of_frame ? kFrameshiftHeaderIndent : margin,
       .bsp = subject,
       .sp = find_score_in_align(hit),
       .pair = &pair,
       .sum = count_columns(pair, display.matrix, display.profile),
       .follower = follower,
       .segs = ranges.c_str(),
       .db_list = display.db_list,
       .db_name = display.db_name},
      text);
  if (!follower) {
    // A translated subject is compared as protein, yet its own sequence consists of bases, and
    // that is what counts for links to it.
    const bool are_nucleotides = !pair.is_protein || pair.target.translated();
    add_cluster(display, hit, are_nucleotides, size_t(display.line_len + margin), text);
  }
  if (has_links && display.has(kCrossSpeciesLink)) {
    text += cross_species_link(pair.master.id, pair.target.id);
  }
}

// What the display shows of an alignment; nothing when that is outside, or can't be had.
std::optional<AlignedPair> shown_pair(const Display& display, const SeqAlign* hit,
                                      ReportedSequences& sequences) {
  std::optional<AlignedPair> pair = aligned_letters(hit, sequences);
  if (pair && !display.shows_all()) return part_of(*pair, display.left, display.right);
  return pair;
}

// Each return of false comes before the first addition, so a pair that isn't shown leaves the text
// as it was.
bool add_pair(const Display& display, const SeqAlign* hit, ReportedSequences& sequences,
              MarkedFeatures& features, bool follower, std::string& text) {
  std::optional<AlignedPair> pair = aligned_letters(hit, sequences);
  if (!pair) return false;
  // Comes before the cut, so that the part has the masked letters too, and before the header
  // counts columns.
  MaskWithLowComplexity(pair->master, display.masked, pair->is_protein);
  std::optional<AlignedPair> part;
  if (!display.shows_all() && !(part = part_of(*pair, display.left, display.right))) return false;
  // The rows come from the part, while the header below gets the whole pair: its counts cover the
  // alignment even where the window shows less of it.
  const AlignNodes rows = pair_rows(display, hit, part ? *part : *pair, sequences, features);
  // Needed before the header, which is indented by the margin of the rows.
  const TextLayout layout = layout_of({&rows, 1}, display.options);
  if (display.has(kHtml)) text += "<PRE>\n";
  if (display.score_lines) {
    Bioseq* subject = sequences.subject(pair->target.id);
    add_header(display, hit, subject, *pair, layout.margin(), follower, text);
  }
  add_rows({&rows, 1}, layout, display.line_len, display.options, text);
  if (display.has(kHtml)) text += "</PRE>\n";
  text += "\n\n";
  return true;
}

// A shifted frame that can't be shown ends the report.
bool show_pairs(const Display& display, const SeqAlign* aligns, std::FILE* fp) {
  // Text gathers until it has 65536 characters, so that many short pairs make few writes. The call
  // after the loop writes the rest.
  constexpr size_t kMostText = 1 << 16;
  bool shown = false;
  const SeqAlign* previous = nullptr;
  ReportedSequences sequences;
  MarkedFeatures features(display);
  std::string text;
  auto write = [&] {
    fwrite(text.data(), 1, text.size(), fp);
    text.clear();
  };
  for (const SeqAlign& align : each(aligns)) {
    // True from the start when the alignment before had the same subject, and otherwise from the
    // first shown hit on.
    bool follower = previous && same_subject(previous, &align);
    for (const SeqAlign& hit : hits_of(&align)) {
      if (add_pair(display, &hit, sequences, features, follower, text)) {
        follower = shown = true;
        if (text.size() >= kMostText) write();
      } else if (display.out_of_frame) {
        // The pairs before this one still go to the file, although the result is false.
        write();
        return false;
      }
    }
    previous = &align;
  }
  write();
  return shown;
}

// Above rows that stand together each subject has the score header of its first row.
class SubjectHeaders {
 public:
  explicit SubjectHeaders(const Display& display) : display_(display) {}

  void add(const SeqAlign& hit, const AlignedPair& pair) {
    // emplace keeps the first hit for an identifier and ignores later ones. The hit is copied as a
    // struct, so what it points to must outlive this object.
    if (display_.score_lines) hits_.emplace(pair.target.id, hit);
  }
  std::string text(std::span<const AlignNodes> groups, ReportedSequences& sequences) const {
    std::string text;
    if (hits_.empty()) return text;
    const int16_t margin = layout_of(groups, display_.options).margin();
    std::vector<const SeqId*> subjects;
    for (const AlignNodes& rows : groups) {
      for (const AlignNode& row : rows.others) {
        const SeqId* id = row.sequence.id;
        // Two alignments can name one subject through different pointers, so the spelling decides
        // whether its header is there already.
        const auto is_it = [id](const SeqId* known) { return has_same_spelling(id, known); };
        if (std::ranges::any_of(subjects, is_it)) continue;
        subjects.push_back(id);
        // A row must have the very pointer that was given to add: the map goes by addresses, and
        // at throws for one that it doesn't know.
        const SeqAlign& hit = hits_.at(id);
        // The letters are fetched anew, so the query has to be masked again before the header
        // counts columns. The window isn't applied, and the counts are those of the whole hit.
        if (std::optional<AlignedPair> pair = aligned_letters(&hit, sequences)) {
          MaskWithLowComplexity(pair->master, display_.masked, pair->is_protein);
          add_header(display_, &hit, sequences.subject(id), *pair, margin, false, text);
        }
      }
    }
    return text;
  }

 private:
  const Display& display_;
  std::unordered_map<const SeqId*, SeqAlign> hits_;  // by the identifier that their row has
};

// One layout is made from all groups together, and the headers take their margin from the same
// groups and options, so that both agree.
void write_groups(const Display& display, std::span<const AlignNodes> groups,
                  const SubjectHeaders& headers, ReportedSequences& sequences, std::FILE* fp) {
  std::string text;
  if (display.has(kHtml)) text += "<PRE>\n";
  text += headers.text(groups, sequences);
  add_rows(groups, layout_of(groups, display.options), display.line_len, display.options, text);
  if (display.has(kHtml)) text += "</PRE>\n";
  fwrite(text.data(), 1, text.size(), fp);
}

// The query from one position to another; without letters when it can't be had.
AlignNode collect_master_align_node(const Display& display, const SeqId* id, int32_t from,
                                    int32_t to, bool is_protein, ReportedSequences& sequences,
                                    MarkedFeatures& features) {
  AlignNode master{.label = id_label(display, id), .sequence = sequence_row(id, from, to)};
  // Callers take a row without letters as the sign to give up, so neither masks nor features are
  // worked out for it.
  if (master.sequence.letters.empty()) return master;
  MaskWithLowComplexity(master.sequence, display.masked, is_protein);
  master.features = features.of_query(sequences.query(id), master.sequence);
  return master;
}

// The columns are those of the query, from the first to the last that is aligned.
bool show_anchored(const Display& display, const SeqAlign* aligns, std::FILE* fp) {
  AlignNodes rows;
  rows.matrix = display.matrix;
  rows.profile = display.profile;
  ReportedSequences sequences;
  MarkedFeatures features(display);
  SubjectHeaders headers(display);
  Owned<SeqId, SeqIdFree> query;
  // Start values that any position replaces, so the first hit sets both ends. Hits at 30 to 90 and
  // 10 to 50 then give 10 to 90.
  int32_t first = std::numeric_limits<int32_t>::max(), last = -1;
  for (const SeqAlign& align : each(aligns)) {
    for (const SeqAlign& hit : hits_of(&align)) {
      const std::optional<AlignedPair> pair = shown_pair(display, &hit, sequences);
      if (!pair) continue;
      // The query of the first shown hit stands for that of all. It is a copy because it is needed
      // after the loop, when the pair is gone.
      if (!query) query.reset(SeqIdDup(pair->master.id));
      headers.add(hit, *pair);
      first = std::min(first, pair->master.from);
      last = std::max(last, pair->master.to);
      rows.is_protein = pair->is_protein;
      Bioseq* subject = sequences.subject(pair->target.id);
      // The features of the query wait until its full range is known, but the kinds it chooses are
      // needed now for those of the subject.
      features.choose_for(sequences.query(pair->master.id));
      AlignNode row = coll_align_data(*pair, id_label(display, pair->target.id, subject, &hit));
      row.features =
          features.of_subject(sequences.annotated_subject(pair->target.id), pair->target);
      rows.others.push_back(std::move(row));
    }
  }
  if (rows.others.empty()) return false;
  // Has to follow the loop, since each further hit may still lower `first`.
  SortAlignNode(rows.others, first);

  rows.master = collect_master_align_node(display, query.get(), first, last, rows.is_protein,
                                          sequences, features);
  if (rows.master.sequence.letters.empty()) return false;
  // The first row speaks for all of them. Translated rows keep their insertions whatever the
  // option says.
  const bool translated = rows.others[0].sequence.translated();
  if (display.has(kFlatInsertions) && !translated) FlatAlignNode(rows);

  write_groups(display, {&rows, 1}, headers, sequences, fp);
  return true;
}

// Proteins under the bases that code for their relatives.
bool show_under_translations(const Display& display, const SeqAlign* aligns, std::FILE* fp) {
  ReportedSequences sequences;
  MarkedFeatures features(display);
  SubjectHeaders headers(display);
  Owned<SeqId, SeqIdFree> id;  // of the query
  int32_t first = std::numeric_limits<int32_t>::max(), last = -1;
  std::vector<std::pair<int16_t, std::vector<AlignNode>>> frames;  // as they are met
  for (const SeqAlign& align : each(aligns)) {
    for (const SeqAlign& hit : hits_of(&align)) {
      const std::optional<AlignedPair> pair = shown_pair(display, &hit, sequences);
      // A hit whose query isn't translated has no frame to stand in and is left out.
      if (!pair || !pair->master.translated()) continue;
      if (!id) id.reset(SeqIdDup(pair->master.id));
      headers.add(hit, *pair);
      first = std::min(first, pair->master.from);
      last = std::max(last, pair->master.to);
      // A linear search keeps the frames in the order in which they appear; a new one goes to the
      // end, and insert gives its place. Hits in frames 2, 1 and 2 make two entries, the one for
      // frame 2 with two rows.
      auto frame = std::ranges::find(frames, pair->master.frame,
                                     &std::pair<int16_t, std::vector<AlignNode>>::first);
      if (frame == frames.end()) frame = frames.insert(frame, {pair->master.frame, {}});
      const Bioseq* subject = sequences.subject(pair->target.id);
      frame->second.push_back(
          row_by_codons(*pair, id_label(display, pair->target.id, subject, &hit)));
    }
  }
  if (frames.empty()) return false;

  Bioseq* query = sequences.query(id.get());
  std::vector<AlignNodes> groups(1);
  // Refers into `groups`, so it must not be used after the push_back below, which can move the
  // elements.
  AlignNode& bases = groups[0].master;
  // This row shows the query as bases, hence the false for is_protein, even though the hits were
  // compared as proteins.
  bases = collect_master_align_node(display, id.get(), first, last, false, sequences, features);
  if (!query || bases.sequence.letters.empty()) return false;
  for (auto& [frame, proteins] : frames) {
    // Each frame gets the same first and last position as the bases, so that all groups cover one
    // stretch of the query.
    groups.push_back(frame_rows(query, first, last, frame, display.masked, std::move(proteins)));
    groups.back().matrix = display.matrix;
  }
  write_groups(display, groups, headers, sequences, fp);
  return true;
}

// A given matrix is used as it is. Otherwise the default is loaded if matches are to be shown or
// the search is kSearchQuorlx or has a higher value, so the order of those constants matters. In
// the remaining case the result is null.
const DisplayMatrix* matrix_for(uint8_t search, uint32_t options, const DisplayMatrix* given) {
  const bool needed = (options & kShowMatches) || search >= kSearchQuorlx;
  return given || !needed ? given : &load_default_matrix();
}

bool show(const Display& display, const SeqAlign* aligns, std::FILE* fp) {
  if (!display.has(kAnchored)) return show_pairs(display, aligns, fp);
  return display.translated_query ? show_under_translations(display, aligns, fp)
                                  : show_anchored(display, aligns, fp);
}

// Without a search mark the result is 0, so that unmarked neighbours are joined as well.
uint8_t search_of(const SeqAnnot& annot) {
  const AlignmentMark mark = get_align_annot_qual(&annot);
  return mark.kind == AlignmentMark::kSearch ? mark.value : uint8_t{0};
}

// The alignments of annotations that come from one kind of search, up to `end`.
std::vector<SeqAlign> joined_alignments(const SeqAnnot* first, const SeqAnnot* end) {
  std::vector<SeqAlign> joined;
  for (const SeqAnnot* annot = first; annot != end; annot = annot->next) {
    // The cast relies on the caller, who ends the range before the first annotation of another
    // type.
    for (const SeqAlign& align : each(static_cast<const SeqAlign*>(annot->data))) {
      joined.push_back(align);
    }
  }
  // Linked after the last push_back, because growth moves the elements. The copies get links of
  // their own while the annotations keep theirs. Moving the vector preserves these addresses; a
  // copy of it would still link into the old one.
  for (size_t i = 0; i < joined.size(); ++i) {
    joined[i].next = i + 1 < joined.size() ? &joined[i + 1] : nullptr;
  }
  return joined;
}

}  // namespace

bool ShowTextAlignFromAnnot(const SeqAnnot* annot, std::FILE* fp,
                            const TextAlignSettings& settings) {
  if (!annot || annot->type != ANNOT_ALIGN) return false;
  bool shown = false;
  while (annot) {
    const uint8_t search = search_of(*annot);
    const SeqAnnot* const first = annot;
    // Gathers neighbours from the same search: x, x, p make two groups, and an x after them would
    // begin a third. The loop at the end of the round skips other types, so that a round starts at
    // alignments.
    do {
      annot = annot->next;
    } while (annot && annot->type == ANNOT_ALIGN && search_of(*annot) == search);
    Display display(settings);
    // Where both sides are translated, there is no common row.
    if (search == kSearchTquorlx || (search == kSearchQuorlx && display.has(kTranslatedPairs))) {
      display.options &= ~kAnchored;
    }
    display.matrix = matrix_for(search, display.options, settings.matrix);
    if (search != kSearchQuorlp) display.profile = nullptr;
    display.translated_query = search == kSearchQuorlx;
    const std::vector<SeqAlign> joined = joined_alignments(first, annot);
    // One group that was shown is enough to make the result true.
    if (!joined.empty()) shown |= show(display, joined.data(), fp);
    while (annot && annot->type != ANNOT_ALIGN) annot = annot->next;
  }
  return shown;
}

bool ShowTextAlignFromAnnotExtra(const ValNode* aligns, const SeqLoc* occurrences, std::FILE* fp,
                                 const TextAlignSettings& settings) {
  Display display(settings);
  display.matrix = matrix_for(kSearchQuorlp, settings.options, settings.matrix);
  int number = 0;
  for (; aligns && occurrences; aligns = aligns->next, occurrences = occurrences->next) {
    const int32_t from = SeqLocStart(occurrences);
    // Replaced in each round, so that a display marks its own occurrence alone. Positions here
    // count from 0 and in the title from 1: 11 is printed as 12.
    display.marked = FeatNode{.label = "pattern", .parts = {{from, SeqLocStop(occurrences)}}};
    const std::string title = "\nSignificant alignments for pattern occurrence " +
                              std::to_string(++number) + " at position " +
                              std::to_string(from + 1) + "\n\n";
    fputs(preformatted(title, display.has(kHtml)).c_str(), fp);
    show(display, record_of<SeqAlign>(aligns), fp);
  }
  return true;
}

bool SeqAlignPrint(const SeqAlign* align, std::FILE* fp) {
  if (!align) return false;
  // Of a discontinuous alignment the first piece is shown. Since this is a copy, cutting off its
  // successor below leaves the caller's chain whole.
  SeqAlign alone = align->segtype == SEGS_DISC && align->segs
                       ? *static_cast<const SeqAlign*>(align->segs)
                       : *align;
  alone.next = nullptr;
  const Display display({.line_len = 70,
                         .options = kAnchored | kShowIdentities | kCompress | kEndNumbers,
                         .matrix = &load_default_matrix(),
                         .score_lines = true});
  return show(display, &alone, fp ? fp : stdout);
}

bool OOFShowQuorlAlignment(const SeqAlign* aligns, std::FILE* fp, uint32_t options,
                           const DisplayMatrix* matrix) {
  constexpr uint32_t kPairwise = kCompress | kEndNumbers | kShowMatches | kQuerySubjectLabels;
  constexpr uint32_t kLinks =
      kHtml | kShowKx | kDownloadTool | kNoDownloadTool | kTargetInLinks | kLinkOut;
  if (!aligns || !fp) return false;
  // Of the caller's options those for links and identifiers are kept, and the rest of the look is
  // fixed. kAnchored is in neither set, in keeping with the direct call of show_pairs.
  Display display({.options = (options & kLinks) | kPairwise,
                   .matrix = matrix ? matrix : &load_default_matrix(),
                   .score_lines = true});
  // Makes show_pairs stop at the first hit that can't be shown, and gives the score header its own
  // width and indent.
  display.out_of_frame = true;
  return show_pairs(display, aligns, fp);
}

}  // namespace quorl
