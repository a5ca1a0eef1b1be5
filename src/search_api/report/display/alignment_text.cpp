#include "search_api/report/display/alignment_text.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <span>
#include <string>
#include <utility>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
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
#include "search_api/report/score_header.h"
#include "search_api/report/subject_pruning.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

constexpr size_t kLabelSize = 32;
constexpr int16_t kFrameshiftHeaderWidth = 72, kFrameshiftHeaderIndent = 12;

struct Display {
  uint32_t options;
  int16_t line_len;
  const DisplayMatrix* matrix;
  MaskedRanges masks;
  bool score_lines = true;
  bool translated_query = false;  // its protein is the master of the pair
  bool out_of_frame = false;
  const char *db_list = nullptr, *db_name = nullptr;
  const FeatureOrder* feature_order = nullptr;  // null for the usual ones
  std::optional<RowFeature> marked = {};        // a place on the query

  bool has(uint32_t option) const { return options & option; }
};

// The subject is null for a query. A hit may restrict it to some of its numbers.
std::string id_label(const Display& display, const SeqId* id, const Bioseq* subject = nullptr,
                     const SeqAlign* hit = nullptr) {
  if (hit) {
    const std::vector<int32_t> numbers = GetUseThisKx(hit);
    if (!numbers.empty()) return std::to_string(numbers[0]);
  }
  if (display.has(kShowKx) && id->choice == SEQID_KX) return std::to_string(id->data.int_value);
  Owned<SeqId, SeqIdSetFree> named;
  if (subject && is_unnamed(id)) named.reset(named_ids(subject));
  char label[kLabelSize];
  MuskSeqIdWrite(named ? named.get() : id, label, sizeof label, SEQID_TEXT_ACCESSION, true, true);
  return label;
}

// Where the frame shifts, marks get columns of their own.
void mark_shifts(const std::vector<FrameShift>& shifts, AlignedRow& row) {
  for (size_t i = shifts.size(); i-- > 0;) {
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
    if (query == last_query_ || !query) return;
    last_query_ = query;
    subject_ = {};
    order_ = display_.feature_order ? *display_.feature_order : usual_features(query);
  }
  std::vector<RowFeature> of_query(Bioseq* query, const AlignedRow& row) {
    choose_for(query);
    if (row.translated()) return {};
    std::vector<RowFeature> features = query_.within(query, row.from, row.to, order_);
    if (display_.marked) features.push_back(*display_.marked);
    return features;
  }
  std::vector<RowFeature> of_subject(Bioseq* subject, const AlignedRow& row) {
    if (row.translated()) return {};
    return subject_.within(subject, row.from, row.to, order_);
  }

 private:
  const Display& display_;
  const Bioseq* last_query_ = nullptr;
  FeatureOrder order_;
  FeaturesOfSequence query_, subject_;
};

TextRows pair_rows(const Display& display, const SeqAlign* hit, const AlignedPair& pair,
                   ReportedSequences& sequences, MarkedFeatures& features) {
  Bioseq* sequence = sequences.subject(pair.target.id);
  const bool fixed = display.has(kQuerySubjectLabels);
  TextRow query{.label = fixed ? "Query:" : id_label(display, pair.master.id),
                .sequence = pair.master};
  TextRow subject{.label = fixed ? "Sbjct:" : id_label(display, pair.target.id, sequence, hit),
                  .sequence = pair.target};
  query.features = features.of_query(sequences.query(pair.master.id), pair.master);
  subject.features = features.of_subject(sequences.annotated_subject(pair.target.id), pair.target);
  for (TextRow* row : {&query, &subject}) mark_shifts(pair.shifts, row->sequence);
  if (display.translated_query) std::swap(query, subject);
  TextRows rows{.master = std::move(query),
                .others = {},
                .is_protein = pair.is_protein,
                .matrix = display.matrix,
                .master_last = display.translated_query,
                .out_of_frame = display.out_of_frame};
  rows.others.push_back(std::move(subject));
  return rows;
}

void add_header(const Display& display, const SeqAlign* hit, Bioseq* subject,
                const AlignedPair& pair, int16_t margin, bool follower, std::string& text) {
  const bool out_of_frame = display.out_of_frame;
  const bool has_links = display.has(kHtml) && !follower;
  const std::string ranges = has_links ? subject_ranges(hit) : "";
  FormatScoreFunc(
      {.options = display.options,
       .line_len = out_of_frame ? kFrameshiftHeaderWidth : int16_t(display.line_len + margin),
       .indent_len = out_of_frame ? kFrameshiftHeaderIndent : margin,
       .bsp = subject,
       .sp = find_score_in_align(hit),
       .pair = &pair,
       .sum = count_columns(pair, display.matrix),
       .follower = follower,
       .segs = ranges.c_str(),
       .db_list = display.db_list,
       .db_name = display.db_name},
      text);
  if (has_links && display.has(kCrossSpeciesLink)) {
    text += cross_species_link(pair.master.id, pair.target.id);
  }
}

bool add_pair(const Display& display, const SeqAlign* hit, ReportedSequences& sequences,
              MarkedFeatures& features, bool follower, std::string& text) {
  std::optional<AlignedPair> pair = aligned_letters(hit, sequences);
  if (!pair) return false;
  mask_letters(pair->master, display.masks, pair->is_protein);
  const TextRows rows = pair_rows(display, hit, *pair, sequences, features);
  const TextLayout layout = layout_of({&rows, 1}, display.options);
  const bool preformatted = display.has(kHtml) && !display.out_of_frame;
  if (preformatted) text += "<PRE>\n";
  if (display.score_lines) {
    Bioseq* subject = sequences.subject(pair->target.id);
    add_header(display, hit, subject, *pair, layout.margin(), follower, text);
  }
  add_rows({&rows, 1}, layout, display.line_len, display.options, text);
  if (preformatted) text += "</PRE>\n";
  text += "\n\n";
  return true;
}

// A shifted frame that can't be shown ends the report.
bool show_pairs(const Display& display, const SeqAlign* aligns, std::FILE* fp) {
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
    bool follower = previous && same_subject(previous, &align);
    for (const SeqAlign& hit : hits_of(&align)) {
      if (add_pair(display, &hit, sequences, features, follower, text)) {
        follower = shown = true;
        if (text.size() >= kMostText) write();
      } else if (display.out_of_frame) {
        write();
        return false;
      }
    }
    previous = &align;
  }
  write();
  return shown;
}

void write_groups(const Display& display, std::span<const TextRows> groups, std::FILE* fp) {
  std::string text;
  if (display.has(kHtml)) text += "<PRE>\n";
  add_rows(groups, layout_of(groups, display.options), display.line_len, display.options, text);
  if (display.has(kHtml)) text += "</PRE>\n";
  fwrite(text.data(), 1, text.size(), fp);
}

// The columns are those of the query, from the first to the last that is aligned.
bool show_anchored(const Display& display, const SeqAlign* aligns, std::FILE* fp) {
  TextRows rows;
  rows.matrix = display.matrix;
  ReportedSequences sequences;
  MarkedFeatures features(display);
  int32_t first = std::numeric_limits<int32_t>::max(), last = -1;
  for (const SeqAlign& align : each(aligns)) {
    for (const SeqAlign& hit : hits_of(&align)) {
      const std::optional<AlignedPair> pair = aligned_letters(&hit, sequences);
      if (!pair) continue;
      first = std::min(first, pair->master.from);
      last = std::max(last, pair->master.to);
      rows.is_protein = pair->is_protein;
      Bioseq* subject = sequences.subject(pair->target.id);
      features.choose_for(sequences.query(pair->master.id));
      rows.others.push_back(anchored_row(*pair, id_label(display, pair->target.id, subject, &hit)));
      rows.others.back().features =
          features.of_subject(sequences.annotated_subject(pair->target.id), pair->target);
    }
  }
  if (rows.others.empty()) return false;
  arrange_rows(rows.others, first);

  const Owned<SeqId, SeqIdFree> query(SeqIdDup(TxGetQueryIdFromSeqAlign(aligns)));
  rows.master.label = id_label(display, query.get());
  rows.master.sequence = sequence_row(query.get(), first, last);
  if (rows.master.sequence.letters.empty()) return false;
  mask_letters(rows.master.sequence, display.masks, rows.is_protein);
  rows.master.features = features.of_query(sequences.query(query.get()), rows.master.sequence);
  const bool translated = rows.others[0].sequence.translated();
  if (display.has(kFlatInsertions) && !translated) flatten_insertions(rows);

  write_groups(display, {&rows, 1}, fp);
  return true;
}

// Proteins under the bases that code for their relatives.
bool show_under_translations(const Display& display, const SeqAlign* aligns, std::FILE* fp) {
  ReportedSequences sequences;
  MarkedFeatures features(display);
  int32_t first = std::numeric_limits<int32_t>::max(), last = -1;
  std::vector<std::pair<int16_t, std::vector<TextRow>>> frames;  // as they are met
  for (const SeqAlign& align : each(aligns)) {
    for (const SeqAlign& hit : hits_of(&align)) {
      const std::optional<AlignedPair> pair = aligned_letters(&hit, sequences);
      if (!pair || !pair->master.translated()) continue;
      first = std::min(first, pair->master.from);
      last = std::max(last, pair->master.to);
      auto frame = std::ranges::find(frames, pair->master.frame,
                                     &std::pair<int16_t, std::vector<TextRow>>::first);
      if (frame == frames.end()) frame = frames.insert(frame, {pair->master.frame, {}});
      const Bioseq* subject = sequences.subject(pair->target.id);
      frame->second.push_back(
          row_by_codons(*pair, id_label(display, pair->target.id, subject, &hit)));
    }
  }
  if (frames.empty()) return false;

  const Owned<SeqId, SeqIdFree> id(SeqIdDup(TxGetQueryIdFromSeqAlign(aligns)));
  Bioseq* query = sequences.query(id.get());
  std::vector<TextRows> groups(1);
  TextRow& bases = groups[0].master;
  bases.label = id_label(display, id.get());
  bases.sequence = sequence_row(id.get(), first, last);
  if (!query || bases.sequence.letters.empty()) return false;
  bases.features = features.of_query(query, bases.sequence);
  for (auto& [frame, proteins] : frames) {
    groups.push_back(frame_rows(query, first, last, frame, display.masks, std::move(proteins)));
    groups.back().matrix = display.matrix;
  }
  write_groups(display, groups, fp);
  return true;
}

const DisplayMatrix* matrix_for(uint8_t search, uint32_t options, const DisplayMatrix* given) {
  const bool needed = (options & kShowMatches) || search >= kSearchQuorlx;
  return given || !needed ? given : &load_default_matrix();
}

bool show(const Display& display, const SeqAlign* aligns, std::FILE* fp) {
  if (!display.has(kAnchored)) return show_pairs(display, aligns, fp);
  return display.translated_query ? show_under_translations(display, aligns, fp)
                                  : show_anchored(display, aligns, fp);
}

}  // namespace

bool ShowTextAlignFromAnnot(const SeqAnnot* annot, int16_t line_len, std::FILE* fp,
                            uint32_t options, const DisplayMatrix* matrix, const ValNode* masks,
                            bool score_lines, const char* db_list, const char* db_name,
                            const FeatureOrder* feature_order) {
  if (!annot || annot->type != ANNOT_ALIGN) return false;
  const uint8_t search = search_type_of(annot);
  // Where both sides are translated, there is no common row.
  if (search == kSearchTquorlx || (search == kSearchQuorlx && options & kTranslatedPairs)) {
    options &= ~kAnchored;
  }
  return show({.options = options,
               .line_len = line_len,
               .matrix = matrix_for(search, options, matrix),
               .masks = masks,
               .score_lines = score_lines,
               .translated_query = search == kSearchQuorlx,
               .db_list = db_list,
               .db_name = db_name,
               .feature_order = feature_order},
              static_cast<const SeqAlign*>(annot->data), fp);
}

bool ShowTextAlignFromAnnotExtra(const ValNode* aligns, const SeqLoc* occurrences, int16_t line_len,
                                 std::FILE* fp, uint32_t options, const DisplayMatrix* matrix,
                                 const ValNode* masks, bool score_lines) {
  Display display{.options = options,
                  .line_len = line_len,
                  .matrix = matrix_for(kSearchQuorlp, options, matrix),
                  .masks = masks,
                  .score_lines = score_lines};
  int number = 0;
  for (; aligns && occurrences; aligns = aligns->next, occurrences = occurrences->next) {
    const int32_t from = SeqLocStart(occurrences);
    display.marked = RowFeature{.label = "pattern", .parts = {{from, SeqLocStop(occurrences)}}};
    fprintf(fp, "\nSignificant alignments for pattern occurrence %d at position %d\n\n", ++number,
            from + 1);
    show(display, record_of<SeqAlign>(aligns), fp);
  }
  return true;
}

bool OOFShowQuorlAlignment(const SeqAlign* aligns, std::FILE* fp, uint32_t options,
                           const DisplayMatrix* matrix) {
  constexpr uint32_t kPairwise = kCompress | kEndNumbers | kShowMatches | kQuerySubjectLabels;
  constexpr uint32_t kLinks =
      kHtml | kShowKx | kDownloadTool | kNoDownloadTool | kTargetInLinks | kLinkOut;
  return aligns && fp &&
         show_pairs({.options = (options & kLinks) | kPairwise,
                     .line_len = 60,
                     .matrix = matrix ? matrix : &load_default_matrix(),
                     .masks = nullptr,
                     .out_of_frame = true},
                    aligns, fp);
}

}  // namespace quorl
