// The qualifiers of sources side by side: a column for each field, a row for each source.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "discrepancy/test_table.h"
#include "record_utils/fields/field_types.h"

namespace quorl {

class SourceTable {
 public:
  // Of all entries together, with the fields that some source has and curators compare.
  explicit SourceTable(Entries entries);

  size_t row_count() const { return sources_.size(); }
  const ObjectList& sources() const { return sources_; }
  const std::vector<FieldType>& fields() const { return fields_; }  // sorted
  const std::optional<std::string>& value(size_t field, size_t row) const {
    return values_[field * sources_.size() + row];
  }

  // "2 sources have multiple strain qualifiers": with different values. At most one item.
  ItemList FindMultipleSourceQuals(size_t field) const;
  // Sources that have the same value in two fields, below one item for all.
  void FindRepeatedFieldValues(ItemList* items, DiscrepancyType type) const;

 private:
  ObjectList sources_;
  std::vector<FieldType> fields_;
  std::vector<std::optional<std::string>> values_;  // the first of each
};

}  // namespace quorl
