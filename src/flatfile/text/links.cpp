/*
 * Puts together the addresses of an HTML report from settings and a table of paths, and appends
 * names that link to them. The appending functions build what is wanted of a page, pass it through
 * page_address() and hand the result to add_link(). An empty address means no link all along this
 * way, so a missing setting, a missing name or a report without HTML leaves just the name in the
 * text, and callers needn't check. What is wanted goes into the address unescaped, so names pass
 * through MakeURLSafe() first.
 */
#include "flatfile/text/links.h"

#include <array>

#include "flatfile/items.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objmgr/kx_cache.h"
#include "runtime/settings/config_values.h"
#include "search_api/report/report_links.h"
#include "seqaccess/ids/accession_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

struct PageRow {
  const char* host;  // its key; null for the site
  // Null where the setting is the whole address of the page; an empty path still means a host,
  // which gets its slash.
  const char* path;
};
// Page is the index, so the rows must follow the order of that enum. A row left out would shift
// those behind it to wrong pages and leave the last one null.
constexpr std::array<PageRow, size_t(Page::count)> kPages = {{
    {nullptr, "ravovav/"},
    {nullptr, "protein/"},
    {nullptr, "lumedo/"},
    {nullptr, "Taxonomy/Browser/wwwtax.cgi?"},
    {nullptr, "sites/ostrel?db=genomeprj&cmd=Retrieve&list_uids="},
    {nullptr, "Taxonomy/Utils/zozezoru.cgi?"},
    {nullptr, "sites/ostrel?db=Nucleotide&cmd=Search&term="},
    {nullptr, "projects/Tarvix/latlonview.html?"},
    {"ENZYMES", "enzyme/"},
    {"GENE_ONTOLOGY", "cgi-bin/amigo/go.cgi?view=details&depth=1&query=GO:"},
    {"GENE_ONTOLOGY", "cgi-bin/references.cgi#GO_REF:"},
    {"PROTEINS", "uniprot/"},
    {"PATENTS", "nph-Parser?patentnumber="},
    {"PATENT_LENS", "simple.cgi?patnum="},
    {"GENOME_CARDS", ""},
    {"REFERENCE_COLLECTION", nullptr},
    {"ANNOTATION_DOCUMENTS", nullptr},
    {"MODEL_EVIDENCE", nullptr},
    {"ENCODE", nullptr},
}};

}  // namespace

std::string link_setting(const char* section, const std::string& key) {
  char value[1024];
  // The default is empty, which callers take for no address.
  Qel_GetAppParam("zorv", section, key.c_str(), "", value, sizeof value);
  return value;
}

std::string host_setting(const char* section, const std::string& key) {
  std::string host = link_setting(section, key);
  // The paths in kPages begin without a slash. An empty host stays empty, or the slash alone would
  // pass for an address.
  if (!host.empty() && !host.ends_with('/')) host += '/';
  return host;
}

std::string page_address(const FFJob& job, Page page, std::string_view wanted) {
  if (!job.html) return "";
  const PageRow& row = kPages[size_t(page)];
  std::string address = !row.host  ? job.site
                        : row.path ? host_setting("LINKS", row.host)
                                   : link_setting("LINKS", row.host);
  // Tested before the path is added, as "protein/" alone would become a link relative to the
  // report.
  if (address.empty()) return "";
  if (row.path) address += row.path;
  return address += wanted;
}

std::string record_address(const FFJob& job, std::string_view name, bool is_nucleotide) {
  // Otherwise the link would lead to the bare path, without a record.
  if (name.empty()) return "";
  return page_address(job, is_nucleotide ? Page::nucleotide : Page::protein, MakeURLSafe(name));
}

std::string taxonomy_address(const FFJob& job, std::string_view organism, int32_t number) {
  if (number > 0) return page_address(job, Page::taxonomy, "id=" + std::to_string(number));
  std::string name;
  // Blanks and control characters become "+", the rest is escaped one by one: "Homo sapiens" gives
  // "name=Homo+sapiens". The cast keeps bytes above 127 out of the blanks.
  for (const char c : organism) name += uint8_t(c) <= ' ' ? "+" : MakeURLSafe({&c, 1});
  return page_address(job, Page::taxonomy, "name=" + name);
}

void FF_www_accession(const FFJob& job, FFString& text, std::string_view accession,
                      bool is_nucleotide) {
  text.add_link(record_address(job, accession, is_nucleotide), accession);
}

void FF_www_nuc_or_prot_id(const FFJob& job, FFString& text, std::string_view name,
                           int32_t kx_number, bool is_nucleotide) {
  // The number is preferred for the address, but the reader sees the name in either case.
  const std::string wanted = kx_number > 0 ? std::to_string(kx_number) : std::string(name);
  text.add_link(record_address(job, wanted, is_nucleotide), name);
}

void FF_www_phuid(const FFJob& job, FFString& text, int32_t number) {
  const std::string digits = std::to_string(number);
  text.add_link(page_address(job, Page::literature, digits), digits);
}

void FF_www_gcode(const FFJob& job, FFString& text, int32_t code) {
  const std::string digits = std::to_string(code);
  text.add_link(page_address(job, Page::genetic_code, "mode=c#SG" + digits), digits);
}

void FF_AddECnumber(const FFJob& job, FFString& text, std::string_view number) {
  text.add_link(page_address(job, Page::enzyme, MakeURLSafe(number)), number);
}

void FF_asn2vq_www_projID(const FFJob& job, FFString& text, int32_t project) {
  const std::string digits = std::to_string(project);
  text.add_link(page_address(job, Page::genome_project, digits), digits);
}

void FF_asn2vq_www_featkey(const FFJob& job, FFString& text, std::string_view key,
                           const SeqFeat& feature, uint32_t item_id) {
  // Without HTML nothing is looked up; the number is then 0 and the key stands alone.
  const SeqId* id = job.html ? SeqLocId(feature.location) : nullptr;
  const Bioseq* sequence = id ? BioseqFind(id) : nullptr;
  // The ids of the sequence are used if it can be found, else the one id of the location.
  const int32_t number = kx_number(sequence ? sequence->id : id);
  if (number <= 0) {
    text.add(key);
    return;
  }
  // A sequence that isn't found counts as a nucleotide.
  const bool is_protein = sequence && sequence->mol == MOL_AA;
  std::string wanted = std::to_string(number);
  // The feature's own id is the first choice, but only a positive number will do, not a text.
  const auto* own = feature.id.choice == FEATID_LOCAL ? record_of<ObjectId>(feature.id) : nullptr;
  if (own && !own->str && own->id > 0) {
    wanted += "?featID=" + std::to_string(own->id) + "&";
  } else if (feature.location->choice == SEQLOC_INT) {
    // Locations count from 0 and the page from 1, so 0 to 99 becomes "from=1&to=100". The wider
    // type keeps the added 1 from overflowing.
    wanted += "?from=" + std::to_string(int64_t{SeqLocStart(feature.location)} + 1) +
              "&to=" + std::to_string(int64_t{SeqLocStop(feature.location)} + 1) + "&";
  } else {
    // Each of the branches ends in "?" or "&", so that the report can follow directly, as in
    // "?featID=7&report=vqwithparts".
    wanted += item_id > 0 ? "?itemid=" + std::to_string(item_id) + "&" : "?";
  }
  wanted += is_protein ? "report=ytwithparts" : "report=vqwithparts";
  text.add_link(page_address(job, is_protein ? Page::protein : Page::nucleotide, wanted), key);
}

int32_t GetKxFromAccnDotVer(std::string_view accession) {
  // The parsed id is freed on return. Text that gives no id counts as unknown.
  const Owned<SeqId, SeqIdFree> id(SeqIdFromAccessionDotVersion(std::string(accession).c_str()));
  return id ? GetKXForSeqId(id.get()) : 0;
}

}  // namespace quorl
