/*
 * Writes the nucleotides or the proteins of an entry, or a single sequence, as FASTA text through
 * an output procedure. The entry functions fill a FastaWriteState and walk the tree with
 * EntryWriter, which notes organism, technique and nucleotide accession on the way, so that titles
 * written later can use them. The walk and the one-sequence functions meet in BioseqToFastaX,
 * which sends identifier, title, residue lines and an end mark in that order and stops at the
 * first piece that is refused. The lines are drawn from a port by repeated calls of
 * FastaSeqLineEx. FastaDefLine stands apart and composes a title into a caller's buffer.
 */
#include "seqaccess/fasta/fasta_writer.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "objects/citation/bibliography.h"
#include "objects/database_blocks.h"
#include "objects/descriptor.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/ids/seqid_kinds.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/bioseq_context.h"
#include "seqaccess/records/delta_gaps.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/titles/title.h"
#include "seqaccess/titles/title_text.h"

namespace quorl {

namespace {

// Titles are cut to one byte less than this, and FastaDumpFileFunc knows a cut title by that very
// length, so both must go on using the same constant.
constexpr size_t kTextRoom = 524288;  // for an identifier or a definition line
constexpr int16_t kPatentOrder = 110;

struct IdOrder {
  uint8_t protein, nucleotide;
};
// How sequences of a database are ordered, by the choice of their identifiers.
constexpr IdOrder kIdOrders[kSeqIdKinds] = {
    {255, 255}, {230, 230}, {40, 30}, {40, 30}, {255, 255}, {60, 20},   {60, 20},
    {30, 255},  {20, 255},  {80, 40}, {15, 15}, {90, 50},   {120, 120}, {60, 20},
    {70, 255},  {50, 30},   {60, 20}, {60, 20}, {60, 20},   {60, 20},   {60, 20}};

bool is_raw(const Bioseq* sequence) {
  return sequence->repr == REPR_RAW || sequence->repr == REPR_CONST;
}

// The best, that is lowest, rank among the identifiers, or 255 for an empty list. A patent
// identifier decides at once, even behind one of a better rank: ranks 20 and patent give 110, not
// 20.
uint8_t id_order(const SeqId* ids, bool is_protein) {
  int16_t order = 255;
  for (const SeqId& id : each(ids)) {
    if (id.choice == SEQID_PATENT) return kPatentOrder;
    order = std::min(order, GetOrderBySeqId(id.choice, is_protein));
  }
  return uint8_t(order);
}

// Sequencing techniques whose records have no title of their own worth showing.
bool shows_organism(uint8_t technique) {
  return technique == TECH_EST || technique == TECH_STS || technique == TECH_SURVEY ||
         (technique >= TECH_HTGS_1 && technique <= TECH_HTGS_3);
}

bool send(const FastaWriteState& state, int16_t piece, const std::string& text) {
  return state.output_proc(state.current_bioseq, piece, text.c_str(), int32_t(text.size()),
                           state.user_data);
}

// The scientific name goes before the common one. Null when there is no organism or it has neither
// name, and read_descriptors() then keeps the name it had.
const char* organism_name(const OrgRef* organism) {
  return !organism ? nullptr : organism->taxname ? organism->taxname : organism->common;
}

// A walk over an entry that writes the sequences of one kind.
class EntryWriter {
 public:
  EntryWriter(FastaWriteState& state, bool nucleotide, uint8_t mode)
      : state_(state), nucleotide_(nucleotide), mode_(mode) {}

  bool wrote_any() const { return wrote_any_; }

  // The accession is emptied on both sides of a nucleotide-protein set, so that no protein gets
  // the accession of a nucleotide outside its own set. The organism is put back afterwards, but
  // not emptied before, since a set without one takes that of the entry around it.
  void visit(SeqEntry* entry, bool in_parts = false) {
    if (Bioseq_set_class(entry) != SETCLASS_NUC_PROT) return visit_members(entry, in_parts);
    // Proteins are named by the nucleotide and the organism of their own set.
    const std::string organism_around = state_.organism;
    state_.accession.clear();
    visit_members(entry, in_parts);
    state_.accession.clear();
    state_.organism = organism_around;
  }

 private:
  void visit_members(SeqEntry* entry, bool in_parts) {
    // Must come before anything is written, because the title is made from the organism and
    // technique that this leaves in the state.
    read_descriptors(entry);
    if (entry->choice == ENTRY_SEQ) {
      write(record_of<Bioseq>(entry), in_parts);
      return;
    }
    const uint8_t set_class = Bioseq_set_class(entry);
    if (set_class == SETCLASS_SEGSET) {
      ++open_segsets_;
    } else if (set_class == SETCLASS_PARTS) {
      // A set of parts counts as such only inside a segmented set. The flag is passed down by
      // value, so it ends with this set, while the counter has to be taken back below.
      in_parts = open_segsets_ > 0;
    }
    bool whole_written = false;
    for (SeqEntry& member : each(record_of<BioseqSet>(entry)->seq_set)) {
      // Behind a segmented sequence that was written as a whole come its parts.
      if (whole_written && member.choice == ENTRY_SET) continue;
      visit(&member, in_parts);
      // Taking the flag also resets it, so that an enclosing set doesn't skip members of its own.
      // After a skipped set whole_written stays true, and further sets are passed over until a
      // plain sequence has been visited.
      whole_written = std::exchange(wrote_segmented_, false);
    }
    if (set_class == SETCLASS_SEGSET) --open_segsets_;
  }

  void read_descriptors(const SeqEntry* entry) {
    // The technique holds for one entry and is reset, or a sibling would pass its own on. The
    // organism is left as it is, which lets members inherit it from their set; when several
    // descriptors name one, the last wins.
    state_.technique = 0;
    const SeqDescr* descriptor = nullptr;
    while ((descriptor = SeqEntryGetSeqDescr(entry, 0, descriptor))) {
      const OrgRef* organism = nullptr;
      if (descriptor->choice == DESCR_ORG) organism = record_of<OrgRef>(descriptor);
      if (descriptor->choice == DESCR_SOURCE) organism = record_of<BioSource>(descriptor)->org;
      if (const char* name = organism_name(organism)) state_.organism = name;
      if (descriptor->choice == DESCR_MOLINFO) {
        state_.technique = record_of<MolInfo>(descriptor)->tech;
      }
    }
  }

  void write(Bioseq* sequence, bool in_parts) {
    // In a run for proteins the nucleotides aren't written, but they are still visited for their
    // accession. It reaches the proteins that come behind them in the set, so the order of the
    // members matters. Of several accessions the last is kept, and an identifier without one
    // changes nothing.
    if (!nucleotide_ && sequence->mol != MOL_AA) {
      for (const SeqId& id : each(sequence->id)) {
        const bool names_proteins = (shares_accessions(id.choice) || id.choice == SEQID_OTHER) &&
                                    id.choice != SEQID_NAMED_ANNOT_TRACK;
        const char* accession = names_proteins ? record_of<TextSeqId>(&id)->accession : nullptr;
        if (accession) state_.accession = accession;
      }
    }
    bool wrote = false;
    switch (mode_) {
      case FASTA_RAW:
        wrote = BioseqRawToFastaX(sequence, &state_, nucleotide_);
        break;
      case FASTA_WHOLE:
        wrote = BioseqToFastaX(sequence, &state_, nucleotide_);
        // Tells visit_members() to pass over the parts that follow, whose residues have just been
        // written within the whole. A sequence that was refused, such as one of the other kind,
        // doesn't set it.
        wrote_segmented_ = wrote && sequence->repr == REPR_SEG;
        break;
      case FASTA_PARTS:
        wrote = in_parts && BioseqRawToFastaX(sequence, &state_, nucleotide_);
        break;
      default:
        break;
    }
    wrote_any_ |= wrote;
  }

  FastaWriteState& state_;
  const bool nucleotide_;
  const uint8_t mode_;
  bool wrote_any_ = false;
  bool wrote_segmented_ = false;
  int open_segsets_ = 0;
};

// The file is borrowed and stays open. It may be null here, as nothing is written yet; the callers
// test it before they use the state.
FastaWriteState file_state(std::FILE* file, int32_t line_length) {
  FastaWriteState state;
  state.line_length = line_length;
  state.user_data = file;
  state.output_proc = FastaFileFunc;
  return state;
}

// What follows the identifiers in the first line.
std::string title_text(Bioseq* sequence, const FastaWriteState& state, bool named_by_nucleotide) {
  const bool from_prf = std::ranges::any_of(each(sequence->id),
                                            [](const SeqId& id) { return id.choice == SEQID_PRF; });
  // The organism is added where the title alone may not tell it: for proteins named by their
  // nucleotide, for PRF entries and for the techniques above.
  const bool wants_organism = named_by_nucleotide || from_prf || shows_organism(state.technique);
  TitleOptions options;
  options.technique = state.technique;
  // The options point into the strings of the state, which must not change until definition_line()
  // has returned.
  if (named_by_nucleotide) options.accession = state.accession.c_str();
  if (wants_organism && !state.organism.empty()) options.organism = state.organism.c_str();
  std::string title = definition_line(sequence, options);
  if (title.size() >= kTextRoom) title.resize(kTextRoom - 1);
  return title;
}

}  // namespace

int16_t GetOrderBySeqId(int16_t choice, bool is_protein) {
  if (choice < 0 || choice >= kSeqIdKinds) return -1;
  return is_protein ? kIdOrders[choice].protein : kIdOrders[choice].nucleotide;
}

bool SeqEntrysToFastaX(SeqEntry* entry, FastaWriteState* state, bool nucleotide,
                       uint8_t segment_mode) {
  if (!entry || !state) return false;
  // Expanding is a matter of how residues are read, not of which sequences are chosen, so this
  // mode becomes a flag and the walk sees FASTA_WHOLE. The flag stays set in the caller's state
  // after the call.
  if (segment_mode == FASTA_EXPANDED) {
    state->expand_virtual = true;
    segment_mode = FASTA_WHOLE;
  }
  EntryWriter writer(*state, nucleotide, segment_mode);
  writer.visit(entry);
  return writer.wrote_any();
}

bool SeqEntrysToFastaXX(SeqEntry* entry, std::FILE* file, bool nucleotide, uint8_t segment_mode,
                        bool general_ids) {
  FastaWriteState state = file_state(file, 70);
  state.general_ids = general_ids;
  return file && SeqEntrysToFastaX(entry, &state, nucleotide, segment_mode);
}

bool SeqEntryToFastaEx(SeqEntry* entry, std::FILE* file, bool nucleotide, bool general_ids) {
  // A lone sequence is written whatever its representation, with gaps as letters. From a set only
  // raw and constant sequences are taken, so a segmented one isn't written in addition to its
  // parts.
  const bool single = entry && entry->choice == ENTRY_SEQ;
  return SeqEntrysToFastaXX(entry, file, nucleotide, single ? FASTA_EXPANDED : FASTA_RAW,
                            general_ids);
}

bool SeqEntryToFasta(SeqEntry* entry, std::FILE* file, bool nucleotide) {
  return SeqEntryToFastaEx(entry, file, nucleotide, false);
}

bool SeqEntrysToFasta(SeqEntry* entry, std::FILE* file, bool nucleotide, uint8_t segment_mode) {
  return SeqEntrysToFastaXX(entry, file, nucleotide, segment_mode, false);
}

bool SeqEntrysToDefline(SeqEntry* entry, std::FILE* file, bool nucleotide, uint8_t segment_mode) {
  // The line length has no effect here, since no_sequence ends each sequence after its title,
  // before a port is opened.
  FastaWriteState state = file_state(file, 0);
  state.no_sequence = true;
  return file && SeqEntrysToFastaX(entry, &state, nucleotide, segment_mode);
}

bool BioseqToFasta(Bioseq* sequence, std::FILE* file, bool nucleotide) {
  FastaWriteState state = file_state(file, 80);
  return file && BioseqToFastaX(sequence, &state, nucleotide);
}

bool BioseqToFastaDump(Bioseq* sequence, std::FILE* file, bool nucleotide) {
  FastaWriteState state = file_state(file, 80);
  state.output_proc = FastaDumpFileFunc;
  return file && BioseqToFastaX(sequence, &state, nucleotide);
}

bool BioseqRawToFasta(Bioseq* sequence, std::FILE* file, bool) {
  return BioseqRawToFastaExtra(sequence, file, 80);
}

bool BioseqRawToFastaExtra(Bioseq* sequence, std::FILE* file, int32_t line_length) {
  return BioseqRawToFastaExtraEx(sequence, file, line_length, nullptr);
}

bool BioseqRawToFastaExtraEx(Bioseq* sequence, std::FILE* file, int32_t line_length,
                             const SeqLoc* location) {
  if (!sequence || !file) return false;
  FastaWriteState state = file_state(file, line_length);
  state.location = location;
  // The kind asked for is taken from the molecule itself, so a sequence of either kind passes the
  // comparison in BioseqToFastaX.
  return BioseqRawToFastaX(sequence, &state, is_nucleotide(sequence->mol));
}

bool BioseqRawToFastaX(Bioseq* sequence, FastaWriteState* state, bool nucleotide) {
  return sequence && is_raw(sequence) && BioseqToFastaX(sequence, state, nucleotide);
}

// False means that nothing was written or that the output procedure refused a piece. In the latter
// case no FASTA_EOS follows, so a procedure can't count on it for clean-up.
bool BioseqToFastaX(Bioseq* sequence, FastaWriteState* state, bool nucleotide) {
  if (!sequence || !state) return false;
  const bool is_protein = sequence->mol == MOL_AA;
  // A molecule of neither kind is reported and marked in bad_input, which sets it apart from a
  // sequence that is merely of the kind not asked for; both return false.
  if (!is_protein && !is_nucleotide(sequence->mol)) {
    char id[41];
    SeqIdWrite(SeqIdFindBest(sequence->id, 0), id, SEQID_TEXT_FASTA_LONG, sizeof id);
    post_error("SeqAccess", SEV_ERROR, 0, 0, "ToFasta: [%s] Unrecognized bsp->mol = %d", id,
               sequence->mol);
    state->bad_input = true;
    return false;
  }
  if (is_protein == nucleotide) return false;

  state->current_bioseq = sequence;
  const bool named_by_nucleotide = is_protein && !state->accession.empty();
  // A protein that goes by its nucleotide's accession gets one fixed rank, and its own identifiers
  // don't count.
  state->id_order = named_by_nucleotide ? uint8_t(GetOrderBySeqId(SEQID_MARDECK, true))
                                        : id_order(sequence->id, is_protein);
  const std::string id = FastaIdX(sequence, state->general_ids, state->location);
  if (!send(*state, FASTA_ID, id)) return false;
  if (!send(*state, FASTA_DEFLINE, title_text(sequence, *state, named_by_nucleotide))) return false;

  // The procedure gets no residues in this mode, only the sequence itself as its first argument.
  // FASTA_EOS isn't sent either.
  if (state->database_mode && nucleotide) return send(*state, FASTA_FORMATDB, "");
  if (state->no_sequence) return true;
  // A virtual sequence has a length but no residues. One "-" stands for it, so that the title is
  // still followed by a line.
  if (sequence->repr == REPR_VIRTUAL && !state->expand_virtual) {
    return send(*state, FASTA_SEQLINE, "-") && send(*state, FASTA_EOS, "");
  }
  uint8_t alphabet = nucleotide ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA;
  if (!nucleotide && state->database_mode) alphabet = state->alphabet;
  // The port is owned here and is freed on each of the returns below.
  const OwnedSeqPort port(
      FastaSeqPortEx(sequence, state->expand_virtual, alphabet, state->location));
  if (!port) return false;
  if (port->is_null) return send(*state, FASTA_SEQLINE, "-") && send(*state, FASTA_EOS, "");
  std::string line;
  while (FastaSeqLineEx(port.get(), &line, state->line_length, nucleotide, state->expand_virtual)) {
    if (!send(*state, FASTA_SEQLINE, line)) return false;
  }
  return send(*state, FASTA_EOS, "");
}

// Identifier and title share a line: the first ends with a blank, the second with a line end.
// FASTA_EOS needs no output because each residue line has brought its own line end. A short write
// gives false, which ends the sequence.
bool FastaFileFunc(Bioseq*, int16_t piece, const char* text, int32_t length, void* user_data) {
  auto* file = static_cast<std::FILE*>(user_data);
  auto put = [&](const char* end) {
    return fwrite(text, 1, length, file) == size_t(length) && fputs(end, file) >= 0;
  };
  switch (piece) {
    case FASTA_ID:
      return fputc('>', file) != EOF && put(" ");
    case FASTA_DEFLINE:
    case FASTA_SEQLINE:
      return put("\n");
    default:
      return true;
  }
}

bool FastaDumpFileFunc(Bioseq* sequence, int16_t piece, const char* text, int32_t length,
                       void* user_data) {
  // A title of this length has been cut by title_text(), perhaps in the middle of one of the
  // titles that Ctrl-A separates.
  if (piece == FASTA_DEFLINE && length >= int32_t(kTextRoom) - 1) {
    int32_t end = length;
    while (end > 0 && text[end - 1] != ' ' && text[end - 1] != '\1') --end;
    if (end > 0 && text[end - 1] == '\1') length = end - 1;
  }
  return FastaFileFunc(sequence, piece, text, length, user_data);
}

bool FastaId(const Bioseq* sequence, char* buffer, size_t size) {
  if (!sequence || !buffer) return false;
  SeqIdWrite(sequence->id, buffer, SEQID_TEXT_FASTA_LONG, size);
  return true;
}

std::string FastaIdX(const Bioseq* sequence, bool general_ids, const SeqLoc* location) {
  // A location as long as the sequence counts as the whole and gets the full identifiers.
  // Positions count from 0 inside and from 1 in the text: start 10 and stop 19 give ":11-20".
  if (location && SeqLocLen(location) != sequence->length) {
    return seqid_text(sequence->id, SEQID_TEXT_FASTA_SHORT) + ":" +
           std::to_string(SeqLocStart(location) + 1) + "-" +
           std::to_string(SeqLocStop(location) + 1);
  }
  return seqid_text(sequence->id,
                    general_ids ? SEQID_TEXT_FASTA_LONG_GENERAL : SEQID_TEXT_FASTA_LONG);
}

SeqPort* FastaSeqPort(Bioseq* sequence, bool expand_virtual, uint8_t alphabet) {
  return FastaSeqPortEx(sequence, expand_virtual, alphabet, nullptr);
}

SeqPort* FastaSeqPortEx(Bioseq* sequence, bool expand_virtual, uint8_t alphabet,
                        const SeqLoc* location) {
  if (!sequence) return nullptr;
  // The port takes one range and a strand, so of the location just its two ends and its strand
  // matter. Without a location, 0 and -1 stand for the whole sequence.
  SeqPort* port = location ? SeqPortNew(sequence, SeqLocStart(location), SeqLocStop(location),
                                        SeqLocStrand(location), alphabet)
                           : SeqPortNew(sequence, 0, -1, 0, alphabet);
  if (port && expand_virtual) SeqPortSet_do_virtual(port, true);
  return port;
}

bool FastaSeqLine(SeqPort* port, std::string* line, int32_t line_length, bool nucleotide) {
  return FastaSeqLineEx(port, line, line_length, nucleotide, false);
}

// Fills the line until it has the wanted length or the port stops it. With 150 residues and a
// length of 70 the calls give 70, 70 and 10 residues, then false with an empty line.
bool FastaSeqLineEx(SeqPort* port, std::string* line, int32_t line_length, bool nucleotide,
                    bool expand_virtual) {
  line->clear();
  if (!port) return false;
  const size_t wanted = line_length > 0 ? size_t(line_length) : size_t(INT32_MAX);
  uint8_t residues[4096];
  while (line->size() < wanted) {
    // Never asks for more than the line still lacks, so nothing read has to be carried over to the
    // next call. The block size also keeps the count within int16_t when the line is unbroken.
    const size_t now = std::min(wanted - line->size(), sizeof residues);
    const int16_t read = SeqPortRead(port, residues, int16_t(now));
    if (read > 0) {
      // Zero bytes are dropped and don't count towards the length; the loop reads on to make up
      // for them.
      std::copy_if(residues, residues + read, std::back_inserter(*line),
                   [](uint8_t residue) { return residue != 0; });
      continue;
    }
    switch (-read) {
      case SEQPORT_VIRT:
        // What has been collected goes out first as a short line, so that "-" gets a line of its
        // own. Putting the code back into the port makes the next call meet it with an empty line.
        if (!line->empty()) {
          port->pending = SEQPORT_VIRT;  // the next line begins with it
          return true;
        }
        if (!expand_virtual) {
          *line = "-";
          return true;
        }
        break;
      // This code doesn't end the line: reading goes on, and residues behind it join those in
      // front.
      case SEQPORT_EOS:
        break;
      case INVALID_RESIDUE: {
        char id[40] = "";
        FastaId(port->bioseq, id, sizeof id);
        post_error("SeqAccess", SEV_ERROR, 0, 0, "ToFastA: Invalid residue at position %ld in %s",
                   long(SeqPortTell(port)), id);
        *line += nucleotide ? 'N' : 'X';
        break;
      }
      default:
        // A last, partly filled line still counts. The call after it finds nothing and returns
        // false, which ends the caller's loop.
        return !line->empty();
    }
  }
  return true;
}

bool FastaDefLine(Bioseq* sequence, char* buffer, size_t size, const char* accession,
                  const char* organism, uint8_t technique) {
  if (!sequence || !buffer || size == 0) return false;
  std::string text;
  if (accession) text = std::string("(") + accession + ") ";

  BioseqContext* context = BioseqContextNew(sequence);
  const char* own_title = BioseqContextGetTitle(context);
  // Copied before the context is freed; afterwards own_title is only compared with null. Closing
  // blanks and periods go, so that ", WORKING DRAFT SEQUENCE" and the like can follow. The cast
  // keeps bytes above 127 from passing for control characters.
  std::string title = own_title ? own_title : "";
  while (!title.empty() && (uint8_t(title.back()) <= ' ' || title.back() == '.')) title.pop_back();
  const SeqDescr* structure = BioseqContextGetSeqDescr(context, DESCR_PDB, nullptr, nullptr);
  const ValNode* compound = structure ? record_of<PdbBlock>(structure)->compound : nullptr;
  BioseqContextFree(context);

  const SeqId* patent = nullptr;
  for (const SeqId& id : each(sequence->id)) {
    if (id.choice == SEQID_PATENT) patent = &id;
  }
  // The sequence's own title goes first, then the first compound of a structure, then a title made
  // from the patent, of which the last in the list is taken.
  if (own_title) {
    text += title;
  } else if (compound) {
    text += record_of<char>(compound);
  } else if (patent) {
    text += patent_title(record_of<PatentSeqId>(patent));
  } else {
    text += "No definition line found";
  }
  if (technique == TECH_HTGS_1 || technique == TECH_HTGS_2) text += ", WORKING DRAFT SEQUENCE";
  if (technique == TECH_HTGS_0) text += ", LOW-PASS SEQUENCE SAMPLING.";
  if (technique == TECH_HTGS_1 || technique == TECH_HTGS_2) {
    int32_t segments, gaps;
    if (sequence->repr == REPR_DELTA && CountGapsInDeltaSeq(sequence, &segments, &gaps)) {
      // Gaps lie between pieces, so there is one piece more than gaps: 3 gaps give "4 unordered
      // pieces", none gives "1 unordered piece".
      text += ", " + std::to_string(gaps + 1) +
              (technique == TECH_HTGS_1 ? " unordered piece" : " ordered piece") +
              (gaps == 0 ? "" : "s");
    }
  }
  // Added only to a title of the sequence's own, and not when it says so already.
  if (technique == TECH_HTGS_3 && own_title && title.find("complete sequence") == title.npos) {
    text += ", complete sequence";
  }
  if (organism) text += std::string(" [") + organism + "]";
  // Text that doesn't fit the buffer is cut; the result is true all the same.
  Qel_StringNCpy_0(buffer, text.c_str(), size);
  return true;
}

}  // namespace quorl
