// The names of numbered kinds, as the feature table has them. The pages have words of their own for
// some. Each is null for a number that names nothing.
#pragma once

#include <cstdint>

namespace quorl {

const char* bond_name(int32_t bond);          // BOND_...
const char* site_name(int32_t site);          // SITE_...
const char* structure_name(int32_t number);   // of a protein: 1 "helix", 2, 3
const char* modifier_name(uint8_t subtype);   // ORGMOD_...
const char* subsource_name(uint8_t subtype);  // SUBSOURCE_...

}  // namespace quorl
