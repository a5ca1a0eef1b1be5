/*
 * Edits records of a small sequence tree through the item procedures and checks where the records
 * end up. The fixture builds one set holding one eight-letter sequence and links it as an entity;
 * the tests name an item by entity, type and number in an ObjMgrProcControl and call the attach,
 * detach, replace or copy function with it. What is to be put in travels in the control's output
 * fields, while a detached record comes back in input_data. Ownership follows the outcome: an
 * accepted attachment belongs to the tree, and a refused, detached or copied record stays with the
 * test. The last tests cover selection by location and the order in which registered procedures
 * are launched.
 */
#include "seqaccess/gather/item_edit.h"

#include <gtest/gtest.h>

#include "objects/annotation.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "objmgr/selection.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/region_selection.h"
#include "tests/collected_posts.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

SeqFeat* feature(const char* comment) {
  SeqFeat* made = SeqFeatNew();
  made->data.choice = SEQFEAT_COMMENT;
  made->comment = Qel_StringSave(comment);
  made->location = interval("lcl|edited", 0, 3);
  return made;
}

// Starting from a null list, ValNodeAddPointer makes a single node, so the result is one
// publication with nothing chained behind it.
Pub* submission_citation() {
  Pub* publication = ValNodeAddPointer(nullptr, PUB_SUB, CitSubNew());
  return publication;
}

class ItemEdit : public testing::Test {
 protected:
  void SetUp() override {
    SeqEntryLoad();
    members_ = BioseqSetNew();
    // The release hands the sequence to the set, which in turn hangs below entry_. members_ is
    // therefore a borrowed pointer and must not be freed by itself.
    members_->seq_set = make_sequence("lcl|edited", "ACGTACGT").release();
    entry_.reset(SeqEntryNew());
    entry_->choice = ENTRY_SET;
    entry_->data.pointer_value = members_;
    // The links have to exist before the entity number is asked for, because requests find their
    // items through that number.
    SeqMgrLinkSeqEntry(entry_.get(), 0, nullptr);
    entity_ = ObjMgrGetEntityIDForChoice(entry_.get());
  }

  ObjMgrProcControl request(uint16_t type, uint32_t number) const {
    ObjMgrProcControl control{};
    control.input_entityID = entity_;
    control.input_itemtype = type;
    control.input_itemID = number;
    return control;
  }
  // The target goes into the input fields and the new record into the output fields. After true
  // the tree owns the record; after false the caller still has to free it.
  bool attach(uint16_t target, uint32_t number, uint16_t type, void* record) const {
    ObjMgrProcControl control = request(target, number);
    control.output_itemtype = type;
    control.output_data = record;
    return AttachDataForProc(&control, false);
  }
  // This reads the first member at the time of the call. Once another sequence has been put in
  // front, it returns that one instead.
  Bioseq* sequence() const { return record_of<Bioseq>(members_->seq_set); }
  // The comments of the features of the sequence's first table.
  std::string features() const {
    std::string all;
    if (!sequence()->annot) return all;
    // The cast holds for a table of features alone, so this must not be called while the first
    // table contains alignments.
    for (const SeqFeat& one : each(static_cast<SeqFeat*>(sequence()->annot->data))) {
      all += std::string(one.comment) + " ";
    }
    return all;
  }

  BioseqSet* members_ = nullptr;
  OwnedEntry entry_;
  uint16_t entity_ = 0;
};

TEST_F(ItemEdit, FeaturesGoIntoOneTable) {
  EXPECT_TRUE(attach(OBJ_BIOSEQ, 1, OBJ_SEQFEAT, feature("a")));
  EXPECT_TRUE(attach(OBJ_BIOSEQ, 1, OBJ_SEQFEAT, feature("c")));
  // The target is feature 2, which is "c" at this point. The new feature goes in front of it,
  // giving a, b, c and not a, c, b.
  EXPECT_TRUE(attach(OBJ_SEQFEAT, 2, OBJ_SEQFEAT, feature("b")));
  EXPECT_EQ(features(), "a b c ");
  EXPECT_EQ(sequence()->annot->next, nullptr);
  EXPECT_TRUE(ObjMgrGetDirtyFlag(entity_));

  // A location attached to a feature takes the place of the one it had: the start moves from 0 to
  // 5.
  EXPECT_TRUE(attach(OBJ_SEQFEAT, 1, OBJ_SEQLOC, interval("lcl|edited", 5, 6)));
  EXPECT_EQ(SeqLocStart(static_cast<SeqFeat*>(sequence()->annot->data)->location), 5);

  ObjMgrProcControl control = request(OBJ_SEQFEAT, 2);
  // Item 2 is selected first so that the detaching has a selection to clear; otherwise the null
  // check below would prove nothing.
  ObjMgrSelect(entity_, 2, OBJ_SEQFEAT, REGION_NONE, nullptr);
  ASSERT_TRUE(DetachDataForProc(&control, true));
  EXPECT_EQ(features(), "a c ");
  EXPECT_EQ(ObjMgrGetSelected(), nullptr);
  auto* detached = static_cast<SeqFeat*>(control.input_data);
  EXPECT_STREQ(detached->comment, "b");
  // The record must come out unchained. If it still pointed to "c", freeing it could reach into
  // the table.
  EXPECT_EQ(detached->next, nullptr);
  SeqFeatFree(detached);
}

TEST_F(ItemEdit, WhatDoesNotFitStaysOutside) {
  // The refused attachments leave this feature with the test, so the owner here frees it, together
  // with the location that is offered separately below.
  const Owned<SeqFeat, SeqFeatFree> outside(feature("x"));
  SeqAnnot* alignments = SeqAnnotNew();
  alignments->type = ANNOT_ALIGN;
  sequence()->annot = alignments;
  CollectedPosts posts;
  EXPECT_FALSE(attach(OBJ_SEQANNOT, 1, OBJ_SEQFEAT, outside.get()));
  EXPECT_FALSE(attach(OBJ_BIOSEQ, 1, OBJ_SEQLOC, outside->location));
  ObjMgrProcControl control = request(OBJ_SEQANNOT, 1);
  control.output_itemtype = OBJ_SEQFEAT;
  control.output_data = outside.get();
  EXPECT_FALSE(ReplaceDataForProc(&control, false));
  control.input_entityID = 60'000;
  EXPECT_FALSE(GatherDataForProc(&control, false));
  // The numbers in brackets are item types, first that of the record and then that of its target:
  // feature 7 into table 5, location 25 into sequence 2.
  EXPECT_EQ(posts.lines(),
            "AttachDataProc: [7] into [5]\nAttachDataProc: [25] into [2]\n"
            "ReplaceDataForProc: input type 5 != output type 7\n"
            "GatherDataForProc: can't match entityID\n");
}

TEST_F(ItemEdit, PublicationsBecomeWhatTheirPlaceWants) {
  // A bare publication cannot hang on a sequence, so it arrives wrapped twice: a descriptor holds
  // a Pubdesc, which holds the publication.
  EXPECT_TRUE(attach(OBJ_BIOSEQ, 1, OBJ_PUB, submission_citation()));
  ASSERT_NE(sequence()->descr, nullptr);
  EXPECT_EQ(sequence()->descr->choice, DESCR_PUB);
  EXPECT_EQ(record_of<Pubdesc>(sequence()->descr)->pub->choice, PUB_SUB);

  attach(OBJ_BIOSEQ, 1, OBJ_SEQFEAT, feature("cites"));
  ObjMgrProcControl control = request(OBJ_SEQDESC, 1);
  ASSERT_TRUE(DetachDataForProc(&control, false));
  EXPECT_EQ(sequence()->descr, nullptr);
  // The detached descriptor is handed on as it is. The feature keeps citations and not
  // descriptors, so the publication is taken out and put into a PUB_GEN set.
  EXPECT_TRUE(attach(OBJ_SEQFEAT, 1, OBJ_SEQDESC, control.input_data));
  const PubSet* cited = static_cast<SeqFeat*>(sequence()->annot->data)->cit;
  ASSERT_NE(cited, nullptr);
  EXPECT_EQ(cited->choice, PUB_GEN);
  EXPECT_EQ(record_of<Pub>(cited)->choice, PUB_SUB);
}

TEST_F(ItemEdit, SequencesJoinASet) {
  SeqEntry* added = make_sequence("lcl|added", "AC").release();
  // The record passed is the bare sequence, yet the entry around it is what gets linked, as the
  // next check shows.
  EXPECT_TRUE(attach(OBJ_BIOSEQ, 1, OBJ_BIOSEQ, added->data.pointer_value));
  EXPECT_EQ(members_->seq_set, added) << "before the other";
  EXPECT_EQ(ObjMgrGetEntityIDForChoice(added), entity_);
  // Aimed at the set itself, the entry goes to the end: it becomes the third member after
  // "lcl|added" and "lcl|edited".
  EXPECT_TRUE(attach(OBJ_BIOSEQSET, 1, OBJ_SEQENTRY, make_sequence("lcl|last", "A").release()));
  EXPECT_EQ(BioseqFindCore(parse_id("lcl|last").get()),
            record_of<Bioseq>(members_->seq_set->next->next));
}

TEST_F(ItemEdit, ReplacingKeepsThePlaceAndTheAddress) {
  attach(OBJ_BIOSEQ, 1, OBJ_SEQFEAT, feature("a"));
  attach(OBJ_BIOSEQ, 1, OBJ_SEQFEAT, feature("b"));
  const void* const first = sequence()->annot->data;
  ObjMgrProcControl control = request(OBJ_SEQFEAT, 1);
  control.output_itemtype = OBJ_SEQFEAT;
  control.output_data = feature("new");
  EXPECT_TRUE(ReplaceDataForProc(&control, false));
  EXPECT_EQ(features(), "new b ");
  // The new contents move into the old record, so pointers held elsewhere stay valid and "b"
  // remains chained behind it.
  EXPECT_EQ(sequence()->annot->data, first);

  Bioseq* const kept = sequence();
  control = request(OBJ_BIOSEQ, 1);
  control.output_itemtype = OBJ_BIOSEQ;
  SeqEntry* other = make_sequence("lcl|other", "ACG").release();
  control.output_data = other->data.pointer_value;
  EXPECT_TRUE(ReplaceDataForProc(&control, false));
  EXPECT_EQ(sequence(), kept);
  EXPECT_EQ(kept->length, 3);
  EXPECT_EQ(BioseqFindCore(parse_id("lcl|other").get()), kept);
  // The lookup by identifier must follow the contents: the new name leads to the old address, and
  // the old name leads nowhere.
  EXPECT_EQ(BioseqFindCore(parse_id("lcl|edited").get()), nullptr);
}

TEST_F(ItemEdit, AFeatureThatBecomesAnotherKindIsFoundAsSuch) {
  attach(OBJ_BIOSEQ, 1, OBJ_SEQFEAT, feature("a"));
  // Indexing before the replacement makes sure that an index with the old kind exists; without it
  // the later call would start from nothing.
  SeqMgrIndexFeatures(entity_, nullptr);
  SeqFeat* coding = feature("b");
  // The old data is released while the choice still tells its kind; changing the choice first
  // would make it be read as something else.
  SeqFeatDataFree(&coding->data);
  coding->data.choice = SEQFEAT_CDREGION;
  coding->data.value.pointer_value = CdRegionNew();
  ObjMgrProcControl control = request(OBJ_SEQFEAT, 1);
  control.output_itemtype = OBJ_SEQFEAT;
  control.output_data = coding;
  ASSERT_TRUE(ReplaceDataForProc(&control, false));
  SeqMgrIndexFeatures(entity_, nullptr);
  FeatureIndexContext at;
  EXPECT_TRUE(SeqMgrGetNextFeature(sequence(), nullptr, 0, FEATDEF_CDS, &at));
  EXPECT_EQ(at.feature_type, SEQFEAT_CDREGION);
}

TEST_F(ItemEdit, CopiesAreTheCallers) {
  attach(OBJ_BIOSEQ, 1, OBJ_SEQFEAT, feature("a"));
  ObjMgrProcControl control = request(OBJ_SEQFEAT, 1);
  ASSERT_TRUE(CopyDataForProc(&control, false));
  auto* copy = static_cast<SeqFeat*>(control.output_data);
  EXPECT_STREQ(copy->comment, "a");
  EXPECT_NE(copy, sequence()->annot->data);
  SeqFeatFree(copy);

  // Item number 0 of the set asks for the entire entity, which the control reports in whole.
  control = request(OBJ_BIOSEQSET, 0);
  ASSERT_TRUE(CopyDataForProc(&control, false));
  EXPECT_TRUE(control.whole);
  // output_choice is the entry around output_data, so owning the entry is enough and output_data
  // must not be freed as well.
  const OwnedEntry all(static_cast<SeqEntry*>(control.output_choice));
  EXPECT_EQ(record_of<BioseqSet>(all.get()), control.output_data);
  EXPECT_NE(ObjMgrGetEntityIDForChoice(all.get()), entity_);
}

TEST_F(ItemEdit, StretchesAreSelectedByTheirLocation) {
  const OwnedLocation exons =
      several(SEQLOC_MIX, interval("lcl|edited", 1, 2), interval("lcl|edited", 5, 6));
  EXPECT_TRUE(SeqMgrSelect(exons.get()));
  const SelStruct* selected = ObjMgrGetSelected();
  ASSERT_NE(selected, nullptr);
  EXPECT_EQ(selected->entityID, entity_);
  EXPECT_EQ(selected->itemID, 1u);
  // Two stretches, 1..2 and 5..6, become one selection whose region runs from 1 to 6 on the
  // sequence's item.
  EXPECT_EQ(SeqLocStart(selected->region), 1);
  EXPECT_EQ(SeqLocStop(selected->region), 6);
  EXPECT_TRUE(SeqMgrDeSelect(exons.get()));
  EXPECT_EQ(ObjMgrGetSelected(), nullptr);
  EXPECT_FALSE(SeqMgrSelect(OwnedLocation(interval("lcl|unknown", 1, 2)).get()));
}

// It stands outside the test because the procedures are passed as plain functions, and a lambda
// that captured a local string could not be converted to one.
std::string asked;

TEST_F(ItemEdit, ProceduresForTheSubtypeComeFirst) {
  const auto add = [](const char* name, uint16_t subtype, ObjMgrProcFunc function) {
    ObjMgrProcLoad(OMPROC_ANALYZE, name, name, OBJ_SEQFEAT, subtype, 0, 0, nullptr, function, 0);
  };
  const auto note = [](ObjMgrProcControl* control) {
    asked += control->proc->procname;
    return int16_t{OMRET_OK};
  };
  asked.clear();
  EXPECT_EQ(GatherProcLaunch(OMPROC_ANALYZE, false, entity_, 1, OBJ_BIOSEQ, 0, 0, 0), kNoProcedure);
  // An entity that does not exist gives 0, which differs from the answer for a known item without
  // a procedure.
  EXPECT_EQ(GatherProcLaunch(OMPROC_ANALYZE, false, 60'000, 1, OBJ_BIOSEQ, 0, 0, 0), 0);
  attach(OBJ_BIOSEQ, 1, OBJ_SEQFEAT, feature("a"));
  const ObjMgrType* type = ObjMgrTypeFind(nullptr, OBJ_SEQFEAT, nullptr, nullptr);
  // The subtype is asked from the registered type for this very feature, so "own " matches it and
  // "other ", one higher, does not.
  const auto subtype = uint16_t(type->subtypefunc(sequence()->annot->data));
  add("any ", 0, note);
  add("own ", subtype, note);
  add("other ", uint16_t(subtype + 1), note);
  EXPECT_EQ(GatherProcLaunch(OMPROC_ANALYZE, false, entity_, 1, OBJ_SEQFEAT, 0, 0, 0), OMRET_OK);
  // "any " was added first but runs second: a matching subtype goes before subtype 0.
  EXPECT_EQ(asked, "own any ");
  // A launch by name reaches "other " although its subtype does not fit the feature.
  EXPECT_EQ(GatherSpecificProcLaunch(0, "other ", OMPROC_ANALYZE, false, entity_, 1, OBJ_SEQFEAT),
            OMRET_OK);
  EXPECT_EQ(asked, "own any other ");
}

}  // namespace
}  // namespace quorl
