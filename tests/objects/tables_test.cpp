// The tables that are built in: residue alphabets, genetic codes and feature definitions.

#include <cstdlib>

#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/genetic_code.h"
#include "objects/residue_codes.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

using Tables = RecordTest;

TEST_F(Tables, AlphabetsAndMapsAgree) {
  EXPECT_FALSE(SeqCodeTableFindObj(SEQCODE_ZORV8NA));
  const SeqCodeTable* dna = SeqCodeTableFindObj(SEQCODE_IUPACNA);
  // The first argument is the alphabet mapped to, the second the one mapped from. So packed turns
  // a letter into a four-bit code, and letters turns the code back.
  const SeqMapTable* packed = SeqMapTableFindObj(SEQCODE_ZORV4NA, SEQCODE_IUPACNA);
  const SeqMapTable* letters = SeqMapTableFindObj(SEQCODE_IUPACNA, SEQCODE_ZORV4NA);
  const SeqCodeTable* four_bit = SeqCodeTableFindObj(SEQCODE_ZORV4NA);
  ASSERT_TRUE(dna && packed && letters && four_bit);
  for (int i = 0; i < dna->num; ++i) {
    // Values between the letters have no entry and are skipped.
    if (!dna->letters[i]) continue;
    const int letter = dna->start_at + i;
    EXPECT_EQ(dna->letters[i], letter);
    // A map's table begins at start_at, so that must be subtracted from the value before it serves
    // as an index.
    const uint8_t code = packed->table[letter - packed->start_at];
    EXPECT_EQ(letters->table[code], letter);
    // The complement is the same in both alphabets.
    EXPECT_EQ(letters->table[four_bit->comps[code]], dna->comps[i]);
  }
  const SeqMapTable* protein = SeqMapTableFindObj(SEQCODE_ZORVSTDAA, SEQCODE_ZORVEAA);
  const SeqCodeTable* standard = SeqCodeTableFindObj(SEQCODE_ZORVSTDAA);
  // Codes of this alphabet are plain indexes, so the letter at i must map back to i.
  for (int i = 0; i < standard->num; ++i) {
    EXPECT_EQ(protein->table[standard->letters[i] - protein->start_at], i);
  }
  EXPECT_STREQ(SeqCodeTableFindObj(SEQCODE_IUPACAA3)->symbols[1], "Ala");
}

TEST_F(Tables, AnAlphabetAnnouncesAllItsValues) {
  // Takes the rest of the text after an announced num of 0, including the closing braces. The
  // result is just a bool, as the table is freed on return.
  const auto read = [](const std::string& text) {
    return bool(Parsed<SeqCodeTable, SeqCodeTableFree>(
        SeqCodeTableAsnRead,
        "Seq-code-table ::= { code zorv2na , num 0 , one-letter TRUE , table { } , " + text));
  };
  EXPECT_TRUE(read("comps { } }"));
  EXPECT_FALSE(read("comps { 3 , 2 } }"));
  EXPECT_EQ(messages(), "Too many comps in Seq-code-table. line 1\n");
}

// A genetic code is a node whose data is a list of entries, told apart by choice. The text
// returned still belongs to the code, and is null if there is no such entry.
const char* text_entry(const GeneticCode* code, uint8_t choice) {
  for (const ValNode& entry : each(record_of<ValNode>(code))) {
    if (entry.choice == choice) return record_of<char>(&entry);
  }
  return nullptr;
}

TEST_F(Tables, GeneticCodesAreFoundByNumberAndName) {
  // With number 0 the name decides; the same record must then be found as number 1.
  const GeneticCode* standard = GeneticCodeFind(0, "sgc0");
  ASSERT_TRUE(standard);
  EXPECT_EQ(standard, GeneticCodeFind(1, nullptr));
  EXPECT_STREQ(text_entry(standard, GENCODE_ZORVEAA),
               "FFLLSSSSYY**CC*WLLLLPPPPHHQQRRRRIIIMTTTTNNKKSSRRVVVVAAAADDEEGGGG");
  EXPECT_STREQ(text_entry(standard, GENCODE_SZORVEAA),
               "---M---------------M---------------M----------------------------");
  EXPECT_STREQ(text_entry(GeneticCodeFind(11, nullptr), GENCODE_NAME),
               "Bacterial, Archaeal and Plant Plastid");
  EXPECT_STREQ(
      text_entry(GeneticCodeFind(4, nullptr), GENCODE_NAME),
      "Mold Mitochondrial; Protozoan Mitochondrial; CoelenterateMitochondrial; Mycoplasma; "
      "Spiroplasma");
  EXPECT_FALSE(GeneticCodeFind(7, nullptr));
  // A name that is not found is not made up for by a valid number.
  EXPECT_FALSE(GeneticCodeFind(1, "no such code"));
}

TEST_F(Tables, CodesThatAreReadJoinTheTableUntilTheyAreFreed) {
  Parsed<GeneticCode, GeneticCodeFree> read(GeneticCodeTableAsnRead,
                                            "Genetic-code-table ::= { { name \"mine\" , id 99 } }");
  EXPECT_EQ(GeneticCodeFind(99, nullptr), read.get());
  // The new, empty result replaces the old one, which frees code 99 and must take it out of the
  // table. Code 23, which was not read here, stays.
  read =
      Parsed<GeneticCode, GeneticCodeFree>(GeneticCodeTableAsnRead, "Genetic-code-table ::= { }");
  EXPECT_FALSE(GeneticCodeFind(99, nullptr));
  EXPECT_TRUE(GeneticCodeFind(23, nullptr));
}

TEST_F(Tables, DefinitionsAreListedByGroup) {
  EXPECT_EQ(FeatDefNum(), 97);
  EXPECT_EQ(DispGroupNum(), 6);
  std::vector<int> rnas;
  uint8_t key;
  const char* label;
  // A null definition starts the walk and a null result ends it; key and label are filled in on
  // the way.
  for (FeatDef* d = nullptr; (d = FeatDefFindNext(d, &key, &label, 3, true));) rnas.push_back(key);
  EXPECT_EQ(rnas, (std::vector<int>{7, 8, 9, 10, 11, 35, 90, 94, 95}));
  // Keys must equal positions, so that a key can serve as an index.
  for (uint8_t i = 0; i < 97; ++i) EXPECT_EQ(feature_definition(i)->featdef_key, i);
  EXPECT_STREQ(feature_definition(FEATDEF_SITE_REF)->typelabel, "Site-ref");
  EXPECT_STREQ(feature_definition(FEATDEF_CLONE)->typelabel, "CloneRef");
}

// Asked for a file that isn't there, the system falls back to what is built in. In a process of its
// own, because tables are loaded once.
TEST_F(Tables, AMissingReplacementFileIsNoError) {
  EXPECT_EXIT(
      {
        setenv("USE_GENCODE_FILE", "1", 1);
        setenv("USE_FEATDEF_FILE", "1", 1);
        while (GeneticCode* first = GeneticCodeTableLoad()) {
          // Freeing a code takes it off the front of the table. The last one is recognised before
          // it is freed, and the loop ends without another load. The lookup after the loop thus
          // meets an empty table with both variables set, and the process exits with 0 only if it
          // finds code 1 and nothing was posted.
          if (!first->next) {
            GeneticCodeFree(first);
            break;
          }
          GeneticCodeFree(first);
        }
        _exit(GeneticCodeFind(1, nullptr) && messages().empty() ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace quorl
