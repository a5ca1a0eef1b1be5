/*
 * Turns bare accessions into identifiers and works on lists of identifiers. SeqIdFromAccessionEx
 * takes the class from WHICH_db_accession, builds an identifier of the matching choice and, where
 * the text leaves a doubt, lets settle_known or settle_unknown change it in place. With the fetch
 * option these two try the identifier under one choice after another and judge by the molecule of
 * the sequence they find; otherwise the options decide. Sequences stay locked only as long as a
 * LockedBioseq lives, while returned identifiers and lists belong to the caller.
 */
#include "seqaccess/ids/accession_ids.h"

#include <cstdlib>
#include <cstring>
#include <string_view>
#include <utility>

#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/ids/accession_class.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

using LockedBioseq = Owned<Bioseq, BioseqUnlock>;
using OwnedId = Owned<SeqId, SeqIdFree>;

// The text is copied, so the caller keeps its own.
OwnedId new_text_id(uint8_t choice, const char* accession, int16_t version) {
  TextSeqId* text = TextSeqIdNew();
  text->accession = Qel_StringSave(accession);
  text->version = version;
  return OwnedId(ValNodeAddPointer(nullptr, choice, text));
}

// The databases name some sequences by what others call an accession. Done twice, nothing changes.
void accession_to_name(SeqId* id) {
  auto* text = record_of<TextSeqId>(id);
  std::swap(text->accession, text->name);
}

// The new choice stays on the identifier even when nothing is found, so callers must set the one
// they want afterwards.
LockedBioseq find_as(SeqId* id, uint8_t choice) {
  id->choice = choice;
  return LockedBioseq(BioseqLockById(id));
}

// Becomes an identifier of the kind that the sequence has.
void adopt_kind(SeqId* id, const Bioseq& sequence) {
  // Only the choice is taken over, and the text stays the caller's. If it equals the sequence's
  // name, ignoring case, it moves to the name field. Without a textual identifier on the sequence
  // nothing changes.
  const SeqId* known = SeqIdFindBestAccession(sequence.id);
  const TextSeqId* text = text_id(known);
  if (!text) return;
  id->choice = known->choice;
  if (text->name && Qel_StringICmp(record_of<TextSeqId>(id)->accession, text->name) == 0) {
    accession_to_name(id);
  }
}

// An accession of a nucleotide database that may also be one of the PIR database.
void settle_known(SeqId* id, const AccessionOptions& options) {
  // Kept because find_as overwrites it; the last line puts it back unless the PIR database wins.
  const uint8_t choice = id->choice;
  // The answer when no sequence is looked at or found. A sequence overrules it: a protein means
  // PIR, anything else the database of the prefix.
  bool is_pir = !options.pir_default;
  if (options.fetch) {
    LockedBioseq sequence = find_as(id, SEQID_MARDECK);
    if (!sequence) sequence = find_as(id, SEQID_PIR);
    if (sequence) is_pir = sequence->mol == MOL_AA;
  }
  id->choice = is_pir ? uint8_t{SEQID_PIR} : choice;
}

// A text of no database's shape.
void settle_unknown(SeqId* id, const AccessionOptions& options) {
  const char* accession = record_of<TextSeqId>(id)->accession;
  const bool may_be_pir = options.pir_check && ACCN_PIR_FORMAT(accession);
  if (options.fetch) {
    if (const LockedBioseq sequence = find_as(id, SEQID_MARDECK)) {
      const bool is_surprise = may_be_pir && sequence->mol == MOL_AA;
      if (is_surprise) {
        post_error("SeqAccess", SEV_WARNING, 0, 0, "%s Should NOT be a protein but IS\n",
                   accession);
      }
      adopt_kind(id, *sequence);
      // adopt_kind may have moved the text to the name already, and a second swap would move it
      // back. So the swap is done only while there is an accession.
      const bool has_accession = record_of<TextSeqId>(id)->accession;
      if (is_surprise && id->choice == SEQID_PIR && has_accession) accession_to_name(id);
      return;
    }
  }
  // Keeps SEQID_MARDECK, the choice the identifier came with.
  if (!may_be_pir) return;
  if (options.fetch) {
    // PIR entries are looked up by name, so the text has to move before the search. If no protein
    // turns up, the swap is undone.
    accession_to_name(id);
    const LockedBioseq sequence = find_as(id, SEQID_PIR);
    if (sequence && sequence->mol == MOL_AA) return;
    accession_to_name(id);
    if (sequence) {
      post_error("SeqAccess", SEV_WARNING, 0, 0, "PIR SeqId retrieve non-amino-acid sequence!\n");
      return;
    }
    id->choice = SEQID_MARDECK;
  }
  // Reached when no sequence was looked for or none was found. The option then decides between
  // SEQID_MARDECK with an accession and SEQID_PIR with a name.
  if (options.pir_default) return;
  id->choice = SEQID_PIR;
  accession_to_name(id);
}

}  // namespace

SeqId* SeqIdFromAccessionEx(const char* text, int16_t version, const AccessionOptions& options) {
  if (Qel_StringLen(text) == 0) return nullptr;
  const uint32_t found = WHICH_db_accession(text);
  const bool doubtful =
      found == ACCN_UNKNOWN || found == ACCN_OTHER_PROTEIN || found == ACCN_OTHER_NUCLEOTIDE;
  // Without guessing, even a known shape gives null if its prefix is in no table.
  if (doubtful && !options.guess) return nullptr;
  // Structures have no text record, so the version is dropped and the parser builds the
  // identifier: "1ABC" is passed as "pdb|1ABC| " and "1ABC|A" as "pdb|1ABC|A". Seven characters
  // leave two for the chain.
  if (found == ACCN_STRUCTURE) {
    constexpr size_t kLongest = 7;
    if (Qel_StringLen(text) > kLongest) return nullptr;
    // Without a chain the identifier has a blank one.
    return SeqIdParse(("pdb|" + std::string(text) + (std::strchr(text, '|') ? "" : "| ")).c_str());
  }
  // seqid_choice_of_class would give 0 for an unknown class, which is no choice for an identifier.
  const uint8_t choice =
      found == ACCN_UNKNOWN ? uint8_t{SEQID_MARDECK} : seqid_choice_of_class(found);
  OwnedId id = new_text_id(choice, text, version);
  // In the second case only a letter with five digits can get through: ACCN_PIR_FORMAT allows at
  // most six characters, and the other known shapes of that length have returned or are excluded.
  if (found == ACCN_UNKNOWN) {
    settle_unknown(id.get(), options);
  } else if (choice != SEQID_OTHER && choice != SEQID_SWISSPROT && options.guess &&
             options.pir_check && ACCN_PIR_FORMAT(text)) {
    settle_known(id.get(), options);
  }
  return id.release();
}

SeqId* SeqIdFromAccession(const char* text, int16_t version) {
  return SeqIdFromAccessionEx(text, version, {});
}

SeqId* SeqIdFromAccessionDotVersion(const char* text) {
  const std::string accession(text ? text : "");
  const size_t dot = accession.find('.');
  int16_t version = kNoVersion;
  // For a dot at the very end this reads the closing zero, which is no digit.
  if (dot != accession.npos && is_digit(accession.c_str()[dot + 1])) {
    const long number = std::strtol(accession.c_str() + dot + 1, nullptr, 10);
    // A larger number doesn't fit the field and counts as no version: "X12345.40000" becomes
    // "X12345" with kNoVersion.
    if (number <= INT16_MAX) version = int16_t(number);
  }
  return SeqIdFromAccession(accession.substr(0, dot).c_str(), version);
}

// Splits at the first dot and drops one opening parenthesis. Both parts are copies, so they
// outlive the text.
AccessionParts ExtractAccession(const char* text) {
  std::string_view rest(text ? text : "");
  if (rest.starts_with('(')) rest.remove_prefix(1);
  const size_t dot = rest.find('.');
  if (dot == rest.npos) return {std::string(rest), ""};
  return {std::string(rest.substr(0, dot)), std::string(rest.substr(dot + 1))};
}

// A location with a single identifier is compared directly; for the three kinds with parts, the
// search goes one level down and no further.
bool SeqIdInSeqLocList(const SeqId* id, const SeqLoc* locations) {
  for (const SeqLoc& location : each(locations)) {
    if (const SeqId* only = SeqLocId(&location)) {
      if (SeqIdForSameBioseq(id, only)) return true;
    } else if (location.choice == SEQLOC_PACKED_INT || location.choice == SEQLOC_MIX ||
               location.choice == SEQLOC_EQUIV) {
      for (const SeqLoc& part : each(record_of<SeqLoc>(&location))) {
        if (SeqIdForSameBioseq(id, SeqLocId(&part))) return true;
      }
    }
  }
  return false;
}

SeqId* AddSeqId(SeqId** list, const SeqId* id) {
  if (!list) return nullptr;
  // Points to the link and not to the item, so an empty list needs no case of its own: the copy
  // then becomes the head.
  SeqId** end = list;
  while (*end) end = &(*end)->next;
  if (id) *end = SeqIdDup(id);
  return *list;
}

SeqId* SeqIdDupList(const SeqId* ids) { return SeqIdSetDup(ids); }

SeqId* SeqIdDupBestList(const SeqId* ids) {
  ListBuilder<SeqIdSetFree> list;
  for (const SeqId& id : each(ids)) {
    // The lock lasts for one round. The best identifier belongs to the sequence, so it is copied
    // before the lock goes.
    const LockedBioseq sequence(BioseqLockById(&id));
    const SeqId* best = sequence ? SeqIdFindBest(sequence->id, 0) : nullptr;
    list.append(SeqIdDup(best ? best : &id));
  }
  return list.release();
}

SeqId* SeqIdListfromSeqLoc(const SeqLoc* locations) {
  ListBuilder<SeqIdSetFree> list;
  for (const SeqLoc& location : each(locations)) list.append(SeqIdDup(SeqLocId(&location)));
  return list.release();
}

}  // namespace quorl
