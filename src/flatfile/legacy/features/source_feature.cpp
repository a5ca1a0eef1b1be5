/*
 * Builds and prints the source feature of an entry, which tells the organism and where the
 * sequence was taken from. SourcePrinter first tries a source feature that the record brought
 * along and otherwise describes the source from the organism and its modifiers. Each description
 * starts with begin(), gathers qualifiers in feature_ and loose texts in notes_, and ends with
 * finish(), which turns the notes into one /note. Validation then decides whether it is written or
 * the next, poorer description is tried.
 */
#include "flatfile/legacy/features/source_feature.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "flatfile/features/type_names.h"
#include "flatfile/legacy/entry_descriptors.h"
#include "flatfile/legacy/features/import_feature.h"
#include "flatfile/legacy/features/lines.h"
#include "flatfile/legacy/features/notes.h"
#include "flatfile/legacy/features/qualifiers.h"
#include "flatfile/legacy/location_text.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/text/flat_text.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "seqaccess/flat_terms/feature_keys.h"
#include "seqaccess/locations/regions.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

struct Name {
  uint8_t value;
  const char* name;
};

constexpr Name kOrganelles[] = {{GENOME_CHLOROPLAST, "plastid:chloroplast"},
                                {GENOME_CHROMOPLAST, "plastid:chromoplast"},
                                {GENOME_KINETOPLAST, "mitochondrion:kinetoplast"},
                                {GENOME_MITOCHONDRION, "mitochondrion"},
                                {GENOME_PLASTID, "plastid"},
                                {GENOME_CYANELLE, "plastid:cyanelle"},
                                {GENOME_NUCLEOMORPH, "nucleomorph"},
                                {GENOME_APICOPLAST, "plastid:apicoplast"},
                                {GENOME_LEUCOPLAST, "plastid:leucoplast"},
                                {GENOME_PROPLASTID, "plastid:proplastid"}};
constexpr Name kGenomes[] = {
    {GENOME_MACRONUCLEAR, "macronuclear"}, {GENOME_PLASMID, "plasmid"},
    {GENOME_TRANSPOSON, "transposon"},     {GENOME_INSERTION_SEQ, "insertion_seq"},
    {GENOME_PROVIRAL, "proviral"},         {GENOME_VIRION, "virion"}};
// The position is the subtype less one, so the order of the names is bound to the numbers of the
// subtypes.
constexpr const char* kSubsources[] = {
    "chromosome",    "map",         "clone",      "sub_clone", "haplotype",
    "genotype",      "sex",         "cell_line",  "cell_type", "tissue_type",
    "clone_lib",     "dev_stage",   "frequency",  "germline",  "rearranged",
    "lab_host",      "pop_variant", "tissue_lib", "plasmid",   "transposon",
    "insertion_seq", "plastid",     "country",    "segment",   "endogenous_virus"};

// Null when the table lacks the value, which lets add_genome go on to the next table.
template <size_t N>
const char* name_in(const Name (&names)[N], uint8_t value) {
  const auto found = std::ranges::find(names, value, &Name::value);
  return found == std::end(names) ? nullptr : found->name;
}

// Null for modifiers that are younger than this layout.
const char* modifier_qualifier(uint8_t subtype) {
  switch (subtype) {
    case ORGMOD_SUBSTRAIN:
      return "sub_strain";
    case ORGMOD_NAT_HOST:
      return "specific_host";
    default:
      return subtype <= ORGMOD_BREED || subtype == ORGMOD_OTHER ? modifier_name(subtype) : nullptr;
  }
}

const char* subsource_qualifier(uint8_t subtype) {
  if (subtype == SUBSOURCE_OTHER) return "note";
  // Subtype 1 gives the first name, "chromosome", and 25 the last, "endogenous_virus". The lower
  // bound keeps 0 from reading before the table.
  return subtype >= 1 && subtype <= std::size(kSubsources) ? kSubsources[subtype - 1] : "?";
}

// What the vocabulary has no qualifier for becomes a note.
void add_value(const char* name, std::string_view value, PrintedFeature& to, NoteStruct& notes) {
  if (VQQualNameValid(name) >= 0) {
    AddVQQual(to.qualifiers, name, value);
  } else {
    // The name goes into the text, as it would be lost otherwise: "liver" under an unlisted name
    // "organ" becomes the note "organ: liver".
    NoteToCharPtrStack(notes, name + (": " + std::string(value)));
  }
}

// A genome that neither table nor the middle case knows adds nothing. Organelles are values of one
// qualifier, while the names in kGenomes are qualifiers themselves and stand without a value, so
// those have to be in the vocabulary.
void add_genome(uint8_t genome, PrintedFeature& to) {
  if (const char* organelle = name_in(kOrganelles, genome)) {
    AddVQQual(to.qualifiers, "organelle", organelle);
  } else if (genome == GENOME_EXTRACHROM) {
    AddVQQual(to.qualifiers, "note", "extrachromosomal");
  } else if (const char* name = name_in(kGenomes, genome); name && VQQualNameValid(name) >= 0) {
    AddVQQual(to.qualifiers, name, std::nullopt);
  }
}

// The word may stand anywhere, so "Bacteriophage T4" matches through "phage". Capitals are known
// for the first letter only: "VIRUS" doesn't match.
bool is_virus_name(std::string_view name) {
  constexpr const char* kWords[] = {"virus", "Virus", "phage", "Phage", "viroid", "Viroid"};
  return std::ranges::any_of(kWords,
                             [&](const char* word) { return name.find(word) != name.npos; });
}

// Genus "Homo" with species "sapiens" and a blank between gives "Homo sapiens"; with no species,
// the last argument is appended instead, as in "Homo sp.".
std::string binomial(const BinomialOrgName& name, const char* between, const char* without) {
  return std::string(view(name.genus)) +
         (name.species ? std::string(between) + name.species : without);
}

std::string GetNameFromOrgName(const OrgName& name) {
  if (!name.name.value.pointer_value) return "";
  switch (name.name.choice) {
    case ORGNAME_BINOMIAL:
      return binomial(*record_of<BinomialOrgName>(name.name), " ", " sp.");
    case ORGNAME_NAMEDHYBRID:
      return binomial(*record_of<BinomialOrgName>(name.name), " x ", "");
    case ORGNAME_VIRUS:
      return record_of<char>(name.name);
    // The parts are named by this same function, so a part may be a hybrid in turn. Two binomials
    // give "Aus bus x Cus dus".
    case ORGNAME_HYBRID: {
      std::string text;
      for (const OrgName& part : each(record_of<OrgName>(name.name))) {
        if (!text.empty()) text += " x ";
        text += GetNameFromOrgName(part);
      }
      return text;
    }
    default:
      // The empty result makes organism_name fall back on the taxonomic name, so this form costs a
      // warning but not the organism.
      post_error(kLegacyFlat, SEV_WARNING, 6, 10, "Partial name in OrgName.name");
      return "";
  }
}

// Older records have qualifiers as texts: "strain=K12" or "strain K12".
void AddOrgRefModToVQQual(const OrgRef* organism, PrintedFeature& to) {
  constexpr size_t kLongestName = 34;
  for (const ValNode& node : each(organism ? organism->mod : nullptr)) {
    const std::string_view text = view(record_of<char>(&node));
    if (text.starts_with("citation")) continue;
    // In "strain=K12" the separator is at 6: the name is the first six characters and the value
    // starts at 7. A text without a separator, or with more than 34 characters before it, is taken
    // for prose and skipped.
    const size_t end = text.find_first_of(" =");
    if (end == text.npos || end > kLongestName) continue;
    const std::string name(text.substr(0, end));
    if (VQQualNameValid(name.c_str()) >= 0) {
      AddVQQual(to.qualifiers, name, text.substr(end + 1));
    }
  }
}

// The modifiers of the sequence itself, as far as they have a qualifier.
struct SequenceModifier {
  int32_t modifier;
  const char* name;
  // Nothing for a qualifier that is printed bare. The blank gives the others a value, since the
  // modifier is a mere number and has no name to offer.
  std::optional<std::string_view> value;
};
constexpr SequenceModifier kSequenceModifiers[] = {
    {KXBBMOD_PLASMID, "plasmid", " "},
    {KXBBMOD_MITOCHONDRIAL, "mitochondrion", std::nullopt},
    {KXBBMOD_CHLOROPLAST, "chloroplast", std::nullopt},
    {KXBBMOD_KINETOPLAST, "kinetoplast", std::nullopt},
    {KXBBMOD_CYANELLE, "cyanelle", std::nullopt},
    {KXBBMOD_TRANSPOSON, "transposon", " "},
    {KXBBMOD_INSERTION_SEQ, "insertion_seq", " "},
    {KXBBMOD_MACRONUCLEAR, "macronuclear", std::nullopt},
    {KXBBMOD_PROVIRAL, "proviral", std::nullopt}};

void AddModifsToVQQual(const VQEntry& entry, PrintedFeature& to) {
  const DescrStruct* found = GatherDescrByChoice(entry, DESCR_MODIF);
  for (const ValNode& node : each(found ? record_of<ValNode>(found->descriptor) : nullptr)) {
    const auto row =
        std::ranges::find(kSequenceModifiers, node.data.int_value, &SequenceModifier::modifier);
    // Looks for the name with any value, which AddVQQual doesn't do: beside a plasmid "pX1" from
    // the biological source it would add a second plasmid with a blank value. This works because
    // describe() calls this function after the richer sources.
    if (row != std::end(kSequenceModifiers) && !VQQualPresent(row->name, to.qualifiers)) {
      AddVQQual(to.qualifiers, row->name, row->value);
    }
  }
}

class SourcePrinter {
 public:
  SourcePrinter(const Awp& run, const VQEntry& entry)
      : run_(run), entry_(entry), source_(entry_organism(entry)) {}

  void print() {
    // The feature merely borrows this location, which is freed when print() returns, so all
    // writing has to happen within this call.
    const Owned<SeqLoc, SeqLocFree> location(uncovered_stretch());
    feature_.key = "source";
    feature_.location = location.get();
    feature_.location_text = FlatLoc(entry_.sequence, location.get()).value_or("");
    const FeatureInMessages about("source", feature_.location_text.c_str());
    if (!print_imported()) print_described();
  }

 private:
  bool is_focus() const { return source_.source && source_.source->is_focus; }

  // The whole sequence, but for what other sources cover when this one is only the main one.
  Owned<SeqLoc, SeqLocFree> uncovered_stretch() const {
    const Bioseq* sequence = entry_.sequence;
    const auto own = [&](SeqLoc* location) { return Owned<SeqLoc, SeqLocFree>(location); };
    // Positions count from 0, so a length of 1000 gives 0 to 999. An empty sequence is treated as
    // if it had one base, which keeps the end from becoming -1.
    auto whole = own(SeqLocIntNew(0, std::max(sequence->length, 1) - 1, STRAND_UNKNOWN,
                                  SeqIdFindBest(sequence->id, 0)));
    if (!is_focus() || entry_.division == "SYN" || !entry_.features) return whole;
    auto left = own(SeqLocCopy(whole.get()));
    for (const SortStruct& other : entry_.features->biological_sources) {
      // A source on 200 to 499 of 1000 bases leaves 0 to 199 and 500 to 999. Once nothing is left
      // the remaining sources are passed over, and the whole sequence is used after all.
      if (left) left.reset(SeqLocSubtract(left.get(), other.location()));
    }
    return left ? std::move(left) : std::move(whole);
  }

  // Starts from nothing but a copy of the entry's notes, so that a second try doesn't repeat what
  // the first one gathered.
  void begin() {
    feature_.qualifiers.clear();
    notes_ = entry_.features ? entry_.features->notes : NoteStruct();
  }
  // Has to follow the last addition to notes_, since texts that arrive later would not reach the
  // /note.
  void finish() {
    const std::string note = ComposeNoteFromNoteStruct(notes_, nullptr);
    if (!note.empty()) AddVQQual(feature_.qualifiers, "note", note);
  }
  // As the ORGANISM line tells it, which looks common names up.
  std::string organism() const {
    const std::string name = organism_name(source_.organism, run_.organism_from_orgname);
    // An empty name can still mean that the organism has a common name which isn't that of a
    // virus; the lookup is for such records, outside the EMBL layout.
    const bool is_looked_up = name.empty() && source_.organism && !is_embl_layout(run_);
    return is_looked_up ? scientific_name(*source_.organism) : name;
  }
  bool is_valid() { return ValidateNAImpFeat(run_, nullptr, feature_); }
  void write() { PrintImpFeat(run_, entry_, feature_, nullptr); }

  // Records that came from flat files have a source feature of their own.
  bool print_imported() {
    if (!entry_.features || entry_.features->sources.empty()) return false;
    const SeqFeat& source = *entry_.features->sources.front().feature;
    begin();
    for (const VQQual& qualifier : each(source.qual)) {
      if (view(qualifier.qual) == "note") {
        // Notes are held back instead of added as qualifiers, so that they end up in the same
        // /note as the comment of the feature.
        NoteToCharPtrStack(notes_, view(qualifier.val));
      } else {
        AddVQQual(feature_.qualifiers, qualifier);
      }
    }
    if (source.comment) NoteToCharPtrStack(notes_, source.comment);
    // The citation isn't copied here in either case; the setting decides only whether a message is
    // posted.
    if (source.cit && run_.error_messages) {
      post_error(kLegacyFlat, SEV_WARNING, 6, 10,
                 "Unwanted /citation on 'source' feature will be dropped");
    }
    finish();
    Add_dbxref(run_, source, feature_);
    if (is_valid()) return write(), true;
    // A second chance for a record whose own feature fails the check: the organism is added to
    // what is already there. If that fails too, the caller goes on to print_described(), whose
    // begin() discards these qualifiers.
    const std::string name = organism();
    if (name.empty()) return false;
    AddVQQual(feature_.qualifiers, "organism", name);
    if (!is_valid()) return false;
    write();
    return true;
  }

  void print_described() {
    describe(organism());
    // Every source has an organism, whether the mode asks for it or not.
    if (is_valid() && VQQualPresent("organism", feature_.qualifiers)) return write();
    const char* common = source_.organism ? source_.organism->common : nullptr;
    // Starts over under the name "unknown", with the common name kept as a note so that the reader
    // still learns it. This one is written even when invalid, unless the mode drops invalid
    // features.
    describe("unknown", common);
    if (is_valid() || !run_.flags.drop_invalid) write();
  }

  void describe(const std::string& name, const char* common = nullptr) {
    begin();
    if (!name.empty()) AddVQQual(feature_.qualifiers, "organism", name);
    if (common) NoteToCharPtrStack(notes_, common);
    const OrgName* formal = source_.organism ? source_.organism->orgname : nullptr;
    if (formal && formal->mod && formal->mod->subtype == 0) {
      NoteToCharPtrStack(notes_, view(formal->mod->subname));  // tells nothing but its text
    }
    if (source_.source) AddBioSourceToVQQual(run_, *source_.source, feature_, notes_);
    AddOrgRefModToVQQual(source_.organism, feature_);
    AddModifsToVQQual(entry_, feature_);
    finish();
  }

  const Awp& run_;
  const VQEntry& entry_;
  const EntryOrganism source_;
  PrintedFeature feature_;
  // Texts on their way to the single /note that finish() makes.
  NoteStruct notes_;
};

}  // namespace

std::string organism_name(const OrgRef* organism, bool formal) {
  if (!organism) return "";
  if (formal && organism->orgname) {
    // An empty formal name isn't an answer, so the search goes on with the other names.
    if (std::string name = GetNameFromOrgName(*organism->orgname); !name.empty()) return name;
  }
  if (organism->taxname) return organism->taxname;
  // A common name such as "mouse" gives an empty result here, which SourcePrinter::organism()
  // takes as the sign to look it up; "Mouse hepatitis virus" is returned as it is.
  const std::string_view common = view(organism->common);
  return std::string(is_virus_name(common) ? common : std::string_view());
}

void AddBioSourceToVQQual(const Awp& run, const BioSource& source, PrintedFeature& to,
                          NoteStruct& notes) {
  add_genome(source.genome, to);
  const OrgRef* organism = source.org;
  const OrgName* formal = organism ? organism->orgname : nullptr;
  // The vocabulary lacks /specific_host, and only lenient reports have what it lacks.
  const bool shows_host = !run.flags.drop_invalid && run.format != FMT_PROTEIN;
  for (const OrgMod& modifier : each(formal ? formal->mod : nullptr)) {
    const char* name = modifier_qualifier(modifier.subtype);
    if (!name) continue;
    // Bypasses the vocabulary check in add_value, which would turn the host into a note. In strict
    // or protein reports it does take that way.
    if (modifier.subtype == ORGMOD_NAT_HOST && shows_host) {
      AddVQQual(to.qualifiers, name, view(modifier.subname));
    } else {
      add_value(name, view(modifier.subname), to, notes);
    }
  }
  for (const ValNode& node : each(organism ? organism->db : nullptr)) {
    const auto& tag = *record_of<Dbtag>(&node);
    const std::string text = reference_text(tag);
    if (is_known_database(tag.db) && !text.empty()) AddVQQual(to.qualifiers, "db_xref", text);
  }
  for (const SubSource& part : each(source.subtype)) {
    const char* name = subsource_qualifier(part.subtype);
    // These two state a fact and have no value, so any text stored with them is left out.
    if (part.subtype == SUBSOURCE_GERMLINE || part.subtype == SUBSOURCE_REARRANGED) {
      AddVQQual(to.qualifiers, name, std::nullopt);
    } else {
      add_value(name, view(part.name), to, notes);
    }
  }
  if (source.is_focus) AddVQQual(to.qualifiers, "focus", std::nullopt);
}

void PrintSourceFeat(Awp& run, VQEntry& entry) {
  // A report on a stretch gets no source feature from here.
  if (!run.location && entry.sequence) SourcePrinter(run, entry).print();
}

}  // namespace quorl
