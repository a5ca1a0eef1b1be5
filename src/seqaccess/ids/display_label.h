// Short labels that displays put in front of a sequence.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

bool MuskSeqIdWrite(const SeqId* ids, char* buffer, size_t size, uint8_t format, bool use_worst,
                    bool kx_to_accession);
bool seqid_name(const SeqId* ids, char* buffer, bool locus_first, bool use_worst);  // 20 bytes
// The accession and version of a sequence that may not be in memory; empty when nobody knows them.
std::string accession_of_number(int32_t kx);
bool format_tigr_thc(const SeqId* ids, char* buffer, size_t size);
bool format_human_map_id(const SeqId* ids, char* buffer, size_t size);

}  // namespace quorl
