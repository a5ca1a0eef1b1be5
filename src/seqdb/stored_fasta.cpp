/*
 * Builds the FASTA text of a stored sequence in memory and writes it in one call. `print` finds
 * the volume and turns the residues into letters, then has the record writer put the definition
 * line into the text, and last appends the letters cut into lines. Because the output comes at the
 * end, a sequence that fails before it leaves nothing in the file. The two strings are members, so
 * their memory serves one sequence after another.
 */
#include "seqdb/stored_fasta.h"

#include <array>

#include "objects/descriptor.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/two_bit_form.h"
#include "seqdb/record_build.h"

namespace quorl {

namespace {

using LetterTable = std::array<char, 256>;

// Covers all 256 byte values, so a stored byte needs no range check before it is used as an index.
// Codes without a letter become `unknown`.
LetterTable letters_of(uint8_t letter_alphabet, uint8_t alphabet, char unknown) {
  const SeqMapTable* map = SeqMapTableFind(letter_alphabet, alphabet);
  LetterTable letters;
  for (int residue = 0; residue < 256; ++residue) {
    constexpr uint8_t kNone = 255;
    const uint8_t letter = SeqMapTableConvert(map, uint8_t(residue));
    letters[residue] = letter == kNone ? unknown : char(letter);
  }
  return letters;
}

void protein_letters(const uint8_t* residues, int32_t length, std::string* letters) {
  static const LetterTable table = letters_of(SEQCODE_ZORVEAA, SEQCODE_ZORVSTDAA, 'X');
  letters->resize(length);
  for (int32_t i = 0; i < length; ++i) (*letters)[i] = table[residues[i]];
}

bool nucleotide_letters(const ReadDBFILE* volume, int32_t oid, const uint8_t* packed,
                        int32_t length, std::string* letters) {
  std::vector<uint32_t> ambiguities;
  if (!readdb_get_ambchar(volume, oid, &ambiguities)) return false;
  const size_t bytes = stored_bytes(SEQCODE_ZORV2NA, length);
  // Each packed byte yields four letters, so there must be room for whole bytes before the string
  // is cut: ten bases in three bytes write twelve letters.
  letters->resize(4 * bytes);
  MapNa2ByteToIUPACString(packed, letters->data(), bytes);
  letters->resize(length);
  if (ambiguities.empty()) return true;
  static const LetterTable table = letters_of(SEQCODE_IUPACNA, SEQCODE_ZORV4NA, 'N');
  visit_ambiguities(ambiguities.data(), [letters](uint8_t value, size_t position, uint32_t count) {
    // Clipped to the sequence, so a damaged run can't write past the letters.
    for (size_t end = std::min(position + count, letters->size()); position < end; ++position) {
      (*letters)[position] = table[value];
    }
  });
  return true;
}

// Called by the writer for each piece of text. The identifier and the title become ">id title" and
// a line break; the text isn't terminated by this function, only appended.
bool append_piece(Bioseq*, int16_t piece, const char* text, int32_t length, void* user_data) {
  auto* line = static_cast<std::string*>(user_data);
  if (piece == FASTA_ID) *line += '>';
  line->append(text, length);
  if (piece == FASTA_ID) *line += ' ';
  if (piece == FASTA_DEFLINE) *line += '\n';
  return true;
}

}  // namespace

bool StoredFasta::append_first_line(const ReadDBFILE* volume, int32_t oid, int32_t length) {
  // Not registered with the object manager: nobody else sees it.
  Bioseq sequence = {};
  const bool described = describe_sequence(&sequence, volume, oid, length, keep_separators_);
  FastaWriteState state;
  // The writer gives the definition line alone; the residues are added by `print`.
  state.no_sequence = true;
  state.output_proc = append_piece;
  state.user_data = &text_;
  BioseqRawToFastaX(&sequence, &state, !volume->is_protein);
  // The record itself is on the stack, but its identifiers and descriptors aren't. They are freed
  // even when the description failed, which is why the result is returned last.
  SeqIdSetFree(sequence.id);
  SeqDescrFree(sequence.descr);
  return described;
}

bool StoredFasta::print(const ReadDBFILE* reader, int32_t oid) {
  const ReadDBFILE* volume = readdb_get_link(reader, oid);
  const uint8_t* residues;
  const int32_t length = readdb_get_sequence(volume, oid, &residues);
  if (length <= 0) return false;
  if (volume->is_protein) {
    protein_letters(residues, length, &letters_);
  } else if (!nucleotide_letters(volume, oid, residues, length, &letters_)) {
    return false;
  }

  text_.clear();
  if (!append_first_line(volume, oid, length)) return false;

  // At least one letter is there, so an unbroken line has a length above 0 and the division below
  // can't be by zero. For 100 letters in lines of 80, 100 / 80 + 1 reserves the two line breaks.
  const size_t line_length = line_length_ > 0 ? line_length_ : letters_.size();
  text_.reserve(text_.size() + letters_.size() + letters_.size() / line_length + 1);
  for (size_t begin = 0; begin < letters_.size(); begin += line_length) {
    text_.append(letters_, begin, line_length);
    text_ += '\n';
  }
  return std::fwrite(text_.data(), 1, text_.size(), out_) == text_.size();
}

}  // namespace quorl
