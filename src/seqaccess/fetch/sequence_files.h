// Sequences from files of their own, which are named after their identifiers.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace quorl {

enum class SequenceFileKind : uint8_t { binary_asn = 1, text_asn = 2, fasta = 3 };

struct SequenceFiles {
  SequenceFileKind kind;
  std::string directory, extension;
  bool operator==(const SequenceFiles&) const = default;
};

// Looks in the directories one after the other. From then on no message ends the program: a file
// that is damaged must not. False when there are none.
bool FileBioseqFetchEnable(const std::vector<SequenceFiles>& places);
void FileBioseqFetchDisable();

}  // namespace quorl
