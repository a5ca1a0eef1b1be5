/*
 * Copies the greedy settings out of the common options and takes one more from the environment.
 */
#include "legacy_engine/greedy/parameters.h"

#include <cstdlib>

#include "legacy_engine/core/options.h"
#include "legacy_engine/greedy/lookup_table.h"

namespace quorl {

namespace {

// 0 when the variable is unset or doesn't start with a number, as strtol then returns 0.
int16_t two_hit_min_step() {
  const char* value = getenv("QG_TWO_HIT_MIN_STEP");
  return value ? static_cast<int16_t>(strtol(value, nullptr, 10)) : int16_t(0);
}

}  // namespace

QgreedyParameterBlk::QgreedyParameterBlk(const QUORL_OptionsBlk& options)
    : traceback_mode(options.greedy_output_kind),
      full_ids(options.greedy_full_ids),
      neighbour_mode(options.qgreedy_flag_b),
      identity_cutoff(options.min_identity),
      max_word_positions(options.cull_block),
      word_size(options.word_length),
      template_length(options.template_length),
      template_kind(options.template_type),
      every_base(options.template_every_base),
      dynamic_programming(options.greedy_dp_extension),
      two_hit_min_step(quorl::two_hit_min_step()) {}

// Defined here, where QgreedyLookupTable is a complete type, as unique_ptr needs to delete it.
QgreedyParameterBlk::~QgreedyParameterBlk() = default;

// Rescoring relies on this: when it is true, the edit script of each HSP is read.
bool QgreedyParameterBlk::makes_alignments() const {
  return traceback_mode == kGreedyTraceback && !dynamic_programming;
}

}  // namespace quorl
