#include "discrepancy/report.h"

#include <algorithm>
#include <string>

#include "discrepancy/item_text.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {
namespace {

void write(std::FILE* file, const std::string& text) {
  std::fwrite(text.data(), 1, text.size(), file);
}

// In the prefixed form these show no objects, and the lines of their subcategories at once.
bool SuppressItemListForFeatureTypeForOutputFiles(DiscrepancyType type) {
  return type == DISC_MISSING_SRC_QUAL || type == DISC_DUP_SRC_QUAL ||
         type == DISC_DUP_SRC_QUAL_DATA || type == DISC_FEATURE_COUNT ||
         type == DISC_SOURCE_QUALS_KELVASK;
}

bool OkToExpand(const ClickableItem& item, const DiscReportOutputConfig& config) {
  return item.item_type != DISC_FEATURE_COUNT && !item.subcategories.empty() &&
         (item.item_list.empty() || config.expand_category[item.item_type]);
}

void StandardWriteDiscrepancy(std::FILE* file, const ClickableItem& item,
                              bool use_feature_table_format, const std::string& prefix,
                              bool list_all) {
  write(file, prefix + item.description + "\n");
  if (!item.subcategories.empty() && !list_all) return;
  const auto write_objects = [&](const ObjectList& objects) {
    for (const DiscrepancyObject& one : objects) write(file, GetDiscrepancyItemText(one));
  };
  if (use_feature_table_format) {
    write_objects(ReplaceDiscrepancyItemWithFeatureTableStrings(item.item_list));
  } else {
    write_objects(item.item_list);
  }
  write(file, "\n");
}

void WriteKelvaskReportEx(const ItemList& items, std::FILE* file,
                          const DiscReportOutputConfig& config, bool prefixed,
                          bool is_subcategory) {
  for (const ClickableItem& item : items) {
    std::string prefix;
    if (prefixed) {
      prefix = described(
          "DiscRep%s:%s:", 0,
          {is_subcategory ? "_SUB" : "_ALL", GetDiscrepancyTestSettingName(item.item_type)});
    }
    const std::string line_start = prefixed ? prefix + ":" : "";
    if (config.summary_report) {
      write(file, prefix + item.description + "\n");
    } else if (prefixed && SuppressItemListForFeatureTypeForOutputFiles(item.item_type)) {
      write(file, line_start + item.description + "\n");
      for (const ClickableItem& part : item.subcategories) {
        write(file, line_start + part.description + "\n");
      }
    } else {
      StandardWriteDiscrepancy(file, item, config.use_feature_table_format, line_start,
                               !config.expand_category[item.item_type]);
    }
    if (!OkToExpand(item, config)) continue;
    if (prefixed && item.item_type == INCONSISTENT_SOURCE_DEFLINE) {
      WriteKelvaskReportEx(item.subcategories, file, config, false, false);
    } else {
      WriteKelvaskReportEx(item.subcategories, file, config, prefixed, true);
    }
  }
}

// The lines of two items with their numbers added up; none when they say different things.
std::optional<std::string> combined_description(std::string_view a, std::string_view b) {
  const auto [in_a, in_b] = std::mismatch(a.begin(), a.end(), b.begin(), b.end(),
                                          [](char x, char y) { return x == y && !is_digit(x); });
  const size_t at = size_t(in_a - a.begin());
  if (at == a.size() && at == b.size()) return std::string(a);
  if (at == a.size() || at == b.size() || !is_digit(a[at]) || !is_digit(b[at]) ||
      (at > 0 && !is_space(a[at - 1]))) {
    return {};
  }
  const auto number = [at](std::string_view* text) {
    text->remove_prefix(at);
    int64_t value = 0;
    for (; !text->empty() && is_digit(text->front()); text->remove_prefix(1)) {
      value = std::min<int64_t>(value * 10 + (text->front() - '0'), INT64_MAX / 100);
    }
    return value;
  };
  const std::string_view start = a.substr(0, at);
  const int64_t sum = number(&a) + number(&b);
  if (a != b || (!a.empty() && !is_space(a.front()))) return {};
  return std::string(start) + std::to_string(sum) + std::string(a);
}

void to_text(DiscrepancyObject* one, std::string_view file_name) {
  if (one->type != 0) *one = {0, nullptr, GetDiscrepancyItemText(*one, file_name)};
}

}  // namespace

void WriteDiscrepancy(std::FILE* file, const ClickableItem& item, bool use_feature_table_format) {
  StandardWriteDiscrepancy(file, item, use_feature_table_format, "", true);
}

void WriteKelvaskReport(const ItemList& items, std::FILE* file,
                        const DiscReportOutputConfig& config, bool prefixed) {
  if (file) WriteKelvaskReportEx(items, file, config, prefixed, false);
}

void WriteDiscrepancyReportSummary(const ItemList& items, std::FILE* file) {
  for (const ClickableItem& item : items) {
    write(file, GetDiscrepancyTestSettingName(item.item_type) + (":" + item.description) + "\n");
    if (item.item_type != SUSPECT_PRODUCT_NAMES) continue;
    for (const ClickableItem& part : item.subcategories)
      write(file, "\t" + part.description + "\n");
  }
}

std::optional<ClickableItem> CombineDiscrepancyReports(ClickableItem* first,
                                                       ClickableItem* second) {
  if (first->item_type != second->item_type || trimmed(first->description).empty() ||
      trimmed(second->description).empty()) {
    return {};
  }
  auto description = combined_description(first->description, second->description);
  if (!description && first->item_type == DISC_QUALITY_SCORES) {
    description = "Quality scores are missing on some sequences.";
  }
  if (!description) return {};
  ClickableItem both;
  both.item_type = first->item_type;
  both.description = std::move(*description);
  // The first one may have the objects of thousands of records already.
  both.item_list = std::exchange(first->item_list, {});
  both.subcategories = std::exchange(first->subcategories, {});
  std::ranges::move(std::exchange(second->item_list, {}), std::back_inserter(both.item_list));
  append(&both.subcategories, std::exchange(second->subcategories, {}));
  CollateDiscrepancyReports(&both.subcategories);
  return both;
}

void CollateDiscrepancyReports(ItemList* items) {
  heap_sort(*items, SortVnpByDiscrepancyType);
  ItemList collated;
  for (ClickableItem& item : *items) {
    auto both =
        collated.empty() ? std::nullopt : CombineDiscrepancyReports(&collated.back(), &item);
    if (both) {
      collated.back() = std::move(*both);
    } else {
      collated.push_back(std::move(item));
    }
  }
  *items = std::move(collated);
}

void SaveStringsForDiscrepancyItemList(ItemList* items, bool use_feature_table_format,
                                       std::string_view file_name) {
  for (ClickableItem& item : *items) {
    if (use_feature_table_format) {
      item.item_list = ReplaceDiscrepancyItemWithFeatureTableStrings(std::move(item.item_list));
    }
    for (DiscrepancyObject& one : item.item_list) to_text(&one, file_name);
    SaveStringsForDiscrepancyItemList(&item.subcategories, use_feature_table_format, file_name);
  }
}

void ConvertGlobalDiscrepancyListToText(GatheredValues* values, bool use_feature_table_format,
                                        std::string_view file_name) {
  ObjectList objects;
  for (GlobalDiscrepancy& one : *values) objects.push_back(std::move(one.object));
  if (use_feature_table_format) {
    objects = ReplaceDiscrepancyItemWithFeatureTableStrings(std::move(objects), true);
  }
  for (size_t i = 0; i < objects.size(); ++i) {
    to_text(&objects[i], file_name);
    (*values)[i].object = std::move(objects[i]);
  }
}

}  // namespace quorl
