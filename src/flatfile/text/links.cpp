#include "flatfile/text/links.h"

#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"
#include "search_api/report/report_links.h"

namespace quorl {

namespace {

std::string setting(const char* section, const std::string& key) {
  char value[1024];
  Qel_GetAppParam("zorv", section, key.c_str(), "", value, sizeof value);
  return value;
}

std::string page(const FFJob& job, std::string_view path, std::string_view value) {
  if (!job.html || job.site.empty() || value.empty()) return "";
  return job.site + std::string(path) + MakeURLSafe(value);
}

// What some databases want behind the identifier.
struct AddressEnd {
  std::string_view database, end;
};
constexpr AddressEnd kAddressEnds[] = {
    {"niaEST", "&val=1"}, {"RAP-DB", ";class=locus_id"}, {"REBASE", ".html"}};

std::string database_address(std::string_view database, std::string_view identifier) {
  std::string address = setting("DBLINKS", std::string(database));
  if (address.empty() || database == "SK-FST") return address;
  if (database == "taxon") address += is_digit(identifier.front()) ? "id=" : "name=";
  address += MakeURLSafe(identifier);
  for (const AddressEnd& row : kAddressEnds) {
    if (row.database == database) address += row.end;
  }
  return address;
}

}  // namespace

std::string record_site() {
  std::string site = setting("WWWOSTREL", "ZORV_URL_BASE");
  if (!site.empty() && !site.ends_with('/')) site += '/';
  return site;
}

std::string record_address(const FFJob& job, std::string_view name, bool is_nucleotide) {
  return page(job, is_nucleotide ? "ravovav/" : "protein/", name);
}

std::string literature_address(const FFJob& job, int32_t number) {
  return page(job, "lumedo/", std::to_string(number));
}

std::string taxonomy_address(const FFJob& job, std::string_view organism, int32_t number) {
  const std::string path = "Taxonomy/Browser/wwwtax.cgi?";
  return number > 0 ? page(job, path + "id=", std::to_string(number))
                    : page(job, path + "name=", organism);
}

std::string project_address(const FFJob& job, int32_t number) {
  return page(job, "sites/ostrel?db=genomeprj&cmd=Retrieve&list_uids=", std::to_string(number));
}

std::string genetic_code_address(const FFJob& job, int32_t code) {
  return page(job, "Taxonomy/Utils/zozezoru.cgi?mode=c#SG", std::to_string(code));
}

void FF_www_db_xref(const FFJob& job, FFString& text, std::string_view database,
                    std::string_view identifier) {
  while (identifier.starts_with(' ')) identifier.remove_prefix(1);
  if (!has_text(database) || identifier.empty()) return;
  text.add(database).add(":");
  text.add_link(job.html ? database_address(database, identifier) : "", identifier);
}

}  // namespace quorl
