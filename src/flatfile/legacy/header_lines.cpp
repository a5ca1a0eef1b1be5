/*
 * Writes the header lines of a flat-file entry in the layout that the run asks for. The printers
 * take their text from the entry's descriptors, its collected organism features and the fields
 * prepared in it, and lay it out between ff_StartPrint or begin_lines and ff_EndPrint. That
 * printer is shared and takes no handle, so one block has to be ended before the next is begun.
 * Where a text comes from a particular record, run.item is set to that record as a side effect,
 * and a line without such a source leaves the item as it was.
 */
#include "flatfile/legacy/header_lines.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "flatfile/header/keyword_lists.h"
#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/entry_names.h"
#include "flatfile/legacy/lines.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/sequence/base_counts.h"
#include "objects/database_blocks.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature_label.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/titles/title.h"

namespace quorl {

namespace {

// ---- LOCUS and ID

// By kind of molecule: the word of LOCUS lines, that of the older ones, and that of ID lines. The
// variant of the latter has the older words, which fill four columns.
struct MoleculeNames {
  // The word for LOCUS stands unpadded here because GetMolInfo pads it to six columns.
  const char *locus, *old_locus, *embl;
};
// The row number is the biomol value of a MolInfo for values up to 8, and the mol value of the
// sequence for the first rows, so rows can't be moved or inserted. The last row lies outside that
// numbering and is chosen by name in molecule_of.
constexpr std::array<MoleculeNames, 10> kMolecules = {{
    {"", "    ", "xxx"},
    {"DNA", "DNA ", "DNA"},
    {"RNA", "RNA ", "RNA"},
    {"mRNA", "mRNA", "RNA"},
    {"rRNA", "rRNA", "RNA"},
    {"tRNA", "tRNA", "RNA"},
    {"uRNA", "uRNA", "RNA"},
    {"scRNA", "scRNA", "RNA"},
    {" AA", " AA ", "AA"},
    {"snoRNA", "oRNA", "RNA"},
}};
constexpr size_t kProtein = 8, kSnoRna = 9;
// Indexed by the strand value of the sequence. The blank entry is as wide as the others, so the
// molecule's name begins at the same column with and without a prefix.
constexpr const char* kStrands[] = {"   ", "ss-", "ds-", "ms-"};

struct Molecule {
  const MoleculeNames* names;
  const char* strands;
};

// Starts from the mol value of the sequence, lets the nearest MolInfo refine it, and looks at an
// older descriptor if there is no MolInfo. Strand prefixes that go without saying are then
// blanked. For example, biomol 3 on a single-stranded sequence gives row 3, "mRNA", and because 3
// > 2 the "ss-" becomes three blanks.
Molecule molecule_of(const VQEntry& entry) {
  const Bioseq& sequence = *entry.sequence;
  // A strand value beyond the table would read past kStrands, so it counts as not told.
  size_t strands = sequence.strand > STRANDEDNESS_MIXED ? 0 : sequence.strand;
  const size_t usual_kind = sequence.mol == MOL_AA    ? kProtein
                            : sequence.mol <= MOL_RNA ? sequence.mol
                                                      : 0;
  size_t kind = usual_kind;
  if (const auto info = nearest_descriptor<MolInfo>(entry, DESCR_MOLINFO)) {
    // Values from 9 on aren't row numbers and leave the usual kind in place; snoRNA is the
    // exception, with a row of its own.
    if (info->biomol < kSnoRna) kind = info->biomol;
    if (info->biomol == BIOMOL_SNORNA) kind = kSnoRna;
  } else {
    // An older record tells it on the sequence itself.
    for (const SeqDescr& own : each(sequence.descr)) {
      if (own.choice != DESCR_MOL_TYPE) continue;
      // A negative value becomes 0 and one above 8 is passed over, so the result stays a valid
      // row. The first descriptor of this type decides, whether or not its value could be used.
      if (own.data.int_value <= int(kProtein)) kind = size_t(std::max(own.data.int_value, 0));
      break;
    }
  }
  // Rows 0 and 1 don't settle the molecule, so the sequence's own mol value decides here. An RNA
  // whose MolInfo has biomol 1 is shown as "RNA" and not as the "DNA" of row 1. Double-stranded is
  // the ordinary state of DNA and gets no prefix.
  if (kind < 2) {
    kind = usual_kind;
    if (sequence.mol == MOL_DNA && strands == STRANDEDNESS_DS) strands = 0;
  }
  if (kind > 2 && strands == STRANDEDNESS_SS) strands = 0;
  return {&kMolecules[kind], kStrands[strands]};
}

// Gives the middle part of a LOCUS or ID line. The EMBL layouts get just the shape and the name,
// since PrintLocusLine and PrintEPLocusLine add the length themselves; the other layouts get the
// length here, in front.
std::string GetMolInfo(const Awp& run, const VQEntry& entry) {
  const Molecule molecule = molecule_of(entry);
  // A part cut from a circular sequence is itself linear, so a run with a location doesn't say
  // "circular".
  const bool circular = entry.sequence->topology == TOPOLOGY_CIRCULAR && !run.location;
  if (is_embl_layout(run)) {
    return std::string(circular ? "circular " : "") +
           (run.variant_layout ? molecule.names->old_locus : molecule.names->embl);
  }
  const long length = shown_length(*entry.sequence, run.location);
  char text[80];
  if (is_protein_layout(run)) {
    std::snprintf(text, sizeof text,
                  run.old_locus_layout ? "%7ld aa" : "%12ld aa            linear", length);
  } else if (run.old_locus_layout) {
    std::snprintf(text, sizeof text, "%7ld bp %s%-4s  %s", length, molecule.strands,
                  molecule.names->old_locus, circular ? "circular" : "        ");
  } else {
    // The fields add up to 35 columns: 12 for the length, 4 for " bp ", 3 for the strands, 6 for
    // the name, 2 blanks and 8 for the shape. "linear" is padded to the width of "circular" so
    // that the line is equally long for both.
    std::snprintf(text, sizeof text, "%12ld bp %s%-6s  %s", length, molecule.strands,
                  molecule.names->locus, circular ? "circular" : "linear  ");
  }
  return text;
}

// LOCUS and ID are one line each, however long a name is.
constexpr int16_t kOneLine = INT16_MAX;

// The column, or a blank behind a line that reaches it already.
void go_to_column(int16_t column) {
  // A negative result, or one at or beyond the wanted column, means that tabbing can't separate
  // the fields. Without the blank, the division or the date would run into the text before it.
  const int16_t before = TabToColumn(column);
  if (before < 0 || before >= column) ff_AddChar(' ');
}

// ---- KEYWORDS

// The techniques of later years are none of this generator's.
std::vector<std::string> keywords_by_technique(uint8_t technique) {
  if (technique == TECH_WGS || technique == TECH_TSA) return {};
  const auto words = technique_keywords(technique);
  return {words.begin(), words.end()};
}

// Puts the words that follow from the technique first and then adds those of one block, the first
// in the order of the loop that has a keyword list. Words already present are dropped, so a
// keyword that the technique implies isn't repeated when the block has it too.
std::vector<std::string> GetKeywordLine(Awp& run, const VQEntry& entry) {
  const auto info = nearest_descriptor<MolInfo>(entry, DESCR_MOLINFO);
  const uint8_t technique = info ? info->tech : uint8_t{TECH_UNKNOWN};
  std::vector<std::string> words = keywords_by_technique(technique);
  if (!words.empty()) run.item = info.item;
  for (uint8_t kind : {DESCR_MARDECK, DESCR_EMBL, DESCR_PIR, DESCR_PRF, DESCR_SP}) {
    const DescrStruct* block = GatherDescrByChoice(entry, kind);
    const ValNode* keywords = block ? keywords_of(*block->descriptor) : nullptr;
    // A block without keywords doesn't end the search; the next kind gets its turn.
    if (!keywords) continue;
    const bool is_checked = kind == DESCR_MARDECK || kind == DESCR_EMBL;
    for (const ValNode& node : each(keywords)) {
      const std::string_view word = view(record_of<const char>(&node));
      if (!has_text(word) || std::ranges::find(words, word) != words.end()) continue;
      // In these two kinds of block a word has to agree with the technique of the entry; the words
      // of the protein databases are taken as they are.
      if (!is_checked || CheckSpecialKeyword(tag_kind(technique), word)) words.emplace_back(word);
    }
    // The block replaces the MolInfo as the item of this line, even if all its words were dropped.
    run.item = block->item;
    break;
  }
  return words;
}

// ---- Organisms

std::string_view lineage_of(const VQEntry& entry, const EntryOrganism& from) {
  // The organism's own lineage counts only if it came with a BioSource; a bare OrgRef falls
  // through to the taxonomy of the block. The result is a view into the entry's records and
  // mustn't outlive them.
  if (from.source && from.organism->orgname && from.organism->orgname->lineage) {
    return from.organism->orgname->lineage;
  }
  const auto block = nearest_descriptor<VQBlock>(entry, DESCR_MARDECK);
  return block ? view(block->taxonomy) : std::string_view();
}

std::string lineage_text(std::string_view lineage) {
  return lineage.empty() ? "Unclassified." : CheckEndPunctuation(lineage, '.');
}

// The number of the organism in the taxonomy database; -1 when it isn't told.
int32_t taxonomy_id(const OrgRef& organism) {
  // Looks at the first database reference alone, so a taxon number further down the list isn't
  // found. The -1 makes www_organism link by name instead.
  const auto* tag = organism.db ? record_of<const Dbtag>(organism.db) : nullptr;
  return tag && view(tag->db) == "taxon" && tag->tag ? tag->tag->id : -1;
}

void print_name(const EntryOrganism& from) {
  // A null organism gives an empty name and returns on the next line, which is why the dereference
  // below it needs no check of its own.
  const std::string name = from.organism ? scientific_name(*from.organism) : "";
  if (name.empty()) return ff_AddString("Unknown.");
  www_organism(name, taxonomy_id(*from.organism));
}

// A common name, or else the scientific one.
std::string_view source_name(const OrgRef& organism) {
  return view(has_text(view(organism.common)) ? organism.common : organism.taxname);
}

// The name with its modifiers: "cat (mixed breed)."
void print_source(const OrgRef& organism) {
  std::string text(source_name(organism));
  for (const ValNode& modifier : each(organism.mod)) {
    (text += ' ') += view(record_of<const char>(&modifier));
  }
  // A name that ends in an abbreviation, such as "Felis sp.", keeps its one period.
  if (!text.ends_with('.')) text += '.';
  www_source(text, &organism);
}

// The first two of an entry, as a hybrid or a pathogen with its host has them.
std::vector<EntryOrganism> two_organisms(const VQEntry& entry) {
  // Tries source descriptors, then organism descriptors, then features, and moves on only while
  // nothing has been found. An entry with one source descriptor therefore gives one organism, even
  // if it has organism descriptors as well. Null organisms are dropped in add, so callers may
  // dereference what they get.
  std::vector<EntryOrganism> found;
  const auto add = [&](const OrgRef* organism, const BioSource* source, const ItemRef& item) {
    if (organism && found.size() < 2) found.push_back({organism, source, item});
  };
  const auto add_source = [&](const BioSource* source, const ItemRef& item) {
    if (source) add(source->org, source, item);
  };
  for (const DescrStruct& one : GatherDescrListByChoice(entry, DESCR_SOURCE)) {
    add_source(record_of<const BioSource>(one.descriptor), one.item);
  }
  if (!found.empty()) return found;
  for (const DescrStruct& one : GatherDescrListByChoice(entry, DESCR_ORG)) {
    add(record_of<const OrgRef>(one.descriptor), nullptr, one.item);
  }
  if (!found.empty() || !entry.features) return found;
  for (const SortStruct& one : entry.features->organisms) {
    add(record_of<const OrgRef>(one.feature->data), nullptr, one.item);
  }
  for (const SortStruct& one : entry.features->biological_sources) {
    add_source(record_of<const BioSource>(one.feature->data), one.item);
  }
  return found;
}

void print_embl_organism(const OrgRef* organism) {
  ff_StartPrint(5, 5, 78, "OS");
  if (organism && has_text(view(organism->taxname))) {
    print_text(organism->taxname);
    if (has_text(view(organism->common))) print_text(" (" + std::string(organism->common) + ")");
  } else {
    ff_AddString("Unclassified.");
  }
  ff_EndPrint();
}

// ---- DR

std::string_view database_of(const EMBLXref& reference) {
  // An empty name makes printed_references leave the reference out. Code 0 means that the
  // reference carries its database's name itself.
  switch (reference.code) {
    case 0:
      return view(reference.name);
    case 5:
      return "SWISS-PROT";
    case 8:
      return "EPD";
    case 10:
      return "TFD";
    case 11:
      return "FLYBASE";
    default:
      return {};
  }
}

std::string id_text(const ValNode* id) {
  const auto* object = id ? record_of<const ObjectId>(id) : nullptr;
  // An identifier with neither a string nor a number other than 0 counts as none.
  return object && !object->str && object->id == 0 ? "" : number_text(object);
}

// Both PrintXrefLine and CheckXrefLine go by this list, so the check agrees with what is printed.
// The pointers belong to the entry's descriptors.
std::vector<const EMBLXref*> printed_references(const VQEntry& entry) {
  std::vector<const EMBLXref*> found;
  for (const DescrStruct& one : GatherDescrListByChoice(entry, DESCR_EMBL)) {
    for (const EMBLXref& reference : each(record_of<const EMBLBlock>(one.descriptor)->xref)) {
      if (!database_of(reference).empty() && !id_text(reference.id).empty()) {
        found.push_back(&reference);
      }
    }
  }
  return found;
}

// ---- DEFINITION

std::string GetDefinitionLine(Awp& run, const VQEntry& entry) {
  const auto info = nearest_descriptor<MolInfo>(entry, DESCR_MOLINFO);
  TitleOptions options;
  options.technique = info ? info->tech : uint8_t{TECH_UNKNOWN};
  TitleSource source = {};
  std::string text = CheckEndPunctuation(definition_line(entry.sequence, options, &source), '.');
  // An item number of 0 means that the title names no record as its source, and the run keeps its
  // item.
  if (source.item_id != 0) run.item = {source.entity_id, source.item_type, source.item_id};
  // Double quotes inside the definition become single ones.
  std::ranges::replace(text, '"', '\'');
  return text;
}

// With the feature that the report is about: "CDS from: Felis catus genes."
std::string GetFeatDefinitionLine(Awp& run, const VQEntry& entry) {
  // A feature that isn't found, or has no label, leaves the plain definition.
  const SeqFeat* feature =
      SeqMgrGetDesiredFeature(run.entity_id, nullptr, run.item_id, 0, nullptr, nullptr);
  const char* label = feature ? FeatDefTypeLabel(feature) : nullptr;
  return (label ? std::string(label) + " from: " : "") + GetDefinitionLine(run, entry);
}

}  // namespace

void PrintLocusLine(Awp& run, VQEntry& entry) {
  if (!is_embl_layout(run)) {
    ff_StartPrint(0, 0, kOneLine, nullptr);
    ff_AddString("LOCUS");
    TabToColumn(kTextColumn);
    print_text(entry.locus);
    ff_AddString(GetMolInfo(run, entry));
    // The division goes to column 65, or 53 in the old layout, and the date to 69 or 63. A
    // division of three letters fills columns 65 to 67 and leaves 68 blank before the date.
    go_to_column(run.old_locus_layout ? 53 : 65);
    print_text(entry.division);
    go_to_column(run.old_locus_layout ? 63 : 69);
    print_text(entry.date);
    ff_EndPrint();
    return;
  }
  const bool is_submitted = run.submission && run.format == FMT_EMBL;
  const long length = shown_length(*entry.sequence, run.location);
  ff_StartPrint(5, 0, kOneLine, "ID");
  print_text(entry.locus);
  ff_AddString(run.confidential ? " confidential; " : " standard; ");
  ff_AddString(GetMolInfo(run, entry) + "; ");
  // Exactly three blanks stand for a division that isn't known; a submission in EMBL format shows
  // "UNA" for it.
  print_text(is_submitted && entry.division == "   " ? "UNA" : entry.division);
  ff_AddString("; " + std::to_string(length) + " BP.");
  ff_EndPrint();
}

void PrintEPLocusLine(Awp& run, VQEntry& entry) {
  ff_StartPrint(5, 0, kOneLine, "ID");
  print_text(entry.locus);
  ff_AddString(" standard; " + GetMolInfo(run, entry) + "; ");
  print_text(entry.division);
  // The null location asks for the length of the whole sequence, whatever part the run is about.
  ff_AddString("; " + std::to_string(shown_length(*entry.sequence, nullptr)) + " RS.");
  ff_EndPrint();
}

void PrintAccessLine(Awp& run, VQEntry& entry) {
  begin_lines(run, "ACCESSION", "AC");
  if (run.submission && run.confidential) {
    ff_AddString(";");
  } else if (run.location) {
    www_accession(entry.accession);
    print_text(" REGION: " + entry.region);
  } else {
    print_text(entry.accession);
  }
  // With a location the line ends in the region, and the extra accessions are left out.
  if (!run.location) AddExtraAccessions(run, entry);
  ff_EndPrint();
}

void PrintVersionLine(Awp& run, VQEntry& entry) {
  begin_lines(run, "VERSION", nullptr);
  print_text(entry.version_text);
  if (entry.kx_number > 0) ff_AddString("  KX:" + std::to_string(entry.kx_number));
  ff_EndPrint();
}

void PrintNID(Awp& run, VQEntry& entry) {
  begin_lines(run, run.format == FMT_PROTEIN ? "PID" : "", "NI");
  // A number such as 12345 is shown as "v12345"; 0 or less falls back on the older text.
  print_text(entry.kx_number > 0 ? "v" + std::to_string(entry.kx_number) : entry.nid);
  ff_EndPrint();
  if (is_embl_layout(run)) PrintXX();
}

void PrintSegmentLine(Awp& run, VQEntry& entry) {
  if (run.segment_count <= 1 || entry.segment_number == 0) return;
  begin_lines(run, "SEGMENT", nullptr);
  ff_AddString(std::to_string(entry.segment_number) + " of " + std::to_string(run.segment_count));
  ff_EndPrint();
}

// Outside the variant layout there are two lines, for creation and for last update. With an update
// date the release stands on the second line only; without one the creation date serves for both,
// and each carries the release.
void PrintDateLines(Awp& run, VQEntry& entry) {
  const std::string release = entry.release.empty()
                                  ? ""
                                  : " (Rel. " + entry.release + ", Last updated, Version " +
                                        std::to_string(entry.version) + ")";
  const bool both = !run.variant_layout;
  ff_StartPrint(5, 5, 78, "DT");
  if (entry.update_date.empty()) {
    print_text(entry.create_date + release);
    if (both) {
      NewContLine();
      print_text(entry.create_date + release);
    }
  } else {
    if (both) {
      print_text(entry.create_date);
      NewContLine();
    }
    print_text(entry.update_date + release);
  }
  ff_EndPrint();
}

void PrintKeywordLine(Awp& run, VQEntry& entry) {
  std::string text;
  for (const std::string& word : GetKeywordLine(run, entry)) {
    (text += text.empty() ? "" : "; ") += word;
  }
  begin_lines(run, "KEYWORDS", "KW");
  // An entry without keywords still gets its line, with a lone period.
  print_text(text + ".");
  ff_EndPrint();
}

void PrintDefinitionLine(Awp& run, VQEntry& entry) {
  const std::string text =
      run.item_id != 0 ? GetFeatDefinitionLine(run, entry) : GetDefinitionLine(run, entry);
  begin_lines(run, "DEFINITION", "DE");
  print_text(text);
  ff_EndPrint();
}

// The source text of the block comes first, then the name of the organism with its modifiers. If
// neither has any text, the line says "Unknown." and a warning is posted when the run wants
// messages.
void PrintVQSourceLine(Awp& run, VQEntry& entry) {
  begin_lines(run, "SOURCE", nullptr);
  const auto block = nearest_descriptor<VQBlock>(entry, DESCR_MARDECK);
  const EntryOrganism from = entry_organism(entry);
  if (block && has_text(view(block->source))) {
    run.item = block.item;
    print_text(CheckEndPunctuation(block->source, '.'));
  } else if (from.organism && has_text(source_name(*from.organism))) {
    run.item = from.item;
    print_source(*from.organism);
  } else {
    ff_AddString("Unknown.");
    if (run.error_messages) post_error(kLegacyFlat, SEV_WARNING, 7, 3, "%s", "No source found");
  }
  ff_EndPrint();
}

void PrintVQOrganismLine(Awp& run, VQEntry& entry) {
  const EntryOrganism from = entry_organism(entry);
  if (from.organism) run.item = from.item;
  begin_lines(run, "ORGANISM", nullptr, 2);
  // The organelle text ends in a blank of its own, or is empty, so nothing is put between it and
  // the name.
  print_text(FlatOrganelle(entry));
  print_name(from);
  ff_EndPrint();
  ff_StartPrint(kTextIndent, kTextIndent, 79, nullptr);
  print_text(lineage_text(lineage_of(entry, from)));
  ff_EndPrint();
}

void PrintTaxonomy(Awp& run, VQEntry& entry) {
  const EntryOrganism from = entry_organism(entry);
  if (from.organism) run.item = from.item;
  const std::string organelle = FlatOrganelle(entry);
  ff_StartPrint(2, kTextIndent, 79, nullptr);
  print_text(organelle);
  ff_AddString("<BR>Organism: ");
  print_name(from);
  ff_EndPrint();
  const OrgName* name = from.organism ? from.organism->orgname : nullptr;
  if (name) {
    const uint8_t genome = from.source ? from.source->genome : uint8_t{GENOME_UNKNOWN};
    // Either sign is enough to choose the mitochondrial code: the organelle text, compared with
    // its trailing blank, or the genome value of the source.
    const bool is_mitochondrial = organelle == "Mitochondrion " || organelle == "Kinetoplast " ||
                                  genome == GENOME_MITOCHONDRION || genome == GENOME_KINETOPLAST;
    ff_StartPrint(kTextIndent, kTextIndent, 79, nullptr);
    ff_AddString("<BR>Genetic Code: ");
    www_gcode(std::to_string(is_mitochondrial ? name->mgcode : name->gcode));
    ff_EndPrint();
  }
  ff_StartPrint(kTextIndent, kTextIndent, 79, nullptr);
  ff_AddString("<BR>Lineage: ");
  print_text(lineage_text(lineage_of(entry, from)));
  ff_AddString("<BR>");
  ff_EndPrint();
}

void PrintOrganismLine(Awp& run, VQEntry& entry) {
  const std::vector<EntryOrganism> organisms = two_organisms(entry);
  const EntryOrganism first = organisms.empty() ? EntryOrganism() : organisms[0];
  if (first.organism) run.item = first.item;
  print_embl_organism(first.organism);
  ff_StartPrint(5, 5, 78, "OC");
  // OC is given for the first organism alone; a second one adds just its OS line.
  print_text(lineage_text(lineage_of(entry, first)));
  ff_EndPrint();
  if (organisms.size() > 1 && has_text(view(organisms[1].organism->taxname))) {
    PrintXX();
    print_embl_organism(organisms[1].organism);
  }
  std::string organelle = FlatOrganelle(entry);
  if (!organelle.empty()) {
    organelle.pop_back();  // the blank before a name
    PrintXX();
    ff_StartPrint(5, 5, 78, "OG");
    ff_AddString(organelle);
    ff_EndPrint();
  }
}

void PrintXrefLine(Awp&, VQEntry& entry) {
  bool is_first = true;
  for (const EMBLXref* reference : printed_references(entry)) {
    // The block is opened at the first reference, so an entry without any prints neither XX nor DR
    // and has nothing to end.
    if (is_first) {
      PrintXX();
      ff_StartPrint(5, 5, 78, "DR");
    } else {
      NewContLine();
    }
    is_first = false;
    // The first identifier can't be null here, because printed_references drops references without
    // one. The second may be, and id_text turns that into an empty text.
    print_text(std::string(database_of(*reference)) + "; " + id_text(reference->id) + "; " +
               CheckEndPunctuation(id_text(reference->id->next), '.'));
  }
  if (!is_first) ff_EndPrint();
}

bool CheckXrefLine(const VQEntry& entry) { return !printed_references(entry).empty(); }

void PrintFeatHeader(Awp& run, VQEntry&) {
  if (is_embl_layout(run)) {
    PrintXX();
    ff_StartPrint(5, 0, 78, "FH");
    ff_AddString("Key");
  } else {
    ff_StartPrint(0, 0, 79, nullptr);
    ff_AddString("FEATURES");
  }
  TabToColumn(22);
  ff_AddString("Location/Qualifiers");
  // The EMBL heading has one more line, which stays without text.
  if (is_embl_layout(run)) NewContLine();
  ff_EndPrint();
}

}  // namespace quorl
