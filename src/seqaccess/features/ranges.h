// Loops over what the feature index knows of a sequence:
//
//   for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_GENE)) ... at.feature
#pragma once

#include <cstddef>
#include <iterator>
#include <type_traits>
#include <vector>

#include "seqaccess/features/index.h"

namespace quorl {

// `Next` gives one item after the other, as SeqMgrGetNextFeature does.
template <class Context, class Next>
class IndexedRange {
 public:
  class iterator {
   public:
    using difference_type = std::ptrdiff_t;
    using value_type = Context;
    explicit iterator(const IndexedRange* range) : range_(range) { ++*this; }
    const Context& operator*() const { return context_; }
    iterator& operator++() {
      item_ = range_->next_(item_, &context_);
      return *this;
    }
    bool operator==(std::default_sentinel_t) const { return !item_; }

   private:
    const IndexedRange* range_;
    std::invoke_result_t<Next, std::nullptr_t, Context*> item_ = nullptr;
    Context context_{};
  };
  explicit IndexedRange(Next next) : next_(next) {}
  iterator begin() const { return iterator(this); }
  std::default_sentinel_t end() const { return {}; }
  bool empty() const { return begin() == end(); }
  std::vector<Context> list() const {
    std::vector<Context> all;
    for (const Context& at : *this) all.push_back(at);
    return all;
  }

 private:
  Next next_;
};

// In position order. Type (SEQFEAT_...) and subtype (FEATDEF_...) are 0 for any.
inline auto features_on(Bioseq* sequence, uint8_t type = 0, uint8_t subtype = 0) {
  const auto next = [=](const SeqFeat* last, FeatureIndexContext* context) {
    return SeqMgrGetNextFeature(sequence, last, type, subtype, context);
  };
  return IndexedRange<FeatureIndexContext, decltype(next)>(next);
}

// The descriptors of a kind (DESCR_..., 0 for any) that apply to a sequence, its own first.
inline auto descriptors_of(Bioseq* sequence, uint8_t kind = 0) {
  const auto next = [=](const SeqDescr* last, DescriptorIndexContext* context) {
    return SeqMgrGetNextDescriptor(sequence, last, kind, context);
  };
  return IndexedRange<DescriptorIndexContext, decltype(next)>(next);
}

// Those of the annotations on a sequence (ANNOTDESC_...).
inline auto annotation_descriptors_of(Bioseq* sequence, uint8_t kind) {
  const auto next = [=](const AnnotDesc* last, AnnotDescIndexContext* context) {
    return SeqMgrGetNextAnnotDesc(sequence, last, kind, context);
  };
  return IndexedRange<AnnotDescIndexContext, decltype(next)>(next);
}

}  // namespace quorl
