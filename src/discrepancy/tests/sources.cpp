// Sources that lack a qualifier which their organism, sequence or features ask for, or have one
// that they should not.
#include "discrepancy/phrases.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "record_utils/fields/constraints.h"
#include "record_utils/fields/field_values.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {
namespace {

bool IsMissingRequiredClone(const BioSource* source) {
  if (!contains_any_case(taxname_of(source), "uncultured") &&
      !first_subsource(source, SUBSOURCE_ENVIRONMENTAL_SAMPLE)) {
    return false;
  }
  if (first_subsource(source, SUBSOURCE_CLONE)) return false;
  for (const OrgMod& one : each(modifiers_of(source))) {
    if (one.subtype == ORGMOD_ISOLATE && contains_any_case(one.subname, "gel band")) return false;
  }
  return true;
}

// The number at the start of a text, 0 for none.
int32_t number_at(const char* text) {
  int64_t number = 0;
  for (text = SkipSpaces(text); is_digit(*text) && number < INT32_MAX / 10; ++text) {
    number = number * 10 + (*text - '0');
  }
  return int32_t(number);
}

// "Influenza A virus (A/duck/Alberta/35/1976(H1N1))", "Influenza B virus (B/Brisbane/60/2008)".
int32_t strain_year(const char* taxname) {
  if (taxname[10] == 'A') {
    const char* open = std::strchr(taxname, '(');
    const char* end = open ? std::strchr(open + 1, '(') : nullptr;
    if (!end) return 0;
    while (is_space(end[-1])) --end;
    while (is_digit(end[-1])) --end;
    return number_at(end);
  }
  const char* slash = std::strrchr(taxname, '/');
  return slash ? number_at(slash + 1) : 0;
}

bool DoInfluenzaStrainAndCollectionDateMisMatch(const BioSource* source) {
  const std::string_view taxname = taxname_of(source) ? taxname_of(source) : "";
  if (!taxname.starts_with("Influenza A virus ") && !taxname.starts_with("Influenza B virus ")) {
    return false;
  }
  const int32_t year = strain_year(taxname.data());
  const SubSource* date = first_subsource(source, SUBSOURCE_COLLECTION_DATE);
  if (year <= 0 || !date || !date->name) return true;
  const char* hyphen = std::strrchr(date->name, '-');
  return number_at(hyphen ? hyphen + 1 : date->name) != year;
}

ObjectList objects_that_match(Entries entries, uint8_t kind,
                              const ConstraintChoiceSet& conditions) {
  ObjectList found;
  for (SeqEntry* entry : entries) {
    ValNode* objects = GetObjectListForFieldType(kind, entry);
    for (const ValNode& one : each(objects)) {
      if (DoesObjectMatchConstraintChoiceSet(one.choice, one.data.pointer_value, conditions)) {
        found.push_back({one.choice, one.data.pointer_value});
      }
    }
    FreeObjectList(objects);
  }
  return found;
}

SourceConstraint starts_with(uint16_t field, const char* text, bool not_present = false) {
  return {field,
          StringConstraint{
              .match_text = text, .match_location = MatchAt::start, .not_present = not_present}};
}

void set_genome(const ObjectList& objects, uint8_t genome) {
  for (const DiscrepancyObject& one : objects) {
    if (BioSource* source = GetBioSourceFromObject(one.type, one.object)) source->genome = genome;
  }
}

template <class Test>
bool has_qualifier(const SeqFeat* feature, const char* name, Test test) {
  for (const VQQual& one : each(feature->qual)) {
    if (Qel_StringCmp(one.qual, name) == 0 && test(one.val)) return true;
  }
  return false;
}
bool is_microsatellite(const char* value) {
  return Qel_StringICmp(value, "microsatellite") == 0 ||
         Qel_StringNICmp(value, "microsatellite:", 15) == 0;
}
bool is_tandem(const SeqFeat* feature) {
  return has_qualifier(feature, "rpt_type",
                       [](const char* value) { return Qel_StringCmp(value, "tandem") == 0; });
}

// The source descriptors of sequences, once for each sequence that they apply to.
template <class Test>
ObjectList sources_of_sequences(Entries entries, Test test) {
  ObjectList found;
  each_sequence(entries, [&](Bioseq* sequence) {
    SeqDescr* descriptor = first_descriptor(sequence, DESCR_SOURCE);
    if (descriptor && test(sequence, record_of<BioSource>(descriptor))) {
      found.push_back(object_of(descriptor));
    }
  });
  return found;
}

}  // namespace

void FindInfluenzaStrainCollectionDateMismatches(ItemList* items, Entries entries) {
  add_item(items, DISC_INFLUENZA_DATE_MISMATCH,
           "%d influenza strains conflict with collection date",
           CollectBioSources(entries, DoInfluenzaStrainAndCollectionDateMisMatch));
}

void FindMissingViralQuals(ItemList* items, Entries entries) {
  ObjectList no_date, no_country, no_host;
  const auto check = [&](const BioSource* source, const DiscrepancyObject& object) {
    if (!Qel_StringStr(lineage_of(source), "Viruses")) return;
    if (!first_subsource(source, SUBSOURCE_COLLECTION_DATE)) no_date.push_back(object);
    if (!first_subsource(source, SUBSOURCE_COUNTRY)) no_country.push_back(object);
    if (!first_modifier(source, ORGMOD_NAT_HOST)) no_host.push_back(object);
  };
  // Features first.
  for (size_t i = 0; i < entries.size(); ++i) {
    for (const uint16_t type : {OBJ_SEQFEAT, OBJ_SEQDESC}) {
      each_source(entries.subspan(i, 1), [&](const BioSource* source, const auto& object) {
        if (object.type == type) check(source, object);
      });
    }
  }
  ItemList parts;
  constexpr const char* kFormat = "%d virus organisms are missing suggested qualifier %s";
  add_item(&parts, DISC_MISSING_VIRAL_QUALS, kFormat, std::move(no_date), {"collection date"});
  add_item(&parts, DISC_MISSING_VIRAL_QUALS, kFormat, std::move(no_country), {"country"});
  add_item(&parts, DISC_MISSING_VIRAL_QUALS, kFormat, std::move(no_host), {"specific-host"});
  if (parts.empty()) return;
  ObjectList all = ItemListFromSubcategories(parts);
  RemoveDuplicateItems(&all);
  add_item(items, DISC_MISSING_VIRAL_QUALS, "%d virus organisms are missing required qualifiers",
           std::move(all));
  items->back().subcategories = std::move(parts);
}

void FindRequiredClones(ItemList* items, Entries entries) {
  add_item(items, DISC_REQUIRED_CLONE, "%d biosources are missing required clone value",
           CollectBioSources(entries, IsMissingRequiredClone));
}

void CheckRetroviridaeDNA(ItemList* items, Entries entries) {
  add_item(items, DISC_RETROVIRIDAE_DNA,
           "%d Retroviridae biosources on DNA sequences are not proviral",
           sources_of_sequences(entries, [](const Bioseq* sequence, const BioSource* source) {
             return sequence->mol == MOL_DNA && source->genome != GENOME_PROVIRAL &&
                    Qel_StringStr(lineage_of(source), "Retroviridae");
           }));
}
void MakeLocationProviral(const ObjectList& objects, FixLog*) {
  set_genome(objects, GENOME_PROVIRAL);
}

void CheckForMapChromosomeConflicts(ItemList* items, Entries entries) {
  add_item(items, DISC_MAP_CHROMOSOME_CONFLICT,
           "%d sources on eukaryotic sequences have map but not chromosome",
           sources_of_sequences(entries, [](Bioseq* sequence, const BioSource* source) {
             return sequence->mol != MOL_AA && first_subsource(source, SUBSOURCE_MAP) &&
                    !first_subsource(source, SUBSOURCE_CHROMOSOME) && IsEukaryotic(sequence);
           }));
}

void CheckMitochondrionRequired(ItemList* items, Entries entries) {
  const auto needs_mitochondrion = [](Bioseq* sequence) {
    if (!features_on(sequence, 0, FEATDEF_D_LOOP).empty()) return true;
    for (const FeatureIndexContext& at : features_on(sequence, 0, FEATDEF_MISC_FEATURE)) {
      if (contains_any_case(at.feature->comment, "control region")) return true;
    }
    return false;
  };
  add_item(items, DISC_MITOCHONDRION_REQUIRED,
           "%d bioseqs have D-loop or control region misc_feature, but are do not have "
           "mitochondrial source",
           collect_sequences(entries, [&](Bioseq* sequence) {
             const auto* source = first_record<BioSource>(sequence, DESCR_SOURCE);
             return (!source || source->genome != GENOME_MITOCHONDRION) &&
                    needs_mitochondrion(sequence);
           }));
}
void MakeLocationMitochondrial(const ObjectList& objects, FixLog*) {
  set_genome(objects, GENOME_MITOCHONDRION);
}

void FindBacteriaIsolate(ItemList* items, Entries entries) {
  add_item(items, DISC_BACTERIA_SHOULD_NOT_HAVE_ISOLATE, "%d bacterial biosources have isolate",
           objects_that_match(entries, FIELD_SOURCE,
                              {starts_with(SOURCEFIELD_LINEAGE, "Bacteria"),
                               SourceConstraint{SOURCEFIELD_ISOLATE, {}},
                               starts_with(SOURCEFIELD_ISOLATE, "DGGE gel band", true)}));
}

void FindBacteriamRNA(ItemList* items, Entries entries) {
  add_item(items, DISC_BACTERIA_SHOULD_NOT_HAVE_MRNA, "%d bacterial sequences have mRNA features",
           objects_that_match(
               entries, FIELD_MOLINFO,
               {starts_with(SOURCEFIELD_LINEAGE, "Bacteria"), SequenceConstraint{FEATDEF_MRNA}}));
}

void FindMetagenomic(ItemList* items, Entries entries) {
  add_item(
      items, DISC_METAGENOMIC, "%d biosources have metagenomic qualifier",
      objects_that_match(entries, FIELD_SOURCE, {SourceConstraint{SOURCEFIELD_METAGENOMIC, {}}}));
}

void FindMetagenomeSource(ItemList* items, Entries entries) {
  add_item(items, DISC_METAGENOME_SOURCE, "%d biosources have metagenome_source qualifier",
           objects_that_match(entries, FIELD_SOURCE,
                              {SourceConstraint{SOURCEFIELD_METAGENOME_SOURCE, {}}}));
}

void FindBadBacterialGeneNames(ItemList* items, Entries entries) {
  ObjectList bad;
  each_sequence(entries, [&](Bioseq* sequence) {
    const auto* source = first_record<BioSource>(sequence, DESCR_SOURCE);
    if (!contains_any_case(lineage_of(source), "Bacteria")) return;
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_GENE)) {
      const auto* gene = record_of<GeneRef>(at.feature->data);
      if (gene && gene->locus && !(*gene->locus >= 'a' && *gene->locus <= 'z')) {
        bad.push_back(object_of(at.feature));
      }
    }
  });
  add_item(items, DISC_BAD_BACTERIAL_GENE_NAME, "%d genes do not start with lowercase letters",
           std::move(bad));
}

void CheckMicrosatelliteRepeatType(ItemList* items, Entries entries) {
  add_item(items, DISC_MICROSATELLITE_REPEAT_TYPE,
           "%d microsatellites do not have a repeat type of tandem",
           collect_features(entries, [](const SeqFeat* feature) {
             return FindFeatDefType(feature) == FEATDEF_REPEAT_REGION &&
                    has_qualifier(feature, "satellite", is_microsatellite) && !is_tandem(feature);
           }));
}

void AddRepeatTypeTandem(const ObjectList& objects, FixLog*) {
  for (const DiscrepancyObject& one : objects) {
    if (one.type != OBJ_SEQFEAT) continue;
    auto* feature = static_cast<SeqFeat*>(one.object);
    if (is_tandem(feature)) continue;
    VQQual* type = VQQualNew();
    type->qual = Qel_StringSave("rpt_type");
    type->val = Qel_StringSave("tandem");
    type->next = feature->qual;
    feature->qual = type;
  }
}

}  // namespace quorl
