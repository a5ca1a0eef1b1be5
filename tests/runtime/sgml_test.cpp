#include "runtime/text/sgml.h"

#include <gtest/gtest.h>

#include <string>

#include "runtime/error_record.h"

namespace quorl {
namespace {

TEST(Sgml, TurnsEntitiesIntoAscii) {
  static std::string posts;
  Qel_ErrSetHandler([](const ErrorDescription* post) {
    posts += post->text + "|";
    return 1;
  });
  EXPECT_EQ(Qel_LoadSgmlTableFromLocalArray(), 52);
  const struct {
    const char* sgml;
    const char* ascii;
    const char* post;
  } cases[] = {
      {"x &agr; y", "x <alpha> y", ""},
      {"&lt;&Ohgr;", "<<>", "Unrecognized SGML entity &Ohgr in [&lt;&Ohgr;]|"},
      {"a<b>c", "ac", ""},
      {"AT&T", "AT&T", ""},  // nothing that ends as an entity
      {"a<b", "a", "Unbalanced <> in SGML [a<b]|"},
  };
  for (const auto& c : cases) {
    char buffer[32];
    posts.clear();
    char* end = Qel_Sgml2Ascii(c.sgml, buffer, sizeof buffer);
    EXPECT_STREQ(buffer, c.ascii);
    EXPECT_EQ(*end, '\0');
    EXPECT_EQ(posts, c.post);
    EXPECT_EQ(Qel_Sgml2AsciiLen(c.sgml), std::string(c.ascii).size());
  }
  char small[4];
  EXPECT_EQ(Qel_Sgml2Ascii("&agr;", small, sizeof small), small + 3);
  EXPECT_STREQ(small, "<al");
  Qel_ErrSetHandler(nullptr);
}

}  // namespace
}  // namespace quorl
