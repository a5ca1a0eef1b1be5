/*
 * Reads the queries one at a time, from a FASTA file or from a score matrix file, and pairs each
 * with the record under which it is searched. A ProfileQuery owns both records and the mask, and
 * enters them into the index of sequences for its turn. The reader keeps the file open between
 * calls. read_first() has to come before MarvuReadNextQuerySequence(), since it opens that file.
 * Messages about the first query are posted at once, those about later ones are held until their
 * turn.
 */
#include "apps/qprofile/query.h"

#include <atomic>
#include <string>
#include <utility>

#include "apps/qprofile/arguments.h"
#include "legacy_engine/front/query_record.h"
#include "objects/entry.h"
#include "objects/score_matrix.h"
#include "objmgr/bioseq_index.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/errors/held_posts.h"
#include "runtime/files/files.h"
#include "search_api/checkpoint_reader.h"
#include "search_api/query_reader.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// Returns a null that turns into an empty query pointer, so that callers can post and return in
// one statement.
std::nullptr_t refuse(const char* text, const char* name = "") {
  post_error("qprofile", SEV_FATAL, 1, 0, text, name);
  return nullptr;
}

std::unique_ptr<ProfileQuery> new_query(SeqEntry* entry, SeqLoc* lower_case, long place) {
  // Takes over the entry and the mask at once, so that both are freed when the query is refused
  // below.
  auto query = std::make_unique<ProfileQuery>(entry, lower_case);
  if (!query->query()) return refuse("Unable to obtain bioseq\n");
  // Only a warning here: the query is still returned, and QueryRounds marks it as refused.
  if (misses_region(query->query()->length)) {
    post_error("qprofile", SEV_WARNING, 0, 0,
               "Sequence number %ld has no letters in the range that was asked for", place);
  }
  return query;
}

// The query that a restart goes on with stands in its file.
std::unique_ptr<ProfileQuery> read_scoremat_query() {
  const char* name = text(kArgRestart);
  if (!name) return refuse("No restart file specified\n");
  const bool is_text = integer(kArgScorematInput) == kCheckpointAsnText;
  AsnIo* stream = AsnIoOpen(name, is_text ? "r" : "rb");
  if (!stream) return refuse("Unable to open scoremat file\n");
  const Owned<PssmWithParameters, PssmWithParametersFree> record(
      PssmWithParametersAsnRead(stream, nullptr));
  // Closed before the record is looked at, so that a failed read closes it too.
  AsnIoClose(stream);
  if (!record) return refuse("Could not read scoremat for query sequence\n");
  if (!record->pssm || !record->pssm->query) {
    return refuse("Cannot read query sequence from scoremat\n");
  }
  // Takes the entry out of the record, which would otherwise free it at the end of this method
  // while the query still uses it.
  return new_query(std::exchange(record->pssm->query, nullptr), nullptr, 1);
}

Bioseq* make_searched(const Bioseq* query) {
  static std::atomic<int32_t> count = 0;
  // Counts up over the whole program, giving QUERY_1, QUERY_2 and so on. No two searched records
  // share such a name, even when they are made in different threads.
  const std::string name = "QUERY_" + std::to_string(++count);
  return QuorlMakeFakeBioseq(query, hides_query_ids() ? name.c_str() : nullptr);
}

}  // namespace

ProfileQuery::ProfileQuery(SeqEntry* entry, SeqLoc* lower_case)
    : entry_(entry), lower_case_(lower_case) {
  // Leaves query_ null when the entry has no protein. searched_ then stays null as well, and
  // new_query() refuses the query.
  SeqEntryList(entry, &query_, FindProt, 0, 0);
  if (query_) searched_ = believes_query() ? query_ : make_searched(query_);
}

ProfileQuery::~ProfileQuery() {
  // Only a copy is freed by itself. When both pointers are the same, the record belongs to the
  // entry and goes with it.
  if (searched_ != query_) QuorlDeleteFakeBioseq(searched_);
  SeqEntryFree(entry_);
  SeqLocSetFree(lower_case_);
}

void ProfileQuery::begin_turn() {
  SeqMgrAddToBioseqIndex(query_);
  if (searched_ != query_) SeqMgrAddToBioseqIndex(searched_);
}

void ProfileQuery::end_turn() {
  SeqMgrDeleteFromBioseqIndex(query_);
  // Under a hidden identifier, which is unique, the searched record can stay in the index between
  // turns. Under the query's own it could be taken for another query's.
  if (searched_ != query_ && !hides_query_ids()) SeqMgrDeleteFromBioseqIndex(searched_);
}

QueryReader::~QueryReader() {
  if (file_) Qel_FileClose(file_);
}

std::unique_ptr<ProfileQuery> QueryReader::read_first() {
  // Leaves file_ null. No later call reads from it, since a query from a score matrix file needs
  // -R, and with -R there is no next query.
  if (integer(kArgScorematInput) != 0) return read_scoremat_query();
  const char* name = text(kArgQuery);
  file_ = Qel_FileOpen(name, "r");
  if (!file_) return refuse("quorl: Unable to open input file %s\n", name);
  auto query = read_fasta_query();
  if (!query) return refuse("Unable to read input FASTA file\n");
  warn_of_nucleotides(query->query(), name);
  // These options belong to one query, so any others in the file are only warned of.
  if (text(kArgMatrixOutput) || text(kArgRestart) || text(kArgAlignmentRestart)) {
    warn_of_further_queries(file_, name, 1);
  } else if (text(kArgCheckpoint) && integer(kArgRounds) != 1 && has_further_queries(file_)) {
    post_error("qprofile", SEV_WARNING, 0, 0,
               "-C %s keeps the last profile only: each query replaces that of the one before",
               text(kArgCheckpoint));
  }
  return query;
}

std::unique_ptr<ProfileQuery> QueryReader::MarvuReadNextQuerySequence() {
  if (at_end_ || text(kArgRestart) || text(kArgAlignmentRestart)) return nullptr;
  HeldPosts posts;
  auto query = read_fasta_query();
  // Once no query came back, the file is not read again. The messages held so far go to the query
  // if there is one, otherwise to the reader for post_end().
  at_end_ = !query;
  (query ? query->posts : posts_) = posts.take();
  return query;
}

void QueryReader::post_end() const { post_again(posts_); }

std::unique_ptr<ProfileQuery> QueryReader::read_fasta_query() {
  SeqLoc* lower_case = nullptr;
  char* removed = nullptr;
  // The mask is asked for only with -U. The query that is made below takes it over together with
  // the entry.
  SeqEntry* entry = FastaToSeqEntryForDb(file_, false, &removed, believes_query(), nullptr, nullptr,
                                         integer(kArgLowerCase) ? &lower_case : nullptr);
  const Owned<char> removed_letters(removed);
  // Has to come while removed_letters still holds the text. The place is counted here, so the
  // first query is number 1.
  warn_of_removed_letters(++place_, removed);
  return entry ? new_query(entry, lower_case, place_) : nullptr;
}

}  // namespace quorl
