/*
 * Joins the queries of several searches into one row with one lookup table, and splits the hits
 * found there by search again. The constructor of JointWords shifts contexts and lookup segments
 * to their places in the row, and a JointWordFinder adds the cutoffs in the same order. For each
 * subject, find comes first and fills a list that get_hits then reads once per search. The starts
 * of the parts serve both directions.
 */
#include "search_core/extend/hits/joint_words.h"

#include <new>

#include "search_core/engine/locations.h"
#include "search_core/extend/hits/protein_hits.h"

namespace quorl {

JointWords::JointWords(std::span<const JointPart> parts, const LookupTableOptions* lookup_options,
                       const QuorlQuerySetUpOptions* query_options, int32_t window,
                       const QuorlScoreBlk* sbp) {
  letters_ = {kProtSentinel};
  QuorlSeqLoc* segments = nullptr;
  QuorlSeqLoc** end = &segments;
  for (const JointPart& part : parts) {
    // Positions leave out the leading sentinel, hence the 1. A first part of 50 letters with a
    // window of 40 makes 91 letters, so the second part starts at 90.
    const auto start = static_cast<int32_t>(letters_.size()) - 1;
    starts_.push_back(start);
    const uint8_t* const letters = part.query->sequence;
    letters_.insert(letters_.end(), letters, letters + part.query->length);
    // No two hits of different searches are so near that they count as a pair.
    letters_.insert(letters_.end(), static_cast<size_t>(window), kProtSentinel);
    context_counts_.push_back(part.query_info->last_context + 1);
    for (int32_t i = 0; i < context_counts_.back(); ++i) {
      contexts_.push_back(part.query_info->contexts[i]);
      contexts_.back().query_offset += start;
    }
    for (const QuorlSeqLoc* loc = part.lookup_segments; loc; loc = loc->next) {
      end = &QuorlSeqLocNew(end, loc->range.left + start, loc->range.right + start)->next;
    }
  }
  const auto length = static_cast<int32_t>(letters_.size()) - 1;
  // One start more than there are parts, so that start(part + 1) also ends the last one.
  starts_.push_back(length);
  // Pointers into the vectors are taken only now, since growing would have moved their contents.
  query_.sequence = letters_.data() + 1;
  query_.length = length;
  query_info_.contexts = contexts_.data();
  query_info_.last_context = static_cast<int32_t>(contexts_.size()) - 1;

  LookupTableWrap* table = nullptr;
  const int16_t status = LookupTableWrapInit(&query_, lookup_options, query_options, segments, sbp,
                                             &table, nullptr, nullptr);
  // Owned before the status is checked, so that the throw below leaks nothing.
  table_.reset(table);
  QuorlSeqLocFree(segments);
  if (status != 0) throw std::bad_alloc();  // there is no other reason for proteins
}

JointWordFinder::JointWordFinder(const JointWords& words,
                                 std::span<const QuorlInitialWordParameters* const> parameters,
                                 ScoreRows matrix)
    : words_(words), matrix_(matrix), parameters_(*parameters.front()) {
  // Joint contexts are numbered through all parts, so the cutoffs must follow in the same order.
  // The other parameters come from the first search, of which there must be one.
  for (size_t part = 0; part < parameters.size(); ++part) {
    const QuorlUngappedCutoffs* const cutoffs = parameters[part]->context_cutoffs;
    cutoffs_.insert(cutoffs_.end(), cutoffs, cutoffs + words.context_count(part));
  }
  parameters_.context_cutoffs = cutoffs_.data();
  QuorlExtendWord* diagonals = nullptr;
  QuorlExtendWordNew(words.query().length, &parameters_, &diagonals);
  diagonals_.reset(diagonals);
  buffer_.resize(static_cast<size_t>(GetOffsetArraySize(words.table())));
}

void JointWordFinder::find(const QuorlSequenceBlk* subject, QuorlUngappedStats* stats) {
  QuorlInitHitListReset(&hits_);
  QuorlAaWordFinder({&words_.query(), &words_.query_info(), words_.table(), matrix_, &parameters_,
                     diagonals_.get(), buffer_},
                    subject, &hits_, stats);
}

void JointWordFinder::get_hits(size_t part, QuorlInitHitList* hits) const {
  const int32_t start = words_.start(part), end = words_.start(part + 1);
  hits->hits.clear();
  for (const QuorlInitialHit& hit : hits_.hits) {
    // The end belongs to the next part: with starts 0 and 90, a hit at 90 is the second search's,
    // at its position 0.
    if (hit.query_offset < start || hit.query_offset >= end) continue;
    hits->hits.push_back(hit);
    hits->hits.back().query_offset -= start;
    hits->hits.back().ungapped->query_start -= start;
  }
}

}  // namespace quorl
