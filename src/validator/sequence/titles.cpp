// What the title, the keywords and the technique of a sequence promise, and its length.
#include <string>

#include "objects/database_blocks.h"
#include "objects/entry.h"
#include "seqaccess/titles/record_title.h"
#include "validator/records.h"
#include "validator/sequence/instance.h"

namespace quorl {
namespace {

// Each search starts at the character the one inside it found, so the three must stand in this
// order with any text between them, as in "kinase [gene=abc]".
bool HasUnparsedBrackets(const char* text) {
  return Qel_StringChr(Qel_StringChr(Qel_StringChr(text, '['), '='), ']') != nullptr;
}

bool is_in_nuc_prot(const Bioseq* sequence) {
  return enclosing_set(sequence, SETCLASS_NUC_PROT) != nullptr;
}

// Does the stored title say what one made now would?
bool is_current(Bioseq* protein, const std::string& stored) {
  std::string made = record_title(protein, true, false);
  // A period behind the usual title makes no difference.
  if (stored.size() > 3 && stored.size() == made.size() + 1 && stored.ends_with('.') &&
      !stored.ends_with("..")) {
    // Added just when the stored title is one character longer and ends in a single period:
    // "kinase." then equals a made "kinase", while "kinase.." stays different.
    made += '.';
  }
  // Two renderings are tried, which differ in the last argument of record_title, and a match with
  // either is enough.
  return same_text(made.c_str(), stored.c_str()) ||
         same_text(record_title(protein, true, true).c_str(), stored.c_str());
}

// Works on a title made afresh by record_title, not on the stored descriptor, so it also applies
// to sequences without a title of their own. Without a MolInfo, or with one that says complete,
// there is nothing to compare.
void check_completeness(const InstanceCheck& check) {
  Bioseq* sequence = check.sequence;
  if (!check.info || check.info->completeness == COMPLETENESS_COMPLETE) return;
  if (!has_id(sequence, SEQID_MARDECK)) return;
  if (record_title(sequence, false, false).find("complete genome") == std::string::npos) return;
  const LookAt item(check.state, check.molinfo_item);
  ValidErr(check.state, SEV_WARNING, InstError::CompleteTitleProblem,
           "Complete genome in title without complete flag set");
  // Nested below the title test, so a circular sequence gets this second message only together
  // with the first.
  if (sequence->topology == TOPOLOGY_CIRCULAR) {
    ValidErr(check.state, SEV_WARNING, InstError::CompleteCircleProblem,
             "Circular topology without complete flag set");
  }
}

}  // namespace

// Fills the keyword flags that check_phase_and_length reads, so it has to run before that. The
// flags are joined with |=, so a later keyword can't clear one that an earlier keyword set.
void check_keywords(InstanceCheck& check) {
  const SeqDescr* block = first_descriptor(check.sequence, DESCR_MARDECK);
  bool is_barcode = false;
  for (const ValNode& node : each(block ? record_of<VQBlock>(block)->keywords : nullptr)) {
    const char* word = record_of<char>(&node);
    check.active_finishing |= same_text(word, "HTGS_ACTIVEFIN");
    check.draft |= same_text(word, "HTGS_DRAFT");
    check.full_top |= same_text(word, "HTGS_FULLTOP");
    check.prefinished |= same_text(word, "HTGS_PREFIN");
    is_barcode |= same_text(word, "BARCODE");
  }
  // The keyword without the technique is a warning, the technique without the keyword just a note.
  // With no block at all is_barcode stays false, so a barcode technique still gets the note.
  if (is_barcode && check.tech() != TECH_BARCODE) {
    const LookAt item(check.state, block);
    ValidErr(check.state, SEV_WARNING, DescrError::BadKeyword,
             "BARCODE keyword without Molinfo.tech barcode");
  } else if (!is_barcode && check.tech() == TECH_BARCODE) {
    ValidErr(check.state, SEV_INFO, DescrError::BadKeyword,
             "Molinfo.tech barcode without BARCODE keyword");
  }
}

void check_phase_and_length(InstanceCheck& check) {
  constexpr int32_t kShortProtein = 3, kShortNucleotide = 10;
  ValidStruct* state = check.state;
  const Bioseq* sequence = check.sequence;
  if (sequence->repr == REPR_RAW && check.tech() == TECH_HTGS_2 && !state->hasGraphs &&
      !check.active_finishing) {
    ValidErr(state, SEV_WARNING, InstError::BadHTGSeq, "HTGS 2 raw seq has no gaps and no graphs");
  }
  if (check.tech() == TECH_HTGS_3) {
    // Each keyword that is there gets its own error, so one sequence can have up to four.
    const std::pair<bool, const char*> unfinished[] = {{check.draft, "DRAFT"},
                                                       {check.prefinished, "PREFIN"},
                                                       {check.active_finishing, "ACTIVEFIN"},
                                                       {check.full_top, "FULLTOP"}};
    for (const auto& [is_there, keyword] : unfinished) {
      if (!is_there) continue;
      ValidErr(state, SEV_ERROR, InstError::BadHTGSeq,
               "HTGS 3 sequence should not have HTGS_%s keyword", keyword);
    }
  }
  // Maps and virtual sequences may have no known length.
  if (has_id(sequence, SEQID_PDB) || sequence->length < 0) return;
  // The limits are inclusive: a protein of 3 residues is short and one of 4 isn't, and for other
  // molecules the border lies between 10 and 11. A protein marked partial is never called short,
  // but one without a MolInfo can be.
  const bool is_short = sequence->mol == MOL_AA
                            ? sequence->length <= kShortProtein &&
                                  !(check.info && is_partial(check.info->completeness))
                            : sequence->length <= kShortNucleotide;
  if (is_short) {
    ValidErr(state, SEV_WARNING, InstError::ShortSeq, "Sequence only %d residues",
             sequence->length);
  }
}

void check_titles(InstanceCheck& check) {
  Bioseq* sequence = check.sequence;
  if (sequence->mol == MOL_NOT_SET || sequence->mol == MOL_OTHER) return;
  const SeqDescr* title = nullptr;
  for (const SeqDescr& one : each(sequence->descr)) {
    // The first title counts and later ones are passed over.
    if (one.choice == DESCR_TITLE && !title) title = &one;
  }
  if (title && has_text(record_of<char>(title))) {
    const LookAt item(check.state, title);
    if (HasUnparsedBrackets(record_of<char>(title)) && !has_submission_id(*sequence)) {
      ValidErr(check.state, SEV_WARNING, DescrError::FastaBracketTitle,
               "Title may have unparsed [...=...] construct");
    }
    if (sequence->mol == MOL_AA && is_in_nuc_prot(sequence) &&
        !is_current(sequence, record_of<char>(title))) {
      ValidErr(check.state, SEV_WARNING, DescrError::InconsistentProteinTitle,
               "Instantiated protein title does not match automatically generated title");
    }
  }
  // Stands outside the test for a stored title because it makes its own.
  check_completeness(check);
}

}  // namespace quorl
