/*
 * Finds where the words of a packed nucleotide query occur in a packed subject. From the positions
 * given to add_word(), finish() fills cells numbered by up to eight bases and keeps the neighbours
 * of each position, so that copy_hits() drops most chance matches by testing one bit. find() looks
 * up the subject's words at a fixed distance, add_hits() leads each back to the hits that may hold
 * it, and confirms() compares the bases themselves. set_query() and finish() must come before
 * find(), which writes only to the caller's buffers, so threads can share a finished table.
 */
#include "legacy_engine/words/byte_word_table.h"

#include <algorithm>
#include <bit>
#include <tuple>

#include "runtime/threads/workers.h"
#include "search_core/lookup/word_scan.h"

namespace quorl {
namespace {

// The neighbours of a word are kept beside it and compared at once: most hits of a cell are none.
constexpr int32_t kBefore = 3;
constexpr int32_t kBehind = 4;
constexpr int32_t kDifferences = 1 << 2 * (kBefore + kBehind);

constexpr int32_t kMostIndexed = 2;  // bytes

}  // namespace

// A word with its neighbours in one number, and what the scan asks about it.
class ByteWords {
 public:
  // `presence_` is read when this is made. finish() makes one before it sizes `presence_bits_`, so
  // may_occur() must not be called there.
  explicit ByteWords(const ByteWordTable& table)
      : table_(table),
        presence_(table.presence_bits_.data()),
        cell_mask_((1u << 2 * table.cell_bases_) - 1),
        unused_bits_(64 - 2 * (kBefore + table.cell_bases_ + kBehind)) {}

  // From bases that begin with the first neighbour.
  uint32_t word_of(uint64_t bases) const { return static_cast<uint32_t>(bases >> unused_bits_); }
  // Near the start of a sequence some neighbours have no meaning.
  uint32_t word_at(const PackedBases& bases, int32_t position) const {
    // At position 1 two of the three neighbours are missing: the bases are read from 0 on and
    // moved down by 4 bits, so that the cell keeps its usual place.
    const int32_t missing = std::max(kBefore - position, 0);
    return word_of(bases.from(position - kBefore + missing) >> 2 * missing);
  }
  uint32_t cell(uint32_t word) const { return word >> 2 * kBehind & cell_mask_; }
  // From the top, a word holds 3 bases before the cell, the cell and 4 bases behind it. Without
  // the cell 14 bits are left, the lower 8 for those behind.
  uint32_t neighbours(uint32_t word) const {
    constexpr uint32_t kBehindMask = (1 << 2 * kBehind) - 1;
    return (word >> 2 * table_.cell_bases_ & ~kBehindMask) | (word & kBehindMask);
  }

  int32_t longest_chain() const { return table_.longest_chain_; }
  bool may_occur(uint32_t word) const {
    return presence_[cell(word) >> 5] >> (cell(word) & 31) & 1;
  }
  void prefetch(uint32_t word) const { __builtin_prefetch(&table_.words_.bounds[cell(word)]); }
  // The word began a byte behind that place.
  QuorlWordHit* copy_hits(uint32_t word, int32_t s, QuorlWordHit* out) const {
    const std::span<const int32_t> offsets = table_.words_[cell(word)];
    const uint16_t* const neighbours =
        table_.neighbours_.data() + (offsets.data() - table_.words_.offsets.data());
    const uint32_t around = this->neighbours(word);
    for (size_t i = 0; i < offsets.size(); ++i) {
      // Every position is written, but `out` moves on only if the bit of its difference is set, so
      // the next one overwrites a dropped one. There must be room for the whole cell.
      const uint32_t difference = neighbours[i] ^ around;
      *out = {offsets[i], s + kBasesPerByte};
      out += table_.sufficient_[difference >> 5] >> (difference & 31) & 1;
    }
    return out;
  }

 private:
  const ByteWordTable& table_;
  const uint32_t* presence_;
  uint32_t cell_mask_;
  int32_t unused_bits_;
};

ByteWordTable::ByteWordTable(int32_t word_size, bool round_down) : word_size_(word_size) {
  // A match may begin up to 3 bases before a byte border. For a word size of 28, rounded down, (28
  // - 3) / 4 = 6 whole bytes are sure: 24 exact bases, 4 more needed around them and, with cells
  // of 2 bytes, a step of 5.
  const int32_t bytes = (word_size - (round_down ? kBasesPerByte - 1 : 0)) / kBasesPerByte;
  const int32_t cell_bytes = std::min(bytes, kMostIndexed);
  exact_bases_ = bytes * kBasesPerByte;
  indexed_bases_ = (round_down ? cell_bytes : bytes) * kBasesPerByte;
  cell_bases_ = cell_bytes * kBasesPerByte;
  needed_around_ = round_down ? word_size - exact_bases_ : 0;
  // The words in a hit begin at this many successive bytes, so exactly one of them begins at a
  // multiple of the step.
  step_ = bytes - cell_bytes + 1;
}

void ByteWordTable::set_query(std::span<const uint8_t> letters) {
  QuorlSequenceBlk query = {};
  query.sequence = const_cast<uint8_t*>(letters.data());
  query.length = static_cast<int32_t>(letters.size());
  query_ = PackedQuery(&query);
}

void ByteWordTable::finish() {
  const ByteWords words(*this);
  const PackedBases query = query_.bases();
  std::vector<int32_t> positions = added_;
  if (step_ > 1) {
    // A hit may be found by any of its whole words.
    begins_hit_.resize(query.length);
    for (const int32_t position : added_) begins_hit_[position] = true;
    // With a step of 2, a hit at 10 holds the words at 10 and 14. Marking them first lists a word
    // once even if several hits share it.
    std::vector<bool> is_word(query.length);
    for (const int32_t position : added_) {
      for (int32_t i = 0; i < step_; ++i) is_word[position + i * kBasesPerByte] = true;
    }
    positions.clear();
    for (int32_t i = 0; i < query.length; ++i) {
      if (is_word[i]) positions.push_back(i);
    }
  }
  words_ = make_offset_lists(size_t{1} << 2 * cell_bases_, [&](auto add) {
    for (const int32_t position : positions) {
      add(words.cell(words.word_at(query, position)), position);
    }
  });
  longest_chain_ = words_.longest();
  presence_bits_.resize(words_.size() / 32);
  for (size_t cell = 0; cell < words_.size(); ++cell) {
    if (!words_[cell].empty()) presence_bits_[cell / 32] |= 1u << cell % 32;
  }
  if (step_ == 1 && cell_bases_ == 2 * kBasesPerByte) {
    pairs_.emplace();
    for (size_t cell = 0; cell < words_.size(); ++cell) {
      if (words_[cell].empty()) continue;
      pairs_->add(static_cast<uint8_t>(cell >> 8), static_cast<uint8_t>(cell));
    }
    pairs_->finish();
  }
  neighbours_.reserve(words_.offsets.size());
  for (const int32_t position : words_.offsets) {
    neighbours_.push_back(static_cast<uint16_t>(words.neighbours(words.word_at(query, position))));
  }

  // For a word size of 11, rounded down, this is 8 - 8 + 3 = 3, which 2 matching bases before and
  // 1 behind satisfy.
  const int32_t needed = exact_bases_ - cell_bases_ + needed_around_;
  sufficient_.resize(kDifferences / 32);
  for (uint32_t difference = 0; difference < kDifferences; ++difference) {
    // Counts from the bases nearest the cell: the lowest bits of those before, the highest of
    // those behind. Halving drops the odd bit where a base differs in its other bit only.
    const int32_t before = std::min(std::countr_zero(difference >> 2 * kBehind) / 2, kBefore);
    const int32_t behind = std::countl_zero(static_cast<uint8_t>(difference)) / 2;
    // A match through all the neighbours on one side may continue where these bits don't reach, so
    // confirms() has to decide.
    const bool may_go_on = step_ > 1 && (before == kBefore || behind == kBehind);
    if (may_go_on || before + behind >= needed) {
      sufficient_[difference / 32] |= 1u << difference % 32;
    }
  }
}

int32_t ByteWordTable::steps(const PackedBases& subject) const {
  // 100 bases with cells of 8 have 92 / 4 + 1 = 24 words; a step of 5 makes that 23 / 5 + 1 = 5
  // steps, at bytes 0, 5, 10, 15 and 20.
  const int32_t words = (subject.length - cell_bases_) / kBasesPerByte + 1;
  return subject.length < word_size_ ? 0 : (words - 1) / step_ + 1;
}

void ByteWordTable::find(const PackedBases& subject, int32_t first, int32_t count,
                         Hits* hits) const {
  const ByteWords words(*this);
  hits->words.resize(longest_chain_ + HIT_BUFFER_MARGIN);
  QuorlWordHit* const buffer = hits->words.data();
  const int32_t distance = step_ * kBasesPerByte;
  // Each word is read from the byte before it on, which holds its neighbours.
  int32_t next = first * distance - kBasesPerByte;
  const int32_t last = next + (count - 1) * distance;
  // The first word has no byte before it, so it is looked up by itself. `count` isn't asked here
  // and must be at least 1.
  if (next < 0) {
    const uint32_t word = words.word_at(subject, 0);
    const QuorlWordHit* end = buffer;
    if (words.may_occur(word)) end = words.copy_hits(word, next, buffer);
    add_hits(subject, {buffer, end}, &hits->found);
    next += distance;
  }
  if (pairs_) {
    // These are found by their own first bytes.
    const auto copy_hits = [&](int32_t byte, QuorlWordHit* out) {
      const int32_t s = byte * kBasesPerByte;
      return words.copy_hits(words.word_at(subject, s), s - kBasesPerByte, out);
    };
    const int32_t last_byte = last / kBasesPerByte + 1;
    for (int32_t byte = next / kBasesPerByte + 1; byte <= last_byte;) {
      const int32_t found =
          scan_byte_pairs(*pairs_, subject, last_byte, copy_hits, longest_chain_, buffer,
                          static_cast<int32_t>(hits->words.size()), &byte);
      add_hits(subject, {buffer, static_cast<size_t>(found)}, &hits->found);
    }
    return;
  }
  while (next <= last) {
    const int32_t found = scan_packed<1, true>(
        words, subject, {next, last, distance}, false,
        [&](uint64_t bases, int32_t) {
          // Four bases precede the word but only three are kept as neighbours, so the first is
          // shifted out.
          return words.word_of(bases << 2 * (kBasesPerByte - kBefore));
        },
        buffer, static_cast<int32_t>(hits->words.size()), &next);
    add_hits(subject, {buffer, static_cast<size_t>(found)}, &hits->found);
  }
}

void ByteWordTable::visit_hits(
    const PackedBases& subject, int32_t threads, std::vector<Hits>* parts,
    const std::function<void(std::span<const QuorlWordHit>)>& visit) const {
  constexpr int32_t kFewestSteps = 64;
  constexpr int32_t kMostSteps = 1 << 15;
  constexpr int32_t kMostWords = 1 << 19;
  constexpr int32_t kPartsPerThread = 8;  // before all threads wait for the visits
  const int32_t steps = this->steps(subject);
  // Long chains make small parts: a longest one of 1023 gives 2^19 / 1024 = 512 steps, one of 15
  // or less the full 32768.
  const int32_t part = std::clamp(kMostWords / (longest_chain_ + 1), kFewestSteps, kMostSteps);
  const size_t most_parts = threads == 1 ? 1 : size_t{kPartsPerThread} * threads;
  parts->resize(std::max(parts->size(), most_parts));
  for (int32_t first = 0; first < steps;) {
    const size_t count = std::min<size_t>(most_parts, (steps - first - 1) / part + 1);
    share_work(threads, count, [&](size_t i) {
      const int32_t begin = first + static_cast<int32_t>(i) * part;
      Hits& hits = (*parts)[i];
      hits.found.clear();
      find(subject, begin, std::min(part, steps - begin), &hits);
    });
    for (size_t i = 0; i < count; ++i) visit((*parts)[i].found);
    first += static_cast<int32_t>(count) * part;
  }
}

// From words to the hits that they lie in.
void ByteWordTable::add_hits(const PackedBases& subject, std::span<const QuorlWordHit> words,
                             std::vector<QuorlWordHit>* hits) const {
  if (step_ == 1) {
    for (const QuorlWordHit& word : words) {
      if (confirms(subject, word)) hits->push_back(word);
    }
    return;
  }
  const auto by_place = [](const QuorlWordHit& a, const QuorlWordHit& b) {
    return std::tie(a.subject_offset, a.query_offset) < std::tie(b.subject_offset, b.query_offset);
  };
  for (size_t i = 0; i < words.size();) {
    const int32_t s = words[i].subject_offset;
    const auto begin = static_cast<ptrdiff_t>(hits->size());
    for (; i < words.size() && words[i].subject_offset == s; ++i) {
      const int32_t q = words[i].query_offset;
      // The word may be the last one in its hit: with a step of 5, beginnings 0 to 16 bases back
      // are tried, but none before the start of either sequence.
      const int32_t most_back = std::min({q, s, (step_ - 1) * kBasesPerByte});
      for (int32_t back = 0; back <= most_back; back += kBasesPerByte) {
        const QuorlWordHit hit = {q - back, s - back};
        if (begins_hit_[hit.query_offset] && confirms(subject, hit)) hits->push_back(hit);
      }
    }
    // With a step of 5, hits from a word at s begin from s - 16 to s, and those from the next word
    // at s + 4 or later. So sorting each group by itself puts all of them in order.
    std::sort(hits->begin() + begin, hits->end(), by_place);
  }
}

bool ByteWordTable::confirms(const PackedBases& subject, const QuorlWordHit& hit) const {
  const auto [q, s] = hit;
  const PackedBases query = query_.bases(), unmatchable = query_.ambiguous();
  const int32_t room = std::min(query.length - q, subject.length - s);
  // Negative if the exact bases don't all match or a sequence ends within them. Around them at
  // most 3 bases before and 4 behind are counted.
  const int32_t behind =
      matches_after(query, unmatchable, subject, q, s, std::min(exact_bases_ + kBehind, room)) -
      exact_bases_;
  if (behind < 0) return false;
  const int32_t before =
      matches_before(query, unmatchable, subject, q, s, std::min({kBefore, q, s}));
  return before + behind >= needed_around_;
}

}  // namespace quorl
