/*
 * Makes the short texts that stand beside features on a map. For label_feature, content_name picks
 * a text by the kind of feature, often the first that exists out of a name, a description and a
 * fixed word, and marks for partial ends are added around it. The other two public functions read
 * a gene's names and a feature's identifier straight from their records, without cutting them.
 */
#include "record_utils/maps/feature_names.h"

#include <span>

#include "objects/citation/publication.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/organism.h"
#include "runtime/record.h"
#include "seqaccess/flat_terms/person_names.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// Applied in first_of and protein_name; names of organisms and titles of publications don't go
// through this cut.
constexpr size_t kLongestName = 20;

// By number; others have the last text.
constexpr const char* kRnas[] = {"Unknown", "Premsg", "mRNA",   "tRNA",  "rRNA",
                                 "snRNA",   "scRNA",  "snoRNA", "Other", "RNA"};
constexpr const char* kBonds[] = {"bond", "Disulfide", "Thiolester", "Xlink", "Disulfide", "bond"};
// The index is the number of the site, so a new text goes before the last two, at its own number.
constexpr const char* kSites[] = {"Site",
                                  "Active",
                                  "Binding",
                                  "Cleavage",
                                  "Inhibit",
                                  "Modified",
                                  "Glycosylation",
                                  "Myristoylation",
                                  "Mutagenized",
                                  "Metal-binding",
                                  "Phosphorylation",
                                  "Aceylation",
                                  "Amidation",
                                  "Methylation",
                                  "Hydroxylation",
                                  "Sulfataion",
                                  "Oxidative-deamination",
                                  "Pyrrolidone-carbosylic-acid",
                                  "Gamma-carboxyglutamic-acid",
                                  "Blocked",
                                  "Lipid-binding",
                                  "np-binding",
                                  "dna-binding",
                                  "Other",
                                  "Site"};
constexpr const char* kStructures[] = {"Psec", "Helix", "Sheet", "Turn", "Psec", "Psec"};

// The last two texts of a table are those for 255 and for numbers that it doesn't have.
const char* by_number(std::span<const char* const> texts, int32_t number) {
  // With the ten texts of kRnas, 3 gives tRNA, 255 gives Other, and 8 or -1 gives RNA. A table
  // needs at least two texts, or the subtraction wraps around.
  if (number == 255) return texts[texts.size() - 2];
  return number >= 0 && size_t(number) < texts.size() - 2 ? texts[size_t(number)] : texts.back();
}

// The first text that there is, and not too much of it.
std::string first_of(std::initializer_list<const char*> texts) {
  for (const char* text : texts) {
    // Empty texts are passed over like null ones, so a fixed word at the end of the list
    // guarantees a result.
    if (text && *text) return std::string(text).substr(0, kLongestName);
  }
  return "";
}

std::string name_of(const SeqId* id) {
  // Stays empty for a null identifier, which coding_region_name takes as having no product.
  char name[20] = "";
  if (id) seqid_name(id, name, false, false);
  return name;
}

std::string citation(const Pub* pubs) {
  // A PUB_PHUID anywhere in the list wins over a title, even when other citations stand before it.
  for (const Pub& pub : each(pubs)) {
    if (pub.choice == PUB_PHUID) return "phuid " + std::to_string(pub.data.int_value);
  }
  const std::string title = GetPubTitle(pubs, nullptr, false);
  return title.empty() ? "Pub" : title;
}

std::string coding_region_name(const SeqFeat& feature) {
  // The name is that of the sequence on which the product lies. Without it the orf flag isn't
  // shown either.
  const std::string product = name_of(feature.product ? SeqLocId(feature.product) : nullptr);
  if (product.empty()) return "CDregion";
  const auto* region = record_of<CdRegion>(feature.data);
  return region && region->orf ? " ORF " + product : product;
}

std::string protein_name(const ProtRef* protein) {
  const char* name = protein && protein->name ? record_of<char>(protein->name) : nullptr;
  const char* text = protein ? protein->desc : nullptr;
  // Both texts are cut as one, so a long name can push the description out. Only the first name of
  // the list is used.
  if (name && text) return (std::string(name) + " " + text).substr(0, kLongestName);
  return first_of({name, text, "ProRef"});
}

std::string import_name(const SeqFeat& feature) {
  // A citation of type PUB_GEN goes before the description and key of the import record.
  if (feature.cit && feature.cit->choice == PUB_GEN) return citation(record_of<Pub>(feature.cit));
  const auto* import = record_of<ImpFeat>(feature.data);
  return import ? first_of({import->descr, import->key, "Import"}) : "Import";
}

std::string content_name(const SeqFeat& feature) {
  const SeqFeatData& data = feature.data;
  // Has a meaning only for the kinds that keep a bare number here: bonds, sites and secondary
  // structures. The kinds with a record read it through record_of instead.
  const int32_t number = data.value.int_value;
  switch (data.choice) {
    case SEQFEAT_GENE: {
      const auto* gene = record_of<GeneRef>(data);
      return first_of({gene ? gene->locus : nullptr, "gene"});
    }
    case SEQFEAT_ORG: {
      const auto* organism = record_of<OrgRef>(data);
      if (!organism) return "Org";
      const char* name = organism->taxname ? organism->taxname : organism->common;
      return name ? name : "Org";
    }
    case SEQFEAT_CDREGION:
      return coding_region_name(feature);
    case SEQFEAT_PROT:
      return protein_name(record_of<ProtRef>(data));
    case SEQFEAT_RNA: {
      const auto* rna = record_of<RnaRef>(data);
      // A missing record counts as type 0, which is Unknown in kRnas.
      return by_number(kRnas, rna ? rna->type : 0);
    }
    case SEQFEAT_PUB: {
      const auto* publication = record_of<Pubdesc>(data);
      return citation(publication ? publication->pub : nullptr);
    }
    case SEQFEAT_SEQ:
      return name_of(SeqLocId(record_of<SeqLoc>(data)));
    case SEQFEAT_IMP:
      return import_name(feature);
    case SEQFEAT_REGION:
      return first_of({record_of<char>(data), "Region"});
    case SEQFEAT_COMMENT:
      return "Comment";
    case SEQFEAT_BOND:
      return by_number(kBonds, number);
    case SEQFEAT_SITE:
      return by_number(kSites, number);
    case SEQFEAT_RSITE: {
      const auto* site = record_of<RsiteRef>(data);
      return site && site->choice == RSITE_STR ? record_of<char>(site) : "Rsite";
    }
    case SEQFEAT_USER:
      return "User";
    case SEQFEAT_TXINIT: {
      const auto* start = record_of<Txinit>(data);
      return first_of({start ? start->name : nullptr, "Txinit"});
    }
    case SEQFEAT_NUM:
      return "Numbering";
    case SEQFEAT_PSEC_STR:
      return by_number(kStructures, number);
    case SEQFEAT_NON_STD_RESIDUE:
      return first_of({record_of<char>(data), "NstdRes"});
    case SEQFEAT_HET:
      return first_of({record_of<char>(data), "Heterogen"});
    // An unlisted kind gives an empty text, and label_feature then adds no marks.
    default:
      return "";
  }
}

std::string joined(const ValNode* names) {
  std::string text;
  for (const ValNode& name : each(names)) {
    // A blank goes in only once there is text, so G1 and G2 give "G1 G2" without a leading blank.
    if (!text.empty()) text += ' ';
    if (record_of<char>(&name)) text += record_of<char>(&name);
  }
  return text;
}

}  // namespace

std::string label_feature(const SeqFeat& feature) {
  const std::string name = content_name(feature);
  bool partial5 = false, partial3 = false;
  // Ends are checked only for a single interval, so other kinds of location get no apostrophes.
  // With both ends partial, geneA becomes 'geneA'.
  if (!name.empty() && feature.location && feature.location->choice == SEQLOC_INT) {
    CheckSeqLocForPartial(feature.location, &partial5, &partial3);
  }
  return (partial5 ? "'" : "") + name + (partial3 ? "'" : "");
}

GeneNames get_gene_syn(const SeqFeat& feature) {
  const auto* gene =
      feature.data.choice == SEQFEAT_GENE ? record_of<GeneRef>(feature.data) : nullptr;
  if (!gene) return {};
  // A gene without a locus still returns its synonyms.
  return {gene->locus ? gene->locus : "", joined(gene->syn)};
}

std::optional<FeatureIdName> get_feat_id(const FeatId& id) {
  // An identifier that is a number has no str and yields an empty name, not nullopt; nullopt is
  // for kinds other than local and general.
  const auto text_of = [](const ObjectId* tag) { return tag && tag->str ? tag->str : ""; };
  if (id.choice == FEATID_LOCAL) return FeatureIdName{text_of(record_of<ObjectId>(id)), ""};
  if (id.choice != FEATID_GENERAL) return std::nullopt;
  const auto* tag = record_of<Dbtag>(id);
  return FeatureIdName{text_of(tag->tag), tag->db ? tag->db : ""};
}

}  // namespace quorl
