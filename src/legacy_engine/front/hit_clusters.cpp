#include "legacy_engine/front/hit_clusters.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "align/alignment_edits.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/core/program_names.h"
#include "legacy_engine/front/two_sequences.h"
#include "legacy_engine/results/hit_extent.h"
#include "legacy_engine/stats/score_block.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"

namespace quorl {

namespace {

// A subject with its alignments, which stand together in the chain.
struct Subject {
  const SeqAlign *first, *end;
  Owned<Bioseq, BioseqUnlock> sequence;
  HitExtent extent;  // of the first alignment
  size_t parent;     // another subject of its cluster, or itself
};

std::vector<Subject> subjects_of(const SeqAlign* chain) {
  std::vector<Subject> subjects;
  while (chain) {
    const SeqId* id = TxGetSubjectIdFromSeqAlign(chain);
    const SeqAlign* end = chain->next;
    while (end && SeqIdComp(TxGetSubjectIdFromSeqAlign(end), id) == SEQID_COMP_SAME) {
      end = end->next;
    }
    subjects.push_back({chain, end, Owned<Bioseq, BioseqUnlock>(BioseqLockById(id)),
                        QUORLHSPSegmentFromSeqAlign(*chain), subjects.size()});
    chain = end;
  }
  return subjects;
}

size_t root_of(const std::vector<Subject>& subjects, size_t i) {
  while (subjects[i].parent != i) i = subjects[i].parent;
  return i;
}

class SubjectComparison {
 public:
  SubjectComparison(const char* program, const QUORL_OptionsBlk& options,
                    const HitClusterLimits& limits)
      : program_(QuorlGetProgramNumber(program)), options_(options), limits_(limits) {}

  bool are_alike(const Subject& a, const Subject& b) const {
    return a.sequence && b.sequence && have_similar_lengths(a, b) && meet_same_place(a, b) &&
           align_well(*a.sequence, *b.sequence);
  }

 private:
  bool have_similar_lengths(const Subject& a, const Subject& b) const {
    if (!limits_.both_lengths) return true;
    const auto [shorter, longer] = std::minmax({a.sequence->length, b.sequence->length});
    return longer - shorter <= limits_.length_threshold * shorter;
  }

  bool meet_same_place(const Subject& a, const Subject& b) const {
    constexpr int32_t kShortestStretch = 50;  // of nucleotides
    const auto length = [](const HitExtent& extent) {
      return extent.query_to - extent.query_from + 1;
    };
    const int32_t shorter = std::min(length(a.extent), length(b.extent));
    if (program_ == kLegacyQuorln && shorter < kShortestStretch) return false;
    const int32_t overlap = std::min(a.extent.query_to, b.extent.query_to) -
                            std::max(a.extent.query_from, b.extent.query_from);
    return overlap >= limits_.overlap_threshold * shorter;
  }

  // Searches one subject with the other, as nucleotides or as proteins.
  bool align_well(const Bioseq& a, const Bioseq& b) const {
    const uint8_t kind = is_nucleotide(a.mol) ? kLegacyQuorln : kLegacyQuorlp;
    const char* program = kind == kLegacyQuorln ? "quorln" : "quorlp";
    const OwnedOptions options(kind == program_ ? QUORLOptionCopy(options_)
                                                : QUORLOptionNew(program, true));
    options->lowercase_mask = nullptr;
    bool alike = false;
    const Owned<SeqLoc, SeqLocFree> first(whole_location(SeqIdFindBest(a.id, SEQID_KX)));
    const Owned<SeqLoc, SeqLocFree> second(whole_location(SeqIdFindBest(b.id, SEQID_KX)));
    QuorlTwoSequencesByLoc(first.get(), second.get(), program, options.get(), nullptr, nullptr,
                           [&](QuorlSearchBlk* search) {
                             const auto& hsps = search->hit_list->hsp_array;
                             alike = !hsps.empty() && is_good(*search, *hsps.front());
                             return 0;
                           });
    return alike;
  }

  bool is_good(const QuorlSearchBlk& search, const QUORL_HSP& hsp) const {
    const auto part = [](const QUORL_Seg& side, int32_t length) {
      return static_cast<double>(side.length) / length;
    };
    const auto first = static_cast<size_t>(search.first_context);
    const auto [less, more] =
        std::minmax({part(hsp.query, search.contexts[first].query->source_length),
                     part(hsp.subject, search.subject_info->length)});
    const QUORL_ScoreBlk& scores = *search.score_block;
    const Quorl_KarlinBlk& karlin = (search.parameters.gapped ? scores.kbp_gap : scores.kbp)[first];
    const double bits = (hsp.score * karlin.Lambda - karlin.logK) / std::log(2.0);
    return (limits_.both_lengths ? less : more) > limits_.length_threshold &&
           bits > limits_.score_density * std::max(hsp.query.length, hsp.subject.length);
  }

  uint8_t program_;
  const QUORL_OptionsBlk& options_;
  const HitClusterLimits& limits_;
};

}  // namespace

SeqAlign* QuorlClusterHitsFromSeqAlign(const SeqAlign* chain, const char* program,
                                       const QUORL_OptionsBlk& options,
                                       const HitClusterLimits& limits) {
  std::vector<Subject> subjects = subjects_of(chain);
  const SubjectComparison comparison(program, options, limits);
  for (size_t i = 0; i < subjects.size(); ++i) {
    for (size_t k = i + 1; k < subjects.size(); ++k) {
      const size_t root = root_of(subjects, i), other = root_of(subjects, k);
      if (root == other || !comparison.are_alike(subjects[i], subjects[k])) continue;
      subjects[std::max(root, other)].parent = std::min(root, other);
    }
  }

  std::vector<SeqAlign*> copies(subjects.size());  // the first of each cluster
  ListBuilder<SeqAlignSetFree, SeqAlign> representatives;
  for (size_t i = 0; i < subjects.size(); ++i) {
    const Subject& subject = subjects[i];
    if (const size_t root = root_of(subjects, i); root != i) {
      SeqId* ids = TxGetSubjectIdFromSeqAlign(copies[root]);
      while (ids->next) ids = ids->next;
      ids->next = SeqIdDup(TxGetSubjectIdFromSeqAlign(subject.first));
      continue;
    }
    for (const SeqAlign* align = subject.first; align != subject.end; align = align->next) {
      SeqAlign* copy = representatives.append(SeqAlignDup(align));
      if (align == subject.first) copies[i] = copy;
    }
  }
  return representatives.release();
}

}  // namespace quorl
