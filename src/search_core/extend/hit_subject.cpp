/*
 * Fetches one subject at a time, limited to the stretches that its HSPs need, or without any such
 * list when out-of-frame scoring or full Smith-Waterman is in use. The public fetch() notes the
 * subject's number and asks for the usual growth; align() turns to fetch_more() when an alignment
 * hits the end of the letters. Both reuse the same request, so fetch_more() relies on the number
 * left by an earlier fetch().
 */
#include "search_core/extend/hit_subject.h"

#include "search_core/engine/options.h"
#include "search_core/extend/gapped_extension.h"
#include "search_core/extend/traceback.h"
#include "search_core/hsp/hsp_list.h"

namespace quorl {

HitSubject::HitSubject(QuorlProgramNumber program, const QuorlSeqSrc* source,
                       const QuorlQueryInfo& query_info, const QuorlScoringOptions& score_options,
                       const QuorlExtensionOptions& ext_options, const uint8_t* genetic_code)
    : program_(program),
      source_(source),
      query_info_(query_info),
      needs_all_(score_options.out_of_frame ||
                 ext_options.traceback_method == kExtendSmithWatermanFull),
      genetic_code_(genetic_code) {
  fetched_.encoding = Quorl_TracebackGetEncoding(program);
  fetched_.traceback_fetch = true;
}

bool HitSubject::fetch(const Quorl_HSPList& hsps) {
  fetched_.oid = hsps.oid;
  return fetch(hsps, kUsualGrowth);
}

// As far as alignments that grow so much need it.
bool HitSubject::fetch(const Quorl_HSPList& hsps, int32_t growth) {
  wanted_.clear();
  if (!needs_all_) {
    const int32_t length = QuorlSeqSrcGetSeqLen(source_, &fetched_.oid);
    wanted_ = bases_to_align(program_, hsps, query_info_, length, growth);
  }
  // The request only points into wanted_, which is therefore a member; with needs_all_ the list is
  // empty and its count 0.
  fetched_.wanted = wanted_.data();
  fetched_.wanted_count = static_cast<uint32_t>(wanted_.size());
  QuorlSequenceBlkClean(fetched_.seq);
  if (QuorlSeqSrcGetSequence(source_, &fetched_) < 0) return false;
  if (Quorl_SubjectIsTranslated(program_) && !fetched_.seq->genetic_code) {
    fetched_.seq->genetic_code = genetic_code_;
  }
  return true;
}

bool HitSubject::fetch_more(const Quorl_HSPList& hsps, bool whole) {
  // A nucleotide alignment hardly ever grows out of the longer stretches; a translated one may.
  fetched_.whole_sequence = whole || Quorl_SubjectIsTranslated(program_);
  // The letters held so far go back before the same request is filled again.
  release();
  const bool is_there = fetch(hsps, INT32_MAX);
  fetched_.whole_sequence = false;
  return is_there;
}

}  // namespace quorl
