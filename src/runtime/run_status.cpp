/*
 * Keeps one atomic flag for the process, which nothing here ever clears.
 */
#include "runtime/run_status.h"

#include <atomic>

namespace quorl {

namespace {

std::atomic<bool> is_incomplete = false;

}  // namespace

void mark_run_incomplete() { is_incomplete = true; }

bool is_run_incomplete() { return is_incomplete; }

}  // namespace quorl
