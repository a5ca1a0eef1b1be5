// The older engine's numbers for the kinds of search.
#pragma once

#include <cstdint>

#include "search_api/program_names.h"

namespace quorl {

enum : uint8_t {
  kLegacyQuorln = 1,
  kLegacyQuorlp = 2,
  kLegacyQuorlx = 3,
  kLegacyTquorln = 4,
  kLegacyTquorlx = 5,
  kLegacyPsitquorln = 6,
};

// Subjects are nucleotides that are searched in six translated frames.
constexpr bool translates_subject(uint8_t program) { return program >= kLegacyTquorln; }
// Queries are.
constexpr bool translates_query(uint8_t program) {
  return program == kLegacyQuorlx || program == kLegacyTquorlx;
}

}  // namespace quorl
