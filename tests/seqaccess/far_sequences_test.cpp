/*
 * Checks which sequences outside a record are brought into memory and locked. The fixture
 * registers fetch as a source of made-up records and empties the cache, so that each test starts
 * with nothing loaded. The library then calls fetch for names it cannot find in memory, and
 * fetched records those calls. Tests compare the names of the locked sequences with those
 * expected. Two tests also install hooks that are global, and take them out again before they end.
 */
#include "seqaccess/records/far_sequences.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <mutex>
#include <set>
#include <string>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/residue_data.h"
#include "objmgr/load_cache.h"
#include "objmgr/registry.h"
#include "objmgr/types_procs.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

SeqLoc* whole(const std::string& id) { return whole_location(parse_id(id.c_str()).get()); }

// Makes a sequence of the pieces that are named.
OwnedEntry make_delta(const char* id, const std::vector<std::string>& pieces) {
  // Starts from an empty sequence and turns it into a delta. Each piece stands for the first four
  // bases of the sequence it names, which is the length of those that fetch makes without pieces.
  OwnedEntry entry = make_sequence(id, "");
  Bioseq* sequence = sequence_of(entry);
  sequence->repr = REPR_DELTA;
  sequence->seq_ext_type = SEQEXT_DELTA;
  ListBuilder<DeltaSeqFree, DeltaSeq> chain;
  for (const std::string& piece : pieces) {
    auto* node = new_record<DeltaSeq>();
    node->choice = DELTA_LOC;
    node->data.pointer_value = interval(piece.c_str(), 0, 3);
    chain.append(node);
  }
  sequence->seq_ext = chain.release();
  return entry;
}

// fetch may run on several threads at once. The multiset keeps repeated names, so its size shows
// whether something was fetched twice.
std::mutex fetched_lock;
std::multiset<std::string> fetched;

// kx|N is made of kx|N+1 for N below 13, and of itself for 20; all that is below 100 exists, and so
// do "lcl|far..." names.
int16_t fetch(ObjMgrProcControl* control) {
  const auto* wanted = static_cast<SeqId*>(control->input_data);
  const std::string text = seqid_text(wanted, 1);
  const int32_t number = wanted->choice == SEQID_KX ? wanted->data.int_value : 0;
  // An unknown name is no error: fetch returns without setting any output. The number is 0 for
  // names that are not kx, which must then begin with lcl|far.
  if (number >= 100 || (number == 0 && !text.starts_with("lcl|far"))) return OMRET_OK;
  {
    const std::lock_guard lock(fetched_lock);
    fetched.insert(text);
  }
  // 10 leads to 11, 12 and 13, where the chain ends in plain letters; 20 leads back to itself; 0
  // means no piece.
  const int32_t piece = number >= 10 && number < 13 ? number + 1 : number == 20 ? 20 : 0;
  SeqEntry* entry = (piece ? make_delta(text.c_str(), {"kx|" + std::to_string(piece)})
                           : make_sequence(text.c_str(), "ACGT"))
                        .release();
  // The entry was released above, so nothing here frees it; it is handed on through the output
  // fields.
  control->output_data = entry->data.pointer_value;
  control->output_entityID = ObjMgrGetEntityIDForChoice(entry);
  return OMRET_DONE;
}

class FarSequencesOf : public testing::Test {
 protected:
  void SetUp() override {
    ObjMgrProcLoad(OMPROC_FETCH, "FarSequences", "", OBJ_SEQID, 0, OBJ_BIOSEQ, 0, nullptr, fetch,
                   0);
    ObjMgrFreeCache(kAllLoaded);
    fetched.clear();
  }
  // Gathers the names of the locked sequences and checks on the way that each holds exactly one
  // lock, even if it was named several times.
  static std::set<std::string> names(const LockedSequences& locked) {
    std::set<std::string> all;
    for (const ValNode& node : each(locked.get())) {
      const auto* sequence = record_of<Bioseq>(&node);
      all.insert(seqid_text(sequence->id, 1));
      EXPECT_EQ(SeqMgrGetOmdpForPointer(sequence)->lockcnt, 1);
    }
    return all;
  }
};

using Names = std::set<std::string>;

// Runs the same search with and without threads. kx|1 is already in memory and kx|500 cannot be
// fetched, so neither is locked. kx|10 is named twice but fetched once, and kx|20, made of itself,
// must not keep the search going forever.
TEST_F(FarSequencesOf, ComponentsAreFollowedDown) {
  for (const bool use_threads : {false, true}) {
    ObjMgrFreeCache(kAllLoaded);
    fetched.clear();
    const OwnedEntry near = make_sequence("kx|1", "ACGT");
    const OwnedEntry entry =
        make_delta("lcl|top", {"kx|1", "kx|10", "kx|20", "kx|10", "lcl|far", "kx|500"});
    const LockedSequences locked =
        AdvcLockFarComponents(entry.get(), FAR_COMPONENTS, nullptr, use_threads);
    EXPECT_EQ(names(locked), (Names{"kx|10", "kx|11", "kx|12", "kx|13", "kx|20", "lcl|far"}));
    EXPECT_EQ(fetched.size(), 6u) << "each once";
    EXPECT_EQ(LockFarComponents(entry.get()), nullptr) << "all is in memory by now";
  }
}

// The record has no components, so the plain call finds nothing. Exons and products are followed
// just when their kind is asked for, and the location given as an extra adds its own name.
TEST_F(FarSequencesOf, FeaturesAndLocationsNameMore) {
  const OwnedEntry entry = make_sequence("lcl|top", "ACGTACGT");
  SeqFeat* feature = SeqFeatNew();
  feature->data.choice = SEQFEAT_CDREGION;
  feature->location =
      several(SEQLOC_MIX, interval("lcl|top", 0, 2), interval("lcl|far_exon", 0, 2)).release();
  feature->product = whole("lcl|far_protein");
  SeqAnnot* table = SeqAnnotNew();
  table->type = ANNOT_FTABLE;
  table->data = feature;
  sequence_of(entry)->annot = table;
  const OwnedLocation given(whole("kx|30"));

  EXPECT_EQ(LockFarComponents(entry.get()), nullptr);
  EXPECT_EQ(names(LockFarComponentsEx(entry.get(), FAR_LOCATIONS, nullptr)),
            (Names{"lcl|far_exon"}));
  EXPECT_EQ(names(LockFarComponentsEx(entry.get(), FAR_PRODUCTS, given.get())),
            (Names{"lcl|far_protein", "kx|30"}));
}

TEST_F(FarSequencesOf, TheApplicationMayLookAhead) {
  // Static, because the hook is a plain function without captures; cleared, because the list would
  // outlive a repeated run of the test.
  static std::vector<uint32_t> asked;
  asked.clear();
  SeqMgrSetPreCache([](SeqEntry*, uint32_t kinds) {
    asked.push_back(kinds);
    return int32_t{1};
  });
  const OwnedEntry numbered = make_delta("lcl|numbered", {"kx|30"});
  const OwnedEntry named = make_delta("lcl|named", {"kx|30", "lcl|far"});
  LockFarComponents(numbered.get());
  EXPECT_EQ(asked, std::vector<uint32_t>{}) << "there is nothing to look up";
  // One textual name among the pieces is enough for the hook to be asked.
  LockFarComponents(named.get());
  EXPECT_EQ(asked, std::vector<uint32_t>{FAR_COMPONENTS});
  // The hook is global and would otherwise be called in later tests. Without it the lookup reports
  // 0.
  SeqMgrSetPreCache(nullptr);
  EXPECT_EQ(LookupFarSeqIDs(named.get(), FAR_COMPONENTS), 0);
}

// Three alignments share the row lcl|own, which is in memory and stays unlocked. The subject named
// by two of them is locked once, and the one that fetch does not know is passed over.
TEST_F(FarSequencesOf, AlignmentsKeepTheirRows) {
  const OwnedEntry own = make_sequence("lcl|own", "ACGT");
  const auto row_pair = [](const char* subject) {
    SeqAlign* alignment = SeqAlignNew();
    alignment->segtype = SEGS_DENSEG;
    DenseSeg* segments = DenseSegNew();
    segments->dim = 2;
    segments->ids = parse_id("lcl|own").release();
    segments->ids->next = parse_id(subject).release();
    alignment->segs = segments;
    return alignment;
  };
  const Owned<SeqAlign, SeqAlignSetFree> alignments(row_pair("lcl|far_subject"));
  alignments->next = row_pair("lcl|far_subject");
  alignments->next->next = row_pair("lcl|unknown");
  EXPECT_EQ(names(LockFarAlignmentBioseqs(alignments.get())), (Names{"lcl|far_subject"}));
  EXPECT_EQ(SeqMgrGetOmdpForPointer(sequence_of(own))->lockcnt, 0);
}

TEST_F(FarSequencesOf, LengthsMayComeFromTheApplication) {
  // An answer of 0 means that the application does not know the length, so kx|30 is fetched and
  // measured instead.
  SeqMgrSetLenFunc([](int32_t kx) { return kx == 777 ? 12'345 : 0; });
  EXPECT_EQ(SeqLocLen(OwnedLocation(whole("kx|777")).get()), 12'345);
  EXPECT_EQ(SeqLocLen(OwnedLocation(whole("kx|30")).get()), 4) << "fetched";
  SeqMgrSetLenFunc(nullptr);
  // Without the hook the length would have to come from the sequence itself, and fetch knows no
  // number from 100 on.
  EXPECT_EQ(SeqLocLen(OwnedLocation(whole("kx|777")).get()), -1);
}

}  // namespace
}  // namespace quorl
