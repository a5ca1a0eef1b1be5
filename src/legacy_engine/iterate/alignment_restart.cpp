/*
 * Turns a multiple alignment in a text file into a `PSIMsa` over the query's positions and has a
 * profile computed from it. The lines are first gathered into blocks, the blocks are joined to one
 * string per sequence, and the string that spells the query decides which columns are kept. The
 * count of lines per block has to be checked before the joining, which uses the first block's
 * count as an index into the others. Helpers report failure by an empty result or false, and
 * `read_restart_alignment` turns that into `std::nullopt` and the closing messages.
 */
#include "legacy_engine/iterate/alignment_restart.h"

#include <algorithm>
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

namespace {

constexpr std::string_view kBlanks = " \t";

// The cast keeps bytes above 127 from becoming negative, for which `std::isalpha` is undefined.
bool isProteinChar(char c) { return std::isalpha(static_cast<unsigned char>(c)) || c == '-'; }
char upper(char c) { return static_cast<char>(std::toupper(static_cast<unsigned char>(c))); }

// Warnings are posted; the caller's messages tell what they led to.
void warn(const std::string& text) {
  post_error("LegacyEngine", SEV_WARNING, 0, 0, "\n%s", text.c_str());
}

void tell(QuorlErrorList* messages, const char* function, const char* text) {
  QuorlConstructErrorMessage(function, text, kQuorlWarning, messages);
}

using Block = std::vector<std::string>;  // its lines

// The runs of lines that don't begin with a blank. None after a message when there is no file.
std::vector<Block> read_blocks(const char* filename, QuorlErrorList* messages) {
  std::vector<Block> blocks;
  std::FILE* file = Qel_FileOpen(filename, "rb");
  if (!file) {
    warn("Could not open alignment checkpoint file");
    tell(messages, "posFindAlignmentDimensions", "Could not open alignment checkpoint file\n");
    return blocks;
  }
  bool in_block = false;
  // `getline` allocates this buffer and enlarges it as needed, so one `free` behind the loop is
  // enough, also when no line was read.
  char* line = nullptr;
  size_t capacity = 0;
  for (ssize_t length; (length = getline(&line, &capacity, file)) >= 0;) {
    // A view into the shared buffer, good until the next `getline`; the block gets a copy of its
    // own.
    std::string_view text(line, static_cast<size_t>(length));
    while (!text.empty() && (text.back() == '\n' || text.back() == '\r')) text.remove_suffix(1);
    // A line that begins with a blank ends the block even if text follows, so a ruler or
    // conservation line that starts with spaces is dropped and not taken for a sequence.
    const bool blank = text.empty() || kBlanks.find(text.front()) != kBlanks.npos;
    if (!blank) {
      if (!in_block) blocks.emplace_back();
      blocks.back().emplace_back(text);
    }
    in_block = !blank;
  }
  std::free(line);
  Qel_FileClose(file);
  return blocks;
}

bool posFindAlignmentDimensions(const std::vector<Block>& blocks, QuorlErrorList* messages) {
  // Compares with the first block: counts of 3, 3 and 2 are reported as block 3 having 2
  // sequences. With no blocks the loop doesn't run and the result is false without a message from
  // here.
  for (size_t i = 1; i < blocks.size(); ++i) {
    if (blocks[i].size() == blocks[0].size()) continue;
    warn("Inconsistent number of sequences across alignment blocks, first block has " +
         std::to_string(blocks[0].size()) + " while block " + std::to_string(i + 1) + " has " +
         std::to_string(blocks[i].size()) + " sequences");
    tell(messages, "posFindAlignmentDimensions",
         "Could not read alignment due to different number of sequences in different blocks\n");
    return false;
  }
  return !blocks.empty();
}

// What follows the name of a line.
std::string_view aligned_text(std::string_view line) {
  // When nothing is found the position is `npos`, which `std::min` cuts to the length of the line.
  // A line with a name alone so gives an empty text and no exception.
  line.remove_prefix(std::min(line.find_first_of(kBlanks), line.size()));
  line.remove_prefix(std::min(line.find_first_not_of(kBlanks), line.size()));
  return line;
}

// The columns of every sequence, one string each. Empty after a message about a character.
std::vector<std::string> posReadAlignment(const std::vector<Block>& blocks,
                                          QuorlErrorList* messages) {
  std::vector<std::string> rows(blocks.front().size());
  for (const Block& block : blocks) {
    const std::string_view first = aligned_text(block.front());
    // The first line sets the width of the block, up to its first character that is neither letter
    // nor "-". With "ACD-E 60" it is 5: "ACDFEGG" then adds "ACDFE", while "ACD" is too short and
    // fails the whole alignment.
    const auto columns =
        static_cast<size_t>(std::ranges::find_if_not(first, isProteinChar) - first.begin());
    for (size_t i = 0; i < rows.size(); ++i) {
      const std::string_view text = aligned_text(block[i]).substr(0, columns);
      if (text.size() < columns || !std::ranges::all_of(text, isProteinChar)) {
        tell(messages, "posReadAlignment",
             "Invalid character or wrong number of characters in a sequence\n");
        warn("Invalid character or wrong number of characters in sequence index " +
             std::to_string(i + 1) + "\n");
        return {};
      }
      rows[i] += text;
    }
  }
  return rows;
}

// The columns of a row that hold the letters of the query, in order; fewer than it has when the row
// is another sequence.
std::vector<size_t> query_columns(const std::string& row, std::span<const uint8_t> query) {
  std::vector<size_t> columns;
  for (size_t i = 0; i < row.size() && columns.size() < query.size(); ++i) {
    // Gaps in the query's row are columns where other sequences have insertions. They are passed
    // over and so get no position in the result.
    if (row[i] == '-') continue;
    const char wanted = getRes(query[columns.size()]);
    const char letter = upper(row[i]);
    // The comparison ignores case, and a U in the row may stand for an X in the query. For the
    // query MKV the row "M-kV" gives the columns 0, 2 and 3; a mismatch ends the list early, which
    // `findQuery` takes as not the query.
    if (letter != wanted && !(letter == 'U' && wanted == 'X')) break;
    columns.push_back(i);
  }
  return columns;
}

// Brings the query's row to the front and gives its columns. Empty when none is the query.
std::vector<size_t> findQuery(std::vector<std::string>* rows, std::span<const uint8_t> query) {
  for (std::string& row : *rows) {
    std::vector<size_t> columns = query_columns(row, query);
    if (columns.size() < query.size()) continue;
    // The former first row moves to where the query was. The columns stay right, since they are
    // indexes into the text and not into `rows`.
    std::swap(row, rows->front());
    return columns;
  }
  return {};
}

// `rows` begin with the query.
PSIMsa posProcessAlignment(const std::vector<std::string>& rows, const std::vector<size_t>& columns,
                           const uint8_t* query) {
  // The second number leaves out the query: 4 rows make 3 aligned sequences, at `msa[1]` to
  // `msa[3]`, with the query at `msa[0]`.
  PSIMsa msa(static_cast<uint32_t>(columns.size()), static_cast<uint32_t>(rows.size() - 1));
  for (size_t i = 0; i < columns.size(); ++i) {
    // Case matters here, though not in finding the query. The flag is read again below, where a
    // lower-case position is left unaligned in the other rows too.
    const bool takes_part = std::isupper(static_cast<unsigned char>(rows[0][columns[i]])) != 0;
    msa[0][i] = {query[i], takes_part};
  }
  for (uint32_t row = 1; row < rows.size(); ++row) {
    // Gaps at the ends of a row are none.
    const auto is_letter = [&](size_t column) { return rows[row][column] != '-'; };
    // The ends are sought among the query's columns alone. If a row reads "--AC-D-" there, `first`
    // is at 2 and `last` at 6, one behind the D: the gap at 4 counts as aligned, those at 0, 1 and
    // 6 don't. A row of gaps alone has `first` at the end and `last` at the beginning, so the loop
    // doesn't run.
    const auto first = std::ranges::find_if(columns, is_letter);
    const auto last = std::find_if(columns.rbegin(), columns.rend(), is_letter).base();
    for (auto column = first; column < last; ++column) {
      const auto i = column - columns.begin();
      if (msa[0][i].aligned) msa[row][i] = {protein_code(upper(rows[row][*column])), true};
    }
  }
  return msa;
}

}  // namespace

std::optional<PSIMsa> read_restart_alignment(const char* filename, const uint8_t* query,
                                             int32_t query_length, QuorlErrorList* messages) {
  constexpr char kReader[] = "posReadAlignment";
  constexpr char kComputation[] = "BposComputation";
  constexpr char kGivenUp[] = "Cannot recover alignment checkpoint\n";
  tell(messages, "posFindAlignmentDimensions",
       "Attempting to recover data from multiple alignment file\n");
  const std::vector<Block> blocks = read_blocks(filename, messages);
  // Also false when the file could not be opened or had no blocks, so `blocks.front()` exists from
  // here on.
  if (!posFindAlignmentDimensions(blocks, messages)) {
    warn("Could not recover block structure from checkpoint");
    tell(messages, kComputation, kGivenUp);
    return std::nullopt;
  }
  std::vector<std::string> rows = posReadAlignment(blocks, messages);
  // No rows means a bad character or width; an empty first row means that the blocks held no
  // columns.
  if (rows.empty() || rows.front().empty()) {
    warn("Could not recover alignment structure from checkpoint");
    tell(messages, kComputation, kGivenUp);
    return std::nullopt;
  }

  const std::vector<size_t> columns = findQuery(&rows, {query, static_cast<size_t>(query_length)});
  if (!columns.empty()) {
    tell(messages, "posProcessAlignment", "Alignment recovered successfully\n");
    return posProcessAlignment(rows, columns, query);
  }
  tell(messages, kReader, "None of the alignment sequences equals the query sequence\n");
  warn("None of the alignment sequences equals the query sequence");
  tell(messages, kReader, kGivenUp);
  warn("Cannot recover alignment checkpoint");
  return std::nullopt;
}

bool BposComputation(posSearchItems* pos, QuorlSearchBlk* search, const char* filename,
                     const CheckpointTarget& checkpoint) {
  const QUORL_SequenceBlk& query = *search->contexts[search->first_context].query;
  // The alignment is matched against the query of the first context, and the messages go to the
  // search's own list. Without an alignment `compute_profile` is not called.
  const std::optional<PSIMsa> alignment =
      read_restart_alignment(filename, query.sequence, query.length, &search->error_list);
  return alignment && compute_profile(pos, search, *alignment, checkpoint);
}

}  // namespace quorl
