/*
 * Checks the sorted indexes over number and text files, the record lists of terms, and the sorting
 * of line files. The index tests write a small data file into the current directory, build its
 * index with ISAMMakeIndex and only then search through the same object, since a search needs the
 * index file that the build leaves beside the data. Term lists go through ISAMCreateDatabase,
 * which makes their files from lines of text. The sorting tests run SORTFiles over texts and
 * compare its output with an order worked out independently or written out by hand.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <thread>

#include "runtime/byte_order.h"
#include "seqdb/index/line_sort.h"
#include "seqdb/index/sorted_index.h"
#include "seqdb/index/term_index.h"
#include "tests/seqdb/small_volume.h"

namespace quorl {
namespace {

using Index = Owned<ISAMObject, ISAMObjectFree>;

class SortedIndex : public InTestDirectory {
 protected:
  // The data of a key is its double, so a hit can be checked without a table. Doubling wraps at 32
  // bits: 4000000000 gives 3705032704, and the tests compute the same wrapped value.
  static std::string pairs(std::span<const uint32_t> keys) {
    std::string bytes;
    for (const uint32_t key : keys) bytes += number(key) + number(key * 2);
    return bytes;
  }
  // Leaves the index unbuilt, so that a test can check the status of the build itself. A second
  // call overwrites the same data file.
  static Index numeric(const std::string& data, ISAMKind kind = kNumericIsam) {
    write("keys", data);
    return Index(ISAMObjectNew(kind, "keys"));
  }
  // Builds at once, because the text tests look only at searches. The 7 is an arbitrary option
  // that FindsTextsWhateverTheirCase reads back from the index.
  static Index strings(const std::string& lines, int32_t page_size = 0) {
    write("names", lines);
    Index index(ISAMObjectNew(kStringIsam, "names"));
    EXPECT_EQ(ISAMMakeIndex(index.get(), page_size, 7), kIsamFound);
    return index;
  }
};

TEST_F(SortedIndex, FindsEveryNumberAndNoOther) {
  // One key alone, then counts just below, at and just above 256, where an error at a page
  // boundary would show.
  for (const uint32_t count : {1u, 255u, 256u, 257u, 1000u}) {
    std::vector<uint32_t> keys(count);
    // Steps of 3 from 10 (10, 13, 16) leave room for misses: a key plus 1 is in no pair, and 9
    // lies below them all.
    for (uint32_t i = 0; i < count; ++i) keys[i] = 10 + 3 * i;
    // Compared as a signed number this key would be negative and sort before the others, so the
    // build and the search must both compare unsigned.
    keys.back() = 4'000'000'000;  // unsigned
    const Index index = numeric(pairs(keys));
    ASSERT_EQ(ISAMMakeIndex(index.get(), 0, 0), kIsamFound);
    uint32_t data, record;
    for (uint32_t i = 0; i < count; ++i) {
      ASSERT_EQ(NISAMSearch(index.get(), keys[i], &data, &record), kIsamFound);
      ASSERT_EQ(data, keys[i] * 2);
      ASSERT_EQ(record, i);
      ASSERT_EQ(NISAMSearch(index.get(), keys[i] + 1, &data, &record), kIsamNotFound);
    }
    EXPECT_EQ(NISAMSearch(index.get(), 9, &data, &record), kIsamNotFound);
    // A miss overwrites both outputs with 1 instead of keeping the last hit, so callers must go by
    // the status.
    EXPECT_EQ(std::pair(data, record), std::pair(1u, 1u));
    // Positions count from 0, so count itself is one past the last key.
    EXPECT_EQ(NISAMFindKey(index.get(), int32_t(count), &data, &record), kIsamBadArgument);
    // The variables stand in swapped order here: record receives the key and not a position.
    EXPECT_EQ(NISAMFindKey(index.get(), int32_t(count) - 1, &record, &data), kIsamFound);
    EXPECT_EQ(record, 4'000'000'000);
  }
}

TEST_F(SortedIndex, NumbersKeysThatStandAlone) {
  const Index index = numeric(number(5) + number(9), kNumericKeysIsam);
  ASSERT_EQ(ISAMMakeIndex(index.get(), 0, 0), kIsamFound);
  uint32_t data;
  // Without stored data a key yields its position, so 9, the second key, gives 1. The record
  // output may be null.
  EXPECT_EQ(NISAMSearch(index.get(), 9, &data, nullptr), kIsamFound);
  EXPECT_EQ(data, 1u);
}

TEST_F(SortedIndex, RefusesANumberThatOccursTwice) {
  const Index index = numeric(pairs(std::vector<uint32_t>{1, 5, 5, 9}));
  EXPECT_EQ(ISAMMakeIndex(index.get(), 0, 0), kIsamUnsorted);
  // A refused build must not leave an index file that a later search would take for a good one.
  EXPECT_FALSE(std::filesystem::exists("keys.nisam"));
}

TEST_F(SortedIndex, RefusesFilesThatDontBelongTogether) {
  const std::string data = pairs(std::vector<uint32_t>{1, 5, 7});
  // Builds anew for each case and does the damage between the build and the first search, so one
  // case can't influence the next. The search is what has to notice it.
  const auto status_after = [&](auto damage) {
    const Index index = numeric(data);
    EXPECT_EQ(ISAMMakeIndex(index.get(), 0, 0), kIsamFound);
    damage();
    return NISAMSearch(index.get(), 5, nullptr, nullptr);
  };
  EXPECT_EQ(status_after([] { write("keys", "1234"); }), kIsamOtherLength);
  EXPECT_EQ(status_after([] { write("keys.nisam", "short"); }), kIsamNoFile);
  // Unlike the five bytes above, 100 bytes are long enough to be read as an index, so here the
  // version is what fails.
  EXPECT_EQ(status_after([] { write("keys.nisam", std::string(100, '\0')); }), kIsamBadVersion);
  EXPECT_EQ(status_after([] { std::filesystem::resize_file("keys.nisam", 40); }), kIsamNoFile);
  // Both objects use the same two files and differ only in kind. The index is built for pairs, so
  // the object for bare keys must refuse it, although the lengths agree.
  const Index other = numeric(data, kNumericKeysIsam);
  const Index index = numeric(data);
  EXPECT_EQ(ISAMMakeIndex(index.get(), 0, 0), kIsamFound);
  EXPECT_EQ(ISAMInitSearch(other.get()), kIsamOtherKind);
}

TEST_F(SortedIndex, FindsTextsWhateverTheirCase) {
  std::string lines;
  for (int i = 100; i < 300; ++i)
    lines += "abc_" + std::to_string(i) + "\x02" + std::to_string(i) + "\n";
  // The literals are split because a hex escape takes all hex digits that follow: "\x027" would be
  // one character. The blanks behind b don't belong to the key, as the search for "b" shows.
  lines +=
      "b  \x02"
      "7\nzz\x02"
      "8\n";
  const Index index = strings(lines);
  std::string data, key;
  int32_t record;
  for (int i = 100; i < 300; ++i) {
    const std::string term = "ABC_" + std::to_string(i);
    ASSERT_EQ(SISAMSearch(index.get(), term.c_str(), &data, kMatchWholeKey, &key, &record),
              kIsamFound);
    ASSERT_EQ(data, std::to_string(i));
    ASSERT_EQ(record, i - 100);
  }
  EXPECT_EQ(SISAMSearch(index.get(), "b", &data), kIsamFound);
  EXPECT_EQ(data, "7");
  // These cover a text before the first key, a mere beginning of a key, a key with one more
  // character, gaps between keys, and texts behind the last key.
  for (const char* missing : {"", "a", "abc_1", "abc_1000", "bb", "zzz", "\xff"}) {
    EXPECT_EQ(SISAMSearch(index.get(), missing, &data), kIsamNotFound) << missing;
  }
  // Several keys begin with abc_2, and the first in order, abc_200, is the one given. No key
  // begins with abd, so the nearest match moves on to the next key, b, whose data is 7.
  EXPECT_EQ(SISAMSearch(index.get(), "abc_2", &data, kMatchPrefix), kIsamFound);
  EXPECT_EQ(data, "200");
  EXPECT_EQ(SISAMSearch(index.get(), "abd", &data, kMatchPrefix), kIsamNotFound);
  EXPECT_EQ(SISAMSearch(index.get(), "abd", &data, kMatchNearest), kIsamFound);
  EXPECT_EQ(data, "7");
  uint32_t option;
  EXPECT_EQ(ISAMGetIdxOption(index.get(), &option), kIsamFound);
  EXPECT_EQ(option, 7u);
}

TEST_F(SortedIndex, FindsAllRecordsOfAKeyOnWhateverPagesTheyAre) {
  // Pages of three: a b b | b c c | d d d | d d d | d
  const Index index = strings(
      "a\x02"
      "1\nb\x02"
      "2\nb\x02"
      "3\nb\x02"
      "4\nc\x02"
      "5\nc\x02"
      "x\nd\x02"
      "6\nd\x02"
      "7\nd\x02"
      "8\nd\x02"
      "9\nd\x02"
      "10\nd\x02"
      "11\nd\x02"
      "12\n",
      3);
  std::vector<int32_t> numbers;
  EXPECT_EQ(SISAMFindAllData(index.get(), "B", &numbers), kIsamFound);
  // The three records of b lie on both sides of a page boundary, so the search has to go back to
  // the page before the one that starts with b.
  EXPECT_EQ(numbers, (std::vector<int32_t>{2, 3, 4}));
  EXPECT_EQ(SISAMFindAllData(index.get(), "c", &numbers), kIsamFound);
  // Data that is no number becomes -1 instead of being dropped, so the list keeps one element for
  // each record.
  EXPECT_EQ(numbers, (std::vector<int32_t>{5, -1}));
  EXPECT_EQ(SISAMFindAllData(index.get(), "d", &numbers), kIsamFound);
  EXPECT_EQ(numbers, (std::vector<int32_t>{6, 7, 8, 9, 10, 11, 12}));
  EXPECT_EQ(SISAMFindAllData(index.get(), "e", &numbers), kIsamNotFound);

  // With one line to a page, each line starts a page, and equal keys can be found only by going
  // from page to page.
  const Index samples_only = strings(
      "a\x02"
      "1\na\x02"
      "2\nb\x02"
      "3\n",
      1);
  EXPECT_EQ(SISAMFindAllData(samples_only.get(), "a", &numbers), kIsamFound);
  EXPECT_EQ(numbers, (std::vector<int32_t>{1, 2}));
}

TEST_F(SortedIndex, IsSearchedByManyThreads) {
  std::vector<uint32_t> keys(5000);
  std::iota(keys.begin(), keys.end(), 1);
  const Index index = numeric(pairs(keys));
  ASSERT_EQ(ISAMMakeIndex(index.get(), 0, 0), kIsamFound);
  // Nothing is searched before the threads start, so they also compete in whatever the first
  // search has to prepare.
  std::vector<std::thread> threads;
  std::atomic<int> wrong = 0;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&] {
      for (const uint32_t key : keys) {
        // Starts at 0, which is the double of no key here, so a hit that fails to write its data
        // counts as wrong.
        uint32_t data = 0;
        wrong += NISAMSearch(index.get(), key, &data, nullptr) != kIsamFound || data != key * 2;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST_F(SortedIndex, KeepsTheRecordsOfTerms) {
  std::string lines =
      "apple\x02"
      "3 1\napple\x02"
      "3 4\napple\x02"
      "70000 2\n";
  std::vector<int32_t> all;
  // The steps repeat as 1, 2, 4 (0, 1, 3, 7, 8, 10, 14), so the gaps between records differ. The
  // second number, 2147483648, doesn't fit a signed 32-bit integer.
  for (int i = 0; i < 1000; i += 1 + i % 7) {
    lines += "pear\x02" + std::to_string(i) + " 2147483648\n";
    all.push_back(i);
  }
  write("terms", lines);
  const TermFiles files{.base = "t", .max_file_size = 10};  // each term has files of its own
  const std::string input = "terms";
  ASSERT_EQ(ISAMCreateDatabase({&input, 1}, files), kIsamFound);
  const Index index(ISAMObjectNew(kTermIsam, "t.trm", "t.tix"));
  std::vector<int32_t> records;
  EXPECT_EQ(ISAMSearchTerm(index.get(), files, "Apple", 0, &records), kIsamFound);
  // Record 3 stands on two lines but is listed once. Asking for 4 keeps it because of its second
  // line and drops 70000, which has 2.
  EXPECT_EQ(records, (std::vector<int32_t>{3, 70000}));
  EXPECT_EQ(ISAMSearchTerm(index.get(), files, "apple", 4, &records), kIsamFound);
  EXPECT_EQ(records, (std::vector<int32_t>{3}));
  EXPECT_EQ(ISAMSearchTerm(index.get(), files, "apple", 8, &records), kIsamNotFound);
  EXPECT_EQ(ISAMSearchTerm(index.get(), files, "pear", 0, &records), kIsamFound);
  EXPECT_EQ(records, all);
}

class LineSort : public InTestDirectory {
 protected:
  static std::string sorted(const std::vector<std::string>& texts, const SORTObject& object) {
    std::vector<std::string> names;
    int64_t num_lines = 0, expected = 0;
    for (const std::string& text : texts) {
      names.push_back("in" + std::to_string(names.size()));
      write(names.back(), text);
      // A last line without a line feed counts as well: "10\n-2" has one line feed but two lines.
      // The number is that of the lines read, so it stays the same when duplicates are dropped.
      expected += std::ranges::count(text, '\n') + (!text.empty() && text.back() != '\n');
    }
    OutputFile out;
    EXPECT_TRUE(out.create("out"));
    EXPECT_EQ(SORTFiles(names, out, object, &num_lines), kSortDone);
    EXPECT_TRUE(out.close());
    EXPECT_EQ(num_lines, expected);
    const std::string name = "out";
    EXPECT_EQ(SORTCheckOrderS({&name, 1}, object), 0);
    std::stringstream text;
    text << std::ifstream("out").rdbuf();
    return text.str();
  }
};

TEST_F(LineSort, OrdersAnyLinesByTheirBytes) {
  // Few different letters give long common beginnings; zeros and high bytes must count as well.
  std::mt19937 random(5);
  std::vector<std::string> lines;
  for (int i = 0; i < 5000; ++i) {
    std::string line(random() % 30, '\0');
    for (char& c : line) c = "\0ab\xff"[random() % 4];
    lines.push_back(random() % 2 ? "the same start of " + line : line);
  }
  std::string text;
  for (const std::string& line : lines) text += line + "\n";
  // Cuts just behind a line feed, so that no line is torn between the two inputs.
  const size_t half = text.find('\n', text.size() / 2) + 1;

  // Strings compare as unsigned bytes, so this gives the expected order. The line feeds must stay
  // out of it: a zero byte is less than a line feed, and "a\0" would otherwise come before "a".
  std::sort(lines.begin(), lines.end());
  std::string all, unique;
  for (size_t i = 0; i < lines.size(); ++i) {
    all += lines[i] + "\n";
    if (i == 0 || lines[i] != lines[i - 1]) unique += lines[i] + "\n";
  }
  // Puts temporary files where the count below can see them. Only in0, in1 and out may remain.
  setenv("TMPDIR", ".", 1);
  const std::vector<std::string> texts = {text.substr(0, half), text.substr(half)};
  for (const size_t buffer : {100'000'000, 30'000, 2000}) {  // 1, some and many pieces
    EXPECT_EQ(sorted(texts, {.buffer_size = buffer}), all);
    EXPECT_EQ(sorted(texts, {.buffer_size = buffer, .unique = true}), unique);
  }
  unsetenv("TMPDIR");
  const auto files = std::filesystem::directory_iterator(".");
  EXPECT_EQ(std::distance(begin(files), end(files)), 3) << "temporary files are left";
}

TEST_F(LineSort, OrdersByFields) {
  const auto by = [](const std::string& text, SORTKey key, char separator = 0) {
    return sorted({text}, {.keys = {key}, .separator = separator});
  };
  // By bytes 10 would come before 3. The last input line has no line feed, but the output gives it
  // one.
  EXPECT_EQ(by("10\n-2\n3\n0.5\n-10", {.numeric = true}), "-10\n-2\n0.5\n3\n10\n");
  // Letter case doesn't matter for months, and a text that is no month comes before January.
  EXPECT_EQ(by("Feb 1\nxyz\njan 2\n", {.month = true}), "xyz\njan 2\nFeb 1\n");
  EXPECT_EQ(by("x b 2\ny  a 3\n", {.begin = {.field = 1, .skip_blanks = true}}), "y  a 3\nx b 2\n");
  // Fields and characters count from 0, so this key is the first character of the second field.
  // Reversed, b, a, c become c, b, a.
  EXPECT_EQ(by("1:b:z\n2:a:y\n3:c:x\n",
               {.begin = {.field = 1}, .end = {.field = 1, .character = 1}, .reverse = true}, ':'),
            "3:c:x\n1:b:z\n2:a:y\n");
}

}  // namespace
}  // namespace quorl
