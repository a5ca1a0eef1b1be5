/*
 * Describes genes, RNAs, proteins, restriction sites and transcription starts to the codec.
 * Smaller records come before those that hold them, so a transfer RNA is described before the RNA
 * extension and the RNA that contain it, and genes and proteins before the transcription start. A
 * special codec handles the fixed codon slots of a transfer RNA, and two functions copy a gene or
 * a protein.
 */
#include "objects/features/gene_rna_protein.h"

#include <algorithm>

#include "objects/codec/codec.h"
#include "objects/general.h"
#include "objects/location.h"
#include "objects/organism.h"
#include "runtime/asn/value_lists.h"

namespace quorl {

namespace {

constexpr Unit& unit = feature_unit;
constexpr auto& text_list = nodes<text>;
constexpr auto& tag_list = nodes<one<kDbtag>>;

// Real codons run from 0 to 63, so 255 can mark an empty slot; 0 can't, as it is a codon.
constexpr uint8_t kNoCodon = 255;

// Up to six codons; more than that are read past.
class Codons final : public Codec {
 public:
  // Fills the slots from the first on and leaves the rest as they are, so they must already hold
  // 255, which `prepare` puts there.
  bool read(void* field, AsnIo* in, AsnType* type) const override {
    size_t count = 0;
    return AsnReadList(in, nullptr, type, [&](AsnType* element) {
      uint8_t codon;
      // Each element is read even when the slots are full, since the input has to move past it.
      // With eight codons, the last two are read and dropped.
      if (!number<uint8_t>.read(&codon, in, element)) return false;
      if (count < kSlots) slots(field)[count++] = codon;
      return true;
    });
  }
  bool write(const void* field, AsnIo* out, AsnType* type) const override {
    if (!AsnOpenStruct(out, type, field)) return false;
    // Empty slots are skipped wherever they stand. Slots of 5, 255, 7 are written as 5, 7 and come
    // back in the first two slots.
    for (const uint8_t& codon : slots(field)) {
      if (codon != kNoCodon && !number<uint8_t>.write(&codon, out, asn_elements(type)))
        return false;
    }
    return AsnCloseStruct(out, type, field);
  }
  bool is_set(const void* field, int32_t) const override {
    // The field counts as set once one slot holds a codon, whichever slot that is.
    return std::ranges::any_of(slots(field), [](uint8_t codon) { return codon != kNoCodon; });
  }
  void copy(void* to, const void* from) const override {
    std::ranges::copy(slots(from), slots(to).begin());
  }
  void prepare(void* field, int32_t absent) const override {
    std::ranges::fill(slots(field), static_cast<uint8_t>(absent));
  }

 private:
  // Taken from the record's own array, so the loops here follow if its size changes.
  static constexpr size_t kSlots = std::extent_v<decltype(TrnaExt::codon)>;
  static std::span<uint8_t, kSlots> slots(void* field) {
    return std::span<uint8_t, kSlots>(static_cast<uint8_t*>(field), kSlots);
  }
  static std::span<const uint8_t, kSlots> slots(const void* field) {
    return std::span<const uint8_t, kSlots>(static_cast<const uint8_t*>(field), kSlots);
  }
};
constexpr Codons codons;

}  // namespace

CHOICE(RsiteRef, "Rsite-ref", ALTERNATIVE(str, text), ALTERNATIVE(db, one<kDbtag>))

// ---- RNAs

PART_WITH(amino_acid, TrnaExt, chosen_by(offsetof(TrnaExt, aatype)), FIELD(aa).called("iupacaa"),
          FIELD(aa).called("zorveaa"), FIELD(aa).called("zorv8aa"), FIELD(aa).called("zorvstdaa"))
namespace {
// All four alphabets store their residue in the same byte `aa`; only `aatype` tells how to read
// it. The alternatives stand in the order of the AATYPE_ values.
DESCRIBE_AS(transfer_rna, TrnaExt, "Trna-ext", traits_of<TrnaExt>(), PLACED("aa", amino_acid),
            FIELD_AS(codon, codons).absent_as(kNoCodon), FIELD_AS(anticodon, one<kSeqLoc>))
}
RECORD(RNAQual, "RNA-qual", FIELD(qual), FIELD(val))
LIST_FUNCTIONS(RNAQual, RNAQualSet, list<kRNAQual>, "RNA-qual-set")
RECORD(RNAGen, "RNA-gen", FIELD(class_).called("class"), FIELD(product),
       FIELD_AS(quals, list<kRNAQual>))
PART_WITH(rna_extension, Choice, chosen_by(offsetof(Choice, choice)), ALTERNATIVE(name, text),
          ALTERNATIVE(tRNA, one<transfer_rna>), ALTERNATIVE(gen, one<kRNAGen>))
RECORD(RnaRef, "RNA-ref", FIELD(type), FIELD(pseudo), FIELD_AS(ext, rna_extension))

// ---- Genes and proteins

RECORD(GeneNomenclature, "Gene-nomenclature", FIELD(status), FIELD(symbol), FIELD(name),
       FIELD(source))
RECORD(GeneRef, "Gene-ref", FIELD(locus), FIELD(allele), FIELD(desc), FIELD(maploc), FIELD(pseudo),
       FIELD_AS(db, tag_list), FIELD_AS(syn, text_list), FIELD(locus_tag), FIELD(formal_name))
RECORD(ProtRef, "Prot-ref", FIELD_AS(name, text_list), FIELD(desc), FIELD_AS(ec, text_list),
       FIELD_AS(activity, text_list), FIELD_AS(db, tag_list),
       FIELD_AS(processed, newer_values<PROT_SIGNAL_PEPTIDE, 5>))

GeneRef* GeneRefDup(const GeneRef* gene) {
  auto* copied = static_cast<GeneRef*>(kGeneRef.copy_one(gene));
  // The flag belongs to the original gene and is cleared even if it was set there. A null result
  // of the copy is passed on.
  if (copied) copied->pseudo = false;
  return copied;
}
ProtRef* ProtRefDup(const ProtRef* protein) {
  return static_cast<ProtRef*>(kProtRef.copy_one(protein));
}

// ---- Transcription starts

namespace {
// The expression system has a default of 1, so a new record must not start with 0 there.
DESCRIBE_AS(tx_evidence, TxEvidence, "Tx-evidence", traits_of<TxEvidence>(), FIELD(exp_code),
            FIELD(expression_system).absent_as(1), FIELD(low_prec_data), FIELD(from_homolog))
}
// An inittype of 0 is a value of its own, so 255 marks one that is not set.
RECORD(Txinit, "Txinit", FIELD(name), FIELD_AS(syn, text_list),
       FIELD_AS(gene, nodes<one<kGeneRef>>), FIELD_AS(protein, nodes<one<kProtRef>>),
       FIELD_AS(rna, text_list), FIELD(expression), FIELD(txsystem), FIELD(txdescr), FIELD(txorg),
       FIELD(mapping_precise), FIELD(location_accurate), FIELD(inittype).absent_as(255),
       FIELD_AS(evidence, list<tx_evidence>))

}  // namespace quorl
