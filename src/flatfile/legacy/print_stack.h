// What a print template asks of a value: the elements that its formats name, in the template's
// order. objects/print_template.h describes templates.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "objects/print_template.h"
#include "runtime/asn/stream_copy.h"

namespace quorl {

struct PrintedElement {
  AsnType* type;
  int16_t kind;        // the basic type that it comes down to
  const void* record;  // of a structure or CHOICE; belongs to the value
  int32_t number = 0;  // of an INTEGER, ENUMERATED or BOOLEAN
  std::string text;    // of every simple value
};

struct PrintStack;

// One element that one format prints.
struct PrintStackItem {
  const PrintFormat* format;
  int32_t key;    // the format's place in the template: each one, then the components of its block
  int32_t depth;  // the blocks around it
  PrintedElement element;
  std::unique_ptr<PrintStack> nested;  // of a format that uses another template
};

struct PrintStack {
  const PrintTemplate* used;
  const PrintFormat* user = nullptr;  // the format that uses the template; null at the root
  int32_t indent = 0;                 // its depth
  std::vector<PrintStackItem> items;  // the components of each block behind it
};

// Are all elements and templates known that the formats speak of? Tells which isn't.
bool is_usable(const PrintFormat* formats);

// The value is what `write` writes. Empty when that fails.
PrintStack PrintStackBuild(AsnPass write, const PrintTemplate& used);
int32_t PrintStackGetSize(const PrintStack& stack);  // all items, nested ones too

// A list of the items, for those who write templates. `indent`: blanks in front.
void PrintStackDump(const PrintStack& stack, std::FILE* file, int32_t indent);

}  // namespace quorl
