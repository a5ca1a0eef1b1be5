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

// Does a letter of a sequence fit one of a site? One of them may stand for several bases.
bool check_match(char base, char letter);

}  // namespace quorl
