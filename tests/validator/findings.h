// Runs the validator over records that are given as text, and gives what it says in lines.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "objects/entry.h"
#include "objects/general.h"
#include "runtime/asn/stream.h"
#include "runtime/record.h"
#include "validator/driver.h"

namespace quorl {

using OwnedEntry = Owned<SeqEntry, SeqEntryFree>;
using OwnedState = Owned<ValidStruct, ValidStructFree>;

// Gives an entry that the caller owns and must test before use, as findings_after does. The stream
// reads from the buffer of this copy of the text, so it is closed before the copy goes away.
inline OwnedEntry read_entry(std::string text) {
  SeqEntryLoad();
  AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
  OwnedEntry entry(SeqEntryAsnRead(in->stream, nullptr));
  AsnIoMemClose(in);
  return entry;
}

// Just the address of lines is kept, in callbackUserData, so the string must stay alive while the
// state can still report. Each message adds one line, such as "2 GraphMin: Graph min (-1) out of
// range".
inline void collect_findings(ValidStruct* state, std::string* lines) {
  state->callbackUserData = lines;
  state->messageCallback = [](const ValidMessage& message, void* data) {
    *static_cast<std::string*>(data) +=
        std::to_string(message.severity) + " " +
        GetValidErrorName(message.kind.category, message.kind.subcode) + ": " + message.text + "\n";
  };
}
inline std::string findings(ValidStruct* state, SeqEntry* entry) {
  std::string lines;
  collect_findings(state, &lines);
  ValidateSeqEntry(entry, state);
  return lines;
}

struct Change {
  std::string from, to;
};
inline std::vector<Change> operator+(std::vector<Change> changes, const Change& more) {
  changes.push_back(more);
  return changes;
}
// What there is to say about a record after some changes to its text.
inline std::string findings_after(std::string text, const std::vector<Change>& changes) {
  // The changes apply in order, each to the text that the one before left, and each replaces the
  // first match alone. A text that isn't found fails the test, but the other changes and the
  // validation still run.
  for (const Change& change : changes) {
    const size_t place = text.find(change.from);
    EXPECT_NE(place, text.npos) << change.from;
    if (place != text.npos) text.replace(place, change.from.size(), change.to);
  }
  const OwnedEntry entry = read_entry(text);
  EXPECT_TRUE(entry) << text;
  const OwnedState state(ValidStructNew());
  state->validateAlignments = true;
  return entry ? findings(state.get(), entry.get()) : "unreadable";
}

// An empty expected text means that the validator must say nothing about the changed record.
struct ChangedRecord {
  std::vector<Change> changes;
  std::string expected;  // findings
};
inline void expect_findings(const std::string& record, const std::vector<ChangedRecord>& rows) {
  for (const ChangedRecord& row : rows) {
    std::string label;
    for (const Change& change : row.changes) label += "\n" + change.from + " -> " + change.to;
    EXPECT_EQ(findings_after(record, row.changes), row.expected) << label;
  }
}

}  // namespace quorl
