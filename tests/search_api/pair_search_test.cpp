/*
 * Checks the comparison of two sequences or sets of them, from the choice of options to the
 * alignments returned. The first tests only turn summary settings into search options and look at
 * the values chosen. The later ones make entries, search them through the public calls and look at
 * programs, hits and errors. The last two work on the source of subjects itself, one by replacing
 * its copy function to force a failure in the middle of a search. The fixture keeps the genetic
 * codes loaded for as long as a test runs.
 */
#include "search_api/pair_search.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <new>
#include <thread>
#include <utility>

#include "objects/alignment.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "search_api/genetic_codes.h"
#include "search_api/hit_alignments.h"
#include "search_api/location_source.h"
#include "search_api/run_search.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_api/tabular_stream.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "seqaccess/records/align_scores.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

class PairSearch : public ::testing::Test {
 protected:
  PairSearch() { GeneticCodeSingletonInit(); }
  ~PairSearch() override { GeneticCodeSingletonFini(); }

  Owned<SQuorlOptions, SQuorlOptionsFree> options_for(const QUORL_SummaryOptions& settings,
                                                      int32_t query_length) {
    // No entry is made for this query; the location alone gives its length. The status is kept in
    // the fixture, because a failure returns no options to look at.
    const OwnedLocation query(interval("lcl|query", 0, query_length - 1));
    SQuorlOptions* options = nullptr;
    status_ =
        Quorl_SearchOptionsFromSummaryOptions(settings, query.get(), summary_.get(), &options);
    return Owned<SQuorlOptions, SQuorlOptionsFree>(options);
  }

  Owned<Quorl_SummaryReturn, Quorl_SummaryReturnFree> summary_{Quorl_SummaryReturnNew()};
  int16_t status_ = 0;
  testing::RandomSequences random_;
};

TEST_F(PairSearch, LongNucleotidesHaveWordsOfTheirOwn) {
  struct Case {
    QUORL_SummaryOptions settings;
    int32_t query_length, table, word_size, template_length, method;
  };
  // Long queries get the table for large words, with 11 letters spread over a template of 21,
  // unless a hint or a given value says otherwise. Asking for long words gives 28 letters without
  // a template, and so does the greedy method with no word size given. With 11 letters given as
  // well, the template comes back and the preliminary method is no longer greedy.
  for (const Case& c : {
           Case{{}, 10000, eStandardNaTable, 11, 0, kExtendDynamicProgramming},
           {{}, 20000, eLargeWordNaTable, 11, 21, kExtendGreedy},
           {{.word_size = 12, .gapped = false}, 20000, eLargeWordNaTable, 12, 21, 0},
           {{.hint = kLongWordsForLong}, 20000, eLargeWordNaTable, 28, 0, kExtendGreedy},
           {{.hint = kUsualWords}, 20000, eStandardNaTable, 11, 0, kExtendDynamicProgramming},
           {{.hint = kUsualWords, .greedy = true}, 50, eLargeWordNaTable, 28, 0, kExtendGreedy},
           {{.hint = kUsualWords, .word_size = 11, .greedy = true},
            50,
            eLargeWordNaTable,
            11,
            21,
            kExtendDynamicProgramming},
       }) {
    QUORL_SummaryOptions settings = c.settings;
    // The cases leave the program out, as it is the same for all of them.
    settings.program = kPairQuorln;
    const auto options = options_for(settings, c.query_length);
    ASSERT_TRUE(options);
    EXPECT_EQ(options->lookup_options->table_kind, c.table);
    EXPECT_EQ(options->lookup_options->word_size, c.word_size);
    EXPECT_EQ(options->lookup_options->template_length, c.template_length);
    EXPECT_EQ(options->ext_options->prelim_method, c.method);
  }
}

TEST_F(PairSearch, SettingsThatAreNotGivenFollowTheOthers) {
  // The gap cost comes from the matrix that was named, since none is given here.
  EXPECT_EQ(options_for({.program = kPairQuorlp, .matrix = "PAM30"}, 100)->score_options->gap_open,
            9);
  // A single hit is enough to start an extension, so there is no window in which to look for a
  // second one.
  EXPECT_EQ(options_for({.program = kPairQuorlp, .hit_mode = kOneHit}, 9)->word_options->window, 0);
  EXPECT_FALSE(options_for({.program = kPairUndecided}, 100));
  // Belongs to the call just before; each call to options_for overwrites it.
  EXPECT_EQ(status_, -1);
  EXPECT_FALSE(options_for({.program = kPairQuorln, .strand = 4}, 100));
  EXPECT_EQ(status_, -2);
}

TEST_F(PairSearch, TheProgramFollowsFromTheMolecules) {
  const std::string protein = random_.protein(120);
  const OwnedEntry one = make_sequence("lcl|one", protein, false);
  const OwnedEntry two = make_sequence("lcl|two", protein, false);
  // The gene codes for the same protein, so the translated searches have a full match to find.
  const OwnedEntry gene = make_sequence("lcl|gene", testing::coding_dna(protein));
  struct Case {
    const OwnedEntry &first, &second;
    int32_t program;  // the only one that may be asked for
    uint8_t segments;
  };
  // The order of the molecules matters: nucleotide against protein and protein against nucleotide
  // are different programs. Translated searches give SEGS_STD records, as their rows count in
  // different units.
  for (const Case& c : {Case{one, two, kPairQuorlp, SEGS_DENSEG},
                        {gene, one, kPairQuorlx, SEGS_STD},
                        {one, gene, kPairTquorln, SEGS_STD},
                        {gene, gene, kPairQuorln, SEGS_DENSEG}}) {
    // Leaving the program open and naming the right one have to lead to the same kind of result.
    for (int32_t asked : {int32_t{kPairUndecided}, c.program}) {
      SeqAlign* found = nullptr;
      EXPECT_EQ(QUORL_TwoSequencesSearch({.program = asked}, sequence_of(c.first),
                                         sequence_of(c.second), &found),
                0);
      const Owned<SeqAlign, SeqAlignSetFree> aligns(found);
      ASSERT_TRUE(aligns);
      EXPECT_EQ(aligns->segtype, c.segments);
    }
    SeqAlign* none = nullptr;
    // A program that does not suit the molecules is refused, and the result pointer stays null.
    const int32_t wrong = c.program == kPairQuorlp ? kPairQuorln : kPairQuorlp;
    EXPECT_EQ(QUORL_TwoSequencesSearch({.program = wrong}, sequence_of(c.first),
                                       sequence_of(c.second), &none),
              -1);
    EXPECT_EQ(none, nullptr);
  }
}

// Each query has its own hits, each subject its own statistics.
TEST_F(PairSearch, SetsAreComparedWithEachOther) {
  const std::string a = random_.protein(150), b = random_.protein(150);
  // x comes from b, y and z come from a, so three of the six pairs are related. In z the related
  // part starts behind 60 unrelated letters.
  const OwnedEntry entries[] = {
      make_sequence("lcl|a", a, false), make_sequence("lcl|b", b, false),
      make_sequence("lcl|x", random_.mutate(b, 20), false),
      make_sequence("lcl|y", random_.mutate(a, 20), false),
      make_sequence("lcl|z", random_.protein(60) + random_.mutate(a, 20), false)};
  auto locations = [](std::initializer_list<const char*> ids) {
    ListBuilder<SeqLocSetFree> chain;
    for (const char* id : ids) chain.append(whole_location(parse_id(id).get()));
    return Owned<SeqLoc, SeqLocSetFree>(chain.release());
  };
  const auto queries = locations({"lcl|a", "lcl|b"}),
             subjects = locations({"lcl|x", "lcl|y", "lcl|z"});
  SQuorlSeqalignArray* found = nullptr;
  // The strict limit keeps chance matches between unrelated proteins out of the result.
  EXPECT_EQ(QUORL_TwoSeqLocSets({.program = kPairQuorlp, .expect = 1e-10}, queries.get(),
                                subjects.get(), nullptr, &found, nullptr, nullptr, summary_.get()),
            0);
  const Owned<SQuorlSeqalignArray, SQuorlSeqalignArrayFree> aligns(found);
  ASSERT_TRUE(aligns);
  std::vector<std::string> names;
  for (int query : {0, 1}) {
    // The array has one chain for each query, in the order of the locations; a query without hits
    // would have an empty one.
    for (const SeqAlign& align : each(aligns->array[query])) {
      names.push_back(seqid_text(TxGetQueryIdFromSeqAlign(&align), SEQID_TEXT_FASTA_SHORT) + " " +
                      seqid_text(TxGetSubjectIdFromSeqAlign(&align), SEQID_TEXT_FASTA_SHORT));
    }
  }
  // Sorted, so that the test does not depend on the order of hits within a query.
  std::ranges::sort(names);
  EXPECT_EQ(names, (std::vector<std::string>{"lcl|a lcl|y", "lcl|a lcl|z", "lcl|b lcl|x"}));
}

// While hits are printed as they are found, memory runs out in the thread that searches.
TEST_F(PairSearch, WhatPrintsHitsEndsBeforeAFailedSearch) {
  // Statics, because the replacement below has to be a plain function pointer and cannot capture.
  static const std::thread::id searching = std::this_thread::get_id();
  static std::atomic<bool> has_begun = false, has_ended = false;
  static SeqSrcCopier copy;
  const std::string letters = random_.dna(100);
  const OwnedEntry query = make_sequence("lcl|q", letters),
                   subject = make_sequence("lcl|s", letters);
  const OwnedLocation queries(interval("lcl|q", 0, 99)), subjects(interval("lcl|s", 0, 99));
  const OwnedSearchOptions options = new_search_options("quorln");
  const Owned<QuorlSeqSrc, QuorlSeqSrcFree> source(
      MultiSeqQuorlSeqSrcInit(subjects.get(), kQuorln));
  // The source is copied both by this thread and by the one that prints, and the thread id tells
  // them apart. The exchange keeps the real function, which the printing thread still calls.
  copy = std::exchange(source->CopyFnPtr, [](QuorlSeqSrc* made) {
    if (std::this_thread::get_id() == searching) {
      // The new object is freed here, since a copy that throws hands nothing back to its caller.
      __sfree(&made);
      // Waits until the printing thread is at work, so the failure surely comes while it runs.
      has_begun.wait(false);
      throw std::bad_alloc();
    }
    has_begun = true;
    has_begun.notify_all();
    // Gives a search that does not wait for its printing thread the time to return too early,
    // which the last check would then show.
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    has_ended = true;
    return copy(made);
  });
  const Owned<std::FILE, Qel_FileClose> file(std::tmpfile());
  const Owned<QuorlTabularFormatData, QuorlTabularFormatDataFree> tabular(
      QuorlTabularFormatDataNew(file.get(), nullptr, queries.get(), kTabularLines, true));
  EXPECT_THROW(Quorl_RunSearch(queries.get(), nullptr, source.get(), nullptr, options.get(),
                               tabular.get(), nullptr, nullptr, summary_.get()),
               std::bad_alloc);
  // False would mean that the exception left the search while the other thread was still using the
  // source and the file.
  EXPECT_TRUE(has_ended);
}

TEST_F(PairSearch, CopiesOfASourceShareItsSubjects) {
  const OwnedEntry one = make_sequence("lcl|one", "ACGTACGTAC"),
                   two = make_sequence("lcl|two", "TTTT");
  const OwnedLocation subjects(interval("lcl|one", 2, 7, STRAND_MINUS));
  subjects->next = interval("lcl|two", 0, 3);
  QuorlSeqSrc* source = MultiSeqQuorlSeqSrcInit(subjects.get(), kQuorln);
  QuorlSeqSrc* copy = QuorlSeqSrcCopy(source);
  // The copy is used after the original is gone, so what they share must live as long as the last
  // of them.
  QuorlSeqSrcFree(source);
  EXPECT_EQ(QuorlSeqSrcGetNumSeqs(copy), 2);
  // Places 2 to 7 are six letters and the second subject has four, which makes the average 5.
  EXPECT_EQ(QuorlSeqSrcGetMaxSeqLen(copy), 6);
  EXPECT_EQ(QuorlSeqSrcGetAvgSeqLen(copy), 5);
  // The total is given as 0 and not as the 10 letters of both subjects.
  EXPECT_EQ(QuorlSeqSrcGetTotLen(copy), 0);
  QuorlSeqSrcIterator* iterator = QuorlSeqSrcIteratorNew();
  // After the last subject the iterator stays at its end, however often it is asked.
  for (const int32_t oid : {0, 1, -1, -1}) {
    EXPECT_EQ(QuorlSeqSrcIteratorNext(copy, iterator), oid);
  }
  QuorlSeqSrcIteratorFree(iterator);
  // Zeroed, so the first request is for subject 0 and starts without a sequence block.
  QuorlSeqSrcGetSeqArg request{};
  request.encoding = kEncodingQuorlna;
  EXPECT_EQ(QuorlSeqSrcGetSequence(copy, &request), kSeqSrcSuccess);
  // GTACGT on the other strand is ACGTAC.
  EXPECT_EQ(std::vector<uint8_t>(request.seq->sequence, request.seq->sequence + 6),
            (std::vector<uint8_t>{0, 1, 2, 3, 0, 1}));
  // The block stays in the request and is used again by the next one; it is freed once, at the
  // end.
  QuorlSeqSrcReleaseSequence(copy, &request);
  // One past the last subject, which is answered as the end and not as an error.
  request.oid = 2;
  EXPECT_EQ(QuorlSeqSrcGetSequence(copy, &request), kSeqSrcEnd);
  QuorlSequenceBlkFree(request.seq);
  QuorlSeqSrcFree(copy);
  // The second location was hung on by hand. It is freed and unlinked here, so that the owner of
  // the first is left with that one alone.
  SeqLocFree(subjects->next);
  subjects->next = nullptr;
}

}  // namespace
}  // namespace quorl
