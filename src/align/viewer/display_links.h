// What a display has around and between its letters: scales, colors, links and pages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "align/viewer/styles.h"
#include "objects/forward.h"

namespace quorl {

// The address of a service, a key of section LINKS of the settings, with a path behind it; empty
// when it isn't set.
std::string service_address(const char* key, const char* path);

// Letters in runs of one color and style. Without cells each letter has the color of its kind.
std::string OVR_Print_Sequence(const std::string& letters, const std::vector<OVR_ColorCell>& cells,
                               bool is_protein);

// A line of numbers or ticks above the columns, which count from 0; `kind` is kNumberScale or
// kTickScale.
std::string OVR_DisplayTopScale(int32_t from, int32_t to, size_t indent, uint32_t flags,
                                uint32_t kind);

// The name as a link to the sequence's record, where the service has an address.
std::string linked_row_name(const SeqId* id, const std::string& name, bool is_protein);

// Links to the pages before and behind; pages count from 1 and have `columns` columns.
std::string OVR_Nav_Arrows(int32_t kx_number, int32_t length, int32_t page, uint32_t flags,
                           int32_t columns);

}  // namespace quorl
