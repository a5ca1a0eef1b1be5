// Pages of records beside others of the same names.
#include <gtest/gtest.h>

#include <regex>
#include <string>

#include "flatfile/legacy/entry_points.h"
#include "flatfile/report.h"
#include "objmgr/entity_ids.h"
#include "runtime/files/printed.h"
#include "tests/discrepancy/one_gene_record.h"
#include "tests/record_utils/company.h"

namespace quorl {
namespace {

// Prints a record and hands the printing to expect_same_in_company along with a namesake record,
// expecting the same text whichever company it has. The first test prints the whole record in
// three formats, then one page per feature location, calling step before each. The second sends
// sets of four copies through the older writers.
TEST(PageCompany, OfTheSameNamesChangesNoPage) {
  expect_same_in_company(one_gene_record(), namesake_record(), [](SeqEntry* entry, auto step) {
    return printed([&](std::FILE* file) {
      for (const FlatFormat format : {FLAT_MARDECK, FLAT_PELGRITH, FLAT_TABLE}) {
        SeqEntryToVqbk(entry, nullptr, {.format = format, .mode = FLATMODE_DUMP}, file);
      }
      each_feature_in(entry, [&](const SeqFeat& feature) {
        step();
        SeqEntryToVqbk(entry, feature.location, {.mode = FLATMODE_DUMP}, file);
      });
    });
  });
}

// Several of them, as the manager remembers the sequences that were found last.
std::string copies_of(const std::string& record) {
  std::string text = record;
  for (const char* number : {"2", "3", "4"}) {
    // "$1" followed by 2 would read as group 12, so the group has two digits: "$01" and 2 turn
    // "dna" into "dna2", which keeps the copies' ids apart.
    text += ", " + std::regex_replace(record, std::regex("\"(dna|prot)\""),
                                      "\"$01" + std::string(number) + "\"");
  }
  return "set { class pop-set, seq-set { " + text + " } }";
}

TEST(PageCompany, OfTheSameNamesChangesNoOlderPage) {
  const std::string text = copies_of(one_gene_record()), other = copies_of(namesake_record());
  expect_same_in_company(text, other, [](SeqEntry* entry, auto) {
    return printed([&](std::FILE* file) {
      const ObjMgrData* record = ObjMgrGetData(ObjMgrGetEntityIDForChoice(entry));
      // The cast of dataptr holds only for the kind that datatype tells, so a submission goes to
      // its own writer.
      if (record->datatype == OBJ_SEQSUB) {
        SeqSubmitToFlat(static_cast<SeqSubmit*>(record->dataptr), file, MODE_ALL_ENTRIES,
                        FMT_NUCLEOTIDE);
      } else {
        SeqEntryToFlat(entry, file, FMT_NUCLEOTIDE, MODE_ALL_ENTRIES);
      }
    });
  });
}

}  // namespace
}  // namespace quorl
