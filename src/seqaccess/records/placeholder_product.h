// The mark of a coding region whose product is only a placeholder: it names residues of another
// protein, and no sequence has been made for it yet. A user object of the feature tells so.
#pragma once

#include "objects/forward.h"

namespace quorl {

bool IS_BOGO_Product(const UserObject* objects);
void make_bogo_product(UserObject** objects);  // once
void DeleteBogoProduct(UserObject** objects);

}  // namespace quorl
