/*
 * Tests tree rerooting and drawing on random binary trees from fixed seeds, so that a failure can
 * be repeated. Rather than fixed pictures, the tests compare properties that must survive: the
 * names of the leaves, the links from child to parent, and the distances between nodes. Rerooting
 * depends on numbers given to the nodes beforehand, and the neighbour checks depend on links set
 * after the first layout.
 */
#include "legacy_engine/codon_usage/tree.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <string>

#include "legacy_engine/codon_usage/tree_layout.h"

namespace quorl {
namespace {

TreeNode* random_tree(std::mt19937* random, int leaves) {
  if (leaves == 1) return join_trees(std::to_string((*random)()), 0, nullptr, nullptr);
  // The left side gets 1 to leaves - 1 leaves, so neither side is empty. One leaf has already
  // returned, which keeps the divisor above zero.
  const int left = 1 + (*random)() % (leaves - 1);
  // Built in a statement of its own because the order in which arguments are evaluated is
  // unspecified; with both calls as arguments, the same seed could give different trees.
  TreeNode* first = random_tree(random, left);
  return join_trees("", 0, first, random_tree(random, leaves - left));
}

// A multiset keeps repeated names, so a leaf that is lost or doubled shows even when two random
// names are equal.
std::multiset<std::string> leaves_below(TreeNode* node) {
  std::multiset<std::string> names;
  each_node(node, [&](const TreeNode& one) {
    if (!one.left && !one.right) names.insert(one.name);
  });
  return names;
}

void expect_sound(TreeNode* head) {
  each_node(head, [](const TreeNode& node) {
    for (const TreeNode* child : {node.left, node.right}) {
      if (child) {
        EXPECT_EQ(child->parent, &node);
      }
    }
  });
}

TEST(UsageTree, RootedAnywhereATreeKeepsItsLeaves) {
  std::mt19937 random(5);
  TreeNode* head = random_tree(&random, 9);
  const auto leaves = leaves_below(head);
  for (int i = 0; i < 200; ++i) {
    // Numbers are given afresh in each round because the last one moved the root. Nine leaves and
    // eight inner nodes make 17, and valid numbers lie below that count.
    const int32_t count = SetAllNumberNodes(head);
    EXPECT_EQ(count, 17);
    EXPECT_EQ(UnrootTree(nullptr), nullptr);
    TreeNode* node = UnrootTree(head);
    ASSERT_NE(node, nullptr);
    EXPECT_EQ(TestTree(node), TreeKind::kUnrooted);
    EXPECT_EQ(HeadNode(node), nullptr);
    EXPECT_EQ(RootTree(node, count, 0), nullptr);  // has no such node
    const int32_t number = 1 + random() % (count - 1);
    const int32_t beside = random() % count;
    // Must be collected before RootTree changes the links. If the chosen node becomes the left
    // child of the new root, exactly these leaves must hang below it.
    const auto below = leaves_below(ExploreUnrootedTreeNumber(node, number));
    head = RootTree(node, number, beside);
    ASSERT_NE(head, nullptr);
    EXPECT_EQ(head->parent, nullptr);
    expect_sound(head);
    EXPECT_EQ(leaves_below(head), leaves);
    if (head->left->number == number) {
      EXPECT_EQ(leaves_below(head->left), below);
    }
  }
  // Unrooted first, so that freeing is also tried from a node of a tree that has no head.
  TreeNodeFreeTree(UnrootTree(head));
}

TEST(UsageTree, LayoutsKeepNodesApartAndParentsAboveTheirChildren) {
  std::mt19937 random(9);
  for (int leaves = 1; leaves < 40; ++leaves) {
    const OwnedTree head(random_tree(&random, leaves));
    // The lowest level lies at 10 + 20 times its depth, so a tree of depth 2 reaches y = 50 and a
    // single leaf stays at 10. Neighbours on a level must be at least 8 apart, and the returned
    // value is the smallest x in use.
    const int32_t least = SetAllCoordinates(head.get(), 100, 10, 8, 20);
    EXPECT_GE(least, 0);
    EXPECT_EQ(least, tree_extent(head.get()).min_x);
    EXPECT_EQ(tree_extent(head.get()).max_y, 10 + 20 * GetDeepestLevel(head.get()));
    EXPECT_TRUE(SetAllLeftRightRootedTreeNeighbors(head.get()));
    each_node(head.get(), [](const TreeNode& node) {
      if (node.right_neighbour) {
        EXPECT_GE(node.right_neighbour->x - node.x, 8);
      }
      if (node.left && node.right) {
        // Integer division matches whole-number coordinates: children at 10 and 19 put their
        // parent at 14.
        EXPECT_EQ((node.left->x + node.right->x) / 2, node.x);
      }
    });

    // The second layout overwrites the coordinates of the first. Its adjusted result only has to
    // keep neighbours 2 apart.
    SetAllTheoreticalCoordinates(head.get(), 0, 0);
    EXPECT_GE(AdjustAllTheoreticalCoordinates(head.get()), 0);
    each_node(head.get(), [](const TreeNode& node) {
      if (node.right_neighbour) {
        EXPECT_GE(node.right_neighbour->x - node.x, 2);
      }
    });
  }
}

}  // namespace
}  // namespace quorl
