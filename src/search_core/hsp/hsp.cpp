/*
 * Makes, copies and frees HSPs, derives the limits on how many are kept, and rescores, measures
 * and maps their alignments to other coordinates. An HSP has a half-open range on the query and on
 * the subject, and owns an edit script whose runs must add up to those ranges, so code that trims
 * one has to trim the other. The two reevaluation functions narrow an HSP to its best stretch and
 * return true when it should be dropped. The translation functions supply the subject residues
 * that HSP offsets index, either by shifting the pointer they return or by shifting the HSP
 * itself.
 */
#include "search_core/hsp/hsp.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "search_core/engine/memory.h"
#include "search_core/engine/query_pattern.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/translation.h"
#include "search_core/hsp/edit_script.h"
#include "search_core/pattern/phi_pattern.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"

namespace quorl {

Quorl_HSP* Quorl_HSPNew() { return core_new<Quorl_HSP>(); }

// Frees the script and pattern info along with the record, so neither may be shared between HSPs.
// The null result lets a caller clear its pointer in the same statement.
Quorl_HSP* Quorl_HSPFree(Quorl_HSP* hsp) {
  if (!hsp) return nullptr;
  GapEditScriptDelete(hsp->edit_script);
  std::free(hsp->pattern_info);
  std::free(hsp);
  return nullptr;
}

// The flat copy first holds the pointers of the source. Both owned members are then replaced by
// copies, without which freeing the two HSPs would free the same memory twice.
Quorl_HSP* Quorl_HSPDup(const Quorl_HSP* hsp) {
  Quorl_HSP* copy = core_copy(hsp, 1);
  if (!copy) return nullptr;
  copy->edit_script = GapEditScriptDup(hsp->edit_script);
  copy->pattern_info = core_copy(hsp->pattern_info, 1);
  return copy;
}

// Takes the edit script over from the caller and leaves null in `*edit_script`. When `hsp` is null
// it returns before that, so the script still belongs to the caller.
int16_t Quorl_HSPInit(int32_t query_start, int32_t query_end, int32_t subject_start,
                      int32_t subject_end, int32_t query_seed, int32_t subject_seed,
                      int32_t context, int16_t query_frame, int16_t subject_frame, int32_t score,
                      GapEditScript** edit_script, Quorl_HSP** hsp) {
  if (!hsp) return -1;
  Quorl_HSP* made = Quorl_HSPNew();
  made->query = {query_frame, query_start, query_end, query_seed};
  made->subject = {subject_frame, subject_start, subject_end, subject_seed};
  made->context = context;
  made->score = score;
  if (edit_script) made->edit_script = std::exchange(*edit_script, nullptr);
  *hsp = made;
  return 0;
}

// ---- How much is kept

int32_t QuorlPrelimHitListSize(int32_t hit_list_size, int32_t composition_mode, bool gapped) {
  // Keeps more subjects in the preliminary stage than are asked for, as later scoring can change
  // their order. For a size of 500 the result is 1050 with composition adjustment, min(1000, 550)
  // = 550 for a plain gapped search and 500 for an ungapped one; a gapped size of 20 gives 40. The
  // sum is made in 64 bits, so a huge size is clamped to INT32_MAX rather than overflowing.
  constexpr int32_t kFewest = 10;
  int64_t size = hit_list_size;
  if (composition_mode != 0) {
    size = 2 * size + 50;
  } else if (gapped) {
    size = std::min(2 * size, size + 50);
  }
  return static_cast<int32_t>(std::clamp<int64_t>(size, kFewest, INT32_MAX));
}

// A positive limit from the user wins over everything else. Otherwise gapped searches have no
// limit in effect, while ungapped ones and kTquorlx, even when gapped, stop at 400 for each
// subject.
int32_t QuorlHspNumMax(bool gapped, const QuorlHitSavingOptions* options) {
  constexpr int32_t kMostUngapped = 400;
  if (options->hsps_per_subject > 0) return options->hsps_per_subject;
  return gapped && options->program != kTquorlx ? INT32_MAX : kMostUngapped;
}

// On a missing option set it returns 1 with `*parameters` already null, so the caller may pass the
// result to the free function either way.
int16_t SQuorlHitsParametersNew(const QuorlHitSavingOptions* hit_options,
                                const QuorlExtensionOptions* ext_options,
                                const QuorlScoringOptions* scoring_options,
                                SQuorlHitsParameters** parameters) {
  *parameters = nullptr;
  if (!hit_options || !ext_options || !scoring_options) return 1;
  auto* made = core_new<SQuorlHitsParameters>();
  made->prelim_list_size = QuorlPrelimHitListSize(
      hit_options->hit_list_size, ext_options->composition_mode, scoring_options->gapped);
  made->max_hsps = QuorlHspNumMax(scoring_options->gapped, hit_options);
  *parameters = made;
  return 0;
}

SQuorlHitsParameters* SQuorlHitsParametersDup(const SQuorlHitsParameters* parameters) {
  return core_copy(parameters, 1);
}

SQuorlHitsParameters* SQuorlHitsParametersFree(SQuorlHitsParameters* parameters) {
  std::free(parameters);
  return nullptr;
}

// ---- Scoring again over ambiguous residues

bool Quorl_HSPReevaluateWithAmbiguitiesGapped(Quorl_HSP* hsp, const uint8_t* query,
                                              const uint8_t* subject,
                                              const QuorlHitSavingParameters* hit_params,
                                              const QuorlScoringParameters* score_params,
                                              const QuorlScoreBlk* sbp) {
  const int32_t cutoff = hit_params->context_cutoffs[hsp->context].cutoff_score;
  // Without gap costs of its own, the greedy method counts a gapped letter as a mismatch and half a
  // match lost; scores are doubled where that half is not a whole number.
  int32_t factor = 1;
  int32_t gap_open = score_params->gap_open;
  int32_t gap_extend = score_params->gap_extend;
  // With reward 1 and penalty -3 a gapped letter costs 3 + 0.5, so factor is 2 and gap_extend is
  // (1 + 6) * 2 / 2 = 7. With reward 2 and penalty -3 it is 8 / 2 = 4 and factor stays 1. Every
  // score in the loop below is in these scaled units.
  if (gap_open == 0 && gap_extend == 0) {
    if (score_params->reward % 2 == 1) factor = 2;
    gap_extend = (score_params->reward - 2 * score_params->penalty) * factor / 2;
  }

  // Where a stretch of the alignment starts: its first letters and the first run of the script
  // that belongs to it.
  struct Region {
    const uint8_t* query;
    const uint8_t* subject;
    int32_t first_run;
  };
  GapEditScript* script = hsp->edit_script;
  Region candidate{query + hsp->query.offset, subject + hsp->subject.offset, 0};
  Region best = candidate;
  const uint8_t* best_query_end = best.query;
  const uint8_t* best_subject_end = best.subject;
  int32_t best_last_run = 0;
  int32_t best_last_count = 0;
  int32_t best_score = 0;

  const uint8_t* q = candidate.query;
  const uint8_t* s = candidate.subject;
  int32_t sum = 0;
  // One pass finds the best scoring stretch. Substitutions are taken letter by letter, so a
  // stretch can start or end inside such a run; a gap is taken whole, as its cost is for the full
  // run.
  for (int32_t run = 0; run < script->size; ++run) {
    for (int32_t done = 0; done < script->counts[run];) {
      const int32_t count = script->counts[run];
      if (script->ops[run] == OpSub) {
        sum += factor * sbp->matrix[*q++ & 0x0F][*s++];
        ++done;
      } else {
        sum -= gap_open + gap_extend * count;
        (script->ops[run] == OpDel ? s : q) += count;
        done = count;
      }
      // A prefix with a negative sum can only lower the score of what follows it, so the stretch
      // starts again after it.
      if (sum < 0) {
        // A new start; when it lies within this run, the part before it is cut off.
        sum = 0;
        candidate = {q, s, run};
        if (done < count) {
          // The run is shortened in the script itself: if the sum falls below zero after 4 letters
          // of a run of 10, the count becomes 6 and `done` restarts at 0. A best stretch kept from
          // before is not harmed, since it ends in this run or an earlier one and its last count
          // is stored apart.
          script->counts[run] -= done;
          done = 0;
        } else {
          // The run is used up, so the new stretch begins with the next one. After the last run
          // this index equals the size of the script, and the stretch is empty.
          ++candidate.first_run;
        }
        // A best stretch below the cutoff could not be kept anyway and is forgotten. One that
        // reaches the cutoff stays, and a later stretch must score strictly more to replace it.
        if (best_score < cutoff * factor) {
          best = candidate;
          best_query_end = q;
          best_subject_end = s;
          best_last_run = candidate.first_run;
          best_last_count = 0;
          best_score = 0;
        }
      } else if (sum > best_score) {
        best_score = sum;
        best = candidate;
        best_query_end = q;
        best_subject_end = s;
        best_last_run = run;
        best_last_count = done;
      }
    }
  }

  // Back to unscaled units, rounding down: a doubled score of 7 becomes 3.
  best_score /= factor;
  hsp->score = best_score;
  // A last count of 0 means that no stretch scored above zero, which the cutoff alone would not
  // catch if it were zero or less. On this return the score is new and runs may have been
  // shortened, but the offsets are the old ones, so script and ranges need no longer agree.
  if (best_score < cutoff || best_last_count == 0) return true;
  hsp->query.offset = static_cast<int32_t>(best.query - query);
  hsp->query.end = static_cast<int32_t>(best_query_end - query);
  hsp->subject.offset = static_cast<int32_t>(best.subject - subject);
  hsp->subject.end = static_cast<int32_t>(best_subject_end - subject);
  // Runs outside the best stretch are dropped by copying the others to a new script, which
  // replaces the old one in the HSP.
  if (best.first_run != 0 || best_last_run != script->size - 1) {
    GapEditScript* part = GapEditScriptNew(best_last_run - best.first_run + 1);
    GapEditScriptPartialCopy(part, 0, script, best.first_run, best_last_run);
    GapEditScriptDelete(script);
    hsp->edit_script = script = part;
  }
  // The stretch may end inside its last run. If it covers 5 letters of a final run of 8, that
  // count becomes 5, which matches the end offsets set above.
  script->counts[script->size - 1] = best_last_count;
  return false;
}

// The same search without gaps, so no script has to be kept in step. With letter scores 2, 2, -5,
// 2, 2, 2 and a cutoff of 5, the sum drops to -1 at the third letter, the best of 4 is forgotten,
// and the last three letters win with 6: best_start is 3 and best_end is 6. If the HSP is dropped,
// its score is changed but its offsets are not.
bool Quorl_HSPReevaluateWithAmbiguitiesUngapped(Quorl_HSP* hsp, const uint8_t* query,
                                                const uint8_t* subject,
                                                const QuorlInitialWordParameters* word_params,
                                                const QuorlScoreBlk* sbp, bool translated) {
  const int32_t cutoff = word_params->context_cutoffs[hsp->context].cutoff_score;
  // Untranslated query letters are looked up by their low four bits alone; translated ones use the
  // whole byte.
  const uint8_t mask = translated ? 0xFF : 0x0F;
  const uint8_t* q = query + hsp->query.offset;
  const uint8_t* s = subject + hsp->subject.offset;
  const int32_t length = hsp->query.end - hsp->query.offset;

  int32_t sum = 0;
  int32_t start = 0;
  int32_t best_score = 0;
  int32_t best_start = 0;
  int32_t best_end = 0;
  for (int32_t i = 0; i < length; ++i) {
    sum += sbp->matrix[q[i] & mask][s[i]];
    if (sum < 0) {
      sum = 0;
      start = i + 1;
      if (best_score < cutoff) {
        best_score = 0;
        best_start = best_end = start;
      }
    } else if (sum > best_score) {
      best_score = sum;
      best_start = start;
      best_end = i + 1;
    }
  }
  hsp->score = best_score;
  if (best_score < cutoff) return true;
  // Both results count from the old offset, so the end has to be set before the offset moves.
  hsp->query.end = hsp->query.offset + best_end;
  hsp->query.offset += best_start;
  hsp->subject.end = hsp->subject.offset + best_end;
  hsp->subject.offset += best_start;
  return false;
}

// ---- Identities, lengths, coordinates

namespace {

struct Identities {
  int32_t count;
  int32_t align_length;
};

int32_t count_equal(const uint8_t* a, const uint8_t* b, int32_t length) {
  int32_t equal = 0;
  for (int32_t i = 0; i < length; ++i) equal += a[i] == b[i];
  return equal;
}

// OpSub runs step along both sequences, OpDel along the subject only and OpIns along the query
// only. The pointers must move over gaps as well, or later pairs would be compared out of step.
Identities identities_in_frame(const uint8_t* q, const uint8_t* s, const GapEditScript& script) {
  Identities result{0, 0};
  for (int32_t run = 0; run < script.size; ++run) {
    const int32_t count = script.counts[run];
    result.align_length += count;
    if (script.ops[run] == OpSub) result.count += count_equal(q, s, count);
    if (script.ops[run] != OpDel) q += count;
    if (script.ops[run] != OpIns) s += count;
  }
  return result;
}

// The translated sequence holds the three frames interleaved, so neighbours in one frame lie 3
// positions apart. Here OpDel steps along the protein, whether that is the query or the subject.
Identities identities_out_of_frame(const uint8_t* protein, const uint8_t* translated,
                                   const GapEditScript& script) {
  Identities result{0, 0};
  // Moves both pointers past the pairs that it counts, so the next run starts where this one
  // ended.
  const auto take_pairs = [&](int32_t count) {
    for (int32_t i = 0; i < count; ++i) result.count += protein[i] == translated[3 * i];
    protein += count;
    translated += 3 * count;
    result.align_length += count;
  };
  for (int32_t run = 0; run < script.size; ++run) {
    const int32_t count = script.counts[run];
    switch (script.ops[run]) {
      case OpDel:
        protein += count;
        result.align_length += count;
        break;
      case OpIns:
        translated += 3 * count;
        result.align_length += count;
        break;
      case OpSub:
        take_pairs(count);
        break;
      default:  // a frame shift leads to a pair, which a run of pairs that follows has counted
        // The distance of the operation from OpSub in the enum is the shift in nucleotides, and
        // may be negative. The values of these operations must therefore keep their order and
        // spacing.
        translated += script.ops[run] - OpSub;
        if (run + 1 == script.size || script.ops[run + 1] != OpSub) take_pairs(1);
        break;
    }
  }
  return result;
}

}  // namespace

// Stores the identities in the HSP and gives the alignment length, gaps included. It returns -1
// and changes neither when an argument other than `align_length` is null, when an out-of-frame HSP
// has no script, or when an HSP without a script has ranges of unequal length.
int16_t Quorl_HSPGetNumIdentities(const uint8_t* query, const uint8_t* subject, Quorl_HSP* hsp,
                                  const QuorlScoringOptions* score_options, int32_t* align_length) {
  if (!query || !subject || !hsp || !score_options) return -1;
  const uint8_t* q = query + hsp->query.offset;
  const uint8_t* s = subject + hsp->subject.offset;
  Identities found;
  if (score_options->out_of_frame) {
    if (!hsp->edit_script) return -1;
    // The protein has to be passed first, so the arguments swap places when the query is the
    // translated side.
    const bool translated_subject =
        score_options->program == kTquorln || score_options->program == kRpsTquorln;
    found = translated_subject ? identities_out_of_frame(q, s, *hsp->edit_script)
                               : identities_out_of_frame(s, q, *hsp->edit_script);
  } else if (hsp->edit_script) {
    found = identities_in_frame(q, s, *hsp->edit_script);
  } else {
    const int32_t length = hsp->query.end - hsp->query.offset;
    if (length != hsp->subject.end - hsp->subject.offset) return -1;
    found = {count_equal(q, s, length), length};
  }
  hsp->identities = found.count;
  if (align_length) *align_length = found.align_length;
  return 0;
}

// True means that the HSP fails and should go. Multiplying instead of dividing avoids a division
// by a length of zero: 30 identities over 40 positions against 80 percent compares 3200 with 3000,
// so it fails.
bool Quorl_HSPTestIdentityAndLength(QuorlProgramNumber /*program*/, Quorl_HSP* hsp,
                                    const uint8_t* query, const uint8_t* subject,
                                    const QuorlScoringOptions* score_options,
                                    const QuorlHitSavingOptions* hit_options) {
  int32_t align_length = 0;
  Quorl_HSPGetNumIdentities(query, subject, hsp, score_options, &align_length);
  return align_length * hit_options->identity_percent > hsp->identities * 100.0 ||
         align_length < hit_options->length_min;
}

void Quorl_HSPCalcLengthAndGaps(const Quorl_HSP* hsp, int32_t* length, int32_t* gaps,
                                int32_t* gap_opens) {
  *length = hsp->query.end - hsp->query.offset;
  *gaps = 0;
  *gap_opens = 0;
  const GapEditScript* script = hsp->edit_script;
  if (!script) {
    *length = std::max(*length, hsp->subject.end - hsp->subject.offset);
    return;
  }
  // The query range already includes the OpIns letters, so only OpDel runs add to the length. A
  // query range of 100 with a deletion of 3 and an insertion of 2 gives length 103, 5 gaps and 2
  // openings. Frame shifts are not counted as gaps.
  for (int32_t run = 0; run < script->size; ++run) {
    if (script->ops[run] != OpDel && script->ops[run] != OpIns) continue;
    if (script->ops[run] == OpDel) *length += script->counts[run];
    *gaps += script->counts[run];
    ++*gap_opens;
  }
}

// Turns half-open offsets from 0 into inclusive positions from 1. That adds 1 to a start and
// leaves an end as it is.
void Quorl_HSPGetAdjustedOffsets(QuorlProgramNumber program, const Quorl_HSP* hsp,
                                 int32_t query_length, int32_t subject_length, int32_t* q_start,
                                 int32_t* q_end, int32_t* s_start, int32_t* s_end) {
  *q_start = hsp->query.offset + 1;
  *q_end = hsp->query.end;
  *s_start = hsp->subject.offset + 1;
  *s_end = hsp->subject.end;
  if (Quorl_QueryIsTranslated(program) || Quorl_SubjectIsTranslated(program)) {
    // Frame 2 with range 10 to 20 gives 32 to 61, which is 30 nucleotides for 10 residues. Frame
    // -1 with range 0 to 10 on a length of 100 gives 100 to 71, so a start above its end marks the
    // minus strand. Frame 0 is a side that is not translated, and its positions stay.
    const auto to_nucleotides = [](const QuorlHSPSegment& side, int32_t length, int32_t* start,
                                   int32_t* end) {
      if (side.frame > 0) {
        *start = 3 * side.offset + side.frame;
        *end = 3 * side.end + side.frame - 1;
      } else if (side.frame < 0) {
        *start = length + side.frame + 1 - 3 * side.offset;
        *end = length + side.frame + 2 - 3 * side.end;
      }
    };
    to_nucleotides(hsp->query, query_length, q_start, q_end);
    to_nucleotides(hsp->subject, subject_length, s_start, s_end);
  } else if (hsp->query.frame != hsp->subject.frame) {
    // Opposite strands: the query is shown on its plus strand.
    *q_start = query_length - hsp->query.end + 1;
    *q_end = query_length - hsp->query.offset;
    // The subject runs the other way once the query is turned round, which is shown by a start
    // above its end. A query range of 10 to 30 on a length of 100 has just become 71 to 90.
    std::swap(*s_start, *s_end);
  }
}

void Quorl_HSPAdjustSubjectOffset(Quorl_HSP* hsp, int32_t start) {
  if (start <= 0) return;
  hsp->subject.offset += start;
  hsp->subject.end += start;
  hsp->subject.seed += start;
}

// ---- Translated subjects

const uint8_t* Quorl_HSPGetTargetTranslation(QuorlTargetTranslation* target, const Quorl_HSP* hsp,
                                             int32_t* translated_length) {
  if (!hsp) return nullptr;
  const int32_t context = QUORL_FrameToContext(hsp->subject.frame, target->program);
  uint8_t*& buffer = target->translations[context];
  int32_t& first = target->ranges[2 * context];
  int32_t& last = target->ranges[2 * context + 1];
  const int32_t length = target->subject->length;

  // No work is needed once the cached range covers the whole frame, give or take 3 residues at its
  // end. A target that is not partial is used as it stands, so its buffer must be filled
  // beforehand.
  if (target->partial && (!buffer || first != 0 || last < length / 3 - 3)) {
    // A negative subject offset is a request for the whole frame.
    const bool whole = hsp->subject.offset < 0;
    int32_t start = 0;
    int32_t end = length;
    if (!whole) {
      start = std::max(0, 3 * hsp->subject.offset - target->margin);
      end = std::min(length, 3 * hsp->subject.end + target->margin);
      // A rest of at most 21 nucleotides is taken in too, so the window then ends with the
      // sequence and needs no fence there.
      if (length - end <= 21) end = length;
    }
    // Room for the residues and for one extra position at each end, where a fence may go.
    const int32_t room = (end - start) / 3 + 3;
    const int32_t residues = (end - start + 1 - std::abs(hsp->subject.frame)) / 3;
    // The cached window is used again if it spans the wanted one. Otherwise it is replaced, not
    // extended, and the buffer is only allocated anew when the old one may be too small.
    if (!buffer || start / 3 < first || start / 3 + residues > last) {
      if (!buffer || last - first < room - 2) {
        __sfree(&buffer);
        buffer = core_array<uint8_t>(room);
      }
      first = start / 3;
      const bool forward = hsp->subject.frame >= 0;
      // The window is counted along the strand of the HSP, but the letters are stored along the
      // plus strand. For a minus frame, the window 0 to 300 of a subject of length 1000 is
      // therefore read from plus positions 700 to 999 and then reversed.
      const uint8_t* nucleotides = target->subject->letters_around(
          forward ? 3 * hsp->subject.offset : length - 3 * hsp->subject.end);
      int32_t count;
      if (forward) {
        count = QUORL_GetTranslation(nucleotides + start, nullptr, end - start, hsp->subject.frame,
                                     buffer, target->genetic_code);
      } else {
        uint8_t* reverse = nullptr;
        GetReverseNuclSequence(nucleotides + length - end, end - start, &reverse);
        count = QUORL_GetTranslation(nullptr, reverse, end - start, hsp->subject.frame, buffer,
                                     target->genetic_code);
        std::free(reverse);
      }
      last = first + count;
      // An alignment that reaches the edge of a window needs the whole frame.
      if (start > 0) buffer[0] = kFenceCode;
      if (end < length) buffer[count + 1] = kFenceCode;
    }
  }
  // This is the end of the window in frame coordinates, not the number of residues in it.
  if (translated_length) *translated_length = last;
  // Residue `first` is in buffer[1], after the position for the fence, so the shift makes index
  // `first` land there. Only indices inside the window and the one next to it on each side may be
  // read.
  return buffer + 1 - first;
}

// Unlike the cached translation above, this moves the HSP to fit the window: its offsets become
// relative to `*subject`. Passing `*start_shift` to Quorl_HSPAdjustSubjectOffset moves them back.
int16_t Quorl_HSPGetPartialSubjectTranslation(QuorlSequenceBlk* subject_blk, Quorl_HSP* hsp,
                                              bool out_of_frame, const uint8_t* genetic_code,
                                              uint8_t** translation_buffer, uint8_t** subject,
                                              int32_t* subject_length, int32_t* start_shift) {
  // Frees the window of the previous call, so a `*subject` from that call is no longer valid.
  __sfree(translation_buffer);
  const int32_t length = subject_blk->length;
  // Out of frame, subject offsets already count nucleotides; in frame, each one stands for a
  // codon.
  const int32_t unit = out_of_frame ? 1 : 3;  // nucleotides for each position of the HSP
  const int32_t start = std::max(0, unit * hsp->subject.offset - kTranslationMargin);
  const int32_t end = std::min(length, unit * hsp->subject.end + kTranslationMargin);
  const uint8_t* nucleotides =
      subject_blk->sequence + (hsp->subject.frame > 0 ? start : length - end);

  int16_t status;
  if (out_of_frame) {
    status = Quorl_GetPartialTranslation(nucleotides, end - start, hsp->subject.frame, genetic_code,
                                         nullptr, subject_length, translation_buffer);
    *subject = *translation_buffer + 3;
  } else {
    status = Quorl_GetPartialTranslation(nucleotides, end - start, hsp->subject.frame, genetic_code,
                                         translation_buffer, subject_length, nullptr);
    *subject = *translation_buffer + 1;
  }
  *start_shift = start / unit;
  // All three positions move together, and they do so whatever the status is, so a caller that
  // gets an error still has a shifted HSP.
  hsp->subject.offset -= *start_shift;
  hsp->subject.end -= *start_shift;
  hsp->subject.seed -= *start_shift;
  return status;
}

// ---- Pattern hits

void Quorl_HSPPHIGetEvalue(Quorl_HSP* hsp, const QuorlScoreBlk* sbp,
                           const QuorlQueryInfo* query_info,
                           const SPHIPatternSearchBlk* pattern_blk) {
  const Quorl_KarlinBlk& block = sbp->kbp_std[0];
  const double score = block.Lambda * hsp->score;
  // With x = Lambda * score, the e-value is exp(-x) * paramC * (x + 1), times the effective number
  // of patterns in the query and the pattern hits in the database. At score 0 the first part is
  // just paramC. The hit count is read at the time of the call, so it must be complete by then.
  hsp->evalue = std::exp(-score) * block.paramC * (score + 1) *
                PhiQuorlGetEffectiveNumberOfPatterns(query_info) * pattern_blk->db_hit_count;
}

}  // namespace quorl
