/*
 * Checks a set of sequences against the rules of its class. ValidateBioseqSet makes the set the
 * current item and runs a SetCheck, which first counts the sequences at every depth and then
 * chooses the checks by class. Those checks share the counts and look at the members for wrong
 * inner sets, mixed molecules, differing organisms or missing products. Several stop at the first
 * offender, so that one cause doesn't fill the report.
 */
#include "validator/sets.h"

#include <algorithm>
#include <cstring>

#include "objects/entry.h"
#include "objects/features/feature_definitions.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/features/ranges.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

// The names are indexed by class number, so their order must follow the class values. The last is
// 18, "wgs-set"; a higher number other than SETCLASS_OTHER is shown as "not-set".
const char* GetBioseqSetClass(uint8_t set_class) {
  constexpr const char* kNames[] = {"not-set", "nuc-prot",  "segset",       "conset",  "parts",
                                    "kxbb",    "kx",        "mardeck",      "pir",     "pub-set",
                                    "equiv",   "swissprot", "pdb-entry",    "mut-set", "pop-set",
                                    "phy-set", "eco-set",   "gen-prod-set", "wgs-set"};
  if (set_class == SETCLASS_OTHER) return "other";
  return set_class < std::size(kNames) ? kNames[set_class] : kNames[0];
}

// Made for one set and run once: the counts start at zero and run adds to them, so a second run
// would double them. The state and the set are borrowed.
class SetCheck {
 public:
  SetCheck(ValidStruct* state, BioseqSet* set) : state_(state), set_(*set) {}
  void run();

 private:
  // The text goes through "%s", so that a percent sign in it isn't read as a format.
  void wrong(int severity, ErrorKind kind, const char* text) {
    ValidErr(state_, severity, kind, "%s", text);
  }
  void ValidateSetContents();
  void ValidateNucProtSet();
  void ValidateSegmentedSet();
  void ValidatePartsSet();
  void ValidatePopSet();
  void ValidateMardeckSet();
  void LookForMolInfoInconsistency();
  bool CheckForInconsistentBiosources(SeqEntry* entry, const char** first_name);
  void ValidateGenProdSet();
  void IfInGPSmustBeMrnaProduct(Bioseq* sequence);
  void IfInGPSmustBeCDSProduct(Bioseq* sequence);
  bool is_mixture(const Bioseq& sequence, const Bioseq** reference) const;

  ValidStruct* const state_;
  BioseqSet& set_;
  // Filled by ValidateSetContents and including the sequences of nested sets. A segmented sequence
  // is counted here and under its molecule as well.
  int proteins_ = 0, nucleotides_ = 0, segmented_ = 0;
};

void SetCheck::ValidateSetContents() {
  for (SeqEntry& member : each(set_.seq_set)) {
    walk_entry(
        &member, [](BioseqSet&) {},
        [&](const Bioseq& sequence) {
          // Whatever isn't an amino acid sequence counts as a nucleotide, even when its molecule
          // type isn't set.
          ++(sequence.mol == MOL_AA ? proteins_ : nucleotides_);
          segmented_ += sequence.repr == REPR_SEG;
        });
  }
}

// On a genome with its products, each transcript and protein comes from a feature of the genome.
void SetCheck::IfInGPSmustBeMrnaProduct(Bioseq* sequence) {
  if (!enclosing_set(sequence, SETCLASS_GEN_PROD_SET)) return;
  if (SeqMgrGetRNAgivenProduct(sequence, nullptr)) return;
  wrong(SEV_WARNING, PkgError::GenomicProductPackagingProblem,
        "Nucleotide bioseq should be product of mRNA feature on contig, but is not");
}

// The genome is taken to be the first member of the enclosing genomic product set, and without a
// sequence there nothing is checked. One feature that makes this protein and lies on that very
// sequence is enough; a protein with no such feature gets the warning.
void SetCheck::IfInGPSmustBeCDSProduct(Bioseq* sequence) {
  const BioseqSet* genome_set = enclosing_set(sequence, SETCLASS_GEN_PROD_SET);
  const SeqEntry* first = genome_set ? genome_set->seq_set : nullptr;
  if (!first || first->choice != ENTRY_SEQ) return;
  for (const SeqFeat* feature : SeqMgrGetSfpProductList(sequence)) {
    if (BioseqFindFromSeqLoc(feature->location) == record_of<Bioseq>(first)) return;
  }
  wrong(SEV_WARNING, PkgError::GenomicProductPackagingProblem,
        "Protein bioseq should be product of CDS feature on contig, but is not");
}

void SetCheck::ValidateNucProtSet() {
  if (nucleotides_ == 0) {
    wrong(SEV_ERROR, PkgError::NucProtProblem, "No nucleotides in nuc-prot set");
  }
  if (proteins_ == 0) {
    wrong(SEV_ERROR, PkgError::NucProtProblem, "No proteins in nuc-prot set");
  }
  // Several nucleotides are normal beside a segmented sequence, whose parts are counted too.
  if (nucleotides_ > 1 && segmented_ == 0) {
    wrong(SEV_REJECT, PkgError::NucProtProblem, "Multiple unsegmented nucleotides in nuc-prot set");
  }
  int with_source = 0;
  for (const SeqEntry& member : each(set_.seq_set)) {
    if (!member.data.pointer_value) continue;
    if (member.choice == ENTRY_SET) {
      const uint8_t inner = record_of<BioseqSet>(&member)->class_;
      // A segmented set is the one kind of inner set allowed here.
      if (inner == SETCLASS_SEGSET) continue;
      ValidErr(state_, SEV_REJECT, PkgError::NucProtNotSegSet,
               "Nuc-prot Bioseq-set contains wrong Bioseq-set, its class is \"%s\".",
               GetBioseqSetClass(inner));
      // Ends the whole walk, so members behind a wrong set are no longer checked or counted for
      // with_source.
      break;
    }
    auto* sequence = record_of<Bioseq>(&member);
    if (is_nucleotide(sequence->mol)) IfInGPSmustBeMrnaProduct(sequence);
    if (sequence->mol != MOL_AA) continue;
    IfInGPSmustBeCDSProduct(sequence);
    for (const SeqDescr& one : each(sequence->descr)) {
      if (one.choice != DESCR_SOURCE) continue;
      ++with_source;
      // Counts proteins and not descriptors: a protein with two sources adds 1.
      break;
    }
  }
  if (with_source > 0) {
    ValidErr(state_, SEV_WARNING, DescrError::BioSourceOnProtein,
             "Nuc-prot set has %d protein%s with a BioSource descriptor", with_source,
             with_source > 1 ? "s" : "");
  }
  for (const SeqDescr& one : each(set_.descr)) {
    const auto* source = one.choice == DESCR_SOURCE ? record_of<BioSource>(&one) : nullptr;
    // One source with an organism name on the set itself is enough. This leaves the method, so a
    // check added below would be skipped for sets that have one.
    if (source && source->org && has_text(source->org->taxname)) return;
  }
  if (is_product_record(state_->topEntry)) return;
  wrong(SEV_WARNING, DescrError::BioSourceMissing,
        "Nuc-prot set does not contain expected BioSource descriptor");
}

// Compares with a reference that the caller keeps between calls, starting from null. The first
// sequence becomes the reference and is replaced as long as its molecule is unset or other. With
// other, protein, DNA in this order, the protein becomes the reference and the DNA is the mixture.
bool SetCheck::is_mixture(const Bioseq& sequence, const Bioseq** reference) const {
  if (!*reference || (*reference)->mol == MOL_NOT_SET || (*reference)->mol == MOL_OTHER) {
    *reference = &sequence;
    return false;
  }
  return sequence.mol != MOL_OTHER &&
         is_nucleotide(sequence.mol) != is_nucleotide((*reference)->mol);
}

void SetCheck::ValidateSegmentedSet() {
  if (segmented_ == 0) {
    wrong(SEV_ERROR, PkgError::SegSetProblem, "No segmented Bioseq in segset");
  }
  const Bioseq* reference = nullptr;
  for (const SeqEntry& member : each(set_.seq_set)) {
    if (!member.data.pointer_value) continue;
    if (member.choice == ENTRY_SEQ) {
      if (is_mixture(*record_of<Bioseq>(&member), &reference)) {
        // The loop goes on after this, so each sequence that differs from the reference gets a
        // message, while a wrong inner set ends the loop.
        wrong(SEV_REJECT, PkgError::SegSetMixedBioseqs,
              "Segmented set contains mixture of nucleotides and proteins");
      }
    } else if (const uint8_t inner = record_of<BioseqSet>(&member)->class_;
               inner != SETCLASS_PARTS) {
      ValidErr(state_, SEV_REJECT, PkgError::SegSetNotParts,
               "Segmented set contains wrong Bioseq-set, its class is \"%s\".",
               GetBioseqSetClass(inner));
      break;
    }
  }
  // -1 stands for no biomol seen yet. The first MolInfo sets the value and all later ones are held
  // against it.
  int first = -1;
  bool differs = false;
  const auto look = [&](const SeqDescr* descriptors) {
    for (const SeqDescr& one : each(descriptors)) {
      if (one.choice != DESCR_MOLINFO) continue;
      const int biomol = record_of<MolInfo>(&one)->biomol;
      if (first < 0) first = biomol;
      differs |= biomol != first;
    }
  };
  // The descriptors of the set itself come first, then those of the inner sets and sequences, so a
  // MolInfo at any level can disagree.
  look(set_.descr);
  for (SeqEntry& member : each(set_.seq_set)) {
    walk_entry(
        &member, [&](BioseqSet& inner) { look(inner.descr); },
        [&](Bioseq& sequence) { look(sequence.descr); });
  }
  if (differs) {
    wrong(SEV_ERROR, PkgError::InconsistentMolInfoBiomols,
          "Segmented set contains inconsistent MolInfo biomols");
  }
}

void SetCheck::ValidatePartsSet() {
  const Bioseq* reference = nullptr;
  // Once set, it makes the loop pass over the remaining members, so a mixture is reported once.
  bool is_mixed = false;
  for (const SeqEntry& member : each(set_.seq_set)) {
    if (member.choice != ENTRY_SEQ || !member.data.pointer_value || is_mixed) continue;
    is_mixed = is_mixture(*record_of<Bioseq>(&member), &reference);
    if (!is_mixed) continue;
    wrong(SEV_REJECT, PkgError::PartsSetMixedBioseqs,
          "Parts set contains mixture of nucleotides and proteins");
  }
  // A loop of its own, so inner sets are still found when the first loop has stopped comparing.
  for (const SeqEntry& member : each(set_.seq_set)) {
    if (member.choice != ENTRY_SET || !member.data.pointer_value) continue;
    ValidErr(state_, SEV_REJECT, PkgError::PartsSetHasSets,
             "Parts set contains unwanted Bioseq-set, its class is \"%s\".",
             GetBioseqSetClass(record_of<BioseqSet>(&member)->class_));
    break;
  }
}

// Gives a message for each member of that class. The population, mutation, phylogeny, ecology and
// wgs sets use it as well.
void SetCheck::ValidateMardeckSet() {
  for (const SeqEntry& member : each(set_.seq_set)) {
    if (!has_class(&member, SETCLASS_MARDECK)) continue;
    wrong(SEV_WARNING, PkgError::InternalMardeckSet,
          "Bioseq-set contains internal Mardeck Bioseq-set");
  }
}

void SetCheck::LookForMolInfoInconsistency() {
  int first = -1;
  bool is_reported = false;
  for (SeqEntry& member : each(set_.seq_set)) {
    walk_entry(
        &member, [](BioseqSet&) {},
        [&](Bioseq& sequence) {
          // The walk can't be broken off from inside, so after the message the remaining sequences
          // are passed over by treating them as having no MolInfo.
          const MolInfo* info = is_reported ? nullptr : molinfo_of(&sequence);
          // Proteins may accompany the nucleotides, so their peptide biomol is neither the
          // standard nor a difference.
          if (!info || info->biomol == BIOMOL_PEPTIDE) return;
          if (first < 0) first = info->biomol;
          if (info->biomol == first) return;
          is_reported = true;
          wrong(SEV_WARNING, PkgError::InconsistentMolInfoBiomols,
                "Pop/phy/mut/eco set contains inconsistent MolInfo biomols");
        });
  }
}

// Strains of one virus have names of their own.
bool are_one_influenza(const char* a, const char* b) {
  constexpr const char* kVirus = "Influenza virus ";
  // The prefix has 16 characters, so comparing 17 takes in the type letter behind it. Two names
  // with "Influenza virus A" agree whatever follows, but A and B don't.
  return begins_with(a, kVirus) && begins_with(b, kVirus) && Qel_StringNICmp(a, b, 17) == 0;
}

int severity_of_difference(const char* first, const char* name) {
  const char* unnamed = std::strstr(name, " sp. ");
  // Adding 5 takes in " sp. " itself. For "Bacillus sp. X1" the first 13 characters are compared,
  // so "Bacillus sp. Y2" is only a warning.
  if (unnamed && std::strncmp(first, name, size_t(unnamed - name) + 5) == 0) return SEV_WARNING;
  const size_t shorter = std::min(std::strlen(first), std::strlen(name));
  // When one name begins the other, as "Escherichia coli" does "Escherichia coli K-12", the
  // difference is only a warning. An empty name would begin every other, hence the test for a
  // length above 0.
  return shorter > 0 && std::strncmp(first, name, shorter) == 0 ? SEV_WARNING : SEV_ERROR;
}

// True, after a message, at the first organism that doesn't fit the others.
bool SetCheck::CheckForInconsistentBiosources(SeqEntry* entry, const char** first_name) {
  if (!entry->data.pointer_value) return false;
  if (entry->choice == ENTRY_SET) {
    for (SeqEntry& member : each(record_of<BioseqSet>(entry)->seq_set)) {
      // Passes the true upwards, which ends the search at every level after one message.
      if (CheckForInconsistentBiosources(&member, first_name)) return true;
    }
    return false;
  }
  auto* sequence = record_of<Bioseq>(entry);
  const BioSource* source = source_descriptor_of(sequence);
  // A source feature is used only when there is no source descriptor.
  if (!source) {
    const SeqFeat* feature = first_feature(sequence, SEQFEAT_BIOSRC, 0);
    source = feature ? record_of<BioSource>(feature->data) : nullptr;
  }
  const char* name = source && source->org ? source->org->taxname : nullptr;
  if (!name) return false;
  // The first name found becomes the standard for all later members. It points into that record
  // and isn't copied, so the record must outlive the search.
  if (!*first_name) *first_name = name;
  if (same_text(name, *first_name) || are_one_influenza(name, *first_name)) return false;
  wrong(severity_of_difference(*first_name, name), DescrError::InconsistentBioSources,
        "Population set contains inconsistent organisms.");
  return true;
}

void SetCheck::ValidatePopSet() {
  if (state_->isTovlithInSep) {
    wrong(SEV_REJECT, PkgError::TovlithPopSet, "Tovlith record should not be a Pop-set");
  }
  ValidateMardeckSet();
  LookForMolInfoInconsistency();
  const char* first_name = nullptr;
  for (SeqEntry& member : each(set_.seq_set)) {
    if (CheckForInconsistentBiosources(&member, &first_name)) break;
  }
}

void SetCheck::ValidateGenProdSet() {
  if (set_.annot) {
    wrong(SEV_REJECT, PkgError::GenomicProductPackagingProblem,
          "Seq-annot packaged directly on genomic product set");
  }
  // The first member has to be the genome, and its mRNAs are read from the feature index. Without
  // either, only the check for annotations above applies.
  const SeqEntry* first = set_.seq_set;
  if (!state_->useFeatureIndex || !first || first->choice != ENTRY_SEQ ||
      !first->data.pointer_value) {
    return;
  }
  auto* genome = record_of<Bioseq>(first);
  for (const FeatureIndexContext& at : features_on(genome, SEQFEAT_RNA, FEATDEF_MRNA)) {
    const SeqFeat* mrna = at.feature;
    const SeqId* product = SeqLocId(mrna->product);
    // An mRNA without a product is reported too. A product of the kind SEQID_OTHER passes even
    // when its sequence can't be found.
    if (product && (BioseqFind(product) || product->choice == SEQID_OTHER)) continue;
    const LookAt here(state_);
    state_->item = item_number_of(mrna);
    ValidErr(state_, SEV_WARNING, PkgError::GenomicProductPackagingProblem,
             "Product of mRNA feature (%s) not packaged in genomic product set",
             shown(printed_location(mrna->product).c_str()));
  }
}

void SetCheck::run() {
  // Has to come before the switch, since the nuc-prot, segmented and default cases read the
  // counts.
  ValidateSetContents();
  switch (set_.class_) {
    case SETCLASS_NOT_SET:
      wrong(SEV_WARNING, PkgError::BioseqSetClassNotSet, "Bioseq_set class not set");
      break;
    case SETCLASS_NUC_PROT:
      ValidateNucProtSet();
      break;
    case SETCLASS_SEGSET:
      ValidateSegmentedSet();
      break;
    // Reported only when the record has an indexer version and isn't marked as Tovlith.
    case SETCLASS_CONSET:
      if (state_->indexerVersion && !state_->isTovlithInSep) {
        wrong(SEV_ERROR, PkgError::ConSetProblem, "Set class should not be conset");
      }
      break;
    case SETCLASS_PARTS:
      ValidatePartsSet();
      break;
    case SETCLASS_MARDECK:
      ValidateMardeckSet();
      break;
    case SETCLASS_MUT_SET:
    case SETCLASS_PHY_SET:
    case SETCLASS_ECO_SET:
    case SETCLASS_WGS_SET:
      ValidateMardeckSet();
      LookForMolInfoInconsistency();
      break;
    case SETCLASS_POP_SET:
      ValidatePopSet();
      break;
    case SETCLASS_GEN_PROD_SET:
      ValidateGenProdSet();
      break;
    // The remaining classes have no rules of their own here except that they must hold a sequence
    // at some depth.
    default:
      if (nucleotides_ == 0 && proteins_ == 0) {
        wrong(SEV_WARNING, PkgError::EmptySet, "No Bioseqs in this set");
      }
  }
}

}  // namespace

void ValidateBioseqSet(ValidStruct* state, BioseqSet* set) {
  // Comes before the checks so that their messages refer to this set.
  const LookAt here(state, {.currentSet = set, .item = item_number_of(set)});
  SetCheck(state, set).run();
}

}  // namespace quorl
