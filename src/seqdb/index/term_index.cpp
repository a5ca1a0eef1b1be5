/*
 * Stores for each term the records that have it and, as bits, the fields in which it occurs there.
 * ISAMCreateDatabase gathers neighbouring input lines of one term; TermWriter codes them into a
 * file of lists, describes the lists in an info file and writes a line with the description's
 * place to the term file. That file then gets an ordinary index of texts. ISAMSearchTerm goes the
 * same way back, so both sides must agree on the order of the words and on the coding. The input
 * has to be grouped by term.
 */
#include "seqdb/index/term_index.h"

#include <algorithm>
#include <bit>
#include <cstdio>
#include <memory>
#include <string_view>

#include "runtime/errors/error_log.h"
#include "seqdb/index/output_file.h"
#include "seqdb/mapped_file.h"

namespace quorl {

namespace {

// Set in a byte of the field list when the same record has another field.
constexpr uint8_t kMoreFields = 0x80;

struct Place {
  int32_t record;
  uint32_t fields;
};

// With base "x", number 2 and extension "y" this gives "x2.y".
std::string numbered(const TermFiles& files, int32_t number, const std::string& extension) {
  return files.base + std::to_string(number) + "." + extension;
}

class BitWriter {
 public:
  // Fills bytes from the most significant bit down: 1, 0, 1 gives 0xA0. The unused bits of the
  // last byte stay zero.
  void put(bool bit) {
    if (free_ == 0) {
      bytes.push_back(0);
      free_ = 8;
    }
    bytes.back() |= uint8_t(bit << --free_);
  }
  std::vector<uint8_t> bytes;

 private:
  int free_ = 0;
};

class BitReader {
 public:
  explicit BitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}
  bool get() {
    // Behind the end it gives zeros, so a run of ones always ends, even in a damaged list.
    const bool bit = at_ / 8 < bytes_.size() && (bytes_[at_ / 8] >> (7 - at_ % 8) & 1);
    ++at_;
    return bit;
  }

 private:
  std::span<const uint8_t> bytes_;
  size_t at_ = 0;
};

// Distances less one: the high part as so many ones and a zero, then the low bits. Both ends know
// how many low bits suit a list.
int low_bits(int64_t count, int64_t last_record) {
  // The distances less one add up to last_record + 1 - count, and this is their average. For 4
  // records up to 99 it is 96 / 4 = 24, which has 5 bits and gives 4 low bits. The count must not
  // be 0.
  const int64_t average = (last_record - count + 1) / count;
  return std::bit_width(uint64_t(std::max<int64_t>(average, 1))) - 1;
}

// Empty after a message when the records are not in order.
std::vector<uint8_t> ISAMCreateCA(std::span<const Place> places, int bits) {
  BitWriter out;
  // Starting from -1 lets record 0 have distance 0.
  int64_t previous = -1;
  for (const Place& place : places) {
    // Records 3 and 10 with 2 low bits have distances 3 and 6. The first becomes 0 11, the second
    // 1 0 10, together the byte 0x74. A repeated or negative record gives a distance below 0 and
    // is refused.
    const int64_t distance = place.record - previous - 1;
    if (distance < 0) {
      Qel_ErrLogPrintf(
          "Bad record number in writing to coded array!Number: %d  Previous Number: %d",
          place.record, int32_t(previous));
      return {};
    }
    for (int64_t i = distance >> bits; i > 0; --i) out.put(true);
    out.put(false);
    for (int i = bits - 1; i >= 0; --i) out.put(distance >> i & 1);
    previous = place.record;
  }
  return std::move(out.bytes);
}

void ISAMDecompressCA(std::span<const uint8_t> bytes, int bits, std::span<Place> places) {
  BitReader in(bytes);
  int64_t previous = -1;
  for (Place& place : places) {
    int64_t distance = 0;
    while (in.get()) ++distance;
    for (int i = 0; i < bits; ++i) distance = distance << 1 | in.get();
    previous += distance + 1;
    place.record = int32_t(previous);
  }
}

// The numbers of the field bits that are set, one a byte.
std::vector<uint8_t> ISAMCreateFA(std::span<const Place> places) {
  std::vector<uint8_t> out;
  for (const Place& place : places) {
    // Each round clears the lowest bit that is set. Fields 1 and 3 (value 10) become 0x81 and
    // 0x03.
    for (uint32_t left = place.fields; left; left &= left - 1) {
      out.push_back(uint8_t(std::countr_zero(left) | kMoreFields));
    }
    // Relies on at least one field for each record; parse_line refuses lines with none.
    out.back() &= uint8_t(~kMoreFields);
  }
  return out;
}

void ISAMDecompressFA(std::span<const uint8_t> bytes, std::span<Place> places) {
  auto place = places.begin();
  for (const uint8_t byte : bytes) {
    if (place == places.end()) return;
    // Adds bits to what is there, so the fields must be zero at the start.
    place->fields |= 1u << (byte & 31);
    if (!(byte & kMoreFields)) ++place;
  }
}

// Writes the files of lists and the terms that point into them.
class TermWriter {
 public:
  explicit TermWriter(const TermFiles& files) : files_(files) {}

  bool open() { return terms_.create(files_.base + "." + files_.term_ext) && open_lists(); }
  int32_t add(std::string_view term, std::vector<Place>& places);
  bool close() { return terms_.close() && info_.close() && arrays_.close(); }

 private:
  bool open_lists() {
    return info_.create(numbered(files_, number_, files_.info_ext)) &&
           arrays_.create(numbered(files_, number_, files_.ca_ext));
  }

  const TermFiles& files_;
  OutputFile terms_, info_, arrays_;
  int32_t number_ = 1;
};

// Sorts the list, as the coding needs ascending records, then writes the term's line, its info
// entry and its lists. The entry has five words and then, for each bit set in all_fields from the
// lowest up, the number of records with that field.
int32_t TermWriter::add(std::string_view term, std::vector<Place>& places) {
  std::sort(places.begin(), places.end(),
            [](const Place& a, const Place& b) { return a.record < b.record; });
  const int bits = low_bits(int64_t(places.size()), places.back().record);
  const std::vector<uint8_t> array = ISAMCreateCA(places, bits);
  if (array.empty()) {
    Qel_ErrLogPrintf("Cannot create coded array. Formating failed.\n");
    return kIsamBadTerms;
  }
  uint32_t counts[32] = {}, all_fields = 0;
  for (const Place& place : places) {
    all_fields |= place.fields;
    for (int i = 0; i < 32; ++i) counts[i] += place.fields >> i & 1;
  }
  terms_.write(term);
  // Has to come before the entry is written, while position() is still where the entry will start.
  terms_.write(kIsamDataMark + std::to_string(info_.position()) + " " + std::to_string(number_) +
               "\n");
  // Likewise, the arrays' position is taken before the list is written.
  for (const uint32_t word : {uint32_t(places.size()), uint32_t(arrays_.position()),
                              uint32_t(array.size()), uint32_t(bits), all_fields}) {
    info_.write_number(word);
  }
  for (const uint32_t count : counts) {
    if (count) info_.write_number(count);
  }
  arrays_.write(array.data(), array.size());
  const std::vector<uint8_t> fields = ISAMCreateFA(places);
  // The field bytes directly follow the coded records. Their number isn't stored, being the sum of
  // the counts above.
  arrays_.write(fields.data(), fields.size());
  // Tested after the entry is complete, so a term's entry and lists always lie in files of the
  // same number. Past the limit, the next term starts a new pair.
  if (info_.position() <= files_.max_file_size) return kIsamFound;
  ++number_;
  return info_.close() && arrays_.close() && open_lists() ? kIsamFound : kIsamNoFile;
}

// A line of input: the term, the mark, and its record and fields as numbers.
int32_t parse_line(const std::string& line, std::string_view* term, Place* place) {
  const size_t mark = line.find(kIsamDataMark);
  if (mark == line.npos) {
    Qel_ErrLogPrintf("No ISAM delimiter char present in input. \nLine: \"%s\" \n", line.c_str());
    return kIsamFailed;
  }
  long record;
  unsigned long fields;
  const char* data = line.c_str() + mark + 1;
  if (std::sscanf(data, "%ld %lu", &record, &fields) != 2 || fields == 0) {
    Qel_ErrLogPrintf("Invalidly formatted database. Database creation failed.\nValue = \"%s\"\n",
                     data);
    // The term given back below is a view into the line and lasts only as long as it.
    return kIsamBadTerms;
  }
  *term = std::string_view(line).substr(0, mark);
  *place = {int32_t(record), uint32_t(fields)};
  return kIsamFound;
}

}  // namespace

int32_t ISAMCreateDatabase(std::span<const std::string> input_files, const TermFiles& files) {
  TermWriter writer(files);
  if (!writer.open()) return kIsamNoFile;
  std::string term;
  std::vector<Place> places;
  for (const std::string& name : input_files) {
    const MFILE file = QelOpenMFILE(name);
    if (!file) return kIsamNoFile;
    for (std::string_view rest = as_text(file.bytes); !rest.empty();) {
      const std::string line(take_line(rest));
      std::string_view next_term;
      Place place;
      if (const int32_t status = parse_line(line, &next_term, &place)) return status;
      // A new term ends the list of the one before. A term that came back later would get a second
      // line of its own.
      if (next_term != term && !places.empty()) {
        if (const int32_t status = writer.add(term, places)) return status;
        places.clear();
      }
      term = next_term;
      // Lines for the same record merge when they follow each other: fields 1 and 4 become 5.
      // Repeats that lie apart make the coding fail.
      if (!places.empty() && places.back().record == place.record) {
        places.back().fields |= place.fields;
      } else {
        places.push_back(place);
      }
    }
  }
  // No other term follows the last one to have it written.
  if (!places.empty()) {
    if (const int32_t status = writer.add(term, places)) return status;
  }
  // The term file must be complete before ISAMMakeIndex reads it.
  if (!writer.close()) return kIsamNoFile;
  const std::unique_ptr<ISAMObject> index(
      ISAMObjectNew(kTermIsam, (files.base + "." + files.term_ext).c_str(),
                    (files.base + "." + files.index_ext).c_str()));
  return ISAMMakeIndex(index.get(), 0, 0);
}

int32_t ISAMSearchTerm(ISAMObject* terms, const TermFiles& files, const char* term,
                       uint32_t field_mask, std::vector<int32_t>* records) {
  records->clear();
  std::string data;
  // This passes on kIsamNotFound as well as failures.
  if (const int32_t status = SISAMSearch(terms, term, &data)) return status;
  long position;
  int number;
  if (std::sscanf(data.c_str(), "%ld %d", &position, &number) != 2 || position < 0) {
    Qel_ErrLogPrintf("Error in database formating (%s)\n", data.c_str());
    return kIsamFound;
  }
  const MFILE info = QelOpenMFILE(numbered(files, number, files.info_ext));
  const MFILE arrays = QelOpenMFILE(numbered(files, number, files.ca_ext));
  if (!info || !arrays) return kIsamNoFile;
  constexpr size_t kWords = 5;
  // The entry's length depends on its own fifth word, so everything to the end of the file is
  // taken, and word() gives 0 behind that.
  const auto entry = info.part(size_t(position), info.bytes.size());
  if (entry.size() < 4 * kWords) return kIsamNoTermInfo;
  const auto word = [&entry](size_t i) {
    return 4 * i < entry.size() ? load_big_endian<uint32_t>(entry.data() + 4 * i) : 0;
  };
  const uint32_t count = word(0), bits = word(3), all_fields = word(4);
  const size_t begin = word(1), end = begin + word(2);
  // No record of the term has a wanted field, so the lists needn't be decoded. A mask of 0 asks
  // for any field.
  if (field_mask && !(all_fields & field_mask)) return kIsamNotFound;
  size_t num_fields = 0;
  // One count for each bit that is set: with all_fields 5 these are words 5 and 6.
  for (int i = 0; i < std::popcount(all_fields); ++i) num_fields += word(kWords + i);

  const auto array = arrays.part(begin, end);
  // Each coded record takes at least one bit. A higher count can't be right and is refused before
  // memory is taken for it.
  if (count > 8 * array.size() || bits > 31) return kIsamNoTermInfo;
  std::vector<Place> places(count);
  ISAMDecompressCA(array, int(bits), places);
  ISAMDecompressFA(arrays.part(end, end + num_fields), places);
  for (const Place& place : places) {
    if (!field_mask || (place.fields & field_mask)) records->push_back(place.record);
  }
  return kIsamFound;
}

}  // namespace quorl
