// Finds any number of named patterns, such as the sites of restriction enzymes, in one pass over a
// sequence.
//
//   SeqSearch sites(SeqSearch::Kind::nucleotide, [&](const SeqSearch::Match& match) { ... });
//   sites.add("EcoRI", "GAATTC", 1);
//   sites.search(sequence);
//
// A letter of a pattern means itself: N matches only an N. Where it shall mean all bases that it
// stands for, the pattern is expanded.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "objects/forward.h"
#include "runtime/record.h"
#include "runtime/text/word_automaton.h"

namespace quorl {

class SeqSearch {
 public:
  enum class Kind { nucleotide, protein };
  enum Flags : uint16_t {
    kPlusStrandOnly = 1,  // don't look for the reverse complement
    kExpand = 2,          // look for every meaning of ambiguous letters
    kAllowUnknown = 4,    // and for the pattern with one unknown letter
  };
  struct Match {
    int32_t start;  // 0-based
    const std::string &name, &pattern;
    int32_t cut_site;  // where an enzyme cuts, in bases from the start
    uint8_t strand;    // STRAND_BOTH for a pattern that is its own reverse complement
  };
  using OnMatch = std::function<void(const Match&)>;

  SeqSearch(Kind kind, OnMatch on_match);

  // All patterns come before the first letter. Several patterns of one name that end at one place
  // are one match.
  void add(std::string_view name, std::string_view pattern, int32_t cut_site = 0,
           uint16_t flags = 0);
  void process(char letter);
  void reset();  // the next letter is the first one
  // The whole sequence, if it is of that kind. A pattern may lie across the origin of a circular
  // nucleotide sequence.
  void search(Bioseq* sequence);

 private:
  struct Pattern {
    std::string name, text;
    int32_t cut_site;
    uint8_t strand;
  };

  void add_variants(const Pattern& pattern, uint16_t flags);
  void store(const Pattern& pattern);
  void feed(std::string_view letters, int32_t limit);
  char symbol(char letter) const;

  const Kind kind_;
  const OnMatch on_match_;
  Owned<TextFsa, TextFsaFree> words_;
  std::vector<std::vector<Pattern>> patterns_;  // of each word
  int64_t state_count_ = 1;                     // that the patterns need at most
  int32_t longest_ = 0;
  int32_t state_ = 0, position_ = 0;
};

}  // namespace quorl
