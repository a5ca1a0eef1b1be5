/*
 * Compares citations and their parts. The functions that return a number give 0 for a match and
 * otherwise a sign for which side comes first; they go through the fields in a fixed order and
 * stop at the first difference. Articles lead to their journal or book, and these to titles,
 * imprints and authors. A flag often says whether a field that one side lacks is passed over or
 * compared all the same. TitleMatch can also return -2 or 2, for titles that can't be compared,
 * and its callers decide what that means.
 */
#include "objects/citation/citation_match.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "objects/citation/bibliography.h"
#include "objects/general.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// Also folds -2 and 2 into -1 and 1, so "can't be compared" becomes a plain difference.
int16_t sign(int difference) { return static_cast<int16_t>((difference > 0) - (difference < 0)); }

// The order of two records when at least one is missing.
template <class T>
bool one_is_missing(const T* a, const T* b, int16_t* order) {
  *order = !a ? -1 : 1;
  // Two missing records give -1, not 0. When both are there `order` holds 1, which means nothing
  // and must not be returned.
  return !a || !b;
}

// Compares texts field by field. Without `all`, only those that both have.
template <class T>
int16_t compare_texts(const T& a, const T& b, std::initializer_list<char * T::*> fields, bool all) {
  for (char* T::*field : fields) {
    const char* text_a = a.*field;
    const char* text_b = b.*field;
    if (!all && !(text_a && text_b)) continue;
    if (const int16_t order = sign(Qel_StringICmp(text_a, text_b))) return order;
  }
  return 0;
}

// -2 and 2 say that two dates or titles can't be compared, but still which comes first.
int16_t compare_dates(const Date* a, const Date* b, bool all) { return sign(DateMatch(a, b, all)); }

// The first title kind that decides, in the order given; -2 or 2 when none does.
int16_t compare_titles(const Title* a, const Title* b, std::initializer_list<uint8_t> kinds) {
  int16_t order = 0;
  for (uint8_t kind : kinds) {
    order = TitleMatch(a, b, kind);
    // A 0 ends the search too: once the titles agree in one kind, later kinds aren't looked at.
    if (order > -2 && order < 2) break;
  }
  return order;
}

}  // namespace

bool AffilMatch(const Affil* a, const Affil* b) {
  if (!a || !b) return a == b;
  if (a->choice != b->choice) return false;
  for (auto field :
       {&Affil::affil, &Affil::div, &Affil::city, &Affil::sub, &Affil::country, &Affil::street,
        &Affil::email, &Affil::fax, &Affil::phone, &Affil::postal_code}) {
    if (Qel_StringCmp(a->*field, b->*field)) return false;
  }
  return true;
}

bool AuthorMatch(const Author* a, const Author* b) {
  if (!a || !b) return a == b;
  // Unset values count like others: `is_corr` 255 against 0 is a difference.
  return a->is_corr == b->is_corr && a->level == b->level && a->role == b->role &&
         PersonIdMatch(a->name, b->name) && AffilMatch(a->affil, b->affil);
}

bool IdPatMatch(const IdPat* a, const IdPat* b) {
  // Two missing patents don't match, unlike two missing affiliations or authors.
  if (!a || !b || Qel_StringICmp(a->country, b->country)) return false;
  if (a->number && b->number) return !Qel_StringICmp(a->number, b->number);
  return !Qel_StringICmp(a->app_number, b->app_number);
}

int16_t TitleMatch(const Title* a, const Title* b, uint8_t kind) {
  if (!a || !b) return 2;
  const auto find = [kind](const Title* title) -> const Title* {
    for (const Title& form : each(title)) {
      if (form.choice == kind) return &form;
    }
    return nullptr;
  };
  const Title* form_a = find(a);
  const Title* form_b = find(b);
  if (form_a && form_b && record_of<char>(form_a) && record_of<char>(form_b)) {
    return sign(Qel_StringICmp(record_of<char>(form_a), record_of<char>(form_b)));
  }
  // Used when there aren't two texts to compare. Asked for TITLE_JTA (4), a title that has it
  // ranks 4 and one with just TITLE_NAME ranks 1, so the result is 2, or -2 the other way round.
  // Equal ranks give 2 in both directions.
  const auto rank = [kind](const Title* title, const Title* found) {
    if (found) return kind;
    uint8_t highest = 0;
    for (const Title& form : each(title)) highest = std::max(highest, form.choice);
    return highest;
  };
  return rank(a, form_a) < rank(b, form_b) ? -2 : 2;
}

// ---- Authors

namespace {

constexpr size_t kNameLength = 255;

// What a list's name is compared by. A structured last name is counted.
std::string_view name_text(const AuthList& authors, const ValNode& node, int* last_names) {
  const char* name = nullptr;
  if (authors.choice != AUTHLIST_STD) {
    name = record_of<char>(&node);
  } else if (const auto* author = record_of<Author>(&node); author && author->name) {
    const PersonId& person = *author->name;
    // From PERSON_ML on, `data` is itself a text. Kinds below it, other than PERSON_NAME, leave
    // the name empty, which AuthListMatch takes as a difference.
    if (person.choice == PERSON_NAME && person.data) {
      const auto* parts = static_cast<NameStd*>(person.data);
      name = parts->last ? parts->last : parts->full;
      if (parts->last) ++*last_names;
    } else if (person.choice >= PERSON_ML) {
      name = static_cast<char*>(person.data);
    }
  }
  return name ? std::string_view(name, strnlen(name, kNameLength)) : std::string_view();
}

}  // namespace

int16_t AuthListMatch(const AuthList* a, const AuthList* b, bool all) {
  int16_t order;
  if (one_is_missing(a, b, &order)) return order;
  // A list without names comes first. Two without are equal, whatever their affiliations.
  if (!a->names || !b->names) return sign((a->names != nullptr) - (b->names != nullptr));

  int last_names = 0;  // of both lists, over the whole walk
  const ValNode* node_a = a->names;
  const ValNode* node_b = b->names;
  for (; node_a && node_b; node_a = node_a->next, node_b = node_b->next) {
    const std::string_view name_a = name_text(*a, *node_a, &last_names);
    const std::string_view name_b = name_text(*b, *node_b, &last_names);
    // An empty name matches nothing, not even another empty one: two of them give 1.
    if (name_a.empty() || name_b.empty()) return name_a.size() < name_b.size() ? -1 : 1;
    // Two last names are compared whole. Other forms may have initials behind the name.
    const std::string text_a(last_names == 2 ? name_a : name_a.substr(0, name_b.size()));
    // Where `name_a` was cut to the length of `name_b`, "Lee AB" against "Lee" becomes "Lee" and
    // is equal. A view has no end mark where it was cut, so both are copied into strings for
    // c_str().
    if (const int difference = Qel_StringICmp(text_a.c_str(), std::string(name_b).c_str())) {
      return sign(difference);
    }
    if (!all) return 0;
  }
  // At least one list has run out: the longer one comes later, and equal lengths give 0.
  return sign((node_a != nullptr) - (node_b != nullptr));
}

// ---- Citations

int16_t ImprintMatch(const Imprint* a, const Imprint* b, bool all) {
  // Even two missing imprints differ. A caller that wants to pass over them must test first, as
  // CitSubMatch does.
  if (!a || !b) return 1;
  if (const int16_t order = compare_dates(a->date, b->date, all)) return order;
  if (const int16_t order =
          compare_texts(*a, *b,
                        {&Imprint::volume, &Imprint::issue, &Imprint::pages, &Imprint::section,
                         &Imprint::part_sup, &Imprint::language},
                        all)) {
    return order;
  }
  return a->cprt || b->cprt ? compare_dates(a->cprt, b->cprt, all) : int16_t{0};
}

int16_t CitJourMatch(const CitJour* a, const CitJour* b) {
  int16_t order;
  if (one_is_missing(a, b, &order)) return order;
  order =
      compare_titles(a->title, b->title,
                     {TITLE_ISO_JTA, TITLE_PL_JTA, TITLE_CODEN, TITLE_ISSN, TITLE_NAME, TITLE_JTA});
  // Journals with none of these title kinds in common end here as different. Imprints count once
  // the titles agree, and then by the texts that both have.
  return order ? sign(order) : ImprintMatch(a->imp, b->imp, false);
}

int16_t CitBookMatch(const CitBook* a, const CitBook* b) {
  int16_t order;
  if (one_is_missing(a, b, &order)) return order;
  if (a->other_kind != b->other_kind) return sign(a->other_kind - b->other_kind);
  if ((order = AuthListMatch(a->authors, b->authors, true))) return order;
  if ((order = ImprintMatch(a->imp, b->imp, false))) return order;
  // Unlike in CitArtMatch, a name title that one side lacks is a difference, since sign() keeps 2
  // as 1.
  return sign(TitleMatch(a->title, b->title, TITLE_NAME));
}

int16_t CitArtMatch(const CitArt* a, const CitArt* b) {
  int16_t order;
  if (one_is_missing(a, b, &order)) return order;
  if (a->from != b->from) return sign(a->from - b->from);
  // `from` is equal on both sides by now, so one test settles both casts. Books and proceedings
  // alike hold a CitBook.
  order = a->from == CITART_JOURNAL
              ? CitJourMatch(static_cast<CitJour*>(a->source), static_cast<CitJour*>(b->source))
              : CitBookMatch(static_cast<CitBook*>(a->source), static_cast<CitBook*>(b->source));
  if (order) return order;
  if ((order = AuthListMatch(a->authors, b->authors, true))) return order;
  // Without a name to compare, source and authors decide.
  order = TitleMatch(a->title, b->title, TITLE_NAME);
  return order == -2 || order == 2 ? int16_t{0} : order;
}

int16_t CitSubMatch(const CitSub* a, const CitSub* b) {
  int16_t order;
  if (one_is_missing(a, b, &order)) return order;
  if ((order = AuthListMatch(a->authors, b->authors, true))) return order;
  if (a->imp && b->imp && (order = ImprintMatch(a->imp, b->imp, false))) return order;
  // A date counts if it is the citation's own, or stands in its imprint while the other has no
  // imprint. Dates are compared when this holds for both sides.
  const auto has_date = [](const CitSub* one, const CitSub* other) {
    return one->date || (one->imp && one->imp->date && !other->imp);
  };
  return has_date(a, b) && has_date(b, a) ? compare_dates(a->date, b->date, true) : int16_t{0};
}

int16_t CitGenMatch(const CitGen* a, const CitGen* b, bool exact) {
  int16_t order;
  if (one_is_missing(a, b, &order)) return order;
  if ((order = compare_texts(
           *a, *b, {&CitGen::volume, &CitGen::issue, &CitGen::pages, &CitGen::title, &CitGen::cit},
           exact))) {
    return order;
  }
  // In an exact match one side is enough for a comparison, so that a gap shows as a difference.
  // Otherwise both must be there.
  const auto compared = [exact](const void* x, const void* y) { return exact ? x || y : x && y; };
  if (compared(a->authors, b->authors) && (order = AuthListMatch(a->authors, b->authors, true))) {
    return order;
  }
  if ((exact || (a->phuid && b->phuid)) && a->phuid != b->phuid) {
    return a->phuid < b->phuid ? -1 : 1;
  }
  // -1 marks no number: 12 against -1 differs in an exact match and is passed over in a loose one.
  if ((exact || (a->serial_number != -1 && b->serial_number != -1)) &&
      a->serial_number != b->serial_number) {
    return a->serial_number < b->serial_number ? -1 : 1;
  }
  if (compared(a->journal, b->journal)) {
    order = compare_titles(a->journal, b->journal,
                           {TITLE_NAME, TITLE_TSUB, TITLE_TRANS, TITLE_JTA, TITLE_ISO_JTA,
                            TITLE_PL_JTA, TITLE_CODEN, TITLE_ISSN, TITLE_ABR, TITLE_ISBN});
    if (order) return sign(order);
  }
  if (compared(a->date, b->date)) order = compare_dates(a->date, b->date, true);
  // Earlier differences have returned, so `order` is 0 here unless the dates set it.
  if (!exact) return order;

  // Serial numbers alone say nothing about the work.
  const auto only_number = [](const CitGen* c) {
    return !c->volume && !c->issue && !c->pages && !c->title && !c->cit && !c->authors &&
           c->phuid == -1 && !c->journal && !c->date;
  };
  const bool both_numbered = a->serial_number != -1 && b->serial_number != -1;
  // The serial numbers are equal by now. Two citations that hold just the number 5 give -1, so
  // they aren't taken for the same work.
  return only_number(a) && only_number(b) && both_numbered ? int16_t{-1} : order;
}

}  // namespace quorl
