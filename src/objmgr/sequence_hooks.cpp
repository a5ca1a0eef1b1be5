#include "objmgr/sequence_hooks.h"

#include <atomic>

#include "runtime/record.h"

namespace quorl {

namespace {

std::atomic<PreCacheFunc> look_ahead;
std::atomic<SeqLenFunc> length_of;
std::atomic<AccnVerFunc> accession_of;
std::atomic<SeqIdSetFunc> ids_of;

}  // namespace

bool SeqMgrSetPreCache(PreCacheFunc function) {
  look_ahead = function;
  return true;
}
bool SeqMgrSetLenFunc(SeqLenFunc function) {
  length_of = function;
  return true;
}
bool SeqMgrSetAccnVerFunc(AccnVerFunc function) {
  accession_of = function;
  return true;
}
bool SeqMgrSetSeqIdSetFunc(SeqIdSetFunc function) {
  ids_of = function;
  return true;
}

int32_t LookupFarSeqIDs(SeqEntry* entry, uint32_t kinds) {
  const PreCacheFunc function = look_ahead;
  return function ? function(entry, kinds) : 0;
}

int32_t length_from_application(int32_t kx) {
  const SeqLenFunc function = length_of;
  return function ? function(kx) : 0;
}

std::string GetAccnVerFromServer(int32_t kx) {
  const AccnVerFunc function = accession_of;
  const Owned<char> text(function ? function(kx) : nullptr);
  return text ? text.get() : "";
}

SeqId* GetSeqIdSetForKX(int32_t kx) {
  const SeqIdSetFunc function = ids_of;
  return function ? function(kx) : nullptr;
}

}  // namespace quorl
