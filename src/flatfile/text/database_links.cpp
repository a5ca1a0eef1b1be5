// Links of cross-references: where each database has its records.
#include <algorithm>
#include <optional>

#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "runtime/text/text.h"
#include "search_api/report/report_links.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/flat_terms/database_names.h"

namespace quorl {

namespace {

// A setting with "://" is a complete address, while one without it is a path that goes behind
// job.site. A missing setting and a missing site both give an empty address, which add_link()
// takes for no link.
std::string database_setting(const FFJob& job, const std::string& name) {
  std::string address = link_setting("DBLINKS", name);
  if (address.empty() || address.find("://") != address.npos) return address;
  return job.site.empty() ? "" : job.site + address;
}

// Identifiers that hold a mark have pages of their own, with a key of their own.
struct MarkedPage {
  // The mark may stand anywhere in the identifier.
  std::string_view database, mark;
  const char* key;
  bool cuts;  // the identifier begins behind the mark
};
constexpr MarkedPage kMarkedPages[] = {
    {"FLYBASE", "FBa", "FLYBASE annotation", false},
    {"dictyBase", "_", "dictyBase gene", false},
    {"H-InvDB", "HIT", "H-InvDB transcript", false},
    {"H-InvDB", "HIX", "H-InvDB locus", false},
    {"HOMD", "tax_", "HOMD taxon", true},
    {"HOMD", "seq_", "HOMD sequence", true},
};

// What some databases want behind the identifier.
struct AddressEnd {
  std::string_view database, end;
};
constexpr AddressEnd kAddressEnds[] = {
    {"niaEST", "&val=1"}, {"RAP-DB", ";class=locus_id"}, {"REBASE", ".html"}};

// Empty without a sequence, a source or a name. The view copies nothing, so it is good only as
// long as the record's own text.
std::string_view organism_of(Bioseq* sequence) {
  const auto source = sequence ? source_of(sequence) : FoundItem<BioSource>();
  return view(source && source->org ? source->org->taxname : nullptr);
}

// Of the sequence itself, this database knows the genome. None for other identifiers.
std::optional<std::string> health_address(const FFJob& job, const std::string& identifier,
                                          Bioseq* sequence) {
  // No value sends database_address() on to the general setting, while an empty text ends the
  // search there without a link.
  if (!sequence || ValidateAccn(identifier.c_str()) != ACCN_VALID) return {};
  const auto ids = each(sequence->id);
  // The address is built from this sequence's organism, so the accession must be one of the
  // sequence's own. Capitals don't matter.
  const bool is_own = std::any_of(ids.begin(), ids.end(), [&](const SeqId& id) {
    return (is_international(id.choice) || id.choice == SEQID_OTHER) &&
           Qel_StringICmp(text_id(&id)->accession, identifier.c_str()) == 0;
  });
  const std::string_view organism = organism_of(sequence);
  if (!is_own || !has_text(organism)) return {};
  // The genus is the name up to its first blank, or all of it. "Influenza A virus" gives
  // "influenza", and with AB123456 the address ends in "influenza&zorvGenomicAccession=AB123456".
  std::string genus(organism.substr(0, organism.find(' ')));
  genus[0] = to_lower(genus[0]);
  const bool has_segments = Qel_StringNICmp(genus.c_str(), "influenza", 9) == 0;
  const std::string start =
      database_setting(job, has_segments ? "BioHealthBase segment" : "BioHealthBase genome");
  if (start.empty()) return "";
  return start + MakeURLSafe(genus) + (has_segments ? "&zorvGenomicAccession=" : "&locus=") +
         identifier;
}

// The identifier is a copy because a marked page may cut it. It mustn't be empty, as its first
// character is read for "taxon".
std::string database_address(const FFJob& job, const std::string& database, std::string identifier,
                             Bioseq* sequence) {
  if (!job.html || DbxrefIsValid(database).bad_capitals) return "";
  if (database == "BioHealthBase") {
    if (const auto address = health_address(job, identifier, sequence)) return *address;
  }
  std::string key = database;
  // The first row that fits wins. "tax_123" of HOMD gets the key "HOMD taxon" and goes on as
  // "123", while FLYBASE keeps the mark in its identifier.
  for (const MarkedPage& page : kMarkedPages) {
    const size_t mark = page.database == database ? identifier.find(page.mark) : identifier.npos;
    if (mark == identifier.npos) continue;
    key = page.key;
    if (page.cuts) identifier.erase(0, mark + page.mark.size());
    break;
  }
  if (database == "IMGT/GENE-DB" && organism_of(sequence) == "Mus musculus") key += " mouse";

  std::string address = database_setting(job, key);
  if (database == "taxon") {
    // The taxonomy page of the site stands in for a missing setting. The first character tells a
    // number from a name: "9606" gets "id=" before it, "Homo" gets "name=".
    const bool is_number = is_digit(identifier.front());
    if (address.empty()) address = page_address(job, Page::taxonomy);
    if (!address.empty()) address += is_number ? "id=" : "name=";
  }
  if (address.empty() || database == "SK-FST") return address;  // this one has a single page
  address += MakeURLSafe(identifier);
  // Added behind the escaped identifier, so that "&" and "=" keep their meaning in the address.
  for (const AddressEnd& row : kAddressEnds) {
    if (row.database == database) address += row.end;
  }
  return address;
}

}  // namespace

void FF_www_db_xref(const FFJob& job, FFString& text, std::string_view database,
                    std::string_view identifier, Bioseq* sequence) {
  while (identifier.starts_with(' ')) identifier.remove_prefix(1);
  if (!has_text(database) || identifier.empty()) return;
  text.add(database).add(":");
  // The text shows the identifier in full even where the address takes only the part behind a
  // mark.
  text.add_link(database_address(job, std::string(database), std::string(identifier), sequence),
                identifier);
}

std::string asn2vqbk_dbxref(const Dbtag& tag) {
  if (!tag.tag) return "";
  FFJob job;
  job.html = true;
  job.site = host_setting("WWWOSTREL", "ZORV_URL_BASE");
  FFString text = job.FFGetString();
  FF_www_db_xref(job, text, view(tag.db), number_text(tag.tag));
  const std::string link = text.printed();
  // printed() escapes the text before the link, so the first "<" opens the link's own tag. Without
  // an address there is none, and the result is empty.
  const size_t start = link.find('<');
  return start == link.npos ? "" : link.substr(start, link.find('>', start) + 1 - start);
}

}  // namespace quorl
