// The first stage of searches against a profile database. The profiles are the text that is
// indexed, and each query is scanned as a subject.
#pragma once

#include <cstdint>
#include <span>

#include "search_core/run/subject_search.h"

namespace quorl {

struct QuorlHSPStream;

struct ProfileSearch : SearchThread {
  QuorlHSPStream* hsp_stream;
};

// Writes the HSPs of all queries to the streams. Several searches with the same database and
// options are done together, which reads the profiles only once. The first one has the interrupt. 0
// or a failure status.
int16_t search_profiles(std::span<const ProfileSearch> searches, int32_t thread_count);

}  // namespace quorl
