/*
 * Makes a job from an entry, submission or location, and prints its report to a file, a callback
 * or a list of strings. Report does the work: its constructor prepares the record, fills the
 * entries and lists the paragraphs, and print then runs them one by one through the shared
 * paragraph printer. The object must outlive every callback, because they are handed its run.
 */
#include "flatfile/legacy/print_run.h"

#include <cstring>

#include "flatfile/items.h"
#include "flatfile/legacy/entries.h"
#include "flatfile/legacy/html_links.h"
#include "flatfile/legacy/layouts.h"
#include "flatfile/legacy/messages.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature_definitions.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "objmgr/load_cache.h"
#include "objmgr/registry.h"
#include "runtime/errors/messages.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "runtime/threads/locks.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/location_text.h"
#include "seqaccess/residues/sequence_parts.h"

namespace quorl {

namespace {

// Older names of variations, which the tables of features don't have any more. Reports of one
// record may begin together.
void ChangeObsoleteImpFeats(SeqFeat& feature) {
  if (feature.data.choice != SEQFEAT_IMP) return;
  static QelMutex one_at_a_time;
  const MutexGuard guard(one_at_a_time);
  // The key is read under the lock, so a second report finds "variation" here and leaves the
  // feature alone, rather than freeing the key again.
  auto* import = record_of<ImpFeat>(feature.data);
  if (!import || (view(import->key) != "allele" && view(import->key) != "mutation")) return;
  Qel_MemFree(import->key);
  import->key = Qel_StringSave("variation");
  // The index keeps its own subtype, which has to follow the new key.
  feature.index.subtype = FEATDEF_VARIATION;
}

// Holds the object manager's cache while a report exists. The hold is cleared before the cache is
// freed, and copies are forbidden because each would clear it once more.
class CacheHold {
 public:
  explicit CacheHold(const Doz2azJob& job) : holds_(!job.no_hold), frees_(job.free_cache_after) {
    if (holds_) ObjMgrSetHold();
  }
  ~CacheHold() {
    if (holds_) ObjMgrClearHold();
    if (frees_) ObjMgrFreeCache(kAllLoaded);
  }
  CacheHold(const CacheHold&) = delete;
  CacheHold& operator=(const CacheHold&) = delete;

 private:
  const bool holds_, frees_;
};

// A job made from a location has no entry, so the top entry of its entity is used.
SeqEntry* top_entry(const Doz2azJob& job) {
  return job.entry ? job.entry : GetTopSeqEntryForEntityID(job.entity_id);
}

// A report that is ready to print: its entries are made and its paragraphs listed.
class Report {
 public:
  explicit Report(const Doz2azJob& job)
      : hold_(job),
        run(job),
        in_use_(job.entity_id),
        parts_(job.entity_id),
        markup_(run.format == FMT_GENOME_REPORT),
        top_(top_entry(job)) {
    Qel_Message(kMessageErrorNotice,
                "The doz2az flatfile generator is obsolete and unsupported.  Please switch to "
                "using asn2vq/SeqEntryToVqbk in the future.");
    // Obsolete keys are renamed before the features are indexed and laid out, so that later steps
    // see the new ones.
    each_feature_in(top_, ChangeObsoleteImpFeats);
    index_features_once(top_);
    // Messages posted before the first paragraph carry this name; print puts the real entry in its
    // place.
    name_entry_in_messages("SET-UP", "SET-UP");
    SeqToAwp(run);
    // Leaves the list of paragraphs empty, as an unknown format does. size() is then 0 and nothing
    // is printed.
    if (run.version_checks && run.genome_view && !run.segmented_master) return;
    if (run.mode != MODE_NO_LOCAL_STRICT) GetKXs(run);
    if (auto paragraphs = lay_out_report(run)) paragraphs_ = std::move(*paragraphs);
  }
  // Runs before the members are destroyed, so the cache is still held here.
  ~Report() {
    free_buff();
    zaza2zer_delete_locus_user_string();
    zaza2zer_delete_accession_user_string();
  }
  Report(const Report&) = delete;
  Report& operator=(const Report&) = delete;

  // One Pap can stand for several paragraphs: counts of 1, 1 and 3 make 5.
  int32_t size() const {
    int32_t count = 0;
    for (const Pap& paragraph : paragraphs_) count += paragraph.count;
    return count;
  }

  // Hands over the text of each paragraph that has one.
  template <class Take>
  void print(Take take) {
    const VQEntry* named = nullptr;
    doz2az_set_output(nullptr, "\n");
    for (const Pap& paragraph : paragraphs_) {
      VQEntry& entry = *paragraph.entry;
      // Names are installed again only when the entry changes, since neighbouring paragraphs often
      // share one.
      if (&entry != named) {
        name_entry_in_messages(entry.locus, entry.accession);
        named = &entry;
      }
      for (int32_t i = 0; i < paragraph.count; ++i) {
        // With index 4 and count 3, the paragraphs get 4, 5 and 6. Only the last one of residues
        // is marked as the last block.
        run.paragraph_index = paragraph.index + i;
        run.last_block = paragraph.is_residues && i == paragraph.count - 1;
        run.item = paragraph.item;
        paragraph.print(run, entry);
        // The XX line is added before the text is collected, so it belongs to the same paragraph.
        if (paragraph.xx_after) PrintXX();
        hand_over(take);
      }
    }
  }

 private:
  // The text that was collected, if there is any.
  template <class Take>
  void hand_over(Take& take) const {
    // The text is freed on return, so a taker that wants to keep it must copy it.
    const Owned<char> text(ff_MergeString());
    if (*text) {
      take(text.get());
    } else if (run.warn_empty_paragraph) {
      post_error(kLegacyFlat, SEV_WARNING, 9, 1, "CAUTION: NULL String returned\n");
    }
  }

  // Declared first and so destroyed last: the other members are set up and taken down under the
  // hold. Keep it in front.
  CacheHold hold_;

 public:
  Awp run;

 private:
  EntityInUse in_use_;
  RememberedParts parts_;
  MarkupReport markup_;
  SeqEntry* top_;
  std::vector<Pap> paragraphs_;
};

}  // namespace

std::optional<Doz2azJob> Doz2azJobCreate(SeqEntry* entry, SeqSubmit* submission,
                                         const SeqLoc* location, std::FILE* output, uint8_t format,
                                         uint8_t mode) {
  Doz2azJob job;
  job.format = format;
  job.mode = mode;
  job.output = output;
  // A submission goes before a location, and a location before an entry. Only a submission of
  // entries sets job.entry.
  if (submission) {
    job.submission = submission;
    job.entity_id = ObjMgrGetEntityIDForPointer(submission);
    if (submission->datatype == SUBMIT_ENTRIES)
      job.entry = static_cast<SeqEntry*>(submission->data);
  } else if (location) {
    Bioseq* sequence = BioseqFindFromSeqLoc(location);
    if (!sequence) {
      const Owned<char> text(SeqLocPrint(location));
      std::fprintf(stderr, "Couldn't get Bioseq from location %s\n", text ? text.get() : "");
      return std::nullopt;
    }
    job.location = location;
    job.entity_id = ObjMgrGetEntityIDForPointer(sequence);
  } else if (entry) {
    job.entry = entry;
    job.entity_id = ObjMgrGetEntityIDForChoice(entry);
  }
  if (job.entity_id != 0) return job;
  post_error(kLegacyFlat, SEV_WARNING, 0, 0, "Couldn't get entityID");
  return std::nullopt;
}

bool doz2az_print(const Doz2azJob& job) {
  if ((!job.entry && !job.location) || (!job.output && !job.string_callback)) return false;
  std::FILE* output = job.output;
  bool written = true;
  int32_t count = 0;
  {
    Report report(job);
    count = report.size();
    // Called even when the count is 0, before any text. The end callback also comes in both cases.
    if (job.count_callback) job.count_callback(report.run, count, job.user_data);
    if (count > 0) {
      if (output) head_www(output);
      report.print([&](const char* text) {
        // A failed write is remembered but doesn't stop the report, so the string callback still
        // gets the remaining paragraphs.
        if (output) written &= std::fputs(text, output) >= 0;
        if (job.string_callback) job.string_callback(report.run, text, job.user_data);
      });
      if (output) tail_www(output);
    }
    if (job.end_callback) job.end_callback(report.run, job.user_data);
  }
  // Buffered text may fail only when it is flushed, and ferror also catches failures while the
  // head and tail were written.
  if (output) written &= std::fflush(output) == 0 && !std::ferror(output);
  return count > 0 && written;
}

// Calls none of the job's callbacks and adds no head or tail.
void doz2az_print_to_mem(const Doz2azJob& job, std::vector<std::string>& paragraphs) {
  if (!job.entry && !job.location) return;
  Report(job).print([&](const char* text) { paragraphs.emplace_back(text); });
}

}  // namespace quorl
