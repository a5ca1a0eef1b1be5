// Puts each feature of an entity on the sequence that it lies on, and notes what it produces.
#pragma once

#include <cstddef>
#include <cstdint>
#include <unordered_map>
#include <vector>

#include "objects/forward.h"
#include "seqaccess/features/index_block.h"

namespace quorl {

class FeatureRecorder {
 public:
  // `flip`: positions are counted from the other end of the sequence.
  FeatureRecorder(uint16_t entity, const SeqEntry* top, bool flip);

  // The following features probably lie on this sequence.
  void expect_on(Bioseq* sequence) { expected_ = sequence; }
  void record(SeqFeat* feature, SeqAnnot* annot, uint32_t item_id, uint8_t subtype);

 private:
  struct Placed;
  void ProcessFeatureProducts(SeqFeat* feature, uint32_t item_id);
  SeqFeat* first_protein_on(Bioseq* product);
  void RecordOneFeature(const Placed& placed, int32_t left, int32_t right, bool ignore);
  void record_joined(Placed placed);
  void warn(const char* problem, const SeqFeat* feature, uint32_t item_id) const;

  const uint16_t entity_;
  const bool flip_;
  const bool is_one_protein_;  // the entity
  Bioseq* expected_ = nullptr;
  SeqEntry* searched_ = nullptr;    // the entry whose protein features are known:
  std::vector<SeqFeat*> proteins_;  // in the order of the record,
  std::unordered_map<const Bioseq*, std::vector<size_t>> proteins_on_;  // by where they lie
};

}  // namespace quorl
