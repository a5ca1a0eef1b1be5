// Prints a display: block after block, a line for each row with its name, positions and letters.
#pragma once

#include <cstdint>
#include <string>

#include "align/viewer/color_passes.h"
#include "align/viewer/display_list.h"

namespace quorl {

enum DisplayFlag : uint32_t {
  kNumberScale = 0x1,  // above each block
  kTickScale = 0x8,
  kColoredLetters = 0x10,
  kGroupedLetters = 0x20,  // by ten
  kPlainLetters = 0x40,
  kDottedLetters = 0x80,  // "." for those that equal the first row's
  kHtmlDisplay = 0x100,
  kListing = 0x200,         // sizes first, names in the first block only
  kWholeSequences = 0x400,  // as FASTA, in place of a display
  kGappedFasta = 0x800,     // the rows as FASTA, in place of a display
  kNameColumn = 0x1000,     // in text
  kRowNumbers = 0x2000,
  kStrandColumn = 0x4000,
  kPositions = 0x8000,
  kLowerLetters = 0x20000,
  kQueryAndSubject = 0x40000,  // in place of names
  kTableDisplay = 0x100000,    // HTML: a background for each block
  kComparisonLines = 0x200000,
  kPlainNames = 0x400000,  // HTML: no links
  // Without colors: only what is not aligned or faces a gap is in lower case, as in color scheme 1.
  kLowerUnaligned = 0x800000,
};

struct DisplayText {
  uint32_t flags = 0;  // DisplayFlag
  const DisplayMatrix* matrix = nullptr;
  OVR_ColorGlobal* colors = nullptr;  // null: letters have no styles
  // Part of a longer display that is shown page by page, from 1; 0 for none.
  int32_t page = 0, line_width = 0, kx_number = 0;
};

// The letters of the display must be read.
std::string OVR_AffichageParaG(const OvrDisplayList& display, const DisplayText& settings);

}  // namespace quorl
