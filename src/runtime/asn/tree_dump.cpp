/*
 * Loads a type tree from a text file into three arrays of nodes. The arrays are allocated from the
 * counts in the header before the first record is read, so a record may link to a node that comes
 * later. Fields are taken strictly in file order, which makes the order of the reading calls the
 * file format. Errors inside records only clear `sound_`; reading goes on, and the flag decides at
 * the end whether the result is returned.
 */
#include "runtime/asn/tree_dump.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <string>

#include "runtime/asn/stream_errors.h"
#include "runtime/asn/type_tree.h"
#include "runtime/files/files.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// A dump is a header with three counts and one record for each value, type and module, all fields
// separated by white space.
class DumpReader {
 public:
  explicit DumpReader(std::FILE* file) : file_(file) {}

  AsnTreeDump read() {
    const int64_t values = number(), types = number(), modules = number();
    // Pointers to nodes are 16-bit numbers, so no sound dump has more.
    constexpr int64_t kMost = 32000;
    if (values < 0 || values > kMost || types < 1 || types > kMost || modules < 1 ||
        modules > kMost) {
      return {};
    }
    // The counts and arrays must be set before the records are read, because type_node and
    // value_node check codes against them and point into them.
    value_count_ = values;
    type_count_ = types;
    dump_ = {new_array<AsnValueNode>(static_cast<size_t>(values)),
             new_array<AsnType>(static_cast<size_t>(types)),
             new_array<AsnModule>(static_cast<size_t>(modules))};
    std::for_each_n(dump_.value_nodes, values, [&](AsnValueNode& node) { read_value(node); });
    std::for_each_n(dump_.type_nodes, types, [&](AsnType& node) { read_type(node); });
    std::for_each_n(dump_.modules, modules,
                    [&](AsnModule& module) { read_module(module, modules); });
    return sound_ ? dump_ : AsnTreeDump{};
  }

 private:
  // The result is valid until the next call, which reuses the buffer. At the end of the file the
  // word is empty and the dump becomes unsound.
  const std::string& word() {
    word_.clear();
    int c = std::getc(file_);
    while (c != EOF && c <= ' ') c = std::getc(file_);
    for (; c != EOF && c > ' '; c = std::getc(file_)) word_ += static_cast<char>(c);
    if (word_.empty()) sound_ = false;
    return word_;
  }
  int64_t number() { return std::strtoll(word().c_str(), nullptr, 10); }
  const char* name() { return word() == "-" ? nullptr : Qel_StringSave(word_.c_str()); }

  // Codes of nodes: n is type node n, -n value node n; two numbers stand for null and value node 0.
  static constexpr int64_t kNull = -32000, kFirstValue = -32001;
  AsnType* type_node(int64_t code) {
    if (code == kNull) return nullptr;
    if (code >= 0 && code < type_count_) return dump_.type_nodes + code;
    sound_ = false;
    return nullptr;
  }
  AsnValueNode* value_node(int64_t code) {
    if (code == kNull) return nullptr;
    // Zero has no negative, so value node 0 needs a code of its own: -5 gives index 5 and -32001
    // gives 0. The largest index, 31999, stays clear of the code for null.
    const int64_t index = code == kFirstValue ? 0 : -code;
    if (index >= 0 && index < value_count_) return dump_.value_nodes + index;
    sound_ = false;
    return nullptr;
  }

  void read_value(AsnValueNode& value) {
    value.value_kind = static_cast<int16_t>(number());
    value.name = name();
    value.number = static_cast<int32_t>(number());
    value.real = std::strtod(word().c_str(), nullptr);
    value.next = value_node(number());
  }

  void read_type(AsnType& type) {
    type.kind = static_cast<int16_t>(number());
    if (const char* text = name()) {
      type.name = text;
      // Blanks separate fields, so a name has `!` in their place: `a!b` becomes `a b`. `word_`
      // still holds this name and so supplies its length.
      std::replace(const_cast<char*>(text), const_cast<char*>(text) + word_.size(), '!', ' ');
    }
    type.tag_class = static_cast<uint8_t>(number());
    type.tag_number = static_cast<int16_t>(number());
    // One word is read for each flag, set or not, so this list has to keep the order of the file.
    for (uint32_t flag : {kAsnImplicit, kAsnOptional, kAsnHasDefault, kAsnExported, kAsnImported}) {
      if (number()) type.flags |= flag;
    }
    type.default_value = value_node(number());
    type.refers_to = type_node(number());
    // One field serves two links: 12 is type node 12 as first member, -3 is value node 3 as first
    // named value, and the code for null leaves both empty.
    const int64_t members = number();
    if (members < 0 && members != kNull) {
      type.named_values = value_node(members);
    } else {
      type.members = type_node(members);
    }
    type.next = type_node(number());
  }

  void read_module(AsnModule& module, int64_t count) {
    module.module_name = name();
    module.tree_name = name();
    module.first_type = type_node(number());
    const int64_t next = number();
    // A number outside the range ends the chain and does not make the dump unsound.
    if (next >= 0 && next < count) module.next = dump_.modules + next;
  }

  std::FILE* file_;
  std::string word_;
  AsnTreeDump dump_;
  int64_t value_count_ = 0, type_count_ = 0;
  bool sound_ = true;
};

}  // namespace

AsnTreeDump asn_read_tree_dump(const char* name) {
  char directory[1024];
  if (!Qel_FindPath("zorv", "ZORV", "asnload", directory, sizeof directory)) {
    AsnIoErrorMsg(nullptr, kErrNoTreePath);
    return {};
  }
  // No separator is added, so the directory has to end with one.
  const std::string path = std::string(directory) + name;
  std::FILE* file = Qel_FileOpen(path.c_str(), "r");
  AsnTreeDump dump;
  if (file) {
    dump = DumpReader(file).read();
    Qel_FileClose(file);
  }
  if (!dump.modules) AsnIoErrorMsg(nullptr, kErrNoTreeFile, {path.c_str()});
  return dump;
}

}  // namespace quorl
