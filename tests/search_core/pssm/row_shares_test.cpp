// Every form shares columns as a plain count of their letters does.
#include "search_core/pssm/row_shares.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "search_core/engine/residue_codes.h"
#include "tests/search_core/each_form.h"

namespace quorl {
namespace {

// In a column, each distinct letter gets the same part, split evenly among the rows that have it:
// A, A, C give 1/4, 1/4 and 1/2. The parts add up over the columns, so each form starts with new
// sums.
TEST(RowShares, EachLetterOfAColumnGetsAnEqualPart) {
  constexpr uint32_t kAllRows = 300;
  std::mt19937 random(7);
  for (const uint32_t every : {1, 2, 40, 300}) {
    std::vector<uint32_t> rows;
    for (uint32_t row = every - 1; row < kAllRows; row += every) rows.push_back(row);
    std::vector<std::vector<uint8_t>> columns;
    for (const uint32_t letter_count : {1, 3, 28, 200}) {  // the last has letters without scores
      // Rounded up to a whole number of steps of kAtOnce, so reading a full step at the last row
      // stays inside the column.
      columns.emplace_back((kAllRows / RowShares::kAtOnce + 1) * RowShares::kAtOnce);
      for (uint8_t& letter : columns.back()) letter = static_cast<uint8_t>(random() % letter_count);
    }
    testing::with_each_form([&] {
      RowShares shares(rows);
      std::vector<double> expected(rows.size());
      for (const auto& column : columns) {
        std::map<uint8_t, int32_t> counts;
        for (uint32_t row : rows) ++counts[column[row]];
        const auto distinct = static_cast<int32_t>(counts.size());
        for (size_t i = 0; i < rows.size(); ++i) {
          expected[i] += 1.0 / (distinct * counts[column[rows[i]]]);
        }
        const RowShares::Letters letters = shares.add_column(column.data());
        EXPECT_EQ(letters.distinct, distinct);
        EXPECT_EQ(letters.amino_acids,
                  distinct - static_cast<int32_t>(counts.count(0) + counts.count(kResidueX)));
      }
      // The doubles must be equal to the last bit, so a form has to divide once and add the
      // columns in order.
      EXPECT_EQ(std::vector(shares.sums().begin(), shares.sums().end()), expected);
    });
  }
}

}  // namespace
}  // namespace quorl
