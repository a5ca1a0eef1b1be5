// Bits that the writer sets in definition lines: memberships in subsets, and links from lists of kx
// numbers. Which bit means what stands in the configuration file of "seqdbmake".
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct Int4List;     // seqdb/int_list.h
struct SDMDumpInfo;  // seqdb/write/dump_info.h

struct SDMLink {
  int32_t bit;                          // from 1
  std::shared_ptr<const Int4List> kxs;  // sorted
};
using SDMLinksTable = std::vector<SDMLink>;

struct SDMMembership {
  int32_t bit;  // from 1
  bool (*is_member)(const SDMDumpInfo&);
};
using SDMMembershipsTable = std::vector<SDMMembership>;

SDMLinksTable SDMLoadLinksTable();
SDMMembershipsTable SDMLoadMembershipsTable();

// Sets bit n, from 1, in a list of 32-bit words, which grows as needed.
void SDMQuorlDefLineSetBit(int32_t n, ValNode** words);
// Give the line the bits of all entries that hold for it.
void SDMAddLinksInformation(QuorlDefLine* line, const SDMLinksTable& links);
void SDMAddMembershipInformation(QuorlDefLine* line, const SDMMembershipsTable& memberships,
                                 const SDMDumpInfo& info);

}  // namespace quorl
