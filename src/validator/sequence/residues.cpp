// Residues: those that no alphabet has, gaps and stops in proteins, runs of N, and what a sequence
// begins and ends with.
#include <algorithm>
#include <cstring>
#include <string>

#include "objects/features/feature_definitions.h"
#include "objects/residue_codes.h"
#include "runtime/byte_store.h"
#include "seqaccess/flat_terms/sequence_makeup.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqaccess/residues/translate.h"
#include "validator/records.h"
#include "validator/sequence/instance.h"
#include "validator/texts.h"

namespace quorl {
namespace {

// The eleventh ends the scan, so a count of 11 means that the rest of the sequence wasn't read.
constexpr int kMostInvalid = 10;  // that are posted one by one

// ---- Stored residues, one by one

struct ResidueCounts {
  int32_t gaps = 0, stops = 0, invalid = 0;
  // X's since the last other residue, which after a full scan is the run at the end: MKXXLX gives
  // 1.
  int32_t trailing_x = 0;
  bool leading_x = false, leading_gap = false, lower_case = false;
};

// Turns stored values into letters and counts what is odd about them. An object serves one scan,
// as the counts pile up in it and aren't reset.
class ResidueScan {
 public:
  explicit ResidueScan(const InstanceCheck& check)
      : state_(check.state),
        is_protein_(check.sequence->mol == MOL_AA),
        code_(check.sequence->seq_data_type),
        table_(SeqCodeTableFind(code_)) {}

  ResidueCounts scan(std::span<const uint8_t> residues) {
    for (size_t i = 0; i < residues.size() && counts_.invalid <= kMostInvalid; ++i) {
      add(residues[i], int32_t(i) + 1);
    }
    return counts_;
  }

 private:
  void add(uint8_t stored, int32_t position) {
    const char letter = code_ == SEQCODE_ZORVSTDAA ? standard_letter(stored) : char(stored);
    // X has to leave before the reset below, or a run of them would never grow.
    if (letter == 'X') {
      if (position == 1) counts_.leading_x = true;
      ++counts_.trailing_x;
      return;
    }
    counts_.trailing_x = 0;
    if (is_protein_ && letter == '*') {
      ++counts_.stops;
    } else if (is_protein_ && letter == '-') {
      ++counts_.gaps;
      if (position == 1) counts_.leading_gap = true;
    } else if (letter >= 'a' && letter <= 'z') {
      counts_.lower_case = true;
    } else if (!is_letter(letter)) {
      // A value without a symbol arrives as 0 and is caught here. It must not get as far as
      // strchr, which finds the terminator when asked for 0.
      invalid(is_readable(stored) ? "Invalid residue '%c' at position [%d]"
                                  : "Invalid residue [%d] at position [%d]",
              stored, position);
    } else if (!is_protein_ && std::strchr("EFIJLPQZ", letter)) {
      invalid("Invalid nucleotide residue '%c' at position [%d]", letter, position);
    }
  }
  // Other alphabets give it only a number.
  bool is_readable(uint8_t stored) const {
    return (code_ == SEQCODE_IUPACNA || code_ == SEQCODE_ZORVEAA) && stored > ' ' && stored <= '~';
  }
  char standard_letter(uint8_t value) const {
    // 255 stands for a value that the table has no symbol for.
    const uint8_t symbol = GetSymbolForResidue(table_, value);
    return symbol == 255 ? 0 : char(symbol);
  }
  // Counts first, then posts: residues 1 to 10 get a message each, the next one gets the closing
  // message. The format attribute counts `this` as argument 1, hence the 2. `what` is an int
  // because it has to fill %c as well as %d.
  __attribute__((format(printf, 2, 0))) void invalid(const char* format, int what,
                                                     int32_t position) {
    if (++counts_.invalid > kMostInvalid) {
      ValidErr(state_, SEV_REJECT, InstError::InvalidResidue,
               "More than 10 invalid residues. Checking stopped");
      return;
    }
    char text[100];
    std::snprintf(text, sizeof text, format, what, position);
    ValidErr(state_, SEV_REJECT, InstError::InvalidResidue, "%s", text);
  }

  ValidStruct* const state_;
  const bool is_protein_;
  const uint8_t code_;
  const SeqCodeTable* const table_;
  ResidueCounts counts_;
};

// ---- Unknown residues at the ends of proteins

// The protein goes on behind them, or its coding region is complete.
bool SuppressTrailingXMessage(Bioseq* protein) {
  if (const SeqFeat* coding_region = SeqMgrGetCDSgivenProduct(protein, nullptr)) {
    const Owned<ByteStore, Qel_BSFree> translation(
        ProteinFromCdRegionEx(coding_region, true, false));
    // A translation that ends in '*' has reached its stop codon, so the X's stand before a real
    // end. A lone '*' doesn't count.
    if (translation && translation->content.size() > 1 && translation->content.back() == '*') {
      return true;
    }
  }
  for (const SeqDescr& one : each(protein->descr)) {
    if (one.choice != DESCR_MOLINFO) continue;
    const uint8_t completeness = record_of<MolInfo>(&one)->completeness;
    // The first MolInfo decides, even when it tells nothing about the right end.
    return completeness == COMPLETENESS_NO_RIGHT || completeness == COMPLETENESS_NO_ENDS;
  }
  return false;
}

// X is no surprise where the coding region has other ambiguous bases than N.
void forgive_coded_x(Bioseq* protein, ResidueCounts* counts) {
  // Two codons, so that the first three bases and the last three are different ones.
  constexpr int32_t kShortest = 6;
  const SeqFeat* coding_region = SeqMgrGetCDSgivenProduct(protein, nullptr);
  if (!coding_region || coding_region->data.choice != SEQFEAT_CDREGION) return;
  if (SeqLocLen(coding_region->location) < kShortest) return;
  const auto* region = record_of<CdRegion>(coding_region->data);
  int32_t count = 0;
  std::string bases =
      ReadCodingRegionBases(coding_region->location, region ? region->frame : 0, &count);
  // Cuts the text to the reported count, held within its own size, so that the last three bases
  // are taken from the true end.
  bases.resize(size_t(std::clamp<int32_t>(count, 0, int32_t(bases.size()))));
  if (bases.size() < size_t(kShortest)) return;
  // Only NNN keeps a finding. NNNGCTRAY keeps leading_x and clears trailing_x; RAYGCTNNN does the
  // reverse.
  if (!begins_with(bases.c_str(), "NNN")) counts->leading_x = false;
  if (!same_text(&bases[bases.size() - 3], "NNN")) counts->trailing_x = 0;
}

// What the messages about a protein call it.
struct ProteinNames {
  std::string gene = "gene?", protein = "prot?";

  // A gene reference on the coding region goes before the overlapping gene, and one that
  // suppresses the gene leaves "gene?" without a further search. Of the names, the first with text
  // wins, in the order of the list below.
  explicit ProteinNames(Bioseq* sequence) {
    const SeqFeat* coding_region = SeqMgrGetCDSgivenProduct(sequence, nullptr);
    if (coding_region) {
      const GeneRef* names = SeqMgrGetGeneXref(coding_region);
      if (!names) {
        const SeqFeat* feature = SeqMgrGetOverlappingGene(coding_region->location, nullptr);
        names = feature ? record_of<GeneRef>(feature->data) : nullptr;
      }
      if (names && !SeqMgrGeneIsSuppressed(names)) {
        char* synonym = names->syn ? record_of<char>(names->syn) : nullptr;
        for (const char* name : {names->locus, names->locus_tag, names->desc, synonym}) {
          if (!has_text(name)) continue;
          gene = name;
          break;
        }
      }
    }
    FeatureIndexContext context{};
    if (SeqMgrGetBestProteinFeature(sequence, &context) && has_text(context.label)) {
      protein = context.label;
    }
  }
};

// The counts are a copy, so the gap at the start can be taken off here: with 3 gaps, one of them
// in front, the start is posted and then [2] internal ones.
void report_gaps_and_stops(ValidStruct* state, Bioseq* sequence, ResidueCounts counts) {
  if (counts.gaps == 0 && counts.stops == 0) return;
  // Looked up only once there is something to post, as it takes several searches for features.
  const ProteinNames names(sequence);
  const char *gene = names.gene.c_str(), *protein = names.protein.c_str();
  if (counts.leading_gap) {
    ValidErr(state, SEV_ERROR, InstError::BadProteinStart,
             "gap symbol at start of protein sequence (%s - %s)", gene, protein);
    --counts.gaps;
  }
  if (counts.gaps > 0) {
    ValidErr(state, SEV_ERROR, InstError::GapInProtein,
             "[%d] internal gap symbols in protein sequence (%s - %s)", counts.gaps, gene, protein);
  }
  if (counts.stops > 0) {
    ValidErr(state, SEV_ERROR, InstError::StopInProtein,
             "[%d] termination symbols in protein sequence (%s - %s)", counts.stops, gene, protein);
  }
}

bool check_residues(InstanceCheck& check) {
  ValidStruct* state = check.state;
  Bioseq* sequence = check.sequence;
  const auto* data = static_cast<const ByteStore*>(sequence->seq_data);
  // Relies on check_stored_data, which calls this only with a length of at least 1, an alphabet of
  // one byte per residue and enough stored bytes. A span shorter than the length would make
  // first() undefined.
  ResidueCounts counts = ResidueScan(check).scan(data->bytes().first(size_t(sequence->length)));
  // After a scan that was cut short the counts cover only the front, so nothing is posted about
  // ends, gaps or stops.
  if (counts.invalid <= kMostInvalid) {
    if (sequence->mol == MOL_AA && (counts.leading_x || counts.trailing_x)) {
      // Has to come before both tests, since it clears the X's that the coding region accounts
      // for.
      forgive_coded_x(sequence, &counts);
      if (counts.leading_x) {
        ValidErr(state, SEV_WARNING, InstError::LeadingX, "Sequence starts with leading X");
      }
      if (counts.trailing_x && !SuppressTrailingXMessage(sequence)) {
        ValidErr(state, SEV_WARNING, InstError::TrailingX, "Sequence ends in %d trailing X%s",
                 counts.trailing_x, counts.trailing_x > 1 ? "s" : "");
      }
    }
    if (counts.lower_case) {
      ValidErr(state, SEV_REJECT, InstError::InvalidResidue,
               "Sequence contains lower-case characters");
    }
    report_gaps_and_stops(state, sequence, counts);
  }
  // Comes after the messages, which describe the residues as they were found. The result below is
  // of that scan too, so a patched sequence still ends its check here. Gap symbols alone let it go
  // on.
  if (counts.invalid > 0 && state->patchBadSequence) PatchBadSequence(sequence);
  return counts.invalid == 0 && counts.stops == 0;
}

// ---- Runs of N

struct NRuns {
  // May be null while shortest is 0, since nothing is posted then.
  ValidStruct* state = nullptr;
  int32_t shortest = 0;  // that is posted; 0 for none
  int32_t run = 0, longest = 0, letters = 0, gaps = 0;

  // The stream may hand over its letters in pieces. All counters therefore live in the struct, and
  // a run that is split between two calls still counts as one.
  void add(const char* text) {
    for (; *text; ++text) {
      ++letters;
      if (*text == 'N') {
        // Updated at each N and not when the run ends, so that a run at the very end counts too.
        longest = std::max(longest, ++run);
        continue;
      }
      gaps += *text == '-';
      // After 5 bases, 100 Ns and an A, letters is 106 at the A, and the run started at 106 - 100
      // = 6.
      const int32_t start = letters - run;  // 1-based
      // A run from base 1 is left out, and one at the end never gets here, since no other letter
      // follows it. Both places are the business of check_ends.
      if (shortest && run >= shortest && start > 1) {
        ValidErr(state, SEV_WARNING, InstError::InternalNsInSeqRaw,
                 "Run of %d Ns in raw sequence starting at base %d", run, start);
      }
      run = 0;
    }
  }
};
// Without captures the lambda converts to a plain function pointer; the NRuns comes along as the
// user data.
constexpr auto kAddLetters = [](char* text, void* runs) { static_cast<NRuns*>(runs)->add(text); };

// Both positions are 0-based and included; gaps come out as dashes.
std::string letters_between(Bioseq* sequence, int32_t from, int32_t to) {
  std::string letters;
  SeqPortStreamInt(sequence, from, to, STRAND_PLUS, STREAM_EXPAND_GAPS_TO_DASHES, &letters,
                   [](char* text, void* all) { *static_cast<std::string*>(all) += text; });
  return letters;
}

}  // namespace

bool check_stored_data(InstanceCheck& check) {
  ValidStruct* state = check.state;
  const Bioseq& sequence = *check.sequence;
  const uint8_t code = sequence.seq_data_type;
  // A fuzzy or bad length is posted and the check goes on, while an unfit alphabet or too few
  // bytes end it, since the residues couldn't be read.
  if (sequence.fuzz) {
    ValidErr(state, SEV_ERROR, InstError::FuzzyLen, "Fuzzy length on %s Bioseq",
             representation_name(sequence.repr));
  }
  if (sequence.length < 1) {
    ValidErr(state, SEV_ERROR, InstError::InvalidLen, "Invalid Bioseq length [%d]",
             sequence.length);
  }
  if ((!IsNASeqCode(code) && !IsAASeqCode(code)) || code == SEQCODE_IUPACAA3) {
    ValidErr(state, SEV_REJECT, InstError::InvalidAlphabet, "Using illegal sequence alphabet [%d]",
             code);
    return false;
  }
  if (IsNASeqCode(code) && sequence.mol == MOL_AA) {
    ValidErr(state, SEV_REJECT, InstError::InvalidAlphabet,
             "Using a nucleic acid alphabet on a protein sequence");
    return false;
  }
  if (IsAASeqCode(code) && is_nucleotide(sequence.mol)) {
    ValidErr(state, SEV_REJECT, InstError::InvalidAlphabet,
             "Using a protein alphabet on a nucleic acid");
    return false;
  }
  const int64_t stored = Qel_BSLen(static_cast<const ByteStore*>(sequence.seq_data));
  // A negative length counts as 0 here; as a size_t it would become huge.
  const int64_t needed = int64_t(stored_bytes(code, size_t(std::max(sequence.length, 0))));
  // The messages speak of residues, not bytes. At four residues to a byte, a length of 10 needs 3
  // bytes: 2 bytes are posted as [8] and end the check, 4 bytes are posted as [16] and it goes on.
  const long residues = long(stored * residues_per_byte(code));
  if (stored < needed) {
    ValidErr(state, SEV_REJECT, InstError::SeqDataLenWrong,
             "Bioseq.seq_data too short [%ld] for given length [%d]", residues, sequence.length);
    return false;
  }
  if (stored > needed) {
    ValidErr(state, SEV_REJECT, InstError::SeqDataLenWrong,
             "Bioseq.seq_data is larger [%ld] than given length [%d]", residues, sequence.length);
  }
  // Has to stand before check_residues, which takes the length as an unsigned size.
  if (sequence.length < 1) return true;
  // Only these are scanned, byte by byte; the other alphabets pass without a look at their
  // residues.
  const bool can_be_invalid = code == SEQCODE_IUPACNA || code == SEQCODE_IUPACAA ||
                              code == SEQCODE_ZORVEAA || code == SEQCODE_ZORVSTDAA;
  return !can_be_invalid || check_residues(check);
}

bool check_ns_beside_gaps(InstanceCheck& check) {
  StreamCache cache;
  if (!StreamCacheSetup(check.sequence, nullptr, STREAM_EXPAND_GAPS_TO_DASHES, &cache)) {
    ValidErr(check.state, SEV_REJECT, InstError::SeqPortFail, "Can't open StreamCache");
    return false;
  }
  char last = 0;
  // A residue of 0 ends the stream. The 1-based position is that of the second letter of a pair:
  // ACN--NT is posted at 4 and at 6.
  for (int32_t position = 1; const char letter = StreamCacheGetResidue(&cache); ++position) {
    if ((last == 'N' && letter == '-') || (last == '-' && letter == 'N')) {
      ValidErr(check.state, SEV_ERROR, InstError::InternalNsAdjacentToGap,
               "Ambiguous residue N is adjacent to a gap around position %d", position);
    }
    last = letter;
  }
  // Such neighbours are errors but don't end the check; only a stream that can't be opened does.
  return true;
}

void check_runs_of_n(InstanceCheck& check) {
  constexpr int32_t kShortestRun = 100, kShortestRunInShotgun = 20;
  if (check.sequence->seq_data_type == SEQCODE_ZORV2NA) return;  // knows no N
  // A run of 50 is posted for TECH_WGS and passes for other techs, where it takes 100.
  NRuns runs{.state = check.state,
             .shortest = check.tech() == TECH_WGS ? kShortestRunInShotgun : kShortestRun};
  if (check.sequence->mol == MOL_AA) runs.shortest = 0;  // there N is asparagine
  SeqPortStream(check.sequence, STREAM_EXPAND_GAPS_TO_DASHES, &runs, kAddLetters);
  if (runs.gaps > 0 && is_nucleotide(check.sequence->mol)) {
    ValidErr(check.state, SEV_WARNING, InstError::InternalGapsInSeqRaw,
             "Raw nucleotide should not contain gap characters");
  }
}

// Gives the longest run, not the sum: NNANNN yields 3. A null sequence, a negative start or a
// reversed range yields 0. NRuns keeps its shortest of 0 here, so nothing is posted.
int32_t CountAdjacentNsInInterval(Bioseq* sequence, int32_t from, int32_t to) {
  if (!sequence || from < 0 || to < from) return 0;
  NRuns runs;
  SeqPortStreamInt(sequence, from, to, STRAND_PLUS, STREAM_EXPAND_GAPS_TO_DASHES, &runs,
                   kAddLetters);
  return runs.longest;
}

void check_ends(InstanceCheck& check) {
  constexpr int32_t kEnd = 10;  // residues
  Bioseq* sequence = check.sequence;
  // Both windows below are ten residues wide; in sequences of 11 to 19 residues they overlap.
  if (!is_nucleotide(sequence->mol) || sequence->length <= kEnd) return;
  if (sequence->repr != REPR_RAW && !DeltaLitOnly(sequence)) return;
  // An excuse lowers the severity but doesn't silence the message.
  const bool is_excused = check.is_chromosome || has_id(sequence, SEQID_PATENT) ||
                          sequence->topology == TOPOLOGY_CIRCULAR;
  const auto report = [&](const std::string& end, char letter, const char* place) {
    if (letter != 'N' && letter != '-') return;
    // The outermost letter decides whether anything is posted, the whole window how severe it is:
    // NNNNNACGTA at the beginning is a warning, ten Ns are an error unless excused.
    const bool is_all = std::ranges::all_of(end, [&](char c) { return to_upper(c) == letter; });
    const int severity = is_all && !is_excused ? SEV_ERROR : SEV_WARNING;
    ValidErr(check.state, severity, letter == 'N' ? InstError::TerminalNs : InstError::TerminalGap,
             "%s at %s of sequence", letter == 'N' ? "N" : "Gap", place);
  };
  const std::string first = letters_between(sequence, 0, kEnd - 1);
  // For a length of 25 these are the positions 15 to 24.
  const std::string last =
      letters_between(sequence, sequence->length - kEnd, last_position(sequence));
  if (!first.empty()) report(first, to_upper(first.front()), "beginning");
  if (!last.empty()) report(last, to_upper(last.back()), "end");
}

}  // namespace quorl
