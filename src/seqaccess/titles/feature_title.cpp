/*
 * Builds titles for proteins, transcripts, other RNAs and plain nucleotide sequences out of
 * features and the organism's name. The protein name uses the feature index when the record
 * already has one and otherwise searches the features directly. The two RNA titles walk the
 * features of the surrounding entry through FindNMFeats, while the remaining functions build the
 * index first, because their lookups by product, overlap or order depend on it. Labels and names
 * that are missing become empty strings, which the callers test to drop a part or choose another.
 */
#include "seqaccess/titles/feature_title.h"

#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/organism.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/entries.h"
#include "objmgr/registry.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/titles/record_kind.h"
#include "seqaccess/titles/source_title.h"
#include "seqaccess/titles/unindexed_features.h"

namespace quorl {

namespace {

std::string first_text(const ValNode* list) { return list ? or_empty(record_of<char>(list)) : ""; }

std::string label_of(const SeqFeat* feature) {
  // Starts out empty, so that a null feature gives an empty label.
  char label[512] = "";
  if (feature) FeatDefLabel(feature, label, sizeof label, 1);
  return label;
}

// What a transcript's record has: the last gene and coding region, and how many of each kind.
struct TranscriptFeatures {
  const SeqFeat *gene = nullptr, *coding = nullptr;
  int genes = 0, codings = 0, proteins = 0;
};

// Walks the whole entry that GetBestTopParentForData picks, not just this sequence, so that
// features placed on a protein beside the transcript are counted too. With several genes the
// pointer holds the last one, so a caller that needs a single gene has to look at the count.
TranscriptFeatures FindNMFeats(Bioseq* sequence) {
  TranscriptFeatures found;
  const auto count = [&found](const SeqFeat& feature) {
    switch (feature.data.choice) {
      case SEQFEAT_GENE:
        found.gene = &feature;
        ++found.genes;
        break;
      case SEQFEAT_CDREGION:
        found.coding = &feature;
        ++found.codings;
        break;
      case SEQFEAT_PROT:
        ++found.proteins;
        break;
      default:
        break;
    }
  };
  each_feature_in(GetBestTopParentForData(sequence->index.entity_id, sequence), count);
  return found;
}

// The last cross-reference to a gene wins when there are several. The feature must not be null.
const GeneRef* gene_reference(const SeqFeat* feature) {
  const GeneRef* gene = nullptr;
  for (const SeqFeatXref& reference : each(feature->xref)) {
    if (reference.data.choice == SEQFEAT_GENE) gene = record_of<GeneRef>(reference.data);
  }
  return gene;
}

// To index a record cleans it up, too, which is more than who asks for a name has in mind.
bool has_index(const Bioseq* sequence) {
  if (!SeqMgrFeaturesAreIndexed(ObjMgrGetEntityIDForPointer(sequence))) return false;
  index_features_once(sequence);  // anew, where contents were unloaded since
  return true;
}

// The gene that codes for a protein: named by its coding region, else lying around it.
const GeneRef* coding_gene(Bioseq* protein) {
  const bool indexed = has_index(protein);
  // The two ways differ only in how they search; without an index nothing here builds one.
  const SeqFeat* coding =
      indexed ? SeqMgrGetCDSgivenProduct(protein, nullptr) : GatherProtCDS(protein);
  if (!coding) return nullptr;
  // Returned even if it has no locus or other name, so the caller checks the fields itself.
  if (const GeneRef* named = gene_reference(coding)) return named;
  const SeqFeat* around = indexed ? SeqMgrGetOverlappingGene(coding->location, nullptr)
                                  : GetBestGeneUnindexed(coding->location, top_entry_of(protein));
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
    // Takes in every value not listed above, unknown ones included.
    default:
      return "miscRNA";
  }
}

std::string scientific_name(const BioSource* source) {
  return source && source->org ? or_empty(source->org->taxname) : "";
}

// Needs a coding region that is not null and a record that is indexed already, as it ends in an
// overlap lookup.
std::string gene_of(const SeqFeat* coding, TitleRules rules) {
  const GeneRef* reference = gene_reference(coding);
  if (reference) {
    const std::string locus = Qel_StringHasNoText(reference->locus) ? "" : reference->locus;
    const std::string name = locus.empty() ? first_text(reference->syn) : locus;
    // Under the fasta rules a cross-reference settles the matter, even with an empty name. Under
    // the others an empty name leads on to the gene that overlaps.
    if (!name.empty() || rules == TitleRules::fasta) return name;
  }
  return label_of(SeqMgrGetOverlappingGene(coding->location, nullptr));
}

// The strain, clone or isolate of a source, whichever it has first.
std::string variety_of(const BioSource* source, const std::string& name, TitleRules rules) {
  if (!source) return "";
  std::string strain, isolate;
  const OrgName* organism = source->org ? source->org->orgname : nullptr;
  for (const OrgMod& modifier : each(organism ? organism->mod : nullptr)) {
    const std::string value = or_empty(modifier.subname);
    if (modifier.subtype == ORGMOD_STRAIN && strain.empty()) strain = value;
    if (modifier.subtype == ORGMOD_ISOLATE && isolate.empty()) isolate = value;
    // A strain in second place is therefore not seen under the fasta rules, whatever the first
    // modifier is.
    if (rules == TitleRules::fasta) break;  // only the first modifier counts
  }
  // When the organism's name already ends with the strain, it isn't repeated, and the clone or
  // isolate gets its turn.
  if (!strain.empty() && StrainNotAtEndOfTaxname(name, strain, rules)) return " strain " + strain;
  const std::string clones = clones_text(source, false);
  // Under the fasta rules the clone text counts only if it begins with a blank; otherwise the
  // isolate is tried.
  if (!clones.empty() && (rules == TitleRules::record || clones[0] == ' ')) return clones;
  return isolate.empty() ? "" : " isolate " + isolate;
}

}  // namespace

const SeqFeat* coding_region_of(Bioseq* protein) {
  index_features_once(protein);
  return SeqMgrGetCDSgivenProduct(protein, nullptr);
}

// Only a name that fails NotSpecialTaxName is looked into further. The coding region has to be
// found first, both for its location and because finding it builds the index that the overlap
// lookup uses. If any step yields nothing, the source's own name stands.
std::string organism_of(Bioseq* protein, const BioSource* source) {
  const std::string name = scientific_name(source);
  if (!NotSpecialTaxName(name)) return name;
  const SeqFeat* coding = coding_region_of(protein);
  const SeqFeat* around = coding ? SeqMgrGetOverlappingSource(coding->location, nullptr) : nullptr;
  const std::string special = around ? scientific_name(record_of<BioSource>(around->data)) : "";
  return special.empty() ? name : special;
}

// Tries the protein's names first, then its description or activity, then the gene. The
// description is not consulted when there is a list of names, even if its first name is empty; the
// gene comes next in that case.
std::string FindProtDefLine(Bioseq* protein, bool all_names) {
  const EntityScope own(protein);
  const SeqFeat* feature = has_index(protein) ? SeqMgrGetBestProteinFeature(protein, nullptr)
                                              : GetLongestProteinUnindexed(protein);
  const ProtRef* reference = feature ? record_of<ProtRef>(feature->data) : nullptr;
  std::string text;
  if (reference && reference->name) {
    text = first_text(reference->name);
    for (const ValNode& name : each(all_names ? reference->name->next : nullptr)) {
      text += "; " + first_text(&name);
    }
    // Trimmed before the comparison, so that punctuation at the end doesn't hide a hypothetical
    // protein. That name says little, so the locus tag is added: "hypothetical protein ABC_0001".
    TrimPunctuationFromEnd(&text);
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
    // A gene with locus abcD gives "abcD gene product".
    text = name + " gene product";
  }
  // Again, for texts that came from the description or activity or had a locus tag added.
  TrimPunctuationFromEnd(&text);
  return text;
}

std::string FindNMDefLine(Bioseq* sequence, const BioSource* source) {
  const std::string name = scientific_name(source);
  const TranscriptFeatures found = FindNMFeats(sequence);
  // With a second gene or coding region, the pointers in found would be an arbitrary choice among
  // several.
  if (found.genes != 1 || found.codings != 1 || found.proteins == 0 || name.empty()) return "";
  std::string product = label_of(found.coding);
  if (same_ignoring_case(name, "Drosophila melanogaster")) ReplaceFlyDashPwithDashR(&product);
  if (const size_t at = product.find("isoform "); at != product.npos) {
    // The 8 characters include the blank, so "actin isoform 2" becomes "actin transcript variant
    // 2". Only the first occurrence is replaced.
    product.replace(at, 8, "transcript variant ");
  }
  return name + " " + product + " (" + label_of(found.gene) + "), mRNA";
}

std::string FindNRDefLine(Bioseq* sequence, const BioSource* source, uint8_t biomolecule) {
  const std::string name = scientific_name(source);
  // Several genes are accepted here, unlike in FindNMDefLine, and the last one names the RNA.
  const SeqFeat* gene = FindNMFeats(sequence).gene;
  if (!gene || name.empty()) return "";
  return name + " " + label_of(gene) + ", " + molecule_name(biomolecule);
}

std::string SimpleSegSeqTitle(Bioseq* sequence, const BioSource* source, TitleRules rules) {
  index_features_once(sequence);
  FeatureIndexContext context;
  // Starting from null gives the first coding region in the index; any others have no part in the
  // title.
  const SeqFeat* coding = SeqMgrGetNextFeature(sequence, nullptr, SEQFEAT_CDREGION, 0, &context);
  const std::string name = scientific_name(source);
  std::string title = name.empty() ? "Unknown" : name;
  if (coding) {
    const std::string product = label_of(coding), gene = gene_of(coding, rules);
    if (!product.empty()) title += " " + product;
    if (!gene.empty()) title += " (" + gene + ")";
    // With neither product nor gene the title stays the bare organism name, as the ending about
    // the cds would have nothing to refer to.
    if (!product.empty() || !gene.empty()) {
      title += coding->partial ? " gene, partial cds" : " gene, complete cds";
    }
  } else {
    // Gets the name itself and not the title, which may be "Unknown".
    title += variety_of(source, name, rules);
  }
  trim_blanks(&title);
  return title;
}

}  // namespace quorl
