// Tables that are built in as ASN.1 text, and that a user may replace by a file of the configured
// data directory.
#pragma once

#include <string_view>

#include "runtime/errors/error_post.h"
#include "runtime/types.h"

namespace quorl {

struct BuiltinValues {
  std::string_view text;
  const char* variable;  // of the environment: when it is set, the file is looked for
  const char* file;      // binary ASN.1
  const char* loader;    // for messages
  Severity severity;     // of a failure
};

// `read` reads the table from a stream; it gives false when there is none afterwards. A file that
// is there but can't be read is not replaced by the text.
bool load_values(const BuiltinValues& values, bool (*read)(AsnIo* in));

}  // namespace quorl
