// Which sequences of a record get a page, and what each page shows in which order.

#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/header/locus.h"
#include "flatfile/items.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_lock.h"
#include "seqaccess/flat_terms/sequence_makeup.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Ranks of identifiers, the one that people know a sequence by first.
constexpr uint8_t kFastaOrder[kSeqIdKinds] = {33, 20,  15, 16, 30, 10, 10, 10, 10, 15, 20,
                                              20, 255, 10, 10, 12, 10, 10, 10, 10, 10};

// One page to be made. `from` and `to` are positions on `parent`, which is the sequence itself
// unless it is a part of a segmented one. A segment_number of 0 means that it is no part; parts
// count from 1.
struct Page {
  Bioseq *target, *parent, *bioseq, *reference_source;
  int32_t segment_number = 0;
  int32_t from = 0, to = 0;
  bool contig = false;
  bool is_part = false;  // shown alone
};

const TextSeqId* first_text_id(const Bioseq* sequence) {
  for (const SeqId& id : each(sequence->id)) {
    if (const TextSeqId* text = text_id(&id)) return text;
  }
  return nullptr;
}

// The name that the LOCUS lines of a segmented record share: "SEG_HUMABC1S" without its ornaments.
std::string s_LocusGetBaseName(const Bioseq* parent, const Bioseq* part, std::string base) {
  const TextSeqId* parent_id = first_text_id(parent);
  const TextSeqId* part_id = first_text_id(part);
  // The `base` passed in is only a fallback for a parent without a name.
  if (parent_id && parent_id->name) base = parent_id->name;
  if (!base.starts_with("SEG_")) return base;
  base.erase(0, 4);
  const std::string_view name = view(part_id ? part_id->name : nullptr);
  // With the parent "SEG_HUMABC01" and its first part "HUMABC01", the final 1 goes, then the zeros
  // before it, which leaves "HUMABC". Any other part, such as "HUMABC02", fails the test and would
  // give "HUMABC01".
  if (name.size() == base.size() && name.ends_with('1') && base.ends_with('1')) {
    base = name.substr(0, name.size() - 1);
    base.resize(base.find_last_not_of('0') + 1);
  }
  return base;
}

// Counts the segments that name a sequence. Those named by a kx number are looked up, and left out
// when nothing is found or the sequence is a virtual one with one of the listed identifiers; those
// named otherwise count unseen. Two kx numbers that are found, one that isn't and a segment
// without an identifier make 2.
int32_t CountRealParts(const SeqLoc* segments) {
  int32_t count = 0;
  for (const SeqLoc& segment : each(segments)) {
    const SeqId* id = SeqLocId(&segment);
    if (!id) continue;
    if (id->choice == SEQID_KX) {
      const Bioseq* part = BioseqFind(id);
      if (!part || (part->repr == REPR_VIRTUAL &&
                    has_id_of(part, {SEQID_KXBBSQ, SEQID_KXBBMT, SEQID_KXIM}))) {
        continue;
      }
    }
    ++count;
  }
  return count;
}

void add_header(FFWork& work) {
  const FlatFormat format = work.job.format;
  AddLocusBlock(work);
  if (is_database_style(format)) {
    AddDeflineBlock(work);
    AddAccessionBlock(work);
    AddVersionBlock(work);
    AddDblinkBlock(work);
    if (work.bioseq->mol == MOL_AA) AddDbsourceBlock(work);
  } else {
    AddAccessionBlock(work);
    if (is_nucleotide(work.bioseq->mol)) AddVersionBlock(work);
    AddDateBlock(work);
    AddDeflineBlock(work);
  }
  AddKeywordsBlock(work);
  if (is_database_style(format)) AddSegmentBlock(work);
  AddSourceBlock(work);
  AddOrganismBlock(work);
  if (work.reference_filter != ReferenceFilter::hide_all) {
    const bool is_reference = has_id_of(work.bioseq, {SEQID_OTHER});
    // AddReferenceBlock stands first so that it runs whatever the mode; the other tests only
    // decide whether having no reference is held against the record. When references are hidden,
    // nothing is reported as missing.
    if (!AddReferenceBlock(work, is_reference) && work.job.has(ModeFlag::need_reference) &&
        !is_reference && !has_id_of(work.bioseq, {SEQID_HARNIX})) {
      work.missing_reference = true;
    }
  }
  AddCommentBlock(work);
  AddPrimaryBlock(work);
}

void add_letters(FFWork& work) {
  if (is_nucleotide(work.bioseq->mol) && work.base_count && !work.exchange())
    AddBasecountBlock(work);
  AddOriginBlock(work);
  if (!work.hides(FLATHIDE_SEQUENCE)) AddSequenceBlock(work);
}

void add_features(FFWork& work) {
  if (!work.hides(FLATHIDE_FEATURES)) AddFeatureBlock(work);
}

void add_body(FFWork& work) {
  AddFeatHeaderBlock(work);
  if (!work.hides(FLATHIDE_SOURCES)) AddSourceFeatBlock(work);
  // Master records end here: their page has neither features nor letters of its own.
  switch (master_kind(work.bioseq)) {
    case MasterKind::wgs:
      return AddWGSBlock(work);
    case MasterKind::genome:
      return AddGenomeBlock(work);
    case MasterKind::none:
      break;
  }
  if (!work.contig) {
    add_features(work);
    if (work.contig_and_sequence && IsContigRecord(work.bioseq)) AddContigBlock(work);
    return add_letters(work);
  }
  constexpr int32_t kSmallContig = 1000000;
  // A contig of exactly 1000000 letters still counts as small, one of 1000001 doesn't and needs
  // contig_features.
  if (work.contig_features || (work.small_contig_features && work.bioseq->length <= kSmallContig)) {
    add_features(work);
  }
  AddContigBlock(work);
  if (work.contig_and_sequence) add_letters(work);
}

// A new section behind those of the job, for what the work is about.
FFSection* Asn2vqAddSection(FFWork& work) {
  FFJob& job = work.job;
  auto section = std::make_unique<FFSection>();
  section->target = work.target;
  section->bioseq = work.bioseq;
  section->segment_number = work.segment_number;
  section->segment_count = work.segment_count;
  section->from = work.from;
  section->to = work.to;
  if (job.wants_exchange()) section->exchange = std::make_unique<ExchangeRecord>();
  if (job.index_record) section->index = std::make_unique<FlatIndexRecord>();
  job.sections.push_back(std::move(section));
  ++job.section_count;
  // The job holds owning pointers, so this address stays good while more sections are added, until
  // the section itself is removed.
  return job.sections.back().get();
}

void DoOneSection(FFWork& work, const Page& page) {
  FFJob& job = work.job;
  // These tests come before the counting below, so that a page that won't be made isn't counted
  // either.
  if (job.mode == FLATMODE_RELEASE && work.style == FLATSTYLE_CONTIG &&
      page.bioseq->repr != REPR_SEG && !IsContigRecord(page.bioseq)) {
    return;
  }
  if (job.has(ModeFlag::skip_local_ids)) {
    const SeqId* best = SeqIdSelect(page.bioseq->id, kFastaOrder, kSeqIdKinds);
    if (!best || best->choice == SEQID_LOCAL) return;
  }
  // A counting pass stops here, before anything of the work is changed or a section made.
  // Sequences without a kx number count as pages but add nothing to page_numbers.
  if (work.counts_pages) {
    ++job.page_count;
    if (const int32_t number = kx_number(page.bioseq->id)) job.page_numbers.push_back(number);
    return;
  }
  // The name is worked out at the first part and kept for those that follow, since only the first
  // part's name can shorten it. A sequence that is no part clears it, lest it inherit the name of
  // a segmented record before it.
  if (page.segment_number == 0) work.base_name.clear();
  if (page.segment_number == 1) {
    work.base_name = s_LocusGetBaseName(page.parent, page.bioseq, work.base_name);
  }
  BioseqIndexContext parent_context = {};
  SeqMgrGetBioseqContext(page.parent, &parent_context);
  // The counted parts win over the index's number, which also serves when DoOneBioseq counted
  // none.
  work.segment_count =
      work.real_part_count > 0 ? work.real_part_count : parent_context.segment_count;
  work.target = page.target;
  work.parent = page.parent;
  work.bioseq = page.bioseq;
  work.reference_source = page.reference_source;
  work.segment_number = page.segment_number;
  work.from = page.from;
  work.to = page.to;
  work.contig = page.contig;
  work.is_part = page.is_part;
  work.kx_number = kx_number(page.bioseq->id);

  // The section copies its fields from the work, so all of them must be set by now.
  work.section = Asn2vqAddSection(work);
  if (job.format == FLAT_TABLE) {
    AddFeatHeaderBlock(work);
    if (work.hides(FLATTABLE_REFERENCES)) {  // here the switch shows them
      AddReferenceBlock(work, has_id_of(work.bioseq, {SEQID_OTHER}));
    }
    if (!work.hides(FLATHIDE_SOURCES)) AddSourceFeatBlock(work);
    add_features(work);
  } else {
    add_header(work);
    add_body(work);
    AddSlashBlock(work);
  }
  // When streaming, the section is destroyed as soon as its blocks are done, while section_count
  // keeps its number. The pointer in the work is cleared because it would dangle.
  if (job.streaming) job.sections.pop_back();
  work.section = nullptr;
}

// A part of a segmented sequence: its page, when its sequence can be had.
bool Asn2Seg(const SeqLoc* segment, SegmentIndexContext* context) {
  auto& work = *static_cast<FFWork*>(context->user_data);
  const SeqId* id = segment_id(segment);
  Bioseq* part = id ? BioseqLockById(id) : nullptr;
  if (!part) return true;
  // Keeps the part locked until its page is done, and unlocks it on each way out.
  const Owned<Bioseq, BioseqUnlock> locked(part);
  if (part->repr == REPR_VIRTUAL) return true;
  Page page = {.target = part, .parent = context->parent, .bioseq = part, .reference_source = part};
  page.from = context->offset;
  page.to = segment_end(*context);
  // A part from another record is indexed by itself and becomes its own parent. A part of this
  // record at offset 500 has a page from 500; one from elsewhere starts at 0.
  if (part->index.entity_id != work.job.entity_id) {
    index_features_once(part);
    page.parent = part;
    page.from = 0;
    page.to = last_position(part);
  }
  page.segment_number = work.segment_number + 1;
  DoOneSection(work, page);
  // DoOneSection returns early for pages that it skips or merely counts, so the number is moved on
  // here. Parts that can't be had or are virtual never get this far and use up no number.
  work.segment_number = page.segment_number;
  return true;
}

// Numbers a part as Asn2Seg would, passing over segments that are virtual or not found: the third
// segment behind a virtual second one is number 2. The walk stops at the part, which is compared
// by address.
int32_t FindSegForPart(Bioseq* parent, const Bioseq* part) {
  struct Search {
    const Bioseq* part;
    int32_t number = 0;
  } search = {part};
  SeqMgrExploreSegments(parent, &search, [](const SeqLoc* segment, SegmentIndexContext* context) {
    auto& found = *static_cast<Search*>(context->user_data);
    const SeqId* id = SeqLocId(segment);
    const Bioseq* other = id ? BioseqFind(id) : nullptr;
    if (other && other->repr != REPR_VIRTUAL) ++found.number;
    return other != found.part;
  });
  return search.number;
}

bool is_shown(const FFJob& job, const Bioseq& sequence) {
  if (sequence.mol == MOL_AA) {
    return job.format != FLAT_MARDECK && job.format != FLAT_EMBL &&
           !(job.format == FLAT_TABLE && job.in_table_skip_proteins);
  }
  if (!is_nucleotide(sequence.mol)) return true;
  if (job.format == FLAT_PELGRITH || job.format == FLAT_EMBL_PROTEIN) return false;
  if (job.format != FLAT_TABLE || !job.in_table_skip_products ||
      sequence.index.parent_type != OBJ_BIOSEQSET) {
    return true;
  }
  // Hides the nucleotide of a nuc-prot set that lies directly in a gen-prod set. One that lies in
  // the gen-prod set itself is still shown.
  const auto* set = static_cast<const BioseqSet*>(sequence.index.parent);
  return !(set->class_ == SETCLASS_NUC_PROT && set->index.parent_type == OBJ_BIOSEQSET &&
           static_cast<const BioseqSet*>(set->index.parent)->class_ == SETCLASS_GEN_PROD_SET);
}

bool holds_records(uint8_t set_class) {
  // The second test is a range of class numbers, so it depends on their order: a class numbered
  // between the two is opened as well.
  return set_class == SETCLASS_MARDECK ||
         (set_class >= SETCLASS_MUT_SET && set_class <= SETCLASS_WGS_SET);
}

}  // namespace

// Chooses between one page for the sequence and a page for each part. A table always takes the
// single page, whatever the style.
void DoOneBioseq(FFWork& work, Bioseq* sequence) {
  const FFJob& job = work.job;
  if (!is_shown(job, *sequence)) return;
  bool by_segment = work.style == FLATSTYLE_SEGMENTED && job.format != FLAT_TABLE;
  bool contig = work.style == FLATSTYLE_CONTIG && job.format != FLAT_TABLE;
  // Must not survive from the sequence before, as DoOneSection prefers any count above 0.
  work.real_part_count = 0;
  Page page = {.target = sequence,
               .parent = sequence,
               .bioseq = sequence,
               .reference_source = sequence,
               .to = last_position(sequence)};

  if (sequence->repr == REPR_SEG) {
    if (work.style == FLATSTYLE_NORMAL && job.format != FLAT_TABLE) {
      // In the normal style the record decides: with its parts at hand each gets a page, otherwise
      // the whole is shown as a contig.
      by_segment = SegHasParts(sequence);
      contig = !by_segment;
      if (by_segment && sequence->seq_ext_type == SEQEXT_SEG) {
        work.real_part_count = CountRealParts(static_cast<const SeqLoc*>(sequence->seq_ext));
      }
    }
    if (by_segment) {
      // Asn2Seg adds to this number, so each segmented sequence has to start from 0.
      work.segment_number = 0;
      SeqMgrExploreSegments(sequence, &work, Asn2Seg);
      return;
    }
    page.contig = contig;
    return DoOneSection(work, page);
  }
  if (sequence->repr == REPR_DELTA && work.style == FLATSTYLE_NORMAL && job.format != FLAT_TABLE) {
    // One piece that isn't literal sequence is enough to make it a contig.
    contig = !DeltaLitOnly(sequence);
  }
  if (sequence->repr != REPR_RAW && sequence->repr != REPR_CONST &&
      sequence->repr != REPR_VIRTUAL && sequence->repr != REPR_DELTA) {
    return;
  }
  page.contig = contig;
  SegmentIndexContext segment = {};
  if (Bioseq* parent = SeqMgrGetParentOfPart(sequence, &segment)) {
    // Needed here for a part asked for by itself: DoOneSection works the name out only for number
    // 1, and part 3 would otherwise have none of its own parent.
    work.base_name = s_LocusGetBaseName(parent, sequence, work.base_name);
    page.parent = parent;
    page.segment_number = FindSegForPart(parent, sequence);
    page.from = segment.offset;
    page.to = segment_end(segment);
    page.is_part = true;
  }
  DoOneSection(work, page);
}

void DoOneBioseqSet(FFWork& work, SeqEntry* entry) {
  if (!entry || !entry->data.pointer_value) return;
  if (entry->choice == ENTRY_SET && holds_records(record_of<BioseqSet>(entry)->class_)) {
    // Members may be such sets themselves, hence the recursion. Any other entry goes to the
    // visitor below as a whole.
    for (SeqEntry& member : each(record_of<BioseqSet>(entry)->seq_set)) {
      DoOneBioseqSet(work, &member);
    }
    return;
  }
  VisitSequencesInSep(entry, &work, SEQUENCES_MAIN, [](Bioseq* sequence, void* data) {
    DoOneBioseq(*static_cast<FFWork*>(data), sequence);
  });
}

}  // namespace quorl
