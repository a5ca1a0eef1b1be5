/*
 * Gives the nodes of a type tree their XML names and derives module names for XML documents.
 * AddXMLname walks down from a type and stores names in the nodes, building an element's name from
 * the one its parent has just received; GetXMLname reads them later. The module functions find the
 * module that lists a type and replace the characters in its name that do not suit the place where
 * it is printed.
 */
#include "runtime/asn/xml_names.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "runtime/asn/type_tree.h"
#include "runtime/memory.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

bool is_type_reference(const char* name) { return name && *name >= 'A' && *name <= 'Z'; }

// Lives as long as the tree, that is until the program ends.
const char* joined(const char* parent, const char* name) {
  const size_t parent_length = std::strlen(parent);
  const size_t name_length = std::strlen(name);
  // The two extra bytes hold the underscore and the final null: Date-std and year take 8 + 4 + 2 =
  // 14.
  auto* text = static_cast<char*>(Qel_MemGet(parent_length + name_length + 2, kMemPost));
  std::memcpy(text, parent, parent_length);
  text[parent_length] = '_';
  std::memcpy(text + parent_length + 1, name, name_length + 1);
  return text;
}

// A name with a capital first letter stands alone. Other names get the parent's in front, with E
// for a missing part, so an unnamed INTEGER in the list Ids becomes Ids_E.
const char* chosen_name(const AsnType* type, const AsnType* parent) {
  if (is_type_reference(type->name)) return type->name;
  if (!parent) return nullptr;
  const AsnType* own_type = type->refers_to;
  if (!type->name && asn_is_list(AsnFindBaseIsa(parent)) && own_type &&
      !asn_is_built_in(own_type) && own_type->name) {
    return own_type->xml_name ? own_type->xml_name : own_type->name;
  }
  const char* parent_name = parent->xml_name ? parent->xml_name : parent->name;
  return joined(parent_name ? parent_name : "E", type->name ? type->name : "E");
}

}  // namespace

void AddXMLname(AsnType* type, const AsnType* parent) {
  // A node that has a name is skipped together with all below it. The name must be set before the
  // elements are visited, because chosen_name reads it from the parent.
  if (type->xml_name) return;
  type->xml_name = chosen_name(type, parent);
  for (AsnType* element = asn_own_elements(type); element; element = element->next) {
    AddXMLname(element, type);
  }
}

const char* GetXMLname(const AsnType* type) {
  if (!type) return "NULL_PTR";
  if (type->xml_name) return type->xml_name;
  return type->name ? type->name : "NO_NAME";
}

std::string MakeXMLModuleName(const AsnModule* module) {
  std::string name = module->module_name;
  std::replace(name.begin(), name.end(), '-', '_');
  return name;
}

std::string MakeXMLPublicName(const std::string& module_name) {
  std::string name = module_name;
  std::replace_if(
      name.begin(), name.end(), [](char c) { return !is_alphanumeric(c); }, ' ');
  return name;
}

std::string GetXMLModuleName(AsnType* type) {
  const AsnType* base = AsnFindBaseType(type);
  for (const AsnModule* module = AsnAllModPtr(); module; module = module->next) {
    for (const AsnType* own = module->first_type; own; own = own->next) {
      if (own == base) return MakeXMLModuleName(module);
    }
  }
  return "";
}

}  // namespace quorl
