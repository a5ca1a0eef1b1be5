/*
 * Builds, walks, numbers and frees binary trees, and turns rooted ones into unrooted ones and
 * back. Nearly everything rests on the parent links: climbing them ends at a head, or at two nodes
 * that are each other's parent. Functions for rooted trees go through HeadNode, which gives null
 * for an unrooted tree, so that their walks then visit nothing. Numbers must therefore be set
 * before a tree is unrooted, since RootTree looks its nodes up by them.
 */
#include "record_utils/codon_usage/tree.h"

#include <algorithm>
#include <utility>

namespace quorl {
namespace {

TreeNode* numbered(TreeNode* root, int32_t number) {
  TreeNode* found = nullptr;
  each_node(root, [&](TreeNode& node) {
    if (!found && node.number == number) found = &node;
  });
  return found;
}

// Makes the parent of a node a child, in place of the child that it came from, and so on up to the
// centre. The other half of the tree hangs below the last of them.
void turn_round(TreeNode* node, TreeNode* from) {
  while (true) {
    // The slot that held `from` now leads to the old parent. At the centre the partner's parent
    // link already names this node, so it is right as it stands and the climb can end.
    TreeNode* above = node->parent;
    (node->left == from ? node->left : node->right) = above;
    const bool is_partner = above->parent == node;
    node->parent = from;
    if (is_partner) return;
    from = std::exchange(node, above);
  }
}

}  // namespace

void TreeNodeFreeBranch(TreeNode* node) {
  while (node) {
    TreeNodeFreeBranch(node->left);
    // The right link is read before the node is deleted; only left subtrees cost recursion.
    delete std::exchange(node, node->right);
  }
}

void TreeNodeFreeTree(TreeNode* node) {
  if (TestTree(node) != TreeKind::kUnrooted) return TreeNodeFreeBranch(HeadNode(node));
  TreeNode* centre = TreeCenterNode(node);
  // The partner's half goes first, while the centre node that leads to it still exists.
  TreeNodeFreeBranch(centre->parent);
  TreeNodeFreeBranch(centre);
}

TreeNode* join_trees(std::string name, double value, TreeNode* left, TreeNode* right) {
  auto* node = new TreeNode;
  node->name = std::move(name);
  node->value = value;
  node->left = left;
  node->right = right;
  if (left) left->parent = node;
  if (right) right->parent = node;
  return node;
}

TreeNode* TreeCenterNode(TreeNode* node) {
  for (; node && node->parent; node = node->parent) {
    // Two steps up lead back to the same node only at the centre.
    if (node->parent->parent == node) return node;
  }
  return nullptr;
}

TreeKind TestTree(const TreeNode* node) {
  if (!node) return TreeKind::kNone;
  return TreeCenterNode(const_cast<TreeNode*>(node)) ? TreeKind::kUnrooted : TreeKind::kRooted;
}

TreeNode* HeadNode(TreeNode* node) {
  // Climbing an unrooted tree would go round the centre for ever, hence the test.
  if (TestTree(node) != TreeKind::kRooted) return nullptr;
  while (node->parent) node = node->parent;
  return node;
}

TreeNode* SetAllLevelNodes(TreeNode* node) {
  TreeNode* head = HeadNode(node);
  // Works in one pass because preorder reaches a parent before its children.
  each_node(head, [](TreeNode& one) { one.level = one.parent ? one.parent->level + 1 : 0; });
  return head;
}

int32_t SetAllNumberNodes(TreeNode* node) {
  int32_t next = 0;
  each_node(HeadNode(node), [&](TreeNode& one) { one.number = next++; });
  return next;
}

TreeNode* ExploreTreeNumber(TreeNode* node, int32_t number) {
  return number == -1 ? LastNode(node) : numbered(HeadNode(node), number);
}

TreeNode* LastNode(TreeNode* node) {
  TreeNode* last = nullptr;
  each_node(HeadNode(node), [&](TreeNode& one) { last = &one; });
  return last;
}

TreeNode* ExploreUnrootedTreeNumber(TreeNode* node, int32_t number) {
  TreeNode* centre = TreeCenterNode(node);
  if (!centre) return nullptr;
  // Child links never cross the centre, so each half needs its own search.
  TreeNode* found = numbered(centre, number);
  return found ? found : numbered(centre->parent, number);
}

int32_t CountNodes(TreeNode* node) {
  int32_t count = 0;
  each_node(node, [&](TreeNode&) { ++count; });
  return count;
}

int32_t GetDeepestLevel(TreeNode* node) {
  if (!node) return -1;
  int32_t deepest = 0;
  each_node(node, [&](const TreeNode& one) {
    // Counts the children from their parent, so a leaf gives 0 whatever its own level, while a
    // head with two leaves gives 1.
    if (one.left || one.right) deepest = std::max(deepest, one.level + 1);
  });
  return deepest;
}

TreeNode* RootTree(TreeNode* any, int32_t number, int32_t beside) {
  TreeNode* node = ExploreUnrootedTreeNumber(any, number);
  if (!node) return nullptr;
  TreeNode* above = node->parent;
  if (above->parent == node) return join_trees("", 0, node, above);

  for (TreeNode** child : {&node->left, &node->right}) {
    if (!*child || (*child)->number != beside) continue;
    TreeNode* taken = *child;
    // Leaves parent links that point to the new neighbour across the cut; join_trees then sets
    // both to the new head. Levels and numbers keep their old values.
    turn_round(node, taken);
    return join_trees("", 0, taken, node);
  }
  turn_round(above, node);
  return join_trees("", 0, node, above);
}

TreeNode* UnrootTree(TreeNode* node) {
  TreeNode* head = HeadNode(node);
  if (!head || !head->left || !head->right) return nullptr;
  TreeNode *left = head->left, *right = head->right;
  left->parent = right;
  right->parent = left;
  delete head;
  return left;
}

}  // namespace quorl
