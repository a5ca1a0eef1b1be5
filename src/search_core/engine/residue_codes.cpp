/*
 * Builds the residue code tables at compile time from two strings of letters and one list of base
 * sets. A letter's place in its string is its code, so the order of the letters must not change.
 */
#include "search_core/engine/residue_codes.h"

#include <string_view>

namespace quorl {
namespace {

constexpr std::array<uint8_t, 256> codes_of_letters(std::string_view letters,
                                                    uint8_t code_of_others) {
  std::array<uint8_t, 256> codes{};
  codes.fill(code_of_others);
  for (size_t i = 0; i < letters.size(); ++i) {
    codes[static_cast<unsigned char>(letters[i])] = static_cast<uint8_t>(i);
  }
  return codes;
}

// The nucleotide letters in quorlna order, and the set of bases that each stands for.
constexpr std::string_view kNucleotideLetters = "ACGTRYMKWSBDHVN";
// In the order of the letters: R, code 4, has the set 5, which is A 1 with G 4. The last entry, 0,
// is for the gap.
constexpr std::array<uint8_t, 16> kBaseSets = {1, 2, 4,  8,  5,  10, 3,  12,
                                               9, 6, 14, 13, 11, 7,  15, 0};

}  // namespace

constexpr std::array<uint8_t, 256> AMINOACID_TO_ZORVSTDAA =
    codes_of_letters("-ABCDEFGHIKLMNPQRSTVWXYZU*OJ", 0);

constexpr std::array<uint8_t, 256> IUPACNA_TO_QUORLNA = codes_of_letters(kNucleotideLetters, 15);

constexpr std::array<uint8_t, 256> IUPACNA_TO_ZORV4NA = [] {
  std::array<uint8_t, 256> sets{};
  for (size_t i = 0; i < kNucleotideLetters.size(); ++i) {
    sets[static_cast<unsigned char>(kNucleotideLetters[i])] = kBaseSets[i];
  }
  return sets;
}();

constexpr std::array<uint8_t, 16> QUORLNA_TO_ZORV4NA = kBaseSets;

// The sixteen sets are all different, so every slot gets exactly one code; set 5 leads back to
// code 4.
constexpr std::array<uint8_t, 16> ZORV4NA_TO_QUORLNA = [] {
  std::array<uint8_t, 16> codes{};
  for (uint8_t code = 0; code < 16; ++code) codes[kBaseSets[code]] = code;
  return codes;
}();

}  // namespace quorl
