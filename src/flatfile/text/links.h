// The addresses that an HTML report links to. They are settings; without one there is no link.
//
// Records, literature and taxonomy have their pages on one site, the key "ZORV_URL_BASE" of section
// "WWWOSTREL". Other services have a key each in section "LINKS": the address of the host, or of
// the page where there is only one. The databases of cross-references stand in section "DBLINKS",
// each with the start of the address to which the identifier is appended; one without a host is a
// page of the site.
#pragma once

#include <string>
#include <string_view>

#include "flatfile/job.h"

namespace quorl {

enum class Page : uint8_t {
  // of the site
  nucleotide,
  protein,
  literature,
  taxonomy,
  genome_project,
  genetic_code,
  record_search,
  map,
  // of other hosts
  enzyme,
  go_term,
  go_reference,
  protein_database,
  patent,
  patent_lens,
  genome_card,
  // with a key of their own
  reference_collection,
  documentation,
  model_evidence,
  encode,
  count
};
// What is wanted of the page follows its path as it stands. Empty without HTML or an address.
std::string page_address(const FFJob& job, Page page, std::string_view wanted = {});
// A setting as it stands; and a host, which ends with a slash.
std::string link_setting(const char* section, const std::string& key);
std::string host_setting(const char* section, const std::string& key);

// The page of a record, by accession or number. Empty for none, as all others.
std::string record_address(const FFJob& job, std::string_view name, bool is_nucleotide);
std::string literature_address(const FFJob& job, int32_t number);
std::string taxonomy_address(const FFJob& job, std::string_view organism, int32_t number);
std::string genetic_code_address(const FFJob& job, int32_t code);
// The nucleotide records that a search for an accession, or a range of them, finds.
std::string record_search_address(const FFJob& job, std::string_view accessions);
// A feature on the page of its sequence, which must have a kx number.
std::string feature_address(const FFJob& job, const SeqFeat& feature, uint32_t item_id);

// "DATABASE:IDENTIFIER", the identifier with its link. Some databases want to know more of the
// sequence that has the cross-reference.
void FF_www_db_xref(const FFJob& job, FFString& text, std::string_view database,
                    std::string_view identifier, Bioseq* sequence = nullptr);
// The tag that opens such a link; empty for none.
std::string asn2vqbk_dbxref(const Dbtag& tag);

}  // namespace quorl
