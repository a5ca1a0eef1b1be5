// Sorted indexes with texts as keys (sorted_index.h).
#include <algorithm>
#include <charconv>
#include <string_view>

#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"
#include "seqdb/index/index_file.h"
#include "seqdb/index/sorted_index.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

// Only the line size in the header depends on it: a longest line of 100 bytes gives 4096, one of
// 4096 gives 8192.
constexpr size_t kLineStep = 4096;  // line buffers grow by it

struct Record {
  std::string_view key, data;

  // A line without the mark is all key and has empty data. The second min keeps substr from
  // starting behind the end, where it would throw.
  explicit Record(std::string_view line) {
    const size_t end = std::min(line.find(kIsamDataMark), line.size());
    key = line.substr(0, end);
    data = line.substr(std::min(end + 1, line.size()));
  }
};

// Takes one line off the text, without the carriage return that some files have before the line's
// end.
std::string_view take_record(std::string_view& text) {
  std::string_view line = take_line(text);
  if (line.ends_with('\r')) line.remove_suffix(1);
  return line;
}

// The order of a wanted text and a key: below 0, 0 or above. Letters count as lower case, as which
// the keys were sorted.
int compare(std::string_view wanted, std::string_view key) {
  const size_t both = std::min(wanted.size(), key.size());
  for (size_t i = 0; i < both; ++i) {
    const int difference = uint8_t(to_lower(wanted[i])) - uint8_t(to_lower(key[i]));
    if (difference) return difference;
  }
  if (wanted.size() > both) return 1;
  // Blanks at the end of the key are passed over, so "ab" equals "AB  " but comes before "abc".
  // Blanks at the end of the wanted text do count.
  return key.find_first_not_of(' ', both) == key.npos ? 0 : -1;
}

bool begins_with(std::string_view key, std::string_view wanted) {
  return compare(wanted, key.substr(0, wanted.size())) == 0 && key.size() >= wanted.size();
}

// An open index, by pages.
class Pages {
 public:
  // Keeps a reference to the files and must not outlive the open index.
  explicit Pages(const ISAMFiles& files)
      : files_(files),
        page_offsets_(files.page_offsets.data()),
        sample_offsets_(files.sample_offsets.data()) {}

  // The first record of a page.
  Record sample(int32_t page) const {
    // The offset table has an entry behind the last page, so page + 1 is valid there too. The zero
    // byte that the builder puts behind each sample is cut off.
    const std::string_view text =
        as_text(files_.index.part(sample_offsets_[page], sample_offsets_[page + 1]));
    return Record(text.substr(0, text.find('\0')));
  }
  // The lines of the pages from first to last, both inclusive.
  std::string_view lines(int32_t first, int32_t last) const {
    if (files_.page_size == 1) return {};  // the samples are all there is
    return as_text(files_.data.part(page_offsets_[first], page_offsets_[last + 1]));
  }
  // The first page whose sample does not come before the wanted text, or the number of pages.
  int32_t find(std::string_view wanted) const {
    // Halves the range; everything before begin has a sample below the wanted text, everything
    // from end on has not. With samples a, f and m, "f" gives 1, "g" gives 2 and "z" gives 3. Keys
    // out of order would mislead it.
    int32_t begin = 0, end = files_.num_samples;
    while (begin < end) {
      const int32_t middle = begin + (end - begin) / 2;
      if (compare(wanted, sample(middle).key) > 0) {
        begin = middle + 1;
      } else {
        end = middle;
      }
    }
    return begin;
  }

 private:
  const ISAMFiles& files_;
  NumberTable page_offsets_, sample_offsets_;
};

const ISAMFiles* open_strings(ISAMObject* object, int32_t* status) {
  // A null object is left to open_index, which sets the status for it.
  if (object && is_numeric(object->kind)) {
    *status = kIsamWrongKind;
    return nullptr;
  }
  return open_index(object, status);
}

// Reports keys that are out of order or occur twice.
void check_order(std::string_view text) {
  std::string_view previous;
  for (int number = 1; !text.empty(); ++number) {
    const std::string_view key = Record(take_record(text)).key;
    // Only a warning for each such line; the index is built all the same.
    if (number > 1 && key <= previous) {
      post_error("seqdb", SEV_WARNING, 0, 0,
                 "Non-unique or not-sorted string IDs found %d line: '%s' %d line: '%s'", number,
                 std::string(key).c_str(), number - 1, std::string(previous).c_str());
    }
    previous = key;
  }
}

}  // namespace

// Goes through the data once to pick the first line of each page, then writes the header, the
// offsets of pages, the offsets of samples and the samples themselves. The samples are views into
// the mapped data, which therefore has to stay open until they are written.
int32_t ISAMMakeStringIndex(ISAMObject* object, uint32_t page_size, uint32_t option) {
  const MFILE data = QelOpenMFILE(object->data_file);
  // Offsets are stored in 32 bits.
  if (!data || data.bytes.size() > UINT32_MAX) return kIsamNoFile;
  const std::string_view text = as_text(data.bytes);
  if (!object->data_sorted && object->check_non_unique) check_order(text);

  std::vector<std::string_view> samples;
  uint32_t num_lines = 0;
  size_t longest = 0;
  for (std::string_view rest = text; !rest.empty(); ++num_lines) {
    const std::string_view line = take_record(rest);
    longest = std::max(longest, line.size());
    if (num_lines % page_size == 0) samples.push_back(line);
  }

  OutputFile out;
  if (!out.create(object->index_file)) return kIsamNoFile;
  write_index_header(out, object->kind,
                     {.data_length = uint32_t(text.size()),
                      .num_terms = num_lines,
                      .num_samples = uint32_t(samples.size()),
                      .page_size = page_size,
                      .line_size = uint32_t((longest / kLineStep + 1) * kLineStep),
                      .option = option});
  if (page_size != 1) {
    for (const std::string_view sample : samples) {
      // The view's distance from the start of the text is the place of its page in the data file.
      out.write_number(uint32_t(sample.data() - text.data()));
    }
    out.write_number(uint32_t(text.size()));
  }
  // The samples start behind this table, which has one entry more than there are samples. If they
  // start at p and have 5 and 7 bytes, the entries are p, p + 6 and p + 14, with a zero byte
  // counted for each.
  int64_t place = out.position() + 4 * (int64_t(samples.size()) + 1);
  for (const std::string_view sample : samples) {
    out.write_number(uint32_t(place));
    place += int64_t(sample.size()) + 1;
  }
  out.write_number(uint32_t(place));
  for (const std::string_view sample : samples) {
    out.write(sample);
    out.write("\0", 1);
  }
  return out.close() ? kIsamFound : kIsamNoFile;
}

// Finds the first page whose sample isn't below the term. An equal sample is the answer at once;
// otherwise the page before is read line by line, and for the looser matches the sample itself
// comes last. In this order the first match is also the lowest one.
int32_t SISAMSearch(ISAMObject* object, const char* term, std::string* data, ISAMMatch match,
                    std::string* key, int32_t* record) {
  if (record) *record = -1;
  if (!term) return kIsamBadArgument;
  int32_t status;
  const ISAMFiles* files = open_strings(object, &status);
  if (!files) return status;
  const auto found = [&](const Record& at, int32_t number) {
    if (data) *data = at.data;
    if (key) *key = at.key;
    if (record) *record = number;
    return kIsamFound;
  };
  const auto matches = [&](const Record& at) {
    // Keys come in ascending order, so the first that isn't below the term is the nearest.
    if (match == kMatchNearest) return compare(term, at.key) <= 0;
    return compare(term, at.key) == 0 || (match == kMatchPrefix && begins_with(at.key, term));
  };
  const Pages pages(*files);
  const int32_t page = pages.find(term);
  const auto is_exact = [&] { return compare(term, pages.sample(page).key) == 0; };
  if (page < files->num_samples && is_exact()) {
    // Records count from 0: with pages of 64, the sample of page 3 is record 192.
    return found(pages.sample(page), page * files->page_size);
  }
  // Only the page before can have the term, or the first key behind it.
  if (page > 0) {
    int32_t number = (page - 1) * files->page_size;
    for (std::string_view lines = pages.lines(page - 1, page - 1); !lines.empty(); ++number) {
      const Record at(take_record(lines));
      if (matches(at)) return found(at, number);
    }
  }
  // The page before had no match, so the first key behind the term, or one that begins with it,
  // can only be this sample.
  if (match != kMatchWholeKey && page < files->num_samples && matches(pages.sample(page))) {
    return found(pages.sample(page), page * files->page_size);
  }
  return kIsamNotFound;
}

// Uses SISAMSearch to find one record of the key, widens that to all pages that may hold others,
// and filters their lines. The numbers come in the order of the file; the vector is emptied even
// when the search fails.
int32_t SISAMFindAllData(ISAMObject* object, const char* term, std::vector<int32_t>* numbers) {
  numbers->clear();
  int32_t record;
  int32_t status = SISAMSearch(object, term, nullptr, kMatchWholeKey, nullptr, &record);
  if (status != kIsamFound) return status;
  const ISAMFiles* files = open_index(object, &status);
  // Records with the same key may end the page before, and go on behind this one.
  const Pages pages(*files);
  int32_t last = record / files->page_size;
  // If the search gave the start of a page, that is the first page whose sample equals the key.
  // With pages of 64 and the key in records 126 to 129, it gives 128, and pages 1 and 2 are read.
  const int32_t first = record % files->page_size == 0 && last > 0 ? last - 1 : last;
  while (last + 1 < files->num_samples && compare(term, pages.sample(last + 1).key) == 0) ++last;
  const auto add = [&](const Record& at) {
    if (compare(term, at.key) != 0) return;
    // from_chars leaves the number alone when it can't read one, so -1 remains.
    int32_t number = -1;
    std::from_chars(at.data.data(), at.data.data() + at.data.size(), number);
    numbers->push_back(number);
  };
  // Here lines() is empty and the samples take its place.
  if (files->page_size == 1) {
    for (int32_t page = first; page <= last; ++page) add(pages.sample(page));
  }
  for (std::string_view lines = pages.lines(first, last); !lines.empty();) {
    add(Record(take_record(lines)));
  }
  return kIsamFound;
}

}  // namespace quorl
