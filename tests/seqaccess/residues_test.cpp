/*
 * Checks how residues are packed, read back and translated, with expected bytes worked out by hand
 * and, for longer sequences, with random letters. Stores go through conversion and compression,
 * which take over the store handed to them when they succeed. Ports and streams then read
 * sequences or locations as residues, and two independent routes are often compared, such as a
 * port against a stream or an unpacked buffer against the letters it came from. A port keeps its
 * position between calls, so a test that reads it twice must seek in between. The translation
 * tests go from single codons to whole coding sequences.
 */
#include <gtest/gtest.h>

#include <random>

#include "runtime/math/random.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/packed_port.h"
#include "seqaccess/residues/seq_port.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqaccess/residues/trans_table.h"
#include "seqaccess/residues/translate.h"
#include "seqaccess/residues/two_bit_form.h"
#include "tests/seqaccess/random_records.h"

namespace quorl {
namespace {

using OwnedStore = Owned<ByteStore, Qel_BSFree>;

// Reads on from where the port stands and leaves it at its end. The markers become characters: '~'
// for a virtual part, '/' for the end of a segment, so that they show up in the expected text.
std::string read_all(SeqPort* port) {
  std::string text;
  for (uint8_t residue; (residue = SeqPortGetResidue(port)) != SEQPORT_EOF;) {
    text += residue == SEQPORT_VIRT ? '~' : residue == SEQPORT_EOS ? '/' : char(residue);
  }
  return text;
}

TEST(ResidueData, PacksToTheSmallestExactForm) {
  uint8_t code = 0;
  OwnedStore exact(BSPack(store_of("ACGTA"), SEQCODE_IUPACNA, 5, &code));
  // Two bits for each base make ACGT 00 01 10 11, which is 0x1B; the fifth base, A, fills a second
  // byte with zeros. Nothing in these bytes tells 5 residues from 8, so the length must be kept
  // beside them.
  EXPECT_EQ(code, SEQCODE_ZORV2NA);
  EXPECT_EQ(exact->content, (std::vector<uint8_t>{0x1B, 0x00}));
  OwnedStore ambiguous(BSPack(store_of("ACNGT"), SEQCODE_IUPACNA, 5, &code));
  EXPECT_EQ(code, SEQCODE_ZORV4NA);
  // One N forces four bits for all residues: A is 1, C 2, G 4, T 8 and N 15. The odd fifth residue
  // leaves the low half of the last byte zero.
  EXPECT_EQ(ambiguous->content, (std::vector<uint8_t>{0x12, 0xF4, 0x80}));
}

TEST(ResidueData, ThatHasNoPlaceInAnAlphabetStaysWithItsOwner) {
  OwnedStore data(store_of("AC!T"));
  // A failed conversion returns null and does not take over its input, so the pointer is lent with
  // get() here. A successful one consumes the store, which is why other calls pass it without an
  // owner.
  EXPECT_EQ(BSConvertSeq(data.get(), SEQCODE_ZORV4NA, SEQCODE_IUPACNA, 4), nullptr);
  EXPECT_EQ(Qel_BSLen(data.get()), 4);
}

TEST(ResidueData, TakesNoRoomForWhatIsOnlyStated) {
  // The stated length is INT32_MAX but four letters are there; room reserved by the stated length
  // would be gigabytes.
  OwnedStore data(BSConvertSeq(store_of("ACGT"), SEQCODE_ZORV4NA, SEQCODE_IUPACNA, INT32_MAX));
  EXPECT_LT(data->content.capacity(), 100u);
}

TEST(TwoBitForm, CountsTheResiduesInItsLastByteAndListsTheAmbiguousOnes) {
  uint32_t* list = nullptr;
  OwnedStore five(BSCompressDNANew(
      BSConvertSeq(store_of("ACGTA"), SEQCODE_ZORV4NA, SEQCODE_IUPACNA, 5), 5, &list));
  // The low two bits of the last byte hold the number of residues in it: A is 00 in the top bits
  // and the count is 1, giving 0x01.
  EXPECT_EQ(five->content, (std::vector<uint8_t>{0x1B, 0x01}));
  EXPECT_EQ(list, nullptr);
  OwnedStore eight(BSCompressDNANew(
      BSConvertSeq(store_of("ACGTACGT"), SEQCODE_ZORV4NA, SEQCODE_IUPACNA, 8), 8, &list));
  // Eight residues fill two bytes, so a third one follows just to hold the count 0.
  EXPECT_EQ(eight->content, (std::vector<uint8_t>{0x1B, 0x1B, 0x00}));

  // A run of 20 is longer than one list entry can state, so it has to be split.
  const std::string many = std::string(20, 'N') + "ACR";
  ByteStore* four_bit = BSConvertSeq(store_of(many), SEQCODE_ZORV4NA, SEQCODE_IUPACNA, 23);
  // Copied now because the compression takes over four_bit, which must not be touched afterwards.
  const std::vector<uint8_t> original = four_bit->content;
  OwnedStore compressed(BSCompressDNANew(four_bit, 23, &list));
  ASSERT_NE(list, nullptr);
  const Owned<uint32_t> owned(list);
  // The first word counts the entries. In each entry the top four bits are the residue, the next
  // four the run length less one, and the rest the position. So 20 Ns become 16 at 0 (0xFF000000)
  // and 4 at 16 (0xF3000010), and R, which is 5, stands once at 22 (0x16).
  EXPECT_EQ(list[0], 3u);
  EXPECT_EQ(list[1], 0xFF000000u);
  EXPECT_EQ(list[2], 0xF3000010u);
  EXPECT_EQ(list[3], 0x50000016u);

  // Expanded and with the list written back, the residues are the same.
  std::vector<uint8_t> rebuilt(12);
  // Six bytes expand to 24 four-bit residues in 12 bytes, although there are just 23.
  MapNa2ByteToNa4String(compressed->content.data(), rebuilt.data(), 6);
  // The last half byte was expanded from the count bits, not from a residue; it is cleared to
  // match the padding of the original.
  rebuilt.back() &= 0xF0;
  EXPECT_TRUE(RebuildDNA_4na(rebuilt.data(), rebuilt.size(), list));
  EXPECT_EQ(rebuilt, original);
}

TEST(TwoBitForm, ListsGapsFromTheFirstResidueOn) {
  const std::vector<uint8_t> residues = {0, 0, 1, 0};
  std::vector<uint8_t> compressed;
  std::vector<uint32_t> list;
  ASSERT_TRUE(compress_nucleotides(residues, false, &compressed, &list));
  // A gap is residue 0, so its entries have zero top bits: two gaps at 0 give 0x01000000 and one
  // gap at 3 gives 0x00000003. The base 1 at position 2 separates the runs.
  EXPECT_EQ(list, (std::vector<uint32_t>{2, 0x01000000, 0x00000003}));
}

TEST(TwoBitForm, GetsItsAmbiguitiesBackAsLetters) {
  const std::string original = "ACNNGTRYA";
  uint32_t* list = nullptr;
  OwnedStore compressed(BSCompressDNA(
      BSConvertSeq(store_of(original), SEQCODE_ZORV4NA, SEQCODE_IUPACNA, 9), 9, &list));
  const Owned<uint32_t> owned(list);
  OwnedStore letters(BSConvertSeq(compressed.release(), SEQCODE_IUPACNA, SEQCODE_ZORV2NA, 9));
  // The letters are changed in place and the same store comes back, so it keeps its one owner.
  ASSERT_EQ(BSRebuildDNA(letters.get(), 9, list), letters.get());
  EXPECT_EQ(std::string(letters->content.begin(), letters->content.end()), original);
  // A list that goes on behind the data.
  letters->content.resize(3);
  // The run of two Ns at 2 crosses the new end, and R and Y at 6 and 7 lie wholly behind it. The
  // store must stay three letters long.
  BSRebuildDNA(letters.get(), 9, list);
  EXPECT_EQ(letters->content, (std::vector<uint8_t>{'A', 'C', 'N'}));
}

TEST(PackedPorts, UnpackToWhatThePortReads) {
  std::mt19937 random(11);
  std::string letters(5000, ' ');
  // About one letter in fifty is N or R, so that the list of ambiguities is in use as well as the
  // two-bit data.
  for (char& c : letters) c = "ACGTNR"[random() % 50 == 0 ? 4 + random() % 2 : random() % 4];
  const OwnedEntry entry = make_sequence("lcl|port", letters);
  // Lengths around whole bytes, and more than one block.
  for (const int32_t length : {1, 2, 3, 4, 5, 4999}) {
    const auto parts = several(SEQLOC_MIX, interval("lcl|port", 0, length - 1, STRAND_MINUS),
                               null_location(), interval("lcl|port", 7, 10));
    const OwnedSeqPort port(SeqPortNewByLoc(parts.get(), SEQCODE_ZORV4NA));
    SPCompress packed = SPCompressDNA(port.get());
    ASSERT_NE(packed.buffer, nullptr);
    // The null location adds no residues. The size is the number of full bytes plus the last one
    // with its count: for length 4, 8 / 4 + 1 = 3 bytes, and for length 5, 9 / 4 + 1 = 3 as well.
    EXPECT_EQ(Qel_BSLen(packed.buffer.get()), (length + 4) / 4 + 1);
    ASSERT_TRUE(SPRebuildDNA(&packed));
    EXPECT_EQ(packed.residues, length + 4);
    EXPECT_FALSE(SPRebuildDNA(&packed));  // it is unpacked already
    OwnedStore read(
        BSConvertSeq(packed.buffer.release(), SEQCODE_IUPACNA, packed.type, packed.residues));
    // The first interval is on the minus strand, so its reverse complement comes first, followed
    // by the four letters from 7 to 10.
    EXPECT_EQ(std::string(read->content.begin(), read->content.end()),
              reverse_complement(letters.substr(0, length)) + letters.substr(7, 4));
  }
  // A port that reads letters instead of four-bit residues cannot be packed and gives no buffer.
  const OwnedSeqPort other(SeqPortNew(sequence_of(entry), 0, -1, 0, SEQCODE_IUPACNA));
  EXPECT_EQ(SPCompressDNA(other.get()).buffer, nullptr);
}

TEST(Ports, ReadAnyRangeAndStrandOfAnyAlphabet) {
  std::mt19937 random(7);
  std::string letters(1234, ' ');
  for (char& c : letters) c = "ACGTN"[random() % 100 == 0 ? 4 : random() % 4];
  for (uint8_t stored : {SEQCODE_IUPACNA, SEQCODE_ZORV4NA}) {
    const OwnedEntry entry = make_sequence("lcl|port", letters);
    BioseqConvert(sequence_of(entry), stored);
    for (int i = 0; i < 50; ++i) {
      int32_t from = int32_t(random() % letters.size()), to = int32_t(random() % letters.size());
      // Both ends belong to the range, so equal ones are kept and give a single letter.
      if (from > to) std::swap(from, to);
      const std::string expected = letters.substr(from, to - from + 1);
      const OwnedSeqPort plus(
          SeqPortNew(sequence_of(entry), from, to, STRAND_PLUS, SEQCODE_IUPACNA));
      EXPECT_EQ(read_all(plus.get()), expected);
      const OwnedSeqPort minus(
          SeqPortNew(sequence_of(entry), from, to, STRAND_MINUS, SEQCODE_IUPACNA));
      EXPECT_EQ(read_all(minus.get()), reverse_complement(expected));
      const OwnedLocation location(interval("lcl|port", from, to, STRAND_MINUS));
      EXPECT_EQ(streamed_letters(location.get(), STREAM_EXPAND_GAPS), reverse_complement(expected));
    }
  }
}

TEST(Ports, TellAboutEndsAndSegments) {
  const OwnedEntry entry = make_sequence("lcl|port", "ACGTACGTAC");
  // Ten letters end at position 9; a range reaching 10 is refused rather than cut.
  EXPECT_EQ(SeqPortNew(sequence_of(entry), 0, 10, 0, SEQCODE_IUPACNA), nullptr);
  const auto mix = several(SEQLOC_MIX, interval("lcl|port", 0, 3), null_location(),
                           interval("lcl|port", 4, 5, STRAND_MINUS));
  const OwnedSeqPort port(SeqPortNewByLoc(mix.get(), SEQCODE_IUPACNA));
  // The length is 4 + 2, since the null part counts for nothing even though reading it yields a
  // marker.
  EXPECT_EQ(port->length, 6);
  EXPECT_EQ(read_all(port.get()), "ACGT~GT");
  SeqPortSet_is_seg(port.get(), true);
  SeqPortSeek(port.get(), 0, 0);
  // With segments reported, the empty middle part shows as two ends in a row in place of '~'.
  EXPECT_EQ(read_all(port.get()), "ACGT//GT");

  // Only the whole's own segments count, not those of which its parts are built.
  const OwnedEntry delta = sequence_with_gap();
  const auto on_delta =
      several(SEQLOC_MIX, interval("lcl|delta", 8, 16), interval("lcl|port", 0, 3));
  const OwnedSeqPort nested(SeqPortNewByLoc(on_delta.get(), SEQCODE_IUPACNA));
  SeqPortSet_is_seg(nested.get(), true);
  // The gap inside the delta sequence gives Ns but no '/'; the one marker stands between the two
  // intervals of the mix.
  EXPECT_EQ(read_all(nested.get()), "ACNNNNNAC/ACGT");

  const OwnedLocation null(null_location());
  const OwnedSeqPort nothing(SeqPortNewByLoc(null.get(), SEQCODE_IUPACNA));
  EXPECT_EQ(read_all(nothing.get()), "~");

  uint8_t buffer[20];
  SeqPortSet_is_seg(port.get(), false);
  SeqPortSeek(port.get(), 2, 0);
  // A block stops before a marker, which the next call returns alone as a negative number. A
  // caller can thus tell a count of residues from a marker.
  EXPECT_EQ(SeqPortRead(port.get(), buffer, 20), 2);
  EXPECT_EQ(SeqPortRead(port.get(), buffer, 20), -SEQPORT_VIRT);
  EXPECT_EQ(SeqPortRead(port.get(), buffer, 20), 2);
  EXPECT_EQ(SeqPortRead(port.get(), buffer, 20), -SEQPORT_EOF);

  // What was held back is of no use elsewhere.
  SeqPortSeek(port.get(), 5, 0);
  // This read also meets the end, which is held back for the next call. The seek to 4 must drop
  // it, or the following read would report the end instead of two residues.
  EXPECT_EQ(SeqPortRead(port.get(), buffer, 20), 1);
  SeqPortSeek(port.get(), 4, 0);
  EXPECT_EQ(SeqPortRead(port.get(), buffer, 20), 2);
}

// Also when nothing is converted.
TEST(Ports, TellAboutLettersThatTheAlphabetDoesNotHave) {
  const OwnedEntry bases = make_sequence("lcl|bases", "AEG"),
                   protein = make_sequence("lcl|protein", "M1*", false);
  const auto read = [](const OwnedEntry& entry, uint8_t strand) {
    const OwnedSeqPort port(SeqPortNew(sequence_of(entry), 0, -1, strand, 0));
    std::vector<int> residues;
    for (int i = 0; i < 3; ++i) residues.push_back(SeqPortGetResidue(port.get()));
    return residues;
  };
  EXPECT_EQ(read(bases, STRAND_PLUS), std::vector<int>({'A', INVALID_RESIDUE, 'G'}));
  // Backwards the letters are G, E, A; G and A are complemented, while E has no complement and
  // stays invalid.
  EXPECT_EQ(read(bases, STRAND_MINUS), std::vector<int>({'C', INVALID_RESIDUE, 'T'}));
  EXPECT_EQ(read(protein, STRAND_UNKNOWN), std::vector<int>({'M', INVALID_RESIDUE, '*'}));
}

TEST(Ports, FollowWhatIsChangedWhileTheyAreOpen) {
  const OwnedEntry entry = sequence_with_gap();
  const OwnedSeqPort port(SeqPortNew(sequence_of(entry), 8, 16, 0, SEQCODE_ZORV4NA));
  const auto rest = [&port] { return remaining_residues(port.get()); };
  EXPECT_EQ(rest(), std::vector<uint8_t>({1, 2, 15, 15, 15, 15, 15, 1, 2}));
  // Fields set directly take effect with the call of SeqPortSetValues.
  port->do_virtual = port->gap_is_zero = true;
  EXPECT_TRUE(SeqPortSetValues(port.get()));
  EXPECT_EQ(rest(), std::vector<uint8_t>({1, 2, 0, 0, 0, 0, 0, 1, 2}));
  SeqPortSeek(port.get(), 7, 0);
  SeqPortSet_do_virtualEx(port.get(), true, true);  // nothing new
  // Setting the values that already hold must not move the port.
  EXPECT_EQ(SeqPortTell(port.get()), 7);
  port->do_virtual = false;
  SeqPortSetValues(port.get());
  // Without its five virtual residues the range of nine has four left.
  EXPECT_EQ(port->length, 4);
  EXPECT_EQ(rest(), std::vector<uint8_t>({1, 2, 1, 2}));
  SeqPortAdjustLength(port.get());
  // From here the port gives no position and no residues until the next seek.
  EXPECT_EQ(SeqPortTell(port.get()), -1);
  EXPECT_EQ(SeqPortGetResidue(port.get()), SEQPORT_EOF);
  SeqPortSeek(port.get(), 0, 0);
  EXPECT_EQ(SeqPortGetResidue(port.get()), 1);
}

TEST(Streams, ShowGapsAsAsked) {
  const OwnedEntry entry = sequence_with_gap();
  const std::string ends = "ACGTACGTAC";
  const std::pair<uint32_t, std::string> cases[] = {
      {0, ends + ends},           {1, ends + "NNNNN" + ends}, {2, ends + "-" + ends},
      {3, ends + "-----" + ends}, {7, ends + "+++++" + ends},
  };
  for (const auto& [flags, expected] : cases) {
    char text[40];
    // The single dash stands for a gap of five but is not counted, so 21 characters are reported
    // as 20. Expanded gaps do count.
    EXPECT_EQ(SeqPortStream(sequence_of(entry), flags, text, nullptr),
              int32_t(flags == 2 ? 20 : expected.size()));
    EXPECT_EQ(text, expected) << flags;
  }
  StreamCache cache;
  // The cache hands out one letter at a time and 0 at the end, which stops the loop below.
  StreamCacheSetup(sequence_of(entry), nullptr, STREAM_GAP_TO_SINGLE_DASH, &cache);
  std::string text;
  while (char letter = StreamCacheGetResidue(&cache)) text += letter;
  EXPECT_EQ(text, ends + "-" + ends);
  const OwnedSeqPort port(SeqPortNew(sequence_of(entry), 5, 16, STRAND_MINUS, SEQCODE_IUPACNA));
  EXPECT_EQ(read_all(port.get()), "GT" + std::string(5, 'N') + "GTACG");
}

TEST(Streams, ComeOutNegativeWhenAPartIsMissing) {
  const auto mix = several(SEQLOC_MIX, interval("lcl|not-there", 0, 3));
  char text[10];
  EXPECT_EQ(SeqPortStreamLoc(mix.get(), 0, text, nullptr), -1);
}

TEST(Translation, MergesAmbiguousCodons) {
  const TransTable* table = PersistentTransTableByGenCode(1);
  const std::pair<const char*, char> codons[] = {{"ATN", 'X'}, {"TTY", 'F'}, {"RAY", 'B'},
                                                 {"SAR", 'Z'}, {"MTT", 'J'}, {"TAR", '*'},
                                                 {"aug", 'M'}};
  for (auto [codon, expected] : codons) {
    EXPECT_EQ(table->amino_acid[table->codon(codon)][TransTable::plus], expected) << codon;
  }
  // On the minus strand CAT reads as ATG.
  EXPECT_EQ(table->amino_acid[table->codon("CAT")][TransTable::minus], 'M');
  // With the bases in the order T, C, A, G, TGA has the index 0 * 16 + 3 * 4 + 2 = 14.
  EXPECT_EQ(PersistentTransTableByGenCode(2)->aa_codes[14], 'W');  // TGA in mitochondria

  // Here the codons are four-bit residues: 1, 8, 15 is A, T, N, and the 10 of Y is C (2) with T
  // (8).
  const uint8_t atn[] = {1, 8, 15}, tty[] = {8, 8, 10};
  EXPECT_EQ(AAForCodon(atn, table->aa_codes), 'X');
  EXPECT_EQ(AAForCodon(tty, table->aa_codes), 'F');
}

TEST(Translation, HandlesStartsStopsAndPartialCodons) {
  struct Case {
    const char* letters;
    bool include_stop;
    const char* protein;
  };
  // A first codon that cannot start gives '-', while TTG gives M as a start. A single base left
  // over adds nothing, translation goes on behind a stop when stops are included, and unknown
  // residues at the end are dropped.
  const Case cases[] = {
      {"ATGGCTTAA", false, "MA"},    {"ATGGCTTAA", true, "MA*"},   {"GCTGCTTAA", false, "-A"},
      {"TTGGCTTAA", false, "MA"},    {"ATGGCTGCTG", false, "MAA"}, {"ATGTAAGCT", true, "M*A"},
      {"ATGGCTNNNNNN", false, "MA"},
  };
  for (const Case& c : cases) {
    const OwnedEntry entry = make_sequence("lcl|cds", c.letters);
    const OwnedLocation whole(whole_location(parse_id("lcl|cds").get()));
    const OwnedStore protein(
        TransTableTranslateSeqLoc(whole.get(), 1, 1, {.include_stop = c.include_stop}));
    ASSERT_NE(protein, nullptr);
    EXPECT_EQ(std::string(protein->content.begin(), protein->content.end()), c.protein);
  }
}

}  // namespace
}  // namespace quorl
