/*
 * Collects the sources of a sequence and hands them to the page as blocks. A Collector takes them
 * from descriptors and features, first of the sequence itself, then of its segments, or of the
 * coding nucleotides when a protein has none. Its set of items keeps one descriptor or feature
 * from giving two blocks. AddSourceFeatBlock then sorts by identity, merges where the job wants
 * it, sorts by place, and lets trim_focus cut the other stretches out of a focus. The second sort
 * has to come before trim_focus, which looks for the focus only at the front.
 */
#include "flatfile/source/sources.h"

#include <algorithm>
#include <set>
#include <tuple>
#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/features/collect.h"
#include "flatfile/header/locus.h"
#include "flatfile/items.h"
#include "objects/features/feature.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/regions.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

using Sources = std::vector<std::unique_ptr<FFSourceBlock>>;
using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

// Touching and overlapping intervals become one; add_feature copies this and changes only how
// nulls are treated.
constexpr LocationMerge kFused = {.fuse = true, .merge_overlaps = true};

// Joins the texts that make two sources equal, one to a line, so that comparing sources is
// comparing strings. A missing organism or text still gives its line, which keeps later lines from
// moving up. Modifiers count in the order they are stored: the same two in another order give
// another identity.
std::string identity_of(const BioSource& source, const char* comment) {
  std::string identity;
  const auto add = [&](std::string_view text) { (identity += text) += '\n'; };
  const OrgRef* organism = source.org;
  add(view(organism ? organism->taxname : nullptr));
  add(view(comment));
  for (const OrgMod& mod : each(organism && organism->orgname ? organism->orgname->mod : nullptr)) {
    add(std::to_string(mod.subtype));
    add(view(mod.subname));
  }
  // An empty line ends each list of varying length, so that a last modifier can't be read as a
  // first subsource.
  add("");
  for (const SubSource& sub : each(source.subtype)) {
    add(std::to_string(sub.subtype));
    add(view(sub.name));
  }
  add("");
  for (const ValNode& node : each(organism ? organism->db : nullptr)) {
    const auto* tag = record_of<Dbtag>(&node);
    add(view(tag ? tag->db : nullptr));
    add(number_text(tag ? tag->tag : nullptr));
  }
  return identity;
}

// One of three signs is enough: the origin, the organism's name or its division, the last two
// without regard to case. trim_focus leaves a synthetic focus whole.
bool is_synthetic(const BioSource& source) {
  if (source.origin == ORIGIN_SYNTHETIC) return true;
  const OrgRef* organism = source.org;
  return organism && (Qel_StringICmp(organism->taxname, "synthetic construct") == 0 ||
                      (organism->orgname && Qel_StringICmp(organism->orgname->div, "SYN") == 0));
}

// An interval whose ends are only known to lie in a range.
bool s_isFuzzyLoc(const SeqLoc& location) {
  if (location.choice != SEQLOC_INT) return false;
  const auto& interval = *record_of<SeqInt>(&location);
  return (interval.if_from && interval.if_from->choice == FUZZ_RANGE) ||
         (interval.if_to && interval.if_to->choice == FUZZ_RANGE);
}

class Collector {
 public:
  explicit Collector(FFWork& work) : work_(work) {}

  void GetSourcesOnBioseq(Bioseq* target, Bioseq* sequence, int32_t from, int32_t to);
  // Leaves the collector without its blocks, so empty() has to be asked before this.
  Sources take() { return std::move(sources_); }
  bool empty() const { return sources_.empty(); }

 private:
  // The parts of a sequence have the sources of the whole, too.
  bool has(const ItemRef& item) const { return items_.contains(item); }
  OwnedLocation place_of_descriptor(Bioseq* target, const Bioseq* sequence) const;
  FFSourceBlock& AddSource(const BioSource& source, const char* comment, const ItemRef& item);
  void add_feature(Bioseq* target, const SeqFeat& feature, const FeatureIndexContext& context);

  FFWork& work_;
  Sources sources_;
  std::set<ItemRef> items_;  // that they are made from
};

// Registers the item along with the block, so has() knows it from here on, even if the block ends
// up without a location. The reference stays good while sources_ grows, because the vector holds
// pointers and the blocks themselves don't move.
FFSourceBlock& Collector::AddSource(const BioSource& source, const char* comment,
                                    const ItemRef& item) {
  auto block = std::make_unique<FFSourceBlock>();
  block->item = item;
  items_.insert(item);
  block->is_focus = source.is_focus;
  block->is_synthetic = is_synthetic(source);
  block->identity = identity_of(source, comment);
  sources_.push_back(std::move(block));
  return *sources_.back();
}

// Where a source holds that a sequence has as a whole; null when nothing of that is shown.
OwnedLocation Collector::place_of_descriptor(Bioseq* target, const Bioseq* sequence) const {
  const FFJob& job = work_.job;
  // Without a chosen location, or for the page's own sequence, the whole stretch is mapped to the
  // target. What follows is for other sequences, such as segments, on a page that shows only a
  // stretch.
  if (!job.location || sequence == work_.bioseq) {
    const OwnedLocation whole = whole_stretch(job, sequence);
    return OwnedLocation(SeqLocMerge(target, whole.get(), nullptr, kFused));
  }
  if (work_.bioseq->mol == MOL_AA) return whole_stretch(job, work_.bioseq);  // that of its gene
  const OwnedLocation part(
      SeqLocIntNew(0, last_position(sequence), STRAND_PLUS, SeqIdFindBest(sequence->id, 0)));
  const OwnedLocation merged(SeqLocMerge(target, part.get(), nullptr, kFused));
  const OwnedLocation shown = merged ? in_shown_stretch(job, merged.get()) : nullptr;
  if (!shown) return nullptr;
  // Pieces are flattened to one plus interval from the lowest to the highest position: 10..19 and
  // 30..39 become 10..39.
  return OwnedLocation(SeqLocIntNew(SeqLocStart(shown.get()), SeqLocStop(shown.get()), STRAND_PLUS,
                                    SeqLocId(shown.get())));
}

void Collector::add_feature(Bioseq* target, const SeqFeat& feature,
                            const FeatureIndexContext& context) {
  const SeqLoc* location = feature.location;
  FFSourceBlock& block =
      AddSource(*record_of<BioSource>(feature.data), feature.comment, item_of(context));
  // Points, fuzzy ranges and locations without a single id are copied as they are; merging is kept
  // for the rest.
  if (location->choice == SEQLOC_PNT || s_isFuzzyLoc(*location) || !SeqLocId(location)) {
    block.location.reset(SeqLocCopy(location));
  } else {
    LocationMerge how = kFused;
    // Gaps written between the intervals have to survive the merge, so they are kept if the
    // location had them.
    how.nulls = LocationHasNullsBetween(location);
    bool partial5 = false, partial3 = false;
    // The partial ends are read before the merge and set again on its result, which is a new
    // location.
    CheckSeqLocForPartial(location, &partial5, &partial3);
    block.location.reset(SeqLocMerge(target, location, nullptr, how));
    if (block.location) SetSeqLocPartial(block.location.get(), partial5, partial3);
  }
  block.left = context.left;
  block.right = context.right;
  // A merge may give nothing; the block then stays, without a location but with the extremes of
  // the index.
  if (!work_.location() || !block.location) return;
  if (auto mapped = in_shown_stretch(work_.job, block.location.get())) {
    block.location = std::move(mapped);
    // From here on the block has the extremes of the whole shown stretch, not its own, so blocks
    // mapped this way can't be told apart by left and right.
    block.left = GetOffsetInBioseq(work_.location(), work_.parent, OFFSET_BIO_START);
    block.right = GetOffsetInBioseq(work_.location(), work_.parent, OFFSET_BIO_STOP);
  }
}

void Collector::GetSourcesOnBioseq(Bioseq* target, Bioseq* sequence, int32_t from, int32_t to) {
  const FFJob& job = work_.job;
  // A table gets no descriptors, only features, unless it is a dump.
  if (job.format != FLAT_TABLE || job.mode == FLATMODE_DUMP) {
    // The first descriptor met is the one that counts, except for a protein with a Swiss-Prot id,
    // which may have several.
    const bool takes_all = sequence->mol == MOL_AA && has_id_of(sequence, {SEQID_SWISSPROT});
    bool is_done = false;
    each_descriptor<BioSource>(sequence, DESCR_SOURCE,
                               [&](const BioSource& source, const ItemRef& item) {
                                 if (is_done) return;
                                 // Set before the tests below: if the first descriptor is already
                                 // known or has no place in the shown stretch, the next one isn't
                                 // tried in its stead.
                                 is_done = !takes_all;
                                 if (has(item)) return;
                                 OwnedLocation place = place_of_descriptor(target, sequence);
                                 if (!place && job.location) return;
                                 FFSourceBlock& block = AddSource(source, nullptr, item);
                                 block.location = std::move(place);
                                 // The left end keeps its default of 0, so a descriptor spans its
                                 // whole sequence.
                                 block.right = last_position(sequence);
                               });
  }
  if (work_.contig && !work_.contig_sources) return;
  const OwnedLocation range = stretch_of(work_.parent, from, to);
  for (const FeatureIndexContext& at : features_near(work_.parent, range.get(), SEQFEAT_BIOSRC)) {
    const SeqFeat& feature = *at.feature;
    // Intervals are pairs of numbers, so with two of them, {5, 20, 40, 60}, the last stop is at
    // index 3, which is 60. A feature belongs to the piece that holds this stop: it is skipped for
    // 0..49 and taken for 50..99. Without intervals the -1 lies before a range that begins at 0 or
    // later.
    const int32_t stop = at.interval_count > 0 ? at.intervals[2 * at.interval_count - 1] : -1;
    if (stop < from || stop > to || !feature.data.value.pointer_value || has(item_of(at))) continue;
    if (lies_in_shown_stretch(work_, feature.location)) add_feature(target, feature, at);
  }
}

bool is_descriptor(const FFSourceBlock& block) { return block.item.item_type == OBJ_SEQDESC; }

// Neighbours that say the same become one.
void merge_sources(const FFWork& work, Bioseq* target, Sources& sources) {
  const auto key = [](const auto& block) {
    // False sorts before true, so a focus leads, then equal identities stand together, with
    // descriptors before features. A merged block therefore keeps the item of the descriptor, and
    // still counts as one in the later sort and in trim_focus.
    return std::tuple(!block->is_focus, std::string_view(block->identity), !is_descriptor(*block),
                      block->left, block->right);
  };
  std::stable_sort(sources.begin(), sources.end(),
                   [&](const auto& a, const auto& b) { return key(a) < key(b); });
  // Other jobs keep equal neighbours apart, but they do get the sorted order.
  if (work.job.mode == FLATMODE_DUMP || !work.other_database_accession) return;
  Sources merged;
  for (auto& block : sources) {
    FFSourceBlock* last = merged.empty() ? nullptr : merged.back().get();
    // Touching is near enough: after a block that ends at 99, one that starts at 100 is merged (99
    // > 99 fails), while one that starts at 101 stays apart.
    if (!last || last->is_focus != block->is_focus || last->identity != block->identity ||
        block->left - 1 > last->right) {
      merged.push_back(std::move(block));
      continue;
    }
    OwnedLocation both(SeqLocMerge(target, last->location.get(), block->location.get(), kFused));
    // If the merge gives nothing the old location stays, though the extremes still widen.
    if (both) last->location = std::move(both);
    last->left = std::min(last->left, block->left);
    last->right = std::max(last->right, block->right);
  }
  sources = std::move(merged);
}

// The source that the record is about leaves the stretches of the others to them.
void trim_focus(const FFJob& job, Sources& sources) {
  if (sources.empty()) return;
  FFSourceBlock& focus = *sources.front();
  // Only a focus from a descriptor is cut, since it claims the whole sequence; one from a feature
  // has a stretch of its own.
  const bool is_trimmed = focus.is_focus && is_descriptor(focus) && !focus.is_synthetic;
  if (is_trimmed && focus.location) {
    // Works on a copy, because a focus that the others cover completely keeps its location
    // unchanged. For example, 0..999 with others at 0..99 and 500..599 leaves 100..499 and
    // 600..999, so left becomes 100 and right 999.
    OwnedLocation rest(SeqLocCopy(focus.location.get()));
    bool is_covered = false;
    for (size_t i = 1; i < sources.size() && !is_covered; ++i) {
      const SeqLoc* other = sources[i]->location.get();
      if (!other) continue;
      is_covered = SeqLocAinB(rest.get(), other) >= 0;
      if (!is_covered) rest.reset(SeqLocSubtract(rest.get(), other));
      is_covered |= !rest;
    }
    if (!is_covered) {
      focus.location = std::move(rest);
      focus.left = SeqLocStart(focus.location.get());
      focus.right = SeqLocStop(focus.location.get());
    }
  }
  // The size test keeps a record from losing its only source.
  if (!focus.location && job.has(ModeFlag::drop_empty_focus) && sources.size() > 1) {
    sources.erase(sources.begin());
  }
}

// A record without any source still tells what molecule it is.
void add_minimal_source(FFWork& work) {
  FFJob& job = work.job;
  Paragraph text = job.FFStartPrint(kFeatureLayout);
  const auto whole = whole_stretch(job, work.bioseq);
  const std::string location =
      FFFlatLoc(work.bioseq, whole.get(), work.style == FLATSTYLE_MASTER, &job.release_problem);
  text.add("source          ").add(location).add("\n");
  QualifierStarts starts;
  const auto add = [&](const char* name, const std::string& value) {
    // Noted before the slash is added, so each start points to the slash of its qualifier.
    starts.push_back(text.size());
    text.add("/").add(name).add("=\"").add(value).add("\"\n");
  };
  if (job.has(ModeFlag::unknown_organism)) add("organism", "unknown");
  if (const std::string type = molecule_type(work.bioseq); !type.empty()) add("mol_type", type);
  if (work.exchange()) {
    work.exchange()->AddFeatureToVqseq({"source", location, text.text(), starts, nullptr});
  }
  Asn2vqAddBlock(work, BLOCK_SOURCEFEAT, {}, text.FFEndPrint());
}

// The segment callback has one pointer for user data, so both references travel in this.
struct SegmentSources {
  FFWork& work;
  Collector& collector;
};

// A segment without an id, or whose sequence isn't found, is passed over and gives the same result
// as the others.
bool GetSourcesOnSeg(const SeqLoc* segment, SegmentIndexContext* context) {
  auto& data = *static_cast<SegmentSources*>(context->user_data);
  const SeqId* id = segment_id(segment);
  if (Bioseq* part = id ? BioseqFind(id) : nullptr) {
    data.collector.GetSourcesOnBioseq(data.work.target, part, context->offset,
                                      segment_end(*context));
  }
  return true;
}

}  // namespace

void AddSourceFeatBlock(FFWork& work) {
  Collector collector(work);
  Bioseq* target = work.bioseq;
  collector.GetSourcesOnBioseq(target, work.bioseq, work.from, work.to);
  if (work.bioseq->repr == REPR_SEG) {
    SegmentSources data = {work, collector};
    SeqMgrExploreSegments(work.bioseq, &data, GetSourcesOnSeg);
    // The segments were mapped to work.target, so merging has to use it too.
    target = work.target;
  }
  // A protein without sources takes those of its coding region, and the nucleotides become the
  // target for merging as well.
  if (collector.empty() && work.bioseq->mol == MOL_AA) {
    FeatureIndexContext context = {};
    const SeqFeat* coding_region = SeqMgrGetCDSgivenProduct(work.bioseq, &context);
    Bioseq* nucleotides = coding_region ? BioseqFindFromSeqLoc(coding_region->location) : nullptr;
    if (nucleotides) {
      target = nucleotides;
      collector.GetSourcesOnBioseq(target, nucleotides, context.left, context.right);
    }
  }
  Sources sources = collector.take();
  if (sources.empty()) {
    if (work.job.format != FLAT_TABLE) add_minimal_source(work);
    return;
  }
  merge_sources(work, target, sources);
  // In a shown stretch all have its extremes, so their places there decide.
  const auto place = [](const auto& block) {
    return std::tuple(!is_descriptor(*block), block->left, block->right,
                      SeqLocStart(block->location.get()));
  };
  // Stable, so descriptors with the same place keep the order of merge_sources, with the focus in
  // front.
  std::stable_sort(sources.begin(), sources.end(),
                   [&](const auto& a, const auto& b) { return place(a) < place(b); });
  trim_focus(work.job, sources);
  for (auto& block : sources) Asn2vqAddBlock(work, std::move(block));
}

}  // namespace quorl
