// Identifiers from text (seqid.h).
#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <optional>
#include <string_view>

#include "objects/citation/bibliography.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Turns text such as "kx|5|vq|X00001.1|NAME" into a chain of SeqId records. Each round cuts one
// identifier off the front, as views into the caller's text that own nothing, and then builds a
// record from those views. The tag fixes how many fields belong to the identifier, and a "|"
// behind the last of them means that another must follow. A failure ends the reading but keeps
// what was built before it.
constexpr size_t kMaxIdLength = 200;  // tag, fields and separators of one identifier

// One identifier of the text, cut into its tag and fields.
struct IdText {
  uint8_t choice;
  std::string_view tag;
  std::string_view fields[3];  // those that the text does not give are empty
  bool closed[3];              // the field was ended by a "|"
  bool more;                   // another identifier must follow
  size_t length;               // with the separator behind it
};

// The same "|" separates fields and identifiers, so only this count tells where the next tag
// starts: after one field for SEQID_KX, after three for a patent.
int field_count(uint8_t choice) {
  switch (choice) {
    case SEQID_LOCAL:
    case SEQID_KXBBSQ:
    case SEQID_KXBBMT:
    case SEQID_KXIM:
    case SEQID_KX:
      return 1;
    case SEQID_PATENT:
    case SEQID_OTHER:
      return 3;
    default:
      return 2;
  }
}

uint8_t choice_of_tag(std::string_view tag) {
  for (uint8_t choice = 1; choice < kSeqIdKinds; ++choice) {
    if (tag == kSeqIdKindTable[choice].tag) return choice;
  }
  if (tag == "oth") return SEQID_OTHER;
  if (tag == "pgp") return SEQID_PATENT;
  if (tag == "tr") return SEQID_SWISSPROT;
  return SEQID_NOT_SET;
}

std::optional<IdText> split_identifier(std::string_view text) {
  const std::string_view window = text.substr(0, kMaxIdLength);
  size_t at = window.find('|');
  if (at == window.npos) return std::nullopt;
  IdText id{};
  id.tag = window.substr(0, at++);
  id.choice = choice_of_tag(id.tag);
  if (id.choice == SEQID_NOT_SET) return std::nullopt;

  const int wanted = field_count(id.choice);
  int found = 0;
  while (found < wanted) {
    size_t end = window.find('|', at);
    if (end == window.npos) {
      // The last field may run to the end of the text. In a text of 200 characters or more the
      // window may have cut it, so it is refused.
      if (text.size() >= kMaxIdLength) return std::nullopt;
      id.fields[found++] = window.substr(at);
      at = text.size();
      break;
    }
    id.closed[found] = true;
    id.fields[found++] = window.substr(at, end - at);
    at = end + 1;
  }
  // At the end of the text the name may be missing behind an accession of the common pool.
  const int required = id.choice == SEQID_OTHER || shares_accessions(id.choice) ? 1 : wanted;
  // A separator at index 199 makes `at` 200 and is refused too, so an accepted identifier takes at
  // most 199 characters.
  if (found < required || at >= kMaxIdLength) return std::nullopt;
  id.more = id.closed[wanted - 1];
  id.length = at;
  return id;
}

bool starts_with_digit(std::string_view text) { return !text.empty() && is_digit(text[0]); }

// The number at the start of the text; none when it does not fit into 32 bits.
std::optional<int32_t> leading_number(std::string_view text) {
  int32_t number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // from_chars would accept "-5", hence the test for a digit. Text behind the number is ignored:
  // "12abc" gives 12, while "2147483648" is out of range and gives none.
  if (!starts_with_digit(text) || error != std::errc()) return std::nullopt;
  return number;
}

char* new_text(std::string_view text) {
  // string_view::copy writes no NUL, so the last byte must already be zero when new_array returns.
  char* copy = new_array<char>(text.size() + 1);
  text.copy(copy, text.size());
  return copy;
}

// Digits become a number, but only when the number is written as the same text again.
ObjectId* new_object_id(std::string_view text) {
  ObjectId* id = ObjectIdNew();
  const bool digits = std::all_of(text.begin(), text.end(), [](char c) { return is_digit(c); });
  // Texts of equal length compare like numbers, so "2147483647" becomes a number and "2147483648"
  // stays text.
  const bool fits = text.size() < 10 || (text.size() == 10 && text <= "2147483647");
  const bool leading_zero = text.size() > 1 && text[0] == '0';
  if (digits && fits && !leading_zero) {
    // The text must not be empty, which new_seqid checks first: empty text passes as all digits,
    // but leading_number has no value for it.
    id->id = *leading_number(text);
  } else {
    id->str = new_text(text);
  }
  return id;
}

PDBSeqId* new_pdb(const IdText& id) {
  PDBSeqId* pdb = PDBSeqIdNew();
  pdb->mol = new_text(id.fields[0]);
  Qel_StringUpper(pdb->mol);
  const std::string_view chain = id.fields[1];
  auto lower = [&](int i) { return tolower(uint8_t(chain[i])); };
  if ((chain.size() == 2 && lower(0) == 'v' && lower(1) == 'b') ||
      (chain.empty() && id.closed[1])) {
    pdb->chain = '|';
  } else if (chain.find_first_not_of(' ') != chain.npos) {
    // Undoes the doubling of add_chain: "AA" and "aa" both give chain 'a', while a single "a"
    // gives 'A'.
    const bool doubled = chain.size() == 2 && lower(0) == lower(1);
    pdb->chain = uint8_t(doubled ? lower(0) : toupper(uint8_t(chain[0])));
  }
  return pdb;
}

TextSeqId* new_text_id(const IdText& id) {
  TextSeqId* text = TextSeqIdNew();
  std::string_view accession = id.fields[0];
  // Starting at 1 keeps the accession from being cut down to nothing. A dot without a digit behind
  // it belongs to the accession: "AB.x.2" becomes "AB.x" with version 2.
  for (size_t dot = accession.find('.', 1); dot != accession.npos;
       dot = accession.find('.', dot + 1)) {
    if (!starts_with_digit(accession.substr(dot + 1))) continue;
    auto version = leading_number(accession.substr(dot + 1));
    // A version above 32767 is not stored, yet the accession is still cut at its dot.
    if (version && *version <= INT16_MAX) text->version = int16_t(*version);
    accession = accession.substr(0, dot);
    break;
  }
  if (!accession.empty()) {
    text->accession = new_text(accession);
    text->accession[0] = char(toupper(uint8_t(accession[0])));
  }
  if (!id.fields[1].empty()) {
    text->name = new_text(id.fields[1]);
    if (id.choice != SEQID_OTHER) Qel_StringUpper(text->name);
  }
  // The release preserves which tag was read: "unreviewed" makes write_tagged put out "tr" again.
  if (id.choice == SEQID_SWISSPROT) {
    text->release = new_text(id.tag == "tr" ? "unreviewed" : "reviewed");
  }
  return text;
}

// The identifier that the fields describe, or null when they break the rules of its kind.
SeqId* new_seqid(const IdText& id) {
  const auto& [first, second, third] = id.fields;
  // Frees the identifier on an early return. Fields are tested before their record is made, so no
  // record is lost then.
  Owned<SeqId, SeqIdFree> made(new_record<SeqId>());
  made->choice = id.choice;
  void*& record = made->data.pointer_value;
  switch (id.choice) {
    case SEQID_KXBBSQ:
    case SEQID_KXBBMT:
    case SEQID_KX:
    case SEQID_KXIM: {
      auto number = leading_number(first);
      if (!number) return nullptr;
      if (id.choice == SEQID_KXIM) {
        Kxim* kxim = KximNew();
        kxim->id = *number;
        record = kxim;
      } else {
        made->data.int_value = *number;
      }
      break;
    }
    case SEQID_LOCAL:
      if (first.empty()) return nullptr;
      record = new_object_id(first);
      break;
    case SEQID_PATENT: {
      auto number = leading_number(third);
      if (first.empty() || second.empty() || !number) return nullptr;
      // The tag "pgp" sends the second field to app_number, by which has_application_number later
      // recognizes an application.
      PatentSeqId* patent = PatentSeqIdNew();
      patent->seqid = *number;
      patent->cit = IdPatNew();
      patent->cit->country = new_text(first);
      (id.tag == "pgp" ? patent->cit->app_number : patent->cit->number) = new_text(second);
      record = patent;
      break;
    }
    case SEQID_GENERAL: {
      if (first.empty() || second.empty()) return nullptr;
      Dbtag* general = DbtagNew();
      general->db = new_text(first);
      general->tag = new_object_id(second);
      record = general;
      break;
    }
    case SEQID_PDB:
      if (first.empty()) return nullptr;
      record = new_pdb(id);
      break;
    default:
      if (first.empty() && second.empty()) return nullptr;
      record = new_text_id(id);
  }
  return made.release();
}

}  // namespace

// Returns the identifiers read before the first failure, or null if there are none. On failure
// `unread` points at the failing identifier inside the caller's text, otherwise at an empty
// string. Null or empty text gives null without a message.
SeqId* SeqIdParse(const char* text, const char** unread) {
  if (unread) *unread = "";
  if (!text || !*text) return nullptr;
  ListBuilder<SeqIdSetFree> chain;
  for (std::string_view rest(text);;) {
    auto id = split_identifier(rest);
    SeqId* made = id ? new_seqid(*id) : nullptr;
    if (!made) {
      std::string failing(rest.substr(0, kMaxIdLength));
      post_error("SeqAccess", SEV_INFO, 0, 0, "SeqIdParse Failure at %s", failing.c_str());
      if (unread) *unread = rest.data();
      break;
    }
    chain.append(made);
    if (!id->more) break;
    rest.remove_prefix(id->length);
  }
  return chain.release();
}

// Text without a "|" is read as a local name, "abc" as "lcl|abc". The temporary string may end
// with the call, because the fields are copied into the records.
SeqId* MakeSeqID(const char* text) {
  if (Qel_StringHasNoText(text)) return nullptr;
  return strchr(text, '|') ? SeqIdParse(text) : SeqIdParse((std::string("lcl|") + text).c_str());
}

SeqId* local_id_make(const char* text) {
  return ValNodeAddPointer(nullptr, SEQID_LOCAL, new_text_id(text));
}

}  // namespace quorl
