/*
 * Checks how publications are collected from a record, merged, and put in order. Descriptors and
 * features are stored one by one with running item numbers, then `UniquePubs` joins equal works
 * and `OrganizePubList` sorts and numbers them, so the calls must keep this order. Records are
 * written as text, and the list is turned into a compact string after each step, so that one
 * comparison shows entries, order and features together.
 */
#include "record_utils/publication_list.h"

#include <gtest/gtest.h>

#include <string>

#include "objects/features/feature.h"
#include "objects/registry_hooks.h"
#include "objects/visitors.h"
#include "tests/record_utils/small_records.h"

namespace quorl {
namespace {

// Journal and initials are fixed, so two articles differ only in author, year and title.
std::string article(const char* author, int year, const char* title) {
  return std::string("article { title { name \"") + title +
         "\" }, authors { names std { { name name { last \"" + author +
         "\", initials \"A.\" } } } }, from journal { title { jta \"J Biol\" }, imp { date std { "
         "year " +
         std::to_string(year) + " } } } }";
}

// An entry reads as number:item/start x features. The number stays 0 until the list is organized.
std::string listed(const PubList& list) {
  std::string text;
  for (const PubStruct& publication : list) {
    text += std::to_string(publication.number) + ":" + std::to_string(publication.item_id) + "/" +
            std::to_string(publication.start) + "x" + std::to_string(publication.features.size()) +
            " ";
  }
  return text;
}

TEST(PublicationLists, NumberEachWorkOnce) {
  const std::string old_work = article("Old", 1990, "Early work");
  const std::string new_work = article("New", 2010, "Late work");
  const std::string site = ", location int { from 0, to 9, id local str \"dna\" }";
  const std::string cites = "{ data comment NULL" + site + ", cit pub { ";
  const TextRecord record(sequence_text(
      "dna", "dna", 100,
      "pub { pub { " + new_work + " } }, pub { pub { sub { authors { names std { { name name { " +
          "last \"New\" } } } } } } }, pub { pub { lmid 5, " + old_work + " } }",
      ", annot { { data ftable { { data pub { pub { " + old_work + " } }" + site + " }, " + cites +
          "lmid 5 } }, " + cites + new_work + " } } } } }"));
  PubList list;
  uint32_t item = 0;
  for (const SeqDescr& descriptor : each(record_of<Bioseq>(record.entry())->descr)) {
    StorePub(&list, record_of<Pubdesc>(&descriptor), nullptr, PUBSTART_WHOLE,
             {1, ++item, OBJ_SEQDESC});
  }
  std::vector<SeqFeat*> features;
  each_feature_in(record.entry(), [&](SeqFeat& feature) { features.push_back(&feature); });
  // A feature is passed in place of a descriptor's publication, and the item count runs on from
  // the three descriptors, which gives items 4 to 6.
  StorePub(&list, nullptr, features[0], PUBSTART_FEATURES, {1, ++item, OBJ_SEQFEAT});
  StorePub(&list, nullptr, features[1], PUBSTART_SITES, {1, ++item, OBJ_SEQFEAT});
  StorePub(&list, nullptr, features[2], PUBSTART_SITES, {1, ++item, OBJ_SEQFEAT});
  EXPECT_EQ(listed(list), "0:1/1x0 0:2/1x0 0:3/1x0 0:4/2x1 0:5/3x1 0:6/3x1 ");

  // Item 3 has both a number and a title, so it takes in item 4 by title and item 5 by number and
  // ends with two features. Item 6 joins item 1 by title.
  UniquePubs(&list);  // by number or by title, even of one that is known by both
  EXPECT_EQ(listed(list), "0:1/1x1 0:2/1x0 0:3/1x2 ");
  OrganizePubList(&list);  // published works by date, then the submission
  EXPECT_EQ(listed(list), "1:3/1x2 2:1/1x1 3:2/1x0 ");
  const auto matching = [&](const SeqFeat* feature) {
    std::string numbers;
    for (const PubStruct& publication : list) {
      if (PubLabelMatch(record_of<Pub>(feature->cit), publication.pub.get())) {
        numbers += std::to_string(publication.number) + " ";
      }
    }
    return numbers;
  };
  // The citation holds nothing but the number 5, yet it finds the work of 1990, now first in the
  // list.
  EXPECT_EQ(matching(features[1]), "1 ");
  EXPECT_EQ(matching(features[2]), "2 ");
}

TEST(PublicationLists, TellUnpublishedWorksApartByTheirTitles) {
  const auto work = [](const std::string& title) {
    return "pub { pub { gen { cit \"Unpublished\", authors { names str { \"Fox A.\" } }, title \"" +
           title + "\" } } }";
  };
  const auto in_press = [](const char* title) {
    return "pub { pub { " + article("Old", 1990, title) + " } }";
  };
  const TextRecord record(sequence_text("dna", "dna", 100,
                                        work("On cats") + ", " + work("Our cows") + ", " +
                                            work("On Cats") + ", " + in_press("On cats") + ", " +
                                            in_press("Our cows")));
  PubList list;
  for (const SeqDescr& descriptor : each(record_of<Bioseq>(record.entry())->descr)) {
    StorePub(&list, record_of<Pubdesc>(&descriptor), nullptr, PUBSTART_WHOLE, {});
  }
  UniquePubs(&list);
  // Five descriptors leave four entries: "On cats" and "On Cats" differ only in case and count as
  // one unpublished work, while the articles stay apart from it and from each other.
  ASSERT_EQ(list.size(), 4u);
  EXPECT_TRUE(PubLabelMatch(list[1].pub.get(), list[1].pub.get()));
  EXPECT_FALSE(PubLabelMatch(list[1].pub.get(), list[0].pub.get()));
}

}  // namespace
}  // namespace quorl
