// The command line of the search for nearly identical nucleotide sequences.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/settings/arguments.h"

namespace quorl {

// The options, each by its letter.
enum : char {
  // Case matters here, too: q and Q or n and N are different options. Each letter must have its
  // entry in kGreedyOptions, since the accessors look it up there.
  kArgDatabase = 'd',
  kArgQuery = 'i',
  kArgEvalue = 'e',
  // From kViewAsnText on, the views write ASN.1 and are refused without -J.
  kArgView = 'm',
  kArgOutput = 'o',
  // Parsed together with -S, because the filter is set up for the strands that are searched.
  kArgFilter = 'F',
  // Main_new's options take this and the two other X-drops as points of score and convert them to
  // bits, by a factor of at least 2.
  kArgXdrop = 'X',
  kArgShowKx = 'I',
  // Given as a negative number, -3 by default, while the reward is positive.
  kArgMismatch = 'q',
  kArgMatch = 'r',
  // The larger of this and -b is the number of hits that the search keeps: 500 with the defaults.
  kArgDescriptions = 'v',
  kArgAlignments = 'b',
  // Takes a value of GreedyOutput. Those from 3 to 5 write hits while they are found.
  kArgOutputKind = 'D',
  kArgThreads = 'a',
  // Needs -J, or the search is refused before it starts.
  kArgAsnOutput = 'O',
  // Also decides whether the lines or records of a stream carry identifiers in their header.
  kArgBelieveQuery = 'J',
  // Sets the letters of the query batches.
  kArgBatchLetters = 'M',
  kArgWordSize = 'W',
  // A negative value, here or for -Y, ends the program.
  kArgDbLength = 'z',
  kArgSearchSpace = 'Y',
  kArgWordPositions = 'P',
  // One bit for each strand: 1 is the top, 2 the bottom, and 1 + 2 = 3 both. Narrowed to eight
  // bits on its way to the filter and the batches.
  kArgStrand = 'S',
  kArgHtml = 'T',
  kArgKxList = 'l',
  kArgGapOpen = 'G',
  kArgGapExtend = 'E',
  // 0 leaves the cutoff alone, so it cannot be used to ask for a cutoff of 0.
  kArgMinScore = 's',
  kArgMaskedQuery = 'Q',
  // Turns off accessions in streamed hits, and in a report also sets show_kx.
  kArgFullIds = 'f',
  kArgLowerCase = 'U',
  kArgLog = 'R',
  // A percentage from 0 to 100, not a fraction.
  kArgIdentity = 'p',
  kArgQueryLocation = 'L',
  // 0 means "choose": 40 with a template, else 0. A negative number gives 0 even with a template.
  kArgWindow = 'A',
  kArgXdropUngapped = 'y',
  kArgXdropFinal = 'Z',
  // Any value but 0 also changes what -A 0 means.
  kArgTemplateLength = 't',
  kArgEveryBase = 'g',
  // Reversed on use: T turns greedy extension off, for the scores and for the extensions.
  kArgDynamicProgramming = 'n',
  kArgTemplateType = 'N',
  kArgMaxHsps = 'H',
  kArgForceOld = 'V',
};

// An entry holds the prompt, the default, two limits, whether it may be left out, its letter and
// its kind. Only -m has limits, 0 and 11, so other numbers are checked, clamped or passed on where
// they are used. The letter is written out and not taken from the enum, so a change has to be made
// in both places.
inline constexpr Arg kGreedyOptions[] = {
    {"Database", "nr", nullptr, nullptr, false, 'd', kArgString},
    {"Query File", nullptr, nullptr, nullptr, false, 'i', kArgFileIn},
    {"Expectation value", "10.0", nullptr, nullptr, false, 'e', kArgReal},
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
     "9 tabular with comment lines,\n"
     "10 ASN, text\n"
     "11 ASN, binary",
     "0", "0", "11", false, 'm', kArgInteger},
    {"QUORL report Output File", "stdout", nullptr, nullptr, true, 'o', kArgFileOut},
    {"Filter query sequence", "T", nullptr, nullptr, false, 'F', kArgString},
    {"X dropoff value for gapped alignment (in bits)", "20", nullptr, nullptr, false, 'X',
     kArgInteger},
    {"Show KX's in deflines", "F", nullptr, nullptr, false, 'I', kArgBoolean},
    {"Penalty for a nucleotide mismatch", "-3", nullptr, nullptr, false, 'q', kArgInteger},
    {"Reward for a nucleotide match", "1", nullptr, nullptr, false, 'r', kArgInteger},
    {"Number of database sequences to show one-line descriptions for (V)", "500", nullptr, nullptr,
     false, 'v', kArgInteger},
    {"Number of database sequence to show alignments for (B)", "250", nullptr, nullptr, false, 'b',
     kArgInteger},
    {"Type of output:\n"
     "0 - alignment endpoints and score,\n"
     "1 - all ungapped segments endpoints,\n"
     "2 - traditional QUORL output,\n"
     "3 - tab-delimited one line format,\n"
     "4 - incremental text ASN.1,\n"
     "5 - incremental binary ASN.1",
     "2", nullptr, nullptr, false, 'D', kArgInteger},
    {"Number of processors to use", "1", nullptr, nullptr, false, 'a', kArgInteger},
    {"ASN.1 SeqAlign file; must be used in conjunction with -D2 option", nullptr, nullptr, nullptr,
     true, 'O', kArgFileOut},
    {"Believe the query defline", "F", nullptr, nullptr, true, 'J', kArgBoolean},
    {"Maximal total length of queries for a single search", "5000000", nullptr, nullptr, false, 'M',
     kArgInteger},
    {"Word size (length of best perfect match)", "28", nullptr, nullptr, false, 'W', kArgInteger},
    {"Effective length of the database (use zero for the real size)", "0", nullptr, nullptr, false,
     'z', kArgReal},
    {"Effective length of the search space (use zero for the real size)", "0", nullptr, nullptr,
     false, 'Y', kArgReal},
    {"Maximal number of positions for a hash value (set to 0 to ignore)", "0", nullptr, nullptr,
     false, 'P', kArgInteger},
    {"Query strands to search against database: 3 is both, 1 is top, 2 is bottom", "3", nullptr,
     nullptr, false, 'S', kArgInteger},
    {"Produce HTML output", "F", nullptr, nullptr, false, 'T', kArgBoolean},
    {"Restrict search of database to list of KX's", nullptr, nullptr, nullptr, true, 'l',
     kArgString},
    {"Cost to open a gap (-1 invokes default behavior)", "-1", nullptr, nullptr, false, 'G',
     kArgInteger},
    {"Cost to extend a gap (-1 invokes default behavior)", "-1", nullptr, nullptr, false, 'E',
     kArgInteger},
    {"Minimal hit score to report (0 for default behavior)", "0", nullptr, nullptr, false, 's',
     kArgInteger},
    {"Masked query output, must be used in conjunction with -D 2 option", nullptr, nullptr, nullptr,
     true, 'Q', kArgFileOut},
    {"Show full IDs in the output (default - only KXs or accessions)", "F", nullptr, nullptr, false,
     'f', kArgBoolean},
    {"Use lower case filtering of FASTA sequence", "F", nullptr, nullptr, true, 'U', kArgBoolean},
    {"Report the log information at the end of output", "F", nullptr, nullptr, true, 'R',
     kArgBoolean},
    {"Identity percentage cut-off", "0", nullptr, nullptr, false, 'p', kArgReal},
    {"Location on query sequence", nullptr, nullptr, nullptr, true, 'L', kArgString},
    {"Multiple Hits window size; default is 0 (i.e. single-hit extensions) or 40 for discontiguous "
     "template (negative number overrides this)",
     "0", nullptr, nullptr, false, 'A', kArgInteger},
    {"X dropoff value for ungapped extension", "10", nullptr, nullptr, false, 'y', kArgInteger},
    {"X dropoff value for dynamic programming gapped extension", "50", nullptr, nullptr, false, 'Z',
     kArgInteger},
    {"Length of a discontiguous word template (contiguous word if 0)", "0", nullptr, nullptr, false,
     't', kArgInteger},
    {"Make discontiguous qgreedy generate words for every base of the database (mandatory with the "
     "current QUORL engine)",
     "T", nullptr, nullptr, true, 'g', kArgBoolean},
    {"Use non-greedy (dynamic programming) extension for affine gap scores", "F", nullptr, nullptr,
     true, 'n', kArgBoolean},
    {"Type of a discontiguous word template (0 - coding, 1 - optimal, 2 - two simultaneous", "0",
     nullptr, nullptr, false, 'N', kArgInteger},
    {"Maximal number of HSPs to save per database sequence (0 = unlimited)", "0", nullptr, nullptr,
     false, 'H', kArgInteger},
    {"Force use of the legacy QUORL engine", "F", nullptr, nullptr, true, 'V', kArgBoolean},
};

// Being inline, this is one table for the whole program: what is parsed into it in one source file
// is seen by the accessors in all the others.
inline ArgTable<kGreedyOptions> myargs;
using GreedyArgument = decltype(myargs)::Letter;

// What -D selects.
enum GreedyOutput : int32_t {
  // The numbers are those that the user types after -D, so they must agree with the prompt in
  // kGreedyOptions.
  kOutputEndpoints = 0,
  kOutputSegments = 1,
  // The default. In the core search this kind opens no stream, and the report settings apply in
  // full.
  kOutputReport = 2,
  // With PRINT_SEQUENCES in the environment the lines have the sequences, too.
  kOutputTabular = 3,
  // This and the next differ only in the stream's binary flag; both need -J.
  kOutputAsnText = 4,
  kOutputAsnBinary = 5,
};

// Also reads the T/F options, as zero or not. Valid only after the arguments have been parsed,
// like the two below.
inline int32_t integer(GreedyArgument argument) { return myargs[argument].intvalue; }
inline double real(GreedyArgument argument) { return myargs[argument].floatvalue; }
// Options such as -O and -L have no default text, so a caller must allow for one that was not
// given.
inline const char* text(GreedyArgument argument) { return myargs[argument].strvalue; }

// Ends the program with a message; what it gives is its exit status.
int16_t stop(const std::string& message);

// Why alignment records are refused.
inline constexpr char kNeedsBelief[] =
    "-J option must be TRUE to produce ASN.1 output; before changing -J to TRUE please also ensure "
    "that all query sequence identifiers are unique";

}  // namespace quorl
