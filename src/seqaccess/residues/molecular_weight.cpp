#include "seqaccess/residues/molecular_weight.h"

#include <array>
#include <cstdint>

#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

// Numbers of atoms, or weights of one of each.
template <class T>
struct Atoms {
  T carbon, hydrogen, nitrogen, oxygen, sulfur, selenium;
};

constexpr Atoms<double> kWeights = {12.01115, 1.0079, 14.0067, 15.9994, 32.064, 78.96};

// What each amino acid adds to a chain: itself less one water.
constexpr std::array<Atoms<int64_t>, 26> kAminoAcids = {{
    {3, 5, 1, 1, 0, 0},    // A
    {4, 5, 1, 3, 0, 0},    // B, as D
    {3, 5, 1, 1, 1, 0},    // C
    {4, 5, 1, 3, 0, 0},    // D
    {5, 7, 1, 3, 0, 0},    // E
    {9, 9, 1, 1, 0, 0},    // F
    {2, 3, 1, 1, 0, 0},    // G
    {6, 7, 3, 1, 0, 0},    // H
    {6, 11, 1, 1, 0, 0},   // I
    {},                    // J
    {6, 12, 2, 1, 0, 0},   // K
    {6, 11, 1, 1, 0, 0},   // L
    {5, 9, 1, 1, 1, 0},    // M
    {4, 6, 2, 2, 0, 0},    // N
    {},                    // O
    {5, 7, 1, 1, 0, 0},    // P
    {5, 8, 2, 2, 0, 0},    // Q
    {6, 12, 4, 1, 0, 0},   // R
    {3, 5, 1, 2, 0, 0},    // S
    {4, 7, 1, 2, 0, 0},    // T
    {3, 5, 1, 1, 0, 1},    // U
    {5, 9, 1, 1, 0, 0},    // V
    {11, 10, 2, 1, 0, 0},  // W
    {},                    // X
    {9, 9, 1, 2, 0, 0},    // Y
    {5, 7, 1, 3, 0, 0},    // Z, as E
}};

}  // namespace

double MolWtForStr(std::string_view letters) {
  Atoms<int64_t> sum = {0, 2, 0, 1, 0, 0};  // water
  for (const char letter : letters) {
    if (letter == '*' || letter == '-') continue;
    if (!is_letter(letter)) return -1;
    const Atoms<int64_t>& one = kAminoAcids[size_t(to_upper(letter) - 'A')];
    if (one.carbon == 0) return -1;
    sum.carbon += one.carbon;
    sum.hydrogen += one.hydrogen;
    sum.nitrogen += one.nitrogen;
    sum.oxygen += one.oxygen;
    sum.sulfur += one.sulfur;
    sum.selenium += one.selenium;
  }
  return double(sum.carbon) * kWeights.carbon + double(sum.hydrogen) * kWeights.hydrogen +
         double(sum.nitrogen) * kWeights.nitrogen + double(sum.oxygen) * kWeights.oxygen +
         double(sum.sulfur) * kWeights.sulfur + double(sum.selenium) * kWeights.selenium;
}

double MolWtForLoc(const SeqLoc* location) {
  return location ? MolWtForStr(streamed_letters(location, STREAM_NO_GAPS)) : -1;
}

double MolWtForBsp(Bioseq* protein) {
  if (!protein || protein->mol != MOL_AA) return -1;
  return MolWtForStr(streamed_letters(protein, STREAM_NO_GAPS));
}

}  // namespace quorl
