// The words that stand before the name of an organism.
#pragma once

#include <cstdint>
#include <string>

namespace quorl {

// Where in the cell the sequence comes from (GENOME_...): "mitochondrion ", or empty.
std::string organelle_prefix(uint8_t genome, bool capital);

}  // namespace quorl
