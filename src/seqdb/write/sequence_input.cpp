/*
 * Feeds sequences to an SDMWriter from two kinds of source. For a record, SDMAddSeqEntry lets the
 * FASTA writer walk the entry and call take_piece, which collects title and letters in an
 * EntryInput or hands over stored residues directly; the first failure stays in its status and
 * stops further adding. For a FASTA file, SDMAddFasta goes from sequence to sequence, makes up
 * identifiers where they are needed and adds the residues. FastaToQuorlDB puts the opening and
 * closing of a database around that.
 */
#include "seqdb/write/sequence_input.h"

#include <algorithm>
#include <string>

#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/byte_store.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/files/owned_file.h"
#include "runtime/record.h"
#include "seqaccess/fasta/fasta_file.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/fasta/fasta_writer.h"
#include "seqaccess/fasta/molecule_check.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/titles/unindexed_features.h"

namespace quorl {

namespace {

// Receives an entry's sequences in pieces of text.
struct EntryInput {
  SDMWriter* writer;
  std::string title = {}, letters = {};
  SDMStatus status = kSdmAdded;  // the first failure, after which nothing more is added
  bool reads_letters = false;    // of a sequence that hasn't ended yet

  void add(const Bioseq* sequence, uint8_t alphabet, std::span<const uint8_t> residues) {
    // Compares bytes, not residues, since an alphabet may pack several into one. A negative length
    // counts as 0. A record that states 10 letters but gives 9 ends with kSdmBadResidues.
    if (residues.size() != stored_bytes(alphabet, size_t(std::max(sequence->length, 0)))) {
      post_error("seqdb", SEV_ERROR, 0, 0, "%s doesn't have the length that its record states",
                 seqid_text(sequence->id, SEQID_TEXT_FASTA_LONG).c_str());
      status = kSdmBadResidues;
      return;
    }
    const SDMStatus added = SDMAddSequence(writer, {.alphabet = alphabet,
                                                    .residues = residues,
                                                    .length = sequence->length,
                                                    .ids = sequence->id,
                                                    .title = title.c_str()});
    // An empty sequence is passed over: keeping its status would stop the sequences after it.
    if (added != kSdmNoResidues) status = added;
  }
  // Letters that can't be read have no end.
  void expect_end() {
    if (reads_letters && status == kSdmAdded) status = kSdmBadResidues;
  }
};

// False ends the text of this sequence.
bool take_piece(Bioseq* sequence, int16_t piece, const char* text, int32_t length, void* data) {
  auto& input = *static_cast<EntryInput*>(data);
  // If letters are still awaited when the next sequence's identifier comes, the FASTA_EOS of the
  // last one is missing, and that counts as a failure.
  if (piece == FASTA_ID) input.expect_end();
  if (input.status != kSdmAdded) return false;
  switch (piece) {
    case FASTA_DEFLINE:
      input.title.assign(text, length);
      input.letters.clear();
      if (sequence->repr == REPR_VIRTUAL) return false;
      if (sequence->repr == REPR_SEG) {
        // Its segments are added, not itself; a damaged record has none.
        if (!sequence_segments(sequence)) input.add(sequence, SEQCODE_IUPACNA, {});
        return false;
      }
      if (sequence->repr != REPR_RAW && sequence->repr != REPR_CONST) {
        input.reads_letters = true;
        return true;
      }
      // Residues that lie there need not become text.
      if (sequence->seq_data_type != SEQCODE_GAP) {
        // Without a byte store the span is empty, which add() refuses when the record states a
        // length above 0.
        const auto* residues = static_cast<const ByteStore*>(sequence->seq_data);
        input.add(sequence, sequence->seq_data_type,
                  residues ? residues->bytes() : std::span<const uint8_t>());
      }
      return false;
    case FASTA_SEQLINE:
      input.letters.append(text, length);
      return true;
    case FASTA_EOS:
      input.reads_letters = false;
      input.add(sequence, sequence->mol == MOL_AA ? SEQCODE_ZORVEAA : SEQCODE_IUPACNA,
                {reinterpret_cast<const uint8_t*>(input.letters.data()), input.letters.size()});
      return true;
    default:
      return true;
  }
}

}  // namespace

SDMStatus SDMAddSeqEntry(SDMWriter* writer, SeqEntry* entry) {
  EntryInput input{writer};
  FastaWriteState state;
  state.line_length = 0;
  state.user_data = &input;
  state.output_proc = take_piece;
  state.expand_virtual = true;  // gaps inside a sequence keep its positions
  const RememberedFeatures features;
  SeqEntrysToFastaX(entry, &state, !SDMWriterOptions(writer).is_protein, FASTA_WHOLE);
  // No FASTA_ID follows the last sequence, so its missing end has to be looked for here.
  input.expect_end();
  if (state.bad_input && input.status == kSdmAdded) return kSdmBadResidues;  // of no known kind
  return input.status;
}

SDMInputStatus SDMAddFasta(SDMWriter* writer, const char* path, bool skip_empty) {
  SDMOptions& options = SDMWriterOptions(writer);
  const OwnedFile file(Qel_FileOpen(path, "r"));
  if (!file) {
    post_error("seqdb", SEV_ERROR, 0, 0, "Could not open %s\n", path);
    return kInputNotOpened;
  }
  FastaFile input(file.get(), !options.is_protein, options.parse_ids);
  const uint8_t alphabet = options.is_protein ? SEQCODE_ZORVSTDAA : SEQCODE_ZORV8NA;
  MoleculeCheck molecule(alphabet);
  bool is_empty = true;
  // Numbers go on from the writer's count: with total_seqs at 3 the first sequence here is number
  // 4. Empty ones are numbered, too.
  for (int32_t number = options.total_seqs + 1; input.next(); ++number) {
    is_empty = false;
    if (!input.has_definition()) warn_of_missing_title(path);
    const std::string removed = input.removal_report();
    const bool has_message = !removed.empty() || input.residues().empty();
    Owned<SeqId, SeqIdSetFree> ids(id_of_definition(input.id().c_str()));
    // When identifiers aren't parsed, a made-up one is needed just for messages about removed
    // letters or missing residues, and setting the counter first ties it to the sequence's number.
    // When they are parsed, the counter runs on by itself, and a made-up identifier replaces one
    // that can't be read.
    if (!options.parse_ids) options.next_made_up_id = number;
    if (!ids && (options.parse_ids || has_message)) {
      ids.reset(MakeTrustedID(options.id_prefix.c_str(), &options.next_made_up_id));
      warn_of_replaced_id(input.id(), ids.get(), "leave out -o T, or replace the \"|\"");
    }
    molecule.add(input.residues(), input.removed_letters());
    if (!removed.empty()) {
      molecule.add_loss("seqdb", "Sequence number " + std::to_string(number) + " (" +
                                     seqid_text(ids.get(), SEQID_TEXT_FASTA_LONG).substr(0, 40) +
                                     "), " + removed + "\n");
    }
    // The length is passed on as int32_t, so 2147483648 residues would turn negative in the cast
    // below.
    if (input.residues().size() > INT32_MAX) {
      post_error("seqdb", SEV_ERROR, 0, 0, "Sequence number %d is too long", number);
      return kInputNotAdded;
    }
    const SDMStatus status = SDMAddSequence(writer, {.alphabet = alphabet,
                                                     .residues = input.residues(),
                                                     .length = int32_t(input.residues().size()),
                                                     .ids = ids.get(),
                                                     .title = input.title(),
                                                     .title_has_ids = !options.parse_ids});
    if (status != kSdmAdded && !(status == kSdmNoResidues && skip_empty)) return kInputNotAdded;
  }
  // The molecule is judged over the whole file, so this comes after the last sequence; a return
  // from inside the loop goes without it.
  molecule.warn(path);
  // next() also stops at something that is no sequence, and at_end() tells the two apart. A file
  // without sequences counts as done, with a warning.
  if (input.at_end()) {
    if (is_empty) post_error("seqdb", SEV_WARNING, 0, 0, "%s holds no sequences", path);
    return kInputDone;
  }
  post_error("seqdb", SEV_WARNING, 0, 0,
             "%s is not in FASTA format (unpack it first if it is compressed)", path);
  post_error("seqdb", SEV_ERROR, 0, 0, "Error in readind Bioseq Formating failed.\n");
  return kInputNoSequence;
}

SDMInputStatus FastaToQuorlDB(SDMOptions* options) {
  OwnedSDMWriter writer = SeqdbmakeInit(options);
  if (!writer) return kInputNoWriter;
  const SDMInputStatus status = SDMAddFasta(writer.get(), options->input.c_str(), true);
  // SeqdbmakeClose is called only after all input was added; after a failure the writer just goes
  // out of scope.
  if (status != kInputDone) return status;
  return SeqdbmakeClose(std::move(writer)) == 0 ? kInputDone : kInputNotClosed;
}

}  // namespace quorl
