/*
 * Checks citations for what is missing, contradictory or badly written, and looks for publications
 * that are given twice. For a publication, one pass over its entries posts faults as it meets them
 * and gathers numbers and journal traits, which are judged together after the last entry; a second
 * pass goes over the author names. Submissions and their affiliations have checks of their own,
 * which the first pass also uses. Repeats among descriptors are found in two ways: by literature
 * number, through the enclosing sets, and by label, among the descriptors that apply to one
 * sequence.
 */
#include "validator/publications.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <vector>

#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/citation/publication_label.h"
#include "objects/entry.h"
#include "objects/general.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/features/ranges.h"
#include "seqaccess/flat_terms/person_names.h"
#include "validator/dates.h"
#include "validator/records.h"

namespace quorl {
namespace {

// A personal name counts if it has a last name, a consortium if its text isn't empty. Other kinds
// of person count as no name.
bool has_name(const Author* author) {
  const PersonId* person = author ? author->name : nullptr;
  if (!person || !person->data) return false;
  if (person->choice == PERSON_NAME) {
    return !EmptyOrNullString(static_cast<const NameStd*>(person->data)->last);
  }
  return person->choice == PERSON_CONSORTIUM &&
         !EmptyOrNullString(static_cast<const char*>(person->data));
}

// One usable name is enough. The kind of list decides how its nodes are read: as Author records
// for AUTHLIST_STD, as plain text otherwise.
bool has_names(const AuthList* authors) {
  if (!authors) return false;
  for (const ValNode& node : each(authors->names)) {
    if (authors->choice == AUTHLIST_STD ? has_name(record_of<Author>(&node))
                                        : !EmptyOrNullString(record_of<char>(&node))) {
      return true;
    }
  }
  return false;
}

bool has_title(const Title* titles) {
  for (const Title& title : each(titles)) {
    if (!EmptyOrNullString(record_of<char>(&title))) return true;
  }
  return false;
}

struct LiteratureNumbers {
  int32_t phuid = 0, lmid = 0;
  bool is_alone = true;  // nothing else is said of the publication
};
// A number that isn't given stays 0, and of several of one kind the last is kept. An empty list
// leaves is_alone true.
LiteratureNumbers literature_numbers(const Pub* citations) {
  LiteratureNumbers numbers;
  for (const Pub& citation : each(citations)) {
    if (citation.choice == PUB_PHUID) {
      numbers.phuid = citation.data.int_value;
    } else if (citation.choice == PUB_LMID) {
      numbers.lmid = citation.data.int_value;
    } else {
      numbers.is_alone = false;
    }
  }
  return numbers;
}

// Later numbers are compared with the first: 5, 5 is a repeat, 5, 7 a conflict, and 5, 5, 7 sets
// both flags. Zero means that none has been seen, so a leading zero is passed over.
struct NumberSeen {
  int32_t first = 0;
  bool conflict = false, repeated = false;

  void add(int32_t number) {
    if (first == 0) {
      first = number;
    } else {
      (number == first ? repeated : conflict) = true;
    }
  }
};

// Made for one publication and run once. The entry checks leave their findings in the fields, and
// check_numbers() reads them at the end.
class PublicationCheck {
 public:
  PublicationCheck(ValidStruct* state, const Pubdesc* publication)
      : state_(state), publication_(publication) {}

  void run();

 private:
  void missing(const char* text, int severity = SEV_ERROR) {
    ValidErr(state_, severity, GenericError::MissingPubInfo, "%s", text);
  }
  void inconsistent(const char* text) {
    ValidErr(state_, SEV_WARNING, GenericError::PublicationInconsistency, "%s", text);
  }
  // The severity for gaps that are tolerated as warnings when isTovlithInSep is set.
  int strict() const { return state_->isTovlithInSep ? SEV_WARNING : SEV_ERROR; }

  void check_general(const CitGen& citation);
  void check_article(const CitArt& article);
  void check_imprint(const Imprint& imprint);
  void check_published(const Imprint& imprint);
  void check_pages(const char* pages);
  void check_date(const Date* date);
  void check_numbers();

  ValidStruct* const state_;
  const Pubdesc* const publication_;
  NumberSeen lmid_, phuid_;
  int32_t number_ = 0;  // of the literature database, the first that is given
  bool is_journal_ = false, has_iso_title_ = false, is_electronic_ = false, in_press_ = false;
};

// Posts at most one of its own complaints. A missing date and a year of zero are dealt with first,
// so DateIsBad() gets neither.
void PublicationCheck::check_date(const Date* date) {
  if (!date) {
    missing("Publication date missing", SEV_WARNING);
  } else if (date->kind == DATE_STR && date->str) {
    // Other text ends the chain here too: a date written as words isn't passed on to DateIsBad().
    if (equal_text(date->str, "?")) missing("Publication date marked as '?'", SEV_WARNING);
  } else if (date->kind == DATE_STD && date->year == 0) {
    missing("Publication date not set", SEV_WARNING);
  } else if (const uint16_t faults = DateIsBad(date, false)) {
    PrintBadDateError(state_, faults, SEV_ERROR, GenericError::BadDate,
                      "Publication date has error");
  }
}

// The citation text must open with one of the known phrases. If it does, the work counts as
// unpublished, which excuses a missing date below.
void PublicationCheck::check_general(const CitGen& citation) {
  bool is_unpublished = false;
  if (!EmptyOrNullString(citation.cit)) {
    for (const char* start : {"submitted", "unpublished", "Online Publication",
                              "Published Only in DataBase", "(er) "}) {
      is_unpublished |= begins_with(citation.cit, start);
    }
    if (!is_unpublished) missing("Unpublished citation text invalid");
    for (const char* part : {"Title", "Journal"}) {
      // Looks for a field name with its equals sign, as in "Title=", so the bare word in the text
      // does no harm.
      if (Qel_StringStr(citation.cit, (std::string(part) + "=").c_str())) {
        ValidErr(state_, SEV_ERROR, GenericError::StructuredCitGenCit,
                 "Unpublished citation has embedded %s", part);
      }
    }
  }
  // An entry with no text, journal or date, and a serial number that isn't negative, is left
  // alone: neither a date nor authors are asked of it.
  if (!citation.cit && !citation.journal && !citation.date && citation.serial_number >= 0) return;
  // A date that is given is checked even for unpublished work.
  if (citation.date || !is_unpublished) check_date(citation.date);
  if (!has_names(citation.authors)) missing("Publication has no author names", strict());
}

// Judges ranges such as "123-145"; text without a hyphen is accepted as it is. The caller must
// pass text that isn't null.
void PublicationCheck::check_pages(const char* pages) {
  const auto bad = [&](const char* text) {
    ValidErr(state_, SEV_WARNING, GenericError::BadPageNumbering, "Page numbering %s", text);
  };
  const char* hyphen = std::strchr(pages, '-');
  if (!hyphen) return;
  // Reads the leading number and ignores what follows it, so "12a" gives 12. Text that doesn't
  // start with a number gives nothing, which keeps it apart from a real zero.
  const auto number = [](const std::string& text) -> std::optional<long> {
    char* end;
    const long value = std::strtol(text.c_str(), &end, 10);
    return end == text.c_str() ? std::nullopt : std::optional(value);
  };
  // The split is at the first hyphen, so a second one becomes a minus sign: "12--20" gives 12 and
  // -20.
  const auto start = number(std::string(pages, hyphen)), stop = number(hyphen + 1);
  // Pages that begin with a letter, like "e12-e15", may lack numbers without a complaint. "12-"
  // has no stop and no such excuse, so it is posted.
  if (!start && !is_letter(*pages)) bad("start looks strange");
  if (!stop && !is_letter(*pages)) bad("stop looks strange");
  if (!start || !stop) return;
  // The first case that fits is the one posted: "0-300" is reported for its zero, not for its
  // length.
  if (*start == 0 || *stop == 0) {
    bad("has zero value");
  } else if (*start < 0 || *stop < 0) {
    bad("has negative value");
  } else if (*start > *stop) {
    bad("out of order");
  } else if (*stop - *start > 50) {
    // A difference of exactly 50 passes, as in 100-150, while 100-151 is posted.
    bad("greater than 50");
  }
}

// Reached for imprints with prepub 0 that aren't ahead of print. An electronic publication may
// lack a volume if it has pages, and its page numbers aren't examined; without both it is still
// posted.
void PublicationCheck::check_published(const Imprint& imprint) {
  const bool no_volume = EmptyOrNullString(imprint.volume);
  const bool no_pages = EmptyOrNullString(imprint.pages);
  if (no_volume && no_pages) {
    missing("Journal volume and pages missing", strict());
  } else if (no_pages) {
    missing("Journal pages missing", strict());
  } else if (no_volume && !is_electronic_) {
    missing("Journal volume missing", strict());
  }
  if (!is_electronic_ && !no_pages) check_pages(imprint.pages);
  check_date(imprint.date);
}

void PublicationCheck::check_imprint(const Imprint& imprint) {
  const bool is_ahead = imprint.pubstatus == PUBSTATUS_AHEADOFPRINT;
  const bool has_place = !EmptyOrNullString(imprint.volume) && !EmptyOrNullString(imprint.pages);
  // Added to the flag rather than assigned, because check_article() may have set it from the
  // journal title. It has to be settled before check_published() reads it.
  is_electronic_ |= is_ahead || imprint.pubstatus == PUBSTATUS_EPUBLISH;
  // In-press work is tested first and so isn't asked for volume, pages or date. The flag is kept
  // because it later calls for an ISO title.
  if (imprint.prepub == PREPUB_IN_PRESS) {
    in_press_ = true;
    if (imprint.pubstatus == PUBSTATUS_EPUBLISH) {
      inconsistent("Electronic-only publication should not also be in-press");
    }
  } else if (is_ahead) {
    // Volume and pages show that the article has its place in an issue, which doesn't fit
    // ahead-of-print unless it is in press as well.
    if (has_place) inconsistent("Ahead-of-print without in-press");
  } else if (imprint.prepub == 0) {
    check_published(imprint);
  }
  if (!is_ahead && imprint.pubstatus != PUBSTATUS_EPUBLISH &&
      imprint.pubstatus != PUBSTATUS_PPUBLISH) {
    return;
  }
  // Reached for the three statuses tested above. The first spelling found in the comment ends the
  // search, so an imprint yields one such message; the lmid in it is 0 if the publication has
  // none.
  for (const char* words : {"Publication Status", "Publication-Status", "Publication_Status"}) {
    if (!Qel_StringStr(publication_->comment, words)) continue;
    ValidErr(state_, SEV_ERROR, GenericError::UnexpectedPubStatusComment,
             "Publication status is in comment for lmid %d",
             literature_numbers(publication_->pub).lmid);
    return;
  }
}

// Title and authors are asked of every article, and the rest just of those from a journal.
void PublicationCheck::check_article(const CitArt& article) {
  if (!has_title(article.title)) missing("Publication has no title");
  if (!has_names(article.authors)) missing("Publication has no author names");
  // The source is read as a journal solely when from says so; for other origins the pointer stays
  // null and the check ends below.
  const auto* journal =
      article.from == CITART_JOURNAL ? static_cast<const CitJour*>(article.source) : nullptr;
  if (!journal) return;
  is_journal_ = true;
  for (const Title& title : each(journal->title)) {
    if (title.choice == TITLE_ISO_JTA) has_iso_title_ = true;
    // A journal name starting with "(er)" marks the article as electronic. The titles must
    // therefore be read before check_imprint(), which relaxes its demands for such articles.
    if (title.choice == TITLE_NAME && Qel_StringNCmp(record_of<char>(&title), "(er)", 4) == 0) {
      is_electronic_ = true;
    }
  }
  if (!has_title(journal->title)) missing("Journal title missing");
  if (journal->imp) check_imprint(*journal->imp);
}

void PublicationCheck::check_numbers() {
  const auto check = [&](const NumberSeen& seen, const char* kind) {
    // If a kind has both repeated and conflicting numbers, the conflict is what gets reported.
    if (!seen.conflict && !seen.repeated) return;
    ValidErr(state_, SEV_WARNING, DescrError::CollidingPublications,
             "Multiple %s %s in a single publication", seen.conflict ? "conflicting" : "redundant",
             kind);
  };
  check(lmid_, "lmids");
  check(phuid_, "phuids");
  // An ISO abbreviation is asked of journal articles that aren't electronic, and then when there
  // is a positive literature number, the article is in press, or the state demands it.
  if (is_journal_ && !has_iso_title_ && !is_electronic_ &&
      (number_ > 0 || in_press_ || state_->requireIsoJournalAbbrev)) {
    missing("ISO journal title abbreviation missing", SEV_WARNING);
  }
}

void PublicationCheck::run() {
  for (const Pub& citation : each(publication_->pub)) {
    // These entries hold a number in data instead of a pointer, so they must be dealt with before
    // the pointer is tested and followed.
    if (citation.choice == PUB_LMID || citation.choice == PUB_PHUID) {
      const int32_t number = citation.data.int_value;
      (citation.choice == PUB_LMID ? lmid_ : phuid_).add(number);
      // Keeps the first number that isn't zero, of whichever kind.
      if (number_ == 0) number_ = number;
      continue;
    }
    if (citation.choice == PUB_PHARLIT) {
      ValidErr(state_, SEV_ERROR, GenericError::PharlitEntryPub, "Publication is pharlit entry");
    } else if (citation.choice == PUB_EQUIV) {
      ValidErr(state_, SEV_WARNING, GenericError::UnnecessaryPubEquiv,
               "Publication has unexpected internal Pub-equiv");
    }
    // An entry without a record can still be posted for its kind above, but there is nothing
    // further to read.
    if (!citation.data.pointer_value) continue;
    if (citation.choice == PUB_GEN) check_general(*record_of<CitGen>(&citation));
    if (citation.choice == PUB_SUB) ValidateCitSub(state_, record_of<CitSub>(&citation));
    if (citation.choice == PUB_ARTICLE) check_article(*record_of<CitArt>(&citation));
  }
  // Waits for the end of the loop, since a number may follow the article it belongs to.
  check_numbers();
}

// ---- Names of authors

struct NameRules {
  // Characters allowed beyond letters, spaces, apostrophes and hyphens. With last_name, the period
  // of a leading "St." passes too.
  bool comma = false, period = false, last_name = false;
};

bool BadCharsInAuth(const char* text, NameRules rules) {
  if (EmptyOrNullString(text)) return false;
  // Points at the one period that is excused: "St. John" passes, but a second period, as in "St.
  // J.", is still bad.
  const char* saint = rules.last_name && begins_with(text, "St.") ? text + 2 : nullptr;
  for (const char* c = text; *c; ++c) {
    const bool is_fine = is_letter(*c) || std::strchr(" '-", *c) || (*c == ',' && rules.comma) ||
                         (*c == '.' && (rules.period || c == saint));
    if (!is_fine) return true;
  }
  return false;
}

// Tests the last name first, and the other parts if that is sound. The name "et al." skips both
// steps, but a suffix is checked against the list in each case.
void check_person(ValidStruct* state, const NameStd& name) {
  if (!same_text(name.last, "et al.")) {
    if (BadCharsInAuth(name.last, {.last_name = true})) {
      ValidErr(state, state->isTovlithInSep ? SEV_WARNING : SEV_ERROR,
               FeatError::BadCharInAuthorLastName, "Bad characters in author %s", name.last);
    } else {
      const std::pair<const char*, NameRules> parts[] = {
          {name.first, {}}, {name.initials, {.period = true}}, {name.suffix, {.period = true}}};
      for (const auto& [text, rules] : parts) {
        if (!BadCharsInAuth(text, rules)) continue;
        ValidErr(state, SEV_WARNING, FeatError::BadCharInAuthorName, "Bad characters in author %s",
                 text);
        // One message for a person is enough, so the first bad part ends the search. A suffix like
        // "3rd" can be posted here for its digit and again below as unknown.
        break;
      }
    }
  }
  constexpr const char* kSuffixes[] = {"Jr.", "Sr.", "II", "III", "IV", "V", "VI"};
  const auto is_suffix = [&](const char* suffix) { return same_text(suffix, name.suffix); };
  if (!EmptyOrNullString(name.suffix) && !std::ranges::any_of(kSuffixes, is_suffix)) {
    ValidErr(state, SEV_WARNING, FeatError::BadAuthorSuffix, "Bad author suffix %s", name.suffix);
  }
}

void check_author_names(ValidStruct* state, const AuthList* authors) {
  if (!authors) return;
  // Borrows the texts from the author list, which outlives this call.
  std::vector<const char*> consortia;
  for (const ValNode& node : each(authors->names)) {
    if (!node.data.pointer_value) continue;
    if (authors->choice != AUTHLIST_STD) {
      // Here a whole name is one string, so commas and periods are part of it: "Smith, J." passes.
      if (BadCharsInAuth(record_of<char>(&node), {.comma = true, .period = true})) {
        ValidErr(state, SEV_WARNING, FeatError::BadCharInAuthorName, "Bad characters in author %s",
                 record_of<char>(&node));
      }
      continue;
    }
    const PersonId* person = record_of<Author>(&node)->name;
    if (!person) continue;
    if (person->choice == PERSON_NAME && person->data) {
      check_person(state, *static_cast<const NameStd*>(person->data));
    } else if (person->choice == PERSON_CONSORTIUM) {
      const auto* text = static_cast<const char*>(person->data);
      // Each consortium is compared with those accepted before it, so the same name given three
      // times is posted twice.
      const auto is_same = [&](const char* seen) { return same_text(seen, text); };
      if (EmptyOrNullString(text)) {
        ValidErr(state, SEV_WARNING, GenericError::PublicationInconsistency, "Empty consortium");
      } else if (std::ranges::any_of(consortia, is_same)) {
        ValidErr(state, SEV_WARNING, GenericError::PublicationInconsistency,
                 "Duplicate consortium '%s'", text);
      } else {
        consortia.push_back(text);
      }
    }
  }
}

// Tests for the presence of a field, not its content: an empty string that isn't null still counts
// as given.
bool is_given(const Affil* affiliation) {
  if (!affiliation) return false;
  const Affil& a = *affiliation;
  return a.affil || a.div || a.city || a.sub || a.country || a.street || a.email || a.fax ||
         a.phone || a.postal_code;
}

}  // namespace

void ValidatePubdesc(ValidStruct* state, const Pubdesc* publication) {
  if (!state || !publication) return;
  PublicationCheck(state, publication).run();
  check_author_names(state, GetAuthListPtr(publication, nullptr));
}

// An affiliation that isn't given is passed over here, because ValidateCitSub() posts that itself.
// The state is asked for just when the country is "USA", so one call posts at most one message.
void ValidateAffil(ValidStruct* state, const Affil* affiliation) {
  if (!is_given(affiliation) || affiliation->choice != AFFIL_STD) return;
  if (EmptyOrNullString(affiliation->country)) {
    ValidErr(state, SEV_WARNING, GenericError::MissingPubInfo,
             "Submission citation affiliation has no country");
  } else if (equal_text(affiliation->country, "USA") && EmptyOrNullString(affiliation->sub)) {
    ValidErr(state, SEV_WARNING, GenericError::MissingPubInfo,
             "Submission citation affiliation has no state");
  }
}

void ValidateCitSub(ValidStruct* state, const CitSub* citation) {
  if (!state || !citation) return;
  // Null if there are no authors; both ValidateAffil() and is_given() accept that.
  const Affil* affiliation = citation->authors ? citation->authors->affil : nullptr;
  ValidateAffil(state, affiliation);
  if (!has_names(citation->authors)) {
    ValidErr(state, SEV_ERROR, GenericError::MissingPubInfo,
             "Submission citation has no author names");
  }
  if (!is_given(affiliation)) {
    ValidErr(state, state->isTovlithInSep || state->isHtgInSep ? SEV_WARNING : SEV_ERROR,
             GenericError::MissingPubInfo, "Submission citation has no affiliation");
  }
  if (const uint16_t faults = DateIsBad(citation->date, false)) {
    PrintBadDateError(state, faults, SEV_ERROR, GenericError::BadDate,
                      "Submission citation date has error");
  }
}

// The feature must not be null, though its citation may be. The first Pub-equiv ends the search,
// so a feature is posted once.
void ValidateSfpCit(ValidStruct* state, const SeqFeat* feature) {
  if (!feature->cit) return;
  for (const Pub& citation : each(record_of<Pub>(feature->cit))) {
    if (citation.choice != PUB_EQUIV) continue;
    ValidErr(state, SEV_WARNING, FeatError::UnnecessaryCitPubEquiv,
             "Citation on feature has unexpected internal Pub-equiv");
    return;
  }
}

// Searches the rest of the descriptor's own list and then the lists of the enclosing sets for a
// publication with the same number. Nothing is done without a place in the index.
void LookForMultiplePubs(ValidStruct* state, const SeqDescr* descriptor) {
  const auto* publication = record_of<Pubdesc>(descriptor);
  const IndexBlock* place = index_of(descriptor);
  if (!publication || !place) return;
  const LiteratureNumbers own = literature_numbers(publication->pub);
  // Publications made up of numbers alone are left out, as are those without a positive number to
  // compare.
  if (own.is_alone || (own.phuid <= 0 && own.lmid <= 0)) return;
  const auto is_repeated = [&](const SeqDescr* others) {
    for (const SeqDescr& one : each(others)) {
      if (one.choice != DESCR_PUB || !one.data.pointer_value) continue;
      for (const Pub& citation : each(record_of<Pubdesc>(&one)->pub)) {
        // Numbers are compared with their own kind, so an lmid can't match an equal phuid. Other
        // entries give 0, which the test below turns away.
        const int32_t number = citation.choice == PUB_PHUID  ? own.phuid
                               : citation.choice == PUB_LMID ? own.lmid
                                                             : 0;
        if (number > 0 && citation.data.int_value == number) return true;
      }
    }
    return false;
  };
  // Those of the sets around apply as well.
  const BioseqSet* own_set = set_around(*place);
  // What holds the descriptor: a set, or else a sequence. If it is neither, just the descriptor's
  // own list is searched.
  const IndexBlock* holder = own_set ? &own_set->index
                             : place->parent_type == OBJ_BIOSEQ
                                 ? &static_cast<const Bioseq*>(place->parent)->index
                                 : nullptr;
  // Looking forward alone reports a pair in one list once: of two publications with lmid 12, the
  // first finds the second, and the second finds nothing after it.
  bool is_found = is_repeated(descriptor->next);
  // Starts from the set around the holder, since the holder's own list has been covered by the
  // line above.
  for (const BioseqSet* set = holder ? set_around(*holder) : nullptr; set && !is_found;
       set = set_around(set->index)) {
    is_found = is_repeated(set->descr);
  }
  if (!is_found) return;
  ValidErr(state, SEV_WARNING, DescrError::CollidingPublications,
           "Multiple publications with same identifier");
}

// Compares labels already kept in the state; a descriptor without one is passed over, so
// publication_labels has to be filled before this is called.
void LookForMultipleUnpubPubs(ValidStruct* state, Bioseq* sequence) {
  constexpr size_t kLongestShown = 100;
  // These point into the state's map, which must not change while they are in use.
  std::vector<const std::string*> labels;
  for (const DescriptorIndexContext& at : descriptors_of(sequence, DESCR_PUB)) {
    const auto found = state->publication_labels.find(at.descriptor);
    if (found != state->publication_labels.end()) labels.push_back(&found->second);
  }
  // Sorting brings equal labels together, so comparing neighbours below finds each repeat. Three
  // equal labels give two messages.
  heap_sort(labels, [](const std::string* a, const std::string* b) {
    return Qel_StringICmp(a->c_str(), b->c_str());
  });
  for (size_t i = 1; i < labels.size(); ++i) {
    if (!same_text(labels[i]->c_str(), labels[i - 1]->c_str())) continue;
    std::string shown = *labels[i];
    // Labels of up to 99 characters are shown whole; longer ones are cut to 100 and end in dots.
    if (shown.size() >= kLongestShown) shown = shown.substr(0, kLongestShown) + "...";
    ValidErr(state, SEV_WARNING, DescrError::CollidingPublications,
             "Multiple equivalent publications annotated on this sequence [%s]", shown.c_str());
  }
}

// True for a general citation that has a serial number other than zero but no text, journal or
// date.
bool is_only_serial_number(const Pub* citation) {
  if (citation->choice != PUB_GEN || !citation->data.pointer_value) return false;
  const auto* general = record_of<CitGen>(citation);
  return !general->cit && !general->journal && !general->date && general->serial_number != 0;
}

// A first entry that is just a serial number is passed over in favour of the one after it.
// Standing alone, it is labelled itself.
std::string MakePubLabelString(const Pub* citations) {
  if (!citations) return "";
  const bool is_numbered = is_only_serial_number(citations) && citations->next;
  char buffer[1024];
  const int16_t length =
      PubLabelUnique(is_numbered ? citations->next : citations, buffer, sizeof buffer, 1, true);
  // A length of zero or less gives an empty label, and the buffer isn't read.
  return length > 0 ? buffer : "";
}

}  // namespace quorl
