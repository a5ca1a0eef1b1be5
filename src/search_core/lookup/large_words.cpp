/*
 * Builds the table of where the words of a nucleotide query begin, contiguous or picked by
 * templates, along with the presence bits that rule out most other words early. visit_windows()
 * slides over the query, and fill() makes offset lists of what it yields. Where subject indexes
 * suit the query, only a bitmap of word starts is made at first, and fill_late() must run before
 * the lists are used. count_hits() adds the flanks of the offsets once enough hits have come in.
 */
#include "search_core/lookup/large_words.h"

#include <algorithm>
#include <memory>
#include <new>

#include "runtime/threads/workers.h"
#include "search_core/engine/locations.h"
#include "search_core/engine/options.h"
#include "search_core/lookup/subject_index.h"

namespace quorl {
namespace {

// The presence bits stay small enough for the cache. Tables with very few words, or so many that
// most bits are set, do with half of them.
constexpr int32_t kMostPresenceWords = 32768;
constexpr int32_t kFewEntries = 15000;
constexpr int32_t kManyEntries = 800000;

// Calls visit(window, start) for all windows of `length` bases without ambiguity code that lie in
// a range of at least `shortest` bases and begin in `part`.
template <class Visit>
void visit_windows(const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges, int32_t shortest,
                   int32_t length, const SSeqRange& part, const Visit& visit) {
  // `length` may be 31 at most, since a shift by 64 bits is undefined.
  const uint64_t mask = (uint64_t{1} << 2 * length) - 1;
  for (const QuorlSeqLoc* loc = ranges; loc; loc = loc->next) {
    if (loc->range.right - loc->range.left + 1 < shortest) continue;
    const int32_t from = std::max(loc->range.left, part.left);
    // Reads on behind the part, so that a window beginning at its last base is completed. With
    // length 12 and a part from 0 to 999, bases up to 1010 are read; the next part starts with
    // window 1000, so none is visited twice or left out.
    const int32_t to = std::min(loc->range.right, part.right + length - 1);
    uint64_t window = 0;
    int32_t usable = 0;
    for (int32_t i = from; i <= to; ++i) {
      const uint8_t base = query->sequence[i];
      // An ambiguity code starts the count anew. Its bits do enter the window, but they have been
      // shifted out by the time `length` usable bases have followed.
      usable = base <= 3 ? usable + 1 : 0;
      window = (window << 2 | (base & 3)) & mask;
      if (usable >= length) visit(window, i - length + 1);
    }
  }
}

// Indexes the words that visit_words(part, visit) gives as visit(word, start).
template <class VisitWords>
void fill(const WordParts& parts, const VisitWords& visit_words, int32_t template_number,
          QuorlQGLookupTable* table) {
  SparseOffsetLists& offsets = table->offsets[template_number];
  offsets = SparseOffsetLists(table->hash_size, parts, visit_words);
  // All templates mark the same bits, so these need their size and shift before the first call.
  offsets.numbers.mark(&table->presence_bits, table->presence_shift);
  // A sum, because one place of the subject can have hits from both templates.
  table->longest_chain += offsets.offsets.longest();
}

void s_FillContigQGTable(const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges,
                         QuorlQGLookupTable* table) {
  const WordParts parts(query->length);
  const auto visit_words = [&](const SSeqRange& part, const auto& visit) {
    // The table's words may be shorter than the full word. A range that cannot hold a full one is
    // left out, though it might hold a shorter one.
    visit_windows(
        query, ranges, table->word_length, table->table_word_length, part,
        [&](uint64_t window, int32_t start) { visit(static_cast<uint32_t>(window), start); });
  };
  if (!table->subject_indexes) return fill(parts, visit_words, 0, table);
  table->word_starts.resize(query->length / 8 + 1);
  share_work(parts.threads(), parts.count(), [&](size_t part) {
    uint8_t* const starts = table->word_starts.data();
    // Start 13 sets bit 5 of byte 1. Threads write here without a lock, so parts must not meet
    // within a byte.
    visit_words(parts[part], [&](uint32_t, int32_t start) { starts[start / 8] |= 1 << start % 8; });
  });
}

void s_FillDiscQGTable(const QuorlSequenceBlk* query, const QuorlSeqLoc* ranges,
                       QuorlQGLookupTable* table) {
  for (int32_t i = 0; i < 1 + table->two_templates; ++i) {
    with_template(table->template_type + i, [&](auto word_of) {
      const auto visit_words = [&](const SSeqRange& part, const auto& visit) {
        visit_windows(query, ranges, 0, table->template_length, part,
                      [&](uint64_t window, int32_t start) { visit(word_of(window), start); });
      };
      fill(WordParts(query->length), visit_words, i, table);
    });
  }
}

}  // namespace

int32_t s_GetDiscTemplateType(int32_t word_size, int32_t template_length, int32_t template_option) {
  for (int32_t type = 1; type <= kTemplateTypes; ++type) {
    const WordTemplate& candidate = kWordTemplates[type];
    // Odd types are the coding ones. Option 1 asks for an even type, any other for an odd one;
    // with option 2 the table then uses that type and the next.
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
                                          int32_t approx_table_entries, int32_t lut_width,
                                          SubjectIndexes* subject_indexes) {
  auto table = std::make_unique<QuorlQGLookupTable>();
  set_up_nucleotide_table(query, lookup_segments, lookup_options, query_options, lut_width,
                          table.get());
  if (lookup_options->template_length > 0) {
    table->discontiguous = true;
    table->scan_step = 1;
    table->template_length = lookup_options->template_length;
    table->template_type = s_GetDiscTemplateType(table->word_length, table->template_length,
                                                 lookup_options->template_type);
    // No template has this word size and length; the unfinished table is freed on return.
    if (table->template_type == 0) return nullptr;
    table->two_templates = lookup_options->template_type == 2;
  }
  table->hash_size = 1 << 2 * lut_width;
  // For a width of 12 there are 16777216 words, which would need 524288 numbers of 32 bits; the
  // limit leaves 32768. The shift is then 9, so each number stands for 512 words and each bit for
  // 16 of them.
  int32_t presence_words = std::min(table->hash_size / 32, kMostPresenceWords);
  if (approx_table_entries <= kFewEntries || approx_table_entries >= kManyEntries) {
    presence_words /= 2;
  }
  table->presence_bits.resize(presence_words);
  table->presence_shift = ilog2(table->hash_size / presence_words);

  if (table->discontiguous) {
    s_FillDiscQGTable(query, lookup_segments, table.get());
  } else {
    // Has to be settled before the table is filled, as s_FillContigQGTable() goes by it to put off
    // the lists.
    if (subject_indexes && subject_indexes->suit(query->length, table->scan_step)) {
      table->subject_indexes = subject_indexes;
    }
    s_FillContigQGTable(query, lookup_segments, table.get());
  }
  return table.release();
}

// May be called by several threads: the first fills the lists while the others wait. Without
// subject indexes they have been there from the start. The words are read from the packed query at
// the marked starts, so the original query is not needed any more.
void fill_late(QuorlQGLookupTable* table) {
  if (!table->subject_indexes) return;
  std::call_once(table->filled_late, [&] {
    const auto visit_words = [&](const SSeqRange& part, const auto& visit) {
      for (int32_t i = part.left; i <= part.right; ++i) {
        if (table->starts_word(i)) visit(table->word_at(i), i);
      }
    };
    fill(WordParts(table->packed_query.bases().length), visit_words, 0, table);
  });
}

void count_hits(QuorlQGLookupTable* table, int64_t count) {
  const UnclearedVector<int32_t>& offsets = table->offsets[0].offsets.offsets;
  // An offset's flanks take as long to make as a few hits to go on without them.
  const auto enough = static_cast<int64_t>(offsets.size() / 4);
  const int64_t before = table->hits.fetch_add(count);
  // Only the call that crosses the limit goes on. With 4000 offsets the limit is 1000, so adding
  // 200 to 900 makes the flanks, and later calls return here. With fewer than four offsets the
  // limit is 0 and they are never made. Nor is there a second try when memory runs out.
  if (before >= enough || before + count < enough) return;
  try {
    table->made_flanks = std::make_unique<const ListedFlanks>(table->packed_query, offsets,
                                                              table->table_word_length);
    // Set last, when the flanks are complete; made_flanks keeps owning them.
    table->flanks = table->made_flanks.get();
  } catch (const std::bad_alloc&) {
    // The search goes on without them.
  }
}

QuorlQGLookupTable* QuorlQGLookupTableDestruct(QuorlQGLookupTable* table) {
  delete table;
  return nullptr;
}

}  // namespace quorl
