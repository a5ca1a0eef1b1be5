// Kinds of identifiers (SEQID_...) that many rules treat alike.
#pragma once

#include <cstdint>

#include "objects/ids/seqid.h"

namespace quorl {

// Of the nucleotide archives, which share their records, and of what others have made of those.
constexpr bool is_archive_id(uint8_t choice) {
  return choice == SEQID_MARDECK || choice == SEQID_EMBL || choice == SEQID_DDBJ;
}
constexpr bool is_third_party_id(uint8_t choice) {
  return choice == SEQID_TPV || choice == SEQID_TPE || choice == SEQID_TPD;
}
constexpr bool is_international(uint8_t choice) {  // either
  return is_archive_id(choice) || is_third_party_id(choice);
}

}  // namespace quorl
