/*
 * Makes proteins from coding regions of a small nucleotide record and looks for them in what the
 * record has become. The first call turns the lone sequence into a nucleotide-protein set in
 * place, the second adds a further protein to that set, and the last part asks for names alone.
 * Each step builds on the names and members left by the one before, so their order matters.
 */
#include "record_utils/edit/coding_products.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tests/seqaccess/features/annotated_record.h"

namespace quorl {
namespace {

TEST(CodingProducts, AProteinIsMadeAndJoinsTheRecord) {
  SeqEntryLoad();
  // The region from 2 to 16 is ATG GCT AAA TTT TAA; the stop codon leaves no letter, hence MAKF
  // below.
  const OwnedEntry entry = make_sequence("lcl|dna", "CCATGGCTAAATTTTAACC");
  SeqFeat* region = AnnotatedRecord::add(sequence_of(entry), SEQFEAT_CDREGION, CdRegionNew(),
                                         interval("lcl|dna", 2, 16));
  const EntityScope own(entry.get());
  ASSERT_TRUE(LoadProteinForCdRegion(region, nullptr));
  ASSERT_EQ(entry->choice, ENTRY_SET);
  const auto* set = record_of<BioseqSet>(entry.get());
  EXPECT_EQ(set->class_, SETCLASS_NUC_PROT);
  const auto* protein = record_of<Bioseq>(set->seq_set->next);
  const auto* residues = static_cast<const ByteStore*>(protein->seq_data);
  EXPECT_EQ(std::string(residues->content.begin(), residues->content.end()), "MAKF");
  EXPECT_EQ(BioseqFind(SeqLocId(region->product)), protein) << "in the record, as it is now";
  EXPECT_EQ(seqid_text(protein->id, SEQID_TEXT_FASTA_SHORT), "lcl|dna_2");
  EXPECT_FALSE(LoadProteinForCdRegion(region, nullptr));  // it has one now

  // The entry is a set by now, so the nucleotide is reached as the set's first member.
  SeqFeat* second = AnnotatedRecord::add(record_of<Bioseq>(set->seq_set), SEQFEAT_CDREGION,
                                         CdRegionNew(), interval("lcl|dna", 5, 10));
  ASSERT_TRUE(LoadProteinForCdRegion(second, parse_id("lcl|second").get()));
  EXPECT_NE(set->seq_set->next->next, nullptr);
  EXPECT_EQ(set->seq_set->next->next->next, nullptr);

  // Where the next name is taken, a number counts on.
  const SearchScope everywhere(nullptr);
  const OwnedEntry taken = make_sequence("lcl|dna_3", "A"),
                   other = make_sequence("lcl|temp_4", "A");
  const Owned<SeqId, SeqIdFree> id(MakeNewProteinId(region->location, nullptr));
  EXPECT_EQ(seqid_text(id.get(), SEQID_TEXT_FASTA_SHORT), "lcl|temp_5");
  std::vector<OwnedEntry> more;
  for (int number = 5; number < 50; ++number) {
    const std::string name = "lcl|temp_" + std::to_string(number);
    const Owned<SeqId, SeqIdFree> next(MakeNewProteinId(region->location, nullptr));
    ASSERT_EQ(seqid_text(next.get(), SEQID_TEXT_FASTA_SHORT), name);
    // A name stays taken only while its sequence lives; without this the next pass would get the
    // same number again.
    more.push_back(make_sequence(name.c_str(), "A"));
  }
}

}  // namespace
}  // namespace quorl
