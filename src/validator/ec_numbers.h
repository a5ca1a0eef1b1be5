// The numbers by which enzymes are classified, such as "3.4.21.5" or "2.7.-.-".
//
// Which of them exist is known from the user's files "ecnum_specific.txt", "ecnum_ambiguous.txt",
// "ecnum_deleted.txt" and "ecnum_replaced.txt". Without the first there is no verdict.
#pragma once

namespace quorl {

bool LookForECnumberPattern(const char* text);  // is there one in it?

bool ECnumberNotInList(const char* number);
bool ECnumberWasDeleted(const char* number);
bool ECnumberWasReplaced(const char* number);
bool must_compare_ec_numbers();  // with each other: true once, before their first use
void forget_ec_numbers();

}  // namespace quorl
