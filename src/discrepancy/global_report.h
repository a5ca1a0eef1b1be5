// The discrepancy report over many records, mostly one file after another. Values that must be
// unique or alike are compared across all of them.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "discrepancy/collect.h"
#include "discrepancy/feature_counts.h"
#include "discrepancy/tests/locus_tags.h"

namespace quorl {

// One qualifier of one source.
struct GlobalSrcVal {
  FieldType field;
  std::string qual_value;
  std::string item_text;  // of the source
};

struct GlobalDiscrepReport {
  // Set by the caller before the first record is added.
  DiscrepancyConfig config;
  DiscReportOutputConfig output_config;
  TaxonomyLookup taxonomy_lookup;

  // What the records had, all of it as text.
  GatheredValues locus_tags, missing_locus_tags;
  ProductSetValues products;
  GatheredValues bad_proteins, protein_databases;
  ItemList adjacent_locus_tags;
  std::vector<GlobalSrcVal> source_values;
  std::vector<std::string> sources;
  ItemList repeated_source_values, multiple_source_qualifiers;
  FeatureCountList feature_counts;
  ItemList collected;  // what the other tests found
};

// Keeps nothing but texts: the entry may be freed afterwards.
void AddSeqEntryToGlobalDiscrepReport(SeqEntry* entry, GlobalDiscrepReport* report,
                                      std::string_view file_name);
// Once, at the end: takes what was gathered.
void WriteGlobalDiscrepancyReport(GlobalDiscrepReport* report, std::FILE* file);

}  // namespace quorl
