// Every fix of the report: it clears its own finding, changes nothing else, leaves the validator
// nothing new to say, and has nothing to do when it runs again. On both strands, and beside records
// of the same names.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "discrepancy/collect.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "seqaccess/records/feature_tables.h"
#include "seqaccess/records/turn_sequence.h"
#include "tests/record_utils/small_records.h"
#include "tests/validator/clean_record.h"

namespace quorl {
namespace {

using Changes = std::vector<Change>;
using Lines = std::multiset<std::string>;

// Changes apply one after another, each at the first match in the text as the earlier ones left
// it, so their order matters. A text that isn't found fails the test and is skipped, since replace
// would throw for npos.
std::string with_changes(std::string text, const Changes& changes) {
  for (const Change& change : changes) {
    const size_t place = text.find(change.from);
    EXPECT_NE(place, text.npos) << change.from;
    if (place != text.npos) text.replace(place, change.from.size(), change.to);
  }
  return text;
}

const std::string kClean = with_changes(kCleanRecord, {{"Seq-entry ::= ", ""}});

ItemList found(const TextRecord& record, DiscrepancyType type) {
  TestSwitches switches{};
  switches[type] = true;
  SeqEntry* entry = record.entry();
  return CollectDiscrepancies(&switches, Entries(&entry, 1));
}

std::string descriptions(const ItemList& items) {
  std::string all;
  for (const ClickableItem& item : items) all += item.description + "\n";
  return all;
}

// But for the one that comes from a list which tests don't have.
Lines complaints(const TextRecord& record) {
  const OwnedState state(ValidStructNew());
  std::istringstream text(findings(state.get(), record.entry()));
  Lines lines;
  for (std::string line; std::getline(text, line);) {
    if (line.find("Institution code") == line.npos) lines.insert(line);
  }
  return lines;
}

// In lines, so that a failed test shows the one that differs.
std::string contents(const TextRecord& record) {
  std::string text = record.text();
  // The space behind the comma becomes the line break, so the match is gone and the search can go
  // on from the same place without finding it again.
  for (size_t at = 0; (at = text.find(" , ", at)) != text.npos;) text[at + 2] = '\n';
  return text;
}

// The same record, written down from the other strand.
void turn(const TextRecord& record) {
  // Reverse-complements the bases first and then moves the features over, with one kept piece that
  // covers the entire sequence. Proteins and sequences that aren't raw are left as they are.
  const auto turn_sequence = [](Bioseq& sequence) {
    if (sequence.mol == MOL_AA || sequence.repr != REPR_RAW) return;
    BioseqRevComp(&sequence);
    move_entity_features(
        {.sequence = &sequence, .kept = {{0, sequence.length - 1, 0}}, .turned = true});
  };
  walk_entry(
      record.entry(), [](BioseqSet&) {}, turn_sequence);
}

// `left` is what the report still says afterwards.
void expect_fixed(DiscrepancyType type, const std::string& wrong, const std::string& right,
                  const std::string& left = "") {
  for (const bool turned : {false, true}) {
    SCOPED_TRACE(GetDiscrepancyTestSettingName(type) + std::string(turned ? ", turned" : ""));
    // The first three begin with the same text and so the same ids, and one namesake is read
    // before the tested record, the other after it. A fix that looked things up by id alone could
    // land in either.
    const TextRecord namesake(wrong), record(wrong), other_namesake(wrong), expected(right);
    // The expectation is turned in the same way as the record, so the rows need no second version
    // for the other strand.
    if (turned) turn(record), turn(expected);
    const std::string old_contents = contents(namesake);
    const Lines old_complaints = complaints(record);
    const ItemList items = found(record, type);
    EXPECT_NE(descriptions(items), "");
    AutofixDiscrepancies(items, true, nullptr);
    EXPECT_EQ(contents(record), contents(expected));

    const ItemList items_left = found(record, type);
    EXPECT_EQ(descriptions(items_left), left);
    Lines new_complaints;
    // set_difference needs sorted input, which multisets give, and respects repeats: three copies
    // now against two before leave one. Complaints that the fix removed don't matter.
    std::ranges::set_difference(complaints(record), old_complaints,
                                std::inserter(new_complaints, new_complaints.end()));
    EXPECT_EQ(new_complaints, Lines());
    // Works on the items found after the fix. Where left isn't empty there still are some, and
    // fixing them again must not, say, add a second note.
    AutofixDiscrepancies(items_left, true, nullptr);
    EXPECT_EQ(contents(record), contents(expected)) << "again";
    EXPECT_EQ(contents(namesake), old_contents);
    EXPECT_EQ(contents(other_namesake), old_contents);
  }
}

struct Fix {
  DiscrepancyType type;
  Changes wrong;  // of the clean record
  Changes right;  // what the fix does to that
};

// In a record by itself, and in two members of a set.
void expect_fixed(const Fix& fix) {
  const std::string wrong = with_changes(kClean, fix.wrong), right = with_changes(wrong, fix.right);
  // Two copies in one set show that a fix reaches both members and puts each change into the right
  // one.
  const auto twice = [](const std::string& text) {
    return "set { class mardeck , seq-set { " + text + " , " + renumbered(text, "2") + " } }";
  };
  expect_fixed(fix.type, wrong, right);
  expect_fixed(fix.type, twice(wrong), twice(right));
}

TEST(EachFix, OfDescriptorsDoesWhatItSays) {
  const std::string hansen = "{ name name { last \"Hansen\" , initials \"L.\" } }",
                    consortium = "{ name consortium \"All\" }";
  const Change submission = with_descriptor(
      "pub { pub { sub { authors { names std { " + hansen +
      " } , affil std { affil \"Institute\" , sub \"new york\" , country \"USA\" } } , "
      "date std { year 2009 } } } }");
  // Rows with several changes also alter what goes with the first one, such as the division beside
  // the lineage. The expected side shows how narrow the edits are: of "Human; male" only the first
  // word changes, and of "ATCC 12 ; DSM 3" only the ATCC part is copied to a new qualifier, with
  // the strain kept.
  const Fix fixes[] = {
      {DISC_HUMAN_HOST,
       {with_orgmod("nat-host", "Human; male")},
       {{"Human; male", "Homo sapiens; male"}}},
      {DUP_DISC_ATCC_CULTURE_CONFLICT,
       {{"\"K-12\" }", "\"F1\" } , { subtype strain , subname \"ATCC 12 ; DSM 3\" }"}},
       {{"DSM 3\" }", "DSM 3\" } , { subtype culture-collection , subname \"ATCC:12\" }"}}},
      {DISC_RETROVIRIDAE_DNA,
       {{"Bacteria; Proteobacteria; Escherichia", "Viruses; Retroviridae"}, {"BCT", "VRL"}},
       {{"genome genomic", "genome proviral"}}},
      {DISC_MITOCHONDRION_REQUIRED,
       {{"gcode 11", "gcode 1 , mgcode 11"},
        {"BCT", "INV"},
        with_feature("imp { key \"D-loop\" }")},
       {{"genome genomic", "genome mitochondrion"}}},
      {DISC_FEATURE_MOLTYPE_MISMATCH,
       {{"biomol genomic", "biomol mRNA"}, with_feature("rna { type rRNA , ext name \"16S\" }")},
       {{"biomol mRNA", "biomol genomic"}}},
      {DISC_USA_STATE, {submission}, {{"new york", "NY"}}},
      {DISC_CHECK_AUTH_CAPS, {{"\"Hansen\"", "\"hansen\""}}, {{"\"hansen\"", "\"Hansen\""}}},
      {ONCALLER_CONSORTIUM, {{hansen, consortium + " , " + hansen}}, {{consortium + " , ", ""}}},
      {DISC_FLATFILE_FIND_ONCALLER, {{"coli gene", "coli homologue"}}, {{"homologue", "homolog"}}},
      {DISC_MISMATCHED_COMMENTS,
       {with_descriptor("comment \"one\""),
        {"\"A gene\" } } }", "\"A gene\" } } } ,\ncomment \"two\""}},
       {{"comment \"two\"", "comment \"one\""}}},
  };
  for (const Fix& fix : fixes) expect_fixed(fix);
}

TEST(EachFix, OfFeaturesDoesWhatItSays) {
  // exception leaves its quote open on purpose: the fix writes further text into the same string,
  // so the row closes it itself. product is there to find the location of the coding region,
  // because the gene has the same one and comes first.
  const std::string exception = "except-text \"ribosomal slippage", place = at(20, 67),
                    open_place = at(20, 67, "plus", " , fuzz-from lim lt"),
                    product = "product whole local str \"protein\" ,\n        location ";
  const Fix fixes[] = {
      {DISC_MICROSATELLITE_REPEAT_TYPE,
       {with_feature("imp { key \"repeat_region\" }", at(70, 80),
                     " , qual { { qual \"satellite\" , val \"microsatellite\" } }")},
       {{"qual { {", "qual { { qual \"rpt_type\" , val \"tandem\" } , {"}}},
      {DISC_BACTERIAL_PARTIAL_NONEXTENDABLE_PROBLEMS,
       {{product + place, "except TRUE , " + product + open_place + " , " + exception + "\""}},
       {{exception, exception + ", unextendable partial coding region"}}},
  };
  for (const Fix& fix : fixes) expect_fixed(fix);

  // The two coding regions have the same data, so the line break and indent behind it tell them
  // apart: the added one goes on with its location, the clean one with its product.
  const std::string data = "cdregion { frame one , code { id 11 } }", next = " ,\nlocation",
                    next_of_clean = " ,\n        product",
                    note = " , comment \"overlaps another CDS with the same product name\"";
  const std::string overlapping = with_changes(
      kClean, {with_feature(data, at(26, 67),
                            " , xref { { data prot { name { \"shining enzyme\" } } } }")});
  // The fix only writes a note on both regions, and they go on overlapping, so the finding is
  // still there afterwards.
  expect_fixed(
      OVERLAPPING_CDS, overlapping,
      with_changes(overlapping, {{data + next, data + note + next},
                                 {data + next_of_clean, data + note + next_of_clean}}),
      "2 coding regions overlap another coding region with a similar or identical name.\n");
}

// Two exons: as they are, and as they stand in packed form.
std::string joined(const std::string& form, const std::string& a, const std::string& b) {
  // In a mix each part keeps its leading "int "; a packed-int holds bare intervals, so those four
  // characters are cut off.
  const size_t kind = form == "mix" ? 0 : std::string("int ").size();
  return form + " { " + a.substr(kind) + " , " + b.substr(kind) + " }";
}

TEST(EachFix, ThatAddsAnRnaOpensTheGeneWithIt) {
  const std::string left = " , fuzz-from lim lt", right = " , fuzz-to lim gt";
  for (const std::string form : {"mix", "packed-int"}) {
    // Twenty bases come in as an intron at 32 to 51, which moves the end from 67 to 87 and leaves
    // exons 20 to 31 and 52 to 87, 48 bases as before. The text for 20 to 67 is changed twice: the
    // gene takes the first change and keeps one interval, and the coding region then gets the two
    // exons.
    const std::string wrong =
        with_changes(kClean, {{"Bacteria; Proteobacteria; Escherichia", "Eukaryota; Metazoa"},
                              {"BCT", "INV"},
                              {"length 90", "length 110"},
                              {"AAACTGGAA", "AAACTGGTAAGTTTTTTTTTTTTTAGGAA"},
                              {at(20, 67), at(20, 87)},
                              {at(20, 67), joined(form, at(20, 31), at(52, 87))}});
    const std::string mrna =
        "{ data rna { type mRNA , ext name \"shining enzyme\" } , partial TRUE ,\nlocation " +
        joined(form, at(20, 31, "plus", left), at(52, 87, "plus", right)) + " }";
    // The record has no untranslated regions, so the new mRNA is open at both ends. The gene
    // around it, with the same ends, has to open too and is marked partial.
    expect_fixed(DISC_CDS_WITHOUT_MRNA, wrong,
                 with_changes(wrong, {{"\"EC_001\" } ,", "\"EC_001\" } , partial TRUE ,"},
                                      {at(20, 87) + " }",
                                       at(20, 87, "plus", left + right) + " } , " + mrna}}));
  }
}

// A coding region of two exons that begins before the sequence, with its gene, and with its protein
// and a piece that this is cut into.
std::string open_region(const std::string& form, int from, const std::string& frame,
                        const std::string& protein) {
  const std::string open = " , fuzz-from lim lt", of_protein = " , id local str \"protein\"";
  // Counts from the end of the protein, because residues are added in front. The mature piece runs
  // from size - 15 to size - 6: 5 to 14 in the protein of 20 residues, 6 to 15 in that of 21, the
  // same ten residues both times.
  const auto to = [&](size_t from_end) { return std::to_string(protein.size() - from_end); };
  // Two bases go from the front and twenty come in as an intron, 9 to 28, which makes 108 of 90.
  // The first exon then ends at 8, and the second runs from 29 to 85.
  return with_changes(kClean,
                      {{"length 90", "length 108"},
                       {"CCGTATTACGCAATCGG", "GTATTACGCGTAAGTTTTTTTTTTTTTAGAATCGG"},
                       {"\"EC_001\" } ,", "\"EC_001\" } , partial TRUE ,"},
                       {at(20, 67), at(from, 85, "plus", open)},
                       {"concept-trans }", "concept-trans-a , completeness no-left }"},
                       {"length 15", "length " + std::to_string(protein.size())},
                       {"iupacaa \"MAKLERTWGFHINDP", "zorveaa \"" + protein},
                       {"to 14" + of_protein, "to " + to(1) + of_protein + open},
                       {"{ data prot {",
                        "{ data prot { name { \"ripe enzyme\" } , processed mature } ,\n"
                        "location int { from " +
                            to(15) + " , to " + to(6) + of_protein + " } } , { data prot {"},
                       {"enzyme\" } } ,", "enzyme\" } } , partial TRUE ,"},
                       {"frame one , code { id 11 } } ,",
                        "frame " + frame + " , code { id 11 } } , partial TRUE ,"},
                       {at(20, 67), joined(form, at(from, 8, "plus", open), at(29, 85))}});
}

TEST(EachFix, OfOpenEndsTakesGeneAndProteinAlong) {
  for (const std::string form : {"mix", "packed-int"}) {
    // From 1 in frame three, two bases are skipped and the first codon is TTA, an L. Taking in
    // base 0 makes it frame one with GTA in front, so the protein gains a V and the pieces on it
    // move up by one.
    const std::string wrong = open_region(form, 1, "three", "LRNRTMAKLERTWGFHINDP"),
                      right = open_region(form, 0, "one", "VLRNRTMAKLERTWGFHINDP");
    expect_fixed(DISC_PARTIAL_PROBLEMS, wrong, right);
    // A complete gene that starts with the coding region has to move and open with it, so it ends
    // up the same as one that was open before.
    const std::string complete_gene =
        with_changes(wrong, {{"\"EC_001\" } , partial TRUE ,", "\"EC_001\" } ,"},
                             {at(1, 85, "plus", " , fuzz-from lim lt"), at(1, 85)}});
    expect_fixed(DISC_PARTIAL_PROBLEMS, complete_gene, right);
  }
}

// One base more completes the stop, and with it the coding region and its protein.
TEST(EachFix, OfOpenEndsMayFindTheStop) {
  const auto region = [](int to, const std::string& open, const std::string& partial,
                         const std::string& completeness) {
    // The gene is open before and after: the stop completes the coding region and its protein but
    // says nothing about where the gene ends.
    const std::string gene_end = " , fuzz-to lim gt";
    // The sequence is cut to 68 bases so that it ends in TAA. From 20 to 66 the last base of that
    // stop is missing; up to 67 there are 48 bases, 15 residues and a stop.
    return with_changes(
        kClean, {{"length 90", "length 68"},
                 {"CGTAACGATTACGGTCAATCGGCTAAC", "CGTAA"},
                 {"\"EC_001\" } ,", "\"EC_001\" } , partial TRUE ,"},
                 {at(20, 67), at(20, to, "plus", gene_end)},
                 {"concept-trans }", "concept-trans-a" + completeness + " }"},
                 {"iupacaa", "zorveaa"},
                 {"enzyme\" } } ,", "enzyme\" } } ," + partial},
                 {"to 14 , id local str \"protein\"", "to 14 , id local str \"protein\"" + open},
                 {"code { id 11 } } ,", "code { id 11 } } ," + partial},
                 {at(20, 67), at(20, to, "plus", open)}});
  };
  expect_fixed(DISC_PARTIAL_PROBLEMS,
               region(66, " , fuzz-to lim gt", " partial TRUE ,", " , completeness no-right"),
               region(67, "", "", ""));
}

// The new protein stands beside its sequence, and what is known of that holds for both.
TEST(EachFix, ThatAddsAProteinMakesASetOfBoth) {
  const size_t start = kClean.find("source {");
  // Takes the clean record's descriptors from the source on. They stand at the lone nucleotide
  // before the fix and at the new set afterwards, while title and molinfo stay with the
  // nucleotide.
  const std::string known = kClean.substr(start, kClean.find(" } ,\n  seq-set") - start),
                    named = "{ data prot { name { \"shining enzyme\" } }",
                    open = " , fuzz-from lim lt , fuzz-to lim gt";
  // The coding region starts at 2 in frame one and is extended to 0 in frame three, so the codons
  // stay the same: GTA TTA CGC AAT CGG, or VLRNR. The A behind them is no whole codon, and both
  // ends of the protein are open.
  const auto nucleotide = [&](const std::string& descriptors, const std::string& frame,
                              const std::string& product, int from) {
    return "seq { id { local str \"dna\" } , descr { title \"Escherichia coli gene\" , "
           "molinfo { biomol genomic }" +
           descriptors +
           " } , inst { repr raw , mol dna , length 18 , seq-data iupacna \"CCGTATTACGCAATCGGA\" "
           "} , annot { { data ftable { { data cdregion { frame " +
           frame + " , code { id 11 } } , partial TRUE , " + product + "location " +
           at(from, 17, "plus", open) + " , xref { { data gene { } } , " + named + " } } } } } } }";
  };
  const std::string protein =
      "seq { id { local str \"dna_1\" } , descr { molinfo { biomol peptide , "
      "tech concept-trans-a , completeness no-ends } } , inst { repr raw , mol aa , length 5 , "
      "seq-data zorveaa \"VLRNR\" } , annot { { data ftable { " +
      named + " , partial TRUE , location int { from 0 , to 4 , id local str \"dna_1\"" + open +
      " } } } } } }";
  expect_fixed(DISC_PARTIAL_PROBLEMS, nucleotide(" , " + known, "one", "", 2),
               "set { class nuc-prot , descr { " + known + " } , seq-set { " +
                   nucleotide("", "three", "product whole local str \"dna_1\" , ", 0) + " , " +
                   protein + " } }");
}

std::string set_of(const std::string& set_class, const std::string& descriptors,
                   const std::string& members) {
  return "set { class " + set_class +
         (descriptors.empty() ? "" : " , descr { " + descriptors + " }") + " , seq-set { " +
         members + " } }";
}

TEST(EachFix, OfSetsLeavesToEachMemberWhatWasSaidOfIt) {
  const auto source = [](const std::string& taxname) {
    return "source { org { taxname \"" + taxname + "\" , orgname { lineage \"Eukaryota\" } } }";
  };
  const auto member = [](const std::string& id, const std::string& descriptors) {
    return sequence_text(id, "dna", 300, descriptors);
  };
  const std::string cow = source("Bos taurus"), human = source("Homo sapiens"),
                    note = "comment \"from one farm\"", title = "title \"Cows\"";
  struct Row {
    std::string wrong, right;
  };
  // Descriptors of a dissolved set go to each of its members, behind their own. A title is held
  // back where the member has one: b keeps "B" and doesn't get "Cows". With no members to pass it
  // to, a comment goes with its empty set, as in the last row.
  const Row rows[] = {
      {set_of("mardeck", "",
              set_of("pop-set", cow + " , " + note + " , " + title,
                     member("a", "") + " , " + member("b", "title \"B\"")) +
                  " , " + set_of("mut-set", human, member("c", ""))),
       set_of("mardeck", "",
              member("a", cow + " , " + note + " , " + title) + " , " +
                  member("b", "title \"B\" , " + cow + " , " + note) + " , " + member("c", human))},
      // One set alone in another: they become one, and what stood closer still counts first.
      {set_of("mardeck", human, set_of("eco-set", cow, member("a", "") + " , " + member("b", ""))),
       set_of("mardeck", cow + " , " + human, member("a", "") + " , " + member("b", ""))},
      {set_of("phy-set", "", set_of("mardeck", "", member("a", ""))),
       set_of("mardeck", "", member("a", ""))},
      {set_of("mardeck", "", set_of("pop-set", note, "") + " , " + set_of("pop-set", "", "")),
       set_of("mardeck", "", "")},
  };
  for (const Row& row : rows) expect_fixed(DISC_NONWGS_SETS_PRESENT, row.wrong, row.right);
}

TEST(AllFixes, DoWhatWasFoundInASetBeforeItGoes) {
  const std::string host =
                        "source { org { taxname \"Bos taurus\" , orgname { mod { { subtype "
                        "nat-host , subname \"human\" } } } } }",
                    members =
                        sequence_text("a", "dna", 300) + " , " + sequence_text("b", "dna", 300);
  // The second inner set has no members, so its host and comment are gone once the set is. Those
  // items have to be fixed earlier, or there would be nothing left to fix them on.
  const TextRecord record(set_of("mardeck", "comment \"one\"",
                                 set_of("pop-set", host, members) + " , " +
                                     set_of("pop-set", host + " , comment \"two\"", "")));
  const auto number_fixed = [&] {
    // Here the items are chosen first and false is passed, so the marks decide what is fixed. Each
    // call collects anew, which lets the second one show that nothing fixable is left.
    ItemList items = CollectDiscrepancies(nullptr, Entries(std::array{record.entry()}));
    ChooseFixableDiscrepancies(&items);
    AutofixDiscrepancies(items, false, nullptr);
    return std::ranges::count_if(items, &ClickableItem::chosen);
  };
  EXPECT_EQ(number_fixed(), 3);  // sets, comments and hosts
  EXPECT_EQ(number_fixed(), 0);
}

TEST(EachFix, KnowsHumansFromOthers) {
  // The word after "non-", inside a longer one or beside the proper name must not be taken for a
  // host to mend.
  for (const std::string host : {"non-human primate", "Homo sapiens (human)", "humans"}) {
    const TextRecord record(with_changes(kClean, {with_orgmod("nat-host", host)}));
    EXPECT_EQ(descriptions(found(record, DISC_HUMAN_HOST)), "") << host;
  }
}

}  // namespace
}  // namespace quorl
