/*
 * Checks how sequences are stored, translated and described before a search. Bases start as
 * ambiguity codes, are packed four to a byte and are translated into six frames with a zero byte
 * between them. The slower translation of unpacked bases serves as the reference for the packed,
 * vectorised and threaded paths. Other tests cover the context tables that locate queries in one
 * joined buffer, and who owns blocks, genetic codes and sequence sources. Many functions hand out
 * buffers that the caller has to free.
 */
#include <gtest/gtest.h>

#include "tests/random_sequences.h"
#include "tests/search_core/each_form.h"
#include "tests/search_core/memory_search.h"

namespace quorl {
namespace {

using testing::encode;

// Gives one code per letter, in the alphabet that can also express ambiguous bases.
std::vector<uint8_t> sets_of(std::string_view letters) {
  return encode(letters, IUPACNA_TO_ZORV4NA);
}

// Uses each residue code as an index into the 28 letters, so codes must lie in 0 to 27. Code 0,
// which also fences sequences, shows as '-', 21 as X and 25 as '*'.
std::string text_of(const uint8_t* residues, int32_t count) {
  std::string text;
  for (int32_t i = 0; i < count; ++i) text += "-ABCDEFGHIKLMNPQRSTVWXYZU*OJ"[residues[i]];
  return text;
}

TEST(ProgramKinds, HaveNamesInBothDirections) {
  const std::pair<const char*, QuorlProgramNumber> kinds[] = {
      {"quorlp", 3},      {"QUORLN", 12},      {"quorlx", 22},     {"tquorln", 41},
      {"tquorlx", 60},    {"psiquorl", 67},    {"qdomain", 131},   {"rpstquorln", 150},
      {"phiquorlp", 259}, {"psitquorln", 105}, {"phiquorln", 268}, {"quorl", 0},
  };
  // Names are read in either case, which is why both sides are put in upper case before they are
  // compared. An unknown name is no error: it gives status 0 and number 0, which is written back
  // as "unknown".
  for (const auto& [name, number] : kinds) {
    QuorlProgramNumber program;
    EXPECT_EQ(0, QuorlProgram2Number(name, &program));
    EXPECT_EQ(number, program) << name;
    EXPECT_EQ(number != 0, Quorl_ProgramIsValid(program));
    char* back = nullptr;
    QuorlNumber2Program(program, &back);
    char* upper = QUORL_StrToUpper(back);
    char* wanted = QUORL_StrToUpper(number != 0 ? name : "unknown");
    EXPECT_STREQ(wanted, upper);
    for (char* text : {back, upper, wanted}) std::free(text);
  }
  EXPECT_FALSE(Quorl_ProgramIsValid(7));
}

TEST(QueryInformation, HasAContextForEveryStrandAndFrame) {
  QuorlQueryInfo* info = QuorlQueryInfoNew(kQuorlx, 2);
  // Two queries with six frames each make contexts 0 to 11.
  ASSERT_EQ(11, info->last_context);
  const int8_t frames[] = {1, 2, 3, -1, -2, -3};
  for (int i = 0; i < 12; ++i) {
    EXPECT_EQ(frames[i % 6], info->contexts[i].frame);
    EXPECT_EQ(i / 6, info->contexts[i].query_index);
  }
  // A query searched on its minus strand alone tells its length from there.
  for (int i = 3; i < 6; ++i) {
    // The 100 bases give 33, 33 and 32 residues in these frames. The length in bases has to be
    // recovered from them, though contexts 0 to 2 hold none.
    info->contexts[i].query_length = QUORL_GetTranslatedProteinLength(100, i);
  }
  EXPECT_EQ(100, QuorlQueryInfoGetQueryLength(info, kQuorlx, 0));
  QuorlQueryInfoFree(info);
  EXPECT_EQ(nullptr, QuorlQueryInfoNew(kQuorlp, 0));
}

TEST(QueryInformation, FindsContextsByOffsetAndGoesThroughOffsetArrays) {
  QuorlQueryInfo* info = QuorlQueryInfoNew(kQuorlp, 3);
  // Each start leaves one byte for the fence after the sequence before it, so lengths are the
  // difference less one: 10 - 0 - 1 = 9 and 25 - 10 - 1 = 14. The repeated 10 marks an empty
  // context.
  const int32_t offsets[] = {0, 10, 10, 25};
  OffsetArrayToContextOffsets(info, offsets, kQuorlp);
  EXPECT_EQ(9, info->contexts[0].query_length);
  EXPECT_EQ(0, info->contexts[1].query_length);
  EXPECT_EQ(14, info->contexts[2].query_length);
  // The last context starts at 10 and has 14 residues; with a fence at each end of the buffer that
  // makes 26.
  EXPECT_EQ(26, QueryInfo_GetSeqBufLen(info));
  // Offset 9 is the fence behind context 0 and still counts as part of it. Offset 10 is shared by
  // the empty context 1 and by context 2, and the later one is found.
  EXPECT_EQ(0, BSearchContextInfo(9, info));
  EXPECT_EQ(2, BSearchContextInfo(10, info));
  int32_t* back = ContextOffsetsToOffsetArray(info);
  EXPECT_TRUE(std::equal(offsets, offsets + 4, back));
  std::free(back);
  QuorlQueryInfoFree(info);
}

TEST(QueryInformation, OneQueryOfSeveralStartsAtZero) {
  testing::QuerySet set({"MKV", "ACDEF"}, kQuorlp);
  QuorlQueryInfo* one_info = nullptr;
  QuorlSequenceBlk* one = nullptr;
  ASSERT_EQ(0, Quorl_GetOneQueryStructs(&one_info, &one, set.info, set.block, 1));
  // Within the joined buffer this query starts at 4, behind the three residues of "MKV" and a
  // fence.
  EXPECT_EQ(0, one_info->contexts[0].query_offset);
  EXPECT_EQ("ACDEF", text_of(one->sequence, one->length));
  // The set has queries 0 and 1 only. The structures of the first call are freed below, so a
  // failing call must not leave dangling pointers in these variables.
  EXPECT_EQ(-1, Quorl_GetOneQueryStructs(&one_info, &one, set.info, set.block, 2));
  QuorlQueryInfoFree(one_info);
  QuorlSequenceBlkFree(one);
}

TEST(SequenceRanges, AreFoundByPosition) {
  const SSeqRange ranges[] = {{10, 20}, {30, 40}};
  // A position inside a range gives that range, one in a gap the next range, as 25 gives 1, and
  // one beyond the end the last. No ranges at all give -1.
  const std::pair<int32_t, int32_t> cases[] = {{5, 0}, {10, 0}, {15, 0}, {25, 1}, {50, 1}};
  for (const auto& [position, index] : cases) {
    EXPECT_EQ(index, SSeqRangeArrayLessThanOrEqual(ranges, 2, position)) << position;
  }
  EXPECT_EQ(-1, SSeqRangeArrayLessThanOrEqual(nullptr, 0, 5));
}

TEST(SequenceBlocks, CopiesOwnNothing) {
  auto* packed = core_array<uint8_t>(4);
  QuorlSequenceBlk* block = nullptr;
  QuorlSeqBlkNew(&block);
  QuorlSeqBlkSetCompressedSequence(block, packed);
  SSeqRange ranges[] = {{1, 2}};
  QuorlSeqBlkSetSeqRanges(block, ranges, 1, true);
  block->packed_windows_buffer = core_array<uint8_t>(8);
  QuorlSequenceBlk* copy = nullptr;
  QuorlSequenceBlkCopy(&copy, block);
  // The copy points to the same bytes, so freeing it may release nothing that the block still
  // owns.
  EXPECT_EQ(packed, copy->sequence);
  QuorlSequenceBlkFree(copy);  // the sanitizer sees a second release
  QuorlSequenceBlkFree(block);
}

TEST(Translation, AmbiguousCodonsTranslateWhenAllAgree) {
  const auto code = testing::standard_genetic_code();
  const std::pair<const char*, const char*> cases[] = {
      {"ACN", "T"}, {"ANA", "X"}, {"YTA", "L"}, {"TAR", "*"}, {"ATGAAR", "MK"}, {"AC", ""},
  };
  // A codon with ambiguous bases is translated if its readings agree: YTA is CTA or TTA, both L,
  // and TAR is TAA or TAG, both stops. The readings of ANA differ, so it becomes X. Two bases make
  // no codon and give an empty result.
  for (const auto& [codons, residues] : cases) {
    const auto sets = sets_of(codons);
    uint8_t out[8];
    const int32_t count = QUORL_GetTranslation(
        sets.data(), nullptr, static_cast<int32_t>(sets.size()), 1, out, code.data());
    // Residues start at out + 1 because a zero is written before the first and after the last.
    EXPECT_EQ(residues, text_of(out + 1, count)) << codons;
    EXPECT_EQ(0, out[0]);
    EXPECT_EQ(0, out[count + 1]);
  }
}

// The packed translation takes other paths than the one that knows ambiguity codes.
TEST(Translation, AllFramesAreTheSameFromPackedAndUnpackedBases) {
  const auto code = testing::standard_genetic_code();
  std::string bases;
  uint32_t random = 1;
  // One base is added per round, so lengths 0 to 699 meet each remainder of codons and of packed
  // bytes. The fixed seed gives the same bases in each run.
  for (int length = 0; length < 700; ++length, bases += "ACGT"[random >> 24 & 3]) {
    random = random * 1664525 + 1013904223;
    const auto sets = sets_of(bases);
    uint8_t* packed = nullptr;
    QUORL_PackDNA(sets.data(), length, kEncodingZorv4na, &packed);
    uint8_t *plain_frames, *packed_frames, *plain_mixed, *packed_mixed;
    int32_t *plain_offsets, *packed_offsets;
    QUORL_GetAllTranslations(sets.data(), kEncodingZorv4na, length, code.data(), &plain_frames,
                             &plain_offsets, &plain_mixed);
    QUORL_GetAllTranslations(packed, kEncodingPacked, length, code.data(), &packed_frames,
                             &packed_offsets, &packed_mixed);
    ASSERT_TRUE(std::equal(plain_offsets, plain_offsets + 7, packed_offsets)) << length;
    // plain_offsets holds six frame starts and the end, so the comparison takes in the fences up
    // to the last one.
    ASSERT_TRUE(std::equal(plain_frames, plain_frames + plain_offsets[6] + 1, packed_frames))
        << length;
    ASSERT_TRUE(std::equal(plain_mixed, plain_mixed + 2 * length + 3, packed_mixed));
    // The translator is created inside the check, so each instruction level fills a fresh buffer.
    // A failing assertion leaves just the lambda, and the remaining levels still run.
    testing::with_each_form([&] {
      FrameTranslator translator;
      translator.translate(packed, length, code.data());
      ASSERT_TRUE(
          std::equal(plain_frames, plain_frames + plain_offsets[6] + 1, translator.buffer()));
    });
    for (void* block :
         std::initializer_list<void*>{packed, plain_frames, packed_frames, plain_mixed,
                                      packed_mixed, plain_offsets, packed_offsets}) {
      std::free(block);
    }
  }
}

TEST(Translation, ThreadsShareALongSubject) {
  const auto code = testing::standard_genetic_code();
  testing::RandomSequences random;
  std::string bases = random.dna(400000);
  // Lengths 400000, 400001 and 400002 cover the three remainders of a codon, which shift the minus
  // frames against the plus frames.
  for (int i = 0; i < 3; ++i, bases += 'G') {
    const int32_t length = static_cast<int32_t>(bases.size());
    const auto sets = sets_of(bases);
    uint8_t *packed, *frames;
    int32_t* offsets;
    QUORL_PackDNA(sets.data(), length, kEncodingZorv4na, &packed);
    QUORL_GetAllTranslations(sets.data(), kEncodingZorv4na, length, code.data(), &frames, &offsets,
                             nullptr);
    FrameTranslator translator;
    // The last argument asks for four threads. The joined result must equal the reference byte for
    // byte, including the places where the shares of two threads meet.
    translator.translate(packed, length, code.data(), 4);
    EXPECT_TRUE(std::equal(frames, frames + offsets[6] + 1, translator.buffer())) << length;
    for (void* block : std::initializer_list<void*>{packed, frames, offsets}) std::free(block);
  }
}

TEST(Translation, PacksFourBasesAByteWithTheRestCounted) {
  for (const int32_t encoding : {kEncodingQuorlna, kEncodingZorv4na}) {
    const auto bases =
        encode("ACGTAC", encoding == kEncodingQuorlna ? IUPACNA_TO_QUORLNA : IUPACNA_TO_ZORV4NA);
    uint8_t* packed = nullptr;
    QUORL_PackDNA(bases.data(), 6, encoding, &packed);
    // A, C, G and T are 0 to 3, with the first base in the highest bits: 00 01 10 11 is 0x1B.
    EXPECT_EQ(0x1B, packed[0]);
    // The last byte holds the remaining A and C on top and their number, 2, in its lowest two
    // bits: 00 01 00 10 is 0x12.
    EXPECT_EQ(0x12, packed[1]);
    std::free(packed);
  }
}

TEST(Translation, ReverseComplementKeepsSymmetricCodesAndFences) {
  auto sets = sets_of("ACSWN");
  sets.push_back(kFenceCode);
  uint8_t* reverse = nullptr;
  GetReverseNuclSequence(sets.data(), 6, &reverse);
  const auto expected = sets_of("NWSGT");
  // The fence was last and so comes first, at index 1 behind the leading zero. S, W and N are
  // their own complements, which turns ACSWN into NWSGT.
  EXPECT_EQ(kFenceCode, reverse[1]);
  EXPECT_TRUE(std::equal(expected.begin(), expected.end(), reverse + 2));
  EXPECT_EQ(0, reverse[0] + reverse[7]);
  std::free(reverse);
}

TEST(Translation, PackedWindowsBeginBeforeTheQuery) {
  testing::QuerySet set({"ACGTT"}, kQuorln);
  set.block->length = 5;
  QuorlCompressQuorlnaSequence(set.block);
  const uint8_t* windows = set.block->packed_windows;
  // A window packs the four bases from its index on, and places outside the query count as 0.
  // Index -3 reaches just the first A, index 0 is ACGT or 0x1B, and index 4 holds the last T
  // alone, 11 00 00 00 or 0xC0. Valid indices therefore run from -3 to 4.
  const uint8_t expected[] = {0x00, 0x01, 0x06, 0x1B, 0x6F, 0xBC, 0xF0, 0xC0};
  for (int i = 0; i < 8; ++i) EXPECT_EQ(expected[i], windows[i - 3]) << i;
}

TEST(Translation, MixedFramesInterleaveTheFramesOfAStrand) {
  testing::QuerySet set({"ATGAAACCC"}, kQuorlx);  // MKP, *N, ET
  QUORL_CreateMixedFrameDNATranslation(set.block, set.info);
  // The codon that starts at base i stands at i + 3, behind three fence codes. Steps of three thus
  // stay within one frame: M, K, P from index 3 and *, N from index 4.
  EXPECT_EQ("---M*EKNTP", text_of(set.block->mixed_frame_sequence, 10));
}

TEST(GeneticCodes, KeepTheFirstTableOfANumber) {
  auto* codes = DynamicSGenCodeNodeArrayNew();
  const auto first = testing::standard_genetic_code();
  auto second = first;
  // Changes one entry so that the lookup below can tell which of the two tables was kept.
  second[0] = 21;
  // The numbers are added out of order, and number 2 must still be found. Its second table is then
  // dropped without raising the count.
  for (const uint32_t id : {11u, 2u, 5u}) DynamicSGenCodeNodeArray_Append(codes, id, first.data());
  DynamicSGenCodeNodeArray_Append(codes, 2, second.data());
  EXPECT_EQ(3u, codes->count);
  EXPECT_EQ(first[0], DynamicSGenCodeNodeArray_Find(codes, 2)[0]);
  EXPECT_EQ(nullptr, DynamicSGenCodeNodeArray_Find(codes, 3));
  EXPECT_EQ(kStatusInvalidArgument, DynamicSGenCodeNodeArray_Append(codes, 4, nullptr));
  DynamicSGenCodeNodeArrayFree(codes);
}

TEST(SequenceSources, KeepTheErrorOfAFailedConstructor) {
  // This constructor just records an error and still returns the source, so the caller has to ask
  // for the error instead of testing for null.
  const QuorlSeqSrcConstructorInfo info = {[](QuorlSeqSrc* source, void*) {
                                             _QuorlSeqSrcImpl_SetInitErrorStr(
                                                 source, core_text("no such database"));
                                             return source;
                                           },
                                           nullptr};
  QuorlSeqSrc* source = QuorlSeqSrcNew(&info);
  QuorlSeqSrc* copy = QuorlSeqSrcCopy(source);
  char* error = QuorlSeqSrcGetInitError(copy);
  EXPECT_STREQ("no such database", error);
  // The text is freed here while the copy and the source still live, so it has to be a string of
  // its own.
  std::free(error);
  QuorlSeqSrcFree(copy);
  QuorlSeqSrcFree(source);
  EXPECT_EQ(nullptr, QuorlSeqSrcNew(nullptr));
}

}  // namespace
}  // namespace quorl
