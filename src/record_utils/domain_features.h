// The domains that a search found in a sequence, as features of its record.
//
// The subjects of such a search are the profiles of domains: their identifier names a collection of
// domains and an accession, their title the domain. A domain is a region feature with its scores in
// a user object.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct FeatureIndexContext;  // seqaccess/features/index.h

struct PelmaxHit {
  std::string accession, short_name, definition;
  int32_t start = -1, stop = -1;  // on the query
  int32_t score = 0;
  double evalue = 0, bit_score = 0;
};
// One for each alignment of a query (row 0) with a profile (row 1). Of profiles that belong to no
// collection only places and scores are known.
std::vector<PelmaxHit> RPSBgetPelmaxHits(const SeqAlign* alignments);

// Adds an annotation of today with the domains up to the e-value; without any, none.
void AnnotateRegionsFromPELMAX(Bioseq* sequence, const SeqAlign* alignments, double evalue);

// A new feature at the end of a feature table, with a copy of the location; its data is still to
// come.
SeqFeat* CreateNewFeatureOnSeqAnnot(SeqAnnot* annotation, uint8_t kind, const SeqLoc* location);
// The user object of a domain. A field that isn't there yet takes the text if there is one, else an
// integer other than 0, else the real number.
UserObject* CreatePelmaxUserObject();
void AddFieldToPelmaxUserObject(UserObject* object, const char* label, const char* text,
                                int32_t integer, double real);

// That of a feature, which gets an empty one when it has no user object; null when it has another.
UserObject* GetPelmaxUserObject(SeqFeat* feature);
int32_t GetPelmaxUserObjectScore(const SeqFeat* feature);  // 0 for no domain, else 1 at least
// The next domain on an indexed sequence; begin with null, go on with the same context.
SeqFeat* GetNextPELMAXFeature(Bioseq* sequence, const SeqFeat* previous,
                              FeatureIndexContext* context);

// Of neighbours that are the same domain at the same place the better one stays, or else the first.
void RemoveDuplicatePELMAXs(SeqEntry* entry);
void FreePELMAXRegions(SeqEntry* entry);
void FreePELMAXAligns(SeqEntry* entry);  // alignments with profiles of the collection "PELMAX"

}  // namespace quorl
