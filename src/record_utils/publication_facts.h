// What identifies a publication and decides its place among the references of a record.
#pragma once

#include <cstdint>
#include <string>

#include "objects/forward.h"

namespace quorl {

struct PublicationFacts {
  enum Category : uint8_t { undecided = 0, published = 1, unpublished = 2, submission = 3 };

  int32_t lmid = 0, phuid = 0;  // in the literature databases, 0 for none
  int32_t serial = 0;           // given by the record, 0 for none
  Category category = undecided;
  const Date* date = nullptr;
  bool just_identifiers = true;  // nothing else is known of it
};

// Of the journal or book that an article stands in; may be null.
const Imprint* imprint_of(const CitArt& article);

// Of a chain of equivalent citations.
PublicationFacts publication_facts(const Pub* citations);
// A short text that is the same only for the same work; empty for none.
std::string unique_label(const Pub* publication, int16_t longest);

// Below 0, 0 or above, by date (old ones first, those without one before all) and identifiers.
int compare_works(const PublicationFacts& a, const PublicationFacts& b);
// Of two publications of one work, that which only has its number comes last.
int compare_contents(const PublicationFacts& a, const PublicationFacts& b);
// By category first, then as both of these.
int compare_publications(const PublicationFacts& a, const PublicationFacts& b);

}  // namespace quorl
