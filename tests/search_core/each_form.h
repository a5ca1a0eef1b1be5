// Runs a check with each form that the engine's fastest routines have for this processor.
#pragma once

#include <gtest/gtest.h>

#include "search_core/engine/instructions.h"

namespace quorl::testing {

template <class Check>
void with_each_form(const Check& check) {
  const Instructions best = best_instructions();
  for (auto level = static_cast<int32_t>(best); level >= 0; --level) {
    SCOPED_TRACE(::testing::Message() << "instructions of level " << level);
    usable_instructions = static_cast<Instructions>(level);
    check();
  }
  usable_instructions = best;
}

}  // namespace quorl::testing
