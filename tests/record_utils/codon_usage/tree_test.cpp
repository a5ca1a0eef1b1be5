/*
 * Reshapes, searches and lays out binary trees, and checks that links, leaves and distances hold
 * afterwards. Random trees come from a recursive builder with fixed seeds, and small walkers
 * collect leaf names or compare parent links. Numbers, neighbour links and coordinates are stored
 * in the nodes themselves, so a function that reads them needs the one that sets them to have run
 * first.
 */
#include "record_utils/codon_usage/tree.h"

#include <gtest/gtest.h>

#include <random>
#include <set>
#include <string>

#include "record_utils/codon_usage/tree_layout.h"

namespace quorl {
namespace {

// Needs at least one leaf. Every inner node gets two children, since the left share runs from 1 to
// leaves - 1; a tree of n leaves therefore has 2n - 1 nodes.
TreeNode* random_tree(std::mt19937* random, int leaves) {
  if (leaves == 1) return join_trees(std::to_string((*random)()), 0, nullptr, nullptr);
  const int left = 1 + (*random)() % (leaves - 1);
  // Built in a statement of its own because the order in which arguments are evaluated is not
  // fixed, and both subtrees draw from the same generator.
  TreeNode* first = random_tree(random, left);
  return join_trees("", 0, first, random_tree(random, leaves - left));
}

// A multiset, so that a leaf lost or doubled shows even where names are equal.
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
    // Nine leaves and eight inner nodes make 17, numbered from 0 to 16. Each pass numbers the tree
    // anew, as it starts from the shape the last one left.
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
    // Collected before rooting, which changes the links that decide what lies below a node.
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
  TreeNodeFreeTree(UnrootTree(head));
}

// Most of these questions are put to an inner node and answered for the whole tree: the last node
// seen from left is d, which is not below it.
TEST(UsageTree, FindsNodesByTheirPlace) {
  // Levels of 1, 1, 2 and 4 nodes.
  const auto leaf = [](const char* name) { return join_trees(name, 0, nullptr, nullptr); };
  TreeNode* left = join_trees("left", 0, leaf("a"), leaf("b"));
  TreeNode* only = join_trees("only", 0, left, join_trees("right", 0, leaf("c"), leaf("d")));
  const OwnedTree head(join_trees("head", 0, only, nullptr));
  EXPECT_EQ(CountNodesOnLevel(left, 2), 2);
  EXPECT_EQ(CountNodesOnLevel(left, 4), 0);
  EXPECT_EQ(GetLevelLeftNode(head.get(), 2), left);
  EXPECT_EQ(GetWidestLevelLeftNode(head.get(), 1)->name, "a");
  EXPECT_EQ(GetWidestLevelLeftNode(head.get(), 3), nullptr);
  EXPECT_EQ(GetDeepestLevel(left), 3);
  // For a leaf the answer is 0, although it lies on level 3.
  EXPECT_EQ(GetDeepestLevel(left->left), 0);
  EXPECT_EQ(LastNode(left)->name, "d");
  EXPECT_EQ(SetAllPivotNodes(left), head.get());
  EXPECT_EQ(FindPivotNode(left, nullptr), head.get());
  // The second argument is the pivot after which the search goes on; null starts it anew.
  EXPECT_EQ(FindPivotNode(left, head.get()), only);
  UnSetPivotNodes(left);
  EXPECT_EQ(FindPivotNode(left, nullptr), nullptr);
  const OwnedTree pair(join_trees("pair", 0, leaf("a"), leaf("b")));
  SetAllPivotNodes(pair.get());
  EXPECT_EQ(FindPivotNode(pair.get(), nullptr), nullptr);
}

TEST(UsageTree, LayoutsKeepNodesApartAndParentsAboveTheirChildren) {
  std::mt19937 random(9);
  for (int leaves = 1; leaves < 40; ++leaves) {
    const OwnedTree head(random_tree(&random, leaves));
    const int32_t least = SetAllCoordinates(head.get(), 100, 10, 8, 20);
    EXPECT_GE(least, 0);
    EXPECT_EQ(least, GetMinimumTreeXcoord(head.get()));
    // Levels are 20 apart from 10 on, so a tree whose deepest level is 3 ends at 70.
    EXPECT_EQ(GetMaximumTreeYcoord(head.get()), 10 + 20 * GetDeepestLevel(head.get()));
    // The checks of distance below follow these links, also those after the second layout, so they
    // must be set before.
    EXPECT_TRUE(SetAllLeftRightRootedTreeNeighbors(head.get()));
    each_node(head.get(), [](const TreeNode& node) {
      if (node.right_neighbour) {
        EXPECT_GE(node.right_neighbour->x - node.x, 8);
      }
      if (node.left && node.right) {
        EXPECT_EQ((node.left->x + node.right->x) / 2, node.x);
      }
    });

    // Places the nodes in a second way, which the adjusting call then shifts until no x is
    // negative; here neighbours need a distance of 2 only.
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
