/*
 * Checks that one pass over the database for several queries gives each of them what a search of
 * its own would. The fixture writes a protein database and sets up searches whose queries are
 * sequences of that database. A callback gathers the hits of all searches in hits_, which
 * take_hits sorts and empties for the next comparison. do_the_quorl_run supplies the expected hits
 * and counters, scan_together those to be checked, both with letter scores and with scores by
 * position.
 */
#include "legacy_engine/scan/joint_scan.h"

#include <gtest/gtest.h>

#include <tuple>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/sequence.h"
#include "search_core/engine/residue_codes.h"
#include "seqaccess/locations/seqloc.h"
#include "seqdb/write/sequence_input.h"
#include "tests/random_sequences.h"
#include "tests/search_core/each_form.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

// A database of families, each sequence of which is a query, too. A very long and a very short
// sequence stand behind them.
class JointScan : public InTestDirectory {
 protected:
  // These are the 60 families of four, which have ordinal ids 0 to 239. The sequences behind them
  // are subjects only.
  static constexpr int32_t kQueries = 240;
  using Hit = std::tuple<int, int, int, int, int, int, int, int>;

  JointScan() {
    std::string sequences;
    for (int i = 0; i < 60; ++i) {
      // Ancestors have 20 to 669 letters. Each member is a copy changed to its own degree with an
      // unrelated tail of 30 letters, so that related pairs range from close to faint.
      const std::string ancestor = random_.protein(20 + 11 * i);
      for (const int percent : {0, 15, 50, 70}) {
        sequences += ">lcl|" + std::to_string(i) + "_" + std::to_string(percent) + "\n" +
                     random_.mutate(ancestor, percent, 10) + random_.protein(30) + "\n";
      }
    }
    // Last comes a copy of the first sequence under a new name. It gives the first family
    // something to find behind the very long and the very short subject. The right side is
    // complete before it is appended, so substr still sees the old text.
    sequences += ">lcl|long\n" + random_.protein(40000) + "\n>lcl|short\nMKV\n" +
                 sequences.substr(0, sequences.find('>', 1)).replace(0, 5, ">lcl|again_");
    write("in.fa", sequences);
    auto options = SDMOptionsNew({.input = "in.fa", .base_name = "db", .parse_ids = true});
    FastaToQuorlDB(&*options);
    database_.reset(readdb_new("db", true));
  }

  std::unique_ptr<QuorlSearchBlk> set_up(int32_t query, bool shares_words,
                                         bool by_position = false) {
    const Owned<Bioseq, BioseqFree> sequence(readdb_get_bioseq(database_.get(), query));
    Owned<SeqLoc, SeqLocFree> whole(SeqLocIntNew(0, sequence->length - 1, 0, sequence->id));
    const OwnedOptions options(QUORLOptionNew("quorlp", true));
    // Each query has its own place to begin, so searches that are scanned together have to start
    // at different subjects.
    options->oid_from = query + 1;
    EngineQuery what;
    what.query = whole.get();
    what.program = "quorlp";
    what.database = "db";
    what.reader = database_.get();
    what.shares_words = shares_words;
    auto search = QUORLSetUpSearchByLocWithReadDbEx(what, options.get());
    // The search refers to the location after this function has returned, so it has to own it.
    // Moving the owner leaves the pointer in what.query as it was.
    search->own_query_location = std::move(whole);
    if (by_position) {
      // The profile must be in the score block before use_position_scores turns to it.
      take_profile(search.get());
      EXPECT_TRUE(use_position_scores(search.get(), *options));
    }
    // The callback writes to the fixture, so a search must not run after the fixture is gone. A
    // subject without a hit list adds nothing.
    search->results_callback = [this, query](QuorlSearchBlk* found) {
      if (!found->hit_list) return 0;
      for (const QUORL_HSP* hsp : found->hit_list->hsp_array) {
        hits_.emplace_back(query, found->subject_oid, hsp->score, hsp->query.offset, hsp->query.end,
                           hsp->subject.offset, hsp->subject.end, hsp->query.gapped_start);
      }
      return 0;
    };
    return search;
  }

  // One that scores a little unlike the letters of the query, and so that no two positions do
  // alike.
  static void take_profile(QuorlSearchBlk* search) {
    QUORL_ScoreBlk& block = *search->score_block;
    const QUORL_SequenceBlk& query = *search->contexts[0].query;
    SQuorlScoreMatrix& rows = block.pssm.emplace(query.length).pssm;
    for (int32_t i = 0; i < query.length; ++i) {
      for (int32_t letter = 0; letter < kAminoAcidCodes; ++letter) {
        const int32_t score = block.matrix[query.sequence[i]][letter];
        // The change is -1, 0 or 1 and moves on by one letter with each position: letter 0 gets -1
        // at position 0 and 0 at position 1. kScoreMin stays as it is, so that it can still be
        // told from a real score.
        rows[i][letter] = score == kScoreMin ? score : score + (i + letter) % 3 - 1;
      }
    }
    block.kbp_psi = block.kbp_std;
  }

  static bool scan(const std::vector<std::unique_ptr<QuorlSearchBlk>>& searches) {
    std::vector<QuorlSearchBlk*> together;
    for (const auto& search : searches) together.push_back(search.get());
    return scan_together(together);
  }

  std::vector<Hit> take_hits() {
    // A joint scan mixes the hits of its queries, so they are put in order of query and subject.
    // The sort is stable and keeps the hits of one pair in the order of the search, which is
    // thereby compared, too.
    std::ranges::stable_sort(
        hits_, {}, [](const Hit& hit) { return std::pair(std::get<0>(hit), std::get<1>(hit)); });
    return std::exchange(hits_, {});
  }

  testing::RandomSequences random_;
  OwnedReadDB database_;
  std::vector<Hit> hits_;  // those of a subject in the order in which the search has them
};

TEST_F(JointScan, FindsWhatEachSearchFindsAlone) {
  for (const bool by_position : {false, true}) {
    for (int32_t i = 0; i < kQueries; ++i) do_the_quorl_run(set_up(i, false, by_position).get());
    const std::vector<Hit> alone = take_hits();
    EXPECT_GT(alone.size(), 300);
    for (const int32_t together : {1, 7, 50}) {
      for (int32_t i = 0; i < kQueries; i += together) {
        std::vector<std::unique_ptr<QuorlSearchBlk>> searches;
        // The last group may be smaller: by sevens, 34 groups are full and 2 queries remain.
        for (int32_t k = i; k < std::min(i + together, kQueries); ++k) {
          searches.push_back(set_up(k, true, by_position));
        }
        EXPECT_TRUE(scan(searches));
      }
      EXPECT_EQ(take_hits(), alone) << together << " " << by_position;
    }
  }
}

TEST_F(JointScan, CountsWhatEachSearchDoesAlone) {
  const auto set_up_to_count = [this](int32_t query, bool shares_words, bool by_position) {
    auto search = set_up(query, shares_words, by_position);
    // Only the counters matter here, so no hits are gathered. The start is set back to 0, which
    // gives all searches the same range of subjects.
    search->results_callback = nullptr;
    search->parameters.first_db_seq = 0;
    return search;
  };
  const auto counts = [](const QuorlSearchBlk& search) {
    const SearchCounters& all = search.counters;
    return std::tuple(all.second_pass_hits, all.second_pass_extensions,
                      all.second_pass_good_extensions, all.sequences_better);
  };
  for (const bool by_position : {false, true}) {
    for (const int32_t together : {1, 3}) {
      // All searches are set up within the function, so that no counters are carried from one form
      // to the next.
      testing::with_each_form([&] {
        std::vector<std::unique_ptr<QuorlSearchBlk>> searches;
        for (int32_t i = 0; i < together; ++i) {
          searches.push_back(set_up_to_count(100 + i, true, by_position));
        }
        EXPECT_TRUE(scan(searches));
        for (int32_t i = 0; i < together; ++i) {
          const auto alone = set_up_to_count(100 + i, false, by_position);
          do_the_quorl_run(alone.get());
          // Without any extensions, equal counters would prove little.
          EXPECT_GT(alone->counters.second_pass_extensions, 0);
          EXPECT_EQ(counts(*searches[i]), counts(*alone)) << together << " " << by_position;
        }
      });
    }
  }
}

TEST_F(JointScan, KeepsToTheSubjectsOfEachSearch) {
  std::vector<std::unique_ptr<QuorlSearchBlk>> searches;
  // Queries 0 and 4 are the first members of the first two families, and 1 and 5 are their closest
  // relatives.
  for (const int32_t query : {0, 4}) searches.push_back(set_up(query, true));
  // Only the first search is limited, to subject 1. It must then have a single hit, while the
  // second still finds subject 5 in the same scan.
  searches.front()->thread_info->allowed_oids = [] {
    auto subjects = OIDListNew(10);
    OIDListAdd(subjects.get(), 1);
    return subjects;
  }();
  EXPECT_TRUE(scan(searches));
  std::vector<std::pair<int, int>> pairs;
  for (const Hit& hit : take_hits()) pairs.emplace_back(std::get<0>(hit), std::get<1>(hit));
  EXPECT_EQ(std::ranges::count(pairs, 0, &std::pair<int, int>::first), 1);
  EXPECT_TRUE(std::ranges::count(pairs, std::pair(0, 1)));
  EXPECT_TRUE(std::ranges::count(pairs, std::pair(4, 5)));
}

}  // namespace
}  // namespace quorl
