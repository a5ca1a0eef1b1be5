// The rows that are edited, with up to 300 earlier and later states of them.
//
//   PLAXOR_Stack stack(display);
//   if (PLAXOR_InsertGap(&stack.current, line, column)) PLAXOR_Add(&stack);
//   PLAXOR_Prev(&stack);  // takes it back
#pragma once

#include <deque>

#include "align/editor/row_model.h"

namespace quorl {

struct PLAXOR_Stack {
  explicit PLAXOR_Stack(const OvrDisplayList& display);
  PLAXOR_Model initial;
  PLAXOR_Model current;
  std::deque<PLAXOR_Model> snapshots;  // never empty
  size_t position = 0;                 // of the one that `current` was or became
  bool changed = false;                // since editing began
};

// Keeps the current rows. What was taken back before can't be had again then, and the oldest state
// goes when there are too many. True when the stack is full.
bool PLAXOR_Add(PLAXOR_Stack* stack);
bool PLAXOR_AtStartOfStack(const PLAXOR_Stack& stack);  // nothing to take back
bool PLAXOR_AtEndOfStack(const PLAXOR_Stack& stack);    // nothing to do again
// One state back or forward; false when there is none.
bool PLAXOR_Prev(PLAXOR_Stack* stack);
bool PLAXOR_Next(PLAXOR_Stack* stack);
void PLAXOR_GetOriginal(PLAXOR_Stack* stack);  // the rows as they were when editing began

}  // namespace quorl
