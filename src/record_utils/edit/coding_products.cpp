#include "record_utils/edit/coding_products.h"

#include <algorithm>
#include <string>

#include "align/edit/insert_letters.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "record_utils/edit/new_items.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/byte_store.h"
#include "runtime/errors/messages.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/placeholder_product.h"
#include "seqaccess/records/sequence_edit.h"
#include "seqaccess/residues/translate.h"

namespace quorl {
namespace {

using LockedBioseq = Owned<Bioseq, BioseqUnlock>;

// What the record knew of the stretch that stood for the protein.
void take_over(const SeqLoc* old_product, SeqEntry* entry) {
  const LockedBioseq old(BioseqLockById(SeqLocId(old_product)));
  if (!old) return;
  auto* protein = record_of<Bioseq>(entry);
  SeqFeatsCopy(protein, old.get(), SeqLocStart(old_product),
               std::min(SeqLocStop(old_product), old->length - 1), 0);
  SeqFeat* reference = CreateNewFeature(entry, SEQFEAT_SEQ, nullptr);
  reference->location = SeqLocIntNew(0, protein->length - 1, STRAND_UNKNOWN, protein->id);
  reference->data.value.pointer_value = SeqLocCopy(old_product);
  protein->descr = AsnIoMemCopy(old->descr, SeqDescrAsnRead, SeqDescrAsnWrite);
}

// In at most 20 characters.
std::string short_name(const SeqId* id) {
  return id ? seqid_text(id, SEQID_TEXT_ACCESSION).substr(0, 20) : "";
}

// The next number that isn't taken. Thousands before it may be, one after the other, so their end
// is looked for in steps that grow, and then shrink.
template <class IsTaken>
int32_t next_free(int32_t number, IsTaken is_taken) {
  int32_t step = 1;
  for (; is_taken(number + step); step *= 2) number += step;
  while (step > 1) {
    const int32_t half = step / 2;
    if (is_taken(number + half)) {
      number += half;
      step -= half;
    } else {
      step = half;
    }
  }
  return number + 1;
}

}  // namespace

SeqId* MakeNewProteinId(const SeqLoc* location, const SeqId* nucleotide) {
  const SeqId* located = location ? SeqLocId(location) : nullptr;
  if (!nucleotide && !located) {
    Qel_Message(kMessageAlert, "No input id available");
    return nullptr;
  }
  int32_t number = 1;
  each_feature_in(SeqEntryFind(nucleotide ? nucleotide : located), [&](const SeqFeat& feature) {
    number += feature.data.choice == SEQFEAT_CDREGION;
  });
  std::string name = short_name(nucleotide);
  if (name.empty()) name = short_name(located);
  if (name.empty()) name = "temp";
  const auto id_of = [&](int32_t n) {
    return Owned<SeqId, SeqIdFree>(local_id_make((name + "_" + std::to_string(n)).c_str()));
  };
  const auto is_taken = [&](int32_t n) { return BioseqFindCore(id_of(n).get()) != nullptr; };
  if (is_taken(number)) {
    name = "temp";
    number = next_free(number, is_taken);
  }
  return id_of(number).release();
}

bool LoadProteinForCdRegion(SeqFeat* coding_region, const SeqId* id) {
  if (!coding_region || coding_region->data.choice != SEQFEAT_CDREGION ||
      !coding_region->location ||
      (coding_region->product && !IS_BOGO_Product(coding_region->ext))) {
    return false;
  }
  const EntityScope own(coding_region);
  const LockedBioseq nucleotide(BioseqLockById(SeqLocId(coding_region->location)));
  SeqEntry* entry = nucleotide ? SeqMgrGetSeqEntryForData(nucleotide.get()) : nullptr;
  const Owned<ByteStore, Qel_BSFree> residues(entry ? ProteinFromCdRegion(coding_region, false)
                                                    : nullptr);
  if (!residues) return false;
  SeqEntry* protein = entry_of_letters(
      std::string(residues->content.begin(), residues->content.end()),
      id ? SeqIdDup(id) : MakeNewProteinId(coding_region->location, nucleotide->id), MOL_AA);
  if (coding_region->product) take_over(coding_region->product, protein);
  // The set around the nucleotide takes the protein, too.
  const EntryParent parent = GetSeqEntryParent(entry);
  if (parent.type == OBJ_BIOSEQSET) {
    SeqEntry* set = SeqMgrGetSeqEntryForData(parent.record);
    const uint8_t kind = static_cast<BioseqSet*>(parent.record)->class_;
    if (set && kind == SETCLASS_NUC_PROT) entry = set;
  }
  AddSeqEntryToSeqEntry(entry, protein);
  SetSeqFeatProduct(coding_region, record_of<Bioseq>(protein));
  DeleteBogoProduct(&coding_region->ext);
  return true;
}

}  // namespace quorl
