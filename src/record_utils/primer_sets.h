// The primers of PCR reactions, which a source holds as texts: several sets, or several primers of
// a set, stand in one text as "(a,b)".
#pragma once

#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct PCRSet {
  std::string forward_seq, reverse_seq, forward_name, reverse_name;
};

// The n-th set has the n-th piece of each text; null texts have none.
std::vector<PCRSet> ParsePCRStrings(const char* forward_seqs, const char* reverse_seqs,
                                    const char* forward_names, const char* reverse_names);
std::vector<PCRSet> ParsePCRSet(const BioSource* source);

// By both sequences, whatever their case.
bool SortVnpByPCRSetSeq(const PCRSet& a, const PCRSet& b);
// Leaves the first of neighbours with the same sequences; sets without any are all different.
void UniqueVnpByPCRSetSeq(std::vector<PCRSet>* sets);

}  // namespace quorl
