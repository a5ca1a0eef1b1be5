#include "record_utils/primer_sets.h"

#include <algorithm>
#include <string_view>

#include "objects/organism.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {

namespace {

// Puts the pieces of a text into one field of the sets, from set `first` on. Gives the number of
// pieces.
size_t add_pieces(std::vector<PCRSet>* sets, std::string PCRSet::*field, size_t first,
                  const char* value) {
  std::string_view text = trimmed(value ? value : "");
  if (text.starts_with('(') && text.ends_with(')')) text = text.substr(1, text.size() - 2);
  size_t count = 0;
  for (bool more = !text.empty(); more; ++count) {
    const size_t comma = text.find(',');
    if (sets->size() == first + count) sets->emplace_back();
    (*sets)[first + count].*field = trimmed(text.substr(0, comma));
    more = comma != std::string_view::npos;
    if (more) text.remove_prefix(comma + 1);
  }
  return count;
}

int compare_sequences(const PCRSet& a, const PCRSet& b) {
  const int order = Qel_StringICmp(a.forward_seq.c_str(), b.forward_seq.c_str());
  return order != 0 ? order : Qel_StringICmp(a.reverse_seq.c_str(), b.reverse_seq.c_str());
}

bool has_sequences(const PCRSet& set) {
  return !set.forward_seq.empty() || !set.reverse_seq.empty();
}

}  // namespace

std::vector<PCRSet> ParsePCRStrings(const char* forward_seqs, const char* reverse_seqs,
                                    const char* forward_names, const char* reverse_names) {
  std::vector<PCRSet> sets;
  add_pieces(&sets, &PCRSet::forward_seq, 0, forward_seqs);
  add_pieces(&sets, &PCRSet::reverse_seq, 0, reverse_seqs);
  add_pieces(&sets, &PCRSet::forward_name, 0, forward_names);
  add_pieces(&sets, &PCRSet::reverse_name, 0, reverse_names);
  return sets;
}

std::vector<PCRSet> ParsePCRSet(const BioSource* source) {
  struct Kind {
    uint8_t subtype;
    std::string PCRSet::*field;
    size_t count = 0;  // several texts of a kind follow each other
  };
  Kind kinds[] = {{SUBSOURCE_FWD_PRIMER_SEQ, &PCRSet::forward_seq},
                  {SUBSOURCE_REV_PRIMER_SEQ, &PCRSet::reverse_seq},
                  {SUBSOURCE_FWD_PRIMER_NAME, &PCRSet::forward_name},
                  {SUBSOURCE_REV_PRIMER_NAME, &PCRSet::reverse_name}};
  std::vector<PCRSet> sets;
  for (const SubSource& part : each(source ? source->subtype : nullptr)) {
    Kind* kind = std::ranges::find(kinds, part.subtype, &Kind::subtype);
    if (kind == std::end(kinds)) continue;
    kind->count += add_pieces(&sets, kind->field, kind->count, part.name);
  }
  return sets;
}

bool SortVnpByPCRSetSeq(const PCRSet& a, const PCRSet& b) { return compare_sequences(a, b) < 0; }

void UniqueVnpByPCRSetSeq(std::vector<PCRSet>* sets) {
  const auto repeated = std::ranges::unique(*sets, [](const PCRSet& a, const PCRSet& b) {
    return has_sequences(a) && compare_sequences(a, b) == 0;
  });
  sets->erase(repeated.begin(), repeated.end());
}

}  // namespace quorl
