/*
 * Fills the caller's parameter records with fixed defaults; a null pointer is left alone and
 * answered with false.
 */
#include "legacy_engine/alignment_helpers/similarity_parameters.h"

namespace quorl {

bool DefaultSimPam(SimPam* parameters) {
  if (!parameters) return false;
  // get_sim_num gives tenths, so 0.1 becomes 1 and -1 becomes -10; the first and last values are
  // stored unscaled.
  parameters->values = {0,
                        get_sim_num(0.1),
                        get_sim_num(3),
                        get_sim_num(0.2),
                        get_sim_num(-1),
                        get_sim_num(3),
                        get_sim_num(0.5),
                        8};
  return true;
}

bool DefaultPSimPam(PSimPam* parameters) {
  if (!parameters) return false;
  *parameters = {.scores = {1, -1, -1, 6, 0.2}, .modes = {0, 1}};
  return true;
}

}  // namespace quorl
