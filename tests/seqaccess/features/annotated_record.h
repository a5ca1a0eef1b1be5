// A record to be indexed: the sequence "lcl|dna" with features, and the proteins that they code
// for.
#pragma once

#include <string>

#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/visitors.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index.h"
#include "tests/seqaccess/records.h"

namespace quorl {

// The entry in top_ owns the set, and through it the sequences and features, so the plain pointers
// given out are good only while that entry lives. Tests that ask the index add their features
// first and then call index().
class AnnotatedRecord {
 public:
  // A set_class of 0 stands for a set of a nucleotide and its proteins. The set is tied to its
  // entry before the first sequence is connected to it.
  explicit AnnotatedRecord(int32_t length, bool circular = false, uint8_t set_class = 0) {
    SeqEntryLoad();
    set_ = BioseqSetNew();
    set_->class_ = set_class != 0 ? set_class : uint8_t{SETCLASS_NUC_PROT};
    top_.reset(SeqEntryNew());
    top_->choice = ENTRY_SET;
    top_->data.pointer_value = set_;
    SeqMgrSeqEntry(OBJ_BIOSEQSET, set_, top_.get());
    dna = add_sequence("lcl|dna", length, true);
    dna->topology = circular ? TOPOLOGY_CIRCULAR : TOPOLOGY_LINEAR;
  }

  // Appends a sequence made of "A" only, so sequences keep the order of the calls. The set takes
  // over the new entry.
  Bioseq* add_sequence(const char* id, int32_t length, bool nucleotide) {
    SeqEntry* member = make_sequence(id, std::string(size_t(length), 'A'), nucleotide).release();
    SeqEntry** end = &set_->seq_set;
    while (*end) end = &(*end)->next;
    *end = member;
    auto* sequence = record_of<Bioseq>(member);
    ObjMgrConnect(OBJ_BIOSEQ, sequence, OBJ_BIOSEQSET, set_);
    return sequence;
  }

  // Takes over data and location. Features go to the end of the first table of the sequence, so
  // their item numbers follow the order of the calls. The location may be null or lie on another
  // sequence.
  static SeqFeat* add(Bioseq* to, uint8_t type, void* data, SeqLoc* location) {
    if (!to->annot) {
      to->annot = SeqAnnotNew();
      to->annot->type = ANNOT_FTABLE;
    }
    SeqFeat* feature = SeqFeatNew();
    feature->data.choice = type;
    feature->data.value.pointer_value = data;
    feature->location = location;
    SeqFeat* last = static_cast<SeqFeat*>(to->annot->data);
    while (last && last->next) last = last->next;
    if (last) {
      last->next = feature;
    } else {
      to->annot->data = feature;
    }
    return feature;
  }
  SeqFeat* gene(SeqLoc* location, const char* locus, const char* locus_tag = nullptr) const {
    GeneRef* data = GeneRefNew();
    data->locus = Qel_StringSave(locus);
    data->locus_tag = Qel_StringSave(locus_tag);
    return add(dna, SEQFEAT_GENE, data, location);
  }
  SeqFeat* rna(SeqLoc* location, uint8_t type) const {
    RnaRef* data = RnaRefNew();
    data->type = type;
    return add(dna, SEQFEAT_RNA, data, location);
  }
  SeqFeat* coding(SeqLoc* location, const char* product = nullptr) const {
    SeqFeat* feature = add(dna, SEQFEAT_CDREGION, CdRegionNew(), location);
    if (product) feature->product = whole_location(parse_id(product).get());
    return feature;
  }
  // The table of the sequence passed as protein holds the feature, but location alone says where
  // it lies; the two may differ.
  static SeqFeat* protein_name(Bioseq* protein, SeqLoc* location, const char* name,
                               uint8_t processed = PROT_NOT_SET) {
    ProtRef* data = ProtRefNew();
    data->name = ValNodeAddPointer(nullptr, 0, Qel_StringSave(name));
    data->processed = processed;
    return add(protein, SEQFEAT_PROT, data, location);
  }

  SeqEntry* top() const { return top_.get(); }
  // Afterwards the caller owns the record and top() is null, while dna and set() still point into
  // it.
  SeqEntry* release() { return top_.release(); }
  BioseqSet* set() const { return set_; }
  uint16_t entity() const { return ObjMgrGetEntityIDForChoice(top_.get()); }
  uint16_t index() const { return SeqMgrIndexFeatures(entity(), nullptr); }

  Bioseq* dna;

 private:
  OwnedEntry top_;
  BioseqSet* set_;
};

// Both ends belong to the interval and count from 0.
inline SeqLoc* on_dna(int32_t from, int32_t to, uint8_t strand = STRAND_PLUS) {
  return interval("lcl|dna", from, to, strand);
}
template <class... Parts>
SeqLoc* joined(Parts... parts) {
  // Without parts this is an empty mix.
  return several(SEQLOC_MIX, parts...).release();
}

}  // namespace quorl
