// The queries of the iterated profile search, one after another.
#pragma once

#include <cstdio>
#include <memory>
#include <vector>

#include "objects/forward.h"
#include "runtime/errors/error_record.h"
#include "runtime/record.h"

namespace quorl {

// A query with its records. Those of several may have the same identifiers, so that each can only
// be found by them while it has its turn. Where hides_query_ids() allows it, the searched ones have
// different identifiers and can be found all the time.
class ProfileQuery {
 public:
  // Takes the entry and the mask. The query has its turn from the start.
  ProfileQuery(SeqEntry* entry, SeqLoc* lower_case);
  ~ProfileQuery();
  ProfileQuery(const ProfileQuery&) = delete;
  ProfileQuery& operator=(const ProfileQuery&) = delete;

  void begin_turn();
  void end_turn();

  Bioseq* query() const { return query_; }        // as it was read; null when there is no protein
  Bioseq* searched() const { return searched_; }  // under the identifier that the search uses
  SeqLoc* lower_case() const { return lower_case_; }

  std::vector<ErrorDescription> posts;  // held back when it was read

 private:
  SeqEntry* const entry_;     // holds the query
  SeqLoc* const lower_case_;  // what -U masks
  Bioseq* query_ = nullptr;
  Bioseq* searched_ = nullptr;
};

class QueryReader {
 public:
  QueryReader() = default;
  ~QueryReader();
  QueryReader(const QueryReader&) = delete;
  QueryReader& operator=(const QueryReader&) = delete;

  // The first query, which may be that of a score matrix file. Null after a message.
  std::unique_ptr<ProfileQuery> read_first();
  // The next one, or null. What is to be said of it, or of why there is none, is held back.
  std::unique_ptr<ProfileQuery> MarvuReadNextQuerySequence();
  void post_end() const;  // says the latter

 private:
  std::unique_ptr<ProfileQuery> read_fasta_query();

  std::FILE* file_ = nullptr;
  long place_ = 0;  // of the last query, from 1
  bool at_end_ = false;
  std::vector<ErrorDescription> posts_;  // of the end
};

}  // namespace quorl
