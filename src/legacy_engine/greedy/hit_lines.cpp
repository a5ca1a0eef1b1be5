/*
 * Formats the hits of finished subjects as text and writes them in database order. Worker threads
 * hand their search to HitLineWriter, which makes the lines without a lock and then queues them
 * under its mutex until the subjects before them are written. Greedy searches get their lines
 * straight from the HSPs, with the labels and places worked out here. Other searches first turn
 * the subject into alignments, which the tabular report then prints.
 */
#include "legacy_engine/greedy/hit_lines.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <numbers>
#include <utility>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/greedy/parameters.h"
#include "legacy_engine/greedy/subject_bases.h"
#include "legacy_engine/results/alignments.h"
#include "legacy_engine/results/subject_ids.h"
#include "legacy_engine/results/traceback.h"
#include "legacy_engine/scan/result_lists.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/files/printed.h"
#include "search_api/report/definition_lines.h"
#include "search_api/report/tabular_report.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

namespace {

// The first subject from `oid` on that the search looks at.
int32_t next_subject(const QuorlSearchBlk& search, int32_t oid) {
  // A null list means that the search is not restricted, so that oid itself is next.
  const OIDList* allowed = search.thread_info->allowed_oids.get();
  return allowed ? allowed->next(oid) : oid;
}

}  // namespace

HitLineWriter::HitLineWriter(std::FILE* file, std::function<std::string(QuorlSearchBlk&)> lines_of)
    : file_(file), lines_of_(std::move(lines_of)) {}

// The map is sorted by subject, so what is left still comes out in ascending order, with gaps
// where subjects are absent. No lock is taken: all threads must be done with the writer by now.
HitLineWriter::~HitLineWriter() {
  while (!waiting_.empty()) write_first();
}

// Needs an entry in waiting_, and the mutex while threads are still adding. The text is a
// reference into the map, so the entry may go only after the write.
void HitLineWriter::write_first() {
  const std::string& lines = waiting_.begin()->second;
  fwrite(lines.data(), 1, lines.size(), file_);
  waiting_.erase(waiting_.begin());
}

// Say subject 5 is next and 6 and 7 finish first: both wait, and the call for 5 then writes all
// three. A subject without hits must be added with its empty text, too, or those after it would be
// held back until the destructor runs.
void HitLineWriter::add(QuorlSearchBlk& search) {
  // Formatting is the slow part and stays outside the lock, so lines_of_ can run in several
  // threads at once.
  std::string lines = lines_of_(search);
  const std::lock_guard lock(mutex_);
  // The order starts at the first subject of the search, not at the one that happens to finish
  // first. The lower bound of 0 keeps next_ from looking unset again.
  if (next_ < 0) next_ = next_subject(search, std::max(search.parameters.first_db_seq, 0));
  waiting_.emplace(search.subject_oid, std::move(lines));
  while (!waiting_.empty() && waiting_.begin()->first == next_) {
    write_first();
    // Steps over subjects that the search leaves out, as they will never be added.
    next_ = next_subject(search, next_ + 1);
  }
}

// ---- Names

namespace {

// The number of an identifier, or its accession.
struct Key {
  bool is_number;
  std::string text;
};
// The identifier's text is allocated for the caller; owned frees it after the result has been
// copied. An identifier that yields neither number nor text gives an empty key.
Key key_of(const SeqId* id, bool with_version) {
  int32_t number = 0;
  char* text = nullptr;
  const bool is_number = GetAccessionVersionFromSeqId(id, &number, &text, with_version);
  const Owned<char> owned(text);
  return {is_number, is_number ? std::to_string(number) : text ? text : ""};
}

// Skips leading blanks and tabs; a title of nothing else gives an empty string.
std::string first_word(const char* text) {
  text += strspn(text, " \t");
  return std::string(text, strcspn(text, " \t"));
}

}  // namespace

// A number allowed by a restricted search goes before the full identifiers, and these before the
// single best one. The identifiers and the title are owned here, whichever source they come from.
std::string subject_label(const QuorlSearchBlk& search, bool with_version) {
  SeqId* found = nullptr;
  char* title = nullptr;
  if (search.database) {
    readdb_get_descriptor(search.database.get(), search.subject_oid, &found, &title);
  } else if (search.subject_info) {
    found = SeqIdSetDup(search.subject_info->sip.get());
  }
  const Owned<SeqId, SeqIdSetFree> ids(found);
  const Owned<char> owned_title(title);
  if (is_unnamed(found)) return first_word(title ? title : "");
  const SeqId* best = with_version ? SeqIdFindBestAccession(found) : SeqIdFindBest(found, SEQID_KX);
  if (best && best->choice == SEQID_KX && search.database) {
    // Of several numbers a restricted search reports those that it was given.
    const Owned<SeqId, SeqIdSetFree> allowed(QuorlGetAllowedKxs(search, search.subject_oid));
    if (allowed) return std::to_string(allowed->data.int_value);
  }
  if (search.parameters.greedy_params->full_ids) return seqid_text(found, SEQID_TEXT_FASTA_LONG);
  return key_of(best, with_version).text;
}

// With full identifiers a local one is treated apart: its text is used as it is, but a number
// gives way to the first word of the title. Without a title the label is QUERY or the number,
// depending on with_version.
std::string query_label(const QuorlSearchBlk& search, int32_t query, bool with_version) {
  const SeqId* id = search.query_ids[query].get();
  if (!search.parameters.greedy_params->full_ids) {
    return seqid_text(id, with_version ? SEQID_TEXT_ACC_VERSION : SEQID_TEXT_ACCESSION);
  }
  if (id->choice != SEQID_LOCAL) return seqid_text(id, SEQID_TEXT_FASTA_LONG);
  const Key key = key_of(id, with_version);
  if (!key.is_number) return key.text;
  // A number that was made up for the query.
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  const char* title = sequence ? BioseqGetTitle(sequence.get()) : nullptr;
  return title ? first_word(title) : with_version ? "QUERY" : key.text;
}

// Example for a query of 100 letters that starts at 0: an HSP from offset 10 to end 30 lies at 11
// to 30 on the plus strand. On the minus strand 100 - 30 = 70 letters come before it, which makes
// it 71 to 90.
HitPlace place_of(const QuorlSearchBlk& search, const QUORL_HSP& hsp) {
  HitPlace place;
  place.minus = hsp.context % 2 == 1;
  // Contexts 0 and 1 are the strands of the first query, the one whose location can begin inside
  // its sequence. Later queries count from their own start.
  const int32_t start = hsp.context < 2 ? SeqLocStart(search.query_location) : 0;
  const int32_t length =
      search.query_offsets[hsp.context + 1] - search.query_offsets[hsp.context] - 1;
  const int32_t before = place.minus ? length - hsp.query.end : hsp.query.offset;
  place.query_start = start + before + 1;
  place.query_end = start + before + hsp.query.length;
  const int32_t subject_start = search.subject_info ? search.subject_info->start : 0;
  place.subject_start = subject_start + hsp.subject.offset + 1;
  place.subject_end = subject_start + hsp.subject.end;
  return place;
}

// ---- Tabular lines

std::string QgreedyPrintAlignInfo(const QuorlSearchBlk& search) {
  // The HSPs must have their edit scripts by now, as the columns are counted from them.
  if (!search.hit_list || search.hit_list->hsp_array.empty()) return "";
  // It is enough that the variable is set; its value does not matter.
  const bool with_sequences = getenv("PRINT_SEQUENCES") != nullptr;
  const std::string subject = without_local_tag(subject_label(search, true));
  SubjectBases bases;
  std::string lines;
  for (const QUORL_HSP* hsp : search.hit_list->hsp_array) {
    int32_t length = 0, gaps = 0, gap_openings = 0;
    std::vector<BaseRun> runs;
    for (const auto [kind, count] : hsp->gap_info->script) {
      runs.push_back({kind != kSecondOnly, kind != kFirstOnly, count});
      length += count;
      // A run of one-sided columns is one opening however long it is: runs of 3 and 2 make 5 gaps
      // and 2 openings.
      if (kind == kPairs) continue;
      gaps += count;
      ++gap_openings;
    }
    // Multiplied out, so that no length is divided by. With 45 identities in 50 columns, 4500 is
    // below 95 * 50 = 4750 and the HSP is left out at a cutoff of 95, but kept at 90.
    if (100.0f * hsp->num_ident < search.parameters.greedy_params->identity_cutoff * length) {
      continue;
    }
    const HitPlace place = place_of(search, *hsp);
    const Quorl_KarlinBlk& karlin = search.score_block->kbp[hsp->context];
    AlignedRows rows;
    const uint8_t* letters =
        with_sequences ? bases.read(search, hsp->subject.offset, hsp->subject.length) : nullptr;
    if (letters) {
      // The letters come from the strand that was aligned, so the HSP's own offset applies here
      // and not the place on the plus strand.
      const uint8_t* query = search.contexts[hsp->context].query->sequence + hsp->query.offset;
      rows = FillSequenceBuffers(runs, query, letters, place.minus);
    }
    // The query's positions always ascend; a hit on its minus strand shows in the swapped ends of
    // the subject. The bit score is (score * Lambda - ln K) / ln 2.
    lines += tabular_line(
        {.query = query_label(search, hsp->context / 2, true),
         .subject = subject,
         .extent = {.length = length,
                    .identities = hsp->num_ident,
                    .gaps = gaps,
                    .gap_openings = gap_openings,
                    .query_start = place.query_start,
                    .query_end = place.query_end,
                    .subject_start = place.minus ? place.subject_end : place.subject_start,
                    .subject_end = place.minus ? place.subject_start : place.subject_end},
         .evalue = hsp->evalue,
         .bit_score = (hsp->score * karlin.Lambda - karlin.logK) / std::numbers::ln2,
         .rows = std::move(rows)});
  }
  return lines;
}

// ---- Other searches

namespace {

// Where a subject without database was searched.
SeqLoc* searched_stretch(const QUORLSubjectInfo* info) {
  // Null for a search of a database. The interval includes its last position, hence the 1 taken
  // off.
  if (!info) return nullptr;
  return SeqLocIntNew(info->start, info->start + info->length - 1, STRAND_PLUS, info->sip.get());
}

}  // namespace

std::string QuorlPrintAlignInfo(QuorlSearchBlk& search) {
  if (!search.hit_list || search.hit_list->hsp_array.empty()) return "";
  // The query's record stays locked until the lines are printed; without it there are none.
  const Owned<Bioseq, BioseqUnlock> query(BioseqLockById(search.query_id.get()));
  if (!query) return "";
  // Takes the hits out of the search, so this can be done once for a subject.
  const std::unique_ptr<QUORLResultHitlist> subject = take_subject(&search);
  const std::span results(&subject, 1);
  if (search.parameters.gapped) {
    QuorlGetGapAlgnTbckWithReaddb(&search, results);
  } else {
    subject->seqalign = GetSeqAlignForResultHitList(search, results, {});
  }
  const Owned<SeqLoc, SeqLocFree> stretch(searched_stretch(subject->subject_info.get()));
  // Moves the alignments from positions in the searched stretches to positions in the whole
  // sequences, and so must come before printing.
  AdjustOffSetsInSeqAlign(subject->seqalign, search.query_location, stretch.get());
  // Fetching from the database is switched on for the printing alone and off again before the
  // return.
  if (search.database) EnabledDatabases(search.database.get()).enable();
  std::string lines = printed([&](std::FILE* file) {
    QuorlPrintTabularResults(subject->seqalign, query.get(), {.subjects = 1}, file);
  });
  if (search.database) ReadDBBioseqFetchDisable();
  return lines;
}

}  // namespace quorl
