// Titles and letters of records beside others of the same names.
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "objects/features/feature_label.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "runtime/files/printed.h"
#include "seqaccess/fasta/fasta_stream.h"
#include "seqaccess/features/index.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/codon_display.h"
#include "seqaccess/residues/fetched_letters.h"
#include "seqaccess/residues/seq_port.h"
#include "seqaccess/titles/feature_title.h"
#include "seqaccess/titles/record_title.h"
#include "seqaccess/titles/title.h"
#include "tests/discrepancy/one_gene_record.h"
#include "tests/record_utils/company.h"

namespace quorl {
namespace {

// Joins two kinds of title for each sequence in the entry into one string, so that a difference in
// a single title is enough to fail the comparison.
TEST(SequenceCompany, OfTheSameNamesChangesNoTitle) {
  // Such a protein is known by its gene.
  const std::string text =
      with_change(one_gene_record(), "felicin synthase", "hypothetical protein");
  expect_same_in_company(text, namesake_record(), [](SeqEntry* entry, auto step) {
    // The features are indexed before the first step, as the titles draw on them.
    SeqMgrIndexFeatures(ObjMgrGetEntityIDForChoice(entry), nullptr);
    step();
    std::string titles;
    walk_entry(
        entry, [](BioseqSet&) {},
        [&](Bioseq& sequence) {
          // A title stored in the record is ignored, which forces the line to be composed from the
          // features.
          titles += definition_line(&sequence, {.ignore_title = true}, nullptr) + "\n";
          step();
          titles += record_title(&sequence, true, true) + "\n";
          step();
        });
    return titles;
  });
}

// Compares feature labels and the protein's definition line, once with a protein name in the
// record and once without, since a nameless protein has to get its label in another way.
TEST(SequenceCompany, OfTheSameNamesChangesNoName) {
  const std::string nameless =
      with_change(one_gene_record(), "name { \"felicin synthase\" }", "processed mature");
  for (const std::string& text : {one_gene_record(), nameless}) {
    expect_same_in_company(text, namesake_record(), [](SeqEntry* entry, auto step) {
      SeqMgrIndexFeatures(ObjMgrGetEntityIDForChoice(entry), nullptr);
      std::string names;
      each_feature_in(entry, [&](SeqFeat& feature) {
        char label[40];
        step();
        FeatDefLabel(&feature, label, sizeof label, 1);
        names += std::string(label) + "\n";
      });
      Bioseq* protein = nullptr;
      // FindProt leaves its find in protein through the pointer passed along.
      SeqEntryList(entry, &protein, FindProt, 0, 0);
      step();
      return names + FindProtDefLine(protein, true);
    });
  }
}

// Writes the bases, the translation and the codon display of each feature to one file, with a step
// before each of them; printed returns what was written as a string.
TEST(SequenceCompany, OfTheSameNamesChangesNoLetter) {
  expect_same_in_company(one_gene_record(), namesake_record(), [](SeqEntry* entry, auto step) {
    return printed([&](std::FILE* file) {
      each_feature_in(entry, [&](SeqFeat& feature) {
        SeqMgrIndexFeatures(ObjMgrGetEntityIDForChoice(entry), nullptr);
        step();
        CdRegionFastaStream(&feature, file, {});
        step();
        TranslationFastaStream(&feature, file, {});
        step();
        std::fputs(GetSequenceByFeature(&feature).c_str(), file);
        step();
        std::fputs(make_cds_paragraph(&feature, 0, 9).c_str(), file);
      });
    });
  });
}

// The whole has no letters of its own but points to its part by name, and both records use the
// same two names. Their parts differ in letters and in length, ACGT against TTTTTT, so taking the
// wrong part changes the result either way.
TEST(SequenceCompany, OfTheSameNamesChangesNoPart) {
  const auto assembled = [](const std::string& letters) {
    const std::string length = std::to_string(letters.size());
    return "set { class segset, seq-set { seq { id { local str \"whole\" }, inst { repr seg, "
           "mol dna, length " +
           length +
           ", ext seg { whole local str \"part\" } } }, "
           "set { class parts, seq-set { seq { id { local str \"part\" }, inst { repr raw, "
           "mol dna, length " +
           length + ", seq-data iupacna \"" + letters + "\" } } } } } }";
  };
  expect_same_in_company(assembled("ACGT"), assembled("TTTTTT"), [](SeqEntry* entry, auto step) {
    Bioseq* whole = FindNucBioseq(entry);
    const OwnedSeqPort port(SeqPortNew(whole, 0, -1, STRAND_PLUS, SEQCODE_IUPACNA));
    const std::vector<uint8_t> residues = remaining_residues(port.get());
    step();
    // One number is enough for the lengths, because the whole has one segment.
    int32_t length = 0;
    BioseqGetSegLens(whole, &length);
    return std::string(residues.begin(), residues.end()) + " " + std::to_string(length);
  });
}

}  // namespace
}  // namespace quorl
