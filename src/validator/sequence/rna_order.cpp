// Features that follow each other without a gap: untranslated regions around a coding region, and
// the parts of a ribosomal RNA operon.
#include <algorithm>
#include <initializer_list>

#include "objects/features/feature_definitions.h"
#include "record_utils/feature_terms.h"
#include "seqaccess/residues/seq_stream.h"
#include "validator/records.h"
#include "validator/sequence/feature_pass.h"

namespace quorl {
namespace {

// The constructor counts the features, run chooses the strand, and a single pass then compares the
// left end of a region with the remembered right end of the one before. This relies on features
// that come in order of position. The object keeps references, so the record and the features have
// to outlive it.
class UtrCheck {
 public:
  UtrCheck(const BioseqValidState& record, const PlacedFeatures& features)
      : record_(record), features_(features) {
    for (const FeatureIndexContext& one : features) {
      const uint8_t subtype = one.subtype;
      utr5_ += subtype == FEATDEF_5UTR;
      utr3_ += subtype == FEATDEF_3UTR;
      genes_ += subtype == FEATDEF_GENE;
      cds_ += subtype == FEATDEF_CDS;
      if (subtype == FEATDEF_CDS) last_cds_ = &one;
      if (subtype == FEATDEF_5UTR) last_utr5_ = &one;
    }
  }

  void run() {
    if (utr5_ == 0 && utr3_ == 0) return;
    // Outside an mRNA, only one coding region with at most one gene is judged. That also ensures
    // that last_cds_ is set where the next line follows it; for an mRNA it may be null, and the
    // short circuit keeps it from being read.
    if (!record_.isMrna && (cds_ != 1 || genes_ > 1)) return;
    if (!record_.isMrna && is_on_minus(*last_cds_)) {
      check_minus();
    } else {
      check_plus();
    }
  }

 private:
  void post(const FeatureIndexContext& one, const char* text,
            FeatError kind = FeatError::UTRdoesNotAbutCDS) {
    const LookAt here(record_.state, one.feature);
    ValidErr(record_.state, SEV_WARNING, kind, "%s", text);
  }
  // A remembered end of 0 is none.
  static bool is_apart(int32_t end, const FeatureIndexContext& next) {
    // Ends are included, so a region from 0 to 99 abuts one that starts at 100. The sum is made in
    // 64 bits because the largest int32_t would overflow.
    return end > 0 && int64_t{end} + 1 != next.left;
  }
  // The region belongs to another gene than the coding region.
  bool is_excused() const {
    // Two genes get past run only in an mRNA, so for other sequences the answer is false.
    if (genes_ < 2 || !last_cds_ || !last_utr5_) return false;
    const SeqFeat* gene = SeqMgrGetOverlappingGene(last_cds_->feature->location, nullptr);
    const SeqFeat* other = SeqMgrGetOverlappingGene(last_utr5_->feature->location, nullptr);
    // Both genes have to be found; a missing one excuses nothing.
    return gene && other && gene != other;
  }
  void check_plus();
  void check_minus();

  const BioseqValidState& record_;
  const PlacedFeatures& features_;
  int utr5_ = 0, utr3_ = 0, genes_ = 0, cds_ = 0;
  const FeatureIndexContext *last_cds_ = nullptr, *last_utr5_ = nullptr;
};

// Expects 5'UTR, CDS and 3'UTR from left to right. A kind of UTR that occurs more than once isn't
// compared: with two 5'UTRs, utr5_end stays 0 and is_apart has nothing to hold against the CDS.
void UtrCheck::check_plus() {
  const bool excused = is_excused();
  int32_t utr5_end = 0, cds_end = 0, utr3_end = 0;
  bool is_first_cds = true;
  for (const FeatureIndexContext& one : features_) {
    const int32_t right = one.right;
    if (one.subtype == FEATDEF_5UTR && utr5_ < 2) {
      if (is_on_minus(one) && !excused) post(one, "5'UTR is not on plus strand");
      utr5_end = right;
    } else if (one.subtype == FEATDEF_CDS) {
      // Only the first CDS can follow the 5'UTR directly; later ones would be measured against an
      // end that lies behind other coding regions.
      if (is_first_cds && is_apart(utr5_end, one) && !excused) post(one, "5'UTR does not abut CDS");
      is_first_cds = false;
      // Overwritten by each CDS, so the 3'UTR is measured against the nearest one listed before
      // it.
      cds_end = right;
    } else if (one.subtype == FEATDEF_3UTR && utr3_ < 2) {
      if (is_on_minus(one)) {
        post(one, "3'UTR is not on plus strand");
      } else if (utr3_end > 0) {
        if (is_apart(utr3_end, one)) post(one, "Previous 3'UTR does not abut next 3'UTR");
      } else if (cds_end > 0) {
        if (is_apart(cds_end, one)) post(one, "CDS does not abut 3'UTR");
        // Asked only where one CDS and one 3'UTR leave no doubt about the pair. In an mRNA of 1500
        // bases the 3'UTR has to end at 1499.
        if (record_.isMrna && cds_ == 1 && utr3_ == 1 && right != last_position(record_.bioseq)) {
          post(one, "3'UTR does not extend to end of mRNA", FeatError::UTRdoesNotExtendToEnd);
        }
      }
      utr3_end = right;
    }
  }
}

// The mirror image: 3'UTR, CDS and 5'UTR from left to right. After a 3'UTR from 0 to 49 the CDS
// has to start at 50, and if it ends at 349, the 5'UTR at 350. No mRNA gets here and at most one
// gene does, so neither the excuse nor the test of the mRNA's end is needed.
void UtrCheck::check_minus() {
  int32_t utr_end = 0, cds_end = 0;
  bool is_first_cds = true;
  for (const FeatureIndexContext& one : features_) {
    if (one.subtype == FEATDEF_3UTR && utr3_ < 2) {
      // A region on the wrong strand gets this message alone; its distance isn't tested, but its
      // end is still remembered.
      if (!is_on_minus(one)) {
        post(one, "3'UTR is not on minus strand");
      } else if (is_apart(utr_end, one)) {
        post(one, "Previous 3'UTR does not abut next 3'UTR");
      }
      utr_end = one.right;
    } else if (one.subtype == FEATDEF_CDS) {
      if (is_first_cds && is_apart(utr_end, one)) post(one, "CDS does not abut 3'UTR");
      is_first_cds = false;
      cds_end = one.right;
    } else if (one.subtype == FEATDEF_5UTR && utr5_ < 2) {
      if (!is_on_minus(one)) {
        post(one, "5'UTR is not on minus strand");
      } else if (is_apart(cds_end, one)) {
        post(one, "5'UTR does not abut CDS");
      }
      utr_end = one.right;
    }
  }
}

// ---- The ribosomal RNA operon

enum RnaPart : uint8_t {
  // Has to stay 0, as parts are tested as truth values. The order of the names is also the index
  // into the tables of successors_of.
  RNAPART_NONE,
  RNAPART_SMALL,
  RNAPART_ITS1,
  RNAPART_5_8S,
  RNAPART_ITS2,
  RNAPART_LARGE,
  RNAPART_SPACER,  // without a number
};

// For RNA_RRNA the start of the product is enough, for RNA_MISCRNA the whole name has to fit, and
// other types are no part of the operon.
RnaPart WhichRNA(const SeqFeat* feature) {
  const auto* rna = record_of<RnaRef>(feature->data);
  const std::string product = GetRNARefProductString(rna);
  if (!rna || product.empty()) return RNAPART_NONE;
  const char* text = product.c_str();
  if (rna->type == RNA_RRNA) {
    struct Start {
      const char* text;
      RnaPart part;
    };
    // The space at the end keeps longer words out: "16S ribosomal RNA" is the small part, while
    // "16S-23S spacer" fits no entry. "5S ribosomal RNA" has no entry either and gives
    // RNAPART_NONE.
    constexpr Start kStarts[] = {
        {"small ", RNAPART_SMALL}, {"18S ", RNAPART_SMALL},   {"16S ", RNAPART_SMALL},
        {"5.8S ", RNAPART_5_8S},   {"large ", RNAPART_LARGE}, {"26S ", RNAPART_LARGE},
        {"28S ", RNAPART_LARGE},   {"23S ", RNAPART_LARGE},   {"18 ", RNAPART_SMALL},
        {"16 ", RNAPART_SMALL},    {"5.8 ", RNAPART_5_8S},    {"26 ", RNAPART_LARGE},
        {"28 ", RNAPART_LARGE},    {"23 ", RNAPART_LARGE}};
    for (const Start& start : kStarts) {
      if (begins_with(text, start.text)) return start.part;
    }
    return RNAPART_NONE;
  }
  if (rna->type != RNA_MISCRNA) return RNAPART_NONE;
  const auto is_one_of = [&](std::initializer_list<const char*> names) {
    return std::ranges::any_of(names, [&](const char* name) { return same_text(text, name); });
  };
  if (is_one_of({"internal transcribed spacer 1", "internal transcribed spacer1"})) {
    return RNAPART_ITS1;
  }
  if (is_one_of({"internal transcribed spacer 2", "internal transcribed spacer2"})) {
    return RNAPART_ITS2;
  }
  if (is_one_of({"internal transcribed spacer", "ITS", "16S-23S ribosomal RNA intergenic spacer",
                 "16S-23S intergenic spacer", "intergenic spacer"})) {
    return RNAPART_SPACER;
  }
  return RNAPART_NONE;
}

struct Successors {
  RnaPart first, second;  // RNAPART_NONE for none
  bool any() const { return first != RNAPART_NONE; }
  // Without the test of second, an entry with one successor would also accept RNAPART_NONE.
  bool has(RnaPart part) const { return part == first || (second && part == second); }
};
Successors successors_of(RnaPart part, bool is_minus) {
  // Indexed by RnaPart. An empty entry for a real part means that the operon ends there, so
  // whatever abuts it is accepted.
  constexpr Successors kPlus[] = {{},
                                  {RNAPART_ITS1, RNAPART_SPACER},
                                  {RNAPART_5_8S, RNAPART_NONE},
                                  {RNAPART_ITS2, RNAPART_NONE},
                                  {RNAPART_LARGE, RNAPART_NONE},
                                  {},
                                  {RNAPART_LARGE, RNAPART_NONE}};
  // Features still come from left to right, so on the minus strand the operon is met from its
  // large end: ITS2 or the unnumbered spacer follows the large part, and the small part comes
  // last.
  constexpr Successors kMinus[] = {{},
                                   {},
                                   {RNAPART_SMALL, RNAPART_NONE},
                                   {RNAPART_ITS1, RNAPART_NONE},
                                   {RNAPART_5_8S, RNAPART_NONE},
                                   {RNAPART_ITS2, RNAPART_SPACER},
                                   {RNAPART_SMALL, RNAPART_NONE}};
  return (is_minus ? kMinus : kPlus)[part];
}

// Does a gap of the sequence lie exactly between the two places?
bool BaseRangeIsVirtual(Bioseq* sequence, int32_t left, int32_t right) {
  // Keeps the reads at left - 1 and at right inside the sequence; an empty range is no gap.
  if (left < 1 || right <= left || right >= sequence->length) return false;
  const auto is_gap = [&](int32_t position) {
    // Room for one letter and its terminator.
    char letter[2] = "";
    SeqPortStreamInt(sequence, position, position, STRAND_PLUS, STREAM_EXPAND_GAPS_TO_DASHES,
                     letter, nullptr);
    return letter[0] == '-';
  };
  // `right` is the first place behind the gap. For parts that end at 499 and start at 600 the call
  // is (500, 600): 499 and 600 have to be residues, 500 and 599 gap.
  return !is_gap(left - 1) && is_gap(left) && is_gap(right - 1) && !is_gap(right);
}

void compare_parts(const BioseqValidState& record, const FeatureIndexContext& last,
                   RnaPart last_part, const FeatureIndexContext& one, RnaPart part) {
  // Nothing is said across strands, or when either RNA is no known part.
  if (is_on_minus(last) != is_on_minus(one) || !last_part || !part) return;
  const bool is_minus = is_on_minus(one);
  const Successors expected = successors_of(last_part, is_minus);
  const auto post = [&](FeatError kind, const char* text) {
    const LookAt here(record.state, one.feature);
    ValidErr(record.state, SEV_WARNING, kind, "%s", text);
  };
  const int32_t end = last.right, start = one.left;
  // If the last part ends at 499, a start at 500 abuts, 480 overlaps, and 520 lies apart unless
  // 500 to 519 is a gap. Abutting parts are judged by their order, the others only if this part
  // was expected next, so a small part followed at a distance by a large one is silent.
  if (int64_t{end} + 1 == start) {
    // In a segmented sequence one part may be cut in two and so abut itself. Which partial flags
    // face the junction depends on the strand.
    const bool is_split = last_part == part && record.bioseq->repr == REPR_SEG &&
                          (is_minus ? last.partial_left && one.partial_right
                                    : last.partial_right && one.partial_left);
    if (!is_split && expected.any() && !expected.has(part)) {
      post(FeatError::BadRRNAcomponentOrder, "Problem with order of abutting rRNA components");
    }
  } else if (!expected.has(part)) {
    return;
  } else if (start <= end) {
    post(FeatError::BadRRNAcomponentOverlap, "ITS overlaps adjacent rRNA component");
  } else if (!BaseRangeIsVirtual(record.bioseq, end + 1, start)) {
    post(FeatError::ITSdoesNotAbutRRNA, "ITS does not abut adjacent rRNA component");
  }
}

}  // namespace

void check_utrs(const BioseqValidState& record, const PlacedFeatures& features) {
  UtrCheck(record, features).run();
}

void check_rrna_order(const BioseqValidState& record, const PlacedFeatures& features) {
  const FeatureIndexContext* last = nullptr;
  RnaPart last_part = RNAPART_NONE;
  for (const FeatureIndexContext& one : features) {
    // Genes and other features between the RNAs don't break the chain.
    if (one.feature->data.choice != SEQFEAT_RNA) continue;
    const RnaPart part = WhichRNA(one.feature);
    if (last) compare_parts(record, *last, last_part, one, part);
    // An RNA of no known part is remembered too, so a tRNA between two parts keeps them from being
    // compared with each other.
    last = &one;
    last_part = part;
  }
}

}  // namespace quorl
