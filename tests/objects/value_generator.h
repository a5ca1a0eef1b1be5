// Makes up values of any ASN.1 type, as text, with what the type tree allows.
//
// All that a value holds differs from what the records leave out when they write (zeros, defaults),
// so a record must give back exactly the text that it was read from.
#pragma once

#include <map>
#include <random>
#include <set>
#include <string>

#include "runtime/asn/type_tree.h"

namespace quorl {

class ValueGenerator {
 public:
  // `always` names optional members, as "Type.member", that the records write in any case.
  ValueGenerator(uint32_t seed, const std::set<std::string>& always)
      : random_(seed), always_(always) {}

  // "Name ::= value", with white space between any two tokens.
  std::string top_value(AsnType* type) {
    return std::string(type->name) + " ::= " + value(type, 0);
  }

 private:
  // Deeper than this, only what must be there.
  static constexpr int kDeep = 7;

  int below(int n) { return static_cast<int>(random_() % static_cast<uint32_t>(n)); }

  std::string value(AsnType* type, int depth) {
    AsnType* base = AsnFindBaseType(type);
    if (const char* sized = sized_value(base->name)) return sized;
    switch (AsnFindBaseIsa(type)) {
      case kAsnSequence:
      case kAsnSet:
        return structure(base, depth + 1);
      case kAsnSequenceOf:
      case kAsnSetOf: {
        std::string text = "{ ";
        for (int i = depth > kDeep ? 1 : 1 + below(3); i; --i) {
          text += value(base->members, depth + 1) + (i > 1 ? " ,\n" : " }");
        }
        return text;
      }
      case kAsnChoice: {
        int count = 0;
        for (AsnType* m = base->members; m; m = m->next) ++count;
        AsnType* chosen = base->members;
        for (int i = depth > kDeep ? 0 : below(count); i; --i) chosen = chosen->next;
        return std::string(chosen->name) + " " + value(chosen, depth + 1);
      }
      case kAsnBoolean:
        return "TRUE";
      case kAsnInteger:
      case kAsnEnumerated:
        return number(type);
      case kAsnReal:
        return "{ " + std::to_string(1 + below(9999) * 10) + ", 10, 0 }";
      case kAsnNull:
        return "NULL";
      case kAsnOctetString:
        return "'" + std::string(below(2) ? "0AFF" : "42") + "'H";
      default:
        return below(5) ? "\"" + std::string(1, static_cast<char>('A' + below(26))) + "b c\""
                        : "\"say \"\"x\"\" \"";
    }
  }

  std::string structure(AsnType* base, int depth) {
    std::string text = "{";
    const char* separator = " ";
    for (AsnType* member = base->members; member; member = member->next) {
      const bool optional =
          (member->flags & (kAsnOptional | kAsnHasDefault)) &&
          !always_.contains(std::string(base->name ? base->name : "") + "." + member->name);
      if (optional && (depth > kDeep || below(2))) continue;
      text += separator + std::string(member->name) + " " +
              (member->default_value ? other_than_default(member) : value(member, depth));
      separator = " ,\n";
    }
    return text + " }";
  }

  std::string other_than_default(AsnType* member) {
    const int16_t kind = AsnFindBaseIsa(member);
    if (kind == kAsnBoolean) return member->default_value->number ? "FALSE" : "TRUE";
    std::string text = value(member, 0);
    while (kind != kAsnBoolean && asn_named_values(member) &&
           AsnEnumTypeStr(member, static_cast<int16_t>(member->default_value->number)) == text) {
      text = value(member, 0);
    }
    return text;
  }

  // A number that fits one byte and is not a mark for "absent", or the name of such a one.
  std::string number(AsnType* type) {
    const AsnValueNode* first = asn_named_values(type);
    if (!first) return std::to_string(2 + below(90));
    int count = 0;
    for (const AsnValueNode* v = first; v; v = v->next) count += v->number != 0 && v->number != 255;
    int pick = below(count);
    for (const AsnValueNode* v = first;; v = v->next) {
      if (v->number != 0 && v->number != 255 && !pick--) return v->name;
    }
  }

  // Types whose members depend on each other, or would go on holding their own kind.
  static const char* sized_value(const char* name) {
    static const std::map<std::string, const char*> kValues = {
        {"Date-std", "{ year 1999 , month 3 , day 5 , season \"spring\" , hour 7 , second 59 }"},
        {"Dense-diag",
         "{ dim 3 , ids { kx 7 , kx 8 , kx 9 } , starts { 1 , -1 , 5 } , len 4 , strands { plus , "
         "minus , plus } }"},
        {"Dense-seg",
         "{ dim 2 , numseg 3 , ids { kx 7 , kx 8 } , starts { 0 , 5 , -1 , 9 , 4 , 12 } , lens { 3 "
         ", 4 , 5 } , strands { plus , minus , plus , minus , plus , minus } , scores { { id str "
         "\"score\" , value int 5 } , { value real { 25, 10, -1 } } } }"},
        {"Packed-seg",
         "{ dim 2 , numseg 1 , ids { kx 7 , kx 8 } , starts { 0 , 5 } , present 'C0'H , lens { 3 } "
         "}"},
        {"Seq-graph",
         "{ title \"t\" , loc null NULL , comp 3 , a { 2, 10, 0 } , b { 5, 10, -1 } , numval 2 , "
         "graph int { max 9 , min 0 , axis 0 , values { 4 , 9 } } }"},
        {"Seq-code-table",
         "{ code zorv2na , num 2 , one-letter FALSE , start-at 3 , table { { symbol \"aa\" , name "
         "\"a\" } , { symbol \"\" , name \"\" } } , comps { 4 , 3 } }"},
        {"Seq-map-table", "{ from iupacna , to zorv2na , num 2 , table { 0 , 255 } }"},
        {"User-field", "{ label str \"n\" , num 2 , data strs { \"a\" , \"b\" } }"},
        {"Num-enum", "{ num 2 , names { \"first name\" , \"2\" } }"},
        {"Trna-ext", "{ aa zorveaa 65 , codon { 10 , 20 } }"},
        {"PRF-ExtraSrc", "{ part \"p\" }"},
        {"PrintFormBlock",
         "{ separator \", \" , components { { asn1 \"a\" , form text { } } , { asn1 \"b\" , label "
         "\"l\" , form block { components { { asn1 \"c\" , form null NULL } } } } } }"},
    };
    const auto found = name ? kValues.find(name) : kValues.end();
    return found == kValues.end() ? nullptr : found->second;
  }

  std::mt19937 random_;
  const std::set<std::string>& always_;
};

}  // namespace quorl
