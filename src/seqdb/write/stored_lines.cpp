/*
 * Turns identifiers and a title into the chain of definition lines that a database stores,
 * splitting the title at kItemSeparator. SDMGetDefAsnFromBioseq makes a list that the caller owns.
 * StoredLines keeps its lines itself: FDLCreateAsnDF frees those of the call before through
 * begin(), cuts a copy of the title into parts with add_parts() and links them in chain(). Its
 * result therefore points into the object and holds until the next call.
 */
#include "seqdb/write/stored_lines.h"

#include <cstring>
#include <sstream>
#include <utility>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/volume_format.h"
#include "seqdb/write/taxid_table.h"

namespace quorl {

namespace {

// What is left of a chain in a database: its kx numbers and the best of its other identifiers.
SeqId* kept_ids(const SeqId* ids) {
  return SeqIdParse(seqid_text(ids, SEQID_TEXT_FASTA_LONG).c_str());
}

constexpr char kNoTitle[] = "No definition found";

}  // namespace

QuorlDefLine* SDMGetDefAsnFromBioseq(const Bioseq* sequence, const SDMTaxidDeflineTable* taxids) {
  if (!sequence) return nullptr;
  ListBuilder<QuorlDefLineSetFree, QuorlDefLine> lines;
  const char* title = BioseqGetTitle(sequence);
  std::istringstream parts(title ? title : "");
  std::string part;
  std::getline(parts, part, kItemSeparator);
  QuorlDefLine* line = lines.append(QuorlDefLineNew());
  line->seqid = SeqIdSetDup(sequence->id);
  line->title = Qel_StringSave(part.c_str());
  while (std::getline(parts, part, kItemSeparator)) {
    // A later part starts with its own identifiers: "id2 second title" gives "id2" and "second
    // title". Without a blank the whole part is taken for them.
    const size_t blank = part.find(' ');
    line = lines.append(QuorlDefLineNew());
    line->seqid = SeqIdParse(part.substr(0, blank).c_str());
    line->title = Qel_StringSave(blank == part.npos ? kNoTitle : part.c_str() + blank + 1);
  }
  QuorlDefLine* made = lines.release();
  if (taxids) set_taxids(made, *taxids);
  return made;
}

StoredLines::StoredLines(bool parse_ids) : parse_ids_(parse_ids) {
  if (parse_ids) return;
  Owned<Dbtag, DbtagFree> tag(DbtagNew());
  tag->db = Qel_StringSave(kOrdinalIdDatabase);
  tag->tag = ObjectIdNew();
  ordinal_id_.reset(new_record<SeqId>());
  ordinal_id_->choice = SEQID_GENERAL;
  ordinal_id_->data.pointer_value = tag.release();
}

void StoredLines::clear() {
  for (QuorlDefLine& line : lines_) {
    // When identifiers aren't parsed, all lines share the ordinal one, which must outlive them.
    // Titles point into title_ or to a constant, so they aren't freed.
    if (line.seqid != ordinal_id_.get()) SeqIdSetFree(line.seqid);
    ValNodeFree(line.memberships);
    ValNodeFree(line.links);
    ValNodeFree(line.other_info);
  }
  lines_.clear();
}

void StoredLines::begin(int32_t oid) {
  clear();
  if (!parse_ids_) record_of<Dbtag>(ordinal_id_.get())->tag->id = oid;
}

// Takes a title apart in place. The first part has the identifiers, if there are any.
bool StoredLines::add_parts(const SeqId* ids, char* title, int32_t taxid) {
  // Past this check a missing title comes with identifiers whenever these are parsed, so
  // take_ids() never gets a null title.
  if (parse_ids_ && !ids && !title) {
    post_error("seqdb", SEV_ERROR, 0, 0,
               "Cannot create a QuorlDefLine structure without a seq_id and a title");
    return false;
  }
  for (char* part = title;; ids = nullptr) {
    char* const next = part ? std::strchr(part, kItemSeparator) : nullptr;
    if (next) *next = '\0';
    QuorlDefLine& line = lines_.emplace_back();
    line.title = part;
    line.taxid = taxid;
    if (!parse_ids_) {
      line.seqid = ordinal_id_.get();
    } else if (ids) {
      line.seqid = kept_ids(ids);
    } else {
      take_ids(line);
    }
    if (!next) return true;
    part = next + 1;
  }
}

QuorlDefLine* StoredLines::chain() {
  // Linking waits until all lines are there, as lines_ may move them while it grows.
  for (size_t i = 1; i < lines_.size(); ++i) lines_[i - 1].next = &lines_[i];
  return lines_.data();
}

QuorlDefLine* StoredLines::FDLCreateAsnDF(const SeqId* ids, const char* title, int32_t oid) {
  begin(oid);
  title_ = title ? title : "";
  return add_parts(ids, title ? title_.data() : nullptr, 0) ? chain() : nullptr;
}

QuorlDefLine* StoredLines::FDLCreateAsnDF(const QuorlDefLine* given, int32_t oid) {
  begin(oid);
  title_.clear();
  // The whole text is put together before pointers into it are taken, as appending may move it. A
  // missing title leaves an empty text, which keeps both loops in step.
  for (const QuorlDefLine& line : each(given)) (title_ += line.title ? line.title : "") += '\0';
  char* title = title_.data();
  for (const QuorlDefLine& line : each(given)) {
    // This must be found before add_parts(), which writes zeros over the separators: after that,
    // strlen would stop at the end of the first part.
    char* const next = title + std::strlen(title) + 1;
    if (!add_parts(line.seqid, line.title ? title : nullptr, line.taxid)) return nullptr;
    title = next;
  }
  return chain();
}

// Moves the first word of the title into the identifiers, if it names a sequence.
void StoredLines::take_ids(QuorlDefLine& line) {
  char* const word_end = line.title + std::strcspn(line.title, " \t\n\v\f\r");
  // The word is closed off for the parser and then restored, since the title stays whole when no
  // identifier comes of it.
  const char blank = std::exchange(*word_end, '\0');
  const Owned<SeqId, SeqIdSetFree> ids(id_of_definition(line.title));
  *word_end = blank;
  line.seqid = kept_ids(ids.get());
  if (!line.seqid) return;
  line.title = blank ? word_end + 1 : const_cast<char*>(kNoTitle);  // it is only read
}

}  // namespace quorl
