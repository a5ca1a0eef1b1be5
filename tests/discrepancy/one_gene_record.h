// A bacterial record without anything odd: one gene, its coding region and protein. Tests change a
// piece of its text.
#pragma once

#include <string>

#include "tests/record_utils/small_records.h"

namespace quorl {

// Bases 100 to 399 are a coding region: a start, 98 codons for alanine, a stop.
inline std::string genome_bases() {
  std::string bases;
  while (bases.size() < 900) bases += "ACGTTGCA";
  // The piece has 8 letters, so the loop stops at 904 and the last 4 are cut off.
  bases.resize(900);
  // Runs over 100 codons, from 100 to 397. The last GCT is overwritten by the stop below, which
  // leaves 98.
  for (size_t at = 100; at < 400; at += 3) bases.replace(at, 3, at == 100 ? "ATG" : "GCT");
  bases.replace(397, 3, "TAA");
  return bases;
}

// The parts of the text depend on each other: 300 bases are 100 codons, and without the stop they
// give the 99 residues of the protein, M and 98 times A. A test that changes one of these numbers
// or sequences has to keep the others in step.
inline std::string one_gene_record() {
  const std::string place = "location int { from 100, to 399, strand plus, id local str \"dna\" }";
  return "set { class nuc-prot, descr { "
         "source { genome genomic, org { taxname \"Felix lactis\", orgname { "
         "mod { { subtype strain, subname \"F1\" }, { subtype nat-host, subname \"cow\" } }, "
         "lineage \"Bacteria; Felicia\", gcode 11, div \"BCT\" } }, "
         "subtype { { subtype country, name \"France\" } } }, "
         "pub { pub { sub { authors { names std { { name name { last \"Doe\", initials \"J.\" } } "
         "}, "
         "affil std { affil \"Institute\", sub \"NY\", country \"USA\" } }, "
         "date std { year 2009 } } } } }, "
         "seq-set { "
         "seq { id { local str \"dna\" }, descr { title \"Felix lactis F1, one gene\", "
         "molinfo { biomol genomic } }, "
         "inst { repr raw, mol dna, length 900, seq-data iupacna \"" +
         genome_bases() +
         "\" }, annot { { data ftable { "
         "{ data gene { locus \"abc\", locus-tag \"FL_0001\" }, " +
         place +
         " }, "
         "{ data cdregion { frame one, code { id 11 } }, product whole local str \"prot\", " +
         place +
         " } } } } }, "
         "seq { id { local str \"prot\", general { db \"lab\", tag str \"FL_0001\" } }, "
         "descr { molinfo { biomol peptide } }, "
         "inst { repr raw, mol aa, length 99, seq-data zorveaa \"M" +
         std::string(98, 'A') +
         "\" }, annot { { data ftable { { data prot { name { \"felicin synthase\" } }, "
         "location int { from 0, to 98, id local str \"prot\" } } } } } } } }";
}

// Changes the first place only. If the text isn't there, the result is a message in place of a
// record, so a test can't go on with an unchanged record unnoticed.
inline std::string with_change(std::string text, const std::string& from, const std::string& to) {
  const size_t at = text.find(from);
  return at == text.npos ? "no such text: " + from : text.replace(at, from.size(), to);
}

// Other letters, another gene and protein, but the same names of sequences.
inline std::string namesake_record() {
  // Meets the first two alanine codons. The new letters are as many as the old, so the stated
  // length and all positions still hold.
  std::string text = with_change(one_gene_record(), "GCTGCT", "GGTGCT");
  text = with_change(text, "\"abc\", locus-tag \"FL_0001\"", "\"xyz\", locus-tag \"XX1\"");
  return with_change(text, "felicin", "another");
}

}  // namespace quorl
