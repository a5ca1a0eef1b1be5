// Tells of most pairs of proteins without an alignment that too few of their letters are identical
// to link them. Each letter that differs ends some words, so an alignment with few such letters has
// many words in common; proteins that are not related have hardly any.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "apps/qcluster/clusters.h"
#include "seqdb/reader.h"

namespace quorl {

// What an alignment must be like to link two proteins.
struct IdentityLimits {
  IdentityLimits(const ClusterParameters& wanted, bool masks);

  bool both_sides;   // it covers enough of both
  double covered;    // part of a protein
  double differing;  // at most such a part of its letters differs, gaps included
  bool masks;        // letters of the query may be masked

  // How many words in common an alignment of so many letters has at least.
  double common_words(int word_length, double aligned) const;
  // The longest words that tell proteins of that length apart; 0 when none do.
  int word_length(int32_t letters) const;
};

// The words of proteins of similar length.
class CommonWords {
 public:
  // The shortest protein comes first; words are as long as it allows.
  CommonWords(const IdentityLimits& limits, const ReadDBFILE* database,
              std::span<const int32_t> proteins);

  // Adds those behind the query that have enough words in common with it.
  void find(int32_t query, std::span<const uint8_t> letters, std::vector<int32_t>* found) const;

 private:
  struct Protein {
    int32_t unknown;  // letters that are no amino acids
    double needed;    // words in common
  };
  std::span<const int32_t> count(std::span<const uint8_t> query, uint32_t first) const;

  const IdentityLimits& limits_;
  const int word_length_;
  std::vector<int32_t> numbers_;  // of the proteins in the database, in its order
  std::vector<Protein> proteins_;
  std::vector<uint32_t> lists_;   // where that of each word begins
  std::vector<uint32_t> places_;  // of the proteins that have it, the last one first
};

}  // namespace quorl
