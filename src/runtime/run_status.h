// Lets what lies deep in a run say that its answers are incomplete, though it can go on.
#pragma once

namespace quorl {

// The program's exit status will not be 0. Any thread may call it, after a message.
void mark_run_incomplete();
bool is_run_incomplete();

}  // namespace quorl
