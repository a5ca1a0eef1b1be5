// The results of a search: the best subjects with their HSPs, in an order that depends on nothing
// but the subjects: e-value, score, and the later one first among equals.
#pragma once

#include <cstdint>
#include <memory>

namespace quorl {

struct QUORLResultHitlist;
struct QUORLResultsStruct;
struct QuorlSearchBlk;

// Whether the first comes before the second among the results.
bool ranks_before(const QUORLResultHitlist& a, const QUORLResultHitlist& b);

// Puts a subject at its place, when it is good enough for one. To be called under the results lock.
void insert_result(QUORLResultsStruct* results, std::unique_ptr<QUORLResultHitlist> subject);

// The HSPs of the subject in hand as a result, which the search doesn't keep.
std::unique_ptr<QUORLResultHitlist> take_subject(QuorlSearchBlk* search);

// Moves the HSPs of the subject in hand to the results, from any thread.
void QuorlSaveCurrentHitlist(QuorlSearchBlk* search);

}  // namespace quorl
