/*
 * Turns the FASTA records of a file into chains of query locations, one batch a call, and warns
 * when the file seems to hold the other molecule. A record is counted and checked, then either
 * kept, with its location and mask appended to the batch, or freed. The caller's counter carries
 * the place in the file from one batch to the next, and the MoleculeCheck in the options gathers
 * its evidence over the batches. Callers that have a single sequence get the same check from the
 * functions at the end.
 */
#include "search_api/query_reader.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <string>

#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "search_api/mask_locations.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/fasta/molecule_check.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/alphabet.h"

namespace quorl {

namespace {

// While it lives, new records wait to be indexed together.
struct HeldIndexing {
  HeldIndexing() { SeqMgrHoldIndexing(true); }
  // Runs on every way out of the scope, so that indexing can't stay held.
  ~HeldIndexing() { SeqMgrHoldIndexing(false); }
};

void note_genetic_code(Bioseq* sequence, int32_t code) {
  BioSource* source = BioSourceNew();
  source->org = OrgRefNew();
  source->org->orgname = OrgNameNew();
  source->org->orgname->gcode = uint8_t(code);
  SeqDescrAddPointer(&sequence->descr, DESCR_SOURCE, source);
}

// The part of a query that is searched; null when its range lies behind its end.
SeqLoc* query_location(const Bioseq* sequence, const QueryBatchOptions& options) {
  // The options count from 1, the location from 0. For 150 letters, start 10 and end 200 give 9 to
  // 149, and start 151 gives null. An empty sequence has -1 as its last position and gives null
  // too.
  const int32_t last = sequence->length - 1;
  const int32_t from = std::max(options.start - 1, 0);
  const int32_t to = options.end > 0 ? std::min(options.end - 1, last) : last;
  if (to < from) return nullptr;
  const SeqId* id = SeqIdFindBest(sequence->id, SEQID_KX);
  uint8_t strand = STRAND_UNKNOWN;
  if (options.nucleotide) strand = options.strand ? options.strand : uint8_t(STRAND_BOTH);
  const bool one_strand = strand == STRAND_PLUS || strand == STRAND_MINUS;
  // An interval is needed to state a strand or a part; a full sequence, if not limited to one
  // strand, is given by its identifier alone.
  if (one_strand || from > 0 || to < last) return SeqLocIntNew(from, to, strand, id);
  return whole_location(id);
}

// Those that a note of the reader counts; gaps are none.
int64_t count_lost_letters(const char* removed) {
  // Behind its first line break the note lists numbers, each with a blank and a character,
  // separated by commas. "12 X,3 -" behind the break gives 12, because the hyphen is no letter.
  int64_t count = 0;
  for (const char* entry = std::strchr(removed, '\n'); entry; entry = std::strchr(entry, ',')) {
    char* letter;  // behind a blank
    const long number = std::strtol(++entry, &letter, 10);
    if (std::isalpha(uint8_t(letter[1]))) count += number;
  }
  return count;
}

std::string text_of_removed(long place, const char* removed) {
  return "Sequence number " + std::to_string(place) + ", " + removed;
}

void add_nucleotides(const Bioseq* sequence, const char* removed, MoleculeCheck* molecule) {
  // Lost letters count in the total as well: 90 kept and 10 lost are added as 10 of 100.
  const int64_t lost = removed ? count_lost_letters(removed) : 0;
  molecule->add(sequence->length + lost, lost);
}

void add_protein(const Bioseq* sequence, MoleculeCheck* molecule) {
  const auto* residues = static_cast<const ByteStore*>(sequence->seq_data);
  if (residues) molecule->add(residues->bytes(), 0);
}

}  // namespace

int64_t QUORL_GetQuerySeqLoc(std::FILE* file, const QueryBatchOptions& options, int32_t* counter,
                             SeqLoc** queries_out, ValNode** masks) {
  const HeldIndexing hold;
  const int64_t limit = options.letters > 0 ? options.letters : kBatchLetters;
  // The counter is split into a prefix and a number below kBatchQueries: 16384 gives prefix 1 and
  // number 1.
  const std::string prefix = std::to_string(*counter / kBatchQueries);
  int32_t number = *counter % kBatchQueries;
  ListBuilder<SeqLocSetFree> queries;
  ListBuilder<Quorl_ValNodeMaskListFree> all_masks;
  int32_t read = 0, kept = 0;
  int64_t total = 0;
  // The total is looked at before each read, so the last query may pass the limit: with a limit of
  // 100, two queries of 60 letters make a batch of 120.
  while (total <= limit && kept < options.queries) {
    SeqLoc* mask = nullptr;
    char* removed = nullptr;
    Owned<SeqEntry, SeqEntryFree> entry(FastaToSeqEntryForDb(file, options.nucleotide, &removed,
                                                             options.believe_query, prefix.c_str(),
                                                             &number, masks ? &mask : nullptr));
    const Owned<char> removed_letters(removed);
    // No entry means either the end of the file or a record that can't be read; only feof() tells
    // them apart.
    if (!entry) {
      if (!feof(file)) {
        // Told before the fatal message, which can end the program.
        options.molecule->tell_losses();
        post_error("SearchAPI", SEV_FATAL, 1, 0,
                   "Unable to read sequence number %ld: the query file is not in FASTA format",
                   long(*counter + read));
      }
      break;
    }
    // Records that are dropped below count too, so that the places in messages match the file.
    ++read;
    auto* sequence = record_of<Bioseq>(entry.get());
    const long place = *counter + read - 1;
    if (options.nucleotide) {
      add_nucleotides(sequence, removed, options.molecule.get());
      // Kept with the check instead of being posted at once, as is done for proteins: if the file
      // turns out to hold proteins, the lost letters needn't be told.
      if (removed) options.molecule->add_loss("SearchAPI", text_of_removed(place, removed));
    } else {
      warn_of_removed_letters(place, removed);
      // For proteins only the first sequence of the file is checked.
      if (place == 1) {
        add_protein(sequence, options.molecule.get());
        options.molecule->warn("The query file");
      }
    }
    if (sequence->length < 1) {
      post_error("SearchAPI", SEV_WARNING, 0, 0, "Sequence number %ld had length %ld", place,
                 long(sequence->length));
    }
    SeqLoc* location = query_location(sequence, options);
    if (!location) {  // the record is freed at once
      if (sequence->length > 0) {
        post_error("SearchAPI", SEV_WARNING, 0, 0,
                   "Sequence number %ld has no letters in the range that was asked for", place);
      }
      // The mask is in no list yet, so nothing else would free it; the record goes with its owner.
      SeqLocFree(mask);
      continue;
    }
    if (options.nucleotide && options.genetic_code > 0) {
      note_genetic_code(sequence, options.genetic_code);
    }
    entry.release();  // stays loaded for the reports, until its batch is freed by identifier
    queries.append(location);
    // Added even when the query has no lower-case letters, so that nodes and queries stay in step.
    if (masks) all_masks.add(0, mask);
    // The whole sequence counts, even when only a range of it is searched.
    total += sequence->length;
    ++kept;
  }
  options.molecule->warn("The query file");
  *counter += read;
  if (masks) *masks = all_masks.release();
  *queries_out = queries.release();
  // A query that is kept has at least one letter, and dropped ones don't end the loop. So 0 means
  // that reading stopped before any query was kept.
  return total;
}

bool has_further_queries(std::FILE* file) {
  int next = std::fgetc(file);
  while (next != EOF && std::isspace(next)) next = std::fgetc(file);
  // Puts the character back for the reader that goes on from here. At the end of the file ungetc()
  // refuses EOF and returns it, which gives false.
  return std::ungetc(next, file) != EOF;
}

void warn_of_further_queries(std::FILE* file, const char* name, int32_t searched) {
  if (!has_further_queries(file)) return;
  if (searched == 1) {
    post_error("SearchAPI", SEV_WARNING, 1, 0, "Only the first query of %s is searched", name);
  } else {
    post_error("SearchAPI", SEV_WARNING, 1, 0, "Only the first %d queries of %s are searched",
               searched, name);
  }
}

void warn_of_removed_letters(long place, const char* removed) {
  if (!removed) return;
  post_error("SearchAPI", SEV_WARNING, 0, 0, "%s", text_of_removed(place, removed).c_str());
}

void warn_of_nucleotides(const Bioseq* sequence, const char* source) {
  // Residues that aren't stored in an amino acid code are passed over.
  if (!IsAASeqCode(sequence->seq_data_type)) return;
  MoleculeCheck molecule(sequence->seq_data_type);
  add_protein(sequence, &molecule);
  molecule.warn(source);
}

bool warn_of_protein(const Bioseq* sequence, const char* removed, const char* source) {
  if (!is_nucleotide(sequence->mol)) return false;
  MoleculeCheck molecule(sequence->seq_data_type);
  add_nucleotides(sequence, removed, &molecule);
  molecule.warn(source);
  return molecule.is_other();
}

}  // namespace quorl
