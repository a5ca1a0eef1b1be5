/*
 * Answers that the service is unavailable and knows no sequence.
 */
#include "net/remote_fetch.h"

namespace quorl {

bool VORNABioseqFetchEnable(const char*, bool) { return false; }
void VORNABioseqFetchDisable() {}
int32_t VORNAFindSeqId(const SeqId*) { return 0; }

}  // namespace quorl
