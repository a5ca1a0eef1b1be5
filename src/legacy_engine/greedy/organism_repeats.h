// Searches for near relatives mask the repeats of the query's organism, which lists of kx numbers
// tell: one for man, one for the mouse and one for the rat, beside the databases.
#pragma once

#include <memory>
#include <string>

#include "objects/forward.h"

namespace quorl {

struct Int4List;

class OrganismRepeats {
 public:
  OrganismRepeats();  // reads the lists; one that isn't there has no members

  // What the filter of a query gets at its end (see front/query_filter.h); "" for most organisms.
  std::string filter_of(const SeqId* query) const;

 private:
  std::shared_ptr<const Int4List> human_, mouse_, rat_;
};

}  // namespace quorl
