// Making a report: what is to be shown, by which rules, and where it goes.
#include <algorithm>
#include <array>
#include <utility>

#include "flatfile/items.h"
#include "flatfile/job.h"
#include "flatfile/record_kinds.h"
#include "flatfile/text/links.h"
#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "runtime/asn/stream.h"
#include "runtime/lists/value_node.h"
#include "seqaccess/features/index.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/sequence_parts.h"

namespace quorl {

namespace {

// By flag: the modes release, service, tool and dump.
constexpr std::array<std::array<bool, 4>, static_cast<size_t>(ModeFlag::count)> kModeFlags = {{
    {true, false, false, false},  // skip_local_ids
    {true, true, false, false},   // hide_odd_kinds
    {true, true, false, false},   // drop_bad_citations
    {true, true, true, false},    // no_affiliation
    {true, true, false, false},   // drop_illegal_qualifiers
    {true, true, false, false},   // check_values
    {true, true, false, false},   // need_mandatory_qualifiers
    {true, true, false, false},   // unknown_organism
    {true, false, false, false},  // need_reference
    {true, true, false, false},   // need_iso_journal
    {true, true, false, false},   // check_db_xrefs
    {true, true, false, false},   // embl_molecules
    {true, true, false, false},   // hide_submission_notes
    {true, false, false, false},  // need_product
    {true, false, false, false},  // no_features_on_parent
    {true, true, false, false},   // source_modifiers_in_note
    {true, true, false, false},   // drop_empty_focus
    {true, true, false, false},   // go_terms_in_note
    {true, true, true, false},    // separate_synonyms
    {true, true, false, false},   // nomenclature_in_note
    {true, true, true, false},    // protein_names_in_note
    {true, true, false, false},   // codons_in_note
    {true, true, false, false},   // one_map
    {true, false, false, false},  // no_protein_ids
}};

uint32_t mask_of(std::initializer_list<ModeFlag> flags) {
  uint32_t mask = 0;
  for (const ModeFlag flag : flags) mask |= 1u << static_cast<int>(flag);
  return mask;
}

void SetFlagsFromMode(FFJob& job, bool has_reference_id) {
  uint32_t flags = 0;
  for (size_t i = 0; i < kModeFlags.size(); ++i) {
    flags |= uint32_t{kModeFlags[i][static_cast<size_t>(job.mode) - 1]} << i;
  }
  if (has_reference_id) {
    flags &= ~mask_of({ModeFlag::source_modifiers_in_note, ModeFlag::separate_synonyms,
                       ModeFlag::codons_in_note});
    if (!job.wants_exchange()) {
      flags &= ~mask_of({ModeFlag::go_terms_in_note, ModeFlag::nomenclature_in_note});
    }
  }
  if (job.reference_conventions) {
    flags &= ~mask_of({ModeFlag::source_modifiers_in_note, ModeFlag::go_terms_in_note,
                       ModeFlag::separate_synonyms, ModeFlag::nomenclature_in_note,
                       ModeFlag::codons_in_note, ModeFlag::one_map});
  }
  job.mode_flags = flags;
}

using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

struct Shown {
  Bioseq* bioseq = nullptr;  // that was asked for
  Bioseq* walked = nullptr;  // whose page it is: for a part the segmented sequence
  OwnedLocation location;    // one interval; null for the whole sequence
};

// The location as one interval on its sequence.
OwnedLocation on_one_sequence(Bioseq* sequence, const SeqLoc* location) {
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(location, &partial5, &partial3);
  OwnedLocation merged(SeqLocMerge(sequence, location, nullptr, {.single = true}));
  if (!merged) return nullptr;
  FreeAllFuzz(merged.get());
  SetSeqLocPartial(merged.get(), partial5, partial3);
  return merged;
}

Shown resolve(const SeqLoc* location) {
  Shown shown;
  const SeqId* id = SeqLocId(location);
  if (id) shown.bioseq = BioseqFind(id);
  if (!shown.bioseq) shown.bioseq = BioseqFindFromSeqLoc(location);
  shown.walked = shown.bioseq;
  if (!shown.bioseq || location->choice == SEQLOC_WHOLE) return shown;
  index_features_once(shown.bioseq);
  Bioseq* parent = id ? SeqMgrGetParentOfPart(shown.bioseq, nullptr) : nullptr;
  if (parent) shown.walked = parent;
  if (parent || !id) shown.location = on_one_sequence(shown.walked, location);
  if (!shown.location) shown.location.reset(SeqLocCopy(location));
  keep_on_sequence(shown.location.get(), shown.walked);
  if (covers_all(shown.location.get(), shown.walked) &&
      SeqLocStrand(shown.location.get()) != STRAND_MINUS) {
    shown.location.reset();
  }
  return shown;
}

// Of a sequence database, and of no collection that is built from its records.
bool is_plain_database_record(const RecordKinds& kinds) {
  return kinds.international && !kinds.reference_chromosome && !kinds.reference_contig &&
         !kinds.third_party;
}

FarFeatures far_features(const RecordKinds& kinds, uint32_t flags) {
  const uint32_t policy = flags & FLAT_FAR_FEATURES;
  if (kinds.reference_chromosome || is_plain_database_record(kinds)) {
    return policy == 0x80 || kinds.near_features_only ? FarFeatures::near_only
                                                      : FarFeatures::near_first;
  }
  if (kinds.reference_contig || kinds.third_party || kinds.near_features_only) {
    return FarFeatures::near_only;
  }
  return static_cast<FarFeatures>(policy >> 7);
}

void set_options(FFJob& job, const FFOptions& options, const RecordKinds& kinds) {
  const uint32_t flags = options.flags, custom = options.custom;
  job.format = options.format ? static_cast<FlatFormat>(options.format) : FLAT_MARDECK;
  job.mode = options.mode >= FLATMODE_RELEASE && options.mode <= FLATMODE_DUMP
                 ? static_cast<FlatMode>(options.mode)
             : options.mode == 0 ? FLATMODE_TOOL
                                 : FLATMODE_DUMP;
  job.html = (flags & FLAT_OUTPUT_KIND) == FLAT_HTML;
  if (job.html) job.site = host_setting("WWWOSTREL", "ZORV_URL_BASE");
  job.reference_conventions = flags & FLAT_REFERENCE_CONVENTIONS;
  SetFlagsFromMode(job, kinds.reference);
  job.multi_interval_genes = kinds.multi_interval_genes;
  job.far_products = (flags & FLAT_TRANSLATION) || is_plain_database_record(kinds);
  job.translate_without_product = (flags & FLAT_TRANSLATION) == FLAT_TRANSLATE_NO_PRODUCT;
  job.always_translate = (flags & FLAT_TRANSLATION) == FLAT_TRANSLATION;
  job.transcriptions = flags & FLAT_TRANSCRIPTIONS;
  job.peptides = flags & FLAT_PEPTIDES;
  job.hide_go_terms = custom & FLATHIDE_GO_TERMS;
  job.hide_translations = custom & FLATHIDE_TRANSLATIONS;
  job.hide_evidence = custom & FLATHIDE_EVIDENCE;
  job.database_style = is_database_style(job.format) && !(flags & FLAT_OLD_LOCUS);
  job.compact_gaps = job.streaming && is_database_style(job.format) &&
                     ((flags & FLAT_COMPACT_GAPS) || (job.html && job.mode == FLATMODE_SERVICE)) &&
                     !(custom & FLAT_NO_COMPACT_GAPS);
  const bool is_set_table =
      job.format == FLAT_TABLE && job.set && !(custom & FLATTABLE_ALL_SEQUENCES);
  job.in_table_skip_proteins = job.in_table_skip_products = is_set_table;
}

void set_work(FFWork& work, const FFOptions& options, const RecordKinds& kinds, SeqEntry* top) {
  const uint32_t flags = options.flags;
  const FFJob& job = work.job;
  work.contig_features = flags & FLAT_CONTIG_FEATURES;
  work.contig_sources = flags & FLAT_CONTIG_SOURCES;
  if (job.mode == FLATMODE_SERVICE && !work.contig_features) {
    work.small_contig_features = true;
    work.contig_sources = false;
  }
  work.far_features = far_features(kinds, flags);
  work.old_style = flags & FLAT_OLD_LOCUS;
  work.base_count = job.mode == FLATMODE_TOOL || job.mode == FLATMODE_DUMP || work.old_style;
  work.primary = flags & FLAT_PRIMARY;
  work.hidden = options.custom;
  work.reference_filter = static_cast<ReferenceFilter>((options.custom & FLATHIDE_REFERENCES) >> 8);
  work.is_genprod_set = Bioseq_set_class(top) == SETCLASS_GEN_PROD_SET;
  work.genprod_coding = work.is_genprod_set && (flags & FLAT_GENPROD_CODING);
  work.genprod_gene = work.is_genprod_set && (flags & FLAT_GENPROD_GENE);
  work.contig_and_sequence = flags & FLAT_CONTIG_AND_SEQUENCE;
  work.feature_count = kinds.feature_count;
  work.other_database_accession = kinds.other_database_accession;
  const ObjMgrData* data = ObjMgrGetData(job.entity_id);
  if (data && data->datatype == OBJ_SEQSUB) {
    const auto* submission = static_cast<const SeqSubmit*>(data->dataptr);
    if (submission->datatype == SUBMIT_ENTRIES) {
      work.submission = submission;
      work.hold_until_published = submission->sub && submission->sub->hup;
    }
  }
}

// What the caller fetches is indexed with the record's own features.
void add_features(FFJob& job, const FFOptions& options, const RecordKinds& kinds) {
  const bool has_own_names = kinds.international || kinds.third_party_own || kinds.only_local ||
                             kinds.reference || kinds.swissprot || kinds.general;
  if (job.format != FLAT_TABLE && !(options.custom & FLATHIDE_GAPS) && has_own_names) {
    job.shows_gaps = true;
    job.shows_joints = kinds.swissprot;
  }
  const FFExtra* extra = options.extra;
  const int32_t number = job.bioseq ? kx_number(job.bioseq->id) : 0;
  if (extra) {
    job.fetch_annotations = extra->fetch_annotations;
    job.release_annotations = extra->release_annotations;
    job.fetch_data = extra->fetch_data;
  }
  if (job.fetch_annotations && number > 0) {
    job.fetched_annotations = job.fetch_annotations(number, job.fetch_data);
  }
  if (extra) job.reindex = extra->reindex;
  if (!job.fetched_annotations) return;
  SeqMgrClearFeatureIndexes(job.entity_id, nullptr);
  job.index_features();
}

void lock_far_sequences(FFJob& job, uint32_t locks, SeqEntry* top, const SeqLoc* location) {
  uint32_t kinds = 0;
  if (locks & FLATLOCK_LOCATIONS) kinds |= FAR_LOCATIONS;
  if (locks & FLATLOCK_PRODUCTS) kinds |= FAR_PRODUCTS;
  const bool of_location = locks & FLATLOCK_COMPONENTS && location;
  if (locks & FLATLOCK_COMPONENTS && !location) kinds |= FAR_COMPONENTS;
  if (kinds || of_location) {
    job.far_sequences = LockFarComponentsEx(top, kinds, of_location ? location : nullptr);
  }
  uint32_t lookups = 0;
  if (locks & FLATLOOKUP_COMPONENTS) lookups |= FAR_COMPONENTS;
  if (locks & FLATLOOKUP_LOCATIONS) lookups |= FAR_LOCATIONS;
  if (locks & FLATLOOKUP_PRODUCTS) lookups |= FAR_PRODUCTS;
  lookups |= (locks & FLATLOOKUP_OTHER) >> 3;
  if (lookups) LookupFarSeqIDs(top, lookups);
}

constexpr char kHead[] =
    "<!DOCTYPE html PUBLIC \"-//W3C//DTD XHTML 1.0 Transitional//EN\" "
    "\"http://www.w3.org/TR/xhtml1/DTD/xhtml1-transitional.dtd\">\n"
    "<html xmlns=\"http://www.w3.org/1999/xhtml\" lang=\"en\" xml:lang=\"en\">\n<head>\n"
    "<meta http-equiv=\"Content-Type\" content=\"text/html; charset=us-ascii\" />\n"
    "<title>Mardeck entry</title>\n</head>\n<body>\n<hr />\n";
constexpr char kTail[] = "<hr />\n</body>\n</html>\n";

void write_frame(FFJob& job, const char* given, const char* usual, BlockType type) {
  const char* text = given ? given : job.html ? usual : "";
  if (*text) job.output.write(text, type, {job.entity_id, 0, 0});
}

OwnedReport asn2vqbk_setup_ex(Bioseq* bioseq, BioseqSet* set, const SeqLoc* location,
                              const FFOptions& options, const FFOutput* output,
                              AsnIo* file_stream) {
  OwnedReport job(new FFJob);
  Shown shown;
  if (location) {
    const EntityScope own(ObjMgrGetEntityIDForPointer(bioseq ? static_cast<void*>(bioseq) : set));
    shown = resolve(location);
    if (!shown.bioseq) return nullptr;
  } else {
    shown.bioseq = shown.walked = bioseq;
  }
  job->bioseq = shown.bioseq;
  if (!job->bioseq) job->set = set;
  const void* record = job->bioseq ? static_cast<void*>(job->bioseq) : set;
  if (!record) return nullptr;
  job->entity_id = ObjMgrGetEntityIDForPointer(record);
  SeqEntry* top = top_entry_of(record);
  if (!job->entity_id || !top) return nullptr;
  job->location = std::move(shown.location);
  job->streaming = output;
  if (output) job->output = *output;
  const FFExtra* extra = options.extra;
  if (extra) {
    job->index_record = extra->index_record;
    job->exchange_record = extra->exchange_record;
    job->exchange_stream = extra->exchange_stream;
    job->exchange_type = extra->exchange_type;
  }
  if (file_stream) job->exchange_stream = file_stream;
  job->exchange_as_insd = !(options.flags & FLAT_OWN_EXCHANGE);

  const EntityInUse in_use(job->entity_id);
  job->index_features();
  const RecordKinds kinds = kinds_of_record(job->entity_id);
  set_options(*job, options, kinds);
  if (job->mode == FLATMODE_RELEASE && kinds.lacks_version) return nullptr;
  const RememberedParts parts(job->entity_id);
  add_features(*job, options, kinds);
  lock_far_sequences(*job, options.locks, top, location);

  FFWork work(*job);
  work.style = options.style ? static_cast<FlatStyle>(options.style) : FLATSTYLE_NORMAL;
  if (work.style == FLATSTYLE_NORMAL && job->location) work.style = FLATSTYLE_MASTER;
  job->master_style = work.style == FLATSTYLE_MASTER;
  set_work(work, options, kinds, top);

  const auto walk = [&](FFWork& how) {
    if (job->bioseq) {
      DoOneBioseq(how, shown.walked);
    } else {
      DoOneBioseqSet(how, job->set->entry);
    }
  };
  const bool is_xml_file = file_stream && file_stream->mode & kAsnXml;
  if (work.has_anchors() || is_xml_file) {
    if (extra) work.previous_number = extra->previous_number;
    if (extra) work.next_number = extra->next_number;
    FFWork count = work;
    count.counts_pages = true;
    walk(count);
  }
  // Such a file has one element at its top: for several pages a list.
  const bool has_list = is_xml_file && job->page_count > 1;
  if (has_list) job->exchange_type = open_exchange_list(file_stream, job->exchange_as_insd);
  if (job->streaming) {
    write_frame(*job, extra ? extra->head : nullptr, kHead, BLOCK_HEAD);
    if (job->html) DoQuickLinkFormat(work, "<div class=\"sequence\">");
  }
  walk(work);
  if (has_list && !close_exchange_list(file_stream, job->exchange_as_insd)) job->output.fail();
  if (job->streaming) {
    if (job->html) DoQuickLinkFormat(work, "</div>");
    write_frame(*job, extra ? extra->tail : nullptr, kTail, BLOCK_TAIL);
  }

  if (job->block_count == 0 || work.missing_reference) return nullptr;
  for (const auto& section : job->sections) {
    for (const auto& block : section->blocks) {
      block->paragraph = static_cast<int32_t>(job->paragraphs.size());
      job->paragraphs.push_back(block.get());
    }
  }
  job->by_item = job->paragraphs;
  std::ranges::stable_sort(job->by_item, {}, &FFBlock::item);
  return job;
}

void close_exchange(AsnIo* stream) { AsnIoFree(stream, false); }

}  // namespace

void FFJob::index_features() const {
  if (!fetched_annotations) {
    index_features_once(bioseq ? static_cast<const void*>(bioseq) : set);
  } else if (!SeqMgrFeaturesAreIndexed(entity_id)) {
    SeqMgrIndexFeaturesEx(entity_id, nullptr, false, fetched_annotations);
  }
}

std::vector<GapFeature> FFJob::MakeGapFeats(Bioseq* sequence, const SeqLoc* stretch) const {
  if (!shows_gaps || sequence->index.entity_id != entity_id) return {};
  return MakeGapFeatsBase(sequence, stretch, shows_joints);
}

void FFJob::release_fetched(ValNode* annotations) const {
  if (annotations && release_annotations) {
    release_annotations(annotations, fetch_data);
  } else {
    for (ValNode& node : each(annotations)) BioseqFree(record_of<Bioseq>(&node));
    ValNodeFree(annotations);
  }
}

FFJob::~FFJob() {
  if (!fetched_annotations) return;
  SeqMgrClearFeatureIndexes(entity_id, nullptr);
  release_fetched(fetched_annotations);
  if (reindex) SeqMgrIndexFeatures(entity_id, nullptr);
}

FFJob* asn2vqbk_cleanup(FFJob* job) {
  delete job;
  return nullptr;
}

OwnedReport asn2vqbk_setup(Bioseq* bioseq, BioseqSet* set, const SeqLoc* location,
                           const FFOptions& options) {
  return asn2vqbk_setup_ex(bioseq, set, location, options, nullptr, nullptr);
}

bool SeqEntryToVqbk(SeqEntry* entry, const SeqLoc* location, const FFOptions& options,
                    std::FILE* file) {
  const uint32_t kind = options.flags & FLAT_OUTPUT_KIND;
  const bool has_stream = options.extra && options.extra->exchange_stream;
  const bool is_exchange = file && !has_stream && (kind == FLAT_XML || kind == FLAT_ASN1);
  const Owned<AsnIo, close_exchange> exchange(
      is_exchange ? AsnIoNew(kAsnText | kAsnOutput | kAsnFile | (kind == FLAT_XML ? kAsnXml : 0),
                             file, nullptr, nullptr, nullptr)
                  : nullptr);
  FFOutput output;
  if (!is_exchange) output.file = file;
  if (options.extra) {
    output.callback = options.extra->callback;
    output.callback_data = options.extra->callback_data;
  }
  if ((!file && !output.callback && !has_stream) || (!entry && !location)) return false;
  Bioseq* bioseq = entry && entry->choice == ENTRY_SEQ ? record_of<Bioseq>(entry) : nullptr;
  BioseqSet* set = entry && entry->choice == ENTRY_SET ? record_of<BioseqSet>(entry) : nullptr;
  const OwnedReport job =
      asn2vqbk_setup_ex(bioseq, set, location, options, &output, exchange.get());
  if (!job) return false;
  const bool written = job->output.finish();
  return written && !(job->mode == FLATMODE_RELEASE && job->release_problem);
}

bool BioseqToVqbk(Bioseq* bioseq, const SeqLoc* location, const FFOptions& options,
                  std::FILE* file) {
  if (!bioseq) return location && SeqEntryToVqbk(nullptr, location, options, file);
  return SeqEntryToVqbk(SeqMgrGetSeqEntryForData(bioseq), location, options, file);
}

}  // namespace quorl
