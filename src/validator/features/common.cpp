/*
 * Tests one indexed feature against the sequence it is annotated on and reports misfits through
 * ValidErr. ValidateSeqFeatCommon builds a short-lived CommonCheck for the feature, whose run()
 * goes from gene intervals over the protein or nucleotide rules to far and segmented locations and
 * intron ends. Apart from messages, it leaves its results in the BioseqValidState passed in, where
 * the publication flag and the counts of full-length protein features build up from call to call.
 * Positions are zero-based throughout and gain one when printed.
 */
#include "validator/features/common.h"

#include <string>

#include "objects/entry.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "record_utils/texts.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/features/splice.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

class CommonCheck {
 public:
  // Keeps references into the record, the context and its feature, so all three must outlive the
  // object.
  CommonCheck(BioseqValidState* record, const FeatureIndexContext& context)
      : record_(*record), state_(record->state), feature_(*context.feature), context_(context) {}

  void run() {
    if (feature_.data.choice == SEQFEAT_GENE) CheckMultiIntervalGene();
    if (record_.isProtein) {
      check_on_protein();
    } else {
      check_on_nucleotide();
    }
    check_far_location();
    // A citation on a feature of another kind counts as much as a publication feature. The flag is
    // set here and never cleared, so one such feature is enough for the record.
    if (feature_.data.choice == SEQFEAT_PUB || feature_.cit) record_.gotPub = true;
    if (SerialNumberInString(feature_.comment)) {
      ValidErr(state_, SEV_INFO, FeatError::SerialInComment,
               "Feature comment may refer to reference by serial number - attach reference "
               "specific comments to the reference REMARK instead.");
    }
    check_segmented_location();
    if (context_.subtype == FEATDEF_INTRON && !is_excepted(&feature_, "nonconsensus splice site")) {
      ValidateIntronEndsAtSpliceSiteOrGap();
    }
  }

 private:
  void invalid(const char* text, int severity = SEV_ERROR) {
    ValidErr(state_, severity, FeatError::InvalidForType, "%s", text);
  }
  bool has_key(const char* key) const {
    return feature_.data.choice == SEQFEAT_IMP && feature_.data.value.pointer_value &&
           same_text(record_of<ImpFeat>(feature_.data)->key, key);
  }
  void CheckMultiIntervalGene();
  bool GeneSpansOrigin() const;
  void check_on_protein();
  void check_on_nucleotide();
  void check_far_location();
  void check_segmented_location();
  void ValidateIntronEndsAtSpliceSiteOrGap();

  BioseqValidState& record_;
  ValidStruct* const state_;
  const SeqFeat& feature_;
  const FeatureIndexContext& context_;
};

// The intervals array holds start and stop in turn, so [1] ends the first interval and [2] begins
// the second. On a circle of 5000 bases, a plus-strand gene with {4800, 4999, 0, 200} passes
// because 4999 is the last position and 0 follows it. On the minus strand the same gene reads
// {200, 0, 4999, 4800}, hence the swapped comparison.
bool CommonCheck::GeneSpansOrigin() const {
  const Bioseq* sequence = record_.bioseq;
  if (sequence->topology != TOPOLOGY_CIRCULAR || context_.interval_count != 2) return false;
  const int32_t last = last_position(sequence);
  const int32_t end_of_first = context_.intervals[1], start_of_second = context_.intervals[2];
  return context_.strand == STRAND_MINUS ? end_of_first == 0 && start_of_second == last
                                         : end_of_first == last && start_of_second == 0;
}

void CommonCheck::CheckMultiIntervalGene() {
  if (context_.interval_count < 2 || is_excepted(&feature_, "trans-splicing")) return;
  // Without one id for the whole location, the intervals can't be compared as positions on one
  // sequence, so the segmented case is handled by merging instead.
  if (!SeqLocId(feature_.location)) {
    // On the parts of a segmented sequence it may still be in one piece.
    if (record_.bioseq->repr != REPR_SEG) return;
    const LocationMerge how{.fuse = true, .merge_overlaps = true};
    // Fewer than two pieces left after merging means that the intervals touch or overlap and leave
    // no gap, so there is nothing to report.
    if (merged_parts(record_.bioseq, feature_.location, nullptr, how).size() < 2) return;
    ValidErr(state_, SEV_WARNING, FeatError::SegmentedGeneProblem,
             "Gene feature on segmented sequence should cover all bases within its extremes");
  } else if (!GeneSpansOrigin()) {
    ValidErr(state_, SEV_WARNING, FeatError::MultiIntervalGene,
             "Gene feature on non-segmented sequence should not have multiple intervals");
  }
}

void CommonCheck::check_on_protein() {
  const Bioseq* protein = record_.bioseq;
  const uint8_t kind = feature_.data.choice;
  // Full length means from 0 to the last position, so 0 to 299 on a protein of 300 residues.
  if (kind == SEQFEAT_PROT && context_.left == 0 && context_.right == last_position(protein)) {
    ++record_.fullLengthProtRefs;
    const auto* names = record_of<ProtRef>(feature_.data);
    // The processed value is used as an array index, so it is compared with the array size first.
    // A larger value still counts in the total above but in no single kind.
    if (names && names->processed < std::size(record_.fullLengthProtRefsByKind)) {
      ++record_.fullLengthProtRefsByKind[names->processed];
    }
  }
  bool is_wrong = kind == SEQFEAT_CDREGION || kind == SEQFEAT_RNA || kind == SEQFEAT_RSITE ||
                  kind == SEQFEAT_TXINIT;
  // A gene on a protein is wrong only inside one of these sets. The results are gathered in one
  // flag, so a protein nested in several of them still gets a single message.
  if (kind == SEQFEAT_GENE) {
    // Where the nucleotide is there, too, it has the genes.
    for (const uint8_t set_class : {SETCLASS_NUC_PROT, SETCLASS_MUT_SET, SETCLASS_POP_SET,
                                    SETCLASS_PHY_SET, SETCLASS_ECO_SET, SETCLASS_GEN_PROD_SET}) {
      is_wrong |= enclosing_set(protein, set_class) != nullptr;
    }
  }
  if (is_wrong) invalid("Invalid feature for a protein Bioseq.");
}

void CommonCheck::check_on_nucleotide() {
  const uint8_t kind = feature_.data.choice;
  if (kind == SEQFEAT_PROT || kind == SEQFEAT_PSEC_STR) {
    invalid("Invalid feature for a nucleotide Bioseq.");
  }
  if (record_.isMrna) {
    // An mRNA is already spliced, so its coding region should be one interval. Ribosomal slippage
    // is the exception, since the reading frame then jumps within the same molecule.
    if (kind == SEQFEAT_CDREGION && context_.interval_count > 1 &&
        !is_excepted(&feature_, "ribosomal slippage")) {
      invalid("Multi-interval CDS feature is invalid on an mRNA (cDNA) Bioseq.",
              has_id(record_.bioseq, SEQID_OTHER) ? SEV_WARNING : SEV_ERROR);
    }
    if (context_.subtype == FEATDEF_MRNA) {
      invalid("mRNA feature is invalid on an mRNA (cDNA) Bioseq.");
    }
    if (has_key("intron") || has_key("CAAT_signal")) {
      invalid("Invalid feature for an mRNA Bioseq.");
    }
  } else if (record_.isPreRna && has_key("CAAT_signal")) {
    invalid("Invalid feature for an pre-RNA Bioseq.");
  }
}

void CommonCheck::check_far_location() {
  const Bioseq* sequence = record_.bioseq;
  // Sequences with an NT_ accession or an EMBL id may refer to sequences outside the record
  // without a warning.
  if (!context_.far_location || has_curated_accession(sequence, {"NT_"}) ||
      has_id(sequence, SEQID_EMBL)) {
    return;
  }
  ValidErr(state_, SEV_WARNING, FeatError::FarLocation,
           "Feature has 'far' location - accession not packaged in record");
}

void CommonCheck::check_segmented_location() {
  const Bioseq* sequence = record_.bioseq;
  if (sequence->repr != REPR_SEG || !context_.bioseq) return;
  for (const SeqLoc& part : parts_of(feature_.location)) {
    const SeqId* id = SeqLocId(&part);
    if (!id || !SeqIdIn(id, sequence->id)) continue;
    // The question is asked of the whole location, not of this part, so a later part would get the
    // same answer. That is why the loop returns after the first part lying on the segmented
    // sequence itself, reported or not.
    if (!DeltaOrFarSeg(state_, feature_.location)) {
      ValidErr(state_, has_curated_accession(sequence, {"NT_"}) ? SEV_WARNING : SEV_ERROR,
               FeatError::LocOnSegmentedBioseq,
               "Feature location on segmented bioseq, not on parts");
    }
    return;
  }
}

// An intron begins with GT and ends with AG, unless it lies in another RNA than mRNA.
void CommonCheck::ValidateIntronEndsAtSpliceSiteOrGap() {
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(feature_.location, &partial5, &partial3);
  // A partial end need not show a splice site, so with both ends partial there is nothing left to
  // test. With one partial end, the other is still tested below.
  if (partial5 && partial3) return;
  const std::pair<uint8_t, const FeatureSelection*> rnas[] = {{FEATDEF_RRNA, &state_->rrnaIndex},
                                                              {FEATDEF_TRNA, &state_->trnaIndex}};
  // An intron contained in an rRNA or tRNA feature is left alone, as it need not follow the GT-AG
  // rule. An empty index can't hold such a feature, so the overlap search is skipped for it.
  for (const auto& [subtype, selection] : rnas) {
    if (!selection->items.empty() &&
        SeqMgrGetOverlappingFeature(feature_.location, subtype, selection, nullptr,
                                    OVERLAP_CONTAINED, nullptr)) {
      return;
    }
  }
  const SpliceReader reader(SeqLocId(feature_.location), SeqLocStrand(feature_.location));
  if (!reader.is_open() || IsOrganelleBioseq(state_, reader.sequence())) return;
  const int32_t last = last_position(reader.sequence());
  const int32_t start = SeqLocStart(feature_.location), stop = SeqLocStop(feature_.location);
  // Both ends must lie within the sequence before any bases are read from it.
  if (start < 0 || stop > last) return;
  const bool is_minus = reader.is_minus();
  const std::string label = reader.label(149);
  const auto is_at_end = [&](int32_t position) { return position == 0 || position == last; };
  if (!partial5) {
    // On the minus strand the intron begins at its higher coordinate. For 100 to 199 on that
    // strand, the donor is read from 199 and reported as position 200, while the acceptor is read
    // up to 100 and reported as 101.
    const int32_t position = is_minus ? stop : start;
    const std::string bases = reader.from(position, 2);
    const bool is_terminal = is_at_end(position);
    // GC is accepted as a donor beside GT, and two dashes pass as a gap. One dash with one base is
    // still reported. At the first or last position of the sequence the message drops to
    // information.
    if (bases != "GT" && bases != "GC" && bases != "--") {
      ValidErr(state_, is_terminal ? SEV_INFO : SEV_WARNING, FeatError::NotSpliceConsensusDonor,
               "Splice donor consensus (GT) not found at start of %sintron, position %ld of %s",
               is_terminal ? "terminal " : "", long(position) + 1, label.c_str());
    }
  }
  if (!partial3) {
    const int32_t position = is_minus ? start : stop;
    const std::string bases = reader.up_to(position, 2);
    const bool is_terminal = is_at_end(position);
    if (bases != "AG" && bases != "--") {
      ValidErr(state_, is_terminal ? SEV_INFO : SEV_WARNING, FeatError::NotSpliceConsensusAcceptor,
               "Splice acceptor consensus (AG) not found at end of %sintron, position %ld of %s%s",
               is_terminal ? "terminal " : "", long(position) + 1, label.c_str(),
               is_terminal ? ", but at end of sequence" : "");
    }
  }
}

}  // namespace

void ValidateSeqFeatCommon(BioseqValidState* record, const FeatureIndexContext& context) {
  const LookAt here(record->state, context.feature);
  CommonCheck(record, context).run();
}

// A location whose sequence can't be found gives false. A delta sequence counts only while the
// state records no nuc-prot set, and a segmented one only while it records no parts set.
bool DeltaOrFarSeg(const ValidStruct* state, const SeqLoc* location) {
  const Bioseq* sequence = BioseqFindFromSeqLoc(location);
  if (!sequence) return false;
  return (sequence->repr == REPR_DELTA && !state->hasNucProt) ||
         (sequence->repr == REPR_SEG && !state->hasPartsSet);
}

}  // namespace quorl
