// What a record says of its sequences as a whole: the organism, the molecule, the publications.
#include <string>

#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"

namespace quorl {
namespace {

// Gives the nucleotide a second identifier, an accession beside the local one. The brace in the
// sought text keeps it to the sequence's own list of identifiers; locations write "id local str"
// without a brace and do not match.
const Change kMardeck = {
    R"(id { local str "dna" })",
    R"(id { local str "dna" , mardeck { accession "AB123456" , version 1 } })"};

// Three changes that belong together, since checks look at name and lineage alike. The rest of the
// source stays as it was: strain K-12, Norway, genomic location and genetic code 11. Cases built
// on this list still carry those values.
std::vector<Change> of_organism(const std::string& name, const std::string& lineage,
                                const std::string& division) {
  return {{"taxname \"Escherichia coli\"", "taxname \"" + name + "\""},
          {"\"Bacteria; Proteobacteria; Escherichia\"", "\"" + lineage + "\""},
          {"div \"BCT\"", "div \"" + division + "\""}};
}

TEST(Sources, HaveQualifiersThatFitTheOrganism) {
  // The three organisms differ in lineage, which decides what a qualifier may say: the same /sex
  // is accepted for the animal and reported for the fungus.
  const auto fungus = of_organism("Candida albicans", "Eukaryota; Fungi; Dikarya", "PLN");
  const auto animal = of_organism("Felis catus", "Eukaryota; Metazoa; Chordata", "MAM");
  // The third word of the name is there for the variety cases: "parviglumis" is found in it, while
  // "parvi", only the beginning of that word, is not.
  const auto plant = of_organism("Zea mays parviglumis", "Eukaryota; Viridiplantae", "PLN");
  // Each case pairs a list of changes to the record with the whole text of the findings, and an
  // empty text means that there must be none. For an organism of no known group the value decides:
  // "female" passes for /sex, "F" does not. Several cases rest on what the record already holds.
  // The environmental sample is reported for its strain because K-12 is still there, and the
  // mitochondrion brings a conflict of codes because the coding region keeps code 11 while the
  // source gives no code for that location.
  expect_findings(
      kCleanRecord,
      {
          {fungus + with_subsource("sex", "female"),
           "2 BioSourceInconsistency: Unexpected use of /sex qualifier\n"},
          {of_organism("Odd thing", "Eukaryota; x", "INV") + with_subsource("sex", "female"), ""},
          {of_organism("Odd thing", "Eukaryota; x", "INV") + with_subsource("sex", "F"),
           "2 BioSourceInconsistency: Unexpected use of /sex qualifier\n"},
          {fungus + with_subsource("mating-type", "male"),
           "2 BioSourceInconsistency: Unexpected use of /mating_type qualifier\n"},
          {fungus + with_subsource("mating-type", "A1"), ""},
          {animal + with_subsource("sex", "anything"), ""},
          {plant + with_orgmod("variety", "parviglumis"), ""},
          {plant + with_orgmod("variety", "parvi"),
           "2 BioSourceInconsistency: Variety value specified is not found in taxname\n"},
          {{with_orgmod("variety", "x")},
           "2 BadOrgMod: Orgmod variety should only be in plants, fungi, or cyanobacteria\n"
           "2 BioSourceInconsistency: Variety value specified is not found in taxname\n"},
          {{with_orgmod("strain", "x")},
           "2 BadOrgMod: Multiple strain qualifiers on the same BioSource\n"},
          {{with_orgmod("nat-host", "Escherichia coli")},
           "2 BadOrgMod: Specific host is identical to taxname\n"},
          {{with_subsource("environmental-sample", "")},
           "3 BioSourceInconsistency: Strain should not be present in an environmental sample\n"
           "2 BioSourceInconsistency: Environmental sample should also have isolation source or "
           "specific host annotated\n"},
          {{with_subsource("germline", ""),
            {"\"Norway: Bergen\" }", "\"Norway: Bergen\" } , { subtype rearranged , name \"\" }"}},
           "2 BioSourceInconsistency: Germline and rearranged should not both be present\n"},
          {{{"genome genomic", "genome mitochondrion"}},
           "2 BioSourceInconsistency: Bacterial source should not have organelle location\n"
           "2 GenCodeMismatch: Genetic code conflict between CDS (code 11) and BioSource (code "
           "0)\n"},
          {{with_subsource("plasmid-name", "")},
           "2 BioSourceInconsistency: Plasmid subsource but not plasmid location\n"},
      });
}

TEST(Sources, HaveValuesOfTheirKind) {
  // The value brings its own quotes, because the sought text includes them.
  const auto country = [](const char* value) { return Change{"\"Norway: Bergen\"", value}; };
  // The coordinates are judged against the record's country. 60.39 N 5.32 E lies in Norway; one
  // wrong letter is reported as the wrong hemisphere, and swapped numbers as exchanged. 95 N is
  // beyond 90 and fits no country either, hence two findings. A frequency needs digits behind its
  // point, so "0." is reported and ".5" is not; "1" is reported too, but with a lower number in
  // front. In a note, "strain:" counts only at the start of a word, so "mystrain:" passes. Burma
  // comes after the added Norway because it overwrites the text that with_subsource looks for.
  expect_findings(
      kCleanRecord,
      {
          {{with_subsource("frequency", ".5")}, ""},
          {{with_subsource("frequency", "0.25")}, ""},
          {{with_subsource("frequency", "1")},
           "1 BioSourceInconsistency: bad frequency qualifier value 1\n"},
          {{with_subsource("frequency", "0.")},
           "2 BioSourceInconsistency: bad frequency qualifier value 0.\n"},
          {{with_subsource("frequency", "50%")},
           "2 BioSourceInconsistency: bad frequency qualifier value 50%\n"},
          {{country("\"Norge\"")}, "2 BadCountryCode: Bad country name [Norge]\n"},
          {{country("\"norway\"")},
           "2 BadCountryCapitalization: Bad country capitalization [norway]\n"},
          {{with_subsource("country", "Norway"), country("\"Burma\"")},
           "1 ReplacedCountryCode: Replaced country name [Burma]\n"
           "2 BadCountryCode: Multiple country names on BioSource\n"
           "2 MultipleSourceQualifiers: Multiple country qualifiers present\n"},
          {{with_subsource("lat-lon", "60.39 N 5.32 E")}, ""},
          {{with_subsource("lat-lon", "60.39 S 5.32 E")},
           "2 LatLonValue: Latitude should be set to N (northern hemisphere)\n"},
          {{with_subsource("lat-lon", "60.39 N 5.32 W")},
           "2 LatLonValue: Longitude should be set to E (eastern hemisphere)\n"},
          {{with_subsource("lat-lon", "5.32 N 60.39 E")},
           "2 LatLonValue: Latitude and longitude values appear to be exchanged\n"},
          {{with_subsource("lat-lon", "95 N 5 E")},
           "2 LatLonRange: latitude value is out of range - should be between 90.00 N and 90.00 S\n"
           "1 LatLonCountry: Lat_lon '95 N 5 E' does not map to 'Norway'\n"},
          {{with_subsource("collection-date", "01-Jan-2099")},
           "2 BadCollectionDate: Collection_date is in the future\n"},
          {{with_subsource("chromosome", "1"), with_subsource("chromosome", "2")},
           "2 MultipleChromosomes: Multiple conflicting chromosome qualifiers\n"},
          {{with_subsource("fwd-primer-seq", "acgt")},
           "2 BadPCRPrimerSequence: PCR primer does not have both sequences\n"},
          {{with_subsource("other", "in strain:x")},
           "2 StructuredSourceNote: Source note has structured tag 'strain:'\n"},
          {{with_subsource("other", "mystrain:x")}, ""},
          {{{R"(db { { db "taxon" , tag id 562 } } ,)", ""}}, ""},
          {{{R"(db { { db "taxon" , tag id 562 } })",
             R"(db { { db "taxon" , tag id 562 } , { db "taxon" , tag id 563 } })"}},
           "2 BioSourceDbTagConflict: BioSource uses db taxon multiple times\n"},
      });
}

TEST(Descriptors, AgreeWithEachOther) {
  // The comma in "genome genomic ," keeps this change to the source and away from "biomol
  // genomic". Taken alone, the list gives two findings, one for the organism's name and one for
  // the origin, as the molecule is still genomic. Turning biomol into other-genetic settles both.
  const auto artificial =
      of_organism("synthetic construct", "other sequences; artificial sequences", "SYN") +
      Change{"genome genomic ,", "genome genomic , origin artificial ,"};
  // The sought text begins with a quote and ends with "gene", so the organism's name is not
  // touched.
  const auto title = [](const std::string& text) {
    return Change{"\"Escherichia coli gene\"", "\"" + text + "\""};
  };
  // The record already has one title and one molinfo, so adding a single one makes a pair. Among
  // the modifiers 10 is partial, 11 is complete and 16 is no-left: complete clashes with each of
  // the others, whichever comes first, while partial and no-left go together. The two dates are
  // given in both orders and must yield the same finding. A date with only a year lacks both month
  // and day. A title may end in one full stop but not in three or in a semicolon, and LMID counts
  // only with a number behind it.
  expect_findings(
      kCleanRecord,
      {
          {{with_descriptor("molinfo { biomol mRNA }")},
           "3 Inconsistent: Inconsistent Molinfo-biomol [1] and [3]\n"},
          {{with_descriptor("title \"b\"")},
           "3 MultipleTitles: Undesired multiple title descriptors\n"},
          {artificial + Change{"biomol genomic", "biomol other-genetic"}, ""},
          {artificial,
           "2 InvalidForType: synthetic construct should have other-genetic\n"
           "2 InvalidForType: artificial origin should have other-genetic\n"},
          {{title("Escherichia coli gene...")},
           "2 BadPunctuation: Title descriptor ends in bad punctuation\n"},
          {{title("Escherichia coli gene.")}, ""},
          {{title("Escherichia coli gene;")},
           "2 BadPunctuation: Title descriptor ends in bad punctuation\n"},
          {{title("Escherichia coli gene (LMID 123)")},
           "2 TitleHasLMID: Title descriptor has internal LMID\n"},
          {{title("Escherichia coli gene (LMID )")}, ""},
          {{with_descriptor("modif { complete , no-left }")},
           "3 Inconsistent: Inconsistent KXBB-mod [11] and [16]\n"
           "3 InvalidForType: Modif descriptor is obsolete\n"},
          {{with_descriptor("modif { no-left , partial , complete }")},
           "3 Inconsistent: Inconsistent KXBB-mod [10] and [11]\n"
           "3 Inconsistent: Inconsistent KXBB-mod [16] and [11]\n"
           "3 InvalidForType: Modif descriptor is obsolete\n"},
          {{with_descriptor("create-date std { year 2005 , month 3 , day 2 } , update-date std { "
                            "year 2005 , month 3 , day 1 }")},
           "2 Inconsistent: Inconsistent create_date [Mar 2, 2005] and update_date [Mar 1, "
           "2005]\n"},
          {{with_descriptor("update-date std { year 2005 , month 3 , day 1 } , create-date std { "
                            "year 2005 , month 3 , day 2 }")},
           "2 Inconsistent: Inconsistent create_date [Mar 2, 2005] and update_date [Mar 1, "
           "2005]\n"},
          {{with_descriptor("create-date std { year 2005 }")},
           "3 BadDate: Create date has error - BAD_MONTH BAD_DAY\n"},
          {{with_descriptor("comment \"\"")}, "3 MissingText: Comment descriptor needs text\n"},
          {{with_descriptor("comment \"a\" , comment \"a\"")},
           "2 MultipleComments: Undesired multiple comment descriptors, identical text\n"},
          {{with_descriptor("name \"a\" , name \"b\"")},
           "2 MultipleNames: Undesired multiple name descriptors, different text\n"},
          {{with_descriptor("method other")},
           "3 InvalidForType: Nucleic acid with protein sequence method\n"
           "3 InvalidForType: Method descriptor is obsolete\n"},
      });
}

TEST(Molecules, AreAsCompleteAsTheyClaim) {
  const Change complete = {"biomol genomic", "biomol genomic , completeness complete"};
  // The sought text includes the molecule and the length 90, so it must be kept in step with the
  // record.
  const Change circular = {"mol dna , length 90", "mol dna , length 90 , topology circular"};
  // The longer "coli gene" picks the title of the nucleotide; the title of the publication, "A
  // gene", does not match.
  const Change titled = {"coli gene\"", "coli complete genome\""};
  // The cases add one change at a time. The claim of completeness passes with a local identifier
  // alone and is questioned once an accession is there, until the title says "complete genome". A
  // circular molecule without that title gets a different finding in place of the first. RNA is
  // refused for tech wgs but accepted for sts with biomol mRNA. In the last case the form of the
  // accession, four letters and eight digits, is enough to demand tech wgs.
  expect_findings(
      kCleanRecord,
      {
          {{complete}, ""},
          {{complete, kMardeck}, "3 UnwantedCompleteFlag: Suspicious use of complete\n"},
          {{complete, kMardeck, titled}, ""},
          {{complete, kMardeck, circular},
           "2 CompleteCircleProblem: Circular topology has complete flag set, but title should say "
           "complete sequence or complete genome\n"},
          {{complete, kMardeck, circular, titled}, ""},
          {{{"biomol genomic", "biomol genomic , tech wgs"}, {"mol dna", "mol rna"}},
           "3 ConflictingBiomolTech: HTGS/STS/GSS/WGS sequence should not be RNA\n"},
          {{{"biomol genomic", "biomol mRNA , tech sts"}, {"mol dna", "mol rna"}}, ""},
          {{{R"(id { local str "dna" })",
             R"(id { local str "dna" , embl { accession "ABCD01000001" , version 1 } })"}},
           "3 Inconsistent: WGS accession should have Mol-info.tech of wgs\n"},
      });
}

TEST(Publications, SayWhereTheyAppeared) {
  // An article of a journal, with the rest of its imprint.
  const auto article = [](const std::string& imprint,
                          const std::string& journal = "iso-jta \"J X\"") {
    // The sought text spans several lines and must equal the record's, indentation included, so
    // laying out either one anew breaks the match. The year stands before `imprint` with a comma
    // behind it; `imprint` itself therefore starts without one and must not be empty.
    return Change{R"(gen {
          cit "Unpublished" ,
          authors { names std { { name name { last "Hansen" , initials "L." } } } } ,
          title "A gene" })",
                  R"(article { title { name "A gene" } ,
          authors { names std { { name name { last "Hansen" , initials "L." } } } } ,
          from journal { title { )" +
                      journal + R"( } , imp { date std { year 2001 } , )" + imprint + " } } }"};
  };
  const auto pages = [&](const char* text) {
    // The volume is always given here, so that a finding can come only from the pages.
    return article("volume \"1\" , pages \"" + std::string(text) + "\"");
  };
  const auto author = [](const char* name) {
    // Replaces only the parts of the name. The braces around them stay, so the argument is a bare
    // list such as last and initials.
    return Change{"last \"Hansen\" , initials \"L.\"", name};
  };
  // The last brace closes the list of authors. It has to be part of the sought text so that
  // further authors can be put in before it.
  const std::string list = R"({ { name name { last "Hansen" , initials "L." } } })";
  const auto authors = [&](const std::string& more) {
    // Hansen stays the first author. `more` holds whole entries in their own braces, without a
    // comma in front.
    return Change{list, R"({ { name name { last "Hansen" , initials "L." } } , )" + more + " }"};
  };
  // A range may span 50 pages: 123-173 passes, and 123-180, a span of 57, does not. A letter
  // before the numbers or a single page is accepted. A missing volume is excused when the
  // journal's name starts with "(er)". Unpublished work may be spelled with a small letter, but
  // "In press" is no valid text for it and then lacks a date as well. "St.Clair" may have its
  // point, "Mc.Donald" may not. An author "et" with initials "al." is taken for et al., while one
  // with a first name and initials "J." counts as a person.
  expect_findings(
      kCleanRecord,
      {
          {{pages("123-173")}, ""},
          {{pages("123-180")}, "2 BadPageNumbering: Page numbering greater than 50\n"},
          {{pages("S12-S18")}, ""},
          {{pages("0-5")}, "2 BadPageNumbering: Page numbering has zero value\n"},
          {{pages("18-12")}, "2 BadPageNumbering: Page numbering out of order\n"},
          {{pages("12")}, ""},
          {{article("volume \"1\"")}, "3 MissingPubInfo: Journal pages missing\n"},
          {{article("pages \"1-5\"")}, "3 MissingPubInfo: Journal volume missing\n"},
          {{article("pages \"1-5\"", "iso-jta \"J X\" , name \"(er) J X\"")}, ""},
          {{article("volume \"1\" , pages \"1-5\"", "name \"J X\"")}, ""},
          {{article("volume \"1\" , pages \"1-5\" , prepub in-press")}, ""},
          {{{"cit \"Unpublished\"", "cit \"unpublished\""}}, ""},
          {{{"cit \"Unpublished\"", "cit \"In press\""}},
           "3 MissingPubInfo: Unpublished citation text invalid\n"
           "2 MissingPubInfo: Publication date missing\n"},
          {{author("last \"St.Clair\" , initials \"L.\"")}, ""},
          {{author("last \"Mc.Donald\" , initials \"L.\"")},
           "3 BadCharInAuthorLastName: Bad characters in author Mc.Donald\n"},
          {{author("last \"Hansen\" , initials \"3.\"")},
           "2 BadCharInAuthorName: Bad characters in author 3.\n"},
          {{authors("{ name name { last \"et al\" } } , { name name { last \"Olsen\" , initials "
                    "\"A.\" } }")},
           "2 AuthorListHasEtAl: Author list contains et al.\n"},
          {{authors("{ name name { last \"et\" , initials \"al.\" } }")},
           "2 AuthorListHasEtAl: Author list ends in et al.\n"},
          {{authors("{ name name { last \"et\" , first \"J\" , initials \"J.\" } }")}, ""},
      });
}

}  // namespace
}  // namespace quorl
