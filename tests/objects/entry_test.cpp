/*
 * Reads sequence entries from text and checks what is left when one sequence is asked for with
 * some or none of the sets around it. Small helpers build the pieces of one nested text, which is
 * parsed anew for each request and filtered while it is read. Results are compared as text, so an
 * expectation shows both what was kept and what was dropped. Broken members, labels and a first
 * read by several threads at once have tests of their own.
 */
#include "objects/entry.h"

#include <atomic>
#include <thread>
#include <vector>

#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/entry_selection.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

using Entries = RecordTest;
using Entry = Parsed<SeqEntry, SeqEntryFree>;

// The molecule doubles as the title, so a result tells which descriptors are the sequence's own.
std::string sequence(const std::string& id, const char* mol, int length) {
  return "seq { id { " + id + " } , descr { title \"" + std::string(mol) +
         "\" } , inst { repr virtual , mol " + mol + " , length " + std::to_string(length) + " } }";
}
std::string feature_on(const char* id) {
  return std::string("{ data comment NULL , location whole ") + id + " }";
}
// A nucleotide with its protein, beside another sequence, in a publication set.
std::string nested_entry() {
  // Each level has a title but only the outer set has a comment, which tells an inherited
  // descriptor from a hidden one. The first table has a feature on each of two sequences, the
  // second has one on kx 9 alone, so a request for kx 2 has to thin out one table and drop the
  // other.
  return "Seq-entry ::= set { class pub-set , descr { title \"outer\" , comment \"outer\" } , "
         "seq-set { " +
         sequence("kx 9", "dna", 50) +
         " ,\n set { class nuc-prot , descr { title \"pair\" } , seq-set { " +
         sequence("embl { accession \"X1\" }", "dna", 90) + " ,\n" + sequence("kx 2", "aa", 300) +
         " } } } ,\n annot { { data ftable { " + feature_on("kx 9") + " , " + feature_on("kx 2") +
         " } } , { data ftable { " + feature_on("kx 9") + " } } } }";
}

// The wanted identifier is parsed first and stays alive while the entry is read against it. A null
// entry becomes "none", so a miss can be compared like any other result.
std::string got(const char* id, int16_t retcode) {
  const Parsed<SeqId, SeqIdFree> wanted(SeqIdAsnRead, std::string("Seq-id ::= ") + id);
  const Owned<SeqEntry, SeqEntryFree> entry(read_from(nested_entry(), [&](AsnIo* in) {
    return SeqEntryAsnGet(in, nullptr, wanted.get(), retcode);
  }));
  return entry ? text_of(entry.get(), SeqEntryAsnWrite) : "none";
}

TEST_F(Entries, OneSequenceCarriesWhatTheSetsAroundItSay) {
  // The sequence keeps its own title, and those of both sets give way to it. The comment comes
  // down from the outer set because nothing nearer has one.
  EXPECT_EQ(
      got("kx 2", GET_BIOSEQ),
      "Seq-entry ::= seq { id { kx 2 } , descr { title \"aa\" , comment \"outer\" } , inst { repr "
      "virtual , mol aa , length 300 } , annot { { data ftable { " +
          feature_on("kx 2") + " } } } }");
}

TEST_F(Entries, TheInnermostSetOfTheWantedClassIsGiven) {
  const std::string pair = got("kx 2", GET_NUC_PROT_SET);
  EXPECT_EQ(
      pair.find(
          "Seq-entry ::= set { class nuc-prot , descr { title \"pair\" , comment \"outer\" }"),
      0u)
      << pair;
  EXPECT_NE(pair.find("accession \"X1\""), std::string::npos);
  // Both the sequence outside the pair and the features on it must be gone.
  EXPECT_EQ(pair.find("kx 9"), std::string::npos) << pair;
  // There is no segmented set, so the sequence comes alone.
  EXPECT_EQ(got("kx 2", GET_SEGMENTED_SET).find("Seq-entry ::= seq { id { kx 2 }"), 0u);
  EXPECT_EQ(got("kx 2", GET_PUB_SET).find("Seq-entry ::= set { class pub-set"), 0u);
  EXPECT_EQ(got("kx 2", GET_WHOLE_ENTRY), one_line(nested_entry()));
  // The loop counts through the request codes as numbers, so it covers those whose values lie from
  // GET_WHOLE_ENTRY to GET_PUB_SET.
  for (int16_t retcode = GET_WHOLE_ENTRY; retcode <= GET_PUB_SET; ++retcode) {
    EXPECT_EQ(got("kx 77", retcode), "none");
  }
}

TEST_F(Entries, ABrokenMemberFailsTheSet) {
  // The first sequence is well formed, and still no entry comes back: a set is not cut down to its
  // good members.
  EXPECT_FALSE(Entry(SeqEntryAsnRead, "Seq-entry ::= set { seq-set { " +
                                          sequence("kx 1", "dna", 5) +
                                          " , seq { id { } , inst { repr raw , mol dna } } } }"));
}

TEST_F(Entries, ASetIsNamedByItsBestSequence) {
  const auto label = [](const std::string& text, uint8_t kind) {
    Entry entry(SeqEntryAsnRead, text);
    return label_text(
        [&](char* buffer, int16_t size) { return SeqEntryLabel(entry.get(), buffer, size, kind); });
  };
  // The number behind the slash is the length that the label function returned: "pub-set: " has 9
  // characters and "emb|X1|" has 7, which makes 16. The embl accession wins over kx 9, although
  // that stands first and less deep.
  EXPECT_EQ(label(nested_entry(), 2), "pub-set: emb|X1|/16");
  EXPECT_EQ(label(nested_entry(), 0), "pub-set/7");
  EXPECT_EQ(label("Seq-entry ::= set { class parts , seq-set { } }", 2), "parts: (No Bioseqs)/19");
}

// The first to read a record makes the types of all. Run alone, this is where it happens.
TEST(EntryTypes, CanBeFirstNeededByManyThreadsAtOnce) {
  const std::string text = nested_entry();
  std::atomic<int> waiting = 8, read = 0;
  std::vector<std::thread> threads;
  // The count is copied into i before the first thread starts, so 8 threads are made even while
  // the early ones are already lowering waiting.
  for (int i = waiting; i > 0; --i) {
    threads.emplace_back([&] {
      // Each thread reports in and then spins until the last has come, so that the reads begin as
      // close together as possible.
      for (--waiting; waiting > 0;) {
      }
      const Owned<SeqEntry, SeqEntryFree> entry(
          read_from(text, [](AsnIo* in) { return SeqEntryAsnRead(in, nullptr); }));
      // The threads only count their successes; the check waits until they have been joined.
      read += entry != nullptr;
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(read, 8);
}

}  // namespace
}  // namespace quorl
