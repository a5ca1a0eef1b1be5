// Restriction enzymes, for maps that show where they cut.
#pragma once

#include <string>
#include <vector>

namespace quorl {

struct Enzyme {
  std::string name, site;
  bool selected = true;  // to be shown
};

// A line for each enzyme: name, site and a number, with tabs between. Empty, after a message, when
// the file can't be opened.
std::vector<Enzyme> make_enzyme_list(const char* path);

}  // namespace quorl
