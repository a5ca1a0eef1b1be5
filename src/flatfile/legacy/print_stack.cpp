/*
 * Matches the formats of a print template with the elements of a value. elements_of runs the
 * value's writer on a stream without output and notes each element in a flat list with its parent
 * and end. StackBuilder then walks the formats in template order, finds their elements by type
 * path and adds one item for each match, with a nested stack where a format uses another template.
 * The remaining functions check templates, and count or list the items.
 */
#include "flatfile/legacy/print_stack.h"

#include <algorithm>
#include <map>
#include <string_view>
#include <utility>

#include "flatfile/text/flat_text.h"
#include "runtime/asn/explore.h"
#include "runtime/asn/stream.h"
#include "runtime/asn/type_path.h"
#include "runtime/asn/type_tree.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"

namespace quorl {
namespace {

constexpr char kModule[] = "templates";

// ---- The elements of a value, in the order in which they are written

struct PlacedElement : PrintedElement {
  int32_t parent;  // its index, -1 for the value itself
  size_t end;      // behind the last element within it
};
using Elements = std::vector<PlacedElement>;

// Structures and booleans get the placeholder at the end; for booleans, dumped_value goes by the
// number instead.
std::string value_text(int16_t kind, const DataValue& value) {
  if (asn_is_string(kind)) return std::string(view(static_cast<char*>(value.pointer_value)));
  if (kind == kAsnInteger || kind == kAsnEnumerated) return std::to_string(value.int_value);
  if (kind == kAsnReal) {
    char digits[32];
    std::snprintf(digits, sizeof digits, "%g", value.real_value);
    return digits;
  }
  return "Other Text Type";
}

// The callback captures nothing, so it reaches the collector through the stream's user data.
Elements elements_of(AsnPass write) {
  struct Collector {
    Elements elements;
    std::vector<size_t> open;  // the last element at each level
  } collector;
  AsnIo* stream =
      AsnIoNew(kAsnText | kAsnOutput | kAsnNoOutput, nullptr, nullptr, nullptr, nullptr);
  AsnExpOptNew(stream, nullptr, &collector, [](AsnExpOptContext* context) {
    auto& [elements, open] = *static_cast<Collector*>(context->user_data);
    const int16_t kind = AsnFindBaseIsa(context->type);
    // A structure is reported at its start and at its end, but makes one element.
    if (asn_is_structure(kind) && context->value->int_value != kAsnStart) return;
    // Drops elements at this level or deeper, so the last one left is the parent. With three open
    // and a level of 1, one stays. The min keeps resize from adding made-up entries when the level
    // is higher than the list is long.
    open.resize(std::min(open.size(), size_t(context->stream->type_level)));
    PlacedElement element;
    element.type = context->type;
    element.kind = kind;
    element.record = context->record;
    element.text = value_text(kind, *context->value);
    if (kind == kAsnBoolean) {
      element.number = context->value->bool_value;
    } else if (!asn_is_structure(kind) && kind != kAsnChoice) {
      element.number = context->value->int_value;
    }
    element.parent = open.empty() ? -1 : int32_t(open.back());
    open.push_back(elements.size());
    elements.push_back(std::move(element));
    // Each open element reaches at least to here. If element 0 holds 1 and 2, its end becomes 3,
    // while that of 1 stays 2 because it was dropped before 2 came.
    for (const size_t outer : open) elements[outer].end = elements.size();
  });
  if (!write(stream)) {
    post_error(kModule, SEV_ERROR, 100, 1, "PrintStackBuild: writefunc failed");
  }
  AsnIoClose(stream);
  return std::move(collector.elements);
}

// ---- Formats

using TypePath = std::vector<AsnType*>;

// The types along a format's path; empty when no module that is loaded yet has it.
const TypePath& path_of(const PrintFormat& format) {
  // Paths are looked up once per thread. An empty one is tried again at the next call, as its
  // module may be loaded by then. References into a map stay valid while others are added.
  static thread_local std::map<std::string, TypePath, std::less<>> known;
  TypePath& path = known[std::string(view(format.asn1))];
  if (path.empty()) {
    int16_t length = 0;
    const Owned<AsnType*> types(AsnTypePathFind(nullptr, format.asn1, &length));
    if (types) path.assign(types.get(), types.get() + length);
  }
  return path;
}

const PrintFormat* components_of(const PrintFormat& format) {
  return format.form && format.form->choice == PRINTFORM_BLOCK
             ? record_of<PrintFormBlock>(format.form)->components
             : nullptr;
}
const char* template_used_by(const PrintFormat& format) {
  return format.form && format.form->choice == PRINTFORM_USE_TEMPLATE ? record_of<char>(format.form)
                                                                      : nullptr;
}

// Counts formats together with the components of their blocks: a block of two components followed
// by a plain format makes 4. add_formats needs this to give out keys.
int32_t count_formats(const PrintFormat* formats) {
  int32_t count = 0;
  for (const PrintFormat& format : each(formats)) count += 1 + count_formats(components_of(format));
  return count;
}

// Fills stacks depth first. uses_ lists the templates being filled, each with its element, which
// is how nested_stack notices a template that comes back to itself.
class StackBuilder {
 public:
  explicit StackBuilder(const Elements& elements) : elements_(elements) {}

  // The elements from..to, the first of which is the one that the formats were chosen for.
  struct Scope {
    size_t from, to;
  };

  void fill(PrintStack& stack, const Scope& scope) {
    uses_.push_back({stack.used, scope.from});
    add_formats(stack, stack.used->format, scope, 0, 0);
    uses_.pop_back();
  }

 private:
  using Use = std::pair<const PrintTemplate*, size_t>;  // on an element

  // The whole path, or for a path of one type the element that the scope is about.
  bool matches(const PrintFormat& format, size_t at, const Scope& scope) const {
    const TypePath& path = path_of(format);
    AsnType* type = elements_[at].type;
    // A path of one type names the value itself. It matches only the first element of the scope,
    // not others of the same type further in.
    if (path.size() == 1) {
      return at == scope.from && (type == path[0] || AsnFindBaseType(type) == path[0]);
    }
    // Compares from the end of the path upwards: with three types, the element must fit the last,
    // its parent the second and its grandparent the first. Parents beyond that don't matter.
    int32_t element = int32_t(at);
    for (size_t i = path.size(); i-- > 0; element = elements_[size_t(element)].parent) {
      if (element < 0) return false;
      type = elements_[size_t(element)].type;
      // Only the first type may also fit by its base type, since an element can have a type that
      // is defined through another one.
      if (type != path[i] && !(i == 0 && AsnFindBaseType(type) == path[0])) return false;
    }
    return true;
  }
  size_t next_match(const PrintFormat& format, size_t at, const Scope& scope) const {
    while (at < scope.to && !matches(format, at, scope)) ++at;
    return at;
  }

  // Each format with all the elements that it matches.
  void add_formats(PrintStack& stack, const PrintFormat* formats, const Scope& scope, int32_t key,
                   int32_t depth) {
    for (const PrintFormat& format : each(formats)) {
      // The components of a match see the elements up to the next match. With matches at 3 and 7
      // in a scope that ends at 10, they get 3 to 6 and then 7 to 9, so repeated values don't mix.
      for (size_t at = next_match(format, scope.from, scope); at < scope.to;) {
        const size_t next = next_match(format, at + 1, scope);
        stack.items.push_back({&format, key, depth, elements_[at], nullptr});
        if (const char* name = template_used_by(format)) {
          stack.items.back().nested = nested_stack(name, format, depth, at);
        }
        // Within a block the scope is about its element, too.
        add_formats(stack, components_of(format), {at, next}, key + 1, depth + 1);
        at = next;
      }
      // All matches of a format share its key, and the next format skips the keys of its
      // components: after a block at 0 with components 1 and 2 comes 3.
      key += 1 + count_formats(components_of(format));
    }
  }

  // Null when the template can't be used, or would use itself for ever.
  std::unique_ptr<PrintStack> nested_stack(const char* name, const PrintFormat& user, int32_t depth,
                                           size_t at) {
    const PrintTemplate* used = PrintTemplateFind(name);
    // Only the same template on the same element is refused. On an element further in it may be
    // used again, which recursive types need, and that ends because the value does.
    if (!used || std::ranges::find(uses_, Use{used, at}) != uses_.end() ||
        !is_usable(used->format)) {
      post_error(kModule, SEV_ERROR, 100, 1, "Couldn't get format list [%s]", name);
      return nullptr;
    }
    auto stack = std::make_unique<PrintStack>(PrintStack{used, &user, depth, {}});
    // The nested template sees its element and what lies within it, nothing behind.
    fill(*stack, {at, elements_[at].end});
    return stack;
  }

  const Elements& elements_;
  std::vector<Use> uses_;  // under way
};

std::string dumped_value(const PrintStackItem& item) {
  const PrintedElement& element = item.element;
  // A format without a form is listed like one with the NULL form.
  switch (item.format->form ? item.format->form->choice : uint8_t{PRINTFORM_NULL}) {
    case PRINTFORM_BLOCK:
      return "Block";
    case PRINTFORM_BOOLEAN:
      return element.number ? "TRUE" : "FALSE";
    // An unknown enumerated value falls back to its number.
    case PRINTFORM_ENUM: {
      const char* name = AsnEnumTypeStr(element.type, int16_t(element.number));
      return name ? name : element.text;
    }
    case PRINTFORM_TEXT:
      return element.text;
    case PRINTFORM_USE_TEMPLATE:
      return "Use-template";
    case PRINTFORM_USER:
      return "UserFormat";
    default:
      return "NULL";
  }
}

}  // namespace

// Goes into the components of blocks, but of a used template it checks only that it exists;
// nested_stack checks that one's formats when it is used. Stops at the first failure, and an empty
// list is usable.
bool is_usable(const PrintFormat* formats) {
  for (const PrintFormat& format : each(formats)) {
    if (path_of(format).empty()) {
      post_error(kModule, SEV_ERROR, 100, 1, "PrintFormatTraverse: can't find [%s]", format.asn1);
      return false;
    }
    const char* name = template_used_by(format);
    if (name && !PrintTemplateFind(name)) {
      post_error(kModule, SEV_ERROR, 100, 1, "..couldn't find template [%s]\n", name);
      return false;
    }
    if (!is_usable(components_of(format))) return false;
  }
  return true;
}

// Doesn't check the template itself. That is up to is_usable, and it matters, because matches
// would accept any element for a format whose path is empty.
PrintStack PrintStackBuild(AsnPass write, const PrintTemplate& used) {
  PrintStack stack{&used, nullptr, 0, {}};
  const Elements elements = elements_of(write);
  if (!elements.empty()) StackBuilder(elements).fill(stack, {0, elements.size()});
  return stack;
}

int32_t PrintStackGetSize(const PrintStack& stack) {
  auto size = int32_t(stack.items.size());
  for (const PrintStackItem& item : stack.items) {
    if (item.nested) size += PrintStackGetSize(*item.nested);
  }
  return size;
}

void PrintStackDump(const PrintStack& stack, std::FILE* file, int32_t indent) {
  // The first size includes nested items, the second only those of this stack.
  std::fprintf(file, "=>[%s] indent=%d is_branch=%d size=%d pstacksize=%d\n", stack.used->name,
               stack.indent, stack.user != nullptr, PrintStackGetSize(stack),
               int32_t(stack.items.size()));
  for (size_t i = 0; i < stack.items.size(); ++i) {
    const PrintStackItem& item = stack.items[i];
    std::fprintf(file, "%*s [%d][%s] sort=%d indent=%d %s\n", indent, "", int32_t(i),
                 item.format->asn1, item.key, item.depth, dumped_value(item).c_str());
    // A nested stack is listed right below the item that uses it, two blanks further in.
    if (item.nested) PrintStackDump(*item.nested, file, indent + 2);
  }
  std::fflush(file);
}

}  // namespace quorl
