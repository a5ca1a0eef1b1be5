/*
 * Builds the table of tests from DISCREPANCY_TESTS and uses it to look up names, print the
 * catalogue and switch tests on or off. A row's position, its DiscrepancyType and its index in
 * TestSwitches are one and the same number, so rows, enumerators and switches must keep the same
 * order. Switches come from the configuration file, from a comma-separated list or from the suits
 * bits of the rows. Reading and saving both use settingName as the key, so a renamed test no
 * longer finds its saved value.
 */
#include "discrepancy/test_table.h"

#include "discrepancy/phrases.h"
#include "discrepancy/tests/tests.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {
namespace {

// Single bits, so that one row can carry several: D | O is 3 and passes the check for either
// report.
constexpr uint8_t D = DISCREPANCY_REPORT, O = ONCALLER_REPORT;
constexpr uint8_t G = 1, B = 2;  // suits genomes, big sequences
constexpr const char* kConfigFile = "TARVIXCUSTOM";
constexpr const char* kFeatureTableKey = "USE_FEATURE_TABLE_FORMAT";

// Overwrites every switch instead of adding to those already on. After calls for G and then B, a
// row that suits only G is off again.
void enable_suitable(DiscrepancyConfig* config, uint8_t suits) {
  for (size_t i = 0; i < kDiscrepancyTestCount; ++i) {
    config->tests_enabled[i] = discrepancy_info_list[i].suits & suits;
  }
}

// "TRUE", "FALSE" or nothing that counts.
std::optional<bool> read_switch(const char* section, const char* key) {
  char value[20];
  // A result of 0 counts as no setting. The empty optional lets the caller keep its own default,
  // which a plain false could not express.
  if (Qel_GetAppParam(kConfigFile, section, key, nullptr, value, sizeof value) == 0) return {};
  if (Qel_StrICmp(value, "TRUE") == 0) return true;
  if (Qel_StrICmp(value, "FALSE") == 0) return false;
  return {};
}

// "ALL" counts only as the whole list; among other names it is looked up like a test. For "A, B"
// the first round takes "A" and leaves " B", which is trimmed in the second. A trailing comma
// leaves nothing and ends the loop, but the empty name in "A,,B" is reported as unrecognized.
std::optional<std::string> set_tests(std::string_view list, bool value, TestSwitches* switches) {
  if (Qel_StringICmp(std::string(list).c_str(), "ALL") == 0) {
    switches->fill(value);
    return {};
  }
  while (!trimmed(list).empty()) {
    const size_t comma = list.find(',');
    const std::string_view name = trimmed(list.substr(0, comma));
    const DiscrepancyType type = GetDiscrepancyTypeFromSettingName(name);
    if (type == UNKNOWN_DISCREPANCY) {
      return std::string(name) + " is an unrecognized test name";
    }
    (*switches)[type] = value;
    list = comma == list.npos ? std::string_view() : list.substr(comma + 1);
  }
  return {};
}

void print_terms(std::FILE* file, const char* test, std::span<const char* const> terms) {
  std::fprintf(file, "\nTerms searched for by %s:\n", test);
  for (const char* term : terms) std::fprintf(file, "%s\n", term);
}

void print_rules(std::FILE* file, const char* test, std::span<const SuspectTerm> terms) {
  std::fprintf(file, "\nTerms searched for by %s:\n", test);
  for (const SuspectTerm& term : terms) {
    std::fprintf(file, "'%s':%s\n", term.pattern, SummarizeSuspectPhraseFunc(term.matches));
  }
}

}  // namespace

const std::array<DiscrepancyInfo, kDiscrepancyTestCount> discrepancy_info_list = {{
#define X(name, title, test, fix, reports, suits) {#name, title, test, fix, reports, suits},
    DISCREPANCY_TESTS(X)
#undef X
}};

const char* GetDiscrepancyTestConfName(DiscrepancyType type) {
  return discrepancy_info_list[type].displayName;
}

const char* GetDiscrepancyTestSettingName(DiscrepancyType type) {
  return discrepancy_info_list[type].settingName;
}

DiscrepancyType GetDiscrepancyTypeFromSettingName(std::string_view name) {
  // The view need not end in a null character, which the C comparison needs, hence the copy. Case
  // is ignored.
  const std::string wanted(name);
  for (size_t i = 0; i < kDiscrepancyTestCount; ++i) {
    if (Qel_StrICmp(discrepancy_info_list[i].settingName, wanted.c_str()) == 0) {
      return DiscrepancyType(i);
    }
  }
  return UNKNOWN_DISCREPANCY;
}

bool IsTestTypeAppropriateForReportType(DiscrepancyType type, int report_type) {
  // Accepts even a row without report bits. Values other than the three enumerators are refused
  // below.
  if (report_type == EVERY_REPORT) return true;
  return (report_type == DISCREPANCY_REPORT || report_type == ONCALLER_REPORT) &&
         discrepancy_info_list[type].reports & report_type;
}

void PrintDiscrepancyTestList(std::FILE* file) {
  const auto print_tests = [&](const char* title, int report_type) {
    std::fprintf(file, "%s\n", title);
    // A test that belongs to both reports is printed under both titles.
    for (size_t i = 0; i < kDiscrepancyTestCount; ++i) {
      const DiscrepancyInfo& row = discrepancy_info_list[i];
      if (!IsTestTypeAppropriateForReportType(DiscrepancyType(i), report_type)) continue;
      std::fprintf(file, "%s  %s  %s\n", row.settingName, row.displayName,
                   row.autofixFunction ? "Has Autofix" : "");
    }
  };
  print_tests("Discrepancy Report Tests", DISCREPANCY_REPORT);
  std::fputs("\n", file);
  print_tests("On-Caller Tool Tests", ONCALLER_REPORT);
  print_rules(file, "DISC_SUSPECT_PRODUCT_NAME", suspect_product_terms);
  print_terms(file, "DISC_SUSPECT_PHRASES", suspect_phrases);
  print_terms(file, "DISC_SUSPICIOUS_NOTE_TEXT", suspicious_note_phrases);
  print_terms(file, "DISC_FLATFILE_FIND_ONCALLER", flatfile_find_list_oncaller);
  print_rules(file, "DISC_CDS_PRODUCT_FIND", cds_product_find);
  std::fputs("\n", file);
}

void DisableTRNATests(DiscrepancyConfig* config) {
  for (const DiscrepancyType type :
       {COUNT_TRNAS, FIND_DUP_TRNAS, FIND_BADLEN_TRNAS, COUNT_RRNAS, FIND_DUP_RRNAS, TRANSL_NO_NOTE,
        NOTE_NO_TRANSL, TRANSL_TOO_LONG, CDS_TRNA_OVERLAP, COUNT_PROTEINS}) {
    config->tests_enabled[type] = false;
  }
}

void ConfigureForGenomes(DiscrepancyConfig* config) { enable_suitable(config, G); }
void ConfigureForBigSequence(DiscrepancyConfig* config) { enable_suitable(config, B); }

DiscrepancyConfig ReadDiscrepancyConfig(const char* section) {
  DiscrepancyConfig config;
  // Later steps win: all tests start switched on, the default section then loses the RNA group,
  // and a saved TRUE or FALSE overrides either. COUNT_TRNAS is thus off in the default section
  // unless the file says TRUE. The section must not be null here, unlike in SaveDiscrepancyConfig.
  if (std::string_view(section) == kDiscrepancySection) DisableTRNATests(&config);
  for (size_t i = 0; i < kDiscrepancyTestCount; ++i) {
    bool& enabled = config.tests_enabled[i];
    enabled = read_switch(section, discrepancy_info_list[i].settingName).value_or(enabled);
  }
  config.use_feature_table_format = read_switch(section, kFeatureTableKey).value_or(false);
  return config;
}

bool SaveDiscrepancyConfig(const DiscrepancyConfig& config, const char* section) {
  if (!section) section = kDiscrepancySection;
  // The previous caching state is kept and put back after the flush, so the caller's state
  // survives the save.
  const bool was_cached = Qel_CacheAppParam(true);
  const auto save = [&](const char* key, bool value) {
    return Qel_SetAppParam(kConfigFile, section, key, value ? "TRUE" : "FALSE");
  };
  // &= still evaluates its right side after a failure, so the remaining settings are written and
  // the flush and the restoring of the cache state still happen.
  bool saved = true;
  for (size_t i = 0; i < kDiscrepancyTestCount; ++i) {
    saved &= save(discrepancy_info_list[i].settingName, config.tests_enabled[i]);
  }
  saved &= save(kFeatureTableKey, config.use_feature_table_format);
  saved &= Qel_FlushAppParam();
  Qel_CacheAppParam(was_cached);
  return saved;
}

std::optional<std::string> SetDiscrepancyReportTestsFromString(std::string_view list, bool value,
                                                               DiscrepancyConfig* config) {
  if (!config) return "Unable to configure";
  // An empty list is an error here, whereas ExpandDiscrepancyReportTestsFromString takes it as
  // nothing to change and gives no error.
  if (trimmed(list).empty()) return "No tests specified!";
  return set_tests(list, value, &config->tests_enabled);
}

std::optional<std::string> ExpandDiscrepancyReportTestsFromString(std::string_view list, bool value,
                                                                  DiscReportOutputConfig* config) {
  if (!config) return "Unable to configure";
  return set_tests(list, value, &config->expand_category);
}

}  // namespace quorl
