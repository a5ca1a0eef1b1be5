/*
 * Builds the two files of a profile database. ProfileRowWriter streams score rows to the first and
 * returns each profile's first row; that number is what ProfileWordTable::add needs to record
 * where words score well. The word table stays in memory until write lays it out as a header,
 * fixed cells and an overflow area. The row file is complete only after finish, which goes back to
 * fill in the header.
 */
#include "legacy_engine/profile_library/profile_database.h"

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>
#include <span>

#include "search_core/lookup/neighbour_words.h"
#include "search_core/lookup/profile_words.h"

namespace quorl {
namespace {

constexpr int32_t kUsualThreshold = 11;
constexpr int32_t kBase = 1 << RPSLookupTable::charsize;  // of the numbers of words

// A cell holds the first three hits of its word.
bool overflows(const std::vector<int32_t>& hits) {
  return hits.size() > std::size(RPSLookupCell{}.entries);
}

}  // namespace

// The header written here holds the place until finish replaces it. The file must stand at its
// start, since finish seeks there.
ProfileRowWriter::ProfileRowWriter(std::FILE* file, ProfileFormat format, int32_t profile_count)
    : file_(file),
      pieces_(file),
      letters_(letters_of(format)),
      header_(3 + static_cast<size_t>(profile_count)) {
  header_[0] = static_cast<int32_t>(format);
  header_[1] = profile_count;
  std::iota(first_rows().begin(), first_rows().end(), 0);  // of profiles that never come
  pieces_.write(header_);
}

void ProfileRowWriter::write_row(const int32_t* scores) {
  pieces_.write(std::span(scores, static_cast<size_t>(letters_)));
  ++row_count_;
}

// May be called at most profile_count times, because the header has one entry for each profile and
// then the total.
int32_t ProfileRowWriter::add(const ScoreRows& rows, int32_t length, int32_t columns) {
  const auto first_row = static_cast<int32_t>(row_count_);
  first_rows()[added_++] = first_row;
  std::array<int32_t, ScoreTable<int32_t>::kStride> row;
  row.fill(kScoreMin);
  for (int32_t i = 0; i < length; ++i) {
    // Columns that the source lacks keep kScoreMin from the fill above, and columns beyond the
    // format's letters are cut off.
    std::copy_n(rows[i], std::min(columns, letters_), row.begin());
    write_row(row.data());
  }
  // The closing row takes up a row number: profiles of 100 and 50 positions start at rows 0 and
  // 101, and the total is 152.
  row.fill(kScoreMin + 1);
  write_row(row.data());
  return first_row;
}

bool ProfileRowWriter::finish() {
  first_rows().back() = static_cast<int32_t>(row_count_);
  // The rows must be out before the file position moves. The count has 64 bits so that too many
  // rows are noticed here, although the header's numbers have 32.
  if (!pieces_.finish() || row_count_ > std::numeric_limits<int32_t>::max()) return false;
  if (std::fseek(file_, 0, SEEK_SET) != 0) return false;
  pieces_.write(header_);
  return pieces_.finish();
}

ProfileWordTable::ProfileWordTable(ProfileFormat format, double threshold, int32_t word_length)
    : format_(format),
      threshold_(threshold == 0 ? kUsualThreshold : word_threshold(threshold)),
      word_length_(word_length),
      hits_(iexp(kBase, word_length)) {}

void ProfileWordTable::add(const ScoreRows& rows, int32_t length, int32_t first_row) {
  std::vector<RankedRow> ranked;
  // All rows are ranked before the search starts, because set_row is given pointers into this
  // vector and growth would move its elements.
  for (int32_t i = 0; i < length; ++i) ranked.emplace_back(rows[i], letters_of(format_));
  NeighbourWords<int32_t> words(word_length_, kBase, threshold_);
  // A window of word_length_ rows slides over the profile, and a hit is the row of its last
  // letter. With 3 letters and a first row of 101 the first window gives 103; a profile shorter
  // than a word adds nothing.
  for (int32_t last = word_length_ - 1; last < length; ++last) {
    for (int32_t i = 0; i < word_length_; ++i) {
      words.set_row(i, &ranked[last - word_length_ + 1 + i]);
    }
    for (int32_t word : words.find()) hits_[word].push_back(first_row + last);
  }
}

// A header of ten numbers, the cells of all words, and the hits that they have no room for.
bool ProfileWordTable::write(std::FILE* file, int32_t profile_count) const {
  const bool older = format_ == ProfileFormat::kOlder;
  std::vector<RPSLookupCell> cells(std::max<size_t>(hits_.size(), RPSLookupTable::backbone_size) +
                                   1);
  size_t overflow_size = 0;  // in bytes
  int32_t overflowing_hits = 0;
  for (size_t word = 0; word < hits_.size(); ++word) {
    const std::vector<int32_t>& hits = hits_[word];
    RPSLookupCell& cell = cells[word];
    cell.num_used = static_cast<int32_t>(hits.size());
    if (!overflows(hits)) {
      std::ranges::copy(hits, cell.entries);
      continue;
    }
    // With more than three hits the cell keeps the first and the byte offset of the others in the
    // overflow area. Five hits put 4 numbers there, so the next such word starts 16 bytes later.
    cell.entries[0] = hits.front();
    cell.entries[1] = static_cast<int32_t>(overflow_size);
    overflow_size += (hits.size() - 1) * sizeof(int32_t);
    overflowing_hits += static_cast<int32_t>(hits.size());
  }

  constexpr size_t kHeaderSize = 40;
  // The older header grows with the profiles: 5 of them make 36 + 20 = 56 bytes, or 14 numbers. It
  // needs at least one profile to have room for header[9].
  const size_t begin = older ? 36 + sizeof(int32_t) * profile_count : kHeaderSize;
  const size_t end = begin + cells.size() * sizeof(RPSLookupCell) + overflow_size;
  // Checked before anything is written, as the header stores positions in 32 bits.
  if (end > std::numeric_limits<uint32_t>::max()) return false;
  std::vector<int32_t> header(begin / sizeof(int32_t));
  header[0] = static_cast<int32_t>(format_);
  header[1] = older ? 1 : 0;  // tables
  header[4] = older ? overflowing_hits : 0;
  header[8] = static_cast<int32_t>(begin);
  header[9] = static_cast<int32_t>(end);
  PieceWriter pieces(file);
  pieces.write(header);
  pieces.write(cells);
  // Must visit the words in the same order as the loop that gave out the offsets, and leave out
  // the first hit, which is already in the cell.
  for (const std::vector<int32_t>& hits : hits_) {
    if (overflows(hits)) pieces.write(std::span(hits).subspan(1));
  }
  return pieces.finish();
}

}  // namespace quorl
