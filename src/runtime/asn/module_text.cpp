/*
 * Turns ASN.1 module text into linked type nodes by recursive descent, one token at a time. One
 * parser reads all texts in turn, so built-in nodes are shared by the whole tree, while named
 * types are known only within their module. A name used before its definition gets an empty node
 * that the definition later fills; one still empty at END is an error unless imported. Nodes are
 * copied to storage that is never given back. Errors are thrown where they are found and become
 * one message at the entry point.
 */
#include "runtime/asn/module_text.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <memory_resource>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_tree.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// Holds all trees, side by side, until the program ends.
std::pmr::memory_resource& storage() {
  static auto& resource = *new std::pmr::monotonic_buffer_resource(64 * 1024);
  return resource;
}

template <class T>
T* stored(const T* nodes, size_t count) {
  // The nodes are copied as they are and no destructor ever runs on them, so they may hold only
  // plain values and pointers.
  static_assert(std::is_trivially_copyable_v<T>);
  auto* copy = static_cast<T*>(storage().allocate(count * sizeof(T), alignof(T)));
  std::uninitialized_copy_n(nodes, count, copy);
  return copy;
}

const char* stored(std::string_view text) {
  auto* copy = static_cast<char*>(storage().allocate(text.size() + 1, 1));
  std::memcpy(copy, text.data(), text.size());
  copy[text.size()] = '\0';
  return copy;
}

// Copies nodes side by side and links them; null for none.
template <class T>
T* stored_chain(const std::vector<T>& nodes) {
  if (nodes.empty()) return nullptr;
  T* chain = stored(nodes.data(), nodes.size());
  // The links must point at the copies, since the vector goes away; the last node keeps the null
  // it came with.
  for (size_t i = 1; i < nodes.size(); ++i) chain[i - 1].next = &chain[i];
  return chain;
}

struct SyntaxError {
  int message;
  // Outlives the throw: a literal or a stored copy.
  const char* text;
};

struct BuiltIn {
  std::string_view word;
  AsnType type;
};
constexpr AsnType built_in(int16_t kind, const char* name, uint8_t tag_class, int16_t tag_number) {
  AsnType type{};
  type.kind = kind;
  type.name = name;
  type.tag_class = tag_class;
  type.tag_number = tag_number;
  return type;
}
// A row's place is also its place in built_in_. The two words with a blank match no token;
// parse_type asks for them once it has seen OF. CHOICE has no tag of its own, hence -1.
constexpr BuiltIn kBuiltIn[] = {
    {"BOOLEAN", built_in(kAsnBoolean, "BOOLEAN", kAsnUniversal, 1)},
    {"INTEGER", built_in(kAsnInteger, "INTEGER", kAsnUniversal, 2)},
    {"OCTET", built_in(kAsnOctetString, "OCTET STRING", kAsnUniversal, 4)},
    {"NULL", built_in(kAsnNull, "NULL", kAsnUniversal, 5)},
    {"REAL", built_in(kAsnReal, "REAL", kAsnUniversal, 9)},
    {"ENUMERATED", built_in(kAsnEnumerated, "ENUMERATED", kAsnUniversal, 10)},
    {"SEQUENCE", built_in(kAsnSequence, "SEQUENCE", kAsnUniversal, 16)},
    {"SEQUENCE OF", built_in(kAsnSequenceOf, "SEQUENCE OF", kAsnUniversal, 16)},
    {"SET", built_in(kAsnSet, "SET", kAsnUniversal, 17)},
    {"SET OF", built_in(kAsnSetOf, "SET OF", kAsnUniversal, 17)},
    {"CHOICE", built_in(kAsnChoice, "CHOICE", kAsnUniversal, -1)},
    {"VisibleString", built_in(kAsnVisibleString, "VisibleString", kAsnUniversal, 26)},
    {"StringStore", built_in(kAsnStringStore, "StringStore", kAsnApplication, 1)},
    {"BigInt", built_in(kAsnBigInt, "BigInt", kAsnApplication, 2)},
};

class Parser {
 public:
  explicit Parser(std::vector<AsnModule>& modules) : modules_(modules) {}

  void parse(std::string_view text) {
    text_ = text;
    at_ = 0;
    advance();
    while (!token_.empty()) parse_module();
  }

  const char* module_name() const { return module_name_; }
  int32_t line() const {
    return 1 + static_cast<int32_t>(std::count(text_.begin(), text_.begin() + token_at_, '\n'));
  }

 private:
  // A token is a word (letters, digits and single hyphens), a number, a text in quotes, "::=" or
  // one character; empty at the end of the text.
  void advance() {
    skip_blanks();
    // Set before token_length, which may throw, so that line() then gives the line of the open
    // quote.
    token_at_ = at_;
    token_ = text_.substr(at_, token_length());
    at_ += token_.size();
  }
  size_t token_length() const {
    if (at_ == text_.size()) return 0;
    if (text_.substr(at_, 3) == "::=") return 3;
    if (text_[at_] == '"') {
      const size_t end = text_.find('"', at_ + 1);
      if (end == text_.npos) throw SyntaxError{kErrModuleMissing, "\""};
      return end + 1 - at_;
    }
    size_t end = at_;
    while (is_word_part(end)) ++end;
    return std::max<size_t>(end - at_, 1);
  }
  // A hyphen counts only before a letter or digit: "a-b" is one word and "-5" one number, while
  // "a--b" stops after "a" and leaves a comment.
  bool is_word_part(size_t at) const {
    return at < text_.size() &&
           (is_alphanumeric(text_[at]) ||
            (text_[at] == '-' && at + 1 < text_.size() && is_alphanumeric(text_[at + 1])));
  }
  // A comment goes from "--" to the next "--" or the end of the line.
  void skip_blanks() {
    while (at_ < text_.size()) {
      // Without the cast, bytes above 127 could be negative and pass for blanks.
      if (static_cast<unsigned char>(text_[at_]) <= ' ') {
        ++at_;
      } else if (text_.substr(at_, 2) == "--") {
        const size_t line_end = std::min(text_.find('\n', at_), text_.size());
        // Adding 2 skips the closing hyphens, so the line end is taken 2 less to come out even.
        // With the line end at 30, a "--" at 18 gives 20; without one it is 28 + 2 = 30.
        at_ = std::min(text_.find("--", at_ + 2), line_end - 2) + 2;
      } else {
        return;
      }
    }
  }

  bool take(std::string_view wanted) {
    if (token_ != wanted) return false;
    advance();
    return true;
  }
  void need(const char* wanted) {
    if (!take(wanted)) throw SyntaxError{kErrModuleMissing, wanted};
  }
  std::string_view word() {
    if (token_.empty() || !is_letter(token_[0])) {
      throw SyntaxError{kErrNameRequired, stored(token_)};
    }
    const std::string_view name = token_;
    advance();
    return name;
  }
  int32_t number() {
    int32_t value = 0;
    const char* end = token_.data() + token_.size();
    // The whole token must be used up, so "12" and "-5" pass and "12a" does not.
    if (token_.empty() || std::from_chars(token_.data(), end, value).ptr != end) {
      throw SyntaxError{kErrModuleMissing, "number"};
    }
    advance();
    return value;
  }

  // Name DEFINITIONS ::= BEGIN EXPORTS a, b; IMPORTS c, d FROM M e FROM N; definitions END
  void parse_module() {
    types_.clear();
    referenced_.clear();
    AsnModule module{};
    module.module_name = module_name_ = stored(word());
    for (const char* part : {"DEFINITIONS", "::=", "BEGIN"}) need(part);

    if (take("EXPORTS")) {
      do {
        // Exporting already creates the node, so a name that is exported but neither defined nor
        // imported fails in the last loop below.
        type_named(word())->flags |= kAsnExported;
      } while (take(","));
      need(";");
    }
    if (take("IMPORTS")) parse_imports();

    AsnType** link = &module.first_type;
    int16_t kind = kAsnLastBuiltIn + 1;
    // At the end of the text word() throws, so a missing END cannot keep this loop going.
    while (!take("END")) {
      AsnType* type = type_named(word());
      // parse_type sets refers_to whenever it succeeds, so a set one means an earlier definition.
      if (type->refers_to || type->flags & kAsnImported) {
        throw SyntaxError{kErrRedefinition, type->name};
      }
      need("::=");
      parse_type(*type);
      // Numbers follow the order of definition, not of first mention, and imported types come
      // after them. With two definitions and one import they are kAsnLastBuiltIn + 1, + 2 and + 3.
      type->kind = kind++;
      *link = type;
      link = &type->next;
    }
    for (AsnType* type : referenced_) {
      if (type->refers_to) continue;
      if (!(type->flags & kAsnImported)) throw SyntaxError{kErrNotResolved, type->name};
      type->kind = kind++;
      *link = type;
      link = &type->next;
    }
    modules_.push_back(module);
  }

  void parse_imports() {
    while (!take(";")) {
      std::vector<AsnType*> imported;
      do {
        imported.push_back(type_named(word()));
      } while (take(","));
      need("FROM");
      const char* source = stored(word());
      for (AsnType* type : imported) {
        type->flags |= kAsnImported;
        type->imported_from = source;
      }
    }
  }

  // The module's node for a type, which may be defined later.
  AsnType* type_named(std::string_view name) {
    // A reference to the map's own slot, which is null for a new name, so that setting it below
    // also enters the node.
    AsnType*& type = types_[name];
    if (!type) {
      AsnType node{};
      node.name = stored(name);
      node.tag_class = kAsnUntagged;
      node.tag_number = -1;
      type = stored(&node, 1);
      referenced_.push_back(type);
    }
    return type;
  }

  AsnType* built_in_type(std::string_view name) {
    const auto* found = std::find_if(std::begin(kBuiltIn), std::end(kBuiltIn),
                                     [&](const BuiltIn& one) { return one.word == name; });
    if (found == std::end(kBuiltIn)) return nullptr;
    AsnType*& type = built_in_[found - std::begin(kBuiltIn)];
    if (!type) type = stored(&found->type, 1);
    return type;
  }

  // What stands after "::=" or after an element's name: tag, type, and what belongs to it.
  void parse_type(AsnType& node) {
    if (take("[")) parse_tag(node);
    const std::string_view name = word();
    if ((name == "SEQUENCE" || name == "SET") && take("OF")) {
      node.refers_to = built_in_type(name == "SET" ? "SET OF" : "SEQUENCE OF");
      // The element type has no name and may itself be a list: SEQUENCE OF SET OF INTEGER recurses
      // twice.
      AsnType element{};
      element.tag_class = kAsnUntagged;
      element.tag_number = -1;
      parse_type(element);
      node.members = stored(&element, 1);
      return;
    }
    node.refers_to = built_in_type(name);
    if (!node.refers_to) {
      // Perhaps not defined yet; the node stays the same when the definition fills it, so the
      // pointer holds.
      node.refers_to = type_named(name);
      return;
    }
    switch (node.refers_to->kind) {
      case kAsnOctetString:
        need("STRING");
        break;
      case kAsnSequence:
      case kAsnSet:
      case kAsnChoice:
        parse_elements(node);
        break;
      case kAsnInteger:
      case kAsnEnumerated:
        if (token_ == "{") node.named_values = parse_named_values();
        break;
    }
  }

  void parse_tag(AsnType& node) {
    // The words are tried in order and only a match is consumed; a bare number, as in [3], means
    // context.
    node.tag_class = take("APPLICATION") ? kAsnApplication
                     : take("PRIVATE")   ? kAsnPrivate
                     : take("UNIVERSAL") ? kAsnUniversal
                                         : kAsnContext;
    node.tag_number = static_cast<int16_t>(number());
    need("]");
    if (take("IMPLICIT")) node.flags |= kAsnImplicit;
  }

  void parse_elements(AsnType& node) {
    std::vector<AsnType> elements;
    bool tagged_by_place = true;
    need("{");
    do {
      AsnType element{};
      element.name = stored(word());
      element.tag_class = kAsnUntagged;
      element.tag_number = -1;
      parse_type(element);
      if (take("OPTIONAL")) element.flags |= kAsnOptional;
      if (take("DEFAULT")) {
        element.flags |= kAsnHasDefault;
        // Named values are looked up through the element's type, so parse_type must have run
        // before.
        element.default_value = parse_default(element);
      }
      // The vector does not hold this element yet, so its size is the element's place. Tags [0],
      // [1], [2] give a member_row of 3, and as the nodes lie side by side, tag n is at
      // members[n]; with [0], [2] it stays 0.
      if (element.tag_class != kAsnContext ||
          element.tag_number != static_cast<int16_t>(elements.size())) {
        tagged_by_place = false;
      }
      elements.push_back(element);
    } while (take(","));
    need("}");
    node.members = stored_chain(elements);
    if (tagged_by_place) node.member_row = static_cast<uint16_t>(elements.size());
  }

  AsnValueNode* parse_named_values() {
    std::vector<AsnValueNode> values;
    need("{");
    do {
      AsnValueNode value{};
      value.value_kind = kAsnNamedValue;
      value.name = stored(word());
      need("(");
      value.number = number();
      need(")");
      values.push_back(value);
    } while (take(","));
    need("}");
    return stored_chain(values);
  }

  // A text, TRUE or FALSE, a number, or one of the named values, which stands as its number.
  AsnValueNode* parse_default(AsnType& element) {
    AsnValueNode value{};
    if (!token_.empty() && token_[0] == '"') {
      value.value_kind = kAsnDefaultString;
      value.name = stored(token_.substr(1, token_.size() - 2));
      advance();
    } else if (token_ == "TRUE" || token_ == "FALSE") {
      value.value_kind = kAsnDefaultBoolean;
      // Compared before advance, which replaces the token.
      value.number = token_ == "TRUE";
      advance();
    } else if (!token_.empty() && is_letter(token_[0])) {
      value.value_kind = kAsnDefaultInteger;
      const AsnValueNode* named = asn_named_values(&element);
      while (named && named->name != token_) named = named->next;
      if (!named) throw SyntaxError{kErrDefaultNotSupported, element.name};
      value.number = named->number;
      advance();
    } else {
      value.value_kind = kAsnDefaultInteger;
      value.number = number();
    }
    return stored(&value, 1);
  }

  std::vector<AsnModule>& modules_;
  const char* module_name_ = "";
  std::string_view text_, token_;
  size_t at_ = 0, token_at_ = 0;
  std::unordered_map<std::string_view, AsnType*> types_;  // of the module
  std::vector<AsnType*> referenced_;                      // the same in the order of first mention
  AsnType* built_in_[std::size(kBuiltIn)] = {};           // one node of each for the whole tree
};

}  // namespace

AsnModule* AsnModulesFromText(const char* tree_name, std::span<const std::string_view> texts) {
  std::vector<AsnModule> modules;
  Parser parser(modules);
  try {
    for (std::string_view text : texts) parser.parse(text);
  } catch (const SyntaxError& error) {
    // Modules already read from earlier texts are not handed out either.
    AsnIoErrorMsg(nullptr, error.message, {error.text, parser.module_name(), parser.line()});
    return nullptr;
  }
  // Only the first module carries the tree's name, set before stored_chain makes the copies that
  // are handed out. Without any module the result is null, though no message is posted.
  if (!modules.empty()) modules.front().tree_name = stored(tree_name);
  return stored_chain(modules);
}

}  // namespace quorl
