#include "apps/qcluster/possible_links.h"

#include <algorithm>
#include <numbers>
#include <string_view>

#include "legacy_engine/core/options.h"
#include "legacy_engine/stats/gapped_costs.h"
#include "legacy_engine/stats/matrix_file.h"
#include "legacy_engine/stats/score_block.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

namespace {

// How much each pair of letters counts.
SQuorlScoreMatrix pair_counts(bool by_identity, const QUORL_OptionsBlk& options) {
  const Owned<QUORL_ScoreBlk, QUORL_ScoreBlkDestruct> scores(QUORL_ScoreBlkNew(kZorvstdaa, 1));
  scores->matrix_from_file = true;
  QuorlScoreBlkMatFill(scores.get(), options.matrix_name);
  SQuorlScoreMatrix counts = std::move(scores->matrix);
  if (!by_identity) return counts;
  for (int query = 0; query < kAminoAcidCodes; ++query) {
    for (int subject = 0; subject < kAminoAcidCodes; ++subject) {
      // Any letter of the query may be masked.
      counts[query][subject] = query == subject || subject == kResidueX;
    }
  }
  return counts;
}

// What an alignment of that many letters must score, or how many must be identical.
double needed_count(double letters, const ClusterParameters& wanted,
                    const Quorl_KarlinBlk& karlin) {
  constexpr double kRounding = 0.001;
  if (wanted.by_identity()) return letters * wanted.score_threshold / 100 - kRounding;
  const double bits = letters * wanted.score_threshold;
  return (bits * std::numbers::ln2 + karlin.logK) / karlin.Lambda - kRounding;
}

}  // namespace

PossibleLinks::PossibleLinks(const ReadDBFILE* database, const SequenceList& sequences,
                             const ClusterParameters& wanted, const QUORL_OptionsBlk& options)
    : both_sides_(wanted.both_sides), sequences_(sequences.lengths.size()) {
  const SQuorlScoreMatrix pairs = pair_counts(wanted.by_identity(), options);
  const auto count = [&pairs](int a, int b) { return std::max({pairs[a][b], pairs[b][a], 0}); };
  std::array<int32_t, kAminoAcidCodes> best = {}, other = {};
  std::array<int, kAminoAcidCodes> place;  // among the amino acids, -1 for other letters
  place.fill(-1);
  constexpr std::string_view kLetters = "ACDEFGHIKLMNPQRSTVWY";
  for (int i = 0; i < kAminoAcids; ++i) place[AMINOACID_TO_ZORVSTDAA[kLetters[i]]] = i;
  for (int a = 0; a < kAminoAcidCodes; ++a) {
    for (int b = 0; b < kAminoAcidCodes; ++b) {
      best[a] = std::max(best[a], count(a, b));
      if (a != b && place[b] >= 0) other[a] = std::max(other[a], count(a, b));
    }
    if (place[a] >= 0) likes_[place[a]] = std::max(count(a, a) - other[a], 0);
  }

  Quorl_KarlinBlk karlin;
  QuorlKarlinBlkGappedCalcEx(&karlin, options.gap_open_cost, options.gap_extend_cost,
                             options.decline_cost, options.matrix_name, nullptr);
  for (int32_t i = 0; i < sequences.count(); ++i) {
    Letters& letters = sequences_[i];
    const uint8_t* residues = nullptr;
    const int32_t length = readdb_get_sequence(database, i, &residues);
    for (const uint8_t residue : std::span(residues, length)) {
      letters.most += best[residue];
      if (place[residue] >= 0) {
        ++letters.counts[place[residue]];
        letters.others += other[residue];
      } else {
        letters.unknown += best[residue];
      }
    }
    letters.needed = needed_count(wanted.length_threshold * length, wanted, karlin);
  }
}

bool PossibleLinks::can_link(int32_t a, int32_t b) const {
  const Letters& first = sequences_[a];
  const Letters& second = sequences_[b];
  const double needed =
      both_sides_ ? std::max(first.needed, second.needed) : std::min(first.needed, second.needed);
  if (std::min(first.most, second.most) < needed) return false;
  int32_t count = std::min(first.others, second.others) + first.unknown + second.unknown;
  for (int i = 0; i < kAminoAcids; ++i) {
    count += likes_[i] * std::min(first.counts[i], second.counts[i]);
  }
  return count >= needed;
}

}  // namespace quorl
