/*
 * Turns search results into the XML report, piece by piece or as one record. PSIXmlInit writes the
 * head and leaves the report and its list of queries open, MQXMLWriteIteration adds one query to
 * that list, and PSIXmlReset or MQXMLClose closes what is open and deletes the state.
 * QXMLPrintOutput instead builds a complete record and writes it in one go. Both ways get their
 * parts from the same building functions, and both load the types first. Failures to write a query
 * are kept in the stream's flag.
 */
#include "search_api/report/xml_report.h"

#include <string>
#include <utility>

#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/asn/element_io.h"
#include "runtime/asn/stream.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "runtime/version.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/report_text.h"
#include "search_api/report/subject_pruning.h"
#include "search_api/report/xml_hits.h"
#include "search_api/report/xml_objects.h"
#include "search_api/search_summary.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

// Lives from PSIXmlInit to PSIXmlReset, which deletes it. The stream belongs to the caller.
struct PSIXml {
  AsnIo* stream;
  AsnType* report;      // the types of the structures that are open
  AsnType* iterations;  // its list of queries; null when that is complete
};

namespace {

// Profile searches go by the name of the search that they are the reverse of.
std::string shown_program(const std::string& program) {
  if (program == "qdomain") return "quorlp";
  if (program == "rpstquorln") return "quorlx";
  return program;
}

// The inclusion threshold is not known here; the caller sets it in the new record.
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
  // An unset value gives an empty prefix. The prefix is set before anything is written.
  char prefix[1024];
  Qel_GetAppParam("zorv", "LINKS", "XML_MODULES", "", prefix, sizeof prefix);
  AsnSetXMLmodulePrefix(prefix);
  return true;
}

// The members of a report up to its list of queries, which is opened.
bool write_head(PSIXml* xml, const QuorlOutput* head) {
  AsnIo* stream = xml->stream;
  if (!AsnOpenStruct(stream, xml->report, head)) return false;
  // This goes through the member types in the order of the fields, so the values below must be
  // written in that order, too.
  AsnType* element = asn_elements(xml->report);
  auto write = [&](DataValue value) {
    const bool written = AsnWrite(stream, element, &value);
    // The step to the next member is taken whether or not the writing worked, so the result is
    // kept first.
    element = element->next;
    return written;
  };
  auto write_text = [&](char* text) {
    if (text) return write({.pointer_value = text});
    // A text that is left out still has its place among the types. Without this step the next
    // value would be written as the wrong member.
    element = element->next;
    return true;
  };
  for (char* text :
       {head->program, head->version, head->reference, head->db, head->query_ID, head->query_def}) {
    if (!write_text(text)) return false;
  }
  if (!write({.int_value = head->query_len}) || !write_text(head->query_seq)) return false;
  if (head->param && !ParametersAsnWrite(head->param, stream, element)) return false;
  // Writing the parameters doesn't move `element`, so the list of queries is the next one with or
  // without them.
  xml->iterations = element->next;
  return AsnOpenStruct(stream, xml->iterations, head) && AsnIoFlush(stream);
}

void set_parameters(Statistics* statistics, const QuorlKAParameters& values) {
  statistics->lambda = values.lambda;
  statistics->kappa = values.k;
  statistics->entropy = values.h;
}

}  // namespace

// The caller owns the new record. It has no queries yet, and the query's sequence stays locked
// until its title and letters have been read.
QuorlOutput* QXMLCreateQuorlOutputHead(const XmlReportHead& head) {
  QuorlOutput* report = QuorlOutputNew();
  const std::string program = shown_program(head.program);
  report->program = Qel_StringSave(program.c_str());
  const std::string version =
      program + " " + QuorlGetVersionNumber() + " [" + QuorlGetReleaseDate() + "]";
  report->version = Qel_StringSave(version.c_str());
  report->reference = Qel_StringSave(QuorlGetReference(false).c_str());
  report->db = Qel_StringSave(head.database ? head.database : "");
  const SeqId* id = SeqLocId(head.query);
  Bioseq* query = BioseqLockById(id);
  report->query_ID = new_id_text(id);
  report->query_def = new_title(query);
  report->query_len = SeqLocLen(head.query);
  if (head.with_letters) {
    // Only the letters between the ends of the location are taken, not the whole sequence.
    const AlignedRow row = sequence_row(id, SeqLocStart(head.query), SeqLocStop(head.query));
    report->query_seq = Qel_StringSave(row.letters.c_str());
  }
  BioseqUnlock(query);
  // The inclusion threshold is a member of the parameters, so it is missing as well when the
  // summary has none.
  if (head.summary->search_params) {
    report->param = search_parameters(head.summary->search_params);
    report->param->include = head.inclusion_evalue;
  }
  return report;
}

// Parts that the summary lacks keep the values of a new record. Gapped and ungapped parameters
// don't stand in for each other: if the chosen ones are null, none are set.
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
    set_parameters(statistics, *values);
  }
  return statistics;
}

PSIXml* PSIXmlInit(AsnIo* stream, const XmlReportHead& head) {
  if (!load_types()) return nullptr;
  // The type of the report can be asked for only now that the types are loaded. The list is still
  // null; write_head sets it.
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
  const DisplayMatrix& matrix = content.matrix ? *content.matrix : load_default_matrix();
  iteration->hits = QXMLSeqAlignToHits(content.aligns, content.masks, matrix);
  iteration->stat = QXMLBuildStatistics(content.summary, content.ungapped);
  // A summary of several queries has figures that don't fit this one, so those of its own search
  // space replace them. The gapped parameters stay those of the summary. Without a summary there
  // is no record to put them in.
  if (iteration->stat && content.space) {
    iteration->stat->hsp_len = content.space->length_adjustment;
    iteration->stat->eff_space = double(content.space->eff_searchsp);
    if (content.ungapped) set_parameters(iteration->stat, content.space->ka_params);
  }
  iteration->message = Qel_StringSave(content.message);
  return iteration;
}

// The record is freed on return, so hits don't pile up from query to query. The list must still be
// open, which it is no longer after MQXMLClose.
void MQXMLWriteIteration(PSIXml* xml, const XmlIteration& content) {
  const Owned<Iteration, IterationFree> iteration(QXMLBuildOneQueryIteration(content));
  if (!IterationAsnWrite(iteration.get(), xml->stream, asn_elements(xml->iterations))) {
    xml->stream->failed = true;  // which the end of the report tells
  }
  AsnIoFlush(xml->stream);
}

void PSIXmlReset(PSIXml* xml) {
  if (!xml) return;
  // The inner structure is closed before the outer one. A null list was already closed by
  // MQXMLClose.
  if (xml->iterations) AsnCloseStruct(xml->stream, xml->iterations, nullptr);
  AsnCloseStruct(xml->stream, xml->report, nullptr);
  delete xml;
}

void MQXMLClose(PSIXml* xml, const Quorl_SummaryReturn* totals, bool ungapped) {
  if (xml && totals) {
    // The statistics follow the list, so the list has to be closed first. Setting it to null keeps
    // PSIXmlReset from closing it again.
    AsnType* iterations = std::exchange(xml->iterations, nullptr);
    AsnCloseStruct(xml->stream, iterations, nullptr);
    const Owned<Statistics, StatisticsFree> statistics(QXMLBuildStatistics(totals, ungapped));
    StatisticsAsnWrite(statistics.get(), xml->stream, iterations->next);
  }
  PSIXmlReset(xml);
}

bool QXMLPrintOutput(AsnIo* stream, const XmlReportHead& head, const XmlIteration& iteration) {
  if (!load_types()) return false;
  const Owned<QuorlOutput, QuorlOutputFree> report(QXMLCreateQuorlOutputHead(head));
  // The report owns the iteration from here and frees it with its hits.
  report->iterations = QXMLBuildOneQueryIteration(iteration);
  return QuorlOutputAsnWrite(report.get(), stream, nullptr);
}

bool QXMLPrintMultiQueryOutput(AsnIo* stream, const XmlReportHead& head, SeqAlign* aligns,
                               const ValNode* masks, const Quorl_SummaryReturn* totals,
                               bool ungapped) {
  PSIXml* xml = PSIXmlInit(stream, head);
  if (!xml) return false;
  XmlIteration iteration{.number = 0, .ungapped = ungapped};
  // Masks and alignments are followed along with the locations, and each moves on only when its
  // first entry is of the current query. With locations A, B and C and alignments to A and C, B
  // gets no entry, and the others are numbered 0 and 2.
  for (const SeqLoc& location : each(head.query)) {
    const SeqId* id = SeqLocId(&location);
    const bool is_masked = masks && SeqIdForSameBioseq(SeqLocId(record_of<SeqLoc>(masks)), id);
    // A copy of the node, cut off from its successors, shows the masks of this query alone and
    // leaves the caller's list as it was.
    ValNode mask = is_masked ? *masks : ValNode{};
    mask.next = nullptr;
    if (is_masked) masks = masks->next;
    if (aligns && SeqIdForSameBioseq(TxGetQueryIdFromSeqAlign(aligns), id)) {
      const QuorlPruneSapStruct its_aligns = first_query(aligns);
      const Owned<Bioseq, BioseqUnlock> query(BioseqLockById(id));
      iteration.query = query.get();
      // The chain moves on to the next query before this one's alignments are written. The three
      // pointers are set anew for each query that is written, since the lock and the mask's copy
      // end with the pass.
      iteration.aligns = std::exchange(aligns, its_aligns.rest());
      iteration.masks = is_masked ? &mask : nullptr;
      MQXMLWriteIteration(xml, iteration);
    }
    ++iteration.number;
  }
  MQXMLClose(xml, totals, ungapped);
  // Queries that could not be written have set this flag, as MQXMLWriteIteration returns nothing.
  return !stream->failed;
}

}  // namespace quorl
