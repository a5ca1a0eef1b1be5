#include "seqaccess/residues/alphabet.h"

#include <array>
#include <cstring>

#include "runtime/math/random.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr char kLetters2[] = "ACGT";
constexpr char kLetters4[] = "-ACMGRSVTWYHKDBN";

// The expansion of every packed byte into `Size` bytes, made by `entry(residue group)`.
template <size_t Size, class Entry>
consteval auto expansion_table(Entry entry) {
  std::array<std::array<uint8_t, Size>, 256> table{};
  for (int byte = 0; byte < 256; ++byte) {
    for (size_t i = 0; i < Size; ++i) {
      table[byte][i] = uint8_t(entry(byte >> (8 / Size * (Size - 1 - i)) & ((1 << 8 / Size) - 1)));
    }
  }
  return table;
}

constexpr auto Na2toIUPAC = expansion_table<4>([](int two_bit) { return kLetters2[two_bit]; });
// The complements of a byte's bases, the last one first.
constexpr auto Na2toReversedIUPAC = [] {
  auto table = Na2toIUPAC;
  for (int byte = 0; byte < 256; ++byte) {
    for (int i = 0; i < 4; ++i) table[byte][i] = uint8_t(kLetters2[3 - (byte >> 2 * i & 3)]);
  }
  return table;
}();
constexpr auto Na2to4Bit = expansion_table<4>([](int two_bit) { return 1 << two_bit; });
constexpr auto Na2toNa4 =
    expansion_table<2>([](int pair) { return (1 << (pair >> 2)) << 4 | 1 << (pair & 3); });
constexpr auto Na4toIUPAC =
    expansion_table<2>([](int four_bit) { return four_bit ? kLetters4[four_bit] : 'N'; });
constexpr auto Na4toIUPACplusGap =
    expansion_table<2>([](int four_bit) { return kLetters4[four_bit]; });
constexpr auto Na4to4Bit =
    expansion_table<2>([](int four_bit) { return four_bit ? four_bit : 15; });

template <size_t Size, class Out>
Out* expand(const std::array<std::array<uint8_t, Size>, 256>& table, const uint8_t* packed,
            Out* out, size_t count) {
  if (!packed || !out) return out;
  for (size_t i = 0; i < count; ++i) memcpy(out + i * Size, table[packed[i]].data(), Size);
  return out + count * Size;
}

// The members of each four-bit value as two-bit values. A gap stands for any base.
struct Members {
  uint8_t count;
  uint8_t bases[4];
};
constexpr auto kMembers = [] {
  std::array<Members, 16> table{};
  for (int value = 0; value < 16; ++value) {
    for (uint8_t base = 0; base < 4; ++base) {
      if (value == 0 || value >> base & 1) table[value].bases[table[value].count++] = base;
    }
  }
  return table;
}();

// For each letter the four-bit value that has the same members.
consteval std::array<uint8_t, 256> InitNaI2Table() {
  std::array<uint8_t, 256> values;
  values.fill(kNoResidue);
  for (uint8_t value = 1; value < 16; ++value) values[uint8_t(kLetters4[value])] = value;
  return values;
}
constexpr auto kFourBitOfLetter = InitNaI2Table();

// The place in the table's arrays, or -1.
int index_in(const SeqCodeTable* table, uint8_t residue) {
  const int index = table ? residue - table->start_at : -1;
  return index >= 0 && index < table->num ? index : -1;
}

}  // namespace

SeqCodeTable* SeqCodeTableFind(uint8_t code) { return SeqCodeTableFindObj(code); }
SeqMapTable* SeqMapTableFind(uint8_t to, uint8_t from) { return SeqMapTableFindObj(to, from); }

bool OneLetterCode(const SeqCodeTable* table) { return table && table->one_letter; }

uint8_t FirstResidueInCode(const SeqCodeTable* table) {
  return table ? table->start_at : kNoResidue;
}

uint8_t LastResidueInCode(const SeqCodeTable* table) {
  return table ? uint8_t(table->start_at + table->num - 1) : kNoResidue;
}

uint8_t GetIndexForResidue(const SeqCodeTable* table, uint8_t residue) {
  return uint8_t(index_in(table, residue));
}

uint8_t GetSymbolForResidue(const SeqCodeTable* table, uint8_t residue) {
  const int index = index_in(table, residue);
  if (index < 0 || !table->one_letter || !table->letters[index]) return kNoResidue;
  return uint8_t(table->letters[index]);
}

uint8_t GetResidueForSymbol(const SeqCodeTable* table, uint8_t symbol) {
  if (!OneLetterCode(table)) return kNoResidue;
  const void* found = memchr(table->letters, symbol, table->num);
  if (!found) return kNoResidue;
  return uint8_t(table->start_at + (static_cast<const char*>(found) - table->letters));
}

const char* GetLongSymbolForResidue(const SeqCodeTable* table, uint8_t residue) {
  const int index = index_in(table, residue);
  return index < 0 || table->one_letter ? nullptr : table->symbols[index];
}

uint8_t GetResidueForLongSymbol(const SeqCodeTable* table, const char* symbol) {
  if (!table || table->one_letter || !symbol) return kNoResidue;
  for (int i = 0; i < table->num; ++i) {
    if (Qel_StringCmp(table->symbols[i], symbol) == 0) return uint8_t(table->start_at + i);
  }
  return kNoResidue;
}

const char* GetNameForResidue(const SeqCodeTable* table, uint8_t residue) {
  const int index = index_in(table, residue);
  return index < 0 ? nullptr : table->names[index];
}

uint8_t SeqCodeTableComp(const SeqCodeTable* table, uint8_t residue) {
  const int index = index_in(table, residue);
  return index < 0 || !table->comps ? kNoResidue : table->comps[index];
}

bool Convert4NaRandom(uint8_t four_bit, uint8_t* two_bit) {
  const Members& members = kMembers[four_bit & 15];
  const bool exact = members.count == 1;
  *two_bit = members.bases[exact ? 0 : (Qel_RandomNum() >> 8) % members.count];
  return exact;
}

uint8_t SeqMapTableConvert(const SeqMapTable* map, uint8_t residue) {
  if (!map) return kNoResidue;
  if (map->to == SEQCODE_ZORV2NA &&
      (map->from == SEQCODE_ZORV4NA || map->from == SEQCODE_IUPACNA)) {
    const uint8_t four_bit = map->from == SEQCODE_ZORV4NA ? residue : kFourBitOfLetter[residue];
    if (four_bit > 15) return kNoResidue;
    uint8_t two_bit;
    Convert4NaRandom(four_bit, &two_bit);
    return two_bit;
  }
  const int index = residue - map->start_at;
  return index >= 0 && index < map->num ? map->table[index] : kNoResidue;
}

uint8_t extended_letter(uint8_t alphabet, uint8_t residue) {
  if (alphabet == SEQCODE_ZORVEAA) return residue;
  const uint8_t letter = SeqMapTableConvert(SeqMapTableFind(SEQCODE_ZORVEAA, alphabet), residue);
  return letter == kNoResidue ? uint8_t{0} : letter;
}

bool IsNASeqCode(uint8_t code) {
  return code == SEQCODE_IUPACNA || (code >= SEQCODE_ZORV2NA && code <= SEQCODE_ZORVPNA);
}

bool IsAASeqCode(uint8_t code) {
  return code == SEQCODE_IUPACAA || (code >= SEQCODE_ZORV8AA && code <= SEQCODE_ZORVSTDAA);
}

uint8_t GetGapCode(uint8_t code) {
  switch (code) {
    case SEQCODE_IUPACNA:
      return 'N';
    case SEQCODE_IUPACAA:
    case SEQCODE_ZORVEAA:
      return 'X';
    case SEQCODE_ZORV4NA:
    case SEQCODE_ZORV8NA:
      return 15;
    case SEQCODE_ZORVSTDAA:
      return 21;
    default:
      return kNoResidue;
  }
}

char* MapNa2ByteToIUPACString(const uint8_t* packed, char* letters, size_t count) {
  return expand(Na2toIUPAC, packed, letters, count);
}
char* reverse_complement_letters(const uint8_t* packed, char* letters, size_t count) {
  while (count > 0) {
    memcpy(letters, Na2toReversedIUPAC[packed[--count]].data(), 4);
    letters += 4;
  }
  return letters;
}
char* MapNa4ByteToIUPACString(const uint8_t* packed, char* letters, size_t count) {
  return expand(Na4toIUPAC, packed, letters, count);
}
char* MapNa4ByteToIUPACplusGapString(const uint8_t* packed, char* letters, size_t count) {
  return expand(Na4toIUPACplusGap, packed, letters, count);
}
uint8_t* MapNa2ByteToNa4String(const uint8_t* packed, uint8_t* packed4, size_t count) {
  return expand(Na2toNa4, packed, packed4, count);
}
uint8_t* MapNa2ByteTo4BitString(const uint8_t* packed, uint8_t* values, size_t count) {
  return expand(Na2to4Bit, packed, values, count);
}
uint8_t* MapNa4ByteTo4BitString(const uint8_t* packed, uint8_t* values, size_t count) {
  return expand(Na4to4Bit, packed, values, count);
}

}  // namespace quorl
