// The subject of some HSPs, fetched as far as their alignment needs it: a chromosome is much longer
// than what it has in common with a query.
#pragma once

#include <cstdint>
#include <vector>

#include "search_core/engine/program_kind.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"

namespace quorl {

struct QuorlExtensionOptions;
struct QuorlQueryInfo;
struct QuorlScoringOptions;
struct Quorl_HSPList;

// Holds one subject after another. Each thread has its own.
class HitSubject {
 public:
  // All of them are used as long as the object lives.
  HitSubject(QuorlProgramNumber program, const QuorlSeqSrc* source,
             const QuorlQueryInfo& query_info, const QuorlScoringOptions& score_options,
             const QuorlExtensionOptions& ext_options, const uint8_t* genetic_code);
  ~HitSubject() { QuorlSequenceBlkFree(fetched_.seq); }
  HitSubject(const HitSubject&) = delete;
  HitSubject& operator=(const HitSubject&) = delete;

  bool fetch(const Quorl_HSPList& hsps);  // false when there is none
  void release() { QuorlSeqSrcReleaseSequence(source_, &fetched_); }
  QuorlSequenceBlk* letters() const { return fetched_.seq; }

  // Calls align(&fence_hit), and again with more letters when an alignment ran into the end of
  // those that are there. False when these can't be fetched.
  template <class Align>
  bool align(const Quorl_HSPList& hsps, const Align& align) {
    bool fence_hit = false;
    align(&fence_hit);
    for (const bool whole : {false, true}) {
      if (!fence_hit) break;
      if (!fetch_more(hsps, whole)) return false;
      align(&fence_hit);
    }
    return true;
  }

 private:
  bool fetch(const Quorl_HSPList& hsps, int32_t growth);
  bool fetch_more(const Quorl_HSPList& hsps, bool whole);

  const QuorlProgramNumber program_;
  const QuorlSeqSrc* const source_;
  const QuorlQueryInfo& query_info_;
  const bool needs_all_;
  const uint8_t* const genetic_code_;
  QuorlSeqSrcGetSeqArg fetched_{};
  std::vector<SSeqRange> wanted_;  // by the fetch
};

}  // namespace quorl
