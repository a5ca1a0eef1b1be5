// The ungapped cutoffs of the query context that a word hit lies in.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/diagonals.h"
#include "search_core/stats/parameters.h"

namespace quorl {

struct QueryStretch {
  int32_t start, end;  // behind its last letter; the last query has no end
};

class ContextCutoffs {
 public:
  // There are as many cutoffs as contexts. `index` is empty or was used with the same ones. All
  // must outlive this object.
  ContextCutoffs(std::span<const QuorlContextInfo> contexts, const QuorlUngappedCutoffs* cutoffs,
                 ContextIndex* index)
      : contexts_(contexts.data()),
        last_context_(static_cast<int32_t>(contexts.size()) - 1),
        cutoffs_(cutoffs),
        index_(*index) {
    if (last_context_ == 0 || !index_.contexts.empty()) return;
    const QuorlContextInfo& last = contexts_[last_context_];
    std::vector<int32_t>& found = index_.contexts;
    found.resize((last.query_offset + last.query_length) / kStep + 1);
    int32_t context = 0;
    for (size_t i = 0; i < found.size(); ++i) {
      found[i] = context = context_from(context, static_cast<int32_t>(i) * kStep);
    }
  }

  ContextCutoffs(const QuorlQueryInfo* info, const QuorlInitialWordParameters* params,
                 ContextIndex* index)
      : ContextCutoffs({info->contexts, static_cast<size_t>(info->last_context) + 1},
                       params->context_cutoffs, index) {}

  const QuorlUngappedCutoffs& operator()(int32_t query_offset) const {
    if (last_context_ == 0) return cutoffs_[0];
    return cutoffs_[context_at(query_offset)];
  }

  // The stretch of the query that has this offset: all its contexts.
  QueryStretch query_at(int32_t query_offset) const {
    if (last_context_ == 0) return {0, INT32_MAX};
    const auto [first, last] = contexts_of_query(
        {contexts_, static_cast<size_t>(last_context_) + 1}, context_at(query_offset));
    return {contexts_[first].query_offset,
            last == last_context_ ? INT32_MAX : contexts_[last + 1].query_offset - 1};
  }

  // For the cutoffs of a query offset that are needed soon.
  [[gnu::always_inline]] void prefetch(int32_t query_offset) const {
    if (last_context_ != 0) __builtin_prefetch(&index_.contexts[query_offset / kStep]);
  }

  // The X-drop of each query offset, where many are asked for. None may be above 127.
  const int8_t* xdrops() const {
    std::vector<int8_t>& xdrops = index_.xdrops;
    if (!xdrops.empty()) return xdrops.data();
    const QuorlContextInfo& last = contexts_[last_context_];
    xdrops.resize(last.query_offset + last.query_length);
    auto end = xdrops.end();
    for (int32_t i = last_context_; i >= 0; --i) {
      const auto start = xdrops.begin() + contexts_[i].query_offset;
      std::fill(start, end, static_cast<int8_t>(cutoffs_[i].xdrop));
      end = start;
    }
    return xdrops.data();
  }

  const ContextIndex::Limits& limits() const {
    if (index_.limits) return *index_.limits;
    ContextIndex::Limits& limits = index_.limits.emplace(ContextIndex::Limits{});
    for (int32_t i = 0; i <= last_context_; ++i) {
      if (contexts_[i].query_length == 0) continue;
      limits.lowest_cutoff = std::min(limits.lowest_cutoff, cutoffs_[i].cutoff_score);
      limits.lowest_xdrop = std::min(limits.lowest_xdrop, cutoffs_[i].xdrop);
      limits.highest_xdrop = std::max(limits.highest_xdrop, cutoffs_[i].xdrop);
    }
    return limits;
  }

 private:
  static constexpr int32_t kStep = 64;  // query offsets for each entry of the index

  int32_t context_at(int32_t query_offset) const {
    return context_from(index_.contexts[query_offset / kStep], query_offset);
  }
  // The context of an offset that lies in the given one or behind it.
  int32_t context_from(int32_t context, int32_t query_offset) const {
    while (context < last_context_ && contexts_[context + 1].query_offset <= query_offset) {
      ++context;
    }
    return context;
  }

  const QuorlContextInfo* contexts_;
  int32_t last_context_;
  const QuorlUngappedCutoffs* cutoffs_;
  ContextIndex& index_;
};

}  // namespace quorl
