/*
 * Checks how HSPs are scored again once the ambiguous letters of the subject are known. The packed
 * database has two bits a letter and holds an A for each N, so the HSPs are added with the scores
 * they would have without ambiguities. Reevaluation reads the true letters from the database, then
 * lowers, shortens or drops the HSPs in the search, for nucleotides as well as for translated
 * subjects.
 */
#include "legacy_engine/scan/ambiguities.h"

#include <gtest/gtest.h>

#include "search_core/engine/residue_codes.h"
#include "tests/legacy_engine/hand_made_search.h"
#include "tests/random_sequences.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

using testing::HandMadeSearch;

class Ambiguities : public InTestDirectory {
 protected:
  // A database of one sequence; each N is stored as an A.
  static OwnedReadDB database_of(const std::string& letters) {
    // Four letters go into a byte, the first in the highest bits. The extra byte is needed even
    // when the length is a multiple of four, because the last byte also tells how many letters it
    // holds.
    std::string packed(letters.size() / 4 + 1, '\0');
    std::string list;
    uint32_t count = 0;
    for (size_t i = 0; i < letters.size(); ++i) {
      const size_t base = std::string("ACGT").find(letters[i]);
      if (base == std::string::npos) {
        // Each N has a word of its own, even within a run: code 15 in the top four bits and the
        // position in the low ones. Position 50 gives 0xF0000032.
        list += number(15u << 28 | static_cast<uint32_t>(i));
        ++count;
      } else {
        packed[i / 4] |= static_cast<char>(base << (6 - 2 * (i % 4)));
      }
    }
    // At most three letters are in the last byte, so its two lowest bits are free for the count.
    packed.back() |= static_cast<char>(letters.size() % 4);
    write_volume("n", false, {{{{"lcl|a", "x"}}, packed, count > 0 ? number(count) + list : ""}});
    return OwnedReadDB(readdb_new("n", false));
  }
  testing::RandomSequences random_;
};

TEST_F(Ambiguities, MakeNucleotideHspsShorterOrLetThemGo) {
  const std::string letters = random_.dna(200);
  std::vector<uint8_t> query;
  for (const char letter : letters) query.push_back(IUPACNA_TO_QUORLNA[uint8_t(letter)]);
  std::string subject = letters;
  subject.replace(150, 20, 20, 'N');
  subject[50] = 'N';

  HandMadeSearch search(kLegacyQuorln);
  search.database = database_of(subject);
  search.contexts[0].query->sequence = query.data();
  // A match scores 5 and an N costs 4. The first HSP gets 99 * 5 - 4 = 491. The second loses
  // letters 150 to 169 and keeps 40 * 5 = 200. The third has two matches before the run, worth 10,
  // and falls below this cutoff.
  search.parameters.cutoff_s2 = 100;
  search.add(500, {0, 100, 1}, {0, 100, 1});      // one N in it
  search.add(300, {110, 170, 1}, {110, 170, 1});  // ends in many
  search.add(110, {148, 170, 1}, {148, 170, 1});  // nothing but them
  EXPECT_EQ(QuorlReevaluateWithAmbiguities(&search, 0), 0);
  ASSERT_EQ(search.hsps().size(), 2u);
  EXPECT_EQ(search.hsps()[0]->score, 99 * 5 - 4);
  EXPECT_EQ(search.hsps()[0]->num_ident, 99);
  // The ratio is compared because the e-value itself is far too small for an absolute tolerance.
  EXPECT_NEAR(search.hsps()[0]->evalue / (1e10 * std::exp(-0.3 * 491)), 1, 1e-9);
  EXPECT_EQ(search.hsps()[1]->score, 200);
  EXPECT_EQ(search.hsps()[1]->query.end, 150);
  EXPECT_EQ(search.hsps()[1]->subject.length, 40);

  search.add(500, {180, 201, 1}, {180, 201, 1});
  EXPECT_EQ(QuorlReevaluateWithAmbiguities(&search, 0), 1) << "behind the end of the subject";
}

TEST_F(Ambiguities, AreTranslatedInEveryFrame) {
  const std::string letters = random_.protein(60);
  const std::string residues = protein(letters);
  const std::string gene = testing::coding_dna(letters);
  std::vector<uint8_t> code;
  for (const char letter : testing::kStandardCodons) {
    code.push_back(AMINOACID_TO_ZORVSTDAA[uint8_t(letter)]);
  }
  for (const int16_t frame : {1, 2, 3, -1, -2, -3}) {
    // The 30 letters in front are ten codons, so letter i of the query is residue i + 10 of the
    // translation, and 5 to 55 meets 15 to 65. The first |frame| - 1 letters shift the gene into
    // its frame.
    std::string strand = random_.dna(std::abs(frame) - 1 + 30) + gene + random_.dna(7);
    strand.replace(strand.size() - 7 - 3 * 20, 3, "NNN");  // the codon of letter 40
    HandMadeSearch search(kLegacyTquorln);
    // For a minus frame the database has the reverse complement, so that reading its other strand
    // gives the gene again.
    search.database = database_of(frame > 0 ? strand : testing::reverse_complement(strand));
    search.db_genetic_code = code.data();
    search.subject.length = static_cast<int32_t>(strand.size());
    search.contexts[0].query->sequence = reinterpret_cast<const uint8_t*>(residues.data());
    search.parameters.cutoff_s2 = 50;
    search.add(250, {5, 55}, {15, 65, frame});
    EXPECT_EQ(QuorlReevaluateWithAmbiguities(&search, 0), 0);
    ASSERT_EQ(search.hsps().size(), 1u) << frame;
    // Of 50 codons one is unknown, which makes 250 into 49 * 5 - 4 = 241.
    EXPECT_EQ(search.hsps()[0]->score, 49 * 5 - 4);
    EXPECT_EQ(search.hsps()[0]->num_ident, 49);
  }
}

}  // namespace
}  // namespace quorl
