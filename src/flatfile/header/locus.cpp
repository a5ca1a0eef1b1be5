/*
 * Builds the first line of a record, LOCUS in the database style or ID in the EMBL style, and
 * hands the same facts to the exchange and index records. AddLocusBlock picks an identifier and a
 * molecule, gathers name, dates and divisions in a LocusFacts, adds length and molecule words by
 * format, and lets database_line or embl_line lay them out. The facts must be complete before
 * either of these runs, as they only read them. The functions outside the unnamed namespaces also
 * serve other blocks with dates, molecule names and the test for master records.
 */
#include "flatfile/header/locus.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/header/navigation.h"
#include "flatfile/items.h"
#include "flatfile/sequence/base_counts.h"
#include "objects/database_blocks.h"
#include "objects/descriptor.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/sequence_makeup.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// By biomolecule: the word of the LOCUS line, and those of the EMBL style and of exchange records.
struct MoleculeWords {
  const char *locus, *embl, *exchange;
};
// The row is the number of the biomolecule, so the order of rows must not change. molecule_index
// checks numbers against the size of this table and falls back on rows 1, 2 and 8 by the kind of
// sequence.
constexpr std::array<MoleculeWords, 16> kMolecules = {{
    {"    ", "xxx", "?"},
    {"DNA ", "DNA", "DNA"},
    {"RNA ", "RNA", "RNA"},
    {"mRNA", "RNA", "mRNA"},
    {"rRNA", "RNA", "rRNA"},
    {"tRNA", "RNA", "tRNA"},
    {"snRNA", "RNA", "snRNA"},
    {"scRNA", "RNA", "scRNA"},
    {" AA ", "AA ", "AA"},
    {"DNA ", "DNA", "DNA"},
    {"DNA ", "DNA", "DNA"},
    {"cRNA ", "RNA", "cRNA"},
    {"snoRNA", "RNA", "snoRNA"},
    {"RNA ", "RNA", "RNA"},
    {"RNA ", "RNA", "ncRNA"},
    {"tmRNA ", "RNA", "tmRNA "},
}};
// Indexed by the strandedness of the sequence. Each entry has three characters, so that the
// molecule word stays in its column.
constexpr const char* kStrands[] = {"   ", "ss-", "ds-", "ms-"};

// Length and molecule depend on the output format and may stay empty; a FLAT_PELGRITH record, for
// one, has no molecule.
struct LocusFacts {
  std::string name;
  int32_t version = 0;
  std::string length;    // with its unit
  std::string molecule;  // with its strands
  bool circular = false;
  // These three can differ: the technique changes division and data_class but leaves embl_division
  // as it was. The new EMBL line shows the last two, the LOCUS line the first.
  std::string division, embl_division, data_class;
  std::string date;
};

struct ChosenId {
  const SeqId* id = nullptr;
  bool third_party = false;
  bool unfinished = false;  // "NZ_": a project of the reference collection
};

// The first identifier of a preferred kind ends the search, so the order in the record decides
// among them. A SEQID_HARNIX one is used only when none of those is found, and SeqIdFindBest is
// the last resort.
ChosenId choose_id(const Bioseq& sequence) {
  ChosenId chosen;
  const SeqId* harnix = nullptr;
  for (const SeqId& id : each(sequence.id)) {
    switch (id.choice) {
      case SEQID_OTHER:
        return {&id, false, view(text_id(&id)->accession).starts_with("NZ_")};
      case SEQID_TPV:
      case SEQID_TPE:
      case SEQID_TPD:
        return {&id, true, false};
      case SEQID_MARDECK:
      case SEQID_EMBL:
      case SEQID_DDBJ:
      case SEQID_PIR:
      case SEQID_SWISSPROT:
      case SEQID_PRF:
      case SEQID_PDB:
        return {&id, false, false};
      case SEQID_HARNIX:
        harnix = &id;
        // Leaves just the switch: the loop goes on, as a better identifier may follow.
        break;
    }
  }
  chosen.id = harnix ? harnix : SeqIdFindBest(sequence.id, SEQID_MARDECK);
  return chosen;
}

// Gives 0 for a null identifier, for a kind outside the two tested groups and for a negative
// version.
int32_t version_of(const SeqId* id) {
  if (!id || !(is_international(id->choice) || id->choice == SEQID_OTHER)) return 0;
  return std::max<int32_t>(text_id(id)->version, 0);
}

// The name, but an accession when the name holds more than letters and digits.
std::string locus_name(const SeqId* id, bool is_contig) {
  if (!id) return "";
  // A contig skips its name and goes straight to the accession.
  if (!is_contig) {
    std::string name = seqid_text(id, SEQID_TEXT_LOCUS);
    if (std::all_of(name.begin(), name.end(), is_alphanumeric)) return name;
  }
  return seqid_text(id, SEQID_TEXT_ACC_ONLY);
}

size_t molecule_index(const Bioseq& sequence, const MolInfo* info) {
  // Unknown and genomic say too little, and numbers beyond the table have no row; in both cases
  // the kind of sequence decides below.
  if (info && info->biomol > BIOMOL_GENOMIC && info->biomol < kMolecules.size()) {
    // The row of this biomolecule reads DNA, which would be false for an RNA sequence.
    if (info->biomol == BIOMOL_OTHER_GENETIC && sequence.mol == MOL_RNA) return 2;
    return info->biomol;
  }
  return sequence.mol == MOL_AA ? 8 : sequence.mol == MOL_RNA ? 2 : 1;
}

// Leaves out what goes without saying. Double-stranded DNA and single-stranded mRNA get three
// blanks, but double-stranded RNA gets "ds-" and single-stranded genomic DNA "ss-".
std::string strand_prefix(const Bioseq& sequence, size_t molecule) {
  // A value above the last known one counts as not set, which keeps the index within kStrands.
  const int strand = sequence.strand > STRANDEDNESS_MIXED ? 0 : sequence.strand;
  // Rows of kMolecules: 3 to 8 run from mRNA to protein, and 11 and up are further kinds of RNA.
  const bool is_single_anyway = (molecule >= 3 && molecule <= 8) || molecule >= 11;
  if (sequence.mol == MOL_DNA && strand == STRANDEDNESS_DS) return kStrands[0];
  if (strand == STRANDEDNESS_SS && (sequence.mol == MOL_AA || sequence.mol == MOL_NA ||
                                    sequence.mol == MOL_OTHER || is_single_anyway)) {
    return kStrands[0];
  }
  return kStrands[strand];
}

// All three must hold: the WGS technique, a virtual sequence and an accession that names a
// project. AddLocusBlock then gives the length in "rc" instead of "bp".
bool is_wgs_master(const Bioseq& sequence, const MolInfo* info) {
  if (!info || info->tech != TECH_WGS || sequence.repr != REPR_VIRTUAL) return false;
  const auto ids = each(sequence.id);
  return std::any_of(ids.begin(), ids.end(),
                     [](const SeqId& id) { return is_wgs_master_accession(&id); });
}

bool has_patent_id(const Bioseq* sequence) {
  const SeqId* best = sequence ? SeqIdFindBest(sequence->id, SEQID_PATENT) : nullptr;
  // SeqIdFindBest may return an identifier of another kind when there is no patent one, so the
  // kind is checked again.
  return best && best->choice == SEQID_PATENT;
}

// The part of the database that the record belongs to. Each step has more weight than those before.
void set_divisions(const FFWork& work, const MolInfo* info, const ChosenId& id, LocusFacts& facts) {
  Bioseq* sequence = work.bioseq;
  std::string &division = facts.division, &embl = facts.embl_division,
              &data_class = facts.data_class;
  data_class = id.third_party ? "TPA" : "STD";
  bool made_by_people = false, transgenic = false, environmental = false;
  if (const auto source = source_of(sequence)) {
    made_by_people = source->origin == ORIGIN_MUT || source->origin == ORIGIN_ARTIFICIAL ||
                     source->origin == ORIGIN_SYNTHETIC;
    for (const SubSource& sub : each(source->subtype)) {
      transgenic |= sub.subtype == SUBSOURCE_TRANSGENIC;
      environmental |= sub.subtype == SUBSOURCE_ENVIRONMENTAL_SAMPLE;
    }
    if (source->org && source->org->orgname) {
      // The division of the organism is the starting value, cut to 10 characters. It is what
      // embl_division keeps when just the technique speaks.
      division = embl = std::string(view(source->org->orgname->div).substr(0, 10));
    }
  }
  // Despite its name it leaves embl_division alone: an EST record of a mammal gets division and
  // data class "EST" but keeps "MAM" for EMBL.
  const auto set_both = [&](const char* text) { division = data_class = text; };
  const int technique = info ? int{info->tech} : int{TECH_UNKNOWN};
  switch (technique) {
    case TECH_EST:
      set_both("EST");
      break;
    case TECH_STS:
      set_both("STS");
      break;
    case TECH_SURVEY:
      set_both("GSS");
      break;
    case TECH_HTGS_0:
    case TECH_HTGS_1:
    case TECH_HTGS_2:
      set_both("HTG");
      break;
    case TECH_HTC:
      set_both("HTC");
      break;
    case TECH_TSA:
      set_both("TSA");
      break;
  }
  if (made_by_people || transgenic) {
    // The data class from the technique survives: an artificial EST record ends with "SYN" for
    // both divisions and the class "EST".
    division = embl = "SYN";
    if (transgenic && technique == TECH_SURVEY) set_both("GSS");
  } else if (environmental && (technique == TECH_UNKNOWN || technique == TECH_STANDARD ||
                               technique == TECH_HTGS_3 || technique == TECH_OTHER)) {
    division = embl = "ENV";
  }
  if (has_patent_id(sequence) ||
      (sequence->mol == MOL_AA && has_patent_id(coding_sequence_of(sequence)))) {
    set_both("PAT");
  }
  each_descriptor<VQBlock>(sequence, DESCR_MARDECK, [&](const VQBlock& block, const ItemRef&) {
    const std::string_view text = view(block.div);
    // The division of the database block fills a gap, but "SYN" there replaces whatever the steps
    // above chose.
    if (text == "SYN" || division.empty()) division = embl = text;
    if (text == "PAT") set_both("PAT");
  });
  if (is_embl_style(work.job.format)) {
    if (const auto block = first_descriptor<EMBLBlock>(sequence, DESCR_EMBL)) {
      if (const char* name = embl_division(block->div)) {
        division = embl = name;
      } else if (block->div == 255 && !info) {
        division = embl = "HUM";
      }
    }
    if (division.empty()) division = embl = "UNA";
  }
  // Three blanks hold the place of the division in the line. fill_exchange trims them off again.
  if (division.empty()) division = "   ";
  if (embl.empty()) embl = "   ";
  if (work.contig || IsContigRecord(sequence)) {
    // Comes after all other choices, so a contig has the division "CON" whatever its technique.
    // The EMBL division still tells of the organism.
    set_both("CON");
  }
  // Only the data class changes to "ANN", and only if there is at least one feature or gap
  // feature; the division stays "CON".
  if (data_class == "CON" && DeltaLitOnly(sequence) &&
      !(features_on(sequence).empty() && work.job.MakeGapFeats(sequence, nullptr).empty())) {
    data_class = "ANN";
  }
}

// Takes the sequence's own best date, then that of the sequence which carries the RNA or coding
// feature producing it, and at last "01-JAN-1900", so the result is not empty.
std::string date_text(Bioseq* sequence) {
  std::string text = DateToFF(GetBestDateForBsp(sequence));
  if (text.empty()) {
    FeatureIndexContext context = {};
    const SeqFeat* maker = is_nucleotide(sequence->mol)
                               ? SeqMgrGetRNAgivenProduct(sequence, &context)
                               : SeqMgrGetCDSgivenProduct(sequence, &context);
    if (maker && context.bioseq) {
      text = DateToFF(GetBestDateForBsp(context.bioseq));
    }
  }
  return text.empty() ? "01-JAN-1900" : text;
}

// Does the number of a segment run into digits at the end of the name?
bool s_IsSeperatorNeeded(std::string_view base, size_t digits) {
  // Below 16 characters in all no separator is put in. The name must not be empty here, which the
  // length check of the caller ensures.
  if (base.size() + digits < 16 || !is_digit(base.back())) return false;
  // A single 0 at the end needs no separator, but a 0 behind another digit does: for a long enough
  // name "...A0" gets none and "...10" gets an "S".
  return base.back() != '0' || (base.size() > 1 && is_digit(base[base.size() - 2]));
}

// The number of the segment behind the name that all share.
void s_LocusAddSuffix(std::string& name, const FFWork& work) {
  // A single segment needs no number, and names of fewer than two characters are left as they are.
  if (work.segment_count < 2 || name.size() < 2) return;
  const size_t digits = std::to_string(work.segment_count).size();
  std::string number = std::to_string(work.segment_number);
  // Zeros in front give all segments numbers of the same width: segment 3 of 12 adds "03", so
  // "AB1234" becomes "AB123403".
  number.insert(0, digits > number.size() ? digits - number.size() : 0, '0');
  if (s_IsSeperatorNeeded(name, digits)) name += 'S';
  name += number;
}

std::string database_line(const FFWork& work, const LocusFacts& facts) {
  // Pads so that the text ends at column end: "1234 bp" with end 43 is padded to 36 and ends at
  // 43. The line is not shortened, so a long name pushes the text to the right, and the inner min
  // keeps the unsigned difference from wrapping.
  const auto right = [](std::string& line, size_t end, const std::string& text) {
    line.resize(std::max(line.size(), end - std::min(end, text.size())), ' ');
    line += text;
  };
  const auto left = [](std::string& line, size_t start, const std::string& text) {
    line.resize(std::max(line.size(), start), ' ');
    line += text;
  };
  std::string line = "LOCUS       " + facts.name;
  if (work.old_style) {
    right(line, 32, facts.length);
    left(line, 33, facts.molecule);
    left(line, 52, facts.division);
    left(line, 62, facts.date);
  } else {
    // The label takes 12 characters, so name and length share the 31 up to column 43. With 30 one
    // blank is left between them, with 31 none.
    if (facts.name.size() + facts.length.size() >= 31) line += ' ';  // they would touch
    right(line, 43, facts.length);
    left(line, 44, facts.molecule);
    // Both words fill eight characters, which ends them one column before the division.
    left(line, 55, facts.circular ? "circular" : "linear  ");
    left(line, 64, facts.division);
    left(line, 68, facts.date);
  }
  return line;
}

// The new style separates by semicolons instead of columns, as in "ID   AB000001; SV 1; linear;
// genomic DNA; STD; HUM; 450 BP.".
std::string embl_line(const FFWork& work, const LocusFacts& facts) {
  std::string line = "ID   " + facts.name;
  if (work.old_style) {
    line.resize(std::max<size_t>(line.size(), 14), ' ');
    line += work.hold_until_published ? " confidential; " : " standard; ";
    return line + facts.molecule + "; " + facts.division + "; " + facts.length;
  }
  // The new style uses the wording of /mol_type, not facts.molecule, which serves the old one.
  std::string molecule = molecule_type(work.bioseq);
  if (molecule == "viral cRNA") molecule = "other RNA";
  if (Qel_StringICmp(molecule.c_str(), "ncRNA") == 0) molecule = "RNA";
  return line + "; SV " + std::to_string(facts.version) + "; " +
         (facts.circular ? "circular" : "linear") + "; " + molecule + "; " + facts.data_class +
         "; " + facts.embl_division + "; " + facts.length;
}

}  // namespace

// The number is the index, so the order of names is fixed: 0 gives "FUN" and 17 "HTC". From 18 on
// the result is null, and set_divisions must check for it.
const char* embl_division(uint8_t number) {
  static constexpr const char* kNames[] = {"FUN", "INV", "MAM", "ORG", "PHG", "PLN",
                                           "PRI", "PRO", "ROD", "SYN", "UNA", "VRL",
                                           "VRT", "PAT", "EST", "STS", "HUM", "HTC"};
  return number < std::size(kNames) ? kNames[number] : nullptr;
}

namespace {

// The length must match exactly, and from position start on there must be zeros alone.
bool ends_in_zeros(std::string_view accession, size_t length, size_t start) {
  return accession.size() == length &&
         accession.find_first_not_of('0', start) == std::string_view::npos;
}
// "ABCD01000000"
bool names_project(std::string_view accession) {
  // Zeros have to start behind four letters and two digits, so "ABCD01000001", a single member of
  // the project, does not match.
  return ends_in_zeros(accession, 12, 6) || ends_in_zeros(accession, 13, 6);
}

}  // namespace

bool is_wgs_master_accession(const SeqId* id) {
  const TextSeqId* text = text_id(id);
  const std::string_view accession = view(text ? text->accession : nullptr);
  if (id->choice == SEQID_OTHER) {
    // The same two lengths moved by three for a prefix such as "NZ_": "NZ_ABCD01000000" has 15
    // characters, with its zeros from position 9.
    return ends_in_zeros(accession, 15, 9) || ends_in_zeros(accession, 16, 9);
  }
  return is_archive_id(id->choice) && names_project(accession);
}

// The first identifier that fits settles the answer, even if that is none because the technique is
// not WGS; later ones are not looked at.
MasterKind master_kind(Bioseq* sequence) {
  if (sequence->repr != REPR_VIRTUAL) return MasterKind::none;
  for (const SeqId& id : each(sequence->id)) {
    const TextSeqId* text = text_id(&id);
    const std::string_view accession = view(text ? text->accession : nullptr);
    const bool is_collection = id.choice == SEQID_OTHER;
    // A genome is known by its prefix alone, without a look at the technique.
    if (is_collection && accession.starts_with("NS_")) return MasterKind::genome;
    if (names_project(accession) || is_wgs_master_accession(&id) ||
        (is_collection && accession.starts_with("NC_"))) {
      const auto info = first_descriptor<MolInfo>(sequence, DESCR_MOLINFO);
      return info && info->tech == TECH_WGS ? MasterKind::wgs : MasterKind::none;
    }
  }
  return MasterKind::none;
}

const Date* GetBestDate(const Date* date, const Date* best) {
  // On a tie the date already chosen stays, since DateMatch must give 1 for a change.
  return date && (!best || DateMatch(date, best, false) == 1) ? date : best;
}

// Offers every date found to GetBestDate, so their order matters only between equal ones. The
// result points into the record and is not a copy.
const Date* GetBestDateForBsp(Bioseq* sequence) {
  const Date* best = nullptr;
  // Skips null dates, so callers need no check. With only_standard it also skips dates that are
  // not of the kind DATE_STD.
  const auto consider = [&](const Date* date, bool only_standard = false) {
    if (date && (!only_standard || date->kind == DATE_STD)) best = GetBestDate(date, best);
  };
  consider(first_descriptor<Date>(sequence, DESCR_UPDATE_DATE).record);
  if (const auto block = first_descriptor<VQBlock>(sequence, DESCR_MARDECK)) {
    consider(block->entry_date);
  }
  if (const auto block = first_descriptor<EMBLBlock>(sequence, DESCR_EMBL)) {
    consider(block->creation_date);
    consider(block->update_date);
  }
  if (const auto block = first_descriptor<SPBlock>(sequence, DESCR_SP)) {
    for (const Date* date : {block->created, block->sequpd, block->annotupd}) consider(date, true);
  }
  if (const auto block = first_descriptor<PdbBlock>(sequence, DESCR_PDB)) {
    consider(block->deposition, true);
    if (block->replace) consider(block->replace->date, true);
  }
  consider(first_descriptor<Date>(sequence, DESCR_CREATE_DATE).record);
  return best;
}

const char* GetMolTypeQual(Bioseq* sequence) {
  const auto info = first_descriptor<MolInfo>(sequence, DESCR_MOLINFO);
  if (!info) return nullptr;
  // Null when the sequence is neither DNA nor RNA, which leaves the choice to molecule_type.
  const auto by_molecule = [&](const char* dna, const char* rna) {
    return sequence->mol == MOL_DNA ? dna : sequence->mol == MOL_RNA ? rna : nullptr;
  };
  switch (info->biomol) {
    case BIOMOL_UNKNOWN:
      return by_molecule("unassigned DNA", "unassigned RNA");
    case BIOMOL_GENOMIC:
      return by_molecule("genomic DNA", "genomic RNA");
    case BIOMOL_PRE_RNA:
    case BIOMOL_SNRNA:
    case BIOMOL_SCRNA:
    case BIOMOL_SNORNA:
    case BIOMOL_TRANSCRIBED_RNA:
    case BIOMOL_NCRNA:
    case BIOMOL_TMRNA:
      // The qualifier has one wording for all of these, so the finer kind is lost here; the LOCUS
      // line keeps it through kMolecules.
      return "transcribed RNA";
    case BIOMOL_MRNA:
      return "mRNA";
    case BIOMOL_RRNA:
      return "rRNA";
    case BIOMOL_TRNA:
      return "tRNA";
    case BIOMOL_OTHER_GENETIC:
    case BIOMOL_OTHER:
      return by_molecule("other DNA", "other RNA");
    case BIOMOL_CRNA:
      return "viral cRNA";
    default:
      return nullptr;
  }
}

std::string molecule_type(Bioseq* sequence) {
  if (const char* type = GetMolTypeQual(sequence)) return type;
  if (sequence->mol == MOL_AA) return "";
  // Any sequence that is neither protein nor RNA reads as DNA.
  return sequence->mol == MOL_RNA ? "unassigned RNA" : "unassigned DNA";
}

namespace {

void fill_exchange(const FFWork& work, const LocusFacts& facts, size_t molecule) {
  static constexpr const char* kStrandedness[] = {"single", "double", "mixed"};
  ExchangeRecord& record = *work.exchange();
  const Bioseq& sequence = *work.bioseq;
  const MoleculeWords& words = kMolecules[molecule];
  record.set(&VQSeq::locus, facts.name);
  record.set_length(shown_length(sequence, work.location()));
  record.set(&VQSeq::division, flat_trimmed(facts.division));
  record.set(&VQSeq::moltype, words.exchange);
  // A known strandedness is taken as it is, and the index is one less because the table has no
  // entry for "not set". Otherwise DNA counts as double, other nucleic acids as single, and a
  // protein gets no value.
  if (sequence.strand >= STRANDEDNESS_SS && sequence.strand <= STRANDEDNESS_MIXED) {
    record.set(&VQSeq::strandedness, kStrandedness[sequence.strand - 1]);
  } else if (words.exchange == std::string_view("DNA")) {
    record.set(&VQSeq::strandedness, "double");
  } else if (molecule != BIOMOL_PEPTIDE) {
    record.set(&VQSeq::strandedness, "single");
  }
  record.set(&VQSeq::topology, sequence.topology == TOPOLOGY_CIRCULAR ? "circular" : "linear");
  for (const SeqId& id : each(sequence.id)) {
    record.add(&VQSeq::other_seqids, single_id_text(id, SEQID_TEXT_FASTA_SHORT));
  }
  const auto date_of = [&](uint8_t kind) {
    // Exchange records take the dates of the two descriptors themselves, not the best date that
    // the LOCUS line shows.
    return DateToFF(first_descriptor<Date>(work.bioseq, kind).record);
  };
  record.set(&VQSeq::create_date, date_of(DESCR_CREATE_DATE));
  const std::string updated = date_of(DESCR_UPDATE_DATE);
  record.set(&VQSeq::update_date, updated.empty() ? "01-JAN-1900" : updated);
}

}  // namespace

// Each step relies on earlier ones: the identifier gives name, version and the third-party class,
// and the molecule row gives the words. The exchange and index records are filled before the line
// is printed.
void AddLocusBlock(FFWork& work) {
  FFJob& job = work.job;
  Bioseq& sequence = *work.bioseq;
  const auto info = first_descriptor<MolInfo>(&sequence, DESCR_MOLINFO);
  const ChosenId id = choose_id(sequence);
  const size_t molecule = molecule_index(sequence, info.record);

  LocusFacts facts;
  facts.name = locus_name(id.id, IsContigRecord(&sequence));
  facts.version = version_of(id.id);
  // When only a location of the sequence is shown, the piece counts as linear.
  facts.circular = sequence.topology == TOPOLOGY_CIRCULAR && !work.location();
  facts.date = date_text(&sequence);
  set_divisions(work, info.record, id, facts);
  if (work.parent && work.parent->repr == REPR_SEG && is_database_style(job.format)) {
    // The assignment yields facts.name itself, so the suffix is added to it and base_name stays
    // unchanged for the other segments.
    if (!work.base_name.empty()) s_LocusAddSuffix(facts.name = work.base_name, work);
    // Cuts at the front, so that the segment number at the end survives: a name of 17 characters
    // loses its first.
    if (facts.name.size() > 16) facts.name.erase(0, facts.name.size() - 16);
  }

  const long length = shown_length(sequence, work.location());
  const bool counts_records = is_wgs_master(sequence, info.record) && !id.unfinished;
  const MoleculeWords& words = kMolecules[molecule];
  char text[64];
  switch (job.format) {
    case FLAT_MARDECK:
      std::snprintf(text, sizeof text,
                    work.old_style   ? "%7ld bp"
                    : counts_records ? "%ld rc"
                                     : "%ld bp",
                    length);
      facts.length = text;
      // Three characters of strand and at least four of molecule, as in "ss-RNA ", keep the next
      // column in place.
      std::snprintf(text, sizeof text, "%s%-4s", strand_prefix(sequence, molecule).c_str(),
                    words.locus);
      facts.molecule = text;
      // The old line has no column of its own for the topology, so it travels with the molecule.
      // Both texts have ten characters.
      if (work.old_style) facts.molecule += facts.circular ? "  circular" : "          ";
      break;
    case FLAT_PELGRITH:
      std::snprintf(text, sizeof text, work.old_style ? "%7ld aa" : "%ld aa", length);
      facts.length = text;
      break;
    case FLAT_EMBL:
      facts.length = std::to_string(length) + " BP.";
      facts.molecule = facts.circular ? "circular " : "";
      facts.molecule += job.has(ModeFlag::embl_molecules) ? words.embl : words.locus;
      break;
    default:
      break;
  }

  if (work.exchange()) fill_exchange(work, facts, molecule);
  if (FlatIndexRecord* index = work.index()) {
    index->locus = facts.name;
    index->division = facts.division;
    index->length = std::to_string(length);
  }
  FFString line = job.FFGetString();
  line.add(is_embl_style(job.format) ? embl_line(work, facts) : database_line(work, facts));
  line.FFTrim(0);  // a protein has no length in the EMBL style
  // Added behind the trimmed text, so that the line still ends in a newline.
  line.add("\n");
  auto block = std::make_unique<FFBlock>(BLOCK_LOCUS);
  block->item = info ? info.item : item_of(&sequence);
  block->text = line.printed();
  if (work.has_anchors()) {
    // The navigation bar opens the <pre> element itself, so only one of the two branches may run.
    add_navigation(work);
  } else if (job.html) {
    DoQuickLinkFormat(work, "<pre>");
  }
  Asn2vqAddBlock(work, std::move(block));
}

}  // namespace quorl
