/*
 * Checks the text of specimen vouchers against a list of institution codes and posts what doesn't
 * fit. The list becomes a multimap that ignores case, and a lookup gives the nearest entry, not a
 * plain yes or no; so wrong capitals or a lacking country can be told from an unknown code. A
 * voucher is cut into institution and identifier, then the institution is looked up together with
 * its collection, and alone only when that fails. A further check compares a voucher with its
 * direct neighbour.
 */
#include "validator/source/vouchers.h"

#include <algorithm>
#include <map>
#include <string_view>

#include "objects/organism.h"
#include "runtime/text/text_scan.h"
#include "validator/data_files.h"
#include "validator/records.h"

namespace quorl {
namespace {

enum Holdings : uint8_t { HOLDS_BIO_MATERIAL = 1, HOLDS_CULTURES = 2, HOLDS_SPECIMENS = 4 };

// Makes codes that differ only in case equal as keys, so equal_range finds them together; a plain
// map would keep just one of them.
struct TextOrder {
  bool operator()(const std::string& a, const std::string& b) const {
    return Qel_StringICmp(a.c_str(), b.c_str()) < 0;
  }
};
using Institutions = std::multimap<std::string, uint8_t, TextOrder>;

// Lines of code, letters for what is held there (b, c, s), and more that isn't read here.
Institutions read_institutions() {
  Institutions institutions;
  const auto lines = data_file_lines("institution_codes.txt");
  for (const std::string& line : lines.value_or(std::vector<std::string>())) {
    const size_t tab = line.find('\t');
    // The letters count only when a second tab closes their field: "ABC", tab, "bs", tab gives 1 |
    // 4 = 5. A line with fewer tabs is kept with holdings of 0.
    const size_t end = tab == std::string::npos ? tab : line.find('\t', tab + 1);
    uint8_t holdings = 0;
    for (size_t i = tab; end != std::string::npos && i < end; ++i) {
      holdings |= line[i] == 'b'   ? HOLDS_BIO_MATERIAL
                  : line[i] == 'c' ? HOLDS_CULTURES
                  : line[i] == 's' ? HOLDS_SPECIMENS
                                   : 0;
    }
    // Without a tab, substr(0, npos) takes the whole line. Blank codes are dropped, so an empty
    // Known::code can only mean that nothing was found.
    const std::string_view code = trimmed(std::string_view(line).substr(0, tab));
    if (!code.empty()) institutions.emplace(code, holdings);
  }
  return institutions;
}

SharedContents<Institutions> shared_institutions;

const Institutions& SetupInstCollTable() { return shared_institutions.get(read_institutions); }

struct Known {
  std::string code;  // the first of the list that isn't before the one asked for; empty for none
  uint8_t holdings = 0;
};
// An exact match wins, then the first that differs only in case, then the next entry in order.
// With only "ATCC" listed, "atcc" and "ATC" both yield "ATCC", so a caller must compare
// Known::code with what it asked for before it uses the holdings.
Known CheckInstCollName(const std::string& code) {
  const auto [first, last] = SetupInstCollTable().equal_range(code);
  // Codes of different institutions may differ only in case.
  const auto exact = std::find_if(first, last, [&](const auto& one) { return one.first == code; });
  const auto found = exact != last ? exact : first;
  return found == SetupInstCollTable().end() ? Known() : Known{found->first, found->second};
}

// Codes that several countries use are listed as "XYZ<USA>".
bool needs_country(const std::string& code, const Known& known) {
  // begins_with has to come first, as it shows that the index is within known.code or at its
  // terminating zero: "XYZ" against "XYZ<USA>" reads '<' at 3.
  return begins_with(known.code.c_str(), code.c_str()) && known.code[code.size()] == '<';
}

// A modifier whose kind is held ends the check without a post. Otherwise the first kind held, in
// the order of kKinds, is suggested: holdings of 6 propose "culture_collection" for a
// bio_material. Holdings of 0 post nothing.
void check_kind(ValidStruct* state, const OrgMod* mod, const Known& known) {
  struct Kind {
    uint8_t subtype, holdings;
    const char* name;
  };
  constexpr Kind kKinds[] = {{ORGMOD_BIO_MATERIAL, HOLDS_BIO_MATERIAL, "bio_material"},
                             {ORGMOD_CULTURE_COLLECTION, HOLDS_CULTURES, "culture_collection"},
                             {ORGMOD_SPECIMEN_VOUCHER, HOLDS_SPECIMENS, "specimen_voucher"}};
  for (const Kind& kind : kKinds) {
    if (kind.subtype == mod->subtype && (known.holdings & kind.holdings)) return;
  }
  for (const Kind& kind : kKinds) {
    if (known.holdings & kind.holdings) {
      ValidErr(state, SEV_INFO, DescrError::WrongVoucherType, "Institution code %s should be %s",
               known.code.c_str(), kind.name);
      return;
    }
  }
}

// The caller has already looked up institution and collection as one code in vain, so an
// institution found here means that the collection is unknown. "DNA" needn't be listed, but goes
// only with bio_material.
void check_collection(ValidStruct* state, const OrgMod* mod, const std::string& institution,
                      const char* collection) {
  const char* code = institution.c_str();
  const Known known = CheckInstCollName(institution);
  if (known.code == institution) {
    if (!equal_text(collection, "DNA")) {
      ValidErr(state, SEV_WARNING, DescrError::BadCollectionCode,
               "Institution code %s exists, but collection %s:%s is not in list", code, code,
               collection);
    } else if (mod->subtype != ORGMOD_BIO_MATERIAL) {
      ValidErr(state, SEV_WARNING, DescrError::WrongVoucherType, "DNA should be bio_material");
    }
  } else if (needs_country(institution, known)) {
    ValidErr(state, SEV_WARNING, DescrError::BadInstitutionCode,
             "Institution code in %s:%s needs to be qualified with a <COUNTRY> designation", code,
             collection);
  } else {
    ValidErr(state, SEV_WARNING, DescrError::BadInstitutionCode,
             "Institution code %s:%s is not in list", code, collection);
  }
}

}  // namespace

// Cuts at the second colon if there is one, so that a collection stays with its institution:
// "UAM:Mamm:52179" gives "UAM:Mamm" and "52179", "ATCC:12345" gives "ATCC" and "12345". Further
// colons belong to the identifier.
std::optional<Voucher> ParseStructuredVoucher(const char* text) {
  if (Qel_StringLen(text) < 3) return std::nullopt;
  const std::string_view all = trimmed(text);
  size_t colon = all.find(':');
  if (colon == all.npos) return std::nullopt;
  const size_t second = all.find(':', colon + 1);
  if (second != all.npos) colon = second;
  Voucher voucher{std::string(all.substr(0, colon)), std::string(trimmed(all.substr(colon + 1)))};
  if (!has_text(voucher.institution.c_str()) || voucher.id.empty()) return std::nullopt;
  return voucher;
}

bool VoucherInstitutionIsValid(const char* code) {
  // The lookup also gives near entries, so equality is the test. has_text keeps an empty code from
  // matching the empty Known of an empty list.
  return has_text(code) && CheckInstCollName(code).code == code;
}

void ValidateOrgModVoucher(ValidStruct* state, const OrgMod* mod) {
  const char* text = mod->subname;
  if (!has_text(text)) return;
  const char* colon = std::strchr(text, ':');
  if (!colon) {
    if (mod->subtype == ORGMOD_CULTURE_COLLECTION) {
      ValidErr(state, SEV_ERROR, DescrError::UnstructuredVoucher,
               "Culture_collection should be structured, but is not");
    }
    return;
  }
  const auto voucher = ParseStructuredVoucher(text);
  // Tested apart from the parser's result: in "::5" that cuts at the second colon and has ":" on
  // its left, which isn't empty. front() needs a text that isn't blank, so the has_text test above
  // must stay before it.
  const bool no_institution = trimmed(text).front() == ':';
  if (!voucher || no_institution) {
    if (no_institution) {
      ValidErr(state, SEV_WARNING, DescrError::BadInstitutionCode,
               "Voucher is missing institution code");
    }
    const char* second = std::strchr(colon + 1, ':');
    // Looks behind the colon at which the parser cuts, so "UAM:Mamm:" lacks its identifier. A text
    // of ":" alone gets both posts.
    if (!has_text((second ? second : colon) + 1)) {
      ValidErr(state, SEV_WARNING, DescrError::BadVoucherID,
               "Voucher is missing specific identifier");
    }
    return;
  }

  const std::string& institution = voucher->institution;
  // For "UAM:Foo:1", with just "UAM" listed, the lookup of "UAM:Foo" fails, inner is 3, and
  // check_collection gets "UAM" and "Foo".
  const Known known = CheckInstCollName(institution);
  if (known.code == institution) {
    check_kind(state, mod, known);
  } else if (same_text(known.code.c_str(), institution.c_str())) {
    ValidErr(state, SEV_WARNING, DescrError::BadCollectionCode,
             "Institution code %s exists, but correct capitalization is %s", institution.c_str(),
             known.code.c_str());
  } else if (begins_with(institution.c_str(), "personal")) {
    // Has to stand before the tests for unlisted codes, which would post a personal collection.
    return;
  } else if (needs_country(institution, known)) {
    ValidErr(state, SEV_WARNING, DescrError::BadInstitutionCode,
             "Institution code %s needs to be qualified with a <COUNTRY> designation",
             institution.c_str());
  } else if (const size_t inner = institution.find(':'); inner == std::string::npos) {
    ValidErr(state, SEV_WARNING, DescrError::BadInstitutionCode,
             "Institution code %s is not in list", institution.c_str());
  } else {
    check_collection(state, mod, institution.substr(0, inner), institution.c_str() + inner + 1);
  }
}

// Compares with the next modifier only, so two vouchers of one subtype are noticed just when they
// stand side by side.
void compare_vouchers(ValidStruct* state, const OrgMod* mod) {
  const OrgMod* next = mod->next;
  if (!next || next->subtype != mod->subtype) return;
  const auto a = ParseStructuredVoucher(mod->subname), b = ParseStructuredVoucher(next->subname);
  if (!a || !b) return;
  for (const auto& voucher : {a, b}) {
    if (begins_with(voucher->institution.c_str(), "personal")) return;
  }
  const size_t colon = a->institution.find(':'), other_colon = b->institution.find(':');
  const std::string institution = a->institution.substr(0, colon);
  if (!same_text(institution.c_str(), b->institution.substr(0, other_colon).c_str())) return;
  const bool with_collections = colon != std::string::npos && other_colon != std::string::npos;
  const char* collection = colon == std::string::npos ? "" : &a->institution[colon + 1];
  const char* other = other_colon == std::string::npos ? "" : &b->institution[other_colon + 1];
  if (equal_text(collection, "DNA") || equal_text(other, "DNA")) return;
  // "UAM:Mamm:1" and "UAM:Mamm:2" share both parts; "UAM:Mamm:1" and "UAM:3" share the institution
  // only.
  if (with_collections && same_text(collection, other)) {
    ValidErr(state, SEV_WARNING, DescrError::MultipleSourceVouchers,
             "Multiple vouchers with same institution:collection");
  } else {
    ValidErr(state, SEV_WARNING, DescrError::MultipleSourceVouchers,
             "Multiple vouchers with same institution");
  }
}

void forget_institution_codes() { shared_institutions.forget(); }

}  // namespace quorl
