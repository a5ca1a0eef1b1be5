#include "seqaccess/titles/unindexed_features.h"

#include <algorithm>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "objects/entry.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "objects/location.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/locations/strands.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

bool lies_on(const SeqLoc* location, const Bioseq* sequence) {
  return location && BioseqMatch(sequence, SeqLocId(location));
}

const SeqFeat* GetLongestProtFeat(SeqAnnot* annotations, const Bioseq* protein) {
  const SeqFeat* longest = nullptr;
  int32_t length = 0;
  each_feature(annotations, [&](const SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_PROT || !lies_on(feature.location, protein)) return;
    const int32_t covered = SeqLocLen(feature.location);
    if (covered <= length) return;
    longest = &feature;
    length = covered;
  });
  return longest;
}

const BioseqSet* set_of_parts(const IndexBlock& index) {
  const BioseqSet* set = set_around(index);
  const bool holds_parts = set && (set->class_ == SETCLASS_PARTS || set->class_ == SETCLASS_SEGSET);
  return holds_parts ? set : nullptr;
}

std::string in_capitals(const char* text) {
  std::string capitals = text;
  std::ranges::transform(capitals, capitals.begin(), to_upper);
  return capitals;
}

std::string text_of(const ObjectId* id) {
  if (!id) return "";
  return id->str ? in_capitals(id->str) : std::to_string(id->id);
}

// Identifiers that match have at least one of these in common.
std::vector<std::string> keys_of(const SeqId& id) {
  if (is_text_seqid(id.choice)) {
    const auto* text = record_of<TextSeqId>(&id);
    std::vector<std::string> keys;
    if (text && text->accession) keys.push_back("a" + in_capitals(text->accession));
    if (text && text->name) keys.push_back("n" + in_capitals(text->name));
    return keys;
  }
  const std::string kind = std::to_string(id.choice) + " ";
  if (id.choice == SEQID_KX) return {kind + std::to_string(id.data.int_value)};
  if (id.choice == SEQID_LOCAL) return {kind + text_of(record_of<ObjectId>(&id))};
  if (id.choice == SEQID_GENERAL && id.data.pointer_value) {
    return {kind + text_of(record_of<Dbtag>(&id)->tag)};
  }
  return {kind};
}

// The coding regions of an entry by their products, and its genes by their places.
class CodingFeatures {
 public:
  explicit CodingFeatures(SeqEntry* entry) : entry_(entry) {
    each_feature_in(entry, [this](const SeqFeat& feature) {
      if (feature.data.choice == SEQFEAT_GENE) add_gene(feature);
      const bool is_coding = feature.data.choice == SEQFEAT_CDREGION;
      const SeqId* product = is_coding ? SeqLocId(feature.product) : nullptr;
      if (!product) return;
      codings_.push_back(&feature);
      for (const std::string& key : keys_of(*product)) {
        by_product_[key].push_back(codings_.size() - 1);
      }
    });
    std::ranges::sort(intervals_, {}, &Interval::from);
    int32_t farthest = -1;
    for (Interval& interval : intervals_) {
      interval.farthest = farthest = std::max(farthest, interval.to);
    }
  }
  const SeqEntry* entry() const { return entry_; }

  const SeqFeat* coding_region_of(const Bioseq* protein) const {
    size_t first = codings_.size();
    for (const SeqId& id : each(protein->id)) {
      for (const std::string& key : keys_of(id)) {
        const auto found = by_product_.find(key);
        if (found == by_product_.end()) continue;
        for (const size_t place : found->second) {
          if (place >= first) break;
          if (lies_on(codings_[place]->product, protein)) first = place;
        }
      }
    }
    return first < codings_.size() ? codings_[first] : nullptr;
  }

  // The genes that can contain the location, in their order.
  std::vector<const SeqFeat*> genes_around(const SeqLoc* location) const {
    const SeqLoc* part = SeqLocFindNext(location, nullptr);
    if (!part || part->choice != SEQLOC_INT) return genes_;
    const int32_t start = record_of<SeqInt>(part)->from;
    std::vector<size_t> places = others_;
    auto at = std::ranges::upper_bound(intervals_, start, {}, &Interval::from);
    while (at != intervals_.begin() && (--at)->farthest >= start) {
      if (at->to >= start) places.push_back(at->gene);
    }
    std::ranges::sort(places);
    std::vector<const SeqFeat*> found;
    for (const size_t place : places) found.push_back(genes_[place]);
    return found;
  }

 private:
  struct Interval {
    int32_t from, to;
    size_t gene;
    int32_t farthest = 0;  // end of this one and all before
  };

  void add_gene(const SeqFeat& gene) {
    genes_.push_back(&gene);
    if (gene.location && gene.location->choice == SEQLOC_INT) {
      const auto* interval = record_of<SeqInt>(gene.location);
      intervals_.push_back({interval->from, interval->to, genes_.size() - 1});
    } else {
      others_.push_back(genes_.size() - 1);
    }
  }

  const SeqEntry* const entry_;
  std::vector<const SeqFeat*> codings_, genes_;  // in the order of the record
  std::unordered_map<std::string, std::vector<size_t>> by_product_;
  std::vector<Interval> intervals_;  // of genes, by their start
  std::vector<size_t> others_;       // genes that are no single interval
};

thread_local bool remembers = false;
thread_local std::optional<CodingFeatures> remembered;

const CodingFeatures* remembered_of(SeqEntry* entry) {
  if (!remembers || !entry) return nullptr;
  if (!remembered || remembered->entry() != entry) remembered.emplace(entry);
  return &*remembered;
}

}  // namespace

RememberedFeatures::RememberedFeatures() { remembers = true; }
RememberedFeatures::~RememberedFeatures() {
  remembers = false;
  remembered.reset();
}

const SeqFeat* GetLongestProteinUnindexed(const Bioseq* protein) {
  const SeqFeat* longest = GetLongestProtFeat(protein->annot, protein);
  const BioseqSet* set = set_of_parts(protein->index);
  for (; set && !longest; set = set_of_parts(set->index)) {
    longest = GetLongestProtFeat(set->annot, protein);
  }
  return longest;
}

const SeqFeat* GatherProtCDS(const Bioseq* protein) {
  SeqEntry* entry = top_entry_of(protein);
  if (const CodingFeatures* known = remembered_of(entry)) return known->coding_region_of(protein);
  return find_feature_in(entry, [protein](const SeqFeat& feature) {
    return feature.data.choice == SEQFEAT_CDREGION && lies_on(feature.product, protein);
  });
}

const SeqFeat* GetBestGeneUnindexed(const SeqLoc* location, SeqEntry* entry) {
  const SeqFeat* best = nullptr;
  int32_t least = INT32_MAX;
  const uint8_t strand = SeqLocStrand(location);
  const auto compare = [&](const SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_GENE) return;
    if (!StrandsMatch(SeqLocStrand(feature.location), strand)) return;
    const int32_t difference = SeqLocAinB(location, feature.location);
    if (difference < 0 || difference >= least) return;
    best = &feature;
    least = difference;
  };
  if (const CodingFeatures* known = remembered_of(entry)) {
    for (const SeqFeat* gene : known->genes_around(location)) compare(*gene);
  } else {
    each_feature_in(entry, compare);
  }
  return best;
}

}  // namespace quorl
