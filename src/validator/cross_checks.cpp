/*
 * Compares parts of one record with each other and posts what does not fit together, such as
 * feature citations without a matching publication, or identifiers that collide. Each public
 * function is a check of its own and shares no state with the others. The citation check goes
 * through the record twice: first it gathers the publications in a Publications object, then it
 * looks up what the features cite. The two identifier checks compare neighbours in a list, so they
 * depend on its order. The check of enzyme numbers reads installed lists instead of the record.
 */
#include "validator/cross_checks.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <unordered_set>
#include <vector>

#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/visitors.h"
#include "record_utils/feature_findings.h"
#include "record_utils/publication_facts.h"
#include "runtime/lists/heap_sort.h"
#include "validator/data_files.h"
#include "validator/ec_numbers.h"
#include "validator/publications.h"
#include "validator/records.h"

namespace quorl {
namespace {

// Posts the same warning once per feature, with that feature as the object at hand; an empty list
// posts nothing. The text is passed through "%s", so a percent sign in it is printed as it stands.
void DiscrepanciesToValidationErrs(ValidStruct* state, const std::vector<SeqFeat*>& features,
                                   FeatError kind, const char* text) {
  const LookAt nothing(state, ObjectAtHand{});
  for (SeqFeat* feature : features) {
    const LookAt here(state, feature);
    ValidErr(state, SEV_WARNING, kind, "%s", text);
  }
}

// ---- Citations of features

constexpr int16_t kLongestLabel = 1023;

// Labels of publications, looked up as if all were cut where the shorter of two ends.
class Labels {
 public:
  void add(const std::string& label) {
    if (!has_text(label.c_str())) return;
    labels_.insert(lower(label));
    lengths_.insert(label.size());
  }
  // Two labels match when one is the beginning of the other, ignoring case. An empty label matches
  // nothing; otherwise it would be the beginning of every known one.
  bool has(const std::string& label) const {
    if (label.empty()) return false;
    const std::string wanted = lower(label);
    // Labels that begin with the wanted text sort directly from its position on, so if the first
    // one there does not begin with it, none does.
    const auto next = labels_.lower_bound(wanted);
    if (next != labels_.end() && next->starts_with(wanted)) return true;
    // The other direction: a known label may be shorter. With "smith 1999" known and "smith
    // 1999|abc" wanted, length 10 is less than 14, and the first 10 characters are found.
    return std::ranges::any_of(lengths_, [&](size_t length) {
      return length < wanted.size() && labels_.contains(wanted.substr(0, length));
    });
  }

 private:
  static std::string lower(std::string text) {
    std::ranges::transform(text, text.begin(), to_lower);
    return text;
  }
  std::set<std::string> labels_;
  // Lengths that occur in labels_, so that has() cuts a wanted label only where a known one could
  // end.
  std::set<size_t> lengths_;
};

// What the publications of a record offer for citations to refer to. It must be filled completely
// before the first lookup, or a citation of a publication visited later would be reported as
// missing.
struct Publications {
  std::unordered_set<int32_t> numbers;  // of literature databases
  Labels published, unpublished;
  std::map<int32_t, int> serials;  // how often each is used

  void add(const Pubdesc& publication) {
    int32_t lmid = 0, phuid = 0;  // the last ones count
    const Pub* named = nullptr;
    for (const Pub& citation : each(publication.pub)) {
      if (citation.choice == PUB_LMID) {
        lmid = citation.data.int_value;
      } else if (citation.choice == PUB_PHUID) {
        phuid = citation.data.int_value;
      } else if (citation.choice == PUB_GEN && citation.data.pointer_value) {
        const int32_t serial = record_of<CitGen>(&citation)->serial_number;
        if (serial > 0) ++serials[serial];
      }
      // A PHUID or a bare serial number makes a poor label, so it is passed over while something
      // follows it. The last citation is never passed over, so a list that is not empty yields a
      // name.
      const bool is_skipped =
          citation.next && (citation.choice == PUB_PHUID || is_only_serial_number(&citation));
      if (!named && !is_skipped) named = &citation;
    }
    for (const int32_t number : {lmid, phuid}) {
      if (number != 0) numbers.insert(number);
    }
    (lmid != 0 || phuid != 0 ? published : unpublished).add(unique_label(named, kLongestLabel));
  }
};

// Looks up a number among the numbers and anything else by its label. Unpublished labels are tried
// first: a citation that matches both kinds is accepted, and the advice to update is given only
// when the sole match has a number.
void CheckOneCit(ValidStruct* state, const Publications& known, const Pub& citation) {
  if (citation.choice == PUB_EQUIV) return;
  if (citation.choice == PUB_LMID || citation.choice == PUB_PHUID) {
    if (known.numbers.contains(citation.data.int_value)) return;
    ValidErr(state, SEV_WARNING, FeatError::FeatureCitationProblem,
             "Citation on feature refers to uid [%d] not on a publication in the record",
             citation.data.int_value);
    return;
  }
  const std::string label = unique_label(&citation, kLongestLabel);
  if (known.unpublished.has(label)) return;
  if (known.published.has(label)) {
    ValidErr(state, SEV_WARNING, FeatError::FeatureCitationProblem,
             "Citation on feature needs to be updated to published uid");
  } else {
    ValidErr(state, SEV_WARNING, FeatError::FeatureCitationProblem,
             "Citation on feature refers to a publication not in the record");
  }
}

}  // namespace

void ValidateGeneLocusTags(ValidStruct* state, SeqEntry* top) {
  DiscrepanciesToValidationErrs(state, genes_without_locus_tag(top, true),
                                FeatError::MissingGeneLocusTag, "Missing gene locus tag");
}

void ValidateShortIntrons(ValidStruct* state, SeqEntry* top) {
  DiscrepanciesToValidationErrs(state, short_introns(top), FeatError::ShortIntron,
                                "Introns should be at least 10 nt long");
}

void TestDeletedOrReplacedECnumbers(ValidStruct* state) {
  if (!must_compare_ec_numbers()) return;
  const auto post = [&](const char* kind, const std::string& number, const char* fault) {
    ValidErr(state, SEV_WARNING, FeatError::EcNumberProblem, "%s EC number %s %s", kind,
             number.c_str(), fault);
  };
  // A list that is not installed is treated like an empty one.
  const auto lines_of = [](const char* file) {
    return data_file_lines(file).value_or(std::vector<std::string>());
  };
  // Without a list of live numbers there is nothing to compare with.
  if (lines_of("ecnum_specific.txt").empty()) return;
  for (const std::string& line : lines_of("ecnum_replaced.txt")) {
    const size_t tab = line.find('\t');
    if (tab == std::string::npos) continue;
    const std::string old = line.substr(0, tab), replacement = line.substr(tab + 1);
    if (!ECnumberNotInList(old.c_str())) post("Replaced", old, "still in live list");
    if (ECnumberNotInList(replacement.c_str())) {
      post("Replacement", replacement, "not in live list");
    }
    if (ECnumberWasDeleted(old.c_str())) post("Replaced", old, "in deleted list");
    if (ECnumberWasDeleted(replacement.c_str())) {
      post("Replacement", replacement, "in deleted list");
    }
  }
  for (const std::string& line : lines_of("ecnum_deleted.txt")) {
    // Without a tab, find() returns npos and substr() takes the whole line, so a line with just a
    // number works too.
    const std::string number = line.substr(0, line.find('\t'));
    if (!ECnumberNotInList(number.c_str())) post("Deleted", number, "still in live list");
  }
}

void ValidateFeatCits(ValidStruct* state, SeqEntry* entry) {
  Publications known;
  VisitPubdescsInSep(entry, &known, [](Pubdesc* publication, void* data) {
    static_cast<Publications*>(data)->add(*publication);
  });
  const LookAt nothing(state, ObjectAtHand{});
  each_feature_in(entry, [&](SeqFeat& feature) {
    if (!feature.cit) return;
    const LookAt here(state, &feature);
    for (const Pub& citation : each(record_of<Pub>(feature.cit))) {
      CheckOneCit(state, known, citation);
    }
  });
  // This runs after the features, outside the scope of their LookAt objects, because a collision
  // belongs to no single feature. The map is ordered, so serial numbers are reported in ascending
  // order, once each however often they are used.
  for (const auto& [serial, count] : known.serials) {
    if (count < 2) continue;
    ValidErr(state, SEV_WARNING, GenericError::CollidingSerialNumbers,
             "Multiple publications have serial number %d", serial);
  }
}

// Relies on the list bringing equal IDs next to each other, as each one is compared just with the
// one before it that was not empty. Three equal IDs give two findings, posted on the second and
// the third feature.
void ValidateFeatIDs(ValidStruct* state, uint16_t entity) {
  const LookAt nothing(state, ObjectAtHand{});
  const std::string* last = nullptr;
  for (const FeatureWithId& one : SeqMgrGetFeaturesWithIds(entity)) {
    if (one.text.empty()) continue;
    if (last && same_text(last->c_str(), one.text.c_str())) {
      const LookAt here(state, one.feature);
      ValidErr(state, SEV_REJECT, FeatError::CollidingFeatureIDs, "Colliding feature ID %s",
               one.text.c_str());
    }
    last = &one.text;
  }
}

void ValidateSeqIdCase(ValidStruct* state, SeqEntry* entry) {
  std::vector<std::string> texts;
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](const Bioseq& sequence) {
        for (const SeqId& id : each(sequence.id)) {
          if (id.choice == SEQID_KXBBSQ || id.choice == SEQID_KXBBMT || id.choice == SEQID_KX) {
            continue;
          }
          if (id.choice == SEQID_GENERAL && record_of<Dbtag>(&id) &&
              same_text(record_of<Dbtag>(&id)->db, "ZORVFILE")) {
            continue;
          }
          texts.push_back(short_text(&id));
        }
      });
  // Ignoring case in the order brings spellings such as "AB12" and "ab12" together, which the
  // comparison of neighbours below needs.
  heap_sort(texts, [](const std::string& a, const std::string& b) {
    return Qel_StringICmp(a.c_str(), b.c_str());
  });
  // Drops exact repeats first, since the same identifier may be met more than once and is no
  // difference in case. From "AB12", "ab12", "ab12" two texts remain, which give one finding.
  texts.erase(std::unique(texts.begin(), texts.end()), texts.end());
  const LookAt nothing(state, ObjectAtHand{});
  for (size_t i = 1; i < texts.size(); ++i) {
    if (!same_text(texts[i].c_str(), texts[i - 1].c_str())) continue;
    ValidErr(state, SEV_REJECT, InstError::CaseDifferenceInSeqID,
             "Sequence identifier differs only by case - %s and %s", texts[i].c_str(),
             texts[i - 1].c_str());
  }
}

}  // namespace quorl
