/*
 * Turns a location into flat-file text as it is seen from one sequence. FlatLoc first goes through
 * the parts and gives up when a whole sequence among them has no length to be found, so
 * LocationWriter isn't started on such a location. The base class builds the text, with the
 * overrides here supplying names and deciding what has two ends.
 */
#include "flatfile/legacy/location_text.h"

#include "flatfile/legacy/messages.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/kx_cache.h"
#include "runtime/record.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// The best identifier of a sequence comes first; 255 is none to show.
constexpr uint8_t kSiteRanks[kSeqIdKinds] = {
    255, 4,  9,  10, 18, 1,   2,     // none, local, kxbbsq, kxbbmt, kxim, mardeck, embl
    13,  14, 15, 5,  17, 16,  3,     // pir, swissprot, patent, other, general, kx, ddbj
    11,  12, 6,  7,  8,  255, 255};  // prf, pdb, tpv, tpe, tpd, harnix, annotation tracks

class LocationWriter : public FlatLocationWriter {
 public:
  using FlatLocationWriter::FlatLocationWriter;

 protected:
  // A KX number is shown by the name that the cache has for it. If there is none, the number
  // itself is written in its long FASTA form.
  std::string accession(const SeqId* id) override {
    if (id->choice != SEQID_KX) return name_of(id);
    const Owned<SeqId, SeqIdSetFree> known(GetSeqIdForKX(id->data.int_value));
    return known ? name_of(known.get()) : seqid_text(id, SEQID_TEXT_FASTA_LONG);
  }
  // Low ranks win: a loaded sequence with both a kx (16) and a mardeck name (1) is shown by the
  // latter. If it isn't loaded, the given identifier goes on to accession, which can still look up
  // a KX.
  std::string accession_of_site(const SeqId* id) override {
    const Bioseq* loaded = BioseqFind(id);
    const SeqId* best = loaded ? SeqIdSelect(loaded->id, kSiteRanks, kSeqIdKinds) : nullptr;
    return accession(best ? best : id);
  }
  bool has_two_ends(int32_t length) const override { return length > 1; }

 private:
  // Falls back step by step, so the result is never empty.
  static std::string name_of(const SeqId* id) {
    std::string text = seqid_text(id, SEQID_TEXT_ACC_VERSION);
    if (text.empty()) text = seqid_text(id, SEQID_TEXT_FASTA_LONG);
    return text.empty() ? "?00000" : text;
  }
};

// A whole sequence is written by its limits, so they must be known.
bool has_limits(const Bioseq* sequence, const SeqLoc& part) {
  if (part.choice != SEQLOC_WHOLE) return true;
  const auto* id = record_of<SeqId>(&part);
  // The sequence itself is tried first, so a location on it needs no lookup.
  const Bioseq* whole = !id ? nullptr : SeqIdIn(id, sequence->id) ? sequence : BioseqFind(id);
  return whole && whole->length > 0;
}

}  // namespace

std::optional<std::string> FlatLoc(Bioseq* sequence, const SeqLoc* location, bool post) {
  if (!sequence || !location) return std::nullopt;
  for (const SeqLoc& part : parts_of(location)) {
    if (has_limits(sequence, part)) continue;
    if (post) {
      const auto* id = record_of<SeqId>(&part);
      const std::string name = id ? seqid_text(id, SEQID_TEXT_FASTA_SHORT) : "No Id";
      post_error(kLegacyFlat, SEV_INFO, 71, 0,
                 "FlatLocElement: whole location without being able to look up limits: %s",
                 name.c_str());
    }
    return std::nullopt;
  }
  std::string text = LocationWriter(sequence).write(*location);
  if (text.empty()) return std::nullopt;
  return text;
}

}  // namespace quorl
