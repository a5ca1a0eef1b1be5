// Twenty times the record may take twenty times as long, and somewhat more, but not four hundred
// times.
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <string>

#include "runtime/errors/error_post.h"
#include "tests/flatfile/printed_pages.h"

namespace quorl {
namespace {

// The texts of one(0) to one(count - 1), as the members of a list.
template <class One>
std::string listed(int count, One one) {
  std::string text;
  for (int i = 0; i < count; ++i) text += (i ? " ,\n" : "") + one(i);
  return text;
}

std::string id(const std::string& name) {
  return "mardeck { accession \"" + name + "\" , version 1 }";
}
std::string interval(int from, int to, const std::string& name) {
  return "int { from " + std::to_string(from) + " , to " + std::to_string(to) + " , id " +
         id(name) + " }";
}
std::string sequence(const std::string& name, const std::string& inst, const std::string& more) {
  return "seq { id { " + id(name) + " } ,\ninst { " + inst + " }" + more + " }";
}
std::string features(const std::string& list) {
  return " ,\nannot { { data ftable {\n" + list + " } } }";
}

std::string many_components(int count) {
  const auto component = [](int i) { return "loc " + interval(0, 9, "c" + std::to_string(i)); };
  return sequence("whole",
                  "repr delta , mol dna , length " + std::to_string(10 * count) +
                      " , ext delta {\n" + listed(count, component) + " }",
                  "");
}

std::string many_sources(int count) {
  const auto source = [](int i) {
    return "{ data biosrc { org { taxname \"Felix " + std::to_string(i) + "\" } } , location " +
           interval(10 * i, 10 * i + 8, "whole") + " }";
  };
  return sequence("whole", "repr virtual , mol dna , length " + std::to_string(10 * count),
                  features(listed(count, source)));
}

std::string many_parts(int count) {
  const auto name = [](int i) { return "p" + std::to_string(i); };
  const auto part = [&](int i) {
    return sequence(
        name(i), "repr raw , mol dna , length 10 , seq-data iupacna \"ACGTACGTAC\"",
        features("{ data gene { locus \"g\" } , location " + interval(2, 7, name(i)) + " }"));
  };
  return "set { class segset , seq-set {\n" +
         sequence("whole",
                  "repr seg , mol dna , length " + std::to_string(10 * count) + " , ext seg {\n" +
                      listed(count, [&](int i) { return interval(0, 9, name(i)); }) + " }",
                  "") +
         " ,\nset { class parts , seq-set {\n" + listed(count, part) + " } } } }";
}

std::string many_proteins(int count) {
  const auto name = [](int i) { return "p" + std::to_string(i); };
  const auto coding = [&](int i) {
    return "{ data cdregion { } , product whole " + id(name(i)) + " , location " +
           interval(10 * i, 10 * i + 8, "whole") + " }";
  };
  const auto protein = [&](int i) {
    return sequence(
        name(i), "repr raw , mol aa , length 2 , seq-data zorveaa \"MA\"",
        features("{ data prot { name { \"p\" } } , location whole " + id(name(i)) + " }"));
  };
  return "set { class nuc-prot , seq-set {\n" +
         sequence("whole", "repr virtual , mol dna , length " + std::to_string(10 * count),
                  features(listed(count, coding))) +
         " ,\n" + listed(count, protein) + " } }";
}

TEST(LongRecords, ArePrintedInProportionalTime) {
  ErrSetMessageLevel(SEV_MAX);
  struct Row {
    std::string (*record)(int count);
    int32_t format, style;
  };
  constexpr Row kRows[] = {{many_components, FLAT_MARDECK, FLATSTYLE_CONTIG},
                           {many_sources, FLAT_MARDECK, FLATSTYLE_NORMAL},
                           {many_parts, FLAT_MARDECK, FLATSTYLE_SEGMENTED},
                           {many_parts, FLAT_MARDECK, FLATSTYLE_MASTER},
                           {many_proteins, FLAT_PELGRITH, FLATSTYLE_NORMAL}};
  for (const Row& row : kRows) {
    const auto seconds = [&](int count) {
      const OwnedEntry entry = read_record("Seq-entry ::= " + row.record(count) + "\n");
      const std::clock_t start = std::clock();
      const std::string pages =
          printed(entry.get(), {.format = row.format, .mode = FLATMODE_DUMP, .style = row.style});
      EXPECT_GT(pages.size(), size_t(count) * 10) << &row - kRows;
      return double(std::clock() - start) / CLOCKS_PER_SEC;
    };
    const double few = std::min(seconds(400), seconds(400));
    EXPECT_LT(seconds(8000), 100 * few) << &row - kRows;
  }
}

}  // namespace
}  // namespace quorl
