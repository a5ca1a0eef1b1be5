#include "search_api/report/report_driver.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/load_cache.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/paragraph_printer.h"
#include "search_api/report/description_table.h"
#include "search_api/report/display/alignment_text.h"
#include "search_api/report/display/annotation_marks.h"
#include "search_api/report/display_matrix.h"
#include "search_api/report/report_options.h"
#include "search_api/report/report_text.h"
#include "search_api/report/subject_pruning.h"
#include "search_api/report/tabular_report.h"
#include "search_api/report/xml_report.h"
#include "search_api/run_search.h"
#include "search_api/search_options.h"
#include "search_api/search_summary.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/pattern/match.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/fetch_procedure.h"
#include "seqdb/info_report.h"
#include "seqdb/reader.h"

namespace quorl {

struct QuorlFormattingInfo {
  const SQuorlOptions* options;
  std::string program, database;
  bool has_database;
  int32_t view;
  ReportSettings settings;
  uint32_t align_options = 0, description_options = 0;
  std::FILE* file = nullptr;  // views of lines
  AsnIo* stream = nullptr;    // views of records
  PSIXml* xml = nullptr;
  int32_t queries_done = 0;
  bool nothing_found = true;
  std::string database_lines = {};  // the same for every query, and slow to come by
};

namespace {

constexpr size_t kFileBuffer = 1 << 16;
constexpr char kSearchingDone[] =
    "Searching..................................................done\n\n";

bool is_text(int32_t view) { return view >= kViewPairwise && view <= kViewFlatBlunt; }

uint32_t alignment_options(int32_t view) {
  uint32_t options = kCompress | kEndNumbers;
  if (view == kViewPairwise) {
    options |= kShowMatches | kQuerySubjectLabels;
  } else {
    options |= kAnchored;
  }
  if (view == kViewAnchoredIdentities || view == kViewFlatIdentities) options |= kShowIdentities;
  if (view == kViewFlatIdentities || view == kViewFlat || view == kViewFlatBlunt) {
    options |= kFlatInsertions;
  }
  if (view == kViewAnchoredBlunt || view == kViewFlatBlunt) options |= kBluntEnds;
  return options;
}

bool open_output(QuorlFormattingInfo* info, const char* name) {
  switch (info->view) {
    case kViewXml:
      info->stream = AsnIoOpen(name, "wx");
      break;
    case kViewAsnText:
      info->stream = AsnIoOpen(name, "w");
      break;
    case kViewAsnBinary:
      info->stream = AsnIoOpen(name, "wb");
      break;
    default:
      info->file = Qel_FileOpen(name, "w");
      if (info->file && info->file != stdout) setvbuf(info->file, nullptr, _IOFBF, kFileBuffer);
  }
  if (info->file || info->stream) return true;
  post_error("report", SEV_WARNING, 0, 0, "Unable to open output file %s:", name);
  return false;
}

const char* database_name(const QuorlFormattingInfo* info) {
  return info->has_database ? info->database.c_str() : nullptr;
}

std::string database_lines(const QuorlFormattingInfo* info) {
  char* text = nullptr;
  size_t size = 0;
  if (std::FILE* file = open_memstream(&text, &size)) {
    PrintDbInformation(info->database.c_str(), Quorl_SubjectIsProtein(info->options->program), 70,
                       file, info->settings.html);
    fclose(file);
  }
  const Owned<char> owned(text);
  return std::string(text, size);
}

void print_database(QuorlFormattingInfo* info) {
  if (!info->has_database) return;
  if (info->database_lines.empty()) info->database_lines = database_lines(info);
  fputs(info->database_lines.c_str(), info->file);
}

// The masks of one query, cut out of the list of all queries' masks as long as this lives.
class QueryMasks {
 public:
  // Looks from `*from` on and leaves it behind the masks that it finds.
  QueryMasks(const ValNode** from, const SeqId* query) {
    auto is_of_query = [query](const ValNode& mask) {
      return SeqIdComp(SeqLocId(record_of<SeqLoc>(&mask)), query) == SEQID_COMP_SAME;
    };
    const ValNode* first = *from;
    while (first && !is_of_query(*first)) first = first->next;
    if (!first) return;
    first_ = first;
    last_ = const_cast<ValNode*>(first);
    while (last_->next && is_of_query(*last_->next)) last_ = last_->next;
    *from = rest_ = std::exchange(last_->next, nullptr);
  }
  ~QueryMasks() {
    if (last_) last_->next = rest_;
  }
  QueryMasks(const QueryMasks&) = delete;
  QueryMasks& operator=(const QueryMasks&) = delete;
  const ValNode* get() const { return first_; }

 private:
  const ValNode* first_ = nullptr;
  ValNode* last_ = nullptr;
  ValNode* rest_ = nullptr;
};

// Alignments as an annotation, which displays and streams take. They stay the caller's.
class Annotation {
 public:
  Annotation(SeqAlign* aligns, uint8_t align_type) : annotation_(SeqAnnotNew()) {
    annotation_->type = ANNOT_ALIGN;
    annotation_->data = aligns;
    AddAlignInfoToSeqAnnot(annotation_, align_type);
  }
  ~Annotation() {
    annotation_->data = nullptr;
    SeqAnnotFree(annotation_);
  }
  Annotation(const Annotation&) = delete;
  Annotation& operator=(const Annotation&) = delete;
  SeqAnnot* get() const { return annotation_; }

 private:
  SeqAnnot* annotation_;
};

// Formats the results of one batch.
class BatchReport {
 public:
  BatchReport(QuorlFormattingInfo* info, const Quorl_SummaryReturn* summary)
      : info_(info), summary_(summary) {
    align_type_ = GetOldAlignType(info->options->program, &subject_is_nucleotide_);
    if (!info->has_database) return;
    ReadDBBioseqFetchEnable("quorl", info->database.c_str(), subject_is_nucleotide_, true);
    ReadDBBioseqLeaveLongOut();
    if (Quorl_SubjectIsTranslated(info->options->program)) {
      ReadDBBioseqSetDbGeneticCode(info->options->db_options->genetic_code);
    }
  }
  ~BatchReport() {
    if (info_->has_database) ReadDBBioseqFetchDisable();
  }
  BatchReport(const BatchReport&) = delete;
  BatchReport& operator=(const BatchReport&) = delete;

  void add_query(const SeqLoc* location, SeqAlign* aligns, const ValNode* masks) {
    ++info_->queries_done;
    Bioseq* query = BioseqLockById(SeqLocId(location));
    if (aligns) info_->nothing_found = false;
    const int32_t view = info_->view;
    if (view == kViewXml) {
      write_xml(query, aligns, masks);
    } else if (view == kViewTabular || view == kViewTabularComments) {
      print_lines(query, aligns);
    } else if (is_text(view)) {
      print_text(query, aligns, masks);
    } else if (aligns) {
      const Annotation annotation(aligns, align_type_);
      SeqAnnotAsnWrite(annotation.get(), info_->stream, nullptr);
      AsnIoReset(info_->stream);
    }
    BioseqUnlock(query);
    ObjMgrFreeCache(kAllLoaded);
  }

  // A chain of alignments for each occurrence of a pattern in the query.
  void print_pattern_hits(const ValNode* aligns, const SeqLoc* occurrences) {
    const ReportSettings& settings = info_->settings;
    ObjMgrSetHold();
    PrintDefLinesExtra(aligns, occurrences, info_->file,
                       {.options = info_->description_options, .count = settings.descriptions});
    const int32_t most = std::min(settings.descriptions, settings.alignments);
    if (most > 0) {
      std::vector<QuorlPruneSapStruct> shown;
      for (const ValNode& node : each(aligns)) {
        shown.push_back(QuorlPruneHitsFromSeqAlign(record_of<SeqAlign>(&node), most));
      }
      ShowTextAlignFromAnnotExtra(aligns, occurrences, 60, info_->file, info_->align_options,
                                  matrix(), nullptr, info_->view == kViewPairwise);
    }
    ObjMgrClearHold();
    ObjMgrFreeCache(kAllLoaded);
  }

 private:
  bool ungapped() const { return !info_->options->score_options->gapped; }
  const DisplayMatrix* matrix() const {
    const QuorlSearchParameters* parameters = summary_->search_params;
    return display_matrix(parameters ? parameters->matrix : nullptr);
  }

  void write_xml(Bioseq* query, const SeqAlign* aligns, const ValNode* masks) {
    if (!info_->xml) return;
    MQXMLWriteIteration(info_->xml, {.number = info_->queries_done,
                                     .query = query,
                                     .aligns = aligns,
                                     .masks = masks,
                                     .message = aligns ? nullptr : "No hits found",
                                     .summary = summary_,
                                     .ungapped = ungapped()});
  }

  void print_lines(Bioseq* query, const SeqAlign* aligns) {
    const ReportSettings& settings = info_->settings;
    if (info_->view == kViewTabularComments) {
      PrintTabularOutputHeader(database_name(info_), query, nullptr, info_->program.c_str(), 0,
                               settings.believe_query, info_->file);
    }
    QuorlPrintTabularResults(
        aligns, query, {.subjects = settings.alignments, .believe_query = settings.believe_query},
        info_->file);
  }

  void print_text(Bioseq* query, SeqAlign* aligns, const ValNode* masks) {
    const ReportSettings& settings = info_->settings;
    if (settings.header_for_each_query) QUORL_PrintOutputHeader(info_);
    AcknowledgeQuorlQuery(query, 70, info_->file, settings.believe_query, settings.html);
    if (settings.header_for_each_query) {
      print_database(info_);
      fputs(kSearchingDone, info_->file);
    }
    if (!aligns) {
      fputs(" ***** No hits found ******\n\n\n", info_->file);
      return;
    }
    ObjMgrSetHold();
    PrintDefLinesFromSeqAlign(
        aligns, info_->file,
        {.options = info_->description_options, .count = settings.descriptions});
    if (settings.alignments > 0) {
      const QuorlPruneSapStruct shown = QuorlPruneHitsFromSeqAlign(aligns, settings.alignments);
      if (info_->options->score_options->out_of_frame) {
        OOFShowQuorlAlignment(aligns, info_->file, info_->align_options, matrix());
      } else {
        const Annotation annotation(aligns, align_type_);
        ShowTextAlignFromAnnot(annotation.get(), 60, info_->file, info_->align_options, matrix(),
                               masks, info_->view == kViewPairwise);
      }
    }
    ObjMgrClearHold();
  }

  QuorlFormattingInfo* info_;
  const Quorl_SummaryReturn* summary_;
  uint8_t align_type_ = 0;
  bool subject_is_nucleotide_ = false;
};

// Where the pattern is in the query, and how often a database of this size has it.
void print_occurrences(const SPHIQueryInfo* pattern, const Quorl_SummaryReturn* summary,
                       std::FILE* file) {
  const QuorlSearchParameters* parameters = summary->search_params;
  const auto length = double(summary->db_stats->eff_dblength);
  fprintf(file, "\n%d occurrence(s) of pattern in query\n", pattern->count);
  for (int32_t i = 0; i < pattern->count; ++i) {
    fprintf(file, "\n pattern %s\n at position %d of query sequence\n", parameters->pattern,
            pattern->occurrences[i].offset + 1);
    fprintf(file, "effective database length=%.1e\n", length);
    fprintf(file, " pattern probability=%.1e\nlengthXprobability=%.1e\n", pattern->probability,
            length * pattern->probability);
  }
  fprintf(file, "\nNumber of occurrences of pattern in the database is %lld\n",
          (long long)(summary->diagnostics->ungapped_stats->lookup_hits));
  fprintf(file,
          "WARNING: There may be more matching sequences with e-values below the threshold of %f\n",
          parameters->expect);
}

void print_references(const QuorlFormattingInfo* info) {
  const bool html = info->settings.html;
  if (info->settings.greedy) {
    QuorlPrintVersionInfo("QGREEDY", html, info->file);
    fputc('\n', info->file);
    QgreedyPrintReference(html, 90, info->file);
  } else if (info->program == "qdomain" || info->program == "rpstquorln") {
    QuorlPrintVersionInfo("QDOMAIN", html, info->file);
  } else {
    QuorlPrintVersionInfo(info->program.c_str(), html, info->file);
    fputc('\n', info->file);
    QuorlPrintReference(html, 90, info->file);
  }
  const int32_t adjustment = info->options->ext_options->composition_mode;
  if (adjustment == 1) {
    CBStatisticsPrintReference(html, 90, true, false, info->file);
  } else if (adjustment > 1) {
    CAdjustmentPrintReference(html, 90, info->file);
  }
  fputc('\n', info->file);
}

}  // namespace

int16_t QuorlFormattingInfoNew(int32_t view, const SQuorlOptions* options, const char* program,
                               const char* database, const char* output_file,
                               QuorlFormattingInfo** out) {
  if (!output_file || !out || !options || view < kViewPairwise || view > kViewAsnBinary) return -1;
  const bool translated = Quorl_QueryIsTranslated(options->program);
  if (translated && is_text(view) && view != kViewPairwise) {
    post_error("report", SEV_FATAL, 1, 0,
               "This alignment view option is not supported for quorlx or tquorlx");
    return -1;
  }
  auto info = std::make_unique<QuorlFormattingInfo>(
      QuorlFormattingInfo{.options = options,
                          .program = program ? program : "",
                          .database = database ? database : "",
                          .has_database = database != nullptr,
                          .view = view,
                          .settings = {}});
  info->align_options = alignment_options(view);
  if (!options->score_options->gapped) info->description_options |= kShowSegmentCount;
  if (!open_output(info.get(), output_file)) return -1;
  *out = info.release();
  return 0;
}

void QuorlFormattingInfoSetUpOptions(QuorlFormattingInfo* info, const ReportSettings& settings) {
  info->settings = settings;
  for (uint32_t* word : {&info->align_options, &info->description_options}) {
    if (settings.html) *word |= kHtml;
    if (settings.show_kx) *word |= kShowKx;
  }
}

bool QuorlFormattingInfoFree(QuorlFormattingInfo* info) {
  if (!info) return true;
  bool written = true;
  if (info->file) written = Qel_FileClose(info->file);
  if (info->xml) MQXMLClose(info->xml);
  if (info->stream) {
    written = AsnIoFlush(info->stream) && !info->stream->failed;
    AsnIoClose(info->stream);
  }
  delete info;
  return written;
}

int16_t QUORL_FormatResults(const AlignmentsOfQuery& aligns_of, const SeqLoc* queries,
                            const ValNode* masks, std::span<QuorlFormattingInfo* const> reports,
                            const Quorl_SummaryReturn* summary) {
  std::deque<BatchReport> parts;  // of this batch, one for each report
  for (QuorlFormattingInfo* info : reports) {
    if (info->view == kViewXml && !info->xml) {
      info->xml =
          MQXMLInit(info->stream, {info->program.c_str(), database_name(info), queries, summary});
      if (!info->xml) info->stream->failed = true;
    }
    parts.emplace_back(info, summary);
    if (info->options->score_options->out_of_frame) {
      post_error("report", SEV_WARNING, 0, 0,
                 "Out-of-frame option selected, Expect values are only approximate and calculated "
                 "not assuming out-of-frame alignments");
    }
  }
  int32_t number = 0;
  for (const SeqLoc* query = queries; query; query = query->next) {
    const QueryMasks own(&masks, SeqLocId(query));
    const Owned<SeqAlign, SeqAlignSetFree> aligns(aligns_of(number++, query));
    for (BatchReport& part : parts) part.add_query(query, aligns.get(), own.get());
  }
  for (QuorlFormattingInfo* info : reports) {
    if (info->xml && info->nothing_found) {
      MQXMLWriteIteration(info->xml,
                          {.summary = summary, .ungapped = !info->options->score_options->gapped});
    }
  }
  return 0;
}

int16_t PHIQuorlFormatResults(const ValNode* results, const SeqLoc* query,
                              QuorlFormattingInfo* info, const Quorl_SummaryReturn* summary) {
  if (!results || !query || !info || !info->file || !summary || !summary->pattern_info) return -1;
  const SPHIQueryInfo* pattern = summary->pattern_info;
  print_occurrences(pattern, summary, info->file);
  // Occurrences without hits have no node in the results.
  ListBuilder<ValNodeFree> aligns;
  ListBuilder<SeqLocSetFree> occurrences;
  for (int32_t i = 0; i < pattern->count; ++i) {
    const bool has_hits = results && results->choice == uint8_t(i + 1);
    aligns.add(0, has_hits ? results->data.pointer_value : nullptr);
    if (has_hits) results = results->next;
    const auto& [offset, length] = pattern->occurrences[i];
    const int32_t from = SeqLocStart(query) + offset;
    occurrences.append(SeqLocIntNew(from, from + length - 1, STRAND_UNKNOWN, SeqLocId(query)));
  }
  BatchReport(info, summary).print_pattern_hits(aligns.head(), occurrences.head());
  return 0;
}

int16_t QUORL_PrintOutputHeader(QuorlFormattingInfo* info) {
  if (!info) return -1;
  if (!is_text(info->view)) return 0;
  if (info->settings.html) {
    fputs(
        "<HTML>\n<TITLE>QUORL Search Results</TITLE>\n"
        "<BODY BGCOLOR=\"#FFFFFF\" LINK=\"#0000FF\" VLINK=\"#660099\" ALINK=\"#660099\">\n<PRE>\n",
        info->file);
  }
  print_references(info);
  if (!info->settings.header_for_each_query) {
    print_database(info);
    fputs(kSearchingDone, info->file);
  }
  return 0;
}

int16_t Quorl_PrintOutputFooter(const QuorlFormattingInfo* info,
                                const Quorl_SummaryReturn* summary) {
  if (!info || !summary) return -1;
  if (!is_text(info->view)) return 0;
  std::FILE* file = info->file;
  const QuorlProgramNumber program = info->options->program;
  if (info->settings.html) fputs("<PRE>\n", file);
  if (info->has_database) {
    const OwnedReadDB database(readdb_new(info->database.c_str(), Quorl_SubjectIsProtein(program)));
    TxDfDbInfo* blocks = Quorl_GetDbInfo(database.get());
    for (const TxDfDbInfo& block : each(blocks))
      PrintDbReport(&block, 70, file, info->settings.html);
    TxDfDbInfoDestruct(blocks);
  }
  if (const QuorlKAParameters* plain = summary->ka_params) {
    PrintKAParameters(plain->lambda, plain->k, plain->h, 70, file, false);
  }
  const QuorlKAParameters* gapped = summary->ka_params_gap;
  if (gapped && summary->search_params && summary->search_params->gapped_search) {
    PrintKAParametersExtra(gapped->lambda, gapped->k, gapped->h,
                           Quorl_ProgramIsPhiQuorl(program) ? gapped->c : 0, 70, file, true);
  }
  const Owned<char> parameters(Quorl_GetParametersBuffer(program, summary));
  PrintTildeSepLines(parameters.get(), 70, file);
  if (info->settings.html) fputs("</PRE>\n</BODY>\n</HTML>\n", file);
  return 0;
}

uint8_t GetOldAlignType(QuorlProgramNumber program, bool* subject_is_nucleotide) {
  *subject_is_nucleotide = Quorl_SubjectIsNucleotide(program);
  switch (program) {
    case kQuorlp:
    case kPsiQuorl:
    case kQdomain:
    case kPhiQuorlp:
      return 2;
    case kQuorln:
    case kPhiQuorln:
      return 1;
    case kQuorlx:
    case kRpsTquorln:
      return 3;
    case kTquorln:
    case kPsiTquorln:
      return 4;
    case kTquorlx:
      return 5;
    default:
      return 0;
  }
}

}  // namespace quorl
