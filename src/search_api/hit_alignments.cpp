/*
 * Converts the hits of a search into chains of alignment records with scores.
 * QUORL_ResultsToSeqAlign goes through the queries, and query_alignments names each subject,
 * converts its hits and shifts the result from location to sequence positions. A gapped hit
 * becomes its own alignment, built from runs whose places are worked out by Row, while the
 * ungapped hits on a subject share one. Subjects from a database get a name only if it leads back
 * to the same sequence, else their ordinal number. Results are used up along the way: each hit
 * list is freed once it is converted.
 */
#include "search_api/hit_alignments.h"

#include <algorithm>
#include <cstdlib>
#include <string>
#include <utility>
#include <vector>

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/load_cache.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "search_api/frameshift_alignments.h"
#include "search_core/hsp/edit_script.h"
#include "search_core/hsp/hit_list.h"
#include "search_core/hsp/hsp.h"
#include "search_core/hsp/hsp_list.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqdb/reader.h"

namespace quorl {

namespace {

constexpr double kSmallestEvalue = 1e-180;  // what is below counts as 0

uint8_t strand_of(int16_t frame) {
  return frame > 0 ? STRAND_PLUS : frame < 0 ? STRAND_MINUS : STRAND_UNKNOWN;
}

// One row of an alignment: how positions of the search become positions of the sequence.
struct Row {
  // The sign gives the strand. For a translated row the size is the reading frame, 1 for the frame
  // that starts at the first letter.
  int16_t frame;
  int32_t length;  // of the whole sequence, in its own letters
  bool translated;

  // The first position of a stretch, on the plus strand.
  int32_t start(int32_t offset, int32_t count) const {
    // Minus-strand offsets count from the far end, so the stretch has to be mirrored with its
    // length. Untranslated, with length 100, offset 10 and count 5, the start is 85. Translated in
    // frame -1, offset 0 and count 10 give 100 - 1 - 30 + 1 = 70, so the stretch covers 70 to 99.
    // In frame 2, offset 4 gives 12 + 2 - 1 = 13.
    if (!translated) return frame < 0 ? length - offset - count : offset;
    return frame < 0 ? length + frame - 3 * (offset + count) + 1 : 3 * offset + frame - 1;
  }
  int32_t letters(int32_t count) const { return translated ? 3 * count : count; }
};

SeqId* two_ids(const SeqId* query_id, const SeqId* subject_id) {
  SeqId* first = SeqIdDup(query_id);
  // Without a query identifier there is nothing to link to, so the result is null and the subject
  // is left out as well.
  if (first) first->next = SeqIdDup(subject_id);
  return first;
}

SeqLoc* stretch(const Row& row, int32_t start, int32_t count, const SeqId* id) {
  // A negative start is the mark that runs_of sets for a gap. The row then gets an empty location
  // that still names its sequence.
  if (start < 0) return ValNodeAddPointer(nullptr, SEQLOC_EMPTY, SeqIdDup(id));
  return SeqLocIntNew(start, start + row.letters(count) - 1, strand_of(row.frame), id);
}

StdSeg* standard_segment(const Row& query, const Row& subject, int32_t query_start,
                         int32_t subject_start, int32_t count, const SeqId* query_id,
                         const SeqId* subject_id) {
  StdSeg* segment = StdSegNew();
  segment->dim = 2;
  segment->ids = two_ids(query_id, subject_id);
  segment->loc = stretch(query, query_start, count, query_id);
  segment->loc->next = stretch(subject, subject_start, count, subject_id);
  return segment;
}

// The runs of an edit script, each with its place in both sequences; -1 for a gap.
struct Run {
  int32_t query_start, subject_start, count;
  bool declined;  // the pairs stay unaligned
};

std::vector<Run> runs_of(const GapEditScript& script, const Quorl_HSP* hsp, const Row& query,
                         const Row& subject) {
  std::vector<Run> runs;
  int32_t query_at = hsp->query.offset, subject_at = hsp->subject.offset;
  for (int32_t i = 0; i < script.size; ++i) {
    const int32_t op = script.ops[i], count = script.counts[i];
    // OpDel uses up subject letters only and OpIns query letters only; declined pairs advance
    // both. From offsets 10 and 20 on plain plus-strand rows, a run of 5 pairs and an OpIns of 3
    // give the places (10, 20) and (15, -1), and the next run starts at 18 and 25.
    const bool in_query = op != OpDel, in_subject = op != OpIns;
    runs.push_back({in_query ? query.start(query_at, count) : -1,
                    in_subject ? subject.start(subject_at, count) : -1, count, op == OpDeclined});
    if (in_query) query_at += count;
    if (in_subject) subject_at += count;
  }
  return runs;
}

DenseSeg* dense_segments(std::span<const Run> runs, const Row& query, const Row& subject,
                         const SeqId* query_id, const SeqId* subject_id) {
  DenseSeg* segments = DenseSegNew();
  segments->dim = 2;
  segments->numseg = int32_t(runs.size());
  segments->ids = two_ids(query_id, subject_id);
  // Starts and strands interleave the rows, query at 2 * i and subject at 2 * i + 1, while a
  // single length serves both rows of a segment.
  segments->starts = new_array<int32_t>(2 * runs.size());
  segments->lens = new_array<int32_t>(runs.size());
  segments->strands = new_array<uint8_t>(2 * runs.size());
  for (size_t i = 0; i < runs.size(); ++i) {
    segments->starts[2 * i] = runs[i].query_start;
    segments->starts[2 * i + 1] = runs[i].subject_start;
    segments->lens[i] = runs[i].count;
    segments->strands[2 * i] = strand_of(query.frame);
    segments->strands[2 * i + 1] = strand_of(subject.frame);
  }
  // A gap before the first letter of its row has no strand yet.
  if (!runs.empty() && runs[0].query_start < 0) segments->strands[0] = STRAND_UNKNOWN;
  if (!runs.empty() && runs[0].subject_start < 0) segments->strands[1] = STRAND_UNKNOWN;
  return segments;
}

Row query_row(QuorlProgramNumber program, const Quorl_HSP* hsp, int32_t length) {
  return {hsp->query.frame, length, Quorl_QueryIsTranslated(program)};
}
Row subject_row(QuorlProgramNumber program, const Quorl_HSP* hsp, int32_t length) {
  return {hsp->subject.frame, length, Quorl_SubjectIsTranslated(program)};
}

SeqAlign* continuous_alignment(std::span<const Run> runs, const Row& query, const Row& subject,
                               const SeqId* query_id, const SeqId* subject_id) {
  // Dense segments have one length for both rows, which fits only if both count in the same
  // letters. Once a row is translated, 3 nucleotides stand against 1 residue, so each run becomes
  // a standard segment with its own interval in each row.
  if (!query.translated && !subject.translated) {
    DenseSeg* segments = dense_segments(runs, query, subject, query_id, subject_id);
    return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DENSEG, segments, 2);
  }
  ListBuilder<StdSegFree, StdSeg> segments;
  for (const Run& run : runs) {
    segments.append(standard_segment(query, subject, run.query_start, run.subject_start, run.count,
                                     query_id, subject_id));
  }
  return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_STD, segments.release(), 2);
}

DenseDiag* diagonal(const Quorl_HSP* hsp, const Row& query, const Row& subject,
                    const SeqId* query_id, const SeqId* subject_id) {
  // An ungapped hit is equally long in both rows, so the length taken from the query serves for
  // the subject too.
  const int32_t length = hsp->query.end - hsp->query.offset;
  DenseDiag* diagonal = DenseDiagNew();
  diagonal->dim = 2;
  diagonal->id = two_ids(query_id, subject_id);
  diagonal->starts = new_array<int32_t>(2);
  diagonal->starts[0] = query.start(hsp->query.offset, length);
  diagonal->starts[1] = subject.start(hsp->subject.offset, length);
  diagonal->len = length;
  diagonal->strands = new_array<uint8_t>(2);
  diagonal->strands[0] = strand_of(query.frame);
  diagonal->strands[1] = strand_of(subject.frame);
  diagonal->scores = GetScoreSetFromQuorlHsp(hsp);
  return diagonal;
}

SeqAlign* ungapped_alignment(QuorlProgramNumber program, const Quorl_HSPList* hits,
                             const SeqId* query_id, const SeqId* subject_id, int32_t query_length,
                             int32_t subject_length) {
  SeqAlign* align = SeqAlignNew();
  align->type = ALIGN_DIAGS;
  align->dim = 2;
  const bool plain = !Quorl_QueryIsTranslated(program) && !Quorl_SubjectIsTranslated(program);
  align->segtype = plain ? SEGS_DENDIAG : SEGS_STD;
  // Both cursors start at the same untyped field, but only the one that matches segtype is ever
  // written through. Mixing them would chain records of different types.
  DenseDiag** next_diagonal = reinterpret_cast<DenseDiag**>(&align->segs);
  StdSeg** next_segment = reinterpret_cast<StdSeg**>(&align->segs);
  for (int32_t i = 0; i < hits->hsp_count; ++i) {
    const Quorl_HSP* hsp = hits->hsps[i];
    const Row query = query_row(program, hsp, query_length);
    const Row subject = subject_row(program, hsp, subject_length);
    if (plain) {
      *next_diagonal = diagonal(hsp, query, subject, query_id, subject_id);
      next_diagonal = &(*next_diagonal)->next;
    } else {
      const int32_t count = hsp->query.end - hsp->query.offset;
      *next_segment =
          standard_segment(query, subject, query.start(hsp->query.offset, count),
                           subject.start(hsp->subject.offset, count), count, query_id, subject_id);
      (*next_segment)->scores = GetScoreSetFromQuorlHsp(hsp);
      next_segment = &(*next_segment)->next;
    }
  }
  return align;
}

// All hits on one subject: an alignment for each gapped hit, one for all ungapped.
SeqAlign* hits_to_alignments(QuorlProgramNumber program, const Quorl_HSPList* hits,
                             const SeqId* query_id, const SeqId* subject_id, int32_t query_length,
                             int32_t subject_length, bool gapped, bool out_of_frame) {
  if (!gapped) {
    return ungapped_alignment(program, hits, query_id, subject_id, query_length, subject_length);
  }
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  for (int32_t i = 0; i < hits->hsp_count; ++i) {
    const Quorl_HSP* hsp = hits->hsps[i];
    // The two converters take the identifiers in opposite order: query first for the out-of-frame
    // one, subject first for the other. Swapping them would still compile.
    SeqAlign* align = out_of_frame ? OOFQuorlHSPToSeqAlign(program, hsp, query_id, subject_id,
                                                           query_length, subject_length)
                                   : QuorlHSPToSeqAlign(program, hsp, subject_id, query_id,
                                                        query_length, subject_length);
    align->score = GetScoreSetFromQuorlHsp(hsp);
    chain.append(align);
  }
  return chain.release();
}

// Null when the list is shorter than the index asks for.
const SeqLoc* nth(const SeqLoc* list, int32_t index) {
  while (list && index-- > 0) list = list->next;
  return list;
}

std::string letters_of(Bioseq* sequence) {
  std::string letters(sequence->length, '\0');
  SeqPortStreamInt(sequence, 0, -1, STRAND_PLUS, STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL,
                   letters.data(), nullptr);
  return letters;
}

// Does its name lead to a subject, and none of its identifiers to another one? Once a sequence is
// loaded, it answers to all that it has.
bool is_known_by(const SeqId* name, const SeqId* ids, const ReadDBFILE* database, int32_t oid) {
  return std::ranges::all_of(each(ids), [&](const SeqId& id) {
    // For subject 7, an identifier that is found at 7 passes and one found at 9 fails. One that
    // isn't found passes unless it is the name itself, as the name has to lead back to the
    // subject.
    const int32_t found = SeqId2OrdinalId(database, &id);
    return found == oid || (found < 0 && !SeqIdMatch(&id, name));
  });
}

// Has a sequence that isn't the subject its name, as a query may have?
bool is_taken(const SeqId* name, const ReadDBFILE* database, int32_t oid) {
  Bioseq* loaded = BioseqFindCore(name);
  if (!loaded || ObjMgrIsTemp(loaded)) return false;  // those are loaded by names like this one
  // The lengths are compared first because that needs no letters. Only sequences of equal length
  // are read in full and compared.
  if (loaded->length != readdb_get_sequence_length(database, oid)) return true;
  const Owned<Bioseq, BioseqFree> stored(readdb_get_bioseq(database, oid));
  // A stored sequence that can't be read counts as a different one, so the subject falls back to
  // its ordinal number.
  return !stored || letters_of(loaded) != letters_of(stored.get());
}

SeqId* ordinal_id(int32_t oid) {
  return SeqIdParse(("gnl|QZ_ORD_ID|" + std::to_string(oid)).c_str());
}

SeqId* subject_name(const ReadDBFILE* database, int32_t oid) {
  Owned<SeqId, SeqIdFree> name(GetDatabaseSeqAlignID(database, oid));
  // The name is released only when it is used; otherwise its owner frees it on return.
  return is_taken(name.get(), database, oid) ? ordinal_id(oid) : name.release();
}

}  // namespace

SQuorlSeqalignArray* SQuorlSeqalignArrayNew(int32_t count) {
  if (count < 1) return nullptr;
  auto* array = new_record<SQuorlSeqalignArray>();
  array->num_queries = count;
  // Queries without hits never get their slot written, so the slots have to start out null for
  // readers and for SQuorlSeqalignArrayFree, which goes through all of them.
  array->array = new_array<SeqAlign*>(count);
  return array;
}

// Frees the chains along with the array. The null it returns lets a caller clear its pointer in
// the same statement.
SQuorlSeqalignArray* SQuorlSeqalignArrayFree(SQuorlSeqalignArray* array) {
  if (!array) return nullptr;
  for (int32_t i = 0; i < array->num_queries; ++i) SeqAlignSetFree(array->array[i]);
  Qel_MemFree(array->array);
  Qel_MemFree(array);
  return nullptr;
}

SeqAlign* query_alignments(QuorlProgramNumber program, std::span<Quorl_HSPList* const> hits,
                           const SeqLoc* query, const ReadDBFILE* database, const SeqLoc* subjects,
                           bool gapped, bool out_of_frame) {
  ListBuilder<SeqAlignSetFree, SeqAlign> chain;
  const Owned<SeqId, SeqIdFree> query_id(GetTheSeqAlignID(SeqLocId(query)));
  const int32_t query_length = SeqLocLen(query);
  for (Quorl_HSPList* list : hits) {
    // Reorders the caller's list in place, so the alignments of a subject come out in the order of
    // their e-values.
    Quorl_HSPListSortByEvalue(list);
    // The database takes precedence when both are given. Without one, the oid is the place of the
    // subject in the list of locations.
    const SeqLoc* subject = database ? nullptr : nth(subjects, list->oid);
    const Owned<SeqId, SeqIdFree> subject_id(database ? subject_name(database, list->oid)
                                                      : GetTheSeqAlignID(SeqLocId(subject)));
    const int32_t subject_length =
        database ? readdb_get_sequence_length(database, list->oid) : SeqLocLen(subject);
    SeqAlign* aligns = hits_to_alignments(program, list, query_id.get(), subject_id.get(),
                                          query_length, subject_length, gapped, out_of_frame);
    const bool whole_query = query->choice == SEQLOC_WHOLE;
    // Until here offsets count from the start of the locations. Only a whole query against a
    // database needs no shift, as both rows then already count from the start of their sequences.
    if (!whole_query || subject) AdjustOffSetsInSeqAlign(aligns, query, subject);
    chain.append(aligns);
  }
  return chain.release();
}

int16_t QUORL_ResultsToSeqAlign(QuorlProgramNumber program, Quorl_HSPResults** results,
                                const SeqLoc* queries, const ReadDBFILE* database,
                                const SeqLoc* subjects, bool gapped, bool out_of_frame,
                                SQuorlSeqalignArray** array_out) {
  *array_out = nullptr;
  if (!results || !*results || (*results)->query_count == 0) return 0;
  // The results are left as they are on this path, so they still belong to the caller.
  if (!database && !subjects) return -1;
  SQuorlSeqalignArray* array = SQuorlSeqalignArrayNew((*results)->query_count);
  const SeqLoc* query = queries;
  // Ends with the shorter of the two, so results beyond the last query location are freed without
  // being converted.
  for (int32_t i = 0; i < array->num_queries && query; ++i, query = query->next) {
    Quorl_HitList*& hits = (*results)->hit_lists[i];
    if (!hits) continue;
    array->array[i] = query_alignments(program, {hits->lists, size_t(hits->list_count)}, query,
                                       database, subjects, gapped, out_of_frame);
    // hits refers to the slot in the results, so this clears the slot too and the final free
    // doesn't meet the list again. Freeing here also keeps hits and alignments of all queries from
    // being in memory together.
    hits = Quorl_HitListFree(hits);
  }
  *results = Quorl_HSPResultsFree(*results);
  *array_out = array;
  return 0;
}

SeqAlign* QuorlHSPToSeqAlign(QuorlProgramNumber program, const Quorl_HSP* hsp,
                             const SeqId* subject_id, const SeqId* query_id, int32_t query_length,
                             int32_t subject_length) {
  const Row query = query_row(program, hsp, query_length);
  const Row subject = subject_row(program, hsp, subject_length);
  const auto aligned = [&](std::span<const Run> runs) {
    return continuous_alignment(runs, query, subject, query_id, subject_id);
  };
  const GapEditScript* script = hsp->edit_script;
  const std::span<const int32_t> ops(script->ops, size_t(script->size));
  // Without declined pairs the hit is one unbroken alignment, and the script can be read in place.
  if (std::ranges::find(ops, int32_t{OpDeclined}) == ops.end()) {
    return aligned(runs_of(*script, hsp, query, subject));
  }

  // The hit is const, so the reordering works on a copy.
  const Owned<GapEditScript, GapEditScriptDelete> moved(GapEditScriptDup(script));
  for (int32_t i = 1; i < moved->size; ++i) {
    // A gap before declined pairs belongs behind them.
    if (moved->ops[i] != OpDeclined || (moved->ops[i - 1] != OpDel && moved->ops[i - 1] != OpIns)) {
      continue;
    }
    // The runs Sub, Ins, Declined, Sub become Sub, Declined, Ins, Sub, so the gap opens the part
    // after the cut. Places depend on the order of the runs, which is why runs_of comes only after
    // this loop.
    std::swap(moved->ops[i - 1], moved->ops[i]);
    std::swap(moved->counts[i - 1], moved->counts[i]);
  }
  const std::vector<Run> runs = runs_of(*moved, hsp, query, subject);
  ListBuilder<SeqAlignSetFree, SeqAlign> parts;
  for (auto run = runs.begin(); run != runs.end();) {
    const auto end = std::find_if(run, runs.end(), [](const Run& one) { return one.declined; });
    // Each declined run ends a part and is itself skipped. Pairs of 5, declined 2 and pairs of 4
    // give two parts, of 5 and 4. Two declined runs side by side, or one at either end, add no
    // empty part.
    if (run != end) parts.append(aligned({run, end}));
    run = end == runs.end() ? end : end + 1;
  }
  return SAM_NewSeqAlign(ALIGN_PARTIAL, SEGS_DISC, parts.release(), 2);
}

Score* new_score_set(const HitScores& scores) {
  Score* set = nullptr;
  // Hits that were scored together share an e-value, which is then named "sum_e" and comes with
  // their number as "sum_n".
  const bool linked = scores.linked_count > 1;
  if (scores.score > 0) MakeQuorlScore(&set, "score", 0.0, scores.score);
  if (linked) MakeQuorlScore(&set, "sum_n", 0.0, scores.linked_count);
  // A negative e-value or bit score means that there is none, while 0 is a real value and is
  // written. An e-value of 1e-200 is written as 0.
  if (scores.evalue >= 0) {
    MakeQuorlScore(&set, linked ? "sum_e" : "e_value",
                   scores.evalue < kSmallestEvalue ? 0.0 : scores.evalue, 0);
  }
  if (scores.bit_score >= 0) MakeQuorlScore(&set, "bit_score", scores.bit_score, 0);
  if (scores.identities > 0) MakeQuorlScore(&set, "num_ident", 0.0, scores.identities);
  return set;
}

Score* GetScoreSetFromQuorlHsp(const Quorl_HSP* hsp) {
  Score* scores =
      new_score_set({hsp->score, hsp->linked_count, hsp->evalue, hsp->bit_score, hsp->identities});
  if (hsp->comp_adjustment > 0) {
    MakeQuorlScore(&scores, "comp_adjustment_method", 0.0, hsp->comp_adjustment);
  }
  return scores;
}

Score* MakeQuorlScore(Score** chain, const char* name, double real_value, int32_t int_value) {
  Score* score = ScoreNew();
  score->id = new_text_id(name);
  // An integer of 0 can't be told from a missing one and would be stored as the real value. The
  // callers here therefore pass integer scores only when they are above 0.
  if (int_value != 0) {
    score->choice = SCORE_INT;
    score->value.int_value = int_value;
  } else {
    score->choice = SCORE_REAL;
    score->value.real_value = real_value;
  }
  while (*chain) chain = &(*chain)->next;
  // By now chain points at the empty slot at the end, so the caller's head changes only if the
  // list was empty. The result is the new score, not the head of the list.
  return *chain = score;
}

SeqId* GetTheSeqAlignID(const SeqId* ids) {
  if (!ids) return local_id_make("lcl|unknown");
  // Falls back to the first identifier when no best one is found.
  const SeqId* best = SeqIdFindBest(ids, SEQID_KX);
  return SeqIdDup(best ? best : ids);
}

SeqId* GetDatabaseSeqAlignID(const ReadDBFILE* database, int32_t oid) {
  SeqId* found = nullptr;
  readdb_get_descriptor(database, oid, &found, nullptr);
  const Owned<SeqId, SeqIdSetFree> ids(found);
  Owned<SeqId, SeqIdFree> name(GetTheSeqAlignID(found));
  // The name is a copy, but found still points into the chain that ids owns, so ids has to live
  // until this check is done. With no identifiers at all the name would be "lcl|unknown", and the
  // ordinal number is used instead.
  const bool is_known = found && is_known_by(name.get(), found, database, oid);
  return is_known ? name.release() : ordinal_id(oid);
}

}  // namespace quorl
