#include "legacy_engine/greedy/masked_output.h"

#include <algorithm>
#include <cctype>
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
  for (const auto [from, to] : masked_ranges(masks, 0, int32_t(letters.size()), false)) {
    const auto first = letters.begin() + from, end = letters.begin() + to + 1;
    if (lower_case) {
      std::transform(first, end, first, [](unsigned char letter) { return tolower(letter); });
    } else {
      std::fill(first, end, 'N');
    }
  }
  std::string title;
  if (sequence->id->choice != SEQID_LOCAL) {
    title = seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG) + " ";
  }
  if (const char* text = BioseqGetTitle(sequence)) title += text;
  fprintf(file, ">%s\n", title.c_str());
  for (size_t i = 0; i < letters.size(); i += size_t(line_length)) {
    fprintf(file, "%.*s\n", line_length, letters.c_str() + i);
  }
}

}  // namespace quorl
