// printed(...), which most tests of reports and messages use.
#pragma once

#include "runtime/files/printed.h"
