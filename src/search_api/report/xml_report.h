// The XML report: an outer record that is written as the queries are done, so that memory holds one
// query's hits at a time. What is ready can also be written at once.
#pragma once

#include <cstdint>

#include "objects/forward.h"
#include "search_api/report/display_matrix.h"

namespace quorl {

struct Iteration;
struct PSIXml;
struct QuorlQuerySpace;
struct Quorl_SummaryReturn;
struct QuorlOutput;
struct Statistics;

struct XmlReportHead {
  const char* program;
  const char* database;  // null for loaded subjects
  const SeqLoc* query;   // the first one
  const Quorl_SummaryReturn* summary;
  double inclusion_evalue = 0;  // of an iterated search; 0 is left out
  bool with_letters = false;    // of the query
};
// Writes everything up to the first query. Null when that fails.
PSIXml* PSIXmlInit(AsnIo* stream, const XmlReportHead& head);

// What is null is left out.
struct XmlIteration {
  int32_t number = 1;
  Bioseq* query = nullptr;
  const SeqAlign* aligns = nullptr;
  const ValNode* masks = nullptr;         // of the query
  const DisplayMatrix* matrix = nullptr;  // tells which letters match; null: the usual one
  const char* message = nullptr;
  const Quorl_SummaryReturn* summary = nullptr;
  const QuorlQuerySpace* space = nullptr;  // of the query, when the summary is that of several
  bool ungapped = false;
};
void MQXMLWriteIteration(PSIXml* report, const XmlIteration& iteration);

// Both write the rest. The stream stays open, for the report of another query. The second one adds
// the statistics of the whole search unless they are null.
void PSIXmlReset(PSIXml* report);
void MQXMLClose(PSIXml* report, const Quorl_SummaryReturn* totals, bool ungapped);

// A whole report of one query. False when something could not be written.
bool QXMLPrintOutput(AsnIo* stream, const XmlReportHead& head, const XmlIteration& iteration);
// A whole report of the alignments to several queries, which follow each other in the chain. A
// query has the number of its place among the locations, from 0. Each mask is that of one query, in
// their order, and `totals` has the statistics of all.
bool QXMLPrintMultiQueryOutput(AsnIo* stream, const XmlReportHead& head, SeqAlign* aligns,
                               const ValNode* masks, const Quorl_SummaryReturn* totals,
                               bool ungapped);

// The parts of a report as new records; null for a summary that is null.
QuorlOutput* QXMLCreateQuorlOutputHead(const XmlReportHead& head);
Iteration* QXMLBuildOneQueryIteration(const XmlIteration& content);
Statistics* QXMLBuildStatistics(const Quorl_SummaryReturn* summary, bool ungapped);

}  // namespace quorl
