// The systematic names of genes, and the identifiers that submitters give to proteins.
#include <unordered_map>
#include <unordered_set>

#include "discrepancy/gathered_values.h"
#include "discrepancy/tests/locus_tags.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "runtime/text/text.h"

namespace quorl {

// Checks the locus tags of genes and the general identifiers of proteins. Callbacks run over
// features or sequences and sort what they see into two lists, values found and objects without
// one; the values are then sorted and passed to shared reports on missing, repeated and
// inconsistent values. Repeated locus tags are also searched for genes that lie next to each
// other, which relies on the sorted list. A separate check collects features other than genes that
// carry a locus tag qualifier.
void CheckGeneLocusTag(SeqFeat* feature, GatheredValues* tags, GatheredValues* missing) {
  const auto* gene =
      feature->data.choice == SEQFEAT_GENE ? record_of<GeneRef>(feature->data) : nullptr;
  // Pseudo genes go into neither list, so they aren't reported as lacking a tag.
  if (!gene || gene->pseudo) return;
  if (Qel_StringHasNoText(gene->locus_tag)) {
    missing->push_back({"", object_of(feature)});
  } else {
    tags->push_back({gene->locus_tag, object_of(feature)});
  }
}

void FindAdjacentDuplicateLocusTagGenes(ItemList* items, const GatheredValues& tags) {
  // The next gene of each, on every sequence that has one of them.
  std::unordered_map<const void*, SeqFeat*> next_gene;
  std::unordered_set<const Bioseq*> known;
  const auto next_of = [&](void* gene) {
    // If the next gene is already noted, the index isn't asked again.
    const auto place =
        next_gene.contains(gene) ? std::nullopt : indexed(static_cast<const SeqFeat*>(gene));
    // The last gene of a sequence never gets an entry and would come here each time; known keeps
    // its sequence from being walked twice.
    if (place && known.insert(place->bioseq).second) {
      SeqFeat* last = nullptr;
      for (const FeatureIndexContext& at : features_on(place->bioseq, SEQFEAT_GENE)) {
        // Links each gene to the one after it in index order, whatever their tags are.
        if (last) next_gene[last] = at.feature;
        last = at.feature;
      }
    }
    const auto next = next_gene.find(gene);
    return next == next_gene.end() ? nullptr : next->second;
  };

  ObjectList adjacent;
  // Equal tags must stand together. A run of 3 at position 5 leads on to 8, and the max keeps the
  // loop moving if the count is 0.
  for (size_t at = 0, count; at < tags.size(); at += std::max<size_t>(count, 1)) {
    count = CountDupGlobalDiscrepancy(tags, at);
    if (count < 2) continue;
    std::unordered_set<const void*> run, taken;
    for (size_t i = at; i < at + count; ++i) run.insert(tags[i].object.object);
    const auto take = [&](SeqFeat* gene) {
      // A gene can belong to two pairs. If A, B and C follow each other with one tag, B is in both
      // A-B and B-C but is listed once.
      if (taken.insert(gene).second) adjacent.push_back(object_of(gene));
    };
    for (size_t i = at; i < at + count; ++i) {
      SeqFeat* next = next_of(tags[i].object.object);
      // Adjacent means that the very next gene has the same tag; any other gene between them
      // breaks the pair.
      if (!next || !run.contains(next)) continue;
      take(static_cast<SeqFeat*>(tags[i].object.object));
      take(next);
    }
  }
  add_item(items, DUPLICATE_LOCUS_TAGS,
           "%d genes are adjacent to another gene with the same locus tag.", std::move(adjacent));
}

void FindProteinIDCallback(Bioseq* sequence, GatheredValues* databases, GatheredValues* missing) {
  if (sequence->mol != MOL_AA) return;
  for (const SeqId& id : each(sequence->id)) {
    if (id.choice != SEQID_GENERAL) continue;
    const auto* tag = record_of<Dbtag>(&id);
    if (IsSkippableDbtag(tag)) continue;
    databases->push_back({tag->db ? tag->db : "", object_of(sequence)});
    // The first general identifier that isn't skipped settles it, so a protein adds one database
    // at most. Only a protein without such an identifier gets to the end and counts as missing.
    return;
  }
  missing->push_back({"", object_of(sequence)});
}

void AddDiscrepanciesForMissingOrNonUniqueGeneLocusTags(ItemList* items, Entries entries) {
  GatheredValues tags, missing;
  each_genome_feature(entries,
                      [&](SeqFeat* feature) { CheckGeneLocusTag(feature, &tags, &missing); });
  // If no gene has a tag, nothing is reported, not even the genes that lack one.
  if (tags.empty()) return;
  sort_by_value(&tags);
  sort_by_value(&missing);
  ReportMissingFields(items, missing, kMissingLocusTags, MISSING_LOCUS_TAGS);
  ItemList duplicates = ReportNonUniqueGlobalDiscrepancy(
      tags, kDuplicateLocusTags, kOneDuplicateLocusTag, DUPLICATE_LOCUS_TAGS, false);
  // Adjacent genes become a part of the first duplicate item, so this must happen before the items
  // are moved into the list.
  if (!duplicates.empty()) FindAdjacentDuplicateLocusTagGenes(&duplicates[0].subcategories, tags);
  append(items, std::move(duplicates));
  append(items, ReportInconsistentGlobalDiscrepancyPrefixes(tags, kLocusTagPrefix,
                                                            INCONSISTENT_LOCUS_TAG_PREFIX));
  ReportBadLocusTagFormat(items, tags);
}

void AddDiscrepanciesForNonGeneLocusTags(ItemList* items, Entries entries) {
  add_item(items, NON_GENE_LOCUS_TAG, "%d non-gene features have locus tags.",
           collect_features(entries, [](const SeqFeat* feature) {
             if (feature->data.choice == SEQFEAT_GENE) return false;
             for (const VQQual& one : each(feature->qual)) {
               // The qualifier name is compared without regard to case, and its value doesn't
               // matter: an empty tag counts, too.
               if (Qel_StringICmp(one.qual, "locus_tag") == 0) return true;
             }
             return false;
           }));
}

void FindMissingProteinIDs(ItemList* items, Entries entries) {
  GatheredValues databases, missing;
  each_sequence(entries,
                [&](Bioseq* sequence) { FindProteinIDCallback(sequence, &databases, &missing); });
  // Only the databases need sorting; the missing ones all have the same empty value.
  sort_by_value(&databases);
  ReportMissingFields(items, missing, kBadProteinIds, MISSING_PROTEIN_ID);
  append(items, ReportInconsistentGlobalDiscrepancyStrings(databases, kProteinIdPrefix,
                                                           INCONSISTENT_PROTEIN_ID));
}

}  // namespace quorl
