/*
 * Writes the hits of one subject as text, either a line of end points for each HSP or a block that
 * adds its ungapped stretches. Both printers go through records(), which builds an Ends for each
 * HSP and lets a callback lay out the text. For blocks, segments() walks the edit script and can
 * reject the HSP by its identity, in which case nothing is written for it.
 */
#include "apps/qgreedy/endpoint_records.h"

#include <cstdio>
#include <initializer_list>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/greedy/hit_lines.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/greedy/subject_bases.h"
#include "legacy_engine/results/identities.h"
#include "legacy_engine/stats/score_block.h"

namespace quorl {

namespace {

// What both kinds of record begin with: who aligns with whom, and from where to where. The query's
// positions are those that lie opposite the subject's.
struct Ends {
  // Subject first, then the strand sign and the query: 's1'=='-q1' for a hit on the minus strand.
  std::string names;
  int32_t subject_start, first_query, subject_end, last_query;
  int32_t result;

  Ends(const QuorlSearchBlk& search, const QUORL_HSP& hsp, const std::string& subject) {
    const HitPlace place = place_of(search, hsp);
    names = "'" + subject + "'=='" + (place.minus ? "-" : "+") +
            query_label(search, hsp.context / 2, false) + "'";
    // Two contexts belong to a query, one for each strand, so context 5 is the minus strand of
    // query 2.
    subject_start = place.subject_start;
    subject_end = place.subject_end;
    // On the minus strand the query runs backwards, so its end lies opposite the subject's start.
    first_query = place.minus ? place.query_end : place.query_start;
    last_query = place.minus ? place.query_start : place.query_end;

    const QUORL_ScoreBlk& block = *search.score_block;
    const QUORL_ParameterBlk& parameters = search.parameters;
    const int32_t letters = hsp.subject.length + hsp.query.length;
    const bool has_gap_costs = parameters.gap_open != 0 || parameters.gap_extend != 0;
    // Solves score = reward * letters / 2 - differences * (reward - penalty) for the differences.
    // With reward 1, penalty -3, 100 letters on each side and a score of 92, this is (200 / 2 -
    // 92) / 4 = 2.
    result = has_gap_costs ? hsp.score
                           : (block.match_reward * letters / 2 - hsp.score) /
                                 (block.match_reward - block.mismatch_penalty);
  }

  std::string positions() const {
    return " (" + numbers({subject_start, first_query, subject_end, last_query}) + ") " +
           std::to_string(result) + "\n";
  }
  static std::string numbers(std::initializer_list<int32_t> values) {
    std::string text;
    for (const int32_t value : values) {
      if (!text.empty()) text += ' ';
      text += std::to_string(value);
    }
    return text;
  }
};

// The records of all HSPs in their order.
template <class Record>
std::string records(const QuorlSearchBlk& search, const Record& record) {
  std::string text;
  // A subject without hits gives an empty text and needs no label.
  if (!search.hit_list || search.hit_list->hsp_array.empty()) return text;
  const std::string subject = subject_label(search, false);
  for (const QUORL_HSP* hsp : search.hit_list->hsp_array) {
    text += record(*hsp, Ends(search, *hsp, subject));
  }
  return text;
}

// The stretches of an HSP that have no gaps, or nothing when it has too few identical letters.
std::string segments(const QuorlSearchBlk& search, const QUORL_HSP& hsp, SubjectBases* bases) {
  // What comes back begins at the HSP's subject offset, not at the start of the subject.
  const uint8_t* subject = bases->read(search, hsp.subject.offset, hsp.subject.length);
  if (!subject) return "";
  const uint8_t* query = search.contexts[hsp.context].query->letters_to_compare();
  const int32_t strand_length = search.contexts[hsp.context].query->source_length;
  std::string text;
  // Both count from 0 in the strand that was searched; printed positions count from 1.
  int32_t q = hsp.query.offset, s = hsp.subject.offset;
  int32_t all_letters = 0, all_identical = 0;
  for (const auto [kind, count] : hsp.gap_info->script) {
    if (kind == kPairs) {
      // The subject pointer begins at the HSP, so its offset is taken off s again; the query
      // pointer begins at the strand.
      const int32_t identical =
          QgreedyGetNumIdentical(query + q, subject + s - hsp.subject.offset, count);
      all_letters += count;
      all_identical += identical;
      const bool minus = hsp.context % 2 == 1;
      // Counts minus positions back to the plus strand. With a strand of 100, q = 10 and 20 pairs,
      // plus gives 11 to 30 and minus gives 90 to 71.
      const int32_t first = minus ? strand_length - q : q + 1;
      const int32_t last = minus ? first - count + 1 : q + count;
      char percent[16];
      snprintf(percent, sizeof percent, "%.0f", 100.0 * identical / count);
      text += "  l " + Ends::numbers({s + 1, first, s + count, last}) + " (" + percent + ")\n";
    }
    // A gap moves one side only: kFirstOnly advances the query, kSecondOnly the subject, and pairs
    // advance both.
    if (kind != kSecondOnly) q += count;
    if (kind != kFirstOnly) s += count;
  }
  const float cutoff = search.parameters.greedy_params->identity_cutoff;
  // Letters in gaps do not count. Multiplying instead of dividing avoids a division by zero, and
  // an HSP exactly at the cutoff is kept: 95 of 100 passes at 95.
  return 100.0f * float(all_identical) >= float(all_letters) * cutoff ? text : "";
}

}  // namespace

std::string QgreedyPrintEndpoints(const QuorlSearchBlk& search) {
  return records(search,
                 [](const QUORL_HSP&, const Ends& ends) { return ends.names + ends.positions(); });
}

std::string QgreedyPrintSegments(const QuorlSearchBlk& search) {
  // Shared by all HSPs of the subject, so it lives outside the callback.
  SubjectBases bases;
  return records(search, [&](const QUORL_HSP& hsp, const Ends& ends) -> std::string {
    const std::string lines = segments(search, hsp, &bases);
    if (lines.empty()) return "";
    // The names already begin with a quote, which is dropped because the one in "#'>" takes its
    // place.
    return "\n#'>" + ends.names.substr(1) + ends.positions() + "a {\n  s " +
           std::to_string(ends.result) + "\n  b " +
           Ends::numbers({ends.subject_start, ends.first_query}) + "\n  e " +
           Ends::numbers({ends.subject_end, ends.last_query}) + "\n" + lines + "}\n";
  });
}

}  // namespace quorl
