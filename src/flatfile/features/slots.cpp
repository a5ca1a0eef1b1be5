#include "flatfile/features/slots.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <string>

#include "objects/features/feature_definitions.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

using enum Slot;

constexpr size_t kSlots = static_cast<size_t>(Slot::count);

constexpr std::array<SlotRow, kSlots> kRows = {{
    {"", PrintRule::never},
    {"allele", PrintRule::quals},
    {"anticodon", PrintRule::anticodon},
    {"bond", PrintRule::bond},
    {"bond_type", PrintRule::bond},
    {"bound_moiety", PrintRule::quals},
    {"pelmax_definition", PrintRule::text},
    {"product", PrintRule::text},  // cds_product
    {"citation", PrintRule::citations},
    {"clone", PrintRule::quals},
    {"coded_by", PrintRule::location},
    {"compare", PrintRule::compared},
    {"codon", PrintRule::codon},
    {"codon_start", PrintRule::number},
    {"cons_splice", PrintRule::splice_site},
    {"db_xref", PrintRule::db_xrefs},
    {"derived_from", PrintRule::location},
    {"direction", PrintRule::direction},
    {"EC_number", PrintRule::ec_quals},
    {"encodes", PrintRule::encodes},
    {"estimated_length", PrintRule::word},
    {"evidence", PrintRule::evidence},
    {"exception", PrintRule::exception},
    {"exception_note", PrintRule::exception},
    {"experiment", PrintRule::quals},
    {"experiment", PrintRule::text},  // exp_ev_experiment
    {"product", PrintRule::texts},    // product_more
    {"figure", PrintRule::text},
    {"frequency", PrintRule::quals},
    {"function", PrintRule::quals},
    {"gene", PrintRule::text_but_no_note},
    {"gene_desc", PrintRule::text},
    {"allele", PrintRule::text},  // gene_allele
    {"map", PrintRule::text},     // gene_map
    {"cyt_map", PrintRule::quals},
    {"gen_map", PrintRule::quals},
    {"rad_map", PrintRule::quals},
    {"gene_synonym", PrintRule::texts_but_no_note},  // gene_syn
    {"gene_synonym", PrintRule::joined_texts},       // gene_syn_joined
    {"gene_note", PrintRule::text},
    {"db_xref", PrintRule::db_xrefs},  // gene_db_xref
    {"GO_component", PrintRule::go_terms},
    {"GO_function", PrintRule::go_terms},
    {"GO_process", PrintRule::go_terms},
    {"heterogen", PrintRule::text},
    {"illegal", PrintRule::illegal},
    {"inference", PrintRule::quals},
    {"inference", PrintRule::text},   // exp_ev_inference
    {"inference", PrintRule::texts},  // inference_good
    {"inference", PrintRule::texts},  // inference_bad
    {"insertion_seq", PrintRule::quals},
    {"label", PrintRule::label},
    {"locus_tag", PrintRule::text_but_no_note},
    {"map", PrintRule::quals},
    {"maploc", PrintRule::text},
    {"mobile_element", PrintRule::mobile_element},
    {"mod_base", PrintRule::bare_quals},
    {"model_evidence", PrintRule::model_evidence},
    {"calculated_mol_wt", PrintRule::weight},
    {"ncRNA_class", PrintRule::quals},
    {"ncRNA_note", PrintRule::text},
    {"ncRNA_class", PrintRule::text},                // rna_ncRNA_class
    {"nomenclature", PrintRule::nomenclature},       // nomenclature_uop
    {"nomenclature", PrintRule::gene_nomenclature},  // gene_nomenclature
    {"note", PrintRule::note},
    {"number", PrintRule::word},
    {"old_locus_tag", PrintRule::quoted_pieces},
    {"operon", PrintRule::quals},
    {"organism", PrintRule::quals},
    {"partial", PrintRule::flag},
    {"PCR_conditions", PrintRule::quals},
    {"peptide", PrintRule::peptide},
    {"phenotype", PrintRule::quals},
    {"product", PrintRule::legal_text},
    {"product", PrintRule::quals},   // featqual_product
    {"function", PrintRule::texts},  // prot_activity
    {"prot_comment", PrintRule::text},
    {"EC_number", PrintRule::ec_texts},  // prot_EC_number
    {"prot_note", PrintRule::text},
    {"prot_method", PrintRule::method},
    {"prot_conflict", PrintRule::text},
    {"prot_desc", PrintRule::text},
    {"prot_missing", PrintRule::text},
    {"name", PrintRule::lines},
    {"prot_names", PrintRule::protein_names},
    {"protein_id", PrintRule::protein_id},
    {"pseudo", PrintRule::flag},
    {"pyrrolysine", PrintRule::flag},
    {"pyrrolysine", PrintRule::text},  // pyrrolysine_note
    {"region", PrintRule::region},
    {"region_name", PrintRule::text},
    {"replace", PrintRule::replacement},
    {"ribosomal_slippage", PrintRule::flag},
    {"rpt_family", PrintRule::quals},
    {"rpt_type", PrintRule::repeat_types},
    {"rpt_unit", PrintRule::repeat_unit},
    {"rpt_unit_range", PrintRule::repeat_unit},
    {"rpt_unit_seq", PrintRule::repeat_unit},
    {"rrna_its", PrintRule::never},
    {"satellite", PrintRule::quals},
    {"sec_str_type", PrintRule::structure},
    {"selenocysteine", PrintRule::flag},
    {"selenocysteine", PrintRule::text},  // selenocysteine_note
    {"seqannot_note", PrintRule::text},
    {"seqfeat_note", PrintRule::text},
    {"site", PrintRule::site},
    {"site_type", PrintRule::site},
    {"standard_name", PrintRule::quals},
    {"tag_peptide", PrintRule::bare_quals},
    {"tag_peptide", PrintRule::bare_text},  // rna_tag_peptide
    {"transcription", PrintRule::transcription},
    {"transcript_id", PrintRule::transcript_id},
    {"tscpt_id_note", PrintRule::transcript_id},
    {"transl_except", PrintRule::code_breaks},
    {"transl_table", PrintRule::number},
    {"translation", PrintRule::translation},
    {"transposon", PrintRule::quals},
    {"trans_splicing", PrintRule::flag},
    {"trna_aa", PrintRule::never},
    {"codon_recognized", PrintRule::codons},
    {"trna_codons", PrintRule::codons},
    {"UniProtKB_evidence", PrintRule::quals},
    {"usedin", PrintRule::bare_pieces},
    {"xtra_products", PrintRule::more_products},
}};

constexpr Slot kPrintOrder[] = {
    partial,
    gene,
    locus_tag,
    old_locus_tag,
    gene_syn_joined,
    gene_syn,
    gene_allele,
    operon,
    ncRNA_class,
    rna_ncRNA_class,
    product,
    prot_EC_number,
    prot_activity,
    standard_name,
    coded_by,
    derived_from,
    name,
    region_name,
    bond_type,
    site_type,
    sec_str_type,
    heterogen,
    tag_peptide,
    rna_tag_peptide,
    evidence,
    experiment,
    exp_ev_experiment,
    inference,
    exp_ev_inference,
    inference_good,
    exception,
    ribosomal_slippage,
    trans_splicing,
    note,
    citation,
    number,
    pseudo,
    selenocysteine,
    pyrrolysine,
    codon_start,
    anticodon,
    codon_recognized,
    bound_moiety,
    clone,
    compare,
    direction,
    function,
    frequency,
    EC_number,
    gene_map,
    cyt_map,
    gen_map,
    rad_map,
    estimated_length,
    allele,
    map,
    mod_base,
    PCR_conditions,
    phenotype,
    rpt_family,
    rpt_type,
    rpt_unit,
    rpt_unit_range,
    rpt_unit_seq,
    satellite,
    mobile_element,
    usedin,
    illegal,
    replace,
    transl_except,
    transl_table,
    codon,
    organism,
    label,
    cds_product,
    product_more,
    UniProtKB_evidence,
    protein_id,
    transcript_id,
    db_xref,
    gene_db_xref,
    calculated_mol_wt,
    translation,
    transcription,
    peptide,
};

constexpr Slot kNoteOrder[] = {
    tscpt_id_note,  gene_desc,           trna_codons,      encodes,          prot_desc,
    prot_note,      prot_comment,        prot_method,      ncRNA_note,       figure,
    maploc,         prot_conflict,       prot_missing,     seqfeat_note,     seqannot_note,
    region,         selenocysteine_note, pyrrolysine_note, prot_names,       bond,
    site,           xtra_products,       inference_bad,    model_evidence,   pelmax_definition,
    GO_component,   GO_function,         GO_process,       nomenclature_uop, gene_nomenclature,
    exception_note,
};

// The qualifiers that have a slot of another name than their own.
struct QualifierSlot {
  const char* name;
  Slot slot;
};
constexpr QualifierSlot kQualifierSlots[] = {
    {"allele", allele},
    {"bound_moiety", bound_moiety},
    {"clone", clone},
    {"codon", codon},
    {"compare", compare},
    {"cons_splice", cons_splice},
    {"cyt_map", cyt_map},
    {"direction", direction},
    {"EC_number", EC_number},
    {"estimated_length", estimated_length},
    {"experiment", experiment},
    {"frequency", frequency},
    {"function", function},
    {"gen_map", gen_map},
    {"inference", inference},
    {"insertion_seq", insertion_seq},
    {"label", label},
    {"map", map},
    {"mobile_element", mobile_element},
    {"mod_base", mod_base},
    {"ncRNA_class", ncRNA_class},
    {"number", number},
    {"old_locus_tag", old_locus_tag},
    {"operon", operon},
    {"organism", organism},
    {"PCR_conditions", PCR_conditions},
    {"phenotype", phenotype},
    {"product", featqual_product},
    {"rad_map", rad_map},
    {"replace", replace},
    {"rpt_family", rpt_family},
    {"rpt_type", rpt_type},
    {"rpt_unit", rpt_unit},
    {"rpt_unit_range", rpt_unit_range},
    {"rpt_unit_seq", rpt_unit_seq},
    {"satellite", satellite},
    {"standard_name", standard_name},
    {"tag_peptide", tag_peptide},
    {"transposon", transposon},
    {"UniProtKB_evidence", UniProtKB_evidence},
    {"usedin", usedin},
};

constexpr const char* kBareQualifiers[] = {"anticodon", "citation",      "codon_start", "evidence",
                                           "pseudo",    "transl_except", "transl_table"};

// The qualifiers that each subtype may have, beside experiments and inferences. Most may have
// `common`, too.
struct LegalRow {
  uint8_t subtype;
  bool common;
  std::initializer_list<Slot> slots;
};
constexpr Slot kCommon[] = {allele, label, map, old_locus_tag};
const LegalRow kLegal[] = {
    {FEATDEF_GENE, true, {function, operon, phenotype, product, standard_name}},
    {FEATDEF_CDS, true, {codon, number, operon, standard_name}},
    {FEATDEF_PROT, false, {product, UniProtKB_evidence}},
    {FEATDEF_PRERNA, true, {function, operon, product, standard_name}},
    {FEATDEF_MRNA, true, {function, operon, product, standard_name}},
    {FEATDEF_TRNA, true, {function, product, standard_name}},
    {FEATDEF_RRNA, true, {function, operon, product, standard_name}},
    {FEATDEF_SNRNA, true, {function, product, standard_name}},
    {FEATDEF_SCRNA, true, {function, product, standard_name}},
    {FEATDEF_OTHERRNA, true, {function, operon, product, standard_name}},
    {FEATDEF_ATTENUATOR, true, {operon, phenotype}},
    {FEATDEF_C_REGION, true, {product, standard_name}},
    {FEATDEF_CAAT_SIGNAL, true, {}},
    {FEATDEF_IMP_CDS,
     false,
     {codon, EC_number, function, label, map, number, old_locus_tag, operon, product,
      standard_name}},
    {FEATDEF_CONFLICT, true, {compare, replace}},
    {FEATDEF_D_LOOP, true, {}},
    {FEATDEF_D_SEGMENT, true, {product, standard_name}},
    {FEATDEF_ENHANCER, true, {standard_name}},
    {FEATDEF_EXON, true, {EC_number, function, number, product, standard_name}},
    {FEATDEF_GC_SIGNAL, true, {}},
    {FEATDEF_IDNA, true, {function, number, standard_name}},
    {FEATDEF_INTRON, true, {cons_splice, function, number, standard_name}},
    {FEATDEF_J_SEGMENT, true, {product, standard_name}},
    {FEATDEF_LTR, true, {function, standard_name}},
    {FEATDEF_MAT_PEPTIDE, true, {EC_number, function, product, standard_name}},
    {FEATDEF_MISC_BINDING, true, {bound_moiety, function}},
    {FEATDEF_MISC_DIFFERENCE, true, {clone, compare, phenotype, replace, standard_name}},
    {FEATDEF_MISC_FEATURE, true, {function, number, phenotype, product, standard_name}},
    {FEATDEF_MISC_RECOMB, true, {standard_name}},
    {FEATDEF_MISC_SIGNAL, true, {function, operon, phenotype, standard_name}},
    {FEATDEF_MISC_STRUCTURE, true, {function, standard_name}},
    {FEATDEF_MODIFIED_BASE, true, {frequency, mod_base}},
    {FEATDEF_N_REGION, true, {product, standard_name}},
    {FEATDEF_OLD_SEQUENCE, true, {compare, replace}},
    {FEATDEF_POLYA_SIGNAL, true, {}},
    {FEATDEF_POLYA_SITE, true, {}},
    {FEATDEF_PRIM_TRANSCRIPT, true, {function, operon, standard_name}},
    {FEATDEF_PRIMER_BIND, true, {PCR_conditions, standard_name}},
    {FEATDEF_PROMOTER, true, {function, operon, phenotype, standard_name}},
    {FEATDEF_PROTEIN_BIND, true, {bound_moiety, function, operon, standard_name}},
    {FEATDEF_RBS, true, {standard_name}},
    {FEATDEF_REPEAT_REGION,
     true,
     {function, mobile_element, rpt_family, rpt_type, rpt_unit, rpt_unit_range, rpt_unit_seq,
      satellite, standard_name}},
    {FEATDEF_REPEAT_UNIT,
     true,
     {function, rpt_family, rpt_type, rpt_unit, rpt_unit_range, rpt_unit_seq}},
    {FEATDEF_REP_ORIGIN, true, {direction, standard_name}},
    {FEATDEF_S_REGION, true, {product, standard_name}},
    {FEATDEF_SATELLITE,
     true,
     {rpt_family, rpt_type, rpt_unit, rpt_unit_range, rpt_unit_seq, standard_name}},
    {FEATDEF_SIG_PEPTIDE, true, {function, product, standard_name}},
    {FEATDEF_STEM_LOOP, true, {function, operon, standard_name}},
    {FEATDEF_STS, true, {standard_name}},
    {FEATDEF_TATA_SIGNAL, true, {}},
    {FEATDEF_TERMINATOR, true, {operon, standard_name}},
    {FEATDEF_TRANSIT_PEPTIDE, true, {function, product, standard_name}},
    {FEATDEF_UNSURE, true, {compare, replace}},
    {FEATDEF_V_REGION, true, {product, standard_name}},
    {FEATDEF_V_SEGMENT, true, {product, standard_name}},
    {FEATDEF_VARIATION, true, {compare, frequency, phenotype, product, replace, standard_name}},
    {FEATDEF_3CLIP, true, {function, standard_name}},
    {FEATDEF_3UTR, true, {function, standard_name}},
    {FEATDEF_5CLIP, true, {function, standard_name}},
    {FEATDEF_5UTR, true, {function, standard_name}},
    {FEATDEF_10_SIGNAL, true, {operon, standard_name}},
    {FEATDEF_35_SIGNAL, true, {operon, standard_name}},
    {FEATDEF_REGION,
     false,
     {function, label, map, number, old_locus_tag, phenotype, product, standard_name}},
    {FEATDEF_PREPROTEIN, true, {product, standard_name}},
    {FEATDEF_MAT_PEPTIDE_AA, true, {product, standard_name}},
    {FEATDEF_SIG_PEPTIDE_AA, true, {product, standard_name}},
    {FEATDEF_TRANSIT_PEPTIDE_AA, true, {product, standard_name}},
    {FEATDEF_SNORNA, true, {function, product, standard_name}},
    {FEATDEF_GAP, false, {estimated_length, map}},
    {FEATDEF_OPERON, false, {allele, function, label, map, operon, phenotype, standard_name}},
    {FEATDEF_ORIT,
     true,
     {direction, rpt_type, rpt_unit, rpt_unit_range, rpt_unit_seq, standard_name}},
    {FEATDEF_NCRNA, true, {function, ncRNA_class, operon, product, standard_name}},
    {FEATDEF_TMRNA, true, {function, operon, product, standard_name, tag_peptide}},
};

using SlotSet = std::bitset<kSlots>;

std::array<SlotSet, 256> make_legal_sets() {
  std::array<SlotSet, 256> sets;
  for (const LegalRow& row : kLegal) {
    SlotSet& set = sets[row.subtype];
    for (const Slot slot : row.slots) set.set(static_cast<size_t>(slot));
    if (!row.common) continue;
    for (const Slot slot : kCommon) set.set(static_cast<size_t>(slot));
  }
  for (SlotSet& set : sets) {
    set.set(static_cast<size_t>(experiment)).set(static_cast<size_t>(inference));
  }
  return sets;
}

bool equal(std::string_view a, const char* b) {
  return Qel_StringICmp(std::string(a).c_str(), b) == 0;
}

}  // namespace

const SlotRow& slot_row(Slot slot) { return kRows[static_cast<size_t>(slot)]; }
std::span<const Slot> print_order() { return kPrintOrder; }
std::span<const Slot> note_order() { return kNoteOrder; }

Slot VqqualToFeaturIndex(std::string_view name) {
  for (const QualifierSlot& row : kQualifierSlots) {
    if (equal(name, row.name)) return row.slot;
  }
  return Slot::none;
}

bool is_bare_qualifier(std::string_view name) {
  return std::any_of(std::begin(kBareQualifiers), std::end(kBareQualifiers),
                     [&](const char* bare) { return equal(name, bare); });
}

bool AllowedValQual(uint8_t subtype, Slot slot) {
  static const std::array<SlotSet, 256> sets = make_legal_sets();
  return sets[subtype].test(static_cast<size_t>(slot));
}

}  // namespace quorl
