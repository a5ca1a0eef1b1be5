// Small texts that all reports share: the version line, the references of the methods, the
// statistics, the databases that were searched, and the query.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

#include "objects/forward.h"

namespace quorl {

bool QuorlPrintVersionInfo(const char* program, bool html, std::FILE* file);
bool QuorlPrintVersionInfoEx(const char* program, bool html, const char* version, const char* date,
                             std::FILE* file);

// On a page, lines between tables and alignments are a block of their own.
std::string preformatted(const std::string& lines, bool html);

// Lines that are separated by "~".
bool PrintTildeSepLines(const char* text, int32_t line_length, std::FILE* file);

// The reference of each method, in lines that begin with "~". Its address is a setting: key
// "REFERENCE", "GREEDY", "COMPOSITION", "ADJUSTMENT" or "PATTERN" of section "LINKS".
std::string QuorlGetReference(bool html);
std::string QgreedyGetReference(bool html);
std::string CBStatisticsGetReference(bool html, bool first_iteration);
std::string CAdjustmentGetReference(bool html);
std::string QuorlGetPhiReference(bool html);
bool QuorlPrintReference(bool html, int32_t line_length, std::FILE* file);
bool QgreedyPrintReference(bool html, int32_t line_length, std::FILE* file);
// Only when one of the two flags is set.
bool CBStatisticsPrintReference(bool html, int32_t line_length, bool first_iteration,
                                bool later_iterations, std::FILE* file);
bool CAdjustmentPrintReference(bool html, int32_t line_length, std::FILE* file);
bool QuorlPrintPhiReference(bool html, int32_t line_length, std::FILE* file);

bool PrintKAParameters(double lambda, double k, double h, int32_t line_length, std::FILE* file,
                       bool gapped);
bool PrintKAParametersExtra(double lambda, double k, double h, double c, int32_t line_length,
                            std::FILE* file, bool gapped);

// One database of a report; a list of them is a chain.
struct TxDfDbInfo {
  TxDfDbInfo* next;
  bool is_protein;
  char *name, *definition, *date;
  int64_t total_length;  // letters
  int32_t number_seqs;
  bool subset;  // of the databases behind it in the list
};
TxDfDbInfo* TxDfDbInfoNew(TxDfDbInfo** result);
TxDfDbInfo* TxDfDbInfoDestruct(TxDfDbInfo* list);
bool PrintDbReport(const TxDfDbInfo* database, int32_t line_length, std::FILE* file,
                   bool html = false);

bool AcknowledgeQuorlQuery(Bioseq* query, int32_t line_length, std::FILE* file, bool believe_query,
                           bool html);

// While it stands, messages begin with the name of the query that they are about.
int32_t QuorlSetUserErrorString(const char* prefix, const SeqId* id, bool believe_query);
void QuorlDeleteUserErrorString(int32_t handle);

}  // namespace quorl
