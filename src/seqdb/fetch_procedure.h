// Databases as a source of the object manager: while one is enabled, BioseqLockById and the like
// also find its sequences. Each thread enables and searches databases of its own.
#pragma once

#include <cstdint>

namespace quorl {

// Counts one more user of the databases. Other names than before replace them. With `now` they are
// opened at once: false when that fails. Else they are opened when a sequence is first wanted.
bool ReadDBBioseqFetchEnable(const char* program, const char* names, bool is_nucleotide, bool now);
// One user less; the last one closes the databases. The number that is left.
int32_t ReadDBBioseqFetchDisable();
// The genetic code that fetched nucleotides are marked with; 0 and 1 mark nothing. 0, or 1 when
// nothing is enabled.
int ReadDBBioseqSetDbGeneticCode(int code);

}  // namespace quorl
