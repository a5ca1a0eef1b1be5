/*
 * Chooses the subjects of a search round that go into the next profile and lays their letters over
 * the positions of the query. `aligned_subjects` groups the list of alignments by subject, and the
 * other two functions work on these groups, with `inclusion_evalue` as an exclusive limit. The
 * groups point into the list and don't own it, so it must outlive them and keep its order.
 */
#include "legacy_engine/iterate/included_subjects.h"

#include <algorithm>
#include <span>
#include <string>

#include "legacy_engine/core/search_block.h"
#include "objects/alignment.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "runtime/errors/error_post.h"
#include "runtime/text/text.h"
#include "search_api/report/subject_pruning.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

// Stands in for a missing e-value; such an alignment passes only a threshold above 10.
constexpr double kNoEvalue = 10;

// The letters of a row in hand.
struct SubjectRow {
  // A view of what the database returned, read when the cells are filled at the end of
  // `posDemographics`.
  std::span<const uint8_t> letters;
  std::vector<const SeqAlign*> alignments;
};

// Calls visit(segments) for the dense segments of an alignment, which declined pairs may divide.
template <class Visit>
void visit_segments(const SeqAlign& alignment, Visit visit) {
  // Segments of other types are passed over and add no cells.
  if (alignment.segtype == SEGS_DENSEG) {
    visit(*static_cast<const DenseSeg*>(alignment.segs));
  } else if (alignment.segtype == SEGS_DISC) {
    for (const SeqAlign& part : each(static_cast<const SeqAlign*>(alignment.segs))) {
      visit_segments(part, visit);
    }
  }
}

// Aligns the cells of a row that no earlier alignment has taken.
void align_cells(const DenseSeg& segments, std::span<const uint8_t> letters,
                 std::span<PSIMsaResidue> row) {
  const DenseTable table{segments};
  for (int i = 0; i < segments.numseg; ++i) {
    // Row 0 is the query and row 1 the subject. Where the query has a gap, the subject's letters
    // have no position to go to.
    if (!table.has_letters(i, 0)) continue;
    const AlignPiece query = table.piece(i, 0);
    const bool gap = !table.has_letters(i, 1);
    // Turns query positions into subject positions: with starts at 10 and 25 the shift is 15, and
    // position 12 takes letter 27.
    const int32_t shift = gap ? 0 : table.piece(i, 1).start - query.start;
    for (int32_t position = query.start; position <= query.stop; ++position) {
      PSIMsaResidue& cell = row[position];
      // A gap takes the cell as well, with code 0, so a later alignment can't put a letter there.
      if (!cell.aligned) cell = {gap ? uint8_t{0} : letters[position + shift], true};
    }
  }
}

}  // namespace

double getEvalueFromSeqAlign(const SeqAlign& alignment) {
  for (const Score& score : each(alignment.score)) {
    const char* name = score.id ? score.id->str : nullptr;
    // Case is ignored, and the first score with either name decides.
    if (name && (Qel_StringICmp(name, "e_value") == 0 || Qel_StringICmp(name, "sum_e") == 0)) {
      return score.value.real_value;
    }
  }
  return kNoEvalue;
}

std::vector<AlignedSubject> aligned_subjects(const SeqAlign* alignments) {
  std::vector<AlignedSubject> subjects;
  const SeqAlign* previous = nullptr;
  for (const SeqAlign& alignment : each(alignments)) {
    const SeqId* id = TxGetSubjectIdFromSeqAlign(&alignment);
    // The grouping ends here; alignments behind one without a subject id are not looked at.
    if (!id) break;
    const double evalue = getEvalueFromSeqAlign(alignment);
    // Compares with the previous alignment alone, so those of a subject must stand together: A, A,
    // B, A gives three groups with counts 2, 1 and 1.
    if (previous && same_subject(previous, &alignment)) {
      ++subjects.back().count;
      subjects.back().best_evalue = std::min(subjects.back().best_evalue, evalue);
    } else {
      subjects.push_back({id, &alignment, 1, evalue});
    }
    previous = &alignment;
  }
  return subjects;
}

std::vector<int32_t> findThreshSequences(const QuorlSearchBlk& search,
                                         const std::vector<AlignedSubject>& subjects) {
  std::vector<int32_t> oids;
  for (const AlignedSubject& subject : subjects) {
    if (subject.best_evalue < search.parameters.inclusion_evalue) {
      oids.push_back(SeqId2OrdinalId(search.database.get(), subject.id));
    }
  }
  // From here on an index no longer leads to the same place in `subjects`.
  std::ranges::sort(oids);
  return oids;
}

PSIMsa posDemographics(const QuorlSearchBlk& search, const std::vector<AlignedSubject>& subjects) {
  const double threshold = search.parameters.inclusion_evalue;
  std::vector<SubjectRow> rows;
  for (const AlignedSubject& subject : subjects) {
    SubjectRow row;
    const SeqAlign* alignment = subject.first;
    for (int32_t i = 0; i < subject.count; ++i, alignment = alignment->next) {
      // With the flag set, a subject's first alignment counts whatever its e-value, once an
      // earlier subject has given a row. At a threshold of 0.002, alignments of 0.5 and 0.001 are
      // then both kept, otherwise just the second.
      const bool any_evalue = i == 0 && !rows.empty() && search.parameters.pssm_inclusion_flag;
      if (any_evalue || getEvalueFromSeqAlign(*alignment) < threshold) {
        row.alignments.push_back(alignment);
      }
    }
    if (row.alignments.empty()) continue;
    const int32_t oid = SeqId2OrdinalId(search.database.get(), subject.id);
    const uint8_t* letters = nullptr;
    const int32_t length = oid < 0 ? 0 : readdb_get_sequence(search.database.get(), oid, &letters);
    // The subject is left out after a warning, and the profile is made from the others.
    if (length <= 0) {
      post_error("LegacyEngine", SEV_WARNING, 0, 0, "Failed to retrieve sequence %s",
                 seqid_text(subject.id, SEQID_TEXT_FASTA_LONG).c_str());
      continue;
    }
    row.letters = {letters, static_cast<size_t>(length)};
    rows.push_back(std::move(row));
  }

  const QUORL_SequenceBlk& query = *search.contexts[search.first_context].query;
  const auto query_length = static_cast<uint32_t>(query.length);
  // Made after the loop, as the number of rows is known only now.
  PSIMsa msa(query_length, static_cast<uint32_t>(rows.size()));
  for (uint32_t i = 0; i < query_length; ++i) msa[0][i] = {query.sequence[i], true};
  for (size_t i = 0; i < rows.size(); ++i) {
    // Taken in the order of the list, so where two alignments overlap the earlier one keeps the
    // cells.
    for (const SeqAlign* alignment : rows[i].alignments) {
      visit_segments(*alignment, [&](const DenseSeg& segments) {
        align_cells(segments, rows[i].letters, {msa[static_cast<uint32_t>(i + 1)], query_length});
      });
    }
  }
  return msa;
}

}  // namespace quorl
