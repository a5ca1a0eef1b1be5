// Cuts the location text of flat files into words. For location_parser.h.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace quorl {

struct LocationToken {
  enum Kind : uint8_t {
    unknown,
    join,
    complement,
    left_paren,
    right_paren,
    caret,
    range,
    accession,
    greater,
    less,
    comma,
    number,
    order,
    dot,
    group,
    one_of,
    replace,
    sites,
    string,
    one_of_number,  // the start of an interval, as in "one-of(5,8)..100"
    gap,
    unknown_gap,
  };
  Kind kind;
  std::string_view text;  // of an accession, number or string
};

struct LocationTokens {
  std::vector<LocationToken> tokens;
  int32_t errors = 0;  // weighted: what can't be misread for something else counts ten
};

// `versions`: an accession may have one.
LocationTokens Qel_gbparselex(std::string_view text, bool versions);

// The words from the first through this one, as messages show them.
std::string Qel_gbparse_point(const std::vector<LocationToken>& tokens, size_t last);

// To the handler of this thread.
void Qel_gbparse_error(const char* message, const std::string& context);

}  // namespace quorl
