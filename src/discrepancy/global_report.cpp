#include "discrepancy/global_report.h"

#include <algorithm>

#include "discrepancy/item_text.h"
#include "discrepancy/report.h"
#include "discrepancy/source_table.h"
#include "discrepancy/walks.h"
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

int compare_any_case(const std::string& a, const std::string& b) {
  return Qel_StrICmp(a.c_str(), b.c_str());
}

ObjectList text_objects(std::span<const std::string> texts) {
  ObjectList objects;
  for (const std::string& text : texts) objects.push_back({0, nullptr, text});
  return objects;
}

}  // namespace

void GlobalDiscrepReport::add(SeqEntry* entry, std::string_view file_name) {
  if (!entry || !entry->data.pointer_value) return;
  index_features_once(entry->data.pointer_value);
  const bool use_tables = output_config.use_feature_table_format;
  const Entries entries(&entry, 1);

  GatheredValues tags, missing_tags, databases, bad_proteins;
  ProductSetValues products;
  each_genome_feature(entries,
                      [&](SeqFeat* feature) { gather_locus_tag(feature, &tags, &missing_tags); });
  CheckGenProdSetsInSeqEntry(entry, &products);
  each_sequence(entries,
                [&](Bioseq* sequence) { gather_protein_id(sequence, &databases, &bad_proteins); });
  if (!tags.empty()) {
    sort_by_value(&tags);
    ItemList adjacent;
    FindAdjacentDuplicateLocusTagGenes(&adjacent, tags);
    SaveStringsForDiscrepancyItemList(&adjacent, use_tables, file_name);
    append(&adjacent_genes_, std::move(adjacent));
  }
  const auto keep = [&](GatheredValues* all, GatheredValues values) {
    for (GlobalDiscrepancy& one : values) {
      ObjectList object{std::move(one.object)};
      save_texts(&object, use_tables, file_name);
      all->push_back({std::move(one.value), std::move(object[0])});
    }
  };
  keep(&locus_tags_, std::move(tags));
  keep(&missing_locus_tags_, std::move(missing_tags));
  keep(&products_.protein_ids, std::move(products.protein_ids));
  keep(&products_.transcript_ids, std::move(products.transcript_ids));
  keep(&products_.missing_transcripts, std::move(products.missing_transcripts));
  keep(&protein_databases_, std::move(databases));
  keep(&bad_proteins_, std::move(bad_proteins));

  if (config.tests_enabled[DISC_SOURCE_QUALS_KELVASK]) add_sources(entry, file_name);
  if (config.tests_enabled[DISC_FEATURE_COUNT]) {
    for (SequenceCounts& one : count_features(entries)) {
      one.sequence = {0, nullptr, GetDiscrepancyItemText(one.sequence, file_name)};
      feature_counts_.push_back(std::move(one));
    }
  }

  TestSwitches others = config.tests_enabled;
  for (const DiscrepancyType type : kOwnTests) others[type] = false;
  ItemList found = CollectDiscrepancies(&others, entries, taxonomy_lookup);
  SaveStringsForDiscrepancyItemList(&found, use_tables, file_name);
  append(&collected_, std::move(found));
}

void GlobalDiscrepReport::add_sources(SeqEntry* entry, std::string_view file_name) {
  const SourceTable table({&entry, 1});
  ItemList repeated;
  table.FindRepeatedFieldValues(&repeated, DISC_SOURCE_QUALS_KELVASK);
  SaveStringsForDiscrepancyItemList(&repeated, false, file_name);
  append(&repeated_values_, std::move(repeated));
  std::vector<std::string> sources;
  for (const DiscrepancyObject& one : table.sources()) {
    sources.push_back(GetDiscrepancyItemText(one, file_name));
  }
  for (size_t field = 0; field < table.fields().size(); ++field) {
    ItemList multiple = table.FindMultipleSourceQuals(field);
    SaveStringsForDiscrepancyItemList(&multiple, false, file_name);
    append(&multiple_qualifiers_, std::move(multiple));
    for (size_t row = 0; row < sources.size(); ++row) {
      const auto& value = table.value(field, row);
      if (!value || Qel_StringHasNoText(value->c_str())) continue;
      source_values_.push_back({table.fields()[field], *value, sources[row]});
    }
  }
  sources_.insert(sources_.end(), sources.begin(), sources.end());
}

ItemList GlobalDiscrepReport::locus_tag_items() {
  ItemList items;
  if (locus_tags_.empty()) return items;
  sort_by_value(&locus_tags_);
  ReportMissingFields(&items, missing_locus_tags_, kMissingLocusTags, MISSING_LOCUS_TAGS);
  CollateDiscrepancyReports(&adjacent_genes_);
  ItemList duplicates = ReportNonUniqueGlobalDiscrepancy(
      locus_tags_, kDuplicateLocusTags, kOneDuplicateLocusTag, DUPLICATE_LOCUS_TAGS, true);
  append(duplicates.empty() ? &duplicates : &duplicates[0].subcategories,
         std::move(adjacent_genes_));
  append(&items, std::move(duplicates));
  append(&items, ReportInconsistentGlobalDiscrepancyPrefixes(locus_tags_, kLocusTagPrefix,
                                                             INCONSISTENT_LOCUS_TAG_PREFIX));
  ReportBadLocusTagFormat(&items, locus_tags_);
  return items;
}

ItemList GlobalDiscrepReport::product_items() {
  for (GatheredValues* values :
       {&products_.protein_ids, &products_.transcript_ids, &protein_databases_}) {
    sort_by_value(values);
  }
  ItemList items = ReportNonUniqueGlobalDiscrepancy(
      products_.protein_ids, "%d coding regions have non-unique protein IDs",
      "%d coding regions have protein ID %s", DUP_GENPRODSET_PROTEIN, true);
  append(&items, ReportInconsistentGlobalDiscrepancyPrefixes(
                     products_.protein_ids, kProteinIdPrefix, INCONSISTENT_PROTEIN_ID));
  if (!products_.transcript_ids.empty()) {
    ReportMissingFields(&items, products_.missing_transcripts,
                        "%d mRNAs have missing transcript IDs", MISSING_GENPRODSET_TRANSCRIPT_ID);
    append(&items, ReportNonUniqueGlobalDiscrepancy(products_.transcript_ids,
                                                    "%d mRNAs have non-unique transcript IDs",
                                                    "%d mRNAs have non-unique transcript ID %s",
                                                    DISC_DUP_GENPRODSET_TRANSCRIPT_ID, true));
  }
  ReportMissingFields(&items, bad_proteins_, kBadProteinIds, MISSING_PROTEIN_ID);
  append(&items, ReportInconsistentGlobalDiscrepancyStrings(protein_databases_, kProteinIdPrefix,
                                                            INCONSISTENT_PROTEIN_ID));
  return items;
}

// The item for a field, by its whole name: one name may begin like another.
ItemList GlobalDiscrepReport::take_multiple(const std::string& field_name) {
  const std::string end = " sources have multiple " + field_name + " qualifiers";
  const auto item = std::find_if(multiple_qualifiers_.begin(), multiple_qualifiers_.end(),
                                 [&](const auto& one) { return one.description.ends_with(end); });
  if (item == multiple_qualifiers_.end()) return {};
  ItemList taken{std::move(*item)};
  multiple_qualifiers_.erase(item);
  return taken;
}

ItemList GlobalDiscrepReport::source_items() {
  ItemList items;
  CollateDiscrepancyReports(&multiple_qualifiers_);
  heap_sort(sources_, compare_any_case);
  heap_sort(source_values_, [](const GlobalSrcVal& a, const GlobalSrcVal& b) {
    int order = CompareFieldTypes(a.field, b.field);
    if (order == 0) order = a.value.compare(b.value);
    return order != 0 ? order : a.source.compare(b.source);
  });
  const std::span<const GlobalSrcVal> values = source_values_;
  for (size_t at = 0, end; at < values.size(); at = end) {
    for (end = at; end < values.size() && values[end].field == values[at].field; ++end) {
    }
    items.push_back(AnalyzeGlobalSrcVals(values.subspan(at, end - at),
                                         take_multiple(SummarizeFieldType(values[at].field))));
  }
  return items;
}

// The values of one field, sorted, and the item for sources that have several.
ClickableItem GlobalDiscrepReport::AnalyzeGlobalSrcVals(std::span<const GlobalSrcVal> values,
                                                        ItemList multiple) const {
  constexpr DiscrepancyType kType = DISC_SOURCE_QUALS_KELVASK;
  const std::string name = SummarizeFieldType(values[0].field);
  std::vector<std::string> present, missing, unique;
  for (const GlobalSrcVal& one : values) present.push_back(one.source);
  heap_sort(present, compare_any_case);
  // Different sources may have the same text: each takes one away.
  auto found = present.begin();
  for (const std::string& source : sources_) {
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
  for (size_t at = 0, end; at < values.size(); at = end) {
    std::vector<std::string> group;
    for (end = at; end < values.size() && values[end].value == values[at].value; ++end) {
      group.push_back(values[end].source);
    }
    if (group.size() == 1) {
      unique.push_back(group[0]);
      continue;
    }
    ++groups;
    largest = std::max(largest, group.size());
    add_item(&item.subcategories, kType, "%d sources have '%s' for %s", text_objects(group),
             {values[at].value, name});
  }
  const char* kind = groups == 0                               ? "all unique"
                     : groups == 1 && largest == values.size() ? "all same"
                                                               : "some duplicate";
  item.description = described("%s (%s, %s%s)", 0,
                               {name, some_missing ? "some missing" : "all present", kind,
                                multiple.empty() ? "" : ", some multi"});
  if (groups == 0 && !some_missing) item.item_list = text_objects(sources_);
  append(&item.subcategories, std::move(multiple));
  add_item(&item.subcategories, kType, "%d sources have unique values for %s", text_objects(unique),
           {name});
  return item;
}

void GlobalDiscrepReport::write(std::FILE* file) {
  if (!file) return;
  ItemList items = locus_tag_items();
  append(&items, product_items());
  append(&items, source_items());
  CollateDiscrepancyReports(&repeated_values_);
  append(&items, std::move(repeated_values_));
  for (const auto& [subtype, on_sequences] : counts_by_type(feature_counts_)) {
    items.push_back(AddFeatureTypeSummary(subtype, on_sequences));
  }
  CollateDiscrepancyReports(&collected_);

  std::fputs("Discrepancy Report Results\n\nSummary\n", file);
  WriteDiscrepancyReportSummary(items, file);
  WriteDiscrepancyReportSummary(collected_, file);
  std::fputs("\n\nDetailed Report\n\n", file);
  WriteKelvaskReport(items, file, output_config, true);
  WriteKelvaskReport(collected_, file, output_config, true);
}

}  // namespace quorl
