// Alignments as text: pair after pair, or all subjects under one query.
#pragma once

#include <cstdint>
#include <cstdio>

#include "objects/forward.h"
#include "search_api/report/display_matrix.h"

namespace quorl {

struct FeatureOrder;  // feature_rows.h

struct TextAlignSettings {
  int16_t line_len = 60;  // letters
  uint32_t options = 0;   // ReportOption
  // Tells which letters match; under a protein query, those that match badly are in lower case.
  const DisplayMatrix* matrix = nullptr;
  const PositionScores* profile = nullptr;  // of a protein query, in place of the matrix
  const ValNode* masks = nullptr;           // of the query
  bool score_lines = false;       // headers above each pair, or above all subjects under one query
  const char* db_list = nullptr;  // for links: the searched databases,
  const char* db_name = nullptr;  // and the configuration section of the download tool
  const FeatureOrder* feature_order = nullptr;  // marked below the letters; null: the usual ones
  int32_t left = 0, right = INT32_MAX;          // what is shown of the query
};

// The alignments of an annotation, and of those behind it in its list. False when nothing was
// shown.
bool ShowTextAlignFromAnnot(const SeqAnnot* annot, std::FILE* fp,
                            const TextAlignSettings& settings);

// The alignments of a pattern search: a chain for each occurrence of the pattern in the query,
// which is marked below the query's letters.
bool ShowTextAlignFromAnnotExtra(const ValNode* aligns, const SeqLoc* occurrences, std::FILE* fp,
                                 const TextAlignSettings& settings);

// One alignment by itself, of a set the first member: the subject's letters below the query's,
// under its score header. Goes to standard output for null.
bool SeqAlignPrint(const SeqAlign* align, std::FILE* fp);

// Alignments of a protein and a nucleotide whose reading frame may shift, pair after pair with
// their score headers. False when one could not be shown; that ends the report.
bool OOFShowQuorlAlignment(const SeqAlign* aligns, std::FILE* fp, uint32_t options,
                           const DisplayMatrix* matrix);

}  // namespace quorl
