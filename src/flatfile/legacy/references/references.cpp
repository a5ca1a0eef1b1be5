/*
 * Gathers the publications that apply to an entry's sequence and keeps those whose citations can
 * be printed. GetPubsAwp drives the work: collect takes publications from descriptors, features
 * and the submission's own citation, CheckPubs judges them and removes the ones that fail, and
 * OrganizePubList runs on the rest before they become entry.publications. Failures are reported
 * through PostARefErrMessage, which looks up severity and message number in kPostings.
 */
#include "flatfile/legacy/references/references.h"

#include <algorithm>
#include <utility>

#include "flatfile/items.h"
#include "flatfile/legacy/features/store.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/legacy/references/citation_choice.h"
#include "flatfile/text/flat_text.h"
#include "objects/citation/publication.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// An import feature with this key counts only when it carries a citation; collect then hands
// StorePub the feature alone, without a Pubdesc.
bool is_site_reference(const SeqFeat& feature) {
  return feature.data.choice == SEQFEAT_IMP && feature.cit &&
         view(record_of<ImpFeat>(feature.data)->key) == "Site-ref";
}

// Does a feature lie in the stretch? It may name the parts of the stretch's sequence.
bool meets(const SeqLoc* location, const SeqLoc* stretch, const Bioseq& sequence) {
  if (SeqLocCompare(location, stretch) != SEQLOC_COMP_NONE) return true;
  const Owned<SeqLoc, SeqLocFree> whole(whole_location(sequence.id));
  // No overlap so far may only mean that the location names a part, so it is mapped onto the whole
  // sequence and compared again. A null mapping counts as not meeting.
  const Owned<SeqLoc, SeqLocFree> mapped(
      SeqLocReMapEx(sequence.id, whole.get(), location, 0, false, true));
  return mapped && SeqLocCompare(mapped.get(), stretch) != SEQLOC_COMP_NONE;
}

PubList collect(const Awp& run, Bioseq* sequence) {
  PubList list;
  each_descriptor<Pubdesc>(sequence, DESCR_PUB, [&](const Pubdesc& descr, const ItemRef& item) {
    StorePub(&list, &descr, nullptr, PUBSTART_WHOLE,
             {item.entity_id, item.item_id, item.item_type});
  });
  each_feature_on(sequence, [&](SeqFeat& feature, const FeatureIndexContext& context) {
    // Only features are held to the job's location; descriptors and the submission's citation are
    // taken whatever the stretch is.
    if (run.location && !meets(feature.location, run.location, *sequence)) return;
    const PubItem item = {context.entity_id, context.item_id, OBJ_SEQFEAT};
    if (feature.data.choice == SEQFEAT_PUB) {
      const auto* descr = record_of<Pubdesc>(feature.data);
      // Full cover is not enough: the location's id must also be among this sequence's ids,
      // otherwise the publication is stored as one of features.
      const bool whole = covers_all(feature.location, sequence) &&
                         SeqIdIn(SeqLocId(feature.location), sequence->id);
      StorePub(&list, descr, &feature, whole ? PUBSTART_WHOLE : PUBSTART_FEATURES, item);
    } else if (is_site_reference(feature)) {
      StorePub(&list, nullptr, &feature, PUBSTART_SITES, item);
    }
  });
  // The submission's citation is wrapped in a Pub and a Pubdesc so that it goes through StorePub
  // like a descriptor, as a reference for the whole sequence.
  if (run.submission && run.submission->sub && run.submission->sub->cit) {
    Pub citation = {};
    citation.choice = PUB_SUB;
    citation.data.pointer_value = run.submission->sub->cit;
    Pubdesc descr = {};
    descr.pub = &citation;
    StorePub(&list, &descr, nullptr, PUBSTART_WHOLE, {run.entity_id, 0, OBJ_SEQSUB});
  }
  return list;
}

// A positive result means printable. In a PUB_EQUIV one printable member is enough; if there is
// none, the last member's result stands, and an empty set gives CITATION_UNPRINTABLE.
CitationCheck check(const Bioseq* sequence, const Pub& publication) {
  if (publication.choice != PUB_EQUIV) return ValidatePub(sequence, publication);
  CitationCheck result = CITATION_UNPRINTABLE;
  for (const Pub& member : each(record_of<Pub>(&publication))) {
    result = ValidatePub(sequence, member);
    if (result > 0) break;
  }
  return result;
}

// Leaves what can be printed. When nothing can, one citation with a date stays all the same: 0;
// without such a one the result is -1.
int32_t CheckPubs(const Awp& run, const Bioseq* sequence, PubList* list) {
  // Must come before the verdicts: is_sound matches the list by position, so the list may not
  // change between the loop and the erase below.
  UniquePubs(list);
  std::vector<bool> is_sound;
  for (const PubStruct& publication : *list) {
    const CitationCheck result = check(sequence, *publication.pub);
    is_sound.push_back(result > 0);
    if (result <= 0 && run.error_messages) {
      PostARefErrMessage(run, sequence, publication, nullptr, result, "");
    }
  }
  int32_t count = static_cast<int32_t>(std::ranges::count(is_sound, true));
  if (count == 0) {
    // With nothing sound, the first publication whose best citation exists and is not a patent is
    // kept. The count stays 0, so GetPubsAwp still posts its error.
    const auto fallback = std::ranges::find_if(*list, [](const PubStruct& publication) {
      const Pub* best = FlatRefBest(publication.pub.get(), false, false);
      return best && best->choice != PUB_PATENT;
    });
    // The list is not filtered on this way out; GetPubsAwp empties it when it sees -1.
    if (fallback == list->end()) return -1;
    is_sound[size_t(fallback - list->begin())] = true;
  }
  if (!run.flags.keep_unpublished) {
    // The predicate captures place by reference and so walks is_sound in step with the list:
    // verdicts true, false, true leave the first and third publication.
    size_t place = 0;
    std::erase_if(*list, [&](const PubStruct&) { return !is_sound[place++]; });
  }
  return count;
}

struct Posting {
  int16_t code;
  Severity severity;
  int32_t subcode;
};
// The codes 3 and -9 are ones that PostARefErrMessage sets itself.
constexpr Posting kPostings[] = {
    {CitationFault::parentheses, SEV_INFO, 18}, {3, SEV_INFO, 15},
    {CitationFault::no_pages, SEV_WARNING, 1},  {CitationFault::bad_pages, SEV_WARNING, 2},
    {CITATION_UNPRINTABLE, SEV_ERROR, 10},      {CITATION_WITHOUT_AUTHORS, SEV_ERROR, 11},
    {CITATION_WITHOUT_TITLE, SEV_ERROR, 12},    {CITATION_WITHOUT_JOURNAL, SEV_ERROR, 12},
    {CITATION_WITHOUT_DATE, SEV_ERROR, 14},     {-9, SEV_WARNING, 16}};

}  // namespace

int32_t GetPubsAwp(Awp& run, VQEntry& entry) {
  // Cleared first, so that an entry without a sequence does not keep publications from an earlier
  // call.
  entry.publications.clear();
  if (!entry.sequence) return 0;
  PubList list = collect(run, entry.sequence);
  const int32_t sound = CheckPubs(run, entry.sequence, &list);
  // Covers 0 as well as -1, so the error can be posted although one fallback publication is still
  // kept.
  if (sound < 1 && run.error_messages) {
    const std::string accession = MakeAnAccession(entry.sequence->id);
    name_entry_in_messages(accession, accession);
    post_error(kLegacyFlat, SEV_ERROR, 5, 19,
               "No refs found that would result in legal flatfile format");
  }
  if (sound == -1) list.clear();
  OrganizePubList(&list);
  entry.publications = std::move(list);
  return static_cast<int32_t>(entry.publications.size());
}

void PostARefErrMessage(const Awp& run, const Bioseq* sequence, const PubStruct& publication,
                        const Pub* citation, int16_t code, const std::string& detail) {
  const std::string accession = sequence ? MakeAnAccession(sequence->id) : "SET_UP";
  name_entry_in_messages(accession, accession);
  if (!citation) citation = FlatRefBest(publication.pub.get(), true, false);
  std::string authors, journal, title;
  if (citation) {
    authors = FlatAuthor(run, *citation);
    journal = FlatJournal(run, *citation, 0, nullptr);
    title = FlatPubTitle(*citation);
    const bool is_submission =
        title.starts_with("Direct Submission") || journal.starts_with("Submitted");
    // A general citation that reads as a submission has any positive code replaced by 3, which is
    // posted only as information.
    if (code > 0 && citation->choice == PUB_GEN && is_submission) code = 3;
  } else if (detail.empty() && publication.pub->choice == PUB_PHUID &&
             publication.pub->data.int_value == 0) {
    code = -9;
  }
  const auto found = std::ranges::find(kPostings, code, &Posting::code);
  // A code without a row in the table posts nothing.
  if (found == std::end(kPostings)) return;
  post_error(kLegacyFlat, found->severity, 5, found->subcode, "%s|%s|%s|%s", authors.c_str(),
             journal.c_str(), title.c_str(), detail.c_str());
}

}  // namespace quorl
