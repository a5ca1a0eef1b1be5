#include "search_core/lookup/listed_flanks.h"

#include <algorithm>

#include "runtime/threads/workers.h"
#include "search_core/lookup/nucleotide_words.h"

namespace quorl {
namespace {

constexpr size_t kSpare = 64;  // bytes that vectors may read behind the last one

}  // namespace

ListedFlanks::ListedFlanks(const PackedQuery& query, const UnclearedVector<int32_t>& offsets,
                           int32_t word_length)
    : bases(uncleared_vector<uint32_t>(offsets.size(), kSpare)),
      unknown(offsets.size() / 8 + kSpare) {
  constexpr size_t kAhead = 16;
  constexpr size_t kPart = 1 << 16;  // offsets: threads without other work help with a long query
  const size_t parts = (offsets.size() + kPart - 1) / kPart;
  // No extension goes past a sentinel, so what stands there doesn't matter.
  const PackedBases ambiguous = query.ambiguous(), sentinels = query.sentinels();
  share_work(parts <= 1 ? 1 : idle_workers(), parts, [&](size_t part) {
    const size_t end = std::min((part + 1) * kPart, offsets.size());
    for (size_t i = part * kPart; i < end; ++i) {
      query.prefetch(offsets[std::min(i + kAhead, end - 1)]);
      const auto flanks = [&](const PackedBases& from) {
        return pack(from, offsets[i], word_length);
      };
      bases[i] = flanks(query.bases());
      const bool has_codes = !query.all_known() && flanks(ambiguous) != flanks(sentinels);
      unknown[i / 8] |= has_codes << i % 8;
    }
  });
}

}  // namespace quorl
