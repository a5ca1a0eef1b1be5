// Features that lack a gene, and genes that no feature needs.
#include <unordered_map>

#include "discrepancy/phrases.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "objmgr/bioseq_index.h"
#include "record_utils/entries.h"
#include "record_utils/genes.h"
#include "record_utils/record_match.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// The genes of a sequence that nothing has claimed yet. A feature claims a gene by its name, or by
// lying on it.
class UnclaimedGenes {
 public:
  // Both maps store the position the gene is about to get, so they must be filled before
  // push_back. The first gene gets 0 in both and then becomes genes_[0].
  void add(SeqFeat* gene) {
    places_[gene] = genes_.size();
    by_name_.emplace(gene_name_key(record_of<GeneRef>(gene->data)), genes_.size());
    genes_.push_back(gene);
  }
  void claim(const SeqFeat* gene) {
    if (const auto place = places_.find(gene); place != places_.end()) {
      // The slot is emptied, not erased, because erasing would shift the positions held in the
      // maps. A gene that was never added has no place, and claiming it does nothing.
      genes_[place->second] = nullptr;
    }
  }
  // The name key only narrows the choice. Each gene under it must also match the cross-reference,
  // and all that do are claimed, not just the first.
  void claim(const GeneRef* xref) {
    const auto [first, last] = by_name_.equal_range(gene_name_key(xref));
    for (auto one = first; one != last; ++one) {
      // A reference to the slot, so that setting it to null below claims the gene.
      SeqFeat*& gene = genes_[one->second];
      if (gene && GeneRefMatchForSuperfluousCheck(record_of<GeneRef>(gene->data), xref)) {
        gene = nullptr;
      }
    }
  }
  template <class Visit>
  void each_left(Visit visit) const {
    for (SeqFeat* gene : genes_) {
      if (gene) visit(gene);
    }
  }

 private:
  std::vector<SeqFeat*> genes_;
  std::unordered_map<const SeqFeat*, size_t> places_;
  std::unordered_multimap<std::string, size_t> by_name_;
};

// Features without a gene go to `missing`, which may be null.
void CheckGenesForFeatureType(ObjectList* missing, UnclaimedGenes* genes, Bioseq* sequence,
                              uint8_t type, uint8_t subtype, bool claims_overlap) {
  for (const FeatureIndexContext& at : features_on(sequence, type, subtype)) {
    // A walk that isn't limited to one type can meet the genes themselves, which must not claim
    // one another.
    if (at.feature_type == SEQFEAT_GENE) continue;
    const GeneRef* xref = SeqMgrGetGeneXref(at.feature);
    // A cross-reference decides alone: the gene that the feature lies on is looked up only when
    // there is none.
    const SeqFeat* overlapping =
        xref ? nullptr : SeqMgrGetOverlappingGene(at.feature->location, nullptr);
    // With a cross-reference, a feature lacks a gene if the reference suppresses it; without one,
    // if no gene overlaps. A feature that lies on a gene but may not claim by overlap falls
    // through all the branches and changes nothing.
    if (xref ? SeqMgrGeneIsSuppressed(xref) : !overlapping) {
      if (missing) missing->push_back(object_of(at.feature));
    } else if (xref) {
      genes->claim(xref);
    } else if (claims_overlap) {
      genes->claim(overlapping);
    }
  }
}

// The note must be the whole comment or the whole description, apart from case.
bool IsOkSuperfluousGene(const SeqFeat* gene) {
  constexpr const char* kNote = "coding region not determined";
  const auto* record = record_of<GeneRef>(gene->data);
  return Qel_StringICmp(gene->comment, kNote) == 0 ||
         (record && Qel_StringICmp(record->desc, kNote) == 0);
}

}  // namespace

void AddMissingAndSuperfluousGeneDiscrepancies(ItemList* items, Entries entries) {
  ObjectList missing, superfluous;
  each_sequence(entries, [&](Bioseq* sequence) {
    UnclaimedGenes genes;
    // All genes must be added before the first check, or a claim could miss one that comes later.
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_GENE)) {
      genes.add(at.feature);
    }
    CheckGenesForFeatureType(&missing, &genes, sequence, SEQFEAT_CDREGION, 0, true);
    CheckGenesForFeatureType(&missing, &genes, sequence, SEQFEAT_RNA, 0, true);
    // These can lack a gene or claim one by cross-reference, but merely lying on a gene doesn't
    // show that it is needed.
    for (const uint8_t subtype : {FEATDEF_RBS, FEATDEF_EXON, FEATDEF_INTRON}) {
      CheckGenesForFeatureType(&missing, &genes, sequence, 0, subtype, false);
    }
    // Features without genes have been gathered by now; only the unclaimed genes of such a
    // sequence are left out.
    if (IsmRNASequenceInGenProdSet(sequence)) return;
    genes.each_left([&](SeqFeat* gene) { superfluous.push_back(object_of(gene)); });
  });
  add_item(items, MISSING_GENES, "%d features have no genes.", std::move(missing));
  if (superfluous.empty()) return;

  ObjectList frameshift, others, pseudo;
  // Sorts copies into the three parts while superfluous is still filled, as it is moved into the
  // parent item below. Pseudo is tested first, so a pseudo gene with "frameshift" in its comment
  // counts as pseudo only.
  for (const DiscrepancyObject& one : superfluous) {
    const auto* gene = static_cast<SeqFeat*>(one.object);
    const bool has_frameshift = contains_any_case(gene->comment, "frameshift") ||
                                contains_any_case(gene->comment, "frame shift");
    (IsPseudo(gene) ? pseudo : has_frameshift ? frameshift : others).push_back(one);
  }
  ClickableItem item = NewClickableItem(
      EXTRA_GENES, "%d gene features are not associated with a CDS or RNA feature.",
      std::move(superfluous));
  // Points into item, so the parts must be added before item itself is moved into the list.
  ItemList* parts = &item.subcategories;
  add_item(parts, EXTRA_GENES,
           "%d non-pseudo gene features are not associated with a CDS or RNA feature and have "
           "frameshift in the comment.",
           std::move(frameshift));
  add_item(parts, EXTRA_GENES,
           "%d non-pseudo gene features are not associated with a CDS or RNA feature and do not "
           "have frameshift in the comment.",
           std::move(others));
  add_item(parts, EXTRA_GENES,
           "%d pseudo gene features are not associated with a CDS or RNA feature.",
           std::move(pseudo));
  items->push_back(std::move(item));
}

void OnCallerMissingAndSuperfluousGenes(ItemList* items, Entries entries) {
  ObjectList missing, superfluous;
  bool has_genes = false;
  for (size_t i = 0; i < entries.size(); ++i) {
    const SearchScope scope(entries[i]);
    // One entry at a time, so that the search scope above belongs to the entry being walked.
    each_nucleotide(entries.subspan(i, 1), [&](Bioseq* sequence) {
      UnclaimedGenes genes;
      for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_GENE)) {
        // Pseudo genes count here, too. If no entry has a gene at all, nothing is reported, not
        // even the features gathered as missing.
        has_genes = true;
        // A pseudo gene is never added, so it can't be left over, and a claim on it is ignored.
        if (!at.feature->pseudo) genes.add(at.feature);
      }
      CheckGenesForFeatureType(&missing, &genes, sequence, SEQFEAT_CDREGION, 0, true);
      CheckGenesForFeatureType(&missing, &genes, sequence, SEQFEAT_RNA, FEATDEF_MRNA, true);
      CheckGenesForFeatureType(&missing, &genes, sequence, SEQFEAT_RNA, FEATDEF_TRNA, true);
      // Any other kind of feature can claim a gene as well, but isn't reported for lacking one,
      // hence the null list. Features already seen above claim again without effect.
      CheckGenesForFeatureType(nullptr, &genes, sequence, 0, 0, true);
      if (IsmRNASequenceInGenProdSet(sequence)) return;
      genes.each_left([&](SeqFeat* gene) {
        if (!IsOkSuperfluousGene(gene)) superfluous.push_back(object_of(gene));
      });
    });
  }
  if (!has_genes) return;
  add_item(items, ONCALLER_GENE_MISSING, "%d features have no genes.", std::move(missing));
  add_item(items, ONCALLER_SUPERFLUOUS_GENE,
           "%d gene features are not associated with any feature and are not pseudo.",
           std::move(superfluous));
}

}  // namespace quorl
