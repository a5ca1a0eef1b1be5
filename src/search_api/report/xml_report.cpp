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

QuorlOutput* report_head(const XmlReportHead& head) {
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
  BioseqUnlock(query);
  if (head.summary->search_params) {
    report->param = search_parameters(head.summary->search_params);
    report->param->include = head.inclusion_evalue;
  }
  return report;
}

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
  for (char* text :
       {head->program, head->version, head->reference, head->db, head->query_ID, head->query_def}) {
    if (!text) {
      element = element->next;
    } else if (!write({.pointer_value = text})) {
      return false;
    }
  }
  if (!write({.int_value = head->query_len})) return false;
  element = element->next;  // the query's letters are left out
  if (head->param && !ParametersAsnWrite(head->param, stream, element)) return false;
  xml->iterations = element->next;
  return AsnOpenStruct(stream, xml->iterations, head) && AsnIoFlush(stream);
}

Statistics* search_statistics(const Quorl_SummaryReturn* summary, bool ungapped) {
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

void set_scores(Hsp* hsp, const Score* scores) {
  for (const Score& score : each(scores)) {
    const char* name = score.id ? score.id->str : nullptr;
    auto is = [name](const char* wanted) { return Qel_StringICmp(name, wanted) == 0; };
    if (is("e_value") || is("sum_e")) {
      hsp->evalue = score.value.real_value;
    } else if (is("bit_score")) {
      hsp->bit_score = score.value.real_value;
    } else if (is("score")) {
      hsp->score = score.value.int_value;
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

void set_range(const AlignedRow& row, int32_t* from, int32_t* to) {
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

PSIXml* MQXMLInit(AsnIo* stream, const XmlReportHead& head) {
  if (!qxmlobjAsnLoad()) return nullptr;
  char prefix[1024];
  Qel_GetAppParam("zorv", "LINKS", "XML_MODULES", "", prefix, sizeof prefix);
  AsnSetXMLmodulePrefix(prefix);
  auto* xml = new PSIXml{stream, xml_report_type(), nullptr};
  const Owned<QuorlOutput, QuorlOutputFree> report(report_head(head));
  if (write_head(xml, report.get())) return xml;
  delete xml;
  return nullptr;
}

void MQXMLWriteIteration(PSIXml* xml, const XmlIteration& content) {
  const Owned<Iteration, IterationFree> iteration(IterationNew());
  iteration->iter_num = content.number;
  if (const Bioseq* query = content.query) {
    iteration->query_ID = new_id_text(query->id);
    iteration->query_def = new_title(query);
    iteration->query_len = BioseqGetLen(query);
  }
  iteration->hits = QXMLSeqAlignToHits(content.aligns, content.masks);
  iteration->stat = search_statistics(content.summary, content.ungapped);
  iteration->message = Qel_StringSave(content.message);
  if (!IterationAsnWrite(iteration.get(), xml->stream, asn_elements(xml->iterations))) {
    xml->stream->failed = true;  // which the end of the report tells
  }
  AsnIoFlush(xml->stream);
}

void MQXMLClose(PSIXml* xml, const Quorl_SummaryReturn* totals, bool ungapped) {
  if (!xml) return;
  AsnCloseStruct(xml->stream, xml->iterations, nullptr);
  if (totals) {
    const Owned<Statistics, StatisticsFree> statistics(search_statistics(totals, ungapped));
    StatisticsAsnWrite(statistics.get(), xml->stream, xml->iterations->next);
  }
  AsnCloseStruct(xml->stream, xml->report, nullptr);
  delete xml;
}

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
    ListBuilder<HspFree, Hsp> hsps;
    int32_t hsp_number = 0;
    const SeqAlign* first = align;
    do {
      for (const SeqAlign& segments : hits_of(align)) {
        Hsp* hsp = QXMLGetHspFromSeqAlign(&segments, sequences, masked);
        if (!hsp) continue;
        hsp->num = ++hsp_number;
        hsps.append(hsp);
      }
      align = align->next;
    } while (align && same_subject(first, align));
    hit->hsps = hsps.release();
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
  set_scores(hsp, scores);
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

}  // namespace quorl
