// What composition-based realignment asks of the core engine: the residues of one subject after
// another, and gapped alignments to them.
#pragma once

#include <functional>
#include <memory>

#include "search_core/composition/realign.h"
#include "search_core/composition/subject_residues.h"
#include "search_core/engine/sequence_source.h"
#include "search_core/extend/gap_workspace.h"
#include "search_core/stats/parameters.h"

namespace quorl {

struct Quorl_HSPList;

// Serves one thread. A match's context is the HSP that it came from, or the edit script of its new
// alignment.
class SubjectAligner : public Quorl_RedoAlignOps {
 public:
  // Answers would_keep_subject().
  using KeepSubject = std::function<bool(int32_t query_index, double evalue, int32_t score)>;

  // The parameters and the block hold scaled costs and statistics; `matrix` is the one to align
  // with, which the caller changes from pair to pair.
  SubjectAligner(QuorlProgramNumber program, const QuorlSeqSrc* source, int32_t genetic_code,
                 const QuorlScoringParameters* score_params,
                 const QuorlExtensionParameters* ext_params, QuorlScoreBlk* sbp,
                 const SQuorlScoreMatrix* matrix, KeepSubject keep_subject);
  ~SubjectAligner() override;
  SubjectAligner(const SubjectAligner&) = delete;
  SubjectAligner& operator=(const SubjectAligner&) = delete;

  // Takes the subject of the HSPs in hand. -1 when it cannot be fetched or is empty.
  int32_t open_subject(const Quorl_HSPList& hsps, const QuorlQueryInfo& query_info);
  void close_subject();
  int32_t subject_length() const { return subject_length_; }

  // Counts the identical pairs of every HSP of the subject in hand.
  void count_identities(const uint8_t* query, Quorl_HSPList* list);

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
  int32_t translate(const QuorlCompo_Range& range);
  QuorlCompo_Alignment take_alignment(const QuorlCompo_Window& window, QuorlCompo_AdjustRule rule);

  QuorlProgramNumber program_;
  const QuorlSeqSrc* source_;
  const uint8_t* genetic_code_;
  const QuorlScoringParameters* score_params_;
  QUORL_GapAlignStruct* gap_align_ = nullptr;
  KeepSubject keep_subject_;
  QuorlSeqSrcGetSeqArg fetched_{};
  int32_t subject_length_ = 0;
  SubjectResidues residues_;  // of the window
};

}  // namespace quorl
