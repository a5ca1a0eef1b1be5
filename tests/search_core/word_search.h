// The word stage of a search by itself, for tests and benchmarks: queries as letters in, word hits
// and initial hits out.
#pragma once

#include <cstdint>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "search_core/engine/locations.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/program_kind.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/extend/hits/nucleotide_hits.h"
#include "search_core/extend/hits/protein_hits.h"
#include "search_core/lookup/lookup_table.h"
#include "search_core/lookup/packed_bases.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"

namespace quorl::testing {

using Letters = std::vector<uint8_t>;

inline Letters encode_letters(const std::string& text, bool is_protein) {
  Letters letters;
  for (const unsigned char c : text) {
    letters.push_back(is_protein ? AMINOACID_TO_ZORVSTDAA[c] : IUPACNA_TO_QUORLNA[c]);
  }
  return letters;
}

// Works on its own copy, so the caller's bases stay as they were. Codes 0 to 3 pair up as 3 minus
// the code, so {0, 0, 1} is turned round to {1, 0, 0} and becomes {2, 3, 3}; codes from 4 up keep
// their value.
inline Letters reverse_complement(Letters bases) {
  std::reverse(bases.begin(), bases.end());
  for (uint8_t& base : bases) {
    if (base < 4) base = 3 - base;
  }
  return bases;
}

// Random sequences of a search's alphabet, the same for each seed.
class RandomLetters {
 public:
  RandomLetters(bool is_protein, unsigned seed) : is_protein_(is_protein), generator_(seed) {}

  // Gives 0 to limit - 1, so the limit must be above zero. A draw advances the one generator, so
  // adding or reordering calls changes what is drawn later.
  int32_t below(int32_t limit) { return static_cast<int32_t>(generator_() % limit); }
  uint8_t letter() {
    // Thirty letters, to match below(30): the twenty amino acids, nine repeats that make some
    // likelier (L and A have three places each), and one X.
    static constexpr char kAminoAcids[] = "ACDEFGHIKLMNPQRSTVWYLLAASGVEKX";
    return is_protein_ ? AMINOACID_TO_ZORVSTDAA[static_cast<uint8_t>(kAminoAcids[below(30)])]
                       : static_cast<uint8_t>(below(4));
  }
  Letters sequence(int32_t length) {
    Letters letters(length);
    for (uint8_t& c : letters) c = letter();
    return letters;
  }
  // A copy of a stretch of `from` in which about one letter in `rarity` is changed.
  Letters relative(const Letters& from, int32_t start, int32_t length, int32_t rarity) {
    Letters letters(from.begin() + start, from.begin() + start + length);
    for (uint8_t& c : letters) {
      // The new letter is drawn from the whole alphabet and may equal the old one; with four
      // bases, about a quarter of the draws change nothing.
      if (below(rarity) == 0) c = letter();
    }
    return letters;
  }

 private:
  bool is_protein_;
  std::mt19937 generator_;
};

struct WordOutcome {
  std::vector<QuorlInitialHit> hits;
  QuorlUngappedStats stats;
};

// Set the options, then call build().
class WordSearch {
 public:
  LookupTableOptions lookup = {};
  QuorlInitialWordOptions word = {};
  // The first context's drop; context i gets xdrop + i * xdrop_step, so 16 with a step of 2 gives
  // 16, 18, 20.
  int32_t xdrop;
  int32_t xdrop_step = 0;  // from each context to the next
  int32_t cutoff;
  std::vector<SSeqRange> masked;  // of the concatenated queries, for the lookup alone
  int32_t threads = 1;            // that share a subject
  SubjectIndexes* subject_indexes = nullptr;

  // Lays out one buffer with a sentinel in front and one behind each context, a nucleotide query
  // giving two contexts, itself and its reverse complement. Nucleotide queries of four and three
  // bases give contexts at offsets 0, 5, 10 and 14 and a length of 17, which counts the sentinels
  // between contexts but not the outer two.
  WordSearch(bool is_protein, const std::vector<Letters>& queries) : is_protein_(is_protein) {
    const uint8_t sentinel = is_protein ? kProtSentinel : kNuclSentinel;
    buffer_.push_back(sentinel);
    for (const Letters& query : queries) {
      add_context(query, sentinel);
      if (!is_protein) add_context(reverse_complement(query), sentinel);
    }
    info_.last_context = static_cast<int32_t>(contexts_.size()) - 1;
    info_.query_count = static_cast<int32_t>(queries.size());
    // Taken once the vectors are full, since a later push_back could move their storage.
    info_.contexts = contexts_.data();
    query_.sequence = buffer_.data() + 1;
    query_.length = static_cast<int32_t>(buffer_.size()) - 2;

    if (is_protein) {
      lookup = {11.0, eProteinTable, 3, 0, 0, nullptr, kQuorlp};
      word = {22.0, 40, 0, 7.0, kQuorlp};
      xdrop = 16;
      cutoff = 41;
    } else {
      lookup = {0.0, eStandardNaTable, 11, 0, 0, nullptr, kQuorln};
      word = {25.0, 0, 0, 20.0, kQuorln};
      xdrop = 11;
      cutoff = 15;
    }
    sbp_ = std::make_unique<QuorlScoreBlk>(is_protein ? kZorvstdaa : kQuorlna,
                                           static_cast<int32_t>(contexts_.size()));
    sbp_->matrix_name = is_protein ? "BLOSUM62" : "";
    // build() writes the same 1 and -3 into the packed scores, so the two places have to change
    // together.
    sbp_->match_reward = 1;
    sbp_->mismatch_penalty = -3;
    Quorl_ScoreBlkMatrixFill(sbp_.get(), nullptr);
  }
  ~WordSearch() {
    LookupTableWrapFree(wrap_);
    QuorlExtendWordFree(extend_word_);
    QUORL_InitHitListFree(init_hits_);
  }

  // Runs once for each object: the packed scores are added onto the zeros in params_, so a second
  // run would double them. The order matters, as the pairs are sized from the finished table and
  // the extension state is made from the finished parameters.
  void build() {
    QuorlSeqLoc* segments = nullptr;
    for (const SSeqRange& range : unmasked()) QuorlSeqLocNew(&segments, range.left, range.right);
    char only_for_lookup[] = "m D";
    const QuorlQuerySetUpOptions query_options = {nullptr, only_for_lookup, 3, 1};
    LookupTableWrapInit(&query_, &lookup, masked.empty() ? nullptr : &query_options, segments,
                        sbp_.get(), &wrap_, nullptr, nullptr, subject_indexes);
    QuorlSeqLocFree(segments);

    cutoffs_.clear();
    for (int32_t drop = xdrop; cutoffs_.size() < contexts_.size(); drop += xdrop_step) {
      cutoffs_.push_back({drop, drop, cutoff, static_cast<int32_t>(0.6 * cutoff)});
    }
    // Points at the public member, so later changes to `word` show through params_, while the
    // cutoffs are fixed here.
    params_.options = &word;
    params_.context_cutoffs = cutoffs_.data();
    params_.cutoff_min = cutoff;
    params_.ungapped_extension = true;
    for (int32_t i = 0; i < 256; ++i) {
      for (int32_t shift = 0; shift < 8; shift += 2) {
        // Each of the byte's four bit pairs counts 1 if it is zero and -3 if not: 0 scores 4, 16
        // scores 0, and 5 scores -4.
        params_.packed_score_table[i] += (i >> shift & 3) == 0 ? 1 : -3;
      }
    }
    init_hits_ = QUORL_InitHitListNew();
    pairs_.resize(GetOffsetArraySize(wrap_));
    use_diagonal_hash(false);
  }

  // The stretches of the concatenated queries whose words are looked up.
  std::vector<SSeqRange> unmasked() const {
    std::vector<SSeqRange> stretches;
    for (const QuorlContextInfo& context : contexts_) {
      int32_t start = context.query_offset;
      const int32_t end = start + context.query_length;
      for (const SSeqRange& range : masked) {
        // Both ends of a range count. The ranges have to ascend, and one that crosses the
        // context's edge is passed over. For a context at 0 to 9, masking 3 to 5 leaves 0 to 2 and
        // 6 to 9; masking 0 to 9 leaves nothing.
        if (range.left < start || range.right >= end) continue;
        if (range.left > start) stretches.push_back({start, range.left - 1});
        start = range.right + 1;
      }
      if (start < end) stretches.push_back({start, end - 1});
    }
    return stretches;
  }

  // For nucleotides; the diagonals are forgotten.
  void use_diagonal_hash(bool use) {
    // The flag is set first because the new state is made from params_.
    params_.use_diag_hash = use;
    QuorlExtendWordFree(extend_word_);
    QuorlExtendWordNew(query_.length, &params_, &extend_word_);
  }

  // Nucleotide subjects are given packed.
  const std::vector<QuorlInitialHit>& find(const uint8_t* subject, int32_t length,
                                           QuorlUngappedStats* stats) {
    QuorlSequenceBlk block = {};
    block.sequence = const_cast<uint8_t*>(subject);
    block.length = length;
    block.ordinal_id = next_subject_++;
    // The list is reused, so the reference returned below shows one subject's hits and is
    // overwritten by the next search.
    QuorlInitHitListReset(init_hits_);
    // Set at each search because use_diagonal_hash() replaces the whole state.
    extend_word_->thread_count = threads;
    const WordFinderRoutine finder = is_protein_ ? &QuorlAaWordFinder : &QuorlNaWordFinder;
    finder(input(pairs_), &block, init_hits_, stats);
    return init_hits_->hits;
  }

  // For proteins: false where a row is not faster.
  bool find_in_row(const QuorlSequenceBlk& row, QuorlInitHitList* hits, WordHitCounts* counts) {
    return find_hits_in_row(input({}), row, hits, counts);
  }

  // As if another subject had been searched.
  void skip_subject(int32_t length) { Quorl_ExtendWordExit(extend_word_, length); }

  WordOutcome find(const Letters& subject) {
    WordOutcome outcome = {};
    const int32_t length = static_cast<int32_t>(subject.size());
    if (is_protein_) {
      Letters framed = {kProtSentinel};
      framed.insert(framed.end(), subject.begin(), subject.end());
      framed.push_back(kProtSentinel);
      outcome.hits = find(framed.data() + 1, length, &outcome.stats);
    } else {
      const Letters packed = pack(subject);
      outcome.hits = find(packed.data(), length, &outcome.stats);
    }
    return outcome;
  }

  static Letters pack(const Letters& bases) {
    Letters packed(bases.size() / kBasesPerByte + 1);
    for (size_t i = 0; i < bases.size(); ++i) {
      // The first base takes the highest bits: {0, 1, 2, 3} becomes 27. The mask cuts codes above
      // 3 to two bits, so 15 is stored as 3.
      packed[i / kBasesPerByte] |= (bases[i] & 3) << (6 - 2 * (i % kBasesPerByte));
    }
    return packed;
  }

  const QuorlSequenceBlk& query() const { return query_; }
  const QuorlQueryInfo& query_info() const { return info_; }
  const std::vector<QuorlContextInfo>& contexts() const { return contexts_; }
  const QuorlInitialWordParameters& parameters() const { return params_; }
  const LookupTableWrap* table() const { return wrap_; }
  const QuorlScoreBlk& score_block() const { return *sbp_; }
  const SQuorlScoreMatrix& matrix() const { return sbp_->matrix; }

  // Where the query that has this offset begins and ends.
  std::pair<int32_t, int32_t> query_around(int32_t offset) const {
    const auto is_behind = [offset](const auto& context) { return context.query_offset > offset; };
    const auto next = std::ranges::find_if(contexts_, is_behind);
    // The context before the first one that starts beyond the offset holds it, so a sentinel
    // counts with the context in front of it. The offset may not be negative, or std::prev would
    // leave the vector. With nucleotide queries of four and three bases, offset 6 gives {0, 9}:
    // both strands, the end excluded.
    const int32_t query = std::prev(next)->query_index;
    const auto own = [query](const auto& context) { return context.query_index == query; };
    const auto first = std::ranges::find_if(contexts_, own);
    const auto last = std::prev(std::find_if_not(first, contexts_.end(), own));
    return {first->query_offset, last->query_offset + last->query_length};
  }

 private:
  WordFinderInput input(std::span<QuorlWordHit> room) {
    return {&query_, &info_, wrap_, sbp_->matrix, &params_, extend_word_, room};
  }

  void add_context(const Letters& letters, uint8_t sentinel) {
    QuorlContextInfo context = {};
    context.query_offset = static_cast<int32_t>(buffer_.size()) - 1;
    context.query_length = static_cast<int32_t>(letters.size());
    // Both strands of a nucleotide query share its index: contexts 0 and 1 give 0, 2 and 3 give 1.
    context.query_index = static_cast<int32_t>(contexts_.size()) / (is_protein_ ? 1 : 2);
    context.valid = true;
    contexts_.push_back(context);
    buffer_.insert(buffer_.end(), letters.begin(), letters.end());
    buffer_.push_back(sentinel);
  }

  bool is_protein_;
  Letters buffer_;
  std::vector<QuorlContextInfo> contexts_;
  QuorlQueryInfo info_ = {};
  QuorlSequenceBlk query_ = {};
  // Makes the class impossible to copy, which keeps the raw pointers below with one owner.
  std::unique_ptr<QuorlScoreBlk> sbp_;
  LookupTableWrap* wrap_ = nullptr;
  std::vector<QuorlUngappedCutoffs> cutoffs_;
  QuorlInitialWordParameters params_ = {};
  QuorlExtendWord* extend_word_ = nullptr;
  QuorlInitHitList* init_hits_ = nullptr;
  int32_t next_subject_ = 0;
  std::vector<QuorlWordHit> pairs_;
};

}  // namespace quorl::testing
