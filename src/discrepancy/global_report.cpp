/*
 * Gathers findings from one record at a time and reports on all of them together. Adding a record
 * puts its values, item texts and feature counts into the shared GlobalDiscrepReport, turning
 * objects into text while the record is still there. Writing sorts the gathered values, compares
 * them across records and builds the items. It moves lists out of the report as it goes, so it has
 * to follow the last addition. Tests that compare across records are left out of the ordinary
 * collection, which handles each record by itself.
 */
#include "discrepancy/global_report.h"

#include <algorithm>
#include <iterator>
#include <map>

#include "discrepancy/item_text.h"
#include "discrepancy/report.h"
#include "discrepancy/runs.h"
#include "discrepancy/source_table.h"
#include "discrepancy/walks.h"
#include "record_utils/fields/field_values.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

// These are found across all records.
constexpr DiscrepancyType kOwnTests[] = {MISSING_LOCUS_TAGS,
                                         DUPLICATE_LOCUS_TAGS,
                                         BAD_LOCUS_TAG_FORMAT,
                                         INCONSISTENT_LOCUS_TAG_PREFIX,
                                         MISSING_PROTEIN_ID,
                                         INCONSISTENT_PROTEIN_ID,
                                         MISSING_GENPRODSET_PROTEIN,
                                         DUP_GENPRODSET_PROTEIN,
                                         MISSING_GENPRODSET_TRANSCRIPT_ID,
                                         DISC_DUP_GENPRODSET_TRANSCRIPT_ID,
                                         DISC_FEATURE_COUNT,
                                         DISC_SOURCE_QUALS_KELVASK};

// Type 0 marks an object that is nothing but its text; GetDiscrepancyItemText returns that text
// unchanged.
ObjectList text_objects(std::span<const std::string> texts) {
  ObjectList objects;
  for (const std::string& text : texts) objects.push_back({0, nullptr, text});
  return objects;
}

// ---- What a record adds

void AddSourceQualReportInfoToGlobalDiscrepReport(SeqEntry* entry, GlobalDiscrepReport* report,
                                                  std::string_view file_name) {
  // The table holds the sources of this record only, so repeated values and multiple qualifiers
  // are found within one record. Only the single values are compared across records.
  const SourceTable table({&entry, 1});
  ItemList repeated;
  table.FindRepeatedFieldValues(&repeated, DISC_SOURCE_QUALS_KELVASK);
  SaveStringsForDiscrepancyItemList(&repeated, false, file_name);
  append(&report->repeated_source_values, std::move(repeated));
  // Has one text for each source, in the order of table.sources(), so that a row number fits both
  // lists.
  std::vector<std::string> texts;
  for (const DiscrepancyObject& one : table.sources()) {
    texts.push_back(GetDiscrepancyItemText(one, file_name));
  }
  for (size_t field = 0; field < table.fields().size(); ++field) {
    ItemList multiple = table.FindMultipleSourceQuals(field);
    SaveStringsForDiscrepancyItemList(&multiple, false, file_name);
    append(&report->multiple_source_qualifiers, std::move(multiple));
    // Not the table's values: a compartment that it takes for granted is missing here, as it is
    // from records where no source names one.
    for (size_t row = 0; row < texts.size(); ++row) {
      const DiscrepancyObject& source = table.sources()[row];
      const auto value = GetFieldValueForObject(source.type, source.object, table.fields()[field]);
      // A source without a value adds nothing for this field. It is found to be missing later,
      // because its text is in report->sources but not among the field's values.
      if (!value || Qel_StringHasNoText(value->c_str())) continue;
      report->source_values.push_back({table.fields()[field], *value, texts[row]});
    }
  }
  // Each source is listed, even one with no qualifier at all, or it could not be reported as
  // missing them.
  report->sources.insert(report->sources.end(), texts.begin(), texts.end());
}

// ---- The items across records

ItemList locus_tag_items(GlobalDiscrepReport* report) {
  ItemList items;
  // Missing tags are worth an item only if some record uses locus tags. Where none does, nothing
  // is reported at all.
  if (report->locus_tags.empty()) return items;
  // The search for duplicates needs equal tags side by side. Each record's tags were sorted on
  // their own at most, and were then appended one record behind the other.
  sort_by_value(&report->locus_tags);
  sort_by_value(&report->missing_locus_tags);
  ReportMissingFields(&items, report->missing_locus_tags, kMissingLocusTags, MISSING_LOCUS_TAGS);
  CollateDiscrepancyReports(&report->adjacent_locus_tags);
  ItemList duplicates = ReportNonUniqueGlobalDiscrepancy(
      report->locus_tags, kDuplicateLocusTags, kOneDuplicateLocusTag, DUPLICATE_LOCUS_TAGS, true);
  // With always_group set, duplicates is empty or holds just the parent. Adjacent duplicates go
  // below that parent, or stand as items of their own when there is none.
  append(duplicates.empty() ? &duplicates : &duplicates[0].subcategories,
         std::move(report->adjacent_locus_tags));
  append(&items, std::move(duplicates));
  append(&items, ReportInconsistentGlobalDiscrepancyPrefixes(report->locus_tags, kLocusTagPrefix,
                                                             INCONSISTENT_LOCUS_TAG_PREFIX));
  ReportBadLocusTagFormat(&items, report->locus_tags);
  return items;
}

ItemList product_items(GlobalDiscrepReport* report) {
  ProductSetValues& products = report->products;
  // These lists were appended record by record, so equal values from different records become
  // neighbours only by this. The bad proteins need no order for their single item, which takes
  // them all.
  for (GatheredValues* values : {&products.protein_ids, &products.transcript_ids,
                                 &products.missing_transcripts, &report->protein_databases}) {
    sort_by_value(values);
  }
  ItemList items = ReportNonUniqueGlobalDiscrepancy(
      products.protein_ids, "%d coding regions have non-unique protein IDs",
      "%d coding regions have protein ID %s", DUP_GENPRODSET_PROTEIN, true);
  append(&items, ReportInconsistentGlobalDiscrepancyPrefixes(products.protein_ids, kProteinIdPrefix,
                                                             INCONSISTENT_PROTEIN_ID));
  // As with locus tags, a missing transcript ID is reported only if some mRNA has one.
  if (!products.transcript_ids.empty()) {
    ReportMissingFields(&items, products.missing_transcripts,
                        "%d mRNAs have missing transcript IDs", MISSING_GENPRODSET_TRANSCRIPT_ID);
    append(&items, ReportNonUniqueGlobalDiscrepancy(products.transcript_ids,
                                                    "%d mRNAs have non-unique transcript IDs",
                                                    "%d mRNAs have non-unique transcript ID %s",
                                                    DISC_DUP_GENPRODSET_TRANSCRIPT_ID, true));
  }
  ReportMissingFields(&items, report->bad_proteins, kBadProteinIds, MISSING_PROTEIN_ID);
  // Here the whole values are compared, not their prefixes, and nothing is reported when they all
  // agree.
  append(&items, ReportInconsistentGlobalDiscrepancyStrings(
                     report->protein_databases, kProteinIdPrefix, INCONSISTENT_PROTEIN_ID));
  return items;
}

// The item for a field, by its whole name: one name may begin like another.
ItemList ExtractMultiForQualFromList(ItemList* items, const std::string& field_name) {
  // The text must match the wording of the gathered items, apart from the count in front: "3
  // sources have multiple strain qualifiers" is found for strain, whatever the number. An item
  // that isn't found stays in the list.
  const std::string end = " sources have multiple " + field_name + " qualifiers";
  const auto item = std::find_if(items->begin(), items->end(), [&](const ClickableItem& one) {
    return one.description.ends_with(end);
  });
  if (item == items->end()) return {};
  ItemList taken{std::move(*item)};
  // The item goes out of the list as it is handed over, so it can't be taken for another field.
  items->erase(item);
  return taken;
}

// The values of one field, sorted, and the item for sources that have several.
ClickableItem AnalyzeGlobalSrcVals(const std::vector<std::string>& sources,
                                   std::span<const GlobalSrcVal> values, ItemList multiple) {
  constexpr DiscrepancyType kType = DISC_SOURCE_QUALS_KELVASK;
  // There must be at least one value, as the field's name comes from the first. The runs that the
  // caller passes are never empty.
  const std::string name = SummarizeFieldType(values[0].field);
  std::vector<std::string> present, missing, unique;
  for (const GlobalSrcVal& one : values) present.push_back(one.item_text);
  // The values come in order of qual_value. The comparison with the sources below needs their item
  // texts in the order that the sources have, which the caller sorted by the same function.
  heap_sort(present, compare_any_case);
  // Different sources may have the same text: each takes one away.
  auto found = present.begin();
  // Both lists are walked in step. With sources A, B, B, C and values from A and B, the first B
  // uses up the only B, so the second B and C are missing.
  for (const std::string& source : sources) {
    if (found != present.end() && compare_any_case(source, *found) == 0) {
      ++found;
    } else {
      missing.push_back(source);
    }
  }
  const bool some_missing = !missing.empty();

  ClickableItem item;
  item.item_type = kType;
  add_item(&item.subcategories, kType, "%d sources are missing %s", text_objects(missing), {name});
  size_t groups = 0, largest = 0;
  // Case matters here: values that differ only in case form separate runs. The sorting by
  // SortVnpByGlobalSrcVal, which compares values in the same way, keeps equal ones together.
  const auto have_same_value = [](const GlobalSrcVal& a, const GlobalSrcVal& b) {
    return a.qual_value == b.qual_value;
  };
  for (const auto run : runs_of(values, have_same_value)) {
    std::vector<std::string> group;
    for (const GlobalSrcVal& one : run) group.push_back(one.item_text);
    // A value that only one source has makes no group; such sources are collected for one common
    // item at the end.
    if (group.size() == 1) {
      unique.push_back(group[0]);
      continue;
    }
    ++groups;
    largest = std::max(largest, group.size());
    add_item(&item.subcategories, kType, "%d sources have '%s' for %s", text_objects(group),
             {run[0].qual_value, name});
  }
  // Only sources that have a value count. With five sources and the values X, X, Y there is one
  // group of 2 among 3 values, which gives "some missing, some duplicate". With X, X, X it would
  // be "some missing, all same".
  const char* kind = groups == 0                               ? "all unique"
                     : groups == 1 && largest == values.size() ? "all same"
                                                               : "some duplicate";
  item.description = described("%s (%s, %s%s)", 0,
                               {name, some_missing ? "some missing" : "all present", kind,
                                multiple.empty() ? "" : ", some multi"});
  // If each source has a value of its own, the item lists the sources itself; otherwise they
  // appear only below it.
  if (groups == 0 && !some_missing) item.item_list = text_objects(sources);
  append(&item.subcategories, std::move(multiple));
  add_item(&item.subcategories, kType, "%d sources have unique values for %s", text_objects(unique),
           {name});
  return item;
}

// Field comes first and value second, because the runs by field, and within them the runs by
// value, are taken from neighbours. The item text only settles the order within a group.
int SortVnpByGlobalSrcVal(const GlobalSrcVal& a, const GlobalSrcVal& b) {
  int order = CompareFieldTypes(a.field, b.field);
  if (order == 0) order = a.qual_value.compare(b.qual_value);
  return order != 0 ? order : a.item_text.compare(b.item_text);
}

// One item for each field: who lacks it, and who has the same value.
ItemList GetMissingAndInconsistentDiscrepanciesFromGlobalSrcValList(GlobalDiscrepReport* report) {
  ItemList items;
  CollateDiscrepancyReports(&report->multiple_source_qualifiers);
  // The sources must be in this order before the first field is analyzed, since each analysis
  // walks them beside its own sorted texts.
  heap_sort(report->sources, compare_any_case);
  heap_sort(report->source_values, SortVnpByGlobalSrcVal);
  const auto are_of_same_field = [](const GlobalSrcVal& a, const GlobalSrcVal& b) {
    return a.field == b.field;
  };
  // The fields come from the values, so a field that no source has a value for gets no item, not
  // even for missing ones.
  for (const auto values : runs_of(report->source_values, are_of_same_field)) {
    ItemList multiple = ExtractMultiForQualFromList(&report->multiple_source_qualifiers,
                                                    SummarizeFieldType(values[0].field));
    items.push_back(AnalyzeGlobalSrcVals(report->sources, values, std::move(multiple)));
  }
  return items;
}

}  // namespace

void AddSeqEntryToGlobalDiscrepReport(SeqEntry* entry, GlobalDiscrepReport* report,
                                      std::string_view file_name) {
  if (!entry || !entry->data.pointer_value || !report) return;
  index_features_once(entry->data.pointer_value);
  const bool use_tables = report->output_config.use_feature_table_format;
  const Entries entries(&entry, 1);

  GatheredValues tags, missing_tags, databases, bad_proteins;
  ProductSetValues products;
  each_genome_feature(entries,
                      [&](SeqFeat* feature) { CheckGeneLocusTag(feature, &tags, &missing_tags); });
  CheckGenProdSetsInSeqEntry(entry, &products);
  each_sequence(entries, [&](Bioseq* sequence) {
    FindProteinIDCallback(sequence, &databases, &bad_proteins);
  });
  // Adjacent genes are sought while the tags still refer to features of this record, so this has
  // to come before keep turns them into text. The sorting brings equal tags together first.
  if (!tags.empty()) {
    sort_by_value(&tags);
    ItemList adjacent;
    FindAdjacentDuplicateLocusTagGenes(&adjacent, tags);
    SaveStringsForDiscrepancyItemList(&adjacent, use_tables, file_name);
    append(&report->adjacent_locus_tags, std::move(adjacent));
  }
  // Turns the values into text and moves them behind those of earlier records. The lists passed in
  // are used up.
  const auto keep = [&](GatheredValues* all, GatheredValues values) {
    ConvertGlobalDiscrepancyListToText(&values, use_tables, file_name);
    all->insert(all->end(), std::make_move_iterator(values.begin()),
                std::make_move_iterator(values.end()));
  };
  keep(&report->locus_tags, std::move(tags));
  keep(&report->missing_locus_tags, std::move(missing_tags));
  keep(&report->products.protein_ids, std::move(products.protein_ids));
  keep(&report->products.transcript_ids, std::move(products.transcript_ids));
  keep(&report->products.missing_transcripts, std::move(products.missing_transcripts));
  keep(&report->protein_databases, std::move(databases));
  keep(&report->bad_proteins, std::move(bad_proteins));

  // The tags, product IDs and databases above are gathered whatever tests are on; only the source
  // qualifiers and the feature counts depend on their switches.
  const TestSwitches& wanted = report->config.tests_enabled;
  if (wanted[DISC_SOURCE_QUALS_KELVASK]) {
    AddSourceQualReportInfoToGlobalDiscrepReport(entry, report, file_name);
  }
  if (wanted[DISC_FEATURE_COUNT]) {
    FeatureCountList counts = count_features(entries);
    SaveFeatureCountSequenceIds(&counts, file_name);
    std::ranges::move(counts, std::back_inserter(report->feature_counts));
  }

  // A copy, because the switches in the report must stay as they are for the next record.
  TestSwitches others = wanted;
  for (const DiscrepancyType type : kOwnTests) others[type] = false;
  ItemList found = CollectDiscrepancies(&others, entries, report->taxonomy_lookup);
  // The items still refer to objects of the entry, so they become text before they are kept.
  SaveStringsForDiscrepancyItemList(&found, use_tables, file_name);
  append(&report->collected, std::move(found));
}

void WriteGlobalDiscrepancyReport(GlobalDiscrepReport* report, std::FILE* file) {
  if (!report || !file) return;
  ItemList items = locus_tag_items(report);
  append(&items, product_items(report));
  append(&items, GetMissingAndInconsistentDiscrepanciesFromGlobalSrcValList(report));
  CollateDiscrepancyReports(&report->repeated_source_values);
  append(&items, std::move(report->repeated_source_values));
  // Adds up each subtype over all sequences: 3 coding regions on one and 5 on another give 8. The
  // sums are wider than the single counts, and the map puts the items in order of subtype.
  std::map<uint8_t, int64_t> feature_totals;
  for (const SequenceCounts& one : report->feature_counts) {
    for (const auto& [subtype, count] : one.counts) feature_totals[subtype] += count;
  }
  for (const auto& [subtype, total] : feature_totals) {
    // No runs are passed, so this summary gives totals without comparing the counts of single
    // sequences.
    items.push_back(AddFeatureTypeSummary(subtype, {}, total));
  }
  // The items of the ordinary tests stay in a list of their own and follow the others in both the
  // summary and the detailed part.
  CollateDiscrepancyReports(&report->collected);

  std::fputs("Discrepancy Report Results\n\nSummary\n", file);
  WriteDiscrepancyReportSummary(items, file);
  WriteDiscrepancyReportSummary(report->collected, file);
  std::fputs("\n\nDetailed Report\n\n", file);
  WriteKelvaskReport(items, file, report->output_config, true);
  WriteKelvaskReport(report->collected, file, report->output_config, true);
}

}  // namespace quorl
