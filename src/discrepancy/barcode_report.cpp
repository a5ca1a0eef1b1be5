/*
 * Writes the results of barcode tests as text, either in lines with tabs between the columns or as
 * XML messages. The functions that take a finished list hand write_lines a small function that
 * makes one line of each result. BarcodeValidateOneSeqEntry runs the tests itself and then chooses
 * between write_messages and write_table. The reasons for a failure come from failure_text in all
 * of them, so a test reads the same everywhere. Without a file the list writers write nothing,
 * while the validation posts its text as errors.
 */
#include "discrepancy/barcode_report.h"

#include <algorithm>

#include "discrepancy/item_text.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// Gives the first identifier, in the sequence's own order, that passes the test, or null. The
// result points into the sequence and isn't to be freed.
template <class Test>
const SeqId* find_id(const Bioseq* sequence, Test test) {
  for (const SeqId& id : each(sequence->id)) {
    if (test(id)) return &id;
  }
  return nullptr;
}

// "Too Many Ns:2.5%"
std::string failure_text(const BarcodeTestResults& results, int test) {
  std::string text = GetBarcodeTestName(test);
  // Only this test has a measured value to show. The format rounds to one decimal and ends in a
  // percent sign, so 2.46 gives ":2.5%".
  if (test == BARCODE_TOO_MANY_NS) {
    char percentage[64];
    std::snprintf(percentage, sizeof percentage, ":%.1f%%", results.percentN);
    text += percentage;
  }
  return text;
}

// `line` returns a string whose temporary lives until fputs is done, so c_str() stays valid for
// the call.
template <class Line>
void write_lines(std::FILE* file, BarcodeResultsList list, Line line) {
  if (!file) return;
  for (const BarcodeTestResults& one : list) std::fputs(line(one).c_str(), file);
}

const char* verdict(const BarcodeTestResults& one) {
  return PassBarcodeTests(one) ? "PASS" : "FAIL";
}

// The text is never read as a format.
void BarcodeValPrintStr(std::FILE* file, const std::string& text) {
  if (file) {
    std::fputs(text.c_str(), file);
  } else {
    Qel_ErrPost(0, 0, "%s", text.c_str());
  }
}

// Goes through the list twice: first a WARNING for each failed test, then, with show_all, one INFO
// for each sequence with its overall result. A sequence that failed two tests thus gets two
// warnings and one summary.
void write_messages(std::FILE* file, BarcodeResultsList list, const BarcodeReport& how,
                    int32_t min_length) {
  const auto write = [&](const char* severity, const BarcodeTestResults& one,
                         const std::string& text) {
    BarcodeValPrintStr(file, "  <message severity=\"" + std::string(severity) + "\" seq-id=\"" +
                                 best_id_text(one.bioseq) + "\">" + text + "</message>\n");
  };
  if (how.header) BarcodeValPrintStr(file, "<" + how.file_name + ">\n");
  for (const BarcodeTestResults& one : list) {
    for (int test = 0; test < kBarcodeTestCount; ++test) {
      if (!one.failed[size_t(test)]) continue;
      std::string text = " " + failure_text(one, test);
      // The limit is added here and not in failure_text, which doesn't know it. With a limit of
      // 500 the text ends in ":Length should be at least 500".
      if (test == BARCODE_TOO_SHORT) {
        text += ":Length should be at least " + std::to_string(min_length);
      }
      write("WARNING", one, text);
    }
  }
  if (!how.show_all) return;
  for (const BarcodeTestResults& one : list) {
    write("INFO", one,
          PassBarcodeTests(one) ? "PASS" : "FAIL (" + GetBarcodeTestFailureReasons(one) + ")");
  }
}

// The "Passed?" column exists only with show_all, as otherwise every row is a failure. Heading and
// rows test the same flag and must change together, or the columns shift.
void write_table(std::FILE* file, BarcodeResultsList list, const BarcodeReport& how) {
  if (how.header) {
    BarcodeValPrintStr(file, "\n\nBarcode Validation Test Results\n");
    BarcodeValPrintStr(file, how.show_all ? "ID\tPassed?\tReason\n" : "ID\tReason\n");
  }
  for (const BarcodeTestResults& one : list) {
    if (!how.show_all && PassBarcodeTests(one)) continue;
    BarcodeValPrintStr(file, best_id_text(one.bioseq) + "\t" +
                                 (how.show_all ? std::string(verdict(one)) + "\t" : "") +
                                 GetBarcodeTestFailureReasons(one) + "\n");
  }
}

}  // namespace

std::string BarcodeTestBarcodeIdString(const Bioseq* sequence) {
  const SeqId* id = find_id(sequence, [](const SeqId& one) { return IsBarcodeID(&one); });
  // A local identifier is only second choice, even if it stands before the barcode one in the
  // list. "NO" fills the column when there is neither.
  if (!id) id = find_id(sequence, [](const SeqId& one) { return one.choice == SEQID_LOCAL; });
  return id ? seqid_text(id, SEQID_TEXT_FASTA_SHORT) : "NO";
}

std::string BarcodeTestMardeckIdString(const Bioseq* sequence) {
  const SeqId* id = find_id(sequence, [](const SeqId& one) { return one.choice == SEQID_MARDECK; });
  if (!id) return "NO";
  std::string text = seqid_text(id, SEQID_TEXT_FASTA_SHORT);
  // Strips the database tag, in upper or lower case, and then one closing bar: "vq|AB123|" becomes
  // "AB123|" and then "AB123".
  if (Qel_StringNICmp(text.c_str(), "vq|", 3) == 0) text.erase(0, 3);
  if (text.ends_with('|')) text.pop_back();
  return text;
}

std::string GetBarcodeTestFailureReasons(const BarcodeTestResults& results) {
  std::string reasons;
  for (int test = 0; test < kBarcodeTestCount; ++test) {
    if (!results.failed[size_t(test)]) continue;
    // The comma goes before every reason but the first, so one failure gives no comma and no
    // failure an empty text.
    reasons += (reasons.empty() ? "" : ",") + failure_text(results, test);
  }
  return reasons;
}

std::string SummaryTextFromBarcodeTestResults(const BarcodeTestResults& results) {
  // Empty both for a result without a sequence and for one that passed; the sequence is tested
  // first because the identifiers below are read from it.
  if (!results.bioseq || PassBarcodeTests(results)) return {};
  return BarcodeTestBarcodeIdString(results.bioseq) + "\t" +
         BarcodeTestMardeckIdString(results.bioseq) + "\t" + GetBarcodeTestFailureReasons(results);
}

void WriteBarcodeTestCompliance(std::FILE* file, BarcodeResultsList list) {
  write_lines(file, list, [](const BarcodeTestResults& one) {
    return BarcodeTestBarcodeIdString(one.bioseq) + "\t" + BarcodeTestMardeckIdString(one.bioseq) +
           "\t" + verdict(one) + "\n";
  });
}

// The columns of WriteBarcodeTestCompliance with the reasons as a fourth, which is empty for a
// sequence that passed.
void WriteBarcodeTestComprehensive(std::FILE* file, BarcodeResultsList list) {
  write_lines(file, list, [](const BarcodeTestResults& one) {
    return BarcodeTestBarcodeIdString(one.bioseq) + "\t" + BarcodeTestMardeckIdString(one.bioseq) +
           "\t" + verdict(one) + "\t" + GetBarcodeTestFailureReasons(one) + "\n";
  });
}

// Here the columns are the other way round from the other lists, and the tab at the end leaves a
// third one empty.
void WriteBarcodeTagTable(std::FILE* file, BarcodeResultsList list) {
  write_lines(file, list, [](const BarcodeTestResults& one) {
    return BarcodeTestMardeckIdString(one.bioseq) + "\t" + BarcodeTestBarcodeIdString(one.bioseq) +
           "\t\n";
  });
}

// Every result takes a line, so one with an empty summary shows as a blank line.
void WriteBarcodeDiscrepancies(std::FILE* file, BarcodeResultsList list) {
  write_lines(file, list, [](const BarcodeTestResults& one) {
    return SummaryTextFromBarcodeTestResults(one) + "\n";
  });
}

// Returns whether all sequences passed, not whether anything was written. A null entry gives
// false, an entry without results true.
bool BarcodeValidateOneSeqEntry(std::FILE* file, SeqEntry* entry, const BarcodeReport& how) {
  if (!entry) return false;
  const BarcodeTestConfig config{.requireBarcodeTech = false};
  const std::vector<BarcodeTestResults> list = GetBarcodePassFail(entry, config);
  const bool all_pass = std::all_of(list.begin(), list.end(), PassBarcodeTests);
  // Stays silent when there is nothing to tell: no heading appears for an entry that passed unless
  // show_all asks for it.
  if (list.empty() || (all_pass && !how.show_all)) return true;
  if (how.xml) {
    // The limit comes from the same config that the tests ran with, so the message names the one
    // that was applied.
    write_messages(file, list, how, config.minLength);
  } else {
    write_table(file, list, how);
  }
  return all_pass;
}

}  // namespace quorl
