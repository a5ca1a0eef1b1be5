// Hits as lines of tab-separated columns, and the comment lines above them.
#pragma once

#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <utility>

#include "objects/forward.h"

namespace quorl {

class ReportedSequences;

struct TabularSettings {
  int32_t subjects = 0;  // most subjects for each query
  bool believe_query = false;
};

std::string without_local_tag(const std::string& label);  // "lcl|"

// A field without a default: a record that leaves it out doesn't compile.
template <class T>
struct Required {
  Required(T given) : value(std::move(given)) {}
  operator const T&() const { return value; }
  T value;
};

// The aligned letters of both sequences, with gaps.
struct AlignedRows {
  std::string query, subject;
};

// Positions count from 1; those of a sequence that is read backwards go down.
struct HitColumns {
  Required<int32_t> length, identities, gaps, gap_openings;
  Required<int32_t> query_start, query_end, subject_start, subject_end;
};

// One hit.
struct TabularLine {
  Required<std::string> query, subject;  // their labels
  HitColumns extent;
  Required<double> evalue, bit_score;
  AlignedRows rows = {};  // two more columns, or nothing
};
std::string tabular_line(const TabularLine& line);

// Letters of both sequences against each other, or of one against a gap.
struct BaseRun {
  bool of_query, of_subject;
  int32_t count;
};
// The aligned bases. Codes are those of the engine's nucleotides; with `turned` the rows show the
// other strand of both sequences.
AlignedRows FillSequenceBuffers(std::span<const BaseRun> runs, const uint8_t* query,
                                const uint8_t* subject, bool turned);

// The hits of one query. Many queries in a row may share the reader of the sequences: often they
// have hits in the same subject.
void QuorlPrintTabularResults(const SeqAlign* aligns, Bioseq* query,
                              const TabularSettings& settings, std::FILE* file);
void QuorlPrintTabularResults(const SeqAlign* aligns, Bioseq* query,
                              const TabularSettings& settings, ReportedSequences& sequences,
                              std::FILE* file);
// Those of several queries, which follow each other in the chain, each under comment lines of its
// own if wanted. Gives the number of queries.
int32_t QuorlPrintTabulatedResults(SeqAlign* aligns, const TabularSettings& settings,
                                   bool with_headers, std::FILE* file);

// Whatever is null or 0 has no line. Several locations stand for as many queries.
void PrintTabularOutputHeader(const char* database, Bioseq* query, const SeqLoc* queries,
                              const char* program, int32_t iteration, bool believe_query,
                              std::FILE* file);

}  // namespace quorl
