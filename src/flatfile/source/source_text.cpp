// The text of a source feature: the organism, and where the sample was taken from it.
#include <algorithm>

#include "flatfile/blocks.h"
#include "flatfile/features/collect.h"
#include "flatfile/features/column_table.h"
#include "flatfile/header/locus.h"
#include "flatfile/items.h"
#include "flatfile/source/primers.h"
#include "flatfile/source/sources.h"
#include "flatfile/source/vouchers.h"
#include "flatfile/text/links.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "objmgr/entries.h"
#include "seqaccess/flat_terms/database_names.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/records/bioseq_access.h"

namespace quorl {

namespace {

// Where a value comes from and how it is printed; SourceWriter::print has a case for each.
enum class Source : uint8_t {
  organism,
  organelle,
  mol_type,
  modifier,
  subsource,
  organism_xrefs,
  feature_xrefs,
  focus,
  primer_sets,
  reactions,
  note,
};

// One row of the tables below. The subtype has a meaning only for a modifier or a subsource, and
// its number must be read together with the kind, since both have numberings of their own.
struct SourceValue {
  Source kind;
  uint8_t subtype;  // ORGMOD_... or SUBSOURCE_...
  const char* name;
};

// The order of the rows is the order of the qualifiers on the page. The note has to stay last,
// because the values that have no row here are printed just before it. The names of the organism,
// the organelle, the cross-references and the focus are not read from here; their functions write
// them.
constexpr SourceValue kPrinted[] = {
    {Source::organism, 0, "organism"},
    {Source::organelle, 0, "organelle"},
    {Source::mol_type, 0, "mol_type"},
    {Source::modifier, ORGMOD_STRAIN, "strain"},
    {Source::modifier, ORGMOD_SUBSTRAIN, "sub_strain"},
    {Source::modifier, ORGMOD_VARIETY, "variety"},
    {Source::modifier, ORGMOD_SEROTYPE, "serotype"},
    {Source::modifier, ORGMOD_SEROVAR, "serovar"},
    {Source::modifier, ORGMOD_CULTIVAR, "cultivar"},
    {Source::modifier, ORGMOD_ISOLATE, "isolate"},
    {Source::subsource, SUBSOURCE_ISOLATION_SOURCE, "isolation_source"},
    {Source::modifier, ORGMOD_NAT_HOST, "host"},
    {Source::modifier, ORGMOD_SUB_SPECIES, "sub_species"},
    {Source::modifier, ORGMOD_SPECIMEN_VOUCHER, "specimen_voucher"},
    {Source::modifier, ORGMOD_CULTURE_COLLECTION, "culture_collection"},
    {Source::modifier, ORGMOD_BIO_MATERIAL, "bio_material"},
    {Source::organism_xrefs, 0, "db_xref"},
    {Source::feature_xrefs, 0, "db_xref"},
    {Source::subsource, SUBSOURCE_CHROMOSOME, "chromosome"},
    {Source::subsource, SUBSOURCE_SEGMENT, "segment"},
    {Source::subsource, SUBSOURCE_MAP, "map"},
    {Source::subsource, SUBSOURCE_CLONE, "clone"},
    {Source::subsource, SUBSOURCE_SUBCLONE, "sub_clone"},
    {Source::subsource, SUBSOURCE_HAPLOTYPE, "haplotype"},
    {Source::subsource, SUBSOURCE_SEX, "sex"},
    {Source::subsource, SUBSOURCE_MATING_TYPE, "mating_type"},
    {Source::subsource, SUBSOURCE_CELL_LINE, "cell_line"},
    {Source::subsource, SUBSOURCE_CELL_TYPE, "cell_type"},
    {Source::subsource, SUBSOURCE_TISSUE_TYPE, "tissue_type"},
    {Source::subsource, SUBSOURCE_CLONE_LIB, "clone_lib"},
    {Source::subsource, SUBSOURCE_DEV_STAGE, "dev_stage"},
    {Source::modifier, ORGMOD_ECOTYPE, "ecotype"},
    {Source::subsource, SUBSOURCE_FREQUENCY, "frequency"},
    {Source::subsource, SUBSOURCE_GERMLINE, "germline"},
    {Source::subsource, SUBSOURCE_REARRANGED, "rearranged"},
    {Source::subsource, SUBSOURCE_TRANSGENIC, "transgenic"},
    {Source::subsource, SUBSOURCE_ENVIRONMENTAL_SAMPLE, "environmental_sample"},
    {Source::subsource, SUBSOURCE_LAB_HOST, "lab_host"},
    {Source::subsource, SUBSOURCE_POP_VARIANT, "pop_variant"},
    {Source::subsource, SUBSOURCE_TISSUE_LIB, "tissue_lib"},
    {Source::subsource, SUBSOURCE_PLASMID_NAME, "plasmid"},
    {Source::subsource, SUBSOURCE_TRANSPOSON_NAME, "transposon"},
    {Source::subsource, SUBSOURCE_INSERTION_SEQ_NAME, "insertion_seq"},
    {Source::subsource, SUBSOURCE_COUNTRY, "country"},
    {Source::focus, 0, "focus"},
    {Source::subsource, SUBSOURCE_LAT_LON, "lat_lon"},
    {Source::subsource, SUBSOURCE_COLLECTION_DATE, "collection_date"},
    {Source::subsource, SUBSOURCE_COLLECTED_BY, "collected_by"},
    {Source::subsource, SUBSOURCE_IDENTIFIED_BY, "identified_by"},
    {Source::primer_sets, 0, "PCR_primers"},
    {Source::reactions, 0, "PCR_primers"},
    {Source::note, 0, "note"},
};

// These have a place of their own only outside of releases, else they are told in the note.
constexpr SourceValue kModifiers[] = {
    {Source::subsource, SUBSOURCE_METAGENOMIC, "metagenomic"},
    {Source::subsource, SUBSOURCE_LINKAGE_GROUP, "linkage_group"},
    {Source::subsource, SUBSOURCE_MATING_TYPE, "mating_type"},
    {Source::modifier, ORGMOD_TYPE, "type"},
    {Source::modifier, ORGMOD_SUBTYPE, "subtype"},
    {Source::modifier, ORGMOD_SEROGROUP, "serogroup"},
    {Source::modifier, ORGMOD_PATHOVAR, "pathovar"},
    {Source::modifier, ORGMOD_CHEMOVAR, "chemovar"},
    {Source::modifier, ORGMOD_BIOVAR, "biovar"},
    {Source::modifier, ORGMOD_BIOTYPE, "biotype"},
    {Source::modifier, ORGMOD_GROUP, "group"},
    {Source::modifier, ORGMOD_SUBGROUP, "subgroup"},
    {Source::modifier, ORGMOD_COMMON, "common"},
    {Source::modifier, ORGMOD_ACRONYM, "acronym"},
    {Source::modifier, ORGMOD_DOSAGE, "dosage"},
    {Source::modifier, ORGMOD_AUTHORITY, "authority"},
    {Source::modifier, ORGMOD_FORMA, "forma"},
    {Source::modifier, ORGMOD_FORMA_SPECIALIS, "forma_specialis"},
    {Source::modifier, ORGMOD_SYNONYM, "synonym"},
    {Source::modifier, ORGMOD_ANAMORPH, "anamorph"},
    {Source::modifier, ORGMOD_TELEOMORPH, "teleomorph"},
    {Source::modifier, ORGMOD_BREED, "breed"},
    {Source::subsource, SUBSOURCE_HAPLOGROUP, "haplogroup"},
    {Source::modifier, ORGMOD_METAGENOME_SOURCE, "metagenome_source"},
    {Source::subsource, SUBSOURCE_GENOTYPE, "genotype"},
    {Source::subsource, SUBSOURCE_PLASTID_NAME, "plastid"},
    {Source::subsource, SUBSOURCE_ENDOGENOUS_VIRUS_NAME, "endogenous_virus"},
};

// Of no known kind; they come last.
constexpr SourceValue kUnnamed[] = {
    {Source::modifier, 0, "?"},
    {Source::modifier, 1, "?"},
    {Source::subsource, 0, "?"},
};

constexpr size_t kLongestXref = 79;  // characters of the database and the identifier together

// By genome: the qualifier, or the name of one that tells more when the source has it.
const char* organelle_qualifier(uint8_t genome) {
  // The texts are complete with their quotes and go out as they are. An empty value, as in
  // plasmid, says that the kind is known but not the name. Null means that the genome has no
  // qualifier.
  switch (genome) {
    case GENOME_CHLOROPLAST:
      return "organelle=\"plastid:chloroplast\"";
    case GENOME_CHROMOPLAST:
      return "organelle=\"plastid:chromoplast\"";
    case GENOME_KINETOPLAST:
      return "organelle=\"mitochondrion:kinetoplast\"";
    case GENOME_MITOCHONDRION:
      return "organelle=\"mitochondrion\"";
    case GENOME_PLASTID:
      return "organelle=\"plastid\"";
    case GENOME_MACRONUCLEAR:
      return "macronuclear";
    case GENOME_PLASMID:
      return "plasmid=\"\"";
    case GENOME_TRANSPOSON:
      return "transposon=\"\"";
    case GENOME_INSERTION_SEQ:
      return "insertion_seq=\"\"";
    case GENOME_CYANELLE:
      return "organelle=\"plastid:cyanelle\"";
    case GENOME_PROVIRAL:
      return "proviral";
    case GENOME_NUCLEOMORPH:
      return "organelle=\"nucleomorph\"";
    case GENOME_APICOPLAST:
      return "organelle=\"plastid:apicoplast\"";
    case GENOME_LEUCOPLAST:
      return "organelle=\"plastid:leucoplast\"";
    case GENOME_PROPLASTID:
      return "organelle=\"plastid:proplastid\"";
    case GENOME_HYDROGENOSOME:
      return "organelle=\"hydrogenosome\"";
    case GENOME_CHROMATOPHORE:
      return "organelle=\"chromatophore\"";
    default:
      return nullptr;
  }
}

// These say something by being there. Their text is ignored, and they are printed as a bare name,
// such as "/germline".
bool is_flag(uint8_t subsource) {
  switch (subsource) {
    case SUBSOURCE_GERMLINE:
    case SUBSOURCE_REARRANGED:
    case SUBSOURCE_TRANSGENIC:
    case SUBSOURCE_ENVIRONMENTAL_SAMPLE:
    case SUBSOURCE_METAGENOMIC:
      return true;
    default:
      return false;
  }
}

class SourceWriter {
 public:
  // Keeps references to the text and the starts, so both have to outlive the writer. What holds
  // for the whole sequence is worked out once here, since every cross-reference may ask for it.
  SourceWriter(const FFJob& job, Bioseq* sequence, const BioSource& source, const SeqFeat* feature,
               FFString& text, QualifierStarts& starts)
      : job_(job),
        sequence_(sequence),
        source_(source),
        feature_(feature),
        organism_(source.org),
        text_(text),
        starts_(starts) {
    // Either the job or an id of the sequence can call for the reference conventions.
    reference_collection_ = job.reference_conventions || has_id_of(sequence, {SEQID_OTHER});
    product_set_ = Bioseq_set_class(top_entry_of(sequence)) == SETCLASS_GEN_PROD_SET;
    const auto info = first_descriptor<MolInfo>(sequence, DESCR_MOLINFO);
    // A sequence without molecule information is not a single read.
    is_single_read_ = info && (info->tech == TECH_EST || info->tech == TECH_SURVEY);
  }

  void write() {
    for (const SourceValue& value : kPrinted) print(value);
  }

 private:
  const OrgMod* modifiers() const {
    // Null when there is no organism or no detailed name, and each_text then finds no values.
    return organism_ && organism_->orgname ? organism_->orgname->mod : nullptr;
  }
  // Calls visit(text) for each value of that kind, in the order of the record.
  template <class Visit>
  void each_text(const SourceValue& value, Visit visit) const {
    // Whatever is not a modifier is looked up among the subsources, so this may be called for
    // these two kinds only.
    if (value.kind == Source::modifier) {
      for (const OrgMod& mod : each(modifiers())) {
        if (mod.subtype == value.subtype) visit(view(mod.subname));
      }
    } else {
      for (const SubSource& sub : each(source_.subtype)) {
        if (sub.subtype == value.subtype) visit(view(sub.name));
      }
    }
  }
  // Asks only whether there is one, even if its name is empty.
  bool has_subsource(uint8_t subtype) const {
    const auto all = each(source_.subtype);
    return std::any_of(all.begin(), all.end(),
                       [&](const SubSource& sub) { return sub.subtype == subtype; });
  }
  // Features tell their mating type twice, descriptors once.
  bool is_told_apart(const SourceValue& value) const {
    // The mating type stands in both kPrinted and kModifiers. This takes it out of the second pass
    // when there is no feature.
    return feature_ || value.kind != Source::subsource || value.subtype != SUBSOURCE_MATING_TYPE;
  }
  const char* name_of(const SourceValue& value) const {
    // In strict jobs outside the reference collection the metagenome source goes by a longer name,
    // both as a qualifier and in the note.
    const bool is_derived = value.kind == Source::modifier &&
                            value.subtype == ORGMOD_METAGENOME_SOURCE && !reference_collection_ &&
                            job_.is_strict();
    return is_derived ? "derived from metagenome" : value.name;
  }

  FFString& begin() {
    // The offset is noted before the slash is written. Each qualifier has to start through here,
    // or the list would no longer match the text that FormatSourceFeatBlock hands on with it.
    starts_.push_back(text_.size());
    return text_.add("/");
  }
  // For values without links. Quotes inside the value become apostrophes unless the caller says
  // otherwise, since a quote would end the value early.
  void quoted(const char* name, std::string_view value, Quotes quotes = Quotes::to_apostrophes) {
    begin().add(name).add("=\"").FFAddOneString(value, Tildes::to_space, quotes).add("\"\n");
  }
  void print(const SourceValue& value);
  void print_texts(const SourceValue& value);
  void add_value(const SourceValue& value, std::string_view text);
  void print_organism();
  void print_organelle();
  void print_cross_references(const ValNode* tags);
  bool is_shown_database(std::string_view name) const;
  void print_note();
  void add_free_texts(FFString& note);

  const FFJob& job_;
  Bioseq* sequence_;
  const BioSource& source_;
  const SeqFeat* feature_;  // null for a descriptor
  const OrgRef* organism_;
  FFString& text_;
  QualifierStarts& starts_;
  bool reference_collection_, product_set_, is_single_read_;

  // Of the note.
  std::string_view separator_;
  // Tells that the last text lost its period when it was added, so that print_note can put one
  // back at the very end.
  bool ends_sentence_ = false;
};

void SourceWriter::print(const SourceValue& value) {
  switch (value.kind) {
    case Source::organism:
      return print_organism();
    case Source::organelle:
      return print_organelle();
    case Source::mol_type: {
      // A molecule without a known type gets no qualifier at all, not an empty one.
      const std::string type = molecule_type(sequence_);
      return type.empty() ? void() : quoted("mol_type", type);
    }
    case Source::modifier:
    case Source::subsource:
      return print_texts(value);
    case Source::organism_xrefs:
      return print_cross_references(organism_ ? organism_->db : nullptr);
    case Source::feature_xrefs:
      return print_cross_references(feature_ ? feature_->dbxref : nullptr);
    case Source::focus:
      if (source_.is_focus) begin().add("focus\n");
      return;
    case Source::primer_sets:
    case Source::reactions:
      // Each set or reaction gets a qualifier of its own, so the same name may come several times.
      // Incomplete ones are not among these and turn up in print_note.
      for (const std::string& primers : value.kind == Source::primer_sets
                                            ? primer_sets(source_, PrimerPlace::qualifier)
                                            : primer_reactions(source_, PrimerPlace::qualifier)) {
        quoted(value.name, primers);
      }
      return;
    case Source::note:
      return print_note();
  }
}

// Prints a qualifier for each value of the kind, in one of three forms: a bare name for a flag, an
// empty pair of quotes for a text of nothing but blanks and quotes, and otherwise the name with
// its text, such as "/strain="K-12"".
void SourceWriter::print_texts(const SourceValue& value) {
  each_text(value, [&](std::string_view text) {
    if (value.kind == Source::subsource && is_flag(value.subtype)) {
      begin().add(value.name).add("\n");
    } else if (StringIsJustQuotes(text)) {
      quoted(name_of(value), "");
    } else {
      begin().add(name_of(value)).add("=\"");
      add_value(value, text);
      text_.add("\"\n");
    }
  });
}

// Vouchers and coordinates have links.
void SourceWriter::add_value(const SourceValue& value, std::string_view text) {
  // These three kinds of modifier name a specimen or a collection and share one way to write their
  // links.
  const bool is_voucher =
      value.kind == Source::modifier &&
      (value.subtype == ORGMOD_SPECIMEN_VOUCHER || value.subtype == ORGMOD_CULTURE_COLLECTION ||
       value.subtype == ORGMOD_BIO_MATERIAL);
  if (is_voucher) {
    FF_www_specimen_voucher(job_, text_, text);
  } else if (value.kind == Source::subsource && value.subtype == SUBSOURCE_LAT_LON) {
    FF_www_lat_lon(job_, text_, text);
  } else {
    // The quotes around the value are written by print_texts, so what is added here must not bring
    // double quotes with it.
    text_.FFAddOneString(text, Tildes::to_space, Quotes::to_apostrophes);
  }
}

void SourceWriter::print_organism() {
  const std::string_view name = view(organism_ ? organism_->taxname : nullptr);
  if (has_text(name)) {
    // The name of the organism keeps its own quotes, unlike other values.
    quoted("organism", name, Quotes::keep);
  } else if (job_.has(ModeFlag::unknown_organism)) {
    quoted("organism", "unknown");
  }
}

void SourceWriter::print_organelle() {
  const uint8_t genome = source_.genome;
  // The genome alone would give an empty value, such as plasmid="". If the source also has the
  // plasmid's name, kPrinted prints that name further down, and the empty one would only repeat
  // the qualifier.
  const bool is_told =
      (genome == GENOME_PLASMID && has_subsource(SUBSOURCE_PLASMID_NAME)) ||
      (genome == GENOME_TRANSPOSON && has_subsource(SUBSOURCE_TRANSPOSON_NAME)) ||
      (genome == GENOME_INSERTION_SEQ && has_subsource(SUBSOURCE_INSERTION_SEQ_NAME));
  const char* qualifier = is_told ? nullptr : organelle_qualifier(genome);
  if (qualifier) begin().add(qualifier).add("\n");
}

bool SourceWriter::is_shown_database(std::string_view name) const {
  // Without the check all databases are shown, known or not.
  if (!job_.has(ModeFlag::check_db_xrefs)) return true;
  const DatabaseName known = DbxrefIsValid(name);
  // A name with the wrong capitals is refused like an unknown one, even for single reads.
  if (!known.is_valid || known.bad_capitals) return false;
  // A valid name passes for single reads, or if it is meant for sources. One that is only for
  // reference records also needs the reference conventions or a product set around the sequence.
  return is_single_read_ || known.for_sources ||
         (known.only_reference && (reference_collection_ || product_set_));
}

// Prints one qualifier for each tag that has a database and an identifier and passes
// is_shown_database. Null, for a descriptor or a source without an organism, prints nothing.
void SourceWriter::print_cross_references(const ValNode* tags) {
  for (const ValNode& node : each(tags)) {
    const auto* tag = record_of<Dbtag>(&node);
    if (!tag || !has_text(view(tag->db)) || !tag->tag || !is_shown_database(tag->db)) continue;
    const std::string number = number_text(tag->tag);
    // The limit covers both parts without the colon: with a database of 5 characters, an
    // identifier of up to 74 still fits, and a longer one is left out rather than cut.
    if (view(tag->db).size() + number.size() > kLongestXref) continue;
    begin().add("db_xref=\"");
    FF_www_db_xref(job_, text_, tag->db, number, sequence_);
    text_.add("\"\n");
  }
}

// The notes of the record itself, each a sentence or a line.
void SourceWriter::add_free_texts(FFString& note) {
  const auto add = [&](std::string_view text, bool may_end) {
    if (!has_text(text)) return;
    const bool ends = may_end && text.ends_with('.');
    // A period at the end is taken off and becomes part of the next separator: "Found wet." and
    // "Grown dry" give "Found wet.\nGrown dry". If nothing follows, print_note puts it back.
    note.FFAddString_NoRedund(separator_, may_end ? without_period(text) : text, {},
                              Quotes::to_apostrophes);
    separator_ = ends ? ".\n" : "\n";
    ends_sentence_ = ends;
  };
  // The comment of a feature is taken as it is, with its period, and so leaves nothing to put
  // back.
  if (feature_) add(view(feature_->comment), false);
  for (const SourceValue& value : {SourceValue{Source::modifier, ORGMOD_OTHER, ""},
                                   SourceValue{Source::subsource, SUBSOURCE_OTHER, ""}}) {
    each_text(value, [&](std::string_view text) { add(text, true); });
  }
}

// Prints the remaining modifiers in one of two ways. If they are not meant for the note they get
// qualifiers first, and add_named then does nothing; otherwise add_named puts them into the note
// as "name: text". The note itself is collected in a string of its own and printed in one piece.
void SourceWriter::print_note() {
  const bool all_in_note = job_.has(ModeFlag::source_modifiers_in_note);
  if (!all_in_note) {
    for (const SourceValue& value : kModifiers) {
      if (is_told_apart(value)) print_texts(value);
    }
    for (const SourceValue& value : kUnnamed) print_texts(value);
  }
  FFString note;
  const auto add = [&](std::string_view text) {
    if (!has_text(text)) return;
    note.FFAddString_NoRedund(separator_, text, {}, Quotes::to_apostrophes);
    separator_ = "; ";
    ends_sentence_ = false;
  };
  // Has no qualifier in organelle_qualifier, so the note tells it, and before anything else.
  if (source_.genome == GENOME_EXTRACHROM) {
    note.add("extrachromosomal");
    separator_ = "\n";
  }
  // For a descriptor the free texts open the note; for a feature they come behind the named
  // values. The two calls exclude each other, so the texts are added once.
  if (!feature_) add_free_texts(note);
  // The old modifiers of the organism are plain texts without a kind, and are told for features
  // only.
  for (const ValNode& old : each(feature_ && organism_ ? organism_->mod : nullptr)) {
    add(view(record_of<char>(&old)));
  }
  const auto add_named = [&](const SourceValue& value) {
    const bool flag = value.kind == Source::subsource && is_flag(value.subtype);
    if (!all_in_note || !is_told_apart(value)) return;
    each_text(value, [&](std::string_view text) {
      // A flag counts without a text, while any other value without one would leave a name with
      // nothing behind it.
      if (!flag && !has_text(text)) return;
      note.add(separator_).add(name_of(value));
      if (!flag) {
        // Tildes are kept for now, because the whole note is converted when it is printed below.
        // The period is taken off so that the semicolon does not follow it.
        note.add(": ").FFAddOneString(without_period(text), Tildes::keep, Quotes::to_apostrophes);
        ends_sentence_ = text.ends_with('.');
      }
      separator_ = "; ";
    });
  };
  std::ranges::for_each(kModifiers, add_named);
  if (feature_) add_free_texts(note);
  // The common name stands in where print_organism had to write "unknown", and only in the mode
  // that makes it do so.
  if (organism_ && !has_text(view(organism_->taxname)) && has_text(view(organism_->common)) &&
      job_.has(ModeFlag::unknown_organism)) {
    add(view(organism_->common));
    separator_ = "\n";
  }
  // Only the sets and reactions that did not qualify for PCR_primers come back here, each with
  // "PCR_primers=" in front.
  for (const std::string& primers : primer_sets(source_, PrimerPlace::note)) add(primers);
  for (const std::string& primers : primer_reactions(source_, PrimerPlace::note)) add(primers);
  // Values of no known kind close the note, under the name "?".
  std::ranges::for_each(kUnnamed, add_named);
  // Without this a source with nothing to add would get an empty note.
  if (note.empty()) return;
  std::string all = note.text();
  // Puts back the period that the last text lost, unless the note ends in one anyway.
  if (ends_sentence_ && !all.ends_with('.')) all += '.';
  begin().add("note=\"").FFAddOneString(all, Tildes::to_semicolon).add("\"\n");
}

}  // namespace

// Prints the source as a row of the feature table, or as a location with qualifiers below it. The
// block has to be an FFSourceBlock, for the cast does not check it; without a source behind its
// item the text is empty.
std::string FormatSourceFeatBlock(FFJob& job, FFSection& section, const FFBlock& block) {
  const BioSource* source = source_at(block.item);
  if (!source) return "";
  const auto& shown = static_cast<const FFSourceBlock&>(block);
  if (job.format == FLAT_TABLE) {
    return PrintFtableIntervals(section.bioseq, shown.location.get(), "source") +
           PrintBioSourceFtableEntry(*source);
  }
  Paragraph text = job.FFStartPrint(kFeatureLayout);
  // The location may turn out to be unfit for a release, which the call reports through the
  // pointer to the job's flag.
  const std::string location =
      FFFlatLoc(section.bioseq, shown.location.get(), job.master_style, &job.release_problem);
  text.add("source          ").add(location).add("\n");
  QualifierStarts starts;
  // The writer adds to the same text that already holds the location line, so the starts count
  // from the beginning of that line. A block whose item is a descriptor has no feature, and the
  // writer then follows the rules for descriptors.
  SourceWriter(job, section.bioseq, *source, feature_at(block.item), text, starts).write();
  if (section.exchange) {
    // The starts are offsets into exactly this text, so nothing may be put in front of the
    // qualifiers between the writing and this call.
    section.exchange->AddFeatureToVqseq({"source", location, text.text(), starts,
                                         shown.location.get(),
                                         job.master_style ? section.bioseq : nullptr});
  }
  return text.FFEndPrint();
}

}  // namespace quorl
