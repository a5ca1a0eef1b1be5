#include "search_api/report/xml_report.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "objects/alignment.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/asn/element_io.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "runtime/version.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/alignment_summary.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/display/query_masks.h"
#include "search_api/report/display_matrix.h"
#include "search_api/report/report_text.h"
#include "search_api/report/subject_pruning.h"
#include "search_api/report/xml_objects.h"
#include "search_api/search_summary.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

struct PSIXml {
  AsnIo* stream;
  AsnType* report;      // the types of the structures that are open
  AsnType* iterations;  // its list of queries
};

namespace {

char* new_text(const std::string& text) { return Qel_StringSave(text.c_str()); }
char* new_id_text(const SeqId* ids) { return new_text(seqid_text(ids, SEQID_TEXT_FASTA_LONG)); }

char* new_title(const Bioseq* sequence) {
  const char* title = BioseqGetTitle(sequence);
  return Qel_StringSave(title ? title : "No definition line found");
}

// Profile searches go by the name of the search that they are the reverse of.
std::string shown_program(const std::string& program) {
  if (program == "qdomain") return "quorlp";
  if (program == "rpstquorln") return "quorlx";
  return program;
}

Parameters* search_parameters(const QuorlSearchParameters* search) {
  Parameters* parameters = ParametersNew();
  parameters->matrix = Qel_StringSave(search->matrix);
  parameters->expect = search->expect;
  parameters->sc_match = search->match;
  parameters->sc_mismatch = search->mismatch;
  parameters->gap_open = search->gap_open;
  parameters->gap_extend = search->gap_extension;
  parameters->filter = Qel_StringSave(search->filter_string);
  return parameters;
}

// What reports are written with.
bool load_types() {
  if (!qxmlobjAsnLoad()) return false;
  char prefix[1024];
  Qel_GetAppParam("zorv", "LINKS", "XML_MODULES", "", prefix, sizeof prefix);
  AsnSetXMLmodulePrefix(prefix);
  return true;
}

}  // namespace

QuorlOutput* QXMLCreateQuorlOutputHead(const XmlReportHead& head) {
  QuorlOutput* report = QuorlOutputNew();
  const std::string program = shown_program(head.program);
  report->program = new_text(program);
  report->version =
      new_text(program + " " + QuorlGetVersionNumber() + " [" + QuorlGetReleaseDate() + "]");
  report->reference = new_text(QuorlGetReference(false));
  report->db = Qel_StringSave(head.database ? head.database : "");
  const SeqId* id = SeqLocId(head.query);
  Bioseq* query = BioseqLockById(id);
  report->query_ID = new_id_text(id);
  report->query_def = new_title(query);
  report->query_len = SeqLocLen(head.query);
  if (head.with_letters) {
    const AlignedRow row = sequence_row(id, SeqLocStart(head.query), SeqLocStop(head.query));
    report->query_seq = new_text(row.letters);
  }
  BioseqUnlock(query);
  if (head.summary->search_params) {
    report->param = search_parameters(head.summary->search_params);
    report->param->include = head.inclusion_evalue;
  }
  return report;
}

namespace {

// The members of a report up to its list of queries, which is opened.
bool write_head(PSIXml* xml, const QuorlOutput* head) {
  AsnIo* stream = xml->stream;
  if (!AsnOpenStruct(stream, xml->report, head)) return false;
  AsnType* element = asn_elements(xml->report);
  auto write = [&](DataValue value) {
    const bool written = AsnWrite(stream, element, &value);
    element = element->next;
    return written;
  };
  auto write_text = [&](char* text) {
    if (text) return write({.pointer_value = text});
    element = element->next;
    return true;
  };
  for (char* text :
       {head->program, head->version, head->reference, head->db, head->query_ID, head->query_def}) {
    if (!write_text(text)) return false;
  }
  if (!write({.int_value = head->query_len}) || !write_text(head->query_seq)) return false;
  if (head->param && !ParametersAsnWrite(head->param, stream, element)) return false;
  xml->iterations = element->next;
  return AsnOpenStruct(stream, xml->iterations, head) && AsnIoFlush(stream);
}

}  // namespace

Statistics* QXMLBuildStatistics(const Quorl_SummaryReturn* summary, bool ungapped) {
  if (!summary) return nullptr;
  Statistics* statistics = StatisticsNew();
  if (const QuorlDatabaseStats* database = summary->db_stats) {
    statistics->db_num = database->dbnum;
    statistics->db_len = database->dblength;
    statistics->hsp_len = database->length_adjustment;
    statistics->eff_space = double(database->eff_searchsp);
  }
  if (const QuorlKAParameters* values = ungapped ? summary->ka_params : summary->ka_params_gap) {
    statistics->lambda = values->lambda;
    statistics->kappa = values->k;
    statistics->entropy = values->h;
  }
  return statistics;
}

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
std::string midline(const AlignedPair& pair) {
  const DisplayMatrix& matrix = load_default_matrix();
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
  hit->accession = new_text(seqid_text(first, SEQID_TEXT_ACCESSION));
  hit->len = BioseqGetLen(subject);
  return hit;
}

}  // namespace

PSIXml* PSIXmlInit(AsnIo* stream, const XmlReportHead& head) {
  if (!load_types()) return nullptr;
  auto* xml = new PSIXml{stream, xml_report_type(), nullptr};
  const Owned<QuorlOutput, QuorlOutputFree> report(QXMLCreateQuorlOutputHead(head));
  if (write_head(xml, report.get())) return xml;
  delete xml;
  return nullptr;
}

Iteration* QXMLBuildOneQueryIteration(const XmlIteration& content) {
  Iteration* iteration = IterationNew();
  iteration->iter_num = content.number;
  if (const Bioseq* query = content.query) {
    iteration->query_ID = new_id_text(query->id);
    iteration->query_def = new_title(query);
    iteration->query_len = BioseqGetLen(query);
  }
  iteration->hits = QXMLSeqAlignToHits(content.aligns, content.masks);
  iteration->stat = QXMLBuildStatistics(content.summary, content.ungapped);
  iteration->message = Qel_StringSave(content.message);
  return iteration;
}

void MQXMLWriteIteration(PSIXml* xml, const XmlIteration& content) {
  const Owned<Iteration, IterationFree> iteration(QXMLBuildOneQueryIteration(content));
  if (!IterationAsnWrite(iteration.get(), xml->stream, asn_elements(xml->iterations))) {
    xml->stream->failed = true;  // which the end of the report tells
  }
  AsnIoFlush(xml->stream);
}

void MQXMLClose(PSIXml* xml, const Quorl_SummaryReturn* totals, bool ungapped) {
  if (!xml) return;
  AsnCloseStruct(xml->stream, xml->iterations, nullptr);
  if (totals) {
    const Owned<Statistics, StatisticsFree> statistics(QXMLBuildStatistics(totals, ungapped));
    StatisticsAsnWrite(statistics.get(), xml->stream, xml->iterations->next);
  }
  AsnCloseStruct(xml->stream, xml->report, nullptr);
  delete xml;
}

bool QXMLPrintOutput(AsnIo* stream, const XmlReportHead& head, const XmlIteration& iteration) {
  if (!load_types()) return false;
  const Owned<QuorlOutput, QuorlOutputFree> report(QXMLCreateQuorlOutputHead(head));
  report->iterations = QXMLBuildOneQueryIteration(iteration);
  return QuorlOutputAsnWrite(report.get(), stream, nullptr);
}

bool QXMLPrintMultiQueryOutput(AsnIo* stream, const XmlReportHead& head, SeqAlign* aligns,
                               const ValNode* masks, const Quorl_SummaryReturn* totals,
                               bool ungapped) {
  PSIXml* xml = PSIXmlInit(stream, head);
  if (!xml) return false;
  XmlIteration iteration{.number = 0, .ungapped = ungapped};
  for (const SeqLoc& location : each(head.query)) {
    const SeqId* id = SeqLocId(&location);
    const bool is_masked = masks && SeqIdForSameBioseq(SeqLocId(record_of<SeqLoc>(masks)), id);
    ValNode mask = is_masked ? *masks : ValNode{};
    mask.next = nullptr;
    if (is_masked) masks = masks->next;
    if (aligns && SeqIdForSameBioseq(TxGetQueryIdFromSeqAlign(aligns), id)) {
      const QuorlPruneSapStruct its_aligns = first_query(aligns);
      const Owned<Bioseq, BioseqUnlock> query(BioseqLockById(id));
      iteration.query = query.get();
      iteration.aligns = std::exchange(aligns, its_aligns.rest());
      iteration.masks = is_masked ? &mask : nullptr;
      MQXMLWriteIteration(xml, iteration);
    }
    ++iteration.number;
  }
  MQXMLClose(xml, totals, ungapped);
  return !stream->failed;
}

namespace {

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

Hit* QXMLSeqAlignToHits(const SeqAlign* aligns, const ValNode* masks) {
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
      return QXMLGetHspFromSeqAlign(&segments, sequences, masked);
    });
    int32_t hsp_number = 0;
    for (Hsp& hsp : each(hit->hsps)) hsp.num = ++hsp_number;
  }
  return hits.release();
}

Hsp* QXMLGetHspFromSeqAlign(const SeqAlign* align, ReportedSequences& sequences,
                            const MaskedRanges& masks) {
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
  const TxAlignSum sum = count_columns(*pair, &load_default_matrix());
  hsp->identity = sum.identical;
  hsp->positive = sum.identical + sum.positive;
  hsp->gaps = sum.gaps;
  hsp->align_len = sum.len;
  hsp->qseq = new_text(master.letters);
  hsp->hseq = new_text(target.letters);
  hsp->midline = new_text(midline(*pair));
  return hsp;
}

Hit* SeqAlignToHits(const SeqAlign* aligns) {
  ListBuilder<HitFree, Hit> hits;
  while (aligns) {
    Hit* hit = HitNew();
    hits.append(hit);
    const SeqId* subject = TxGetSubjectIdFromSeqAlign(aligns);
    hit->id = new_id_text(subject);
    hit->accession = new_text(seqid_text(SeqIdFindBestAccession(subject), SEQID_TEXT_ACCESSION));
    hit->def = new_text("");
    hit->hsps =
        hsps_of_subject(&aligns, [](const SeqAlign& one) { return GetHspFromSeqAlign(&one); });
    const auto hsps = each(hit->hsps);
    hit->num = int32_t(std::distance(hsps.begin(), hsps.end()));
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
  hsp->qseq = new_text("");
  hsp->hseq = new_text("");
  return hsp;
}

}  // namespace quorl
