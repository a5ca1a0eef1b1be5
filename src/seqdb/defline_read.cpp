// The definition lines of an entry: which of them count, and what titles and identifiers they make.
#include <string>

#include "objects/definition_line.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "runtime/asn/stream.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqdb/common_index.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

using LineList = ListBuilder<QuorlDefLineSetFree, QuorlDefLine>;

// A view needs no terminating zero but the C function does, hence the string in between.
char* new_text(std::string_view text) { return Qel_StringSaveNoNull(std::string(text).c_str()); }

// "id some title" gives "some title"; a text without a blank has no title.
std::string_view behind_first_word(std::string_view text) {
  const size_t blank = text.find(' ');
  return blank == text.npos ? std::string_view() : text.substr(blank + 1);
}

// Version 3: an identifier, a blank and a title for each item.
QuorlDefLine* lines_from_text(std::string_view text) {
  LineList lines;
  while (!text.empty()) {
    const size_t item_end = std::min(text.find(kItemSeparator), text.size());
    const std::string_view item = text.substr(0, item_end);
    // The last item has no separator behind it; the minimum keeps the cut within the text.
    text.remove_prefix(std::min(item_end + 1, text.size()));
    QuorlDefLine* line = lines.append(QuorlDefLineNew());
    // Without a blank find() gives npos, and the whole item is taken as the identifier.
    line->seqid = SeqIdParse(std::string(item.substr(0, item.find(' '))).c_str());
    line->title = new_text(behind_first_word(item));
  }
  return lines.release();
}

// Damage is reported by those who know which entry has it.
Owned<AsnIoMem, AsnIoMemClose> open_quiet_stream() {
  Owned<AsnIoMem, AsnIoMemClose> stream(AsnIoMemOpen("rb", "", 0));
  AsnIoSetErrorMsg(stream->stream, [](int, const char*) {});
  return stream;
}

// Version 4: one record for all lines. Each thread keeps a stream to decode them with.
QuorlDefLine* lines_from_record(std::span<const uint8_t> record) {
  // Made once in each thread, so decoding needs no lock and no new stream for each entry.
  static thread_local const auto stream = open_quiet_stream();
  // The stream reads the stored bytes in place, without a copy; the const is cast away only to fit
  // the field's type.
  stream->memory = reinterpret_cast<char*>(const_cast<uint8_t*>(record.data()));
  AsnIoMemReset(stream.get(), record.size());
  // The stream is used again, so a failure in an earlier record must not count against this one.
  stream->stream->failed = false;
  return QuorlDefLineSetAsnRead(stream->stream, nullptr);
}

// Bits are numbered from 1 and stored 32 to a list node. Membership bit 35 becomes 34, which is
// bit 2 of the second word. A list that ends too early means no member. The bit must be positive:
// 0 would give a negative shift, so callers test it first.
bool is_member(const QuorlDefLine& line, int32_t membership_bit) {
  int32_t bit = membership_bit - 1;
  const ValNode* word = line.memberships;
  for (; word && bit >= 32; bit -= 32) word = word->next;
  return word && (uint32_t(word->data.int_value) >> bit & 1);
}

// Keeps the lines that pass a test, in their order, and frees the others.
template <class Test>
QuorlDefLine* filter(QuorlDefLine* lines, Test test) {
  LineList kept;
  for (QuorlDefLine& line : each(lines)) {
    // Cut from the old chain before the test, so that a kept line doesn't drag its former
    // neighbours along. each() must have read the link by then.
    line.next = nullptr;
    if (test(line)) {
      kept.append(&line);
    } else {
      QuorlDefLineFree(&line);
    }
  }
  return kept.release();
}

// Walks the links rather than the lines, so that taking out the first line needs no case of its
// own. Only the first match moves; without one the order stays as it is.
void move_to_front(QuorlDefLine** lines, int32_t kx) {
  for (QuorlDefLine** link = lines; *link; link = &(*link)->next) {
    if (kx_number((*link)->seqid) != kx) continue;
    QuorlDefLine* line = std::exchange(*link, (*link)->next);
    line->next = std::exchange(*lines, line);
    return;
  }
}

// Does the common index know a kx of the line as a member of the volume's alias?
bool is_listed(const QuorlDefLine& line, const ReadDBFILE& volume) {
  // The index has two words for each kx number, and the first holds the alias bits. Numbers that
  // are not positive or lie beyond the index count as not listed. The product is taken in 64 bits,
  // as twice a large number would overflow 32.
  const int32_t number = kx_number(line.seqid);
  const CommonIndex& index = *volume.common_index;
  return number > 0 && number < index.count &&
         (index.words[2 * int64_t{number}] >> volume.alias_bit & 1);
}

// The last line that has the target, alone.
QuorlDefLine* only_target(QuorlDefLine* lines, int32_t kx) {
  // Lines are compared by address, so of several with the same kx only one stays. Without a match
  // all are freed and the result is null.
  const QuorlDefLine* target = nullptr;
  for (const QuorlDefLine& line : each(lines)) {
    if (kx_number(line.seqid) == kx) target = &line;
  }
  return filter(lines, [target](const QuorlDefLine& line) { return &line == target; });
}

}  // namespace

// The caller owns the lines. Entries in text form come back whole: neither the membership filter
// nor the preferred kx applies to them. Null can mean an unknown OID, a record that can't be
// decoded, or that no line passed the filter.
QuorlDefLine* SDXReadDeflineAsn(const ReadDBFILE* reader, int32_t oid) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  if (!volume) return nullptr;
  const auto stored = volume->stored_lines(oid);
  if (volume->version == kTextHeaders) return lines_from_text(as_text(stored));
  QuorlDefLine* lines = lines_from_record(stored);
  if (volume->oid_mask && volume->membership_bit > 0) {
    lines = filter(lines, [volume](const QuorlDefLine& line) {
      return is_member(line, volume->membership_bit);
    });
  }
  if (volume->preferred_kx) move_to_front(&lines, volume->preferred_kx);
  return lines;
}

// Hands out one line per call. The first call reads all lines and `position` keeps the rest, so
// the OID matters only then. The call that finds nothing left returns false and clears `begun`,
// after which the next one starts afresh.
bool readdb_get_header_ex(const ReadDBFILE* reader, int32_t oid, HeaderPosition* position,
                          SeqId** ids, char** title, int32_t* taxid, ValNode** memberships,
                          ValNode** links) {
  if (!position->begun) position->left.reset(SDXReadDeflineAsn(reader, oid));
  const Owned<QuorlDefLine, QuorlDefLineFree> line(position->left.release());
  position->begun = line != nullptr;
  // The rest goes back to `position` before this line is freed at the end of the call.
  if (line) position->left.reset(std::exchange(line->next, nullptr));
  // Moves a field out and leaves it empty, so that freeing the line spares what the caller now
  // owns. Results nobody asked for go with the line; without a line the others become null or 0.
  const auto take = [&line](auto* out, auto QuorlDefLine::*field) {
    if (out) *out = line ? std::exchange((*line).*field, {}) : std::decay_t<decltype(*out)>{};
  };
  take(ids, &QuorlDefLine::seqid);
  take(title, &QuorlDefLine::title);
  take(taxid, &QuorlDefLine::taxid);
  take(memberships, &QuorlDefLine::memberships);
  take(links, &QuorlDefLine::links);
  return line != nullptr;
}

bool readdb_get_header(const ReadDBFILE* reader, int32_t oid, HeaderPosition* position, SeqId** ids,
                       char** title) {
  return readdb_get_header_ex(reader, oid, position, ids, title, nullptr, nullptr, nullptr);
}

// The first line gives its title alone, later ones a separator, their identifier and their title.
// Lines that are no members of the volume's alias are left out.
char* SDXBuildOldStyleDefline(const ReadDBFILE* volume, const QuorlDefLine* lines) {
  std::string title;
  bool is_first = true;
  for (const QuorlDefLine& line : each(lines)) {
    if (volume->membership_bit > 0 && !is_member(line, volume->membership_bit)) continue;
    if (!std::exchange(is_first, false)) {
      title += kItemSeparator + seqid_text(line.seqid, SEQID_TEXT_FASTA_LONG) + ' ';
    }
    if (line.title) title += line.title;
  }
  return new_text(title);
}

bool readdb_get_descriptor(const ReadDBFILE* reader, int32_t oid, SeqId** ids, char** title) {
  if (ids) *ids = nullptr;
  if (title) *title = nullptr;
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  if (!volume) return false;
  Owned<QuorlDefLine, QuorlDefLineSetFree> lines(SDXReadDeflineAsn(volume, oid));
  // A listed alias takes precedence over a target kx.
  const bool has_listed_alias = volume->oid_mask && volume->common_index && volume->alias_bit;
  const bool by_target = !has_listed_alias && volume->target_kx;
  if (!lines) {
    post_error("readdb", SEV_ERROR, 0, 0, "%s: Failure to read defline ASN for %d",
               by_target ? "readdb_get_descriptor" : "readdb_get_defline_ex", oid);
    return false;
  }
  const bool is_text = volume->version == kTextHeaders;
  if (has_listed_alias && is_text) {
    lines.reset(filter(lines.release(),
                       [volume](const QuorlDefLine& line) { return is_listed(line, *volume); }));
  } else if (by_target) {
    lines.reset(only_target(lines.release(), volume->target_kx));
  }
  // The entry was read but none of its lines is wanted: success, with null results.
  if (!lines) return true;
  for (const QuorlDefLine& line : each(lines.get())) {
    if (line.seqid) readdb_adjust_local_id(volume, line.seqid);
  }
  // Unfiltered text is already stored in the form that SDXBuildOldStyleDefline makes, so dropping
  // the first identifier is enough.
  if (title) {
    *title = is_text && !has_listed_alias && !by_target
                 ? new_text(behind_first_word(as_text(volume->stored_lines(oid))))
                 : SDXBuildOldStyleDefline(volume, lines.get());
  }
  // Taken out of the first line, since the owner frees the lines on return.
  if (ids) *ids = std::exchange(lines->seqid, nullptr);
  return true;
}

// Ordinal identifiers count within their volume: 5 in a volume that starts at OID 1000 becomes
// 1005. The identifier is changed in place, so a second call would shift it again.
void readdb_adjust_local_id(const ReadDBFILE* volume, SeqId* id) {
  if (id->choice != SEQID_GENERAL) return;
  const Dbtag* tag = record_of<Dbtag>(id);
  if (tag && tag->tag && Qel_StringCmp(tag->db, kOrdinalIdDatabase) == 0) {
    tag->tag->id += volume->start_oid;
  }
}

// The value of the first line that has one other than -1; -1 too when the entry has no lines.
int32_t readdb_get_pig(const ReadDBFILE* reader, int32_t oid) {
  constexpr int32_t kNone = -1;
  const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(SDXReadDeflineAsn(reader, oid));
  for (const QuorlDefLine& line : each(lines.get())) {
    if (line.other_info && line.other_info->data.int_value != kNone) {
      return line.other_info->data.int_value;
    }
  }
  return kNone;
}

}  // namespace quorl
