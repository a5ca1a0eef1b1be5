/*
 * Runs a search over the subjects of a sequence source and writes what it finds to a stream. The
 * entry points build the parameter records from options where needed, then run a
 * PreliminarySearch, whose prepare() must succeed before subjects or profiles are searched.
 * visit_subjects() fetches one subject after another; short ones may be gathered in a row and
 * scanned together for word hits, while others go straight through search_subject(). Joint
 * searches share one pass among several queries. The full search also closes the stream and
 * computes the traceback from it.
 */
#include "search_core/engine/search_driver.h"

#include <algorithm>
#include <deque>
#include <new>
#include <optional>
#include <vector>

#include "runtime/record.h"
#include "search_core/engine/containers.h"
#include "search_core/engine/effective_lengths.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/engine/parameters.h"
#include "search_core/engine/profile_search.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/engine/setup.h"
#include "search_core/engine/subject_search.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/gapped_extension.h"
#include "search_core/extend/hits/joined_subjects.h"
#include "search_core/extend/hits/joint_words.h"
#include "search_core/extend/hits/protein_hits.h"
#include "search_core/extend/traceback.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

constexpr int16_t kStatusFailed = -1;

// A subject as the source fills it, released when the next one is wanted.
class Subject {
 public:
  explicit Subject(const QuorlSeqSrc* source) : source_(source) {}
  Subject(const Subject&) = delete;
  Subject& operator=(const Subject&) = delete;
  ~Subject() {
    release();
    QuorlSequenceBlkFree(arg_.seq);
  }
  // The previous subject is given back first, so pointers into it are void after this call. After
  // a failure nothing is held, and release() then has nothing to give back.
  bool fetch(int32_t oid) {
    release();
    arg_.oid = oid;
    fetched_ = QuorlSeqSrcGetSequence(source_, &arg_) >= 0;
    return fetched_;
  }
  QuorlSequenceBlk* block() { return arg_.seq; }

 private:
  void release() {
    if (fetched_) QuorlSeqSrcReleaseSequence(source_, &arg_);
    fetched_ = false;
  }
  const QuorlSeqSrc* source_;
  QuorlSeqSrcGetSeqArg arg_ = {};
  bool fetched_ = false;
};

// Small enough that no thread waits long for the last one, large enough that the source's lock does
// not matter.
uint32_t subjects_at_a_time(const QuorlSeqSrc* source) {
  constexpr int32_t kPortions = 1000;
  // An average length of 0 counts as 1 to avoid a division by zero. A source of 5,000,000 subjects
  // gives portions of at least 5000; a small one gives about as many as make up a row, and at
  // least 1.
  const int32_t row = JoinedSubjects::kEnoughLetters / std::max(QuorlSeqSrcGetAvgSeqLen(source), 1);
  return static_cast<uint32_t>(std::max({QuorlSeqSrcGetNumSeqs(source) / kPortions, row, 1}));
}

void s_FillReturnCutoffsInfo(const QuorlScoringParameters* score_params,
                             const QuorlInitialWordParameters* word_params,
                             const QuorlExtensionParameters* ext_params,
                             const QuorlHitSavingParameters* hit_params,
                             Quorl_Diagnostics* diagnostics) {
  if (!diagnostics || !diagnostics->cutoffs) return;
  // Scores inside the parameters are multiplied by the scale and reported without it: at a scale
  // of 32, a cutoff of 1280 is shown as 40. The factor must be at least 1, or the cast would make
  // the divisor 0.
  const int32_t scale = static_cast<int32_t>(score_params->scale_factor);
  *diagnostics->cutoffs = {word_params->xdrop_of_min_cutoff / scale, ext_params->gap_xdrop / scale,
                           ext_params->gap_xdrop_final / scale, word_params->cutoff_min / scale,
                           hit_params->cutoff_min / scale};
}

// One thread's preliminary search over ready parameters.
struct PreliminarySearch {
  // Both places that build this struct give the members by position, from here to progress, so a
  // new or moved member must be changed there as well.
  QuorlProgramNumber program;
  const QuorlSequenceBlk* query;
  QuorlQueryInfo* query_info;
  const QuorlSeqSrc* seq_src;
  QUORL_GapAlignStruct* gap_align;
  const QuorlScoringParameters* score_params;
  const LookupTableWrap* lookup_wrap;
  const QuorlExtensionParameters* ext_params;
  QuorlHitSavingParameters* hit_params;
  QuorlEffectiveLengthsParameters* eff_len_params;
  const QuorlDatabaseOptions* db_options;
  QuorlHSPStream* hsp_stream;
  Quorl_Diagnostics* diagnostics;
  QuorlInterrupt interrupt;
  SQuorlProgress* progress;
  QuorlInitialWordParameters* word_params = nullptr;  // owned
  QuorlCoreAuxStruct aux = {};

  // A copy of this struct would free the parameters twice, so it is built in place and passed by
  // pointer or reference.
  ~PreliminarySearch() { QuorlInitialWordParametersFree(word_params); }
  int16_t prepare(const QuorlInitialWordOptions* word_options);
  int16_t search_subjects();
  template <class Search>
  int16_t search_row(JoinedSubjects* joined, bool* is_worth_joining, const Search& search);
  int16_t search_subject(QuorlSequenceBlk* subject, int64_t db_length);
  // Call it after prepare(), as word_params is null before, and use the result only while this
  // search lives, which owns them.
  ProfileSearch of_profiles() const {
    return {program,    query,      query_info, gap_align,   score_params, lookup_wrap, word_params,
            ext_params, hit_params, hsp_stream, diagnostics, interrupt,    progress};
  }

 private:
  bool join(QuorlSequenceBlk* subject, JoinedSubjects* joined);
  bool set_genetic_code(QuorlSequenceBlk* subject) const;
  int16_t fetch_unpacked(const Quorl_HSPList& hsps, QuorlSequenceBlk* subject) const;
  int16_t finish_ungapped(QuorlSequenceBlk* subject, Quorl_HSPList* hsps);
  bool gapped() const { return score_params->options->gapped; }
};

// Puts the bases in the place of the packed subject, as far as the HSPs need them.
int16_t PreliminarySearch::fetch_unpacked(const Quorl_HSPList& hsps,
                                          QuorlSequenceBlk* subject) const {
  // Worked out while the block still has the packed subject's length. The vector must live until
  // the fetch below is done, which gets a pointer into it.
  const std::vector<SSeqRange> wanted =
      bases_to_align(program, hsps, *query_info, subject->length, 0);
  QuorlSeqSrcGetSeqArg fetch{};
  fetch.oid = subject->ordinal_id;
  fetch.encoding = Quorl_TracebackGetEncoding(program);
  fetch.seq = subject;
  fetch.wanted = wanted.data();
  fetch.wanted_count = static_cast<uint32_t>(wanted.size());
  // The block is the one that the caller's Subject holds. Its packed data must go back before the
  // bases are put there, and the Subject later releases the bases in the same way.
  QuorlSeqSrcReleaseSequence(seq_src, &fetch);
  return QuorlSeqSrcGetSequence(seq_src, &fetch);
}

// Scores the HSPs again over ambiguity codes, which the packed subject does not show, and gives
// them their final statistics.
int16_t PreliminarySearch::finish_ungapped(QuorlSequenceBlk* subject, Quorl_HSPList* hsps) {
  const QuorlScoreBlk* sbp = gap_align->score_block;
  if (Quorl_SubjectIsNucleotide(program)) {
    // Both are read before the fetch, which fills the block anew and may not leave them as they
    // were.
    const int32_t subject_length = subject->length;
    const uint8_t* genetic_code = subject->genetic_code;
    int16_t status = fetch_unpacked(*hsps, subject);
    if (status != 0) return status;
    status = Quorl_HSPListReevaluateWithAmbiguitiesUngapped(
        program, hsps, query, subject, word_params, hit_params, query_info, sbp, score_params,
        nullptr, genetic_code);
    if (status != 0) return status;
    // E-values come either from linking, which takes the subject's whole list, or from the plain
    // calculation without it. Either way they must be there before the reaping, which goes by
    // them.
    if (hit_params->link_params) {
      aux.linking->link(hsps, subject_length);
    } else {
      Quorl_HSPListGetEvalues(query_info, hsps, false, sbp, 0.0, 1.0);
    }
    Quorl_HSPListReapByEvalue(hsps, hit_params->options);
  }
  return Quorl_HSPListGetBitScores(hsps, false, sbp);
}

// The options' one, unless the subject has its own. False when there is none.
bool PreliminarySearch::set_genetic_code(QuorlSequenceBlk* subject) const {
  if (!subject->genetic_code) {
    subject->genetic_code = GenCodeSingletonFind(static_cast<uint32_t>(db_options->genetic_code));
  }
  return subject->genetic_code != nullptr;
}

int16_t PreliminarySearch::search_subject(QuorlSequenceBlk* subject, int64_t db_length) {
  // A length of 0 means that the subjects are not treated as one database, so cutoffs and
  // effective lengths are worked out anew for each subject, before the core search reads them.
  if (db_length == 0) {
    const int16_t status = QUORL_OneSubjectUpdateParameters(
        program, static_cast<uint32_t>(subject->length), score_params->options, query_info,
        gap_align->score_block, hit_params, word_params, eff_len_params);
    if (status != 0) return status;
    aux.word_state->context_index.clear();
  }
  if (Quorl_SubjectIsTranslated(program)) {
    // Bounds in bases become bounds in amino acids, rounded down: 30 to 95 becomes 10 to 31.
    for (uint32_t i = 0; i < subject->range_count; ++i) {
      subject->ranges[i].left /= 3;
      subject->ranges[i].right /= 3;
    }
    if (!set_genetic_code(subject)) return kStatusFailed;
  }

  Quorl_HSPList* found = nullptr;
  int16_t status = s_QuorlSearchEngineCore(
      program, query, query_info, subject, lookup_wrap, gap_align, score_params, word_params,
      ext_params, hit_params, diagnostics, &aux, &found, interrupt, progress);
  if (status == 0 && found) {
    if (!gapped()) status = finish_ungapped(subject, found);
    if (status == 0) status = static_cast<int16_t>(QuorlHSPStreamWrite(hsp_stream, &found));
  }
  // The stream gets the address of the pointer and so can take the list over; what is still held,
  // also after a failed step, is freed here.
  Quorl_HSPListFree(found);
  return status;
}

// Hands all subjects of a source, or those that no other thread has taken, to visit(subject), which
// gives a status. Calls finish(), which gives one, too, before more are taken: by then all hits of
// the others must be written, or they lose their order.
template <class Visit, class Finish>
int16_t visit_subjects(const QuorlSeqSrc* seq_src, const Visit& visit, const Finish& finish) {
  const Owned<QuorlSeqSrcIterator, QuorlSeqSrcIteratorFree> iterator(
      QuorlSeqSrcIteratorNewEx(subjects_at_a_time(seq_src)));
  Subject subject(seq_src);
  for (;;) {
    // The portion is used up and the next call would take another, perhaps one that lies behind
    // those of other threads. Work put off until now has to be written first.
    if (iterator->position == kFetchNewChunk) {
      if (const int16_t status = finish()) return status;
    }
    const int32_t oid = QuorlSeqSrcIteratorNext(seq_src, iterator.get());
    // A last, partly filled row may still be waiting, so the status of finish() is the result of
    // the whole visit.
    if (oid == kSeqSrcEnd) return finish();
    if (oid < 0) return kStatusFailed;
    // A subject that cannot be fetched is passed over and does not end the search.
    if (!subject.fetch(oid)) continue;
    if (const int16_t status = visit(subject.block())) return status;
  }
}
template <class Visit>
int16_t visit_subjects(const QuorlSeqSrc* seq_src, const Visit& visit) {
  return visit_subjects(seq_src, visit, [] { return int16_t{0}; });
}

int16_t PreliminarySearch::search_subjects() {
  const int64_t db_length = QuorlSeqSrcGetTotLen(seq_src);
  const auto search = [&](QuorlSequenceBlk* subject) {
    const int16_t status = search_subject(subject, db_length);
    if (status != 0) return status;
    // Asked after each subject, when its hits have already gone to the stream, so an interrupt
    // does not cut a subject in half.
    return interrupt && interrupt(progress) ? kStatusInterrupted : int16_t{0};
  };
  // Without the database's length the cutoffs for word hits follow from each subject's.
  const int32_t window = word_params->options->window;
  // A row is scanned in one pass with one set of parameters, so it needs cutoffs that hold for all
  // its subjects. The row scan also stands in for this one word finder, and the window must be
  // smaller than the widest gap.
  const bool can_join = window > 0 && window < JoinedSubjects::kWidestGap && db_length > 0 &&
                        aux.word_finder == &QuorlAaWordFinder;
  if (!can_join) return visit_subjects(seq_src, search);

  JoinedSubjects joined(window);
  // search_row() sets this to false when the scan of a row gives up; from then on each subject is
  // searched alone.
  bool is_worth_joining = true;
  // Does nothing for an empty row, so it can be called wherever the order of hits calls for it.
  const auto search_joined = [&] {
    if (joined.empty()) return int16_t{0};
    const int16_t status = search_row(&joined, &is_worth_joining, search);
    joined.clear();
    return status;
  };
  const auto search_or_join = [&](QuorlSequenceBlk* subject) {
    // With subjects 7 and 8 in the row and 9 too long to join, 7 and 8 are searched first and then
    // 9, so the stream gets hits in the order of the visit. If the row fails, 9 is not searched.
    if (!is_worth_joining || !join(subject, &joined)) {
      const int16_t status = search_joined();  // those before it come first
      return status != 0 ? status : search(subject);
    }
    return joined.is_full() ? search_joined() : int16_t{0};
  };
  return visit_subjects(seq_src, search_or_join, search_joined);
}

// False when the subject has to be searched alone.
bool PreliminarySearch::join(QuorlSequenceBlk* subject, JoinedSubjects* joined) {
  // Six frames of a third of the length each: 300 bases give 6 times 100, so 600 letters. The
  // limit in bases is therefore half the limit in letters.
  const bool translated = Quorl_SubjectIsTranslated(program);
  // The frames have two letters for each base.
  const int32_t longest = JoinedSubjects::kEnoughLetters / (translated ? 2 : 1);
  // A subject this long fills a row by itself, and a row is not told of ranges.
  if (subject->length >= longest || subject->range_count > 0) return false;
  if (!translated) {
    joined->add(*subject);
    return true;
  }
  // Without a genetic code the subject goes on to search_subject(), which reports the failure.
  if (subject->strand_choice != 0 || !set_genetic_code(subject)) return false;
  aux.translator.translate(subject->sequence, subject->length, subject->genetic_code);
  joined->add(subject->ordinal_id, aux.translator);
  return true;
}

// Finds the word hits of all joined subjects, or none, and searches each of them.
template <class Search>
int16_t PreliminarySearch::search_row(JoinedSubjects* joined, bool* is_worth_joining,
                                      const Search& search) {
  QuorlInitHitList found;
  WordHitCounts counts;
  // False means that the scan gave up on the row: its subjects are then searched without hits from
  // here, and no further row is built.
  const bool has_hits = *is_worth_joining =
      find_hits_in_row(joined->row(), query, query_info, lookup_wrap, gap_align->scores.rows,
                       word_params, aux.word_state, &found, &counts);
  // A holder of its own, because the one in visit_subjects() may still have the subject that could
  // not be joined and has yet to be searched. The row's earlier subjects were released there, so
  // they are fetched again by number.
  Subject subject(seq_src);
  int32_t passed = 0;
  const int16_t status =
      joined->visit(found, [&](int32_t ordinal_id, const JoinedSubjects::Hits& hits) {
        const auto with_hits = std::ranges::count_if(
            hits, [](const QuorlInitHitList& of_context) { return !of_context.hits.empty(); });
        // Nothing can come of a subject without word hits, so it is not even fetched. The
        // interrupt is asked here because the search that would ask it is skipped.
        if (has_hits && with_hits == 0) {
          return interrupt && interrupt(progress) ? kStatusInterrupted : int16_t{0};
        }
        passed += static_cast<int32_t>(with_hits);
        if (has_hits) aux.context_hits = hits;
        return subject.fetch(ordinal_id) ? search(subject.block()) : int16_t{0};
      });
  // The scan counted for the whole row. When it gave up, the subjects went through the ordinary
  // search with the same diagnostics, and these counts would come on top of that.
  if (has_hits && diagnostics && diagnostics->ungapped_stats) {
    QuorlUngappedStats& stats = *diagnostics->ungapped_stats;
    stats.lookup_hits += counts.found;
    stats.subjects_with_hits += counts.stretches;
    stats.extensions += counts.extended;
    stats.good_extensions += static_cast<int32_t>(found.hits.size());
    stats.subjects_passed += passed;
  }
  // The hits belong to this row and end with it; a subject searched alone next must not find them
  // in aux.
  aux.context_hits = {};
  return status;
}

int16_t PreliminarySearch::prepare(const QuorlInitialWordOptions* word_options) {
  // Comes first because the set-up of aux and of the linking below takes the parameters made here.
  const int16_t status = QuorlInitialWordParametersNew(
      program, word_options, hit_params, lookup_wrap, gap_align->score_block, query_info,
      static_cast<uint32_t>(QuorlSeqSrcGetAvgSeqLen(seq_src)), &word_params);
  if (status != 0) return status;
  if (progress) progress->stage = kStagePreliminary;
  if (Quorl_ProgramIsQdomain(program)) return 0;
  s_QuorlSetUpAuxStructures(lookup_wrap, word_params, ext_params->options, query->length, &aux);
  QuorlLinkHSPParametersUpdate(word_params, hit_params, gapped());
  aux.linking = {program,    query_info, gap_align->score_block,       word_params,
                 hit_params, gapped(),   QuorlSeqSrcGetTotLen(seq_src)};
  return 0;
}

int16_t run_preliminary_search(PreliminarySearch* search,
                               const QuorlInitialWordOptions* word_options) {
  const int16_t status = search->prepare(word_options);
  if (status != 0) return status;
  if (Quorl_ProgramIsQdomain(search->program)) {
    const ProfileSearch profiles = search->of_profiles();
    return search_profiles({&profiles, 1}, search->aux.thread_count);
  }
  return search->search_subjects();
}

// What a thread has for each of the searches that it does together.
struct JointMember {
  // The order matters: search, the last member, points into the others, and members are destroyed
  // from the last to the first, so it goes before what it uses.
  Owned<QuorlQueryInfo, QuorlQueryInfoFree> query_info;
  Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> counted;
  SearchRecords made;
  std::optional<PreliminarySearch> search;
};

// Makes them, lets go(members) search, which gives a status, and hands over what was counted.
template <class Go>
int16_t search_jointly(QuorlProgramNumber program, std::span<const JointSearch> searches,
                       const LookupTableWrap* words, const QuorlSeqSrc* seq_src,
                       const QuorlScoringOptions* score_options,
                       const QuorlInitialWordOptions* word_options,
                       const QuorlExtensionOptions* ext_options,
                       const QuorlHitSavingOptions* hit_options,
                       const QuorlEffectiveLengthsOptions* eff_len_options,
                       const QuorlDatabaseOptions* db_options, const Go& go) {
  // A deque builds its elements in place and does not move them as it grows at the end, so a
  // search, which must not be copied, stays where it was made.
  std::deque<JointMember> members;
  for (const JointSearch& joined : searches) {
    JointMember& member = members.emplace_back();
    // Set-up and search take the query info as writable, so each member works on its own copy.
    member.query_info.reset(QuorlQueryInfoDup(joined.query_info));
    member.counted.reset(Quorl_DiagnosticsInit());
    SearchRecords& made = member.made;
    int16_t status = made.set_up(program, seq_src, score_options, eff_len_options, ext_options,
                                 hit_options, member.query_info.get(), joined.sbp);
    // A member that cannot be set up ends the whole joint search before a subject is fetched and
    // before counts are handed over.
    if (status != 0) return status;
    // The two null pointers at the end are interrupt and progress: a joint search cannot be
    // stopped by its caller or report its stage.
    PreliminarySearch& search = member.search.emplace(
        program, joined.query, member.query_info.get(), seq_src, made.gap_align, made.score_params,
        words, made.ext_params, made.hit_params, made.eff_len_params, db_options, joined.hsp_stream,
        member.counted.get(), nullptr, nullptr);
    status = search.prepare(word_options);
    if (status != 0) return status;
  }
  const int16_t status = go(members);
  // Done after a failed search too. Each search added one member, so the same index fits both.
  for (size_t i = 0; i < members.size(); ++i) {
    const JointMember& member = members[i];
    s_FillReturnCutoffsInfo(member.made.score_params, member.search->word_params,
                            member.made.ext_params, member.made.hit_params, member.counted.get());
    Quorl_DiagnosticsUpdate(searches[i].diagnostics, member.counted.get());
  }
  return status;
}

// Failures of memory end a search with a status; nothing else below the drivers looks for them.
template <class Search>
int16_t with_memory_status(Search search) {
  // When the status is returned, the stack has been unwound and the owners have freed their
  // records. Other exceptions pass through. Drivers may nest: the status of an inner one reaches
  // the outer one as an ordinary failure.
  try {
    return search();
  } catch (const std::bad_alloc&) {
    return kStatusOutOfMemory;
  }
}

}  // namespace

int16_t QUORL_PreliminarySearchEngine(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, QUORL_GapAlignStruct* gap_align,
    const QuorlScoringParameters* score_params, const LookupTableWrap* lookup_wrap,
    const QuorlInitialWordOptions* word_options, const QuorlExtensionParameters* ext_params,
    QuorlHitSavingParameters* hit_params, QuorlEffectiveLengthsParameters* eff_len_params,
    const PSIQuorlOptions*, const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    Quorl_Diagnostics* diagnostics, QuorlInterrupt interrupt, SQuorlProgress* progress,
    int32_t thread_count) {
  return with_memory_status([&] {
    PreliminarySearch search = {program,      query,       query_info,  seq_src,    gap_align,
                                score_params, lookup_wrap, ext_params,  hit_params, eff_len_params,
                                db_options,   hsp_stream,  diagnostics, interrupt,  progress};
    search.aux.thread_count = thread_count;
    const int16_t status = run_preliminary_search(&search, word_options);
    // Still null if prepare() failed to make them. Otherwise the cutoffs are reported even when
    // the search failed or was interrupted.
    if (search.word_params) {
      s_FillReturnCutoffsInfo(score_params, search.word_params, ext_params, hit_params,
                              diagnostics);
    }
    return status;
  });
}

int16_t Quorl_RunPreliminarySearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, const QuorlScoringOptions* score_options, QuorlScoreBlk* sbp,
    const LookupTableWrap* lookup_wrap, const QuorlInitialWordOptions* word_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const PSIQuorlOptions* psi_options,
    const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    Quorl_Diagnostics* diagnostics, int32_t thread_count) {
  return with_memory_status([&] {
    SearchRecords made;
    int16_t status = made.set_up(program, seq_src, score_options, eff_len_options, ext_options,
                                 hit_options, query_info, sbp);
    if (status != 0) return status;
    // Counts go to a private record first and are added to the caller's only after success, so a
    // failed run adds nothing.
    const Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> counted(Quorl_DiagnosticsInit());
    status = QUORL_PreliminarySearchEngine(
        program, query, query_info, seq_src, made.gap_align, made.score_params, lookup_wrap,
        word_options, made.ext_params, made.hit_params, made.eff_len_params, psi_options,
        db_options, hsp_stream, counted.get(), nullptr, nullptr, thread_count);
    if (status == 0) Quorl_DiagnosticsUpdate(diagnostics, counted.get());
    return status;
  });
}

int16_t Quorl_RunJointSearch(QuorlProgramNumber program, std::span<const JointSearch> searches,
                             const JointWords& words, const QuorlSeqSrc* seq_src,
                             const QuorlScoringOptions* score_options,
                             const QuorlInitialWordOptions* word_options,
                             const QuorlExtensionOptions* ext_options,
                             const QuorlHitSavingOptions* hit_options,
                             const QuorlEffectiveLengthsOptions* eff_len_options,
                             const QuorlDatabaseOptions* db_options) {
  const auto go = [&](std::deque<JointMember>& members) {
    std::vector<const QuorlInitialWordParameters*> word_params;
    for (JointMember& member : members) {
      // The finder below supplies the hits, so the searches are told not to look for words
      // themselves.
      member.search->aux.has_hits = true;
      word_params.push_back(member.search->word_params);
    }
    // Words are scored with the rows of the first member alone, so all searches must use the same
    // matrix.
    JointWordFinder finder(words, word_params, members.front().made.gap_align->scores.rows);
    // One scan serves all queries; its word counts go to the first search so that they are not
    // counted once for each.
    QuorlUngappedStats* const stats = members.front().counted->ungapped_stats;
    const int64_t db_length = QuorlSeqSrcGetTotLen(seq_src);
    return visit_subjects(seq_src, [&](QuorlSequenceBlk* subject) {
      finder.find(subject, stats);
      for (size_t i = 0; i < members.size(); ++i) {
        PreliminarySearch& search = *members[i].search;
        // Puts the hits of search i where its core search takes them from. A query without any is
        // done with this subject, while a failure of one query ends the search for all.
        finder.get_hits(i, search.aux.init_hits);
        if (search.aux.init_hits->hits.empty()) continue;
        if (const int16_t failed = search.search_subject(subject, db_length)) return failed;
      }
      return int16_t{0};
    });
  };
  return with_memory_status([&] {
    return search_jointly(program, searches, words.table(), seq_src, score_options, word_options,
                          ext_options, hit_options, eff_len_options, db_options, go);
  });
}

int16_t Quorl_RunJointProfileSearch(QuorlProgramNumber program,
                                    std::span<const JointSearch> searches,
                                    const LookupTableWrap* lookup_wrap, const QuorlSeqSrc* seq_src,
                                    const QuorlScoringOptions* score_options,
                                    const QuorlInitialWordOptions* word_options,
                                    const QuorlExtensionOptions* ext_options,
                                    const QuorlHitSavingOptions* hit_options,
                                    const QuorlEffectiveLengthsOptions* eff_len_options,
                                    const QuorlDatabaseOptions* db_options, int32_t thread_count) {
  const auto go = [&](const std::deque<JointMember>& members) {
    std::vector<ProfileSearch> profile_searches;
    for (const JointMember& member : members) {
      // These records borrow from the members, which search_jointly() keeps until the search is
      // over.
      profile_searches.push_back(member.search->of_profiles());
    }
    return search_profiles(profile_searches, thread_count);
  };
  return with_memory_status([&] {
    return search_jointly(program, searches, lookup_wrap, seq_src, score_options, word_options,
                          ext_options, hit_options, eff_len_options, db_options, go);
  });
}

int16_t Quorl_RunFullSearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, QuorlScoreBlk* sbp, const QuorlScoringOptions* score_options,
    LookupTableWrap* lookup_wrap, const QuorlInitialWordOptions* word_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const PSIQuorlOptions* psi_options,
    const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    const QuorlProfileDbInfo* rps_info, Quorl_Diagnostics* diagnostics,
    Quorl_HSPResults** results_out, QuorlInterrupt interrupt, SQuorlProgress* progress) {
  return with_memory_status([&] {
    SearchRecords made;
    int16_t status = made.set_up(program, seq_src, score_options, eff_len_options, ext_options,
                                 hit_options, query_info, sbp);
    if (status != 0) return status;
    status = QUORL_PreliminarySearchEngine(
        program, query, query_info, seq_src, made.gap_align, made.score_params, lookup_wrap,
        word_options, made.ext_params, made.hit_params, made.eff_len_params, psi_options,
        db_options, hsp_stream, diagnostics, interrupt, progress);
    // A first stage that fails or is interrupted leaves results_out untouched.
    if (status != 0) return status;

    // Ends the writing, since the traceback below reads the hits from the same stream.
    QuorlHSPStreamClose(hsp_stream);
    SPHIPatternSearchBlk* pattern = nullptr;
    // The pattern block is borrowed from the lookup table. Its number of database hits is known
    // only after the first stage has counted them, so this kind of program needs diagnostics with
    // ungapped_stats.
    if (Quorl_ProgramIsPhiQuorl(program)) {
      pattern = lookup_table<SPHIPatternSearchBlk>(lookup_wrap);
      pattern->db_hit_count = static_cast<int32_t>(diagnostics->ungapped_stats->lookup_hits);
    }
    status = QUORL_ComputeTraceback(program, hsp_stream, query, query_info, seq_src, made.gap_align,
                                    made.score_params, made.ext_params, made.hit_params,
                                    made.eff_len_params, db_options, psi_options, rps_info, pattern,
                                    results_out, interrupt, progress);
    // Works on the results that the traceback made, so it needs a successful one.
    if (status == 0) reap_by_evalue(*results_out, hit_options);
    return status;
  });
}

}  // namespace quorl
