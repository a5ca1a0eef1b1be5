/*
 * Keeps one Context for each thread, reached through a thread-local pointer and made by the first
 * call that needs to write to it. Looking up or removing a property makes none and gives null
 * instead. Since only the owning thread touches its context, no lock is needed. Release may come
 * from the end of a thread or by an explicit call, and a later use makes a new, empty context.
 */
#include "runtime/threads/thread_context.h"

#include <unistd.h>

#include <cstdlib>
#include <map>
#include <string>
#include <utility>

#include "runtime/errors/error_record.h"
#include "runtime/errors/messages.h"
#include "runtime/errors/progress_monitor.h"

namespace quorl {

namespace {

struct Context {
  std::map<std::string, void*, std::less<>> properties;
  int walks = 0;  // enumerations under way, during which no property comes or goes
  void* scratch = nullptr;
  size_t scratch_size = 0;

  ~Context() { std::free(scratch); }
};

thread_local Context* own_context = nullptr;

// Threads that were started elsewhere end without a call of ours. What the first one has stays to
// the end of the process.
struct ReleaseAtEnd {
  ~ReleaseAtEnd() {
    // On Linux only the first thread of a process has a thread id equal to the process id.
    if (gettid() != getpid()) Qel_ReleaseAppContext();
  }
};

Context& context() {
  // Passing here for the first time in a thread registers the destructor that releases the context
  // at its end.
  static thread_local const ReleaseAtEnd at_end;
  if (!own_context) own_context = new Context;
  return *own_context;
}

}  // namespace

void Qel_InitAppContext() { context(); }

void Qel_ReleaseAppContext() {
  release_error_record();
  Qel_SetMessageHook(nullptr);
  Qel_SetBeepHook(nullptr);
  Qel_SetMonitorHook(nullptr);
  // The pointer is null before the context goes, so a second release deletes nothing.
  delete std::exchange(own_context, nullptr);
}

void* Qel_SetAppProperty(const char* name, void* value) {
  if (!name || !*name) return nullptr;
  auto& [properties, walks, scratch, scratch_size] = context();
  if (auto found = properties.find(name); found != properties.end()) {
    return std::exchange(found->second, value);
  }
  if (walks == 0) properties.emplace(name, value);
  return nullptr;
}

void* Qel_GetAppProperty(const char* name) {
  if (!name || !own_context) return nullptr;
  auto found = own_context->properties.find(name);
  return found == own_context->properties.end() ? nullptr : found->second;
}

void* Qel_RemoveAppProperty(const char* name) {
  if (!name || !own_context || own_context->walks > 0) return nullptr;
  auto property = own_context->properties.extract(name);
  return property ? property.mapped() : nullptr;
}

int Qel_EnumAppProperties(bool (*callback)(const char* name, void* value)) {
  if (!callback) return 0;
  int calls = 0;
  // A count rather than a flag, because a callback may start an enumeration of its own: the outer
  // one stays protected when the inner one ends.
  ++context().walks;
  for (const auto& [name, value] : own_context->properties) {
    ++calls;
    if (!callback(name.c_str(), value)) break;
  }
  --own_context->walks;
  return calls;
}

void* Qel_GetScratchBuffer(size_t size) {
  Context& own = context();
  if (size > 0 && size <= own.scratch_size) return own.scratch;
  std::free(own.scratch);
  // Rounded up to a multiple of 16: a request for 20 bytes gets 32, and a later one for 30 finds
  // the same buffer.
  own.scratch_size = (size + 15) / 16 * 16;
  own.scratch = size ? std::malloc(own.scratch_size) : nullptr;
  // Otherwise the next request would take the failed buffer for one that is large enough.
  if (!own.scratch) own.scratch_size = 0;
  return own.scratch;
}

int32_t Qel_GetAppProcessID() { return getpid(); }

}  // namespace quorl
