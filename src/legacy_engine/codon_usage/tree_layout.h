// Where the nodes of a rooted tree are drawn. All functions but the first take any of its nodes.
#pragma once

#include <cstdint>
#include <vector>

#include "legacy_engine/codon_usage/tree.h"

namespace quorl {

// The nodes of each level from left to right.
std::vector<std::vector<TreeNode*>> tree_rows(TreeNode* node);
// Links the nodes of each level with their neighbours. False for an unrooted tree.
bool SetAllLeftRightRootedTreeNeighbors(TreeNode* node);
// Marks the nodes that stand alone on a level above others; gives the head.
TreeNode* SetAllPivotNodes(TreeNode* node);

struct TreeExtent {
  int32_t min_x, max_x, min_y, max_y;
};
TreeExtent tree_extent(TreeNode* node);  // zeros without a tree
void ShiftTree(TreeNode* node, int32_t dx, int32_t dy);
// Moves all nodes away from a point, or nearer to it.
void ChangeTreeScale(TreeNode* node, int32_t x, int32_t y, double x_factor, double y_factor);

// Puts the head at x and y, each level `dy` below the last, the leaves at least `dx` apart and
// every parent in the middle above its children. A tree that would begin left of 0 is moved to the
// right. Gives the least x.
int32_t SetAllCoordinates(TreeNode* node, int32_t x, int32_t y, int32_t dx, int32_t dy);

// A layout where every node has the place that it would have in a complete tree, whether its
// neighbours are there or not. It becomes wide soon: the second function draws each level together
// again, and gives the least x.
void SetAllTheoreticalCoordinates(TreeNode* node, int32_t x, int32_t y);
int32_t AdjustAllTheoreticalCoordinates(TreeNode* node);

}  // namespace quorl
