// Marks functions that use the instructions of Instructions::kAvx512. For source files about them
// alone.
#pragma once

// The compiler takes the undefined operands of some intrinsics for a mistake.
#pragma GCC diagnostic push
#ifndef __clang__
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#endif
#pragma GCC diagnostic ignored "-Wuninitialized"
#include <immintrin.h>
#pragma GCC diagnostic pop

#define QUORL_AVX512_TARGET \
  target("avx512f,avx512bw,avx512cd,avx512vl,avx512vbmi,avx512vbmi2,bmi,bmi2,popcnt")
#define QUORL_AVX512 __attribute__((QUORL_AVX512_TARGET))
#define QUORL_AVX512_INLINE __attribute__((QUORL_AVX512_TARGET, always_inline)) inline
