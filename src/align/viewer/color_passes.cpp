/*
 * Turns an alignment that is laid out in paragraphs into styles and colors of single residues. The
 * layouts walk the runs or columns of the paragraphs, work out which sequence position stands
 * there, and mark its cell in the color store through a RowMarker. mark_letters first makes the
 * cells of the rows and then applies the layouts that the scheme asks for, one after the other on
 * the same cells. The rows must be cut into paragraphs alike, since paragraph i of one row is
 * compared with paragraph i of another.
 */
#include "align/viewer/color_passes.h"

#include <algorithm>

#include "align/viewer/paragraphs.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Palette colors of letters, A to Z.
constexpr std::string_view kNucleotides = "ACMGRSVTWYHKDBN";
// Runs parallel to kNucleotides, so a change to one needs the same change in the other: T stands
// at place 7 there and takes palette color 12.
constexpr std::array<uint8_t, 15> OVR_STD_NAColor = {8, 4, 6, 16, 6, 6, 3, 12, 6, 6, 3, 6, 3, 3, 1};
constexpr std::string_view kAminoAcids = "ABCDEFGHIKLMNPQRSTVWXYZU*";
// Parallel to kAminoAcids in the same way; a letter that is missing there, such as J, falls back
// to kOtherAminoAcid.
constexpr std::array<uint8_t, 25> OVR_STD_AAColor = {
    20, 11, 13, 12, 12, 3, 20, 4, 20, 4, 20, 13, 6, 2, 6, 4, 8, 8, 20, 3, 20, 3, 11, 10, 1};
constexpr uint8_t kOtherNucleotide = 20, kOtherAminoAcid = 21;

uint8_t standard_color(char letter, bool is_protein) {
  const size_t place = (is_protein ? kAminoAcids : kNucleotides).find(to_upper(letter));
  if (place == std::string_view::npos) return is_protein ? kOtherAminoAcid : kOtherNucleotide;
  return is_protein ? OVR_STD_AAColor[place] : OVR_STD_NAColor[place];
}

// Marks the letters of a row.
class RowMarker {
 public:
  RowMarker(OVR_ColorGlobal* colors, size_t row) : colors_(colors), cells_(colors, row) {}
  // Does nothing when the store has no cell to give. The color enters the palette in use only if
  // the style takes it, so a mark that just changes the style adds no color there.
  void mark(int32_t position, const MarkStyle& mark, bool replace = false) {
    OVR_ColorCell* cell = cells_.at(position);
    if (!cell) return;
    OVR_SetStyle(cell, mark.style, mark.color, replace);
    if (mark.style & kTakeColor) OVR_RequestColor(&colors_->palette, mark.color);
  }

 private:
  OVR_ColorGlobal* colors_;
  RowCells cells_;
};

}  // namespace

void mark_letters(const OvrDisplayList& display, const OvrColorSchema& scheme, const ValNode* masks,
                  const DisplayMatrix* matrix, OVR_ColorGlobal* colors) {
  for (size_t row = 0; row < display.rows.size(); ++row) {  // the cells of a row in one piece
    const Span range = ZENTIK_GetBspRangeinPGPList(display.rows[row].paragraphs);
    if (range.empty()) continue;
    // The store counts rows from 1, hence the + 1. Without this call the cells would still be made
    // on demand, but in stretches of about a thousand positions instead of one for the row.
    OVR_DefaultMediaInfoByLen(colors, nullptr, int32_t(row) + 1, range.from, range.to);
  }
  if (scheme.layout & kStandardColors) OVR_InitColour_When_Start(display, false, colors);
  if (scheme.layout & kRegionStyles) {
    OVR_LayoutUAregion(display, scheme.aligned_style, scheme.unaligned, colors);
  }
  if (scheme.layout & kSimilarityColors) {
    // With row 0 as reference and `both` set, the two rows of a pair are colored in one go.
    OVR_LayoutISOColors(display, 0, true, matrix, scheme, colors);
  }
  if ((scheme.layout & kGapStyles) && display.rows.size() > 1) {
    // Called once in each direction, as a call marks just the residues of one row that face gaps
    // of the other. Row 1 must exist for this.
    OVR_LayoutGap(display, 0, 1, scheme.gap, colors);
    OVR_LayoutGap(display, 1, 0, scheme.gap, colors);
  }
  if (scheme.layout & kMaskStyles) OVR_LayoutMaskRegions(display, 0, masks, scheme.mask, colors);
}

void OVR_InitColourSAP(const OvrDisplayList& display, uint8_t layout, const MarkStyle& aligned,
                       const MarkStyle& unaligned, OVR_ColorGlobal* colors) {
  const auto color_run = [&](const MsaTxtDisp& run, const RowLetters& letters, RowMarker* marker) {
    std::string text;  // of each position, the letter that the strand shows
    if (layout & kStandardColors) letters.add(run.from, run.to, run.strand, &text);
    // The loop below goes up the sequence, while the letters of a minus strand come from its far
    // end. For a run from 10 to 13 the first letter belongs to 13; after the reversal text[0] is
    // that of 10.
    if (run.strand == STRAND_MINUS) std::ranges::reverse(text);
    MarkStyle own = run.is_unaligned ? unaligned : aligned;
    for (int32_t position = run.from; position <= run.to; ++position) {
      // `text` is filled under the same condition, so it is indexed only when it has letters.
      // Otherwise `own` keeps the color of the style that was passed in.
      if (layout & kStandardColors) {
        own.color =
            OVR_PaletteRGB[standard_color(text[size_t(position) - run.from], letters.is_protein())];
      }
      marker->mark(position, own, true);
    }
  };
  for (size_t row = 0; row < display.rows.size(); ++row) {
    RowMarker marker(colors, row);
    for (const ParaG& paragraph : display.rows[row].paragraphs) {
      for (const MsaTxtDisp& run : paragraph.run_list) {
        // A gap run has no residues and thus no cells to mark.
        if (!run.is_gap()) color_run(run, display.letters[row], &marker);
      }
    }
  }
}

void OVR_InitColour_When_Start(const OvrDisplayList& display, bool editor,
                               OVR_ColorGlobal* colors) {
  // For an editor both styles are 0, so the marks neither take a color nor add one to the palette.
  // The color itself is left out of the two styles, because it is set for every letter.
  const uint8_t style = editor ? 0 : kTakeColor;
  const uint8_t unaligned = editor ? 0 : kTakeColor | kLowerCase;
  OVR_InitColourSAP(display, kStandardColors, {style}, {unaligned}, colors);
}

void OVR_LayoutUAregion(const OvrDisplayList& display, uint8_t aligned_style,
                        const MarkStyle& unaligned, OVR_ColorGlobal* colors) {
  OVR_InitColourSAP(display, kRegionStyles, {aligned_style, OVR_PaletteRGB[kPaletteBlack]},
                    unaligned, colors);
}

void OVR_LayoutGap(const OvrDisplayList& display, size_t gapped, size_t other,
                   const MarkStyle& style, OVR_ColorGlobal* colors) {
  const auto& paragraphs = display.rows[gapped].paragraphs;
  RowMarker marker(colors, other);
  for (size_t i = 0; i < paragraphs.size(); ++i) {
    // Columns count from 0 again in each paragraph, like the vector that positions_of gives.
    int32_t column = 0;
    std::vector<int32_t> positions;
    for (const MsaTxtDisp& run : paragraphs[i].run_list) {
      if (run.text_style == TextStyle::kGap) {
        // Worked out at the first gap of a paragraph and kept for its other gaps; paragraphs
        // without a gap skip the work.
        if (positions.empty()) positions = positions_of(display.rows[other].paragraphs[i]);
        // A gap of width 3 behind a run of width 5 covers columns 5 to 7. Where the other row has
        // no residue either, the column is passed over.
        for (int32_t at = column; at < column + run.width(); ++at) {
          if (positions[at] != kNoPosition) marker.mark(positions[at], style);
        }
      }
      column += run.width();
    }
  }
}

void OVR_LayoutMaskRegions(const OvrDisplayList& display, size_t row, const ValNode* masks,
                           const MarkStyle& style, OVR_ColorGlobal* colors) {
  const Span shown = ZENTIK_GetBspRangeinPGPList(display.rows[row].paragraphs);
  RowMarker marker(colors, row);
  for (const ValNode& mask : each(masks)) {
    for (const SeqLoc& part : parts_of(static_cast<const SeqLoc*>(mask.data.pointer_value))) {
      // Cut to the part of the row that is displayed: a mask from 5 to 40 on a row that shows 20
      // to 30 marks 20 to 30. Without this, cells would be made for residues that nobody sees.
      const int32_t to = std::min(SeqLocStop(&part), shown.to);
      for (int32_t at = std::max(SeqLocStart(&part), shown.from); at <= to; ++at) {
        marker.mark(at, style);
      }
    }
  }
}

void OVR_LayoutISOColors(const OvrDisplayList& display, size_t reference, bool both,
                         const DisplayMatrix* matrix, const OvrColorSchema& scheme,
                         OVR_ColorGlobal* colors) {
  if (reference >= display.rows.size()) return;
  const auto& paragraphs = display.rows[reference].paragraphs;
  std::vector<RowMarker> markers;
  // One marker for each row, kept through all paragraphs, so that it can go on in the stretch of
  // cells where it last was.
  for (size_t row = 0; row < display.rows.size(); ++row) markers.emplace_back(colors, row);
  for (size_t i = 0; i < paragraphs.size(); ++i) {
    const std::string letters = OVR_GetSequenceFromParaG(paragraphs[i], display.letters[reference]);
    const std::vector<int32_t> own_positions = positions_of(paragraphs[i]);
    for (size_t row = 0; row < display.rows.size(); ++row) {
      if (row == reference) continue;
      const ParaG& paragraph = display.rows[row].paragraphs[i];
      // The reference goes first, so an identity is shown with its letter and `matches` is as long
      // as the shorter of the two texts.
      const std::string matches =
          OVR_GetQUORLCompLine_1(letters, OVR_GetSequenceFromParaG(paragraph, display.letters[row]),
                                 matrix, display.letters[row].is_protein());
      const std::vector<int32_t> positions = positions_of(paragraph);
      for (size_t column = 0; column < matches.size(); ++column) {
        const char sign = matches[column];
        // A letter comes from a comparison with a matrix and '|' from one without; both mean
        // identity. A blank, and thus a mismatch, gets the style for the rest.
        const MatchStyle& match = sign == '+'                      ? scheme.positive
                                  : is_letter(sign) || sign == '|' ? scheme.identity
                                                                   : scheme.other;
        const MarkStyle style{uint8_t(match.style | kTakeColor), OVR_PaletteRGB[match.color]};
        if (positions[column] != kNoPosition) markers[row].mark(positions[column], style);
        // With more than two rows the reference is marked again for each of them, in the order of
        // the rows.
        if (both && own_positions[column] != kNoPosition) {
          markers[reference].mark(own_positions[column], style);
        }
      }
    }
  }
}

std::string OVR_GetQUORLCompLine_1(const std::string& first, const std::string& other,
                                   const DisplayMatrix* matrix, bool is_protein) {
  // Starts as blanks, so the loop writes only matches. If the matrix scores K against R above 0,
  // the protein texts "AKl" and "ARl" give "A+ ": the last pair is equal but lower case in both.
  std::string signs(std::min(first.size(), other.size()), ' ');
  const auto is_lower = [](char letter) { return letter >= 'a' && letter <= 'z'; };
  for (size_t i = 0; i < signs.size(); ++i) {
    if (is_protein && is_lower(first[i]) && is_lower(other[i])) continue;
    const char a = to_upper(first[i]), b = to_upper(other[i]);
    if (!matrix) {
      // Any two equal characters count here, letters or not; the callers' check for kNoPosition
      // keeps columns without a residue from being marked.
      if (a == b) signs[i] = '|';
    } else if (is_letter(a) && is_letter(b)) {
      if (a == b) {
        signs[i] = first[i];
      } else if ((*matrix)[b & 127][a & 127] > 0) {
        signs[i] = '+';
      }
    }
  }
  return signs;
}

}  // namespace quorl
