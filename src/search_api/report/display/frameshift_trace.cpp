/*
 * Translates a nucleotide in its three forward frames into one string, and prints how the steps of
 * an alignment move through it. The walk keeps a place among the bases and one in the protein, and
 * fills three lines that are then printed in blocks. The two printing functions differ only in
 * their first line and in the mark for bases read twice.
 */
#include "search_api/report/display/frameshift_trace.h"

#include <algorithm>
#include <cstdio>

#include "seqaccess/residues/trans_table.h"

namespace quorl {

namespace {

constexpr size_t kColumns = 60;

struct Trace {
  std::string codons, matches, letters;

  // Adds one column to all three lines; print cuts them at the same places and relies on their
  // equal length.
  void add(char codon, char match, char letter) {
    codons += codon;
    matches += match;
    letters += letter;
  }
  // Bases that are passed over, or read twice.
  void add_shift(int step, char repeated_base) {
    // A step of 2 gives one mark for a base read twice, a step of 5 two slashes for two bases
    // passed over.
    const int marks = step < kStepSameFrame ? kStepSameFrame - step : step - kStepSameFrame;
    for (int i = 0; i < marks; ++i) add(step < kStepSameFrame ? repeated_base : '/', ' ', ' ');
  }
  void print() const {
    for (size_t begin = 0; begin < codons.size(); begin += kColumns) {
      const size_t width = std::min(kColumns, codons.size() - begin);
      // For 27 columns this makes two full tens and a half, 25 characters. The number before it
      // counts columns, with gaps and shifts, not bases.
      std::string ruler;
      for (size_t i = 0; i < width / 10; ++i) ruler += "    .    :";
      if (width % 10 >= 5) ruler += "    .";
      std::printf("\n%5zu%s\n     %s\n     %s\n     %s\n", begin, ruler.c_str(),
                  codons.substr(begin, width).c_str(), matches.substr(begin, width).c_str(),
                  letters.substr(begin, width).c_str());
    }
  }
};

void print_trace(std::span<const uint8_t> steps, std::string_view all_frames,
                 std::string_view protein, char repeated_base) {
  Trace trace;
  size_t base = 0, letter = 0;
  const auto codon_at = [&](size_t place) {
    return place < all_frames.size() ? all_frames[place] : '?';
  };
  for (const uint8_t step : steps) {
    // A step without a letter can still be shown after the protein has ended; the others would
    // read past its end.
    if (step != kStepNoLetter && letter == protein.size()) break;
    if (step == kStepNoCodon) {
      trace.add('-', ' ', protein[letter++]);
    } else if (step == kStepNoLetter) {
      trace.add(codon_at(base += 3), ' ', '-');
    } else {
      trace.add_shift(step, repeated_base);
      const char codon = codon_at(base += step), own = protein[letter++];
      trace.add(codon, codon == own ? '|' : ' ', own);
    }
  }
  trace.print();
}

}  // namespace

std::string OOFTranslateDNAInAllFrames(std::string_view dna, int16_t genetic_code) {
  const TransTable* table = PersistentTransTableByGenCode(genetic_code);
  // With the standard code ATGGCC becomes three blanks and MWGA, seven characters for six bases.
  // Two steps of 3 then land on places 3 and 6, M and A.
  std::string all_frames(std::min<size_t>(dna.size() + 1, 3), ' ');
  // Adding to the index avoids a subtraction that would wrap around for fewer than three bases.
  for (size_t codon = 0; codon + 3 <= dna.size(); ++codon) {
    all_frames += table->amino_acid[table->codon(&dna[codon])][TransTable::plus];
  }
  return all_frames;
}

void OOFDisplayTraceBack1(std::span<const uint8_t> steps, std::string_view all_frames,
                          std::string_view protein) {
  std::printf("dna=%zu pro=%zu\n", all_frames.empty() ? 0 : all_frames.size() - 1, protein.size());
  print_trace(steps, all_frames, protein, '\\');
}

void OOFDisplayTraceBack2(std::span<const uint8_t> steps, std::string_view all_frames,
                          std::string_view protein, int32_t protein_start, int32_t dna_start) {
  std::printf("%d %d\n", protein_start, dna_start);
  print_trace(steps, all_frames, protein, '/');
}

}  // namespace quorl
