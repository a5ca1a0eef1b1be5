/*
 * Ties each slot to its name, its print rule and the feature subtypes that may carry it. The rows
 * and the two order lists are generated from the same macro lists, while the table of legal slots
 * is written by hand and turned into bit sets on first use. A qualifier name enters through
 * VqqualToFeaturIndex, and the slot it yields then serves as index into the rows and as bit number
 * in the legal sets.
 */
#include "flatfile/features/slots.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <string>

#include "objects/features/feature_definitions.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

using enum Slot;

// Slot::count doubles as the table size, so it has to stay behind every real slot in the enum.
constexpr size_t kSlots = static_cast<size_t>(Slot::count);

// The slot argument is dropped here: a row belongs to its slot by position alone.
#define ROW(slot, name, rule) {#name, PrintRule::rule},
// The enum must run in the same order as this table: the unnamed row, then printed, note and
// silent slots. If the two drift apart, slot_row returns another slot's name and rule without any
// error.
constexpr SlotRow kRows[kSlots] = {{"", PrintRule::never},
                                   PRINTED_SLOTS(ROW) NOTE_SLOTS(ROW) SILENT_SLOTS(ROW)};
#undef ROW

// Keeps just the slot of each entry, so the order of the macro lists is also the order of
// printing. Silent slots appear in neither array.
#define SLOT(slot, name, rule) slot,
constexpr Slot kPrintOrder[] = {PRINTED_SLOTS(SLOT)};
constexpr Slot kNoteOrder[] = {NOTE_SLOTS(SLOT)};
#undef SLOT

// Compared as plain names, independently of the slot rows and their rules.
constexpr const char* kBareQualifiers[] = {"anticodon", "citation",      "codon_start", "evidence",
                                           "pseudo",    "transl_except", "transl_table"};

// The qualifiers that each subtype may have, beside experiments and inferences. Most may have
// `common`, too.
struct LegalRow {
  uint8_t subtype;
  // When set, the slots in kCommon are added to those listed in the row.
  bool common;
  // An initializer_list only refers to its elements. Those of kLegal last as long as the table,
  // but a row built inside a function must not outlive it.
  std::initializer_list<Slot> slots;
};
constexpr Slot kCommon[] = {allele, label, map, old_locus_tag};
// The order of rows doesn't matter, and two rows for one subtype would be merged. A row that may
// have only some of the common slots sets the flag to false and spells them out: FEATDEF_IMP_CDS
// lists label, map and old_locus_tag, but not allele.
const LegalRow kLegal[] = {
    {FEATDEF_GENE, true, {function, operon, phenotype, product, standard_name}},
    {FEATDEF_CDS, true, {codon, number, operon, standard_name}},
    {FEATDEF_PROT, false, {product, UniProtKB_evidence}},
    {FEATDEF_PRERNA, true, {function, operon, product, standard_name}},
    {FEATDEF_MRNA, true, {function, operon, product, standard_name}},
    {FEATDEF_TRNA, true, {function, product, standard_name}},
    {FEATDEF_RRNA, true, {function, operon, product, standard_name}},
    {FEATDEF_SNRNA, true, {function, product, standard_name}},
    {FEATDEF_SCRNA, true, {function, product, standard_name}},
    {FEATDEF_OTHERRNA, true, {function, operon, product, standard_name}},
    {FEATDEF_ATTENUATOR, true, {operon, phenotype}},
    {FEATDEF_C_REGION, true, {product, standard_name}},
    {FEATDEF_CAAT_SIGNAL, true, {}},
    {FEATDEF_IMP_CDS,
     false,
     {codon, EC_number, function, label, map, number, old_locus_tag, operon, product,
      standard_name}},
    {FEATDEF_CONFLICT, true, {compare, replace}},
    {FEATDEF_D_LOOP, true, {}},
    {FEATDEF_D_SEGMENT, true, {product, standard_name}},
    {FEATDEF_ENHANCER, true, {standard_name}},
    {FEATDEF_EXON, true, {EC_number, function, number, product, standard_name}},
    {FEATDEF_GC_SIGNAL, true, {}},
    {FEATDEF_IDNA, true, {function, number, standard_name}},
    {FEATDEF_INTRON, true, {cons_splice, function, number, standard_name}},
    {FEATDEF_J_SEGMENT, true, {product, standard_name}},
    {FEATDEF_LTR, true, {function, standard_name}},
    {FEATDEF_MAT_PEPTIDE, true, {EC_number, function, product, standard_name}},
    {FEATDEF_MISC_BINDING, true, {bound_moiety, function}},
    {FEATDEF_MISC_DIFFERENCE, true, {clone, compare, phenotype, replace, standard_name}},
    {FEATDEF_MISC_FEATURE, true, {function, number, phenotype, product, standard_name}},
    {FEATDEF_MISC_RECOMB, true, {standard_name}},
    {FEATDEF_MISC_SIGNAL, true, {function, operon, phenotype, standard_name}},
    {FEATDEF_MISC_STRUCTURE, true, {function, standard_name}},
    {FEATDEF_MODIFIED_BASE, true, {frequency, mod_base}},
    {FEATDEF_N_REGION, true, {product, standard_name}},
    {FEATDEF_OLD_SEQUENCE, true, {compare, replace}},
    {FEATDEF_POLYA_SIGNAL, true, {}},
    {FEATDEF_POLYA_SITE, true, {}},
    {FEATDEF_PRIM_TRANSCRIPT, true, {function, operon, standard_name}},
    {FEATDEF_PRIMER_BIND, true, {PCR_conditions, standard_name}},
    {FEATDEF_PROMOTER, true, {function, operon, phenotype, standard_name}},
    {FEATDEF_PROTEIN_BIND, true, {bound_moiety, function, operon, standard_name}},
    {FEATDEF_RBS, true, {standard_name}},
    {FEATDEF_REPEAT_REGION,
     true,
     {function, mobile_element, rpt_family, rpt_type, rpt_unit, rpt_unit_range, rpt_unit_seq,
      satellite, standard_name}},
    {FEATDEF_REPEAT_UNIT,
     true,
     {function, rpt_family, rpt_type, rpt_unit, rpt_unit_range, rpt_unit_seq}},
    {FEATDEF_REP_ORIGIN, true, {direction, standard_name}},
    {FEATDEF_S_REGION, true, {product, standard_name}},
    {FEATDEF_SATELLITE,
     true,
     {rpt_family, rpt_type, rpt_unit, rpt_unit_range, rpt_unit_seq, standard_name}},
    {FEATDEF_SIG_PEPTIDE, true, {function, product, standard_name}},
    {FEATDEF_STEM_LOOP, true, {function, operon, standard_name}},
    {FEATDEF_STS, true, {standard_name}},
    {FEATDEF_TATA_SIGNAL, true, {}},
    {FEATDEF_TERMINATOR, true, {operon, standard_name}},
    {FEATDEF_TRANSIT_PEPTIDE, true, {function, product, standard_name}},
    {FEATDEF_UNSURE, true, {compare, replace}},
    {FEATDEF_V_REGION, true, {product, standard_name}},
    {FEATDEF_V_SEGMENT, true, {product, standard_name}},
    {FEATDEF_VARIATION, true, {compare, frequency, phenotype, product, replace, standard_name}},
    {FEATDEF_3CLIP, true, {function, standard_name}},
    {FEATDEF_3UTR, true, {function, standard_name}},
    {FEATDEF_5CLIP, true, {function, standard_name}},
    {FEATDEF_5UTR, true, {function, standard_name}},
    {FEATDEF_10_SIGNAL, true, {operon, standard_name}},
    {FEATDEF_35_SIGNAL, true, {operon, standard_name}},
    {FEATDEF_REGION,
     false,
     {function, label, map, number, old_locus_tag, phenotype, product, standard_name}},
    {FEATDEF_PREPROTEIN, true, {product, standard_name}},
    {FEATDEF_MAT_PEPTIDE_AA, true, {product, standard_name}},
    {FEATDEF_SIG_PEPTIDE_AA, true, {product, standard_name}},
    {FEATDEF_TRANSIT_PEPTIDE_AA, true, {product, standard_name}},
    {FEATDEF_SNORNA, true, {function, product, standard_name}},
    {FEATDEF_GAP, false, {estimated_length, map}},
    {FEATDEF_OPERON, false, {allele, function, label, map, operon, phenotype, standard_name}},
    {FEATDEF_ORIT,
     true,
     {direction, rpt_type, rpt_unit, rpt_unit_range, rpt_unit_seq, standard_name}},
    {FEATDEF_NCRNA, true, {function, ncRNA_class, operon, product, standard_name}},
    {FEATDEF_TMRNA, true, {function, operon, product, standard_name, tag_peptide}},
};

using SlotSet = std::bitset<kSlots>;

// One set for each value a uint8_t can take, so any subtype is a valid index. All sets start out
// empty.
std::array<SlotSet, 256> make_legal_sets() {
  std::array<SlotSet, 256> sets;
  for (const LegalRow& row : kLegal) {
    SlotSet& set = sets[row.subtype];
    for (const Slot slot : row.slots) set.set(static_cast<size_t>(slot));
    if (!row.common) continue;
    for (const Slot slot : kCommon) set.set(static_cast<size_t>(slot));
  }
  // Runs over all 256 sets, so a subtype without a row still allows experiments and inferences,
  // and nothing else. FEATDEF_GAP ends up with four slots: estimated_length, map and these two.
  for (SlotSet& set : sets) {
    set.set(static_cast<size_t>(experiment)).set(static_cast<size_t>(inference));
  }
  return sets;
}

// A string_view need not end in a null character, which the C comparison relies on, hence the
// copy. Case is ignored.
bool equal(std::string_view a, const char* b) {
  return Qel_StringICmp(std::string(a).c_str(), b) == 0;
}

}  // namespace

// The slot is used as index without a check, so Slot::count must not be passed.
const SlotRow& slot_row(Slot slot) { return kRows[static_cast<size_t>(slot)]; }
// Both spans view static arrays, so callers may keep them.
std::span<const Slot> print_order() { return kPrintOrder; }
std::span<const Slot> note_order() { return kNoteOrder; }

Slot VqqualToFeaturIndex(std::string_view name) {
  for (size_t i = 0; i < kSlots; ++i) {
    // Depends on the order of the PrintRule enumerators: rows with a rule behind
    // last_of_qualifiers can't be found by name, and such a name yields Slot::none like an unknown
    // one. Should two remaining rows share a name, the lower slot wins.
    if (kRows[i].rule > PrintRule::last_of_qualifiers) continue;
    if (equal(name, kRows[i].name)) return static_cast<Slot>(i);
  }
  return Slot::none;
}

// The whole name has to match, in any case: "Codon_Start" is found, "codon" is not.
bool is_bare_qualifier(std::string_view name) {
  return std::any_of(std::begin(kBareQualifiers), std::end(kBareQualifiers),
                     [&](const char* bare) { return equal(name, bare); });
}

bool AllowedValQual(uint8_t subtype, Slot slot) {
  // Built once, on the first call, and only read afterwards; the language makes this
  // initialisation safe between threads. For FEATDEF_GAP, map then tests true, but allele false,
  // as its row doesn't take the common slots.
  static const std::array<SlotSet, 256> sets = make_legal_sets();
  return sets[subtype].test(static_cast<size_t>(slot));
}

}  // namespace quorl
