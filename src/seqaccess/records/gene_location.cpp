#include "seqaccess/records/gene_location.h"

#include <algorithm>

#include "objects/descriptor.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "objects/visitors.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/gather/visitor.h"

namespace quorl {

namespace {

bool is_messenger(const Bioseq* sequence) {
  return std::ranges::any_of(each(sequence->descr), [](const SeqDescr& descriptor) {
    return descriptor.choice == DESCR_MOLINFO &&
           record_of<MolInfo>(&descriptor)->biomol == BIOMOL_MRNA;
  });
}

// Such a sequence may have been put together from several genes.
bool is_construct(Bioseq* sequence) {
  const SeqDescr* descriptor = GetNextDescriptorUnindexed(sequence, DESCR_SOURCE, nullptr);
  const auto* source = descriptor ? record_of<BioSource>(descriptor) : nullptr;
  return source && source->origin == ORIGIN_ARTIFICIAL && source->org &&
         Qel_StringICmp(source->org->taxname, "synthetic construct") == 0;
}

}  // namespace

void CorrectGeneFeatLocation(SeqEntry* entry) {
  if (!entry || entry->choice != ENTRY_SEQ) return;
  auto* sequence = record_of<Bioseq>(entry);
  if (!is_nucleotide(sequence->mol) || sequence->length <= 0) return;
  if (!is_messenger(sequence) || is_construct(sequence)) return;
  const int32_t last = sequence->length - 1;
  each_feature(sequence->annot, [last](const SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_GENE || !feature.data.value.pointer_value) return;
    for (const SeqLoc& part : each(feature.location)) {
      auto* interval = part.choice == SEQLOC_INT ? record_of<SeqInt>(&part) : nullptr;
      if (!interval || (interval->from == 0 && interval->to == last)) continue;
      post_error("SeqAccess", SEV_WARNING, 0, 0,
                 "Incorrect gene location: [%d..%d] instead of [0..%d]. Fixed.", interval->from,
                 interval->to, last);
      interval->from = 0;
      interval->to = last;
    }
  });
}

}  // namespace quorl
