// The failure policy of the runtime's mathematics: a warning.
#pragma once

#include "runtime/errors/error_post.h"

namespace quorl::math {

struct Posting {
  static void report(const char* message, int subcode) {
    post_error("CoreLib", SEV_WARNING, 4, subcode, "%s", message);
  }
};

}  // namespace quorl::math
