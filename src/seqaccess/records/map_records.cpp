#include "seqaccess/records/map_records.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

bool has_text(const ObjectId* id, const char* text) {
  return id && Qel_StringCmp(id->str, text) == 0;
}

bool is_set(const UserField* field) {
  return field && field->choice == USERFIELD_BOOL && field->data.bool_value;
}

const UserObject* annot_object(const SeqAnnot* annot, const char* type) {
  return annot ? find_user_object(annot->desc, ANNOTDESC_USER, type) : nullptr;
}
const UserObject* sequence_object(const Bioseq* sequence, const char* type) {
  return sequence ? find_user_object(sequence->descr, DESCR_USER, type) : nullptr;
}

const char* annot_text(const SeqAnnot* annot, uint8_t choice) {
  for (const AnnotDesc& descriptor : each(annot ? annot->desc : nullptr)) {
    if (descriptor.choice == choice) return record_of<char>(&descriptor);
  }
  return nullptr;
}

// What the history of a map calls a sequence: a number, and the database that it is from.
struct HistoryKey {
  int32_t kind, number;
};
std::optional<HistoryKey> history_key(const SeqId* id) {
  if (id && id->choice == SEQID_KX) return HistoryKey{0, id->data.int_value};
  if (!id || id->choice != SEQID_GENERAL) return std::nullopt;
  const auto* general = record_of<Dbtag>(id);
  if (!general->tag || general->tag->str) return std::nullopt;
  int32_t kind = 0;
  if (Qel_StringCmp(general->db, "QUANDOR") == 0) kind = 1;
  if (Qel_StringICmp(general->db, "FlyBase") == 0) kind = 2;
  if (Qel_StringCmp(general->db, "JACKSON") == 0) kind = 3;
  if (Qel_StringCmp(general->db, "JRGP") == 0) kind = 4;
  return HistoryKey{kind, general->tag->id};
}

MapKind kind_of(const SeqFeat* first) {
  switch (first ? first->data.choice : 0) {
    case SEQFEAT_GENE:
      return MapKind::genes;
    case SEQFEAT_RSITE:
      return MapKind::restriction_sites;
    case SEQFEAT_USER:
      return MapKind::bands;
    default:
      return MapKind::other;
  }
}

}  // namespace

const UserObject* find_user_object(const ValNode* descriptors, uint8_t choice, const char* type) {
  for (const ValNode& descriptor : each(descriptors)) {
    if (descriptor.choice != choice) continue;
    const auto* object = record_of<UserObject>(&descriptor);
    if (object && has_text(object->type, type)) return object;
  }
  return nullptr;
}

const UserField* find_user_field(const UserObject* object, const char* label) {
  for (const UserField& field : each(object ? object->data : nullptr)) {
    if (has_text(field.label, label)) return &field;
  }
  return nullptr;
}

const char* field_text(const UserField* field) {
  return field && field->choice == USERFIELD_STR
             ? static_cast<const char*>(field->data.pointer_value)
             : nullptr;
}
int32_t field_number(const UserField* field, int32_t missing) {
  return field && field->choice == USERFIELD_INT ? field->data.int_value : missing;
}

bool is_annot_for_hist_alignment(const SeqAnnot* annot) {
  return annot && annot->type == ANNOT_ALIGN &&
         is_set(find_user_field(annot_object(annot, "Hist Seqalign"), "Hist Seqalign"));
}

int32_t GetEquivAlignType(const SeqAnnot* annot) {
  const UserObject* object = annot_object(annot, "Equiv Alignment");
  return field_number(object ? object->data : nullptr, -1);
}

bool annot_is_user_defined(const SeqAnnot* annot) { return annot_object(annot, "User Feature"); }

const char* GetAnnotTitle(const SeqAnnot* annot) { return annot_text(annot, ANNOTDESC_TITLE); }
const char* annot_name(const SeqAnnot* annot) { return annot_text(annot, ANNOTDESC_NAME); }

SeqAnnot* get_FISH_align(const Bioseq* sequence) {
  for (SeqAnnot& annot : each(sequence ? sequence->annot : nullptr)) {
    const UserObject* object = annot_object(&annot, "Hist Seqalign");
    if (is_annot_for_hist_alignment(&annot) && is_set(find_user_field(object, "FISH Align"))) {
      return &annot;
    }
  }
  return nullptr;
}

bool is_lod_score_annot(const SeqAnnot* annot) {
  if (!annot || annot->type != ANNOT_FTABLE) return false;
  const auto* first = static_cast<const SeqFeat*>(annot->data);
  return first && first->data.choice == SEQFEAT_USER &&
         Qel_StringCmp(annot_name(annot), "LOD Score") == 0;
}

int32_t GetLODScoreNumber(const Bioseq* sequence) {
  int32_t count = 0;
  for (const SeqAnnot& annot : each(sequence ? sequence->annot : nullptr)) {
    count += is_lod_score_annot(&annot);
  }
  return count;
}

uint8_t GetLODScoreBitValue(const SeqFeat& feature) {
  if (feature.data.choice != SEQFEAT_USER) return 0;
  const auto* object = record_of<UserObject>(feature.data);
  if (!object || !has_text(object->type, "LOD Score Value")) return 0;
  return uint8_t(field_number(find_user_field(object, "Bit Value")));
}

MapKind get_Bioseq_type(const Bioseq* sequence) {
  switch (sequence ? sequence->repr : 0) {
    case REPR_VIRTUAL:
      return MapKind::other;
    case REPR_SEG:
    case REPR_REF:
    case REPR_DELTA:
      return MapKind::assembled;
    case REPR_MAP:
      break;
    default:
      return MapKind::residues;
  }
  if (const SeqFeat* first = sequence_map(sequence)) return kind_of(first);
  for (const SeqAnnot& annot : each(sequence->annot)) {
    if (annot.type == ANNOT_FTABLE) return kind_of(static_cast<const SeqFeat*>(annot.data));
  }
  return MapKind::other;
}

const NumReal* getBioseqNumbering(const Bioseq* sequence) {
  for (const SeqDescr& descriptor : each(sequence ? sequence->descr : nullptr)) {
    if (descriptor.choice != DESCR_NUM) continue;
    const auto* numbering = record_of<Numbering>(&descriptor);
    if (numbering && numbering->choice == NUMBERING_REAL) return record_of<NumReal>(numbering);
  }
  return nullptr;
}

bool IsSeqIndexMap(const Bioseq* sequence) {
  for (const SeqDescr& descriptor : each(sequence ? sequence->descr : nullptr)) {
    if (descriptor.choice == DESCR_COMMENT &&
        Qel_StringCmp(record_of<char>(&descriptor), "Sequence Index Map") == 0) {
      return true;
    }
  }
  return false;
}

bool BioseqHasMapLegend(const Bioseq* sequence) { return sequence_object(sequence, "MapLegend"); }
bool SeqLocListHasLegend(const SeqLoc* locations) {
  return std::ranges::any_of(each(locations), [](const SeqLoc& location) {
    const SeqId* id = SeqLocId(&location);
    return id && BioseqHasMapLegend(BioseqFind(id));
  });
}
bool BioseqHasLandMark(const Bioseq* sequence) { return sequence_object(sequence, "LandMark"); }

std::vector<std::string> LoadLandMarkGene(SeqEntry* entry) {
  std::vector<std::string> names;
  walk_entry(
      entry, [](BioseqSet&) {},
      [&](Bioseq& sequence) {
        const UserObject* landmarks = sequence_object(&sequence, "LandMark");
        for (const UserField& field : each(landmarks ? landmarks->data : nullptr)) {
          if (const char* name = field_text(&field)) names.emplace_back(name);
        }
      });
  return names;
}

bool sequence_has_alignment(const Bioseq* master, const SeqId* id) {
  const std::optional<HistoryKey> key = history_key(id);
  const UserObject* history = key ? sequence_object(master, "History") : nullptr;
  return std::ranges::any_of(each(history ? history->data : nullptr), [&](const UserField& field) {
    return field.label && field.label->id == key->kind && field.choice == USERFIELD_INT &&
           field.data.int_value == key->number;
  });
}

bool is_sequenced(const SeqLoc* location) {
  const auto* point = location->choice == SEQLOC_PNT ? record_of<SeqPnt>(location) : nullptr;
  return !point || !point->fuzz || point->fuzz->choice != FUZZ_LIM || point->fuzz->a != LIM_UNK;
}

ContigDatabase FindContigDB(const SeqId* ids) {
  for (const SeqId& id : each(ids)) {
    if (id.choice != SEQID_GENERAL) continue;
    const char* database = record_of<Dbtag>(&id)->db;
    if (Qel_StringCmp(database, "MIT") == 0) return ContigDatabase::mit;
    if (Qel_StringCmp(database, "NHGRI") == 0) return ContigDatabase::nhgri;
  }
  return ContigDatabase::none;
}

Band get_band_type(const UserObject* band) {
  static constexpr std::pair<const char*, Band> kObjects[] = {{"BND", Band::boundary},
                                                              {"HET", Band::heterochromatin},
                                                              {"TEL", Band::telomere},
                                                              {"CEN", Band::centromere}};
  static constexpr std::pair<const char*, Band> kTypes[] = {{"Point", Band::point},
                                                            {"GiemsaPos", Band::giemsa_positive},
                                                            {"GiemsaNeg", Band::giemsa_negative},
                                                            {"Acrocentric", Band::acrocentric},
                                                            {"VariableReg", Band::variable}};
  if (!band) return Band::none;
  for (const auto& [name, type] : kObjects) {
    if (has_text(band->type, name)) return type;
  }
  const char* band_type = field_text(find_user_field(band, "BandType"));
  for (const auto& [name, type] : kTypes) {
    if (Qel_StringCmp(band_type, name) == 0) return type;
  }
  return Band::none;
}

BandGroup ck_cyto_type(const SeqFeat& feature) {
  if (feature.data.choice != SEQFEAT_USER) return BandGroup::none;
  const Band band = get_band_type(record_of<UserObject>(feature.data));
  return band == Band::none   ? BandGroup::none
         : band < Band::point ? BandGroup::place
                              : BandGroup::band;
}

std::string get_band_name(const UserObject* band) {
  const char* name = field_text(find_user_field(band, "BandName"));
  return name ? name : "";
}

}  // namespace quorl
