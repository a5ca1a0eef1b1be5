/*
 * Loads the two sequences and works out which parts of them are compared. QPAIR_GetSequences reads
 * files or fetches by accession, stores the entries in a PairInput and points first and second
 * into them. QPAIR_MakeSeqLoc must come after it, as it takes lengths and identifiers from those
 * sequences. Locations count from 0 inside the program but from 1 on the command line, and
 * selected_part converts between the two.
 */
#include "apps/qpair/pair_input.h"

#include <algorithm>
#include <cstdio>
#include <string>

#include "apps/qpair/pair_arguments.h"
#include "apps/qpair/sequence_fetch.h"
#include "legacy_engine/front/mask_locations.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/errors/error_post.h"
#include "runtime/files/files.h"
#include "runtime/text/text.h"
#include "search_api/query_range.h"
#include "search_api/query_reader.h"
#include "seqaccess/fasta/fasta_reader.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

Bioseq* sequence_of(const Owned<SeqEntry, SeqEntryFree>& entry) {
  return entry ? record_of<Bioseq>(entry.get()) : nullptr;
}

// The first sequence of a file. Lower-case letters are noted when the caller wants them.
SeqEntry* read_sequence(const char* file_name, bool is_nucleotide, bool parse_ids,
                        SeqLoc** lower_case) {
  std::FILE* file = Qel_FileOpen(file_name, "r");
  if (!file) {
    stop(std::string("quorl: Unable to open input file ") + file_name + "\n");
    return nullptr;
  }
  FastaInput input{.file = file};
  char* removed = nullptr;
  // Reads one sequence; further ones in the file are left alone. The text about removed letters
  // comes back in a string that has to be freed here.
  SeqEntry* entry = FastaToSeqEntryInternalEx(input, is_nucleotide, &removed, parse_ids, nullptr,
                                              nullptr, nullptr, lower_case);
  Qel_FileClose(file);
  const Owned<char> removed_letters(removed);
  const bool is_protein = entry && warn_of_protein(record_of<Bioseq>(entry), removed, file_name);
  if (removed && !is_protein) {  // positions in the report don't count them
    post_error("qpair", SEV_WARNING, 0, 0, "%s, %s", file_name, removed);
  }
  if (entry) warn_of_nucleotides(record_of<Bioseq>(entry), file_name);
  // An empty sequence gets a warning but is still returned.
  if (entry && record_of<Bioseq>(entry)->length < 1) {
    post_error("qpair", SEV_WARNING, 0, 0, "The sequence in %s has no letters", file_name);
  }
  return entry;
}

// Names a sequence by its title.
void name_by_title(Bioseq* sequence) {
  // The title has to be put into the new tag before the old identifiers go, and the index is
  // updated last, when the sequence has its final identifier.
  const char* title = BioseqGetTitle(sequence);
  Dbtag* tag = DbtagNew();
  tag->db = Qel_StringSave("QZ_ORD_ID");
  tag->tag = new_text_id(title ? title : "No definition line found");
  SeqIdSetFree(sequence->id);
  sequence->id = new_record<SeqId>();
  sequence->id->choice = SEQID_GENERAL;
  sequence->id->data.pointer_value = tag;
  SeqMgrReplaceInBioseqIndex(sequence);
}

// What a range of the command line selects; all of the sequence without one.
SeqLoc* selected_part(const Bioseq* sequence, const char* range, uint8_t strand,
                      const char* which) {
  const SeqId* id = SeqIdFindBestAccession(sequence->id);
  // -1 for an empty sequence, which makes any range on it fail the first test below.
  const int32_t last = sequence->length - 1;
  if (!range) {
    return strand == STRAND_BOTH ? whole_location(id) : SeqLocIntNew(0, last, strand, id);
  }
  int32_t from, to;
  sGetLoc(range, &from, &to);
  // From 1-based to 0-based, both ends included. For a length of 100, the range 10 to 200 becomes
  // 9 to min(199, 99) = 99; a start of 0 becomes 0 and an end of 0 becomes 99.
  from = std::max(from - 1, 0);
  to = to > 0 ? std::min(to - 1, last) : last;
  // Tested before the order of the ends: a start of 150 in 100 letters gives 149 and an end cut to
  // 99, which would otherwise be reported as a reversed range.
  if (from > last) {
    stop(std::string("Location outside of the ") + which + " sequence range\n");
    return nullptr;
  }
  if (from > to) {
    stop(std::string("The range ") + range + " of the " + which +
         " sequence ends before it begins\n");
    return nullptr;
  }
  return SeqLocIntNew(from, to, strand, id);
}

}  // namespace

bool QPAIR_GetSequences(bool first_is_nucleotide, bool second_is_nucleotide, PairInput* input) {
  if (integer(kArgAccessions)) {
    input->first_entry.reset(BioseqFromAccession(text(kArgFirst), first_is_nucleotide));
    input->second_entry.reset(BioseqFromAccession(text(kArgSecond), second_is_nucleotide));
  } else {
    // Stays null unless -U passes its address on, and then the input simply has no mask.
    SeqLoc* lower_case = nullptr;
    input->first_entry.reset(read_sequence(text(kArgFirst), first_is_nucleotide, believes_ids(),
                                           integer(kArgLowerCase) ? &lower_case : nullptr));
    input->lower_case.reset(lower_case);
    input->second_entry.reset(
        read_sequence(text(kArgSecond), second_is_nucleotide, false, nullptr));
  }
  input->first = sequence_of(input->first_entry);
  input->second = sequence_of(input->second_entry);
  if (!input->first || !input->second) {
    stop("Unable to obtain bioseq\n");
    return false;
  }
  // The second file was read without parsing identifiers, so its title serves as one. A fetched
  // sequence keeps its own.
  if (!integer(kArgAccessions)) name_by_title(input->second);
  // The mask must name the same identifier as the query location, so it's chosen by the same call
  // as in selected_part.
  QUORLUpdateSeqIdInSeqInt(input->lower_case.get(), SeqIdFindBestAccession(input->first->id));
  return true;
}

// The strand belongs to the first sequence. The second gets both strands, which selects the whole
// of it, or the plus strand when it has a range.
bool QPAIR_MakeSeqLoc(uint8_t strand, PairInput* input) {
  input->first_part.reset(selected_part(input->first, text(kArgFirstRange), strand, "first"));
  input->second_part.reset(
      selected_part(input->second, text(kArgSecondRange),
                    text(kArgSecondRange) ? uint8_t(STRAND_PLUS) : uint8_t(STRAND_BOTH), "second"));
  return input->first_part && input->second_part;
}

}  // namespace quorl
