/*
 * Works out which text lines the features of a sequence take in its paragraphs, and writes such
 * lines with amino acids. ZENTIK_PopParaGFeaturesEx sends the indexed features through Lines,
 * which adds an entry to the paragraphs a feature reaches, and then numbers the text lines anew.
 * OVR_DispFeaturesForPGP later looks these entries up in the index again, so the index must not
 * change in between. Both replace a part by its segmented parent, because the entries refer to the
 * parent's index.
 */
#include "align/viewer/feature_lines.h"

#include <algorithm>
#include <cstring>

#include "align/row_letters.h"
#include "align/viewer/paragraphs.h"
#include "objects/annotation.h"
#include "objects/features/feature_definitions.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_lock.h"
#include "runtime/byte_store.h"
#include "runtime/errors/messages.h"
#include "seqaccess/features/index.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/coding_data.h"
#include "seqaccess/residues/translate.h"

namespace quorl {

namespace {

// The features of parts are those of their segmented sequence.
struct IndexedSequence {
  Bioseq* sequence;
  int32_t offset = 0;  // of the part in it
};
// The offset is added to reach positions in the parent and subtracted from those that the index
// gives. A sequence without a parent stands for itself, with offset 0.
IndexedSequence indexed_sequence(Bioseq* sequence) {
  SegmentIndexContext segment;
  Bioseq* parent = SeqMgrGetParentOfPart(sequence, &segment);
  return parent ? IndexedSequence{parent, segment.offset} : IndexedSequence{sequence};
}

// A feature on the sequence's own positions.
struct PlacedFeature {
  Span extent;                  // begins below 0 when it goes around the origin of a circle
  std::vector<Span> intervals;  // in the order of the feature
};

// For a part at offset 1000 with 400 letters, a feature at 1200 to 1500 gets the extent 200 to
// 399: it is moved to 200 to 500 and then cut at the last letter. A beginning below 0 is cut only
// when the sequence is not circular.
PlacedFeature ZENTIK_ConvertFeatContext(const FeatureIndexContext& context, int32_t offset,
                                        const Bioseq& sequence) {
  PlacedFeature feature{{context.left - offset, context.right - offset}, {}};
  feature.extent.to = std::min(feature.extent.to, sequence.length - 1);
  if (sequence.topology != TOPOLOGY_CIRCULAR) {
    feature.extent.from = std::max(feature.extent.from, 0);
  }
  for (int32_t i = 0; i < context.interval_count; ++i) {
    // An interval may have its higher end first, so the ends are put in order. Intervals are moved
    // but, unlike the extent, not cut.
    const auto [from, to] = std::minmax(context.intervals[2 * i], context.intervals[2 * i + 1]);
    feature.intervals.push_back({from - offset, to - offset});
  }
  return feature;
}

// Not so for what an intron covers.
bool reaches(const std::vector<Span>& intervals, const Span& letters) {
  return std::ranges::any_of(intervals, [&](const Span& interval) {
    return interval.from <= letters.to && interval.to >= letters.from;
  });
}

// Does a coding region have room for amino acids there? On the minus strand an only intron has it,
// too.
bool ZENTIK_IsTranslationNeeded(const FeatureIndexContext& region,
                                const std::vector<Span>& intervals, const Span& letters) {
  // The caller has already checked the letters against the extent, so with two intervals on the
  // minus strand even a paragraph that lies wholly in the intron counts.
  return (region.strand == STRAND_MINUS && intervals.size() == 2) || reaches(intervals, letters);
}

Span letters_in(const ParaG& paragraph) {
  return paragraph.run_list.empty() ? Span{paragraph.first_letter, paragraph.last_letter}
                                    : ZENTIK_ComputeBspCoordRangeinPGP(paragraph);
}

// Places one feature after the other, by their beginnings.
class Lines {
 public:
  Lines(const FeatureLines& settings, int32_t offset, const Bioseq& sequence,
        std::vector<ParaG>* paragraphs)
      : settings_(settings), offset_(offset), sequence_(sequence) {
    // Paragraphs without residues are left out, as no feature can lie in them. Pointers to the
    // others are kept, so the vector must not be resized while this object is in use.
    for (ParaG& paragraph : *paragraphs) {
      const Span letters = letters_in(paragraph);
      if (!letters.empty()) places_.push_back({letters, &paragraph});
    }
    // The loops over the places stop by comparing positions, which works only in ascending order,
    // whatever the order of the paragraphs.
    std::ranges::stable_sort(places_, {}, [](const Place& place) { return place.letters.from; });
  }

  // Must get the features in ascending order of their beginnings: first_ only moves forward, and
  // line_ends_ remembers just the last end on each line.
  void ZENTIK_ParaGFTableFeatures(const FeatureIndexContext& feature) {
    const bool says_nothing = (feature.annot && feature.annot->desc) ||
                              feature.feature_type == SEQFEAT_PUB ||
                              feature.feature_type == SEQFEAT_BIOSRC;
    if (says_nothing) return;
    auto [extent, intervals] = ZENTIK_ConvertFeatContext(feature, offset_, sequence_);
    if (feature.subtype == FEATDEF_HET && !intervals.empty()) extent.to = intervals.back().to;
    // A feature that goes around the origin is treated as covering the whole circle.
    if (extent.from < 0) extent = {0, sequence_.length - 1};
    const int16_t needed = feature.feature_type == SEQFEAT_CDREGION ? 2 : 1;
    int16_t shared_line = 0, lines = 0;  // of the first paragraph, and the others have as many
    // No later feature begins in what lies before this one.
    while (first_ < places_.size() && places_[first_].letters.to < extent.from) ++first_;
    for (size_t i = first_; i < places_.size() && places_[i].letters.from <= extent.to; ++i) {
      const Span& letters = places_[i].letters;
      ParaG& paragraph = *places_[i].paragraph;
      // Places are sorted by their beginnings, not their ends. With places 0 to 99 and 10 to 20, a
      // feature from 50 on stops first_ at the first place, and the second must be passed over
      // here.
      if (letters.to < extent.from) continue;
      int16_t line;
      if (settings_.own_lines) {
        const bool translated =
            needed == 2 && ZENTIK_IsTranslationNeeded(feature, intervals, letters);
        line = own_line(feature, extent, translated, &paragraph);
      } else {
        if (shared_line == 0) {
          shared_line = free_line(extent, needed);
          lines = std::max(paragraph.feature_lines, int16_t(shared_line + needed - 1));
        }
        line = shared_line;
        paragraph.translation_lines += needed == 2;
        paragraph.feature_lines = std::max(paragraph.feature_lines, lines);
      }
      paragraph.feature_list.push_back({feature.item_id, feature.position, line});
    }
  }

 private:
  struct Place {
    Span letters;
    ParaG* paragraph;
  };

  int16_t own_line(const FeatureIndexContext& feature, const Span& extent, bool translated,
                   ParaG* paragraph) const {
    paragraph->translation_lines += translated;
    if (!settings_.shown) return paragraph->feature_lines;
    if (extent.from <= paragraph->feature_right) {
      paragraph->feature_lines += translated ? 2 : 1;
    } else {
      paragraph->feature_lines += feature.feature_type == SEQFEAT_CDREGION;
    }
    paragraph->feature_right = extent.to;
    if (settings_.with_labels && feature.label) {
      paragraph->feature_right += int32_t(std::strlen(feature.label));
    }
    return int16_t(paragraph->feature_lines - translated);
  }

  // The first of as many lines as it needs that are free from its beginning on.
  int16_t free_line(const Span& extent, int16_t needed) {
    // A line that is still taken moves the start behind it, and the end of the search moves along.
    // With ends 500, 80 and 90, a feature from 100 on that needs two lines gets the second and
    // third, and the result is 2. Lines beyond the list are free.
    size_t line = 0;
    for (size_t i = 0; i < line + size_t(needed); ++i) {
      if (i < line_ends_.size() && line_ends_[i] >= extent.from) line = i + 1;
    }
    line_ends_.resize(std::max(line_ends_.size(), line + size_t(needed)), kNone);
    std::fill_n(line_ends_.begin() + ptrdiff_t(line), needed, extent.to);
    return int16_t(line + 1);
  }

  const FeatureLines& settings_;
  const int32_t offset_;
  const Bioseq& sequence_;
  std::vector<Place> places_;       // the paragraphs with letters, by these
  size_t first_ = 0;                // of those that features can still lie in
  std::vector<int32_t> line_ends_;  // of the last feature on each line
};

// Amino acids first..last of a coding region, or fewer at the end of its protein.
std::string amino_acids(const SeqFeat* region, int32_t first, int32_t last) {
  // A region that names a product is read from that sequence, and translated only if it names
  // none. If the product cannot be had, the result is empty and no translation is tried.
  const SeqId* id = region->product ? SeqLocId(region->product) : nullptr;
  if (id) {
    const Owned<Bioseq, BioseqUnlock> product(BioseqLockById(id));
    if (!product || first >= product->length) return "";
    return read_letters(product.get(), first, std::min(last, product->length - 1), STRAND_PLUS);
  }
  const Owned<ByteStore, Qel_BSFree> translated(ProteinFromCdRegion(region, true));
  // Checked before substr, which throws for a start beyond the end but cuts a count that is too
  // large.
  if (!translated || size_t(first) >= translated->content.size()) return "";
  const std::string all(translated->content.begin(), translated->content.end());
  return all.substr(size_t(first), size_t(last - first) + 1);
}

// Letters for the positions of a paragraph: each codon's amino acid at its second base.
void OVR_WWW_get_CDS_plus(const SeqFeat* region, const std::vector<Span>& intervals,
                          const std::vector<int32_t>& positions, std::string* line) {
  struct Codon {
    int32_t number;  // in the region
    size_t column;   // of its second base
  };
  std::vector<Codon> codons;
  // Bases in front of the first codon get negative numbers. With one such base and an interval
  // from 100 on, position 102 is base -1 + 2 = 1, the middle of codon 0.
  int64_t before = -bases_before_codons(coding_data(region)->frame);  // bases in front
  for (const Span& interval : intervals) {
    for (size_t column = 0; column < positions.size(); ++column) {
      if (!interval.holds(positions[column])) continue;
      const int64_t base = before + positions[column] - interval.from;
      const bool has_letter = base >= 0 && base < INT32_MAX && base % 3 == 1;
      if (has_letter) codons.push_back({int32_t(base / 3), column});
    }
    // Counting goes on across introns, so a codon may be split. After an interval of 100 to 106
    // with no bases in front, the next interval begins with base 7, the middle of codon 2.
    before += int64_t{interval.to} - interval.from + 1;
  }
  if (codons.empty()) return;
  // The lowest and highest codon are found first, so that the protein is read once for the whole
  // paragraph.
  const auto [first, last] = std::ranges::minmax(codons, {}, &Codon::number);
  const std::string letters = amino_acids(region, first.number, last.number);
  for (const auto& [number, column] : codons) {
    const auto place = size_t(number - first.number);
    // The line has one more place for every ten columns, so column 25 goes to place 27. A codon
    // beyond the end of the protein keeps its dot.
    if (place < letters.size()) (*line)[column + column / 10] = letters[place];
  }
}

}  // namespace

// An entity that is already indexed keeps its index, and record and flip then have no effect. A
// record is indexed under entity 0, so callers must go on with the number returned.
uint16_t ZENTIK_CreateOneFeatureIndex(uint16_t entity, const void* record, bool flip) {
  if (SeqMgrFeaturesAreIndexed(entity)) return entity;
  const uint16_t indexed = SeqMgrIndexFeaturesEx(record ? 0 : entity, record, flip, nullptr);
  if (!indexed) Qel_Message(kMessageAlert, "SeqMgrIndexFeaturesEx failed.");
  return indexed;
}

// For the range 0 to 149 and 60 letters this gives 0 to 59, 60 to 119 and 120 to 149. No letters
// per paragraph means an empty list, not an endless loop. feature_right begins at the last letter,
// so that the first feature in a paragraph always opens a line in own_line.
std::vector<ParaG> ZENTIK_CreateParaGList(int32_t letters, const Span& range, int16_t lines) {
  std::vector<ParaG> paragraphs;
  for (int32_t start = range.from; start <= range.to && letters > 0; start += letters) {
    const int32_t number = int32_t(paragraphs.size()) + 1;
    const int32_t last = std::min(start + letters - 1, range.to);
    paragraphs.push_back({.first_letter = start,
                          .last_letter = last,
                          .number = number,
                          .first_line = (number - 1) * lines,
                          .line_count = lines,
                          .base_lines = lines,
                          .feature_right = last});
  }
  return paragraphs;
}

// Entries and counts are added to what the paragraphs hold, so a list that has been through here
// must not be passed again. The range is in the sequence's own positions and is moved to the
// parent's for the search.
int32_t ZENTIK_PopParaGFeaturesEx(Bioseq* sequence, const Span& range, const FeatureLines& settings,
                                  std::vector<ParaG>* paragraphs) {
  const IndexedSequence indexed = indexed_sequence(sequence);
  Lines lines(settings, indexed.offset, *sequence, paragraphs);
  const Owned<SeqLoc, SeqLocFree> location(SeqLocIntNew(
      range.from + indexed.offset, range.to + indexed.offset, STRAND_PLUS, indexed.sequence->id));
  SeqMgrExploreFeatures(
      indexed.sequence, &lines,
      [](SeqFeat*, FeatureIndexContext* context) {
        static_cast<Lines*>(context->user_data)->ZENTIK_ParaGFTableFeatures(*context);
        return true;
      },
      location.get(), nullptr, settings.subtypes);
  // Features may have made paragraphs longer, so each one now begins where the lines of those
  // before it end.
  int32_t total = 0;
  for (ParaG& paragraph : *paragraphs) {
    paragraph.first_line = total;
    paragraph.line_count = paragraph.base_lines + (settings.shown ? paragraph.feature_lines : 0);
    total += paragraph.line_count;
  }
  return total;
}

std::string OVR_DispFeaturesForPGP(const ParaG& paragraph, Bioseq* sequence, size_t indent) {
  const IndexedSequence indexed = indexed_sequence(sequence);
  std::vector<int32_t> positions = positions_of(paragraph);
  if (paragraph.run_list.empty()) {
    for (int32_t i = paragraph.first_letter; i <= paragraph.last_letter; ++i) {
      positions.push_back(i);
    }
  }
  const Span letters = letters_in(paragraph);
  std::string text;
  for (const FeatureOnLine& shown : paragraph.feature_list) {
    FeatureIndexContext context;
    const SeqFeat* feature = SeqMgrGetDesiredFeature(0, indexed.sequence, shown.item_id,
                                                     shown.position, nullptr, &context);
    if (!feature) continue;
    const std::vector<Span> intervals =
        ZENTIK_ConvertFeatContext(context, indexed.offset, *sequence).intervals;
    // Entries follow the extent, which includes introns. A paragraph that holds nothing but intron
    // gets no line here.
    if (!reaches(intervals, letters)) continue;
    std::string line(positions.size() + positions.size() / 10, '.');
    // coding_data is null for other features, and OVR_WWW_get_CDS_plus relies on it. For the minus
    // strand the line stays all dots.
    if (coding_data(feature) && context.strand != STRAND_MINUS) {
      OVR_WWW_get_CDS_plus(feature, intervals, positions, &line);
    }
    text += "\n" + std::string(indent, ' ') + line;
  }
  return text;
}

}  // namespace quorl
