/*
 * Makes texts from a base and a running number and tries each against the loaded sequences until
 * one is free. A caller's own numbers go up to 31999; beyond that, or on request, a process-wide
 * number guarded by a mutex takes over. UniqueLocalId has a number and a mutex of its own and
 * makes no such check.
 */
#include "seqaccess/ids/new_ids.h"

#include <string>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/text/text.h"
#include "runtime/threads/locks.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr int kLastNumber = 31999;  // above it the process-wide numbers begin

QelMutex protein_id_mutex;
int32_t next_protein_id = 0;
QelMutex local_id_mutex;
int32_t next_local_id = 0;

// No loaded sequence has this text as its local identifier or as its name.
bool is_free(const std::string& text) {
  // These records live on the stack and borrow the text just for the two lookups.
  ObjectId object{};
  object.str = const_cast<char*>(text.c_str());
  SeqId local{};
  local.choice = SEQID_LOCAL;
  local.data.pointer_value = &object;
  if (BioseqFindCore(&local)) return false;

  TextSeqId named{};
  named.name = object.str;
  SeqId accession{};
  accession.choice = SEQID_MARDECK;
  accession.data.pointer_value = &named;
  return !BioseqFindCore(&accession);
}

std::string base_text(const SeqLoc* location, const SeqId* id, const char* prefix) {
  // Without a given identifier, the first part of the location that has one supplies it.
  for (const SeqLoc* part = nullptr; !id && (part = SeqLocFindNext(location, part));) {
    id = SeqLocId(part);
  }
  if (id) {
    char text[30];
    char* end = SeqIdWrite(id, text, SEQID_TEXT_ACCESSION, sizeof text);
    // A closing '>' is dropped, so a text ending in X1> leads to a base ending in X1_.
    if (end > text && end[-1] == '>') --end;
    return std::string(text, end) + "_";
  }
  const size_t length = Qel_StringLen(prefix);
  return length >= 1 && length <= 31 ? prefix : "tmpseq_";
}

}  // namespace

SeqId* MakeNewProteinSeqIdExMT(const SeqLoc* location, const SeqId* id, const char* prefix,
                               int32_t* counter, bool use_global) {
  const std::string base = base_text(location, id, prefix);
  // Without a counter, or with one that is not above zero, the search starts at 1 in each call.
  const int start = counter && *counter > 0 ? *counter : 1;
  if (!use_global) {
    for (int number = start; number <= kLastNumber; ++number) {
      std::string candidate = base + std::to_string(number);
      if (!is_free(candidate)) continue;
      if (counter) *counter = number + 1;
      return local_id_make(candidate.c_str());
    }
  }
  std::string candidate;
  {
    // The mutex is held over the whole search, so two threads cannot take the same number.
    MutexGuard hold(protein_id_mutex);
    do {
      candidate = base + std::to_string(next_protein_id++);
    } while (!is_free(candidate));
  }
  // The value above the limit makes later calls skip the loop: a start of 31990 leaves 32001 here,
  // and a start of 32001 leaves 32002.
  if (counter) {
    *counter = use_global ? 1 : start > kLastNumber ? start + 1 : 32001;
  }
  return local_id_make(candidate.c_str());
}

SeqId* MakeNewProteinSeqIdEx(const SeqLoc* location, const SeqId* id, const char* prefix,
                             int32_t* counter) {
  return MakeNewProteinSeqIdExMT(location, id, prefix, counter, false);
}

SeqId* MakeNewProteinSeqId(const SeqLoc* location, const SeqId* id) {
  return MakeNewProteinSeqIdEx(location, id, nullptr, nullptr);
}

ObjectId* UniqueLocalId() {
  char text[32];
  {
    MutexGuard hold(local_id_mutex);
    snprintf(text, sizeof text, "lcl|unique%08d", next_local_id);
    // Wraps to 0, because going past INT32_MAX would be signed overflow.
    next_local_id = next_local_id == INT32_MAX ? 0 : next_local_id + 1;
  }
  return new_text_id(text);
}

}  // namespace quorl
