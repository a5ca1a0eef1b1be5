// What stands above each alignment of a pairwise report: the subject's descriptions and length,
// then the score, identity and strand or frame lines.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"
#include "search_api/report/alignment_summary.h"

namespace quorl {

struct TxAlignStatInfo {
  uint32_t options = 0;  // ReportOption
  int16_t line_len = 0;  // letters of a row and its margin
  int16_t indent_len = 0;
  Bioseq* bsp = nullptr;  // the subject, locked by the caller
  const Score* sp = nullptr;
  const AlignedPair* pair = nullptr;  // null: no identity line
  TxAlignSum sum = {};
  bool follower = false;          // the subject's description was printed before
  const char* segs = nullptr;     // the subject's ranges, for links
  const char* db_list = nullptr;  // the searched databases
  const char* db_name = nullptr;  // the configuration section of the download tool
};

// Appends the header to the text.
void FormatScoreFunc(const TxAlignStatInfo& info, std::string& text);
// The same for an alignment that stands by itself. The parts of a set count as one alignment, and
// what lies between them on the query as a gap. False, after a message, when a sequence can't be
// had.
bool FormatScoreFromSeqAlign(const SeqAlign* align, ReportedSequences& sequences, uint32_t options,
                             const DisplayMatrix& matrix, bool follower, std::string& text);
// "+1" to "+3", "-1" to "-3"
std::string NumToFrame(int16_t frame);

}  // namespace quorl
