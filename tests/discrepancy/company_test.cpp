// Reports and fixes of records beside others of the same names.
#include <gtest/gtest.h>

#include <string>

#include "discrepancy/collect.h"
#include "discrepancy/fix_log.h"
#include "discrepancy/report.h"
#include "runtime/files/printed.h"
#include "tests/discrepancy/one_gene_record.h"
#include "tests/record_utils/company.h"

namespace quorl {
namespace {

// The coding region begins somewhere before its first base.
const std::string kPartial = with_change(
    with_change(one_gene_record(), "product whole", "partial TRUE, product whole"),
    "id local str \"dna\" } } } } } }", "id local str \"dna\", fuzz-from lim lt } } } } } }");

TEST(DiscrepancyCompany, OfTheSameNamesChangesNoReport) {
  expect_same_in_company(kPartial, namesake_record(), [](SeqEntry* entry, auto step) {
    const ItemList items = CollectDiscrepancies(nullptr, Entries(&entry, 1));
    // The items are collected before this call and written after it, so they must hold through
    // whatever step does in between.
    step();
    std::string reports;
    // Both layouts go into one string, so a difference in either is enough to fail.
    for (const bool as_table : {false, true}) {
      DiscReportOutputConfig config;
      config.use_feature_table_format = as_table;
      reports += printed([&](std::FILE* file) { WriteKelvaskReport(items, file, config, true); });
    }
    return reports;
  });
}

TEST(DiscrepancyCompany, OfTheSameNamesChangesNoFix) {
  expect_same_in_company(kPartial, namesake_record(), [](SeqEntry* entry, auto step) {
    const ItemList items = CollectDiscrepancies(nullptr, Entries(&entry, 1));
    step();
    const std::string log = printed([&](std::FILE* file) {
      FixLog own;
      own.file = file;
      AutofixDiscrepancies(items, true, &own);
    });
    // The log is compared together with the record itself, so a fix that went to the wrong record
    // would show even if its log line stayed the same.
    return log + text_of(entry, SeqEntryAsnWrite);
  });
}

}  // namespace
}  // namespace quorl
