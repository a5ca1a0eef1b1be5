#include "flatfile/items.h"

#include <algorithm>
#include <cstdio>
#include <limits>
#include <utility>

#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "runtime/text/text.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/locations/mapped_fuzz.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

const SeqDescr* descriptor_at(const ItemRef& item) {
  return item.item_type == OBJ_SEQDESC
             ? SeqMgrGetDesiredDescriptor(item.entity_id, nullptr, item.item_id, 0, nullptr,
                                          nullptr)
             : nullptr;
}
const SeqFeat* feature_at(const ItemRef& item, FeatureIndexContext* context) {
  if (item.item_type != OBJ_SEQFEAT) return nullptr;
  const SeqFeat* feature =
      SeqMgrGetDesiredFeature(item.entity_id, nullptr, item.item_id, 0, nullptr, context);
  return feature ? feature : joined_feature_at(item.entity_id, item.item_id, context);
}

const BioSource* source_at(const ItemRef& item) {
  const SeqDescr* descriptor = descriptor_at(item);
  if (descriptor && descriptor->choice == DESCR_SOURCE) return record_of<BioSource>(descriptor);
  const SeqFeat* feature = feature_at(item);
  return feature && feature->data.choice == SEQFEAT_BIOSRC ? record_of<BioSource>(feature->data)
                                                           : nullptr;
}

const SeqId* segment_id(const SeqLoc* segment) {
  if (const SeqId* id = SeqLocId(segment)) return id;
  const SeqLoc* first = SeqLocFindNext(segment, nullptr);
  return first ? SeqLocId(first) : nullptr;
}

int32_t segment_end(const SegmentIndexContext& segment) {
  constexpr int64_t kLast = std::numeric_limits<int32_t>::max();
  return static_cast<int32_t>(std::min(int64_t{segment.offset} + segment.to - segment.from, kLast));
}

Bioseq* coding_sequence_of(Bioseq* protein) {
  const SeqFeat* coding_region = SeqMgrGetCDSgivenProduct(protein, nullptr);
  return coding_region ? BioseqFindFromSeqLoc(coding_region->location) : nullptr;
}

std::vector<FeatureIndexContext> features_near(Bioseq* sequence, const SeqLoc* stretch,
                                               uint8_t type) {
  if (!stretch) return features_on(sequence, type).list();
  std::vector<FeatureIndexContext> found;
  bool types[UINT8_MAX + 1] = {};
  types[type] = true;
  const auto keep = [](SeqFeat*, FeatureIndexContext* at) {
    static_cast<std::vector<FeatureIndexContext>*>(at->user_data)->push_back(*at);
    return true;
  };
  SeqMgrExploreFeatures(sequence, &found, keep, stretch, type ? types : nullptr, nullptr);
  return found;
}

Owned<SeqLoc, SeqLocFree> stretch_of(const Bioseq* sequence, int32_t from, int32_t to) {
  const bool is_all = from <= 0 && to >= last_position(sequence);
  if (is_all || sequence->topology == TOPOLOGY_CIRCULAR) return nullptr;
  return Owned<SeqLoc, SeqLocFree>(
      SeqLocIntNew(from, to, STRAND_PLUS, SeqIdFindBest(sequence->id, 0)));
}

FoundItem<BioSource> source_of(Bioseq* sequence) {
  if (auto source = first_descriptor<BioSource>(sequence, DESCR_SOURCE)) return source;
  FeatureIndexContext context = {};
  const SeqFeat* feature =
      SeqMgrGetNextFeature(sequence, nullptr, SEQFEAT_BIOSRC, FEATDEF_BAD, &context);
  const SeqFeat* coding_region = nullptr;
  if (!feature && sequence->mol == MOL_AA) {
    coding_region = SeqMgrGetCDSgivenProduct(sequence, nullptr);
    if (coding_region) {
      feature = SeqMgrGetOverlappingSource(coding_region->location, &context);
    }
  }
  if (feature && feature->data.value.pointer_value) {
    return {record_of<BioSource>(feature->data), item_of(context)};
  }
  Bioseq* coding = coding_region ? BioseqFindFromSeqLoc(coding_region->location) : nullptr;
  return coding ? first_descriptor<BioSource>(coding, DESCR_SOURCE) : FoundItem<BioSource>();
}

ItemRef item_of(const Bioseq* sequence) {
  return {sequence->index.entity_id, OBJ_BIOSEQ, sequence->index.item_id};
}

void turn_partial_ends(SeqLoc* mapped, const SeqLoc* location, const SeqLoc* stretch) {
  bool partial5 = false, partial3 = false;
  CheckSeqLocForPartial(location, &partial5, &partial3);
  // The location may name the parts that the sequence of the stretch is built from.
  Bioseq* sequence = BioseqFindFromSeqLoc(stretch);
  const auto is_cut_off = [&](OffsetEnd end) {
    const int32_t position = GetOffsetInBioseq(location, sequence, end);
    return position < 0 || CheckOffsetInLoc(stretch, position, sequence, nullptr) < 0;
  };
  partial5 |= is_cut_off(OFFSET_BIO_START);
  partial3 |= is_cut_off(OFFSET_BIO_STOP);
  // What lies on both strands begins at the left, from wherever it is seen.
  const uint8_t strand = SeqLocStrand(location);
  if (strand == STRAND_BOTH || strand == STRAND_BOTH_REV) std::swap(partial5, partial3);
  const SeqLoc *first = nullptr, *last = nullptr;
  for (SeqLoc& part : parts_of(mapped)) {
    if (!first) first = &part;
    last = &part;
    if (part.choice == SEQLOC_PNT) {
      IntFuzz* fuzz = record_of<SeqPnt>(&part)->fuzz;
      if (fuzz && fuzz->choice == FUZZ_LIM) fuzz->a = turned_limit(fuzz->a);
    } else if (part.choice == SEQLOC_INT) {
      for (IntFuzz** fuzz :
           {&record_of<SeqInt>(&part)->if_from, &record_of<SeqInt>(&part)->if_to}) {
        if (*fuzz && (*fuzz)->choice == FUZZ_LIM) *fuzz = IntFuzzFree(*fuzz);
      }
    }
  }
  if (!first || mapped->choice == SEQLOC_PNT) return;
  SetSeqLocPartial(mapped, partial5 && first->choice == SEQLOC_INT,
                   partial3 && last->choice == SEQLOC_INT);
}

Owned<SeqLoc, SeqLocFree> in_shown_stretch(const FFJob& job, const SeqLoc* location) {
  const Owned<SeqId, SeqIdSetFree> dummy(SeqIdParse("lcl|dummy"));
  Owned<SeqLoc, SeqLocFree> mapped(
      SeqLocReMapEx(dummy.get(), job.location.get(), location, 0, false, job.master_style));
  if (!mapped) return nullptr;
  if (SeqLocStrand(job.location.get()) == STRAND_MINUS) {
    turn_partial_ends(mapped.get(), location, job.location.get());
  }
  A2VQSeqLocReplaceID(mapped.get(), job.location.get());
  return mapped;
}

int32_t frame_in_stretch(int32_t frame, const SeqLoc* coding_region, const SeqLoc* stretch) {
  Bioseq* sequence = BioseqFindFromSeqLoc(stretch);
  // The bases of a part before its first one in the stretch; all when there is none.
  const auto hidden_in = [&](const SeqLoc& part) {
    int64_t hidden = SeqLocLen(&part);
    const int64_t start = GetOffsetInBioseq(&part, sequence, OFFSET_BIO_START);
    const int64_t stop = GetOffsetInBioseq(&part, sequence, OFFSET_BIO_STOP);
    if (start < 0 || stop < 0) return hidden;
    for (const SeqLoc& shown : parts_of(stretch)) {
      const int64_t from = SeqLocStart(&shown), to = SeqLocStop(&shown);
      if (std::max(start, stop) < from || std::min(start, stop) > to) continue;
      const int64_t before = start <= stop ? from - start : start - to;
      hidden = std::min(hidden, std::max<int64_t>(before, 0));
    }
    return hidden;
  };
  int64_t hidden = 0;
  for (const SeqLoc& part : parts_of(coding_region)) {
    const int64_t here = hidden_in(part);
    hidden += here;
    if (here < SeqLocLen(&part)) break;
  }
  return int32_t(((frame - 1 - hidden) % 3 + 3) % 3) + 1;
}

bool lies_in_shown_stretch(const FFWork& work, const SeqLoc* location) {
  const SeqLoc* shown = work.location();
  if (!shown || SeqLocCompare(location, shown) != SEQLOC_COMP_NONE) return true;
  const Owned<SeqLoc, SeqLocFree> merged(location_on_whole(work.bioseq, location));
  return merged && in_shown_stretch(work.job, merged.get());
}

Owned<SeqLoc, SeqLocFree> whole_stretch(const FFJob& job, const Bioseq* sequence) {
  const int32_t last = job.location ? SeqLocLen(job.location.get()) - 1 : last_position(sequence);
  const Owned<SeqId, SeqIdFree> id(SeqIdStripLocus(SeqIdDup(SeqIdFindBest(sequence->id, 0))));
  return Owned<SeqLoc, SeqLocFree>(SeqLocIntNew(0, std::max(last, 0), STRAND_PLUS, id.get()));
}

void keep_on_sequence(SeqLoc* location, const Bioseq* sequence) {
  const int32_t last = std::max(last_position(sequence), 0);
  for (SeqLoc& part : parts_of(location)) {
    if (part.choice != SEQLOC_INT) continue;
    auto& interval = *record_of<SeqInt>(&part);
    if (!SeqIdIn(interval.id, sequence->id)) continue;
    interval.from = std::clamp(interval.from, 0, last);
    interval.to = std::clamp(interval.to, 0, last);
  }
}

bool covers_all(const SeqLoc* location, const Bioseq* sequence) {
  if (location->choice == SEQLOC_WHOLE) return true;
  return location->choice == SEQLOC_INT && SeqLocStart(location) == 0 &&
         SeqLocStop(location) == last_position(sequence);
}

bool LookForFuzz(const SeqLoc* location) {
  const auto is_uncertain = [](const IntFuzz* fuzz) {
    return fuzz && !(fuzz->choice == FUZZ_LIM && fuzz->a == LIM_UNK);
  };
  for (const SeqLoc& part : parts_of(location)) {
    if (!part.data.pointer_value) continue;
    if (part.choice == SEQLOC_INT) {
      const auto& interval = *record_of<SeqInt>(&part);
      if (is_uncertain(interval.if_from) || is_uncertain(interval.if_to)) return true;
    } else if (part.choice == SEQLOC_PNT && is_uncertain(record_of<SeqPnt>(&part)->fuzz)) {
      return true;
    } else if (part.choice == SEQLOC_PACKED_PNT &&
               is_uncertain(record_of<PackSeqPnt>(&part)->fuzz)) {
      return true;
    }
  }
  return false;
}

bool is_type(const UserObject& object, const char* type) {
  return object.type && Qel_StringICmp(object.type->str, type) == 0;
}

std::string_view label_of(const UserField& field) {
  return view(field.label ? field.label->str : nullptr);
}

bool has_label(const UserField& field, const char* label) {
  return field.label && Qel_StringICmp(field.label->str, label) == 0;
}

std::string_view text_of(const UserField& field) {
  return field.choice == USERFIELD_STR ? view(static_cast<char*>(field.data.pointer_value))
                                       : std::string_view();
}

const UserField* fields_of(const UserField* list) {
  return list && list->choice == USERFIELD_FIELDS
             ? static_cast<const UserField*>(list->data.pointer_value)
             : nullptr;
}

std::string_view field_text(const UserObject& object, const char* label) {
  std::string_view text;
  for (const UserField& field : each(object.data)) {
    if (field.choice == USERFIELD_STR && has_label(field, label)) text = text_of(field);
  }
  return text;
}

const SeqId* source_id(const SeqId* ids) {
  static constexpr uint8_t kRanks[kSeqIdKinds] = {33, 20, 15, 16, 30, 10, 10, 10, 10, 15, 18,
                                                  20, 31, 10, 10, 12, 10, 10, 10, 10, 10};
  return SeqIdSelect(ids, kRanks, kSeqIdKinds);
}

bool has_id_of(const Bioseq* sequence, std::initializer_list<uint8_t> choices) {
  for (const SeqId& id : each(sequence->id)) {
    if (std::find(choices.begin(), choices.end(), id.choice) != choices.end()) return true;
  }
  return false;
}

std::string number_text(const ObjectId* id) {
  if (!id) return "";
  return Qel_StringDoesHaveText(id->str) ? std::string(id->str) : std::to_string(id->id);
}

std::string DateToFF(const Date* date, bool for_submission) {
  static constexpr const char* kMonths[] = {"JAN", "FEB", "MAR", "APR", "MAY", "JUN",
                                            "JUL", "AUG", "SEP", "OCT", "NOV", "DEC"};
  if (!date) return "";
  if (date->kind != DATE_STD) return std::string(view(date->str));
  const bool has_month = date->month >= 1 && date->month <= 12;
  const bool has_day = date->day >= 1 && date->day <= 31;
  const char* month = has_month ? kMonths[date->month - 1] : for_submission ? "??" : kMonths[0];
  char day[8] = "??";
  if (has_day || !for_submission) std::snprintf(day, sizeof day, "%02d", has_day ? date->day : 1);
  return std::string(day) + "-" + month + "-" + std::to_string(date->year + 1900);
}

std::string asn2vq_PrintDate(const Date* date) {
  if (!date) return "";
  std::string text(128 + Qel_StringLen(date->str), '\0');
  if (!DatePrint(date, text.data(), text.size())) return "";
  text.resize(Qel_StringLen(text.c_str()));
  if (Qel_StringICmp(text.c_str(), "Not given") == 0) return "";
  if (text.ends_with('\n')) {
    text.pop_back();
    if (text.ends_with('.')) text.pop_back();
  }
  return text;
}

}  // namespace quorl
