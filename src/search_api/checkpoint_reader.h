// Frequency ratios of a query from a checkpoint: what an earlier position-specific search stored.
#pragma once

#include <cstdint>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "search_core/stats/score_table.h"

namespace quorl {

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

// The parts of it that the older engine uses too, which words some messages otherwise.

// The letter that stands for a residue; "?" for what is none.
char getRes(uint8_t code);

// Gets a severity of the core engine's messages and a text.
using CheckpointReport = std::function<void(int32_t severity, const char* text)>;

// Others come from damaged files. Their scores would lie so far apart that statistics take minutes.
constexpr bool is_frequency(double value) {
  return value == 0 || (value >= 1e-30 && value <= 1e30);
}

// The binary file, as far as it could be read.
struct CheckpointFile {
  int32_t query_length = -1;       // -1: not even that
  std::vector<uint8_t> query;      // letter codes, at most as many as were asked for
  ScoreTable<double> freq_ratios;  // empty unless all are there and sound
};
CheckpointFile read_checkpoint_file(std::FILE* file, int32_t longest_query);

// Whether the file is about the query that is searched, which has `length` letters. Its letters may
// have been masked with X.
struct MismatchWording {
  const char* pause;  // between two sentences; null: without advice on filters
  const char* end;    // of the last one
};
bool is_same_query(const CheckpointFile& stored, const uint8_t* query, int32_t length,
                   const MismatchWording& wording, const CheckpointReport& report);

// Reads the ASN.1 forms. 0, or a status after a message; `reader` is named in one of them.
int32_t read_scoremat_ratios(ScoreTable<double>& ratios, int32_t query_length, const uint8_t* query,
                             const char* filename, int32_t format, const char* reader,
                             const CheckpointReport& report);

}  // namespace quorl
