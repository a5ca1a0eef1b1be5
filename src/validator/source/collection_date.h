// When a specimen was collected: "21-Oct-1952", "Oct-1952" or "1952".
#pragma once

namespace quorl {

bool CollectionDateIsValid(const char* text);
bool CollectionDateIsInTheFuture(const char* text);  // false for what is no date

}  // namespace quorl
