/*
 * Collects the features of an entry that fail a rule, and counts N in the residues of a sequence.
 * For genes, one walk notes those without a tag and whether another has one; only then are the
 * sequences of the untagged ones looked at. Introns are judged as features of their own and as
 * gaps between the parts of coding regions. The walks hold an EntityScope, as the tests look up
 * sequences by identifier.
 */
#include "record_utils/feature_findings.h"

#include <algorithm>
#include <cstdlib>
#include <unordered_map>

#include "objects/database_blocks.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_index.h"
#include "objmgr/bioseq_lock.h"
#include "record_utils/entries.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "seqaccess/features/ranges.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/seq_stream.h"

namespace quorl {
namespace {

// WGS as keyword or technique rules it out at once. Otherwise only a complete sequence of division
// "BCT" is refused; an incomplete one of that division gives true.
bool is_direct_submission(Bioseq* sequence) {
  for (const DescriptorIndexContext& at : descriptors_of(sequence, DESCR_MARDECK)) {
    for (const ValNode& word : each(record_of<VQBlock>(at.descriptor)->keywords)) {
      if (Qel_StringICmp(record_of<char>(&word), "WGS") == 0) return false;
    }
  }
  bool is_complete = false;
  for (const DescriptorIndexContext& at : descriptors_of(sequence, DESCR_MOLINFO)) {
    const auto* info = record_of<MolInfo>(at.descriptor);
    if (info->tech == TECH_WGS) return false;
    is_complete |= info->completeness == COMPLETENESS_COMPLETE;
  }
  if (!is_complete) return true;
  for (const DescriptorIndexContext& at : descriptors_of(sequence, DESCR_SOURCE)) {
    const OrgRef* org = record_of<BioSource>(at.descriptor)->org;
    if (org && org->orgname && Qel_StringICmp(org->orgname->div, "BCT") == 0) return false;
  }
  return true;
}

// The sequences of a record are few, its genes many.
class DirectSubmissions {
 public:
  bool IsLocationDirSub(const SeqLoc* location) {
    const SeqId* id = SeqLocId(location);
    // Without an identifier or with SEQID_OTHER the gene stays in the report. When the sequence
    // can't be locked, it is taken for a direct submission.
    if (!id || id->choice == SEQID_OTHER) return false;
    Bioseq* sequence = BioseqLockById(id);
    if (!sequence) return true;
    const auto [known, is_new] = known_.try_emplace(sequence, false);
    if (is_new) known->second = is_direct_submission(sequence);
    BioseqUnlock(sequence);
    return known->second;
  }

 private:
  std::unordered_map<const Bioseq*, bool> known_;
};

// A length for introns, but a difference of positions between parts: a stop at 100 and a start at
// 110 differ by 10 with nine bases between. That is why the count over the origin must stay below
// 10.
constexpr int32_t kLongestBadIntron = 10;

// How many positions lie between neighbouring parts over the origin of a circle, 0 elsewhere.
int64_t gap_over_origin(const SeqLoc* last, const SeqLoc* part) {
  const bool minus = SeqLocStrand(part) == STRAND_MINUS;
  // In the order of the plus strand: on the minus strand the later part lies lower.
  const SeqLoc *before = minus ? part : last, *behind = minus ? last : part;
  if (SeqLocStart(before) <= SeqLocStop(behind)) return 0;
  const Bioseq* sequence = BioseqFindCore(SeqLocId(part));
  if (!sequence || sequence->topology != TOPOLOGY_CIRCULAR) return 0;
  // For length 1000, a stop at 996 and a start at 2 this is 999 - 996 + 2 = 5: positions 997 to
  // 999, 0 and 1.
  return int64_t{sequence->length} - 1 - SeqLocStop(before) + SeqLocStart(behind);
}

// Parts on different sequences have no distance.
bool has_short_gap(const SeqLoc* coding_region) {
  const auto is_near = [](int64_t a, int64_t b) { return std::abs(a - b) <= kLongestBadIntron; };
  const SeqLoc* last = nullptr;
  for (const SeqLoc& part : parts_of(coding_region)) {
    const SeqId *id = SeqLocId(&part), *last_id = last ? SeqLocId(last) : nullptr;
    if (id && last_id && SeqIdMatch(id, last_id)) {
      const int64_t over_origin = gap_over_origin(last, &part);
      // The first test fits the plus strand, the second the minus strand, where the next part lies
      // lower.
      if (is_near(SeqLocStart(&part), SeqLocStop(last)) ||
          is_near(SeqLocStop(&part), SeqLocStart(last)) ||
          (over_origin > 0 && over_origin < kLongestBadIntron)) {
        return true;
      }
    }
    // Set for parts without an identifier too, so only direct neighbours are compared.
    last = &part;
  }
  return false;
}

bool goes_on_behind_end(const SeqFeat& intron) {
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(intron.location, &partial5, &partial3);
  const bool is_minus = SeqLocStrand(intron.location) == STRAND_MINUS;
  // Partial ends are told by strand, while 0 and the length are ends of the sequence: on the minus
  // strand the 5' end is the right one.
  const bool partial_left = is_minus ? partial3 : partial5;
  const bool partial_right = is_minus ? partial5 : partial3;
  if (partial_left && SeqLocStart(intron.location) == 0) return true;
  const int32_t length = sequence_length(SeqLocId(intron.location), false);
  return partial_right && length > 0 && SeqLocStop(intron.location) == length - 1;
}

}  // namespace

std::vector<SeqFeat*> genes_without_locus_tag(SeqEntry* entry, bool skip_direct_submissions) {
  struct Genes {
    std::vector<SeqFeat*> without_tag;
    bool has_tags = false;
  } genes;
  const EntityScope own(entry);
  VisitGenProdSetFeatures(entry, &genes, [](SeqFeat* feature, void* data) {
    const auto* gene =
        feature->data.choice == SEQFEAT_GENE ? record_of<GeneRef>(feature->data) : nullptr;
    // Pseudogenes neither need a tag nor show that tags are used.
    if (!gene || gene->pseudo) return;
    auto& found = *static_cast<Genes*>(data);
    if (Qel_StringHasNoText(gene->locus_tag)) {
      found.without_tag.push_back(feature);
    } else {
      found.has_tags = true;
    }
  });
  // When no gene has a tag, the entry doesn't use them, and none is missing.
  if (!genes.has_tags) return {};
  if (skip_direct_submissions) {
    // One object for all genes, so that its answers are kept from gene to gene.
    DirectSubmissions submissions;
    std::erase_if(genes.without_tag, [&](const SeqFeat* gene) {
      return submissions.IsLocationDirSub(gene->location);
    });
  }
  // Reports sort genes by their names. Here all are equal, but that sort moves equal ones too.
  heap_sort(genes.without_tag, [](const SeqFeat*, const SeqFeat*) { return 0; });
  return genes.without_tag;
}

std::vector<SeqFeat*> short_introns(SeqEntry* entry) {
  const EntityScope own(entry);
  std::vector<SeqFeat*> found;
  each_feature_in(entry, [&](SeqFeat& feature) {
    const uint8_t subtype = FindFeatDefType(&feature);
    const bool is_short_intron = subtype == FEATDEF_INTRON &&
                                 SeqLocLen(feature.location) <= kLongestBadIntron &&
                                 !goes_on_behind_end(feature);
    const bool has_short_intron =
        subtype == FEATDEF_CDS && !feature.except && has_short_gap(feature.location);
    if (is_short_intron || has_short_intron) found.push_back(&feature);
  });
  return found;
}

NCount CountNsInSequence(Bioseq* sequence, bool expand_gaps) {
  // The text may come in pieces, so the run has to outlive a call: "ACNN" and then "NG" give a
  // longest run of 3, not 2, and a total of 3. The return cuts the run off.
  struct Count : NCount {
    int32_t run = 0;
  } count;
  const uint32_t flags = STREAM_CORRECT_INVAL | (expand_gaps ? STREAM_EXPAND_GAPS : STREAM_NO_GAPS);
  if (!sequence) return {};
  SeqPortStream(sequence, flags, &count, [](char* text, void* data) {
    auto& so_far = *static_cast<Count*>(data);
    for (; *text; ++text) {
      so_far.run = *text == 'N' ? so_far.run + 1 : 0;
      so_far.total += *text == 'N';
      so_far.longest_run = std::max(so_far.longest_run, so_far.run);
    }
  });
  return count;
}

}  // namespace quorl
