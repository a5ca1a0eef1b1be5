/*
 * Sorts an accession into a numbered class by its length, letters and digits, using just the
 * constant tables below. WHICH_db_accession makes an upper-case copy and picks a shape by length;
 * the helper for that shape checks the characters and lets class_of search a prefix table. "N"
 * with five digits goes on to N_accession, which decides by the number. The protein and nucleotide
 * tests and seqid_choice_of_class work from the class number, so a new class may need an entry in
 * is_protein_class and kChoices besides its prefix row.
 */
#include "seqaccess/ids/accession_class.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <string>
#include <string_view>

#include "objects/location.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// What a prefix stands for. The first row that has a prefix holds.
struct PrefixClass {
  // May carry the ACCN_UNASSIGNED bit on top of the number, as the row for "AH" does.
  uint32_t accession_class;
  std::string_view prefixes;
};

// A letter and five digits. N is shared out number by number; O, P and Q name proteins.
constexpr PrefixClass kOneLetter[] = {
    {7, "J K L M"}, {9, "H R T U W"}, {12, "I"}, {14, "B"}, {15, "G"}, {16, "S"},
    {19, "F"},      {20, "V X Y Z"},  {22, "A"}, {26, "C"}, {27, "D"}, {29, "E"},
};

// Two letters and six digits.
constexpr PrefixClass kTwoLetters[] = {
    {9,
     "AA AI AW BE BF BG BI BM BQ BU CA CB CD CF CK CN CO CV CX DN DR DT DV DW DY EB EC EE EG EH "
     "EL ES EV EW EX EY FC FD FE FF FG FK FL GD GE GH GO GR GT"},
    {15, "BV GF"},
    {13, "AC DP"},
    {10, "AF AY DQ EF EU FJ GQ GU"},
    {11, "AE CP CY"},
    {ACCN_GENOME_PROJECT_PART | ACCN_UNASSIGNED, "AH"},
    {ACCN_GENOME_PROJECT_PART, "CH CM DS EM EN EP EQ FA GG GL"},
    {18, "AS GV GW GX GY GZ"},
    {8, "AD"},
    {14, "AQ AZ BH BZ CC CE CG CL CW CZ DU DX ED EI EJ EK ER ET FH FI GS"},
    {12, "AR DZ EA GC GP"},
    {40, "BC BT"},
    {48, "BK BL GJ GK"},
    {62, "EZ"},
    {50, "BN"},
    {52, "BR"},
    {20, "AJ AM FM HE HF HG HH HI"},
    {21, "AL BX CR CT CU"},
    {24, "AN"},
    {22, "AX CQ CS FB GM GN HA HB HC HD"},
    {26, "AT AU AV BB BJ BP BW BY CI CJ DA DB DC DK FS"},
    {27, "AB"},
    {28, "AG AP BS"},
    {30, "AK"},
    {31, "BA DF DG"},
    {29, "BD DD DI DJ DL DM FU"},
    {61, "DE DH FT"},
    {32, "FV FW FX FY FZ GA GB"},
};

// Three letters and five digits: a protein, by the first letter.
constexpr PrefixClass kProteins[] = {
    {4, "A"}, {5, "C"}, {6, "B"}, {49, "D H"}, {53, "F"}, {55, "E"}, {59, "G"},
};

// Four letters and more digits: a contig of a whole-genome project, by the first letter.
constexpr PrefixClass kProjects[] = {{54, "A D"}, {56, "C"}, {58, "B"}};

// Two letters, "_" and six digits name curated records. Longer numbers came later, for some.
constexpr uint32_t kOtherCurated = 43 | ACCN_UNASSIGNED;
// For nine characters, so six digits: "NM_123456" gives 34.
constexpr PrefixClass kCurated[] = {
    {33, "NP AP"}, {34, "NM"}, {35, "NT NW"}, {36, "NC"},
    {37, "XM"},    {38, "XP"}, {39, "NG AC"}, {68, "NS"},
};
// For twelve characters, so nine digits. A prefix that is missing here gives kOtherCurated, even
// if kCurated lists it.
constexpr PrefixClass kLongCurated[] = {{33, "NP"}, {34, "NM"}, {35, "NW"}, {37, "XM"}, {38, "XP"}};
constexpr uint32_t kCuratedProtein = 38;

// A plain substring search. It can't match across two entries, because a separator stands between
// them and callers pass only letters.
uint32_t class_of(std::span<const PrefixClass> table, std::string_view prefix, uint32_t other) {
  for (const PrefixClass& row : table) {
    if (row.prefixes.find(prefix) != std::string_view::npos) return row.accession_class;
  }
  return other;
}

// "N" and five digits. The numbers up to 95 were shared out among the databases one by one.
constexpr PrefixClass kNumbers[] = {
    {25, "00060/00064/"},
    {32,
     "00028/00035/00037/00053/00061/00062/00063/00065/00066/00067/00068/00069/00078/00079/"
     "00083/00088/00090/00091/00092/00093/00094/"},
    {18, "00008/00013/00018/00019/00027/00041/00046/00048/00052/00054/18624/"},
    {ACCN_UNKNOWN,
     "00071/00072/00073/00074/00075/00076/00077/00080/00081/00082/00084/00085/00086/"
     "00087/00089/00095/"},
    {44, "00001/00002/00011/00057/"},
    {45, "00070/"},
    {46,
     "00003/00004/00006/00007/00010/00014/00015/00016/00017/00021/00023/00024/00026/00029/"
     "00030/00031/00032/00033/00034/00036/00038/00039/00040/00042/00043/00044/00045/00047/"
     "00049/00050/00051/00055/00056/00059/"},
    {47, "00005/00009/00012/00020/00022/00025/00058/"},
};

// True for an empty text as well, so callers settle the length first.
bool all_digits(std::string_view text) { return std::ranges::all_of(text, is_digit); }
bool all_letters(std::string_view text) { return std::ranges::all_of(text, is_letter); }

// The protein shapes must be tried first: "P12345" is also a letter and five digits, but
// kOneLetter has no row for O, P or Q.
uint32_t six_characters(const std::string& text) {
  if (AccnIsUniProt(text.c_str()) || AccnIsSWISSPROT(text.c_str())) return 3;
  if (!ACCN_1_5_FORMAT(text.c_str())) return ACCN_UNKNOWN;
  if (text[0] == 'N') return N_accession(text.c_str());
  return class_of(kOneLetter, text.substr(0, 1), ACCN_UNKNOWN);
}

// The third character decides: a letter means a protein, as in "AAA12345" with class 4, and a
// digit means a nucleotide prefix of two letters.
uint32_t eight_characters(std::string_view text) {
  if (!all_letters(text.substr(0, 2))) return ACCN_UNKNOWN;
  if (is_letter(text[2])) return class_of(kProteins, text.substr(0, 1), ACCN_OTHER_PROTEIN);
  if (!is_digit(text[2])) return ACCN_UNKNOWN;
  const uint32_t found = class_of(kTwoLetters, text.substr(0, 2), ACCN_OTHER_NUCLEOTIDE);
  // A listed prefix counts only with six digits behind it: "AF123456" gives 10, "AF12345X" gives
  // ACCN_UNKNOWN.
  return found == ACCN_OTHER_NUCLEOTIDE || all_digits(text.substr(2)) ? found : ACCN_UNKNOWN;
}

// The shape is checked before the prefix. A text of the right shape with an unlisted prefix still
// gets a class, kOtherCurated, and not ACCN_UNKNOWN.
uint32_t curated(std::string_view text, std::span<const PrefixClass> table) {
  const bool fits = all_letters(text.substr(0, 2)) && text[2] == '_' && all_digits(text.substr(3));
  return fits ? class_of(table, text.substr(0, 2), kOtherCurated) : ACCN_UNKNOWN;
}

// Gets 12 to 14 characters, so eight to ten digits follow the four letters. "AAAA01000001" gives
// 54; a first letter outside kProjects gives ACCN_UNKNOWN.
uint32_t project(std::string_view text) {
  const bool fits = all_letters(text.substr(0, 4)) && all_digits(text.substr(4));
  return fits ? class_of(kProjects, text.substr(0, 1), ACCN_UNKNOWN) : ACCN_UNKNOWN;
}

// Compares whole values, so a class with the ACCN_UNASSIGNED bit is no protein. A new protein
// class must be added here, or IS_ntdb_accession will take it for a nucleotide one.
bool is_protein_class(uint32_t accession_class) {
  switch (accession_class) {
    case 3:
    case 4:
    case 5:
    case 6:
    case 33:
    case 38:
    case ACCN_OTHER_PROTEIN:
    case 49:
    case 53:
    case 55:
    case 59:
      return true;
  }
  return false;
}

// The choice of the identifiers of a range of classes; of all others it is SEQID_MARDECK.
constexpr struct {
  // Both ends belong to the range. The ranges don't overlap, so the order of the rows doesn't
  // matter.
  uint32_t first, last;
  uint8_t choice;
} kChoices[] = {
    {3, 3, SEQID_SWISSPROT}, {5, 5, SEQID_EMBL},    {6, 6, SEQID_DDBJ},    {19, 25, SEQID_EMBL},
    {26, 32, SEQID_DDBJ},    {33, 39, SEQID_OTHER}, {43, 43, SEQID_OTHER}, {45, 45, SEQID_EMBL},
    {48, 49, SEQID_TPV},     {50, 51, SEQID_TPE},   {52, 53, SEQID_TPD},   {56, 57, SEQID_EMBL},
    {58, 58, SEQID_DDBJ},    {60, 60, SEQID_PDB},   {61, 61, SEQID_DDBJ},  {68, 69, SEQID_OTHER},
};

}  // namespace

uint32_t WHICH_db_accession(const char* text) {
  const size_t length = Qel_StringLen(text);
  if (length == 0) return ACCN_UNKNOWN;
  // Comes before the limit on length, since a chain may follow the bar: "1ABC" and "1ABC|A" both
  // give ACCN_STRUCTURE. No other text that begins with a digit has a class.
  if (is_digit(text[0])) {
    return length == 4 || (length > 4 && text[4] == '|') ? ACCN_STRUCTURE : ACCN_UNKNOWN;
  }
  // The longest shape below: "NZ_", four letters and nine digits. Longer texts are turned away
  // before they are copied.
  constexpr size_t kLongest = 16;
  if (length > kLongest) return ACCN_UNKNOWN;
  // The work is done on a copy, so that "x12345" and "X12345" get the same class and the caller's
  // text stays as it was.
  std::string upper(text);
  Qel_StringUpper(upper.data());
  const std::string_view whole = upper;
  switch (length) {
    case 6:
      return six_characters(upper);
    case 8:
      return eight_characters(whole);
    case 9:
      return curated(whole, kCurated);
    case 11:
      // Eight digits follow this prefix, a length that neither curated table is used for, so it is
      // tested on the spot.
      return whole.starts_with("ZP_") && all_digits(whole.substr(3)) ? kCuratedProtein
                                                                     : ACCN_UNKNOWN;
    case 12:
      // Two shapes share this length; the third character is "_" in one and a letter in the other.
      return whole[2] == '_' ? curated(whole, kLongCurated) : project(whole);
    case 13:
    case 14:
      return project(whole);
    case 15:
    case 16:
      return whole.starts_with("NZ_") && all_letters(whole.substr(3, 4)) &&
                     all_digits(whole.substr(7))
                 ? ACCN_REFERENCE_PROJECT
                 : ACCN_UNKNOWN;
  }
  return ACCN_UNKNOWN;
}

// Also called from outside, so it checks the first letter itself, in either case. A null text gets
// a warning and ACCN_UNKNOWN.
uint32_t N_accession(const char* text) {
  if (!text || to_upper(*text) != 'N') {
    post_error("SeqAccess", SEV_WARNING, 0, 0,
               "sequtil::N_accession: Function called with non-N accession: %s\n",
               text ? text : "NULL Accession");
    return ACCN_UNKNOWN;
  }
  constexpr long kLastOld = 94, kLateOne = 18624, kLastShared = 20000;
  const long number = std::strtol(text + 1, nullptr, 10);
  if (number > kLastShared) return 9;
  // Numbers from 95 to 20000 end here without a warning, save 18624, which has an entry in
  // kNumbers.
  if (number <= 0 || (number > kLastOld && number != kLateOne)) return ACCN_UNKNOWN;
  // The table is searched by the digits as written, with their leading zeros. The test for five
  // digits keeps a shorter text such as "6" from matching inside an entry.
  const std::string digits(text + 1);
  for (const PrefixClass& row : kNumbers) {
    if (digits.size() == 5 && row.prefixes.find(digits) != std::string_view::npos) {
      return row.accession_class;
    }
  }
  // With five digits, each number from 1 to 94 has a row, so it takes another spelling, such as
  // "N60", to get here.
  post_error("SeqAccess", SEV_WARNING, 0, 0,
             "sequtil::N_accession: Missing N-accession, not accounted for: %s\n", text);
  return ACCN_UNKNOWN;
}

bool IS_protdb_accession(const char* text) { return is_protein_class(WHICH_db_accession(text)); }

// Not the opposite of IS_protdb_accession: for "AH123456", whose class has the ACCN_UNASSIGNED
// bit, both are false.
bool IS_ntdb_accession(const char* text) {
  const uint32_t found = WHICH_db_accession(text);
  return found != ACCN_UNKNOWN && !(found & ACCN_UNASSIGNED) && !is_protein_class(found);
}

// The bit is dropped first, so kOtherCurated is looked up as 43 and gives SEQID_OTHER.
uint8_t seqid_choice_of_class(uint32_t accession_class) {
  const uint32_t number = accession_class & ~ACCN_UNASSIGNED;
  if (number == ACCN_UNKNOWN) return 0;
  for (const auto& row : kChoices) {
    if (row.first <= number && number <= row.last) return row.choice;
  }
  return SEQID_MARDECK;
}

// The three characters in the middle may be letters or digits. The test of the length comes first
// because the fixed positions rely on it.
bool AccnIsSWISSPROT(const char* text) {
  if (Qel_StringLen(text) != 6) return false;
  const char first = to_upper(text[0]);
  return first >= 'O' && first <= 'Q' && is_digit(text[1]) &&
         std::all_of(text + 2, text + 5, is_alphanumeric) && is_digit(text[5]);
}

bool AccnIsUniProt(const char* text) {
  return Qel_StringLen(text) == 6 && is_letter(text[0]) && is_digit(text[1]) &&
         is_letter(text[2]) && is_alphanumeric(text[3]) && is_alphanumeric(text[4]) &&
         is_digit(text[5]);
}

// Overlaps with other shapes: "X12345" fits here and in ACCN_1_5_FORMAT, so a match alone doesn't
// settle the database.
bool ACCN_PIR_FORMAT(const char* text) {
  const size_t length = Qel_StringLen(text);
  return length >= 4 && length <= 6 && is_letter(text[0]) &&
         std::all_of(text + 1, text + length, is_alphanumeric);
}

bool ACCN_1_5_FORMAT(const char* text) {
  return Qel_StringLen(text) == 6 && is_letter(text[0]) && all_digits(text + 1);
}

}  // namespace quorl
