#include "legacy_engine/scan/joint_scan.h"

#include <algorithm>
#include <optional>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/linking.h"
#include "legacy_engine/extend/reaping.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/pieces.h"
#include "legacy_engine/scan/subject_search.h"
#include "legacy_engine/words/lookup_table.h"
#include "legacy_engine/words/query_words.h"
#include "legacy_engine/words/word_finders.h"

namespace quorl {

namespace {

using Searches = std::span<const std::unique_ptr<QuorlSearchBlk>>;

// What an ungapped HSP of the search must score.
int32_t ungapped_cutoff(const QUORL_ParameterBlk& parameters) {
  const int32_t most = parameters.cutoff_s2_max;
  return parameters.cutoff_s2_set ? most : std::min(most, parameters.cutoff_s2_second_limit);
}

// A search that has the queries of all others as its contexts. It only finds words, with which the
// others go on.
class JointWords {
 public:
  explicit JointWords(Searches searches) : searches_(searches), hsps_(searches.size()) {
    const QuorlSearchBlk& first = *searches.front();
    all_.program = first.program;
    all_.score_block = first.score_block;
    all_.parameters = first.parameters;
    all_.parameters.hsp_num_max = 0;  // the others have their own limits
    all_.parameters.cutoff_s2_set = true;
    all_.second_pass_finder = first.first_pass_finder;  // which a search in one pass doesn't need
    all_.current_finder = all_.second_pass_finder.get();
    all_.reset_hit_list = true;
    int32_t start = 0;
    for (const auto& search : searches) start = add_query(search.get(), start);
    lookup_position_aux_destruct(all_.current_finder->lookup.get());
  }
  ~JointWords() {
    for (const auto& search : searches_) search->find_words = nullptr;
  }
  JointWords(const JointWords&) = delete;
  JointWords& operator=(const JointWords&) = delete;

  // The numbers of the searches that may have HSPs in the subject.
  std::span<const int16_t> find(const uint8_t* subject, int32_t length) {
    for (const int16_t i : found_) hsps_[i].clear();
    found_.clear();
    all_.subject.sequence = subject;
    all_.subject.sequence_start = subject - 1;
    all_.subject.length = length;
    QuorlWordFinder_mh(&all_);
    for (const QUORL_HSP* hsp : all_.hit_list->hsp_array) {
      if (hsps_[hsp->context].empty()) found_.push_back(hsp->context);
      hsps_[hsp->context].push_back(hsp);
    }
    return found_;
  }

 private:
  // Puts the query into the row of all queries, at `start`, and gives the next one's place.
  int32_t add_query(QuorlSearchBlk* search, int32_t start) {
    const auto number = static_cast<int16_t>(all_.contexts.size());
    const int32_t length = search->contexts.front().query->length;
    QUORL_ParameterBlk& parameters = all_.parameters;
    parameters.query_dropoffs.push_back({start, search->parameters.dropoff_second});
    parameters.cutoff_s2_max =
        std::min(parameters.cutoff_s2_max, ungapped_cutoff(search->parameters));
    all_.last_context = number;
    all_.contexts.push_back(search->contexts.front());
    QuorlFindWords(&all_, 0, length, parameters.threshold_second, number);
    search->find_words = [this, number](QuorlSearchBlk* owner) { save_hsps(number, owner); };
    return start + length + parameters.window_size;
  }

  // The work of the search's own word finder.
  void save_hsps(int16_t number, QuorlSearchBlk* search) {
    const QUORL_SequenceBlk& piece = search->subject;
    if (piece.sequence != all_.subject.sequence) find(piece.sequence, piece.length);
    for (const QUORL_HSP* hsp : hsps_[number]) {
      if (hsp->score < search->parameters.cutoff_s2) continue;
      QuorlSaveCurrentHsp(search, hsp->score, hsp->query.offset, hsp->subject.offset,
                          hsp->query.length, 0);
    }
  }

  Searches searches_;
  QuorlSearchBlk all_;
  std::vector<std::vector<const QUORL_HSP*>> hsps_;  // of each search in the subject
  std::vector<int16_t> found_;                       // the searches that have any
};

// The first subject of the search from `oid` on; there may be none that high.
int32_t next_subject(const QuorlSearchBlk& search, int32_t oid) {
  const int32_t end = search.parameters.final_db_seq;
  const OIDList* allowed = search.thread_info->allowed_oids.get();
  oid = std::max(oid, search.parameters.first_db_seq);
  if (allowed) oid = allowed->next(oid);
  return oid < 0 || (end > 0 && oid >= end) ? INT32_MAX : oid;
}

void search_subject(QuorlSearchBlk* search, int32_t oid, int32_t length, const uint8_t* subject) {
  if (next_subject(*search, oid) != oid) return;
  search->subject_oid = oid;
  QUORLPerformSearch(search, length, subject);
  if (search->parameters.sum_statistics) QuorlLinkHsps(search);
  QuorlReapHitlistByEvalue(search);
  save_subject(search);
}

}  // namespace

bool can_scan_together(const QUORL_OptionsBlk& options) {
  return options.gapped && options.two_hit_only && !options.two_passes &&
         options.two_hit_window > 0;
}

bool scan_together(Searches searches) {
  const ReadDBFILE* database = searches.front()->database.get();
  const int32_t count = readdb_get_num_entries_total(database);
  const auto next = [searches](int32_t oid) {
    int32_t nearest = INT32_MAX;
    for (const auto& search : searches) nearest = std::min(nearest, next_subject(*search, oid));
    return nearest;
  };
  std::optional<JointWords> words;
  for (int32_t oid = next(0); oid < count; oid = next(oid + 1)) {
    const uint8_t* subject = nullptr;
    const int32_t length = readdb_get_sequence(database, oid, &subject);
    if (!subject) return false;
    if (!words) words.emplace(searches);
    const std::span<const int16_t> found = words->find(subject, std::min(length, kPieceLength));
    if (length > kPieceLength) {
      // There may be more in the other pieces.
      for (const auto& search : searches) search_subject(search.get(), oid, length, subject);
    } else {
      for (const int16_t i : found) search_subject(searches[i].get(), oid, length, subject);
    }
  }
  return true;
}

}  // namespace quorl
