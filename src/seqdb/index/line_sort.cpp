/*
 * Maps each input file and cuts it into chunks of whole lines, which are sorted as views into the
 * mapped text. A chunk that is the whole input goes straight to the output; otherwise the chunks
 * become temporary files, which are merged in rounds until the last round writes the output. The
 * SORTObject sets one order for chunks, merging and the order check; plain byte order has a faster
 * sort with the same result. Views last only as long as their file is mapped, so lines are written
 * before it is closed.
 */
#include "seqdb/index/line_sort.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <deque>
#include <string_view>
#include <utility>

#include "runtime/errors/error_log.h"
#include "runtime/files/files.h"
#include "seqdb/mapped_file.h"

namespace quorl {

namespace {

// So many parts are mapped at a time; more of them take more rounds.
constexpr size_t kMergedAtOnce = 16;

// A line with the eight bytes that are being compared, as a number.
struct Line {
  // Big-endian, so that comparing two numbers compares their bytes from the left, as unsigned
  // ones.
  uint64_t head;
  const char* text;
  size_t length;

  explicit Line(std::string_view line) : text(line.data()), length(line.size()) { load(0); }
  // Zeros fill up what lies behind the end of the line. "ab" and "ab" with a zero byte behind it
  // thus have the same head, and only the length in the rank of sort_from() tells them apart.
  void load(size_t depth) {
    char bytes[8] = {};
    if (depth < length) std::memcpy(bytes, text + depth, std::min(sizeof bytes, length - depth));
    head = load_big_endian<uint64_t>(bytes);
  }
  operator std::string_view() const { return {text, length}; }
};

// Sorts lines that agree in their first `depth` bytes: quicksort by the next eight, then the lines
// that agree in those, too, by the eight behind them.
void sort_from(Line* begin, Line* end, size_t depth, int splits_left) {
  constexpr ptrdiff_t kFew = 16;
  // Each split uses up one of splits_left, so that bad pivots can't make this quadratic: std::sort
  // then takes the rest and compares whole lines.
  while (end - begin > kFew && splits_left-- > 0) {
    // Of lines with equal heads, those that end first come first.
    const auto rank = [depth](const Line& line) {
      // The subtraction can't wrap: a line gets to a greater depth only if it had eight bytes left
      // before.
      return std::pair(line.head, std::min<size_t>(line.length - depth, 8));
    };
    // The median of three: ranks 3, 9 and 5 give max(3, min(9, 5)) = 5. As it is the rank of a
    // line here, the middle part is never empty and both other parts are smaller than the whole.
    const auto pivot =
        std::max(std::min(rank(*begin), rank(end[-1])),
                 std::min(std::max(rank(*begin), rank(end[-1])), rank(begin[(end - begin) / 2])));
    Line *less = begin, *greater = end;
    for (Line* at = begin; at < greater;) {
      const auto current = rank(*at);
      if (current < pivot) {
        std::swap(*at++, *less++);
      } else if (pivot < current) {
        // The line swapped in has not been ranked yet, so `at` stays.
        std::swap(*at, *--greater);
      } else {
        ++at;
      }
    }
    sort_from(begin, less, depth, splits_left);
    sort_from(greater, end, depth, splits_left);
    // Below eight, the lines in the middle all end here. With exactly eight bytes left they go
    // round once more and have rank (0, 0) there.
    if (pivot.second < 8) return;  // the lines between are equal
    begin = less;
    end = greater;
    depth += 8;
    for (Line* line = begin; line < end; ++line) line->load(depth);
  }
  std::sort(begin, end, [](std::string_view a, std::string_view b) { return a < b; });
}

// A temporary file, for as long as it is needed.
class TempFile {
 public:
  TempFile() : name_(Qel_TmpNam()) {}
  // The other one must lose its name, or its destructor would remove the file that now belongs to
  // this one.
  TempFile(TempFile&& other) noexcept : name_(std::exchange(other.name_, {})) {}
  TempFile& operator=(TempFile&& other) noexcept {
    std::swap(name_, other.name_);
    return *this;
  }
  ~TempFile() {
    if (!name_.empty()) Qel_FileRemove(name_.c_str());
  }
  const std::string& name() const { return name_; }

 private:
  std::string name_;
};

class Sorter {
 public:
  Sorter(const SORTObject& object, OutputFile& output) : object_(object), output_(output) {}

  int32_t sort(std::span<const std::string> names, int64_t* num_lines) {
    *num_lines = 0;
    for (const std::string& name : names) {
      const MFILE file = QelOpenMFILE(name);
      if (!file) return kSortNoFile;
      for (std::string_view rest = as_text(file.bytes); !rest.empty();) {
        std::vector<Line> lines = take_chunk(rest);
        *num_lines += int64_t(lines.size());
        sort_lines(lines);
        // Comparing addresses finds the last entry even if a name is listed twice. An empty file
        // at the end still sends the text before it through a part.
        const bool is_all = parts_.empty() && rest.empty() && &name == &names.back();
        const int32_t status = write(is_all ? nullptr : &parts_, [&](auto& writer) {
          for (const Line& line : lines) writer.add(line);
        });
        if (status != kSortDone) return status;
      }
    }
    return merge();
  }

  // With `unique`, lines with equal keys are equal whatever else they hold. Without it the whole
  // line decides between them.
  int compare(std::string_view a, std::string_view b) const {
    int order = 0;
    if (!object_.keys.empty()) {
      order = compare_by_keys(a, b, object_.keys, object_.separator);
      if (order == 0 && object_.unique) return 0;
    }
    if (order == 0) order = a.compare(b);
    return object_.reverse ? -order : order;
  }

 private:
  // Whole lines that fill the buffer, or one longer line.
  std::vector<Line> take_chunk(std::string_view& rest) const {
    const std::string_view all = rest;
    std::vector<Line> lines;
    // Tested after a line is taken, so a chunk has at least one line and may exceed buffer_size by
    // part of its last.
    do {
      lines.emplace_back(take_line(rest));
    } while (!rest.empty() && size_t(rest.data() - all.data()) < object_.buffer_size);
    return lines;
  }

  void sort_lines(std::vector<Line>& lines) const {
    if (!object_.keys.empty() || object_.reverse) {
      // Stable, because LineWriter keeps the last of equal lines, which must be the last in the
      // input.
      std::stable_sort(lines.begin(), lines.end(),
                       [this](const Line& a, const Line& b) { return compare(a, b) < 0; });
    } else {
      // For 1000 lines bit_width is 10, which allows 40 splits in a row.
      sort_from(lines.data(), lines.data() + lines.size(), 0, 4 * std::bit_width(lines.size()));
    }
  }

  // Writes sorted lines, of equal ones only the last if so wanted.
  class LineWriter {
   public:
    LineWriter(const Sorter& sorter, OutputFile& out) : sorter_(sorter), out_(out) {}
    void add(std::string_view line) {
      if (!sorter_.object_.unique) return put(line);
      // A line is held back until a different one follows; finish() writes the last. Without
      // `unique`, last_ stays null and finish() adds nothing.
      if (last_.data() && sorter_.compare(last_, line) != 0) put(last_);
      last_ = line;
    }
    void finish() {
      if (last_.data()) put(last_);
    }

   private:
    void put(std::string_view line) {
      out_.write(line);
      out_.write("\n", 1);
    }
    const Sorter& sorter_;
    OutputFile& out_;
    std::string_view last_;  // null before the first line
  };

  // Into a new part, or into the output when `parts` is null.
  template <class AddLines>
  int32_t write(std::deque<TempFile>* parts, AddLines add_lines) const {
    OutputFile part;
    if (parts) {
      TempFile file;
      if (file.name().empty()) return kSortNoTempFile;
      if (!part.rewrite(file.name())) return kSortNoFile;
      parts->push_back(std::move(file));
    }
    OutputFile& out = parts ? part : output_;
    LineWriter writer(*this, out);
    add_lines(writer);
    writer.finish();
    // A part is closed because merge_first() opens it again by name. The output stays open for the
    // caller.
    const bool written = parts ? part.close() : output_.good();
    return written ? kSortDone : kSortNotWritten;
  }

  int32_t merge() {
    while (!parts_.empty()) {
      // Asked once a round, as parts_ shrinks within it. 40 parts become three, of 16, 16 and 8,
      // and the next round writes the output; asked again, the 8 would go there too early.
      const bool is_last = parts_.size() <= kMergedAtOnce;
      std::deque<TempFile> merged;
      while (!parts_.empty()) {
        const size_t count = std::min(parts_.size(), kMergedAtOnce);
        const int32_t status = merge_first(count, is_last ? nullptr : &merged);
        if (status != kSortDone) return status;
        parts_.erase(parts_.begin(), parts_.begin() + ptrdiff_t(count));
      }
      parts_.swap(merged);
    }
    return kSortDone;
  }

  int32_t merge_first(size_t count, std::deque<TempFile>* merged) const {
    struct Source {
      MFILE file;
      std::string_view rest, line;
    };
    // Never resized: `order` points into it, and comes_later compares the addresses to put equal
    // lines of earlier parts first.
    std::vector<Source> sources(count);
    std::vector<Source*> order;  // the one with the smallest line last, equal lines by their place
    const auto comes_later = [this](const Source* a, const Source* b) {
      const int difference = compare(a->line, b->line);
      return difference ? difference > 0 : a > b;
    };
    for (size_t i = 0; i < count; ++i) {
      Source& source = sources[i];
      source.file = QelOpenMFILE(parts_[i].name());
      if (!source.file) return kSortNoFile;
      source.rest = as_text(source.file.bytes);
      source.line = take_line(source.rest);
      order.push_back(&source);
    }
    std::sort(order.begin(), order.end(), comes_later);
    return write(merged, [&](auto& writer) {
      while (!order.empty()) {
        Source* source = order.back();
        order.pop_back();
        writer.add(source->line);
        if (source->rest.empty()) continue;
        source->line = take_line(source->rest);
        // Only this source has a new line, so the others are still in order.
        order.insert(std::lower_bound(order.begin(), order.end(), source, comes_later), source);
      }
    });
  }

  const SORTObject& object_;
  OutputFile& output_;
  std::deque<TempFile> parts_;
};

}  // namespace

int32_t SORTFiles(std::span<const std::string> names, OutputFile& output, const SORTObject& object,
                  int64_t* lines) {
  return Sorter(object, output).sort(names, lines);
}

// Each file is checked by itself, not against the one before, and counts once, as its first
// disorder ends the check. With `unique`, equal neighbours are disorder, too.
int32_t SORTCheckOrderS(std::span<const std::string> names, const SORTObject& object) {
  OutputFile no_output;
  const Sorter sorter(object, no_output);
  int32_t unsorted = 0;
  for (const std::string& name : names) {
    const MFILE file = QelOpenMFILE(name);
    if (!file) return -1;
    std::string_view rest = as_text(file.bytes);
    for (std::string_view line = take_line(rest); !rest.empty();) {
      const std::string_view next = take_line(rest);
      const int order = sorter.compare(line, next);
      if (order > 0 || (order == 0 && object.unique)) {
        Qel_ErrLogPrintf("sort: disorder on %s\n", name.c_str());
        ++unsorted;
        break;
      }
      line = next;
    }
  }
  return unsorted;
}

}  // namespace quorl
