// Stored sequences as FASTA text. It is the text that the writer of seqaccess/fasta makes of the
// same sequence's record, but the residues go from the mapped file to the output at the speed of
// the disk.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "seqdb/reader.h"

namespace quorl {

class StoredFasta {
 public:
  // `line_length`: residues, 0 for one unbroken line. `keep_separators`: as for a record's title.
  StoredFasta(std::FILE* out, int32_t line_length, bool keep_separators)
      : out_(out), line_length_(line_length), keep_separators_(keep_separators) {}

  // False when the sequence can't be read or written.
  bool print(const ReadDBFILE* reader, int32_t oid);

 private:
  bool append_first_line(const ReadDBFILE* volume, int32_t oid, int32_t length);

  std::FILE* const out_;
  const int32_t line_length_;
  const bool keep_separators_;
  std::string letters_, text_;
};

}  // namespace quorl
