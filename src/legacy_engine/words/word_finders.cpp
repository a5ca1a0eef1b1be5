/*
 * Runs one word search over the subject and leaves its HSPs in the search's hit list. In both
 * finders start_pass() has to come first: it selects the finder and the limits of the running pass
 * and readies the list. The kind of table behind that finder then decides between the protein and
 * the nucleotide scan.
 */
#include "legacy_engine/words/word_finders.h"

#include <algorithm>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/words/lookup_table.h"
#include "legacy_engine/words/nucleotide_scan.h"
#include "legacy_engine/words/protein_scan.h"
#include "legacy_engine/words/word_tables.h"

namespace quorl {
namespace {

// Sets what differs between the passes.
void start_pass(QuorlSearchBlk* search) {
  QUORL_ParameterBlk& parameters = search->parameters;
  const bool first = search->first_pass_running;
  search->current_finder = (first ? search->first_pass_finder : search->second_pass_finder).get();
  parameters.dropoff = first ? parameters.dropoff_first : parameters.dropoff_second;
  parameters.cutoff_s2 = parameters.cutoff_s2_max;
  // Unless the cutoff is fixed, the limit of the pass caps the maximum: 40 with a limit of 30
  // becomes 30, with a limit of 50 it stays 40.
  if (!parameters.cutoff_s2_set) {
    parameters.cutoff_s2 =
        std::min(parameters.cutoff_s2,
                 first ? parameters.cutoff_s2_first_limit : parameters.cutoff_s2_second_limit);
  }
  if (!search->hit_list) {
    search->hit_list = std::make_unique<QUORL_HitList>(&search->hsp_pool);
  } else if (search->reset_hit_list) {
    QuorlHitListPurge(search->hit_list.get());
  }
}

}  // namespace

int32_t QuorlWordFinder(QuorlSearchBlk* search) {
  start_pass(search);
  const auto& words = search->current_finder->lookup->words;
  if (const auto* proteins = std::get_if<ProteinTable>(&words)) {
    if (search->first_pass_running) return 1;
    QuorlWordFinder_contig(search, *proteins);
  } else {
    QuorlNtWordFinder(search, std::get<ByteWordTable>(words));
  }
  return search->hit_list->hspcnt();
}

int32_t QuorlWordFinder_mh(QuorlSearchBlk* search) {
  start_pass(search);
  // A find_words function of the search replaces both scans; its result, too, is counted from the
  // hit list.
  if (search->find_words) {
    search->find_words(search);
    return search->hit_list->hspcnt();
  }
  const auto& words = search->current_finder->lookup->words;
  if (const auto* proteins = std::get_if<ProteinTable>(&words)) {
    QuorlWordFinder_mh_contig(search, *proteins);
  } else {
    QuorlNtWordFinder_mh(search, std::get<ByteWordTable>(words));
  }
  return search->hit_list->hspcnt();
}

}  // namespace quorl
