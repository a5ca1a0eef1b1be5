// The vocabulary of flat files: the keys of features, the names of qualifiers, and which of them go
// together. Keys and qualifiers are known by their place in these tables.
#pragma once

#include <cstdint>
#include <span>

#include "runtime/types.h"

namespace quorl {

// How the value of a qualifier looks.
enum QualValueClass : int32_t {
  QualClassPosAa = 1,      // (pos:100..102,aa:Sec)
  QualClassText,           // anything
  QualClassBracketInt,     // [3]
  QualClassSeqAa,          // (seq:"cug",aa:Ser)
  QualClassIntOr,          // 1, 2 or 3
  QualClassSite,           // (5'site:YES, 3'site:NO)
  QualClassLeftRightBoth,  // LEFT, RIGHT or BOTH
  QualClassEcNumber,       // 1.1.-.-
  QualClassExperimental,   // EXPERIMENTAL or NOT_EXPERIMENTAL
  QualClassNoValue,
  QualClassLabel,  // a name, or a range of numbers
  QualClassInteger,
  QualClassRepeatType,  // tandem, inverted ...
  QualClassLabelBase,
  QualClassLabelDbName,
  QualClassNote,    // text without qualifiers in it
  QualClassNumber,  // a word with a letter or digit
};

struct QualNameRow {
  const char* name;  // without the slash
  QualValueClass value_class;
};

// Qualifiers are numbers of rows of the other table; unused places hold -1.
struct FeatureKeyRow {
  const char* key;
  int16_t mandatory_count;
  int16_t mandatory[5];
  int16_t optional_count;
  int16_t optional[65];

  std::span<const int16_t> must_have() const { return {mandatory, size_t(mandatory_count)}; }
  std::span<const int16_t> may_have() const { return {optional, size_t(optional_count)}; }
};

std::span<const QualNameRow> x_ParFlat_VQQual_names();
std::span<const FeatureKeyRow> x_ParFlat_VQFeat();

// The number of a name; -1 for none. Case counts.
int16_t VQQualNameValid(const char* name);
// The same of a key. "-" means "misc_feature": *key becomes a new text that says so, and belongs to
// the caller; the old one is left alone. A warning tells of it if wanted.
int16_t VQFeatKeyNameValid(char** key, bool error_msgs);
bool VQQualValidToAdd(int16_t key_number, const char* name);

// Rows whose counts are wrong, each as a text; null when the table is sound.
ValNode* Validate_ParFlat_VQFeat();

}  // namespace quorl
