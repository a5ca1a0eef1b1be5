/*
 * Turns the rounds of an iterated search into the text, XML or record report, and writes the raw
 * alignments to a second output when one is named. For a query the order is header, main output of
 * each round, then footer. prepare() may run in between and queue finished texts in prepared_,
 * whose front entry belongs to the query in hand; the main output takes its texts from there and
 * the footer drops the entry. Rounds that were not prepared are formatted when their turn comes,
 * from the same parts_of(), so both ways print the same.
 */
#include "apps/qprofile/round_report.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "apps/qprofile/arguments.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/iterate/matrix_print.h"
#include "legacy_engine/stats/score_block.h"
#include "objmgr/load_cache.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "search_api/report/display/alignment_text.h"
#include "search_api/report/display/annotation_marks.h"
#include "search_api/report/display/discontinuous_pairs.h"
#include "search_api/report/report_options.h"
#include "search_api/report/report_text.h"
#include "search_api/report/subject_pruning.h"
#include "seqdb/info_report.h"

namespace quorl {

namespace {

constexpr int32_t kLineLength = 90;

bool is_html() { return integer(kArgHtml); }

}  // namespace

// Keeps a reference to the options and hands their address on to report_, so the caller's options
// must outlive this object.
RoundReport::RoundReport(const QUORL_OptionsBlk& options)
    : options_(options),
      report_({.program = "quorlp",
               .options = &options,
               .database = text(kArgDatabase),
               .view = integer(kArgView),
               .descriptions = integer(kArgDescriptions),
               .alignments = integer(kArgAlignments),
               .html = is_html(),
               .show_kx = bool(integer(kArgShowKx)),
               .believe_query = believes_query(),
               .marks_gapped = false}) {}

bool RoundReport::open() {
  // Alignments as records go to one file only.
  const char* records = text(kArgAsnOutput);
  const bool is_records = integer(kArgView) >= kViewAsnText;
  if (!report_.open(records && is_records ? nullptr : text(kArgOutput), nullptr)) {
    return false;
  }
  if (!records || records_.open(kViewAsnText, records)) return true;
  post_error("qprofile", SEV_FATAL, 1, 0, "quorl: Unable to open output file %s\n", records);
  return false;
}

// Both outputs are closed even when the first fails: its result is kept aside and tested last, as
// a plain && in the other order would skip records_.
bool RoundReport::close() {
  const bool written = report_.close();
  return records_.close() && written;
}

void RoundReport::MarvuFormatHeader(const ProfileQuery& query) {
  if (!report_.is_text()) return;
  std::FILE* file = report_.file();
  const bool html = is_html();
  const bool iterates = options_.max_rounds > 1;
  report_.begin_lines();
  QuorlPrintVersionInfo("quorlp", html, file);
  std::fputs("\n", file);
  QuorlPrintReference(html, kLineLength, file);
  std::fputs("\n", file);
  if (options_.composition_mode > 1) {
    CAdjustmentPrintReference(html, kLineLength, file);
    std::fputs("\n", file);
  }
  // Mode 1 brings this reference in any case, a higher mode only when there can be several rounds.
  // So mode 2 with one round prints just the adjustment reference above, and with five rounds
  // both.
  if (options_.composition_mode == 1 || (options_.composition_mode > 1 && iterates)) {
    CBStatisticsPrintReference(html, kLineLength, options_.composition_mode == 1, iterates, file);
    std::fputs("\n", file);
  }
  AcknowledgeQuorlQuery(query.query(), 70, file, believes_query(), html);
  PrintDbInformation(text(kArgDatabase), true, 70, file, html);
}

void RoundReport::print_remarks(const std::string& text) const {
  if (report_.is_text()) std::fputs(text.c_str(), report_.file());
}

// The alignments and returns are borrowed from the round, so the round must outlive the result and
// any parts made from it.
LegacyHits RoundReport::hits_of(const QueryRounds& query, const ProfileRound& round) const {
  // The scores of pairs don't judge the rows that a profile has found.
  const int32_t view = integer(kArgView);
  const bool has_scores = view == kViewPairwise || view == kViewXml;
  return {.query = query.query().searched(),
          .aligns = round.alignments.get(),
          .masks = query.masks(),
          .returns = has_scores ? round.returns.get() : nullptr,
          .round = round.number,
          .message = round.alignments && round.converged ? "CONVERGED" : nullptr};
}

// The parts are printed in the order in which they are added: descriptions, the note of
// convergence, then the alignments.
LegacyReport::Parts RoundReport::parts_of(const LegacyHits& hits, const ProfileRound& round) const {
  LegacyReport::Parts parts;
  add_descriptions(hits, round, &parts);
  if (round.converged) {
    parts.push_back([](std::FILE* file) {
      std::fputs(preformatted("\nCONVERGED!\n", is_html()).c_str(), file);
    });
  }
  // Pattern rounds and searches that may decline pairs get no alignments here;
  // MarvuFormatMainOutput() prints those itself, right after these parts.
  if (!round.pattern && !options_.decline_enabled) report_.add_alignments(hits, &parts);
  return parts;
}

// Collects the parts of many rounds in one flat list, has their texts made in one call, and cuts
// the result up again by query and round. Does nothing while earlier texts still wait to be
// printed, so it can be called for each query without queueing anything twice.
void RoundReport::prepare(ProfileGroup& group, size_t first) {
  const size_t most = report_.is_text() ? report_.most_together() : 0;
  if (most == 0 || !prepared_.empty()) return;
  LegacyReport::Parts parts;
  std::vector<std::vector<size_t>> ends;  // of each round's parts, by query
  size_t rounds = 0;
  for (size_t i = first; i < group.size(); ++i) {
    const QueryRounds& query = group[i];
    // The query in hand may have more rounds to come, but a later one is taken only when it is
    // finished. The loop stops at the first that doesn't fit instead of skipping it, because
    // entries of prepared_ are matched to queries by order alone.
    if (i > first && (query.can_go_on() || !hides_query_ids())) break;
    LegacyReport::Parts own;
    std::vector<size_t> own_ends;
    for (size_t k = 0; k < query.count(); ++k) {
      const ProfileRound& round = query.round(k);
      LegacyReport::Parts next;
      if (round.alignments) next = parts_of(hits_of(query, round), round);
      // With a limit of 8, 4 parts from earlier queries, 2 from this one and 3 in the next round
      // make 9, so that round and those behind it are left out.
      if (parts.size() + own.size() + next.size() > most) break;
      std::ranges::move(next, std::back_inserter(own));
      // An end is a position in the list of all queries, hence the parts of the earlier ones are
      // added. A round without alignments has the same end as the one before it and gets an empty
      // list of texts.
      own_ends.push_back(parts.size() + own.size());
    }
    const bool is_complete = own_ends.size() == query.count();
    // A later query goes in whole or not at all. The first may be cut short, as its remaining
    // rounds are formatted when they are printed.
    if (i > first && !is_complete) break;
    std::ranges::move(own, std::back_inserter(parts));
    rounds += own_ends.size();
    ends.push_back(std::move(own_ends));
    if (!is_complete) break;
  }
  // A single round is left to MarvuFormatMainOutput(), which then makes the texts itself.
  if (rounds < 2) return;
  ObjMgrSetHold();
  std::vector<LegacyReport::Text> texts = report_.make_texts(parts);
  ObjMgrClearHold();
  // Moves the texts out piece by piece. With ends {2, 5} for the first query and {6} for the
  // second, the rounds get texts 0-1, 2-4 and 5; `next` runs on across queries because the ends
  // do.
  auto next = std::make_move_iterator(texts.begin());
  for (const std::vector<size_t>& own_ends : ends) {
    auto& prepared = prepared_.emplace_back();
    for (const size_t end : own_ends) {
      const auto behind = std::make_move_iterator(texts.begin() + static_cast<ptrdiff_t>(end));
      prepared.emplace_back(next, behind);
      next = behind;
    }
  }
}

void RoundReport::add_iteration(LegacyHits hits) {
  const int32_t count = integer(kArgAlignments);
  // The pruning acts on the list that hits.aligns points to, as hits itself is passed on unchanged
  // when the count is above 0. Its result is not read, but kept until report_.add() has returned.
  const QuorlPruneSapStruct shown = QuorlPruneHitsFromSeqAlign(hits.aligns, count);
  if (count <= 0) {
    hits.aligns = nullptr;
    if (!hits.message) hits.message = "";  // there were hits
  }
  report_.add(hits);
}

void RoundReport::MarvuFormatMainOutput(const QueryRounds& query, const ProfileRound& round) {
  const LegacyHits hits = hits_of(query, round);
  // Written before add_iteration() or the printing below prunes the list, and whatever the view
  // is.
  if (records_.stream && round.alignments) {
    write_alignments(round.alignments.get(), kSearchQuorlp, records_.stream);
  }
  if (integer(kArgView) == kViewXml && round.alignments) return add_iteration(hits);
  // Other views than text, and rounds without alignments, go to the report as they are, with
  // neither a round heading nor prepared texts.
  if (!report_.is_text() || !round.alignments) return report_.add(hits);

  if (options_.max_rounds != 1) {
    std::fprintf(report_.file(), "\nResults from round %d\n", round.number);
  }
  ObjMgrSetHold();
  // Rounds count from 1 and the prepared texts from 0. An index past the end means that prepare()
  // stopped before this round.
  const auto i = static_cast<size_t>(round.number - 1);
  if (!prepared_.empty() && i < prepared_.front().size()) {
    // Leaves an empty list in the place of the texts, so they are freed once printed while the
    // later rounds keep their index.
    report_.print(std::exchange(prepared_.front()[i], {}));
  } else {
    report_.print(parts_of(hits, round));
  }
  if (round.pattern) {
    print_pattern_alignments(hits, *round.pattern);
  } else if (options_.decline_enabled) {
    print_discontinuous_alignments(hits);
  }
  // The hold covers everything printed for this round and has to be cleared before the cache is
  // emptied.
  ObjMgrClearHold();
  ObjMgrFreeCache(kAllLoaded);
}

void RoundReport::add_descriptions(const LegacyHits& hits, const ProfileRound& round,
                                   LegacyReport::Parts* parts) const {
  DescriptionSettings settings = report_.descriptions();
  const auto add_table = [&] {
    // Takes its own copy of the settings at each call. The two tables below rely on it, as
    // settings.choice changes between the calls while the parts run only later.
    parts->push_back([aligns = hits.aligns, settings](std::FILE* file) {
      PrintDefLinesFromSeqAlign(aligns, file, settings);
    });
  };
  if (round.pattern) {
    // Holds the round by reference, so the round must stay where it is until the part has run.
    parts->push_back([&round, settings](std::FILE* file) {
      const PatternHitLists lists(*round.pattern);
      PrintDefLinesExtra(lists.nodes(), round.pattern->places.get(), file, settings);
    });
  } else if (round.marks.empty()) {
    add_table();
  } else {
    settings.marks = &round.marks;
    settings.subjects = settings.count;  // of both tables
    for (const SubjectChoice choice : {SubjectChoice::kInModel, SubjectChoice::kNotInModel}) {
      settings.choice = choice;
      add_table();
    }
  }
}

void RoundReport::print_pattern_alignments(const LegacyHits& hits,
                                           const PatternHits& pattern) const {
  const PatternHitLists lists(pattern);
  // Where subjects are listed, only those have their alignments shown.
  const int32_t listed = integer(kArgDescriptions), most = integer(kArgAlignments);
  // With 10 subjects listed and 250 alignments allowed the count is 10, with 100 and 50 it is 50,
  // and with none listed the limit on alignments stands alone.
  const int32_t count = listed > 0 ? std::min(listed, most) : most;
  if (count <= 0) return;
  // Each node has a list of its own and is pruned to the count separately. The results are kept
  // together until the alignments are printed.
  std::vector<QuorlPruneSapStruct> shown;
  for (const ValNode& node : each(lists.nodes())) {
    SeqAlign* alignments = static_cast<SeqAlign*>(node.data.pointer_value);
    shown.push_back(QuorlPruneHitsFromSeqAlign(alignments, count));
  }
  const int32_t view = integer(kArgView);
  const bool pairwise = view == kViewPairwise;
  uint32_t options = alignment_options(view);
  if (is_html()) options |= kHtml;
  if (integer(kArgShowKx)) options |= kShowKx;
  // hits_of() leaves out the returns for views other than pairwise and XML, so they may be
  // followed only when the view is pairwise.
  const auto matrix = pairwise ? QuorlMatrixToTxMatrix(hits.returns->matrix) : nullptr;
  ShowTextAlignFromAnnotExtra(
      lists.nodes(), pattern.places.get(), report_.file(),
      {.options = options, .matrix = matrix.get(), .masks = hits.masks, .score_lines = pairwise});
}

void RoundReport::print_discontinuous_alignments(const LegacyHits& hits) const {
  const int32_t count = integer(kArgAlignments);
  if (count <= 0) return;
  const QuorlPruneSapStruct shown = QuorlPruneHitsFromSeqAlign(hits.aligns, count);
  uint32_t options = alignment_options(integer(kArgView));
  if (is_html()) options |= kHtml;
  if (integer(kArgShowKx)) options |= kShowKx;
  // A failure is told on standard error only; the report goes on with what follows.
  if (OVR_DisplayQuorlPairList(hits.aligns, hits.masks, report_.file(), false, options,
                               is_html() ? kBrowserView : kTextView)) {
    return;
  }
  std::fputs("\n\n!!!\n       --------  Failure to print alignment...  --------\n!!!\n\n", stderr);
  std::fflush(stderr);
}

// Has to come once per query, after its last round: dropping the front entry is what brings the
// texts of the next query into place. The deque may well be empty, when prepare() found nothing to
// do. The last round must have its returns.
void RoundReport::MarvuFormatFooter(const ProfileRound& last, double pattern_constant) {
  if (!prepared_.empty()) prepared_.pop_front();
  report_.print_statistics(*last.returns, pattern_constant);
  report_.end_document();
}

bool MarvuPrintPosMatrix(const char* name, const QuorlSearchBlk& search,
                         const ProfileColumns* columns) {
  std::FILE* file = Qel_FileOpen(name, "w");
  if (!file) {
    post_error("qprofile", SEV_FATAL, 1, 0, "Unable to open matrix output file %s\n", name);
    return false;
  }
  outputPosMatrix(*search.score_block, search.contexts[search.first_context].query->sequence,
                  columns, file);
  // Buffered text may fail to reach the disk only now, so the result of closing decides.
  return Qel_FileClose(file);
}

}  // namespace quorl
