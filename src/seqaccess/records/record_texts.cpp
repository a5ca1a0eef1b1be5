#include "seqaccess/records/record_texts.h"

#include <cstdio>
#include <iterator>
#include <string>

#include "objects/descriptor.h"
#include "objects/general.h"
#include "objects/visitors.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr const char* kMethods[] = {
    "conceptual translation",
    "direct peptide sequencing",
    "conceptual translation with partial peptide sequencing",
    "sequenced peptide, ordered by overlap",
    "sequenced peptide, ordered by homology",
    "conceptual translation supplied by author",
};

struct CommonName {
  const char *common, *scientific;
};
// The first match counts.
constexpr CommonName kCommonNames[] = {
    {"Chinese hamsters", "Cricetulus sp."},
    {"Syrian golden hamsters", "Mesocricetus auratus"},
    {"Syrian hamsters", "Mesocricetus sp."},
    {"barley", "Hordeum sp."},
    {"carrots", "Daucus sp."},
    {"cats", "Felis sp."},
    {"cattles", "Bos sp."},
    {"chickens", "Gallus sp."},
    {"chimpanzees", "Pan sp."},
    {"chimpanzes", "Pan sp."},
    {"corn", "Zea sp."},
    {"cucumber", "Cucumis sativus"},
    {"dogs", "Canis sp."},
    {"goats", "Capra sp."},
    {"gorillas", "Gorilla sp."},
    {"guinea pigs", "Cavia sp."},
    {"hamsters", "Cricetidae gen. sp."},
    {"horses", "Equus sp."},
    {"humans", "Homo sapiens"},
    {"maize", "Zea sp."},
    {"mice", "Mus sp."},
    {"mouse", "Mus sp."},
    {"peas", "Pisum sp."},
    {"potatoes", "Solanum sp."},
    {"potato", "Solanum sp."},
    {"quails", "Phasianidae gen. sp."},
    {"rabbits", "Oryctolagus sp."},
    {"rats", "Rattus sp."},
    {"rices", "Oryza sp."},
    {"sheeps", "Ovis sp."},
    {"sorghums", "Sorghum sp."},
    {"soybeans", "Glycine sp."},
    {"spinach", "Spinacia sp."},
    {"swine", "Sus sp."},
    {"tobacco", "Nicotiania sp."},
    {"tomatoes", "Lycopersicon sp."},
    {"tomato", "Lycopersicon sp."},
    {"turkeys", "Meleagris sp."},
    {"wheat", "Triticum sp."},
    {"zebrafish", "Brachydanio sp."},
};

constexpr char kQualifierClass[] = "ZORV";
constexpr char kQualifierLabel[] = "qual_loc";

ObjectId* numbered(int32_t number) {
  ObjectId* id = ObjectIdNew();
  id->id = number;
  return id;
}

}  // namespace

const char* StringForSeqMethod(int16_t method) {
  return method >= 1 && method <= int(std::size(kMethods)) ? kMethods[method - 1] : nullptr;
}

const char* StringForSeqTech(int16_t technique) {
  return StringForSeqMethod(technique - TECH_CONCEPT_TRANS + 1);
}

char* TaxNameFromCommon(const char* name) {
  if (Qel_StringHasNoText(name)) return nullptr;
  for (const std::string& wanted : {std::string(name), std::string(name) + "s"}) {
    for (const CommonName& entry : kCommonNames) {
      if (Qel_StringICmp(entry.common, wanted.c_str()) == 0) {
        return Qel_StringSave(entry.scientific);
      }
    }
  }
  return nullptr;
}

UserObject* QualLocCreate(int32_t from, int32_t to) {
  auto* range = new_array<int32_t>(2);
  range[0] = from;
  range[1] = to;
  UserField* field = UserFieldNew();
  field->label = new_text_id(kQualifierLabel);
  field->num = 2;
  field->choice = USERFIELD_INTS;
  field->data.pointer_value = range;
  UserObject* object = UserObjectNew();
  object->class_name = Qel_StringSave(kQualifierClass);
  object->type = numbered(1);
  object->data = field;
  return object;
}

char* QualLocWrite(const UserObject* object, char* buffer) {
  if (!object || !buffer || Qel_StringCmp(object->class_name, kQualifierClass) != 0) return nullptr;
  if (!object->type || object->type->str || object->type->id != 1) return nullptr;
  for (const UserField& field : each(object->data)) {
    if (!field.label || Qel_StringCmp(field.label->str, kQualifierLabel) != 0) continue;
    const auto* range = static_cast<const int32_t*>(field.data.pointer_value);
    if (field.choice != USERFIELD_INTS || field.num < 2 || !range) return nullptr;
    return buffer + std::sprintf(buffer, "%d..%d", range[0] + 1, range[1] + 1);
  }
  return nullptr;
}

bool OstrelASN1Detected(SeqEntry* entry) {
  bool detected = false;
  const auto look_in = [&detected](const auto& record) {
    for (const SeqDescr& descriptor : each(record.descr)) {
      const auto* mark =
          descriptor.choice == DESCR_USER ? record_of<UserObject>(&descriptor) : nullptr;
      detected |= mark && (Qel_StringCmp(mark->class_name, "vqfix") == 0 ||
                           Qel_StringCmp(mark->class_name, "pdbfix") == 0);
    }
  };
  walk_entry(entry, look_in, look_in);
  return detected;
}

}  // namespace quorl
