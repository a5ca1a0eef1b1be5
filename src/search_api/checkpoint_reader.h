// Frequency ratios of a query from a checkpoint: what an earlier position-specific search stored.
#pragma once

#include <cstdint>

namespace quorl {

template <class T>
class ScoreTable;
struct Quorl_Message;

enum CheckpointFormat : int32_t {
  kCheckpointFile = 0,  // the binary file of the iterated search
  kCheckpointAsnText = 1,
  kCheckpointAsnBinary = 2,
};

struct Quorl_PsiCheckpointLoc {
  int32_t format;  // CheckpointFormat
  char* filename;  // owned
};
Quorl_PsiCheckpointLoc* Quorl_PsiCheckpointLocNew(int32_t format, const char* filename);
void Quorl_PsiCheckpointLocFree(Quorl_PsiCheckpointLoc** location);

// One row of 28 ratios for each residue of the query. 0, or a status after a message.
int32_t Quorl_PosReadCheckpoint(ScoreTable<double>& ratios, int32_t query_length,
                                const uint8_t* query, const Quorl_PsiCheckpointLoc* location,
                                Quorl_Message** messages);

}  // namespace quorl
