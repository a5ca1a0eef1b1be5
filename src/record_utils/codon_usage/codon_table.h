// How often coding regions use each codon, and how alike two such usages are.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <optional>
#include <span>

#include "objects/forward.h"

namespace quorl {

inline constexpr int32_t kCodons = 64;

// Counts by codon: 16 * first + 4 * second + third letter, with A 0, G 1, C 2, T 3.
struct CodonTable {
  std::array<int32_t, kCodons> counts = {};

  int32_t& operator[](int32_t codon) { return counts[codon]; }
  int32_t operator[](int32_t codon) const { return counts[codon]; }
};

// Counts the codons of letters, `change` for each: 1 adds and -1 takes away. Letters that are no
// single base count as A; what is no capital letter ends the count. On the minus strand the letters
// are still those of the plus strand.
void Condone(std::span<const uint8_t> letters, CodonTable* table, uint8_t strand, int32_t change);
// The codons between the ends of one location on a nucleotide, or of each in a chain. False when
// there are none to count.
bool add_codons(CodonTable* table, Bioseq* sequence, const SeqLoc& location, int32_t change);
bool AddSeqLocToCodonTable(CodonTable* table, Bioseq* sequence, const SeqLoc* locations,
                           int32_t change);
// None for a protein, or when no location could be read.
std::optional<CodonTable> CodonTableFromSeqLoc(Bioseq* sequence, const SeqLoc* locations);
CodonTable MergeCodonTables(const CodonTable& a, const CodonTable& b);

int32_t whattotal(const CodonTable& table);
double whatthou(const CodonTable& table, int32_t codon, int32_t total);  // of a thousand codons
// All codons with the same amino acid; the stops are a family of their own.
int32_t findtot(const CodonTable& table, int32_t codon);

// How far the table is from the reference: squared differences of the shares that codons have in
// their families. 0 for equal usage. Amino acids that the table lacks don't count.
double Confide(const CodonTable& table, const CodonTable& reference);
// The same between two equals, each codon divided by its weight: how often both use it together,
// unless weights are given. Codons of weight 0 don't count.
double Concur(const CodonTable& a, const CodonTable& b, const CodonTable* weights);

// A line for each codon: amino acid, codon, count and per cent of all.
void Conform(const CodonTable& table, std::FILE* file);

}  // namespace quorl
