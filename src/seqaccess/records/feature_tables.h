// The features of records: adding some, and taking them along when their sequence changes.
#pragma once

#include "objects/forward.h"
#include "seqaccess/locations/moved_location.h"

namespace quorl {

// Appends a chain of features to the first feature table of a list, which is made when there is
// none.
void append_to_table(SeqAnnot** annotations, SeqFeat* features);
void add_features(Bioseq* sequence, SeqFeat* features);  // there, or to what a map consists of
SeqFeat** map_features(Bioseq* sequence);  // that it consists of; null when it is no map

// Locations, products, code breaks and anticodons of all features in the sequence's entity. What
// loses its whole location is removed.
void move_entity_features(const SequenceMove& move);
void move_features(SeqFeat** features, const SequenceMove& move);  // the same of one chain

// Copies of the sequence's features, as a chain, at their places in the new one.
SeqFeat* copied_features(const SequenceMove& move);

}  // namespace quorl
