/*
 * Loads pairs of a key and a taxonomy id from a text file into a sorted list, and finds the ids of
 * definition lines there by binary search. Whether the keys could be read as numbers decides which
 * list is filled, and that in turn which identifier of a line is looked up.
 */
#include "seqdb/write/taxid_table.h"

#include <algorithm>
#include <charconv>
#include <sstream>

#include "objects/definition_line.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqdb/mapped_file.h"

namespace quorl {

namespace {

// Reads all pairs of a file. None when there are none, or anything else is in it.
template <class Key>
std::vector<std::pair<Key, int32_t>> read_pairs(const char* path, const char* what) {
  std::vector<std::pair<Key, int32_t>> pairs;
  std::istringstream in(std::string(without_utf8_mark(as_text(QelOpenMFILE(path).bytes))));
  Key key;
  int32_t taxid;
  bool valid = true;
  // White space at the end of the file is skipped here, so that it doesn't count as a broken pair.
  while (valid && in >> std::ws && !in.eof()) {
    // One key or id that can't be read discards the whole file, not just its pair.
    valid = bool(in >> key >> taxid);
    if (valid && taxid < 0) {
      post_error("seqdb", SEV_ERROR, 0, 0, "Cannot add negative taxonomy id");
      valid = false;
    }
    if (valid) pairs.emplace_back(std::move(key), taxid);
  }
  if (!valid) {
    post_error("seqdb", SEV_INFO, 0, 0, "Failed to read %s/taxonomy id pairs from %s", what, path);
    return {};
  }
  // Stable, so that of equal keys the first in the file wins: after "7 10" and "7 20", a search
  // for 7 gives 10.
  std::stable_sort(pairs.begin(), pairs.end(),
                   [](const auto& a, const auto& b) { return a.first < b.first; });
  if (!pairs.empty()) {
    Qel_ErrLogPrintf("Read %zu %s/taxonomy id pairs from %s\n", pairs.size(), what, path);
  }
  return pairs;
}

template <class Key>
int32_t find(const std::vector<std::pair<Key, int32_t>>& pairs, const Key& key) {
  const auto at = std::lower_bound(pairs.begin(), pairs.end(), key,
                                   [](const auto& pair, const Key& k) { return pair.first < k; });
  return at != pairs.end() && at->first == key ? at->second : -1;
}

}  // namespace

std::optional<SDMTaxidDeflineTable> SDMTaxidDeflineTableNew(const char* path) {
  SDMTaxidDeflineTable table;
  table.by_kx = read_pairs<int32_t>(path, "kx");
  // Numbers must be tried first, since they would also pass as text.
  if (table.by_kx.empty()) table.by_id = read_pairs<std::string>(path, "Seq-id");
  if (table.by_kx.empty() && table.by_id.empty()) return std::nullopt;
  return table;
}

int32_t SDMTaxidDeflineTableSearchKx(const SDMTaxidDeflineTable& table, int32_t kx) {
  return find(table.by_kx, kx);
}

int32_t SDMTaxidDeflineTableSearchSeqid(const SDMTaxidDeflineTable& table, const std::string& id) {
  return find(table.by_id, id);
}

void set_taxids(QuorlDefLine* lines, const SDMTaxidDeflineTable& table) {
  for (QuorlDefLine& line : each(lines)) {
    int32_t taxid = -1;
    if (!table.by_id.empty()) {
      // The comparison is exact, so the file must spell identifiers just as seqid_text does.
      taxid = SDMTaxidDeflineTableSearchSeqid(table, seqid_text(line.seqid, SEQID_TEXT_FASTA_LONG));
    } else if (const int32_t kx = kx_number(line.seqid)) {
      taxid = SDMTaxidDeflineTableSearchKx(table, kx);
    }
    // Lines that aren't found keep the id they had; 0 from the table counts as found.
    if (taxid >= 0) line.taxid = taxid;
  }
}

}  // namespace quorl
