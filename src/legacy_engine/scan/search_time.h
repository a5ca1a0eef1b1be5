// What the searches of this process have cost so far.
#pragma once

namespace quorl {

struct QuorlTimeKeeper {
  float user, system, total;  // processor seconds of all threads
};

// 1 without a record to fill.
int QuorlTimeFillStructure(QuorlTimeKeeper* times);

}  // namespace quorl
