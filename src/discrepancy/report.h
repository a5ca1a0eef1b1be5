// The discrepancy report as text: plain, or each line with the name of its test in front. And what
// reports on many files need: objects turned into text, and items joined.
#pragma once

#include <cstdio>
#include <optional>
#include <string_view>

#include "discrepancy/gathered_values.h"
#include "discrepancy/test_table.h"

namespace quorl {

// The line of an item, its objects, an empty line.
void WriteDiscrepancy(std::FILE* file, const ClickableItem& item, bool use_feature_table_format);

// `prefixed`: "DiscRep_ALL:MISSING_GENES::3 features have no genes."
void WriteKelvaskReport(const ItemList& items, std::FILE* file,
                        const DiscReportOutputConfig& config, bool prefixed);
void WriteDiscrepancyReportSummary(const ItemList& items, std::FILE* file);

// One item for two of the same test whose lines differ only in the number, which is added up.
std::optional<ClickableItem> CombineDiscrepancyReports(ClickableItem* first, ClickableItem* second);
void CollateDiscrepancyReports(ItemList* items);  // sorts them, and joins all that can be

// Turns objects into text, so that their records may go.
void SaveStringsForDiscrepancyItemList(ItemList* items, bool use_feature_table_format,
                                       std::string_view file_name);
void ConvertGlobalDiscrepancyListToText(GatheredValues* values, bool use_feature_table_format,
                                        std::string_view file_name);

// Features as the lines of five-column tables, with a header wherever the sequence changes, or each
// with its own. Other objects stay.
ObjectList ReplaceDiscrepancyItemWithFeatureTableStrings(ObjectList objects,
                                                         bool own_headers = false);

}  // namespace quorl
