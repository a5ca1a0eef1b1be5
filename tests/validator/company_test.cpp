// Records that are validated beside others of the same names, and by several threads.
#include <gtest/gtest.h>

#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "tests/discrepancy/one_gene_record.h"
#include "tests/record_utils/company.h"
#include "tests/validator/findings.h"
#include "validator/texts.h"

namespace quorl {
namespace {

// The protein lacks a residue, and an alignment has unlike rows.
std::string faulty_record() {
  // Length and residues shrink together, from 99 to 98, so the protein agrees with itself and is
  // only shorter than its gene demands.
  std::string text = with_change(one_gene_record(), "length 99, seq-data zorveaa \"MA",
                                 "length 98, seq-data zorveaa \"M");
  // Positions count from 0, so the last of 98 residues is 97. Left at 98, the feature would reach
  // beyond the end of the protein.
  text = with_change(text, "from 0, to 98", "from 0, to 97");
  // Cutting at the last closing brace reopens the outermost set, so the annotation can follow as
  // one more member; the final "}" below closes it again. The two rows of the alignment are bases
  // 0 to 299 and 600 to 899 of the same sequence.
  text.resize(text.rfind('}'));
  return text +
         ", annot { { data align { { type partial, dim 2, segs denseg { dim 2, numseg 1, "
         "ids { local str \"dna\", local str \"dna\" }, starts { 0, 600 }, lens { 300 } } } } } } "
         "}";
}

std::string findings_in(SeqEntry* entry) {
  // Every call makes its own state, so no counts or settings pass from one validation or thread to
  // another. Alignments have to be switched on for the unlike rows to be looked at.
  const OwnedState state(ValidStructNew());
  state->validateAlignments = true;
  return findings(state.get(), entry);
}

TEST(Company, OfTheSameNamesChangesNoFinding) {
  // The coding region still names "prot" as its product while the protein is now called "lost". A
  // lookup that strays into a neighbour with the same names could find a "prot" there and change
  // the findings.
  const std::string lacks_protein =
      with_change(with_change(one_gene_record(), "product whole", "partial TRUE, product whole"),
                  "id { local str \"prot\"", "id { local str \"lost\"");
  for (const std::string& text : {faulty_record(), lacks_protein}) {
    expect_same_in_company(text, namesake_record(),
                           [](SeqEntry* entry, auto) { return findings_in(entry); });
  }
}

template <class Ask>
std::vector<std::string> answers_in_eight_threads(Ask ask) {
  // All eight places exist before the first thread starts, so none of them moves. Each thread
  // writes to its own place and needs no lock, but `ask` is shared and must bear being called by
  // several threads at once.
  std::vector<std::string> answers(8);
  std::vector<std::thread> threads;
  for (std::string& own : answers) threads.emplace_back([&] { own = ask(); });
  // The threads hold references to `answers` and `ask`, so all must have ended before this
  // function returns.
  for (std::thread& thread : threads) thread.join();
  return answers;
}

TEST(Company, OfOtherThreadsWithTheSameNamesChangesNoFinding) {
  // Each call reads a record of its own, a temporary that lives until findings_in has returned.
  const auto check = [] { return findings_in(RecordInMemory(faulty_record(), true).entry()); };
  // This answer is found before any other thread runs and serves as the measure for the eight.
  const std::string alone = check();
  for (const std::string& found : answers_in_eight_threads(check)) EXPECT_EQ(found, alone);
}

TEST(Company, OfOtherThreadsMayShareTheRecord) {
  // Here there is one record for all threads, and only the states are separate. It outlives the
  // threads, which are joined before the answers come back.
  const TextRecord record(faulty_record());
  const auto check = [&] {
    const OwnedState state(ValidStructNew());
    state->spellCheckCallback = SpellCallBack;
    // The word is a writable local array, so each call hands its own copy to the callback and
    // threads share no buffer.
    state->spellCheckFunc = [](char* text, ValidStruct::SpellCallback unknown) -> char* {
      char word[] = "synthase";
      if (std::string_view(text).find(word) != std::string_view::npos) unknown(word);
      return nullptr;
    };
    return findings(state.get(), record.entry());
  };
  const std::vector<std::string> found = answers_in_eight_threads(check);
  // The measure is taken anew for each answer, after the threads have ended, so it would also show
  // if sharing had left the record altered.
  for (const std::string& one : found) EXPECT_EQ(one, check());
}

}  // namespace
}  // namespace quorl
