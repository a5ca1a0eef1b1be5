// Taxonomy ids for definition lines, from a text file with a kx number or an identifier and a
// taxonomy id in each line.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// Only one of the lists has entries. Both are sorted by key.
struct SDMTaxidDeflineTable {
  std::vector<std::pair<int32_t, int32_t>> by_kx;
  std::vector<std::pair<std::string, int32_t>> by_id;  // identifiers in FASTA form
};

// None after a message when the file has neither form.
std::optional<SDMTaxidDeflineTable> SDMTaxidDeflineTableNew(const char* path);
// The taxonomy id, or -1.
int32_t SDMTaxidDeflineTableSearchKx(const SDMTaxidDeflineTable& table, int32_t kx);
int32_t SDMTaxidDeflineTableSearchSeqid(const SDMTaxidDeflineTable& table, const std::string& id);
// Sets the ids of all lines that the table knows.
void set_taxids(QuorlDefLine* lines, const SDMTaxidDeflineTable& table);

}  // namespace quorl
