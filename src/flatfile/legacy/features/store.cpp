/*
 * Gathers the features that belong to an entry's sequence and sorts them into the lists of
 * OrganizeFeat. GetSeqFeat gives each entry with a sequence its own FeatureCollector, whose
 * consider() chooses a list by the kind of feature and whose move_to_page() maps the location to
 * what is printed. SortOrganizeFeat() comes last: it sorts, marks copies, finds the genes and
 * hands the store over, after which the collector is used up. Maps take the same way, but from
 * their own chain of features instead of the index.
 */
#include "flatfile/legacy/features/store.h"

#include <algorithm>
#include <set>
#include <span>
#include <unordered_map>
#include <utility>

#include "flatfile/items.h"
#include "flatfile/legacy/features/conversion.h"
#include "flatfile/legacy/features/genes.h"
#include "flatfile/legacy/features/protein_features.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/text/flat_text.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "seqaccess/features/ranges.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/gather/loc_remap.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

// Does the accession belong to the European database?
bool is_embl(std::string_view accession) {
  if (accession.size() < 2) return false;
  // A digit in second place means a prefix of one letter: "X00001" is decided by its "X", whereas
  // "AJ000001" needs both letters and "AF000001" is in neither list.
  if (is_digit(accession[1]))
    return std::string_view("AFVXYZ").find(accession[0]) != std::string_view::npos;
  constexpr std::string_view kPrefixes[] = {"AJ", "AL", "AM", "AN", "AX"};
  return std::ranges::find(kPrefixes, accession.substr(0, 2)) != std::end(kPrefixes);
}

// Where features at one place stand.
int rank_of(const SeqFeat& feature) {
  // Lower goes first. With the same start an RNA (1) stands before a gene (2), and the gene before
  // its coding region (3).
  switch (feature.data.choice) {
    case 0:
      return 0;
    case SEQFEAT_RNA:
      return 1;
    case SEQFEAT_GENE:
      return 2;
    case SEQFEAT_CDREGION:
      return 3;
    case SEQFEAT_ORG:
    case SEQFEAT_PROT:
      return 5;
    default:
      return 6;
  }
}

int CompareSfpForHeap(const SortStruct& a, const SortStruct& b) {
  // The start decides, and the rank matters only for equal starts: a coding region at 10 precedes
  // a gene at 20. A negative result puts a first.
  if (a.start != b.start) return a.start < b.start ? -1 : 1;
  return rank_of(*a.feature) - rank_of(*b.feature);
}

// Kinds of which a record may hold copies that mean nothing.
bool may_be_copied(const SeqFeat& feature) {
  return feature.data.choice == SEQFEAT_IMP ||
         (feature.data.choice == SEQFEAT_REGION && feature.dbxref);
}

// Compares the features as they would be written out, so two separate records with equal content
// match.
bool FeatMatch(const SeqFeat& a, const SeqFeat& b) { return AsnIoMemComp(&a, &b, SeqFeatAsnWrite); }

// The first of several equal features goes into the table and stays unmarked; later ones are
// flagged but remain in the list. The hash spares most of the full comparisons, and FeatMatch
// still has to confirm, because different features can share a hash.
void mark_copies(std::span<SortStruct> at_one_place) {
  std::unordered_multimap<uint32_t, const SeqFeat*> known;  // by their hashes
  for (SortStruct& one : at_one_place) {
    if (!may_be_copied(*one.feature)) continue;
    const uint32_t hash = AsnIoHash(one.feature, SeqFeatAsnWrite);
    const auto [first, last] = known.equal_range(hash);
    one.duplicate = std::any_of(
        first, last, [&](const auto& other) { return FeatMatch(*one.feature, *other.second); });
    if (!one.duplicate) known.emplace(hash, one.feature);
  }
}

// Needs a list that is sorted by start, as it looks for copies only within a run of equal starts.
// Starts of 5, 5 and 9 give one run of two to compare and a single feature that is passed over.
void UniqueFeat(FeatureList& features) {
  for (auto first = features.begin(); first != features.end();) {
    const auto last = std::find_if(first, features.end(), [&](const SortStruct& other) {
      return other.start != first->start;
    });
    if (last - first > 1) mark_copies({first, last});
    first = last;
  }
}

class FeatureCollector {
 public:
  FeatureCollector(Awp& run, VQEntry& entry)
      : run_(run),
        sequence_(entry.sequence),
        store_(std::make_unique<OrganizeFeat>()),
        id_(SeqIdFindBest(sequence_->id, 0)) {
    // An identifier of the kind SEQID_OTHER turns the loose match off, whatever the run asks for.
    store_->loose_gene_match = run.loose_gene_match && !has_id_of(sequence_, {SEQID_OTHER});
    // Whether features that reach beyond the end of the sequence are printed nonetheless;
    // consider() has the test.
    keeps_overhanging_ = is_embl(entry.accession) || !run.feature_filter || run.location;
  }

  void collect_sequence() {
    const auto consider_all = [&](Bioseq* sequence) {
      each_feature_on(sequence, [&](SeqFeat& feature, const FeatureIndexContext& context) {
        consider(feature, context);
      });
    };
    consider_all(sequence_);
    // The index knows the features of segments on the whole, but not those of other parts.
    if (run_.whole_view && run_.features_from_parts) {
      // Begins with the sequence itself, so that neither it nor a part that occurs in several
      // pieces is visited twice.
      std::set<Bioseq*> parts = {sequence_};
      for (const DeltaSeq& piece : each(sequence_delta_parts(sequence_))) {
        const SeqId* id = piece.choice == DELTA_LOC ? SeqLocId(record_of<SeqLoc>(&piece)) : nullptr;
        Bioseq* part = id ? BioseqFind(id) : nullptr;
        if (part && parts.insert(part).second) consider_all(part);
      }
    }
    FeatureIndexContext context;
    if (is_protein_layout(run_)) {
      if (SeqFeat* region = SeqMgrGetCDSgivenProduct(sequence_, &context)) {
        // The coding region lies on the nucleotides, so its own start means nothing on this page;
        // 0 puts it at the beginning. For a printed stretch its product, which is this protein, is
        // mapped in place of its location.
        SortStruct stored = placed(*region, item_of(context), 0);
        if (run_.location) stored.mapped_location = on_page(region->product);
        put(store_->main, std::move(stored));
      }
    } else {
      add_gene_of_transcript();
    }
  }

  // Takes the chain as it is: no choice of lists, no mapping to the page and no item reference,
  // with the start read from the feature's own location.
  void collect_chain(SeqFeat* features) {
    for (SeqFeat& feature : each(features)) {
      put(store_->main, placed(feature, {}, SeqLocStart(feature.location)));
    }
  }

  std::unique_ptr<OrganizeFeat> SortOrganizeFeat() {
    FeatureList* const lists[] = {&store_->main,      &store_->comments, &store_->genes,
                                  &store_->organisms, &store_->sites,    &store_->sources};
    for (FeatureList* list : lists) heap_sort(*list, CompareSfpForHeap);
    // Both this step and the search for genes come after sorting; UniqueFeat sees copies only when
    // they stand together.
    UniqueFeat(store_->main);
    for (SortStruct& feature : store_->main) find_gene(run_, *store_, feature);
    if (run_.error_messages) UniqueGeneName(*store_);
    return std::move(store_);
  }

 private:
  static SortStruct placed(const SeqFeat& feature, const ItemRef& item, int32_t start) {
    SortStruct stored;
    // Borrowed from the record. Callers that create the feature themselves also have to hand it to
    // stored.made, or it would be freed too early.
    stored.feature = &feature;
    stored.item = item;
    stored.start = start;
    return stored;
  }
  static void put(FeatureList& list, SortStruct feature) { list.push_back(std::move(feature)); }

  // Does the location name others than the sequence, which are its parts?
  bool lies_on_part(const SeqLoc* location) const {
    // One part on the sequence itself is enough for false, so a location that mixes both is
    // treated as lying on the sequence.
    for (const SeqLoc& part : parts_of(location)) {
      const SeqId* id = SeqLocId(&part);
      if (id && SeqIdIn(id, sequence_->id)) return false;
    }
    return true;
  }

  // The location on the page: that of the whole sequence, or of the stretch that is printed.
  OwnedLocation on_page(const SeqLoc* location) const {
    // Maps in up to two steps, from a part to the whole sequence and from there to the printed
    // stretch. Null means that nothing of it is on the page, but also that neither step was
    // needed; move_to_page() rules out the second case for the feature itself before it calls
    // this.
    OwnedLocation mapped;
    if (lies_on_part(location)) {
      const OwnedLocation whole(whole_location(id_));
      mapped.reset(SeqLocReMapEx(id_, whole.get(), location, 0, false, true));
      // The second step starts from the result of the first; mapped stays the owner until the
      // return.
      location = mapped.get();
    }
    if (!run_.location || !location) return mapped;
    OwnedLocation shown(SeqLocReMapEx(id_, run_.location, location, 0, false, false));
    // On the minus strand the stretch is read backwards, so the left end of the feature becomes
    // the right one and its partial marks have to change sides.
    if (shown && is_minus(SeqLocStrand(run_.location))) {
      turn_partial_ends(shown.get(), location, run_.location);
    }
    return shown;
  }

  // Moves a feature to where it is printed; false when that is nowhere.
  bool move_to_page(SortStruct& stored) const {
    const SeqFeat& feature = *stored.feature;
    // With the whole sequence printed and the feature on it, its own location serves, and
    // mapped_location stays null.
    if (!run_.location && !lies_on_part(feature.location)) return true;
    stored.mapped_location = on_page(feature.location);
    if (!stored.mapped_location) return false;
    stored.start = SeqLocStart(stored.mapped_location.get());
    const auto map_extra = [&](const SeqLoc* location) {
      // A location that maps nowhere still adds an entry, a null one, so that the entries after it
      // keep their place in the order of the code breaks.
      if (location) stored.extra_locations.push_back(on_page(location));
    };
    if (feature.data.choice == SEQFEAT_CDREGION) {
      const auto* region = record_of<CdRegion>(feature.data);
      for (const CodeBreak& exception : each(region->code_break)) map_extra(exception.loc);
    } else if (feature.data.choice == SEQFEAT_RNA) {
      const auto* rna = record_of<RnaRef>(feature.data);
      if (rna->ext.choice == RNAEXT_TRNA) map_extra(record_of<TrnaExt>(rna->ext)->anticodon);
    }
    return true;
  }

  void consider(const SeqFeat& feature, const FeatureIndexContext& context) {
    if (lies_on_part(feature.location) && !(run_.whole_view && run_.features_from_parts)) return;
    // Positions count from 0: on 1000 bases the last is 999, so a right end of 1000 lies outside.
    const bool overhangs = context.right >= sequence_->length && !keeps_overhanging_;
    const uint8_t kind = feature.data.choice;
    // Genes and coding regions go on although they overhang: the gene may be needed by other
    // features, and the coding region leads to protein features that can lie inside.
    if (overhangs && kind != SEQFEAT_GENE && kind != SEQFEAT_CDREGION) return;
    // What crosses the origin of a circle stands where it begins.
    const int32_t start = context.left + (context.left < 0 ? sequence_->length : 0);
    const auto store_in = [&](FeatureList& list) {
      // Made anew for each list, because a feature can go to two lists and each entry owns its
      // mapped location.
      SortStruct added = placed(feature, item_of(context), start);
      if (move_to_page(added)) put(list, std::move(added));
    };
    switch (kind) {
      case SEQFEAT_GENE:
        store_in(store_->genes);
        if (run_.show_gene && !overhangs) store_in(store_->main);
        return;
      case SEQFEAT_ORG:
        return store_in(store_->organisms);
      case SEQFEAT_CDREGION:
        if (!overhangs) store_in(store_->main);
        return add_protein_features(feature);
      case SEQFEAT_PUB:
      case SEQFEAT_RSITE:
        return;
      case SEQFEAT_SEQ:
        // Those to records of the three databases are secondary accessions.
        return store_in(CheckXrefFeat(*sequence_, feature) ? store_->main
                                                           : store_->cross_references);
      case SEQFEAT_IMP:
        return consider_import(feature, store_in);
      case SEQFEAT_COMMENT:
        if (!feature.comment) return;
        return store_in(is_about_all(feature) ? store_->comments : store_->main);
      case SEQFEAT_BIOSRC:
        // The separate list lets the main source leave out the stretches that these cover; the
        // entry in main is the one that is printed.
        store_in(store_->biological_sources);
        return store_in(store_->main);
      default:
        return store_in(store_->main);
    }
  }

  template <class Store>
  void consider_import(const SeqFeat& feature, const Store& store_in) {
    const std::string_view key = view(record_of<ImpFeat>(feature.data)->key);
    if (key == "source") {
      // The first one over the full length is kept. Further ones, and those over a part, are
      // stored nowhere.
      if (store_->sources.empty() && is_about_all(feature)) store_in(store_->sources);
    } else if (key == "Site-ref") {
      if (!feature.cit) store_in(store_->sites);
    } else {
      store_in(store_->main);
    }
  }

  bool is_about_all(const SeqFeat& feature) const {
    // Goes by length alone, and is false for an empty sequence, which would otherwise match an
    // empty location.
    return sequence_->length > 0 && SeqLocLen(feature.location) == sequence_->length;
  }

  // A protein's peptides, sites and regions, on the nucleotides.
  void add_protein_features(const SeqFeat& coding_region) {
    if (is_protein_layout(run_) || !coding_region.product) return;
    const SeqId* id = SeqLocId(coding_region.product);
    Bioseq* protein = id ? BioseqFind(id) : nullptr;
    if (!protein || !SeqMgrGetBestProteinFeature(protein, nullptr)) return;
    for (const FeatureIndexContext& at : features_on(protein)) {
      Owned<SeqFeat, SeqFeatFree> made(CreateImpFeatFromProt(at.feature, &coding_region));
      // Features that can't be converted or that end up on some other sequence are freed at the
      // end of this round.
      if (!made || !CheckNewSfpLoc(*made)) continue;
      SortStruct stored =
          placed(*made, item_of(at), GetOffsetInBioseq(made->location, sequence_, OFFSET_LEFT_END));
      // Moving the owner leaves the feature at its address, so the pointer that placed() stored
      // stays good.
      stored.made = std::move(made);
      if (move_to_page(stored)) put(store_->main, std::move(stored));
    }
  }

  // Looks at the last part of the location alone. It has to name a sequence, this one unless the
  // whole view is printed, and be no longer than this sequence.
  bool CheckNewSfpLoc(const SeqFeat& made) const {
    const SeqLoc* last = nullptr;
    for (const SeqLoc& part : parts_of(made.location)) last = &part;
    const SeqId* id = last ? SeqLocId(last) : nullptr;
    return id && (SeqIdForSameBioseq(id, id_) || run_.whole_view) &&
           SeqLocLen(last) <= sequence_->length;
  }

  // All of a transcript belongs to the gene that it comes from, and reads along it.
  void add_gene_of_transcript() {
    FeatureIndexContext context;
    const SeqFeat* rna = SeqMgrGetRNAgivenProduct(sequence_, &context);
    // Fills context again, so that the item stored below is that of the gene and not of the RNA.
    const SeqFeat* gene = rna ? SeqMgrGetOverlappingGene(rna->location, &context) : nullptr;
    if (!gene) return;
    for (FeatureList* list : {&store_->genes, &store_->main}) {
      if (list == &store_->main && !run_.show_gene) continue;
      // Every list gets a copy of its own, since each entry frees the feature it owns. The copy
      // also lets the location be replaced without touching the record.
      Owned<SeqFeat, SeqFeatFree> copy(AsnIoMemCopy(gene, SeqFeatAsnRead, SeqFeatAsnWrite));
      if (!copy) return;
      SeqLocFree(copy->location);
      copy->location = SeqLocIntNew(0, sequence_->length - 1, STRAND_PLUS, sequence_->id);
      SortStruct stored = placed(*copy, item_of(context), 0);
      stored.made = std::move(copy);
      if (move_to_page(stored)) put(*list, std::move(stored));
    }
  }

  Awp& run_;
  Bioseq* sequence_;
  std::unique_ptr<OrganizeFeat> store_;
  // Computed from sequence_ during construction, so sequence_ has to stay declared before it.
  const SeqId* id_;
  bool keeps_overhanging_;
};

std::unique_ptr<OrganizeFeat> OrganizeSeqFeat(Awp& run, VQEntry& entry) {
  FeatureCollector collector(run, entry);
  collector.collect_sequence();
  return collector.SortOrganizeFeat();
}

}  // namespace

void each_feature_on(Bioseq* sequence,
                     const std::function<void(SeqFeat&, const FeatureIndexContext&)>& visit) {
  // The index knows the features of parts as those of the whole segmented sequence.
  Bioseq* const whole = SeqMgrGetParentOfPart(sequence, nullptr);
  // Null when the sequence is no part of a segmented one; its features then come straight from the
  // index with their positions unchanged.
  const OwnedLocation part(whole ? whole_location(SeqIdFindBest(sequence->id, 0)) : nullptr);
  OwnedLocation stretch;  // of the whole, that it is used for
  if (whole) {
    const OwnedLocation all(
        SeqLocIntNew(0, last_position(sequence), STRAND_PLUS, SeqIdFindBest(sequence->id, 0)));
    const OwnedLocation used(TrimLocInSegment(whole, all.get(), nullptr, nullptr));
    const auto place = merged_parts(whole, used.get(), nullptr, {.single = true});
    if (!place.empty()) stretch = stretch_of(whole, place[0].from, place[0].to);
  }
  // A copy, because the ends are rewritten below for a part while the index keeps those on the
  // whole.
  for (FeatureIndexContext at : features_near(whole ? whole : sequence, stretch.get(), 0)) {
    if (whole) {
      MappedSpan span;
      if (!SeqLocOffset(part.get(), at.feature->location, &span, 0)) continue;
      at.left = span.left;
      // The length is one more than the last position: on a part of 500 bases a feature that runs
      // on gets 500 instead of 499, which is what consider() recognizes as overhanging.
      at.right = span.right_cut ? sequence->length : span.right;
    }
    visit(*at.feature, at);
  }
  for (const FeatureIndexContext& at : joined_features_on(sequence)) visit(*at.feature, at);
}

void GetSeqFeat(Awp& run) {
  for (const auto& entry : run.entries) {
    name_entry_in_messages(entry->locus, entry->accession);
    // Entries without a sequence keep their features unset, which the source feature, for one,
    // checks for.
    if (entry->sequence) entry->features = OrganizeSeqFeat(run, *entry);
  }
}

int32_t GetMapFeats(Awp& run, VQEntry& entry) {
  // The extension of a sequence holds a chain of features when it is a map, so the cast below
  // depends on this test. For others the result is 0 and the entry stays as it was.
  if (!entry.sequence || entry.sequence->repr != REPR_MAP) return 0;
  FeatureCollector collector(run, entry);
  collector.collect_chain(static_cast<SeqFeat*>(entry.sequence->seq_ext));
  entry.features = collector.SortOrganizeFeat();
  return static_cast<int32_t>(entry.features->main.size());
}

}  // namespace quorl
