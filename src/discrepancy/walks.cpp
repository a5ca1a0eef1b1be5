#include "discrepancy/walks.h"

#include "record_utils/fields/field_values.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

void each_genome_feature(Entries entries, void* data, void (*visit)(SeqFeat*, void*)) {
  each_entry(entries, [&](SeqEntry* entry) { VisitGenProdSetFeatures(entry, data, visit); });
}

std::optional<FeatureIndexContext> indexed(const SeqFeat* feature) {
  FeatureIndexContext context{};
  const IndexBlock& index = feature->index;
  if (!SeqMgrGetDesiredFeature(index.entity_id, nullptr, index.item_id, 0, feature, &context)) {
    return std::nullopt;
  }
  return context;
}

std::set<uint16_t> entities_of(const ObjectList& objects) {
  std::set<uint16_t> entities;
  for (const DiscrepancyObject& one : objects) {
    entities.insert(GetEntityIdFromObject(one.type, one.object));
  }
  entities.erase(0);
  return entities;
}

bool IsEukaryotic(Bioseq* sequence) {
  const auto* source = first_record<BioSource>(sequence, DESCR_SOURCE);
  if (!source) return false;
  switch (source->genome) {
    case GENOME_CHLOROPLAST:
    case GENOME_MITOCHONDRION:
    case GENOME_PLASTID:
    case GENOME_APICOPLAST:
      return false;
    default:
      return Qel_StringStr(lineage_of(source), "Eukaryota");
  }
}

bool IsGenomicDNASequence(Bioseq* sequence) {
  const auto* info = first_record<MolInfo>(sequence, DESCR_MOLINFO);
  return sequence->mol == MOL_DNA && info && info->biomol == BIOMOL_GENOMIC;
}

OrgMod* modifiers_of(const BioSource* source) {
  const OrgName* name = source && source->org ? source->org->orgname : nullptr;
  return name ? name->mod : nullptr;
}

const char* taxname_of(const BioSource* source) {
  return source && source->org ? source->org->taxname : nullptr;
}

const OrgMod* first_modifier(const BioSource* source, uint8_t subtype) {
  for (const OrgMod& one : each(modifiers_of(source))) {
    if (one.subtype == subtype) return &one;
  }
  return nullptr;
}

const SubSource* first_subsource(const BioSource* source, uint8_t subtype) {
  for (const SubSource& one : each(source ? source->subtype : nullptr)) {
    if (one.subtype == subtype) return &one;
  }
  return nullptr;
}

void index_features_of(uint16_t entity) {
  if (!SeqMgrFeaturesAreIndexed(entity)) SeqMgrIndexFeatures(entity, nullptr);
}

bool is_minus_strand(uint8_t strand) { return strand == STRAND_MINUS; }
bool StrandOk(uint8_t a, uint8_t b) { return is_minus_strand(a) == is_minus_strand(b); }

int32_t relation(const FeatureIndexContext& a, const FeatureIndexContext& b) {
  return SeqLocCompare(a.feature->location, b.feature->location);
}

std::string gene_name_key(const GeneRef* gene) {
  const auto part = [](const char* text) { return text ? "=" + std::string(text) : ""; };
  return gene ? part(gene->locus) + "\n" + part(gene->locus_tag) : "";
}

Bioseq* product_sequence(const SeqFeat* feature) {
  const EntityScope own(feature);
  return feature->product ? BioseqFindFromSeqLoc(feature->product) : nullptr;
}

SeqFeat* coding_region_of(SeqFeat* feature) {
  if (FindFeatDefType(feature) != FEATDEF_PROT) return feature;
  Bioseq* protein = sequence_of_object(OBJ_SEQFEAT, feature);
  SeqFeat* coding_region = protein ? SeqMgrGetCDSgivenProduct(protein, nullptr) : nullptr;
  return coding_region ? coding_region : feature;
}

}  // namespace quorl
