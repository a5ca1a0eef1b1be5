// The preliminary search of one subject: its frames, its chunks, and the two stages that turn word
// hits into HSPs.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "search_core/engine/messages.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/gapped_extension.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/run/query_linking.h"

namespace quorl {

struct QuorlExtensionOptions;

// What one search thread keeps from subject to subject.
struct QuorlCoreAuxStruct {
  QuorlExtendWord* word_state = nullptr;    // owned
  WordFinderRoutine word_finder = nullptr;  // null when every subject goes to the gapped stage
  QuorlGetGappedScoreFunction gapped_score = nullptr;
  QuorlInitHitList* init_hits = nullptr;           // owned
  bool has_hits = false;                           // the caller puts each subject's hits into it
  std::span<const QuorlInitHitList> context_hits;  // or here, those of all contexts; else empty
  std::vector<QuorlWordHit> offset_pairs;
  WorkBuffer chunk_letters;
  FrameTranslator translator;
  std::shared_ptr<const FrameTranslator> shared_frames;  // of a long subject
  Quorl_HSPList* spare_list = nullptr;               // owned: an empty list for the next subject
  const QuorlQueryInfo* profile_contexts = nullptr;  // of a profile database
  std::optional<QueryLinking> linking;               // not for profiles
  int32_t thread_count = 1;                          // that may share a long subject

  QuorlCoreAuxStruct() = default;
  QuorlCoreAuxStruct(const QuorlCoreAuxStruct&) = delete;
  QuorlCoreAuxStruct& operator=(const QuorlCoreAuxStruct&) = delete;
  ~QuorlCoreAuxStruct();
};

// Chooses the functions for the kind of word table and makes the workspaces. `query_length` is that
// of all queries together, or of the profile database.
void s_QuorlSetUpAuxStructures(const LookupTableWrap* lookup_wrap,
                               const QuorlInitialWordParameters* word_params,
                               const QuorlExtensionOptions* ext_options, int32_t query_length,
                               QuorlCoreAuxStruct* aux);

// What one thread searches subjects with.
struct SearchThread : SearchStage {
  const LookupTableWrap* lookup_wrap;
  QUORL_GapAlignStruct* gap_align;
  const QuorlInitialWordParameters* word_params;
  Quorl_Diagnostics* diagnostics;  // may be null
  QuorlInterrupt interrupt;
  SQuorlProgress* progress;
  double counted_evalue;  // the user's limit: the diagnostics count what passes it

  bool wants_to_stop() const { return interrupt && interrupt(progress); }
};

// All HSPs of one subject that pass the expect value, or null in *hsp_list_out.
int16_t s_QuorlSearchEngineCore(const SearchThread& thread, QuorlSequenceBlk* subject,
                                QuorlCoreAuxStruct* aux, Quorl_HSPList** hsp_list_out);

}  // namespace quorl
