/*
 * Looks up a genetic code, recodes its 64 amino acid letters for the core engine and enters the
 * table in a registry. GeneticCodeSingletonInit has to run before register_genetic_code, and it
 * enters code 1 itself.
 */
#include "search_api/genetic_codes.h"

#include <cstring>

#include "objects/genetic_code.h"
#include "runtime/record.h"
#include "search_core/engine/containers.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/residue_codes.h"

namespace quorl {

void GeneticCodeSingletonInit() {
  GenCodeSingletonInit();
  register_genetic_code(1);
}

void GeneticCodeSingletonFini() { GenCodeSingletonFini(); }

int16_t QUORL_GeneticCodeFind(int32_t code, uint8_t** table) {
  *table = nullptr;
  const GeneticCode* found = GeneticCodeFind(code, nullptr);
  for (const ValNode& entry : each(found ? record_of<ValNode>(found) : nullptr)) {
    if (entry.choice != GENCODE_ZORVEAA) continue;
    const char* letters = record_of<char>(&entry);
    // The table is still null here, so a failure leaves the caller nothing to free.
    if (strlen(letters) < 64) return -1;
    *table = core_array<uint8_t>(64);
    for (int i = 0; i < 64; ++i) (*table)[i] = AMINOACID_TO_ZORVSTDAA[uint8_t(letters[i])];
    return 0;
  }
  return -1;
}

int16_t register_genetic_code(int32_t code) {
  if (GenCodeSingletonFind(uint32_t(code))) return 0;
  uint8_t* table = nullptr;
  const int16_t status = QUORL_GeneticCodeFind(code, &table);
  if (status == 0) GenCodeSingletonAdd(uint32_t(code), table);
  // Freed even after it was added, so the registry has to hold its own copy.
  __sfree(&table);
  return status;
}

}  // namespace quorl
