// The sequence that a feature produces.
#pragma once

#include "validator/state.h"

namespace quorl {

// From the record, or fetched and locked as long as this lives.
class ProductSequence {
 public:
  // `nearby` is the sequence in the record, or null; then it is fetched if that is allowed.
  ProductSequence(const SeqId* id, Bioseq* nearby, bool fetch);
  ~ProductSequence();
  ProductSequence(const ProductSequence&) = delete;
  ProductSequence& operator=(const ProductSequence&) = delete;

  Bioseq* sequence() const { return sequence_; }
  bool is_far() const { return is_fetched_; }
  const char* far_label() const { return is_fetched_ ? "(far) " : ""; }
  // A fetched, curated sequence that is complete, though the feature is partial: its length may
  // differ.
  bool is_complete_elsewhere(const SeqFeat* feature, const char* prefix) const;

 private:
  Bioseq* sequence_;
  bool is_fetched_ = false;
};

}  // namespace quorl
