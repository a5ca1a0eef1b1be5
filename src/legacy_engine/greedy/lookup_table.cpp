/*
 * Builds the table of query words that a greedy search looks up in its subjects, and leaves it in
 * the search's parameters. The word length follows from the word size wanted, or from the template
 * if there is one. Words that are too frequent are taken out before the scan routine is chosen.
 */
#include "legacy_engine/greedy/lookup_table.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/greedy/parameters.h"
#include "runtime/errors/error_post.h"
#include "search_core/engine/locations.h"
#include "search_core/engine/options.h"
#include "search_core/lookup/large_words.h"
#include "search_core/lookup/nucleotide_scan.h"

namespace quorl {

namespace {

constexpr int32_t kShortWord = 8, kLongWord = 12;  // bases in a row that are looked up
constexpr int32_t kTemplateEnd = 16;  // the base of a template's window that its hits name

// Words that stand at more positions than the user wants are left out.
class FrequentWords {
 public:
  FrequentWords(QuorlQGLookupTable* table, int32_t most)
      : table_(*table),
        most_(static_cast<size_t>(most)),
        // A word of 12 bases is frequent when it is with one of two templates; those of 11 bases
        // count for each template on their own.
        templates_share_words_(table->two_templates && table->word_length == kLongWord) {}

  // Removes the lists of frequent words in place. The words keep their numbers and merely end up
  // with empty lists, so whatever leads from a word to its number stays valid.
  void leave_out() {
    // All templates are examined before any list is changed, because find can also read the lists
    // of the other template.
    std::vector<bool> frequent[2];
    for (int32_t i = 0; i <= table_.two_templates; ++i) frequent[i] = find(i);
    if (count_ == 0) return;
    const int32_t length = table_.discontiguous ? kLongWord : table_.table_word_length;
    post_error("lookup", SEV_WARNING, 0, 0, "Masked %d %dmers", count_, length);
    // Worked out anew from what is left, as the sum of the longest lists of the templates.
    table_.longest_chain = 0;
    for (int32_t i = 0; i <= table_.two_templates; ++i) {
      OffsetLists& lists = table_.offsets[i].offsets;
      // An entry is the end of its list and the start of the next. With ends 2, 5 and 6 and the
      // second word frequent, the third list moves from place 5 to place 2, and the ends become 2,
      // 2 and 3.
      int32_t* const ends = lists.bounds.data() + 1;
      int32_t begin = 0, kept = 0;
      for (size_t word = 0; word < lists.size(); ++word) {
        // Reads the old end before it is overwritten below; begin then holds the old start of the
        // next list.
        const auto first = lists.offsets.begin() + std::exchange(begin, ends[word]);
        if (!frequent[i][word]) {
          kept = int32_t(
              std::copy(first, lists.offsets.begin() + begin, lists.offsets.begin() + kept) -
              lists.offsets.begin());
        }
        ends[word] = kept;
      }
      table_.longest_chain += lists.longest();
    }
  }

 private:
  // The frequent words of one template, by their place in its lists.
  std::vector<bool> find(int32_t i) {
    const OffsetLists& lists = table_.offsets[i].offsets;
    std::vector<bool> frequent(lists.size());
    for (size_t number = 0; number < lists.size(); ++number) {
      // A list knows its number but not its word, so the word is read back from the query at the
      // first position listed. This needs lists that are not empty.
      const uint32_t word = word_at(lists[number].front(), i);
      size_t count = lists[number].size();
      const SparseOffsetLists& others = table_.offsets[1 - i];
      // With a limit of 5, a word found 3 times with one template and 9 times with the other is
      // frequent in both.
      if (templates_share_words_) count = std::max(count, others[word].size());
      if (count <= most_) continue;
      frequent[number] = true;
      // Such a word is left out of both templates but counted and reported once, with the first.
      const bool is_counted = templates_share_words_ && i == 1 && !table_.offsets[0][word].empty();
      if (is_counted) continue;
      ++count_;
      // Words of 11 bases fill bits 0 to 21, so this bit is free to mark those of the second
      // template in the messages.
      constexpr uint32_t kSecondTemplate = 1 << 23;
      const bool marked = i == 1 && !templates_share_words_;
      post_error("lookup", SEV_WARNING, 0, 0, "%lx - %d",
                 static_cast<unsigned long>(marked ? word | kSecondTemplate : word),
                 static_cast<int>(count));
    }
    return frequent;
  }

  // The packed bases take two bits each, the first one highest. For 12 bases a shift by 64 - 24 =
  // 40 leaves just the word. With a template the whole window is cut out first, and the template
  // then picks its bases from it.
  uint32_t word_at(int32_t position, int32_t i) const {
    const uint64_t bases = table_.packed_query.bases().from(position);
    if (!table_.discontiguous) {
      return static_cast<uint32_t>(bases >> (64 - 2 * table_.table_word_length));
    }
    return with_template(table_.template_type + i, [&](auto word_of) {
      return word_of(bases >> (64 - 2 * table_.template_length));
    });
  }

  QuorlQGLookupTable& table_;
  const size_t most_;
  const bool templates_share_words_;
  int32_t count_ = 0;
};

}  // namespace

// The packed query belongs to the lookup table, so the reference lives as long as words does.
const PackedQuery& QgreedyLookupTable::query() const {
  return lookup_table<QuorlQGLookupTable>(words.get())->packed_query;
}

// Gives false if the word table can't be made. The parameters are set at the very end, so a
// failure leaves them as they were.
bool QgreedyBuildLookupTable(QuorlSearchBlk* search) {
  QgreedyParameterBlk& parameters = *search->parameters.greedy_params;
  const QUORLContext& queries = search->contexts[search->first_context];
  // Borrows the letters of the context, which keeps them.
  QuorlSequenceBlk query = {};
  query.sequence = const_cast<uint8_t*>(queries.query->sequence);  // is only read
  query.length = queries.query->length;

  QuorlSeqLoc* indexed = nullptr;
  QuorlSeqLoc* last = nullptr;
  for (const SSeqRange& range : queries.indexed) {
    // The first range sets the head of the list; later ones are added behind the last node, which
    // saves walking the list each time.
    last = QuorlSeqLocNew(last ? &last : &indexed, range.left, range.right);
  }
  // Frees the ranges on each way out, the early return included.
  const Owned<QuorlSeqLoc, QuorlSeqLocFree> owned_ranges(indexed);

  // A match of the word size has so many bases in whole bytes of the subject.
  auto table = std::make_unique<QgreedyLookupTable>();
  table->needed_bases = ((parameters.word_size - 3) / kBasesPerByte + 1) * kBasesPerByte;
  table->matched_bases = table->needed_bases > kShortWord ? kLongWord : kShortWord;
  const bool discontiguous = parameters.template_length > 0;
  table->window = discontiguous ? kTemplateEnd : table->matched_bases;

  LookupTableOptions options = {};
  // With a template the word size is the number of bases that it picks. Otherwise the words looked
  // up can be shorter than the match wanted.
  options.word_size = discontiguous ? parameters.word_size : table->matched_bases;
  options.template_length = parameters.template_length;
  options.template_type = parameters.template_kind;
  QuorlQGLookupTable* words = QuorlQGLookupTableNew(&query, indexed, &options, nullptr,
                                                    query.length, options.word_size, nullptr);
  if (!words) return false;
  // Steps through the subject by whole bytes, so that words are read at byte boundaries without
  // shifting.
  if (!discontiguous) words->scan_step = kBasesPerByte;
  // A limit of 0 or less keeps all words.
  if (parameters.max_word_positions > 0) {
    FrequentWords(words, parameters.max_word_positions).leave_out();
  }
  table->words.reset(new LookupTableWrap{eLargeWordNaTable, words, nullptr});
  // Chosen last, when the step and the lists are final.
  words->scan_routine = QuorlChooseNucleotideScanSubject(table->words.get());
  parameters.words = std::move(table);
  return true;
}

}  // namespace quorl
