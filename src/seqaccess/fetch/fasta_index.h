// Sequences from large FASTA files with an index beside each: "set1.idx" tells where the records of
// "set1.fa" begin.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "seqaccess/fetch/line_index.h"

namespace quorl {

// Writes the index of a FASTA file, or of another file of text records, beside it. False when it
// can't be read or written.
bool CreateFastaIndex(const std::string& path);
// Empty when it can't be read. A file whose lines are out of order is reported, and used.
std::vector<IndexedId> ReadFastaIndex(const std::string& path);
int64_t SearchFastaIndex(const std::vector<IndexedId>& index,
                         std::string_view id);  // -1: not there

// Files of chromosomes, "chr19.fa", for local identifiers such as "Hs19_1234".
bool IndexedFastaLibFetchEnable(const char* directory);
void IndexedFastaLibFetchDisable();

// All indexed files of a directory, for accessions and kx numbers. The data file's name may also
// end in ".fsa".
bool AltIndexedFastaLibFetchEnable(const char* directory);
void AltIndexedFastaLibFetchDisable();

}  // namespace quorl
