/*
 * Gathers what a viewer shows about a sequence: its id, texts for its coded properties, and its
 * length. Stretches of its letters are read separately, by id. The coded values are looked up in
 * tables whose order must match the numbering of the codes.
 */
#include "align/viewer/sequence_info.h"

#include <cstddef>
#include <span>

#include "align/row_letters.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

constexpr size_t kLongestId = 20;

// Texts for the values from 1 on; 0 and all others are unknown.
constexpr const char* kRepresentations[] = {"Virtual",   "Raw",       "Segmented", "Constructed",
                                            "Reference", "Consensus", "Map",       "Delta"};
constexpr const char* kMolecules[] = {"DNA", "RNA", "AA", "NA"};
constexpr const char* kTopologies[] = {"Linear", "Circular", "Tandem"};
constexpr const char* kStrands[] = {"Single", "Double", "Mixed"};
constexpr const char* kAlphabets[] = {"IUPACna", "IUPACaa",  "ZORV2na",  "ZORV4na",
                                      "ZORV8na", "ZORVpna",  "ZORV8aa",  "ZORVeaa",
                                      "ZORVpaa", "iupacaa3", "ZORVstdaa"};

// Value 1 is the first text: among the molecules 2 gives "RNA", while 0 and 5 give "Unknown". The
// texts are constants, so BspInfo can keep bare pointers to them.
const char* text_of(std::span<const char* const> texts, uint8_t value) {
  return value >= 1 && value <= texts.size() ? texts[value - 1] : "Unknown";
}

}  // namespace

// The sequence must not be null. One without an id leaves the id text empty.
BspInfo ZENTIK_ReadBspDataForViewer(const Bioseq* sequence) {
  BspInfo info;
  if (sequence->id) info.id_text = single_id_text(*sequence->id, SEQID_TEXT_ACCESSION);
  if (info.id_text.size() > kLongestId) info.id_text.resize(kLongestId);
  info.repr_text = text_of(kRepresentations, sequence->repr);
  info.mol_text = text_of(kMolecules, sequence->mol);
  info.topology_text = text_of(kTopologies, sequence->topology);
  info.strand_text = text_of(kStrands, sequence->strand);
  info.data_type_text = text_of(kAlphabets, sequence->seq_data_type);
  info.is_nucleotide = is_nucleotide(sequence->mol);
  info.length = BioseqGetLen(sequence);
  return info;
}

// The lock is held until the letters have been copied into the result, and is then given back on
// each way out. A sequence that can't be locked, or `from` behind `to`, gives an empty text.
std::string ZENTIK_Read_Sequence(const SeqId* id, int32_t from, int32_t to, uint8_t strand) {
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  return sequence && from <= to ? read_letters(sequence.get(), from, to, strand) : "";
}

}  // namespace quorl
