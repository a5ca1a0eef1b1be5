// Arithmetic on locations: their parts, ends, strand and length, comparison and reversal.
//
// A location names regions of one or more sequences. Positions are 0-based and inclusive. Values
// that cannot be computed are -1. Lengths of whole sequences come from their loaded records, or
// from records that are fetched for the question.
#pragma once

#include <cstdint>

#include "objects/location.h"

namespace quorl {

// How a walk over the simple parts treats alternatives (choice equiv).
enum SeqLocWalk : uint8_t {
  SEQLOC_WALK_EQUIV_PARTS = 0,        // walks into them
  SEQLOC_WALK_EQUIV_WHOLE = 1,        // takes them as one part
  SEQLOC_WALK_FIRST_EQUIV_PARTS = 2,  // walks into the given location, takes inner ones as one part
};

// The simple part behind `current`, the first one for null; null behind the last.
SeqLoc* SeqLocFindPart(const SeqLoc* location, const SeqLoc* current, uint8_t walk);
SeqLoc* SeqLocFindNext(const SeqLoc* location, const SeqLoc* current);
// The walk over a chain of siblings; sets *found when it has passed `current`.
SeqLoc* SeqLocNext(const SeqLoc* chain, const SeqLoc* current, uint8_t walk, bool* found);
bool IS_one_loc(const SeqLoc* location, bool equiv_is_one);

// The simple parts of a location, in order: for (const SeqLoc& part : parts_of(location)).
class LocationParts {
 public:
  class iterator {
   public:
    iterator(const SeqLoc* whole, SeqLoc* part) : whole_(whole), part_(part) {}
    SeqLoc& operator*() const { return *part_; }
    iterator& operator++() {
      part_ = SeqLocFindNext(whole_, part_);
      return *this;
    }
    bool operator==(const iterator& other) const { return part_ == other.part_; }

   private:
    const SeqLoc* whole_;
    SeqLoc* part_;
  };
  explicit LocationParts(const SeqLoc* whole) : whole_(whole) {}
  iterator begin() const { return {whole_, SeqLocFindNext(whole_, nullptr)}; }
  iterator end() const { return {whole_, nullptr}; }

 private:
  const SeqLoc* whole_;
};
inline LocationParts parts_of(const SeqLoc* location) { return LocationParts(location); }

SeqId* SeqLocId(const SeqLoc* location);       // null when the parts lie on several sequences
int32_t SeqLocStart(const SeqLoc* location);   // the smallest position
int32_t SeqLocStop(const SeqLoc* location);    // the largest position
uint8_t SeqLocStrand(const SeqLoc* location);  // STRAND_OTHER when the parts disagree
int32_t SeqLocLen(const SeqLoc* location);
// The length of the sequence that `id` names, when it is loaded or, with `fetch`, can be had.
int32_t sequence_length(const SeqId* id, bool fetch);
// Appends segment lengths at lengths[count], or only counts for a null array; gives the new count.
// With `gaps` only gaps are taken.
int32_t SeqLocGetSegLens(const SeqLoc* location, int32_t* lengths, int32_t count, bool gaps);

uint8_t StrandCmp(uint8_t strand);    // the opposite strand
bool SeqLocRevCmp(SeqLoc* location);  // turns strands and the order of parts round, in place
// Changes an interval, but for an end of -1 and strand 0, or moves a point to `from`.
void update_seq_loc(int32_t from, int32_t to, uint8_t strand, SeqLoc* location);
constexpr bool is_minus(uint8_t strand);                // minus, or both strands read backwards
constexpr uint8_t common_strand(uint8_t a, uint8_t b);  // STRAND_OTHER when they disagree

enum SeqLocComparison : int16_t {
  SEQLOC_COMP_NONE = 0,
  SEQLOC_COMP_A_IN_B = 1,
  SEQLOC_COMP_B_IN_A = 2,
  SEQLOC_COMP_EQUAL = 3,
  SEQLOC_COMP_OVERLAP = 4,
};
int16_t SeqLocCompare(const SeqLoc* a, const SeqLoc* b);  // whatever the strands
// How much longer b is when it holds a, at least 0; -1 when it does not.
int32_t SeqLocAinB(const SeqLoc* a, const SeqLoc* b);

// Do the positions lie within their sequence?
bool SeqIntCheck(const SeqInt* interval);
bool SeqPntCheck(const SeqPnt* point);
bool PackSeqPntCheck(const PackSeqPnt* points);
// 0 a part lies outside its sequence, 1 valid but on several strands, 2 valid.
uint8_t SeqLocCheck(const SeqLoc* location);

// Which ends are partial: a mask, 0 for a complete location.
enum PartialEnds : uint32_t {
  PARTIAL_START = 0x01,  // the biological start
  PARTIAL_STOP = 0x02,
  PARTIAL_INTERNAL = 0x04,
  PARTIAL_OTHER = 0x08,  // partial, but nobody says where
  PARTIAL_START_NOT_AT_END = 0x10,
  PARTIAL_STOP_NOT_AT_END = 0x20,
  PARTIAL_INTERNAL_NOT_AT_END = 0x40,
  PARTIAL_LIMIT_WRONG = 0x80,  // a limit points into the interval
};
uint32_t SeqLocPartialCheckEx(const SeqLoc* location, bool fetch);
uint32_t SeqLocPartialCheck(const SeqLoc* location);
bool CheckSeqLocForPartial(const SeqLoc* location, bool* partial5, bool* partial3);
// Marks the biological ends as partial, or as complete. Other uncertainty stays at an end that is
// not partial. A single point can't be partial at both.
void SetSeqLocPartial(SeqLoc* location, bool partial5, bool partial3);
void FreeAllFuzz(SeqLoc* location);
bool LocationHasNullsBetween(const SeqLoc* location);  // a null part between others

// New locations on a copy of `id`; null for a null identifier.
SeqLoc* SeqLocIntNew(int32_t from, int32_t to, uint8_t strand, const SeqId* id);
SeqLoc* SeqLocPntNew(int32_t position, uint8_t strand, const SeqId* id, bool fuzzy);
SeqLoc* whole_location(const SeqId* id);
// Appends a location to a chain, which takes it over. With `merge`, an interval that continues the
// last one makes that longer instead. Gives the last location of the chain.
SeqLoc* SeqLocAdd(SeqLoc** chain, SeqLoc* location, bool merge);
// Appends an interval to a location (null for none yet), which it takes over: the interval alone,
// or a mix. It lies on the minus strand when `to` is smaller; its biological ends may be partial.
SeqLoc* AddIntervalToLocation(SeqLoc* location, const SeqId* id, int32_t from, int32_t to,
                              bool partial5, bool partial3);
// One location of a chain, which it takes over: packed intervals, or a mix. Null for none.
SeqLoc* SeqLocPackage(SeqLoc* chain);
// A stretch without sequence: an interval on "SeqLit", or on "UnkSeqLit" when its length is only an
// estimate; a null location for length 0, null below that.
SeqLoc* GapToSeqLocEx(int32_t length, bool unknown);
// Puts all parts, or with `old_ids` those on one of these, on copies of `id`; gives the location.
SeqLoc* SeqLocReplaceID(SeqLoc* location, const SeqId* id, const SeqId* old_ids = nullptr);

constexpr bool is_minus(uint8_t strand) {
  return strand == STRAND_MINUS || strand == STRAND_BOTH_REV;
}

constexpr uint8_t common_strand(uint8_t a, uint8_t b) {
  if (a == b) return a;
  // A part that doesn't tell its strand agrees with plus.
  return a + b == STRAND_UNKNOWN + STRAND_PLUS ? STRAND_PLUS : STRAND_OTHER;
}

}  // namespace quorl
