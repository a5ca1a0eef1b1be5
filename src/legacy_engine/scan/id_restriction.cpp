/*
 * Works out which subjects a search may visit. QuorlProcessKxLists intersects the caller's records
 * with the numbers of the options and their file, and QuorlCreateVirtualOIDList finds the places
 * of what is left, within the limits of alias files. The outcome is a mask and a sorted list of
 * records, both put into the search's thread information. SharedRestriction does this once and
 * hands the same outcome, messages included, to each search that asks.
 */
#include "legacy_engine/scan/id_restriction.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <tuple>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "seqdb/kx_list_file.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

using Records = std::vector<QuorlDoubleInt4>;

// Looked up even when a list is said to have its ordinal ids; 0 or -1 would be taken as an id
// then.
constexpr int32_t kToLookUp = INT32_MIN;  // in place of an ordinal id

// A reader of the volumes that have no list of kx numbers.
OwnedReadDB volumes_without_list(const ReadDBFILE* database) {
  ReadDBFILE* head = readdb_attach(database);
  // Walks over the links and not the volumes, so that the head can be dropped like the others; it
  // ends up null when each volume has a list.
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
struct AliasLimits {
  std::shared_ptr<OIDList> allowed;  // the sequences that may be searched, null for all
  Records listed;                    // of these, those of volumes with a list of their own; by kx
  const ReadDBFILE* without_list = nullptr;  // the other volumes: the database, or
  OwnedReadDB own_without_list;

  // Appends the places of a kx in the database.
  void find(int32_t kx, Records* found) const;
};

// A kx may stand for several sequences when more than one listed volume has it, so all its records
// are added. The other volumes are asked only when no listed one knows it.
void AliasLimits::find(int32_t kx, Records* found) const {
  const auto known = std::ranges::equal_range(listed, kx, {}, &QuorlDoubleInt4::kx);
  found->insert(found->end(), known.begin(), known.end());
  if (!known.empty()) return;
  const int32_t oid = readdb_kx2seq(without_list, kx);
  if (oid >= 0) found->push_back({kx, oid});
}

void allow_listed(const ReadDBFILE& volume, AliasLimits* limits) {
  // A copy cut out of the chain, so that a number is looked for in this volume alone and not in
  // the next ones.
  ReadDBFILE alone = volume;
  alone.next = nullptr;
  bool found = false;
  for (const int32_t kx : volume.kx_list->values) {
    const int32_t oid = readdb_kx2seq(&alone, kx);
    if (oid < 0 || !readdb_check_oid(&volume, oid)) continue;
    OIDListAdd(limits->allowed.get(), oid);
    limits->listed.push_back({kx, oid});
    found = true;
  }
  // Without a hit nothing of this volume gets into the mask, so none of it is searched.
  if (found) return;
  post_error("quorl", SEV_INFO, 0, 0,
             "%s database restricted with kxs not present in the database. Restricting the entire "
             "database",
             readdb_get_filename(&volume));
}

AliasLimits MergeDbKxListsWithOIDLists(const ReadDBFILE* database) {
  AliasLimits limits;
  limits.without_list = database;
  const auto has_list = [](const ReadDBFILE& volume) { return volume.kx_list != nullptr; };
  const auto has_mask = [](const ReadDBFILE& volume) { return volume.oid_mask != nullptr; };
  const bool has_lists = std::ranges::any_of(each(database), has_list);
  // The mask stays null here, which stands for all sequences, and find() asks the whole database.
  if (!has_lists && std::ranges::none_of(each(database), has_mask)) return limits;
  limits.allowed = OIDListNew(readdb_get_num_entries_total(database) - 1);
  for (const ReadDBFILE& volume : each(database)) {
    if (volume.kx_list) {
      allow_listed(volume, &limits);
      continue;
    }
    // One limited volume is enough for a mask over all of them, so the sequences of the others
    // must be entered, too, or they would not be searched.
    for (int32_t oid = volume.first_oid; oid <= volume.last_oid; ++oid) {
      if (readdb_check_oid(&volume, oid)) OIDListAdd(limits.allowed.get(), oid);
    }
  }
  if (!has_lists) return limits;
  // find() needs this order for its binary search.
  std::ranges::sort(limits.listed, {}, &QuorlDoubleInt4::kx);
  // own_without_list owns the reader that without_list points to, so the two must stay together.
  limits.own_without_list = volumes_without_list(database);
  limits.without_list = limits.own_without_list.get();
  return limits;
}

// Whether the numbers that limit a search can be found: those of alias files, or a list for all
// volumes. Where only some of the volumes can't find any, the others may have them all.
bool has_index_of_limits(const ReadDBFILE* database, bool is_listed) {
  const ReadDBFILE* without_index = nullptr;
  for (const ReadDBFILE& volume : each(database)) {
    if (!volume.kx_list && !is_listed) continue;
    if (volume.numeric_index || volume.common_index) return true;
    if (!without_index) without_index = &volume;
  }
  // No volume has to look up a number, so a missing index doesn't matter.
  if (!without_index) return true;
  post_error("", SEV_ERROR, 0, 0,
             without_index->kx_list
                 ? "%s limits the search by kx numbers, but its database has no index of them"
                 : "The search is limited by kx numbers, but %s has no index of them",
             readdb_get_filename(without_index));
  return false;
}

Records to_look_up(std::span<const int32_t> kxs) {
  Records records;
  for (const int32_t kx : kxs) records.push_back({kx, kToLookUp});
  return records;
}

// Nothing after a message when the file can't be read.
std::optional<Records> GetKxsFromFile(const char* name) {
  const std::shared_ptr<const Int4List> file = Int4ListReadFromFile(name);
  if (!file) return std::nullopt;
  return to_look_up(file->values);
}

// Without `has_oids` an id of 0 counts as missing and is looked up; with it, 0 is the first
// sequence.
bool has_place(const QuorlDoubleInt4& record, bool has_oids) {
  return record.ordinal_id != kToLookUp && (has_oids || record.ordinal_id > 0);
}

// The records of a list that the database has.
Records place(const Records& list, const AliasLimits& limits, bool has_oids, int32_t oid_count) {
  Records placed;
  for (const QuorlDoubleInt4& record : list) {
    if (!has_place(record, has_oids)) {
      limits.find(record.kx, &placed);
    } else {
      placed.push_back(record);
    }
  }
  // Ids from the caller may lie outside the database, so the range is checked before the mask is
  // asked. What alias files shut out goes here, too.
  std::erase_if(placed, [&](const QuorlDoubleInt4& record) {
    const int32_t oid = record.ordinal_id;
    return oid < 0 || oid >= oid_count || (limits.allowed && !limits.allowed->contains(oid));
  });
  return placed;
}

}  // namespace

// Relies on the order by ordinal id that QuorlCreateVirtualOIDList gives the records; empty for a
// sequence without any.
std::span<const QuorlDoubleInt4> QuorlKxList::of(int32_t ordinal_id) const {
  return std::ranges::equal_range(records, ordinal_id, {}, &QuorlDoubleInt4::ordinal_id);
}

std::vector<QuorlDoubleInt4> IntersectQuorlKxLists(std::vector<QuorlDoubleInt4> first,
                                                   std::span<const QuorlDoubleInt4> second) {
  std::vector<int32_t> kxs;
  for (const QuorlDoubleInt4& record : second) kxs.push_back(record.kx);
  // Only the numbers of the second list are sorted, so the first keeps its order, ordinal ids and
  // repeats: 9, 5, 7 with 7, 9 leaves 9, 7.
  std::ranges::sort(kxs);
  std::erase_if(first, [&kxs](const QuorlDoubleInt4& record) {
    return !std::ranges::binary_search(kxs, record.kx);
  });
  return first;
}

std::optional<VirtualOIDList> QuorlCreateVirtualOIDList(const ReadDBFILE* database,
                                                        const std::vector<QuorlDoubleInt4>* list,
                                                        bool has_oids) {
  const bool looks_up = list && !std::ranges::all_of(*list, [has_oids](const auto& record) {
                          return has_place(record, has_oids);
                        });
  if (!has_index_of_limits(database, looks_up)) return std::nullopt;
  const AliasLimits limits = MergeDbKxListsWithOIDLists(database);
  std::shared_ptr<OIDList> allowed = limits.allowed;
  auto named = std::make_shared<QuorlKxList>();
  Records& records = named->records;
  if (list) {
    const int32_t oid_count = readdb_get_num_entries_total(database);
    records = place(*list, limits, has_oids, oid_count);
    // Replaces the alias mask, which place() has already applied. When no record is left this is
    // an empty mask and not null, as null would allow all sequences.
    allowed = OIDListNew(oid_count - 1);
    for (const QuorlDoubleInt4& record : records) OIDListAdd(allowed.get(), record.ordinal_id);
  } else {
    records = limits.listed;
  }
  const auto place_and_kx = [](const QuorlDoubleInt4& record) {
    return std::tuple(record.ordinal_id, record.kx);
  };
  std::ranges::sort(records, {}, place_and_kx);
  // After the sorting equal records stand together and one of them stays; two kx numbers of the
  // same sequence are both kept.
  const auto repeated = std::ranges::unique(records, {}, place_and_kx);
  records.erase(repeated.begin(), repeated.end());
  if (records.empty()) named.reset();
  return VirtualOIDList{allowed, named};
}

std::optional<bool> QuorlProcessKxLists(QuorlSearchBlk* search, const QUORL_OptionsBlk* options,
                                        std::span<const QuorlDoubleInt4> records) {
  if (!search->database) return false;
  std::optional<Records> wanted;
  const auto narrow = [&wanted](Records list) {
    wanted = wanted ? IntersectQuorlKxLists(std::move(*wanted), list) : std::move(list);
  };
  // The caller's records come first because an intersection keeps the ordinal ids of its first
  // list; later lists only take records away.
  if (!records.empty()) narrow({records.begin(), records.end()});
  if (options->kx_file) {
    std::optional<Records> file = GetKxsFromFile(options->kx_file);
    if (!file) return std::nullopt;
    narrow(std::move(*file));
  }
  if (options->kx_numbers) {
    std::vector<int32_t> kxs;
    for (const ValNode& node : each(options->kx_numbers)) kxs.push_back(node.data.int_value);
    narrow(to_look_up(kxs));
  }
  // Alias files count even without a list: the null pointer asks for their limits alone, and the
  // function then returns false.
  std::optional<VirtualOIDList> left = QuorlCreateVirtualOIDList(
      search->database.get(), wanted ? &*wanted : nullptr, options->restriction_has_oids);
  if (!left) return std::nullopt;
  search->thread_info->allowed_oids = std::move(left->allowed_oids);
  search->thread_info->kx_list = std::move(left->kx_list);
  return wanted.has_value();
}

void QuorlAdjustDbNumbers(const ReadDBFILE* database, const OIDList& allowed, int64_t* length,
                          int32_t* count) {
  *length = 0;
  *count = 0;
  for (const ReadDBFILE& volume : each(database)) {
    // When all 3 sequences of a volume are allowed, its total_length is taken; with 2 of 3, the
    // sum of their approximate lengths.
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

std::optional<bool> SharedRestriction::apply(QuorlSearchBlk* search,
                                             const QUORL_OptionsBlk& options,
                                             std::span<const QuorlDoubleInt4> records) {
  QuorlThrInfo& info = *search->thread_info;
  // The first caller does the work while others wait. Its database, options and records stand for
  // all, so they must be the same for each search. Messages are held back, as each search posts
  // them itself.
  std::call_once(once_, [&] {
    HeldPosts posts;
    is_restricted_ = QuorlProcessKxLists(search, &options, records);
    left_ = {info.allowed_oids, info.kx_list};
    db_length_ = search->db_length;
    db_seq_count_ = search->db_seq_count;
    // A mask alone, without records of kx numbers, leaves the size as it was.
    if (left_.allowed_oids && left_.kx_list && !options.keep_db_size) {
      QuorlAdjustDbNumbers(search->database.get(), *left_.allowed_oids, &db_length_,
                           &db_seq_count_);
    }
    posts_ = posts.take();
  });
  post_under_own_name(posts_);
  info.allowed_oids = left_.allowed_oids;
  info.kx_list = left_.kx_list;
  search->db_length = db_length_;
  search->db_seq_count = db_seq_count_;
  return is_restricted_;
}

}  // namespace quorl
