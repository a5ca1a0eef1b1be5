/*
 * Walks a record and gathers facts about it as a whole, which are kept for the checks in a Tally
 * and in the ValidStruct. tally_of has to run before note_record_kind, which copies from the tally
 * and adds to it. Most flags are or-ed or and-ed over the objects visited, so one hit is enough
 * and the order of the walk doesn't matter. The two scratch functions store labels of publications
 * and links between neighbouring features, under the addresses of the descriptors and features.
 */
#include "validator/survey.h"

#include <string>
#include <utility>

#include "objects/annotation.h"
#include "objects/citation/bibliography.h"
#include "objects/content_visitors.h"
#include "objects/entry.h"
#include "objects/features/feature_definitions.h"
#include "objects/general.h"
#include "objects/graph.h"
#include "objects/ids/seqid.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/features/ranges.h"
#include "seqaccess/flat_terms/person_names.h"
#include "validator/publications.h"
#include "validator/records.h"
#include "validator/sequence/record_class.h"

namespace quorl {
namespace {

// Those that have a value; the first kinds hold numbers.
template <class Visit>
void each_descriptor_in(SeqEntry* entry, Visit visit) {
  const auto all = [&](SeqDescr* descriptors) {
    for (SeqDescr& one : each(descriptors)) {
      // A number of 0 looks like a null pointer, so the kinds that hold numbers pass without the
      // test. Others come through only with a value, which is why the visitors below read MolInfo
      // and Pubdesc without a test for null.
      if (one.data.pointer_value || one.choice <= DESCR_METHOD) visit(one);
    }
  };
  walk_entry(
      entry, [&](BioseqSet& set) { all(set.descr); },
      [&](Bioseq& sequence) { all(sequence.descr); });
}

// Does the annotation hang on the sequence, or on a set around it?
bool belongs_to(const SeqAnnot* annotation, const Bioseq* sequence) {
  // Doubtful cases count as in place: no annotation, a holder without identifiers, a sequence in
  // no set. Otherwise the annotation must hang on the sequence, on a part of it, or on one of the
  // sets met by climbing from parent to parent.
  if (!annotation) return true;
  const IndexBlock& place = annotation->index;
  if (place.parent_type == OBJ_BIOSEQ) {
    auto* holder = static_cast<Bioseq*>(place.parent);
    return holder == sequence || !holder->id || SeqMgrGetParentOfPart(holder, nullptr) == sequence;
  }
  if (place.parent_type != OBJ_BIOSEQSET || !set_around(sequence->index)) return true;
  for (const BioseqSet* set = set_around(sequence->index); set; set = set_around(set->index)) {
    if (set == place.parent) return true;
  }
  return false;
}

// Stricter than for features: a graph on a set, or one whose sequence isn't found, counts as
// misplaced.
bool belongs_to(const SeqAnnot& annotation, const SeqGraph& graph) {
  if (annotation.index.parent_type != OBJ_BIOSEQ) return false;
  auto* holder = static_cast<Bioseq*>(annotation.index.parent);
  const Bioseq* sequence = BioseqFindFromSeqLoc(graph.loc);
  return sequence && (holder == sequence || SeqMgrGetParentOfPart(holder, nullptr) == sequence);
}

bool names_kx(SeqLoc* location) {
  bool found = false;
  VisitSeqIdsInSeqLoc(location, &found, [](SeqId* id, void* data) {
    *static_cast<bool*>(data) |= id->choice == SEQID_KX;
  });
  return found;
}

void count_features(SeqEntry* top, Tally* tally) {
  each_feature_in(top, [&](SeqFeat& feature) {
    tally->genes += feature.data.choice == SEQFEAT_GENE;
    const GeneRef* gene = SeqMgrGetGeneXref(&feature);
    // A suppressed reference says that the feature has no gene, so it doesn't count as one to a
    // gene.
    tally->gene_xrefs += gene && !SeqMgrGeneIsSuppressed(gene);
    tally->location_has_kx |= names_kx(feature.location);
    tally->product_has_kx |= feature.product && names_kx(feature.product);
  });
}

// And-ing can only clear the flags, so they have to be true beforehand. A single publication or
// source, as feature or as descriptor, settles its flag for the whole walk.
void LookForAnyPubAndOrg(SeqEntry* entry, Tally* tally) {
  each_feature_in(entry, [&](const SeqFeat& feature) {
    tally->no_publication &= feature.data.choice != SEQFEAT_PUB;
    tally->no_source &= feature.data.choice != SEQFEAT_BIOSRC;
  });
  each_descriptor_in(entry, [&](const SeqDescr& one) {
    tally->no_publication &= one.choice != DESCR_PUB;
    tally->no_source &= one.choice != DESCR_SOURCE;
  });
}

void count_sequence(Bioseq& sequence, Tally* tally) {
  tally->has_kx |= has_id(&sequence, SEQID_KX);
  for (const FeatureIndexContext& at : features_on(&sequence)) {
    tally->misplaced_features += !belongs_to(at.annot, &sequence);
  }
  if (!HasTpaUserObject(&sequence)) return;
  // The conditional picks the counter itself, and ++ then adds to that one.
  ++(sequence.hist && sequence.hist->assembly ? tally->tpa_with_history
                                              : tally->tpa_without_history);
}

void count_graphs(SeqAnnot* annotations, Tally* tally) {
  for (const SeqAnnot& annotation : each(annotations)) {
    if (annotation.type != ANNOT_GRAPH) continue;
    for (const SeqGraph& graph : each(static_cast<const SeqGraph*>(annotation.data))) {
      tally->misplaced_graphs += !belongs_to(annotation, graph);
    }
  }
}

}  // namespace

// Features, graphs and sequences are counted over the top entries of the entity. Publications and
// sources are looked for in entry alone, or with with_siblings also in those that follow it by
// next; entries before it are not reached.
Tally tally_of(SeqEntry* entry, uint16_t entity, bool with_siblings) {
  Tally tally;
  for (SeqEntry* top : top_entries(entity)) {
    count_features(top, &tally);
    walk_entry(
        top, [&](BioseqSet& set) { count_graphs(set.annot, &tally); },
        [&](Bioseq& sequence) {
          count_sequence(sequence, &tally);
          count_graphs(sequence.annot, &tally);
        });
  }
  for (SeqEntry* one = entry; one; one = with_siblings ? one->next : nullptr) {
    LookForAnyPubAndOrg(one, &tally);
  }
  tally.is_product_set = has_class(entry, SETCLASS_GEN_PROD_SET);
  return tally;
}

void note_record_kind(ValidStruct* state, SeqEntry* entry, Tally* tally) {
  // These fields stand in ValidStruct itself, where ValidStructClear doesn't reach them, so they
  // are reset here before the or-ing below.
  state->isHtgInSep = state->isTovlithInSep = state->isGpsInSep = state->isEmblDdbjInSep = false;
  state->isInsdInSep = state->isProteinGeneralInSep = state->isSmupdInSep = false;
  state->featLocHasKx = tally->location_has_kx;
  state->featProdHasKx = tally->product_has_kx;
  each_descriptor_in(entry, [&](const SeqDescr& one) {
    if (one.choice == DESCR_MOLINFO) {
      const uint8_t tech = record_of<MolInfo>(&one)->tech;
      state->isHtgInSep |=
          tech == TECH_HTGS_0 || tech == TECH_HTGS_1 || tech == TECH_HTGS_2 || tech == TECH_HTGS_3;
    } else if (one.choice == DESCR_USER) {
      state->isSmupdInSep |= same_text(type_of(record_of<UserObject>(&one)), "VAVIZ_V1.0");
    }
  });
  walk_entry(
      entry,
      [&](const BioseqSet& set) {
        state->isGpsInSep |= set.class_ == SETCLASS_GEN_PROD_SET;
        // A range of class numbers: a new class numbered between these two would count as a
        // population as well.
        tally->has_population |=
            (set.class_ >= SETCLASS_MUT_SET && set.class_ <= SETCLASS_ECO_SET) ||
            set.class_ == SETCLASS_WGS_SET;
      },
      [&](const Bioseq& sequence) {
        for (const SeqId& id : each(sequence.id)) {
          const TextSeqId* text = text_id(&id);
          state->isTovlithInSep |= id.choice == SEQID_OTHER && text && text->accession;
          state->isEmblDdbjInSep |= id.choice == SEQID_EMBL || id.choice == SEQID_DDBJ;
          state->isInsdInSep |= is_international(id.choice);
          state->isProteinGeneralInSep |= sequence.mol == MOL_AA && id.choice == SEQID_GENERAL &&
                                          !IsSkippableDbtag(record_of<Dbtag>(&id));
        }
      });
}

// Only sets flags; it is ValidStructClear that puts them back to false, as they are part of
// ValidEntryState.
void note_contents(ValidStruct* state, SeqEntry* entry) {
  const auto has_graph = [](const SeqAnnot* annotations) {
    for (const SeqAnnot& one : each(annotations)) {
      if (one.type == ANNOT_GRAPH && one.data) return true;
    }
    return false;
  };
  walk_entry(
      entry,
      [&](const BioseqSet& set) {
        state->hasGraphs |= has_graph(set.annot);
        state->hasNucProt |= set.class_ == SETCLASS_NUC_PROT;
        state->hasPartsSet |= set.class_ == SETCLASS_PARTS;
      },
      [&](const Bioseq& sequence) { state->hasGraphs |= has_graph(sequence.annot); });
}

// The text is the label, then the authors and the consortium, each after "; " if there is one. The
// key is the descriptor's address, so it holds only as long as the descriptor does. A publication
// without a label or authors gets no entry, which a reader of the map must expect.
void SetPubScratchData(ValidStruct* state, SeqEntry* entry) {
  each_descriptor_in(entry, [&](const SeqDescr& one) {
    if (one.choice != DESCR_PUB) return;
    const auto* publication = record_of<Pubdesc>(&one);
    std::string label = MakePubLabelString(publication->pub);
    const AuthList* authors = GetAuthListPtr(publication, nullptr);
    if (label.empty() || !authors) return;
    const FlatAuthors names = GetAuthorsString(authors, false);
    if (has_text(names.text.c_str())) label += "; " + names.text;
    if (has_text(names.consortium.c_str())) label += "; " + names.consortium;
    state->publication_labels.emplace(&one, std::move(label));
  });
}

// Links features by their order in the index alone; overlap isn't tested. For gene G, mRNA M, CDS
// C and exon E in that order, M gets G and C, C gets G and M, G gets M and C, and E gets all
// three.
void SetupFeatureScratchData(ValidStruct* state, Bioseq* sequence) {
  SeqFeat *gene = nullptr, *cds = nullptr, *mrna = nullptr;
  const auto link = [](SeqFeat*& slot, SeqFeat* feature) {
    // The first link stays: of two CDSs behind a gene, the gene keeps the nearer. Linking to null
    // leaves the slot open for a later one.
    if (!slot) slot = feature;
  };
  for (const FeatureIndexContext& at : features_on(sequence)) {
    SeqFeat* one = at.feature;
    if (at.subtype == FEATDEF_GENE) {
      gene = one;
      continue;
    }
    FeatureScratch& own = state->scratch[one];
    link(own.gene, gene);
    if (at.subtype == FEATDEF_CDS) {
      link(own.mrna, mrna);
      if (gene) link(state->scratch[gene].cds, one);
      if (mrna) link(state->scratch[mrna].cds, one);
      cds = one;
    } else if (at.subtype == FEATDEF_MRNA) {
      if (gene) link(state->scratch[gene].mrna, one);
      mrna = one;
    } else {
      link(own.mrna, mrna);
      link(own.cds, cds);
    }
  }
}

}  // namespace quorl
