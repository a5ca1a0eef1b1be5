// The one-line description of a sequence: its title, or a text made of its source, features and
// identifiers, with what its sequencing technique calls for.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// The descriptor that a title came from; all 0 when it was made up.
struct TitleSource {
  uint16_t entity_id;
  uint16_t item_type;
  uint32_t item_id;
};

struct TitleOptions {
  uint8_t technique = 0;            // TECH_..., 0 to take the record's own
  const char* accession = nullptr;  // written first, in parentheses
  const char* organism = nullptr;   // written last, in brackets
  bool ignore_title = false;        // make a new one
  bool all_protein_names = false;
};

std::string definition_line(Bioseq* sequence, const TitleOptions& options,
                            TitleSource* source = nullptr);

// The same into a buffer, cut to its size.
bool CreateDefLine(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                   uint8_t technique, const char* accession, const char* organism);
bool CreateDefLineEx(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                     uint8_t technique, const char* accession, const char* organism,
                     bool ignore_title);
bool CreateDefLineExEx(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                       uint8_t technique, const char* accession, const char* organism,
                       bool ignore_title, bool all_protein_names);

}  // namespace quorl
