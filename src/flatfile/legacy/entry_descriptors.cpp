/*
 * Collects the descriptors that apply to an entry and draws its organism, dates and version from
 * them. load_descriptors must run first, because its order, outermost set first, is what lets a
 * search from the back find the nearest descriptor. For dates, a RecordDates gathers pointers to
 * the places where they may stand, and GetGenDate or GetEMBLDate chooses among them, standard
 * dates before text. Proteins can fall back on the dates of the whole record, which are kept in
 * the job.
 */
#include "flatfile/legacy/entry_descriptors.h"

#include <algorithm>
#include <initializer_list>

#include "flatfile/header/locus.h"
#include "flatfile/legacy/messages.h"
#include "objects/content_visitors.h"
#include "objects/database_blocks.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "objects/visitors.h"
#include "objmgr/entries.h"
#include "seqaccess/records/record_texts.h"

namespace quorl {

namespace {

using Descriptors = std::vector<DescrStruct>;

// Searches from the back, where the descriptors nearest to the sequence stand. The result points
// into the list and is good until the list changes.
const DescrStruct* last_of(const Descriptors& descriptors, uint8_t kind) {
  const auto found =
      std::find_if(descriptors.rbegin(), descriptors.rend(),
                   [&](const DescrStruct& one) { return one.descriptor->choice == kind; });
  return found == descriptors.rend() ? nullptr : &*found;
}

template <class T>
const T* last_record(const Descriptors& descriptors, uint8_t kind) {
  // The kind and T must belong together, since the record is read as a T on the strength of the
  // kind alone.
  const DescrStruct* found = last_of(descriptors, kind);
  return found ? record_of<const T>(found->descriptor) : nullptr;
}

// The first one with a date there, whatever blocks stand before it.
template <class T>
const T* first_dated(const Descriptors& descriptors, uint8_t kind, Date* T::*date) {
  // Runs forward, so the outermost dated block wins, while last_record takes the nearest block,
  // dated or not.
  for (const DescrStruct& one : descriptors) {
    if (one.descriptor->choice != kind) continue;
    const auto* block = record_of<const T>(one.descriptor);
    if (block->*date) return block;
  }
  return nullptr;
}

}  // namespace

// Where dates stand.
struct RecordDates {
  const Date *create = nullptr, *update = nullptr;
  const VQBlock* mardeck = nullptr;
  const EMBLBlock* embl = nullptr;
  const SPBlock* swissprot = nullptr;
  const PdbBlock* pdb = nullptr;

  // Keeps pointers to the records and none to the list, so the list may be a temporary one, but
  // the descriptors themselves must outlive this object.
  explicit RecordDates(const Descriptors& all)
      : create(last_record<Date>(all, DESCR_CREATE_DATE)),
        update(last_record<Date>(all, DESCR_UPDATE_DATE)),
        mardeck(last_record<VQBlock>(all, DESCR_MARDECK)),
        embl(last_record<EMBLBlock>(all, DESCR_EMBL)),
        swissprot(last_record<SPBlock>(all, DESCR_SP)),
        pdb(last_record<PdbBlock>(all, DESCR_PDB)) {}

  const Date* entered() const { return mardeck ? mardeck->entry_date : nullptr; }
  // Places may be null, and latest and first_text skip those. The order matters to first_text,
  // which takes the first text it meets.
  std::vector<const Date*> updates() const {
    return {update, embl ? embl->update_date : nullptr, swissprot ? swissprot->sequpd : nullptr,
            swissprot ? swissprot->annotupd : nullptr,
            pdb && pdb->replace ? pdb->replace->date : nullptr};
  }
  std::vector<const Date*> creations_by_blocks() const {
    return {embl ? embl->creation_date : nullptr, swissprot ? swissprot->created : nullptr,
            pdb ? pdb->deposition : nullptr};
  }
  // The creation date proper comes first even when it is null. Callers rely on that place when
  // they insert the entry date right after it.
  std::vector<const Date*> creations() const {
    std::vector<const Date*> dates = creations_by_blocks();
    dates.insert(dates.begin(), create);
    return dates;
  }
};

namespace {

const Date* latest(const std::vector<const Date*>& dates) {
  const Date* held = nullptr;
  for (const Date* date : dates) {
    // Text dates cannot be compared and are left to first_text.
    if (date && date->kind == DATE_STD) held = GetBestDate(date, held);
  }
  return held;
}

const Date* first_text(const std::vector<const Date*>& dates) {
  for (const Date* date : dates) {
    if (date && date->kind == DATE_STR) return date;
  }
  return nullptr;
}

// Eleven characters are the length of a date like "01-JAN-1900"; what follows is cut off. The date
// must be of the text kind.
std::string start_of_text(const Date* date) { return std::string(view(date->str).substr(0, 11)); }

void tell(const Awp& run, int severity, int subcode, const char* text) {
  if (run.error_messages && run.flags.date_warnings) {
    post_error(kLegacyFlat, severity, 1, subcode, "%s", text);
  }
}

// The date that a LOCUS line shows; empty for none.
std::string GetGenDate(const Awp& run, const RecordDates& records) {
  std::vector<const Date*> creations = records.creations();
  // Among standard dates the entry date counts as a creation; among texts, further down, it counts
  // as an update.
  creations.insert(creations.begin() + 1, records.entered());
  const Date *update = latest(records.updates()), *creation = latest(creations);
  if (update) {
    // An update is shown if it is no earlier than the creation or if there is no creation. With an
    // update of 1995 and a creation of 1996 the warning is told and the creation date is returned.
    const int16_t order = creation ? DateMatch(update, creation, false) : 0;
    if (order == 0 || order == 1) return DateToFF(update);
    tell(run, SEV_WARNING, 2, "GetVQDate: std create date after update date");
  }
  if (creation) return DateToFF(creation);

  // Reached when there is no standard date of either sort. The entry date goes to the end, so the
  // text of a real update is preferred to it.
  std::vector<const Date*> updates = records.updates();
  updates.push_back(records.entered());
  if (const Date* text = first_text(updates)) {
    tell(run, SEV_INFO, 1, "GetVQDate: Only string update date found");
    return start_of_text(text);
  }
  // The entry date is not added here because it was already tried among the updates.
  if (const Date* text = first_text(records.creations())) {
    tell(run, SEV_INFO, 1, "GetVQDate: Only string create date found");
    return start_of_text(text);
  }
  return "";
}

constexpr const char* kNoDate = "01-JAN-1900";

}  // namespace

void load_descriptors(VQEntry& entry) {
  struct Placed {
    DescrStruct descriptor;
    uint16_t level;
  };
  std::vector<Placed> found;
  for (const DescriptorIndexContext& at : descriptors_of(entry.sequence)) {
    // Descriptors without a record are dropped here, which lets the readers of the list use the
    // record without a check.
    if (at.descriptor->data.pointer_value) {
      found.push_back({{at.descriptor, item_of(at)}, at.level});
    }
  }
  // Stable, so descriptors of one level keep their order: levels 0, 0, 2, 1 become 2, 1, 0, 0, and
  // the last one at level 0 is what last_of finds. The list is appended to, so a second call would
  // double it.
  std::ranges::stable_sort(found, std::greater(), &Placed::level);
  for (const Placed& one : found) entry.descriptors.push_back(one.descriptor);
}

const DescrStruct* GatherDescrByChoice(const VQEntry& entry, uint8_t kind) {
  return last_of(entry.descriptors, kind);
}

std::vector<DescrStruct> GatherDescrListByChoice(const VQEntry& entry, uint8_t kind) {
  std::vector<DescrStruct> list;
  std::ranges::copy_if(entry.descriptors, std::back_inserter(list),
                       [&](const DescrStruct& one) { return one.descriptor->choice == kind; });
  return list;
}

EntryOrganism entry_organism(const VQEntry& entry) {
  const auto source = nearest_descriptor<BioSource>(entry, DESCR_SOURCE);
  // A source without an organism does not end the search; the organism descriptor and then the
  // features are asked.
  if (source && source->org) return {source->org, source.record, source.item};
  if (const auto organism = nearest_descriptor<OrgRef>(entry, DESCR_ORG)) {
    return {organism.record, nullptr, organism.item};
  }
  // Before the features are built, descriptors alone can give an answer, so the result may differ
  // from that of a later call.
  if (!entry.features) return {};
  // Returns in its first round: the loop merely takes the first organism, if there is one.
  for (const SortStruct& one : entry.features->organisms) {
    return {record_of<const OrgRef>(one.feature->data), nullptr, one.item};
  }
  for (const SortStruct& one : entry.features->biological_sources) {
    const auto* from = record_of<const BioSource>(one.feature->data);
    if (from && from->org) return {from->org, from, one.item};
  }
  return {};
}

std::string scientific_name(const OrgRef& organism) {
  // An empty scientific name is returned as it is when there is no common name to look it up by.
  if (has_text(view(organism.taxname)) || !organism.common)
    return std::string(view(organism.taxname));
  const Owned<char> name(TaxNameFromCommon(organism.common));
  return std::string(view(name.get()));
}

std::shared_ptr<const RecordDates> dates_of_record(uint16_t entity) {
  Descriptors all;
  // The visitor takes a plain function, so the list travels through the data pointer. Descriptors
  // from anywhere in the record are gathered, even those of other sequences, and the last of a
  // kind wins.
  VisitDescriptorsInSep(GetTopSeqEntryForEntityID(entity), &all, [](SeqDescr* one, void* data) {
    if (one->data.pointer_value) static_cast<Descriptors*>(data)->push_back({one, {}});
  });
  return std::make_shared<RecordDates>(all);
}

void GetVQDate(const Awp& run, VQEntry& entry) {
  entry.date = GetGenDate(run, RecordDates(entry.descriptors));
  if (!entry.date.empty()) return;
  tell(run, SEV_WARNING, 1, "GetVQDate: No string or std date found");
  entry.date = kNoDate;
}

void GetYTDate(Awp& run, VQEntry& entry) {
  entry.date = GetGenDate(run, RecordDates(entry.descriptors));
  if (entry.date.empty()) {
    // Kept in the job, so that the record is searched once and not again for each undated protein.
    // This is why the job is not const here.
    if (!run.record_dates) run.record_dates = dates_of_record(run.entity_id);
    entry.date = GetGenDate(run, *run.record_dates);
  }
  if (!entry.date.empty()) return;
  tell(run, SEV_WARNING, 1, "GetYTDate: No string or std date found");
  entry.date = kNoDate;
}

void GetEMBLDate(const Awp& run, VQEntry& entry) {
  RecordDates records(entry.descriptors);
  // The nearest block may have no date, so both blocks are chosen anew by the presence of one. The
  // EMBL block found for its update date also supplies the creation date below.
  records.embl = first_dated(entry.descriptors, DESCR_EMBL, &EMBLBlock::update_date);
  records.mardeck = first_dated(entry.descriptors, DESCR_MARDECK, &VQBlock::entry_date);
  std::vector<const Date*> creations = records.creations();
  creations.insert(creations.begin() + 1, records.entered());

  if (const Date* creation = latest(creations)) {
    entry.create_date = DateToFF(creation);
  } else if (const Date* text = first_text(records.creations_by_blocks())) {
    tell(run, SEV_INFO, 1, "GetEMBLDate: Only string create date found");
    entry.create_date = start_of_text(text);
  } else {
    tell(run, SEV_INFO, 1, "GetEMBLDate: No string or std create date found");
    entry.create_date = kNoDate;
  }

  std::vector<const Date*> updates = records.updates();
  // Unlike GetGenDate, this does not compare the update with the creation.
  if (const Date* update = latest(updates)) {
    entry.update_date = DateToFF(update);
    return;
  }
  updates.push_back(records.entered());
  if (const Date* text = first_text(updates)) {
    tell(run, SEV_INFO, 1, "GetEMBLDate: Only string update date found");
    entry.update_date = start_of_text(text);
  }
}

void GetEntryVersion(VQEntry& entry) {
  // The sequence must not be null, so this cannot be used on a rejected entry. With several EMBL
  // identifiers, the last release and the last version other than zero hold, even if they come
  // from different ones.
  for (const SeqId& id : each(entry.sequence->id)) {
    if (id.choice != SEQID_EMBL) continue;
    const TextSeqId& text = *text_id(&id);
    if (text.release) entry.release = text.release;
    if (text.version != 0) entry.version = text.version;
  }
}

}  // namespace quorl
