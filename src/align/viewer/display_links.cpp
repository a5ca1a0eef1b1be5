/*
 * Builds the strings that surround and color a display's letters: scales, colored runs, linked
 * names and page arrows. The public functions return their text and keep no state between calls.
 * Service addresses come from the settings, and without one a name or page label is returned as
 * plain text instead of a link. Cell colors are reduced to what can be shown before letters are
 * joined into runs, so a run follows the visible color and not the one that was asked for.
 */
#include "align/viewer/display_links.h"

#include <algorithm>

#include "align/viewer/display_text.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/kx_cache.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/paragraph_printer.h"
#include "seqaccess/titles/title.h"

namespace quorl {

namespace {

constexpr OVR_ColorCell kBlack = {};

// What is not in the printer's palette, such as the darker green, prints black.
OVR_ColorCell GetClrFromClrGlobal(const OVR_ColorCell& cell) {
  constexpr size_t kDarkGreen = 8;
  const auto color = std::ranges::find_if(
      OVR_PaletteRGB, [&](const OVR_ColorCell& known) { return known.has_color_of(cell); });
  // The entry at kDarkGreen is found in the table but still counts as unknown, which turns it
  // black.
  const bool is_known = color != OVR_PaletteRGB.end() && color != &OVR_PaletteRGB[kDarkGreen];
  OVR_ColorCell shown = is_known ? cell : kBlack;
  // Other style bits are dropped here, so cells that differ only in those can share a run.
  shown.style = cell.style & (kItalicCell | kBoldCell | kUnderlinedCell);
  return shown;
}

OVR_ColorCell GetClrFromLetter(char letter, bool is_protein) {
  if (is_protein) return kBlack;
  switch (letter) {
    case '-':
      return {0xff, 0x99, 0x99};
    case 'A':
    case 'a':
      return {0x00, 0xff, 0x00};
    case 'C':
    case 'c':
      return {0x00, 0x00, 0xff};
    case 'N':
    case 'n':
      return {0xff, 0x00, 0x99};
    case 'T':
    case 't':
      return {0xff, 0x00, 0x00};
    default:
      return kBlack;
  }
}

// The style tags close in the reverse of the order in which they open, so that they nest properly.
void add_run(const OVR_ColorCell& cell, std::string_view letters, std::string* text) {
  if (cell.style & kBoldCell) *text += "<B>";
  if (cell.style & kItalicCell) *text += "<I>";
  if (cell.style & kUnderlinedCell) *text += "<U>";
  *text += "<FONT COLOR=#";
  // Two digits for each share, the high half first: 0x0f gives "0" from share >> 4 and "f" from
  // share & 15, which keeps the color at six digits.
  for (const uint8_t share : {cell.red, cell.green, cell.blue}) {
    constexpr char kDigits[] = "0123456789abcdef";
    *text += {kDigits[share >> 4], kDigits[share & 15]};
  }
  *text += '>';
  *text += letters;
  *text += "</FONT>";
  if (cell.style & kUnderlinedCell) *text += "</U>";
  if (cell.style & kItalicCell) *text += "</I>";
  if (cell.style & kBoldCell) *text += "</B>";
}

// For a text between apostrophes in a script that is an attribute.
std::string script_text(std::string text) {
  // An apostrophe would end the script's string and a quotation mark the attribute around it, so
  // both become blanks.
  std::ranges::replace(text, '\'', ' ');
  std::ranges::replace(text, '"', ' ');
  std::string escaped;
  for (const char letter : text) {
    // Doubled so that the script doesn't read it as the start of an escape. This precedes
    // html_text because a browser resolves the markup first and runs the script on the result.
    if (letter == '\\') escaped += '\\';
    escaped += letter;
  }
  return html_text(escaped);
}

std::string definition_of(const SeqId* id) {
  constexpr size_t kMost = 99;
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  std::string definition = sequence ? definition_line(sequence.get(), {}) : "";
  // Cut before html_text is applied by the caller, so the cut can't split an entity.
  if (definition.size() > kMost) definition.resize(kMost);
  return definition.empty() ? "unknown name" : definition;
}

}  // namespace

std::string service_address(const char* key, const char* path) {
  char address[1024];
  Qel_GetAppParam("zorv", "LINKS", key, "", address, sizeof address);
  return *address ? std::string(address) + path : "";
}

// `cells` is either empty or has at least one cell per letter, since it is indexed by the letter's
// position.
std::string OVR_Print_Sequence(const std::string& letters, const std::vector<OVR_ColorCell>& cells,
                               bool is_protein) {
  const auto cell_of = [&](size_t i) {
    return cells.empty() ? GetClrFromLetter(letters[i], is_protein) : GetClrFromClrGlobal(cells[i]);
  };
  std::string text;
  for (size_t start = 0; start < letters.size();) {
    const OVR_ColorCell cell = cell_of(start);
    size_t end = start + 1;
    for (; end < letters.size(); ++end) {
      // The same cell as the letter before must look the same too, which saves the search in the
      // palette.
      if (!cells.empty() && cells[end] == cells[end - 1]) continue;
      const OVR_ColorCell next = cell_of(end);
      // Compares what is shown: two different colors that both turn black stay in one run.
      if (!next.has_color_of(cell) || next.style != cell.style) break;
    }
    add_run(cell, std::string_view(letters).substr(start, end - start), &text);
    start = end;
  }
  return text;
}

// Columns come in from 0 but are labelled from 1, so `from` 0 and `to` 69 give the labels 10 to
// 70. Ticks are '|' at the tens and '.' at the fives between them. With neither the HTML nor the
// name column flag the scale itself is left out, and a number scale returns just its line break.
std::string OVR_DisplayTopScale(int32_t from, int32_t to, size_t indent, uint32_t flags,
                                uint32_t kind) {
  const bool numbers = kind == kNumberScale;
  std::string scale;
  for (int32_t column = from + 1; column <= to + 1; ++column) {
    scale += ' ';
    if (column % 10 != 0) {
      if (column % 5 == 0 && !numbers) scale.back() = '.';
      continue;
    }
    if (numbers) {  // ends in its column; what would begin before the first one is left out
      const std::string number = std::to_string(column);
      // If the scale starts at column 10, there is room for one character, and of "10" only the
      // "0" is written.
      const size_t length = std::min(number.size(), scale.size());
      scale.replace(scale.size() - length, length, number, number.size() - length, length);
    } else {
      scale.back() = '|';
    }
    // Follows the blank that grouped letters have after ten columns, so that later labels stay
    // above their letters.
    if (flags & kGroupedLetters) scale += ' ';
  }
  std::string text = numbers ? "\n" : "";
  if (flags & kHtmlDisplay) {
    text += "<font color=#700777>" + std::string(indent, ' ') + scale + "</font>\n";
  } else if (flags & kNameColumn) {
    text += std::string(indent, ' ') + scale + "\n";
  }
  return text;
}

std::string linked_row_name(const SeqId* id, const std::string& name, bool is_protein) {
  std::string address = service_address("RETRIEVAL", "/ostrel/utils/qmap.cgi");
  if (address.empty()) return name;
  std::string key = single_id_text(*id, SEQID_TEXT_ACCESSION);  // the name may be "Query:"
  std::erase(key, '_');
  const int32_t number = GetKXForSeqId(id);
  // A PDB id is looked up by its text, others by their number. Without a number the link leads
  // nowhere but still shows the definition in the status line.
  if (id->choice == SEQID_PDB || number > 0) {
    address += "?uid=" + (id->choice == SEQID_PDB ? key : std::to_string(number)) +
               "&form=6&db=" + (is_protein ? "p" : "n") + "&Dopt=g";
  } else {
    address = "javascript:void(0)";
  }
  return "<a href=\"" + address +
         "\" onMouseOut=\"window.status=''\" \nonMouseOver=\"window.status='" +
         script_text(definition_of(id)) + "';return true\">" + html_text(name) + "</a>";
}

std::string OVR_Nav_Arrows(int32_t kx_number, int32_t length, int32_t page, uint32_t flags,
                           int32_t columns) {
  struct Page {
    int32_t from, to;
    std::string label() const {
      return "[" + std::to_string(from) + ".." + std::to_string(to) + "]";
    }
  };
  const std::string viewer = service_address("VIEWER", "");
  const auto link = [&](const Page& range) {
    if (viewer.empty()) return range.label();
    return "<a href=\"" + viewer + "?kx=" + std::to_string(kx_number) +
           "&from=" + std::to_string(range.from) + "&to=" + std::to_string(range.to) +
           "&disp=" + std::to_string(flags) +
           "\" onMouseOut=\"window.status='';return true\" "
           "onMouseOver=\"window.status='Click to view this region';return true\" >" +
           range.label() + "</a>";
  };
  // The last page ends with the sequence: at a length of 150 and 60 columns, page 3 is 121..150.
  const auto range_of = [&](int32_t number) {
    return Page{columns * (number - 1) + 1, std::min(length, columns * number)};
  };
  // The width to fill, less what the labels and arrows take. For page 2 of 150 letters in 60
  // ungrouped columns it is 88; "[1..60]" and "[121..150]" with two characters of arrows each use
  // 9 + 12, which leaves 67 dots.
  size_t width = size_t(columns) + 28 + (flags & kGroupedLetters ? columns / 10 : 0);
  std::string before = " ", after = " ";
  size_t used = 0;
  if (page > 1) {
    before = "&lt;&lt" + link(range_of(page - 1));
    used += range_of(page - 1).label().size() + 2;
  } else {
    ++used;
  }
  // The division rounds up, so a partly filled last page counts: (150 + 59) / 60 is 3.
  if (page < (length + columns - 1) / columns) {
    after = link(range_of(page + 1)) + "&gt;&gt";
    used += range_of(page + 1).label().size() + 2;
  } else {
    ++used;
  }
  // The width is unsigned; taking off no more than there is keeps it from wrapping round when long
  // labels exceed it.
  width -= std::min(width, used);
  return "<pre>" + before + "<FONT COLOR=#FFFFFF>" + std::string(width, '.') + "</FONT>" + after +
         "</pre>";
}

}  // namespace quorl
