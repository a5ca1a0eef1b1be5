/*
 * Sends the free texts of descriptors and features to a speller that the caller supplies, and
 * posts a warning where an author list holds "et al" as if it were a person. Records are taken
 * apart by kind down to single strings. The speller gets only a text and a callback, so a word
 * reported through SpellCallBack finds its validation in a thread-local pointer, which
 * set_spelling_state must have set on the same thread before. Two services stand apart from this:
 * one rewrites residue data without invalid letters, the other names an entry.
 */
#include "validator/texts.h"

#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/residue_codes.h"
#include "objects/residue_data.h"
#include "runtime/byte_store.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/residues/convert.h"
#include "seqaccess/residues/seq_port.h"
#include "validator/records.h"

namespace quorl {
namespace {

// A name without periods and blanks around it.
std::string CopyLetters(const char* text) {
  // Periods go wherever they stand, so "et al." and "et. al" both become "et al"; null gives an
  // empty string.
  std::string letters;
  for (; text && *text; ++text) {
    if (*text != '.') letters += *text;
  }
  return std::string(trimmed(letters));
}

// Patents are left out, and so are author lists that are not made of structured names. Each
// matching author is reported, as the loop goes on after a find.
void LookForEtAl(ValidStruct* state, const Pub& citation) {
  const AuthList* authors = citation.choice == PUB_PATENT ? nullptr : authors_of(citation);
  if (!authors || authors->choice != AUTHLIST_STD) return;
  for (const ValNode& node : each(authors->names)) {
    const PersonId* person = node.data.pointer_value ? record_of<Author>(&node)->name : nullptr;
    if (!person || person->choice != PERSON_NAME || !person->data) continue;
    const auto* name = static_cast<const NameStd*>(person->data);
    const std::string last = CopyLetters(name->last);
    // The phrase may fill the last name, or be split into last name "et" and initials "al". The
    // split form counts only without a first name.
    if (same_text(last.c_str(), "et al") ||
        (last == "et" && CopyLetters(name->initials) == "al" && CopyLetters(name->first).empty())) {
      ValidErr(state, SEV_WARNING, GenericError::AuthorListHasEtAl, "Author list %s et al.",
               node.next ? "contains" : "ends in");
    }
  }
}

// Without a speller in the state this does nothing, so callers need not ask whether there is one.
void SpellCheckString(ValidStruct* state, char* text) {
  if (text && state->spellCheckFunc) state->spellCheckFunc(text, state->spellCheckCallback);
}

void SpellCheckPub(ValidStruct* state, const Pub& citation) {
  if (!citation.data.pointer_value) return;
  const Title* titles = nullptr;
  if (citation.choice == PUB_GEN) {
    SpellCheckString(state, record_of<CitGen>(&citation)->cit);
    SpellCheckString(state, record_of<CitGen>(&citation)->title);
  } else if (citation.choice == PUB_ARTICLE) {
    titles = record_of<CitArt>(&citation)->title;
  } else if (citation.choice == PUB_BOOK || citation.choice == PUB_PROC ||
             citation.choice == PUB_MAN) {
    titles = record_of<CitBook>(&citation)->title;
  }
  // Stays null for kinds of citations without a title list, and then nothing is visited. Other
  // title choices than the name are passed over.
  for (const Title& title : each(titles)) {
    if (title.choice == TITLE_NAME) SpellCheckString(state, record_of<char>(&title));
  }
}

void SpellCheckPubdesc(ValidStruct* state, const Pubdesc* publication) {
  if (!publication) return;
  for (const Pub& citation : each(publication->pub)) SpellCheckPub(state, citation);
  SpellCheckString(state, publication->comment);
}
void LookForEtAl(ValidStruct* state, const Pubdesc* publication) {
  for (const Pub& citation : each(publication ? publication->pub : nullptr)) {
    LookForEtAl(state, citation);
  }
}

// One for each thread, since SpellCallBack is given a word and no state, and validations on other
// threads must not get its posts.
thread_local ValidStruct* spelling_state = nullptr;

}  // namespace

void SpellCheckSeqDescr(ValidStruct* state, const SeqDescr* descriptor) {
  if (descriptor->choice == DESCR_PUB) {
    LookForEtAl(state, record_of<Pubdesc>(descriptor));
    SpellCheckPubdesc(state, record_of<Pubdesc>(descriptor));
  } else if (descriptor->choice == DESCR_TITLE || descriptor->choice == DESCR_COMMENT ||
             descriptor->choice == DESCR_REGION) {
    SpellCheckString(state, record_of<char>(descriptor));
  }
}

// The comment is checked for every kind of feature, even one without data. LookForEtAl accepts a
// null publication and may therefore run ahead of the test for data.
void SpellCheckSeqFeat(ValidStruct* state, const SeqFeat* feature) {
  if (feature->data.choice == SEQFEAT_PUB) LookForEtAl(state, record_of<Pubdesc>(feature->data));
  SpellCheckString(state, feature->comment);
  if (!feature->data.value.pointer_value) return;
  if (feature->data.choice == SEQFEAT_PUB) {
    SpellCheckPubdesc(state, record_of<Pubdesc>(feature->data));
  } else if (feature->data.choice == SEQFEAT_REGION) {
    SpellCheckString(state, record_of<char>(feature->data));
  } else if (feature->data.choice == SEQFEAT_PROT) {
    const auto* protein = record_of<ProtRef>(feature->data);
    for (const ValNode& name : each(protein->name)) SpellCheckString(state, record_of<char>(&name));
    SpellCheckString(state, protein->desc);
  }
}

void SpellCallBack(char* word) {
  const bool is_warning = spelling_state && spelling_state->spellingAsWarning;
  ValidErr(spelling_state, is_warning ? SEV_WARNING : SEV_ERROR, GenericError::Spell, "[ %s ]",
           word ? word : "");
}

void set_spelling_state(ValidStruct* state) { spelling_state = state; }

// Reads the whole sequence as letters and stores them anew. The result is true even if no letter
// had to be replaced; false leaves the record as it was.
bool PatchBadSequence(Bioseq* sequence) {
  if (!sequence || (sequence->repr != REPR_RAW && sequence->repr != REPR_CONST)) return false;
  const bool is_dna = is_nucleotide(sequence->mol);
  // The extended letters of proteins have stops and gaps, too.
  const uint8_t code = is_dna ? SEQCODE_IUPACNA : SEQCODE_ZORVEAA;
  const OwnedSeqPort port(SeqPortNew(sequence, 0, -1, 0, code));
  if (!port || port->is_null) return false;
  std::vector<uint8_t> letters;
  while (int32_t(letters.size()) < sequence->length) {
    const uint8_t residue = SeqPortGetResidue(port.get());
    // Ending before the stated length means that the data is short, and nothing has been changed
    // yet.
    if (residue == SEQPORT_EOF) return false;
    if (residue == INVALID_RESIDUE) {
      letters.push_back(is_dna ? 'N' : 'X');
    } else if (residue < SEQPORT_VIRT) {
      // Values from SEQPORT_VIRT upwards are no residues and are skipped without counting towards
      // the length.
      letters.push_back(residue);
    }
  }
  ByteStore* store = Qel_BSNew(0);
  store->content = std::move(letters);
  // The old data is freed by its old type, so this must come before the type is overwritten.
  SeqDataFree(sequence->seq_data, sequence->seq_data_type);
  sequence->seq_data = store;
  sequence->seq_data_type = code;
  BioseqRawPack(sequence);
  return true;
}

std::string FindIDForEntry(SeqEntry* entry) {
  const SeqEntry* first = entry ? FindNthBioseq(entry, 1) : nullptr;
  return first ? seqid_text(record_of<Bioseq>(first)->id, SEQID_TEXT_FASTA_LONG) : "";
}

}  // namespace quorl
