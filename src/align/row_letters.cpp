/*
 * Reads stretches of letters from a sequence and hands slices of them to the rows of an alignment.
 * read_letters does the reading for both load_seq_data, which holds a lock on the sequence for the
 * length of the call, and the RowLetters constructor. That keeps the plus strand of one range in
 * memory, so that add can cut, reverse and complement from it without another read.
 */
#include "align/row_letters.h"

#include <algorithm>

#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/seq_stream.h"
#include "seqdb/fetch_procedure.h"

namespace quorl {

std::string read_letters(Bioseq* sequence, int32_t from, int32_t to, uint8_t strand) {
  if (to < 0) return "";  // which the stream takes for the end
  if (sequence->repr == REPR_RAW && !sequence->seq_data) {
    return ReadDBFetchedLetters(sequence->id, from, to, strand);
  }
  std::string letters(std::max(to - from + 1, 0), ' ');
  const int32_t count =
      SeqPortStreamInt(sequence, from, to, strand, STREAM_EXPAND_GAPS | STREAM_CORRECT_INVAL,
                       letters.data(), nullptr);
  // A negative count gives an empty text; a smaller one drops the blanks that were not
  // overwritten.
  letters.resize(std::max(count, 0));
  return letters;
}

std::string load_seq_data(const SeqId* id, int32_t from, int32_t to) {
  if (from >= 0 && to >= 0 && to <= from) return "";
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(id));
  if (!sequence) return "";
  const int32_t last = sequence->length - 1;
  if (from < 0 || from > last) from = 0;
  // For a sequence of length 0 this makes `to` -1, and read_letters gives "".
  if (to < 0 || to > last) to = last;
  return read_letters(sequence.get(), from, to, STRAND_PLUS);
}

RowLetters::RowLetters(Bioseq* sequence, int32_t from, int32_t to)
    : first_(from), sequence_length_(sequence->length), is_protein_(!is_nucleotide(sequence->mol)) {
  to = std::min(to, sequence->length - 1);  // damaged alignments can go far beyond
  if (from <= to) letters_ = read_letters(sequence, from, to, STRAND_PLUS);
}

void RowLetters::add(int32_t from, int32_t to, uint8_t strand, std::string* text) const {
  const int32_t offset = from - first_, count = to - from + 1;
  // A stretch that is only partly there becomes "?" as a whole: with 50 letters from 100, 140..155
  // has offset 40 and count 16, and 56 > 50. The sum is taken in 64 bits so that it can't
  // overflow.
  if (offset < 0 || int64_t{offset} + count > int64_t(letters_.size())) {
    text->append(count, '?');
    return;
  }
  text->append(letters_, offset, count);
  if (strand != STRAND_MINUS) return;
  // Only what was just appended is turned round; earlier text stays.
  const auto added = text->end() - count;
  std::reverse(added, text->end());
  if (is_protein_) return;
  const SeqCodeTable* alphabet = SeqCodeTableFind(SEQCODE_IUPACNA);
  std::transform(added, text->end(), added, [alphabet](char letter) {
    return char(SeqCodeTableComp(alphabet, uint8_t(letter)));
  });
}

}  // namespace quorl
