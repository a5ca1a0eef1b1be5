// What the data model asks of the folders that stand on it, for labels and conversions. Declared
// here again, so that none of their headers is needed.
#pragma once

#include <cstddef>

#include "objects/forward.h"

namespace quorl {

// seqaccess/features/
struct FeatureIndexContext;
SeqFeat* SeqMgrGetBestProteinFeature(Bioseq* protein, FeatureIndexContext* context);
SeqFeat* first_protein_feature(Bioseq* protein);
Bioseq* sequence_made_by(const SeqFeat* feature);

// seqaccess/locations/
char* SeqLocPrint(const SeqLoc* location);  // a new text
SeqId* SeqLocId(const SeqLoc* location);
int16_t SeqLocCompare(const SeqLoc* a, const SeqLoc* b);  // 0 when they have nothing in common

// seqaccess/residues/
ByteStore* BSConvertSeq(ByteStore* residues, uint8_t to, uint8_t from, int32_t length);
int32_t SeqPortStream(Bioseq* sequence, uint32_t flags, void* data,
                      void (*proc)(char* letters, void* data));

// seqaccess/gather/
SeqDescr* GetNextDescriptorUnindexed(Bioseq* sequence, uint8_t kind, const SeqDescr* current);

// seqaccess/titles/
struct TitleSource;
bool CreateDefLine(TitleSource* source, Bioseq* sequence, char* buffer, size_t size,
                   uint8_t technique, const char* accession, const char* organism);

}  // namespace quorl
