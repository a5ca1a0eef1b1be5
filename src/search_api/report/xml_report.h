// The XML report: an outer record that is written as the queries are done, so that memory holds one
// query's hits at a time.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

class ReportedSequences;
class MaskedRanges;
struct Hit;
struct Hsp;
struct PSIXml;
struct Quorl_SummaryReturn;

struct XmlReportHead {
  const char* program;
  const char* database;  // null for loaded subjects
  const SeqLoc* query;   // the first one
  const Quorl_SummaryReturn* summary;
  double inclusion_evalue = 0;  // of an iterated search; 0 is left out
};
// Writes everything up to the first query. Null when that fails.
PSIXml* MQXMLInit(AsnIo* stream, const XmlReportHead& head);

// What is null is left out.
struct XmlIteration {
  int32_t number = 1;
  Bioseq* query = nullptr;
  const SeqAlign* aligns = nullptr;
  const ValNode* masks = nullptr;  // of the query
  const char* message = nullptr;
  const Quorl_SummaryReturn* summary = nullptr;
  bool ungapped = false;
};
void MQXMLWriteIteration(PSIXml* report, const XmlIteration& iteration);

// Writes the rest, with the statistics of the whole search unless they are null. The stream stays
// open.
void MQXMLClose(PSIXml* report, const Quorl_SummaryReturn* totals = nullptr, bool ungapped = false);

// The subjects of one query's alignments, each with its aligned segments.
Hit* QXMLSeqAlignToHits(const SeqAlign* aligns, const ValNode* masks);
// The first hit of an alignment; null when a sequence can't be had.
Hsp* QXMLGetHspFromSeqAlign(const SeqAlign* align, ReportedSequences& sequences,
                            const MaskedRanges& masks);

}  // namespace quorl
