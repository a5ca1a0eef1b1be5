/*
 * Holds what indexes of numbers and of texts have in common: the header, opening and closing, and
 * the choice of builder. A search calls open_index, which maps both files at first use, checks
 * header and tables and leaves the result in the object for later calls. The object owns that
 * result, so pointers to it hold only until ISAMUninitSearch or the object's end.
 */
#include "seqdb/index/sorted_index.h"

#include "runtime/byte_order.h"
#include "seqdb/index/index_file.h"

namespace quorl {

namespace {

constexpr uint32_t kVersion = 1;
constexpr uint32_t kNumericPageSize = 256;
constexpr uint32_t kStringPageSize = 64;

// Takes the tables out of the index file. Searches rely on their sizes.
bool find_tables(ISAMKind kind, ISAMFiles& files) {
  // The counts come as unsigned words from the file; those too large for int32_t arrive here as
  // negative numbers and are refused.
  const size_t size = files.index.bytes.size(), samples = size_t(files.num_samples);
  if (files.num_terms < 0 || files.num_samples < 0 || files.page_size <= 0) return false;
  // The number of pages, rounded up: 1000 records in pages of 256 need (1000 + 255) / 256 = 4
  // samples.
  if (samples != (size_t(files.num_terms) + files.page_size - 1) / files.page_size) return false;
  if (is_numeric(kind)) {
    const size_t record = 4 * numbers_per_record(kind);
    files.samples = files.index.part(kIndexHeaderSize, kIndexHeaderSize + samples * record);
    return size >= kIndexHeaderSize + samples * record &&
           files.data.bytes.size() >= files.num_terms * record;
  }
  const size_t table = 4 * (samples + 1);
  size_t begin = kIndexHeaderSize;
  // With one record a page, the samples hold every record and no offsets into the data file are
  // stored.
  if (files.page_size != 1) {
    files.page_offsets = files.index.part(begin, begin + table);
    begin += table;
  }
  files.sample_offsets = files.index.part(begin, begin + table);
  return size >= begin + table;
}

int32_t open_files(const ISAMObject& object, ISAMFiles& files) {
  files.index = QelOpenMFILE(object.index_file);
  files.data = QelOpenMFILE(object.data_file);
  if (!files.index || !files.data || files.index.bytes.size() < kIndexHeaderSize) {
    return kIsamNoFile;
  }
  const auto word = [&files](int number) {  // from 1
    return load_big_endian<uint32_t>(files.index.bytes.data() + 4 * (number - 1));
  };
  if (word(1) != kVersion) return kIsamBadVersion;
  if (word(2) != object.kind) return kIsamOtherKind;
  files.num_terms = int32_t(word(4));
  files.num_samples = int32_t(word(5));
  files.page_size = int32_t(word(6));
  files.option = word(8);
  // A data file of another length would make the page offsets point to wrong places. With pages of
  // one record there are none.
  if (files.page_size != 1 && files.data.bytes.size() != word(3)) return kIsamOtherLength;
  return find_tables(object.kind, files) ? kIsamFound : kIsamNoFile;
}

}  // namespace

void write_index_header(OutputFile& out, ISAMKind kind, const IndexHeader& header) {
  // The order is fixed: open_files reads these words by their number, from 1 for the version to 8
  // for the option.
  for (const uint32_t word :
       {kVersion, uint32_t(kind), header.data_length, header.num_terms, header.num_samples,
        header.page_size, header.line_size, header.option, 0u}) {
    out.write_number(word);
  }
}

const ISAMFiles* open_index(ISAMObject* object, int32_t* status) {
  *status = kIsamBadArgument;
  if (!object) return nullptr;
  *status = kIsamFound;
  // Once the index is open, searches take no lock. The acquire here pairs with the release below,
  // so a thread that sees the pointer also sees the finished tables.
  if (const ISAMFiles* files = object->open.load(std::memory_order_acquire)) return files;
  const std::lock_guard hold(object->opening);
  // Another thread may have opened it while this one waited for the lock.
  if (const ISAMFiles* files = object->open.load()) return files;
  auto files = std::make_unique<ISAMFiles>();
  *status = open_files(*object, *files);
  // After a failure nothing is stored, so the next call tries again.
  if (*status != kIsamFound) return nullptr;
  object->open.store(files.get(), std::memory_order_release);
  return files.release();
}

ISAMObject* ISAMObjectNew(ISAMKind kind, const char* data_file, const char* index_file) {
  if (!data_file) return nullptr;
  auto* object = new ISAMObject;
  object->kind = kind;
  object->data_file = data_file;
  object->index_file =
      index_file ? index_file : object->data_file + (is_numeric(kind) ? ".nisam" : ".isam");
  return object;
}

ISAMObject* ISAMObjectFree(ISAMObject* object) {
  delete object;
  return nullptr;
}

int32_t ISAMMakeIndex(ISAMObject* object, int32_t page_size, uint32_t option) {
  if (!object || page_size < 0) return kIsamBadArgument;
  if (object->kind > kTermIsam) return kIsamWrongKind;
  // An index opened before maps the old contents; dropping it makes the next search open the new
  // file.
  ISAMUninitSearch(object);
  if (is_numeric(object->kind)) {
    return ISAMMakeNumericIndex(object, page_size ? page_size : kNumericPageSize, option);
  }
  return ISAMMakeStringIndex(object, page_size ? page_size : kStringPageSize, option);
}

int32_t ISAMInitSearch(ISAMObject* object) {
  int32_t status;
  open_index(object, &status);
  return status;
}

void ISAMUninitSearch(ISAMObject* object) {
  if (object) delete object->open.exchange(nullptr);
}

int32_t ISAMGetIdxOption(ISAMObject* object, uint32_t* option) {
  int32_t status;
  const ISAMFiles* files = open_index(object, &status);
  if (files) *option = files->option;
  // Without an object this gives kIsamFailed, unlike ISAMNumTerms, which passes on
  // kIsamBadArgument.
  return object ? status : kIsamFailed;
}

int32_t ISAMNumTerms(ISAMObject* object, int32_t* count) {
  int32_t status;
  const ISAMFiles* files = open_index(object, &status);
  if (files) *count = files->num_terms;
  return status;
}

}  // namespace quorl
