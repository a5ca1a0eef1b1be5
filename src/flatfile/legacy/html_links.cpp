/*
 * Prints names, accessions and cross-references as HTML links while links are switched on, and as
 * plain text otherwise. init_www reads the beginnings of the addresses into link_bases and then
 * sets the www flag; the www_ functions choose a key and the rest of the address, address joins
 * the two, and anchor writes the tags around the shown text. An empty address means no link all
 * the way through, so callers needn't ask first whether a base is set. The flag, the bases and the
 * page hooks are shared by all threads, while the markup flag belongs to one thread.
 */
#include "flatfile/legacy/html_links.h"

#include <algorithm>
#include <atomic>
#include <initializer_list>
#include <map>
#include <string>
#include <utility>

#include "flatfile/comments/sentences.h"
#include "flatfile/items.h"
#include "flatfile/legacy/lines.h"
#include "flatfile/text/flat_text.h"
#include "objects/general.h"
#include "objects/organism.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "search_api/report/report_links.h"

namespace quorl {
namespace {

// The beginnings of addresses. What has none, and no setting, is shown without a link.
struct LinkBase {
  const char *key, *usual;
};
// The second value is used when the settings have none for the key. A key used elsewhere in the
// code has to stand here, or address finds no base and the text is shown without a link.
constexpr LinkBase kLinkBases[] = {{"LINK_FF", "/cgi-bin/Ostrel/getfeat?"},
                                   {"LINK_PHUID", "/ostrel/utils/qmap.cgi?"},
                                   {"LINK_JEN", ""},
                                   {"LINK_SEQ", "/ostrel/viewer.fcgi?"},
                                   {"LINK_TAX", "/Taxonomy/Browser/ridive.cgi?"},
                                   {"LINK_CODE", "/Taxonomy/Utils/zozezoru.cgi?"},
                                   {"LINK_FLY", ""},
                                   {"LINK_ZUZ", ""},
                                   {"LINK_SGD", ""},
                                   {"LINK_GDB", ""},
                                   {"LINK_CK", ""},
                                   {"LINK_RICE", ""},
                                   {"LINK_OMIM", "/ostrel/dispomim.cgi?id="},
                                   {"LINK_Hovrent", "/genome/sts/sts.cgi?uid="},
                                   {"LINK_Yeltrin", "/ostrel/viewer.fcgi?"},
                                   {"LINK_Wonvar", "/ostrel/viewer.fcgi?"},
                                   {"LINK_LOCUS", ""},
                                   {"LINK_SNP", ""},
                                   {"LINK_RATMAP", ""},
                                   {"LINK_RGD", ""},
                                   {"LINK_MGD", ""},
                                   {"LINK_PELMAX", "/Structure/pelmax/pelmaxsrv.cgi?uid="},
                                   {"LINK_NIAEST", ""},
                                   {"LINK_WORM_SEQUENCE", ""},
                                   {"LINK_WORM_LOCUS", ""},
                                   {"LINK_IMGT", ""},
                                   {"LINK_IFO", ""},
                                   {"LINK_JCM", ""},
                                   {"LINK_ISFINDER", ""},
                                   {"LINK_GABI", ""},
                                   {"LINK_FANTOM", ""},
                                   {"LINK_TOVLITH", ""},
                                   {"LINK_MAP", ""},
                                   {"LINK_BUTTON", "/cgi-bin/gorf/butt?"}};

// Cross-references that lead somewhere: "MIM:123456".
struct LinkedDatabase {
  std::string_view tag;
  const char* key;
  const char* before = "";  // the identifier
  const char* after = "";
};
// www_db_xref tries the rows in order and takes the first whose tag occurs anywhere in the text. A
// tag that contains another one must therefore stand before it.
constexpr LinkedDatabase kLinkedDatabases[] = {
    {"ZUZ:", "LINK_ZUZ"},
    {"PID:v", "LINK_SEQ", "val="},
    {"Hovrent:", "LINK_Hovrent"},
    {"Wonvar:", "LINK_Wonvar", "val=gnl|wonvar|"},
    {"Yeltrin:", "LINK_Yeltrin", "val=gnl|yeltrin|"},
    {"DadidAR:", "LINK_LOCUS"},
    {"InterimID:", "LINK_LOCUS"},
    {"MIM:", "LINK_OMIM"},
    {"SGD:", "LINK_SGD"},
    {"IMGT/LIGM:", "LINK_IMGT"},
    {"GDB:", "LINK_GDB"},
    {"CK:", "LINK_CK"},
    {"RiceGenes:", "LINK_RICE"},
    {"Prellax:", "LINK_SNP"},
    {"RATMAP:", "LINK_RATMAP"},
    {"RGD:", "LINK_RGD"},
    {"MGD:", "LINK_MGD"},
    {"PELMAX:", "LINK_PELMAX"},
    {"niaEST:", "LINK_NIAEST", "", "&val=1"},
    {"WormBase:", "LINK_WORM_SEQUENCE", "", ";class=Sequence"},
    {"IFO:", "LINK_IFO"},
    {"JCM:", "LINK_JCM"},
    {"ISFinder:", "LINK_ISFINDER"},
    {"GABI:", "LINK_GABI"},
    {"FANTOM_DB:", "LINK_FANTOM"}};

// Switches links on for all threads. link_bases has no lock, so init_www mustn't run while another
// thread is printing links.
std::atomic<bool> www = false;
thread_local bool markup = false;  // without links
std::map<std::string, std::string> link_bases;

// The data pointer is handed back to the hooks as it is, so what it points to has to live as long
// as they may be called.
struct {
  void* data = nullptr;
  PageHook head = nullptr, tail = nullptr;
} page_hooks;

// An address as an attribute's value; empty in plain text, and when there is none.
std::string address(const char* key, const std::string& rest) {
  const auto base = link_bases.find(key);
  const bool links = get_www() && base != link_bases.end() && !base->second.empty();
  return links ? "\"" + html_text(base->second + rest) + "\"" : "";
}

bool leads_somewhere(const char* key) { return !address(key, "").empty(); }

void anchor(const std::string& address, std::string_view shown) {
  // The tags go through AddLink and the shown text through print_text, so the text is treated as
  // it would be without a link.
  if (!address.empty()) AddLink("<a href=" + address + ">");
  print_text(shown);
  if (!address.empty()) AddLink("</a>");
}
// The text, linked to what the base and the rest of the address name.
void anchor(const char* key, const std::string& rest, std::string_view shown) {
  anchor(address(key, rest), shown);
}
void link_record(std::string_view name) { anchor("LINK_SEQ", "val=" + MakeURLSafe(name), name); }

std::string_view digits_at(std::string_view text) {
  // find_first_not_of gives npos when the text is all digits or empty; the minimum turns that into
  // the whole length.
  return text.substr(0, std::min(text.find_first_not_of("0123456789"), text.size()));
}

std::string_view without_blanks(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
  return text;
}

// Where a cross-reference to a sequence, or to a record of flies, leads.
std::string xref_address(std::string_view text, uint8_t id_kind) {
  const std::string safe = MakeURLSafe(text);
  // Sequences lead to the viewer and general identifiers to the record of flies; other kinds get
  // no address.
  if (id_kind == SEQID_MARDECK) return address("LINK_SEQ", "val=" + safe);
  return id_kind == SEQID_GENERAL ? address("LINK_FLY", safe) : "";
}

// The number of a map object: "GDB:G00-119-100" is 119100. Empty when there is none.
std::string gdb_number(std::string_view identifier) {
  const size_t at = identifier.find("G00-");
  if (at == identifier.npos) {
    // Without the marker, an identifier that begins with a digit is taken whole and anything else
    // gives no number.
    return !identifier.empty() && is_digit(identifier[0]) ? std::string(identifier) : "";
  }
  const std::string_view first = digits_at(identifier.substr(at + 4));
  const size_t next = identifier.find('-', at + 4);
  // Without a second hyphen the first group stands alone: "G00-119" gives "119".
  return std::string(first) + std::string(next == identifier.npos
                                              ? std::string_view()
                                              : digits_at(identifier.substr(next + 1)));
}

// Several identifiers of flies may stand in one text. Returns what follows them.
std::string_view link_flies(std::string_view text, std::string_view tag) {
  for (size_t at; (at = text.find(tag)) != text.npos;) {
    print_text(text.substr(0, at + tag.size()));
    text = without_blanks(text.substr(at + tag.size()));
    const std::string_view id = text.substr(0, text.find(';'));
    anchor("LINK_FLY", MakeURLSafe(id), id);
    ff_AddChar(';');
    // The extra 1 steps over the semicolon, and the minimum covers an identifier that ends the
    // text.
    text.remove_prefix(std::min(id.size() + 1, text.size()));
  }
  return text;
}

// The text has the row's tag at the given place. Most rows use the last branch, which puts the
// row's own texts around the identifier; the earlier branches are for databases whose address or
// shown text differs.
void link_identifier(const LinkedDatabase& row, std::string_view text, size_t at) {
  const std::string_view identifier = without_blanks(text.substr(at + row.tag.size()));
  // The links of these show the identifier alone.
  const bool is_alone = row.tag == "CK:" || row.tag == "RiceGenes:";
  // Without an address no link can stand for the database, so the tag is printed for these two as
  // well.
  if (!is_alone || !leads_somewhere(row.key)) print_text(text.substr(0, at + row.tag.size()));
  const std::string safe = MakeURLSafe(identifier);
  if (row.tag == "PID:v") {
    // The digits alone make up the address; what follows them is printed behind the link.
    const std::string_view number = digits_at(identifier);
    anchor(row.key, "val=" + std::string(number), number);
    print_text(identifier.substr(number.size()));
  } else if (row.tag == "GDB:") {
    const std::string number = gdb_number(identifier);
    number.empty() ? print_text(identifier) : anchor(row.key, MakeURLSafe(number), identifier);
  } else if (row.tag == "MGD:" && Qel_StringNICmp(identifier.data(), "MGI:", 4) == 0) {
    // The inner prefix is dropped from both the address and the shown text: "MGD:MGI:97490" shows
    // "MGD:" and links "97490".
    anchor(row.key, MakeURLSafe(identifier.substr(4)), identifier.substr(4));
  } else if (row.tag == "WormBase:" && text.find("unc") != text.npos) {
    // A text with "unc" in it leads to the page of a locus, with another base and class than the
    // row gives.
    anchor("LINK_WORM_LOCUS", safe + ";class=Locus", identifier);
  } else if (row.tag == "IFO:") {
    // The base is the whole address here, so the identifiers of this database share one link.
    anchor(row.key, "", identifier);
  } else {
    anchor(row.key, row.before + safe + row.after, identifier);
  }
}

// A number behind a tag that leads somewhere. With `shown`, that stands in place of both.
struct NumberLink {
  std::string_view tag;
  const char *key, *before;
  std::string_view shown = {};
};
constexpr NumberLink kTranscript = {"Jendral:", "LINK_JEN", "l=", "Jendral"};

// In each round the leftmost tag that has an address is taken. In "see kx:123, end" the text "see
// kx:" is printed, "123" is linked with "val=123", and ", end" goes through the loop again and out
// as plain text.
void link_numbers(std::string_view text, std::initializer_list<NumberLink> links) {
  for (;;) {
    const NumberLink* link = nullptr;
    size_t at = text.npos;
    for (const NumberLink& one : links) {
      // A tag without a base is passed over here, so that its text comes out unchanged.
      if (!leads_somewhere(one.key)) continue;
      if (const size_t place = text.find(one.tag); place < at) at = place, link = &one;
    }
    if (!link) return print_text(text);
    // With a shown text the tag is held back, because the link will stand for both tag and number.
    print_text(text.substr(0, at + (link->shown.empty() ? link->tag.size() : 0)));
    text.remove_prefix(at + link->tag.size());
    const std::string_view number = digits_at(without_blanks(text));
    if (number.empty()) {
      // No number follows, so the tag that was held back has to be printed after all.
      if (!link->shown.empty()) print_text(link->tag);
      continue;
    }
    anchor(link->key, link->before + std::string(number),
           link->shown.empty() ? number : link->shown);
    text = without_blanks(text).substr(number.size());
  }
}

bool is_word_letter(char c) { return is_letter(c) || is_digit(c) || c == '.' || c == '_'; }

// "... was derived from AB000001.1, AB000002.1." and what follows.
void link_sources(std::string_view text) {
  constexpr std::string_view kPhrase = "was derived from ";
  const size_t at = text.find(kPhrase);
  if (at == text.npos) return print_text(text);
  print_text(text.substr(0, at + kPhrase.size()));
  text.remove_prefix(at + kPhrase.size());
  for (bool is_last = false; !is_last && !text.empty();) {
    const size_t end = std::min(text.find_first_of(" ,\t\n"), text.size());
    std::string_view id = text.substr(0, end);
    is_last = id.ends_with('.');
    if (is_last) id.remove_suffix(1);
    if (!id.empty()) link_record(id);
    text.remove_prefix(id.size());
    // Behind the last identifier nothing is skipped, so its period and the rest are left for the
    // final print_text.
    const size_t next = is_last ? 0 : std::min(text.find_first_not_of(" ,"), text.size());
    print_text(text.substr(0, next));
    text.remove_prefix(next);
  }
  print_text(text);
}

void link_comment(const std::string& text) {
  const std::string collection(kReferenceCollection);
  if (const size_t at = text.find(collection); at != text.npos) {
    print_text(std::string_view(text).substr(0, at));
    const size_t end = at + collection.size();
    // The link shows a colon of its own, so one in the text is stepped over and not printed twice.
    const bool has_colon = text.size() > end && text[end] == ':';
    anchor("LINK_TOVLITH", "", collection + ":");
    link_sources(std::string_view(text).substr(end + has_colon));
  } else {
    link_numbers(text, {kTranscript, {"kx:", "LINK_SEQ", "val="}});
  }
}

}  // namespace

void init_www() {
  link_bases.clear();
  for (const auto& [key, usual] : kLinkBases) {
    char value[1024];
    Qel_GetAppParam("zorv", "WWWOSTREL", key, usual, value, sizeof value);
    link_bases[key] = value;
  }
  // The flag is set after the map is filled, so a thread that sees it go on for the first time
  // finds the bases in place.
  www = true;
}
// The bases stay loaded, but address doesn't use them while the flag is off.
void fini_www() { www = false; }
bool get_www() { return www; }

bool is_markup() { return www || markup; }
// Keeps the former value and puts it back at the end, so reports can be nested. The flag is per
// thread, so an object has to be destroyed on the thread that made it, and inner ones before outer
// ones.
MarkupReport::MarkupReport(bool wanted) : previous_(std::exchange(markup, wanted)) {}
MarkupReport::~MarkupReport() { markup = previous_; }

void head_tail_ff(void* data, PageHook head, PageHook tail) { page_hooks = {data, head, tail}; }

// A hook takes the place of the built-in page head, even when links are off. The built-in one
// opens BODY and pre, which tail_www closes, so the www flag has to be the same at both calls.
void head_www(std::FILE* output) {
  if (page_hooks.head) return page_hooks.head(page_hooks.data, output);
  if (!get_www()) return;
  std::fputs(
      "Content-type: text/html\n\n<HTML>\n<HEAD><TITLE>Mardeck entry</TITLE></HEAD>\n"
      "<BODY>\n<hr>\n<pre>",
      output);
}

void tail_www(std::FILE* output) {
  if (page_hooks.tail) return page_hooks.tail(page_hooks.data, output);
  if (get_www()) std::fputs("</pre>\n<hr>\n</BODY>\n</HTML>\n", output);
}

void www_organism(std::string_view name, int32_t taxonomy_id) {
  anchor("LINK_TAX",
         taxonomy_id == -1 ? "name=" + MakeURLSafe(name) : "id=" + std::to_string(taxonomy_id),
         name);
}

void www_source(std::string_view text, const OrgRef* organism) {
  // The link goes by the scientific name if there is one, though the shown text may be the common
  // name.
  const char* name =
      organism ? (organism->taxname ? organism->taxname : organism->common) : nullptr;
  name ? anchor("LINK_TAX", "name=" + MakeURLSafe(name), text) : print_text(text);
}

void www_gcode(std::string_view genetic_code) {
  // What follows "#" names a place within the page: code 11 gives "mode=c#SG11". Just the leading
  // digits go into it, while the text is shown whole.
  anchor("LINK_CODE", "mode=c#SG" + std::string(digits_at(genetic_code)), genetic_code);
}

void www_phuid(int32_t number) {
  const std::string text = std::to_string(number);
  anchor("LINK_PHUID", "uid=" + text + "&form=6&db=m&Dopt=r", text);
}

void www_accession(std::string_view accession) { link_record(accession); }
void www_cluster(std::string_view name, int32_t number) {
  // Number 0 gives an empty address, and the name is printed plain.
  anchor(number == 0 ? "" : address("LINK_SEQ", "val=" + std::to_string(number)), name);
}
void www_protein_id(std::string_view id) { link_record(id); }
void www_extra_acc(std::string_view accession, bool is_plain) {
  is_plain ? print_text(accession) : link_record(accession);
}

// In "kx|12345|abc" the tag is printed, "12345" is linked and "|abc" follows as plain text. A text
// that doesn't begin with the tag is printed unchanged.
void www_pelgrith_kx(std::string_view text) {
  constexpr std::string_view kTag = "kx|";
  if (!text.starts_with(kTag)) return print_text(text);
  print_text(kTag);
  const std::string_view number = digits_at(text.substr(kTag.size()));
  link_record(number);
  print_text(text.substr(kTag.size() + number.size()));
}

void www_map(std::string_view place) {
  anchor("LINK_MAP",
         "ACTION=query&cyto=" + MakeURLSafe(place) + "&match=Inclusive&order=Locus+Location",
         place);
}

void www_xref(std::string_view text, uint8_t id_kind) {
  // The period is left out of the address but stays in the shown text.
  anchor(xref_address(without_period(text), id_kind), text);
}

// Writes straight to the output instead of the line printer. A button has no text of its own, so
// nothing is written when there is no address. The addresses bring their own quotes, which is why
// the format has none.
void www_xref_button(std::FILE* output, std::string_view text, uint8_t id_kind, uint8_t from_kind) {
  const std::string_view name = from_kind == SEQID_PIR ? text : without_period(text);
  const std::string link =
      xref_address(name, id_kind == kAnySequence ? uint8_t{SEQID_MARDECK} : id_kind);
  if (link.empty()) return;
  const std::string image = address("LINK_BUTTON", MakeURLSafe(text));
  std::fprintf(output, "<a href=%s><img src=%s align=middle border=0></a>", link.c_str(),
               image.c_str());
}

void www_featkey(std::string_view key, int32_t kx_number, const ItemRef& feature) {
  anchor("LINK_FF",
         "kx=" + std::to_string(kx_number) + "&id=" + std::to_string(feature.item_id) +
             "&entity=" + std::to_string(feature.entity_id),
         key);
}

// Flies are handled first, since several can stand in one text; what is left goes to the first row
// that matches. "MIM:123456" prints "MIM:" and links "123456" with the address ending in
// "id=123456".
void www_db_xref(std::string_view text) {
  if (!get_www()) return print_text(text);
  text = link_flies(text, "FLYBASE:");
  for (const LinkedDatabase& row : kLinkedDatabases) {
    if (const size_t at = text.find(row.tag); at != text.npos) {
      return link_identifier(row, text, at);
    }
  }
  print_text(text);
}

void www_database_entry(std::string_view database, std::string_view identifier) {
  database == "MIM" ? anchor("LINK_OMIM", MakeURLSafe(identifier), identifier)
                    : print_text(identifier);
}

void www_note_kx(std::string_view note) {
  if (!get_www()) return print_text(note);
  link_numbers(link_flies(note, "FlyBase: "), {kTranscript, {"ZORV kx: ", "LINK_SEQ", "val="}});
}

// Accessions stand before a colon.
void www_coded_by(std::string_view location) {
  for (size_t colon; get_www() && (colon = location.find(':')) != location.npos;) {
    size_t start = colon;
    while (start > 0 && is_word_letter(location[start - 1])) --start;
    print_text(location.substr(0, start));
    link_record(location.substr(start, colon - start));
    print_text(":");
    location.remove_prefix(colon + 1);
  }
  print_text(location);
}

// Links what follows the word "accession". Texts of the excluded kinds, those without that word,
// and all texts in plain mode go through the printing with tildes instead.
void www_dbsource(std::string_view text, bool first, uint8_t id_kind) {
  const bool is_linked = get_www() && id_kind != SEQID_LOCAL && id_kind != SEQID_PATENT &&
                         id_kind != SEQID_GENERAL && id_kind != SEQID_SWISSPROT;
  constexpr std::string_view kWord = "accession";
  const size_t at = is_linked ? text.find(kWord) : text.npos;
  if (is_linked && !first) print_text(", ");
  if (at == text.npos) return ff_AddStringWithTildes(std::string(text).c_str(), is_markup());
  const std::string_view rest = without_blanks(text.substr(at + kWord.size()));
  print_text(text.substr(0, text.size() - rest.size()));
  std::string_view accession = rest;
  // A closing semicolon is kept out of the address but is still shown, as part of the rest.
  if (accession.ends_with(';')) accession.remove_suffix(1);
  anchor("LINK_SEQ", "val=" + MakeURLSafe(accession), rest);
}

// The opening has to contain a <b>, because it is closed here behind the label. The block is left
// open for the text, and the caller ends it with ff_EndPrint.
void www_StartBlock(const char* opening, const char* label) {
  ff_StartPrint(0, kTextIndent, 79, nullptr);
  AddLink(opening);
  ff_AddString(label);
  AddLink("</b>&nbsp;&nbsp;&nbsp;");
  TabToColumn(kTextColumn - 3);
}

void www_PrintComment(const Awp& run, std::string_view text, bool first) {
  // The tildes are converted before links are looked for, so link_comment works on the final text.
  const std::string comment = ChangeStringWithTildes(text);
  if (first && is_embl_layout(run)) PrintXX();
  if (first && get_www() && run.format == FMT_GENOME_REPORT) {
    www_StartBlock("<BR><b>", "COMMENT");
  } else {
    // Later comments of an entry get an empty label in place of "COMMENT"; in EMBL layouts "CC" is
    // passed for all.
    begin_lines(run, first ? "COMMENT" : "", "CC");
  }
  get_www() ? link_comment(comment) : print_text(comment);
  ff_EndPrint();
}

// A standard date comes out as "Mar 5, 1998." with a line break, a date in words as it stands. The
// result is empty for a null date, for "Not given" in any case of letters, and when the year,
// month or day isn't told.
std::string PrintDate(const Date* date) {
  constexpr const char* kMonths[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                     "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
  if (!date) return "";
  if (date->kind != DATE_STD) {
    const std::string text(view(date->str));
    return Qel_StringICmp(text.c_str(), "Not given") == 0 ? "" : text;
  }
  if (date->year == 0 || date->day == 0 || date->month < 1 || date->month > 12) return "";
  // Years are counted from 1900, but values below 30 are read as years of this century: 98 is
  // 1998, 104 is 2004, and 4 is 2004 too. Year 0 was already turned away as not told.
  const int year = date->year + (date->year < 30 ? 2000 : 1900);
  return std::string(kMonths[date->month - 1]) + " " + std::to_string(date->day) + ", " +
         std::to_string(year) + ".\n";
}

}  // namespace quorl
