// What a front end asks of the older engine: one record from which a search is set up. X-drops and
// triggers are in bits, costs and cutoffs in raw scores.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "legacy_engine/core/messages.h"
#include "objects/forward.h"
#include "runtime/record.h"

namespace quorl {

// Codes of `greedy_output_kind`.
enum : uint8_t {
  kGreedyTraceback = 0,  // alignments
  kGreedyEndpoints = 1,  // ends and scores, without a traceback
  kGreedySegments = 2,   // text of each alignment as it is found
};

struct QUORL_OptionsBlk {
  // Statistics of linked HSPs.
  double link_decay;
  double link_small_gap_weight;
  int32_t link_window;  // largest gap between linked HSPs

  // Word hits and ungapped extension.
  int32_t two_hit_window;  // 0: one hit is enough
  int32_t wizard_threshold;
  int32_t word_threshold;     // lowest score of a neighbouring word
  double expect_value;        // of the hits to find
  double ungapped_evalue;     // gives the second cutoff
  int32_t cutoff_s;           // a score in place of the e-value; 0 for none
  int32_t ungapped_cutoff_s;  // the same for the second cutoff
  bool two_passes;
  bool two_hit_only;
  int32_t max_subjects;  // whose results are kept
  double first_pass_bits;
  double ungapped_xdrop_first;
  double ungapped_xdrop;
  int16_t thread_count;

  char* matrix_name;    // owned
  bool linking_option;  // HSPs are linked by the second cutoff, over large gaps only
  bool use_sum_statistics;
  bool param_flag_c;       // HSPs are linked over large gaps only
  bool skip_reevaluation;  // HSPs aren't scored again over ambiguous residues
  int16_t word_length;
  int16_t mismatch_score;  // negative
  int16_t match_score;
  int32_t query_gencode;
  int32_t subject_gencode;

  int32_t filter_bits;  // gives the filter when there is no text
  char* filter_spec;    // owned

  // Gapped extension.
  bool gapped;
  int32_t gap_open_cost;
  int32_t gap_extend_cost;
  double gapped_xdrop;
  double final_xdrop;    // of the traceback
  int32_t decline_cost;  // of leaving a pair unaligned; 32767 for never
  double gap_trigger_bits;
  bool decline_enabled;

  int32_t query_from, query_to;  // where words are taken; 0 and -1 for the whole query
  int64_t db_length_override;    // 0: the database's
  int32_t db_count_override;
  double search_space_override;

  // Iterated profiles.
  double inclusion_evalue;
  int32_t max_rounds;
  int32_t pseudocount;  // 0: found by entropy

  char* program;          // owned
  int32_t param_value_d;  // kept for callers; no search reads it, nor compo_flag
  int32_t cull_keep;      // best hits kept for each stretch of the query
  int32_t cull_block;     // length of such a stretch; greedy: positions kept for each word
  bool cull;
  bool pattern_search;
  char* kx_file;             // owned
  ValNode* kx_numbers;       // a list of numbers
  bool param_flag_e;         // profiles take a subject's best alignment whatever its e-value
  int32_t oid_from, oid_to;  // 0 as end: the last
  void* wizard_buffer;
  uint8_t strands;               // 1 top, 2 bottom, 3 both
  int32_t max_hsps_per_subject;  // 0: no limit
  uint8_t composition_mode;      // 0 none, 1 statistics, 2 and 3 scores
  bool local_optimal;            // Smith-Waterman alignments
  bool unified_pvalues;
  char* wizard_string;
  bool keep_db_size;  // statistics of the whole database though a list restricts it
  bool compo_flag;

  // Greedy search.
  bool greedy;
  uint8_t greedy_output_kind;  // kGreedy...
  bool profile_db_search;      // the database is one of profiles, see front/profile_databases.h
  SeqLoc* lowercase_mask;
  bool sort_restriction;
  bool qgreedy_flag_b;       // looks only for near relatives
  double user_expect_value;  // of the hits to report, where it is stricter; 0 for none
  bool all_subject_ids;
  bool greedy_full_ids;
  bool frame_shift_alignment;
  int32_t frame_shift_cost;
  bool restriction_has_oids;
  bool from_checkpoint;
  bool checkpoint_flag_b;
  char* checkpoint_file;
  int32_t max_intron;  // 0 the usual one, negative none
  float min_identity;  // percent
  FILE* greedy_output;
  double matrix_scale;
  int32_t max_aligned_subjects;  // 0: no limit
  bool template_every_base;
  int16_t template_length;  // 16, 18 or 21; 0 for contiguous words
  bool greedy_dp_extension;
  int32_t template_type;  // 0 coding, 1 maximal, 2 both
  int32_t query_count;    // queries searched as one
  bool skip_restriction;
};

QUORL_OptionsBlk* QUORLOptionNew(const char* program, bool gapped);
QUORL_OptionsBlk* QUORLOptionNewEx(const char* program, bool gapped, bool greedy);
// For another search at the same time: searches fill in what the options leave to them. Lists and
// masks are shared.
QUORL_OptionsBlk* QUORLOptionCopy(const QUORL_OptionsBlk& options);
QUORL_OptionsBlk* QUORLOptionDelete(QUORL_OptionsBlk* options);  // null
using OwnedOptions = Owned<QUORL_OptionsBlk, QUORLOptionDelete>;

// Limits the reported hits by e-value. What is found before the last stage, which may yet raise its
// score, gets a looser limit.
void set_reported_evalue(QUORL_OptionsBlk* options, double evalue);
// The limit of the hits to report.
double reported_evalue(const QUORL_OptionsBlk& options);

// The text of a filter that is given by its bits; "" for none.
std::string QuorlConstructFilterString(int32_t filter_bits);

// The gap costs that suit a matrix, with window and threshold. Costs that aren't 0 replace the
// table's. -1 for an unknown matrix.
int16_t QUORLOptionSetGapParams(QUORL_OptionsBlk* options, const char* matrix, int32_t open,
                                int32_t extend);
// 0 when a search can be made with these options; else a message says what is wrong.
int16_t QUORLOptionValidateEx(const QUORL_OptionsBlk* options, const char* program,
                              QuorlErrorList* errors);
// The same, with the message printed. Options that can't be used are freed: null.
QUORL_OptionsBlk* QUORLOptionValidate(QUORL_OptionsBlk* options, const char* program);

}  // namespace quorl
