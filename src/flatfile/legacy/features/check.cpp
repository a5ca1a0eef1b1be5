/*
 * Judges whether the key, location and qualifiers of a feature would be accepted, by running them
 * through the parser and the validity checks. CheckNAFeat copies the feature into a temporary
 * PrintedFeature and tests that, so the feature itself isn't altered. Locations are read back
 * under a LocationCheck, which swaps the handlers of the parser for its lifetime.
 */
#include "flatfile/legacy/features/check.h"

#include <string>

#include "flatfile/legacy/features/conversion.h"
#include "flatfile/legacy/location_text.h"
#include "flatfile/legacy/messages.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/record.h"
#include "seqaccess/flat_terms/feature_keys.h"
#include "seqaccess/flat_terms/location_parser.h"
#include "seqaccess/flat_terms/qualifier_check.h"

namespace quorl {
namespace {

// Reads locations back, to see whether other programs could.
class LocationCheck {
 public:
  // Each installer returns the handler it replaces, and the destructor puts it back. Checks may
  // therefore nest if they end in reverse order; a copy would restore twice, so copying is ruled
  // out.
  explicit LocationCheck(bool tells)
      : errors_(Qel_install_gbparse_error_handler(tells ? tell : ignore)),
        range_(Qel_install_gbparse_range_func({length_of, nullptr})) {}
  ~LocationCheck() {
    Qel_install_gbparse_error_handler(errors_);
    Qel_install_gbparse_range_func(range_);
  }
  LocationCheck(const LocationCheck&) = delete;
  LocationCheck& operator=(const LocationCheck&) = delete;

  // Only the count of errors matters; the location that was read is freed at once.
  bool parses(const std::string& text, const Bioseq* sequence) const {
    LocationReading reading;
    const Owned<SeqLoc, SeqLocFree> location(
        Qel_gbparseint(text, SeqIdFindBest(sequence->id, 0), &reading));
    return reading.errors == 0;
  }

 private:
  static void tell(const char* message, const char* context) {
    post_error(kLegacyFlat, SEV_INFO, 6, 3, "%s: %s\n", message, context);
  }
  static void ignore(const char*, const char*) {}
  static int32_t length_of(void*, const SeqId* id) {
    const Bioseq* sequence = BioseqFind(id);
    return sequence ? sequence->length : 0;
  }

  LocationErrorHandler errors_;
  LocationRange range_;
};

void warn(const Awp& run, int32_t subcode) {
  if (run.error_messages) post_error(kLegacyFlat, SEV_WARNING, 6, subcode, " ");
}

bool has_legal_qualifiers(const Awp& run, const SeqFeat& feature, int16_t key_number,
                          const Qualifiers& qualifiers) {
  // The check may change the list it is given, so each call gets a fresh copy.
  const auto fault = [&](bool tells, bool repairs) {
    VQQual* copy = VQQualCopy(qualifiers);
    const int found = VQFeatKeyQualValid(feature.cit, key_number, &copy, tells, repairs);
    VQQualFree(copy);
    return found;
  };
  // The first run tells its messages and repairs nothing. If it calls the fault repairable, a
  // silent second run tries the repair, and only a missing qualifier still condemns the feature.
  const int first = fault(run.error_messages, false);
  return first == QUALIFIERS_SOUND ||
         (first == QUALIFIERS_REPAIRED && fault(false, true) != QUALIFIER_MISSING);
}

}  // namespace

bool CheckAndGetNAFeatLoc(const Awp& run, const VQEntry& entry, PrintedFeature& feature) {
  const LocationCheck check(run.error_messages);
  std::string& text = feature.location_text;
  if (!text.empty() && check.parses(text, entry.sequence)) return true;
  text = FlatLoc(entry.sequence, feature.location, run.error_messages).value_or("");
  // Without drop_invalid the answer is true even for an empty or unreadable text; with it, the new
  // text has to pass the parser, too.
  return !run.flags.drop_invalid || (!text.empty() && check.parses(text, entry.sequence));
}

bool CheckNAFeat(const Awp& run, const VQEntry& entry, const SeqFeat& feature) {
  const char* key = GetNAFeatKey(run, feature);
  if (!key) return false;
  PrintedFeature printed;
  printed.key = key;
  printed.location = feature.location;
  if (feature.data.choice == SEQFEAT_IMP) {
    const char* text = record_of<ImpFeat>(feature.data)->loc;
    if (text) printed.location_text = text;
  }
  for (const VQQual& own : each(feature.qual)) AddVQQual(printed.qualifiers, own);

  // Names the feature in messages until the function ends; the location is added once its text is
  // known.
  FeatureInMessages about(key);
  char* checked = printed.key.data();
  const int16_t number = VQFeatKeyNameValid(&checked, run.error_messages);
  // The check may point `checked` to another string, which is freed here. While it still points
  // into the key's own buffer there is nothing to free.
  const Owned<char> replaced(checked == printed.key.data() ? nullptr : checked);
  if (number < 0) {
    warn(run, 1);
    return false;
  }
  // Kept for the end instead of returning at once, so that faults in the qualifiers are reported
  // even when the location fails.
  const bool has_location = CheckAndGetNAFeatLoc(run, entry, printed);
  about.set(key, printed.location_text.c_str());
  if (printed.key != "source" && !has_legal_qualifiers(run, feature, number, printed.qualifiers)) {
    return false;
  }
  const bool says_something =
      !printed.qualifiers.empty() || feature.comment || feature.data.choice == SEQFEAT_GENE;
  if (printed.key == "misc_feature" && !says_something) {
    warn(run, 5);
    return false;
  }
  return has_location;
}

}  // namespace quorl
