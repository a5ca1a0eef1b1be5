#include "seqaccess/flat_terms/feature_keys.h"

#include <algorithm>
#include <array>
#include <string>
#include <string_view>

#include "runtime/errors/error_post.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr QualNameRow kQualifiers[] = {
    {"allele", QualClassText},
    {"anticodon", QualClassPosAa},
    {"bound_moiety", QualClassText},
    {"cell_line", QualClassText},
    {"cell_type", QualClassText},
    {"chromosome", QualClassText},
    {"chloroplast", QualClassNoValue},
    {"chromoplast", QualClassNoValue},
    {"citation", QualClassBracketInt},
    {"clone", QualClassText},
    {"clone_lib", QualClassText},
    {"codon", QualClassSeqAa},
    {"codon_start", QualClassIntOr},
    {"cons_splice", QualClassSite},
    {"cultivar", QualClassText},
    {"cyanelle", QualClassNoValue},
    {"db_xref", QualClassText},
    {"dev_stage", QualClassText},
    {"direction", QualClassLeftRightBoth},
    {"EC_number", QualClassEcNumber},
    {"evidence", QualClassExperimental},
    {"exception", QualClassText},
    {"frequency", QualClassText},
    {"function", QualClassText},
    {"gene", QualClassText},
    {"gdb_xref", QualClassText},
    {"germline", QualClassNoValue},
    {"haplotype", QualClassText},
    {"insertion_seq", QualClassText},
    {"isolate", QualClassText},
    {"kinetoplast", QualClassNoValue},
    {"label", QualClassLabel},
    {"lab_host", QualClassText},
    {"map", QualClassText},
    {"macronuclear", QualClassNoValue},
    {"mitochondrion", QualClassNoValue},
    {"mod_base", QualClassLabel},
    {"note", QualClassNote},
    {"number", QualClassNumber},
    {"organism", QualClassText},
    {"partial", QualClassNoValue},
    {"PCR_conditions", QualClassText},
    {"pop_variant", QualClassText},
    {"phenotype", QualClassText},
    {"plasmid", QualClassText},
    {"product", QualClassText},
    {"proviral", QualClassNoValue},
    {"pseudo", QualClassNoValue},
    {"rearranged", QualClassNoValue},
    {"replace", QualClassText},
    {"rpt_family", QualClassText},
    {"rpt_type", QualClassRepeatType},
    {"rpt_unit", QualClassText},
    {"sex", QualClassText},
    {"sequenced_mol", QualClassText},
    {"serotype", QualClassText},
    {"host", QualClassText},
    {"standard_name", QualClassText},
    {"strain", QualClassText},
    {"sub_clone", QualClassText},
    {"sub_species", QualClassText},
    {"sub_strain", QualClassText},
    {"tissue_lib", QualClassText},
    {"tissue_type", QualClassText},
    {"translation", QualClassText},
    {"transl_except", QualClassPosAa},
    {"transl_table", QualClassInteger},
    {"transposon", QualClassText},
    {"usedin", QualClassLabel},
    {"variety", QualClassText},
    {"virion", QualClassNoValue},
    {"focus", QualClassNoValue},
    {"specimen_voucher", QualClassText},
    {"protein_id", QualClassText},
    {"country", QualClassText},
    {"organelle", QualClassText},
    {"transcript_id", QualClassText},
    {"transgenic", QualClassNoValue},
    {"environmental_sample", QualClassNoValue},
    {"isolation_source", QualClassText},
    {"serovar", QualClassText},
    {"locus_tag", QualClassText},
    {"mol_type", QualClassText},
    {"segment", QualClassText},
    {"ecotype", QualClassText},
    {"estimated_length", QualClassText},
    {"operon", QualClassText},
    {"old_locus_tag", QualClassText},
    {"compare", QualClassText},
    {"experiment", QualClassText},
    {"inference", QualClassText},
    {"rpt_unit_seq", QualClassText},
    {"rpt_unit_range", QualClassText},
    {"ribosomal_slippage", QualClassNoValue},
    {"trans_splicing", QualClassNoValue},
    {"collected_by", QualClassText},
    {"collection_date", QualClassText},
    {"identified_by", QualClassText},
    {"lat_lon", QualClassText},
    {"PCR_primers", QualClassText},
    {"mobile_element", QualClassText},
    {"metagenomic", QualClassNoValue},
    {"culture_collection", QualClassText},
    {"bio_material", QualClassText},
    {"ncRNA_class", QualClassText},
    {"tag_peptide", QualClassText},
    {"mating_type", QualClassText},
    {"satellite", QualClassText},
    {"gene_synonym", QualClassText},
    {"UniProtKB_evidence", QualClassText},
};

constexpr std::string_view kCore =
    "allele citation db_xref evidence experiment gene gene_synonym inference label locus_tag map "
    "note old_locus_tag usedin";

struct KeyWords {
  const char* key;
  std::string_view mandatory;
  bool has_core;  // all of kCore are optional, but for `less`
  std::string_view more, less;
};
constexpr KeyWords kKeys[] = {
    {"allele", "", true, "frequency partial phenotype product replace standard_name", "allele"},
    {"attenuator", "", true, "operon partial phenotype", ""},
    {"C_region", "", true, "partial product pseudo standard_name", ""},
    {"CAAT_signal", "", true, "partial", ""},
    {"CDS", "", true,
     "codon_start codon EC_number exception function gdb_xref number operon partial product "
     "protein_id pseudo ribosomal_slippage standard_name trans_splicing transl_except "
     "transl_table translation",
     ""},
    {"conflict", "citation", true, "compare replace", "citation label"},
    {"D-loop", "", true, "partial", ""},
    {"D_segment", "", true, "partial product pseudo standard_name", ""},
    {"enhancer", "", true, "bound_moiety partial standard_name", ""},
    {"exon", "", true, "EC_number function number partial product pseudo standard_name", ""},
    {"gap", "estimated_length", false, "evidence experiment inference map note", ""},
    {"GC_signal", "", true, "partial", ""},
    {"gene", "", true, "function operon partial phenotype product pseudo trans_splicing", ""},
    {"iDNA", "", true, "function number partial standard_name", ""},
    {"intron", "", true, "cons_splice function number partial pseudo standard_name", ""},
    {"J_segment", "", true, "partial product pseudo standard_name", ""},
    {"LTR", "", true, "function partial standard_name", "map"},
    {"mat_peptide", "", true,
     "EC_number function partial product pseudo standard_name evidence experiment inference", ""},
    {"misc_binding", "bound_moiety", true, "function partial", ""},
    {"misc_difference", "", true, "clone compare partial phenotype replace standard_name", ""},
    {"misc_feature", "", true, "function number partial phenotype product pseudo standard_name",
     ""},
    {"misc_recomb", "", true, "partial standard_name", ""},
    {"misc_RNA", "", true, "function operon partial product pseudo standard_name trans_splicing",
     ""},
    {"misc_signal", "", true, "function operon partial phenotype standard_name", ""},
    {"misc_structure", "", true, "function partial standard_name", ""},
    {"modified_base", "mod_base", true, "frequency", ""},
    {"mRNA", "", true,
     "function operon partial product pseudo standard_name trans_splicing transcript_id", ""},
    {"mutation", "", true, "frequency phenotype product replace standard_name", "allele"},
    {"N_region", "", true, "product pseudo standard_name", "allele"},
    {"ncRNA", "ncRNA_class", true,
     "function operon partial product pseudo standard_name trans_splicing", ""},
    {"old_sequence", "citation", true, "compare partial replace", "citation label"},
    {"operon", "operon", true, "function partial phenotype pseudo",
     "gene gene_synonym locus_tag old_locus_tag"},
    {"oriT", "", true,
     "bound_moiety direction partial rpt_family rpt_type rpt_unit rpt_unit_range rpt_unit_seq "
     "standard_name",
     ""},
    {"polyA_signal", "", true, "partial", ""},
    {"polyA_site", "", true, "", ""},
    {"precursor_RNA", "", true, "function operon partial product standard_name trans_splicing", ""},
    {"prim_transcript", "", true, "function operon partial standard_name", ""},
    {"primer_bind", "", true, "partial PCR_conditions standard_name", ""},
    {"promoter", "", true, "bound_moiety function operon partial phenotype pseudo standard_name",
     ""},
    {"protein_bind", "bound_moiety", true, "function operon partial standard_name", ""},
    {"RBS", "", true, "partial standard_name", ""},
    {"repeat_region", "", true,
     "function insertion_seq mobile_element partial rpt_family rpt_type rpt_unit rpt_unit_range "
     "rpt_unit_seq satellite standard_name transposon",
     ""},
    {"repeat_unit", "", true,
     "function partial rpt_family rpt_type rpt_unit rpt_unit_range rpt_unit_seq", ""},
    {"rep_origin", "", true, "direction partial standard_name", ""},
    {"rRNA", "", true, "function operon partial product pseudo standard_name", ""},
    {"S_region", "", true, "partial product pseudo standard_name", ""},
    {"satellite", "", true,
     "partial rpt_family rpt_type rpt_unit rpt_unit_range rpt_unit_seq standard_name", ""},
    {"scRNA", "", true, "function partial product pseudo standard_name", ""},
    {"sig_peptide", "", true, "function partial product pseudo standard_name", ""},
    {"snoRNA", "", true, "function partial product pseudo standard_name", ""},
    {"snRNA", "", true, "function partial product pseudo standard_name", ""},
    {"source", "organism", false,
     "bio_material cell_line cell_type chloroplast chromoplast chromosome citation clone_lib "
     "clone collected_by collection_date country cultivar culture_collection cyanelle db_xref "
     "dev_stage ecotype environmental_sample focus frequency germline haplotype identified_by "
     "insertion_seq isolate isolation_source kinetoplast lab_host label lat_lon macronuclear "
     "map mating_type metagenomic mitochondrion mol_type note organelle PCR_primers plasmid "
     "pop_variant proviral rearranged segment sequenced_mol serotype serovar sex host "
     "specimen_voucher strain sub_clone sub_species sub_strain tissue_lib tissue_type "
     "transgenic transposon usedin variety virion",
     ""},
    {"stem_loop", "", true, "function operon partial standard_name", ""},
    {"STS", "", true, "partial standard_name", ""},
    {"TATA_signal", "", true, "partial", ""},
    {"terminator", "", true, "operon partial standard_name", ""},
    {"tmRNA", "", true, "function operon partial product pseudo standard_name tag_peptide", ""},
    {"transit_peptide", "", true, "function partial product pseudo standard_name", ""},
    {"tRNA", "", true, "anticodon function partial product pseudo standard_name trans_splicing",
     ""},
    {"unsure", "", true, "replace", ""},
    {"V_region", "", true, "partial product pseudo standard_name", ""},
    {"V_segment", "", true, "partial product pseudo standard_name", ""},
    {"variation", "", true, "compare frequency partial phenotype product replace standard_name",
     ""},
    {"3'clip", "", true, "function partial standard_name trans_splicing", ""},
    {"3'UTR", "", true, "function partial standard_name trans_splicing", ""},
    {"5'clip", "", true, "function partial standard_name trans_splicing", ""},
    {"5'UTR", "", true, "function partial standard_name trans_splicing", ""},
    {"-10_signal", "", true, "operon partial standard_name", ""},
    {"-35_signal", "", true, "operon partial standard_name", ""},
};

constexpr int16_t number_of(std::string_view name) {
  for (size_t i = 0; i < std::size(kQualifiers); ++i) {
    if (kQualifiers[i].name == name) return static_cast<int16_t>(i);
  }
  return -1;
}

// Calls visit(word) for each word of a list.
template <class Visit>
constexpr void each_word(std::string_view words, Visit visit) {
  while (!words.empty()) {
    const size_t end = std::min(words.find(' '), words.size());
    visit(words.substr(0, end));
    words.remove_prefix(std::min(end + 1, words.size()));
  }
}

constexpr bool has_word(std::string_view words, std::string_view wanted) {
  bool found = false;
  each_word(words, [&](std::string_view word) { found |= word == wanted; });
  return found;
}

// Of a word in the lists above. One that names no qualifier doesn't compile.
constexpr int16_t known_number(std::string_view name) {
  const int16_t number = number_of(name);
  if (number < 0) throw "no qualifier has this name";
  return number;
}

constexpr FeatureKeyRow make_row(const KeyWords& words) {
  FeatureKeyRow row = {};
  row.key = words.key;
  std::fill(std::begin(row.mandatory), std::end(row.mandatory), int16_t{-1});
  std::fill(std::begin(row.optional), std::end(row.optional), int16_t{-1});
  each_word(words.mandatory, [&](std::string_view word) {
    row.mandatory[row.mandatory_count++] = known_number(word);
  });
  const auto add = [&](std::string_view word) {
    row.optional[row.optional_count++] = known_number(word);
  };
  if (words.has_core) {
    each_word(kCore, [&](std::string_view word) {
      if (!has_word(words.less, word)) add(word);
    });
  }
  each_word(words.more, add);
  return row;
}

constexpr auto kKeyRows = [] {
  std::array<FeatureKeyRow, std::size(kKeys)> rows = {};
  std::transform(std::begin(kKeys), std::end(kKeys), rows.begin(), make_row);
  return rows;
}();

int count_used(std::span<const int16_t> slots) {
  return static_cast<int>(
      std::count_if(slots.begin(), slots.end(), [](int16_t n) { return n >= 0; }));
}

}  // namespace

std::span<const QualNameRow> x_ParFlat_VQQual_names() { return kQualifiers; }
std::span<const FeatureKeyRow> x_ParFlat_VQFeat() { return kKeyRows; }

int16_t VQQualNameValid(const char* name) { return name ? number_of(name) : int16_t{-1}; }

int16_t VQFeatKeyNameValid(char** key, bool error_msgs) {
  if (!key || !*key) return -1;
  if (Qel_StringCmp(*key, "-") == 0) {
    *key = Qel_StringSave("misc_feature");
    if (error_msgs) {
      post_error("validatr", SEV_WARNING, 1, 4, "Featkey '-' is replaced by 'misc_feature'");
    }
  }
  for (size_t i = 0; i < kKeyRows.size(); ++i) {
    if (Qel_StringCmp(*key, kKeyRows[i].key) == 0) return static_cast<int16_t>(i);
  }
  return -1;
}

bool VQQualValidToAdd(int16_t key_number, const char* name) {
  const int16_t number = VQQualNameValid(name);
  if (key_number < 0 || size_t(key_number) >= kKeyRows.size() || number < 0) return false;
  const FeatureKeyRow& row = kKeyRows[size_t(key_number)];
  return std::ranges::count(row.may_have(), number) > 0 ||
         std::ranges::count(row.must_have(), number) > 0;
}

ValNode* Validate_ParFlat_VQFeat() {
  ValNode* faults = nullptr;
  const auto check = [&](const char* key, const char* kind, int used, int stated) {
    if (used == stated) return;
    const std::string text = std::string(key) + " has " + std::to_string(used) + " " + kind +
                             " qualifiers but claims " + std::to_string(stated);
    ValNodeCopyStr(&faults, 0, text.c_str());
  };
  for (const FeatureKeyRow& row : kKeyRows) {
    check(row.key, "mandatory", count_used(row.mandatory), row.mandatory_count);
    check(row.key, "optional", count_used(row.optional), row.optional_count);
  }
  return faults;
}

}  // namespace quorl
