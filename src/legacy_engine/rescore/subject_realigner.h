// What composition-based realignment asks of the older engine: the letters of one database subject
// after another, and gapped alignments with them.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "legacy_engine/core/search_block.h"
#include "search_core/composition/realign.h"
#include "search_core/composition/subject_residues.h"

namespace quorl {

// Serves one thread. A match's context is the result HSP that it came from, or the edit block of
// its new alignment.
class SubjectRealigner : public Quorl_RedoAlignOps {
 public:
  // Answers would_keep_subject().
  using KeepSubject = std::function<bool(int32_t query_index, double evalue, int32_t score)>;

  // The search is the thread's own, with scaled costs; `matrix` is the one to align with, which the
  // caller changes from pair to pair.
  SubjectRealigner(QuorlSearchBlk* search, const SQuorlScoreMatrix& matrix,
                   KeepSubject keep_subject);
  ~SubjectRealigner() override;

  // False when the database doesn't give the subject.
  bool Kappa_MatchingSequenceInitialize(int32_t oid);
  int32_t subject_length() const { return subject_length_; }  // in bases when it is translated

  int32_t get_subject_range(QuorlCompo_Window* window, const QuorlCompo_Alignment& match,
                            bool may_be_near_identical) override;
  bool realign_with_xdrop(const QuorlCompo_Window& window, const AlignedArea& area,
                          const QuorlCompo_Alignment& match, QuorlCompo_AdjustRule rule,
                          const QuorlCompo_GapCosts& gap_costs,
                          QuorlCompo_Alignment* realigned) override;
  int32_t extend_sw_alignment(const QuorlCompo_Window& window, const LocalScore& start,
                              const LocalScore& end, QuorlCompo_AdjustRule rule,
                              const QuorlCompo_GapCosts& gap_costs,
                              QuorlCompo_Alignment* alignment) override;
  bool would_keep_subject(int32_t query_index, double evalue, int32_t score) override;
  void free_traceback(void* context) override;

 private:
  QuorlCompo_Alignment Kappa_NewAlignFromGapAlign(const QuorlCompo_Window& window,
                                                  QuorlCompo_AdjustRule rule);

  QuorlSearchBlk& search_;
  GapAlignBlk& align_;
  KeepSubject keep_subject_;
  int32_t oid_ = 0;
  int32_t subject_length_ = 0;
  std::span<const uint8_t> protein_;  // the stored letters, unless the subject is translated
  SubjectResidues residues_{SegForm::kOlderEngine};  // of the window
  std::vector<uint8_t> bases_;
};

}  // namespace quorl
