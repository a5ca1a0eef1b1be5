// Names of organisms that don't agree with the strain, culture collection, voucher or authority.
#include <algorithm>

#include "discrepancy/phrases.h"
#include "discrepancy/runs.h"
#include "discrepancy/tests/tests.h"
#include "discrepancy/walks.h"
#include "record_utils/fields/field_values.h"
#include "record_utils/texts.h"
#include "runtime/lists/heap_sort.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"

namespace quorl {
namespace {

constexpr FieldType kStrainAndCollection[] = {{FIELD_SOURCE, SOURCEFIELD_STRAIN},
                                              {FIELD_SOURCE, SOURCEFIELD_CULTURE_COLLECTION}};

std::string_view view(const char* text) { return text ? text : std::string_view(); }

template <class Test>
bool has_modifier(const BioSource* source, Test test) {
  for (const OrgMod& one : each(modifiers_of(source))) {
    if (test(one.subtype, view(one.subname))) return true;
  }
  return false;
}

// ---- The same value on sources of different organisms

struct TaxNameConflict {
  const char *value, *taxname;
  DiscrepancyObject object;
};

template <class Qualifies>
void CollectTaxnameConflictDiscrepancies(ItemList* items, Entries entries, DiscrepancyType type,
                                         const char* label, Qualifies qualifies) {
  std::vector<TaxNameConflict> sources;
  each_source(entries, [&](const BioSource* source, const DiscrepancyObject& object) {
    for (const OrgMod& one : each(modifiers_of(source))) {
      if (!qualifies(one)) continue;
      sources.push_back({one.subname, taxname_of(source), object});
      return;
    }
  });
  heap_sort(sources, [](const TaxNameConflict& a, const TaxNameConflict& b) {
    const int order = Qel_StringICmp(a.value, b.value);
    return order != 0 ? order : Qel_StringICmp(a.taxname, b.taxname);
  });
  const auto have_same_value = [](const TaxNameConflict& a, const TaxNameConflict& b) {
    return Qel_StringICmp(a.value, b.value) == 0;
  };
  ItemList conflicts;
  for (const auto run : runs_of(sources, have_same_value)) {
    // Sorted by name: if the first and the last one agree, all do.
    if (Qel_StringICmp(run.front().taxname, run.back().taxname) == 0) continue;
    add_item(&conflicts, type, "%d biosources have %s %s but do not have the same taxnames",
             objects_in(run, &TaxNameConflict::object), {label, view(run[0].value)});
  }
  if (conflicts.size() < 2) {
    append(items, std::move(conflicts));
    return;
  }
  items->push_back(parent_item(type,
                               "%d BioSources have " + std::string(label) + "/taxname conflicts",
                               std::move(conflicts)));
}

// ---- Strain and culture collection

constexpr std::string_view kATCCStrain = "ATCC ", kATCCCollection = "ATCC:";

// The number of a strain may go on with other names of it: "ATCC 123; DSM 45".
std::string_view first_number(std::string_view strain) {
  return trimmed(strain.substr(0, strain.find(';')));
}
bool is_same_number(std::string_view strain, std::string_view collection) {
  const std::string_view number = first_number(strain);
  return strain.find(';') == strain.npos ? collection == number : collection.starts_with(number);
}

bool IsATCCStrainInCultureCollectionForBioSource(const BioSource* source) {
  const auto has_match = [&](std::string_view number, bool is_strain) {
    if (trimmed(number).empty()) return true;
    return has_modifier(source, [&](uint8_t subtype, std::string_view value) {
      const std::string_view tag = is_strain ? kATCCCollection : kATCCStrain;
      if (subtype != (is_strain ? ORGMOD_CULTURE_COLLECTION : ORGMOD_STRAIN) ||
          !value.starts_with(tag)) {
        return false;
      }
      const std::string_view other = value.substr(tag.size());
      return is_strain ? is_same_number(number, other) : is_same_number(other, number);
    });
  };
  return !has_modifier(source, [&](uint8_t subtype, std::string_view value) {
    const bool is_strain = subtype == ORGMOD_STRAIN && value.starts_with(kATCCStrain);
    const bool is_collection =
        subtype == ORGMOD_CULTURE_COLLECTION && value.starts_with(kATCCCollection);
    return (is_strain || is_collection) && !has_match(value.substr(kATCCStrain.size()), is_strain);
  });
}

// Colons and blanks don't count, but for those behind the last character.
bool MatchExceptSpaceColon(std::string_view a, std::string_view b) {
  const auto is_ignored = [](char c) { return c == ':' || is_space(c); };
  size_t i = 0, j = 0;
  while (i < a.size() && j < b.size()) {
    if (is_ignored(a[i])) {
      ++i;
    } else if (is_ignored(b[j])) {
      ++j;
    } else if (a[i++] != b[j++]) {
      return false;
    }
  }
  return i == a.size() && j == b.size();
}

bool BioSourceHasConflictingStrainAndCultureCollectionValues(const BioSource* source) {
  return has_modifier(source, [&](uint8_t subtype, std::string_view strain) {
    return subtype == ORGMOD_STRAIN &&
           has_modifier(source, [&](uint8_t other, std::string_view collection) {
             return other == ORGMOD_CULTURE_COLLECTION &&
                    !MatchExceptSpaceColon(strain, collection);
           });
  });
}

// ---- Names

bool has_division(const BioSource* source, const char* division, bool any_case) {
  const OrgName* name = source->org ? source->org->orgname : nullptr;
  if (!name) return false;
  return (any_case ? Qel_StringICmp(name->div, division) : Qel_StringCmp(name->div, division)) == 0;
}

// "Bacillus sp. X12" has the strain X12.
bool HasMissingBacteriaStrain(const BioSource* source) {
  constexpr std::string_view kSpecies = " sp. ";
  const std::string_view taxname = view(taxname_of(source));
  const size_t at = taxname.find(kSpecies);
  if (at == taxname.npos || !has_division(source, "BCT", false)) return false;
  const std::string_view strain = taxname.substr(at + kSpecies.size());
  const bool has_parentheses = strain.ends_with(')') && strain.find('(') != strain.npos;
  if (trimmed(strain).empty() || has_parentheses) return false;
  return !has_modifier(source, [&](uint8_t subtype, std::string_view value) {
    return subtype == ORGMOD_STRAIN && value == strain;
  });
}

bool IsTrinomialWithoutQualifier(const BioSource* source) {
  struct Rank {
    const char* keyword;
    uint16_t field;
  };
  constexpr Rank kRanks[] = {{" f. sp.", SOURCEFIELD_FORMA_SPECIALIS},
                             {" f.", SOURCEFIELD_FORMA},
                             {" subsp.", SOURCEFIELD_SUB_SPECIES},
                             {" var.", SOURCEFIELD_VARIETY},
                             {" pv.", SOURCEFIELD_PATHOVAR}};
  const std::string_view taxname = view(taxname_of(source));
  if (has_division(source, "VRL", true)) return false;
  for (const Rank& rank : kRanks) {
    const size_t at = find_text(taxname, rank.keyword, {});
    if (at == taxname.npos) continue;
    std::string_view name = taxname.substr(at + std::strlen(rank.keyword));
    while (!name.empty() && is_space(name.front())) name.remove_prefix(1);
    return !name.empty() && GetSourceQualFromBioSource(source, rank.field) != name;
  }
  return false;
}

// An authority repeats genus and species.
bool DoAuthorityAndTaxnameConflict(const BioSource* source) {
  const std::string_view taxname = view(taxname_of(source));
  const OrgMod* authority = first_modifier(source, ORGMOD_AUTHORITY);
  if (trimmed(taxname).empty() || !authority) return false;
  const size_t first = taxname.find(' ');
  const size_t second = first == taxname.npos ? first : taxname.find(' ', first + 1);
  return !view(authority->subname).starts_with(taxname.substr(0, second));
}

// ---- Human hosts

constexpr std::string_view kHuman = "human", kHumanSpecies = "Homo sapiens";

// A "non-human primate" is none.
size_t find_human(std::string_view host, size_t start = 0) {
  size_t at = find_phrase(host, kHuman, false, true, start);
  const auto is_negated = [&](std::string_view non) {
    return at != host.npos && EndsWithPattern(non, host.substr(0, at));
  };
  while (is_negated("non-") || is_negated("non ")) {
    at = find_phrase(host, kHuman, false, true, at + 1);
  }
  return at;
}

std::string with_species_name(std::string host) {
  for (size_t at = 0; (at = find_human(host, at)) != host.npos; at += kHumanSpecies.size()) {
    host.replace(at, kHuman.size(), kHumanSpecies);
  }
  return host;
}

// "Homo sapiens (human)" has the species already.
bool is_human_host(uint8_t subtype, std::string_view host) {
  return subtype == ORGMOD_NAT_HOST && find_human(host) != host.npos &&
         !DoesStringContainPhrase(host, kHumanSpecies, false, false);
}

}  // namespace

void CollectSpecVoucherTaxnameDiscrepancies(ItemList* items, Entries entries) {
  CollectTaxnameConflictDiscrepancies(
      items, entries, DISC_SPECVOUCHER_TAXNAME_MISMATCH, "specimen voucher", [](const OrgMod& one) {
        return one.subtype == ORGMOD_SPECIMEN_VOUCHER &&
               !DoesStringContainPhrase(view(one.subname), "s.n.", true, true) &&
               !DoesStringContainPhrase(view(one.subname), "sn", true, true);
      });
}

void CollectStrainTaxnameDiscrepancies(ItemList* items, Entries entries) {
  CollectTaxnameConflictDiscrepancies(
      items, entries, DISC_STRAIN_TAXNAME_MISMATCH, "strain",
      [](const OrgMod& one) { return one.subtype == ORGMOD_STRAIN; });
}

void CheckATCCStrainCultureCollConflict(ItemList* items, Entries entries) {
  add_item(items, DUP_DISC_ATCC_CULTURE_CONFLICT,
           "%d biosources have conflicting ATCC strain and culture collection values",
           CollectBioSources(entries, [](const BioSource* source) {
             return !IsATCCStrainInCultureCollectionForBioSource(source);
           }));
}

// A source that has another number there keeps it: nobody knows which is right.
void AddATCCStrainToCultureColl(const ObjectList& objects, FixLog*) {
  for (const DiscrepancyObject& one : objects) {
    const BioSource* source = GetBioSourceFromObject(one.type, one.object);
    std::string_view number;
    const bool has_collection = has_modifier(source, [&](uint8_t subtype, std::string_view value) {
      if (subtype == ORGMOD_STRAIN && number.empty() && value.starts_with(kATCCStrain)) {
        number = first_number(value.substr(kATCCStrain.size()));
      }
      return subtype == ORGMOD_CULTURE_COLLECTION && value.starts_with(kATCCCollection);
    });
    if (has_collection || number.empty()) continue;
    SetFieldValueForObject(one.type, one.object, kStrainAndCollection[1],
                           std::string(kATCCCollection).append(number).c_str(),
                           ExistingText::add_qual);
  }
}

void FindMissingBacteriaStrain(ItemList* items, Entries entries) {
  add_item(items, DISC_BACTERIA_MISSING_STRAIN,
           "%d bacterial biosources have taxname 'Genus sp. strain' but no strain",
           CollectBioSources(entries, HasMissingBacteriaStrain));
}

void FindTrinomialWithoutQualifier(ItemList* items, Entries entries) {
  add_item(items, DISC_TRINOMIAL_SHOULD_HAVE_QUALIFIER,
           "%d trinomial sources lack corresponding qualifier",
           CollectBioSources(entries, IsTrinomialWithoutQualifier));
}

void CheckAuthorityTaxnameConflict(ItemList* items, Entries entries) {
  add_item(items, ONCALLER_CHECK_AUTHORITY, "%d biosources have taxname/authority conflict",
           CollectBioSources(entries, DoAuthorityAndTaxnameConflict));
}

// Only when no source has values that agree: then they were written by another rule.
void FindStrainCultureCollectionMismatch(ItemList* items, Entries entries) {
  bool has_other = false;
  ObjectList conflicts = CollectBioSources(entries, [&](const BioSource* source) {
    const bool conflict = BioSourceHasConflictingStrainAndCultureCollectionValues(source);
    has_other |= !conflict;
    return conflict;
  });
  if (has_other) return;
  MakeObjectListWithFields(&conflicts, kStrainAndCollection);
  add_item(items, ONCALLER_STRAIN_CULTURE_COLLECTION_MISMATCH,
           "%d organisms have conflicting strain and culture-collection values",
           std::move(conflicts));
}

void FindMultiSrc(ItemList* items, Entries entries) {
  add_item(items, ONCALLER_MULTISRC, "%d organisms have comma or semicolon in strain or isolate",
           CollectBioSources(entries, [](const BioSource* source) {
             return has_modifier(source, [](uint8_t subtype, std::string_view value) {
               return (subtype == ORGMOD_STRAIN || subtype == ORGMOD_ISOLATE) &&
                      value.find_first_of(",;") != value.npos;
             });
           }));
}

void FindMultipleCultureCollection(ItemList* items, Entries entries) {
  ObjectList found = CollectBioSources(entries, [](const BioSource* source) {
    int count = 0;
    return has_modifier(source, [&](uint8_t subtype, std::string_view) {
      return subtype == ORGMOD_CULTURE_COLLECTION && ++count > 1;
    });
  });
  MakeObjectListWithFields(&found, std::span(kStrainAndCollection).subspan(1));
  add_item(items, ONCALLER_MULTIPLE_CULTURE_COLLECTION,
           "%d organisms have multiple culture-collection qualifiers", std::move(found));
}

void FindHumanHosts(ItemList* items, Entries entries) {
  add_item(items, DISC_HUMAN_HOST, "%d organisms have 'human' host qualifiers",
           CollectBioSources(entries, [](const BioSource* source) {
             return has_modifier(source, is_human_host);
           }));
}

void FixHumanHosts(const ObjectList& objects, FixLog* log) {
  int64_t count = 0;
  for (const DiscrepancyObject& one : objects) {
    for (OrgMod& modifier : each(modifiers_of(GetBioSourceFromObject(one.type, one.object)))) {
      if (!is_human_host(modifier.subtype, view(modifier.subname))) continue;
      const std::string host = with_species_name(modifier.subname);
      Qel_MemFree(modifier.subname);
      modifier.subname = Qel_StringSave(host.c_str());
      ++count;
    }
  }
  if (count == 0) return;
  write_log(log, described("Changed %d host qualifiers from 'human' to 'Homo sapiens'\n", count));
}

}  // namespace quorl
