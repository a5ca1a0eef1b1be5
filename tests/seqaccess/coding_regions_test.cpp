/*
 * Checks how coding regions become protein and how positions travel between DNA and protein. The
 * tests build small records in memory, wrap a location into a feature with coding_region, run one
 * library call on it and compare the result with a value derived independently or worked out by
 * hand. Random records drive the translation and mapping tests; fixed sequences cover exceptions,
 * partial ends, frameshifts and display rows. Coordinates passed to interval count from 0 and
 * include both ends, while the printed texts count from 1. The sequence entries must stay alive
 * during a test, because locations refer to them by name.
 */
#include <gtest/gtest.h>

#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/genetic_code.h"
#include "runtime/files/printed.h"
#include "seqaccess/locations/location_parts.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/product_mapping.h"
#include "seqaccess/records/coding_regions.h"
#include "seqaccess/records/codon_display.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqaccess/residues/translate.h"
#include "seqaccess/residues/trna_codons.h"
#include "tests/seqaccess/random_records.h"

namespace quorl {
namespace {

using OwnedFeature = Owned<SeqFeat, SeqFeatFree>;

// Walks the chain of entries inside a genetic code and returns the text of the first one of the
// wanted kind. The text still belongs to the code, so callers must not free it; nullptr means that
// no such entry exists.
const char* entry_text(const GeneticCode* code, uint8_t kind) {
  for (const ValNode& entry : each(record_of<ValNode>(code))) {
    if (entry.choice == kind) return record_of<char>(&entry);
  }
  return nullptr;
}

// Returns 0 when the code carries no number.
int32_t number_of(const GeneticCode* code) {
  for (const ValNode& entry : each(record_of<ValNode>(code))) {
    if (entry.choice == GENCODE_ID) return entry.data.int_value;
  }
  return 0;
}

// Gives the index of a codon in the 64-letter strings of a genetic code, where the first base
// weighs 16, the second 4 and the third 1. ATG gives 16 * 2 + 4 * 0 + 3 = 35. The codon must have
// three letters out of T, C, A and G, since find has no usable position for others.
int codon_number(std::string_view codon) {
  const std::string_view order = "TCAG";
  return int(16 * order.find(codon[0]) + 4 * order.find(codon[1]) + order.find(codon[2]));
}

// Builds a coding region feature that takes over the location, so callers pass a released pointer
// and must not free it themselves. The genetic code is a holder whose value is a chain, here with
// the number as its single entry. A null product leaves the feature without a protein, which is
// enough for plain translation.
OwnedFeature coding_region(SeqLoc* location, uint8_t frame, int32_t code, const char* product) {
  OwnedFeature feature(SeqFeatNew());
  auto* region = CdRegionNew();
  region->frame = frame;
  region->code = GeneticCodeNew();
  auto* number = new_record<ValNode>();
  number->choice = GENCODE_ID;
  number->data.int_value = code;
  region->code->data.pointer_value = number;
  feature->data.choice = SEQFEAT_CDREGION;
  feature->data.value.pointer_value = region;
  feature->location = location;
  if (product) feature->product = whole_location(parse_id(product).get());
  return feature;
}

// Takes over the byte store and frees it after the copy is made. A null store gives the same empty
// string as an empty one, so a failed translation shows up as a mismatch with the expected
// letters.
std::string text_of(ByteStore* protein) {
  const Owned<ByteStore, Qel_BSFree> owned(protein);
  return protein ? std::string(protein->content.begin(), protein->content.end()) : "";
}

// Translates random locations a second time by table lookup and compares. Frames 0 and 1 both
// begin at the first base, frame 2 skips one base and frame 3 two.
TEST(CodingRegions, TranslateWithEveryGeneticCode) {
  RandomRecords records(3);
  records.add(4000, SEQCODE_ZORV2NA);
  records.add(3000, SEQCODE_ZORV2NA);
  int codes = 0;
  for (const GeneticCode& code : each(GeneticCodeTableLoad())) {
    const char* letters = entry_text(&code, GENCODE_ZORVEAA);
    const char* starts = entry_text(&code, GENCODE_SZORVEAA);
    ASSERT_NE(letters, nullptr);
    ++codes;
    for (int i = 0; i < 20; ++i) {
      const auto [location, bases] = records.location(2);
      const auto frame = uint8_t(records.below(4));
      const OwnedFeature feature = coding_region(location, frame, number_of(&code), nullptr);
      std::string expected;
      for (size_t at = frame > 1 ? frame - 1 : 0; at + 3 <= bases.size(); at += 3) {
        expected += letters[codon_number(std::string_view(bases).substr(at, 3))];
      }
      // The first codon is read from the table of starts, but not in frames 2 and 3, where the
      // region begins inside a codon.
      if (frame < 2 && !expected.empty()) expected[0] = starts[codon_number(bases.substr(0, 3))];
      // The comparison stops after the last whole codon, as the library may add a letter for one
      // or two bases left over.
      EXPECT_EQ(
          text_of(ProteinFromCdRegionEx(feature.get(), true, false)).substr(0, expected.size()),
          expected);
    }
  }
  // Keeps the test from passing without work if the table of codes is empty or cut short.
  EXPECT_GT(codes, 15);
}

// The bases read ATG TGA GCT TA. The second codon would be a stop and the last one lacks a base,
// so both depend on their exceptions, which are given in two different residue alphabets.
TEST(CodingRegions, ExceptionsReplaceSingleCodons) {
  const OwnedEntry entry = make_sequence("lcl|dna", "ATGTGAGCTTA");
  const OwnedFeature feature = coding_region(interval("lcl|dna", 0, 10), 1, 1, nullptr);
  auto add = [&](int32_t from, int32_t to, uint8_t alphabet, uint8_t residue) {
    auto* exception = CodeBreakNew();
    exception->loc = interval("lcl|dna", from, to);
    exception->aa.choice = alphabet;
    exception->aa.value.int_value = residue;
    auto* region = record_of<CdRegion>(feature->data);
    // Prepends to the chain, so the exceptions end up in the reverse of the order in which they
    // were added.
    exception->next = region->code_break;
    region->code_break = exception;
  };
  add(3, 5, CODEBREAK_ZORVSTDAA, 24);  // selenocysteine in the place of a stop
  add(9, 10, CODEBREAK_ZORVEAA, '*');  // a stop that is completed later
  EXPECT_EQ(text_of(ProteinFromCdRegion(feature.get(), true)), "MUA*");
  // Without stops the final one is dropped, while the exception inside the protein stays.
  EXPECT_EQ(text_of(ProteinFromCdRegion(feature.get(), false)), "MUA");
}

// ATG TAA GCT TAA has a stop inside and one at the end. The flag may remove the last one alone,
// and not even that once the location is partial at its end.
TEST(CodingRegions, MayEndWithoutTheirLastStop) {
  const OwnedEntry entry = make_sequence("lcl|dna", "ATGTAAGCTTAA");
  const OwnedFeature feature = coding_region(interval("lcl|dna", 0, 11), 1, 1, nullptr);
  const auto protein = [&](bool no_stop_at_complete_end) {
    return text_of(ProteinFromCdRegionExWithTrailingCodonHandling(feature.get(), true, false,
                                                                  no_stop_at_complete_end));
  };
  EXPECT_EQ(protein(false), "M*A*");
  EXPECT_EQ(protein(true), "M*A");
  SetSeqLocPartial(feature->location, false, true);
  EXPECT_EQ(protein(true), "M*A*");  // who knows what follows
}

// Exons on both strands, codons split between them, all frames: what a stretch of the protein maps
// to must translate into that stretch, and map back.
TEST(ProductMapping, LeadsToTheBasesThatCodeForAProtein) {
  RandomRecords records(5);
  records.add(5000, SEQCODE_ZORV2NA);
  const OwnedEntry protein = make_sequence("lcl|protein", "M", false);
  for (int i = 0; i < 300; ++i) {
    const bool minus = records.below(2) == 0;
    // Exons in the order of the strand, some of a single base.
    ListBuilder<SeqLocSetFree> exons;
    // With at most five exons, each using up to 300 bases of gap and 200 of its own, the walk
    // covers no more than 2500 of the 5000 bases and stays on the sequence from either end.
    int32_t at = minus ? 4999 : 0, length = 0;
    for (int count = 1 + records.below(5); count > 0; --count) {
      const int32_t size = records.below(3) == 0 ? 1 + records.below(3) : 1 + records.below(200);
      at += (minus ? -1 : 1) * (1 + records.below(300));
      // On the minus strand an exon grows downwards: from 4990 with size 3 it ends at 4988. The
      // interval still needs its smaller number first, hence min and max below.
      const int32_t end = at + (minus ? 1 - size : size - 1);
      exons.append(interval("lcl|random0", std::min(at, end), std::max(at, end),
                            minus ? STRAND_MINUS : STRAND_PLUS));
      at = end + (minus ? -1 : 1);
      length += size;
    }
    SeqLoc* location = SeqLocPackage(exons.release());
    // Bases before the first whole codon do not count: 8 bases with 1 skipped leave 7, which is 2
    // residues.
    const int32_t before = records.below(3), residues = (length - before) / 3;
    // The feature must own the location before the check that follows, so that it is freed in
    // skipped rounds too.
    const OwnedFeature feature = coding_region(location, uint8_t(before + 1), 1, "lcl|protein");
    if (residues < 1) continue;
    // The protein has a single letter; its length is set to fit the region because the mapping is
    // about positions, not letters.
    sequence_of(protein)->length = residues;
    const std::string bases = streamed_letters(location, STREAM_EXPAND_GAPS).substr(before);
    const int32_t from = records.below(residues), to = from + records.below(residues - from);
    const OwnedLocation stretch(interval("lcl|protein", from, to, STRAND_UNKNOWN));

    const OwnedLocation on_dna(productLoc_to_locationLoc(feature.get(), stretch.get()));
    ASSERT_NE(on_dna, nullptr);
    // Residues 1 to 2 must lead to the 6 bases from offset 3 on, counted along the spliced region
    // after the skipped ones.
    EXPECT_EQ(streamed_letters(on_dna.get(), STREAM_EXPAND_GAPS),
              bases.substr(3 * from, 3 * (to - from + 1)));
    int32_t frame = -1;
    const OwnedLocation back(dnaLoc_to_aaLoc(feature.get(), on_dna.get(), true, &frame, false));
    ASSERT_NE(back, nullptr);
    // However many exons the bases came from, the way back must give one plain interval on the
    // protein.
    EXPECT_EQ(back->choice, SEQLOC_INT);
    EXPECT_EQ(SeqLocStart(back.get()), from);
    EXPECT_EQ(SeqLocStop(back.get()), to);
  }
}

// Three times this protein length does not fit into 32 bits. Bases 103 to 108 lie 3 to 8 into the
// region, which makes residues 1 to 2 whatever length the protein claims.
TEST(ProductMapping, ReadsNoFurtherThanNumbersReach) {
  const OwnedEntry dna = make_sequence("lcl|dna", std::string(200, 'A'));
  const OwnedEntry protein = make_sequence("lcl|protein", std::string(20, 'K'), false);
  sequence_of(protein)->length = INT32_MAX;
  const OwnedFeature feature = coding_region(interval("lcl|dna", 100, 160), 1, 1, "lcl|protein");
  const OwnedLocation on_dna(interval("lcl|dna", 103, 108));
  const OwnedLocation residues(dnaLoc_to_aaLoc(feature.get(), on_dna.get(), true, nullptr, false));
  ASSERT_NE(residues, nullptr);
  EXPECT_EQ(SeqLocStart(residues.get()), 1);
  EXPECT_EQ(SeqLocStop(residues.get()), 2);
}

// Two intervals of 15 bases share base 14, so 29 bases of DNA code for 10 residues. The peptide
// covers offsets 3 * 3 = 9 to 20 of the spliced region, thus residues 3 to 6. Its location repeats
// the shared base just as the region does.
TEST(ProductMapping, FindsPeptidesAcrossAFrameshift) {
  const OwnedEntry dna = make_sequence("lcl|dna", std::string(29, 'A'));
  const OwnedEntry protein = make_sequence("lcl|protein", std::string(10, 'K'), false);
  const auto shifted = [](int32_t from, int32_t to) {  // base 14 is read twice
    return several(SEQLOC_PACKED_INT, interval("lcl|dna", from, 14), interval("lcl|dna", 14, to));
  };
  const OwnedFeature feature = coding_region(shifted(0, 28).release(), 1, 1, "lcl|protein");
  const OwnedLocation peptide(
      dnaLoc_to_aaLoc(feature.get(), shifted(9, 19).get(), true, nullptr, false));
  ASSERT_NE(peptide, nullptr);
  EXPECT_EQ(SeqLocStart(peptide.get()), 3);
  EXPECT_EQ(SeqLocStop(peptide.get()), 6);
}

// In frame 2 the first codon begins at 101, and five residues end at 115. Since both the region
// and the protein feature are partial at the start, the mapped location reaches back to base 100
// and keeps its mark.
TEST(ProductMapping, KeepsPartialEnds) {
  const OwnedEntry dna = make_sequence("lcl|dna", std::string(200, 'A'));
  const OwnedEntry protein = make_sequence("lcl|protein", std::string(20, 'K'), false);
  SeqLoc* region = interval("lcl|dna", 100, 160);
  record_of<SeqInt>(region)->if_from = new_limit(LIM_LT);
  const OwnedFeature feature = coding_region(region, 2, 1, "lcl|protein");
  feature->partial = true;
  const OwnedLocation start(interval("lcl|protein", 0, 4));
  record_of<SeqInt>(start.get())->if_from = new_limit(LIM_LT);
  const OwnedLocation mapped(aaFeatLoc_to_dnaFeatLoc(feature.get(), start.get()));
  EXPECT_EQ(SeqLocStart(mapped.get()), 100);
  EXPECT_EQ(SeqLocStop(mapped.get()), 115);
  EXPECT_EQ(SeqLocPartialCheck(mapped.get()) & PARTIAL_START, PARTIAL_START);
}

// The last exon has only the beginning of a codon.
TEST(ProductMapping, TakesTheRestOfAPartialRegionWithoutItsIntron) {
  const OwnedEntry dna = make_sequence("lcl|dna", std::string(100, 'A'));
  const OwnedEntry protein = make_sequence("lcl|protein", std::string(4, 'K'), false);
  const OwnedFeature feature = coding_region(
      several(SEQLOC_MIX, interval("lcl|dna", 10, 21), interval("lcl|dna", 50, 51)).release(), 1, 1,
      "lcl|protein");
  // Residues 2 to 3 are bases 6 to 11 of the region, which are 16 to 21 on the DNA and 17 to 22 in
  // the text.
  const OwnedLocation end(interval("lcl|protein", 2, 3));
  SetSeqLocPartial(end.get(), false, true);
  const auto mapped = [&] {
    return location_text(OwnedLocation(aaFeatLoc_to_dnaFeatLoc(feature.get(), end.get())).get());
  };
  EXPECT_EQ(mapped(), "lcl|dna:17->22");
  // Once the region itself is partial at its end, the two bases of the unfinished codon are added
  // as an interval of their own, and the partial mark moves there.
  SetSeqLocPartial(feature->location, false, true);
  feature->partial = true;
  EXPECT_EQ(mapped(), "(lcl|dna:17-22, 51->52)");
}

// Three exons have two splice sites, each at the last base of an exon in reading direction: 99 and
// 299 on the plus strand, 400 and 200 on the minus strand.
TEST(CodingRegions, TellWhereTheyAreSpliced) {
  for (uint8_t strand : {STRAND_PLUS, STRAND_MINUS}) {
    const OwnedEntry entry = make_sequence("lcl|dna", std::string(600, 'A'));
    EXPECT_EQ(FindSpliceSites(entry.get(), false), nullptr);
    SeqLoc* exons[] = {interval("lcl|dna", 0, 99, strand), interval("lcl|dna", 200, 299, strand),
                       interval("lcl|dna", 400, 499, strand)};
    // Exons are listed in reading order, so the minus strand begins with the highest one.
    if (strand == STRAND_MINUS) std::swap(exons[0], exons[2]);
    SeqAnnot* features = SeqAnnotNew();
    features->type = ANNOT_FTABLE;
    features->data =
        coding_region(several(SEQLOC_MIX, exons[0], exons[1], exons[2]).release(), 1, 1, nullptr)
            .release();
    sequence_of(entry)->annot = features;
    const OwnedLocation sites(FindSpliceSites(entry.get(), false));
    ASSERT_NE(sites, nullptr);
    const auto* first = record_of<SeqLoc>(sites.get());
    EXPECT_EQ(SeqLocStart(first), strand == STRAND_PLUS ? 99 : 400);
    EXPECT_EQ(SeqLocStart(first->next), strand == STRAND_PLUS ? 299 : 200);
    EXPECT_EQ(first->next->next, nullptr);
    // The result is freed here while the record keeps its own feature, so it has to be a copy.
    const OwnedFeature copy(FindCodingRegion(entry.get()));
    EXPECT_EQ(SeqLocLen(copy->location), 300);
  }
}

TEST(CodingRegions, AreShownWithTheirProtein) {
  // ATG GCT CGT, the second codon in two exons.
  const OwnedEntry dna = make_sequence("lcl|dna", "CCATGGCCTTTCGTAAGG");
  const OwnedEntry protein = make_sequence("lcl|prot", "MAR", false);
  const OwnedFeature feature = coding_region(
      several(SEQLOC_MIX, interval("lcl|dna", 2, 6), interval("lcl|dna", 10, 13)).release(), 1, 1,
      "lcl|prot");
  // Codons read downwards in three rows under their residue. An exon gets a block of its own, with
  // the position of its first base on the row where that base stands: the second exon begins with
  // the third base of GCT, so its label comes on the third row.
  EXPECT_EQ(make_cds_paragraph(feature.get(), 0, 2),
            "lcl|prot      1          MAR\n"
            "lcl|dna     > 3          ag  \n"
            "                         tc  \n"
            "                         g   \n"
            "                           c \n"
            "                           g \n"
            "lcl|dna     > 11          tt \n"
            "\n");
  int32_t first;
  const OwnedLocation display(interval("lcl|dna", 1, 12));
  // One column per base, with the residue on the middle base of its codon: M on base 3, A on 6 and
  // R on 12.
  EXPECT_EQ(print_protein_for_cds(feature.get(), display.get(), false, &first), "  M  A     R");
  EXPECT_EQ(first, 0);
  // These bases lie in the intron, so there is no first residue to report.
  const OwnedLocation beside(interval("lcl|dna", 7, 9));
  EXPECT_EQ(print_protein_for_cds(feature.get(), beside.get(), false, &first), "~~~");
  EXPECT_EQ(first, -1);
}

TEST(CodingRegions, GiveTheCodonsOfAminoAcids) {
  // ATG GCT CGT TAA on the minus strand, the second codon in two exons.
  const OwnedEntry dna = make_sequence("lcl|dna", "TTAACGATTTGCCATGG");
  const OwnedEntry protein = make_sequence("lcl|prot", "MAR", false);
  const auto minus = [](int32_t from, int32_t to) {
    return interval("lcl|dna", from, to, STRAND_MINUS);
  };
  const OwnedFeature feature =
      coding_region(several(SEQLOC_MIX, minus(10, 14), minus(0, 6)).release(), 1, 1, "lcl|prot");
  // One run per exon. Residues 1 and 2 are asked for, yet the last column also shows the stop
  // codon TAA that follows them. Column 0 stays blank, and GCT is spread over both runs, with g
  // and c in the first and t in the second.
  const Owned<ValNode, free_cvp_list> runs(aa_to_codon(feature.get(), 1, 2));
  ASSERT_TRUE(runs && runs->next && !runs->next->next);
  const auto* begun = record_of<CodonRun>(runs.get());
  EXPECT_STREQ(begun->codon_rows[0], " g  ");
  EXPECT_STREQ(begun->codon_rows[1], " c  ");
  EXPECT_STREQ(begun->codon_rows[2], "    ");
  // Positions count from 0 and name the first base of the run in reading direction, here the
  // highest one.
  EXPECT_EQ(begun->dna_position, 11);
  const auto* ended = record_of<CodonRun>(runs->next);
  EXPECT_STREQ(ended->codon_rows[0], "  ct");
  EXPECT_STREQ(ended->codon_rows[1], "  ga");
  EXPECT_STREQ(ended->codon_rows[2], " tta");
  EXPECT_EQ(ended->segment, 2);
  EXPECT_EQ(ended->dna_position, 6);
  EXPECT_EQ(ended->split_codon, 1);

  const Owned<SeqLoc, SeqLocSetFree> codons(aa_to_dnaloc(feature.get(), 1, 1));
  ASSERT_TRUE(codons && codons->next && !codons->next->next);
  EXPECT_EQ(streamed_letters(codons.get(), 0) + streamed_letters(codons->next, 0), "GCT");
  // The protein has residues 0 to 2, so nothing is found from 3 on.
  EXPECT_EQ(aa_to_codon(feature.get(), 3, 5), nullptr);
}

TEST(DisplayRows, BeginWithLabelStrandAndPosition) {
  std::string row;
  // The name loses its prefix and is cut to four letters. The returned 16 is the length of the
  // whole row, closing tag included.
  EXPECT_EQ(print_label_to_buffer(&row, "db:sequence", 15, STRAND_MINUS, false, true, 4, 3), 16u);
  EXPECT_EQ(row, "sequ</a>  < 15  ");
  row.clear();
  // With position -1 the row has neither a number nor a strand sign, just blanks.
  print_label_to_buffer_all_ex(&row, "db:s", -1, STRAND_PLUS, true, false, 4, 3, false, false);
  EXPECT_EQ(row, "db:s    ");
  EXPECT_EQ(printed([](std::FILE* file) { print_label(file, "seq1", 15, STRAND_MINUS, false); }),
            "seq1       < 15        ");
}

TEST(TransferRnas, NameTheirCodonsTogether) {
  TrnaExt leucine{};
  const char* codons[] = {"TTA", "TTG", "CTT", "CTC", "CTA", "CTG"};
  for (int i = 0; i < 6; ++i) leucine.codon[i] = uint8_t(codon_number(codons[i]));
  char text[40];
  // The four codons with CU join as CUN and the two with UU as UUR, N being any base and R a
  // purine. The result counts codons, not the groups written.
  EXPECT_EQ(ComposeCodonsRecognizedString(&leucine, text, sizeof text), 6);
  EXPECT_STREQ(text, "CUN, UUR");
  // Six that stay apart need more than the smallest buffer has.
  const char* apart[] = {"TTA", "CTG", "ATT", "GTC", "TAA", "TGG"};
  for (int i = 0; i < 6; ++i) leucine.codon[i] = uint8_t(codon_number(apart[i]));
  // Five codons with separators take 23 characters plus the end mark. The sixth, UUA, no longer
  // fits and is left out whole, but still counts in the result.
  EXPECT_EQ(ComposeCodonsRecognizedString(&leucine, text, 25), 6);
  EXPECT_STREQ(text, "AUU, CUG, GUC, UAA, UGG");
}

}  // namespace
}  // namespace quorl
