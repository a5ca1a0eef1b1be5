/*
 * Reads a text file line by line into a list of enzymes, taking the first two fields of a line.
 */
#include "search_api/maps/enzymes.h"

#include <fstream>
#include <sstream>

#include "runtime/errors/error_post.h"

namespace quorl {

std::vector<Enzyme> make_enzyme_list(const char* path) {
  std::ifstream file(path ? path : "");
  if (!file) {
    post_error("Maps", SEV_INFO, 0, 0, "fail to open Enzyme file %s", path ? path : "");
    return {};
  }
  std::vector<Enzyme> enzymes;
  for (std::string line; std::getline(file, line);) {
    Enzyme enzyme;
    std::istringstream fields(line);
    // A line with fewer than two fields, such as a blank one, is skipped; what follows the site is
    // ignored.
    if (fields >> enzyme.name >> enzyme.site) enzymes.push_back(std::move(enzyme));
  }
  return enzymes;
}

}  // namespace quorl
