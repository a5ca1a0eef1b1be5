// The features of a sequence in its display: which lines of a paragraph they take, and the amino
// acids under the codons of coding regions. The record's features must be indexed.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "align/viewer/display_rows.h"

namespace quorl {

// Indexes the features of an entity, unless they are, or of the record where that is given; `flip`
// counts positions from the other end. Gives the entity, or 0 after a message.
uint16_t ZENTIK_CreateOneFeatureIndex(uint16_t entity, const void* record, bool flip);

// Paragraphs of a sequence alone, so many letters each, with their numbers and lines.
std::vector<ParaG> ZENTIK_CreateParaGList(int32_t letters, const Span& range, int16_t lines);

struct FeatureLines {
  bool shown = true;               // else features take no room
  bool own_lines = false;          // for what overlaps in a paragraph; else lines are shared
  bool with_labels = false;        // own lines: features end behind their labels
  const bool* subtypes = nullptr;  // a flag for each FEATDEF_...; null for all
};
// Gives the paragraphs the features that lie in the range of the sequence, which may be a part of a
// segmented one. Gives the number of text lines, with those of the letters.
int32_t ZENTIK_PopParaGFeaturesEx(Bioseq* sequence, const Span& range, const FeatureLines& settings,
                                  std::vector<ParaG>* paragraphs);

// A line of dots for each feature that has something in the paragraph, with a blank after ten
// columns as grouped letters have it. Amino acids stand under the middle of their codons, but for
// coding regions of the minus strand.
std::string OVR_DispFeaturesForPGP(const ParaG& paragraph, Bioseq* sequence, size_t indent);

}  // namespace quorl
