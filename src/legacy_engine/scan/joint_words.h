// The words of several searches in one table, so that a subject is looked up only once for all.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

namespace quorl {

struct QuorlSearchBlk;
struct SubjectMemory;  // scan/joint_scan.h

using JointSearches = std::span<QuorlSearchBlk* const>;

// What one thread needs to look them up. Its searches take what it finds in place of what their own
// word finders would.
class JointFinder {
 public:
  // Takes a subject through the searches with these numbers, which are in order. False ends the
  // scan.
  using GoOn = std::function<bool(int32_t oid, std::span<const int32_t> searches)>;

  virtual ~JointFinder() = default;
  // Looks up a subject with so many threads and goes on with it. It may have to wait for the next
  // ones, but none overtakes another. False when go_on() gave that.
  virtual bool find(int32_t oid, const uint8_t* subject, int32_t length, int32_t threads,
                    const GoOn& go_on) = 0;
  // Goes on with the subjects that still wait, and adds to the searches' counters what was done for
  // them.
  virtual void finish(const GoOn&) {}
};

class JointWordTable {
 public:
  virtual ~JointWordTable() = default;
  // The searches are the thread's own copies of those whose words these are.
  virtual std::unique_ptr<JointFinder> new_finder(JointSearches searches) const = 0;
};

// The memory may be null.
std::unique_ptr<JointWordTable> join_protein_words(JointSearches searches, SubjectMemory* memory);
std::unique_ptr<JointWordTable> join_nucleotide_words(JointSearches searches,
                                                      SubjectMemory* memory);

}  // namespace quorl
