/*
 * Groups the coding regions of an entry into a tree by how alike their codon usage is, and sums up
 * that usage. Both entry functions collect the regions and count one table for each; the tree then
 * needs a distance for every pair, weighted by the usage of all regions together. Tables, names
 * and distances share the index of their region, so their order must stay the same throughout.
 * Consort itself knows nothing of codons and joins whatever the distances describe.
 */
#include "record_utils/codon_usage/usage_tree.h"

#include <algorithm>
#include <utility>

#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/visitors.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {
namespace {

constexpr size_t kMostRegions = 512;
constexpr size_t kLongestName = 15;

std::vector<const SeqFeat*> coding_regions(SeqEntry* entry) {
  std::vector<const SeqFeat*> regions;
  each_feature_in(entry, [&](const SeqFeat& feature) {
    const bool fits = feature.data.choice == SEQFEAT_CDREGION && feature.location &&
                      feature.location->choice == SEQLOC_INT;
    // Regions beyond the limit are left out without notice, which bounds the table of pairs. The
    // pointers lead into the entry, which has to outlive them.
    if (fits && regions.size() < kMostRegions) regions.push_back(&feature);
  });
  return regions;
}

CodonTable usage_of(const std::vector<CodonTable>& regions) {
  CodonTable sum;
  for (const CodonTable& region : regions) sum = MergeCodonTables(sum, region);
  // Concur leaves out codons of weight 0, so a floor of 1 lets every codon count. Without regions
  // the result is a table of ones.
  for (int32_t& count : sum.counts) count = std::max(count, 1);
  return sum;
}

std::vector<CodonTable> tables_of(Bioseq* sequence, const std::vector<const SeqFeat*>& regions) {
  std::vector<CodonTable> tables(regions.size());
  for (size_t i = 0; i < regions.size(); ++i) {
    add_codons(&tables[i], sequence, *regions[i]->location, 1);
  }
  return tables;
}

std::string name_of(const SeqFeat& feature, size_t number) {
  const char* name = nullptr;
  // The first source that is present decides, even if it holds no text: a qualifier with a null
  // value leads to the numbered name, not on to the comment.
  if (feature.qual) {
    name = feature.qual->val;
  } else if (feature.comment) {
    name = feature.comment;
  } else if (feature.dbxref) {
    const auto* tag = static_cast<const Dbtag*>(feature.dbxref->data.pointer_value);
    if (tag && tag->tag) name = tag->tag->str;
  }
  if (!name) return "ORF_" + std::to_string(number);
  return std::string(name).substr(0, kLongestName);
}

}  // namespace

TreeNode* Consort(std::vector<std::vector<double>> distances,
                  const std::vector<std::string>& names) {
  std::vector<TreeNode*> clusters;
  for (const std::string& name : names) clusters.push_back(join_trees(name, 0, nullptr, nullptr));
  // Joins the closest two until two are left. With distances AB 2, AC 6 and BC 4, A and B join at
  // 2, their distance to C becomes (6 + 4) / 2 = 5, and the root gets the value 5.
  while (clusters.size() > 2) {
    size_t first = 0, second = 1;
    for (size_t i = 0; i < clusters.size(); ++i) {
      for (size_t j = i + 1; j < clusters.size(); ++j) {
        // Only pairs with i < j are looked at, and the first of equal ones wins.
        if (distances[i][j] < distances[first][second]) first = i, second = j;
      }
    }
    clusters[first] =
        join_trees("Internal Node", distances[first][second], clusters[first], clusters[second]);
    for (size_t i = 0; i < clusters.size(); ++i) {
      // A plain mean of the two, however many leaves each cluster has.
      const double mean = (distances[first][i] + distances[second][i]) / 2;
      if (i != first && i != second) distances[first][i] = distances[i][first] = mean;
    }
    // `second` is the larger index, so erasing it leaves `first` in place. Clusters, rows and
    // columns must lose the same index.
    clusters.erase(clusters.begin() + second);
    distances.erase(distances.begin() + second);
    for (std::vector<double>& row : distances) row.erase(row.begin() + second);
  }
  if (clusters.empty()) return nullptr;
  // A single region gives its leaf alone, without a root above.
  if (clusters.size() == 1) return clusters[0];
  return join_trees("Root Node", distances[0][1], clusters[0], clusters[1]);
}

TreeNode* ConsortSeqEntry(SeqEntry* entry) {
  Bioseq* sequence = FindNucBioseq(entry);
  if (!sequence) return nullptr;
  const std::vector<const SeqFeat*> regions = coding_regions(entry);
  const std::vector<CodonTable> tables = tables_of(sequence, regions);
  const CodonTable weights = usage_of(tables);

  const size_t count = regions.size();
  std::vector<std::string> names;
  std::vector distances(count, std::vector<double>(count));
  for (size_t i = 0; i < count; ++i) {
    names.push_back(name_of(*regions[i], i + 1));
    // Each pair is computed once and stored both ways, since Consort reads rows and columns alike.
    for (size_t j = 0; j < i; ++j) {
      distances[i][j] = distances[j][i] = Concur(tables[i], tables[j], &weights);
    }
  }
  return Consort(std::move(distances), names);
}

std::optional<CodonTable> ConformSeqEntry(SeqEntry* entry) {
  Bioseq* sequence = FindNucBioseq(entry);
  if (!sequence) return std::nullopt;
  return usage_of(tables_of(sequence, coding_regions(entry)));
}

}  // namespace quorl
