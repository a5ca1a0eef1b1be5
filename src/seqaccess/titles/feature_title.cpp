#include "seqaccess/titles/feature_title.h"

#include "objects/descriptor.h"
#include "objects/feature.h"
#include "objects/feature_label.h"
#include "objects/gene_rna_protein.h"
#include "objects/organism.h"
#include "record_utils/entry_helpers.h"
#include "record_utils/visitors.h"
#include "runtime/text/text.h"
#include "seqaccess/ids/seqid.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/titles/title_text.h"

namespace quorl {

namespace {

std::string or_empty(const char* text) { return text ? text : ""; }
std::string first_text(const ValNode* list) { return list ? or_empty(record_of<char>(list)) : ""; }

std::string label_of(const SeqFeat* feature) {
  char label[512] = "";
  if (feature) FeatDefLabel(feature, label, sizeof label, 1);
  return label;
}

bool lies_on(const SeqFeat& feature, const Bioseq* sequence) {
  return SeqIdIn(SeqLocId(feature.location), sequence->id);
}

SeqEntry* surroundings(Bioseq* sequence) {
  return GetBestTopParentForData(sequence->index.entity_id, sequence);
}

// Of features of equal length the first wins.
const SeqFeat* longest_protein_feature(Bioseq* protein) {
  const SeqFeat* longest = nullptr;
  int32_t longest_length = -1;
  auto consider = [&](const SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_PROT || !lies_on(feature, protein)) return;
    const int32_t length = SeqLocLen(feature.location);
    if (length <= longest_length) return;
    longest = &feature;
    longest_length = length;
  };
  each_feature(protein->annot, consider);
  if (!longest) each_feature_in(surroundings(protein), consider);
  return longest;
}

const SeqFeat* coding_region_of(Bioseq* protein) {
  const SeqFeat* found = nullptr;
  each_feature_in(surroundings(protein), [&](const SeqFeat& feature) {
    if (found || feature.data.choice != SEQFEAT_CDREGION || !feature.product) return;
    if (SeqIdIn(SeqLocId(feature.product), protein->id)) found = &feature;
  });
  return found;
}

const GeneRef* gene_reference(const SeqFeat* feature) {
  const GeneRef* gene = nullptr;
  for (const SeqFeatXref& reference : each(feature->xref)) {
    if (reference.data.choice == SEQFEAT_GENE) gene = record_of<GeneRef>(reference.data);
  }
  return gene;
}

// The gene that holds the location most closely; the first wins ties.
const SeqFeat* closest_gene(SeqEntry* entry, const SeqLoc* location) {
  const SeqFeat* closest = nullptr;
  int32_t smallest = INT32_MAX;
  each_feature_in(entry, [&](const SeqFeat& feature) {
    if (feature.data.choice != SEQFEAT_GENE) return;
    const int32_t difference = SeqLocAinB(location, feature.location);
    if (difference < 0 || difference >= smallest) return;
    closest = &feature;
    smallest = difference;
  });
  return closest;
}

// The gene that codes for a protein: named by its coding region, else lying around it.
const GeneRef* coding_gene(Bioseq* protein) {
  const SeqFeat* coding = coding_region_of(protein);
  if (!coding) return nullptr;
  if (const GeneRef* named = gene_reference(coding)) return named;
  const SeqFeat* around = closest_gene(surroundings(protein), coding->location);
  return around ? record_of<GeneRef>(around->data) : nullptr;
}

const char* molecule_name(uint8_t biomolecule) {
  switch (biomolecule) {
    case BIOMOL_PRE_RNA:
      return "precursorRNA";
    case BIOMOL_MRNA:
      return "mRNA";
    case BIOMOL_RRNA:
      return "rRNA";
    case BIOMOL_TRNA:
      return "tRNA";
    case BIOMOL_SNRNA:
      return "snRNA";
    case BIOMOL_SCRNA:
      return "scRNA";
    case BIOMOL_CRNA:
      return "cRNA";
    case BIOMOL_SNORNA:
      return "snoRNA";
    case BIOMOL_NCRNA:
      return "ncRNA";
    case BIOMOL_TMRNA:
      return "tmRNA";
    default:
      return "miscRNA";
  }
}

std::string scientific_name(const BioSource* source) {
  return source && source->org ? or_empty(source->org->taxname) : "";
}

}  // namespace

std::string FindProtDefLine(Bioseq* protein, bool all_names) {
  const SeqFeat* feature = longest_protein_feature(protein);
  const ProtRef* reference = feature ? record_of<ProtRef>(feature->data) : nullptr;
  std::string text;
  if (reference && reference->name) {
    text = first_text(reference->name);
    for (const ValNode& name : each(all_names ? reference->name->next : nullptr)) {
      text += "; " + first_text(&name);
    }
    trim_punctuation(&text);
    if (same_ignoring_case(text, "hypothetical protein")) {
      const GeneRef* gene = coding_gene(protein);
      if (gene && gene->locus_tag) text += std::string(" ") + gene->locus_tag;
    }
  } else if (reference) {
    text = reference->desc ? reference->desc : first_text(reference->activity);
  }
  if (text.empty()) {
    const GeneRef* gene = coding_gene(protein);
    const std::string name = !gene         ? ""
                             : gene->locus ? or_empty(gene->locus)
                             : gene->syn   ? first_text(gene->syn)
                                           : or_empty(gene->desc);
    if (name.empty()) return "unnamed protein product";
    text = name + " gene product";
  }
  trim_punctuation(&text);
  return text;
}

std::string FindNMDefLine(Bioseq* sequence, const BioSource* source) {
  const std::string name = scientific_name(source);
  const SeqFeat *gene = nullptr, *coding = nullptr;
  int genes = 0, codings = 0, proteins = 0;
  each_feature_in(surroundings(sequence), [&](const SeqFeat& feature) {
    switch (feature.data.choice) {
      case SEQFEAT_GENE:
        gene = &feature;
        ++genes;
        break;
      case SEQFEAT_CDREGION:
        coding = &feature;
        ++codings;
        break;
      case SEQFEAT_PROT:
        ++proteins;
        break;
      default:
        break;
    }
  });
  if (genes != 1 || codings != 1 || proteins == 0 || name.empty()) return "";
  std::string product = label_of(coding);
  if (same_ignoring_case(name, "Drosophila melanogaster")) ReplaceFlyDashPwithDashR(&product);
  if (const size_t at = product.find("isoform "); at != product.npos) {
    product.replace(at, 8, "transcript variant ");
  }
  return name + " " + product + " (" + label_of(gene) + "), mRNA";
}

std::string FindNRDefLine(Bioseq* sequence, const BioSource* source, uint8_t biomolecule) {
  const std::string name = scientific_name(source);
  const SeqFeat* gene = nullptr;
  each_feature_in(surroundings(sequence), [&](const SeqFeat& feature) {
    if (feature.data.choice == SEQFEAT_GENE) gene = &feature;
  });
  if (!gene || name.empty()) return "";
  return name + " " + label_of(gene) + ", " + molecule_name(biomolecule);
}

std::string SimpleSegSeqTitle(Bioseq* sequence, const BioSource* source) {
  const std::string name = scientific_name(source);
  std::string title = name.empty() ? "Unknown" : name;
  std::string strain, clone, isolate;
  const OrgName* organism = source && source->org ? source->org->orgname : nullptr;
  if (const OrgMod* modifier = organism ? organism->mod : nullptr) {
    const std::string value = or_empty(modifier->subname);
    if (modifier->subtype == ORGMOD_STRAIN && StrainNotAtEndOfTaxname(name, value)) strain = value;
    if (modifier->subtype == ORGMOD_ISOLATE) isolate = value;
  }
  for (const SubSource& entry : each(source ? source->subtype : nullptr)) {
    const std::string value = or_empty(entry.name);
    if (entry.subtype == SUBSOURCE_CLONE && GetNumClones(value) < 4) clone = value;
  }
  if (!strain.empty()) {
    title += " strain " + strain;
  } else if (!clone.empty()) {
    title += " clone " + clone;
  } else if (!isolate.empty()) {
    title += " isolate " + isolate;
  }

  const SeqFeat* coding = nullptr;
  each_feature_in(surroundings(sequence), [&](const SeqFeat& feature) {
    if (!coding && feature.data.choice == SEQFEAT_CDREGION && lies_on(feature, sequence)) {
      coding = &feature;
    }
  });
  if (coding) {
    const std::string product = label_of(coding);
    const GeneRef* reference = gene_reference(coding);
    const std::string gene = !reference
                                 ? label_of(closest_gene(surroundings(sequence), coding->location))
                             : Qel_StringHasNoText(reference->locus) ? first_text(reference->syn)
                                                                     : or_empty(reference->locus);
    if (!product.empty()) title += " " + product;
    if (!gene.empty()) title += " (" + gene + ")";
    if (!product.empty() || !gene.empty()) {
      title += coding->partial ? " gene, partial cds" : " gene, complete cds";
    }
  }
  trim_blanks(&title);
  return title;
}

}  // namespace quorl
