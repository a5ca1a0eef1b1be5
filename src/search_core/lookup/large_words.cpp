#include "search_core/lookup/large_words.h"

#include <algorithm>

#include "search_core/engine/options.h"
#include "search_core/mask/mask_locations.h"

namespace quorl {
namespace {

// The presence bits stay small enough for the cache. Tables with very few words, or so many that
// most bits are set, do with half of them.
constexpr int32_t kMostPresenceWords = 32768;
constexpr int32_t kFewEntries = 15000;
constexpr int32_t kManyEntries = 800000;

// Counts how often words recur. Groups of words share a counter, which bounds the longest chain of
// any of them closely enough.
class ChainCounter {
 public:
  explicit ChainCounter(int32_t words) : counts_(words / kGroup + 1) {}
  void add(uint32_t word) { ++counts_[word / kGroup]; }
  int32_t longest() const { return *std::max_element(counts_.begin(), counts_.end()) + 1; }

 private:
  static constexpr int32_t kGroup = 2048;
  std::vector<int32_t> counts_;
};

// Adds words to the chains of one template, and to the presence bits.
class WordAdder {
 public:
  WordAdder(QuorlQGLookupTable* table, int32_t template_number, int32_t query_length)
      : table_(*table), chains_(table->chains[template_number]), recurring_(table->hash_size) {
    chains_ = WordChains(table->hash_size, query_length);
  }
  ~WordAdder() { table_.longest_chain += recurring_.longest(); }

  void add(uint32_t word, int32_t start) {
    if (chains_.first(word) != 0) recurring_.add(word);
    table_.presence_bits[word >> table_.presence_shift] |= 1u << (word & 31);
    chains_.add(word, start);
  }

 private:
  QuorlQGLookupTable& table_;
  WordChains& chains_;
  ChainCounter recurring_;
};

// Calls visit(window, start) for all windows of `length` bases without ambiguity code that lie in
// a range of at least `shortest` bases.
template <class Visit>
void visit_windows(const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges, int32_t shortest,
                   int32_t length, const Visit& visit) {
  const uint64_t mask = (uint64_t{1} << 2 * length) - 1;
  for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
    const auto [from, to] = loc->range;
    if (to - from + 1 < shortest) continue;
    uint64_t window = 0;
    int32_t usable = 0;
    for (int32_t i = from; i <= to; ++i) {
      const uint8_t base = query->sequence[i];
      usable = base <= 3 ? usable + 1 : 0;
      window = (window << 2 | (base & 3)) & mask;
      if (usable >= length) visit(window, i - length + 1);
    }
  }
}

void s_FillContigQGTable(const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges,
                         QuorlQGLookupTable* table) {
  WordAdder words(table, 0, query->length);
  visit_windows(
      query, ranges, table->word_length, table->table_word_length,
      [&](uint64_t window, int32_t start) { words.add(static_cast<uint32_t>(window), start); });
}

void s_FillDiscQGTable(const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges,
                       QuorlQGLookupTable* table) {
  for (int32_t i = 0; i < 1 + table->two_templates; ++i) {
    WordAdder words(table, i, query->length);
    with_template(table->template_type + i, [&](auto template_word) {
      visit_windows(query, ranges, 0, table->template_length, [&](uint64_t window, int32_t start) {
        words.add(template_word(window), start);
      });
    });
  }
}

}  // namespace

WordChains::WordChains(size_t words, size_t query_length)
    : word_heads_(static_cast<int32_t*>(std::calloc(words, sizeof(int32_t)))),
      next_position_(query_length + 1) {
  if (!word_heads_) throw std::bad_alloc();
}

int32_t s_GetDiscTemplateType(int32_t word_size, int32_t template_length, int32_t template_option) {
  for (int32_t type = 1; type <= kTemplateTypes; ++type) {
    const WordTemplate& candidate = kWordTemplates[type];
    const bool coding = type % 2 == 1;
    if (candidate.word_size == word_size && candidate.length == template_length &&
        coding == (template_option != 1)) {
      return type;
    }
  }
  return 0;
}

QuorlQGLookupTable* QuorlQGLookupTableNew(const QuorlSequenceBlk* query,
                                          const QuorlSeqLoc* lookup_segments,
                                          const LookupTableOptions* lookup_options,
                                          const QuorlQuerySetUpOptions* query_options,
                                          int32_t approx_table_entries, int32_t lut_width) {
  auto table = std::make_unique<QuorlQGLookupTable>();
  set_up_nucleotide_table(query, lookup_segments, lookup_options, query_options, lut_width,
                          table.get());
  table->hash_size = 1 << 2 * lut_width;
  int32_t presence_words = std::min(table->hash_size / 32, kMostPresenceWords);
  if (approx_table_entries <= kFewEntries || approx_table_entries >= kManyEntries) {
    presence_words /= 2;
  }
  table->presence_bits.resize(presence_words);
  table->presence_shift = ilog2(table->hash_size / presence_words);

  if (lookup_options->template_length > 0) {
    table->discontiguous = true;
    table->scan_step = 1;
    table->template_length = lookup_options->template_length;
    table->template_type = s_GetDiscTemplateType(table->word_length, table->template_length,
                                                 lookup_options->template_type);
    if (table->template_type == 0) return nullptr;
    table->two_templates = lookup_options->template_type == 2;
    s_FillDiscQGTable(query, lookup_segments, table.get());
  } else {
    s_FillContigQGTable(query, lookup_segments, table.get());
  }
  return table.release();
}

QuorlQGLookupTable* QuorlQGLookupTableDestruct(QuorlQGLookupTable* table) {
  delete table;
  return nullptr;
}

}  // namespace quorl
