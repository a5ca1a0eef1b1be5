// Short texts for publications, and the order of publications.
#pragma once

#include "objects/forward.h"

namespace quorl {

// "Smith,J.R. (1990) J Biol 12:(3)45-67". Kind 0: the type only; 1: the content; 2: both.
int16_t PubLabel(const Pub*, char* buffer, int16_t length, uint8_t kind);
// With `unique`, the initials of the title's words follow after a "|".
int16_t PubLabelUnique(const Pub*, char* buffer, int16_t length, uint8_t kind, bool unique);
int16_t PubSetLabel(const PubSet*, char* buffer, int16_t length, uint8_t kind);

// 0 the same work, -1 or 1 in order, -2 or 2 when they share nothing to compare.
int16_t PubMatch(const Pub* a, const Pub* b);
int16_t PubEquivMatch(const Pub* a, const Pub* b);  // chains: 0 when any pair matches
bool PubdescContentMatch(const Pubdesc* a, const Pubdesc* b);

}  // namespace quorl
