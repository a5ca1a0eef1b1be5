// DNA barcodes: short sequences by which species are told apart. Tests of what such records must
// have, and the marks that they get or lose.
#pragma once

#include <array>
#include <cstdio>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "discrepancy/test_table.h"

namespace quorl {

enum BarcodeTest {
  BARCODE_TOO_SHORT,
  BARCODE_NO_PRIMERS,  // forward and reverse
  BARCODE_NO_COUNTRY,
  BARCODE_NO_VOUCHER,  // of a specimen, a culture or other material
  BARCODE_TOO_MANY_NS,
  kBarcodeTestCount
};
const char* GetBarcodeTestName(int test);                         // null for none
int GetBarcodeTestNumFromBarcodeTestName(std::string_view name);  // kBarcodeTestCount for none

struct BarcodeTestConfig {
  std::array<bool, kBarcodeTestCount> testEnabled = {true, true, true, true, true};
  int32_t minLength = 500;
  float maxPercentN = 1;
  bool requireBarcodeTech = true;  // only sequences that are marked as barcodes
};

struct BarcodeTestResults {
  Bioseq* bioseq = nullptr;
  std::array<bool, kBarcodeTestCount> failed = {};
  float percentN = 0;  // only if it was tested
};
bool PassBarcodeTests(const BarcodeTestResults& results);

// What the tests ask of a source.
bool HasForwardAndReversePrimers(const BioSource* source);
bool HasCountry(const BioSource* source);
bool HasVoucher(const BioSource* source);
// Does no source of the sequence have it? False also for a sequence that isn't tested.
bool BarcodeBioSourceTest(Bioseq* sequence, bool (*has)(const BioSource*),
                          bool require_barcode_tech);

// None for a protein, and for a sequence without the mark that the configuration requires.
std::optional<BarcodeTestResults> BarcodeTestResultsForBioseq(Bioseq* sequence,
                                                              const BarcodeTestConfig& config = {});
// Of all nucleotides that are tested, or only of those that fail.
std::vector<BarcodeTestResults> GetBarcodePassFail(SeqEntry* entry,
                                                   const BarcodeTestConfig& config = {});
std::vector<BarcodeTestResults> GetBarcodeFailedAccessionList(SeqEntry* entry,
                                                              const BarcodeTestConfig& config = {});
ItemList GetBarcodeDiscrepancies(Entries entries, const BarcodeTestConfig& config);

bool IsBarcodeID(const SeqId* id);  // of the barcode database
bool HasBARCODETech(Bioseq* sequence);

// Marks that say that a sequence is a barcode. Removing tells whether there was one. For each
// sequence that changed, the file (which may be null) gets its summary.
void ApplyBarcodeTechToBioseq(Bioseq* sequence);
bool RemoveBarcodeTechFromBioseq(Bioseq* sequence);
void ApplyBarcodeKeywordToBioseq(Bioseq* sequence);
bool RemoveBarcodeKeywordFromBioseq(Bioseq* sequence);
using BarcodeResultsList = std::span<const BarcodeTestResults>;
void ApplyBarcodeTech(std::FILE* file, BarcodeResultsList list);
void RemoveBarcodeTech(std::FILE* file, BarcodeResultsList list);
void ApplyBarcodeKeywords(std::FILE* file, BarcodeResultsList list);
void RemoveBarcodeKeywords(std::FILE* file, BarcodeResultsList list);

// A number from 1 on as digits, else the text; empty when there is none.
std::string StringFromObjectID(const ObjectId* id);
// Gives a source a cross-reference to a record of the barcode database, unless it has that one.
void ApplyBarcodeDbxrefToBioSource(BioSource* source, const ObjectId* id);
// The source of the sequence, one for each of its barcode identifiers.
void ApplyBarcodeDbxrefsToBioseq(Bioseq* sequence);

}  // namespace quorl
