#include "seqdb/write/stored_lines.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqdb/volume_format.h"

namespace quorl {

namespace {

// What is left of a chain in a database: its kx numbers and the best of its other identifiers.
SeqId* kept_ids(const SeqId* ids) {
  return SeqIdParse(seqid_text(ids, SEQID_TEXT_FASTA_LONG).c_str());
}

}  // namespace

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
    if (line.seqid != ordinal_id_.get()) SeqIdSetFree(line.seqid);
    ValNodeFree(line.memberships);
    ValNodeFree(line.links);
    ValNodeFree(line.other_info);
  }
  lines_.clear();
}

QuorlDefLine* StoredLines::FDLCreateAsnDF(const SeqId* ids, const char* title, int32_t oid) {
  clear();
  if (!parse_ids_) {
    record_of<Dbtag>(ordinal_id_.get())->tag->id = oid;
  } else if (!ids && !title) {
    post_error("seqdb", SEV_ERROR, 0, 0,
               "Cannot create a QuorlDefLine structure without a seq_id and a title");
    return nullptr;
  }
  title_ = title ? title : "";
  std::replace(title_.begin(), title_.end(), kItemSeparator, '\0');
  char *part = title_.data(), *const end = part + title_.size();
  do {
    QuorlDefLine& line = lines_.emplace_back();
    line.title = title ? part : nullptr;
    part += std::strlen(part) + 1;
    if (!parse_ids_) {
      line.seqid = ordinal_id_.get();
    } else if (ids && lines_.size() == 1) {
      line.seqid = kept_ids(ids);
    } else {
      take_ids(line);
    }
  } while (part <= end);
  for (size_t i = 1; i < lines_.size(); ++i) lines_[i - 1].next = &lines_[i];
  return lines_.data();
}

// Moves the first word of the title into the identifiers, if it names a sequence.
void StoredLines::take_ids(QuorlDefLine& line) {
  char* const word_end = line.title + std::strcspn(line.title, " \t\n\v\f\r");
  const char blank = std::exchange(*word_end, '\0');
  const Owned<SeqId, SeqIdSetFree> ids(id_of_definition(line.title));
  *word_end = blank;
  line.seqid = kept_ids(ids.get());
  if (!line.seqid) return;
  static char no_title[] = "No definition found";
  line.title = blank ? word_end + 1 : no_title;
}

}  // namespace quorl
