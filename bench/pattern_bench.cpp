// How fast patterns are found in the sequences of a FASTA file, in letters a second and thread.
//
//   pattern_bench p|n SEQUENCES.fa PATTERN...
//
// "p" for proteins, "n" for nucleotides, which are read four bases a byte.
#include "bench/measure.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/pattern/match.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/stats/alphabet.h"
#include "search_core/stats/score_block.h"

namespace {

using namespace quorl;

std::vector<uint8_t> encode(const std::string& letters, bool packed) {
  std::vector<uint8_t> residues(packed ? letters.size() / 4 + 1 : letters.size());
  for (size_t i = 0; i < letters.size(); ++i) {
    const auto letter = static_cast<uint8_t>(letters[i]);
    if (packed) {
      const uint8_t base = IUPACNA_TO_QUORLNA[letter] & 3;
      residues[i / 4] |= static_cast<uint8_t>(base << (6 - 2 * (i % 4)));
    } else {
      residues[i] = AMINOACID_TO_ZORVSTDAA[letter];
    }
  }
  return residues;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 4) {
    std::fprintf(stderr, "pattern_bench p|n SEQUENCES.fa PATTERN...\n");
    return 1;
  }
  const bool packed = *argv[1] == 'n';
  const std::vector<std::string> sequences = read_sequences(argv[2]);
  std::vector<std::vector<uint8_t>> residues;
  double letters = 0;
  for (const std::string& sequence : sequences) {
    residues.push_back(encode(sequence, packed));
    letters += static_cast<double>(sequence.size());
  }
  const QuorlScoreBlk scores(packed ? kQuorlna : kZorvstdaa, 1);
  for (int i = 3; i < argc; ++i) {
    SPHIPatternSearchBlk* pattern = nullptr;
    if (SPHIPatternSearchBlkNew(argv[i], packed, &scores, &pattern, nullptr) != 0) return 1;
    constexpr int kRounds = 20;
    std::vector<PatternHit> hits;
    size_t count = 0;
    timed(argv[i], kRounds * letters, "million letters/s", [&] {
      for (int round = 0; round < kRounds; ++round) {
        for (size_t s = 0; s < sequences.size(); ++s) {
          FindPatternHits(hits, residues[s].data(), static_cast<int32_t>(sequences[s].size()),
                          packed, pattern);
          count += hits.size();
        }
      }
    });
    std::printf("%28zu occurrences\n", count / kRounds);
    SPHIPatternSearchBlkFree(pattern);
  }
}
