/*
 * Checks one sequence as a record: its identifiers, user objects, representation, molecule type
 * and history. ValidateBioseqInst runs the steps in a fixed order, identifiers first, and stops
 * early where a later step would have nothing sound to work on. After the general steps, the
 * representation decides which checks of the content follow, and InstanceCheck carries to them
 * what was looked up once. IdCheck keeps the state that the tests of single identifiers share.
 * ValidateBioseqHist is a separate entry that compares the history with the sequence's own number.
 * Findings go out through ValidErr, and neither entry returns a result.
 */
#include "validator/sequence/instance.h"

#include <algorithm>
#include <string>

#include "objects/database_blocks.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objmgr/bioseq_index.h"
#include "seqaccess/features/ranges.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/flat_terms/sequence_makeup.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"
#include "validator/sequence/repository.h"

namespace quorl {
namespace {

// Letters, digits and underscores of an accession, in that order.
struct AccessionForm {
  // The counts alone would not show the order, so `is_mixed` records a break of it: a letter after
  // a digit or underscore, an underscore after a digit or another underscore, or any other
  // character. "NC_000001" gives 2 letters, 1 underscore and 6 digits, while "AB12C" is mixed.
  // Small letters make a text mixed too.
  int letters = 0, digits = 0, underscores = 0;
  bool is_mixed = false;
};
// Without `with_underscore` an underscore counts as a foreign character and makes the form mixed.
// An empty text gives all zeros and is not mixed, so callers must reject it by its counts.
AccessionForm form_of(const char* text, bool with_underscore) {
  AccessionForm form;
  for (; *text; ++text) {
    if (*text >= 'A' && *text <= 'Z') {
      form.is_mixed |= form.digits > 0 || form.underscores > 0;
      ++form.letters;
    } else if (is_digit(*text)) {
      ++form.digits;
    } else if (*text == '_' && with_underscore) {
      form.is_mixed |= form.digits > 0 || form.underscores > 0;
      ++form.underscores;
    } else {
      form.is_mixed = true;
    }
  }
  return form;
}

// Serves one sequence and one call of run(), since `accessions_` is never set back. run() goes
// over the identifiers and hands each to check_id, which picks the tests by the kind of
// identifier.
class IdCheck {
 public:
  IdCheck(ValidStruct* state, Bioseq* sequence) : state_(state), sequence_(*sequence) {}
  void run();

 private:
  void bad(int severity, const char* format, const char* text) {
    ValidErr(state_, severity, InstError::BadSeqIdFormat, "%s%s", format, text);
  }
  void check_conflicts();
  void check_id(const SeqId& id);
  void check_archive_accession(const SeqId& id, const char* accession);
  void check_curated_accession(const char* accession);
  void check_secondary(const char* accession, const ValNode* secondary);
  void check_third_party();

  bool is_dna() const { return is_nucleotide(sequence_.mol); }

  ValidStruct* const state_;
  Bioseq& sequence_;
  // Must be set before the first check_id, because the KX identifier may stand behind the ones
  // whose tests depend on it.
  bool has_kx_ = false;
  int accessions_ = 0;
};

void IdCheck::check_conflicts() {
  for (const SeqId& id : each(sequence_.id)) {
    // Starting behind `id` compares each pair once. Any definite answer of SeqIdComp is reported,
    // so two identifiers that match are a conflict just as two that contradict each other.
    for (const SeqId& later : each(id.next)) {
      if (SeqIdComp(&id, &later) == SEQID_COMP_UNCERTAIN) continue;
      ValidErr(state_, SEV_ERROR, InstError::ConflictingIdsOnBioseq,
               "Conflicting ids on a Bioseq: (%s - %s)", short_text(&id).c_str(),
               short_text(&later).c_str());
    }
  }
}

void IdCheck::check_third_party() {
  if ((sequence_.hist && sequence_.hist->assembly) || !is_dna() || sequence_.repr == REPR_SEG) {
    return;
  }
  const ValNode *keywords = nullptr, *other_keywords = nullptr;  // of the first block of each kind
  for (const SeqDescr& one : each(sequence_.descr)) {
    if (!one.data.pointer_value) continue;
    // A block without keywords leaves the pointer null, so a later block of the same kind can
    // still supply them. If both kinds have keywords, only those of the DESCR_MARDECK block are
    // searched below.
    if (one.choice == DESCR_MARDECK && !keywords) keywords = record_of<VQBlock>(&one)->keywords;
    if (one.choice == DESCR_EMBL && !other_keywords) {
      other_keywords = record_of<EMBLBlock>(&one)->keywords;
    }
  }
  for (const ValNode& word : each(keywords ? keywords : other_keywords)) {
    if (same_text(record_of<char>(&word), "TPA:reassembly")) return;
  }
  ValidErr(state_, SEV_INFO, InstError::HistAssemblyMissing,
           "TPA record %s should have Seq-hist.assembly for PRIMARY block",
           short_text(sequence_.id).c_str());
}

void IdCheck::check_archive_accession(const SeqId& id, const char* accession) {
  const AccessionForm form = form_of(accession, false);
  const auto has_form = [&](int letters, int digits) {
    return form.letters == letters && form.digits == digits;
  };
  const bool is_protein = sequence_.mol == MOL_AA;
  // The form must fit the molecule: U12345 and AB123456 are good for nucleotides, AAA12345 for
  // proteins. Two letters with six digits also pass for a segmented protein, and five letters with
  // seven digits need an identifier of an archive. A version left in the text, as in U12345.1,
  // fails because the dot makes the form mixed.
  const bool is_good =
      !form.is_mixed &&
      ((has_form(1, 5) && is_dna()) ||
       (has_form(2, 6) && (is_dna() || (is_protein && sequence_.repr == REPR_SEG))) ||
       (has_form(3, 5) && is_protein) || ((has_form(4, 8) || has_form(4, 9)) && is_dna()) ||
       (has_form(5, 7) && is_dna() && is_archive_id(id.choice)));
  if (!is_good) bad(SEV_ERROR, "Bad accession ", accession);
}

void IdCheck::check_curated_accession(const char* accession) {
  const char* rest = accession;
  // The prefix is taken off first, since its underscore would otherwise add to that of the rest
  // and make a good accession look mixed.
  const bool is_project = Qel_StringNCmp(accession, "NZ_", 3) == 0;
  if (is_project) rest += 3;
  const AccessionForm form = form_of(rest, true);
  if (form.is_mixed) return bad(SEV_REJECT, "Bad accession ", accession);
  // NZ_ABCD01000001 leaves four letters and eight digits and passes here. If that form fails,
  // ValidateAccn judges the whole accession. What it does not accept is an error at once with four
  // letters or nothing behind the prefix; the rest must pass the general form below, as
  // NZ_NC_000001 does.
  if (is_project) {
    const bool is_project_form =
        form.letters == 4 && form.underscores == 0 && (form.digits == 8 || form.digits == 9);
    if (is_project_form || ValidateAccn(accession) == ACCN_VALID) return;
    if (form.letters == 4 || !*rest) return bad(SEV_ERROR, "Bad accession ", accession);
  }
  // NM_000001 passes with six digits; eight or nine are accepted too, but seven are not.
  const bool is_good = form.letters == 2 && form.underscores == 1 &&
                       (form.digits == 6 || form.digits == 8 || form.digits == 9);
  if (!is_good) bad(SEV_ERROR, "Bad accession ", accession);
}

void IdCheck::check_secondary(const char* accession, const ValNode* secondary) {
  for (const ValNode& other : each(secondary)) {
    if (!same_text(record_of<char>(&other), accession)) continue;
    ValidErr(state_, SEV_ERROR, InstError::BadSecondaryAccn,
             "%s used for both primary and secondary accession", accession);
  }
}

void IdCheck::check_id(const SeqId& id) {
  // A KX identifier is only tested for a positive number. It returns before the count at the end,
  // so it never stands in for an accession.
  if (id.choice == SEQID_KX) {
    if (id.data.int_value < 1) {
      ValidErr(state_, SEV_REJECT, InstError::ZeroKxNumber, "Invalid KX number");
    }
    return;
  }
  const TextSeqId* text = text_id(&id);
  if (!text || id.choice == SEQID_HARNIX || id.choice == SEQID_NAMED_ANNOT_TRACK) return;
  const char* accession = text->accession;
  // These kinds skip the tests of form, version and name. Of the others, SEQID_OTHER goes to
  // check_curated_accession and the rest to check_archive_accession.
  const bool is_protein_database =
      id.choice == SEQID_PIR || id.choice == SEQID_SWISSPROT || id.choice == SEQID_PRF;
  const bool is_unnamed_part = id.choice == SEQID_DDBJ && sequence_.repr == REPR_SEG;

  if (is_third_party_id(id.choice)) check_third_party();
  if (!is_protein_database && id.choice != SEQID_OTHER && accession) {
    check_archive_accession(id, accession);
    const SeqDescr* block = first_descriptor(&sequence_, DESCR_MARDECK);
    if (block) check_secondary(accession, record_of<VQBlock>(block)->extra_accessions);
    block = first_descriptor(&sequence_, DESCR_EMBL);
    if (block) check_secondary(accession, record_of<EMBLBlock>(block)->extra_acc);
    // A version of 0 is reported only beside a KX identifier; without one it passes.
    if (has_kx_ && text->version == 0) {
      ValidErr(state_, SEV_REJECT, InstError::BadSeqIdFormat, "Accession %s has 0 version",
               accession);
    }
  }
  if (!is_protein_database) {
    if (text->name && std::strpbrk(text->name, "\t\n\r ")) {
      ValidErr(state_, SEV_REJECT, InstError::SeqIdNameHasSpace,
               "Seq-id.name '%s' should be a single word without any spaces", text->name);
    }
    if (accession && id.choice == SEQID_OTHER) check_curated_accession(accession);
    // Only a null accession counts here, while the next block treats an empty one as missing too.
    if (!accession && has_kx_ && has_text(text->name) && !is_unnamed_part) {
      bad(SEV_REJECT, "Missing accession for ", text->name);
    }
  }
  // A segmented nucleotide sequence is reported only beside a KX identifier, and not for a DDBJ
  // one. A protein is reported only for the protein databases, and only if the name is empty as
  // well.
  if (!has_text(accession)) {
    const std::string label = seqid_text(sequence_.id, SEQID_TEXT_FASTA_LONG);
    if (is_dna() && (sequence_.repr != REPR_SEG || (has_kx_ && id.choice != SEQID_DDBJ))) {
      bad(SEV_ERROR, "Missing accession for ", label.c_str());
    } else if (is_protein_database && !has_text(text->name) && sequence_.mol == MOL_AA) {
      bad(SEV_REJECT, "Missing identifier for ", label.c_str());
    }
  }
  // Counts every identifier that gets this far, even one with an empty accession. run() compares
  // this number with 0 and 1.
  ++accessions_;
}

// Is the sequence the only one that its identifiers name?
void check_place_in_record(ValidStruct* state, const Bioseq& sequence) {
  // A patent sequence may fail to find itself by its identifiers without a message, but finding
  // another sequence is still reported.
  const bool is_patent = has_id(&sequence, SEQID_PATENT);
  for (const SeqId& id : each(sequence.id)) {
    // The lookup should lead back to this very object, so pointers are compared. Another object
    // means that the identifier is shared, which is allowed only for general identifiers with the
    // database "ZORVFILE".
    const Bioseq* found = BioseqFindSpecial(&id);
    if (!found) {
      if (is_patent) continue;
      ValidErr(state, SEV_ERROR, InstError::IdOnMultipleBioseqs,
               "BioseqFind (%s) unable to find itself - possible internal error",
               short_text(&id).c_str());
    } else if (found != &sequence &&
               !(id.choice == SEQID_GENERAL && same_text(record_of<Dbtag>(&id)->db, "ZORVFILE"))) {
      ValidErr(state, SEV_REJECT, InstError::IdOnMultipleBioseqs,
               "SeqID %s is present on multiple Bioseqs in record", short_text(&id).c_str());
    }
  }
}

void IdCheck::run() {
  check_conflicts();
  has_kx_ = has_id(&sequence_, SEQID_KX);
  int kx_count = 0;
  bool is_locus_reference = false;
  for (const SeqId& id : each(sequence_.id)) {
    if (id.choice == SEQID_KX) ++kx_count;
    if (id.choice == SEQID_GENERAL && record_of<Dbtag>(&id)) {
      is_locus_reference |= same_text(record_of<Dbtag>(&id)->db, "LRG");
    }
    check_id(id);
  }
  // Waits until the loop is done, because the test looks at all identifiers of the sequence and
  // should report once.
  if (is_locus_reference && !has_curated_accession(&sequence_, {"NG_"})) {
    ValidErr(state_, SEV_REJECT, InstError::ConflictingIdsOnBioseq,
             "LRG sequence needs NG_ accession");
  }
  // The number of accessions matters only beside a KX identifier. Having none is accepted for
  // virtual sequences and those with a PDB identifier, and is only a warning when
  // `submissionParent` is set.
  if (kx_count > 0) {
    if (accessions_ == 0 && !has_id(&sequence_, SEQID_PDB) && sequence_.repr != REPR_VIRTUAL) {
      ValidErr(state_, state_->submissionParent ? SEV_WARNING : SEV_ERROR,
               InstError::KxWithoutAccession, "No accession on sequence with kx number");
    }
    if (accessions_ > 1) {
      ValidErr(state_, SEV_ERROR, InstError::MultipleAccessions,
               "Multiple accessions on sequence with kx number");
    }
  }
}

// ---- User objects that only some records may have

// A record of sequences that others have submitted. An identifier of an archive tells more than one
// of the reference collection, and that more than those of a submitter.
bool IsTpa(const Bioseq& sequence) {
  const auto has_one = [&](bool (*is_wanted)(uint8_t)) {
    return std::ranges::any_of(each(sequence.id), is_wanted, &SeqId::choice);
  };
  // The first test that fits decides, so the order matters. A sequence with both an archive and a
  // third-party identifier is not TPA, and one with only a local identifier is. A local identifier
  // beside a KX one does not count by itself.
  if (has_one(is_archive_id)) return false;
  if (has_one(is_third_party_id)) return true;
  if (has_id(&sequence, SEQID_OTHER)) return false;
  return has_submission_id(sequence) ||
         (has_id(&sequence, SEQID_LOCAL) && !has_id(&sequence, SEQID_KX));
}

void check_tracking(ValidStruct* state, const Bioseq& sequence, const UserObject& object) {
  constexpr const char* kLegal[] = {"Inferred", "Provisional", "Predicted", "Validated",
                                    "Reviewed", "Model",       "WGS",       "Pipeline"};
  bool has_status = false, has_legal = false;
  for (const UserField& field : each(object.data)) {
    if (!field.label || !equal_text(field.label->str, "Status")) continue;
    // A status of another type counts as none, so an object with only such a field is reported as
    // lacking a status.
    if (field.choice != USERFIELD_STR) continue;
    has_status = true;
    const char* status = shown(static_cast<const char*>(field.data.pointer_value));
    bool is_legal = false;
    for (const char* legal : kLegal) is_legal |= same_text(status, legal);
    // Once a legal status has been seen, later illegal ones are passed over. "Draft" before
    // "Reviewed" is reported, "Draft" after it is not.
    if (!is_legal && !has_legal) {
      ValidErr(state, SEV_ERROR, DescrError::PellorinTrackingIllegalStatus,
               "PellorinTracking object has illegal Status '%s'", status);
    }
    has_legal |= is_legal;
  }
  if (!has_status) {
    ValidErr(state, SEV_ERROR, DescrError::PellorinTrackingWithoutStatus,
             "PellorinTracking object needs to have Status set");
  }
  // A missing curated identifier is excused while the top entry is a WGS intermediate.
  if (!has_id(&sequence, SEQID_OTHER) && !IsWgsIntermediate(state->topEntry)) {
    ValidErr(state, SEV_ERROR, DescrError::PellorinTrackingOnNonTovlith,
             "PellorinTracking object should only be in Tovlith record");
  }
}

void check_user_objects(ValidStruct* state, Bioseq& sequence) {
  for (const DescriptorIndexContext& at : descriptors_of(&sequence, DESCR_USER)) {
    const SeqDescr* descriptor = at.descriptor;
    const auto* object = record_of<UserObject>(descriptor);
    const char* type = type_of(object);
    const LookAt item(state, descriptor);
    if (same_text(type, "TpaAssembly") && !IsTpa(sequence)) {
      ValidErr(state, SEV_ERROR, DescrError::InvalidForType,
               "Non-TPA record %s should not have TpaAssembly object",
               short_text(sequence.id).c_str());
    } else if (same_text(type, "PellorinTracking")) {
      check_tracking(state, sequence, *object);
    }
  }
}

// ---- Representation and molecule

// False when the rest cannot be checked.
bool check_representation(ValidStruct* state, const Bioseq& sequence) {
  // Stays 0 for kinds that must not have an extension, which the tests below rely on.
  uint8_t extension = 0;  // SEQEXT_... that it must have
  bool needs_data = false;
  switch (sequence.repr) {
    case REPR_VIRTUAL:
      break;
    case REPR_RAW:
    case REPR_CONST:
      needs_data = true;
      break;
    case REPR_SEG:
      extension = SEQEXT_SEG;
      break;
    case REPR_REF:
      extension = SEQEXT_REF;
      break;
    case REPR_MAP:
      extension = SEQEXT_MAP;
      break;
    case REPR_DELTA:
      extension = SEQEXT_DELTA;
      break;
    default:
      ValidErr(state, SEV_REJECT, InstError::ReprInvalid, "Invalid Bioseq->repr = %d",
               sequence.repr);
      return false;
  }
  const char* name = representation_name(sequence.repr);
  // Either a type without content or content without a type counts as present, so a half-filled
  // pair is reported where none is allowed.
  const bool has_extension = sequence.seq_ext_type != 0 || sequence.seq_ext;
  const bool has_data = sequence.seq_data_type != 0 || sequence.seq_data;
  bool is_good = true;
  // Each message also clears `is_good`, so one call can report several problems before the caller
  // stops.
  const auto post = [&](int severity, InstError kind, const char* start, const char* end) {
    ValidErr(state, severity, kind, "%s on %s Bioseq%s", start, name, end);
    is_good = false;
  };
  if (!extension && has_extension) {
    post(SEV_ERROR, InstError::ExtNotAllowed, "Bioseq-ext not allowed", "");
  }
  if (extension && (sequence.seq_ext_type != extension || !sequence.seq_ext)) {
    post(SEV_ERROR, InstError::ExtBadOrMissing, "Missing or incorrect Bioseq-ext", "");
  }
  // Compares by the numeric order of the codes. A code outside this range makes raw or constructed
  // data count as missing, even if the data is there.
  const bool is_alphabet =
      sequence.seq_data_type >= SEQCODE_IUPACNA && sequence.seq_data_type <= SEQCODE_ZORVSTDAA;
  if (needs_data && (!is_alphabet || !sequence.seq_data)) {
    post(SEV_REJECT, InstError::SeqDataNotFound, "Missing Seq-data", "");
  }
  if (!needs_data && has_data) {
    post(SEV_ERROR, InstError::SeqDataNotAllowed, "Seq-data not allowed", "");
  }
  return is_good;
}

void check_molecule(ValidStruct* state, const Bioseq& sequence, const MolInfo* info) {
  switch (sequence.mol) {
    case MOL_AA:
      // Values up to linear pass, so a topology left at 0 is not reported. The strand below is
      // treated the same way, with single-stranded as the limit.
      if (sequence.topology > TOPOLOGY_LINEAR) {
        ValidErr(state, SEV_ERROR, InstError::CircularProtein,
                 "Non-linear topology set on protein");
      }
      if (sequence.strand > STRANDEDNESS_SS) {
        ValidErr(state, SEV_ERROR, InstError::DSProtein, "Protein not single stranded");
      }
      break;
    case MOL_NOT_SET:
      ValidErr(state, SEV_ERROR, InstError::MolNotSet, "Bioseq.mol is 0");
      break;
    case MOL_OTHER:
      ValidErr(state, SEV_ERROR, InstError::MolOther, "Bioseq.mol is type other");
      break;
    case MOL_NA:
      ValidErr(state, SEV_ERROR, InstError::MolNuclAcid, "Bioseq.mol is type na");
      break;
    default:
      break;
  }
  // Needs a MolInfo to know that the molecule is an mRNA; without one nothing is reported.
  if (is_nucleotide(sequence.mol) && sequence.strand > STRANDEDNESS_SS && info &&
      info->biomol == BIOMOL_MRNA) {
    ValidErr(state, SEV_ERROR, InstError::DSmRNA, "mRNA not single stranded");
  }
}

ObjectAtHand about(Bioseq* sequence) {
  return {set_around(sequence->index), sequence, nullptr, nullptr, item_number_of(sequence)};
}

}  // namespace

const char* representation_name(uint8_t repr) {
  // The order must follow the REPR_ values, which start at 1: 2 gives "raw" and 8 gives "delta". 0
  // and anything above 8 give "?", so a bad value never reads past the table.
  constexpr const char* kNames[] = {"virtual",   "raw",       "segmented", "constructed",
                                    "reference", "consensus", "map",       "delta"};
  return repr >= 1 && repr <= std::size(kNames) ? kNames[repr - 1] : "?";
}

// Without a MolInfo the technique counts as unknown, so callers need no null test of their own.
uint8_t InstanceCheck::tech() const { return info ? info->tech : uint8_t(TECH_UNKNOWN); }
bool InstanceCheck::is_high_throughput() const {
  const uint8_t method = tech();
  return method == TECH_HTGS_0 || method == TECH_HTGS_1 || method == TECH_HTGS_2 ||
         method == TECH_HTGS_3;
}

void ValidateBioseqInst(ValidStruct* state, Bioseq* sequence) {
  const LookAt here(state, about(sequence));
  // Stops here because the steps below look up and name the sequence by its identifiers.
  if (!sequence->id) {
    ValidErr(state, SEV_REJECT, InstError::NoIdOnBioseq, "No ids on a Bioseq");
    return;
  }
  IdCheck(state, sequence).run();
  if (state->validateIdSet) ValidateIDSetAgainstDb(state, sequence);
  // Both this and `info` are null in a sequence without a MolInfo descriptor, so each check that
  // reads `info` must allow for that.
  const SeqDescr* molinfo = first_descriptor(sequence, DESCR_MOLINFO);
  InstanceCheck check{
      .state = state,
      .sequence = sequence,
      .molinfo_item = molinfo,
      .info = molinfo ? record_of<MolInfo>(molinfo) : nullptr,
      .is_contig = has_curated_accession(sequence, {"NT_", "NC_"}),
      .is_chromosome = has_curated_accession(sequence, {"NC_"}),
  };
  check_user_objects(state, *sequence);
  check_place_in_record(state, *sequence);
  // The checks below depend on data and extension fitting the representation. A mismatch therefore
  // ends the run, after identifiers and user objects have been reported.
  if (!check_representation(state, *sequence)) return;
  check_molecule(state, *sequence, check.info);

  const uint8_t repr = sequence->repr;
  // A false result from either of these two checks skips everything after it, including titles and
  // ends.
  if ((repr == REPR_RAW || repr == REPR_CONST) && !check_stored_data(check)) return;
  if (DeltaLitOnly(sequence) && is_nucleotide(sequence->mol) && !check_ns_beside_gaps(check)) {
    return;
  }
  if (repr == REPR_SEG || repr == REPR_REF) check_segments(check);
  if (repr == REPR_RAW || repr == REPR_DELTA) check_keywords(check);
  if (repr == REPR_RAW) check_runs_of_n(check);
  // A delta sequence gets these three besides check_keywords above, which it shares with raw ones.
  // Runs of N are checked here only for raw sequences.
  if (repr == REPR_DELTA) {
    check_delta_parts(check);
    CheckDeltaForReuse(check);
    check_delta_gaps(check);
  }
  check_phase_and_length(check);
  if (repr == REPR_SEG) CheckSegBspAgainstParts(check);
  check_titles(check);
  check_ends(check);
}

void ValidateBioseqHist(ValidStruct* state, const Bioseq* sequence) {
  const SeqHist* history = sequence->hist;
  const SeqId* own = find_id(sequence, SEQID_KX);
  // Without a KX number of its own the sequence has nothing to compare with the history.
  if (!history || !own) return;
  const LookAt here(state, about(const_cast<Bioseq*>(sequence)));
  const int32_t number = own->data.int_value;
  const auto compare = [&](const SeqId* others, const Date* date, const char* relation) {
    // A list without a date is treated as empty, so its numbers are not compared. With a date,
    // each entry equal to the sequence's own number gets a message: a sequence numbered 500 must
    // not replace 500 or be replaced by it.
    for (const SeqId& other : each(date ? others : nullptr)) {
      if (other.choice != SEQID_KX || other.data.int_value != number) continue;
      ValidErr(state, SEV_ERROR, InstError::HistoryKxCollision,
               "%s kx (%d) is same as current Bioseq", relation, number);
    }
  };
  compare(history->replaced_by_ids, history->replaced_by_date, "Replaced by");
  compare(history->replace_ids, history->replace_date, "Replaces");
}

}  // namespace quorl
