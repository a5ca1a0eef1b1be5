/*
 * Walks the tree of a record and turns the sequences that suit the report's format into entries of
 * the job. SeqToAwp starts an EntryMaker on the top of the record, or makes a single entry when
 * the job has a location. An accepted sequence is appended to the job's list with its descriptors
 * already loaded, so that dates and names can be worked out later. The walk also leaves the
 * segmented master and the segment count in the job, and the naming of loci depends on both. The
 * functions after it choose among identifiers and need no walk.
 */
#include "flatfile/legacy/entries.h"

#include <algorithm>
#include <utility>

#include "flatfile/items.h"
#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/html_links.h"
#include "flatfile/legacy/messages.h"
#include "objects/entry.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/entries.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

bool suits_format(const Awp& run, uint8_t molecule) {
  // A genome report takes nucleotides and proteins side by side; the other formats take one of the
  // two, as their layout says.
  if (run.format == FMT_GENOME_REPORT) return is_nucleotide(molecule) || molecule == MOL_AA;
  return is_protein_layout(run) ? molecule == MOL_AA : is_nucleotide(molecule);
}

bool is_printable(const Bioseq& sequence) {
  return sequence.repr == REPR_RAW || sequence.repr == REPR_CONST || sequence.repr == REPR_DELTA ||
         (sequence.repr == REPR_VIRTUAL && get_www());
}

class EntryMaker {
 public:
  explicit EntryMaker(Awp& run) : run_(run) {}

  // False when the rest of the record has no entries.
  bool visit(SeqEntry* entry) {
    // True means "go on", so an entry without a record is passed over and its siblings are still
    // visited.
    if (!entry || !entry->data.pointer_value) return true;
    if (entry->choice == ENTRY_SEQ) return visit(record_of<Bioseq>(entry));
    auto* set = record_of<BioseqSet>(entry);
    // The first member alone decides whether the set suits the format. A later set that qualifies
    // replaces an earlier one.
    if (set->class_ == SETCLASS_PARTS && set->seq_set && set->seq_set->choice == ENTRY_SEQ &&
        suits_format(run_, record_of<Bioseq>(set->seq_set)->mol)) {
      run_.parts_set = set;
    }
    // The old value is put back after the members, so a set of another class inside the parts
    // clears the flag for its own members without clearing it for the siblings that follow.
    const bool was_in_parts = std::exchange(in_parts_, set->class_ == SETCLASS_PARTS);
    bool goes_on = true;
    for (SeqEntry& member : each(set->seq_set)) {
      // After a false result the loop runs on without visiting anything, so that the flag is still
      // restored below.
      goes_on = goes_on && visit(&member);
    }
    in_parts_ = was_in_parts;
    return goes_on;
  }

  // Checks neither format nor identifier; callers do that first. The list holds pointers, so the
  // returned reference stays good when the list grows.
  VQEntry& CreateVQEntry(Bioseq* sequence) {
    auto entry = std::make_unique<VQEntry>();
    entry->sequence = sequence;
    entry->item = item_of(sequence);
    entry->length = sequence->length;
    load_descriptors(*entry);
    return *run_.entries.emplace_back(std::move(entry));
  }

 private:
  // Segments are numbered. Others may stand beside them, as the products of their genes.
  void add(Bioseq* sequence, bool is_part = false) {
    VQEntry& entry = CreateVQEntry(sequence);
    // Numbers follow the order of the walk. Entries made by CreateVQEntry directly, such as maps
    // and segmented masters, keep 0 and do not raise the count.
    if (is_part || in_parts_ || SeqMgrGetParentOfPart(sequence, nullptr)) {
      entry.segment_number = ++run_.segment_count;
    }
  }

  bool visit(Bioseq* sequence) {
    if (sequence->repr == REPR_SEG) {
      const bool is_wanted = suits_format(run_, sequence->mol);
      if (is_wanted && (run_.whole_view || run_.genome_view)) {
        CreateVQEntry(sequence);
        // False ends the whole walk: the master stands for its parts, which get no entries of
        // their own. With map entries wanted the walk must go on to find them.
        if (run_.whole_view && !run_.show_map_entries) return false;
      }
      if (is_wanted) run_.segmented_master = sequence;
    }
    if (run_.flags.segment_parts) {
      add_with_parts(sequence);
    } else if (sequence->mol == MOL_AA) {
      add_protein(sequence);
    } else if (suits_format(run_, sequence->mol)) {
      if (is_printable(*sequence)) {
        if (has_wanted_id(*sequence)) add(sequence);
      } else if (sequence->repr == REPR_MAP && run_.show_map_entries) {
        CreateVQEntry(sequence).is_map = true;
      }
    }
    return true;
  }

  void add_protein(Bioseq* sequence) {
    if (!suits_format(run_, MOL_AA)) return;
    // On the web is_printable accepts virtual sequences, too, so they are taken out here and
    // judged by the mode on the next line.
    const bool has_residues = is_printable(*sequence) && sequence->repr != REPR_VIRTUAL;
    const bool is_allowed =
        sequence->repr == REPR_VIRTUAL && (run_.mode != MODE_STRICT || get_www());
    if (has_residues || is_allowed) add(sequence);
  }

  void add_with_parts(Bioseq* sequence) {
    const SeqLoc* segments = sequence_segments(sequence);
    // A sequence without segments is added itself. The parts of a segmented one can turn up again
    // later in the walk, which is why both ways go through add_once.
    if (!segments) return add_once(sequence, false);
    for (const SeqLoc& segment : each(segments)) {
      if (Bioseq* part = BioseqFindFromSeqLoc(&segment)) add_once(part, true);
    }
  }

  // Does an entry print the sequence already?
  bool CompareToAwpList(const Bioseq* sequence) const {
    return std::ranges::any_of(run_.entries,
                               [&](const auto& entry) { return entry->sequence == sequence; });
  }

  void add_once(Bioseq* sequence, bool is_part) {
    if (!CompareToAwpList(sequence) && suits_format(run_, sequence->mol) &&
        is_printable(*sequence) && has_wanted_id(*sequence)) {
      add(sequence, is_part);
    }
  }

  bool has_wanted_id(const Bioseq& sequence) const {
    if (run_.flags.local_ids) return true;
    // A sequence with no preferred identifier is refused like one whose preferred identifier is
    // local, unless the job allows local ones.
    const SeqId* best = preferred_id(sequence.id);
    return best && best->choice != SEQID_LOCAL;
  }

  Awp& run_;
  bool in_parts_ = false;  // within a set of parts
};

}  // namespace

void SeqToAwp(Awp& run) {
  EntryMaker maker(run);
  if (run.location) {
    Bioseq* sequence = BioseqFindFromSeqLoc(run.location);
    if (!sequence || !suits_format(run, sequence->mol)) return;
    // The copy is trimmed to the sequence and the job then points to it, so the location that was
    // passed in stays as it was. The job owns the copy through its stretch.
    run.stretch.reset(SeqLocCopy(run.location));
    keep_on_sequence(run.stretch.get(), sequence);
    run.location = run.stretch.get();
    maker.CreateVQEntry(sequence);
    return;
  }
  maker.visit(run.entry ? run.entry : GetTopSeqEntryForEntityID(run.entity_id));
  // A single one needs no number.
  if ((!run.segmented_master && !run.parts_set) || run.segment_count == 1) {
    // A count of zero also keeps GetLocusPartsAwp from making a base locus, so the entries go by
    // their own names.
    run.segment_count = 0;
    for (const auto& entry : run.entries) entry->segment_number = 0;
  }
}

const SeqId* preferred_id(const SeqId* ids) {
  // Indexed by the kind of identifier, so the values must stay in the order of the SEQID_
  // constants.
  static constexpr uint8_t kRanks[kSeqIdKinds] = {
      33, 20, 15, 16, 30, 10, 10,  // none, local, kxbbsq, kxbbmt, kxim, mardeck, embl
      10, 10, 15, 10, 20, 32, 10,  // pir, swissprot, patent, other, general, kx, ddbj
      10, 12, 10, 10, 10, 0,  0};  // prf, pdb, tpv, tpe, tpd, harnix, annotation tracks
  return SeqIdSelect(ids, kRanks, kSeqIdKinds);
}

int32_t GetKXNumber(const Awp& run, VQEntry& entry) {
  if (!entry.sequence) return 0;
  for (const SeqId& id : each(entry.sequence->id)) {
    if (id.choice == SEQID_KX) {
      // A zero does not end the search; if no other number follows, the result is -1.
      if (id.data.int_value != 0) return entry.kx_number = id.data.int_value;
      if (run.error_messages) post_error(kLegacyFlat, SEV_WARNING, 8, 1, "Zero kx number: %d", 0);
    } else if (id.choice == SEQID_GENERAL) {
      const auto* tag = record_of<Dbtag>(&id);
      if (view(tag->db) == "NID" && tag->tag) entry.nid = view(tag->tag->str);
    }
  }
  if (run.error_messages) post_error(kLegacyFlat, SEV_WARNING, 8, 1, "%s", "");
  return entry.kx_number = -1;
}

void GetKXs(const Awp& run) {
  for (const auto& entry : run.entries) GetKXNumber(run, *entry);
}

int32_t GetKXNumFromSip(const SeqId* ids) {
  int32_t number = -1;
  for (const SeqId& id : each(ids)) {
    if (id.choice == SEQID_KX) number = id.data.int_value;
  }
  return number;
}

SeqId* GetProductSeqId(const SeqLoc* location) {
  if (!location) return nullptr;
  switch (location->choice) {
    case SEQLOC_WHOLE:
      return record_of<SeqId>(location);
    case SEQLOC_INT:
      return record_of<SeqInt>(location)->id;
    case SEQLOC_EQUIV:
      // Alternatives may be nested, hence the recursion. The result points into the location and
      // is no copy.
      for (const SeqLoc& alternative : each(record_of<SeqLoc>(location))) {
        if (SeqId* id = GetProductSeqId(&alternative)) return id;
      }
      return nullptr;
    default:
      return nullptr;
  }
}

std::string MakeAnAccession(const SeqId* ids) {
  const SeqId* best = SeqIdFindBest(ids, SEQID_MARDECK);
  // The names of the other databases go before numbers, too.
  const SeqId* named = SeqIdFindBestAccession(ids);
  const bool has_name = text_id(named) || (named && named->choice == SEQID_PDB);
  // A named identifier replaces the best one just when that is a bare number. With a kx number and
  // an accession in the list, the accession is returned.
  if (best && best->choice == SEQID_KX && has_name) best = named;
  return seqid_text(best, SEQID_TEXT_ACC_ONLY);
}

}  // namespace quorl
