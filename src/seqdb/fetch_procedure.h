// Databases as a source of the object manager: while one is enabled, BioseqLockById and the like
// also find its sequences. Each thread enables and searches databases of its own.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "objects/forward.h"

namespace quorl {

struct ReadDBFILE;

// Counts one more user of the databases. Other names than before replace them. With `now` they are
// opened at once: false when that fails. Else they are opened when a sequence is first wanted.
bool ReadDBBioseqFetchEnable(const char* program, const char* names, bool is_nucleotide, bool now);
// One user less; the last one closes the databases. The number that is left.
int32_t ReadDBBioseqFetchDisable();
// What the thread that makes it has enabled, for threads that help it.
class EnabledDatabases {
 public:
  EnabledDatabases();
  explicit EnabledDatabases(const ReadDBFILE* reader);  // or what a search has open
  ~EnabledDatabases();
  // Enables the same in the calling thread; the files are already open.
  void enable() const;

 private:
  std::unique_ptr<const struct FetchSource> source_;
};

// Fills an empty record with a sequence of the databases that the thread has enabled. It isn't
// registered: nobody else finds it, and it costs no locks. False when they don't have the sequence.
bool ReadDBBioseqRead(const SeqId* id, Bioseq* sequence);

// The genetic code that fetched nucleotides are marked with; 0 and 1 mark nothing. 0, or 1 when
// nothing is enabled.
int ReadDBBioseqSetDbGeneticCode(int code);

// Until the last user is gone, records of long nucleotides come without residues: reports read a
// few stretches of a chromosome at most.
void ReadDBBioseqLeaveLongOut();
// Letters from..to (inclusive, on the plus strand) of a sequence that was fetched so; empty when
// they can't be read.
std::string ReadDBFetchedLetters(const SeqId* id, int32_t from, int32_t to, uint8_t strand);

}  // namespace quorl
