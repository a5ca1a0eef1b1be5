/*
 * Builds two tables from the configuration of "seqdbmake", one pairing bits with tests and the
 * other pairing bits with sorted lists of kx numbers, and applies them to definition lines. The
 * loaders come first. For a given line the two adding functions then go through a table and set
 * the bits whose entry holds for it, through SDMQuorlDefLineSetBit.
 */
#include "seqdb/write/bit_tables.h"

#include <algorithm>
#include <string>
#include <utility>

#include "objects/definition_line.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/lists/value_node.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "seqdb/int_list.h"
#include "seqdb/kx_list_file.h"
#include "seqdb/write/dump_info.h"

namespace quorl {

namespace {

std::string setting(const char* section, const std::string& key) {
  char value[1024];
  Qel_GetAppParam("seqdbmake", section, key.c_str(), "", value, sizeof value);
  return value;
}

// Calls visit(bit, name) for the bits that a section names, which are counted in its TotalNum.
template <class Visit>
void each_named_bit(const char* section, Visit visit) {
  // The keys of the section are the bit numbers themselves, "1" up to TotalNum. Without a TotalNum
  // the count is 0 and nothing is visited.
  const int32_t count = GetAppParamLong("seqdbmake", section, "TotalNum", 0);
  for (int32_t bit = 1; bit <= count; ++bit) visit(bit, setting(section, std::to_string(bit)));
}

}  // namespace

SDMMembershipsTable SDMLoadMembershipsTable() {
  constexpr std::pair<const char*, SDMPredicate*> kKnown[] = {
      {"swissprot", is_SWISSPROT},
      {"pdb", is_PDB},
      {"tovlith_genomic", is_TOVLITH_GENOMIC},
      {"tovlith_rna", is_TOVLITH_RNA},
      {"tovlith_protein", is_TOVLITH},
  };
  SDMMembershipsTable table;
  each_named_bit("MembershipBitNumbers", [&](int32_t bit, const std::string& name) {
    for (const auto& [known, is_member] : kKnown) {
      // Case doesn't matter. A name that matches no known test adds no entry, so its bit stays
      // unset.
      if (Qel_StringICmp(name.c_str(), known) == 0) table.push_back({bit, is_member});
    }
  });
  return table;
}

SDMLinksTable SDMLoadLinksTable() {
  SDMLinksTable table;
  each_named_bit("LinkBitNumbers", [&](int32_t bit, const std::string& name) {
    const std::string path = setting("LinkFiles", name);
    // A list that is empty or can't be read costs only its own bit; the other bits are still
    // loaded.
    if (Qel_FileLength(path.c_str()) <= 0) {
      post_error("seqdb", SEV_WARNING, 0, 0, "Ignoring '%s' listing because it is empty",
                 name.c_str());
      return;
    }
    const std::shared_ptr<Int4List> kxs = Int4ListReadFromFile(path);
    if (!kxs) {
      post_error("seqdb", SEV_ERROR, 0, 0, "Could not read %s", path.c_str());
      return;
    }
    // SDMAddLinksInformation finds numbers by binary search, which needs ascending order.
    std::sort(kxs->values.begin(), kxs->values.end());
    Qel_ErrLogPrintf("Link bit %d: %zu kxs from %s\n", bit, kxs->values.size(), path.c_str());
    table.push_back({bit, kxs});
  });
  return table;
}

// Bits 1 to 32 are in the first node, 33 to 64 in the second. For n = 70, word starts at 2, so the
// loop passes two nodes, adding those that are missing, and sets bit 69 % 32 = 5 of the third.
void SDMQuorlDefLineSetBit(int32_t n, ValNode** words) {
  if (n <= 0 || !words) return;
  for (int32_t word = (n - 1) / 32; word >= 0; --word) {
    if (!*words) *words = ValNodeNew(nullptr);
    if (word > 0) words = &(*words)->next;
  }
  (*words)->data.int_value |= int32_t(1u << (n - 1) % 32);
}

void SDMAddLinksInformation(QuorlDefLine* line, const SDMLinksTable& links) {
  if (links.empty()) return;
  const int32_t kx = kx_number(line->seqid);
  // 0 stands for a line without a kx number, which no list can refer to.
  if (kx == 0) return;
  for (const SDMLink& link : links) {
    if (Int4ListBSearch(link.kxs.get(), kx) >= 0) {
      SDMQuorlDefLineSetBit(link.bit, &line->links);
    }
  }
}

void SDMAddMembershipInformation(QuorlDefLine* line, const SDMMembershipsTable& memberships,
                                 const SDMDumpInfo& info) {
  for (const SDMMembership& membership : memberships) {
    if (membership.is_member(info)) SDMQuorlDefLineSetBit(membership.bit, &line->memberships);
  }
}

}  // namespace quorl
