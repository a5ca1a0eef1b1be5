/*
 * Sums up the repeat features and the alignments of a sequence for a map, and separately collects
 * the marks of aligned sites. Repeats are grouped by name. Alignments run through Summaries, which
 * keeps one summary for each pair of group and identifier, widens it with each further row and
 * hands over the sorted list at the end. Group 0 is the assembly in the sequence's history;
 * annotations that qualify are numbered from 1.
 */
#include "record_utils/maps/aligned_summary.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/gather/align_rows.h"
#include "seqaccess/gather/stack_interval.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/map_records.h"

namespace quorl {

namespace {

constexpr int16_t kLabelSize = 20;

void add_repeat(const SeqFeat& feature, const SeqLoc* map, std::vector<RepeatFamily>& families) {
  const uint8_t subtype = FindFeatDefType(&feature);
  MappedSpan place;
  if ((subtype != FEATDEF_REPEAT_REGION && subtype != FEATDEF_REPEAT_UNIT) ||
      !SeqLocOffset(map, feature.location, &place, 0)) {
    return;
  }
  // Holds 19 characters and a terminator. Families are compared by this text without regard to
  // case, so names that differ only further on share a family.
  char name[kLabelSize] = "";
  FeatDefLabel(&feature, name, sizeof name, 1);
  auto family = std::ranges::find_if(families, [&](const RepeatFamily& known) {
    return Qel_StringICmp(known.name.c_str(), name) == 0;
  });
  if (family == families.end()) family = families.insert(family, {name, {}});
  family->places.push_back({place.left, place.right});
}

// Joins what overlaps.
void cover(std::vector<MapStretch>& covered, MapStretch added) {
  // The stretches are sorted and disjoint, so their right ends ascend too and can be searched by
  // halves. With 10-20 and 30-40 known, adding 15-32 absorbs both and leaves 10-40. Ends are
  // inclusive and must share a position to be joined: 21-25 stays apart from 10-20.
  const auto first = std::ranges::lower_bound(covered, added.left, {}, &MapStretch::right);
  auto last = first;
  for (; last != covered.end() && last->left <= added.right; ++last) {
    added.left = std::min(added.left, last->left);
    added.right = std::max(added.right, last->right);
  }
  covered.insert(covered.erase(first, last), added);
}

class Summaries {
 public:
  explicit Summaries(const SeqLoc* map) : map_(map) {}

  void add(int32_t group, const char* annotation, const SeqAlign* aligns) {
    for (const SeqAlign& align : each(aligns)) {
      int32_t raw = 0, number = 0;
      double bits = 0, evalue = 0;
      GetScoreAndEvalue(&align, &raw, &bits, &evalue, &number);
      const Owned<AlignData, FreeAlignData> rows(gather_align_data(map_, &align, 0, true, true));
      for (const AlignData& row : each(rows.get())) {
        AlignedSummary& summary = summary_of(group, annotation, row);
        // A summary starts with score 0 and status 0, so only a positive score is taken. At equal
        // scores the earlier alignment keeps its evalue.
        if (bits > summary.score) {
          summary.score = bits;
          summary.evalue = evalue;
          summary.status = get_alignment_status(bits);
        }
        for (const AlignRange& range : each(row.first_range)) {
          if (range.kind == ALIGNRANGE_GAP || range.kind == ALIGNRANGE_INSERT) continue;
          cover(summary.covered, {range.display.left, range.display.right});
        }
      }
    }
  }

  std::vector<AlignedSummary> sorted() {
    std::ranges::stable_sort(all_, {}, [](const AlignedSummary& one) {
      // Score and right end are negated to sort them downwards: the best score comes first within
      // a group, and at equal scores and left ends the longer stretch.
      return std::tuple(one.group, -one.score, one.extremes.left, -one.extremes.right);
    });
    // Moves the list out, so this is the last call on the object; places_ still holds indices into
    // it.
    return std::move(all_);
  }

 private:
  AlignedSummary& summary_of(int32_t group, const char* annotation, const AlignData& row) {
    const std::string id = single_id_text(*row.id, SEQID_TEXT_REPORT);
    const MapStretch place = {row.extremes.left, row.extremes.right};
    // all_.size() is the index that a new summary is about to get. Indices stay valid while the
    // vector grows, but the reference returned lasts only until the next summary is added.
    const auto [known, is_new] = places_.try_emplace({group, id}, all_.size());
    if (is_new) {
      return all_.emplace_back(
          AlignedSummary{group, annotation ? annotation : "", id, place, {}, 0, 0, 0});
    }
    AlignedSummary& summary = all_[known->second];
    summary.extremes = {std::min(summary.extremes.left, place.left),
                        std::max(summary.extremes.right, place.right)};
    return summary;
  }

  const SeqLoc* map_;
  std::vector<AlignedSummary> all_;
  std::map<std::pair<int32_t, std::string>, size_t> places_;  // by group and identifier
};

}  // namespace

uint8_t get_alignment_status(double score) {
  // A limit belongs to the higher status: 39.9 gives 0, 40 gives 1, 80 gives 3 and 200 gives 4.
  return score < 40 ? 0 : score < 50 ? 1 : score < 80 ? 2 : score < 200 ? 3 : 4;
}

MapSummary collect_repeats_and_align(Bioseq* sequence) {
  MapSummary summary;
  if (!sequence || sequence->length <= 0) return summary;
  const StackInterval map(0, sequence->length - 1, STRAND_PLUS, sequence->id);
  each_feature(sequence->annot,
               [&](const SeqFeat& feature) { add_repeat(feature, map, summary.repeats); });
  Summaries aligned(map);
  int32_t group = 0;
  if (sequence->hist) aligned.add(group, nullptr, sequence->hist->assembly);
  for (const SeqAnnot& annot : each(sequence->annot)) {
    if (!is_annot_for_hist_alignment(&annot)) continue;
    aligned.add(++group, annot_name(&annot), static_cast<const SeqAlign*>(annot.data));
  }
  summary.aligned = aligned.sorted();
  return summary;
}

// The map must not be null. Sequences stay in the order in which they are first met; only the
// marks within each are sorted.
std::vector<MarkedSequence> CollectSegMapSTSAlign(const Bioseq* map, const SeqLoc* stretch,
                                                  int32_t offset) {
  std::vector<MarkedSequence> sequences;
  const auto add = [&](const SeqId& id, const SiteMark& mark) {
    const std::string name = single_id_text(id, SEQID_TEXT_REPORT);
    auto known = std::ranges::find(sequences, name, &MarkedSequence::id);
    if (known == sequences.end()) known = sequences.insert(known, {name, {}});
    known->marks.push_back(mark);
  };
  for (const SeqAnnot& annot : each(map->annot)) {
    constexpr const char* kMark = "SegMap STS Alignment";
    // The user object and its field bear the same name, and the field's integer becomes the kind
    // of each mark from this annotation.
    const UserField* kind =
        find_user_field(find_user_object(annot.desc, ANNOTDESC_USER, kMark), kMark);
    if (annot.type != ANNOT_ALIGN || !kind || kind->choice != USERFIELD_INT) continue;
    for (const SeqAlign& align : each(static_cast<const SeqAlign*>(annot.data))) {
      const Owned<AlignData, FreeAlignData> rows(
          gather_align_data(stretch, &align, offset, false, true));
      for (const AlignData& row : each(rows.get())) {
        add(*row.id, {row.extremes.left, field_number(kind)});
      }
    }
  }
  for (MarkedSequence& sequence : sequences) {
    std::ranges::stable_sort(sequence.marks, {}, &SiteMark::position);
  }
  return sequences;
}

}  // namespace quorl
