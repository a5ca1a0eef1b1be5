/*
 * Finds the number of an identifier without comparing it to all known ones: its texts lead to a
 * few candidates, and SeqIdMatch decides among these. The number is the place in ids_, which only
 * grows, so numbers stay valid.
 */
#include "align/index/id_numbers.h"

#include <algorithm>

#include "runtime/text/text.h"

namespace quorl {

namespace {

// Identifiers that match have one of these texts in common.
std::vector<std::string> texts_of(const SeqId* id) {
  std::vector<std::string> texts;
  if (const TextSeqId* text = text_id(id)) {
    for (const char* one : {text->accession, text->name}) {
      if (one) texts.emplace_back(one);
    }
  } else if (id && id->choice == SEQID_PATENT) {
    texts.emplace_back();  // these match in several ways
  } else if (id) {
    texts.push_back(seqid_text(id, SEQID_TEXT_FASTA_SHORT));
  }
  // Upper case, so that texts that differ only in case lead to the same candidates.
  for (std::string& text : texts) std::ranges::transform(text, text.begin(), to_upper);
  return texts;
}

}  // namespace

int32_t IdNumbers::number_of(const SeqId* id) {
  // One past the last known number means not found; of several matches the lowest wins.
  auto number = int32_t(ids_.size());
  const std::vector<std::string> texts = texts_of(id);
  for (const std::string& text : texts) {
    for (const int32_t known : by_text_[text]) {
      if (known < number && SeqIdMatch(ids_[known].get(), id)) number = known;
    }
  }
  if (number < int32_t(ids_.size())) return number;
  ids_.emplace_back(SeqIdDup(id));
  for (const std::string& text : texts) by_text_[text].push_back(number);
  return number;
}

}  // namespace quorl
