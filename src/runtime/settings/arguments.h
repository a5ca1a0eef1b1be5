// The command line of a program as a table of options, each a dash, a letter and a value.
//
//   constexpr Arg kOptions[] = {
//       {"Query file", "stdin", nullptr, nullptr, true, 'i', kArgFileIn},
//       {"E-value", "10.0", "0", nullptr, true, 'e', kArgReal},
//   };
//   ArgTable<kOptions> options;
//   if (!Qel_GetArgs("demo 1.0.0", options.size(), options.data())) return 1;
//   search(options['i'].strvalue, options['e'].floatvalue);
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <iterator>

namespace quorl {

enum ArgType : int8_t {
  kArgBoolean = 1,  // T or F; the letter alone means T, or counts when the range is 0 to 2 or more
  kArgInteger,
  kArgReal,
  kArgString,
  kArgFileIn,
  kArgFileOut,
  kArgDataIn,
  kArgDataOut,
};

struct Arg {
  const char* prompt;        // what the option is, for the usage text and messages
  const char* defaultvalue;  // as it would stand on the command line, or null
  const char* from;          // smallest value as text, or null; of a data type: its name
  const char* to;            // largest value as text, or null
  bool optional;             // may be left out even without a default
  char tag;                  // the letter
  int8_t type;               // ArgType

  double floatvalue = 0;  // the values, filled in by type
  int32_t intvalue = 0;
  char* strvalue = nullptr;  // owned by the table until Qel_FreeArgs
};

// The options of a program, each found by its letter when the program is compiled.
template <const auto& kRows>
class ArgTable : public std::array<Arg, std::size(kRows)> {
 public:
  class Letter {
   public:
    consteval Letter(char letter)
        : row_(std::ranges::find(kRows, letter, &Arg::tag) - std::begin(kRows)) {
      if (std::ranges::count(kRows, letter, &Arg::tag) != 1) throw "not the letter of one option";
    }

   private:
    friend ArgTable;
    std::ptrdiff_t row_;
  };

  constexpr ArgTable() : std::array<Arg, std::size(kRows)>(std::to_array(kRows)) {}
  Arg& operator[](Letter letter) { return this->data()[letter.row_]; }
};

// Fills the table from the defaults and the command line. False after an error, which has been
// posted, and after the usage text: the program then returns 1.
bool Qel_GetArgs(const char* banner, int16_t count, Arg* table);
bool Qel_GetArgsSilent(const char* banner, int16_t count, Arg* table);
// False when the table holds an unknown type.
bool Qel_FreeArgs(int16_t count, Arg* table);

}  // namespace quorl
