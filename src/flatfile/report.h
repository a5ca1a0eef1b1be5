// Flat files: records as people read them, from LOCUS to the closing "//".
//
// A report has a page for each sequence, made of blocks (LOCUS, DEFINITION, a feature, a stretch of
// sequence ...). Either it is written while it is made, and nothing of it is kept (SeqEntryToVqbk),
// or it is held as a job whose blocks are asked for one by one, in any order (asn2vqbk_setup).
//
// Threads may make reports of one record together. They build its feature index if there is none,
// and leave it as it is, unless annotations are fetched (FFExtra): then nobody else may use it.
#pragma once

#include <compare>
#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <vector>

#include "objects/forward.h"
#include "runtime/record.h"

namespace quorl {

struct AsnIo;
struct AsnType;

enum FlatFormat : int32_t {
  FLAT_MARDECK = 1,   // nucleotides in the style of the sequence database
  FLAT_EMBL = 2,      // nucleotides in the style of the European one
  FLAT_PELGRITH = 3,  // proteins in the database style
  FLAT_EMBL_PROTEIN = 4,
  FLAT_TABLE = 5,  // features in five columns
};
constexpr bool is_database_style(FlatFormat format) {
  return format == FLAT_MARDECK || format == FLAT_PELGRITH;
}
constexpr bool is_embl_style(FlatFormat format) {
  return format == FLAT_EMBL || format == FLAT_EMBL_PROTEIN;
}

enum FlatMode : int32_t {
  FLATMODE_RELEASE = 1,  // strict: what a release must not hold is left out, or fails the report
  FLATMODE_SERVICE = 2,  // for the retrieval service
  FLATMODE_TOOL = 3,     // for submission tools
  FLATMODE_DUMP = 4,     // everything as it stands
};

enum FlatStyle : int32_t {
  FLATSTYLE_NORMAL = 1,
  FLATSTYLE_SEGMENTED = 2,  // a page for each part of a segmented sequence
  FLATSTYLE_MASTER = 3,     // a segmented sequence as one, in its own coordinates
  FLATSTYLE_CONTIG = 4,     // as the join of its parts
};

enum FlatFlags : uint32_t {
  FLAT_HTML = 0x1,
  FLAT_XML = 0x2,  // records for other programs, in place of pages
  FLAT_ASN1 = 0x3,
  FLAT_OUTPUT_KIND = 0x3,  // a mask
  FLAT_CONTIG_FEATURES = 0x4,
  FLAT_CONTIG_SOURCES = 0x8,
  FLAT_FAR_PRODUCTS = 0x10,           // may be fetched for their translations
  FLAT_TRANSLATE_NO_PRODUCT = 0x20,   // coding regions that have none
  FLAT_TRANSLATION = 0x30,            // a mask; both: translate every coding region
  FLAT_REFERENCE_CONVENTIONS = 0x40,  // as for the reference collection
  FLAT_FAR_FEATURES = 0x180,          // a mask: FarFeatures
  FLAT_GENPROD_CODING = 0x200,        // a transcript's coding region on the genome
  FLAT_GENPROD_GENE = 0x400,          // a transcript's gene on it
  FLAT_CONTIG_AND_SEQUENCE = 0x800,
  FLAT_TRANSCRIPTIONS = 0x1000,
  FLAT_PEPTIDES = 0x2000,
  FLAT_OWN_EXCHANGE = 0x4000,  // in the format of this database, not in the common one
  FLAT_OLD_LOCUS = 0x8000,
  FLAT_COMPACT_GAPS = 0x10000,
  FLAT_PRIMARY = 0x20000,  // for the components of a delta sequence, too
};

enum FlatCustom : uint32_t {
  FLATHIDE_FEATURES = 0x4,
  FLATHIDE_IMPORTED = 0x8,  // but operons
  FLATHIDE_VARIATIONS_REPEATS = 0x10,
  FLATHIDE_SITES = 0x20,  // regions, bonds and sites
  FLATHIDE_DOMAINS = 0x40,
  FLATHIDE_PRODUCT_FEATURES = 0x80,
  FLATHIDE_REFERENCES = 0x700,  // a mask: ReferenceFilter
  FLATTABLE_ALL_SEQUENCES = 0x800,
  FLATTABLE_REFERENCES = 0x1000,
  FLATHIDE_SOURCES = 0x2000,
  FLATHIDE_GAPS = 0x4000,
  FLATHIDE_SEQUENCE = 0x8000,
  FLAT_NO_COMPACT_GAPS = 0x10000,
  FLATHIDE_GO_TERMS = 0x20000,
  FLATHIDE_TRANSLATIONS = 0x40000,
  FLATHIDE_EVIDENCE = 0x80000,
};

// Sequences that the record refers to and doesn't hold: fetched together before the report begins,
// and kept for its life.
enum FlatLocks : uint32_t {
  FLATLOCK_COMPONENTS = 0x2,  // with a location: of the sequences that it names
  FLATLOCK_LOCATIONS = 0x4,   // where features lie
  FLATLOCK_PRODUCTS = 0x8,
  // Identifiers that the application looks up in one go (sequence_hooks.h).
  FLATLOOKUP_COMPONENTS = 0x10,
  FLATLOOKUP_LOCATIONS = 0x20,
  FLATLOOKUP_PRODUCTS = 0x40,
  FLATLOOKUP_OTHER = 0x380,  // a mask
};

enum BlockType : int32_t {
  BLOCK_HEAD = 1,
  BLOCK_LOCUS,
  BLOCK_DEFLINE,
  BLOCK_ACCESSION,
  BLOCK_VERSION,
  BLOCK_PROJECT,
  BLOCK_PID,
  BLOCK_DBSOURCE,
  BLOCK_DATE,
  BLOCK_KEYWORDS,
  BLOCK_SEGMENT,
  BLOCK_SOURCE,
  BLOCK_ORGANISM,
  BLOCK_REFSTATS,
  BLOCK_REFERENCE,
  BLOCK_PRIMARY,
  BLOCK_COMMENT,
  BLOCK_FEATSTATS,
  BLOCK_FEATHEADER,
  BLOCK_SOURCEFEAT,
  BLOCK_FEATURE,
  BLOCK_BASECOUNT,
  BLOCK_ORIGIN,
  BLOCK_SEQUENCE,
  BLOCK_CONTIG,
  BLOCK_WGS,
  BLOCK_GENOME,
  BLOCK_SLASH,
  BLOCK_TAIL
};
const char* asn2vqbk_block_label(int32_t type);  // "locus"; null for none

// The item of a record that something was made from.
struct ItemRef {
  uint16_t entity_id = 0;
  uint16_t item_type = 0;  // OBJ_..., 0 for the sequence itself
  uint32_t item_id = 0;
  auto operator<=>(const ItemRef&) const = default;
};

using FlatCallback = void (*)(const char* text, void* data, int32_t block_type, uint16_t entity,
                              uint16_t item_type, uint32_t item_id);

// What people look a page up by.
struct FlatIndexRecord {
  std::string locus, accession;
  std::string version;    // without the accession
  std::string kx_number;  // empty for none
  std::string division, length;
  // In order, each once.
  std::vector<std::string> authors, genes, journals, keywords, secondary_accessions;
};

// What a caller may add.
struct FFExtra {
  FlatCallback callback = nullptr;  // gets each piece of text
  void* callback_data = nullptr;
  const char *head = nullptr, *tail = nullptr;  // around the report
  // What a page says, for other programs. Each is filled anew when the last block of a page, "//",
  // is written or formatted.
  FlatIndexRecord* index_record = nullptr;
  VQSeq* exchange_record = nullptr;
  // Gets the exchange record of each page, in place of the caller's own; under the type, if any.
  AsnIo* exchange_stream = nullptr;
  AsnType* exchange_type = nullptr;
  // More annotations for a record, as a list of sequences that hold them, and what frees the list.
  ValNode* (*fetch_annotations)(int32_t kx_number, void* data) = nullptr;
  void (*release_annotations)(ValNode* sequences, void* data) = nullptr;
  void* fetch_data = nullptr;
  // The kx numbers of the records before and behind this one, for links on a page for the browser.
  int32_t previous_number = 0, next_number = 0;
  bool reindex = true;  // at the end, without the additional annotations
};

struct FFOptions {
  int32_t format = 0, mode = 0, style = 0;  // 0 for the usual one
  uint32_t flags = 0, custom = 0;           // FlatFlags, FlatCustom
  uint32_t locks = 0;                       // FlatLocks
  const FFExtra* extra = nullptr;
};

struct FFJob;
FFJob* asn2vqbk_cleanup(FFJob* job);  // null
using OwnedReport = Owned<FFJob, asn2vqbk_cleanup>;

// Null when there is nothing to show, or a release can't have the record. The record must stay as
// it is for the life of the job.
OwnedReport asn2vqbk_setup(Bioseq* bioseq, BioseqSet* set, const SeqLoc* location,
                           const FFOptions& options);
int32_t paragraph_count(const FFJob& job);
struct ParagraphInfo {
  BlockType type;
  ItemRef item;
};
ParagraphInfo paragraph_info(const FFJob& job, int32_t paragraph);
// Those that were made from an item, in order: what a viewer marks when the item is chosen.
std::vector<int32_t> paragraphs_of(const FFJob& job, const ItemRef& item);
// The text of a block; none for a number that no block has.
std::optional<std::string> asn2vqbk_format(FFJob& job, int32_t paragraph);

// Writes the report of an entry, or of a location when there is none, to the file (which may be
// null), the callback and the stream of exchange records. False when nothing was shown, a release
// can't have it, or it could not be written.
bool SeqEntryToVqbk(SeqEntry* entry, const SeqLoc* location, const FFOptions& options,
                    std::FILE* file);
bool BioseqToVqbk(Bioseq* bioseq, const SeqLoc* location, const FFOptions& options,
                  std::FILE* file);

// The qualifiers of an indexed feature, a line for each and more for long ones, without the blanks
// in front. Empty when the feature isn't found on its sequence.
std::string FormatFeatureQuals(const SeqFeat* feature);

}  // namespace quorl
