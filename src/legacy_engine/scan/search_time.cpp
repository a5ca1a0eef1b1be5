/*
 * Splits the processor time used so far into user and system shares and adds them up in the
 * caller's record.
 */
#include "legacy_engine/scan/search_time.h"

#include "runtime/clock.h"
#include "runtime/record.h"

namespace quorl {

int QuorlTimeFillStructure(QuorlTimeKeeper* times) {
  if (!times) return 1;
  const Owned<QelCPUTime, Qel_CPUTimeFree> now(Qel_CPUTimeMeasure());
  times->user = float(Qel_CPUTimeGetUser(now.get()));
  times->system = float(Qel_CPUTimeGetSys(now.get()));
  times->total = times->user + times->system;
  return 0;
}

}  // namespace quorl
