// Records beside others that use the same names, as submissions do.
#pragma once

#include <gtest/gtest.h>

#include <optional>
#include <string>

#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "tests/record_utils/small_records.h"
#include "tests/seqaccess/submission.h"

namespace quorl {

// A record by itself, or as it was sent in.
class RecordInMemory {
 public:
  RecordInMemory(const std::string& text, bool submitted) : alone_(TextRecord(text).release()) {
    entry_ = alone_.get();
    if (submitted) submission_ = submission_of({alone_.release()});
  }
  SeqEntry* entry() const { return entry_; }

  // The next search without limits finds these sequences.
  void be_found_last() const {
    const SearchScope here(entry_);
    walk_entry(
        entry_, [](BioseqSet&) {}, [](Bioseq& sequence) { BioseqFind(sequence.id); });
  }

 private:
  Owned<SeqEntry, SeqEntryFree> alone_;
  OwnedSubmission submission_;
  SeqEntry* entry_;
};

// What is asked of a record has the same answer alone and beside the other one, which is read
// before it or after it. ask(entry, step) may call step() between two questions: then the other one
// was found last.
template <class Ask>
void expect_same_in_company(const std::string& text, const std::string& other, Ask ask) {
  for (const bool submitted : {false, true}) {
    const std::string alone = ask(RecordInMemory(text, submitted).entry(), [] {});
    EXPECT_NE(alone, "");
    for (const bool is_second : {false, true}) {
      std::optional<RecordInMemory> record, neighbour;
      if (!is_second) record.emplace(text, submitted);
      neighbour.emplace(other, submitted);
      if (is_second) record.emplace(text, submitted);
      const auto step = [&] { neighbour->be_found_last(); };
      step();
      EXPECT_EQ(ask(record->entry(), step), alone)
          << "submitted: " << submitted << ", read second: " << is_second;
    }
  }
}

}  // namespace quorl
