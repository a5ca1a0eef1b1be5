#include "align/edit/copy_feature.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "align/alignment_edits.h"
#include "align/index/flatten.h"
#include "align/segment_table.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/asn/stream_copy.h"
#include "runtime/errors/messages.h"
#include "runtime/lists/free_where.h"
#include "runtime/record.h"
#include "seqaccess/ids/loaded_ids.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_pieces.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/coding_data.h"
#include "seqaccess/records/placeholder_product.h"

namespace quorl {

namespace {

struct MappedPart {
  std::vector<std::pair<Span, uint8_t>> intervals;  // on the target, with their strands
  Span covered;                                     // on the source
};

// What two rows have beside each other.
class RowMap {
 public:
  RowMap(const SeqAlign* align, const SeqId* source, const SeqId* target) : target_(target) {
    add_pieces(align, source);
    std::ranges::stable_sort(pieces_, {}, [](const Piece& piece) { return piece.source.from; });
  }

  // In the order of the part's strand.
  MappedPart map_one_location(const SeqLoc& part, bool one_interval) const {
    const Span wanted{SeqLocStart(&part), SeqLocStop(&part)};
    const bool minus = is_minus(SeqLocStrand(&part));
    MappedPart mapped;
    for (const Piece& piece : pieces_) {
      const Span own = piece.source.common(wanted);
      if (own.empty()) continue;
      const int32_t offset =
          piece.reversed ? piece.source.to - own.to : own.from - piece.source.from;
      const int32_t from = piece.target.from + offset;
      mapped.covered.extend(own);
      mapped.intervals.push_back(
          {{from, from + own.length() - 1}, minus != piece.reversed ? STRAND_MINUS : STRAND_PLUS});
    }
    if (minus) std::ranges::reverse(mapped.intervals);
    if (one_interval && !mapped.intervals.empty()) {
      Span all;
      for (const auto& [interval, strand] : mapped.intervals) all.extend(interval);
      mapped.intervals = {{all, mapped.intervals.back().second}};
    }
    return mapped;
  }

  void add(const MappedPart& part, SeqLoc** chain) const {
    for (const auto& [interval, strand] : part.intervals) {
      SeqLocAdd(chain, SeqLocIntNew(interval.from, interval.to, strand, target_), true);
    }
  }

  // The whole location, in place; null when nothing of it is aligned.
  void replace(SeqLoc** location, bool one_interval) const {
    SeqLoc* chain = nullptr;
    for (const SeqLoc& part : parts_of(*location)) {
      add(map_one_location(part, one_interval), &chain);
    }
    SeqLocFree(std::exchange(*location, SeqLocPackage(chain)));
  }

 private:
  struct Piece {
    Span source, target;
    bool reversed;  // against each other
  };

  void add_pieces(const SeqAlign* aligns, const SeqId* source) {
    const Owned<SeqAlign, SeqAlignSetFree> dense(
        AlnMgr2ConvertAllToDenseSeg(SeqAlignListDup(aligns)));
    for (const SeqAlign& one : each(dense.get())) {
      if (one.segtype == SEGS_DISC) add_pieces(static_cast<const SeqAlign*>(one.segs), source);
      if (one.segtype != SEGS_DENSEG || !one.segs) continue;
      const auto& segments = *static_cast<const DenseSeg*>(one.segs);
      if (!is_sound(segments)) continue;
      const int from = row_of(segments.ids, source, kNone),
                to = row_of(segments.ids, target_, from);
      if (from == kNone || to == kNone) continue;
      const SegmentTable table(segments);
      for (size_t i = 0; i < table.size(); ++i) {
        const SegmentTable::Cell &a = table.cell(i, from), &b = table.cell(i, to);
        if (a.is_gap() || b.is_gap()) continue;
        const int32_t last = table.length(i) - 1;
        pieces_.push_back({{a.start, a.start + last},
                           {b.start, b.start + last},
                           (a.strand == STRAND_MINUS) != (b.strand == STRAND_MINUS)});
      }
    }
  }

  static int row_of(const SeqId* ids, const SeqId* sequence, int other_row) {
    int row = 0;
    for (const SeqId& id : each(ids)) {
      if (row != other_row && SeqIdForSameBioseq(&id, sequence)) return row;
      ++row;
    }
    return kNone;
  }

  const SeqId* target_;
  std::vector<Piece> pieces_;  // by position on the source
};

// What is left of a coding region, in bases from its beginning.
struct CodingPart {
  std::optional<uint8_t> frame;
  Span bases;
};

void cut_product(SeqFeat* copy, const Span& bases, int32_t skipped, int32_t protein_length) {
  const SeqId* id = SeqLocId(copy->product);
  const int32_t start = SeqLocStart(copy->product);
  if (id && start >= 0) {
    const auto residue = [&](int32_t base) {
      return clamped_position(int64_t{start} + std::max(0, (base - skipped) / 3));
    };
    int32_t last = residue(bases.to);
    if (protein_length > 0) last = std::min(last, protein_length - 1);
    // A stop codon alone has no residue of its own.
    const int32_t first = std::min(residue(bases.from), last);
    SeqLoc* part = SeqLocIntNew(first, last, STRAND_UNKNOWN, id);
    SeqLocFree(std::exchange(copy->product, part));
  }
  make_bogo_product(&copy->ext);
}

void map_code_breaks(const RowMap& map, CdRegion* region, bool one_interval) {
  const auto is_lost = [&](CodeBreak& exception) {
    map.replace(&exception.loc, one_interval);
    return !exception.loc;
  };
  free_where(&region->code_break, is_lost, CodeBreakFree);
}

}  // namespace

SeqFeat* CopyFeatureFromAlign(const SeqFeat* feature, const SeqId* target, const SeqId* source,
                              const SeqAlign* align, const FeatureCopy& options) {
  const SeqId* own = feature ? SeqLocId(feature->location) : nullptr;
  if (!own || !target || !align) return nullptr;
  const Owned<Bioseq, BioseqUnlock> sequence(BioseqLockById(source ? source : own));
  if (!sequence) {
    Qel_Message(kMessageAlert, "Fail to get the source Bioseq");
    return nullptr;
  }
  if (!BioseqMatch(sequence.get(), own)) {
    Qel_Message(kMessageAlert, "Source Bioseq does not match the Seq-id of the Source Seq-feat");
    return nullptr;
  }
  int32_t protein_length;
  CDS_HAS_STOP_CODON(feature, &protein_length);
  const CdRegion* region = coding_data(feature);
  const int32_t skipped = region ? bases_before_codons(region->frame) : 0;

  const RowMap map(align, own, target);
  SeqLoc* chain = nullptr;
  CodingPart coding;
  Span covered;
  int64_t passed = 0;  // bases of the parts before
  for (const SeqLoc& part : parts_of(feature->location)) {
    const MappedPart mapped = map.map_one_location(part, options.one_interval);
    if (mapped.intervals.empty()) break;
    map.add(mapped, &chain);
    covered.extend(mapped.covered);
    const bool minus = is_minus(SeqLocStrand(&part));
    const int64_t before = minus ? int64_t{SeqLocStop(&part)} - mapped.covered.to
                                 : int64_t{mapped.covered.from} - SeqLocStart(&part);
    if (!coding.frame) {
      const int64_t over = ((before - skipped) % 3 + 3) % 3;
      coding.frame = uint8_t(over == 0 ? 1 : 4 - over);
    }
    coding.bases.extend({clamped_position(passed + before),
                         clamped_position(passed + before + mapped.covered.length() - 1)});
    passed += SeqLocLen(&part);
  }
  if (!chain) return nullptr;

  SeqFeat* copy = AsnIoMemCopy(feature, SeqFeatAsnRead, SeqFeatAsnWrite);
  if (!copy) {
    SeqLocSetFree(chain);
    return nullptr;
  }
  SeqLocFree(std::exchange(copy->location, SeqLocPackage(chain)));
  if (options.mark_partial) {
    bool partial5, partial3;
    CheckSeqLocForPartial(feature->location, &partial5, &partial3);
    const bool misses_low = SeqLocStart(feature->location) < covered.from;
    const bool misses_high = SeqLocStop(feature->location) > covered.to;
    const bool minus = is_minus(SeqLocStrand(feature->location));
    SetSeqLocPartial(copy->location, partial5 || (minus ? misses_high : misses_low),
                     partial3 || (minus ? misses_low : misses_high));
  }
  if (region) {
    auto* data = record_of<CdRegion>(copy->data);
    if (copy->product) cut_product(copy, coding.bases, skipped, protein_length);
    data->frame = *coding.frame;
    map_code_breaks(map, data, options.one_interval);
  } else if (copy->data.choice == SEQFEAT_RNA) {
    const auto* rna = record_of<RnaRef>(copy->data);
    auto* transfer = rna && rna->ext.choice == RNAEXT_TRNA ? record_of<TrnaExt>(rna->ext) : nullptr;
    if (transfer && transfer->anticodon) map.replace(&transfer->anticodon, options.one_interval);
  }
  return copy;
}

SeqLoc* map_one_location(const SeqLoc* part, const SeqAlign* align, const SeqId* target,
                         bool one_interval, Span* covered) {
  const RowMap map(align, SeqLocId(part), target);
  const MappedPart mapped = map.map_one_location(*part, one_interval);
  *covered = mapped.covered;
  SeqLoc* chain = nullptr;
  map.add(mapped, &chain);
  return chain;
}

bool CDS_HAS_STOP_CODON(const SeqFeat* feature, int32_t* protein_length) {
  *protein_length = 0;
  const CdRegion* region = coding_data(feature);
  if (!region || !feature->product || SeqLocLen(feature->location) <= 0) return false;
  const int32_t codons = (SeqLocLen(feature->location) - bases_before_codons(region->frame)) / 3;
  *protein_length = codons;
  const Owned<Bioseq, BioseqUnlock> protein(BioseqLockById(SeqLocId(feature->product)));
  if (!protein) return false;
  *protein_length = protein->length;
  return codons - 1 == protein->length;
}

}  // namespace quorl
