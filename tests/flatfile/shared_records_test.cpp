// Pages of a record that others use at the same time: further pages, walks and threads.
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "objects/visitors.h"
#include "runtime/errors/messages.h"
#include "seqaccess/features/ranges.h"
#include "seqaccess/records/bioseq_access.h"
#include "tests/flatfile/legacy/reports.h"

namespace quorl {
namespace {

std::string interval(int32_t from, int32_t to, const char* strand = "plus") {
  return "int { from " + std::to_string(from) + " , to " + std::to_string(to) + " , strand " +
         strand + " , id mardeck { accession \"AB123456\" , version 2 } }";
}
std::string imported(const char* key, const std::string& location) {
  return "{ data imp { key \"" + std::string(key) + "\" } , location " + location + " }";
}

// The cat's nucleotides with gaps at 21..30 and 51..60, the second of which it tells of itself.
std::string record_with_gaps(const std::string& features = "") {
  std::string record = cat_record_with(
      "inst { repr raw , mol dna , length 70 , seq-data iupacna\n"
      "\"ACATGAAACTTTAAGGACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTNNACGT\" }",
      "inst { repr delta , mol dna , length 70 , ext delta {"
      " literal { length 20 , seq-data iupacna \"ACATGAAACTTTAAGGACGT\" } , literal { length 10 } ,"
      " literal { length 20 , seq-data iupacna \"ACATGAAACTTTAAGGACGT\" } , literal { length 10 } ,"
      " literal { length 10 , seq-data iupacna \"ACGTACGTAC\" } } }");
  const std::string first = "{ data gene { locus \"catA\"";
  return record.replace(record.find(first), 0,
                        imported("gap", interval(50, 59)) + " ,\n" + features);
}

std::string keys_of(const std::string& page) {
  std::string keys;
  for (size_t at = 0; (at = page.find("\n     ", at)) != page.npos; ++at) {
    if (page[at + 6] != ' ') keys += page.substr(at + 6, page.find('\n', at + 1) - at - 6) + "\n";
  }
  return keys;
}

TEST(SharedRecords, GapsStandAmongTheFeaturesInTheOrderOfTheirPlaces) {
  const OwnedEntry record = read_record(record_with_gaps(
      imported("exon", interval(20, 29)) + " ,\n" + imported("intron", interval(20, 29, "minus")) +
      " ,\n" + imported("misc_feature", interval(20, 25)) + " ,\n" +
      imported("misc_RNA", interval(15, 40)) + " ,\n" + imported("gap", interval(20, 29, "minus")) +
      " ,\n"));
  EXPECT_EQ(keys_of(printed(record.get(), {})),
            "source          1..70\n"
            "gene            3..14\n"
            "CDS             3..14\n"
            "misc_RNA        16..41\n"
            "repeat_region   complement(join(20..25,30..40))\n"
            "exon            21..30\n"
            "gap             21..30\n"
            "intron          complement(21..30)\n"
            "gap             complement(21..30)\n"
            "misc_feature    21..26\n"
            "gap             51..60\n");
}

TEST(SharedRecords, PagesLeaveTheFeatureIndexAsItIs) {
  const OwnedEntry record = read_record(record_with_gaps());
  auto* const set = record_of<BioseqSet>(record.get());
  const std::string page = printed(record.get(), {});
  const std::vector<FeatureIndexContext> walk = features_on(FindNucBioseq(record.get())).list();
  const OwnedReport held = asn2vqbk_setup(nullptr, set, nullptr, {});
  ASSERT_TRUE(held);
  EXPECT_EQ(printed(record.get(), {}), page);
  std::string blocks;
  for (int32_t i = 0; i < paragraph_count(*held); ++i) blocks += *asn2vqbk_format(*held, i);
  EXPECT_EQ(blocks, page);
  const std::vector<FeatureIndexContext> again = features_on(FindNucBioseq(record.get())).list();
  ASSERT_EQ(again.size(), walk.size());
  for (size_t i = 0; i < walk.size(); ++i) EXPECT_EQ(again[i].intervals, walk[i].intervals);
}

std::string older_pages(SeqEntry* record) {
  Qel_SetMessageHook([](int, int, const char*, const char*) { return 0; });
  std::string pages;
  for (const uint8_t format : {FMT_NUCLEOTIDE, FMT_PROTEIN}) {
    pages += joined(SeqEntryToStrArray(record, format, MODE_ALL_ENTRIES));
  }
  Qel_SetMessageHook(nullptr);
  return pages;
}

// The whole record, and each sequence by itself.
std::string newer_pages(SeqEntry* record) {
  std::string pages = printed(record, {});
  walk_entry(
      record, [](BioseqSet&) {},
      [&](Bioseq& sequence) {
        FFOptions options;
        options.format = sequence.mol == MOL_AA ? FLAT_PELGRITH : FLAT_MARDECK;
        pages += printed(sequence.entry, options);
      });
  return pages;
}

TEST(SharedRecords, AreTheSameForEachOfManyThreads) {
  constexpr int kThreads = 8;
  const std::string text = record_with_gaps(imported("mutation", interval(3, 3)) + " ,\n");
  for (int round = 0; round < 20; ++round) {
    const auto all_pages = round % 2 ? older_pages : newer_pages;
    const std::string expected = all_pages(read_record(text).get());
    const OwnedEntry record = read_record(text);
    std::atomic<int> waiting = kThreads;
    std::vector<std::string> pages(kThreads);
    std::vector<std::thread> threads;
    for (std::string& own : pages) {
      threads.emplace_back([&] {
        for (--waiting; waiting > 0;) std::this_thread::yield();
        own = all_pages(record.get());
      });
    }
    for (std::thread& thread : threads) thread.join();
    for (const std::string& own : pages) ASSERT_EQ(own, expected);
  }
}

}  // namespace
}  // namespace quorl
