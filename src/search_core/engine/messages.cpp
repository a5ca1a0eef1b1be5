/*
 * Makes, fills and frees the records through which the engine reports. Each message enters its
 * list through append_message, and status codes first get their severity and text from a table.
 * Counters gathered in a local diagnostics record are added to a global one, whose lock, if it has
 * one, is held meanwhile. The free functions accept null and return null, so a caller can clear
 * its pointer with the result.
 */
#include "search_core/engine/messages.h"

#include <cstdio>
#include <string>

#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"

namespace quorl {
namespace {

// The callers check that the list is not null. The text is copied, so it may be a temporary.
Quorl_Message* append_message(Quorl_Message** list, int32_t severity, int32_t context,
                              const char* text) {
  auto* message = core_new<Quorl_Message>();
  message->severity = severity;
  message->context = context;
  message->message = core_text(text);
  while (*list) list = &(*list)->next;
  return *list = message;
}

struct StatusText {
  int16_t code;
  int32_t severity;
  const char* text;
};

// A code without an entry here is still reported, as an unknown error with its number.
constexpr StatusText kStatusTexts[] = {
    {kStatusOutOfMemory, kMessageFatal, "Out of memory"},
    {kStatusInvalidArgument, kMessageFatal, "Invalid argument to function"},
    {kStatusNoIdealStatistics, kMessageError,
     "Failed to calculate ideal Karlin-Altschul parameters"},
    {kStatusCompositionNotSupported, kMessageError,
     "Composition based statistics or Smith-Waterman not supported for your program type"},
    {kStatusNoValidContext, kMessageFatal,
     "search cannot proceed due to errors in all contexts/frames of query sequences"},
    {kStatusInterrupted, kMessageInfo, "QUORL search interrupted at user's request"},
};

}  // namespace

// The lock stays null, so updates of this record take none.
Quorl_Diagnostics* Quorl_DiagnosticsInit() {
  auto* diagnostics = core_new<Quorl_Diagnostics>();
  diagnostics->ungapped_stats = core_new<QuorlUngappedStats>();
  diagnostics->gapped_stats = core_new<QuorlGappedStats>();
  diagnostics->cutoffs = core_new<QuorlReturnCutoffs>();
  return diagnostics;
}

Quorl_Diagnostics* Quorl_DiagnosticsInitMT(MT_LOCK lock) {
  Quorl_Diagnostics* diagnostics = Quorl_DiagnosticsInit();
  diagnostics->lock = lock;
  return diagnostics;
}

Quorl_Diagnostics* Quorl_DiagnosticsFree(Quorl_Diagnostics* diagnostics) {
  if (!diagnostics) return nullptr;
  __sfree(&diagnostics->ungapped_stats);
  __sfree(&diagnostics->gapped_stats);
  __sfree(&diagnostics->cutoffs);
  // The lock goes with the record, so no thread may still be updating it.
  if (diagnostics->lock) MT_LOCK_Delete(diagnostics->lock);
  __sfree(&diagnostics);
  return nullptr;
}

void Quorl_UngappedStatsUpdate(QuorlUngappedStats* stats, int64_t total_hits, int64_t extended,
                               int32_t saved) {
  // Without statistics to fill, the call is a no-op, so callers need not test for them.
  if (!stats || total_hits == 0) return;
  stats->lookup_hits += total_hits;
  ++stats->subjects_with_hits;
  stats->extensions += extended;
  stats->good_extensions += saved;
  // A subject with 40 hits, 5 extensions and none saved counts among those with hits but not here.
  if (saved > 0) ++stats->subjects_passed;
}

void Quorl_DiagnosticsUpdate(Quorl_Diagnostics* global, const Quorl_Diagnostics* local) {
  if (!local) return;
  // Only the global record is locked. The local one is read as it is, so its thread must have
  // finished counting.
  if (global->lock) MT_LOCK_DoInternal(global->lock, kLockWrite);
  // Each group is added only when both records have it.
  if (global->ungapped_stats && local->ungapped_stats) {
    QuorlUngappedStats& sum = *global->ungapped_stats;
    const QuorlUngappedStats& part = *local->ungapped_stats;
    sum.lookup_hits += part.lookup_hits;
    sum.subjects_with_hits += part.subjects_with_hits;
    sum.extensions += part.extensions;
    sum.good_extensions += part.good_extensions;
    sum.subjects_passed += part.subjects_passed;
  }
  if (global->gapped_stats && local->gapped_stats) {
    QuorlGappedStats& sum = *global->gapped_stats;
    const QuorlGappedStats& part = *local->gapped_stats;
    sum.subjects_to_gapped += part.subjects_to_gapped;
    sum.gapped_extensions += part.gapped_extensions;
    sum.good_hsps += part.good_hsps;
    sum.subjects_with_hsps += part.subjects_with_hsps;
  }
  // Cutoffs are settings, not counts, so they are copied rather than summed, and the last update
  // wins.
  if (global->cutoffs && local->cutoffs) *global->cutoffs = *local->cutoffs;
  if (global->lock) MT_LOCK_DoInternal(global->lock, kUnlock);
}

int16_t Quorl_MessageWrite(Quorl_Message** list, int32_t severity, int32_t context,
                           const char* text) {
  if (!list) return 1;
  append_message(list, severity, context, text);
  return 0;
}

Quorl_Message* Quorl_MessageFree(Quorl_Message* list) {
  while (list) {
    // Read before the node is freed, since __sfree also clears the list pointer.
    Quorl_Message* next = list->next;
    __sfree(&list->message);
    SMessageOriginFree(list->origin);
    __sfree(&list);
    list = next;
  }
  return nullptr;
}

int16_t Quorl_MessagePost(const Quorl_Message* message) {
  if (!message) return 1;
  // The format keeps percent signs in the text from being read as directives. Only this message is
  // printed, not those linked after it, and no line break is added.
  std::fprintf(stderr, "%s", message->message);
  return 0;
}

SMessageOrigin* SMessageOriginNew(const char* filename, uint32_t lineno) {
  // An empty name counts as no origin, the same as null.
  if (!filename || !*filename) return nullptr;
  auto* origin = core_new<SMessageOrigin>();
  origin->filename = core_text(filename);
  origin->lineno = static_cast<int32_t>(lineno);
  return origin;
}

SMessageOrigin* SMessageOriginFree(SMessageOrigin* origin) {
  if (origin) __sfree(&origin->filename);
  __sfree(&origin);
  return nullptr;
}

void Quorl_Perror(Quorl_Message** list, int16_t code, int32_t context) {
  // The null file name leaves the message without an origin.
  Quorl_PerrorEx(list, code, nullptr, -1, context);
}

void Quorl_PerrorEx(Quorl_Message** list, int16_t code, const char* filename, int32_t lineno,
                    int32_t context) {
  if (!list || code == 0) return;
  const StatusText* known = nullptr;
  for (const StatusText& entry : kStatusTexts) {
    if (entry.code == code) known = &entry;
  }
  // The composed text lives until the end of this statement, which is enough because
  // append_message copies it.
  Quorl_Message* message =
      known ? append_message(list, known->severity, context, known->text)
            : append_message(list, kMessageError, context,
                             ("Unknown error code " + std::to_string(code)).c_str());
  // Both parts are needed; otherwise the origin stays null from the allocation.
  if (filename && lineno > 0) message->origin = SMessageOriginNew(filename, lineno);
}

SQuorlProgress* SQuorlProgressNew(void* user_data) {
  auto* progress = core_new<SQuorlProgress>();
  // The stage remains kStageNone until a reset.
  progress->user_data = user_data;
  return progress;
}

SQuorlProgress* SQuorlProgressFree(SQuorlProgress* progress) {
  __sfree(&progress);
  return nullptr;
}

SQuorlProgress* SQuorlProgressReset(SQuorlProgress* progress) {
  // The caller's data is kept, so one record can serve several searches.
  if (progress) progress->stage = kStagePreliminary;
  return progress;
}

}  // namespace quorl
