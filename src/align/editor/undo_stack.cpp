/*
 * Undo and redo by whole copies of the rows: callers change `current`, PLAXOR_Add stores it, and
 * the steps copy a stored state back, so a change that wasn't added is lost by a step. The
 * position stays a valid index of the snapshots throughout.
 */
#include "align/editor/undo_stack.h"

namespace quorl {

namespace {

constexpr size_t kMostSnapshots = 300;

bool go_to(PLAXOR_Stack* stack, size_t position) {
  stack->position = position;
  stack->current = stack->snapshots[position];
  return stack->changed = true;
}

}  // namespace

PLAXOR_Stack::PLAXOR_Stack(const OvrDisplayList& display)
    : initial(PLAXOR_New(display)), current(initial), snapshots{initial} {}

bool PLAXOR_Add(PLAXOR_Stack* stack) {
  std::deque<PLAXOR_Model>& snapshots = stack->snapshots;
  // With 5 states and the position at 2, states 3 and 4 go and the new one becomes number 3.
  snapshots.erase(snapshots.begin() + ptrdiff_t(stack->position) + 1, snapshots.end());
  snapshots.push_back(stack->current);
  if (snapshots.size() > kMostSnapshots) snapshots.pop_front();
  stack->position = snapshots.size() - 1;
  stack->changed = true;
  return snapshots.size() == kMostSnapshots;
}

bool PLAXOR_AtStartOfStack(const PLAXOR_Stack& stack) { return stack.position == 0; }

bool PLAXOR_AtEndOfStack(const PLAXOR_Stack& stack) {
  return stack.position + 1 == stack.snapshots.size();
}

bool PLAXOR_Prev(PLAXOR_Stack* stack) {
  return !PLAXOR_AtStartOfStack(*stack) && go_to(stack, stack->position - 1);
}

bool PLAXOR_Next(PLAXOR_Stack* stack) {
  return !PLAXOR_AtEndOfStack(*stack) && go_to(stack, stack->position + 1);
}

// Position and snapshots stay; the restored rows become a state of their own only by PLAXOR_Add.
void PLAXOR_GetOriginal(PLAXOR_Stack* stack) { stack->current = stack->initial; }

}  // namespace quorl
