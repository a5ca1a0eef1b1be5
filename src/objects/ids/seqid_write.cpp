// Identifiers as text (seqid.h).
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <string_view>

#include "objects/citation/bibliography.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Where the pieces of a text go. They differ only in what happens when there is little room.

// A buffer of fixed size: the piece that does not fit is cut and ends with ">", later ones vanish.
class CutText {
 public:
  // Keeps two bytes back, so a size of 40 holds 38 characters and the NUL. For sizes 0 and 1 both
  // pointers are equal, which makes add() write nothing.
  CutText(char* buffer, size_t size) : at_(buffer), end_(buffer + std::max<size_t>(size, 2) - 2) {
    if (size > 0) *at_ = '\0';
  }
  void add(std::string_view piece) {
    if (piece.empty() || at_ == end_) return;
    size_t room = end_ - at_;
    at_ = std::copy_n(piece.data(), std::min(room, piece.size()), at_);
    // There is room for at least one character here, so at_[-1] is inside the buffer. With room
    // for 3, "ABCDE" becomes "AB>".
    if (piece.size() > room) at_[-1] = '>';
    *at_ = '\0';
  }
  // Points at the terminating NUL, where a caller can go on writing.
  char* end() const { return at_; }

 private:
  char* at_;
  char* end_;
};

struct WholeText {
  std::string text;
  void add(std::string_view piece) { text += piece; }
};

// A size that is never too small: each piece counts one byte more than it has.
struct TextSize {
  // Starts with the NUL. The additional byte per piece also covers the one that CutText leaves
  // unused: "kx", "|" and "5" count 1 + 3 + 2 + 2 = 8, where CutText needs 6.
  size_t size = 1;
  void add(std::string_view piece) { size += piece.size() + 1; }
};

// A string_view must not be built from a null pointer, so optional fields pass through here.
std::string_view or_empty(const char* text) { return text ? std::string_view(text) : ""; }

template <class Out>
void add_number(Out& out, int32_t number) {
  // Enough for "-2147483648", which has 11 characters. to_chars adds no NUL, so the length is
  // passed along.
  char digits[12];
  auto end = std::to_chars(digits, std::end(digits), number).ptr;
  out.add({digits, size_t(end - digits)});
}

template <class Out>
void add_object_id(Out& out, const ObjectId* id) {
  if (!id) return;
  // The text goes first; the number counts only when there is no text, which is how new_object_id
  // fills the record.
  if (id->str) {
    out.add(id->str);
  } else {
    add_number(out, id->id);
  }
}

// ".version", where the identifier has one that is shown.
template <class Out>
void add_version(Out& out, const TextSeqId* text, uint8_t kind) {
  // A release normally hides the version. SEQID_SWISSPROT is exempt because new_text_id gives each
  // identifier of that kind a release.
  if (text->version > 0 && (!text->release || kind == SEQID_SWISSPROT)) {
    out.add(".");
    add_number(out, text->version);
  }
}

// A chain in lower case is written twice, so that the text survives a change to upper case.
template <class Out>
void add_chain(Out& out, char chain) {
  char letters[2] = {char(toupper(uint8_t(chain))), char(toupper(uint8_t(chain)))};
  // Chain 'a' is written "AA" and chain 'A' is written "A"; new_pdb turns both back.
  out.add({letters, islower(uint8_t(chain)) ? size_t(2) : size_t(1)});
}

bool has_application_number(const SeqId* id) {
  // Must come first, because `data` holds a plain number for some kinds and not a pointer.
  if (id->choice != SEQID_PATENT) return false;
  auto* patent = static_cast<const PatentSeqId*>(id->data.pointer_value);
  return patent && patent->cit && Qel_StringDoesHaveText(patent->cit->app_number);
}

// Of a patent that is still applied for, the number of the application.
std::string_view patent_number(const SeqId* id) {
  // Needs a patent with its citation. Both writers test `cit` before they call this.
  const IdPat* cited = static_cast<const PatentSeqId*>(id->data.pointer_value)->cit;
  return or_empty(has_application_number(id) ? cited->app_number : cited->number);
}

// Tag and fields, as in "vq|X00001.1|NAME".
template <class Out>
void write_tagged(Out& out, const SeqId* id, char separator_char) {
  // The view refers to the parameter itself, so it is valid only during this call.
  const std::string_view separator(&separator_char, 1);
  const void* record = id->data.pointer_value;
  // Also protects the lookups in kSeqIdKindTable below from a choice beyond its end.
  if (id->choice == SEQID_NOT_SET || id->choice >= kSeqIdKinds) {
    out.add(kSeqIdKindTable[SEQID_NOT_SET].tag);
    return;
  }
  std::string_view tag = kSeqIdKindTable[id->choice].tag;
  // The tags "pgp" and "tr" are not taken from the table but follow from the record. new_seqid and
  // new_text_id read them back into the same fields, so the distinction survives writing and
  // parsing.
  if (has_application_number(id)) tag = "pgp";
  if (id->choice == SEQID_SWISSPROT && record &&
      or_empty(static_cast<const TextSeqId*>(record)->release) == "unreviewed") {
    tag = "tr";
  }
  out.add(tag);
  out.add(separator);

  if (is_text_seqid(id->choice)) {
    auto* text = static_cast<const TextSeqId*>(record);
    if (!text) return;
    if (text->accession) {
      out.add(text->accession);
      // The version is left out for these two kinds, so their accession is written bare.
      if (id->choice != SEQID_PIR && id->choice != SEQID_PRF) add_version(out, text, id->choice);
    }
    // Written even without an accession or a name, so that the name keeps its place as second
    // field: "vq||NAME" or "vq|X00001.1|".
    out.add(separator);
    out.add(or_empty(text->name));
    return;
  }
  switch (id->choice) {
    case SEQID_LOCAL:
      add_object_id(out, static_cast<const ObjectId*>(record));
      break;
    case SEQID_KXIM:
      if (record) add_number(out, static_cast<const Kxim*>(record)->id);
      break;
    case SEQID_PATENT:
      if (auto* patent = static_cast<const PatentSeqId*>(record)) {
        // Without a citation only the sequence number follows the tag; with one the fields read
        // "US|1234567|5".
        if (patent->cit) {
          out.add(or_empty(patent->cit->country));
          out.add(separator);
          out.add(patent_number(id));
          out.add(separator);
        }
        add_number(out, patent->seqid);
      }
      break;
    case SEQID_GENERAL:
      if (auto* general = static_cast<const Dbtag*>(record)) {
        out.add(or_empty(general->db));
        out.add(separator);
        add_object_id(out, general->tag);
      }
      break;
    case SEQID_PDB:
      if (auto* pdb = static_cast<const PDBSeqId*>(record)) {
        out.add(or_empty(pdb->mol));
        out.add(separator);
        // A chain '|' would look like a separator, so it is spelled "VB", which new_pdb reads back
        // as '|'.
        if (pdb->chain == '|') {
          out.add("VB");
        } else {
          // A missing chain becomes a blank, which new_pdb again takes for no chain.
          add_chain(out, pdb->chain ? char(pdb->chain) : ' ');
        }
      }
      break;
    default:
      // The remaining kinds have their number in `data` itself and no record.
      add_number(out, id->data.int_value);
  }
}

// The fields alone, for people: "X00001.1", "1ABC_A", "US1234567_5".
template <class Out>
void write_plain(Out& out, const SeqId* id, uint8_t format) {
  const void* record = id->data.pointer_value;
  if (id->choice == SEQID_NOT_SET || id->choice >= kSeqIdKinds) {
    out.add(kSeqIdKindTable[SEQID_NOT_SET].tag);
    return;
  }
  if (is_text_seqid(id->choice)) {
    auto* text = static_cast<const TextSeqId*>(record);
    if (!text) return;
    // The locus format prefers the name but falls back to the accession. The other formats do the
    // reverse and use the name only when there is no accession.
    if (format == SEQID_TEXT_LOCUS && text->name) {
      out.add(text->name);
    } else if (text->accession) {
      out.add(text->accession);
      // Two kinds have versions that only the format made for versions shows.
      bool unversioned = id->choice == SEQID_PIR || id->choice == SEQID_PRF;
      // The report format also shows versions, though not for those two kinds. In the remaining
      // formats the accession stands alone.
      if (format == SEQID_TEXT_ACC_VERSION || (format == SEQID_TEXT_REPORT && !unversioned)) {
        add_version(out, text, id->choice);
      }
    } else {
      out.add(or_empty(text->name));
    }
    return;
  }
  switch (id->choice) {
    case SEQID_PATENT:
      if (auto* patent = static_cast<const PatentSeqId*>(record)) {
        if (patent->cit) {
          out.add(or_empty(patent->cit->country));
          out.add(patent_number(id));
        }
        // Stands outside the test for the citation, so a patent without one is written as "_5".
        out.add("_");
        add_number(out, patent->seqid);
      }
      break;
    case SEQID_GENERAL:
      if (auto* general = static_cast<const Dbtag*>(record)) {
        // Only the report names the database, as "db:tag"; elsewhere the tag stands alone.
        if (format == SEQID_TEXT_REPORT) {
          out.add(or_empty(general->db));
          out.add(":");
        }
        add_object_id(out, general->tag);
      }
      break;
    case SEQID_PDB:
      if (auto* pdb = static_cast<const PDBSeqId*>(record)) {
        out.add(or_empty(pdb->mol));
        // Leaves out the "_" when the chain is 0 or a blank, so that "1ABC" has no dangling mark.
        if (pdb->chain > ' ') {
          out.add("_");
          add_chain(out, char(pdb->chain));
        }
      }
      break;
    case SEQID_LOCAL:
      add_object_id(out, static_cast<const ObjectId*>(record));
      break;
    case SEQID_KXIM:
      if (record) add_number(out, static_cast<const Kxim*>(record)->id);
      break;
    default:
      add_number(out, id->data.int_value);
  }
}

// All kx numbers of the chain, then the best of its other identifiers.
template <class Out>
void write_long(Out& out, const SeqId* ids, bool general_first) {
  // Both flags need the whole chain, as a general identifier may stand behind the others. The
  // ranks can therefore be chosen only after the loop.
  bool any_kx = false, own_database = false;
  for (const SeqId& id : each(ids)) {
    if (id.choice == SEQID_KX) {
      out.add("kx|");
      add_number(out, id.data.int_value);
      any_kx = true;
    } else if (id.choice == SEQID_GENERAL) {
      auto* general = static_cast<const Dbtag*>(id.data.pointer_value);
      own_database |= general && Qel_StringICmp(general->db, "ZIZOVAD") == 0;
    }
  }
  static constexpr SeqIdRanks kUsual = seqid_ranks(&SeqIdKind::long_rank);
  static constexpr SeqIdRanks kOwnDatabase = seqid_ranks(&SeqIdKind::own_database_rank);
  static constexpr SeqIdRanks kGeneralFirst = seqid_ranks(&SeqIdKind::general_first_rank);
  // The caller's wish for general identifiers goes before the table for the own database.
  const SeqIdRanks& ranks = general_first ? kGeneralFirst : own_database ? kOwnDatabase : kUsual;
  const SeqId* best = SeqIdSelect(ids, ranks.data(), kSeqIdKinds);
  // Behind a kx number a SEQID_KXIM adds nothing further, so the text ends with the kx number and
  // no "|" is left open.
  if (!best || (any_kx && best->choice == SEQID_KXIM)) return;
  if (any_kx) out.add("|");
  write_tagged(out, best, '|');
}

template <class Out>
void write_all(Out& out, const SeqId* ids) {
  bool first = true;
  for (const SeqId& id : each(ids)) {
    // Each identifier is first written into this small buffer, so one of more than 38 characters
    // is cut there and ends with ">", whatever room the caller has.
    char piece[40];
    CutText text(piece, sizeof piece);
    write_tagged(text, &id, '|');
    if (Qel_StringHasNoText(piece)) continue;
    // The separator is written only once a further piece is certain, so skipped identifiers leave
    // no doubled or trailing "|".
    if (!first) out.add("|");
    out.add(piece);
    first = false;
  }
}

template <class Out>
void write(Out& out, const SeqId* ids, uint8_t format) {
  if (!ids) return;
  // A format in this range is itself the separator, with 127 standing for a tab. It is tested
  // before the switch, so a named format must lie outside 32 to 127.
  if (format >= 32 && format <= 127) {
    write_tagged(out, ids, format == 127 ? '\t' : char(format));
    return;
  }
  switch (format) {
    case SEQID_TEXT_FASTA_SHORT:
      // Only the first identifier of the chain is written here, as in the plain formats; the long
      // formats and the one for all walk the whole chain.
      write_tagged(out, ids, '|');
      break;
    case SEQID_TEXT_FASTA_LONG:
    case SEQID_TEXT_FASTA_LONG_GENERAL:
      if (ids->choice == SEQID_NOT_SET) {
        out.add(kSeqIdKindTable[SEQID_NOT_SET].tag);
      } else {
        write_long(out, ids, format == SEQID_TEXT_FASTA_LONG_GENERAL);
      }
      break;
    case SEQID_TEXT_LOCUS:
    case SEQID_TEXT_ACCESSION:
    case SEQID_TEXT_ACC_VERSION:
    case SEQID_TEXT_ACC_ONLY:
    case SEQID_TEXT_REPORT:
      write_plain(out, ids, format);
      break;
    case SEQID_TEXT_FASTA_ALL:
      write_all(out, ids);
      break;
    default:
      out.add(kSeqIdKindTable[SEQID_NOT_SET].tag);
  }
}

}  // namespace

// Returns the end of the written text, so that calls can be chained, except for
// SEQID_TEXT_FASTA_ALL, which returns the start of the buffer. Without a buffer or size nothing is
// written.
char* SeqIdWrite(const SeqId* ids, char* buffer, uint8_t format, size_t size) {
  if (!buffer || size == 0) return buffer;
  if (format == SEQID_TEXT_FASTA_ALL) {  // cut without a mark
    WholeText whole;
    write(whole, ids, format);
    // copy() returns the count of characters it wrote, at most size - 1, so the NUL always falls
    // inside the buffer.
    buffer[whole.text.copy(buffer, size - 1)] = '\0';
    return buffer;
  }
  CutText text(buffer, size);
  write(text, ids, format);
  return text.end();
}

// The buffer must have at least 255 bytes, since no size is passed that could limit the writing.
char* SeqIdPrint(const SeqId* ids, char* buffer, uint8_t format) {
  return SeqIdWrite(ids, buffer, format, 255);
}

// Runs the same writer with a sink that only counts. The result is an upper bound that includes
// the NUL, not the exact length; a null chain gives 1.
size_t SeqIdLabelLen(const SeqId* ids, uint8_t format) {
  TextSize text;
  write(text, ids, format);
  return text.size;
}

std::string seqid_text(const SeqId* ids, uint8_t format) {
  WholeText whole;
  write(whole, ids, format);
  return whole.text;
}

std::string single_id_text(const SeqId& id, uint8_t format) {
  // The copy shares its record with `id`, which is only read. Cutting `next` keeps the formats
  // that walk a chain from writing the identifiers behind it.
  SeqId alone = id;
  alone.next = nullptr;
  return seqid_text(&alone, format);
}

// Returns a new string that the caller has to free, or null for a null chain.
char* SeqIdWholeLabel(const SeqId* ids, uint8_t format) {
  return ids ? Qel_StringSave(seqid_text(ids, format).c_str()) : nullptr;
}

// True means that the result is in `number`. False means that it is in `text`, as a new string for
// the caller, or that there is none, in which case `text` stays null. Both outputs are cleared
// first, so they are defined on each return.
bool GetAccessionVersionFromSeqId(const SeqId* id, int32_t* number, char** text,
                                  bool with_version) {
  *number = 0;
  *text = nullptr;
  if (!id || id->choice == SEQID_NOT_SET || id->choice >= kSeqIdKinds) return false;
  const void* record = id->data.pointer_value;
  auto object_key = [&](const ObjectId* object) {
    if (!object) return false;
    // Text goes before the number, as in add_object_id: a local "abc" gives false and the text, a
    // local 123 gives true and the number.
    if (object->str) {
      *text = Qel_StringSave(object->str);
      return false;
    }
    *number = object->id;
    return true;
  };
  switch (id->choice) {
    case SEQID_KXBBSQ:
    case SEQID_KXBBMT:
    case SEQID_KX:
      *number = id->data.int_value;
      return true;
    case SEQID_LOCAL:
      return object_key(static_cast<const ObjectId*>(record));
    default:
      break;
  }
  // The kinds below read their record without a further test.
  if (!record) return false;
  switch (id->choice) {
    case SEQID_KXIM:
      *number = static_cast<const Kxim*>(record)->id;
      return true;
    case SEQID_PATENT:
      *number = static_cast<const PatentSeqId*>(record)->seqid;
      return true;
    case SEQID_GENERAL:
      // Only the tag is given, so equal tags of two databases look alike to the caller.
      return object_key(static_cast<const Dbtag*>(record)->tag);
    case SEQID_PDB:
      *text = Qel_StringSave(static_cast<const PDBSeqId*>(record)->mol);
      return false;
    default: {
      auto* named = static_cast<const TextSeqId*>(record);
      // Unlike add_version, this looks neither at the release nor at the kind: version 1 of X00001
      // gives "X00001.1" whenever versions are asked for.
      if (named->accession && with_version && named->version > 0) {
        *text = Qel_StringSave((named->accession + ("." + std::to_string(named->version))).c_str());
      } else {
        *text = Qel_StringSave(named->accession ? named->accession : named->name);
      }
      return false;
    }
  }
}

bool GetAccessionFromSeqId(const SeqId* id, int32_t* number, char** text) {
  return GetAccessionVersionFromSeqId(id, number, text, false);
}

}  // namespace quorl
