/*
 * Loads the entity table, then turns short SGML texts into ASCII and compares the text, the
 * returned end, the separately computed length and the posted messages.
 */
#include "runtime/text/sgml.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/collected_posts.h"

namespace quorl {
namespace {

TEST(Sgml, TurnsEntitiesIntoAscii) {
  const CollectedPosts posts;
  EXPECT_EQ(Qel_LoadSgmlTableFromLocalArray(), 52);
  const struct {
    const char* sgml;
    const char* ascii;
    const char* post;
  } cases[] = {
      {"x &agr; y", "x <alpha> y", ""},
      {"&lt;&Ohgr;", "<<>", "Unrecognized SGML entity &Ohgr in [&lt;&Ohgr;]\n"},
      {"a<b>c", "ac", ""},
      {"AT&T", "AT&T", ""},  // nothing that ends as an entity
      {"a<b", "a", "Unbalanced <> in SGML [a<b]\n"},
  };
  for (const auto& c : cases) {
    char buffer[32];
    // Posts pile up, so those of the case before, its length call included, are wiped first.
    posts.texts().clear();
    char* end = Qel_Sgml2Ascii(c.sgml, buffer, sizeof buffer);
    EXPECT_STREQ(buffer, c.ascii);
    EXPECT_EQ(*end, '\0');
    EXPECT_EQ(posts.lines(), c.post);
    EXPECT_EQ(Qel_Sgml2AsciiLen(c.sgml), std::string(c.ascii).size());
  }
  char small[4];
  // "<alpha>" is cut to three characters, and the result points at the terminating zero.
  EXPECT_EQ(Qel_Sgml2Ascii("&agr;", small, sizeof small), small + 3);
  EXPECT_STREQ(small, "<al");
}

}  // namespace
}  // namespace quorl
