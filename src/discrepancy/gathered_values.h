// Values gathered over features or sequences, such as locus tags, and the items for those that
// repeat, are missing or don't fit together.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "discrepancy/items.h"

namespace quorl {

struct GlobalDiscrepancy {
  std::string value;  // empty for none
  DiscrepancyObject object;
};
using GatheredValues = std::vector<GlobalDiscrepancy>;

// Whatever the case; the functions below need it. Equal values change their order, even where none
// is given.
void sort_by_value(GatheredValues* values);

// The number of neighbours from here on that have the first one's value, whatever the case; 0 for a
// blank one.
size_t CountDupGlobalDiscrepancy(const GatheredValues& values, size_t start);
// What stands before the first underscore; empty when there is none.
std::string_view GetGlobalDiscrepancyPrefix(const GlobalDiscrepancy& one);

// One item for each value that repeats ("%d genes have locus tag %s."), below a parent that counts
// them all. A single one stands alone unless it is always to be grouped. At most one item.
ItemList ReportNonUniqueGlobalDiscrepancy(const GatheredValues& values,
                                          std::string_view parent_format,
                                          std::string_view run_format, DiscrepancyType type,
                                          bool always_group);
// One item for each prefix or value, unless all have the same.
ItemList ReportInconsistentGlobalDiscrepancyPrefixes(const GatheredValues& values,
                                                     std::string_view format, DiscrepancyType type);
ItemList ReportInconsistentGlobalDiscrepancyStrings(const GatheredValues& values,
                                                    std::string_view format, DiscrepancyType type);
// One item for all.
void ReportMissingFields(ItemList* items, const GatheredValues& values, std::string_view format,
                         DiscrepancyType type);

// Good ones are a letter, then letters and digits around one underscore: "AB_0123".
bool IsLocusTagFormatBad(std::string_view tag);
void ReportBadLocusTagFormat(ItemList* items, const GatheredValues& values);
std::vector<std::string> FindBadLocusTagsInList(std::vector<std::string> tags);  // sorted

}  // namespace quorl
