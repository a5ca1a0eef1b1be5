// Coding regions and RNAs that don't end where their gene does, genes that share a name, and
// products that don't agree.
#include <unordered_map>

#include "discrepancy/gathered_values.h"
#include "discrepancy/neighbours.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objects/ids/seqid.h"
#include "record_utils/entries.h"
#include "record_utils/record_match.h"
#include "runtime/text/text.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// Each part of the feature must begin and end with parts of the gene.
bool IsMixedStrandGeneLocationOk(const SeqLoc* feature, const SeqLoc* gene) {
  // The next part of the gene that hasn't been used yet. It only moves forward, so feature and
  // gene must list their parts in the same order.
  const SeqLoc* in_gene = SeqLocFindNext(gene, nullptr);
  for (const SeqLoc& part : parts_of(feature)) {
    const uint8_t strand = SeqLocStrand(&part);
    const bool is_minus = is_minus_strand(strand);
    // The ends are taken in reading direction: on the minus strand a part begins at its higher
    // position.
    const auto first_end = [&](const SeqLoc* at) {
      return is_minus ? SeqLocStop(at) : SeqLocStart(at);
    };
    const auto last_end = [&](const SeqLoc* at) {
      return is_minus ? SeqLocStart(at) : SeqLocStop(at);
    };
    if (!in_gene || !StrandOk(strand, SeqLocStrand(in_gene))) return false;
    if (first_end(in_gene) != first_end(&part)) return false;
    const int32_t wanted = last_end(&part);
    // One part of the feature may cover several parts of the gene. On the plus strand, a part
    // 10..50 fits gene parts 10..20 and 30..50: the end 20 isn't 50, so the next part is taken,
    // and it ends at 50. Had that one ended at 60, it would be past the wanted end and the check
    // would fail.
    while (last_end(in_gene) != wanted) {
      in_gene = SeqLocFindNext(gene, in_gene);
      if (!in_gene || !StrandOk(strand, SeqLocStrand(in_gene))) return false;
      if (is_minus ? last_end(in_gene) < wanted : last_end(in_gene) > wanted) return false;
    }
    // This part is used up; the next part of the feature must begin with the one after it.
    in_gene = SeqLocFindNext(gene, in_gene);
  }
  // A part left over means that the gene goes on where the feature doesn't.
  return !in_gene;
}

// A gene may begin before its feature with the place where the ribosome binds.
bool IsGeneLocationOk(const FeatureIndexContext& at, const FeatureIndexContext& gene,
                      const NearbyFeatures& binding_sites) {
  if (at.mixed_strand || gene.mixed_strand) {
    return IsMixedStrandGeneLocationOk(at.feature->location, gene.feature->location);
  }
  if (!StrandOk(at.strand, gene.strand)) return false;
  if (at.left == gene.left && at.right == gene.right) return true;
  const bool is_minus = is_minus_strand(at.strand);
  // The end in reading direction must agree in any case, which is the right one on the plus strand
  // and the left one on the minus strand. Only the beginning may differ, and only for a binding
  // site.
  if (is_minus ? at.left != gene.left : at.right != gene.right) return false;
  bool has_site = false;
  binding_sites.each_near(gene, 0, [&](size_t place) {
    const FeatureIndexContext& site = binding_sites[place];
    if (!StrandOk(site.strand, gene.strand)) return;
    // The site must begin exactly with the gene and end no later than the feature begins. On the
    // plus strand, with a gene 100..500 and a coding region 120..500, a site 100..110 will do; one
    // at 105..115 won't, as 105 isn't 100.
    has_site |= is_minus ? site.right == gene.right && site.left >= at.right
                         : site.left == gene.left && site.right <= at.left;
  });
  return has_site;
}

void CheckFeatureTypeForLocationDiscrepancies(ItemList* items, Bioseq* sequence, uint8_t type,
                                              const char* kind) {
  if (IsmRNASequenceInGenProdSet(sequence)) return;
  const std::vector<FeatureIndexContext> binding_sites =
      features_on(sequence, 0, FEATDEF_RBS).list();
  const NearbyFeatures sites(binding_sites);
  const std::vector<FeatureIndexContext> genes = features_on(sequence, SEQFEAT_GENE).list();
  // In the order of the index for each name.
  std::unordered_map<std::string, std::vector<size_t>> by_name;
  for (size_t i = 0; i < genes.size(); ++i) {
    // Stores positions in genes, which therefore must not change after this.
    by_name[gene_name_key(record_of<GeneRef>(genes[i].feature->data))].push_back(i);
  }
  const auto report_place = [&](SeqFeat* feature, SeqFeat* gene) {
    add_item(items, FEATURE_LOCATION_CONFLICT, "%s location does not match gene location",
             {object_of(feature), object_of(gene)}, {kind});
  };

  for (const FeatureIndexContext& at : features_on(sequence, type)) {
    const GeneRef* xref = SeqMgrGetGeneXref(at.feature);
    if (!xref) {
      FeatureIndexContext gene;
      // Without a cross-reference, only the overlapping gene is compared. A feature that lies on
      // no gene isn't reported here.
      if (SeqMgrGetOverlappingGene(at.feature->location, &gene) &&
          !IsGeneLocationOk(at, gene, sites)) {
        report_place(at.feature, gene.feature);
      }
      continue;
    }
    // A suppressing reference says that the feature has no gene, so there is no place to compare.
    if (SeqMgrGeneIsSuppressed(xref)) continue;
    bool fits = false;
    // For an unknown name the map makes an empty list, the loop body never runs, and fits stays
    // false.
    for (const size_t place : by_name[gene_name_key(xref)]) {
      const FeatureIndexContext& gene = genes[place];
      // Genes can share a name key without being the same, so the full reference must match as
      // well. The strands must be equal here, not just compatible.
      if (gene.strand != at.strand || !GeneRefMatch(record_of<GeneRef>(gene.feature->data), xref)) {
        continue;
      }
      fits = IsGeneLocationOk(at, gene, sites);
      if (fits) break;
      // Reported at once for each matching gene that is tried before one fits. If the first of two
      // is off and the second fits, there is one such report, and the item below isn't added.
      report_place(at.feature, gene.feature);
    }
    // Reached both when no gene matched the reference and when those that matched didn't fit.
    if (!fits) {
      add_item(items, FEATURE_LOCATION_CONFLICT, "%s xref gene does not exist",
               {object_of(at.feature)}, {kind});
    }
  }
}

// The gene that the feature names goes before the one it lies on. A gene without a locus gives
// null, even if it has other names. The text still belongs to the gene record.
const char* GetGeneLabel(const SeqFeat* feature) {
  const GeneRef* gene = SeqMgrGetGeneXref(feature);
  if (!gene) {
    const SeqFeat* overlapping = SeqMgrGetOverlappingGene(feature->location, nullptr);
    if (overlapping) gene = record_of<GeneRef>(overlapping->data);
  }
  return gene && Qel_StringDoesHaveText(gene->locus) ? gene->locus : nullptr;
}

}  // namespace

void FindCDSmRNAGeneLocationDiscrepancies(ItemList* items, Entries entries) {
  ItemList conflicts;
  each_sequence(entries, [&](Bioseq* sequence) {
    if (!is_nucleotide(sequence->mol)) return;
    // In eukaryotes a gene usually has untranslated ends, so its coding region is expected to be
    // shorter. RNAs are checked in either case.
    if (!IsEukaryotic(sequence)) {
      CheckFeatureTypeForLocationDiscrepancies(&conflicts, sequence, SEQFEAT_CDREGION,
                                               "Coding region");
    }
    CheckFeatureTypeForLocationDiscrepancies(&conflicts, sequence, SEQFEAT_RNA, "RNA feature");
  });
  if (conflicts.empty()) return;
  // Must be taken before conflicts is moved away. It counts the reports, not their objects,
  // because a report of a wrong place holds both the feature and its gene.
  const auto count = int64_t(conflicts.size());
  ClickableItem item = parent_item(FEATURE_LOCATION_CONFLICT, "", std::move(conflicts));
  item.description = described("%d features have inconsistent gene locations.", count);
  items->push_back(std::move(item));
}

void FindCDSGeneProductConflicts(ItemList* items, Entries entries) {
  // Of each gene the first coding region, and those that name another product than that one.
  struct Conflict {
    std::string gene, product;
    ObjectList coding_regions;
  };
  std::vector<Conflict> conflicts;
  std::unordered_map<std::string, size_t> places;
  each_genome_feature(entries, [&](SeqFeat* feature) {
    if (feature->data.choice != SEQFEAT_CDREGION) return;
    const char* gene = GetGeneLabel(feature);
    const auto at = gene ? indexed(feature) : std::nullopt;
    if (!at) return;
    // A missing label counts as an empty product name, which differs from any real one.
    const char* product = at->label ? at->label : "";
    // The size before push_back is the index that a new gene will get: 0 for the first gene, 1 for
    // the second. A known gene keeps its old index.
    const auto [known, is_new] = places.try_emplace(gene, conflicts.size());
    if (is_new) conflicts.push_back({gene, product, {}});
    Conflict& conflict = conflicts[known->second];
    // Compared with the first product only. For products A, B, A the first two coding regions are
    // kept; the third agrees with the first and is left out.
    if (is_new || conflict.product != product) {
      conflict.coding_regions.push_back(object_of(feature));
    }
  });

  ItemList parts;
  for (Conflict& one : conflicts) {
    // A single entry is just the first coding region, with nothing that disagrees.
    if (one.coding_regions.size() < 2) continue;
    add_item(&parts, GENE_PRODUCT_CONFLICT,
             "%d coding regions have the same gene name(%s) as another coding region but a "
             "different product.",
             std::move(one.coding_regions), {one.gene});
  }
  if (parts.empty()) return;
  items->push_back(parent_item(
      GENE_PRODUCT_CONFLICT,
      "%d coding regions have the same gene name as another coding region but a different product.",
      std::move(parts)));
}

void FindDuplicateGeneLocus(ItemList* items, Entries entries) {
  ItemList on_sequences;
  each_sequence(entries, [&](Bioseq* sequence) {
    if (IsmRNASequenceInGenProdSet(sequence)) return;
    // Starts anew for each sequence, so the same locus on two sequences is no duplicate.
    GatheredValues loci;
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_GENE)) {
      const auto* gene = record_of<GeneRef>(at.feature->data);
      if (gene && Qel_StringDoesHaveText(gene->locus)) {
        loci.push_back({gene->locus, object_of(at.feature)});
      }
    }
    // Brings equal loci side by side before duplicates are looked for.
    sort_by_value(&loci);
    ItemList found = ReportNonUniqueGlobalDiscrepancy(loci, "%d", "%d genes have locus %s",
                                                      DUPLICATE_GENE_LOCUS, true);
    for (ClickableItem& item : found) {
      // The report was asked for a bare "%d", so its description is only the count so far. The
      // rest is added here because it names the sequence.
      item.description +=
          " genes have the same locus as another gene on " +
          seqid_text(SeqIdFindBest(sequence->id, SEQID_MARDECK), SEQID_TEXT_FASTA_SHORT);
      item.item_list = ItemListFromSubcategories(item.subcategories);
      on_sequences.push_back(std::move(item));
    }
  });
  if (on_sequences.empty()) return;
  items->push_back(parent_item(DUPLICATE_GENE_LOCUS,
                               "%d genes have the same locus as another gene on the same Bioseq.",
                               std::move(on_sequences)));
}

}  // namespace quorl
