#include "discrepancy/source_table.h"

#include <algorithm>
#include <map>

#include "record_utils/fields/field_values.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// What follows from the organism's name, or has been replaced.
bool IsUnwantedSourceQualifier(const FieldType& field) {
  switch (field.number) {
    case SOURCEFIELD_COMMON_NAME:
    case SOURCEFIELD_DIVISION:
    case SOURCEFIELD_VQ_ACRONYM:
    case SOURCEFIELD_VQ_ANAMORPH:
    case SOURCEFIELD_VQ_SYNONYM:
    case SOURCEFIELD_LINEAGE:
    case SOURCEFIELD_OLD_LINEAGE:
    case SOURCEFIELD_OLD_NAME:
      return true;
    default:
      return false;
  }
}

// One person may do both.
bool names_person(const FieldType& field) {
  return field.number == SOURCEFIELD_COLLECTED_BY || field.number == SOURCEFIELD_IDENTIFIED_BY;
}

}  // namespace

SourceTable::SourceTable(Entries entries) {
  for (SeqEntry* entry : entries) {
    ValNode* objects = GetObjectListForFieldType(FIELD_SOURCE, entry);
    for (const ValNode& one : each(objects)) {
      sources_.push_back({one.choice, one.data.pointer_value});
    }
    FreeObjectList(objects);
  }
  fields_ = GetSourceQualSampleFieldListForSeqEntryList(entries);
  std::erase_if(fields_, IsUnwantedSourceQualifier);
  fields_.push_back({FIELD_SOURCE, SOURCEFIELD_LOCATION});
  std::sort(fields_.begin(), fields_.end(),
            [](const FieldType& a, const FieldType& b) { return CompareFieldTypes(a, b) < 0; });

  for (const FieldType& field : fields_) {
    for (const DiscrepancyObject& source : sources_) {
      values_.push_back(GetFieldValueForObject(source.type, source.object, field));
    }
  }
  // A source that doesn't name its compartment is genomic, if others name one.
  const auto location =
      std::find(fields_.begin(), fields_.end(), FieldType{FIELD_SOURCE, SOURCEFIELD_LOCATION});
  const auto first = values_.begin() + (location - fields_.begin()) * std::ssize(sources_);
  const auto last = first + std::ssize(sources_);
  if (std::none_of(first, last, [](const auto& value) { return value.has_value(); })) {
    values_.erase(first, last);
    fields_.erase(location);
    return;
  }
  std::for_each(first, last, [](auto& value) {
    if (!value) value = "genomic";
  });
}

ItemList SourceTable::FindMultipleSourceQuals(size_t field) const {
  ObjectList found;
  for (const DiscrepancyObject& source : sources_) {
    const auto values = GetMultipleFieldValuesForObject(source.type, source.object, fields_[field]);
    if (std::any_of(values.begin(), values.end(), [&](const std::string& value) {
          return Qel_StrICmp(value.c_str(), values[0].c_str()) != 0;
        })) {
      found.push_back(source);
    }
  }
  ItemList items;
  add_item(&items, DISC_DUP_SRC_QUAL, "%d sources have multiple %s qualifiers", std::move(found),
           {SummarizeFieldType(fields_[field])});
  return items;
}

void SourceTable::FindRepeatedFieldValues(ItemList* items, DiscrepancyType type) const {
  ItemList found;
  for (size_t row = 0; row < sources_.size(); ++row) {
    std::map<std::string, std::vector<size_t>> fields_with;
    for (size_t field = 0; field < fields_.size(); ++field) {
      const auto& text = value(field, row);
      if (text && Qel_StringDoesHaveText(text->c_str())) fields_with[*text].push_back(field);
    }
    for (const auto& [text, places] : fields_with) {
      if (places.size() < 2 || std::all_of(places.begin(), places.end(), [&](size_t place) {
            return names_person(fields_[place]);
          })) {
        continue;
      }
      std::string names;
      for (const size_t place : places) {
        names += (names.empty() ? "" : ", ") + SummarizeFieldType(fields_[place]);
      }
      add_item(&found, type, "BioSource has value '%s' for these qualifiers: %s", {sources_[row]},
               {text, names});
    }
  }
  if (found.empty()) return;
  ObjectList sources = ItemListFromSubcategories(found);
  RemoveDuplicateItems(&sources);
  add_item(items, type, "%d sources have two qualifiers with the same value", std::move(sources));
  items->back().subcategories = std::move(found);
}

}  // namespace quorl
