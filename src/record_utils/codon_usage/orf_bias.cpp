/*
 * Compares the codon usage of reading frames with that of a core set, and tidies chains of such
 * frames. The search turns each location into a Frame with its own table, scores the candidates
 * against the merged core, and goes on with what is left of the core. The window score slides
 * along one sequence and updates a single table codon by codon. The chain functions work on the
 * linked list itself and judge locations by their two ends alone.
 */
#include "record_utils/codon_usage/orf_bias.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/lists/free_where.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {
namespace {

struct Frame {
  // Borrowed from the caller's chain, which is why the result is built from copies.
  const SeqLoc* location;
  int32_t start, stop;
  CodonTable usage;

  // Only the ends decide; the codon counts play no part.
  bool same_place(const Frame& other) const { return start == other.start && stop == other.stop; }
};
using Frames = std::vector<Frame>;

Frames frames_of(Bioseq* sequence, const SeqLoc* chain) {
  Frames frames;
  for (const SeqLoc& location : each(chain)) {
    Frame frame = {&location, SeqLocStart(&location), SeqLocStop(&location), {}};
    add_codons(&frame.usage, sequence, location, 1);
    frames.push_back(frame);
  }
  return frames;
}

bool holds(const Frames& frames, const Frame& frame) {
  return std::ranges::any_of(frames, [&](const Frame& one) { return one.same_place(frame); });
}

CodonTable usage_of(const Frames& frames) {
  CodonTable table;
  for (const Frame& frame : frames) table = MergeCodonTables(table, frame.usage);
  return table;
}

std::vector<double> distances(const Frames& frames, const CodonTable& reference) {
  std::vector<double> scores;
  for (const Frame& frame : frames) scores.push_back(Confide(frame.usage, reference));
  return scores;
}

// The score below which a frame is like the core: some deviations above the best.
double threshold_for(const std::vector<double>& scores, double multiplier) {
  // The scores must not be empty, or both the mean and the minimum fail; the search returns early
  // without candidates. Scores 1, 2 and 3 have mean 2 and deviation 1, so a multiplier of 0.5
  // gives 0.5 + 1 = 1.5, and only the first lies below it.
  const double mean = std::accumulate(scores.begin(), scores.end(), 0.0) / scores.size();
  double squares = 0;
  for (double score : scores) squares += (score - mean) * (score - mean);
  const double deviation = scores.size() > 1 ? std::sqrt(squares / (scores.size() - 1)) : 0;
  return deviation * multiplier + std::ranges::min(scores);
}

Frames closer_than(double threshold, const Frames& frames, const std::vector<double>& scores) {
  Frames close;
  for (size_t i = 0; i < frames.size(); ++i) {
    // Strictly below: with a single candidate, or with equal scores, the deviation is 0, the
    // threshold is the best score itself, and nothing passes.
    if (scores[i] < threshold) close.push_back(frames[i]);
  }
  return close;
}

bool same_ends(const SeqLoc* a, const SeqLoc* b) {
  return SeqLocStart(a) == SeqLocStart(b) && SeqLocStop(a) == SeqLocStop(b);
}

}  // namespace

SeqLoc* FindSimilarBiasOrfs(SeqEntry* entry, const BiasLimits& limits, const SeqLoc* core_chain,
                            const SeqLoc* candidate_chain) {
  constexpr BiasLimits kUsual;
  const auto or_usual = [](auto value, auto usual) { return value == 0 ? usual : value; };
  const double multiplier = or_usual(limits.multiplier, kUsual.multiplier);
  const size_t fewest_refined = or_usual(limits.fewest_refined, kUsual.fewest_refined);
  const size_t fewest_similar = or_usual(limits.fewest_similar, kUsual.fewest_similar);

  Bioseq* sequence = FindNucBioseq(entry);
  if (!sequence) return nullptr;
  Frames core = frames_of(sequence, core_chain);
  const Frames candidates = frames_of(sequence, candidate_chain);
  if (candidates.empty()) return nullptr;

  Frames found;
  // Each pass either ends the loop or takes at least one frame out of the core, so it comes to an
  // end.
  while (!core.empty()) {
    const std::vector<double> scores = distances(candidates, usage_of(core));
    const double threshold = threshold_for(scores, multiplier);
    const Frames refined = closer_than(threshold, candidates, scores);
    if (refined.empty()) break;
    if (refined.size() >= fewest_refined) {
      // The candidates are scored afresh, now against the refined group in place of the core, and
      // with half as much room again: a threshold of 0.4 lets frames in below 0.6.
      const Frames similar =
          closer_than(1.5 * threshold, candidates, distances(candidates, usage_of(refined)));
      if (similar.size() >= fewest_similar) {
        // The test sees what this same copy has already appended, so repeats within the group are
        // dropped as well as those of earlier passes.
        std::ranges::copy_if(similar, std::back_inserter(found),
                             [&](const Frame& frame) { return !holds(found, frame); });
      }
    }
    // Without this check a core that shares no frame with the refined group would stay the same,
    // and each pass would repeat the last.
    if (std::erase_if(core, [&](const Frame& frame) { return holds(refined, frame); }) == 0) break;
  }

  ListBuilder<SeqLocSetFree> result;
  for (const Frame& frame : found) result.append(SeqLocCopy(frame.location));
  return result.release();
}

std::vector<double> BiasScoreBioseq(Bioseq* sequence, const CodonTable& reference, int32_t window,
                                    int32_t offset, uint8_t strand) {
  if (!sequence || !is_nucleotide(sequence->mol) || window < 3 || offset < 0 ||
      sequence->length - offset < window) {
    return {};
  }
  const OwnedSeqPort port(SeqPortNew(sequence, 0, -1, STRAND_UNKNOWN, SEQCODE_IUPACNA));
  if (!port) return {};
  const std::vector<uint8_t> letters = remaining_residues(port.get());
  const auto size = static_cast<int32_t>(letters.size());
  const std::span<const uint8_t> all = letters;
  // Checked again on the letters that were really read, since the spans below are cut from them
  // and not from the stated length.
  if (size - offset < window) return {};

  std::vector<double> scores;
  CodonTable table;
  Condone(all.subspan(offset, window - 3), &table, strand, 1);
  // The table enters each round one codon short of a full window. With offset 0, window 9 and 12
  // letters it starts with letters 0 to 5; the first round adds 6 to 8, scores, and takes away 0
  // to 2; the second adds 9 to 11 and scores 3 to 11. That makes two scores.
  for (int32_t codon = offset + window - 3; codon + 3 <= size; codon += 3) {
    Condone(all.subspan(codon, 3), &table, strand, 1);
    scores.push_back(Confide(table, reference));
    Condone(all.subspan(codon + 3 - window, 3), &table, strand, -1);
  }
  return scores;
}

bool SeqLocMatch(const SeqLoc* chain, const SeqLoc* location) {
  return std::ranges::any_of(each(chain),
                             [&](const SeqLoc& one) { return same_ends(&one, location); });
}

SeqLoc* UniqueOrfs(SeqLoc* chain) {
  ListBuilder<SeqLocSetFree> kept;
  for (SeqLoc& location : each(chain)) {
    // Cut off from the rest, so that the node is kept or freed on its own.
    location.next = nullptr;
    if (SeqLocMatch(kept.head(), &location)) {
      SeqLocFree(&location);
    } else {
      kept.append(&location);
    }
  }
  return kept.release();
}

SeqLoc* SortByLocOrfs(SeqLoc* chain) {
  return ValNodeSort(
      chain, [](SeqLoc* const* a, SeqLoc* const* b) { return SeqLocStart(*a) - SeqLocStart(*b); });
}

SeqLoc* RemoveInternalOrfs(SeqLoc* chain) {
  // The chain is captured by reference because free_where gets its address and may change the
  // head. Both ends must lie strictly inside: 10 to 50 goes when there is 0 to 100, but 0 to 50
  // stays. Removing one frame can't save another, since whatever encloses the first also encloses
  // those within it.
  const auto is_internal = [&chain](const SeqLoc& location) {
    return std::ranges::any_of(each(chain), [&](const SeqLoc& other) {
      return SeqLocStart(&other) < SeqLocStart(&location) &&
             SeqLocStop(&location) < SeqLocStop(&other);
    });
  };
  free_where(&chain, is_internal, SeqLocFree);
  return chain;
}

SeqLoc* CullGlobalOrfs(SeqLoc* chain, const SeqLoc* removed) {
  free_where(
      &chain, [=](const SeqLoc& location) { return SeqLocMatch(removed, &location); }, SeqLocFree);
  return chain;
}

ValNode* ClearNonMetOrfs(ValNode* list) {
  const auto is_marked = [](const ValNode& node) {
    const auto* chain = record_of<SeqLoc>(&node);
    // A node without a chain is not marked and stays in the list.
    return chain && chain->choice == 0;
  };
  free_where(&list, is_marked, [](ValNode* node) {
    // The chain goes first, as it can be reached only through the node.
    SeqLocSetFree(record_of<SeqLoc>(node));
    ValNodeFree(node);
  });
  return list;
}

}  // namespace quorl
