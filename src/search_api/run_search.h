// Runs one batch of queries through the core engine: options are checked, queries masked and set
// up, the subjects searched in as many threads as the options say, and the summary is filled.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "objects/forward.h"
#include "runtime/record.h"
#include "search_core/hsp/hsp_list.h"

namespace quorl {

class ProfileDatabase;
struct QuorlSeqSrc;
struct QuorlTabularFormatData;
struct Quorl_HSPResults;
struct Quorl_PsiCheckpointLoc;
struct Quorl_SummaryReturn;
struct ReadDBFILE;
struct SQuorlOptions;
struct SQuorlSeqalignArray;
struct TxDfDbInfo;

// 0, or the first status other than 0; messages stand in the summary. The checkpoint, the masks,
// the tabular output and the mask output may be null. With tabular output there are no results.
int16_t Quorl_RunSearch(const SeqLoc* queries, const Quorl_PsiCheckpointLoc* checkpoint,
                        const QuorlSeqSrc* source, const ValNode* masks,
                        const SQuorlOptions* options, QuorlTabularFormatData* tabular,
                        Quorl_HSPResults** results_out, ValNode** masks_out,
                        Quorl_SummaryReturn* summary);

// The same against a database, with alignment records as the result.
int16_t Quorl_DatabaseSearch(const SeqLoc* queries, const Quorl_PsiCheckpointLoc* checkpoint,
                             const char* database, const ValNode* masks,
                             const SQuorlOptions* options, QuorlTabularFormatData* tabular,
                             SQuorlSeqalignArray** aligns_out, ValNode** masks_out,
                             Quorl_SummaryReturn* summary);

// Against sequences that are no database: a location for each subject. Each is searched with
// statistics of its own.
int16_t Quorl_TwoSeqLocSetsAdvanced(const SeqLoc* queries, const SeqLoc* subjects,
                                    const ValNode* masks, const SQuorlOptions* options,
                                    QuorlTabularFormatData* tabular,
                                    SQuorlSeqalignArray** aligns_out, ValNode** masks_out,
                                    Quorl_SummaryReturn* summary);

// What the way through a database finds, subject by subject: HSPs with e-values that are not
// aligned yet.
using ScannedSubjects = std::vector<Owned<Quorl_HSPList, Quorl_HSPListFree>>;

// A search of a database in its steps, each after the one before has given 0. The search and the
// table of the queries' words ask for no records, so that other threads can make them while other
// batches are prepared and reported.
class DatabaseSearch {
 public:
  // All but the database must live as long as the search. The profiles of a profile database are
  // opened when they are not given.
  DatabaseSearch(const SeqLoc* queries, const ReadDBFILE* database, const SQuorlOptions* options,
                 Quorl_SummaryReturn* summary,
                 std::shared_ptr<const ProfileDatabase> profiles = nullptr);
  ~DatabaseSearch();

  int16_t prepare(const ValNode* masks, const Quorl_PsiCheckpointLoc* checkpoint,
                  ValNode** masks_out);
  // Lets the other search, of the same database and options, take part in this one's way through
  // the database, which takes less time than two. Both are prepared. False when it is of no use,
  // which the other function tells beforehand.
  bool join(DatabaseSearch& other);
  bool can_join() const;
  // Goes that way, before this and the other searches are searched, at the same time or one by one.
  int16_t search_joined();
  int16_t build_lookup_table();  // a step that may be left out: the search does it, too
  // The bytes that a table of long protein words takes while it is built; 0 for other tables.
  size_t lookup_table_size() const;
  int16_t search(QuorlTabularFormatData* tabular);
  // The search in two steps, between which the caller may leave subjects out.
  int16_t scan(ScannedSubjects* found);
  int16_t align(ScannedSubjects found);
  // The profiles of a profile database, by their ordinal ids, whose hits had to be left out because
  // their scores mean nothing for the query's letters.
  std::span<const int32_t> unscorable_profiles() const;
  int16_t make_alignments(SQuorlSeqalignArray** aligns_out);

  // Or subject after subject, also from several threads: how many a query has hits in, and the
  // alignments of some of them as a chain that is the caller's. Each can be taken once.
  int32_t subject_count(int32_t query_number) const;
  SeqAlign* take_alignments(int32_t query_number, const SeqLoc* query, int32_t first,
                            int32_t count);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// The database as report footers show it; the caller frees the record.
TxDfDbInfo* Quorl_GetDbInfo(const ReadDBFILE* database);

}  // namespace quorl
