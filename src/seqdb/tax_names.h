// The names of organisms by taxonomy id, from the files taxdb.bti and taxdb.btd.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "seqdb/mapped_file.h"
#include "seqdb/volume_format.h"

namespace quorl {

struct RDBTaxInfo {
  MFILE index_file, data_file;
  int32_t count = 0;
  NumberTable table;  // pairs of taxonomy id, ascending, and offset in the data file
};

struct RDBTaxNames {
  int32_t tax_id = 0;
  std::string sci_name, common_name, quorl_name;
  std::string kingdom;  // a letter
};

// Null after a message when the files aren't there or are damaged.
std::shared_ptr<const RDBTaxInfo> RDBTaxInfoInit();
std::optional<RDBTaxNames> RDBGetTaxNames(const RDBTaxInfo* info, int32_t tax_id);

}  // namespace quorl
