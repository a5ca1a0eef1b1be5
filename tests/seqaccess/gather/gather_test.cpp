/*
 * Walks records with the gather functions and checks which items reach the callback, in what
 * order, with which numbers and at what place on a target. The fixture builds a set of three
 * sequences and numbers its items; gather() then turns a walk into a string such as "seq2 descr3".
 * Callbacks get their state through user_data, and their return value decides whether the walk
 * goes on. The second fixture adds sequences assembled from parts, to follow features from a part
 * up to the whole. The expected places come from lifting coordinates through strand, cut and
 * offset, so a change to the fixtures shifts many of them.
 */
#include "seqaccess/gather/gather.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objmgr/registry.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/delete_marked.h"
#include "seqaccess/gather/feature_callbacks.h"
#include "seqaccess/gather/visitor.h"
#include "tests/seqaccess/features/annotated_record.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

// Puts the title in front of the list, which then owns it and the copied text.
void add_title(SeqDescr** list, const char* text) {
  SeqDescr* title = SeqDescrNew(nullptr);
  title->choice = DESCR_TITLE;
  title->data.pointer_value = Qel_StringSave(text);
  title->next = *list;
  *list = title;
}

// The feature takes over the location.
SeqFeat* gene(SeqLoc* location) {
  SeqFeat* feature = SeqFeatNew();
  feature->data.choice = SEQFEAT_GENE;
  feature->data.value.pointer_value = GeneRefNew();
  feature->location = location;
  return feature;
}

// A set of three sequences, each with a title and one gene, and a title of its own.
class Gathering : public testing::Test {
 protected:
  void SetUp() override {
    SeqEntryLoad();
    set_ = BioseqSetNew();
    add_title(&set_->descr, "set");
    // The address of the link to fill next; it moves on to the new member's next, so the members
    // keep the order a, b, c.
    SeqEntry** tail = &set_->seq_set;
    for (const char* id : {"lcl|a", "lcl|b", "lcl|c"}) {
      // The guard gives up the entry because the set will own it through its chain, and top_ frees
      // the set with everything in it.
      SeqEntry* member = make_sequence(id, std::string(100, 'A')).release();
      Bioseq* sequence = record_of<Bioseq>(member);
      sequences_.push_back(sequence);
      add_title(&sequence->descr, id);
      sequence->annot = SeqAnnotNew();
      sequence->annot->type = ANNOT_FTABLE;
      sequence->annot->data = gene(interval(id, 10, 19));
      // Makes the set the parent of the sequence. Without it the three would be separate entities,
      // and a walk over entity_ is meant to cover them together.
      ObjMgrConnect(OBJ_BIOSEQ, sequence, OBJ_BIOSEQSET, set_);
      *tail = member;
      tail = &member->next;
    }
    top_.reset(SeqEntryNew());
    top_->choice = ENTRY_SET;
    top_->data.pointer_value = set_;
    // Ties the set to its entry before the entity number is asked for by that entry.
    SeqMgrSeqEntry(OBJ_BIOSEQSET, set_, top_.get());
    entity_ = ObjMgrGetEntityIDForChoice(top_.get());
    // Numbers the items now, since some tests read them from the records without a walk.
    ASSERT_TRUE(AssignIDsInEntity(entity_, 0, nullptr));
  }

  static std::string name(uint16_t type, uint32_t id) {
    static const char* const kNames[] = {"",      "",      "seq",  "set",  "descr",
                                         "annot", "adesc", "feat", "align"};
    // The table covers types 0 to 8. Types from 9 on share the word "other", so the same "other3"
    // can appear twice in a walk for items of two types.
    return std::string(type < 9 ? kNames[type] : "other") + std::to_string(id);
  }
  // The items that a walk passes to its callback.
  std::string gather(const GatherParams* params) {
    std::string items;
    // The callbacks capture nothing and so can be passed as plain function pointers; the string
    // travels as user data. A "!" marks a descriptor handed down from an outer set.
    EXPECT_TRUE(GatherEntity(
        entity_, &items,
        [](GatherItemContext* context) {
          auto* text = static_cast<std::string*>(context->user_data);
          *text += (text->empty() ? "" : " ") + name(context->this_type, context->item_id);
          if (context->propagated && context->this_type == OBJ_SEQDESC) *text += "!";
          return true;
        },
        params));
    return items;
  }

  // This guard owns the whole tree; set_ and sequences_ point into it and are not freed on their
  // own.
  OwnedEntry top_;
  BioseqSet* set_;
  std::vector<Bioseq*> sequences_;
  uint16_t entity_;
};

TEST_F(Gathering, NumbersItemsByTypeInOneOrder) {
  const std::string all = gather(nullptr);
  // Numbers run separately for each type and follow the tree. The title of the set takes descr1,
  // which is why the title of the first sequence is descr2.
  EXPECT_EQ(all,
            "set1 descr1 seq1 descr2 annot1 feat1 seq2 descr3 annot2 feat2 "
            "seq3 descr4 annot3 feat3");
  std::string visited;
  EXPECT_TRUE(GatherObjectsInEntity(
      entity_, 0, nullptr,
      [](const VisitedItem* item) {
        auto* text = static_cast<std::string*>(item->user_data);
        *text += (text->empty() ? "" : " ") + name(item->item_type, item->item_id);
        return true;
      },
      &visited, nullptr));
  EXPECT_EQ(visited, all);

  const auto* second = static_cast<SeqFeat*>(sequences_[1]->annot->data);
  EXPECT_EQ(second->index.item_id, 2u);
  EXPECT_EQ(second->index.parent, sequences_[1]->annot);
  EXPECT_EQ(sequences_[1]->index.parent, set_);
  EXPECT_EQ(GetPointerForIDs(entity_, 2, OBJ_SEQFEAT), second);
  // A type that no item has gives null, even though the number 2 exists for other types.
  EXPECT_EQ(GetPointerForIDs(entity_, 2, OBJ_MAX), nullptr);
  EXPECT_EQ(GatherItemIDByData(entity_, OBJ_SEQFEAT, second), 2u);
}

TEST_F(Gathering, ACallbackThatHasEnoughIsNotCalledAgain) {
  ValNode extra{};
  // The extra node makes the walk visit the first sequence's annotation once more after the entity
  // itself.
  extra.data.pointer_value = sequences_[0];
  int calls = 0;
  const auto visit = [&](ItemVisitor visitor) {
    calls = 0;
    return GatherObjectsInEntityEx(entity_, 0, nullptr, visitor, &calls, nullptr, &extra);
  };
  // The third call returns false. The walk must then also leave out the extra node, yet it still
  // reports success.
  EXPECT_TRUE(
      visit([](const VisitedItem* item) { return ++*static_cast<int*>(item->user_data) < 3; }));
  EXPECT_EQ(calls, 3);
  EXPECT_TRUE(
      visit([](const VisitedItem* item) { return ++*static_cast<int*>(item->user_data) > 0; }));
  // The entity has 14 items: the set and its title, then four for each of the three sequences.
  EXPECT_EQ(calls, 14 + 2);  // the first sequence's annotation and feature once more
}

TEST_F(Gathering, AScopeHidesTheRestButCountsIt) {
  GatherParams params{};
  // Limits the walk to the second sequence. The items before it are counted but not passed, so its
  // numbers are the same as in a full walk.
  params.scope = set_->seq_set->next;
  EXPECT_EQ(gather(&params), "seq2 descr3 annot2 feat2");
  params.scope = top_.get();
  // Ignoring annotations hides the features in them as well, though features are not ignored by
  // name.
  params.ignore[OBJ_SEQANNOT] = params.ignore[OBJ_SEQDESC] = true;
  EXPECT_EQ(gather(&params), "set1 seq1 seq2 seq3");
}

// Only the index knows at once which features lie on a sequence, wherever they are kept.
TEST_F(Gathering, FeaturesOfAWholeSequenceCanComeFromTheIndex) {
  auto* elsewhere = static_cast<SeqFeat*>(sequences_[2]->annot->data);
  // A gene that lies on "b" but is kept in the annotation of "c". It comes after the three genes
  // of the fixture and so is feat4.
  elsewhere->next = gene(interval("lcl|b", 30, 39));
  const OwnedLocation whole(whole_location(parse_id("lcl|b").get()));
  GatherParams params{};
  params.target = whole.get();
  params.feats_on_location = params.use_feature_index = true;
  params.ignore[OBJ_SEQDESC] = params.ignore[OBJ_BIOSEQSET] = true;
  // With the index, feat4 comes along with "b" itself. Without it, the walk meets it when it
  // reaches the annotation that holds it, after annot3.
  EXPECT_EQ(gather(&params), "annot1 seq2 annot2 feat2 feat4 annot3");
  params.use_feature_index = false;
  EXPECT_EQ(gather(&params), "annot1 seq2 annot2 feat2 annot3 feat4");
}

TEST_F(Gathering, FeaturesOfOneKindCanBeTakenFromATarget) {
  const auto add = [](Bioseq* to, uint8_t kind, SeqLoc* location) {
    return AnnotatedRecord::add(to, kind, nullptr, location);
  };
  SeqFeat* const near = static_cast<SeqFeat*>(sequences_[1]->annot->data);
  SeqFeat* const far = add(sequences_[2], SEQFEAT_GENE, interval("lcl|b", 40, 49));
  SeqFeat* const protein = add(sequences_[1], SEQFEAT_PROT, interval("lcl|b", 0, 99));
  add(sequences_[0], SEQFEAT_CDREGION, interval("lcl|a", 0, 29));
  SeqFeat* const coding = add(sequences_[0], SEQFEAT_CDREGION, interval("lcl|a", 30, 59));
  // Ties this coding region to the target by its product, although its location is on "a". The one
  // before it has neither tie and must be skipped.
  coding->product = whole_location(parse_id("lcl|b").get());
  add(sequences_[2], SEQFEAT_CDREGION, interval("lcl|b", 0, 29));

  const OwnedLocation target(whole_location(parse_id("lcl|b").get()));
  GatherParams params{};
  params.target = target.get();
  params.feats_on_location = params.feats_on_product = true;
  using Features = std::vector<SeqFeat*>;
  Features genes, proteins;
  SeqFeat* first = nullptr;
  EXPECT_TRUE(GatherEntity(entity_, &genes, GetFeatGenes, &params));
  EXPECT_TRUE(GatherEntity(entity_, &proteins, GetFeatProt, &params));
  // The last coding region added also lies on the target, but it is met later; this callback keeps
  // the first match, while those above collect a list.
  EXPECT_TRUE(GatherEntity(entity_, &first, GetFeatCDS, &params));
  EXPECT_EQ(genes, (Features{near, far}));
  EXPECT_EQ(proteins, Features{protein});
  EXPECT_EQ(first, coding);
}

TEST_F(Gathering, OneEntryOfARecordCanBeInFocus) {
  GatherParams params;
  // The result tells what came into focus: 1 for the set, 2 for a single sequence.
  EXPECT_EQ(FocusSeqEntry(top_.get(), &params), 1);
  EXPECT_EQ(FocusSeqEntry(set_->seq_set->next, &params), 2);
  params.ignore[OBJ_SEQANNOT] = params.ignore[OBJ_BIOSEQSET] = true;
  // The title of the set applies to the sequence in focus, so it is passed on as handed down, even
  // though sets are ignored.
  EXPECT_EQ(gather(&params), "descr1! seq2 descr3");
  // FocusSeqEntry made this target and leaves it to the caller to free.
  SeqLocFree(const_cast<SeqLoc*>(params.target));
}

TEST_F(Gathering, ATargetSelectsAndMeasures) {
  const OwnedLocation target(interval("lcl|b", 15, 99, STRAND_MINUS));
  GatherParams params{};
  params.target = target.get();
  params.feats_on_location = true;
  params.offset = 1000;
  // Annotations of the other sequences are passed because they might hold features on "b"; their
  // own genes lie elsewhere and are not.
  EXPECT_EQ(gather(&params), "set1 descr1! annot1 seq2 descr3 annot2 feat2 annot3");

  auto* feature = static_cast<SeqFeat*>(sequences_[1]->annot->data);
  // The feature owns its location, so the old one is freed before the new one takes its place.
  SeqLocFree(feature->location);
  feature->location =
      several(SEQLOC_PACKED_INT, interval("lcl|b", 10, 19), interval("lcl|b", 30, 39)).release();
  // The target runs backwards from 99 to 15 with offset 1000, so place p becomes 1000 + 99 - p.
  // The interval 30 to 39 gives 1060 to 1069. Of 10 to 19 just 15 to 19 is on the target, giving
  // 1080 to 1084. The spans come in rising order, and the extremes run from 1060 to 1084.
  params.map_features = true;
  const OwnedId new_id = parse_id("lcl|new");
  params.new_id = new_id.get();
  std::vector<MappedSpan> spans;
  GatherEntity(
      entity_, &spans,
      [](GatherItemContext* context) {
        if (context->this_type != OBJ_SEQFEAT) return true;
        auto* all = static_cast<std::vector<MappedSpan>*>(context->user_data);
        *all = context->ranges;
        all->push_back(context->extremes);
        EXPECT_EQ(context->mapped_location->choice, SEQLOC_PACKED_INT);
        // The rewritten location belongs to the callback, which has to free it.
        SeqLocFree(context->mapped_location);
        return false;
      },
      &params);
  ASSERT_EQ(spans.size(), 3u);
  EXPECT_EQ(spans[0].left, 1060);
  EXPECT_EQ(spans[1].left, 1080);
  EXPECT_EQ(spans[1].right, 1084);
  EXPECT_EQ(spans[2].left, 1060);
  EXPECT_EQ(spans[2].right, 1084);
  // The callback ended the walk early; the lock on the record must have been given back all the
  // same.
  EXPECT_EQ(ObjMgrFindByData(ObjMgrGet(), set_)->lockcnt, 0);
}

TEST_F(Gathering, ARewrittenLocationIsHandedOverOnce) {
  auto* feature = static_cast<SeqFeat*>(sequences_[1]->annot->data);
  // Gives the feature a citation, so that the walk has further items below it.
  feature->cit = ValNodeAddPointer(nullptr, PUB_GEN, ValNodeAddInt(nullptr, PUB_PHUID, 7));
  const OwnedLocation target(interval("lcl|b", 0, 99));
  GatherParams params{};
  params.target = target.get();
  params.feats_on_location = params.map_features = true;
  const OwnedId new_id = parse_id("lcl|new");
  params.new_id = new_id.get();
  std::string holders;
  GatherEntity(
      entity_, &holders,
      [](GatherItemContext* context) {
        // Were the location offered again with the citation, it would be freed twice. The expected
        // "feat0" means one holder.
        if (!context->mapped_location) return true;
        *static_cast<std::string*>(context->user_data) += name(context->this_type, 0);
        SeqLocFree(context->mapped_location);
        return true;
      },
      &params);
  EXPECT_EQ(holders, "feat0");
}

// An alignment of "b" with itself, in one segment.
SeqAlign* self_alignment() {
  // One segment with two rows needs two starts and one length; the starts are left at 0, so both
  // rows cover 0 to 49 of "b".
  DenseSeg* segment = DenseSegNew();
  segment->dim = 2;
  segment->numseg = 1;
  segment->ids = parse_id("lcl|b").release();
  segment->ids->next = parse_id("lcl|b").release();
  segment->starts = new_array<int32_t>(2);
  segment->lens = new_array<int32_t>(1);
  segment->lens[0] = 50;
  SeqAlign* alignment = SeqAlignNew();
  alignment->type = ALIGN_PARTIAL;
  alignment->segtype = SEGS_DENSEG;
  alignment->segs = segment;
  return alignment;
}

// Both for an alignment in one piece and for the pieces of another.
TEST_F(Gathering, TheHistoryOfOtherSequencesIsNotOnTheTarget) {
  for (Bioseq* sequence : sequences_) {
    SeqAlign* in_pieces = SeqAlignNew();
    in_pieces->type = ALIGN_DISC;
    in_pieces->segtype = SEGS_DISC;
    // The alignment in pieces holds its pieces as a chain of ordinary alignments; here it is a
    // chain of one.
    in_pieces->segs = self_alignment();
    sequence->hist = SeqHistNew();
    sequence->hist->assembly = self_alignment();
    sequence->hist->assembly->next = in_pieces;
  }
  const OwnedLocation target(whole_location(parse_id("lcl|b").get()));
  GatherParams params{};
  params.target = target.get();
  params.ignore[OBJ_SEQDESC] = params.ignore[OBJ_SEQANNOT] = params.ignore[OBJ_BIOSEQSET] = true;
  // The histories of "a" and "c" align "b" too, but just the alignments in the history of "b" are
  // passed. The hidden ones still count, which is why the piece is align2.
  EXPECT_EQ(gather(&params), "other1 seq2 other2 other3 other4 align2 other3");
}

TEST_F(Gathering, PartsInTheSameRecordAreWalkedOnce) {
  SeqEntry* whole = make_assembled("lcl|whole", REPR_SEG, interval("lcl|a", 5, 24), 20).release();
  // The new entry becomes the fourth member, and the set takes it over.
  set_->seq_set->next->next->next = whole;
  ObjMgrConnect(OBJ_BIOSEQ, whole->data.pointer_value, OBJ_BIOSEQSET, set_);
  const OwnedLocation target(whole_location(parse_id("lcl|whole").get()));
  GatherParams params{};
  params.target = target.get();
  params.feats_on_location = true;
  params.segment_levels = 1;
  params.ignore[OBJ_BIOSEQSET] = params.ignore[OBJ_SEQDESC] = true;
  // The gene of "a", 10 to 19, lies within the part 5 to 24. It is passed with its own annotation
  // and must not come again when the parts of "whole" are followed.
  EXPECT_EQ(gather(&params), "annot1 feat1 annot2 annot3 seq4 other1");
}

// "whole" is built of 10 bases of "a", the other strand of 20 bases of "b", and 30 of "inner",
// which is built of "c". The three sequences are in another record.
class GatheringOnParts : public Gathering {
 protected:
  void SetUp() override {
    // Comes first, because the assemblies refer to "a", "b" and "c".
    Gathering::SetUp();
    inner_ = make_assembled("lcl|inner", REPR_SEG, interval("lcl|c", 5, 34), 30);
    SeqLoc* segments = interval("lcl|a", 10, 19);
    // On the whole, "a" takes 0 to 9, "b" 10 to 29 and "inner" 30 to 59, which adds up to the
    // length 60.
    segments->next = interval("lcl|b", 0, 19, STRAND_MINUS);
    segments->next->next = interval("lcl|inner", 0, 29);
    whole_ = make_assembled("lcl|whole", REPR_SEG, segments, 60);
    sequence_of(whole_)->annot = SeqAnnotNew();
    sequence_of(whole_)->annot->type = ANNOT_FTABLE;
    sequence_of(whole_)->annot->data = gene(interval("lcl|whole", 2, 3));
  }

  // Sequence and place on the target of every feature, behind its level.
  std::string features(const SeqLoc* target, int16_t levels, bool skip_touched = false) {
    GatherParams params{};
    params.target = target;
    params.feats_on_location = true;
    params.offset = 100;
    params.segment_levels = levels;
    params.skip_touched_parts = skip_touched;
    std::string text;
    GatherSeqEntry(
        whole_.get(), &text,
        [](GatherItemContext* context) {
          auto* text = static_cast<std::string*>(context->user_data);
          const MappedSpan& at = context->extremes;
          const auto place = std::to_string(at.left) + "-" + std::to_string(at.right);
          // Parts are written in square brackets, with "<" or ">" where the target cuts them off.
          if (context->this_type == OBJ_BIOSEQ_SEG) {
            *text += "[" + std::string(at.left_cut ? "<" : "") + place +
                     std::string(at.right_cut ? ">" : "") + "] ";
          }
          if (context->this_type != OBJ_SEQFEAT) return true;
          const auto* feature = static_cast<const SeqFeat*>(context->this_item);
          *text += std::to_string(context->segment_level) + ":" +
                   seqid_text(SeqLocId(feature->location), SEQID_TEXT_FASTA_SHORT) + ":" + place +
                   (at.strand == STRAND_MINUS ? "- " : " ");
          return true;
        },
        &params);
    return text;
  }

  OwnedEntry inner_, whole_;
};

TEST_F(GatheringOnParts, FeaturesOfOtherRecordsAreFoundThroughTheParts) {
  const OwnedLocation all(whole_location(parse_id("lcl|whole").get()));
  const std::string own = "[100-109] [110-129] [130-159] 0:lcl|whole:102-103 ";
  EXPECT_EQ(features(all.get(), 0), own);
  // The gene on "a", 10 to 19, fills the first part. On "b" place p lands at 10 + 19 - p, so 10 to
  // 19 becomes 10 to 19 on the other strand. With the offset these are 100 to 109 and 110 to 119.
  const std::string parts = "1:lcl|a:100-109 1:lcl|b:110-119- ";
  EXPECT_EQ(features(all.get(), 1), own + parts);
  EXPECT_EQ(features(all.get(), 2), own + parts);
  // The gene of "c", 10 to 19, is 5 to 14 on "inner" and 35 to 44 on the whole. It is reported at
  // level 2 but appears only with a limit of 3.
  EXPECT_EQ(features(all.get(), 3), own + parts + "2:lcl|c:135-144 ");
  // The whole has a gene of its own where "a" is.
  EXPECT_EQ(features(all.get(), 1, true), own + "1:lcl|b:110-119- ");
}

TEST_F(GatheringOnParts, AlignmentsOfAPartLieWhereThePartDoes) {
  DenseDiag* diagonal = DenseDiagNew();
  diagonal->dim = 2;
  diagonal->id = parse_id("lcl|b").release();
  diagonal->id->next = parse_id("lcl|other").release();
  diagonal->starts = new_array<int32_t>(2);
  diagonal->len = 5;
  SeqAlign* alignment = SeqAlignNew();
  alignment->segtype = SEGS_DENDIAG;
  alignment->segs = diagonal;
  // Hangs a second annotation behind the one with the gene, so that the record owns the alignment.
  SeqAnnot* annotation = sequence_of(whole_)->annot->next = SeqAnnotNew();
  annotation->type = ANNOT_ALIGN;
  annotation->data = alignment;

  const OwnedLocation target(whole_location(parse_id("lcl|whole").get()));
  GatherParams params{};
  params.target = target.get();
  params.segment_levels = 1;
  int32_t left = -1;
  GatherSeqEntry(
      whole_.get(), &left,
      [](GatherItemContext* context) {
        if (context->this_type != OBJ_SEQALIGN) return true;
        *static_cast<int32_t*>(context->user_data) = context->align_data->extremes.left;
        return false;
      },
      &params);
  // The diagonal covers 0 to 4 of "b". Turned around in the part from 10 to 29, these become 25 to
  // 29.
  EXPECT_EQ(left, 25);  // on the other strand of "b", which begins at 10
}

TEST_F(GatheringOnParts, ATargetShowsWhatItTouchesInItsOwnDirection) {
  const OwnedLocation some(interval("lcl|whole", 5, 34));
  // The target starts at 5, so 5 to 9 of the whole become 100 to 104 and the part "a" is cut on
  // the left. The gene of the whole at 2 to 3 is outside and missing.
  EXPECT_EQ(features(some.get(), 1),
            "[<100-104] [105-124] [125-129>] 1:lcl|a:100-104 1:lcl|b:105-114- ");
  const OwnedLocation turned(interval("lcl|whole", 5, 24, STRAND_MINUS));
  // Place p becomes 124 - p. The gene of "b" is turned twice and is back on the plus strand, while
  // that of "a" is now on the minus strand. The cut marks change sides with the direction.
  EXPECT_EQ(features(turned.get(), 1), "[115-119>] [<100-114] 1:lcl|b:105-114 1:lcl|a:115-119- ");
  const OwnedLocation nothing(
      ValNodeAddPointer(nullptr, SEQLOC_EMPTY, parse_id("lcl|whole").release()));
  EXPECT_EQ(features(nothing.get(), 1), "");
}

TEST_F(Gathering, AnIntronOverTheTargetHasNoRanges) {
  const OwnedLocation target(interval("lcl|b", 12, 25));
  auto* first = static_cast<SeqFeat*>(sequences_[1]->annot->data);
  // Its pieces end at 9 and begin again at 30, so the target from 12 to 25 falls wholly into the
  // gap.
  first->next = gene(
      several(SEQLOC_PACKED_INT, interval("lcl|b", 0, 9), interval("lcl|b", 30, 39)).release());
  GatherParams params{};
  params.target = target.get();
  params.feats_on_location = true;
  std::vector<size_t> ranges;
  GatherEntity(
      entity_, &ranges,
      [](GatherItemContext* context) {
        auto* counts = static_cast<std::vector<size_t>*>(context->user_data);
        if (context->this_type == OBJ_SEQFEAT) counts->push_back(context->ranges.size());
        return true;
      },
      &params);
  // The second feature is still passed, because it spans the target, but with an empty list. A
  // callback must not take a first range for granted.
  EXPECT_EQ(ranges, (std::vector<size_t>{1, 0}));
}

TEST_F(Gathering, CitationsHaveTheSameNumbersInEveryWalk) {
  std::vector<Pub*> citations;
  for (Bioseq* sequence : sequences_) {
    auto* publication = new_record<Pub>();
    publication->choice = PUB_PHUID;
    // The three publications are equal in content, so they can be told apart by their address
    // alone.
    publication->data.int_value = 1;
    auto* set = new_record<PubSet>();
    set->choice = PUB_GEN;
    set->data.pointer_value = publication;
    static_cast<SeqFeat*>(sequence->annot->data)->cit = set;
    citations.push_back(publication);
  }
  GatherParams params{};
  params.scope = set_->seq_set->next->next;
  // Behind the feature come its citation set and the publication in it. Both are number 3, since
  // those of the hidden sequences are counted too.
  EXPECT_EQ(gather(&params), "seq3 descr4 annot3 feat3 other3 other3");
  EXPECT_EQ(GatherItemIDByData(entity_, OBJ_SEQFEAT_CIT, citations[2]), 3u);
  EXPECT_EQ(GetPointerForIDs(entity_, 3, OBJ_SEQFEAT_CIT), citations[2]);
  const void* set = static_cast<SeqFeat*>(sequences_[1]->annot->data)->cit;
  EXPECT_EQ(GatherItemIDByData(entity_, OBJ_PUB_SET, set), 2u);
}

TEST_F(Gathering, AlignmentsCarryTheirRowsOnTheTarget) {
  SeqAnnot* annotation = SeqAnnotNew();
  annotation->type = ANNOT_ALIGN;
  // The first alignment goes into the annotation's data and the later ones into the next of the
  // one before, so one address serves for both kinds of link.
  void** link = &annotation->data;
  for (int32_t start : {0, 50, 90}) {
    SeqAlign* alignment = SeqAlignNew();
    alignment->segtype = SEGS_DENDIAG;
    DenseDiag* diagonal = DenseDiagNew();
    diagonal->dim = 2;
    diagonal->id = parse_id("lcl|a").release();
    diagonal->id->next = parse_id("lcl|b").release();
    diagonal->starts = new_array<int32_t>(2);
    diagonal->starts[0] = start;
    diagonal->len = 10;
    alignment->segs = diagonal;
    *link = alignment;
    link = reinterpret_cast<void**>(&alignment->next);
  }
  const uint16_t entity = ObjMgrRegister(OBJ_SEQANNOT, annotation);
  const OwnedLocation target(interval("lcl|a", 55, 99));
  GatherParams params{};
  params.target = target.get();
  // Leaves out the row of "a", which is the target itself; what remains is row 1, the one of "b",
  // without a successor.
  params.other_rows_only = true;
  std::vector<std::pair<uint32_t, int32_t>> seen;
  GatherEntity(
      entity, &seen,
      [](GatherItemContext* context) {
        if (context->this_type != OBJ_SEQALIGN) return true;
        EXPECT_EQ(context->align_data->order, 1);
        EXPECT_EQ(context->align_data->next, nullptr);
        static_cast<decltype(seen)*>(context->user_data)
            ->emplace_back(context->item_id, context->align_data->extremes.left);
        return true;
      },
      &params);
  // The first alignment covers 0 to 9 of "a" and misses the target, but keeps number 1. The second
  // is cut to 55 to 59 and begins at 0, the third begins at 90 - 55 = 35.
  EXPECT_EQ(seen, (decltype(seen){{2, 0}, {3, 35}}));

  const void* third = nullptr;
  EXPECT_TRUE(GatherItem(entity, 3, OBJ_SEQALIGN, &third, [](GatherItemContext* context) {
    *static_cast<const void**>(context->user_data) = context->this_item;
    return true;
  }));
  EXPECT_EQ(third, static_cast<SeqAlign*>(annotation->data)->next->next);
  // This annotation was registered on its own and is not part of top_, so it is freed here.
  SeqAnnotFree(annotation);
}

TEST_F(Gathering, DescriptorsApplyFromTheSequenceOutward) {
  Bioseq* sequence = sequences_[2];
  SeqDescr* own = GetNextDescriptorUnindexed(sequence, DESCR_TITLE, nullptr);
  EXPECT_STREQ(record_of<char>(own), "lcl|c");
  // Passing the last result asks for the next one: first the title of the sequence, then that of
  // the set around it, then null.
  SeqDescr* outer = GetNextDescriptorUnindexed(sequence, DESCR_TITLE, own);
  EXPECT_STREQ(record_of<char>(outer), "set");
  EXPECT_EQ(GetNextDescriptorUnindexed(sequence, DESCR_TITLE, outer), nullptr);

  DescriptorIndexContext context;
  EXPECT_EQ(SeqMgrGetNextDescriptor(sequence, nullptr, DESCR_TITLE, &context), own);
  EXPECT_EQ(SeqMgrGetNextDescriptor(sequence, own, DESCR_TITLE, &context), outer);
  // Level 1 is one step out from the sequence, and the entry is the one that holds the descriptor.
  EXPECT_EQ(context.level, 1);
  EXPECT_EQ(context.position, 2);
  EXPECT_EQ(context.entry, top_.get());
  EXPECT_EQ(SeqMgrGetNextDescriptor(sequence, outer, DESCR_TITLE, &context), nullptr);
  // Looking up descriptors must not have indexed the features on the way.
  EXPECT_EQ(SeqMgrFeaturesAreIndexed(entity_), 0);
}

TEST_F(Gathering, MarkedItemsGoWithWhatTheyLeaveEmpty) {
  static_cast<SeqFeat*>(sequences_[0]->annot->data)->index.delete_mark = true;
  sequences_[1]->index.delete_mark = true;
  index_of(set_->descr)->delete_mark = true;
  EXPECT_TRUE(DeleteMarkedObjects(entity_, 0, nullptr));
  // The first annotation lost its one feature and went with it. The second sequence is gone with
  // all it held, and the numbers close up: the former "c" is now seq2.
  EXPECT_EQ(gather(nullptr), "set1 seq1 descr1 seq2 descr2 annot1 feat1");
  EXPECT_EQ(sequences_[0]->annot, nullptr);
  // The entry of "c" now hangs directly behind the first one, so its back link must name that
  // entry's next. sequences_[1] may no longer be used.
  EXPECT_EQ(sequences_[2]->index.previous_link, reinterpret_cast<void**>(&set_->seq_set->next));
}

}  // namespace
}  // namespace quorl
