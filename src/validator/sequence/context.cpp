/*
 * Checks one sequence against what applies to it: source, MolInfo, title, ids, publications and
 * features. ValidateBioseqContext points the state at the sequence and runs a ContextCheck, which
 * looks up source and MolInfo once and collects findings in a BioseqValidState. The checks of
 * organism and molecule set flags there before the record goes to the pass over descriptors and
 * features. The checks that read gotPub, firstOrg and the counts of full-length proteins come
 * after that pass. With a feature index the pass is ValidateBioseqContextIndexed, otherwise a
 * gather that visits the items one by one.
 */
#include "validator/sequence/context.h"

#include <algorithm>
#include <string>
#include <vector>

#include "objects/entry.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "record_utils/feature_findings.h"
#include "record_utils/sources.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/ids/accession_class.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_context.h"
#include "seqaccess/residues/seq_stream.h"
#include "validator/descriptors.h"
#include "validator/features/common.h"
#include "validator/publications.h"
#include "validator/records.h"
#include "validator/sequence/feature_pass.h"
#include "validator/sequence/record_class.h"
#include "validator/source/source.h"

namespace quorl {
namespace {

// Made for a single run: the flags and record_ gather findings and are not reset, so a second run
// on the same object would start from the results of the first.
class ContextCheck {
 public:
  ContextCheck(ValidStruct* state, Bioseq* sequence)
      : state_(state),
        sequence_(sequence),
        molinfo_item_(nearest_descriptor(state, sequence, DESCR_MOLINFO)),
        source_item_(first_descriptor(sequence, DESCR_SOURCE)),
        info_(molinfo_item_ ? record_of<MolInfo>(molinfo_item_) : nullptr),
        source_(source_item_ ? record_of<BioSource>(source_item_) : nullptr),
        record_{.state = state, .bioseq = sequence} {}

  void run();

 private:
  void post(int severity, ErrorKind kind, const char* text, const SeqDescr* item = nullptr) {
    const LookAt here(state_, item);
    ValidErr(state_, severity, kind, "%s", text);
  }
  // Lets the checks compare techniques without asking for MolInfo first. A result other than
  // TECH_UNKNOWN also proves that info_ is not null.
  uint8_t tech() const { return info_ ? info_->tech : uint8_t(TECH_UNKNOWN); }
  bool has_lineage(const char* part) const { return contains(lineage_of(source_), part); }

  void check_organism();
  void check_crna(const char* text);
  void check_strands_of_virus();
  void check_molecule();
  void check_complete_flag();
  void check_technique();
  void check_protein_is_coded();
  void check_publications();
  void check_accessions();
  void check_title();
  void check_protein_features();
  void FindMultiGeneOverlaps();
  void ValidateTSASequenceForNs();

  ValidStruct* const state_;
  Bioseq* const sequence_;
  // Members are initialised in the order of their declaration, so these two have to stay above
  // info_ and source_, which are read out of them.
  const SeqDescr *const molinfo_item_, *const source_item_;
  const MolInfo* const info_;      // null when none applies
  const BioSource* const source_;  // the same
  BioseqValidState record_;
  bool is_mutant_or_made_ = false;
  bool has_chromosome_ = false, needs_no_chromosome_ = false;
};

// Notes that only repeat the kind of molecule, or contradict it.
void ContextCheck::check_crna(const char* text) {
  // The whole note has to be cRNA, in either case of letters. A longer note that merely mentions
  // it is not reported.
  if (!info_ || !same_text(text, "cRNA")) return;
  post(SEV_WARNING, DescrError::BioSourceInconsistency,
       info_->biomol == BIOMOL_CRNA ? "cRNA note redundant with molecule type"
                                    : "cRNA note conflicts with molecule type",
       source_item_);
}

// Sets the flags that check_strands_of_virus and check_accessions read, and those of record_ that
// tell of synthetic or artificial origin, so it has to run before them and before the pass over
// features. Without a source or an organism they all stay false.
void ContextCheck::check_organism() {
  if (!source_ || !source_->org) return;
  const char* taxname = source_->org->taxname;
  if (same_text(taxname, "Human immunodeficiency virus") ||
      same_text(taxname, "Human immunodeficiency virus 1") ||
      same_text(taxname, "Human immunodeficiency virus 2")) {
    ValidateLocationForHIV(state_, source_, sequence_);
  } else if (same_text(taxname, "synthetic construct") || contains(taxname, "vector")) {
    record_.isSynthetic = true;
  }
  const char *lineage = lineage_of(source_), *division = division_of(source_);
  const bool is_synthetic_division = same_text(division, "SYN");
  // Adds to what the name has settled: a vector stays synthetic whatever its division and lineage
  // say.
  record_.isSynthetic |= is_synthetic_division || has_lineage("artificial sequences");
  // Viruses, archaea, bacteria and organelles are excused from the chromosome qualifier in
  // check_accessions. The lineage has to start with the group; the same word further on does not
  // count.
  needs_no_chromosome_ = begins_with(lineage, "Viruses; ") || begins_with(lineage, "Archaea; ") ||
                         begins_with(lineage, "Bacteria; ") || equal_text(division, "BCT") ||
                         equal_text(division, "VRL") || IsLocationOrganelle(source_->genome);
  if (const OrgName* name = source_->org->orgname) {
    for (const OrgMod& mod : each(name->mod)) {
      if (mod.subtype == ORGMOD_OTHER) check_crna(mod.subname);
    }
  }
  if (info_ && info_->biomol == BIOMOL_GENOMIC && sequence_->mol == MOL_DNA &&
      begins_with(lineage, "Viruses; ") && has_lineage("no DNA stage")) {
    post(SEV_WARNING, DescrError::BioSourceInconsistency,
         "Genomic DNA viral lineage indicates no DNA stage");
  }
  record_.isArtificial =
      source_->origin == ORIGIN_ARTIFICIAL || source_->origin == ORIGIN_SYNTHETIC;
  // Excuses a coding region on the plus strand from the rule for negative-strand viruses.
  is_mutant_or_made_ =
      record_.isArtificial || source_->origin == ORIGIN_MUT || is_synthetic_division;

  for (const SubSource& one : each(source_->subtype)) {
    // A qualifier with a blank name does not count as a chromosome. Among several, one with a name
    // is enough.
    if (one.subtype == SUBSOURCE_CHROMOSOME) has_chromosome_ |= has_text(one.name);
    if (one.subtype == SUBSOURCE_OTHER) check_crna(one.name);
  }
  if (has_subsource(source_, SUBSOURCE_TRANSGENIC) && is_nucleotide(sequence_->mol) &&
      !first_feature(sequence_, SEQFEAT_BIOSRC, 0)) {
    post(SEV_WARNING, DescrError::TransgenicProblem,
         "Transgenic source descriptor requires presence of source feature");
  }
}

// What these viruses carry is the complement of their messages.
void ContextCheck::check_strands_of_virus() {
  // Needs MolInfo and a lineage that names negative-strand viruses. A coding region on the minus
  // strand goes with a genomic molecule, one on the plus strand with mRNA or cRNA. The four groups
  // below are ambisense: they have genes in both directions, so their plus strand is not
  // questioned.
  if (!info_ || !has_lineage("negative-strand viruses")) return;
  const bool is_ambisense = has_lineage("Arenavirus") || has_lineage("Phlebovirus") ||
                            has_lineage("Tospovirus") || has_lineage("Tenuivirus");
  const bool is_genomic = info_->biomol == BIOMOL_GENOMIC;
  const bool is_message = info_->biomol == BIOMOL_MRNA || info_->biomol == BIOMOL_CRNA;
  const auto is_minus = [](const SeqFeat* feature) {
    // A strand that is not minus, even one that is not stated, is handled as plus.
    return SeqLocStrand(feature->location) == STRAND_MINUS;
  };
  const auto wrong = [&](const char* text) {
    post(SEV_WARNING, DescrError::BioSourceInconsistency, text, molinfo_item_);
  };
  const auto coding_regions = features_on(sequence_, SEQFEAT_CDREGION);
  for (const FeatureIndexContext& at : coding_regions) {
    if (is_minus(at.feature)) {
      if (!is_genomic) wrong("Negative-strand virus with minus strand CDS should be genomic");
    } else if (!is_ambisense && !is_message && !is_mutant_or_made_) {
      wrong("Negative-strand virus with plus strand CDS should be mRNA or cRNA");
    }
  }
  // Notes on nonfunctional regions are consulted only when the sequence has no coding region at
  // all.
  if (!coding_regions.empty()) return;
  for (const FeatureIndexContext& at : features_on(sequence_, 0, FEATDEF_MISC_FEATURE)) {
    if (!contains(at.feature->comment, "nonfunctional")) continue;
    if (is_minus(at.feature)) {
      if (!is_genomic) {
        wrong(
            "Negative-strand virus with nonfunctional minus strand misc_feature should be mRNA "
            "or cRNA");
      }
    } else if (!is_ambisense && !is_message) {
      wrong(
          "Negative-strand virus with nonfunctional plus strand misc_feature should be mRNA or "
          "cRNA");
    }
  }
}

void ContextCheck::check_complete_flag() {
  // Reads info_ without a test, so the call has to come after check_molecule has ruled out null.
  // Only a genomic sequence that is marked complete is looked at further.
  if (info_->biomol != BIOMOL_GENOMIC || info_->completeness != COMPLETENESS_COMPLETE) return;
  const char* title = title_of(sequence_);
  if (!has_id(sequence_, SEQID_MARDECK) || !has_text(title) ||
      contains(title, "complete sequence") || contains(title, "complete genome")) {
    return;
  }
  if (sequence_->topology == TOPOLOGY_CIRCULAR) {
    post(SEV_WARNING, InstError::CompleteCircleProblem,
         "Circular topology has complete flag set, but title should say complete sequence or "
         "complete genome",
         molinfo_item_);
  } else {
    post(tech() == TECH_HTGS_3 ? SEV_WARNING : SEV_ERROR, DescrError::UnwantedCompleteFlag,
         "Suspicious use of complete", molinfo_item_);
  }
}

void ContextCheck::check_molecule() {
  if (!info_) {
    // Without MolInfo the sequence's own kind of molecule is all there is to go by, so RNA of
    // whatever sort counts as mRNA.
    record_.isMrna = sequence_->mol == MOL_RNA;
    return;
  }
  if (!is_nucleotide(sequence_->mol)) return;
  record_.isMrna = info_->biomol == BIOMOL_MRNA;
  record_.isPreRna = info_->biomol == BIOMOL_PRE_RNA;
  check_complete_flag();
}

void ContextCheck::check_technique() {
  switch (tech()) {
    case TECH_STS:
      // An STS may also come from a message: RNA with biomol mRNA passes. An STS of another kind
      // has to meet the same two rules as the other techniques.
      if (sequence_->mol == MOL_RNA && info_->biomol == BIOMOL_MRNA) return;
      break;
    case TECH_SURVEY:
    case TECH_HTGS_0:
    case TECH_HTGS_1:
    case TECH_HTGS_2:
    case TECH_HTGS_3:
    case TECH_WGS:
      break;
    default:
      return;
  }
  // MolInfo exists here, since without it tech() gives TECH_UNKNOWN and the default case has
  // returned. The second test is reached for genomic sequences only, so there is one message at
  // most.
  if (info_->biomol != BIOMOL_GENOMIC) {
    post(SEV_ERROR, InstError::ConflictingBiomolTech,
         "HTGS/STS/GSS/WGS sequence should be genomic");
  } else if (sequence_->mol != MOL_DNA && sequence_->mol != MOL_NA) {
    post(SEV_ERROR, InstError::ConflictingBiomolTech,
         "HTGS/STS/GSS/WGS sequence should not be RNA");
  }
}

void ContextCheck::check_protein_is_coded() {
  // Set before the early return, because the pass over features gets this record and
  // check_protein_features depends on the flag, also for proteins outside a nuc-prot set.
  record_.isProtein = sequence_->mol == MOL_AA;
  const BioseqSet* set = state_->currentSet;
  if (!record_.isProtein || !set || set->class_ != SETCLASS_NUC_PROT) return;
  // With the index, a protein feature that has this sequence as its product serves as well as a
  // coding region. Without it, only coding regions under the top entry are searched for.
  const bool is_coded = state_->useFeatureIndex
                            ? SeqMgrGetCDSgivenProduct(sequence_, nullptr) ||
                                  SeqMgrGetPROTgivenProduct(sequence_, nullptr)
                            : SeqEntryGetSeqFeat(state_->topEntry, SEQFEAT_CDREGION, nullptr,
                                                 nullptr, FEATURE_PRODUCT, sequence_) != nullptr;
  if (is_coded) return;
  post(SEV_ERROR, PkgError::NoCdRegionPtr, "No CdRegion in nuc-prot set points to this protein");
}

void ContextCheck::check_publications() {
  // Has to come after the pass over descriptors and features, which may set gotPub. The returns
  // here and below are the cases in which a missing publication is accepted, such as a record
  // already known to have none anywhere or one that belongs to a submission.
  if (record_.gotPub || state_->noPubAnywhere || state_->submissionParent) return;
  if (submission_of(sequence_->index.entity_id)) return;
  const Curation curation = IsNoncuratedTovlith(sequence_);
  if (curation.is_noncurated || IsWgsIntermediate(state_->topEntry)) return;
  post(curation.is_curated ? SEV_WARNING : SEV_ERROR, DescrError::NoPubFound,
       "No publications refer to this Bioseq.");
}

bool is_project_accession(const char* accession) {  // of a whole shotgun project
  // Length alone decides. Four letters, two digits of version and six or seven more digits make 12
  // or 13 characters, as in ABCD01000001, which has 12.
  const size_t length = Qel_StringLen(accession);
  return length == 12 || length == 13;
}

void ContextCheck::check_accessions() {
  bool has_accession = false, is_project = false, has_letters = false, only_local = true;
  // Looks at all ids before anything is judged, because a sequence can have several and the
  // messages below depend on them together.
  for (const SeqId& id : each(sequence_->id)) {
    only_local &= id.choice == SEQID_LOCAL;
    const TextSeqId* text = text_id(&id);
    const char* accession = text ? text->accession : nullptr;
    if (is_archive_id(id.choice)) {
      has_accession = true;
      // The length of the accession makes it a project accession. The class found on the next line
      // only excuses the sequence from the message that such an accession is absent.
      is_project |= is_project_accession(accession);
      has_letters |= WHICH_db_accession(accession) == ACCN_GENOME_PROJECT_PART;
    } else if (id.choice == SEQID_OTHER) {
      // A reference sequence counts as having an accession only with one of these four prefixes in
      // capitals. NC_ is not among them, so a sequence whose only accession begins so is not asked
      // for a WGS accession.
      for (const char* prefix : {"NM_", "NP_", "NG_", "NR_"}) {
        has_accession |= accession && Qel_StringNCmp(accession, prefix, 3) == 0;
      }
    }
  }
  const bool is_chromosome = has_curated_accession(sequence_, {"NC_"});
  // Both flags come from check_organism. Without a source they are false, so an NC_ or AC_
  // sequence is then reported as lacking its chromosome.
  if ((is_chromosome || has_curated_accession(sequence_, {"AC_"})) && !needs_no_chromosome_ &&
      !has_chromosome_) {
    post(SEV_ERROR, DescrError::MissingChromosome,
         "Missing chromosome qualifier on NC or AC Tovlith record");
  }
  // Accession and technique have to agree in both directions. The second direction first requires
  // some accession, so a sequence that has none yet is not reported.
  if (is_project && tech() != TECH_WGS) {
    post(SEV_ERROR, DescrError::Inconsistent, "WGS accession should have Mol-info.tech of wgs");
  } else if (!is_project && tech() == TECH_WGS && has_accession && !has_letters && !only_local) {
    post(SEV_ERROR, DescrError::Inconsistent, "Mol-info.tech of wgs should have WGS accession");
  }
  if (is_chromosome && info_ && info_->biomol != BIOMOL_GENOMIC && info_->biomol != BIOMOL_CRNA &&
      is_nucleotide(sequence_->mol)) {
    post(SEV_ERROR, DescrError::Inconsistent, "NC nucleotide should be genomic or cRNA");
  }
}

void ContextCheck::check_title() {
  const char* taxname = source_ && source_->org ? source_->org->taxname : nullptr;
  const char* title = title_of(sequence_);
  if (!has_id(sequence_, SEQID_OTHER) || !has_text(taxname) || !has_text(title)) return;
  // Also keeps the comparison for proteins inside the title. For a name of 12 characters the
  // ending in brackets has 14, and a title that gets past this line has at least 16, so the
  // comparison starts at offset 2 or later.
  if (std::strlen(title) <= std::strlen(taxname) + 3) return;
  if (is_nucleotide(sequence_->mol)) {
    if (!begins_with(title, taxname)) {
      post(SEV_ERROR, DescrError::NoOrganismInTitle,
           "Tovlith nucleotide title does not start with organism name");
    }
  } else if (sequence_->mol == MOL_AA) {
    const std::string end = "[" + std::string(taxname) + "]";
    if (!same_text(title + std::strlen(title) - end.size(), end.c_str())) {
      post(SEV_ERROR, DescrError::NoOrganismInTitle,
           "Tovlith protein title does not end with organism name");
    }
  }
}

void ContextCheck::check_protein_features() {
  if (!record_.isProtein) return;
  if (record_.fullLengthProtRefs == 0) {
    if (has_id(sequence_, SEQID_PDB) || sequence_->repr == REPR_VIRTUAL) return;
    // A part of a segmented protein passes with the best protein feature found for it, although
    // none was counted as covering its full length.
    if (SeqMgrGetParentOfPart(sequence_, nullptr) &&
        SeqMgrGetBestProteinFeature(sequence_, nullptr)) {
      return;
    }
    const LookAt here(state_);
    if (SeqFeat* coding_region = SeqMgrGetCDSgivenProduct(sequence_, nullptr)) {
      // Places the message on the coding region that makes this protein, if one is known.
      // Otherwise it stays where the state already points.
      state_->currentFeature = coding_region;
      state_->item = item_number_of(coding_region);
    }
    ValidErr(state_, SEV_ERROR, FeatError::NoProtRefFound,
             "No full length Prot-ref feature applied to this Bioseq");
  } else if (std::ranges::any_of(record_.fullLengthProtRefsByKind,
                                 [](int32_t count) { return count > 1; })) {
    // One full-length feature of each kind is accepted, two of the same kind are not. The number
    // printed is fullLengthProtRefs, not the count of the kind that repeats.
    ValidErr(state_, SEV_WARNING, FeatError::MultipleProtRefs,
             "%d full-length protein features present on protein", record_.fullLengthProtRefs);
  }
}

// Genes are sorted by their left end: what a gene holds begins before it ends.
void ContextCheck::FindMultiGeneOverlaps() {
  const std::vector<FeatureIndexContext> genes = features_on(sequence_, SEQFEAT_GENE).list();
  for (size_t i = 0; i < genes.size(); ++i) {
    int contained = 0;
    // For genes at 0-99, 10-20, 30-40 and 100-150 the first one counts two and is reported. The
    // search stops at the fourth, whose left end lies beyond 99. Without this stop each gene would
    // be compared with all genes behind it.
    for (size_t j = i + 1; j < genes.size() && genes[j].left <= genes[i].right; ++j) {
      if (genes[j].right > genes[i].right) continue;
      // The outer ends alone can't settle it: a gene may lie between two intervals of another. The
      // exact comparison is made only for genes that pass the test of the ends. A gene with an
      // equal location counts as contained.
      const int16_t relation =
          SeqLocCompare(genes[i].feature->location, genes[j].feature->location);
      contained += relation == SEQLOC_COMP_B_IN_A || relation == SEQLOC_COMP_EQUAL;
    }
    if (contained < 2) continue;
    const LookAt here(state_, genes[i].feature);
    ValidErr(state_, SEV_WARNING, FeatError::MultipleGeneOverlap, "Gene contains %d other genes",
             contained);
  }
}

void ContextCheck::ValidateTSASequenceForNs() {
  constexpr int32_t kLongRun = 15, kEnd = 20;
  // The test for a positive length also keeps the division below from dividing by zero.
  if (sequence_->length <= 0 || !IsTSA(sequence_)) return;
  const NCount ns = CountNsInSequence(sequence_, false);
  // Multiplied in 64 bits, because 30 million Ns times 100 no longer fits into 32. The division
  // drops the fraction: 10.9 percent becomes 10 and passes, and 11 is the least that is reported.
  const int percent = int(int64_t(ns.total) * 100 / sequence_->length);
  if (percent > 10) {
    ValidErr(state_, SEV_WARNING, InstError::HighNContentPercent, "Sequence contains %d percent Ns",
             percent);
  }
  if (ns.longest_run >= kLongRun) {
    ValidErr(state_, SEV_WARNING, InstError::HighNContentStretch, "Sequence has a stretch of %d Ns",
             ns.longest_run);
    // A long run has been reported, so shorter ones at the ends are not looked for.
    return;
  }
  // In a sequence of 20 bases or fewer the two windows would be the same or reach beyond its ends.
  if (sequence_->length <= kEnd) return;
  const auto check_end = [&](int32_t from, const char* place) {
    std::string letters;
    // The letters are appended, so a run of Ns is found even if the text arrives in several
    // pieces. The end is inclusive: for a length of 500 the last window is 480 to 499.
    SeqPortStreamInt(sequence_, from, from + kEnd - 1, STRAND_PLUS, STREAM_EXPAND_GAPS, &letters,
                     [](char* text, void* all) { *static_cast<std::string*>(all) += text; });
    if (letters.find("NNNNN") == std::string::npos) return;
    ValidErr(state_, SEV_WARNING, InstError::HighNContentStretch,
             "Sequence has a stretch of at least 5 Ns within the %s 20 bases", place);
  };
  check_end(0, "first");
  check_end(sequence_->length - kEnd, "last");
}

// Without the feature index each item is checked by itself only.
bool ValidateBioseqContextGather(GatherItemContext* item) {
  // The record is the one that gather_context hands over, so what is found for one item stays
  // there for the next and for the checks after the gather.
  auto* record = static_cast<BioseqValidState*>(item->user_data);
  if (item->this_type == OBJ_SEQDESC) {
    ValidateSeqDescrCommon(record, static_cast<SeqDescr*>(item->this_item));
  } else if (item->this_type == OBJ_SEQFEAT) {
    FeatureIndexContext place{};  // neither intervals nor sequence
    place.feature = static_cast<SeqFeat*>(item->this_item);
    place.left = item->extremes.left;
    place.right = item->extremes.right;
    place.subtype = FindFeatDefType(place.feature);
    ValidateSeqFeatCommon(record, place);
  } else if (item->this_type == OBJ_SEQSUB_CIT) {
    // The citation of the submission counts as a publication, which keeps check_publications
    // silent.
    record->gotPub = true;
    const LookAt here(record->state, {.currentBioseq = record->bioseq,
                                      .item = {item->entity_id, OBJ_SEQSUB_CIT, item->item_id}});
    ValidateCitSub(record->state, static_cast<CitSub*>(item->this_item));
  }
  return true;
}

void gather_context(BioseqValidState* record) {
  if (!record->bioseq->id) return;  // nothing can lie on it
  // The location is built on the stack and borrows its id from the sequence, so it serves only
  // until the gather below returns.
  SeqLoc whole{};
  whole.choice = SEQLOC_WHOLE;
  whole.data.pointer_value = SeqIdFindBest(record->bioseq->id, 0);
  GatherParams params{};
  params.scope = record->state->topEntry;
  params.target = &whole;
  params.feats_on_location = params.no_intervals = true;
  // Ignores everything first and then lets five types through. OBJ_SEQANNOT and OBJ_SUBMIT_BLOCK
  // have no branch in the callback, which does nothing with them and returns true.
  std::ranges::fill(params.ignore, true);
  for (const int type :
       {OBJ_SEQDESC, OBJ_SEQANNOT, OBJ_SEQFEAT, OBJ_SUBMIT_BLOCK, OBJ_SEQSUB_CIT}) {
    params.ignore[type] = false;
  }
  GatherSeqEntry(params.scope, record, ValidateBioseqContextGather, &params);
}

void ContextCheck::run() {
  check_organism();
  check_strands_of_virus();
  check_molecule();
  check_technique();
  check_protein_is_coded();
  if (state_->useFeatureIndex) {
    ValidateBioseqContextIndexed(&record_, info_);
  } else {
    gather_context(&record_);
  }
  check_publications();
  // For patented sequences the work ends here: accessions, title, organism name, protein features,
  // missing MolInfo, overlapping genes and runs of Ns are not checked.
  if (has_id(sequence_, SEQID_PATENT)) return;
  check_accessions();
  check_title();
  // When the whole record is known to have no source, the message is not repeated for each
  // sequence.
  if (!record_.firstOrg && !state_->noBioSourceAnywhere) {
    post(SEV_ERROR, DescrError::NoOrgFound,
         "No organism name has been applied to this Bioseq.  Other qualifiers may exist.");
  }
  check_protein_features();
  if (!info_ && !has_id(sequence_, SEQID_PDB)) {
    post(SEV_ERROR, DescrError::NoMolInfoFound, "No Mol-info applies to this Bioseq");
  }
  FindMultiGeneOverlaps();
  ValidateTSASequenceForNs();
}

}  // namespace

// The constructor of ContextCheck gets its MolInfo here, so the choice between the two searches
// has to follow the same flag as the pass over features.
SeqDescr* nearest_descriptor(const ValidStruct* state, Bioseq* sequence, uint8_t kind) {
  return state->useFeatureIndex ? first_descriptor(sequence, kind)
                                : GetNextDescriptorUnindexed(sequence, kind, nullptr);
}

void ValidateBioseqContext(ValidStruct* state, Bioseq* sequence) {
  // Has to be made before the check and stay alive through the run, because messages without an
  // item of their own rely on what the state points at.
  const LookAt here(
      state, {set_around(sequence->index), sequence, nullptr, nullptr, item_number_of(sequence)});
  ContextCheck(state, sequence).run();
}

}  // namespace quorl
