// The addresses that an HTML report links to. They are settings; without one there is no link.
//
// The records, taxonomy and literature pages belong to one site, the key "ZORV_URL_BASE" of section
// "WWWOSTREL". The databases of cross-references have a key each in section "DBLINKS": the start of
// the address to which the identifier is appended.
#pragma once

#include <string>
#include <string_view>

#include "flatfile/job.h"

namespace quorl {

std::string record_site();  // the setting

// The page of a record, by accession or number. Empty for none, as all others.
std::string record_address(const FFJob& job, std::string_view name, bool is_nucleotide);
std::string literature_address(const FFJob& job, int32_t number);
std::string taxonomy_address(const FFJob& job, std::string_view organism, int32_t number);
std::string project_address(const FFJob& job, int32_t number);
std::string genetic_code_address(const FFJob& job, int32_t code);

// "DATABASE:IDENTIFIER", the identifier with its link.
void FF_www_db_xref(const FFJob& job, FFString& text, std::string_view database,
                    std::string_view identifier);

}  // namespace quorl
