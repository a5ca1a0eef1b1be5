// The text files of a matrix library, and the order of what a search of it finds.
#include "legacy_engine/profile_library/matrix_library.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "legacy_engine/profile_library/profile_hits.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

using MatrixLibrary = InTestDirectory;

TEST(MatrixLibraryNames, AreMadeFromTheNameOfTheLibrary) {
  const MatrixLibraryNames names = profscanMakeFileNames("lib/db");
  EXPECT_EQ(names.aux, "lib/db.aux");
  EXPECT_EQ(names.pn, "lib/db.pn");
  // The directory keeps its slash, so a file name can be appended to it directly, and it is empty
  // if the library's name has none.
  EXPECT_EQ(names.directory, "lib/");
  EXPECT_EQ(profscanMakeFileNames("db").directory, "");

  EXPECT_EQ(matrix_file_name("a.ch"), "a.mtx");
  // Just the ending is replaced. An earlier ".chk" stays, be it within the name or in a directory.
  EXPECT_EQ(matrix_file_name("x.chk.old.chk"), "x.chk.old.mtx");
  EXPECT_EQ(matrix_file_name("old.chk/plain"), "old.chk/plain.mtx");
}

TEST_F(MatrixLibrary, KeepsItsProfiles) {
  // The matrix has one row for each letter of the query, here two, with 28 columns.
  LibraryProfile profile{.query = "MW",
                         .standard = {0.00267, 0.041, -3.19, 0.14, 0},
                         .own = {0.00267, 0.06, -2.8, 0.14, 0},
                         .ideal = {0.00318, 0.134, -2, 0.4, 0},
                         .rows = SQuorlScoreMatrix(2, 28)};
  profile.rows[0][12] = 550;
  // This is the last cell and the lowest 16-bit number, so both the end of the table and its sign
  // have to survive.
  profile.rows[1][27] = -32768;
  std::FILE* file = std::fopen("p.mtx", "w");
  ASSERT_TRUE(write_library_profile(file, profile));
  std::fclose(file);
  const std::string text = read("p.mtx");
  // Length, query, then the first two standard values, with six decimals each: 2 + 3 + 13 + 13 =
  // 31 characters. Numbers with so few digits are read back exactly, which is why the doubles
  // below can be compared with EXPECT_EQ.
  EXPECT_EQ(text.substr(0, 31), "2\nMW\n2.670000e-03\n4.100000e-02\n");

  LibraryProfile restored;
  ASSERT_TRUE(read_library_profile("p.mtx", &restored));
  EXPECT_EQ(restored.query, "MW");
  EXPECT_EQ(restored.own.K, 0.06);
  EXPECT_EQ(restored.ideal.H, 0.4);
  EXPECT_EQ(restored.rows[0][12], 550);
  EXPECT_EQ(restored.rows[1][27], -32768);

  // The end of the file is lost but its head is whole. Reading the full profile fails, while
  // parsing with false still succeeds.
  write("cut.mtx", text.substr(0, text.size() - 30));
  EXPECT_FALSE(read_library_profile("cut.mtx", &restored));
  EXPECT_TRUE(parse_library_profile(read("cut.mtx"), false, &restored));
  // The length now says 3, but the query and the rows are there for 2.
  write("other.mtx", "3" + text.substr(1));
  EXPECT_FALSE(read_library_profile("other.mtx", &restored));
  EXPECT_FALSE(read_library_profile("none.mtx", &restored));
}

TEST(ProfileHits, PutTheBestProfileFirst) {
  struct Case {
    double first_evalue;
    int32_t first_score, profile;
    double evalue;
    int32_t score;
  };
  // In the order that they are reported.
  const std::vector<Case> cases = {{0, 900, 5, 0, 900},     {0, 800, 1, 0, 800},
                                   {1e-9, 70, 2, 1e-9, 70}, {1e-9, 70, 2, 1e-3, 40},
                                   {1e-9, 99, 3, 1e-9, 99}, {2, 30, 0, 2, 30},
                                   {2, 30, 0, 2, 29}};
  std::vector<ProfileHit> hits;
  for (size_t i : {3, 6, 1, 4, 0, 2, 5}) {
    ProfileHit hit{};
    // The query start carries the expected rank, so after sorting it must equal the index.
    hit.query_start = static_cast<int32_t>(i);
    hit.first_evalue = cases[i].first_evalue;
    hit.first_score = cases[i].first_score;
    hit.profile_number = cases[i].profile;
    hit.evalue = cases[i].evalue;
    hit.score = cases[i].score;
    hits.push_back(std::move(hit));
  }
  pro_quicksort_hits(&hits);
  for (size_t i = 0; i < hits.size(); ++i) EXPECT_EQ(hits[i].query_start, i);
}

}  // namespace
}  // namespace quorl
