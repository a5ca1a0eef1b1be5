/*
 * Checks a coding region against what surrounds it: its gene and mRNA, its protein product, the
 * genetic code of the organism and its own qualifiers. check_coding_region builds a
 * CodingRegionCheck, which looks up the sequence and the product once, and run then settles
 * whether the feature is pseudo before the checks that depend on it. The functions at the end
 * stand alone, so that other features, mRNAs above all, can use the same rules.
 */
#include "validator/features/coding_region.h"

#include "objects/entry.h"
#include "objects/features/feature_definitions.h"
#include "objects/genetic_code.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/seqloc.h"
#include "validator/ec_numbers.h"
#include "validator/features/splice.h"
#include "validator/features/translation.h"
#include "validator/records.h"
#include "validator/sequence/context.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

bool overlaps(const SeqFeat* feature, uint8_t subtype, int16_t overlap) {
  return SeqMgrGetOverlappingFeature(feature->location, subtype, nullptr, nullptr, overlap,
                                     nullptr) != nullptr;
}

const char* plastid_name(uint8_t genome) {
  // Null means that the genome is no plastid. check_genetic_code uses the result both as that test
  // and as the name in its message.
  switch (genome) {
    case GENOME_CHLOROPLAST:
      return "chloroplast";
    case GENOME_CHROMOPLAST:
      return "chromoplast";
    case GENOME_PLASTID:
      return "plastid";
    case GENOME_CYANELLE:
      return "cyanelle";
    case GENOME_APICOPLAST:
      return "apicoplast";
    case GENOME_LEUCOPLAST:
      return "leucoplast";
    case GENOME_PROPLASTID:
      return "proplastid";
    default:
      return nullptr;
  }
}

// Lives for the check of one feature and owns none of what it points to. The region can be null,
// so methods that read it either run behind the test in run or make the test themselves.
class CodingRegionCheck {
 public:
  CodingRegionCheck(ValidStruct* state, const SeqFeat* feature)
      : state_(state),
        feature_(*feature),
        region_(record_of<CdRegion>(feature->data)),
        sequence_(BioseqFindFromSeqLoc(feature->location)),
        product_(feature->product ? BioseqFindFromSeqLoc(feature->product) : nullptr) {}
  void run();

 private:
  bool has_qualifier(const char* name) const {
    for (const VQQual& one : each(feature_.qual)) {
      if (same_text(one.qual, name)) return true;
    }
    return false;
  }
  void check_exceptions();
  void check_pseudo();
  void check_genetic_code();
  void CdsProductIdCheck();
  void CheckForBadMRNAOverlap();
  void CheckForCommonCDSProduct();
  void CheckCDSPartial();
  void check_comment();
  bool is_at_end(bool start) const;

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const CdRegion* const region_;
  Bioseq *const sequence_, *const product_;  // null when they are not in memory
  // Set by run before any check reads them. The second is kept apart because a feature that is
  // pseudo through its gene alone gets a finding of its own.
  bool is_pseudo_ = false, is_pseudo_by_gene_ = false;
};

void CodingRegionCheck::check_exceptions() {
  if (region_->code_break && contains(feature_.except_text, "RNA editing")) {
    ValidErr(state_, SEV_WARNING, FeatError::TranslExceptAndRnaEditing,
             "CDS has both RNA editing /exception and /transl_except qualifiers");
  }
  const SeqLoc* last = nullptr;
  for (const CodeBreak& exception : each(region_->code_break)) {
    const int16_t relation = SeqLocCompare(exception.loc, feature_.location);
    // A code break may lie inside the coding region or be equal to it. Any other relation, a
    // partial overlap included, is out of range.
    if (relation != SEQLOC_COMP_A_IN_B && relation != SEQLOC_COMP_EQUAL) {
      ValidErr(state_, SEV_ERROR, FeatError::Range, "Code-break location not in coding region");
    }
    // Compared with the break just before it, so three in a row at the same place give two
    // findings.
    if (last && SeqLocCompare(exception.loc, last) == SEQLOC_COMP_EQUAL) {
      ValidErr(state_, SEV_ERROR, FeatError::DuplicateTranslExcept,
               "Multiple code-breaks at same location [%s]",
               printed_location(exception.loc).c_str());
    }
    last = exception.loc;
  }
  // The qualifier alone doesn't make the feature an exception; the flag has to be set along with
  // it.
  if (has_qualifier("exception") && !feature_.except) {
    ValidErr(state_, SEV_WARNING, FeatError::ExceptInconsistent,
             "Exception flag should be set in coding region");
  }
}

void CodingRegionCheck::check_pseudo() {
  if (region_->orf && feature_.product) {
    ValidErr(state_, SEV_ERROR, FeatError::OrfCdsHasProduct,
             "An ORF coding region should not have a product");
  }
  if (is_pseudo_ && feature_.product) {
    // Tells apart a feature that is pseudo because of its gene from one whose own flag says so,
    // since the remedy lies in a different feature. With both, the feature's own flag decides.
    if (is_pseudo_by_gene_ && !feature_.pseudo) {
      ValidErr(state_, SEV_ERROR, FeatError::PseudoCdsViaGeneHasProduct,
               "A coding region overlapped by a pseudogene should not have a product");
    } else {
      ValidErr(state_, SEV_ERROR, FeatError::PseudoCdsHasProduct,
               "A pseudo coding region should not have a product");
    }
  }
  if (is_pseudo_ && SeqMgrGetProtXref(&feature_)) {
    // The kind of sequence under the feature lowers this from an error to a warning.
    const bool is_mild = NGorNT(feature_.location) || IsEMBLAccn(feature_.location);
    ValidErr(state_, is_mild ? SEV_WARNING : SEV_ERROR, FeatError::PseudoCdsHasProtXref,
             "A pseudo coding region should not have a protein xref");
  }
  if (has_qualifier("codon")) {
    ValidErr(state_, SEV_ERROR, FeatError::CodonQualifierUsed,
             "Use the proper genetic code, if available, or set transl_excepts on specific codons");
  }
}

void CodingRegionCheck::check_genetic_code() {
  const SeqDescr* item = nearest_descriptor(state_, sequence_, DESCR_SOURCE);
  const BioSource* source = item ? record_of<BioSource>(item) : nullptr;
  const OrgName* organism = organism_name(source);
  // Without an organism there is no code to expect. A record with a submission as its parent isn't
  // compared either.
  if (!organism || state_->submissionParent) return;
  const char* plastid = plastid_name(source->genome);
  const bool is_mitochondrial = source->genome == GENOME_KINETOPLAST ||
                                source->genome == GENOME_MITOCHONDRION ||
                                source->genome == GENOME_HYDROGENOSOME;
  // Plastids use code 11 whatever the organism says. Mitochondria, kinetoplasts and hydrogenosomes
  // go by mgcode, all else by gcode. A CDS with code 1 on a mitochondrial genome whose mgcode is 2
  // is therefore reported.
  const int expected = plastid ? 11 : is_mitochondrial ? organism->mgcode : organism->gcode;
  // Stays 0 when the region names no code by number, so a CDS without one conflicts with an
  // organism that has code 1 and is shown as "code 0".
  int own = 0;
  for (const ValNode& entry : each(region_->code ? record_of<ValNode>(region_->code) : nullptr)) {
    if (entry.choice == GENCODE_ID) own = entry.data.int_value;
  }
  if (own == expected) return;
  if (plastid) {
    ValidErr(state_, SEV_WARNING, FeatError::GenCodeMismatch,
             "Genetic code conflict between CDS (code %d) and BioSource.genome biological context "
             "(%s) (uses code 11)",
             own, plastid);
  } else {
    ValidErr(state_, SEV_WARNING, FeatError::GenCodeMismatch,
             "Genetic code conflict between CDS (code %d) and BioSource (code %d)", own, expected);
  }
}

void CodingRegionCheck::CdsProductIdCheck() {
  constexpr int32_t kShortFragment = 5;
  if (feature_.product || feature_.pseudo || is_pseudo_by_gene_) return;
  // Here the exception text says that no product is to be expected from the sequence as it stands.
  if (is_excepted(&feature_, "rearrangement required for product")) return;
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(feature_.location, &partial5, &partial3);
  // The last few bases of a region that began elsewhere: 5 bases hold at most one whole codon, so
  // a missing product is accepted. A fragment that is open at its 3' end, or one of 6 bases, is
  // still reported.
  if (partial5 && !partial3 && SeqLocLen(feature_.location) <= kShortFragment) return;
  ValidErr(state_, SEV_ERROR, FeatError::MissingCDSproduct, "Expected CDS product absent");
}

void CodingRegionCheck::CheckForBadMRNAOverlap() {
  bool is_pseudo = feature_.pseudo;
  const GeneRef* xref = SeqMgrGetGeneXref(&feature_);
  // A reference that suppresses the gene names none, so it says nothing about pseudo. One marked
  // as pseudo itself ends the check, while a pseudo gene that it merely names lowers the finding
  // to information.
  if (xref && !SeqMgrGeneIsSuppressed(xref)) {
    if (xref->pseudo) return;
    const GeneRef* gene = gene_of(gene_named_by(*xref, sequence_));
    is_pseudo |= gene && gene->pseudo;
  }
  const auto has_mrna = [&](int16_t overlap) { return overlaps(&feature_, FEATDEF_MRNA, overlap); };
  // Goes on when an mRNA covers the outer ends of the CDS and shares intervals with it, but none
  // agrees with its internal boundaries. With no mRNA nearby, or one that fits, there is nothing
  // to report.
  if (!has_mrna(OVERLAP_EXTREMES) || has_mrna(OVERLAP_INTERNAL_BOUNDARIES) ||
      !has_mrna(OVERLAP_INTERVALS)) {
    return;
  }
  const char* text = "mRNA overlaps or contains CDS but does not completely contain intervals";
  if (has_mrna(OVERLAP_SUBSET)) {
    // These two exceptions explain boundaries that don't match, so they excuse a CDS that some
    // mRNA contains. They don't help when the mRNA fails to contain its intervals.
    if (contains(feature_.except_text, "ribosomal slippage") ||
        contains(feature_.except_text, "trans-splicing")) {
      return;
    }
    text = "mRNA contains CDS but internal intron-exon boundaries do not match";
  }
  ValidErr(state_, is_pseudo ? SEV_INFO : SEV_WARNING,
           is_pseudo ? FeatError::PseudoCDSmRNArange : FeatError::CDSmRNArange, "%s", text);
}

bool NucAndProtNotInNPS(const Bioseq* nucleotide, const Bioseq* protein) {
  const BioseqSet* set = enclosing_set(nucleotide, SETCLASS_NUC_PROT);
  // The test for null has to come first: two sequences that are both outside such a set would
  // otherwise compare as being in the same one.
  return !set || set != enclosing_set(protein, SETCLASS_NUC_PROT);
}

void CodingRegionCheck::CheckForCommonCDSProduct() {
  // The region is tested here because run calls this method for features without one, too.
  if (feature_.pseudo || !region_ || region_->orf || !feature_.product) return;
  const GeneRef* xref = SeqMgrGetGeneXref(&feature_);
  // A pseudo gene over the feature ends the check, unless the feature suppresses its gene, in
  // which case the overlap means nothing.
  if (!(xref && SeqMgrGeneIsSuppressed(xref)) &&
      IsPseudo(SeqMgrGetOverlappingGene(feature_.location, nullptr))) {
    return;
  }
  const SeqEntry* top = state_->topEntry;
  if (!product_) {
    const SeqId* id = SeqLocId(feature_.product);
    const SeqEntry* first =
        has_class(top, SETCLASS_MARDECK) ? record_of<BioseqSet>(top)->seq_set : nullptr;
    // Cases in which a product can be absent from the record without a finding: an id of kind
    // SEQID_OTHER, no top entry or a bare sequence as one, a product record, and a
    // SETCLASS_MARDECK set that begins with a bare sequence.
    if ((id && id->choice == SEQID_OTHER) || !top || top->choice == ENTRY_SEQ ||
        is_product_record(top) || (first && first->choice == ENTRY_SEQ)) {
      return;
    }
    ValidErr(state_, SEV_WARNING, FeatError::MissingCDSproduct,
             "Unable to find product Bioseq from CDS feature");
    return;
  }
  if (sequence_) {
    const BioseqSet* parent = set_around(sequence_->index);
    const bool is_genome = parent && parent->class_ == SETCLASS_GEN_PROD_SET;
    // Genomic sequences directly in a product set, and those with an "NT_" accession, aren't
    // expected to share a nuc-prot set with the protein.
    if (!is_genome && NucAndProtNotInNPS(sequence_, product_) &&
        !has_curated_accession(sequence_, {"NT_"})) {
      ValidErr(state_, SEV_ERROR, FeatError::CDSproductPackagingProblem,
               "Protein product not packaged in nuc-prot set with nucleotide");
    }
  }
  const SeqFeat* other = SeqMgrGetCDSgivenProduct(product_, nullptr);
  // The index answers with a CDS for this product. If that is this feature, no second one has come
  // to light.
  if (!other || other == &feature_) return;
  // In a product record the same protein can be coded on more than one sequence, so a clash counts
  // just when both features lie on the same one.
  if (is_product_record(top) && BioseqFindFromSeqLoc(other->location) != sequence_) return;
  ValidErr(state_, SEV_REJECT, FeatError::MultipleCDSproducts,
           "Same product Bioseq from multiple CDS features");
}

// Does the coding region begin, or end, where the sequence below it does?
bool CodingRegionCheck::is_at_end(bool start) const {
  if (!sequence_) return false;
  const SeqLoc* part = SeqLocFindNext(feature_.location, nullptr);
  if (!start) {
    // Leaves the last part in `part`, as the end of the region lies there. For the start, the
    // first part is kept.
    for (const SeqLoc& one : parts_of(feature_.location)) part = &one;
  }
  // A part of a segmented sequence ends where that does.
  const Bioseq* sequence = part ? BioseqFind(SeqLocId(part)) : nullptr;
  if (!sequence) return false;
  const bool is_minus = SeqLocStrand(part) == STRAND_MINUS;
  // On the minus strand a region starts at its highest position. Start on minus and end on plus
  // are therefore compared with the last position of the sequence, and start on plus and end on
  // minus with 0.
  return start == is_minus ? SeqLocStop(part) == last_position(sequence) : SeqLocStart(part) == 0;
}

void CodingRegionCheck::CheckCDSPartial() {
  const MolInfo* info = product_ ? molinfo_of(product_) : nullptr;
  // Without a product in memory, or without its MolInfo, there is no completeness to compare with.
  if (!info) return;
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(feature_.location, &partial5, &partial3);
  const auto post = [&](int severity, const char* text) {
    ValidErr(state_, severity, FeatError::PartialProblem, "%s", text);
  };
  // A region that runs off its sequence had no room to go on, so the mismatch is a warning. One
  // that stops short inside the sequence is an error.
  const auto by_end = [&](bool start) { return is_at_end(start) ? SEV_WARNING : SEV_ERROR; };
  switch (info->completeness) {
    case COMPLETENESS_COMPLETE:
      if (partial5 || partial3) post(SEV_ERROR, "CDS is partial but protein is complete");
      break;
    case COMPLETENESS_NO_LEFT:
      if (!partial5) post(SEV_ERROR, "CDS is 5' complete but protein is NH2 partial");
      // The protein lacks its beginning, which answers to the 5' end of the CDS. A missing 3' end
      // is a mismatch of its own, so both findings can be posted for one feature.
      if (partial3) post(by_end(false), "CDS is 3' partial but protein is NH2 partial");
      break;
    case COMPLETENESS_NO_RIGHT:
      if (!partial3) post(SEV_ERROR, "CDS is 3' complete but protein is CO2 partial");
      if (partial5) post(by_end(true), "CDS is 5' partial but protein is CO2 partial");
      break;
    case COMPLETENESS_NO_ENDS:
      if (partial5 && !partial3) {
        post(by_end(true), "CDS is 5' partial but protein has neither end");
      } else if (partial3 && !partial5) {
        // When both ends are partial the feature agrees with the protein, and none of the three
        // branches posts anything.
        post(by_end(false), "CDS is 3' partial but protein has neither end");
      } else if (!partial5) {
        // The branches above have dealt with one partial end, so a 5' end that is complete here
        // means that the 3' end is complete as well.
        post(SEV_ERROR, "CDS is complete but protein has neither end");
      }
      break;
    default:
      break;
  }
}

void CodingRegionCheck::check_comment() {
  // The comment has to hold something shaped like a number before the product is consulted at all.
  if (!LookForECnumberPattern(feature_.comment)) return;
  if (product_ && product_->mol == MOL_AA) {
    const SeqFeat* names = SeqMgrGetBestProteinFeature(product_, nullptr);
    const auto* protein =
        names && names->data.choice == SEQFEAT_PROT ? record_of<ProtRef>(names->data) : nullptr;
    for (const ValNode& number : each(protein ? protein->ec : nullptr)) {
      const char* text = record_of<char>(&number);
      // One number of the protein that also appears in the comment is enough to excuse it, as the
      // information is then where it belongs. Without a protein product the finding is always
      // posted.
      if (has_text(text) && Qel_StringStr(feature_.comment, text)) return;
    }
  }
  ValidErr(state_, SEV_INFO, FeatError::EcNumberProblem, "Apparent EC number in CDS comment");
}

void CodingRegionCheck::run() {
  check_identifier_qualifiers(state_, &feature_, "a CDS");
  // Both flags have to be settled first, since the choice of translation checks and several
  // methods below rely on them.
  is_pseudo_by_gene_ = OverlappingGeneIsPseudo(&feature_);
  is_pseudo_ = feature_.pseudo || has_qualifier("pseudo") || is_pseudo_by_gene_;
  const bool is_conflict = region_ && region_->conflict;
  // A declared conflict has its own check in place of translation and splicing, and takes
  // precedence over pseudo. A pseudo region without a conflict gets neither.
  if (is_conflict) {
    CdConflictCheck(state_, &feature_);
  } else if (!is_pseudo_) {
    CdTransCheck(state_, &feature_);
    SpliceCheckEx(state_, &feature_, false);
  }
  CdsProductIdCheck();
  if (region_) {
    check_exceptions();
    check_pseudo();
    check_genetic_code();
  }
  CheckForBadGeneOverlap(state_, &feature_);
  CheckForBadMRNAOverlap();
  // Finding the CDS of a product goes through the feature index, so these two wait until one is
  // available.
  if (state_->useFeatureIndex) {
    CheckForCommonCDSProduct();
    CheckCDSPartial();
  }
  check_comment();
}

}  // namespace

void check_coding_region(ValidStruct* state, const SeqFeat* feature) {
  CodingRegionCheck(state, feature).run();
}

void CheckForBadGeneOverlap(ValidStruct* state, const SeqFeat* feature) {
  // What remains is a gene that overlaps the feature without containing it. A feature that names
  // its gene by reference, or lies wholly within one, is in order.
  if (SeqMgrGetGeneXref(feature) || SeqMgrGetOverlappingGene(feature->location, nullptr) ||
      !overlaps(feature, FEATDEF_GENE, OVERLAP_EXTREMES)) {
    return;
  }
  if (feature->data.choice == SEQFEAT_CDREGION) {
    ValidErr(state, SEV_WARNING, FeatError::CDSgeneRange,
             "gene overlaps CDS but does not completely contain it");
  } else if (!SeqMgrGetOverlappingOperon(feature->location, nullptr)) {
    ValidErr(state, SEV_WARNING, FeatError::mRNAgeneRange,
             "gene overlaps mRNA but does not completely contain it");
  }
}

void CheckForCommonMRNAProduct(ValidStruct* state, const SeqFeat* feature) {
  const SeqId* id = SeqLocId(feature->product);
  if (!state->useFeatureIndex || feature->pseudo || !id) return;
  const GeneRef* xref = SeqMgrGetGeneXref(feature);
  // Unlike the check for coding regions, this one also ends when no gene overlaps at all. A
  // feature that suppresses its gene goes on regardless.
  if (!(xref && SeqMgrGeneIsSuppressed(xref))) {
    const SeqFeat* gene = SeqMgrGetOverlappingGene(feature->location, nullptr);
    if (!gene || IsPseudo(gene)) return;
  }
  const SeqEntry* top = state->topEntry;
  if (Bioseq* product = BioseqFind(id)) {
    const SeqFeat* other = SeqMgrGetRNAgivenProduct(product, nullptr);
    // As with coding regions, the answer may be this feature itself, and then no other mRNA is
    // known to claim the product.
    if (!other || other == feature) return;
    ValidErr(state, SEV_REJECT, FeatError::MultipleMRNAproducts,
             "Same product Bioseq from multiple mRNA features");
  } else if (id->choice == SEQID_LOCAL &&
             (has_class(top, SETCLASS_GEN_PROD_SET) || has_class(top, SETCLASS_OTHER))) {
    ValidErr(state, SEV_ERROR, FeatError::MissingMRNAproduct,
             "Product Bioseq of mRNA feature is not packaged in the record");
  }
}

void check_identifier_qualifiers(ValidStruct* state, const SeqFeat* feature, const char* kind) {
  for (const VQQual& one : each(feature->qual)) {
    // Each match gives its own finding. `kind` carries its article, so "a CDS" ends up as
    // "protein_id should not be a gbqual on a CDS feature".
    for (const char* name : {"protein_id", "transcript_id"}) {
      if (!same_text(one.qual, name)) continue;
      ValidErr(state, SEV_WARNING, FeatError::WrongQualOnFeature,
               "%s should not be a gbqual on %s feature", name, kind);
    }
  }
}

}  // namespace quorl
