// The report of an iterated search: what stands before, between and behind the rounds.
#pragma once

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

#include "apps/qprofile/query_rounds.h"
#include "legacy_engine/report/legacy_report.h"

namespace quorl {

struct QuorlSearchBlk;

class RoundReport {
 public:
  explicit RoundReport(const QUORL_OptionsBlk& options);

  // False after a message, which ends the program.
  bool open();
  bool close();  // false when something that was written did not reach its file

  void MarvuFormatHeader(const ProfileQuery& query);
  QuorlTickCallback begin_search(bool is_done) { return report_.begin_search(is_done); }
  void print_remarks(const std::string& text) const;  // of a pattern search
  void end_search() const { report_.end_search("done\n\n"); }

  // Has the threads make the texts of the rounds of this query that are searched already, and those
  // of next queries that are done, all at the same time. They are printed in their turn.
  void prepare(ProfileGroup& group, size_t first);
  void MarvuFormatMainOutput(const QueryRounds& query, const ProfileRound& round);
  // Searches that end with a pattern round have a constant of their own, else 0.
  void MarvuFormatFooter(const ProfileRound& last, double pattern_constant);

 private:
  LegacyHits hits_of(const QueryRounds& query, const ProfileRound& round) const;
  // The descriptions and, unless they are of a special kind, the alignments.
  LegacyReport::Parts parts_of(const LegacyHits& hits, const ProfileRound& round) const;
  void add_descriptions(const LegacyHits& hits, const ProfileRound& round,
                        LegacyReport::Parts* parts) const;
  // For XML: as many subjects as other views align.
  void add_iteration(LegacyHits hits);
  void print_pattern_alignments(const LegacyHits& hits, const PatternHits& pattern) const;
  // In place of the usual ones when pairs may be declined.
  void print_discontinuous_alignments(const LegacyHits& hits) const;

  const QUORL_OptionsBlk& options_;
  LegacyReport report_;
  ReportOutput records_;  // the alignments of all rounds
  // The first rounds of the query in hand, and those of the next ones.
  std::deque<std::vector<std::vector<LegacyReport::Text>>> prepared_;
};

// Writes the matrix of the search for people to read. False after a message.
struct ProfileColumns;
bool MarvuPrintPosMatrix(const char* name, const QuorlSearchBlk& search,
                         const ProfileColumns* columns);

}  // namespace quorl
