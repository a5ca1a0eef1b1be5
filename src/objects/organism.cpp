/*
 * Describes organisms and biological sources to the ASN.1 codec and compares them by content. The
 * tables bind each struct member to a codec, and some members carry rules for particular versions
 * of the format, under which they are left out. The comparison functions build on one another:
 * BioSourceMatch calls OrgRefMatch, which calls OrgNameMatch, which calls OrgModSetMatch. Chains
 * are compared pairwise in order through lists_match, so the same elements in another order do not
 * match.
 */
#include "objects/organism.h"

#include "objects/codec/codec.h"
#include "objects/general.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// No unit is defined here: the types of this module belong to feature_unit.
constexpr Unit& unit = feature_unit;
constexpr auto& text_list = nodes<text>;

// These four lists meet an empty set with a warning, where the identifier and location sets use a
// fatal severity. The hybrid alternative uses names as well, so an OrgName can hold a chain of
// OrgName.
constexpr List names(kOrgName, List::kNotRead, SEV_WARNING, "Empty SET OF OrgName. line %ld");
constexpr List modifiers(kOrgMod, List::kNotRead, SEV_WARNING, "Empty SET OF OrgMod. line %ld");
constexpr List taxa(kTaxElement, List::kNotRead, SEV_WARNING, "Empty SET OF TaxElement. line %ld");
constexpr List subsources(kSubSource, List::kNotRead, SEV_WARNING,
                          "Empty SET OF SubSource. line %ld");

}  // namespace

// ---- The organism

RECORD(OrgRef, "Org-ref", FIELD(taxname), FIELD(common), FIELD_AS(mod, text_list),
       FIELD_AS(db, nodes<one<kDbtag>>), FIELD_AS(syn, text_list), FIELD(orgname))
RECORD(BinomialOrgName, "BinomialOrgName", FIELD(genus), FIELD(species), FIELD(subspecies))
RECORD(OrgMod, "OrgMod", FIELD(subtype), FIELD(subname), FIELD(attrib))
RECORD(TaxElement, "TaxElement", FIELD(fixed_level), FIELD(level), FIELD(name))

PART_WITH(name_by_kind, Choice, chosen_by(offsetof(Choice, choice)),
          ALTERNATIVE(binomial, one<kBinomialOrgName>), ALTERNATIVE(virus, text),
          ALTERNATIVE(hybrid, names), ALTERNATIVE(namedhybrid, one<kBinomialOrgName>),
          ALTERNATIVE(partial, taxa))
RECORD(OrgName, "OrgName", FIELD_AS(name, name_by_kind), FIELD(attrib), FIELD_AS(mod, modifiers),
       FIELD(lineage)
           .stripped(3, 3, "ASN3: OrgName.lineage stripped")
           .dropped(3, 3, "ASN3:  OrgName.lineage stripped"),
       FIELD(gcode)
           .stripped(3, 3, "ASN3: OrgName.gcode stripped")
           .dropped(3, 3, "ASN3:  OrgName.gcode stripped"),
       FIELD(mgcode).not_in(3, 3, "ASN3:  OrgName.mgcode stripped"),
       FIELD(div).not_in(1, 4, "ASN4:  OrgName.div stripped"))

SET_FUNCTIONS(OrgName, OrgName, names)
SET_FUNCTIONS(OrgMod, OrgMod, modifiers)
SET_FUNCTIONS(TaxElement, TaxElement, taxa)

// ---- The source

RECORD(SubSource, "SubSource", FIELD(subtype), FIELD(name), FIELD(attrib))
SET_FUNCTIONS(SubSource, SubSource, subsources)
RECORD(PCRPrimer, "PCRPrimer", FIELD(seq), FIELD(name))
LIST_FUNCTIONS(PCRPrimer, PCRPrimerSet, list<kPCRPrimer>, "PCRPrimerSet")
RECORD(PCRReaction, "PCRReaction", FIELD_AS(forward, list<kPCRPrimer>),
       FIELD_AS(reverse, list<kPCRPrimer>))
LIST_FUNCTIONS(PCRReaction, PCRReactionSet, list<kPCRReaction>, "PCRReactionSet")
RECORD(BioSource, "BioSource", FIELD_AS(genome, newer_values<GENOME_VIRION, 5>), FIELD(origin),
       FIELD(org), FIELD_AS(subtype, subsources), FIELD(is_focus).stripped(1, 5),
       FIELD_AS(pcr_primers, list<kPCRReaction>))

// ---- Comparison

namespace {

// Equality here is whatever Qel_StringCmp reports as 0, so every text comparison below follows its
// rules.
bool same_text(const char* a, const char* b) { return Qel_StringCmp(a, b) == 0; }

// Lists match when they are equally long and each element matches its counterpart.
template <class T, class Match>
bool lists_match(const T* a, const T* b, Match match) {
  for (; a && b; a = a->next, b = b->next) {
    if (!match(*a, *b)) return false;
  }
  // The loop ends with the shorter list, so both must be used up here: two elements against three
  // leave b non-null and fail, while two empty lists match.
  return !a && !b;
}

}  // namespace

// The mod texts are not compared, so organisms that differ only there still match. Single texts
// are compared before the chains, and the first difference ends the work.
bool OrgRefMatch(const OrgRef* a, const OrgRef* b) {
  // Two missing records match each other, but a missing one does not match a record that is
  // present.
  if (!a || !b) return a == b;
  return same_text(a->taxname, b->taxname) && same_text(a->common, b->common) &&
         lists_match(a->syn, b->syn,
                     [](const ValNode& x, const ValNode& y) {
                       return x.choice == y.choice &&
                              same_text(record_of<char>(&x), record_of<char>(&y));
                     }) &&
         lists_match(a->db, b->db,
                     [](const ValNode& x, const ValNode& y) {
                       // The kinds are compared first, so DbtagMatch only sees nodes of equal
                       // choice.
                       return x.choice == y.choice &&
                              DbtagMatch(record_of<Dbtag>(&x), record_of<Dbtag>(&y));
                     }) &&
         OrgNameMatch(a->orgname, b->orgname);
}

// Compares whole chains. Of the name only the kind is compared, not the genus, species or text it
// holds, and mgcode is left out, so a match does not mean that the records are identical.
bool OrgNameMatch(const OrgName* a, const OrgName* b) {
  return lists_match(a, b, [](const OrgName& x, const OrgName& y) {
    return x.name.choice == y.name.choice && x.gcode == y.gcode && same_text(x.attrib, y.attrib) &&
           same_text(x.lineage, y.lineage) && same_text(x.div, y.div) &&
           OrgModSetMatch(x.mod, y.mod);
  });
}

bool OrgModSetMatch(const OrgMod* a, const OrgMod* b) {
  return lists_match(a, b, [](const OrgMod& x, const OrgMod& y) {
    return x.subtype == y.subtype && same_text(x.attrib, y.attrib) &&
           same_text(x.subname, y.subname);
  });
}

bool SubSourceSetMatch(const SubSource* a, const SubSource* b) {
  return lists_match(a, b, [](const SubSource& x, const SubSource& y) {
    return x.subtype == y.subtype && same_text(x.name, y.name) && same_text(x.attrib, y.attrib);
  });
}

// PCR primers are not compared, so sources that differ only in pcr_primers match.
bool BioSourceMatch(const BioSource* a, const BioSource* b) {
  if (!a || !b) return a == b;
  // A source of unknown place is taken to be genomic.
  const auto place = [](const BioSource* source) {
    // GENOME_UNKNOWN (0) is compared as GENOME_GENOMIC (1), so 0 matches 1 but not
    // GENOME_MITOCHONDRION (5). The braces keep both branches uint8_t, which becomes the return
    // type.
    return source->genome == GENOME_UNKNOWN ? uint8_t{GENOME_GENOMIC} : source->genome;
  };
  return place(a) == place(b) && a->origin == b->origin && a->is_focus == b->is_focus &&
         OrgRefMatch(a->org, b->org) && SubSourceSetMatch(a->subtype, b->subtype);
}

}  // namespace quorl
