// A profile database in memory, as the programs that build them lay out their files. Each profile
// is a sequence, whose rows are those of a score matrix.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <ostream>
#include <vector>

#include "search_core/lookup/profile_words.h"
#include "search_core/stats/score_table.h"

namespace quorl::testing {

// Builds both files in one pass over the profiles: rows go to the profile file, and the words
// found on the way are gathered in a map that is written out as the lookup table afterwards.
// Positions in the table are row numbers in the profile file, so both have to come from the same
// pass. The scale changes the rows only, as words are chosen by unscaled scores.
struct ProfileDatabase {
  struct Form {
    int32_t letters = 28;  // 26 in older files
    int32_t scale = 1;     // of all scores
    friend void PrintTo(const Form& form, std::ostream* out) {
      *out << form.letters << " letters, scale " << form.scale;
    }
  };
  static constexpr int32_t kLookupHeader = 10;  // words
  static constexpr int32_t kThreshold = 11;     // of the indexed words, unscaled
  static constexpr double kKarlinK = 0.041;     // of all profiles

  ProfileDatabase(const std::vector<std::vector<uint8_t>>& profiles,
                  const SQuorlScoreMatrix& matrix, Form form) {
    const int32_t magic = form.letters == 26 ? 7702 : 7703;
    const auto count = static_cast<int32_t>(profiles.size());
    // After the magic number and the count come the first rows of the profiles, with one closing
    // entry. Profiles of 5 and 7 letters give 0, 6, 14, since each has a separator row.
    profile_file = {magic, count, 0};
    std::vector<int32_t> rows;
    std::map<int32_t, std::vector<int32_t>> hits;  // by word
    for (const std::vector<uint8_t>& profile : profiles) {
      for (size_t i = 0; i + 2 < profile.size(); ++i) {
        // Must run before add_row: the rows so far give the row of letter i, and 2 more that of
        // the word's last letter.
        add_words(&profile[i], static_cast<int32_t>(rows.size()) / form.letters + 2, matrix,
                  form.letters, &hits);
        add_row(matrix[profile[i]], form, &rows);
      }
      // The last two letters start no word but still need rows. A profile needs at least two
      // letters for this start index.
      for (size_t i = profile.size() - 2; i < profile.size(); ++i) {
        add_row(matrix[profile[i]], form, &rows);
      }
      rows.insert(rows.end(), static_cast<size_t>(form.letters), kScoreMin + 1);  // the separator
      profile_file.push_back(static_cast<int32_t>(rows.size()) / form.letters);
    }
    profile_file.insert(profile_file.end(), rows.begin(), rows.end());

    lookup_file.assign(kLookupHeader + (RPSLookupTable::backbone_size + 1) * 4, 0);
    lookup_file[0] = magic;
    lookup_file[8] = kLookupHeader * static_cast<int32_t>(sizeof(int32_t));
    std::vector<int32_t> overflow;
    for (const auto& [word, positions] : hits) {
      // The pointer stays valid because lookup_file does not grow in this loop; longer lists
      // collect in `overflow` until it ends.
      int32_t* const cell = &lookup_file[static_cast<size_t>(kLookupHeader + word * 4)];
      cell[0] = static_cast<int32_t>(positions.size());
      if (positions.size() <= 3) {
        std::copy(positions.begin(), positions.end(), cell + 1);
      } else {
        cell[1] = positions[0];
        // A byte offset from the start of the overflow area. If the first long list has 5
        // positions, 4 go there and the next long list starts at 16.
        cell[2] = static_cast<int32_t>(overflow.size() * sizeof(int32_t));
        overflow.insert(overflow.end(), positions.begin() + 1, positions.end());
      }
    }
    lookup_file.insert(lookup_file.end(), overflow.begin(), overflow.end());
    lookup_file[9] = static_cast<int32_t>(lookup_file.size() * sizeof(int32_t));

    karlin_k.assign(profiles.size(), kKarlinK);
    info.lookup_file = lookup_file;
    info.profile_file = profile_file;
    info.matrix = "BLOSUM62";
    info.gap_open = 11;
    info.gap_extend = 1;
    info.scale_factor = form.scale;
    info.karlin_k = karlin_k;
  }
  ProfileDatabase(const ProfileDatabase&) = delete;
  ProfileDatabase& operator=(const ProfileDatabase&) = delete;

  std::vector<int32_t> lookup_file;
  std::vector<int32_t> profile_file;
  std::vector<double> karlin_k;
  QuorlProfileDbInfo info = {};

 private:
  static void add_row(const int32_t* scores, Form form, std::vector<int32_t>* rows) {
    for (int32_t i = 0; i < form.letters; ++i) {
      // kScoreMin is a mark rather than a score, so it is not multiplied.
      rows->push_back(scores[i] == kScoreMin ? kScoreMin : scores[i] * form.scale);
    }
  }
  // The words that score well against three letters, the last of them at `position`.
  static void add_words(const uint8_t* letters, int32_t position, const SQuorlScoreMatrix& matrix,
                        int32_t letter_count, std::map<int32_t, std::vector<int32_t>>* hits) {
    const auto best = [&](int32_t i) {
      return *std::max_element(matrix[letters[i]], matrix[letters[i]] + letter_count);
    };
    const int32_t best_of_third = best(2), best_of_two = best(1) + best_of_third;
    for (int32_t a = 0; a < letter_count; ++a) {
      const int32_t one = matrix[letters[0]][a];
      // Even the best second and third letters cannot lift this one to the threshold. With best
      // scores of 5 and 4, the first letter must score at least 2.
      if (one + best_of_two < kThreshold) continue;
      for (int32_t b = 0; b < letter_count; ++b) {
        const int32_t two = one + matrix[letters[1]][b];
        if (two + best_of_third < kThreshold) continue;
        for (int32_t c = 0; c < letter_count; ++c) {
          // Five bits per letter hold codes up to 31, enough for 28 letters: 1, 2, 3 become 1024 +
          // 64 + 3 = 1091.
          if (two + matrix[letters[2]][c] >= kThreshold) {
            (*hits)[a << 10 | b << 5 | c].push_back(position);
          }
        }
      }
    }
  }
};

}  // namespace quorl::testing
