// Sorts text files of any size: pieces of them in memory, then the sorted pieces are merged.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "seqdb/index/output_file.h"
#include "seqdb/index/sort_keys.h"

namespace quorl {

struct SORTObject {
  size_t buffer_size = 512 * 1024;  // text that is sorted at a time
  bool unique = false;              // write only the last of several equal lines
  bool reverse = false;
  std::vector<SORTKey> keys = {};  // none: whole lines, by their bytes
  char separator = 0;              // of the fields for the keys; 0 for runs of blanks
};

// What went wrong; below 0, as in the indexes.
enum SORTStatus : int32_t {
  kSortDone = 0,
  kSortNoFile = -3,      // a file can't be opened
  kSortNotWritten = -7,  // a disk is full, or can't be written
  kSortNoTempFile = -99,
};

// Sorts all lines of the files into one. Larger inputs need temporary files, in TMPDIR. `lines`
// receives the number of lines read.
int32_t SORTFiles(std::span<const std::string> names, OutputFile& output, const SORTObject& object,
                  int64_t* lines);

// The number of files that are not sorted, which are logged; -1 when one can't be opened.
int32_t SORTCheckOrderS(std::span<const std::string> names, const SORTObject& object);

}  // namespace quorl
