#include "record_utils/domain_features.h"

#include <algorithm>
#include <string_view>

#include "align/alignment_access.h"
#include "objects/alignment.h"
#include "objects/annotation.h"
#include "objects/content_visitors.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/general.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/sequence.h"
#include "objects/visitors.h"
#include "objmgr/bioseq_lock.h"
#include "objmgr/registry.h"
#include "runtime/lists/value_node.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/features/index.h"
#include "seqaccess/gather/delete_marked.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/align_scores.h"
#include "seqaccess/records/bioseq_access.h"
#include "seqaccess/records/feature_tables.h"

namespace quorl {
namespace {

constexpr char kCollection[] = "PELMAX";
constexpr char kObjectType[] = "pelmaxScoreData";

bool is_equal(const char* a, const char* b) { return Qel_StringICmp(a, b) == 0; }

// What stands before the separator, which is taken away, too, with the blank that follows it.
std::string take_until(char separator, std::string_view* title) {
  const size_t end = std::min(title->find(separator), title->size());
  const std::string part(title->substr(0, end));
  title->remove_prefix(std::min(end + 1, title->size()));
  if (title->starts_with(' ')) title->remove_prefix(1);
  return part;
}

// Each collection writes its titles in its own way.
void read_title(std::string_view collection, std::string_view title, PelmaxHit* hit) {
  if (collection == "Pfam") {
    hit->short_name = take_until(',', &title);
    hit->definition = take_until('.', &title);
  } else if (collection == "Vaviz") {
    const bool is_named = hit->accession.starts_with("vaviz0");
    hit->short_name = is_named ? take_until(',', &title) : hit->accession;
    hit->definition = take_until(';', &title);
  } else if (collection == "Load") {
    hit->short_name = take_until(',', &title);
    hit->definition = take_until(',', &title);
  } else if (collection == kCollection) {
    hit->accession = take_until(',', &title);
    hit->short_name = take_until(',', &title);
    hit->definition = take_until(';', &title);
  } else {
    hit->short_name = hit->accession;
    hit->definition = title;
  }
}

void describe(const SeqId* profile, PelmaxHit* hit) {
  const Owned<Bioseq, BioseqUnlock> subject(BioseqLockById(profile));
  if (!subject || !subject->id || subject->id->choice != SEQID_GENERAL) return;
  const auto* tag = record_of<Dbtag>(subject->id);
  if (tag->tag && tag->tag->str) hit->accession = tag->tag->str;
  const char* title = BioseqGetTitle(subject.get());
  read_title(tag->db ? tag->db : "", title ? title : "", hit);
}

// Null for a feature that is no domain.
const UserObject* domain_scores(const SeqFeat& feature) {
  const UserObject* object = feature.ext;
  return object && object->type && is_equal(object->type->str, kObjectType) ? object : nullptr;
}

void add_scores(const PelmaxHit& hit, SeqFeat* feature) {
  UserObject* object = GetPelmaxUserObject(feature);
  const auto add = [object](const char* label, const char* text, int32_t integer, double real) {
    AddFieldToPelmaxUserObject(object, label, text, integer, real);
  };
  add("definition", hit.definition.c_str(), 0, 0);
  add("short_name", hit.short_name.c_str(), 0, 0);
  add("score", nullptr, hit.score, 0);
  add("evalue", nullptr, 0, hit.evalue);
  add("bit_score", nullptr, 0, hit.bit_score);
}

void add_domain(const PelmaxHit& hit, const SeqId* sequence, SeqAnnot* annotation) {
  const bool is_defined = Qel_StringDoesHaveText(hit.definition.c_str());
  const Owned<SeqLoc, SeqLocFree> place(
      SeqLocIntNew(hit.start, hit.stop, STRAND_UNKNOWN, sequence));
  SeqFeat* feature = CreateNewFeatureOnSeqAnnot(annotation, SEQFEAT_REGION, place.get());
  feature->data.value.pointer_value =
      Qel_StringSave(is_defined ? hit.definition.c_str() : "undefined PELMAX");
  add_scores(hit, feature);
  if (Qel_StringDoesHaveText(hit.short_name.c_str()) &&
      !is_equal(hit.short_name.c_str(), hit.definition.c_str())) {
    feature->comment = Qel_StringSave(hit.short_name.c_str());
  }
  if (Qel_StringDoesHaveText(hit.accession.c_str())) {
    Dbtag* tag = DbtagNew();
    tag->db = Qel_StringSave(kCollection);
    tag->tag = new_text_id(hit.accession.c_str());
    ValNodeAddPointer(&feature->dbxref, 0, tag);
  }
}

// A domain as the index knows it.
struct PlacedDomain {
  SeqFeat* feature;
  FeatureIndexContext place;
};

bool same_place(const FeatureIndexContext& a, const FeatureIndexContext& b) {
  const bool strands_agree =
      a.strand == b.strand || a.strand == STRAND_UNKNOWN || b.strand == STRAND_UNKNOWN;
  return a.left == b.left && a.right == b.right && strands_agree &&
         std::equal(a.intervals, a.intervals + 2 * a.interval_count, b.intervals,
                    b.intervals + 2 * b.interval_count);
}

bool same_domain(const ValNode* a, const ValNode* b) {
  if (!a || !b) return a == b;
  return DbtagMatch(static_cast<const Dbtag*>(a->data.pointer_value),
                    static_cast<const Dbtag*>(b->data.pointer_value));
}

void mark_duplicates(Bioseq* sequence, void*) {
  PlacedDomain last = {};
  PlacedDomain domain = {};
  while ((domain.feature = GetNextPELMAXFeature(sequence, domain.feature, &domain.place))) {
    if (last.feature && same_place(last.place, domain.place) &&
        same_domain(last.feature->dbxref, domain.feature->dbxref)) {
      const bool later_is_better =
          GetPelmaxUserObjectScore(domain.feature) > GetPelmaxUserObjectScore(last.feature);
      (later_is_better ? last : domain).feature->index.delete_mark = true;
      if (!later_is_better) continue;
    }
    last = domain;
  }
}

void delete_marked(SeqEntry* entry) {
  DeleteMarkedObjects(ObjMgrGetEntityIDForChoice(entry), 0, nullptr);
}

}  // namespace

std::vector<PelmaxHit> RPSBgetPelmaxHits(const SeqAlign* alignments) {
  std::vector<PelmaxHit> hits;
  for (const SeqAlign& alignment : each(alignments)) {
    PelmaxHit& hit = hits.emplace_back();
    hit.start = SeqAlignStart(&alignment, 0);
    hit.stop = SeqAlignStop(&alignment, 0);
    int32_t number = 0;
    GetScoreAndEvalue(&alignment, &hit.score, &hit.bit_score, &hit.evalue, &number);
    describe(TxGetSubjectIdFromSeqAlign(&alignment), &hit);
  }
  return hits;
}

void AnnotateRegionsFromPELMAX(Bioseq* sequence, const SeqAlign* alignments, double evalue) {
  const SeqId* id = SeqIdFindBest(sequence->id, 0);
  Owned<SeqAnnot, SeqAnnotFree> annotation(SeqAnnotNew());
  annotation->type = ANNOT_FTABLE;
  for (const PelmaxHit& hit : RPSBgetPelmaxHits(alignments)) {
    if (hit.evalue <= evalue) add_domain(hit, id, annotation.get());
  }
  if (!annotation->data) return;
  if (Date* today = DateCurr()) {
    SeqDescrAddPointer(&annotation->desc, ANNOTDESC_CREATE_DATE, today);
  }
  SeqAnnot** last = &sequence->annot;
  while (*last) last = &(*last)->next;
  *last = annotation.release();
}

SeqFeat* CreateNewFeatureOnSeqAnnot(SeqAnnot* annotation, uint8_t kind, const SeqLoc* location) {
  SeqFeat* feature = SeqFeatNew();
  feature->data.choice = kind;
  feature->location = SeqLocCopy(location);
  append_to_table(&annotation, feature);
  return feature;
}

UserObject* CreatePelmaxUserObject() {
  UserObject* object = UserObjectNew();
  object->type = new_text_id(kObjectType);
  return object;
}

void AddFieldToPelmaxUserObject(UserObject* object, const char* label, const char* text,
                                int32_t integer, double real) {
  if (!object || Qel_StringHasNoText(label)) return;
  UserField** end = &object->data;
  for (; *end; end = &(*end)->next) {
    if ((*end)->label && is_equal((*end)->label->str, label)) return;
  }
  UserField* field = *end = UserFieldNew();
  field->label = new_text_id(label);
  if (Qel_StringDoesHaveText(text)) {
    field->choice = USERFIELD_STR;
    field->data.pointer_value = Qel_StringSave(text);
  } else if (integer != 0) {
    field->choice = USERFIELD_INT;
    field->data.int_value = integer;
  } else {
    field->choice = USERFIELD_REAL;
    field->data.real_value = real;
  }
}

UserObject* GetPelmaxUserObject(SeqFeat* feature) {
  if (!feature) return nullptr;
  if (!feature->ext) feature->ext = CreatePelmaxUserObject();
  return domain_scores(*feature) ? feature->ext : nullptr;
}

int32_t GetPelmaxUserObjectScore(const SeqFeat* feature) {
  const UserObject* object = feature ? domain_scores(*feature) : nullptr;
  if (!object) return 0;
  for (const UserField& field : each(object->data)) {
    if (!field.label || !is_equal(field.label->str, "score")) continue;
    return field.choice == USERFIELD_INT ? std::max(field.data.int_value, 1) : 1;
  }
  return 1;
}

SeqFeat* GetNextPELMAXFeature(Bioseq* sequence, const SeqFeat* previous,
                              FeatureIndexContext* context) {
  SeqFeat* feature = SeqMgrGetNextFeature(sequence, previous, SEQFEAT_REGION, 0, context);
  while (feature && !domain_scores(*feature)) {
    feature = SeqMgrGetNextFeature(sequence, feature, SEQFEAT_REGION, 0, context);
  }
  return feature;
}

void RemoveDuplicatePELMAXs(SeqEntry* entry) {
  SeqMgrIndexFeatures(ObjMgrGetEntityIDForChoice(entry), nullptr);
  VisitBioseqsInSep(entry, nullptr, mark_duplicates);
  delete_marked(entry);
}

void FreePELMAXRegions(SeqEntry* entry) {
  each_feature_in(entry, [](SeqFeat& feature) {
    if (domain_scores(feature)) feature.index.delete_mark = true;
  });
  delete_marked(entry);
}

void FreePELMAXAligns(SeqEntry* entry) {
  const auto mark = [](SeqAlign* alignment, void*) {
    const auto look_at = [](SeqId* id, void* found) {
      if (id->choice != SEQID_GENERAL) return;
      const auto* tag = static_cast<const Dbtag*>(id->data.pointer_value);
      if (Qel_StringCmp(tag->db, kCollection) == 0) *static_cast<bool*>(found) = true;
    };
    bool found = false;
    VisitSeqIdsInSeqAlign(alignment, &found, look_at);
    if (found) alignment->index.delete_mark = true;
  };
  VisitAlignmentsInSep(entry, nullptr, mark);
  delete_marked(entry);
}

}  // namespace quorl
