/*
 * Finds the masked ranges of the queries and applies them. The SEG filter runs over each valid
 * context, and its ranges join that context's lower-case ranges in one mask. The mask can then
 * overwrite the letters it covers or be turned into its complement, the stretches left to search.
 * Ranges in the mask count from the beginning of their context, and those of minus contexts are
 * kept in plus-strand coordinates, so both users of the mask turn them back.
 */
#include "search_core/mask/mask_locations.h"

#include <algorithm>
#include <utility>

#include "search_core/engine/filter_options.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/mask/seg.h"

namespace quorl {
namespace {

bool is_minus_strand(QuorlProgramNumber program, int32_t context) {
  return program == kQuorln && context % 2 == 1;
}

}  // namespace

int16_t QUORL_ComplementMaskLocations(QuorlProgramNumber program, const QuorlQueryInfo* query_info,
                                      const QuorlMaskLoc* mask, QuorlSeqLoc** complement_out) {
  if (!complement_out) return -1;
  *complement_out = nullptr;
  // Points at the link where the next node goes, so the ranges of all contexts form one list in
  // the order found.
  QuorlSeqLoc** end = complement_out;
  const auto add = [&end](int32_t from, int32_t to) {
    QuorlSeqLocNew(end, from, to);
    end = &(*end)->next;
  };

  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    const QuorlContextInfo& context = query_info->contexts[i];
    if (!context.valid) continue;
    const bool minus = is_minus_strand(program, i);
    // Turning ranges to the other strand makes ascending ones descend, and the walk below needs
    // them ascending. The list in the mask stays reversed afterwards.
    if (minus && mask) QuorlSeqLocListReverse(&mask->context_locs[i]);

    int32_t start = context.query_offset;  // of the unmasked stretch in hand
    const int32_t last = start + context.query_length - 1;
    bool masked_to_end = false;
    for (const QuorlSeqLoc* node = mask ? mask->context_locs[i] : nullptr; node;
         node = node->next) {
      const SeqRange masked =
          minus ? on_other_strand(node->range, context.query_length) : node->range;
      const int32_t left = context.query_offset + masked.left;
      // With offset 100, length 50 and masks 10-19 and 40-49, this adds 100-109, then 120-139; the
      // second mask reaches 149, so nothing follows. Touching ranges leave no empty stretch
      // between them.
      if (left > start) add(start, left - 1);
      start = context.query_offset + masked.right + 1;
      if (start > last) {
        masked_to_end = true;
        break;
      }
    }
    if (!masked_to_end) add(start, last);
  }
  return 0;
}

int16_t QuorlSetUp_Filter(QuorlProgramNumber program, const uint8_t* sequence, int32_t length,
                          int32_t offset, const SQuorlFilterOptions* filter_options,
                          QuorlSeqLoc** locs_out, Quorl_Message** message_out) {
  const int16_t status = SQuorlFilterOptionsValidate(program, filter_options, message_out);
  if (status != 0 || !filter_options->seg_options) return status;
  const SSegOptions& seg = *filter_options->seg_options;
  SegParameters params = kSegProteinParameters;
  params.overlaps = true;
  // Options that aren't positive keep the defaults. A locut of 3.0 alone leaves hicut at 2.5,
  // which SeqBufferSeg then raises to 3.0.
  if (seg.window > 0) params.window = seg.window;
  if (seg.locut > 0) params.locut = seg.locut;
  if (seg.hicut > 0) params.hicut = seg.hicut;
  return SeqBufferSeg(sequence, length, offset, &params, locs_out);
}

int16_t QuorlSetUp_GetFilteringLocations(QuorlSequenceBlk* query_blk,
                                         const QuorlQueryInfo* query_info,
                                         QuorlProgramNumber program,
                                         const SQuorlFilterOptions* filter_options,
                                         QuorlMaskLoc** mask_out, Quorl_Message** message_out) {
  // Sized so that a context's number is its index, even when the first context isn't 0. After a
  // failure the caller still holds this partly filled mask.
  QuorlMaskLoc* mask = *mask_out = QuorlMaskLocNew(query_info->last_context + 1);
  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    const QuorlContextInfo& context = query_info->contexts[i];
    if (!context.valid) continue;
    QuorlSeqLoc** locs = &mask->context_locs[i];
    const int16_t status =
        QuorlSetUp_Filter(program, query_blk->sequence + context.query_offset, context.query_length,
                          0, filter_options, locs, message_out);
    if (status != 0) {
      Quorl_MessageWrite(message_out, kMessageError, i, "Failure at filtering");
      return status;
    }
    if (is_minus_strand(program, i)) QuorlSeqLocReverse(*locs, context.query_length);

    // The filter resets the list it writes to, so the lower-case ranges can only be added after
    // it. Their nodes change owner: the block's entry becomes null.
    QuorlMaskLoc* lowercase = query_blk->lowercase_mask;
    if (lowercase && i < lowercase->num_contexts) {
      QuorlSeqLocAppend(locs, std::exchange(lowercase->context_locs[i], nullptr));
    }
    QuorlSeqLocCombine(locs, 0);
  }
  return 0;
}

void Quorl_MaskTheResidues(uint8_t* buffer, int32_t length, bool is_nucleotide,
                           const QuorlSeqLoc* locs, bool reverse, int32_t offset) {
  const uint8_t letter = is_nucleotide ? kBaseN : kResidueX;
  for (; locs; locs = locs->next) {
    const SeqRange range = reverse ? on_other_strand(locs->range, length) : locs->range;
    // Clips the range to the buffer. With offset 10, range 5-12 covers 0-2, while range 3-6 ends
    // at -4 and is skipped.
    const int32_t from = std::max(range.left - offset, 0);
    const int32_t to = std::min(range.right - offset, length - 1);
    if (from <= to) std::fill(buffer + from, buffer + to + 1, letter);
  }
}

void Quorl_MaskUnsupportedAA(QuorlSequenceBlk* seq_blk, uint8_t min_invalid) {
  std::replace_if(
      seq_blk->sequence, seq_blk->sequence + seq_blk->length,
      [min_invalid](uint8_t residue) { return residue >= min_invalid; }, kResidueX);
}

void QuorlSetUp_MaskQuery(QuorlSequenceBlk* query_blk, const QuorlQueryInfo* query_info,
                          const QuorlMaskLoc* mask, QuorlProgramNumber program) {
  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    const QuorlContextInfo& context = query_info->contexts[i];
    if (!context.valid) continue;
    Quorl_MaskTheResidues(query_blk->sequence + context.query_offset, context.query_length,
                          program == kQuorln, mask->context_locs[i], is_minus_strand(program, i),
                          0);
  }
}

}  // namespace quorl
