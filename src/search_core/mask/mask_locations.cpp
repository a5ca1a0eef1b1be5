#include "search_core/mask/mask_locations.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/options.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/translation.h"
#include "search_core/mask/filter_options.h"
#include "search_core/mask/seg.h"

namespace quorl {
namespace {

bool is_minus_strand(QuorlProgramNumber program, int32_t context) {
  return program == kQuorln && context % 2 == 1;
}

SeqRange on_other_strand(SeqRange range, int32_t length) {
  return {length - range.right - 1, length - range.left - 1};
}

// Visits the six frames of every translated query: visit(context, its info, nucleotide length).
template <class Visit>
void for_each_frame(const QuorlQueryInfo* query_info, Visit visit) {
  for (int32_t query = 0; query < query_info->query_count; ++query) {
    const int32_t length = QuorlQueryInfoGetQueryLength(query_info, kQuorlx, query);
    for (int32_t i = query * kFrameCount; i < (query + 1) * kFrameCount; ++i) {
      visit(i, query_info->contexts[i], length);
    }
  }
}

}  // namespace

QuorlSeqLoc* QuorlSeqLocNew(QuorlSeqLoc** head, int32_t from, int32_t to) {
  auto* node = core_new<QuorlSeqLoc>();
  node->range = {from, to};
  return QuorlSeqLocAppend(head, node);
}

QuorlSeqLoc* QuorlSeqLocAppend(QuorlSeqLoc** head, QuorlSeqLoc* node) {
  if (!node || !head) return node;
  while (*head) head = &(*head)->next;
  return *head = node;
}

QuorlSeqLoc* QuorlSeqLocNodeFree(QuorlSeqLoc* node) {
  __sfree(&node);
  return nullptr;
}

QuorlSeqLoc* QuorlSeqLocFree(QuorlSeqLoc* head) {
  while (head) {
    QuorlSeqLoc* next = head->next;
    QuorlSeqLocNodeFree(head);
    head = next;
  }
  return nullptr;
}

QuorlSeqLoc* QuorlSeqLocListDup(const QuorlSeqLoc* head) {
  QuorlSeqLoc* copy = nullptr;
  QuorlSeqLoc** end = &copy;
  for (; head; head = head->next, end = &(*end)->next) {
    QuorlSeqLocNew(end, head->range.left, head->range.right);
  }
  return copy;
}

void QuorlSeqLocListReverse(QuorlSeqLoc** head) {
  QuorlSeqLoc* reversed = nullptr;
  for (QuorlSeqLoc* node = *head; node;) {
    QuorlSeqLoc* next = node->next;
    node->next = reversed;
    reversed = node;
    node = next;
  }
  *head = reversed;
}

void QuorlSeqLocReverse(QuorlSeqLoc* head, int32_t length) {
  for (; head; head = head->next) head->range = on_other_strand(head->range, length);
}

void QuorlSeqLocCombine(QuorlSeqLoc** head, int32_t link_value) {
  std::vector<QuorlSeqLoc*> nodes;
  for (QuorlSeqLoc* node = *head; node; node = node->next) nodes.push_back(node);
  std::ranges::stable_sort(nodes, {}, [](const QuorlSeqLoc* node) { return node->range.left; });

  QuorlSeqLoc* last = nullptr;
  for (QuorlSeqLoc* node : nodes) {
    if (last && node->range.left < last->range.right + link_value) {
      last->range.right = std::max(last->range.right, node->range.right);
      QuorlSeqLocNodeFree(node);
      continue;
    }
    (last ? last->next : *head) = node;
    last = node;
  }
  if (last) last->next = nullptr;
}

void QuorlSeqLoc_RestrictToInterval(QuorlSeqLoc** mask, int32_t from, int32_t to) {
  to = std::max(to, 0);
  if (from == 0 && to == 0) return;
  while (QuorlSeqLoc* node = *mask) {
    SeqRange& range = node->range;
    range.left = std::max(range.left - from, 0);
    range.right = std::min(range.right, to) - from;
    if (range.right < range.left) {
      *mask = node->next;
      QuorlSeqLocNodeFree(node);
    } else {
      mask = &node->next;
    }
  }
}

QuorlMaskLoc* QuorlMaskLocNew(int32_t num_contexts) {
  auto* mask = core_new<QuorlMaskLoc>();
  mask->num_contexts = num_contexts;
  mask->context_locs = core_array<QuorlSeqLoc*>(num_contexts);
  return mask;
}

QuorlMaskLoc* QuorlMaskLocDup(const QuorlMaskLoc* mask) {
  if (!mask) return nullptr;
  QuorlMaskLoc* copy = QuorlMaskLocNew(mask->num_contexts);
  for (int32_t i = 0; i < mask->num_contexts; ++i) {
    copy->context_locs[i] = QuorlSeqLocListDup(mask->context_locs[i]);
  }
  return copy;
}

QuorlMaskLoc* QuorlMaskLocFree(QuorlMaskLoc* mask) {
  if (!mask) return nullptr;
  for (int32_t i = 0; i < mask->num_contexts; ++i) QuorlSeqLocFree(mask->context_locs[i]);
  __sfree(&mask->context_locs);
  __sfree(&mask);
  return nullptr;
}

SeqRange residues_of_bases(SeqRange bases, int32_t frame, int32_t length) {
  if (frame > 0) return {(bases.left - frame + 1) / 3, (bases.right - frame + 1) / 3};
  return {(length + frame - bases.right) / 3, (length + frame - bases.left) / 3};
}

SeqRange bases_of_residues(SeqRange residues, int32_t frame, int32_t length) {
  const auto base = [length](int32_t at) { return std::clamp(at, 0, std::max(length - 1, 0)); };
  const auto [from, to] = residues;
  if (frame > 0) return {base(3 * from + frame - 1), base(3 * to + frame + 1)};
  return {base(length + frame - 3 * to - 2), base(length + frame - 3 * from)};
}

int16_t QuorlMaskLocDNAToProtein(QuorlMaskLoc* mask, const QuorlQueryInfo* query_info) {
  std::vector<QuorlSeqLoc*> nucleotide_locs(mask->context_locs,
                                            mask->context_locs + mask->num_contexts);
  std::fill_n(mask->context_locs, mask->num_contexts, nullptr);
  for_each_frame(query_info, [&](int32_t i, const QuorlContextInfo& context, int32_t length) {
    const int32_t last = context.query_length - 1;
    const auto within = [last](int32_t residue) { return std::max(std::min(residue, last), 0); };
    const QuorlSeqLoc* source =
        nucleotide_locs[i] ? nucleotide_locs[i] : nucleotide_locs[i / kFrameCount * kFrameCount];
    QuorlSeqLoc** end = &mask->context_locs[i];
    for (; source; source = source->next) {
      const auto [from, to] = residues_of_bases(source->range, context.frame, length);
      QuorlSeqLocNew(end, within(from), within(to));
      end = &(*end)->next;
    }
  });
  for (QuorlSeqLoc* locs : nucleotide_locs) QuorlSeqLocFree(locs);
  return 0;
}

int16_t QuorlMaskLocProteinToDNA(QuorlMaskLoc* mask, const QuorlQueryInfo* query_info) {
  for_each_frame(query_info, [&](int32_t i, const QuorlContextInfo& context, int32_t length) {
    for (QuorlSeqLoc* node = mask->context_locs[i]; node; node = node->next) {
      node->range = bases_of_residues(node->range, context.frame, length);
    }
  });
  return 0;
}

int16_t QUORL_ComplementMaskLocations(QuorlProgramNumber program, const QuorlQueryInfo* query_info,
                                      const QuorlMaskLoc* mask, QuorlSeqLoc** complement_out) {
  if (!complement_out) return -1;
  *complement_out = nullptr;
  QuorlSeqLoc** end = complement_out;
  const auto add = [&end](int32_t from, int32_t to) {
    QuorlSeqLocNew(end, from, to);
    end = &(*end)->next;
  };

  for (int32_t i = query_info->first_context; i <= query_info->last_context; ++i) {
    const QuorlContextInfo& context = query_info->contexts[i];
    if (!context.valid) continue;
    const bool minus = is_minus_strand(program, i);
    if (minus && mask) QuorlSeqLocListReverse(&mask->context_locs[i]);

    int32_t start = context.query_offset;  // of the unmasked stretch in hand
    const int32_t last = start + context.query_length - 1;
    bool masked_to_end = false;
    for (const QuorlSeqLoc* node = mask ? mask->context_locs[i] : nullptr; node;
         node = node->next) {
      const SeqRange masked =
          minus ? on_other_strand(node->range, context.query_length) : node->range;
      const int32_t left = context.query_offset + masked.left;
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
