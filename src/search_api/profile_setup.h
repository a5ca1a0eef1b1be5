// What searches with position-specific matrices need besides: the files of a profile database, and
// a matrix that a checkpoint of an earlier search gives.
#pragma once

#include <cstdint>
#include <memory>

namespace quorl {

struct QuorlProfileDbInfo;
struct QuorlScoreBlk;
struct QuorlSequenceBlk;
struct Quorl_Message;
struct Quorl_PsiCheckpointLoc;
struct ProfileParameters;
struct ReadDBFILE;
struct SQuorlOptions;

// What a profile database has besides its sequences. Any number of searches can use it.
class ProfileDatabase {
 public:
  // Ends the program with a message when something is missing or damaged. The older engine has its
  // own messages and can do without the file of the parameters: `usual` stands for that one.
  explicit ProfileDatabase(const ReadDBFILE* sequences, const ProfileParameters* usual = nullptr);
  ~ProfileDatabase();

  const QuorlProfileDbInfo& info() const;

 private:
  struct Files;
  std::unique_ptr<Files> files_;
};

// The options of a search with the costs and the matrix that its profiles were made with.
class ProfileOptions {
 public:
  ProfileOptions(const SQuorlOptions& given, const QuorlProfileDbInfo& profiles);
  ~ProfileOptions();
  ProfileOptions(const ProfileOptions&) = delete;
  ProfileOptions& operator=(const ProfileOptions&) = delete;

  const SQuorlOptions* get() const { return options_.get(); }

 private:
  std::unique_ptr<SQuorlOptions> options_;
};

int16_t set_up_checkpoint_matrix(QuorlScoreBlk* sbp, const QuorlSequenceBlk* query,
                                 const Quorl_PsiCheckpointLoc* checkpoint,
                                 Quorl_Message** messages);

// The directory, with "/" at its end, in which the file of a score matrix lies: the current one,
// its "data", or the configured data directory. A new text, or null.
char* s_QuorlFindMatrixPath(const char* matrix, bool is_protein);

}  // namespace quorl
