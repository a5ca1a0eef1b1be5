/*
 * Posts the warning about NUL bytes, once for the whole process.
 */
#include "seqaccess/fasta/fasta_lines.h"

#include <atomic>

#include "runtime/errors/error_post.h"

namespace quorl {

void warn_of_nul_bytes() {
  static std::atomic<bool> warned = false;
  // The exchange is atomic: of several threads, only one sees false and goes on.
  if (warned.exchange(true)) return;
  post_error("tofasta", SEV_WARNING, 0, 0,
             "There are NUL bytes among the sequences: their lines are read only up to there");
}

}  // namespace quorl
