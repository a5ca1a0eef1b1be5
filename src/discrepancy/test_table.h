// The catalogue of tests, and which of them are switched on: by a configuration that the user
// saved, by lists of names, or by what suits genomes and big sequences.
#pragma once

#include <array>
#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "discrepancy/fix_log.h"
#include "discrepancy/items.h"

namespace quorl {

using Entries = std::span<SeqEntry* const>;
using DiscrepancyTest = void (*)(ItemList* items, Entries entries);  // appends what it finds
using DiscrepancyFix = void (*)(const ObjectList& objects, FixLog* log);

struct DiscrepancyInfo {
  const char *settingName, *displayName;
  DiscrepancyTest testFunction;  // several neighbours may share one, which finds for all of them
  DiscrepancyFix autofixFunction;
  uint8_t reports, suits;
};
extern const std::array<DiscrepancyInfo, kDiscrepancyTestCount> discrepancy_info_list;

using TestSwitches = std::array<bool, kDiscrepancyTestCount>;

struct DiscrepancyConfig {
  DiscrepancyConfig() { tests_enabled.fill(true); }
  TestSwitches tests_enabled;
  bool use_feature_table_format = false;
};

struct DiscReportOutputConfig {
  bool use_feature_table_format = false;  // features as five-column tables
  TestSwitches expand_category{};         // objects stand below the subcategories
  bool summary_report = false;            // no objects
};

const char* GetDiscrepancyTestConfName(DiscrepancyType type);  // to be shown
const char* GetDiscrepancyTestSettingName(DiscrepancyType type);
DiscrepancyType GetDiscrepancyTypeFromSettingName(std::string_view name);  // or UNKNOWN_DISCREPANCY

enum DiscReportType { DISCREPANCY_REPORT = 1, ONCALLER_REPORT = 2, EVERY_REPORT = 3 };
bool IsTestTypeAppropriateForReportType(DiscrepancyType type, int report_type);
void PrintDiscrepancyTestList(std::FILE* file);  // with the terms that some tests search for

void DisableTRNATests(DiscrepancyConfig* config);
void ConfigureForGenomes(DiscrepancyConfig* config);
void ConfigureForBigSequence(DiscrepancyConfig* config);

inline constexpr const char* kDiscrepancySection = "DISCREPANCY_REPORT";
DiscrepancyConfig ReadDiscrepancyConfig(const char* section = kDiscrepancySection);
bool SaveDiscrepancyConfig(const DiscrepancyConfig& config,
                           const char* section = kDiscrepancySection);

// Switches the tests of a comma-separated list, or "ALL". Gives the error, or none; what stands
// before the unknown name is switched.
std::optional<std::string> SetDiscrepancyReportTestsFromString(std::string_view list, bool value,
                                                               DiscrepancyConfig* config);
std::optional<std::string> ExpandDiscrepancyReportTestsFromString(std::string_view list, bool value,
                                                                  DiscReportOutputConfig* config);

}  // namespace quorl
