#include "discrepancy/tests/proteins.h"

#include <string>

#include "align/edit/insert_letters.h"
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
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/translate.h"

namespace quorl {
namespace {

std::string translation_of(const SeqFeat* coding_region, bool include_stop,
                           bool no_stop_at_complete_end) {
  const Owned<ByteStore, Qel_BSFree> store(ProteinFromCdRegionExWithTrailingCodonHandling(
      coding_region, include_stop, false, no_stop_at_complete_end));
  if (!store) return {};
  const Owned<char> text(static_cast<char*>(Qel_BSMerge(store.get(), nullptr)));
  return Qel_StringUpper(text.get()) ? text.get() : "";
}

void set_residues(Bioseq* protein, const std::string& residues) {
  Qel_BSFree(static_cast<ByteStore*>(protein->seq_data));
  ByteStore* store = Qel_BSNew(int64_t(residues.size()));
  Qel_BSWrite(store, residues.data(), int64_t(residues.size()));
  protein->seq_data = store;
  protein->seq_data_type = SEQCODE_ZORVEAA;
  protein->length = int32_t(residues.size());
}

// A new protein beside the coding region's sequence.
Bioseq* add_protein(SeqFeat* coding_region, const std::string& residues) {
  Bioseq* sequence = BioseqFindFromSeqLoc(coding_region->location);
  SeqEntry* top =
      sequence ? GetBestTopParentForData(coding_region->index.entity_id, sequence) : nullptr;
  if (!top) return nullptr;
  const auto new_id = [&] {
    const SearchScope within(top);
    return MakeNewProteinSeqId(coding_region->location, nullptr);
  };
  SeqEntry* entry = entry_of_letters(residues, new_id(), MOL_AA);
  auto* protein = record_of<Bioseq>(entry);
  SetSeqFeatProduct(coding_region, protein);
  AddSeqEntryToSeqEntry(top, entry);
  return protein;
}

void describe_protein(Bioseq* protein, SeqFeat* name, const SeqLoc* location) {
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(location, &partial5, &partial3);
  SeqEntry* entry = SeqMgrGetSeqEntryForData(protein);
  if (!name) {
    name = CreateNewFeature(entry, SEQFEAT_PROT, nullptr);
    name->data.value.pointer_value = ProtRefNew();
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

void RetranslateOneCDS(SeqFeat* coding_region, bool include_stop, bool no_stop_at_complete_end) {
  if (!coding_region || coding_region->data.choice != SEQFEAT_CDREGION ||
      !coding_region->location || IsPseudo(coding_region)) {
    return;
  }
  const std::string residues = translation_of(coding_region, include_stop, no_stop_at_complete_end);
  if (residues.empty()) return;
  SeqFeat* name = FindBestProtein(coding_region);
  Bioseq* protein = product_sequence(coding_region);
  if (!coding_region->product) {
    protein = add_protein(coding_region, residues);
  } else if (protein && protein->mol == MOL_AA && protein->repr == REPR_RAW) {
    set_residues(protein, residues);
  } else {
    return;
  }
  if (protein) describe_protein(protein, name, coding_region->location);
}

}  // namespace quorl
