// The patterns of a pattern search: the files that they come from, and what their letters mean.
//
//   ID  ZINC_FINGER_C2H2_1
//   PA  C-x(2,4)-C-x(3)-[LIVMFYWC]-x(8)-H-x(3,5)-H.
//   /
//
// A hit file says in addition where each pattern stands in the query, from 1, in lines such as
// "HI (12 15)".
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "legacy_engine/core/messages.h"
#include "search_core/pattern/compile.h"
#include "search_core/stats/karlin.h"

namespace quorl {

// What a pattern search does; the names of the programs choose it.
enum class SeedMode {
  kHitFile = 1,       // searches with the places that the hit file names
  kListDatabase = 2,  // lists the occurrences in the database, without a query
  kSearch = 3,        // searches with all places in the query
  kListQuery = 4,     // lists those alone
};
struct SeedProgram {
  SeedMode mode;
  bool is_nucleotide;
};
// From "seed", "pattern", "patseed" or "patmatch", with a "p" behind for proteins. Another word
// ends the program.
SeedProgram convertProgramToFlag(std::string_view word);

// What all patterns of a search share.
struct SeedSearchParams {
  bool is_nucleotide = false;
  Quorl_KarlinBlk statistics{};  // of the scores outside the pattern, from fillCandLambda
  int32_t cutoff_score = 0;      // which those scores have to exceed
  std::array<uint8_t, 256> letter_codes{};           // residue codes by letter; X for all others
  std::array<double, kAminoAcidCodes> background{};  // probability of each residue code
};
void initProbs(SeedSearchParams* params);  // background probabilities of proteins
void init_order(bool is_nucleotide, SeedSearchParams* params);

// False, with a message, when the pattern cannot be used.
bool init_pattern(std::string_view text, const SeedSearchParams& params, CompiledPattern* pattern,
                  QuorlErrorList* errors);

struct SeedPattern {
  std::string name;  // with its line end
  std::string text;
  std::vector<int32_t> places;  // from a hit file: positions in the query, from 1
};
// All patterns of a file; for SeedMode::kHitFile of a hit file.
std::vector<SeedPattern> read_patterns(std::FILE* file, SeedMode mode);
// Whether there are patterns, of which none can be used.
bool are_malformed(std::span<const SeedPattern> patterns, const SeedSearchParams& params);

// How listings introduce a pattern.
std::string pat_write_head(const SeedPattern& pattern);

}  // namespace quorl
