#include "apps/qprofile/query.h"

#include <utility>

#include "apps/qprofile/arguments.h"
#include "legacy_engine/front/query_record.h"
#include "objects/entry.h"
#include "objects/score_matrix.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "search_api/checkpoint_reader.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

bool refuse(const char* text, const char* name = "") {
  post_error("qprofile", SEV_FATAL, 1, 0, text, name);
  return false;
}

}  // namespace

QueryReader::QueryReader() = default;

QueryReader::~QueryReader() {
  release();
  if (file_) Qel_FileClose(file_);
}

void QueryReader::release() {
  if (searched_ != query_) QuorlDeleteFakeBioseq(searched_);
  searched_ = query_ = nullptr;
  entry_ = SeqEntryFree(entry_);
  lower_case_ = SeqLocSetFree(lower_case_);
}

bool QueryReader::read_first() {
  if (myargs[kArgScorematInput].intvalue != 0) return read_scoremat_query();
  const char* name = myargs[kArgQuery].strvalue;
  file_ = Qel_FileOpen(name, "r");
  if (!file_) return refuse("quorl: Unable to open input file %s\n", name);
  return read_fasta_query() || refuse("Unable to read input FASTA file\n");
}

bool QueryReader::MarvuReadNextQuerySequence() {
  release();
  if (myargs[kArgRestart].strvalue || myargs[kArgAlignmentRestart].strvalue) return false;
  return read_fasta_query();
}

bool QueryReader::read_fasta_query() {
  SeqLoc** lower_case = myargs[kArgLowerCase].intvalue ? &lower_case_ : nullptr;
  SeqEntry* entry =
      FastaToSeqEntryForDb(file_, false, nullptr, believes_query(), nullptr, nullptr, lower_case);
  return entry && take(entry);
}

// The query that a restart goes on with stands in its file.
bool QueryReader::read_scoremat_query() {
  const char* name = myargs[kArgRestart].strvalue;
  if (!name) return refuse("No restart file specified\n");
  const bool is_text = myargs[kArgScorematInput].intvalue == kCheckpointAsnText;
  AsnIo* stream = AsnIoOpen(name, is_text ? "r" : "rb");
  if (!stream) return refuse("Unable to open scoremat file\n");
  const Owned<PssmWithParameters, PssmWithParametersFree> record(
      PssmWithParametersAsnRead(stream, nullptr));
  AsnIoClose(stream);
  if (!record) return refuse("Could not read scoremat for query sequence\n");
  if (!record->pssm || !record->pssm->query) {
    return refuse("Cannot read query sequence from scoremat\n");
  }
  return take(std::exchange(record->pssm->query, nullptr));
}

bool QueryReader::take(SeqEntry* entry) {
  entry_ = entry;
  SeqEntryList(entry, &query_, FindProt, 0, 0);
  if (!query_) return refuse("Unable to obtain bioseq\n");
  searched_ = believes_query() ? query_ : QuorlMakeFakeBioseq(query_, nullptr);
  return true;
}

}  // namespace quorl
