// Links to the institutions that keep specimens and cultures.
#pragma once

#include <string_view>

#include "flatfile/job.h"

namespace quorl {

// "ATCC:12345", the number with a link to its record there.
void FF_www_specimen_voucher(const FFJob& job, FFString& text, std::string_view voucher);
// Coordinates with a link to a map.
void FF_www_lat_lon(const FFJob& job, FFString& text, std::string_view coordinates);

}  // namespace quorl
