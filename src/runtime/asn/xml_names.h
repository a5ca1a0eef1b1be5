// The names that types, elements and modules have in XML.
#pragma once

#include <string>

#include "runtime/types.h"

namespace quorl {

// Names a type and the elements of the structures that stand inside it: year of Date-std becomes
// Date-std_year, the element of a list of a defined type has that type's name. `parent` is null for
// a type of a module.
void AddXMLname(AsnType* type, const AsnType* parent);

const char* GetXMLname(const AsnType* type);  // never null

std::string MakeXMLModuleName(const AsnModule* module);         // "Test-Mod" gives "Test_Mod"
std::string MakeXMLPublicName(const std::string& module_name);  // "Test_Mod" gives "Test Mod"
std::string GetXMLModuleName(AsnType* type);  // of the module that defines it; "" if there is none

}  // namespace quorl
