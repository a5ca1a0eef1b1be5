// Gapped parameters by matrix (or reward and penalty) and gap costs, the default costs, and the
// texts that say what is supported.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "search_core/stats/gapped_tables.h"

namespace quorl {

struct Quorl_KarlinBlk;
struct Quorl_Message;

// The rows of a protein matrix, the ungapped one first; none for an unknown name. Names are
// compared without case.
std::span<const GappedParameters> Quorl_GetMatrixValues(const char* matrix);

// Default gap costs. -1 for an unknown matrix.
int16_t QUORL_GetProteinGapExistenceExtendParams(const char* matrix, int32_t* gap_open,
                                                 int32_t* gap_extend);

// 0, 1 unknown matrix, 2 unsupported costs, -1 no name. `block` may be null.
int16_t Quorl_KarlinBlkGappedLoadFromTables(Quorl_KarlinBlk* block, int32_t gap_open,
                                            int32_t gap_extend, const char* matrix);
// The same, with messages that list what is supported.
int16_t Quorl_KarlinBlkGappedCalc(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                  const char* matrix, Quorl_Message** messages);
// The texts of those messages, for a matrix or costs without parameters. `decline` is the cost of
// declining to align, where a search has one.
std::vector<std::string> QuorlKarlinReportAllowedValues(const char* matrix, int32_t gap_open,
                                                        int32_t gap_extend,
                                                        int32_t decline = kNoGaps);

// Texts for option checks; the caller frees them.
char* QUORL_PrintMatrixMessage(const char* matrix);
char* QUORL_PrintAllowedValues(const char* matrix, int32_t gap_open, int32_t gap_extend);
// The same for searches with a cost of declining to align.
char* PrintAllowedValuesMessage(const char* matrix, int32_t gap_open, int32_t gap_extend,
                                int32_t decline);

// Left as they are when the gap costs are not in the table.
void QUORL_GetAlphaBeta(const char* matrix, double* alpha, double* beta, bool gapped,
                        int32_t gap_open, int32_t gap_extend, const Quorl_KarlinBlk* ungapped);

// Nucleotides. The functions give -1 for a reward and penalty without a table.
int16_t Quorl_KarlinBlkNuclGappedCalc(Quorl_KarlinBlk* block, int32_t gap_open, int32_t gap_extend,
                                      int32_t reward, int32_t penalty,
                                      const Quorl_KarlinBlk* ungapped, bool* round_down,
                                      Quorl_Message** messages);
std::string unsupported_nucleotide_costs(int32_t reward, int32_t penalty, int32_t gap_open,
                                         int32_t gap_extend);
std::string unsupported_scores(int32_t reward, int32_t penalty);
// Replaces costs that have no statistics by the defaults.
int16_t QUORL_GetNucleotideGapExistenceExtendParams(int32_t reward, int32_t penalty,
                                                    int32_t* gap_open, int32_t* gap_extend);
bool QUORL_CheckRewardPenaltyScores(int32_t reward, int32_t penalty);
int16_t Quorl_GetNuclAlphaBeta(int32_t reward, int32_t penalty, int32_t gap_open,
                               int32_t gap_extend, const Quorl_KarlinBlk* ungapped, bool gapped,
                               double* alpha, double* beta);

}  // namespace quorl
