// The command line of the database search, and the search options that it stands for.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "runtime/settings/arguments.h"

namespace quorl {

// Only a pointer to it is passed here, so users of this header don't have to include the engine's
// options.
struct SQuorlOptions;

// The options, each by its letter.
enum : char {
  // Each value in this list has to equal the letter of a row in kSearchOptions, because arguments
  // are looked up by letter. Case counts: 'd' is the database, 'D' a genetic code.
  kArgProgram = 'p',
  kArgDatabase = 'd',
  kArgQuery = 'i',
  // Handed to evalue_limit as a whole argument, not as the number that real() would give.
  kArgEvalue = 'e',
  kArgView = 'm',
  kArgOutput = 'o',
  // Parsed by set_query_filter; a text that it can't parse stops the program.
  kArgFilter = 'F',
  // The same two gap costs go to the matrix scores and to the nucleotide scores, with -1 for the
  // default.
  kArgGapOpen = 'G',
  kArgGapExtend = 'E',
  kArgXdrop = 'X',
  kArgShowKx = 'I',
  // Given with its sign: the default pair is -3 for a mismatch and 1 for a match.
  kArgMismatch = 'q',
  kArgMatch = 'r',
  // The hit list is sized by the larger of -v and -b, so the defaults 500 and 250 keep 500.
  kArgDescriptions = 'v',
  kArgAlignments = 'b',
  kArgThreshold = 'f',
  kArgGapped = 'g',
  // Used only when the program translates its query and the code isn't 0; otherwise the handle
  // keeps the code it came with.
  kArgQueryGeneticCode = 'Q',
  // Used only when the program translates the subjects. Unlike -Q, a 0 is passed on to the
  // options, too.
  kArgDbGeneticCode = 'D',
  kArgThreads = 'a',
  kArgAsnOutput = 'O',
  kArgBelieveQuery = 'J',
  kArgMatrix = 'M',
  kArgWordSize = 'W',
  // Read with real(), since integer() ends at 2147483647 and a database can have more letters than
  // that. A negative length stops the program.
  kArgDbLength = 'z',
  kArgCulling = 'K',
  // Compared with exactly 1, so 2 acts like 0 and leaves the choice to -A.
  kArgSingleHit = 'P',
  kArgSearchSpace = 'Y',
  kArgStrand = 'S',
  kArgHtml = 'T',
  // Being given is enough to send the search to the older engine, whatever the list holds.
  kArgKxList = 'l',
  kArgLowerCase = 'U',
  kArgXdropUngapped = 'y',
  // Whole bits, unlike -y: its row is of the integer kind, so it has to be read with integer().
  kArgXdropFinal = 'Z',
  kArgCheckpoint = 'R',
  kArgGreedy = 'n',
  kArgQueryLocation = 'L',
  // Negative asks for single hits, 0 for the default size, and anything over 5000000 is cut to
  // that.
  kArgWindow = 'A',
  // A value above 0 also turns on out-of-frame alignment, which rules out the rescoring of -C and
  // -s.
  kArgFrameShiftPenalty = 'w',
  kArgLongestIntron = 't',
  kArgConcatenated = 'B',
  kArgForceOld = 'V',
  // One or two characters, taken apart by wanted_rescoring; those after the second are not looked
  // at.
  kArgComposition = 'C',
  kArgSmithWaterman = 's',
};

// A row holds the help text, the default, the lowest and highest value, whether the option may be
// left out, its letter and its kind. Only -m has a range, 0 to 11. An option without a default,
// such as -l, leaves its text null when it isn't given, and code that reads it has to test for
// that.
inline constexpr Arg kSearchOptions[] = {
    {"Program Name", nullptr, nullptr, nullptr, false, 'p', kArgString},
    {"Database", "nr", nullptr, nullptr, false, 'd', kArgString},
    {"Query File", "stdin", nullptr, nullptr, false, 'i', kArgFileIn},
    {"Expectation value (E)", "10.0", nullptr, nullptr, false, 'e', kArgReal},
    {"alignment view options:\n"
     "0 = pairwise,\n"
     "1 = query-anchored showing identities,\n"
     "2 = query-anchored no identities,\n"
     "3 = flat query-anchored, show identities,\n"
     "4 = flat query-anchored, no identities,\n"
     "5 = query-anchored no identities and blunt ends,\n"
     "6 = flat query-anchored, no identities and blunt ends,\n"
     "7 = XML Quorl output,\n"
     "8 = tabular, \n"
     "9 tabular with comment lines\n"
     "10 ASN, text\n"
     "11 ASN, binary",
     "0", "0", "11", false, 'm', kArgInteger},
    {"QUORL report Output File", "stdout", nullptr, nullptr, true, 'o', kArgFileOut},
    {"Filter query sequence (DUST with quorln, SEG with others)", "T", nullptr, nullptr, false, 'F',
     kArgString},
    {"Cost to open a gap (-1 invokes default behavior)", "-1", nullptr, nullptr, false, 'G',
     kArgInteger},
    {"Cost to extend a gap (-1 invokes default behavior)", "-1", nullptr, nullptr, false, 'E',
     kArgInteger},
    {"X dropoff value for gapped alignment (in bits) (zero invokes default behavior)\n"
     "      quorln 30, qgreedy 20, tquorlx 0, all others 15",
     "0", nullptr, nullptr, false, 'X', kArgInteger},
    {"Show KX's in deflines", "F", nullptr, nullptr, false, 'I', kArgBoolean},
    {"Penalty for a nucleotide mismatch (quorln only)", "-3", nullptr, nullptr, false, 'q',
     kArgInteger},
    {"Reward for a nucleotide match (quorln only)", "1", nullptr, nullptr, false, 'r', kArgInteger},
    {"Number of database sequences to show one-line descriptions for (V)", "500", nullptr, nullptr,
     false, 'v', kArgInteger},
    {"Number of database sequence to show alignments for (B)", "250", nullptr, nullptr, false, 'b',
     kArgInteger},
    {"Threshold for extending hits, default if zero\n"
     "      quorlp 11, quorln 0, quorlx 12, tquorln 13\n"
     "      tquorlx 13, qgreedy 0",
     "0", nullptr, nullptr, false, 'f', kArgReal},
    {"Perform gapped alignment (not available with tquorlx)", "T", nullptr, nullptr, false, 'g',
     kArgBoolean},
    {"Query Genetic code to use", "1", nullptr, nullptr, false, 'Q', kArgInteger},
    {"DB Genetic code (for tquorl[nx] only)", "1", nullptr, nullptr, false, 'D', kArgInteger},
    {"Number of processors to use", "1", nullptr, nullptr, false, 'a', kArgInteger},
    {"SeqAlign file", nullptr, nullptr, nullptr, true, 'O', kArgFileOut},
    {"Believe the query defline", "F", nullptr, nullptr, false, 'J', kArgBoolean},
    {"Matrix", "BLOSUM62", nullptr, nullptr, false, 'M', kArgString},
    {"Word size, default if zero (quorln 11, qgreedy 28, all others 3)", "0", nullptr, nullptr,
     false, 'W', kArgInteger},
    {"Effective length of the database (use zero for the real size)", "0", nullptr, nullptr, false,
     'z', kArgReal},
    {"Number of best hits from a region to keep. Off by default.\n"
     "If used a value of 100 is recommended.  Very high values of -v or -b is also suggested",
     "0", nullptr, nullptr, false, 'K', kArgInteger},
    {"0 for multiple hit, 1 for single hit (does not apply to quorln)", "0", nullptr, nullptr,
     false, 'P', kArgInteger},
    {"Effective length of the search space (use zero for the real size)", "0", nullptr, nullptr,
     false, 'Y', kArgReal},
    {"Query strands to search against database (for quorl[nx], and tquorlx)\n"
     "       3 is both, 1 is top, 2 is bottom",
     "3", nullptr, nullptr, false, 'S', kArgInteger},
    {"Produce HTML output", "F", nullptr, nullptr, false, 'T', kArgBoolean},
    {"Restrict search of database to list of KX's", nullptr, nullptr, nullptr, true, 'l',
     kArgString},
    {"Use lower case filtering of FASTA sequence", nullptr, nullptr, nullptr, true, 'U',
     kArgBoolean},
    {"X dropoff value for ungapped extensions in bits (0.0 invokes default behavior)\n"
     "      quorln 20, qgreedy 10, all others 7",
     "0.0", nullptr, nullptr, false, 'y', kArgReal},
    {"X dropoff value for final gapped alignment in bits (0.0 invokes default behavior)\n"
     "      quorln/qgreedy 100, tquorlx 0, all others 25",
     "0", nullptr, nullptr, false, 'Z', kArgInteger},
    {"PSI-TQUORLN checkpoint file", nullptr, nullptr, nullptr, true, 'R', kArgFileIn},
    {"Qgreedy search", "F", nullptr, nullptr, false, 'n', kArgBoolean},
    {"Location on query sequence", nullptr, nullptr, nullptr, true, 'L', kArgString},
    {"Multiple Hits window size, default if zero (quorln/qgreedy 0, all others 40", "0", nullptr,
     nullptr, false, 'A', kArgInteger},
    {"Frame shift penalty (OOF algorithm for quorlx)", "0", nullptr, nullptr, false, 'w',
     kArgInteger},
    {"Length of the largest intron allowed in a translated nucleotide sequence when linking "
     "multiple distinct alignments. (0 invokes default behavior; a negative value disables "
     "linking.)",
     "0", nullptr, nullptr, false, 't', kArgInteger},
    {"Number of concatenated queries, for quorln and tquorln", "0", nullptr, nullptr, true, 'B',
     kArgInteger},
    {"Force use of the legacy QUORL engine", "F", nullptr, nullptr, true, 'V', kArgBoolean},
    {"Use composition-based score adjustments for quorlp or tquorln:\n"
     "      As first character:\n"
     "      D or d: default (equivalent to T)\n"
     "      0 or F or f: no composition-based statistics\n"
     "      2 or T or t: Composition-based score adjustments as in Bioinformatics 21:902-911,\n"
     "          2005, conditioned on sequence properties\n"
     "      1: Composition-based statistics as in NAR 29:2994-3005, 2001\n"
     "      3: Composition-based score adjustment as in Bioinformatics 21:902-911,\n"
     "          2005, unconditionally\n"
     "      For programs other than tquorln, must either be absent or be D, F or 0.\n"
     "           As second character, if first character is equivalent to 1, 2, or 3:\n"
     "      U or u: unified p-value combining alignment p-value and compositional p-value in round "
     "1 only\n",
     "D", nullptr, nullptr, false, 'C', kArgString},
    {"Compute locally optimal Smith-Waterman alignments (This option is only\n"
     "      available for gapped tquorln.)",
     "F", nullptr, nullptr, false, 's', kArgBoolean},
};

// Being inline, this is one object shared by all the sources that include the header. Qel_Main
// passes it to start_program first; the three readers below give the user's values only after
// that.
inline ArgTable<kSearchOptions> myargs;
using SearchArgument = decltype(myargs)::Letter;

// Serves the boolean options as well: -g, -n and -V are read through it and tested against 0. The
// reader has to suit the kind in the option's row, as each one looks at a different field.
inline int32_t integer(SearchArgument argument) { return myargs[argument].intvalue; }
inline double real(SearchArgument argument) { return myargs[argument].floatvalue; }
// The text belongs to myargs and isn't copied. Options with a default, such as -C and -F, are used
// without a null test.
inline const char* text(SearchArgument argument) { return myargs[argument].strvalue; }

// Ends the program with a message; what it gives is its exit status.
int16_t stop(const std::string& message);
// Returns to the caller, so the value complained about stays in use or is ignored, and the search
// goes on.
void warn(const std::string& message);

// How the alignments of proteins are scored again.
struct Rescoring {
  // Stays 0 for -C 0 or F. A digit from 1 to 3 is taken as it is, and D or T becomes the usual
  // mode.
  uint8_t composition_mode = 0;   // 0 none, 1 statistics, 2 and 3 scores
  // Set for quorlp alone, by a U after a first letter that selects a mode.
  bool unified_p_values = false;  // which count the compositions, too
  // Independent of the mode: it can be true while composition_mode is 0.
  bool smith_waterman = false;
};
// What -C and -s ask for, none when the search can't do it. The usual mode is the engine's: those
// above it are experimental.
std::optional<Rescoring> wanted_rescoring(bool is_possible, bool is_quorlp, uint8_t usual_mode);

// Fills a handle that has the program's defaults.
void s_FillOptions(SQuorlOptions* options);

}  // namespace quorl
