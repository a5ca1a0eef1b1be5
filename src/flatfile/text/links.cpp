#include "flatfile/text/links.h"

#include <array>

#include "flatfile/items.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "runtime/settings/config_values.h"
#include "search_api/report/report_links.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

struct PageRow {
  const char* host;  // its key; null for the site
  const char* path;
};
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
  Qel_GetAppParam("zorv", section, key.c_str(), "", value, sizeof value);
  return value;
}

std::string host_setting(const char* section, const std::string& key) {
  std::string host = link_setting(section, key);
  if (!host.empty() && !host.ends_with('/')) host += '/';
  return host;
}

std::string page_address(const FFJob& job, Page page, std::string_view wanted) {
  if (!job.html) return "";
  const PageRow& row = kPages[size_t(page)];
  std::string address = !row.host  ? job.site
                        : row.path ? host_setting("LINKS", row.host)
                                   : link_setting("LINKS", row.host);
  if (address.empty()) return "";
  if (row.path) address += row.path;
  return address += wanted;
}

std::string record_address(const FFJob& job, std::string_view name, bool is_nucleotide) {
  if (name.empty()) return "";
  return page_address(job, is_nucleotide ? Page::nucleotide : Page::protein, MakeURLSafe(name));
}

std::string literature_address(const FFJob& job, int32_t number) {
  return page_address(job, Page::literature, std::to_string(number));
}

std::string taxonomy_address(const FFJob& job, std::string_view organism, int32_t number) {
  if (number > 0) return page_address(job, Page::taxonomy, "id=" + std::to_string(number));
  std::string name;
  for (const char c : organism) name += uint8_t(c) <= ' ' ? "+" : MakeURLSafe({&c, 1});
  return page_address(job, Page::taxonomy, "name=" + name);
}

std::string genetic_code_address(const FFJob& job, int32_t code) {
  return page_address(job, Page::genetic_code, "mode=c#SG" + std::to_string(code));
}

std::string record_search_address(const FFJob& job, std::string_view accessions) {
  return page_address(job, Page::record_search, MakeURLSafe(accessions));
}

std::string feature_address(const FFJob& job, const SeqFeat& feature, uint32_t item_id) {
  if (!job.html || job.site.empty()) return "";
  const SeqId* id = SeqLocId(feature.location);
  const Bioseq* sequence = id ? BioseqFind(id) : nullptr;
  const int32_t number = kx_number(sequence ? sequence->id : id);
  if (number <= 0) return "";
  const bool is_protein = sequence && sequence->mol == MOL_AA;
  std::string wanted = std::to_string(number);
  const auto* own = feature.id.choice == FEATID_LOCAL ? record_of<ObjectId>(feature.id) : nullptr;
  if (own && !own->str && own->id > 0) {
    wanted += "?featID=" + std::to_string(own->id) + "&";
  } else if (feature.location->choice == SEQLOC_INT) {
    wanted += "?from=" + std::to_string(int64_t{SeqLocStart(feature.location)} + 1) +
              "&to=" + std::to_string(int64_t{SeqLocStop(feature.location)} + 1) + "&";
  } else {
    wanted += item_id > 0 ? "?itemid=" + std::to_string(item_id) + "&" : "?";
  }
  return page_address(job, is_protein ? Page::protein : Page::nucleotide,
                      wanted + (is_protein ? "report=ytwithparts" : "report=vqwithparts"));
}

}  // namespace quorl
