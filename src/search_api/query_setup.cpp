/*
 * Turns sequence locations into the arrays of residue codes that the search core reads. For
 * queries the contexts are laid out first, each with an offset and a length; these give the size
 * of the buffer, which the queries then fill, on several threads when there are many residues. A
 * translated query is encoded as nucleotides and then translated in each frame that is searched;
 * others are encoded directly. Lower-case masks are attached afterwards to a finished block. A
 * subject becomes a block of one stretch, with a packed copy if it is a nucleotide.
 */
#include "search_api/query_setup.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_api/genetic_codes.h"
#include "search_api/mask_locations.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/sequence_block.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/engine/translation.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

constexpr uint32_t kLetterFlags = STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL;
constexpr size_t kPadding = 8;  // aligners may read a letter past either sentinel

// All of a location from its first to its last letter, on one strand of a nucleotide.
struct Stretch {
  SeqInt interval{};
  SeqLoc location{};

  // The identifier is borrowed from the location, which has to outlive this object.
  Stretch(const SeqLoc* of, uint8_t strand) {
    interval.from = SeqLocStart(of);
    interval.to = SeqLocStop(of);
    interval.strand = strand;
    interval.id = SeqLocId(of);
    location.choice = SEQLOC_INT;
    location.data.pointer_value = &interval;
  }
  // The location points to the interval beside it, so a copy would still point into the object it
  // was made from.
  Stretch(const Stretch&) = delete;
  Stretch& operator=(const Stretch&) = delete;

  std::string letters() const { return streamed_letters(&location, kLetterFlags); }
};

// Writes one code for each letter and no sentinel. The output may be the memory of the letters
// themselves, as for subjects.
void encode(std::string_view letters, const std::array<uint8_t, 256>& codes, uint8_t* out) {
  std::transform(letters.begin(), letters.end(), out,
                 [&codes](char letter) { return codes[uint8_t(letter)]; });
}

// A strand that isn't stated is read as plus only: this is true for it and reads_minus() is false.
bool reads_plus(uint8_t strand) { return strand != STRAND_MINUS; }
bool reads_minus(uint8_t strand) {
  return strand == STRAND_MINUS || strand == STRAND_BOTH || strand == STRAND_BOTH_REV;
}

// A query whose sequence is held.
struct HeldQuery {
  const SeqLoc* location;
  Owned<Bioseq, BioseqUnlock> sequence;

  // The lock lasts as long as this object, so the sequence stays available while the threads read
  // it.
  explicit HeldQuery(const SeqLoc* query)
      : location(query), sequence(BioseqLockById(SeqLocId(query))) {}
  int32_t length() const {  // without another look for the sequence, where possible
    return location->choice == SEQLOC_WHOLE && sequence ? sequence->length : SeqLocLen(location);
  }
};

// The length of a context of a query with so many letters; 0 for a strand that is not searched.
int32_t context_length(QuorlProgramNumber program, int32_t length, uint8_t strand,
                       uint32_t context) {
  if (Quorl_QueryIsTranslated(program)) {
    // The first three contexts are the frames of the plus strand, the others those of the minus
    // strand.
    const bool searched = context < 3 ? reads_plus(strand) : reads_minus(strand);
    return searched ? QUORL_GetTranslatedProteinLength(length, context) : 0;
  }
  if (!compares_nucleotides(program)) return length;
  return (context == 0 ? reads_plus(strand) : reads_minus(strand)) ? length : 0;
}

// The contexts one behind the other; null when there are more residues than offsets can count.
QuorlQueryInfo* lay_out_contexts(QuorlProgramNumber program, std::span<const HeldQuery> queries) {
  const auto count = std::ranges::count_if(
      queries, [](const HeldQuery& query) { return query.location->choice != 0; });
  QuorlQueryInfo* info = QuorlQueryInfoNew(program, int32_t(count));
  const uint32_t per_query = QUORL_GetNumberOfContexts(program);
  // The strand of the first query decides. When it is minus, the contexts of the first half are
  // skipped at the start: with two for a query, the search begins at context 1.
  if (SeqLocStrand(queries.front().location) == STRAND_MINUS && per_query > 1) {
    info->first_context = int32_t(per_query) / 2;
  }
  // Counted in 64 bits, because the sum is compared with the limit only behind the loop. Offsets
  // that were cut off until then are thrown away with the info.
  int64_t offset = 0;
  QuorlContextInfo* context = info->contexts;
  for (const HeldQuery& query : queries) {
    const int32_t length = query.length();
    const uint8_t strand = SeqLocStrand(query.location);
    for (uint32_t i = 0; i < per_query; ++i, ++context) {
      context->query_offset = int32_t(offset);
      context->query_length = context_length(program, length, strand, i);
      context->valid = context->query_length > 0;
      // One place more than the length leaves room for a sentinel. A query of 100 letters on both
      // strands has offsets 0 and 101, and the next one starts at 202. A context that isn't
      // searched takes no room.
      if (context->valid) offset += context->query_length + 1;
      info->max_length = std::max(info->max_length, uint32_t(context->query_length));
    }
  }
  if (offset > INT32_MAX - 2 * int64_t(kPadding)) {
    QuorlQueryInfoFree(info);
    return nullptr;
  }
  return info;
}

// Always reads the plus strand; the minus frames come from its reverse. Each translation starts
// one byte before its offset, so `residues` must not be the very start of the buffer:
// QUORL_SetUpQuery() passes buffer + 1.
int16_t translate_query(const SeqLoc* query, const QuorlContextInfo* contexts, const uint8_t* code,
                        uint8_t* residues) {
  const std::string letters = Stretch(query, STRAND_PLUS).letters();
  const int32_t length = int32_t(letters.size());
  // Leaves a zero byte before and behind the letters.
  std::vector<uint8_t> plus(length + 2);
  encode(letters, IUPACNA_TO_ZORV4NA, plus.data() + 1);
  uint8_t* minus = nullptr;
  const int16_t status = GetReverseNuclSequence(plus.data() + 1, length, &minus);
  for (int i = 0; i < kFrameCount && status == 0; ++i) {
    if (contexts[i].query_length == 0) continue;
    // The translation begins with its sentinel.
    QUORL_GetTranslation(plus.data() + 1, minus, length, contexts[i].frame,
                         residues + contexts[i].query_offset - 1, code);
  }
  // Reached after a failure as well, since the loop above then does nothing.
  __sfree(&minus);
  return status;
}

// Fills the contexts of one query, whose sequence is `held`. Those of nucleotides end with a
// sentinel.
int16_t fill_contexts(QuorlProgramNumber program, const SeqLoc* query, Bioseq* held,
                      const QuorlContextInfo* contexts, const uint8_t* code, uint8_t* residues) {
  if (Quorl_QueryIsTranslated(program)) return translate_query(query, contexts, code, residues);
  if (!compares_nucleotides(program)) {
    encode(Stretch(query, STRAND_UNKNOWN).letters(), AMINOACID_TO_ZORVSTDAA,
           residues + contexts[0].query_offset);
    return 0;
  }
  const int32_t start = SeqLocStart(query);
  // Context 0 is the plus strand and 1 the minus strand, both of the same range; one with length 0
  // isn't searched and has no room to write to.
  for (int i : {0, 1}) {
    const auto [offset, length] = std::pair(contexts[i].query_offset, contexts[i].query_length);
    if (length == 0) continue;
    const std::string letters = streamed_letters(held, start, start + length - 1,
                                                 i == 0 ? STRAND_PLUS : STRAND_MINUS, kLetterFlags);
    encode(letters, IUPACNA_TO_QUORLNA, residues + offset);
    // Writes the sentinel and also fills up what the stream fell short of: with 97 letters for a
    // length of 100, the four places from 97 to 100 are set.
    std::fill(residues + offset + letters.size(), residues + offset + length + 1, kNuclSentinel);
  }
  return 0;
}

int16_t fill_residues(QuorlProgramNumber program, std::span<const HeldQuery> queries,
                      int32_t genetic_code, const QuorlQueryInfo* info, uint8_t* residues) {
  uint8_t* found = nullptr;
  if (Quorl_QueryIsTranslated(program)) {
    // Looked up once, before the threads start, and only for translated queries; for the others
    // the code stays null.
    if (const int16_t status = QUORL_GeneticCodeFind(genetic_code, &found)) return status;
  }
  const Owned<uint8_t, std::free> code(found);
  const bool are_many = QueryInfo_GetSeqBufLen(info) >= kManyResidues;
  std::atomic<int16_t> status = 0;
  share_work(are_many ? idle_workers() : 1, queries.size(), [&](size_t i) {
    // Contexts are found by the position of the query, so the queries must be in the order in
    // which lay_out_contexts() saw them.
    const QuorlContextInfo* contexts = info->contexts + i * QUORL_GetNumberOfContexts(program);
    const int16_t filled = fill_contexts(program, queries[i].location, queries[i].sequence.get(),
                                         contexts, code.get(), residues);
    // A failure doesn't stop the other queries. When several fail, the status stored last is
    // returned.
    if (filled != 0) status = filled;
  });
  return status;
}

}  // namespace

int16_t QUORL_SetUpQuery(QuorlProgramNumber program, const SeqLoc* queries,
                         const QuorlQuerySetUpOptions* options, QuorlQueryInfo** info_out,
                         QuorlSequenceBlk** query_out) {
  if (!queries || !info_out || !query_out) return -1;
  std::vector<HeldQuery> held;
  // Sequences are held here until the function returns, through both the layout and the filling.
  for (const SeqLoc& query : each(queries)) held.emplace_back(&query);
  QuorlQueryInfo* info = lay_out_contexts(program, held);
  if (!info) return -1;
  const int32_t size = QueryInfo_GetSeqBufLen(info);
  const bool nucleotides = compares_nucleotides(program);
  uint8_t* buffer = nucleotides ? core_resize<uint8_t>(nullptr, size + kPadding)
                                : core_array<uint8_t>(size + kPadding);
  if (nucleotides) {
    buffer[0] = kNuclSentinel;
    // Covers the last sentinel and the padding behind it, up to the end of the buffer.
    memset(buffer + size - 1, kNuclSentinel, kPadding + 1);
  }
  // Offset 0 of the contexts is buffer[1], behind the first sentinel. Without options the genetic
  // code is 1.
  int16_t status =
      fill_residues(program, held, options ? options->genetic_code : 1, info, buffer + 1);
  *query_out = nullptr;
  // The size includes the sentinels at both ends, so the block is two shorter; those between
  // contexts still count.
  if (status == 0) status = QuorlSetUp_SeqBlkNew(buffer, size - 2, query_out, true);
  if (status != 0) {
    __sfree(&buffer);
    QuorlQueryInfoFree(info);
    return status;
  }
  *info_out = info;
  return 0;
}

// Needs the info of a finished QUORL_SetUpQuery(), as the lengths of its contexts are used. The
// block takes over the mask and frees it.
void set_query_masks(QuorlProgramNumber program, const SeqLoc* queries, const ValNode* masks,
                     const QuorlQueryInfo* info, QuorlSequenceBlk* query) {
  if (!masks) return;
  QuorlMaskLoc* mask = QuorlMaskLocFromSeqLoc(masks, queries, program);
  // Masks come in nucleotide positions, but a translated query is searched in residues of its
  // frames.
  if (Quorl_QueryIsTranslated(program)) QuorlMaskLocDNAToProtein(mask, info);
  query->lowercase_mask = mask;
  query->owns_lowercase_mask = true;
}

int16_t QUORL_SetUpSubject(QuorlProgramNumber program, const SeqLoc* subject,
                           QuorlSequenceBlk** subject_out) {
  const bool translated = Quorl_SubjectIsTranslated(program);
  const bool nucleotide = Quorl_SubjectIsNucleotide(program);
  const Stretch stretch(subject, nucleotide ? SeqLocStrand(subject) : uint8_t(STRAND_UNKNOWN));
  const int32_t first = translated ? 0 : 1;  // translations are made without sentinels
  const int32_t room = std::max(SeqLocLen(&stretch.location), 0);
  // Room for the letters, a sentinel at either end and the padding.
  uint8_t* buffer = core_array<uint8_t>(size_t(room) + 2 + kPadding);
  // A chromosome is long: its letters become codes where they are.
  SeqPortStreamLoc(&stretch.location, kLetterFlags, buffer + first, nullptr);
  // The letters end at a zero byte, so the length is what the stream wrote and not what was
  // expected. It has to be taken before encode() replaces the letters with codes.
  const std::string_view letters(reinterpret_cast<const char*>(buffer + first));
  const auto length = int32_t(letters.size());
  encode(letters,
         translated   ? IUPACNA_TO_ZORV4NA
         : nucleotide ? IUPACNA_TO_QUORLNA
                      : AMINOACID_TO_ZORVSTDAA,
         buffer + first);
  // The letters began at 1 in this case, which left the first byte free.
  if (nucleotide && !translated) buffer[0] = buffer[length + 1] = kNuclSentinel;
  int16_t status = QuorlSetUp_SeqBlkNew(buffer, length, subject_out, true);
  if (status == 0 && nucleotide) {
    uint8_t* packed = nullptr;
    // The encoding has to name the table that was used above, since the codes of the two differ.
    // The packed copy becomes the block's sequence, to be freed with it.
    status = QUORL_PackDNA(buffer + first, length, translated ? kEncodingZorv4na : kEncodingQuorlna,
                           &packed);
    (*subject_out)->sequence = packed;
    (*subject_out)->owns_sequence = true;
  }
  return status;
}

}  // namespace quorl
