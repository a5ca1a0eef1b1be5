/*
 * Turns the publications that apply to one page into numbered reference blocks. A collector
 * gathers them from descriptors, annotation descriptors and features of the shown sequence and its
 * segments; a protein that has none borrows those of its coding region. The list is then sorted by
 * work, so that repeats become neighbours and can be merged by a look at the last one kept, and
 * sorted again by serial number, which the cut to five and the numbering rely on. Blocks own their
 * locations and strings, and the list owns the blocks until they are handed to the page.
 */
#include "flatfile/citation/references.h"

#include <algorithm>
#include <set>
#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/citation/citation_parts.h"
#include "flatfile/items.h"
#include "objects/annotation.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature.h"
#include "objects/sequence.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/person_names.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

using References = std::vector<std::unique_ptr<FFRefBlock>>;

// Longer than the 120 that MatchCit asks for, which is why labels are compared there only over the
// length of the shorter one.
constexpr int16_t kLabelLength = 520;
constexpr LocationMerge kFused = {.fuse = true, .merge_overlaps = true};

// The text is folded to upper case and the word is not, so callers must pass the word in capitals.
// The folding works on a temporary copy, which lives until the end of the statement, when `folded`
// has its own characters.
bool contains(const char* text, const char* word) {
  const std::string folded = Qel_StringUpper(std::string(view(text)).data());
  return folded.find(word) != std::string::npos;
}

bool passes(ReferenceFilter filter, const char* comment) {
  switch (filter) {
    case ReferenceFilter::not_virus_reviews:
      return !contains(comment, "VUREVIR");
    case ReferenceFilter::only_virus_reviews:
      return contains(comment, "VUREVIR");
    case ReferenceFilter::only_reviews:
      return contains(comment, "REVIEW ARTICLE");
    // first_five and last_five let everything through here; they can be applied only after sorting
    // and merging, in AddReferenceBlock.
    default:
      return true;
  }
}

// A free text that says too little to be a reference.
bool is_empty_citation(const Pub& citation) {
  if (citation.choice != PUB_GEN || !citation.data.pointer_value) return false;
  const auto& general = *record_of<CitGen>(&citation);
  // Either of these is enough to keep the citation, whatever else is absent. 15 is the length of
  // the phrase, so it need only stand at the beginning.
  if (general.serial_number > 0 || Qel_StringNICmp(general.cit, "BackBone id_pub", 15) == 0) {
    return false;
  }
  // Without text, both authors and a date are needed: authors alone still count as empty. With
  // text, neither is looked at and the words alone decide.
  if (!Qel_StringDoesHaveText(general.cit)) return !general.authors || !general.date;
  return !is_not_yet_published(general.cit) && !std::strstr(general.cit, "Journal");
}

// Nothing but the number that another reference has, too.
bool is_only_serial(const Pub& citation) {
  if (citation.choice != PUB_GEN || !citation.data.pointer_value) return false;
  const auto& general = *record_of<CitGen>(&citation);
  return !general.cit && !general.authors && !general.date && general.serial_number > 0;
}

std::string label_of(const Pub* citations) {
  if (!citations) return "";
  // A bare serial number is skipped when more follows, so that the same work gets the same label
  // whatever number it was given.
  if (citations->next && is_only_serial(*citations)) citations = citations->next;
  if (!citations->next) return unique_label(citations, kLabelLength);
  // Several citations are labelled as one set. The wrapper lives on the stack and borrows the
  // list, so it must not be freed as a record.
  Pub all = {};
  all.choice = PUB_EQUIV;
  all.data.pointer_value = const_cast<Pub*>(citations);
  return unique_label(&all, kLabelLength);
}

std::unique_ptr<FFRefBlock> AddPub(const FFWork& work, const Pubdesc& publication) {
  if (!passes(work.reference_filter, publication.comment)) return nullptr;
  const auto citations = each(publication.pub);
  // One empty citation among several is enough to reject the whole publication.
  if (std::any_of(citations.begin(), citations.end(), is_empty_citation)) return nullptr;
  auto reference = std::make_unique<FFRefBlock>();
  reference->facts = publication_facts(publication.pub);
  constexpr int32_t kLastSerial = 32766;
  // A larger serial is dropped, not clipped: 40000 leaves 0 here, and number_references later
  // gives the reference the next number.
  if (reference->facts.serial <= kLastSerial) reference->serial = reference->facts.serial;
  reference->sites = publication.reftype;
  // The label stands in for a missing identifier. A reference with an lmid or phuid keeps an empty
  // label, so is_duplicate and MatchCit can recognise it by number only.
  if (!reference->facts.lmid && !reference->facts.phuid) {
    reference->label = label_of(publication.pub);
  }
  reference->figure = view(publication.fig);
  reference->map_location = view(publication.maploc);
  reference->poly_a = publication.poly_a;
  reference->authors = GetAuthorsPlusConsortium(GetAuthListPtr(&publication, nullptr),
                                                is_embl_style(work.job.format));
  return reference;
}

// Does a publication feature count for a range? By the rules of the reports that readers know.
bool meets_range(const FeatureIndexContext& context, int32_t from, int32_t to) {
  for (int32_t i = 0; i < context.interval_count; ++i) {
    const int32_t start = context.intervals[2 * i], stop = context.intervals[2 * i + 1];
    // An interval that shares just an end base with the range counts only if it doesn't reach
    // outside. For the range 10 to 50, the intervals 5 to 10 and 50 to 60 don't count, but 10 to
    // 10 and 50 to 50 do, and so does 5 to 11.
    if (start > from) {
      if (start < to || stop <= to) return true;
    } else if (stop > from ||
               (start >= to ? start >= from && stop <= to : stop >= to || start >= from)) {
      return true;
    }
  }
  return false;
}

// A stretch over the origin of a circular sequence has two parts, with all else between them.
bool meets_stretch(const FeatureIndexContext& context, const SeqLoc* stretch) {
  for (const SeqLoc& part : parts_of(stretch)) {
    if (meets_range(context, SeqLocStart(&part), SeqLocStop(&part))) return true;
  }
  return false;
}

// Null when a coding region has no place in the index, or may lie outside of its own ends.
Owned<SeqLoc, SeqLocFree> stretch_around(const Bioseq* sequence, const SeqLoc* coding_region,
                                         int32_t from, int32_t to) {
  if (from >= to) return nullptr;
  if (sequence->topology != TOPOLOGY_CIRCULAR) return stretch_of(sequence, from, to);
  for (const SeqLoc& part : parts_of(coding_region)) {
    const SeqId* id = SeqLocId(&part);
    if (!id || !SeqIdIn(id, sequence->id)) return nullptr;
    // On a circle a coding region over the origin can have parts outside of from and to; a plain
    // interval between the two would then be the wrong stretch.
    if (SeqLocStart(&part) < from || SeqLocStop(&part) > to) return nullptr;
  }
  return Owned<SeqLoc, SeqLocFree>(
      SeqLocIntNew(from, to, STRAND_PLUS, SeqIdFindBest(sequence->id, 0)));
}

// One collector serves all calls for a page. It remembers the items it has made references from,
// so that a descriptor or placed feature met again through another segment isn't added twice. It
// keeps a reference to the work, which must outlive it.
class Collector {
 public:
  explicit Collector(FFWork& work) : work_(work) {}

  // The references of one sequence, as they apply to the target. With a coding region, also those
  // that lie within it; they are about all of its protein.
  void GetRefsOnBioseq(Bioseq* target, Bioseq* sequence, int32_t from, int32_t to,
                       const SeqLoc* coding_region) {
    const FFJob& job = work_.job;
    // With a coding region the target is the nucleotide sequence, but the page shows the protein,
    // so locations and ends are given on the protein.
    Bioseq* covered = coding_region ? work_.bioseq : target;
    const auto whole = whole_stretch(job, coding_region ? work_.bioseq : sequence);
    const auto add_whole = [&](const Pubdesc& publication, const ItemRef& item) {
      auto reference = add(publication, item);
      if (!reference) return;
      // `left` stays 0 for a reference to the whole sequence, so the gap test of is_duplicate
      // never sets it apart from the one kept before it.
      reference->location.reset(SeqLocMerge(covered, whole.get(), nullptr, kFused));
      reference->right = last_position(covered);
    };
    each_descriptor<Pubdesc>(target, DESCR_PUB,
                             [&](const Pubdesc& publication, const ItemRef& item) {
                               // Calls for different segments pass the same target, so its
                               // descriptors come by once for each segment.
                               if (!is_there(item)) add_whole(publication, item);
                             });
    if (coding_region) {
      const auto range = stretch_around(sequence, coding_region, from, to);
      for (const FeatureIndexContext& at : features_near(sequence, range.get(), SEQFEAT_PUB)) {
        // The search range spans introns as well; this test keeps only publications that lie
        // within the coding region itself.
        if (SeqLocAinB(at.feature->location, coding_region) < 0) continue;
        add_whole(*record_of<Pubdesc>(at.feature->data), item_of(at));
      }
    }
    for (const AnnotDescIndexContext& at : annotation_descriptors_of(target, ANNOTDESC_PUB)) {
      if (!at.annot_desc->data.pointer_value) continue;
      add_whole(*record_of<Pubdesc>(at.annot_desc), {at.entity_id, OBJ_ANNOTDESC, at.item_id});
    }
    // The range only narrows the search. With a chosen location it is left out, as that may have
    // several parts, and meets_stretch decides instead. Both ways look in the parent's index, so
    // `from` and `to` must be positions on the parent.
    const auto range = job.location ? nullptr : stretch_of(work_.parent, from, to);
    for (const FeatureIndexContext& at : features_near(work_.parent, range.get(), SEQFEAT_PUB)) {
      const bool is_shown =
          job.location ? meets_stretch(at, job.location.get()) : meets_range(at, from, to);
      if (is_shown) add_feature(target, *at.feature, at);
    }
  }

  References take() { return std::move(references_); }
  bool empty() const { return references_.empty(); }

 private:
  bool is_there(const ItemRef& item) const { return items_.contains(item); }

  FFRefBlock* add(const Pubdesc& publication, const ItemRef& item) {
    auto reference = AddPub(work_, publication);
    const bool has_number = reference && (reference->facts.lmid || reference->facts.phuid);
    // An item is recorded only after it has passed every test, so items_ never holds one without a
    // reference.
    if (!reference || (work_.job.format == FLAT_TABLE && !has_number)) return nullptr;
    reference->item = item;
    items_.insert(item);
    references_.push_back(std::move(reference));
    // The list holds pointers, so the returned address stays good when the list grows, until the
    // block itself is given away.
    return references_.back().get();
  }

  void add_feature(Bioseq* target, const SeqFeat& feature, const FeatureIndexContext& context) {
    if (!feature.data.value.pointer_value || is_there(item_of(context))) return;
    FFRefBlock* reference = add(*record_of<Pubdesc>(feature.data), item_of(context));
    if (!reference) return;
    reference->location.reset(SeqLocMerge(target, feature.location, nullptr, kFused));
    if (work_.location() && reference->location) {
      // If the location can't be mapped to the shown stretch, the unmapped one stays.
      auto mapped = in_shown_stretch(work_.job, reference->location.get());
      if (mapped) reference->location = std::move(mapped);
    }
    // These remain positions of the index even when the location has been mapped, so they are
    // comparable between features but not with the mapped location.
    reference->left = context.left;
    reference->right = context.right;
    reference->feature_position = context.position;
  }

  FFWork& work_;
  References references_;
  std::set<ItemRef> items_;  // that they are made from
};

// Compares instead of subtracting, so that INT32_MAX from sort_serial can't overflow.
int compare_numbers(int64_t a, int64_t b) { return a < b ? -1 : a > b; }
int32_t sort_serial(const FFRefBlock& reference) {
  // References without a number go behind all numbered ones: 3, 0, 1 sorts as 1, 3, 0.
  return reference.serial > 0 ? reference.serial : INT32_MAX;
}

// `newest_first`: as the reference collection has it.
int SortReferences(const FFRefBlock& a, const FFRefBlock& b, bool serial_first, bool newest_first) {
  // Decides only in the second sort. Between two unnumbered references the serials are equal, so
  // the order by work still holds there.
  if (serial_first && a.serial != b.serial) return compare_numbers(sort_serial(a), sort_serial(b));
  if (a.facts.category != b.facts.category) {
    return compare_numbers(a.facts.category, b.facts.category);
  }
  // Only the order of works is turned round; the tie-breaks below run the same way in both cases.
  const int by_work =
      newest_first ? compare_works(b.facts, a.facts) : compare_works(a.facts, b.facts);
  if (by_work) return by_work;
  if (const int by_contents = compare_contents(a.facts, b.facts)) return by_contents;
  if (a.sites != b.sites) return compare_numbers(a.sites, b.sites);
  // References that don't come from a placed feature have 0 here and so precede those with a
  // positive position.
  if (a.feature_position != b.feature_position) {
    return compare_numbers(a.feature_position, b.feature_position);
  }
  // A missing author list or label says nothing about order, so these are compared only when both
  // sides have one.
  if (!a.authors.empty() && !b.authors.empty()) {
    if (const int order = Qel_StringICmp(a.authors.c_str(), b.authors.c_str())) return order;
  }
  if (!a.label.empty() && !b.label.empty()) {
    if (const int order = Qel_StringICmp(a.label.c_str(), b.label.c_str())) return order;
  }
  if (a.item.item_type == b.item.item_type && a.item.item_type != OBJ_SEQFEAT &&
      a.item.item_id != b.item.item_id) {
    return compare_numbers(a.item.item_id, b.item.item_id);
  }
  return compare_numbers(sort_serial(a), sort_serial(b));
}

void sort(References& references, bool serial_first, bool newest_first) {
  // A heap sort doesn't keep the order of equal elements, which is why the comparison goes down to
  // item numbers and serials.
  heap_sort(references, [&](const auto& a, const auto& b) {
    return SortReferences(*a, *b, serial_first, newest_first);
  });
}

bool is_duplicate(const FFRefBlock& reference, const FFRefBlock& kept) {
  // Ranges that touch may still be one reference: if the kept one ends at 99, a start at 100
  // passes and 101 doesn't. The sum is widened so that it can't overflow.
  if (int64_t{kept.right} + 1 < reference.left) return false;
  const PublicationFacts &a = reference.facts, &b = kept.facts;
  // Zero means that there is no identifier, so two zeros must not count as a match.
  if ((a.lmid && a.lmid == b.lmid) || (a.phuid && a.phuid == b.phuid)) return true;
  // Without a shared identifier, label, location and authors must all agree.
  return !reference.label.empty() && !kept.label.empty() &&
         Qel_StringICmp(reference.label.c_str(), kept.label.c_str()) == 0 &&
         SeqLocCompare(reference.location.get(), kept.location.get()) == SEQLOC_COMP_EQUAL &&
         Qel_StringICmp(reference.authors.c_str(), kept.authors.c_str()) == 0;
}

void take_over(Bioseq* sequence, FFRefBlock& kept, const FFRefBlock& other) {
  if (other.location) {
    Owned<SeqLoc, SeqLocFree> both(
        SeqLocMerge(sequence, kept.location.get(), other.location.get(), kFused));
    if (both) kept.location = std::move(both);
    // The end grows with each merge, so a chain of touching ranges, 0 to 99, 100 to 199 and 200 to
    // 299, ends up as one reference.
    kept.right = std::max(kept.right, other.right);
  }
  // Two references can meet here by label, or because one has just identifiers, so the work is
  // checked again before its figure, map location and poly-A mark are taken.
  const bool same_work = (kept.facts.lmid && kept.facts.lmid == other.facts.lmid) ||
                         (kept.facts.phuid && kept.facts.phuid == other.facts.phuid);
  if (!same_work) return;
  if (kept.figure.empty()) kept.figure = other.figure;
  if (kept.map_location.empty()) kept.map_location = other.map_location;
  kept.poly_a |= other.poly_a;
}

// One reference for each work, and none that says nothing.
void merge_references(const FFWork& work, bool is_reference_collection, References& references) {
  // In these cases the list stays as it is, with repeats and references without authors.
  if (work.job.mode == FLATMODE_DUMP || !work.other_database_accession ||
      has_id_of(work.bioseq, {SEQID_EMBL, SEQID_DDBJ})) {
    return;
  }
  References kept;
  for (auto& reference : references) {
    // Only the last kept reference is compared, so repeats must already be neighbours.
    FFRefBlock* last = kept.empty() ? nullptr : kept.back().get();
    const bool duplicate = last && is_duplicate(*reference, *last);
    const bool no_authors = reference->authors.empty();
    const bool unwanted_submission = work.bioseq->mol == MOL_AA && is_reference_collection &&
                                     reference->facts.category == PublicationFacts::submission;
    if (!duplicate && !reference->facts.just_identifiers && !no_authors && !unwanted_submission) {
      kept.push_back(std::move(reference));
      continue;
    }
    // When the kept reference has no sites mark and the repeat has one, the repeat is dropped
    // without widening the kept location.
    const bool only_sites = duplicate && last->sites == 0 && reference->sites != 0;
    if (last && !only_sites && (duplicate || reference->facts.just_identifiers)) {
      take_over(work.bioseq, *last, *reference);
    }
  }
  references = std::move(kept);
}

void add_submission(const FFWork& work, References& references) {
  const SubmitBlock* block = work.submission ? work.submission->sub : nullptr;
  // The table of features names references by numbers, which a submission has none of.
  if (!block || !block->cit || work.job.format == FLAT_TABLE ||
      work.reference_filter == ReferenceFilter::only_virus_reviews ||
      work.reference_filter == ReferenceFilter::only_reviews) {
    return;
  }
  auto reference = std::make_unique<FFRefBlock>();
  reference->facts.category = PublicationFacts::submission;
  // merge_references drops whatever has just identifiers, so this must be false for the submission
  // to stay.
  reference->facts.just_identifiers = false;
  // Borrowed from the submission, which must outlive the reference.
  reference->facts.date = block->cit->date;
  reference->authors =
      GetAuthorsPlusConsortium(block->cit->authors, is_embl_style(work.job.format));
  reference->item = {work.job.entity_id, OBJ_SEQSUB_CIT, 1};
  reference->right = last_position(work.bioseq);
  // This place matters to merge_references, which looks at neighbours; the sort after it sets the
  // final order.
  references.insert(work.old_style ? references.begin() : references.end(), std::move(reference));
}

void number_references(References& references) {
  int32_t next = 1;
  for (const auto& reference : references) {
    // Takes the last positive serial, which is the highest only because the list is sorted by
    // serial. Serials 2, 5, 0, 0 become 2, 5, 6, 7; with none set, counting starts at 1.
    if (reference->serial > 0) next = reference->serial + 1;
  }
  for (const auto& reference : references) {
    if (reference->serial <= 0) reference->serial = next++;
  }
}

// Carries both objects through the single user pointer of the segment callback; it only refers to
// them and is needed just while the segments are explored.
struct SegmentReferences {
  FFWork& work;
  Collector& collector;
};

bool GetRefsOnSeg(const SeqLoc* segment, SegmentIndexContext* context) {
  auto& data = *static_cast<SegmentReferences*>(context->user_data);
  const SeqId* id = segment_id(segment);
  Bioseq* part = id ? BioseqFind(id) : nullptr;
  // A segment whose sequence isn't found is passed over, and the walk goes on. The offsets given
  // are positions on the segmented sequence, not on the part.
  if (part) {
    data.collector.GetRefsOnBioseq(data.work.reference_source, part, context->offset,
                                   segment_end(*context), nullptr);
  }
  return true;
}

}  // namespace

bool MatchCit(const Pub* citation, const FFRefBlock& reference) {
  switch (citation->choice) {
    case PUB_PHUID:
      return reference.facts.phuid == citation->data.int_value;
    case PUB_LMID:
      return reference.facts.lmid == citation->data.int_value;
    case PUB_EQUIV: {
      const auto members = each(record_of<Pub>(citation));
      // One matching member is enough for a set, and sets may be nested.
      return std::any_of(members.begin(), members.end(),
                         [&](const Pub& member) { return MatchCit(&member, reference); });
    }
    default: {
      // An article may have numbers of its own.
      Pub alone = *citation;
      // Cut off from its neighbours in the list, so that the facts are those of this citation
      // alone. The copy is shallow and shares its data with the original.
      alone.next = nullptr;
      const auto own = publication_facts(&alone);
      const auto& facts = reference.facts;
      // When both sides have the same kind of identifier it settles the matter; if they differ,
      // the label isn't tried.
      if (own.lmid && facts.lmid) return own.lmid == facts.lmid;
      if (own.phuid && facts.phuid) return own.phuid == facts.phuid;
      const std::string label = unique_label(citation, 120);
      // A label of 120 characters against one of 300 is compared over the first 120. An empty
      // label never matches, as it would otherwise fit everything.
      const size_t shorter = std::min(label.size(), reference.label.size());
      return shorter > 0 && Qel_StringNICmp(label.c_str(), reference.label.c_str(),
                                            static_cast<ptrdiff_t>(shorter)) == 0;
    }
  }
}

int32_t MatchRef(const Pub* citation, const std::vector<FFRefBlock*>& references) {
  for (size_t i = 0; i < references.size(); ++i) {
    // The first match wins, so the caller's order decides when several references fit.
    if (MatchCit(citation, *references[i])) return static_cast<int32_t>(i + 1);
  }
  return 0;
}

bool AddReferenceBlock(FFWork& work, bool is_reference_collection) {
  Collector collector(work);
  collector.GetRefsOnBioseq(work.bioseq, work.reference_source, work.from, work.to, nullptr);
  if (work.bioseq->repr == REPR_SEG) {
    SegmentReferences data = {work, collector};
    SeqMgrExploreSegments(work.bioseq, &data, GetRefsOnSeg);
  }
  // Tested before the submission is added, since that would make a protein without publications of
  // its own look supplied.
  if (collector.empty() && work.bioseq->mol == MOL_AA) {
    FeatureIndexContext context = {};
    const SeqFeat* coding_region = SeqMgrGetCDSgivenProduct(work.bioseq, &context);
    Bioseq* nucleotides = coding_region ? BioseqFindFromSeqLoc(coding_region->location) : nullptr;
    if (nucleotides) {
      collector.GetRefsOnBioseq(nucleotides, nucleotides, context.left, context.right,
                                coding_region->location);
    }
  }
  References references = collector.take();
  // By work and not by serial, so that merge_references finds repeats side by side.
  sort(references, false, is_reference_collection);
  add_submission(work, references);
  if (references.empty()) return false;
  merge_references(work, is_reference_collection, references);
  sort(references, true, is_reference_collection);
  // Both cuts come before the numbering: of eight references without serials, last_five keeps the
  // final five and they are printed as 1 to 5.
  if (work.reference_filter == ReferenceFilter::first_five && references.size() > 5) {
    references.resize(5);
  }
  if (work.reference_filter == ReferenceFilter::last_five && references.size() > 5) {
    references.erase(references.begin(), references.end() - 5);
  }
  number_references(references);
  // The section gets plain pointers, which must be taken before the next loop moves the blocks
  // away and leaves the list with nulls.
  for (const auto& reference : references) work.section->references.push_back(reference.get());
  for (auto& reference : references) Asn2vqAddBlock(work, std::move(reference));
  return !work.section->references.empty();
}

}  // namespace quorl
