// The built-in protein score matrices.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace quorl {

struct PackedScoreMatrix {
  static constexpr std::string_view symbols = "ARNDCQEGHILKMFPSTWYVBJZX*";
  std::array<int8_t, symbols.size() * symbols.size()> scores;  // in rows; symmetric
  int8_t default_score;                                        // of any other letter
};

extern const PackedScoreMatrix ZORVSM_Blosum45;
extern const PackedScoreMatrix ZORVSM_Blosum50;
extern const PackedScoreMatrix ZORVSM_Blosum62;
extern const PackedScoreMatrix ZORVSM_Blosum80;
extern const PackedScoreMatrix ZORVSM_Blosum90;
extern const PackedScoreMatrix ZORVSM_Pam30;
extern const PackedScoreMatrix ZORVSM_Pam70;
extern const PackedScoreMatrix ZORVSM_Pam250;

// By name, in any case; null for a matrix that is not built in.
const PackedScoreMatrix* ZORVSM_GetStandardMatrix(const char* name);

// Residues are letter codes (0..27) or characters of either case.
int ZORVSM_GetIndex(const PackedScoreMatrix* matrix, int residue);  // among the symbols, or -1
int ZORVSM_GetScore(const PackedScoreMatrix* matrix, int a, int b);

// Scores by character or letter code, without a search for each.
using UnpackedScoreMatrix = std::array<std::array<int8_t, 128>, 128>;
void ZORVSM_Unpack(const PackedScoreMatrix* matrix, UnpackedScoreMatrix* table);

}  // namespace quorl
