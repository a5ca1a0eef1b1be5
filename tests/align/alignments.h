// Small alignments for tests.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>
#include <vector>

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

using OwnedAlign = Owned<SeqAlign, SeqAlignSetFree>;

// Records own plain arrays, so the values are copied out of the vector, and the record that gets
// the array has to free it.
template <class T>
T* array_of(const std::vector<T>& values) {
  T* array = new_array<T>(values.size());
  std::ranges::copy(values, array);
  return array;
}

inline SeqId* ids_of(std::initializer_list<const char*> names) {
  ListBuilder<SeqIdSetFree> ids;
  for (const char* name : names) ids.append(local_id_make(name));
  return ids.release();
}

// The segments are passed untyped and taken over; their record type must fit `kind`, as nothing
// checks it here.
inline SeqAlign* make_align(uint8_t kind, int16_t dim, void* segments) {
  return SAM_NewSeqAlign(ALIGN_PARTIAL, kind, segments, dim);
}

inline OwnedAlign list_of(const std::vector<SeqAlign*>& aligns) {
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (SeqAlign* align : aligns) chain.append(align);
  return OwnedAlign(chain.release());
}
// The children are taken over, in the order given. The set states two rows whatever they have.
inline OwnedAlign set_of(const std::vector<SeqAlign*>& children) {
  return OwnedAlign(make_align(SEGS_DISC, 2, list_of(children).release()));
}

// `starts` and `strands` segment after segment; no strands for an empty list.
inline SeqAlign* make_dense(std::initializer_list<const char*> names, std::vector<int32_t> starts,
                            std::vector<int32_t> lengths, std::vector<uint8_t> strands = {}) {
  // `starts` needs one value for each name in each segment: two names and three lengths take six.
  // A start of -1 is a gap.
  DenseSeg* dense = DenseSegNew();
  dense->dim = int16_t(names.size());
  dense->numseg = int32_t(lengths.size());
  dense->ids = ids_of(names);
  dense->starts = array_of(starts);
  dense->lens = array_of(lengths);
  dense->strands = strands.empty() ? nullptr : array_of(strands);
  return make_align(SEGS_DENSEG, dense->dim, dense);
}

// One standard segment for each list of locations, which are taken over.
inline SeqAlign* make_standard(std::vector<std::vector<SeqLoc*>> segments) {
  StdSeg* first = nullptr;
  // Points to the link that the next segment fills, which keeps the segments in order without a
  // special case for the first.
  StdSeg** end = &first;
  for (const auto& locations : segments) {
    StdSeg* segment = *end = StdSegNew();
    end = &segment->next;
    segment->dim = int16_t(locations.size());
    ListBuilder<SeqLocSetFree> chain;
    for (SeqLoc* location : locations) chain.append(location);
    segment->loc = chain.release();
  }
  // The number of rows is that of the first segment, so there must be at least one.
  return make_align(SEGS_STD, int16_t(segments[0].size()), first);
}

inline Score* make_score(const char* name, int32_t value, Score* next = nullptr) {
  Score* score = ScoreNew();
  score->id = ObjectIdNew();
  score->id->str = Qel_StringSave(name);
  score->choice = SCORE_INT;
  score->value.int_value = value;
  score->next = next;
  return score;
}

}  // namespace quorl
