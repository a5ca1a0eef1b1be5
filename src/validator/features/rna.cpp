/*
 * Checks one RNA feature and reports problems through ValidErr. check_rna is the entry: it settles
 * whether the RNA counts as pseudo, sends an mRNA on to the transcription and splice checks and a
 * tRNA extension to CodonCheck, then looks at names and the product. CodonCheck holds each listed
 * codon against the genetic code and keeps it, then derives codons from the anticodon and compares
 * those with the amino acid and the kept ones, so its two steps must stay in that order. Codons
 * are written with T inside and turned to U for messages.
 */
#include "validator/features/rna.h"

#include <algorithm>
#include <string>
#include <vector>

#include "objects/features/feature_definitions.h"
#include "objects/genetic_code.h"
#include "objects/residue_codes.h"
#include "record_utils/sources.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/flat_terms/amino_acid_names.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/seq_stream.h"
#include "validator/features/coding_region.h"
#include "validator/features/names.h"
#include "validator/features/splice.h"
#include "validator/features/translation.h"
#include "validator/genetic_codes.h"
#include "validator/locations.h"
#include "validator/records.h"
#include "validator/source/source_texts.h"

namespace quorl {
namespace {

constexpr char kBases[] = "TCAG";  // in the order of codon numbers

// Takes two bits for each base, the first base highest: 14 is binary 00 11 10, which gives T, G,
// A. The number must be below 64, or the first index leaves the table.
std::string codon_text(uint8_t codon) {
  return {kBases[codon >> 4], kBases[codon >> 2 & 3], kBases[codon & 3]};
}
// Reads the letters as digits to base 4: ATG gives 2, 0, 3 and so 2 * 16 + 0 * 4 + 3 = 35, the
// index into the 64 letters of a genetic code.
int codon_number(const std::string& codon) {  // -1 when it is not exact
  int number = 0;
  for (const char base : codon) {
    const char* place = std::strchr(kBases, base);
    // strchr also finds the terminator of kBases, so a zero character has to be refused on its
    // own.
    if (!base || !place) return -1;
    number = 4 * number + int(place - kBases);
  }
  return number;
}
std::string with_u(std::string text) {
  std::ranges::replace(text, 'T', 'U');
  return text;
}

// Pairs letters by their place in the two tables, ambiguous ones included: R gives Y, and N stays
// N. A letter outside the table gives a zero character, which codon_number refuses later.
char complement(char base) {
  constexpr char kFrom[] = "ABCDGHKMNRSTUVWY", kTo[] = "TVGHCDMKNYSAABWR";
  const char* place = std::strchr(kFrom, to_upper(base));
  return base && place ? kTo[place - kFrom] : '\0';
}

// The codons that pair with an anticodon: its first base is not strict about the third of theirs.
std::vector<std::string> codons_for(const std::string& anticodon) {
  const char* wobble = "";
  switch (anticodon[0]) {
    case 'A':
      wobble = "ACT";
      break;
    case 'C':
      wobble = "G";
      break;
    case 'G':
      wobble = "CT";
      break;
    case 'T':
      wobble = "AG";
      break;
    default:
      break;
  }
  std::vector<std::string> codons;
  for (; *wobble; ++wobble) {
    // The two strands run in opposite directions, so the last base of the anticodon gives the
    // first of the codon. CAT yields A, T and then the G that its leading C allows: ATG.
    const std::string codon{complement(anticodon[2]), complement(anticodon[1]), *wobble};
    // An ambiguous second or third base leaves a letter such as N or R, and that codon is dropped.
    // The result may therefore be empty.
    if (codon_number(codon) >= 0) codons.push_back(codon);
  }
  return codons;
}

// The letter of what a tRNA carries; 0 or 255 for nothing.
uint8_t carried_residue(const TrnaExt& trna) {
  uint8_t alphabet = 0;
  switch (trna.aatype) {
    case AATYPE_ZORVEAA:
      return trna.aa;
    case AATYPE_IUPACAA:
      alphabet = SEQCODE_IUPACAA;
      break;
    case AATYPE_ZORV8AA:
      alphabet = SEQCODE_ZORV8AA;
      break;
    case AATYPE_ZORVSTDAA:
      alphabet = SEQCODE_ZORVSTDAA;
      break;
    default:
      return 0;
  }
  // The letters of a genetic code are compared with the residue directly, so other alphabets are
  // converted first. Without a table for that the residue counts as missing.
  const SeqMapTable* map = SeqMapTableFind(SEQCODE_ZORVEAA, alphabet);
  return map ? SeqMapTableConvert(map, trna.aa) : uint8_t(0);
}

// Compares the three things a tRNA states: its amino acid, the codons it recognizes and its
// anticodon. It keeps references to the feature and the extension, so both must outlive it.
class CodonCheck {
 public:
  CodonCheck(ValidStruct* state, const SeqFeat* feature, const TrnaExt& trna)
      : state_(state),
        feature_(*feature),
        trna_(trna),
        residue_(carried_residue(trna)),
        is_known_(residue_ != 0 && residue_ != 255) {
    const std::string symbol = is_known_ ? Get3LetterSymbol(trna.aatype, trna.aa) : "";
    if (!symbol.empty()) symbol_ = symbol;
  }

  void run() {
    int id = BioseqToGeneticCode(BioseqFindFromSeqLoc(feature_.location)).genetic_code;
    code_ = genetic_code_letters(id);
    // A code that can't be found is replaced by code 1, and the messages then name that one as
    // well.
    if (!code_) code_ = genetic_code_letters(id = 1);
    if (!code_) return;
    code_id_ = id;
    // The value 255 marks an unused slot. This loop fills recognized_, which check_anticodon
    // reads.
    for (const uint8_t codon : trna_.codon) {
      if (codon != 255) check_codon(codon);
    }
    check_anticodon();
    // A pseudo tRNA may lack an amino acid, but its codons and anticodon have been checked all the
    // same.
    if (feature_.pseudo) return;
    if (!is_known_) {
      ValidErr(state_, severity_, FeatError::BadTrnaAA, "Missing tRNA amino acid");
    } else if (residue_ != '*' && !(residue_ >= 'A' && residue_ <= 'Z')) {
      ValidErr(state_, severity_, FeatError::BadTrnaAA, "Invalid tRNA amino acid");
    }
  }

 private:
  void check_codon(uint8_t codon);
  void check_anticodon();
  char shown_residue() const { return residue_ > ' ' && residue_ <= '~' ? char(residue_) : '?'; }

  ValidStruct* const state_;
  const SeqFeat& feature_;
  const TrnaExt& trna_;
  const uint8_t residue_;
  const bool is_known_;
  std::string symbol_ = "OTHER";
  const char* code_ = nullptr;  // the amino acids of the 64 codons
  int code_id_ = 1;
  int severity_ = SEV_ERROR;
  // Codons that passed the range check, as letters; empty when none are listed or the tRNA is
  // edited.
  std::vector<std::string> recognized_;
};

void CodonCheck::check_codon(uint8_t codon) {
  if (codon > 63) {
    ValidErr(state_, severity_, FeatError::BadTrnaCodon,
             "tRNA codon value %d is greater than maximum 63", codon);
    return;
  }
  if (equal_text(feature_.except_text, "RNA editing")) return;
  recognized_.push_back(codon_text(codon));
  const char expected = code_[codon];
  if (!is_known_ || expected == char(residue_)) return;
  // Two rare amino acids are coded by codons that otherwise stop the translation.
  constexpr int kTga = 14, kTag = 11;
  if (residue_ == 'U' || residue_ == 'O') {
    // The lower severity stays in force for the codons that follow.
    severity_ = SEV_WARNING;
    const int stop = residue_ == 'U' ? kTga : kTag;
    // Accepted only where the code in use has a stop there: U at TGA is fine if letter 14 is '*',
    // but is reported if that code reads TGA as W.
    if (codon == stop && code_[stop] == '*') return;
  }
  if (contains(feature_.except_text, "modified codon recognition")) return;
  ValidErr(state_, severity_, FeatError::TrnaCodonWrong,
           "Codon recognized by tRNA (%s) does not match amino acid (%c/%s) specified by genetic "
           "code (%d/%s)",
           with_u(codon_text(codon)).c_str(), shown_residue(), symbol_.c_str(), code_id_,
           genetic_code_name(code_id_).c_str());
}

void CodonCheck::check_anticodon() {
  // The total length is tested before any bases are read; check_anticodon_location reports a wrong
  // length.
  if (!trna_.anticodon || SeqLocLen(trna_.anticodon) != 3) return;
  std::string bases = streamed_letters(trna_.anticodon, STREAM_EXPAND_GAPS);
  if (bases.size() != 3) return;
  for (char& base : bases) base = to_upper(base);
  const std::vector<std::string> codons = codons_for(bases);
  if (codons.empty()) return;
  const std::string anticodon = with_u(bases);
  // One suitable codon is enough, since the wobble base usually allows several.
  const bool can_carry = std::ranges::any_of(codons, [&](const std::string& codon) {
    return code_[codon_number(codon)] == char(residue_);
  });
  // UCA pairs with TGA and CUA with TAG, which are stops in many codes, so the test above would
  // fail for these two residues.
  const bool is_rare =
      (residue_ == 'U' && anticodon == "UCA") || (residue_ == 'O' && anticodon == "CUA");
  const bool is_edited = contains(feature_.except_text, "RNA editing");
  if (!can_carry && !is_rare && !is_edited &&
      !contains(feature_.except_text, "modified codon recognition")) {
    ValidErr(state_, SEV_WARNING, FeatError::BadAnticodonAA,
             "Codons predicted from anticodon (%s) cannot produce amino acid (%c/%s)",
             anticodon.c_str(), shown_residue(), symbol_.c_str());
  }
  if (recognized_.empty() || is_edited) return;
  // The listed codons and the derived ones need only one in common. An anticodon GAA gives TTC and
  // TTT, so a tRNA that lists just TTT passes.
  const bool share_one = std::ranges::any_of(
      recognized_, [&](const std::string& codon) { return std::ranges::count(codons, codon) > 0; });
  if (!share_one) {
    ValidErr(state_, SEV_WARNING, FeatError::BadAnticodonCodon,
             "Codon recognized cannot be produced from anticodon (%s)", anticodon.c_str());
  }
}

// Lengths are added up over all parts, so an anticodon split into 1 and 2 bases still counts as 3.
// Each part must lie in the tRNA by itself.
void check_anticodon_location(ValidStruct* state, const SeqFeat* feature, const SeqLoc* anticodon) {
  int64_t length = 0;
  bool is_inside = true;
  for (const SeqLoc& part : parts_of(anticodon)) {
    length += SeqLocLen(&part);
    const int16_t relation = SeqLocCompare(&part, feature->location);
    is_inside &= relation == SEQLOC_COMP_A_IN_B || relation == SEQLOC_COMP_EQUAL;
  }
  if (!is_inside) {
    ValidErr(state, SEV_ERROR, FeatError::Range, "Anticodon location not in tRNA");
  }
  if (length != 3) {
    ValidErr(state, SEV_WARNING, FeatError::Range, "Anticodon is not 3 bases in length");
  }
  ValidateAnticodon(state, anticodon);
}

const char* type_name(uint8_t type) {
  constexpr const char* kNames[] = {"unknown", "premsg", "mRNA",  "tRNA",
                                    "rRNA",    "snRNA",  "scRNA", "snoRNA"};
  return type < std::size(kNames) ? kNames[type] : "otherRNA";
}

// Looks for information that was left as plain text: qualifiers that should have become part of
// the tRNA extension, or a name in its place.
void check_trna_texts(ValidStruct* state, const SeqFeat* feature, const RnaRef& rna) {
  const auto unparsed = [&](const char* name) {
    ValidErr(state, SEV_ERROR, FeatError::InvalidQualifierValue, "Unparsed %s qualifier in tRNA",
             name);
  };
  for (const VQQual& one : each(feature->qual)) {
    for (const char* name : {"anticodon", "product"}) {
      if (same_text(one.qual, name)) unparsed(name);
    }
  }
  if (rna.ext.choice == RNAEXT_NAME) unparsed("product");
  if (rna.ext.choice == 0) {
    ValidErr(state, SEV_WARNING, FeatError::MissingTrnaAA,
             "Missing encoded amino acid qualifier in tRNA");
  }
}

void check_name(ValidStruct* state, const RnaRef& rna, bool is_pseudo) {
  // The comparison relies on the constants from RNA_RRNA to RNA_SNORNA following one another.
  const bool needs_name = rna.type >= RNA_RRNA && rna.type <= RNA_SNORNA;
  const char* name = rna.ext.choice == RNAEXT_NAME ? record_of<char>(rna.ext) : nullptr;
  if (needs_name && !has_text(name) && !is_pseudo) {
    ValidErr(state, SEV_WARNING, FeatError::InvalidQualifierValue, "%s has no name",
             type_name(rna.type));
  }
  if (!has_text(name) || (rna.type != RNA_MRNA && rna.type != RNA_RRNA)) return;
  const std::string what = std::string(type_name(rna.type)) + " name";
  check_characters(state, what.c_str(), name);
  report_sgml(state, what.c_str(), name);
}

void CheckRnaProductType(ValidStruct* state, const SeqFeat* feature, const RnaRef& rna) {
  Bioseq* product = BioseqFindFromSeqLoc(feature->product);
  const MolInfo* info = product ? molinfo_of(product) : nullptr;
  uint8_t expected = 0;
  if (rna.type == RNA_MRNA) expected = BIOMOL_MRNA;
  if (rna.type == RNA_TRNA) expected = BIOMOL_TRNA;
  if (rna.type == RNA_RRNA) expected = BIOMOL_RRNA;
  // An expected value of 0 means that there is no rule for this type; an unknown product or one
  // without MolInfo is passed over too.
  if (!info || !expected || info->biomol == expected) return;
  ValidErr(state, SEV_ERROR, FeatError::RnaProductMismatch,
           "Type of RNA does not match MolInfo of product Bioseq");
}

}  // namespace

void check_rna(ValidStruct* state, const SeqFeat* feature) {
  const auto* rna = record_of<RnaRef>(feature->data);
  if (!rna) return;
  const bool is_pseudo_by_gene = OverlappingGeneIsPseudo(feature);
  // Either the feature's own flag or an overlapping pseudogene makes it pseudo. The two are kept
  // apart because the product message at the end depends on which it was.
  const bool is_pseudo = feature->pseudo || is_pseudo_by_gene;
  if (rna->type == RNA_MRNA) {
    if (!is_pseudo) {
      MrnaTransCheck(state, feature);
      SpliceCheckEx(state, feature, false);
    }
    CheckForBadGeneOverlap(state, feature);
    CheckForCommonMRNAProduct(state, feature);
    check_identifier_qualifiers(state, feature, "an mRNA");
  }
  // Goes by the kind of extension and not by the RNA type, so a tRNA extension on another type is
  // checked as well.
  if (rna->ext.choice == RNAEXT_TRNA && rna->ext.value.pointer_value) {
    const auto* trna = record_of<TrnaExt>(rna->ext);
    if (trna->anticodon) check_anticodon_location(state, feature, trna->anticodon);
    CodonCheck(state, feature, *trna).run();
  }
  if (rna->type == RNA_TRNA) check_trna_texts(state, feature, *rna);
  if (rna->type == RNA_UNKNOWN) {
    ValidErr(state, SEV_WARNING, FeatError::RNAtype0, "RNA type 0 (unknown) not supported");
  }
  check_name(state, *rna, is_pseudo);
  if (!feature->product) return;
  CheckRnaProductType(state, feature, *rna);
  if (!is_pseudo || contains(feature->except_text, "transcribed pseudogene")) return;
  // The feature's own flag decides when both apply; the gene is named only if it is the sole
  // reason.
  if (is_pseudo_by_gene && !feature->pseudo) {
    ValidErr(state, SEV_WARNING, FeatError::PseudoRnaViaGeneHasProduct,
             "An RNA overlapped by a pseudogene should not have a product");
  } else {
    ValidErr(state, SEV_WARNING, FeatError::PseudoRnaHasProduct,
             "A pseudo RNA should not have a product");
  }
}

}  // namespace quorl
