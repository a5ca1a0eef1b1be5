/*
 * Tests objects and texts against constraints, cuts texts between markers, and edits lists of
 * strings. All constraints of a set must hold: Test fetches a field's value or a sequence's
 * features for the object, and texts go through DoesStringMatchConstraint(), the one place where
 * negation is applied.
 */
#include "record_utils/fields/constraints.h"

#include <algorithm>

#include "record_utils/fields/field_values.h"
#include "record_utils/texts.h"
#include "runtime/lists/free_where.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/ranges.h"

namespace quorl {

namespace {

bool matches(std::string_view text, const StringConstraint& constraint) {
  const std::string_view wanted = constraint.match_text;
  const FindHow how{constraint.case_sensitive, constraint.whole_word};
  switch (constraint.match_location) {
    case MatchAt::equals:
      return text.size() == wanted.size() && (wanted.empty() || find_text(text, wanted, how) == 0);
    case MatchAt::start:
      // The first hit has to be at 0. As a whole word, "cat" is first found at 9 in "category
      // cat", so that text doesn't start with it.
      return wanted.empty() || find_text(text, wanted, how) == 0;
    default:
      return wanted.empty() || find_text(text, wanted, how) != std::string_view::npos;
  }
}

struct Test {
  uint16_t type;
  void* object;

  bool operator()(const SourceConstraint& constraint) const {
    const auto value =
        GetSourceQualFromBioSource(GetBioSourceFromObject(type, object), constraint.field);
    // Without a text the question is whether the field has a value. With one, a missing value
    // counts as empty, which a negated constraint can match.
    if (!constraint.text) return value.has_value();
    return DoesStringMatchConstraint(value.value_or(""), *constraint.text);
  }
  bool operator()(const SequenceConstraint& constraint) const {
    Bioseq* sequence = sequence_of_object(type, object);
    return sequence && !features_on(sequence, 0, constraint.feature_type).empty();
  }
};

}  // namespace

bool DoesStringMatchConstraint(std::string_view text, const StringConstraint& constraint) {
  // Negation also turns the rule that an empty wanted text fits: at the start or anywhere it then
  // matches nothing.
  return matches(text, constraint) != constraint.not_present;
}

bool DoesObjectMatchConstraintChoiceSet(uint16_t type, void* object,
                                        const ConstraintChoiceSet& constraints) {
  // An empty set holds for an object, but not for null.
  return object && std::ranges::all_of(constraints, [&](const auto& constraint) {
           return std::visit(Test{type, object}, constraint);
         });
}

std::optional<std::string> GetTextPortionFromString(std::string_view text,
                                                    const TextPortion& portion) {
  const size_t left = find_text(text, portion.left_marker, {});
  // No value means that a marker wasn't found; markers side by side give an empty text. "strain
  // K12; x" with "strain " and ";" gives "K12".
  if (left == std::string_view::npos) return std::nullopt;
  text.remove_prefix(left + portion.left_marker.size());
  if (!portion.right_marker.empty()) {
    const size_t right = find_text(text, portion.right_marker, {});
    if (right == std::string_view::npos) return std::nullopt;
    text = text.substr(0, right);
  }
  return std::string(text);
}

bool SetStringsInValNodeStringList(ValNode** list, const char* text) {
  if (Qel_StringHasNoText(text)) return false;
  for (const ValNode& node : each(*list)) {
    if (Qel_StringCmp(record_of<char>(&node), text) == 0) return false;
  }
  ValNodeCopyStr(list, 0, text);
  return true;
}

bool RemoveValNodeStringMatch(ValNode** list, const StringConstraint& constraint) {
  bool removed = false;
  const auto matches = [&](const ValNode& node) {
    const char* text = record_of<char>(&node);
    // Without the first test a negated constraint could remove blank texts.
    const bool is_match =
        Qel_StringDoesHaveText(text) && DoesStringMatchConstraint(text, constraint);
    removed |= is_match;
    return is_match;
  };
  free_where(list, matches, ValNodeFreeData);
  return removed;
}

}  // namespace quorl
