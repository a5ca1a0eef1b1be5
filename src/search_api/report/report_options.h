// The option word that travels through descriptions, score lines and alignment displays.
#pragma once

#include <cstdint>

namespace quorl {

enum ReportOption : uint32_t {
  kFlatInsertions = 0x1,  // query-anchored: insertions stay in the rows
  kAnchored = 0x2,        // all subjects under one query; else one pair after the other
  kShowIdentities = 0x4,  // query-anchored: letters equal to the query's are dots
  kShowMatches = 0x8,     // a row between the two that tells which letters match
  kHtml = 0x10,
  kRuler = 0x20,
  kCompress = 0x40,  // columns as narrow as their texts
  kEndNumbers = 0x80,
  kShowKx = 0x200,
  kShowSegmentCount = 0x400,
  kTranslatedPairs = 0x800,      // also when anchored, a translated query has pairs
  kQuerySubjectLabels = 0x1000,  // "Query:" and "Sbjct:" in place of identifiers
  kStrandMarks = 0x8000,
  kBluntEnds = 0x10000,  // "-" in place of blanks outside the aligned range
  kNoTitle = 0x20000,
  kCheckBoxes = 0x40000,
  kCheckedBoxes = 0x80000,
  kNewSequenceMarks = 0x100000,
  kDownloadTool = 0x200000,  // links go through the download tool
  kNoDownloadTool = 0x400000,
  kTargetInLinks = 0x800000,
  kLinkOut = 0x1000000,
  kCrossSpeciesLink = 0x2000000,
  kSequenceCheckBoxes = 0x4000000,
};

}  // namespace quorl
