// The state of a validation: what the caller wants, what is being looked at, and how every check
// reports what it finds.
//
//   ValidStruct* state = ValidStructNew();
//   ValidateSeqEntry(entry, state);
//   if (state->errorCounts[SEV_REJECT]) ...
//
// Findings go to the error log as posts of the module "valid", or to the caller's own function.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

#include "objects/forward.h"
#include "objects/registry_hooks.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/features/index.h"
#include "validator/codes.h"

namespace quorl {

struct TextFsa;

struct ItemNumber {
  uint16_t entity_id;
  uint16_t item_type;  // OBJ_...
  uint32_t item_id;
};

// What a message is about: the first that is there of feature, descriptor, sequence and set, and
// the item that a program shows when its user asks for it.
struct ObjectAtHand {
  BioseqSet* currentSet = nullptr;
  Bioseq* currentBioseq = nullptr;
  SeqFeat* currentFeature = nullptr;
  SeqDescr* currentDescriptor = nullptr;
  ItemNumber item = {};
};

// A message in parts, for a caller's function. The texts are good during the call only; null where
// there is nothing.
struct ValidMessage {
  int severity;  // SEV_...
  ErrorKind kind;
  ItemNumber item;
  const char* accession;
  const char* feature_id;
  const char* text;
  const char* object_type;  // "FEATURE", "DESCRIPTOR", "BIOSEQ" or "BIOSEQ-SET"
  const char *label, *context;
  const char *location, *product;  // of a feature
};

// What the checks of CDSs and mRNAs note of a feature, and the features that stand nearest before
// or behind it.
struct FeatureScratch {
  int32_t mrnaCount = 0;  // mRNAs around this CDS that no other claims
  bool paired = false;    // with the only mRNA or CDS that it can belong to
  bool productsUnique = false;
  bool xrefReciprocal = false;
  SeqFeat *gene = nullptr, *cds = nullptr, *mrna = nullptr;
};

// What holds for one entry, and is forgotten with the next.
struct ValidEntryState : ObjectAtHand {
  int32_t errorCounts[SEV_FATAL + 1] = {};  // messages posted, by severity
  SeqEntry* topEntry = nullptr;
  bool noPubAnywhere = false, noBioSourceAnywhere = false;
  bool hasGraphs = false;   // somewhere in the entry
  bool hasNucProt = false;  // a set of nucleotides with their proteins
  bool hasPartsSet = false;
  FeatureSelection rrnaIndex, trnaIndex;  // of the sequence at hand
  std::unordered_map<const SeqFeat*, FeatureScratch> scratch;
  std::unordered_map<const SeqDescr*, std::string> publication_labels;
  std::unordered_map<const Bioseq*, bool> is_organelle, is_far;
};

struct ValidStruct : ValidEntryState {
  int16_t reportCutoff = 0;  // lowest severity that is counted and posted

  // What to check. 0 all, 1 sequences by themselves, 2 nothing, 3 sequences in their context, 4
  // graphs, 5 sets, 6 features, 7 descriptors.
  int16_t validationScope = 0;
  bool descriptorsOnly = false;
  // Are the record's features indexed? Without, the checks that compare features are left out.
  // ValidateSeqEntry sees to the index itself.
  bool useFeatureIndex = false;
  bool validateAlignments = false;
  bool alignLockById = false, alignFindRemote = false, alignHistAssembly = false;
  bool requireIsoJournalAbbrev = false;
  bool farFetchCDSproducts = false, farFetchMRNAproducts = false;
  bool validateLocusTagGeneral = false;
  bool validateIdSet = false;     // compare identifiers with those of the repository
  bool submissionParent = false;  // the record will become part of a submission
  bool ignoreExceptions = false;  // compare translations whatever the feature excuses
  bool validateExons = false;
  bool inferenceAccnCheck = false;
  bool testLatLonSubregion = false, strictLatLonCountry = false;
  bool rubiscoTest = false;
  bool indexerVersion = false;    // checks that only database staff want
  bool patchBadSequence = false;  // the only option that changes the record

  bool useAccessionLabels = false;  // name sequences by their accessions
  bool accessionOnlyMessages = false;
  bool spellingAsWarning = false;

  // Gets each free text, and the function to call for a word that it doesn't know.
  using SpellCallback = void (*)(char* word);
  char* (*spellCheckFunc)(char* text, SpellCallback) = nullptr;
  SpellCallback spellCheckCallback = nullptr;

  void (*messageCallback)(const ValidMessage&, void* data) = nullptr;
  void* callbackUserData = nullptr;
  bool callbackAccessionLabels = false;

  // What the whole record holds, which decides how strict some checks are.
  bool isHtgInSep = false, isTovlithInSep = false, isGpsInSep = false, isEmblDdbjInSep = false;
  bool isInsdInSep = false, isProteinGeneralInSep = false, isSmupdInSep = false;
  bool featLocHasKx = false, featProdHasKx = false;
  bool farFetchFailure = false;  // a check was left out, because a sequence could not be had

  TextFsa *sourceQualFsa = nullptr, *sgmlFsa = nullptr;  // made when needed
};

ValidStruct* ValidStructNew();
// Forgets the counts and objects of the last entry; options and what the record holds stay.
void ValidStructClear(ValidStruct* state);
ValidStruct* ValidStructFree(ValidStruct* state);

// Posts a finding about the object at hand.
void ValidErr(ValidStruct* state, int severity, ErrorKind kind, const char* format, ...)
    __attribute__((format(printf, 4, 5)));

inline void look_at(ValidStruct* state, const ObjectAtHand& object) {
  static_cast<ObjectAtHand&>(*state) = object;
}
// Makes another object the one at hand, as long as it lives.
class LookAt {
 public:
  explicit LookAt(ValidStruct* state) : state_(state), before_(*state) {}
  LookAt(ValidStruct* state, const ObjectAtHand& object) : LookAt(state) { look_at(state, object); }
  LookAt(ValidStruct* state, SeqFeat* feature);
  LookAt(ValidStruct* state, SeqDescr* descriptor, Bioseq* sequence);
  // Still about the sequence, but the item to show is its descriptor.
  LookAt(ValidStruct* state, const SeqDescr* item);
  ~LookAt() { look_at(state_, before_); }
  LookAt(const LookAt&) = delete;
  LookAt& operator=(const LookAt&) = delete;

 private:
  ValidStruct* const state_;
  const ObjectAtHand before_;
};

ItemNumber item_number_of(const SeqFeat* feature);
ItemNumber item_number_of(
    const SeqDescr* descriptor);  // all 0 for one that doesn't know its parent
ItemNumber item_number_of(const Bioseq* sequence);
ItemNumber item_number_of(const BioseqSet* set);

// Replaces an identifier by the accession of its sequence. Null, and no change, when that is
// not in memory.
SeqId* ChangeSeqIdToBestID(SeqId* id);
void ChangeSeqLocToBestID(SeqLoc* location);
// Mode 0 writes molecule and length, 1 the accession, others both.
int16_t WorstBioseqLabel(const Bioseq* sequence, char* buffer, int16_t size, uint8_t mode);

std::string printed_location(const SeqLoc* location);  // cut after 800 characters

}  // namespace quorl
