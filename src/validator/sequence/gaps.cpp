// Gaps: the features that describe them, and others that lie in them.
#include <algorithm>
#include <cstdlib>

#include "objects/features/feature_definitions.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/residues/seq_stream.h"
#include "validator/records.h"
#include "validator/sequence/feature_pass.h"

namespace quorl {
namespace {

// Tallies the characters streamed for one location and keeps the outermost two. `first` stays 0
// when nothing was streamed, which check_gap_feature takes as its sign to stop.
struct Letters {
  int32_t unknown_gap = 0, known_gap = 0, ns = 0, bases = 0;
  char first = 0, last = 0;

  void add(const char* text) {
    // The text may come in several pieces, so `first` is set once while `last` and the counts run
    // on. "AC-" and then "-NG" give first 'A', last 'G', three bases, two gaps and one N.
    if (!first) first = *text;
    for (; *text; ++text) {
      last = *text;
      switch (to_upper(*text)) {
        case '-':
          ++unknown_gap;
          break;
        case '+':
          ++known_gap;
          break;
        case 'N':
          ++ns;
          break;
        default:
          ++bases;
      }
    }
  }
};

Letters letters_under(const SeqLoc* location, uint32_t flags) {
  Letters letters;
  SeqPortStreamLoc(location, flags, &letters,
                   [](char* text, void* all) { static_cast<Letters*>(all)->add(text); });
  return letters;
}

// Gives 0 when no usable qualifier is found, which the caller reads as no estimate. Among several
// usable ones the last wins.
int32_t estimated_length(const SeqFeat* gap) {
  int32_t length = 0;
  for (const VQQual& one : each(gap->qual)) {
    if (!same_text(one.qual, "estimated_length") || !has_text(one.val)) continue;
    char* end;
    const long number = std::strtol(one.val, &end, 10);
    // `end` moves only if strtol found a number, so "unknown" is passed over, while "100 bp" gives
    // 100. The upper limit keeps the cast from changing the value.
    if (end != one.val && number >= 0 && number <= INT32_MAX) length = int32_t(number);
  }
  return length;
}

void check_gap_feature(ValidStruct* state, const SeqFeat* gap) {
  const int32_t estimated = estimated_length(gap), length = SeqLocLen(gap->location);
  const Letters letters = letters_under(gap->location, STREAM_EXPAND_GAPS_TO_DASHES);
  if (letters.first == 0) return;
  const FeatError kind = FeatError::GapFeatureProblem;
  // A feature gets at most one message, from the first test that fits. An estimate of 100 on a
  // feature of length 80 is reported as such, even if bases lie under it.
  if (estimated > 0 && estimated != length) {
    ValidErr(state, SEV_ERROR, kind,
             "Gap feature estimated_length %d does not match %d feature length", estimated, length);
  } else if (letters.bases > 0 && letters.ns > 0) {
    ValidErr(state, SEV_ERROR, kind, "Gap feature over %d real bases and %d Ns", letters.bases,
             letters.ns);
  } else if (letters.bases > 0) {
    ValidErr(state, SEV_ERROR, kind, "Gap feature over %d real bases", letters.bases);
  } else if (letters.ns > 0) {
    ValidErr(state, SEV_ERROR, kind, "Gap feature over %d Ns", letters.ns);
  } else if (estimated > 0 && estimated != letters.unknown_gap) {
    ValidErr(state, SEV_ERROR, kind,
             "Gap feature estimated_length %d does not match %d gap characters", estimated,
             letters.unknown_gap);
  }
}

// Where the gaps of a delta sequence are, so that features far from them need not be read.
struct GapMap {
  struct Gap {
    int32_t from, to;
  };
  std::vector<Gap> gaps;
  bool has_ambiguous = false;  // residues that may be N, or lie elsewhere

  // Adds up the lengths of the pieces in order, so `gaps` comes out sorted, as the binary search
  // in may_touch needs. Pieces of 100 residues, a gap of 50 and 200 residues give one gap from 100
  // to 149.
  explicit GapMap(const Bioseq* sequence) {
    int64_t offset = 0;
    for (const DeltaSeq& piece : each(sequence_delta_parts(sequence))) {
      if (!piece.data.pointer_value) continue;
      if (piece.choice != DELTA_LITERAL) {
        // One such piece is enough to make may_touch accept every feature. A negative length
        // counts as 0, so the offset never moves back.
        has_ambiguous = true;
        offset += std::max(SeqLocLen(record_of<SeqLoc>(&piece)), 0);
        continue;
      }
      const auto* literal = record_of<SeqLit>(&piece);
      if (IsDeltaSeqGap(&piece)) {
        gaps.push_back({int32_t(offset), int32_t(offset + literal->length - 1)});
      } else {
        has_ambiguous |= literal->seq_data_type != SEQCODE_ZORV2NA;
      }
      offset += literal->length;
    }
  }
  bool may_touch(int32_t left, int32_t right) const {
    if (has_ambiguous || left < 0) return true;
    // Only the first gap that ends at or after `left` needs a look, since later ones begin further
    // on. With gaps at 100-199 and 500-599, a feature at 200-499 finds the second, which starts
    // past 499, and so touches none.
    const auto next = std::ranges::lower_bound(gaps, left, {}, &Gap::to);
    return next != gaps.end() && next->from <= right;
  }
};

// Does the feature describe the gap itself, with residues on both sides?
bool covers_gap_exactly(Bioseq* sequence, const FeatureIndexContext& one) {
  const int32_t left = one.left, right = one.right;
  // Both neighbours must exist, or the two reads below would leave the sequence.
  if (one.subtype != FEATDEF_MISC_FEATURE || one.feature->location->choice != SEQLOC_INT ||
      left < 1 || right >= last_position(sequence)) {
    return false;
  }
  // Either kind of gap comes back as '-' or '+', which is no letter. Only the neighbours are read,
  // because the caller has already found no bases within the feature.
  const auto is_residue = [&](int32_t position) {
    char letter[2] = "";
    SeqPortStreamInt(sequence, position, position, STRAND_PLUS,
                     STREAM_EXPAND_GAPS_TO_DASHES | STREAM_KNOWN_GAP_AS_PLUS, letter, nullptr);
    return is_letter(letter[0]);
  };
  return is_residue(left - 1) && is_residue(right + 1);
}

void GetFeatsInGaps(const BioseqValidState& record, const FeatureIndexContext& one) {
  // A feature over nothing but Ns is reported from this length on: 50 are, 49 are not.
  constexpr int32_t kManyNs = 50;
  const Letters letters =
      letters_under(one.feature->location, STREAM_EXPAND_GAPS_TO_DASHES | STREAM_KNOWN_GAP_AS_PLUS);
  if (letters.unknown_gap == 0 && letters.known_gap == 0 && letters.ns == 0) return;
  const auto is_gap = [](char letter) { return letter == '-' || letter == '+'; };
  const LookAt here(record.state, one.feature);
  const auto post = [&](FeatError kind, const char* text) {
    ValidErr(record.state, SEV_WARNING, kind, "%s", text);
  };
  // A gap at either end counts for any type of feature. One with residues on both sides, as in
  // "ACG--TTT", counts only for coding regions and RNAs, and only if its length is unknown.
  if (is_gap(letters.first) || is_gap(letters.last)) {
    if (letters.bases > 0) {
      post(FeatError::FeatureBeginsOrEndsInGap, "Feature begins or ends in gap");
    } else if (!covers_gap_exactly(record.bioseq, one)) {
      post(FeatError::FeatureInsideGap, "Feature inside sequence gap");
    }
  } else if (letters.known_gap == 0 && letters.unknown_gap == 0 && letters.bases == 0 &&
             letters.ns >= kManyNs) {
    post(FeatError::FeatureInsideGap, "Feature inside gap of Ns");
  } else if (letters.unknown_gap > 0 && (one.feature->data.choice == SEQFEAT_CDREGION ||
                                         one.feature->data.choice == SEQFEAT_RNA)) {
    post(FeatError::FeatureCrossesGap, "Feature crosses gap of unknown length");
  }
}

}  // namespace

void check_gap_features(const BioseqValidState& record, const PlacedFeatures& features) {
  for (const FeatureIndexContext& one : features) {
    if (one.subtype != FEATDEF_GAP) continue;
    const LookAt here(record.state, one.feature);
    check_gap_feature(record.state, one.feature);
  }
}

// The map is built once per sequence and rules out features before their residues are streamed.
// Gap features are left to check_gap_features.
void CheckBioseqForFeatsInGap(const BioseqValidState& record, const PlacedFeatures& features) {
  const GapMap gaps(record.bioseq);
  for (const FeatureIndexContext& one : features) {
    if (one.subtype == FEATDEF_GAP || !one.feature->location) continue;
    if (gaps.may_touch(one.left, one.right)) GetFeatsInGaps(record, one);
  }
}

}  // namespace quorl
