// Searching a part of a database only: the sequences that lists of kx numbers name.
//
// The options or the caller may give a list, and alias files may limit the volumes of a database to
// lists and masks of their own. All of them together become one mask over the OIDs of the database,
// which a scan follows, and a list of the kx numbers under which sequences may be reported.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "runtime/errors/error_record.h"

namespace quorl {

struct OIDList;
struct QUORL_OptionsBlk;
struct QuorlSearchBlk;
struct ReadDBFILE;

struct QuorlDoubleInt4 {
  int32_t kx;
  int32_t ordinal_id;  // in the whole database
};

struct QuorlKxList {
  std::vector<QuorlDoubleInt4> records;  // by ordinal id, then by kx

  std::span<const QuorlDoubleInt4> of(int32_t ordinal_id) const;  // the records of a sequence
};

// The records of the first list whose kx the second one has, too, in their order.
std::vector<QuorlDoubleInt4> IntersectQuorlKxLists(std::vector<QuorlDoubleInt4> first,
                                                   std::span<const QuorlDoubleInt4> second);

struct VirtualOIDList {
  std::shared_ptr<const OIDList> allowed_oids;  // the subjects to search, null for all
  std::shared_ptr<const QuorlKxList> kx_list;   // null when there is no list, or nothing is left
};
// What alias files leave of a database, and of that what a list names, when there is one. Records
// whose ordinal id is 0 or less are looked up, unless `has_oids` says that they have it. Nothing
// after a message when the database has no index to look numbers up.
std::optional<VirtualOIDList> QuorlCreateVirtualOIDList(
    const ReadDBFILE* database, const std::vector<QuorlDoubleInt4>* list = nullptr,
    bool has_oids = false);

// Restricts a search to what the lists of the caller and of the options have in common. True when
// there is one: without a `kx_list` in the search's thread information there is then nothing to
// search. Nothing after a message when the file of the options can't be read, or the database has
// no index to look numbers up.
std::optional<bool> QuorlProcessKxLists(QuorlSearchBlk* search, const QUORL_OptionsBlk* options,
                                        std::span<const QuorlDoubleInt4> records);

// The size of what a mask allows of a database, for statistics: lengths are exact for volumes that
// are searched whole, else without a look at the sequences.
void QuorlAdjustDbNumbers(const ReadDBFILE* database, const OIDList& allowed, int64_t* length,
                          int32_t* count);

// Restricts searches of one database with the same lists. The first one finds out what they leave,
// which takes longer than many a search.
class SharedRestriction {
 public:
  // As QuorlProcessKxLists, with the same messages for each search. Sets the size of the database,
  // too, unless the options keep it.
  std::optional<bool> apply(QuorlSearchBlk* search, const QUORL_OptionsBlk& options,
                            std::span<const QuorlDoubleInt4> records);

 private:
  std::once_flag once_;
  std::optional<bool> is_restricted_;
  VirtualOIDList left_;
  int64_t db_length_ = 0;
  int32_t db_seq_count_ = 0;
  std::vector<ErrorDescription> posts_;
};

}  // namespace quorl
