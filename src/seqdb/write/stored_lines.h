// The definition lines of one entry as a database stores them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "objects/definition_line.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

struct SDMTaxidDeflineTable;  // seqdb/write/taxid_table.h

// The lines that the identifiers and the title of a record make, for who wants to change them
// before the record is added with them. `taxids` may be null. The caller frees them.
QuorlDefLine* SDMGetDefAsnFromBioseq(const Bioseq* sequence, const SDMTaxidDeflineTable* taxids);

class StoredLines {
 public:
  explicit StoredLines(bool parse_ids);
  ~StoredLines() { clear(); }

  // The lines of the next entry, one for each part of its title, until the next call. The first
  // part has the given identifiers, others begin with theirs. When identifiers are not parsed, the
  // OID in the volume stands for them. Null after a message when there is nothing to tell.
  QuorlDefLine* FDLCreateAsnDF(const SeqId* ids, const char* title, int32_t oid);
  // The same from lines that are already made. They may have several parts each.
  QuorlDefLine* FDLCreateAsnDF(const QuorlDefLine* given, int32_t oid);

 private:
  void clear();
  void begin(int32_t oid);
  bool add_parts(const SeqId* ids, char* title, int32_t taxid);
  QuorlDefLine* chain();
  static void take_ids(QuorlDefLine& line);

  const bool parse_ids_;
  std::vector<QuorlDefLine> lines_;  // own their identifiers and numbers, unless they are ordinal
  std::string title_;                // of all lines, each part ends with a zero
  Owned<SeqId, SeqIdFree> ordinal_id_;
};

}  // namespace quorl
