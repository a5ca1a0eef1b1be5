/*
 * Searches one subject and hands back the HSPs that survive the e-value cut.
 * s_QuorlSetUpAuxStructures picks the word finder and gapped scorer for the lookup table;
 * s_QuorlSearchEngineCore then sends the sequence, or one reading frame after another, through
 * search_context, which cuts it into overlapping chunks for search_chunk. HSPs go from
 * aux->spare_list into the list of the context and then into that of the subject. The subject
 * block is changed in place on the way, so a block and an aux serve one search at a time.
 */
#include "search_core/engine/subject_search.h"

#include <algorithm>

#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/engine/parameters.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/indexed_hits.h"
#include "search_core/extend/nucleotide_hits.h"
#include "search_core/extend/protein_hits.h"
#include "search_core/extend/smith_waterman.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/linking.h"
#include "search_core/pattern/align.h"
#include "search_core/pattern/compile.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

constexpr int32_t kChunkLength = 5000000;
constexpr int32_t kChunkOverlap = 100;
// The step is a multiple of four, so a chunk of packed nucleotides begins on a byte boundary:
// 4999900 / 4 = 1249975 exactly.
constexpr int32_t kChunkStep = kChunkLength - kChunkOverlap;
constexpr int16_t kStatusAppendFailed = 1;

bool compares_packed_nucleotides(QuorlProgramNumber program) {
  return program == kQuorln || program == kPhiQuorln;
}

bool wants_to_stop(QuorlInterrupt interrupt, SQuorlProgress* progress) {
  return interrupt && interrupt(progress);
}

// Everything that the stages of one subject's search read.
struct SubjectSearch {
  QuorlProgramNumber program;
  const QuorlSequenceBlk* query;
  const QuorlQueryInfo* query_info;
  QuorlSequenceBlk* subject;
  const LookupTableWrap* lookup_wrap;
  QUORL_GapAlignStruct* gap_align;
  const QuorlScoringParameters* score_params;
  const QuorlInitialWordParameters* word_params;
  const QuorlExtensionParameters* ext_params;
  const QuorlHitSavingParameters* hit_params;
  Quorl_Diagnostics* diagnostics;
  QuorlCoreAuxStruct* aux;
  QuorlInterrupt interrupt;
  SQuorlProgress* progress;
  int32_t nucleotide_length;  // of a translated subject
  int32_t hsp_limit;

  int16_t search_context(Quorl_HSPList** found);

 private:
  bool gapped() const { return score_params->options->gapped; }
  bool out_of_frame() const { return score_params->options->out_of_frame; }
  bool in_nucleotides() const {  // positions of out-of-frame alignments on the subject
    return out_of_frame() && Quorl_SubjectIsTranslated(program);
  }
  // Turns a residue of the current frame into its place in the interleaved sequence, where the
  // reverse strand begins after nucleotide_length + 1 entries. With 1000 nucleotides, residue 10
  // is at 30 + 1 = 31 in frame 2 and at 30 + 1002 = 1032 in frame -2.
  int32_t nucleotide_position(int32_t residue) const {
    const int32_t frame = subject->frame;
    return 3 * residue + (frame > 0 ? frame - 1 : nucleotide_length - frame);
  }
  void move_hits_to_mixed_frames(int32_t chunk_start);
  int16_t search_chunk(int32_t chunk_start);
};

// Out-of-frame alignment works on interleaved frames, where positions count nucleotides.
void SubjectSearch::move_hits_to_mixed_frames(int32_t chunk_start) {
  // Residue r of phase p goes to 3 * r + p, counted from the start of the strand's first frame. If
  // that frame starts at 0 and the second at 101, position 111 is residue 10 of phase 1 and
  // becomes 31.
  const auto query_position = [this](int32_t position) {
    const int32_t context = BSearchContextInfo(position, query_info);
    const int32_t phase = context % 3;
    const QuorlContextInfo* contexts = query_info->contexts;
    return 3 * (position - contexts[context].query_offset) +
           contexts[context - phase].query_offset + phase;
  };
  for (QuorlInitialHit& hit : aux->init_hits->hits) {
    if (Quorl_SubjectIsTranslated(program)) {
      // chunk_start is added before the scaling, so these hits already refer to the whole subject
      // and search_context must not shift them again.
      hit.subject_offset = nucleotide_position(hit.subject_offset + chunk_start);
      if (hit.ungapped) {
        hit.ungapped->subject_start =
            nucleotide_position(hit.ungapped->subject_start + chunk_start);
      }
    } else {
      if (hit.ungapped) hit.ungapped->query_start = query_position(hit.ungapped->query_start);
      hit.query_offset = query_position(hit.query_offset);
    }
  }
  Quorl_InitHitListSortByScore(aux->init_hits);
}

// Both stages over the subject as it stands; the HSPs are in aux->spare_list.
int16_t SubjectSearch::search_chunk(int32_t chunk_start) {
  QuorlInitHitList* init_hits = aux->init_hits;
  QuorlInitHitListReset(init_hits);
  if (aux->word_finder) {
    aux->word_finder(subject, query, query_info, lookup_wrap, gap_align->scores.rows, word_params,
                     aux->word_state, aux->offset_pairs.data(),
                     static_cast<int32_t>(aux->offset_pairs.size()), init_hits,
                     diagnostics ? diagnostics->ungapped_stats : nullptr);
    if (init_hits->hits.empty()) return 0;
  }
  if (!gapped()) {
    return QUORL_GetUngappedHSPList(init_hits, query_info, subject, hit_params->options,
                                    &aux->spare_list);
  }

  const int32_t chunk_length = subject->length;
  if (out_of_frame()) {
    move_hits_to_mixed_frames(chunk_start);
    // Positions count nucleotides here, so the scorer needs the nucleotide length. The chunk's
    // length is put back before the status is looked at, so a failure restores it too.
    if (in_nucleotides()) subject->length = nucleotide_length;
  }
  const int16_t status = aux->gapped_score(
      program, query, query_info, subject, gap_align, score_params, ext_params, hit_params,
      init_hits, &aux->spare_list, diagnostics ? diagnostics->gapped_stats : nullptr, nullptr);
  subject->length = chunk_length;
  if (status != 0 || !aux->spare_list || aux->spare_list->hsp_count == 0) return status;
  Quorl_HSPListPurgeHSPsWithCommonEndpoints(program, aux->spare_list);
  Quorl_HSPListAdjustOddQuorlnScores(aux->spare_list, true, gap_align->score_block);
  Quorl_HSPListSortByScore(aux->spare_list);
  return 0;
}

// The stretches of a chunk that the word scan leaves out, in the chunk's own positions.
std::vector<SSeqRange> ranges_in_chunk(const QuorlSequenceBlk& whole, int32_t start,
                                       int32_t length) {
  std::vector<SSeqRange> ranges;
  for (uint32_t i = 0; i < whole.range_count; ++i) {
    // Ranges are shifted to the chunk and cut at its ends; one that ends before the chunk gets a
    // right below its left and is dropped. For start 4999900, the range 4999950 to 5000050 becomes
    // 50 to 150.
    const SSeqRange range = {std::max(whole.ranges[i].left - start, 0),
                             std::min(whole.ranges[i].right - start, length)};
    if (range.left <= range.right) ranges.push_back(range);
  }
  return ranges;
}

// Searches the subject's sequence, or its current frame, in chunks that bound the memory of the
// word finders.
int16_t SubjectSearch::search_context(Quorl_HSPList** found) {
  const QuorlSequenceBlk whole = *subject;
  // A length of 12000000 gives 11999900 / 4999900 + 1 = 3 chunks, which start at 0, 4999900 and
  // 9999800; the last is 2000200 long. An empty sequence still gives one chunk, of length 0.
  const int32_t chunks = (whole.length - kChunkOverlap) / kChunkStep + 1;
  int16_t status = 0;
  std::vector<SSeqRange> chunk_ranges;
  for (int32_t chunk = 0; chunk < chunks && status == 0; ++chunk) {
    const int32_t start = chunk * kChunkStep;
    subject->chunk_index = chunk;
    subject->sequence = whole.sequence + (compares_packed_nucleotides(program) ? start / 4 : start);
    subject->length = std::min(whole.length - start, kChunkLength);
    if (whole.length > kChunkLength && whole.range_count > 0) {
      chunk_ranges = ranges_in_chunk(whole, start, subject->length);
      subject->ranges = chunk_ranges.data();
      subject->range_count = static_cast<uint32_t>(chunk_ranges.size());
    }

    status = search_chunk(start);
    Quorl_HSPList* hsps = aux->spare_list;
    // A failed status leaves through the loop condition, so the subject's fields are put back on
    // this path too.
    if (status != 0 || !hsps || hsps->hsp_count == 0) continue;
    if (wants_to_stop(interrupt, progress)) {
      status = kStatusInterrupted;
      continue;
    }
    hsps->oid = subject->ordinal_id;
    if (!in_nucleotides()) Quorl_HSPListAdjustOffsets(hsps, start);
    // The merge needs the seam between two chunks in the units of the HSPs, which are nucleotides
    // for out-of-frame alignments on a translated subject.
    const int32_t split = in_nucleotides() ? nucleotide_position(start) : start;
    status =
        Quorl_HSPListsMerge(&aux->spare_list, found, hsp_limit, &split, INT32_MIN, kChunkOverlap);
  }
  subject->sequence = whole.sequence;
  subject->length = whole.length;
  subject->ranges = whole.ranges;
  subject->range_count = whole.range_count;
  return status;
}

// An empty list serves the next subject again.
void recycle(Quorl_HSPList* list, QuorlCoreAuxStruct* aux) {
  if (aux->spare_list) {
    Quorl_HSPListFree(list);
    return;
  }
  list->is_heap = false;
  aux->spare_list = list;
}

}  // namespace

// profile_contexts is freed here although the set-up does not make it, so whoever assigns it gives
// it away.
QuorlCoreAuxStruct::~QuorlCoreAuxStruct() {
  QuorlExtendWordFree(word_state);
  QUORL_InitHitListFree(init_hits);
  Quorl_HSPListFree(spare_list);
  QuorlQueryInfoFree(profile_contexts);
}

void s_QuorlSetUpAuxStructures(const LookupTableWrap* lookup_wrap,
                               const QuorlInitialWordParameters* word_params,
                               const QuorlExtensionOptions* ext_options, int32_t query_length,
                               QuorlCoreAuxStruct* aux) {
  aux->gapped_score = &QUORL_GetGappedScore;
  switch (lookup_wrap->kind) {
    case eProteinTable:
    case eCompressedProteinTable:
      aux->word_finder = &QuorlAaWordFinder;
      break;
    case eLargeWordNaTable:
    case eSmallNaTable:
    case eStandardNaTable:
      aux->word_finder = &QuorlNaWordFinder;
      break;
    case eProteinPatternTable:
    case eNaPatternTable:
      aux->word_finder = &PHIQuorlWordFinder;
      aux->gapped_score = &PHIGetGappedScore;
      break;
    case eProfileDbTable:
      aux->word_finder = &QuorlRPSWordFinder;
      break;
    case eIndexedDbTable:
      aux->word_finder = &QG_IndexedWordFinder;
      break;
  }
  // Smith-Waterman needs no word hits, so the finder chosen above is dropped, and search_chunk
  // takes the null pointer as the sign to skip the word stage. A pattern search keeps its own
  // scorer.
  if (ext_options->prelim_method == kExtendSmithWaterman) {
    aux->word_finder = nullptr;
    if (aux->gapped_score != &PHIGetGappedScore) {
      aux->gapped_score = &QUORL_SmithWatermanGetGappedScore;
    }
  }
  QuorlExtendWordNew(query_length, word_params, &aux->word_state);
  aux->init_hits = QUORL_InitHitListNew();
  aux->offset_pairs.resize(GetOffsetArraySize(lookup_wrap));
}

// The caller owns the list in hsp_list_out. It stays null when nothing was found, when the e-value
// cut left nothing, and when the search failed or was interrupted.
int16_t s_QuorlSearchEngineCore(
    QuorlProgramNumber program, const QuorlSequenceBlk* query, const QuorlQueryInfo* query_info,
    QuorlSequenceBlk* subject, const LookupTableWrap* lookup_wrap, QUORL_GapAlignStruct* gap_align,
    const QuorlScoringParameters* score_params, const QuorlInitialWordParameters* word_params,
    const QuorlExtensionParameters* ext_params, const QuorlHitSavingParameters* hit_params,
    Quorl_Diagnostics* diagnostics, QuorlCoreAuxStruct* aux, Quorl_HSPList** hsp_list_out,
    QuorlInterrupt interrupt, SQuorlProgress* progress) {
  *hsp_list_out = nullptr;
  const QuorlSequenceBlk whole = *subject;
  const bool profiles = Quorl_ProgramIsQdomain(program);
  const bool gapped = score_params->options->gapped;
  const int32_t hsp_limit = QuorlHspNumMax(gapped, hit_params->options);
  const QuorlQueryInfo* searched = profiles ? aux->profile_contexts : query_info;
  // The initializers follow the order of the members, and SubjectSearch must stay an aggregate for
  // this: a constructor or a private data member would break it.
  SubjectSearch search = {program,     query,      searched,     subject,
                          lookup_wrap, gap_align,  score_params, word_params,
                          ext_params,  hit_params, diagnostics,  aux,
                          interrupt,   progress,   whole.length, hsp_limit};

  Quorl_HSPList* combined = nullptr;
  // Searches one frame or sequence and adds its HSPs to the subject's list. The interrupt is asked
  // even when there were no hits, and the nonzero status then makes the code below drop what was
  // gathered.
  const auto search_and_append = [&]() -> int16_t {
    Quorl_HSPList* found = nullptr;
    int16_t status = search.search_context(&found);
    if (status != 0) {
      Quorl_HSPListFree(found);
      return status;
    }
    if (found && Quorl_HSPListAppend(&found, &combined, hsp_limit) != 0) return kStatusAppendFailed;
    return wants_to_stop(interrupt, progress) ? kStatusInterrupted : 0;
  };

  int16_t status = 0;
  if (Quorl_SubjectIsTranslated(program) || program == kRpsTquorln) {
    int first = 0;
    int last = kFrameCount - 1;
    uint8_t* frames;
    int32_t* query_offsets = nullptr;
    const int32_t* offsets;
    if (program == kRpsTquorln) {  // the query stands in the subject's place, already translated
      // The loop adds 1 to step over the sentinel before a frame, but these offsets count from the
      // first residue, so the base moves back by one.
      frames = whole.sequence - 1;
      offsets = query_offsets = ContextOffsetsToOffsetArray(query_info);
    } else {
      // Strand choice 1 keeps contexts 0 to 2, the forward frames, and 2 keeps 3 to 5; an
      // out-of-frame search runs all six.
      if (score_params->options->out_of_frame) {
        QUORL_GetAllTranslations(whole.sequence, kEncodingPacked, whole.length, whole.genetic_code,
                                 nullptr, nullptr, &subject->mixed_frame_sequence);
        subject->owns_mixed_frame = true;
      } else if (whole.strand_choice == 1) {
        last = 2;
      } else if (whole.strand_choice == 2) {
        first = 3;
      }
      aux->translator.translate(whole.sequence, whole.length, whole.genetic_code);
      frames = aux->translator.buffer();
      offsets = aux->translator.offsets().data();
    }
    for (int context = first; context <= last && status == 0; ++context) {
      // kQuorlx is passed because QUORL_ContextToFrame goes by the query's side of a program: with
      // a protein query it would answer 0 for each context.
      subject->frame = QUORL_ContextToFrame(kQuorlx, context);
      subject->sequence = frames + offsets[context] + 1;
      subject->length = std::max(offsets[context + 1] - offsets[context] - 1, 0);
      status = search_and_append();
    }
    __sfree(&query_offsets);
  } else {
    subject->frame = compares_packed_nucleotides(program) ? 1 : 0;
    status = search_and_append();
  }
  // Linking is given subject->length, so the subject's own length must replace that of the last
  // frame before it.
  subject->sequence = whole.sequence;
  subject->length = whole.length;
  if (status != 0 || !combined) {
    Quorl_HSPListFree(combined);
    return status;
  }

  const QuorlScoreBlk* sbp = gap_align->score_block;
  if (hit_params->link_params) {
    QUORL_LinkHsps(program, combined, searched, subject->length, sbp, hit_params->link_params,
                   gapped);
  } else if (!Quorl_ProgramIsPhiQuorl(program) && !profiles) {
    Quorl_HSPListGetEvalues(searched, combined, gapped, sbp, 0.0, 1.0);
  }
  status = Quorl_HSPListReapByEvalue(combined, hit_params->options);
  // The cut may leave nothing: the output then stays null, the statistics are not touched, and the
  // empty list goes back to aux.
  if (combined->hsp_count == 0) {
    recycle(combined, aux);
    return status;
  }
  if (diagnostics && diagnostics->gapped_stats) {
    ++diagnostics->gapped_stats->subjects_with_hsps;
    diagnostics->gapped_stats->good_hsps += combined->hsp_count;
  }
  *hsp_list_out = combined;
  return status;
}

}  // namespace quorl
