// Print templates: descriptions of how a value of an ASN.1 type is turned into text.
//
// A template's root format, and those within it, each name an element of the value and say how it
// is printed. Every template in memory stands in one list, in which others find it by its name.
#pragma once

#include <span>

#include "objects/forward.h"

namespace quorl {

enum : uint8_t {
  PRINTFORM_BLOCK = 1,     // a PrintFormBlock
  PRINTFORM_BOOLEAN,       // a PrintFormBoolean
  PRINTFORM_ENUM,          // a PrintFormEnum
  PRINTFORM_TEXT,          // a PrintFormText
  PRINTFORM_USE_TEMPLATE,  // the name of a template
  PRINTFORM_USER,          // a UserFormat
  PRINTFORM_NULL,
};
using PrintForm = ValNode;

struct PrintFormat {
  PrintFormat* next;  // the next component of a block
  char* asn1;         // path of the element: "Seq-interval.from"
  char *label, *prefix, *suffix;
  PrintForm* form;
};

struct PrintFormBlock {
  char* separator;  // between the components
  PrintFormat* components;
};

struct PrintFormBoolean {
  char *if_true, *if_false;
};

struct PrintFormEnum {
  ValNode* values;  // texts, by value from 0
};

struct PrintFormText {
  char* textfunc;  // printed in place of the element's value
};

struct UserFormat {
  char* printfunc;  // names a function of template_print.cpp
  char* defaultfunc;
};

struct PrintTemplate {
  char* name;
  char* labelfrom;  // the element whose label stands before the first item
  PrintFormat* format;
};

bool ObjPrtAsnLoad();

// The constructor enters a template in the list, its destructor takes it out.
PrintTemplate* PrintTemplateNew();
PrintTemplate* PrintTemplateFree(PrintTemplate*);
PrintTemplate* PrintTemplateAsnRead(AsnIo*, AsnType*);
bool PrintTemplateAsnWrite(const PrintTemplate*, AsnIo*, AsnType*);
bool PrintTemplateSetAsnRead(AsnIo*);  // each into the list
size_t PrintTemplateFreeAll();         // gives how many there were
std::span<PrintTemplate* const> PrintTemplateInMem();
const PrintTemplate* PrintTemplateFind(const char* name);  // the first of that name, or null

// PrintFormatFree frees the whole chain.
PrintFormat* PrintFormatNew();
PrintFormat* PrintFormatFree(PrintFormat*);
PrintFormat* PrintFormatAsnRead(AsnIo*, AsnType*);
bool PrintFormatAsnWrite(const PrintFormat*, AsnIo*, AsnType*);
PrintForm* PrintFormFree(PrintForm*);
PrintForm* PrintFormAsnRead(AsnIo*, AsnType*);
bool PrintFormAsnWrite(const PrintForm*, AsnIo*, AsnType*);
PrintFormBlock* PrintFormBlockNew();
PrintFormBlock* PrintFormBlockFree(PrintFormBlock*);
PrintFormBlock* PrintFormBlockAsnRead(AsnIo*, AsnType*);
bool PrintFormBlockAsnWrite(const PrintFormBlock*, AsnIo*, AsnType*);
PrintFormBoolean* PrintFormBooleanNew();
PrintFormBoolean* PrintFormBooleanFree(PrintFormBoolean*);
PrintFormBoolean* PrintFormBooleanAsnRead(AsnIo*, AsnType*);
bool PrintFormBooleanAsnWrite(const PrintFormBoolean*, AsnIo*, AsnType*);
PrintFormEnum* PrintFormEnumNew();
PrintFormEnum* PrintFormEnumFree(PrintFormEnum*);
PrintFormEnum* PrintFormEnumAsnRead(AsnIo*, AsnType*);
bool PrintFormEnumAsnWrite(const PrintFormEnum*, AsnIo*, AsnType*);
PrintFormText* PrintFormTextNew();
PrintFormText* PrintFormTextFree(PrintFormText*);
PrintFormText* PrintFormTextAsnRead(AsnIo*, AsnType*);
bool PrintFormTextAsnWrite(const PrintFormText*, AsnIo*, AsnType*);
UserFormat* UserFormatNew();
UserFormat* UserFormatFree(UserFormat*);
UserFormat* UserFormatAsnRead(AsnIo*, AsnType*);
bool UserFormatAsnWrite(const UserFormat*, AsnIo*, AsnType*);

}  // namespace quorl
