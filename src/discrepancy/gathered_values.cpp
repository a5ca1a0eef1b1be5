/*
 * Turns gathered values into report items. The reports on repeated and on differing values walk
 * runs of equal neighbours: CountDupGlobalDiscrepancy measures a run and the loop steps over it,
 * so the values must have gone through sort_by_value. The report on prefixes groups through a map
 * instead, and the check of the locus tag format looks at each tag alone.
 */
#include "discrepancy/gathered_values.h"

#include <algorithm>
#include <map>

#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {
namespace {

ObjectList objects_of(const GatheredValues& values, size_t start, size_t count) {
  ObjectList objects;
  for (size_t i = start; i < start + count; ++i) objects.push_back(values[i].object);
  return objects;
}

}  // namespace

void sort_by_value(GatheredValues* values) {
  heap_sort(*values, [](const GlobalDiscrepancy& a, const GlobalDiscrepancy& b) {
    return compare_any_case(a.value, b.value);
  });
}

// The start must be a valid index. As a blank value gives 0, callers step on by at least 1, or
// their loops would never end.
size_t CountDupGlobalDiscrepancy(const GatheredValues& values, size_t start) {
  const std::string& value = values[start].value;
  if (Qel_StringHasNoText(value.c_str())) return 0;
  size_t end = start + 1;
  while (end < values.size() && compare_any_case(value, values[end].value) == 0) ++end;
  return end - start;
}

std::string_view GetGlobalDiscrepancyPrefix(const GlobalDiscrepancy& one) {
  const std::string_view value = one.value;
  const size_t underscore = value.find('_');
  return underscore == value.npos ? std::string_view() : value.substr(0, underscore);
}

ItemList ReportNonUniqueGlobalDiscrepancy(const GatheredValues& values,
                                          std::string_view parent_format,
                                          std::string_view run_format, DiscrepancyType type,
                                          bool always_group) {
  ItemList runs;
  size_t total = 0;
  // For "", "A_1", "a_1", "B_1" the counts are 0, 2 and 1 and the steps 1, 2 and 1. Only the pair
  // makes an item, so the total is 2.
  for (size_t at = 0, count; at < values.size(); at += std::max<size_t>(count, 1)) {
    count = CountDupGlobalDiscrepancy(values, at);
    if (count < 2) continue;
    total += count;
    // The item shows the spelling of the run's first value, though the others may differ in case.
    add_item(&runs, type, run_format, objects_of(values, at, count), {values[at].value});
  }
  if (runs.empty() || (runs.size() == 1 && !always_group)) return runs;
  return {heading_item(type, described(parent_format, int64_t(total)), std::move(runs))};
}

ItemList ReportInconsistentGlobalDiscrepancyPrefixes(const GatheredValues& values,
                                                     std::string_view format,
                                                     DiscrepancyType type) {
  // The values are sorted whatever their case, so equal prefixes need not be neighbours.
  std::vector<std::pair<std::string_view, ObjectList>> groups;
  // Maps a prefix to its place in groups, which keeps the order of first appearance. The keys are
  // views into the values' strings, so these must stay unchanged until the items are made. They
  // are compared with their case: "AB" and "ab" are two groups.
  std::map<std::string_view, size_t> places;
  for (const GlobalDiscrepancy& one : values) {
    // A value such as "_1" still counts, with an empty prefix; one without an underscore belongs
    // to no group.
    if (one.value.find('_') == one.value.npos) continue;
    const std::string_view prefix = GetGlobalDiscrepancyPrefix(one);
    const auto [place, is_new] = places.try_emplace(prefix, groups.size());
    if (is_new) groups.push_back({prefix, {}});
    groups[place->second].second.push_back(one.object);
  }
  // A single prefix is consistent only if every value has it. AB_1, AB_2 and X give one group of 2
  // among 3 values, so that group is still reported.
  if (groups.size() == 1 && groups[0].second.size() == values.size()) return {};
  ItemList items;
  for (auto& [prefix, objects] : groups) {
    add_item(&items, type, format, std::move(objects), {prefix});
  }
  return items;
}

ItemList ReportInconsistentGlobalDiscrepancyStrings(const GatheredValues& values,
                                                    std::string_view format, DiscrepancyType type) {
  // One run from the first value to the end means that all agree. A blank first value counts 0 and
  // so never ends the report here.
  if (values.empty() || CountDupGlobalDiscrepancy(values, 0) == values.size()) return {};
  ItemList items;
  for (size_t at = 0, count; at < values.size(); at += std::max<size_t>(count, 1)) {
    count = CountDupGlobalDiscrepancy(values, at);
    add_item(&items, type, format, objects_of(values, at, count), {values[at].value});
  }
  return items;
}

void ReportMissingFields(ItemList* items, const GatheredValues& values, std::string_view format,
                         DiscrepancyType type) {
  add_item(items, type, format, objects_of(values, 0, values.size()));
}

bool IsLocusTagFormatBad(std::string_view tag) {
  // A blank tag is missing rather than badly formatted. This also keeps front() and back() below
  // from being called on an empty string.
  if (trimmed(tag).empty()) return false;
  const bool has_good_characters =
      std::all_of(tag.begin(), tag.end(), [](char c) { return is_alphanumeric(c) || c == '_'; });
  // Bad are "AB-C_1" for its hyphen, "1B_2" for its first digit, "AB_" for its end, and "AB1" and
  // "A_B_1" for having no underscore or two.
  return !has_good_characters || !is_letter(tag.front()) || tag.back() == '_' ||
         std::count(tag.begin(), tag.end(), '_') != 1;
}

void ReportBadLocusTagFormat(ItemList* items, const GatheredValues& values) {
  ObjectList bad;
  for (const GlobalDiscrepancy& one : values) {
    if (IsLocusTagFormatBad(one.value)) bad.push_back(one.object);
  }
  add_item(items, BAD_LOCUS_TAG_FORMAT, "%d locus tags are incorrectly formatted.", std::move(bad));
}

std::vector<std::string> FindBadLocusTagsInList(std::vector<std::string> tags) {
  heap_sort(tags, compare_any_case);
  std::erase_if(tags, [](const std::string& tag) { return !IsLocusTagFormatBad(tag); });
  return tags;
}

}  // namespace quorl
