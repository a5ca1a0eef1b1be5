/*
 * Converts masked stretches between locations on sequences and ranges by query context, and
 * numbers reading frames for the lists. Contexts lie in query order, a fixed number for each query
 * as the program demands, so both directions step through the queries alike and need the same
 * list. Going in, masks are matched to queries by the text of their identifiers and gathered in
 * the query's first context, before its strand is looked at.
 */
#include "search_api/mask_locations.h"

#include <algorithm>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "search_core/engine/translation.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

std::string key_of(const SeqLoc* location) {
  return seqid_text(SeqLocId(location), SEQID_TEXT_FASTA_SHORT);
}

bool is_minus_only(const SeqLoc* location) { return SeqLocStrand(location) == STRAND_MINUS; }

bool all_minus(const SeqLoc* queries) {
  for (const SeqLoc& query : each(queries)) {
    if (!is_minus_only(&query)) return false;
  }
  return true;
}

}  // namespace

QuorlMaskLoc* QuorlMaskLocFromSeqLoc(const ValNode* masks, const SeqLoc* queries,
                                     QuorlProgramNumber program) {
  if (!masks) return nullptr;
  const int32_t per_query = int32_t(QUORL_GetNumberOfContexts(program));
  std::unordered_map<std::string, int32_t> contexts;  // the first of each query
  int32_t count = 0;
  for (const SeqLoc& query : each(queries)) {
    // Two queries with one identifier share an entry and the first keeps it, so masks for that
    // identifier go to the first. With six contexts for each query, the third begins at 12.
    contexts.emplace(key_of(&query), count);
    count += per_query;
  }
  QuorlMaskLoc* mask = QuorlMaskLocNew(count);
  // Where each list ends: a chromosome has masked stretches by the hundred thousand.
  std::vector<QuorlSeqLoc**> ends;
  for (int32_t i = 0; i < count; ++i) ends.push_back(&mask->context_locs[i]);
  for (const ValNode& node : each(masks)) {
    for (const SeqLoc& location : each(record_of<SeqLoc>(&node))) {
      const auto query = contexts.find(key_of(&location));
      if (query == contexts.end()) continue;
      QuorlSeqLoc**& end = ends[query->second];
      for (const SeqLoc& part : parts_of(&location)) {
        QuorlSeqLocNew(end, SeqLocStart(&part), SeqLocStop(&part));
        end = &(*end)->next;
      }
    }
  }
  QuorlSeqLoc** ranges = mask->context_locs;
  for (const SeqLoc& query : each(queries)) {
    if (ranges[0]) {  // the masks of most reads are none, and to find where they end takes long
      QuorlSeqLoc_RestrictToInterval(&ranges[0], SeqLocStart(&query), SeqLocStop(&query));
    }
    // So far the ranges are in the query's first context, the plus strand. A minus query has them
    // moved to the second; one for both strands gets a duplicate, so that the two lists share no
    // nodes.
    if (per_query == 2 && !Quorl_ProgramIsPhiQuorl(program)) {
      const uint8_t strand = SeqLocStrand(&query);
      if (strand == STRAND_MINUS) {
        std::swap(ranges[0], ranges[1]);
      } else if (strand != STRAND_PLUS) {
        ranges[1] = QuorlSeqLocListDup(ranges[0]);
      }
    }
    ranges += per_query;
  }
  return mask;
}

uint8_t FrameToDefine(int16_t frame) {
  if (frame == 0 || frame < -3 || frame > 3) return 0;
  // The minus frames follow the plus ones: -1 gives 3 + 1 = 4 and -3 gives 6.
  return uint8_t(frame > 0 ? frame : 3 - frame);
}

int16_t DefineToFrame(uint8_t code) {
  if (code > 6) return 0;
  // Undoes FrameToDefine: 4 gives 3 - 4 = -1, and 0 stays 0.
  return int16_t(code <= 3 ? code : 3 - code);
}

int16_t frame_on_sequence(const SeqLoc* stretch, int16_t frame) {
  // Frame 1 of a stretch that starts at offset 10 is frame 10 % 3 + 1 = 2 of the whole sequence.
  if (frame > 0) return int16_t((SeqLocStart(stretch) + frame - 1) % 3 + 1);
  const Bioseq* sequence = BioseqFindCore(SeqLocId(stretch));
  // Minus frames count from the far end, so what lies behind the stretch matters: length 100 and
  // stop 94 leave 5, and frame -1 becomes -(5 % 3 + 1) = -3. When the sequence isn't found, 0
  // leaves a minus frame as it was.
  const int32_t behind = sequence ? sequence->length - 1 - SeqLocStop(stretch) : 0;
  return int16_t(-((behind - frame - 1) % 3 + 1));
}

ValNode* QuorlMaskLocToSeqLoc(QuorlProgramNumber program, const QuorlMaskLoc* mask,
                              const SeqLoc* queries) {
  if (!mask || !mask->context_locs) return nullptr;
  const int32_t per_query = int32_t(QUORL_GetNumberOfContexts(program));
  const bool minus_only = all_minus(queries);
  ListBuilder<Quorl_ValNodeMaskListFree> masks;
  int32_t context = 0;
  for (const SeqLoc& query : each(queries)) {
    const int32_t start = SeqLocStart(&query);
    const SeqId* id = SeqLocId(&query);
    for (int32_t i = 0; i < per_query; ++i, ++context) {
      // A nucleotide's two strands have the same mask.
      if (program == kQuorln && i == 1 && !minus_only) continue;
      ListBuilder<SeqLocSetFree> intervals;
      for (const QuorlSeqLoc& range : each(mask->context_locs[context])) {
        // Ranges count from the start of the query's stretch: with a start of 100, 5 to 20 becomes
        // 105 to 120.
        intervals.append(
            SeqLocIntNew(start + range.range.left, start + range.range.right, STRAND_UNKNOWN, id));
      }
      // Contexts without masks get no node, so nodes can't be matched to queries by counting.
      if (intervals.empty()) continue;
      SeqLoc* location = ValNodeAddPointer(nullptr, SEQLOC_PACKED_INT, intervals.release());
      int16_t frame = 0;
      if (Quorl_QueryIsTranslated(program)) {
        frame = frame_on_sequence(&query, QUORL_ContextToFrame(program, uint32_t(i)));
      }
      masks.add(FrameToDefine(frame), location);
    }
  }
  return masks.release();
}

ValNode* Quorl_ValNodeMaskListFree(ValNode* masks) {
  for (ValNode& node : each(masks)) {
    SeqLocSetFree(record_of<SeqLoc>(&node));
    Qel_MemFree(&node);
  }
  return nullptr;
}

bool QuorlSeqlocsHaveDuplicateIDs(const SeqLoc* queries) {
  // Also identifiers that are written differently may lead to one record.
  std::unordered_set<const Bioseq*> seen;
  for (const SeqLoc& query : each(queries)) {
    const Bioseq* sequence = BioseqFindCore(SeqLocId(&query));
    // Queries whose record isn't found are passed over and don't count as duplicates.
    if (sequence && !seen.insert(sequence).second) return true;
  }
  return false;
}

}  // namespace quorl
