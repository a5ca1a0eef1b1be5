/*
 * Describes citations and their parts to the codec as tables that lead from articles down to
 * journals, books, authors and titles. Where a record can take several forms, one of its fields or
 * a small function picks the alternative. Proceedings and letters are kept in a CitBook: read_book
 * sets `other_kind`, the common fields go through kCitBook, and `other` gets the meeting or the
 * letter's id. Meeting is a codec written by hand, as it turns a structure into a list of nodes.
 */
#include "objects/citation/bibliography.h"

#include "objects/codec/codec.h"
#include "objects/general.h"
#include "objects/module_texts.h"
#include "runtime/record.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvBiblio_asn};
constexpr bool (*needs[])() = {GeneralAsnLoad};

}  // namespace

// constinit rules out set-up at run time, so the unit can be used while other static objects are
// still being initialised.
constinit Unit biblio_unit{.tree_name = "asnbibli.h62", .texts = texts, .needs = needs};
bool BiblioAsnLoad() { return biblio_unit.load(); }

namespace {

constexpr Unit& unit = biblio_unit;
constexpr auto& text_list = nodes<text>;

}  // namespace

// ---- Titles and article identifiers

namespace {
// Describes one node and has no type name of its own; the functions made below handle the whole
// chain as "Title". The alternatives stand in the order of the TITLE_... values, so TITLE_ISO_JTA
// (5) is the fifth.
DESCRIBE_AS(title_form, Title, nullptr,
            traits_of<Title>().chosen_by(offsetof(Title, choice)).skipping_unknown(),
            ALTERNATIVE(name, text), ALTERNATIVE(tsub, text), ALTERNATIVE(trans, text),
            ALTERNATIVE(jta, text), ALTERNATIVE(iso_jta, text), ALTERNATIVE(pl_jta, text),
            ALTERNATIVE(coden, text), ALTERNATIVE(issn, text), ALTERNATIVE(abr, text),
            ALTERNATIVE(isbn, text))
}
constinit const List kTitle(title_form, List::kRefused);
LIST_FUNCTIONS(Title, Title, kTitle, "Title")

CHOICE(ArticleId, "ArticleId", ALTERNATIVE(lumedo, number<int32_t>),
       ALTERNATIVE(pharlit, number<int32_t>), ALTERNATIVE(doi, text), ALTERNATIVE(pii, text),
       ALTERNATIVE(larvanid, number<int32_t>), ALTERNATIVE(larvanpid, text),
       ALTERNATIVE(lmpid, text), ALTERNATIVE(other, one<kDbtag>))
NEW_FUNCTION(ArticleId)

// ---- Affiliations and authors

PART(structured_affiliation, Affil, FIELD(affil), FIELD(div), FIELD(city), FIELD(sub),
     FIELD(country), FIELD(street), FIELD(email), FIELD(fax), FIELD(phone),
     FIELD(postal_code).not_in(3, 3, "ASN3: postal_code stripped"))
RECORD_WITH(Affil, "Affil", chosen_by(offsetof(Affil, choice)).chosen_by([](const void* affil) {
  // A position that counts from 0, while `choice` starts at 1. Anything but AFFIL_STR, also a
  // `choice` of 0, goes to "std". Both forms use the field `affil`, as the whole text or as its
  // first part.
  return static_cast<const Affil*>(affil)->choice == AFFIL_STR ? 0 : 1;
}),
            FIELD(affil).called("str"), PLACED("std", structured_affiliation))

RECORD(Author, "Author", FIELD(name), FIELD(level), FIELD(role), FIELD(affil),
       FIELD(is_corr).absent_as(255))
PART_WITH(author_names, AuthList,
          chosen_by(offsetof(AuthList, choice)).chosen_by([](const void* authors) {
            // AUTHLIST_STD (1) becomes 0, AUTHLIST_PL (2) becomes 1, and other values become 2,
            // "str". The position says whether the nodes in `names` are taken for authors or
            // texts, so `choice` must agree with them.
            const uint8_t kind = static_cast<const AuthList*>(authors)->choice;
            return kind == AUTHLIST_STD ? 0 : kind == AUTHLIST_PL ? 1 : 2;
          }),
          FIELD_AS(names, nodes<one<kAuthor>, AUTHLIST_STD>).called("std"),
          FIELD_AS(names, nodes<text, AUTHLIST_PL>).called("pl"),
          FIELD_AS(names, nodes<text, AUTHLIST_STR>).called("str"))
RECORD(AuthList, "Auth-list", PLACED("names", author_names), FIELD(affil))

// ---- Imprints

RECORD(CitRetract, "CitRetract", FIELD(type), FIELD(exp))
RECORD(PubStatusDate, "PubStatusDate", FIELD(pubstatus), FIELD(date))
RECORD(Imprint, "Imprint", FIELD(date), FIELD(volume), FIELD(issue), FIELD(pages), FIELD(section),
       FIELD(pub), FIELD(cprt), FIELD(part_sup), FIELD(language), FIELD(prepub), FIELD(part_supi),
       FIELD(retract), FIELD(pubstatus), FIELD_AS(history, list<kPubStatusDate>))

// ---- Journals, books, and what is kept as a book

namespace {

DESCRIBE_AS(meeting_part, ValNode, nullptr,
            traits_of<ValNode>().chosen_by(offsetof(ValNode, choice)), ALTERNATIVE(number, text),
            ALTERNATIVE(date, one<kDate>), ALTERNATIVE(place, one<kAffil>))

// The members of a meeting stand in a list, one node each.
class Meeting final : public Like<list<meeting_part>> {
 public:
  // Reads members until AsnReadId gives the structure's own type, which marks its end. A stream
  // that stops before that makes the read fail.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    if (AsnReadVal(in, type, nullptr) <= 0) return false;
    ValNode* last = nullptr;
    while (AsnType* element = AsnReadId(in, nullptr, type)) {
      if (element == type) return AsnReadVal(in, type, nullptr) > 0;
      auto* node = new_record<ValNode>();
      // Tags count from 0 and choices from 1: tag 2, the place, becomes MEETING_PLACE (3).
      node->choice = static_cast<uint8_t>(element->tag_number + 1);
      // The node is linked before its data is read, so after a failure it hangs on the record and
      // is freed with it.
      if (last) {
        last->next = node;
      } else {
        Pointer::store(field, node);
      }
      last = node;
      if (!part(*node).read(&node->data, in, element)) return false;
    }
    return false;
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    const auto* first = static_cast<ValNode*>(Pointer::pointer_in(field));
    if (!AsnOpenStruct(out, type, first)) return false;
    for (const ValNode& node : each(first)) {
      AsnType* element = asn_elements(type);
      // Walks to the type at the node's position, for MEETING_PLACE (3) two steps on from the
      // first. `choice` must be 1 to 3, since neither this walk nor `part` checks it.
      for (int i = 1; i < node.choice; ++i) element = element->next;
      if (!part(node).write(&node.data, out, element)) return false;
    }
    return AsnCloseStruct(out, type, first);
  }

 private:
  static const Codec& part(const ValNode& node) {
    return *meeting_part.members()[node.choice - 1u].codec;
  }
};
constexpr Meeting meeting;

// Runs when a book is freed, because kCitBook doesn't list `other` among its fields. A plain book
// (CITBOOK_BOOK, 0) matches neither line.
void free_other_data(void* record) {
  auto* book = static_cast<CitBook*>(record);
  if (book->other_kind == CITBOOK_PROC) meeting.free(&book->other);
  if (book->other_kind == CITBOOK_LETTER) text.free(&book->other);
}

}  // namespace

RECORD(CitJour, "Cit-jour", FIELD_AS(title, kTitle), FIELD(imp))
RECORD_WITH(CitBook, "Cit-book", on_freeing(free_other_data), FIELD_AS(title, kTitle),
            FIELD_AS(coll, kTitle), FIELD(authors), FIELD(imp))

namespace {

// These two describe a book with its other data; they are only read and written.
DESCRIBE_AS(proceedings, CitBook, "Cit-proc", traits_of<CitBook>(), PLACED("book", kCitBook),
            FIELD_AS(other, meeting).called("meet"))
DESCRIBE_AS(letter, CitBook, "Cit-let", traits_of<CitBook>(), PLACED("cit", kCitBook),
            FIELD_AS(other, text).called("man-id"), FIELD(letter_type).called("type"))

CitBook* read_book(const Record& description, uint8_t kind, AsnIo* in, AsnType* type) {
  if (!in || !unit.load()) return nullptr;
  if (!type) type = AsnReadId(in, unit.modules, description.own_type());
  if (!type) return nullptr;
  CitBook* book = CitBookNew();
  // Set before reading, because after a failure CitBookFree goes by it to free what `other`
  // already holds.
  book->other_kind = kind;
  if (description.read(book, in, type)) return book;
  in->failed = true;
  return CitBookFree(book);
}

}  // namespace

CitBook* CitProcAsnRead(AsnIo* in, AsnType* type) {
  return read_book(proceedings, CITBOOK_PROC, in, type);
}
bool CitProcAsnWrite(const CitBook* book, AsnIo* out, AsnType* type) {
  // Takes `other` for a meeting without a look at `other_kind`, so the caller must pass
  // proceedings.
  return proceedings.write_one(book, out, type);
}
CitBook* CitLetAsnRead(AsnIo* in, AsnType* type) {
  return read_book(letter, CITBOOK_LETTER, in, type);
}
bool CitLetAsnWrite(const CitBook* book, AsnIo* out, AsnType* type) {
  return letter.write_one(book, out, type);
}

// `from` selects by position what `source` points to. Proceedings go through functions because
// CitProcAsnRead has to set `other_kind`, by which CitBookFree later frees the meeting.
PART_WITH(article_source, CitArt, chosen_by(offsetof(CitArt, from)),
          FIELD_AS(source, one<kCitJour>).called("journal"),
          FIELD_AS(source, one<kCitBook>).called("book"),
          FIELD_AS(source, by_functions<CitBook, CitProcAsnRead, CitProcAsnWrite, CitBookFree>)
              .called("proc"))
RECORD(CitArt, "Cit-art", FIELD_AS(title, kTitle), FIELD(authors), PLACED("from", article_source),
       FIELD_AS(ids, list<kArticleId>))

// ---- Patents

DESCRIBE(PatPriority, "Patent-priority", FIELD(country), FIELD(number), FIELD(date))
NEW_FUNCTION(PatPriority)
SET_FUNCTIONS(PatPriority, PatPriority, filled_list<kPatPriority>)
RECORD(CitPat, "Cit-pat", FIELD(title), FIELD(authors), FIELD(country), FIELD(doc_type),
       FIELD(number), FIELD(date_issue), FIELD_AS(class_, text_list).called("class"),
       FIELD(app_number), FIELD(app_date), FIELD(applicants), FIELD(assignees),
       FIELD_AS(priority, filled_list<kPatPriority>), FIELD(abstract))
PART_WITH(patent_number, IdPat, chosen_by([](const void* patent) {
            // No field says which number is meant, so it is worked out: `number` wins when both
            // are set, and without it the application number is taken.
            return static_cast<const IdPat*>(patent)->number ? 0 : 1;
          }),
          FIELD(number), FIELD(app_number))
RECORD(IdPat, "Id-pat", FIELD(country), PLACED("id", patent_number), FIELD(doc_type))

// ---- Other citations

RECORD(
    CitGen, "Cit-gen", FIELD(cit), FIELD(authors),
    FIELD_AS(phuid, (at_least<int32_t, 0>)).absent_as(-1), FIELD_AS(journal, kTitle), FIELD(volume),
    FIELD(issue), FIELD(pages), FIELD(date),
    FIELD_AS(serial_number, (at_least<int16_t, 0>)).absent_as(-1), FIELD(title),
    FIELD_AS(lmid, (at_least<int32_t, 1>)).absent_as(-1).stripped(1, 4, "ASN4: LumedoId stripped"))
RECORD(CitSub, "Cit-sub", FIELD(authors), FIELD(imp), FIELD(medium), FIELD(date), FIELD(descr))

}  // namespace quorl
