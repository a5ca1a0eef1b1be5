#include "discrepancy/tests/proteins.h"

#include <map>
#include <string>
#include <utility>

#include "align/edit/insert_letters.h"
#include "discrepancy/end_extension.h"
#include "discrepancy/walks.h"
#include "objects/residue_codes.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "record_utils/edit/new_items.h"
#include "record_utils/genes.h"
#include "runtime/byte_store.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/ids/new_ids.h"
#include "seqaccess/locations/moved_location.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/translate.h"

namespace quorl {
namespace {

// Marks the coding region as complete where it is open and ends with its stop all the same.
std::string translate(SeqFeat* coding_region) {
  const Owned<ByteStore, Qel_BSFree> store(
      ProteinFromCdRegionExWithTrailingCodonHandling(coding_region, true, false, true));
  if (!store) return {};
  const Owned<char> text(static_cast<char*>(Qel_BSMerge(store.get(), nullptr)));
  std::string residues = Qel_StringUpper(text.get()) ? text.get() : "";
  if (residues.ends_with('*')) {
    residues.pop_back();
    bool partial5 = false, partial3 = false;
    CheckSeqLocForPartial(coding_region->location, &partial5, &partial3);
    SetSeqLocPartial(coding_region->location, partial5, false);
    coding_region->partial = partial5;
  }
  return residues;
}

void set_residues(Bioseq* protein, const std::string& residues) {
  Qel_BSFree(static_cast<ByteStore*>(protein->seq_data));
  ByteStore* store = Qel_BSNew(int64_t(residues.size()));
  Qel_BSWrite(store, residues.data(), int64_t(residues.size()));
  protein->seq_data = store;
  protein->seq_data_type = SEQCODE_ZORVEAA;
  protein->length = int32_t(residues.size());
}

// Features on the protein keep their residues, and what was open at one of its ends still is.
void follow_protein(Bioseq* protein, int32_t old_length, int32_t new_in_front) {
  const SequenceMove move{.sequence = protein,
                          .kept = {{0, INT32_MAX - 1 - new_in_front, new_in_front}}};
  for (const FeatureIndexContext& at : features_on(protein)) {
    SeqLoc*& location = at.feature->location;
    if (new_in_front > 0) {
      SeqLocFree(std::exchange(location, moved_location(location, move).location));
    }
    if (at.left == 0) ExtendSeqLocToEndOrGap(location, protein, true);
    if (at.right == old_length - 1) ExtendSeqLocToEndOrGap(location, protein, false);
  }
}

void describe_protein(Bioseq* protein, SeqFeat* name, const SeqFeat* coding_region) {
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(coding_region->location, &partial5, &partial3);
  SeqEntry* entry = SeqMgrGetSeqEntryForData(protein);
  if (!name) {
    name = CreateNewFeature(entry, SEQFEAT_PROT, nullptr);
    const ProtRef* known = SeqMgrGetProtXref(coding_region);
    name->data.value.pointer_value = known ? ProtRefDup(known) : ProtRefNew();
  }
  SeqLocFree(name->location);
  name->location = CreateWholeInterval(entry);
  SetSeqLocPartial(name->location, partial5, partial3);
  name->partial = partial5 || partial3;

  SeqDescr* descriptor = nullptr;
  for (SeqDescr& one : each(protein->descr)) {
    if (one.choice == DESCR_MOLINFO) descriptor = &one;
  }
  if (!descriptor) descriptor = CreateNewDescriptor(entry, DESCR_MOLINFO);
  if (!descriptor->data.pointer_value) descriptor->data.pointer_value = new_record<MolInfo>();
  auto* info = record_of<MolInfo>(descriptor);
  info->biomol = BIOMOL_PEPTIDE;
  info->tech = TECH_CONCEPT_TRANS_A;
  info->completeness = partial5 && partial3 ? COMPLETENESS_NO_ENDS
                       : partial5           ? COMPLETENESS_NO_LEFT
                       : partial3           ? COMPLETENESS_NO_RIGHT
                                            : COMPLETENESS_UNKNOWN;
}

}  // namespace

SeqFeat* FindBestProtein(const SeqFeat* coding_region) {
  Bioseq* product = product_sequence(coding_region);
  if (!product) return nullptr;
  SeqFeat* best = nullptr;
  for (const FeatureIndexContext& at : features_on(product, SEQFEAT_PROT)) {
    if (!best || SeqLocCompare(best->location, at.feature->location) == SEQLOC_COMP_A_IN_B) {
      best = at.feature;
    }
  }
  return best;
}

void RetranslateOneCDS(SeqFeat* coding_region, int32_t new_in_front) {
  if (coding_region->data.choice != SEQFEAT_CDREGION || IsPseudo(coding_region)) return;
  Bioseq* protein = product_sequence(coding_region);
  if (!protein || protein->mol != MOL_AA || protein->repr != REPR_RAW) return;
  const std::string residues = translate(coding_region);
  if (residues.empty()) return;
  SeqFeat* name = FindBestProtein(coding_region);
  const int32_t old_length = protein->length;
  set_residues(protein, residues);
  follow_protein(protein, old_length, new_in_front);
  describe_protein(protein, name, coding_region);
}

void add_proteins(const ObjectList& coding_regions) {
  std::map<Bioseq*, int32_t> next_numbers;  // in the names, which begin with the sequence's
  for (const DiscrepancyObject& one : coding_regions) {
    const OwnRecord own(one);
    auto* coding_region = static_cast<SeqFeat*>(one.object);
    Bioseq* sequence = BioseqFindFromSeqLoc(coding_region->location);
    SeqEntry* top =
        sequence ? GetBestTopParentForData(coding_region->index.entity_id, sequence) : nullptr;
    const std::string residues = translate(coding_region);
    if (!top || residues.empty()) continue;
    SeqId* id =
        MakeNewProteinSeqIdEx(coding_region->location, nullptr, nullptr, &next_numbers[sequence]);
    SeqEntry* entry = entry_of_letters(residues, id, MOL_AA);
    auto* protein = record_of<Bioseq>(entry);
    SetSeqFeatProduct(coding_region, protein);
    AddSeqEntryToSeqEntry(top, entry);
    describe_protein(protein, nullptr, coding_region);
  }
}

}  // namespace quorl
