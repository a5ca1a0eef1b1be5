// The older generator of flat files: what a caller asks for, and the report while it is made.
//
// A report is a list of paragraphs. Each is one call of a line printer for one entry (entries.h);
// what the printer writes through runtime/text/paragraph_printer.h is the paragraph's text. The
// layouts decide which paragraphs there are.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "flatfile/report.h"
#include "objects/location.h"
#include "runtime/record.h"

namespace quorl {

struct RecordDates;      // entry_descriptors.h
struct StdPrintOptions;  // template_print.h
struct VQEntry;          // entries.h

enum : uint8_t {  // formats
  FMT_NUCLEOTIDE = 0,
  FMT_EMBL = 1,
  FMT_PROTEIN = 2,
  FMT_EMBL_VARIANT = 3,
  FMT_NUCLEOTIDE_VARIANT = 4,
  FMT_EMBL_PROTEIN = 5,
  FMT_GENOME_REPORT = 14,  // lineage, references, comments and the parts of the first entry
};

enum : uint8_t {  // modes: how strict a report is, by the table in job.cpp
  MODE_STRICT = 6,
  MODE_KEEP_UNPUBLISHED = 7,
  MODE_ALL_ENTRIES = 8,
  MODE_SEGMENT_PARTS = 9,
  MODE_NO_LOCAL_STRICT = 10,
  MODE_ACCESSION_LOCUS = 11,
  MODE_NO_LOCAL = 12,
  MODE_PARTIAL_REPORT = 13,
};

// What a caller asks for. Nothing in it is owned, and no report changes it.
struct Doz2azJob {
  uint8_t format = FMT_NUCLEOTIDE, mode = MODE_STRICT;

  // What is printed: an entry, a submission or a location.
  SeqEntry* entry = nullptr;
  SeqSubmit* submission = nullptr;
  const SeqLoc* location = nullptr;
  uint16_t entity_id = 0;
  uint32_t item_id = 0;            // a feature that gives the definition line
  const SeqId* only_id = nullptr;  // only the sequence whose best identifier this is

  bool show_gene = true;  // genes keep their key
  bool show_sequence = true;
  bool show_version = false;         // the VERSION line, and accessions with versions
  bool whole_view = false;           // a segmented or delta sequence as one entry ...
  bool features_from_parts = false;  // ... with the features of its parts
  bool genome_view = false;          // the parts of a sequence in place of features and residues
  bool contig_view = false;          // of the reference collection
  bool show_map_entries = false;     // entries for the maps of a segmented sequence
  bool header_only = false;
  bool old_locus_layout = false;       // names of 10 letters, lengths of 7 digits
  bool organism_from_orgname = false;  // /organism is the formal name
  bool dorvex_comments = false;        // print those of the submission tool
  int32_t comment_level = 0;           // proteins have comments below 2

  bool loose_gene_match = true;  // features of any kind take the gene around them
  bool feature_filter = true;    // drop features that run over the end of the sequence
  bool version_checks = false;
  bool error_messages = true;  // tell what is wrong with the record
  bool warn_empty_paragraph = false;

  bool no_hold = false;  // don't hold the cache of records meanwhile
  bool free_cache_after = false;

  std::FILE* output = nullptr;
  const StdPrintOptions* print_options = nullptr;  // for DBSOURCE; null for the usual ones

  // Where the record keeps its dates, for proteins that have none. Found when it is needed, and
  // shared by the reports of all its entries.
  std::shared_ptr<const RecordDates> record_dates;

  // The job that callbacks get is that of the report: below it tells of the paragraph.
  void* user_data = nullptr;
  void (*count_callback)(const Doz2azJob& job, int32_t paragraphs, void* user_data) = nullptr;
  void (*string_callback)(const Doz2azJob& job, const char* text, void* user_data) = nullptr;
  void (*end_callback)(const Doz2azJob& job, void* user_data) = nullptr;

  // The paragraph at hand.
  int32_t paragraph_index = 0;  // which reference, comment, feature or block of residues
  bool last_block = false;      // of the residues of an entry
  ItemRef item;                 // what it was made from; printers set it when they know better
};

// What a mode switches on.
struct ModeFlags {
  bool local_ids = false;             // entries for sequences that have no other identifier, too
  bool segment_parts = false;         // an entry for each part of a segmented sequence
  bool drop_invalid = false;          // features and qualifiers that fail their checks
  bool drop_foreign_patents = false;  // references to patents that the sequence isn't from
  bool drop_negative_length = false;  // proteins
  bool tagged_locus = false;          // the locus name may come from a general identifier
  bool date_warnings = false;
  bool plain_residues = false;  // proteins in the IUPAC alphabet, not in the extended one
  bool genetic_code = false;    // /transl_table
  bool report_tagged_locus = false;
  bool keep_unpublished = false;  // the texts of unpublished citations, and references unchecked
};

constexpr bool is_embl_layout(const Doz2azJob& job) {
  return job.format == FMT_EMBL || job.format == FMT_EMBL_VARIANT || job.format == FMT_EMBL_PROTEIN;
}
constexpr bool is_protein_layout(const Doz2azJob& job) {
  return job.format == FMT_PROTEIN || job.format == FMT_EMBL_PROTEIN;
}

// A report while it is made. It begins as a copy of the job, in which the layouts note what they
// find, so that the next report of the same job begins afresh.
struct Awp : Doz2azJob {
  explicit Awp(const Doz2azJob& job);
  ~Awp();
  Awp(const Awp&) = delete;
  Awp& operator=(const Awp&) = delete;

  Owned<SeqLoc, SeqLocFree> stretch;  // the location, or as much of it as the sequence has
  ModeFlags flags;
  bool confidential = false;    // by the submission
  bool variant_layout = false;  // formats 3 and 4

  std::string base_locus;  // the name that the parts of a segmented sequence share
  int32_t segment_count = 0;
  Bioseq* segmented_master = nullptr;
  BioseqSet* parts_set = nullptr;  // that holds the segments
  std::vector<std::unique_ptr<VQEntry>> entries;
};

// Writes the lines of one paragraph, or none.
using LinePrinter = void (*)(Awp& run, VQEntry& entry);

// A paragraph, or several that differ in their index only, as the residues of an entry.
struct Pap {
  LinePrinter print;
  VQEntry* entry;
  int32_t index = 0;         // for Doz2azJob::paragraph_index, of the first one
  int32_t count = 1;         // so many in a row
  bool xx_after = false;     // a line "XX" follows
  bool is_residues = false;  // the last one has Doz2azJob::last_block
  ItemRef item;
};

}  // namespace quorl
