// Which build of the thread interface a program has. It links one of two files: threads_on.cpp or
// threads_off.cpp.
#pragma once

namespace quorl {

extern bool threads_available;  // never changes while a program runs

}  // namespace quorl
