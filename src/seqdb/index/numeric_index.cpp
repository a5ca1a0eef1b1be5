// Sorted indexes with numbers as keys (sorted_index.h).
#include <algorithm>

#include "runtime/errors/error_log.h"
#include "seqdb/index/index_file.h"
#include "seqdb/index/sorted_index.h"

namespace quorl {

namespace {

// Records of one or two numbers, sorted by the first.
class Records {
 public:
  // Bytes at the end that fill no record are not counted: 20 bytes hold two records of 8.
  Records(ISAMKind kind, std::span<const uint8_t> bytes)
      : bytes_(bytes.data()),
        size_(4 * numbers_per_record(kind)),
        count_(int64_t(bytes.size() / size_)) {}

  int64_t count() const { return count_; }
  const uint8_t* at(int64_t i) const { return bytes_ + i * size_; }
  uint32_t key(int64_t i) const { return load_big_endian<uint32_t>(at(i)); }
  // The data; the number of the record when it is a key alone.
  uint32_t data(int64_t i, int64_t number) const {
    // `number` is the place in the data file, which for a sample is not its place among the
    // samples.
    return size_ == 4 ? uint32_t(number) : load_big_endian<uint32_t>(at(i) + 4);
  }
  // The first record from `begin` to `end` whose key is not below the wanted one, or `end`.
  int64_t find(int64_t begin, int64_t end, uint32_t wanted) const {
    // Keys before `begin` are below the wanted one, those from `end` on are not. This holds only
    // for ascending keys.
    while (begin < end) {
      const int64_t middle = (begin + end) / 2;
      if (key(middle) < wanted) {
        begin = middle + 1;
      } else {
        end = middle;
      }
    }
    return begin;
  }

 private:
  const uint8_t* bytes_;
  // Must be declared before count_, which is computed from it.
  size_t size_;
  int64_t count_;
};

template <class Number>
void store(Number* result, Number value) {
  // Callers pass null for results that they don't want.
  if (result) *result = value;
}

const ISAMFiles* open_numeric(ISAMObject* object, int32_t* status) {
  // A null object passes this test, and open_index() sets the status for it.
  if (object && !is_numeric(object->kind)) {
    *status = kIsamWrongKind;
    return nullptr;
  }
  return open_index(object, status);
}

}  // namespace

int32_t ISAMMakeNumericIndex(ISAMObject* object, uint32_t page_size, uint32_t option) {
  const MFILE data = QelOpenMFILE(object->data_file);
  // The header has 32 bits for the length, so longer data is refused.
  if (!data || data.bytes.size() > UINT32_MAX) return kIsamNoFile;
  const Records records(object->kind, data.bytes);
  for (int64_t i = 1; i < records.count(); ++i) {
    // Equal keys are refused as well as descending ones. This comes before the index file is
    // created, so bad data doesn't touch an existing one.
    if (records.key(i - 1) < records.key(i)) continue;
    Qel_ErrLogPrintf("NIsam key file %s not in sorted order!\n", object->data_file.c_str());
    Qel_ErrLogPrintf("unsorted or non-unique elements:#%ld, #%ld :%s %ld, %ld\n", long(i - 1),
                     long(i), object->kind == kNumericIsam ? "" : " ", long(records.key(i - 1)),
                     long(records.key(i)));
    return kIsamUnsorted;
  }

  OutputFile out;
  if (!out.create(object->index_file)) return kIsamNoFile;
  const size_t record_size = 4 * numbers_per_record(object->kind);
  write_index_header(out, object->kind,
                     {.data_length = uint32_t(data.bytes.size()),
                      .num_terms = uint32_t(records.count()),
                      .num_samples = uint32_t((records.count() + page_size - 1) / page_size),
                      .page_size = page_size,
                      .line_size = 0,
                      .option = option});
  // The first record of each page is its sample. 10 records in pages of 4 give (10 + 3) / 4 = 3
  // samples: records 0, 4 and 8.
  for (int64_t i = 0; i < records.count(); i += page_size) out.write(records.at(i), record_size);
  // A closing record with the highest key, as long as the others. num_samples doesn't count it.
  out.write_number(UINT32_MAX);
  if (object->kind == kNumericIsam) out.write_number(0);
  return out.close() ? kIsamFound : kIsamNoFile;
}

// Searches the samples first, then the one page that can have the key. When the index can't be
// opened, `data` and `record` are left as they were.
int32_t NISAMSearch(ISAMObject* object, uint32_t key, uint32_t* data, uint32_t* record) {
  int32_t status;
  const ISAMFiles* files = open_numeric(object, &status);
  if (!files) return status;
  const auto found = [&](uint32_t value, int64_t number) {
    store(data, value);
    store(record, uint32_t(number));
    return kIsamFound;
  };
  const auto not_found = [&] {
    // A miss stores 1 in both results, so only the status tells it from a find.
    found(1, 1);
    return kIsamNotFound;
  };
  const Records samples(object->kind, files->samples);
  const int64_t sample = samples.find(0, samples.count(), key);
  if (sample < samples.count() && samples.key(sample) == key) {
    // The key begins a page, and its sample has the data, too, so the data file isn't read.
    const int64_t number = sample * files->page_size;
    return found(samples.data(sample, number), number);
  }
  // The key is below the first one, or there are no samples.
  if (sample == 0) return not_found();

  const Records records(object->kind, files->data.bytes);
  // The page before the first sample above the key. With samples 5, 40 and 90, pages of 4 and 10
  // records, key 50 leads to records 4 to 7, and key 95 to 8 and 9, where num_terms cuts the page
  // short.
  const int64_t begin = (sample - 1) * files->page_size;
  const int64_t end = std::min<int64_t>(begin + files->page_size, files->num_terms);
  const int64_t number = records.find(begin, end, key);
  if (number == end || records.key(number) != key) return not_found();
  return found(records.data(number, number), number);
}

int32_t NISAMSearchList(ISAMObject* object, std::span<const uint32_t> keys, uint32_t* data,
                        uint32_t* records) {
  for (const uint32_t key : keys) {
    // Both results move on with the keys, so that each has the place of its key. The status
    // returned at the end doesn't tell which keys were found.
    const int32_t status = NISAMSearch(object, key, data, records);
    if (status < 0) return status;
    if (data) ++data;
    if (records) ++records;
  }
  return kIsamFound;
}

int32_t NISAMFindKeys(ISAMObject* object, int32_t first, int32_t last, uint32_t* keys,
                      uint32_t* data) {
  int32_t status;
  const ISAMFiles* files = open_numeric(object, &status);
  if (!files) return status;
  // `last` is included: 2 to 4 are three records, for which the caller's arrays need room. An
  // empty range is an error.
  if (first < 0 || last >= files->num_terms || last < first) return kIsamBadArgument;
  const Records records(object->kind, files->data.bytes);
  for (int64_t i = first; i <= last; ++i) {
    if (keys) *keys++ = records.key(i);
    if (data) *data++ = records.data(i, i);
  }
  return kIsamFound;
}

int32_t NISAMFindKey(ISAMObject* object, int32_t record, uint32_t* key, uint32_t* data) {
  return NISAMFindKeys(object, record, record, key, data);
}

}  // namespace quorl
