// The hits of the XML report as records, made of alignments.
#pragma once

#include "objects/forward.h"
#include "search_api/report/display_matrix.h"

namespace quorl {

class MaskedRanges;
class ReportedSequences;
struct Hit;
struct Hsp;

// The subjects of one query's alignments, each with its aligned segments. The matrix tells which
// letters match.
Hit* QXMLSeqAlignToHits(const SeqAlign* aligns, const ValNode* masks, const DisplayMatrix& matrix);
// The first hit of an alignment; null when a sequence can't be had.
Hsp* QXMLGetHspFromSeqAlign(const SeqAlign* align, ReportedSequences& sequences,
                            const MaskedRanges& masks, const DisplayMatrix& matrix);

// The same from the alignments alone, with empty titles and letters. The number of a subject is
// that of its hits.
Hit* SeqAlignToHits(const SeqAlign* aligns);
Hsp* GetHspFromSeqAlign(const SeqAlign* align);

// How records of the report name a sequence: new texts, which they own.
char* new_id_text(const SeqId* ids);
char* new_title(const Bioseq* sequence);

}  // namespace quorl
