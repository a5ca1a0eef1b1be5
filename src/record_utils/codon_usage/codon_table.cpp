#include "record_utils/codon_usage/codon_table.h"

#include <algorithm>
#include <functional>
#include <numeric>
#include <span>
#include <string>
#include <vector>

#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "seqaccess/flat_terms/amino_acid_names.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_port.h"
#include "seqaccess/residues/trans_table.h"

namespace quorl {
namespace {

constexpr char kBases[] = "AGCT";

constexpr int32_t base_code(uint8_t letter) {
  return letter == 'G' ? 1 : letter == 'C' ? 2 : letter == 'T' ? 3 : 0;
}

std::string codon_letters(int32_t codon) {
  return {kBases[codon >> 4], kBases[codon >> 2 & 3], kBases[codon & 3]};
}

// What each codon codes for under the standard code; '*' for a stop.
const std::array<char, kCodons>& amino_acids() {
  static const auto table = [] {
    const TransTable* code = PersistentTransTableByGenCode(1);
    std::array<char, kCodons> residues;
    for (int32_t codon = 0; codon < kCodons; ++codon) {
      const int state = code->codon(codon_letters(codon).c_str());
      residues[codon] = code->amino_acid[state][TransTable::plus];
    }
    return residues;
  }();
  return table;
}

// By codon, the total of its family.
std::array<int32_t, kCodons> family_totals(const CodonTable& table) {
  std::array<int32_t, 256> by_residue = {};
  const std::array<char, kCodons>& residues = amino_acids();
  for (int32_t i = 0; i < kCodons; ++i) by_residue[uint8_t(residues[i])] += table[i];
  std::array<int32_t, kCodons> totals;
  for (int32_t i = 0; i < kCodons; ++i) totals[i] = by_residue[uint8_t(residues[i])];
  return totals;
}

std::string residue_name(int32_t codon) {
  const std::string letters = codon_letters(codon);
  if (letters == "TAA") return "Och";
  if (letters == "TAG") return "Amb";
  if (letters == "TGA") return "Umb";
  return Get3LetterSymbol(SEQCODE_IUPACAA, uint8_t(amino_acids()[codon]));
}

}  // namespace

void Condone(std::span<const uint8_t> letters, CodonTable* table, uint8_t strand, int32_t change) {
  const auto is_capital = [](uint8_t letter) { return letter >= 'A' && letter <= 'Z'; };
  for (; letters.size() >= 3; letters = letters.subspan(3)) {
    if (!std::ranges::all_of(letters.first(3), is_capital)) return;
    const int32_t a = base_code(letters[0]), b = base_code(letters[1]), c = base_code(letters[2]);
    const int32_t codon =
        strand == STRAND_MINUS ? kCodons - 1 - (a + 4 * b + 16 * c) : 16 * a + 4 * b + c;
    (*table)[codon] += change;
  }
}

bool add_codons(CodonTable* table, Bioseq* sequence, const SeqLoc& location, int32_t change) {
  if (!sequence || !is_nucleotide(sequence->mol)) return false;
  const int32_t start = SeqLocStart(&location), stop = SeqLocStop(&location);
  if (start < 0 || stop >= sequence->length) return false;
  const OwnedSeqPort port(SeqPortNew(sequence, start, stop, STRAND_UNKNOWN, SEQCODE_IUPACNA));
  if (!port) return false;
  const std::vector<uint8_t> residues = remaining_residues(port.get());
  std::span<const uint8_t> letters = residues;
  const uint8_t strand = SeqLocStrand(&location);
  // There the first codon stands last, and one that is cut off comes first.
  if (strand == STRAND_MINUS) letters = letters.subspan(letters.size() % 3);
  Condone(letters, table, strand, change);
  return true;
}

bool AddSeqLocToCodonTable(CodonTable* table, Bioseq* sequence, const SeqLoc* locations,
                           int32_t change) {
  bool counted = false;
  for (const SeqLoc& location : each(locations)) {
    counted |= add_codons(table, sequence, location, change);
  }
  return counted;
}

std::optional<CodonTable> CodonTableFromSeqLoc(Bioseq* sequence, const SeqLoc* locations) {
  CodonTable table;
  if (!AddSeqLocToCodonTable(&table, sequence, locations, 1)) return std::nullopt;
  return table;
}

CodonTable MergeCodonTables(const CodonTable& a, const CodonTable& b) {
  CodonTable sum;
  std::ranges::transform(a.counts, b.counts, sum.counts.begin(), std::plus<>());
  return sum;
}

int32_t whattotal(const CodonTable& table) {
  return std::accumulate(table.counts.begin(), table.counts.end(), 0);
}

double whatthou(const CodonTable& table, int32_t codon, int32_t total) {
  return total == 0 ? 0.0 : 1000.0 * table[codon] / total;
}

int32_t findtot(const CodonTable& table, int32_t codon) { return family_totals(table)[codon]; }

double Confide(const CodonTable& table, const CodonTable& reference) {
  const auto totals = family_totals(table), reference_totals = family_totals(reference);
  double distance = 0;
  for (int32_t i = 0; i < kCodons; ++i) {
    if (totals[i] == 0) continue;
    const double expected =
        reference_totals[i] == 0 ? 1.0 : double(reference[i]) / reference_totals[i];
    const double difference = double(table[i]) / totals[i] - expected;
    distance += difference * difference;
  }
  return distance;
}

double Concur(const CodonTable& a, const CodonTable& b, const CodonTable* weights) {
  const auto a_totals = family_totals(a), b_totals = family_totals(b);
  double distance = 0;
  for (int32_t i = 0; i < kCodons; ++i) {
    const int32_t weight = weights ? (*weights)[i] : a[i] + b[i];
    if (weight == 0) continue;
    const double difference =
        double(a[i]) / std::max(a_totals[i], 1) - double(b[i]) / std::max(b_totals[i], 1);
    distance += difference * difference / weight;
  }
  return distance;
}

void Conform(const CodonTable& table, std::FILE* file) {
  const int32_t total = whattotal(table);
  std::fprintf(file, "Total nodenumber amino acids %3d\n", total);
  std::fprintf(file, "AA    Codon  Number Fraction\n");
  for (int32_t codon = 0; codon < kCodons; ++codon) {
    std::fprintf(file, "%3.3s    %3.3s    %5d   %6.2f\n", residue_name(codon).c_str(),
                 codon_letters(codon).c_str(), table[codon], whatthou(table, codon, total) / 10);
  }
  std::fprintf(file, "\n");
}

}  // namespace quorl
