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

// The page of a record, by accession or number. Empty for none.
std::string record_address(const FFJob& job, std::string_view name, bool is_nucleotide);
std::string taxonomy_address(const FFJob& job, std::string_view organism, int32_t number);

// Each of these appends a name with a link to its page. That of a record is found by its kx number;
// 0 when only the name is known.
void FF_www_accession(const FFJob& job, FFString& text, std::string_view accession,
                      bool is_nucleotide);
void FF_www_nuc_or_prot_id(const FFJob& job, FFString& text, std::string_view name,
                           int32_t kx_number, bool is_nucleotide);
void FF_www_phuid(const FFJob& job, FFString& text, int32_t number);  // of a work
void FF_www_gcode(const FFJob& job, FFString& text, int32_t code);
void FF_AddECnumber(const FFJob& job, FFString& text, std::string_view number);
void FF_asn2vq_www_projID(const FFJob& job, FFString& text, int32_t project);
// The key of a feature, which leads to its place on the page of its sequence.
void FF_asn2vq_www_featkey(const FFJob& job, FFString& text, std::string_view key,
                           const SeqFeat& feature, uint32_t item_id);

// The kx number of the record "AB123456.2"; 0 when it isn't known.
int32_t GetKxFromAccnDotVer(std::string_view accession);

// "DATABASE:IDENTIFIER", the identifier with its link. Some databases want to know more of the
// sequence that has the cross-reference.
void FF_www_db_xref(const FFJob& job, FFString& text, std::string_view database,
                    std::string_view identifier, Bioseq* sequence = nullptr);
// The tag that opens such a link; empty for none.
std::string asn2vqbk_dbxref(const Dbtag& tag);

}  // namespace quorl
