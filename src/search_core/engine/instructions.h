// Which of the processor's instructions the fastest routines of the engine use. Each of them has a
// plain twin with the same results.
#pragma once

#include <cstdint>

// Marks the AVX-512 form of a function that has one source for all processors. Compilers use the
// widest registers only where they are asked to.
#ifdef __clang__
#define QUORL_WIDEST_AVX512 \
  __attribute__((target("avx512f,avx512bw,avx512vl"), min_vector_width(512)))
#else
#define QUORL_WIDEST_AVX512 \
  __attribute__((target("avx512f,avx512bw,avx512vl,prefer-vector-width=512")))
#endif

namespace quorl {

enum class Instructions : int32_t {
  kPlain,
  kAvx2,
  kAvx512,  // with permutes and compression of bytes, and the search for equal numbers
};

inline Instructions best_instructions() {
#ifdef __x86_64__
  if (__builtin_cpu_supports("avx512vbmi2") && __builtin_cpu_supports("avx512vbmi") &&
      __builtin_cpu_supports("avx512vl") && __builtin_cpu_supports("avx512cd")) {
    return Instructions::kAvx512;
  }
  if (__builtin_cpu_supports("avx2")) return Instructions::kAvx2;
#endif
  return Instructions::kPlain;
}

// Tests lower it, so that they run every form that the processor has.
inline Instructions usable_instructions = best_instructions();

// The best of a routine's forms that may be used.
template <class Form>
Form* best_form(Form* plain, Form* avx2, Form* avx512) {
  if (usable_instructions >= Instructions::kAvx512) return avx512;
  return usable_instructions >= Instructions::kAvx2 ? avx2 : plain;
}

}  // namespace quorl
