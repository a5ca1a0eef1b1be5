/*
 * Turns the codon indices of a transfer RNA into text in three steps: each becomes three RNA
 * letters, sorted neighbours that share their first two letters are merged, and the results are
 * joined while the buffer has room.
 */
#include "seqaccess/residues/trna_codons.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "objects/features/gene_rna_protein.h"
#include "objects/residue_codes.h"
#include "seqaccess/residues/translate.h"

namespace quorl {

namespace {

constexpr size_t kSmallestBuffer = 25;

// The letter of each set of bases A 1, C 2, G 4, U 8.
constexpr std::string_view kRnaLetters = "-ACMGRSVUWYHKDBN";

// A letter's place in the table is its set of bases, so C at 2 and U at 8 give 10, which is Y.
char union_of(char a, char b) { return kRnaLetters[kRnaLetters.find(a) | kRnaLetters.find(b)]; }

}  // namespace

int16_t ComposeCodonsRecognizedString(const TrnaExt* trna, char* buffer, size_t size) {
  if (!trna || !buffer || size < kSmallestBuffer) return 0;
  std::vector<std::string> codons;
  for (uint8_t index : trna->codon) {
    uint8_t letters[3];
    if (!CodonForIndex(index, SEQCODE_IUPACNA, letters)) continue;
    std::string codon(std::begin(letters), std::end(letters));
    // The table of union_of has U but no T, so a T left here would not be found.
    std::ranges::replace(codon, 'T', 'U');
    codons.push_back(codon);
  }
  // The merge compares with the last entry only, so codons with the same start must be neighbours.
  std::ranges::sort(codons);

  std::vector<std::string> merged;
  for (const std::string& codon : codons) {
    if (!merged.empty() && merged.back().compare(0, 2, codon, 0, 2) == 0) {
      merged.back()[2] = union_of(merged.back()[2], codon[2]);
    } else {
      merged.push_back(codon);
    }
  }
  std::string text;
  for (const std::string& codon : merged) {
    const std::string next = text.empty() ? codon : ", " + codon;
    // Stops at equality too, because the closing zero needs a byte of its own.
    if (text.size() + next.size() >= size) break;
    text += next;
  }
  std::memcpy(buffer, text.c_str(), text.size() + 1);
  return int16_t(codons.size());
}

}  // namespace quorl
