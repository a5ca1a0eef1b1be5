#include "flatfile/features/type_names.h"

#include <algorithm>
#include <iterator>

#include "objects/features/feature.h"
#include "objects/organism.h"

namespace quorl {

namespace {

struct ModifierName {
  uint8_t subtype;
  const char* name;
};
constexpr ModifierName kOrganismNames[] = {
    {ORGMOD_STRAIN, "strain"},
    {ORGMOD_SUBSTRAIN, "substrain"},
    {ORGMOD_TYPE, "type"},
    {ORGMOD_SUBTYPE, "subtype"},
    {ORGMOD_VARIETY, "variety"},
    {ORGMOD_SEROTYPE, "serotype"},
    {ORGMOD_SEROGROUP, "serogroup"},
    {ORGMOD_SEROVAR, "serovar"},
    {ORGMOD_CULTIVAR, "cultivar"},
    {ORGMOD_PATHOVAR, "pathovar"},
    {ORGMOD_CHEMOVAR, "chemovar"},
    {ORGMOD_BIOVAR, "biovar"},
    {ORGMOD_BIOTYPE, "biotype"},
    {ORGMOD_GROUP, "group"},
    {ORGMOD_SUBGROUP, "subgroup"},
    {ORGMOD_ISOLATE, "isolate"},
    {ORGMOD_COMMON, "common"},
    {ORGMOD_ACRONYM, "acronym"},
    {ORGMOD_DOSAGE, "dosage"},
    {ORGMOD_NAT_HOST, "nat_host"},
    {ORGMOD_SUB_SPECIES, "sub_species"},
    {ORGMOD_SPECIMEN_VOUCHER, "specimen_voucher"},
    {ORGMOD_AUTHORITY, "authority"},
    {ORGMOD_FORMA, "forma"},
    {ORGMOD_FORMA_SPECIALIS, "forma_specialis"},
    {ORGMOD_ECOTYPE, "ecotype"},
    {ORGMOD_SYNONYM, "synonym"},
    {ORGMOD_ANAMORPH, "anamorph"},
    {ORGMOD_TELEOMORPH, "teleomorph"},
    {ORGMOD_BREED, "breed"},
    {ORGMOD_VQ_ACRONYM, "vq_acronym"},
    {ORGMOD_VQ_ANAMORPH, "vq_anamorph"},
    {ORGMOD_CULTURE_COLLECTION, "culture_collection"},
    {ORGMOD_BIO_MATERIAL, "bio_material"},
    {ORGMOD_METAGENOME_SOURCE, "metagenome_source"},
    {ORGMOD_OLD_LINEAGE, "old_lineage"},
    {ORGMOD_OLD_NAME, "old_name"},
    {ORGMOD_OTHER, "note"},
};
constexpr ModifierName kSourceNames[] = {
    {SUBSOURCE_CHROMOSOME, "chromosome"},
    {SUBSOURCE_MAP, "map"},
    {SUBSOURCE_CLONE, "clone"},
    {SUBSOURCE_HAPLOTYPE, "haplotype"},
    {SUBSOURCE_GENOTYPE, "genotype"},
    {SUBSOURCE_SEX, "sex"},
    {SUBSOURCE_CELL_LINE, "cell_line"},
    {SUBSOURCE_CELL_TYPE, "cell_type"},
    {SUBSOURCE_TISSUE_TYPE, "tissue_type"},
    {SUBSOURCE_CLONE_LIB, "clone_lib"},
    {SUBSOURCE_DEV_STAGE, "dev_stage"},
    {SUBSOURCE_FREQUENCY, "frequency"},
    {SUBSOURCE_GERMLINE, "germline"},
    {SUBSOURCE_REARRANGED, "rearranged"},
    {SUBSOURCE_LAB_HOST, "lab_host"},
    {SUBSOURCE_POP_VARIANT, "pop_variant"},
    {SUBSOURCE_TISSUE_LIB, "tissue_lib"},
    {SUBSOURCE_PLASMID_NAME, "plasmid_name"},
    {SUBSOURCE_TRANSPOSON_NAME, "transposon_name"},
    {SUBSOURCE_INSERTION_SEQ_NAME, "insertion_seq_name"},
    {SUBSOURCE_PLASTID_NAME, "plastid_name"},
    {SUBSOURCE_COUNTRY, "country"},
    {SUBSOURCE_SEGMENT, "segment"},
    {SUBSOURCE_ENDOGENOUS_VIRUS_NAME, "endogenous_virus_name"},
    {SUBSOURCE_TRANSGENIC, "transgenic"},
    {SUBSOURCE_ENVIRONMENTAL_SAMPLE, "environmental_sample"},
    {SUBSOURCE_ISOLATION_SOURCE, "isolation_source"},
    {SUBSOURCE_LAT_LON, "lat_lon"},
    {SUBSOURCE_COLLECTION_DATE, "collection_date"},
    {SUBSOURCE_COLLECTED_BY, "collected_by"},
    {SUBSOURCE_IDENTIFIED_BY, "identified_by"},
    {SUBSOURCE_FWD_PRIMER_SEQ, "fwd_pcr_primer_seq"},
    {SUBSOURCE_REV_PRIMER_SEQ, "rev_pcr_primer_seq"},
    {SUBSOURCE_FWD_PRIMER_NAME, "fwd_pcr_primer_name"},
    {SUBSOURCE_REV_PRIMER_NAME, "rev_pcr_primer_name"},
    {SUBSOURCE_METAGENOMIC, "metagenomic"},
    {SUBSOURCE_MATING_TYPE, "mating_type"},
    {SUBSOURCE_LINKAGE_GROUP, "linkage_group"},
    {SUBSOURCE_HAPLOGROUP, "haplogroup"},
    {SUBSOURCE_OTHER, "note"},
};

// By type, from 1.
constexpr const char* kSites[] = {"active",
                                  "binding",
                                  "cleavage",
                                  "inhibit",
                                  "modified",
                                  "glycosylation",
                                  "myristoylation",
                                  "mutagenized",
                                  "metal-binding",
                                  "phosphorylation",
                                  "acetylation",
                                  "amidation",
                                  "methylation",
                                  "hydroxylation",
                                  "sulfatation",
                                  "oxidative-deamination",
                                  "pyrrolidone-carboxylic-acid",
                                  "gamma-carboxyglutamic-acid",
                                  "blocked",
                                  "lipid-binding",
                                  "np-binding",
                                  "DNA binding",
                                  "signal-peptide",
                                  "transit-peptide",
                                  "transmembrane-region",
                                  "nitrosylation"};
constexpr const char* kBonds[] = {"disulfide", "thiolester", "xlink", "thioether", "other"};

constexpr const char* kStructures[] = {"helix", "sheet", "turn"};

template <size_t N>
const char* name_of(const ModifierName (&names)[N], uint8_t subtype) {
  const auto found = std::ranges::find(names, subtype, &ModifierName::subtype);
  return found == std::end(names) ? nullptr : found->name;
}

template <size_t N>
const char* name_at(const char* const (&names)[N], int32_t type) {
  return type >= 1 && type <= int32_t(N) ? names[type - 1] : nullptr;
}

}  // namespace

const char* bond_name(int32_t bond) { return bond == BOND_OTHER ? "other" : name_at(kBonds, bond); }
const char* site_name(int32_t site) { return site == SITE_OTHER ? "other" : name_at(kSites, site); }
const char* structure_name(int32_t number) { return name_at(kStructures, number); }
const char* modifier_name(uint8_t subtype) { return name_of(kOrganismNames, subtype); }
const char* subsource_name(uint8_t subtype) { return name_of(kSourceNames, subtype); }

}  // namespace quorl
