// Sequences for threads that share a subject: one that begins in the middle must know of a long
// alignment that began far before and has no word hits there.
#pragma once

#include <algorithm>
#include <initializer_list>
#include <string>

#include "tests/search_core/word_search.h"

namespace quorl::testing {

struct LongAlignments {
  Letters query, subject;

  LongAlignments() {
    RandomLetters random(true, 9);
    const auto text = [](const std::string& letters) { return encode_letters(letters, true); };
    const auto join = [](std::initializer_list<Letters> parts) {
      Letters all;
      for (const Letters& part : parts) all.insert(all.end(), part.begin(), part.end());
      return all;
    };
    const Letters ends = text("WCWHWC");
    const Letters other = random.sequence(900);
    query = join({ends, text(std::string(2000, 'K')), ends, text("KKKKKKKKK"), other});
    const Letters relative = join({ends, text(std::string(2000, 'R')), ends, text("RRRRRRRRR")});
    subject = random.sequence(400000);
    for (int32_t place = 1000; place + 3000 < 400000; place += 3130) {
      std::ranges::copy(relative, subject.begin() + place);
      std::ranges::copy(random.relative(other, 0, 900, 4), subject.begin() + place + 2100);
    }
  }
};

}  // namespace quorl::testing
