/*
 * Joins the letters of query contexts into one row, with sentinels between them, and builds the
 * table from word cells to offsets in that row. A context is added first, then its scores and
 * words, which refer to the latest context. `keep_only` has to come before the cells that it
 * should filter. `append` copies the letters and scores of another table but only points to its
 * words, so that table must stay alive and unfinished until `finish` has read them. Scans and
 * `context_of` need a finished table.
 */
#include "legacy_engine/words/protein_table.h"

#include <algorithm>
#include <memory>

#include "search_core/engine/options.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/lookup/protein_scan.h"

namespace quorl {
namespace {

constexpr size_t kLongestNarrow = 65534;  // row whose offsets can be counted in narrow cells
constexpr int32_t kMostRepeats = 2;
constexpr size_t kUsualCells = 32;  // of one word: room for more than most have
constexpr size_t kByteMargin = ShortRowScores::kMargin / 2;  // pairs of rows

// Takes the contents out of the table that the core engine allocates; the emptied shell is then
// deleted.
QuorlAaLookupTable empty_table(int32_t word_length) {
  LookupTableOptions options = {};
  options.word_size = word_length;
  const std::unique_ptr<QuorlAaLookupTable> table(QuorlAaLookupTableNew(&options));
  return std::move(*table);
}

}  // namespace

ProteinTable::ProteinTable(int32_t word_length) : table_(empty_table(word_length)) {}

bool ProteinTable::begin_stretch(size_t length, int32_t window) {
  constexpr size_t kLongestRow = 1 << 30;
  // At least `window` sentinels separate two contexts, so their words lie too far apart to pair up
  // as two hits. After 100 letters and with a window of 40 the next context starts at 140. One
  // sentinel remains even without a window.
  const size_t start = contexts_.empty() ? 0 : letters_.size() + std::max(window, 1);
  // Offsets are kept as int32_t. On failure nothing has changed yet.
  if (start + length > kLongestRow) return false;
  letters_.resize(start, kProtSentinel);
  return true;
}

bool ProteinTable::add_context(int32_t number, std::span<const uint8_t> letters, int32_t window) {
  if (!begin_stretch(letters.size(), window)) return false;
  contexts_.push_back({number, static_cast<int32_t>(letters_.size())});
  letters_.insert(letters_.end(), letters.begin(), letters.end());
  words_.reserve(letters_.size());
  word_cells_.reserve(word_cells_.size() + kUsualCells * letters.size());
  return true;
}

bool ProteinTable::append(const ProteinTable& other, int32_t number, int32_t window) {
  if (!begin_stretch(other.letters_.size(), window)) return false;
  const auto start = static_cast<int32_t>(letters_.size());
  appended_.push_back({&other, start});
  for (const Context& context : other.contexts_) {
    // The contexts of the other table get consecutive numbers from `number` on.
    contexts_.push_back({number++, start + context.start});
  }
  letters_.insert(letters_.end(), other.letters_.begin(), other.letters_.end());
  if (!other.rows_.empty()) {
    rows_.reserve(letters_.capacity());
    // Rows must stay in step with the letters, so the gap and earlier letters without scores get
    // sentinel rows.
    rows_.resize(start, PositionRow::sentinel());
    rows_.insert(rows_.end(), other.rows_.begin(), other.rows_.end());
  }
  return true;
}

void ProteinTable::reserve(size_t letters) { letters_.reserve(letters); }

// Gives scores to the latest context. The first resize fills up to its start and the last one to
// the end of the letters, which leaves one row for each letter.
void ProteinTable::add_position_scores(const SQuorlScoreMatrix& scores) {
  rows_.resize(contexts_.back().start, PositionRow::sentinel());
  for (size_t i = 0; i < scores.row_count(); ++i) {
    PositionRow& row = rows_.emplace_back();
    std::transform(scores[i], scores[i] + std::size(row.scores), row.scores,
                   [](int32_t score) { return static_cast<int16_t>(std::min(score, kScoreMax)); });
  }
  rows_.resize(letters_.size(), PositionRow::sentinel());
}

void ProteinTable::keep_only(std::span<const uint8_t* const> words) {
  // Once this is filled, words that aren't in the list are dropped. An empty list drops them all,
  // whereas without a call all are kept.
  repeats_.assign(table_.backbone_size, 0);
  for (const uint8_t* word : words) {
    size_t cell = 0;
    for (int32_t i = 0; i < table_.word_length; ++i) cell = cell << table_.charsize | word[i];
    ++repeats_[cell];
  }
}

// Returns a range of indices, which stay valid while `word_cells_` grows. It is empty when no cell
// passes the filter.
ProteinTable::Cells ProteinTable::add_cells(std::span<const CellNumber> cells) {
  const auto begin = static_cast<int32_t>(word_cells_.size());
  if (repeats_.empty()) {
    word_cells_.insert(word_cells_.end(), cells.begin(), cells.end());
  } else {
    std::ranges::copy_if(cells, std::back_inserter(word_cells_),
                         [this](CellNumber cell) { return repeats_[cell] > 0; });
  }
  return {begin, static_cast<int32_t>(word_cells_.size())};
}

void ProteinTable::add_word(int32_t position, const Cells& cells) {
  words_.push_back({contexts_.back().start + position, cells});
}

void ProteinTable::finish() {
  const auto add_words = [this](const ProteinTable& table, int32_t start, auto add) {
    for (const auto& [offset, cells] : table.words_) {
      for (int32_t i = cells.begin; i < cells.end; ++i) {
        const CellNumber cell = table.word_cells_[i];
        // A word that was listed five times enters its offsets twice, and `missing_hits` accounts
        // for the other three.
        const int32_t times = repeats_.empty() ? 1 : std::min(repeats_[cell], kMostRepeats);
        for (int32_t k = 0; k < times; ++k) add(cell, start + offset);
      }
    }
  };
  const auto add_all = [&](auto add) {
    add_words(*this, 0, add);
    for (const auto& [table, start] : appended_) add_words(*table, start, add);
  };
  const size_t repeats = repeats_.empty() ? 1 : kMostRepeats;
  // With repeats a cell may hold each offset twice, so the limit is halved. 40000 letters fit
  // narrow cells without repeats but need wide ones with them.
  const bool narrow = letters_.size() <= kLongestNarrow / repeats;
  table_.cell_width = narrow ? eNarrowCells : eWideCells;
  const auto fill = [&]<class Cell>(AaBackbone<Cell>* backbone) {
    static_cast<BasicOffsetLists<typename Cell::Offset>&>(*backbone) =
        make_offset_lists<typename Cell::Offset>(table_.backbone_size, add_all);
  };
  narrow ? fill(&table_.narrow) : fill(&table_.wide);
  QuorlAaLookupFinalize(&table_);
  // The routine is chosen by the finished table, so this comes after the cells are filled.
  table_.scan_routine = QuorlChooseProteinScanSubject(table_);
  // From here on this table has no words to give to one that it is appended to.
  words_ = {};
  word_cells_ = {};
  appended_ = {};
  make_byte_rows();
  find_nearest_contexts();
}

void ProteinTable::make_byte_rows() {
  if (rows_.empty()) return;
  ByteRows lowest;
  std::ranges::fill(lowest.scores, INT8_MIN);
  byte_rows_.assign(rows_.size() / 2 + 1 + ShortRowScores::kMargin, lowest);
  // The margin in front, like the one behind, keeps the lowest score.
  int8_t* to = byte_rows_[kByteMargin].scores;
  int16_t highest = 0;
  for (const PositionRow& row : rows_) {
    for (int32_t i = 0; i < ShortRowScores::kStride - 1; ++i) {
      highest = std::max(highest, row.scores[i]);
      // A score of -300 becomes -128. One above 127 would be cut too, but `highest` takes the full
      // value.
      to[i] = static_cast<int8_t>(std::clamp<int16_t>(row.scores[i], INT8_MIN, INT8_MAX));
    }
    to += ShortRowScores::kStride;
  }
  // Scores too high for bytes would be wrong, so `position_scores` then offers only the wide rows.
  if (highest > ShortRowScores::kHighestByte) byte_rows_.clear();
}

ShortRowScores ProteinTable::position_scores() const {
  return {rows_.data()->scores, byte_rows_.empty() ? nullptr : byte_rows_[kByteMargin].scores};
}

// Three offsets of a word with five repeats are listed as six hits. Half of them times the three
// further repeats gives 9, and 6 + 9 = 15 = 3 * 5.
int64_t ProteinTable::missing_hits(size_t cell) const {
  if (repeats_[cell] <= kMostRepeats) return 0;
  int64_t hits = 0;
  visit_offsets(cell, [&](int32_t) { ++hits; });
  return hits / kMostRepeats * (repeats_[cell] - kMostRepeats);
}

void ProteinTable::find_nearest_contexts() {
  int32_t context = 0;
  // The end is included, so that an offset equal to the number of letters finds an entry too.
  for (size_t offset = 0; offset <= letters_.size(); offset += kContextStep) {
    context = context_from(context, static_cast<int32_t>(offset));
    nearest_contexts_.push_back(context);
  }
}

// Only goes forward, so `context` must not lie behind the offset. An offset in a gap belongs to
// the context before it.
int32_t ProteinTable::context_from(int32_t context, int32_t offset) const {
  const auto last = static_cast<int32_t>(contexts_.size()) - 1;
  while (context < last && contexts_[context + 1].start <= offset) ++context;
  return context;
}

// Starts at the entry for the step that holds the offset and passes only contexts that begin
// within this step. With a step of 64, offset 200 would start from the context of offset 192.
const ProteinTable::Context& ProteinTable::context_of(int32_t offset) const {
  return contexts_[context_from(nearest_contexts_[offset / kContextStep], offset)];
}

}  // namespace quorl
