/*
 * Turns a query location into the coded residue buffers that a search reads. set_query_contexts()
 * checks and locks the sequence, then a ContextBuilder takes one of three ways by program:
 * six-frame translation, nucleotide strands or a single protein. On each way the filter's masks
 * are merged with the lower-case ones, and either overwrite residues or, when they are for words
 * only, limit what is indexed. The masks are also kept on the search for the reports. The search's
 * program and its first and last context must be set before, as the builder reads them.
 */
#include "legacy_engine/front/query_contexts.h"

#include <algorithm>
#include <string>
#include <vector>

#include "legacy_engine/core/options.h"
#include "legacy_engine/core/search_block.h"
#include "legacy_engine/extend/frameshift_align.h"
#include "legacy_engine/front/mask_locations.h"
#include "legacy_engine/front/query_filter.h"
#include "legacy_engine/front/query_record.h"
#include "legacy_engine/scan/subject_search.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "search_api/mask_locations.h"
#include "search_core/engine/residue_codes.h"
#include "search_core/engine/translation.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

using OwnedLoc = Owned<SeqLoc, SeqLocSetFree>;

// Letters between two sentinels, as codes of the engine.
std::vector<uint8_t> coded(const std::string& letters, const std::array<uint8_t, 256>& codes,
                           uint8_t sentinel) {
  // Filling the whole buffer with the sentinel leaves one at either end, so residue i stands at
  // index i + 1. The cast below keeps a negative char from indexing before the table.
  std::vector<uint8_t> residues(letters.size() + 2, sentinel);
  std::ranges::transform(letters, residues.begin() + 1,
                         [&codes](char letter) { return codes[uint8_t(letter)]; });
  return residues;
}

// Letters of a lower-case stretch that masks. On a location single ones count for nothing; a query
// that is given as a whole sequence has them masked, too.
int32_t shortest_lower_case(const QuorlSearchBlk& search) {
  return search.own_query_location ? 1 : 2;
}

// One query on its way into the contexts of a search.
class ContextBuilder {
 public:
  // Borrows everything it is given, and the sequence must stay locked while the builder is in use.
  // A location from 10 to 29 gives a length_ of 20; a whole one ends at the sequence's last
  // residue.
  ContextBuilder(QuorlSearchBlk* search, const SeqLoc* query, Bioseq* sequence,
                 const QUORL_OptionsBlk& options)
      : search_(search),
        query_(query),
        sequence_(sequence),
        id_(SeqLocId(query)),
        start_(SeqLocStart(query)),
        stop_(query->choice == SEQLOC_WHOLE ? sequence->length - 1 : SeqLocStop(query)),
        length_(stop_ - start_ + 1),
        filter_(options.filter_spec),
        lower_case_(quorlMergeFilterLocs(id_, {start_, stop_}, {options.lowercase_mask}, 0,
                                         shortest_lower_case(*search))) {}

  void build() {
    if (translates_query(search_->program)) {
      build_frames();
    } else if (search_->program == kLegacyQuorln) {
      build_strands();
    } else {
      build_protein();
    }
  }

 private:
  bool searches(int32_t context) const {
    return context >= search_->first_context && context <= search_->last_context;
  }
  // Those that can't be read have been reported and are unknown. Only a stream by location refuses
  // identifiers that mean nothing; reads are too many to look up each again.
  std::string letters(uint8_t strand, char unknown) const {
    constexpr uint32_t kFlags = STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL;
    std::string letters;
    if (search_->program == kLegacyQuorln) {
      letters = streamed_letters(sequence_, start_, stop_, strand, kFlags);
    } else {
      const OwnedLoc stretch(SeqLocIntNew(start_, stop_, strand, id_));
      letters = streamed_letters(stretch.get(), kFlags);
    }
    // The callers count on exactly length_ letters, for instance when they mask a span of that
    // size, so a short stream is filled up at its end.
    letters.resize(length_, unknown);
    return letters;
  }

  // What the filters and the user mask, on the query's own positions.
  OwnedLoc masks(bool* words_only) const {
    const OwnedLoc whole(SeqLocIntNew(start_, stop_, STRAND_PLUS, id_));
    const OwnedLoc found(QuorlSeqLocFilterEx(whole.get(), filter_, words_only, sequence_));
    return quorlMergeFilterLocs(id_, {start_, stop_}, {found.get(), lower_case_.get()});
  }

  // Keeps a mask for the reports, which show it when its residues were overwritten.
  void keep(OwnedLoc mask, bool words_only, int16_t frame) const {
    // The list takes the mask over, so callers do this after their last use of it.
    if (!mask) return;
    ValNode** list = words_only ? &search_->lookup_only_masks : &search_->residue_masks;
    ValNodeAddPointer(list, FrameToDefine(frame), mask.release());
  }

  void set_context(int32_t context, std::vector<uint8_t> buffer, int32_t length) const {
    QUORL_SequenceBlk& query = *search_->contexts[context].query;
    // The buffer moves in first, as the sequence pointer is then taken from its final place, one
    // past the leading sentinel. length is that of this context and can differ from the query's
    // length_, as with joined strands or a translated frame.
    query.buffer = std::move(buffer);
    QuorlSequenceAddSequence(&query, query.buffer.data() + 1, length, length_);
  }

  void index_only(int32_t context, std::vector<SSeqRange> masked, int32_t length) const {
    // The residues stay as they are here, so extensions can still run through masked stretches.
    search_->contexts[context].indexed = QuorlSeqLocFillDoubleInt(std::move(masked), length);
    search_->contexts[context].lookup_masked = true;
  }

  void build_protein() {
    std::vector<uint8_t> residues = coded(letters(STRAND_PLUS, 'X'), AMINOACID_TO_ZORVSTDAA, 0);
    // The leading sentinel makes i a position counted from 1 within the location: a U as its first
    // letter is reported at position 1. This comes before masking, so a U in a masked stretch is
    // reported as well.
    for (size_t i = 1; i + 1 < residues.size(); ++i) {
      if (residues[i] != kResidueU) continue;
      residues[i] = kResidueX;
      QuorlConstructErrorMessage(
          "Quorl", "Selenocysteine (U) at position " + std::to_string(i) + " replaced by X",
          kQuorlWarning, &search_->error_list);
    }
    bool words_only = false;
    OwnedLoc mask = masks(&words_only);
    if (words_only) {
      index_only(0, masked_ranges(mask.get(), start_, length_, false), length_);
    } else {
      // The mask has positions on the sequence while the span begins at start_. With a start_ of
      // 100, position 110 is residues[11].
      QuorlMaskTheResidues({residues.data() + 1, size_t(length_)}, kResidueX, mask.get(), start_,
                           false);
    }
    keep(std::move(mask), words_only, 0);
    set_context(0, std::move(residues), length_);
  }

  // Both strands stand in one buffer, which is the first context; the second one has the minus
  // strand alone.
  void build_strands() {
    bool words_only = false;
    OwnedLoc mask = masks(&words_only);
    std::vector<uint8_t> joined(1, kNuclSentinel);
    std::vector<SSeqRange> masked;
    // Offsets count from the first letter after the leading sentinel. Two strands of 100 bases
    // give 0, 101 and 202, as each strand adds its letters and one closing sentinel. When only the
    // minus strand is searched they are 0, 0 and 101, so a skipped strand has no extent but keeps
    // its entry.
    search_->query_offsets = {0};
    for (int32_t context : {0, 1}) {
      if (searches(context)) {
        const bool minus = context == 1;
        std::vector<uint8_t> strand = coded(letters(minus ? STRAND_MINUS : STRAND_PLUS, 'N'),
                                            IUPACNA_TO_QUORLNA, kNuclSentinel);
        const int32_t offset = int32_t(joined.size()) - 1;
        if (words_only) {
          for (SSeqRange range : masked_ranges(mask.get(), start_, length_, minus)) {
            // Moves a range of one strand to its place in the joined buffer: with strands of 100
            // bases, 5 to 9 on the minus strand becomes 106 to 110.
            masked.push_back({range.left + offset, range.right + offset});
          }
        } else {
          QuorlMaskTheResidues({strand.data() + 1, size_t(length_)}, kBaseN, mask.get(), start_,
                               minus);
        }
        // Leaves out the strand's leading sentinel, since the one that closes the buffer so far
        // serves both. It copies, so the strand can still be moved into its own context below.
        joined.insert(joined.end(), strand.begin() + 1, strand.end());
        if (context != search_->first_context) set_context(context, std::move(strand), length_);
      }
      search_->query_offsets.push_back(int32_t(joined.size()) - 1);
    }
    const int32_t length = int32_t(joined.size()) - 1;
    // length counts the last sentinel, which is nothing to index: with two strands of 100 bases it
    // is 202, and 201 positions go in here.
    if (words_only) index_only(search_->first_context, std::move(masked), length - 1);
    set_context(search_->first_context, std::move(joined), length);
    keep(std::move(mask), words_only, 0);
  }

  void build_frames() {
    const std::vector<uint8_t> plus = coded(letters(STRAND_PLUS, 'N'), IUPACNA_TO_ZORV4NA, 0);
    uint8_t* reversed = nullptr;
    GetReverseNuclSequence(plus.data() + 1, length_, &reversed);
    const Owned<uint8_t, std::free> minus(reversed);
    for (int32_t i = search_->first_context; i <= search_->last_context; ++i) {
      const int16_t frame = ContextToFrame(search_->program, i);
      // Room for the longest frame and a byte at either end: 100 bases give at most 33 residues,
      // so 35 bytes. Shorter frames are cut to size below.
      std::vector<uint8_t> residues(length_ / 3 + 2);
      const int32_t length = QUORL_GetTranslation(plus.data() + 1, minus.get(), length_, frame,
                                                  residues.data(), search_->query_genetic_code);
      residues.resize(length + 2);
      // A query too short for a codon gives an empty frame, which has nothing to filter but still
      // gets its context.
      if (length > 0) mask_frame(i, frame, {residues.data() + 1, size_t(length)});
      set_context(i, std::move(residues), length);
    }
  }

  // Filters a frame as the protein that it is.
  void mask_frame(int32_t context, int16_t frame, std::span<uint8_t> residues) {
    const int32_t length = int32_t(residues.size());
    bool words_only = false;
    OwnedLoc found;
    if (filter_) {
      const auto protein = QuorlMakeTempProteinBioseq(residues);
      found.reset(QuorlBioseqFilterEx(protein.get(), filter_, &words_only));
    }
    // Lower case is known by positions on the sequence, but the filter's finds by residues of the
    // frame. It is first shifted to count from the start of the query, then converted. With a
    // start_ of 300, bases 330 to 359 become 30 to 59, which are residues 10 to 19 of frame 1.
    const OwnedLoc lower_case =
        quorlMergeFilterLocs(id_, {0, length_ - 1}, {lower_case_.get()}, -start_);
    QuorlConvertDNASeqLoc(lower_case.get(), frame, length_);
    const OwnedLoc mask =
        quorlMergeFilterLocs(id_, {0, length - 1}, {found.get(), lower_case.get()});
    if (words_only) {
      index_only(context, masked_ranges(mask.get(), 0, length, false), length);
    } else {
      QuorlMaskTheResidues(residues, kResidueX, mask.get(), 0, false);
    }
    // Converts the mask in place, back to bases, so it must follow the masking above, which needs
    // residues. The merge below then shifts it by start_ to positions on the sequence.
    QuorlConvertProteinSeqLoc(mask.get(), frame, length_);
    keep(quorlMergeFilterLocs(id_, {start_, stop_}, {mask.get()}, start_), words_only,
         frame_on_sequence(query_, frame));
  }

  // Members are initialised in this order, whatever the constructor's list says: length_ needs
  // start_ and stop_, and lower_case_ needs those and id_.
  QuorlSearchBlk* search_;
  const SeqLoc* query_;
  Bioseq* sequence_;
  const SeqId* id_;
  int32_t start_, stop_, length_;
  const char* filter_;
  const OwnedLoc lower_case_;  // or null
};

// The sequence of the query, when a search of this kind can have it.
Owned<Bioseq, BioseqUnlock> lock_query(const QuorlSearchBlk& search, const SeqLoc* query) {
  Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(SeqLocId(query)));
  if (!sequence) {
    post_error("", SEV_WARNING, 0, 0, "No valid query sequence, BioseqLockById returned NULL\n");
    return nullptr;
  }
  // Translated queries are given as bases, too; all other programs but the nucleotide one need a
  // protein. Each early return releases the lock.
  const bool takes_bases = search.program == kLegacyQuorln || translates_query(search.program);
  if (is_nucleotide(sequence->mol) != takes_bases) {
    post_error("", SEV_WARNING, 0, 0, "Query molecule is incompatible with %s program",
               search.program_name.c_str());
    return nullptr;
  }
  if (sequence->repr == REPR_VIRTUAL) {
    post_error("", SEV_WARNING, 0, 0, "Virtual sequence detected\n");
    return nullptr;
  }
  return sequence;
}

}  // namespace

bool set_query_contexts(QuorlSearchBlk* search, const SeqLoc* query, int32_t length,
                        const QUORL_OptionsBlk& options) {
  if (length <= 0) {
    QuorlConstructErrorMessage("Quorl", "No valid query sequence", kQuorlError,
                               &search->error_list);
    return false;
  }
  // The lock lasts until the end of this function. The contexts have buffers of their own by then,
  // but the search keeps the plain pointer to the location, which must outlive it.
  const auto sequence = lock_query(*search, query);
  if (!sequence) return false;
  search->query_location = query;
  search->query_id.reset(SeqIdDup(SeqIdFindBest(SeqLocId(query), 12)));
  ContextBuilder(search, query, sequence.get(), options).build();
  if (options.frame_shift_alignment && translates_query(search->program)) {
    search->query_dnap = QuorlCreateQueryDNAP(*search, length);
  }
  return true;
}

void QuorlGetFirstAndLastContext(uint8_t program, const SeqLoc* query, uint8_t strands,
                                 int16_t* first, int16_t* last) {
  // A strand option of plus or minus overrules the location's strand, and a location strand that
  // is neither minus nor both counts as plus. With three contexts per strand, both strands give 0
  // to 5, plus 0 to 2 and minus 3 to 5; nucleotide searches have 0 to 1, 0 to 0 and 1 to 1.
  // Proteins have context 0 alone.
  uint8_t strand = query ? SeqLocStrand(query) : uint8_t(STRAND_BOTH);
  if (strands == STRAND_PLUS || strands == STRAND_MINUS) strand = strands;
  const int16_t per_strand = translates_query(program) ? 3 : program == kLegacyQuorln ? 1 : 0;
  const bool minus = strand == STRAND_MINUS;
  // Minus counts as both here because the last context is then that of the second strand.
  const bool both = minus || strand == STRAND_BOTH;
  *first = minus ? per_strand : 0;
  *last = per_strand == 0 ? 0 : int16_t((both ? 2 : 1) * per_strand - 1);
}

}  // namespace quorl
