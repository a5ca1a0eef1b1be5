/*
 * Prepares locations for a similarity search and reads their letters. prepare_align_data splits a
 * short text into name and range, looks the name up as a local, numeric or text identifier, and
 * makes an interval on the sequence found. make_sim_seq lets check_strand_mol settle the strand
 * before it streams the letters, then masks them and shortens an interval if letters are missing.
 * Both the strand correction and the shortening change the caller's location in place.
 */
#include "legacy_engine/alignment_helpers/locations.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {

namespace {

using LockedBioseq = Owned<Bioseq, BioseqUnlock>;

// Gives 0 when no number leads the text or it overflows, because from_chars then leaves the value
// alone; parse_buf_val relies on this for absent fields.
int32_t number_in(std::string_view text) {
  int32_t number = 0;
  std::from_chars(text.data(), text.data() + text.size(), number);
  return number;
}

// The first record that has the text as its name, or else as its accession.
Bioseq* lock_by_text(const std::string& text) {
  // The record's fields are plain char pointers, so the lookup needs a writable copy that outlives
  // it.
  std::string content = text;
  for (char* TextSeqId::*field : {&TextSeqId::name, &TextSeqId::accession}) {
    for (uint8_t choice = SEQID_MARDECK; choice <= SEQID_SWISSPROT; ++choice) {
      TextSeqId record{};
      record.*field = content.data();
      record.version = kNoVersion;
      SeqId id{};
      id.choice = choice;
      id.data.pointer_value = &record;
      if (Bioseq* sequence = BioseqLockById(&id)) return sequence;
    }
  }
  return nullptr;
}

Bioseq* lock_by_name(const std::string& name) {
  // The dot is tested before the digits, so "12.5" is the local name "12" and not a number.
  if (const std::optional<std::string> local = get_local_seq_name(name)) {
    return BioseqLockById(Owned<SeqId, SeqIdFree>(local_id_make(local->c_str())).get());
  }
  if (!name.empty() && std::ranges::all_of(name, [](uint8_t c) { return std::isdigit(c); })) {
    return BioseqLockById(Owned<SeqId, SeqIdFree>(SeqIdParse(("kx|" + name).c_str())).get());
  }
  return lock_by_text(name);
}

}  // namespace

bool Change_Loc_Strand(SeqLoc* location, uint8_t strand) {
  if (location->choice != SEQLOC_INT) return false;
  record_of<SeqInt>(location)->strand = strand;
  return true;
}

bool check_strand_mol(SeqLoc* location, bool* is_nucleotide) {
  // A sequence that can't be locked counts as a nucleotide. The lock is held only until this
  // function returns.
  const LockedBioseq sequence(BioseqLockById(SeqLocId(location)));
  *is_nucleotide = !sequence || sequence->mol != MOL_AA;
  if (SeqLocStrand(location) != STRAND_BOTH) return false;
  if (!*is_nucleotide) Change_Loc_Strand(location, STRAND_PLUS);
  return *is_nucleotide;
}

std::string make_sim_seq(SeqLoc* location, bool only_bases) {
  bool is_nucleotide = false;
  check_strand_mol(location, &is_nucleotide);
  std::string letters = streamed_letters(location, STREAM_NO_GAPS);
  for (char& letter : letters) {
    const bool is_base = std::string_view("ACGT").find(letter) != std::string_view::npos;
    // For a protein `only_bases` has no effect: its letters stay, and only what is no letter is
    // replaced.
    if (!std::isalpha(static_cast<uint8_t>(letter)) || (only_bases && is_nucleotide && !is_base)) {
      letter = 'A';
    }
  }
  const int32_t expected = SeqLocLen(location);
  const auto found = static_cast<int32_t>(letters.size());
  if (found == expected) return letters;
  const std::string id = seqid_text(SeqLocId(location), SEQID_TEXT_FASTA_LONG).substr(0, 20);
  post_error("", SEV_WARNING, 0, 0,
             "the expected length %ld is not the same as the real length %ld for %s",
             static_cast<long>(expected), static_cast<long>(found), id.c_str());
  if (location->choice == SEQLOC_INT) {
    auto* interval = record_of<SeqInt>(location);
    // For an interval from 10 to 19 with 7 letters found, the minus strand leaves 13 to 19 and any
    // other strand 10 to 16.
    if (interval->strand == STRAND_MINUS) {
      interval->from += expected - found;
    } else {
      interval->to -= expected - found;
    }
  }
  return letters;
}

NamedStretch parse_buf_val(std::string_view text) {
  std::string_view fields[4];
  for (std::string_view& field : fields) {
    const size_t end = std::min(text.find('|'), text.size());
    field = text.substr(0, end);
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  NamedStretch stretch;
  stretch.name = fields[0];
  stretch.from = std::max(number_in(fields[1]) - 1, 0);
  stretch.to = number_in(fields[2]) - 1;
  // "NAME|50|11|-" gives 49 and 10, swapped to 10 and 49. An end of -1 is open and must not be
  // swapped.
  if (stretch.to >= 0 && stretch.to < stretch.from) std::swap(stretch.from, stretch.to);
  stretch.strand = fields[3] == "+" ? STRAND_PLUS : fields[3] == "-" ? STRAND_MINUS : STRAND_BOTH;
  return stretch;
}

std::optional<std::string> get_local_seq_name(std::string_view name) {
  const size_t dot = name.rfind('.');
  if (dot == std::string_view::npos) return std::nullopt;
  return std::string(name.substr(0, dot));
}

SeqLoc* prepare_align_data(std::string_view text) {
  const NamedStretch stretch = parse_buf_val(text);
  const Bioseq* sequence = lock_by_name(stretch.name);
  if (!sequence) return nullptr;
  const SeqId* id = SeqIdFindBest(sequence->id, SEQID_KX);
  return SeqLocIntNew(stretch.from, stretch.to < 0 ? sequence->length - 1 : stretch.to,
                      stretch.strand, id ? id : sequence->id);
}

}  // namespace quorl
