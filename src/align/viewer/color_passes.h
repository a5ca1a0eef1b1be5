// Marks the letters of a display before it is printed: those that are not aligned, face a gap or
// are masked, and those that match.
#pragma once

#include <cstdint>

#include "align/aligned_text.h"
#include "align/viewer/color_store.h"
#include "align/viewer/display_list.h"

namespace quorl {

// Applies the layouts of a scheme to a pair: its letters must be read. Each mask holds a location
// of the first row; null for none.
void mark_letters(const OvrDisplayList& display, const OvrColorSchema& scheme, const ValNode* masks,
                  const DisplayMatrix* matrix, OVR_ColorGlobal* colors);

// All residues: with kStandardColors in `layout` each kind takes a color of its own, else they take
// the colors of the two styles.
void OVR_InitColourSAP(const OvrDisplayList& display, uint8_t layout, const MarkStyle& aligned,
                       const MarkStyle& unaligned, OVR_ColorGlobal* colors);
// Standard colors, which an editor doesn't show at first.
void OVR_InitColour_When_Start(const OvrDisplayList& display, bool editor, OVR_ColorGlobal* colors);
// Unaligned residues get a mark, aligned ones a style.
void OVR_LayoutUAregion(const OvrDisplayList& display, uint8_t aligned_style,
                        const MarkStyle& unaligned, OVR_ColorGlobal* colors);
// Residues of row `other` that face a gap of row `gapped`; rows count from 0.
void OVR_LayoutGap(const OvrDisplayList& display, size_t gapped, size_t other,
                   const MarkStyle& mark, OVR_ColorGlobal* colors);
void OVR_LayoutMaskRegions(const OvrDisplayList& display, size_t row, const ValNode* masks,
                           const MarkStyle& mark, OVR_ColorGlobal* colors);
// Each row against the one of that number, from 0, which gets the colors of its columns with
// `both`.
void OVR_LayoutISOColors(const OvrDisplayList& display, size_t reference, bool both,
                         const DisplayMatrix* matrix, const OvrColorSchema& scheme,
                         OVR_ColorGlobal* colors);

// What stands between a row and the first one: the first row's letter for equal ones, "+" for a
// positive score, else a blank. Without a matrix "|" for equal ones. Two lower-case letters of a
// protein never match.
std::string OVR_GetQUORLCompLine_1(const std::string& first, const std::string& other,
                                   const DisplayMatrix* matrix, bool is_protein);

}  // namespace quorl
