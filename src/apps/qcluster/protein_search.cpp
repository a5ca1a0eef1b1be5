// Each protein is searched against those that come after it, so that no pair is found twice.
// Queries go through the database in groups, each in one thread.
#include <algorithm>
#include <iterator>
#include <memory>
#include <numeric>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "apps/qcluster/link_limits.h"
#include "apps/qcluster/neighbour_search.h"
#include "apps/qcluster/progress.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/gapped_extension.h"
#include "legacy_engine/extend/subject_scoring.h"
#include "legacy_engine/front/search_setup.h"
#include "legacy_engine/results/identities.h"
#include "legacy_engine/scan/database_scan.h"
#include "legacy_engine/scan/joint_scan.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

namespace {

using Searches = std::vector<std::unique_ptr<QuorlSearchBlk>>;

struct Failure {
  int32_t query;
  QuorlErrorList messages;
};
// Nothing when the query can be searched; there is no search of one that can't be read.
std::optional<Failure> failure_of(int32_t query, const QuorlSearchBlk* search) {
  if (!search) return Failure{query, {}};
  return search->query_invalid ? std::optional(Failure{query, search->error_list}) : std::nullopt;
}

struct QueryGroup {
  std::span<const int32_t> queries;
  std::vector<Neighbours> pairs;
  std::vector<ErrorDescription> posts;  // of its thread
  std::optional<Failure> failure;
};

double GapAlignPercentIdentity(const GapAlignBlk& align) {
  const AlignedPairs pairs = QuorlHSPGetNumIdentical(
      align.query + align.query_start, align.subject + align.subject_start, *align.edit_block);
  return pairs.length > 0 ? 100.0 * pairs.identical / pairs.length : 0;
}

// Aligns the HSP again, as it was found.
double percent_identity(QuorlSearchBlk* search, const QUORL_HSP& hsp) {
  const uint8_t* subject = nullptr;
  const int32_t length = readdb_get_sequence(search->database.get(), search->subject_oid, &subject);
  GapAlignBlk* align = prepare_gap_align(search, search->parameters.gap_x_dropoff);
  set_sequences(*search, hsp, subject, length, align);
  align->q_start = hsp.query.gapped_start;
  align->s_start = hsp.subject.gapped_start;
  PerformGappedAlignmentWithTraceback(align);
  return GapAlignPercentIdentity(*align);
}

// The search of one group.
class GroupSearch {
 public:
  // With limits the pairs that can't be linked are left out, and those that already are.
  GroupSearch(const NeighbourSearch& search, const LinkLimits* limits, QueryGroup* group)
      : search_(search),
        limits_(limits),
        group_(*group),
        options_(QUORLOptionCopy(search.options)),
        shares_words_(can_scan_together(*options_)) {
    options_->thread_count = 1;
  }

  void run() {
    HeldPosts posts;
    if (limits_) {
      std::ranges::transform(group_.queries, std::back_inserter(subjects_),
                             [this](int32_t query) { return limits_->possible_subjects(query); });
    }
    Searches searches;
    for (size_t i = 0; i < group_.queries.size(); ++i) {
      const int32_t query = group_.queries[i];
      if (limits_ && subjects_[i].empty()) continue;
      auto search = set_up(query);
      group_.failure = failure_of(query, search.get());
      if (group_.failure) break;
      if (limits_) search->thread_info->allowed_oids = mask_of(subjects_[i]);
      searches.push_back(std::move(search));
    }
    if (!searches.empty() && !scan(searches)) {  // a subject can't be read
      group_.failure = {group_.queries.front(), {}};
      group_.pairs.clear();
    }
    std::ranges::sort(group_.pairs, {},
                      [](const Neighbours& pair) { return std::pair(pair.query, pair.subject); });
    group_.posts = posts.take();
  }

  // Nothing when the query can be searched.
  std::optional<Failure> check(int32_t query) {
    const HeldPosts posts;  // which say less than the failure
    return failure_of(query, set_up(query).get());
  }

 private:
  // Null when the query can't be read.
  std::unique_ptr<QuorlSearchBlk> set_up(int32_t query) {
    const Owned<Bioseq, BioseqFree> sequence(readdb_get_bioseq(search_.database, query));
    if (!sequence) return nullptr;
    options_->oid_from = query + 1;
    EngineQuery what;
    what.program = options_->program;
    what.database = readdb_get_filename(search_.database);
    what.reader = search_.database;
    what.shares_words = shares_words_;
    auto search = QUORLSetUpSearchWithReadDb(sequence.get(), what, options_.get());
    search->results_callback = [this, query](QuorlSearchBlk* found) {
      return PrintNeighbors(found, query);
    };
    return search;
  }

  // False, after a message, when a subject can't be read.
  bool scan(const Searches& searches) {
    const auto scan_alone = [this](const auto& search) {
      QuorlSearchBlk* const alone = search.get();
      if (shares_words_) return scan_together({&alone, 1});
      do_the_quorl_run(alone);
      return !search->query_invalid;
    };
    if (!shares_words_ || !have_subjects_in_common())
      return std::ranges::all_of(searches, scan_alone);
    std::vector<QuorlSearchBlk*> all;
    for (const auto& search : searches) all.push_back(search.get());
    return scan_together(all);
  }

  std::shared_ptr<OIDList> mask_of(const std::vector<int32_t>& subjects) const {
    std::shared_ptr<OIDList> mask = OIDListNew(search_.sequences.count() - 1);
    for (const int32_t subject : subjects) OIDListAdd(mask.get(), subject);
    return mask;
  }

  // Whether the queries are to be searched together: two pairs of three may be in vain, so much
  // cheaper are shared words.
  bool have_subjects_in_common() const {
    if (!limits_) return true;
    size_t pairs = 0, queries = 0, different = 0;
    std::vector<bool> is_known(search_.sequences.lengths.size());
    for (const std::vector<int32_t>& subjects : subjects_) {
      pairs += subjects.size();
      queries += !subjects.empty();
      for (const int32_t subject : subjects) {
        different += !is_known[subject];
        is_known[subject] = true;
      }
    }
    return 3 * pairs >= different * queries;
  }

  // Takes the HSPs of a subject: its best one makes a pair of neighbours.
  int PrintNeighbors(QuorlSearchBlk* search, int32_t query) {
    if (!search->hit_list || search->hit_list->hsp_array.empty()) return 0;
    const QUORL_HSP& hsp =
        **std::ranges::max_element(search->hit_list->hsp_array, {}, &QUORL_HSP::score);
    Neighbours pair = neighbours_of(*search, hsp, query);
    if (search_.neighbour_file || search_.wanted.by_identity()) {
      pair.identity = percent_identity(search, hsp);
    }
    search_.add(pair, &group_.pairs);
    return 0;
  }

  const NeighbourSearch& search_;
  const LinkLimits* limits_;
  QueryGroup& group_;
  std::vector<std::vector<int32_t>> subjects_;  // of each query, with limits
  const OwnedOptions options_;
  const bool shares_words_;
};

class ProteinSearch {
 public:
  ProteinSearch(const NeighbourSearch& search, const StoredPairs& stored)
      : search_(search), stored_(stored) {
    // An interrupted search may have left out pairs of its last query.
    done_ = std::max(stored.next_query - 1, 0);
    queries_.resize(search.sequences.count() - done_);
    std::iota(queries_.begin(), queries_.end(), done_);
    if (!search.neighbour_file) {
      limits_.emplace(search);
      sort_by_length();
    }
    make_groups();
  }

  bool run() {
    if (!can_search_all()) return false;
    const LinkLimits* limits = limits_ ? &*limits_ : nullptr;
    return search_in_order(
        search_.options.thread_count, groups_.size(),
        [&](size_t i) { GroupSearch(search_, limits, &groups_[i]).run(); },
        [this](size_t i) { return report(&groups_[i]); });
  }

 private:
  static constexpr int32_t kProgressStep = 1000;  // queries

  // Names those that can't be searched: the search itself might come to them after hours.
  bool can_search_all() const {
    QueryGroup group;
    GroupSearch search(search_, nullptr, &group);
    bool all = true;
    for (int32_t i = done_; i < search_.sequences.count(); ++i) {
      const std::optional<Failure> failure = is_odd(i) ? search.check(i) : std::nullopt;
      if (failure) post_failure(*failure);
      all &= !failure;
    }
    return all;
  }

  // Has it no room for two words, or no letter that stands for one amino acid? A filter may leave
  // none of any query.
  bool is_odd(int32_t query) const {
    const std::span<const uint8_t> letters = letters_of(search_.database, query);
    return masks_queries(search_.options) ||
           std::ssize(letters) < 2 * search_.options.word_length ||
           std::ranges::all_of(letters, [](uint8_t letter) { return kResiduePlace[letter] < 0; });
  }

  void post_failure(const Failure& failure) const {
    QuorlErrorPrint(failure.messages);
    post_error("qcluster", SEV_ERROR, 0, 0, "Failed to process query number %d: %s", failure.query,
               search_.sequences.name(failure.query).c_str());
  }

  // Sequences that can be linked are of similar length, so queries that are have most subjects in
  // common. They stay near their place: the first one of a cluster is searched against all others,
  // which then need no search among themselves.
  void sort_by_length() {
    for (size_t begin = 0; begin < queries_.size(); begin += kProgressStep) {
      const size_t count = std::min<size_t>(kProgressStep, queries_.size() - begin);
      std::ranges::stable_sort(std::span(queries_).subspan(begin, count), {},
                               [this](int32_t i) { return search_.sequences.lengths[i]; });
    }
  }

  void make_groups() {
    constexpr int32_t kLetters = 10000;  // more would crowd the cache
    for (size_t begin = 0, end = 0; begin < queries_.size(); begin = end) {
      for (int32_t letters = 0; letters < kLetters && end < queries_.size(); ++end) {
        letters += search_.sequences.lengths[queries_[end]];
      }
      groups_.emplace_back().queries = std::span(queries_).subspan(begin, end - begin);
    }
  }

  // False when a query could not be searched.
  bool report(QueryGroup* group) {
    for (const ErrorDescription& post : group->posts) post_again(post);
    std::vector<Neighbours> pairs = std::exchange(group->pairs, {});
    std::erase_if(pairs, [this](const Neighbours& pair) { return is_stored(pair); });
    if (search_.neighbour_file) write_neighbours(pairs, search_.neighbour_file);
    if (group->failure) {
      post_failure(*group->failure);
      return false;
    }
    int32_t step = done_ / kProgressStep;
    done_ += static_cast<int32_t>(group->queries.size());
    while (++step <= done_ / kProgressStep) {
      print_progress(search_.progress,
                     "Finished processing of " + std::to_string(step * kProgressStep) + " queries");
    }
    return true;
  }
  // Did an interrupted search write this pair of its last query?
  bool is_stored(const Neighbours& pair) const {
    return pair.query + 1 == stored_.next_query &&
           std::ranges::find(stored_.last_subjects, pair.subject) != stored_.last_subjects.end();
  }

  const NeighbourSearch& search_;
  const StoredPairs& stored_;
  std::optional<LinkLimits> limits_;  // when only links are wanted
  std::vector<int32_t> queries_;      // in the order of their search
  std::vector<QueryGroup> groups_;
  int32_t done_ = 0;  // queries reported, here or by the search before
};

}  // namespace

bool search_proteins(const NeighbourSearch& search, const StoredPairs& stored) {
  return ProteinSearch(search, stored).run();
}

}  // namespace quorl
