#include "search_api/tabular_stream.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <span>
#include <string>
#include <vector>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/asn/stream.h"
#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_api/db_source.h"
#include "search_api/frameshift_alignments.h"
#include "search_api/hit_alignments.h"
#include "search_api/query_setup.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/display/annotation_marks.h"
#include "search_api/report/report_driver.h"
#include "search_api/report/tabular_report.h"
#include "search_core/engine/containers.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/engine/translation.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/hit_subject.h"
#include "search_core/extend/traceback.h"
#include "search_core/hsp/edit_script.h"
#include "search_core/hsp/hsp.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/hsp_stream.h"
#include "search_core/hsp/hsp_writers.h"
#include "search_core/run/effective_lengths.h"
#include "search_core/run/setup.h"
#include "search_core/stats/parameters.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr size_t kAlignmentsPerRecord = 50;

std::string first_word(const char* text) {
  text += strspn(text, " \t\n\r");
  return std::string(text, strcspn(text, " \t\n\r"));
}

struct Query {
  const SeqLoc* location;  // the part that is searched
  int32_t start = SeqLocStart(location);
  int32_t length = SeqLocLen(location);
  Owned<SeqId, SeqIdSetFree> ids = {};
  std::string label = {};
};

// Holds back what a thread has found while another one is still searching earlier subjects, then
// passes it on to the queue that the formatting thread reads.
struct OrderedQueue {
  const QuorlSeqSrc* source;
  QuorlHSPWriter* queue;
  std::map<int32_t, Quorl_HSPList*> waiting;  // by OID

  static OrderedQueue& of(void* data) { return *static_cast<OrderedQueue*>(data); }

  int pass_on(int32_t end) {
    int status = 0;
    while (status == 0 && !waiting.empty() && waiting.begin()->first < end) {
      status = queue->run(queue->data, waiting.begin()->second);
      waiting.erase(waiting.begin());
    }
    return status;
  }
  static int run(void* data, Quorl_HSPList* hits) {
    if (!hits) return 0;
    OrderedQueue& ordered = of(data);
    ordered.waiting.emplace(hits->oid, hits);
    return ordered.pass_on(ordered_up_to(ordered.source));
  }
  static int finish(void* data, Quorl_HSPResults* results) {
    OrderedQueue& ordered = of(data);
    const int status = ordered.pass_on(INT32_MAX);
    return ordered.queue->final(ordered.queue->data, results) | status;
  }
  static QuorlHSPWriter* free(QuorlHSPWriter* writer) {
    OrderedQueue& ordered = of(writer->data);
    for (auto& [oid, hits] : ordered.waiting) Quorl_HSPListFree(hits);
    ordered.queue->free(ordered.queue);
    delete &ordered;
    delete writer;
    return nullptr;
  }
};

class Formatter {
 public:
  explicit Formatter(QuorlTabularFormatData& data)
      : data_(data),
        is_database_(QuorlSeqSrcGetTotLen(data.source) > 0),
        subject_(data.program, data.source, *data.query_info, *data.score_options,
                 *data.ext_options, data.genetic_code) {
    for (const SeqLoc& location : each(data.queries)) {
      Bioseq* sequence = BioseqLockById(SeqLocId(&location));
      Query& query = queries_.emplace_back(Query{.location = &location});
      if (!sequence) continue;
      query.ids.reset(SeqIdSetDup(sequence->id));
      query.label = without_local_tag(
          sequence_label(sequence->id, BioseqGetTitle(sequence), data.believe_query));
      BioseqUnlock(sequence);
    }
  }
  ~Formatter() { write_alignments(); }
  Formatter(const Formatter&) = delete;
  Formatter& operator=(const Formatter&) = delete;

  // 0, or the status of what went wrong; the hits are not printed then.
  int16_t add(Quorl_HSPList* hits) {
    if (!subject_.fetch(*hits)) return -1;
    const int16_t status = data_.perform_traceback ? trace_back(hits) : int16_t(0);
    if (status == 0) Quorl_HSPListReapByEvalue(hits, data_.hit_options);
    if (status == 0 && hits->hsp_count > 0) {
      Quorl_HSPListCountIdentities(data_.program, hits, data_.unmasked_query, subject_.letters(),
                                   data_.query_info, data_.score_options);
      print(hits);
    }
    subject_.release();
    if (data_.file) fflush(data_.file);
    return status;
  }

 private:
  std::string sequence_label(const SeqId* ids, const char* title, bool with_id) const {
    return Quorl_SeqIdGetDefLine(ids, title, data_.show_kx, data_.show_accession, with_id);
  }

  int16_t trace_back(Quorl_HSPList* hits) {
    const SearchRecords& made = *data_.made;
    const QuorlScoringOptions* options = data_.score_options;
    QuorlScoreBlk* sbp = made.gap_align->score_block;
    int16_t status = 0;
    if (!is_database_) {
      status = QUORL_OneSubjectUpdateParameters(data_.program, subject_.letters()->length, options,
                                                data_.query_info, sbp, made.hit_params, nullptr,
                                                made.eff_len_params);
    }
    if (status == 0) {
      const SearchStage stage = {data_.program,     data_.query,     data_.query_info,
                                 made.score_params, made.ext_params, made.hit_params};
      const auto align = [&](bool* fence_hit) {
        status = Quorl_TracebackFromHSPList(stage, hits, subject_.letters(), made.gap_align, sbp,
                                            fence_hit);
      };
      if (!subject_.align(*hits, align)) return -1;
    }
    if (status == 0) Quorl_HSPListGetBitScores(hits, options->gapped, sbp);
    return status;
  }

  void print(const Quorl_HSPList* hits) {
    SeqId* found = nullptr;
    char* title = nullptr;
    int32_t oid = hits->oid;
    const auto* database = source_database(data_.source);
    const bool known = database && readdb_get_descriptor(database, oid, &found, &title);
    const Owned<SeqId, SeqIdSetFree> ids(found);
    const Owned<char> owned_title(title);
    std::string label = known ? "" : "Unknown";
    if (known && !is_unnamed(found)) {
      label = without_local_tag(data_.show_kx || data_.show_accession
                                    ? sequence_label(found, title, true)
                                    : seqid_text(found, SEQID_TEXT_FASTA_LONG));
    }
    if (label.empty() && title) label = first_word(title);
    const int32_t length = QuorlSeqSrcGetSeqLen(data_.source, &oid);
    if (data_.kind != kTabularAlignments) return print_lines(hits, label, length);
    for (const Quorl_HSP* hsp : std::span(hits->hsps, hits->hsp_count)) {
      const Query& query = query_of(hsp);
      SeqAlign* align = data_.score_options->out_of_frame
                            ? OOFQuorlHSPToSeqAlign(data_.program, hsp, query.ids.get(), found,
                                                    query.length, length)
                            : QuorlHSPToSeqAlign(data_.program, hsp, found, query.ids.get(),
                                                 query.length, length);
      if (query.location->choice != SEQLOC_WHOLE) {
        AdjustOffSetsInSeqAlign(align, query.location, nullptr);
      }
      align->score = GetScoreSetFromQuorlHsp(hsp);
      aligns_.append(align);
      if (++pending_ == kAlignmentsPerRecord) write_alignments();
    }
  }
  const Query& query_of(const Quorl_HSP* hsp) const {
    return queries_[Quorl_GetQueryIndexFromContext(hsp->context, data_.program)];
  }

  // Threads without other work help with many.
  void print_lines(const Quorl_HSPList* hits, const std::string& subject_label,
                   int32_t subject_length) const {
    constexpr size_t kLines = 250;
    const std::span hsps(hits->hsps, hits->hsp_count);
    std::vector<std::string> parts((hsps.size() + kLines - 1) / kLines);
    share_work(parts.size() > 1 ? idle_workers() : 1, parts.size(), [&](size_t i) {
      for (const Quorl_HSP* hsp :
           hsps.subspan(i * kLines, std::min(kLines, hsps.size() - i * kLines))) {
        parts[i] += tabular_line(line_of(hsp, query_of(hsp), subject_label, subject_length));
      }
    });
    for (const std::string& lines : parts) fwrite(lines.data(), 1, lines.size(), data_.file);
  }

  TabularLine line_of(const Quorl_HSP* hsp, const Query& query, const std::string& subject_label,
                      int32_t subject_length) const {
    int32_t length, gaps, gap_openings, query_start, query_end, subject_start, subject_end;
    Quorl_HSPCalcLengthAndGaps(hsp, &length, &gaps, &gap_openings);
    Quorl_HSPGetAdjustedOffsets(data_.program, hsp, query.length, subject_length, &query_start,
                                &query_end, &subject_start, &subject_end);
    const bool with_rows = data_.kind == kTabularWithSequences;
    return {.query = query.label,
            .subject = subject_label,
            .extent = {.length = length,
                       .identities = hsp->identities,
                       .gaps = gaps,
                       .gap_openings = gap_openings,
                       .query_start = query_start + query.start,
                       .query_end = query_end + query.start,
                       .subject_start = subject_start,
                       .subject_end = subject_end},
            .evalue = hsp->evalue,
            .bit_score = hsp->bit_score,
            .rows = with_rows ? aligned_bases(hsp) : AlignedRows()};
  }

  // Both rows of a nucleotide hit, the query's plus strand forwards.
  AlignedRows aligned_bases(const Quorl_HSP* hsp) const {
    std::vector<BaseRun> runs;
    if (const GapEditScript* script = hsp->edit_script) {
      for (int32_t i = 0; i < script->size; ++i) {
        runs.push_back({script->ops[i] != OpDel, script->ops[i] != OpIns, script->counts[i]});
      }
    } else {
      runs.push_back({true, true, hsp->query.end - hsp->query.offset});
    }
    const uint8_t* query = data_.query->sequence +
                           data_.query_info->contexts[hsp->context].query_offset +
                           hsp->query.offset;
    return FillSequenceBuffers(runs, query, subject_.letters()->sequence + hsp->subject.offset,
                               hsp->query.frame != hsp->subject.frame);
  }

  void write_alignments() {
    if (aligns_.empty()) return;
    const Owned<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotNew());
    annotation->type = ANNOT_ALIGN;
    annotation->data = aligns_.release();
    bool subject_is_nucleotide;
    AddAlignInfoToSeqAnnot(annotation.get(),
                           GetOldAlignType(data_.program, &subject_is_nucleotide));
    if (!SeqAnnotAsnWrite(annotation.get(), data_.asn_stream, nullptr)) data_.status = -1;
    AsnIoReset(data_.asn_stream);
    pending_ = 0;
  }

  QuorlTabularFormatData& data_;
  const bool is_database_;
  std::vector<Query> queries_;
  HitSubject subject_;
  ListBuilder<SeqAlignSetFree, SeqAlign> aligns_;  // not written yet
  size_t pending_ = 0;
};

int16_t set_up_unmasked_query(QuorlTabularFormatData* tabular,
                              const QuorlQuerySetUpOptions* options) {
  QuorlQueryInfo* info = nullptr;
  int16_t status = QUORL_SetUpQuery(tabular->program, tabular->queries, options, &info,
                                    &tabular->unmasked_query);
  if (status == 0 && tabular->program == kQuorlx && tabular->score_options->out_of_frame) {
    status = QUORL_CreateMixedFrameDNATranslation(tabular->unmasked_query, info);
  }
  QuorlQueryInfoFree(info);
  return status;
}

}  // namespace

std::string Quorl_SeqIdGetDefLine(const SeqId* ids, const char* title, bool show_kx,
                                  bool show_accession, bool show_id) {
  std::string label;
  if (show_id && !is_unnamed(ids)) {
    const bool local = ids->choice == SEQID_LOCAL;
    if (local || (!show_accession && !show_kx)) {
      label = seqid_text(ids, SEQID_TEXT_FASTA_LONG);
    } else if (show_accession) {
      label = seqid_text(SeqIdFindBestAccession(ids), SEQID_TEXT_ACC_VERSION);
    } else {
      int32_t number = 0;
      char* accession = nullptr;
      GetAccessionFromSeqId(SeqIdFindBest(ids, SEQID_KX), &number, &accession);
      label = number > 0 ? std::to_string(number) : accession ? accession : "";
      Qel_MemFree(accession);
    }
  }
  return label.empty() ? first_word(title ? title : "No definition line found") : label;
}

QuorlHSPWriter* new_tabular_writer(const QuorlSeqSrc* source) {
  QuorlHSPWriterInfo* info = QuorlHSPQueueInfoNew(QuorlHSPQueueParamsNew());
  auto* ordered = new OrderedQueue{source, QuorlHSPWriterNew(&info, nullptr), {}};
  return new QuorlHSPWriter{ordered, [](void*, Quorl_HSPResults*) { return 0; }, OrderedQueue::run,
                            OrderedQueue::finish, OrderedQueue::free};
}

QuorlTabularFormatData* QuorlTabularFormatDataNew(std::FILE* file, AsnIo* asn_stream,
                                                  const SeqLoc* queries, int32_t kind,
                                                  bool believe_query) {
  auto* tabular = new_record<QuorlTabularFormatData>();
  tabular->file = file;
  tabular->asn_stream = asn_stream;
  tabular->queries = queries;
  tabular->kind = kind;
  tabular->believe_query = believe_query;
  return tabular;
}

int16_t Quorl_TabularFormatDataSetUp(QuorlTabularFormatData* tabular, const CoreSearch& search) {
  const SQuorlOptions& options = *search.options;
  tabular->perform_traceback = options.score_options->gapped;
  tabular->program = options.program;
  tabular->stream = search.hsp_stream;
  tabular->query = search.query;
  tabular->genetic_code = GenCodeSingletonFind(options.db_options->genetic_code);
  tabular->source = QuorlSeqSrcCopy(search.seq_src);
  tabular->query_info = QuorlQueryInfoDup(search.query_info);
  tabular->score_options = options.score_options;
  tabular->ext_options = options.ext_options;
  tabular->hit_options = options.hit_options;
  if (const int16_t status = set_up_unmasked_query(tabular, options.query_options)) return status;
  if (!tabular->perform_traceback) return 0;
  CoreSearch own = search;
  own.seq_src = tabular->source;
  own.query_info = tabular->query_info;
  tabular->made = new SearchRecords;
  const int16_t status = QUORL_GapAlignSetUp(own, tabular->made);
  if (status == 0) {
    tabular->made->gap_align->gap_x_dropoff = tabular->made->ext_params->gap_xdrop_final;
  }
  return status;
}

void QuorlTabularFormatDataClean(QuorlTabularFormatData* tabular) {
  tabular->query_info = QuorlQueryInfoFree(tabular->query_info);
  tabular->unmasked_query = QuorlSequenceBlkFree(tabular->unmasked_query);
  delete std::exchange(tabular->made, nullptr);
  tabular->source = QuorlSeqSrcFree(tabular->source);
}

QuorlTabularFormatData* QuorlTabularFormatDataFree(QuorlTabularFormatData* tabular) {
  if (!tabular) return nullptr;
  QuorlTabularFormatDataClean(tabular);
  Qel_MemFree(tabular);
  return nullptr;
}

void* Quorl_TabularFormatThread(void* argument) {
  auto& tabular = *static_cast<QuorlTabularFormatData*>(argument);
  if (!tabular.queries || !tabular.stream || !tabular.source ||
      (!tabular.file && !tabular.asn_stream)) {
    return nullptr;
  }
  Formatter formatter(tabular);
  void* queue = OrderedQueue::of(QuorlHSPStreamGetWriter(tabular.stream)->data).queue->data;
  Quorl_HSPList* hits = nullptr;
  while (QuorlHSPQueueRead(queue, &hits) == 0) {
    const int16_t status = formatter.add(hits);
    if (status != 0) tabular.status = status;
    hits = Quorl_HSPListFree(hits);
  }
  return nullptr;
}

}  // namespace quorl
