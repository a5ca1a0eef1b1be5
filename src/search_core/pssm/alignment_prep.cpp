#include "search_core/pssm/alignment_prep.h"

#include <algorithm>
#include <array>
#include <bit>
#include <span>

#include "search_core/engine/residue_codes.h"
#include "search_core/pssm/near_copies.h"

namespace quorl {
namespace {

constexpr uint32_t kQueryIndex = 0;
constexpr double kPSIIdentical = 1.0;
constexpr double kPSINearIdentical = 0.94;

constexpr uint32_t kWordBits = 64;

// Some columns of a word.
constexpr uint64_t column_bits(uint32_t first, uint32_t count) {
  return (count < kWordBits ? (uint64_t{1} << count) - 1 : ~uint64_t{0}) << first;
}

// 64 columns of a row, a bit for each.
struct CellBits {
  uint64_t aligned = 0;
  uint64_t x = 0;
  std::array<uint64_t, 5> letter{};  // the bits of the residue codes

  uint64_t same_letters(const CellBits& other) const {
    uint64_t different = 0;
    for (size_t i = 0; i < letter.size(); ++i) different |= letter[i] ^ other.letter[i];
    return ~different;
  }
};

// The pairs of rows that must be compared, for 64 distances between the first and the second.
class DuePairs {
 public:
  static constexpr uint32_t kDistances = NearCopies::kRows;

  explicit DuePairs(uint32_t num_seqs)
      : num_seqs_(num_seqs),
        words_(num_seqs / kWordBits + 1),
        first_rows_(size_t{words_} * kDistances) {}

  void start(uint32_t nearest) {
    nearest_ = nearest;
    std::ranges::fill(first_rows_, 0);
  }

  void add(uint32_t first, uint32_t i) {  // i: the distance, counted from the nearest one
    first_rows_[i * words_ + first / kWordBits] |= uint64_t{1} << first % kWordBits;
  }

  void add_all_of(uint32_t row) {
    for (uint32_t i = 0; i < kDistances; ++i) {
      const uint32_t distance = nearest_ + i;
      if (row + distance <= num_seqs_) add(row, i);
      if (row > distance) add(row - distance, i);
    }
  }

  // The first row of the next pair at this distance, 0 after the last one.
  uint32_t next(uint32_t first, uint32_t i) const {
    const uint64_t* rows = first_rows_.data() + size_t{i} * words_;
    uint32_t w = ++first / kWordBits;
    if (w == words_) return 0;
    uint64_t word = rows[w] & ~uint64_t{0} << first % kWordBits;
    while (word == 0) {
      if (++w == words_) return 0;
      word = rows[w];
    }
    return w * kWordBits + static_cast<uint32_t>(std::countr_zero(word));
  }

 private:
  const uint32_t num_seqs_;
  const uint32_t words_;  // of a distance
  uint32_t nearest_ = 1;
  std::vector<uint64_t> first_rows_;  // a bit for each row, from distance to distance
};

// Removes redundant parts of rows; a row without any part left is no longer in use. Every row is
// compared with every other one that it can be alike, 64 columns at a time.
class RedundancyPurge {
 public:
  explicit RedundancyPurge(const PSIMsa& alignment)
      : msa_(alignment),
        words_((alignment.query_length() + kWordBits - 1) / kWordBits),
        in_use_(alignment.num_seqs() + 1, true),
        bits_(words_ * in_use_.size()) {
    const uint32_t num_seqs = msa_.num_seqs();
    for (uint32_t row = 0; row <= num_seqs; ++row) set_bits(row);
    for (uint32_t row = 1; row <= num_seqs; ++row) compare(kQueryIndex, row, kPSIIdentical);
    purge_near_copies();
  }

  PSIMsa rows_in_use() const {
    const auto count = static_cast<uint32_t>(std::ranges::count(in_use_, true));
    PSIMsa used(msa_.query_length(), count - 1);
    uint32_t next = 0;
    for (uint32_t row = 0; row <= msa_.num_seqs(); ++row) {
      if (in_use_[row]) std::copy_n(msa_[row], msa_.query_length(), used[next++]);
    }
    return used;
  }

 private:
  CellBits* bits_of(uint32_t row) { return bits_.data() + size_t{row} * words_; }

  void set_bits(uint32_t row) {
    const PSIMsaResidue* cells = msa_[row];
    for (uint32_t p = 0; p < msa_.query_length(); ++p) {
      CellBits& word = bits_of(row)[p / kWordBits];
      const uint64_t bit = uint64_t{1} << p % kWordBits;
      if (cells[p].aligned) word.aligned |= bit;
      if (cells[p].residue == kResidueX) word.x |= bit;
      for (size_t i = 0; i < word.letter.size(); ++i) {
        if (cells[p].residue >> i & 1) word.letter[i] |= bit;
      }
    }
  }

  // The nearest pairs come first, since a row that has lost a part can be unlike others. What is
  // left of it is compared with all of them.
  void purge_near_copies() {
    const uint32_t num_seqs = msa_.num_seqs();
    NearCopies copies(msa_, kPSINearIdentical);
    DuePairs due(num_seqs);
    for (uint32_t nearest = 1; nearest < num_seqs; nearest += DuePairs::kDistances) {
      due.start(nearest);
      for (uint32_t row = 1; row <= num_seqs; ++row) {
        if (!in_use_[row]) continue;
        if (copies.is_split(row)) {
          due.add_all_of(row);
        } else if (row + nearest <= num_seqs) {
          for (uint64_t found = copies.find(row, row + nearest); found != 0; found &= found - 1) {
            due.add(row, static_cast<uint32_t>(std::countr_zero(found)));
          }
        }
      }
      for (uint32_t i = 0; i < DuePairs::kDistances; ++i) {
        for (uint32_t row = due.next(0, i); row != 0; row = due.next(row, i)) {
          const uint32_t second = row + nearest + i;
          if (!compare(row, second, kPSINearIdentical) || copies.is_split(second)) continue;
          copies.mark_split(second);
          if (in_use_[second]) due.add_all_of(second);
        }
      }
    }
  }

  // Purges the runs of aligned columns over which the second row is too much like the first, and
  // tells whether there are any. Columns with X don't count, and those that a run begins with stay,
  // unless it is the first column of all.
  bool compare(uint32_t first, uint32_t second, double threshold) {
    if (!in_use_[first] || !in_use_[second]) return false;
    const CellBits* a = bits_of(first);
    const CellBits* b = bits_of(second);
    uint32_t start = 0;
    bool has_start = true;
    uint32_t end = 0;
    uint32_t length = 0;
    uint32_t identical = 0;
    bool purged = false;
    const auto end_run = [&] {
      if (length > 0 && static_cast<double>(identical) / length >= threshold) {
        purge(second, start, end);
        purged = true;
      }
      has_start = false;
      length = identical = 0;
    };
    for (uint32_t w = 0; w < words_; ++w) {
      const uint64_t aligned = b[w].aligned | (first == kQueryIndex ? 0 : a[w].aligned);
      const uint64_t counted = aligned & ~(a[w].x | b[w].x);
      const uint64_t same = counted & a[w].aligned & b[w].aligned & a[w].same_letters(b[w]);
      for (uint32_t at = 0; at < kWordBits;) {
        if (!(aligned >> at & 1)) {
          end_run();
          at += static_cast<uint32_t>(std::countr_zero(aligned >> at));
          continue;
        }
        const auto count = static_cast<uint32_t>(std::countr_one(aligned >> at));
        const uint64_t columns = column_bits(at, count);
        if (!has_start && (counted & columns)) {
          start = w * kWordBits + static_cast<uint32_t>(std::countr_zero(counted & columns));
          has_start = true;
        }
        length += static_cast<uint32_t>(std::popcount(counted & columns));
        identical += static_cast<uint32_t>(std::popcount(same & columns));
        at += count;
        end = w * kWordBits + at;
      }
    }
    end_run();
    return purged;
  }

  void purge(uint32_t row, uint32_t start, uint32_t stop) {
    std::fill(msa_[row] + start, msa_[row] + stop, PSIMsaResidue{});
    CellBits* words = bits_of(row);
    for (uint32_t w = start / kWordBits; w * kWordBits < stop; ++w) {
      const uint32_t from = std::max(start, w * kWordBits) - w * kWordBits;
      const uint32_t to = std::min(stop - w * kWordBits, kWordBits);
      const uint64_t kept = ~column_bits(from, to - from);
      words[w].aligned &= kept;
      words[w].x &= kept;
      for (uint64_t& bits : words[w].letter) bits &= kept;
    }
    in_use_[row] =
        std::any_of(words, words + words_, [](const CellBits& word) { return word.aligned != 0; });
  }

  PSIMsa msa_;
  const uint32_t words_;  // of a row
  std::vector<bool> in_use_;
  std::vector<CellBits> bits_;
};

void _PSIUpdatePositionCounts(_PSIMsa* msa) {
  msa->residue_counts = ScoreTable<uint32_t>(msa->query_length(), kAminoAcidCodes);
  msa->num_matching_seqs.assign(msa->query_length(), 0);
  for (uint32_t row = 0; row < msa->row_count(); ++row) {
    for (uint32_t p = 0; p < msa->query_length(); ++p) {
      const PSIMsaResidue cell = msa->cells[row][p];
      if (!cell.aligned || cell.residue >= kAminoAcidCodes) continue;
      ++msa->residue_counts[p][cell.residue];
      ++msa->num_matching_seqs[p];
    }
  }
}

// The first aligned cell from either end of a row must hold a letter.
int32_t s_PSIValidateNoFlankingGaps(const _PSIMsa& msa) {
  const auto is_aligned = [](const PSIMsaResidue& cell) { return cell.aligned; };
  for (const bool from_left : {true, false}) {
    for (uint32_t row = 0; row < msa.row_count(); ++row) {
      const std::span cells(msa.cells[row], msa.query_length());
      const PSIMsaResidue* found = nullptr;
      if (from_left) {
        const auto at = std::ranges::find_if(cells, is_aligned);
        if (at != cells.end()) found = &*at;
      } else {
        const auto at = std::find_if(cells.rbegin(), cells.rend(), is_aligned);
        if (at != cells.rend()) found = &*at;
      }
      if (found && found->residue == 0) return from_left ? kPssmStartingGap : kPssmEndingGap;
    }
  }
  return kPssmSuccess;
}

int32_t s_PSIValidateAlignedColumns(const _PSIMsa& msa) {
  for (uint32_t p = 0; p < msa.query_length(); ++p) {
    bool gap = false;
    bool letter = false;
    for (uint32_t row = 0; row < msa.row_count(); ++row) {
      const PSIMsaResidue cell = msa.cells[row][p];
      if (cell.aligned) (cell.residue == 0 ? gap : letter) = true;
    }
    if (!letter) return gap ? kPssmColumnOfGaps : kPssmUnalignedColumn;
  }
  return kPssmSuccess;
}

int32_t s_PSIValidateNoGapsInQuery(const _PSIMsa& msa) {
  for (uint32_t p = 0; p < msa.query_length(); ++p) {
    if (msa.cells[kQueryIndex][p].residue == 0 || msa.query[p] == 0) return kPssmGapInQuery;
  }
  return kPssmSuccess;
}

// Narrows each position's block to the run of aligned columns that the row has around it. A gap at
// an end of the query does not bound a run.
void narrow_blocks(const PSIMsaResidue* cells, std::vector<PSIAlignedBlock>* blocks) {
  const auto length = static_cast<int32_t>(blocks->size());
  int32_t left = -1;
  for (int32_t p = 0; p < length; ++p) {
    if (!cells[p].aligned) continue;
    const bool starts = p == 0 ? cells[p].residue != 0 : !cells[p - 1].aligned;
    if (starts) left = p;
    (*blocks)[p].left = std::max((*blocks)[p].left, left);
  }
  int32_t right = length;
  for (int32_t p = length - 1; p >= 0; --p) {
    if (!cells[p].aligned) continue;
    const bool starts = p == length - 1 ? cells[p].residue != 0 : !cells[p + 1].aligned;
    if (starts) right = p;
    (*blocks)[p].right = std::min((*blocks)[p].right, right);
  }
}

}  // namespace

_PSIMsa::_PSIMsa(const PSIMsa& alignment) : cells(RedundancyPurge(alignment).rows_in_use()) {
  for (uint32_t p = 0; p < query_length(); ++p) query.push_back(cells[kQueryIndex][p].residue);
  _PSIUpdatePositionCounts(this);
}

int32_t _PSIValidateMSA(const _PSIMsa& msa, bool allow_unaligned_columns) {
  int32_t status = s_PSIValidateNoFlankingGaps(msa);
  if (status == kPssmSuccess && !allow_unaligned_columns) {
    status = s_PSIValidateAlignedColumns(msa);
  }
  return status == kPssmSuccess ? s_PSIValidateNoGapsInQuery(msa) : status;
}

void _PSIStructureGroupCustomization(_PSIMsa* msa) {
  std::fill_n(msa->cells[kQueryIndex], msa->query_length(), PSIMsaResidue{});
  _PSIUpdatePositionCounts(msa);
}

std::vector<PSIAlignedBlock> _PSIComputeAlignmentBlocks(const _PSIMsa& msa) {
  const auto length = static_cast<int32_t>(msa.query_length());
  std::vector<PSIAlignedBlock> blocks(length, {-1, length, 0});
  for (uint32_t row = 1; row < msa.row_count(); ++row) narrow_blocks(msa.cells[row], &blocks);

  for (PSIAlignedBlock& block : blocks) block.size = block.right - block.left + 1;
  for (int32_t x = 0; x < length; ++x) {
    if (msa.query[x] != kResidueX) continue;
    for (int32_t p = 0; p < length; ++p) {
      const bool covers = p < x ? blocks[p].right >= x : blocks[p].left >= 0 && blocks[p].left <= x;
      if (msa.query[p] != kResidueX && covers) --blocks[p].size;
    }
  }
  return blocks;
}

}  // namespace quorl
