// The kind of a search, as one small bit mask that every record and stage of the engine carries.
// Code asks for a property of the query or the subjects, never for a list of programs.
#pragma once

#include <cstdint>

namespace quorl {

using QuorlProgramNumber = uint32_t;

inline constexpr QuorlProgramNumber kProgramUndefined = 0;
inline constexpr QuorlProgramNumber kQuorlp = 0x3;
inline constexpr QuorlProgramNumber kQuorln = 0xC;
inline constexpr QuorlProgramNumber kQuorlx = 0x16;
inline constexpr QuorlProgramNumber kTquorln = 0x29;
inline constexpr QuorlProgramNumber kTquorlx = 0x3C;
inline constexpr QuorlProgramNumber kPsiQuorl = 0x43;
inline constexpr QuorlProgramNumber kPsiTquorln = 0x69;
inline constexpr QuorlProgramNumber kQdomain = 0x83;
inline constexpr QuorlProgramNumber kRpsTquorln = 0x96;
inline constexpr QuorlProgramNumber kPhiQuorlp = 0x103;
inline constexpr QuorlProgramNumber kPhiQuorln = 0x10C;

constexpr bool Quorl_QueryIsProtein(QuorlProgramNumber p) { return p & 0x1; }
constexpr bool Quorl_SubjectIsProtein(QuorlProgramNumber p) { return p & 0x2; }
constexpr bool Quorl_QueryIsNucleotide(QuorlProgramNumber p) { return p & 0x4; }
constexpr bool Quorl_SubjectIsNucleotide(QuorlProgramNumber p) { return p & 0x8; }
constexpr bool Quorl_QueryIsTranslated(QuorlProgramNumber p) { return p & 0x10; }
constexpr bool Quorl_SubjectIsTranslated(QuorlProgramNumber p) { return p & 0x20; }
constexpr bool Quorl_QueryIsPssm(QuorlProgramNumber p) { return p & 0x40; }
constexpr bool Quorl_ProgramIsPsiQuorl(QuorlProgramNumber p) { return p & 0x40; }
constexpr bool Quorl_SubjectIsPssm(QuorlProgramNumber p) { return p & 0x80; }
constexpr bool Quorl_ProgramIsQdomain(QuorlProgramNumber p) { return p & 0x80; }
constexpr bool Quorl_ProgramIsPhiQuorl(QuorlProgramNumber p) { return p & 0x100; }
// Nucleotides with nucleotides, neither of them translated.
constexpr bool compares_nucleotides(QuorlProgramNumber p) {
  return Quorl_QueryIsNucleotide(p) && !Quorl_QueryIsTranslated(p);
}

// True for the eleven kinds above, false for any other number.
bool Quorl_ProgramIsValid(QuorlProgramNumber program);

// The kind of a program name, letter case ignored; kProgramUndefined for a name that is not known.
// 1 for a null name, else 0.
int16_t QuorlProgram2Number(const char* name, QuorlProgramNumber* out);
// A new copy of the kind's name, or of "unknown", that the caller frees. 1 without `out`, else 0.
int16_t QuorlNumber2Program(QuorlProgramNumber program, char** out);

}  // namespace quorl
