/*
 * Checks the organism, qualifiers and location of a BioSource and reports what it finds through
 * ValidErr rather than by a return value. A kingdom is read from the lineage first; then one pass
 * over the subsource list counts the qualifiers and keeps a few values, and the later steps judge
 * counts and combinations from that shared record. The checks of lineage, modifiers and database
 * references come last, because they need an organism and lean on what was counted before. A
 * separate function weighs the location of an HIV sequence against its molecule type.
 */
#include "validator/source/source.h"

#include <algorithm>
#include <string>

#include "objects/entry.h"
#include "objects/general.h"
#include "record_utils/primer_sets.h"
#include "runtime/threads/thread_context.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/database_names.h"
#include "seqaccess/records/bioseq_access.h"
#include "validator/records.h"
#include "validator/source/collection_date.h"
#include "validator/source/countries.h"
#include "validator/source/lat_lon_check.h"
#include "validator/source/source_texts.h"
#include "validator/source/vouchers.h"

namespace quorl {
namespace {

// Coarse groups for the qualifier checks. A lineage that fits none of the listed groups is
// unknown, so unknown does not mean that the lineage is empty.
enum class Kingdom { unknown, viral, animal, plant, bacterial, archaeal, fungal };

// Compares the start of the lineage with each listed prefix. "Eukaryota; Metazoa; Chordata" gives
// animal, while "Eukaryota; Viridiplantae; Chlorophyta" matches no entry and stays unknown.
Kingdom kingdom_of(const char* lineage) {
  struct Start {
    const char* lineage;
    Kingdom kingdom;
  };
  // Each prefix ends in "; ", so the lineage must go on below the group: a bare "Bacteria" does
  // not match. No prefix is the start of another, so the order of the entries does not matter.
  constexpr Start kStarts[] = {
      {"Viruses; ", Kingdom::viral},
      {"Eukaryota; Metazoa; ", Kingdom::animal},
      {"Eukaryota; Viridiplantae; Streptophyta; Embryophyta; ", Kingdom::plant},
      {"Eukaryota; Rhodophyta; ", Kingdom::plant},
      {"Eukaryota; stramenopiles; Phaeophyceae; ", Kingdom::plant},
      {"Bacteria; ", Kingdom::bacterial},
      {"Archaea; ", Kingdom::archaeal},
      {"Eukaryota; Fungi; ", Kingdom::fungal}};
  for (const Start& start : kStarts) {
    if (begins_with(lineage, start.lineage)) return start.kingdom;
  }
  return Kingdom::unknown;
}

// "0", ".5" or "0.25"; "1" is only pointed out.
int frequency_fault(const char* text) {
  if (equal_text(text, "0")) return SEV_NONE;
  if (equal_text(text, "1")) return SEV_INFO;
  // A leading zero is optional. "0.25" goes on as ".25", while "00.5" still has a zero where the
  // point must be and gets a warning.
  if (*text == '0') ++text;
  // Takes the point and then asks for something behind it, so "0." and "." are refused.
  if (*text++ != '.' || !*text) return SEV_WARNING;
  // The span of digits must reach the terminating zero; in ".5x" it stops at 'x', which gives a
  // warning.
  return text[std::strspn(text, "0123456789")] ? SEV_WARNING : SEV_NONE;
}

// Pairs a plastid name with the one location that agrees with it.
struct Plastid {
  const char* name;
  uint8_t genome;
};
constexpr Plastid kPlastids[] = {
    {"chloroplast", GENOME_CHLOROPLAST}, {"chromoplast", GENOME_CHROMOPLAST},
    {"kinetoplast", GENOME_KINETOPLAST}, {"plastid", GENOME_PLASTID},
    {"apicoplast", GENOME_APICOPLAST},   {"leucoplast", GENOME_LEUCOPLAST},
    {"proplastid", GENOME_PROPLASTID}};

// A null result means that the subsource carries a value. Both check_subsource and the text pass
// in run() rely on this to tell the two sorts apart.
const char* flag_name(uint8_t subsource) {  // of those that have no value
  switch (subsource) {
    case SUBSOURCE_GERMLINE:
      return "Germline";
    case SUBSOURCE_REARRANGED:
      return "Rearranged";
    case SUBSOURCE_TRANSGENIC:
      return "Transgenic";
    case SUBSOURCE_ENVIRONMENTAL_SAMPLE:
      return "Environmental_sample";
    case SUBSOURCE_METAGENOMIC:
      return "Metagenomic";
    default:
      return nullptr;
  }
}

// Holds the state of one walk over one source. The counts and flags only build up and are not
// reset, so an object serves for a single run(). The steps depend on their order: has() and the
// kept values mean something only after the subsource list has been walked.
class SourceCheck {
 public:
  SourceCheck(ValidStruct* state, const BioSource* source)
      : state_(state), source_(source), kingdom_(kingdom_of(lineage_of(source))) {}

  void run();

 private:
  bool has(uint8_t subsource) const { return count_[subsource] > 0; }
  // The text goes in as an argument of "%s", so a percent sign in it is not read as a format.
  void inconsistent(const char* text, int severity = SEV_WARNING) {
    ValidErr(state_, severity, DescrError::BioSourceInconsistency, "%s", text);
  }
  void check_text(const char* kind, const char* text);
  void check_location();
  void check_subsource(const SubSource& one);
  void check_sex(const char* value);
  void check_plastid_name(const char* name);
  void check_country(const char* name);
  void check_primer(const SubSource& one);
  void check_counts();
  void check_combinations();
  void check_taxname(const char* taxname);
  void check_lineage();
  void check_modifiers();
  void check_modifier(const OrgMod& mod);
  void check_variety();
  void check_repeated_databases();
  void check_databases();
  void check_database(const Dbtag& tag);
  Bioseq* sequence() const;

  ValidStruct* const state_;
  const BioSource* const source_;
  const Kingdom kingdom_;
  // There is one slot for each value of a uint8_t, so has() cannot index outside the array.
  int count_[256] = {};  // of each subsource
  // These point into the source's own texts and are not copies. For country and lat_lon the last
  // value given stays, for the chromosome the first.
  const char *country_ = nullptr, *lat_lon_ = nullptr, *chromosome_ = nullptr;
  bool chromosomes_differ_ = false;
  // Filled by check_modifier and read after its loop in check_modifiers, except variety_found_,
  // which already matters to the modifiers that follow a variety.
  bool variety_found_ = false, has_strain_ = false, has_host_ = false;
  bool has_metagenome_source_ = false;
  // If a kind of synonym occurs more than once, the last one is kept and compared.
  const char *synonym_ = nullptr, *other_synonym_ = nullptr;
};

// Shared by the taxname, subsource and modifier checks; kind only names the place of the text in
// the message. Both findings can be reported for the same text.
void SourceCheck::check_text(const char* kind, const char* text) {
  if (!has_text(text)) return;
  if (UnbalancedParentheses(text)) {
    ValidErr(state_, SEV_ERROR, DescrError::UnbalancedParentheses,
             "Unbalanced parentheses in %s '%s'", kind, text);
  }
  report_sgml(state_, kind, text);
}

void SourceCheck::check_location() {
  if (source_->genome == GENOME_TRANSPOSON || source_->genome == GENOME_INSERTION_SEQ) {
    ValidErr(state_, SEV_WARNING, DescrError::ObsoleteSourceLocation,
             "Transposon and insertion sequence are no longer legal locations");
  }
  if (state_->indexerVersion && source_->genome == GENOME_CHROMOSOME) {
    ValidErr(state_, SEV_INFO, DescrError::ChromosomeLocation,
             "INDEXER_ONLY - BioSource location is chromosome");
  }
}

// Animals and plants may have any value here. With an unknown kingdom a value from the list of
// sexes passes, and in the other kingdoms the qualifier is reported whatever it says.
void SourceCheck::check_sex(const char* value) {
  if (kingdom_ == Kingdom::animal || kingdom_ == Kingdom::plant) return;
  if (kingdom_ != Kingdom::unknown || !IsValidSexValue(value)) {
    inconsistent("Unexpected use of /sex qualifier");
  }
}

// The name must be a listed one and must agree with the location: "chloroplast" passes with
// GENOME_CHLOROPLAST and gives a warning with another location.
void SourceCheck::check_plastid_name(const char* name) {
  for (const Plastid& plastid : kPlastids) {
    if (!equal_text(name, plastid.name)) continue;
    if (source_->genome != plastid.genome) {
      ValidErr(state_, SEV_WARNING, DescrError::BioSourceInconsistency,
               "Plastid name subsource %s but not %s location", name, name);
    }
    // The name was recognized, so the message about unrecognized values after the loop must not be
    // reached.
    return;
  }
  inconsistent("Plastid name subsource contains unrecognized value");
}

void SourceCheck::check_country(const char* name) {
  if (country_) {
    ValidErr(state_, SEV_WARNING, DescrError::BadCountryCode,
             "Multiple country names on BioSource");
  }
  // Kept for the comparison with lat_lon in check_counts, even if the name proves to be bad below.
  country_ = name;
  bool is_old = false, bad_capitals = false;
  // The two flags refine the answer: bad capitals are looked at for a valid name, a replaced name
  // for one that is not valid.
  if (CountryIsValid(name, &is_old, &bad_capitals)) {
    if (bad_capitals) {
      ValidErr(state_, SEV_WARNING, DescrError::BadCountryCapitalization,
               "Bad country capitalization [%s]", name);
    }
  } else if (is_old) {
    ValidErr(state_, SEV_INFO, DescrError::ReplacedCountryCode, "Replaced country name [%s]", name);
  } else {
    ValidErr(state_, SEV_WARNING, DescrError::BadCountryCode, "Bad country name [%s]", shown(name));
  }
}

// The same test serves both ways round: a primer sequence must pass as a sequence, and a primer
// name should not look like one.
void SourceCheck::check_primer(const SubSource& one) {
  char bad;
  const bool is_sequence = PrimerSeqIsValid(one.name, &bad);
  if (one.subtype == SUBSOURCE_FWD_PRIMER_NAME || one.subtype == SUBSOURCE_REV_PRIMER_NAME) {
    // Short names may consist of base letters by chance, so a name is reported from 11 characters
    // up: "ACGTACGTACG" is, "ACGT" is not. The length is taken only of a name that
    // PrimerSeqIsValid has accepted.
    if (is_sequence && std::strlen(one.name) > 10) {
      ValidErr(state_, SEV_WARNING, DescrError::BadPCRPrimerName,
               "PCR primer name appears to be a sequence");
    }
  } else if (!is_sequence) {
    // The bad character can be zero, for instance when the parentheses are wrong. Whatever is not
    // printable ASCII is shown as '?'.
    ValidErr(state_, SEV_WARNING, DescrError::BadPCRPrimerSequence,
             "PCR %s primer sequence format is incorrect, first bad character is '%c'",
             one.subtype == SUBSOURCE_FWD_PRIMER_SEQ ? "forward" : "reverse",
             bad >= ' ' && bad <= '~' ? bad : '?');
  }
}

void SourceCheck::check_subsource(const SubSource& one) {
  // Counted before the flags return below, because check_combinations asks for flags as well as
  // for qualifiers with a value.
  ++count_[one.subtype];
  const char* value = one.name;
  if (const char* flag = flag_name(one.subtype)) {
    if (!value || *value) {
      ValidErr(state_, SEV_WARNING, DescrError::BioSourceInconsistency,
               "%s qualifier should not have descriptive text", flag);
    }
    return;
  }
  const bool is_viral = kingdom_ == Kingdom::viral;
  switch (one.subtype) {
    case 0:
      ValidErr(state_, SEV_REJECT, DescrError::BadSubSource, "Unknown subsource subtype %d", 0);
      break;
    case SUBSOURCE_CHROMOSOME:
      if (count_[one.subtype] == 1) chromosome_ = value;
      // The first value is compared with itself and changes nothing. With "1", "1", "X" the third
      // sets the flag, and check_combinations then says "conflicting" rather than "identical".
      chromosomes_differ_ |= !same_text(value, chromosome_);
      break;
    case SUBSOURCE_SEX:
      check_sex(value);
      break;
    case SUBSOURCE_CELL_LINE:
      if (is_viral) inconsistent("Virus has unexpected cell_line qualifier");
      break;
    case SUBSOURCE_CELL_TYPE:
      if (is_viral) inconsistent("Virus has unexpected cell_type qualifier");
      break;
    case SUBSOURCE_TISSUE_TYPE:
      if (is_viral) inconsistent("Virus has unexpected tissue_type qualifier");
      break;
    case SUBSOURCE_FREQUENCY:
      // The severity doubles as the condition, so SEV_NONE must be zero for a good frequency to
      // stay unreported. An empty value is not judged.
      if (const int severity = has_text(value) ? frequency_fault(value) : SEV_NONE) {
        ValidErr(state_, severity, DescrError::BioSourceInconsistency,
                 "bad frequency qualifier value %s", value);
      }
      break;
    case SUBSOURCE_PLASMID_NAME:
      if (source_->genome != GENOME_PLASMID) {
        inconsistent("Plasmid subsource but not plasmid location");
      }
      break;
    case SUBSOURCE_TRANSPOSON_NAME:
    case SUBSOURCE_INSERTION_SEQ_NAME:
      ValidErr(state_, SEV_WARNING, DescrError::ObsoleteSourceQual,
               "Transposon name and insertion sequence name are no longer legal qualifiers");
      break;
    case SUBSOURCE_PLASTID_NAME:
      check_plastid_name(value);
      break;
    case SUBSOURCE_COUNTRY:
      check_country(value);
      break;
    case SUBSOURCE_LAT_LON:
      if (lat_lon_) {
        ValidErr(state_, SEV_WARNING, DescrError::LatLonProblem, "Multiple lat_lon on BioSource");
      }
      // Each lat_lon is validated by itself, but the last one is what check_counts compares with
      // the country.
      lat_lon_ = value;
      ValidateLatLon(state_, value);
      break;
    case SUBSOURCE_COLLECTION_DATE:
      // The question about the future is put only to a date whose form is valid.
      if (!CollectionDateIsValid(value)) {
        ValidErr(state_, SEV_WARNING, DescrError::BadCollectionDate,
                 "Collection_date format is not in DD-Mmm-YYYY format");
      } else if (CollectionDateIsInTheFuture(value)) {
        ValidErr(state_, SEV_WARNING, DescrError::BadCollectionDate,
                 "Collection_date is in the future");
      }
      break;
    case SUBSOURCE_FWD_PRIMER_SEQ:
    case SUBSOURCE_REV_PRIMER_SEQ:
    case SUBSOURCE_FWD_PRIMER_NAME:
    case SUBSOURCE_REV_PRIMER_NAME:
      check_primer(one);
      break;
    case SUBSOURCE_MATING_TYPE:
      // Animals, plants and viruses should not have the qualifier at all; elsewhere it is reported
      // when the value is really a sex, such as "female".
      if (kingdom_ == Kingdom::animal || kingdom_ == Kingdom::plant || is_viral ||
          IsValidSexValue(value)) {
        inconsistent("Unexpected use of /mating_type qualifier");
      }
      break;
    case SUBSOURCE_OTHER:
      ValidateSourceQualTags(state_, value);
      break;
    default:
      break;
  }
}

// Needs the finished walk over the subsources: it reads the counts as well as the last country and
// lat_lon. Either of those two pointers may still be null here.
void SourceCheck::check_counts() {
  struct Single {
    uint8_t subsource;
    const char* name;
  };
  constexpr Single kSingles[] = {{SUBSOURCE_COUNTRY, "country"},
                                 {SUBSOURCE_LAT_LON, "lat_lon"},
                                 {SUBSOURCE_FWD_PRIMER_SEQ, "fwd_primer_seq"},
                                 {SUBSOURCE_REV_PRIMER_SEQ, "rev_primer_seq"},
                                 {SUBSOURCE_FWD_PRIMER_NAME, "fwd_primer_name"},
                                 {SUBSOURCE_REV_PRIMER_NAME, "rev_primer_name"}};
  for (const Single& single : kSingles) {
    if (count_[single.subsource] < 2) continue;
    ValidErr(state_, SEV_WARNING, DescrError::MultipleSourceQualifiers,
             "Multiple %s qualifiers present", single.name);
  }
  compare_place_with_country(state_, lat_lon_, country_);

  const bool has_names = has(SUBSOURCE_FWD_PRIMER_NAME) || has(SUBSOURCE_REV_PRIMER_NAME);
  // One direction without the other is reported, but a primer name in either direction is enough
  // to silence this.
  if (!has_names && has(SUBSOURCE_FWD_PRIMER_SEQ) != has(SUBSOURCE_REV_PRIMER_SEQ)) {
    ValidErr(state_, SEV_WARNING, DescrError::BadPCRPrimerSequence,
             "PCR primer does not have both sequences");
  }
  std::vector<PCRSet> sets = ParsePCRSet(source_);
  const size_t all = sets.size();
  // Equal sets are brought together before the repeated ones are dropped. The list is a local one,
  // so sorting and shortening it leaves the source's qualifiers in their order.
  std::stable_sort(sets.begin(), sets.end(), SortVnpByPCRSetSeq);
  UniqueVnpByPCRSetSeq(&sets);
  // Any shrinkage means duplicates: three sets of which two are equal leave two, and 2 < 3 gives
  // one warning, however many were dropped.
  if (sets.size() < all) {
    ValidErr(state_, SEV_WARNING, DescrError::DuplicatePCRPrimerSequence,
             "PCR primer sequence has duplicates");
  }
}

// Judges pairs of qualifiers from the counts alone, so the order in which they stand in the source
// makes no difference.
void SourceCheck::check_combinations() {
  if (has(SUBSOURCE_GERMLINE) && has(SUBSOURCE_REARRANGED)) {
    inconsistent("Germline and rearranged should not both be present");
  }
  if (has(SUBSOURCE_TRANSGENIC) && has(SUBSOURCE_ENVIRONMENTAL_SAMPLE)) {
    inconsistent("Transgenic and environmental sample should not both be present");
  }
  if (has(SUBSOURCE_METAGENOMIC) && !has(SUBSOURCE_ENVIRONMENTAL_SAMPLE)) {
    // The one rule here that is reported as SEV_REJECT; the others are warnings.
    inconsistent("Metagenomic should also have environmental sample annotated", SEV_REJECT);
  }
  if (has(SUBSOURCE_SEX) && has(SUBSOURCE_MATING_TYPE)) {
    inconsistent("Sex and mating type should not both be present");
  }
  if (contains(lineage_of(source_), "metagenomes") && !has(SUBSOURCE_METAGENOMIC)) {
    inconsistent("If metagenomes appears in lineage, BioSource should have metagenomic qualifier");
  }
  if (count_[SUBSOURCE_CHROMOSOME] > 1) {
    ValidErr(state_, SEV_WARNING, DescrError::MultipleChromosomes,
             "Multiple %s chromosome qualifiers",
             chromosomes_differ_ ? "conflicting" : "identical");
  }
}

// The one that the source describes; of a set the first.
Bioseq* SourceCheck::sequence() const {
  const ObjectAtHand& object = *state_;
  // A feature takes precedence over a descriptor, and its sequence is found through its location.
  if (object.currentFeature) return BioseqFindFromSeqLoc(object.currentFeature->location);
  // A descriptor is traced through its index to the record that holds it. The result is null if
  // there is no index or no sequence in the set, and callers must allow for that.
  const IndexBlock* index = index_of(object.currentDescriptor);
  if (!index) return nullptr;
  if (index->parent_type == OBJ_BIOSEQ) return static_cast<Bioseq*>(index->parent);
  const BioseqSet* set = set_around(*index);
  SeqEntry* first = set ? FindNthBioseq(set->entry, 1) : nullptr;
  return first ? record_of<Bioseq>(first) : nullptr;
}

void SourceCheck::check_taxname(const char* taxname) {
  constexpr int32_t kLongForUncultured = 10000;
  if (same_text(taxname, "uncultured bacterium")) {
    const Bioseq* one = sequence();
    // A length of exactly 10000 is already reported. If no sequence can be found, nothing is said
    // about length.
    if (one && one->length >= kLongForUncultured) {
      inconsistent("Uncultured bacterium sequence length is suspiciously high");
    }
  }
  if (begins_with(taxname, "uncultured ") && !has(SUBSOURCE_ENVIRONMENTAL_SAMPLE)) {
    inconsistent("Uncultured should also have /environmental_sample");
  }
  check_text("taxname", taxname);
}

// With a lineage, the location and division are tested against it; without one, the only question
// is how severe its absence is.
void SourceCheck::check_lineage() {
  const char* lineage = lineage_of(source_);
  const uint8_t genome = source_->genome;
  if (has_text(lineage)) {
    const auto has_group = [&](const char* group) {
      return std::strstr(lineage, group) != nullptr;
    };
    if (genome == GENOME_KINETOPLAST && !has_group("Kinetoplastida")) {
      ValidErr(state_, SEV_WARNING, DescrError::BadOrganelle,
               "Only Kinetoplastida have kinetoplasts");
    }
    if (genome == GENOME_NUCLEOMORPH && !has_group("Chlorarachniophyceae") &&
        !has_group("Cryptophyta")) {
      ValidErr(state_, SEV_WARNING, DescrError::BadOrganelle,
               "Only Chlorarachniophyceae and Cryptophyta have nucleomorphs");
    }
    const char* division = division_of(source_);
    // For bacteria an unset, genomic or plasmid location passes, and any other location is
    // reported.
    if (equal_text(division, "BCT") && genome != GENOME_UNKNOWN && genome != GENOME_GENOMIC &&
        genome != GENOME_PLASMID) {
      inconsistent("Bacterial source should not have organelle location");
    }
    if (equal_text(division, "ENV") && !has(SUBSOURCE_ENVIRONMENTAL_SAMPLE)) {
      inconsistent("BioSource with ENV division is missing environmental sample subsource",
                   SEV_ERROR);
    }
  } else if (!state_->submissionParent) {
    // Starts as an error and rises to SEV_REJECT if a "taxon" reference is there and
    // isTovlithInSep is set. isEmblDdbjInSep is tested last on purpose of order: it brings the
    // result down to a warning even after such a rise.
    int severity = SEV_ERROR;
    for (const ValNode& node : each(source_->org->db)) {
      const auto* tag = record_of<Dbtag>(&node);
      if (state_->isTovlithInSep && tag && same_text(tag->db, "taxon")) severity = SEV_REJECT;
    }
    if (state_->isEmblDdbjInSep) severity = SEV_WARNING;
    ValidErr(state_, severity, DescrError::MissingLineage, "No lineage for this BioSource.");
  }
}

// A group found in the lineage or the division "PLN" is enough; the warning comes only when both
// tests fail.
void SourceCheck::check_variety() {
  const char* lineage = lineage_of(source_);
  for (const char* group : {"Cyanobacteria", "Myxogastria", "Oomycetes"}) {
    if (Qel_StringStr(lineage, group)) return;
  }
  if (same_text(division_of(source_), "PLN")) return;
  ValidErr(state_, SEV_WARNING, DescrError::BadOrgMod,
           "Orgmod variety should only be in plants, fungi, or cyanobacteria");
}

void SourceCheck::check_modifier(const OrgMod& mod) {
  const OrgRef* org = source_->org;
  const auto bad = [&](const char* text) {
    ValidErr(state_, SEV_WARNING, DescrError::BadOrgMod, "%s", text);
  };
  switch (mod.subtype) {
    case 0:
    case 1:
      ValidErr(state_, SEV_REJECT, DescrError::BadOrgMod, "Unknown orgmod subtype %d", mod.subtype);
      break;
    case ORGMOD_STRAIN:
      if (has_strain_) bad("Multiple strain qualifiers on the same BioSource");
      has_strain_ = true;
      break;
    case ORGMOD_VARIETY:
      check_variety();
      // The result is handed back in with later modifiers: after a variety that was found in the
      // taxname, a subspecies missing from it is not reported. A further variety replaces the
      // result.
      variety_found_ = ValidateOrgModInTaxName(state_, &mod, org->taxname, variety_found_);
      break;
    case ORGMOD_PATHOVAR:
    case ORGMOD_BIOVAR:
    case ORGMOD_SUB_SPECIES:
    case ORGMOD_FORMA:
    case ORGMOD_FORMA_SPECIALIS:
      ValidateOrgModInTaxName(state_, &mod, org->taxname, variety_found_);
      break;
    case ORGMOD_NAT_HOST:
      // Also noted for check_modifiers, where a host can stand in for the isolation source of an
      // environmental sample.
      has_host_ = true;
      if (same_text(mod.subname, org->taxname)) bad("Specific host is identical to taxname");
      break;
    case ORGMOD_COMMON:
      // The test for text comes first so that an empty modifier does not count as a repetition of
      // the common name.
      if (has_text(mod.subname) && same_text(mod.subname, org->common)) {
        bad("OrgMod common is identical to Org-ref common");
      }
      break;
    case ORGMOD_SPECIMEN_VOUCHER:
    case ORGMOD_CULTURE_COLLECTION:
    case ORGMOD_BIO_MATERIAL:
      ValidateOrgModVoucher(state_, &mod);
      break;
    case ORGMOD_SYNONYM:
      synonym_ = mod.subname;
      break;
    case ORGMOD_VQ_SYNONYM:
      other_synonym_ = mod.subname;
      break;
    case ORGMOD_METAGENOME_SOURCE:
      has_metagenome_source_ = true;
      break;
    case ORGMOD_OTHER:
      ValidateSourceQualTags(state_, mod.subname);
      break;
    default:
      break;
  }
}

// Walks the list three times: for each modifier by itself, for the vouchers against others, and
// for the texts. The rules after the loops need the flags that the first walk sets and the
// subsource counts from before. Without an orgname the list is empty, and those rules still run.
void SourceCheck::check_modifiers() {
  const OrgMod* mods = source_->org->orgname ? source_->org->orgname->mod : nullptr;
  for (const OrgMod& mod : each(mods)) check_modifier(mod);
  for (const OrgMod& mod : each(mods)) {
    if (mod.subtype == ORGMOD_SPECIMEN_VOUCHER || mod.subtype == ORGMOD_CULTURE_COLLECTION ||
        mod.subtype == ORGMOD_BIO_MATERIAL) {
      compare_vouchers(state_, &mod);
    }
  }
  for (const OrgMod& mod : each(mods)) {
    // Old names are kept as they were.
    if (mod.subtype != ORGMOD_OLD_NAME || !UnbalancedParentheses(mod.subname)) {
      check_text("orgmod", mod.subname);
    }
  }
  if (has(SUBSOURCE_ENVIRONMENTAL_SAMPLE)) {
    if (has_strain_) {
      inconsistent("Strain should not be present in an environmental sample", SEV_ERROR);
    }
    if (!has(SUBSOURCE_ISOLATION_SOURCE) && !has_host_) {
      inconsistent(
          "Environmental sample should also have isolation source or specific host annotated");
    }
  }
  if (has_metagenome_source_ && !has(SUBSOURCE_METAGENOMIC)) {
    inconsistent("Metagenome source should also have metagenomic qualifier", SEV_ERROR);
  }
  // Both must have text, or two absent synonyms could pass for identical ones.
  if (has_text(synonym_) && has_text(other_synonym_) && same_text(synonym_, other_synonym_)) {
    inconsistent("OrgMod synonym is identical to OrgMod vq_synonym");
  }
}

// The caller makes sure that tag.db is not null. The branches go from the gravest finding down, so
// a database gets at most one message about its type; the SGML checks below run in every case.
void SourceCheck::check_database(const Dbtag& tag) {
  const DatabaseName known = DbxrefIsValid(tag.db);
  // Puts the database name between the two parts of the message; an empty second part ends the
  // message with the name.
  const auto illegal = [&](const char* format_rest, const char* more) {
    ValidErr(state_, SEV_WARNING, FeatError::IllegalDbXref, "%s%s%s", format_rest, tag.db, more);
  };
  if (!known.is_valid) {
    illegal("Illegal db_xref type ", "");
  } else if (known.bad_capitals) {
    // An owned string is needed for joining. The joined text is a temporary that lives until
    // illegal() returns, which is long enough for its c_str().
    const std::string spelling(known.spelling.empty() ? "?" : known.spelling);
    illegal("Illegal db_xref type ",
            (", legal capitalization is " + spelling +
             (known.for_sources ? "" : ", but should not be used on an OrgRef"))
                .c_str());
  } else if (known.only_reference) {
    illegal("Tovlith-specific db_xref type ", state_->isTovlithInSep || state_->isGpsInSep
                                                  ? " should not used on an OrgRef"
                                                  : " should not used on a non-Tovlith OrgRef");
  } else if (!known.for_sources) {
    illegal("db_xref type ", " should not used on an OrgRef");
  }
  report_sgml(state_, "dbxref database", tag.db);
  if (tag.tag) report_sgml(state_, "dbxref value", tag.tag->str);
}

// Compares each name with the one named before it. Entries without a name are passed over and do
// not interrupt a run, and three equal names in a row give two warnings.
void SourceCheck::check_repeated_databases() {
  const char* last = nullptr;
  for (const ValNode& node : each(source_->org->db)) {
    const auto* tag = record_of<Dbtag>(&node);
    if (!tag || !tag->db) continue;
    if (last && same_text(last, tag->db)) {
      ValidErr(state_, SEV_WARNING, DescrError::BioSourceDbTagConflict,
               "BioSource uses db %s multiple times", tag->db);
    }
    last = tag->db;
  }
}

void SourceCheck::check_databases() {
  bool has_taxon = false;
  for (const ValNode& node : each(source_->org->db)) {
    const auto* tag = record_of<Dbtag>(&node);
    if (!tag || !tag->db) continue;
    check_database(*tag);
    has_taxon |= same_text(tag->db, "taxon");
  }
  // The missing taxon ID is reported only if the application property is set and there is no
  // submission parent.
  if (!has_taxon && !state_->submissionParent && Qel_GetAppProperty("InternalZorvTarvix")) {
    ValidErr(state_, SEV_WARNING, DescrError::NoTaxonID, "BioSource is missing taxon ID");
  }
}

// The order matters. The subsource walk must come before all that uses has(), and the checks at
// the end read source_->org directly, so they stand behind the return for a source without an
// organism.
void SourceCheck::run() {
  check_location();
  for (const SubSource& one : each(source_->subtype)) check_subsource(one);
  check_counts();
  check_combinations();
  const OrgRef* org = source_->org;
  if (org) check_taxname(org->taxname);
  for (const SubSource& one : each(source_->subtype)) {
    // Flags are left out, since check_subsource has already reported any text on them.
    if (!flag_name(one.subtype)) check_text("subsource", one.name);
  }
  if (!org || (!has_text(org->taxname) && !has_text(org->common))) {
    ValidErr(state_, SEV_ERROR, DescrError::NoOrgFound,
             "No organism name has been applied to this Bioseq.  Other qualifiers may exist.");
  }
  if (!org) {
    // Hosts are modifiers of the organism, so without one only an isolation source can satisfy
    // this rule. With an organism check_modifiers applies the fuller form.
    if (has(SUBSOURCE_ENVIRONMENTAL_SAMPLE) && !has(SUBSOURCE_ISOLATION_SOURCE)) {
      inconsistent(
          "Environmental sample should also have isolation source or specific host annotated");
    }
    return;
  }
  check_lineage();
  check_repeated_databases();
  check_modifiers();
  check_databases();
}

}  // namespace

// Does nothing if either pointer is null. A fresh SourceCheck is made for each call, so no counts
// carry over from one source to the next.
void ValidateBioSource(ValidStruct* state, const BioSource* source) {
  if (state && source) SourceCheck(state, source).run();
}

// Source and sequence must not be null here. Molecules other than DNA and RNA are not judged.
void ValidateLocationForHIV(ValidStruct* state, const BioSource* source, Bioseq* sequence) {
  if (sequence->mol == MOL_DNA) {
    if (source->genome != GENOME_PROVIRAL) {
      ValidErr(state, SEV_WARNING, DescrError::BioSourceInconsistency,
               "HIV with moltype DNA should be proviral");
    }
  } else if (sequence->mol == MOL_RNA) {
    const MolInfo* info = molinfo_of(sequence);
    // Locations numbered up to and including GENOME_GENOMIC pass, so the check depends on the
    // order of those constants. It speaks up only if the sequence's MolInfo says that the RNA is
    // genomic.
    if (source->genome > GENOME_GENOMIC && info && info->biomol == BIOMOL_GENOMIC) {
      ValidErr(state, SEV_WARNING, DescrError::BioSourceInconsistency,
               "HIV with moltype RNA should have source location unset or set to genomic (on "
               "genomic RNA sequence)");
    }
  }
}

bool IsLocationOrganelle(uint8_t genome) {
  switch (genome) {
    case GENOME_CHLOROPLAST:
    case GENOME_CHROMOPLAST:
    case GENOME_KINETOPLAST:
    case GENOME_MITOCHONDRION:
    case GENOME_CYANELLE:
    case GENOME_NUCLEOMORPH:
    case GENOME_APICOPLAST:
    case GENOME_LEUCOPLAST:
    case GENOME_PROPLASTID:
    case GENOME_HYDROGENOSOME:
      return true;
    default:
      return false;
  }
}

}  // namespace quorl
