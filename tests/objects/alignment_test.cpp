/*
 * Reads alignments from ASN.1 text or builds them by hand, then checks what the readers, writers
 * and labels make of them. Parsed values hold what a reader returned and are false when it failed,
 * while messages() gives the errors reported on the way. Several texts are laid out just as the
 * writer does it, so the same string serves as input and as expected output. The test of long
 * lists installs a progress monitor for the whole program and has to take it out again.
 */
#include "objects/alignment.h"

#include "objects/location.h"
#include "objects/spliced_alignment.h"
#include "runtime/errors/progress_monitor.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

using Alignments = RecordTest;
using Align = Parsed<SeqAlign, SeqAlignFree>;

// Wraps the fields of a dense segment in the smallest alignment around it.
std::string dense_align(const std::string& segments) {
  return "Seq-align ::= { type partial , segs denseg { " + segments + " } }";
}

TEST_F(Alignments, DenseSegmentsHoldExactlyTheirCells) {
  const auto read = [&](const char* starts, const char* lens) {
    return Align(
        SeqAlignAsnRead,
        dense_align(std::string("dim 3 , numseg 2 , ids { kx 1 , kx 2 , kx 3 } , starts { ") +
                    starts + " } , lens { " + lens + " }"));
  };
  // Three rows and two segments need 3 * 2 = 6 starts and 2 lens; each read below is off by one
  // number.
  EXPECT_TRUE(read("1 , 2 , 3 , 4 , 5 , 6", "7 , 8"));
  EXPECT_FALSE(read("1 , 2 , 3 , 4 , 5", "7 , 8"));
  EXPECT_FALSE(read("1 , 2 , 3 , 4 , 5 , 6 , 7", "7 , 8"));
  EXPECT_FALSE(read("1 , 2 , 3 , 4 , 5 , 6", "7"));
  // The messages come in the order of the failed reads, and the good read adds none.
  EXPECT_EQ(
      messages(),
      "Too few starts in Dense-seg\nToo many starts in Dense-seg\nToo few lens in Dense-seg\n");
}

TEST_F(Alignments, SegmentCountsOfTheInputAreNotTrusted) {
  // The last pair asks for 6 * 10^13 starts, far more than 32 bits can count, so reading has to
  // fail on the counts.
  for (const char* counts : {"dim 0 , numseg 1", "dim 2 , numseg 0", "dim 2 , numseg -5",
                             "dim 30000 , numseg 2000000000"}) {
    EXPECT_FALSE(Align(SeqAlignAsnRead,
                       dense_align(std::string(counts) +
                                   " , ids { kx 1 , kx 2 } , starts { 1 , 2 } , lens { 3 }")))
        << counts;
  }
}

// 32767 is the largest signed 16-bit number, so a count kept in 16 bits would not survive 40000
// segments.
TEST_F(Alignments, MoreThan32767SegmentsAreKept) {
  std::string starts, lens;
  constexpr int kSegments = 40000;
  for (int i = 0; i < kSegments; ++i) {
    starts += std::string(i ? " ,\n" : "") + "1 , 2";
    lens += std::string(i ? " ,\n" : "") + "3";
  }
  // The text gives no dim, and the two starts per segment fit its default of two rows.
  Align align(SeqAlignAsnRead, dense_align("numseg " + std::to_string(kSegments) +
                                           " , ids { kx 1 , kx 2 } , starts { " + starts +
                                           " } , lens { " + lens + " }"));
  // Fatal, because the next line reads through the pointer.
  ASSERT_TRUE(align);
  EXPECT_EQ(static_cast<DenseSeg*>(align->segs)->numseg, kSegments);
}

// A user object begins with its class name, not with the link.
TEST_F(Alignments, ExtensionsAreChainedByTheirOwnLink) {
  const std::string text =
      "Seq-align ::= { type partial , segs dendiag { { dim 2 , ids { kx 1 , kx 2 } , starts { 0 , "
      "5 } , "
      "len 9 } } , ext { { class \"a\" , type id 1 , data { } } , { class \"b\" , type id 2 , data "
      "{ } } "
      "} }";
  Align align(SeqAlignAsnRead, text);
  // Getting the same text back shows that both extensions are kept, and in their order.
  EXPECT_EQ(text_of(align.get(), SeqAlignAsnWrite), text);
}

TEST_F(Alignments, LabelsNameTheFirstRows) {
  Align align(
      SeqAlignAsnRead,
      dense_align("dim 3 , numseg 1 , ids { local id 1 , local id 2 , local id 3 } , starts { 0 "
                  ", 0 , 0 } , lens { 5 }"));
  // The label is followed by a slash and the returned length.
  const auto label = [&](uint8_t kind, int16_t size = 100) {
    return label_text(
        [&](char* buffer, int16_t room) { return SeqAlignLabel(align.get(), buffer, room, kind); },
        size);
  };
  // Only two of the three rows are named. The prefix of 10, two names of 6 with their commas and
  // the dots make 25.
  EXPECT_EQ(label(2), "SeqAlign: lcl|1,lcl|2,.../25");
  EXPECT_EQ(label(0), "SeqAlign/8");
  // Room for 8 leaves 7 characters beside the closing zero, and the > marks the cut.
  EXPECT_EQ(label(3, 8), "lcl|1,>/7");
}

TEST_F(Alignments, LongListsAskWhetherToGoOn) {
  // The chain lives on the stack and all its links share one segment, so it may be written but not
  // freed.
  std::vector<SeqAlign> chain(25);
  DenseSeg segments{};
  SeqId row{.choice = SEQID_KX, .extended = 0, .data = {}, .next = nullptr};
  // One row and one segment need one start and one length, and this number serves as both.
  int32_t start = 0;
  segments = {.dim = 1,
              .numseg = 1,
              .ids = &row,
              .starts = &start,
              .lens = &start,
              .strands = nullptr,
              .scores = nullptr};
  for (size_t i = 0; i < chain.size(); ++i) {
    chain[i].segtype = SEGS_DENSEG;
    chain[i].segs = &segments;
    chain[i].next = i + 1 < chain.size() ? &chain[i + 1] : nullptr;
  }
  // Static because the monitor is a plain function pointer and its lambda can capture nothing.
  static int calls, stop_at;
  const auto write = [&](int stop) {
    calls = 0;
    stop_at = stop;
    return written_by([&](AsnIo* out) { return GenericSeqAlignSetAsnWrite(chain.data(), out); });
  };
  Qel_SetProgMon(
      [](void*, const char* text) {
        // Only calls with this text are counted, and the one numbered stop_at answers no. Counting
        // starts at 1, so a stop of 0 lets the writing run to its end.
        return std::string(text) != "Write SeqAlign" || ++calls != stop_at;
      },
      nullptr);
  EXPECT_NE(write(0), "(failed)");
  EXPECT_EQ(calls, 2);
  EXPECT_EQ(write(1), "(failed)");
  // The monitor would otherwise stay in place for later tests.
  Qel_SetProgMon(nullptr, nullptr);
}

TEST_F(Alignments, OptionalNumbersMayBeZeroWhenMarkedPresent) {
  Owned<SplicedSeg, SplicedSegFree> spliced(SplicedSegNew());
  EXPECT_EQ(text_of(spliced.get(), SplicedSegAsnWrite),
            "Spliced-seg ::= { product-type transcript , exons { } }");
  // Marks two numbers as present while both are still 0; without the bits, as above, they are left
  // out.
  spliced->present_bits = 1 | 4;
  const char* text =
      "Spliced-seg ::= { product-strand unknown , product-type transcript , exons { } , poly-a 0 }";
  EXPECT_EQ(text_of(spliced.get(), SplicedSegAsnWrite), text);
  Parsed<SplicedSeg, SplicedSegFree> again(SplicedSegAsnRead, text);
  // Reading sets the bits as well, so a zero that was written stays apart from a missing number.
  EXPECT_EQ(again->present_bits, 1u | 4u);
}

}  // namespace
}  // namespace quorl
