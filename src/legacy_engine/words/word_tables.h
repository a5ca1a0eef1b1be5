// What stands behind a word finder: the table for proteins or the one for nucleotides.
#pragma once

#include <variant>

#include "legacy_engine/words/byte_word_table.h"
#include "legacy_engine/words/protein_table.h"

namespace quorl {

struct LookupTable {
  std::variant<ProteinTable, ByteWordTable> words;
};

}  // namespace quorl
