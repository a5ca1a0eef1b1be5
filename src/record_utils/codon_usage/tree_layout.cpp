/*
 * Computes coordinates for the nodes of a rooted tree, and finds rows, neighbours and pivots in
 * it. Most row queries build a fresh list of rows with tree_rows, which also sets the levels, so
 * none has to be called first. There are two ways to a layout: SetAllCoordinates does it in one
 * call, while SetAllTheoreticalCoordinates only places the nodes and
 * AdjustAllTheoreticalCoordinates then spreads crowded ones and moves the tree into view.
 */
#include "record_utils/codon_usage/tree_layout.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <iterator>
#include <limits>
#include <utility>
#include <vector>

namespace quorl {
namespace {

constexpr int32_t kLeftMargin = 25;

int32_t scaled(int32_t position, int32_t fixed, double factor) {
  // The fixed point stays where it is. With it at 4 and a factor of 1.5, position 7 becomes 4 +
  // 4.5, rounded to 9.
  return fixed + static_cast<int32_t>(std::lround(factor * (position - fixed)));
}

// The least and the greatest coordinate.
std::pair<int32_t, int32_t> extremes(TreeNode* node, int32_t TreeNode::*coordinate) {
  TreeNode* head = HeadNode(node);
  if (!head) return {0, 0};
  std::pair<int32_t, int32_t> range(head->*coordinate, head->*coordinate);
  each_node(head, [&](const TreeNode& one) {
    range.first = std::min(range.first, one.*coordinate);
    range.second = std::max(range.second, one.*coordinate);
  });
  return range;
}

int32_t move_into_view(TreeNode* node) {
  const int32_t least = GetMinimumTreeXcoord(node);
  // Only a negative least x causes a move: -10 shifts the tree by 35 and so ends at 25, while 0 to
  // 24 stay as they are.
  if (least >= 0) return least;
  ShiftTree(node, kLeftMargin - least, 0);
  return kLeftMargin;
}

// Puts leaves side by side from `next_x` on, and parents above the middle of their children.
void place_subtree(TreeNode* node, int32_t y, int32_t dx, int32_t dy, int32_t* next_x) {
  node->y = y;
  if (!node->left && !node->right) {
    // All leaves draw on the same counter, so they never share a place when `dx` is positive. With
    // `dx` 10, leaves at 0, 10 and 20 put the parent of the first two at 5, and a head above that
    // and the third at 5 + 15 / 2 = 12.
    node->x = *next_x;
    *next_x += dx;
    return;
  }
  for (TreeNode* child : {node->left, node->right}) {
    if (child) place_subtree(child, y + dy, dx, dy, next_x);
  }
  const TreeNode* first = node->left ? node->left : node->right;
  const TreeNode* last = node->right ? node->right : node->left;
  node->x = first->x + (last->x - first->x) / 2;
}

// Places double with every level. This cap keeps the 64-bit products small and leaves room in the
// 32-bit coordinates for later shifts; very deep nodes may end at the same x.
constexpr int64_t kFarthest = std::numeric_limits<int32_t>::max() / 16;

// The x of a chain of right children and of what hangs to their left. Nodes left of the centre grow
// away from it to the left, the others to the right; `place` counts the places of a complete tree.
void place_theoretically(TreeNode* node, int64_t x, int32_t y, int64_t centre, int64_t outer,
                         int64_t place) {
  // Places count outward from the centre, beginning with 0. For a head at 100 the left child is at
  // 99 with place 0; its children stand at 98 and 99, and theirs at 95, 97, 98 and 99. The minimum
  // and maximum keep the inner child from lying nearer to the centre than its parent.
  for (; node; node = node->right) {
    node->x = static_cast<int32_t>(std::clamp(x, -kFarthest, kFarthest));
    node->y = y++;
    place = std::min(place, kFarthest);
    int64_t left_x, left_place;
    if (x < centre) {
      const int64_t middle = outer - 3 * place;
      left_x = middle - 1;
      left_place = 2 * place + 1;
      x = std::min(x, middle + 1);
      place = 2 * place;
    } else {
      const int64_t middle = outer + 3 * place;
      left_x = std::max(middle - 1, x);
      left_place = 2 * place;
      x = middle + 1;
      place = 2 * place + 1;
    }
    place_theoretically(node->left, left_x, y, centre, outer, left_place);
  }
}

// The nodes of each level from left to right.
std::vector<std::vector<TreeNode*>> tree_rows(TreeNode* node) {
  std::vector<std::vector<TreeNode*>> rows;
  each_node(SetAllLevelNodes(node), [&](TreeNode& one) {
    // Preorder meets a level only after the one above it, so one new row is always enough. It also
    // puts each row in order from left to right.
    if (rows.size() <= static_cast<size_t>(one.level)) rows.emplace_back();
    rows[one.level].push_back(&one);
  });
  return rows;
}

}  // namespace

bool SetAllLeftRightRootedTreeNeighbors(TreeNode* node) {
  if (TestTree(node) != TreeKind::kRooted) return false;
  for (const std::vector<TreeNode*>& row : tree_rows(node)) {
    TreeNode* last = nullptr;
    for (TreeNode* one : row) {
      one->left_neighbour = last;
      one->right_neighbour = nullptr;
      if (last) last->right_neighbour = one;
      last = one;
    }
  }
  return true;
}

int32_t CountNodesOnLevel(TreeNode* node, int32_t level) {
  const auto rows = tree_rows(node);
  return level >= 0 && level < std::ssize(rows) ? int32_t(rows[level].size()) : 0;
}

TreeNode* GetLevelLeftNode(TreeNode* node, int32_t level) {
  const auto rows = tree_rows(node);
  return level >= 0 && level < std::ssize(rows) ? rows[level].front() : nullptr;
}

TreeNode* GetWidestLevelLeftNode(TreeNode* node, int32_t level) {
  const auto rows = tree_rows(node);
  // A negative level takes in all rows, the head's too. From the last level on the range is empty,
  // and the result null. Among equally wide rows the uppermost wins.
  const size_t below = std::min(size_t(std::max(level, -1) + 1), rows.size());
  const auto widest = std::ranges::max_element(rows.begin() + ptrdiff_t(below), rows.end(), {},
                                               [](const auto& row) { return row.size(); });
  return widest == rows.end() ? nullptr : widest->front();
}

TreeNode* SetAllPivotNodes(TreeNode* node) {
  const auto rows = tree_rows(node);
  // Written as a sum because the unsigned size minus 2 would wrap in a small tree. Old marks are
  // not cleared here; UnSetPivotNodes does that.
  for (size_t level = 0; level + 2 < rows.size(); ++level) {
    if (rows[level].size() == 1) rows[level].front()->pivot = true;
  }
  return HeadNode(node);
}

void UnSetPivotNodes(TreeNode* node) {
  each_node(HeadNode(node), [](TreeNode& one) { one.pivot = false; });
}

TreeNode* FindPivotNode(TreeNode* node, const TreeNode* skipped) {
  TreeNode* found = nullptr;
  each_node(HeadNode(node), [&](TreeNode& one) {
    // With null for `skipped` no pivot is passed over.
    if (!found && one.pivot && &one != skipped) found = &one;
  });
  return found;
}

int32_t GetMinimumTreeXcoord(TreeNode* node) { return extremes(node, &TreeNode::x).first; }
int32_t GetMaximumTreeXcoord(TreeNode* node) { return extremes(node, &TreeNode::x).second; }
int32_t GetMinimumTreeYcoord(TreeNode* node) { return extremes(node, &TreeNode::y).first; }
int32_t GetMaximumTreeYcoord(TreeNode* node) { return extremes(node, &TreeNode::y).second; }

void ShiftTree(TreeNode* node, int32_t dx, int32_t dy) {
  each_node(HeadNode(node), [&](TreeNode& one) {
    one.x += dx;
    one.y += dy;
  });
}

void ChangeTreeScale(TreeNode* node, int32_t x, int32_t y, double x_factor, double y_factor) {
  each_node(HeadNode(node), [&](TreeNode& one) {
    one.x = scaled(one.x, x, x_factor);
    one.y = scaled(one.y, y, y_factor);
  });
}

int32_t SetAllCoordinates(TreeNode* node, int32_t x, int32_t y, int32_t dx, int32_t dy) {
  TreeNode* head = SetAllLevelNodes(node);
  if (!head) return 0;
  int32_t next_x = 0;
  place_subtree(head, y, dx, dy, &next_x);
  // The head's x is known only once its leaves are placed, so the whole tree is shifted
  // afterwards. Moving it into view may then take the head away from `x` again.
  ShiftTree(head, x - head->x, 0);
  return move_into_view(head);
}

void SetAllTheoreticalCoordinates(TreeNode* node, int32_t x, int32_t y) {
  TreeNode* head = SetAllLevelNodes(node);
  if (!head) return;
  head->x = x;
  head->y = y;
  // Each half starts one step from the head, with its own outer edge and place 0.
  place_theoretically(head->left, x - 1, y + 1, x, x - 1, 0);
  place_theoretically(head->right, x + 1, y + 1, x, x + 1, 0);
}

int32_t AdjustAllTheoreticalCoordinates(TreeNode* node) {
  constexpr int32_t kLeastDistance = 2;
  for (const std::vector<TreeNode*>& row : tree_rows(node)) {
    // Rows run from the top down, so the parent already has its adjusted x.
    if (row.size() == 1 && row[0]->parent) row[0]->x = row[0]->parent->x;
    for (size_t i = 1; i < row.size(); ++i) {
      // Goes from left to right, so a push carries on along the row: 95, 97, 98, 99 become 95, 97,
      // 99, 101.
      row[i]->x = std::max(row[i]->x, row[i - 1]->x + kLeastDistance);
    }
  }
  return move_into_view(node);
}

}  // namespace quorl
