/*
 * Reads, writes and searches sorted lists of identifiers with the offsets of their records, and
 * loads the records found there. Sorting, the test for order and the search share one comparison
 * that ignores case, so a list sorted in another way can't be searched reliably. Loaded entries
 * belong to the object manager.
 */
#include "seqaccess/fetch/line_index.h"

#include <algorithm>
#include <charconv>

#include "objects/ids/seqid.h"
#include "objmgr/entries.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/any_reader.h"
#include "seqaccess/fasta/fasta_lines.h"

namespace quorl {

namespace {

// Below 0, 0 or above it, like strcmp.
int compare_ids(std::string_view a, std::string_view b) {
  // Where one text begins the other, the shorter comes first: for "ab" and "ABC" this returns 0 -
  // 1 = -1.
  const auto [at, other] = std::ranges::mismatch(a, b, {}, to_upper, to_upper);
  if (at == a.end() || other == b.end()) return (at != a.end()) - (other != b.end());
  return to_upper(*at) - to_upper(*other);
}

}  // namespace

bool is_sorted(std::span<const IndexedId> index) {
  // Equal neighbours count as disorder too, hence >= and not >.
  return std::ranges::adjacent_find(index, [](const IndexedId& a, const IndexedId& b) {
           return compare_ids(a.id, b.id) >= 0;
         }) == index.end();
}

void sort_index(std::vector<IndexedId>* index) {
  std::ranges::stable_sort(
      *index, [](const auto& a, const auto& b) { return compare_ids(a.id, b.id) < 0; });
  // Removes only neighbours, so it needs the sort above; as that is stable, the earliest of equal
  // identifiers stays.
  const auto doubles = std::ranges::unique(
      *index, [](const auto& a, const auto& b) { return compare_ids(a.id, b.id) == 0; });
  index->erase(doubles.begin(), doubles.end());
}

const IndexedId* find_id(std::span<const IndexedId> index, std::string_view id) {
  // Binary search, which needs the order of sort_index. It yields the first identifier not below
  // the wanted one, so equality is still to be tested.
  const auto place = std::ranges::lower_bound(
      index, id, [](std::string_view a, std::string_view b) { return compare_ids(a, b) < 0; },
      &IndexedId::id);
  return place != index.end() && compare_ids(place->id, id) == 0 ? &*place : nullptr;
}

std::string_view field_of(std::string_view line, size_t number) {
  // Cuts one field off per round: number 1 of "a", "b", "c" leaves "b" and "c", of which "b" is
  // returned. Too few tabs give an empty text.
  for (; number > 0; --number) {
    const size_t tab = line.find('\t');
    if (tab == line.npos) return {};
    line.remove_prefix(tab + 1);
  }
  return line.substr(0, line.find('\t'));
}

int64_t number_of(std::string_view text) {
  int64_t number = -1;
  // Failure or overflow leaves -1 in place. Leading digits are enough: "12x" gives 12.
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

std::vector<IndexedId> read_index(const std::string& path) {
  std::vector<IndexedId> index;
  const OwnedFile file = open_if_there(path);
  if (!file) return index;
  BlockLines lines(file.get());
  for (std::string_view line; lines.next(&line);) {
    // The offset is behind the last tab, so fields in between are ignored. Lines without a tab or
    // an identifier are skipped.
    const size_t first = line.find('\t'), last = line.rfind('\t');
    if (first == 0 || first == line.npos) continue;
    index.push_back({std::string(line.substr(0, first)), number_of(line.substr(last + 1)), 0});
  }
  return index;
}

bool write_index(const std::string& path, std::vector<IndexedId> index) {
  sort_index(&index);
  OwnedFile file(Qel_FileOpen(path.c_str(), "w"));
  if (!file) return false;
  for (const IndexedId& line : index) {
    std::fprintf(file.get(), "%s\t%lld\n", line.id.c_str(), static_cast<long long>(line.offset));
  }
  // Closing writes out what is still buffered, so its result counts. Release keeps the owner from
  // closing the file twice.
  return Qel_FileClose(file.release());
}

SeqEntry* read_entry_at(std::FILE* file, int64_t offset) {
  if (offset < 0 || fseeko(file, offset, SEEK_SET) != 0) return nullptr;
  const AnyRecord record = ReadAsnFastaOrFlatFile(file, {.parse_ids = true});
  SeqEntry* entry = GetTopSeqEntryForEntityID(record.entity);
  // A record without a top entry is of no use to the caller, so its entity is freed here.
  if (!entry) ObjMgrFreeByEntityID(record.entity);
  return entry;
}

void read_all_entries(std::FILE* file, const std::function<void(SeqEntry*, int64_t)>& act) {
  for (;;) {
    // Taken before the read, which moves the position past the record.
    const int64_t offset = ftello(file);
    const AnyRecord record = ReadAsnFastaOrFlatFile(file, {.parse_ids = true});
    if (!record.record) return;
    act(GetTopSeqEntryForEntityID(record.entity), offset);
    // The entry is gone after each call: `act` must not keep the pointer.
    ObjMgrFreeByEntityID(record.entity);
  }
}

}  // namespace quorl
