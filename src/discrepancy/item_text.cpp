/*
 * Makes the text that stands for an object in a report, and sorts objects and items by such texts.
 * GetDiscrepancyItemText picks a label by the object's type, adds the values of its fields to the
 * line and puts the file name in front. Labels of sets and descriptors lead back to a sequence
 * where one can be found. Sorting makes the text of each object once and then compares these keys,
 * by item text with numbers taken by value.
 */
#include "discrepancy/item_text.h"

#include <algorithm>

#include "discrepancy/walks.h"
#include "objects/exchange/submission.h"
#include "objects/features/feature_label.h"
#include "objects/ids/seqid.h"
#include "objmgr/entries.h"
#include "record_utils/entries.h"
#include "record_utils/fields/field_values.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"
#include "seqaccess/locations/location_text.h"

namespace quorl {
namespace {

std::string entry_label(const SeqEntry* entry) {
  if (!entry || !entry->data.pointer_value) return {};
  return entry->choice == ENTRY_SEQ ? GetBioseqLabel(record_of<Bioseq>(entry))
                                    : GetBioseqSetLabel(record_of<BioseqSet>(entry));
}

std::string descriptor_text(const SeqDescr* descriptor) {
  const Bioseq* sequence = sequence_of_descriptor(descriptor);
  // Starts out empty, so it is a valid text even if no label is written. Its size limits the label
  // to 59 characters.
  char content[60] = "";
  SeqDescLabel(descriptor, content, sizeof content, 1);
  return (sequence ? GetBioseqLabel(sequence) + ":" : "") + content + "\n";
}

std::string feature_text(SeqFeat* feature) {
  // Indexing comes first, as the context, and an overlapping gene for the locus tag, are looked up
  // in the index. A feature without a context gives no text.
  index_features_of(feature->index.entity_id);
  feature = coding_region_of(feature);
  const auto context = indexed(feature);
  if (!context) return {};
  const auto or_unknown = [](const char* text, const char* unknown) {
    return text ? text : unknown;
  };
  const std::string place = location_text(feature->location, true);
  // Each line has four columns parted by tabs. Missing parts get a word in their place, except the
  // locus tag, whose column stays empty.
  return described(
      "%s\t%s\t%s\t%s\n", 0,
      {or_unknown(FeatDefTypeLabel(feature), "Unknown label"),
       or_unknown(context->label, "Unknown context label"),
       place.empty() ? "Unknown location" : place, or_unknown(GetLocusTagForFeature(feature), "")});
}

std::string own_text(const DiscrepancyObject& object) {
  if (!object.object) return {};
  const auto line = [](const std::string& label) { return label.empty() ? label : label + "\n"; };
  // Types above OBJ_MAX are brought back into range, so OBJ_MAX + OBJ_SEQFEAT is labelled like
  // OBJ_SEQFEAT.
  switch (object.type > OBJ_MAX ? object.type - OBJ_MAX : object.type) {
    case OBJ_SEQENTRY:
      return line(entry_label(static_cast<SeqEntry*>(object.object)));
    case OBJ_BIOSEQ: {
      const auto* sequence = static_cast<Bioseq*>(object.object);
      return GetBioseqLabel(sequence) + " (length " + std::to_string(sequence->length) + ")\n";
    }
    case OBJ_BIOSEQSET:
      return line(GetBioseqSetLabel(static_cast<BioseqSet*>(object.object)));
    case OBJ_SEQDESC:
      return descriptor_text(static_cast<SeqDescr*>(object.object));
    case OBJ_SEQFEAT:
      return feature_text(static_cast<SeqFeat*>(object.object));
    case OBJ_SEQSUB: {
      const auto* submission = static_cast<SeqSubmit*>(object.object);
      // Only with this datatype is the data read as an entry; other submissions give no text.
      const std::string label = submission->datatype == SUBMIT_ENTRIES
                                    ? entry_label(static_cast<SeqEntry*>(submission->data))
                                    : "";
      return label.empty() ? label : "Cit-sub for " + label + "\n";
    }
    default:
      return {};
  }
}

// The length of the run of digits from here on; 0 if there is no digit here.
size_t digits_at(std::string_view text, size_t at) {
  const size_t end = text.find_first_not_of("0123456789", at);
  return (end == text.npos ? text.size() : end) - at;
}

// By value, whatever the length.
int compare_numbers(std::string_view a, std::string_view b) {
  // Without leading zeros the longer number is the greater one, and equal lengths compare as text.
  // So 12 comes after 9, 007 equals 7, and 000 becomes empty, like 0. No conversion means no
  // overflow.
  a.remove_prefix(std::min(a.find_first_not_of('0'), a.size()));
  b.remove_prefix(std::min(b.find_first_not_of('0'), b.size()));
  if (a.size() != b.size()) return a.size() < b.size() ? -1 : 1;
  const int order = a.compare(b);
  return (order > 0) - (order < 0);
}

struct Keyed {
  std::string text;
  DiscrepancyObject object;
};

// Making a text may need lookups, so it is done once for each object and not in each comparison.
// Lists of fewer than two objects need no texts.
template <class Compare>
void sort_objects(ObjectList* objects, Compare compare) {
  if (objects->size() < 2) return;
  std::vector<Keyed> keyed;
  for (DiscrepancyObject& object : *objects) {
    // The text is made in a step of its own, because the next line moves the object away.
    std::string text = GetDiscrepancyItemText(object);
    keyed.push_back({std::move(text), std::move(object)});
  }
  heap_sort(keyed, compare);
  for (size_t i = 0; i < keyed.size(); ++i) (*objects)[i] = std::move(keyed[i].object);
}

}  // namespace

std::string GetBioseqLabel(const Bioseq* sequence) {
  constexpr size_t kLongest = 39;
  if (!sequence) return {};
  char label[kLongest + 2] = "";
  SeqIdWrite(SeqIdFindBest(sequence->id, SEQID_MARDECK), label, SEQID_TEXT_REPORT, sizeof label);
  return label;
}

// Picks the same ID as GetBioseqLabel but without its fixed buffer. The sequence must not be null
// here.
std::string best_id_text(const Bioseq* sequence) {
  return seqid_text(SeqIdFindBest(sequence->id, SEQID_MARDECK), SEQID_TEXT_REPORT);
}

std::string GetBioseqSetLabel(BioseqSet* set) {
  if (!set) return {};
  if (set->class_ == SETCLASS_NUC_PROT || set->class_ == SETCLASS_SEGSET) {
    const Bioseq* sequence = GetRepresentativeBioseqFromBioseqSet(set);
    if (!sequence) return {};
    return (set->class_ == SETCLASS_NUC_PROT ? "np|" : "ss|") + GetBioseqLabel(sequence);
  }
  // Goes down through the first member each time, so nested sets repeat "Set containing" until a
  // sequence or a set with a representative is reached.
  return set->seq_set ? "Set containing " + entry_label(set->seq_set) : "BioseqSet";
}

Bioseq* sequence_of_descriptor(const SeqDescr* descriptor) {
  const IndexBlock* index = index_of(descriptor);
  if (!index) return nullptr;
  if (index->parent_type == OBJ_BIOSEQ) return static_cast<Bioseq*>(index->parent);
  // A descriptor on a set has no sequence of its own, so the set's representative stands in for
  // it.
  BioseqSet* set = set_around(*index);
  return set ? GetRepresentativeBioseqFromBioseqSet(set) : nullptr;
}

const char* GetLocusTagForFeature(const SeqFeat* feature) {
  if (!feature) return nullptr;
  // A gene feature uses its own data. Any other feature uses its gene cross-reference, and only
  // without one the gene that overlaps it. A cross-reference without a locus tag therefore gives
  // null, and the overlapping gene isn't asked.
  const GeneRef* gene = feature->data.choice == SEQFEAT_GENE ? record_of<GeneRef>(feature->data)
                                                             : SeqMgrGetGeneXref(feature);
  if (!gene && feature->data.choice != SEQFEAT_GENE) {
    const SeqFeat* overlapping = SeqMgrGetOverlappingGene(feature->location, nullptr);
    if (overlapping) gene = record_of<GeneRef>(overlapping->data);
  }
  return gene ? gene->locus_tag : nullptr;
}

std::string GetDiscrepancyItemText(const DiscrepancyObject& object, std::string_view file_name) {
  if (object.type == 0) return object.text;
  const OwnRecord own(object);
  std::string text = own_text(object);
  std::string values;
  for (const FieldType& field : object.fields) {
    const std::string name = SummarizeFieldType(field);
    for (const std::string& value :
         GetMultipleFieldValuesForObject(object.type, object.object, field)) {
      if (!trimmed(name).empty()) values += " " + name + ":";
      values += " " + value;
    }
  }
  if (!values.empty()) {
    // Takes off the line end so that the values join the same line: "abc\n" with the value X for
    // strain becomes "abc strain: X\n". If there is no text, the first value's leading space is
    // dropped instead.
    if (text.ends_with('\n')) text.pop_back();
    text = text.empty() ? values.substr(1) + "\n" : text + values + "\n";
  }
  // A blank text stays without a file name, or the report would have lines with nothing but that
  // name.
  if (trimmed(text).empty() || trimmed(file_name).empty()) return text;
  return std::string(file_name) + ":" + text;
}

std::string GetParentLabelForDiscrepancyItem(const DiscrepancyObject& object) {
  if (!object.object) return {};
  switch (object.type) {
    case OBJ_BIOSEQ:
      return GetBioseqLabel(static_cast<Bioseq*>(object.object));
    case OBJ_BIOSEQSET:
      return GetBioseqSetLabel(static_cast<BioseqSet*>(object.object));
    case OBJ_SEQDESC: {
      const IndexBlock* index = index_of(static_cast<SeqDescr*>(object.object));
      if (!index || (index->parent_type != OBJ_BIOSEQ && index->parent_type != OBJ_BIOSEQSET)) {
        return {};
      }
      // The parent is a sequence or a set by now, so this goes only one level deeper.
      return GetParentLabelForDiscrepancyItem({index->parent_type, index->parent});
    }
    case OBJ_SEQFEAT:
      return GetBioseqLabel(sequence_of_object(object.type, object.object));
    default:
      return {};
  }
}

// Walks both texts together and compares runs of digits as numbers, so "gene9" comes before
// "gene10". Leading zeros don't count: "a01" and "a1" are equal.
int StringCompareWithNumbers(std::string_view a, std::string_view b) {
  size_t i = 0, j = 0;
  while (i < a.size() && j < b.size()) {
    int order = 0;
    if (is_digit(a[i]) && is_digit(b[j])) {
      const size_t in_a = digits_at(a, i), in_b = digits_at(b, j);
      order = compare_numbers(a.substr(i, in_a), b.substr(j, in_b));
      i += in_a;
      j += in_b;
      // A text that ends behind its number comes first, whatever the number.
      if ((i == a.size()) != (j == b.size())) return i == a.size() ? -1 : 1;
    } else if (a[i] != b[j]) {
      // The casts give the same order whether or not plain char is signed on the platform; bytes
      // above 127 come before ASCII ones.
      return static_cast<signed char>(a[i]) < static_cast<signed char>(b[j]) ? -1 : 1;
    } else {
      ++i, ++j;
    }
    if (order != 0) return order;
  }
  // Reached with no difference so far: the text that ended first comes first, and 0 means that
  // both ended.
  return int(j == b.size()) - int(i == a.size());
}

int SortVnpByDiscrepancyDescription(const ClickableItem& a, const ClickableItem& b) {
  return StringCompareWithNumbers(a.description, b.description);
}

int SortVnpByDiscrepancyType(const ClickableItem& a, const ClickableItem& b) {
  if (a.item_type != b.item_type) return a.item_type < b.item_type ? -1 : 1;
  // The count in front is left out: "3 genes overlap" and "12 genes overlap" are equal if their
  // types are. The rest is compared as plain text.
  return a.description.substr(digits_at(a.description, 0))
      .compare(b.description.substr(digits_at(b.description, 0)));
}

void sort_by_item_text(ObjectList* objects) {
  sort_objects(objects, [](const Keyed& a, const Keyed& b) {
    return StringCompareWithNumbers(a.text, b.text);
  });
}

// Objects of one type stand together. Within a type the plain text decides, so numbers go by their
// digits here: "10" comes before "9".
void sort_by_object(ObjectList* objects) {
  sort_objects(objects, [](const Keyed& a, const Keyed& b) {
    return a.object.type != b.object.type ? int(a.object.type) - int(b.object.type)
                                          : a.text.compare(b.text);
  });
}

void sort_descending(ItemList* items) {
  heap_sort(*items, SortVnpByDiscrepancyDescription);
  // Reversing the ascending order puts the greatest leading number first: "10 genes" comes before
  // "9 genes".
  std::reverse(items->begin(), items->end());
}

}  // namespace quorl
