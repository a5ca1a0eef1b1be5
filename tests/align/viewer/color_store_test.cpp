/*
 * Checks the store that holds the color and style of alignment cells, and the functions registered
 * to fill it. Cells are kept in stretches for each row, and a row is known either by a sequence
 * identifier or by a number above 0. Asking for a cell makes its row and stretch if they aren't
 * there, so even lookups change the store and the order of calls matters in these tests.
 * Registered functions are run by OVR_ColorExecute, chosen by name and priority.
 */
#include "align/viewer/color_store.h"

#include <gtest/gtest.h>

#include "align/viewer/color_functions.h"
#include "objects/ids/seqid.h"
#include "objmgr/registry.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

using OwnedColors = Owned<OVR_ColorGlobal, OVR_DeleteColorGlobal>;
using OwnedId = Owned<SeqId, SeqIdSetFree>;

std::vector<Span> stretches(OVR_ColorGlobal* colors, int32_t row) {
  std::vector<Span> ranges;
  // Stretches come in the order they were made, not by position, and the tests rely on that.
  for (const auto& color : OVR_GetMediaInfo(colors, nullptr, row)->colors) {
    ranges.push_back(color->range);
  }
  return ranges;
}

TEST(ColorStore, MakesCellsWhereTheyAreAskedFor) {
  const OwnedColors colors(OVR_CreateColorGlobal(false, nullptr));
  const OVR_ColorCell* cell = OVR_GetColor(colors.get(), nullptr, 1, 5000);
  ASSERT_NE(cell, nullptr);
  EXPECT_TRUE(cell->has_color_of({0, 0, 0}));
  EXPECT_TRUE(OVR_GetColor(colors.get(), nullptr, 1, 4990));
  // A new stretch has 1025 cells, 5000-6024. The one from 4990 would reach into it and so stops at
  // 4999.
  EXPECT_EQ(stretches(colors.get(), 1), (std::vector<Span>{{5000, 6024}, {4990, 4999}}));
  // A full stretch from here would end past INT32_MAX, so its end must not be computed by plain
  // addition.
  EXPECT_TRUE(OVR_GetColor(colors.get(), nullptr, 2, INT32_MAX));
  // A stretch that reaches several others ends before the first of them, whatever their order.
  EXPECT_TRUE(OVR_DefaultMediaInfoByLen(colors.get(), nullptr, 1, 4000, 7000));
  EXPECT_EQ(stretches(colors.get(), 1).back(), (Span{4000, 4989}));

  // Setting the same color twice must not add a second entry to the palette.
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(OVR_SetColor(colors.get(), nullptr, 1, 5001, {1, 2, 3, kBoldCell}));
  }
  EXPECT_EQ(OVR_GetColor(colors.get(), nullptr, 1, 5001)->blue, 3);
  EXPECT_EQ(OVR_GetColor(colors.get(), nullptr, 2, 5001)->blue, 0);
  EXPECT_EQ(colors->palette.size(), 2u);  // with "Default"
  EXPECT_TRUE(OVR_Clear2Default(colors.get()));
  EXPECT_EQ(OVR_GetColor(colors.get(), nullptr, 1, 5001)->blue, 0);
  // Going back to the default changes the color but keeps the style; only OVR_ClearColor below
  // takes the bold away.
  EXPECT_EQ(OVR_GetColor(colors.get(), nullptr, 1, 5001)->style, kBoldCell);
  OVR_ClearColor(colors.get());
  EXPECT_EQ(OVR_GetColor(colors.get(), nullptr, 1, 5001)->style, 0);
}

TEST(ColorStore, KnowsRowsBySequenceOrByNumber) {
  const OwnedColors colors(OVR_CreateColorGlobal(false, nullptr));
  std::vector<OwnedId> ids;
  // Two of these have the accession X00001.1 and differ only in their database, and they aren't in
  // sorted order. Each still has to get a row of its own.
  for (const char* text : {"emb|X00002.1|", "tpe|X00001.1|", "lcl|a", "emb|X00001.1|", "lcl|b"}) {
    ids.emplace_back(SeqIdParse(text));
    EXPECT_TRUE(OVR_SetVisible(colors.get(), ids.back().get(), 0, false));
  }
  for (const OwnedId& id : ids) EXPECT_FALSE(OVR_IsVisible(colors.get(), id.get(), 0));
  // Asking for row 7 creates it, visible by default. That makes six rows, of which only five have
  // an identifier.
  EXPECT_TRUE(OVR_IsVisible(colors.get(), nullptr, 7));
  EXPECT_EQ(colors->media_infos.size(), 6u);
  EXPECT_EQ(OVR_IdList(*colors).size(), 5u);
  EXPECT_TRUE(OVR_RemoveMediaInfo(colors.get(), ids[2].get(), 0));
  EXPECT_FALSE(OVR_RemoveMediaInfo(colors.get(), ids[2].get(), 0));
  EXPECT_TRUE(OVR_IsVisible(colors.get(), ids[2].get(), 0));  // a new one
  // Neither name, or both.
  EXPECT_EQ(OVR_GetColor(colors.get(), nullptr, 0, 5), nullptr);
  EXPECT_EQ(OVR_GetColor(colors.get(), ids[0].get(), 1, 5), nullptr);
}

TEST(ColorStore, HasAColorForEachFeature) {
  const OwnedColors colors(OVR_CreateColorGlobal(false, nullptr));
  EXPECT_TRUE(OVR_GetFeatColor(*colors, 3).has_color_of({255, 150, 255}));
  EXPECT_TRUE(OVR_GetFeatColor(*colors, 45).has_color_of({0, 0, 255}));
  EXPECT_TRUE(OVR_GetFeatColor(*colors, 89).has_color_of({0, 128, 0}));
  // Numbers without a color of their own, such as 90 and 200, give black rather than a failure.
  EXPECT_TRUE(OVR_GetFeatColor(*colors, 90).has_color_of({0, 0, 0}));
  EXPECT_TRUE(OVR_GetFeatColor(*colors, 200).has_color_of({0, 0, 0}));
}

// Each letter makes a separate function, so the store can tell them apart by address, and the text
// shows who ran and in what order.
template <char kName>
void note(OVR_ColorGlobal*, void* text, void*) {
  *static_cast<std::string*>(text) += kName;
}

TEST(ColorFunctions, RunByPriorityBehindThoseThatAlwaysRun) {
  const OwnedColors colors(OVR_CreateColorGlobal(true, nullptr));
  OVR_SetColor(colors.get(), nullptr, 1, 0, {1, 2, 3, kBoldCell});
  OVR_AddColorFunc(colors.get(), {.name = "helix", .function = note<'a'>, .priority = 2});
  OVR_AddColorFunc(colors.get(), {.name = "other", .function = note<'b'>, .always = true});
  OVR_AddColorFunc(colors.get(), {.name = "helix", .function = note<'c'>, .priority = 1});
  OVR_AddColorFunc(colors.get(),
                   {.name = "helix", .function = note<'d'>, .priority = 2, .always = true});
  std::string called;
  OVR_ColorExecute(colors.get(), &called, nullptr, "helix");
  // First come b and d, which always run, in the order they were added. Then those named helix
  // follow by priority: c with 1, then a and d with 2. So d runs twice.
  EXPECT_EQ(called, "bdcad");
  // The functions here never touch a cell, so the bold style was cleared by the run itself.
  EXPECT_EQ(OVR_GetColor(colors.get(), nullptr, 1, 0)->style, 0);
  EXPECT_TRUE(OVR_DeleteColorFunc(colors.get(), note<'a'>));
  EXPECT_FALSE(OVR_DeleteColorFunc(colors.get(), note<'a'>));
}

TEST(ColorFunctions, KeepTheColorsOfARecord) {
  const OwnedEntry entry = make_sequence("lcl|colored", "ACGT");
  // The colors stay with the record and are found again through it, so the test holds a plain
  // pointer and doesn't delete them.
  OVR_ColorGlobal* colors = OVR_GetColorGlobalEx(sequence_of(entry));
  ASSERT_NE(colors, nullptr);
  EXPECT_EQ(OVR_GetColorGlobal(sequence_of(entry)), colors);
  int stranger = 0;
  EXPECT_EQ(OVR_GetColorGlobalEx(&stranger), nullptr);
  const OwnedId id(SeqIdParse("lcl|colored"));
  EXPECT_TRUE(OVR_DefaultMediaInfo(colors, id.get()));
  // The stretch covers the whole sequence: four letters, 0-3.
  EXPECT_EQ(OVR_GetMediaInfo(colors, id.get(), 0)->colors[0]->range, (Span{0, 3}));
}

}  // namespace
}  // namespace quorl
