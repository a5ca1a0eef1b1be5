// Index files: lines of an identifier, a tab and the place of its record in a data file. They are
// sorted whatever the case of the identifiers, and each is there once.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "objects/forward.h"
#include "seqaccess/fetch/local_files.h"

namespace quorl {

struct IndexedId {
  std::string id;
  int64_t offset;  // of the record; -1 when the line tells none
  int32_t file;    // number of the data file, where an index serves several
};

// In order of their identifiers, whatever the case.
bool is_sorted(std::span<const IndexedId> index);  // and without doubles
void sort_index(std::vector<IndexedId>* index);    // of equal ones the first stays
const IndexedId* find_id(std::span<const IndexedId> index, std::string_view id);  // or null

// A field of a line, counted from 0; tabs divide them.
std::string_view field_of(std::string_view line, size_t number);
int64_t number_of(std::string_view text);  // -1 for what is no number
// All lines of an index file; none when it can't be read.
std::vector<IndexedId> read_index(const std::string& path);

// Sorts and writes an index. False when it could not all be written.
bool write_index(const std::string& path, std::vector<IndexedId> index);

// The record that begins at a place of a text file: its top entry, or null.
SeqEntry* read_entry_at(std::FILE* file, int64_t offset);
// Calls act(top entry, place) for each record of a text file; null for one without sequences.
void read_all_entries(std::FILE* file, const std::function<void(SeqEntry*, int64_t)>& act);

}  // namespace quorl
