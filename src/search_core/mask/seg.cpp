#include "search_core/mask/seg.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <optional>

#include "search_core/engine/locations.h"
#include "search_core/engine/memory.h"

namespace quorl {
namespace {

constexpr int kMaxAlphabet = 20;

// Logarithms of factorials in millionths: the filter's own table has six decimals, and trimming
// compares sums of its entries.
class FactorialLogarithms {
 public:
  explicit FactorialLogarithms(int32_t highest) : millionths_(highest + 1) {
    long double sum = 0;
    for (int32_t n = 2; n <= std::min(highest, kHighestSummed); ++n) {
      sum += std::log(static_cast<long double>(n));
      millionths_[n] = std::llround(sum * 1000000);
    }
    for (int32_t n = kHighestSummed + 1; n <= highest; ++n) {  // Stirling's formula
      millionths_[n] = std::llround(((n + 0.5) * std::log(n) - n + 0.9189385332) * 1000000);
    }
  }
  int64_t millionths(int32_t n) const { return millionths_[n]; }
  int64_t step(int32_t n) const { return millionths_[n] - millionths_[n - 1]; }  // from n - 1
  double operator[](int32_t n) const { return static_cast<double>(millionths_[n]) / 1000000; }

  static constexpr int32_t kHighestSummed = 10000;

 private:
  std::vector<int64_t> millionths_;
};

// Those for stretches of up to `longest` letters, at most 10000. Most are short, and the whole
// table takes longer to make than a small search.
const FactorialLogarithms& kept_logarithms(int32_t longest) {
  // Never destroyed: a fatal message ends the program while other threads still search.
  constexpr int32_t kShort = 500;
  static const FactorialLogarithms& few = *new FactorialLogarithms(kShort);
  if (longest <= kShort) return few;
  static const FactorialLogarithms& all =
      *new FactorialLogarithms(FactorialLogarithms::kHighestSummed);
  return all;
}

using Counts = std::array<int32_t, kMaxAlphabet + 1>;  // by letter; the last one of other letters

enum Complexity : uint8_t {
  kHigh,
  kMedium,
  kLow
};  // entropy above both cutoffs, between them, below

// Rates every window of a sequence by its entropy, (N ln N - sum of c ln c) / (N ln 2) for N
// letters with counts c. The sum of c ln c moves with the window as an integer and is compared as
// it stands; only next to a cutoff the entropy itself is computed and decides.
class EntropyRater {
 public:
  EntropyRater(std::span<const uint8_t, 256> index, int alphabet_size, const SegParameters& params,
               double ln2)
      : index_(index),
        alphabet_size_(alphabet_size),
        params_(params),
        ln2_(ln2),
        terms_(params.window + 1),
        limits_(params.window + 1) {
    for (int32_t c = 1; c <= params.window; ++c) {
      terms_[c] = std::llround(c * std::log(c) * kUnit);
      limits_[c] = {limit(c, params.hicut), limit(c, params.locut)};
    }
  }

  // The rating of each window, by its first letter.
  std::vector<Complexity> rate(std::span<const uint8_t> letters) const {
    const int32_t window = params_.window;
    std::vector<Complexity> ratings(letters.size() - window + 1);
    Counts counts{};
    int64_t sum = 0;
    const auto change = [&](uint8_t letter, int32_t by) {
      int32_t& count = counts[index_[letter]];
      if (index_[letter] != alphabet_size_) sum += terms_[count + by] - terms_[count];
      count += by;
    };
    for (int32_t i = 0; i < window; ++i) change(letters[i], 1);
    for (size_t start = 0;; ++start) {
      const int32_t outside = counts[alphabet_size_];
      ratings[start] = outside > params_.max_bogus ? kHigh : rating(counts, sum, window - outside);
      if (start + window == letters.size()) return ratings;
      change(letters[start], -1);
      change(letters[start + window], 1);
    }
  }

 private:
  static constexpr double kUnit = 1LL << 40;
  static constexpr int64_t kTooClose = 1 << 12;  // far more than the rounding of a sum

  struct Limits {
    int64_t high, low;
  };

  // The sum from which the entropy of `total` letters is at most the cutoff.
  int64_t limit(int32_t total, double cutoff) const {
    return std::llround(total * (std::log(total) - cutoff * ln2_) * kUnit);
  }

  Complexity rating(const Counts& counts, int64_t sum, int32_t total) const {
    const Limits& limits = limits_[total];
    if (sum < limits.high - kTooClose) return kHigh;
    if (std::abs(sum - limits.high) > kTooClose && std::abs(sum - limits.low) > kTooClose) {
      return sum > limits.low ? kLow : kMedium;
    }
    const double exact = entropy(counts, total);
    return exact <= params_.locut ? kLow : exact <= params_.hicut ? kMedium : kHigh;
  }

  double entropy(Counts counts, int32_t total) const {
    if (total == 0) return 0.0;
    std::sort(counts.begin(), counts.begin() + alphabet_size_, std::greater<>());
    double sum = 0.0;
    for (int i = 0; i < alphabet_size_ && counts[i] != 0; ++i) {
      sum += counts[i] * std::log(static_cast<double>(counts[i]) / total) / ln2_;
    }
    return std::fabs(sum / total);
  }

  std::span<const uint8_t, 256> index_;
  int alphabet_size_;
  const SegParameters& params_;
  double ln2_;
  std::vector<int64_t> terms_;  // c ln c
  std::vector<Limits> limits_;  // by the number of letters
};

// The logarithm of the chance of a stretch's composition. It moves with the stretch as a sum of
// millionths; near a tie the sum of the rounded logarithms, from the highest count on, decides.
class Chance {
 public:
  Chance(const FactorialLogarithms& logarithms, std::span<const uint8_t, 256> index,
         int alphabet_size, int32_t longest)
      : logarithms_(&logarithms),
        index_(index),
        alphabet_size_(alphabet_size),
        letters_with_(longest + 1) {
    letters_with_[0] = alphabet_size;
  }

  void add(uint8_t letter) { change(letter, 1); }
  void remove(uint8_t letter) { change(letter, -1); }

  // That of a single sequence of some length.
  double of_one(int32_t length) const { return -length * ln_alphabet_size_; }

  // Whether the chance is below `lowest`, which then becomes it.
  bool lowers(double* lowest) const {
    constexpr double kTooClose = 1e-6;  // far more than the rounding of a sum
    const double about = static_cast<double>(sum_ + logarithms_->millionths(length_)) / 1000000 -
                         length_ * ln_alphabet_size_;
    if (about > *lowest + kTooClose) return false;
    const double exact = exactly();
    if (exact >= *lowest) return false;
    *lowest = exact;
    return true;
  }

 private:
  void change(uint8_t letter, int32_t by) {
    length_ += by;
    if (index_[letter] == alphabet_size_) return;
    int32_t& count = counts_[index_[letter]];
    sum_ += logarithms_->step(letters_with_[count]--);
    if (by < 0) sum_ += logarithms_->step(count);
    count += by;
    if (by > 0) sum_ -= logarithms_->step(count);
    sum_ -= logarithms_->step(++letters_with_[count]);
  }

  // The ways to give the counts to letters times the ways to order the letters, over all sequences.
  double exactly() const {
    Counts counts = counts_;
    std::sort(counts.begin(), counts.begin() + alphabet_size_, std::greater<>());
    double assignments = (*logarithms_)[alphabet_size_];
    double orders = (*logarithms_)[length_];
    for (int i = 0; i < alphabet_size_;) {
      int same = 0;
      for (const int32_t count = counts[i]; i < alphabet_size_ && counts[i] == count; ++i, ++same) {
        orders -= (*logarithms_)[count];
      }
      assignments -= (*logarithms_)[same];
    }
    return assignments + orders - length_ * ln_alphabet_size_;
  }

  const FactorialLogarithms* logarithms_;
  std::span<const uint8_t, 256> index_;
  int alphabet_size_;
  double ln_alphabet_size_ = std::log(alphabet_size_);
  int32_t length_ = 0;
  Counts counts_{};
  std::vector<int32_t> letters_with_;  // how many letters have each count
  int64_t sum_ = 0;                    // without the part of the length alone
};

class Segmenter {
 public:
  Segmenter(std::span<const uint8_t, 256> index, int alphabet_size, const SegParameters& params,
            double ln2)
      : index_(index),
        alphabet_size_(alphabet_size),
        params_(params),
        below_((params.window + 1) / 2 - 1),
        above_(params.window - below_),
        rater_(index, alphabet_size, params, ln2) {}

  // Appends the segments of a stretch that begins at `offset` of the whole sequence.
  void find(std::span<const uint8_t> letters, int32_t offset, std::vector<SegSegment>* segments) {
    const int32_t length = static_cast<int32_t>(letters.size());
    if (length < params_.window) return;
    const std::vector<Complexity> ratings = rater_.rate(letters);
    // Positions are the centres of windows.
    const auto rating = [&](int32_t i) { return ratings[i - below_]; };
    const int32_t last = length - above_;
    int32_t lower_limit = below_;
    for (int32_t i = below_; i <= last; ++i) {
      if (rating(i) != kLow) continue;
      int32_t low = i;
      while (low > lower_limit && rating(low - 1) != kHigh) --low;
      int32_t high = i;
      while (high < last && rating(high + 1) != kHigh) ++high;

      const SegSegment wide = {low - below_, high + above_ - 1};
      const SegSegment trimmed = trim(letters, wide);
      if (trimmed.begin > i + above_ - 1) {  // the window that began it all was trimmed away
        find(letters.subspan(wide.begin, trimmed.begin - wide.begin), offset + wide.begin,
             segments);
      }
      segments->push_back({trimmed.begin + offset, trimmed.end + offset});
      i = std::min(high, trimmed.end + below_);
      lower_limit = i + 1;
    }
  }

 private:
  // The part of the segment that is least likely by chance.
  SegSegment trim(std::span<const uint8_t> letters, SegSegment segment) const {
    const int32_t length = segment.end - segment.begin + 1;
    const int32_t shortest = std::max(1, length - params_.max_trim);
    std::optional<FactorialLogarithms> own;
    if (length > FactorialLogarithms::kHighestSummed) own.emplace(length);
    const FactorialLogarithms& logarithms = own ? *own : kept_logarithms(length);
    Chance first(logarithms, index_, alphabet_size_, length);  // of the part at the beginning
    for (int32_t i = segment.begin; i <= segment.end; ++i) first.add(letters[i]);
    Chance part = first;
    SegSegment best = segment;
    double lowest = 1.0;
    // It ends where a part would have to be less likely than one single sequence of its length.
    for (int32_t size = length; size > shortest && lowest > first.of_one(size + 1); --size) {
      part = first;
      for (int32_t begin = segment.begin;; ++begin) {
        if (part.lowers(&lowest)) best = {begin, begin + size - 1};
        if (begin + size > segment.end) break;
        part.remove(letters[begin]);
        part.add(letters[begin + size]);
      }
      first.remove(letters[segment.begin + size - 1]);
    }
    return best;
  }

  std::span<const uint8_t, 256> index_;
  int alphabet_size_;
  const SegParameters& params_;
  int32_t below_;  // positions of a window before its centre
  int32_t above_;  // and from the centre on
  EntropyRater rater_;
};

// Joins overlapping segments, from the last one to the first.
void merge_segments(std::vector<SegSegment>* segments, int32_t length) {
  if (segments->empty()) return;
  std::vector<SegSegment> merged;
  for (auto segment = segments->rbegin(); segment != segments->rend(); ++segment) {
    if (merged.empty()) {
      merged.push_back({segment->begin, std::min(segment->end, length - 1)});
    } else if (segment->end >= merged.back().begin) {
      merged.back().begin = std::min(merged.back().begin, segment->begin);
      merged.back().end = std::max(merged.back().end, segment->end);
    } else {
      merged.push_back(*segment);
    }
  }
  merged.back().begin = std::max(merged.back().begin, 0);
  segments->assign(merged.rbegin(), merged.rend());
}

// From the first one to the last. What a segment has before the beginning of the one ahead is lost.
void mergesegs(std::vector<SegSegment>* segments) {
  size_t kept = 0;
  for (const SegSegment& segment : *segments) {
    SegSegment* last = kept > 0 ? &(*segments)[kept - 1] : nullptr;
    if (last && segment.begin <= last->end) {
      last->end = std::max(last->end, segment.end);
    } else {
      (*segments)[kept++] = segment;
    }
  }
  segments->resize(kept);
}

// Each amino acid's number; other codes are outside the alphabet.
constexpr std::array<uint8_t, 256> kAminoAcidIndex = [] {
  std::array<uint8_t, 256> index{};
  index.fill(kMaxAlphabet);
  uint8_t next = 0;
  for (int code = 1; code <= 22; ++code) {
    if (code != 2 && code != 21) index[code] = next++;
  }
  return index;
}();

}  // namespace

SegParameters* SegParametersNewAa() { return core_copy(&kSegProteinParameters, 1); }

SegParameters* SegParametersFree(SegParameters* params) {
  __sfree(&params);
  return nullptr;
}

void SegParametersCheck(SegParameters* params) {
  if (params->window < 1) params->window = kSegProteinParameters.window;
  params->locut = std::max(params->locut, 0.0);
  params->hicut = std::max(params->hicut, params->locut);
  params->max_bogus = std::clamp(params->max_bogus, 0, params->window);
  params->period = std::max(params->period, 1);
  params->max_trim = std::max(params->max_trim, 0);
}

std::vector<SegSegment> seg_segments(std::span<const uint8_t> sequence,
                                     std::span<const uint8_t, 256> index, int alphabet_size,
                                     const SegParameters& params, SegForm form) {
  const bool is_older = form == SegForm::kOlderEngine;
  const auto length = static_cast<int32_t>(sequence.size());
  std::vector<SegSegment> segments;
  Segmenter(index, alphabet_size, params, is_older ? 0.693147180559945 : std::numbers::ln2)
      .find(sequence, 0, &segments);
  if (params.overlaps && is_older) mergesegs(&segments);
  if (params.overlaps && !is_older) merge_segments(&segments, length);
  return segments;
}

std::vector<uint8_t> seq_phase(std::span<const uint8_t> sequence, int32_t phase, int32_t period) {
  std::vector<uint8_t> letters;
  const auto step = static_cast<size_t>(std::max(period, 1));
  for (size_t i = std::max(phase, 0); i < sequence.size(); i += step) {
    letters.push_back(sequence[i]);
  }
  return letters;
}

int16_t SeqBufferSeg(const uint8_t* sequence, int32_t length, int32_t offset, SegParameters* params,
                     QuorlSeqLoc** locs_out, SegForm form) {
  SegParameters defaults = kSegProteinParameters;
  if (!params) params = &defaults;
  SegParametersCheck(params);
  const std::span letters(sequence, static_cast<size_t>(std::max(length, 0)));
  *locs_out = nullptr;
  QuorlSeqLoc** end = locs_out;
  for (const SegSegment& segment :
       seg_segments(letters, kAminoAcidIndex, kMaxAlphabet, *params, form)) {
    QuorlSeqLocNew(end, segment.begin + offset, segment.end + offset);
    end = &(*end)->next;
  }
  return 0;
}

}  // namespace quorl
