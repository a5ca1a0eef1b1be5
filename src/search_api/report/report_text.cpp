/*
 * Builds short report passages, either as strings or printed through a paragraph object. A
 * FileParagraph declared in a function receives what ff_AddString, ff_AddChar and NewContLine add
 * after it, although those calls do not name it, so it must be declared first and live until the
 * last of them. References take two steps: a Get function returns text with "~" at its line
 * breaks, and its Print partner sends that through PrintTildeSepLines. The printers return false
 * when they have no file. The two functions at the end deal with messages instead of report text
 * and share one mutex.
 */
#include "search_api/report/report_text.h"

#include <algorithm>
#include <cstring>

#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_log.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/number_text.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "runtime/threads/locks.h"
#include "runtime/version.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// "Reference", linked to the address that the setting names, if any.
std::string heading(bool html, const char* text, const char* setting) {
  if (!html) return text;
  char address[1024];
  // The empty default leaves the address empty when the key is not set; the text is then bold but
  // not a link. Plain reports have returned before this and do not read the setting.
  Qel_GetAppParam("zorv", "LINKS", setting, "", address, sizeof address);
  const std::string linked =
      *address ? "<a href=\"" + std::string(address) + "\">" + text + "</a>" : text;
  return "<b>" + linked + "</b>";
}

bool print_reference(const std::string& text, int32_t line_length, std::FILE* file) {
  return PrintTildeSepLines(text.c_str(), line_length, file);
}

QelMutex err_message_mutex;

}  // namespace

bool QuorlPrintVersionInfoEx(const char* program, bool html, const char* version, const char* date,
                             std::FILE* file) {
  if (!file) return false;
  // A null program name prints as an empty one. The name is copied because it is put in capitals
  // before printing.
  std::string name = program ? program : "";
  std::transform(name.begin(), name.end(), name.begin(), to_upper);
  fprintf(file, html ? "<b>%s %s [%s]</b>\n" : "%s %s [%s]\n", name.c_str(), version, date);
  return true;
}

bool QuorlPrintVersionInfo(const char* program, bool html, std::FILE* file) {
  return QuorlPrintVersionInfoEx(program, html, QuorlGetVersionNumber(), QuorlGetReleaseDate(),
                                 file);
}

std::string preformatted(const std::string& lines, bool html) {
  return html ? "<PRE>" + lines + "</PRE>\n" : lines;
}

// Walks the text once: "~" becomes a line break and other characters are added as they stand, so
// "a~b" gives "a" and "b" on separate lines. A "~" itself can therefore not be printed. An empty
// text is no failure.
bool PrintTildeSepLines(const char* text, int32_t line_length, std::FILE* file) {
  if (!text || !file) return false;
  FileParagraph paragraph(file, line_length);
  for (; *text; ++text) {
    if (*text == '~') {
      NewContLine();
    } else {
      ff_AddChar(*text);
    }
  }
  return true;
}

std::string QuorlGetReference(bool html) {
  return "~" + heading(html, "Reference", "REFERENCE") +
         ": Sequences are compared by word seeding with two hits on one diagonal, "
         "~gapped extension of the best of them, and the extreme-value statistics of their "
         "scores.";
}

std::string QgreedyGetReference(bool html) {
  return "~" + heading(html, "Reference", "GREEDY") +
         ": Nucleotide sequences that differ little are aligned by greedy extension.";
}

std::string CBStatisticsGetReference(bool html, bool first_iteration) {
  std::string text =
      "~" + heading(html, "Reference for composition-based statistics", "COMPOSITION");
  // This has to come before the colon that opens the rest of the text, which is why the heading
  // and the body are joined in separate steps.
  if (!first_iteration) text += " starting in round 2";
  return text +
         ":~Scores are scaled to the amino-acid composition of the two sequences that are "
         "compared.";
}

std::string CAdjustmentGetReference(bool html) {
  return "~" + heading(html, "Reference for compositional score matrix adjustment", "ADJUSTMENT") +
         ": The score matrix"
         "~is adjusted to the amino-acid compositions of the two sequences that are compared.";
}

std::string QuorlGetPhiReference(bool html) {
  return "~" + heading(html, "Reference", "PATTERN") +
         ": Alignments are seeded by the occurrences of a pattern in both sequences.";
}

bool QuorlPrintReference(bool html, int32_t line_length, std::FILE* file) {
  return print_reference(QuorlGetReference(html), line_length, file);
}

bool QgreedyPrintReference(bool html, int32_t line_length, std::FILE* file) {
  return print_reference(QgreedyGetReference(html), line_length, file);
}

bool CBStatisticsPrintReference(bool html, int32_t line_length, bool first_iteration,
                                bool later_iterations, std::FILE* file) {
  // With neither flag set nothing is printed, and the result only says whether there is a file.
  // Otherwise first_iteration alone chooses the wording.
  if (!first_iteration && !later_iterations) return file;
  return print_reference(CBStatisticsGetReference(html, first_iteration), line_length, file);
}

bool CAdjustmentPrintReference(bool html, int32_t line_length, std::FILE* file) {
  return print_reference(CAdjustmentGetReference(html), line_length, file);
}

bool QuorlPrintPhiReference(bool html, int32_t line_length, std::FILE* file) {
  return print_reference(QuorlGetPhiReference(html), line_length, file);
}

bool PrintKAParametersExtra(double lambda, double k, double h, double c, int32_t line_length,
                            std::FILE* file, bool gapped) {
  if (!file) return false;
  FileParagraph paragraph(file, line_length);
  auto add = [](double value) {
    char text[32];
    // Three significant digits in eight columns, followed by a blank. The "#" keeps trailing
    // zeros, so 0.041 is printed as 0.0410 and the values stay under their headings.
    snprintf(text, sizeof text, "%#8.3g ", value);
    ff_AddString(text);
  };
  if (gapped) {
    ff_AddString("Gapped");
    NewContLine();
  }
  // A c of exactly 0 stands for "no such parameter": both its heading here and its value below are
  // left out. PrintKAParameters relies on this.
  ff_AddString(c == 0 ? "Lambda     K      H" : "Lambda     K      H      C");
  NewContLine();
  add(lambda);
  add(k);
  add(h);
  if (c != 0) add(c);
  NewContLine();
  return true;
}

bool PrintKAParameters(double lambda, double k, double h, int32_t line_length, std::FILE* file,
                       bool gapped) {
  return PrintKAParametersExtra(lambda, k, h, 0, line_length, file, gapped);
}

// The new record is returned and, if result is given, stored there too. It is not linked to a
// list; the caller sets next to build the chain.
TxDfDbInfo* TxDfDbInfoNew(TxDfDbInfo** result) {
  auto* database = new_record<TxDfDbInfo>();
  if (result) *result = database;
  return database;
}

// Frees the whole chain with the three strings of each record, so those must be allocated memory
// that the record owns. The loop frees the record it stands on and thus needs each() to have read
// next before the body runs. The null result lets a caller clear its pointer in the same
// statement.
TxDfDbInfo* TxDfDbInfoDestruct(TxDfDbInfo* list) {
  for (TxDfDbInfo& database : each(list)) {
    Qel_MemFree(database.name);
    Qel_MemFree(database.definition);
    Qel_MemFree(database.date);
    Qel_MemFree(&database);
  }
  return nullptr;
}

bool PrintDbReport(const TxDfDbInfo* database, int32_t line_length, std::FILE* file, bool html) {
  if (!database || !file) return false;
  FileParagraph paragraph(file, line_length, 2, 2);
  const char* letters = Qel_Int8tostr(database->total_length, kCommasWhenLarge);
  const char* sequences = Qel_Ltostr(database->number_seqs, kCommasWhenLarge);
  // A subset has only its counts to show; name and date come from the databases behind it in the
  // list, which are printed by calls of their own.
  if (database->subset) {
    ff_AddString("Subset of the database(s) listed below");
    NewContLine();
    ff_AddString("   Number of letters searched: ");
    ff_AddString(letters);
    NewContLine();
    ff_AddString("   Number of sequences searched:  ");
    ff_AddString(sequences);
    NewContLine();
    return true;
  }
  ff_AddString("Database: ");
  ff_AddOutsideText(database->definition, html);
  NewContLine();
  ff_AddString("  Posted date:  ");
  ff_AddString(database->date);
  NewContLine();
  ff_AddString("Number of letters in database: ");
  ff_AddString(letters);
  NewContLine();
  ff_AddString("Number of sequences in database:  ");
  ff_AddString(sequences);
  NewContLine();
  return true;
}

bool AcknowledgeQuorlQuery(Bioseq* query, int32_t line_length, std::FILE* file, bool believe_query,
                           bool html) {
  if (!query || !file) return false;
  FileParagraph paragraph(file, line_length);
  ff_AddString(html ? "<b>Query=</b> " : "Query= ");
  // A local identifier may be one that the program made up, so it is shown only when the caller
  // believes the query's own. Other kinds are shown in either case.
  if (query->id && (query->id->choice != SEQID_LOCAL || believe_query)) {
    char id[256];
    SeqIdWrite(query->id, id, SEQID_TEXT_FASTA_LONG, sizeof id);
    // Drops the marker of local identifiers: "lcl|q1" is shown as "q1".
    ff_AddOutsideText(strncmp(id, "lcl|", 4) == 0 ? id + 4 : id, html);
    ff_AddChar(' ');
  }
  if (const char* title = BioseqGetTitle(query)) ff_AddOutsideText(title, html);
  NewContLine();
  TabToColumn(10);
  ff_AddChar('(');
  ff_AddString(Qel_Ltostr(BioseqGetLen(query), kCommasWhenLarge));
  ff_AddString(" letters)");
  NewContLine();
  return true;
}

// Puts together the start of later messages: up to 50 characters of the prefix, then a name and a
// colon if an identifier is given. The returned handle is what QuorlDeleteUserErrorString takes to
// remove the text again.
int32_t QuorlSetUserErrorString(const char* prefix, const SeqId* id, bool believe_query) {
  std::string text = std::string(prefix ? prefix : "").substr(0, 50);
  if (id) {
    Bioseq* sequence = BioseqLockById(id);
    if (believe_query) {
      // Room for 50 characters and the terminating zero.
      char name[51];
      SeqIdWrite(sequence ? sequence->id : id, name, SEQID_TEXT_FASTA_LONG, sizeof name);
      text += name;
    } else if (const char* title = BioseqGetTitle(sequence)) {
      // The first word of the title serves as the name, cut after 49 characters: "q1 sample" gives
      // "q1:". It is copied into the text while the sequence is still locked, since the title
      // belongs to the sequence.
      text += std::string(title, std::min<size_t>(strcspn(title, " "), 49));
    }
    BioseqUnlock(sequence);
    text += ":";
  }
  // Held just for the installation; the sequence was looked up and released before. Deletion takes
  // the same mutex, so the two cannot overlap.
  MutexGuard hold(err_message_mutex);
  return Qel_ErrUserInstall(text.c_str(), 0);
}

void QuorlDeleteUserErrorString(int32_t handle) {
  MutexGuard hold(err_message_mutex);
  Qel_ErrUserDelete(handle);
}

}  // namespace quorl
