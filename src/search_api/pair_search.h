// Aligns two sequences, or two sets of stretches, with a few everyday settings in place of all the
// options of a search.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

struct Quorl_SummaryReturn;
struct SQuorlOptions;
struct SQuorlSeqalignArray;

enum PairProgram : int32_t {
  kPairUndecided = 100,  // what suits the molecules
  kPairQuorln = 101,
  kPairQuorlp = 102,
  kPairQuorlx = 103,
  kPairTquorln = 104,
  kPairTquorlx = 105,
};

// How the words of nucleotides are chosen: spaced ones find more, long ones are found faster.
enum PairHint : int32_t {
  kSpacedWordsForLong = 0,  // usual ones for queries up to 10,000 letters
  kLongWordsForLong = 1,
  kUsualWords = 2,
};

enum PairHitMode : int32_t { kOneHit = 1, kTwoHits = 2 };  // of words; 0: the program's

struct QUORL_SummaryOptions {
  int32_t hint = kSpacedWordsForLong;
  int32_t program = kPairUndecided;
  uint8_t strand = 3;  // of a nucleotide query: 1 plus, 2 minus, 3 both
  double expect = 10;
  std::string matrix = "BLOSUM62";
  std::string filter = "T";
  int32_t word_size = 0;  // 0: the program's
  bool gapped = true;
  bool greedy = false;  // long words and greedy extension, for nucleotides that hardly differ
  int32_t match = 1, mismatch = -3;
  int32_t gap_open = -1, gap_extend = -1;  // negative: what suits the scores
  int32_t xdrop = 0;                       // of gapped alignments, in bits; 0: the program's
  double db_length = 0;                    // 0: the length of the subject
  int32_t threshold = 0;                   // of neighbouring words; 0: the program's
  int32_t longest_intron = 0;
  int32_t hit_mode = 0;
};

// The search options that the settings stand for, which the caller frees. 0; -1 for an unknown
// program, -2 for an unknown strand, with a message in the summary.
int16_t Quorl_SearchOptionsFromSummaryOptions(const QUORL_SummaryOptions& settings,
                                              const SeqLoc* queries, Quorl_SummaryReturn* summary,
                                              SQuorlOptions** options_out,
                                              const char** program_name = nullptr);

// 0, or a status with messages in the summary. The caller's are the alignments, for each query one
// chain, and the masks that the search used; whether these only kept words from being looked up
// goes to *mask_at_hash.
int16_t QUORL_TwoSeqLocSets(const QUORL_SummaryOptions& settings, const SeqLoc* queries,
                            const SeqLoc* subjects, const ValNode* lower_case,
                            SQuorlSeqalignArray** aligns_out, ValNode** masks_out,
                            bool* mask_at_hash, Quorl_SummaryReturn* summary);
// Two whole sequences. The alignments are null when there are none.
int16_t QUORL_TwoSequencesSearch(const QUORL_SummaryOptions& settings, const Bioseq* first,
                                 const Bioseq* second, SeqAlign** aligns_out);

}  // namespace quorl
