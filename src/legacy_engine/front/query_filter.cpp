/*
 * Finds the stretches of a query that are to be masked, as a filter text asks. read_filters()
 * turns the text into a set of filters with their option strings, and QuorlSeqLocFilterEx() runs
 * those that suit the sequence's molecule. Some compute their masks from the sequence, while
 * repeats and vectors are found by a search against a database. Masks gathers the finds and gives
 * them the form that the caller receives and owns.
 */
#include "legacy_engine/front/query_filter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <optional>
#include <string>
#include <string_view>

#include "legacy_engine/core/options.h"
#include "legacy_engine/filter/coiled_coil.h"
#include "legacy_engine/filter/dust_filter.h"
#include "legacy_engine/filter/seg_filter.h"
#include "legacy_engine/filter/vector_screen.h"
#include "legacy_engine/front/engine.h"
#include "legacy_engine/front/option_text.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text_scan.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr size_t kLongestOptions = 128;  // of one filter
constexpr char kRepeatDatabases[] = "humlines.lib humsines.lib retrovir.lib";

// The filters that a text names, each with its options.
struct Filters {
  // An optional with an empty string is a filter named without options, which still runs; one
  // without a value was not named.
  bool words_only = false;
  bool low_complexity = false;
  std::optional<std::string> seg, coiled_coils, dust, repeats, vectors;
};

// What stands before the next ";", which is taken, too.
std::string take_options(std::string_view* text) {
  // Without a ";" the options are all that is left, and the minimum keeps the step past the
  // separator within the text. Options that are too long are cut in the copy, but the text is
  // still consumed up to the separator.
  const std::string_view options = text->substr(0, text->find(';'));
  text->remove_prefix(std::min(options.size() + 1, text->size()));
  return std::string(options.substr(0, kLongestOptions));
}

Filters read_filters(std::string_view text) {
  Filters filters;
  // "F" and "T" have these meanings only as the whole text; in a longer one they fall to the
  // default case below and are skipped.
  if (text == "F" || text == "f") return filters;
  if (text == "T" || text == "t") text = "L";
  while (!text.empty()) {
    const char letter = text.front();
    text.remove_prefix(1);
    switch (letter) {
      case 'm':
        filters.words_only = true;
        break;
      case 'L':
        filters.low_complexity = true;
        break;
      case 'S':
        filters.seg = take_options(&text);
        break;
      case 'C':
        filters.coiled_coils = take_options(&text);
        break;
      case 'D':
        filters.dust = take_options(&text);
        break;
      case 'R':
        filters.repeats = take_options(&text);
        break;
      case 'V':
        filters.vectors = take_options(&text);
        break;
      // Steps over separators, blanks and unknown letters one at a time. In "L;R" the ";" ends
      // here, since "L" takes no options.
      default:
        break;
    }
  }
  return filters;
}

// Numbers between blanks. What the text doesn't have, or has as no number, stays as it is.
void read_numbers(const std::string& text, auto*... numbers) {
  // Each word fills the number at its own place, even after one that can't be read: "28 x 32" for
  // a window, a cutoff and a linker sets the first and the last and leaves the cutoff. At the end
  // of the text nothing is converted, so the remaining numbers keep their defaults.
  const char* at = text.c_str();
  const auto read = [&at](auto* number) {
    at = SkipSpaces(at);
    char* end;
    if (std::isfinite(std::strtod(at, &end)) && end != at) {
      *number = number_of<std::remove_pointer_t<decltype(number)>>(at);
    }
    at = SkipToSpace(at);
  };
  (read(numbers), ...);
}

SeqLoc* mask_low_complexity(const SeqLoc* location, const std::optional<std::string>& options) {
  // "L" alone leaves the parameters to SeqlocSegAa, while an "S", even with no numbers, passes the
  // protein set with overlaps on. When a text has both, the "S" decides.
  if (!options) return SeqlocSegAa(location, nullptr);
  SegParameters parameters = kSegProteinParameters;
  parameters.overlaps = true;
  read_numbers(*options, &parameters.window, &parameters.locut, &parameters.hicut);
  return SeqlocSegAa(location, &parameters);
}

SeqLoc* mask_coiled_coils(const SeqLoc* location, const std::string& options) {
  PccDat data;
  double cutoff = 40.0;
  int32_t linker = 32;
  read_numbers(options, &data.window, &cutoff, &linker);
  if (ReadPccData(&data) == 0) {
    // Without its data this filter finds nothing, and the others still run.
    post_error("quorl", SEV_WARNING, 0, 0, "Unable to open %s: coiled coils are not masked",
               data.fileName.c_str());
    return nullptr;
  }
  return FilterCC(PredictCCSeqLoc(location, data), cutoff, linker, SeqLocId(location),
                  SeqLocStart(location));
}

SeqLoc* mask_repeated_bases(const SeqLoc* location, const Bioseq* sequence,
                            const std::string& options) {
  // A number that the text leaves out is passed on as -1.
  int32_t level = -1, window = -1, smallest_window = -1, linker = -1;
  read_numbers(options, &level, &window, &smallest_window, &linker);
  return SeqLocDustEx(location, level, window, linker, sequence);
}

// Searches for what is masked look at both strands.
Owned<SeqLoc, SeqLocFree> on_both_strands(const SeqLoc* location) {
  return Owned<SeqLoc, SeqLocFree>(
      SeqLocIntNew(SeqLocStart(location), SeqLocStop(location), STRAND_BOTH, SeqLocId(location)));
}

void post_warnings(const QuorlErrorList& errors) {
  for (const QuorlErrorMsg& error : errors) {
    // The message goes in as an argument, not as the format, as it may hold percent signs.
    post_error("quorl", SEV_WARNING, 0, 0, "%s", error.msg.c_str());
  }
}

SeqLoc* mask_repeats(const SeqLoc* location, const std::string& text) {
  // The values set here are defaults, and so is the database. They must stand before the text is
  // parsed, which may replace them.
  const OwnedOptions options(QUORLOptionNew("quorln", true));
  options->expect_value = 0.1;
  options->mismatch_score = -1;
  options->word_length = 11;
  options->final_xdrop = 90.0;
  options->ungapped_xdrop = 40.0;
  options->gap_open_cost = 2;
  options->gap_extend_cost = 1;
  OptionTextExtras extras;
  extras.database = kRepeatDatabases;
  parse_quorl_options(options.get(), text, nullptr, &extras);
  QuorlErrorList errors;
  const Owned<SeqLoc, SeqLocFree> query = on_both_strands(location);
  SeqLoc* repeats =
      BioseqHitRangeEngineByLoc({query.get(), "quorln", extras.database.c_str(), nullptr, {}},
                                options.get(), nullptr, &errors);
  post_warnings(errors);
  return repeats;
}

SeqLoc* mask_vectors(const SeqLoc* location, const std::string& text) {
  const OwnedOptions options(QUORLOptionNew("quorln", true));
  OptionTextExtras extras;
  parse_quorl_options(options.get(), text, nullptr, &extras);
  QuorlErrorList errors;
  VectorMatches matches = ZELPHScreenSequenceByLoc(location, {}, extras.database.c_str(), &errors);
  post_warnings(errors);
  ListBuilder<SeqLocSetFree> masks;
  // The list takes over what each match releases, so the masks outlive the matches.
  for (auto& match : matches) masks.append(match.release());
  return masks.release();
}

// The masks of several filters, a mix for each.
class Masks {
 public:
  void add(SeqLoc* found) {
    // Counts each filter that ran, even one that found nothing, because the form of the result
    // depends on it. If SEG and coiled coils ran and only SEG found something, the result is still
    // a list with one mix.
    ++filters_;
    if (found) masks_.add(SEQLOC_MIX, found);
  }
  SeqLoc* release() {
    SeqLoc* masks = masks_.release();
    if (filters_ != 1 || !masks) return masks;
    // A single filter's finds are returned bare, without the mix around them. Only the node that
    // held them is freed, as the finds themselves go to the caller.
    SeqLoc* found = static_cast<SeqLoc*>(masks->data.pointer_value);
    ValNodeFree(masks);
    return found;
  }

 private:
  int filters_ = 0;
  ListBuilder<SeqLocSetFree> masks_;
};

}  // namespace

SeqLoc* QuorlSeqLocFilterEx(const SeqLoc* location, const char* filter, bool* words_only,
                            const Bioseq* held) {
  const Filters filters = read_filters(filter ? filter : "F");
  // Set before the sequence is looked up, so the caller learns it even when null is returned.
  if (words_only) *words_only = filters.words_only;
  const Owned<Bioseq, BioseqUnlock> locked(held ? nullptr : BioseqLockById(SeqLocId(location)));
  const Bioseq* sequence = held ? held : locked.get();
  if (!sequence) return nullptr;

  Masks masks;
  // Filters for the other kind of molecule are passed over without a message: "D" does nothing on
  // a protein, and "L" means SEG here but DUST on bases.
  if (sequence->mol == MOL_AA) {
    if (filters.low_complexity || filters.seg) {
      masks.add(mask_low_complexity(location, filters.seg));
    }
    if (filters.coiled_coils) masks.add(mask_coiled_coils(location, *filters.coiled_coils));
  } else if (is_nucleotide(sequence->mol)) {
    if (filters.low_complexity || filters.dust) {
      masks.add(mask_repeated_bases(location, sequence, filters.dust.value_or("")));
    }
    if (filters.repeats) masks.add(mask_repeats(location, *filters.repeats));
    if (filters.vectors) masks.add(mask_vectors(location, *filters.vectors));
  }
  return masks.release();
}

SeqLoc* QuorlBioseqFilterEx(const Bioseq* sequence, const char* filter, bool* words_only) {
  // The sequence is not handed on below but looked up again by this identifier, so it must be in
  // the index. It must not be empty either, as the last position is its length less one.
  const Owned<SeqLoc, SeqLocFree> whole(
      SeqLocIntNew(0, sequence->length - 1, STRAND_UNKNOWN, SeqIdFindBest(sequence->id, SEQID_KX)));
  return QuorlSeqLocFilterEx(whole.get(), filter, words_only);
}

}  // namespace quorl
