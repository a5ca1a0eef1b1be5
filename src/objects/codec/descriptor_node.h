// What the descriptors of sequences and those of annotations have in common.
#pragma once

#include <span>
#include <string>

#include "objects/codec/codec.h"
#include "objects/index_block.h"
#include "objects/label.h"

namespace quorl {

// Traits (codec.h) of a choice whose node has an index block behind it.
inline void mark_extended(void* node) { static_cast<ValNode*>(node)->extended = 1; }
#define DESCRIPTOR_NODE \
  chosen_by(offsetof(ValNode, choice)).sized(sizeof(ObjValNode)).on_made(mark_extended)

// The type's name comes from the table, by the node's choice.
int16_t label_descriptor(const ValNode* node, char* buffer, int16_t length, uint8_t kind,
                         std::span<const char* const> type_names,
                         int16_t (*content)(const ValNode*, char*, int16_t));

// The contents of some kinds.
void add_publication(LabelWriter& label, const Pubdesc* description);
const char* user_object_text(const UserObject* object);
std::string date_text(const Date* date);

}  // namespace quorl
