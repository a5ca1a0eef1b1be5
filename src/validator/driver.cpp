/*
 * Runs the checks over a whole record or over one gathered item. ValidateSeqEntry indexes the
 * features, counts what the record holds into a tally, and then puts its entries through
 * validate_entry one after another. Valid1GatherProc instead works out what surrounds a single
 * item and prepares the state when a new top entry begins. Both hand items to ItemPass, which
 * picks the checks by kind and scope. They share the ValidStruct, which carries the options, the
 * item at hand, facts about the record and the counts of findings, so a step that clears it has to
 * come before those that fill it.
 */
#include "validator/driver.h"

#include <algorithm>
#include <string>

#include "objects/annotation.h"
#include "objects/citation/bibliography.h"
#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/general.h"
#include "objects/graph.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "record_utils/edit/replace_text.h"
#include "runtime/threads/thread_context.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/gather/gather.h"
#include "seqaccess/gather/visitor.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/far_sequences.h"
#include "seqaccess/residues/sequence_parts.h"
#include "validator/alignments/checks.h"
#include "validator/cross_checks.h"
#include "validator/features/feature.h"
#include "validator/graphs.h"
#include "validator/locations.h"
#include "validator/publications.h"
#include "validator/records.h"
#include "validator/sequence/context.h"
#include "validator/sequence/instance.h"
#include "validator/sequence/record_class.h"
#include "validator/sets.h"
#include "validator/source/source.h"
#include "validator/survey.h"
#include "validator/texts.h"

namespace quorl {
namespace {

// ---- One entry

// Sequences that the entry refers to and doesn't hold, to be kept while it is checked.
LockedSequences lock_far_sequences(const ValidStruct* state, SeqEntry* entry) {
  // Scope 0 stands for all checks, so 0, 1 and 2 get past this test, while a scope of 3 or more
  // locks nothing and returns a null result.
  constexpr int16_t kLastScope = 2;  // that looks at whole sequences
  if (state->validationScope > kLastScope || NoFetchFunctions()) return nullptr;
  uint32_t kinds = FAR_COMPONENTS | FAR_LOCATIONS;
  // Either option brings in the products of both kinds, since a single flag covers them.
  if (state->farFetchCDSproducts || state->farFetchMRNAproducts) kinds |= FAR_PRODUCTS;
  // The message level is changed for the locking alone and put back right after, so that the
  // caller's setting survives.
  const int16_t level = ErrSetMessageLevel(SEV_WARNING);
  LockedSequences locked = LockFarComponentsEx(entry, kinds, nullptr);
  ErrSetMessageLevel(level);
  return locked;
}

// Hands each item of the entry to the checks of its kind.
class ItemPass {
 public:
  explicit ItemPass(ValidStruct* state) : state_(state) {}

  // Goes down the entry recursively. What is at hand is set before descriptors and annotations are
  // checked, because they take their surroundings from the state. For a set it stays in force
  // while the members are visited, and each member then puts its own in front. An entry without
  // data is passed over.
  void visit(SeqEntry* entry) {
    if (!entry->data.pointer_value) return;
    if (entry->choice == ENTRY_SEQ) {
      auto* sequence = record_of<Bioseq>(entry);
      check_sequence(sequence);
      const LookAt here(state_, {.currentSet = set_around(sequence->index),
                                 .currentBioseq = sequence,
                                 .item = item_number_of(sequence)});
      check_descriptors(sequence->descr);
      check_annotations(sequence->annot);
    } else {
      auto* set = record_of<BioseqSet>(entry);
      const LookAt here(state_, {.currentSet = set, .item = item_number_of(set)});
      check_set(set);
      check_descriptors(set->descr);
      check_annotations(set->annot);
      for (SeqEntry& member : each(set->seq_set)) visit(&member);
    }
  }

  // Checks the item and not what it holds, unlike visit: the descriptors and annotations of a
  // sequence are expected to arrive as items of their own when a record is walked. Types without a
  // case here are ignored.
  void check(uint16_t type, void* item) {
    switch (type) {
      case OBJ_BIOSEQ:
        return check_sequence(static_cast<Bioseq*>(item));
      case OBJ_BIOSEQSET:
        return check_set(static_cast<BioseqSet*>(item));
      case OBJ_SEQDESC:
        return check_descriptor(*static_cast<SeqDescr*>(item));
      case OBJ_SEQANNOT:
        return check_annotation(*static_cast<SeqAnnot*>(item));
      case OBJ_SEQFEAT:
        return check_feature(*static_cast<SeqFeat*>(item));
      case OBJ_SEQGRAPH:
        return check_graph(*static_cast<SeqGraph*>(item));
      default:
        return;
    }
  }

 private:
  // A scope of 0 lets all kinds through, any other just the kind with the same number. With scope
  // 4, for instance, graphs are checked and features, which are kind 6, are not.
  bool in_scope(int kind) const {
    return state_->validationScope == 0 || state_->validationScope == kind;
  }
  // For checks that descriptorsOnly turns off. Descriptors and the spelling of features ask
  // in_scope directly, and so still run under that option.
  bool wants(int kind) const { return !state_->descriptorsOnly && in_scope(kind); }

  void check_sequence(Bioseq* sequence) {
    // Kind 1 covers both the instance and the history, with the context between them. Findings
    // come out in this order.
    if (wants(1)) ValidateBioseqInst(state_, sequence);
    if (wants(3)) ValidateBioseqContext(state_, sequence);
    if (wants(1)) ValidateBioseqHist(state_, sequence);
    if (wants(4)) ValidateGraphsOnBioseq(state_, sequence);
  }

  void check_set(BioseqSet* set) {
    if (wants(5)) ValidateBioseqSet(state_, set);
  }

  void check_descriptors(SeqDescr* descriptors) {
    for (SeqDescr& one : each(descriptors)) check_descriptor(one);
  }
  void check_descriptor(SeqDescr& one) {
    // Asks in_scope and not wants, since descriptors are just what descriptorsOnly leaves to be
    // checked.
    if (!in_scope(7)) return;
    const LookAt here(state_);
    // The set and sequence at hand stay as they are, because the checks of sources and
    // publications may need them. What changes is the descriptor and the item that findings are
    // attached to.
    state_->currentDescriptor = &one;
    state_->item = item_number_of(&one);
    const auto obsolete = [&](const char* kind) {
      ValidErr(state_, SEV_ERROR, DescrError::InvalidForType, "%s descriptor is obsolete", kind);
    };
    // The obsolete kinds are reported before the test for missing data, so one that has no data
    // pointer is still found. Nothing else is checked on them.
    if (one.choice == DESCR_MOL_TYPE) return obsolete("MolType");
    if (one.choice == DESCR_MODIF) return obsolete("Modif");
    if (one.choice == DESCR_METHOD) return obsolete("Method");
    if (one.choice == DESCR_ORG) return obsolete("OrgRef");
    if (!one.data.pointer_value) return;
    SpellCheckSeqDescr(state_, &one);
    if (one.choice == DESCR_SOURCE) ValidateBioSource(state_, record_of<BioSource>(&one));
    if (one.choice == DESCR_PUB) {
      ValidatePubdesc(state_, record_of<Pubdesc>(&one));
      LookForMultiplePubs(state_, &one);
    }
  }

  void check_annotations(SeqAnnot* annotations) {
    for (SeqAnnot& annotation : each(annotations)) {
      check_annotation(annotation);
      if (annotation.type == ANNOT_FTABLE) {
        for (SeqFeat& one : each(static_cast<SeqFeat*>(annotation.data))) check_feature(one);
      } else if (annotation.type == ANNOT_GRAPH) {
        for (const SeqGraph& one : each(static_cast<const SeqGraph*>(annotation.data))) {
          check_graph(one);
        }
      }
    }
  }
  void check_annotation(const SeqAnnot& annotation) {
    // No narrower scope equals kind 0, so annotations as such are looked at when the scope is 0
    // and descriptorsOnly is off. Their features and graphs are tested against kinds of their own.
    if (!wants(0)) return;
    const IndexBlock& index = annotation.index;
    const ItemNumber item{index.entity_id, OBJ_SEQANNOT, index.item_id};
    if (annotation.type == ANNOT_ALIGN) {
      // For alignments the surrounding set and sequence are kept and just the item is replaced.
      // The other kinds below get a fresh object at hand that names nothing but the annotation.
      const LookAt here(state_);
      state_->item = item;
      for (const AnnotDesc& one : each(annotation.desc)) {
        // Each user object of this type gives a finding, so an annotation with two of them is
        // reported twice.
        if (one.choice != ANNOTDESC_USER ||
            !equal_text(type_of(record_of<UserObject>(&one)), "Quorl Type")) {
          continue;
        }
        ValidErr(state_, SEV_ERROR, AlignError::QuorlAligns, "Record contains QUORL alignments");
      }
      return;
    }
    const LookAt here(state_, {.item = item});
    if (annotation.type == ANNOT_IDS) {
      ValidErr(state_, SEV_ERROR, AnnotError::AnnotIDs, "Record contains Seq-annot.data.ids");
    } else if (annotation.type == ANNOT_LOCS) {
      ValidErr(state_, SEV_ERROR, AnnotError::AnnotLOCs, "Record contains Seq-annot.data.locs");
    }
  }

  void check_feature(SeqFeat& feature) {
    // Tested apart from descriptorsOnly, because the spelling check at the end has to run with
    // that option too.
    if (!in_scope(6)) return;
    const LookAt here(state_, &feature);
    if (!state_->descriptorsOnly) {
      ValidateSeqFeat(state_, &feature);
      const void* data = feature.data.value.pointer_value;
      // A source or publication can be a feature as well as a descriptor. It goes through the same
      // checks in both forms, provided that the feature has data.
      if (data && feature.data.choice == SEQFEAT_BIOSRC) {
        ValidateBioSource(state_, static_cast<const BioSource*>(data));
      } else if (data && feature.data.choice == SEQFEAT_PUB) {
        ValidatePubdesc(state_, static_cast<const Pubdesc*>(data));
      }
      ValidateSfpCit(state_, &feature);
      check_index(feature);
    }
    SpellCheckSeqFeat(state_, &feature);
  }

  void check_index(const SeqFeat& feature) {
    // The lookup below depends on the feature index. Without one it would have nothing to find the
    // feature in, and sound features would be reported.
    if (!state_->useFeatureIndex) return;
    // Asks the index for this very feature and compares addresses, so a different feature in the
    // answer counts as not indexed.
    if (SeqMgrGetDesiredFeature(feature.index.entity_id, nullptr, 0, 0, &feature, nullptr) !=
        &feature) {
      const Bioseq* sequence = state_->currentBioseq;
      const std::string name = sequence ? seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG) : "?";
      ValidErr(state_, SEV_ERROR, FeatError::UnindexedFeature,
               "Feature is not indexed on Bioseq %s", name.c_str());
      return;
    }
    const SeqLoc* first = SeqLocFindNext(feature.location, nullptr);
    const SeqId* id = first ? SeqLocId(first) : nullptr;
    // Ids of these kinds are passed over both in the location and on the sequence, as the
    // comparison is about the capitalization of text.
    const auto is_number = [](const SeqId& one) {
      return one.choice == SEQID_KXBBSQ || one.choice == SEQID_KXBBMT || one.choice == SEQID_KX;
    };
    // The sequence is looked up when the first part of the location has a text id. If there is no
    // such id or no sequence is found, the check ends quietly.
    const Bioseq* sequence =
        id && !is_number(*id) ? BioseqFindFromSeqLoc(feature.location) : nullptr;
    if (!sequence) return;
    const std::string text = short_text(id);
    for (const SeqId& own : each(sequence->id)) {
      if (is_number(own)) continue;
      const std::string other = short_text(&own);
      // Reported when the texts differ exactly but agree once case is ignored. "AB12" in the
      // location against "ab12" on the sequence is a finding; "AB12" against "AB12" or "AB13" is
      // not.
      if (text == other || !same_text(text.c_str(), other.c_str())) continue;
      ValidErr(state_, SEV_ERROR, FeatError::FeatureSeqIDCaseDifference,
               "Sequence identifier in feature location differs in capitalization with identifier "
               "on Bioseq");
    }
  }

  void check_graph(const SeqGraph& graph) {
    if (!wants(4)) return;
    const SeqLoc* first = graph.loc ? SeqLocFindNext(graph.loc, nullptr) : nullptr;
    const SeqId* id = first ? SeqLocId(first) : nullptr;
    // Quality graphs alone are meant here, and a graph whose location yields no id is skipped, as
    // there would be no name to report.
    if (!id || !is_quality_graph(&graph) || BioseqFindCore(id)) return;
    const LookAt here(state_);
    state_->item = {graph.index.entity_id, OBJ_SEQGRAPH, graph.index.item_id};
    ValidErr(state_, SEV_WARNING, GraphError::GraphBioseqId,
             "Bioseq not found for Graph location %s",
             seqid_text(id, SEQID_TEXT_FASTA_LONG).c_str());
  }

  ValidStruct* const state_;
};

// ---- Findings about the record as a whole

void report_misplaced(ValidStruct* state, int count, PkgError kind, const char* what) {
  // The count decides the wording: 1 gives "There is 1 mispackaged graph in this record.", 3 gives
  // "There are 3 mispackaged graphs in this record.", and 0 gives no finding.
  if (count == 0) return;
  ValidErr(state, SEV_REJECT, kind, "There %s %d mispackaged %s%s in this record.",
           count > 1 ? "are" : "is", count, what, count > 1 ? "s" : "");
}

// Called for the first entry that has a sequence. The tally already covers all entries, so a
// second call would repeat the same totals. `first` stands for the record where the kind of its
// ids decides whether a finding applies.
void check_whole_record(ValidStruct* state, const Tally& tally, SeqEntry* entry,
                        const Bioseq* first) {
  TestDeletedOrReplacedECnumbers(state);
  const Curation curation = IsNoncuratedTovlith(first);
  // A missing publication is accepted in submissions, product sets, noncurated records and those
  // whose first sequence has a SEQID_HARNIX id. For curated ones it is a warning instead of an
  // error.
  if (state->noPubAnywhere && !state->submissionParent && !submission_of(first->index.entity_id) &&
      !tally.is_product_set && !curation.is_noncurated && !has_id(first, SEQID_HARNIX)) {
    ValidErr(state, curation.is_curated ? SEV_WARNING : SEV_ERROR, DescrError::NoPubFound,
             "No publications anywhere on this entire record.");
  }
  if (state->noBioSourceAnywhere && !has_id(first, SEQID_PATENT) && !has_id(first, SEQID_PDB)) {
    ValidErr(state, SEV_ERROR, DescrError::NoOrgFound,
             "No organism name anywhere on this entire record.");
  }
  report_misplaced(state, tally.misplaced_features, PkgError::FeaturePackagingProblem, "feature");
  report_misplaced(state, tally.misplaced_graphs, PkgError::GraphPackagingProblem, "graph");
  if (tally.genes == 0 && tally.gene_xrefs > 0) {
    ValidErr(state, SEV_WARNING, FeatError::OnlyGeneXrefs,
             "There are %d gene xrefs and no gene features in this record.", tally.gene_xrefs);
  }
  if (tally.tpa_with_history > 0 && tally.tpa_without_history > 0) {
    ValidErr(state, SEV_ERROR, InstError::TpaAssmeblyProblem,
             "There are %d TPAs with history and %d without history in this record.",
             tally.tpa_with_history, tally.tpa_without_history);
  }
  // Independent of the finding above. With 2 TPAs that have history, 1 that has none and a kx
  // number in the record, both are posted.
  if (tally.tpa_without_history > 0 && tally.has_kx) {
    ValidErr(state, SEV_WARNING, InstError::TpaAssmeblyProblem,
             "There are %d TPAs without history in this record, but the record has a kx number "
             "assignment.",
             tally.tpa_without_history);
  }
  if (state->indexerVersion && state->isProteinGeneralInSep && !state->isTovlithInSep &&
      FindNucBioseq(entry)) {
    ValidErr(state, SEV_INFO, InstError::ProteinsHaveGeneralID,
             "INDEXER_ONLY - Protein bioseqs have general seq-id.");
  }
}

void check_submitters(ValidStruct* state, uint16_t entity) {
  const SeqSubmit* submission = submission_of(entity);
  const SubmitBlock* block = submission ? submission->sub : nullptr;
  if (!block) return;
  // Submitters belong to no sequence or set. Emptying what is at hand keeps their findings from
  // being attached to the item that was checked last.
  const LookAt nothing(state, ObjectAtHand{});
  if (block->cit && block->cit->authors) ValidateAffil(state, block->cit->authors->affil);
  if (block->contact && block->contact->contact) {
    ValidateAffil(state, block->contact->contact->affil);
  }
}

// What the checks of single items ask of the entry around them.
void enter(ValidStruct* state, SeqEntry* entry) {
  // Setting the top entry also marks the state as prepared: Valid1GatherProc compares it with the
  // entry of the next item and comes here again when they differ.
  state->topEntry = entry;
  note_contents(state, entry);
  SetPubScratchData(state, entry);
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](Bioseq& sequence) { SetupFeatureScratchData(state, &sequence); });
}

// The sequence or set that an item belongs to, be it by way of an annotation.
ObjectAtHand holder_of(const GatherItemContext& item) {
  // Goes from the deepest level of the stack outwards, so the nearest holder wins. The index is
  // unsigned and is lowered inside the test: for a depth of 2 the body sees 2, 1 and 0, and then
  // the loop ends without wrapping around.
  for (size_t depth = size_t(item.depth) + 1; depth-- > 0;) {
    const GatherStackEntry& at = item.stack[depth];
    // The item itself may be on the stack. Skipping it makes a set report the set around it and
    // not itself.
    if (at.item == item.this_item) continue;
    if (at.item_type == OBJ_BIOSEQSET) {
      auto* set = static_cast<BioseqSet*>(at.item);
      return {.currentSet = set, .item = item_number_of(set)};
    }
    if (at.item_type != OBJ_BIOSEQ) continue;
    auto* sequence = static_cast<Bioseq*>(at.item);
    return {.currentSet = set_around(sequence->index),
            .currentBioseq = sequence,
            .item = item_number_of(sequence)};
  }
  // Reached for an item with no sequence or set above it, such as the outermost entry.
  return {};
}

// True when the entry has a sequence. `collection`: the set that holds it as one of many records.
bool validate_entry(ValidStruct* state, SeqEntry* entry, SeqEntry* collection, const Tally& tally,
                    bool is_first) {
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry);
  // Clears the counts of the entry before, which is why ValidateSeqEntry adds them up after each
  // call. What the checks below need from the state is filled in after this line.
  ValidStructClear(state);
  state->farFetchFailure = false;
  enter(state, entry);
  // These two come from the tally of the whole record, so an entry without a publication of its
  // own isn't reported when another entry has one.
  state->noPubAnywhere = tally.no_publication;
  state->noBioSourceAnywhere = tally.no_source;
  state->item = {entity, entry_item_type(entry), 1};
  if (state->isTovlithInSep && state->isInsdInSep) {
    ValidErr(state, SEV_ERROR, PkgError::INSDTovlithPackaging,
             "INSD and Tovlith records should not be present in the same set");
  }
  if (state->isGpsInSep && tally.has_population) {
    ValidErr(state, SEV_ERROR, PkgError::GPSnonGPSPackaging,
             "Genomic product set and mut/pop/phy/eco set records should not be present in the "
             "same set");
  }
  // Held in a local variable up to the return, so that the far sequences stay locked during all
  // the checks below.
  const LockedSequences far_sequences = lock_far_sequences(state, entry);
  const SeqEntry* first = FindNthBioseq(entry, 1);
  if (!first) {
    ValidErr(state, SEV_ERROR, PkgError::NoBioseqFound, "No Bioseqs in this entire record.");
    // Tells the caller that this entry can't stand for the record. The checks of the record as a
    // whole then fall to the next entry that has a sequence.
    return false;
  }
  if (is_first) {
    const LookAt here(state);
    state->currentBioseq = record_of<Bioseq>(first);
    check_whole_record(state, tally, entry, record_of<Bioseq>(first));
  }

  // Members of a collection are compared with each other, once.
  if (!collection || is_first) ValidateGeneLocusTags(state, collection ? collection : entry);
  ValidateShortIntrons(state, entry);
  ItemPass(state).visit(entry);
  check_submitters(state, entity);
  // The checks that follow span the entry, so nothing may be left over from the last item or the
  // submitters.
  look_at(state, {});
  ValidateFeatCits(state, entry);
  if (is_first) ValidateFeatIDs(state, entity);
  ValidateSeqIdCase(state, entry);
  if (state->validateAlignments) ValidateSeqAlignWithinValidator(state, entry);
  // Comes last because the flag, reset at the start, can be raised by any of the checks before it.
  if (state->farFetchFailure) {
    ValidErr(state, SEV_WARNING, InstError::FarFetchFailure,
             "Far fetch failures caused some validator tests to be bypassed");
  }
  return true;
}

void look_for_scripts(ValidStruct* state, uint16_t entity) {
  // The tags are given without their closing bracket, so that one with attributes, as in "<form
  // action=", matches too.
  constexpr std::string_view kScripts[] = {"<script", "<object",     "<applet",  "<embed",
                                           "<form",   "javascript:", "vbscript:"};
  FindStringsInEntity(entity, kScripts, {}, [&](uint32_t item_id, uint16_t item_type) {
    const LookAt here(state, {.item = {entity, item_type, item_id}});
    ValidErr(state, SEV_ERROR, GenericError::EmbeddedScript, "Script tag found in item");
  });
}

void index_quietly(const SeqEntry* entry) {
  // Indexing may post messages of its own. The level is raised to the maximum meanwhile and then
  // restored.
  const int16_t level = ErrSetMessageLevel(SEV_MAX);
  index_features_once(entry->data.pointer_value);
  ErrSetMessageLevel(level);
}

}  // namespace

bool ValidateSeqEntry(SeqEntry* entry, ValidStruct* state) {
  if (!entry || !state) return false;
  const uint16_t entity = ObjMgrGetEntityIDForChoice(entry);
  const EntityScope own(entity);
  state->useFeatureIndex = true;
  index_quietly(entry);

  SeqEntry* first = entry;
  bool is_multiple = entry->next && submission_of(entity);
  // Remembered before the loop below can set is_multiple for a collection, as the tally has to
  // know the difference.
  const bool is_submission = is_multiple;
  // The members of such a set are checked as separate records. The class is tested on the entry
  // itself, so at most one of the four applies, and a set without members is checked as a single
  // entry.
  for (const uint8_t collection : {SETCLASS_KXBB, SETCLASS_KX, SETCLASS_PIR, SETCLASS_SWISSPROT}) {
    if (!has_class(entry, collection) || !record_of<BioseqSet>(entry)->seq_set) continue;
    first = record_of<BioseqSet>(entry)->seq_set;
    is_multiple = true;
  }
  Tally tally = tally_of(entry, entity, is_submission);
  // The property can switch the option on but leaves it alone when it is missing, so a caller's
  // choice is kept.
  if (Qel_GetAppProperty("ValidateExons")) state->validateExons = true;
  note_record_kind(state, first, &tally);

  const RememberedParts parts(entity);
  // Has to be undone before the return: the spelling checker would otherwise go on pointing to a
  // state that belongs to the caller.
  set_spelling_state(state);
  int32_t sums[SEV_FATAL + 1] = {};
  SeqEntry* const collection = first != entry ? entry : nullptr;
  bool is_first = true;
  // Unless there are several records, the loop ends after one pass, even if the entry has a next
  // one.
  for (SeqEntry* one = first; one; one = is_multiple ? one->next : nullptr) {
    if (validate_entry(state, one, collection, tally, is_first)) is_first = false;
    // At this point the counts are those of one entry. If the first gives 2 errors and the second
    // 3, the sum for that severity is 5.
    for (size_t i = 0; i < std::size(sums); ++i) sums[i] += state->errorCounts[i];
  }
  look_at(state, {});
  std::ranges::copy(sums, state->errorCounts);
  // Runs after the sums were copied back, so what it finds is added to them. Any earlier and the
  // copy would overwrite it.
  if (state->validationScope == 0) look_for_scripts(state, entity);
  set_spelling_state(nullptr);
  return true;
}

bool Valid1GatherProc(GatherItemContext* item) {
  auto* state = static_cast<ValidStruct*>(item->user_data);
  if (!state) return true;
  const EntityScope own(item->entity_id);
  // A state without a top entry hasn't seen an item since it was cleared, so ids are assigned once
  // per record and not for each item.
  if (!state->topEntry) AssignIDsInEntity(item->entity_id, 0, nullptr);
  const ObjectAtHand holder = holder_of(*item);
  const void* record = holder.currentBioseq;
  // An item that is an entry itself leads to its own top entry; others go by the sequence that
  // holds them or, failing that, the set.
  if (item->entry) record = item->this_item;
  SeqEntry* top = top_entry_of(record ? record : holder.currentSet);
  if (!top) return true;  // an item of the submission itself
  // Must come before enter, which sets the top entry and so would make this test fail. Later
  // entries of the same submission go through enter but keep the tally's results from the first.
  if (!state->topEntry) {
    Tally tally = tally_of(top, item->entity_id, false);
    note_record_kind(state, top, &tally);
  }
  if (state->topEntry != top) enter(state, top);
  const LookAt here(state, holder);
  set_spelling_state(state);
  ItemPass(state).check(item->this_type, item->this_item);
  set_spelling_state(nullptr);
  return true;
}

}  // namespace quorl
