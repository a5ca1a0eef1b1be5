/*
 * Sets the flag threads_available to true before main begins.
 */
#include "runtime/thread_build.h"

bool quorl::threads_available = true;
