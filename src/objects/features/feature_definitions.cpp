/*
 * Keeps one table of feature definitions for the whole process and uses it to translate between a
 * feature, its subtype (FEATDEF_...), its kind of data (SEQFEAT_...) and its labels.
 * FeatDefSetLoad fills the table under a mutex, and each function that reads the table calls it
 * first, directly or through feature_definition. FindFeatDefType leads from a feature to the
 * subtype, with which the definition and its names are then found. Returned definitions, groups
 * and labels point into the table, so callers must not free them.
 */
#include "objects/features/feature_definitions.h"

#include <algorithm>
#include <mutex>
#include <vector>

#include "objects/codec/builtin_values.h"
#include "objects/codec/codec.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/module_texts.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {
constexpr std::string_view texts[] = {modules::kZorvFeatDef_asn};
}

constinit Unit feature_definition_unit{.tree_name = "asnfdef.h60", .texts = texts};
bool FeatDefAsnLoad() { return feature_definition_unit.load(); }

namespace {
constexpr Unit& unit = feature_definition_unit;
}

RECORD(FeatDef, "FeatDef", FIELD(typelabel), FIELD(menulabel), FIELD(featdef_key),
       FIELD(seqfeat_key), FIELD(entrygroup), FIELD(displaygroup), FIELD(molgroup))
LIST_FUNCTIONS(FeatDef, FeatDefSet, list<kFeatDef>, "FeatDefSet")
RECORD(FeatDispGroup, "FeatDispGroup", FIELD(groupkey), FIELD(groupname))
LIST_FUNCTIONS(FeatDispGroup, FeatDispGroupSet, list<kFeatDispGroup>, "FeatDispGroupSet")

namespace {

// The process's table. The first thread that asks for it loads it.
struct Definitions {
  FeatDispGroup* groups;
  FeatDef* defs;
};
// Starts out zeroed; a null defs means that the table is not loaded yet.
Definitions definitions;
// Never destroyed: other threads may still label features when the program exits.
std::vector<FeatDef*>& definition_by_key = *new std::vector<FeatDef*>;
// Held only during loading. Nothing here changes the table afterwards, so functions that have
// called FeatDefSetLoad walk it without the lock.
std::mutex definitions_mutex;

DESCRIBE_AS(definition_set, Definitions, "FeatDefGroupSet", traits_of<Definitions>(),
            FIELD_AS(groups, filled_list<kFeatDispGroup>), FIELD_AS(defs, filled_list<kFeatDef>))

bool read_definitions(AsnIo* in) {
  auto* read = static_cast<Definitions*>(definition_set.read_new(in, nullptr));
  if (!read) return false;
  definitions = *read;
  // Frees only the outer record. Its two chains now belong to the process's table, so they must
  // not be freed with it.
  Qel_MemFree(read);
  // The index is the position in the file, not the key that the definition states. Definition 3 is
  // found under key 3 only because three others, with the keys 0 to 2, come before it. A gap or a
  // swap in the values would shift the lookups.
  for (FeatDef& definition : each(definitions.defs)) definition_by_key.push_back(&definition);
  return true;
}

template <class T>
int16_t length_of(const T* list) {
  return static_cast<int16_t>(std::ranges::distance(each(list)));
}

}  // namespace

FeatDef* FeatDefSetLoad() {
  constexpr BuiltinValues kBuiltin{modules::kFeatureDefinitions_val, "USE_FEATDEF_FILE",
                                   "featdef.val", "FeatDefSetTableLoad", SEV_FATAL};
  const std::lock_guard hold(definitions_mutex);
  // After a failed load defs is still null, so the next call tries again.
  if (!definitions.defs) load_values(kBuiltin, read_definitions);
  return definitions.defs;
}

int16_t FeatDefNum() { return length_of(FeatDefSetLoad()); }
int16_t DispGroupNum() {
  // Called for its effect: the groups are loaded together with the definitions.
  FeatDefSetLoad();
  return length_of(definitions.groups);
}

// To walk a group, start with null and pass each result back as previous. At the end the result is
// null, and key and menulabel keep what the last match gave them. Both outputs may be null.
FeatDef* FeatDefFindNext(const FeatDef* previous, uint8_t* key, const char** menulabel,
                         uint8_t group, bool by_display_group) {
  constexpr uint8_t kAnyGroup = 255;
  FeatDef* first = FeatDefSetLoad();
  for (FeatDef& definition : each(previous ? previous->next : first)) {
    const uint8_t own = by_display_group ? definition.displaygroup : definition.entrygroup;
    // With group 2, a definition whose own group is 1 is passed over; 255 accepts each definition.
    if (group != kAnyGroup && group != own) continue;
    if (key) *key = definition.featdef_key;
    if (menulabel) *menulabel = definition.menulabel;
    return &definition;
  }
  return nullptr;
}

FeatDispGroup* DispGroupFindNext(const FeatDispGroup* previous, uint8_t* groupkey,
                                 const char** groupname) {
  FeatDefSetLoad();
  FeatDispGroup* group = previous ? previous->next : definitions.groups;
  if (!group) return nullptr;
  if (groupkey) *groupkey = group->groupkey;
  if (groupname) *groupname = group->groupname;
  return group;
}

FeatDef* feature_definition(uint8_t key) {
  // The order matters: the index is still empty before FeatDefSetLoad has run. A key past the end,
  // such as 255 in a shorter table, gives null.
  return FeatDefSetLoad() && key < definition_by_key.size() ? definition_by_key[key] : nullptr;
}

uint8_t FindFeatFromFeatDefType(uint8_t subtype) {
  const FeatDef* definition = feature_definition(subtype);
  return definition ? definition->seqfeat_key : uint8_t{0};
}

// ---- The definition of a feature

namespace {

uint8_t protein_key(const ProtRef& protein) {
  switch (protein.processed) {
    case PROT_NOT_SET:
      return FEATDEF_PROT;
    case PROT_PREPROTEIN:
      return FEATDEF_PREPROTEIN;
    case PROT_MATURE:
      return FEATDEF_MAT_PEPTIDE_AA;
    case PROT_SIGNAL_PEPTIDE:
      return FEATDEF_SIG_PEPTIDE_AA;
    case PROT_TRANSIT_PEPTIDE:
      return FEATDEF_TRANSIT_PEPTIDE_AA;
    default:
      return FEATDEF_BAD;
  }
}

// The type decides, except for RNA_OTHER, where a name may tell more: named "ncRNA" in upper or
// lower case it becomes FEATDEF_NCRNA, with another name it stays FEATDEF_OTHERRNA. Type values
// without a case give FEATDEF_BAD.
uint8_t rna_key(const RnaRef& rna) {
  switch (rna.type) {
    case RNA_PREMSG:
      return FEATDEF_PRERNA;
    case RNA_MRNA:
      return FEATDEF_MRNA;
    case RNA_TRNA:
      return FEATDEF_TRNA;
    case RNA_RRNA:
      return FEATDEF_RRNA;
    case RNA_SNRNA:
      return FEATDEF_SNRNA;
    case RNA_SCRNA:
      return FEATDEF_SCRNA;
    case RNA_SNORNA:
      return FEATDEF_SNORNA;
    case RNA_NCRNA:
      return FEATDEF_NCRNA;
    case RNA_TMRNA:
      return FEATDEF_TMRNA;
    case RNA_UNKNOWN:
    case RNA_MISCRNA:
      return FEATDEF_OTHERRNA;
    case RNA_OTHER:
      break;
    default:
      return FEATDEF_BAD;
  }
  // Older records name the newer kinds.
  const char* name = rna.ext.choice == RNAEXT_NAME ? record_of<char>(rna.ext) : nullptr;
  if (!Qel_StringICmp(name, "ncRNA")) return FEATDEF_NCRNA;
  if (!Qel_StringICmp(name, "tmRNA")) return FEATDEF_TMRNA;
  return FEATDEF_OTHERRNA;
}

uint8_t imported_key(const char* flat_file_key) {
  for (const FeatDef& definition : each(FeatDefSetLoad())) {
    // Only definitions of imported features count, so a key cannot match a feature of another kind
    // that has the same label. Case matters here. An unknown key gives FEATDEF_BAD, and labels
    // then show the key itself in brackets.
    if (definition.seqfeat_key == SEQFEAT_IMP &&
        !Qel_StringCmp(definition.typelabel, flat_file_key)) {
      return definition.featdef_key;
    }
  }
  return FEATDEF_BAD;
}

}  // namespace

uint8_t FindFeatDefType(const SeqFeat* feature) {
  if (!feature) return FEATDEF_BAD;
  const SeqFeatData& data = feature->data;
  switch (data.choice) {
    case SEQFEAT_GENE:
      return FEATDEF_GENE;
    case SEQFEAT_ORG:
      return FEATDEF_ORG;
    case SEQFEAT_CDREGION:
      return FEATDEF_CDS;
    case SEQFEAT_PROT:
      // A protein or an RNA without its data still gets a general subtype. An imported feature
      // does not, because its key is all that tells its subtype.
      return data.value.pointer_value ? protein_key(*record_of<ProtRef>(data))
                                      : uint8_t{FEATDEF_PROT};
    case SEQFEAT_RNA:
      return data.value.pointer_value ? rna_key(*record_of<RnaRef>(data))
                                      : uint8_t{FEATDEF_OTHERRNA};
    case SEQFEAT_PUB:
      return FEATDEF_PUB;
    case SEQFEAT_SEQ:
      return FEATDEF_SEQ;
    case SEQFEAT_IMP:
      return data.value.pointer_value ? imported_key(record_of<ImpFeat>(data)->key)
                                      : uint8_t{FEATDEF_BAD};
    // Needs its own case: by the formula below, 21 - 9 + 74 would give 86, which is
    // FEATDEF_PREPROTEIN.
    case SEQFEAT_CLONE:
      return FEATDEF_CLONE;
    default:
      break;
  }
  // The others have one definition each, in the same order.
  if (data.choice < SEQFEAT_REGION || data.choice > SEQFEAT_BIOSRC) return FEATDEF_BAD;
  // A site gives 12 - 9 + 74 = 77, which is FEATDEF_SITE. This holds only while both enums keep
  // the same order from REGION to BIOSRC.
  return static_cast<uint8_t>(data.choice - SEQFEAT_REGION + FEATDEF_REGION);
}

const char* FindKeyFromFeatDefType(uint8_t subtype, bool flat) {
  if (flat) {
    // Flat files have fewer keys, so several subtypes share one and the way back is not unique.
    // Subtypes that are not listed use the label from the table.
    switch (subtype) {
      case FEATDEF_GENE:
        return "gene";
      case FEATDEF_PROT:
        return "Protein";
      case FEATDEF_PRERNA:
        return "precursor_RNA";
      case FEATDEF_OTHERRNA:
        return "misc_RNA";
      case FEATDEF_REGION:
      case FEATDEF_COMMENT:
      case FEATDEF_BOND:
      case FEATDEF_SITE:
        return "misc_feature";
      case FEATDEF_BIOSRC:
        return "source";
      default:
        break;
    }
  }
  const FeatDef* definition = feature_definition(subtype);
  return definition ? definition->typelabel : nullptr;
}

}  // namespace quorl
