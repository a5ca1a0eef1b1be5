// Prints type trees as XML document type definitions, for the XML that streams write.
#pragma once

#include <vector>

#include "runtime/types.h"

namespace quorl {

void AsnPrintModuleXML(AsnModule* module, AsnIo* stream);
// The declaration of one type, with those of the elements that stand inside it.
void AsnPrintTopTypeXML(AsnIo* stream, AsnType* type);

// The file that gathers the definitions of a module and of all modules that it imports from. False,
// after a message, when it can't be written.
bool AsnPrintModuleXMLInc(AsnModule* module, const char* path);

AsnModule* AsnModuleFind(const char* name);  // among the registered ones
// Adds a module and those that it imports from, each once, up to 50 in all.
void AsnModuleGetList(AsnModule* module, std::vector<AsnModule*>& list);

}  // namespace quorl
