// Titles as they are stored in records and shown in flat files: like those of FASTA output, but a
// protein's organism belongs to its text, and marks of third-party and transcriptome records are
// always set anew.
#pragma once

#include <cstddef>
#include <string>

#include "objects/forward.h"

namespace quorl {

struct TitleSource;  // title.h

// `source` receives the descriptor that the title came from, and may be null.
std::string record_title(Bioseq* sequence, bool ignore_title, bool all_protein_names,
                         TitleSource* source = nullptr);
char* NewCreateDefLine(TitleSource* source, Bioseq* sequence, bool ignore_title,
                       bool all_protein_names);  // a new string
bool NewCreateDefLineBuf(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                         bool ignore_title, bool all_protein_names);

}  // namespace quorl
