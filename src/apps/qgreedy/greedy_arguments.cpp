/*
 * Posts qgreedy's fatal messages as plain text, never as a format.
 */
#include "apps/qgreedy/greedy_arguments.h"

#include "runtime/errors/error_post.h"

namespace quorl {

int16_t stop(const std::string& message) {
  post_error("qgreedy", SEV_FATAL, 1, 0, "%s", message.c_str());
  return 1;
}

}  // namespace quorl
