// Finding types by dotted path: "Seq-inst.repr", "Bioseq-set.seq-set.E". "E" is the element of a
// SEQUENCE OF or SET OF.
#pragma once

#include <cstdint>
#include <vector>

#include "runtime/types.h"

namespace quorl {

// The type or element of that path in a chain of modules, or in all that are registered when
// `modules` is null. A path may begin with an element that stands inside a structure.
AsnType* AsnTypeFind(AsnModule* modules, const char* path);

// The nodes that the components of the path match, outermost first, as a new array for the caller
// to free. A path that begins inside a structure has the enclosing nodes in front.
AsnType** AsnTypePathFind(AsnModule* modules, const char* path, int16_t* count);

// The same in one list of types or elements. `way`, if given, gets the nodes. `descending` is true
// for the rest of a path whose head has matched.
AsnType* AsnTypeFindType(AsnType* first, const char* path, std::vector<AsnType*>* way,
                         bool descending);

// The name of a number in the named values of the type of that path, or null.
const char* AsnEnumStr(const char* path, int16_t value);

}  // namespace quorl
