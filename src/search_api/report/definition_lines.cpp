/*
 * Finds the definition lines of a sequence and the names and identifiers that reports show.
 * definition_lines prefers the lines stored in a user object on the sequence, splits the title
 * when there are none, and can then filter them by number. Lists returned as non-const pointers
 * belong to the caller; FilterAsn1DefLine takes over the list it is given and frees what it drops.
 */
#include "search_api/report/definition_lines.h"

#include <algorithm>
#include <cstring>

#include "objects/alignment.h"
#include "objects/definition_line.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "runtime/asn/stream.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "search_api/report/alignment_summary.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqdb/tax_names.h"

namespace quorl {

namespace {

// Longer words behind a ">" are taken as plain text and not parsed.
constexpr size_t kLongestId = 200;

bool has_any(const SeqId* ids, const std::vector<int32_t>& kx_numbers) {
  return std::ranges::any_of(each(ids), [&](const SeqId& id) {
    return id.choice == SEQID_KX &&
           std::ranges::find(kx_numbers, id.data.int_value) != kx_numbers.end();
  });
}

// The number of a sequence that has no other name, or null.
ObjectId* place_in_database(const SeqId* ids) {
  return is_unnamed(ids) ? record_of<Dbtag>(ids)->tag : nullptr;
}

// The line takes over `ids`. Blanks at the end of the title are cut, such as the one in front of
// the next ">".
QuorlDefLine* new_line(SeqId* ids, std::string_view title) {
  auto* line = new_record<QuorlDefLine>();
  line->seqid = ids;
  while (!title.empty() && strchr(" \t\r\n", title.back())) title.remove_suffix(1);
  line->title = Qel_StringSave(std::string(title).c_str());
  return line;
}

// A title may tell of several records, as in "first >vq|X1.1| second".
QuorlDefLine* lines_of_title(const Bioseq* sequence) {
  // In the example above the sequence's own identifiers go with "first", and those parsed from
  // vq|X1.1| with "second".
  ListBuilder<QuorlDefLineSetFree, QuorlDefLine> lines;
  const char* text = BioseqGetTitle(sequence);
  const std::string_view title = text ? text : "";
  SeqId* ids = SeqIdSetDup(sequence->id);
  size_t begin = 0;
  for (size_t mark = title.find('>'); mark != title.npos; mark = title.find('>', mark + 1)) {
    const size_t end = std::min(title.find_first_of(" \t", mark), title.size());
    const std::string word(title.substr(mark + 1, end - mark - 1));
    // A ">" without an identifier right behind it, as in "p > q", stays part of the title.
    if (word.empty() || word.size() > kLongestId) continue;
    SeqId* next = SeqIdParse(word.c_str());
    if (!next) continue;
    // The text up to the mark belongs to the identifiers found before it; the new ones wait for
    // the text that follows.
    lines.append(new_line(ids, title.substr(begin, mark - begin)));
    ids = next;
    // Without the limit, a title that ends with an identifier would put `begin` past its end,
    // where substr throws.
    begin = std::min(end + 1, title.size());
  }
  lines.append(new_line(ids, title.substr(begin)));
  return lines.release();
}

}  // namespace

QuorlDefLine* SDXGetDeflineAsnFromBioseq(const Bioseq* sequence) {
  ByteStore* stored = nullptr;
  for (const SeqDescr& descriptor : each(sequence ? sequence->descr : nullptr)) {
    if (descriptor.choice != DESCR_USER) continue;
    const auto* object = record_of<UserObject>(&descriptor);
    if (!object->type || Qel_StringCmp(object->type->str, "ASN1_QuorlDefLine") != 0) continue;
    const UserField* field = object->data;
    if (field && field->choice == USERFIELD_OSS && field->num > 0) {
      // The field holds an array of byte stores, of which the first is used. The loop goes on, so
      // the last matching object wins.
      stored = *static_cast<ByteStore**>(field->data.pointer_value);
    }
  }
  if (!stored) return nullptr;
  AsnIoBS* in = AsnIoBSOpen("rb", stored);
  QuorlDefLine* lines = QuorlDefLineSetAsnRead(in->stream, nullptr);
  AsnIoBSClose(in);
  // What has a number for a name is stored with its place in the volume. Only that in the whole
  // database tells sequences apart.
  if (const ObjectId* place = place_in_database(sequence->id)) {
    for (const QuorlDefLine& line : each(lines)) {
      if (ObjectId* stored_place = place_in_database(line.seqid)) stored_place->id = place->id;
    }
  }
  return lines;
}

SeqId* named_ids(const Bioseq* sequence) {
  if (is_unnamed(sequence->id)) {
    const Owned<QuorlDefLine, QuorlDefLineSetFree> lines(SDXGetDeflineAsnFromBioseq(sequence));
    // Taken out of the line, so that freeing the list at the end of this block leaves them alone.
    if (lines && lines->seqid) return std::exchange(lines->seqid, nullptr);
  }
  return SeqIdSetDup(sequence->id);
}

QuorlDefLine* definition_lines(const Bioseq* sequence, const std::vector<int32_t>& kx_numbers) {
  QuorlDefLine* lines = SDXGetDeflineAsnFromBioseq(sequence);
  if (!lines) lines = lines_of_title(sequence);
  // No numbers means no filter, not an empty result.
  return kx_numbers.empty() ? lines : FilterAsn1DefLine(lines, kx_numbers);
}

QuorlDefLine* FilterAsn1DefLine(QuorlDefLine* lines, const std::vector<int32_t>& kx_numbers) {
  // `link` is the place that points to the current line, so the first line can be removed like the
  // others. The result is null when no line has one of the numbers.
  for (QuorlDefLine** link = &lines; *link;) {
    if (has_any((*link)->seqid, kx_numbers)) {
      link = &(*link)->next;
    } else {
      QuorlDefLine* other = *link;
      *link = other->next;
      // Cut from the rest first, as the lines behind it are still needed.
      other->next = nullptr;
      QuorlDefLineFree(other);
    }
  }
  return lines;
}

const QuorlDefLine* getQuorlDefLineForSeqId(const QuorlDefLine* lines, const SeqId* id) {
  for (const QuorlDefLine& line : each(lines)) {
    if (SeqIdIn(id, line.seqid)) return &line;
  }
  // When no line has the identifier the first one stands in, which is null for an empty list.
  return lines;
}

std::optional<RDBTaxNames> SDXGetTaxNamesFromBioseq(const Bioseq* sequence, int32_t tax_id) {
  constexpr int32_t kNames = 4;
  std::optional<RDBTaxNames> found;
  for (const SeqDescr& descriptor : each(sequence ? sequence->descr : nullptr)) {
    const auto* object =
        descriptor.choice == DESCR_USER ? record_of<UserObject>(&descriptor) : nullptr;
    if (!object || !object->type || Qel_StringCmp(object->type->str, "TaxNamesData") != 0) continue;
    for (const UserField& field : each(object->data)) {
      // Fields are labelled with the number itself; a label with text is something else.
      const bool is_it = field.label && !field.label->str && field.label->id == tax_id;
      // Four strings are read below, so a shorter field is passed over.
      if (!is_it || field.choice != USERFIELD_STRS || field.num < kNames) continue;
      const auto* names = static_cast<char* const*>(field.data.pointer_value);
      const auto text = [names](int i) { return std::string(names[i] ? names[i] : ""); };
      found = {tax_id, text(0), text(1), text(2), text(3)};
    }
  }
  return found;
}

// The first line gives only its title. Later ones add their identifiers in the form that
// lines_of_title splits again, as in "first >vq|X1.1| second".
std::string Tx_PrintDefLine(const QuorlDefLine* lines) {
  std::string text;
  for (const QuorlDefLine& line : each(lines)) {
    if (&line != lines) text += " >" + seqid_text(line.seqid, SEQID_TEXT_FASTA_LONG) + " ";
    if (line.title) text += line.title;
  }
  return text;
}

std::string shown_id(const SeqId* ids, bool show_kx) {
  std::string text = seqid_text(ids, SEQID_TEXT_FASTA_LONG);
  // Turns "kx|129|vq|X1.1|" into "vq|X1.1|". Without a second bar, find gives npos, npos + 1 is 0,
  // and nothing is erased.
  if (!show_kx && text.starts_with("kx|")) text.erase(0, text.find('|', 3) + 1);
  if (text.starts_with("lcl|")) text.erase(0, 4);
  return text;
}

// Looks at the first identifier only. The kind is tested before the record is read as a Dbtag.
bool is_unnamed(const SeqId* ids) {
  return ids && ids->choice == SEQID_GENERAL &&
         Qel_StringCmp(record_of<Dbtag>(ids)->db, "QZ_ORD_ID") == 0;
}

// There may be several such scores, each with one number; an empty result means that none was
// named.
std::vector<int32_t> ScorePtrUseThisKx(const Score* scores) {
  std::vector<int32_t> numbers;
  for (const Score& score : each(scores)) {
    if (score.id && Qel_StringICmp(score.id->str, "use_this_kx") == 0) {
      numbers.push_back(score.value.int_value);
    }
  }
  return numbers;
}

std::vector<int32_t> GetUseThisKx(const SeqAlign* align) {
  // Scores on the alignment go first here, the other way round than in find_score_in_align. If
  // there are some, the segments' own are not searched, even when no number is found.
  return ScorePtrUseThisKx(align->score ? align->score : find_score_in_align(align));
}

}  // namespace quorl
