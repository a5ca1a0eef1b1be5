/*
 * Tests whether the bases beside the intervals of a feature look like the ends of introns.
 * SpliceReader locks one sequence and reads short stretches in the feature's direction, Exon gives
 * the ends of an interval in that direction, and judge sorts the two bases found into a Site.
 * SpliceCheck walks the intervals twice, first to see that they can be checked at all and then to
 * judge both sides of each, and gathers has_site_ and has_problem_ to tell at the end whether an
 * exception was needed. PartialAtSpliceSiteOrGap uses the same helpers for a single partial end.
 */
#include "validator/features/splice.h"

#include <algorithm>
#include <memory>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/threads/thread_context.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"
#include "validator/locations.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"

namespace quorl {

// Without an identifier, or with a SEQID_KX number that isn't positive, no lookup is made and the
// reader stays closed. Callers must ask is_open() before they read.
SpliceReader::SpliceReader(const SeqId* id, uint8_t strand)
    : sequence_(!id || (id->choice == SEQID_KX && id->data.int_value <= 0) ? nullptr
                                                                           : BioseqLockById(id)),
      strand_(strand) {}
SpliceReader::~SpliceReader() { BioseqUnlock(sequence_); }

bool SpliceReader::is_minus() const { return strand_ == STRAND_MINUS; }

std::string SpliceReader::label(size_t longest) const {
  // The buffer has room for the terminator, and returning it through c_str() cuts the text at the
  // first zero.
  std::string text(longest + 1, '\0');
  BioseqLabel(sequence_, text.data(), int16_t(text.size()), 1);
  return text.c_str();
}

// Takes plus-strand positions in ascending order whatever the strand, and clips them to the
// sequence. The text may thus be shorter than asked for, or empty, which callers recognize by its
// size.
std::string SpliceReader::read(int64_t from, int64_t to) const {
  from = std::max<int64_t>(from, 0);
  to = std::min<int64_t>(to, last_position(sequence_));
  std::string letters;
  if (from > to) return letters;
  SeqPortStreamInt(sequence_, int32_t(from), int32_t(to), is_minus() ? STRAND_MINUS : STRAND_PLUS,
                   STREAM_EXPAND_GAPS_TO_DASHES, &letters,
                   [](char* text, void* all) { *static_cast<std::string*>(all) += text; });
  for (char& letter : letters) letter = to_upper(letter);
  return letters;
}
// On the minus strand the feature runs towards lower positions: 2 bases from 100 are 99 to 100
// there, but 100 to 101 on the plus strand. up_to is the mirror image.
std::string SpliceReader::from(int64_t position, int32_t count) const {
  return is_minus() ? read(position - count + 1, position) : read(position, position + count - 1);
}
std::string SpliceReader::up_to(int64_t position, int32_t count) const {
  return is_minus() ? read(position, position + count - 1) : read(position - count + 1, position);
}

namespace {

// The ends of a part in the direction of its feature.
struct Exon {
  int32_t start, stop;  // plus-strand positions
  int32_t step;         // 1, or -1 on the minus strand

  Exon(const SeqLoc* part, bool is_minus)
      : start(is_minus ? SeqLocStop(part) : SeqLocStart(part)),
        stop(is_minus ? SeqLocStart(part) : SeqLocStop(part)),
        step(is_minus ? -1 : 1) {}
};

// Both ends must exist on the sequence before any arithmetic is done with them.
bool lies_within(const SeqLoc* part, int32_t length) {
  const int32_t start = SeqLocStart(part), stop = SeqLocStop(part);
  return 0 <= start && start <= stop && stop < length;
}

// For an interval 200 to 300 on the minus strand, stop is 200 and step is -1, so this reads 199
// and 198. bases_before would read 302 and 301.
std::string bases_behind(const SpliceReader& reader, const Exon& exon) {
  return reader.from(exon.stop + exon.step, 2);
}
std::string bases_before(const SpliceReader& reader, const Exon& exon) {
  return reader.up_to(exon.start - exon.step, 2);
}

enum class Site { consensus, rare, gap, unreadable, other };

// Gaps are looked for first. Only two dashes make a gap; one dash beside a base ends up as other.
// Acceptors pass no rare pair and so never give Site::rare.
Site judge(const std::string& bases, const char* consensus, const char* rare) {
  if (bases == "--") return Site::gap;
  if (bases.size() != 2) return Site::unreadable;
  if (bases == consensus) return Site::consensus;
  return rare && bases == rare ? Site::rare : Site::other;
}

// Holds the state of one run over one feature. The reader is kept while successive parts lie on
// the same sequence.
class SpliceCheck {
 public:
  SpliceCheck(ValidStruct* state, const SeqFeat* feature, bool exon)
      : state_(state), feature_(*feature), exon_mode_(exon) {}
  void run();

 private:
  struct Ends {
    bool donor, acceptor;  // of an exon that stands alone
  };
  Ends ends_of_exon() const;
  void report(const Site site, bool is_donor, bool is_end, int32_t position);
  bool is_reported() const;
  std::string label() const;

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const bool exon_mode_;
  std::unique_ptr<SpliceReader> reader_;
  const SeqId* part_id_ = nullptr;
  bool is_new_sequence_ = false;  // the part lies on another one than the part before it
  bool is_relaxed_ = false, report_ = true;
  bool has_site_ = false, has_problem_ = false;
};

// An excepted feature is still examined, only silently, so that run() can tell whether the
// exception was of use.
bool SpliceCheck::is_reported() const {
  for (const char* phrase : {"ribosomal slippage", "artificial frameshift",
                             "nonconsensus splice site", "adjusted for low-quality genome",
                             "heterogeneous population sequenced", "low-quality sequence region"}) {
    if (is_excepted(&feature_, phrase)) return false;
  }
  return true;
}

// An exon at the complete end of its mRNA has no intron beside it there.
SpliceCheck::Ends SpliceCheck::ends_of_exon() const {
  if (!exon_mode_) return {false, false};
  // A reference to a gene on the feature itself takes the place of the overlapping one, which is
  // then not looked at.
  if (!SeqMgrGetGeneXref(&feature_)) {
    const SeqFeat* gene = SeqMgrGetOverlappingGene(feature_.location, nullptr);
    if (gene && gene->pseudo) return {false, false};
  }
  Ends ends{true, true};
  FeatureIndexContext mrna{};
  if (!SeqMgrGetOverlappingmRNA(feature_.location, &mrna)) return ends;
  // Both may lie on parts of the sequence, and the mRNA across the origin of a circular one.
  const auto coincide = [&](uint8_t end) {
    return GetOffsetInBioseq(feature_.location, mrna.bioseq, end) ==
           GetOffsetInBioseq(mrna.feature->location, mrna.bioseq, end);
  };
  // Where the exon ends together with its mRNA, a site is expected only if the mRNA is partial
  // there; elsewhere the mRNA goes on, so an intron must follow.
  if (coincide(OFFSET_BIO_STOP)) ends.donor = mrna.partial_right;
  if (coincide(OFFSET_BIO_START)) ends.acceptor = mrna.partial_left;
  return ends;
}

// Messages name a sequence in full once, then as the location does.
std::string SpliceCheck::label() const {
  constexpr size_t kLongest = 39;
  if (!is_new_sequence_) return short_text(part_id_);
  if (!state_->useAccessionLabels && !state_->callbackAccessionLabels) {
    return reader_->label(kLongest);
  }
  char text[kLongest + 1] = "";
  WorstBioseqLabel(reader_->sequence(), text, sizeof text, 1);
  return text;
}

// Records the outcome before deciding whether to tell it: has_problem_ is also set for a gap or a
// silenced feature. The position is 0-based and printed 1-based.
void SpliceCheck::report(Site site, bool is_donor, bool is_end, int32_t position) {
  has_site_ = true;
  if (site == Site::consensus) return;
  // An acceptable rare donor counts as a site that was found, not as a problem.
  if (site == Site::rare && !RareConsensusNotExpected(&feature_)) return;
  has_problem_ = true;
  if (!report_ || site == Site::gap) return;
  const std::string name = label();
  const char* side = is_donor ? "donor" : "acceptor";
  const char* exon = is_donor ? "after exon ending" : "before exon starting";
  const FeatError kind =
      is_donor ? FeatError::NotSpliceConsensusDonor : FeatError::NotSpliceConsensusAcceptor;
  if (site == Site::unreadable) {
    ValidErr(state_, SEV_WARNING, kind, "Bad sequence at splice %s %s at position %ld of %s", side,
             exon, long(position) + 1, name.c_str());
  } else if (site == Site::rare) {
    ValidErr(state_, SEV_INFO, FeatError::RareSpliceConsensusDonor,
             "Rare splice donor consensus (GC) found instead of (GT) after exon ending at position "
             "%ld of %s",
             long(position) + 1, name.c_str());
  } else {
    // An error needs the application property, a setting that isn't relaxed and a site that
    // doesn't belong to an exon standing alone.
    const bool is_error =
        !is_relaxed_ && !is_end && Qel_GetAppProperty("SpliceValidateAsError") != nullptr;
    ValidErr(state_, is_error ? SEV_ERROR : SEV_WARNING, kind,
             "Splice %s consensus (%s) not found %s at position %ld of %s", side,
             is_donor ? "GT" : "AG", exon, long(position) + 1, name.c_str());
  }
}

void SpliceCheck::run() {
  if (Qel_GetAppProperty("ZorvSubutilValidation") || !feature_.location) return;
  report_ = is_reported();
  int count = 0;
  uint8_t strand = 0;
  // The first pass rejects equivalents and mixed strands and counts the parts, since the second
  // pass must know which is the last.
  for (const SeqLoc* part = nullptr;
       (part = SeqLocFindPart(feature_.location, part, SEQLOC_WALK_EQUIV_WHOLE));) {
    if (part->choice == SEQLOC_EQUIV) return;
    if (count++ == 0) strand = SeqLocStrand(part);
    if (SeqLocStrand(part) != strand) return;
  }
  if (count < (exon_mode_ ? 1 : 2)) return;
  if (IsOrganelleBioseq(state_, BioseqFindFromSeqLoc(feature_.location))) return;
  if (cannot_be_read(state_, feature_.location)) return;

  is_relaxed_ = has_class(state_->topEntry, SETCLASS_GEN_PROD_SET);
  const Ends ends = ends_of_exon();
  int number = 0;
  for (const SeqLoc* part = nullptr;
       (part = SeqLocFindPart(feature_.location, part, SEQLOC_WALK_EQUIV_WHOLE));) {
    ++number;
    const uint32_t partial = SeqLocPartialCheck(part);
    const bool is_first = number == 1, is_last = number == count;
    const SeqId* id = SeqLocId(part);
    if (!id) break;
    // On the first part there is no reader and part_id_ is still null, so the first test has to
    // come before the match.
    is_new_sequence_ = !reader_ || !SeqIdMatch(id, part_id_);
    part_id_ = id;
    if (is_new_sequence_) {
      reader_ = std::make_unique<SpliceReader>(id, strand);
      if (!reader_->is_open()) break;
      // Once set by one sequence, this holds for the remaining parts too.
      is_relaxed_ |= has_curated_accession(reader_->sequence(), {""});
    }
    const int32_t length = reader_->sequence()->length;
    if (!lies_within(part, length)) return;
    const Exon exon(part, reader_->is_minus());
    // Counts the bases that remain beyond each end. With a length of 1000 and a plus-strand stop
    // at 997 there are 2, just enough; at 998 the site is skipped, not called unreadable.
    const int32_t behind = exon.step > 0 ? length - 1 - exon.stop : exon.stop;
    const int32_t before = exon.step > 0 ? exon.start : length - 1 - exon.start;
    const bool ends_partial = is_last && (partial & PARTIAL_STOP);
    const bool starts_partial = is_first && (partial & PARTIAL_START);
    // Inner ends are always examined. The outer end of the last part is examined only for a lone
    // exon, and not if it is marked partial; the acceptor below follows the same rule at the first
    // part.
    if (((ends.donor && !ends_partial) || !is_last) && behind >= 2) {
      report(judge(bases_behind(*reader_, exon), "GT", "GC"), true, ends.donor, exon.stop);
    }
    if (((ends.acceptor && !starts_partial) || !is_first) && before >= 2) {
      report(judge(bases_before(*reader_, exon), "AG", nullptr), false, ends.acceptor, exon.start);
    }
  }
  // Intervals that meet at the origin, or where two parts of a sequence do, have no intron between.
  if (!report_ && has_site_ && !has_problem_) {
    ValidErr(state_, SEV_WARNING, FeatError::UnnecessaryException,
             "feature has exception but passes splice site test");
  }
}

}  // namespace

void SpliceCheckEx(ValidStruct* state, const SeqFeat* feature, bool exon) {
  SpliceCheck(state, feature, exon).run();
}

// Looks only at the outermost interval on the side asked for. An empty result means not fine, and
// also stands for cases that can't be judged: no parts, different strands at the two ends, or a
// sequence that isn't available.
PartialEnd PartialAtSpliceSiteOrGap(const SeqLoc* location, uint32_t end) {
  const SeqLoc *first = nullptr, *last = nullptr;
  for (const SeqLoc* part = nullptr;
       (part = SeqLocFindPart(location, part, SEQLOC_WALK_EQUIV_WHOLE)); last = part) {
    if (!first) first = part;
  }
  if (!first || SeqLocStrand(first) != SeqLocStrand(last)) return {};
  const bool is_start = end == PARTIAL_START_NOT_AT_END;
  const SeqLoc* part = is_start ? first : last;
  const SpliceReader reader(SeqLocId(part), SeqLocStrand(part));
  if (!reader.is_open()) return {};
  const int32_t length = reader.sequence()->length;
  if (!lies_within(part, length)) return {};
  const Exon exon(part, reader.is_minus());
  const std::string bases = is_start ? bases_before(reader, exon) : bases_behind(reader, exon);
  if (bases == "--") return {.is_fine = true, .at_gap = true};
  // The free bases lie at higher positions for a start on the minus strand or a stop on the plus
  // strand, and at lower positions in the other two cases.
  const int32_t room = is_start == reader.is_minus()
                           ? length - 1 - (is_start ? exon.start : exon.stop)
                           : (is_start ? exon.start : exon.stop);
  if (room < 2) return {};
  // There was room for two bases, so a shorter text means that the sequence didn't deliver them.
  if (bases.size() != 2) return {.bad_sequence = true};
  return {.is_fine = is_start ? bases == "AG" : bases == "GT" || bases == "GC"};
}

}  // namespace quorl
