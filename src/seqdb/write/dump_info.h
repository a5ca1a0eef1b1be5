// The file of dump information: one line for each definition line of a volume, from which subsets
// of the database can be made without reading its headers.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <span>
#include <string>

#include "objects/forward.h"

namespace quorl {

enum SDMMolecule : uint8_t { kSdmNucleotide = 1, kSdmRna = 2, kSdmProtein = 3 };

struct SDMDumpInfo {
  int32_t oid;
  int32_t kx;
  int32_t taxid;
  int32_t owner;  // code of the source database
  int32_t length;
  uint32_t hash;
  int32_t date;
  std::string accession;      // empty when there is none
  uint8_t mol;                // SDMMolecule
  int32_t kx_threshold = -1;  // for is_MONTH, -1 for none
};

// The line of the file; files of version 3 end with the date.
std::string dump_info_line(const SDMDumpInfo& info, const char* division, int32_t version);

// The accession of the first identifier that has one from the common pool; null when none has.
const char* SDXFGetAccessionFromSeqIdChain(const SeqId* ids);

// Conditions for subsets.
using SDMPredicate = bool(const SDMDumpInfo&);
SDMPredicate is_EST_HUMAN, is_EST_MOUSE, is_EST_OTHERS, is_SWISSPROT, is_MONTH, is_PDB, is_CONTIG;
SDMPredicate is_TOVLITH, is_TOVLITH_GENOMIC, is_TOVLITH_RNA;
bool DB_Subset(std::span<SDMPredicate* const> predicates, const SDMDumpInfo& info);  // all hold

// Calls visit for each sequence of a file of version 4 that belongs to the subset. False after a
// message in `errors` when the file can't be read or has a bad line.
bool ScanDIFile(const char* path, std::span<SDMPredicate* const> subset,
                const std::function<void(const SDMDumpInfo&)>& visit, std::FILE* errors,
                int32_t kx_threshold);

}  // namespace quorl
