#include "runtime/thread_slots.h"

#include <atomic>
#include <utility>
#include <vector>

namespace quorl {

namespace {

struct SlotValue {
  void* value = nullptr;
  TlsCleanup cleanup = nullptr;
};

std::atomic<QelTls> slots_made = 0;

// The calling thread's values, by slot number less 1.
std::vector<SlotValue>& own_values() {
  static thread_local std::vector<SlotValue> values;
  return values;
}

void replace(QelTls slot, SlotValue next) {
  const SlotValue old = std::exchange(own_values()[slot - 1], next);
  if (old.cleanup) old.cleanup(slot, old.value);
}

QelTls slot_number(QelTls* slot) {
  std::atomic_ref<QelTls> shared(*slot);
  QelTls present = shared.load();
  if (present) return present;
  // When two threads come first together, the loser's number stays unused.
  const QelTls made = ++slots_made;
  return shared.compare_exchange_strong(present, made) ? made : present;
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
