// The file of neighbours: the sequences of a database and, pair by pair, how alike they are. Other
// clusters can be made from it without a new search, and an unfinished search can go on with it.
//
// Numbers stand in the byte order of the machine. First comes the kind of the identifiers and how
// many numbers, or bytes of text, they take; then the identifiers, the lengths and the pairs.
// Nothing marks the end: "pairs" is called "pairs.unfinished" until the search has ended.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <span>
#include <string>

#include "apps/qcluster/sequence_list.h"
#include "runtime/files/owned_file.h"

namespace quorl {

// The best alignment of two sequences.
struct Neighbours {
  int32_t query, subject;                // the query comes first in the database
  int32_t query_length, subject_length;  // aligned letters
  double bit_score;
  double identity;  // percent of the columns
};
static_assert(sizeof(Neighbours) == 32);

// These end the program when the file can't be written. It should have no buffer, so that the pairs
// of each call are there when the program is interrupted.
void write_sequences(const SequenceList& sequences, std::FILE* file);
void write_neighbours(std::span<const Neighbours> pairs, std::FILE* file);

// The file of a search that is under way.
class NeighbourOutput {
 public:
  // Opens what an interrupted run has left, if the search goes on with it.
  NeighbourOutput(const std::string& name, bool goes_on);

  std::FILE* file() const { return file_.get(); }  // null, with errno, when it can't be opened
  const std::string& name() const { return name_; }
  // Does it have its final name, and isn't empty? Then it must not be lost.
  bool is_finished() const;
  // Empties it, or lets pairs be added.
  bool begin(bool anew);
  bool finish();

 private:
  bool open(const std::string& name);

  std::string place_, unfinished_;
  std::string name_;  // one of both
  OwnedFile file_;
};
std::string unfinished_neighbours(const std::string& name);

// None when the file is no such file or ends too early.
std::optional<SequenceList> read_sequences(std::FILE* file);
// Fills the span as far as whole pairs follow, and tells how many.
size_t read_neighbours(std::span<Neighbours> pairs, std::FILE* file);

}  // namespace quorl
