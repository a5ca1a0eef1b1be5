/*
 * Maps the structs of spliced and sparse alignments to their ASN.1 types by tables instead of
 * hand-written readers and writers. A RECORD lists the members of a struct, a CHOICE the
 * alternatives a ValNode may hold. Smaller types come before those that refer to them: ProtPos
 * before ProductPos, both before SplicedExon, and that before SplicedSeg.
 */
#include "objects/spliced_alignment.h"

#include "objects/alignment.h"
#include "objects/codec/codec.h"
#include "objects/general.h"

namespace quorl {

namespace {
// Puts these types into the unit of the alignments, so they have none of their own.
constexpr Unit& unit = alignment_unit;
}

// Alternatives stand in the order of the header's enums, so both must change together: diag is
// third here and CHUNK_DIAG is 3. In ProtPos, frame is marked to be written whatever its value.
RECORD(SpliceSite, "Splice-site", FIELD(bases))
RECORD(ProtPos, "Prot-pos", FIELD(amin), FIELD(frame).always_written())
CHOICE(ProductPos, "Product-pos", ALTERNATIVE(nucpos, number<int32_t>),
       ALTERNATIVE(protpos, one<kProtPos>))
CHOICE(SplicedExonChunk, "Spliced-exon-chunk", ALTERNATIVE(match, number<int32_t>),
       ALTERNATIVE(mismatch, number<int32_t>), ALTERNATIVE(diag, number<int32_t>),
       ALTERNATIVE(product_ins, number<int32_t>), ALTERNATIVE(genomic_ins, number<int32_t>))
CHOICE(SplicedSegModifier, "Spliced-seg-modifier", ALTERNATIVE(start_codon_found, number<bool>),
       ALTERNATIVE(stop_codon_found, number<bool>))

RECORD(SplicedExon, "Spliced-exon", FIELD_AS(product_start, one<kProductPos>),
       FIELD_AS(product_end, one<kProductPos>), FIELD(genomic_start), FIELD(genomic_end),
       FIELD_AS(product_id, one<kSeqId>), FIELD_AS(genomic_id, one<kSeqId>), FIELD(product_strand),
       FIELD(genomic_strand), FIELD_AS(parts, list<kSplicedExonChunk>), FIELD_AS(scores, kScoreSet),
       FIELD(acceptor_before_exon), FIELD(donor_after_exon), FIELD(partial),
       FIELD_AS(ext, list<kUserObject>))
RECORD(SplicedSeg, "Spliced-seg", FIELD_AS(product_id, one<kSeqId>),
       FIELD_AS(genomic_id, one<kSeqId>), FIELD(product_strand), FIELD(genomic_strand),
       FIELD(product_type), FIELD_AS(exons, list<kSplicedExon>), FIELD(poly_a),
       FIELD(product_length), FIELD_AS(modifiers, list<kSplicedSegModifier>))

RECORD(SparseSegExt, "Sparse-seg-ext", FIELD(index))
RECORD(SparseAlign, "Sparse-align", FIELD_AS(first_id, one<kSeqId>),
       FIELD_AS(second_id, one<kSeqId>), FIELD(numseg),
       FIELD_AS(first_starts, nodes<number<int32_t>>),
       FIELD_AS(second_starts, nodes<number<int32_t>>), FIELD_AS(lens, nodes<number<int32_t>>),
       FIELD_AS(second_strands, nodes<number<int32_t>>), FIELD_AS(seg_scores, kScoreSet))
RECORD(SparseSeg, "Sparse-seg", FIELD_AS(master_id, one<kSeqId>),
       FIELD_AS(rows, list<kSparseAlign>), FIELD_AS(row_scores, kScoreSet),
       FIELD_AS(ext, list<kSparseSegExt>))

}  // namespace quorl
