/*
 * Keeps singly linked lists of closed ranges and maps them between nucleotide coordinates and
 * reading frames. Functions that add, drop or merge nodes take the address of a link, so the first
 * node needs no special case. A mask holds one such list per context and owns them. The conversion
 * to protein builds new lists from the old ones, while the conversion back rewrites the ranges in
 * place.
 */
#include "search_core/engine/locations.h"

#include <algorithm>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/translation.h"

namespace quorl {
namespace {

// Visits the six frames of every translated query: visit(context, its info, nucleotide length).
template <class Visit>
void for_each_frame(const QuorlQueryInfo* query_info, Visit visit) {
  for (int32_t query = 0; query < query_info->query_count; ++query) {
    const int32_t length = QuorlQueryInfoGetQueryLength(query_info, kQuorlx, query);
    // The frames of a query are adjacent contexts: query 1 has contexts 6 to 11.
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
  // The node's own next link is kept, so a whole list can be appended. Without a head the node
  // stays unlinked and only the caller holds it.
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
  // Points at the final null link, so each append is immediate instead of a walk over the copy.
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
  // With length 100, 10..19 becomes 80..89. The nodes keep their places, so an ascending list
  // becomes a descending one.
  for (; head; head = head->next) head->range = on_other_strand(head->range, length);
}

void QuorlSeqLocCombine(QuorlSeqLoc** head, int32_t link_value) {
  std::vector<QuorlSeqLoc*> nodes;
  for (QuorlSeqLoc* node = *head; node; node = node->next) nodes.push_back(node);
  // In order of left ends, a range can only join the last one kept.
  std::ranges::stable_sort(nodes, {}, [](const QuorlSeqLoc* node) { return node->range.left; });

  QuorlSeqLoc* last = nullptr;
  for (QuorlSeqLoc* node : nodes) {
    // With link_value 1, 10..20 and 20..30 become 10..30, but 21..30 stays separate, since 21 is
    // not below 21.
    if (last && node->range.left < last->range.right + link_value) {
      // A range nested in the last one must not shorten it.
      last->range.right = std::max(last->range.right, node->range.right);
      QuorlSeqLocNodeFree(node);
      continue;
    }
    (last ? last->next : *head) = node;
    last = node;
  }
  // The last node kept may still point to a freed node or to one that now precedes it.
  if (last) last->next = nullptr;
}

void QuorlSeqLoc_RestrictToInterval(QuorlSeqLoc** mask, int32_t from, int32_t to) {
  to = std::max(to, 0);
  if (from == 0 && to == 0) return;
  while (QuorlSeqLoc* node = *mask) {
    SeqRange& range = node->range;
    // For 10..50, the range 5..20 becomes 0..10. The range 60..70 becomes 50..40, which is empty
    // and is dropped.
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
  // A codon touched at either end counts: in frame 2, bases 3..8 give residues 0..2, though
  // residue 0 covers bases 1..3.
  if (frame > 0) return {(bases.left - frame + 1) / 3, (bases.right - frame + 1) / 3};
  // The ends swap, as the frame runs backwards: with length 30 and frame -1, bases 21..29 give
  // residues 0..2.
  return {(length + frame - bases.right) / 3, (length + frame - bases.left) / 3};
}

SeqRange bases_of_residues(SeqRange residues, int32_t frame, int32_t length) {
  const auto base = [length](int32_t at) { return std::clamp(at, 0, std::max(length - 1, 0)); };
  const auto [from, to] = residues;
  // From the first base of the first codon to the last base of the last: residues 0..1 of frame 1
  // are bases 0..5.
  if (frame > 0) return {base(3 * from + frame - 1), base(3 * to + frame + 1)};
  return {base(length + frame - 3 * to - 2), base(length + frame - 3 * from)};
}

int16_t QuorlMaskLocDNAToProtein(QuorlMaskLoc* mask, const QuorlQueryInfo* query_info) {
  std::vector<QuorlSeqLoc*> nucleotide_locs(mask->context_locs,
                                            mask->context_locs + mask->num_contexts);
  std::fill_n(mask->context_locs, mask->num_contexts, nullptr);
  for_each_frame(query_info, [&](int32_t i, const QuorlContextInfo& context, int32_t length) {
    const int32_t last = context.query_length - 1;
    // The lower bound is applied last, so a frame without residues, where last is -1, yields 0.
    const auto within = [last](int32_t residue) { return std::max(std::min(residue, last), 0); };
    // A frame without a list of its own uses that of the query's first context: context 8 falls
    // back to 6.
    const QuorlSeqLoc* source =
        nucleotide_locs[i] ? nucleotide_locs[i] : nucleotide_locs[i / kFrameCount * kFrameCount];
    QuorlSeqLoc** end = &mask->context_locs[i];
    for (; source; source = source->next) {
      const auto [from, to] = residues_of_bases(source->range, context.frame, length);
      QuorlSeqLocNew(end, within(from), within(to));
      end = &(*end)->next;
    }
  });
  // Not earlier, because several frames may have read the same list.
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

}  // namespace quorl
