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

}  // namespace

SeqId* MakeNewProteinId(const SeqLoc* location, const SeqId* nucleotide) {
  const SeqId* located = location ? SeqLocId(location) : nullptr;
  if (!nucleotide && !located) {
    Qel_Message(kMessageError, "No input id available");
    return nullptr;
  }
  int number = 1;
  each_feature_in(SeqEntryFind(nucleotide ? nucleotide : located), [&](const SeqFeat& feature) {
    number += feature.data.choice == SEQFEAT_CDREGION;
  });
  std::string name = short_name(nucleotide);
  if (name.empty()) name = short_name(located);
  if (name.empty()) name = "temp";
  const auto free_id = [&name](int n) -> SeqId* {
    Owned<SeqId, SeqIdFree> id(local_id_make((name + "_" + std::to_string(n)).c_str()));
    return BioseqFindCore(id.get()) ? nullptr : id.release();
  };
  if (SeqId* id = free_id(number)) return id;
  // Earlier proteins of the record have the next numbers: the first one behind them.
  name = "temp";
  int step = 1;
  Owned<SeqId, SeqIdFree> found;
  while (!(found = Owned<SeqId, SeqIdFree>(free_id(number + step)))) number += step, step *= 2;
  for (int first = 1; first < step;) {
    const int middle = (first + step) / 2;
    if (SeqId* id = free_id(number + middle)) {
      found = Owned<SeqId, SeqIdFree>(id);
      step = middle;
    } else {
      first = middle + 1;
    }
  }
  return found.release();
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
