/*
 * Works out which genetic code applies to a sequence, from the organelle and organism in its
 * source descriptor, and looks up lineage and transcript assembly. The organelle is judged first
 * because it decides which of the organism's codes counts, if any. The texts handed out are
 * pointers into the record, so they last no longer than it does.
 */
#include "record_utils/sources.h"

#include "objects/descriptor.h"
#include "objects/organism.h"
#include "record_utils/entries.h"
#include "runtime/text/text.h"
#include "seqaccess/features/ranges.h"

namespace quorl {

namespace {

bool has_mitochondrial_code(uint8_t genome) {
  return genome == GENOME_KINETOPLAST || genome == GENOME_MITOCHONDRION ||
         genome == GENOME_HYDROGENOSOME;
}

bool is_plastid(uint8_t genome) {
  switch (genome) {
    case GENOME_CHLOROPLAST:
    case GENOME_CHROMOPLAST:
    case GENOME_PLASTID:
    case GENOME_CYANELLE:
    case GENOME_APICOPLAST:
    case GENOME_LEUCOPLAST:
    case GENOME_PROPLASTID:
      return true;
    default:
      return false;
  }
}
constexpr uint8_t kPlastidCode = 11;

}  // namespace

SequenceSource BioseqToGeneticCode(Bioseq* sequence) {
  SequenceSource found;
  found.source = first_record<BioSource>(sequence, DESCR_SOURCE);
  if (!found.source) return found;
  const uint8_t genome = found.source->genome;
  found.mitochondrial = has_mitochondrial_code(genome);
  found.plastid = is_plastid(genome);
  // Set before the organism is looked at, so a plastid has its code even when no organism is
  // given.
  if (found.plastid) found.genetic_code = kPlastidCode;
  const OrgRef* organism = found.source->org;
  if (!organism) return found;
  if (Qel_StringDoesHaveText(organism->taxname)) found.taxname = organism->taxname;
  // Without the plastid test the organism's own code would replace the 11.
  if (organism->orgname && !found.plastid) {
    found.genetic_code = found.mitochondrial ? organism->orgname->mgcode : organism->orgname->gcode;
  }
  return found;
}

const char* lineage_of(const BioSource* source) {
  const OrgName* name = source && source->org ? source->org->orgname : nullptr;
  return name ? name->lineage : nullptr;
}

// A MolInfo with another technique doesn't end the search, as one further on may still match.
bool IsTSA(Bioseq* sequence) {
  for (const DescriptorIndexContext& at : descriptors_of(sequence, DESCR_MOLINFO)) {
    const auto* info = record_of<MolInfo>(at.descriptor);
    if (info && info->tech == TECH_TSA) return true;
  }
  return false;
}

}  // namespace quorl
