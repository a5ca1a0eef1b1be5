#include "align/index/merge_order.h"

#include <algorithm>
#include <deque>
#include <functional>
#include <map>
#include <queue>
#include <utility>

#include "align/index/id_numbers.h"
#include "align/index/index_queries.h"
#include "align/index/sub_align.h"
#include "runtime/lists/heap_sort.h"

namespace quorl {

namespace {

// What the pairs cover of one strand of a sequence.
struct Vertex {
  int32_t sequence;  // number of its identifier
  Span range;
  int32_t edges = 0;
  bool in_tree = false, visited = false;
};

struct Edge {
  int32_t vertices[2];
  int32_t weight;
  SeqAlign* pair;
  bool accepted = false, added = false;
};

struct Row {
  int32_t sequence;
  bool minus;
  Span range;
};

class MergeTree {
 public:
  explicit MergeTree(const std::vector<SeqAlign*>& pairs) {
    std::vector<std::pair<Row, Row>> rows;
    for (const SeqAlign* pair : pairs) rows.emplace_back(row_of(pair, 1), row_of(pair, 2));
    AlnMgr2MakeVerticesFromIntervals(rows);
    for (size_t i = 0; i < pairs.size(); ++i) {
      const int32_t a = AlnMgr2MatchToVertex(rows[i].first),
                    b = AlnMgr2MatchToVertex(rows[i].second);
      if (a == kNone || b == kNone) continue;
      ++vertices_[a].edges;
      ++vertices_[b].edges;
      edges_.push_back({{a, b}, score_of_child(pairs[i]), pairs[i]});
    }
    heap_sort(edges_, [](const Edge& a, const Edge& b) {
      return (a.weight < b.weight) - (a.weight > b.weight);
    });
    list_edges();
    AlnMgr2UsePrimsAlgorithm();
    AlnMgr2CleanUpLeftovers();
  }

  // Breadth first, from the sequence with the most pairs.
  std::vector<SeqAlign*> order() {
    if (edges_.empty()) return {};
    add(edges_[0]);
    walk_from(AlnMgr2GetBetterVertex(edges_[0]));
    for (const Edge& edge : edges_) {
      Vertex &a = vertices_[edge.vertices[0]], &b = vertices_[edge.vertices[1]];
      if (edge.added || (a.visited && b.visited)) continue;
      a.visited = b.visited = true;
      walk_from(AlnMgr2GetBetterVertex(edge));
    }
    return std::move(order_);
  }

 private:
  Row row_of(const SeqAlign* pair, int32_t row) {
    return {ids_.number_of(AlnMgr2GetNthSeqIdPtr(pair, row).get()),
            AlnMgr2GetNthStrand(pair, row) == STRAND_MINUS, AlnMgr2GetNthSeqRangeInSA(pair, row)};
  }

  // One for each run of ranges that overlap. The strands of sequences by first appearance.
  void AlnMgr2MakeVerticesFromIntervals(const std::vector<std::pair<Row, Row>>& pairs) {
    std::map<std::pair<int32_t, bool>, std::vector<Span>> ranges;
    std::vector<std::pair<int32_t, bool>> strands;
    for (const auto& [a, b] : pairs) {
      for (const Row& row : {a, b}) {
        if (row.range.empty()) continue;
        std::vector<Span>& known = ranges[{row.sequence, row.minus}];
        if (known.empty()) strands.emplace_back(row.sequence, row.minus);
        known.push_back(row.range);
      }
    }
    strands_of_.resize(ids_.size());
    for (const auto& strand : strands) {
      std::vector<Span>& own = ranges[strand];
      std::ranges::sort(own, {}, &Span::from);
      const size_t first = vertices_.size();
      for (const Span& range : own) {
        if (vertices_.size() == first || range.from > vertices_.back().range.to) {
          vertices_.push_back({strand.first, range});
        }
        vertices_.back().range.extend(range);
      }
      strands_of_[strand.first].push_back({int32_t(first), int32_t(vertices_.size()) - 1});
    }
  }

  // The first one that holds the range, on whichever strand: pairs of both meet in it.
  int32_t AlnMgr2MatchToVertex(const Row& row) const {
    if (row.range.empty()) return kNone;
    for (const Span& strand : strands_of_[row.sequence]) {
      const auto first = vertices_.begin() + strand.from, end = vertices_.begin() + strand.to + 1;
      const auto vertex = std::partition_point(
          first, end, [&](const Vertex& one) { return one.range.to < row.range.from; });
      const bool holds =
          vertex != end && vertex->range.holds(row.range.from) && vertex->range.holds(row.range.to);
      if (holds) return int32_t(vertex - vertices_.begin());
    }
    return kNone;
  }

  // Takes the heaviest edge that leads out of the tree, again and again.
  void AlnMgr2UsePrimsAlgorithm() {
    std::vector<std::vector<int32_t>> edges_of(vertices_.size());
    for (size_t i = 0; i < edges_.size(); ++i) {
      for (const int32_t vertex : edges_[i].vertices) edges_of[vertex].push_back(int32_t(i));
    }
    std::priority_queue<int32_t, std::vector<int32_t>, std::greater<>> leading_out;
    const auto reach = [&](int32_t vertex) {
      if (std::exchange(vertices_[vertex].in_tree, true)) return;
      for (const int32_t edge : edges_of[vertex]) leading_out.push(edge);
    };
    if (!edges_.empty()) leading_out.push(0);
    bool is_first = true;
    while (!leading_out.empty()) {
      Edge& edge = edges_[leading_out.top()];
      leading_out.pop();
      const bool known = vertices_[edge.vertices[0]].in_tree && vertices_[edge.vertices[1]].in_tree;
      if (known && !is_first) continue;
      is_first = false;
      edge.accepted = true;
      for (const int32_t vertex : edge.vertices) reach(vertex);
    }
  }

  // Edges within the tree, and those of its sequences elsewhere, with all that hang on these.
  void AlnMgr2CleanUpLeftovers() {
    std::vector<bool> has_sequence(ids_.size());
    for (const Vertex& vertex : vertices_) {
      if (vertex.in_tree) has_sequence[vertex.sequence] = true;
    }
    for (bool grows = true; grows;) {
      grows = false;
      for (Edge& edge : edges_) {
        const int32_t a = vertices_[edge.vertices[0]].sequence,
                      b = vertices_[edge.vertices[1]].sequence;
        if (edge.accepted || (!has_sequence[a] && !has_sequence[b])) continue;
        edge.accepted = has_sequence[a] = has_sequence[b] = grows = true;
      }
    }
  }

  int32_t AlnMgr2GetBetterVertex(const Edge& edge) const {
    const auto [a, b] = edge.vertices;
    return vertices_[b].edges > vertices_[a].edges ? b : a;
  }

  void add(Edge& edge) {
    edge.added = true;
    order_.push_back(edge.pair);
  }

  int32_t sequence_at(const Edge& edge, int end) const {
    return vertices_[edge.vertices[end]].sequence;
  }

  void list_edges() {
    edges_of_.resize(ids_.size());
    for (size_t i = 0; i < edges_.size(); ++i) {
      const int32_t a = sequence_at(edges_[i], 0), b = sequence_at(edges_[i], 1);
      edges_of_[a].push_back(int32_t(i));
      if (a != b) edges_of_[b].push_back(int32_t(i));
      edges_between_[std::minmax(a, b)].push_back(int32_t(i));
    }
  }

  // Neighbours are all that share a pair with the sequence, on whatever stretch. So one look at its
  // edges finds them all.
  void walk_from(int32_t start) {
    std::deque<int32_t> waiting{vertices_[start].sequence};
    vertices_[start].visited = true;
    for (; !waiting.empty(); waiting.pop_front()) {
      const int32_t sequence = waiting.front();
      for (const int32_t edge : std::exchange(edges_of_[sequence], {})) {
        for (const int end : {0, 1}) {
          Vertex& neighbour = vertices_[edges_[edge].vertices[1 - end]];
          if (sequence_at(edges_[edge], end) != sequence || neighbour.visited) continue;
          add_between(sequence, neighbour.sequence);
          neighbour.visited = true;
          waiting.push_back(neighbour.sequence);
        }
      }
    }
  }

  void add_between(int32_t a, int32_t b) {
    for (const int32_t edge : std::exchange(edges_between_[std::minmax(a, b)], {})) {
      if (edges_[edge].accepted && !edges_[edge].added) add(edges_[edge]);
    }
  }

  IdNumbers ids_;
  std::vector<Vertex> vertices_;
  std::vector<std::vector<Span>> strands_of_;  // by sequence: the vertices of each
  std::vector<Edge> edges_;                    // the heaviest first
  // By sequence, and by two of them: those that weren't looked at yet.
  std::vector<std::vector<int32_t>> edges_of_;
  std::map<std::pair<int32_t, int32_t>, std::vector<int32_t>> edges_between_;
  std::vector<SeqAlign*> order_;
};

}  // namespace

std::vector<SeqAlign*> merge_order(const std::vector<SeqAlign*>& pairs) {
  return MergeTree(pairs).order();
}

}  // namespace quorl
