/*
 * Rebuilds a feature of a protein as an import feature on the nucleotides. The kind of the feature
 * decides key and first qualifiers, its location is mapped through the coding region, and the
 * remaining attributes are taken over from the original. Qualifiers are appended through one list
 * object, so the order of the calls is the order in the record. The caller owns the result.
 */
#include "flatfile/legacy/features/protein_features.h"

#include <algorithm>

#include "flatfile/features/type_names.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/product_mapping.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// Qualifiers at the end of a feature's list.
class QualifierList {
 public:
  // Points at the link to be filled next: first the feature's own `qual`, later the `next` of the
  // last qualifier. The feature must start without qualifiers, or the first add would overwrite
  // the link to them.
  explicit QualifierList(SeqFeat* feature) : end_(&feature->qual) {}

  void add(const char* name, const char* value) {
    *end_ = VQQualNew();
    (*end_)->qual = Qel_StringSave(name);
    (*end_)->val = Qel_StringSave(value);
    end_ = &(*end_)->next;
  }
  void add(const char* name, const ValNode* texts) {
    for (const ValNode& text : each(texts)) {
      if (text.data.pointer_value) add(name, record_of<char>(&text));
    }
  }

 private:
  VQQual** end_;
};

void AddProtRefInfo(const ProtRef& protein, QualifierList& qualifiers) {
  if (protein.name && protein.name->data.pointer_value) {
    qualifiers.add("product", record_of<char>(protein.name));
  }
  // The first name is the product, so the notes start with the second.
  if (protein.name) qualifiers.add("note", protein.name->next);
  if (protein.desc) qualifiers.add("note", protein.desc);
  qualifiers.add("EC_number", protein.ec);
  qualifiers.add("function", protein.activity);
}

// Fills key and qualifiers. False for a kind that has none.
bool describe(const SeqFeat& feature, const char** key, QualifierList& qualifiers) {
  // Bonds, sites and regions leave the key alone, so the caller's "misc_feature" stands for them.
  switch (feature.data.choice) {
    case SEQFEAT_PROT: {
      const auto* protein = record_of<ProtRef>(feature.data);
      // The coding region itself shows the whole protein.
      *key = protein ? peptide_key(protein->processed) : nullptr;
      if (*key) AddProtRefInfo(*protein, qualifiers);
      // The pointer serves as the answer: a null key, as for a whole protein, means false.
      return *key;
    }
    case SEQFEAT_BOND: {
      const int32_t bond = feature.data.value.int_value;
      const bool is_known = bond >= BOND_DISULFIDE && bond <= BOND_THIOETHER;
      // The range is tested before the name is looked up; a number outside it gives plain "bond".
      qualifiers.add("note", is_known ? (bond_name(bond) + std::string(" bond")).c_str() : "bond");
      return true;
    }
    case SEQFEAT_SITE:
      qualifiers.add("note", site_note(feature.data.value.int_value).c_str());
      return true;
    case SEQFEAT_REGION: {
      const char* name = record_of<char>(feature.data);
      qualifiers.add("note", (std::string("Region: ") + (name ? name : "")).c_str());
      return true;
    }
    default:
      return false;
  }
}

}  // namespace

const char* peptide_key(uint8_t processed) {
  switch (processed) {
    case PROT_MATURE:
      return "mat_peptide";
    case PROT_SIGNAL_PEPTIDE:
      return "sig_peptide";
    case PROT_TRANSIT_PEPTIDE:
      return "transit_peptide";
    default:
      return nullptr;
  }
}

std::string site_note(int32_t site) {
  // A number outside the range gives "unclassified site".
  const bool is_known = site >= SITE_ACTIVE && site <= SITE_TRANSMEMBRANE_REGION;
  return std::string(is_known ? site_name(site) : "unclassified") + " site";
}

// The coding region's data is read as a CdRegion without a test of its kind, so callers have to
// pass a real one.
SeqFeat* CreateImpFeatFromProt(const SeqFeat* from, const SeqFeat* coding_region) {
  Owned<SeqFeat, SeqFeatFree> made(SeqFeatNew());
  QualifierList qualifiers(made.get());
  const char* key = "misc_feature";
  // On this return and the next, the owner frees the half-made feature.
  if (!describe(*from, &key, qualifiers)) return nullptr;
  made->location = aaFeatLoc_to_dnaFeatLoc(coding_region, from->location);
  if (!made->location) return nullptr;

  ImpFeat* import = ImpFeatNew();
  import->key = Qel_StringSave(key);
  made->data.choice = SEQFEAT_IMP;
  made->data.value.pointer_value = import;
  made->except = from->except;
  constexpr uint32_t kPartialEnds = PARTIAL_START | PARTIAL_STOP | PARTIAL_INTERNAL | PARTIAL_OTHER;
  // A complete feature becomes partial too when its mapped location has a partial end.
  made->partial = from->partial || (SeqLocPartialCheck(made->location) & kPartialEnds) != 0;
  made->exp_ev = from->exp_ev;
  // Takes the first cross-reference to a gene and stops; other kinds are left behind.
  for (const SeqFeatXref& xref : each(from->xref)) {
    if (xref.data.choice != SEQFEAT_GENE) continue;
    made->xref = AsnIoMemCopy(&xref, SeqFeatXrefAsnRead, SeqFeatXrefAsnWrite);
    break;
  }
  // A title takes the place of the comment, which is then not carried over.
  made->comment = Qel_StringSave(from->title ? from->title : from->comment);
  // The record's own qualifiers follow those made from its kind.
  for (const VQQual& qualifier : each(from->qual)) qualifiers.add(qualifier.qual, qualifier.val);
  if (from->partial) {
    // A frame of 0 is written as 1; 2 and 3 stay as they are.
    const auto* region = record_of<CdRegion>(coding_region->data);
    qualifiers.add("codon_start", std::to_string(std::max<int>(region->frame, 1)).c_str());
  }
  return made.release();
}

}  // namespace quorl
