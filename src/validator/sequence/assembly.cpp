// Sequences that are put together from others: segmented ones with the parts that are packaged
// beside them, and delta sequences, piece by piece.
#include <algorithm>
#include <string>
#include <vector>

#include "objects/entry.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "runtime/byte_store.h"
#include "runtime/lists/heap_sort.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/residues/alphabet.h"
#include "validator/locations.h"
#include "validator/records.h"
#include "validator/sequence/instance.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

// Callers add up their pieces in 64 bits, so a sum beyond the 32-bit range of the length is still
// compared correctly. For a length of 100, a sum of 90 is too short, 110 is larger, and 100 says
// nothing.
void compare_length(const InstanceCheck& check, int64_t sum) {
  const int32_t length = check.sequence->length;
  if (sum < length) {
    ValidErr(check.state, SEV_REJECT, InstError::SeqDataLenWrong,
             "Bioseq.seq_data too short [%ld] for given length [%d]", long(sum), length);
  } else if (sum > length) {
    ValidErr(check.state, SEV_REJECT, InstError::SeqDataLenWrong,
             "Bioseq.seq_data is larger [%ld] than given length [%d]", long(sum), length);
  }
}

// Sorting by id brings the references to one sequence together. The sort and the test for equality
// both ignore case, so a group is not split by it. Each later member is compared with the first of
// its group: an id that occurs three times gives two messages. Segments for which SeqLocId gives
// no id are left out.
void check_repeated_segments(const InstanceCheck& check, const SeqLoc* segments) {
  struct Reference {
    std::string id;
    bool is_whole;
  };
  std::vector<Reference> references;
  for (const SeqLoc& segment : each(segments)) {
    const SeqId* id = SeqLocId(&segment);
    if (id) references.push_back({short_text(id), segment.choice == SEQLOC_WHOLE});
  }
  heap_sort(references, [](const Reference& a, const Reference& b) {
    return Qel_StringICmp(a.id.c_str(), b.id.c_str());
  });
  size_t first = 0;
  for (size_t i = 1; i < references.size(); ++i) {
    const Reference &one = references[first], &other = references[i];
    if (!same_text(one.id.c_str(), other.id.c_str())) {
      // A new id begins here, and its first reference becomes the one that later ones are compared
      // with.
      first = i;
      continue;
    }
    // A repeat is an error only when both references take the whole sequence. If either takes a
    // stretch it is a warning, because two segments may use different stretches of one sequence.
    const bool both_whole = one.is_whole && other.is_whole;
    ValidErr(check.state, both_whole ? SEV_ERROR : SEV_WARNING,
             InstError::DuplicateSegmentReferences,
             "Segmented sequence has multiple references to %s%s", other.id.c_str(),
             both_whole ? "" : " that are not SEQLOC_WHOLE");
  }
}

// Compares the partial ends of the joined location with the completeness in MolInfo, for proteins
// only and only when the location is partial. The first fault found is the one reported.
// COMPLETENESS_NO_LEFT with only the stop partial gives the No-left message, while
// COMPLETENESS_NO_ENDS is content with either end partial.
void check_partial_protein(const InstanceCheck& check, const SeqLoc* all) {
  const uint32_t partial = SeqLocPartialCheck(all);
  if (partial == 0 || check.sequence->mol != MOL_AA) return;
  const bool start = partial & PARTIAL_START, stop = partial & PARTIAL_STOP;
  const uint8_t completeness = check.info ? check.info->completeness : uint8_t(0);
  const char* fault = nullptr;
  if (!is_partial(completeness)) {
    fault = "Partial segmented sequence without MolInfo partial";
  } else if (completeness == COMPLETENESS_NO_LEFT && !start) {
    fault = "No-left inconsistent with segmented SeqLoc";
  } else if (completeness == COMPLETENESS_NO_RIGHT && !stop) {
    fault = "No-right inconsistent with segmented SeqLoc";
  } else if (completeness == COMPLETENESS_NO_ENDS && !start && !stop) {
    fault = "No-ends inconsistent with segmented SeqLoc";
  }
  if (fault) {
    ValidErr(check.state, SEV_ERROR, InstError::PartialInconsistent, "%s", fault);
  }
}

// ---- Delta sequences

bool is_gap(const DeltaSeq& piece) { return piece.data.pointer_value && IsDeltaSeqGap(&piece); }

// For these kinds of id check_component compares the end of an interval with the length of the
// sequence it names.
bool is_of_nucleotide_database(const SeqId& id) {
  return is_international(id.choice) || id.choice == SEQID_OTHER || id.choice == SEQID_KX;
}

// Checks a piece that refers to another sequence and moves the running position by its length. The
// findings do not exclude each other: a negative length gets the -1 error, leaves the position
// where it was, and is then reported as short too, since it is below kShort.
void check_component(const InstanceCheck& check, const SeqLoc* location, int64_t* position) {
  constexpr int32_t kShort = 10;
  ValidStruct* state = check.state;
  const SeqId* id = SeqLocId(location);
  if (location->choice == SEQLOC_WHOLE) {
    ValidErr(state, SEV_ERROR, InstError::WholeComponent,
             "Delta seq component should not be of type whole");
  }
  if (id && id->choice == SEQID_KX && id->data.int_value < 1) {
    ValidErr(state, SEV_REJECT, InstError::DeltaComponentIsKx0, "Delta component is kx|0");
  }
  // Without an id there is nothing to compare, so the loop is given an empty chain. An id of the
  // sequence that matches the piece means that it would be built from itself.
  for (const SeqId& own : each(id ? check.sequence->id : nullptr)) {
    if (SeqIdComp(&own, id) != SEQID_COMP_SAME) continue;
    ValidErr(state, SEV_REJECT, InstError::SelfReferentialSequence,
             "Self-referential delta sequence");
  }
  const int32_t length = SeqLocLen(location);
  if (length < 0) {
    ValidErr(state, SEV_ERROR, InstError::SeqDataLenWrong, "-1 length on seq-loc of delta seq_ext");
  } else {
    *position += length;
  }
  if (location->choice == SEQLOC_INT && id && is_of_nucleotide_database(*id)) {
    // The end is zero-based and inclusive. On a sequence of 500 bases the last allowed end is 499,
    // and an end of 500 is reported as extent 501. A length that is not positive gives nothing to
    // compare with.
    const int32_t stop = record_of<SeqInt>(location)->to;
    const int32_t whole = sequence_length(id, true);
    if (whole > 0 && stop >= whole) {
      ValidErr(state, SEV_ERROR, InstError::SeqDataLenWrong,
               "Seq-loc extent (%ld) greater than length of %s (%d)", long(stop) + 1,
               short_text(id).c_str(), whole);
    }
  }
  if (length <= kShort) {
    ValidErr(state, SEV_WARNING, InstError::SeqLocLength,
             "Short length (%d) on seq-loc (%s) of delta seq_ext", length,
             shown(printed_location(location).c_str()));
  }
}

// Only the four alphabets named here are checked, one residue to a byte. The position comes in as
// the number of residues before the literal and is raised before each test, so the first residue
// of the sequence is reported at position 1. It is a copy, and the caller's own count does not
// move.
void check_letters(const InstanceCheck& check, const SeqLit& literal, const SeqCodeTable* alphabet,
                   int64_t position) {
  const uint8_t code = literal.seq_data_type;
  if (code != SEQCODE_IUPACNA && code != SEQCODE_IUPACAA && code != SEQCODE_ZORVEAA &&
      code != SEQCODE_ZORVSTDAA) {
    return;
  }
  for (const uint8_t residue : static_cast<const ByteStore*>(literal.seq_data)->bytes()) {
    ++position;
    if (GetSymbolForResidue(alphabet, residue) != 255) continue;
    // Codes of SEQCODE_ZORVSTDAA are shown as numbers, as are blanks and bytes that can't be
    // printed. The others can appear in the message as characters.
    if (code == SEQCODE_ZORVSTDAA || residue <= ' ' || residue > '~') {
      ValidErr(check.state, SEV_REJECT, InstError::InvalidResidue,
               "Invalid residue [%d] at position [%ld]", residue, long(position));
    } else {
      ValidErr(check.state, SEV_REJECT, InstError::InvalidResidue,
               "Invalid residue [%c] at position [%ld]", residue, long(position));
    }
  }
}

// The position is the number of residues before this literal, and the number is its place in the
// chain, counted from 1. An empty literal still has its alphabet checked but is not searched for
// Ns.
void check_literal(const InstanceCheck& check, const SeqLit& literal, int number,
                   int64_t position) {
  ValidStruct* state = check.state;
  if (literal.length == 0) {
    ValidErr(state, SEV_ERROR, InstError::SeqLitDataLength0, "Seq-lit of length 0 in delta chain");
  }
  const SeqCodeTable* alphabet = SeqCodeTableFind(literal.seq_data_type);
  if (!alphabet) {
    ValidErr(state, SEV_REJECT, InstError::InvalidAlphabet,
             "Using illegal sequence alphabet [%d] in SeqLitPtr", literal.seq_data_type);
    // Without a table there is nothing to look the residues up in.
    return;
  }
  check_letters(check, literal, alphabet, position);
  // MolInfo is needed for the search because its technique sets the limit for a run of Ns.
  if (!check.info || literal.length <= 0 || literal.seq_data_type == SEQCODE_ZORV2NA) return;
  // The search reads the assembled sequence by its coordinates, so a literal that runs past the
  // stated length is passed over. The comparison of lengths at the end of check_delta_parts
  // reports that case.
  if (position + literal.length > check.sequence->length) return;
  // A run as long as the limit is already reported: 20 Ns for TECH_WGS, 81 for the three
  // techniques of the first branch, 101 for the rest.
  int32_t longest = 101;
  if (check.tech() == TECH_HTGS_1 || check.tech() == TECH_HTGS_2 ||
      check.tech() == TECH_COMPOSITE_WGS_HTGS) {
    longest = 81;
  } else if (check.tech() == TECH_WGS) {
    longest = 20;
  }
  // Both ends are zero-based and inclusive. With 1000 residues before it, a literal of 200 is
  // searched from 1000 to 1199, and the message gives its first base as 1001.
  const int32_t run = CountAdjacentNsInInterval(check.sequence, int32_t(position),
                                                int32_t(position + literal.length - 1));
  if (run >= longest) {
    ValidErr(state, SEV_WARNING, InstError::InternalNsInSeqLit,
             "Run of %d Ns in delta component %d that starts at base %ld", run, number,
             long(position) + 1);
  }
}

// Only gaps of length 0 are reported. An unknown fuzz changes the wording but not the severity,
// which an id of kind SEQID_SWISSPROT lowers to a warning.
void check_gap(const InstanceCheck& check, const SeqLit& gap) {
  if (gap.length != 0) return;
  const bool is_unknown = gap.fuzz && gap.fuzz->choice == FUZZ_LIM && gap.fuzz->a == LIM_UNK;
  ValidErr(check.state, has_id(check.sequence, SEQID_SWISSPROT) ? SEV_WARNING : SEV_ERROR,
           InstError::SeqLitGapLength0, "Gap of length 0 %sin delta chain",
           is_unknown ? "with unknown fuzz " : "");
}

// The listed techniques are accepted for delta sequences, TECH_UNKNOWN among them, and another
// value is an error. Nothing is judged without MolInfo, for a contig, or when the top entry is a
// set of class SETCLASS_GEN_PROD_SET.
void check_technique(const InstanceCheck& check) {
  if (!check.info || check.is_contig || has_class(check.state->topEntry, SETCLASS_GEN_PROD_SET)) {
    return;
  }
  switch (check.tech()) {
    case TECH_UNKNOWN:
    case TECH_STANDARD:
    case TECH_HTGS_0:
    case TECH_HTGS_1:
    case TECH_HTGS_2:
    case TECH_HTGS_3:
    case TECH_HTC:
    case TECH_WGS:
    case TECH_BARCODE:
    case TECH_COMPOSITE_WGS_HTGS:
    case TECH_TSA:
      return;
    default:
      ValidErr(check.state, SEV_ERROR, InstError::BadDeltaSeq,
               "Delta seq technique should not be [%d]", check.tech());
  }
}

}  // namespace

// Wraps the chain of segments in a SEQLOC_MIX on the stack, so that the checks of locations can
// take all segments as one. The wrapper only borrows the chain and must not be kept after this
// call.
void check_segments(InstanceCheck& check) {
  SeqLoc* segments = sequence_segments(check.sequence);
  SeqLoc all{};
  all.choice = SEQLOC_MIX;
  all.data.pointer_value = segments;
  ValidateSeqLoc(check.state, &all, "Segmented Bioseq");
  int64_t sum = 0;
  // A segment with a negative length adds nothing instead of lowering the sum.
  for (const SeqLoc& segment : each(segments)) sum += std::max(SeqLocLen(&segment), 0);
  compare_length(check, sum);
  check_repeated_segments(check, segments);
  check_partial_protein(check, &all);
}

// Walks the segments and the entries of the parts set in step. The parts set has to be the very
// next entry after the sequence, else nothing is checked. The first mismatch ends the walk, since
// the pairs behind it may be shifted as well.
void CheckSegBspAgainstParts(InstanceCheck& check) {
  const Bioseq* sequence = check.sequence;
  const SeqEntry* beside = sequence->entry ? sequence->entry->next : nullptr;
  if (!set_around(sequence->index) || !has_class(beside, SETCLASS_PARTS)) return;
  const auto wrong = [&](const char* text) {
    ValidErr(check.state, SEV_ERROR, InstError::PartsOutOfOrder, "%s", text);
  };
  const SeqEntry* part = record_of<BioseqSet>(beside)->seq_set;
  for (const SeqLoc& segment : each(sequence_segments(sequence))) {
    // Such a segment uses up no part: the segments A, null, B match the parts A, B.
    if (segment.choice == SEQLOC_NULL) continue;
    if (!part) return wrong("Parts set does not contain enough Bioseqs");
    if (part->choice != ENTRY_SEQ || !part->data.pointer_value) {
      return wrong("Parts set component is not Bioseq");
    }
    const SeqId* id = SeqLocId(&segment);
    // A segment without an id can't be compared, but it still uses up its part.
    if (id && !SeqIdIn(id, record_of<Bioseq>(part)->id)) {
      return wrong("Segmented bioseq seq_ext does not correspond to parts packaging order");
    }
    part = part->next;
  }
  // The segments have run out here, so a part that is left has no segment.
  if (part) wrong("Parts set contains too many Bioseqs");
}

// The position is the sum of the pieces so far, and the number counts each piece, gaps and faulty
// ones included. A literal is checked before the position moves, because its check needs the
// start. A component of 100 bases, a gap of 50 and a literal of 200 give 150 at the literal and
// 350 at the end, which is compared with the stated length.
void check_delta_parts(InstanceCheck& check) {
  int64_t position = 0;
  int number = 0;
  for (const DeltaSeq& piece : each(sequence_delta_parts(check.sequence))) {
    ++number;
    if (!piece.data.pointer_value) {
      ValidErr(check.state, SEV_ERROR, InstError::SeqDataLenWrong,
               "NULL pointer in delta seq_ext valnode");
    } else if (piece.choice == DELTA_LOC) {
      check_component(check, record_of<SeqLoc>(&piece), &position);
    } else if (piece.choice == DELTA_LITERAL) {
      const auto* literal = record_of<SeqLit>(&piece);
      if (is_gap(piece)) {
        check_gap(check, *literal);
      } else {
        check_literal(check, *literal, number, position);
      }
      position += std::max(literal->length, 0);
    } else {
      ValidErr(check.state, SEV_ERROR, InstError::ExtNotAllowed,
               "Illegal choice [%d] in delta chain", piece.choice);
    }
  }
  compare_length(check, position);
  check_technique(check);
}

// Looks for stretches of one sequence that are used twice in the chain. Only intervals with an id
// take part; components with another kind of location are passed over.
void CheckDeltaForReuse(InstanceCheck& check) {
  struct Stretch {
    std::string id;
    int32_t start, stop;
  };
  std::vector<Stretch> used;
  for (const DeltaSeq& piece : each(sequence_delta_parts(check.sequence))) {
    if (piece.choice != DELTA_LOC || !piece.data.pointer_value) continue;
    const auto* location = record_of<SeqLoc>(&piece);
    if (location->choice != SEQLOC_INT || !record_of<SeqInt>(location)->id) continue;
    const auto* interval = record_of<SeqInt>(location);
    used.push_back({short_text(interval->id), interval->from, interval->to});
  }
  // Puts intervals on the same sequence next to each other by start and then by end, because the
  // loop below compares neighbours. Case is ignored here as in the test for equal ids.
  std::stable_sort(used.begin(), used.end(), [](const Stretch& a, const Stretch& b) {
    const int order = Qel_StringICmp(a.id.c_str(), b.id.c_str());
    if (order != 0) return order < 0;
    return a.start != b.start ? a.start < b.start : a.stop < b.stop;
  });
  for (size_t i = 1; i < used.size(); ++i) {
    const Stretch &a = used[i - 1], &b = used[i];
    if (!same_text(a.id.c_str(), b.id.c_str()) || a.stop < b.start || b.stop < a.start) continue;
    // Both ends are inclusive, so one shared base is an overlap. The intervals 0-99 and 50-149 are
    // printed counting from 1, the later one first: 51-150 and 1-100.
    ValidErr(check.state, SEV_WARNING, InstError::OverlappingDeltaRange,
             "Overlapping delta range %ld-%ld and %ld-%ld on a Bioseq %s", long(b.start) + 1,
             long(b.stop) + 1, long(a.start) + 1, long(a.stop) + 1, b.id.c_str());
  }
}

void check_delta_gaps(InstanceCheck& check) {
  const DeltaSeq* pieces = sequence_delta_parts(check.sequence);
  if (!pieces) return;
  // Applies to a gap at either end of the chain. A missing MolInfo is treated as strictly as a
  // high-throughput sequence.
  const int severity = !check.info || check.is_high_throughput() ? SEV_ERROR : SEV_WARNING;
  if (is_gap(*pieces)) {
    ValidErr(check.state, severity, InstError::BadDeltaSeq, "First delta seq component is a gap");
  }
  int gaps = 0, adjacent = 0;
  bool is_missing = false, last_is_gap = false;
  // For sequence, gap, gap, sequence, sequence the loop counts two gaps and one adjacent pair, and
  // notes that the last two pieces have no gap between them. Three gaps in a row after the first
  // piece count as two adjacent ones.
  for (const DeltaSeq& piece : each(pieces->next)) {
    const bool this_is_gap = is_gap(piece);
    gaps += this_is_gap;
    adjacent += this_is_gap && last_is_gap;
    is_missing |= !this_is_gap && !last_is_gap;
    last_is_gap = this_is_gap;
  }
  const uint8_t tech = check.tech();
  // Two runs of sequence without a gap between them matter for these three techniques only, and
  // not for a sequence with an id of kind SEQID_KX.
  if (is_missing && !has_id(check.sequence, SEQID_KX) &&
      (tech == TECH_HTGS_0 || tech == TECH_HTGS_1 || tech == TECH_HTGS_2)) {
    ValidErr(check.state, SEV_ERROR, InstError::MissingGaps,
             "HTGS delta seq should have gaps between all sequence runs");
  }
  if (adjacent > 0) {
    ValidErr(check.state, SEV_ERROR, InstError::BadDeltaSeq,
             "There %s %d adjacent gap%s in delta seq", adjacent > 1 ? "are" : "is", adjacent,
             adjacent > 1 ? "s" : "");
  }
  // With a single piece the loop has not run and last_is_gap still has its starting value, so the
  // piece itself is asked. A lone gap is therefore reported both as first and as last.
  if (pieces->next ? last_is_gap : is_gap(*pieces)) {
    ValidErr(check.state, severity, InstError::BadDeltaSeq, "Last delta seq component is a gap");
  }
  if (gaps == 0 && tech == TECH_HTGS_2 && !check.state->hasGraphs && !check.active_finishing) {
    ValidErr(check.state, SEV_WARNING, InstError::BadHTGSeq,
             "HTGS 2 delta seq has no gaps and no graphs");
  }
}

}  // namespace quorl
