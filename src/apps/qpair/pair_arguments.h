// The command line of the comparison of two sequences.
#pragma once

#include <cstdint>
#include <string>

#include "runtime/settings/arguments.h"

namespace quorl {

// The options, each by its letter.
enum : char {
  // A file name or, with -A, an accession or kx number. The same holds for the second sequence.
  kArgFirst = 'i',
  kArgSecond = 'j',
  kArgProgram = 'p',
  // Main_new disregards it for tquorlx, which it runs ungapped.
  kArgGapped = 'g',
  kArgOutput = 'o',
  kArgDbLength = 'd',
  // Giving this file also makes believes_ids() true, so it changes how the first sequence is read
  // and named.
  kArgAsnOutput = 'a',
  // The default is asked for with -1, not 0, so 0 is a cost like others. The extension cost works
  // alike.
  kArgGapOpen = 'G',
  kArgGapExtend = 'E',
  // Here 0 asks for the default, as it does for the word size.
  kArgXdrop = 'X',
  kArgWordSize = 'W',
  kArgMatrix = 'M',
  // A signed score, negative in the default of -3, and used for quorln alone, like the match
  // score.
  kArgMismatch = 'q',
  kArgMatch = 'r',
  kArgFilter = 'F',
  kArgEvalue = 'e',
  // Applies to the first sequence. The second is compared on both strands, or on the plus strand
  // when it has a range.
  kArgStrand = 'S',
  kArgHtml = 'T',
  kArgGreedy = 'm',
  // A real number, since search spaces can pass the range of int32_t. Main_old sets its override
  // for values other than 0.
  kArgSearchSpace = 'Y',
  // Main_old changes its intron limit for values above 0 and otherwise keeps the engine's own.
  kArgLongestIntron = 't',
  // Positions count from 1 and both ends belong to the range; an end of 0 means the last letter.
  kArgFirstRange = 'I',
  kArgSecondRange = 'J',
  // An integer in the table but tested as yes or no: each value other than 0 gives the tabular
  // view with comments.
  kArgTabular = 'D',
  // Takes effect when the first sequence is read from a file; with -A no lower-case letters are
  // noted.
  kArgLowerCase = 'U',
  kArgAccessions = 'A',
  kArgForceOld = 'V',
};

// The letters are written out again here and must agree with the enum above, since values are
// looked up by letter. Defaults are given as text. The kind at the end of an entry decides which
// accessor below fits it.
inline constexpr Arg kPairOptions[] = {
    {"First sequence", nullptr, nullptr, nullptr, false, 'i', kArgFileIn},
    {"Second sequence", nullptr, nullptr, nullptr, false, 'j', kArgFileIn},
    {"Program name: quorlp, quorln, quorlx, tquorln, tquorlx. For quorlx 1st sequence should be "
     "nucleotide, tquorln 2nd sequence nucleotide",
     nullptr, nullptr, nullptr, false, 'p', kArgString},
    {"Gapped", "T", nullptr, nullptr, false, 'g', kArgBoolean},
    {"alignment output file", "stdout", nullptr, nullptr, false, 'o', kArgFileOut},
    {"theor. db size (zero is real size)", "0", nullptr, nullptr, false, 'd', kArgReal},
    {"Text ASN.1 output file", nullptr, nullptr, nullptr, true, 'a', kArgFileOut},
    {"Cost to open a gap (-1 invokes default behavior)", "-1", nullptr, nullptr, false, 'G',
     kArgInteger},
    {"Cost to extend a gap (-1 invokes default behavior)", "-1", nullptr, nullptr, false, 'E',
     kArgInteger},
    {"X dropoff value for gapped alignment (in bits) (zero invokes default behavior)\n"
     "      quorln 30, qgreedy 20, tquorlx 0, all others 15",
     "0", nullptr, nullptr, false, 'X', kArgInteger},
    {"Word size, default if zero (quorln 11, qgreedy 28, all others 3)", "0", nullptr, nullptr,
     false, 'W', kArgInteger},
    {"Matrix", "BLOSUM62", nullptr, nullptr, false, 'M', kArgString},
    {"Penalty for a nucleotide mismatch (quorln only)", "-3", nullptr, nullptr, false, 'q',
     kArgInteger},
    {"Reward for a nucleotide match (quorln only)", "1", nullptr, nullptr, false, 'r', kArgInteger},
    {"Filter query sequence (DUST with quorln, SEG with others)", "T", nullptr, nullptr, false, 'F',
     kArgString},
    {"Expectation value (E)", "10.0", nullptr, nullptr, false, 'e', kArgReal},
    {"Query strands to search against database (quorln only).  3 is both, 1 is top, 2 is bottom",
     "3", nullptr, nullptr, false, 'S', kArgInteger},
    {"Produce HTML output", "F", nullptr, nullptr, false, 'T', kArgBoolean},
    {"Use Qgreedy for search", "F", nullptr, nullptr, true, 'm', kArgBoolean},
    {"Effective length of the search space (use zero for the real size)", "0", nullptr, nullptr,
     false, 'Y', kArgReal},
    {"Length of the largest intron allowed in tquorln for linking HSPs", "0", nullptr, nullptr,
     false, 't', kArgInteger},
    {"Location on first sequence", nullptr, nullptr, nullptr, true, 'I', kArgString},
    {"Location on second sequence", nullptr, nullptr, nullptr, true, 'J', kArgString},
    {"Output format: 0 - traditional, 1 - tabular", "0", nullptr, nullptr, false, 'D', kArgInteger},
    {"Use lower case filtering for the query sequence", "F", nullptr, nullptr, true, 'U',
     kArgBoolean},
    {"Input sequences in the form of accession.version", "F", nullptr, nullptr, false, 'A',
     kArgBoolean},
    {"Force use of the legacy QUORL engine", "F", nullptr, nullptr, true, 'V', kArgBoolean},
};

// Inline, so that the sources including this header share one table: what start_program parses in
// Qel_Main is what both searches read.
inline ArgTable<kPairOptions> myargs;
using PairArgument = decltype(myargs)::Letter;

// For kArgInteger and kArgBoolean options; booleans are tested as zero or not.
inline int32_t integer(PairArgument argument) { return myargs[argument].intvalue; }
inline double real(PairArgument argument) { return myargs[argument].floatvalue; }
// Null for an option without a default that wasn't given, such as -a, -I or -J, so callers test
// those before use.
inline const char* text(PairArgument argument) { return myargs[argument].strvalue; }

// Are the identifiers of the sequences their own? Else reports show their titles.
inline bool believes_ids() { return text(kArgAsnOutput) || integer(kArgAccessions); }

// Ends the program with a message; what it gives is its exit status.
int16_t stop(const std::string& message);

}  // namespace quorl
