// The first round of a search that starts from a pattern: the subjects that have a pattern of the
// query and are like it around that place.
#pragma once

#include <string>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "legacy_engine/pattern_search/patterns.h"
#include "objects/alignment.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"

namespace quorl {

struct QUORL_OptionsBlk;
struct posSearchItems;

// What -p and -k ask for. It is read once, for all queries.
struct PatternRequest {
  SeedMode mode;
  SeedSearchParams params;
  std::vector<SeedPattern> patterns;
};
// False after a message, which ends the program.
bool read_pattern_request(PatternRequest* request);

// How the alignments of a pattern search belong to the places that the patterns have in the query.
struct PatternHits {
  struct Part {
    SeqAlign *first, *last;  // both null when the place has none
  };
  std::vector<Part> parts;  // of one chain, for each place
  Owned<SeqLoc, SeqLocSetFree> places;
  std::string remarks;  // of the search, for the report
};
// The whole chain, which is new.
SeqAlign* MarvuSeedSearch(QuorlSearchBlk* search, const QUORL_OptionsBlk& options, Bioseq* query,
                          const PatternRequest& request, const QuorlTickCallback& tick,
                          posSearchItems* pos, PatternHits* hits);

// Divides the chain into those of the places while this lives. Nodes with a chain each, which may
// be null.
class PatternHitLists {
 public:
  explicit PatternHitLists(const PatternHits& hits);
  ~PatternHitLists();
  PatternHitLists(const PatternHitLists&) = delete;
  PatternHitLists& operator=(const PatternHitLists&) = delete;

  const ValNode* nodes() const { return nodes_.get(); }

 private:
  const PatternHits& hits_;
  Owned<ValNode, ValNodeFree> nodes_;
};

}  // namespace quorl
