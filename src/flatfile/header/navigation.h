// The bar at the head of a page for the browser, which leads to its parts and to the pages before
// and behind it.
#pragma once

#include "flatfile/job.h"

namespace quorl {

void add_navigation(FFWork& work);

}  // namespace quorl
