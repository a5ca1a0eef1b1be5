// Database volumes for tests, written byte by byte, in a directory of the test's own.
#pragma once

#include <fstream>
#include <string>
#include <utility>
#include <vector>

#include "objects/definition_line.h"
#include "objects/ids/seqid.h"
#include "runtime/asn/stream.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqdb/index/sorted_index.h"
#include "tests/test_directory.h"

namespace quorl {

// The identifiers stay in their text form, with bars. encode() parses them into records, while
// text_header() copies them as they are and leaves out taxid and memberships, so those two reach
// only volumes of version 4.
struct SmallLine {
  std::string ids, title;
  int32_t taxid = 0;
  int32_t memberships = 0;  // the first word
};

// write_volume() adds no closing byte to nucleotides, so their residues have to come complete with
// the last packed byte. For a protein the ambiguities stay empty, as its index gets no table that
// would tell them from the residues.
struct SmallEntry {
  std::vector<SmallLine> lines;
  std::string residues;  // as stored, without the bytes around a protein
  std::string ambiguities;
};

// High byte first, so 258 becomes 00 00 01 02. The braces make a string of exactly four
// characters, zero bytes included.
inline std::string number(uint32_t value) {
  return {char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
}

inline std::string encode(const std::vector<SmallLine>& lines) {
  ListBuilder<QuorlDefLineSetFree, QuorlDefLine> set;
  for (const SmallLine& line : lines) {
    QuorlDefLine* record = set.append(QuorlDefLineNew());
    record->title = Qel_StringSave(line.title.c_str());
    record->seqid = SeqIdParse(line.ids.c_str());
    record->taxid = line.taxid;
    if (line.memberships) {
      record->memberships = new_record<ValNode>();
      record->memberships->data.int_value = line.memberships;
    }
  }
  ByteStore* store = Qel_BSNew(100);
  AsnIoBS* out = AsnIoBSOpen("wb", store);
  QuorlDefLineSetAsnWrite(set.head(), out->stream, nullptr);
  AsnIoBSClose(out);
  // The bytes are copied only after the stream is closed, when nothing can be left in its buffer,
  // and before the store is freed.
  const std::string bytes(store->content.begin(), store->content.end());
  Qel_BSFree(store);
  return bytes;
}

inline std::string text_header(const std::vector<SmallLine>& lines) {
  std::string text;
  for (const SmallLine& line : lines) {
    text += (text.empty() ? "" : "\1") + line.ids + " " + line.title;
  }
  return text;
}

// The total length is not that of the residues but 100 for each sequence.
inline void write_volume(const std::string& base, bool is_protein,
                         const std::vector<SmallEntry>& entries, int version = 4) {
  // The leading zero byte puts the first sequence at offset 1. Proteins of 2 and 3 residues then
  // start at 1 and 4 and the table ends with 8, so a length is the next start less this start less
  // one for the closing zero.
  std::string headers, sequences(1, '\0'), header_table, sequence_table, ambiguity_table;
  for (const SmallEntry& entry : entries) {
    header_table += number(headers.size());
    headers += version == 4 ? encode(entry.lines) : text_header(entry.lines);
    sequence_table += number(sequences.size());
    sequences += entry.residues;
    if (is_protein) sequences += '\0';
    ambiguity_table += number(sequences.size());
    sequences += entry.ambiguities;
  }
  header_table += number(headers.size());
  sequence_table += number(sequences.size());
  ambiguity_table += number(sequences.size());

  const uint32_t total = 100 * entries.size();
  std::string index = number(version) + number(is_protein) + number(5) + "title" + number(11) +
                      "Jan 1, 2026" + number(entries.size());
  // Version 4 has the total in eight bytes, low byte first, unlike the numbers around it: 300
  // becomes 2C 01 and six zeros. Two bytes are filled, which is enough for up to 655 entries.
  index +=
      version == 4 ? std::string{char(total), char(total >> 8), 0, 0, 0, 0, 0, 0} : number(total);
  index += number(100) + header_table + sequence_table + (is_protein ? "" : ambiguity_table);
  const std::string start = base + (is_protein ? ".p" : ".n");
  std::ofstream(start + "in", std::ios::binary) << index;
  std::ofstream(start + "hr", std::ios::binary) << headers;
  std::ofstream(start + "sq", std::ios::binary) << sequences;
}

// A protein "MKV..." in the stored alphabet.
inline std::string protein(const std::string& letters) {
  // The place of a letter is its code, so MKV becomes 12, 10, 19. Letters have to be capitals from
  // this list.
  static const std::string alphabet = "-ABCDEFGHIKLMNPQRSTVWXYZU*OJ";
  std::string residues;
  for (const char letter : letters) residues += char(alphabet.find(letter));
  return residues;
}

// A volume of proteins with local identifiers base_0, base_1 ...
inline void write_proteins(const std::string& base, const std::vector<std::string>& letters) {
  std::vector<SmallEntry> entries;
  for (const std::string& sequence : letters) {
    const std::string name = base + "_" + std::to_string(entries.size());
    entries.push_back({{{"lcl|" + name, "the " + name}}, protein(sequence), ""});
  }
  write_volume(base, true, entries);
}

// A sorted index of numbers and their places in the volume, such as base.pnd with base.pni.
inline void write_numbers(const std::string& data, const std::string& index,
                          const std::vector<std::pair<int, int>>& pairs) {
  std::string bytes;
  // Nothing sorts the pairs here; they go to the file in the caller's order, eight bytes each.
  for (const auto& [key, place] : pairs) bytes += number(key) + number(place);
  // The temporary stream closes at the end of the statement, so the index below is made from a
  // complete file.
  std::ofstream(data, std::ios::binary) << bytes;
  ISAMObject* object = ISAMObjectNew(kNumericIsam, data.c_str(), index.c_str());
  EXPECT_EQ(ISAMMakeIndex(object, 0, false), kIsamFound);
  ISAMObjectFree(object);
}

}  // namespace quorl
