/*
 * Describes print templates to the ASN.1 codec and keeps the templates in memory in one
 * process-wide list. The hooks enter and leave tie that list to the life of each template, so
 * making, reading and freeing keep it up to date without further calls. Lookup and bulk freeing
 * work on the same list, which has no lock.
 */
#include "objects/print_template.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "objects/codec/codec.h"
#include "objects/module_texts.h"
#include "runtime/asn/value_lists.h"

namespace quorl {

namespace {

constexpr std::string_view texts[] = {modules::kZorvObjPrt_asn};

// Never destroyed, as they stay until somebody frees them.
std::vector<PrintTemplate*>& all_templates() {
  static auto& templates = *new std::vector<PrintTemplate*>;
  return templates;
}

// Runs when a PrintTemplate is made, before its fields are filled in, so a listed template may
// still lack a name.
void enter(void* made) { all_templates().push_back(static_cast<PrintTemplate*>(made)); }
// Removes by address and keeps the order of the rest, on which PrintTemplateFind relies when two
// templates share a name.
void leave(void* freed) { std::erase(all_templates(), freed); }

}  // namespace

constinit Unit print_template_unit{.tree_name = "asnprt.h60", .texts = texts};
bool ObjPrtAsnLoad() { return print_template_unit.load(); }

namespace {
constexpr Unit& unit = print_template_unit;
}

// Formats nest: a form can be a block, whose components are again a chain of PrintFormat.
CHAINED_RECORD(PrintFormat, "PrintFormat", FIELD(asn1), FIELD(label), FIELD(prefix), FIELD(suffix),
               FIELD_AS(form, one<kPrintForm>))
RECORD(PrintFormBlock, "PrintFormBlock", FIELD(separator), FIELD_AS(components, list<kPrintFormat>))
RECORD(PrintFormBoolean, "PrintFormBoolean", FIELD(if_true).called("true"),
       FIELD(if_false).called("false"))
RECORD(PrintFormEnum, "PrintFormEnum", FIELD_AS(values, nodes<text>))
RECORD(PrintFormText, "PrintFormText", FIELD(textfunc))
RECORD(UserFormat, "UserFormat", FIELD(printfunc), FIELD(defaultfunc))
CHOICE(PrintForm, "PrintForm", ALTERNATIVE(block, one<kPrintFormBlock>),
       ALTERNATIVE(boolean, one<kPrintFormBoolean>), ALTERNATIVE(enum, one<kPrintFormEnum>),
       ALTERNATIVE(text, one<kPrintFormText>), ALTERNATIVE(use_template, quorl::text),
       ALTERNATIVE(user, one<kUserFormat>), ALTERNATIVE(null, nothing))
RECORD_WITH(PrintTemplate, "PrintTemplate", on_made(enter).on_freeing(leave), FIELD(name),
            FIELD(labelfrom), FIELD(format))

bool PrintTemplateSetAsnRead(AsnIo* in) {
  // The unit has to be loaded before its types can be looked up below.
  if (!in || !ObjPrtAsnLoad()) return false;
  AsnType* type = AsnReadId(in, unit.modules, unit.type("PrintTemplateSet"));
  return type && AsnReadList(in, nullptr, type, [&](AsnType* element) {
           // The pointer is only tested, as the template has already entered the list. Templates
           // read before a failure stay there.
           return PrintTemplateAsnRead(in, element) != nullptr;
         });
}

size_t PrintTemplateFreeAll() {
  // Counted first, because each PrintTemplateFree shrinks the list through leave, which is also
  // what ends the loop.
  const size_t count = all_templates().size();
  while (!all_templates().empty()) PrintTemplateFree(all_templates().back());
  return count;
}

// The span looks straight into the list, so making or freeing a template invalidates it.
std::span<PrintTemplate* const> PrintTemplateInMem() { return all_templates(); }

const PrintTemplate* PrintTemplateFind(const char* name) {
  for (const PrintTemplate* one : all_templates()) {
    // A null name finds nothing, and templates without a name are passed over.
    if (name && one->name && std::strcmp(one->name, name) == 0) return one;
  }
  return nullptr;
}

}  // namespace quorl
