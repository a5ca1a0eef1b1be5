/*
 * Writes and reads the user descriptors by which an annotation tells where its alignments come
 * from. Writing appends two marks, one that makes the alignments a history to be shown and one
 * that carries the number of the search. Reading goes through the descriptors in list order and
 * returns at the first mark that yields an integer value; failing that, it falls back on the label
 * of a history mark.
 */
#include "search_api/report/display/annotation_marks.h"

#include "objects/annotation.h"
#include "objects/descriptor.h"
#include "objects/general.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

constexpr char kHistory[] = "Hist Seqalign";
constexpr char kSearch[] = "Quorl Type";

// A descriptor with one field; its value is for the caller to set.
UserField* add_mark(SeqAnnot* annot, const char* type, const char* label) {
  UserObject* object = UserObjectNew();
  object->type = new_text_id(type);
  object->data = UserFieldNew();
  object->data->label = new_text_id(label);
  SeqDescrAddPointer(&annot->desc, ANNOTDESC_USER, object);
  return object->data;
}

}  // namespace

void AddAlignInfoToSeqAnnot(SeqAnnot* annot, uint8_t search_type, const char* label) {
  if (!annot || annot->type != ANNOT_ALIGN) return;
  UserField* history = add_mark(annot, kHistory, kHistory);
  history->choice = USERFIELD_BOOL;
  history->data.bool_value = true;

  constexpr const char* kNames[] = {"", "QUORLN", "QUORLP", "QUORLX", "TQUORLN"};
  // The bound keeps a search number past the table from reading beyond its end.
  if (!label) label = search_type < std::size(kNames) ? kNames[search_type] : "";
  UserField* search = add_mark(annot, kSearch, label);
  search->choice = USERFIELD_INT;
  search->data.int_value = search_type;
}

// Mapping by fluorescence has no value of its own: another mark gives it.
// Without one, the label is that of a history which is to be shown.
AlignmentMark get_align_annot_qual(const SeqAnnot* annot) {
  AlignmentMark mark;
  if (!annot || annot->type != ANNOT_ALIGN) return mark;
  bool has_value = false;
  std::string history;
  for (const AnnotDesc& descriptor : each(annot->desc)) {
    if (descriptor.choice != ANNOTDESC_USER) continue;
    const auto* object = record_of<UserObject>(&descriptor);
    const char* type = object->type && object->type->str ? object->type->str : "";
    const UserField* field = object->data;
    const char* label = field && field->label && field->label->str ? field->label->str : "";
    if (Qel_StringCmp(type, kSearch) == 0) {
      mark.kind = AlignmentMark::kSearch;
    } else if (Qel_StringCmp(type, "Align Consist?") == 0) {
      mark.kind = AlignmentMark::kConsistency;
    } else if (Qel_StringCmp(type, "FISH Align") == 0) {
      mark.kind = AlignmentMark::kFluorescence;
    } else {
      // The first history mark with a label that isn't empty and a true flag wins; later ones
      // don't replace it.
      if (history.empty() && Qel_StringCmp(type, kHistory) == 0 && field &&
          field->choice == USERFIELD_BOOL && field->data.bool_value) {
        history = label;
      }
      continue;
    }
    has_value |= mark.kind != AlignmentMark::kFluorescence;
    if (!has_value || !field || field->choice != USERFIELD_INT) continue;
    mark.value = uint8_t(field->data.int_value);
    mark.label = label;
    return mark;
  }
  // A fluorescence mark standing alone ends here: the kind stays set, the value stays 0.
  mark.label = history;
  return mark;
}

}  // namespace quorl
