/*
 * Gives the release as string literals, which callers must not free.
 */
#include "runtime/version.h"

namespace quorl {

const char* QuorlGetVersionNumber() { return "2.2.22"; }
const char* QuorlGetReleaseDate() { return "Sep-27-2009"; }

}  // namespace quorl
