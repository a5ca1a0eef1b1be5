// Searches that write their hits as lines of text while they run, in place of keeping them.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace quorl {

struct QUORL_HSP;
struct QuorlSearchBlk;

// Writes the lines of each subject that a search has finished, in the order of the database however
// many threads there are. The search's results callback has to give it every subject.
class HitLineWriter {
 public:
  // `lines_of` gives the lines of the subject in hand, from any thread.
  HitLineWriter(std::FILE* file, std::function<std::string(QuorlSearchBlk&)> lines_of);
  ~HitLineWriter();  // writes what is left after a failure
  HitLineWriter(const HitLineWriter&) = delete;
  HitLineWriter& operator=(const HitLineWriter&) = delete;

  void add(QuorlSearchBlk& search);

 private:
  void write_first();

  std::FILE* file_;
  std::function<std::string(QuorlSearchBlk&)> lines_of_;
  std::mutex mutex_;
  int32_t next_ = -1;                       // the next subject in order; -1 before the first
  std::map<int32_t, std::string> waiting_;  // by subject
};

// How the lines of greedy searches name the subject in hand and a query: by accession or number, or
// with the search's full identifiers by all of them. What has no name of its own has the first word
// of its title.
std::string subject_label(const QuorlSearchBlk& search, bool with_version);
std::string query_label(const QuorlSearchBlk& search, int32_t query, bool with_version);

// An HSP on both whole sequences: positions count from 1, those of the query on its plus strand.
struct HitPlace {
  bool minus;  // strand of the query
  int32_t query_start, query_end;
  int32_t subject_start, subject_end;
};
HitPlace place_of(const QuorlSearchBlk& search, const QUORL_HSP& hsp);

// The HSPs of the subject in hand as tabular lines, those of a greedy search.
std::string QgreedyPrintAlignInfo(const QuorlSearchBlk& search);
// The same of any other search. Gapped ones are aligned first. The records of the query, and of a
// subject without database, must be loaded.
std::string QuorlPrintAlignInfo(QuorlSearchBlk& search);

}  // namespace quorl
