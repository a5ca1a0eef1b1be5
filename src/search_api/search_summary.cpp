#include "search_api/search_summary.h"

#include <cmath>
#include <cstdarg>

#include "runtime/record.h"
#include "runtime/text/text.h"
#include "search_api/footer_lines.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/stats/score_block.h"

namespace quorl {

namespace {

QuorlKAParameters parameters_of(const Quorl_KarlinBlk& block, bool gapped) {
  return {block.Lambda, block.K, block.H, gapped ? block.paramC : 0.0};
}

// The parameters of the first context that has any; -1 throughout when none has.
QuorlKAParameters* find_parameters(std::span<const Quorl_KarlinBlk> blocks,
                                   const QuorlQueryInfo* query_info, bool gapped) {
  if (blocks.empty()) return nullptr;
  auto* parameters = new_record<QuorlKAParameters>();
  *parameters = {-1.0, -1.0, -1.0, -1.0};
  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    if (!query_info->contexts[i].valid) continue;
    *parameters = parameters_of(blocks[i], gapped);
    break;
  }
  return parameters;
}

int64_t sum_of_lengths(const QuorlSeqSrc* source) {
  int64_t sum = 0;
  QuorlSeqSrcIterator* iterator = QuorlSeqSrcIteratorNew();
  for (int32_t oid; (oid = QuorlSeqSrcIteratorNext(source, iterator)) >= 0;) {
    sum += QuorlSeqSrcGetSeqLen(source, &oid);
  }
  QuorlSeqSrcIteratorFree(iterator);
  return sum;
}

QuorlDatabaseStats* database_statistics(QuorlProgramNumber program,
                                        const QuorlEffectiveLengthsOptions* options,
                                        const QuorlQueryInfo* query_info,
                                        const QuorlSeqSrc* source) {
  auto* stats = new_record<QuorlDatabaseStats>();
  stats->dblength = options->db_total_length;
  if (stats->dblength == 0) stats->dblength = QuorlSeqSrcGetTotLen(source);
  if (stats->dblength == 0) stats->dblength = sum_of_lengths(source);
  if (Quorl_SubjectIsTranslated(program) || program == kRpsTquorln) stats->dblength /= 3;
  stats->dbnum =
      options->db_sequence_count ? options->db_sequence_count : QuorlSeqSrcGetNumSeqs(source);
  const bool one_query = query_info->last_context < int32_t(QUORL_GetNumberOfContexts(program));
  if (!one_query) return stats;

  const QuorlContextInfo& context = query_info->contexts[query_info->first_context];
  stats->qlen = context.query_length;
  stats->length_adjustment = context.length_adjustment;
  stats->eff_qlen = stats->qlen - stats->length_adjustment;
  stats->eff_searchsp = context.search_space;
  stats->eff_dblength = stats->dblength;
  if (options->db_total_length == 0) {
    stats->eff_dblength -= int64_t(stats->dbnum) * stats->length_adjustment;
  }
  const bool set_by_user = options->search_space_count > 0 && options->search_spaces[0] != 0;
  stats->eff_searchsp_used = set_by_user ? options->search_spaces[0] : stats->eff_searchsp;
  return stats;
}

QuorlQuerySpace* spaces_of_queries(const QuorlQueryInfo* query_info,
                                   std::span<const Quorl_KarlinBlk> blocks) {
  auto* spaces = new_array<QuorlQuerySpace>(static_cast<size_t>(query_info->query_count));
  for (int32_t i = query_info->last_context; i >= query_info->first_context; --i) {
    const QuorlContextInfo& context = query_info->contexts[i];
    if (!context.valid) continue;
    spaces[context.query_index] = {
        context.length_adjustment, context.search_space,
        blocks.empty() ? QuorlKAParameters{} : parameters_of(blocks[i], false)};
  }
  return spaces;
}

QuorlSearchParameters* Quorl_SearchParamsFill(QuorlProgramNumber program,
                                              const QuorlScoringOptions* score_options,
                                              const LookupTableOptions* lookup_options,
                                              const QuorlInitialWordOptions* word_options,
                                              const QuorlHitSavingOptions* hit_options,
                                              const char* filter) {
  auto* parameters = new_record<QuorlSearchParameters>();
  if (compares_nucleotides(program)) {
    parameters->match = score_options->reward;
    parameters->mismatch = score_options->penalty;
  } else {
    parameters->matrix = Qel_StringSave(score_options->matrix);
  }
  if (score_options->gapped) {
    parameters->gapped_search = true;
    parameters->gap_open = score_options->gap_open;
    parameters->gap_extension = score_options->gap_extend;
  }
  parameters->filter_string = Qel_StringSave(filter ? filter : "F");
  parameters->expect = hit_options->expect_value;
  parameters->pattern = Qel_StringSave(lookup_options->pattern);
  parameters->threshold = lookup_options->threshold;
  parameters->window_size = word_options->window;
  return parameters;
}

template <class T>
T* copy_of(const T* record) {
  return static_cast<T*>(record ? Qel_MemDup(record, sizeof(T)) : nullptr);
}

QuorlSearchParameters* copy_parameters(const QuorlSearchParameters* parameters) {
  QuorlSearchParameters* copy = copy_of(parameters);
  if (!copy) return nullptr;
  for (char** text : {&copy->filter_string, &copy->matrix, &copy->pattern, &copy->entrez_query}) {
    *text = Qel_StringSave(*text);
  }
  return copy;
}

double bits(double score, double lambda) { return score * lambda / std::log(2.0); }
double bits(double score, const QuorlKAParameters* parameters) {
  return (score * parameters->lambda - std::log(parameters->k)) / std::log(2.0);
}

void add_counters(FooterLines& lines, const Quorl_SummaryReturn* summary) {
  const QuorlSearchParameters* parameters = summary->search_params;
  const Quorl_Diagnostics* counters = summary->diagnostics;
  if (!counters) return;
  if (const QuorlUngappedStats* ungapped = counters->ungapped_stats) {
    lines.add_number("Number of Hits to DB: ", ungapped->lookup_hits);
    if (ungapped->extensions) lines.add("Number of extensions: %ld", long(ungapped->extensions));
    if (ungapped->good_extensions) {
      lines.add("Number of successful extensions: %ld", long(ungapped->good_extensions));
    }
  }
  if (const QuorlGappedStats* gapped = counters->gapped_stats) {
    lines.add(parameters->expect <= 0.1 ? "Number of sequences better than %3.1e: %ld"
                                        : "Number of sequences better than %4.1f: %ld",
              parameters->expect, long(gapped->subjects_with_hsps));
    if (parameters->gapped_search) {
      if (gapped->subjects_to_gapped) {
        lines.add("Number of HSP's better than %4.1f without gapping: %ld", parameters->expect,
                  long(gapped->subjects_to_gapped));
      }
      lines.add("Number of HSP's gapped: %ld", long(gapped->gapped_extensions));
      lines.add("Number of HSP's successfully gapped: %ld", long(gapped->good_hsps));
    }
  }
}

void add_lengths(FooterLines& lines, const QuorlDatabaseStats* stats) {
  const bool one_query = stats->qlen > 0;
  if (one_query) lines.add("Length of query: %ld", long(stats->qlen));
  lines.add_number("Length of database: ", stats->dblength);
  if (!one_query) return;
  lines.add("Length adjustment: %ld", long(stats->length_adjustment));
  lines.add("Effective length of query: %ld", long(stats->eff_qlen));
  lines.add_number("Effective length of database: ", stats->eff_dblength);
  lines.add("Effective search space: %8.0f", double(stats->eff_searchsp));
  lines.add("Effective search space used: %8.0f", double(stats->eff_searchsp_used));
}

void add_cutoffs(FooterLines& lines, const Quorl_SummaryReturn* summary) {
  const QuorlReturnCutoffs* cutoffs =
      summary->diagnostics ? summary->diagnostics->cutoffs : nullptr;
  const QuorlKAParameters* ungapped = summary->ka_params;
  const QuorlKAParameters* gapped = summary->ka_params_gap;
  if (!cutoffs) return;
  const bool is_gapped = summary->search_params->gapped_search && gapped;
  auto add_drop = [&](const char* label, int32_t drop, const QuorlKAParameters* parameters) {
    lines.add("%s: %ld (%4.1f bits)", label, long(drop), bits(drop, parameters->lambda));
  };
  auto add_score = [&](const char* label, int32_t score, const QuorlKAParameters* parameters) {
    if (score) lines.add("%s: %ld (%4.1f bits)", label, long(score), bits(score, parameters));
  };
  if (cutoffs->ungapped_xdrop && ungapped) add_drop("X1", cutoffs->ungapped_xdrop, ungapped);
  if (is_gapped) {
    add_drop("X2", cutoffs->gapped_xdrop, gapped);
    add_drop("X3", cutoffs->gapped_xdrop_final, gapped);
    if (ungapped) add_score("S1", cutoffs->ungapped_cutoff, ungapped);
  }
  const QuorlKAParameters* final = is_gapped ? gapped : ungapped;
  if (final) add_score("S2", cutoffs->gapped_cutoff, final);
}

}  // namespace

Quorl_SummaryReturn* Quorl_SummaryReturnNew() { return new_record<Quorl_SummaryReturn>(); }

void Quorl_SummaryReturnClean(Quorl_SummaryReturn* summary) {
  if (!summary) return;
  if (QuorlSearchParameters* parameters = summary->search_params) {
    Qel_MemFree(parameters->filter_string);
    Qel_MemFree(parameters->matrix);
    Qel_MemFree(parameters->pattern);
    Qel_MemFree(parameters->entrez_query);
    Qel_MemFree(parameters);
  }
  Qel_MemFree(summary->ka_params);
  Qel_MemFree(summary->ka_params_gap);
  Qel_MemFree(summary->db_stats);
  Qel_MemFree(summary->query_spaces);
  Quorl_DiagnosticsFree(summary->diagnostics);
  SQuorlMessageFree(summary->error);
  SPHIQueryInfoFree(summary->pattern_info);
  *summary = {};
}

Quorl_SummaryReturn* Quorl_SummaryReturnFree(Quorl_SummaryReturn* summary) {
  Quorl_SummaryReturnClean(summary);
  Qel_MemFree(summary);
  return nullptr;
}

int16_t Quorl_SummaryReturnFill(const SQuorlOptions& options, const QuorlScoreBlk* sbp,
                                const QuorlQueryInfo* query_info, const QuorlSeqSrc* source,
                                Quorl_Diagnostics** diagnostics, Quorl_SummaryReturn* summary) {
  if (!summary || !sbp || !query_info) return -1;
  summary->ka_params = find_parameters(sbp->kbp, query_info, false);
  summary->ka_params_gap = find_parameters(sbp->kbp_gap, query_info, true);
  summary->db_stats =
      database_statistics(options.program, options.eff_len_options, query_info, source);
  summary->query_spaces = spaces_of_queries(query_info, sbp->kbp);
  summary->search_params =
      Quorl_SearchParamsFill(options.program, options.score_options, options.lookup_options,
                             options.word_options, options.hit_options, options.asked_filter);
  if (diagnostics) summary->diagnostics = std::exchange(*diagnostics, nullptr);
  if (Quorl_ProgramIsPhiQuorl(options.program)) {
    summary->pattern_info = SPHIQueryInfoCopy(query_info->pattern_info);
  }
  return 0;
}

int16_t Quorl_SummaryReturnUpdate(const Quorl_SummaryReturn* batch, Quorl_SummaryReturn** total) {
  if (!batch) return 0;
  if (!total) return -1;
  Quorl_Diagnostics* counters = nullptr;
  if (*total) {
    counters = std::exchange((*total)->diagnostics, nullptr);
    Quorl_SummaryReturnClean(*total);
  } else {
    *total = Quorl_SummaryReturnNew();
  }
  if (!counters) counters = Quorl_DiagnosticsInit();
  if (batch->diagnostics) Quorl_DiagnosticsUpdate(counters, batch->diagnostics);
  (*total)->ka_params = copy_of(batch->ka_params);
  (*total)->ka_params_gap = copy_of(batch->ka_params_gap);
  (*total)->db_stats = copy_of(batch->db_stats);
  (*total)->search_params = copy_parameters(batch->search_params);
  (*total)->diagnostics = counters;
  (*total)->error = SQuorlMessageDup(batch->error);
  (*total)->pattern_info = SPHIQueryInfoCopy(batch->pattern_info);
  return 0;
}

char* Quorl_GetParametersBuffer(QuorlProgramNumber program, const Quorl_SummaryReturn* summary) {
  if (!summary || !summary->search_params || !summary->db_stats) return nullptr;
  const QuorlSearchParameters* parameters = summary->search_params;
  FooterLines lines;
  if (compares_nucleotides(program)) {
    lines.add("Matrix: quorln matrix:%d %d", parameters->match, parameters->mismatch);
  } else if (parameters->matrix) {
    lines.add("Matrix: %s", parameters->matrix);
  }
  if (parameters->gapped_search) {
    lines.add("Gap Penalties: Existence: %ld, Extension: %ld", long(parameters->gap_open),
              long(parameters->gap_extension));
  }
  lines.add("Number of Sequences: %ld", long(summary->db_stats->dbnum));
  add_counters(lines, summary);
  add_lengths(lines, summary->db_stats);
  if (parameters->threshold != 0) {
    const bool is_whole = parameters->threshold == std::floor(parameters->threshold);
    lines.add("Neighboring words threshold: %.*f", is_whole ? 0 : 2, parameters->threshold);
  }
  if (parameters->window_size) {
    lines.add("Window for multiple hits: %ld", long(parameters->window_size));
  }
  add_cutoffs(lines, summary);
  return Qel_StringSave(lines.text().c_str());
}

}  // namespace quorl
