/*
 * Runs ValidateSeqAlignFunc over chains of alignments and passes on what it finds, in two ways.
 * ValidateSeqAlign and its callers log faults, report success or delete what failed, as
 * AlignHandling tells; the validator's own path only reports through ValidErr and changes nothing.
 * Both go down into sets of alignments by recursion, and both find the chains of a record with
 * each_alignment_chain. Since a visit may free the head of a chain, heads are handed around by
 * address and stored back.
 */
#include "validator/alignments/checks.h"

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/registry_hooks.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "objmgr/user_data.h"
#include "runtime/errors/messages.h"
#include "runtime/lists/free_where.h"
#include "validator/alignments/rows.h"
#include "validator/records.h"

namespace quorl {
namespace {

// Calls visit(chain) for each chain of alignments, with the address of its head.
template <class Visit>
void each_alignment_chain(SeqEntry* entry, bool with_history, Visit visit) {
  const auto visit_annotations = [&](SeqAnnot* annotations) {
    for (SeqAnnot& one : each(annotations)) {
      if (one.type != ANNOT_ALIGN || !one.data) continue;
      // The annotation holds an untyped pointer, so a typed copy is lent to the visitor and
      // written back afterwards. Without that, the annotation would still point to a head that the
      // visitor had freed.
      auto* chain = static_cast<SeqAlign*>(one.data);
      visit(&chain);
      one.data = chain;
    }
  };
  walk_entry(
      entry, [&](BioseqSet& set) { visit_annotations(set.annot); },
      [&](Bioseq& sequence) {
        visit_annotations(sequence.annot);
        if (with_history && sequence.hist && sequence.hist->assembly) {
          visit(&sequence.hist->assembly);
        }
      });
}

// The members are a chain of their own. Their new head is stored back, and it is null when the
// last one was deleted, which the caller looks at next. A set without members is no good, as the
// empty chain gives false.
bool validate_set(SeqAlign* set, const AlignValOptions& options, const AlignHandling& handling) {
  auto* members = static_cast<SeqAlign*>(set->segs);
  const bool is_good = ValidateSeqAlign(&members, options, handling);
  set->segs = members;
  return is_good;
}

// A fault of whatever severity makes the result false; handling.post decides about the log alone.
bool validate_one(const SeqAlign* alignment, const AlignValOptions& options,
                  const AlignHandling& handling) {
  const std::vector<AlignFault> faults = ValidateSeqAlignFunc(alignment, options);
  for (const AlignFault& fault : faults) {
    if (handling.post) post_error("valid", fault.severity, 0, 0, "%s", fault.text.c_str());
  }
  return faults.empty();
}

// The first of its sequences that is in memory; null for none.
Bioseq* BioseqForAlignment(const SeqAlign* alignment) {
  for (const AlignRows& rows : rows_of(alignment)) {
    for (const SeqId* id : rows.ids) {
      if (Bioseq* sequence = find_own_first(id)) return sequence;
    }
  }
  return nullptr;
}

void validate_chain(ValidStruct* state, const SeqAlign* chain, const AlignValOptions& options) {
  for (const SeqAlign& alignment : each(chain)) {
    // A set has no findings of its own here; its members are reported one by one.
    if (alignment.segtype == SEGS_DISC) {
      validate_chain(state, static_cast<const SeqAlign*>(alignment.segs), options);
      continue;
    }
    const std::vector<AlignFault> faults = ValidateSeqAlignFunc(&alignment, options);
    if (faults.empty()) continue;
    const IndexBlock& index = alignment.index;
    // Lives until the end of this round of the loop, so that the faults below are reported while
    // the state refers to this alignment.
    const LookAt here(state, {.currentBioseq = BioseqForAlignment(&alignment),
                              .item = {index.entity_id, index.item_type, index.item_id}});
    for (const AlignFault& fault : faults) {
      ValidErr(state, fault.severity, fault.kind, "%s", fault.text.c_str());
    }
  }
}

}  // namespace

bool ValidateSeqAlign(SeqAlign** chain, const AlignValOptions& options,
                      const AlignHandling& handling) {
  bool all_good = *chain != nullptr;
  int count = 0;
  // Does the checking as well as the choice of what to free, so free_where has to run even when
  // nothing may be deleted. A set counts as one alignment, however many members it has.
  const auto must_go = [&](SeqAlign& alignment) {
    const bool is_set = alignment.segtype == SEGS_DISC;
    const bool is_good = is_set ? validate_set(&alignment, options, handling)
                                : validate_one(&alignment, options, handling);
    ++count;
    all_good &= is_good;
    // A set stays while it has members.
    return !is_good && handling.delete_failed && !(is_set && alignment.segs);
  };
  free_where(chain, must_go, SeqAlignFree);
  if (all_good && handling.report_success) {
    if (count == 1) {
      Qel_Message(kMessageNotice, "Validation test of the alignment succeeded");
    } else {
      Qel_Message(kMessageNotice, "Validation test of %d alignments succeeded", count);
    }
  }
  return all_good;
}

bool ValidateSeqAlignInSeqEntry(SeqEntry* entry, const AlignValOptions& options,
                                const AlignHandling& handling, bool check_history) {
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry);
  // Climbs from the given entry to the top, so that the whole record is checked and not just this
  // part of it.
  SeqEntry* top = entry ? top_entry_of(entry->data.pointer_value) : nullptr;
  // A record without alignments is good, unlike the empty chain in ValidateSeqAlign. The &= below
  // has no short cut, so later chains are checked after a failure too.
  bool all_good = true;
  each_alignment_chain(top, check_history, [&](SeqAlign** chain) {
    all_good &= ValidateSeqAlign(chain, options, handling);
  });
  if (!all_good && handling.delete_failed) {
    ObjMgrSetDirtyFlag(entity, true);
    ObjMgrSendMsg(OMMSG_UPDATE, entity, 0, 0);
  }
  return all_good;
}

int16_t ValidateSeqAlignFromData(ObjMgrProcControl* control) {
  constexpr AlignValOptions kOptions{.check_bioseqs = true, .fetch = true};
  // Nothing is deleted with these settings, so the head in the local variable below needn't be
  // stored back.
  constexpr AlignHandling kHandling{.post = true, .report_success = true};
  if (!control || !control->proc || !control->input_data) return OMRET_ERROR;
  SeqAlign* chain = nullptr;
  switch (control->input_itemtype) {
    case OBJ_BIOSEQ:
    case OBJ_BIOSEQSET:
      ErrSetMessageLevel(SEV_ERROR);
      ValidateSeqAlignInSeqEntry(SeqMgrGetSeqEntryForData(control->input_data), kOptions, kHandling,
                                 true);
      return OMRET_DONE;
    case OBJ_SEQANNOT:
      chain = static_cast<SeqAlign*>(
          is_salp_in_sap(static_cast<const SeqAnnot*>(control->input_data), ANNOT_ALIGN));
      break;
    case OBJ_SEQALIGN:
      chain = static_cast<SeqAlign*>(control->input_data);
      break;
    default:
      return OMRET_ERROR;
  }
  ErrSetMessageLevel(SEV_ERROR);
  // The result is dropped: OMRET_DONE means that the check has run, not that the alignments are
  // good.
  ValidateSeqAlign(&chain, kOptions, kHandling);
  return OMRET_DONE;
}

// Begins at the entry itself and doesn't climb to the top as ValidateSeqAlignInSeqEntry does.
void ValidateSeqAlignWithinValidator(ValidStruct* state, SeqEntry* entry) {
  const AlignValOptions options{.check_bioseqs = state->alignFindRemote,
                                .fetch = state->alignLockById};
  each_alignment_chain(entry, state->alignHistAssembly,
                       [&](SeqAlign** chain) { validate_chain(state, *chain, options); });
}

}  // namespace quorl
