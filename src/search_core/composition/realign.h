// Aligns the matches of one subject again, with scores fitted to the compositions of the pair.
//
// Both search engines use it: each reaches its sequences and its gapped aligner through the
// operations of Quorl_RedoAlignOps.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "search_core/composition/local_score.h"
#include "search_core/composition/matrix_adjust.h"
#include "search_core/hsp/aligned_area.h"

namespace quorl {

// One match, in the positions of the concatenated queries and of the subject (its frame when it is
// translated); ends are exclusive, scores in scaled units.
struct QuorlCompo_Alignment {
  int32_t score;
  QuorlCompo_AdjustRule rule;  // kRuleNone before it is realigned
  int32_t query_index;
  int32_t query_start, query_end;
  int32_t subject_start, subject_end;
  int32_t frame;     // 0 for a protein subject
  void* context;     // the engine's: what the match came from, or its new traceback
  int32_t part = 0;  // of a realigned match: what it was made from, in RealignWorkspace::parts
};

struct QuorlCompo_Residues {
  const uint8_t* data;  // the byte before it can be read too
  int32_t length;
};

struct QuorlCompo_QueryEntry {
  int32_t origin;  // in the concatenated queries
  QuorlCompo_Residues residues;
  Quorl_ResidueComposition composition;
  double search_space;       // effective
  int32_t cutoff_score = 1;  // lowest one of a realigned match; without letters it scores nothing
};

struct QuorlCompo_Range {
  int32_t begin, end;
  int32_t frame;
};

// What an alignment is made from: one whole query and a stretch of the subject.
struct QuorlCompo_Window {
  int32_t query_index;
  const QuorlCompo_QueryEntry* query;
  QuorlCompo_Range subject_range;
  bool is_masked;               // whether low complexity is hidden
  QuorlCompo_Residues subject;  // the residues of that range
};

struct QuorlCompo_GapCosts {
  int32_t gap_open;
  int32_t gap_extend;
  int32_t x_dropoff;
};

struct Quorl_RedoAlignParams {
  Quorl_MatrixInfo matrix_info;
  QuorlCompo_GapCosts gap_costs;
  CompositionMode mode;
  bool subject_translated;
  bool with_p_value;     // also rate how unlike the compositions are
  bool link;             // matches will be linked by sum statistics: judge scores, not e-values
  double cutoff_evalue;  // of the Smith-Waterman method when matches are not linked
  ScoreLambda score_lambda;
};

// What the realignment asks of a search engine about the subject that it has in hand. Statuses are
// 0 or a failure, which ends the realignment of the subject.
class Quorl_RedoAlignOps {
 public:
  virtual ~Quorl_RedoAlignOps() = default;

  // Fetches window->subject, which stays until the next call. Residues that are to be masked aren't
  // when `may_be_near_identical` and the match shows that the sequences are.
  virtual int32_t get_subject_range(QuorlCompo_Window* window, const QuorlCompo_Alignment& match,
                                    bool may_be_near_identical) = 0;

  // Aligns a match again by the x-drop method, with the letters of an area of the window. False
  // when there is no alignment, or nothing of the match in the area.
  virtual bool realign_with_xdrop(const QuorlCompo_Window& window, const AlignedArea& area,
                                  const QuorlCompo_Alignment& match, QuorlCompo_AdjustRule rule,
                                  const QuorlCompo_GapCosts& gap_costs,
                                  QuorlCompo_Alignment* realigned) = 0;

  // Makes the alignment whose score and ends (first and last letters, in the window) are known.
  virtual int32_t extend_sw_alignment(const QuorlCompo_Window& window, const LocalScore& start,
                                      const LocalScore& end, QuorlCompo_AdjustRule rule,
                                      const QuorlCompo_GapCosts& gap_costs,
                                      QuorlCompo_Alignment* alignment) = 0;

  // Whether the query's hit list would take the subject with such a match.
  virtual bool would_keep_subject(int32_t query_index, double evalue, int32_t score) = 0;

  virtual void free_traceback(void* context) = 0;
};

// What one thread needs; it grows to the largest subject and is used again.
struct RealignWorkspace {
  struct Window {
    int32_t query_index;
    QuorlCompo_Range subject_range;
    int32_t first_match;  // in match_order
    int32_t match_count;
  };

  // What becomes one alignment: a match, or a part of it that the others leave. It may use the
  // letters of one of the areas.
  struct MatchPart {
    int32_t match;
    AreaChoice areas;
  };

  SQuorlScoreMatrix* matrix = nullptr;  // receives the adjusted scores; the engine aligns with it
  Quorl_CompositionWorkspace composition;

  // Results: the new matches of all queries, the newest last, and how the last pair was adjusted.
  std::vector<QuorlCompo_Alignment> realigned;
  AdjustedPair pair;

  std::vector<Window> windows;
  std::vector<int32_t> match_order;
  std::vector<MatchPart> parts;  // of the window's matches
  Quorl_ForbiddenRanges forbidden;
  LocalScoreWorkspace local_score;
};

// Matches of one subject to the queries of `incoming`, by x-drop alignment from the old matches.
// `lambda` belongs to the scaled scores, `subject_length` counts nucleotides when the subject is
// translated. On failure no result is left.
int32_t Quorl_RedoOneMatch(const Quorl_RedoAlignParams& params,
                           std::span<const QuorlCompo_QueryEntry> queries,
                           std::span<const QuorlCompo_Alignment> incoming, double lambda,
                           int32_t subject_length, Quorl_RedoAlignOps* engine,
                           RealignWorkspace* workspace);

// The same by exhaustive local alignment, which owes the old matches only where to look.
int32_t Quorl_RedoOneMatchSmithWaterman(const Quorl_RedoAlignParams& params,
                                        std::span<const QuorlCompo_QueryEntry> queries,
                                        std::span<const QuorlCompo_Alignment> incoming,
                                        double lambda, double logK, int32_t subject_length,
                                        Quorl_RedoAlignOps* engine, RealignWorkspace* workspace);

}  // namespace quorl
