/*
 * Keeps a database title in an annotation's descriptors as a user object, and finds it again by
 * the type text that both functions share.
 */
#include "legacy_engine/results/database_title.h"

#include "objects/general.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr char kTitleType[] = "QUORL database title";

}  // namespace

AnnotDesc* QUORLAddQuorlDBTitleToSeqAnnot(SeqAnnot* annotation, const char* title, bool value) {
  UserObject* object = UserObjectNew();
  object->type = new_text_id(kTitleType);
  object->data = UserFieldNew();
  // The title is the label of the only field, and the flag is that field's value.
  object->data->label = new_text_id(title);
  object->data->choice = USERFIELD_BOOL;
  object->data->data.bool_value = value;
  return ValNodeAddPointer(&annotation->desc, ANNOTDESC_USER, object);
}

// The first object of the title type decides, even if it has no label, which gives null. The text
// returned is the annotation's own and lasts no longer than it.
const char* QUORLGetDatabaseTitleFromSeqAnnot(const SeqAnnot* annotation) {
  for (const AnnotDesc& descriptor : each(annotation->desc)) {
    if (descriptor.choice != ANNOTDESC_USER) continue;
    const auto* object = record_of<UserObject>(&descriptor);
    if (!object->type || Qel_StringICmp(object->type->str, kTitleType) != 0) continue;
    return object->data && object->data->label ? object->data->label->str : nullptr;
  }
  return nullptr;
}

}  // namespace quorl
