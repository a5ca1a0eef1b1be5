/*
 * Guesses the residue type of a FASTA text from at most 100 characters after its title line, and
 * builds a display title from a record's identifiers and title.
 */
#include "legacy_engine/results/fasta_text.h"

#include <algorithm>

#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "seqaccess/fetch/fasta_library.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

bool FastaCheckDna(std::string_view text) {
  constexpr size_t kEnough = 100;
  // Without a line break the whole text counts as title and nothing is left to check.
  if (text.starts_with('>')) text.remove_prefix(std::min(text.find('\n'), text.size()));
  return CheckDnaResidue(text.substr(0, std::min(text.find('>'), kEnough)), nullptr);
}

std::string getFastaStyleTitle(const Bioseq* sequence) {
  constexpr size_t kLongest = 255;
  if (!sequence || !sequence->id) return "";
  std::string text = seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG);
  // Without a "kx|" the find gives npos and the erase removes all identifiers, so only the title
  // remains.
  if (text.starts_with("lcl|")) text.erase(0, text.find("kx|"));
  if (const char* title = BioseqGetTitle(sequence)) text += title;
  if (text.size() > kLongest) text.resize(kLongest);
  return text;
}

}  // namespace quorl
