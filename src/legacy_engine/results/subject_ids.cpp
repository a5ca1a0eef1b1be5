/*
 * Finds the identifiers under which a subject is reported, from the database's definition lines or
 * from the subject information of a search without a database. For a restricted search it also
 * collects the permitted kx numbers, either from the search's own list or by testing each line
 * against the subset of its volume. Chains and identifiers are new and belong to the caller, while
 * the definition lines are freed here.
 */
#include "legacy_engine/results/subject_ids.h"

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/scan/id_restriction.h"
#include "objects/definition_line.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "search_api/hit_alignments.h"
#include "seqdb/common_index.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

using OwnedLines = Owned<QuorlDefLine, QuorlDefLineSetFree>;

OwnedLines definition_lines(const ReadDBFILE* database, int32_t oid) {
  OwnedLines lines(SDXReadDeflineAsn(database, oid));
  // The error is posted, not thrown, and the callers get null for the lines.
  if (!lines) post_error("", SEV_ERROR, 0, 0, "Failure to read defline ASN for %d", oid);
  return lines;
}

// Gives 0 for a line without a kx, which the callers take as "none".
int32_t kx_of(const QuorlDefLine& line) {
  const SeqId* best = SeqIdFindBest(line.seqid, SEQID_KX);
  return best && best->choice == SEQID_KX ? best->data.int_value : 0;
}

// Whether the volume's definition lines tell which of them a subset has. Older volumes need the
// common index for that.
bool knows_subset(const ReadDBFILE& volume) {
  return volume.membership_bit > 0 && (volume.version > kTextHeaders || volume.common_index);
}

// Is the kx in the database that the volume's alias stands for? Newer volumes have given only such
// lines.
bool in_subset(const ReadDBFILE& volume, int32_t kx) {
  if (volume.version > kTextHeaders) return true;
  const CommonIndex& index = *volume.common_index;
  // The index has two words for each kx, and the first of them has a bit for each alias: kx 5 is
  // looked up in word 10. The product is formed in 64 bits, so a large kx can't overflow it. A
  // common index must be present here, which knows_subset() has to establish first.
  return kx < index.count && (index.words[2 * int64_t{kx}] >> volume.alias_bit & 1);
}

}  // namespace

SeqId* QuorlGetSubjectId(const QuorlSearchBlk& search, const QUORLResultHitlist& result,
                         bool all_ids, bool local_id) {
  const ReadDBFILE* database = search.database.get();
  if (!database)
    return GetTheSeqAlignID(result.subject_info ? result.subject_info->sip.get() : nullptr);
  if (all_ids) {
    ListBuilder<SeqIdSetFree, SeqId> ids;
    const OwnedLines lines = definition_lines(database, result.subject_id);
    for (const QuorlDefLine& line : each(lines.get())) ids.append(GetTheSeqAlignID(line.seqid));
    // When no line could be read the simpler ways below still give an identifier.
    if (!ids.empty()) return ids.release();
  }
  if (local_id) {
    // The tag joins the file name of the database with the subject's number in it.
    Dbtag* tag = DbtagNew();
    tag->db = Qel_StringSave(readdb_get_filename(database));
    tag->tag = ObjectIdNew();
    tag->tag->id = result.subject_id;
    return ValNodeAddPointer(nullptr, SEQID_GENERAL, tag);
  }
  return GetDatabaseSeqAlignID(database, result.subject_id);
}

SeqId* QuorlGetAllowedKxs(const QuorlSearchBlk& search, int32_t oid) {
  ListBuilder<SeqIdSetFree> allowed;
  const auto add = [&allowed](int32_t kx) { allowed.append(ValNodeAddInt(nullptr, SEQID_KX, kx)); };
  // The list of the search goes before the subset of the database. A subject without a record in
  // it gives null.
  if (search.thread_info->kx_list) {
    for (const QuorlDoubleInt4& record : search.thread_info->kx_list->of(oid)) add(record.kx);
    return allowed.release();
  }
  const ReadDBFILE* volume = readdb_get_link(search.database.get(), oid);
  // A subset is looked at only for protein volumes whose lines can tell it.
  if (!volume || !volume->is_protein || !knows_subset(*volume)) return nullptr;
  const OwnedLines lines = definition_lines(volume, oid);
  for (const QuorlDefLine& line : each(lines.get())) {
    const int32_t kx = kx_of(line);
    // In a text the kx numbers stand first.
    if (kx == 0 && volume->version == kTextHeaders) break;
    if (kx > 0 && in_subset(*volume, kx)) add(kx);
  }
  return allowed.release();
}

SeqId* QuorlGetFirstKxofSubset(const ReadDBFILE* database, int32_t oid) {
  const ReadDBFILE* volume = readdb_get_link(database, oid);
  if (!volume || volume->membership_bit <= 0) return nullptr;
  if (!knows_subset(*volume)) {
    post_error("", SEV_ERROR, 0, 0, "Database mask cannot be used without CommonIndex");
    return nullptr;
  }
  const OwnedLines lines = definition_lines(volume, oid);
  for (const QuorlDefLine& line : each(lines.get())) {
    const int32_t kx = kx_of(line);
    // The first line without a kx ends the search, even if later lines have one.
    if (kx == 0) return nullptr;
    if (in_subset(*volume, kx)) return ValNodeAddInt(nullptr, SEQID_KX, kx);
  }
  return nullptr;
}

}  // namespace quorl
