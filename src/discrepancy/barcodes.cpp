/*
 * Tests nucleotide sequences for what a barcode record needs, and adds or removes the marks of a
 * barcode. BarcodeTestResultsForBioseq fills one flag per test for a sequence; GetBarcodePassFail
 * gathers these results over an entry, GetBarcodeFailedAccessionList drops those that pass, and
 * GetBarcodeDiscrepancies turns the rest into report items. The functions that change whole lists
 * take such results and go through change_all. Results hold plain pointers to their sequences, so
 * the entry must stay in memory as long as the list is used.
 */
#include "discrepancy/barcodes.h"

#include <algorithm>

#include "discrepancy/barcode_report.h"
#include "discrepancy/collect.h"
#include "discrepancy/composition.h"
#include "discrepancy/walks.h"
#include "objects/database_blocks.h"
#include "objects/general.h"
#include "objects/location.h"
#include "record_utils/edit/new_items.h"
#include "record_utils/fields/constraints.h"
#include "runtime/lists/value_node.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// In the order of BarcodeTest: GetBarcodeTestName takes the enum value as index, and the search by
// name gives the index back.
constexpr const char* kTestNames[] = {"Too Short", "Missing Primers", "Missing Country",
                                      "Missing Voucher", "Too Many Ns"};
constexpr const char* kKeyword = "BARCODE";

// Calls visit(record) for each descriptor of a kind that applies, until it gives true.
template <class Record, class Visit>
bool any_record(Bioseq* sequence, uint8_t kind, Visit visit) {
  // A descriptor without data is passed over, so visit needs no null check. It may change the
  // record, as RemoveBarcodeTechFromBioseq does.
  for (const DescriptorIndexContext& at : descriptors_of(sequence, kind)) {
    if (at.descriptor->data.pointer_value && visit(record_of<Record>(at.descriptor))) return true;
  }
  return false;
}

bool is_tested(Bioseq* sequence, bool require_barcode_tech) {
  return sequence && sequence->mol != MOL_AA && (!require_barcode_tech || HasBARCODETech(sequence));
}

std::string one_decimal(float value) {
  // The largest float has 39 digits before the point, so 64 characters are enough. 2.54 gives
  // "2.5%".
  char text[64];
  std::snprintf(text, sizeof text, "%.1f%%", value);
  return text;
}

// The first record of a descriptor that applies, made if there is none.
template <class Record, Record* (*make)()>
Record* record_to_change(Bioseq* sequence, uint8_t kind) {
  SeqDescr* descriptor = first_descriptor(sequence, kind);
  if (!descriptor) descriptor = CreateNewDescriptorOnBioseq(sequence, kind);
  if (!descriptor) return nullptr;
  // A descriptor may be there without data; it gets a new record here, so that the caller has
  // something to write to.
  if (!descriptor->data.pointer_value) descriptor->data.pointer_value = make();
  return record_of<Record>(descriptor);
}

bool is_empty(const VQBlock& block) {
  return !block.extra_accessions && !block.source && !block.keywords && !block.origin &&
         !block.date && !block.entry_date && !block.div && !block.taxonomy;
}

template <class Change>
void change_all(std::FILE* file, BarcodeResultsList list, Change change) {
  for (const BarcodeTestResults& one : list) {
    // The file is tested last, because the change must happen also when there is nothing to write
    // to. A sequence that reports no change gets no line.
    if (!one.bioseq || !change(one.bioseq) || !file) continue;
    std::fputs((SummaryTextFromBarcodeTestResults(one) + "\n").c_str(), file);
  }
}

}  // namespace

const char* GetBarcodeTestName(int test) {
  return test >= 0 && test < kBarcodeTestCount ? kTestNames[test] : nullptr;
}

int GetBarcodeTestNumFromBarcodeTestName(std::string_view name) {
  // The copy ends in a null character, which a string_view doesn't promise and C strings need.
  // "Missing Country" gives 2; for an unknown name the search stops at the end, and the distance
  // is 5, which is kBarcodeTestCount.
  return int(std::find_if(std::begin(kTestNames), std::end(kTestNames),
                          [wanted = std::string(name)](const char* one) {
                            return Qel_StrICmp(one, wanted.c_str()) == 0;
                          }) -
             std::begin(kTestNames));
}

// A test that is switched off leaves its flag false, so a sequence passes when all tests are off.
bool PassBarcodeTests(const BarcodeTestResults& results) {
  return std::none_of(results.failed.begin(), results.failed.end(), [](bool one) { return one; });
}

bool HasForwardAndReversePrimers(const BioSource* source) {
  return first_subsource(source, SUBSOURCE_FWD_PRIMER_SEQ) &&
         first_subsource(source, SUBSOURCE_REV_PRIMER_SEQ);
}
bool HasCountry(const BioSource* source) { return first_subsource(source, SUBSOURCE_COUNTRY); }
bool HasVoucher(const BioSource* source) {
  // One of the three kinds is enough.
  return first_modifier(source, ORGMOD_SPECIMEN_VOUCHER) ||
         first_modifier(source, ORGMOD_CULTURE_COLLECTION) ||
         first_modifier(source, ORGMOD_BIO_MATERIAL);
}

bool BarcodeBioSourceTest(Bioseq* sequence, bool (*has)(const BioSource*),
                          bool require_barcode_tech) {
  // One source that has it is enough, even if others lack it. A sequence without any source fails,
  // since then nothing makes any_record true.
  return has && is_tested(sequence, require_barcode_tech) &&
         !any_record<BioSource>(sequence, DESCR_SOURCE, has);
}

std::optional<BarcodeTestResults> BarcodeTestResultsForBioseq(Bioseq* sequence,
                                                              const BarcodeTestConfig& config) {
  if (!is_tested(sequence, config.requireBarcodeTech)) return std::nullopt;
  BarcodeTestResults results;
  results.bioseq = sequence;
  // Counting reads the whole sequence, so it is done only if the test is on.
  if (config.testEnabled[BARCODE_TOO_MANY_NS]) results.percentN = PercentNInBioseq(sequence);
  const auto lacks = [&](bool (*has)(const BioSource*)) {
    // The mark was checked above if it is required, so the source tests don't ask for it again.
    return BarcodeBioSourceTest(sequence, has, false);
  };
  // Both limits are themselves allowed: with the defaults, 500 residues are long enough and 499
  // are not, and exactly 1 percent of Ns passes.
  const bool is_short = sequence->length < config.minLength;
  const bool has_many_ns = results.percentN > config.maxPercentN;
  // The order must be that of BarcodeTest, by which the flags are read.
  results.failed = {is_short, lacks(HasForwardAndReversePrimers), lacks(HasCountry),
                    lacks(HasVoucher), has_many_ns};
  // The source tests and the length test ran whatever the switches say; this clears the flags of
  // those that are off.
  for (size_t i = 0; i < kBarcodeTestCount; ++i) results.failed[i] &= config.testEnabled[i];
  return results;
}

std::vector<BarcodeTestResults> GetBarcodePassFail(SeqEntry* entry,
                                                   const BarcodeTestConfig& config) {
  std::vector<BarcodeTestResults> list;
  each_sequence({&entry, 1}, [&](Bioseq* sequence) {
    if (const auto results = BarcodeTestResultsForBioseq(sequence, config)) {
      list.push_back(*results);
    }
  });
  return list;
}

std::vector<BarcodeTestResults> GetBarcodeFailedAccessionList(SeqEntry* entry,
                                                              const BarcodeTestConfig& config) {
  std::vector<BarcodeTestResults> list = GetBarcodePassFail(entry, config);
  std::erase_if(list, PassBarcodeTests);
  return list;
}

// Barcodes have no row in the catalogue: their items go by the first one's number.
ItemList GetBarcodeDiscrepancies(Entries entries, const BarcodeTestConfig& config) {
  // Indexed by BarcodeTest up to BARCODE_NO_VOUCHER. The test for Ns comes last in the enum and is
  // handled apart, since its item has a limit in its text and one subcategory per sequence.
  constexpr const char* kFormats[] = {"%d sequences are shorter than 500 nucleotides",
                                      "%d sequences are missing forward and/or reverse primers",
                                      "%d sequences are missing country",
                                      "%d sequences are missing specimen voucher"};
  constexpr DiscrepancyType kNoType = DiscrepancyType(0);
  ItemList items;
  // Each entry is tested by itself and gets its own items, so the same test can appear once per
  // entry.
  for (SeqEntry* entry : entries) {
    const std::vector<BarcodeTestResults> failed = GetBarcodeFailedAccessionList(entry, config);
    const auto objects_that_fail = [&](int test) {
      ObjectList objects;
      for (const BarcodeTestResults& one : failed) {
        if (one.failed[size_t(test)]) objects.push_back(object_of(one.bioseq));
      }
      return objects;
    };
    for (int test = 0; test < BARCODE_TOO_MANY_NS; ++test) {
      add_item(&items, kNoType, kFormats[test], objects_that_fail(test));
    }
    ItemList parts;
    for (const BarcodeTestResults& one : failed) {
      if (!one.failed[BARCODE_TOO_MANY_NS]) continue;
      add_item(&parts, kNoType, "Sequence has %s percent Ns", {object_of(one.bioseq)},
               {one_decimal(one.percentN)});
    }
    // The parts come from the same flags as the objects of the item below. When there are none,
    // back() would not be the item for Ns, and the parts must not go to another.
    if (parts.empty()) continue;
    add_item(&items, kNoType, "%d sequences have > %s Ns", objects_that_fail(BARCODE_TOO_MANY_NS),
             {one_decimal(config.maxPercentN)});
    items.back().subcategories = std::move(parts);
  }
  // Done last, when the subcategories are in place, so that they get level 1.
  SetDiscrepancyLevels(&items, 0);
  return items;
}

bool IsBarcodeID(const SeqId* id) {
  // The kind must be checked before the data is read as a Dbtag, since other kinds of identifier
  // hold other data.
  return id && id->choice == SEQID_GENERAL && id->data.pointer_value &&
         Qel_StringICmp(record_of<Dbtag>(id)->db, "uoguelph") == 0;
}

bool HasBARCODETech(Bioseq* sequence) {
  return any_record<MolInfo>(sequence, DESCR_MOLINFO,
                             [](const MolInfo* info) { return info->tech == TECH_BARCODE; });
}

void ApplyBarcodeTechToBioseq(Bioseq* sequence) {
  auto* info = record_to_change<MolInfo, new_record<MolInfo>>(sequence, DESCR_MOLINFO);
  // Replaces whatever technique the record had; removing the mark later gives TECH_UNKNOWN, not
  // the earlier value.
  if (info) info->tech = TECH_BARCODE;
}

bool RemoveBarcodeTechFromBioseq(Bioseq* sequence) {
  return any_record<MolInfo>(sequence, DESCR_MOLINFO, [](MolInfo* info) {
    // False lets the walk go on to the next record; true ends it, so one call clears one mark at
    // most.
    if (info->tech != TECH_BARCODE) return false;
    info->tech = TECH_UNKNOWN;
    return true;
  });
}

void ApplyBarcodeKeywordToBioseq(Bioseq* sequence) {
  auto* block = record_to_change<VQBlock, VQBlockNew>(sequence, DESCR_MARDECK);
  if (block) SetStringsInValNodeStringList(&block->keywords, kKeyword);
}

bool RemoveBarcodeKeywordFromBioseq(Bioseq* sequence) {
  // Walks the descriptors itself instead of using any_record, because the descriptor, not only its
  // record, is needed to mark it for deletion.
  for (const DescriptorIndexContext& at : descriptors_of(sequence, DESCR_MARDECK)) {
    auto* block = record_of<VQBlock>(at.descriptor);
    if (!block ||
        !RemoveValNodeStringMatch(&block->keywords,
                                  {.match_text = kKeyword, .match_location = MatchAt::equals})) {
      continue;
    }
    IndexBlock* index = index_of(at.descriptor);
    // A block that held nothing but the keyword goes as a whole, while one with other content
    // stays. The descriptor is only marked here, not unlinked.
    if (index && is_empty(*block)) index->delete_mark = true;
    return true;
  }
  return false;
}

void ApplyBarcodeTech(std::FILE* file, BarcodeResultsList list) {
  // Applying gives no result, so the comma adds true: every sequence of the list counts as
  // changed, even one that had the mark before.
  change_all(file, list, [](Bioseq* one) { return ApplyBarcodeTechToBioseq(one), true; });
}
void RemoveBarcodeTech(std::FILE* file, BarcodeResultsList list) {
  change_all(file, list, RemoveBarcodeTechFromBioseq);
}
void ApplyBarcodeKeywords(std::FILE* file, BarcodeResultsList list) {
  change_all(file, list, [](Bioseq* one) { return ApplyBarcodeKeywordToBioseq(one), true; });
}
void RemoveBarcodeKeywords(std::FILE* file, BarcodeResultsList list) {
  change_all(file, list, RemoveBarcodeKeywordFromBioseq);
}

std::string StringFromObjectID(const ObjectId* id) {
  if (!id) return "";
  // Number 7 gives "7"; number 0 with the text "ABC" gives "ABC"; 0 without a text gives an empty
  // string.
  return id->id > 0 ? std::to_string(id->id) : id->str ? id->str : "";
}

void ApplyBarcodeDbxrefToBioSource(BioSource* source, const ObjectId* id) {
  constexpr const char* kDatabase = "BOLD";
  const std::string text = StringFromObjectID(id);
  // Checked before anything is made, so that a source doesn't get an empty organism for an
  // identifier without content.
  if (!source || text.empty()) return;
  if (!source->org) source->org = OrgRefNew();
  for (const ValNode& one : each(source->org->db)) {
    const auto* tag = record_of<Dbtag>(&one);
    // Identifiers are compared as text, so the number 12 and the text "12" count as the same, and
    // a second call with either adds nothing.
    if (Qel_StringCmp(tag->db, kDatabase) == 0 && StringFromObjectID(tag->tag) == text) return;
  }
  Dbtag* tag = DbtagNew();
  tag->db = Qel_StringSave(kDatabase);
  tag->tag = new_text_id(text.c_str());
  ValNodeAddPointer(&source->org->db, 0, tag);
}

void ApplyBarcodeDbxrefsToBioseq(Bioseq* sequence) {
  auto* source = first_record<BioSource>(sequence, DESCR_SOURCE);
  if (!source) return;
  for (const SeqId& id : each(sequence->id)) {
    // IsBarcodeID has made sure that the data is there and is a Dbtag. All the cross-references go
    // to the one source found above.
    if (IsBarcodeID(&id)) ApplyBarcodeDbxrefToBioSource(source, record_of<Dbtag>(&id)->tag);
  }
}

}  // namespace quorl
