/*
 * Checks sequence identifiers in their written form: printed in each of several formats, parsed
 * from text, carried through both and compared. A text may hold a chain of identifiers, and the
 * chosen format decides whether one of them or the whole chain is written. Parsing gives null when
 * not even the first identifier can be read, and the tests show that as an empty text. Much
 * depends on the bar that separates the parts, since names may be missing and a chain may itself
 * contain a bar.
 */
#include <gtest/gtest.h>

#include "objects/general.h"
#include "tests/seqaccess/records.h"

namespace quorl {
namespace {

TEST(SequenceIdentifiers, AreWrittenInEveryFormat) {
  struct Case {
    const char* id;
    uint8_t format;
    const char* text;
  };
  // A pir identifier drops its version in the FASTA forms, but the accession with version still
  // shows it. A pdb chain written VB stands for the bar itself, which could not be told from a
  // separator; an empty chain is written as a blank. The ZIZOVAD general identifier is passed over
  // in the long form unless general ones are asked for. A format that is a character, such as '!',
  // serves as the separator, and an unknown one gives question marks.
  const Case cases[] = {
      {"kx|12345|vq|X00001.1|HSX", SEQID_TEXT_FASTA_LONG, "kx|12345|vq|X00001.1|HSX"},
      {"kx|12345|vq|X00001.1|HSX", SEQID_TEXT_FASTA_SHORT, "kx|12345"},
      {"kx|12345", SEQID_TEXT_FASTA_LONG, "kx|12345"},
      {"kx|7|kxm|8", SEQID_TEXT_FASTA_LONG, "kx|7"},
      {"vq|X00001.1|HSX", SEQID_TEXT_ACC_VERSION, "X00001.1"},
      {"vq|X00001.1|HSX", SEQID_TEXT_LOCUS, "HSX"},
      {"vq|X00001.1|HSX", SEQID_TEXT_ACCESSION, "X00001"},
      {"gnl|ZIZOVAD|a|tvl|NM_1", SEQID_TEXT_FASTA_LONG, "tvl|NM_1|"},
      {"gnl|ZIZOVAD|a|tvl|NM_1||", SEQID_TEXT_FASTA_LONG_GENERAL, "gnl|ZIZOVAD|a"},
      {"tr|A0A1|NAME_X", SEQID_TEXT_FASTA_SHORT, "tr|A0A1|NAME_X"},
      {"sp|P1.2|N", SEQID_TEXT_FASTA_SHORT, "sp|P1.2|N"},
      {"pir|A1.3|N", SEQID_TEXT_FASTA_SHORT, "pir|A1|N"},
      {"pir|A1.3|N", SEQID_TEXT_ACC_VERSION, "A1.3"},
      {"pir|A1.3|N", SEQID_TEXT_REPORT, "A1"},
      {"pdb|1abc|aa", SEQID_TEXT_FASTA_SHORT, "pdb|1ABC|AA"},
      {"pdb|1abc|aa", SEQID_TEXT_ACC_ONLY, "1ABC_AA"},
      {"pdb|1ABC|", SEQID_TEXT_FASTA_SHORT, "pdb|1ABC| "},
      {"pdb|1ABC|", SEQID_TEXT_ACC_ONLY, "1ABC"},
      {"pdb|1ABC|VB", SEQID_TEXT_ACC_ONLY, "1ABC_|"},
      {"pat|US|1234567|5", SEQID_TEXT_ACC_ONLY, "US1234567_5"},
      {"pgp|US|99/1|5", SEQID_TEXT_FASTA_SHORT, "pgp|US|99/1|5"},
      {"pat|US|7|5|pgp|US|99/1|5", SEQID_TEXT_FASTA_LONG, "pat|US|7|5"},
      {"gnl|DB|tag", SEQID_TEXT_REPORT, "DB:tag"},
      {"gnl|DB|tag", SEQID_TEXT_ACC_ONLY, "tag"},
      {"lcl|a|kx|3", SEQID_TEXT_FASTA_ALL, "lcl|a|kx|3"},
      {"vq|A|N", '!', "vq!A!N"},
      {"vq|A|N", 200, "???"},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(seqid_text(parse_id(c.id).get(), c.format), c.text) << c.id << " " << int(c.format);
  }
}

TEST(SequenceIdentifiers, ThatDoNotFitEndWithAMark) {
  char text[10];
  // Ten bytes leave room for nine characters, but a cut text stops at eight: seven of its own and
  // the mark. The returned pointer stands on the terminator, so a caller can go on writing there.
  EXPECT_EQ(SeqIdWrite(parse_id("kx|123456789").get(), text, 1, sizeof text), text + 8);
  EXPECT_STREQ(text, "kx|1234>");
  // A piece behind one that fits exactly vanishes without a mark.
  SeqIdWrite(parse_id("vq|ABCDE|NAME").get(), text, 1, sizeof text);
  EXPECT_STREQ(text, "vq|ABCDE");
}

TEST(SequenceIdentifiers, AreParsedUntilTheFirstThatFails) {
  // An accession is put in upper case, and a missing name still leaves its bar. When a later
  // identifier fails, those before it are kept. When the first fails, as with a pir or pdb that
  // lacks its second part, nothing is returned.
  const std::pair<const char*, const char*> cases[] = {
      {"vq|x00001.2", "vq|X00001.2|"},
      {"vq|.2", "vq|.2|"},
      {"vq|X1|N|", "vq|X1|N"},
      {"tvl|NM_1|name|kx|5", "tvl|NM_1|name"},
      {"kx|5|kx|4294967301", "kx|5"},  // a number that would wrap round to 5
      {"pir|A12345", ""},
      {"pdb|1ABC", ""},
      {"bad|x", ""},
      {"lcl|", ""},
      {"", ""},
  };
  for (auto [text, expected] : cases) {
    EXPECT_EQ(seqid_text(parse_id(text).get(), SEQID_TEXT_FASTA_ALL), expected) << text;
  }
  // With the four characters of its tag, the longest text taken here has 199 characters. One more
  // is refused, not cut short.
  EXPECT_EQ(parse_id(("lcl|" + std::string(195, 'x')).c_str()).get() != nullptr, true);
  EXPECT_EQ(parse_id(("lcl|" + std::string(196, 'x')).c_str()).get(), nullptr);
}

TEST(SequenceIdentifiers, SurviveWritingAndParsing) {
  // Each text is already in the form the writer uses, with bars behind missing names and chains in
  // upper case, so it must come back unchanged. "lcl|0007" comes through only if its zeros are
  // kept as text.
  const char* ids[] = {"lcl|7",           "lcl|0007",
                       "lcl|a b.c",       "bbs|1",
                       "bbm|2",           "kxm|3",
                       "vq|X00001.1|HSX", "emb|X1|",
                       "pir||NAME",       "sp|P1.2|N",
                       "tr|A0A1|NAME_X",  "pat|US|1234567|5",
                       "pgp|EP|99/1|5",   "tvl|NM_000001.1|",
                       "gnl|DB|tag",      "gnl|DB|12",
                       "kx|2147483647",   "dbj|D1.3|",
                       "prf|1|A",         "pdb|1ABC|A",
                       "pdb|1ABC|AA",     "pdb|1ABC| ",
                       "pdb|1ABC|VB",     "tpv|A1|",
                       "tpe|A1|",         "tpd|A1.1|N",
                       "hnx|A1.1|N",      "nat|A1.1|N"};
  for (const char* text : ids) {
    const OwnedId id = parse_id(text);
    ASSERT_NE(id, nullptr) << text;
    EXPECT_EQ(seqid_text(id.get(), SEQID_TEXT_FASTA_SHORT), text);
  }
  // As chains, too: the name of a text identifier never takes the tag behind it.
  for (const char* first : {"lcl|7", "vq|X00001.1|HSX", "emb|X1|", "gnl|DB|tag"}) {
    // The tag kx must start a new identifier even where the one before has an empty name.
    const std::string text = std::string(first) + "|kx|5";
    EXPECT_EQ(seqid_text(parse_id(text.c_str()).get(), SEQID_TEXT_FASTA_ALL), text);
  }
}

TEST(SequenceIdentifiers, KeepDigitsAsTextWhenTheNumberWouldReadBackDifferently) {
  auto is_text = [](const char* id) {
    return record_of<ObjectId>(parse_id(id).get())->str != nullptr;
  };
  // 2147483647 is the largest number that 32 signed bits hold, so one more has to stay text.
  // Leading zeros do so too, because the number would be written back as 1.
  EXPECT_FALSE(is_text("lcl|2147483647"));
  EXPECT_TRUE(is_text("lcl|2147483648"));
  EXPECT_TRUE(is_text("lcl|00000000001"));
}

TEST(SequenceIdentifiers, CompareByWhatTheyHave) {
  struct Case {
    const char *a, *b;
    uint8_t result;
  };
  // Accessions are compared across vq and emb and without regard to case. A version counts only
  // when both sides have one, and names decide when there are no accessions. Identifiers of
  // unrelated kinds, or general ones of different databases, are uncertain and not different.
  const Case cases[] = {
      {"vq|X00001", "emb|x00001.3", SEQID_COMP_SAME},
      {"vq|X00001.2", "emb|X00001", SEQID_COMP_SAME},
      {"vq|X00001.2", "emb|X00001.3", SEQID_COMP_DIFFERENT},
      {"vq||NAME", "emb||name", SEQID_COMP_SAME},
      {"lcl|a", "kx|1", SEQID_COMP_UNCERTAIN},
      {"gnl|A|1", "gnl|B|1", SEQID_COMP_UNCERTAIN},
      {"gnl|A|1", "gnl|A|2", SEQID_COMP_DIFFERENT},
      {"gnl|A|1", "gnl|a|1", SEQID_COMP_SAME},
      {"pdb|1ABC|A", "pdb|1abc|a", SEQID_COMP_SAME},
  };
  for (const Case& c : cases) {
    EXPECT_EQ(SeqIdComp(parse_id(c.a).get(), parse_id(c.b).get()), c.result) << c.a << " " << c.b;
  }
  // The chain has a vq|X in third place, and the answer is still no: a match that stands behind a
  // differing vq|Y does not count.
  EXPECT_FALSE(SeqIdIn(parse_id("vq|X").get(), parse_id("vq|Y|n|kx|5|vq|X|n").get()));
}

}  // namespace
}  // namespace quorl
