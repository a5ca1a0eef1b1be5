#include "align/edit/insert_letters.h"

#include <algorithm>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/sequence_edit.h"

namespace quorl {

SeqEntry* entry_of_letters(std::string_view letters, SeqId* id, uint8_t molecule) {
  Bioseq* sequence = BioseqNew();
  sequence->id = id;
  sequence->repr = REPR_RAW;
  sequence->mol = molecule;
  sequence->length = int32_t(letters.size());
  sequence->seq_data_type = is_nucleotide(molecule) ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA;
  ByteStore* data = Qel_BSNew(0);
  data->content.assign(letters.begin(), letters.end());
  sequence->seq_data = data;
  SeqEntry* entry = new_entry_of(sequence);
  SeqMgrAddToBioseqIndex(sequence);
  return entry;
}

SeqEntry* StringToSeqEntry(std::string_view letters, const SeqId* id, uint8_t molecule) {
  if (!id) return nullptr;
  const bool nucleotide = is_nucleotide(molecule);
  std::string kept;
  for (char letter : letters.substr(0, letters.find(';'))) {
    letter = to_upper(letter);
    if (nucleotide && letter == 'U') letter = 'T';
    if (nucleotide && letter == 'X') letter = 'N';
    const std::string_view others = nucleotide ? "EFIJLOPQZ-.*" : "JO-.";
    const bool can_be = is_letter(letter) || letter == '*';
    if (can_be && others.find(letter) == others.npos) kept += letter;
  }
  if (kept.empty()) return nullptr;
  return entry_of_letters(kept, SeqIdDup(id), nucleotide ? MOL_NA : MOL_AA);
}

std::optional<std::string> char_to_insert(std::string_view letters, uint8_t molecule) {
  const bool nucleotide = is_nucleotide(molecule);
  std::string_view known = nucleotide ? "abcdghkmnrstuvwy" : "ABCDEFGHIKLMNPQRSTUVWXYZ-*";
  std::string written(letters);
  std::ranges::transform(written, written.begin(), nucleotide ? to_lower : to_upper);
  const bool checked = nucleotide || molecule == MOL_AA;
  if (checked && written.find_first_not_of(known) != written.npos) return std::nullopt;
  return written;
}

bool insertchar(std::string_view letters, int32_t position, const SeqId* target, uint8_t molecule,
                bool split) {
  if (letters.empty() || position < kBehindLast || !target) return false;
  const Owned<SeqId, SeqIdFree> id(local_id_make("Insertboard"));
  const Owned<SeqEntry, SeqEntryFree> entry(StringToSeqEntry(letters, id.get(), molecule));
  if (!entry) {
    post_error("editor", SEV_WARNING, 0, 0, "fail in insertchar [2]");
    return false;
  }
  return BioseqInsert(id.get(), 0, kToLastResidue, STRAND_PLUS, target, position, true, true,
                      split);
}

SeqEntry* getfirst_sep(SeqEntry* entry, uint8_t molecule) {
  const auto is_it = [&](const SeqEntry& one) {
    const auto* sequence = one.choice == ENTRY_SEQ ? record_of<Bioseq>(&one) : nullptr;
    return sequence && sequence->id && is_nucleotide(sequence->mol) == is_nucleotide(molecule);
  };
  if (!entry) return nullptr;
  if (entry->choice == ENTRY_SEQ) return is_it(*entry) ? entry : nullptr;
  for (SeqEntry& member : each(record_of<BioseqSet>(entry)->seq_set)) {
    if (SeqEntry* found = getfirst_sep(&member, molecule)) return found;
  }
  return nullptr;
}

}  // namespace quorl
