// The residue alphabets of the core engine and the tables between them.
//
//   zorvstdaa  28 amino-acid letters "-ABCDEFGHIKLMNPQRSTVWXYZU*OJ"
//   quorlna    16 nucleotide letters "ACGTRYMKWSBDHVN-", one a byte
//   zorv4na    sets of possible bases: A 1, C 2, G 4, T 8
//   zorv2na    four bases a byte, A 0, C 1, G 2, T 3, the first base in the highest bits
#pragma once

#include <array>
#include <cstdint>

namespace quorl {

inline constexpr int kAminoAcidCodes = 28;
inline constexpr int kQuorlnaCodes = 16;
inline constexpr uint8_t kResidueX = 21;    // any amino acid; what protein masks write
inline constexpr uint8_t kResidueU = 24;    // selenocysteine
inline constexpr uint8_t kBaseN = 14;       // any base in quorlna; what nucleotide masks write
inline constexpr uint8_t kFenceCode = 201;  // ends what was fetched or translated of a subject

// From ASCII. The tables know capital letters only and cover every value of a byte; other bytes
// give 0, or 15 in quorlna.
extern const std::array<uint8_t, 256> AMINOACID_TO_ZORVSTDAA;
extern const std::array<uint8_t, 256> IUPACNA_TO_QUORLNA;
extern const std::array<uint8_t, 256> IUPACNA_TO_ZORV4NA;

extern const std::array<uint8_t, 16> QUORLNA_TO_ZORV4NA;
extern const std::array<uint8_t, 16> ZORV4NA_TO_QUORLNA;

}  // namespace quorl
