/*
 * Finds measured gapped statistics in constant tables and hands them out as parameter blocks,
 * default costs, alpha and beta, or texts that list what is supported. Protein lookups go from a
 * matrix name to its table and then to the row with the same two gap costs. Nucleotide lookups
 * reduce reward and penalty to lowest terms and build a scaled copy of the table, which lives only
 * as long as the calling function. Failed lookups come back as a null, an empty result or a
 * status, from which callers make messages, defaults or ungapped values.
 */
#include "search_core/stats/gapped_params.h"

#include <strings.h>

#include <algorithm>
#include <cmath>
#include <optional>
#include <string>
#include <vector>

#include "search_core/engine/memory.h"
#include "search_core/engine/messages.h"
#include "search_core/engine/numeric.h"
#include "search_core/stats/karlin.h"

namespace quorl {
namespace {

// Compares without case and gives null for a null name. The table's name is read as a C string, so
// it has to end in a zero byte, which a string_view alone does not promise.
const ProteinGapTable* find_matrix(const char* matrix) {
  for (const ProteinGapTable& table : protein_gap_tables()) {
    if (matrix && strcasecmp(table.name.data(), matrix) == 0) return &table;
  }
  return nullptr;
}

const GappedParameters* find_costs(std::span<const GappedParameters> rows, int32_t gap_open,
                                   int32_t gap_extend) {
  for (const GappedParameters& row : rows) {
    if (row.open == gap_open && row.extend == gap_extend) return &row;
  }
  return nullptr;
}

void set_parameters(Quorl_KarlinBlk* block, const GappedParameters& row) {
  block->Lambda = row.Lambda;
  block->K = row.K;
  block->logK = std::log(row.K);
  block->H = row.H;
}

void write_error(Quorl_Message** messages, const std::string& text) {
  Quorl_MessageWrite(messages, kMessageError, -1, text.c_str());
}

std::string pair_text(int32_t first, int32_t second) {
  return std::to_string(first) + " and " + std::to_string(second);
}

std::string unsupported_costs(const char* matrix, int32_t gap_open, int32_t gap_extend,
                              int32_t decline) {
  const std::string costs =
      decline == kNoGaps
          ? "Gap existence and extension values of " + pair_text(gap_open, gap_extend)
          : "Gap existence, extension and decline-to-align values of " + std::to_string(gap_open) +
                ", " + pair_text(gap_extend, decline);
  return costs + " not supported for " + matrix;
}

// The table of a reward and penalty, scaled up by their common divisor.
struct NucleotideParameters {
  std::vector<GappedParameters> rows;  // gapped
  std::optional<GappedParameters> ungapped;
  int32_t default_open, default_extend;
  bool round_down;

  // The parameters of these gap costs, 0 and 0 asking for the ungapped ones where there are any.
  const GappedParameters* find(int32_t gap_open, int32_t gap_extend) const {
    // The result points into this object, which must outlive it. Without an ungapped row, 0 and 0
    // find nothing, because no such row is left in `rows`.
    if (gap_open == 0 && gap_extend == 0 && ungapped) return &*ungapped;
    return find_costs(rows, gap_open, gap_extend);
  }
};

// Multiplying reward, penalty and gap costs by one factor changes no ranking of alignments, so a
// table in lowest terms serves its multiples too. For 4 and -6 the divisor is 2 and the table of 2
// and -3 is sought; a row with costs 5 and 2 becomes 10 and 4, and its Lambda is halved so that
// Lambda times score stays the same.
std::optional<NucleotideParameters> s_GetNuclValuesArray(int32_t reward, int32_t penalty) {
  const int32_t divisor = QUORL_Gcd(reward, penalty);
  if (divisor > 1) {
    reward /= divisor;
    penalty /= divisor;
  }
  for (const NucleotideGapTable& table : nucleotide_gap_tables()) {
    if (table.reward != reward || table.penalty != penalty) continue;
    NucleotideParameters params{
        {}, {}, table.default_open * divisor, table.default_extend * divisor, table.round_down};
    // Copies each row, since the tables are shared and must stay in lowest terms. K, H and beta
    // are left alone; alpha shrinks with Lambda, as it is Lambda / H where there are no gaps.
    for (GappedParameters row : table.rows) {
      const bool is_ungapped = row.open == 0 && row.extend == 0;
      row.open *= divisor;
      row.extend *= divisor;
      row.Lambda /= divisor;
      row.alpha /= divisor;
      // Kept apart so that the ungapped parameters are found only for costs of 0 and 0 and are not
      // listed among the supported gap costs.
      if (is_ungapped) {
        params.ungapped = row;
      } else {
        params.rows.push_back(row);
      }
    }
    return params;
  }
  return std::nullopt;
}

// Measured for these two pairs as they stand, not for their multiples.
double s_GetUngappedBeta(int32_t reward, int32_t penalty) {
  const bool measured = (reward == 1 && penalty == -1) || (reward == 2 && penalty == -3);
  return measured ? -2 : 0;
}

}  // namespace

std::span<const GappedParameters> Quorl_GetMatrixValues(const char* matrix) {
  const ProteinGapTable* table = find_matrix(matrix);
  return table ? table->rows : std::span<const GappedParameters>();
}

int16_t QUORL_GetProteinGapExistenceExtendParams(const char* matrix, int32_t* gap_open,
                                                 int32_t* gap_extend) {
  const ProteinGapTable* table = find_matrix(matrix);
  if (!table) return -1;
  *gap_open = table->rows[table->default_row].open;
  *gap_extend = table->rows[table->default_row].extend;
  return 0;
}

int16_t Quorl_KarlinBlkGappedLoadFromTables(Quorl_KarlinBlk* block, int32_t gap_open,
                                            int32_t gap_extend, const char* matrix) {
  // Tested first because find_matrix gives null for a missing name as well, and the two need
  // different codes: only a status above 0 leads to messages.
  if (!matrix) return -1;
  const ProteinGapTable* table = find_matrix(matrix);
  if (!table) return 1;
  // The ungapped row takes part, so costs of kNoGaps and kNoGaps load the ungapped parameters.
  const GappedParameters* row = find_costs(table->rows, gap_open, gap_extend);
  if (!row) return 2;
  if (block) set_parameters(block, *row);
  return 0;
}

std::vector<std::string> QuorlKarlinReportAllowedValues(const char* matrix, int32_t gap_open,
                                                        int32_t gap_extend, int32_t decline) {
  std::vector<std::string> texts;
  if (!find_matrix(matrix)) {
    texts.push_back(std::string(matrix) + " is not a supported matrix");
    for (const ProteinGapTable& table : protein_gap_tables()) {
      texts.push_back(std::string(table.name) + " is a supported matrix");
    }
    return texts;
  }
  texts.push_back(unsupported_costs(matrix, gap_open, gap_extend, decline));
  for (const GappedParameters& row : Quorl_GetMatrixValues(matrix)) {
    texts.push_back("Gap existence and extension values of " + pair_text(row.open, row.extend) +
                    " are supported");
  }
  return texts;
}

int16_t Quorl_KarlinBlkGappedCalc(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                  const char* matrix, Quorl_Message** messages) {
  const int16_t status = Quorl_KarlinBlkGappedLoadFromTables(block, gap_open, gap_extend, matrix);
  // A status of -1 means a null name, from which no text could be made.
  if (messages && status > 0) {
    for (const std::string& text : QuorlKarlinReportAllowedValues(matrix, gap_open, gap_extend)) {
      write_error(messages, text);
    }
  }
  return status;
}

char* QUORL_PrintMatrixMessage(const char* matrix) {
  std::string text = std::string(matrix) + " is not a supported matrix, supported matrices are:\n";
  for (const ProteinGapTable& table : protein_gap_tables()) text.append(table.name).append(" \n");
  return core_text(text.c_str());
}

char* QUORL_PrintAllowedValues(const char* matrix, int32_t gap_open, int32_t gap_extend) {
  return PrintAllowedValuesMessage(matrix, gap_open, gap_extend, kNoGaps);
}

char* PrintAllowedValuesMessage(const char* matrix, int32_t gap_open, int32_t gap_extend,
                                int32_t decline) {
  std::string text = unsupported_costs(matrix, gap_open, gap_extend, decline) +
                     (decline == kNoGaps ? "\n" : "\n ") + "supported values are:\n";
  for (const GappedParameters& row : Quorl_GetMatrixValues(matrix)) {
    text += std::to_string(row.open) + ", " + std::to_string(row.extend) + "\n";
  }
  return core_text(text.c_str());
}

// A gapped search with costs 0 and 0 takes the default row, one with other costs the row that
// matches them, and an ungapped search the first row. `ungapped` is read only in an ungapped
// search whose matrix has no table; alpha is then Lambda / H and beta 0.
void QUORL_GetAlphaBeta(const char* matrix, double* alpha, double* beta, bool gapped,
                        int32_t gap_open, int32_t gap_extend, const Quorl_KarlinBlk* ungapped) {
  const ProteinGapTable* table = find_matrix(matrix);
  const GappedParameters* row = nullptr;
  if (gapped) {
    if (table && gap_open == 0 && gap_extend == 0) {
      row = &table->rows[table->default_row];
    } else if (table) {
      // Skips the ungapped row, so that a gapped search with costs of kNoGaps finds nothing
      // instead of ungapped values.
      row = find_costs(table->rows.subspan(1), gap_open, gap_extend);
    }
    if (!row) return;
  } else if (table) {
    row = &table->rows.front();
  }
  *alpha = row ? row->alpha : ungapped->Lambda / ungapped->H;
  *beta = row ? row->beta : 0;
}

std::string unsupported_scores(int32_t reward, int32_t penalty) {
  return "Substitution scores " + pair_text(reward, penalty) + " are not supported";
}

std::string unsupported_nucleotide_costs(int32_t reward, int32_t penalty, int32_t gap_open,
                                         int32_t gap_extend) {
  const auto params = s_GetNuclValuesArray(reward, penalty);
  if (!params) {
    // At least 1, as the pair is divided by it. The text names the pair in lowest terms, the form
    // in which tables are sought.
    const int32_t divisor = std::max(1, QUORL_Gcd(reward, penalty));
    return unsupported_scores(reward / divisor, penalty / divisor);
  }
  const std::string defaults = pair_text(params->default_open, params->default_extend);
  std::string text = "Gap existence and extension values " + pair_text(gap_open, gap_extend) +
                     " are not supported for substitution scores " + pair_text(reward, penalty) +
                     "\n";
  const char* supported = " are supported existence and extension values\n";
  for (const GappedParameters& row : params->rows) {
    text += pair_text(row.open, row.extend) + supported;
  }
  // Added apart from the rows because the defaults need no row: from there on the ungapped
  // parameters serve.
  text += defaults + supported;
  text += "Any values more stringent than " + defaults + " are supported\n";
  return text;
}

// Gives 0 on success, 1 for unsupported costs and -1 for a pair without a table. `round_down` is
// set whenever there is a table, even if the costs then fail, while `block` changes only on
// success.
int16_t Quorl_KarlinBlkNuclGappedCalc(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                      int32_t reward, int32_t penalty,
                                      const Quorl_KarlinBlk* ungapped, bool* round_down,
                                      Quorl_Message** messages) {
  const auto params = s_GetNuclValuesArray(reward, penalty);
  if (params) {
    *round_down = params->round_down;
    // Comes before the test against the defaults, so that measured values win for costs that pass
    // both.
    if (const GappedParameters* row = params->find(gap_open, gap_extend)) {
      set_parameters(block, *row);
      return 0;
    }
    // Gaps that cost this much are so rare that the ungapped parameters hold.
    if (gap_open >= params->default_open && gap_extend >= params->default_extend) {
      *block = *ungapped;
      return 0;
    }
  }
  if (messages) {
    write_error(messages, unsupported_nucleotide_costs(reward, penalty, gap_open, gap_extend));
  }
  return params ? 1 : -1;
}

int16_t QUORL_GetNucleotideGapExistenceExtendParams(int32_t reward, int32_t penalty,
                                                    int32_t* gap_open, int32_t* gap_extend) {
  const auto params = s_GetNuclValuesArray(reward, penalty);
  if (!params) return -1;
  // One cost below its default is enough. With defaults of 5 and 2, costs of 6 and 1 need a row or
  // both are replaced, while 6 and 3 stay, since the ungapped parameters serve them.
  const bool below_default =
      *gap_open < params->default_open || *gap_extend < params->default_extend;
  if (below_default && !params->find(*gap_open, *gap_extend)) {
    *gap_open = params->default_open;
    *gap_extend = params->default_extend;
  }
  return 0;
}

bool QUORL_CheckRewardPenaltyScores(int32_t reward, int32_t penalty) {
  return s_GetNuclValuesArray(reward, penalty).has_value();
}

int16_t Quorl_GetNuclAlphaBeta(int32_t reward, int32_t penalty, int32_t gap_open,
                               int32_t gap_extend, const Quorl_KarlinBlk* ungapped, bool gapped,
                               double* alpha, double* beta) {
  const auto params = s_GetNuclValuesArray(reward, penalty);
  if (!params) return -1;
  // Null for an ungapped search and also for gapped costs without a row; both then take alpha from
  // the ungapped block, which must be given.
  const GappedParameters* row = gapped ? params->find(gap_open, gap_extend) : nullptr;
  *alpha = row ? row->alpha : ungapped->Lambda / ungapped->H;
  *beta = row ? row->beta : s_GetUngappedBeta(reward, penalty);
  return 0;
}

}  // namespace quorl
