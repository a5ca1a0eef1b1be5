/*
 * Exits with 0 if the runtime reports threads, otherwise with 1.
 */
#include "runtime/threads/threads.h"

int main() { return quorl::QelThreadsAvailable() ? 0 : 1; }
