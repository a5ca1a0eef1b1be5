// What a viewer tells of a sequence beside its alignment.
#pragma once

#include <cstdint>
#include <string>

#include "objects/location.h"

namespace quorl {

struct BspInfo {
  std::string id_text;  // the accession, at most 20 letters of it
  const char* repr_text = "Unknown";
  const char* mol_text = "Unknown";
  const char* topology_text = "Unknown";
  const char* strand_text = "Unknown";     // how many strands the molecule has
  const char* data_type_text = "Unknown";  // the alphabet of its residues
  bool is_nucleotide = false;
  int32_t length = 0;
};
BspInfo ZENTIK_ReadBspDataForViewer(const Bioseq* sequence);

// The letters from..to (inclusive) of a sequence; empty when it can't be had.
std::string ZENTIK_Read_Sequence(const SeqId* id, int32_t from, int32_t to,
                                 uint8_t strand = STRAND_PLUS);

}  // namespace quorl
