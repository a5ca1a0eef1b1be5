// The release that all programs of the suite belong to.
#pragma once

namespace quorl {

const char* QuorlGetVersionNumber();
const char* QuorlGetReleaseDate();

}  // namespace quorl
