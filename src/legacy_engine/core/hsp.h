// High-scoring segment pairs of the older engine: the working form while a subject is searched, and
// the compact form in which results wait for their alignments.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "legacy_engine/core/edit_script.h"
#include "objects/alignment.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "search_core/hsp/aligned_area.h"

namespace quorl {

struct Quorl_KarlinBlk;
struct QuorlSearchBlk;

// One side of a pair, in the coordinates of the context or frame that was searched.
struct QUORL_Seg {
  int16_t frame = 0;   // 0 protein, 1 or -1 nucleotide strand, 1..3 or -1..-3 translated frame
  int32_t offset = 0;  // first letter, 0-based
  int32_t length = 0;
  int32_t end = 0;           // one past the last letter
  int32_t gapped_start = 0;  // where gapped extension starts

  void set_extent(int32_t first, int32_t behind) {
    offset = first;
    end = behind;
    length = behind - first;
  }
};

struct QUORL_HSP {
  int32_t score = 0;  // raw
  int32_t num_ident = 0;
  QUORL_Seg query, subject;
  int16_t context = 0;          // of the query
  int16_t ordering_method = 0;  // how its set was linked: 0 small gaps, 1 large, 3 uneven ones
  bool start_of_chain = false;  // the first HSP of a linked set
  int32_t num = 0;              // HSPs in the set
  double evalue = 0;            // of the set, once linked
  // Scores fitted to the compositions of the pair: 0 not, 1 rescaled, 2 computed anew.
  int32_t composition_method = 0;
  std::unique_ptr<GapXEditBlock> gap_info;  // null without a gapped alignment
};

inline AlignedArea area_of(const QUORL_HSP& hsp) {
  return {hsp.query.offset, hsp.query.end, hsp.subject.offset, hsp.subject.end};
}

// HSP records to use again: a subject's records are those of the subject before it.
class HspPool {
 public:
  QUORL_HSP* take();                   // a cleared record
  void QUORL_HSPFree(QUORL_HSP* hsp);  // accepts null

 private:
  std::deque<QUORL_HSP> records_;
  std::vector<QUORL_HSP*> free_;
};

// An exact match of the greedy search.
struct QgreedyExactMatch {
  int32_t q_off, s_off;  // of its last letter
};

// The HSPs of one subject.
struct QUORL_HitList {
  explicit QUORL_HitList(HspPool* hsp_pool) : pool(hsp_pool) {}
  ~QUORL_HitList();
  QUORL_HitList(const QUORL_HitList&) = delete;
  QUORL_HitList& operator=(const QUORL_HitList&) = delete;

  HspPool* pool;
  std::vector<QUORL_HSP*> hsp_array;  // owned, from the pool; null where one was dropped
  static constexpr int32_t kFirstHspMax = 100;
  int32_t hsp_max = kFirstHspMax;  // HSPs that fit before the list grows or becomes full
  bool further_process = false;    // an HSP passed the preliminary gapped test
  bool do_not_reallocate = false;  // full: HSPs are kept sorted, and the worst gives way
  bool is_counted = false;         // among the subjects with hits
  std::vector<QgreedyExactMatch> exact_matches;  // greedy searches only

  int32_t hspcnt() const { return static_cast<int32_t>(hsp_array.size()); }
  void drop(QUORL_HSP*& slot);  // gives the HSP back and leaves null
};
// Removes the null slots.
void HspArrayPurge(std::vector<QUORL_HSP*>* hsps);
void drop_all(const std::set<const QUORL_HSP*>& unwanted, QUORL_HitList* list);
// Several words can lead to the same HSP, of which one is enough.
void drop_repeated(QUORL_HitList* list);
// Empties the list and clears its marks.
void QuorlHitListPurge(QUORL_HitList* list);

// Ascending order: -1, 0 or 1.
inline int Int4Compare(int32_t a, int32_t b) { return (a > b) - (a < b); }

// The order of HSPs: score, then subject offset, subject end, query offset, query end. Below 0 when
// `a` comes first; absent HSPs come last.
int score_compare_hsps(const QUORL_HSP* a, const QUORL_HSP* b);
// Sorts as score_compare_hsps says. Equal HSPs take the order that the system's heap sort gives.
void sort_by_score(std::vector<QUORL_HSP*>* hsps);
// Sorts HSPs of several nucleotide queries, each query's as if there were no others.
void sort_each_query(std::vector<QUORL_HSP*>* hsps,
                     int (*compare)(const QUORL_HSP*, const QUORL_HSP*));

// An HSP of a result.
struct QUORLResultHsp {
  int16_t ordering_method = 0;
  int32_t number = 0;  // HSPs in its set
  int32_t score = 0;
  double e_value = 0;
  double bit_score = 0;
  int32_t num_ident = 0;
  int16_t context = 0;
  int16_t query_frame = 0, subject_frame = 0;
  int32_t query_offset = 0, query_length = 0;
  int32_t subject_offset = 0, subject_length = 0;
  int32_t hspset_cnt = 0;  // number of its linked set in the subject, from 0
  int32_t query_gapped_start = 0, subject_gapped_start = 0;
  std::unique_ptr<GapXEditBlock> gap_info;
};

// The order of the HSPs of a result, which is that of score_compare_hsps.
int QUORLResultHspScoreCmp(const QUORLResultHsp& a, const QUORLResultHsp& b);

// A subject that doesn't come from a database.
struct QUORLSubjectInfo {
  Owned<SeqId, SeqIdFree> sip;
  std::string defline;
  int32_t start = 0;   // of the searched stretch on its sequence
  int32_t length = 0;  // of the stretch
};

// The results of one subject.
struct QUORLResultHitlist {
  QUORLResultHitlist();
  ~QUORLResultHitlist();

  std::vector<QUORLResultHsp> hsp_array;
  double best_evalue = 0;
  int32_t high_score = 0;
  int32_t subject_id = 0;  // ordinal id
  std::unique_ptr<QUORLSubjectInfo> subject_info;
  SeqAlign* seqalign = nullptr;  // made after the search, owned
  int32_t num_references = 0;    // culling: places that its HSPs have among the best
};

// Both copy the fields that both forms have. The first moves the edit block and computes the bit
// score; the second leaves the edit block.
void CopyHSPToResultHsp(const Quorl_KarlinBlk& karlin, QUORL_HSP* hsp, QUORLResultHsp* result);
void CopyResultHspToHSP(const QUORLResultHsp& result, QUORL_HSP* hsp);

// Turns the query side of an out-of-frame HSP from translated positions into those of the bases.
void OOF_TranslateHspToDNAP(QUORL_HSP* hsp);

// Save an HSP of the current subject. A list that may not grow any further keeps the best ones.
// `length` holds for both sides. Null when it was dropped.
QUORL_HSP* QuorlSaveCurrentHsp(QuorlSearchBlk* search, int32_t score, int32_t query_offset,
                               int32_t subject_offset, int32_t length, int16_t context);
void QuorlNtSaveCurrentHsp(QuorlSearchBlk* search, int32_t score, int32_t query_offset,
                           int32_t subject_offset, int32_t length, int16_t context,
                           int32_t query_gapped_start, int32_t subject_gapped_start);
void QuorlNtSaveCurrentHspGapped(QuorlSearchBlk* search, int32_t score, int32_t query_offset,
                                 int32_t subject_offset, int32_t query_length,
                                 int32_t subject_length, int32_t query_gapped_start,
                                 int32_t subject_gapped_start, int16_t context,
                                 std::unique_ptr<GapXEditBlock> gap_info);
// The same for one that begins where its extension did.
inline void QuorlSaveCurrentHspGapped(QuorlSearchBlk* search, int32_t score, int32_t query_offset,
                                      int32_t subject_offset, int32_t query_length,
                                      int32_t subject_length, int16_t context,
                                      std::unique_ptr<GapXEditBlock> gap_info) {
  QuorlNtSaveCurrentHspGapped(search, score, query_offset, subject_offset, query_length,
                              subject_length, query_offset, subject_offset, context,
                              std::move(gap_info));
}

}  // namespace quorl
