/*
 * Decides whether a feature belongs on a page, by two separate tests that both take the subtype
 * from the caller. is_wanted_kind judges by subtype, mode and hide flags and leaves the work
 * untouched. meets_requirements looks into the feature's content, through the helpers in the
 * unnamed namespace, and can mark the job as having a release problem, so calling it does more
 * than return an answer.
 */
#include "flatfile/features/select.h"

#include <algorithm>

#include "flatfile/citation/references.h"
#include "flatfile/features/collect.h"
#include "flatfile/items.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/sequence.h"
#include "record_utils/genes.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Names match without regard to case. A qualifier without text doesn't count, but a later one of
// the same name that has text still does.
bool has_qualifier(const SeqFeat& feature, const char* name) {
  const auto qualifiers = each(feature.qual);
  return std::any_of(qualifiers.begin(), qualifiers.end(), [&](const VQQual& qualifier) {
    return Qel_StringICmp(qualifier.qual, name) == 0 && has_text(view(qualifier.val));
  });
}

// Any one of the texts is enough. Of the synonyms only the first in the list is looked at.
bool has_gene_name(const GeneRef* gene) {
  return gene &&
         (has_text(view(gene->locus)) || has_text(view(gene->locus_tag)) ||
          has_text(view(gene->desc)) || (gene->syn && has_text(view(record_of<char>(gene->syn)))));
}

bool has_valid_accession(const SeqId* ids) {
  const auto all = each(ids);
  return std::any_of(all.begin(), all.end(), [](const SeqId& id) {
    // Kind and form must both fit the same id: a public kind with a malformed accession doesn't
    // count, nor does a good accession of another kind.
    const bool is_public = is_international(id.choice) || id.choice == SEQID_PATENT ||
                           id.choice == SEQID_OTHER || id.choice == SEQID_HARNIX;
    return is_public && ValidateSeqID(&id) == ACCN_VALID;
  });
}

bool has_public_product(const SeqFeat& feature) {
  const SeqId* id = SeqLocIdForProduct(feature.product);
  // Without a product id, only an exception that carries this exact phrase stands in for the
  // product.
  if (!id) {
    return feature.except && view(feature.except_text).find("rearrangement required for product") !=
                                 std::string_view::npos;
  }
  // These ids are not accessions themselves, so the product's record is searched for one. If the
  // record isn't found, a local id fails, while a number can still be turned into an accession.
  if (id->choice == SEQID_KX || id->choice == SEQID_LOCAL) {
    if (const Bioseq* product = BioseqFind(id)) return has_valid_accession(product->id);
    if (id->choice == SEQID_LOCAL) return false;
    return !accession_of_number(id->data.int_value).empty();
  }
  // has_valid_accession walks the whole chain, so a copy cut off from its neighbours makes it
  // judge this id alone. The feature's own id stays linked.
  SeqId alone = *id;
  alone.next = nullptr;
  return has_valid_accession(&alone);
}

bool cites_reference(const FFWork& work, const SeqFeat& feature) {
  if (!feature.cit) return false;
  const auto citations = each(record_of<Pub>(feature.cit));
  return std::any_of(citations.begin(), citations.end(), [&](const Pub& citation) {
    return MatchRef(&citation, work.section->references) > 0;
  });
}

}  // namespace

bool IsPELMAX(const SeqFeat& feature) {
  const auto tags = each(feature.dbxref);
  return std::any_of(tags.begin(), tags.end(), [](const ValNode& node) {
    const auto* tag = record_of<Dbtag>(&node);
    return tag && view(tag->db) == "PELMAX";
  });
}

bool is_wanted_kind(const FFWork& work, const SeqFeat& feature, uint8_t subtype) {
  // A case that breaks has only passed its own test; the hide flags below still apply to it.
  switch (subtype) {
    case FEATDEF_PUB:
    case FEATDEF_SEQ:
    case FEATDEF_RSITE:
    case FEATDEF_NON_STD_RESIDUE:
    case FEATDEF_BIOSRC:
      return false;
    case FEATDEF_BAD:
    case FEATDEF_VIRION:
      if (work.job.has(ModeFlag::hide_odd_kinds)) return false;
      break;
    case FEATDEF_HET:
      if (is_nucleotide(work.bioseq->mol)) return false;
      break;
    case FEATDEF_GENE:
      if (work.old_style) return false;
      break;
  }
  // This answer is final for imported features: operons stay and the others go, without reaching
  // the later flags.
  if (work.hides(FLATHIDE_IMPORTED) && feature.data.choice == SEQFEAT_IMP) {
    return subtype == FEATDEF_OPERON;
  }
  if (work.hides(FLATHIDE_VARIATIONS_REPEATS) &&
      (subtype == FEATDEF_VARIATION || subtype == FEATDEF_REPEAT_REGION)) {
    return false;
  }
  if (work.hides(FLATHIDE_GAPS) && subtype == FEATDEF_GAP) return false;
  const bool is_site =
      subtype == FEATDEF_REGION || subtype == FEATDEF_BOND || subtype == FEATDEF_SITE;
  if (is_site && work.hides(FLATHIDE_SITES)) return false;
  // Domain hiding drops a region only on a protein record and only if it is tagged PELMAX; other
  // regions stay.
  return !(subtype == FEATDEF_REGION && work.hides(FLATHIDE_DOMAINS) &&
           work.bioseq->mol == MOL_AA && IsPELMAX(feature));
}

bool meets_requirements(FFWork& work, const SeqFeat& feature, uint8_t subtype) {
  const FFJob& job = work.job;
  // Outside this mode nothing is checked, and release_problem is never set.
  if (!job.has(ModeFlag::need_mandatory_qualifiers)) return true;
  switch (subtype) {
    case FEATDEF_GENE:
      return has_gene_name(record_of<GeneRef>(feature.data));
    case FEATDEF_CDS: {
      if (!job.has(ModeFlag::need_product) || IsPseudo(&feature)) return true;
      // A coding region that is cut off at its start but has its end, and is under 6 long, needs
      // no product: a length of 5 passes here, 6 does not.
      const bool is_stump = (SeqLocPartialCheck(feature.location) & PARTIAL_START) &&
                            !(SeqLocPartialCheck(feature.location) & PARTIAL_STOP) &&
                            SeqLocLen(feature.location) < 6;
      if (is_stump || has_public_product(feature)) return true;
      // The flag outlives this call and isn't cleared here, so one such region marks the whole
      // job.
      work.job.release_problem = true;
      return false;
    }
    case FEATDEF_CONFLICT:
      // In a record with a SEQID_OTHER id, a comment is enough for a conflict that cites nothing.
      // Otherwise it needs a matching citation or a compare qualifier.
      if (!feature.cit && has_id_of(work.bioseq, {SEQID_OTHER}) &&
          has_text(view(feature.comment))) {
        return true;
      }
      return cites_reference(work, feature) || has_qualifier(feature, "compare");
    case FEATDEF_OLD_SEQUENCE:
      return cites_reference(work, feature) || has_qualifier(feature, "compare");
    case FEATDEF_MISC_BINDING:
    case FEATDEF_PROTEIN_BIND:
      return has_qualifier(feature, "bound_moiety");
    case FEATDEF_MODIFIED_BASE:
      return has_qualifier(feature, "mod_base");
    case FEATDEF_GAP:
      return has_qualifier(feature, "estimated_length");
    case FEATDEF_OPERON:
      return has_qualifier(feature, "operon");
    case FEATDEF_NCRNA: {
      if (has_qualifier(feature, "ncRNA_class")) return true;
      // The class may also sit in the RNA record itself. Both choices are tested before the
      // pointers are read, since they tell which type the data has.
      const auto* rna =
          feature.data.choice == SEQFEAT_RNA ? record_of<RnaRef>(feature.data) : nullptr;
      return rna && rna->ext.choice == RNAEXT_GEN && rna->ext.value.pointer_value &&
             has_text(view(record_of<RNAGen>(rna->ext)->class_));
    }
    default:
      // A subtype without its own case passes only within this range, so one numbered beyond
      // FEATDEF_CLONE is refused in this mode until it gets a case.
      return subtype >= FEATDEF_GENE && subtype <= FEATDEF_CLONE;
  }
}

}  // namespace quorl
