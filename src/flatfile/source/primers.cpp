/*
 * Turns the primers of a source into texts, one for each set or reaction. Both kinds of record are
 * first read into the same list of names and sequences, and one function then decides whether the
 * text belongs to the place that was asked for. A caller that asks for the qualifiers and for the
 * note therefore gets each text once.
 */
#include "flatfile/source/primers.h"

#include <algorithm>
#include <utility>

#include "flatfile/text/flat_text.h"
#include "objects/organism.h"
#include "record_utils/primer_sets.h"
#include "runtime/record.h"

namespace quorl {

namespace {

struct Primer {
  std::string name, sequence;
};
using Primers = std::vector<Primer>;

// Several primers of one direction stand in one text: "ACGT:GGCA".
std::vector<std::string> ParseColonString(std::string_view text) {
  // Empty pieces are kept, so that names and sequences still match by their place: "A::C" gives
  // three pieces, the second empty, and a colon at the end adds an empty last one.
  std::vector<std::string> pieces;
  if (!has_text(text)) return pieces;
  for (size_t start = 0; start <= text.size();) {
    const size_t end = std::min(text.find(':', start), text.size());
    pieces.emplace_back(flat_trimmed(text.substr(start, end - start)));
    start = end + 1;
  }
  return pieces;
}

Primers read_primers(std::string_view names, std::string_view sequences) {
  const std::vector<std::string> name_list = ParseColonString(names);
  const std::vector<std::string> sequence_list = ParseColonString(sequences);
  // The sequences decide how many primers there are, and names count only if there are no
  // sequences. A missing name stays empty.
  Primers primers(sequence_list.empty() ? name_list.size() : sequence_list.size());
  for (size_t i = 0; i < primers.size(); ++i) {
    if (i < name_list.size()) primers[i].name = name_list[i];
    if (i < sequence_list.size()) primers[i].sequence = sequence_list[i];
  }
  return primers;
}

Primers read_primers(const PCRPrimer* list) {
  Primers primers;
  for (const PCRPrimer& primer : each(list)) {
    primers.push_back({std::string(view(primer.name)), std::string(view(primer.seq))});
  }
  return primers;
}

bool has_sequence(const Primers& primers) {
  return std::any_of(primers.begin(), primers.end(),
                     [](const Primer& primer) { return has_text(primer.sequence); });
}

// In a qualifier, the name of a primer without a sequence stands only if `names_alone`.
std::string NextPCRPrimerString(const Primers& forward, const Primers& reverse, PrimerPlace place,
                                bool names_alone) {
  // Complete means that both directions have at least one sequence. Complete sets go to the
  // qualifier and others to the note, so a call for the wrong place gets nothing.
  const bool is_complete = has_sequence(forward) && has_sequence(reverse);
  if (is_complete != (place == PrimerPlace::qualifier)) return "";
  std::string text;
  const auto add = [&](const char* label, const std::string& value) {
    // Empty values leave no label, and the comma comes only between values: "fwd_name: F1,
    // fwd_seq: ACGT, rev_seq: GGCA".
    if (has_text(value)) text += (text.empty() ? "" : ", ") + (label + value);
  };
  const auto add_half = [&](const Primers& primers, const char* name, const char* sequence) {
    for (const Primer& primer : primers) {
      if (is_complete && !names_alone && !has_text(primer.sequence)) continue;
      add(name, primer.name);
      add(sequence, primer.sequence);
    }
  };
  add_half(forward, "fwd_name: ", "fwd_seq: ");
  add_half(reverse, "rev_name: ", "rev_seq: ");
  // In the note the text stands among others and has to name itself; the qualifier has its own
  // name.
  return text.empty() || is_complete ? text : "PCR_primers=" + text;
}

void append(std::vector<std::string>& texts, std::string text) {
  if (!text.empty()) texts.push_back(std::move(text));
}

}  // namespace

std::vector<std::string> primer_sets(const BioSource& source, PrimerPlace place) {
  std::vector<std::string> texts;
  for (const PCRSet& set : ParsePCRSet(&source)) {
    // Names of primers without a sequence are kept here, but not in the qualifiers of
    // primer_reactions.
    append(texts,
           NextPCRPrimerString(read_primers(set.forward_name, set.forward_seq),
                               read_primers(set.reverse_name, set.reverse_seq), place, true));
  }
  return texts;
}

std::vector<std::string> primer_reactions(const BioSource& source, PrimerPlace place) {
  std::vector<std::string> texts;
  for (const PCRReaction& reaction : each(source.pcr_primers)) {
    append(texts, NextPCRPrimerString(read_primers(reaction.forward),
                                      read_primers(reaction.reverse), place, false));
  }
  return texts;
}

bool StringIsJustQuotes(std::string_view text) {
  // An empty text counts as well, since there is no character to speak against it. Control
  // characters are taken as blanks.
  return std::all_of(text.begin(), text.end(), [](char c) {
    return static_cast<unsigned char>(c) <= ' ' || c == '"' || c == '\'';
  });
}

}  // namespace quorl
