// Thread-local slots: one value for each thread under one handle, with a function that cleans up
// when the value is replaced or the thread ends. New code that needs no such function uses
// thread_local.
#pragma once

#include <cstdint>

namespace quorl {

using QelTls = uint32_t;  // 0 until the first value is set
using TlsCleanup = void (*)(QelTls slot, void* value);

bool QelTlsSetValue(QelTls* slot, void* value, TlsCleanup cleanup);
bool QelTlsGetValue(QelTls slot, void** value);  // null when this thread has set none
// Takes the place of a cleanup function to clear the slot.
void tls_clear(QelTls slot, void* value);

// Clears every slot of the calling thread, the newest first.
void clear_thread_slots();

}  // namespace quorl
