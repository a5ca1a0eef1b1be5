/*
 * Runs searches in stages: a preliminary one writes HSPs to a stream, and a traceback makes
 * results of them. PreliminarySearch holds one thread's state, and its prepare() has to come
 * before its search methods. Subjects are drawn from the source in portions, and short ones may be
 * joined to a row whose word hits are found together. The joint functions do the preliminary stage
 * for several searches at once, with one source and one lookup table. A failed allocation comes
 * back as a status, and the functions at the end pack separate records into a CoreSearch.
 */
#include "search_core/run/search_driver.h"

#include <algorithm>
#include <deque>
#include <new>
#include <optional>
#include <vector>

#include "runtime/record.h"
#include "search_core/engine/containers.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/gapped_extension.h"
#include "search_core/extend/hits/joined_subjects.h"
#include "search_core/extend/hits/joint_words.h"
#include "search_core/extend/hits/protein_hits.h"
#include "search_core/extend/traceback.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/run/effective_lengths.h"
#include "search_core/run/profile_search.h"
#include "search_core/run/setup.h"
#include "search_core/run/subject_search.h"
#include "search_core/run/traceback_search.h"
#include "search_core/stats/parameters.h"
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
  // The same block serves one subject after another, so what the source gave for the last one has
  // to go back first. A failed fetch leaves nothing to release.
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
  // The number of average subjects that fill a joined row. A row is searched before the next
  // portion is taken, so smaller portions would keep it from filling up. A source of 5,000,000
  // sequences gives 5000 at a time unless this number is larger, and a small source at least 1.
  // The inner max avoids a division by an average length of 0.
  const int32_t row = JoinedSubjects::kEnoughLetters / std::max(QuorlSeqSrcGetAvgSeqLen(source), 1);
  return static_cast<uint32_t>(std::max({QuorlSeqSrcGetNumSeqs(source) / kPortions, row, 1}));
}

void s_FillReturnCutoffsInfo(const SearchRecords& made,
                             const QuorlInitialWordParameters& word_params,
                             Quorl_Diagnostics* diagnostics) {
  if (!diagnostics || !diagnostics->cutoffs) return;
  // The records hold scores multiplied by the scale factor. The division takes it out again and
  // drops the fraction: 1350 at a scale of 32 is reported as 42.
  const int32_t scale = static_cast<int32_t>(made.score_params->scale_factor);
  *diagnostics->cutoffs = {word_params.xdrop_of_min_cutoff / scale,
                           made.ext_params->gap_xdrop / scale,
                           made.ext_params->gap_xdrop_final / scale, word_params.cutoff_min / scale,
                           made.hit_params->cutoff_min / scale};
}

// One thread's preliminary search. Its word parameters are made by prepare().
class PreliminarySearch : public SearchThread {
 public:
  // Both are used as long as the object lives.
  PreliminarySearch(const CoreSearch& search, const SearchRecords& made)
      : SearchThread{made.stage(search), search.lookup_wrap,
                     made.gap_align,     nullptr,
                     search.diagnostics, search.interrupt,
                     search.progress,    search.options->hit_options->expect_value},
        search_(search),
        made_(made) {
    aux.thread_count = search.thread_count;
  }
  ~PreliminarySearch() { QuorlInitialWordParametersFree(word_params_); }
  PreliminarySearch(const PreliminarySearch&) = delete;
  PreliminarySearch& operator=(const PreliminarySearch&) = delete;

  // Comes before the other methods, as it makes word_params, which the searches, of_profiles() and
  // report_cutoffs() use.
  int16_t prepare();
  int16_t search_subjects();
  int16_t search_subject(QuorlSequenceBlk* subject, int64_t db_length);
  ProfileSearch of_profiles() const { return {*this, search_.hsp_stream}; }
  void report_cutoffs() const { s_FillReturnCutoffsInfo(made_, *word_params, diagnostics); }

  QuorlCoreAuxStruct aux;

 private:
  template <class Search>
  int16_t search_row(JoinedSubjects* joined, bool* is_worth_joining, const Search& search);
  bool join(QuorlSequenceBlk* subject, JoinedSubjects* joined);
  bool set_genetic_code(QuorlSequenceBlk* subject) const;
  int16_t fetch_unpacked(const Quorl_HSPList& hsps, QuorlSequenceBlk* subject) const;
  int16_t finish_ungapped(QuorlSequenceBlk* subject, Quorl_HSPList* hsps);
  bool gapped() const { return score_params->options->gapped; }

  const CoreSearch& search_;
  const SearchRecords& made_;
  QuorlInitialWordParameters* word_params_ = nullptr;
};

// Puts the bases in the place of the packed subject, as far as the HSPs need them.
int16_t PreliminarySearch::fetch_unpacked(const Quorl_HSPList& hsps,
                                          QuorlSequenceBlk* subject) const {
  const std::vector<SSeqRange> wanted =
      bases_to_align(program, hsps, *query_info, subject->length, 0);
  QuorlSeqSrcGetSeqArg fetch{};
  fetch.oid = subject->ordinal_id;
  fetch.encoding = Quorl_TracebackGetEncoding(program);
  fetch.seq = subject;
  fetch.wanted = wanted.data();
  fetch.wanted_count = static_cast<uint32_t>(wanted.size());
  // The packed sequence goes back to the source before the same block is filled again. The ranges
  // in wanted have to live until the second call returns, since fetch holds just a pointer to
  // them.
  QuorlSeqSrcReleaseSequence(search_.seq_src, &fetch);
  return QuorlSeqSrcGetSequence(search_.seq_src, &fetch);
}

// Scores the HSPs again over ambiguity codes, which the packed subject does not show, and gives
// them their final statistics.
int16_t PreliminarySearch::finish_ungapped(QuorlSequenceBlk* subject, Quorl_HSPList* hsps) {
  const QuorlScoreBlk* sbp = gap_align->score_block;
  if (Quorl_SubjectIsNucleotide(program)) {
    // The length and the genetic code are taken before the block is filled again: linking works
    // with the length from before, and the code is put back for the rescoring.
    const int32_t subject_length = subject->length;
    const uint8_t* genetic_code = subject->genetic_code;
    int16_t status = fetch_unpacked(*hsps, subject);
    if (status != 0) return status;
    subject->genetic_code = genetic_code;
    status = Quorl_HSPListReevaluateWithAmbiguitiesUngapped(*this, word_params, subject, sbp, hsps);
    if (status != 0) return status;
    // With linking parameters the HSPs are judged in sets, otherwise each gets an e-value of its
    // own. The limit on e-values can be applied only after that, to the new scores.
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
    subject->genetic_code =
        GenCodeSingletonFind(static_cast<uint32_t>(search_.options->db_options->genetic_code));
  }
  return subject->genetic_code != nullptr;
}

int16_t PreliminarySearch::search_subject(QuorlSequenceBlk* subject, int64_t db_length) {
  // Without a total length the statistics depend on the single subject, so the cutoffs are made
  // anew from its length before it is searched.
  if (db_length == 0) {
    const int16_t status = QUORL_OneSubjectUpdateParameters(
        program, static_cast<uint32_t>(subject->length), score_params->options, search_.query_info,
        gap_align->score_block, made_.hit_params, word_params_, made_.eff_len_params);
    if (status != 0) return status;
    // Comes second because it writes the word parameters again, now by match_params, which
    // prepare() also prefers to the hit parameters.
    if (made_.match_params) {
      const QuorlScoreBlk* sbp = gap_align->score_block;
      QuorlHitSavingParametersUpdate(program, sbp, query_info, subject->length, made_.match_params);
      QuorlInitialWordParametersUpdate(program, made_.match_params, sbp, query_info,
                                       static_cast<uint32_t>(subject->length), word_params_);
    }
    aux.word_state->context_index.clear();
  }
  if (Quorl_SubjectIsTranslated(program)) {
    // From bases to codons, with the remainder dropped: 300 to 899 becomes 100 to 299.
    for (uint32_t i = 0; i < subject->range_count; ++i) {
      subject->ranges[i].left /= 3;
      subject->ranges[i].right /= 3;
    }
    if (!set_genetic_code(subject)) return kStatusFailed;
  }

  Quorl_HSPList* found = nullptr;
  int16_t status = s_QuorlSearchEngineCore(*this, subject, &aux, &found);
  if (status == 0 && found) {
    // Without gapped extension the list gets its final scores and statistics here, before it is
    // written. A gapped one is written as the engine made it.
    if (!gapped()) status = finish_ungapped(subject, found);
    if (status == 0) status = static_cast<int16_t>(QuorlHSPStreamWrite(search_.hsp_stream, &found));
  }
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
    // The portion is used up, and the next call to the iterator takes another one from the source.
    // A row of joined subjects therefore doesn't reach across portions.
    if (iterator->position == kFetchNewChunk) {
      if (const int16_t status = finish()) return status;
    }
    const int32_t oid = QuorlSeqSrcIteratorNext(seq_src, iterator.get());
    // The end is tested before the negative numbers, which are failures. A subject that can't be
    // fetched is passed over and doesn't end the search.
    if (oid == kSeqSrcEnd) return finish();
    if (oid < 0) return kStatusFailed;
    if (!subject.fetch(oid)) continue;
    if (const int16_t status = visit(subject.block())) return status;
  }
}
template <class Visit>
int16_t visit_subjects(const QuorlSeqSrc* seq_src, const Visit& visit) {
  return visit_subjects(seq_src, visit, [] { return int16_t{0}; });
}

int16_t PreliminarySearch::search_subjects() {
  const int64_t db_length = QuorlSeqSrcGetTotLen(search_.seq_src);
  const auto search = [&](QuorlSequenceBlk* subject) {
    const int16_t status = search_subject(subject, db_length);
    if (status != 0) return status;
    return wants_to_stop() ? kStatusInterrupted : int16_t{0};
  };
  // Without the database's length the cutoffs for word hits follow from each subject's.
  const int32_t window = word_params->options->window;
  // The row is made with the window, which has to be above 0 and below the widest gap.
  // find_hits_in_row() does the work of QuorlAaWordFinder here, so searches with another word
  // finder go subject by subject.
  const bool can_join = window > 0 && window < JoinedSubjects::kWidestGap && db_length > 0 &&
                        aux.word_finder == &QuorlAaWordFinder;
  if (!can_join) return visit_subjects(search_.seq_src, search);

  JoinedSubjects joined(window);
  bool is_worth_joining = true;
  const auto search_joined = [&] {
    if (joined.empty()) return int16_t{0};
    const int16_t status = search_row(&joined, &is_worth_joining, search);
    joined.clear();
    return status;
  };
  const auto search_or_join = [&](QuorlSequenceBlk* subject) {
    // Once a row was not worth joining, the flag stays false and the remaining subjects go one by
    // one. A subject that can't join is searched after the row collected so far, which keeps the
    // hits in the order of the subjects.
    if (!is_worth_joining || !join(subject, &joined)) {
      const int16_t status = search_joined();  // those before it come first
      return status != 0 ? status : search(subject);
    }
    return joined.is_full() ? search_joined() : int16_t{0};
  };
  return visit_subjects(search_.seq_src, search_or_join, search_joined);
}

// False when the subject has to be searched alone.
bool PreliminarySearch::join(QuorlSequenceBlk* subject, JoinedSubjects* joined) {
  // For a translated subject the row takes the letters of all frames: 900 bases make six frames of
  // about 300 letters, 1800 together, hence half the limit.
  const bool translated = Quorl_SubjectIsTranslated(program);
  // The frames have two letters for each base.
  const int32_t longest = JoinedSubjects::kEnoughLetters / (translated ? 2 : 1);
  if (subject->length >= longest || subject->range_count > 0) return false;
  if (!translated) {
    joined->add(*subject);
    return true;
  }
  // A subject without a genetic code is left to search_subject(), which returns the failure.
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
  // When this is false, all subjects of the row get a full search, since nothing is known of their
  // hits, and later ones are no longer joined. When it is true, found has the hits of the whole
  // row, and subjects without hits can be skipped unfetched.
  const bool has_hits = *is_worth_joining = find_hits_in_row(
      {query, query_info, lookup_wrap, gap_align->scores.rows, word_params, aux.word_state, {}},
      joined->row(), &found, &counts);
  // The subject that visit_subjects() holds is just the latest one, so those of the row that need
  // the engine are fetched again.
  Subject subject(search_.seq_src);
  int32_t passed = 0;
  const int16_t status =
      joined->visit(found, [&](int32_t ordinal_id, const JoinedSubjects::Hits& hits) {
        const auto with_hits = std::ranges::count_if(
            hits, [](const QuorlInitHitList& of_context) { return !of_context.hits.empty(); });
        if (has_hits && with_hits == 0) {
          return wants_to_stop() ? kStatusInterrupted : int16_t{0};
        }
        passed += static_cast<int32_t>(with_hits);
        if (has_hits) aux.context_hits = hits;
        return subject.fetch(ordinal_id) ? search(subject.block()) : int16_t{0};
      });
  if (has_hits && diagnostics && diagnostics->ungapped_stats) {
    // The words were looked up for the whole row and not by the engine, so the counters are raised
    // from the row's counts. A subject with hits in 2 contexts adds 2 to passed.
    QuorlUngappedStats& stats = *diagnostics->ungapped_stats;
    stats.lookup_hits += counts.found;
    stats.subjects_with_hits += counts.stretches;
    stats.extensions += counts.extended;
    stats.good_extensions += static_cast<int32_t>(found.hits.size());
    stats.subjects_passed += passed;
  }
  // The hits belong to the row just searched; a later subject that is searched alone has to find
  // its own.
  aux.context_hits = {};
  return status;
}

int16_t PreliminarySearch::prepare() {
  // Where there are match_params, they set the cutoffs for word hits in place of the hit
  // parameters, as in search_subject().
  const int16_t status = QuorlInitialWordParametersNew(
      program, search_.options->word_options, made_.match_params ? made_.match_params : hit_params,
      lookup_wrap, gap_align->score_block, query_info,
      static_cast<uint32_t>(QuorlSeqSrcGetAvgSeqLen(search_.seq_src)), &word_params_);
  if (status != 0) return status;
  word_params = word_params_;
  if (progress) progress->stage = kStagePreliminary;
  // The profile search sets up such structures itself, for each thread and with the profiles in
  // the query's place, so the rest isn't needed.
  if (Quorl_ProgramIsQdomain(program)) return 0;
  s_QuorlSetUpAuxStructures(lookup_wrap, word_params, ext_params->options, query->length, &aux);
  // Filled after the word parameters exist, as it keeps a pointer to them; finish_ungapped() links
  // with it.
  aux.linking = {program,
                 query_info,
                 gap_align->score_block,
                 word_params,
                 made_.hit_params,
                 gapped(),
                 QuorlSeqSrcGetTotLen(search_.seq_src)};
  return 0;
}

// What a thread has for each of the searches that it does together.
struct JointMember {
  // The order of the members matters: search points to query_info and counted, and stage refers to
  // search and made, so stage has to be destroyed first.
  Owned<QuorlQueryInfo, QuorlQueryInfoFree> query_info;
  Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> counted;
  CoreSearch search;  // with them
  SearchRecords made;
  std::optional<PreliminarySearch> stage;
};

// Makes them, lets go(members) search, which gives a status, and hands over what was counted.
template <class Go>
int16_t search_jointly(std::span<const CoreSearch> searches, const QuorlSeqSrc* seq_src,
                       const LookupTableWrap* words, const Go& go) {
  // A deque doesn't move its elements when it grows at the end, and each stage holds references to
  // the search and made of its member.
  std::deque<JointMember> members;
  for (const CoreSearch& joined : searches) {
    JointMember& member = members.emplace_back();
    member.query_info.reset(QuorlQueryInfoDup(joined.query_info));
    member.counted.reset(Quorl_DiagnosticsInit());
    member.search = joined;
    member.search.query_info = member.query_info.get();
    member.search.diagnostics = member.counted.get();
    member.search.seq_src = seq_src;
    member.search.lookup_wrap = words;
    int16_t status = QUORL_GapAlignSetUp(member.search, &member.made);
    if (status == 0) status = member.stage.emplace(member.search, member.made).prepare();
    // What was counted so far is dropped with the members, so on this path the callers'
    // diagnostics stay as they were.
    if (status != 0) return status;
  }
  // From here on the cutoffs and counters are handed over even if the search failed or was
  // stopped.
  const int16_t status = go(members);
  for (size_t i = 0; i < members.size(); ++i) {
    members[i].stage->report_cutoffs();
    Quorl_DiagnosticsUpdate(searches[i].diagnostics, members[i].counted.get());
  }
  return status;
}

// Failures of memory end a search with a status; nothing else below the drivers looks for them.
template <class Search>
int16_t with_memory_status(Search search) {
  // What the search owns is freed while the exception passes through it. Other exceptions go on to
  // the caller.
  try {
    return search();
  } catch (const std::bad_alloc&) {
    return kStatusOutOfMemory;
  }
}

int16_t QUORL_PreliminarySearchEngine(const CoreSearch& search, const SearchRecords& made) {
  PreliminarySearch stage(search, made);
  int16_t status = stage.prepare();
  if (status != 0) return status;
  if (Quorl_ProgramIsQdomain(search.options->program)) {
    const ProfileSearch profiles = stage.of_profiles();
    status = search_profiles({&profiles, 1}, search.thread_count);
  } else {
    status = stage.search_subjects();
  }
  // Also done after a failed search, but not when prepare() failed, as there may be no word
  // parameters to report then.
  stage.report_cutoffs();
  return status;
}

}  // namespace

int16_t Quorl_RunPreliminarySearch(const CoreSearch& search) {
  return with_memory_status([&] {
    const Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> counted(Quorl_DiagnosticsInit());
    CoreSearch own = search;
    // The counters go to a record of this call and are added to the caller's at the end, so a
    // failed search leaves the caller's untouched.
    own.diagnostics = counted.get();
    SearchRecords made;
    int16_t status = QUORL_GapAlignSetUp(own, &made);
    if (status == 0) status = QUORL_PreliminarySearchEngine(own, made);
    if (status == 0) Quorl_DiagnosticsUpdate(search.diagnostics, counted.get());
    return status;
  });
}

int16_t Quorl_RunJointSearch(std::span<const CoreSearch> searches, const JointWords& words,
                             const QuorlSeqSrc* seq_src) {
  const auto go = [&](std::deque<JointMember>& members) {
    std::vector<const QuorlInitialWordParameters*> word_params;
    for (JointMember& member : members) {
      // Tells the engine that init_hits is filled beforehand, which the finder below does for each
      // subject.
      member.stage->aux.has_hits = true;
      word_params.push_back(member.stage->word_params);
    }
    JointWordFinder finder(words, word_params, members.front().made.gap_align->scores.rows);
    // Words are looked up once for all searches, so the counters of that go to the first member
    // alone.
    QuorlUngappedStats* const stats = members.front().counted->ungapped_stats;
    const int64_t db_length = QuorlSeqSrcGetTotLen(seq_src);
    return visit_subjects(seq_src, [&](QuorlSequenceBlk* subject) {
      // Finds the hits of all searches in this subject together; get_hits() then hands member i
      // its part. A member without hits is skipped, which spares it a run of the engine.
      finder.find(subject, stats);
      for (size_t i = 0; i < members.size(); ++i) {
        PreliminarySearch& stage = *members[i].stage;
        finder.get_hits(i, stage.aux.init_hits);
        if (stage.aux.init_hits->hits.empty()) continue;
        if (const int16_t failed = stage.search_subject(subject, db_length)) return failed;
      }
      return int16_t{0};
    });
  };
  return with_memory_status([&] { return search_jointly(searches, seq_src, words.table(), go); });
}

int16_t Quorl_RunJointProfileSearch(std::span<const CoreSearch> searches, int32_t thread_count) {
  const auto go = [&](const std::deque<JointMember>& members) {
    std::vector<ProfileSearch> profile_searches;
    for (const JointMember& member : members) {
      profile_searches.push_back(member.stage->of_profiles());
    }
    return search_profiles(profile_searches, thread_count);
  };
  return with_memory_status([&] {
    // The source and the table of the first search serve all of them, so there has to be at least
    // one search, and they must have the same database.
    return search_jointly(searches, searches.front().seq_src, searches.front().lookup_wrap, go);
  });
}

int16_t Quorl_RunFullSearch(const CoreSearch& search, Quorl_HSPResults** results) {
  return with_memory_status([&] {
    SearchRecords made;
    int16_t status = QUORL_GapAlignSetUp(search, &made);
    if (status == 0) status = QUORL_PreliminarySearchEngine(search, made);
    if (status != 0) return status;

    // The traceback reads what was written, so the stream is closed for writing first. After a
    // failure above, results isn't touched.
    QuorlHSPStreamClose(search.hsp_stream);
    return QUORL_ComputeTraceback(search, made, results);
  });
}

// ---- With one record after another

namespace {

// The records stay the caller's, and nothing changes them.
SQuorlOptions bundle(QuorlProgramNumber program, const QuorlInitialWordOptions* word_options,
                     const QuorlScoringOptions* score_options,
                     const QuorlExtensionOptions* ext_options,
                     const QuorlHitSavingOptions* hit_options,
                     const QuorlEffectiveLengthsOptions* eff_len_options,
                     const PSIQuorlOptions* psi_options, const QuorlDatabaseOptions* db_options) {
  // The fields of SQuorlOptions aren't const, hence the cast. The bundle doesn't own the records,
  // so it must not go to anything that frees them.
  const auto borrowed = []<class Record>(const Record* record) {
    return const_cast<Record*>(record);
  };
  SQuorlOptions options{};
  options.program = program;
  options.word_options = borrowed(word_options);
  options.score_options = borrowed(score_options);
  options.ext_options = borrowed(ext_options);
  options.hit_options = borrowed(hit_options);
  options.eff_len_options = borrowed(eff_len_options);
  options.psi_options = borrowed(psi_options);
  options.db_options = borrowed(db_options);
  return options;
}

}  // namespace

int16_t Quorl_RunFullSearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, QuorlScoreBlk* sbp, const QuorlScoringOptions* score_options,
    LookupTableWrap* lookup_wrap, const QuorlInitialWordOptions* word_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const PSIQuorlOptions* psi_options,
    const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    const QuorlProfileDbInfo* rps_info, Quorl_Diagnostics* diagnostics,
    Quorl_HSPResults** results_out, QuorlInterrupt interrupt, SQuorlProgress* progress) {
  const SQuorlOptions options = bundle(program, word_options, score_options, ext_options,
                                       hit_options, eff_len_options, psi_options, db_options);
  // The fields are matched by position, and the 1 is the thread count. The options live on the
  // stack until the call returns.
  return Quorl_RunFullSearch({&options, query, query_info, seq_src, sbp, lookup_wrap, hsp_stream,
                              diagnostics, rps_info, 1, interrupt, progress},
                             results_out);
}

int16_t Quorl_RunPreliminarySearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, const QuorlScoringOptions* score_options, QuorlScoreBlk* sbp,
    const LookupTableWrap* lookup_wrap, const QuorlInitialWordOptions* word_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const PSIQuorlOptions* psi_options,
    const QuorlDatabaseOptions* db_options, QuorlHSPStream* hsp_stream,
    Quorl_Diagnostics* diagnostics) {
  const SQuorlOptions options = bundle(program, word_options, score_options, ext_options,
                                       hit_options, eff_len_options, psi_options, db_options);
  // No profile database, thread count, interrupt or progress is given, so these fields of
  // CoreSearch keep their defaults.
  return Quorl_RunPreliminarySearch(
      {&options, query, query_info, seq_src, sbp, lookup_wrap, hsp_stream, diagnostics});
}

int16_t Quorl_RunTracebackSearch(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, QuorlQueryInfo* query_info,
    const QuorlSeqSrc* seq_src, const QuorlScoringOptions* score_options,
    const QuorlExtensionOptions* ext_options, const QuorlHitSavingOptions* hit_options,
    const QuorlEffectiveLengthsOptions* eff_len_options, const QuorlDatabaseOptions* db_options,
    const PSIQuorlOptions* psi_options, QuorlScoreBlk* sbp, QuorlHSPStream* stream,
    const QuorlProfileDbInfo* profile_db, const SPHIPatternSearchBlk* pattern_blk,
    Quorl_HSPResults** results) {
  // The word options are null, as the search for words is over by this stage.
  const SQuorlOptions options = bundle(program, nullptr, score_options, ext_options, hit_options,
                                       eff_len_options, psi_options, db_options);
  // The traceback gets the pattern in the place of a lookup table; the wrapper's field isn't
  // const, hence the cast.
  const LookupTableWrap pattern = {eProteinPatternTable,
                                   const_cast<SPHIPatternSearchBlk*>(pattern_blk), nullptr};
  return Quorl_RunTracebackSearch(
      {&options, query, query_info, seq_src, sbp, &pattern, stream, nullptr, profile_db}, results);
}

}  // namespace quorl
