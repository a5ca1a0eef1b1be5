/*
 * Reads a list of enzymes and tests letters of a sequence against those of a site. Lines without
 * both a name and a site are skipped, and what follows the site is ignored.
 */
#include "record_utils/maps/enzymes.h"

#include <bit>
#include <fstream>
#include <sstream>
#include <string_view>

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
    if (fields >> enzyme.name >> enzyme.site) enzymes.push_back(std::move(enzyme));
  }
  return enzymes;
}

bool check_match(char base, char letter) {
  constexpr std::string_view kBases = "-ACMGRSVTWYHKDBN";  // a bit for each of A, C, G and T
  const size_t a = kBases.find(base), b = kBases.find(letter);
  if (base == letter || a == kBases.npos || b == kBases.npos) return base == letter;
  // A shared bit is not enough; one letter must be a single base. A fits R (1 and 5), but M and R
  // (3 and 5) don't fit, although both allow A.
  return (std::has_single_bit(a) || std::has_single_bit(b)) && (a & b) != 0;
}

}  // namespace quorl
