/*
 * Checks the text side of flat files: how locations are written, which feature keys and qualifiers
 * are known, how bad qualifiers are repaired or dropped, and how database names and authors are
 * spelled. Most checks turn one input into a short string, so that the result and its side effects
 * are compared together. The location helpers build records whose places count from 0, while the
 * expected text counts from 1. The numbers used for feature keys are places in a table, so the
 * qualifier tests depend on the order that the key test fixes.
 */
#include <gtest/gtest.h>

#include "objects/citation/bibliography.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/organism.h"
#include "seqaccess/flat_terms/database_names.h"
#include "seqaccess/flat_terms/feature_keys.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/flat_terms/person_names.h"
#include "seqaccess/flat_terms/qualifier_check.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

constexpr char kOwn[] = "vq|AB123456.1|", kOther[] = "vq|CD654321.2|";

// What a and b mean depends on the choice: for FUZZ_RANGE a is the upper end and b the lower, for
// FUZZ_P_M a is the distance to both sides. The caller owns the result.
IntFuzz* fuzz(uint8_t choice, int32_t a, int32_t b = 0) {
  IntFuzz* made = IntFuzzNew();
  made->choice = choice;
  made->a = a;
  made->b = b;
  return made;
}

// The location takes over both fuzz records; null leaves that end exact.
SeqLoc* fuzzy_interval(int32_t from, IntFuzz* from_fuzz, int32_t to, IntFuzz* to_fuzz) {
  SeqLoc* location = interval(kOwn, from, to);
  record_of<SeqInt>(location)->if_from = from_fuzz;
  record_of<SeqInt>(location)->if_to = to_fuzz;
  return location;
}

SeqLoc* fuzzy_point(int32_t at, IntFuzz* fuzz) {
  SeqLoc* location = SeqLocPntNew(at, STRAND_PLUS, parse_id(kOwn).get(), false);
  record_of<SeqPnt>(location)->fuzz = fuzz;
  return location;
}

TEST(FlatLocations, AreWrittenAsFlatFilesKnowThem) {
  const OwnedEntry own = make_sequence(kOwn, std::string(500, 'A'));
  const OwnedEntry other = make_sequence(kOther, std::string(50, 'A'));
  const OwnedEntry hidden = make_sequence("lcl|hidden", std::string(50, 'A'));
  // A virtual sequence has no residues to show, and the parts of a location that lie on it are
  // left out below.
  sequence_of(hidden)->repr = REPR_VIRTUAL;
  constexpr uint8_t kMinus = STRAND_MINUS;
  // Takes over the location and marks the text with "!" when the writer reports a problem.
  const auto write = [&](OwnedLocation location) {
    bool problem = false;
    const std::string text = FFFlatLoc(sequence_of(own), location.get(), false, &problem);
    return text + (problem ? "!" : "");
  };
  const auto one = [&](SeqLoc* location) { return write(OwnedLocation(location)); };
  const auto mix = [&](auto... parts) { return write(several(SEQLOC_MIX, parts...)); };

  EXPECT_EQ(one(interval(kOwn, 9, 19)), "10..20");
  EXPECT_EQ(one(interval(kOwn, 9, 19, kMinus)), "complement(10..20)");
  EXPECT_EQ(mix(interval(kOwn, 0, 9), interval(kOwn, 19, 29)), "join(1..10,20..30)");
  // A null location between the parts stands for a gap of unknown nature and turns "join" into
  // "order".
  EXPECT_EQ(mix(interval(kOwn, 0, 9), null_location(), interval(kOwn, 19, 29)),
            "order(1..10,20..30)");
  // With both parts on the minus strand one complement goes around the whole, and the parts are
  // turned into rising order. On mixed strands, as in the next case, the complement stays with its
  // own part.
  EXPECT_EQ(mix(interval(kOwn, 20, 29, kMinus), interval(kOwn, 0, 9, kMinus)),
            "complement(join(1..10,21..30))");
  EXPECT_EQ(mix(interval(kOwn, 0, 9), interval(kOwn, 20, 29, kMinus)),
            "join(1..10,complement(21..30))");
  // The null stands just before the last part, so the first two are still joined inside the order.
  EXPECT_EQ(mix(interval(kOwn, 0, 1), interval(kOwn, 4, 5), null_location(), interval(kOwn, 8, 9)),
            "order(join(1..2,5..6),9..10)");
  // The hidden part vanishes from the text, but "order" remains to show that something is left
  // out.
  EXPECT_EQ(mix(interval("lcl|hidden", 0, 1), interval(kOwn, 4, 5)), "order(5..6)");
  EXPECT_EQ(mix(interval(kOwn, 0, 121)), "1..122");
  EXPECT_EQ(mix(interval(kOwn, 0, 121, kMinus)), "complement(1..122)");
  EXPECT_EQ(one(interval(kOther, 9, 19)), "CD654321.2:10..20");
  // A whole location carries no end of its own; the 50 comes from the sequence, which must
  // therefore be in memory.
  EXPECT_EQ(one(whole_location(parse_id(kOther).get())), "CD654321.2:1..50");
  // No record with this id was made, so the id is written as it is and the problem flag is set.
  EXPECT_EQ(one(interval("kx|5", 0, 1)), "kx|5:1..2!");

  EXPECT_EQ(one(fuzzy_interval(0, fuzz(FUZZ_LIM, LIM_LT), 399, fuzz(FUZZ_LIM, LIM_GT))),
            "<1..>400");
  // Both ends are base 1, so a single place is written and not "<1..1".
  EXPECT_EQ(one(fuzzy_interval(0, fuzz(FUZZ_LIM, LIM_LT), 0, nullptr)), "<1");
  // The range 7 to 11 becomes 8.12, and 19 give or take 2 is 17 to 21, written as 18.22.
  EXPECT_EQ(one(fuzzy_interval(9, fuzz(FUZZ_RANGE, 11, 7), 19, fuzz(FUZZ_P_M, 2))),
            "(8.12)..(18.22)");
  EXPECT_EQ(one(fuzzy_point(4, nullptr)), "5");
  // Place 4 is base 5. The space to its left lies between 4 and 5, the one to its right between 5
  // and 6.
  EXPECT_EQ(one(fuzzy_point(4, fuzz(FUZZ_LIM, LIM_TL))), "4^5");
  EXPECT_EQ(one(fuzzy_point(4, fuzz(FUZZ_LIM, LIM_TR))), "5^6");
  EXPECT_EQ(one(fuzzy_point(4, fuzz(FUZZ_RANGE, 7, 4))), "5^8");
  // A fuzz of 100 reaches a tenth of the place, 200000000, to both sides. The upper end exceeds
  // 2147483647, so the sum does not fit in 32 signed bits.
  EXPECT_EQ(one(fuzzy_point(2000000000, fuzz(FUZZ_PCT, 100))), "1800000000^2200000001");
}

TEST(FeatureKeys, AreKnownByTheirPlace) {
  EXPECT_EQ(Validate_ParFlat_VQFeat(), nullptr);
  EXPECT_EQ(VQQualNameValid("gene"), 24);
  EXPECT_EQ(VQQualNameValid("UniProtKB_evidence"), 109);
  EXPECT_EQ(VQQualNameValid("GENE"), -1);
  EXPECT_EQ(VQQualNameValid(nullptr), -1);
  // The check takes the address of a char pointer and may replace the pointer, hence arrays and a
  // separate variable to pass.
  char cds[] = "CDS", last[] = "-35_signal", unknown[] = "cds", dash[] = "-";
  for (const auto& [key, number] : {std::pair(cds, 4), {last, 68}, {unknown, -1}}) {
    char* text = key;
    EXPECT_EQ(VQFeatKeyNameValid(&text, false), number) << key;
  }
  char* replaced = dash;
  // "-" is exchanged for a new string, which the caller has to free; the two bytes of the array
  // could not hold it.
  EXPECT_EQ(VQFeatKeyNameValid(&replaced, false), 20);
  EXPECT_STREQ(replaced, "misc_feature");
  Qel_MemFree(replaced);
  EXPECT_TRUE(VQQualValidToAdd(51, "organism"));
  EXPECT_FALSE(VQQualValidToAdd(51, "gene"));
  EXPECT_TRUE(VQQualValidToAdd(4, "translation"));
  EXPECT_FALSE(VQQualValidToAdd(-1, "gene"));
}

// The result and what is left, as "2 note=text".
std::string checked(int16_t key, std::initializer_list<std::pair<const char*, const char*>> given) {
  // An empty head stands before the given qualifiers, so the check can unlink even the first one
  // through head->next. The guard frees whatever is left.
  Owned<VQQual, VQQualFree> head(VQQualNew());
  VQQual* last = head.get();
  for (const auto& [name, value] : given) {
    last = last->next = VQQualNew();
    last->qual = Qel_StringSave(name);
    last->val = Qel_StringSave(value);
  }
  std::string result = std::to_string(VQFeatKeyQualValid(nullptr, key, &head->next, false, true));
  for (const VQQual& qualifier : each(head->next)) {
    result += std::string(" ") + qualifier.qual + "=" + (qualifier.val ? qualifier.val : "");
  }
  return result;
}

TEST(Qualifiers, AreCheckedAndRepaired) {
  const CollectedPosts posts;
  constexpr int16_t kCds = 4, kConflict = 5, kMiscFeature = 20, kRepeat = 41, kTrna = 58;
  EXPECT_EQ(checked(kCds, {{"codon_start", "2"}}), "0 codon_start=2");
  // Neither value is a plain 1, 2 or 3, so both are dropped and nothing follows the result.
  EXPECT_EQ(checked(kCds, {{"codon_start", "4"}, {"codon_start", "2 x"}}), "2");
  EXPECT_EQ(checked(kCds, {{"partial", "yes"}}), "2 partial=");
  EXPECT_EQ(checked(kCds, {{"EC_number", "1.1.1.1"}, {"EC_number", "1.1.1.a"}}),
            "2 EC_number=1.1.1.1");
  EXPECT_EQ(checked(kCds, {{"transl_except", "(pos:complement(4..6),aa:Met)"}}),
            "0 transl_except=(pos:complement(4..6),aa:Met)");
  EXPECT_EQ(checked(kTrna, {{"anticodon", "(pos:34..36,aa:Xyz)"}}), "2");
  EXPECT_EQ(checked(kTrna, {{"anticodon", "(pos:34..36,aa:Phe)"}}),
            "0 anticodon=(pos:34..36,aa:Phe)");
  // A slash before a name and "=" looks like the start of another qualifier in a flat file, so it
  // becomes an underscore.
  EXPECT_EQ(checked(kMiscFeature, {{"note", "see /gene=abc"}}), "2 note=see _gene=abc");
  EXPECT_EQ(checked(kMiscFeature, {{"colour", "red"}, {"gsdb_id", "7"}}), "2 gsdb_id=7");
  // A label may begin with digits or look like a range, but one of digits alone is dropped.
  EXPECT_EQ(checked(kMiscFeature, {{"label", "12abc"}, {"label", "1..20"}, {"label", "123"}}),
            "2 label=12abc label=1..20");
  // Without the qualifier that this key requires the result is 3, and the list stays empty.
  EXPECT_EQ(checked(kConflict, {}), "3");
  // A list in brackets becomes one qualifier for each element, which does not count as an error.
  // In the next case the empty element is kept as a pair of quotes and raises the result to 1.
  EXPECT_EQ(checked(kConflict, {{"citation", "([1],[2])"}}), "0 citation=[1] citation=[2]");
  EXPECT_EQ(checked(kCds, {{"EC_number", "(1.1.1.1,,2.2.2.2)"}}),
            "1 EC_number=1.1.1.1 EC_number=\"\" EC_number=2.2.2.2");
  EXPECT_EQ(checked(kRepeat, {{"rpt_type", "(tandem)"}}), "0 rpt_type=tandem");
}

TEST(DatabaseNames, AreKnownWhateverTheirCase) {
  EXPECT_TRUE(DbxrefIsValid("taxon").for_sources);
  EXPECT_EQ(DbxrefIsValid("TAXON").spelling, "taxon");
  EXPECT_TRUE(DbxrefIsValid("TAXON").bad_capitals);
  EXPECT_TRUE(DbxrefIsValid("DUDO").only_reference);
  EXPECT_TRUE(DbxrefIsValid("GO").is_valid);
  EXPECT_FALSE(DbxrefIsValid("").is_valid);
  EXPECT_FALSE(DbxrefIsValid("nowhere").is_valid);
}

TEST(DatabaseNames, AreAllAddedToARecord) {
  const AnnotatedRecord record(100);
  SeqFeat* const gene = record.gene(on_dna(0, 9), "first");
  const SeqFeat* const second_gene = record.gene(on_dna(20, 29), "second");
  SeqFeat* const coding_region = record.coding(on_dna(0, 9));
  BioSource* const source = BioSourceNew();
  const SeqFeat* const source_feature =
      record.add(record.dna, SEQFEAT_BIOSRC, source, on_dna(0, 99));
  // The gene gets its references here and again from the call for the whole record, so it ends
  // with twice as many as the coding region.
  AddDbxrefsToSeqFeat(gene);
  record.index();
  AddAllDbxrefsToBioseq(record.dna);

  EXPECT_EQ(ValNodeLen(gene->dbxref), 2 * ValNodeLen(coding_region->dbxref));
  EXPECT_EQ(ValNodeLen(source_feature->dbxref), ValNodeLen(source->org->db));
  EXPECT_EQ(second_gene->dbxref, nullptr);
  std::string_view last;
  for (const ValNode& node : each(coding_region->dbxref)) {
    const auto* reference = record_of<Dbtag>(&node);
    EXPECT_TRUE(DbxrefIsValid(reference->db).is_valid) << reference->db;
    EXPECT_EQ(reference->tag->id, 42);
    last = reference->db;
  }
  EXPECT_EQ(last, "VBRC");  // those of the reference collection come behind
}

TEST(Authors, AreListedAsEachStyleDoes) {
  ValNode* names = nullptr;
  for (const char* name : {"Smith,J.", "Jones,B.", "et al"}) ValNodeCopyStr(&names, 0, name);
  // This list is on the stack and borrows the names, which are freed separately below.
  AuthList authors = {};
  authors.choice = AUTHLIST_STR;
  authors.names = names;
  // The first style keeps the commas inside names and puts none before "et al"; the second does
  // the reverse.
  EXPECT_EQ(GetAuthorsString(&authors, false).text, "Smith,J., Jones,B. et al");
  EXPECT_EQ(GetAuthorsString(&authors, true).text, "Smith J., Jones B., et al");
  ValNodeFreeData(names);
  // Runs of blanks shrink to one, and those just inside brackets or before a comma go. The blank
  // between "()" and "(" stays.
  EXPECT_EQ(StrStripSpaces("of  rpoB() ( a  b ) , c"), "of rpoB() (a b), c");
}

}  // namespace
}  // namespace quorl
