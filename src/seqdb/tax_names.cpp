/*
 * Maps the two taxonomy files and looks organisms up in them on demand. Opening checks the index
 * and points the table into its mapped bytes, so the table is valid only while the mapping is
 * held. A lookup searches the table for the id and cuts the names out of the data file.
 */
#include "seqdb/tax_names.h"

#include <algorithm>
#include <string_view>

#include "runtime/errors/error_post.h"
#include "seqdb/db_search_path.h"

namespace quorl {

namespace {

constexpr uint32_t kMagic = 34617;
constexpr size_t kTableStart = 6 * 4;  // after the magic number, the count and four unused words
constexpr size_t kTableEntry = 2 * 4;

}  // namespace

std::shared_ptr<const RDBTaxInfo> RDBTaxInfoInit() {
  std::string path = FindQuorlDBFile("taxdb.bti");
  auto info = std::make_shared<RDBTaxInfo>();
  info->index_file = QelOpenMFILE(path);
  if (!info->index_file) {
    post_error("readdb", SEV_INFO, 0, 0, "RDBTaxInfoInit: Unable to open %s", "taxdb.bti");
    return nullptr;
  }
  // The two paths differ in the last letter, "taxdb.bti" and "taxdb.btd".
  path.back() = 'd';
  info->data_file = QelOpenMFILE(path);
  if (!info->data_file) {
    post_error("readdb", SEV_ERROR, 0, 0, "RDBTaxInfoInit: Unable to open %s", path.c_str());
    return nullptr;
  }
  const auto bytes = info->index_file.bytes;
  const NumberTable words(bytes.data());
  // The size is tested first, so that the words read after it exist. An index of 40 bytes has room
  // for (40 - 24) / 8 = 2 entries.
  if (bytes.size() < kTableStart || words[0] != kMagic ||
      words[1] > (bytes.size() - kTableStart) / kTableEntry) {
    post_error("readdb", SEV_ERROR, 0, 0, "RDBTaxInfoInit: Invalid database");
    return nullptr;
  }
  info->count = int32_t(words[1]);
  info->table = NumberTable(bytes.data() + kTableStart);
  return info;
}

std::optional<RDBTaxNames> RDBGetTaxNames(const RDBTaxInfo* info, int32_t tax_id) {
  // Accepts the null that a failed `RDBTaxInfoInit` returns.
  if (!info) return std::nullopt;
  int64_t first = 0, last = info->count;  // the half-open range that may have it
  while (first < last) {
    const int64_t middle = (first + last) / 2;
    if (int32_t(info->table[2 * middle]) < tax_id) {
      first = middle + 1;
    } else {
      last = middle;
    }
  }
  if (first == info->count || int32_t(info->table[2 * first]) != tax_id) return std::nullopt;

  const size_t begin = info->table[2 * first + 1];
  // A record ends where the next one begins, and the last at the end of the file.
  const size_t end =
      first + 1 < info->count ? info->table[2 * first + 3] : info->data_file.bytes.size();
  std::string_view record = as_text(info->data_file.part(begin, end));
  RDBTaxNames names;
  names.tax_id = tax_id;
  for (std::string* field : {&names.sci_name, &names.common_name, &names.quorl_name}) {
    const size_t tab = record.find('\t');
    // Each of the three names must end in a tab; a record with fewer tabs counts as not found.
    if (tab == record.npos) return std::nullopt;
    *field = record.substr(0, tab);
    record.remove_prefix(tab + 1);
  }
  names.kingdom = record.substr(0, 1);
  return names;
}

}  // namespace quorl
