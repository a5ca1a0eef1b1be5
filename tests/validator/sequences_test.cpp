// What is said about a sequence by itself: its identifiers, letters, pieces and ends.
#include <string>

#include "objects/location.h"
#include "objects/sequence.h"
#include "tests/validator/clean_record.h"
#include "tests/validator/findings.h"
#include "validator/features/qualifiers.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

// Keeps the local id "dna" in front and adds the new ids behind it, so that parts of the record
// that refer to lcl|dna still find their sequence. The argument may hold several ids separated by
// commas.
Change with_id(const std::string& id) {
  return {R"(id { local str "dna" })", R"(id { local str "dna" , )" + id + " }"};
}
Change with_protein_id(const std::string& id) {
  return {R"(id { local str "protein" })", R"(id { local str "protein" , )" + id + " }"};
}
// For "embl" and "A12345" this gives embl { accession "A12345" , version 1 }. The kind is a
// parameter because the same text can be legal under one kind and not under another.
std::string accession(const std::string& kind, const std::string& text) {
  return kind + " { accession \"" + text + "\" , version 1 }";
}

TEST(SequenceIds, HaveTheFormOfTheirDatabase) {
  // Searches for one message instead of comparing the whole report, since a changed id may bring
  // other findings with it. The line break at the end of the search text makes the accession match
  // in full.
  const auto complains = [](const std::string& kind, const std::string& text) {
    const std::string all = findings_after(kCleanRecord, {with_id(accession(kind, text))});
    return all.find("BadSeqIdFormat: Bad accession " + text + "\n") != all.npos;
  };
  // One letter with five digits, two with six and four with eight are accepted on a nucleotide.
  for (const char* good : {"A12345", "AB123456", "ABCD12345678"}) {
    EXPECT_FALSE(complains("embl", good)) << good;
  }
  // These fail for too few digits, for three letters on a nucleotide, for lower case and for a
  // letter among the digits.
  for (const char* bad : {"A1234", "AAA12345", "ab123456", "A1B234"}) {
    EXPECT_TRUE(complains("embl", bad)) << bad;
  }
  for (const char* good : {"NM_123456", "NM_12345678", "NZ_ABCD12345678"}) {
    EXPECT_FALSE(complains("other", good)) << good;
  }
  // The underscore must follow two letters, and after NM_ six or eight digits pass while seven do
  // not.
  for (const char* bad : {"NM123456", "N_M123456", "NM_1234567"}) {
    EXPECT_TRUE(complains("other", bad)) << bad;
  }
  // On a protein the rule turns round: three letters with five digits pass, and A12345, good on
  // the nucleotide above, is reported. General ids conflict only within one database, so a with b
  // is fine but a with a is not. A kx of 0 gives two findings, one for the zero and one for the
  // lacking accession.
  expect_findings(
      kCleanRecord,
      {
          {{with_protein_id(accession("embl", "AAA12345"))}, ""},
          {{with_protein_id(accession("embl", "A12345"))},
           "3 BadSeqIdFormat: Bad accession A12345\n"},
          {{with_id(R"(general { db "a" , tag id 1 } , general { db "b" , tag id 1 })")}, ""},
          {{with_id(R"(general { db "a" , tag id 1 } , general { db "a" , tag id 2 })")},
           "3 ConflictingIdsOnBioseq: Conflicting ids on a Bioseq: (gnl|a|1 - gnl|a|2)\n"},
          {{with_id(R"(general { db "LRG" , tag str "LRG_1" })")},
           "4 ConflictingIdsOnBioseq: LRG sequence needs NG_ accession\n"},
          {{with_id("kx 5")}, "3 KxWithoutAccession: No accession on sequence with kx number\n"},
          {{with_id("kx 0")},
           "4 ZeroKxNumber: Invalid KX number\n"
           "3 KxWithoutAccession: No accession on sequence with kx number\n"},
      });
}

// One sequence by itself, with the rest of its molinfo and its instance.
std::string alone(const std::string& more_info, const std::string& instance) {
  // Title, source and publication are filled in so that a sound instance yields an empty report
  // and each finding comes from what the caller passed. Text in more_info follows "biomol genomic"
  // directly and so must begin with its own comma, as in ", tech wgs". The id "x" is used again by
  // the self-referential delta row.
  return R"(Seq-entry ::= seq { id { local str "x" } , descr { title "Escherichia coli gene" ,
  molinfo { biomol genomic )" +
         more_info + R"( } ,
  source { org { taxname "Escherichia coli" , db { { db "taxon" , tag id 562 } } ,
    orgname { lineage "Bacteria; Proteobacteria" , gcode 11 , div "BCT" } } } ,
  pub { pub { gen { cit "Unpublished" ,
    authors { names std { { name name { last "Hansen" , initials "L." } } } } , title "A gene" } } } } ,
inst { )" +
         instance + " } }\n";
}
// The length is taken from the letters alone; the line breaks put in after each 500 letters and at
// the end are not counted. Text in more lands between the length and the data, so it too needs a
// leading comma.
std::string raw(const std::string& letters, const std::string& more = "") {
  std::string lines;
  for (size_t i = 0; i < letters.size(); i += 500) lines += letters.substr(i, 500) + "\n";
  return "repr raw , mol dna , length " + std::to_string(letters.size()) + more +
         " , seq-data iupacna \"" + lines + "\"";
}
// A count of 0 gives an empty string, because the count is compared before it is lowered.
std::string times(size_t count, const char* text) {
  std::string all;
  while (count-- > 0) all += text;
  return all;
}
struct Alone {
  std::string record;
  std::string expected;
};
// Compares the full report, so an extra finding fails a row just as a lost one does. The record is
// printed on failure because the rows have no names.
void expect_alone(const std::vector<Alone>& rows) {
  for (const Alone& row : rows) {
    EXPECT_EQ(findings_after(row.record, {}), row.expected) << row.record;
  }
}

TEST(SequenceInstances, HoldWhatTheyAnnounce) {
  // In zorv4na each hex digit is one base, so ten digits are too short for length 11. Twelve
  // digits are accepted for 11 bases, since whole bytes leave half a byte over. A virtual sequence
  // is the reverse of a raw one: it may lack data and must not have any.
  expect_alone({
      {alone("", "repr raw , mol dna , length 20"),
       "4 SeqDataNotFound: Missing Seq-data on raw Bioseq\n"},
      {alone("", "repr raw , mol dna , length 11 , seq-data zorv4na '1111111111'H"),
       "4 SeqDataLenWrong: Bioseq.seq_data too short [10] for given length [11]\n"},
      {alone("", "repr raw , mol dna , length 11 , seq-data zorv4na '111111111111'H"), ""},
      {alone("", "repr virtual , mol dna , length 20 , seq-data iupacna \"ACGTACGTACGTACGTACGT\""),
       "3 SeqDataNotAllowed: Seq-data not allowed on virtual Bioseq\n"},
      {alone("", "repr raw , mol other , length 11 , seq-data iupacna \"ACGTACGTACG\""),
       "3 MolOther: Bioseq.mol is type other\n"},
      {alone("", "repr raw , mol dna , length 9 , seq-data iupacna \"ACGTACGTA\""),
       "2 ShortSeq: Sequence only 9 residues\n"},
      {alone("", "repr virtual , mol dna"), ""},  // of unknown length
  });
}

TEST(ProteinTitles, SayWhatOneMadeNowWould) {
  // The protein gets a second name as well as the title, so that titles built from the first name
  // alone and from both names can be told apart.
  const auto with_title = [](const std::string& title) -> std::vector<Change> {
    return {{R"(name { "shining enzyme" })", R"(name { "shining enzyme" , "glow maker" })"},
            {"descr { molinfo { biomol peptide",
             "descr { title \"" + title + "\" , molinfo { biomol peptide"}};
  };
  const std::string differs =
      "2 InconsistentProteinTitle: Instantiated protein title does not match automatically "
      "generated title\n";
  // A full stop at the end is tolerated after the title with one name but not after the one with
  // both names.
  expect_findings(kCleanRecord,
                  {{with_title("shining enzyme [Escherichia coli]"), ""},
                   {with_title("shining enzyme [Escherichia coli]."), ""},
                   {with_title("shining enzyme; glow maker [Escherichia coli]"), ""},
                   {with_title("shining enzyme; glow maker [Escherichia coli]."), differs}});
}

TEST(SequenceLetters, AreThoseOfTheAlphabet) {
  // Positions count from 1, so the letter after ACGT is at 5. Twelve bad letters fill positions 5
  // to 16; the first ten, up to 14, are listed one by one and a closing line stands for the rest.
  expect_alone({
      {alone("", raw("ACGT1CGTACGTACGT")),
       "4 InvalidResidue: Invalid residue '1' at position [5]\n"},
      {alone("", raw("ACGT" + times(12, "1") + "ACGT")),
       "4 InvalidResidue: Invalid residue '1' at position [5]\n"
       "4 InvalidResidue: Invalid residue '1' at position [6]\n"
       "4 InvalidResidue: Invalid residue '1' at position [7]\n"
       "4 InvalidResidue: Invalid residue '1' at position [8]\n"
       "4 InvalidResidue: Invalid residue '1' at position [9]\n"
       "4 InvalidResidue: Invalid residue '1' at position [10]\n"
       "4 InvalidResidue: Invalid residue '1' at position [11]\n"
       "4 InvalidResidue: Invalid residue '1' at position [12]\n"
       "4 InvalidResidue: Invalid residue '1' at position [13]\n"
       "4 InvalidResidue: Invalid residue '1' at position [14]\n"
       "4 InvalidResidue: More than 10 invalid residues. Checking stopped\n"},
  });
  // Residues and bases are changed together where the translation has to keep agreeing. In the
  // first row the two X at the end are left out of the protein length, 15 - 2 = 13. In the second,
  // NNN replaces the stop codon TAA and translates to a sixteenth residue, so the letters, the
  // length and the zero-based end (14 to 15) all move by one. In the third, NNN replaces the start
  // codon ATG, which lets the leading X match.
  expect_findings(
      kCleanRecord,
      {
          {{{"MAKLERTWGFHINDP", "XAKLERTWGFHINXX"}},
           "2 TerminalXDiscrepancy: Terminal X count for CDS translation (0) and protein product "
           "sequence (2) are not equal\n"
           "3 TransLen: Given protein length [13] does not match translation length [15]\n"},
          // An X is fine where the bases say nothing else.
          {{{"HINDP\"", "HINDPX\""},
            {"length 15", "length 16"},
            {"to 14", "to 15"},
            {"GATCCGTAACG", "GATCCGNNNCG"}},
           "3 NoStop: Missing stop codon\n"
           "2 TrailingX: Sequence ends in 1 trailing X\n"},
          {{{"MAKLERTWGFHINDP", "XAKLERTWGFHINDP"}, {"CTATGGCTAAA", "CTNNNGCTAAA"}},
           "2 LeadingX: Sequence starts with leading X\n"},
          {{{"MAKLERTWGFHINDP", "MAKLERTWGF-INDP"}},
           "3 MisMatchAA: Residue 11 in protein [?] != translation [H] at lcl|dna:51-53\n"
           "3 GapInProtein: [1] internal gap symbols in protein sequence (abcD - shining "
           "enzyme)\n"},
          {{{"mol aa , length 15", "mol aa , length 15 , topology circular , strand ds"}},
           "3 CircularProtein: Non-linear topology set on protein\n"
           "3 DSProtein: Protein not single stranded\n"},
      });
}

TEST(SequenceRuns, OfUnknownBasesHaveLimits) {
  // These 100 bases on either side keep the run internal and make it start at base 101.
  const std::string a = times(25, "ACGT");
  const auto run = [&](size_t count) { return raw(a + times(count, "N") + a); };
  // Each limit is tested from both sides: an internal run is reported from 100 Ns, or from 20 with
  // tech wgs. A run at an end is reported only as terminal, even at 150 Ns. Ten Ns at an end raise
  // the leading figure from 2 to 3, but a circular topology holds it at 2.
  expect_alone({
      {alone("", run(99)), ""},
      {alone("", run(100)),
       "2 InternalNsInSeqRaw: Run of 100 Ns in raw sequence starting at base 101\n"},
      {alone(", tech wgs", run(19)), ""},
      {alone(", tech wgs", run(20)),
       "2 InternalNsInSeqRaw: Run of 20 Ns in raw sequence starting at base 101\n"},
      {alone("", raw(times(150, "N") + a + a)), "3 TerminalNs: N at beginning of sequence\n"},
      {alone("", raw(times(10, "N") + a)), "3 TerminalNs: N at beginning of sequence\n"},
      {alone("", raw(times(9, "N") + a)), "2 TerminalNs: N at beginning of sequence\n"},
      {alone("", raw(times(10, "N") + a, " , topology circular")),
       "2 TerminalNs: N at beginning of sequence\n"},
      {alone("", raw(a + times(10, "N"))), "3 TerminalNs: N at end of sequence\n"},
  });
}

TEST(DeltaSequences, AlternateBetweenBasesAndGaps) {
  // A literal with data, whose length always agrees with its letters.
  const auto bases = [](const std::string& letters) {
    return "literal { length " + std::to_string(letters.size()) + " , seq-data iupacna \"" +
           letters + "\" }";
  };
  // The total length is passed in and not summed from the pieces, so that a row can announce a
  // wrong one, such as 41 for two pieces of 20.
  const auto delta = [](size_t length, std::initializer_list<std::string> pieces) {
    std::string all;
    for (const std::string& one : pieces) all += (all.empty() ? "" : " ,\n") + one;
    return "repr delta , mol dna , length " + std::to_string(length) + " , ext delta {\n" + all +
           " }";
  };
  // Both pieces are 20 long; a literal with a length and no data is a gap.
  const std::string a = bases(times(5, "ACGT")), gap = "literal { length 20 }";
  // The first piece holds 20 + count + 20 bases, then come a gap of 20 and a last piece of 20,
  // which makes 80 + count.
  const auto run_of = [&](size_t count) {
    return delta(80 + count,
                 {bases(times(5, "ACGT") + times(count, "N") + times(5, "ACGT")), gap, a});
  };
  // Runs of more than 80 Ns are reported under htgs-1 and of more than 100 without a tech. The
  // "base 1" in those messages is where the component starts; the Ns themselves begin at base 21.
  // Two pieces of bases side by side are a finding only in the htgs-1 row, which also has two gaps
  // together. The self-referential row points at "x", the id that alone() gives the sequence.
  expect_alone({
      {alone("", delta(60, {a, gap, a})), ""},
      {alone(", tech wgs", delta(60, {gap, a, gap})),
       "2 BadDeltaSeq: First delta seq component is a gap\n"
       "2 BadDeltaSeq: Last delta seq component is a gap\n"
       "3 TerminalGap: Gap at beginning of sequence\n"
       "3 TerminalGap: Gap at end of sequence\n"},
      {alone(", tech htgs-3", delta(60, {gap, a, gap})),
       "3 BadDeltaSeq: First delta seq component is a gap\n"
       "3 BadDeltaSeq: Last delta seq component is a gap\n"
       "3 TerminalGap: Gap at beginning of sequence\n"
       "3 TerminalGap: Gap at end of sequence\n"},
      {alone(", tech htgs-1", delta(100, {a, a, gap, gap, a})),
       "3 MissingGaps: HTGS delta seq should have gaps between all sequence runs\n"
       "3 BadDeltaSeq: There is 1 adjacent gap in delta seq\n"},
      {alone("", delta(60, {a, "literal { length 0 }", a, a})),
       "3 SeqLitGapLength0: Gap of length 0 in delta chain\n"},
      {alone(", tech htgs-1", run_of(80)), ""},
      {alone(", tech htgs-1", run_of(81)),
       "2 InternalNsInSeqLit: Run of 81 Ns in delta component 1 that starts at base 1\n"},
      {alone("", run_of(100)), ""},
      {alone("", run_of(101)),
       "2 InternalNsInSeqLit: Run of 101 Ns in delta component 1 that starts at base 1\n"},
      {alone("", delta(40, {bases(times(5, "ACGT")),
                            "loc int { from 0 , to 19 , id local str \"x\" }"})),
       "4 SelfReferentialSequence: Self-referential delta sequence\n"},
      {alone("", delta(41, {a, a})),
       "4 SeqDataLenWrong: Bioseq.seq_data too short [40] for given length [41]\n"},
      {alone("", delta(39, {a, a})),
       "4 SeqDataLenWrong: Bioseq.seq_data is larger [40] than given length [39]\n"},
  });
}

TEST(CuratedRecords, AreKnownByTheirAccessions) {
  struct Row {
    const char* prefix;
    bool nc_or_nt, nc_nt_or_nw, ng_or_nt, is_chromosome;
  };
  // NT is the only prefix that all three functions accept, and NC the only one that counts as a
  // chromosome.
  const Row rows[] = {{"NC", true, true, false, true},
                      {"NT", true, true, true, false},
                      {"NW", false, true, true, false},
                      {"NG", false, false, true, false},
                      {"NM", false, false, false, false}};
  for (const Row& row : rows) {
    const std::string id = accession("other", std::string(row.prefix) + "_123456");
    const OwnedEntry entry = read_entry("Seq-entry ::= seq { id { " + id +
                                        " } , inst { repr virtual , mol dna , length 20 } }");
    // Leaves the test if the record could not be read, before the entry is used below.
    ASSERT_TRUE(entry);
    SeqLoc location{};
    location.choice = SEQLOC_WHOLE;
    // The location borrows the id from the entry, so the entry has to live as long as the location
    // is used.
    location.data.pointer_value = record_of<Bioseq>(entry.get())->id;
    // Starts as the opposite of the expected value, so the check passes only if NGorNT writes the
    // flag. It must do so even when it returns false, as for NC.
    bool is_chromosome = !row.is_chromosome;
    EXPECT_EQ(IsNCorNT(&location), row.nc_or_nt) << row.prefix;
    EXPECT_EQ(IsNCorNTorNW(&location), row.nc_nt_or_nw) << row.prefix;
    EXPECT_EQ(NGorNT(&location, &is_chromosome), row.ng_or_nt) << row.prefix;
    EXPECT_EQ(is_chromosome, row.is_chromosome) << row.prefix;
  }
  EXPECT_TRUE(IsNuclAcc("NM_000014"));
  // Refused in turn for a lower case prefix, a missing underscore, nothing before the underscore
  // and an empty text.
  for (const char* text : {"nm_000014", "AB123456", "_A", ""}) EXPECT_FALSE(IsNuclAcc(text));
  EXPECT_FALSE(IsNuclAcc(nullptr));
}

TEST(CuratedRecords, HaveAStatusThatIsLegal) {
  // The accession comes first and the user object second; the last row below relies on that order.
  const auto tracked = [](const std::string& label, const std::string& status) {
    return std::vector<Change>{
        with_id(accession("other", "NC_123456")),
        with_descriptor("user { type str \"PellorinTracking\" , data { { label str \"" + label +
                        "\" , data str \"" + status + "\" } } }")};
  };
  const std::string missing =
      "3 PellorinTrackingWithoutStatus: PellorinTracking object needs to have Status set\n";
  // The label is matched with its case, so "status" counts as no status at all. The last row takes
  // only the second change, the user object, and without the NC_ accession a further finding about
  // the kind of record appears.
  expect_findings(
      kCleanRecord,
      {
          {tracked("Status", "reviewed"), ""},
          {tracked("Status", "done"),
           "3 PellorinTrackingIllegalStatus: PellorinTracking object has illegal "
           "Status 'done'\n"},
          {tracked("status", "reviewed"), missing},
          {{tracked("status", "reviewed")[1]},
           missing + "3 PellorinTrackingOnNonTovlith: PellorinTracking object should only be "
                     "in Tovlith record\n"},
      });
}

}  // namespace
}  // namespace quorl
