// The databases that cross-references of flat files may name.
#pragma once

#include <string_view>

namespace quorl {

struct DatabaseName {
  bool is_valid = false;
  bool only_reference = false;  // in records of the reference collection
  bool for_sources = false;
  bool bad_capitals = false;
  std::string_view spelling;  // as it should be
};
DatabaseName DbxrefIsValid(std::string_view name);

}  // namespace quorl
