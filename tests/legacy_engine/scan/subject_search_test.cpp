/*
 * Runs protein and translated searches over subjects made in memory and over a small database
 * volume, and compares the hits that come back. A query becomes a location, and with options a
 * search block; a search leaves the hits of one subject in the hit list of that block, so they are
 * read out before the next subject is searched. Subjects made in memory have a zero byte at both
 * ends, and the search gets a pointer to the byte after the first.
 */
#include "legacy_engine/scan/subject_search.h"

#include <gtest/gtest.h>

#include <string>
#include <tuple>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/scan/pieces.h"
#include "search_api/mask_locations.h"
#include "search_core/engine/residue_codes.h"
#include "tests/random_sequences.h"
#include "tests/seqaccess/records.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

std::string stored_protein(const std::string& letters) {
  std::string residues;
  for (const char letter : letters) residues += char(AMINOACID_TO_ZORVSTDAA[uint8_t(letter)]);
  return residues;
}

// Four bases to a byte, the first in the highest bits: ACGT gives 00 01 10 11, or 0x1B, and then a
// zero byte. Other letters must not occur, since the npos of find would also overwrite the bases
// before them in the byte.
std::string packed(const std::string& bases) {
  std::string bytes(bases.size() / 4 + 1, '\0');
  for (size_t i = 0; i < bases.size(); ++i) {
    bytes[i / 4] |= char(std::string("ACGT").find(bases[i]) << (6 - 2 * (i % 4)));
  }
  return bytes;
}

using Places = std::vector<std::tuple<int32_t, int32_t, int32_t, int16_t>>;

// Lengths are left out, so two lists are equal if scores, starts and frames agree in the same
// order.
Places places_of(const QUORL_HitList& hits) {
  Places places;
  for (const QUORL_HSP* hsp : hits.hsp_array) {
    places.emplace_back(hsp->score, hsp->query.offset, hsp->subject.offset, hsp->subject.frame);
  }
  return places;
}

// A first pass changes nothing but the work: subjects without any hit are not searched again.
TEST(SubjectSearch, ComesAfterAHitInTheFirstPassIfThereIsOne) {
  testing::RandomSequences random;
  const std::string letters = random.protein(250);
  const OwnedEntry query = make_sequence("lcl|query", letters, false);
  const OwnedLocation whole(whole_location(sequence_of(query)->id));
  const std::string relative = random.mutate(letters, 40), stranger(250, 'W');
  for (const char* program : {"quorlp", "tquorln"}) {
    const bool translated = std::string(program) == "tquorln";
    const auto search_both = [&](bool two_passes) {
      const OwnedOptions options(QUORLOptionNew(program, false));
      options->two_passes = two_passes;
      const auto search = QUORLSetUpSearchByLoc(whole.get(), program, 250, nullptr, options.get());
      EXPECT_FALSE(search->query_invalid);
      std::vector<Places> found;
      for (const std::string& subject : {relative, stranger, std::string()}) {
        // The extra C moves the gene out of the first frame, and leaves one base even for the
        // empty subject.
        const std::string bases = "C" + testing::coding_dna(subject);
        const std::string residues =
            '\0' + (translated ? packed(bases) : stored_protein(subject)) + '\0';
        QUORLPerformSearch(search.get(), int32_t(translated ? bases.size() : subject.size()),
                           reinterpret_cast<const uint8_t*>(residues.data()) + 1);
        found.push_back(places_of(*search->hit_list));
      }
      return std::pair(found, search->counters.second_pass_sequences);
    };
    const int frames = translated ? 6 : 1;
    const auto [plain, searched] = search_both(false);
    const auto [after_first_pass, searched_again] = search_both(true);
    EXPECT_FALSE(plain[0].empty());
    EXPECT_TRUE(plain[1].empty() && plain[2].empty());
    EXPECT_EQ(after_first_pass, plain);
    // The relative and the stranger count once for each frame, the empty subject not at all.
    EXPECT_EQ(searched, 2 * frames);
    // Only the relative is left, but with all of its frames and not just the one that had the hit.
    EXPECT_EQ(searched_again, frames);
  }
}

// The first and the fourth frame have a second piece, the last one has not.
TEST(SubjectSearch, KeepsWhatItFindsInTheLongerFrames) {
  testing::RandomSequences random;
  const std::string gene = testing::coding_dna(random.protein(100));
  const OwnedEntry query = make_sequence("lcl|query", gene);
  const OwnedLocation whole(whole_location(sequence_of(query)->id));
  // With k for kPieceLength, frames 1 and -1 have k residues; the others have (3k - 1) / 3 or (3k
  // - 2) / 3, which is k - 1.
  const int32_t length = 3 * kPieceLength;
  std::string subject = '\0' + packed(gene);
  // The new bytes are zero, so the gene is followed by A up to the full length.
  subject.resize(size_t(length) / 4 + 2);
  const auto search = QUORLSetUpSearchByLoc(whole.get(), "tquorlx", length, nullptr, nullptr);
  QUORLPerformSearch(search.get(), length, reinterpret_cast<const uint8_t*>(subject.data()) + 1);
  sort_by_score(&search->hit_list->hsp_array);
  ASSERT_FALSE(search->hit_list->hsp_array.empty());
  const QUORL_HSP& best = *search->hit_list->hsp_array.front();
  EXPECT_EQ(best.subject.frame, 1);
  EXPECT_EQ(best.subject.length, 100);
}

class DatabaseSubject : public InTestDirectory {};

TEST_F(DatabaseSubject, HasItsHspsExtendedWithGaps) {
  testing::RandomSequences random;
  const std::string letters = random.protein(200);
  write_volume("p", true,
               {{{{"lcl|a", "x"}}, stored_protein(random.protein(50)), ""},
                {{{"lcl|b", "y"}}, stored_protein(random.mutate(letters, 20, 10)), ""}});
  const OwnedEntry query = make_sequence("lcl|query", letters, false);
  const OwnedLocation whole(whole_location(sequence_of(query)->id));
  const OwnedOptions options(QUORLOptionNew("quorlp", true));
  const auto search = QUORLSetUpSearchByLocWithReadDbEx(
      {.query = whole.get(), .program = "quorlp", .database = "p", .allowed = {}}, options.get());
  ASSERT_TRUE(search);
  ASSERT_TRUE(QUORLPerformSearchWithReadDb(search.get(), 1));
  const Places found = places_of(*search->hit_list);
  ASSERT_EQ(found.size(), 1u);

  // A part of it is enough to find all of it again.
  QUORL_HSP* hsp = search->hit_list->hsp_array.front();
  // Cuts the alignment down to its first 12 letters with a made-up score. Since places_of compares
  // scores too, the old list only comes back if the score is computed anew.
  hsp->query.set_extent(hsp->query.offset, hsp->query.offset + 12);
  hsp->subject.set_extent(hsp->subject.offset, hsp->subject.offset + 12);
  hsp->score = 50;
  search->hit_list->further_process = true;
  EXPECT_TRUE(QuorlGetGappedScoreWithReaddb(search.get(), 1));
  EXPECT_EQ(places_of(*search->hit_list), found);
}

TEST(MaskedFrames, AreNumberedFromOneToSix) {
  const int16_t frames[] = {0, 1, 2, 3, -1, -2, -3};
  for (uint8_t code = 0; code < 7; ++code) {
    EXPECT_EQ(FrameToDefine(frames[code]), code);
    EXPECT_EQ(DefineToFrame(code), frames[code]);
  }
  // Frames and codes out of range both become 0, the value for no frame.
  for (const int16_t frame : {4, -4, 127}) EXPECT_EQ(FrameToDefine(frame), 0);
  EXPECT_EQ(DefineToFrame(7), 0);
}

}  // namespace
}  // namespace quorl
