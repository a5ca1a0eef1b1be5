/*
 * Predicts coiled coils by sliding a window along a protein, multiplying the table's preferences
 * for its residues and turning the mean into a chance. The table has to be read before any
 * prediction. The prediction functions for ports, records and locations narrow their input down
 * step by step until PredictCC gets plain letters. Its chances, one per residue, then go to one of
 * the two filters, which cut them into intervals and differ just in how wide a gap they bridge.
 */
#include "legacy_engine/filter/coiled_coil.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <iterator>

#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/record.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text_scan.h"
#include "search_core/engine/sequence_block.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_port.h"

namespace quorl {

namespace {

constexpr int32_t kWindow = 22;
constexpr size_t kMaxRows = 24;
constexpr size_t kShortestRow = 16;  // characters; other lines are no rows

// The divisor holds the square root of two pi times the deviation. It can't be dropped, because
// densities of two different deviations are weighed against each other.
double normal_density(double score, double mean, double deviation) {
  const double distance = (score - mean) / deviation;
  return std::exp(-distance * distance / 2) / (deviation * std::sqrt(6.283185308));
}

// The chance of a window with this score.
double ProbPredictCC(double score, const PccDat& data) {
  constexpr double kGlobularPerCoiled = 30;  // residues in known proteins
  const double coiled = normal_density(score, data.coilMean, data.coilSd);
  const double globular = normal_density(score, data.globularMean, data.globularSd);
  // With the default distributions, a score of 1.63 has a coiled density of about 1.66 and a
  // globular one of about 0.0002. Weighted by 30, the latter is still small, and the chance is
  // about 0.997.
  const double chance = coiled / (coiled + kGlobularPerCoiled * globular);
  // Far from both means the densities underflow and 0 / 0 gives NaN, for which the comparison is
  // false.
  return chance > 0 ? chance : 0;  // also when the score is out of all bounds
}

// A table in the data directory wins over one that the name reaches as a path. When neither opens,
// the caller gets a failed stream, from which it reads no line.
std::ifstream open_table(const std::string& name) {
  char directory[4096];
  if (Qel_FindPath("zorv", "zorv", "data", directory, sizeof directory)) {
    if (std::ifstream file(directory + name); file) return file;
  }
  return std::ifstream(name);
}

std::vector<SSeqRange> likely_ranges(std::span<const double> chances, double cutoff,
                                     bool near_cutoff) {
  const auto is_likely = [=](double chance) {
    return near_cutoff ? chance >= 0.8 * cutoff && chance <= 1.2 * cutoff : chance > cutoff;
  };
  std::vector<SSeqRange> ranges;
  for (int32_t i = 0; i < std::ssize(chances); ++i) {
    if (!is_likely(chances[i])) continue;
    // A new range starts unless the last one ended right before this residue: hits at 3, 4 and 6
    // give 3 to 4 and 6 to 6.
    if (ranges.empty() || ranges.back().right < i - 1) ranges.push_back({i, i});
    ranges.back().right = i;
  }
  return ranges;
}

// The ranges as intervals, joined where no more than `linker` residues lie between them.
SeqLoc* located(std::span<const SSeqRange> ranges, int64_t linker, const SeqId* id, int32_t start) {
  ListBuilder<SeqLocSetFree> intervals;
  SeqInt* last = nullptr;
  for (const auto [left, right] : ranges) {
    const int32_t from = start + left, to = start + right;
    // Between 0 to 9 and 15 to 20 lie 15 - 9 - 1 = 5 residues, so a linker of 5 joins them and one
    // of 4 doesn't. Joining extends the interval that the list already holds.
    if (last && from - last->to - 1 <= linker) {
      last->to = to;
    } else {
      last = record_of<SeqInt>(intervals.append(SeqLocIntNew(from, to, STRAND_UNKNOWN, id)));
    }
  }
  return intervals.release();
}

}  // namespace

int32_t ReadPccData(PccDat* data) {
  data->letters.clear();
  data->table.clear();
  if (data->window < 7 || data->window > 42) data->window = kWindow;
  std::ifstream file = open_table(data->fileName);
  for (std::string line; data->table.size() < kMaxRows && std::getline(file, line);) {
    // Text from a semicolon on is cut before the length is tested, so a line that is all remark is
    // skipped. Without a semicolon, find gives npos and the minimum keeps the whole line.
    line.resize(std::min(line.find(';'), line.size()));
    if (line.size() < kShortestRow) continue;
    const char* at = SkipSpaces(line.c_str());
    // Letters and rows grow together: the place of a letter in `letters` is the index of its row
    // in `table`.
    data->letters += *at;
    std::array<double, 7>& row = data->table.emplace_back();
    for (double& preference : row) {
      // The first step passes the letter, each later one the number just read.
      at = SkipSpaces(SkipToSpace(at));
      preference = std::strtod(at, nullptr);
    }
  }
  return static_cast<int32_t>(data->table.size());
}

std::vector<double> PredictCC(std::span<const uint8_t> letters, const PccDat& data) {
  // Residues that no window covers keep a chance of 0, as do all of a sequence that is too short.
  std::vector<double> chances(letters.size());
  const auto window = static_cast<size_t>(data.window);
  // The last two residues are in no window.
  for (size_t start = 0; start + window + 2 <= letters.size(); ++start) {
    double product = 1;
    for (size_t i = 0; i < window; ++i) {
      const size_t row = data.letters.find(static_cast<char>(letters[start + i]));
      // A letter without a row leaves the product as it is, like a preference of 1. The heptad
      // place is counted from the window's start, so the other places get their turn at the
      // following starts.
      if (row != std::string::npos) product *= data.table[row][i % 7];
    }
    // The root makes this the geometric mean: 22 preferences of 1.5 score 1.5, whatever the
    // window's length.
    const double chance = ProbPredictCC(std::pow(product, 1.0 / data.window), data);
    // A residue keeps the best chance of the windows that cover it.
    for (size_t i = start; i < start + window; ++i) chances[i] = std::max(chances[i], chance);
  }
  return chances;
}

std::vector<double> PredictCCSeqPort(SeqPort* port, int32_t start, int32_t end,
                                     const PccDat& data) {
  if (!port || end < start || SeqPortSeek(port, start, 0) != 0) return {};
  std::vector<uint8_t> letters = remaining_residues(port);
  // `end` is included, so 5 to 9 keeps five letters, or fewer when the port runs out.
  letters.resize(std::min(letters.size(), static_cast<size_t>(end - start) + 1));
  return PredictCC(letters, data);
}

std::vector<double> PredictCCBioseq(const Bioseq* protein, int32_t start, int32_t end,
                                    const PccDat& data) {
  if (!protein || protein->mol != MOL_AA) return {};
  const OwnedSeqPort port(
      SeqPortNew(const_cast<Bioseq*>(protein), start, end, STRAND_UNKNOWN, SEQCODE_IUPACAA));
  // The port holds just the stretch asked for and counts from 0, so the first chance belongs to
  // position `start` of the protein.
  return PredictCCSeqPort(port.get(), 0, port ? port->length - 1 : 0, data);
}

std::vector<double> PredictCCSeqLoc(const SeqLoc* location, const PccDat& data) {
  if (!location || location->choice != SEQLOC_INT) return {};
  // The lock has to last until the prediction has read the residues.
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(SeqLocId(location)));
  return PredictCCBioseq(sequence.get(), SeqLocStart(location), SeqLocStop(location), data);
}

SeqLoc* FilterCC(std::span<const double> chances, double cutoff, int32_t linker, const SeqId* id,
                 int32_t start, bool near_cutoff) {
  return located(likely_ranges(chances, cutoff / 100, near_cutoff), linker, id, start);
}

SeqLoc* FilterCCVS(std::span<const double> chances, double cutoff, int32_t linker, const SeqId* id,
                   int32_t start, bool near_cutoff) {
  const std::vector<SSeqRange> ranges = likely_ranges(chances, cutoff / 100, near_cutoff);
  // Four ranges with a linker of 5 may be joined across up to 15 residues. The product is taken in
  // 64 bits because many ranges could overflow 32.
  return located(ranges, int64_t{linker} * (std::ssize(ranges) - 1), id, start);
}

}  // namespace quorl
