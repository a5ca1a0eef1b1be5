// A small record in which there is nothing to complain about: a gene that codes for a protein.
#pragma once

#include <string>

#include "tests/validator/findings.h"

namespace quorl {

// Positions count from 0 and both ends belong to the interval: 20 to 67 is 48 bases, or 16 codons,
// which are the 15 residues of the protein and the stop TAA. Changing a base, a length or an
// interval means changing the others too, or the record is no longer free of findings. The
// spelling matters as well, blanks and line breaks included, because the helpers below and the
// tests look for pieces of this text, such as "{ data cdregion", in order to replace them.
constexpr const char* kCleanRecord = R"(Seq-entry ::= set {
  class nuc-prot ,
  descr {
    source {
      genome genomic ,
      org {
        taxname "Escherichia coli" ,
        db { { db "taxon" , tag id 562 } } ,
        orgname {
          mod { { subtype strain , subname "K-12" } } ,
          lineage "Bacteria; Proteobacteria; Escherichia" ,
          gcode 11 ,
          div "BCT" } } ,
      subtype { { subtype country , name "Norway: Bergen" } } } ,
    pub {
      pub {
        gen {
          cit "Unpublished" ,
          authors { names std { { name name { last "Hansen" , initials "L." } } } } ,
          title "A gene" } } } } ,
  seq-set {
    seq {
      id { local str "dna" } ,
      descr {
        title "Escherichia coli gene" ,
        molinfo { biomol genomic } } ,
      inst {
        repr raw , mol dna , length 90 ,
        seq-data iupacna "CCGTATTACGCAATCGGACTATGGCTAAACTGGAACGTACCTGGGGCTTTCACATTAACGATCCGTAACGATTACGGTCAATCGGCTAAC" } ,
      annot {
        { data ftable {
          { data gene { locus "abcD" , locus-tag "EC_001" } ,
            location int { from 20 , to 67 , strand plus , id local str "dna" } } } } } } ,
    seq {
      id { local str "protein" } ,
      descr { molinfo { biomol peptide , tech concept-trans } } ,
      inst {
        repr raw , mol aa , length 15 , seq-data iupacaa "MAKLERTWGFHINDP" } ,
      annot {
        { data ftable {
          { data prot { name { "shining enzyme" } } ,
            location int { from 0 , to 14 , id local str "protein" } } } } } } } ,
  annot {
    { data ftable {
      { data cdregion { frame one , code { id 11 } } ,
        product whole local str "protein" ,
        location int { from 20 , to 67 , strand plus , id local str "dna" } } } } } }
)";

// The same with other identifiers, for a place behind it.
inline std::string renumbered(std::string text, const std::string& number) {
  // The quotes are part of what is sought, so the identifier "dna" is found but the molecule type
  // in "mol dna" is left alone.
  for (const std::string name : {"\"dna\"", "\"protein\""}) {
    // The number goes inside the closing quote: with "2", the identifier "dna" becomes "dna2".
    const std::string other = name.substr(0, name.size() - 1) + number + "\"";
    // The search goes on behind the text just put in. With an empty number the replacement equals
    // the name, and without this step the loop would find the same place forever.
    for (size_t i = 0; (i = text.find(name, i)) != text.npos; i += other.size()) {
      text.replace(i, name.size(), other);
    }
  }
  return text;
}

// ---- Changes of its text

// An interval, with positions from 0.
inline std::string at(int from, int to, const std::string& strand = "plus",
                      const std::string& more = "", const std::string& id = "dna") {
  // What `more` holds lands inside the braces, behind the identifier, so it has to begin with its
  // own comma.
  return "int { from " + std::to_string(from) + " , to " + std::to_string(to) + " , strand " +
         strand + " , id local str \"" + id + "\"" + more + " }";
}
// A feature; `more` is what stands behind its location, with a comma before it.
inline std::string feature(const std::string& data, const std::string& location = at(70, 80),
                           const std::string& more = "") {
  // The default location, 70 to 80, starts behind the coding region, which ends at 67, and stays
  // within the 90 bases.
  return "{ data " + data + " ,\nlocation " + location + more + " }";
}
// Features before the coding region.
inline Change with_features(const std::vector<std::string>& features) {
  // Each feature brings the comma that parts it from the next, and the sought text is put back at
  // the end. An empty list therefore changes nothing.
  std::string all;
  for (const std::string& one : features) all += one + " ,\n";
  return {"{ data cdregion", all + "{ data cdregion"};
}
inline Change with_feature(const std::string& data, const std::string& location = at(70, 80),
                           const std::string& more = "") {
  return with_features({feature(data, location, more)});
}
inline Change with_descriptor(const std::string& descriptor) {  // of the nucleotide
  // The protein has a molinfo too, but with biomol peptide, so only the nucleotide matches. One
  // string may hold several descriptors with commas between them.
  return {"molinfo { biomol genomic }", "molinfo { biomol genomic } ,\n" + descriptor};
}
inline Change with_subsource(const std::string& kind, const std::string& value) {
  // The new text still begins with the sought one, so this change can be made twice, as for two
  // chromosomes. A change of the country's name has to come after it, since that removes the text
  // sought here.
  return {"name \"Norway: Bergen\" }",
          "name \"Norway: Bergen\" } , { subtype " + kind + " , name \"" + value + "\" }"};
}
inline Change with_orgmod(const std::string& kind, const std::string& value) {
  // The strain K-12 stays in place, so a further strain makes two of them.
  return {"subname \"K-12\" }",
          "subname \"K-12\" } , { subtype " + kind + " , subname \"" + value + "\" }"};
}

}  // namespace quorl
