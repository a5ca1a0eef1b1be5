/*
 * Checks how queries are read from a FASTA file: where one batch ends and the next begins, and
 * which location and masks a query gets for a given range and strand. Both tests put their text
 * into a temporary file, rewind it and let the reader continue from wherever the last call
 * stopped.
 */
#include "search_api/query_reader.h"

#include <gtest/gtest.h>

#include <set>
#include <vector>

#include "objects/location.h"
#include "search_api/mask_locations.h"
#include "seqaccess/records/location_records.h"
#include "tests/objects/record_streams.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

class QueryReader : public RecordTest {
 protected:
  // The number of queries in each batch of a file.
  std::vector<int> batches(const std::string& fasta, const QueryBatchOptions& options) {
    // The file must be rewound after writing, or the reader would start at its end and find no
    // query.
    std::FILE* file = tmpfile();
    fwrite(fasta.data(), 1, fasta.size(), file);
    rewind(file);
    std::vector<int> sizes;
    int32_t counter = 1;
    SeqLoc* queries = nullptr;
    while (QUORL_GetQuerySeqLoc(file, options, &counter, &queries, nullptr) > 0) {
      sizes.push_back(0);
      for (const SeqLoc& query : each(queries)) {
        ++sizes.back();
        ids_.insert(seqid_text(SeqLocId(&query), SEQID_TEXT_FASTA_LONG));
      }
      // The parts of the locations are freed first, while the list that leads to them still
      // exists.
      FreeSeqLocSetComponents(queries);
      SeqLocSetFree(queries);
    }
    fclose(file);
    return sizes;
  }
  static std::string repeat(const std::string& text, int count) {
    std::string all;
    for (int i = 0; i < count; ++i) all += text;
    return all;
  }

  // Names gather here over all calls of batches in a test. The counter starts at 1 in each call,
  // so names recur between calls and the set grows just by the new ones.
  std::set<std::string> ids_;
};

TEST_F(QueryReader, BatchesEndByLettersAndByNumber) {
  using Sizes = std::vector<int>;
  const std::string ten = ">q\nMKVLAAGWMK\n", long_one = ">q\n" + std::string(60, 'M') + "\n";
  // A batch ends once its letters exceed the limit: three queries of ten pass 29, but they merely
  // reach 30, so there a fourth joins them.
  EXPECT_EQ(batches(repeat(ten, 8), {.letters = 29}), (Sizes{3, 3, 2}));
  EXPECT_EQ(batches(repeat(ten, 8), {.letters = 30}), (Sizes{4, 4}));
  EXPECT_EQ(batches(repeat(ten, 20000), {}), (Sizes{16383, 3617}));
  EXPECT_EQ(ids_.size(), 20000u);  // each query has a name of its own, though all are called q
  // Queries that end before the range are no batch by themselves, however many there are.
  EXPECT_EQ(batches(repeat(ten, 17000) + long_one, {.letters = 5, .start = 11}), Sizes{1});
  EXPECT_EQ(batches("", {}), Sizes{});
}

TEST_F(QueryReader, LocationsTellRangeAndStrand) {
  struct Case {
    QueryBatchOptions options;
    int32_t from, to;
    uint8_t choice, strand;
  };
  // Options count positions from 1 and locations from 0, so 3 to 5 becomes 2 to 4. An end behind
  // the last letter is cut back and leaves the query whole.
  const Case cases[] = {
      {{}, 0, 9, SEQLOC_WHOLE, 0},
      {{.start = 3, .end = 5}, 2, 4, SEQLOC_INT, STRAND_UNKNOWN},
      {{.end = 50}, 0, 9, SEQLOC_WHOLE, 0},
      {{.nucleotide = true}, 0, 9, SEQLOC_WHOLE, 0},
      {{.nucleotide = true, .strand = STRAND_MINUS}, 0, 9, SEQLOC_INT, STRAND_MINUS},
      {{.nucleotide = true, .start = 2}, 1, 9, SEQLOC_INT, STRAND_BOTH}};
  for (const Case& c : cases) {
    std::FILE* file = tmpfile();
    fputs(">q\nACGTAcgtAC\n", file);
    rewind(file);
    int32_t counter = 1;
    ValNode* masks = nullptr;
    SeqLoc* query = nullptr;
    // The result is the length of the whole query, 10, even where the range keeps three letters.
    EXPECT_EQ(QUORL_GetQuerySeqLoc(file, c.options, &counter, &query, &masks), 10);
    fclose(file);
    ASSERT_TRUE(query && masks);
    EXPECT_EQ(query->choice, c.choice);
    EXPECT_EQ(SeqLocStart(query), c.from);
    EXPECT_EQ(SeqLocStop(query), c.to);
    // A whole location has no interval record to look into, so the strand 0 in those cases is not
    // compared.
    if (c.choice == SEQLOC_INT) {
      EXPECT_EQ(record_of<SeqInt>(query)->strand, c.strand);
    }
    const auto* lower_case = record_of<SeqLoc>(masks);
    // The lower-case cgt lies at 5 to 7 and is reported for each case, even when the range ends
    // before it.
    EXPECT_EQ(SeqLocStart(lower_case), 5);
    EXPECT_EQ(SeqLocStop(lower_case), 7);
    Quorl_ValNodeMaskListFree(masks);
    FreeSeqLocSetComponents(query);
    SeqLocSetFree(query);
  }
}

}  // namespace
}  // namespace quorl
