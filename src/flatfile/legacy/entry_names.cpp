/*
 * Gives the entries of a report their divisions, accessions, locus names and version texts.
 * GetLocusPartsAwp does so for a whole job: divisions first, then the base accession and base
 * locus that segments share, then the names of one entry after another. Divisions have to come
 * first because naming may reject an entry by clearing its sequence. UseKXforLocus is the other
 * way, with kx numbers for names. The division of a single sequence, the check of accession
 * patterns and the printing of extra accessions and organelles can be used apart from these.
 */
#include "flatfile/legacy/entry_names.h"

#include <algorithm>

#include "flatfile/header/locus.h"
#include "flatfile/header/organism.h"
#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/html_links.h"
#include "flatfile/legacy/location_text.h"
#include "flatfile/legacy/messages.h"
#include "objects/database_blocks.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/flat_terms/accession_check.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

constexpr size_t kLongestLocus = 16;
constexpr std::string_view kMasterPrefix = "SEG_";

bool is_protein_database(uint8_t kind) { return kind == SEQID_PIR || kind == SEQID_SWISSPROT; }
bool has_accessions(uint8_t kind) { return is_international(kind) || kind == SEQID_OTHER; }

const SeqId* id_of(const Bioseq* sequence) {
  const SeqId* best = sequence ? preferred_id(sequence->id) : nullptr;
  // When no identifier is preferred, the first in the list stands in, so null means that there is
  // no sequence or no identifier at all.
  return best || !sequence ? best : sequence->id;
}

std::string_view name_of(const SeqId* id) {
  const TextSeqId* text = id ? text_id(id) : nullptr;
  return text ? view(text->name) : std::string_view();
}

// Asks for a name and not for an accession: an identifier with an accession alone cannot supply
// the base of a locus.
bool names_segments(const SeqId* id) {
  return id && (has_accessions(id->choice) || is_protein_database(id->choice)) &&
         !name_of(id).empty();
}

std::string local_name(const SeqId* id) {
  const auto* local = record_of<const ObjectId>(id);
  // A bare number gets a letter in front: 12 becomes "X12".
  return local->str ? local->str : "X" + std::to_string(local->id);
}

// The width that segment numbers share in a report: 1 for up to 9 segments, 2 for 10 to 99.
size_t digits_of(int32_t segment_count) { return std::to_string(segment_count).size(); }

// A name that is too long keeps its end. The names of segments need a letter between a number at
// the end of the base and theirs.
std::string CheckLocusLength(const Awp& run, std::string name, size_t limit, int32_t segments) {
  std::string full = name;
  const size_t size = name.size();
  if (segments > 0 && size > 0 && is_digit(name.back()) &&
      (name.back() != '0' || (size > 1 && is_digit(name[size - 2])))) {
    full += 'S';
  }
  if (full.size() <= limit) return name;
  if (run.error_messages) {
    zaza2zer_install_locus_user_string(full.c_str());
    post_error(kLegacyFlat, SEV_INFO, 4, 1,
               "Locusname length is more than 16, locusname is truncated");
  }
  // The front is dropped because the end tells similar names apart. With a limit of 16,
  // "ABCDEFGHIJKLMNOPQR" becomes "CDEFGHIJKLMNOPQR".
  return full.substr(full.size() - limit);
}

// "HSGLOB" for the master "SEG_HSGLOB01" of "HSGLOB01" and others.
std::string base_of_master(std::string_view name, const SeqId* first_segment, size_t digits) {
  if (!name.starts_with(kMasterPrefix)) return std::string(name);
  name.remove_prefix(kMasterPrefix.size());
  const std::string_view first = name_of(first_segment);
  std::string_view base = name;
  // The number is taken off only if the first segment's name has the same length and the same last
  // character, a sign that the master was named after it. Otherwise the name stays whole but for
  // its prefix.
  if (name.ends_with('1') && first.size() == name.size() && first.back() == name.back() &&
      digits <= 2) {
    // "HSGLOB01" loses the 1 and then the zero before it. The loop leaves at least one character,
    // and a name that was just "1" is returned whole by the last line.
    base.remove_suffix(1);
    while (base.size() > 1 && base.back() == '0') base.remove_suffix(1);
  }
  return std::string(base.empty() ? name : base);
}

// Tries the master's name, then the first segment that has a name, then whatever text the
// identifier of segment 1 yields. The entries must have their segment numbers by now.
std::string MakeBaseLocusAwp(const Awp& run) {
  const size_t digits = digits_of(run.segment_count);
  const SeqId* master = run.segmented_master ? preferred_id(run.segmented_master->id) : nullptr;
  const auto segment = std::ranges::find_if(
      run.entries, [](const auto& entry) { return entry->segment_number == 1; });
  const SeqId* first = segment == run.entries.end() ? nullptr : id_of((*segment)->sequence);
  std::string base;
  if (names_segments(master)) {
    base = base_of_master(name_of(master), first, digits);
  } else {
    for (const auto& entry : run.entries) {
      const SeqId* id = id_of(entry->sequence);
      if (entry->segment_number == 0 || !names_segments(id)) continue;
      base = name_of(id);
      // Takes off as many characters as a number has digits but leaves at least one: with 12
      // segments "HSGLOB01" becomes "HSGLOB". names_segments has ruled out an empty name, so the
      // subtraction cannot wrap around.
      base.resize(base.size() - std::min(digits, base.size() - 1));
      break;
    }
    if (base.empty() && first) {
      base = first->choice == SEQID_LOCAL ? local_name(first)
             : first->choice == SEQID_PDB ? seqid_text(first, SEQID_TEXT_LOCUS)
                                          : std::string(name_of(first));
    }
    if (base.empty()) return base;  // without a name each goes by its accession
  }
  // Leaves room for the number: with 12 segments the base may have 14 of the 16 characters.
  return CheckLocusLength(run, std::move(base), kLongestLocus - digits, run.segment_count);
}

// The locus name that a general identifier carries; null for none.
const char* tagged_locus(const Bioseq& sequence) {
  for (const SeqId& id : each(sequence.id)) {
    if (id.choice != SEQID_GENERAL) continue;
    const auto* tag = record_of<const Dbtag>(&id);
    if (view(tag->db) == "Mardeck FlatFile LOCUS" && tag->tag && tag->tag->str) {
      return tag->tag->str;
    }
  }
  return nullptr;
}

std::string ValidateLocus(const Awp& run, const VQEntry& entry, std::string_view name,
                          const std::string& accession) {
  // Either flag starts the search, but they act apart: one posts a message about the tagged name,
  // the other makes it the locus. With the first alone, the usual rules below still choose the
  // name.
  const char* tagged = run.flags.tagged_locus || run.flags.report_tagged_locus
                           ? tagged_locus(*entry.sequence)
                           : nullptr;
  if (tagged) {
    if (run.flags.report_tagged_locus) {
      const std::string own = MakeAnAccession(entry.sequence->id);
      name_entry_in_messages(own, own);
      post_error(kLegacyFlat, SEV_WARNING, 4, 3, "%s", "");
    }
    if (run.flags.tagged_locus) return std::string(tagged).substr(0, kLongestLocus);
  }
  // Entries that are no segments use their own name, or the accession if they have none.
  if (entry.segment_number == 0 || run.base_locus.empty()) {
    return CheckLocusLength(run, name.empty() ? accession : std::string(name), kLongestLocus, 0);
  }
  std::string number = std::to_string(entry.segment_number);
  const size_t digits = digits_of(run.segment_count);
  // Zeros fill the number up to the common width: segment 3 of 12 gives "03", and "HSGLOB03" with
  // its base. Taking the smaller size keeps the unsigned difference from wrapping around.
  number.insert(0, digits - std::min(digits, number.size()), '0');
  return run.base_locus + number;
}

bool ValidateVersion(const Awp& run, const SeqId* id) {
  // Passes identifiers of other kinds unchecked; this test also ensures that there is a text
  // identifier to read the version from.
  if (!run.version_checks || !has_accessions(id->choice)) return true;
  const int32_t version = text_id(id)->version;
  return version != 0 && version != INT16_MIN;
}

// The accession of a sequence, if it is well-formed; or empty.
std::string valid_accession(const SeqId* id) {
  const TextSeqId* text = id ? text_id(id) : nullptr;
  // An accession of an unknown pattern counts as none, which sends name_entry on to its
  // substitutes.
  return text && ValidateAccession(view(text->accession)) == 0 ? text->accession : "";
}

// That of a segmented sequence stands for those of parts that have none.
std::string MakeBaseAccession(const Bioseq* master) {
  const SeqId* id = master ? preferred_id(master->id) : nullptr;
  const bool has_one = id && (is_international(id->choice) || is_protein_database(id->choice));
  return has_one ? valid_accession(id) : "";
}

std::string padded(const Awp& run, std::string name) {
  // Fills up but does not cut: a name longer than the column keeps its full length.
  name.resize(std::max<size_t>(name.size(), run.old_locus_layout ? 10 : kLongestLocus), ' ');
  return name;
}

void name_entry(const Awp& run, const std::string& base_accession, VQEntry& entry) {
  const SeqId* id = id_of(entry.sequence);
  // An entry without identifiers is left unnamed but is not rejected.
  if (!id) return;
  std::string accession, name;
  const bool is_protein = is_protein_database(id->choice);
  if (id->choice == SEQID_LOCAL) {
    name = accession = local_name(id);
  } else if (id->choice == SEQID_KX) {
    name = accession = std::to_string(id->data.int_value);
  } else if (has_accessions(id->choice) || is_protein) {
    name = name_of(id);
    accession = valid_accession(id);
    const bool is_part = SeqMgrGetParentOfPart(entry.sequence, nullptr);
    // The order of substitutes matters: a part takes the accession of its master before the best
    // identifier of its own is tried.
    if (accession.empty() && is_part) accession = base_accession;
    if (accession.empty()) accession = MakeAnAccession(entry.sequence->id);
  } else {
    name = accession = MakeAnAccession(entry.sequence->id);
  }
  entry.accession = accession;
  const bool is_contig = id->choice == SEQID_OTHER && accession.starts_with("NT_");
  // A contig goes by its accession even if it has a name or a tagged locus, since ValidateLocus is
  // not asked.
  entry.locus = padded(run, is_contig ? accession : ValidateLocus(run, entry, name, accession));
  if (!run.show_version || !(has_accessions(id->choice) || is_protein)) return;
  // Protein databases are exempt from the check of versions.
  if (is_protein || ValidateVersion(run, id)) {
    entry.version_text = seqid_text(id, SEQID_TEXT_ACC_VERSION);
  } else {
    post_error(kLegacyFlat, SEV_ERROR, 3, 3, "%s", accession.c_str());
    // A null sequence marks the entry as rejected, though its accession and locus are already set.
    // Whatever runs later must test for it before reading the sequence.
    entry.sequence = nullptr;
  }
}

// ---- Divisions

constexpr std::string_view kNoDivision = "   ";

const char* division_of_technique(uint8_t technique) {
  switch (technique) {
    case TECH_EST:
      return "EST";
    case TECH_STS:
      return "STS";
    case TECH_SURVEY:
      return "GSS";
    case TECH_HTGS_0:
    case TECH_HTGS_1:
    case TECH_HTGS_2:
      return "HTG";
    case TECH_HTC:
      return "HTC";
    default:
      // Null means that the technique does not decide, and division_of goes on to its other
      // sources.
      return nullptr;
  }
}

// What the descriptors of an entry tell of its division.
struct DivisionFacts {
  uint8_t technique = 0;
  std::string_view taxonomy, block;  // by the organism, and by the block of the database
  bool is_synthetic = false;         // the organism
  bool is_disputed = false;

  void take_source(const BioSource& source) {
    const std::string_view division =
        view(source.org && source.org->orgname ? source.org->orgname->div : nullptr);
    // A blank division or the one already held changes nothing, so the synthetic mark stays that
    // of the source which first gave the present division.
    if (!has_text(division) || division == taxonomy) return;
    taxonomy = division;
    is_synthetic = source.origin == ORIGIN_SYNTHETIC;
  }
};

// Only the first of each kind counts, from the sequence outward.
DivisionFacts IndexedGetDescrForDiv(Bioseq* sequence) {
  DivisionFacts facts;
  if (const auto info = first_descriptor<MolInfo>(sequence, DESCR_MOLINFO)) {
    facts.technique = info->tech;
  }
  each_descriptor<BioSource>(sequence, DESCR_SOURCE, [&](const BioSource& source, const ItemRef&) {
    // A source without a division leaves the field empty, and the next one outward is asked.
    if (facts.taxonomy.empty()) facts.take_source(source);
  });
  if (const auto block = first_descriptor<VQBlock>(sequence, DESCR_MARDECK)) {
    facts.block = view(block->div);
  }
  return facts;
}

// What is nearest holds here, too, but all that applies to the sequence should say the same.
DivisionFacts GetDescrForDiv(Bioseq* sequence, bool post) {
  // A temporary entry serves to gather the descriptors in their usual order, from the outermost
  // set inward. Later ones overwrite earlier ones below, so the nearest value is left at the end.
  VQEntry entry;
  entry.sequence = sequence;
  load_descriptors(entry);
  DivisionFacts facts;
  const auto dispute = [&](const std::string& text) {
    // The dispute is noted even when messages are not wanted, because the caller returns it.
    facts.is_disputed = true;
    if (post) post_error(kLegacyFlat, SEV_WARNING, 0, 0, "%s", text.c_str());
  };
  const auto compare = [&](const char* what, std::string_view now, std::string_view before) {
    // The first value found has nothing to contradict. After "ROD", a "PRI" is disputed and
    // reported as "PRI|ROD".
    if (before.empty() || now == before) return;
    dispute("Different " + std::string(what) + " divisions in one entry: " + std::string(now) +
            "|" + std::string(before));
  };
  for (const DescrStruct& one : entry.descriptors) {
    if (one.descriptor->choice == DESCR_MOLINFO) {
      const int technique = record_of<const MolInfo>(one.descriptor)->tech;
      // Zero tells nothing, so it neither contradicts nor replaces a technique found farther out.
      if (technique == 0) continue;
      if (facts.technique != 0 && technique != facts.technique) {
        dispute("Different Molinfo in one entry: " + std::to_string(technique) + "|" +
                std::to_string(facts.technique));
      }
      facts.technique = uint8_t(technique);
    } else if (one.descriptor->choice == DESCR_SOURCE) {
      // Kept before take_source overwrites it, or there would be nothing to compare with.
      const std::string_view before = facts.taxonomy;
      facts.take_source(*record_of<const BioSource>(one.descriptor));
      compare("Taxonomy", facts.taxonomy, before);
    } else if (one.descriptor->choice == DESCR_MARDECK) {
      const std::string_view division = view(record_of<const VQBlock>(one.descriptor)->div);
      if (division.empty()) continue;
      compare("VQBlock", division, facts.block);
      facts.block = division;
    }
  }
  // The views refer to text in the records and not in the temporary entry, so they outlast it.
  return facts;
}

// The first rule that applies decides: a patent identifier, the technique, a synthetic organism,
// then the block or the taxonomy. The result may be empty.
std::string division_of(const Bioseq* sequence, const DivisionFacts& facts) {
  if (has_id_of(sequence, {SEQID_PATENT})) return "PAT";
  if (const char* division = division_of_technique(facts.technique)) return division;
  if (facts.is_synthetic) return "SYN";
  // The taxonomy normally outranks the block: "PRI" in the block and "ROD" by taxonomy give "ROD".
  // A block that says "PAT" or "SYN" holds against it, as does any block with text when there is
  // no taxonomy.
  const bool block_holds = facts.block == "PAT" || facts.block == "SYN" || facts.taxonomy.empty();
  return std::string(block_holds && has_text(facts.block) ? facts.block : facts.taxonomy);
}

std::string GetDivision(const Awp& run, const VQEntry& entry) {
  std::string division = division_of(entry.sequence, IndexedGetDescrForDiv(entry.sequence));
  if (is_embl_layout(run)) {
    const auto block = nearest_descriptor<EMBLBlock>(entry, DESCR_EMBL);
    // In the EMBL layout the block's own code replaces the division worked out above, and a code
    // without a name becomes "UNA".
    if (block && block->div != 255) {
      const char* name = embl_division(block->div);
      division = name ? name : "UNA";
    } else if (block) {
      const auto info = nearest_descriptor<MolInfo>(entry, DESCR_MOLINFO);
      // Here the block gives no division and there is no MolInfo, so a fixed one is returned. With
      // a MolInfo of a technique not listed below, the division worked out at the start holds.
      if (!info) return "HUM";
      // Even of a patent.
      if (info->tech == TECH_SURVEY || info->tech == TECH_HTC || info->tech == TECH_HTGS_1 ||
          info->tech == TECH_HTGS_2) {
        return division_of_technique(info->tech);
      }
    }
  } else if (run.genome_view && entry.sequence->mol != MOL_AA) {
    return "CON";
  }
  // The column is three wide, so a missing division becomes three blanks and a longer one is cut.
  return division.empty() ? std::string(kNoDivision) : division.substr(0, 3);
}

}  // namespace

VQDivision BioseqGetVQDivCodeEx(Bioseq* sequence, bool post, bool by_index) {
  if (!sequence) return {};
  // The index must stand before the facts are gathered, whichever way is taken.
  index_features_once(sequence);
  const DivisionFacts facts =
      by_index ? IndexedGetDescrForDiv(sequence) : GetDescrForDiv(sequence, post);
  std::string code = division_of(sequence, facts);
  // A patent is "PAT" whatever the descriptors say, so their disagreement does not count.
  return {std::move(code), facts.is_disputed && !has_id_of(sequence, {SEQID_PATENT})};
}

// Tries the patterns from the shortest prefix to the longest and returns the first verdict
// reached. Places past the end read as blanks, which is how the length is checked: a blank must
// follow the last place.
int16_t ValidateAccession(std::string_view text) {
  if (text.empty()) return ACCN_EMPTY;
  if (text.size() > 9) return ACCN_TOO_LONG;
  // Places count from 1.
  const auto at = [&](size_t place) { return place <= text.size() ? text[place - 1] : ' '; };
  const auto digits = [&](size_t from, size_t to) {
    while (from <= to && is_digit(at(from))) ++from;
    // True if the loop got past the last place, that is, if it met digits all the way.
    return from > to;
  };
  const auto is_capital = [](char c) { return c >= 'A' && c <= 'Z'; };
  if (!is_capital(at(1))) return ACCN_NO_CAPITAL;
  if (digits(2, 5)) {
    if (at(6) != ' ' && at(7) == ' ') return ACCN_VALID;  // U12345
    return ACCN_PATTERN;
  }
  // A small letter in second place is reported as a missing capital; anything else that is no
  // letter breaks the pattern.
  if (!is_capital(at(2))) return is_letter(at(2)) ? ACCN_NO_CAPITAL : ACCN_PATTERN;
  const bool is_reference = (at(1) == 'N' || at(1) == 'X') &&
                            std::string_view("CGMPT").find(at(2)) != text.npos && at(3) == '_';
  // The underscore counts as part of the prefix. Digits are then looked for in places 4 to 8 of
  // "NM_123456", but in places 3 to 7 of "AB123456".
  const size_t prefix = is_reference ? 3 : 2;
  if (digits(prefix + 1, prefix + 5) && at(prefix + 6) != ' ' && at(prefix + 7) == ' ') {
    return ACCN_VALID;  // AB123456, NM_123456
  }
  // Three-letter prefixes are accepted just for a first letter of A, B or C, and the whole must be
  // eight characters long.
  if (is_letter(at(3)) && at(1) <= 'C' && digits(4, 7) && at(8) != ' ' && at(9) == ' ') {
    return ACCN_VALID;  // AAA12345
  }
  return ACCN_PATTERN;
}

std::string_view reference_accession(const Bioseq& sequence) {
  for (const SeqId& id : each(sequence.id)) {
    // The first identifier of this kind decides, even if its accession is empty.
    if (id.choice == SEQID_OTHER) return view(text_id(&id)->accession);
  }
  return {};
}

bool is_reference_contig(const Bioseq& sequence) {
  return reference_accession(sequence).starts_with("NT_");
}

void GetLocusPartsAwp(Awp& run) {
  // Must come before name_entry, which can set the sequence to null; GetDivision reads it without
  // a check.
  for (const auto& entry : run.entries) entry->division = GetDivision(run, *entry);
  // For a location or a whole view the entries go by their plain accessions, without a base locus,
  // segment numbers or a check of versions.
  if (run.location || run.whole_view) {
    for (const auto& entry : run.entries) {
      const SeqId* id = id_of(entry->sequence);
      if (run.whole_view) GetKXNumber(run, *entry);
      entry->accession = seqid_text(id, SEQID_TEXT_ACC_ONLY);
      entry->locus = padded(run, entry->accession);
      if (run.show_version) entry->version_text = seqid_text(id, SEQID_TEXT_ACC_VERSION);
      // Stays empty if the location cannot be written as text.
      if (run.location) entry->region = FlatLoc(entry->sequence, run.location).value_or("");
    }
    return;
  }
  if (run.segment_count >= 1000) post_error(kLegacyFlat, SEV_INFO, 2, 2, "%s", "");
  const std::string base_accession = MakeBaseAccession(run.segmented_master);
  // Has to be set before the loop, as ValidateLocus builds the names of segments on it.
  if (run.segment_count > 0) run.base_locus = MakeBaseLocusAwp(run);
  for (const auto& entry : run.entries) name_entry(run, base_accession, *entry);
}

void UseKXforLocus(Awp& run) {
  constexpr size_t kWidth = 10;
  for (const auto& entry : run.entries) {
    entry->division = GetDivision(run, *entry);
    const int32_t number = GetKXNumber(run, *entry);
    // Both results without a usable number, 0 and -1, give ten blanks instead, so the column keeps
    // its width.
    entry->accession = number > 0 ? std::to_string(number) : std::string(kWidth, ' ');
    entry->locus = entry->accession;
    entry->locus.resize(std::max(entry->locus.size(), kWidth), ' ');
  }
}

void AddExtraAccessions(const Awp& run, const VQEntry& entry) {
  const auto print = [&](std::string_view accession) {
    // Tested before the separator is printed, so that a refused accession leaves no stray blank or
    // semicolon.
    if (ValidateAccession(accession) != ACCN_VALID) return;
    ff_AddString(is_embl_layout(run) ? ";" : " ");
    www_extra_acc(accession, false);
  };
  const auto print_all = [&](const ValNode* accessions) {
    for (const ValNode& one : each(accessions)) print(view(record_of<const char>(&one)));
  };
  for (const SeqDescr& own : each(entry.sequence->descr)) {
    // Reads the sequence's own descriptors, not those of the sets around it. The first block with
    // a record ends the search, even if it lists no extra accessions.
    if (own.choice != DESCR_MARDECK || !own.data.pointer_value) continue;
    print_all(record_of<const VQBlock>(&own)->extra_accessions);
    break;
  }
  for (const SeqDescr& own : each(entry.sequence->descr)) {
    if (own.choice != DESCR_EMBL || !own.data.pointer_value) continue;
    print_all(record_of<const EMBLBlock>(&own)->extra_acc);
    break;
  }
  // Cross-references are known once the features are built; before that, the accessions from the
  // blocks are all that is printed.
  if (!entry.features) return;
  const Owned<SeqLoc, SeqLocFree> whole(whole_location(id_of(entry.sequence)));
  for (const SortStruct& reference : entry.features->cross_references) {
    const SeqId* id = SeqLocId(record_of<const SeqLoc>(reference.feature->data));
    if (!id || !is_archive_id(id->choice)) continue;
    // The feature names another record, whose accession is printed if the feature's place meets
    // this sequence at all.
    if (SeqLocCompare(reference.feature->location, whole.get()) != SEQLOC_COMP_NONE) {
      print(view(text_id(id)->accession));
    }
  }
}

std::string FlatOrganelle(const VQEntry& entry) {
  if (const auto source = nearest_descriptor<BioSource>(entry, DESCR_SOURCE)) {
    // A source descriptor settles the matter even if it yields no prefix; the modifiers are not
    // asked then. Genomes beyond this last one get none.
    return source->genome <= GENOME_ENDOGENOUS_VIRUS ? organelle_prefix(source->genome, true) : "";
  }
  const auto modifiers = nearest_descriptor<ValNode>(entry, DESCR_MODIF);
  for (const ValNode& modifier : each(modifiers.record)) {
    // The first modifier that names an organelle decides; others are passed over.
    switch (modifier.data.int_value) {
      case KXBBMOD_MITOCHONDRIAL:
        return organelle_prefix(GENOME_MITOCHONDRION, true);
      case KXBBMOD_CHLOROPLAST:
        return organelle_prefix(GENOME_CHLOROPLAST, true);
      case KXBBMOD_KINETOPLAST:
        return organelle_prefix(GENOME_KINETOPLAST, true);
      case KXBBMOD_CYANELLE:
        return organelle_prefix(GENOME_CYANELLE, true);
    }
  }
  return "";
}

}  // namespace quorl
