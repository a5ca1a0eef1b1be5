// The feature index: the features, descriptors and segments of an entity, found by number, place,
// name, overlap or product.
//
// SeqMgrIndexFeatures builds it, and any number of threads may then read it together. It holds
// until the record changes: the message that tells so (ObjMgrSendMsg) drops it. Without an index
// there are no answers: null, 0 or false.
//
// A context tells more of an item than its record does. Its texts and arrays are the index's own.
// Where a function takes a context, it may be null, but for the functions that keep their place in
// it.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "objects/forward.h"
#include "objmgr/indexed_records.h"

namespace quorl {

struct IndexedFeature;  // a feature on its sequence, as the index knows it

struct FeatureIndexContext {
  uint16_t entity_id;
  uint32_t item_id;
  SeqFeat* feature;
  SeqAnnot* annot;
  Bioseq* bioseq;  // that it lies on
  const char* label;
  // 0-based extremes on the sequence. `left` is below 0 for a feature that crosses the origin of a
  // circular sequence.
  int32_t left, right;
  int32_t dna_stop;  // on a protein: where the feature ends on the nucleotide; -1 if unknown
  // At its start and stop: on the minus strand the start is the right end.
  bool partial_left, partial_right;
  bool far_location;     // it names the sequence only among others
  bool bad_order;        // its intervals run against their strand
  bool mixed_strand;     // its intervals lie on both strands
  uint8_t strand;        // STRAND_...
  uint8_t feature_type;  // SEQFEAT_...
  uint8_t subtype;       // FEATDEF_...
  int32_t interval_count;
  const int32_t* intervals;  // start and stop of each, in the feature's order
  void* user_data;
  ObjMgrData* data_record;  // of the sequence
  int32_t position;         // from 1, in the order that was asked for
};

struct AnnotDescIndexContext {
  uint16_t entity_id;
  uint32_t item_id;
  AnnotDesc* annot_desc;
  uint8_t annot_desc_type;  // ANNOTDESC_...
  void* user_data;
  ObjMgrData* data_record;
  int32_t position;
};

struct BioseqIndexContext {
  uint16_t entity_id;
  uint32_t item_id;
  Bioseq* bioseq;
  SeqEntry* entry;        // that wraps it
  BioseqSet* parent_set;  // null at the top
  int32_t segment_count;
  void* user_data;
  ObjMgrData* data_record;
  int32_t position;  // from 1, among the sequences of the entity
};

// A segment of a segmented or delta sequence.
struct SegmentIndexContext {
  uint16_t entity_id;
  uint32_t item_id;
  const SeqLoc* location;
  Bioseq* parent;    // the segmented sequence; null for a delta sequence
  int32_t offset;    // where the segment begins in it
  int32_t from, to;  // what it covers of its own sequence
  uint8_t strand;    // STRAND_...
  void* user_data;
  ObjMgrData* data_record;
  int32_t position;  // from 1
};

// These give true to go on, false to stop.
using FeatureVisitor = bool (*)(SeqFeat*, FeatureIndexContext*);
using DescriptorVisitor = bool (*)(SeqDescr*, DescriptorIndexContext*);
using BioseqVisitor = bool (*)(Bioseq*, BioseqIndexContext*);
using SegmentVisitor = bool (*)(const SeqLoc*, SegmentIndexContext*);

// ---- The index as a whole

// Indexes an entity, or for 0 the one that holds the pointer. Gives the entity, 0 on failure.
uint16_t SeqMgrIndexFeatures(uint16_t entity, const void* data);
// `flip`: positions are counted from the other end. `extra` lists sequences outside of the entity,
// whose annotations are indexed, too; it may be null.
uint16_t SeqMgrIndexFeaturesEx(uint16_t entity, const void* data, bool flip, const ValNode* extra);
// Indexes the entity that holds the pointer, unless it is indexed. Threads may do so together.
void index_features_once(const void* data);

// ---- One item

// By number, else by position (from 1), else by address. The entity's items are searched, or for 0
// those of the sequence.
SeqFeat* SeqMgrGetDesiredFeature(uint16_t entity, Bioseq* sequence, uint32_t item_id,
                                 int32_t position, const SeqFeat* feature,
                                 FeatureIndexContext* context);
SeqDescr* SeqMgrGetDesiredDescriptor(uint16_t entity, Bioseq* sequence, uint32_t item_id,
                                     int32_t position, const SeqDescr* descriptor,
                                     DescriptorIndexContext* context);
AnnotDesc* SeqMgrGetDesiredAnnotDesc(uint16_t entity, Bioseq* sequence, uint32_t item_id,
                                     AnnotDescIndexContext* context);
SeqAlign* SeqMgrFindSeqAlignByID(uint16_t entity, uint32_t item_id);
bool SeqMgrGetBioseqContext(Bioseq* sequence, BioseqIndexContext* context);

// A feature on several sequences of the record has no place in the index: only these functions find
// it. It belongs to the sequence where it ends, and its context tells of the parts there.
std::vector<FeatureIndexContext> joined_features_on(Bioseq* sequence, bool from_right = false);
SeqFeat* joined_feature_at(uint16_t entity, uint32_t item_id, FeatureIndexContext* context);
SeqFeat* joined_gene_around(const SeqLoc* location);  // the closest one

// The first feature of that name, whatever its case. Type (SEQFEAT_...) and subtype (FEATDEF_...)
// are 0 for any, here and below.
SeqFeat* SeqMgrGetFeatureByLabel(Bioseq* sequence, const char* label, uint8_t type, uint8_t subtype,
                                 FeatureIndexContext* context);
SeqFeat* SeqMgrGetGeneByLocusTag(Bioseq* sequence, const char* locus_tag,
                                 FeatureIndexContext* context);
// The n-th gene (from 0) that has this name as its label or locus tag. `found` receives how many
// were met, and may be null.
SeqFeat* FindNthGeneOnBspByLabelOrLocusTag(Bioseq* sequence, const char* name, int32_t n,
                                           int32_t* found, FeatureIndexContext* context);
// By local identifier, whatever its case: a text or, when that is blank, the identifier itself. The
// entity's features are searched, or for 0 those of a sequence that is an entity of its own.
SeqFeat* SeqMgrGetFeatureByFeatID(uint16_t entity, Bioseq* sequence, const char* text,
                                  const FeatId* id, FeatureIndexContext* context);
// The features of an entity that have a local identifier, sorted by its text whatever its case.
struct FeatureWithId {
  SeqFeat* feature;
  const IndexedFeature* item;
  std::string text;
};
std::span<const FeatureWithId> SeqMgrGetFeaturesWithIds(uint16_t entity);

// ---- Proteins, transcripts and what they come from

SeqFeat* SeqMgrGetBestProteinFeature(Bioseq* protein, FeatureIndexContext* context);  // names it
// Of a protein without a best one: the first of its record that lies on it. Needs no index.
SeqFeat* first_protein_feature(Bioseq* protein);
// The feature whose product the sequence is, if it is a coding region, an RNA, a protein.
SeqFeat* SeqMgrGetCDSgivenProduct(Bioseq* product, FeatureIndexContext* context);
SeqFeat* SeqMgrGetRNAgivenProduct(Bioseq* product, FeatureIndexContext* context);
SeqFeat* SeqMgrGetPROTgivenProduct(Bioseq* product, FeatureIndexContext* context);
std::span<SeqFeat* const> SeqMgrGetSfpProductList(Bioseq* product);  // all of them

// What a feature says of its gene or protein itself. Null when it says nothing.
GeneRef* SeqMgrGetGeneXref(const SeqFeat* feature);
ProtRef* SeqMgrGetProtXref(const SeqFeat* feature);
bool SeqMgrGeneIsSuppressed(const GeneRef* gene);  // it says that there is no gene

// ---- Features that overlap a location, on a strand that agrees

enum FeatureOverlap : int16_t {
  OVERLAP_EXTREMES = 0,             // the extremes overlap
  OVERLAP_CONTAINED = 1,            // the location lies within the feature's extremes
  OVERLAP_SUBSET = 2,               // ... and within its intervals
  OVERLAP_INTERNAL_BOUNDARIES = 3,  // ... and has the same boundaries between exons
  OVERLAP_INTERVALS = 4,            // an interval overlaps one of the feature's
  OVERLAP_EQUAL_INTERVAL = 5,       // an interval equals one of the feature's
  OVERLAP_EQUAL_EXTREMES = 6,
};

// The feature whose extremes contain the location most closely.
SeqFeat* SeqMgrGetOverlappingGene(const SeqLoc* location, FeatureIndexContext* context);
SeqFeat* SeqMgrGetOverlappingmRNA(const SeqLoc* location, FeatureIndexContext* context);
SeqFeat* SeqMgrGetOverlappingCDS(const SeqLoc* location, FeatureIndexContext* context);
SeqFeat* SeqMgrGetOverlappingPub(const SeqLoc* location, FeatureIndexContext* context);
SeqFeat* SeqMgrGetOverlappingSource(const SeqLoc* location, FeatureIndexContext* context);
SeqFeat* SeqMgrGetOverlappingOperon(const SeqLoc* location, FeatureIndexContext* context);
SeqFeat* SeqMgrGetLocationSupersetmRNA(const SeqLoc* location, FeatureIndexContext* context);

// Some features of a sequence, in position order.
struct FeatureSelection {
  std::vector<IndexedFeature*> items;
  // For each: the last one before it that overlaps it and all between them, and the next one from
  // there on that reaches further to the right. -1 for none.
  std::vector<int32_t> links, wider_links;
};
FeatureSelection SeqMgrBuildFeatureIndex(Bioseq* sequence, uint8_t type, uint8_t subtype);
// The feature at a position (from 1) of a selection.
SeqFeat* SeqMgrGetFeatureInIndex(Bioseq* sequence, const FeatureSelection& selection,
                                 int32_t position, FeatureIndexContext* context);

// The index keeps selections of genes, mRNAs, coding regions, publications, sources and operons.
// For other subtypes pass one, else there is no answer. `position` receives the place (from 1) in
// the selection, and may be null.
SeqFeat* SeqMgrGetOverlappingFeature(const SeqLoc* location, uint8_t subtype,
                                     const FeatureSelection* selection, int32_t* position,
                                     int16_t overlap, FeatureIndexContext* context);
// Visits all that overlap; gives how often the visitor was called.
int32_t SeqMgrGetAllOverlappingFeatures(const SeqLoc* location, uint8_t subtype,
                                        const FeatureSelection* selection, int16_t overlap,
                                        void* user_data, FeatureVisitor visit);
// How well b lies around a: the smaller, the closer; -1 when it doesn't.
int32_t TestFeatOverlap(const SeqFeat* a, const SeqFeat* b, int16_t overlap);

// ---- One after the other
//
// Begin with null for `previous`, go on with the last answer and the same context; null at the end.

SeqFeat* SeqMgrGetNextFeature(Bioseq* sequence, const SeqFeat* previous, uint8_t type,
                              uint8_t subtype, FeatureIndexContext* context);
SeqFeat* SeqMgrGetNextFeatureByLabel(Bioseq* sequence, const SeqFeat* previous, uint8_t type,
                                     uint8_t subtype, FeatureIndexContext* context);
SeqFeat* SeqMgrGetNextFeatureByID(Bioseq* sequence, const SeqFeat* previous, uint8_t type,
                                  uint8_t subtype, FeatureIndexContext* context);
SeqFeat* SeqMgrGetNextGeneByLocusTag(Bioseq* sequence, const SeqFeat* previous,
                                     FeatureIndexContext* context);
AnnotDesc* SeqMgrGetNextAnnotDesc(Bioseq* sequence, const AnnotDesc* previous, uint8_t kind,
                                  AnnotDescIndexContext* context);

// ---- All of them, with a visitor
//
// Each gives how often the visitor was called. A filter holds a flag for each type, subtype or kind
// of descriptor; null lets everything pass.

int32_t SeqMgrExploreBioseqs(uint16_t entity, const void* data, void* user_data,
                             BioseqVisitor visit, bool nucleotides, bool proteins, bool parts);
int32_t SeqMgrExploreSegments(Bioseq* sequence, void* user_data, SegmentVisitor visit);
int32_t SeqMgrExploreDescriptors(Bioseq* sequence, void* user_data, DescriptorVisitor visit,
                                 const bool* filter);
// In position order. With a location, only those that its extremes touch.
int32_t SeqMgrExploreFeatures(Bioseq* sequence, void* user_data, FeatureVisitor visit,
                              const SeqLoc* location, const bool* types, const bool* subtypes);
int32_t SeqMgrExploreFeaturesRev(Bioseq* sequence, void* user_data, FeatureVisitor visit,
                                 const SeqLoc* location, const bool* types, const bool* subtypes);
// Of the whole entity, in the order of their numbers.
int32_t SeqMgrVisitDescriptors(uint16_t entity, void* user_data, DescriptorVisitor visit,
                               const bool* filter);
int32_t SeqMgrVisitFeatures(uint16_t entity, void* user_data, FeatureVisitor visit,
                            const bool* types, const bool* subtypes);

// ---- Segmented sequences and their parts

// The segmented sequence that a part belongs to; the context tells of its segment there.
Bioseq* SeqMgrGetParentOfPart(Bioseq* part, SegmentIndexContext* context);
// Where a position of a part lies on the segmented sequence; -1 when no segment covers it. The part
// is named by its record or by identifiers.
int32_t SeqMgrMapPartToSegmentedBioseq(Bioseq* segmented, int32_t position, const Bioseq* part,
                                       const SeqId* part_ids);
// The segments on sequences that may be built of others: all else that lies on a segmented sequence
// is found by the next function. Null when that can't be said.
const std::vector<SegmentIndexContext>* deep_segments(Bioseq* segmented);
// The first segment with bases from..to (in any order) of a part; false for none.
bool GenomePartToSegmentMap(Bioseq* segmented, const Bioseq* part, int32_t from, int32_t to,
                            SegmentIndexContext* context);
// What the segments cover of a location on parts, as a new location. The flags are set where an end
// was cut off.
SeqLoc* TrimLocInSegment(Bioseq* segmented, const SeqLoc* location, bool* partial_left,
                         bool* partial_right);

}  // namespace quorl
