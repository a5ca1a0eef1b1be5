// Do two citations name the same work, and which sorts first?
//
// The ordering functions return 0 for the same, -1 or 1 in order. TitleMatch also returns -2 or 2
// when the titles share no kind to compare.
#pragma once

#include "objects/forward.h"

namespace quorl {

bool AffilMatch(const Affil* a, const Affil* b);
bool AuthorMatch(const Author* a, const Author* b);
bool IdPatMatch(const IdPat* a, const IdPat* b);

int16_t TitleMatch(const Title* a, const Title* b, uint8_t kind);       // TITLE_...
int16_t AuthListMatch(const AuthList* a, const AuthList* b, bool all);  // else the first names only
int16_t ImprintMatch(const Imprint* a, const Imprint* b, bool all);     // else what both have
int16_t CitJourMatch(const CitJour* a, const CitJour* b);
int16_t CitBookMatch(const CitBook* a, const CitBook* b);
int16_t CitArtMatch(const CitArt* a, const CitArt* b);
int16_t CitSubMatch(const CitSub* a, const CitSub* b);
int16_t CitGenMatch(const CitGen* a, const CitGen* b, bool exact);

}  // namespace quorl
