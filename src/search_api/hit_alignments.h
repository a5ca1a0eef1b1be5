// The hits of a search as alignment records, which reports and callers read.
#pragma once

#include <cstdint>
#include <span>

#include "objects/forward.h"
#include "search_core/engine/program_kind.h"

namespace quorl {

struct Quorl_HSP;
struct Quorl_HSPList;
struct Quorl_HitList;
struct Quorl_HSPResults;
struct ReadDBFILE;

struct SQuorlSeqalignArray {
  int32_t num_queries;
  SeqAlign** array;  // a chain for each query, null for one without hits
};
SQuorlSeqalignArray* SQuorlSeqalignArrayNew(int32_t count);
SQuorlSeqalignArray* SQuorlSeqalignArrayFree(SQuorlSeqalignArray* array);

// Converts the results and frees them. Subjects are named by the database, or by their place in the
// list of subject locations. 0, or -1 when neither is given.
int16_t QUORL_ResultsToSeqAlign(QuorlProgramNumber program, Quorl_HSPResults** results,
                                const SeqLoc* queries, const ReadDBFILE* database,
                                const SeqLoc* subjects, bool gapped, bool out_of_frame,
                                SQuorlSeqalignArray** array_out);

// The same for hits of one query, which stay the caller's: a list for each subject.
SeqAlign* query_alignments(QuorlProgramNumber program, std::span<Quorl_HSPList* const> hits,
                           const SeqLoc* query, const ReadDBFILE* database, const SeqLoc* subjects,
                           bool gapped, bool out_of_frame);

// One gapped hit. The lengths are those of the whole sequences.
SeqAlign* QuorlHSPToSeqAlign(QuorlProgramNumber program, const Quorl_HSP* hsp,
                             const SeqId* subject_id, const SeqId* query_id, int32_t query_length,
                             int32_t subject_length);

Score* GetScoreSetFromQuorlHsp(const Quorl_HSP* hsp);
// The scores that alignments of every search have, in their order.
struct HitScores {
  int32_t score;
  int32_t linked_count;  // hits that were scored together
  double evalue;
  double bit_score;
  int32_t identities;
};
Score* new_score_set(const HitScores& scores);
// Appends a score with a name. An integer other than 0 is its value, else the real is.
Score* MakeQuorlScore(Score** chain, const char* name, double real_value, int32_t int_value);
// A copy of the identifier that alignments name a sequence with; "lcl|unknown" for none.
SeqId* GetTheSeqAlignID(const SeqId* ids);
// The same for a sequence of a database. Reports load it by this identifier, so it is the number in
// the database where the name would lead to another one. For any thread.
SeqId* GetDatabaseSeqAlignID(const ReadDBFILE* database, int32_t oid);

}  // namespace quorl
