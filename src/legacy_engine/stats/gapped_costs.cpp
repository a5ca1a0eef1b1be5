/*
 * Each lookup here ends in the core engine's tables, by matrix name for proteins and by reward and
 * penalty for nucleotides. Protein defaults come from one marked row of the matrix's table, which
 * also supplies the gap costs when a caller gives none. The nucleotide functions first check that
 * the exact pair has a table and give up with -1 if not. Failed calculations are worded for the
 * user here.
 */
#include "legacy_engine/stats/gapped_costs.h"

#include <strings.h>

#include <algorithm>
#include <cmath>
#include <string>

namespace quorl {
namespace {

// Names match without regard to case, and a null name matches nothing. The result points into the
// table's own rows, so callers only read it. strcasecmp reads up to a terminating zero, which the
// table names therefore need.
const GappedParameters* default_row(const char* matrix) {
  for (const ProteinGapTable& table : protein_gap_tables()) {
    if (matrix && strcasecmp(table.name.data(), matrix) == 0) {
      return &table.rows[table.older_default_row];
    }
  }
  return nullptr;
}

// Both numbers must be equal: 2 and -4 are not found through a table for 1 and -2.
bool has_table(int32_t reward, int32_t penalty) {
  return std::ranges::any_of(nucleotide_gap_tables(), [&](const NucleotideGapTable& table) {
    return table.reward == reward && table.penalty == penalty;
  });
}

}  // namespace

// The outputs are written only once the row is found, so a false return leaves them as they were.
bool QuorlKarlinGetDefaultMatrixValues(const char* matrix, int32_t* gap_open, int32_t* gap_extend,
                                       Quorl_KarlinBlk* block) {
  const GappedParameters* row = default_row(matrix ? matrix : "BLOSUM62");
  if (!row) return false;
  *gap_open = row->open;
  *gap_extend = row->extend;
  *block = {row->Lambda, row->K, std::log(row->K), row->H, 0};
  return true;
}

int16_t QuorlKarlinBlkGappedCalcEx(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                   int32_t decline, const char* matrix, QuorlErrorList* messages) {
  const int16_t status = Quorl_KarlinBlkGappedLoadFromTables(block, gap_open, gap_extend, matrix);
  // A missing name gives -1 and so no message; only the positive statuses have a list of allowed
  // values to show. Each text becomes an error of its own. `decline` plays no part in the lookup,
  // only in these texts.
  if (status > 0 && messages) {
    for (const std::string& text :
         QuorlKarlinReportAllowedValues(matrix, gap_open, gap_extend, decline)) {
      QuorlConstructErrorMessage("QuorlKarlinBlkGappedCalc", text, kQuorlError, messages);
    }
  }
  return status;
}

int16_t QuorlKarlinBlkGappedCalc(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                 const char* matrix, QuorlErrorList* messages) {
  return QuorlKarlinBlkGappedCalcEx(block, gap_open, gap_extend, kNoGaps, matrix, messages);
}

void getAlphaBeta(const char* matrix, double* alpha, double* beta, bool gapped, int32_t gap_open,
                  int32_t gap_extend) {
  const GappedParameters* standard = default_row(matrix);
  // A null matrix ends here too; it does not stand for BLOSUM62 as it does in
  // QuorlKarlinGetDefaultMatrixValues.
  if (!standard) return;
  // Both costs must be 0 for the defaults to step in. An opening cost of 0 with an extension cost
  // of 2 is looked up as given.
  if (gapped && gap_open == 0 && gap_extend == 0) {
    gap_open = standard->open;
    gap_extend = standard->extend;
  }
  QUORL_GetAlphaBeta(matrix, alpha, beta, gapped, gap_open, gap_extend, nullptr);
}

int16_t QuorlKarlinBlkNuclGappedCalc(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                     int32_t reward, int32_t penalty,
                                     const Quorl_KarlinBlk* ungapped, bool* round_down,
                                     QuorlErrorList* messages) {
  if (!has_table(reward, penalty)) {
    QuorlConstructErrorMessage("s_GetNuclValuesArray", unsupported_scores(reward, penalty),
                               kQuorlError, messages);
    return -1;
  }
  // The core engine gets no place for messages, since the one below takes that role.
  const int16_t status = Quorl_KarlinBlkNuclGappedCalc(block, gap_open, gap_extend, reward, penalty,
                                                       ungapped, round_down, nullptr);
  if (status != 0) {
    QuorlConstructErrorMessage("QuorlKarlinBlkNuclGappedCalc",
                               unsupported_nucleotide_costs(reward, penalty, gap_open, gap_extend),
                               kQuorlError, messages);
  }
  return status;
}

int16_t QuorlKarlinGetNuclAlphaBeta(int32_t reward, int32_t penalty, int32_t gap_open,
                                    int32_t gap_extend, const Quorl_KarlinBlk* ungapped,
                                    bool gapped, double* alpha, double* beta) {
  // The same check as in the calculation above, but silent: the caller learns of it only by the
  // -1, with alpha and beta untouched.
  if (!has_table(reward, penalty)) return -1;
  return Quorl_GetNuclAlphaBeta(reward, penalty, gap_open, gap_extend, ungapped, gapped, alpha,
                                beta);
}

}  // namespace quorl
