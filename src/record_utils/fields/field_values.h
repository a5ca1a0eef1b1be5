// Reading and setting the fields of records. An object is a descriptor, a feature or a sequence,
// with its item type (OBJ_...).
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "objects/forward.h"
#include "record_utils/fields/field_types.h"

namespace quorl {

// All objects of an entry that can have fields of a kind, in list nodes (choice: item type): for
// sources their descriptors, then their features, for molecules the sequences.
ValNode* GetObjectListForFieldType(uint8_t choice, SeqEntry* entry);
ValNode* FreeObjectList(ValNode* objects);

// None when the object doesn't have the field; empty for a mark that is set.
std::optional<std::string> GetFieldValueForObject(uint16_t type, void* object,
                                                  const FieldType& field);
std::vector<std::string> GetMultipleFieldValuesForObject(uint16_t type, void* object,
                                                         const FieldType& field);
std::optional<std::string> GetQualFromFeature(const SeqFeat* feature, const FieldType& field);
std::optional<std::string> GetSourceQualFromBioSource(const BioSource* source, uint16_t number);
std::optional<std::string> GetPubFieldFromPub(const Pub* publication, uint16_t number);

// What happens to a value that is there.
enum class ExistingText { replace = 1, append_semi = 2, add_qual = 13 };
bool SetFieldValueForObject(uint16_t type, void* object, const FieldType& field, const char* value,
                            ExistingText existing);
// The same for a text. An added one stands behind "; ".
bool SetStringValue(char** text, const char* value, ExistingText existing);

// The source qualifiers that any source of the entries has, sorted, the name of the organism first.
std::vector<FieldType> GetSourceQualSampleFieldList(SeqEntry* entry);
std::vector<FieldType> GetSourceQualSampleFieldListForSeqEntryList(
    std::span<SeqEntry* const> entries);
// How many of the objects have the field.
int32_t GetAECRSampleFromObjectList(const ValNode* objects, const FieldType& field);

Bioseq* sequence_of_object(uint16_t type, void* object);  // itself, or that of a feature
// The object's own source, else the first one that applies to its sequence.
BioSource* GetBioSourceFromObject(uint16_t type, void* object);
Pubdesc* publication_of_object(uint16_t type, void* object);        // null for other objects
uint16_t GetEntityIdFromObject(uint16_t type, const void* object);  // 0 if unknown

enum class PubStatus { unknown = 0, published = 1, unpublished = 2, submission = 4 };
PubStatus GetPubMLStatus(const Pub* publication);

}  // namespace quorl
