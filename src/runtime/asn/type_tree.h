// The type trees of ASN.1: what a stream knows about the values that pass through it.
//
// A tree is a graph of AsnType nodes, grouped into modules. The units of the data model make theirs
// from module text (module_text.h) and register them here while the program starts. Afterwards
// trees are only read, so all threads and streams share them.
#pragma once

#include <cstddef>
#include <cstdint>

#include "runtime/types.h"

namespace quorl {

struct AsnOption;

// AsnType::kind. Elements have none, built-in types one of these, the types that a module defines a
// number above all of them.
enum AsnKind : int16_t {
  kAsnElement = 0,
  kAsnBoolean = 301,
  kAsnInteger = 302,
  kAsnOctetString = 304,
  kAsnNull = 305,
  kAsnReal = 309,
  kAsnEnumerated = 310,
  kAsnSequence = 311,
  kAsnSequenceOf = 312,
  kAsnSet = 313,
  kAsnSetOf = 314,
  kAsnChoice = 315,
  kAsnFirstString = 317,  // the character strings, which all read and write alike
  kAsnVisibleString = 323,
  kAsnLastString = 325,
  kAsnStringStore = 351,  // a VisibleString that is delivered as a ByteStore
  kAsnBigInt = 352,       // an INTEGER of 64 bits
  kAsnLastBuiltIn = 400,
};

// The value that stands for the start and for the end of a SEQUENCE, SET, SEQUENCE OF or SET OF.
inline constexpr int32_t kAsnStart = 411;
inline constexpr int32_t kAsnEnd = 412;

// AsnType::tag_class
inline constexpr uint8_t kAsnUniversal = 0;
inline constexpr uint8_t kAsnApplication = 64;
inline constexpr uint8_t kAsnContext = 128;
inline constexpr uint8_t kAsnPrivate = 192;
inline constexpr uint8_t kAsnUntagged = 1;  // has the tag of the type that it refers to

// AsnType::flags
inline constexpr uint32_t kAsnImplicit = 0x01;
inline constexpr uint32_t kAsnOptional = 0x02;
inline constexpr uint32_t kAsnHasDefault = 0x04;
inline constexpr uint32_t kAsnExported = 0x08;
inline constexpr uint32_t kAsnImported = 0x10;

// AsnValueNode::value_kind
inline constexpr int16_t kAsnDefaultString = 1;
inline constexpr int16_t kAsnDefaultBoolean = 2;
inline constexpr int16_t kAsnDefaultInteger = 3;
inline constexpr int16_t kAsnDefaultReal = 4;
inline constexpr int16_t kAsnNamedValue = 20;

// A named value of an INTEGER or ENUMERATED type, or the default of an element.
struct AsnValueNode {
  int16_t value_kind;
  const char* name;  // a named value's name, a default string
  int32_t number;    // a named value's number, a default integer or Boolean
  double real;
  AsnValueNode* next;
};

// A type, or an element of one.
struct AsnType {
  int16_t kind;      // AsnKind, or above it
  const char* name;  // Type-reference or element-identifier; null for the element of a list
  uint8_t tag_class;
  int16_t tag_number;  // -1 for CHOICE
  uint32_t flags;
  AsnValueNode* default_value;
  AsnType* refers_to;  // an element's type, a defined type's base; null for an open import
  union {
    AsnType* members;            // SEQUENCE, SET, CHOICE: the first; SEQUENCE OF, SET OF: the one
    AsnValueNode* named_values;  // INTEGER, ENUMERATED
    const char* imported_from;   // an imported type: the module that exports it
  };
  AsnType* next;           // the next element of the structure, or type of the module
  AsnOption* annotations;  // hints for the printers of trees
  const char* xml_name;    // given when the tree is registered
  uint16_t member_row;     // so many members stand side by side, tagged from 0; 0 if only linked
};

struct AsnModule {
  const char* module_name;
  const char* tree_name;  // on the first module of a tree only
  AsnType* first_type;
  AsnModule* next;
};

// Registers a tree under its name; a name that is already there is left alone. `modules` points to
// the tree's modules, which stay in use until the program ends. If it points to null, the tree is
// read from the file `name` in the directory of type dumps and handed out through all three.
bool AsnTreeLoad(const char* name, AsnValueNode** value_nodes, AsnType** type_nodes,
                 AsnModule** modules);
// The second half of AsnTreeLoad. False if the name is already registered.
bool AsnStoreTree(const char* name, AsnModule* modules);
// Connects the imported types of a chain of modules and gives all types their XML names.
void AsnModuleLink(AsnModule* modules);
AsnModule* AsnAllModPtr();  // all registered modules, null when there are none

inline bool asn_is_built_in(const AsnType* type) {
  return type->kind > 300 && type->kind <= kAsnLastBuiltIn;
}

// The type whose definition names a built-in type; null if an import on the way is open.
inline AsnType* AsnFindBaseType(AsnType* type) {
  while (type && type->refers_to && !asn_is_built_in(type->refers_to)) type = type->refers_to;
  return type && type->refers_to ? type : nullptr;
}

// The kind of the built-in type that a type comes down to, or -1.
inline int16_t AsnFindBaseIsa(const AsnType* type) {
  while (type && !asn_is_built_in(type)) type = type->refers_to;
  return type ? type->kind : int16_t{-1};
}

// The elements of the structure or CHOICE that a node itself defines; null for other nodes.
inline AsnType* asn_own_elements(const AsnType* type) {
  const AsnType* base = type->refers_to;
  return base && base->kind >= kAsnSequence && base->kind <= kAsnChoice ? type->members : nullptr;
}
// The same for the type that a node comes down to.
inline AsnType* asn_elements(AsnType* type) {
  const AsnType* base = AsnFindBaseType(type);
  return base ? asn_own_elements(base) : nullptr;
}

inline bool asn_is_list(int16_t kind) { return kind == kAsnSequenceOf || kind == kAsnSetOf; }
inline bool asn_is_structure(int16_t kind) { return kind >= kAsnSequence && kind <= kAsnSetOf; }
inline bool asn_is_string(int16_t kind) {
  return kind >= kAsnFirstString && kind <= kAsnLastString;
}

// Does the kind have values that are read and written in one piece?
bool asn_is_primitive(int16_t kind);

const char* AsnFindPrimName(const AsnType* type);  // "INTEGER"
const char* AsnFindBaseName(AsnType* type);        // null unless it is a type reference
AsnType* AsnFindBaseTypeDTD(AsnType* type);        // the defined type it names, or itself

const AsnValueNode* asn_named_values(AsnType* type);  // null unless INTEGER or ENUMERATED
// The name of a number in the type's list of named values, or null.
const char* AsnEnumTypeStr(AsnType* type, int16_t value);

void AsnKillValue(const AsnType* type, DataValue* value);  // frees what the value points to

// The type to read or write under: that of the element in which a record stands, else its own.
inline AsnType* AsnLinkType(AsnType* type, AsnType* own_type) { return type ? type : own_type; }
inline void AsnUnlinkType(AsnType*) {}

// Bytes from pairs of hexadecimal digits, white space between them skipped; -1 for any other
// character. `out` may be the text itself. `left`, if given, gets the number of characters from an
// unpaired last digit on, to be put before the next piece of the text.
int64_t AsnTypeStringToHex(const void* text, size_t length, void* out, size_t* left);

}  // namespace quorl
