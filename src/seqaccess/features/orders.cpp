#include "seqaccess/features/orders.h"

#include <algorithm>
#include <functional>

#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "seqaccess/records/coding_data.h"

namespace quorl {

namespace {

template <class T>
int compare(const T& a, const T& b) {
  return a < b ? -1 : b < a;
}

int ignored_last(const IndexedFeature& a, const IndexedFeature& b) {
  return a.ignore ? 1 : b.ignore ? -1 : 0;
}

enum class Direction { forward, reverse };

int compare_intervals(const IndexedFeature& a, const IndexedFeature& b, Direction direction) {
  const size_t count = std::min(a.intervals.size(), b.intervals.size());
  for (size_t i = 0; i < count; i += 2) {
    const auto pair_of = [&](const IndexedFeature& item) {
      const int32_t* pairs = item.intervals.data();
      return direction == Direction::forward ? pairs + i : pairs + item.intervals.size() - 2 - i;
    };
    const int32_t *pair_a = pair_of(a), *pair_b = pair_of(b);
    const int by_start = compare(pair_a[0], pair_b[0]), by_stop = compare(pair_b[1], pair_a[1]);
    const bool start_first = direction == Direction::forward;
    if (const int order = start_first ? by_start : by_stop) return order;
    if (const int order = start_first ? by_stop : by_start) return order;
  }
  return compare(a.intervals.size(), b.intervals.size());
}

// A reading frame counts one way only.
bool has_lower_frame(const IndexedFeature& a, const IndexedFeature& b) {
  const CdRegion *region_a = coding_data(a.feature), *region_b = coding_data(b.feature);
  return region_a && region_b && region_a->frame < region_b->frame && region_b->frame > 1;
}

// The order of features with the same extremes.
int compare_at_one_place(const IndexedFeature& a, const IndexedFeature& b, Direction direction) {
  const auto first_if = [&](auto test) { return compare(test(b), test(a)); };
  const auto is = [](uint8_t subtype) {
    return [subtype](const IndexedFeature& item) { return item.subtype == subtype; };
  };
  const auto is_rna = [](const IndexedFeature& item) { return item.feature_type == SEQFEAT_RNA; };
  if (const int order = first_if(is(FEATDEF_OPERON))) return order;
  if (const int order = first_if(is(FEATDEF_GENE))) return order;
  if (const int order = first_if(is_rna)) return order;
  if (const int order = first_if(is(FEATDEF_CDS))) return order;
  if (const int order = compare_intervals(a, b, direction)) return order;
  if (const int order = compare(a.subtype, b.subtype)) return order;
  if (a.subtype == FEATDEF_GAP) {
    if (const int order = compare(a.item_id, b.item_id)) return order;
  }
  if (has_lower_frame(a, b)) return -1;
  if (const int order = Qel_StringCmp(a.label.c_str(), b.label.c_str())) return order;
  if (a.annot && b.annot) {
    if (const int order = compare(a.annot->index.item_id, b.annot->index.item_id)) return order;
  }
  return compare(a.item_id, b.item_id);
}

// Sorts with the system's heap sort. The key decides most comparisons without a look at the item.
template <class KeyOf, class Compare>
IndexedFeatures sorted(const IndexedFeatures& items, KeyOf key_of, Compare compare_equal_keys) {
  struct Entry {
    uint64_t key;
    IndexedFeature* item;
  };
  std::vector<Entry> entries;
  entries.reserve(items.size());
  for (IndexedFeature* item : items) entries.push_back({key_of(*item), item});
  heap_sort(entries, [&](const Entry& a, const Entry& b) {
    if (a.key != b.key) return a.key < b.key ? -1 : 1;
    return compare_equal_keys(*a.item, *b.item);
  });
  IndexedFeatures result;
  result.reserve(items.size());
  for (const Entry& entry : entries) result.push_back(entry.item);
  return result;
}

// Two positions as one number, the first of which decides.
constexpr uint64_t pair_key(uint32_t first, uint32_t second) {
  return uint64_t{first} << 32 | second;
}
constexpr uint32_t ascending(int32_t position) { return uint32_t(position) ^ 0x80000000; }
constexpr uint32_t descending(int32_t position) { return ~ascending(position); }
uint64_t forward_key(const IndexedFeature& item) {
  return pair_key(ascending(item.left), descending(item.right));
}
uint64_t reverse_key(const IndexedFeature& item) {
  return pair_key(descending(item.right), ascending(item.left));
}

// The first letters, so that keys compare as Qel_StringICmp compares the texts.
uint64_t label_key(const IndexedFeature& item) {
  uint64_t key = 0;
  const char* at = item.label.c_str();
  for (int i = 0; i < 8; ++i) {
    key = key << 8 | uint8_t(to_upper(*at) ^ 0x80);
    if (*at) ++at;
  }
  return key;
}

const GeneRef* gene_of(const IndexedFeature& item) {
  return item.feature && item.feature->data.choice == SEQFEAT_GENE
             ? record_of<GeneRef>(item.feature->data)
             : nullptr;
}

// Genes that don't tell their locus tag stand anywhere.
int compare_locus_tags(const IndexedFeature& a, const IndexedFeature& b) {
  const GeneRef *gene_a = gene_of(a), *gene_b = gene_of(b);
  if (!gene_a || !gene_b) return 0;
  if (const int order = Qel_StringICmp(gene_a->locus_tag, gene_b->locus_tag)) return order;
  if (const int order = Qel_StringICmp(gene_a->locus, gene_b->locus)) return order;
  return ignored_last(a, b);
}

}  // namespace

IndexedFeatures in_position_order(const IndexedFeatures& by_item) {
  return sorted(by_item, forward_key, [](const IndexedFeature& a, const IndexedFeature& b) {
    return compare_at_one_place(a, b, Direction::forward);
  });
}

IndexedFeatures in_reverse_order(const IndexedFeatures& by_item) {
  return sorted(by_item, reverse_key, [](const IndexedFeature& a, const IndexedFeature& b) {
    return compare_at_one_place(a, b, Direction::reverse);
  });
}

IndexedFeatures in_label_order(const IndexedFeatures& by_item) {
  return sorted(by_item, label_key, [](const IndexedFeature& a, const IndexedFeature& b) {
    if (const int order = Qel_StringICmp(a.label.c_str(), b.label.c_str())) return order;
    return ignored_last(a, b);
  });
}

IndexedFeatures in_pointer_order(const IndexedFeatures& by_item) {
  IndexedFeatures items = by_item;
  std::ranges::sort(items, [](const IndexedFeature* a, const IndexedFeature* b) {
    if (a->feature != b->feature) return std::less<>()(a->feature, b->feature);
    return !a->ignore && b->ignore;
  });
  return items;
}

IndexedFeatures in_locus_tag_order(const IndexedFeatures& genes) {
  IndexedFeatures items = genes;
  heap_sort(items, [](const IndexedFeature* a, const IndexedFeature* b) {
    return compare_locus_tags(*a, *b);
  });
  return items;
}

void sort_by_feature_id(std::vector<FeatureWithId>* features) {
  heap_sort(*features, [](const FeatureWithId& a, const FeatureWithId& b) {
    return Qel_StringICmp(a.text.c_str(), b.text.c_str());
  });
}

}  // namespace quorl
