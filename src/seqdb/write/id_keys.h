// The indexes by which the sequences of a volume are found: by kx number, by the texts of their
// other identifiers, and by protein identity group.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "objects/forward.h"
#include "seqdb/index/output_file.h"

namespace quorl {

// Numbers, each with the OID of its sequence.
using NumberKeys = std::vector<std::pair<uint32_t, uint32_t>>;

// Collects the keys of one definition line: its kx number, and the lines of the key file.
void UpdateLookupInfo(const SeqId* ids, int32_t oid, NumberKeys* kx_numbers, OutputFile& key_file);
void SeqIdE2Index(const SeqId* id, int32_t oid, OutputFile& key_file);

// The file that the texts go to until the volume is finished.
inline constexpr char kKeyFileEnding[] = "tm";

// Build the indexes of a volume. False after a message.
bool SeqdbmakeCreateStringIndex(const std::string& base, bool is_protein, bool sparse,
                                bool check_non_unique);
bool make_kx_index(const std::string& base, bool is_protein, NumberKeys& kx_numbers);
bool make_pig_index(const std::string& base, NumberKeys& pigs);

}  // namespace quorl
