// The command line of the iterated profile search, and the search options that it stands for.
#pragma once

#include <cstdint>

#include "legacy_engine/core/options.h"
#include "runtime/settings/arguments.h"

namespace quorl {

// The options, each by its letter.
enum : char {
  // Serves three times over: for the reader that all queries share, for the access to the
  // subjects, and in the set-up of each query.
  kArgDatabase = 'd',
  // Opened only while -q is 0. Otherwise read_first() takes the query out of the file that -R
  // names and does not look here.
  kArgQuery = 'i',
  kArgWindow = 'A',
  kArgThreshold = 'f',
  kArgEvalue = 'e',
  kArgView = 'm',
  kArgOutput = 'o',
  kArgXdropUngapped = 'y',
  kArgSingleHit = 'P',
  kArgFilter = 'F',
  // Together with -E and -M it picks the statistics of a pattern search, whose Lambda and paramC
  // are needed later.
  kArgGapOpen = 'G',
  kArgGapExtend = 'E',
  kArgXdrop = 'X',
  kArgGapTrigger = 'N',
  // Queries can share a scan only when the region from here to -H is the whole query. A narrower
  // one gives each query a group of its own.
  kArgQueryStart = 'S',
  kArgQueryEnd = 'H',
  // From 2 threads on, the next group of queries can be searched while the current one is
  // reported.
  kArgThreads = 'a',
  kArgShowKx = 'I',
  kArgInclusion = 'h',
  kArgPseudocount = 'c',
  // With the default of 1 no profile is made from the hits of a round, and read_first() leaves out
  // its warning about -C.
  kArgRounds = 'j',
  // With it the record that was read is searched itself, without a copy under another identifier.
  kArgBelieveQuery = 'J',
  kArgXdropFinal = 'Z',
  kArgAsnOutput = 'O',
  kArgMatrix = 'M',
  kArgDescriptions = 'v',
  kArgAlignments = 'b',
  // Null when no checkpoint is wanted. A name here keeps each query in a group of its own.
  kArgCheckpoint = 'C',
  // Has two uses: the profile is restored from it, and with -q other than 0 the query is read from
  // it as well. It goes before -B when both are given.
  kArgRestart = 'R',
  kArgWordSize = 'W',
  kArgDbLength = 'z',
  kArgCulling = 'K',
  kArgSmithWaterman = 's',
  kArgSearchSpace = 'Y',
  kArgProgram = 'p',
  // Looked at only when the options ask for a pattern search. The file is read once and its
  // patterns serve all queries.
  kArgPatternFile = 'k',
  kArgHtml = 'T',
  // A name here ends the program after the first group, which then holds a single query.
  kArgMatrixOutput = 'Q',
  // Used by restore() only when -R is absent. Like -R it leaves no further query to read.
  kArgAlignmentRestart = 'B',
  kArgKxList = 'l',
  // A yes or no that is fetched with integer(). Only when it is set is the FASTA reader asked for
  // a mask of the lower case letters.
  kArgLowerCase = 'U',
  kArgComposition = 't',
  // With 0 the query comes from FASTA. The value also becomes the format in which -R is restored,
  // and decides whether that file is opened as text or as binary.
  kArgScorematInput = 'q',
  // Becomes the format of the checkpoints that -C names.
  kArgScorematOutput = 'u',
  kArgDeclineCost = 'L',
};

// Each entry holds, in this order, the prompt, the default, the least and the greatest value,
// whether it may be left out, the letter and the type. The letters must agree with the constants
// above, by which the values are looked up. A null default leaves text() null until the user gives
// a value, which is how the callers tell that -C, -R, -B or -Q was not asked for. Only -m has
// bounds, 0 and 11.
inline constexpr Arg kProfileOptions[] = {
    {"Database", "nr", nullptr, nullptr, false, 'd', kArgString},
    {"Query File (not needed if restarting from scoremat)", "stdin", nullptr, nullptr, true, 'i',
     kArgFileIn},
    {"Multiple Hits window size", "40", nullptr, nullptr, false, 'A', kArgInteger},
    {"Threshold for extending hits", "11", nullptr, nullptr, false, 'f', kArgInteger},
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
     "8 = Tabular output, \n"
     "9 = Tabular output with comments\n"
     "10 = ASN, text\n"
     "11 = ASN, binary",
     "0", "0", "11", false, 'm', kArgInteger},
    {"Output File for Alignment", "stdout", nullptr, nullptr, true, 'o', kArgFileOut},
    {"Dropoff (X) for quorl extensions in bits (default if zero)", "7.0", nullptr, nullptr, false,
     'y', kArgReal},
    {"0 for multiple hit, 1 for single hit", "0", nullptr, nullptr, false, 'P', kArgInteger},
    {"Filter query sequence with SEG", "F", nullptr, nullptr, false, 'F', kArgString},
    {"Cost to open a gap", "11", nullptr, nullptr, false, 'G', kArgInteger},
    {"Cost to extend a gap", "1", nullptr, nullptr, false, 'E', kArgInteger},
    {"X dropoff value for gapped alignment (in bits)", "15", nullptr, nullptr, false, 'X',
     kArgInteger},
    {"Number of bits to trigger gapping", "22.0", nullptr, nullptr, false, 'N', kArgReal},
    {"Start of required region in query", "1", nullptr, nullptr, false, 'S', kArgInteger},
    {"End of required region in query (-1 indicates end of query)", "-1", nullptr, nullptr, false,
     'H', kArgInteger},
    {"Number of processors to use", "1", nullptr, nullptr, false, 'a', kArgInteger},
    {"Show KX's in deflines", "F", nullptr, nullptr, false, 'I', kArgBoolean},
    {"e-value threshold for inclusion in multipass model", "0.002", nullptr, nullptr, false, 'h',
     kArgReal},
    {"Constant in pseudocounts for multipass version; 0 uses entropy method; otherwise a value "
     "near "
     "30 is recommended",
     "0", nullptr, nullptr, false, 'c', kArgInteger},
    {"Maximum number of passes to use in  multipass version", "1", nullptr, nullptr, false, 'j',
     kArgInteger},
    {"Believe the query defline", "F", nullptr, nullptr, false, 'J', kArgBoolean},
    {"X dropoff value for final gapped alignment (in bits)", "25", nullptr, nullptr, false, 'Z',
     kArgInteger},
    {"SeqAlign file ('Believe the query defline' must be TRUE)", nullptr, nullptr, nullptr, true,
     'O', kArgFileOut},
    {"Matrix", "BLOSUM62", nullptr, nullptr, false, 'M', kArgString},
    {"Number of database sequences to show one-line descriptions for (V)", "500", nullptr, nullptr,
     false, 'v', kArgInteger},
    {"Number of database sequence to show alignments for (B)", "250", nullptr, nullptr, false, 'b',
     kArgInteger},
    {"Output File for PSI-QUORL Checkpointing", nullptr, nullptr, nullptr, true, 'C', kArgFileOut},
    {"Input File for PSI-QUORL Restart", nullptr, nullptr, nullptr, true, 'R', kArgFileIn},
    {"Word size", "3", nullptr, nullptr, false, 'W', kArgInteger},
    {"Effective length of the database (use zero for the real size)", "0", nullptr, nullptr, false,
     'z', kArgReal},
    {"Number of best hits from a region to keep", "0", nullptr, nullptr, false, 'K', kArgInteger},
    {"Compute locally optimal Smith-Waterman alignments", "F", nullptr, nullptr, false, 's',
     kArgBoolean},
    {"Effective length of the search space (use zero for the real size)", "0", nullptr, nullptr,
     false, 'Y', kArgReal},
    {"program option for PHI-QUORL", "qprofile", nullptr, nullptr, false, 'p', kArgString},
    {"Hit File for PHI-QUORL", "hit_file", nullptr, nullptr, false, 'k', kArgFileIn},
    {"Produce HTML output", "F", nullptr, nullptr, false, 'T', kArgBoolean},
    {"Output File for PSI-QUORL Matrix in ASCII", nullptr, nullptr, nullptr, true, 'Q',
     kArgFileOut},
    {"Input Alignment File for PSI-QUORL Restart", nullptr, nullptr, nullptr, true, 'B',
     kArgFileIn},
    {"Restrict search of database to list of KX's", nullptr, nullptr, nullptr, true, 'l',
     kArgString},
    {"Use lower case filtering of FASTA sequence", "F", nullptr, nullptr, true, 'U', kArgBoolean},
    {"Use composition based score adjustment\n"
     "As first character:\n"
     "0 or F or f: no composition-based statistics\n"
     "2 or T or t: Composition-based score adjustment as in Bioinformatics 21:902-911, 2005, "
     "conditioned on sequence properties in round 1\n"
     "1: Composition-based statistics as in NAR  29:2994--3005, 2001\n"
     "3: Composition-based score adjustment as in Bioinformatics 21:902-911, 2005, unconditionally "
     "in round 1\n"
     "As second character, if first character is equivalent to 1, 2, or 3:\n"
     "U or u: unified p-value combining alignment p-value and compositional p-value in round 1 "
     "only\n",
     "2", nullptr, nullptr, false, 't', kArgString},
    {"ASN.1 Scoremat input of checkpoint data:\n"
     "0: no scoremat input\n"
     "1: Restart is from ASCII scoremat checkpoint file,\n"
     "2: Restart is from binary scoremat checkpoint file",
     "0", nullptr, nullptr, true, 'q', kArgInteger},
    {"ASN.1 Scoremat output of checkpoint data:\n"
     "0: no scoremat output\n"
     "1: Output is ASCII scoremat checkpoint file (requires -J),\n"
     "2: Output is binary scoremat checkpoint file (requires -J)",
     "0", nullptr, nullptr, true, 'u', kArgInteger},
    {"Cost to decline alignment (disabled when 0)", "0", nullptr, nullptr, false, 'L', kArgInteger},
};

// An inline variable is the same object in each source file, so that the whole program reads one
// table. start_program() has to fill it before the methods below give the user's values.
inline ArgTable<kProfileOptions> myargs;
using ProfileArgument = decltype(myargs)::Letter;

// Takes no notice of an entry's type. It suits those of kArgInteger, and -U, a kArgBoolean, is
// read with it too.
inline int32_t integer(ProfileArgument argument) { return myargs[argument].intvalue; }
// For entries of kArgReal, such as -h with its default of 0.002.
inline double real(ProfileArgument argument) { return myargs[argument].floatvalue; }
// For strings and file names. Null means that an option without a default was not given. The text
// stays with the table, and callers don't free it.
inline const char* text(ProfileArgument argument) { return myargs[argument].strvalue; }

// Whether the query is known by its identifier. That of a score matrix file always is.
bool believes_query();
// Whether nobody sees under which identifiers the queries are searched.
bool hides_query_ids();
// Whether none of a query's letters lie where -S and -H have words taken. Patterns need no words.
bool misses_region(int32_t query_length);

// False after a message about options that don't go together, or would write over an input.
bool check_arguments();
// The options of the engine; null after the reasons why there are none.
OwnedOptions MarvuReadQuorlOptions();

}  // namespace quorl
