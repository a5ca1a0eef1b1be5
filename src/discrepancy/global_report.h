// The discrepancy report over many records, mostly one file after another. Values that must be
// unique or alike are compared across all of them.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

#include "discrepancy/collect.h"
#include "discrepancy/feature_counts.h"
#include "discrepancy/tests/locus_tags.h"

namespace quorl {

class GlobalDiscrepReport {
 public:
  DiscrepancyConfig config;
  DiscReportOutputConfig output_config;
  TaxonomyLookup taxonomy_lookup;

  // Keeps nothing but texts: the entry may be freed afterwards.
  void add(SeqEntry* entry, std::string_view file_name);
  // Once, at the end: takes what was gathered.
  void write(std::FILE* file);

 private:
  // One qualifier of one source.
  struct GlobalSrcVal {
    FieldType field;
    std::string value, source;
  };

  void add_sources(SeqEntry* entry, std::string_view file_name);
  ItemList locus_tag_items();
  ItemList product_items();
  ItemList source_items();
  ClickableItem AnalyzeGlobalSrcVals(std::span<const GlobalSrcVal> values, ItemList multiple) const;
  ItemList take_multiple(const std::string& field_name);

  GatheredValues locus_tags_, missing_locus_tags_;
  ProductSetValues products_;
  GatheredValues protein_databases_, bad_proteins_;
  ItemList adjacent_genes_;
  std::vector<GlobalSrcVal> source_values_;
  std::vector<std::string> sources_;
  ItemList repeated_values_, multiple_qualifiers_;
  std::vector<SequenceCounts> feature_counts_;
  ItemList collected_;
};

}  // namespace quorl
