/*
 * Finds the occurrences of a pattern in a database subject, scores the alignments on both sides of
 * each, and turns such scores into e-values and back. For one subject, get_hits locates the
 * matches, aligns outwards from each with align_outside, completes those above the cutoff with
 * add_pattern and files them with insert_hit, so that the best stands in front. quicksort_hits
 * then orders whole subjects by that front hit. e_value and eValueFit work on scores alone and
 * share no state with the scorer.
 */
#include "legacy_engine/pattern_search/subject_hits.h"

#include <algorithm>
#include <cmath>

#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/xdrop_align.h"
#include "runtime/errors/error_post.h"
#include "search_core/lookup/packed_bases.h"

namespace quorl {

// The vector must already be ordered by falling outside_score, since the place is found by
// bisection. Only a strictly better hit takes the front. With scores 9, 7, 4 a new 7 goes before
// the old 7, but a new 9 goes second.
void insert_hit(const SeedHit& hit, std::vector<SeedHit>* hits) {
  auto place = hits->begin();
  if (!hits->empty() && hit.outside_score <= hits->front().outside_score) {
    place = std::partition_point(place + 1, hits->end(), [&hit](const SeedHit& other) {
      return other.outside_score > hit.outside_score;
    });
  }
  hits->insert(place, hit);
}

// Each subject needs at least one hit, because score() reads the front one.
void quicksort_hits(std::vector<SeedSubjectHits>* subjects) {
  std::sort(subjects->begin(), subjects->end(),
            [](const SeedSubjectHits& a, const SeedSubjectHits& b) {
              return a.score() != b.score() ? a.score() > b.score() : a.ordinal_id > b.ordinal_id;
            });
}

// The result points into the buffer, so it holds only until the buffer is changed or freed. The
// buffer must not be the one that holds the subject's own residues.
SeedSubject reverseSequence(const SeedSubject& subject, bool packed, SeedResidues* buffer) {
  const int32_t length = subject.length;
  // Four bases share a byte and a last, partly filled byte counts in full: 5 bases need (5 + 3) /
  // 4 = 2 bytes.
  buffer->resize(packed ? (length + 3) / 4 : length);
  uint8_t* residues = buffer->data();
  if (!packed) {
    std::reverse_copy(subject.residues, subject.residues + length, residues);
    return {residues, length};
  }
  // The bases are put in with |=, which needs bytes that start at zero; a reused buffer may still
  // hold an earlier subject.
  std::fill_n(residues, buffer->length(), uint8_t{0});
  const PackedBases bases{subject.residues, length};
  for (int32_t i = 0; i < length; ++i) {
    residues[i / 4] |= uint8_t(bases[length - 1 - i] << (6 - 2 * (i % 4)));
  }
  return {residues, length};
}

void unpack_dna_seq(const SeedSubject& subject, SeedResidues* residues) {
  constexpr int32_t kMaxBases = 200000;
  if (subject.length > kMaxBases) {
    post_error("", SEV_FATAL, 1, 0, "MAX DNA Sequence length exceeded %d \n", kMaxBases);
  }
  residues->resize(subject.length);
  uint8_t* bases = residues->data();
  for (int32_t i = 0; i < subject.length; ++i) {
    // The first base of a byte sits in its two highest bits. Base 5 is in byte 1, shifted down by
    // 6 - 2 * 1 = 4.
    bases[i] = (subject.residues[i / 4] >> (6 - 2 * (i % 4))) & 3;
  }
}

// The count returned includes matches that miss the cutoff, so it can be above 0 while `hits`
// stays empty.
int64_t SeedScorer::get_hits(const SeedSubject& subject, std::vector<SeedHit>* hits) {
  hits->clear();
  find_hits(&matches_, subject.residues, subject.length, params_.is_nucleotide, pattern_);
  if (matches_.empty()) return 0;
  const uint8_t* letters = subject.residues;
  if (params_.is_nucleotide) {
    // Matches are searched in the packed subject, but the aligners read a base a byte. Unpacking
    // waits until a match is known, which spares the work for subjects without one.
    unpack_dna_seq(subject, &unpacked_);
    letters = unpacked_.data();
  }
  for (const PatternHit& match : matches_) {
    // A match's end is its last letter, hence the + 1: a match from 10 to 14 has 5 letters.
    const PatternOccurrence occurrence{letters, subject.length, match.start,
                                       match.end - match.start + 1};
    SeedHit hit = align_outside(occurrence);
    // A score equal to the cutoff is dropped too. The pattern itself is aligned only for hits that
    // stay.
    if (hit.outside_score <= params_.cutoff_score) continue;
    add_pattern(occurrence, &hit);
    insert_hit(hit, hits);
  }
  return static_cast<int64_t>(matches_.size());
}

// Extends to the left over the letters before the pattern and to the right over those behind it.
// total_score and multiplier stay 0 until add_pattern sets them.
SeedHit SeedScorer::align_outside(const PatternOccurrence& subject) const {
  const XDropExtent left = SEMI_G_ALIGN_EX(query_.sequence, subject.sequence, query_.start,
                                           subject.start, nullptr, align_, 0, false, true);
  // The right extension gets pointers to the pattern's last letters, one before the first letter
  // to align, while the lengths count only what follows the pattern.
  const XDropExtent right = SEMI_G_ALIGN(
      query_.sequence + query_.end() - 1, subject.sequence + subject.end() - 1,
      query_.length - query_.end(), subject.length - subject.end(), nullptr, align_, 0, false);
  SeedHit hit{};
  hit.outside_score = left.score + right.score;
  hit.match_start = subject.start;
  hit.match_end = subject.end();
  // The extents are numbers of letters used on each side: a pattern at 30 in the query with 12
  // letters aligned before it gives a start of 18.
  hit.query_start = query_.start - left.first;
  hit.subject_start = subject.start - left.second;
  hit.query_end = query_.end() + right.first;
  hit.subject_end = subject.end() + right.second;
  return hit;
}

void SeedScorer::add_pattern(const PatternOccurrence& subject, SeedHit* hit) const {
  const PatternRegion region = align_of_pattern(query_, subject, pattern_, align_->scores,
                                                {align_->gap_open, align_->gap_extend});
  hit->total_score = hit->outside_score + region.score;
  // Starts at 1, so a pattern without free letters leaves the chance unchanged. Two free query
  // letters with backgrounds 0.05 and 0.1 give 0.005.
  hit->multiplier = 1;
  for (const PatternRegion::Pair& pair : region.free_pairs) {
    hit->multiplier *= params_.background[query_.sequence[pair.query]];
  }
}

double e_value(int32_t score, double database_length, const SeedSearchParams& params,
               int32_t places, double probability) {
  if (score < 0) return 0;
  // At score 0 the other factors become 1 as well, which leaves places * probability *
  // database_length, the number of occurrences expected by chance.
  const double constant = score == 0 ? 1 : params.statistics.paramC;
  const double scaled = params.statistics.Lambda * score;
  return places * probability * database_length * constant * (1 + scaled) * std::exp(-scaled);
}

// Returns the highest score found whose e-value is still above the threshold, or 0 if there is
// none; the next score up no longer exceeds it. The search relies on e-values that fall as scores
// rise, as (1 + x) * exp(-x) does for positive x.
int32_t eValueFit(double threshold, double database_length, const SeedSearchParams& params,
                  int32_t places, double probability) {
  constexpr int64_t kHighest = 1 << 30;  // for thresholds that no score reaches
  const auto exceeds = [&](int64_t score) {
    return e_value(static_cast<int32_t>(score), database_length, params, places, probability) >
           threshold;
  };
  // Doubles from 20 until the e-value is no longer above the threshold, which gives the bisection
  // its upper end.
  int64_t high = 20;
  while (exceeds(high) && high < kHighest) high = std::min(2 * high, kHighest);
  int64_t low = 0;
  // Every score tried that exceeds the threshold becomes `low`, every other `high`; the loop ends
  // when they are neighbours. If 33 is the first score not to exceed it, `high` starts at 40, the
  // middles are 20, 30, 35, 32 and 33, and 32 is returned.
  for (int64_t middle = high / 2; low < middle;) {
    if (exceeds(middle)) {
      low = middle;
      middle = (middle + high) / 2;
    } else {
      high = middle;
      middle = (low + middle) / 2;
    }
  }
  return static_cast<int32_t>(low);
}

}  // namespace quorl
