/*
 * Turns ungapped stretches into runs of pairs and gaps, and such runs into an alignment record
 * between two locations. make_align does both steps and then attaches the score. The conversion
 * keeps a running position for each row; get_current_pos advances it and gives the start of a run,
 * and GXEMakeSeqAlign builds the record from the collected segments.
 */
#include "legacy_engine/alignment_helpers/edit_scripts.h"

#include <algorithm>

#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/errors/error_post.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// A location as a row: where its next letter is, counted backwards on the minus strand.
struct Row {
  int32_t position;
  uint8_t strand;

  Row(const SeqLoc* location, int32_t offset) : strand(SeqLocStrand(location)) {
    // A minus row starts at the negated stop, since get_current_pos counts downwards from a
    // negative position. With stop 99 and offset 0, a run of 10 starts at 1 - 10 + 99 = 90 and
    // covers 90 to 99; the position is then -89.
    position = (is_minus(strand) ? -SeqLocStop(location) : SeqLocStart(location)) + offset;
  }
};

bool is_gap(const GapXEditScript& run) { return run.op_type != kPairs; }

}  // namespace

std::vector<GapXEditScript> convert_array_to_EditScript(std::span<const AlignedStretch> stretches) {
  std::vector<GapXEditScript> script;
  const auto add = [&script](uint8_t type, int32_t count) {
    if (count > 0) script.push_back({type, count});
  };
  const AlignedStretch* previous = nullptr;
  for (const AlignedStretch& stretch : stretches) {
    if (previous) {
      // Ends are inclusive, hence the -1: a stretch up to 9 and one from 12 leave out 10 and 11, a
      // gap of 2. Adjacent stretches give 0, which add drops.
      add(kFirstOnly, stretch.first_from - previous->first_to - 1);
      add(kSecondOnly, stretch.second_from - previous->second_to - 1);
    }
    add(kPairs, stretch.first_to - stretch.first_from + 1);
    previous = &stretch;
  }
  return script;
}

SeqAlign* ConvertEditScript(std::span<const GapXEditScript> script, const SeqLoc* first,
                            const SeqLoc* second, int32_t first_offset, int32_t second_offset,
                            bool keep_end_gaps) {
  Row rows[2] = {{first, first_offset}, {second, second_offset}};
  const auto begin =
      keep_end_gaps ? script.begin() : std::find_if_not(script.begin(), script.end(), is_gap);
  // base() gives the place behind the last run of pairs. With gaps alone, begin is the end of the
  // script and no run is shown.
  const auto end = keep_end_gaps ? script.end()
                                 : std::find_if_not(script.rbegin(), script.rend(), is_gap).base();
  AlignedSegments segments;
  for (auto run = script.begin(); run != script.end(); ++run) {
    const bool is_shown = run >= begin && run < end;
    for (Row& row : rows) {
      const bool takes_part = run->op_type != (&row == rows ? kSecondOnly : kFirstOnly);
      // Hidden end gaps must advance the positions too, or the runs after them would start at the
      // wrong letters.
      const int32_t start = takes_part ? get_current_pos(&row.position, run->count) : -1;
      if (!is_shown) continue;
      segments.starts.push_back(start);
      segments.strands.push_back(row.strand);
    }
    if (is_shown) segments.lengths.push_back(run->count);
  }
  if (segments.lengths.empty()) {
    post_error("", SEV_ERROR, 0, 0, "Only contains gaps");
    return nullptr;
  }
  return GXEMakeSeqAlign(SeqLocId(first), SeqLocId(second), false, false, false, segments);
}

SeqAlign* make_align(std::span<const AlignedStretch> stretches, double score, const SeqLoc* first,
                     const SeqLoc* second) {
  if (stretches.empty()) return nullptr;
  SeqAlign* alignment =
      ConvertEditScript(convert_array_to_EditScript(stretches), first, second,
                        stretches.front().first_from, stretches.front().second_from, false);
  if (!alignment) return nullptr;
  alignment->score = ScoreNew();
  alignment->score->choice = SCORE_REAL;
  alignment->score->value.real_value = score;
  return alignment;
}

}  // namespace quorl
