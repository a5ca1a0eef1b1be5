/*
 * Walks the parts of a location and posts faults of range, order, strand and repetition. Each part
 * that isn't null is flattened and handed in sequence to one accumulator, which compares it with
 * the part before and gathers a summary; the summary is then softened for certain features and
 * reported. Features are taken from the state, as is the sequence named in one message. A second
 * group of functions follows locations down through segments and delta pieces to learn whether
 * they reach a sequence that isn't in memory, and keeps the answers in the state.
 */
#include "validator/locations.h"

#include <unordered_set>

#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/types_procs.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/records.h"

namespace quorl {
namespace {

// Counts mixes at every depth by adding one for each mix to the count of what lies in it. A mix of
// intervals gives 1 and a mix inside a mix gives 2, so the caller takes more than 1 as nesting.
int SeqLocMixCount(const SeqLoc* chain) {
  int count = 0;
  for (const SeqLoc& part : each(chain)) {
    if (part.choice == SEQLOC_MIX) count += 1 + SeqLocMixCount(record_of<SeqLoc>(&part));
  }
  return count;
}

// One part flattened for comparison; a single point has from equal to to. The defaults, a null id
// and STRAND_OTHER, keep an empty part out of both the position and the strand comparison.
struct Part {
  const SeqId* id = nullptr;
  int32_t from = 0, to = 0;
  uint8_t strand = STRAND_OTHER;
  bool has_range = false;  // takes part in the comparison of positions
};

// What neighbouring parts tell of a location.
struct Arrangement {
  bool ordered = true, adjacent = false;
  bool mixed_strands = false, mixed_unknown = false;
};

// Compares direct neighbours alone, so parts must be added in the order of the location. Two
// predecessors are kept because a part without a range still counts for strands but not for
// positions.
class Neighbours {
 public:
  explicit Neighbours(bool is_circular) : is_circular_(is_circular) {}

  // True when the part is there twice.
  bool add(const Part& part, bool is_in_range) {
    // Besides finding repeats, compare_ranges() records order and adjacency. It must run before
    // range_ is replaced, and the tests before it keep out pairs on different sequences.
    const bool is_repeated = part.has_range && range_.id &&
                             SeqIdForSameBioseq(range_.id, part.id) &&
                             compare_ranges(part, is_in_range);
    // A part without a range clears the memory, so intervals on both sides of packed points aren't
    // compared with each other.
    range_ = part.has_range ? part : Part();
    if (last_.strand != STRAND_OTHER && part.strand != STRAND_OTHER &&
        last_.strand != part.strand && SeqIdForSameBioseq(last_.id, part.id)) {
      // The strands are known to differ here, and the sum is the same whichever of the two comes
      // first.
      const bool one_is_unknown = last_.strand + part.strand == STRAND_PLUS + STRAND_UNKNOWN;
      (one_is_unknown ? result_.mixed_unknown : result_.mixed_strands) = true;
    }
    last_ = part;
    return is_repeated;
  }
  const Arrangement& result() const { return result_; }

 private:
  // On the minus strand parts run from high to low positions, so the pair is swapped first. After
  // 200..300 on minus, 100..199 becomes the first and 200..300 the second: in order, and adjacent
  // because 199 + 1 is 200.
  bool compare_ranges(const Part& part, bool is_in_range) {
    // On a circle a location may run through the origin, so order and adjacency aren't judged
    // there. Both also stop at the first pair out of order, while repeats are still looked for.
    if (is_in_range && result_.ordered && !is_circular_) {
      const bool backwards = part.strand == STRAND_MINUS;
      const Part &first = backwards ? part : range_, &second = backwards ? range_ : part;
      if (second.to < first.to) result_.ordered = false;
      // Widened before adding, since the largest 32-bit position plus one would overflow.
      if (int64_t{first.to} + 1 == second.from) result_.adjacent = true;
    }
    return range_.strand == part.strand && range_.from == part.from && range_.to == part.to;
  }

  const bool is_circular_;
  Part range_, last_;
  Arrangement result_;
};

// With points_count, single points join the comparison of positions and packed points yield an
// empty part; without it, both give just their id and strand. Empty locations and other kinds
// yield an empty part.
Part part_of(const SeqLoc& location, bool points_count) {
  Part part;
  if (!location.data.pointer_value) return part;
  if (location.choice == SEQLOC_INT) {
    const auto* interval = record_of<SeqInt>(&location);
    part = {interval->id, interval->from, interval->to, interval->strand, true};
  } else if (location.choice == SEQLOC_PNT) {
    const auto* point = record_of<SeqPnt>(&location);
    part = {point->id, point->point, point->point, point->strand, points_count};
  } else if (location.choice == SEQLOC_PACKED_PNT && !points_count) {
    const auto* points = record_of<PackSeqPnt>(&location);
    part = {points->id, 0, 0, points->strand, false};
  }
  return part;
}

// Parts that are empty or of another kind pass, as there are no positions to test here.
bool is_in_range(const SeqLoc& part) {
  if (!part.data.pointer_value) return true;
  switch (part.choice) {
    case SEQLOC_INT:
      return SeqIntCheck(record_of<SeqInt>(&part));
    case SEQLOC_PNT:
      return SeqPntCheck(record_of<SeqPnt>(&part));
    case SEQLOC_PACKED_PNT:
      return PackSeqPntCheck(record_of<PackSeqPnt>(&part));
    default:
      return true;
  }
}

// How faults of arrangement are posted: those of an anticodon are no errors.
struct Wording {
  int severity;
  std::string start;  // "Location: "
  const char* place;  // "SeqLoc"
  std::string text;   // the printed location
};

void report(ValidStruct* state, const Wording& how, int severity, FeatError kind,
            const char* fault) {
  ValidErr(state, severity, kind, "%s%s in %s [%s]", how.start.c_str(), fault, how.place,
           how.text.c_str());
}

// Posts what the neighbours showed. If that was nothing and the feature isn't exempt, a location
// on a segmented sequence is tested again against that sequence.
void report_strands_and_order(ValidStruct* state, const SeqLoc* location, const Arrangement& found,
                              bool is_exempt, const Wording& how) {
  const auto out_of_order = [&] {
    report(state, how, how.severity, FeatError::SeqLocOrder, "Intervals out of order");
  };
  const auto mixed = [&] {
    report(state, how, how.severity, FeatError::MixedStrand, "Mixed strands");
  };
  if (found.mixed_strands) {
    mixed();
  } else if (found.mixed_unknown) {
    report(state, how, SEV_WARNING, FeatError::MixedStrand, "Mixed plus and unknown strands");
  }
  if (!found.ordered) out_of_order();
  // Leaving here also keeps the same fault from being posted twice, once from the neighbours and
  // once from the segments.
  if (found.mixed_strands || found.mixed_unknown || !found.ordered || is_exempt) return;
  Bioseq* sequence = BioseqFindFromSeqLoc(location);
  if (!sequence || sequence->repr != REPR_SEG) return;
  if (SeqLocBadSortOrder(sequence, location)) out_of_order();
  if (SeqLocMixedStrands(sequence, location)) mixed();
}

// Counts the parts whose kx number is zero or less and posts a single message for them together.
// Parts without an id don't count.
void check_kx_zero(ValidStruct* state, const SeqLoc* location) {
  int count = 0;
  for (const SeqLoc& part : parts_of(location)) {
    const SeqId* id = SeqLocId(&part);
    count += id && id->choice == SEQID_KX && id->data.int_value <= 0;
  }
  if (count == 0) return;
  const Bioseq* sequence = state->currentBioseq;
  const std::string name = sequence ? seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG) : "?";
  ValidErr(state, SEV_REJECT, FeatError::FeatureLocationIsKx0,
           "Feature has %d kx|0 location%s on Bioseq %s", count, count > 1 ? "s" : "",
           name.c_str());
}

// Sequences may be built of others that name them again.
bool is_far(const SeqLoc* location, std::unordered_set<const Bioseq*>* visited) {
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice == SEQLOC_NULL) continue;
    const SeqId* id = SeqLocId(&part);
    if (!id) continue;
    const Bioseq* sequence = find_own_first(id);
    if (!sequence) return true;
    // A sequence met before is skipped: had it been far, the search would have ended already. This
    // also stops the recursion when sequences refer to each other in a ring.
    if (!visited->insert(sequence).second) continue;
    if (sequence->repr == REPR_SEG) {
      for (const SeqLoc& segment : each(sequence_segments(sequence))) {
        if (is_far(&segment, visited)) return true;
      }
    }
    for (const DeltaSeq& piece : each(sequence_delta_parts(sequence))) {
      if (piece.choice == DELTA_LOC && is_far(record_of<SeqLoc>(&piece), visited)) return true;
    }
  }
  return false;
}

}  // namespace

// The label opens most messages. Without a current feature, as for a location of a sequence, no
// exemption applies.
void ValidateSeqLoc(ValidStruct* state, const SeqLoc* location, const char* label) {
  if (!location) return;
  check_kx_zero(state, location);
  const Wording how{SEV_ERROR, std::string(label) + ": ", "SeqLoc", ""};
  // Printing is put off until a fault needs the text, so sound locations don't pay for it.
  const auto with_text = [&] {
    Wording wording = how;
    wording.text = printed_location(location);
    return wording;
  };
  if (SeqLocMixCount(location) > 1) {
    ValidErr(state, SEV_ERROR, FeatError::NestedSeqLocMix,
             "%s: SeqLoc [%s] has nested SEQLOC_MIX elements", label,
             printed_location(location).c_str());
  }

  const Bioseq* sequence = BioseqFindFromSeqLoc(location);
  Neighbours neighbours(sequence && sequence->topology == TOPOLOGY_CIRCULAR);
  for (const SeqLoc& part : parts_of(location)) {
    if (part.choice == SEQLOC_NULL) continue;
    const bool is_good = is_in_range(part);
    // A part out of range is still compared for strand and repetition, but its positions don't
    // count for order or adjacency.
    if (neighbours.add(part_of(part, false), is_good)) {
      ValidErr(state, SEV_ERROR, FeatError::DuplicateInterval, "Duplicate exons in location");
    }
    if (!is_good) {
      ValidErr(state, SEV_REJECT, FeatError::Range, "%s: SeqLoc [%s] out of range", label,
               printed_location(&part).c_str());
    }
  }

  Arrangement found = neighbours.result();
  const SeqFeat* feature = state->currentFeature;
  const uint8_t subtype = feature ? FindFeatDefType(feature) : uint8_t(FEATDEF_BAD);
  const bool is_loose = feature && (subtype == FEATDEF_PUB || feature->data.choice == SEQFEAT_HET);
  const bool is_exempt =
      is_loose || subtype == FEATDEF_MISC_RECOMB || subtype == FEATDEF_PRIMER_BIND;
  // The exemptions change a copy of the summary before anything is posted from it, so they must
  // stay ahead of the reports below.
  if (is_loose) found.adjacent = false;
  if (is_exempt) found.ordered = true;
  if (subtype == FEATDEF_PRIMER_BIND) found.mixed_strands = found.mixed_unknown = false;
  if (found.adjacent) {
    report(state, with_text(), feature && feature->except ? SEV_WARNING : SEV_ERROR,
           FeatError::AbuttingIntervals, "Adjacent intervals");
  }
  // Trans-splicing excuses order and strands, but not adjacent intervals, which have been posted
  // by now.
  if (feature && is_excepted(feature, "trans-splicing")) return;
  const bool is_sound = found.ordered && !found.mixed_strands && !found.mixed_unknown;
  // A sound arrangement needs a further look just on a segmented sequence; elsewhere the text
  // needn't be printed.
  if (is_sound && (!sequence || sequence->repr != REPR_SEG)) return;
  report_strands_and_order(state, location, found, is_exempt, with_text());
}

// Unlike ValidateSeqLoc(), lets single points take part in positions, treats the sequence as
// linear and doesn't test ranges. Its faults are warnings, except for a wrong strand.
void ValidateAnticodon(ValidStruct* state, const SeqLoc* anticodon) {
  if (!anticodon) return;
  const Wording how{SEV_WARNING, "", "Anticodon", printed_location(anticodon)};
  Neighbours neighbours(false);
  for (const SeqLoc& part : parts_of(anticodon)) {
    if (part.choice == SEQLOC_NULL || !neighbours.add(part_of(part, true), true)) continue;
    ValidErr(state, SEV_WARNING, FeatError::DuplicateInterval,
             "Duplicate anticodon exons in location");
  }
  const Arrangement& found = neighbours.result();
  if (found.adjacent) {
    report(state, how, SEV_WARNING, FeatError::AbuttingIntervals, "Adjacent intervals");
  }
  if (const SeqFeat* trna = state->currentFeature) {
    // Minus is set against everything else, so a plus and an unknown strand agree.
    const bool is_minus = SeqLocStrand(anticodon) == STRAND_MINUS;
    const bool should_be_minus = SeqLocStrand(trna->location) == STRAND_MINUS;
    if (is_minus != should_be_minus) {
      ValidErr(state, SEV_ERROR, FeatError::BadAnticodonStrand, "Anticodon should be on %s strand",
               should_be_minus ? "minus" : "plus");
    }
    if (is_excepted(trna, "trans-splicing")) return;
  }
  report_strands_and_order(state, anticodon, found, false, how);
}

bool LocationIsFar(const SeqLoc* location) {
  std::unordered_set<const Bioseq*> visited;
  return is_far(location, &visited);
}

bool NoFetchFunctions() { return !ObjMgrProcFindNext(nullptr, OMPROC_FETCH, 0, 0, nullptr); }

// Answers false at once if a fetch function is registered. Otherwise the first far part ends the
// search and sets farFetchFailure, which isn't cleared here.
bool cannot_be_read(ValidStruct* state, const SeqLoc* location) {
  if (!NoFetchFunctions()) return false;
  for (const SeqLoc& part : parts_of(location)) {
    // What can't be fetched stays far.
    const auto [known, is_new] = state->is_far.try_emplace(BioseqFind(SeqLocId(&part)), false);
    // Parts whose sequence isn't found share the null key, so that entry is worked out anew each
    // time; other answers are reused.
    if (is_new || !known->first) known->second = LocationIsFar(&part);
    if (known->second) return state->farFetchFailure = true;
  }
  return false;
}

}  // namespace quorl
