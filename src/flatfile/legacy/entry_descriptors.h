// What descriptors say of an entry, and its dates.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "flatfile/items.h"
#include "flatfile/legacy/entries.h"

namespace quorl {

void load_descriptors(VQEntry& entry);  // once, before any of the others

// The descriptor of a kind (DESCR_...) that is nearest to the sequence, and there the last one.
const DescrStruct* GatherDescrByChoice(const VQEntry& entry, uint8_t kind);  // or null
template <class T>
FoundItem<const T> nearest_descriptor(const VQEntry& entry, uint8_t kind) {
  const DescrStruct* found = GatherDescrByChoice(entry, kind);
  if (!found) return {};
  return {record_of<const T>(found->descriptor), found->item};
}
// All of a kind, those of the outermost set first.
std::vector<DescrStruct> GatherDescrListByChoice(const VQEntry& entry, uint8_t kind);

// The organism of an entry: from its source or organism descriptor, else from the first feature of
// that kind. `source` is null when it is no BioSource.
struct EntryOrganism {
  const OrgRef* organism = nullptr;
  const BioSource* source = nullptr;
  ItemRef item;
};
EntryOrganism entry_organism(const VQEntry& entry);
std::string scientific_name(const OrgRef& organism);  // if need be by its common name; or empty

std::shared_ptr<const RecordDates> dates_of_record(uint16_t entity);

void GetVQDate(const Awp& run, VQEntry& entry);    // the date of the LOCUS line
void GetYTDate(Awp& run, VQEntry& entry);          // the same of a protein
void GetEMBLDate(const Awp& run, VQEntry& entry);  // when it was made and changed
void GetEntryVersion(VQEntry& entry);              // release and version

}  // namespace quorl
