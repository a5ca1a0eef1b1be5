// Eukaryotic genomes have an mRNA for each coding region, with a name that fits; what an organelle
// has are no mRNAs.
#include <algorithm>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "discrepancy/tests/feature_ends.h"
#include "discrepancy/tests/proteins.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "flatfile/items.h"
#include "objects/ids/seqid.h"
#include "objmgr/entries.h"
#include "record_utils/edit/new_items.h"
#include "record_utils/entries.h"
#include "record_utils/fields/field_values.h"
#include "record_utils/genes.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"
#include "seqaccess/gather/stack_interval.h"
#include "seqaccess/locations/merge.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

bool is_eukaryotic_genome(Bioseq* sequence) {
  return IsGenomicDNASequence(sequence) && IsEukaryotic(sequence);
}

// "catalase, isoform 3" is made from "catalase, transcript variant 3".
bool ProductsMatchForTovlith(std::string_view of_cds, std::string_view of_mrna) {
  constexpr std::string_view kIsoform = ", isoform ", kVariant = ", transcript variant ";
  const size_t in_cds = of_cds.find(kIsoform), in_mrna = of_mrna.find(kVariant);
  return in_cds != of_cds.npos && in_cds == in_mrna &&
         of_cds.substr(0, in_cds) == of_mrna.substr(0, in_mrna) &&
         of_cds.substr(in_cds + kIsoform.size()) == of_mrna.substr(in_mrna + kVariant.size());
}

using Name = std::optional<std::string>;

Name product_of(SeqFeat* feature) {
  const FieldType field{FIELD_FEATURE, FEATUREFIELD_PRODUCT};
  Name name = GetFieldValueForObject(OBJ_SEQFEAT, feature, field);
  return name && Qel_StringDoesHaveText(name->c_str()) ? name : std::nullopt;
}

// That a new mRNA gets: the protein's, or what the coding region itself says of it.
Name name_for_mrna(SeqFeat* coding_region) {
  const SeqFeat* feature = FindBestProtein(coding_region);
  if (const auto* protein = feature ? record_of<ProtRef>(feature->data) : nullptr) {
    const char* name = protein->name ? record_of<char>(protein->name) : nullptr;
    for (const char* text : {name, static_cast<const char*>(protein->desc)}) {
      if (Qel_StringDoesHaveText(text)) return text;
    }
  }
  return product_of(coding_region);
}

// One of the mRNAs around it must fit: alternative transcripts lie around each other's.
bool lacks_mrna(SeqFeat* coding_region) {
  if (IsPseudo(coding_region)) return false;
  std::vector<SeqFeat*> mrnas;
  SeqMgrGetAllOverlappingFeatures(
      coding_region->location, FEATDEF_MRNA, nullptr, OVERLAP_CONTAINED, &mrnas,
      [](SeqFeat* mrna, FeatureIndexContext* context) {
        static_cast<std::vector<SeqFeat*>*>(context->user_data)->push_back(mrna);
        return true;
      });
  const Name of_cds = product_of(coding_region), of_new = name_for_mrna(coding_region);
  return std::ranges::none_of(mrnas, [&](SeqFeat* mrna) {
    const Name of_mrna = product_of(mrna);
    return of_mrna == of_cds || of_mrna == of_new ||
           ProductsMatchForTovlith(of_cds.value_or(""), of_mrna.value_or(""));
  });
}

// ---- The new mRNA

using LocationOwner = Owned<SeqLoc, SeqLocFree>;

// A location with the untranslated region that abuts it, both parts as one where they meet. A few
// bases of the last codon may belong to both.
LocationOwner CombineLocations(const SeqLoc* location, const SeqLoc* utr, Bioseq* sequence) {
  const bool is_minus = is_minus_strand(SeqLocStrand(location));
  if (is_minus != is_minus_strand(SeqLocStrand(utr))) return nullptr;
  const int64_t start = SeqLocStart(location), stop = SeqLocStop(location);
  const int64_t overlap_right = is_minus ? 0 : 3, overlap_left = is_minus ? 3 : 0;
  const int64_t right_gap = SeqLocStart(utr) - (stop + 1), left_gap = (start - 1) - SeqLocStop(utr);
  const bool joins_right = right_gap <= 0 && right_gap >= -overlap_right;
  const bool joins_left = !joins_right && left_gap <= 0 && left_gap >= -overlap_left;
  if (!joins_right && !joins_left) return nullptr;

  std::vector<PlacedPart> parts = merged_parts(sequence, location, utr, {});
  const auto joint = std::find_if(parts.begin(), parts.end(), [&](const PlacedPart& part) {
    return joins_right ? part.to == stop : part.from == start;
  });
  if (joint != parts.end()) {
    // On the minus strand the parts run from right to left.
    const ptrdiff_t step = joins_right == is_minus ? -1 : 1;
    const ptrdiff_t other = joint - parts.begin() + step;
    if (other >= 0 && other < std::ssize(parts)) {
      PlacedPart& outer = parts[size_t(other)];
      joins_right ? joint->to = outer.to : joint->from = outer.from;
      parts.erase(parts.begin() + other);
    }
  }
  SeqLoc* chain = nullptr;
  const SeqId* id = SeqIdFindBest(sequence->id, 0);
  for (const PlacedPart& part : parts) {
    SeqLocAdd(&chain, SeqLocIntNew(part.from, part.to, part.strand, id), false);
  }
  if (!chain || !chain->next) return LocationOwner(chain);
  return LocationOwner(ValNodeAddPointer(nullptr, SEQLOC_MIX, chain));
}

struct Transcript {
  LocationOwner location;
  bool partial5 = true, partial3 = true;  // a side without its untranslated region stays open
};

// The only region that is tried is the first one that may abut.
Transcript GetmRNALocationFromCDSLocation(const SeqLoc* coding_region, Bioseq* sequence) {
  Transcript mrna;
  mrna.location.reset(AsnIoMemCopy(coding_region, SeqLocAsnRead, SeqLocAsnWrite));
  const int64_t start = SeqLocStart(coding_region), stop = SeqLocStop(coding_region);
  const bool is_minus = is_minus_strand(SeqLocStrand(coding_region));
  const StackInterval around(int32_t(std::max<int64_t>(start - 1, 0)),
                             int32_t(std::min<int64_t>(stop + 1, last_position(sequence))),
                             STRAND_PLUS, sequence->id);
  const auto nearby = features_near(sequence, around, SEQFEAT_IMP);
  const auto join = [&](uint8_t subtype, int64_t end, auto may_abut) {
    for (const FeatureIndexContext& utr : nearby) {
      if (utr.subtype != subtype) continue;
      if (utr.left >= end) return;
      if (!may_abut(utr)) continue;
      LocationOwner joined = CombineLocations(mrna.location.get(), utr.feature->location, sequence);
      if (!joined) return;
      mrna.location = std::move(joined);
      bool partial5 = false, partial3 = false;
      CheckSeqLocForPartial(utr.feature->location, &partial5, &partial3);
      (subtype == FEATDEF_5UTR ? mrna.partial5 : mrna.partial3) =
          subtype == FEATDEF_5UTR ? partial5 : partial3;
      return;
    }
  };
  using Context = FeatureIndexContext;
  if (is_minus) {
    join(FEATDEF_5UTR, stop + 2, [&](const Context& utr) { return utr.left == stop + 1; });
    join(FEATDEF_3UTR, start + 2,
         [&](const Context& utr) { return utr.right >= start - 1 && utr.right <= start + 1; });
  } else {
    join(FEATDEF_5UTR, start, [&](const Context& utr) { return utr.right == start - 1; });
    join(FEATDEF_3UTR, stop + 2, [&](const Context& utr) { return utr.left >= stop - 2; });
  }
  SetSeqLocPartial(mrna.location.get(), mrna.partial5, mrna.partial3);
  return mrna;
}

// `last_added`: what the next one in each table follows, so that nobody looks for the end again.
void AddmRNAForCDS(SeqFeat* coding_region, std::map<SeqEntry*, SeqFeat*>* last_added) {
  Bioseq* sequence = GetBioseqGivenSeqLoc(coding_region->location, coding_region->index.entity_id);
  SeqEntry* entry = sequence ? SeqMgrGetSeqEntryForData(sequence) : nullptr;
  if (!entry) return;
  Transcript mrna = GetmRNALocationFromCDSLocation(coding_region->location, sequence);
  auto* record = RnaRefNew();
  record->type = RNA_MRNA;
  if (const Name name = name_for_mrna(coding_region)) {
    record->ext.choice = RNAEXT_NAME;
    record->ext.value.pointer_value = Qel_StringSave(name->c_str());
  }
  SeqFeat* feature = SeqFeatNew();
  feature->data.choice = SEQFEAT_RNA;
  feature->data.value.pointer_value = record;
  feature->partial = mrna.partial5 || mrna.partial3;
  feature->location = mrna.location.release();

  SeqFeat*& last = (*last_added)[entry];
  if (last) {
    last->next = feature;
  } else {
    CreateNewFeature(entry, SEQFEAT_RNA, feature);
  }
  last = feature;

  // A gene that begins or ends with its mRNA is open where that is.
  SeqFeat* gene = SeqMgrGetOverlappingGene(feature->location, nullptr);
  if (!gene) return;
  const FeatureEnds inner(sequence, feature->location), outer(sequence, gene->location);
  open_ends(gene, inner.partial5 && inner.five == outer.five,
            inner.partial3 && inner.three == outer.three);
}

}  // namespace

void ReportCDSWithoutmRNA(ItemList* items, Entries entries) {
  ObjectList found;
  each_sequence(entries, [&](Bioseq* sequence) {
    if (!is_eukaryotic_genome(sequence)) return;
    for (const FeatureIndexContext& at : features_on(sequence, 0, FEATDEF_CDS)) {
      if (lacks_mrna(at.feature)) found.push_back(object_of(at.feature));
    }
  });
  add_item(items, DISC_CDS_WITHOUT_MRNA, "%d coding regions do not have an mRNA", std::move(found));
}

void AddMissingmRNA(const ObjectList& objects, FixLog*) {
  std::map<SeqEntry*, SeqFeat*> last_added;
  for (const DiscrepancyObject& one : objects) {
    if (one.type != OBJ_SEQFEAT) continue;
    auto* coding_region = static_cast<SeqFeat*>(one.object);
    const OwnRecord own(one);
    if (lacks_mrna(coding_region)) AddmRNAForCDS(coding_region, &last_added);
  }
}

void ReportmRNAOnNonGenomicEukaryoticSequences(ItemList* items, Entries entries) {
  ObjectList found;
  each_sequence(entries, [&](Bioseq* sequence) {
    if (!is_eukaryotic_genome(sequence)) return;
    const uint8_t genome = first_record<BioSource>(sequence, DESCR_SOURCE)->genome;
    if (genome == GENOME_UNKNOWN || genome == GENOME_GENOMIC || genome == GENOME_MACRONUCLEAR) {
      return;
    }
    for (const FeatureIndexContext& at : features_on(sequence, SEQFEAT_RNA, FEATDEF_MRNA)) {
      found.push_back(object_of(at.feature));
    }
  });
  add_item(items, DISC_mRNA_ON_WRONG_SEQUENCE_TYPE,
           "%d mRNAs are located on eukaryotic sequences that do not have genomic or plasmid "
           "sources",
           std::move(found));
}

}  // namespace quorl
