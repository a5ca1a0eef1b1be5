// Locations as flat files write them: "complement(join(12..78,AB123456.1:134..>202))".
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

// Writes locations as they are seen from one sequence; positions on others get their accession.
class FlatLocationWriter {
 public:
  explicit FlatLocationWriter(Bioseq* sequence) : sequence_(sequence) {}
  virtual ~FlatLocationWriter() = default;
  std::string write(const SeqLoc& location) { return FF_DoFlatLoc(location, true); }

 protected:
  // The accession of another sequence, without the colon behind it.
  virtual std::string accession(const SeqId* id) = 0;
  // The same for a site between two residues.
  virtual std::string accession_of_site(const SeqId* id) { return accession(id); }
  // Has the text of a whole sequence of that length two ends?
  virtual bool has_two_ends(int32_t length) const { return length > 0; }

 private:
  std::string FF_DoFlatLoc(const SeqLoc& location, bool allow_complement);
  std::string order_text(const SeqLoc* parts);
  std::string join_text(const SeqLoc* parts, const char* opening);
  std::string FlatLocElement(const SeqLoc& element);
  std::string FlatLocPoint(const SeqId* id, int32_t position, const IntFuzz* fuzz, bool is_site);
  bool is_own(const SeqId* id) const;
  bool is_real_id(const SeqId* id) const;
  bool FlatVirtLoc(const SeqLoc& part) const;

  Bioseq* sequence_;
};

// The location text for a report about a sequence; empty for null. In master style a location on
// the parts of a segmented sequence is given in that one's own coordinates. *problem is set when a
// sequence has no accession that a release could name, and may be null.
std::string FFFlatLoc(Bioseq* sequence, const SeqLoc* location, bool master_style, bool* problem);

// A location on the parts of a segmented sequence as a new one on that sequence; null for none.
SeqLoc* location_on_whole(Bioseq* whole, const SeqLoc* location);

// A new location: `location` as it is seen from `segment`, on `new_id`. Null when it lies outside.
SeqLoc* SeqLocReMapEx(const SeqId* new_id, const SeqLoc* segment, const SeqLoc* location,
                      int32_t offset, bool reverse, bool master_style);

// Puts all parts of a location on the best identifier of the sequence that `reference` lies on.
void A2VQSeqLocReplaceID(SeqLoc* location, const SeqLoc* reference);

}  // namespace quorl
