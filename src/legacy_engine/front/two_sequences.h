// The older engine without a database: one sequence against another.
#pragma once

#include <functional>
#include <memory>

#include "legacy_engine/front/engine.h"

namespace quorl {

// Aligns two stretches and gives a chain of new alignments whose first row is the first of them.
// Without options the usual ones of the program are taken, without a program that of the options.
// `returns`, `errors` and the callback, which takes the HSPs in place of the alignments, may be
// null. With a profile the first sequence, a protein, is scored by it; see front/profile_pair.h.
SeqAlign* QuorlTwoSequencesByLoc(const SeqLoc* first, const SeqLoc* second, const char* program,
                                 QUORL_OptionsBlk* options,
                                 std::unique_ptr<QuorlOtherReturns>* returns = nullptr,
                                 QuorlErrorList* errors = nullptr,
                                 std::function<int(QuorlSearchBlk*)> results_callback = {},
                                 const QUORL_Matrix* profile = nullptr);
// Two whole sequences, which a callback knows by their accessions.
SeqAlign* QuorlTwoSequences(const Bioseq* first, const Bioseq* second, const char* program,
                            QUORL_OptionsBlk* options,
                            std::unique_ptr<QuorlOtherReturns>* returns = nullptr,
                            QuorlErrorList* errors = nullptr,
                            std::function<int(QuorlSearchBlk*)> results_callback = {});

// The same for many subjects, with a query that is set up only once: "quorln" or "quorlp", as the
// options say. E-values are those of a database as large as the query, unless the options give its
// size. Null for options that no search can have; then nothing is found.
std::unique_ptr<QuorlSearchBlk> QuorlQuerySequenceSetUp(const Bioseq* query,
                                                        QUORL_OptionsBlk* options);
// Aligns the query with the next subject. Null for no hits, and always when the query is invalid.
SeqAlign* QuorlSequencesOnTheFlyByLoc(QuorlSearchBlk* search, const SeqLoc* subject,
                                      const QUORL_OptionsBlk& options);
SeqAlign* QuorlSequencesOnTheFly(QuorlSearchBlk* search, const Bioseq* subject,
                                 const QUORL_OptionsBlk& options);
// Only searches: the hits of the subject, before they are aligned; null for none.
const QUORLResultHitlist* QuorlSequencesOnTheFlyEx(QuorlSearchBlk* search, const Bioseq* subject);

}  // namespace quorl
