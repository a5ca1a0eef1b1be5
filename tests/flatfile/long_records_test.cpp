// Twenty times the record may take twenty times as long, and somewhat more, but not four hundred
// times.
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <string>

#include "runtime/errors/error_post.h"
#include "seqaccess/features/index.h"
#include "tests/flatfile/printed_pages.h"

namespace quorl {
namespace {

// The texts of one(0) to one(count - 1), as the members of a list.
template <class One>
std::string listed(int count, One one) {
  std::string text;
  // The separator stands before each member but the first, since the print form has no comma at
  // the end of a list.
  for (int i = 0; i < count; ++i) text += (i ? " ,\n" : "") + one(i);
  return text;
}

std::string id(const std::string& name) {
  return "mardeck { accession \"" + name + "\" , version 1 }";
}
// Both ends count from 0 and belong to the interval, so 0 to 9 covers ten residues.
std::string interval(int from, int to, const std::string& name) {
  return "int { from " + std::to_string(from) + " , to " + std::to_string(to) + " , id " +
         id(name) + " }";
}
// `more` brings its own leading comma, as features() does, or is empty.
std::string sequence(const std::string& name, const std::string& inst, const std::string& more) {
  return "seq { id { " + id(name) + " } ,\ninst { " + inst + " }" + more + " }";
}
std::string features(const std::string& list) {
  return " ,\nannot { { data ftable {\n" + list + " } } }";
}

std::string many_components(int count) {
  // Only the places of c0, c1 and so on are given; the record doesn't hold these sequences.
  const auto component = [](int i) { return "loc " + interval(0, 9, "c" + std::to_string(i)); };
  return sequence("whole",
                  "repr delta , mol dna , length " + std::to_string(10 * count) +
                      " , ext delta {\n" + listed(count, component) + " }",
                  "");
}

std::string many_sources(int count) {
  // Each source has an organism of its own and nine of ten bases: number 2 lies on 20 to 28, and
  // base 29 stays free.
  const auto source = [](int i) {
    return "{ data biosrc { org { taxname \"Felix " + std::to_string(i) + "\" } } , location " +
           interval(10 * i, 10 * i + 8, "whole") + " }";
  };
  return sequence("whole", "repr virtual , mol dna , length " + std::to_string(10 * count),
                  features(listed(count, source)));
}

// Every page of a part without features shows those of far segments.
std::string many_parts(int count, bool have_genes, const std::string& more_segments = "") {
  const auto name = [](int i) { return "p" + std::to_string(i); };
  const auto part = [&](int i) {
    const std::string gene =
        "{ data gene { locus \"g\" } , location " + interval(2, 7, name(i)) + " }";
    return sequence(name(i), "repr raw , mol dna , length 10 , seq-data iupacna \"ACGTACGTAC\"",
                    have_genes ? features(gene) : "");
  };
  // The whole comes first and names the parts by their accessions; the parts follow in a set of
  // their own. Additional segments have to begin with a comma.
  return "set { class segset , seq-set {\n" +
         sequence("whole",
                  "repr seg , mol dna , length " + std::to_string(10 * count) + " , ext seg {\n" +
                      listed(count, [&](int i) { return interval(0, 9, name(i)); }) +
                      more_segments + " }",
                  "") +
         " ,\nset { class parts , seq-set {\n" + listed(count, part) + " } } } }";
}

// The table of the printing test holds pointers to functions that take just a count, which a
// default argument wouldn't provide.
std::string many_parts(int count) { return many_parts(count, true); }
std::string many_bare_parts(int count) { return many_parts(count, false); }

// In another kind of set features lie on the parts, not on the whole.
std::string many_loose_parts(int count) {
  const std::string kind = "class parts";
  std::string record = many_parts(count);
  return record.replace(record.find(kind), kind.size(), "class other");
}

// No page shows publications among its features.
std::string many_publications(int count) {
  // The numbers begin at 1, not at 0.
  const auto publication = [](int i) {
    return "{ data pub { pub { lmid " + std::to_string(i + 1) + " } } , location " +
           interval(10 * i, 10 * i + 8, "far") + " }";
  };
  return sequence("far", "repr virtual , mol dna , length " + std::to_string(10 * count),
                  features(listed(count, publication)));
}
std::string many_parts_beside_far_ones(int count) {
  // These segments lie on the sequence "far" of many_publications, so that record has to be in
  // memory while this one is printed.
  const auto far = [](int i) { return interval(10 * i, 10 * i + 9, "far"); };
  return many_parts(count, false, " ,\n" + listed(count, far));
}

std::string plain_protein(const std::string& name) {
  return sequence(name, "repr raw , mol aa , length 2 , seq-data zorveaa \"MA\"", "");
}
std::string segmented_protein(const std::string& name) {
  // Two members come back, the protein and the one part it is built from, so the list that takes
  // them gets both.
  const std::string part = "part of " + name;
  return sequence(name, "repr seg , mol aa , length 2 , ext seg { " + interval(0, 1, part) + " }",
                  "") +
         " ,\n" + plain_protein(part);
}

// A publication is about each of them, and none has a name.
std::string many_proteins(int count, const std::string& topology,
                          std::string (*protein)(const std::string& name) = plain_protein) {
  const auto name = [](int i) { return "p" + std::to_string(i); };
  // Item i puts two features on the same nine bases, a coding region and a publication, and names
  // the protein that is added below under the same number.
  const auto coding = [&](int i) {
    const std::string place = interval(10 * i, 10 * i + 8, "whole");
    return "{ data cdregion { } , product whole " + id(name(i)) + " , location " + place +
           " } ,\n{ data pub { pub { lmid " + std::to_string(i + 1) + " } } , location " + place +
           " }";
  };
  return "set { class nuc-prot , seq-set {\n" +
         sequence("whole",
                  "repr virtual , mol dna , length " + std::to_string(10 * count) + " , topology " +
                      topology,
                  features(listed(count, coding))) +
         " ,\n" + listed(count, [&](int i) { return protein(name(i)); }) + " } }";
}
std::string many_proteins(int count) { return many_proteins(count, "linear"); }
std::string many_proteins_of_a_circle(int count) { return many_proteins(count, "circular"); }
std::string many_segmented_proteins(int count) {
  return many_proteins(count, "linear", segmented_protein);
}

// How often `seconds` of a record of many items holds those of one of few: 20 times the items.
template <class Seconds>
double growth(Seconds seconds) {
  // The shorter of two runs is taken, because a chance delay in the small case would make the
  // growth look smaller than it is.
  const double few = std::min(seconds(400), seconds(400));
  return seconds(8000) / few;
}
// Five times the 20 of strictly proportional time, and a quarter of the 400 that quadratic time
// would need.
constexpr double kMostGrowth = 100;

TEST(LongRecords, AreIndexedInProportionalTime) {
  ErrSetMessageLevel(SEV_MAX);
  using Record = std::string (*)(int count);
  // many_proteins is overloaded, and the conversion picks the version that takes only a count.
  for (const Record record : {Record(many_proteins), Record(many_segmented_proteins)}) {
    const auto seconds = [record](int count) {
      const OwnedEntry entry = read_record("Seq-entry ::= " + record(count) + "\n");
      // The clock starts after the record has been read, so parsing isn't measured. It counts
      // processor time, which other programs disturb less than time on the wall.
      const std::clock_t start = std::clock();
      EXPECT_NE(SeqMgrIndexFeatures(0, entry->data.pointer_value), 0);
      return double(std::clock() - start) / CLOCKS_PER_SEC;
    };
    EXPECT_LT(growth(seconds), kMostGrowth) << (record == many_segmented_proteins);
  }
}

TEST(LongRecords, ArePrintedInProportionalTime) {
  ErrSetMessageLevel(SEV_MAX);
  struct Row {
    std::string (*record)(int count);
    int32_t format, style;
    std::string (*beside)(int count) = nullptr;  // a record that it names
  };
  constexpr Row kRows[] = {
      {many_components, FLAT_MARDECK, FLATSTYLE_CONTIG},
      {many_sources, FLAT_MARDECK, FLATSTYLE_NORMAL},
      {many_parts, FLAT_MARDECK, FLATSTYLE_SEGMENTED},
      {many_parts, FLAT_MARDECK, FLATSTYLE_MASTER},
      {many_bare_parts, FLAT_MARDECK, FLATSTYLE_SEGMENTED},
      {many_loose_parts, FLAT_MARDECK, FLATSTYLE_SEGMENTED},
      {many_parts_beside_far_ones, FLAT_MARDECK, FLATSTYLE_SEGMENTED, many_publications},
      {many_proteins, FLAT_PELGRITH, FLATSTYLE_NORMAL},
      {many_proteins_of_a_circle, FLAT_PELGRITH, FLATSTYLE_NORMAL}};
  for (const Row& row : kRows) {
    const auto seconds = [&](int count) {
      const OwnedEntry entry = read_record("Seq-entry ::= " + row.record(count) + "\n");
      // Never handed to the printer. It only has to stay alive until the pages are done, since the
      // first record names its sequence; rows without such a record have null.
      const OwnedEntry beside =
          row.beside ? read_record("Seq-entry ::= " + row.beside(count) + "\n") : nullptr;
      const std::clock_t start = std::clock();
      const std::string pages =
          printed(entry.get(), {.format = row.format, .mode = FLATMODE_DUMP, .style = row.style});
      // Guards against a quick run that printed next to nothing: 8000 items must give more than
      // 80000 characters.
      EXPECT_GT(pages.size(), size_t(count) * 10) << &row - kRows;
      return double(std::clock() - start) / CLOCKS_PER_SEC;
    };
    EXPECT_LT(growth(seconds), kMostGrowth) << &row - kRows;
  }
}

}  // namespace
}  // namespace quorl
