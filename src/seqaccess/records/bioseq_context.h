// What applies to a sequence from outside: its entry, and descriptors and features of the sets
// around it, without the feature index.
#pragma once

#include <cstdint>

#include "objects/forward.h"

namespace quorl {

struct BioseqContext;

BioseqContext* BioseqContextNew(Bioseq* sequence);
BioseqContext* BioseqContextFree(BioseqContext* context);
// The next descriptor of a kind (0 for any) behind `current`, from the sequence outward. `holder`
// receives the entry that it belongs to, and may be null.
SeqDescr* BioseqContextGetSeqDescr(BioseqContext* context, int16_t kind, const SeqDescr* current,
                                   SeqEntry** holder);
char* BioseqContextGetTitle(BioseqContext* context);

// Which location of a feature must touch the sequence.
enum FeatureSide : int16_t { FEATURE_LOCATION = 0, FEATURE_PRODUCT = 1, FEATURE_EITHER = 2 };
// The next feature of a kind (SEQFEAT_..., 0 for any) behind `current` in the outermost entry that
// refers to the sequence. `holder` receives its annotation, and may be null.
SeqFeat* BioseqContextGetSeqFeat(BioseqContext* context, uint8_t kind, const SeqFeat* current,
                                 SeqAnnot** holder, int16_t side);
// The same in any entry; without a sequence, every feature counts.
SeqFeat* SeqEntryGetSeqFeat(SeqEntry* entry, uint8_t kind, const SeqFeat* current,
                            SeqAnnot** holder, int16_t side, Bioseq* sequence);

}  // namespace quorl
