// Where a source keeps each of its qualifiers. For the modules of this folder.
#pragma once

#include <cstdint>
#include <iterator>

#include "objects/organism.h"
#include "record_utils/fields/field_types.h"

namespace quorl {

// One row of the table: the qualifier's name and the place where its value is kept. Reading and
// setting both follow it, so a qualifier with an existing kind needs no code of its own, only a
// row and a number.
struct SourceField {
  // Modifiers are parts of the list in the organism's name record, subsources parts of the list on
  // the source itself. Both may occur several times. The other kinds are single texts: taxname and
  // common_name in the organism, lineage and division in its name record. A new kind needs a case
  // in source_values and in set_source_field.
  enum class Kind : uint8_t { modifier, subsource, taxname, common_name, lineage, division };
  // The name that SummarizeFieldType shows for the field.
  const char* name;
  Kind kind;
  // Has a meaning only together with the kind, which says which of the two sets of numbers it
  // belongs to. The single-text kinds carry 0, and it is not read for them.
  uint8_t subtype;  // ORGMOD_... or SUBSOURCE_...
};

// In the order of their numbers.
struct SourceFieldTable {
  using enum SourceField::Kind;
  // A row's position is its number less one: "acronym" is number 1 and stands at index 0,
  // "anamorph" is number 2 at index 1. Inserting, removing or moving a row shifts the numbers of
  // those after it, so the SOURCEFIELD_... constants have to change in step.
  static constexpr SourceField rows[] = {
      {"acronym", modifier, ORGMOD_ACRONYM},
      {"anamorph", modifier, ORGMOD_ANAMORPH},
      {"authority", modifier, ORGMOD_AUTHORITY},
      {"bio-material", modifier, ORGMOD_BIO_MATERIAL},
      {"biotype", modifier, ORGMOD_BIOTYPE},
      {"biovar", modifier, ORGMOD_BIOVAR},
      {"breed", modifier, ORGMOD_BREED},
      {"cell-line", subsource, SUBSOURCE_CELL_LINE},
      {"cell-type", subsource, SUBSOURCE_CELL_TYPE},
      {"chemovar", modifier, ORGMOD_CHEMOVAR},
      {"chromosome", subsource, SUBSOURCE_CHROMOSOME},
      {"clone", subsource, SUBSOURCE_CLONE},
      {"clone-lib", subsource, SUBSOURCE_CLONE_LIB},
      {"collected-by", subsource, SUBSOURCE_COLLECTED_BY},
      {"collection-date", subsource, SUBSOURCE_COLLECTION_DATE},
      {"common", modifier, ORGMOD_COMMON},
      {"common-name", common_name, 0},
      {"country", subsource, SUBSOURCE_COUNTRY},
      {"cultivar", modifier, ORGMOD_CULTIVAR},
      {"culture-collection", modifier, ORGMOD_CULTURE_COLLECTION},
      {"dev-stage", subsource, SUBSOURCE_DEV_STAGE},
      {"division", division, 0},
      {"dosage", modifier, ORGMOD_DOSAGE},
      {"ecotype", modifier, ORGMOD_ECOTYPE},
      {"endogenous-virus-name", subsource, SUBSOURCE_ENDOGENOUS_VIRUS_NAME},
      {"environmental-sample", subsource, SUBSOURCE_ENVIRONMENTAL_SAMPLE},
      {"forma", modifier, ORGMOD_FORMA},
      {"forma-specialis", modifier, ORGMOD_FORMA_SPECIALIS},
      {"frequency", subsource, SUBSOURCE_FREQUENCY},
      {"fwd-primer-name", subsource, SUBSOURCE_FWD_PRIMER_NAME},
      {"fwd-primer-seq", subsource, SUBSOURCE_FWD_PRIMER_SEQ},
      {"vq-acronym", modifier, ORGMOD_VQ_ACRONYM},
      {"vq-anamorph", modifier, ORGMOD_VQ_ANAMORPH},
      {"vq-synonym", modifier, ORGMOD_VQ_SYNONYM},
      {"genotype", subsource, SUBSOURCE_GENOTYPE},
      {"germline", subsource, SUBSOURCE_GERMLINE},
      {"group", modifier, ORGMOD_GROUP},
      {"haplotype", subsource, SUBSOURCE_HAPLOTYPE},
      {"identified-by", subsource, SUBSOURCE_IDENTIFIED_BY},
      {"insertion-seq-name", subsource, SUBSOURCE_INSERTION_SEQ_NAME},
      {"isolate", modifier, ORGMOD_ISOLATE},
      {"isolation-source", subsource, SUBSOURCE_ISOLATION_SOURCE},
      {"lab-host", subsource, SUBSOURCE_LAB_HOST},
      {"lat-lon", subsource, SUBSOURCE_LAT_LON},
      {"lineage", lineage, 0},
      {"map", subsource, SUBSOURCE_MAP},
      {"metagenome-source", modifier, ORGMOD_METAGENOME_SOURCE},
      {"metagenomic", subsource, SUBSOURCE_METAGENOMIC},
      {"old-lineage", modifier, ORGMOD_OLD_LINEAGE},
      {"old-name", modifier, ORGMOD_OLD_NAME},
      {"nat-host", modifier, ORGMOD_NAT_HOST},
      {"orgmod-note", modifier, ORGMOD_OTHER},
      {"pathovar", modifier, ORGMOD_PATHOVAR},
      {"plasmid-name", subsource, SUBSOURCE_PLASMID_NAME},
      {"plastid-name", subsource, SUBSOURCE_PLASTID_NAME},
      {"pop-variant", subsource, SUBSOURCE_POP_VARIANT},
      {"rearranged", subsource, SUBSOURCE_REARRANGED},
      {"rev-primer-name", subsource, SUBSOURCE_REV_PRIMER_NAME},
      {"rev-primer-seq", subsource, SUBSOURCE_REV_PRIMER_SEQ},
      {"segment", subsource, SUBSOURCE_SEGMENT},
      {"serogroup", modifier, ORGMOD_SEROGROUP},
      {"serotype", modifier, ORGMOD_SEROTYPE},
      {"serovar", modifier, ORGMOD_SEROVAR},
      {"sex", subsource, SUBSOURCE_SEX},
      {"specimen-voucher", modifier, ORGMOD_SPECIMEN_VOUCHER},
      {"strain", modifier, ORGMOD_STRAIN},
      {"subclone", subsource, SUBSOURCE_SUBCLONE},
      {"subgroup", modifier, ORGMOD_SUBGROUP},
      {"subsource-note", subsource, SUBSOURCE_OTHER},
      {"sub-species", modifier, ORGMOD_SUB_SPECIES},
      {"substrain", modifier, ORGMOD_SUBSTRAIN},
      {"subtype", modifier, ORGMOD_SUBTYPE},
      {"synonym", modifier, ORGMOD_SYNONYM},
      {"taxname", taxname, 0},
      {"teleomorph", modifier, ORGMOD_TELEOMORPH},
      {"tissue-lib", subsource, SUBSOURCE_TISSUE_LIB},
      {"tissue-type", subsource, SUBSOURCE_TISSUE_TYPE},
      {"transgenic", subsource, SUBSOURCE_TRANSGENIC},
      {"transposon-name", subsource, SUBSOURCE_TRANSPOSON_NAME},
      {"type", modifier, ORGMOD_TYPE},
      {"variety", modifier, ORGMOD_VARIETY},
      {"haplogroup", subsource, SUBSOURCE_HAPLOGROUP},
      {"linkage-group", subsource, SUBSOURCE_LINKAGE_GROUP},
      {"mating-type", subsource, SUBSOURCE_MATING_TYPE},
  };
};
// A reference to the array and not a pointer, so std::size still knows the number of rows.
inline constexpr auto& kSourceFields = SourceFieldTable::rows;
// Ties the number of rows to the last constant, so a row added without its number, or the reverse,
// stops the build. It doesn't notice two rows that have changed places.
static_assert(std::size(kSourceFields) == SOURCEFIELD_MATING_TYPE);

// Null for a number that names none, such as those of compartment and origin.
constexpr const SourceField* source_field(uint16_t number) {
  // The range is tested before the row is addressed. Number 0 gives null, number 1 the first row,
  // and a number equal to the size the last one, "mating-type". Callers must test for null.
  return number >= 1 && number <= std::size(kSourceFields) ? &kSourceFields[number - 1] : nullptr;
}

// These say all by being there.
constexpr bool is_mark(const SourceField& field) {
  // The subtypes below are subsource numbers, so a modifier whose number happens to be the same
  // must be ruled out first.
  if (field.kind != SourceField::Kind::subsource) return false;
  // For these source_values returns an empty text for each part found and ignores what the part
  // holds. A further mark has to be listed here, or a part of it without text would read as
  // absent.
  return field.subtype == SUBSOURCE_GERMLINE || field.subtype == SUBSOURCE_REARRANGED ||
         field.subtype == SUBSOURCE_TRANSGENIC || field.subtype == SUBSOURCE_ENVIRONMENTAL_SAMPLE ||
         field.subtype == SUBSOURCE_METAGENOMIC;
}

}  // namespace quorl
