/*
 * Reads identifiers and scores out of alignments of several segment types, moves alignments that
 * were made on parts of sequences to positions on the whole sequences, and finds the annotations
 * whose alignments name a sequence. The score functions hand the caller's variables from one score
 * list to the next, so these hold the best values so far and must be set before the first list is
 * read. The shift takes its offsets from the identifiers of the first alignment and applies them
 * to the whole chain.
 */
#include "seqaccess/records/align_scores.h"

#include <limits>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/content_visitors.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Any row other than 0 gives the second node. Chains of locations pass through here as well, being
// lists of the same nodes.
const SeqId* row_id(const SeqId* ids, int32_t row) { return row == 0 || !ids ? ids : ids->next; }

// How far a location lies from the start of its sequence; -1 with a message when it doesn't.
int32_t offset_in_sequence(const SeqLoc* location, const SeqId* id) {
  // A temporary node on the stack that borrows the identifier, so it must not be freed as a
  // location.
  SeqLoc whole{};
  whole.choice = SEQLOC_WHOLE;
  whole.data.pointer_value = const_cast<SeqId*>(id);
  // On the minus strand the biological stop is the leftmost base. An interval 100..199 therefore
  // gives 100 on either strand.
  const bool minus = SeqLocStrand(location) == STRAND_MINUS;
  const int32_t offset =
      GetOffsetInLoc(location, &whole, minus ? OFFSET_BIO_STOP : OFFSET_BIO_START);
  if (offset < 0) {
    post_error("SeqAccess", SEV_ERROR, 0, 0, "AdjustOffSetInSeqAnnot: %s not in %s",
               location_text(location).c_str(), location_text(&whole).c_str());
  }
  return offset;
}

void shift(SeqLoc* location, int32_t offset) {
  if (!location || location->choice != SEQLOC_INT) return;
  record_of<SeqInt>(location)->from += offset;
  record_of<SeqInt>(location)->to += offset;
}

}  // namespace

// Looks at the first segment only, and for a discontinuous alignment at the first of its inner
// alignments.
SeqId* TxGetIdFromSeqAlign(const SeqAlign* align, int32_t row) {
  if (!align || !align->segs) return nullptr;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      return const_cast<SeqId*>(row_id(static_cast<const DenseDiag*>(align->segs)->id, row));
    case SEGS_DENSEG:
      return const_cast<SeqId*>(row_id(static_cast<const DenseSeg*>(align->segs)->ids, row));
    case SEGS_STD:
      return SeqLocId(row_id(static_cast<const StdSeg*>(align->segs)->loc, row));
    case SEGS_DISC:
      return TxGetIdFromSeqAlign(static_cast<const SeqAlign*>(align->segs), row);
    default:
      return nullptr;
  }
}

SeqId* TxGetQueryIdFromSeqAlign(const SeqAlign* align) { return TxGetIdFromSeqAlign(align, 0); }
SeqId* TxGetSubjectIdFromSeqAlign(const SeqAlign* align) { return TxGetIdFromSeqAlign(align, 1); }

// Values are replaced only by better ones. The result is true when this list improved both the
// score and the e-value, so a list that merely equals earlier values gives false.
bool GetBestScoreAndEvalueFromScorePtr(const Score* scores, int32_t* score, double* bit_score,
                                       double* evalue, int32_t* number) {
  bool any_score = false, any_evalue = false, any_bit_score = false;
  for (const Score& entry : each(scores)) {
    const char* name = entry.id && entry.id->str ? entry.id->str : "";
    auto named = [name](const char* text) {
      // Comparing the first letter spares most full comparisons; a missing name is empty and
      // matches nothing.
      return to_lower(*name) == *text && Qel_StringICmp(name, text) == 0;
    };
    if (named("score")) {
      if (entry.value.int_value > *score) {
        *score = entry.value.int_value;
        any_score = true;
      }
    } else if (named("e_value") || named("sum_e")) {
      if (entry.value.real_value < *evalue) {
        *evalue = entry.value.real_value;
        any_evalue = true;
      }
    } else if (named("sum_n")) {
      *number = std::max(*number, entry.value.int_value);
    } else if (named("bit_score")) {
      any_bit_score = true;
      *bit_score = std::max(*bit_score, entry.value.real_value);
    }
  }
  if (!any_score || !any_evalue) return false;
  // Without a bit score in the list, the plain score stands in for it.
  if (!any_bit_score) *bit_score = *score;
  return true;
}

bool GetScoreAndEvalue(const SeqAlign* align, int32_t* score, double* bit_score, double* evalue,
                       int32_t* number) {
  *score = 0;
  *bit_score = 0;
  *number = 1;
  *evalue = std::numeric_limits<double>::max();
  // The outputs are set by now, so a null alignment leaves defined values. As the score starts
  // from 0, only a positive one counts as found.
  if (!align) return false;
  auto take = [&](const Score* scores) {
    return GetBestScoreAndEvalueFromScorePtr(scores, score, bit_score, evalue, number);
  };
  // Scores of the alignment as a whole take precedence; those of its segments are then not read,
  // even if this gives false.
  if (align->score) return take(align->score);
  bool found = false;
  switch (align->segtype) {
    case SEGS_DENDIAG:
      // The number belongs to the diagonal with the best e-value.
      for (const DenseDiag& diagonal : each(static_cast<const DenseDiag*>(align->segs))) {
        const double best = *evalue;
        int32_t own_number = 1;
        found |= GetBestScoreAndEvalueFromScorePtr(diagonal.scores, score, bit_score, evalue,
                                                   &own_number);
        // If the first diagonal has e-value 1e-5 and number 2, a second with 1e-3 and number 4
        // leaves the number at 2.
        if (*evalue < best) *number = own_number;
      }
      break;
    case SEGS_DENSEG:
      found = take(static_cast<const DenseSeg*>(align->segs)->scores);
      break;
    case SEGS_STD:
      for (const StdSeg& segment : each(static_cast<const StdSeg*>(align->segs))) {
        // The call stands on the right of |=, so later segments are read even after a success.
        // Here the largest number of all segments is kept.
        found |= take(segment.scores);
      }
      break;
    default:
      break;
  }
  return found;
}

void AdjustOffSetsInSeqAlign(SeqAlign* align, const SeqLoc* query, const SeqLoc* subject) {
  if (!align) return;
  const int32_t by_query = offset_in_sequence(query, TxGetQueryIdFromSeqAlign(align));
  const int32_t by_subject =
      subject ? offset_in_sequence(subject, TxGetSubjectIdFromSeqAlign(align)) : 0;
  // Both offsets are known before anything is changed, so a failure on either side leaves the
  // alignments untouched.
  if (by_query < 0 || by_subject < 0) return;
  const int32_t offsets[] = {by_query, by_subject};

  for (SeqAlign& one : each(align)) {
    switch (one.segtype) {
      case SEGS_DENDIAG:
        for (DenseDiag& diagonal : each(static_cast<DenseDiag*>(one.segs))) {
          for (int row : {0, 1}) diagonal.starts[row] += offsets[row];
        }
        break;
      case SEGS_DENSEG: {
        auto* segments = static_cast<DenseSeg*>(one.segs);
        for (int32_t i = 0; i < 2 * segments->numseg; ++i) {
          // The starts lie segment by segment with two rows each, so i % 2 is the row. -1 marks a
          // gap and must stay: with offsets 100 and 50, the starts 0, 10, -1, 40 become 100, 60,
          // -1, 90.
          if (segments->starts[i] != -1) segments->starts[i] += offsets[i % 2];
        }
        break;
      }
      case SEGS_STD:
        for (StdSeg& segment : each(static_cast<StdSeg*>(one.segs))) {
          if (!segment.loc) continue;
          // The first location of a segment belongs to the query, the next to the subject; shift
          // passes over a missing one and over anything but an interval.
          shift(segment.loc, by_query);
          shift(segment.loc->next, by_subject);
        }
        break;
      default:
        break;
    }
  }
}

std::vector<SeqAnnot*> FindAlignSeqAnnotsForBioseq(Bioseq* sequence) {
  std::vector<SeqAnnot*> found;
  if (!sequence) return found;
  struct Search {
    const Bioseq* sequence;
    bool named;
  };
  const auto compare = [](SeqId* id, void* data) {
    auto* search = static_cast<Search*>(data);
    // Called for one identifier after another, so a match must outlast the later ones that don't
    // fit.
    search->named = search->named || SeqIdIn(id, search->sequence->id);
  };
  // Generic, because the walk uses it both for sequences and for sets.
  const auto look_in = [&](auto& record) {
    for (SeqAnnot& annotation : each(record.annot)) {
      if (annotation.type != ANNOT_ALIGN) continue;
      Search search{sequence, false};
      for (SeqAlign& alignment : each(static_cast<SeqAlign*>(annotation.data))) {
        VisitSeqIdsInSeqAlign(&alignment, &search, compare);
        if (search.named) break;
      }
      // Added once however many alignments match. The annotation still belongs to its record.
      if (search.named) found.push_back(&annotation);
    }
  };
  const uint16_t entity = ObjMgrGetEntityIDForPointer(sequence);
  // Covers all top entries of the entity, since the alignment may be attached to another sequence
  // or to a set.
  for (SeqEntry* entry : top_entries(entity)) walk_entry(entry, look_in, look_in);
  return found;
}

}  // namespace quorl
