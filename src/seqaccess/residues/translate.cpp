/*
 * Turns coding regions and plain locations into protein, and single codons into letters or table
 * indexes. The public translation calls differ in their options and end in one worker, which reads
 * the bases, drops those before the frame and pads the last codon with N. It takes one letter a
 * codon from the genetic code's table, unless an exception or the rules for the first codon
 * decide. The end of the protein then depends on the stop codon, the padding and trailing X.
 */
#include "seqaccess/residues/translate.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <map>
#include <string>

#include "objects/general.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objmgr/bioseq_index.h"
#include "runtime/byte_store.h"
#include "runtime/record.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/coding_data.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqaccess/residues/trans_table.h"

namespace quorl {

namespace {

struct Region {
  const SeqLoc* location;
  const SeqLoc* product = nullptr;
  const CodeBreak* exceptions = nullptr;
  uint8_t frame = 0;
  bool partial3 = false;
};

// Returns null when there is no location, less than one whole codon or an empty protein, for
// example when the first codon is a stop that isn't included.
ByteStore* translate(const TransTable* table, const Region& region,
                     const TranslationOptions& options, bool* alternative_start,
                     bool fetch_far_products) {
  if (alternative_start) *alternative_start = false;
  if (!region.location || SeqLocLen(region.location) <= 0) return nullptr;
  int32_t count;
  const std::string bases = ReadCodingRegionBases(region.location, region.frame, &count);
  if (count < 3) return nullptr;
  // The count leaves out the N that fill the last codon: 8 bases give 3 codons, the last of them
  // padded.
  const bool padded = count % 3 != 0;
  const auto exceptions = MakeCodeBreakList(region.location, region.exceptions, region.frame);
  const uint32_t ends = SeqLocPartialCheck(region.location);
  const uint32_t product_ends = SeqLocPartialCheckEx(region.product, fetch_far_products);
  // A region that is partial at its start, or whose frame is 2 or more, has no start codon to
  // check, so its first codon is translated like the others.
  const bool uses_starts = !(ends & PARTIAL_START) && region.frame < 2;
  const int32_t codons = int32_t(bases.size() / 3);

  std::string protein;
  bool stopped = false;
  for (int32_t i = 0; i < codons && !stopped; ++i) {
    const char* letters = bases.data() + 3 * i;
    const int state = table->codon(letters);
    char residue = table->amino_acid[state][TransTable::plus];
    // An exception goes before the start rule, even at the first codon, and then no alternative
    // start is reported.
    if (auto exception = exceptions.find(i); exception != exceptions.end()) {
      residue = exception->second;
    } else if (i == 0 && uses_starts) {
      // An ambiguous start gives X here, which replaces the codon's own letter just as M does.
      const char start = table->orf_start[state][TransTable::plus];
      if (start != '-') {
        residue = start;
        if (alternative_start) *alternative_start = start == 'M' && memcmp(letters, "ATG", 3) != 0;
      } else if (((ends | product_ends) & PARTIAL_STOP) || !region.partial3) {
        residue = '-';  // no start codon where one must be
      }
    }
    const bool ends_complete_region =
        options.no_stop_at_complete_end && !region.partial3 && i == codons - 1;
    // With include_stop, a stop codon inside the region is written as * and reading goes on.
    // Without it, codons for M, K, *, A give MK.
    stopped = residue == '*' && (!options.include_stop || ends_complete_region);
    if (!stopped) protein += residue;
  }

  const bool last_is_x = protein.ends_with('X');
  // A padded codon that gave X says nothing and is dropped. One that is certain in spite of the N
  // stays: GCN is A in the standard code, whatever its last base. A protein that ended at a stop
  // codon keeps its trailing X.
  if (!stopped && (!padded || last_is_x)) {
    if (padded) protein.pop_back();
    // When only X are left, npos + 1 wraps to 0 and the protein becomes empty.
    if (options.remove_trailing_x) protein.resize(protein.find_last_not_of('X') + 1);
  }
  if (protein.empty()) return nullptr;
  ByteStore* store = Qel_BSNew(0);
  store->content.assign(protein.begin(), protein.end());
  return store;
}

// The bases of a four-bit value in the order T, C, A, G, as places in that order.
struct Places {
  int count = 0;
  uint8_t places[4];
  // The value 5, A or G, gives the places 2 and 3. The value 0 gives none, so a loop over it does
  // nothing.
  explicit Places(uint8_t four_bit) {
    constexpr uint8_t kOrder[] = {8, 2, 1, 4};
    for (uint8_t place = 0; place < 4; ++place) {
      if (four_bit & kOrder[place]) places[count++] = place;
    }
  }
  const uint8_t* begin() const { return places; }
  const uint8_t* end() const { return places + count; }
};

// Between two-bit bases (A 0, C 1, G 2, T 3) and places in the order of codons.
constexpr uint8_t kPlaceOfBase[] = {2, 1, 3, 0};
constexpr uint8_t kBaseOfPlace[] = {3, 1, 0, 2};

struct EndFuzz {
  bool known, fuzzy;
};

// The fuzz of a part at one end: the biological start, or the stop.
EndFuzz fuzz_at(const SeqLoc* part, bool at_start) {
  if (part && part->choice == SEQLOC_INT) {
    const auto* interval = record_of<SeqInt>(part);
    // The start is at the left on the plus strand and at the right on the minus strand; the stop
    // is the other way round.
    const bool left = (interval->strand == STRAND_MINUS) != at_start;
    return {true, (left ? interval->if_from : interval->if_to) != nullptr};
  }
  if (part && part->choice == SEQLOC_PNT) return {true, record_of<SeqPnt>(part)->fuzz != nullptr};
  return {false, false};
}

}  // namespace

std::string ReadCodingRegionBases(const SeqLoc* location, uint8_t frame, int32_t* count) {
  std::string bases = streamed_letters(location, STREAM_EXPAND_GAPS);
  bases.erase(0, bases_before_codons(frame));
  // Counted before the padding, so the caller can tell whether the last codon is whole.
  if (count) *count = int32_t(bases.size());
  while (bases.size() % 3) bases += 'N';
  return bases;
}

// Returns 0 for a kind of exception that isn't handled here, and MakeCodeBreakList then passes it
// over.
uint8_t letter_of(const CodeBreak& exception) {
  const auto residue = uint8_t(exception.aa.value.int_value);
  switch (exception.aa.choice) {
    case CODEBREAK_ZORVEAA:
      return residue;
    case CODEBREAK_ZORV8AA:
      return extended_letter(SEQCODE_ZORV8AA, residue);
    case CODEBREAK_ZORVSTDAA:
      return extended_letter(SEQCODE_ZORVSTDAA, residue);
    default:
      return 0;
  }
}

// The keys are codon numbers from 0, counted after the bases that the frame skips.
std::map<int32_t, char> MakeCodeBreakList(const SeqLoc* location, const CodeBreak* exceptions,
                                          uint8_t frame) {
  std::map<int32_t, char> letters;
  const int32_t length = SeqLocLen(location);
  for (const CodeBreak& exception : each(exceptions)) {
    const uint8_t letter = letter_of(exception);
    if (letter == 0) continue;
    // Without any parts these values fail both tests below, so the exception is dropped. 64 bits
    // keep first + 2 from overflowing.
    int64_t first = INT_MAX, last = -10;
    for (const SeqLoc& part : parts_of(exception.loc)) {
      first = std::min<int64_t>(first, GetOffsetInLoc(&part, location, OFFSET_BIO_START));
      last = std::max<int64_t>(last, GetOffsetInLoc(&part, location, OFFSET_BIO_STOP));
    }
    // The last codon may be cut short: in a location of 8 bases, an exception on offsets 6 to 7
    // still counts.
    const bool short_at_end = (last == first || last == first + 1) && last + 1 == length;
    if (last != first + 2 && !short_at_end) continue;
    // With one base skipped, offset 7 gives codon 2. When two exceptions name the same codon,
    // emplace keeps the earlier one.
    letters.emplace(int32_t((first - bases_before_codons(frame)) / 3), char(letter));
  }
  return letters;
}

ByteStore* TransTableTranslateSeqLoc(const SeqLoc* location, int16_t gen_code, uint8_t frame,
                                     const TranslationOptions& options) {
  return translate(PersistentTransTableByGenCode(gen_code), {.location = location, .frame = frame},
                   options, nullptr, true);
}

ByteStore* TransTableTranslateCdRegionEx(const SeqFeat* coding_region,
                                         const TranslationOptions& options, bool* alternative_start,
                                         bool fetch_far_products) {
  const CdRegion* region = coding_data(coding_region);
  if (!region) return nullptr;
  const EntityScope own(coding_region);
  bool partial5, partial3;
  CheckSeqLocForPartial(coding_region->location, &partial5, &partial3);
  return translate(PersistentTransTableByCdRegion(coding_region),
                   {.location = coding_region->location,
                    .product = coding_region->product,
                    .exceptions = region->code_break,
                    .frame = region->frame,
                    .partial3 = partial3},
                   options, alternative_start, fetch_far_products);
}

ByteStore* TransTableTranslateCdRegion(const SeqFeat* coding_region,
                                       const TranslationOptions& options) {
  return TransTableTranslateCdRegionEx(coding_region, options, nullptr, true);
}

ByteStore* ProteinFromCdRegionExEx(const SeqFeat* coding_region, bool include_stop,
                                   bool remove_trailing_x, bool* alternative_start,
                                   bool fetch_far_products) {
  return TransTableTranslateCdRegionEx(
      coding_region, {.include_stop = include_stop, .remove_trailing_x = remove_trailing_x},
      alternative_start, fetch_far_products);
}

ByteStore* ProteinFromCdRegionEx(const SeqFeat* coding_region, bool include_stop,
                                 bool remove_trailing_x) {
  return ProteinFromCdRegionExEx(coding_region, include_stop, remove_trailing_x, nullptr, true);
}

ByteStore* ProteinFromCdRegion(const SeqFeat* coding_region, bool include_stop) {
  return ProteinFromCdRegionEx(coding_region, include_stop, true);
}

ByteStore* ProteinFromCdRegionExWithTrailingCodonHandling(const SeqFeat* coding_region,
                                                          bool include_stop, bool remove_trailing_x,
                                                          bool no_stop_at_complete_end) {
  return TransTableTranslateCdRegion(coding_region,
                                     {.include_stop = include_stop,
                                      .remove_trailing_x = remove_trailing_x,
                                      .no_stop_at_complete_end = no_stop_at_complete_end});
}

// Takes four-bit bases and 64 letters in the order T, C, A, G. Letters that differ give X, with no
// B, Z or J as in the table. In the standard code TAR reads places 10 and 11, both *, and gives *,
// while ATR gives X. A base without bits gives 0.
uint8_t AAForCodon(const uint8_t* codon, const char* code) {
  uint8_t found = 0;
  for (uint8_t i : Places(codon[0])) {
    for (uint8_t j : Places(codon[1])) {
      for (uint8_t k : Places(codon[2])) {
        const uint8_t letter = uint8_t(code[16 * i + 4 * j + k]);
        if (letter == 'X' || (found != 0 && letter != found)) return 'X';
        found = letter;
      }
    }
  }
  return found;
}

uint8_t IndexForCodon(const uint8_t* codon, uint8_t alphabet) {
  const SeqMapTable* map =
      alphabet == SEQCODE_ZORV2NA ? nullptr : SeqMapTableFind(SEQCODE_ZORV4NA, alphabet);
  uint8_t index = 0;
  for (int i = 0; i < 3; ++i) {
    uint8_t base = codon[i];
    if (alphabet != SEQCODE_ZORV2NA) {
      const uint8_t four_bit =
          alphabet == SEQCODE_ZORV4NA ? codon[i] : SeqMapTableConvert(map, codon[i]);
      if (four_bit != 1 && four_bit != 2 && four_bit != 4 && four_bit != 8) return kNoResidue;
      // Maps 1, 2, 4, 8 to 0, 1, 2, 3. The subtraction changes only the last, 4 - 1. An ambiguous
      // base has no single index and was turned away above.
      base = uint8_t((four_bit >> 1) - (four_bit >> 3));
    }
    if (base > 3) return kNoResidue;
    // ATG adds up as 2, then 2 * 4 + 0 = 8, then 8 * 4 + 3 = 35.
    index = uint8_t(index * 4 + kPlaceOfBase[base]);
  }
  return index;
}

bool CodonForIndex(uint8_t index, uint8_t alphabet, uint8_t* codon) {
  if (index >= 64 || !codon) return false;
  const SeqMapTable* map = SeqMapTableFind(alphabet, SEQCODE_ZORV2NA);
  if (!map && alphabet != SEQCODE_ZORV2NA) return false;
  for (int i = 0; i < 3; ++i) {
    // Takes two bits at a time from the top: 35 holds the places 2, 0, 3, which are A, T, G.
    const uint8_t base = kBaseOfPlace[index >> (4 - 2 * i) & 3];
    codon[i] = map ? SeqMapTableConvert(map, base) : base;
  }
  return true;
}

// Takes fuzz at an end as a sign that the region goes on there. Returns 0 when the ends don't
// settle the frame, as when both are fuzzy or the first part is neither an interval nor a point.
uint8_t GetFrameFromLoc(const SeqLoc* location) {
  const SeqLoc* first = SeqLocFindNext(location, nullptr);
  const SeqLoc* last = first;
  while (const SeqLoc* next = last ? SeqLocFindNext(location, last) : nullptr) last = next;
  const EndFuzz start = fuzz_at(first, true), stop = fuzz_at(last, false);
  if (!start.known) return 0;
  if (!start.fuzzy) return 1;
  if (!stop.known || stop.fuzzy) return 0;
  // Only the stop is complete, so codons are counted back from it: 100 bases leave 1 over, and
  // frame 2 skips that one.
  return uint8_t(SeqLocLen(location) % 3 + 1);
}

}  // namespace quorl
