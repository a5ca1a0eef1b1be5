/*
 * Turns field types into readable names and puts them in order. SummarizeFieldType branches on the
 * field's choice and takes names from the source table, the feature definitions or fixed words. A
 * helper signals an unknown number with an empty text, which becomes "missing field" at the end.
 */
#include "record_utils/fields/field_types.h"

#include "objects/features/feature_definitions.h"
#include "record_utils/fields/source_fields.h"

namespace quorl {

namespace {

// Location and origin have no row in the table, so they are answered before the lookup.
std::string source_field_name(uint16_t number) {
  if (number == SOURCEFIELD_LOCATION) return "location";
  if (number == SOURCEFIELD_ORIGIN) return "origin";
  const SourceField* field = source_field(number);
  return field ? field->name : "";
}

std::string publication_field_name(uint16_t number) {
  switch (number) {
    case PUBFIELD_TITLE:
      return "title";
    case PUBFIELD_AFFIL:
      return "affiliation";
    case PUBFIELD_AFFIL_SUB:
      return "state";
    case PUBFIELD_AFFIL_COUNTRY:
      return "country";
    case PUBFIELD_AUTHORS_INITIALS:
      return "authors";
    default:
      return "";
  }
}

}  // namespace

// For equal fields a > b is false and converts to 0.
int CompareFieldTypes(const FieldType& a, const FieldType& b) { return a < b ? -1 : a > b; }

std::string SummarizeFieldType(const FieldType& field) {
  std::string name;
  switch (field.choice) {
    case FIELD_SOURCE:
      name = source_field_name(field.number);
      break;
    case FIELD_FEATURE:
      // Feature type 0 stands for any feature, so no feature name is put before "product".
      name = field.feature_type != 0
                 ? std::string(GetFeatureNameFromFeatureType(field.feature_type)) + " product"
                 : "product";
      break;
    case FIELD_MOLINFO:
      name = field.number == MOLINFOFIELD_MOLECULE ? "molecule" : "class";
      break;
    case FIELD_PUB:
      name = publication_field_name(field.number);
      break;
    default:
      break;
  }
  return name.empty() ? "missing field" : name;
}

bool IsNonTextFieldType(const FieldType& field) {
  const SourceField* source = field.choice == FIELD_SOURCE ? source_field(field.number) : nullptr;
  return source && is_mark(*source);
}

const char* GetFeatureNameFromFeatureType(uint8_t subtype) {
  const FeatDef* definition = feature_definition(subtype);
  return definition ? definition->typelabel : "Unknown feature type";
}

}  // namespace quorl
