// Reports of the older generator, for whole entries, submissions and locations.
//
// A set of separate records is printed member by member. Where a function gives a truth value, it
// is false when nothing was printed or a write failed.
#pragma once

#include <cstdint>
#include <cstdio>
#include <optional>
#include <string>
#include <vector>

#include "flatfile/legacy/job.h"

namespace quorl {

bool SeqEntryToFlat(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode);
// With the options of a job; null for the usual ones.
bool SeqEntryToFlatAjp(const Doz2azJob* job, SeqEntry* entry, std::FILE* output, uint8_t format,
                       uint8_t mode);
enum class FlatView : uint8_t { entries, whole, genome };
// `id` (may be null): only that sequence.
bool SeqEntryToFlatEx(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode,
                      const SeqId* id, FlatView view);
bool SeqEntryToVQFlatNoSeq(SeqEntry* entry, std::FILE* output, uint8_t mode);
bool SeqEntryToPartRpt(SeqEntry* entry, std::FILE* output);
// In the EMBL layout the submission block stands before the entries, in ASN.1 text.
bool SeqSubmitToFlat(SeqSubmit* submission, std::FILE* output, uint8_t mode, uint8_t format);
bool SeqGenomeToFlat(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode);
bool SeqGenomeToFlatEx(SeqEntry* entry, std::FILE* output, uint8_t format, uint8_t mode, bool maps);
bool SeqLocToFlat(const SeqLoc* location, std::FILE* output, uint8_t format, uint8_t mode);

// A stretch (from 1; 0 for all) of the sequence with that identifier, or without one the entry.
// Pass 2 prints a segmented sequence as a genome and once more as entries.
struct FlatStretch {
  int32_t from = 0, to = 0;
  uint8_t strand = 0;
};
bool SeqEntryToOstrel(SeqEntry* entry, std::FILE* output, const SeqId* id, uint8_t format, int pass,
                      const FlatStretch& stretch);

// The texts of the paragraphs.
using Paragraphs = std::vector<std::string>;
Paragraphs SeqEntryToStrArray(SeqEntry* entry, uint8_t format, uint8_t mode);
void SeqEntryToLinkStr(const Doz2azJob* job, SeqEntry* entry, Paragraphs& paragraphs,
                       uint8_t format, uint8_t mode);
// Only the sequence of that kx number, unless it is 0. None when there is no such sequence.
std::optional<Paragraphs> SeqEntryToStrArrayEx(SeqEntry* entry, uint8_t format, int32_t kx_number,
                                               bool html);
// The same; a segmented sequence whose parts are elsewhere is shown as a whole.
std::optional<Paragraphs> SeqEntryToStrArrayQEx(SeqEntry* entry, uint8_t format, int32_t kx_number,
                                                bool html);
Paragraphs AjpToStrArray(const Doz2azJob& job);
ByteStore* AjpToByteStore(const Doz2azJob& job);  // all of them, as a new store

}  // namespace quorl
