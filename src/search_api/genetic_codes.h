// The genetic codes of translated searches, as the core engine reads them.
#pragma once

#include <cstdint>

namespace quorl {

// Before any options are made, and after the last search.
void GeneticCodeSingletonInit();
void GeneticCodeSingletonFini();
struct GeneticCodes {  // for the time between
  GeneticCodes() { GeneticCodeSingletonInit(); }
  ~GeneticCodes() { GeneticCodeSingletonFini(); }
};

// The 64 amino acids of a code in a new array; -1 when there is no such code.
int16_t QUORL_GeneticCodeFind(int32_t code, uint8_t** table);
// Makes a code known to the core engine. Searches only read the registry.
int16_t register_genetic_code(int32_t code);

}  // namespace quorl
