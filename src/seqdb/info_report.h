// The "Database:" block of reports: titles, and numbers of sequences and letters.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

namespace quorl {

// False when the databases can't be opened.
bool PrintDbInformation(const char* names, bool is_protein, int32_t line_length, std::FILE* file,
                        bool html);
// For the answer to a web request: databases of one organism, whose alias files are named by its
// taxonomy id, stand in lines of their own. With `link_completed` the completed ones are linked to
// the page that shows the request by genome (key "GENOMES" of section "LINKS").
bool PrintDbInformationWithRID(const char* names, bool is_protein, int32_t line_length,
                               std::FILE* file, bool html, const char* request_id,
                               bool link_completed);
// For a text and sizes that are known.
bool PrintDbInformationBasic(int32_t line_length, const std::string& text, int32_t count,
                             int64_t length, std::FILE* file, bool html);

}  // namespace quorl
