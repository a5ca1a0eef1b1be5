/*
 * Decides which citation of a publication is printed and whether a given one has enough in it to
 * print. FlatRefBest goes through a set of equivalents and hands back a pointer into that set, so
 * the result lives only as long as the publication. ValidatePub checks a single citation by its
 * kind first and by its authors last. Patents go through FlatIgnoreThisPatentPub, which compares
 * them with the patent ids of the sequence. Nothing is kept between calls.
 */
#include "flatfile/legacy/references/citation_choice.h"

#include "flatfile/citation/citation_parts.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/text/flat_text.h"
#include "objects/citation/pharlit_entry.h"
#include "objects/citation/publication.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "record_utils/publication_facts.h"
#include "runtime/record.h"

namespace quorl {
namespace {

// Any choice but PUB_PHARLIT is read as a CitArt, so callers must have checked the choice before.
// May be null when the entry holds no article.
const CitArt* article_of(const Pub& citation) {
  return citation.choice == PUB_PHARLIT ? record_of<PharlitEntry>(&citation)->cit
                                        : record_of<CitArt>(&citation);
}

// A text decides alone: with "Some words" in it the citation is unprintable even if journal and
// date are set. Only without a text are the journal and then the date asked for.
CitationCheck check_general(const CitGen& general) {
  const std::string_view text = view(general.cit);
  if (!text.empty()) {
    const bool is_told = is_not_yet_published(text) || text.find("Journal") != text.npos;
    return is_told ? CITATION_SOUND : CITATION_UNPRINTABLE;
  }
  if (!general.journal) return CITATION_WITHOUT_JOURNAL;
  return general.date ? CITATION_SOUND : CITATION_WITHOUT_DATE;
}

// A title is asked for only of a journal whose prepub is 0. Articles in books and those in any
// other state pass with a source and an imprint.
CitationCheck check_article(const CitArt* article) {
  if (!article || !article->source) return CITATION_UNPRINTABLE;
  const Imprint* imprint = imprint_of(*article);
  if (!imprint) return CITATION_UNPRINTABLE;
  if (article->from == CITART_JOURNAL && imprint->prepub == 0) {
    const Title* title = static_cast<const CitJour*>(article->source)->title;
    if (!title || view(record_of<char>(title)).empty()) return CITATION_WITHOUT_TITLE;
  }
  return CITATION_SOUND;
}

// Looks at the first author only. An id of a database counts as a name without any text; a
// structured name needs its last or its full part.
bool has_name(const AuthList* authors) {
  if (!authors || !authors->names || !authors->names->data.pointer_value) return false;
  if (authors->choice != AUTHLIST_STD) return !view(record_of<char>(authors->names)).empty();
  const PersonId* person = record_of<Author>(authors->names)->name;
  if (!person || !person->data) return false;
  if (person->choice == PERSON_DBTAG) return true;
  if (person->choice != PERSON_NAME) return !view(static_cast<char*>(person->data)).empty();
  const auto* name = static_cast<const NameStd*>(person->data);
  return !view(name->last).empty() || !view(name->full).empty();
}

// A submission with an imprint is judged by the imprint's date alone. Patents count as dated
// without a look at their dates, and PUB_GEN never does, so that kind can win only through
// is_candidate.
bool has_date(const Pub& citation) {
  switch (citation.choice) {
    case PUB_SUB: {
      const auto& submission = *record_of<CitSub>(&citation);
      return submission.imp ? submission.imp->date : submission.date;
    }
    case PUB_PHARLIT:
    case PUB_ARTICLE: {
      const CitArt* article = article_of(citation);
      const Imprint* imprint = article ? imprint_of(*article) : nullptr;
      return imprint && imprint->date;
    }
    case PUB_BOOK:
    case PUB_MAN: {
      const Imprint* imprint = record_of<CitBook>(&citation)->imp;
      return imprint && imprint->date;
    }
    default:
      return citation.choice == PUB_PATENT;
  }
}

bool is_candidate(const Pub& citation) {
  if (citation.choice != PUB_GEN) return false;
  const auto& general = *record_of<CitGen>(&citation);
  const std::string_view text = view(general.cit);
  if (text.empty()) return general.journal;
  return text.find("Journal=") != text.npos || general.title || general.journal || general.date ||
         is_not_yet_published(text);
}

}  // namespace

CitationCheck ValidatePub(const Bioseq* sequence, const Pub& citation) {
  if (!citation.data.pointer_value) return CITATION_UNPRINTABLE;
  CitationCheck result = CITATION_UNPRINTABLE;
  const AuthList* authors = nullptr;
  switch (citation.choice) {
    case PUB_GEN:
      result = check_general(*record_of<CitGen>(&citation));
      authors = record_of<CitGen>(&citation)->authors;
      break;
    case PUB_SUB:
      result = CITATION_SOUND;
      authors = record_of<CitSub>(&citation)->authors;
      break;
    case PUB_PHARLIT:
    case PUB_ARTICLE:
      result = check_article(article_of(citation));
      // The article may be null, and only a sound result proves that it is not.
      if (result == CITATION_SOUND) authors = article_of(citation)->authors;
      break;
    case PUB_BOOK:
    case PUB_MAN: {
      const auto& book = *record_of<CitBook>(&citation);
      if (book.imp) result = CITATION_SOUND;
      authors = book.authors;
      break;
    }
    case PUB_PATENT:
      // is_nucleotide may read the sequence here, because the call before it returns false for a
      // null one.
      if (FlatIgnoreThisPatentPub(sequence, citation, nullptr) && is_nucleotide(sequence->mol)) {
        return CITATION_UNPRINTABLE;
      }
      // A patent needs only an author list; has_name is not asked.
      return record_of<CitPat>(&citation)->authors ? CITATION_SOUND : CITATION_WITHOUT_AUTHORS;
    default:
      break;
  }
  // What is wrong with the kind is told before missing authors.
  if (result != CITATION_SOUND) return result;
  return has_name(authors) ? CITATION_SOUND : CITATION_WITHOUT_AUTHORS;
}

// The first dated member wins at once. Failing that the last candidate wins, since each one found
// replaces the one before: of two undated PUB_GEN with journals the second is returned.
const Pub* FlatRefBest(const Pub* publication, bool post, bool any) {
  if (!publication) return nullptr;
  const bool is_set = publication->choice == PUB_EQUIV;
  const Pub* members = is_set ? record_of<Pub>(publication) : publication;
  if (!members) return any ? publication : nullptr;
  const Pub *candidate = nullptr, *number = nullptr;
  bool has_proceedings = false;
  // A lone citation may be linked to others that are not its equivalents, so next is followed only
  // within a set.
  for (const Pub* member = members; member; member = is_set ? member->next : nullptr) {
    if (member->choice == PUB_PHUID) number = member;
    if (member->choice == PUB_PROC) has_proceedings = true;
    if (!member->data.pointer_value || member->choice == PUB_PHUID) continue;
    if (has_date(*member)) return member;
    if (is_candidate(*member)) candidate = member;
  }
  if (candidate) return candidate;
  // A PUB_PHUID was noted in the loop but never returned there; it is used here, before the plain
  // first member.
  if (any) return number ? number : members;
  if (has_proceedings && post) {
    post_error(kLegacyFlat, SEV_WARNING, 5, 10, "FlatRefBest: Unimplemented pub type = %d",
               PUB_PROC);
  }
  return nullptr;
}

// True when the sequence has patent ids with a citation and none fits this patent. With an id of
// number "123" and seqid 7, a citation of "123" gives false and 7, one of "456" gives true and 0.
// A sequence without such ids gives false and 0.
bool FlatIgnoreThisPatentPub(const Bioseq* sequence, const Pub& citation, int32_t* number) {
  if (number) *number = 0;
  if (citation.choice != PUB_PATENT || !sequence) return false;
  const auto& patent = *record_of<CitPat>(&citation);
  bool names_others = false;
  for (const SeqId& id : each(sequence->id)) {
    if (id.choice != SEQID_PATENT) continue;
    const auto* own = record_of<PatentSeqId>(&id);
    if (!own->cit) continue;
    // The application number is compared only when the sequence's own id has no patent number.
    const bool belongs = own->cit->number ? view(own->cit->number) == view(patent.number)
                                          : view(own->cit->app_number) == view(patent.app_number);
    if (belongs) {
      if (number) *number = own->seqid;
      return false;
    }
    names_others = true;
  }
  return names_others;
}

}  // namespace quorl
