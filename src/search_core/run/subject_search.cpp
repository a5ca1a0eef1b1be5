/*
 * Searches one subject and hands back those of its HSPs that pass the expect value.
 * s_QuorlSearchEngineCore makes the contexts, cuts them into overlapping chunks, lets each chunk
 * leave its HSPs in aux->spare_list, and merges these first by chunk and then by context before it
 * judges them. The QuorlCoreAuxStruct carries the state from step to step, so
 * s_QuorlSetUpAuxStructures must have prepared it. The subject block itself is rewritten for a
 * chunk and restored afterwards. For a long subject several threads can search the chunks
 * beforehand; the owner then merges the results in their usual order.
 */
#include "search_core/run/subject_search.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <span>
#include <utility>

#include "runtime/files/part_reader.h"
#include "runtime/record.h"
#include "runtime/threads/workers.h"
#include "search_core/engine/memory.h"
#include "search_core/engine/options.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/extend/hits/indexed_hits.h"
#include "search_core/extend/hits/nucleotide_hits.h"
#include "search_core/extend/hits/pattern_hits.h"
#include "search_core/extend/hits/profile_hits.h"
#include "search_core/extend/hits/protein_hits.h"
#include "search_core/extend/pattern/align.h"
#include "search_core/extend/smith_waterman.h"
#include "search_core/hsp/hsp_list.h"
#include "search_core/hsp/linking.h"
#include "search_core/lookup/packed_bases.h"
#include "search_core/stats/parameters.h"
#include "search_core/stats/score_block.h"

namespace quorl {
namespace {

constexpr int32_t kChunkLength = 5000000;
constexpr int32_t kChunkOverlap = 100;
// The step, 4999900, is a multiple of 4, so a chunk of nucleotides packed four to a byte starts on
// a whole byte. letters_of_chunk relies on that, so a new length or overlap has to keep it.
constexpr int32_t kChunkStep = kChunkLength - kChunkOverlap;
constexpr int16_t kStatusAppendFailed = 1;

// Shorter subjects are not worth the tools that other threads need to help with them.
constexpr int32_t kSharedLength = 200000;

// A subject as it is stored, or one frame of its translation.
struct SubjectContext {
  int16_t frame;
  uint8_t* sequence;
  int32_t length;

  // Any letters beyond the overlap of the last full step make one more chunk: a length of 10000000
  // gives 9999900 / 4999900 + 1 = 3 chunks, the last with 200 letters from 9999800. The division
  // rounds toward zero, so a context shorter than the overlap, even an empty one, still has one
  // chunk.
  int32_t chunk_count() const { return (length - kChunkOverlap) / kChunkStep + 1; }
};

// What a chunk gave that was searched before its turn.
struct ChunkResult {
  int16_t status = 0;
  Owned<Quorl_HSPList, Quorl_HSPListFree> hsps;
};

// Everything that the stages of one subject's search read.
struct SubjectSearch : SearchThread {
  QuorlSequenceBlk* subject;
  QuorlCoreAuxStruct* aux;
  int32_t nucleotide_length;          // of a translated subject
  // The entries stand in the order in which search_context asks for them, and next_chunk takes
  // them from the front.
  std::span<ChunkResult> ahead = {};  // of the chunks that come next; empty when none was searched

  int16_t search_chunk(const SubjectContext& context, int32_t chunk);
  int16_t search_context(const SubjectContext& context, Quorl_HSPList** found);

 private:
  bool gapped() const { return score_params->options->gapped; }
  bool out_of_frame() const { return score_params->options->out_of_frame; }
  bool in_nucleotides() const {  // positions of out-of-frame alignments on the subject
    return out_of_frame() && Quorl_SubjectIsTranslated(program);
  }
  // Reverse frames lie behind the whole forward strand. With 300 nucleotides, residue 10 is at 30
  // + 1 = 31 in frame 2 and at 30 + 300 + 2 = 332 in frame -2. It reads subject->frame, which must
  // be that of the context in hand.
  int32_t nucleotide_position(int32_t residue) const {
    const int32_t frame = subject->frame;
    return 3 * residue + (frame > 0 ? frame - 1 : nucleotide_length - frame);
  }
  void move_hits_to_mixed_frames(int32_t chunk_start);
  int16_t search_letters(int32_t chunk_start);
  int16_t next_chunk(const SubjectContext& context, int32_t chunk);
};

// Out-of-frame alignment works on interleaved frames, where positions count nucleotides.
void SubjectSearch::move_hits_to_mixed_frames(int32_t chunk_start) {
  // The three frames of a strand become one sequence that begins where the first of them began. If
  // context 4 starts at 400 and context 3 at 300, position 410 has phase 1 and becomes 3 * 10 +
  // 300 + 1 = 331.
  const auto query_position = [this](int32_t position) {
    const int32_t context = BSearchContextInfo(position, query_info);
    const int32_t phase = context % 3;
    const QuorlContextInfo* contexts = query_info->contexts;
    return 3 * (position - contexts[context].query_offset) +
           contexts[context - phase].query_offset + phase;
  };
  for (QuorlInitialHit& hit : aux->init_hits->hits) {
    if (Quorl_SubjectIsTranslated(program)) {
      // The chunk's start is added here, before the conversion, because the mixed sequence covers
      // the whole subject. For this reason search_context must not shift these HSPs again.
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
int16_t SubjectSearch::search_letters(int32_t chunk_start) {
  QuorlInitHitList* init_hits = aux->init_hits;
  // Hits come from one of three places: lists made beforehand for the contexts, hits that the
  // caller has already put into init_hits, or the word finder. The list must be reset only in the
  // last case, or the caller's hits would be lost.
  if (!aux->context_hits.empty()) {
    const bool translated = Quorl_SubjectIsTranslated(program);
    *init_hits = aux->context_hits[translated ? QUORL_FrameToContext(subject->frame, program) : 0];
  } else if (!aux->has_hits) {
    QuorlInitHitListReset(init_hits);
    if (aux->word_finder) {
      aux->word_finder({query, query_info, lookup_wrap, gap_align->scores.rows, word_params,
                        aux->word_state, aux->offset_pairs},
                       subject, init_hits, diagnostics ? diagnostics->ungapped_stats : nullptr);
    }
  }
  // Without a word finder an empty list says nothing, and the gapped stage must still see the
  // subject. This return leaves aux->spare_list as it was, so that has to be null or empty on
  // entry, or old HSPs would count as this chunk's.
  if (aux->word_finder && init_hits->hits.empty()) return 0;
  if (!gapped()) {
    return QUORL_GetUngappedHSPList(init_hits, query_info, subject, &aux->spare_list);
  }

  const int32_t chunk_length = subject->length;
  if (out_of_frame()) {
    move_hits_to_mixed_frames(chunk_start);
    // The gapped stage now gets subject positions in nucleotides of the whole subject, so the
    // length has to be in the same units. The chunk's length is put back right after the call,
    // also when it failed.
    if (in_nucleotides()) subject->length = nucleotide_length;
  }
  const int16_t status = aux->gapped_score(*this, subject, gap_align, init_hits, &aux->spare_list,
                                           diagnostics ? diagnostics->gapped_stats : nullptr);
  subject->length = chunk_length;
  if (status != 0 || !aux->spare_list || aux->spare_list->hsp_count == 0) return status;
  Quorl_HSPListPurgeHSPsWithCommonEndpoints(program, aux->spare_list);
  Quorl_HSPListAdjustOddQuorlnScores(aux->spare_list, true, gap_align->score_block);
  // The sort comes last, since the purge removes HSPs and the adjustment can change scores.
  Quorl_HSPListSortByScore(aux->spare_list);
  return 0;
}

// The stretches of a chunk that the word scan leaves out, in the chunk's own positions.
std::vector<SSeqRange> ranges_in_chunk(const QuorlSequenceBlk& whole, int32_t start,
                                       int32_t length) {
  std::vector<SSeqRange> ranges;
  for (uint32_t i = 0; i < whole.range_count; ++i) {
    // With a chunk that starts at 4999900, the range 5000000 to 5000200 becomes 100 to 300. A
    // range wholly outside ends up with its left end above its right one and is dropped; one that
    // ends just at the start is kept as 0 to 0.
    const SSeqRange range = {std::max(whole.ranges[i].left - start, 0),
                             std::min(whole.ranges[i].right - start, length)};
    if (range.left <= range.right) ranges.push_back(range);
  }
  return ranges;
}

// Packed nucleotides of a chunk. To copy them from their file costs less than to map its pages,
// which can take longer than the scan.
uint8_t* letters_of_chunk(const QuorlSequenceBlk& whole, int32_t start, int32_t length,
                          WorkBuffer* buffer) {
  constexpr int32_t kShort = 1 << 16;
  const int32_t byte = start / kBasesPerByte;
  // Rounded up, so that a last byte that is only partly filled is read too.
  const auto size = static_cast<size_t>((length + kBasesPerByte - 1) / kBasesPerByte);
  if (whole.file && length >= kShort && !whole.file->is_overused()) {
    buffer->reserve(size);
    // A failed read is no error, since the letters can still be had from whole.sequence below. The
    // buffer's content holds until the next chunk that uses the same buffer, which is why each
    // helper has its own.
    if (whole.file->read(whole.file_offset + byte, size, buffer->bytes())) return buffer->bytes();
  }
  return whole.sequence + byte;
}

// The HSPs are in aux->spare_list.
int16_t SubjectSearch::search_chunk(const SubjectContext& context, int32_t chunk) {
  // The stages see the chunk as if it were a whole subject. This copy brings back the frame,
  // length, letters and ranges at the end, whatever the status.
  const QuorlSequenceBlk whole = *subject;
  const int32_t start = chunk * kChunkStep;
  subject->frame = context.frame;
  subject->chunk_index = chunk;
  subject->length = std::min(context.length - start, kChunkLength);
  subject->sequence = compares_nucleotides(program)
                          ? letters_of_chunk(whole, start, subject->length, &aux->chunk_letters)
                          : context.sequence + start;
  // The subject points into this vector while the chunk is searched. It must live until
  // search_letters has returned, and the restored block no longer refers to it.
  std::vector<SSeqRange> chunk_ranges;
  if (context.length > kChunkLength && whole.range_count > 0) {
    chunk_ranges = ranges_in_chunk(whole, start, subject->length);
    subject->ranges = chunk_ranges.data();
    subject->range_count = static_cast<uint32_t>(chunk_ranges.size());
  }
  const int16_t status = search_letters(start);
  *subject = whole;
  return status;
}

// Gives the chunk's HSPs in aux->spare_list either way, so search_context need not know whether
// they were found just now or beforehand. The chunk number is not compared with the stored result,
// so chunks must be asked for in the order of search_together's pieces.
int16_t SubjectSearch::next_chunk(const SubjectContext& context, int32_t chunk) {
  if (ahead.empty()) return search_chunk(context, chunk);
  ChunkResult& result = ahead.front();
  ahead = ahead.subspan(1);
  Quorl_HSPList* const hsps = result.hsps.release();
  // The lists change places: the former spare list goes to the result and is freed with it. When
  // the chunk gave nothing, the spare list becomes null, which search_context takes as no HSPs.
  result.hsps.reset(std::exchange(aux->spare_list, hsps));
  return result.status;
}

// Searches a context in chunks that bound the memory of the word finders.
int16_t SubjectSearch::search_context(const SubjectContext& context, Quorl_HSPList** found) {
  int16_t status = 0;
  for (int32_t chunk = 0; chunk < context.chunk_count() && status == 0; ++chunk) {
    status = next_chunk(context, chunk);
    Quorl_HSPList* hsps = aux->spare_list;
    // After a failure this leads to the loop's condition, which ends the loop.
    if (status != 0 || !hsps || hsps->hsp_count == 0) continue;
    if (wants_to_stop()) {
      status = kStatusInterrupted;
      continue;
    }
    hsps->oid = subject->ordinal_id;
    const int32_t start = chunk * kChunkStep;
    // Moves the HSPs from the chunk to the context: offset 50 in chunk 1 becomes 4999950.
    // Out-of-frame positions on a translated subject already had the start added in
    // move_hits_to_mixed_frames.
    if (!in_nucleotides()) Quorl_HSPListAdjustOffsets(hsps, start);
    // Where this chunk begins, in the units of the HSPs, so that the merge can find those in the
    // overlap. For chunk 1 in frame 1 of an out-of-frame search that is 3 * 4999900 = 14999700.
    const int32_t split = in_nucleotides() ? nucleotide_position(start) : start;
    status =
        Quorl_HSPListsMerge(&aux->spare_list, found, INT32_MAX, &split, INT32_MIN, kChunkOverlap);
  }
  return status;
}

// Lets so many threads help with the hits of the next subject or chunk.
void share_hits(int32_t thread_count, QuorlCoreAuxStruct* aux, QUORL_GapAlignStruct* gap_align) {
  aux->word_state->thread_count = gap_align->thread_count = thread_count;
}

// What a thread needs to help with the subject of another one.
class HelperTools {
 public:
  // The subject block is copied, because search_chunk writes into it and two threads cannot share
  // one. The letters behind it are not copied.
  HelperTools(const SubjectSearch& helped, const QuorlSequenceBlk& subject,
              OwnedWorkspace gap_align)
      : subject_(subject), gap_align_(std::move(gap_align)), diagnostics_(Quorl_DiagnosticsInit()) {
    s_QuorlSetUpAuxStructures(helped.lookup_wrap, helped.word_params, helped.ext_params->options,
                              helped.query->length, &aux_);
    share_hits(helped.aux->thread_count, &aux_, gap_align_.get());
  }

  // The same search with these tools.
  SubjectSearch search_like(const SubjectSearch& helped) {
    // The copy keeps pointing to the query, the word table and the parameters, which the threads
    // share; what a search writes to is replaced. The result refers to members of this object and
    // must not outlive it.
    SubjectSearch search = helped;
    search.subject = &subject_;
    search.gap_align = gap_align_.get();
    search.diagnostics = diagnostics_.get();
    search.aux = &aux_;
    return search;
  }
  const Quorl_Diagnostics* diagnostics() const { return diagnostics_.get(); }

 private:
  QuorlSequenceBlk subject_;
  OwnedWorkspace gap_align_;
  QuorlCoreAuxStruct aux_;
  Owned<Quorl_Diagnostics, Quorl_DiagnosticsFree> diagnostics_;
};

// Lets threads without work of their own take chunks of a long subject. Chunks know nothing of each
// other, so their results are the same as in their turn.
std::vector<ChunkResult> search_together(const SubjectSearch& owners,
                                         std::span<const SubjectContext> contexts) {
  struct Piece {
    const SubjectContext* context;
    int32_t chunk;
  };
  // Context by context and chunk by chunk, the same order as the loops that later use the results.
  std::vector<Piece> pieces;
  for (const SubjectContext& context : contexts) {
    for (int32_t i = 0; i < context.chunk_count(); ++i) pieces.push_back({&context, i});
  }
  // More threads than pieces would find nothing to do: six frames of one chunk each occupy at most
  // six. With a single piece the empty result makes the owner search it in turn, where threads can
  // still share its hits.
  const int32_t threads = std::min(owners.aux->thread_count, static_cast<int32_t>(pieces.size()));
  if (threads < 2) return {};

  std::vector<ChunkResult> results(pieces.size());
  std::vector<std::unique_ptr<HelperTools>> tools(static_cast<size_t>(threads));
  std::atomic<size_t> next = 0;
  const QuorlSequenceBlk whole = *owners.subject;  // which the owner changes for each chunk
  const WorkspaceMaker new_workspace = workspaces_like(*owners.gap_align);
  run_workers(threads, [&](int32_t worker) {
    // A piece is taken before any tools are made, so a thread that comes too late does not pay for
    // a workspace.
    size_t i = next++;
    if (i >= pieces.size()) return;
    // Worker 0 goes on with the owner's own subject, workspace and aux; the others get theirs
    // below.
    SubjectSearch search = owners;
    if (worker > 0) {
      tools[worker] = std::make_unique<HelperTools>(owners, whole, new_workspace());
      search = tools[worker]->search_like(owners);
    }
    for (; i < pieces.size(); i = next++) {
      // A failure does not stop the other pieces. It is kept with its chunk, and search_context
      // meets the first one in order, as it would without helpers.
      results[i].status = search.search_chunk(*pieces[i].context, pieces[i].chunk);
      Quorl_HSPList*& hsps = search.aux->spare_list;
      // A list with HSPs moves to the result and leaves null behind, so the next piece cannot add
      // to it. An empty list stays for reuse.
      if (hsps && hsps->hsp_count > 0) results[i].hsps.reset(std::exchange(hsps, nullptr));
    }
  });
  // Helpers count in diagnostics of their own, which are added here by one thread after the
  // workers are done, so the counters need no lock.
  for (const auto& helper : tools) {
    if (helper) Quorl_DiagnosticsUpdate(owners.diagnostics, helper->diagnostics());
  }
  return results;
}

// What is searched of a subject: itself, or the frames of its translation.
class SubjectContexts {
 public:
  // There is no check of the bound: at most kFrameCount contexts fit.
  void add(const SubjectContext& context) { contexts_[count_++] = context; }
  std::span<const SubjectContext> all() const { return {contexts_.data(), count_}; }

 private:
  std::array<SubjectContext, kFrameCount> contexts_;
  size_t count_ = 0;
};

const FrameTranslator& translated(const QuorlSequenceBlk& subject, QuorlCoreAuxStruct* aux) {
  // share_hits sets this count, so it must run before the translation of each subject. The frames
  // returned belong to aux and last until its next translation.
  const int32_t threads = aux->word_state->thread_count;
  if (threads > 1) {
    aux->shared_frames.reset();  // the next ones can have their memory
    aux->shared_frames =
        shared_translation(subject.sequence, subject.length, subject.genetic_code, threads);
    return *aux->shared_frames;
  }
  aux->translator.translate(subject.sequence, subject.length, subject.genetic_code);
  return aux->translator;
}

SubjectContexts contexts_of(const SubjectSearch& search, const QuorlQueryInfo* query_info) {
  QuorlSequenceBlk* subject = search.subject;
  SubjectContexts contexts;
  const auto add_frames = [&contexts](uint8_t* frames, const auto* offsets, int first, int last) {
    for (int i = first; i <= last; ++i) {
      // One byte stands before each frame and is not part of it: offsets 0 and 101 mean 100
      // letters from byte 1. A frame without letters could come out as -1 and is set to 0.
      const auto length = static_cast<int32_t>(offsets[i + 1] - offsets[i] - 1);
      contexts.add(
          {QUORL_ContextToFrame(kQuorlx, i), frames + offsets[i] + 1, std::max(length, 0)});
    }
  };
  if (search.program == kRpsTquorln) {  // the query stands in the subject's place, translated
    int32_t* offsets = ContextOffsetsToOffsetArray(query_info);
    // The sequence here begins with its first letter, without the leading byte that add_frames
    // skips, so the pointer is set back by one.
    add_frames(subject->sequence - 1, offsets, 0, kFrameCount - 1);
    __sfree(&offsets);
  } else if (Quorl_SubjectIsTranslated(search.program)) {
    const bool out_of_frame = search.score_params->options->out_of_frame;
    if (out_of_frame) {
      // The mixed frames are made before any chunk is searched, so that the copies of the subject
      // block that chunks and helpers work on have the pointer too.
      QUORL_GetAllTranslations(subject->sequence, kEncodingPacked, subject->length,
                               subject->genetic_code, nullptr, nullptr,
                               &subject->mixed_frame_sequence);
      subject->owns_mixed_frame = true;
    }
    const FrameTranslator& translator = translated(*subject, search.aux);
    // Strand 1 takes frames 0 to 2, strand 2 those from 3 on, and any other value both.
    // Out-of-frame alignment moves between frames, and the choice is not applied to it here.
    const int32_t strand = out_of_frame ? 0 : subject->strand_choice;
    add_frames(translator.buffer(), translator.offsets().data(), strand == 2 ? 3 : 0,
               strand == 1 ? 2 : kFrameCount - 1);
  } else {
    const bool nucleotides = compares_nucleotides(search.program);
    contexts.add({int16_t(nucleotides ? 1 : 0), subject->sequence, subject->length});
  }
  return contexts;
}

// An empty list serves the next subject again.
void recycle(Quorl_HSPList* list, QuorlCoreAuxStruct* aux) {
  // There is room for one spare list. If the place is taken, the new list is freed, or one of the
  // two would leak.
  if (aux->spare_list) {
    Quorl_HSPListFree(list);
    return;
  }
  list->is_heap = false;
  aux->spare_list = list;
}

}  // namespace

// Frees the members held by plain pointers. Copying is deleted in the class, so no two objects
// free the same ones.
QuorlCoreAuxStruct::~QuorlCoreAuxStruct() {
  QuorlExtendWordFree(word_state);
  QUORL_InitHitListFree(init_hits);
  Quorl_HSPListFree(spare_list);
}

// Meant to be called once for each aux, since the new workspaces replace the pointers without
// freeing what they held.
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
  if (ext_options->prelim_method == kExtendSmithWaterman) {
    // Null tells search_letters to find no words and to pass subjects on even without hits, as
    // Smith-Waterman needs none to start from.
    aux->word_finder = nullptr;
    if (aux->gapped_score != &PHIGetGappedScore) {
      aux->gapped_score = &QUORL_SmithWatermanGetGappedScore;
    }
  }
  QuorlExtendWordNew(std::max(query_length, kFewestTableLetters), word_params, &aux->word_state);
  aux->init_hits = QUORL_InitHitListNew();
  // Sized once for the largest batch of word hits that the table can give, so the scan has its
  // room beforehand.
  aux->offset_pairs.resize(GetOffsetArraySize(lookup_wrap));
}

int16_t s_QuorlSearchEngineCore(const SearchThread& thread, QuorlSequenceBlk* subject,
                                QuorlCoreAuxStruct* aux, Quorl_HSPList** hsp_list_out) {
  *hsp_list_out = nullptr;
  const QuorlSequenceBlk whole = *subject;
  const auto& [program, query, query_info, score_params, ext_params, hit_params] =
      static_cast<const SearchStage&>(thread);
  QUORL_GapAlignStruct* const gap_align = thread.gap_align;
  const bool profiles = Quorl_ProgramIsQdomain(program);
  const bool gapped = score_params->options->gapped;
  SubjectSearch search = {thread, subject, aux, whole.length};
  // In a search of profiles the contexts of HSPs are those of the profile database, so everything
  // below that looks up a context uses `searched`. contexts_of still gets the thread's own
  // query_info, from which it takes the frames of the query.
  if (profiles) search.query_info = aux->profile_contexts;
  const QuorlQueryInfo* const searched = search.query_info;

  const bool shared = aux->thread_count > 1 && whole.length >= kSharedLength;
  // Also sets the count back to 1 for a short subject that follows a long one. It has to precede
  // contexts_of, which translates with as many threads as are set here.
  share_hits(shared ? aux->thread_count : 1, aux, gap_align);
  const SubjectContexts contexts = contexts_of(search, query_info);
  std::vector<ChunkResult> ahead;
  if (shared) {
    ahead = search_together(search, contexts.all());
    // The search holds only a view, so the vector must live until the last context is done.
    search.ahead = ahead;
  }
  Quorl_HSPList* combined = nullptr;
  int16_t status = 0;
  for (const SubjectContext& context : contexts.all()) {
    Quorl_HSPList* found = nullptr;
    // search_chunk puts the frame back to what it was before the chunk, and results found ahead do
    // not set it at all. It is set here because search_context needs it to convert the chunk's
    // start.
    subject->frame = context.frame;
    status = search.search_context(context, &found);
    if (status == 0 && found && Quorl_HSPListAppend(&found, &combined, INT32_MAX) != 0) {
      status = kStatusAppendFailed;
    }
    Quorl_HSPListFree(found);
    // search_context asks only after chunks with HSPs; this also lets a search stop that finds
    // nothing.
    if (status == 0 && thread.wants_to_stop()) status = kStatusInterrupted;
    if (status != 0) break;
  }
  if (status != 0 || !combined) {
    Quorl_HSPListFree(combined);
    return status;
  }
  // The limit on the number is applied only now. The merges above run without one, so that a good
  // HSP of a late frame is not lost to weaker ones of an early frame.
  Quorl_HSPListKeepBest(searched, combined, QuorlHspNumMax(gapped, hit_params->options));

  const QuorlScoreBlk* sbp = gap_align->score_block;
  // Linking gives the expect values itself, with the prepared tables in aux->linking when there
  // are any. Without linking they are computed one by one, but not for pattern and profile
  // searches.
  if (hit_params->link_params && aux->linking) {
    aux->linking->link(combined, subject->length);
  } else if (hit_params->link_params) {
    QUORL_LinkHsps(program, combined, searched, subject->length, sbp, hit_params->link_params,
                   gapped);
  } else if (!Quorl_ProgramIsPhiQuorl(program) && !profiles) {
    Quorl_HSPListGetEvalues(searched, combined, gapped, sbp, 0.0, 1.0);
  }
  status = Quorl_HSPListReapByEvalue(combined, hit_params->options);
  if (combined->hsp_count == 0) {
    // The caller gets null and not an empty list, and the list's memory serves the next subject.
    recycle(combined, aux);
    return status;
  }
  if (const Quorl_Diagnostics* diagnostics = thread.diagnostics;
      diagnostics && diagnostics->gapped_stats) {
    // The list was reaped by the limit of hit_params, which may be looser than the user's. With a
    // user's limit of 10, HSPs at 0.1, 10 and 50 count as two good ones and one subject, while the
    // third stays in the list if it passed the looser limit.
    const auto passed =
        std::count_if(combined->hsps, combined->hsps + combined->hsp_count,
                      [&](const Quorl_HSP* hsp) { return hsp->evalue <= thread.counted_evalue; });
    diagnostics->gapped_stats->subjects_with_hsps += passed > 0;
    diagnostics->gapped_stats->good_hsps += static_cast<int32_t>(passed);
  }
  *hsp_list_out = combined;
  return status;
}

}  // namespace quorl
