#include "legacy_engine/scan/id_restriction.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <tuple>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "runtime/errors/error_post.h"
#include "seqdb/kx_list_file.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

using Records = std::vector<QuorlDoubleInt4>;

constexpr int32_t kToLookUp = INT32_MIN;  // in place of an ordinal id

// A reader of the volumes that have no list of kx numbers.
OwnedReadDB volumes_without_list(const ReadDBFILE* database) {
  ReadDBFILE* head = readdb_attach(database);
  for (ReadDBFILE** volume = &head; *volume;) {
    if ((*volume)->kx_list) {
      delete std::exchange(*volume, (*volume)->next);
    } else {
      volume = &(*volume)->next;
    }
  }
  return OwnedReadDB(head);
}

// What alias files leave of a database.
class AliasLimits {
 public:
  explicit AliasLimits(const ReadDBFILE* database);

  // The sequences that may be searched, null for all.
  const std::shared_ptr<OIDList>& allowed() const { return allowed_; }
  // What the volumes with lists of their own have of these.
  const Records& listed() const { return listed_; }
  // Appends the places of a kx in the database.
  void find(int32_t kx, Records* found) const;

 private:
  void allow_listed(const ReadDBFILE& volume);

  std::shared_ptr<OIDList> allowed_;
  Records listed_;                  // by kx
  const ReadDBFILE* without_list_;  // the database, or
  OwnedReadDB own_without_list_;
};

AliasLimits::AliasLimits(const ReadDBFILE* database) : without_list_(database) {
  const auto has_list = [](const ReadDBFILE& volume) { return volume.kx_list != nullptr; };
  const auto has_mask = [](const ReadDBFILE& volume) { return volume.oid_mask != nullptr; };
  const bool has_lists = std::ranges::any_of(each(database), has_list);
  if (!has_lists && std::ranges::none_of(each(database), has_mask)) return;
  allowed_ = OIDListNew(readdb_get_num_entries_total(database) - 1);
  for (const ReadDBFILE& volume : each(database)) {
    if (volume.kx_list) {
      allow_listed(volume);
      continue;
    }
    for (int32_t oid = volume.first_oid; oid <= volume.last_oid; ++oid) {
      if (readdb_check_oid(&volume, oid)) OIDListAdd(allowed_.get(), oid);
    }
  }
  if (!has_lists) return;
  std::ranges::sort(listed_, {}, &QuorlDoubleInt4::kx);
  own_without_list_ = volumes_without_list(database);
  without_list_ = own_without_list_.get();
}

void AliasLimits::allow_listed(const ReadDBFILE& volume) {
  ReadDBFILE alone = volume;
  alone.next = nullptr;
  bool found = false;
  for (const int32_t kx : volume.kx_list->values) {
    const int32_t oid = readdb_kx2seq(&alone, kx);
    if (oid < 0 || !readdb_check_oid(&volume, oid)) continue;
    OIDListAdd(allowed_.get(), oid);
    listed_.push_back({kx, oid});
    found = true;
  }
  if (found) return;
  post_error("quorl", SEV_INFO, 0, 0,
             "%s database restricted with kxs not present in the database. Restricting the entire "
             "database",
             readdb_get_filename(&volume));
}

void AliasLimits::find(int32_t kx, Records* found) const {
  const auto listed = std::ranges::equal_range(listed_, kx, {}, &QuorlDoubleInt4::kx);
  found->insert(found->end(), listed.begin(), listed.end());
  if (!listed.empty()) return;
  const int32_t oid = readdb_kx2seq(without_list_, kx);
  if (oid >= 0) found->push_back({kx, oid});
}

// What the lists of the caller, of the options' file and of the options have in common; nothing
// when there is no list.
std::optional<Records> wanted_records(const QUORL_OptionsBlk& options, const Int4List* file,
                                      std::span<const QuorlDoubleInt4> records) {
  std::optional<Records> wanted;
  if (!records.empty()) wanted.emplace(records.begin(), records.end());
  const auto narrow = [&wanted](std::vector<int32_t> kxs) {
    std::ranges::sort(kxs);
    if (wanted) {
      std::erase_if(*wanted, [&kxs](const QuorlDoubleInt4& record) {
        return !std::ranges::binary_search(kxs, record.kx);
      });
      return;
    }
    wanted.emplace();
    for (const int32_t kx : kxs) wanted->push_back({kx, kToLookUp});
  };
  if (file) narrow(file->values);
  if (options.kx_numbers) {
    std::vector<int32_t> kxs;
    for (const ValNode& node : each(options.kx_numbers)) kxs.push_back(node.data.int_value);
    narrow(std::move(kxs));
  }
  return wanted;
}

// The wanted records that the database has.
Records place(const Records& wanted, const AliasLimits& limits, bool has_oids, int32_t oid_count) {
  Records placed;
  for (const QuorlDoubleInt4& record : wanted) {
    if (record.ordinal_id == kToLookUp || (!has_oids && record.ordinal_id <= 0)) {
      limits.find(record.kx, &placed);
    } else {
      placed.push_back(record);
    }
  }
  std::erase_if(placed, [&](const QuorlDoubleInt4& record) {
    const int32_t oid = record.ordinal_id;
    return oid < 0 || oid >= oid_count || (limits.allowed() && !limits.allowed()->contains(oid));
  });
  return placed;
}

}  // namespace

std::span<const QuorlDoubleInt4> QuorlKxList::of(int32_t ordinal_id) const {
  return std::ranges::equal_range(records, ordinal_id, {}, &QuorlDoubleInt4::ordinal_id);
}

std::optional<DatabaseRestriction> restrict_database(const ReadDBFILE* database,
                                                     const QUORL_OptionsBlk& options,
                                                     std::span<const QuorlDoubleInt4> records) {
  std::shared_ptr<const Int4List> file;
  if (options.kx_file && !(file = Int4ListReadFromFile(options.kx_file))) return std::nullopt;
  const AliasLimits limits(database);
  std::shared_ptr<OIDList> allowed = limits.allowed();
  auto list = std::make_shared<QuorlKxList>();
  const std::optional<Records> wanted = wanted_records(options, file.get(), records);
  if (wanted) {
    const int32_t oid_count = readdb_get_num_entries_total(database);
    list->records = place(*wanted, limits, options.restriction_has_oids, oid_count);
    allowed = OIDListNew(oid_count - 1);
    for (const QuorlDoubleInt4& record : list->records) {
      OIDListAdd(allowed.get(), record.ordinal_id);
    }
  } else {
    list->records = limits.listed();
  }
  const auto place_and_kx = [](const QuorlDoubleInt4& record) {
    return std::tuple(record.ordinal_id, record.kx);
  };
  std::ranges::sort(list->records, {}, place_and_kx);
  const auto repeated = std::ranges::unique(list->records, {}, place_and_kx);
  list->records.erase(repeated.begin(), repeated.end());
  if (list->records.empty()) list.reset();
  return DatabaseRestriction{allowed, list, wanted.has_value()};
}

std::optional<bool> QuorlProcessKxLists(QuorlSearchBlk* search, const QUORL_OptionsBlk* options,
                                        std::span<const QuorlDoubleInt4> records) {
  if (!search->database) return false;
  std::optional<DatabaseRestriction> restriction =
      restrict_database(search->database.get(), *options, records);
  if (!restriction) return std::nullopt;
  search->thread_info->allowed_oids = std::move(restriction->allowed_oids);
  search->thread_info->kx_list = std::move(restriction->kx_list);
  return restriction->was_asked_for;
}

void restricted_totals(const ReadDBFILE* database, const OIDList& allowed, int64_t* length,
                       int32_t* count) {
  *length = 0;
  *count = 0;
  for (const ReadDBFILE& volume : each(database)) {
    int64_t letters = 0;
    int32_t members = 0;
    int32_t oid = allowed.next(volume.start_oid);
    for (; volume.holds(oid); oid = allowed.next(oid + 1)) {
      letters += readdb_get_sequence_length_approx(&volume, oid);
      ++members;
    }
    *length += members == volume.num_seqs ? static_cast<int64_t>(volume.total_length) : letters;
    *count += members;
  }
}

}  // namespace quorl
