// Profile databases are written as the searches read them.
#include "legacy_engine/profile_library/profile_database.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "search_core/stats/alphabet.h"
#include "search_core/stats/matrix_fill.h"
#include "search_core/stats/score_block.h"
#include "tests/search_core/profile_database.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

class ProfileDatabaseFiles : public InTestDirectory {
 protected:
  // Runs a writer on a fresh file and gives back what it wrote as 32-bit numbers. The writer's own
  // result must be true. The file is closed before it is read, since buffered bytes might not have
  // reached it yet.
  template <class Write>
  std::vector<int32_t> written(Write write) {
    std::FILE* file = std::fopen("file", "wb");
    EXPECT_TRUE(write(file));
    std::fclose(file);
    const std::string content = read("file");
    std::vector<int32_t> numbers(content.size() / sizeof(int32_t));
    std::memcpy(numbers.data(), content.data(), numbers.size() * sizeof(int32_t));
    return numbers;
  }
};

TEST_F(ProfileDatabaseFiles, HoldRowsAndWords) {
  QuorlScoreBlk block(kZorvstdaa, 1);
  block.matrix_name = "BLOSUM62";
  ASSERT_EQ(Quorl_ScoreBlkMatrixFill(&block, nullptr), 0);
  std::vector<std::vector<uint8_t>> profiles;
  // WCW stands four times in these profiles: once in the first, twice in the second and once in
  // the third. A cell of the word table has room for three, so these words also test the overflow.
  for (const char* letters : {"MKWVTFISLLFLFSSAYSRGVFRRDAHKSEVAWCW", "WCWHMYWCWPP", "WCW"}) {
    profiles.emplace_back();
    for (; *letters; ++letters) profiles.back().push_back(protein_code(*letters));
  }

  for (const ProfileFormat format : {ProfileFormat::kNewer, ProfileFormat::kOlder}) {
    const int32_t letters = letters_of(format);
    const testing::ProfileDatabase expected(profiles, block.matrix, {.letters = letters});
    ProfileWordTable words(format, testing::ProfileDatabase::kThreshold);
    // The word table is filled while the rows are written, so this has to run before words.write()
    // below.
    const std::vector<int32_t> rows_file = written([&](std::FILE* file) {
      ProfileRowWriter writer(file, format, static_cast<int32_t>(profiles.size()));
      for (const std::vector<uint8_t>& profile : profiles) {
        SQuorlScoreMatrix rows(profile.size(), kAminoAcidCodes);
        for (size_t i = 0; i < profile.size(); ++i) {
          std::copy_n(block.matrix[profile[i]], kAminoAcidCodes, rows[i]);
        }
        const auto length = static_cast<int32_t>(profile.size());
        // The rows are written first, because writer.add() returns the value that the word table
        // takes for this profile.
        words.add(rows, length, writer.add(rows, length, kAminoAcidCodes));
      }
      // Comes after the last profile; its result becomes that of the whole write.
      return writer.finish();
    });
    EXPECT_EQ(rows_file, expected.profile_file);

    const std::vector<int32_t> words_file =
        written([&](std::FILE* file) { return words.write(file, 3); });
    if (format == ProfileFormat::kNewer) {
      EXPECT_EQ(words_file, expected.lookup_file);
      continue;
    }
    // The older form leaves room for three numbers of 36 + 4 x 3 bytes.
    const std::vector<int32_t> header(words_file.begin(), words_file.begin() + 12);
    const std::vector<int32_t> table(words_file.begin() + 12, words_file.end());
    // Behind their headers, 12 numbers here and 10 in the expected data, both forms hold the same
    // table.
    EXPECT_EQ(table,
              std::vector<int32_t>(expected.lookup_file.begin() + 10, expected.lookup_file.end()));
    int32_t overflowing = 0;
    for (size_t cell = 0; cell < 32768; ++cell) {
      // A cell is four numbers with its count in front. Above three hits all of them count as
      // overflowing, not just the surplus: a cell with 4 adds 4.
      if (table[4 * cell] > 3) overflowing += table[4 * cell];
    }
    EXPECT_GT(overflowing, 0);
    const auto size = static_cast<int32_t>(words_file.size() * sizeof(int32_t));
    // 48 is the size of the header in bytes, 12 numbers of 4, and size is that of the whole file,
    // header included.
    EXPECT_EQ(header, (std::vector<int32_t>{7702, 1, 0, 0, overflowing, 0, 0, 0, 48, size, 0, 0}));
  }
}

TEST_F(ProfileDatabaseFiles, SayWhenTheDiskIsFull) {
  // On Linux each write to this device fails for lack of space. A buffered stream may show that
  // only when it is flushed, so a writer that looked at its fwrite calls alone could miss it.
  std::FILE* full = std::fopen("/dev/full", "wb");
  EXPECT_FALSE(ProfileWordTable(ProfileFormat::kNewer, 11).write(full, 1));
  EXPECT_FALSE(ProfileRowWriter(full, ProfileFormat::kNewer, 0).finish());
  std::fclose(full);
}

}  // namespace
}  // namespace quorl
