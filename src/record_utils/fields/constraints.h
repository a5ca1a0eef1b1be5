// Conditions for texts and for the objects of records.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "objects/forward.h"

namespace quorl {

enum class MatchAt { anywhere = 1, equals = 2, start = 3 };

struct StringConstraint {
  std::string match_text;
  MatchAt match_location = MatchAt::anywhere;
  bool case_sensitive = false;
  bool whole_word = false;
  bool not_present = false;  // the text must not match
};
bool DoesStringMatchConstraint(std::string_view text, const StringConstraint& constraint);

struct SourceConstraint {
  uint16_t field;  // number of a source qualifier
  // Without one, the source must have the qualifier.
  std::optional<StringConstraint> text;
};
struct SequenceConstraint {
  uint8_t feature_type;  // FEATDEF_...: the sequence must have such a feature
};
using ConstraintChoiceSet = std::vector<std::variant<SourceConstraint, SequenceConstraint>>;

// Does the object (with its item type) satisfy all of them?
bool DoesObjectMatchConstraintChoiceSet(uint16_t type, void* object,
                                        const ConstraintChoiceSet& constraints);

// What stands between two markers, whatever their case; without a right one, to the end.
struct TextPortion {
  std::string left_marker, right_marker;
};
std::optional<std::string> GetTextPortionFromString(std::string_view text,
                                                    const TextPortion& portion);

// Lists of texts: adds one unless the list has it; frees those that match. True for a change.
bool SetStringsInValNodeStringList(ValNode** list, const char* text);
bool RemoveValNodeStringMatch(ValNode** list, const StringConstraint& constraint);

}  // namespace quorl
