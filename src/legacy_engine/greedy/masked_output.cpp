/*
 * Copies a sequence into a string, masks it there and writes it as one FASTA record, whose title
 * line leaves out a local identifier.
 */
#include "legacy_engine/greedy/masked_output.h"

#include <span>
#include <string>

#include "legacy_engine/front/mask_locations.h"
#include "legacy_engine/front/query_record.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

void PrintMaskedSequence(const Bioseq* sequence, const SeqLoc* masks, std::FILE* file,
                         int32_t line_length, bool lower_case) {
  std::string letters = QuorlGetSequenceFromBioseq(sequence);
  // A view of the string itself, so that masking changes the letters printed below.
  const std::span<uint8_t> bytes(reinterpret_cast<uint8_t*>(letters.data()), letters.size());
  if (lower_case) {
    QuorlLCaseMaskTheResidues(bytes, masks, 0, false);
  } else {
    QuorlMaskTheResidues(bytes, 'N', masks, 0, false);
  }
  std::string title;
  if (sequence->id->choice != SEQID_LOCAL) {
    title = seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG) + " ";
  }
  if (const char* text = BioseqGetTitle(sequence)) title += text;
  fprintf(file, ">%s\n", title.c_str());
  // The last line takes the rest; line_length has to be positive for i to move on.
  for (size_t i = 0; i < letters.size(); i += size_t(line_length)) {
    fprintf(file, "%.*s\n", line_length, letters.c_str() + i);
  }
}

}  // namespace quorl
