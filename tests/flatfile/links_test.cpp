// Pages for the browser: what leads where, when the settings know the addresses.
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "flatfile/text/links.h"
#include "objects/general.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "tests/flatfile/printed_pages.h"

namespace quorl {
namespace {

// Sets the addresses of the links before each test and takes them out afterwards, so the tests can
// expect exact links and leave no settings to others.
class FlatFileLinks : public testing::Test {
 protected:
  void SetUp() override {
    const auto set = [](const char* section, const char* key, const char* value) {
      Qel_TransientSetAppParam("zorv", section, key, value);
    };
    set("WWWOSTREL", "ZORV_URL_BASE", "http://site");
    set("LINKS", "ENZYMES", "http://enzymes");
    set("LINKS", "GENE_ONTOLOGY", "http://go");
    set("LINKS", "PATENTS", "http://patents");
    set("LINKS", "PATENT_LENS", "http://lens");
    set("LINKS", "ATCC", "http://atcc");
    set("LINKS", "MUSEUM_SPECIMENS", "http://museums");
    set("LINKS", "REFERENCE_COLLECTION", "http://collection");
    set("DBLINKS", "REBASE", "http://rebase/");
    set("DBLINKS", "HOMD", "http://homd/");
    set("DBLINKS", "HOMD taxon", "http://homd/taxon?");
    set("DBLINKS", "SK-FST", "http://fst/");
  }
  // No key is named, so each call is for a whole section. A section added to SetUp has to be added
  // here too.
  void TearDown() override {
    for (const char* section : {"WWWOSTREL", "LINKS", "DBLINKS"}) {
      Qel_TransientSetAppParam("zorv", section, nullptr, nullptr);
    }
  }
  static std::string page_of(const std::string& record, FlatFormat format = FLAT_MARDECK) {
    FFOptions options;
    options.format = format;
    options.mode = FLATMODE_SERVICE;
    options.flags = FLAT_HTML;
    return printed(read_record(record).get(), options);
  }
};

TEST_F(FlatFileLinks, LeadToWhatTheTextNames) {
  struct Row {
    const char *from, *to, *expected;
  };
  // Replacing the end of this entry with itself and one more entry appends to the list of
  // modifiers.
  constexpr char kMore[] = R"(subname "Kitty" })";
  // Of ATCC:12345 only the part behind the colon goes into the link, while the museums get the
  // whole of MVZ:Mamm:123. The same collection in small letters gets no link. South and west
  // become negative numbers, and a taxon that is a name instead of a number is looked up by name,
  // with a plus sign for the space.
  const Row rows[] = {
      {"", "", "ACCESSION   AB123456\n"},
      {"", "", R"(<a href="http://site/Taxonomy/Browser/wwwtax.cgi?id=9685">Felis catus</a>)"},
      {"", "",
       R"(     <a href="http://site/ravovav/77?from=3&amp;to=14&amp;report=vqwithparts">)"
       R"(CDS</a>             3..14)"},
      {"", "", R"(/EC_number="<a href="http://enzymes/enzyme/1.1.1.1">1.1.1.1</a>")"},
      {"", "", R"(/protein_id="<a href="http://site/protein/78">BAA00001.1</a>")"},
      {"", "",
       R"(/db_xref="taxon:<a href="http://site/Taxonomy/Browser/wwwtax.cgi?id=9685">9685</a>")"},
      {kMore, R"(subname "Kitty" } , { subtype culture-collection , subname "ATCC:12345" })",
       R"(/culture_collection="ATCC:<a href="http://atcc/SearchCatalogs/linkin?id=12345" )"
       R"(title="American Type Culture Collection">12345</a>")"},
      {kMore, R"(subname "Kitty" } , { subtype specimen-voucher , subname "MVZ:Mamm:123" })",
       R"(/specimen_voucher="MVZ:Mamm:<a href="http://museums/guid/MVZ:Mamm:123" )"},
      {kMore, R"(subname "Kitty" } , { subtype specimen-voucher , subname "atcc:12345" })",
       R"(/specimen_voucher="atcc:12345")"},
      {R"(name "Norway" })", R"(name "Norway" } , { subtype lat-lon , name "10.5 S 20.25 W" })",
       R"(<a href="http://site/projects/Tarvix/latlonview.html?lat=-10.5&amp;lon=-20.25">)"
       R"(10.5 S 20.25 W</a>)"},
      {R"(db "taxon" , tag id 9685)", R"(db "taxon" , tag str "Felis catus")",
       R"(wwwtax.cgi?name=Felis+catus">Felis catus</a>)"},
  };
  for (const Row& row : rows) {
    // An empty `from` stands for the record as it is.
    const std::string page = page_of(*row.from ? cat_record_with(row.from, row.to) : kCatRecord);
    EXPECT_NE(page.find(row.expected), page.npos) << row.expected << "\n" << page;
  }
}

TEST_F(FlatFileLinks, LeadToPatents) {
  std::string record = kCatRecord;
  const size_t start = record.find("pub { pub { article {"), end = record.find("update-date");
  // Everything from the article up to the date goes, so the new text has to end with the comma
  // that separates it from the date.
  record.replace(start, end - start,
                 R"(pub { pub { patent { title "Cats" ,
      authors { names std { { name name { last "Smith" , initials "J." } } } } ,
      country "US" , doc-type "A" , number "5234567" , date-issue std { year 1993 , month 8 } } } } ,
    )");
  const std::string page = page_of(record);
  for (const char* line :
       {R"(Patent: US <a href="http://patents/nph-Parser?patentnumber=5234567">5234567</a>-A)",
        R"(REMARK    CAMBIA Patent Lens: US )"
        R"(<a href="http://lens/simple.cgi?patnum=US5234567#list">5234567</a>)"}) {
    EXPECT_NE(page.find(line), page.npos) << line << page;
  }
  // The European page has no space between the country and the link.
  EXPECT_NE(page_of(record, FLAT_EMBL).find(R"(US<a href="http://patents/nph-Parser?)"), page.npos);
}

TEST_F(FlatFileLinks, KnowTheWaysOfDatabases) {
  struct Row {
    const char *database, *identifier, *expected;
  };
  // Names of databases are matched with their case: "rebase" gets nothing. REBASE has ".html"
  // added, HOMD uses its second address for tax_7 and passes on only the 7, and SK-FST leaves the
  // identifier out. A database without an address gives an empty string.
  const Row rows[] = {
      {"REBASE", "123", "<a href=\"http://rebase/123.html\">"},
      {"rebase", "123", ""},
      {"HOMD", "tax_7", "<a href=\"http://homd/taxon?7\">"},
      {"SK-FST", "x", "<a href=\"http://fst/\">"},
      {"taxon", "Homo", "<a href=\"http://site/Taxonomy/Browser/wwwtax.cgi?name=Homo\">"},
      {"Nowhere", "1", ""},
  };
  for (const Row& row : rows) {
    Dbtag tag = {};
    ObjectId id = {};
    // The tag merely borrows these strings and the id above, so they have to live until the call
    // has returned, and the tag must not be freed.
    std::string database = row.database, identifier = row.identifier;
    tag.db = database.data();
    tag.tag = &id;
    id.str = identifier.data();
    EXPECT_EQ(asn2vqbk_dbxref(tag), row.expected) << row.database;
  }
}

TEST_F(FlatFileLinks, LeadFromPageToPage) {
  // Three records in a row.
  const std::string record(kCatRecord + std::string("Seq-entry ::= ").size());
  std::string all = "Seq-entry ::= set { class mardeck , seq-set {\n" + record;
  for (const char* number : {"8", "9"}) {
    std::string other = record;
    for (const char* name : {"AB123456", "BAA00001", "kx 77", "kx 78"}) {
      for (size_t at = 0; (at = other.find(name, at)) != other.npos; ++at) {
        // Changes the last digit but one: with 8, AB123456 becomes AB123486 and kx 77 becomes kx
        // 87. The copies thus differ in their own names and still refer to themselves
        // consistently. The changed name no longer matches, so the search moves on.
        other.replace(at + std::strlen(name) - 2, 1, number);
      }
    }
    all += ",\n" + other;
  }
  const std::string page = page_of(all + "} }");
  // The middle record is the one with links both ways. Its anchors end in its own number, 87, and
  // those of its neighbours in 97 and 77.
  for (
      const char* line : {
          R"(<a name="locus_87"></a><div class="localnav"><ul class="locals">)"
          R"(<li><a href="#comment_87" title="Jump to the comment section of this record">Comment</a></li>)"
          R"(<li><a href="#feature_87" title="Jump to the feature table of this record">Features</a></li>)"
          R"(<li><a href="#sequence_87" title="Jump to the sequence of this record">Sequence</a></li></ul>)"
          R"(<ul class="nextprevlinks"><li class="next"><a href="#locus_97" title="Jump to AB123496.2">Next</a></li>)"
          R"(<li class="prev"><a href="#locus_77" title="Jump to AB123456.2">Previous</a></li></ul></div>)"
          "\n<pre class=\"mardeck\">LOCUS ",
          R"(<a name="comment_87"></a>COMMENT )",
          "//</pre>\n<a name=\"slash_97\"></a>",
      }) {
    EXPECT_NE(page.find(line), page.npos) << line << page;
  }
}

}  // namespace
}  // namespace quorl
