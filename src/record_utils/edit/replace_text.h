// Finding and replacing texts anywhere in a record.
#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <string_view>

#include "record_utils/texts.h"

namespace quorl {

// In all texts of an entity but its identifiers, to which locations point. Gives the number of
// texts that changed.
int32_t FindReplaceInEntity(uint16_t entity, const char* find, const char* replace, FindHow how);

// Tells each item that has one of the words in a text, once for each such text.
using TextFound = std::function<void(uint32_t item_id, uint16_t item_type)>;
void FindStringsInEntity(uint16_t entity, std::span<const std::string_view> words, FindHow how,
                         const TextFound& found);

}  // namespace quorl
