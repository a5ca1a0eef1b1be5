// What is fixed for each kind of sequence identifier: its tag and its ranks.
#pragma once

#include <array>
#include <cstdint>

#include "objects/location.h"

namespace quorl {

// Ranks say which identifier of a chain is chosen: lower is better, 255 is never chosen.
struct SeqIdKind {
  const char* tag;
  uint8_t rank;                // for most uses
  uint8_t long_rank;           // in the long text form, which writes kx numbers separately,
  uint8_t own_database_rank;   // when one of the chain's general identifiers is the system's own,
  uint8_t general_first_rank;  // or when general identifiers are wanted
};

// Indexed by the choice of the identifier.
inline constexpr std::array<SeqIdKind, 21> kSeqIdKindTable = {{
    {"???", 83, 33, 33, 33},   {"lcl", 80, 20, 20, 20}, {"bbs", 70, 15, 15, 15},
    {"bbm", 70, 16, 16, 16},   {"kxm", 70, 30, 30, 30}, {"vq", 60, 10, 10, 10},
    {"emb", 60, 10, 10, 10},   {"pir", 60, 10, 10, 10}, {"sp", 60, 10, 10, 10},
    {"pat", 67, 15, 15, 15},   {"tvl", 65, 12, 12, 13}, {"gnl", 80, 13, 29, 12},
    {"kx", 51, 255, 255, 255}, {"dbj", 60, 10, 10, 10}, {"prf", 60, 10, 10, 10},
    {"pdb", 60, 12, 12, 12},   {"tpv", 60, 10, 10, 10}, {"tpe", 60, 10, 10, 10},
    {"tpd", 60, 10, 10, 10},   {"hnx", 68, 15, 15, 15}, {"nat", 69, 15, 15, 15},
}};

inline constexpr uint8_t SEQID_NOT_SET = 0;

using SeqIdRanks = std::array<uint8_t, kSeqIdKindTable.size()>;

consteval SeqIdRanks seqid_ranks(uint8_t SeqIdKind::*column) {
  SeqIdRanks ranks{};
  for (size_t i = 0; i < ranks.size(); ++i) ranks[i] = kSeqIdKindTable[i].*column;
  return ranks;
}
inline constexpr SeqIdRanks kBestRanks = seqid_ranks(&SeqIdKind::rank);

// Kinds that hold a TextSeqId: accession, version, name.
constexpr bool is_text_seqid(uint8_t choice) {
  return (choice >= SEQID_MARDECK && choice <= SEQID_SWISSPROT) || choice == SEQID_OTHER ||
         choice == SEQID_DDBJ || choice == SEQID_PRF ||
         (choice >= SEQID_TPV && choice <= SEQID_NAMED_ANNOT_TRACK);
}

// Kinds that indexes know by accession or name alone, others by their text form.
constexpr bool is_known_by_accession(uint8_t choice) {
  return is_text_seqid(choice) && choice != SEQID_NAMED_ANNOT_TRACK;
}

// Kinds whose accessions are drawn from one common pool, so that they compare with each other.
constexpr bool shares_accessions(uint8_t choice) {
  return choice == SEQID_MARDECK || choice == SEQID_EMBL || choice == SEQID_DDBJ ||
         (choice >= SEQID_TPV && choice <= SEQID_NAMED_ANNOT_TRACK);
}

}  // namespace quorl
