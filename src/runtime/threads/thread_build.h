// Whether a program has threads. The library says yes (threads_on.cpp), unless the program brings
// threads_off.cpp.
#pragma once

namespace quorl {

extern bool threads_available;  // never changes while a program runs

}  // namespace quorl
