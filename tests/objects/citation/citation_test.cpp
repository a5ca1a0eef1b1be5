/*
 * Reads publications and their parts from ASN.1 text, then checks their labels, how they compare
 * and how they are written. Small helpers put the type name before a text and parse it, so the
 * tests state only the contents. Labels are compared together with their returned length, which is
 * not the length of the text in each case. The match functions return 0 for a match and otherwise
 * a sign that gives an order. Records built by hand own their strings, which are freed along with
 * them.
 */
#include "objects/citation/bibliography.h"
#include "objects/citation/citation_match.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "objects/citation/publication_label.h"
#include "tests/objects/record_streams.h"

namespace quorl {
namespace {

using Citations = RecordTest;
using Publication = Parsed<Pub, PubFree>;

// The caller's text begins with the kind of publication, such as phuid or article.
Publication pub(const std::string& text) { return Publication(PubAsnRead, "Pub ::= " + text); }

std::string authors(const std::string& names) { return "authors { names str { " + names + " } }"; }
// Begins with the word article and one space, which a test below cuts off to reuse the rest.
constexpr const char* kArticle =
    "article { title { name \"Growth of cells in culture\" } , authors { names std { { name name { "
    "last "
    "\"Smith\" , initials \"J.R.\" } } } } , from journal { title { iso-jta \"J Biol\" } , imp { "
    "date std { "
    "year 1990 , month 3 , day 5 } , volume \"12\" , issue \"3\" , pages \"45-67\" } } }";

// Returns the label, a slash and the returned length. Kind 0 gives the type alone, 1 the content
// and 2 both.
std::string label(const std::string& text, uint8_t kind, bool unique = false, int16_t size = 200) {
  const Publication p = pub(text);
  return label_text(
      [&](char* buffer, int16_t room) {
        return PubLabelUnique(p.get(), buffer, room, kind, unique);
      },
      size);
}

TEST_F(Citations, LabelsCiteInOneLine) {
  EXPECT_EQ(label(kArticle, 1), "Smith,J.R. (1990) J Biol 12:(3)45-67/36");
  // The unique form adds the first letters of the title's words: Growth of cells in culture gives
  // Gocic, and with the bar the length grows from 36 to 42.
  EXPECT_EQ(label(kArticle, 1, true), "Smith,J.R. (1990) J Biol 12:(3)45-67|Gocic/42");
  EXPECT_EQ(label(kArticle, 2), "Article: Smith,J.R. (1990) J Biol 12:(3)45-67/45");
  // Seven characters and the closing zero fill the room of 8.
  EXPECT_EQ(label(kArticle, 1, false, 8), "Smith,>/7");
  EXPECT_EQ(label("phuid 12345", 1), "QEL12345/8");
  EXPECT_EQ(label("phuid 12345", 2), "PHUID: QEL12345/15");
  EXPECT_EQ(label("phuid 12345", 0), "PHUID/5");
  // A submission shows the whole date, month first, and the space at the end counts: 13
  // characters.
  EXPECT_EQ(
      label("sub { authors { names str { \"A\" } } , date std { year 1999 , month 3 , day 5 } }",
            1),
      "A (3-5-1999) /13");
  EXPECT_EQ(label("pat-id { country \"US\" , id number \"5000000\" }", 1), "US5000000 /10");
  EXPECT_EQ(label("pat-id { country \"US\" , id number \"5000000\" }", 1, true), "US5000000 |/11");
  EXPECT_EQ(label("book { title { name \"Cells\" } , " + authors("\"B\"") +
                      " , imp { date str \"1980\" } }",
                  1),
            "B (1980) (in) Cells /20");
  // The article is cited first although the number comes first in the input.
  EXPECT_EQ(label("equiv { phuid 7 , " + std::string(kArticle) + " }", 1),
            "Smith,J.R. (1990) J Biol 12:(3)45-67 QEL7/41");
  EXPECT_EQ(label("gen { cit \"unpublished\" , " + authors("\"C\"") + " , title \"t\" }", 1),
            "CUnpublished/12");
}

// The count of such a label is 0, and callers rely on it.
TEST_F(Citations, ACitationOfTextAloneIsShownButNotCounted) {
  EXPECT_EQ(label("gen { cit \"Smith J, in press|SJ\" }", 1), "Smith J, in press/0");
  EXPECT_EQ(label("gen { cit \"Smith J, in press|SJ\" }", 1, true), "Smith J, in press|SJ/0");
  EXPECT_EQ(label("gen { }", 1), "?/0");
  // The 7 is the length of the prefix with its space; the text inside adds nothing.
  EXPECT_EQ(label("equiv { gen { cit \"In press\" } }", 2), "Equiv: In press/7");
  EXPECT_EQ(label("equiv { gen { cit \"In press\" } }", 1), "In press/0");
}

TEST_F(Citations, SetsAreLabelledByTheirSize) {
  const auto set_label = [](const char* set, uint8_t kind) {
    Parsed<PubSet, PubSetFree> pubs(PubSetAsnRead, std::string("Pub-set ::= ") + set);
    return label_text(
        [&](char* buffer, int16_t size) { return PubSetLabel(pubs.get(), buffer, size, kind); });
  };
  // One publication is named in the singular, and none or several in the plural.
  EXPECT_EQ(set_label("pub { phuid 5 }", 2), "Pub: 1 pub/10");
  EXPECT_EQ(set_label("article { }", 1), "0 pubs/6");
  EXPECT_EQ(set_label("article { }", 0), "Articles/8");
}

TEST_F(Citations, PublicationsMatchByNumbersFirst) {
  const auto match = [](const std::string& a, const std::string& b) {
    // Both publications live until the end of this statement, so the pointers hold during the
    // call.
    return PubMatch(pub(a).get(), pub(b).get());
  };
  // Cutting 8 characters removes the word article and its space, which leaves the braces that cit
  // needs.
  const std::string entry =
      "pharlit { em str \"x\" , cit " + std::string(kArticle).substr(8) + " , lmid 7 }";
  const std::string other =
      "pharlit { em str \"x\" , cit { from journal { title { name \"Z\" } , imp { date "
      "str \"1\" } } } , lmid 7 }";
  // The citations differ, but the equal lmid decides.
  EXPECT_EQ(match(entry, other), 0);
  // An article has no number of its own, so here the citation inside the entry is compared.
  EXPECT_EQ(match(entry, kArticle), 0);
  // A number and an article have nothing in common to compare. The result is then 2 or -2, and
  // swapping the two turns the sign.
  EXPECT_EQ(match("phuid 5", kArticle), -2);
  EXPECT_EQ(match(kArticle, "phuid 5"), 2);
  EXPECT_EQ(match("phuid 5", "phuid 6"), -1);
  // One member that matches is enough for a set of equivalents.
  EXPECT_EQ(match("equiv { lmid 7 , " + std::string(kArticle) + " }", "lmid 7"), 0);
  EXPECT_EQ(match("pat-id { country \"US\" , id number \"5\" }",
                  "pat-id { country \"us\" , id number \"5\" }"),
            0);
  // A missing publication gives a value other than 0, and the two functions use different ones.
  EXPECT_EQ(PubMatch(nullptr, pub("phuid 5").get()), 2);
  EXPECT_EQ(PubEquivMatch(pub("phuid 5").get(), nullptr), 1);
}

TEST_F(Citations, AuthorListsCompareNameByName) {
  const auto match = [](const std::string& a, const std::string& b, bool all) {
    const auto read = [](const std::string& names) {
      return Parsed<AuthList, AuthListFree>(AuthListAsnRead,
                                            "Auth-list ::= { names " + names + " }");
    };
    return AuthListMatch(read(a).get(), read(b).get(), all);
  };
  const auto last = [](const std::string& name) {
    return "{ name name { last \"" + name + "\" } }";
  };
  // Structured names are compared in full, so Smith comes before Smithson.
  EXPECT_EQ(match("std { " + last("Smith") + " }", "std { " + last("Smithson") + " }", true), -1);
  // Plain strings match when one begins with the other, as they may hold more than the last name.
  EXPECT_EQ(match("str { \"Smithson\" }", "str { \"Smith\" }", true), 0);
  const std::string jones = "std { " + last("Smith") + " , " + last("Jones") + " }";
  const std::string brown = "std { " + last("Smith") + " , " + last("Brown") + " }";
  // Without the flag the differing second authors do not matter; with it Jones comes after Brown.
  EXPECT_EQ(match(jones, brown, false), 0);
  EXPECT_EQ(match(jones, brown, true), 1);
  // When one list ends first with all names equal so far, it comes first.
  EXPECT_EQ(match("std { " + last("Smith") + " }", jones, true), -1);
}

TEST_F(Citations, GenericCitationsCompareWhatBothHave) {
  const auto match = [](const char* a, const char* b, bool exact) {
    const auto read = [](const char* text) {
      return Parsed<CitGen, CitGenFree>(CitGenAsnRead, std::string("Cit-gen ::= { ") + text + " }");
    };
    return CitGenMatch(read(a).get(), read(b).get(), exact);
  };
  // An equal serial number alone is not enough for an exact match, but it is for a loose one.
  EXPECT_EQ(match("serial-number 3", "serial-number 3", true), -1);
  EXPECT_EQ(match("serial-number 3", "serial-number 3", false), 0);
  // The volume stands on one side only, so the loose comparison passes over it and the exact one
  // does not.
  EXPECT_EQ(match("volume \"1\" , title \"t\"", "title \"t\"", false), 0);
  EXPECT_EQ(match("volume \"1\" , title \"t\"", "title \"t\"", true), 1);
  // Letter case is ignored: by their ASCII codes, B with 66 would come before a with 97.
  EXPECT_EQ(match("journal { name \"B\" }", "journal { name \"a\" }", false), 1);
}

TEST_F(Citations, TitlesOfDifferentFormsStillHaveAnOrder) {
  Parsed<Title, TitleFree> name(TitleAsnRead, "Title ::= { name \"a\" }");
  Parsed<Title, TitleFree> both(TitleAsnRead, "Title ::= { name \"a\" , issn \"1\" }");
  // Only one title has an ISSN, so the result is 2 or -2, with the sign telling which side lacks
  // it.
  EXPECT_EQ(TitleMatch(name.get(), both.get(), TITLE_ISSN), -2);
  EXPECT_EQ(TitleMatch(both.get(), name.get(), TITLE_ISSN), 2);
  EXPECT_EQ(TitleMatch(both.get(), name.get(), TITLE_NAME), 0);
}

// Programs build these by hand, and may leave the kind unset.
TEST_F(Citations, PartsAreWrittenWithoutTheirKind) {
  const Owned<Affil, AffilFree> affiliation(AffilNew());
  // The string has to be a saved copy, because AffilFree frees it with the record.
  affiliation->city = Qel_StringSave("Rome");
  EXPECT_EQ(text_of(affiliation.get(), AffilAsnWrite), "Affil ::= std { city \"Rome\" }");
  const Owned<AuthList, AuthListFree> authors(AuthListNew());
  // The kind of the list is left unset, and its node is still written as a plain string.
  authors->names = new_record<ValNode>();
  authors->names->data.pointer_value = Qel_StringSave("A");
  EXPECT_EQ(text_of(authors.get(), AuthListAsnWrite), "Auth-list ::= { names str { \"A\" } }");
  Parsed<Title, TitleFree> title(TitleAsnRead, "Title ::= { name \"a\" , issn \"1\" }");
  // Gives the first part a kind that the writer does not know, so only the ISSN is written.
  const uint8_t known = std::exchange(title->choice, uint8_t{11});
  EXPECT_EQ(text_of(title.get(), TitleAsnWrite), "Title ::= { issn \"1\" }");
  // Puts the kind back before TitleFree runs, which has to know what the part holds.
  title->choice = known;
}

TEST_F(Citations, MeetingsMayHaveNoPlace) {
  for (const char* place : {"", " , place str \"Rome\""}) {
    const std::string text =
        "proc { book { title { name \"P\" } , " + authors("\"B\"") +
        " , imp { date str \"1980\" } } , meet { number \"3\" , date str \"May\"" + place + " } }";
    const Publication p = pub(text);
    // The same text must come back both with and without the place.
    EXPECT_EQ(text_of(p.get(), PubAsnWrite), "Pub ::= " + text);
  }
}

TEST_F(Citations, OldVersionsOfAnEntryEndEarly) {
  Parsed<PharlitEntry, PharlitEntryFree> entry(
      PharlitEntryAsnRead,
      "Pharlit-entry ::= { em str \"x\" , cit { from journal { title { name \"Z\" } , imp { date "
      "str \"1\" } } } "
      ", abstract \"a\" , lmid 99 , pub-type { \"review\" } , status prepharlit }");
  const std::string common =
      "em str \"x\" , cit { from journal { title { name \"Z\" } , imp { date str \"1\" } } } , "
      "abstract \"a\"";
  // Version 4 drops everything after the abstract and writes a uid, here 0 because the entry has
  // none.
  EXPECT_EQ(text_of(entry.get(), PharlitEntryAsnWrite, 4),
            "Pharlit-entry ::= { uid 0 , " + common + " }");
  // Checked before the next write, so these messages belong to version 4 alone.
  EXPECT_EQ(messages(), "ASN4: PHUID=0 written\nASN4: LumedoId stripped\n");
  // Version 5 keeps the lmid and the types but still leaves out the status.
  EXPECT_EQ(text_of(entry.get(), PharlitEntryAsnWrite, 5),
            "Pharlit-entry ::= { " + common + " , lmid 99 , pub-type { \"review\" } }");
}

}  // namespace
}  // namespace quorl
