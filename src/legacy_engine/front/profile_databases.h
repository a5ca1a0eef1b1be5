// Searches of profile databases, each entry of which is the matrix of a domain, with the older
// engine's options and results. The core engine does the work.
//
//   const std::unique_ptr<RPSInfo> domains = RPSInitEx("domains", true, options);
//   SeqAlign* found = RPSQuorlSearch(*domains, query, *options, nullptr, &errors);
#pragma once

#include <functional>
#include <memory>

#include "legacy_engine/core/messages.h"
#include "objects/forward.h"
#include "search_api/run_search.h"
#include "seqdb/reader.h"

namespace quorl {

class ProfileDatabase;  // search_api/profile_setup.h
struct QUORL_OptionsBlk;
struct QuorlOtherReturns;  // front/engine.h

// An open profile database, for any number of searches in any thread. As long as it is open, the
// thread that has opened it also finds the profiles' names (BioseqLockById); that thread closes it.
struct RPSInfo {
  OwnedReadDB database;  // the consensus sequences of the profiles
  std::shared_ptr<const ProfileDatabase> profiles;
  bool query_is_protein;  // else the six frames of nucleotides are searched
  ~RPSInfo();
};
// Null when there is no such database. One without its profiles ends the program with a message.
// Options, which may be null, get the matrix, the costs and the scale of the profiles.
std::unique_ptr<RPSInfo> RPSInitEx(const char* database, bool query_is_protein,
                                   QUORL_OptionsBlk* options);

// Aligns a sequence, or a stretch of a protein, with the profiles: a chain of new alignments by
// e-value, null for none. Costs and matrix are always those of the profiles. `returns` and `errors`
// may be null.
SeqAlign* RPSQuorlSearch(const RPSInfo& info, const SeqLoc* query, const QUORL_OptionsBlk& options,
                         std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors);

// The same in two steps. The first one tells, for each profile by its ordinal id, where and how
// well the query may fit it; the second one aligns the query with the profiles that are left.
ScannedSubjects RPSQuorlSearchEx(const RPSInfo& info, const SeqLoc* query,
                                 const QUORL_OptionsBlk& options, QuorlErrorList* errors);
SeqAlign* RPSQuorlSearchLight(const RPSInfo& info, const SeqLoc* query,
                              const QUORL_OptionsBlk& options, ScannedSubjects found,
                              std::unique_ptr<QuorlOtherReturns>* returns, QuorlErrorList* errors);

struct RPSBatch {
  const char* database;
  bool query_is_protein;
  bool believe_query;               // else the queries are called QUERY_0, QUERY_1 and so on
  const QUORL_OptionsBlk* options;  // with the stretch of each protein to search, and the threads
  // The next query, which is the batch's from then on, as are its lower-case stretches; null ends
  // the batch.
  std::function<SeqEntry*(SeqLoc** lower_case)> read;
  // Gets what was found for each query, in their order.
  std::function<void(const SeqAlign* alignments, const QuorlOtherReturns& returns)> take;
};
// False, after a message, when the database can't be opened or a query has no sequence.
bool RPSQuorlSearchMT(const RPSBatch& batch);

}  // namespace quorl
