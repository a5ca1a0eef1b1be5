/*
 * Checks the names and other texts of gene and protein features and reports problems through
 * ValidErr. check_gene() and check_protein() fetch the record from the feature and hand it to
 * GeneCheck or ProteinCheck, whose run() calls the single checks in turn; a finding does not stop
 * the checks that follow. Names that say nothing are looked up in two sorted tables by binary
 * search. check_characters() and check_ec_number() are also open to callers outside, so they test
 * for missing text themselves.
 */
#include "validator/features/names.h"

#include <algorithm>
#include <span>
#include <string>
#include <string_view>

#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "record_utils/feature_terms.h"
#include "seqaccess/features/placement.h"
#include "validator/ec_numbers.h"
#include "validator/features/qualifiers.h"
#include "validator/records.h"
#include "validator/source/source_texts.h"

namespace quorl {
namespace {

// Names that say nothing, sorted without regard to case.
// clang-format off
constexpr const char* kBadGeneSynonyms[] = {
    "alpha", "alternative", "beta", "cellular", "cytokine", "delta", "drosophila", "epsilon",
    "gamma", "HLA", "homolog", "mouse", "orf", "partial", "plasma", "precursor", "pseudogene",
    "putative", "rearranged", "small", "trna", "unknown", "unknown function", "unknown protein",
    "unnamed"};
// NameInList() does a binary search, so a new entry must go in at its place in the order that
// ignores case, or it and its neighbours may not be found. Entries are matched as whole names:
// "putative" is listed, but "putative kinase" is not caught by it.
constexpr const char* kBadProteinNames[] = {
    "'hypothetical protein", "alpha", "alternative", "alternatively spliced",
    "bacteriophage hypothetical protein", "beta", "cellular", "cnserved hypothetical protein",
    "conesrved hypothetical protein", "conserevd hypothetical protein",
    "conserved archaeal protein", "conserved domain protein", "conserved hypohetical protein",
    "conserved hypotehtical protein", "conserved hypotheical protein",
    "conserved hypothertical protein", "conserved hypothetcial protein", "conserved hypothetical",
    "conserved hypothetical exported protein", "conserved hypothetical integral membrane protein",
    "conserved hypothetical membrane protein", "conserved hypothetical phage protein",
    "conserved hypothetical prophage protein", "conserved hypothetical protein",
    "conserved hypothetical protein - phage associated",
    "conserved hypothetical protein fragment 3", "conserved hypothetical protein, fragment",
    "conserved hypothetical protein, putative", "conserved hypothetical protein, truncated",
    "conserved hypothetical protein, truncation", "conserved hypothetical protein.",
    "conserved hypothetical protein; possible membrane protein",
    "conserved hypothetical protein; putative membrane protein", "conserved hypothetical proteins",
    "conserved hypothetical protien", "conserved hypothetical transmembrane protein",
    "conserved hypotheticcal protein", "conserved hypthetical protein", "conserved in bacteria",
    "conserved membrane protein", "conserved protein", "conserved protein of unknown function",
    "conserved protein of unknown function ; putative membrane protein",
    "conserved unknown protein", "conservedhypothetical protein", "conserverd hypothetical protein",
    "conservered hypothetical protein", "consrved hypothetical protein",
    "converved hypothetical protein", "cytokine", "delta", "drosophila",
    "duplicated hypothetical protein", "epsilon", "gamma", "HLA", "homeodomain",
    "homeodomain protein", "homolog", "hyopthetical protein", "hypotethical", "hypotheical protein",
    "hypothertical protein", "hypothetcical protein", "hypothetical", "hypothetical  protein",
    "hypothetical conserved protein", "hypothetical exported protein", "hypothetical novel protein",
    "hypothetical orf", "hypothetical phage protein", "hypothetical prophage protein",
    "hypothetical protein", "hypothetical protein (fragment)",
    "hypothetical protein (multi-domain)", "hypothetical protein (phage associated)",
    "hypothetical protein - phage associated", "hypothetical protein fragment",
    "hypothetical protein fragment 1", "hypothetical protein predicted by genemark",
    "hypothetical protein predicted by glimmer",
    "hypothetical protein predicted by glimmer/critica", "hypothetical protein, conserved",
    "hypothetical protein, phage associated", "hypothetical protein, truncated",
    "hypothetical protein-putative conserved hypothetical protein", "hypothetical protein.",
    "hypothetical proteins", "hypothetical protien", "hypothetical transmembrane protein",
    "hypothetoical protein", "hypothteical protein",
    "identified by sequence similarity; putative; ORF located~using Quorlx/FrameD",
    "identified by sequence similarity; putative; ORF located~using Quorlx/Glimmer/Genemark",
    "ion channel", "membrane protein, putative", "mouse", "narrowly conserved hypothetical protein",
    "novel protein", "orf", "orf, conserved hypothetical protein", "orf, hypothetical",
    "orf, hypothetical protein", "orf, hypothetical, fragment",
    "orf, partial conserved hypothetical protein", "orf; hypothetical protein",
    "orf; unknown function", "partial", "partial cds, hypothetical",
    "partially conserved hypothetical protein", "phage hypothetical protein",
    "phage-related conserved hypothetical protein", "phage-related protein", "plasma",
    "possible hypothetical protein", "precursor", "predicted coding region", "predicted protein",
    "predicted protein (pseudogene)", "predicted protein family",
    "product uncharacterised protein family", "protein family", "protein of unknown function",
    "pseudogene", "putative", "putative conserved protein", "putative exported protein",
    "putative hypothetical protein", "putative membrane protein", "putative orf; unknown function",
    "putative phage protein", "putative protein", "rearranged", "repeats containing protein",
    "reserved", "ribosomal protein", "similar to", "small", "small hypothetical protein",
    "transmembrane protein", "trna", "trp repeat", "trp-repeat protein",
    "truncated conserved hypothetical protein", "truncated hypothetical protein",
    "uncharacterized conserved membrane protein", "uncharacterized conserved protein",
    "uncharacterized conserved secreted protein", "uncharacterized protein",
    "uncharacterized protein conserved in archaea", "uncharacterized protein conserved in bacteria",
    "uniprot", "unique hypothetical", "unique hypothetical protein", "unknown", "unknown CDS",
    "unknown function", "unknown gene", "unknown protein", "unknown, conserved protein",
    "unknown, hypothetical", "unknown-related protein", "unknown; predicted coding region",
    "unnamed", "unnamed protein product", "very hypothetical protein"};
// clang-format on

bool NameInList(const char* name, std::span<const char* const> list) {
  if (!has_text(name)) return false;
  // Gives the first entry that is not less than the name, which need not be equal to it.
  const auto found = std::ranges::lower_bound(
      list, name, [](const char* a, const char* b) { return Qel_StringICmp(a, b) < 0; });
  // Among the gene synonyms "kinase" lands on "mouse", which the comparison turns down. "zinc"
  // sorts after the last entry and yields end(), which must not be dereferenced, so that test
  // comes first.
  return found != list.end() && same_text(*found, name);
}

void redundant(ValidStruct* state, const SeqFeat* feature, const char* text, const char* what) {
  // The null test keeps a missing name from counting as equal to a missing comment.
  if (!text || !equal_text(feature->comment, text)) return;
  ValidErr(state, SEV_WARNING, FeatError::RedundantFields, "Comment has same value as %s", what);
}

// Checks one gene feature. The record is kept as a reference, so check_gene() has to rule out null
// before it constructs this, and feature and record must outlive it.
class GeneCheck {
 public:
  GeneCheck(ValidStruct* state, const SeqFeat* feature, const GeneRef* gene)
      : state_(state), feature_(*feature), gene_(*gene) {}
  void run();

 private:
  void check_locus_tag();
  void check_allele();
  void check_synonyms();
  // Takes a complete message, for findings that do not quote the name itself.
  void undesired(const char* text) {
    ValidErr(state_, SEV_WARNING, FeatError::UndesiredGeneSynonym, "%s", text);
  }

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const GeneRef& gene_;
};

void GeneCheck::check_locus_tag() {
  const char* tag = gene_.locus_tag;
  if (!has_text(tag)) return;
  if (std::strpbrk(tag, " \t\r\n")) {
    ValidErr(state_, SEV_WARNING, FeatError::LocusTagProblem,
             "Gene locus_tag '%s' should be a single word without any spaces", tag);
  }
  // Each old_locus_tag qualifier is compared, so a repeated one is reported as often as it occurs.
  for (const VQQual& one : each(feature_.qual)) {
    if (!equal_text(one.qual, "old_locus_tag") || !equal_text(one.val, tag)) continue;
    ValidErr(state_, SEV_ERROR, FeatError::LocusTagProblem,
             "Gene locus_tag and old_locus_tag '%s' match", tag);
  }
  // The locus is optional; a gene that has only a locus_tag is not reported here.
  if (has_text(gene_.locus) && same_text(gene_.locus, tag)) {
    ValidErr(state_, SEV_ERROR, FeatError::LocusTagProblem, "Gene locus and locus_tag '%s' match",
             gene_.locus);
  }
}

void GeneCheck::check_allele() {
  if (!has_text(gene_.allele)) return;
  for (const VQQual& one : each(feature_.qual)) {
    if (!equal_text(one.qual, "allele") || !has_text(one.val)) continue;
    // Once the gene has an allele of its own, a filled allele qualifier is reported in either
    // case; only the word differs. With allele "w1" on the gene, a qualifier "w1" is called
    // Redundant and "w2" is called Hidden.
    ValidErr(state_, SEV_WARNING, FeatError::WrongQualOnFeature, "%s allele qualifier (%s) on gene",
             same_text(one.val, gene_.allele) ? "Redundant" : "Hidden", one.val);
  }
}

void GeneCheck::check_synonyms() {
  // The condition sits in the loop's range: with a null list the body does not run. This test of
  // uninformative names applies only when isTovlithInSep is set.
  for (const ValNode& synonym : each(state_->isTovlithInSep ? gene_.syn : nullptr)) {
    const char* name = record_of<char>(&synonym);
    if (!NameInList(name, kBadGeneSynonyms)) continue;
    ValidErr(state_, SEV_WARNING, FeatError::UndesiredGeneSynonym,
             "Uninformative gene synonym '%s'", name);
  }
  // The comparison of synonyms with the locus applies in two settings, one more than the word list
  // above. The checks of the description and of lone synonyms below do not depend on either.
  const bool is_strict = state_->isTovlithInSep || state_->submissionParent;
  for (const ValNode& synonym : each(is_strict && has_text(gene_.locus) ? gene_.syn : nullptr)) {
    if (!equal_text(record_of<char>(&synonym), gene_.locus)) continue;
    undesired("gene synonym has same value as gene locus");
  }
  if (has_text(gene_.locus) && equal_text(gene_.locus, gene_.desc)) {
    undesired("gene description has same value as gene locus");
  }
  // A synonym is another name for something, so it needs a locus or a description beside it. A
  // locus_tag alone does not satisfy this.
  if (!has_text(gene_.locus) && !has_text(gene_.desc) && gene_.syn) {
    undesired("gene synonym without gene locus or description");
  }
}

void GeneCheck::run() {
  // Texts count as empty when null or blank by EmptyOrNullString, while the two lists count as
  // soon as they have a node. The checks below still run on an empty gene, so they have to cope
  // with null fields.
  if (EmptyOrNullString(gene_.locus) && EmptyOrNullString(gene_.allele) &&
      EmptyOrNullString(gene_.desc) && EmptyOrNullString(gene_.maploc) &&
      EmptyOrNullString(gene_.locus_tag) && !gene_.db && !gene_.syn) {
    ValidErr(state_, SEV_WARNING, FeatError::GeneRefHasNoData,
             "There is a gene feature where all fields are empty");
  }
  check_locus_tag();
  CheckForIllegalDbxref(state_, gene_.db);
  check_allele();
  redundant(state_, &feature_, gene_.locus, "gene locus");
  check_characters(state_, "Gene locus", gene_.locus);
  redundant(state_, &feature_, gene_.locus_tag, "gene locus_tag");
  // check_locus_tag() compares the same two values and reports a match as an error under another
  // code, so one qualifier can lead to two reports.
  for (const VQQual& one : each(feature_.qual)) {
    if (!equal_text(one.qual, "old_locus_tag") || !has_text(one.val) ||
        !same_text(one.val, gene_.locus_tag)) {
      continue;
    }
    ValidErr(state_, SEV_WARNING, FeatError::RedundantFields,
             "old_locus_tag has same value as gene locus_tag");
  }
  check_synonyms();
  // Two dots are how feature locations write a range, so a description such as "12..340" probably
  // belongs in the location.
  if (Qel_StringStr(gene_.desc, "..")) {
    ValidErr(state_, SEV_WARNING, FeatError::WrongQualOnFeature,
             "Possible location text (%s) on gene description", gene_.desc);
  }
  report_sgml(state_, "gene locus", gene_.locus);
  report_sgml(state_, "gene locus_tag", gene_.locus_tag);
  report_sgml(state_, "gene description", gene_.desc);
  // Runs for every synonym whatever the settings, unlike the name checks in check_synonyms().
  for (const ValNode& synonym : each(gene_.syn)) {
    report_sgml(state_, "gene synonym", record_of<char>(&synonym));
  }
}

// Checks one protein feature. The checks reached from check_whole() look only at the first name,
// held in name_, whereas run() goes through the complete list for words, characters and markup.
// All texts are borrowed from the record, which must outlive the object.
class ProteinCheck {
 public:
  ProteinCheck(ValidStruct* state, const SeqFeat* feature, const ProtRef* protein)
      : state_(state),
        feature_(*feature),
        protein_(*protein),
        name_(protein->name ? record_of<char>(protein->name) : nullptr) {}
  void run();

 private:
  void check_whole();
  void check_name();
  void check_reference();
  void check_enzyme_name();
  void check_missing_name();

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const ProtRef& protein_;
  const char* const name_;  // the first one, or null
};

// Proteins of unknown function may be named by their accession.
void ProteinCheck::check_reference() {
  constexpr const char* kStart = "hypothetical protein XP_";
  if (!begins_with(name_, kStart)) return;
  // Steps over the words but keeps the prefix. The start is 24 characters long and "XP_" takes 3,
  // so the pointer moves by 21 and "hypothetical protein XP_001234" leaves "XP_001234".
  const char* accession = name_ + std::strlen(kStart) - std::strlen("XP_");
  const Bioseq* sequence = BioseqFindFromSeqLoc(feature_.location);
  // A protein that is not found gives a null id and the loop does nothing. Otherwise all ids are
  // visited, but only those of type SEQID_OTHER carry an accession to compare here.
  for (const SeqId* id = sequence ? sequence->id : nullptr; id; id = id->next) {
    if (id->choice != SEQID_OTHER || same_text(text_id(id)->accession, accession)) continue;
    ValidErr(state_, SEV_WARNING, FeatError::HpotheticalProteinMismatch,
             "Hypothetical protein reference does not match accession");
  }
}

void ProteinCheck::check_enzyme_name() {
  constexpr const char* kRubisco = "ribulose-1,5-bisphosphate carboxylase/oxygenase";
  // strstr respects case and needs a non-null string; check_whole() ensures the latter by testing
  // name_ before check_name() is called.
  const auto has = [&](const char* word) { return std::strstr(name_, word) != nullptr; };
  // Both words must occur for the name to be judged at all. Methyltransferases and activases act
  // on this enzyme and have names of their own, so they are let through.
  if (!has("ribulose") || !has("bisphosphate") || has("methyltransferase") || has("activase")) {
    return;
  }
  // Three names are accepted: the full name alone, or followed by one of the two subunits.
  // "ribulose bisphosphate carboxylase" contains both words but is none of the three, so it is
  // reported.
  for (const char* subunit : {"", " large subunit", " small subunit"}) {
    if (same_text(name_, (std::string(kRubisco) + subunit).c_str())) return;
  }
  ValidErr(state_, SEV_WARNING, FeatError::RubiscoProblem,
           "Nonstandard ribulose bisphosphate protein name");
}

void ProteinCheck::check_name() {
  // A string_view must not be built from null, so this method may be called only when name_ has
  // text.
  const std::string_view name(name_);
  const size_t bracket = name.rfind('[');
  // Looks at the last opening bracket only. "isocitrate dehydrogenase [NADP]" ends in a cofactor
  // and is accepted, while "protein kinase [Homo sapiens]" is reported. Without any bracket the
  // npos test keeps substr() from throwing.
  const bool is_cofactor = bracket != name.npos && name.substr(bracket).starts_with("[NAD");
  if (name.size() > 1 && name.ends_with(']') && !is_cofactor) {
    ValidErr(state_, SEV_WARNING, FeatError::ProteinNameEndsInBracket,
             "Protein name ends with bracket and may contain organism name");
  }
  check_reference();
  // These are exact comparisons with two spellings of each name; "Hypothetical Protein" with a
  // second capital does not count as unknown here.
  const bool is_unknown = name == "Hypothetical protein" || name == "hypothetical protein" ||
                          name == "Unknown protein" || name == "unknown protein";
  if (protein_.ec && is_unknown) {
    ValidErr(state_, SEV_WARNING, FeatError::BadProteinName,
             "Unknown or hypothetical protein should not have EC number");
  }
  if (LookForECnumberPattern(name_)) {
    ValidErr(state_, SEV_WARNING, FeatError::EcNumberProblem,
             "Apparent EC number in protein title");
  }
  // Runs only on request, through a flag in the state.
  if (state_->rubiscoTest) check_enzyme_name();
  if (StringHasLMID(name_)) {
    ValidErr(state_, SEV_WARNING, FeatError::ProteinNameHasLMID, "Protein name has internal LMID");
  }
}

void ProteinCheck::check_whole() {
  // The activity, EC number and database lists count as data as soon as they are present, whatever
  // their nodes hold.
  if (EmptyOrNullString(name_) && EmptyOrNullString(protein_.desc) && !protein_.ec &&
      !protein_.activity && !protein_.db) {
    ValidErr(state_, SEV_WARNING, FeatError::ProtRefHasNoData,
             "There is a protein feature where all fields are empty");
  }
  // Guards check_name() and all that it calls, none of which tests name_ for null.
  if (has_text(name_)) check_name();
  redundant(state_, &feature_, name_, "protein name");
  if (LookForECnumberPattern(feature_.comment)) {
    ValidErr(state_, SEV_WARNING, FeatError::EcNumberProblem,
             "Apparent EC number in protein comment");
  }
}

void ProteinCheck::check_missing_name() {
  // The first field present decides the wording, in the order description, function, EC number. A
  // protein with both a function and an EC number gives "Protein feature has function but no
  // name".
  const char* instead = has_text(protein_.desc) ? "description but no"
                        : protein_.activity     ? "function but no"
                        : protein_.ec           ? "EC number but no"
                                                : "no";
  ValidErr(state_, SEV_WARNING, FeatError::NoNameForProtein, "Protein feature has %s name",
           instead);
}

bool is_uninformative(const char* name) {
  // The table must match the whole name, while a single "=" or "~" anywhere is enough. The name
  // must not be null for strpbrk; run() tests it before the call.
  if (NameInList(name, kBadProteinNames) || std::strpbrk(name, "=~")) return true;
  // These words count wherever they stand, so a longer name such as "uniprot entry 7" is caught
  // although the table holds only "uniprot" itself.
  for (const char* word : {"uniprot", "lmid", "dbxref"}) {
    if (contains(name, word)) return true;
  }
  return false;
}

void ProteinCheck::run() {
  // Signal and transit peptides are pieces cut off from the finished protein and need no name.
  // They skip check_whole() and the report of a missing name, but go through the other checks like
  // any protein.
  const bool is_cut_off =
      protein_.processed == PROT_SIGNAL_PEPTIDE || protein_.processed == PROT_TRANSIT_PEPTIDE;
  if (!is_cut_off) check_whole();
  CheckForIllegalDbxref(state_, protein_.db);
  // Tests for a missing list, not for blank text: a list whose first name is blank does not get
  // this report.
  if (!protein_.name && !is_cut_off) check_missing_name();
  redundant(state_, &feature_, protein_.desc, "protein description");
  for (const ValNode& number : each(protein_.ec)) {
    // The last argument completes the sentence "EC_number ... was ..." for a number that has been
    // replaced, so it must read on from "was".
    check_ec_number(state_, record_of<char>(&number), "transferred and is no longer valid");
  }
  // Applies one check to every name in the list. The three calls below are separate passes, so
  // reports come grouped by kind: with two names, both are tested for characters before either is
  // tested for markup.
  const auto each_name = [&](auto check) {
    for (const ValNode& node : each(protein_.name)) check(record_of<char>(&node));
  };
  each_name([&](const char* name) {
    // The order of the tests matters: the setting is looked at first, and has_text() must hold
    // before is_uninformative() may read the name.
    if (!state_->isTovlithInSep || !has_text(name) || !is_uninformative(name)) return;
    ValidErr(state_, SEV_WARNING, FeatError::UndesiredProteinName,
             "Uninformative protein name '%s'", name);
  });
  each_name([&](const char* name) { check_characters(state_, "Protein name", name); });
  each_name([&](const char* name) { report_sgml(state_, "protein name", name); });
  report_sgml(state_, "protein description", protein_.desc);
}

}  // namespace

void check_gene(ValidStruct* state, const SeqFeat* feature) {
  const auto* gene = record_of<GeneRef>(feature->data);
  // A feature without a gene record is passed over in silence, since the constructor dereferences
  // the pointer.
  if (gene) GeneCheck(state, feature, gene).run();
}

void check_protein(ValidStruct* state, const SeqFeat* feature) {
  const auto* protein = record_of<ProtRef>(feature->data);
  if (protein) ProteinCheck(state, feature, protein).run();
}

void check_characters(ValidStruct* state, const char* what, const char* name) {
  // Without this test an empty name would make the index below wrap around and read outside the
  // string.
  if (!has_text(name)) return;
  const char last = name[std::strlen(name) - 1];
  // Looks at the whole name, its last character included, so "kinase?" is reported here and not as
  // a trailing character.
  if (std::strpbrk(name, "!?~")) {
    ValidErr(state, SEV_WARNING, FeatError::BadInternalCharacter, "%s contains undesired character",
             what);
  }
  // strchr() also finds the terminating zero of its list, so a last character of zero would match;
  // the test at the top rules that out. "kinase." is reported here, "kinase-" in the next step.
  if (std::strchr(",.:;_", last)) {
    ValidErr(state, SEV_WARNING, FeatError::BadTrailingCharacter,
             "%s ends with undesired character", what);
  }
  if (last == '-') {
    ValidErr(state, SEV_WARNING, FeatError::BadTrailingHyphen, "%s ends with hyphen", what);
  }
}

void check_ec_number(ValidStruct* state, const char* number, const char* replaced) {
  // The order of the tests counts, and at most one report is made per number. Presence comes
  // first, then the format, and only a well-formed number is looked up in the lists.
  if (!has_text(number)) {
    ValidErr(state, SEV_WARNING, FeatError::EcNumberProblem, "EC number should not be empty");
  } else if (!ValidateECnumber(number)) {
    ValidErr(state, SEV_WARNING, FeatError::BadEcNumberFormat,
             "%s is not in proper EC_number format", number);
  } else if (!ECnumberNotInList(number)) {
    // A number in the current list needs no report. The branches below therefore deal only with
    // unlisted numbers and tell deleted and replaced ones from those that are in none of the
    // lists.
    return;
  } else if (ECnumberWasDeleted(number)) {
    ValidErr(state, SEV_WARNING, FeatError::BadEcNumberValue, "EC_number %s was deleted", number);
  } else if (ECnumberWasReplaced(number)) {
    // The caller supplies the words after "was", so each can describe a replaced number in its own
    // way.
    ValidErr(state, SEV_WARNING, FeatError::BadEcNumberValue, "EC_number %s was %s", number,
             replaced);
  } else {
    ValidErr(state, SEV_WARNING, FeatError::BadEcNumberValue,
             "%s is not a legal value for qualifier EC_number", number);
  }
}

}  // namespace quorl
