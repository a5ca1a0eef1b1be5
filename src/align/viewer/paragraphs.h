// How rows are cut into paragraphs, the letters of a paragraph, and which position stands in which
// of its columns.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "align/row_letters.h"
#include "align/viewer/display_rows.h"

namespace quorl {

inline constexpr int32_t kNoPosition = -1;

// So many columns each, but the last one; the first one begins at `first_column`.
std::vector<ParaG> cut_into_paragraphs(const std::vector<MsaTxtDisp>& runs, int32_t line_width,
                                       int32_t first_column);
// Numbers the lines of a block, which has a paragraph of each row. Gives the number of rows.
int32_t OVR_LocateParaG(std::vector<DisplayRow>* rows);

// "-" for gaps, "~" for padding, blanks for spacers.
std::string OVR_GetSequenceFromParaG(const ParaG& paragraph, const RowLetters& letters);

// The run that has a column, and the column's place in it; null outside of the paragraph.
struct RunPlace {
  const MsaTxtDisp* run;
  int32_t offset;
};
RunPlace PLAXOR_GetMsaTxtNode(const ParaG& paragraph, int32_t column);
// The run that has a position of the row; null for none.
const MsaTxtDisp* PLAXOR_GetMsaTxtNodeGivenBioseqCoord(const std::vector<ParaG>& paragraphs,
                                                       int32_t position);

// The position in each column, kNoPosition where there is none. Does it lie in an unaligned region?
std::vector<int32_t> positions_of(const ParaG& paragraph);
int32_t OVR_GetBspCoordGivenDispCoord(const ParaG& paragraph, int32_t column,
                                      bool* is_unaligned = nullptr);
int32_t OVR_GetBspCoordGivenPgpList(const std::vector<ParaG>& paragraphs, int32_t column);

// The column of a position, and the first and last column of the positions a to b in either order;
// kNoPosition for none.
int32_t OVR_GetDispCoordGivenBspCoord(const std::vector<ParaG>& paragraphs, int32_t position);
int32_t OVR_GetFirstDispCoordGivenBspCoordRange(const std::vector<ParaG>& paragraphs, int32_t a,
                                                int32_t b);
int32_t OVR_GetLastDispCoordGivenBspCoordRange(const std::vector<ParaG>& paragraphs, int32_t a,
                                               int32_t b);

}  // namespace quorl
