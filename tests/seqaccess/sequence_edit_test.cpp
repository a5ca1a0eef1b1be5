/*
 * Checks that deleting from and inserting into a sequence keeps its letters and its features in
 * step. Each test builds a small annotated record, edits it and compares the letters, or the
 * locations written as text, with what is expected. One test does this with random genes, others
 * with hand-made tables of positions, reading frames and copied features. Positions passed to the
 * calls start at 0 and include both ends, while the location texts start at 1. The last tests
 * cover refused edits and bases read from text.
 */
#include "seqaccess/records/sequence_edit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <string>

#include "objects/general.h"
#include "objmgr/registry.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqaccess/residues/translate.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/random_records.h"

namespace quorl {
namespace {

std::string letters_of(const SeqLoc* location) { return streamed_letters(location, 0); }
std::string all_letters(Bioseq* sequence) {
  return letters_of(OwnedLocation(whole_location(sequence->id)).get());
}
// The letters are written raw, so length and alphabet must describe them as letters before
// BioseqConvert reads them. The sequence must already own a ByteStore.
void set_letters(Bioseq* sequence, const std::string& letters, uint8_t alphabet) {
  auto* data = static_cast<ByteStore*>(sequence->seq_data);
  data->content.assign(letters.begin(), letters.end());
  sequence->length = int32_t(letters.size());
  sequence->seq_data_type = SEQCODE_IUPACNA;
  BioseqConvert(sequence, alphabet);
}

// A feature marked partial gets '!' behind its location, so the flag is compared along with the
// positions.
std::string locations_of(Bioseq* sequence) {
  std::string text;
  each_feature(sequence->annot, [&](const SeqFeat& feature) {
    text += location_text(feature.location) + (feature.partial ? "! " : " ");
  });
  return text;
}

// Random exons of one strand in their order, for a gene.
SeqLoc* random_exons(RandomRecords& random, int32_t length) {
  const bool minus = random.below(2) == 0;
  std::vector<SeqLoc*> exons;
  for (int32_t at = random.below(length / 2); at < length - 3 && exons.size() < 4;) {
    const int32_t end = std::min(length - 1, at + random.below(40));
    exons.push_back(on_dna(at, end, minus ? STRAND_MINUS : STRAND_PLUS));
    // At least one base stays free between two exons: after an end at 20 the next one starts at 22
    // or later.
    at = end + 2 + random.below(30);
  }
  // The exons were made from left to right, but a gene on the minus strand begins with its
  // rightmost one.
  if (minus) std::ranges::reverse(exons);
  ListBuilder<SeqLocSetFree> chain;
  for (SeqLoc* exon : exons) chain.append(exon);
  return ValNodeAddPointer(nullptr, SEQLOC_MIX, chain.release());
}

// What is left of a gene when it loses some of the sequence's letters; those are lower case.
std::string capitals(std::string letters) {
  std::erase_if(letters, [](char c) { return c >= 'a' && c <= 'z'; });
  return letters;
}

TEST(EditedSequences, KeepTheLettersOfTheirFeatures) {
  RandomRecords random(7);
  for (int run = 0; run < 300; ++run) {
    const AnnotatedRecord record(10);
    Bioseq* dna = record.dna;
    const std::string before = random.bases(100 + random.below(200));
    const uint8_t alphabets[] = {SEQCODE_IUPACNA, SEQCODE_ZORV2NA, SEQCODE_ZORV4NA};
    // The alphabet changes with run % 3 and the kind of edit with run % 2, so six runs in a row
    // combine all of them.
    set_letters(dna, before, alphabets[run % 3]);
    for (int i = 0; i < 5; ++i) record.gene(random_exons(random, dna->length), "gene");
    std::vector<std::string> genes;
    const int32_t from = random.below(dna->length), to = from + random.below(dna->length - from);
    const bool split = random.below(2) == 0, inserts = run % 2 == 0;

    if (inserts) {
      // The genes are read before the edit, in the order in which they are compared afterwards.
      each_feature(dna->annot, [&](SeqFeat& gene) { genes.push_back(letters_of(gene.location)); });
      const std::string inserted = random.bases(1 + random.below(20));
      const OwnedEntry source = make_sequence("lcl|source", inserted);
      ASSERT_TRUE(BioseqInsert(sequence_of(source)->id, 0, kToLastResidue, STRAND_PLUS, dna->id,
                               from, false, true, split));
      EXPECT_EQ(all_letters(dna), before.substr(0, from) + inserted + before.substr(from));
    } else {
      // The letters that go stand in lower case, as masked ones do in no stored alphabet; so the
      // genes are read from a text.
      std::string marked = before;
      for (int32_t i = from; i <= to; ++i) marked[size_t(i)] = to_lower(marked[size_t(i)]);
      each_feature(dna->annot, [&](SeqFeat& gene) {
        std::string letters;
        for (const SeqLoc& exon : parts_of(gene.location)) {
          std::string piece = marked.substr(size_t(SeqLocStart(&exon)), size_t(SeqLocLen(&exon)));
          // Letters are taken out of each exon before it is turned round, so the exons keep their
          // order and their strand.
          piece = capitals(piece);
          letters += SeqLocStrand(&exon) == STRAND_MINUS ? reverse_complement(piece) : piece;
        }
        // A gene that loses all its letters is expected to disappear, so it gets no entry; the
        // count at the end of the run checks this.
        if (!letters.empty()) genes.push_back(letters);
      });
      ASSERT_TRUE(BioseqDelete(dna->id, from, to, true, split));
      EXPECT_EQ(all_letters(dna), capitals(marked));
    }
    size_t i = 0;
    each_feature(dna->annot, [&](SeqFeat& gene) {
      // This leaves just the current call of the lambda, before genes[i] is read out of range.
      ASSERT_LT(i, genes.size());
      const std::string letters = letters_of(gene.location);
      // Without splitting, an insertion inside an exon becomes part of it, so the gene may grow,
      // but exactly by the number of inserted letters. An insertion outside the exons must leave
      // the letters as they were.
      if (inserts && !split && letters.size() > genes[i].size()) {
        EXPECT_EQ(letters.size() - genes[i].size(), size_t(dna->length) - before.size());
      } else {
        EXPECT_EQ(letters, genes[i]);
      }
      ++i;
    });
    EXPECT_EQ(i, genes.size());
  }
}

TEST(EditedSequences, MoveShrinkAndSplitTheirFeatures) {
  // Each case needs a fresh record because the edit changes it. The gene from 10 to 39 is the one
  // on the minus strand.
  const auto record_with_genes = [] {
    auto record = std::make_unique<AnnotatedRecord>(100);
    for (const auto& [from, to] : {std::pair(0, 19), {10, 39}, {25, 34}, {50, 59}}) {
      record->gene(on_dna(from, to, from == 10 ? STRAND_MINUS : STRAND_PLUS), "gene");
    }
    record->coding(on_dna(60, 89), "lcl|protein");
    return record;
  };
  struct Case {
    int32_t from, to;  // removed, or for `to` 0: ten residues inserted before `from`
    bool split;
    const char* locations;
  };
  // Deleting 25 to 34 removes the third gene, which is exactly that range, and shortens the second
  // from 10-39 to 10-29, written c30-11; with split it falls into two parts at the cut. Deleting
  // 15 to 29 cuts the end of the first gene and the start of the third, so both become partial,
  // whereas the second loses inner letters and stays complete.
  const Case cases[] = {
      {25, 34, false, "lcl|dna:1-20 lcl|dna:c30-11 lcl|dna:41-50 lcl|dna:51-80 "},
      {25, 34, true, "lcl|dna:1-20 (lcl|dna:c30-26, c25-11) lcl|dna:41-50 lcl|dna:51-80 "},
      {15, 29, false, "lcl|dna:1->15! lcl|dna:c25-11 lcl|dna:<16-20! lcl|dna:36-45 lcl|dna:46-75 "},
      {30, 0, false, "lcl|dna:1-20 lcl|dna:c50-11 lcl|dna:26-45 lcl|dna:61-70 lcl|dna:71-100 "},
      {30, 0, true,
       "lcl|dna:1-20 (lcl|dna:c50-41, c30-11) (lcl|dna:26-30, 41-45) lcl|dna:61-70 "
       "lcl|dna:71-100 "},
  };
  const OwnedEntry source = make_sequence("lcl|source", "CCCCCCCCCC");
  for (const Case& test : cases) {
    const auto record = record_with_genes();
    // The features are indexed first so that the check below shows that the edit has made the
    // index invalid.
    record->index();
    const SeqId* id = record->dna->id;
    ASSERT_TRUE(test.to == 0 ? BioseqInsert(sequence_of(source)->id, 0, 9, STRAND_PLUS, id,
                                            test.from, true, true, test.split)
                             : BioseqDelete(id, test.from, test.to, true, test.split));
    EXPECT_EQ(locations_of(record->dna), test.locations);
    EXPECT_EQ(SeqMgrFeaturesAreIndexed(record->entity()), 0);
  }
}

TEST(EditedSequences, GoOnInTheReadingFrame) {
  for (int32_t lost = 1; lost < 9; ++lost) {
    const AnnotatedRecord record(10);
    set_letters(record.dna, "AAATGGCTTGTGATGAATTTTAA", SEQCODE_ZORV2NA);
    // Two bases stand before the coding region, so its codons start at 2, 5, 8 and 11. The
    // exception on the fourth codon turns its D into W.
    SeqFeat* coding = record.coding(on_dna(2, 22));  // MACDEF*
    auto* exception = CodeBreakNew();
    exception->loc = on_dna(11, 13);
    exception->aa.choice = CODEBREAK_ZORVEAA;
    exception->aa.value.int_value = 'W';
    record_of<CdRegion>(coding->data)->code_break = exception;
    // Removes the two leading bases and the first `lost` bases of the coding region. A codon that
    // is cut gives no amino acid, and the rest must stay in frame: for 4 lost, (4 + 2) / 3 = 2
    // letters go and CWEF is left. At most 8 are lost, so the fourth codon and its exception
    // remain and must move along.
    ASSERT_TRUE(BioseqDelete(record.dna->id, 0, 1 + lost, true, false));
    const Owned<ByteStore, Qel_BSFree> protein(ProteinFromCdRegion(coding, false));
    const std::string letters(protein->content.begin(), protein->content.end());
    EXPECT_EQ(letters, std::string("MACWEF").substr(size_t(lost + 2) / 3)) << lost;
  }
}

TEST(EditedSequences, TakeTheFeaturesOfWhatIsInserted) {
  const AnnotatedRecord record(50);
  set_letters(record.dna, std::string(40, 'A') + "CCCCGGGTTN", SEQCODE_ZORV4NA);
  record.gene(joined(on_dna(38, 42), on_dna(45, 47)), "gene");
  const OwnedEntry entry = make_sequence("lcl|target", "ACGTACGT");
  Bioseq* target = sequence_of(entry);
  // The target starts with two bits for each base, which have no room for the N that comes in.
  BioseqConvert(target, SEQCODE_ZORV2NA);
  ASSERT_TRUE(BioseqInsert(record.dna->id, 40, kToLastResidue, STRAND_MINUS, target->id, 4, true,
                           true, false));
  EXPECT_EQ(all_letters(target), "ACGTNAACCCGGGGACGT");
  // Only 40 to 49 is copied, so the first exon is cut to 40-42 and marked open at that end. Turned
  // round, 40-42 lands on 11-13 of the target and 45-47 on 6-8, written c>14-12 and c9-7.
  EXPECT_EQ(locations_of(target), "(lcl|target:c>14-12, c9-7)! ");
  EXPECT_EQ(letters_of(static_cast<SeqFeat*>(target->annot->data)->location), "CCCGGT");

  // Into itself.
  ASSERT_TRUE(
      BioseqInsert(target->id, 0, 3, STRAND_PLUS, target->id, kBehindLast, false, true, false));
  // Source and target are the same sequence here; its first four letters come again at the end.
  EXPECT_EQ(all_letters(target), "ACGTNAACCCGGGGACGTACGT");
  ASSERT_TRUE(SeqFeatsCopy(target, record.dna, 45, 49, 0));
  // The first exon lies outside 45 to 49, so the copy keeps just the second, at 0 to 2, and is
  // open at its start.
  EXPECT_EQ(locations_of(target), "(lcl|target:c>14-12, c9-7)! lcl|target:<1-3! ");
}

TEST(EditedSequences, StayAsTheyAreWhenTheyCannotBeEdited) {
  AnnotatedRecord record(50);
  Bioseq* protein = record.add_sequence("lcl|protein", 10, false);
  Bioseq* dna = record.dna;
  const OwnedId unknown = parse_id("lcl|unknown");
  EXPECT_FALSE(BioseqDelete(unknown.get(), 0, 5, true, false));
  // The last residue is 49, so a range up to 50 is refused as a whole, as is one whose start lies
  // behind its end.
  EXPECT_FALSE(BioseqDelete(dna->id, 0, 50, true, false));
  EXPECT_FALSE(BioseqDelete(dna->id, 6, 5, true, false));
  EXPECT_FALSE(BioseqInsert(protein->id, 0, 5, STRAND_PLUS, dna->id, 0, true, true, false));
  // Position 51 leaves a hole behind the 50 residues.
  EXPECT_FALSE(BioseqInsert(dna->id, 0, 5, STRAND_PLUS, dna->id, 51, true, true, false));
  // As a delta sequence the protein makes the deletion fail, although the part on the DNA could be
  // removed.
  protein->repr = REPR_DELTA;
  EXPECT_FALSE(SeqDeleteByLoc(
      OwnedLocation(joined(on_dna(1, 2), interval("lcl|protein", 0, 1))).get(), true, false));
  protein->repr = REPR_RAW;
  // None of the refused calls, including the one whose first part was possible, has removed
  // anything.
  EXPECT_EQ(dna->length, 50);

  EXPECT_TRUE(SeqDeleteByLoc(
      OwnedLocation(joined(on_dna(1, 2), interval("lcl|protein", 0, 1), on_dna(2, 5))).get(), true,
      false));
  // The intervals 1-2 and 2-5 share residue 2, which is removed once: five residues go, not six.
  EXPECT_EQ(dna->length, 45);
  EXPECT_EQ(protein->length, 8);
}

TEST(EditedSequences, TakeBasesFromText) {
  const CollectedPosts posts;
  const Owned<ByteStore, Qel_BSFree> store(Qel_BSNew(10));
  AddBasesToByteStore(store.get(), "acGu");
  AddBasesToByteStore(store.get(), "xry-z 1");
  // Letters are put in upper case, U becomes T, and both x and z become N. The second call adds to
  // what the first one stored.
  EXPECT_EQ(std::string(store->content.begin(), store->content.end()), "ACGTNRYN");
  // Each character that is refused is reported and left out, and reading goes on behind it.
  EXPECT_EQ(CollectedPosts::lines(),
            "Illegal character in Bioseq [-]\nIllegal character in Bioseq [ ]\n"
            "Illegal character in Bioseq [1]\n");
}

}  // namespace
}  // namespace quorl
