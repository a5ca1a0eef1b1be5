// Records written as text, for the tests of this folder.
#pragma once

#include <string>

#include "objects/entry.h"
#include "objmgr/registry.h"
#include "seqaccess/features/index.h"
#include "tests/objects/record_streams.h"

namespace quorl {

class TextRecord {
 public:
  explicit TextRecord(const std::string& text) : entry_(load(text)) {}
  SeqEntry* entry() const { return entry_.get(); }
  SeqEntry* release() { return entry_.release(); }
  uint16_t entity() const { return ObjMgrGetEntityIDForChoice(entry()); }
  void index() const { SeqMgrIndexFeatures(entity(), nullptr); }
  std::string text() const { return text_of(entry(), SeqEntryAsnWrite); }

 private:
  static SeqEntry* load(std::string text) {
    SeqEntryLoad();
    // Streams take no endless lines.
    for (size_t at = 0; (at = text.find("}, ", at)) != std::string::npos;) text[at += 2] = '\n';
    return read_from("Seq-entry ::= " + text,
                     [](AsnIo* in) { return SeqEntryAsnRead(in, nullptr); });
  }
  Owned<SeqEntry, SeqEntryFree> entry_;
};

// A sequence of `length` residues without data; `rest` follows its "inst" member.
inline std::string sequence_text(const std::string& id, const char* molecule, int length,
                                 const std::string& descriptors = "",
                                 const std::string& rest = "") {
  return "seq { id { local str \"" + id + "\" }, " +
         (descriptors.empty() ? "" : "descr { " + descriptors + " }, ") +
         "inst { repr virtual, mol " + molecule + ", length " + std::to_string(length) + " }" +
         rest + " }";
}

}  // namespace quorl
