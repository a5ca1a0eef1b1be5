#include "align/viewer/color_passes.h"

#include <algorithm>

#include "align/viewer/paragraphs.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Palette colors of letters, A to Z.
constexpr std::string_view kNucleotides = "ACMGRSVTWYHKDBN";
constexpr std::array<uint8_t, 15> kNucleotideColors = {8, 4, 6, 16, 6, 6, 3, 12,
                                                       6, 6, 3, 6,  3, 3, 1};
constexpr std::string_view kAminoAcids = "ABCDEFGHIKLMNPQRSTVWXYZU*";
constexpr std::array<uint8_t, 25> kAminoAcidColors = {
    20, 11, 13, 12, 12, 3, 20, 4, 20, 4, 20, 13, 6, 2, 6, 4, 8, 8, 20, 3, 20, 3, 11, 10, 1};
constexpr uint8_t kOtherNucleotide = 20, kOtherAminoAcid = 21;

uint8_t standard_color(char letter, bool is_protein) {
  const size_t place = (is_protein ? kAminoAcids : kNucleotides).find(to_upper(letter));
  if (place == std::string_view::npos) return is_protein ? kOtherAminoAcid : kOtherNucleotide;
  return is_protein ? kAminoAcidColors[place] : kNucleotideColors[place];
}

void mark(OVR_ColorCell* cell, const MarkStyle& mark) {
  OVR_SetStyle(cell, mark.style, mark.color, false);
}

template <class Visit>
void visit_residues(const OvrDisplayList& display, Visit visit) {
  for (size_t row = 0; row < display.rows.size(); ++row) {
    for (const ParaG& paragraph : display.rows[row].paragraphs) {
      for (const MsaTxtDisp& run : paragraph.run_list) {
        if (!run.is_gap) visit(row, run);
      }
    }
  }
}

}  // namespace

void mark_letters(const OvrDisplayList& display, const OvrColorSchema& scheme, const ValNode* masks,
                  const LetterScores* matrix, OVR_ColorGlobal* colors) {
  if (scheme.layout & kStandardColors) OVR_InitColour_When_Start(display, colors);
  if (scheme.layout & kRegionStyles) {
    OVR_LayoutUAregion(display, scheme.aligned_style, scheme.unaligned, colors);
  }
  if (scheme.layout & kSimilarityColors) OVR_LayoutISOColors(display, matrix, scheme, colors);
  if ((scheme.layout & kGapStyles) && display.rows.size() > 1) {
    OVR_LayoutGap(display, 0, 1, scheme.gap, colors);
    OVR_LayoutGap(display, 1, 0, scheme.gap, colors);
  }
  if (scheme.layout & kMaskStyles) OVR_LayoutMaskRegions(display, 0, masks, scheme.mask, colors);
}

void OVR_InitColour_When_Start(const OvrDisplayList& display, OVR_ColorGlobal* colors) {
  visit_residues(display, [&](size_t row, const MsaTxtDisp& run) {
    const RowLetters& letters = display.letters[row];
    std::string text;
    letters.add(run.from, run.to, STRAND_PLUS, &text);
    const uint8_t style = run.is_unaligned ? kTakeColor | kLowerCase : kTakeColor;
    for (int32_t position = run.from; position <= run.to; ++position) {
      const uint8_t color = standard_color(text[position - run.from], letters.is_protein());
      OVR_SetStyle(&colors->cell(int32_t(row) + 1, position), style, OVR_PaletteRGB[color], true);
    }
  });
}

void OVR_LayoutUAregion(const OvrDisplayList& display, uint8_t aligned_style,
                        const MarkStyle& unaligned, OVR_ColorGlobal* colors) {
  const MarkStyle aligned{aligned_style, OVR_PaletteRGB[kPaletteBlack]};
  visit_residues(display, [&](size_t row, const MsaTxtDisp& run) {
    const MarkStyle& own = run.is_unaligned ? unaligned : aligned;
    for (int32_t position = run.from; position <= run.to; ++position) {
      OVR_SetStyle(&colors->cell(int32_t(row) + 1, position), own.style, own.color, true);
    }
  });
}

void OVR_LayoutGap(const OvrDisplayList& display, size_t gapped, size_t other,
                   const MarkStyle& style, OVR_ColorGlobal* colors) {
  const auto& paragraphs = display.rows[gapped].paragraphs;
  for (size_t i = 0; i < paragraphs.size(); ++i) {
    int32_t column = 0;
    std::vector<int32_t> positions;
    for (const MsaTxtDisp& run : paragraphs[i].run_list) {
      if (run.text_style == TextStyle::kGap) {
        if (positions.empty()) positions = positions_of(display.rows[other].paragraphs[i]);
        for (int32_t at = column; at < column + run.width(); ++at) {
          if (positions[at] != kNoPosition) {
            mark(&colors->cell(int32_t(other) + 1, positions[at]), style);
          }
        }
      }
      column += run.width();
    }
  }
}

void OVR_LayoutMaskRegions(const OvrDisplayList& display, size_t row, const ValNode* masks,
                           const MarkStyle& style, OVR_ColorGlobal* colors) {
  const Span shown = ZENTIK_GetBspRangeinPGPList(display.rows[row].paragraphs);
  for (const ValNode& mask : each(masks)) {
    for (const SeqLoc& part : parts_of(static_cast<const SeqLoc*>(mask.data.pointer_value))) {
      const int32_t to = std::min(SeqLocStop(&part), shown.to);
      for (int32_t at = std::max(SeqLocStart(&part), shown.from); at <= to; ++at) {
        mark(&colors->cell(int32_t(row) + 1, at), style);
      }
    }
  }
}

void OVR_LayoutISOColors(const OvrDisplayList& display, const LetterScores* matrix,
                         const OvrColorSchema& scheme, OVR_ColorGlobal* colors) {
  if (display.rows.empty()) return;
  const auto& reference = display.rows[0].paragraphs;
  for (size_t i = 0; i < reference.size(); ++i) {
    const std::string first = OVR_GetSequenceFromParaG(reference[i], display.letters[0]);
    const std::vector<int32_t> first_positions = positions_of(reference[i]);
    for (size_t row = 1; row < display.rows.size(); ++row) {
      const ParaG& paragraph = display.rows[row].paragraphs[i];
      const std::string matches =
          OVR_GetQUORLCompLine(first, OVR_GetSequenceFromParaG(paragraph, display.letters[row]),
                               matrix, display.letters[row].is_protein());
      const std::vector<int32_t> positions = positions_of(paragraph);
      for (size_t column = 0; column < matches.size(); ++column) {
        const char sign = matches[column];
        const MatchStyle& match = sign == '+'                      ? scheme.positive
                                  : is_letter(sign) || sign == '|' ? scheme.identity
                                                                   : scheme.other;
        const MarkStyle style{uint8_t(match.style | kTakeColor), OVR_PaletteRGB[match.color]};
        if (positions[column] != kNoPosition) {
          mark(&colors->cell(int32_t(row) + 1, positions[column]), style);
        }
        if (first_positions[column] != kNoPosition) {
          mark(&colors->cell(1, first_positions[column]), style);
        }
      }
    }
  }
}

std::string OVR_GetQUORLCompLine(const std::string& first, const std::string& other,
                                 const LetterScores* matrix, bool is_protein) {
  std::string signs(std::min(first.size(), other.size()), ' ');
  const auto is_lower = [](char letter) { return letter >= 'a' && letter <= 'z'; };
  for (size_t i = 0; i < signs.size(); ++i) {
    if (is_protein && is_lower(first[i]) && is_lower(other[i])) continue;
    const char a = to_upper(first[i]), b = to_upper(other[i]);
    if (!matrix) {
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
