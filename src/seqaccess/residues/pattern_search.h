// Finds any number of named patterns, such as the sites of restriction enzymes, in one pass over a
// sequence: SeqSearch in nucleotides, on both strands, and ProtSearch in proteins.
//
//   SeqSearch* sites = SeqSearchNew(tell_site, &found);
//   SeqSearchAddNucleotidePattern(sites, "EcoRI", "GAATTC", 1, 0);
//   SeqSearchProcessBioseq(sites, sequence);
//
// A letter of a pattern means itself: N matches only an N. Where it shall mean all residues that it
// stands for, the pattern is expanded. All patterns come before the first letter. Several patterns
// of one name that end at one place are one match.
#pragma once

#include <cstdint>
#include <string_view>

#include "objects/forward.h"

namespace quorl {

enum PatternFlags : uint16_t {
  PATTERN_PLUS_STRAND_ONLY = 1,  // of nucleotides: don't look for the reverse complement
  PATTERN_EXPAND = 2,            // look for every meaning of ambiguous letters
  PATTERN_ALLOW_UNKNOWN = 4,     // and for the pattern with one unknown letter
};

struct SeqSearch;
// `position` is that of the first letter, from 0. `cut_site` tells where an enzyme cuts, in bases
// from there, and `strand` where the pattern lies: STRAND_BOTH for one that is its own reverse
// complement.
using SeqSearchMatchProc = void (*)(int32_t position, const char* name, const char* pattern,
                                    int32_t cut_site, uint8_t strand, void* user_data);

SeqSearch* SeqSearchNew(SeqSearchMatchProc on_match, void* user_data);  // null without a callback
SeqSearch* SeqSearchFree(SeqSearch* search);
void SeqSearchAddNucleotidePattern(SeqSearch* search, std::string_view name,
                                   std::string_view pattern, int32_t cut_site, uint16_t flags);
void SeqSearchProcessCharacter(SeqSearch* search, char letter);
// The whole sequence, if it is of nucleotides. A pattern may lie across the origin of a circular
// one.
void SeqSearchProcessBioseq(SeqSearch* search, Bioseq* sequence);
void SeqSearchReset(SeqSearch* search);  // the next letter is the first one

struct ProtSearch;
using ProtSearchMatchProc = void (*)(int32_t position, const char* name, const char* pattern,
                                     void* user_data);

ProtSearch* ProtSearchNew(ProtSearchMatchProc on_match, void* user_data);
ProtSearch* ProtSearchFree(ProtSearch* search);
void ProtSearchAddProteinPattern(ProtSearch* search, std::string_view name,
                                 std::string_view pattern, uint16_t flags);
void ProtSearchProcessCharacter(ProtSearch* search, char letter);
void ProtSearchProcessBioseq(ProtSearch* search, Bioseq* sequence);
void ProtSearchReset(ProtSearch* search);

}  // namespace quorl
