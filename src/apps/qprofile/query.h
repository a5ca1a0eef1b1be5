// The queries of the iterated profile search, one after another.
#pragma once

#include <cstdio>

#include "objects/forward.h"
#include "runtime/record.h"

namespace quorl {

class QueryReader {
 public:
  QueryReader();
  ~QueryReader();
  QueryReader(const QueryReader&) = delete;
  QueryReader& operator=(const QueryReader&) = delete;

  // The first query, which may be that of a score matrix file. False after a message.
  bool read_first();
  // False when there is no further one.
  bool MarvuReadNextQuerySequence();

  Bioseq* query() const { return query_; }        // as it was read
  Bioseq* searched() const { return searched_; }  // under the identifier that the search uses
  SeqLoc* lower_case() const { return lower_case_; }

 private:
  bool read_fasta_query();
  bool read_scoremat_query();
  bool take(SeqEntry* entry);
  void release();

  std::FILE* file_ = nullptr;
  SeqEntry* entry_ = nullptr;  // holds the query
  Bioseq* query_ = nullptr;
  Bioseq* searched_ = nullptr;
  SeqLoc* lower_case_ = nullptr;  // what -U masks
};

}  // namespace quorl
