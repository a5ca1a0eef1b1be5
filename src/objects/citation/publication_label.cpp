/*
 * Builds short labels for publications and decides whether two of them are the same work. For a
 * label, PubLabelUnique picks the record by choice, a gather function collects what that record
 * has into Parts, and write_parts puts the pieces into the caller's buffer in one fixed order;
 * numbers and bare texts are written without that step. For a comparison, PubMatch reduces both
 * sides to Keys and lets the first key that both have decide, so a number can match a full entry.
 * Both halves recurse through chains of equivalents, PubLabelUnique by write_equivalents and
 * PubMatch by PubEquivMatch.
 */
#include "objects/citation/publication_label.h"

#include <array>
#include <string>
#include <utility>

#include "objects/citation/bibliography.h"
#include "objects/citation/citation_match.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/label.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// What the label of a citation is made of. Each kind of citation fills what it has.
struct Parts {
  // The pointers borrow from the citation being labelled, so Parts must not outlive it; only
  // title_text is a copy.
  const AuthList* authors = nullptr;
  const Date* date = nullptr;
  bool whole_date = false;  // with month and day
  const Title* title = nullptr;
  std::string title_text;  // in place of the title
  bool has_title_text = false;
  const char* prefix = nullptr;  // directly before the title's text
  bool in_book = false;
  const char *volume = nullptr, *issue = nullptr, *pages = nullptr;
  const Imprint* imprint = nullptr;  // supplies what is missing
  const char* initials_source = nullptr;
  bool unpublished = false;

  void set_title_text(const char* text) {
    // A null text clears the flag, and write_parts then falls back on title.
    has_title_text = text;
    if (text) title_text = text;
  }
};

const char* first_form(const Title* title) { return title ? record_of<char>(title) : nullptr; }

void gather(const CitJour& journal, Parts& parts) {
  parts.title = journal.title;
  parts.imprint = journal.imp;
}
void gather(const CitBook& book, Parts& parts) {
  parts.authors = book.authors;
  parts.title = book.title;
  parts.imprint = book.imp;
  parts.in_book = true;
}
void gather(const CitArt& article, Parts& parts) {
  // A from other than CITART_JOURNAL means that source is read as a CitBook. The source is
  // gathered first so that the article's own authors, if any, replace those of the book.
  if (article.from == CITART_JOURNAL && article.source) {
    gather(*static_cast<CitJour*>(article.source), parts);
  } else if (article.source) {
    gather(*static_cast<CitBook*>(article.source), parts);
    parts.title = nullptr;
  }
  if (article.authors) parts.authors = article.authors;
  parts.initials_source = first_form(article.title);
}
void gather(const CitSub& submission, Parts& parts) {
  parts.authors = submission.authors;
  parts.date = submission.date;
  parts.imprint = submission.imp;
  parts.whole_date = true;
}
void gather(const CitPat& patent, Parts& parts) {
  parts.authors = patent.authors;
  // The issue date and patent number go before those of the application, which stand in when they
  // are missing.
  parts.date = patent.date_issue ? patent.date_issue : patent.app_date;
  parts.set_title_text(patent.number ? patent.number : patent.app_number);
  parts.prefix = patent.country;
}
void gather(const IdPat& patent, Parts& parts) {
  parts.set_title_text(patent.number ? patent.number : patent.app_number);
  parts.prefix = patent.country;
}
void gather(const CitGen& citation, Parts& parts) {
  parts.authors = citation.authors;
  parts.date = citation.date;
  parts.title = citation.journal;
  parts.volume = citation.volume;
  parts.issue = citation.issue;
  parts.pages = citation.pages;
  parts.unpublished = citation.cit && !Qel_StringICmp(citation.cit, "Unpublished");
  // The title text would win over the journal in write_parts, so cit fills it only when there is
  // no journal. The word Unpublished, in any letter case, goes to the flag instead and is written
  // near the end.
  if (citation.cit && !parts.unpublished && !citation.journal) parts.set_title_text(citation.cit);
  parts.initials_source = citation.title     ? citation.title
                          : citation.journal ? first_form(citation.journal)
                                             : citation.cit;
}

// A citation that consists of a text alone. Its own unique suffix may follow a "|".
bool has_only_text(const CitGen& c) {
  return !c.authors && !c.title && !c.journal && !c.volume && !c.issue && !c.pages;
}

std::string first_author(const AuthList& authors) {
  const ValNode* first = authors.names;
  if (!first) return {};
  // Only the STD form holds Author records; the names of the other forms are plain texts.
  if (authors.choice != AUTHLIST_STD) {
    const char* name = record_of<char>(first);
    return name ? name : "";
  }
  const auto* author = record_of<Author>(first);
  if (!author) return {};
  char name[256];
  const int16_t length = PersonIdLabel(author->name, name, sizeof name, 1);
  return std::string(name, static_cast<size_t>(length));
}

std::string date_text(const Date& date, bool whole) {
  if (date.kind == DATE_STR) return date.str ? date.str : "";
  // The year is stored as an offset from 1900: year 95, month 3 and day 14 give 3-14-1995, or just
  // 1995 if the month or day is 0 or whole is false.
  const std::string year = std::to_string(date.year + 1900);
  if (!whole || !date.month || !date.day) return year;
  return std::to_string(date.month) + "-" + std::to_string(date.day) + "-" + year;
}

// The first letter of every word, up to 40.
std::string initials_of(const char* text) {
  constexpr size_t kMostInitials = 40;
  std::string initials;
  bool in_word = false;
  for (bool first = true; text && *text && initials.size() < kMostInitials; ++text, first = false) {
    const bool blank = *text == ' ' || *text == '\t' || *text == '\n' || *text == '\r';
    // The first character is taken even if it is blank; after that only a non-blank one that
    // follows a blank counts, so "Gene map  of yeast" gives Gmoy.
    if (first || (!blank && !in_word)) initials += *text;
    in_word = !blank;
  }
  return initials;
}

// The order here is the layout of the label. Author Smith, year 1995, journal Nature, volume 12,
// issue 3 and pages 45-50 give "Smith (1995) Nature 12:(3)45-50" when there are no supplements.
void write_parts(LabelWriter& label, const Parts& p, bool unique) {
  // An empty imprint stands in for a missing one, so the fallbacks below need no null test.
  const Imprint none{};
  const Imprint& imprint = p.imprint ? *p.imprint : none;
  const auto either = [](const char* own, const char* other) { return own ? own : other; };

  if (p.authors) label.add(first_author(*p.authors));
  if (const Date* date = p.date ? p.date : imprint.date) {
    label.add(" (" + date_text(*date, p.whole_date) + ") ");
  }
  if (p.has_title_text || first_form(p.title)) {
    if (p.in_book) {
      label.add("(in) ");
    } else {
      label.add(p.prefix);
    }
    label.add(p.has_title_text ? p.title_text.c_str() : first_form(p.title));
    label.add(" ");
  }
  if (const char* volume = either(p.volume, imprint.volume)) {
    label.add(volume);
    label.add(imprint.part_sup);
    label.add(":");
  }
  if (const char* issue = either(p.issue, imprint.issue)) {
    label.add("(");
    label.add(issue);
    label.add(imprint.part_supi);
    label.add(")");
  }
  label.add(either(p.pages, imprint.pages));
  if (p.unpublished) label.add("Unpublished");
  if (unique) {
    label.add("|" + initials_of(p.initials_source ? p.initials_source : first_form(p.title)));
  }
}

// The members that say most come first, and numbers last.
void write_equivalents(LabelWriter& label, const Pub* members, bool unique) {
  // Members fill the slots from the front in chain order, while a PHUID and a generic citation
  // with a serial number go to the last two. A PHUID followed by an article is thus labelled
  // article first.
  constexpr size_t kNumberSlot = 3, kSerialSlot = 4;
  std::array<const Pub*, 5> slots{};
  size_t next = 0;
  for (const Pub& member : each(members)) {
    if (member.choice == PUB_GEN && record_of<CitGen>(&member)->serial_number > 0) {
      slots[kSerialSlot] = &member;
    } else if (member.choice == PUB_PHUID) {
      slots[kNumberSlot] = &member;
    } else if (next < slots.size()) {
      slots[next++] = &member;
    }
  }
  const char* separator = "";
  for (const Pub* member : slots) {
    if (!member) continue;
    label.add(std::exchange(separator, " "));
    label.add_by(
        [&](char* at, int16_t room) { return PubLabelUnique(member, at, room, 1, unique); });
  }
}

}  // namespace

int16_t PubLabelUnique(const Pub* pub, char* buffer, int16_t length, uint8_t kind, bool unique) {
  static constexpr const char* kTypes[] = {
      "Unknown", "Generic",     "Submit", "Pharlit", "PHUID",      "Article", "Journal",
      "Book",    "Proceedings", "Patent", "PatID",   "Manuscript", "Equiv",   "LMID"};
  if (!buffer || length < 1) return 0;
  // Leaves a question mark in the buffer but returns 0, so a count of 0 doesn't mean an empty
  // buffer.
  const auto nothing_to_show = [&] {
    Qel_LabelCopy(buffer, "?", static_cast<size_t>(length));
    return int16_t{0};
  };
  if (!pub) return nothing_to_show();

  LabelWriter label(buffer, length);
  // Kind 0 gives the type alone, 2 the type, a colon and the content, and other values the content
  // alone. A choice beyond the table counts as Unknown.
  if (kind == 0 || kind == 2) label.add(kTypes[pub->choice < std::size(kTypes) ? pub->choice : 0]);
  if (kind == 0) return label.written();
  if (kind == 2) label.add(": ");

  Parts parts;
  switch (pub->choice) {
    case PUB_PHUID:
      label.add("QEL" + std::to_string(pub->data.int_value));
      return label.written();
    case PUB_LMID:
      label.add("LM" + std::to_string(pub->data.int_value));
      return label.written();
    case PUB_EQUIV:
      write_equivalents(label, record_of<Pub>(pub), unique);
      break;
    case PUB_GEN: {
      const auto& citation = *record_of<CitGen>(pub);
      if (citation.serial_number > 0) {
        label.add("[" + std::to_string(citation.serial_number) + "]");
      }
      if (citation.phuid > 0) label.add("QEL" + std::to_string(citation.phuid));
      if (has_only_text(citation)) {
        std::string text = citation.cit ? citation.cit : "";
        // Cuts at the last bar: "Kinase study|Ks" becomes "Kinase study". With no bar rfind
        // returns npos, and substr keeps the whole text.
        if (!unique) text = text.substr(0, text.rfind('|'));
        label.add(text);
        return citation.cit || label.written() ? int16_t{0} : nothing_to_show();
      }
      gather(citation, parts);
      break;
    }
    case PUB_PHARLIT: {
      const auto& entry = *record_of<PharlitEntry>(pub);
      label.add(
          (entry.lmid > 0 ? "LM" + std::to_string(entry.lmid) : "QEL" + std::to_string(entry.uid)) +
          " ");
      if (entry.cit) gather(*entry.cit, parts);
      break;
    }
    case PUB_SUB:
      gather(*record_of<CitSub>(pub), parts);
      break;
    case PUB_ARTICLE:
      gather(*record_of<CitArt>(pub), parts);
      break;
    case PUB_JOURNAL:
      gather(*record_of<CitJour>(pub), parts);
      break;
    case PUB_BOOK:
    case PUB_PROC:
    case PUB_MAN:
      gather(*record_of<CitBook>(pub), parts);
      break;
    case PUB_PATENT:
      gather(*record_of<CitPat>(pub), parts);
      break;
    case PUB_PAT_ID:
      gather(*record_of<IdPat>(pub), parts);
      break;
    default:
      // set_title_text copies the text, so the temporary string may end with this statement.
      parts.set_title_text(("Unknown pub[" + std::to_string(pub->choice) + "]").c_str());
  }
  write_parts(label, parts, unique);
  // A member of text alone stands in the buffer, but isn't counted.
  return label.written() || *buffer ? label.written() : nothing_to_show();
}

int16_t PubLabel(const Pub* pub, char* buffer, int16_t length, uint8_t kind) {
  return PubLabelUnique(pub, buffer, length, kind, false);
}

int16_t PubSetLabel(const PubSet* set, char* buffer, int16_t length, uint8_t kind) {
  static constexpr const char* kTypes[] = {"NotSet",   "Pub",      "NotSet", "Pharlit", "NotSet",
                                           "Articles", "Journals", "Books",  "Procs",   "Patents"};
  if (!set || length < 1) return 0;
  const char* type = kTypes[set->choice < std::size(kTypes) ? set->choice : 0];
  return write_label(buffer, length, kind == 1 ? nullptr : type, kind != 0, [set](LabelWriter& l) {
    const auto count = std::ranges::distance(each(record_of<ValNode>(set)));
    l.add(std::to_string(count) + (count == 1 ? " pub" : " pubs"));
  });
}

// ---- Comparison

namespace {

// What two publications of different kinds may have in common.
struct Keys {
  // A key of 0 or null means that the publication doesn't have it.
  int32_t lmid = 0, phuid = 0;
  const CitArt* article = nullptr;
  const char *country = nullptr, *number = nullptr, *app_number = nullptr;
};

Keys keys_of(const Pub& pub) {
  Keys keys;
  switch (pub.choice) {
    case PUB_LMID:
      keys.lmid = pub.data.int_value;
      break;
    case PUB_PHUID:
      keys.phuid = pub.data.int_value;
      break;
    case PUB_ARTICLE:
      keys.article = record_of<CitArt>(&pub);
      break;
    case PUB_PHARLIT: {
      const auto* entry = record_of<PharlitEntry>(&pub);
      // Fills three keys at once, so an entry can meet an LMID, a PHUID or an article.
      keys = {.lmid = entry->lmid, .phuid = entry->uid, .article = entry->cit};
      break;
    }
    case PUB_PATENT: {
      const auto* patent = record_of<CitPat>(&pub);
      keys.country = patent->country;
      keys.number = patent->number;
      keys.app_number = patent->app_number;
      break;
    }
    case PUB_PAT_ID: {
      const auto* patent = record_of<IdPat>(&pub);
      keys.country = patent->country;
      keys.number = patent->number;
      keys.app_number = patent->app_number;
      break;
    }
    default:
      break;
  }
  return keys;
}

// Compares instead of subtracting, so a large difference can't be cut down to the wrong sign in 16
// bits.
int16_t order_of(int64_t a, int64_t b) { return static_cast<int16_t>((a > b) - (a < b)); }

int16_t compare_patents(const Keys& a, const Keys& b) {
  if (const int difference = Qel_StringICmp(a.country, b.country)) return order_of(difference, 0);
  if (a.number && b.number) return order_of(Qel_StringICmp(a.number, b.number), 0);
  if (a.app_number && b.app_number) return order_of(Qel_StringICmp(a.app_number, b.app_number), 0);
  // The two have no number of the same sort in common, so they are never the same: a sorts first
  // if it has a patent number.
  return a.number ? -1 : 1;
}

int16_t compare_same_kind(const Pub& a, const Pub& b) {
  switch (a.choice) {
    case PUB_GEN:
      return CitGenMatch(record_of<CitGen>(&a), record_of<CitGen>(&b), true);
    case PUB_SUB:
      return CitSubMatch(record_of<CitSub>(&a), record_of<CitSub>(&b));
    case PUB_JOURNAL:
      return CitJourMatch(record_of<CitJour>(&a), record_of<CitJour>(&b));
    case PUB_BOOK:
    case PUB_PROC:
    case PUB_MAN:
      return CitBookMatch(record_of<CitBook>(&a), record_of<CitBook>(&b));
    default:
      // Also reached by kinds that normally compare by key when a key was missing, such as two
      // PHUIDs of 0.
      return -2;
  }
}

}  // namespace

int16_t PubMatch(const Pub* a, const Pub* b) {
  if (!a) return 2;
  if (!b) return -2;
  if (a->choice == PUB_EQUIV || b->choice == PUB_EQUIV) {
    // The copies cut off next; otherwise the following members of the chain would be taken as
    // equivalents of this one.
    Pub alone_a = *a, alone_b = *b;
    alone_a.next = alone_b.next = nullptr;
    return PubEquivMatch(a->choice == PUB_EQUIV ? record_of<Pub>(a) : &alone_a,
                         b->choice == PUB_EQUIV ? record_of<Pub>(b) : &alone_b);
  }
  const Keys keys_a = keys_of(*a), keys_b = keys_of(*b);
  // The first key that both have decides for good. A PUB_LMID of 7 and an entry with lmid 7 give
  // 0, and two entries with different lmid values above 0 never get as far as comparing the
  // article.
  if (keys_a.lmid > 0 && keys_b.lmid > 0) return order_of(keys_a.lmid, keys_b.lmid);
  if (keys_a.phuid > 0 && keys_b.phuid > 0) return order_of(keys_a.phuid, keys_b.phuid);
  if (keys_a.article && keys_b.article) return CitArtMatch(keys_a.article, keys_b.article);
  if (keys_a.country && keys_b.country) return compare_patents(keys_a, keys_b);
  // Article is 5 and journal 6, so an article against a journal gives -2 and the reverse 2.
  if (a->choice != b->choice) return b->choice < a->choice ? 2 : -2;
  return compare_same_kind(*a, *b);
}

int16_t PubEquivMatch(const Pub* a, const Pub* b) {
  if (!a) return 1;
  // One matching pair is enough for 0. Otherwise the first -1 or 1 is kept over any -2 or 2:
  // orders of 2, -1, 1 leave -1. An empty b leaves kept at 0, which returns 1.
  int16_t kept = 0;
  for (const Pub& member_a : each(a)) {
    for (const Pub& member_b : each(b)) {
      const int16_t order = PubMatch(&member_a, &member_b);
      if (order == 0) return 0;
      if (kept != -1 && kept != 1) kept = order;
    }
  }
  return kept < 0 ? -1 : 1;
}

bool PubdescContentMatch(const Pubdesc* a, const Pubdesc* b) {
  if (!a || !b) return a == b;
  for (auto text :
       {&Pubdesc::name, &Pubdesc::fig, &Pubdesc::maploc, &Pubdesc::seq_raw, &Pubdesc::comment}) {
    if (Qel_StringCmp(a->*text, b->*text)) return false;
  }
  // PubMatch lets two descriptions agree that cite the work in different forms, say by number and
  // by full entry.
  return a->reftype == b->reftype && PubMatch(a->pub, b->pub) == 0;
}

}  // namespace quorl
