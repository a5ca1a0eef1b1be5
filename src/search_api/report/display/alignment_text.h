// Alignments as text: pair after pair, or all subjects under one query.
#pragma once

#include <cstdint>
#include <cstdio>

#include "objects/forward.h"
#include "search_api/report/display_matrix.h"

namespace quorl {

struct FeatureOrder;  // feature_rows.h

// The matrix tells which letters match; under a protein query, those that match badly are in lower
// case. The masks are the query's. With `score_lines` each pair stands below its score header.
// Features of the sequences are marked below their letters; null shows the usual ones. False when
// nothing was shown.
bool ShowTextAlignFromAnnot(const SeqAnnot* annot, int16_t line_len, std::FILE* fp,
                            uint32_t options, const DisplayMatrix* matrix, const ValNode* masks,
                            bool score_lines, const char* db_list = nullptr,
                            const char* db_name = nullptr,
                            const FeatureOrder* feature_order = nullptr);

// The alignments of a pattern search: a chain for each occurrence of the pattern in the query,
// which is marked below the query's letters.
bool ShowTextAlignFromAnnotExtra(const ValNode* aligns, const SeqLoc* occurrences, int16_t line_len,
                                 std::FILE* fp, uint32_t options, const DisplayMatrix* matrix,
                                 const ValNode* masks, bool score_lines);

// Alignments of a protein and a nucleotide whose reading frame may shift, pair after pair with
// their score headers. False when one could not be shown; that ends the report.
bool OOFShowQuorlAlignment(const SeqAlign* aligns, std::FILE* fp, uint32_t options,
                           const DisplayMatrix* matrix);

}  // namespace quorl
