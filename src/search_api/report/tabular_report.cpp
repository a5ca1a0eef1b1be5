#include "search_api/report/tabular_report.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <optional>
#include <string>

#include "objects/alignment.h"
#include "objects/definition_line.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "runtime/text/number_text.h"
#include "runtime/version.h"
#include "search_api/report/aligned_letters.h"
#include "search_api/report/alignment_summary.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/number_format.h"
#include "search_api/report/subject_pruning.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

constexpr size_t kLongestLine = 255;

using AddValue = void(std::string& text, const TabularLine& line, const ScoreTexts& scores);

template <auto kField>
void number(std::string& text, const TabularLine& line, const ScoreTexts&) {
  add_number(text, line.extent.*kField);
}

void identity(std::string& text, const TabularLine& line, const ScoreTexts&) {
  const double percent = 100.0 * line.extent.identities / line.extent.length;
  // Only a perfect match is shown as one.
  add_decimals(text, percent >= 99.995 && percent < 100 ? 99.99 : percent, 2);
}

void mismatches(std::string& text, const TabularLine& line, const ScoreTexts&) {
  add_number(text, line.extent.length - line.extent.gaps - line.extent.identities);
}

struct Column {
  const char* name;
  AddValue* add;
};
constexpr Column kColumns[] = {
    {"Query id", [](auto& text, auto& line, auto&) { text += line.query.value; }},
    {"Subject id", [](auto& text, auto& line, auto&) { text += line.subject.value; }},
    {"% identity", identity},
    {"alignment length", number<&HitColumns::length>},
    {"mismatches", mismatches},
    {"gap openings", number<&HitColumns::gap_openings>},
    {"q. start", number<&HitColumns::query_start>},
    {"q. end", number<&HitColumns::query_end>},
    {"s. start", number<&HitColumns::subject_start>},
    {"s. end", number<&HitColumns::subject_end>},
    {"e-value", [](auto& text, auto&, auto& scores) { text += scores.evalue; }},
    {"bit score", [](auto& text, auto&, auto& scores) { text += scores.bit_score; }},
    {"query seq.", [](auto& text, auto& line, auto&) { text += line.rows.query; }},
    {"subject seq.", [](auto& text, auto& line, auto&) { text += line.rows.subject; }},
};
// The last two are for those who ask for them.
std::span<const Column> columns(bool with_rows) {
  return std::span(kColumns).first(std::size(kColumns) - (with_rows ? 0 : 2));
}

std::string first_word(const char* text) { return std::string(text, strcspn(text, " \t")); }

std::string query_label(const Bioseq* query, bool believe_query) {
  const std::string label = seqid_text(query->id, SEQID_TEXT_FASTA_LONG);
  const char* title = BioseqGetTitle(query);
  if (!label.starts_with("lcl|") || believe_query || !title) return without_local_tag(label);
  return first_word(title);
}

std::string subject_label(const Bioseq* subject, const SeqAlign* align) {
  const Owned<SeqId, SeqIdSetFree> ids(named_ids(subject));
  const std::string label = seqid_text(ids.get(), SEQID_TEXT_FASTA_LONG);
  if (is_unnamed(ids.get())) {
    const char* title = BioseqGetTitle(subject);
    return title ? first_word(title) : label;
  }
  const std::vector<int32_t> kx_numbers = GetUseThisKx(align);
  if (kx_numbers.empty()) return without_local_tag(label);
  const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(definition_lines(subject, kx_numbers));
  return without_local_tag(seqid_text(lines ? lines->seqid : ids.get(), SEQID_TEXT_FASTA_LONG));
}

// Translated hits count by their segments, of which every second one is a gap or a shifted frame.
int32_t count_gap_openings(const SeqAlign& hit) {
  if (hit.segtype == SEGS_STD && hit.type != ALIGN_DIAGS) {
    return int32_t(std::ranges::distance(each(static_cast<const StdSeg*>(hit.segs))) / 2);
  }
  if (hit.segtype != SEGS_DENSEG) return 0;
  const auto* segments = static_cast<const DenseSeg*>(hit.segs);
  return int32_t(std::ranges::count(segments->starts, segments->starts + 2 * segments->numseg, -1));
}

// Counts and positions; nothing when a sequence can't be had.
std::optional<HitColumns> counted(const SeqAlign& hit, ReportedSequences& sequences) {
  const auto pair = aligned_letters(&hit, sequences);
  if (!pair) return std::nullopt;
  const TxAlignSum sum = count_columns(*pair, nullptr);
  HitColumns extent{.length = sum.len,
                    .identities = sum.identical,
                    .gaps = sum.gaps,
                    .gap_openings = count_gap_openings(hit),
                    .query_start = pair->master.from + 1,
                    .query_end = pair->master.to + 1,
                    .subject_start = pair->target.from + 1,
                    .subject_end = pair->target.to + 1};
  if (pair->master.reversed()) std::swap(extent.query_start, extent.query_end);
  if (pair->target.reversed()) std::swap(extent.subject_start, extent.subject_end);
  return extent;
}

// The parts of a discontinuous hit together. As in its pairwise report, what the query has between
// them is a gap.
std::optional<HitColumns> counted_whole(const SeqAlign& hit, ReportedSequences& sequences) {
  if (hit.segtype != SEGS_DISC) return counted(hit, sequences);
  std::optional<HitColumns> whole;
  for (const SeqAlign& part : each(static_cast<const SeqAlign*>(hit.segs))) {
    const std::optional<HitColumns> own = counted(part, sequences);
    if (!own) return std::nullopt;
    if (!whole) {
      whole = own;
      continue;
    }
    const int32_t between = own->query_start - whole->query_end - 1;
    whole->length.value += own->length + between;
    whole->identities.value += own->identities;
    whole->gaps.value += own->gaps + between;
    whole->gap_openings.value += own->gap_openings + (between > 0);
    whole->query_end = own->query_end;
    whole->subject_end = own->subject_end;
  }
  return whole;
}

void print_hit(const SeqAlign& hit, ReportedSequences& sequences, const std::string& query,
               const std::string& subject, std::FILE* file) {
  const std::optional<HitColumns> extent = counted_whole(hit, sequences);
  if (!extent) return;
  int32_t score = 0, number = 1;
  double bit_score = 0, evalue = HUGE_VAL;
  GetBestScoreAndEvalueFromScorePtr(find_score_in_align(&hit), &score, &bit_score, &evalue,
                                    &number);
  const std::string text = tabular_line({.query = query,
                                         .subject = subject,
                                         .extent = *extent,
                                         .evalue = evalue,
                                         .bit_score = bit_score});
  fwrite(text.data(), 1, text.size(), file);
}

std::string query_line(Bioseq* query, bool believe_query) {
  std::string line = "# Query: ";
  if (believe_query) {
    line += without_local_tag(seqid_text(query->id, SEQID_TEXT_FASTA_LONG)) + " ";
  }
  const char* title = BioseqGetTitle(query);
  if (title && *title) {
    line += title;
  } else if (!believe_query) {  // its label in the table
    line += without_local_tag(seqid_text(query->id, SEQID_TEXT_FASTA_LONG));
  }
  return line.substr(0, kLongestLine) + "\n";
}

}  // namespace

std::string without_local_tag(const std::string& label) {
  return label.starts_with("lcl|") ? label.substr(4) : label;
}

std::string tabular_line(const TabularLine& line) {
  const ScoreTexts scores = ScoreAndEvalueToBuffers(line.bit_score, line.evalue, 0);
  std::string text;
  for (const Column& column : columns(!line.rows.query.empty())) {
    column.add(text, line, scores);
    text += '\t';
  }
  text.back() = '\n';
  return text;
}

AlignedRows FillSequenceBuffers(std::span<const BaseRun> runs, const uint8_t* query,
                                const uint8_t* subject, bool turned) {
  const char* letters = turned ? "TGCAYRKMWSVHDBN-" : "ACGTRYMKWSBDHVN-";
  std::string rows[2];
  for (const BaseRun& run : runs) {
    for (int32_t i = 0; i < run.count; ++i) {
      rows[0] += run.of_query ? letters[*query++ & 15] : '-';
      rows[1] += run.of_subject ? letters[*subject++ & 15] : '-';
    }
  }
  if (turned) {
    for (std::string& row : rows) std::ranges::reverse(row);
  }
  return {std::move(rows[0]), std::move(rows[1])};
}

void QuorlPrintTabularResults(const SeqAlign* aligns, Bioseq* query,
                              const TabularSettings& settings, std::FILE* file) {
  ReportedSequences sequences;
  QuorlPrintTabularResults(aligns, query, settings, sequences, file);
}

void QuorlPrintTabularResults(const SeqAlign* aligns, Bioseq* query,
                              const TabularSettings& settings, ReportedSequences& sequences,
                              std::FILE* file) {
  if (!aligns) return;
  const std::string query_text = query_label(query, settings.believe_query);
  const SeqAlign* previous = nullptr;
  std::optional<std::string> subject_text;
  int32_t subjects = 0;
  for (const SeqAlign& align : each(aligns)) {
    if (!previous || !same_subject(previous, &align)) {
      if (++subjects > settings.subjects) return;
      const Bioseq* subject = sequences.subject(TxGetSubjectIdFromSeqAlign(&align));
      subject_text.reset();
      if (subject && subject->id) subject_text = subject_label(subject, &align);
    }
    previous = &align;
    if (!subject_text) continue;
    for (const SeqAlign& hit : hits_of(&align)) {
      print_hit(hit, sequences, query_text, *subject_text, file);
    }
  }
}

int32_t QuorlPrintTabulatedResults(SeqAlign* aligns, const TabularSettings& settings,
                                   bool with_headers, std::FILE* file) {
  int32_t queries = 0;
  for (; aligns; ++queries) {
    const QuorlPruneSapStruct its_aligns = first_query(aligns);
    const Owned<Bioseq, BioseqUnlock> query(BioseqLockById(TxGetQueryIdFromSeqAlign(aligns)));
    if (query && with_headers) {
      PrintTabularOutputHeader(nullptr, query.get(), nullptr, nullptr, 0, settings.believe_query,
                               file);
    }
    if (query) QuorlPrintTabularResults(aligns, query.get(), settings, file);
    aligns = its_aligns.rest();
  }
  return queries;
}

void PrintTabularOutputHeader(const char* database, Bioseq* query, const SeqLoc* queries,
                              const char* program, int32_t iteration, bool believe_query,
                              std::FILE* file) {
  std::string text;
  if (program) {
    std::string name = program;
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return toupper(c); });
    text += "# " + name + " " + QuorlGetVersionNumber() + " [" + QuorlGetReleaseDate() + "]\n";
  }
  if (iteration > 0) {
    text += std::string("# Iteration: ") + Qel_Ltostr(iteration, kCommasWhenLarge) + "\n";
  }
  if (query) {
    text += query_line(query, believe_query);
  } else if (queries && queries->next) {
    text += "# Query: " + std::to_string(std::ranges::distance(each(queries))) + " sequences\n";
  } else if (queries) {
    const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(SeqLocId(queries)));
    if (sequence) text += query_line(sequence.get(), believe_query);
  }
  // However many databases there are, their names stay on the line that is marked as a comment.
  if (database) text += std::string("# Database: ") + database + "\n";
  text += "# Fields: ";
  for (const Column& column : columns(getenv("PRINT_SEQUENCES"))) {
    text += std::string(column.name) + ", ";
  }
  text.replace(text.size() - 2, 2, "\n");
  fwrite(text.data(), 1, text.size(), file);
}

}  // namespace quorl
