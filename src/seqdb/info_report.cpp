/*
 * Prints the sizes and joined titles of a chain of volumes. The databases are opened and their
 * totals taken before anything is written, so a failure leaves the output as it was. Plain reports
 * hand all titles as one text to the paragraph printer; answers to web requests write their HTML
 * straight to the file and send just the sizes through the printer. The `ff_` calls name no file,
 * so a FileParagraph has to be set up before them.
 */
#include "seqdb/info_report.h"

#include <cstdlib>

#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/number_text.h"
#include "runtime/text/paragraph_printer.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr int16_t kSizesColumn = 12;

void print_sizes(int32_t count, int64_t length) {
  NewContLine();
  TabToColumn(kSizesColumn);
  ff_AddString(Qel_Ltostr(count, kCommasWhenLarge));
  ff_AddString(" sequences; ");
  ff_AddString(Qel_Int8tostr(length, kCommasWhenLarge));
  ff_AddString(" total letters");
  NewContLine();
}

// Looks through the whole rest of the chain, as untitled volumes may stand between two titled
// ones.
bool has_later_title(const ReadDBFILE& volume) {
  for (const ReadDBFILE& later : each(volume.next)) {
    if (!later.title.empty()) return true;
  }
  return false;
}

// Titles "A", "" and "B" give "A; B ": the last one is followed by a blank, not a semicolon.
std::string all_titles(const ReadDBFILE* reader) {
  std::string text;
  for (const ReadDBFILE& volume : each(reader)) {
    if (!volume.title.empty()) text += volume.title + (has_later_title(volume) ? "; " : " ");
  }
  return text;
}

// `atoi` gives 0 for an empty name or one that begins with a letter, so "9606" counts and "nr"
// doesn't.
bool is_genome(const ReadDBFILE& volume) { return std::atoi(volume.alias_name.c_str()) != 0; }

// The titles as HTML, genomes in lines of their own.
std::string titles_by_genome(const ReadDBFILE* reader, const char* request_id,
                             bool link_completed) {
  char page[1024];
  Qel_GetAppParam("zorv", "LINKS", "GENOMES", "", page, sizeof page);
  std::string text;
  for (const ReadDBFILE& volume : each(reader)) {
    if (volume.title.empty()) continue;
    const std::string title = html_text(volume.title);
    // The test needs the raw title; `title` is already escaped for HTML.
    if (link_completed && is_genome(volume) && volume.title.starts_with("Completed")) {
      text += "<a href=\"" + std::string(page) + "?taxid=" + volume.alias_name +
              "&amp;RID=" + html_text(request_id) + "\">" + title + "</a>; \n";
      continue;
    }
    // No line break comes after the very first title or the chain's last volume.
    const bool ends_line = is_genome(volume) && !text.empty() && volume.next;
    text += title + (has_later_title(volume) ? "; " : " ") + (ends_line ? "\n" : "");
  }
  return text;
}

}  // namespace

bool PrintDbInformation(const char* names, bool is_protein, int32_t line_length, std::FILE* file,
                        bool html) {
  return PrintDbInformationWithRID(names, is_protein, line_length, file, html, nullptr, false);
}

bool PrintDbInformationWithRID(const char* names, bool is_protein, int32_t line_length,
                               std::FILE* file, bool html, const char* request_id,
                               bool link_completed) {
  if (!names || !file) return false;
  const OwnedReadDB reader(readdb_new_ex2(names, is_protein, kReadDbHeadersOnly, nullptr, nullptr));
  uint64_t length;
  int32_t count;
  // This also catches names that couldn't be opened, as a null reader has no totals. Both outputs
  // are unset until it succeeds.
  if (!readdb_get_totals_ex(reader.get(), &length, &count, true)) return false;
  if (!html || !request_id) {
    return PrintDbInformationBasic(line_length, all_titles(reader.get()), count, length, file,
                                   html);
  }
  std::fprintf(file, "\n<b>Database:</b> %s",
               titles_by_genome(reader.get(), request_id, link_completed).c_str());
  const FileParagraph paragraph(file, line_length);
  print_sizes(count, int64_t(length));
  return true;
}

bool PrintDbInformationBasic(int32_t line_length, const std::string& text, int32_t count,
                             int64_t length, std::FILE* file, bool html) {
  const FileParagraph paragraph(file, line_length);
  ff_AddString(html ? "<b>Database:</b> " : "Database: ");
  ff_AddOutsideText(text, html);
  print_sizes(count, length);
  return true;
}

}  // namespace quorl
