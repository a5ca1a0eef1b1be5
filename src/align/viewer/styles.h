// How a display marks its letters and lays out what is not aligned.
#pragma once

#include <array>
#include <cstdint>

namespace quorl {

struct OVR_ColorCell {
  uint8_t red = 0, green = 0, blue = 0;
  uint8_t style = 0;  // CellStyle
  bool has_color_of(const OVR_ColorCell& other) const {
    return red == other.red && green == other.green && blue == other.blue;
  }
  bool operator==(const OVR_ColorCell&) const = default;
};

enum CellStyle : uint8_t {
  kLowerCaseCell = 0x01,
  kBoldCell = 0x20,
  kItalicCell = 0x40,
  kUnderlinedCell = 0x80,
};

enum LetterStyle : uint8_t {
  kItalic = 0x01,
  kBold = 0x02,
  kUnderline = 0x04,
  kLowerCase = 0x08,
  kTakeColor = 0x10,  // the color that comes with the style
};

// Adds the style to the cell's own, or with `replace` puts it in its place.
void OVR_SetStyle(OVR_ColorCell* cell, uint8_t style, const OVR_ColorCell& color, bool replace);

// The colors of displays by number.
extern const std::array<OVR_ColorCell, 33> OVR_PaletteRGB;
enum PaletteColor : uint8_t {
  kPaletteBlue = 4,
  kPaletteOrange = 11,
  kPaletteRed = 12,
  kPaletteBlack = 16,
  kPaletteBrown = 21,
};

struct MarkStyle {
  uint8_t style = 0;
  OVR_ColorCell color = {};
};
struct MatchStyle {
  uint8_t color = 0;  // of the palette
  uint8_t style = 0;
};

enum ColorLayout : uint8_t {
  kStandardColors = 0x01,    // a color for each kind of residue
  kRegionStyles = 0x06,      // either bit: aligned and unaligned residues
  kGapStyles = 0x08,         // residues that face a gap
  kMaskStyles = 0x10,        // masked positions of the query
  kSimilarityColors = 0x20,  // identical, similar and other pairs
};

struct OvrColorSchema {
  bool use_colors = false;
  uint8_t layout = 0;  // ColorLayout
  uint8_t aligned_style = 0;
  MarkStyle unaligned = {}, gap = {}, mask = {};
  MatchStyle identity = {}, positive = {}, other = {};
};
// By type: 0 plain letters; 1 lower case for what is not aligned; 2 to 6 for browsers.
OvrColorSchema OVR_QuorlGetColorSchema(uint8_t type);

enum class UnalignedMode : uint8_t { kSpacer = 4, kLetters = 7 };
enum class Justify : uint8_t { kLeft = 1, kRight, kCentred, kSplit };

struct OvrDispStyles {
  bool show_left_tail = false, show_right_tail = false;  // what is not aligned at the ends
  UnalignedMode ua_mode = UnalignedMode::kLetters;
  uint8_t spacer_size = 5;
  Justify ua_justify = Justify::kLeft;
};
inline constexpr OvrDispStyles OVR_InitDefSAPdispStyles_QUORL{};
inline constexpr OvrDispStyles OVR_InitDefSAPdispStyles{.ua_mode = UnalignedMode::kSpacer,
                                                        .ua_justify = Justify::kCentred};
inline constexpr OvrDispStyles OVR_InitTessvueSAPdispStyles{.show_left_tail = true,
                                                            .show_right_tail = true,
                                                            .spacer_size = 0,
                                                            .ua_justify = Justify::kSplit};
inline constexpr OvrDispStyles OVR_InitPLAXORSAPdispStyles{
    .show_left_tail = true, .show_right_tail = true, .spacer_size = 0};

}  // namespace quorl
