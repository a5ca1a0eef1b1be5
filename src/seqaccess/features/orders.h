// The orders in which the index keeps features. They are seen in feature tables, down to the order
// of entries that compare equal.
#pragma once

#include <vector>

#include "seqaccess/features/index_block.h"

namespace quorl {

// From left to right, long features before short ones; at the same place what holds others first:
// operons, genes, RNAs, coding regions.
IndexedFeatures in_position_order(const IndexedFeatures& by_item);
IndexedFeatures in_reverse_order(const IndexedFeatures& by_item);  // from right to left
IndexedFeatures in_label_order(const IndexedFeatures& by_item);    // whatever the case
IndexedFeatures in_pointer_order(const IndexedFeatures& by_item);  // by address of the feature
IndexedFeatures in_locus_tag_order(const IndexedFeatures& genes);
void sort_by_feature_id(std::vector<FeatureWithId>* features);

}  // namespace quorl
