// The table above the alignments of a text report: one line for each subject, with its best score.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

// What an iterated search knows about each alignment's subject from the iteration before.
enum SubjectMark : int16_t { kSeenBefore = 1, kCheckedBefore = 2, kInModel = 4 };

enum class SubjectChoice : int16_t { kAll = 1, kInModel = 2, kNotInModel = 3 };

struct DescriptionSettings {
  uint32_t options = 0;  // ReportOption
  int16_t line_len = 80;
  int32_t count = -1;     // most lines; -1 for all
  int32_t subjects = -1;  // that lines are chosen from, the first ones; -1 for all
  int32_t aligned = -1;   // the first ones, whose alignments links lead to; -1 for all
  SubjectChoice choice = SubjectChoice::kAll;
  const std::vector<int16_t>* marks = nullptr;  // SubjectMark bits of each alignment
  const char* db_list = nullptr;                // the searched databases, for links
  const char* db_name = nullptr;                // the configuration section of the download tool
  const char* root_path = nullptr;  // of images; null for the environment variable WWW_ROOT_PATH
};

// False when no subject was listed.
bool PrintDefLinesFromSeqAlign(const SeqAlign* aligns, std::FILE* fp,
                               const DescriptionSettings& settings);
// The same in two steps: the lines, perhaps of one part of the alignments after the other, and the
// table that holds them. Only a link above it asks for the alignments.
std::string description_lines(const SeqAlign* aligns, const DescriptionSettings& settings);
bool print_descriptions(const std::string& lines, const SeqAlign* aligns, std::FILE* fp,
                        const DescriptionSettings& settings);
// The tables of a pattern search: a chain of alignments for each occurrence of the pattern in the
// query. Tells whether the last table listed a subject.
bool PrintDefLinesExtra(const ValNode* aligns, const SeqLoc* occurrences, std::FILE* fp,
                        const DescriptionSettings& settings);

}  // namespace quorl
