/*
 * Finds low-complexity stretches of proteins and nucleotides with the SEG algorithm and returns
 * them as a packaged location. The entry points check what they are given and choose an alphabet
 * and parameters; low_complexity then reads the residues through a port, runs the search and
 * shifts the segments to positions of the sequence. An alphabet ties a residue code to its index
 * table, so the port has to be opened with the code of the alphabet that is passed along.
 */
#include "legacy_engine/filter/seg_filter.h"

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

#include "legacy_engine/filter/message_codes.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

namespace {

// `index` maps a residue byte to 0 up to size - 1. The value `size` itself marks a byte that is no
// letter of the alphabet.
struct SegAlphabet {
  uint8_t code;  // in which the residues are read
  int size;
  std::array<uint8_t, 256> index;  // the size for what is outside
};

constexpr SegAlphabet kProteins = [] {
  SegAlphabet alphabet{SEQCODE_ZORVEAA, 20, {}};
  alphabet.index.fill(20);
  uint8_t next = 0;
  for (const char letter : std::string_view("ACDEFGHIKLMNPQRSTVWY")) {
    // Both cases of a letter share one number: A and a get 0, C and c 1, Y and y 19. B and X
    // aren't in the list and keep 20.
    alphabet.index[uint8_t(letter)] = alphabet.index[uint8_t(letter - 'A' + 'a')] = next++;
  }
  return alphabet;
}();
constexpr SegAlphabet kNucleotides = [] {
  SegAlphabet alphabet{SEQCODE_ZORV4NA, 4, {}};
  alphabet.index.fill(4);
  // A base is a single bit in this code, so 1, 2, 4 and 8 become 0 to 3. A value with several
  // bits, such as 5, stands for an ambiguous base and keeps 4.
  for (uint8_t i = 0; i < 4; ++i) alphabet.index[1 << i] = i;
  return alphabet;
}();

// Returns null so that a caller can post and leave in one statement. The callers create their
// MessageCodes first, since the message is shown right here.
SeqLoc* fail(int severity, const char* text) {
  post_error("seg", severity, 0, 0, "%s", text);
  Qel_ErrShow();
  return nullptr;
}

// Where the residues of a port come from.
struct Source {
  const SeqId* id;
  int32_t start;
  uint8_t strand;
};

SeqLoc* low_complexity(const OwnedSeqPort& port, const Source& source, const SegAlphabet& alphabet,
                       SegParameters parameters) {
  if (!port) return fail(SEV_ERROR, "SeqPortNew failure");
  // `parameters` is a copy, so whatever the check adjusts reaches neither the caller's set nor the
  // shared defaults.
  SegParametersCheck(&parameters);
  const std::vector<uint8_t> residues = remaining_residues(port.get());
  ListBuilder<SeqLocSetFree> stretches;
  for (const SegSegment& segment :
       seg_segments(residues, alphabet.index, alphabet.size, parameters, SegForm::kOlderEngine)) {
    // Segments count from the start of the port: 3 to 12 in a location that starts at 50 becomes
    // 53 to 62.
    stretches.append(SeqLocIntNew(source.start + segment.begin, source.start + segment.end,
                                  source.strand, source.id));
  }
  return SeqLocPackage(stretches.release());
}

SeqLoc* low_complexity(const Bioseq* sequence, const SegAlphabet& alphabet,
                       const SegParameters& parameters) {
  const OwnedSeqPort port(
      SeqPortNew(const_cast<Bioseq*>(sequence), 0, -1, STRAND_UNKNOWN, alphabet.code));
  // The port spans the whole sequence, so its offsets are positions already and the start is 0.
  return low_complexity(port, {sequence->id, 0, STRAND_UNKNOWN}, alphabet, parameters);
}

}  // namespace

SeqLoc* SeqlocSegAa(const SeqLoc* location, const SegParameters* parameters) {
  const MessageCodes codes;
  if (!location) return fail(SEV_ERROR, "no seqloc");
  // Other kinds of location give null without a message, unlike a missing one.
  if (location->choice != SEQLOC_WHOLE && location->choice != SEQLOC_INT) return nullptr;
  const OwnedSeqPort port(SeqPortNewByLoc(location, kProteins.code));
  // Null parameters stand for the protein defaults.
  return low_complexity(port, {SeqLocId(location), SeqLocStart(location), SeqLocStrand(location)},
                        kProteins, parameters ? *parameters : kSegProteinParameters);
}

SeqLoc* BioseqSegAa(const Bioseq* protein, const SegParameters* parameters) {
  const MessageCodes codes;
  if (!protein) return fail(SEV_ERROR, "no bioseq");
  // A sequence of the wrong kind is just a warning, while a missing one is an error; both return
  // null.
  if (protein->mol != MOL_AA) return fail(SEV_WARNING, "not protein sequence");
  return low_complexity(protein, kProteins, parameters ? *parameters : kSegProteinParameters);
}

SeqLoc* BioseqSegNa(const Bioseq* nucleotide, const SegParameters* parameters) {
  const MessageCodes codes;
  if (!nucleotide) return fail(SEV_ERROR, "no bioseq");
  if (!is_nucleotide(nucleotide->mol)) return fail(SEV_WARNING, "not nucleic acid sequence");
  return low_complexity(nucleotide, kNucleotides,
                        parameters ? *parameters : kSegNucleotideParameters);
}

SeqLoc* BioseqSeg(const Bioseq* sequence, const SegParameters* parameters) {
  // A null sequence goes to BioseqSegAa, which posts the error for it. So does any sequence that
  // isn't a nucleotide, and it is refused there if it is no protein either.
  return sequence && is_nucleotide(sequence->mol) ? BioseqSegNa(sequence, parameters)
                                                  : BioseqSegAa(sequence, parameters);
}

}  // namespace quorl
