// Finds where a greedy search begins its extensions: exact matches of the word size, or two words
// close to each other on a diagonal.
#pragma once

namespace quorl {

struct QuorlSearchBlk;

// Saves the HSPs of the subject in hand in the search's hit list.
void QgreedyWordFinder(QuorlSearchBlk* search);

}  // namespace quorl
