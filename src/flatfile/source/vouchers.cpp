/*
 * Writes specimen vouchers and coordinates into a page, as links when the page is HTML and the
 * value is understood, else as plain text. A voucher is split into code and number, the code is
 * looked up in a fixed table, and the host for it comes from the settings. Coordinates are checked
 * first, and then their own digits go into the address of a map page. Both functions fall back to
 * add_plain with the text as it was given, so a value that can't be linked is still shown.
 */
#include "flatfile/source/vouchers.h"

#include <algorithm>
#include <string>

#include "flatfile/text/links.h"
#include "record_utils/source_values/lat_lon.h"
#include "search_api/report/report_links.h"

namespace quorl {

namespace {

// An institution with its host, a key of section "LINKS", and what stands around the number in an
// address. Collections of one museum database are asked for by their code.
struct Institution {
  // Compared exactly, case included, with the voucher's code up to its first space. A collection
  // is part of it, as in "KU:IT", which is another entry than "KU:I".
  std::string_view code;
  const char* host;
  // The number goes between path and end, so for "PCC:7120" the address closes with "pcc7120.htm".
  // The title goes with the link.
  std::string_view path, end, title;
};
// One host setting serves all entries with this key. Their paths repeat the code, so the two have
// to be changed together.
constexpr char kMuseums[] = "MUSEUM_SPECIMENS";
constexpr std::string_view kResources = "Division of Genomic Resources, University of New Mexico",
                           kSouthwest = "Museum of Southwestern Biology, University of New Mexico",
                           kVertebrates = "Museum of Vertebrate Zoology, University of California",
                           kAlaska = "University of Alaska Museum of the North",
                           kWestern = "Western New Mexico University Museum",
                           kKansas = "University of Kansas, Museum of Natural History",
                           kFungi = "New Zealand Fungi (and Bacteria)";
// Searched from the top for an equal code; as no code occurs twice, the order is free.
constexpr Institution kInstitutions[] = {
    {"ATCC", "ATCC", "SearchCatalogs/linkin?id=", "", "American Type Culture Collection"},
    {"BCRC", "BCRC", "BSAS/controller?event=SEARCH&bcrc_no=", "&type_id=6&keyword=;;",
     "Bioresource Collection and Research Center"},
    {"CCMP", "CCMP", "SD/display.php?strain=CCMP", "",
     "Provasoli-Guillard National Center for Culture of Marine Phytoplankton"},
    {"CCUG", "CCUG", "default.cfm?page=search_record.cfm&db=mc&s_tests=1&ccugno=", "",
     "Culture Collection, University of Goteborg, Department of Clinical Bacteriology"},
    {"DSM", "DSM", "microorganisms/search_no.php?q=", "",
     "German Resource Center for Biological Material"},
    {"FSU<DEU>", "FSU", "data.php?fsu=", "", "Fungal Reference Center, University of Jena"},
    {"ICMP", "ICMP", "icmp/results_cultures.asp?ID=&icmpVAR=", "", kFungi},
    {"KU:I", "KU", "KU_Fish/detail.jsp?record=", "", kKansas},
    {"KU:IT", "KU", "KU_Tissue/detail.jsp?record=", "", kKansas},
    {"PCC", "PCC", "recherche/banques/PCC/docs/pcc", ".htm",
     "Pasteur Culture Collection of Cyanobacteria"},
    {"PCMB", "PCMB", "HBS/PCMB/results3.asp?searchterm3=", "",
     "Pacific Center for Molecular Biodiversity"},
    {"PDD", "PDD", "html/data_collections_details.asp?CID=", "", kFungi},
    {"TGRC", "TGRC", "Data/Acc/AccDetail.aspx?AccessionNum=", "",
     "Tomato Genetics Resource Center, University of California"},
    {"DGR:Bird", kMuseums, "guid/DGR:Bird:", "", kResources},
    {"DGR:Ento", kMuseums, "guid/DGR:Ento:", "", kResources},
    {"DGR:Fish", kMuseums, "guid/DGR:Fish:", "", kResources},
    {"DGR:Herp", kMuseums, "guid/DGR:Herp:", "", kResources},
    {"DGR:Mamm", kMuseums, "guid/DGR:Mamm:", "", kResources},
    {"MSB:Bird", kMuseums, "guid/MSB:Bird:", "", kSouthwest},
    {"MSB:Mamm", kMuseums, "guid/MSB:Mamm:", "", kSouthwest},
    {"MSB:Para", kMuseums, "guid/MSB:Para:", "", kSouthwest},
    {"MVZ:Bird", kMuseums, "guid/MVZ:Bird:", "", kVertebrates},
    {"MVZ:Egg", kMuseums, "guid/MVZ:Egg:", "", kVertebrates},
    {"MVZ:Herp", kMuseums, "guid/MVZ:Herp:", "", kVertebrates},
    {"MVZ:Hild", kMuseums, "guid/MVZ:Hild:", "", kVertebrates},
    {"MVZ:Img", kMuseums, "guid/MVZ:Img:", "", kVertebrates},
    {"MVZ:Mamm", kMuseums, "guid/MVZ:Mamm:", "", kVertebrates},
    {"MVZ:Page", kMuseums, "guid/MVZ:Page:", "", kVertebrates},
    {"MVZObs:Herp", kMuseums, "guid/MVZObs:Herp:", "", kVertebrates},
    {"NBSB:Bird", kMuseums, "guid/NBSB:Bird:", "",
     "National Biomonitoring Specimen Bank, U.S. Geological Survey"},
    {"PSU:Mamm", kMuseums, "guid/PSU:Mamm:", "", "Portland State University"},
    {"UAM:Bird", kMuseums, "guid/UAM:Bird:", "", kAlaska},
    {"UAM:Bryo", kMuseums, "guid/UAM:Bryo:", "", kAlaska},
    {"UAM:Crus", kMuseums, "guid/UAM:Crus:", "", kAlaska},
    {"UAM:Ento", kMuseums, "guid/UAM:Ento:", "", kAlaska},
    {"UAM:Fish", kMuseums, "guid/UAM:Fish:", "", kAlaska},
    {"UAM:Herb", kMuseums, "guid/UAM:Herb:", "", kAlaska},
    {"UAM:Herp", kMuseums, "guid/UAM:Herp:", "", kAlaska},
    {"UAM:Mamm", kMuseums, "guid/UAM:Mamm:", "", kAlaska},
    {"UAM:Moll", kMuseums, "guid/UAM:Moll:", "", kAlaska},
    {"UAM:Paleo", kMuseums, "guid/UAM:Paleo:", "", kAlaska},
    {"UAMObs:Mamm", kMuseums, "guid/UAMObs:Mamm:", "", kAlaska},
    {"WNMU:Bird", kMuseums, "guid/WNMU:Bird:", "", kWestern},
    {"WNMU:Fish", kMuseums, "guid/WNMU:Fish:", "", kWestern},
    {"WNMU:Mamm", kMuseums, "guid/WNMU:Mamm:", "", kWestern},
};

// Tildes become spaces and double quotes apostrophes, as the value may stand within a quoted
// qualifier.
void add_plain(FFString& text, std::string_view value) {
  text.FFAddOneString(value, Tildes::to_space, Quotes::to_apostrophes);
}

}  // namespace

void FF_www_specimen_voucher(const FFJob& job, FFString& text, std::string_view voucher) {
  const std::string_view value = flat_trimmed(voucher);
  // Without a colon this is npos, and the search below starts again at 0 and finds none either, so
  // the test there fails.
  size_t colon = value.find(':');
  // "UAM:Mamm:123": the collection belongs to the code.
  if (const size_t second = value.find(':', colon + 1);
      colon != value.npos && second != value.npos) {
    colon = second;
  }
  // The length is that of the voucher before trimming: "KU:1" has four characters and stays plain.
  if (!job.html || voucher.size() < 5 || colon == value.npos) return add_plain(text, voucher);
  // For "UAM:Mamm:123" the colon is now at 8, which gives the code "UAM:Mamm" and the number
  // "123". A third colon would stay in the number.
  const std::string_view code = value.substr(0, colon),
                         number = flat_trimmed(value.substr(colon + 1));
  // Words after a space in the code don't hinder the match: "ATCC Fungi" is looked up as "ATCC".
  // Without a space substr takes the whole code.
  const auto institution =
      std::ranges::find(kInstitutions, code.substr(0, code.find(' ')), &Institution::code);
  // The end of the table has to be tested first, as it has no host to read.
  std::string address =
      institution == std::end(kInstitutions) ? "" : host_setting("LINKS", institution->host);
  // Without a configured host there is no address, so a missing setting turns the link off and the
  // voucher is shown as text.
  if (address.empty() || number.empty()) return add_plain(text, voucher);
  // Only the number is escaped, as path and end already hold address syntax. Nothing is put
  // between host and path, so the setting has to bring its closing slash.
  address.append(institution->path).append(MakeURLSafe(number)).append(institution->end);
  // Only the number becomes the link text, and the code is written in full, including words that
  // the lookup left out. Spaces around the number are gone: "ATCC: 123" is shown as "ATCC:123".
  text.add(code).add(":").add_link(address, number, institution->title);
}

void FF_www_lat_lon(const FFJob& job, FFString& text, std::string_view coordinates) {
  // The checks below take C strings, and a view need not end in a null character, hence the copy.
  const std::string value(coordinates);
  const LatLonForm form = IsCorrectLatLonFormat(value.c_str());
  double latitude = 0, longitude = 0;
  // The parse comes last and counts only by its success; the address is made from the text, so
  // that no digits are lost or added by converting.
  if (!job.html || !form.is_correct || !form.lat_in_range || !form.lon_in_range ||
      !ParseLatLon(value.c_str(), &latitude, &longitude)) {
    return add_plain(text, coordinates);
  }
  // The digits as they are written: "10.5 S 20.25 W".
  const size_t north = value.find_first_of("NS"), east = value.find_first_of("EW");
  // The end is exclusive, which leaves out the letter; trimming removes the space before it.
  const auto number = [&](size_t from, size_t end) {
    return std::string(flat_trimmed(std::string_view(value).substr(from, end - from)));
  };
  // South and west become minus signs, so the example gives "lat=-10.5&lon=-20.25". The longitude
  // starts one past the letter of the latitude.
  const std::string wanted = std::string("lat=") + (value[north] == 'S' ? "-" : "") +
                             number(0, north) + "&lon=" + (value[east] == 'W' ? "-" : "") +
                             number(north + 1, east);
  text.add_link(page_address(job, Page::map, wanted), coordinates);
}

}  // namespace quorl
