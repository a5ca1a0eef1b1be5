/*
 * Checks type trees: loading them from module text or dumps, finding types by path, linking
 * imports between modules, and printing them as modules or XML document types. Loaded modules join
 * a shared set that lookups with a null module search, so a module must be loaded before its types
 * can be found. Tests that provoke errors hold a Posts object, which counts error posts through a
 * handler for as long as it lives.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "runtime/asn/dtd_printer.h"
#include "runtime/asn/type_printer.h"
#include "runtime/errors/error_log.h"
#include "runtime/errors/error_post.h"
#include "runtime/memory.h"
#include "runtime/settings/config_values.h"
#include "tests/runtime/asn/sample.h"
#include "tests/test_directory.h"

namespace quorl {
namespace {

using sample::type;

// Returns the module as printed text, copied before the close because the stream owns its output.
std::string module_text(AsnModule* module) {
  AsnIo* stream = AsnIoNew(kAsnText | kAsnOutput, nullptr, nullptr, nullptr, nullptr);
  AsnPrintModule(module, stream);
  const std::string text = stream->output;
  AsnIoClose(stream);
  return text;
}

// Posts must not end the test program; the last one waits to be fetched.
class Posts {
 public:
  // Saves the error options before changing them, so that the destructor can put them back. Both
  // levels are raised to the maximum, and the handler counts posts. The count starts from 0 with
  // each new object.
  Posts() {
    ErrSaveOptions(&saved_);
    ErrSetFatalLevel(SEV_MAX);
    ErrSetMessageLevel(SEV_MAX);
    Qel_ErrSetHandler([](const ErrorDescription*) { return ++count; });
    count = 0;
  }
  ~Posts() {
    Qel_ErrSetHandler(nullptr);
    ErrRestoreOptions(&saved_);
  }
  // Static because the handler is a lambda without captures; objects alive at the same time would
  // share it.
  static inline int count;

 private:
  ErrorOptions saved_;
};

TEST(AsnTypes, PathsFindTypesElementsAndListElements) {
  const struct {
    const char* path;
    const char* xml_name;
    int kind;
  } cases[] = {
      {"Record", "Record", kAsnSequence},
      {"Record.places.E.range.strand", "Place_range_strand", kAsnEnumerated},
      {"Record.numbers.E", "Record_numbers_E", kAsnInteger},
      {"Record.parts.E.parts.E", "Record", kAsnSequence},  // a type that contains itself
      {"range.from", "Place_range_from", kAsnInteger},     // begins inside a structure
      {"x", "Point_x", kAsnInteger},
  };
  // Makes sure the sample module is loaded, since paths such as range.from and x don't begin with
  // one of its top types.
  ASSERT_TRUE(type("Record"));
  for (const auto& wanted : cases) {
    AsnType* found = type(wanted.path);
    ASSERT_TRUE(found) << wanted.path;
    // The XML name follows the type in which an element is declared, not the path used to reach
    // it. So Record.places.E.range.strand gives Place_range_strand, and a part within a part is
    // again Record.
    EXPECT_STREQ(found->xml_name, wanted.xml_name);
    EXPECT_EQ(AsnFindBaseIsa(found), wanted.kind);
  }
  // Case counts, a named value such as some is not a type, and neither a trailing dot nor an empty
  // path finds anything.
  for (const char* path : {"record", "Record.nothing", "Record.kind.some", "Record.id.", ""}) {
    EXPECT_FALSE(type(path)) << path;
  }
  int16_t count;
  // The two names of range.from give three entries: Place, range and from. The caller frees the
  // array alone, as the types in it belong to the tree.
  AsnType** way = AsnTypePathFind(nullptr, "range.from", &count);
  ASSERT_EQ(count, 3);  // with the enclosing type in front
  EXPECT_STREQ(way[0]->name, "Place");
  EXPECT_STREQ(way[2]->name, "from");
  Qel_MemFree(way);
}

TEST(AsnTypes, NamedValuesAreFoundByNumber) {
  EXPECT_STREQ(AsnEnumTypeStr(type("Record.strand"), 255), "other");
  EXPECT_STREQ(AsnEnumStr("Record.kind", 200), "many");
  EXPECT_EQ(AsnEnumStr("Record.kind", 4), nullptr);
  // A type without named values gives null, just like a number without a name.
  EXPECT_EQ(AsnEnumStr("Record.title", 1), nullptr);
}

TEST(AsnTypes, ImportsFindTheExportedTypeWhicheverTreeComesFirst) {
  const Posts posts;
  // Parses the text, passed as a pointer and a count of one piece, and hands the module to
  // AsnTreeLoad under a file name. A module pointer that is not null is taken in; a null one is
  // filled, as further below.
  const auto load = [](const char* name, std::string_view text) {
    AsnModule* modules = AsnModulesFromText(name, {&text, 1});
    return modules && AsnTreeLoad(name, nullptr, nullptr, &modules);
  };
  ASSERT_TRUE(load("user.h", R"(User-Mod DEFINITIONS ::= BEGIN
    IMPORTS Shared, Hidden FROM Source-Mod;
    User ::= SEQUENCE { a [0] Shared OPTIONAL, b [1] Hidden OPTIONAL }
    Users ::= SEQUENCE OF Shared END)"));
  // An import whose source module is not loaded yet has base kind -1, and this is not reported as
  // an error.
  EXPECT_EQ(AsnFindBaseIsa(AsnTypeFind(nullptr, "User.a")), -1);
  EXPECT_EQ(Posts::count, 0);

  // Records load their unit when they are read, so a type may be there just in time for its value.
  AsnType* users = AsnTypeFind(nullptr, "Users");
  // The same kind of value waits in text and in binary form. Lengths are given as numbers because
  // the binary one contains zero bytes.
  AsnIoMem* const late[] = {
      AsnIoMemOpen("r", "Users ::= { { x 5 } }", 21),
      AsnIoMemOpen("rb", "\x30\x80\x30\x80\xA0\x80\x02\x01\x05\0\0\0\0\0\0", 15)};
  AsnType* element = nullptr;
  for (AsnIoMem* in : late) {
    // Enters the list and stops right before the value of its first element, whose type Shared is
    // still unknown at that moment.
    AsnReadVal(in->stream, AsnReadId(in->stream, nullptr, users), nullptr);
    element = AsnReadId(in->stream, nullptr, users);
    ASSERT_TRUE(element);
  }

  ASSERT_TRUE(load("source.h", R"(Source-Mod DEFINITIONS ::= BEGIN EXPORTS Shared;
    Shared ::= SEQUENCE { x [0] INTEGER } Hidden ::= INTEGER END)"));
  EXPECT_EQ(AsnFindBaseIsa(AsnTypeFind(nullptr, "User.a")), kAsnSequence);
  for (AsnIoMem* in : late) {
    // Skipping needs the structure of Shared, so it works only if the import is resolved now that
    // the source module is there. Meeting Users again then marks the end of the list.
    EXPECT_TRUE(AsnSkipValue(in->stream, element));
    EXPECT_EQ(AsnReadId(in->stream, nullptr, users), users);
    EXPECT_EQ(AsnReadVal(in->stream, users, nullptr), kAsnEnd);
    AsnIoMemClose(in);
  }
  // Hidden exists in Source-Mod but is not exported, so it stays unresolved and this lookup is
  // what causes the single post.
  EXPECT_EQ(AsnFindBaseIsa(AsnTypeFind(nullptr, "User.b")), -1);
  EXPECT_EQ(Posts::count, 1);  // Hidden should be exported

  // Loading a known name again returns the module already there, and storing another under that
  // name is refused.
  AsnModule* known = nullptr;
  EXPECT_TRUE(AsnTreeLoad("source.h", nullptr, nullptr, &known));
  EXPECT_STREQ(known->module_name, "Source-Mod");
  EXPECT_FALSE(AsnStoreTree("source.h", known));
}

TEST(AsnTypes, ModuleTextWithFaultsIsRefused) {
  const Posts posts;
  // In turn: a missing module name, a comma before the closing brace, text that breaks off, an
  // undefined type, a type defined twice, a default that names no value, an unclosed string and a
  // value that isn't a number.
  const char* const faults[] = {
      "DEFINITIONS",
      "M DEFINITIONS ::= BEGIN A ::= SEQUENCE { a [0] INTEGER, } END",
      "M DEFINITIONS ::= BEGIN A ::= SEQUENCE { a [0] INTEGER",
      "M DEFINITIONS ::= BEGIN A ::= B END",
      "M DEFINITIONS ::= BEGIN A ::= NULL A ::= NULL END",
      "M DEFINITIONS ::= BEGIN A ::= SEQUENCE { a [0] INTEGER { b(1) } DEFAULT c } END",
      "M DEFINITIONS ::= BEGIN A ::= SEQUENCE { a [0] VisibleString DEFAULT \"b } END",
      "M DEFINITIONS ::= BEGIN A ::= INTEGER { b(x) } END",
  };
  for (std::string_view fault : faults) {
    Posts::count = 0;
    EXPECT_EQ(AsnModulesFromText("fault.h", {&fault, 1}), nullptr) << fault;
    // Exactly one post per fault: the first ends the reading, without a trail of follow-up
    // messages.
    EXPECT_EQ(Posts::count, 1) << fault;
  }
}

// Every module of the data model reads, numbers its elements by place, which makes reading fast,
// and comes back the same from its printed text.
TEST(AsnTypes, ModulesOfTheDataModelSurvivePrinting) {
  int count = 0;
  for (const auto& file :
       std::filesystem::directory_iterator(QUORL_SOURCE_DIR "/src/objects/modules")) {
    if (file.path().extension() != ".asn") continue;
    std::ifstream input(file.path());
    const std::string text{std::istreambuf_iterator<char>(input), {}};
    const std::string_view view = text;
    AsnModule* module = AsnModulesFromText("original", {&view, 1});
    ASSERT_TRUE(module) << file.path();
    const std::string printed = module_text(module);
    const std::string_view printed_view = printed;
    AsnModule* again = AsnModulesFromText("printed", {&printed_view, 1});
    ASSERT_TRUE(again) << printed;
    // Compares two printed texts, not the source, whose layout and comments may differ from the
    // printer's.
    EXPECT_EQ(module_text(again), printed);
    for (const AsnType* one = module->first_type; one; one = one->next) {
      // A row number above 0 belongs to structures with elements of their own. Lists are left out,
      // though they too have an element, E.
      const bool has_elements =
          one->refers_to && asn_own_elements(one) && !asn_is_list(one->refers_to->kind);
      EXPECT_EQ(one->member_row > 0, has_elements) << one->name;
    }
    ++count;
  }
  // Guards against a loop that passes because it found few or no modules.
  EXPECT_GT(count, 30);
}

TEST(AsnTypes, DocumentTypesDeclareWhatXmlHolds) {
  AsnIo* stream = AsnIoNew(kAsnText | kAsnOutput, nullptr, nullptr, nullptr, nullptr);
  AsnPrintTopTypeXML(stream, type("Place"));
  AsnPrintTopTypeXML(stream, type("Strand"));
  // Alternatives are joined by a bar and members of a sequence by a comma; a question mark means
  // optional and a star a list. Declarations go level by level, so the members of range follow
  // those of Place. Lines that look blank hold a space, and an opening parenthesis has one behind
  // it, so trimming trailing blanks would break the comparison.
  EXPECT_EQ(stream->output, R"(<!-- Definition of Place -->
 
<!ELEMENT Place ( 
               Place_whole |
               Place_range |
               Place_mix )>
 
<!ELEMENT Place_whole ( Name )>
<!ELEMENT Place_range ( 
               Place_range_from ,
               Place_range_to ,
               Place_range_strand? )>
<!ELEMENT Place_mix ( Place* )>
 
<!ELEMENT Place_range_from ( %INTEGER; )>
<!ELEMENT Place_range_to ( %INTEGER; )>
<!ELEMENT Place_range_strand ( Strand )>
 
 
 
<!-- Definition of Strand -->
 
<!ELEMENT Strand %ENUM; >
<!ATTLIST Strand value ( 
               plus |
               minus |
               other ) #REQUIRED >
 
 
 
)");
  AsnIoClose(stream);
}

TEST(AsnTypes, TreesMayComeFromDumps) {
  const TestDirectory directory;
  // The temporary stream closes with this statement, so the dump is complete before it is loaded.
  // An exclamation mark stands for a space inside a name, as OCTET!STRING shows below.
  std::ofstream("pair.dump") << R"(0 6 1
    401 Pair 1 -1  0 0 0 0 0  -32000 3 1 -32000
    0 a 128 0      0 0 0 0 0  -32000 4 -32000 2
    0 b 128 1      0 1 0 0 0  -32000 5 -32000 -32000
    311 SEQUENCE 0 16      0 0 0 0 0  -32000 -32000 -32000 -32000
    302 INTEGER 0 2        0 0 0 0 0  -32000 -32000 -32000 -32000
    304 OCTET!STRING 0 4   0 0 0 0 0  -32000 -32000 -32000 -32000
    Pair-Mod pair.dump 0 -32000)";
  Qel_TransientSetAppParam("zorv", "ZORV", "asnload", directory.path().c_str());
  AsnValueNode* values = nullptr;
  AsnType* types = nullptr;
  AsnModule* modules = nullptr;
  ASSERT_TRUE(AsnTreeLoad("pair.dump", &values, &types, &modules));
  EXPECT_STREQ(types->name, "Pair");
  EXPECT_STREQ(AsnFindPrimName(type("Pair.b")), "OCTET STRING");
  EXPECT_EQ(sample::converted("Pair ::= { a 1 , b '00'H }", "r", "w", types),
            "Pair ::= {\n  a 1 ,\n  b '00'H }\n");

  // Installed only now, when an error is expected. The module pointer goes back to null so that
  // the call has to load a tree instead of taking in the old one.
  const Posts posts;
  modules = nullptr;
  EXPECT_FALSE(AsnTreeLoad("missing.dump", &values, &types, &modules));
  EXPECT_GT(Posts::count, 0);
}

TEST(AsnTypes, HexadecimalTextGivesBytesAndLeavesAnUnpairedDigit) {
  const struct {
    const char* text;
    int64_t count;
    size_t left;
    const char* bytes;
  } cases[] = {{"1 a", 1, 0, "\x1A"},
               {"1", 0, 1, ""},
               {"0aFf \n7 ", 2, 2, "\x0A\xFF"},
               {"", 0, 0, ""},
               {"12x4", -1, 99, nullptr}};
  for (const auto& wanted : cases) {
    std::string text = wanted.text;
    size_t left = 99;
    // Converts in place, which works because two digits shrink to one byte. Blanks between digits
    // are skipped, so "1 a" gives 1A. What is left is counted in characters from the unpaired
    // digit on: "7 " makes 2. A wrong character gives -1 and leaves the 99 untouched.
    const int64_t count = AsnTypeStringToHex(text.data(), text.size(), text.data(), &left);
    ASSERT_EQ(count, wanted.count) << wanted.text;
    EXPECT_EQ(left, wanted.left) << wanted.text;
    // A failed case has no expected bytes, and its null pointer must not be compared.
    if (count < 0) continue;
    EXPECT_EQ(text.substr(0, static_cast<size_t>(count)), wanted.bytes);
  }
}

}  // namespace
}  // namespace quorl
