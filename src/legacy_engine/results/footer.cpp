/*
 * Renders a finished search as text: the matrix and gap costs first, then counters, lengths,
 * thresholds and the cutoff score. One FooterLines object is handed from step to step, so the
 * order of the calls is the order of the printed lines. The search block is only read. Which lines
 * appear depends on whether the search had gaps, two passes, greedy parameters or more than one
 * context. Scores and drops are also given in bits, by the Karlin block chosen for them.
 */
#include "legacy_engine/results/footer.h"

#include <cmath>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/stats/parameters.h"
#include "legacy_engine/stats/score_block.h"
#include "search_api/footer_lines.h"

namespace quorl {

namespace {

constexpr double kLn2 = 0.6931471805599453;

// A difference of scores, and a score, in bits.
double drop_bits(double drop, const Quorl_KarlinBlk& block) { return drop * block.Lambda / kLn2; }
// A score needs logK, which cancels out in a difference of two scores. With Lambda 0.5 and logK -1
// a score of 40 gives (20 + 1) / 0.693 = 30.3 bits, a drop of 40 only 28.9.
double score_bits(double score, const Quorl_KarlinBlk& block) {
  return (score * block.Lambda - block.logK) / kLn2;
}

void add_counters(FooterLines& lines, const QuorlSearchBlk& search) {
  const SearchCounters& counters = search.counters;
  const QUORL_ParameterBlk& parameters = search.parameters;
  uint64_t letters = 0;
  int32_t sequences = 0;
  readdb_get_totals_ex(search.database.get(), &letters, &sequences, true);
  if (parameters.two_pass) {
    lines.add("Number of Hits to DB: 1st pass: %s, 2nd pass: %s",
              Qel_Int8tostr(counters.first_pass_hits, kCommasWhenLarge),
              Qel_Int8tostr(counters.second_pass_hits, kCommasWhenLarge));
    lines.add("Number of Sequences: 1st pass: %ld, 2nd pass: %ld", long(sequences),
              long(counters.second_pass_sequences));
    lines.add("Number of extensions: 1st pass: %ld, 2nd pass: %ld",
              long(counters.first_pass_extensions), long(counters.second_pass_extensions));
    lines.add("Number of successful extensions: 1st pass: %ld, 2nd pass: %ld",
              long(counters.first_pass_good_extensions),
              long(counters.second_pass_good_extensions));
  } else {
    // A search with a single pass has its numbers in the counters of the second pass.
    lines.add_number("Number of Hits to DB: ", counters.second_pass_hits);
    lines.add("Number of Sequences: %ld", long(sequences));
    lines.add("Number of extensions: %ld", long(counters.second_pass_extensions));
    lines.add("Number of successful extensions: %ld", long(counters.second_pass_good_extensions));
  }
  // One decimal would show a small e-value as 0.0, so those up to 0.1 are printed with an
  // exponent: 10 as "10.0", 0.001 as "1.0e-03".
  lines.add(parameters.reported_evalue() > 0.1 ? "Number of sequences better than %4.1f: %ld"
                                               : "Number of sequences better than %3.1e: %ld",
            parameters.reported_evalue(), long(counters.sequences_better));
  if (!parameters.gapped) return;
  lines.add("Number of HSP's better than %4.1f without gapping: %ld", parameters.cutoff_e,
            long(counters.prelim_gap_no_contest));
  lines.add("Number of HSP's successfully gapped in prelim test: %ld",
            long(counters.prelim_gap_passed));
  lines.add("Number of HSP's that attempted gapping in prelim test: %ld",
            long(counters.prelim_gap_attempts));
  lines.add("Number of HSP's gapped (non-prelim): %ld", long(counters.real_gap_number));
}

void add_lengths(FooterLines& lines, const QuorlSearchBlk& search, bool one_query) {
  const QUORL_SequenceBlk& query = *search.contexts[search.first_context].query;
  if (one_query) lines.add_number("length of query: ", query.length);
  lines.add_number("length of database: ", search.db_length);
  lines.add("effective HSP length: %ld", long(search.length_adjustment));
  if (one_query) lines.add_number("effective length of query: ", query.effective_length);
  lines.add_number("effective length of database: ", search.db_length_eff);
  if (one_query) {
    // The cast stands before the multiplication, so that the product is formed in floating point
    // and not in integers.
    lines.add("effective search space: %8.0f",
              double(search.db_length_eff) * query.effective_length);
  }
  lines.add("effective search space used: %8.0f", search.search_space);
  if (translates_query(search.program) || translates_subject(search.program)) {
    lines.add("frameshift window, decay const: %ld, %4.1f", long(search.parameters.gap_size),
              search.parameters.gap_decay_rate);
  }
}

void add_thresholds(FooterLines& lines, const QuorlSearchBlk& search) {
  const QUORL_ParameterBlk& parameters = search.parameters;
  const Quorl_KarlinBlk& ungapped = search.score_block->kbp[search.first_context];
  lines.add("T: %ld", long(parameters.threshold_second));
  lines.add("A: %ld", long(parameters.window_size));
  // The parameter holds this drop with the opposite sign: -16 is printed as 16.
  const int32_t ungapped_drop = -parameters.dropoff_second;
  lines.add("X1: %ld (%4.1f bits)", long(ungapped_drop), drop_bits(ungapped_drop, ungapped));
  // Only a gapped search other than kLegacyQuorln converts X2 with the gapped block and has an X3
  // line. All others use the ungapped block for X2.
  const bool proteins = parameters.gapped && search.program != kLegacyQuorln;
  const Quorl_KarlinBlk& gapped =
      proteins ? search.score_block->kbp_gap[search.first_context] : ungapped;
  lines.add("X2: %ld (%4.1f bits)", long(parameters.gap_x_dropoff),
            drop_bits(parameters.gap_x_dropoff, gapped));
  if (proteins) {
    lines.add("X3: %ld (%4.1f bits)", long(parameters.gap_x_dropoff_final),
              drop_bits(parameters.gap_x_dropoff_final, gapped));
  }
  lines.add("S1: %ld (%4.1f bits)", long(parameters.gap_trigger),
            score_bits(parameters.gap_trigger, ungapped));
}

void add_cutoff(FooterLines& lines, const QuorlSearchBlk& search) {
  const QUORL_ScoreBlk& block = *search.score_block;
  const int32_t first = search.first_context;
  const Quorl_KarlinBlk& karlin =
      search.parameters.gapped ? block.kbp_gap[first] : block.kbp[first];
  int32_t cutoff = 0;
  double evalue = search.parameters.reported_evalue();
  // The e-value goes in and the score that belongs to it comes back in `cutoff`, for the search
  // space of the first context's query and the database, both in effective lengths.
  QuorlCutoffs(&cutoff, &evalue, &karlin,
               double(search.db_length_eff) * search.contexts[first].query->effective_length, false,
               0);
  lines.add("S2: %ld (%4.1f bits)", long(cutoff), score_bits(cutoff, karlin));
}

}  // namespace

std::string FormatQuorlParameters(const QuorlSearchBlk& search) {
  FooterLines lines;
  // True for a single context only. With contexts 0 to 5, for example, the lines that hold for
  // just one of them are left out: the query's lengths, its search space and S2.
  const bool one_query = search.last_context <= search.first_context;
  lines.add("Matrix: %s", search.score_block->matrix_name.c_str());
  if (search.parameters.gapped) {
    lines.add("Gap Penalties: Existence: %ld, Extension: %ld", long(search.parameters.gap_open),
              long(search.parameters.gap_extend));
  }
  add_counters(lines, search);
  add_lengths(lines, search, one_query);
  if (!search.parameters.greedy_params) add_thresholds(lines, search);
  if (one_query) add_cutoff(lines, search);
  return lines.text();
}

}  // namespace quorl
