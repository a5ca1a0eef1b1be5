/*
 * Keeps HSPs so that it can be told quickly whether a new one lies within a better one. They are
 * grouped by query strand; for up to eight additions a strand is a plain list, then it becomes a
 * binary tree over query positions. An HSP that spans a node's midpoint is held in its middle,
 * either in a list or in a second tree over subject positions. Adding and asking must agree on
 * this: QuorlIntervalTreeContainsHSP expects subject trees, QuorlIntervalTreeNumRedundant plain
 * lists. Nodes are linked by index.
 */
#include "search_core/hsp/interval_tree.h"

#include <cstdlib>
#include <utility>

#include "search_core/engine/sequence_block.h"
#include "search_core/hsp/hsp.h"

namespace quorl {

namespace {

// Positions are comparable within a strand.
int32_t first_of_strand(int32_t context, const QuorlQueryInfo& query_info) {
  // With frames 1, 2, 3, -1, -2, -3 in contexts 0 to 5, context 2 gives 0 and context 5 gives 3.
  // Without a strand a context stands for itself.
  const int strand = frame_sign(query_info.contexts[context].frame);
  if (strand != 0) {
    while (context > 0 && frame_sign(query_info.contexts[context - 1].frame) == strand) --context;
  }
  return context;
}

struct Range {
  int32_t start;
  int32_t end;
};
// Spans the contexts of the strand: offsets 0, 101 and 202 with lengths of 100 give 0 to 302.
// These are the bounds of the strand's query tree.
Range range_of_strand(int32_t first, const QuorlQueryInfo& query_info) {
  int32_t last = first;
  while (last < query_info.last_context && first_of_strand(last + 1, query_info) == first) ++last;
  const QuorlContextInfo& end = query_info.contexts[last];
  return {query_info.contexts[first].query_offset, end.query_offset + end.query_length};
}

using Item = QuorlIntervalItem;

// The offset of the strand's first context is kept, not that of the HSP's own, so that HSPs in
// different frames of a strand share one scale.
Item make_item(const Quorl_HSP& hsp, const QuorlQueryInfo& query_info) {
  const int32_t context = first_of_strand(hsp.context, query_info);
  return {context,
          query_info.contexts[context].query_offset,
          hsp.query.offset,
          hsp.query.end,
          hsp.subject.offset,
          hsp.subject.end,
          frame_sign(hsp.subject.frame),
          hsp.score};
}

Range query_range(const Item& item) {
  return {item.strand + item.query_start, item.strand + item.query_end};
}
Range subject_range(const Item& item) { return {item.subject_start, item.subject_end}; }

bool same_strands(const Item& a, const Item& b) {
  return a.strand == b.strand && a.subject_sign == b.subject_sign;
}

bool is_contained(const Item& a, const Item& in, int32_t min_diag_separation) {
  // An equal score still counts as contained, but a better HSP isn't hidden by a worse one.
  if (!same_strands(a, in) || a.score > in.score) return false;
  const auto covers = [&in](int32_t query, int32_t subject) {
    return in.query_start <= query && query <= in.query_end && in.subject_start <= subject &&
           subject <= in.subject_end;
  };
  if (!covers(a.query_start, a.subject_start) || !covers(a.query_end, a.subject_end)) return false;
  if (min_diag_separation == 0) return true;
  // A diagonal is query minus subject. A held HSP at query 100 to 200, subject 300 to 400 is on
  // -200. One at 120 to 150 and 330 to 360 lies inside it but on -210, so it is contained with a
  // separation of 20 and not with 6. It is enough for one end to be near.
  const int32_t start_distance =
      (a.query_start - a.subject_start) - (in.query_start - in.subject_start);
  const int32_t end_distance = (a.query_end - a.subject_end) - (in.query_end - in.subject_end);
  return std::abs(start_distance) < min_diag_separation ||
         std::abs(end_distance) < min_diag_separation;
}

// Looks at the query alone and, unlike is_contained, asks for a strictly higher score.
bool is_redundant(const Item& a, const Item& in) {
  return a.strand == in.strand && in.score > a.score && in.query_start <= a.query_start &&
         a.query_end <= in.query_end;
}

enum class Endpoint { kStart, kEnd };
enum class Winner { kNone, kTree, kNew };

// Of two HSPs that share an endpoint the better one wins, then the shorter one.
Winner compare_endpoint(const Item& added, const Item& held, Endpoint which) {
  if (!same_strands(added, held)) return Winner::kNone;
  const bool common =
      which == Endpoint::kStart
          ? added.query_start == held.query_start && added.subject_start == held.subject_start
          : added.query_end == held.query_end && added.subject_end == held.subject_end;
  if (!common) return Winner::kNone;
  if (added.score != held.score) return added.score > held.score ? Winner::kNew : Winner::kTree;
  const int32_t query_excess =
      (added.query_end - added.query_start) - (held.query_end - held.query_start);
  if (query_excess != 0) return query_excess < 0 ? Winner::kNew : Winner::kTree;
  // When score and both lengths are equal the held HSP stays, so a duplicate isn't added.
  const int32_t subject_excess =
      (added.subject_end - added.subject_start) - (held.subject_end - held.subject_start);
  return subject_excess < 0 ? Winner::kNew : Winner::kTree;
}

constexpr int32_t kFewItems = 8;  // that are looked through faster than a tree is made
bool are_few(const QuorlStrandItems& strand) { return strand.count <= kFewItems; }

// Walks and changes the nodes of one strand. As a link, 0 means none.
class Nodes {
 public:
  Nodes(Quorl_IntervalTree* tree, const QuorlQueryInfo& query_info, int32_t strand)
      : tree_(*tree), nodes_(tree->nodes), query_info_(query_info), first_context_(strand) {
    const auto i = static_cast<size_t>(strand);
    // The vector must reach the strand before its address is taken. `strand_` holds until the next
    // resize, so a new Nodes object is made for each HSP added.
    if (tree->strands.size() <= i) tree->strands.resize(i + 1);
    strand_ = &tree->strands[i];
  }

  void add(const Item& item, QuorlIndexMethod method) {
    const int32_t leaf = new_leaf(item);
    // Counts additions; HSPs unlinked later aren't taken off. So 9 is reached once between
    // restarts, and the tree is made once, from what the list still holds.
    ++strand_->count;
    if (are_few(*strand_)) {
      nodes_[leaf].middle = std::exchange(strand_->root, leaf);
      return;
    }
    if (strand_->count == kFewItems + 1) make_tree(method);
    place(leaf, method);
  }

  // Whether a held HSP that shares the endpoint beats the new one. Held HSPs that lose are
  // unlinked.
  bool loses_endpoint(const Item& item, Endpoint which) {
    if (are_few(*strand_)) return loses_in_list(&strand_->root, item, which);
    const Range range = query_range(item);
    const int32_t point = which == Endpoint::kStart ? range.start : range.end;
    for (int32_t at = strand_->root;;) {
      // Reads the middle as a subject tree, so this search is for kQueryAndSubject.
      if (nodes_[at].middle != 0 && loses_in_subject_tree(nodes_[at].middle, item, which)) {
        return true;
      }
      // An HSP that starts or ends on the midpoint spans it, so it would be in the middle just
      // searched and not further down.
      if (point == midpoint(at)) return false;
      int32_t& child = link(at, point < midpoint(at));
      if (child == 0) return false;
      if (nodes_[child].item >= 0) return loses_to_leaf(child, item, which);
      at = child;
    }
  }

 private:
  void make_tree(QuorlIndexMethod method) {
    const auto [start, end] = range_of_strand(first_context_, query_info_);
    int32_t leaf = std::exchange(strand_->root, new_node({start, end, 0, 0, 0, -1}));
    while (leaf != 0) {
      // The list is linked through `middle`, which `place` uses anew, so the next leaf is read and
      // the link cleared first.
      const int32_t next = std::exchange(nodes_[leaf].middle, 0);
      place(std::exchange(leaf, next), method);
    }
  }

  // Goes down until the leaf finds a free link or a middle. In a node for 0 to 100 the midpoint is
  // 50: the range 40 to 60 goes to the middle, 10 to 20 left, 70 to 80 right. With
  // kQueryAndSubject the first middle met leads into the subject tree, where the descent starts
  // over with the subject range.
  void place(int32_t leaf, QuorlIndexMethod method) {
    bool in_subject_tree = false;
    int32_t at = strand_->root;
    const Item item = item_of(leaf);
    Range range = query_range(item);
    for (;;) {
      const int32_t middle = midpoint(at);
      // A node of a single position can't be halved, so the HSP goes to its middle whatever its
      // range.
      const bool cannot_split = nodes_[at].low >= nodes_[at].high;
      if (cannot_split || (range.start <= middle && middle <= range.end)) {
        if (in_subject_tree || method == QuorlIndexMethod::kQueryOnly) {
          push_middle(at, leaf);
          return;
        }
        at = subject_tree(at);
        in_subject_tree = true;
        range = subject_range(item);
        continue;
      }
      const bool left = range.end < middle;
      const int32_t child = left ? nodes_[at].left : nodes_[at].right;
      if (child == 0) {
        link(at, left) = leaf;
        return;
      }
      if (nodes_[child].item >= 0) {
        // Two HSPs want one link, so an inner node takes it and the descent goes on from there; it
        // may split again if both fall to the same side.
        at = split(at, left, child, in_subject_tree, method);
      } else {
        at = child;
      }
    }
  }

  int32_t midpoint(int32_t at) const {
    // Summed in 64 bits, as two positions together can exceed 32. walk_down repeats the formula
    // and must agree with it, or it would turn off elsewhere than `place` did.
    return static_cast<int32_t>((int64_t{nodes_[at].low} + nodes_[at].high) / 2);
  }
  // The reference doesn't outlive a call of new_node, which may move the vector.
  int32_t& link(int32_t at, bool left) { return left ? nodes_[at].left : nodes_[at].right; }
  const Item& item_of(int32_t leaf) const { return tree_.items[nodes_[leaf].item]; }

  // An `item` of -1 marks an inner node, 0 or more a leaf.
  int32_t new_node(const QuorlIntervalNode& node) {
    nodes_.push_back(node);
    return static_cast<int32_t>(nodes_.size()) - 1;
  }
  int32_t new_leaf(const Item& item) {
    tree_.items.push_back(item);
    return new_node({0, 0, 0, 0, 0, static_cast<int32_t>(tree_.items.size()) - 1});
  }

  void push_middle(int32_t at, int32_t leaf) {
    nodes_[leaf].middle = nodes_[at].middle;
    nodes_[at].middle = leaf;
  }

  int32_t subject_tree(int32_t at) {
    if (nodes_[at].middle == 0) {
      // Made before `nodes_[at]` is written to, since new_node may move the vector.
      const int32_t root = new_node({tree_.subject_min, tree_.subject_max, 0, 0, 0, -1});
      nodes_[at].middle = root;
    }
    return nodes_[at].middle;
  }

  // Puts an inner node in the place of a leaf, which moves below it.
  int32_t split(int32_t at, bool left, int32_t leaf, bool in_subject_tree,
                QuorlIndexMethod method) {
    const int32_t middle = midpoint(at);
    // The midpoint goes with the left half: 0 to 100 is split into 0 to 50 and 51 to 100.
    const int32_t low = left ? nodes_[at].low : middle + 1;
    const int32_t high = left ? middle : nodes_[at].high;
    const int32_t inner = new_node({low, high, 0, 0, 0, -1});
    link(at, left) = inner;

    const Item& old = item_of(leaf);
    const Range range = in_subject_tree ? subject_range(old) : query_range(old);
    const int32_t inner_middle = midpoint(inner);
    if (range.end < inner_middle) {
      nodes_[inner].left = leaf;
    } else if (range.start > inner_middle) {
      nodes_[inner].right = leaf;
    } else if (in_subject_tree || method == QuorlIndexMethod::kQueryOnly) {
      push_middle(inner, leaf);
    } else {
      place_in_new_subject_tree(subject_tree(inner), leaf);
    }
    return inner;
  }

  // The tree has just been made and is empty, so one step from its root settles the leaf.
  void place_in_new_subject_tree(int32_t root, int32_t leaf) {
    const Range range = subject_range(item_of(leaf));
    const int32_t middle = midpoint(root);
    if (range.end < middle) {
      nodes_[root].left = leaf;
    } else if (range.start > middle) {
      nodes_[root].right = leaf;
    } else {
      push_middle(root, leaf);
    }
  }

  bool loses_to_leaf(int32_t& place, const Item& item, Endpoint which) {
    const Winner winner = compare_endpoint(item, item_of(place), which);
    // Clearing the link takes the held HSP out of the tree; its node and item stay in the vectors
    // until the next restart.
    if (winner == Winner::kNew) place = 0;
    return winner == Winner::kTree;
  }

  // `place` is the link that leads to the current leaf, so a losing leaf is cut out the same way
  // at the head of the list as further on.
  bool loses_in_list(int32_t* place, const Item& item, Endpoint which) {
    while (*place != 0) {
      const Winner winner = compare_endpoint(item, item_of(*place), which);
      if (winner == Winner::kTree) return true;
      if (winner == Winner::kNew) {
        *place = nodes_[*place].middle;
      } else {
        place = &nodes_[*place].middle;
      }
    }
    return false;
  }

  bool loses_in_subject_tree(int32_t root, const Item& item, Endpoint which) {
    const Range range = subject_range(item);
    const int32_t point = which == Endpoint::kStart ? range.start : range.end;
    for (int32_t at = root;;) {
      if (loses_in_list(&nodes_[at].middle, item, which)) return true;
      if (point == midpoint(at)) return false;
      int32_t& child = link(at, point < midpoint(at));
      if (child == 0) return false;
      if (nodes_[child].item >= 0) return loses_to_leaf(child, item, which);
      at = child;
    }
  }

  Quorl_IntervalTree& tree_;
  std::vector<QuorlIntervalNode>& nodes_;
  const QuorlQueryInfo& query_info_;
  int32_t first_context_;
  QuorlStrandItems* strand_;
};

QuorlStrandItems items_of_strand(const Quorl_IntervalTree& tree, const Item& item) {
  // A strand beyond the vector has had no additions; its empty record is handled like a short
  // list.
  const auto i = static_cast<size_t>(item.context);
  return i < tree.strands.size() ? tree.strands[i] : QuorlStrandItems{};
}

// Visits what can cover the range below one root: the middle of every node on the way, then the
// leaf where the way ends. Stops, and gives true, when a visit does.
template <class VisitMiddle, class VisitLeaf>
bool walk_down(const std::vector<QuorlIntervalNode>& nodes, int32_t root, Range range,
               VisitMiddle visit_middle, VisitLeaf visit_leaf) {
  for (int32_t at = root;;) {
    const QuorlIntervalNode& node = nodes[at];
    if (node.middle != 0 && visit_middle(node.middle)) return true;
    const int32_t middle = static_cast<int32_t>((int64_t{node.low} + node.high) / 2);
    // If the range spans the midpoint, so does whatever covers it, and that is in the middle just
    // visited. Otherwise it is there or on the range's side, so one path is enough.
    const int32_t child = range.end < middle ? node.left : range.start > middle ? node.right : 0;
    if (child == 0) return false;
    if (nodes[child].item >= 0) return visit_leaf(nodes[child]);
    at = child;
  }
}

}  // namespace

Quorl_IntervalTree* Quorl_IntervalTreeInit(int32_t q_start, int32_t q_end, int32_t s_start,
                                           int32_t s_end) {
  auto* tree = new Quorl_IntervalTree;
  tree->nodes.reserve(100);
  Quorl_IntervalTreeRestart(tree, q_start, q_end, s_start, s_end);
  return tree;
}

Quorl_IntervalTree* Quorl_IntervalTreeFree(Quorl_IntervalTree* tree) {
  delete tree;
  return nullptr;
}

void Quorl_IntervalTreeRestart(Quorl_IntervalTree* tree, int32_t q_start, int32_t q_end,
                               int32_t s_start, int32_t s_end) {
  // Clears just the strands in use, which it learns from `items`, so it has to come before these
  // are emptied.
  for (const Item& item : tree->items) tree->strands[item.context] = {};
  // Takes up index 0, so that a link of 0 can mean none, and keeps the query bounds for
  // Quorl_IntervalTreeReset.
  tree->nodes.assign(1, {q_start, q_end, 0, 0, 0, -1});
  tree->items.clear();
  tree->subject_min = s_start;
  tree->subject_max = s_end;
}

void Quorl_IntervalTreeReset(Quorl_IntervalTree* tree) {
  Quorl_IntervalTreeRestart(tree, tree->nodes[0].low, tree->nodes[0].high, tree->subject_min,
                            tree->subject_max);
}

void QuorlIntervalTreeAddHSP(const Quorl_HSP* hsp, Quorl_IntervalTree* tree,
                             const QuorlQueryInfo* query_info, QuorlIndexMethod method) {
  const Item item = make_item(*hsp, *query_info);
  Nodes nodes(tree, *query_info, item.context);
  // An HSP that loses at either endpoint isn't added; the end is looked at only if the start
  // didn't lose.
  if (method == QuorlIndexMethod::kQueryAndSubject &&
      (nodes.loses_endpoint(item, Endpoint::kStart) || nodes.loses_endpoint(item, Endpoint::kEnd)))
    return;
  nodes.add(item, method);
}

bool QuorlIntervalTreeContainsHSP(const Quorl_IntervalTree* tree, const Quorl_HSP* hsp,
                                  const QuorlQueryInfo* query_info, int32_t min_diag_separation) {
  const std::vector<QuorlIntervalNode>& nodes = tree->nodes;
  const Item item = make_item(*hsp, *query_info);
  const QuorlStrandItems strand = items_of_strand(*tree, item);
  const auto contained_in_leaf = [&](const QuorlIntervalNode& leaf) {
    return is_contained(item, tree->items[leaf.item], min_diag_separation);
  };
  const auto contained_in_list = [&](int32_t leaf) {
    for (; leaf != 0; leaf = nodes[leaf].middle) {
      if (contained_in_leaf(nodes[leaf])) return true;
    }
    return false;
  };
  if (are_few(strand)) return contained_in_list(strand.root);
  // Runs one walk inside another: the outer one follows the query range, and at the middles on its
  // way the inner one follows the subject range.
  const auto contained_in_subject_tree = [&](int32_t subjects) {
    return walk_down(nodes, subjects, subject_range(item), contained_in_list, contained_in_leaf);
  };
  return walk_down(nodes, strand.root, query_range(item), contained_in_subject_tree,
                   contained_in_leaf);
}

int32_t QuorlIntervalTreeNumRedundant(const Quorl_IntervalTree* tree, const Quorl_HSP* hsp,
                                      const QuorlQueryInfo* query_info) {
  const std::vector<QuorlIntervalNode>& nodes = tree->nodes;
  const Item item = make_item(*hsp, *query_info);
  const QuorlStrandItems strand = items_of_strand(*tree, item);
  int32_t count = 0;
  const auto count_leaf = [&](const QuorlIntervalNode& leaf) {
    count += is_redundant(item, tree->items[leaf.item]);
    // False keeps the walk going, so that the whole path is counted.
    return false;
  };
  const auto count_list = [&](int32_t leaf) {
    for (; leaf != 0; leaf = nodes[leaf].middle) count_leaf(nodes[leaf]);
    return false;
  };
  if (are_few(strand)) {
    count_list(strand.root);
  } else {
    walk_down(nodes, strand.root, query_range(item), count_list, count_leaf);
  }
  return count;
}

}  // namespace quorl
