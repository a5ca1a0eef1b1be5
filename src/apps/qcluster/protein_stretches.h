// Finds the proteins that have a stretch in common with a query: the places of all their words.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "apps/qcluster/common_stretches.h"
#include "seqdb/reader.h"

namespace quorl {

class ProteinStretches {
 public:
  ProteinStretches(const ReadDBFILE* database, std::span<const int32_t> sequences);

  // Adds those from the first to before the last of its sequences that have one, each once.
  void find(const QueryStretches& query, size_t first, size_t last,
            std::vector<int32_t>* found) const;

 private:
  static constexpr size_t kStep = 32;

  std::span<const int32_t> sequences_;
  std::vector<size_t> unclear_;     // sequences with letters that stand for two amino acids
  std::vector<uint32_t> begins_;    // of each sequence in letters_, on a whole step
  std::vector<uint32_t> sequence_;  // of each step there
  std::vector<uint8_t> letters_;    // of all sequences, with room for a word between them
  std::vector<uint32_t> lists_;     // where the places of each word begin
  std::vector<uint32_t> places_;    // in letters_, in their order
};

}  // namespace quorl
