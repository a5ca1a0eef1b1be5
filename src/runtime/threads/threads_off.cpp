/*
 * Turns threads off: with this flag false, QelThreadCreateEx starts none.
 */
#include "runtime/threads/thread_build.h"

bool quorl::threads_available = false;
