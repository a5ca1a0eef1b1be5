// Where the nodes of a rooted tree are drawn. All functions take any of its nodes.
#pragma once

#include <cstdint>

#include "record_utils/codon_usage/tree.h"

namespace quorl {

// Links the nodes of each level with their neighbours. False for an unrooted tree.
bool SetAllLeftRightRootedTreeNeighbors(TreeNode* node);
int32_t CountNodesOnLevel(TreeNode* node, int32_t level);
TreeNode* GetLevelLeftNode(TreeNode* node, int32_t level);  // null where there is none
// The first node of the level that has the most, of those below a level.
TreeNode* GetWidestLevelLeftNode(TreeNode* node, int32_t level);

// Pivots are nodes that stand alone on a level with at least two others below it.
TreeNode* SetAllPivotNodes(TreeNode* node);  // marks them; gives the head
void UnSetPivotNodes(TreeNode* node);
TreeNode* FindPivotNode(TreeNode* node, const TreeNode* skipped);  // the first that is not skipped

// Where the drawing ends; 0 without a tree.
int32_t GetMinimumTreeXcoord(TreeNode* node);
int32_t GetMaximumTreeXcoord(TreeNode* node);
int32_t GetMinimumTreeYcoord(TreeNode* node);
int32_t GetMaximumTreeYcoord(TreeNode* node);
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
