// Random sequences as letters, the same on every machine, and what genes do with them.
#pragma once

#include <algorithm>
#include <cstdint>
#include <random>
#include <string>
#include <string_view>

namespace quorl::testing {

class RandomSequences {
 public:
  std::string protein(int length) {  // about as often as in real proteins
    return draw(length,
                "AAAAAAAACDDDDDEEEEEEFFFFGGGGGGGHHIIIIIIKKKKKKLLLLLLLLLMMNNNNPPPPPQQQQRRRRR"
                "SSSSSSSTTTTTTVVVVVVVWYYY");
  }
  std::string dna(int length) { return draw(length, "ACGT"); }
  int below(int limit) { return static_cast<int>(engine_() % static_cast<uint32_t>(limit)); }

  // A relative: some letters replaced, and now and then some dropped or added.
  std::string mutate(const std::string& sequence, int percent, int gap_permille = 0) {
    const bool is_dna = sequence.find_first_not_of("ACGT") == std::string::npos;
    std::string relative;
    for (const char letter : sequence) {
      if (below(1000) < gap_permille) {
        if (below(2) != 0) continue;
        relative += is_dna ? dna(2) : protein(2);
      }
      relative += below(100) < percent ? (is_dna ? dna(1) : protein(1))[0] : letter;
    }
    return relative;
  }

 private:
  std::string draw(int length, std::string_view letters) {
    std::string sequence;
    while (static_cast<int>(sequence.size()) < length) {
      sequence += letters[static_cast<size_t>(below(static_cast<int>(letters.size())))];
    }
    return sequence;
  }
  std::mt19937 engine_{12345};
};

// What the codons mean, in the order of the bases TCAG.
inline constexpr std::string_view kStandardCodons =
    "FFLLSSSSYY**CC*WLLLLPPPPHHQQRRRRIIIMTTTTNNKKSSRRVVVVAAAADDEEGGGG";

inline std::string coding_dna(const std::string& protein) {
  std::string dna;
  for (const char residue : protein) {
    const size_t codon = kStandardCodons.find(residue);
    for (const size_t place : {codon / 16, codon / 4 % 4, codon % 4}) dna += "TCAG"[place];
  }
  return dna;
}

inline std::string translate(std::string_view dna) {
  std::string protein;
  for (; dna.size() >= 3; dna.remove_prefix(3)) {
    size_t codon = 0;
    for (const char base : dna.substr(0, 3))
      codon = 4 * codon + std::string_view("TCAG").find(base);
    protein += kStandardCodons[codon];
  }
  return protein;
}

inline std::string reverse_complement(std::string dna) {
  constexpr std::string_view kBases = "ACGTNRYKMSWBVDH", kPartners = "TGCANYRMKSWVBHD";
  std::reverse(dna.begin(), dna.end());
  for (char& base : dna) base = kPartners[kBases.find(base)];
  return dna;
}

}  // namespace quorl::testing
