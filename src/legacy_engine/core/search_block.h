// All that one search of the older engine knows: the queries and their contexts, scores, cutoffs,
// word tables, the subject in hand and the results.
//
// The set-up fills a search block. While a database is scanned each thread has a block of its own:
// score block, word tables, queries and results are shared by all of them, the rest belongs to one.
#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdio>
#include <functional>
#include <limits>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "legacy_engine/core/hsp.h"
#include "legacy_engine/core/messages.h"
#include "legacy_engine/core/program_names.h"
#include "runtime/errors/error_record.h"
#include "runtime/record.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/lookup/lookup_table.h"
#include "seqdb/reader.h"

namespace quorl {

struct GapAlignBlk;          // extend/gapped_extension.h
struct GreedyAlignMem;       // greedy/align.h
struct HspLinkWork;          // extend/linking.cpp
struct IndexedSubject;       // words/indexed_scan.h
struct QUORL_ExtendWord;     // words/extend_word.h
struct QUORL_ScoreBlk;       // stats/score_block.h
struct QUORL_WordFinder;     // words/lookup_table.h
struct QgreedyParameterBlk;  // greedy/parameters.h
struct QuorlKxList;          // scan/id_restriction.h
class RegionCulling;         // scan/region_culling.h

struct QUORL_SequenceBlk {
  const uint8_t* sequence = nullptr;        // first residue
  const uint8_t* sequence_start = nullptr;  // the sentinel before it; null for a bare sequence
  int32_t length = 0;
  int32_t source_length = 0;     // bases behind a translation, else the length
  int32_t effective_length = 0;  // less the length adjustment
  int32_t offset = 0;            // of the piece in hand in a long subject
  int16_t frame = 0;
  std::vector<uint8_t> buffer;  // the residues, unless they stand elsewhere
  // The same with those that masks hide, where identities are to count them; else empty.
  std::vector<uint8_t> unmasked;

  const uint8_t* letters_to_compare() const {
    return unmasked.empty() ? sequence : unmasked.data();
  }
};
// Makes the block that of residues with a sentinel before them.
void QuorlSequenceAddSequence(QUORL_SequenceBlk* block, const uint8_t* sequence, int32_t length,
                              int32_t source_length);

// A strand or reading frame of the query.
struct QUORLContext {
  std::shared_ptr<QUORL_SequenceBlk> query;
  // Only these stretches give words, in order; none: the whole context.
  std::vector<SSeqRange> indexed;
  bool lookup_masked = false;  // `indexed` holds, even when it is empty
  double search_space = 0;     // of a greedy search, which may have many queries
};

// Words that the lookup table takes in place of all possible ones: those of a single subject.
struct QuorlAllWord {
  std::vector<const uint8_t*> words;
  int32_t wordsize = 0;
};

// Cutoffs, costs and switches. Scores are raw; X-drops of ungapped extension are stored negative.
struct QUORL_ParameterBlk {
  int32_t threshold_second = 0;  // lowest score of a neighbouring word
  int32_t dropoff = 0;           // of the pass that runs
  int32_t dropoff_first = 0, dropoff_second = 0;
  // Joined queries of "tquorln" have one each for two word hits; else empty.
  struct QueryDropoff {
    int32_t start;  // of the query
    int32_t dropoff;
  };
  std::vector<QueryDropoff> query_dropoffs;
  int32_t cutoff_s = 0;        // of the HSPs to report
  int32_t cutoff_s_first = 0;  // of the first pass
  int32_t cutoff_s2 = 0;       // of ungapped HSPs, set for each pass
  int32_t cutoff_s2_first_limit = 0;
  int32_t cutoff_s2_second_limit = 0;  // also the cutoff of HSPs linked over small gaps
  int32_t cutoff_s2_max = 0;
  int32_t cutoff_without_gaps = 0;  // ungapped HSPs below it have to be good with gaps
  int32_t cutoff_s3 = 0;            // of HSPs linked over large gaps
  double cutoff_e = 0, cutoff_e2 = 0;
  // What the last stage drops. Up to then scores may rise.
  double cutoff_e_reported = std::numeric_limits<double>::max();
  double number_of_bits = 0;
  // Which of them the user gave.
  bool cutoff_s_set = false, cutoff_s2_set = false, cutoff_e_set = false, cutoff_e2_set = false;

  bool ignore_small_gaps = false;
  int32_t gap_size = 0;  // largest gap between linked HSPs
  int32_t window_size = 0;
  double gap_prob = 0, gap_decay_rate = 0;
  int16_t number_of_threads = 1;
  bool fixed_second_cutoff = false;
  bool sum_statistics = false;
  bool two_pass = false;
  bool multiple_hits = false;
  bool discontinuous = false;
  bool gapped = false;
  bool skip_reevaluation = false;
  bool large_gaps_only = false;

  int32_t gap_open = 0, gap_extend = 0;
  int32_t gap_x_dropoff = 0, gap_x_dropoff_final = 0;
  int32_t decline_align = 0;
  double gap_trigger = 0;

  double inclusion_evalue = 0;
  int32_t pseudo_count_const = 0;
  bool pssm_inclusion_flag = false;

  int32_t hsp_range_max = 0;  // HSPs kept for each stretch of the query
  bool perform_culling = false;

  int32_t first_db_seq = 0, final_db_seq = 0;  // 0 as end: the last
  int32_t hsp_num_max = 0;                     // HSPs of one subject; 0: no limit
  int32_t total_hsp_limit = 0;                 // HSPs of all subjects with alignments; 0: no limit

  std::shared_ptr<QgreedyParameterBlk> greedy_params;  // only in a greedy search
  std::string filter_string;
  bool all_subject_ids = false;
  bool compo_flag = false;

  bool is_ooframe = false;  // alignments may change their frame
  int32_t shift_pen = 0;
  int32_t longest_intron = 0;  // between linked HSPs of translations, in codons; 0: none
  double scaling_factor = 1;   // by which scores and costs were multiplied

  double reported_evalue() const { return std::min(cutoff_e, cutoff_e_reported); }
};

// What a search has done, for the end of its report.
struct SearchCounters {
  int64_t first_pass_hits = 0, second_pass_hits = 0;
  int64_t second_pass_sequences = 0;
  int64_t first_pass_extensions = 0, second_pass_extensions = 0;
  int64_t first_pass_good_extensions = 0, second_pass_good_extensions = 0;
  int64_t sequences_better = 0;  // subjects with an HSP that reaches the e-value
  // HSPs in the preliminary gapped test: passed without gaps, passed with them, tried.
  int64_t prelim_gap_no_contest = 0, prelim_gap_passed = 0, prelim_gap_attempts = 0;
  int64_t real_gap_number = 0;  // HSPs gapped after it
  int64_t searched_length = 0;  // letters of the subjects, each less the length adjustment

  void add(const SearchCounters& other);
};

// Called with the number of subjects searched and of those with hits.
using QuorlTickCallback = std::function<int(int32_t, int32_t)>;

// What the threads of one search share.
struct QuorlThrInfo {
  QuorlThrInfo();
  ~QuorlThrInfo();

  std::mutex db_lock, results_lock, callback_lock;
  // Set when the search is restricted: the subjects to search, and the kx numbers to report.
  std::shared_ptr<const OIDList> allowed_oids;
  std::shared_ptr<const QuorlKxList> kx_list;
  int32_t chunk_size = 1;
  int32_t next_seq = 0, final_seq = 0;  // subjects still to hand out
  // Progress: callbacks come when the scan is a step further than at the last one.
  int32_t tick_increment = 0, last_tick = 0;
  int32_t tick_chunk = 1, next_tick_chunk = 0;
  std::atomic<int64_t> last_tick_time = 0;  // seconds
  std::atomic<int32_t> positive_count = 0;  // subjects with hits
  QuorlTickCallback tick_callback, awake_callback, index_callback;
  std::atomic<bool> failed = false;  // a subject could not be searched: all threads stop
  std::string failure;               // why, from the first that failed; under db_lock
};

// The results kept, best subject first; scan/result_lists.h adds to them.
struct QUORLResultsStruct {
  // The best HSPs that are kept for each stretch of the query; 0 to keep subjects without culling.
  explicit QUORLResultsStruct(int32_t count, int32_t hits_per_stretch = 0);
  ~QUORLResultsStruct();

  std::vector<std::unique_ptr<QUORLResultHitlist>> results;
  int32_t hitlist_max;  // subjects that fit
  // A full list takes no subject with a higher e-value. To be read without a lock.
  std::atomic<double> worst_evalue = std::numeric_limits<double>::max();

  std::unique_ptr<RegionCulling> culling;  // null without
  // Subjects that don't fit now, but will when better ones are culled; the best is the last.
  std::vector<std::unique_ptr<QUORLResultHitlist>> waiting;

  int32_t hitlist_count() const { return static_cast<int32_t>(results.size()); }
};

struct QuorlQueryDNAP;  // the frames of each strand interleaved, extend/frameshift_align.h

struct QuorlSearchBlk {
  QuorlSearchBlk();
  ~QuorlSearchBlk();
  QuorlSearchBlk(const QuorlSearchBlk&) = delete;
  QuorlSearchBlk& operator=(const QuorlSearchBlk&) = delete;

  // The search.
  uint8_t program = 0;          // kLegacy...
  std::string program_name;     // as the caller writes it
  bool position_based = false;  // the score block has a row of scores for each query position
  bool query_invalid = false;   // the set-up failed or left nothing to search
  int16_t first_context = 0, last_context = 0;
  int16_t context_factor = 1;
  QUORL_ParameterBlk parameters;
  std::shared_ptr<QUORL_ScoreBlk> score_block;
  std::vector<QUORLContext> contexts;  // by number; only first_context to last_context are used
  std::unique_ptr<QuorlAllWord> all_words;
  std::shared_ptr<QUORL_WordFinder> first_pass_finder, second_pass_finder;
  QUORL_WordFinder* current_finder = nullptr;  // one of the two
  bool shares_words = false;                   // they are to be looked up with those of others

  // The query.
  const SeqLoc* query_location = nullptr;
  Owned<SeqLoc, SeqLocFree> own_query_location;  // of a query given as a whole sequence
  Owned<SeqId, SeqIdFree> query_id;
  std::vector<Owned<SeqId, SeqIdFree>> query_ids;  // of each query of a greedy search
  std::vector<int32_t> query_offsets;  // quorln: of each strand in the joined query, and the end
  std::shared_ptr<const QuorlQueryDNAP> query_dnap;  // for alignments that change their frame
  const uint8_t *query_genetic_code = nullptr, *db_genetic_code = nullptr;  // 64 residues
  bool whole_query = true;
  int32_t required_start = 0, required_end = -1;  // where words are taken
  ValNode* residue_masks = nullptr;      // locations by frame, owned until the reports take them
  ValNode* lookup_only_masks = nullptr;  // owned

  // The database.
  OwnedReadDB database;
  std::unique_ptr<QUORLSubjectInfo> subject_info;  // of a subject without database
  std::span<const uint8_t> subject_letters;        // its letters
  int64_t db_length = 0;                           // letters, or codons of translated subjects
  int64_t db_length_eff = 0;                       // less the length adjustment of each sequence
  int32_t db_seq_count = 0;
  int32_t length_adjustment = 0;
  double search_space = 0;

  // The subject in hand.
  int32_t subject_oid = 0;
  QUORL_SequenceBlk subject;
  FrameTranslator translator;                       // the frames of a nucleotide subject
  const FrameTranslator* subject_frames = nullptr;  // those, when another search has them already
  int32_t subject_threads = 1;  // that may find the words of a long subject together
  bool first_pass_running = false;
  bool reset_hit_list = false;  // the word finder begins with an empty list
  // Saves the HSPs of the subject in hand in place of the word finders; see scan/joint_words.h.
  std::function<void(QuorlSearchBlk*)> find_words;
  // The same for nucleotides: gives the word hits of the piece in hand.
  std::function<std::span<const QuorlWordHit>(const QuorlSearchBlk&)> shared_hits;
  const IndexedSubject* indexed_subject = nullptr;  // where to look the query's words up, if set
  HspPool hsp_pool;
  std::unique_ptr<QUORL_HitList> hit_list;
  std::unique_ptr<QUORL_HitList> collected_hits;  // of the pieces and frames done
  std::shared_ptr<HspLinkWork> link_work;         // this thread's own, kept from subject to subject
  std::unique_ptr<QUORL_ExtendWord> extend_word;  // diagonals, made by the first word finder
  std::unique_ptr<GapAlignBlk> gap_align;
  std::shared_ptr<GreedyAlignMem> greedy_work;  // this thread's own

  // Results.
  int32_t result_size = 0;  // subjects to keep
  std::shared_ptr<QUORLResultsStruct> results;
  std::vector<std::shared_ptr<QUORLResultsStruct>> query_results;  // greedy: of each query
  // Takes each subject's HSPs in place of the results, from any thread.
  std::function<int(QuorlSearchBlk*)> results_callback;
  FILE* output_file = nullptr;
  ValNode* greedy_masks = nullptr;  // a node that holds the query's masks; owned, its data isn't

  std::shared_ptr<QuorlThrInfo> thread_info;
  SearchCounters counters;
  QuorlErrorList error_list;
  std::vector<ErrorDescription> posts;  // held back, for when it is the query's turn
};

// A search block with contexts and word finders for a query of this length. The database is opened
// unless its reader is given; null when that fails. Without a database name the search has none.
struct SearchBlockRequest {
  const char* program = nullptr;
  int16_t word_size = 0;
  int32_t query_length = 0;
  const char* database = nullptr;
  const ReadDBFILE* reader = nullptr;
  bool multiple_hits = false;
  int32_t threshold = 0;  // of neighbouring words
  int32_t result_size = 0;
  int16_t first_context = 0, last_context = 0;
  int32_t window = 0;
};
std::unique_ptr<QuorlSearchBlk> QuorlSearchBlkNewExtra(const SearchBlockRequest& request);
// The block of another thread of the same search. To be made before the search goes on in any
// thread.
std::unique_ptr<QuorlSearchBlk> QuorlSearchBlkDuplicate(const QuorlSearchBlk& search);
// Those of several other threads.
std::vector<std::unique_ptr<QuorlSearchBlk>> blocks_of_helpers(const QuorlSearchBlk& search,
                                                               size_t threads);

// The frame of a query context: strands 1 and -1, frames 1, 2, 3, -1, -2, -3, or 0.
int16_t ContextToFrame(uint8_t program, int32_t context);

}  // namespace quorl
