// Reports that compare sources, sequences or whole records with each other.
#include <gtest/gtest.h>

#include <string>

#include "discrepancy/barcode_report.h"
#include "discrepancy/barcodes.h"
#include "discrepancy/global_report.h"
#include "discrepancy/item_text.h"
#include "objects/citation/bibliography.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "record_utils/edit/new_items.h"
#include "runtime/files/printed.h"
#include "tests/discrepancy/one_gene_record.h"
#include "tests/seqaccess/submission.h"

namespace quorl {
namespace {

// Both arguments are lists of ready-made elements. Without subsources the whole subtype part is
// left out, rather than written as an empty list.
std::string source_text(const std::string& modifiers, const std::string& subsources = "") {
  return "source { org { taxname \"Felix lactis\", orgname { mod { " + modifiers + " } } }" +
         (subsources.empty() ? "" : ", subtype { " + subsources + " }") + " }";
}

// The stated length is taken from the bases, so the two can't disagree.
std::string bases_text(const std::string& id, const std::string& bases,
                       const std::string& descriptors) {
  return "seq { id { local str \"" + id + "\" }, descr { " + descriptors +
         " }, inst { repr raw, mol dna, length " + std::to_string(bases.size()) +
         ", seq-data iupacna \"" + bases + "\" } }";
}

// The members become one population set, which lets a test compare several sequences within a
// single entry.
std::string set_text(std::initializer_list<std::string> members) {
  std::string text;
  for (const std::string& member : members) text += (text.empty() ? "" : ", ") + member;
  return "set { class pop-set, seq-set { " + text + " } }";
}

// Lines of one test, indented below each other.
std::string found(DiscrepancyType type, const std::string& text) {
  // Owns the entry, so it has to outlive the items that are collected from it. Only text leaves
  // this function.
  const TextRecord record(text);
  SeqEntry* entry = record.entry();
  TestSwitches switches{};
  switches[type] = true;
  std::string lines;
  // A lambda can't call itself by name, so it gets itself as its first argument.
  const auto add = [&](const auto& self, const ItemList& items) -> void {
    for (const ClickableItem& item : items) {
      // The indent is the level stored in the item, not the depth of this walk. An item that sits
      // in the right place with the wrong level therefore fails the test.
      lines += std::string(size_t(item.level), ' ') + item.description + "\n";
      self(self, item.subcategories);
    }
  };
  add(add, CollectDiscrepancies(&switches, Entries(&entry, 1)));
  return lines;
}

TEST(SourceQualifiers, AreComparedFieldByField) {
  const auto sequence = [](const char* id, const char* modifiers) {
    return sequence_text(id, "dna", 300, source_text(modifiers));
  };
  // Four sources: two share a strain, one has two strains, and one has the same value as strain
  // and as isolate.
  const std::string report = found(
      DISC_SRC_QUAL_PROBLEM,
      set_text(
          {sequence("a", "{ subtype strain, subname \"X\" }"),
           sequence("b", "{ subtype strain, subname \"X\" }, { subtype isolate, subname \"1\" }"),
           sequence("c", "{ subtype strain, subname \"Y\" }, { subtype strain, subname \"Z\" }"),
           sequence("d",
                    "{ subtype strain, subname \"V\" }, { subtype isolate, subname \"V\" }")}));
  // For isolate, a and c have none, while b and d have values of their own. For strain, a and b
  // share X, and c and d count as unique. Sequence c is counted once there, though it has both Y
  // and Z, and again among those with multiple qualifiers. The repeated V of d is an item outside
  // the main report.
  EXPECT_EQ(report,
            "Source Qualifier Report\n"
            " isolate (some missing, all unique)\n"
            "  2 sources are missing isolate\n"
            "  2 sources have unique values for isolate\n"
            " strain (all present, some duplicate, some multi)\n"
            "  2 sources have 'X' for strain\n"
            "  2 sources have unique values for strain\n"
            "  1 sources have multiple strain qualifiers\n"
            " taxname (all present, all same)\n"
            "  4 sources have 'Felix lactis' for taxname\n"
            "1 sources have two qualifiers with the same value\n"
            " BioSource has value 'V' for these qualifiers: isolate, strain\n");
}

TEST(Sources, OfContigsAreGroupedByWhatTheySay) {
  // The sources differ in nothing but their strain, so the strain alone decides on the groups.
  const auto contig = [](const char* id, const char* strain) {
    return sequence_text(
        id, "dna", 300, source_text("{ subtype strain, subname \"" + std::string(strain) + "\" }"));
  };
  // The two with X form one group although b stands between them, and b forms a group of one. The
  // heading counts all three. When all sources agree, as in the next check, there is no report at
  // all.
  EXPECT_EQ(found(INCONSISTENT_BIOSOURCE,
                  set_text({contig("a", "X"), contig("b", "Y"), contig("c", "X")})),
            "3 inconsistent contig sources\n"
            " 2 contigs have identical sources that do not match another contig source.\n"
            " 1 contigs have identical sources that do not match another contig source.\n");
  EXPECT_EQ(found(INCONSISTENT_BIOSOURCE, set_text({contig("a", "X"), contig("b", "X")})), "");
}

TEST(Haplotypes, MatchTheirSequences) {
  const auto sequence = [](const char* id, const char* haplotype, const std::string& bases) {
    return bases_text(
        id, bases,
        source_text("{ subtype strain, subname \"X\" }",
                    "{ subtype haplotype, name \"" + std::string(haplotype) + "\" }"));
  };
  // The second is a piece of the first, its letters 3 to 8. The third has nothing in common with
  // either that could pass for a match.
  const std::string whole = "ACGGTCATTGCA", part = "GGTCAT", other = "TTTTTTTTTTTT";
  // A shorter sequence that lies within the longer one counts as a match, so one haplotype for
  // both is fine.
  EXPECT_EQ(found(DISC_HAPLOTYPE_MISMATCH,
                  set_text({sequence("a", "A", whole), sequence("b", "A", part)})),
            "");
  // Sequence b takes part in both problems: it shares haplotype A with a, whose bases differ, and
  // its bases with c, whose haplotype differs.
  EXPECT_EQ(
      found(DISC_HAPLOTYPE_MISMATCH, set_text({sequence("a", "A", whole), sequence("b", "A", other),
                                               sequence("c", "B", other)})),
      "Haplotype Problem Report\n"
      " 2 sequences have organism Felix lactis haplotype A but the sequences do not match\n"
      " 2 sequences are identical but have different haplotypes\n");
}

TEST(Publications, OfOneTitleHaveOneListOfAuthors) {
  // Only title and author vary, so nothing else can separate two articles.
  const auto article = [](const char* id, const char* title, const char* author) {
    return sequence_text(id, "dna", 300,
                         "pub { pub { gen { cit \"Unpublished\", authors { names std { { name name "
                         "{ last \"" +
                             std::string(author) + "\" } } } }, title \"" + title + "\" } } }");
  };
  // Cats has two articles by Doe and one by Roe, Dogs has one by each, and Emus has a single
  // article and so no conflict. The author lists of Dogs come out with Roe first, which is neither
  // the order of the records nor that of the alphabet; the text pins it as it is.
  EXPECT_EQ(found(DISC_TITLE_AUTHOR_CONFLICT,
                  set_text({article("a", "Cats", "Doe"), article("b", "Cats", "Roe"),
                            article("c", "Cats", "Doe"), article("d", "Dogs", "Doe"),
                            article("e", "Dogs", "Roe"), article("f", "Emus", "Doe")})),
            "Publication Title/Author Inconsistencies\n"
            " 3 articles have title 'Cats' but do not have the same author list\n"
            "  2 articles have title 'Cats' and author list 'Doe'\n"
            "  1 articles have title 'Cats' and author list 'Roe'\n"
            " 2 articles have title 'Dogs' but do not have the same author list\n"
            "  1 articles have title 'Dogs' and author list 'Roe'\n"
            "  1 articles have title 'Dogs' and author list 'Doe'\n");
}

TEST(Titles, OfSequencesAreUnique) {
  const auto titled = [](const char* id, const char* title) {
    return sequence_text(id, "dna", 300, "title \"" + std::string(title) + "\"");
  };
  // The comparison ignores case, so "A cat" and "a CAT" are identical. The unique title is counted
  // as well, next to the duplicates.
  EXPECT_EQ(found(DISC_DUP_DEFLINE,
                  set_text({titled("a", "A cat"), titled("b", "a dog"), titled("c", "a CAT")})),
            "Defline Problem Report\n"
            " 2 definition lines are identical\n"
            " 1 definition lines are unique\n");
}

TEST(JoinedFeatures, AreListedByTheirExceptions) {
  // The flag goes before the location and the text after it, because the fields have to stand in
  // the order of the record's definition. The two intervals, 0 to 9 and 20 to 29, make the
  // location a joined one.
  const auto feature = [](const std::string& exception, const std::string& text) {
    return "{ data rna { type mRNA }, " + exception +
           "location mix { int { from 0, to 9, id local str \"a\" }, "
           "int { from 20, to 29, id local str \"a\" } }" +
           text + " }";
  };
  const std::string slips = feature("except TRUE, ", ", except-text \"ribosomal slippage\"");
  // A flag with a text, neither of them, a flag without a text, and the first once more, away from
  // its equal.
  const std::string features =
      slips + ", " + feature("", "") + ", " + feature("except TRUE, ", "") + ", " + slips;
  // The flag alone gives a blank exception, and no flag gives none. The two with a text are
  // grouped by it although they aren't neighbours, so the lines below add up to 1 + 2 + 1 = 4.
  EXPECT_EQ(found(JOINED_FEATURES,
                  set_text({sequence_text("a", "dna", 300, "",
                                          ", annot { { data ftable { " + features + " } } }")})),
            "4 features have joined locations.\n"
            " 1 features have joined location but a blank exception\n"
            " 2 features have joined location but exception 'ribosomal slippage'\n"
            " 1 features have joined location but no exception\n");
}

// The year is a parameter so that two submissions can differ in their date alone. The given author
// comes second in the list, behind a consortium.
OwnedSubmission submission(std::initializer_list<const char*> ids, const std::string& author,
                           int year) {
  // The definitions of both kinds of object have to be loaded before the text is read.
  SeqEntryLoad();
  SubmitAsnLoad();
  std::string entries;
  for (const char* id : ids) {
    entries += (entries.empty() ? "" : ",\n") + sequence_text(id, "dna", 300);
  }
  const std::string text =
      "Seq-submit ::= { sub { contact { contact { name consortium \"All\" } },\n cit { authors { "
      "names std { { name consortium \"All\" }, " +
      author + " } }, date std { year " + std::to_string(year) + " } } },\n data entrys { " +
      entries + " } }";
  return OwnedSubmission(read_from(text, [](AsnIo* in) { return SeqSubmitAsnRead(in, nullptr); }));
}

TEST(Submissions, AreComparedAndPutRight) {
  const char* author = "{ name name { last \"DOE\", first \"jane\" } }";
  // Three submissions with four entries: a and b have the same author but another year, while c
  // and d share one block.
  const OwnedSubmission records[] = {submission({"a"}, author, 2001),
                                     submission({"b"}, author, 2002),
                                     submission({"c", "d"}, "{ name ml \"Doe J\" }", 2001)};
  std::vector<SeqEntry*> entries;
  for (const OwnedSubmission& one : records) {
    // One submission can hold a chain of entries, so each link is taken by itself. The list only
    // points to them; the submissions above remain the owners.
    for (SeqEntry& entry : each(static_cast<SeqEntry*>(one->data))) entries.push_back(&entry);
  }
  TestSwitches switches{};
  for (const DiscrepancyType type :
       {DISC_SUBMITBLOCK_CONFLICT, DISC_CHECK_AUTH_CAPS, DISC_MISSING_AFFIL, ONCALLER_CONSORTIUM}) {
    switches[type] = true;
  }
  // Collects afresh with each call, so the second call sees what the fixes have done to the
  // records. Two levels of items are enough for these tests.
  const auto lines = [&] {
    std::string text;
    for (const ClickableItem& item : CollectDiscrepancies(&switches, entries)) {
      text += item.description + "\n";
      for (const ClickableItem& part : item.subcategories) text += " " + part.description + "\n";
    }
    return text;
  };
  // Blocks are counted by entry, a with b and c with d. The other tests count submissions: three
  // lack an affiliation and three have a consortium, though there are four entries. The wrong
  // capitals are in the first two only.
  EXPECT_EQ(lines(),
            "SubmitBlock Conflicts\n"
            " 2 records have identical submit-blocks\n"  // but for their dates
            " 2 records have identical submit-blocks\n"
            "2 pubs have incorrect author capitalization\n"
            "3 citsubs are missing affiliation\n"
            "3 publications/submitter blocks have consortium\n");
  // Capitals and consortiums are put right and vanish from the next report. The missing
  // affiliations and the conflicts are still reported afterwards.
  AutofixDiscrepancies(CollectDiscrepancies(&switches, entries), true, nullptr);
  EXPECT_EQ(lines(),
            "SubmitBlock Conflicts\n"
            " 2 records have identical submit-blocks\n"
            " 2 records have identical submit-blocks\n"
            "3 citsubs are missing affiliation\n");
  // The consortium stood first in this list. Now that it is gone, the list begins with the person,
  // and only so does the cast to a personal name below hold.
  const auto* names = records[0]->sub->cit->authors->names;
  const auto* name = static_cast<NameStd*>(record_of<Author>(names)->name->data);
  EXPECT_STREQ(name->last, "Doe");
  EXPECT_STREQ(name->first, "Jane");
}

TEST(Submissions, ArePutRightInAllEntries) {
  // Builds a set within a set, with two sequences inside that carry the same comment. The comments
  // of the two entries differ, which gives the second test something to find. Release hands the
  // entry over, so it outlives the temporary record.
  const auto entry = [](const std::string& id) {
    const std::string comment = "comment \"of " + id + "\"";
    return TextRecord("set { class mardeck, seq-set { set { class pop-set, seq-set { " +
                      sequence_text(id + "1", "dna", 300, comment) + ", " +
                      sequence_text(id + "2", "dna", 300, comment) + " } } } }")
        .release();
  };
  SeqEntry* const entries[] = {entry("a"), entry("b")};
  // Takes over both released entries and has to stay alive to the end of the test, though only the
  // pointers are used below.
  const OwnedSubmission submission = submission_of({entries[0], entries[1]});
  TestSwitches switches{};
  switches[DISC_NONWGS_SETS_PRESENT] = switches[DISC_MISMATCHED_COMMENTS] = true;
  AutofixDiscrepancies(CollectDiscrepancies(&switches, entries), true, nullptr);
  for (SeqEntry* one : entries) {
    // The inner set must be gone, with its two sequences now directly in the outer one. The
    // entries themselves stay where they were, so the old pointers still lead to them.
    auto* set = record_of<BioseqSet>(one);
    int members = 0;
    for (const SeqEntry& member : each(set->seq_set)) {
      ++members;
      // A moved sequence also needs its link to the parent renewed, not just its place in the
      // list.
      EXPECT_EQ(GetSeqEntryParent(&member).record, set);
      // The first comment wins everywhere, so the second entry, which said "of b", has to change
      // too. This shows that the comparison goes across entries.
      EXPECT_STREQ(record_of<char>(record_of<Bioseq>(&member)->descr), "of a");
    }
    EXPECT_EQ(members, 2);
  }
}

// Sorting moves equal ones, too.
TEST(Reports, ListEqualObjectsAsTheirSortLeavesThem) {
  // Joins the texts of the objects in the order of the items' lists, while the record is still
  // there to describe them.
  const auto listed = [](DiscrepancyType type, const TextRecord& record) {
    SeqEntry* entry = record.entry();
    TestSwitches switches{};
    switches[type] = true;
    const ItemList items = CollectDiscrepancies(&switches, Entries(&entry, 1));
    std::string texts;
    for (const ClickableItem& item : items) {
      for (const DiscrepancyObject& one : item.item_list) texts += GetDiscrepancyItemText(one);
    }
    return texts;
  };
  // Three genes at one place and without a tag: they are equal to the sort, and only their names
  // tell where each one ended up.
  std::string genes;
  for (const char* name : {"a", "b", "c"}) {
    genes += "{ data gene { locus \"" + std::string(name) +
             "\" }, location int { from 500, to 599, id local str \"dna\" } }, ";
  }
  const std::string first = "{ data gene { locus \"abc\"";
  // The new genes go in front of the record's own gene. That one has a tag and so doesn't appear
  // among those listed.
  const TextRecord untagged(with_change(one_gene_record(), first, genes + first));
  // The genes went in as a, b, c and come out as b, c, a. Positions are printed counting from 1,
  // so 500 to 599 reads 501-600.
  constexpr const char* kGenes[] = {"Gene\tb\tlcl|dna:501-600\t\n", "Gene\tc\tlcl|dna:501-600\t\n",
                                    "Gene\ta\tlcl|dna:501-600\t\n"};
  EXPECT_EQ(listed(MISSING_LOCUS_TAGS, untagged), std::string(kGenes[0]) + kGenes[1] + kGenes[2]);

  GlobalDiscrepReport report;
  // The lists about locus tags are made even with each of these switches off, so the genes still
  // appear in the report below.
  report.config.tests_enabled.fill(false);
  AddSeqEntryToGlobalDiscrepReport(untagged.entry(), &report, "");
  const std::string text =
      printed([&](std::FILE* file) { WriteGlobalDiscrepancyReport(&report, file); });
  // The report made from collected lists must leave equal genes in the same order as the direct
  // test above. On failure the whole report is shown.
  EXPECT_NE(text.find(std::string(kGenes[0]) + kGenes[1] + kGenes[2]), text.npos) << text;

  const auto sequence = [](const char* id, const char* molecule) {
    return sequence_text(id, "dna", 9, std::string("molinfo { biomol ") + molecule + " }");
  };
  const TextRecord mixed(
      set_text({sequence("a", "genomic"), sequence("b", "genomic"), sequence("c", "mRNA")}));
  // a and b have the same molecule type and change places. All three sequences are listed, not
  // just the one that differs.
  EXPECT_EQ(listed(DISC_INCONSISTENT_MOLTYPES, mixed),
            "b (length 9)\na (length 9)\nc (length 9)\n");
}

TEST(ManyFiles, AreComparedAfterTheirRecordsAreGone) {
  GlobalDiscrepReport report;
  report.config.tests_enabled.fill(false);
  report.config.tests_enabled[DISC_SOURCE_QUALS_KELVASK] = true;
  report.config.tests_enabled[DISC_FEATURE_COUNT] = true;
  report.config.tests_enabled[DISC_HUMAN_HOST] = true;
  // Each record is destroyed at the end of its turn, before the report is written. Whatever the
  // report needs must have been copied by then, as a pointer into a record would lead nowhere.
  for (const char* file : {"one.asn", "two.asn"}) {
    // The new host is what the test for human hosts looks for. Both files get the same record, so
    // each gene and source meets its equal in the other.
    const TextRecord record(with_change(one_gene_record(), "\"cow\"", "\"human\""));
    AddSeqEntryToGlobalDiscrepReport(record.entry(), &report, file);
  }
  const std::string text =
      printed([&](std::FILE* file) { WriteGlobalDiscrepancyReport(&report, file); });
  const std::string summary = text.substr(0, text.find("\n\nDetailed Report"));
  // The duplicate tags are found only across the files, since each has FL_0001 on a single gene,
  // and they are reported without being switched on. The features add up over both files: 1 + 1 =
  // 2.
  EXPECT_EQ(summary,
            "Discrepancy Report Results\n\nSummary\n"
            "DUPLICATE_LOCUS_TAGS:2 genes have duplicate locus tags.\n"
            "DISC_SOURCE_QUALS_KELVASK:country (all present, all same)\n"
            "DISC_SOURCE_QUALS_KELVASK:nat-host (all present, all same)\n"
            "DISC_SOURCE_QUALS_KELVASK:strain (all present, all same)\n"
            "DISC_SOURCE_QUALS_KELVASK:taxname (all present, all same)\n"
            "DISC_SOURCE_QUALS_KELVASK:location (all present, all same)\n"
            "DISC_FEATURE_COUNT:Gene: 2 present\n"
            "DISC_FEATURE_COUNT:CDS: 2 present\n"
            "DISC_HUMAN_HOST:2 organisms have 'human' host qualifiers\n");
  // In the details, each object carries the name of its file in front.
  EXPECT_NE(text.find("two.asn:Gene\tabc\tlcl|dna:101-400\tFL_0001\n"), text.npos) << text;
}

TEST(ManyFiles, KeepTheFeatureCountsOfEachSequence) {
  GlobalDiscrepReport report;
  report.config.tests_enabled.fill(false);
  report.config.tests_enabled[DISC_FEATURE_COUNT] = true;
  // A sequence of four bases without features, the case in which counts are missing.
  const std::string without = bases_text("x", "ACGT", "title \"no features\"");
  for (const auto& [text, file] : {std::pair{one_gene_record(), "one"}, {without, "two"}}) {
    const TextRecord record(text);
    AddSeqEntryToGlobalDiscrepReport(record.entry(), &report, file);
  }
  FeatureCountList& counts = report.feature_counts;
  // Each sequence has an entry, in the order of reading, even when no feature was counted for it.
  EXPECT_EQ(GetSequenceIdListFromFeatureCountList(counts),
            (std::vector<std::string>{"one:dna (length 900)\n", "one:prot (length 99)\n",
                                      "two:x (length 4)\n"}));
  // Adds a zero for each feature type that was counted on another sequence. Without it, a sequence
  // that lacks a type couldn't be told from one that was never looked at.
  InsertMissingFeatureCountsWithSeqIdTxt(&counts);
  using Counts = std::map<uint8_t, int32_t>;
  // Counts that are there already stay as they are. The protein gets no zeros, and its own protein
  // feature isn't counted either, while x gets a zero for both types.
  EXPECT_EQ(counts[0].counts, (Counts{{FEATDEF_GENE, 1}, {FEATDEF_CDS, 1}}));
  EXPECT_EQ(counts[1].counts, Counts());  // proteins have no genes
  EXPECT_EQ(counts[2].counts, (Counts{{FEATDEF_GENE, 0}, {FEATDEF_CDS, 0}}));
}

TEST(ManyFiles, HaveNoCompartmentThatTheirSourcesDoNotName) {
  GlobalDiscrepReport report;
  report.config.tests_enabled.fill(false);
  report.config.tests_enabled[DISC_SOURCE_QUALS_KELVASK] = true;
  // One source names its compartment and the other leaves it out.
  const std::string named = "source { genome mitochondrion, org { taxname \"Felix\" } }";
  const std::string unnamed = "source { org { taxname \"Felix\" } }";
  const TextRecord record(
      set_text({sequence_text("a", "dna", 300, named), sequence_text("b", "dna", 300, unnamed)}));
  AddSeqEntryToGlobalDiscrepReport(record.entry(), &report, "one.asn");
  const std::string text =
      printed([&](std::FILE* file) { WriteGlobalDiscrepancyReport(&report, file); });
  // The second source has to count as missing. If a default were filled in for it, the line would
  // say that all are present.
  EXPECT_NE(text.find(":location (some missing, all unique)\n"), text.npos) << text;
}

TEST(ManyFiles, ShowEachGeneAsATableOfItsOwn) {
  GlobalDiscrepReport report;
  report.config.tests_enabled.fill(false);
  report.output_config.use_feature_table_format = true;
  const std::string gene = "{ data gene { locus \"abc\", locus-tag \"FL_0001\" }, ";
  // Puts a second gene with the same tag in front of the first, at 500 to 599. The two thus turn
  // up both as duplicates and as neighbours.
  const TextRecord record(with_change(
      one_gene_record(), gene,
      "{ data gene { locus-tag \"FL_0001\" }, location int { from 500, to 599, id local str "
      "\"dna\" } }, " +
          gene));
  AddSeqEntryToGlobalDiscrepReport(record.entry(), &report, "one.asn");
  const std::string text =
      printed([&](std::FILE* file) { WriteGlobalDiscrepancyReport(&report, file); });
  // Under the tag that they share, and as neighbours, where one heading does for both.
  const std::string first = "101\t400\tgene\n", second = "501\t600\tgene\n";
  // Moves on by one after each find, so a piece that begins within the last one would be counted
  // too.
  const auto count = [&](const std::string& what) {
    size_t found = 0;
    for (size_t at = 0; (at = text.find(what, at)) != text.npos; ++at) ++found;
    return found;
  };
  EXPECT_EQ(count(first), 2u) << text;
  EXPECT_EQ(count(second), 2u) << text;
  // Two headings for the genes under their shared tag and one for the pair of neighbours make
  // three.
  EXPECT_EQ(count(">Feature"), 3u) << text;
}

TEST(MisspeltWords, MayBeTheNameOfAnOrganism) {
  const auto lines = [](const std::string& comment) {
    // The comment is put behind this part of the coding region, which occurs once in the record.
    // The organism's name is changed as well, so that it contains the misspelt word.
    const std::string region = "{ frame one, code { id 11 } }";
    return found(DISC_FLATFILE_FIND_ONCALLER,
                 with_change(with_change(one_gene_record(), "taxname \"Felix lactis\"",
                                         "taxname \"Felix colour\""),
                             region, region + ", comment \"" + comment + "\""));
  };
  EXPECT_EQ(lines("of Felix colour"), "");
  // A further character makes it another word than the organism's name, so the excuse no longer
  // holds and the misspelling is reported.
  EXPECT_EQ(lines("of Felix colour2"), "1 objects contain colour\n");
}

TEST(Barcodes, AreTestedMarkedAndReported) {
  // 410 bases are below the minimum of 500, and 10 of 410 give the 2.4% in the texts below.
  const std::string bases = std::string(400, 'A') + std::string(10, 'N');
  const TextRecord record(bases_text("x", bases,
                                     source_text("{ subtype specimen-voucher, subname \"V 1\" }",
                                                 "{ subtype fwd-primer-seq, name \"ACGT\" }, "
                                                 "{ subtype rev-primer-seq, name \"ACGT\" }")));
  record.index();
  EXPECT_TRUE(GetBarcodePassFail(record.entry()).empty());  // it isn't marked as one
  // Without the need for a mark, the unmarked sequence is tested too. The other settings keep
  // their defaults.
  const BarcodeTestConfig every{.requireBarcodeTech = false};
  auto* sequence = record_of<Bioseq>(record.entry());
  EXPECT_FALSE(BarcodeTestResultsForBioseq(sequence));
  // True means that the source fails: it has no country. The last argument can let it off, a
  // voucher is there, and without a test nothing can fail.
  EXPECT_TRUE(BarcodeBioSourceTest(sequence, HasCountry, false));
  EXPECT_FALSE(BarcodeBioSourceTest(sequence, HasCountry, true));
  EXPECT_FALSE(BarcodeBioSourceTest(sequence, HasVoucher, false));
  EXPECT_FALSE(BarcodeBioSourceTest(sequence, nullptr, false));
  const auto results = GetBarcodePassFail(record.entry(), every);
  // The results are used by index from here on, so the test must stop if there are none.
  ASSERT_EQ(results.size(), 1u);
  EXPECT_EQ(SummaryTextFromBarcodeTestResults(results[0]),
            "lcl|x\tNO\tToo Short,Missing Country,Too Many Ns:2.4%");
  // The XML form gives one message for each failed test. The return value is false because the
  // sequence didn't pass.
  EXPECT_EQ(printed([&](std::FILE* file) {
              EXPECT_FALSE(BarcodeValidateOneSeqEntry(file, record.entry(), {.xml = true}));
            }),
            "  <message severity=\"WARNING\" seq-id=\"x\"> Too Short:Length should be at least "
            "500</message>\n"
            "  <message severity=\"WARNING\" seq-id=\"x\"> Missing Country</message>\n"
            "  <message severity=\"WARNING\" seq-id=\"x\"> Too Many Ns:2.4%</message>\n");

  ApplyBarcodeTech(nullptr, results);
  ApplyBarcodeKeywords(nullptr, results);
  // Applied a second time on purpose: one removal below must be enough, and the next must find
  // nothing.
  ApplyBarcodeKeywords(nullptr, results);
  // The mark makes the default settings find the sequence now. Once it is taken away again, at the
  // end, the result is empty as at the start.
  EXPECT_EQ(GetBarcodePassFail(record.entry()).size(), 1u);
  EXPECT_TRUE(RemoveBarcodeKeywordFromBioseq(results[0].bioseq));
  EXPECT_FALSE(RemoveBarcodeKeywordFromBioseq(results[0].bioseq));
  EXPECT_TRUE(RemoveBarcodeTechFromBioseq(results[0].bioseq));
  EXPECT_TRUE(GetBarcodePassFail(record.entry()).empty());
}

TEST(Barcodes, BecomeCrossReferencesOfTheOrganism) {
  const auto general = [](const char* tag) {
    return "general { db \"uoguelph\", tag " + std::string(tag) + " }";
  };
  // The same database with both kinds of tag, a text and a number.
  const TextRecord record("seq { id { " + general("str \"X1\"") + ", " + general("id 7") +
                          " }, descr { source { org { taxname \"Felix\" } } }, inst { repr "
                          "virtual, mol dna, length 300 } }");
  record.index();
  auto* sequence = record_of<Bioseq>(record.entry());
  // The second turn must add nothing, or each name would appear twice below.
  for (int time = 0; time < 2; ++time) ApplyBarcodeDbxrefsToBioseq(sequence);
  std::string names;
  for (const ValNode& node : each(record_of<BioSource>(sequence->descr)->org->db)) {
    const auto* tag = record_of<Dbtag>(&node);
    // Reads the text even for the tag that was the number 7, so the number must have been turned
    // into text on the way.
    names += std::string(tag->db) + ":" + tag->tag->str + " ";
  }
  EXPECT_EQ(names, "BOLD:X1 BOLD:7 ");
}

}  // namespace
}  // namespace quorl
