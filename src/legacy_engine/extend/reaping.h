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

// Drops the HSPs above the search's e-value. A subject counts as one with hits while it has any to
// report.
void QuorlReapHitlistByEvalue(QuorlSearchBlk* search);
// The same for HSPs that no later stage will change: leaves those to report.
void reap_unreported(QuorlSearchBlk* search);

}  // namespace quorl
