// For functions that use AVX2 instructions. Call them only where usable_instructions has them.
#pragma once

#ifdef __x86_64__
#include <immintrin.h>

#define QUORL_AVX2 __attribute__((target("avx2,popcnt")))
#define QUORL_AVX2_INLINE __attribute__((target("avx2,popcnt"), always_inline)) inline
#endif
