// Records as the older generator prints them.
#pragma once

#include <string>

#include "flatfile/legacy/entry_points.h"
#include "tests/flatfile/printed_pages.h"

namespace quorl {

// Nothing is put between the paragraphs, and an empty list gives an empty string.
inline std::string joined(const Paragraphs& paragraphs) {
  std::string text;
  for (const std::string& one : paragraphs) text += one;
  return text;
}

// The temporary record lasts to the end of the full expression, so it outlives the call that
// prints it.
inline std::string report(const std::string& record, uint8_t format, uint8_t mode = MODE_STRICT) {
  return joined(SeqEntryToStrArray(read_record(record).get(), format, mode));
}

}  // namespace quorl
