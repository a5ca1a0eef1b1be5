// How the lines of both families of layouts begin, and how a record's texts get into them.
#pragma once

#include <string_view>

#include "flatfile/legacy/html_links.h"
#include "flatfile/legacy/job.h"
#include "runtime/text/paragraph_printer.h"

namespace quorl {

inline constexpr int16_t kTextColumn = 13, kTextIndent = 12;

// Begins a paragraph: with the label and text from column 13 on, or in the EMBL layouts with two
// letters before each line. The label may be empty.
inline void begin_lines(const Awp& run, const char* label, const char* code,
                        int16_t label_indent = 0) {
  if (is_embl_layout(run)) {
    ff_StartPrint(5, 5, 78, code);
    return;
  }
  ff_StartPrint(label_indent, kTextIndent, 79, nullptr);
  ff_AddString(label);
  TabToColumn(kTextColumn);
}

// Text that comes from the record.
inline void print_text(std::string_view text) { ff_AddOutsideText(text, is_markup()); }

}  // namespace quorl
