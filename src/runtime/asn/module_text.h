// Makes type trees from ASN.1 module text, which is how the data model defines its types.
#pragma once

#include <span>
#include <string_view>

#include "runtime/types.h"

namespace quorl {

// The modules of all texts, in their order, as one tree for AsnTreeLoad. A text holds one or more
// modules ("Name DEFINITIONS ::= BEGIN ... END"). The tree lives until the program ends. An error
// in the text posts a message with its line and gives null.
AsnModule* AsnModulesFromText(const char* tree_name, std::span<const std::string_view> texts);

}  // namespace quorl
