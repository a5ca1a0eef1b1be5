// Walks over the records that are tested, and what most tests ask of a sequence.
#pragma once

#include <optional>
#include <set>
#include <string>
#include <vector>

#include "discrepancy/test_table.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/organism.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/registry.h"
#include "record_utils/entries.h"
#include "record_utils/fields/field_values.h"
#include "record_utils/sources.h"
#include "seqaccess/features/ranges.h"

namespace quorl {

inline DiscrepancyObject object_of(SeqFeat* feature) { return {OBJ_SEQFEAT, feature}; }
inline DiscrepancyObject object_of(SeqDescr* descriptor) { return {OBJ_SEQDESC, descriptor}; }
inline DiscrepancyObject object_of(Bioseq* sequence) { return {OBJ_BIOSEQ, sequence}; }
inline DiscrepancyObject object_of(BioseqSet* set) { return {OBJ_BIOSEQSET, set}; }

// For what is done to an object that was found before.
class OwnRecord : public EntityScope {
 public:
  explicit OwnRecord(const DiscrepancyObject& object)
      : EntityScope(GetEntityIdFromObject(object.type, object.object)) {}
};

// ---- Whole records: visit(Bioseq*), visit(BioseqSet*), visit(SeqFeat*), visit(SeqDescr*)

// Meanwhile names mean the sequences of the entry's own record.
template <class Visit>
void each_entry(Entries entries, Visit visit) {
  for (SeqEntry* entry : entries) {
    const EntityScope own(entry);
    visit(entry);
  }
}
template <class Visit>
void each_sequence(Entries entries, Visit visit) {
  each_entry(entries, [&](SeqEntry* entry) {
    walk_entry(
        entry, [](BioseqSet&) {}, [&](Bioseq& sequence) { visit(&sequence); });
  });
}
template <class Visit>
void each_nucleotide(Entries entries, Visit visit) {
  each_sequence(entries, [&](Bioseq* sequence) {
    if (sequence->mol != MOL_AA) visit(sequence);
  });
}
template <class Visit>
void each_set(Entries entries, Visit visit) {
  each_entry(entries, [&](SeqEntry* entry) {
    walk_entry(
        entry, [&](BioseqSet& set) { visit(&set); }, [](Bioseq&) {});
  });
}
template <class Visit>
void each_feature(Entries entries, Visit visit) {
  each_entry(entries, [&](SeqEntry* entry) {
    each_feature_in(entry, [&](SeqFeat& feature) { visit(&feature); });
  });
}
template <class Visit>
void each_descriptor(Entries entries, uint8_t kind, Visit visit) {
  const auto in = [&](auto& record) {
    for (SeqDescr& descriptor : each(record.descr)) {
      if (descriptor.choice == kind && descriptor.data.pointer_value) visit(&descriptor);
    }
  };
  each_entry(entries, [&](SeqEntry* entry) { walk_entry(entry, in, in); });
}
// But for those on the transcripts of a set of a genome and its products.
void each_genome_feature(Entries entries, void* data, void (*visit)(SeqFeat*, void*));
template <class Visit>
void each_genome_feature(Entries entries, Visit visit) {
  each_genome_feature(entries, &visit,
                      [](SeqFeat* feature, void* data) { (*static_cast<Visit*>(data))(feature); });
}

// The records of a kind that stand in descriptors and in features: visit(BioSource*, object) or
// visit(Pubdesc*, object), entry after entry, descriptors first.
template <class Record, class Visit>
void each_record(Entries entries, uint8_t descriptor_kind, uint8_t feature_kind, Visit visit) {
  for (size_t i = 0; i < entries.size(); ++i) {
    const Entries entry = entries.subspan(i, 1);
    each_descriptor(entry, descriptor_kind, [&](SeqDescr* descriptor) {
      visit(record_of<Record>(descriptor), object_of(descriptor));
    });
    each_feature(entry, [&](SeqFeat* feature) {
      if (feature->data.choice == feature_kind && feature->data.value.pointer_value) {
        visit(record_of<Record>(feature->data), object_of(feature));
      }
    });
  }
}
template <class Visit>
void each_source(Entries entries, Visit visit) {
  each_record<BioSource>(entries, DESCR_SOURCE, SEQFEAT_BIOSRC, visit);
}
template <class Visit>
void each_publication(Entries entries, Visit visit) {
  each_record<Pubdesc>(entries, DESCR_PUB, SEQFEAT_PUB, visit);
}
// Those that pass a test.
template <class Test>
ObjectList CollectBioSources(Entries entries, Test test) {
  ObjectList found;
  each_source(entries, [&](BioSource* source, DiscrepancyObject object) {
    if (test(source)) found.push_back(std::move(object));
  });
  return found;
}
template <class Test>
ObjectList collect_features(Entries entries, Test test) {
  ObjectList found;
  each_feature(entries, [&](SeqFeat* feature) {
    if (test(feature)) found.push_back(object_of(feature));
  });
  return found;
}
template <class Test>
ObjectList collect_sequences(Entries entries, Test test) {
  ObjectList found;
  each_sequence(entries, [&](Bioseq* sequence) {
    if (test(sequence)) found.push_back(object_of(sequence));
  });
  return found;
}

// What the index knows of a feature; none when it isn't indexed.
std::optional<FeatureIndexContext> indexed(const SeqFeat* feature);

std::set<uint16_t> entities_of(const ObjectList& objects);  // that hold them

// ---- Sequences

bool IsEukaryotic(Bioseq* sequence);  // organelles are not
bool IsGenomicDNASequence(Bioseq* sequence);

// ---- Sources

OrgMod* modifiers_of(const BioSource* source);
const char* taxname_of(const BioSource* source);
const OrgMod* first_modifier(const BioSource* source, uint8_t subtype);
const SubSource* first_subsource(const BioSource* source, uint8_t subtype);

// ---- Features

void index_features_of(uint16_t entity);  // unless they are indexed
bool is_minus_strand(uint8_t strand);     // every other one counts as plus
bool StrandOk(uint8_t a, uint8_t b);      // do they agree?
int32_t relation(const FeatureIndexContext& a, const FeatureIndexContext& b);  // SEQLOC_COMP_...
std::string gene_name_key(const GeneRef* gene);    // the same for genes that can match
Bioseq* product_sequence(const SeqFeat* feature);  // null for none
// The coding region that a protein's own feature names, else the feature itself.
SeqFeat* coding_region_of(SeqFeat* feature);

}  // namespace quorl
