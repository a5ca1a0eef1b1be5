// Specimens in collections: "ATCC:12345" or "UAM:Mamm:52179". Which institutions there are is known
// from the user's file "institution_codes.txt".
#pragma once

#include <optional>
#include <string>

#include "validator/state.h"

namespace quorl {

struct OrgMod;

struct Voucher {
  std::string institution;  // with its collection: "UAM:Mamm"
  std::string id;
};
std::optional<Voucher> ParseStructuredVoucher(const char* text);
bool VoucherInstitutionIsValid(const char* code);  // exactly as the list has it

void ValidateOrgModVoucher(ValidStruct* state, const OrgMod* mod);
// Do two neighbours name specimens of one institution, where one would do?
void compare_vouchers(ValidStruct* state, const OrgMod* mod);
void forget_institution_codes();

}  // namespace quorl
