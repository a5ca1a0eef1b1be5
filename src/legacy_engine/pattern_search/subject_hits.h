// Scoring the subjects of a pattern search: what stands on both sides of the pattern is aligned,
// and its score decides.
#pragma once

#include <cstdint>
#include <vector>

#include "legacy_engine/pattern_search/occurrences.h"

namespace quorl {

struct GapAlignBlk;

// An occurrence of the pattern in a subject, aligned with one in the query. Positions are 0-based,
// ends exclusive.
struct SeedHit {
  int32_t outside_score;           // of the alignments on both sides of the pattern
  int32_t total_score;             // with that of the pattern itself
  double multiplier;               // chance of the letters that the pattern leaves free with a U
  int32_t match_start, match_end;  // of the pattern in the subject
  int32_t query_start, query_end;  // of the whole alignment
  int32_t subject_start, subject_end;
};

struct SeedSubjectHits {
  int32_t ordinal_id;
  std::vector<SeedHit> hits;  // best first; not empty

  int32_t score() const { return hits.front().outside_score; }
};

// Puts a hit before those of the same score, but for the first of all.
void insert_hit(const SeedHit& hit, std::vector<SeedHit>* hits);
// Best subject first; of equal ones the later in the database.
void quicksort_hits(std::vector<SeedSubjectHits>* subjects);

// A subject of the database: a residue a byte, or four bases.
struct SeedSubject {
  const uint8_t* residues;
  int32_t length;
};
// The subject from its last letter to the first, in a buffer.
SeedSubject reverseSequence(const SeedSubject& subject, bool packed, SeedResidues* buffer);

// Scores subjects against one occurrence in the query. Each thread has its own.
class SeedScorer {
 public:
  // The aligner's costs and scores are used, and its memory.
  SeedScorer(const PatternOccurrence& query, const CompiledPattern& pattern,
             const SeedSearchParams& params, GapAlignBlk* align)
      : query_(query), pattern_(pattern), params_(params), align_(align) {}

  // Replaces `hits` by those above the cutoff. Returns how often the subject has the pattern.
  int64_t get_hits(const SeedSubject& subject, std::vector<SeedHit>* hits);

 private:
  SeedHit align_outside(const PatternOccurrence& subject) const;
  void add_pattern(const PatternOccurrence& subject, SeedHit* hit) const;

  const PatternOccurrence query_;
  const CompiledPattern& pattern_;
  const SeedSearchParams& params_;
  GapAlignBlk* align_;
  std::vector<PatternHit> matches_;
  SeedResidues unpacked_;
};

// Bases as the aligners read them. Sequences that are too long for that end the program.
void unpack_dna_seq(const SeedSubject& subject, SeedResidues* residues);

// How many subjects reach a score outside the pattern by chance, when the pattern comes with this
// probability at each of the database's letters and stands `places` times in the query.
double e_value(int32_t score, double database_length, const SeedSearchParams& params,
               int32_t places, double probability);
// The score that about reaches the e-value.
int32_t eValueFit(double threshold, double database_length, const SeedSearchParams& params,
                  int32_t places, double probability);

}  // namespace quorl
