/*
 * Looks up a query's kx number in lists that are read once, at construction, and turns a match
 * into a suffix for the filter string.
 */
#include "legacy_engine/greedy/organism_repeats.h"

#include "objects/ids/seqid.h"
#include "seqdb/db_search_path.h"
#include "seqdb/int_list.h"
#include "seqdb/kx_list_file.h"

namespace quorl {

namespace {

std::shared_ptr<const Int4List> read_list(const char* name) {
  const std::string path = FindQuorlDBFile(name);
  if (path.empty()) return nullptr;
  std::shared_ptr<Int4List> list = Int4ListReadFromFile(path);
  if (list) Int4ListMakeUnique(list.get());
  return list;
}

// A list that was not found is a null pointer and counts as empty.
bool FindKxInKxList(const std::shared_ptr<const Int4List>& list, int32_t kx) {
  return list && Int4ListBSearch(list.get(), kx) >= 0;
}

}  // namespace

OrganismRepeats::OrganismRepeats()
    : human_(read_list("Homo_sapiens.n.kxl")),
      mouse_(read_list("Mus_musculus.n.kxl")),
      rat_(read_list("Rattus_norvegicus.n.kxl")) {}

std::string OrganismRepeats::filter_of(const SeqId* query) const {
  const int32_t kx = kx_number(query);
  if (kx == 0) return "";
  // The human list goes first; a number found there is not looked up among the rodents.
  if (FindKxInKxList(human_, kx)) return ";R";
  return FindKxInKxList(mouse_, kx) || FindKxInKxList(rat_, kx) ? ";R -d rodents.lib" : "";
}

}  // namespace quorl
