/*
 * Keeps the values of all slots in one vector for each thread, indexed by a slot number that all
 * threads share. The first QelTlsSetValue on a handle gives it the next number, starting from 1,
 * so 0 can mean a slot that was never set. Values change through replace(), which calls the
 * cleanup function of the old value in the thread that owns it.
 */
#include "runtime/threads/thread_slots.h"

#include <atomic>
#include <mutex>
#include <utility>
#include <vector>

namespace quorl {

namespace {

struct SlotValue {
  void* value = nullptr;
  TlsCleanup cleanup = nullptr;
};

// The calling thread's values, by slot number less 1.
std::vector<SlotValue>& own_values() {
  static thread_local std::vector<SlotValue> values;
  return values;
}

void replace(QelTls slot, SlotValue next) {
  // The new value is in place before the cleanup runs, and no reference into the vector is held,
  // as the cleanup may set slots and make it grow.
  const SlotValue old = std::exchange(own_values()[slot - 1], next);
  if (old.cleanup) old.cleanup(slot, old.value);
}

QelTls slot_number(QelTls* slot) {
  std::atomic_ref<QelTls> shared(*slot);
  if (const QelTls present = shared.load(std::memory_order_acquire)) return present;
  static std::mutex creation;
  static QelTls slots_made = 0;
  std::lock_guard hold(creation);
  // Another thread may have numbered the slot while this one waited for the mutex.
  if (const QelTls present = shared.load(std::memory_order_relaxed)) return present;
  shared.store(++slots_made, std::memory_order_release);
  return slots_made;
}

}  // namespace

void tls_clear(QelTls, void*) {}

bool QelTlsSetValue(QelTls* slot, void* value, TlsCleanup cleanup) {
  if (!slot) return false;
  const QelTls number = slot_number(slot);
  auto& values = own_values();
  if (values.size() < number) values.resize(number);
  SlotValue& own = values[number - 1];
  if (cleanup == tls_clear) {
    replace(number, {});
  } else if (own.value == value) {
    // The same value stays in use, so its old cleanup must not run on it.
    own.cleanup = cleanup;
  } else {
    replace(number, {value, cleanup});
  }
  return true;
}

bool QelTlsGetValue(QelTls slot, void** value) {
  if (!value) return false;
  const auto& values = own_values();
  *value = slot && slot <= values.size() ? values[slot - 1].value : nullptr;
  return true;
}

void clear_thread_slots() {
  // A cleanup function may set other slots, so the size is read anew.
  while (!own_values().empty()) {
    replace(static_cast<QelTls>(own_values().size()), {});
    own_values().pop_back();
  }
}

}  // namespace quorl
