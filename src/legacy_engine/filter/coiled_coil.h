// Coiled coils of proteins, predicted from how often each residue takes each of the seven places of
// a heptad in known coils (Lupas, Van Dyke and Stock, 1991).
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "objects/forward.h"

namespace quorl {

struct SeqPort;  // seqaccess/residues/seq_port.h

struct PccDat {
  double globularMean = 0.77, globularSd = 0.2;  // how the scores of other windows are distributed
  double coilMean = 1.63, coilSd = 0.24;         // and those of coils
  int32_t window = 22;                           // residues that are looked at together, 7 to 42
  std::string fileName = "KSpcc.mat";
  std::string letters;                       // of the rows of the table
  std::vector<std::array<double, 7>> table;  // preferences for the places a to g
};

// Reads the table, from the data directory or as a path. The number of its rows, 0 when it can't be
// read. A window out of range becomes the usual one.
int32_t ReadPccData(PccDat* data);

// The chance of each residue to belong to a coiled coil: of amino-acid letters, or of positions
// `start` to `end` of a protein or a port that gives such letters. Empty for nucleotides, and for
// locations that are no interval.
std::vector<double> PredictCC(std::span<const uint8_t> letters, const PccDat& data);
std::vector<double> PredictCCSeqPort(SeqPort* port, int32_t start, int32_t end, const PccDat& data);
std::vector<double> PredictCCBioseq(const Bioseq* protein, int32_t start, int32_t end,
                                    const PccDat& data);
std::vector<double> PredictCCSeqLoc(const SeqLoc* location, const PccDat& data);

// Intervals of the sequence `id` with chances above a cutoff in percent, or with `near_cutoff` no
// more than a fifth off it; joined when there are no more than `linker` residues between them. The
// first chance is that of position `start`.
SeqLoc* FilterCC(std::span<const double> chances, double cutoff, int32_t linker, const SeqId* id,
                 int32_t start, bool near_cutoff = false);
// The same, with the more room between them the more intervals there are: `linker` residues for
// each but the first.
SeqLoc* FilterCCVS(std::span<const double> chances, double cutoff, int32_t linker, const SeqId* id,
                   int32_t start, bool near_cutoff = false);

}  // namespace quorl
