/*
 * Draws come from one shared generator under a lock, unless the thread has an OwnRandomNumbers:
 * then its thread-local pointer leads Qel_RandomNum to a private generator, without the lock.
 * Qel_RandomSeed changes the shared one alone, so a private sequence starts from the table
 * whatever the seed.
 */
#include "runtime/math/random.h"

#include <mutex>
#include <utility>

namespace quorl {

// An additive lagged Fibonacci generator. Unseeded, it starts from this table: stored databases
// depend on it.
struct RandomGenerator {
  uint32_t words[33] = {
      3577682002, 3754396547, 1327849622, 241450487,  2193840575, 3346615802, 3588882346,
      747419210,  789033780,  2908389045, 2531003614, 1875002761, 2776970822, 3876943586,
      229519583,  2963072785, 1582755719, 1263206530, 1867461646, 3317372904, 3616069477,
      1732870279, 2642065958, 638800340,  1092544490, 60007011,   744118325,  3239443672,
      636031788,  3502696710, 3267124013, 1812356248, 1849146709,
  };
  int front = 32;
  int back = 12;

  int32_t next() {
    // The sum wraps modulo 2^32 and stays in the table, so the order of draws matters.
    const uint32_t sum = words[front] += words[back];
    front = front == 0 ? 32 : front - 1;
    back = back == 0 ? 32 : back - 1;
    // Without its lowest bit the sum fits 31 bits and can't turn negative.
    return static_cast<int32_t>(sum >> 1);
  }

  void seed(uint32_t value) {
    words[0] = value;
    for (int i = 1; i < 33; ++i) words[i] = words[i - 1] * 1103515245 + 12345;
    front = 32;
    back = 12;
    // Ten rounds through the 33 words mix the seeded values before the first real draw.
    for (int i = 0; i < 330; ++i) next();
  }
};

namespace {

RandomGenerator generator;
std::mutex generator_lock;
thread_local RandomGenerator* own_generator = nullptr;

}  // namespace

void Qel_RandomSeed(uint32_t seed) {
  const std::lock_guard hold(generator_lock);
  generator.seed(seed);
}

int32_t Qel_RandomNum() {
  if (own_generator) return own_generator->next();
  const std::lock_guard hold(generator_lock);
  return generator.next();
}

// The former pointer is kept so that these objects can nest; the inner one must end first.
OwnRandomNumbers::OwnRandomNumbers()
    : generator_(std::make_unique<RandomGenerator>()),
      before_(std::exchange(own_generator, generator_.get())) {}
OwnRandomNumbers::~OwnRandomNumbers() { own_generator = before_; }

}  // namespace quorl
