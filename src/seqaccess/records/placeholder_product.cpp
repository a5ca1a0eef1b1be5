#include "seqaccess/records/placeholder_product.h"

#include "objects/general.h"
#include "runtime/lists/free_where.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr char kMark[] = "Bogo Product";

bool is_mark(const UserObject& object) {
  return object.type && Qel_StringCmp(object.type->str, kMark) == 0;
}
bool has_value(const UserObject& object) {
  return object.data && object.data->choice == USERFIELD_BOOL;
}

}  // namespace

bool IS_BOGO_Product(const UserObject* objects) {
  for (const UserObject& object : each(objects)) {
    if (is_mark(object) && has_value(object)) return object.data->data.bool_value;
  }
  return false;
}

void make_bogo_product(UserObject** objects) {
  UserObject** link = objects;
  for (; *link; link = &(*link)->next) {
    if (is_mark(**link)) return;
  }
  UserObject* mark = *link = UserObjectNew();
  mark->type = new_text_id(kMark);
  mark->data = UserFieldNew();
  mark->data->label = new_text_id(kMark);
  mark->data->choice = USERFIELD_BOOL;
  mark->data->data.bool_value = true;
}

void DeleteBogoProduct(UserObject** objects) {
  const auto marks_one = [](const UserObject& object) {
    return is_mark(object) && has_value(object) && object.data->data.bool_value;
  };
  free_where(objects, marks_one, UserObjectFree);
}

}  // namespace quorl
