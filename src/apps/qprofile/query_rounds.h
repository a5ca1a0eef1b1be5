// What an iterated search finds for its queries. Several go through each round together, ahead of
// their reports, so that the database is read once for all.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "apps/qprofile/pattern_round.h"
#include "apps/qprofile/query.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/iterate/iteration.h"
#include "objects/alignment.h"
#include "runtime/record.h"

namespace quorl {

struct QUORL_OptionsBlk;
class SharedRestriction;  // legacy_engine/scan/id_restriction.h

// What the searches of all queries share.
struct ProfileSettings {
  QUORL_OptionsBlk* options;
  const ReadDBFILE* database;
  SharedRestriction* restriction;
  const PatternRequest* pattern;  // null for an ordinary search
};

struct ProfileRound {
  int32_t number = 0;  // from 1
  // Whether there is a profile, or need be none. Else the round can't be searched.
  bool is_prepared = false;
  std::vector<ErrorDescription> preparation_posts;

  bool is_searched = false;
  bool failed = false;
  bool converged = false;
  bool is_last = false;
  std::vector<ErrorDescription> posts;
  Owned<SeqAlign, SeqAlignSetFree> alignments;
  // With those that only the next profile needs, as their e-values are above the reported ones;
  // null when there are none.
  Owned<SeqAlign, SeqAlignSetFree> for_profile;
  const SeqAlign* profile_alignments() const {
    return (for_profile ? for_profile : alignments).get();
  }
  std::vector<int16_t> marks;          // of alignments with subjects in the model, from round 2 on
  std::optional<PatternHits> pattern;  // of a round that searched for a pattern
  std::unique_ptr<QuorlOtherReturns> returns;  // without masks, which stay with the query
};

// One query and its rounds so far.
class QueryRounds {
 public:
  // The search is set up, to go on with others or alone.
  QueryRounds(std::unique_ptr<ProfileQuery> query, const ProfileSettings& settings);

  ProfileQuery& query() const { return *query_; }
  const ValNode* masks() const { return search_->residue_masks; }
  // Posts what was held back in the set-up. False when there is no search.
  bool begin() const;
  // Whether the query could not be searched, as one without a usable letter.
  bool is_refused() const { return is_refused_; }
  ProfileRound& round(size_t i) { return rounds_[i]; }
  const ProfileRound& round(size_t i) const { return rounds_[i]; }
  size_t count() const { return rounds_.size(); }
  // Whether there may be further rounds.
  bool can_go_on() const;
  // Calls the callback as often as the search of a round did or would have done.
  void show_progress(const QuorlTickCallback& tick) const;

 private:
  friend class ProfileGroup;

  bool searches_pattern() const;
  void prepare_round();
  bool restore();
  bool make_profile(const ProfileRound& last);
  bool print_matrix() const;
  void begin_round();
  void search_pattern(const QuorlTickCallback& tick);
  void end_round(SeqAlign* alignments);
  void keep_reported(ProfileRound* round) const;
  void count_reported(const SeqAlign* alignments) const;

  const ProfileSettings& settings_;
  const std::unique_ptr<ProfileQuery> query_;
  const CheckpointTarget checkpoint_;
  std::unique_ptr<QuorlSearchBlk> search_;
  posSearchItems pos_;
  std::vector<ProfileRound> rounds_;
  bool is_refused_ = false;
};

// Queries that are searched together. They are reported one after another, and a round is searched
// when the first of them needs it: for this query and all behind it that go on so far.
class ProfileGroup {
 public:
  // Takes the query and as many of the next ones as go with it.
  ProfileGroup(std::unique_ptr<ProfileQuery> first, QueryReader* reader,
               const ProfileSettings& settings);

  bool is_together() const { return is_together_; }
  size_t size() const { return queries_.size(); }
  QueryRounds& operator[](size_t i) { return *queries_[i]; }
  // After its report. Only free_alignments() frees what it has found, with several threads.
  void release(size_t i);
  void free_alignments();

  // Both for the next round of that query. The callback shows the progress.
  void prepare_round(size_t query);
  void search_round(size_t query, const QuorlTickCallback& tick);
  // All rounds of all queries, before any is reported.
  void search_ahead();

 private:
  std::vector<QueryRounds*> going(size_t first) const;

  const ProfileSettings& settings_;
  const bool is_together_;
  std::vector<std::unique_ptr<QueryRounds>> queries_;
  std::vector<Owned<SeqAlign, SeqAlignSetFree>> reported_;
};

}  // namespace quorl
