// Sequences from a library of ASN.1 files: each has an index of its identifiers, and "master.idx"
// joins the indexes of a directory.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "seqaccess/fetch/line_index.h"

namespace quorl {

// Writes the index of a data file into a directory, or beside the file for an empty one. An index
// that is there stays, with a message. False when nothing was written.
bool CreateAsnIndex(const std::string& data_path, const std::string& index_directory, bool binary);
bool CreateBinaryAsnIndex(const std::string& data_path, const std::string& index_directory);
bool CreateTextAsnIndex(const std::string& data_path, const std::string& index_directory);
// Joins the indexes of a directory; the same holds. Without one they are beside the data.
bool CreateMasterAsnIndex(const std::string& data_directory, const std::string& index_directory);

struct MasterAsnIndex {
  std::string data_directory;
  std::vector<std::string> files;  // names of the index files
  std::vector<IndexedId> ids;      // their files are counted from 1
  bool binary;
};
std::shared_ptr<const MasterAsnIndex> ReadMasterAsnIndex(const std::string& index_directory,
                                                         bool binary);  // null without one
bool SearchMasterAsnIndex(const MasterAsnIndex& index, std::string_view id, int64_t* offset,
                          int32_t* file);

bool AsnIndexedLibFetchEnable(const char* index_directory, bool binary);
void AsnIndexedLibFetchDisable();

}  // namespace quorl
