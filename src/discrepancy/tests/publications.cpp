// Authors, titles and affiliations of publications and submitters.
#include <algorithm>

#include "discrepancy/item_text.h"
#include "discrepancy/runs.h"
#include "discrepancy/tests/submission_of.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/us_states.h"
#include "discrepancy/walks.h"
#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/content_visitors.h"
#include "objects/exchange/submission.h"
#include "objects/general.h"
#include "record_utils/fields/field_values.h"
#include "record_utils/texts.h"
#include "runtime/lists/free_where.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

constexpr FieldType kTitle{FIELD_PUB, PUBFIELD_TITLE},
    kAuthors{FIELD_PUB, PUBFIELD_AUTHORS_INITIALS}, kCountry{FIELD_PUB, PUBFIELD_AFFIL_COUNTRY},
    kState{FIELD_PUB, PUBFIELD_AFFIL_SUB};

std::string field_of(const DiscrepancyObject& object, const FieldType& field) {
  return GetFieldValueForObject(object.type, object.object, field).value_or("");
}

// The publication of a descriptor or feature; null for other objects.
Pubdesc* PubdescFromItem(const DiscrepancyObject& one) {
  return publication_of_object(one.type, one.object);
}

bool IsPubdescSubmit(const Pubdesc* publication) {
  for (const Pub& one : each(publication->pub)) {
    if (one.choice == PUB_SUB) return true;
  }
  return false;
}

template <class Test>
ObjectList collect_publications(Entries entries, Test test) {
  ObjectList found;
  each_publication(entries, [&](Pubdesc* publication, const DiscrepancyObject& object) {
    if (test(publication, object)) found.push_back(object);
  });
  return found;
}

// ---- States

bool is_good_state(const std::string& state) {
  return state == "Washington DC" || state == "DC" ||
         std::any_of(us_state_abbrev_fixes.begin(), us_state_abbrev_fixes.end(),
                     [&](const UsState& one) { return state == one.code; });
}

// ---- Capitals of names

// Particles such as "van" may stand in small letters, and so may what follows inside a word.
bool IsNameCapitalizationOk(const char* name) {
  constexpr std::string_view ShortAuthorNames[] = {"de la", "del", "de",  "da",  "dos", "la",
                                                   "le",    "van", "von", "der", "den"};
  const std::string_view text = name ? name : "";
  bool is_start = true;
  for (size_t at = 0; at < text.size(); ++at) {
    if (!is_letter(text[at])) {
      is_start = true;
      continue;
    }
    if (is_start && text[at] >= 'a' && text[at] <= 'z') {
      if (at > 0 && text[at - 1] != ' ') return false;
      const std::string_view rest = text.substr(at);
      const auto* particle = std::find_if(
          std::begin(ShortAuthorNames), std::end(ShortAuthorNames), [&](std::string_view one) {
            return rest.starts_with(one) && rest.substr(one.size()).starts_with(' ');
          });
      if (particle == std::end(ShortAuthorNames)) return false;
      at += particle->size();  // the blank behind it
      continue;
    }
    is_start = false;
  }
  return true;
}

bool is_good_name(const NameStd* name) {
  return IsNameCapitalizationOk(name->last) && IsNameCapitalizationOk(name->first) &&
         IsNameCapitalizationOk(name->initials);
}

// A right name may have capitals that no rule knows, as in "McDonald". One without small letters
// passes as right, and is still to be mended: "DOE".
void fix_name(char* name, bool last_name) {
  const std::string_view text = name ? name : "";
  const bool has_small =
      std::any_of(text.begin(), text.end(), [](char c) { return c >= 'a' && c <= 'z'; });
  if (has_small && IsNameCapitalizationOk(name)) return;
  FixCapitalizationInElement(name, last_name);
  if (!IsNameCapitalizationOk(name)) FixCapitalizationInElement(name, true);
}

void fix_author(NameStd* name) {
  const bool is_good = is_good_name(name);
  fix_name(name->last, true);
  fix_name(name->first, false);
  if (!is_good) Qel_StringUpper(name->initials);
}

template <class Visit>
void each_author_name(const AuthList* authors, Visit visit) {
  if (!authors || authors->choice != AUTHLIST_STD) return;
  for (const ValNode& node : each(authors->names)) {
    const auto* author = record_of<Author>(&node);
    if (author && author->name && author->name->choice == PERSON_NAME && author->name->data) {
      visit(static_cast<NameStd*>(author->name->data));
    }
  }
}

AuthList* submitters_of(const SeqSubmit* submission) {
  const SubmitBlock* block = submission ? submission->sub : nullptr;
  return block && block->cit ? block->cit->authors : nullptr;
}

bool has_bad_name(Pubdesc* publication) {
  bool is_bad = false;
  VisitAuthorsInPub(publication, &is_bad, [](NameStd* name, void* data) {
    *static_cast<bool*>(data) |= !is_good_name(name);
  });
  return is_bad;
}

bool has_bad_name(const AuthList* authors) {
  bool is_bad = false;
  each_author_name(authors, [&](const NameStd* name) { is_bad |= !is_good_name(name); });
  return is_bad;
}

// ---- Consortiums

AuthList* GetAuthListForPub(const Pub& publication) {
  return publication.choice == PUB_PROC ? nullptr : authors_of(publication);
}

bool AuthorIsConsortium(const Author* author) {
  return author && author->name && author->name->choice == PERSON_CONSORTIUM;
}

bool AuthListHasConsortium(const AuthList* authors) {
  if (!authors || authors->choice != AUTHLIST_STD) return false;
  for (const ValNode& node : each(authors->names)) {
    if (AuthorIsConsortium(record_of<Author>(&node))) return true;
  }
  return false;
}

// One that has no other author stays: a publication needs one.
void RemoveConsortiumFromAuthList(AuthList* authors) {
  if (!authors || authors->choice != AUTHLIST_STD) return;
  const auto is_consortium = [](const ValNode& node) {
    return AuthorIsConsortium(record_of<Author>(&node));
  };
  if (std::ranges::all_of(each(authors->names), is_consortium)) return;
  free_where(&authors->names, is_consortium, [](ValNode* node) {
    AuthorFree(record_of<Author>(node));
    Qel_MemFree(node);
  });
}

Author* contact_of(const SeqSubmit* submission) {
  const SubmitBlock* block = submission ? submission->sub : nullptr;
  return block && block->contact ? block->contact->contact : nullptr;
}

// The submission of each entry. Entries that came in together have the same one.
template <class Test>
ObjectList collect_submissions(Entries entries, Test test) {
  ObjectList found;
  for (const SeqEntry* entry : entries) {
    SeqSubmit* submission = FindSeqSubmitForSeqEntry(entry);
    if (submission && test(submission)) found.push_back({OBJ_SEQSUB, submission});
  }
  return found;
}

bool has_affiliation(const Affil* affiliation) {
  return affiliation && Qel_StringDoesHaveText(affiliation->affil);
}

}  // namespace

void CheckUSAStates(ItemList* items, Entries entries) {
  ObjectList found =
      collect_publications(entries, [](const Pubdesc* publication, const DiscrepancyObject& one) {
        return IsPubdescSubmit(publication) && field_of(one, kCountry) == "USA" &&
               !is_good_state(field_of(one, kState));
      });
  sort_by_item_text(&found);
  add_item(items, DISC_USA_STATE, "%d cit-subs are missing state abbreviations", std::move(found));
}

void FixUSAStates(const ObjectList& objects, FixLog*) {
  for (const DiscrepancyObject& one : objects) {
    if (field_of(one, kCountry) != "USA") continue;
    if (const char* code = GetStateAbbreviation(field_of(one, kState).c_str())) {
      SetFieldValueForObject(one.type, one.object, kState, code, ExistingText::replace);
    }
  }
}

void CheckForTitleAuthorConflicts(ItemList* items, Entries entries) {
  struct Publication {
    std::string title, authors;
    DiscrepancyObject object;
  };
  ItemList found;
  for (size_t i = 0; i < entries.size(); ++i) {
    std::vector<Publication> publications;
    each_publication(
        entries.subspan(i, 1), [&](const Pubdesc* one, const DiscrepancyObject& object) {
          if (IsPubdescSubmit(one)) return;
          publications.push_back({field_of(object, kTitle), field_of(object, kAuthors), object});
        });
    heap_sort(publications, [](const Publication& a, const Publication& b) {
      const int order = a.title.compare(b.title);
      return order != 0 ? order : a.authors.compare(b.authors);
    });
    const auto shown = [](const std::string& text) { return text.empty() ? "NULL" : text; };
    const auto have_same = [](std::string Publication::*text) {
      return [text](const Publication& a, const Publication& b) { return a.*text == b.*text; };
    };
    for (const auto articles : runs_of(publications, have_same(&Publication::title))) {
      const std::string title = shown(articles[0].title);
      ItemList by_authors;
      for (const auto run : runs_of(articles, have_same(&Publication::authors))) {
        add_item(&by_authors, DISC_TITLE_AUTHOR_CONFLICT,
                 "%d articles have title '%s' and author list '%s'",
                 objects_in(run, &Publication::object), {title, shown(run[0].authors)});
      }
      if (by_authors.size() < 2) continue;
      sort_descending(&by_authors);
      found.push_back(
          heading_item(DISC_TITLE_AUTHOR_CONFLICT,
                       described("%d articles have title '%s' but do not have the same author list",
                                 int64_t(articles.size()), {title}),
                       std::move(by_authors)));
    }
  }
  if (found.size() < 2) {
    append(items, std::move(found));
    return;
  }
  items->push_back(heading_item(DISC_TITLE_AUTHOR_CONFLICT,
                                "Publication Title/Author Inconsistencies", std::move(found)));
}

void CheckAuthCaps(ItemList* items, Entries entries) {
  ObjectList found;
  for (size_t i = 0; i < entries.size(); ++i) {
    append(&found,
           collect_publications(entries.subspan(i, 1), [](Pubdesc* publication, const auto&) {
             return has_bad_name(publication);
           }));
    SeqEntry* entry = entries[i];
    if (has_bad_name(submitters_of(FindSeqSubmitForSeqEntry(entry)))) {
      found.push_back({entry_item_type(entry), entry->data.pointer_value});
    }
  }
  add_item(items, DISC_CHECK_AUTH_CAPS, "%d pubs have incorrect author capitalization",
           std::move(found));
}

void FixAuthCaps(const ObjectList& objects, FixLog*) {
  for (const DiscrepancyObject& one : objects) {
    if (one.type == OBJ_BIOSEQ || one.type == OBJ_BIOSEQSET) {
      const SeqEntry* entry = one.type == OBJ_BIOSEQ ? static_cast<Bioseq*>(one.object)->entry
                                                     : static_cast<BioseqSet*>(one.object)->entry;
      each_author_name(submitters_of(FindSeqSubmitForSeqEntry(entry)), fix_author);
    } else if (Pubdesc* publication = PubdescFromItem(one)) {
      VisitAuthorsInPub(publication, nullptr, [](NameStd* name, void*) { fix_author(name); });
    }
  }
}

void FindUnpubPubsWithoutTitles(ItemList* items, Entries entries) {
  const auto lacks_title = [](const Pubdesc* publication) {
    for (const Pub& one : each(publication->pub)) {
      if (GetPubMLStatus(&one) != PubStatus::unpublished) continue;
      const std::string title = GetPubFieldFromPub(&one, PUBFIELD_TITLE).value_or("");
      if (Qel_StringHasNoText(title.c_str()) ||
          Qel_StrICmp(title.c_str(), "Direct Submission") == 0) {
        return true;
      }
    }
    return false;
  };
  ObjectList found;
  // Features first.
  for (size_t i = 0; i < entries.size(); ++i) {
    for (const uint16_t type : {OBJ_SEQFEAT, OBJ_SEQDESC}) {
      append(&found, collect_publications(entries.subspan(i, 1),
                                          [&](const Pubdesc* publication, const auto& object) {
                                            return object.type == type && lacks_title(publication);
                                          }));
    }
  }
  add_item(items, DISC_UNPUB_PUB_WITHOUT_TITLE, "%d unpublished pubs have no title",
           std::move(found));
}

void FindMissingAffiliations(ItemList* items, Entries entries) {
  const auto lacks_affiliation = [](const Pubdesc* publication) {
    for (const Pub& one : each(publication->pub)) {
      if (one.choice == PUB_SUB &&
          Qel_StringHasNoText(GetPubFieldFromPub(&one, PUBFIELD_AFFIL).value_or("").c_str())) {
        return true;
      }
    }
    return false;
  };
  ObjectList found;
  for (size_t i = 0; i < entries.size(); ++i) {
    const Entries entry = entries.subspan(i, 1);
    append(&found, collect_submissions(entry, [](const SeqSubmit* submission) {
      const Author* contact = contact_of(submission);
      const AuthList* authors = submitters_of(submission);
      return !has_affiliation(contact ? contact->affil : nullptr) ||
             !has_affiliation(authors ? authors->affil : nullptr);
    }));
    for (const uint16_t type : {OBJ_SEQFEAT, OBJ_SEQDESC}) {
      ObjectList publications =
          collect_publications(entry, [&](const Pubdesc* publication, const auto& object) {
            return object.type == type && lacks_affiliation(publication);
          });
      // The codes tell them from other publications.
      for (DiscrepancyObject& one : publications) one.type += OBJ_MAX;
      append(&found, publications);
    }
  }
  RemoveDuplicateItems(&found);
  add_item(items, DISC_MISSING_AFFIL, "%d citsubs are missing affiliation", std::move(found));
}

void FindConsortiums(ItemList* items, Entries entries) {
  ObjectList found;
  for (const uint16_t type : {OBJ_SEQDESC, OBJ_SEQFEAT}) {
    append(&found,
           collect_publications(entries, [&](const Pubdesc* publication, const auto& object) {
             if (object.type != type) return false;
             for (const Pub& one : each(publication->pub)) {
               if (AuthListHasConsortium(GetAuthListForPub(one))) return true;
             }
             return false;
           }));
  }
  append(&found, collect_submissions(entries, [](const SeqSubmit* submission) {
    return AuthorIsConsortium(contact_of(submission)) ||
           AuthListHasConsortium(submitters_of(submission));
  }));
  RemoveDuplicateItems(&found);
  add_item(items, ONCALLER_CONSORTIUM, "%d publications/submitter blocks have consortium",
           std::move(found));
}

void RemoveConsortiums(const ObjectList& objects, FixLog*) {
  for (const DiscrepancyObject& one : objects) {
    if (one.type == OBJ_SEQSUB) {
      auto* submission = static_cast<SeqSubmit*>(one.object);
      if (AuthorIsConsortium(contact_of(submission))) {
        AuthorFree(submission->sub->contact->contact);
        submission->sub->contact->contact = nullptr;
      }
      RemoveConsortiumFromAuthList(submitters_of(submission));
    } else if (const Pubdesc* publication = PubdescFromItem(one)) {
      for (const Pub& citation : each(publication->pub)) {
        RemoveConsortiumFromAuthList(GetAuthListForPub(citation));
      }
    }
  }
}

}  // namespace quorl
