#include "search_api/report/xml_hits.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "objects/alignment.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/alignment_summary.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/display/query_masks.h"
#include "search_api/report/display_matrix.h"
#include "search_api/report/subject_pruning.h"
#include "search_api/report/xml_objects.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

void FillHspScoreInfo(Hsp* hsp, const Score* scores) {
  for (const Score& score : each(scores)) {
    const char* name = score.id ? score.id->str : nullptr;
    auto is = [name](const char* wanted) { return Qel_StringICmp(name, wanted) == 0; };
    if (is("e_value") || is("sum_e")) {
      hsp->evalue = score.value.real_value;
    } else if (is("bit_score")) {
      hsp->bit_score = score.value.real_value;
    } else if (is("score")) {
      hsp->score = score.value.int_value;
    } else if (is("num_ident")) {
      hsp->identity = score.value.int_value;
    } else if (is("sum_n")) {
      hsp->num = score.value.int_value;
    }
  }
}

// The row between the two: equal letters, or "|" for equal bases, and "+" for a positive score.
std::string midline(const AlignedPair& pair, const DisplayMatrix& matrix) {
  std::string line(pair.master.letters.size(), ' ');
  for (size_t i = 0; i < line.size(); ++i) {
    const char a = pair.master.letters[i], b = pair.target.letters[i];
    if (a == '-' || b == '-') continue;
    if (a == b) {
      line[i] = pair.is_protein ? a : '|';
    } else if (pair.is_protein && matrix[a & 127][b & 127] > 0) {
      line[i] = '+';
    }
  }
  return line;
}

// Of an AlignedRow, or one of HitExtremes.
template <class Row>
void set_range(const Row& row, int32_t* from, int32_t* to) {
  *from = row.from + 1;
  *to = row.to + 1;
  if (row.reversed()) std::swap(*from, *to);
}

Hit* new_hit(const Bioseq* subject, int32_t number) {
  Hit* hit = HitNew();
  hit->num = number;
  hit->def = new_title(subject);
  const Owned<SeqId, SeqIdSetFree> ids(named_ids(subject));
  hit->id = new_id_text(ids.get());
  const SeqId* first = ids.get();
  if (first->choice == SEQID_KX && first->next) first = first->next;
  hit->accession = Qel_StringSave(seqid_text(first, SEQID_TEXT_ACCESSION).c_str());
  hit->len = BioseqGetLen(subject);
  return hit;
}

// What make(hit) gives for the hits of the first subject. Goes on to the next subject.
template <class Make>
Hsp* hsps_of_subject(const SeqAlign** aligns, Make make) {
  ListBuilder<HspFree, Hsp> hsps;
  const SeqAlign* const first = *aligns;
  do {
    for (const SeqAlign& hit : hits_of(*aligns)) {
      if (Hsp* hsp = make(hit)) hsps.append(hsp);
    }
    *aligns = (*aligns)->next;
  } while (*aligns && same_subject(first, *aligns));
  return hsps.release();
}

}  // namespace

char* new_id_text(const SeqId* ids) {
  return Qel_StringSave(seqid_text(ids, SEQID_TEXT_FASTA_LONG).c_str());
}

char* new_title(const Bioseq* sequence) {
  const char* title = BioseqGetTitle(sequence);
  return Qel_StringSave(title ? title : "No definition line found");
}

Hit* QXMLSeqAlignToHits(const SeqAlign* aligns, const ValNode* masks, const DisplayMatrix& matrix) {
  const MaskedRanges masked(masks);
  ReportedSequences sequences;
  ListBuilder<HitFree, Hit> hits;
  int32_t number = 0;
  for (const SeqAlign* align = aligns; align;) {
    const Bioseq* subject = sequences.subject(TxGetSubjectIdFromSeqAlign(align));
    if (!subject) {
      align = align->next;
      continue;
    }
    Hit* hit = new_hit(subject, ++number);
    hits.append(hit);
    hit->hsps = hsps_of_subject(&align, [&](const SeqAlign& segments) {
      return QXMLGetHspFromSeqAlign(&segments, sequences, masked, matrix);
    });
    int32_t hsp_number = 0;
    for (Hsp& hsp : each(hit->hsps)) hsp.num = ++hsp_number;
  }
  return hits.release();
}

Hsp* QXMLGetHspFromSeqAlign(const SeqAlign* align, ReportedSequences& sequences,
                            const MaskedRanges& masks, const DisplayMatrix& matrix) {
  const SeqId* query_id = TxGetQueryIdFromSeqAlign(align);
  if (!sequences.query(query_id)) {
    post_error("report", SEV_ERROR, 0, 0, "Query sequence '%s' is not available in Bioseq index.",
               seqid_text(query_id, SEQID_TEXT_FASTA_SHORT).c_str());
    return nullptr;
  }
  const Score* scores = find_score_in_align(align);
  std::optional<AlignedPair> pair =
      scores ? aligned_letters(align, sequences, RowOrder::kAsStored) : std::nullopt;
  if (!pair) return nullptr;
  AlignedRow &master = pair->master, &target = pair->target;
  MaskWithLowComplexity(master, masks, pair->is_protein);
  for (AlignedRow* row : {&master, &target}) {
    for (size_t i = 0; i < row->letters.size(); ++i) row->letters[i] = row->scored_letter(i);
  }

  Hsp* hsp = HspNew();
  FillHspScoreInfo(hsp, scores);
  set_range(master, &hsp->query_from, &hsp->query_to);
  set_range(target, &hsp->hit_from, &hsp->hit_to);
  if (master.translated() || target.translated()) {
    hsp->query_frame = master.translated() ? master.frame : 0;
    hsp->hit_frame = target.translated() ? target.frame : 0;
  } else {
    hsp->query_frame = 1;
    hsp->hit_frame = master.strand == target.strand ? 1 : -1;
  }
  const TxAlignSum sum = count_columns(*pair, &matrix);
  hsp->identity = sum.identical;
  hsp->positive = sum.identical + sum.positive;
  hsp->gaps = sum.gaps;
  hsp->align_len = sum.len;
  hsp->qseq = Qel_StringSave(master.letters.c_str());
  hsp->hseq = Qel_StringSave(target.letters.c_str());
  hsp->midline = Qel_StringSave(midline(*pair, matrix).c_str());
  return hsp;
}

Hit* SeqAlignToHits(const SeqAlign* aligns) {
  ListBuilder<HitFree, Hit> hits;
  while (aligns) {
    Hit* hit = HitNew();
    hits.append(hit);
    const SeqId* subject = TxGetSubjectIdFromSeqAlign(aligns);
    hit->id = new_id_text(subject);
    hit->accession =
        Qel_StringSave(seqid_text(SeqIdFindBestAccession(subject), SEQID_TEXT_ACCESSION).c_str());
    hit->def = Qel_StringSave("");
    hit->hsps =
        hsps_of_subject(&aligns, [](const SeqAlign& one) { return GetHspFromSeqAlign(&one); });
    hit->num = int32_t(std::ranges::distance(each(hit->hsps)));
  }
  return hits.release();
}

Hsp* GetHspFromSeqAlign(const SeqAlign* align) {
  const std::optional<HitExtremes> extremes = hit_extremes(align);
  if (!extremes) return nullptr;
  Hsp* hsp = HspNew();
  FillHspScoreInfo(hsp, find_score_in_align(align));
  set_range(extremes->master, &hsp->query_from, &hsp->query_to);
  set_range(extremes->target, &hsp->hit_from, &hsp->hit_to);
  hsp->align_len = extremes->columns;
  hsp->gaps = extremes->gaps;
  hsp->qseq = Qel_StringSave("");
  hsp->hseq = Qel_StringSave("");
  return hsp;
}

}  // namespace quorl
