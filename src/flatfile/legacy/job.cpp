/*
 * Turns a caller's job into the state of one report: the constructor copies the job, folds special
 * formats into basic ones and looks up the mode's switches in a table.
 */
#include "flatfile/legacy/job.h"

#include "flatfile/legacy/entries.h"
#include "objects/exchange/submission.h"
#include "runtime/threads/thread_context.h"

namespace quorl {

namespace {

struct ModeRow {
  uint8_t mode;
  ModeFlags flags;  // in the order of their declaration
};
constexpr ModeRow kModes[] = {
    {MODE_STRICT, {0, 0, 1, 1, 1, 1, 1, 1, 1, 0, 0}},
    {MODE_KEEP_UNPUBLISHED, {1, 0, 0, 0, 0, 0, 1, 0, 1, 0, 1}},
    {MODE_ALL_ENTRIES, {1, 0, 0, 1, 1, 1, 0, 0, 1, 0, 0}},
    {MODE_SEGMENT_PARTS, {1, 1, 0, 1, 0, 0, 0, 0, 1, 0, 0}},
    {MODE_NO_LOCAL_STRICT, {0, 0, 1, 1, 1, 1, 0, 0, 1, 0, 0}},
    {MODE_ACCESSION_LOCUS, {1, 0, 0, 0, 0, 0, 1, 0, 1, 1, 0}},
    {MODE_NO_LOCAL, {0, 0, 0, 1, 1, 1, 0, 0, 1, 0, 0}},
};

// A mode without a row, such as MODE_PARTIAL_REPORT, keeps every flag false.
ModeFlags flags_of(uint8_t mode) {
  ModeFlags flags;
  for (const ModeRow& row : kModes) {
    if (row.mode == mode) flags = row.flags;
  }
  // Overrides the table's 0: the property's presence decides, whatever its text.
  if (mode == MODE_STRICT) flags.local_ids = Qel_GetAppProperty("InternalZorvTarvix") != nullptr;
  return flags;
}

}  // namespace

Awp::Awp(const Doz2azJob& job) : Doz2azJob(job) {
  // Noted before format 4 becomes 0 below, which would lose the variant.
  variant_layout = format == FMT_EMBL_VARIANT || format == FMT_NUCLEOTIDE_VARIANT;
  if (format == FMT_NUCLEOTIDE_VARIANT) format = FMT_NUCLEOTIDE;
  // Has to precede flags_of, which reads the mode.
  if (format == FMT_EMBL_PROTEIN) mode = MODE_KEEP_UNPUBLISHED;
  if (is_protein_layout(*this)) feature_filter = false;
  flags = flags_of(mode);
  confidential = submission && submission->sub && submission->sub->hup;
}

Awp::~Awp() = default;

}  // namespace quorl
