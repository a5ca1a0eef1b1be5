// Terms of the Gene Ontology: what a product does, where, and in which process.
#include <algorithm>
#include <string>
#include <vector>

#include "objects/general.h"
#include "runtime/lists/heap_sort.h"
#include "validator/features/qualifiers.h"
#include "validator/records.h"

namespace quorl {
namespace {

struct GoTerm {
  std::string term, id, evidence;
  int32_t lmid = 0;  // in the literature database, 0 for none
};

int compare(const std::string& a, const std::string& b) {
  return Qel_StringICmp(a.c_str(), b.c_str());
}
// By identifier first, or by term.
int order_of(const GoTerm& a, const GoTerm& b, bool by_id) {
  // The first key that differs decides. Evidence and then lmid break ties, so that entries equal
  // in everything end up side by side.
  const int order[] = {by_id ? compare(a.id, b.id) : compare(a.term, b.term),
                       by_id ? compare(a.term, b.term) : compare(a.id, b.id),
                       compare(a.evidence, b.evidence)};
  for (const int difference : order) {
    if (difference != 0) return difference;
  }
  if (a.lmid == b.lmid) return 0;
  // Terms without an lmid sort last: 5 comes before 9, and both come before 0.
  return b.lmid == 0 || (a.lmid != 0 && a.lmid < b.lmid) ? -1 : 1;
}

void bad_format(ValidStruct* state, const char* text, const char* more = "") {
  ValidErr(state, SEV_WARNING, FeatError::BadGeneOntologyFormat, "%s%s", text, more);
}

// Null means that there is no label at all; an empty label comes back as an empty string, and the
// callers treat the two differently.
const char* label_of(const UserField& field) {
  return field.label && field.label->str ? field.label->str : nullptr;
}
const char* text_of(const UserField& field) {
  // The data is a union, so the pointer may be read only when choice says that it is a string.
  return field.choice == USERFIELD_STR ? static_cast<const char*>(field.data.pointer_value)
                                       : nullptr;
}

void read_field(ValidStruct* state, const UserField& field, GoTerm* term) {
  const char* label = label_of(field);
  const bool is_text = field.choice == USERFIELD_STR, is_number = field.choice == USERFIELD_INT;
  // A std::string must not be built from a null pointer, so anything but text becomes an empty
  // string. A field of the wrong type is thus reported and then stored as empty.
  const std::string text = text_of(field) ? text_of(field) : "";
  const auto bad_data = [&](const char* kind) {
    bad_format(state, "Bad data format for GO term qualifier ", kind);
  };
  if (!label) {
    bad_format(state, "No label on GO term qualifier field");
  } else if (same_text(label, "text string")) {
    if (!is_text) bad_data("term");
    term->term = text;
  } else if (same_text(label, "go id")) {
    if (!is_text && !is_number) bad_data("GO ID");
    // A numeric identifier is kept as its decimal digits, so the number 5634 and the text "5634"
    // compare as equal later.
    term->id = is_number ? std::to_string(field.data.int_value) : text;
  } else if (same_text(label, "lumedo id")) {
    if (!is_number) bad_data("LMID");
    term->lmid = is_number ? field.data.int_value : 0;
  } else if (same_text(label, "evidence")) {
    if (!is_text) bad_data("evidence");
    term->evidence = text;
  } else if (!same_text(label, "go ref") && *label) {
    // "go ref" is a known label whose value is not kept, and an empty label is passed over without
    // a report.
    bad_format(state, "Unrecognized label on GO term qualifier field ",
               has_text(label) ? label : "[blank]");
  }
}

std::vector<GoTerm> ValidateGoTermQualifier(ValidStruct* state, const UserField* terms) {
  std::vector<GoTerm> found;
  for (const UserField& one : each(terms)) {
    if (one.choice != USERFIELD_FIELDS) {
      bad_format(state, "Bad GO term format");
      // One malformed entry does not stop the others from being read.
      continue;
    }
    GoTerm term;
    for (const UserField& field : each(static_cast<const UserField*>(one.data.pointer_value))) {
      read_field(state, field, &term);
    }
    if (!has_text(term.id.c_str())) {
      ValidErr(state, SEV_WARNING, FeatError::GeneOntologyTermMissingGOID,
               "GO term does not have GO identifier");
    }
    // A term without an identifier is kept as well, since it can still be a duplicate by its name.
    found.push_back(std::move(term));
  }
  // Sorting by term brings equal terms together, because the loop below compares direct neighbours
  // only.
  heap_sort(found, [](const GoTerm& a, const GoTerm& b) { return order_of(a, b, false); });
  for (size_t i = 1; i < found.size(); ++i) {
    const GoTerm &a = found[i - 1], &b = found[i];
    const bool is_same = (!a.term.empty() && compare(a.term, b.term) == 0) ||
                         (!a.id.empty() && compare(a.id, b.id) == 0);
    // The same term with other evidence or another lmid is a separate statement, not a duplicate.
    if (is_same && a.lmid == b.lmid && compare(a.evidence, b.evidence) == 0) {
      ValidErr(state, SEV_INFO, FeatError::DuplicateGeneOntologyTerm,
               "Duplicate GO term on feature");
    }
  }
  return found;
}

}  // namespace

void ValidateGoTermUserObject(ValidStruct* state, const UserObject* object) {
  if (!equal_text(type_of(object), "GeneOntology")) return;
  std::vector<GoTerm> all;
  for (const UserField& category : each(object->data)) {
    const char* label = label_of(category);
    if (category.choice != USERFIELD_FIELDS || !label) {
      bad_format(state, "Bad data format for GO term");
    } else if (*label && !same_text(label, "Process") && !same_text(label, "Component") &&
               !same_text(label, "Function")) {
      bad_format(state, "Unrecognized GO term label ", has_text(label) ? label : "[blank]");
    } else {
      std::vector<GoTerm> terms = ValidateGoTermQualifier(
          state, static_cast<const UserField*>(category.data.pointer_value));
      std::ranges::move(terms, std::back_inserter(all));
    }
  }
  // Sorted again by identifier, now across all categories, so that one identifier used with
  // different terms shows up in neighbouring entries.
  heap_sort(all, [](const GoTerm& a, const GoTerm& b) { return order_of(a, b, true); });
  for (size_t i = 1; i < all.size(); ++i) {
    // This comparison is exact, although the sort ignores case. Entries with one identifier and
    // the terms "nucleolus", "nucleus", "nucleus" give one report, at the step from the first to
    // the second.
    if (all[i].id.empty() || all[i].id != all[i - 1].id || all[i].term == all[i - 1].term) continue;
    ValidErr(state, SEV_WARNING, FeatError::InconsistentGeneOntologyTermAndId,
             "Inconsistent GO terms for GO ID %s", all[i].id.c_str());
  }
}

}  // namespace quorl
