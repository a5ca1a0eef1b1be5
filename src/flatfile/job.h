// The insides of a flat-file report (flatfile/report.h): the job with its pages and blocks, and
// what those who build them share.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "flatfile/exchange/exchange_record.h"
#include "flatfile/gap_features.h"
#include "flatfile/report.h"
#include "flatfile/text/paragraph.h"
#include "objects/location.h"
#include "runtime/record.h"
#include "seqaccess/features/index.h"
#include "seqaccess/records/far_sequences.h"

namespace quorl {

enum class ReferenceFilter : uint8_t {
  none,
  not_virus_reviews,
  only_virus_reviews,
  only_reviews,
  first_five,
  last_five,
  hide_all = 7,
};

enum class FarFeatures : uint8_t {
  both,
  near_only,
  far_first,   // the record's own if its components have none
  near_first,  // the components' if the record has none
};

struct FFBlock {
  explicit FFBlock(BlockType type) : type(type) {}
  virtual ~FFBlock() = default;
  BlockType type;
  ItemRef item;
  int32_t section = 0;    // its index in the job
  int32_t paragraph = 0;  // the same of the block
  std::string text;       // when it is finished
};

struct FFRefBlock;  // citation/references.h

// One page.
struct FFSection {
  Bioseq* target = nullptr;
  Bioseq* bioseq = nullptr;
  int32_t segment_number = 0, segment_count = 0;
  int32_t from = 0, to = 0;
  std::vector<std::unique_ptr<FFBlock>> blocks;
  std::vector<FFRefBlock*> references;        // some of the blocks, in order
  std::string letters;                        // of the location that is shown, once they are needed
  std::vector<std::vector<GapFeature>> gaps;  // of each sequence whose features were collected
  // What the page says, while its blocks are written. Null unless such records are wanted.
  std::unique_ptr<ExchangeRecord> exchange;
  std::unique_ptr<FlatIndexRecord> index;
};

// What a mode does, by the table in job_setup.cpp.
enum class ModeFlag : uint8_t {
  skip_local_ids,
  hide_odd_kinds,
  drop_bad_citations,
  no_affiliation,
  drop_illegal_qualifiers,
  check_values,
  need_mandatory_qualifiers,
  unknown_organism,
  need_reference,
  need_iso_journal,
  check_db_xrefs,
  embl_molecules,
  hide_submission_notes,
  need_product,
  no_features_on_parent,
  source_modifiers_in_note,
  drop_empty_focus,
  go_terms_in_note,
  separate_synonyms,
  nomenclature_in_note,
  protein_names_in_note,
  codons_in_note,
  one_map,
  no_protein_ids,
  count
};

// Where finished text goes.
class FFOutput {
 public:
  std::FILE* file = nullptr;
  FlatCallback callback = nullptr;
  void* callback_data = nullptr;
  void write(std::string_view text, int32_t block_type, const ItemRef& item);
  void fail() { failed_ = true; }
  bool finish();  // false when anything could not be written
 private:
  bool failed_ = false;
};

struct FFJob {
  FFJob() = default;
  ~FFJob();
  FFJob(const FFJob&) = delete;
  FFJob& operator=(const FFJob&) = delete;

  uint16_t entity_id = 0;
  Bioseq* bioseq = nullptr;  // that was asked for, or
  BioseqSet* set = nullptr;
  Owned<SeqLoc, SeqLocFree> location;  // to show; null for whole sequences

  FlatFormat format = FLAT_MARDECK;
  FlatMode mode = FLATMODE_TOOL;
  uint32_t mode_flags = 0;
  bool html = false;
  std::string site;  // the address of the maker's record pages, for links
  bool far_products = false, translate_without_product = false, always_translate = false;
  bool transcriptions = false, peptides = false;
  bool hide_translations = false, hide_evidence = false, hide_go_terms = false;
  bool master_style = false;
  bool database_style = false;  // of SOURCE and ORGANISM
  bool reference_conventions = false;
  bool compact_gaps = false;
  bool multi_interval_genes = false;  // some gene has several intervals
  bool in_table_skip_proteins = false, in_table_skip_products = false;

  bool release_problem = false;  // something that a release must not have

  int32_t section_count = 0, block_count = 0;  // made, whether they are kept or not
  std::vector<std::unique_ptr<FFSection>> sections;
  std::vector<FFBlock*> paragraphs;   // of all sections, in order
  std::vector<FFBlock*> by_item;      // the same, by the items that they were made from
  int32_t page_count = 0;             // 0 unless they were counted first
  std::vector<int32_t> page_numbers;  // kx numbers, of pages that lead to each other
  bool streaming = false;             // blocks are written and forgotten
  FFOutput output;
  // The caller's, that get what a page says when it is finished.
  FlatIndexRecord* index_record = nullptr;
  VQSeq* exchange_record = nullptr;
  AsnIo* exchange_stream = nullptr;
  AsnType* exchange_type = nullptr;
  bool exchange_as_insd = true;

  LockedSequences far_sequences;
  bool shows_gaps = false, shows_joints = false;  // as features
  ValNode* fetched_annotations = nullptr;
  ValNode* (*fetch_annotations)(int32_t kx_number, void* data) = nullptr;
  void (*release_annotations)(ValNode*, void*) = nullptr;
  void* fetch_data = nullptr;
  bool reindex = true;

  bool has(ModeFlag flag) const { return mode_flags >> static_cast<int>(flag) & 1; }
  void index_features() const;  // with what was fetched
  // That a page shows as features of the sequence: those that touch the stretch, or all for null.
  std::vector<GapFeature> MakeGapFeats(Bioseq* sequence, const SeqLoc* stretch) const;
  void release_fetched(ValNode* annotations) const;
  bool wants_exchange() const { return exchange_record || exchange_stream; }
  bool is_strict() const { return mode == FLATMODE_RELEASE || mode == FLATMODE_SERVICE; }
  Paragraph FFStartPrint(const ParagraphLayout& layout) const { return {format, html, layout}; }
  FFString FFGetString() const { return FFString(html); }
};

struct SegmentWithFeatures {
  SegmentIndexContext segment;
  int32_t reach;  // pages that begin behind it show none of them
};

// What the builders of the blocks of a section share.
struct FFWork {
  explicit FFWork(FFJob& job) : job(job) {}
  FFJob& job;
  FlatStyle style = FLATSTYLE_NORMAL;

  bool contig_features = false, contig_sources = false;
  bool small_contig_features = false;  // of records up to a million residues
  FarFeatures far_features = FarFeatures::both;
  bool old_style = false;
  bool base_count = false, primary = false;
  uint32_t hidden = 0;  // FlatCustom
  ReferenceFilter reference_filter = ReferenceFilter::none;
  bool is_genprod_set = false, genprod_coding = false, genprod_gene = false;
  bool contig_and_sequence = false;

  int32_t feature_count = 0;              // of the entry, without gaps and fetched ones
  bool other_database_accession = false;  // some accession isn't one of the sequence database's
  const SeqSubmit* submission = nullptr;
  bool hold_until_published = false;
  bool missing_reference = false;

  int32_t previous_number = 0, next_number = 0;  // kx numbers of the pages around the report
  bool counts_pages = false;                     // only, and notes their numbers

  // The section that is being built.
  FFSection* section = nullptr;
  Bioseq* target = nullptr;  // that the section is about
  Bioseq* parent = nullptr;  // the segmented sequence of a part, else the target
  Bioseq* bioseq = nullptr;  // whose data is shown
  Bioseq* reference_source = nullptr;
  int32_t segment_number = 0, segment_count = 0, real_part_count = 0;
  int32_t from = 0, to = 0;
  int32_t kx_number = 0;
  bool is_part = false, contig = false;
  std::string base_name;  // of a segmented record's LOCUS lines
  // The pages of its parts show the features of the same segments, of those that have any.
  struct {
    const Bioseq* whole = nullptr;
    std::vector<SegmentWithFeatures> segments;
  } with_features;

  ExchangeRecord* exchange() const { return section->exchange.get(); }
  FlatIndexRecord* index() const { return section->index.get(); }
  const SeqLoc* location() const { return job.location.get(); }
  bool hides(FlatCustom what) const { return hidden & what; }
  // Do the pages lead to each other by links?
  bool has_anchors() const {
    return job.html && job.mode == FLATMODE_SERVICE && job.streaming &&
           is_database_style(job.format);
  }
};

// Walks the sequences that are asked for and builds a page for each (section_walk.cpp).
void DoOneBioseqSet(FFWork& work, SeqEntry* entry);
void DoOneBioseq(FFWork& work, Bioseq* sequence);

// Takes a block into the section. When the report is written at once, so is the block; a reference
// stays until the section is finished.
void Asn2vqAddBlock(FFWork& work, std::unique_ptr<FFBlock> block);
inline void Asn2vqAddBlock(FFWork& work, BlockType type, const ItemRef& item, std::string text) {
  auto block = std::make_unique<FFBlock>(type);
  block->item = item;
  block->text = std::move(text);
  Asn2vqAddBlock(work, std::move(block));
}
void DoQuickLinkFormat(FFWork& work, std::string_view markup);  // writes HTML between the blocks
// "comment": <a name="comment_123"></a>. It is only added to pages that lead to each other.
std::string anchor(const FFWork& work, std::string_view name);
void add_anchor(FFWork& work, std::string_view name);

}  // namespace quorl
