// Searches all sequences of a database against each other, links those that are alike enough, and
// writes every pair of neighbours to their file, if there is one.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <vector>

#include "apps/qcluster/clusters.h"
#include "apps/qcluster/recluster.h"
#include "seqdb/reader.h"

namespace quorl {

struct QUORL_HSP;
struct QUORL_OptionsBlk;
struct QuorlSearchBlk;

struct NeighbourSearch {
  const ReadDBFILE* database;
  const QUORL_OptionsBlk& options;
  const SequenceList& sequences;
  const ClusterParameters wanted;
  Clusters& clusters;
  std::FILE* neighbour_file;  // null: links are enough
  std::FILE* progress;        // null: silence

  // Links a pair that passes the thresholds, from any thread, and keeps it for the file.
  void add(const Neighbours& pair, std::vector<Neighbours>* pairs) const;
};

// Both give false, after a message, when a sequence can't be searched.
bool search_proteins(const NeighbourSearch& search, const StoredPairs& stored);
bool search_nucleotides(const NeighbourSearch& search);

// The pair that an HSP of the subject in hand makes with a query, but for its identity.
Neighbours neighbours_of(const QuorlSearchBlk& search, const QUORL_HSP& hsp, int32_t query);

// Calls search(0) ... search(count - 1) from several threads, and report(i) in that order, one at a
// time, as soon as it can. Ends with false when a report does.
bool search_in_order(int32_t threads, size_t count, const std::function<void(size_t)>& search,
                     const std::function<bool(size_t)>& report);

}  // namespace quorl
