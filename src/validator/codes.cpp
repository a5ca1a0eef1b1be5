/*
 * Turns the numbers of a category and a kind into names, through tables made from the same lists
 * as the enumerations in codes.h. Both numbers count from 1, so each lookup tests the range and
 * then subtracts 1; explanations are left to the message file.
 */
#include "validator/codes.h"

#include <span>

#include "runtime/errors/error_texts.h"

namespace quorl {
namespace {

#define VALID_NAME(name) #name,
constexpr const char* kInstErrorNames[] = {VALID_INST_ERRORS(VALID_NAME)};
constexpr const char* kDescrErrorNames[] = {VALID_DESCR_ERRORS(VALID_NAME)};
constexpr const char* kGenericErrorNames[] = {VALID_GENERIC_ERRORS(VALID_NAME)};
constexpr const char* kPkgErrorNames[] = {VALID_PKG_ERRORS(VALID_NAME)};
constexpr const char* kFeatErrorNames[] = {VALID_FEAT_ERRORS(VALID_NAME)};
constexpr const char* kAlignErrorNames[] = {VALID_ALIGN_ERRORS(VALID_NAME)};
constexpr const char* kGraphErrorNames[] = {VALID_GRAPH_ERRORS(VALID_NAME)};
constexpr const char* kAnnotErrorNames[] = {VALID_ANNOT_ERRORS(VALID_NAME)};
#undef VALID_NAME

struct Category {
  const char* name;
  std::span<const char* const> kinds;
};
// The order must match the category numbers that ErrorKind sets: 6 has to find SEQ_ALIGN in the
// sixth place.
constexpr Category kCategories[] = {
    {"SEQ_INST", kInstErrorNames},   {"SEQ_DESCR", kDescrErrorNames},
    {"GENERIC", kGenericErrorNames}, {"SEQ_PKG", kPkgErrorNames},
    {"SEQ_FEAT", kFeatErrorNames},   {"SEQ_ALIGN", kAlignErrorNames},
    {"SEQ_GRAPH", kGraphErrorNames}, {"SEQ_ANNOT", kAnnotErrorNames},
};

}  // namespace

const char* GetValidCategoryName(int category) {
  return category >= 1 && category <= int(std::size(kCategories)) ? kCategories[category - 1].name
                                                                  : nullptr;
}

const char* GetValidErrorName(int category, int subcode) {
  // The category is tested first, since it is the index into the table below.
  if (!GetValidCategoryName(category)) return nullptr;
  const auto kinds = kCategories[category - 1].kinds;
  return subcode >= 1 && subcode <= int(kinds.size()) ? kinds[subcode - 1] : nullptr;
}

const char* GetValidExplanation(int category, int subcode) {
  return Qel_GetErrLongText("valid", category, subcode);
}

}  // namespace quorl
