/*
 * Holds the help texts of the three profile library programs and a reference text, and prints them
 * to a file the caller has opened. A program's name is looked up in a small table, and the text
 * found goes to PrintTildeSepLines, which breaks it at the tildes and to the line length asked
 * for. All texts are constants, so the functions share no changing state and can be called in any
 * order.
 */
#include "legacy_engine/profile_library/help_texts.h"

#include <string_view>

#include "search_api/report/report_text.h"

namespace quorl {
namespace {

// Lines are separated by "~".
constexpr char kMtxbuildHelp[] =
    "mtxbuild is the first profile preprocessor in the PROFSCAN software package.~"
    "mtxbuild  converts a collection of byte-encoded profiles, created by the -C option of "
    "PSI-Quorl, into portable ASCII form.~"
    "Prepare the following files: ~"
    "i. a collection of PSI-Quorl-generated profiles with arbitrary   names and suffix .chk  ~"
    "ii. a collection of master sequences, associated with the profiles, each in a separate file "
    "with arbitrary name and a 3 character suffix starting with c~"
    "iii. a list of profile file names, one per line, named <database_name>.pn~"
    "iv. a list of master sequence file names, one per line, in the same order as a list of "
    "profile names, named <database_name>.sn~"
    "The following files will be created:~"
    "i. a collection of ASCII files, corresponding to each of the original profiles, named  "
    "<profile_name>.mtx~"
    "ii. a list of ASCII matrix files, named <database_name>.mn~"
    "iii. an ASCII file with auxiliary information, named <database_name>.aux~"
    "For the list of arguments to mtxbuild enter mtxbuild -";
// Its inputs .mtx, .mn and .aux are the outputs that the mtxbuild text lists, so a change of an
// ending has to be made in both. Adjacent literals are joined without a separator: a blank between
// words must stand inside the quotes, and only "~" starts a new line.
constexpr char kMtxprepHelp[] =
    "mtxprep is the second profile preprocessor in the PROFSCAN software package.~"
    "mtxprep converts ASCII matrices, produced by the primary preprocessor, mtxbuild into a "
    "database that can be read into memory quickly~"
    "Prepare the following files:~"
    "i. a collection of ASCII files, correspondingto each of the original profiles, named "
    "<profile_name>.mtx (created by mtxbuild)~"
    "ii. a collection of profile master sequences, associated with the profiles, each in a "
    "separate file with arbitrary name and a 3-charecter suffix starting with c~"
    "iii. a list of ASCII_matrix files, named <database_name>.mn  (created by mtxbuild)~"
    "iv. a list of master sequence file names, one per  line, in the same order as a list of "
    "matrix names, named <database_name>.sn;~"
    "v. ASCII file with auxiliary information, named  <database_name>.aux (created by mtxbuild)~"
    "The files input to mtxprepices are in ASCII format and thus portable between machines with "
    "different encodings for machine-readable files~"
    "The following file will be created:~"
    "i. a huge binary file, containing all profile matrices, named <database_name>.mat";
constexpr char kProfscanHelp[] =
    "profscan is the main program in the PROFSCAN software package.~"
    "profscan searches for matches between a query sequence and a library of score matrices, "
    "prepared by mtxbuild and mtxprep.~"
    "profscan produces Quorl-formatted output~"
    "Before you start searching, check that in the directory with the library you have the "
    "following files.~"
    "If the library has K matrices, you should have:~"
    "K files with names ending in .mtx~"
    "K files with names ending in a 3-letter extension starting with c~"
    "1 file with name ending in .sn~"
    "1 file with name ending in .aux~"
    "1 file with name ending in .mn~"
    "1 file with name ending in .mat";

struct Help {
  // A string_view, so that comparing it with the caller's name compares letters and not addresses.
  std::string_view program;
  const char* text;
};
constexpr Help kHelps[] = {
    {"mtxbuild", kMtxbuildHelp}, {"mtxprep", kMtxprepHelp}, {"profscan", kProfscanHelp}};

// Must remain the exact beginning of kReference, because only its length is used to skip the
// heading there.
constexpr std::string_view kReferenceHeading = "Reference: ~";
constexpr std::string_view kReference =
    "Reference: ~The query is aligned with every position-specific matrix of a library. "
    "~Their scores are fitted to the composition of the query before they are judged.";

}  // namespace

// The first argument has no effect: the text is the same with and without HTML. `program` must be
// a zero-terminated string, as its length is taken for the comparison.
bool PROFSCANPrintHelp(bool, int32_t line_length, const char* program, std::FILE* file) {
  if (!file) return false;
  for (const Help& help : kHelps) {
    // The name must match in full and in case; "Profscan" finds nothing.
    if (help.program == program) return PrintTildeSepLines(help.text, line_length, file);
  }
  // An unknown name prints nothing and still counts as success; false is left for a missing file
  // or what the printing reports.
  return true;
}

bool PROFSCANPrintReference(bool html, int32_t line_length, std::FILE* file) {
  // For HTML the 12 characters of "Reference: ~" are skipped, so the output begins with "The query
  // is aligned".
  const size_t start = html ? kReferenceHeading.size() : 0;
  // A pointer into the view can serve as a C string here because the view covers a whole literal,
  // whose closing zero follows the last character.
  return PrintTildeSepLines(kReference.data() + start, line_length, file);
}

}  // namespace quorl
