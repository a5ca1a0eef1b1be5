/*
 * Reads, sets and counts the fields of descriptors, features and sequences. A read goes from the
 * object to its source, publication, feature or sequence, then collects all values of the numbered
 * field; the single-value calls keep the first. Setting finds the same source or publication,
 * walks to the text's slot in the record and ends in SetStringValue or a newly appended part.
 * Source and publication lookups hand out pointers into the record, so edits take effect in place.
 * Both directions look up source qualifiers in kSourceFields, so a field's number must mean the
 * same row everywhere.
 */
#include "record_utils/fields/field_values.h"

#include <set>

#include "objects/citation/bibliography.h"
#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/registry_hooks.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/registry.h"
#include "record_utils/entries.h"
#include "record_utils/feature_terms.h"
#include "record_utils/fields/source_fields.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/features/placement.h"

namespace quorl {

namespace {

using Values = std::vector<std::string>;

// Null means that the field is absent and adds nothing, while an empty text still counts as a
// value. Callers rely on this, as an empty list is how they tell that a field is missing.
void add_text(Values* values, const char* text) {
  if (text) values->push_back(text);
}

// ---- Sources

// The ASN.1 names of genome values.
constexpr const char* kCompartments[] = {
    nullptr,         "genomic",       "chloroplast",   "chromoplast", "kinetoplast",
    "mitochondrion", "plastid",       "macronuclear",  "extrachrom",  "plasmid",
    "transposon",    "insertion-seq", "cyanelle",      "proviral",    "virion",
    "nucleomorph",   "apicoplast",    "leucoplast",    "proplastid",  "endogenous-virus",
    "hydrogenosome", "chromosome",    "chromatophore",
};
// Positions are the stored values here too: origin 2 gives "natmut", and 0 gives null, hence no
// value.
constexpr const char* kOrigins[] = {nullptr, "natural", "natmut", "mut", "artificial", "synthetic"};

// The array's size is deduced from the argument, so a table can grow without a separate count.
// Values past its end give null, just like the null entries: genome 5 is "mitochondrion", genome
// 23 is past the last name and yields nothing.
template <size_t count>
const char* name_of(const char* const (&names)[count], uint8_t value) {
  return value < count ? names[value] : nullptr;
}

// Collects the values in list order, so that first_of gets the earliest part of a kind. Location
// and origin are handled ahead of the table lookup because source_field gives null for them, which
// ends the method with what was added so far.
Values source_values(const BioSource* source, uint16_t number) {
  Values values;
  if (!source) return values;
  if (number == SOURCEFIELD_LOCATION) add_text(&values, name_of(kCompartments, source->genome));
  if (number == SOURCEFIELD_ORIGIN) {
    // The value for "other" is tested by itself, as kOrigins has no entry for it.
    add_text(&values, source->origin == ORIGIN_OTHER ? "other" : name_of(kOrigins, source->origin));
  }
  const SourceField* field = source_field(number);
  if (!field) return values;
  const OrgRef* organism = source->org;
  // Either level can be missing in a record; the cases below test the one they read from.
  const OrgName* name = organism ? organism->orgname : nullptr;
  switch (field->kind) {
    case SourceField::Kind::subsource:
      for (const SubSource& part : each(source->subtype)) {
        if (part.subtype != field->subtype) continue;
        if (is_mark(*field)) {
          // A mark counts by its presence, so its text is not looked at and an empty value stands
          // for "set". add_text would drop a mark whose name is null.
          values.emplace_back();
        } else {
          add_text(&values, part.name);
        }
      }
      break;
    case SourceField::Kind::modifier:
      for (const OrgMod& part : each(name ? name->mod : nullptr)) {
        if (part.subtype == field->subtype) add_text(&values, part.subname);
      }
      break;
    case SourceField::Kind::taxname:
      if (organism) add_text(&values, organism->taxname);
      break;
    case SourceField::Kind::common_name:
      if (organism) add_text(&values, organism->common);
      break;
    case SourceField::Kind::lineage:
      if (name) add_text(&values, name->lineage);
      break;
    case SourceField::Kind::division:
      if (name) add_text(&values, name->div);
      break;
  }
  return values;
}

// Gives only a source that the object itself holds, without looking at its sequence. The object
// must not be null, since its choice is read at once; GetBioSourceFromObject tests that first.
BioSource* own_source(uint16_t type, void* object) {
  if (type == OBJ_SEQDESC) {
    auto* descriptor = static_cast<SeqDescr*>(object);
    return descriptor->choice == DESCR_SOURCE ? record_of<BioSource>(descriptor) : nullptr;
  }
  if (type == OBJ_SEQFEAT) {
    const auto* feature = static_cast<SeqFeat*>(object);
    return feature->data.choice == SEQFEAT_BIOSRC ? record_of<BioSource>(feature->data) : nullptr;
  }
  return nullptr;
}

// Visits descriptors before features. The same generic lambda serves both sets and sequences, so
// sources at each level the walk reaches are found. The visitor receives the descriptor or
// feature, not the source inside it, together with its item type.
template <class Visit>
void each_source(SeqEntry* entry, Visit visit) {
  const auto in_descriptors = [&](auto& record) {
    for (SeqDescr& descriptor : each(record.descr)) {
      if (own_source(OBJ_SEQDESC, &descriptor)) visit(uint16_t{OBJ_SEQDESC}, &descriptor);
    }
  };
  walk_entry(entry, in_descriptors, in_descriptors);
  each_feature_in(entry, [&](SeqFeat& feature) {
    if (own_source(OBJ_SEQFEAT, &feature)) visit(uint16_t{OBJ_SEQFEAT}, &feature);
  });
}

// ---- Features and molecules

// Of a coding region the name of its protein.
Values product_values(const SeqFeat* feature) {
  Values values;
  const auto add_names = [&](const ProtRef* protein) {
    for (const ValNode& name : each(protein ? protein->name : nullptr)) {
      add_text(&values, record_of<char>(&name));
    }
  };
  switch (feature->data.choice) {
    case SEQFEAT_CDREGION: {
      // A protein cross-reference on the coding region takes precedence. Only without one is the
      // protein feature on the sequence made by the region consulted, and if that is missing too,
      // add_names gets null and adds nothing.
      const ProtRef* protein = SeqMgrGetProtXref(feature);
      if (!protein) {
        const SeqFeat* name = SeqMgrGetBestProteinFeature(sequence_made_by(feature), nullptr);
        if (name) protein = record_of<ProtRef>(name->data);
      }
      add_names(protein);
      break;
    }
    case SEQFEAT_PROT:
      add_names(record_of<ProtRef>(feature->data));
      break;
    case SEQFEAT_RNA:
      // An RNA yields one value at most; an empty product name counts as no product.
      if (std::string name = GetRNAProductString(feature); !name.empty()) values.push_back(name);
      break;
    default:
      break;
  }
  return values;
}

Values molecule_values(Bioseq* sequence, uint16_t number) {
  if (!sequence) return {};
  if (number == MOLINFOFIELD_CLASS) {
    // Indexed by the sequence's own mol value, so the class needs no descriptor, unlike the
    // molecule type below, which comes from a MolInfo.
    static constexpr const char* kClasses[] = {nullptr, "DNA", "RNA", "AA", "NA"};
    const char* name = name_of(kClasses, sequence->mol);
    return name ? Values{name} : Values{};
  }
  static constexpr const char* kMolecules[] = {
      nullptr,  "genomic",         "pre-RNA", "mRNA",          "rRNA",         "tRNA",
      "snRNA",  "scRNA",           "peptide", "other-genetic", "genomic-mRNA", "cRNA",
      "snoRNA", "transcribed-RNA", "ncRNA",   "tmRNA"};
  const auto* info = first_record<MolInfo>(sequence, DESCR_MOLINFO);
  // "other" is chosen before the table is asked, and a missing descriptor ends as no value.
  const char* name = !info                          ? nullptr
                     : info->biomol == BIOMOL_OTHER ? "other"
                                                    : name_of(kMolecules, info->biomol);
  return name ? Values{name} : Values{};
}

// ---- Publications

const char* title_text(const Title* titles) {
  // A title of the plain name kind wins wherever it stands in the list; otherwise the first title
  // of whatever kind is used. An empty list gives null.
  for (const Title& title : each(titles)) {
    if (title.choice == TITLE_NAME) return record_of<char>(&title);
  }
  return titles ? record_of<char>(titles) : nullptr;
}

// What the different kinds of publication have in common. Both pointers are borrowed: the authors
// belong to the record, which is what lets set_publication_field change their affiliation through
// a Work.
struct Work {
  const char* title = nullptr;
  AuthList* authors = nullptr;
};

Work work_of(const Pub& publication) {
  // The cases below read fields of the record straight away, so a publication without data has to
  // leave here with an empty Work.
  if (!publication.data.pointer_value) return {};
  switch (publication.choice) {
    case PUB_GEN: {
      const auto* general = record_of<CitGen>(&publication);
      return {general->title, general->authors};
    }
    case PUB_SUB:
      // A submission has no title of its own to read, so it gets this fixed one.
      return {"Direct Submission", record_of<CitSub>(&publication)->authors};
    case PUB_ARTICLE: {
      const auto* article = record_of<CitArt>(&publication);
      return {title_text(article->title), article->authors};
    }
    case PUB_BOOK:
    case PUB_PROC:
    case PUB_MAN: {
      const auto* book = record_of<CitBook>(&publication);
      return {title_text(book->title), book->authors};
    }
    case PUB_PATENT: {
      const auto* patent = record_of<CitPat>(&publication);
      return {patent->title, patent->authors};
    }
    default:
      return {};
  }
}

// "Smith,J.R., Jones,A."
std::string authors_text(const AuthList* authors) {
  std::string text;
  for (const ValNode& node : each(authors->names)) {
    // Starts out empty for each author, so one without a name record is skipped below instead of
    // repeating the previous name.
    char name[256] = "";
    // The list's choice decides what its nodes hold: Author records for the standard form, plain
    // texts for the others.
    if (authors->choice == AUTHLIST_STD) {
      const auto* author = record_of<Author>(&node);
      if (author && author->name) PersonIdLabel(author->name, name, sizeof name, 1);
    } else {
      Qel_StringNCpy_0(name, record_of<char>(&node), sizeof name);
    }
    if (*name) text += (text.empty() ? "" : ", ") + std::string(name);
  }
  return text;
}

// The field of a submission's or work's affiliation that a number names; null for others.
char** affiliation_text(const Work& work, uint16_t number) {
  Affil* affil = work.authors ? work.authors->affil : nullptr;
  if (!affil) return nullptr;
  switch (number) {
    case PUBFIELD_AFFIL:
      // Returns the address of the slot rather than its text, so the same lookup serves reading
      // and replacing.
      return &affil->affil;
    case PUBFIELD_AFFIL_SUB:
      return &affil->sub;
    case PUBFIELD_AFFIL_COUNTRY:
      return &affil->country;
    default:
      return nullptr;
  }
}

Values publication_values(const Pub* publications, uint16_t number) {
  Values values;
  for (const Pub& publication : each(publications)) {
    // An equivalence holds a list of publications in its data. Recursing flattens it, so its
    // members' values join the result in order. GetPubFieldFromPub finds nothing for the
    // equivalence itself.
    if (publication.choice == PUB_EQUIV) {
      for (std::string& value : publication_values(record_of<Pub>(&publication), number)) {
        values.push_back(std::move(value));
      }
    } else if (auto value = GetPubFieldFromPub(&publication, number)) {
      values.push_back(std::move(*value));
    }
  }
  return values;
}

// ---- Setting

bool set_publication_field(Pub* publications, uint16_t number, const char* value,
                           ExistingText existing) {
  // The |= below always evaluates its right side, so every publication in the list is tried even
  // after one has changed. Numbers for which affiliation_text gives null, title and authors among
  // them, change nothing.
  bool changed = false;
  for (Pub& publication : each(publications)) {
    if (publication.choice == PUB_EQUIV) {
      changed |= set_publication_field(record_of<Pub>(&publication), number, value, existing);
    } else if (char** text = affiliation_text(work_of(publication), number)) {
      changed |= SetStringValue(text, value, existing);
    }
  }
  return changed;
}

// Appends a part to a list of modifiers or subsources, or sets the first one of its kind.
template <class Part, class Name>
bool set_part(Part** list, Part* (*make)(), uint8_t subtype, Name name, const char* value,
              ExistingText existing) {
  // Points at the link to a part, not at the part, so that appending to an empty list and to the
  // end of a longer one are the same assignment.
  Part** link = list;
  // With add_qual the second test holds for each part, so the loop runs to the end and a new part
  // is appended. Otherwise it stops at the first part of the subtype: in a list of strain,
  // isolate, replacing the isolate stops at the second part, while add_qual appends a third.
  while (*link && ((*link)->subtype != subtype || existing == ExistingText::add_qual)) {
    link = &(*link)->next;
  }
  if (*link) return SetStringValue(&((*link)->*name), value, existing);
  *link = make();
  (*link)->subtype = subtype;
  (*link)->*name = Qel_StringSave(value);
  return true;
}

// Creates missing levels of the record on the way to the slot, but only as deep as the field's
// kind needs.
bool set_source_field(BioSource* source, uint16_t number, const char* value,
                      ExistingText existing) {
  const SourceField* field = source_field(number);
  if (!source || !field) return false;
  // Subsources hang on the source itself, so they are done before an organism is created that they
  // don't need.
  if (field->kind == SourceField::Kind::subsource) {
    return set_part(&source->subtype, SubSourceNew, field->subtype, &SubSource::name, value,
                    existing);
  }
  if (!source->org) source->org = OrgRefNew();
  OrgRef* organism = source->org;
  if (field->kind == SourceField::Kind::taxname) {
    return SetStringValue(&organism->taxname, value, existing);
  }
  if (field->kind == SourceField::Kind::common_name) {
    return SetStringValue(&organism->common, value, existing);
  }
  // Reached only for modifiers, lineage and division, the kinds kept in the organism's name
  // record.
  if (!organism->orgname) organism->orgname = OrgNameNew();
  OrgName* name = organism->orgname;
  switch (field->kind) {
    case SourceField::Kind::modifier:
      return set_part(&name->mod, OrgModNew, field->subtype, &OrgMod::subname, value, existing);
    case SourceField::Kind::lineage:
      return SetStringValue(&name->lineage, value, existing);
    // Only division is left here, as the other kinds have returned above. A new kind needs its own
    // branch or its value would land in the division.
    default:
      return SetStringValue(&name->div, value, existing);
  }
}

// Takes the list by value, so the front text can be moved out of it.
std::optional<std::string> first_of(Values values) {
  return values.empty() ? std::nullopt : std::optional(std::move(values.front()));
}

}  // namespace

// ---- Objects

ValNode* GetObjectListForFieldType(uint8_t choice, SeqEntry* entry) {
  // Stays empty for features and publications, for which no objects are gathered. The nodes point
  // at the objects inside the entry, so they are of use only while the entry lives.
  ListBuilder<ValNodeFree> objects;
  if (choice == FIELD_SOURCE) {
    each_source(entry, [&](uint16_t type, void* object) { objects.add(uint8_t(type), object); });
  } else if (choice == FIELD_MOLINFO) {
    walk_entry(
        entry, [](BioseqSet&) {}, [&](Bioseq& sequence) { objects.add(OBJ_BIOSEQ, &sequence); });
  }
  return objects.release();
}

ValNode* FreeObjectList(ValNode* objects) { return ValNodeFree(objects); }

// A descriptor has no single sequence of its own here and gives null, so callers must expect that.
Bioseq* sequence_of_object(uint16_t type, void* object) {
  if (type == OBJ_BIOSEQ) return static_cast<Bioseq*>(object);
  if (type != OBJ_SEQFEAT) return nullptr;
  const auto* feature = static_cast<SeqFeat*>(object);
  const EntityScope own(feature);
  return BioseqFindFromSeqLoc(feature->location);
}

BioSource* GetBioSourceFromObject(uint16_t type, void* object) {
  if (!object) return nullptr;
  // The own source comes first, so a source feature is read by itself and not through the
  // descriptor of its sequence.
  if (BioSource* own = own_source(type, object)) return own;
  return first_record<BioSource>(sequence_of_object(type, object), DESCR_SOURCE);
}

Pubdesc* publication_of_object(uint16_t type, void* object) {
  if (type == OBJ_SEQDESC) {
    auto* descriptor = static_cast<SeqDescr*>(object);
    return descriptor->choice == DESCR_PUB ? record_of<Pubdesc>(descriptor) : nullptr;
  }
  if (type == OBJ_SEQFEAT) {
    const auto* feature = static_cast<SeqFeat*>(object);
    return feature->data.choice == SEQFEAT_PUB ? record_of<Pubdesc>(feature->data) : nullptr;
  }
  return nullptr;
}

// The id is found in a different place for each type: descriptors keep it in an index block that
// may be absent, features carry it in themselves, and sequences, sets and submissions are looked
// up by their address in the object manager.
uint16_t GetEntityIdFromObject(uint16_t type, const void* object) {
  if (!object) return 0;
  switch (type) {
    case OBJ_SEQDESC: {
      const IndexBlock* index = index_of(static_cast<const SeqDescr*>(object));
      return index ? index->entity_id : uint16_t{0};
    }
    case OBJ_SEQFEAT:
      return static_cast<const SeqFeat*>(object)->index.entity_id;
    case OBJ_BIOSEQ:
    case OBJ_BIOSEQSET:
    case OBJ_SEQSUB:
      return ObjMgrGetEntityIDForPointer(object);
    default:
      return 0;
  }
}

// ---- Values

std::vector<std::string> GetMultipleFieldValuesForObject(uint16_t type, void* object,
                                                         const FieldType& field) {
  if (!object) return {};
  switch (field.choice) {
    case FIELD_SOURCE:
      return source_values(GetBioSourceFromObject(type, object), field.number);
    case FIELD_FEATURE: {
      // Other objects become a null feature, which GetQualFromFeature answers with none. Features
      // therefore give one value at most, even when a protein has several names.
      const auto* feature = type == OBJ_SEQFEAT ? static_cast<SeqFeat*>(object) : nullptr;
      auto value = GetQualFromFeature(feature, field);
      return value ? Values{std::move(*value)} : Values{};
    }
    case FIELD_MOLINFO:
      return molecule_values(sequence_of_object(type, object), field.number);
    case FIELD_PUB: {
      const Pubdesc* publication = publication_of_object(type, object);
      return publication ? publication_values(publication->pub, field.number) : Values{};
    }
    default:
      return {};
  }
}

std::optional<std::string> GetFieldValueForObject(uint16_t type, void* object,
                                                  const FieldType& field) {
  return first_of(GetMultipleFieldValuesForObject(type, object, field));
}

std::optional<std::string> GetQualFromFeature(const SeqFeat* feature, const FieldType& field) {
  if (!feature || field.number != FEATUREFIELD_PRODUCT) return std::nullopt;
  // Type 0 accepts all features; another type must equal the feature's own.
  if (field.feature_type != 0 && field.feature_type != FindFeatDefType(feature)) {
    return std::nullopt;
  }
  return first_of(product_values(feature));
}

std::optional<std::string> GetSourceQualFromBioSource(const BioSource* source, uint16_t number) {
  return first_of(source_values(source, number));
}

std::optional<std::string> GetPubFieldFromPub(const Pub* publication, uint16_t number) {
  if (!publication) return std::nullopt;
  const Work work = work_of(*publication);
  // An author list in which no name could be read still gives an empty text, not none, so the
  // field counts as present.
  if (number == PUBFIELD_AUTHORS_INITIALS) {
    return work.authors ? std::optional(authors_text(work.authors)) : std::nullopt;
  }
  char* const* affiliation = affiliation_text(work, number);
  // For the title number affiliation_text has returned null, so the title is tested first and the
  // slot is read only when there is one.
  const char* text = number == PUBFIELD_TITLE ? work.title : affiliation ? *affiliation : nullptr;
  return text ? std::optional<std::string>(text) : std::nullopt;
}

PubStatus GetPubMLStatus(const Pub* publication) {
  if (!publication || !publication->data.pointer_value) return PubStatus::unknown;
  switch (publication->choice) {
    case PUB_GEN: {
      const char* text = record_of<CitGen>(publication)->cit;
      // The whole text has to be "unpublished", in upper or lower case; a longer citation that
      // merely contains the word counts as published.
      return Qel_StringICmp(text, "unpublished") == 0 ? PubStatus::unpublished
                                                      : PubStatus::published;
    }
    case PUB_SUB:
      return PubStatus::submission;
    case PUB_PATENT:
      return PubStatus::published;
    case PUB_ARTICLE: {
      const auto* article = record_of<CitArt>(publication);
      // The source pointer is a CitJour only when the article comes from a journal, so the cast
      // depends on this test. Articles from elsewhere, or without an imprint, are unknown.
      const auto* journal =
          article->from == CITART_JOURNAL ? static_cast<const CitJour*>(article->source) : nullptr;
      const Imprint* imprint = journal ? journal->imp : nullptr;
      if (!imprint) return PubStatus::unknown;
      return imprint->prepub == PREPUB_SUBMITTED || imprint->prepub == PREPUB_OTHER
                 ? PubStatus::unpublished
                 : PubStatus::published;
    }
    default:
      return PubStatus::unknown;
  }
}

// Replaces the text in the slot and frees the old one, so pointers to the old text are invalid
// afterwards. Of the modes only append_semi keeps what was there: "soil" and "water" give "soil;
// water". add_qual acts like replace here, since a single text has no list to add to.
bool SetStringValue(char** text, const char* value, ExistingText existing) {
  if (Qel_StringHasNoText(value)) return false;
  // Built completely before the old text is freed, so value may point into that very text.
  std::string whole = value;
  // A blank old text is not kept, which avoids a result that starts with "; ".
  if (existing == ExistingText::append_semi && Qel_StringDoesHaveText(*text)) {
    whole = std::string(*text) + "; " + value;
  }
  Qel_MemFree(*text);
  *text = Qel_StringSave(whole.c_str());
  return true;
}

bool SetFieldValueForObject(uint16_t type, void* object, const FieldType& field, const char* value,
                            ExistingText existing) {
  // Blank values are refused here because set_part stores the text of a new part unchecked. Even a
  // mark thus needs some text to be set, though it reads back as empty.
  if (!object || Qel_StringHasNoText(value)) return false;
  if (field.choice == FIELD_SOURCE) {
    // For a feature without its own source this changes the source of its sequence, and so the
    // value seen by all objects that share it.
    return set_source_field(GetBioSourceFromObject(type, object), field.number, value, existing);
  }
  // Molecule and feature fields end up with a null publication and return false.
  Pubdesc* publication = field.choice == FIELD_PUB ? publication_of_object(type, object) : nullptr;
  return publication && set_publication_field(publication->pub, field.number, value, existing);
}

// ---- Fields in use

std::vector<FieldType> GetSourceQualSampleFieldList(SeqEntry* entry) {
  // The span looks at the local parameter, which lives until the call returns.
  return GetSourceQualSampleFieldListForSeqEntryList({&entry, 1});
}

std::vector<FieldType> GetSourceQualSampleFieldListForSeqEntryList(
    std::span<SeqEntry* const> entries) {
  // Holds each number once and in ascending order, which gives the result its order.
  std::set<uint16_t> used;
  for (SeqEntry* entry : entries) {
    each_source(entry, [&](uint16_t type, void* object) {
      const BioSource* source = own_source(type, object);
      // Numbers start at 1 and only the table's rows are tried, so location and origin are not
      // reported.
      for (uint16_t number = 1; number <= std::size(kSourceFields); ++number) {
        if (!used.contains(number) && !source_values(source, number).empty()) used.insert(number);
      }
    });
  }
  std::vector<FieldType> fields;
  // erase returns how many elements it removed, so this both tests for the organism's name and
  // keeps the loop below from listing it again: strain and taxname come out as taxname, strain.
  if (used.erase(SOURCEFIELD_TAXNAME)) fields.push_back({FIELD_SOURCE, SOURCEFIELD_TAXNAME});
  for (const uint16_t number : used) fields.push_back({FIELD_SOURCE, number});
  return fields;
}

// Counts objects, not values: a source with two strains adds 1. An empty value counts as well, so
// marks are included.
int32_t GetAECRSampleFromObjectList(const ValNode* objects, const FieldType& field) {
  int32_t count = 0;
  for (const ValNode& object : each(objects)) {
    count += GetFieldValueForObject(object.choice, object.data.pointer_value, field).has_value();
  }
  return count;
}

}  // namespace quorl
