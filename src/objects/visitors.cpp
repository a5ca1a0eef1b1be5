#include "objects/visitors.h"

namespace quorl {

namespace {

template <class Item>
auto counting(int32_t& count, void* data, void (*visit)(Item*, void*)) {
  return [&count, data, visit](Item& item) {
    if (visit) visit(&item, data);
    ++count;
  };
}

constexpr auto ignore = [](auto&) {};

}  // namespace

int32_t VisitBioseqsInSep(SeqEntry* entry, void* data, void (*visit)(Bioseq*, void*)) {
  int32_t count = 0;
  walk_entry(entry, ignore, counting(count, data, visit));
  return count;
}

int32_t VisitSetsInSep(SeqEntry* entry, void* data, void (*visit)(BioseqSet*, void*)) {
  int32_t count = 0;
  walk_entry(entry, counting(count, data, visit), ignore);
  return count;
}

int32_t VisitFeaturesInSep(SeqEntry* entry, void* data, void (*visit)(SeqFeat*, void*)) {
  int32_t count = 0;
  each_feature_in(entry, counting(count, data, visit));
  return count;
}

int32_t VisitFeaturesOnBsp(Bioseq* sequence, void* data, void (*visit)(SeqFeat*, void*)) {
  int32_t count = 0;
  if (sequence) each_feature(sequence->annot, counting(count, data, visit));
  return count;
}

int32_t VisitFeaturesOnSet(BioseqSet* set, void* data, void (*visit)(SeqFeat*, void*)) {
  int32_t count = 0;
  if (set) each_feature(set->annot, counting(count, data, visit));
  return count;
}

}  // namespace quorl
