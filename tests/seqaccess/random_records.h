// Random sequences and nested locations on them, with the letters that they must give.
#pragma once

#include <algorithm>
#include <random>
#include <string>
#include <vector>

#include "runtime/lists/value_node.h"
#include "seqaccess/residues/convert.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"

namespace quorl {

using testing::reverse_complement;

// The location is a bare pointer that whoever receives it has to free or hand on to a chain.
struct LocatedLetters {
  SeqLoc* location;
  std::string letters;
};

// Draws from a generator with a given seed, so a failing run can be repeated. At least one
// sequence must be added before location() or add_segmented() is called, because intervals are
// drawn from the sequences listed so far.
class RandomRecords {
 public:
  explicit RandomRecords(uint32_t seed) : random_(seed) {}

  // Gives 0 to limit - 1. The limit must be above zero, since it is used as a divisor.
  int32_t below(int32_t limit) { return int32_t(random_() % uint32_t(limit)); }

  std::string bases(int32_t length, std::string_view alphabet = "ACGT") {
    std::string text(length, ' ');
    for (char& c : text) c = alphabet[below(int32_t(alphabet.size()))];
    return text;
  }

  // Adds a sequence in a stored alphabet; the next locations may lie on it.
  void add(int32_t length, uint8_t stored) {
    const std::string id = "lcl|random" + std::to_string(sequences_.size());
    // Outside SEQCODE_ZORV2NA, 16 of the 27 letters to draw from are plain bases and 11 are
    // ambiguous ones.
    const std::string letters =
        bases(length, stored == SEQCODE_ZORV2NA ? "ACGT" : "ACGTACGTACGTACGTNRYKMSWBVDH");
    OwnedEntry entry = make_sequence(id.c_str(), letters);
    BioseqConvert(sequence_of(entry), stored);
    sequences_.push_back({id, letters});
    entries_.push_back(std::move(entry));
  }

  // Adds a segmented sequence that is built of parts of the others.
  void add_segmented(int parts) {
    const std::string id = "lcl|random" + std::to_string(sequences_.size());
    std::string letters;
    ListBuilder<SeqLocSetFree> segments;
    for (int i = 0; i < parts; ++i) {
      // The new sequence is not listed until its parts are drawn, so it can't refer to itself. The
      // letters are joined in the order of the segments.
      const LocatedLetters part = location(1);
      segments.append(part.location);
      letters += part.letters;
    }
    entries_.push_back(
        make_assembled(id.c_str(), REPR_SEG, segments.release(), int32_t(letters.size())));
    sequences_.push_back({id, letters});
  }

  // An interval, or a mix of locations that are nested up to `depth` times.
  LocatedLetters location(int depth) {
    // An interval also comes up one time in three while depth is left, which gives mixes with
    // branches of unequal depth.
    if (depth == 0 || below(3) == 0) return an_interval();
    ListBuilder<SeqLocSetFree> chain;
    std::string letters;
    for (int parts = 1 + below(3); parts > 0; --parts) {
      const LocatedLetters part = location(depth - 1);
      chain.append(part.location);
      letters += part.letters;
    }
    SeqLoc* mix = ValNodeAddPointer(nullptr, SEQLOC_MIX, chain.release());
    return {mix, letters};
  }

 private:
  struct Sequence {
    std::string id, letters;
  };

  LocatedLetters an_interval() {
    const Sequence& sequence = sequences_[below(int32_t(sequences_.size()))];
    const int32_t from = below(int32_t(sequence.letters.size()));
    // The length is at least 1 and never runs past the end: from 90 in a sequence of 100 it is at
    // most 10.
    const int32_t length =
        1 + below(std::min<int32_t>(2000, int32_t(sequence.letters.size()) - from));
    const bool minus = below(2) == 0;
    const std::string letters = sequence.letters.substr(from, length);
    return {
        interval(sequence.id.c_str(), from, from + length - 1, minus ? STRAND_MINUS : STRAND_PLUS),
        minus ? reverse_complement(letters) : letters};
  }

  std::mt19937 random_;
  std::vector<Sequence> sequences_;
  // Keeps the entries alive, so that the identifiers in the locations can still be found.
  std::vector<OwnedEntry> entries_;
};

}  // namespace quorl
