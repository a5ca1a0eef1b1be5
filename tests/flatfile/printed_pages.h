// Records written as text, and the pages that the flat-file generator prints of them.
#pragma once

#include <string>
#include <string_view>

#include "flatfile/report.h"
#include "objects/entry.h"
#include "objects/sequence.h"
#include "runtime/asn/stream.h"
#include "runtime/record.h"

namespace quorl {

using OwnedEntry = Owned<SeqEntry, SeqEntryFree>;

inline OwnedEntry read_record(std::string text) {
  SeqEntryLoad();
  AsnIoMem* in = AsnIoMemOpen("r", text.data(), text.size());
  OwnedEntry entry(SeqEntryAsnRead(in->stream, nullptr));
  AsnIoMemClose(in);
  return entry;
}

inline std::string printed(SeqEntry* entry, FFOptions options, const SeqLoc* location = nullptr) {
  std::string report;
  FFExtra extra;
  extra.callback_data = &report;
  extra.callback = [](const char* text, void* data, int32_t, uint16_t, uint16_t, uint32_t) {
    *static_cast<std::string*>(data) += text;
  };
  options.extra = &extra;
  SeqEntryToVqbk(entry, location, options, nullptr);
  return report;
}

// A nucleotide sequence with a gene, its protein, and a repeat on the other strand.
inline constexpr char kCatRecord[] = R"asn(Seq-entry ::= set { class nuc-prot ,
  descr {
    source { genome mitochondrion ,
      org { taxname "Felis catus" , common "cat" , db { { db "taxon" , tag id 9685 } } ,
        orgname { name binomial { genus "Felis" , species "catus" } ,
          mod { { subtype strain , subname "Tom" } , { subtype nat-host , subname "none" } ,
                { subtype strain , subname "Kitty" } } ,
          lineage "Eukaryota; Metazoa" , div "MAM" } } ,
      subtype { { subtype country , name "Norway" } } } ,
    pub { pub { article {
      title { name "On cats" } ,
      authors { names std {
        { name name { last "Smith" , initials "J.R." } } ,
        { name name { last "Miller" , initials "A." } } ,
        { name name { last "Jones" , initials "B." , suffix "Jr." } } } } ,
      from journal { title { iso-jta "J. Cats" } ,
        imp { date std { year 2001 , month 3 } , volume "7" , pages "123-45" } } } } } ,
    update-date std { year 2001 , month 3 , day 5 } } ,
  seq-set {
    seq { id { mardeck { accession "AB123456" , version 2 } , kx 77 } ,
      descr { title "Felis catus genes" , molinfo { biomol genomic } ,
        comment "Grown in the dark." } ,
      inst { repr raw , mol dna , length 70 , seq-data iupacna
"ACATGAAACTTTAAGGACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTACGTNNACGT" } ,
      annot { { data ftable {
        { data gene { locus "catA" , syn { "tomA" , "tomB" } } , location int { from 2 , to 13 , strand plus , id mardeck { accession "AB123456" , version 2 } } } ,
        { data imp { key "repeat_region" } , comment "first of two" ,
          location mix {
            int { from 29 , to 39 , strand minus , id mardeck { accession "AB123456" , version 2 } } ,
            int { from 19 , to 24 , strand minus , id mardeck { accession "AB123456" , version 2 } } } ,
          qual { { qual "rpt_type" , val "(tandem,inverted)" } } } } } } } ,
    seq { id { mardeck { accession "BAA00001" , version 1 } , kx 78 } ,
      descr { molinfo { biomol peptide , tech concept-trans } } ,
      inst { repr raw , mol aa , length 3 , seq-data zorveaa "MKL" } ,
      annot { { data ftable {
        { data prot { name { "purr protein" } , ec { "1.1.1.1" } } ,
          location whole mardeck { accession "BAA00001" , version 1 } } } } } } } ,
  annot { { data ftable {
    { data cdregion { frame one , code { id 2 } } , product whole mardeck { accession "BAA00001" , version 1 } ,
      location int { from 2 , to 13 , strand plus , id mardeck { accession "AB123456" , version 2 } } } } } } }
)asn";

// The record with another text in the place of one that it has.
inline std::string cat_record_with(std::string_view old_text, std::string_view new_text) {
  std::string record = kCatRecord;
  return record.replace(record.find(old_text), old_text.size(), new_text);
}

}  // namespace quorl
