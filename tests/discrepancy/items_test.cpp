// Items, the catalogue of tests, and reports made of them.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>

#include "discrepancy/country_fix.h"
#include "discrepancy/gathered_values.h"
#include "discrepancy/item_text.h"
#include "discrepancy/phrases.h"
#include "discrepancy/report.h"
#include "discrepancy/us_states.h"
#include "runtime/files/printed.h"
#include "validator/source/countries.h"

namespace quorl {
namespace {

// Equal objects with no record behind them. Their count becomes the number in a description, so
// texts(3) makes "%d" read 3.
ObjectList texts(int count) {
  return ObjectList(size_t(count), DiscrepancyObject{0, nullptr, "object\n"});
}

// Each string is both the value to compare and the text of its object. The reports get the values
// sorted, so a test may write them in whatever order shows its point.
GatheredValues values(std::initializer_list<const char*> list) {
  GatheredValues gathered;
  for (const char* one : list) gathered.push_back({one, {0, nullptr, one}});
  sort_by_value(&gathered);
  return gathered;
}

// Depth first: an item's line comes before those of its subcategories, which stand one space
// further in. The indent follows the nesting itself, so the text shows the shape of the tree.
std::string lines(const ItemList& items, const std::string& indent = "") {
  std::string text;
  for (const ClickableItem& item : items) {
    text += indent + item.description + "\n" + lines(item.subcategories, indent + " ");
  }
  return text;
}

TEST(DiscrepancyItems, CountTheirObjectsAndShowTextsAsTheyStand) {
  // "%d" takes the number of objects and "%%" becomes one percent sign. The argument has format
  // marks of its own and must go in as plain text, not be read as a format again.
  EXPECT_EQ(NewClickableItem(MISSING_GENES, "%d > 10%% of %s", texts(3), {"%d %s"}).description,
            "3 > 10% of %d %s");
}

TEST(GatheredValues, AreReportedWhenTheyRepeatOrDisagree) {
  const auto repeated = [](std::initializer_list<const char*> list, bool group) {
    return lines(ReportNonUniqueGlobalDiscrepancy(values(list), "%d repeat", "%d have %s",
                                                  DUPLICATE_LOCUS_TAGS, group));
  };
  // Nothing repeats, so even the heading that grouping would add is left out.
  EXPECT_EQ(repeated({"a1", "b2"}, true), "");
  EXPECT_EQ(repeated({"a1", "b2", "a1"}, false), "2 have a1\n");
  EXPECT_EQ(repeated({"a1", "b2", "a1"}, true), "2 repeat\n 2 have a1\n");

  const auto prefixes = [](std::initializer_list<const char*> list) {
    return lines(ReportInconsistentGlobalDiscrepancyPrefixes(values(list), "%d with %s",
                                                             INCONSISTENT_LOCUS_TAG_PREFIX));
  };
  // The prefix ends at the underscore. Both values have ABC, so there is nothing to report.
  EXPECT_EQ(prefixes({"ABC_1", "ABC_2"}), "");
  // The sort ignores the case, the comparison doesn't.
  EXPECT_EQ(prefixes({"ABC_1", "abc_2", "ABC_3"}), "2 with ABC\n1 with abc\n");
}

TEST(LocusTags, HaveOneUnderscoreBetweenLettersAndDigits) {
  for (const char* tag : {"AB_123", "A_1", "ab12_x9", "", " "}) {
    EXPECT_FALSE(IsLocusTagFormatBad(tag)) << tag;
  }
  // Each breaks a rule of its own: a digit in front, no underscore, nothing after it, two of them,
  // a hyphen, a space. Empty and blank tags, above, don't count as bad.
  for (const char* tag : {"1AB_12", "AB12", "AB_", "A_B_C", "AB-1_2", "AB _1"}) {
    EXPECT_TRUE(IsLocusTagFormatBad(tag)) << tag;
  }
  // Good ones take part in the sort, and so decide on the order of equal ones.
  EXPECT_EQ(FindBadLocusTagsInList({"A-1", "AB_1", "a-1"}),
            (std::vector<std::string>{"A-1", "a-1"}));
}

TEST(DiscrepancyTexts, CompareNumbersByValue) {
  // In rising order, and each pair of neighbours is compared both ways round. The long number
  // doesn't fit into 64 bits, so values can't simply be converted. A text that ends with its
  // number comes before one that goes on after it, whatever the numbers: "a10" stands before "a7
  // x".
  const char* sorted[] = {"", "a9", "a10", "a99999999999999999999", "a7 x", "a10x", "b"};
  for (size_t i = 1; i < std::size(sorted); ++i) {
    EXPECT_LT(StringCompareWithNumbers(sorted[i - 1], sorted[i]), 0) << sorted[i];
    EXPECT_GT(StringCompareWithNumbers(sorted[i], sorted[i - 1]), 0) << sorted[i];
  }
  // Leading zeros don't count, so a result of 0 doesn't mean that the texts are the same.
  EXPECT_EQ(StringCompareWithNumbers("a007", "a7"), 0);
}

TEST(DiscrepancyConfigs, SwitchTestsByName) {
  DiscrepancyConfig config;
  config.tests_enabled.fill(false);
  // Case and spaces around a name don't matter, and the empty piece after the last comma is passed
  // over. No value means no error.
  EXPECT_EQ(SetDiscrepancyReportTestsFromString("missing_genes, EXTRA_GENES, ", true, &config),
            std::nullopt);
  EXPECT_TRUE(config.tests_enabled[MISSING_GENES] && config.tests_enabled[EXTRA_GENES]);
  // The unknown name is quoted as it stands, even when it looks like a format. N_RUNS comes before
  // it and stays switched on in spite of the error.
  EXPECT_EQ(SetDiscrepancyReportTestsFromString("N_RUNS,%s", true, &config),
            "%s is an unrecognized test name");
  EXPECT_TRUE(config.tests_enabled[N_RUNS]);
  EXPECT_EQ(SetDiscrepancyReportTestsFromString(" ", true, &config), "No tests specified!");
  // "all" must leave the same switches as a newly built configuration, which also undoes the fill
  // with false above.
  EXPECT_EQ(SetDiscrepancyReportTestsFromString("all", true, &config), std::nullopt);
  EXPECT_EQ(config.tests_enabled, DiscrepancyConfig().tests_enabled);

  const auto count = [&] {
    return std::count(config.tests_enabled.begin(), config.tests_enabled.end(), true);
  };
  ConfigureForBigSequence(&config);
  EXPECT_EQ(count(), 9);
  ConfigureForGenomes(&config);
  EXPECT_FALSE(config.tests_enabled[OVERLAPPING_GENES]);
}

TEST(DiscrepancyConfigs, TheListOfTestsHasEachWithItsReport) {
  // Indexed by the report's number, 1 to 3, so the first element stays unused.
  int tests[4] = {};
  for (int i = 0; i < kDiscrepancyTestCount; ++i) {
    for (const int report : {1, 2, 3}) {
      tests[report] += IsTestTypeAppropriateForReportType(DiscrepancyType(i), report);
    }
  }
  // These totals pin the table: a test that is added, or moved to another report, changes at least
  // one of them and has to be counted here.
  EXPECT_EQ(tests[1], 66);
  EXPECT_EQ(tests[2], 60);
  EXPECT_EQ(tests[3], 121);
}

TEST(DiscrepancyReports, JoinItemsThatDifferOnlyInTheirNumber) {
  ItemList items{NewClickableItem(MISSING_GENES, "%d features have no genes.", texts(5)),
                 NewClickableItem(EXTRA_GENES, "%d features have no genes.", texts(1)),
                 NewClickableItem(MISSING_GENES, "%d features have no genes.", texts(3)),
                 NewClickableItem(DUPLICATE_LOCUS_TAGS, "%d genes have locus tag A_1", texts(2)),
                 NewClickableItem(DUPLICATE_LOCUS_TAGS, "%d genes have locus tag A_2", texts(2))};
  // The first and third items join to 5 + 3 = 8, though another stands between them. The second
  // has the same words but another type, and the last two differ in their tag, so these stay
  // apart.
  CollateDiscrepancyReports(&items);
  EXPECT_EQ(lines(items),
            "8 features have no genes.\n1 features have no genes.\n"
            "2 genes have locus tag A_1\n2 genes have locus tag A_2\n");
  EXPECT_EQ(items[0].item_list.size(), 8u);
}

// The system's own sort decides, each time that one more joins.
TEST(DiscrepancyReports, JoinSubcategoriesInAnOrderThatShows) {
  ItemList items;
  for (const std::string record : {"1", "2", "3", "4"}) {
    ItemList parts;
    for (const std::string kind : {"x", "y"}) {
      parts.push_back(NewClickableItem(EXTRA_GENES, "%d " + kind, {{0, nullptr, kind + record}}));
    }
    // Each parent has one x and one y, named after its record, so the final order shows where each
    // object went.
    items.push_back(parent_item(EXTRA_GENES, "%d genes", std::move(parts)));
  }
  CollateDiscrepancyReports(&items);
  ASSERT_EQ(items.size(), 1u);
  std::string order;
  for (const ClickableItem& part : items[0].subcategories) {
    for (const DiscrepancyObject& one : part.item_list) order += one.text + " ";
  }
  // The parts compare as equal, so their order is only what an unstable sort leaves behind.
  // Another sort, or another number of calls to it, changes this text.
  EXPECT_EQ(order, "x2 x3 x4 x1 y1 y4 y3 y2 ");
}

TEST(DiscrepancyReports, PutTheNameOfTheTestInFront) {
  ItemList items{NewClickableItem(EXTRA_GENES, "%d genes", texts(1))};
  items[0].subcategories = {NewClickableItem(EXTRA_GENES, "%d pseudo", texts(1))};
  DiscReportOutputConfig config;
  const auto report = [&](bool prefixed) {
    return printed([&](std::FILE* file) { WriteKelvaskReport(items, file, config, prefixed); });
  };
  EXPECT_EQ(report(true), "DiscRep_ALL:EXTRA_GENES::1 genes\nobject\n\n");
  // Once expanded, the subcategory gets its own line, and the objects are listed below it instead
  // of below the parent. The lambda holds the configuration by reference, so each change counts
  // from the next report on.
  config.expand_category[EXTRA_GENES] = true;
  EXPECT_EQ(report(true),
            "DiscRep_ALL:EXTRA_GENES::1 genes\n"
            "DiscRep_SUB:EXTRA_GENES::1 pseudo\nobject\n\n");
  // The category is still expanded, so both lines remain, but the objects and blank lines go.
  config.summary_report = true;
  EXPECT_EQ(report(false), "1 genes\n1 pseudo\n");
}

TEST(SuspectPhrases, FollowTheirRules) {
  // Collects the pattern of each rule that matches, in the order of the table. A comparison with
  // the whole text therefore also fails when a further rule matches.
  const auto rules_for = [](const char* name) {
    std::string found;
    for (const SuspectTerm& term : suspect_product_terms) {
      if (term.matches(term.pattern, name)) found += std::string("[") + term.pattern + "]";
    }
    return found;
  };
  // Many pairs set a rule beside its exception: "putative" is suspect only as the whole name here,
  // "AAA_5" may have its underscore but "AAA_55" may not, and the digits of "IS1234" are excused
  // while those of "kinase 1234" aren't.
  const std::pair<const char*, const char*> names[] = {
      {"catalase", ""},
      {"", ""},
      {"putative", "[putative]"},
      {"putative kinase", ""},
      {"beta fold", "[fold]"},
      {"dihydropteroate synthase folD", ""},
      {"three kinases", "[may contain a plural]"},
      {"virus", ""},
      {"oxidase (NAD)", "[Brackets or parenthesis [] ()]"},
      {"kinase (a", "[Brackets or parenthesis [] ()][unbalanced brackets or parentheses]"},
      {"kinase,", "[ending with period, comma, hyphen, underscore, colon, or forward slash]"},
      {"protein of unknown function", ""},
      {"AAA_5 ATPase", ""},
      {"AAA_55 ATPase", "[_]"},
      {"DUF1234", "[all capital letters]"},
      {"kinase 1234", "[three or more numbers together]"},
      {"transposase IS1234", ""},
      {"cytochrome P450", ""},
      {"KINASE", "[all capital letters]"},
      {"C-terminal kinase", "[C-term]"},
      {"C-terminal domain kinase", ""},
  };
  for (const auto& [name, rules] : names) EXPECT_EQ(rules_for(name), rules) << name;
  // The word "pseudouridine" is excused, but the search must go on behind it to find
  // "pseudokinase" in the next name.
  EXPECT_FALSE(ContainsPseudo("", "pseudouridine synthase"));
  EXPECT_TRUE(ContainsPseudo("", "pseudouridine pseudokinase"));
}

TEST(Countries, StandBeforeTheirRegions) {
  // The country moves to the front and the rest keeps its order. No value comes back when no
  // country is found or when two are, as in "Papua New Guinea, Guinea"; a longer name such as
  // "Guinea-Bissau" isn't taken for the shorter one inside it.
  const std::pair<const char*, std::optional<std::string>> cases[] = {
      {"Texas, USA", "USA: Texas"},
      {"Austin, Texas, USA", "USA: Austin, Texas"},
      {"USA: Texas", "USA: Texas"},
      {"Vietnam: Hanoi", "Viet Nam: Hanoi"},
      {"usa", "USA"},
      {"Guinea-Bissau", "Guinea-Bissau"},
      {"France, Germany", std::nullopt},
      {"Papua New Guinea, Guinea", std::nullopt},
      {"Atlantis", std::nullopt},
      {"", std::nullopt},
  };
  for (const auto& [text, fixed] : cases) {
    EXPECT_EQ(GetCountryFix(text, GetValidCountryList()), fixed) << text;
  }
  EXPECT_STREQ(GetStateAbbreviation("texas"), "TX");
  EXPECT_EQ(GetStateAbbreviation("Washington, DC"), nullptr);
}

}  // namespace
}  // namespace quorl
