#include "align/edit/entry_aligns.h"

#include <algorithm>
#include <utility>

#include "align/alignment_access.h"
#include "align/alignment_edits.h"
#include "align/boolean_segments.h"
#include "align/segment_table.h"
#include "objects/annotation.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "runtime/record.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/ids/new_ids.h"

namespace quorl {

namespace {

DenseSeg* dense_of(const SeqAlign& align) {
  return align.segtype == SEGS_DENSEG ? static_cast<DenseSeg*>(align.segs) : nullptr;
}

// The outermost entry around a sequence. The sets of a database say nothing of their own.
SeqEntry* record_around(const Bioseq* sequence) {
  SeqEntry* entry = sequence->entry;
  for (const BioseqSet* set = set_around(sequence->index); set; set = set_around(set->index)) {
    if (set->class_ != SETCLASS_MARDECK) entry = set->entry;
  }
  return entry;
}

// Every sequence gets alignments of its own.
bool replace_in_sequences(SeqEntry* members, SeqAlign* aligns) {
  bool replaced = false;
  for (SeqEntry& member : each(members)) {
    if (member.choice != ENTRY_SEQ) continue;
    SeqAlign* own = replaced ? SeqAlignListDup(aligns) : aligns;
    if (sap_replace(record_of<Bioseq>(&member)->annot, own, ANNOT_ALIGN)) {
      replaced = true;
    } else if (own != aligns) {
      SeqAlignSetFree(own);
    }
  }
  return replaced;
}

void clean_strands(SeqAlign* align) {
  DenseSeg* dense = editable_segments(align);
  if (!dense || !dense->strands) return;
  const SegmentTable table(*dense);
  bool has_minus = false;
  for (int row = 0; row < table.rows(); ++row) has_minus |= table.is_minus(row);
  if (!has_minus) {
    dense->strands = static_cast<uint8_t*>(Qel_MemFree(dense->strands));
    align->saip = SeqAlignIndexFree(align->saip);  // indexes need strands
  } else if (table.is_minus(0)) {
    SeqAlign* next = std::exchange(align->next, nullptr);
    SeqAlignListReverseStrand(align);
    align->next = next;
  }
}

void clean_compact_strands(SeqAlign* align) {
  Owned<SeqAlign, SeqAlignFree> dense(SeqAlignBoolSegToDenseSeg(align));
  clean_strands(dense.get());
  SeqAlign* compact = SeqAlignDenseSegToBoolSeg(dense.get());
  align->score = std::exchange(compact->score, nullptr);
  std::swap(align->segs, compact->segs);
  CompSeqAlignFree(compact);
}

// Is there room for three bases for each residue?
bool has_coding_range(const SegmentTable& proteins) {
  constexpr int32_t kMost = INT32_MAX / 3 - 1;
  for (size_t i = 0; i < proteins.size(); ++i) {
    const int32_t length = proteins.length(i);
    const auto goes_beyond = [=](const auto& cell) { return cell.start > kMost - length; };
    if (std::ranges::any_of(proteins.segment(i), goes_beyond)) return false;
  }
  return proteins.columns() <= kMost;
}

}  // namespace

bool sap_replace(SeqAnnot* annotations, SeqAlign* aligns, uint8_t type) {
  for (SeqAnnot& annotation : each(annotations)) {
    if (annotation.type != type) continue;
    SeqAlignSetFree(static_cast<SeqAlign*>(std::exchange(annotation.data, aligns)));
    return true;
  }
  return false;
}

bool ReplaceSeqAlignInSeqEntry(uint16_t entity, uint32_t item, SeqAlign* aligns) {
  SeqEntry* parent = GetBestTopParentForItemID(entity, item, OBJ_BIOSEQ);
  if (!parent || !parent->data.pointer_value) return false;
  const bool is_sequence = parent->choice == ENTRY_SEQ;
  SeqEntry* entry = is_sequence ? record_around(record_of<Bioseq>(parent)) : parent;
  if (entry->choice == ENTRY_SEQ) {
    return sap_replace(record_of<Bioseq>(entry)->annot, aligns, ANNOT_ALIGN);
  }
  // Without a list only the sequence's own alignments go.
  SeqAnnot* of_set = record_of<BioseqSet>(entry)->annot;
  if (of_set && (aligns || !is_sequence)) return sap_replace(of_set, aligns, ANNOT_ALIGN);
  if (is_sequence) return sap_replace(record_of<Bioseq>(parent)->annot, aligns, ANNOT_ALIGN);
  return replace_in_sequences(record_of<BioseqSet>(parent)->seq_set, aligns);
}

AlignmentInEntry FindSeqAlignInSeqEntry(const SeqEntry* entry) {
  if (!entry || !entry->data.pointer_value) return {};
  const SeqId* wanted = entry->choice == ENTRY_SEQ ? record_of<const Bioseq>(entry)->id : nullptr;
  AlignmentInEntry found;
  const auto search = [&](auto& record) {
    for (SeqAnnot& annotation : each(record.annot)) {
      if (found.align || annotation.type != ANNOT_ALIGN) continue;
      for (SeqAlign& align : each(static_cast<SeqAlign*>(annotation.data))) {
        if (wanted && !IsIdInAlignment(wanted, &align)) continue;
        found = {&align, &annotation};
        return;
      }
    }
  };
  SeqEntry* top = top_entry_of(entry->data.pointer_value);
  walk_entry(top ? top : const_cast<SeqEntry*>(entry), search, search);
  return found;
}

bool IsIdInAlignment(const SeqId* id, const SeqAlign* align) {
  if (!id || !align) return false;
  if (align->segtype == SEGS_DISC) {
    return std::ranges::any_of(
        each(static_cast<const SeqAlign*>(align->segs)),
        [id](const SeqAlign& member) { return IsIdInAlignment(id, &member); });
  }
  const DenseSeg* dense = dense_of(*align);
  return dense && SeqIdOrderInBioseqIdList(id, dense->ids) > 0;
}

SeqAlign* aaSeqAlign_to_dnaSeqAlign(SeqAlign* aligns, const SeqId* ids,
                                    const std::vector<uint8_t>& frames) {
  for (SeqAlign& align : each(aligns)) {
    DenseSeg* dense = editable_segments(&align);
    if (!dense || !has_coding_range(SegmentTable(*dense))) continue;
    Owned<SeqId, SeqIdSetFree> names(SeqIdSetDup(ids));
    const bool are_given = bool(names);
    if (!names) {
      ListBuilder<SeqIdSetFree> made;
      for (const SeqId& id : each(dense->ids)) made.append(MakeNewProteinSeqId(nullptr, &id));
      names.reset(made.release());
    }
    const SegmentTable table(*dense);
    const auto count = std::ranges::distance(each(names.get()));
    if (count != table.rows()) continue;
    SeqIdSetFree(std::exchange(dense->ids, names.release()));
    if (are_given) ids = nullptr;
    SegmentTable coding(table.rows());
    for (size_t i = 0; i < table.size(); ++i) {
      std::vector<SegmentTable::Cell> cells(table.segment(i).begin(), table.segment(i).end());
      for (size_t row = 0; row < cells.size(); ++row) {
        const uint8_t frame =
            frames.empty() ? uint8_t{0} : frames[std::min(row, frames.size() - 1)];
        const int32_t shift = frame == 2 || frame == 3 ? frame - 1 : 0;
        if (!cells[row].is_gap()) cells[row].start = 3 * cells[row].start + shift;
      }
      coding.append(3 * table.length(i), cells);
    }
    coding.store(&align);
  }
  return aligns;
}

SeqAnnot* aaSeqAnnot_to_dnaSeqAnnotFunc(SeqAnnot** annotations, const SeqAlign* aligns,
                                        const SeqId* ids, const std::vector<uint8_t>& frames) {
  SeqAnnot** end = annotations;
  while (*end) end = &(*end)->next;
  *end = SeqAnnotForSeqAlign(aaSeqAlign_to_dnaSeqAlign(SeqAlignListDup(aligns), ids, frames));
  return *annotations;
}

SeqAlign* CleanStrandsSeqAlign(SeqAlign* aligns) {
  for (SeqAlign& align : each(aligns)) {
    if (!align.segs) continue;
    if (align.segtype == SEGS_DENSEG) clean_strands(&align);
    if (align.segtype == SEGS_BOOLEAN) clean_compact_strands(&align);
  }
  return aligns;
}

}  // namespace quorl
