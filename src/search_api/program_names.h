// The search types that programs accept by name.
#pragma once

#include <cstdint>

namespace quorl {

// 1 quorln, 2 quorlp, 3 quorlx, 4 tquorln, 5 tquorlx, 6 psitquorln; 0 for any other name.
uint8_t QuorlGetProgramNumber(const char* name);
const char* QuorlGetProgramName(uint8_t number);  // null for another number
// The same, with the molecules that are compared. Posts an error for an unknown name.
uint8_t QuorlGetTypes(const char* name, bool* query_is_nucleotide, bool* database_is_nucleotide);

}  // namespace quorl
