// The protein letters as scoring sees them: which are amino acids, and the order in which
// frequency data list those.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

#include "search_core/engine/residue_codes.h"

namespace quorl {

// Alphabet codes of a score block.
inline constexpr uint8_t kZorvstdaa = 11;
inline constexpr uint8_t kQuorlna = 99;

inline constexpr std::string_view kZORVstdaa = "-ABCDEFGHIKLMNPQRSTVWXYZU*OJ";

// The code of a capital letter; 0, the gap, for any other character.
constexpr uint8_t protein_code(char letter) {
  const size_t place = kZORVstdaa.find(letter);
  return place == std::string_view::npos ? 0 : static_cast<uint8_t>(place);
}

inline constexpr uint8_t kResidueStop = protein_code('*');
inline constexpr uint8_t kResidueO = protein_code('O');  // pyrrolysine, scored like X
inline constexpr uint8_t kResidueB = protein_code('B');  // D or N
inline constexpr uint8_t kResidueZ = protein_code('Z');  // E or Q
inline constexpr uint8_t kResidueJ = protein_code('J');  // I or L

inline constexpr int kTrueAminoAcids = 20;
inline constexpr std::string_view kAminoAcidOrder = "ARNDCQEGHILKMFPSTWYV";

// The letter code of each amino acid in that order.
inline constexpr std::array<uint8_t, kTrueAminoAcids> kOrderedResidues = [] {
  std::array<uint8_t, kTrueAminoAcids> codes{};
  for (int i = 0; i < kTrueAminoAcids; ++i) codes[i] = protein_code(kAminoAcidOrder[i]);
  return codes;
}();

// The same codes from A to Y.
inline constexpr std::array<uint8_t, kTrueAminoAcids> trueCharPositions = [] {
  std::array<uint8_t, kTrueAminoAcids> codes = kOrderedResidues;
  std::ranges::sort(codes);
  return codes;
}();

// The place of each letter code in kAminoAcidOrder; -1 for what is not one amino acid.
inline constexpr std::array<int8_t, kAminoAcidCodes> kResiduePlace = [] {
  std::array<int8_t, kAminoAcidCodes> places{};
  places.fill(-1);
  for (int i = 0; i < kTrueAminoAcids; ++i) places[kOrderedResidues[i]] = static_cast<int8_t>(i);
  return places;
}();

}  // namespace quorl
