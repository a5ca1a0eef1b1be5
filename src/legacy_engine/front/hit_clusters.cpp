/*
 * Thins out a search result. Neighbouring alignments to one subject are grouped, pairs of subjects
 * are tested, and alike ones are linked through their parent indexes into trees. The tests go from
 * cheap to costly, and only the last one runs a search, of one subject against the other. Then the
 * alignments of each tree's root are copied, while the other members leave just an identifier.
 * Sequences stay locked from the grouping until the copies are made, so fetching from a database
 * has to be enabled before the grouping starts.
 */
#include "legacy_engine/front/hit_clusters.h"

#include <algorithm>
#include <memory>
#include <vector>

#include "align/alignment_edits.h"
#include "legacy_engine/core/options.h"
#include "legacy_engine/core/program_names.h"
#include "legacy_engine/front/two_sequences.h"
#include "legacy_engine/results/hit_extent.h"
#include "objects/alignment.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "search_api/report/subject_pruning.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

namespace {

// A subject with its alignments, which stand together in the chain.
struct Subject {
  const SeqAlign *first, *end;
  // Null when the sequence could not be locked. Such a subject is like no other and stays a
  // cluster of its own.
  Owned<Bioseq, BioseqUnlock> sequence;
  HitExtent extent;  // of the first alignment
  // Never greater than the subject's own index, so following parents comes to an end and the root
  // is the earliest subject of the cluster.
  size_t parent;     // another subject of its cluster, or itself
};

std::vector<Subject> subjects_of(const SeqAlign* chain) {
  std::vector<Subject> subjects;
  while (chain) {
    const SeqId* id = TxGetSubjectIdFromSeqAlign(chain);
    const SeqAlign* end = chain->next;
    while (end && same_subject(chain, end)) end = end->next;
    // The size before the insertion is the index that the new subject gets, so each one starts as
    // its own root.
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

  // The order matters for the running time: lengths and places are compared first, so that most of
  // the work of align_well is spent on pairs that can still pass.
  bool are_alike(const Subject& a, const Subject& b) {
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
    // Negative when the stretches lie apart, which fails any positive threshold.
    const int32_t overlap = std::min(a.extent.query_to, b.extent.query_to) -
                            std::max(a.extent.query_from, b.extent.query_from);
    return overlap >= limits_.overlap_threshold * shorter;
  }

  // Searches one subject with the other, as nucleotides or as proteins. The first one is compared
  // with many, one after the other.
  bool align_well(const Bioseq& a, const Bioseq& b) {
    // The address tells whether the set-up search still fits. That works as long as the vector of
    // subjects keeps its sequences locked and is not rebuilt between comparisons.
    if (query_ != &a) set_up(a);
    const QUORLResultHitlist* hits = QuorlSequencesOnTheFlyEx(search_.get(), &b);
    if (!hits) return false;
    const QUORLResultHsp& hsp = hits->hsp_array.front();
    // Example with the default limits: an HSP of 95 letters on subjects of 100 and 180 covers 0.95
    // and 0.53. If both must be covered, 0.53 counts and the pair fails; if one is enough, 0.95
    // passes, and the HSP then needs more than 1.6 * 95 = 152 bits.
    const auto [less, more] =
        std::minmax({double(hsp.query_length) / a.length, double(hsp.subject_length) / b.length});
    return (limits_.both_lengths ? less : more) > limits_.length_threshold &&
           hsp.bit_score > limits_.score_density * std::max(hsp.query_length, hsp.subject_length);
  }

  void set_up(const Bioseq& query) {
    // The subjects decide the kind of comparison, not the program. Proteins found by a translated
    // search are compared as proteins, and then the caller's options don't fit and the usual ones
    // are taken.
    const uint8_t kind = is_nucleotide(query.mol) ? kLegacyQuorln : kLegacyQuorlp;
    const OwnedOptions options(
        kind == program_ ? QUORLOptionCopy(options_)
                         : QUORLOptionNew(kind == kLegacyQuorln ? "quorln" : "quorlp", true));
    // The mask belongs to the query of the original search, whose place a subject takes here.
    options->lowercase_mask = nullptr;
    search_ = QuorlQuerySequenceSetUp(&query, options.get());
    query_ = &query;
  }

  uint8_t program_;
  const QUORL_OptionsBlk& options_;
  const HitClusterLimits& limits_;
  const Bioseq* query_ = nullptr;
  std::unique_ptr<QuorlSearchBlk> search_;  // with the query
};

SeqAlign* representatives_of(const SeqAlign* chain, SubjectComparison comparison) {
  std::vector<Subject> subjects = subjects_of(chain);
  // Subjects already in one cluster are not compared again. Keeping i fixed in the outer loop lets
  // one set-up serve all its partners.
  for (size_t i = 0; i < subjects.size(); ++i) {
    for (size_t k = i + 1; k < subjects.size(); ++k) {
      const size_t root = root_of(subjects, i), other = root_of(subjects, k);
      if (root == other || !comparison.are_alike(subjects[i], subjects[k])) continue;
      // The smaller root wins. If 2 is like 0, and 1 is like 2 but not like 0, then 2 gets parent
      // 0 first, later root 1 gets parent 0, and all three form one cluster.
      subjects[std::max(root, other)].parent = std::min(root, other);
    }
  }

  std::vector<SeqAlign*> copies(subjects.size());  // the first of each cluster
  ListBuilder<SeqAlignSetFree, SeqAlign> representatives;
  for (size_t i = 0; i < subjects.size(); ++i) {
    const Subject& subject = subjects[i];
    // A root comes before its members, so its copy exists by the time a member adds its
    // identifier.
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

}  // namespace

SeqAlign* QuorlClusterHitsFromSeqAlign(const SeqAlign* chain, const char* program,
                                       const char* database, const QUORL_OptionsBlk& options,
                                       const HitClusterLimits& limits) {
  const uint8_t number = QuorlGetProgramNumber(program);
  const bool are_proteins = number == kLegacyQuorlp || number == kLegacyQuorlx;
  if (database) ReadDBBioseqFetchEnable("qmain", database, !are_proteins, true);
  SeqAlign* representatives = representatives_of(chain, {program, options, limits});
  // By now the subjects are gone and their sequences unlocked, so fetching is no longer needed.
  if (database) ReadDBBioseqFetchDisable();
  return representatives;
}

}  // namespace quorl
