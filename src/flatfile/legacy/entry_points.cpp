/*
 * Turns an entry, a submission or a location into a job, sets the view options that suit the
 * sequence, and runs the job to a file or into paragraphs in memory. The public functions differ
 * mainly in the options they set; print_records does the printing for files, and collect for
 * memory. Both take a location as it is and send all else through each_record, which walks the
 * entries of a submission, and each_member, which opens collections down to single records. A job
 * that couldn't be created is an empty optional and ends as false, no paragraphs or none.
 */
#include "flatfile/legacy/entry_points.h"

#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/entry_names.h"
#include "flatfile/legacy/html_links.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/legacy/print_run.h"
#include "objects/entry.h"
#include "objects/exchange/submission.h"
#include "objects/ids/seqid.h"
#include "objects/residue_data.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entity_ids.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/asn/stream.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "seqaccess/features/index_block.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Does a set hold records that have nothing to do with each other?
bool is_collection(const SeqEntry& entry) {
  // The choice has to be tested first, as the data of an entry is a BioseqSet only when it says
  // so.
  if (entry.choice != ENTRY_SET) return false;
  const uint8_t kind = record_of<BioseqSet>(&entry)->class_;
  // The second test is a range, so it depends on the numeric order of the class constants: each
  // value from SETCLASS_MUT_SET to SETCLASS_ECO_SET counts as a collection.
  return kind == SETCLASS_MARDECK || (kind >= SETCLASS_MUT_SET && kind <= SETCLASS_ECO_SET);
}

// Recurses until an entry is no collection and visits that one whole. A collection of two, whose
// second member is a collection of three, gives four visits. The job comes by value, so that each
// level can change its entry without touching the caller's.
template <class Visit>
void each_member(Doz2azJob job, const Visit& visit) {
  // An entry without data is passed over without a visit.
  if (!job.entry->data.pointer_value) return;
  if (!is_collection(*job.entry)) return visit(job);
  // Set before the loop, so that the copies carry the dates down and nested collections don't look
  // them up again.
  if (is_protein_layout(job) && !job.record_dates)
    job.record_dates = dates_of_record(job.entity_id);
  for (SeqEntry& member : each(record_of<BioseqSet>(job.entry)->seq_set)) {
    job.entry = &member;
    each_member(job, visit);
  }
}

// Calls with the job for each record. A submission may have several.
template <class Visit>
void each_record(const Doz2azJob& job, const Visit& visit) {
  if (!job.entry) return;
  // The chain of entries is followed only when the job still points to the head of the
  // submission's list. A job that was narrowed to another entry gets just that one.
  if (!job.submission || job.entry != job.submission->data) return each_member(job, visit);
  Doz2azJob one = job;
  for (SeqEntry& entry : each(job.entry)) {
    one.entry = &entry;
    each_member(one, visit);
  }
}

// Writes through a stream laid over the caller's file. It is flushed before the records follow in
// the same file, and freed with false so that the file stays open for them. It is freed after a
// failed write, too.
bool write_submission_block(const SeqSubmit& submission, std::FILE* output) {
  AsnIo* stream = AsnIoNew(kAsnText | kAsnOutput, output, nullptr, nullptr, nullptr);
  const bool written = SubmitBlockAsnWrite(submission.sub, stream, nullptr) && AsnIoFlush(stream);
  AsnIoFree(stream, false);
  return written;
}

// Prints each record with the options of the job. Some may have nothing to print, but no write may
// fail.
bool print_records(const std::optional<Doz2azJob>& job) {
  if (!job) return false;
  // A location stands for itself: there is no entry to walk through.
  if (job->location) return doz2az_print(*job);
  const bool has_block = job->submission && job->format == FMT_EMBL && job->output;
  // The block has to come out before the first record; if it fails, no record is printed.
  if (has_block && !write_submission_block(*job->submission, job->output)) return false;
  bool any = false;
  // The |= calls the printer for every record. A short-circuiting || would stop printing after the
  // first success.
  each_record(*job, [&](const Doz2azJob& one) { any |= doz2az_print(one); });
  // The error mark of a file stays set once a write has failed, so one look after the loop covers
  // all records.
  return any && !(job->output && std::ferror(job->output));
}

void collect(const Doz2azJob& job, Paragraphs& paragraphs) {
  if (job.location) return doz2az_print_to_mem(job, paragraphs);
  each_record(job, [&](const Doz2azJob& one) { doz2az_print_to_mem(one, paragraphs); });
}

Paragraphs paragraphs_of(const Doz2azJob& job) {
  Paragraphs paragraphs;
  collect(job, paragraphs);
  return paragraphs;
}

std::optional<Doz2azJob> job_for(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode) {
  return Doz2azJobCreate(entry, nullptr, nullptr, output, format, mode);
}

// Looks at the first part alone. Null for a sequence without parts, and for a delta sequence whose
// first part is something other than a location.
const SeqLoc* first_component(const Bioseq& sequence) {
  if (const SeqLoc* segments = sequence_segments(&sequence)) return segments;
  const DeltaSeq* parts = sequence_delta_parts(&sequence);
  return parts && parts->choice == DELTA_LOC ? record_of<SeqLoc>(parts) : nullptr;
}

// Is a sequence made of others that aren't in memory with it?
bool is_contig(Bioseq* sequence) {
  const SeqLoc* first = sequence ? first_component(*sequence) : nullptr;
  if (!first) return false;
  // The scope is made from the entity of the sequence and has to last until the search below is
  // done. The first part stands for all the others, which aren't looked up.
  const EntityScope scope(ObjMgrGetData(ObjMgrGetEntityIDForPointer(sequence)));
  return !BioseqFindCore(SeqLocId(first));
}

// Shared by both public forms. None means that no job could be made or the kx number wasn't found;
// an empty list means that the records gave no text.
std::optional<Paragraphs> str_array(SeqEntry* entry, uint8_t format, int32_t kx_number, bool html,
                                    bool far_as_whole) {
  // Has to live until the paragraphs are made, as the setting belongs to this object.
  const HtmlReport in_html(html);
  std::optional<Doz2azJob> job = job_for(entry, nullptr, format, MODE_STRICT);
  if (!job) return std::nullopt;
  SeqId id = {};
  // Zero and negative numbers select nothing, and the whole entry is reported.
  if (kx_number > 0) {
    id.choice = SEQID_KX;
    id.data.int_value = kx_number;
    Bioseq* sequence = BioseqFind(&id);
    if (!sequence) {
      post_error(kLegacyFlat, SEV_ERROR, 0, 0, "BioseqFind failed for %ld", long{kx_number});
      return std::nullopt;
    }
    const bool is_segmented = sequence->repr == REPR_SEG;
    job->show_version = true;
    // The job points to the local `id`, so the paragraphs must be made before this function
    // returns.
    job->only_id = &id;
    job->feature_filter = is_segmented;
    if (far_as_whole && is_segmented && is_contig(sequence)) {
      job->genome_view = job->whole_view = true;
    }
    if (is_reference_contig(*sequence)) {
      job->contig_view = job->genome_view = true;
      if (far_as_whole) job->show_sequence = false;
    }
    // A sequence that isn't segmented narrows the job to its own entry. For a segmented one the
    // entry stays, and outside the contig view the identifier is dropped, since it would shut out
    // the entries of the parts.
    if (!is_segmented) {
      job->entry = SeqMgrGetSeqEntryForData(sequence);
    } else if (!job->contig_view) {
      job->only_id = nullptr;
    }
  }
  return paragraphs_of(*job);
}

}  // namespace

bool SeqEntryToFlat(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode) {
  return SeqEntryToFlatAjp(nullptr, entry, output, format, mode);
}

bool SeqEntryToFlatAjp(const Doz2azJob* options, SeqEntry* entry, std::FILE* output, uint8_t format,
                       uint8_t mode) {
  std::optional<Doz2azJob> job = job_for(entry, output, format, mode);
  // The options replace the whole job, with its output, format and mode; the entry and its entity
  // number are put back afterwards.
  if (job && options) {
    const uint16_t entity = job->entity_id;
    job = *options;
    job->entry = entry;
    job->entity_id = entity;
  } else if (job) {
    job->show_version = true;
  }
  return print_records(job);
}

bool SeqEntryToFlatEx(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode,
                      const SeqId* id, FlatView view) {
  std::optional<Doz2azJob> job = job_for(entry, output, format, mode);
  if (!job) return false;
  job->show_version = true;
  // `whole` and `genome` both join the parts and take features from them; `genome` also leaves the
  // residues out.
  job->whole_view = job->features_from_parts = view != FlatView::entries;
  job->genome_view = view == FlatView::genome;
  job->show_sequence = view != FlatView::genome;
  job->only_id = id;
  // An identifier that isn't found changes nothing here: the job keeps the full entry and still
  // filters by it.
  const Bioseq* sequence = id ? BioseqFind(id) : nullptr;
  if (sequence && sequence->repr != REPR_SEG) {
    job->entry = SeqMgrGetSeqEntryForData(sequence);
  } else if (sequence && view == FlatView::entries) {
    job->only_id = nullptr;  // its parts have entries
  }
  return print_records(job);
}

bool SeqEntryToVQFlatNoSeq(SeqEntry* entry, std::FILE* output, uint8_t mode) {
  std::optional<Doz2azJob> job = job_for(entry, output, FMT_NUCLEOTIDE, mode);
  if (job) job->show_sequence = false;
  return print_records(job);
}

bool SeqEntryToPartRpt(SeqEntry* entry, std::FILE* output) {
  return print_records(job_for(entry, output, FMT_NUCLEOTIDE, MODE_PARTIAL_REPORT));
}

// Mode comes before format, the reverse of the other functions. Both are uint8_t, so the compiler
// won't notice a swap. The data of a submission is a list of entries only for SUBMIT_ENTRIES,
// hence the test before a job is made.
bool SeqSubmitToFlat(SeqSubmit* submission, std::FILE* output, uint8_t mode, uint8_t format) {
  if (!submission || submission->datatype != SUBMIT_ENTRIES) return false;
  return output &&
         print_records(Doz2azJobCreate(nullptr, submission, nullptr, output, format, mode));
}

bool SeqGenomeToFlat(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode) {
  return SeqGenomeToFlatEx(entry, output, format, mode, false);
}

bool SeqGenomeToFlatEx(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode,
                       bool maps) {
  std::optional<Doz2azJob> job = job_for(entry, output, format, mode);
  if (job) {
    job->whole_view = job->features_from_parts = job->genome_view = true;
    job->show_map_entries = maps;
  }
  return print_records(job);
}

bool SeqLocToFlat(const SeqLoc* location, std::FILE* output, uint8_t format, uint8_t mode) {
  std::optional<Doz2azJob> job =
      location ? Doz2azJobCreate(nullptr, nullptr, location, output, format, mode) : std::nullopt;
  if (job) job->whole_view = job->show_version = true;
  return print_records(job);
}

// Without an identifier the kind of entry decides the view; with one, the way the sequence is
// built does. Only a sequence made of others can be printed twice.
bool SeqEntryToOstrel(SeqEntry* entry, std::FILE* output, const SeqId* id, uint8_t format, int pass,
                      const FlatStretch& stretch) {
  if (!id) {
    if (!entry) return false;
    // For a collection the format and the pass asked for have no effect.
    if (is_collection(*entry)) return SeqEntryToFlat(entry, output, FMT_NUCLEOTIDE, MODE_STRICT);
    if (entry->choice == ENTRY_SEQ) {
      const bool far = is_contig(record_of<Bioseq>(entry));
      return SeqEntryToFlatEx(entry, output, format, MODE_STRICT, nullptr,
                              far ? FlatView::genome : FlatView::entries);
    }
    // What is left is a set of related sequences. The protein format is tested first, so pass 1
    // gives the genome view only for the other formats.
    const FlatView view = format == FMT_PROTEIN ? FlatView::whole
                          : pass == 1           ? FlatView::genome
                                                : FlatView::entries;
    const uint8_t layout = format == FMT_PROTEIN ? FMT_PROTEIN : FMT_NUCLEOTIDE;
    return SeqEntryToFlatEx(entry, output, layout, MODE_STRICT, nullptr, view);
  }
  Bioseq* sequence = BioseqFind(id);
  if (!sequence) return false;
  Owned<SeqLoc, SeqLocFree> location;
  // Positions count from 1 outside and from 0 in a location: 1 to 100 becomes 0 to 99. If either
  // end is below 1, the whole sequence is meant.
  if (stretch.from >= 1 && stretch.to >= 1) {
    location.reset(SeqLocIntNew(stretch.from - 1, stretch.to - 1, stretch.strand, id));
  }
  // With a stretch the job gets the location in place of the entry, which sends print_records down
  // its direct way.
  std::optional<Doz2azJob> job = Doz2azJobCreate(location ? nullptr : entry, nullptr,
                                                 location.get(), output, format, MODE_STRICT);
  if (!job) return false;
  job->show_version = true;
  job->feature_filter = false;
  job->only_id = id;
  const bool is_made_of_others = sequence->repr == REPR_SEG || sequence->repr == REPR_DELTA;
  if (!is_made_of_others) return print_records(job);

  job->whole_view = true;
  if (!location) {
    // A far sequence is shown by its parts, without residues. A segmented one with its parts at
    // hand has the genome view and its residues.
    const bool far = is_contig(sequence);
    job->genome_view = sequence->repr == REPR_SEG || far;
    job->contig_view = far;
    job->show_sequence = !far;
  }
  bool printed = print_records(job);
  // The same job is used again, so each view that the first printing turned on has to be turned
  // off. The identifier goes as well, to let the entries of the parts through. The result is true
  // only if both printings succeed.
  if (pass == 2) {
    job->contig_view = job->genome_view = job->whole_view = false;
    job->only_id = nullptr;
    job->feature_filter = job->show_sequence = true;
    printed &= print_records(job);
  }
  return printed;
}

void SeqEntryToLinkStr(const Doz2azJob* options, SeqEntry* entry, Paragraphs& paragraphs,
                       uint8_t format, uint8_t mode) {
  std::optional<Doz2azJob> job = options ? *options : job_for(entry, nullptr, format, mode);
  // Without a job the caller's list stays as it was.
  if (!job) return;
  job->entry = entry;
  collect(*job, paragraphs);
}

// An empty list can mean that no job could be made or that there was nothing to print; the Ex
// forms tell these apart.
Paragraphs SeqEntryToStrArray(SeqEntry* entry, uint8_t format, uint8_t mode) {
  const std::optional<Doz2azJob> job = job_for(entry, nullptr, format, mode);
  return job ? paragraphs_of(*job) : Paragraphs();
}

std::optional<Paragraphs> SeqEntryToStrArrayEx(SeqEntry* entry, uint8_t format, int32_t kx_number,
                                               bool html) {
  return str_array(entry, format, kx_number, html, false);
}

std::optional<Paragraphs> SeqEntryToStrArrayQEx(SeqEntry* entry, uint8_t format, int32_t kx_number,
                                                bool html) {
  return str_array(entry, format, kx_number, html, true);
}

Paragraphs AjpToStrArray(const Doz2azJob& job) { return paragraphs_of(job); }

// The texts follow each other with nothing in between, each written by its size.
ByteStore* AjpToByteStore(const Doz2azJob& job) {
  ByteStore* store = Qel_BSNew(0);
  for (const std::string& text : paragraphs_of(job)) {
    Qel_BSWrite(store, text.data(), int32_t(text.size()));
  }
  return store;
}

}  // namespace quorl
