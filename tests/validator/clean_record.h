// A small record in which there is nothing to complain about: a gene that codes for a protein.
#pragma once

namespace quorl {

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

}  // namespace quorl
