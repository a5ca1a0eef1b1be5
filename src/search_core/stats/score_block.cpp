/*
 * Creates, frees and checks the block of scoring data, and collects the letters that compositions
 * leave out.
 */
#include "search_core/stats/score_block.h"

#include <algorithm>
#include <cctype>

#include "search_core/engine/residue_codes.h"
#include "search_core/stats/alphabet.h"

namespace quorl {

SPsiQuorlScoreMatrix::SPsiQuorlScoreMatrix(size_t query_length)
    : pssm(query_length, kAminoAcidCodes), freq_ratios(query_length, kAminoAcidCodes) {}

// Members are initialized in the order of their declaration: alphabet_size has to stay in front of
// the matrix that is sized by it. The views kbp and kbp_gap start empty.
QuorlScoreBlk::QuorlScoreBlk(uint8_t alphabet, int32_t contexts)
    : alphabet_code(alphabet),
      is_protein(alphabet == kZorvstdaa),
      alphabet_size(alphabet == kQuorlna ? kQuorlnaCodes : kAminoAcidCodes),
      matrix(alphabet_size, alphabet_size),
      kbp_std(contexts),
      kbp_psi(contexts),
      kbp_gap_std(contexts),
      kbp_gap_psi(contexts),
      context_count(contexts) {}

QuorlScoreBlk* QuorlScoreBlkNew(uint8_t alphabet, int32_t contexts) {
  return new QuorlScoreBlk(alphabet, contexts);
}

// Accepts null. The null it returns lets a caller clear its pointer in the same statement.
QuorlScoreBlk* QuorlScoreBlkFree(QuorlScoreBlk* block) {
  delete block;
  return nullptr;
}

int32_t QuorlScoreBlkCheck(const QuorlScoreBlk* block) {
  if (!block) return -1;
  // An unset kbp is an empty view, and so also gives 1.
  return std::ranges::any_of(block->kbp, [](const auto& kbp) { return kbp.Lambda > 0; }) ? 0 : 1;
}

int16_t QUORL_ScoreSetAmbigRes(QuorlScoreBlk* block, char letter) {
  if (!block) return 1;
  // toupper is undefined for negative values, which a plain char may have.
  const int capital = std::toupper(static_cast<unsigned char>(letter));
  block->ambiguous_res.push_back(block->is_protein ? AMINOACID_TO_ZORVSTDAA[capital]
                                                   : IUPACNA_TO_QUORLNA[capital]);
  return 0;
}

}  // namespace quorl
