// The results of barcode tests as tables and as a validation report. Without a file the report goes
// to the error log.
#pragma once

#include <cstdio>
#include <string>

#include "discrepancy/barcodes.h"

namespace quorl {

// The names of sequences: in the barcode database (else a local one), and in the sequence database.
// "NO" for none.
std::string BarcodeTestBarcodeIdString(const Bioseq* sequence);
std::string BarcodeTestMardeckIdString(const Bioseq* sequence);
// "Too Short,Too Many Ns:2.5%"; empty when none failed.
std::string GetBarcodeTestFailureReasons(const BarcodeTestResults& results);
// Both names and the reasons, with tabs between; empty when none failed.
std::string SummaryTextFromBarcodeTestResults(const BarcodeTestResults& results);

void WriteBarcodeTestCompliance(std::FILE* file, BarcodeResultsList list);     // PASS or FAIL
void WriteBarcodeTestComprehensive(std::FILE* file, BarcodeResultsList list);  // and why
void WriteBarcodeTagTable(std::FILE* file, BarcodeResultsList list);           // only the names
void WriteBarcodeDiscrepancies(std::FILE* file, BarcodeResultsList list);      // the summaries

struct BarcodeReport {
  bool show_all = false;  // also what passed
  bool xml = false;       // messages, in no document
  bool header = false;
  std::string file_name = {};  // of the record, for the header of messages
};
// Of every nucleotide. False when one failed, and without an entry.
bool BarcodeValidateOneSeqEntry(std::FILE* file, SeqEntry* entry, const BarcodeReport& how);

}  // namespace quorl
