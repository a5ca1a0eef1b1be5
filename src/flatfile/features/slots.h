// What a feature may print: a slot for each qualifier, its rule, and the order of them all.
//
// Everything that a feature has to say is gathered into its slots first. They are printed in one
// order; in another, some of them make up the qualifier /note. A new qualifier needs its row here
// and the features that may have it (slots.cpp); what checks records learns it in
// seqaccess/flat_terms/feature_keys.cpp.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

namespace quorl {

// Each slot, the name that is printed and its rule (PrintRule), in the order of the page.
// clang-format off
#define PRINTED_SLOTS(X) \
  X(partial,             partial,            flag) \
  X(gene,                gene,               text_but_no_note) \
  X(locus_tag,           locus_tag,          text_but_no_note) \
  X(old_locus_tag,       old_locus_tag,      quoted_pieces) \
  X(gene_syn_joined,     gene_synonym,       joined_texts) \
  X(gene_syn,            gene_synonym,       texts_but_no_note) \
  X(gene_allele,         allele,             text) \
  X(operon,              operon,             quals) \
  X(ncRNA_class,         ncRNA_class,        quals) \
  X(rna_ncRNA_class,     ncRNA_class,        text) \
  X(product,             product,            legal_text) \
  X(prot_EC_number,      EC_number,          ec_texts) \
  X(prot_activity,       function,           texts) \
  X(standard_name,       standard_name,      quals) \
  X(coded_by,            coded_by,           location) \
  X(derived_from,        derived_from,       location) \
  X(name,                name,               lines) \
  X(region_name,         region_name,        text) \
  X(bond_type,           bond_type,          bond) \
  X(site_type,           site_type,          site) \
  X(sec_str_type,        sec_str_type,       structure) \
  X(heterogen,           heterogen,          text) \
  X(tag_peptide,         tag_peptide,        bare_quals) \
  X(rna_tag_peptide,     tag_peptide,        bare_text) \
  X(evidence,            evidence,           evidence) \
  X(experiment,          experiment,         quals) \
  X(exp_ev_experiment,   experiment,         text) \
  X(inference,           inference,          quals) \
  X(exp_ev_inference,    inference,          text) \
  X(inference_good,      inference,          texts) \
  X(exception,           exception,          exception) \
  X(ribosomal_slippage,  ribosomal_slippage, flag) \
  X(trans_splicing,      trans_splicing,     flag) \
  X(note,                note,               note) \
  X(citation,            citation,           citations) \
  X(number,              number,             word) \
  X(pseudo,              pseudo,             flag) \
  X(selenocysteine,      selenocysteine,     flag) \
  X(pyrrolysine,         pyrrolysine,        flag) \
  X(codon_start,         codon_start,        number) \
  X(anticodon,           anticodon,          anticodon) \
  X(codon_recognized,    codon_recognized,   codons) \
  X(bound_moiety,        bound_moiety,       quals) \
  X(clone,               clone,              quals) \
  X(compare,             compare,            compared) \
  X(direction,           direction,          direction) \
  X(function,            function,           quals) \
  X(frequency,           frequency,          quals) \
  X(EC_number,           EC_number,          ec_quals) \
  X(gene_map,            map,                text) \
  X(cyt_map,             cyt_map,            quals) \
  X(gen_map,             gen_map,            quals) \
  X(rad_map,             rad_map,            quals) \
  X(estimated_length,    estimated_length,   word) \
  X(allele,              allele,             quals) \
  X(map,                 map,                quals) \
  X(mod_base,            mod_base,           bare_quals) \
  X(PCR_conditions,      PCR_conditions,     quals) \
  X(phenotype,           phenotype,          quals) \
  X(rpt_family,          rpt_family,         quals) \
  X(rpt_type,            rpt_type,           repeat_types) \
  X(rpt_unit,            rpt_unit,           repeat_unit) \
  X(rpt_unit_range,      rpt_unit_range,     repeat_unit) \
  X(rpt_unit_seq,        rpt_unit_seq,       repeat_unit) \
  X(satellite,           satellite,          quals) \
  X(mobile_element,      mobile_element,     mobile_element) \
  X(usedin,              usedin,             bare_pieces) \
  X(illegal,             illegal,            illegal) \
  X(replace,             replace,            replacement) \
  X(transl_except,       transl_except,      code_breaks) \
  X(transl_table,        transl_table,       number) \
  X(codon,               codon,              codon) \
  X(organism,            organism,           quals) \
  X(label,               label,              label) \
  X(cds_product,         product,            text) \
  X(product_more,        product,            texts) \
  X(UniProtKB_evidence,  UniProtKB_evidence, quals) \
  X(protein_id,          protein_id,         protein_id) \
  X(transcript_id,       transcript_id,      transcript_id) \
  X(db_xref,             db_xref,            db_xrefs) \
  X(gene_db_xref,        db_xref,            db_xrefs) \
  X(calculated_mol_wt,   calculated_mol_wt,  weight) \
  X(translation,         translation,        translation) \
  X(transcription,       transcription,      transcription) \
  X(peptide,             peptide,            peptide)

// The same, of those that make up the note.
#define NOTE_SLOTS(X) \
  X(tscpt_id_note,       tscpt_id_note,      transcript_id) \
  X(gene_desc,           gene_desc,          text) \
  X(trna_codons,         trna_codons,        codons) \
  X(encodes,             encodes,            encodes) \
  X(prot_desc,           prot_desc,          text) \
  X(prot_note,           prot_note,          text) \
  X(prot_comment,        prot_comment,       text) \
  X(prot_method,         prot_method,        method) \
  X(ncRNA_note,          ncRNA_note,         text) \
  X(figure,              figure,             text) \
  X(maploc,              maploc,             text) \
  X(prot_conflict,       prot_conflict,      text) \
  X(prot_missing,        prot_missing,       text) \
  X(seqfeat_note,        seqfeat_note,       text) \
  X(seqannot_note,       seqannot_note,      text) \
  X(region,              region,             region) \
  X(selenocysteine_note, selenocysteine,     text) \
  X(pyrrolysine_note,    pyrrolysine,        text) \
  X(prot_names,          prot_names,         protein_names) \
  X(bond,                bond,               bond) \
  X(site,                site,               site) \
  X(xtra_products,       xtra_products,      more_products) \
  X(inference_bad,       inference,          texts) \
  X(model_evidence,      model_evidence,     model_evidence) \
  X(pelmax_definition,   pelmax_definition,  text) \
  X(GO_component,        GO_component,       go_terms) \
  X(GO_function,         GO_function,        go_terms) \
  X(GO_process,          GO_process,         go_terms) \
  X(nomenclature_uop,    nomenclature,       nomenclature) \
  X(gene_nomenclature,   nomenclature,       gene_nomenclature) \
  X(exception_note,      exception_note,     exception)

// Those that are only gathered.
#define SILENT_SLOTS(X) \
  X(cons_splice,         cons_splice,        splice_site) \
  X(gene_note,           gene_note,          text) \
  X(insertion_seq,       insertion_seq,      quals) \
  X(featqual_product,    product,            quals) \
  X(rrna_its,            rrna_its,           never) \
  X(transposon,          transposon,         quals) \
  X(trna_aa,             trna_aa,            never)
// clang-format on

#define SLOT(slot, name, rule) slot,
enum class Slot : uint8_t { none, PRINTED_SLOTS(SLOT) NOTE_SLOTS(SLOT) SILENT_SLOTS(SLOT) count };
#undef SLOT

// How a slot is printed, or how it is told in the note.
enum class PrintRule : uint8_t {
  // The feature's own qualifiers of that name.
  quals,
  compared,
  codon,
  splice_site,
  direction,
  ec_quals,
  word,
  label,
  mobile_element,
  bare_quals,
  quoted_pieces,
  replacement,
  repeat_types,
  repeat_unit,
  bare_pieces,
  last_of_qualifiers = bare_pieces,
  // What the rest of the record says.
  anticodon,
  bond,
  text,
  citations,
  location,
  number,
  db_xrefs,
  encodes,
  evidence,
  exception,
  texts,
  text_but_no_note,
  texts_but_no_note,
  joined_texts,
  go_terms,
  illegal,
  model_evidence,
  weight,
  nomenclature,
  gene_nomenclature,
  note,
  flag,
  peptide,
  legal_text,
  ec_texts,
  method,
  lines,
  protein_names,
  protein_id,
  region,
  never,
  structure,
  site,
  bare_text,
  transcription,
  transcript_id,
  code_breaks,
  translation,
  codons,
  more_products,
};

struct SlotRow {
  const char* name;  // as it is printed
  PrintRule rule;
};
const SlotRow& slot_row(Slot slot);

std::span<const Slot> print_order();
std::span<const Slot> note_order();

// The slot of a feature's own qualifier; none when it has no place of its own.
Slot VqqualToFeaturIndex(std::string_view name);
// How a qualifier without a place is shown in dumps: does its value stand without quotes?
bool is_bare_qualifier(std::string_view name);
// May a feature of that subtype (FEATDEF_...) have the qualifier?
bool AllowedValQual(uint8_t subtype, Slot slot);

}  // namespace quorl
