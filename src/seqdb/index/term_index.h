// An inverted index: from a term to the numbers of all records that have it, and in which of their
// fields.
//
// The string index of the terms says where the list of each term lies. Lists are kept as coded
// arrays: the distances between neighbouring numbers, in Golomb's code for the list's own density.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "seqdb/index/sorted_index.h"

namespace quorl {

struct TermFiles {
  std::string base;
  std::string term_ext = "trm", index_ext = "tix";  // of the terms and their index
  std::string ca_ext = "ca", info_ext = "inf";      // of the lists and what they are, numbered
  int64_t max_file_size = 10'000'000;               // of lists, after which new files begin
};

// Builds all files from text files with a line for each term and record: the term, Ctrl-B, the
// number of the record, a blank and the field bits, sorted by term.
int32_t ISAMCreateDatabase(std::span<const std::string> input_files, const TermFiles& files);

// The records that have a term in one of the fields; a mask of 0 means any. `terms` is the index of
// the terms.
int32_t ISAMSearchTerm(ISAMObject* terms, const TermFiles& files, const char* term,
                       uint32_t field_mask, std::vector<int32_t>* records);

}  // namespace quorl
