#include "record_utils/codon_usage/word_statistics.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {
namespace {

constexpr uint32_t base_code(uint8_t letter) {
  return letter == 'A' ? 0 : letter == 'G' ? 2 : letter == 'T' ? 3 : 1;
}

void add_part(Bioseq* sequence, const SeqLoc& part, std::vector<uint8_t>* letters) {
  constexpr int32_t kMargin = 3;
  const int32_t start = SeqLocStart(&part), stop = SeqLocStop(&part);
  if (start < 0 || stop >= sequence->length) return;
  const OwnedSeqPort port(SeqPortNew(sequence, std::max(start - kMargin, 0),
                                     std::min(stop + kMargin, sequence->length - 1),
                                     SeqLocStrand(&part), SEQCODE_IUPACNA));
  if (!port) return;
  const std::vector<uint8_t> more = remaining_residues(port.get());
  letters->insert(letters->end(), more.begin(), more.end());
}

}  // namespace

void Scan3Frames(Bioseq* sequence, const SeqLoc* location,
                 std::span<std::vector<int32_t>* const, 3> counts, int length) {
  if (!sequence || !is_nucleotide(sequence->mol) || !location) return;
  std::vector<uint8_t> letters;
  for (const SeqLoc& part : parts_of(location)) add_part(sequence, part, &letters);
  const uint32_t mask = words_of(length) - 1;
  uint32_t word = 0;
  for (size_t i = 0; i < letters.size(); ++i) {
    word = (word << 2 | base_code(letters[i])) & mask;
    if (i + 1 >= static_cast<size_t>(length)) ++(*counts[(i + 1) % 3])[word];
  }
}

CodingWordStatistics ConKovCDSNtFreqs(Bioseq* sequence, const SeqLoc* location) {
  CodingWordStatistics statistics;
  auto& [a, b, c] = statistics.frames;
  Scan3Frames(sequence, location, std::array{&a.words, &b.words, &c.words}, 9);
  for (CodingWordStatistics::Frame& frame : statistics.frames) {
    for (size_t word = 0; word < frame.words.size(); ++word) {
      const int32_t count = frame.words[word];
      frame.first6[word >> 6] += count;
      frame.last6[word & (words_of(6) - 1)] += count;
      frame.middle3[word >> 6 & (words_of(3) - 1)] += count;
    }
  }
  return statistics;
}

void ConKovCDSGlobalNtFreqs(Bioseq* sequence, CodingWordStatistics* statistics) {
  if (!sequence) return;
  std::vector<int32_t>* codons = &statistics->codons;
  std::ranges::fill(*codons, 0);
  for (const uint8_t strand : {STRAND_PLUS, STRAND_MINUS}) {
    const Owned<SeqLoc, SeqLocFree> whole(
        SeqLocIntNew(0, sequence->length - 1, strand, sequence->id));
    Scan3Frames(sequence, whole.get(), std::array{codons, codons, codons}, 3);
  }
  for (int32_t& count : *codons) count = std::max(count, 1);
}

CodingWordStatistics ConKovTrainCDS(Bioseq* sequence, const SeqLoc* location) {
  CodingWordStatistics statistics = ConKovCDSNtFreqs(sequence, location);
  for (CodingWordStatistics::Frame& frame : statistics.frames) {
    for (size_t word = 0; word < frame.words.size(); ++word) {
      const int32_t shared = frame.middle3[word >> 6 & (words_of(3) - 1)];
      if (shared == 0) continue;
      const double expected =
          double(frame.first6[word >> 6]) * frame.last6[word & (words_of(6) - 1)] / shared;
      frame.expected[word] = expected;
      if (expected > 0) {
        frame.deviation[word] = (frame.words[word] - expected) / std::sqrt(expected);
      }
    }
  }
  return statistics;
}

}  // namespace quorl
