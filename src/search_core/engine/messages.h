// How the core engine reports without printing: messages for the caller, counters of every stage
// and the stage that a search is in.
#pragma once

#include <cstdint>

#include "runtime/connect/mt_lock.h"

namespace quorl {

struct QuorlUngappedStats {
  int64_t lookup_hits;         // word hits found
  int32_t subjects_with_hits;  // subjects with at least one of them
  int64_t extensions;          // ungapped extensions tried
  int32_t good_extensions;     // those that reached the cutoff
  int32_t subjects_passed;     // subjects with at least one good extension
};

struct QuorlGappedStats {
  int32_t subjects_to_gapped;
  int32_t gapped_extensions;
  int32_t good_hsps;           // HSPs kept after their e-values
  int32_t subjects_with_hsps;  // subjects with at least one of them
};

// The cutoffs that a search used, as raw scores without the scale factor.
struct QuorlReturnCutoffs {
  int32_t ungapped_xdrop;
  int32_t gapped_xdrop;
  int32_t gapped_xdrop_final;
  int32_t ungapped_cutoff;
  int32_t gapped_cutoff;
};

struct Quorl_Diagnostics {
  QuorlUngappedStats* ungapped_stats;  // owned, like all members
  QuorlGappedStats* gapped_stats;
  QuorlReturnCutoffs* cutoffs;
  MT_LOCK lock;  // null when one thread alone counts
};

Quorl_Diagnostics* Quorl_DiagnosticsInit();
Quorl_Diagnostics* Quorl_DiagnosticsInitMT(MT_LOCK lock);  // takes the lock over
Quorl_Diagnostics* Quorl_DiagnosticsFree(Quorl_Diagnostics* diagnostics);
// Counts one subject, or one chunk of it. Without hits nothing changes.
void Quorl_UngappedStatsUpdate(QuorlUngappedStats* stats, int64_t total_hits, int64_t extended,
                               int32_t saved);
// Adds a thread's counters to the shared ones, under their lock.
void Quorl_DiagnosticsUpdate(Quorl_Diagnostics* global, const Quorl_Diagnostics* local);

enum : int32_t {
  kMessageInfo = 1,
  kMessageWarning = 2,
  kMessageError = 3,
  kMessageFatal = 4,
};

struct SMessageOrigin {
  char* filename;  // owned
  int32_t lineno;
};

// A list of messages in the order in which they were written.
struct Quorl_Message {
  Quorl_Message* next;
  int32_t severity;        // kMessage...
  char* message;           // owned
  SMessageOrigin* origin;  // owned, or null
  int32_t context;         // the query context that it is about, or -1
};

int16_t Quorl_MessageWrite(Quorl_Message** list, int32_t severity, int32_t context,
                           const char* text);
Quorl_Message* Quorl_MessageFree(Quorl_Message* list);
int16_t Quorl_MessagePost(const Quorl_Message* message);  // to the standard error stream
SMessageOrigin* SMessageOriginNew(const char* filename, uint32_t lineno);
SMessageOrigin* SMessageOriginFree(SMessageOrigin* origin);

// The message of a status code; 0 adds none.
void Quorl_Perror(Quorl_Message** list, int16_t code, int32_t context);
void Quorl_PerrorEx(Quorl_Message** list, int16_t code, const char* filename, int32_t lineno,
                    int32_t context);

enum : int32_t { kStageNone = 0, kStagePreliminary = 1, kStageTraceback = 2 };

// Handed to the interrupt callback.
struct SQuorlProgress {
  int32_t stage;    // kStage...
  void* user_data;  // the caller's
};

// Called after every subject; true stops the search with status 103.
using QuorlInterrupt = bool (*)(SQuorlProgress*);

SQuorlProgress* SQuorlProgressNew(void* user_data);
SQuorlProgress* SQuorlProgressFree(SQuorlProgress* progress);
SQuorlProgress* SQuorlProgressReset(SQuorlProgress* progress);

}  // namespace quorl
