// Coding regions and their mRNAs: each coding region should lie in one, and their numbers should
// agree for each gene.
#include <algorithm>
#include <string>
#include <unordered_map>

#include "objects/content_visitors.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objmgr/kx_cache.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/records.h"
#include "validator/sequence/feature_pass.h"

namespace quorl {

// Cross-references that have no feature ID, or whose ID finds no feature in the same entity, are
// dropped, so the result can be shorter than the list of cross-references, or empty.
std::vector<SeqFeat*> cross_referenced(const SeqFeat* feature) {
  std::vector<SeqFeat*> features;
  for (const SeqFeatXref& xref : each(feature->xref)) {
    if (xref.id.choice == 0) continue;
    SeqFeat* found =
        SeqMgrGetFeatureByFeatID(feature->index.entity_id, nullptr, nullptr, &xref.id, nullptr);
    if (found) features.push_back(found);
  }
  return features;
}

namespace {

bool names(const SeqFeat* feature, const SeqFeat* other) {
  return std::ranges::count(cross_referenced(feature), other) > 0;
}
bool have_local_ids(const SeqFeat* a, const SeqFeat* b) {
  return a->id.choice == FEATID_LOCAL && b->id.choice == FEATID_LOCAL;
}
// Both features need local IDs, and each must lead to the very object of the other. A reference in
// one direction isn't enough.
bool IdXrefsAreReciprocal(const SeqFeat* a, const SeqFeat* b) {
  return have_local_ids(a, b) && names(a, b) && names(b, a);
}

// Returns 0 when there is no ID. A KX ID holds its number itself, any other kind is looked up.
int32_t protein_number(const SeqId* id) {
  if (!id) return 0;
  return id->choice == SEQID_KX ? id->data.int_value : GetKXForSeqId(id);
}

// Does the mRNA's own note name another protein than the coding region has?
bool names_other_protein(const SeqFeat* cds, const SeqFeat* mrna) {
  const int32_t number = cds->product ? protein_number(SeqLocId(cds->product)) : 0;
  const UserObject* link = mrna->ext ? FindUopByTag(mrna->ext, "MrnaProteinLink") : nullptr;
  const UserField* field = link ? link->data : nullptr;
  // Anything missing on either side means there is nothing to contradict, so the answer is false
  // and not an error.
  if (number == 0 || !field || field->choice != USERFIELD_STR || !field->label ||
      !same_text(field->label->str, "protein seqID")) {
    return false;
  }
  const Owned<SeqId, SeqIdSetFree> id(
      MakeSeqID(static_cast<const char*>(field->data.pointer_value)));
  const int32_t other = protein_number(id.get());
  // A 0 here means that the named protein has no known number, which doesn't count as a conflict.
  return other != 0 && other != number;
}

// Called for a pair that match has just made. It gives at most one message: the protein link is
// looked at only when the cross-references agree.
void compare_xrefs(ValidStruct* state, SeqFeat* cds, SeqFeat* mrna) {
  if (!have_local_ids(cds, mrna)) return;
  // One foreign target is enough, even beside a correct reference to the partner. A feature whose
  // references lead nowhere names no other, since any_of is false for an empty list.
  const auto names_another = [](const SeqFeat* feature, const SeqFeat* partner) {
    return std::ranges::any_of(cross_referenced(feature),
                               [&](const SeqFeat* other) { return other != partner; });
  };
  if (names_another(cds, mrna) || names_another(mrna, cds)) {
    const LookAt here(state, cds);
    ValidErr(state, SEV_WARNING, FeatError::SeqFeatXrefNotReciprocal,
             "CDS/mRNA unambiguous pair have erroneous cross-references");
  } else if (names_other_protein(cds, mrna)) {
    const LookAt here(state, mrna);
    ValidErr(state, SEV_WARNING, FeatError::SeqFeatXrefProblem,
             "MrnaProteinLink inconsistent with feature ID cross-references");
  }
}

// Pairs coding regions with mRNAs one to one. The candidates are collected once in the
// constructor; run then goes over them repeatedly and keeps its results in the scratch entries of
// the state, where ValidateCDSmRNAmatch reads mrnaCount, productsUnique and xrefReciprocal
// afterwards.
class Pairing {
 public:
  Pairing(const BioseqValidState& record, const PlacedFeatures& features) : state_(record.state) {
    for (const FeatureIndexContext& one : features) {
      if (one.subtype == FEATDEF_CDS) cds_.push_back({one.feature, candidates(one)});
    }
  }

  // Coding regions with one mRNA claim it, which may leave others with only one.
  void run() {
    // Say A overlaps m1 and m2, and B only m1. The first round leaves A open and gives m1 to B,
    // the second finds just m2 left for A, and the third changes nothing and ends the loop. It
    // must end, because each further round needs a newly paired coding region.
    for (bool found = true; found;) {
      found = false;
      for (const auto& [cds, mrnas] : cds_) {
        // This reference stays in use while match looks up mRNAs in the same scratch, so that
        // container must keep references valid when it grows.
        FeatureScratch& own = state_->scratch[cds];
        // Paired coding regions are skipped. Looking again would find their own mRNA taken and set
        // their count back to 0, and they would be reported as having none.
        if (!own.paired) found |= match(cds, mrnas, &own);
      }
    }
  }

 private:
  // Overlap comes first. Cross-references add mRNAs only when none of the overlapping ones is a
  // reciprocal partner.
  std::vector<SeqFeat*> candidates(const FeatureIndexContext& cds) const {
    std::vector<SeqFeat*> mrnas;
    // With slippage or trans-splicing the intervals of the coding region need not line up with the
    // exons of the mRNA, so these are matched as a subset and not by internal boundaries.
    const bool is_odd = is_excepted(cds.feature, "ribosomal slippage") ||
                        is_excepted(cds.feature, "trans-splicing");
    SeqMgrGetAllOverlappingFeatures(
        cds.feature->location, FEATDEF_MRNA, nullptr,
        is_odd ? OVERLAP_SUBSET : OVERLAP_INTERNAL_BOUNDARIES, &mrnas,
        [](SeqFeat* mrna, FeatureIndexContext* context) {
          // The callback captures nothing, so the vector reaches it through user_data.
          static_cast<std::vector<SeqFeat*>*>(context->user_data)->push_back(mrna);
          return true;
        });
    const bool has_partner = std::ranges::any_of(
        mrnas, [&](const SeqFeat* mrna) { return IdXrefsAreReciprocal(cds.feature, mrna); });
    // An mRNA added here can't be among the overlapping ones already, as none of those was
    // reciprocal. It may lie elsewhere, which is why match checks the locations again.
    for (SeqFeat* other : has_partner ? std::vector<SeqFeat*>() : cross_referenced(cds.feature)) {
      if (FindFeatDefType(other) == FEATDEF_MRNA && IdXrefsAreReciprocal(cds.feature, other)) {
        mrnas.push_back(other);
      }
    }
    return mrnas;
  }

  // True when another mRNA found its coding region.
  bool match(SeqFeat* cds, const std::vector<SeqFeat*>& mrnas, FeatureScratch* own) {
    // Every round starts afresh, since the number of free mRNAs may have fallen since the last
    // one.
    own->mrnaCount = 0;
    own->productsUnique = true;
    own->xrefReciprocal = false;
    SeqFeat* only = nullptr;
    std::string first_product;
    for (SeqFeat* mrna : mrnas) {
      if (const SeqId* product = SeqLocId(mrna->product)) {
        const std::string id = seqid_text(product, SEQID_TEXT_FASTA_LONG);
        if (first_product.empty()) {
          first_product = id;
        } else if (id == first_product) {
          own->productsUnique = false;
        }
      }
      // The skip stands after the comparison of products, so an mRNA that is already claimed still
      // bears on productsUnique but no longer on mrnaCount.
      if (state_->scratch[mrna].paired) continue;
      ++own->mrnaCount;
      only = mrna;
      own->xrefReciprocal |= IdXrefsAreReciprocal(cds, mrna);
    }
    // With 0 or several free mRNAs the coding region stays open. The values just stored remain for
    // a later round or for the final report.
    if (own->mrnaCount != 1) return false;
    own->paired = true;
    state_->scratch[only].paired = true;
    compare_xrefs(state_, cds, only);
    if (SeqLocAinB(cds->location, only->location) < 0) {
      const LookAt here(state_, cds);
      ValidErr(state_, SEV_WARNING, FeatError::CDSmRNAXrefLocationProblem,
               "CDS not contained within cross-referenced mRNA");
    }
    return true;
  }

  ValidStruct* const state_;
  std::vector<std::pair<SeqFeat*, std::vector<SeqFeat*>>> cds_;
};

// A gene named by the feature itself goes before one found by overlap. A suppressing reference
// means no gene, and overlap is then not tried.
SeqFeat* gene_of_transcript(const SeqFeat* feature, Bioseq* sequence) {
  const GeneRef* xref = SeqMgrGetGeneXref(feature);
  if (!xref) return SeqMgrGetOverlappingGene(feature->location, nullptr);
  return SeqMgrGeneIsSuppressed(xref) ? nullptr : gene_named_by(*xref, sequence);
}

void compare_counts_by_gene(const BioseqValidState& record, const PlacedFeatures& features) {
  struct Counts {
    int cds = 0, mrnas = 0;
  };
  std::unordered_map<SeqFeat*, Counts> genes;
  for (const FeatureIndexContext& one : features) {
    const uint8_t subtype = one.subtype;
    if (subtype != FEATDEF_CDS && subtype != FEATDEF_MRNA) continue;
    SeqFeat* gene = gene_of_transcript(one.feature, record.bioseq);
    if (gene) ++(subtype == FEATDEF_CDS ? genes[gene].cds : genes[gene].mrnas);
  }
  // Going over the features again, and not over the map, gives the messages in the order of the
  // features.
  for (const FeatureIndexContext& one : features) {
    const auto found = genes.find(one.feature);
    if (found == genes.end()) continue;
    const Counts& counts = found->second;
    // A gene with 1 coding region and 3 mRNAs is reported. One with 2 coding regions and 1 mRNA
    // isn't, nor is one without coding regions.
    if (counts.cds == 0 || counts.mrnas < 2 || counts.cds == counts.mrnas) continue;
    const LookAt here(record.state, one.feature);
    ValidErr(record.state, SEV_WARNING, FeatError::CDSmRNAmismatch,
             "mRNA count (%d) does not match CDS (%d) count for gene", counts.mrnas, counts.cds);
  }
}

}  // namespace

// The pairing has to run before the last loop, which reads the scratch entries it fills. It also
// runs for records that need no mRNAs, because it reports bad cross-references on the way.
void ValidateCDSmRNAmatch(const BioseqValidState& record, const PlacedFeatures& features,
                          const FeatureCounts& counts) {
  constexpr size_t kSummedUp = 10;  // messages of one kind
  if (counts.cds == 0) return;
  ValidStruct* state = record.state;
  const char* division = division_of(source_descriptor_of(record.bioseq));
  const bool has_no_mrnas =
      has_id(record.bioseq, SEQID_MARDECK) &&
      (!has_text(division) || equal_text(division, "BCT") || equal_text(division, "VRL"));
  // A missing mRNA is worth a message only where the record has genes and mRNAs at all.
  const bool has_all = counts.genes > 0 && counts.mrnas > 0;
  if (has_all && !has_no_mrnas) compare_counts_by_gene(record, features);
  Pairing(record, features).run();
  if (has_no_mrnas) return;

  // Built once, ahead of the loop, and used for each coding region without an mRNA.
  const FeatureSelection repeats = SeqMgrBuildFeatureIndex(record.bioseq, 0, FEATDEF_REPEAT_REGION);
  std::vector<SeqFeat*> unmatched;
  for (const FeatureIndexContext& one : features) {
    if (one.subtype != FEATDEF_CDS) continue;
    const FeatureScratch& own = state->scratch[one.feature];
    const LookAt here(state, one.feature);
    // A reciprocal cross-reference settles which mRNA is meant, so several overlapping ones are
    // then accepted.
    if (own.mrnaCount > 1 && !own.xrefReciprocal) {
      ValidErr(state, own.productsUnique ? SEV_INFO : SEV_WARNING, FeatError::CDSwithMultipleMRNAs,
               "CDS overlapped by %d mRNAs%s", own.mrnaCount,
               own.productsUnique ? ", but product locations are unique" : "");
    } else if (own.mrnaCount == 0 && has_all && !one.feature->pseudo &&
               !OverlappingGeneIsPseudo(one.feature) &&
               !SeqMgrGetOverlappingFeature(one.feature->location, FEATDEF_REPEAT_REGION, &repeats,
                                            nullptr, OVERLAP_CONTAINED, nullptr)) {
      // Collected and not reported at once, because the total decides between single messages and
      // one summary. Pseudo features, those under a pseudo gene and those inside a repeat region
      // are left out.
      unmatched.push_back(one.feature);
    }
  }
  // Nine unmatched coding regions give nine messages, ten give one with the totals.
  if (unmatched.size() >= kSummedUp) {
    ValidErr(state, SEV_WARNING, FeatError::CDSwithNoMRNAOverlap,
             "%d out of %d CDSs overlapped by 0 mRNAs", int(unmatched.size()), counts.cds);
    return;
  }
  for (SeqFeat* cds : unmatched) {
    const LookAt here(state, cds);
    ValidErr(state, SEV_WARNING, FeatError::CDSwithNoMRNAOverlap, "CDS overlapped by 0 mRNAs");
  }
}

}  // namespace quorl
