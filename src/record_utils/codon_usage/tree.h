// Trees whose nodes have a name, a value and at most two children, for drawings.
//
// A rooted tree has a head without parent. In an unrooted one the two nodes of the centre are each
// other's parent. Nodes are visited in preorder: a node, its left subtree, its right one.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/record.h"

namespace quorl {

struct TreeNode {
  std::string name;
  double value = 0;  // the distance between the children
  bool pivot = false;
  int32_t level = 0;     // depth, 0 at the head
  int32_t number = 0;    // in preorder, 0 at the head
  int32_t x = 0, y = 0;  // where it is drawn
  TreeNode *left = nullptr, *right = nullptr;
  TreeNode* parent = nullptr;
  TreeNode *left_neighbour = nullptr, *right_neighbour = nullptr;  // on the same level
};

void TreeNodeFreeBranch(TreeNode* node);  // with both subtrees
void TreeNodeFreeTree(TreeNode* node);    // the whole tree that the node stands in, rooted or not
using OwnedTree = Owned<TreeNode, TreeNodeFreeTree>;

// A node above two others, which it takes over; either may be null.
TreeNode* join_trees(std::string name, double value, TreeNode* left, TreeNode* right);

enum class TreeKind { kNone = 0, kRooted = 1, kUnrooted = 2 };
TreeKind TestTree(const TreeNode* node);
TreeNode* HeadNode(TreeNode* node);        // null in an unrooted tree
TreeNode* TreeCenterNode(TreeNode* node);  // the nearer node of the centre; null in a rooted tree

// Calls visit(node) for a node and its subtrees.
template <class Visit>
void each_node(TreeNode* node, const Visit& visit) {
  for (; node; node = node->right) {
    visit(*node);
    each_node(node->left, visit);
  }
}

// The next four are for rooted trees and begin at the head, wherever the node stands.
TreeNode* SetAllLevelNodes(TreeNode* node);                   // gives the head
int32_t SetAllNumberNodes(TreeNode* node);                    // gives how many there are
TreeNode* ExploreTreeNumber(TreeNode* node, int32_t number);  // -1: the last one
TreeNode* LastNode(TreeNode* node);
TreeNode* ExploreUnrootedTreeNumber(TreeNode* node, int32_t number);
int32_t CountNodes(TreeNode* node);  // of the subtree
// The greatest level of the nodes below, once levels are set; 0 for a leaf, -1 for none.
int32_t GetDeepestLevel(TreeNode* node);

// Puts an unnamed head above the node with this number of an unrooted tree, and gives it. The head
// has the node to its left, unless `beside` numbers a child of it: then that child stands there,
// and the node with all else to the right. Null for a rooted tree, or when there is no such node.
TreeNode* RootTree(TreeNode* node, int32_t number, int32_t beside);
// Takes the head away and gives its left child, now in the centre. Null for an unrooted tree, and
// when the head has no two children.
TreeNode* UnrootTree(TreeNode* node);

}  // namespace quorl
