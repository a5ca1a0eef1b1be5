// Patterns and proteins from their texts.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "search_core/engine/messages.h"
#include "search_core/pattern/match.h"
#include "search_core/pattern/phi_pattern.h"
#include "tests/search_core/extend/alignment_fixture.h"

namespace quorl::testing {

// Compiles a pattern and lists where it occurs in a protein given as letters. compile() replaces
// the block held in blk and find() scans with it, so a successful compile() must come first. The
// destructor frees the last block.
class PatternTest : public AlignmentTest {
 protected:
  ~PatternTest() override { SPHIPatternSearchBlkFree(blk); }

  int16_t compile(const char* pattern, bool nucleotide = false) {
    SPHIPatternSearchBlkFree(blk);
    Quorl_Message* messages = nullptr;
    const int16_t status = SPHIPatternSearchBlkNew(
        pattern, nucleotide, nucleotide ? &nucleotides : &proteins, &blk, &messages);
    // Empty if the compiler had nothing to say, so text from an earlier pattern never lingers.
    message = messages ? messages->message : "";
    Quorl_MessageFree(messages);
    return status;
  }
  static Letters encode(const std::string& text) {
    Letters letters;
    for (const char c : text) letters.push_back(AMINOACID_TO_ZORVSTDAA[static_cast<uint8_t>(c)]);
    return letters;
  }
  // Starts and ends, both inclusive.
  std::vector<std::pair<int32_t, int32_t>> find(const std::string& text) {
    const Letters letters = encode(text);
    std::vector<PatternHit> hits;
    // The false matches the protein encoding above, so find() suits patterns compiled without the
    // nucleotide flag.
    FindPatternHits(hits, letters.data(), static_cast<int32_t>(letters.size()), false, blk);
    std::vector<std::pair<int32_t, int32_t>> result;
    for (const PatternHit& hit : hits) result.emplace_back(hit.start, hit.end);
    return result;
  }

  SPHIPatternSearchBlk* blk = nullptr;
  std::string message;
};

}  // namespace quorl::testing
