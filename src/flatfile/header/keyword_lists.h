// Keywords that say how a sequence was made, and which of them contradict that.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

enum class TagSequence { none, est, sts, gss };  // the techniques that have words of their own

TagSequence tag_kind(uint8_t technique);  // TECH_...
std::span<const char* const> technique_keywords(uint8_t technique);
// May a record made by that technique have the keyword?
bool CheckSpecialKeyword(TagSequence technique, std::string_view keyword);

const ValNode* keywords_of(const SeqDescr& descriptor);  // of a database block; null for none

}  // namespace quorl
