/*
 * Aligns the old matches of one subject again, window by window. The constructor groups the
 * matches into windows, ordered by where they begin on the subject, and for_each_window fetches
 * the letters of each through the engine. Then either x-drop alignments start from the old
 * matches, where those that share an end compete and leave their rest for another try, or
 * Smith-Waterman searches are repeated within the window. Both collect their alignments in the
 * workspace's `realigned`. That list owns the tracebacks, so an alignment that is dropped has its
 * traceback freed, and a failure frees them all.
 */
#include "search_core/composition/realign.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <tuple>

namespace quorl {
namespace {

// Letters added on both sides of a translated match. Matches of one query and frame thus share a
// window when at most 400 letters lie between them: one that ends at 500 reaches to 700, where the
// range of one that starts at 900 begins.
constexpr int32_t kWindowBorder = 200;
// In bits, so that the margin means the same at every scale; is_contained turns it into score
// units.
constexpr double kBitsToBeContained = 2;

using Window = RealignWorkspace::Window;

// Reduces a frame to its strand: 1 and 3 give 1, -2 gives -1, and a protein's 0 stays 0.
int sign(int32_t frame) { return (frame > 0) - (frame < 0); }

// The realignment of one subject.
class Realignment {
 public:
  // Starts a new result: the old entries of `realigned` are dropped without freeing their
  // tracebacks, so the caller must have taken these over before.
  Realignment(const Quorl_RedoAlignParams& params, std::span<const QuorlCompo_QueryEntry> queries,
              std::span<const QuorlCompo_Alignment> incoming, double lambda, int32_t subject_length,
              Quorl_RedoAlignOps* engine, RealignWorkspace* workspace)
      : params_(params),
        queries_(queries),
        incoming_(incoming),
        lambda_(lambda),
        subject_length_(subject_length),
        engine_(*engine),
        work_(*workspace) {
    work_.realigned.clear();
    work_.pair = {};
    if (params_.subject_translated) {
      make_translated_windows();
    } else {
      make_protein_windows();
    }
  }

  int32_t by_xdrop() {
    return for_each_window([&](const QuorlCompo_Window& window) { return realign(window); });
  }

  int32_t by_smith_waterman(double logK) {
    return for_each_window([&](const QuorlCompo_Window& window) {
      // A pair that can't be scored is skipped with status 0, since any other value would end the
      // whole subject and discard the results of the other windows.
      if (params_.mode != kCompoNone && !adjust_matrix(window, match(0))) return 0;
      return search_again_and_again(window, logK);
    });
  }

 private:
  // Valid only while for_each_window has set window_. It returns the element of incoming_ itself,
  // not a copy, because fit_matrix tells matches apart by their addresses.
  const QuorlCompo_Alignment& match(int32_t i) const {
    return incoming_[work_.match_order[window_->first_match + i]];
  }

  // One window a query: the whole subject, with the matches in their order.
  void make_protein_windows() {
    auto& order = work_.match_order;
    order.resize(incoming_.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = static_cast<int32_t>(i);
    // The index as second key keeps the incoming order within a query, which the sort alone does
    // not promise. Matches of queries 1, 0, 1 give the order 1, 0, 2: one window with the first
    // entry, then one with the other two.
    std::ranges::sort(order, {}, [&](int32_t i) { return std::pair(incoming_[i].query_index, i); });
    work_.windows.clear();
    for (int32_t i = 0; i < std::ssize(order); ++i) {
      const int32_t query = incoming_[order[i]].query_index;
      if (i == 0 || query != work_.windows.back().query_index) {
        work_.windows.push_back({query, {0, subject_length_, 0}, i, 0});
      }
      ++work_.windows.back().match_count;
    }
    sort_windows();
  }

  // Windows around the matches. Those of one query and frame that overlap or touch become one.
  void make_translated_windows() {
    auto& order = work_.match_order;
    auto& windows = work_.windows;
    order.resize(incoming_.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = static_cast<int32_t>(i);
    // Sorted like this, matches that belong together are neighbours, so the loop below has to
    // compare each one with the last window only.
    std::ranges::sort(order, {}, [&](int32_t i) {
      const QuorlCompo_Alignment& m = incoming_[i];
      const QuorlCompo_Range range = range_around(m);
      return std::tuple(m.query_index, m.frame, range.begin, range.end, i);
    });
    windows.clear();
    for (int32_t i = 0; i < std::ssize(order); ++i) {
      const QuorlCompo_Alignment& m = incoming_[order[i]];
      const QuorlCompo_Range range = range_around(m);
      Window* last = windows.empty() ? nullptr : &windows.back();
      if (last && last->query_index == m.query_index && last->subject_range.frame == m.frame &&
          last->subject_range.end >= range.begin) {
        // A match that begins later may still end earlier, so the end must never move back.
        last->subject_range.end = std::max(last->subject_range.end, range.end);
        ++last->match_count;
      } else {
        windows.push_back({m.query_index, range, i, 1});
      }
    }
    for (const Window& window : windows) {
      const auto first = order.begin() + window.first_match;
      // Puts the best match of each window first, as match(0) stands for the window when its
      // letters are fetched and when the Smith-Waterman way fits the matrix. Among equal scores
      // the earlier start on the subject wins, then the later end, then the same on the query.
      std::sort(first, first + window.match_count, [&](int32_t i, int32_t k) {
        auto key = [&](int32_t at) {
          const QuorlCompo_Alignment& m = incoming_[at];
          return std::tuple(-m.score, m.subject_start, -m.subject_end, m.query_start, -m.query_end,
                            -at);
        };
        return key(i) < key(k);
      });
    }
    sort_windows();
  }

  // Positions count letters of the frame, not nucleotides. With 1000 nucleotides, frame 3 has
  // (1000 - 3 + 1) / 3 = 332 letters, so a match from 50 to 300 gets the range from 0 to 332.
  QuorlCompo_Range range_around(const QuorlCompo_Alignment& m) const {
    const int32_t frame_length = (subject_length_ - std::abs(m.frame) + 1) / 3;
    return {std::max(0, m.subject_start - kWindowBorder),
            std::min(m.subject_end + kWindowBorder, frame_length), m.frame};
  }

  // passed_ only moves forward, which is right only if no window begins before the one handled
  // last. The windows' first_match still holds afterwards, as match_order is not touched.
  void sort_windows() {
    std::ranges::sort(work_.windows, {}, [&](const Window& w) {
      return std::tuple(w.subject_range.begin, w.subject_range.end, w.subject_range.frame,
                        w.query_index);
    });
  }

  // Fetches each window and works on it; a failure ends the realignment without results.
  template <class Work>
  int32_t for_each_window(Work work) {
    for (const Window& w : work_.windows) {
      // Must come first: match() and may_be_near_identical() read it.
      window_ = &w;
      pass_matches_before(w.subject_range.begin);
      QuorlCompo_Window window{.query_index = w.query_index,
                               .query = &queries_[w.query_index],
                               .subject_range = w.subject_range,
                               .is_masked = params_.mode != kCompoNone,
                               .subject = {}};
      int32_t status = engine_.get_subject_range(&window, match(0), may_be_near_identical(window));
      if (status == 0) status = work(window);
      if (status != 0) {
        // The tracebacks of earlier windows go as well, so that the caller never finds half a
        // result.
        for (const auto& alignment : work_.realigned) engine_.free_traceback(alignment.context);
        work_.realigned.clear();
        return status;
      }
    }
    return 0;
  }

  // Windows come in the order of their begins: what ends before one can't touch any later match.
  void pass_matches_before(int32_t begin) {
    // Stops at the first alignment that reaches the window. Shorter ones behind it stay in
    // near_matches(), which costs comparisons but changes no outcome.
    while (passed_ < work_.realigned.size() && work_.realigned[passed_].subject_end < begin) {
      ++passed_;
    }
  }
  std::span<const QuorlCompo_Alignment> near_matches() const {
    return std::span(work_.realigned).subspan(passed_);
  }

  // Whether one long match without a net gap is all that the window has.
  bool may_be_near_identical(const QuorlCompo_Window& window) const {
    // Equal spans on both sequences mean that gaps, if any, cancel out. A query of 30 letters
    // needs a span of 29, one of 400 letters a span of 49.
    const QuorlCompo_Alignment& m = match(0);
    const int32_t span = m.query_end - m.query_start;
    return window_->match_count == 1 && span == m.subject_end - m.subject_start &&
           span + 1 >= std::min(window.query->residues.length, 50);
  }

  // False when the pair cannot be scored.
  bool adjust_matrix(const QuorlCompo_Window& window, const QuorlCompo_Alignment& m) {
    const QuorlCompo_Range& range = window.subject_range;
    int32_t left = 0;
    int32_t right = window.subject.length;
    // In a translation only a stretch chosen from the match's place counts for the composition, so
    // the match is given relative to the window. The length handed to Quorl_AdjustScores is still
    // that of the whole window.
    if (range.frame != 0) {
      Quorl_GetCompositionRange(&left, &right, window.subject.data, range.end - range.begin,
                                m.subject_start - range.begin, m.subject_end - range.begin);
    }
    const Quorl_ResidueComposition composition =
        Quorl_ReadAaComposition(window.subject.data + left, right - left);
    return Quorl_AdjustScores(work_.matrix, window.query->composition,
                              window.query->residues.length, composition, window.subject.length,
                              params_.matrix_info, params_.mode, params_.with_p_value,
                              params_.score_lambda, &work_.composition, &work_.pair) == 0;
  }

  int32_t realign(const QuorlCompo_Window& window) {
    const int32_t match_count = window_->match_count;
    const AlignedArea whole = {0, window.query->residues.length, 0, window.subject.length};
    // The parts are a queue that grows while it is worked through: align_part appends what is left
    // over. Hence the loop goes by index and asks for the size each time, as an iterator would not
    // survive the growth.
    work_.parts.clear();
    for (int32_t i = 0; i < match_count; ++i) work_.parts.push_back({i, {whole}});
    // What matches leave comes behind all of them, so that it can't take the place of any.
    for (int32_t part = 0; part < std::ssize(work_.parts); ++part) {
      const int32_t i = work_.parts[part].match;
      if (part < match_count && is_contained(match(i))) continue;
      if (fit_matrix(window, i)) align_part(window, part);
    }
    return 0;
  }

  // False when the match can't be scored. A whole protein has one composition, each part of a
  // translation its own.
  bool fit_matrix(const QuorlCompo_Window& window, int32_t i) {
    if (params_.mode == kCompoNone) return true;
    // The matrix has room for one pair only. When a rest of match 0 comes up after match 1 in a
    // translation, the scores must be fitted anew; in a protein window one adjustment serves all
    // parts. A failed one is remembered too and not tried again.
    const QuorlCompo_Alignment* const wanted = &match(params_.subject_translated ? i : 0);
    if (wanted != fitted_match_) {
      fitted_match_ = wanted;
      is_fitted_ = adjust_matrix(window, *wanted);
    }
    return is_fitted_;
  }

  // Of alignments that share an end the best remains, the old one among equals. The others, and
  // matches that have become shorter, may have more beside it.
  void align_part(const QuorlCompo_Window& window, int32_t part) {
    const std::optional<QuorlCompo_Alignment> found = best_alignment(window, part);
    if (!found) return;
    // This view and `better` point into `realigned`, so they hold only until that list changes.
    // add_rest may be called in between because it touches nothing but the parts.
    const auto near = near_matches();
    const auto better = std::ranges::find_if(near, [&](const QuorlCompo_Alignment& r) {
      return r.score >= found->score && share_an_end(r, *found);
    });
    if (better != near.end()) {
      engine_.free_traceback(found->context);
      add_rest(window, part, *better);
      return;
    }
    // Parts are numbered anew in each window, yet r.part fits here: an alignment that shares an
    // end has the same query and frame, and windows with both in common neither overlap nor touch,
    // so it was made in this window.
    const auto displace = [&](const QuorlCompo_Alignment& r) {
      if (!share_an_end(r, *found)) return false;
      engine_.free_traceback(r.context);
      add_rest(window, r.part, *found);
      return true;
    };
    auto& list = work_.realigned;
    // Begins at passed_, so that the alignments counted there keep their places. The order of the
    // others stays too, and the new one goes last.
    list.erase(std::remove_if(list.begin() + passed_, list.end(), displace), list.end());
    list.push_back(*found);
    add_rest(window, part, *found);
  }

  // Takes the part's best area, which is its only one from then on.
  std::optional<QuorlCompo_Alignment> best_alignment(const QuorlCompo_Window& window,
                                                     int32_t part) {
    auto& [i, areas] = work_.parts[part];
    std::optional<QuorlCompo_Alignment> best;
    // Walks over a copy, since `areas` is overwritten as soon as an area gives the best alignment
    // so far. With no alignment at all the part keeps its areas.
    for (const AlignedArea area : AreaChoice(areas)) {
      QuorlCompo_Alignment found;
      if (area.shorter_side() <= 0 ||
          !engine_.realign_with_xdrop(window, area, match(i), work_.pair.rule, params_.gap_costs,
                                      &found)) {
        continue;
      }
      // On equal scores the earlier area stays. Of all tracebacks made in this loop, just that of
      // the returned alignment is left.
      if (found.score < window.query->cutoff_score || (best && found.score <= best->score)) {
        engine_.free_traceback(found.context);
        continue;
      }
      if (best) engine_.free_traceback(best->context);
      found.part = part;
      best = found;
      areas = {area};
    }
    return best;
  }

  // What a part's match has before and behind an alignment.
  void add_rest(const QuorlCompo_Window& window, int32_t part, const QuorlCompo_Alignment& taken) {
    // A copy, because push_back may move the parts. areas[0] is the area that best_alignment
    // settled on, so this may be called only for a part that has had an alignment.
    const auto [i, areas] = work_.parts[part];
    const AlignedArea covered = area_of(window, match(i));
    for (const AreaChoice& choice : areas_left(covered, areas[0], area_of(window, taken))) {
      work_.parts.push_back({i, choice});
    }
  }

  // From the positions of the concatenated queries and the subject to those of the window: with
  // origin 500 and a window from 100 on, a start at 520 and 130 becomes 20 and 30.
  static AlignedArea area_of(const QuorlCompo_Window& window, const QuorlCompo_Alignment& m) {
    const int32_t query = window.query->origin, subject = window.subject_range.begin;
    return {m.query_start - query, m.query_end - query, m.subject_start - subject,
            m.subject_end - subject};
  }
  // Both sequences have to agree at the same end; a common start on the query alone is not enough.
  static bool share_an_end(const QuorlCompo_Alignment& a, const QuorlCompo_Alignment& b) {
    return a.query_index == b.query_index && a.frame == b.frame &&
           ((a.query_start == b.query_start && a.subject_start == b.subject_start) ||
            (a.query_end == b.query_end && a.subject_end == b.subject_end));
  }

  // Whether a realigned match covers the old one and is clearly better.
  bool is_contained(const QuorlCompo_Alignment& m) const {
    // One bit is ln 2 / lambda units. With a lambda of 0.01 the margin is 138.6, so an old match
    // of 1000 is given up only for an alignment of at least 1139.
    const double needed = m.score + kBitsToBeContained * std::log(2.0) / lambda_;
    return std::ranges::any_of(near_matches(), [&](const QuorlCompo_Alignment& r) {
      return r.query_index == m.query_index && sign(r.frame) == sign(m.frame) &&
             r.query_start <= m.query_start && m.query_end <= r.query_end &&
             r.subject_start <= m.subject_start && m.subject_end <= r.subject_end &&
             r.score >= needed;
    });
  }

  // Finds the best local alignment, then the best that does not use its cells, and so on.
  int32_t search_again_and_again(const QuorlCompo_Window& window, double logK) {
    const QuorlCompo_QueryEntry& query = *window.query;
    const LocalAlignmentProblem problem{
        query.residues.data,
        query.residues.length,
        window.subject.data,
        window.subject.length,
        *work_.matrix,
        params_.matrix_info.position_based,
        params_.gap_costs.gap_open,
        params_.gap_costs.gap_extend,
    };
    // Ranges of another window would block cells that mean other letters here.
    work_.forbidden.clear();
    for (;;) {
      const LocalScore end =
          Quorl_SmithWatermanScoreOnly(problem, work_.forbidden, &work_.local_score);
      if (end.score <= 0 || !is_wanted(window, end.score, logK)) return 0;
      // Needs the same forbidden ranges as the search for the end, or the start could belong to a
      // path that the score does not.
      const LocalScore start =
          Quorl_SmithWatermanFindStart(problem, end, work_.forbidden, &work_.local_score);
      QuorlCompo_Alignment alignment;
      const int32_t status = engine_.extend_sw_alignment(window, start, end, work_.pair.rule,
                                                         params_.gap_costs, &alignment);
      if (status != 0) return status;
      work_.realigned.push_back(alignment);
      // A single old match yields a single alignment; only several are a reason to look for more.
      if (window_->match_count <= 1) return 0;
      work_.forbidden.push(alignment.query_start - query.origin, alignment.query_end - query.origin,
                           alignment.subject_start - window.subject_range.begin,
                           alignment.subject_end - window.subject_range.begin);
    }
  }

  bool is_wanted(const QuorlCompo_Window& window, int32_t score, double logK) {
    if (params_.link) return score >= window.query->cutoff_score;
    // With a search space of 1e9, logK -3, lambda 0.01 and a scaled score of 2500 this is 1e9 *
    // exp(-28), about 0.0007.
    const double evalue = window.query->search_space * std::exp(logK - lambda_ * score);
    if (evalue >= params_.cutoff_evalue) return false;
    // The hit list is asked about the query's first alignment only. Once that is in, further ones
    // of the subject need nothing but a low enough e-value.
    const bool is_first = std::ranges::none_of(
        work_.realigned, [&](const auto& r) { return r.query_index == window.query_index; });
    return !is_first || engine_.would_keep_subject(window.query_index, evalue, score);
  }

  const Quorl_RedoAlignParams& params_;
  std::span<const QuorlCompo_QueryEntry> queries_;
  std::span<const QuorlCompo_Alignment> incoming_;
  double lambda_;
  int32_t subject_length_;
  Quorl_RedoAlignOps& engine_;
  RealignWorkspace& work_;
  // Points into work_.windows, which must not change while the windows are worked on.
  const Window* window_ = nullptr;
  size_t passed_ = 0;  // realigned matches that lie before the window
  const QuorlCompo_Alignment* fitted_match_ = nullptr;  // that the matrix was adjusted for
  bool is_fitted_ = false;
};

}  // namespace

int32_t Quorl_RedoOneMatch(const Quorl_RedoAlignParams& params,
                           std::span<const QuorlCompo_QueryEntry> queries,
                           std::span<const QuorlCompo_Alignment> incoming, double lambda,
                           int32_t subject_length, Quorl_RedoAlignOps* engine,
                           RealignWorkspace* workspace) {
  // The object ends with this statement, but the alignments stay in the workspace, and their
  // tracebacks are then the caller's to take over or free.
  return Realignment(params, queries, incoming, lambda, subject_length, engine, workspace)
      .by_xdrop();
}

int32_t Quorl_RedoOneMatchSmithWaterman(const Quorl_RedoAlignParams& params,
                                        std::span<const QuorlCompo_QueryEntry> queries,
                                        std::span<const QuorlCompo_Alignment> incoming,
                                        double lambda, double logK, int32_t subject_length,
                                        Quorl_RedoAlignOps* engine, RealignWorkspace* workspace) {
  return Realignment(params, queries, incoming, lambda, subject_length, engine, workspace)
      .by_smith_waterman(logK);
}

}  // namespace quorl
