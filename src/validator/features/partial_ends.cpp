/*
 * Compares the partial flag of a feature with the partial bits of its location and product, then
 * reports partial ends that nothing explains. run() first judges whether the three agree, then
 * goes through the fault bits of the product and those of the location. For a start or stop of the
 * location, is_explained looks through PartialEndCheck for a CDS, mRNA or gene with the same end,
 * and after that for a splice site or gap. The neighbours come from the feature index, so without
 * it such ends aren't reported at all.
 */
#include "validator/features/partial_ends.h"

#include <algorithm>

#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/features/splice.h"
#include "validator/locations.h"
#include "validator/records.h"
#include "validator/sequence/feature_pass.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

// The bits that are findings by themselves, in the order in which they are posted. The list serves
// product_ and location_ alike; a bit that isn't in it, such as PARTIAL_OTHER, counts only in
// check_agreement.
constexpr uint32_t kFaults[] = {PARTIAL_START_NOT_AT_END, PARTIAL_STOP_NOT_AT_END,
                                PARTIAL_INTERNAL_NOT_AT_END, PARTIAL_LIMIT_WRONG};
const char* text_of(uint32_t fault) {
  switch (fault) {
    case PARTIAL_START_NOT_AT_END:
      return "Start does not include first/last residue of sequence";
    case PARTIAL_STOP_NOT_AT_END:
      return "Stop does not include first/last residue of sequence";
    case PARTIAL_INTERNAL_NOT_AT_END:
      return "Internal partial intervals do not include first/last residue of sequence";
    default:
      return "Improper use of partial (greater than or less than)";
  }
}

// The order of arguments matters: a is the strand of the checked feature, b that of its neighbour.
// An unknown strand passes for anything but minus. A neighbour on both strands fits every feature,
// but a feature on both strands doesn't fit a neighbour on plus.
bool are_compatible(uint8_t a, uint8_t b) {
  return a == b || b == STRAND_BOTH || (a == STRAND_UNKNOWN && b != STRAND_MINUS) ||
         (b == STRAND_UNKNOWN && a != STRAND_MINUS);
}
bool have_same_extremes(const FeatureIndexContext& a, const FeatureIndexContext& b) {
  return a.left == b.left && a.right == b.right;
}
// Each interval takes two numbers, hence twice the count. The counts are compared first, since
// std::equal takes the length from a and would read past the end of a shorter b.
bool have_same_intervals(const FeatureIndexContext& a, const FeatureIndexContext& b) {
  return a.interval_count == b.interval_count &&
         std::equal(a.intervals, a.intervals + 2 * a.interval_count, b.intervals);
}

// Is the partial end of a feature that of another, which it has to follow?
class PartialEndCheck {
 public:
  // Any end but PARTIAL_START_NOT_AT_END is taken for the stop. If the index doesn't give back
  // this very feature, is_indexed_ stays false and all the SameAs tests say no.
  PartialEndCheck(ValidStruct* state, const SeqFeat* feature, uint32_t end)
      : state_(state), feature_(*feature), is_start_(end == PARTIAL_START_NOT_AT_END) {
    is_indexed_ =
        SeqMgrGetDesiredFeature(feature->index.entity_id, nullptr, 0, 0, feature, &own_) == feature;
  }

  // An mRNA may be longer than its CDS, so for it the end in question decides, by ends_with_cds;
  // other features must share both extremes. For an mRNA this call also sets goes_beyond_, so
  // goes_beyond_cds has a meaning only afterwards.
  bool SameAsCDS() {
    return same_as(FEATDEF_CDS, &FeatureScratch::cds, [&](const FeatureIndexContext& cds) {
      return own_.subtype == FEATDEF_MRNA ? ends_with_cds(cds) : have_same_extremes(own_, cds);
    });
  }
  // An exon has to meet just one end of the mRNA, which must be partial there too. A gene must
  // share both extremes, and a CDS every interval as well.
  bool SameAsMRNA() {
    return same_as(FEATDEF_MRNA, &FeatureScratch::mrna, [&](const FeatureIndexContext& mrna) {
      if (own_.subtype == FEATDEF_EXON) return is_partial(mrna) && edge(mrna) == edge(own_);
      return have_same_extremes(own_, mrna) &&
             (own_.subtype != FEATDEF_CDS || have_same_intervals(own_, mrna));
    });
  }
  // A feature that names its gene by a cross-reference isn't compared with a gene that merely
  // overlaps it.
  bool SameAsGene() const {
    FeatureIndexContext gene{};
    return is_indexed_ && !SeqMgrGetGeneXref(&feature_) &&
           SeqMgrGetOverlappingGene(feature_.location, &gene) &&
           are_compatible(own_.strand, gene.strand) && have_same_extremes(own_, gene);
  }
  bool goes_beyond_cds() const { return goes_beyond_; }

 private:
  // Minus swaps the sides: for a start on minus, true != true is false, so edge() takes the right
  // end. is_partial, in contrast, picks its flag by start or stop alone.
  bool at_left() const { return is_start_ != (own_.strand == STRAND_MINUS); }
  int32_t edge(const FeatureIndexContext& one) const { return at_left() ? one.left : one.right; }
  bool is_partial(const FeatureIndexContext& one) const {
    return is_start_ ? one.partial_left : one.partial_right;
  }
  bool ends_with_cds(const FeatureIndexContext& cds) {
    const int32_t longer = SeqLocAinB(cds.feature->location, feature_.location);
    if (longer < 0) return false;
    // With equal extremes and as many intervals, the inner borders decide alone, whether or not
    // the mRNA is partial at this end.
    if (have_same_extremes(own_, cds) && own_.interval_count == cds.interval_count) {
      return have_same_intervals(own_, cds);
    }
    if (longer == 0 || !is_partial(own_)) return false;
    // How far the mRNA reaches past the CDS at this end. For a start on plus, cds.left 100 and
    // own_.left 80 give 20, which sets goes_beyond_; 100 and 100 give 0, which is a match.
    const int32_t beyond = at_left() ? cds.left - own_.left : own_.right - cds.right;
    goes_beyond_ |= beyond > 0;
    return beyond == 0;
  }

  // The nearest feature of the kind, then those that this one names, then all that overlap it.
  template <class Test>
  bool same_as(uint8_t subtype, SeqFeat* FeatureScratch::*nearest, Test test) {
    if (!is_indexed_ || !own_.intervals) return false;
    const auto fits = [&](const FeatureIndexContext& other) {
      return other.intervals && are_compatible(own_.strand, other.strand) && test(other);
    };
    std::vector<SeqFeat*> candidates;
    const auto scratch = state_->scratch.find(&feature_);
    if (scratch != state_->scratch.end() && scratch->second.*nearest) {
      candidates.push_back(scratch->second.*nearest);
    }
    std::ranges::copy(cross_referenced(&feature_), std::back_inserter(candidates));
    // The candidates are bare pointers, so each is looked up for its context. That also drops
    // those outside the index and those of another subtype, which a cross-reference may well name.
    for (const SeqFeat* one : candidates) {
      FeatureIndexContext context{};
      if (SeqMgrGetDesiredFeature(feature_.index.entity_id, nullptr, 0, 0, one, &context) == one &&
          context.subtype == subtype && fits(context)) {
        return true;
      }
    }
    // What the candidates left behind is forgotten, so that after a failed search the flag speaks
    // for the overlapping features alone.
    goes_beyond_ = false;

    // The callback captures nothing and gets the test through user_data. It overwrites found on
    // every call, so a hit lasts only because returning false ends the walk.
    struct Search {
      decltype(fits)& test;
      bool found;
    } search{fits, false};
    bool subtypes[256] = {};
    subtypes[subtype] = true;
    SeqMgrExploreFeatures(
        own_.bioseq, &search,
        [](SeqFeat*, FeatureIndexContext* context) {
          auto* all = static_cast<Search*>(context->user_data);
          all->found = all->test(*context);
          return !all->found;
        },
        feature_.location, nullptr, subtypes);
    return search.found;
  }

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const bool is_start_;
  bool is_indexed_ = false, goes_beyond_ = false;
  FeatureIndexContext own_{};
};

bool IsPelmaxFeat(const SeqFeat* feature) {  // a domain that was found, in part
  if (feature->data.choice != SEQFEAT_REGION) return false;
  for (const ValNode& node : each(feature->dbxref)) {
    const char* database = record_of<Dbtag>(&node) ? record_of<Dbtag>(&node)->db : nullptr;
    if (equal_text(database, "PELMAX") || equal_text(database, "pelmax")) return true;
  }
  return false;
}

class PartialCheck {
 public:
  PartialCheck(ValidStruct* state, const SeqFeat* feature)
      : state_(state),
        feature_(*feature),
        subtype_(FindFeatDefType(feature)),
        product_(feature->product
                     ? SeqLocPartialCheckEx(feature->product, state->farFetchCDSproducts ||
                                                                  state->farFetchMRNAproducts)
                     : 0),
        location_(SeqLocPartialCheck(feature->location)) {}

  void run() {
    // Past this line at least one of the three is partial. check_agreement counts on that: it
    // takes a complete product for a disagreement without looking at flag or location again.
    if (product_ == 0 && location_ == 0 && !feature_.partial) return;
    check_agreement();
    for (const uint32_t fault : kFaults) {
      if (!(product_ & fault)) continue;
      if (!cannot_be_read(state_, feature_.location)) report(fault, "PartialProduct");
    }
    for (const uint32_t fault : kFaults) {
      if (!(location_ & fault)) continue;
      const bool is_end = fault == PARTIAL_START_NOT_AT_END || fault == PARTIAL_STOP_NOT_AT_END;
      // is_explained may post a milder message itself; it then returns true, so that report()
      // doesn't add a second one for the same end.
      if (is_end ? is_explained(fault) : cannot_be_read(state_, feature_.location)) continue;
      report(fault, "PartialLocation");
    }
  }

 private:
  void post(int severity, const char* text) {
    ValidErr(state_, severity, FeatError::PartialProblem, "%s", text);
  }
  void check_agreement();
  void report_disagreement(int severity);
  bool is_explained(uint32_t end);
  bool is_at_splice_site(uint32_t end);
  void report(uint32_t fault, const char* label);

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const uint8_t subtype_;
  const uint32_t product_, location_;  // what is partial, PARTIAL_... bits
};

// The product is mentioned only if there is one. A complete product with a partial location and no
// flag reads "Inconsistent: Product= complete, Location= partial, Feature.partial= FALSE".
void PartialCheck::report_disagreement(int severity) {
  const auto word = [](bool partial) { return partial ? "partial, " : "complete, "; };
  ValidErr(state_, severity, FeatError::PartialsInconsistent,
           "Inconsistent: %s%sLocation= %sFeature.partial= %s", feature_.product ? "Product= " : "",
           feature_.product ? word(product_) : "", word(location_),
           feature_.partial ? "TRUE" : "FALSE");
}

// The first case that fits wins, so the special ones have to stay before the general disagreement,
// which would otherwise swallow them: a whole, partial location without the flag would also
// satisfy !feature_.partial further down.
void PartialCheck::check_agreement() {
  const auto is_whole = [](const SeqLoc* location) {
    return location && location->choice == SEQLOC_WHOLE;
  };
  if (!feature_.partial && location_ && is_whole(feature_.location)) {
    post(SEV_INFO, "On partial Bioseq, SeqFeat.partial should be TRUE");
  } else if (feature_.partial && is_whole(feature_.product) && !location_ && product_) {
    post(SEV_WARNING,
         "When SeqFeat.product is a partial Bioseq, SeqFeat.location should also be partial");
  } else if (feature_.data.choice == SEQFEAT_GENE && !feature_.product &&
             location_ == PARTIAL_INTERNAL) {
    if (feature_.partial) return;
    post(SEV_WARNING,
         "Gene of 'order' with otherwise complete location should have partial flag set");
  } else if (!product_ && feature_.product) {
    // Here the product is complete while flag or location is partial. A product that isn't found
    // in memory lowers this to SEV_INFO, or to nothing if it can't be read.
    const bool is_here = BioseqFindFromSeqLoc(feature_.product) != nullptr;
    if (is_here || !cannot_be_read(state_, feature_.product)) {
      report_disagreement(is_here ? SEV_WARNING : SEV_INFO);
    }
  } else if (!location_ || !feature_.partial) {
    report_disagreement(SEV_WARNING);
  } else if ((location_ & (PARTIAL_START | PARTIAL_STOP)) && (product_ & PARTIAL_OTHER)) {
    post(SEV_WARNING,
         "5' or 3' partial location should not have unclassified partial in product molinfo "
         "descriptor");
  }
}

// True means that the end is accounted for, even if a message was posted. A gap is accepted in
// silence, and so is a splice site of a CDS unless its sequence is an mRNA, whose introns are
// already gone. Other features, and a CDS for which no splicing is expected, get a SEV_INFO.
bool PartialCheck::is_at_splice_site(uint32_t end) {
  const PartialEnd found = PartialAtSpliceSiteOrGap(feature_.location, end);
  if (!found.is_fine) return false;
  if (found.at_gap) return true;
  const char* text = text_of(end);
  if (subtype_ == FEATDEF_CDS && !SplicingNotExpected(&feature_)) {
    Bioseq* sequence = BioseqFindFromSeqLoc(feature_.location);
    const MolInfo* info = sequence ? molinfo_of(sequence) : nullptr;
    if (info && info->biomol == BIOMOL_MRNA) {
      ValidErr(state_, SEV_WARNING, FeatError::PartialProblem,
               "PartialLocation: %s (but is at consensus splice site, but is on an mRNA that is "
               "already spliced)",
               text);
    }
  } else {
    ValidErr(state_, SEV_INFO, FeatError::PartialProblem,
             "PartialLocation: %s (but is at consensus splice site)", text);
  }
  return true;
}

bool PartialCheck::is_explained(uint32_t end) {
  // Without the index nobody knows what its neighbours would explain.
  if (!state_->useFeatureIndex || IsPelmaxFeat(&feature_)) return true;
  PartialEndCheck ends(state_, &feature_, end);
  if (feature_.data.choice == SEQFEAT_GENE && (ends.SameAsCDS() || ends.SameAsMRNA())) {
    return true;
  }
  if (subtype_ == FEATDEF_MRNA) {
    // This has to run before goes_beyond_cds is asked. An mRNA that runs past an overlapping CDS
    // at this end isn't excused by a gene of the same extent.
    if (ends.SameAsCDS()) return true;
    if (!ends.goes_beyond_cds() && ends.SameAsGene()) return true;
  }
  if (subtype_ == FEATDEF_EXON && ends.SameAsMRNA()) return true;
  if (cannot_be_read(state_, feature_.location)) return true;
  // Sharing the mRNA isn't enough for a CDS; the end must lie at a splice site or gap too. If both
  // hold, the message of is_at_splice_site about a spliced mRNA is also avoided.
  if (feature_.data.choice == SEQFEAT_CDREGION && ends.SameAsMRNA() &&
      PartialAtSpliceSiteOrGap(feature_.location, end).is_fine) {
    return true;
  }
  return is_at_splice_site(end);
}

void PartialCheck::report(uint32_t fault, const char* label) {
  const char* text = text_of(fault);
  // Exceptions count for coding regions only. The rearrangement text silences every fault, also
  // those of the product, while the phrases below excuse just a start or stop.
  if (feature_.data.choice == SEQFEAT_CDREGION) {
    if (feature_.except &&
        Qel_StringStr(feature_.except_text, "rearrangement required for product")) {
      return;
    }
    if (fault == PARTIAL_START_NOT_AT_END || fault == PARTIAL_STOP_NOT_AT_END) {
      for (const char* phrase : {"nonconsensus splice site", "heterogeneous population sequenced",
                                 "low-quality sequence region"}) {
        if (is_excepted(&feature_, phrase)) return;
      }
      text = fault == PARTIAL_START_NOT_AT_END
                 ? "5' partial is not at start AND is not at consensus splice site"
                 : "3' partial is not at stop AND is not at consensus splice site";
    }
  }
  ValidErr(state_, SEV_WARNING, FeatError::PartialProblem, "%s: %s", label, text);
}

}  // namespace

void check_partial(ValidStruct* state, const SeqFeat* feature) {
  PartialCheck(state, feature).run();
}

}  // namespace quorl
