// The rows of a display: each is cut into paragraphs, and a paragraph into runs of text. A run is
// a stretch of the row's sequence or a gap; its columns follow those of the run before it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "align/span.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

enum class TextStyle : uint8_t {
  kResidues = 1,
  kGap = 2,
  kSpacer = 4,   // blanks in place of an unaligned region
  kPadding = 8,  // what shorter rows have in an unaligned region
};

struct MsaTxtDisp {
  int32_t from = 0, to = -1;  // positions of residues, columns of a gap; from <= to on both strands
  bool is_unaligned = false;  // lies in an unaligned region
  TextStyle text_style = TextStyle::kResidues;
  uint8_t strand = STRAND_UNKNOWN;
  bool is_gap() const { return text_style != TextStyle::kResidues; }
  int32_t width() const { return to - from + 1; }
  // So many columns of it, counted from its first one.
  MsaTxtDisp part(int32_t column, int32_t columns) const;
};

// A feature that a paragraph shows, as the feature index names it.
struct FeatureOnLine {
  uint32_t item_id;
  int32_t position;
  int16_t line;  // from 1
};

struct ParaG {
  int32_t first_letter = 0, last_letter = -1;  // columns, or positions of a plain sequence
  std::vector<MsaTxtDisp> run_list = {};       // none for a plain sequence
  std::string text = {};

  int32_t number = 0;      // from 1
  int32_t first_line = 0;  // of the text, with the lines of features
  int32_t line_count = 1;
  int16_t base_lines = 1;  // without them
  int16_t feature_lines = 0;
  int16_t translation_lines = 0;
  int32_t feature_right = 0;  // where the last feature ends that got a line
  std::vector<FeatureOnLine> feature_list = {};
};

struct DisplayRow {
  Owned<SeqId, SeqIdFree> id;
  std::vector<ParaG> paragraphs;
};

// Columns of a display; align_start is the first one's column in the alignment.
struct RulerDescr {
  int32_t disp_start, disp_stop;
  int32_t align_start;  // -1 for unaligned columns
  bool is_unaligned;
  bool operator==(const RulerDescr&) const = default;
};

// From the lowest to the highest position that they show.
Span ZENTIK_ComputeBspCoordRangeinPGP(const ParaG& paragraph);
Span ZENTIK_GetBspRangeinPGPList(const std::vector<ParaG>& paragraphs);
// Of the first run with residues, 0 without any.
uint8_t ZENTIK_GetStrandinPGP(const ParaG& paragraph);
uint8_t ZENTIK_GetStrandinPGPList(const std::vector<ParaG>& paragraphs);

}  // namespace quorl
