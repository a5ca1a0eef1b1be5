// The source qualifier report: which qualifiers some sources lack, and which values they share.

#include "discrepancy/item_text.h"
#include "discrepancy/runs.h"
#include "discrepancy/source_table.h"
#include "discrepancy/tests/tests.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/settings/config_values.h"
#include "runtime/text/text.h"

namespace quorl {
namespace {

struct FieldFindings {
  ItemList missing, shared;
  ObjectList unique;
};

// `missing_type` and `shared_type` are those of the items.
FieldFindings compare_values(const SourceTable& table, size_t field, DiscrepancyType missing_type,
                             DiscrepancyType shared_type) {
  std::vector<size_t> rows(table.row_count());
  for (size_t row = 0; row < rows.size(); ++row) rows[row] = row;
  const auto compare = [&](size_t a, size_t b) {
    const auto &of_a = table.value(field, a), &of_b = table.value(field, b);
    return Qel_StringCmp(of_a ? of_a->c_str() : nullptr, of_b ? of_b->c_str() : nullptr);
  };
  heap_sort(rows, compare);

  FieldFindings found;
  const std::string name = SummarizeFieldType(table.fields()[field]);
  const auto have_same_value = [&](size_t a, size_t b) { return compare(a, b) == 0; };
  for (const auto run : runs_of(rows, have_same_value)) {
    ObjectList sources = objects_in(run, [&](size_t row) { return table.sources()[row]; });
    const auto& value = table.value(field, run[0]);
    const bool is_missing = !value || (Qel_StringHasNoText(value->c_str()) &&
                                       !IsNonTextFieldType(table.fields()[field]));
    if (!is_missing && sources.size() == 1) {
      found.unique.push_back(sources[0]);
      continue;
    }
    sort_by_item_text(&sources);
    if (is_missing) {
      add_item(&found.missing, missing_type, "%d sources are missing %s", std::move(sources),
               {name});
    } else {
      add_item(&found.shared, shared_type, "%d sources have '%s' for %s", std::move(sources),
               {*value, name});
    }
  }
  sort_descending(&found.shared);
  return found;
}

ClickableItem SourceQualProblemItem(const SourceTable& table, size_t field, FieldFindings found,
                                    DiscrepancyType type) {
  const std::string name = SummarizeFieldType(table.fields()[field]);
  const size_t missing = ItemListFromSubcategories(found.missing).size();
  const bool all_same =
      found.shared.size() == 1 && found.shared[0].item_list.size() + missing == table.row_count();
  const char* kind = found.shared.empty() ? "all unique" : all_same ? "all same" : "some duplicate";
  ItemList multiple = table.FindMultipleSourceQuals(field);

  ClickableItem item;
  item.item_type = type;
  item.description = described("%s (%s, %s%s)", 0,
                               {name, missing > 0 ? "some missing" : "all present", kind,
                                multiple.empty() ? "" : ", some multi"});
  if (found.missing.empty() && found.shared.empty()) {
    item.item_list = table.sources();
  } else {
    append(&item.subcategories, std::move(found.missing));
    append(&item.subcategories, std::move(found.shared));
    sort_by_item_text(&found.unique);
    add_item(&item.subcategories, type, "%d sources have unique values for %s",
             std::move(found.unique), {name});
  }
  append(&item.subcategories, std::move(multiple));
  return item;
}

bool shows_report_expanded() {
  char value[30] = "";
  Qel_GetAppParam("TARVIXCUSTOM", "ONCALLERTOOL", "EXPAND_SRCQUAL_REPORT", nullptr, value,
                  sizeof value);
  return Qel_StrICmp(value, "TRUE") == 0;
}

void AddDiscrepanciesForSourceQualComboList(ItemList* items, const SourceTable& table,
                                            DiscrepancyType type) {
  ItemList problems;
  for (size_t field = 0; field < table.fields().size(); ++field) {
    const bool is_last = field + 1 == table.fields().size();
    problems.push_back(
        SourceQualProblemItem(table, field,
                              compare_values(table, field, is_last ? DISC_MISSING_SRC_QUAL : type,
                                             is_last ? DISC_DUP_SRC_QUAL : type),
                              type));
  }
  if (problems.empty()) return;
  items->push_back(heading_item(type, "Source Qualifier Report", std::move(problems)));
  items->back().expanded = shows_report_expanded();
}

void CheckBioSourceQualsEx(ItemList* items, Entries entries, DiscrepancyType type) {
  const SourceTable table(entries);
  if (table.row_count() == 0) return;
  AddDiscrepanciesForSourceQualComboList(items, table, type);
  table.FindRepeatedFieldValues(items, type);
}

}  // namespace

void CheckBioSourceQuals(ItemList* items, Entries entries) {
  for (size_t i = 0; i < entries.size(); ++i) {
    CheckBioSourceQualsEx(items, entries.subspan(i, 1), DISC_SRC_QUAL_PROBLEM);
  }
}

void CheckBioSourceQualsKelvask(ItemList* items, Entries entries) {
  CheckBioSourceQualsEx(items, entries, DISC_SOURCE_QUALS_KELVASK);
}

}  // namespace quorl
