// What searches with position-specific matrices need besides: the files of a profile database, and
// a matrix that a checkpoint of an earlier search gives.
#pragma once

#include <cstdint>
#include <memory>

namespace quorl {

struct QuorlProfileDbInfo;
struct QuorlScoreBlk;
struct QuorlSeqSrc;
struct QuorlSequenceBlk;
struct Quorl_Message;
struct Quorl_PsiCheckpointLoc;
struct Quorl_SummaryReturn;
struct SQuorlOptions;

// The profile database of a search, with the options that its files ask for. Of a search without
// profiles nothing is opened.
class ProfileSearch {
 public:
  ProfileSearch();
  ~ProfileSearch();
  int16_t open(const QuorlSeqSrc* source, const SQuorlOptions* options,
               Quorl_SummaryReturn* summary);
  const SQuorlOptions* options() const;
  const QuorlProfileDbInfo* info() const;  // null without profiles
  double scale_factor() const;

 private:
  struct Files;
  std::unique_ptr<Files> files_;
};

int16_t set_up_checkpoint_matrix(QuorlScoreBlk* sbp, const QuorlSequenceBlk* query,
                                 const Quorl_PsiCheckpointLoc* checkpoint,
                                 Quorl_Message** messages);

// The directory, with "/" at its end, in which the file of a score matrix lies: the current one,
// its "data", or the configured data directory. A new text, or null.
char* s_QuorlFindMatrixPath(const char* matrix, bool is_protein);

}  // namespace quorl
