#include "flatfile/features/collect.h"

#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/features/select.h"
#include "flatfile/gap_features.h"
#include "flatfile/items.h"
#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/entity_ids.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/clock.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/sequence_makeup.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/product_mapping.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/record_cleanup.h"

namespace quorl {

namespace {

// After so many seconds without a feature the retrieval service looks at no more components, and
// after so many contigs of one project without any at no more of that.
constexpr int64_t kPatience = 25;
constexpr int32_t kProjectContigs = 50;

// The project of a whole-genome contig, by the first letters of its accession; empty for others.
std::string project_of(const SeqId* id) {
  if (id->choice != SEQID_KX) return "";
  const std::string name = accession_of_number(id->data.int_value);
  const std::string_view accession = std::string_view(name).substr(0, name.find('.'));
  const bool is_contig =
      accession.size() >= 12 &&
      (accession.starts_with("NZ_") || std::ranges::all_of(accession.substr(0, 4), is_letter));
  return is_contig ? std::string(accession.substr(0, 4)) : "";
}

bool lies_within(const FeatureIndexContext& context, int32_t position, int32_t from, int32_t to) {
  return context.interval_count == 0 || (position >= from && position <= to);
}

class Collector {
 public:
  explicit Collector(FFWork& work) : work_(work), from_(work.from), to_(work.to) {}

  void collect();

 private:
  struct LastFeature {
    const SeqFeat* feature = nullptr;
    const SeqAnnot* annot = nullptr;
    uint8_t subtype = 0;
    int32_t left = 0, right = 0;

    // Is it the same feature once more, from another annotation of the record?
    bool is_repeated_by(const SeqFeat& other, const FeatureIndexContext& context) const {
      return feature && subtype == context.subtype && left == context.left &&
             right == context.right &&
             (annot == context.annot ||
              (annot && context.annot && !annot->desc && !context.annot->desc)) &&
             AsnIoMemComp(feature, &other, SeqFeatAsnWrite);
    }
    void operator=(const FeatureIndexContext& context) {
      feature = context.feature;
      annot = context.annot;
      subtype = context.subtype;
      left = context.left;
      right = context.right;
    }
  };

  static bool GetFeatsOnBioseq(SeqFeat* feature, FeatureIndexContext* context) {
    auto& collector = *static_cast<Collector*>(context->user_data);
    collector.consider_gaps(context);
    collector.consider_joined(context);
    collector.consider(*feature, *context);
    return true;
  }
  static bool GetFeatsOnSeg(const SeqLoc*, SegmentIndexContext* context) {
    return static_cast<Collector*>(context->user_data)->collect_component(*context);
  }

  int32_t reach_of(const FeatureIndexContext& context) const;
  void consider(const SeqFeat& feature, const FeatureIndexContext& context,
                const GapFeature* gap = nullptr);
  void consider_joined(const FeatureIndexContext* next);
  void consider_gaps(const FeatureIndexContext* next);
  bool is_on_this_record(const SeqFeat& feature) const;
  bool names_parent(const SeqFeat& feature) const;
  Bioseq* product_of(const FeatureIndexContext& context) const;
  void GetFeatsOnCdsProduct(const FeatureIndexContext& coding_region, Bioseq* protein);
  void GetRemoteFeatsOnCdsProduct(const FeatureIndexContext& coding_region, Bioseq* protein);
  void DoImmediateRemoteFeatureFormat(SeqFeat& feature, Bioseq* protein,
                                      const ItemRef& coding_region);
  bool is_shown_with_product(const SeqFeat& feature, uint8_t subtype) const;
  bool codes_in_shown_stretch(const SeqFeat& coding_region, const SeqFeat& of_protein) const;
  void explore(Bioseq* sequence, const SeqLoc* location, bool backwards);
  void collect_components();
  bool collect_component(const SegmentIndexContext& context);
  void collect_for_protein();
  void collect_gene_of_transcript();
  void add(const FeatureIndexContext& context, Placement placement,
           const ItemRef& coding_region = {}, const GapFeature* gap = nullptr);

  FFWork& work_;
  int32_t from_, to_;  // of the sequence whose features are considered
  LastFeature last_;
  // Features on several sequences, of which this is the last. Those still to come, in reverse.
  std::vector<FeatureIndexContext> joined_;
  bool backwards_ = false;
  std::vector<const GapFeature*> gaps_;  // still to come, in reverse
  bool has_real_feature_ = false;        // one that isn't a gap
  int32_t reach_ = -1;                   // of a component's features: see SegmentWithFeatures
  int64_t started_ = 0;
  bool gave_up_ = false;  // on the features of segments
  struct Project {
    int32_t contigs = 0;
    bool has_features = false;
  };
  std::map<std::string, Project> projects_;
  std::vector<SegmentWithFeatures> for_next_page_;
};

void Collector::add(const FeatureIndexContext& context, Placement placement,
                    const ItemRef& coding_region, const GapFeature* gap) {
  auto block = std::make_unique<FFFeatBlock>(item_of(context));
  block->placement = placement;
  block->subtype = context.subtype;
  block->coding_region = coding_region;
  block->gap = gap;
  Asn2vqAddBlock(work_, std::move(block));
}

// A location on several records belongs to the one that holds its last part.
bool Collector::is_on_this_record(const SeqFeat& feature) const {
  if (has_id_of(work_.bioseq, {SEQID_EMBL, SEQID_DDBJ, SEQID_TPE, SEQID_TPD})) return true;
  const SeqLoc* last = last_part_on_page(feature.location);
  const SeqId* id = last ? SeqLocId(last) : nullptr;
  if (!id) return true;
  const Bioseq* sequence = BioseqFindCore(id);
  return sequence && (sequence == work_.parent || sequence == work_.bioseq);
}

bool Collector::names_parent(const SeqFeat& feature) const {
  if (!work_.job.has(ModeFlag::no_features_on_parent) || !SegHasParts(work_.parent)) return false;
  for (const SeqLoc& part : parts_of(feature.location)) {
    const SeqId* id = SeqLocId(&part);
    if (id && SeqIdIn(id, work_.parent->id)) return true;
  }
  return false;
}

// That of a far component's feature comes from the component's record.
Bioseq* Collector::product_of(const FeatureIndexContext& context) const {
  std::optional<EntityScope> its_record;
  if (context.entity_id != work_.job.entity_id) {
    its_record.emplace(ObjMgrGetData(context.entity_id));
  }
  return loaded_product(*context.feature);
}

// Pages that begin behind it don't show the feature. One of another record is on all pages.
int32_t Collector::reach_of(const FeatureIndexContext& context) const {
  if (context.entity_id != work_.job.entity_id || context.interval_count == 0) return INT32_MAX;
  return std::max(context.right, last_position(context.bioseq));
}

void Collector::consider(const SeqFeat& feature, const FeatureIndexContext& context,
                         const GapFeature* gap) {
  const uint8_t subtype = context.subtype;
  if (!is_wanted_kind(work_, feature, subtype)) return;
  reach_ = std::max(reach_, reach_of(context));
  const bool is_coding = feature.data.choice == SEQFEAT_CDREGION;
  const int32_t stop =
      context.interval_count > 0 ? context.intervals[2 * context.interval_count - 1] : 0;
  if (!lies_within(context, stop, from_, to_)) {
    if (!work_.is_part || context.left > to_ || context.right < from_) {
      Bioseq* protein = is_coding ? product_of(context) : nullptr;
      if (protein) GetFeatsOnCdsProduct(context, protein);
      return;
    }
  } else if (context.far_location && !is_on_this_record(feature)) {
    return;
  }
  if (!lies_in_shown_stretch(work_, feature.location) || last_.is_repeated_by(feature, context) ||
      !meets_requirements(work_, feature, subtype) || names_parent(feature)) {
    return;
  }
  last_ = context;
  has_real_feature_ |= !gap && (context.entity_id != work_.job.entity_id ||
                                context.item_id <= static_cast<uint32_t>(work_.feature_count));
  add(context, Placement::own, {}, gap);

  Bioseq* product = is_coding || subtype == FEATDEF_MRNA ? product_of(context) : nullptr;
  if (!product) return;
  if (subtype == FEATDEF_MRNA) {
    FeatureIndexContext coding = {};
    if (work_.genprod_coding && is_nucleotide(work_.bioseq->mol) && is_nucleotide(product->mol) &&
        SeqMgrGetNextFeature(product, nullptr, SEQFEAT_CDREGION, 0, &coding)) {
      add(coding, Placement::transcript_on_genome);
    }
  } else if (work_.job.format != FLAT_TABLE && product->mol == MOL_AA) {
    Bioseq* parent = SeqMgrGetParentOfPart(product, nullptr);
    GetFeatsOnCdsProduct(context, parent ? parent : product);
    GetRemoteFeatsOnCdsProduct(context, parent ? parent : product);
  }
}

// Those that stand before the next of the others; for null the rest.
void Collector::consider_joined(const FeatureIndexContext* next) {
  while (!joined_.empty()) {
    const FeatureIndexContext at = joined_.back();
    if (next && (backwards_ ? at.right <= next->right : at.left >= next->left)) return;
    joined_.pop_back();
    consider(*at.feature, at);
  }
}

// The same for gaps, unless the record tells of them itself.
void Collector::consider_gaps(const FeatureIndexContext* next) {
  while (!gaps_.empty()) {
    const GapFeature& gap = *gaps_.back();
    const bool is_told = next && gap.is_told_by(*next);
    if (next && !is_told && !gap.stands_before(*next, backwards_)) return;
    gaps_.pop_back();
    if (is_told) continue;
    const FeatureIndexContext at = gap.context();
    consider_joined(&at);
    consider(*gap.feature, at, &gap);
  }
}

bool Collector::is_shown_with_product(const SeqFeat& feature, uint8_t subtype) const {
  switch (subtype) {
    case FEATDEF_REGION:
      if (work_.hides(FLATHIDE_DOMAINS) && IsPELMAX(feature)) return false;
      [[fallthrough]];
    case FEATDEF_BOND:
    case FEATDEF_SITE:
      return !work_.hides(FLATHIDE_SITES);
    case FEATDEF_PREPROTEIN:
    case FEATDEF_MAT_PEPTIDE_AA:
    case FEATDEF_SIG_PEPTIDE_AA:
    case FEATDEF_TRANSIT_PEPTIDE_AA:
      return true;
    default:
      return false;
  }
}

bool Collector::codes_in_shown_stretch(const SeqFeat& coding_region,
                                       const SeqFeat& of_protein) const {
  if (!work_.location()) return true;
  const Owned<SeqLoc, SeqLocFree> on_nucleotides(
      aaFeatLoc_to_dnaFeatLoc(&coding_region, of_protein.location));
  return on_nucleotides && lies_in_shown_stretch(work_, on_nucleotides.get());
}

// Sites and peptides of a protein are shown on the nucleotides, too.
void Collector::GetFeatsOnCdsProduct(const FeatureIndexContext& coding_region, Bioseq* protein) {
  if (protein->mol != MOL_AA || work_.hides(FLATHIDE_PRODUCT_FEATURES)) return;
  // The index knows one coding region of each protein, but a genome with its transcripts has two.
  const SeqFeat* coding = coding_region.feature;
  const bool is_indexed = SeqMgrGetCDSgivenProduct(protein, nullptr) == coding &&
                          BioseqFindFromSeqLoc(coding->location) == coding_region.bioseq;
  LastFeature last;
  for (const FeatureIndexContext& at : features_on(protein)) {
    if (!is_shown_with_product(*at.feature, at.subtype)) continue;
    const int32_t stop =
        is_indexed ? at.dna_stop
                   : stop_on_nucleotides(coding, coding_region.bioseq, at.feature->location);
    if (stop < from_ || stop > to_) continue;
    const bool is_repeated = last.is_repeated_by(*at.feature, at);
    last = at;
    if (is_repeated || !codes_in_shown_stretch(*coding, *at.feature)) continue;
    add(at, Placement::from_protein, item_of(coding_region));
  }
}

// Those that the caller fetches for the protein. They go again at once, so their texts are kept.
void Collector::GetRemoteFeatsOnCdsProduct(const FeatureIndexContext& coding_region,
                                           Bioseq* protein) {
  FFJob& job = work_.job;
  const int32_t number = kx_number(protein->id);
  if (!job.fetch_annotations || number <= 0 || protein->mol != MOL_AA ||
      work_.hides(FLATHIDE_PRODUCT_FEATURES)) {
    return;
  }
  ValNode* fetched = job.fetch_annotations(number, job.fetch_data);
  for (const ValNode& holder : each(fetched)) {
    each_feature(record_of<Bioseq>(&holder)->annot, [&](SeqFeat& feature) {
      CleanUpSeqFeat(&feature);
      if (is_shown_with_product(feature, FindFeatDefType(&feature)) &&
          codes_in_shown_stretch(*coding_region.feature, feature)) {
        DoImmediateRemoteFeatureFormat(feature, protein, item_of(coding_region));
      }
    });
  }
  job.release_fetched(fetched);
}

void Collector::DoImmediateRemoteFeatureFormat(SeqFeat& feature, Bioseq* protein,
                                               const ItemRef& coding_region) {
  FeatureIndexContext context = {};
  context.feature = &feature;
  context.bioseq = protein;
  context.subtype = FindFeatDefType(&feature);
  auto block = std::make_unique<FFFeatBlock>(ItemRef{0, OBJ_SEQFEAT, 0});
  block->placement = Placement::from_protein;
  block->subtype = context.subtype;
  block->coding_region = coding_region;
  block->text = FormatFeatureBlockEx(work_.job, *work_.section, *block, feature, context);
  if (!block->text.empty()) Asn2vqAddBlock(work_, std::move(block));
}

void Collector::explore(Bioseq* sequence, const SeqLoc* location, bool backwards) {
  last_ = LastFeature();
  backwards_ = backwards;
  // A table has no way to name other sequences.
  if (work_.job.format != FLAT_TABLE) joined_ = joined_features_on(sequence, backwards);
  std::ranges::reverse(joined_);
  const auto& gaps = work_.section->gaps.emplace_back(work_.job.MakeGapFeats(sequence, location));
  for (const GapFeature& gap : gaps) gaps_.push_back(&gap);
  if (!backwards) std::ranges::reverse(gaps_);
  (backwards ? SeqMgrExploreFeaturesRev : SeqMgrExploreFeatures)(sequence, this, GetFeatsOnBioseq,
                                                                 location, nullptr, nullptr);
  consider_gaps(nullptr);
  consider_joined(nullptr);
}

void Collector::collect_components() {
  if (work_.parent->repr != REPR_SEG && work_.parent->repr != REPR_DELTA) return;
  started_ = Qel_GetSecs();
  projects_.clear();
  auto& known = work_.with_features;
  if (known.whole == work_.parent) {
    for (const auto& [segment, reach] : known.segments) {
      if (reach >= from_ && !collect_component(segment)) break;
    }
    return;
  }
  SeqMgrExploreSegments(work_.parent, this, GetFeatsOnSeg);
  // A fetched record can make place for the next one.
  const bool stays = work_.parent->index.entity_id == work_.job.entity_id;
  if (stays && !gave_up_) known = {work_.parent, std::move(for_next_page_)};
}

bool Collector::collect_component(const SegmentIndexContext& context) {
  const SeqLoc& segment = *context.location;
  if (const SeqLoc* shown = work_.location()) {
    const int32_t start = GetOffsetInBioseq(shown, work_.parent, OFFSET_LEFT_END);
    const int32_t stop = GetOffsetInBioseq(shown, work_.parent, OFFSET_RIGHT_END);
    if (context.offset > stop || segment_end(context) < start) return true;
  }
  const SeqId* id = segment_id(&segment);
  if (!id) return true;
  Project* project = nullptr;
  if (work_.job.mode == FLATMODE_SERVICE) {
    if (const std::string name = project_of(id); !name.empty()) project = &projects_[name];
    if (project) for_next_page_.push_back({context, INT32_MAX});  // each page counts them anew
    if (project && ++project->contigs > kProjectContigs && !project->has_features) return true;
    gave_up_ = !has_real_feature_ && Qel_GetSecs() - started_ > kPatience;
    if (gave_up_) return false;
  }
  const Owned<Bioseq, BioseqUnlock> component(BioseqLockById(id));
  if (!component) return true;
  if (component->index.entity_id != work_.job.entity_id) {
    index_features_once(component.get());
    from_ = 0;
    to_ = last_position(component.get());
  }
  const int32_t blocks_before = work_.job.block_count;
  reach_ = -1;
  explore(component.get(), &segment, SeqLocStrand(&segment) == STRAND_MINUS);
  if (project) {
    project->has_features |= work_.job.block_count > blocks_before;
  } else if (reach_ >= 0) {
    for_next_page_.push_back({context, reach_});
  }
  from_ = work_.from;
  to_ = work_.to;
  return true;
}

// The page of a protein ends with what codes for it, and with the protein that it was cut from.
void Collector::collect_for_protein() {
  FeatureIndexContext context = {};
  if (const SeqFeat* coding = SeqMgrGetCDSgivenProduct(work_.parent, &context)) {
    const IndexBlock& own = coding->index;
    if (context.item_id == 0) joined_feature_at(own.entity_id, own.item_id, &context);
    add(context, Placement::coding_on_protein);
  }
  const bool wanted =
      !work_.job.has(ModeFlag::no_protein_ids) || has_id_of(work_.parent, {SEQID_OTHER});
  if (wanted && SeqMgrGetPROTgivenProduct(work_.parent, &context)) {
    add(context, Placement::protein_on_itself);
  }
}

void Collector::collect_gene_of_transcript() {
  const auto info = first_descriptor<MolInfo>(work_.parent, DESCR_MOLINFO);
  if (!info || info->biomol != BIOMOL_MRNA) return;
  const SeqFeat* transcript = SeqMgrGetRNAgivenProduct(work_.parent, nullptr);
  FeatureIndexContext context = {};
  if (transcript && SeqMgrGetOverlappingGene(transcript->location, &context)) {
    add(context, Placement::gene_on_transcript);
  }
}

void Collector::collect() {
  if (work_.genprod_gene && is_nucleotide(work_.parent->mol)) collect_gene_of_transcript();
  const FarFeatures order = work_.far_features;
  if (order == FarFeatures::far_first) collect_components();
  if (order != FarFeatures::far_first || !has_real_feature_) {
    const SeqLoc* shown = work_.location();
    const bool is_part = !shown && (from_ > 0 || to_ < last_position(work_.parent));
    const auto part = is_part ? stretch_of(work_.parent, from_, to_) : nullptr;
    explore(work_.parent, part ? part.get() : shown, shown && SeqLocStrand(shown) == STRAND_MINUS);
  }
  if (work_.job.format == FLAT_PELGRITH && work_.parent->mol == MOL_AA) collect_for_protein();
  if (order == FarFeatures::both || (order == FarFeatures::near_first && !has_real_feature_)) {
    collect_components();
  }
}

}  // namespace

SeqId* SeqLocIdForProduct(const SeqLoc* product) {
  if (!product) return nullptr;
  if (SeqId* id = SeqLocId(product)) return id;
  for (const SeqLoc& part : parts_of(product)) {
    if (SeqId* id = SeqLocId(&part)) return id;
  }
  return nullptr;
}

Bioseq* loaded_product(const SeqFeat& feature) {
  const SeqId* id = SeqLocIdForProduct(feature.product);
  return id ? BioseqFind(id) : nullptr;
}

void AddFeatHeaderBlock(FFWork& work) {
  const FFJob& job = work.job;
  add_anchor(work, "feature");
  auto block = std::make_unique<FFBlock>(BLOCK_FEATHEADER);
  if (job.format != FLAT_TABLE) {
    Paragraph text = job.FFStartPrint({.label = "FEATURES",
                                       .column = 21,
                                       .continuation = 21,
                                       .code = "FH",
                                       .embl_continuation = 0});
    if (is_embl_style(job.format)) text.add("Key             ");
    text.add("Location/Qualifiers");
    if (is_embl_style(job.format)) text.add("\n\n");
    block->text = text.FFEndPrint();
  }
  Asn2vqAddBlock(work, std::move(block));
}

void AddFeatureBlock(FFWork& work) { Collector(work).collect(); }

}  // namespace quorl
