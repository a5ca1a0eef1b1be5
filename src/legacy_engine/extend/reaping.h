// E-values of single HSPs, and the removal of HSPs that are not significant.
#pragma once

namespace quorl {

struct QUORL_HSP;
struct QuorlSearchBlk;

// Makes the scores of the subject in hand even where the search's statistics hold for such only.
void s_RoundDownOddScores(QuorlSearchBlk* search);

// Gives each HSP of the subject in hand the e-value of its own score.
void QuorlGetNonSumStatsEvalue(QuorlSearchBlk* search);
// The same for one. In a greedy search it also gets the context in which it lies.
void set_single_evalue(const QuorlSearchBlk& search, QUORL_HSP* hsp);

// Drops the HSPs above the search's e-value. A subject that keeps any counts as one with hits.
void QuorlReapHitlistByEvalue(QuorlSearchBlk* search);
// The same when the subject has been counted and its HSPs have changed since.
void reap_again(QuorlSearchBlk* search);

}  // namespace quorl
