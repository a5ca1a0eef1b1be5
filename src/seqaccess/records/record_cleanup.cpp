#include "seqaccess/records/record_cleanup.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>

#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/location.h"
#include "objects/residue_codes.h"
#include "objects/visitors.h"
#include "runtime/lists/free_where.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "runtime/text/text_scan.h"
#include "seqaccess/flat_terms/amino_acid_names.h"
#include "seqaccess/flat_terms/location_parser.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/alphabet.h"
#include "seqaccess/residues/translate.h"

namespace quorl {

namespace {

using OwnedLocation = Owned<SeqLoc, SeqLocFree>;

// What can't be read stays as it is, without a message. Others of this thread may have set the
// parser up for their own texts.
class QuietLocationReading {
 public:
  QuietLocationReading() = default;
  ~QuietLocationReading() {
    Qel_install_gbparse_error_handler(handler_);
    Qel_install_gbparse_range_func(range_);
  }
  QuietLocationReading(const QuietLocationReading&) = delete;
  QuietLocationReading& operator=(const QuietLocationReading&) = delete;

 private:
  const LocationErrorHandler handler_ =
      Qel_install_gbparse_error_handler([](const char*, const char*) {});
  const LocationRange range_ = Qel_install_gbparse_range_func({});
};

// Removes a word and the sign behind it from the front, whatever case and blanks.
bool skip_word(std::string_view* text, std::string_view word, char sign) {
  std::string_view rest = trimmed(*text);
  if (!std::ranges::equal(rest.substr(0, word.size()), word, {}, to_lower)) return false;
  rest = trimmed(rest.substr(word.size()));
  if (rest.empty() || rest.front() != sign) return false;
  *text = trimmed(rest.substr(1));
  return true;
}

struct PlacedAminoAcid {
  OwnedLocation location;
  uint8_t letter = 0;
};

// Does the feature run backwards at a position?
bool is_minus_at(const SeqFeat* feature, int32_t position) {
  for (const SeqLoc& part : parts_of(feature->location)) {
    const bool has_ends = part.choice == SEQLOC_INT || part.choice == SEQLOC_PNT;
    if (has_ends && SeqLocStart(&part) <= position && position <= SeqLocStop(&part)) {
      return SeqLocStrand(&part) == STRAND_MINUS;
    }
  }
  return SeqLocStrand(feature->location) == STRAND_MINUS;
}

// Reads "(pos:LOCATION,aa:NAME)". The location may have commas, too.
std::optional<PlacedAminoAcid> read_placed(const SeqFeat* feature, const char* value) {
  const SeqId* id = SeqLocId(feature->location);
  std::string_view text = trimmed(value ? value : "");
  if (!id || text.size() < 2 || text.front() != '(' || text.back() != ')') return std::nullopt;
  text = text.substr(1, text.size() - 2);
  const size_t comma = text.rfind(',');
  if (comma == std::string_view::npos) return std::nullopt;
  std::string_view place = text.substr(0, comma), name = text.substr(comma + 1);
  if (!skip_word(&place, "pos", ':') || !skip_word(&name, "aa", ':')) return std::nullopt;
  const std::optional<uint8_t> letter = amino_acid_letter(name);
  if (!letter) return std::nullopt;

  LocationReading reading;
  OwnedLocation location(Qel_gbparseint(place, id, &reading));
  if (!location || reading.keep_raw || !SeqIdMatch(SeqLocId(location.get()), id)) {
    return std::nullopt;
  }
  const bool says_strand = SeqLocStrand(location.get()) != STRAND_UNKNOWN;
  if (!says_strand && is_minus_at(feature, SeqLocStart(location.get()))) {
    SeqLocRevCmp(location.get());
  }
  return PlacedAminoAcid{std::move(location), *letter};
}

// Both name the same place and direction. Looks no sequence up.
bool is_same_place(const SeqLoc* a, const SeqLoc* b) {
  const SeqLoc *one = SeqLocFindNext(a, nullptr), *other = SeqLocFindNext(b, nullptr);
  for (; one && other; one = SeqLocFindNext(a, one), other = SeqLocFindNext(b, other)) {
    const auto has_ends = [](const SeqLoc* part) {
      return part->choice == SEQLOC_INT || part->choice == SEQLOC_PNT;
    };
    if (!has_ends(one) || !has_ends(other) || SeqLocStart(one) != SeqLocStart(other) ||
        SeqLocStop(one) != SeqLocStop(other) ||
        is_minus(SeqLocStrand(one)) != is_minus(SeqLocStrand(other))) {
      return false;
    }
  }
  return !one && !other;
}

uint8_t letter_of(const TrnaExt& trna) {
  switch (trna.aatype) {
    case AATYPE_IUPACAA:
    case AATYPE_ZORVEAA:
      return trna.aa;
    case AATYPE_ZORV8AA:
      return extended_letter(SEQCODE_ZORV8AA, trna.aa);
    case AATYPE_ZORVSTDAA:
      return extended_letter(SEQCODE_ZORVSTDAA, trna.aa);
    default:
      return 0;
  }
}

RnaRef* trna_of(SeqFeat* feature) {
  auto* rna = feature->data.choice == SEQFEAT_RNA ? record_of<RnaRef>(feature->data) : nullptr;
  return rna && rna->type == RNA_TRNA ? rna : nullptr;
}

TrnaExt* new_trna_ext(RnaRef* rna) {
  auto* ext = new_record<TrnaExt>();
  std::memset(ext->codon, 255, sizeof ext->codon);
  rna->ext.choice = RNAEXT_TRNA;
  rna->ext.value.pointer_value = ext;
  return ext;
}

void set_amino_acid(TrnaExt* trna, uint8_t letter) {
  trna->aatype = AATYPE_ZORVEAA;
  trna->aa = letter;
}

// "Phe" or "tRNA-Phe", and nothing more. Names for any other amino acid stay texts.
std::optional<uint8_t> trna_name_letter(const char* text) {
  std::string_view name = trimmed(text ? text : "");
  constexpr std::string_view kPrefix = "trna-";
  if (std::ranges::equal(name.substr(0, kPrefix.size()), kPrefix, {}, to_lower)) {
    name.remove_prefix(kPrefix.size());
  }
  const std::optional<uint8_t> letter = amino_acid_letter(name);
  return letter == 'X' || letter == '*' ? std::nullopt : letter;
}

// Removes the qualifiers of a name that move(value) could move elsewhere.
template <class Move>
void move_qualifiers(SeqFeat* feature, const char* name, Move move) {
  const auto is_moved = [&](const VQQual& qualifier) {
    return Qel_StringICmp(qualifier.qual, name) == 0 && move(qualifier.val);
  };
  free_where(&feature->qual, is_moved, VQQualFree);
}

void name_amino_acid(SeqFeat* feature, RnaRef* rna) {
  if (rna->ext.choice == RNAEXT_NAME) {
    auto* name = record_of<char>(rna->ext);
    if (const auto letter = trna_name_letter(name)) {
      Qel_MemFree(name);
      set_amino_acid(new_trna_ext(rna), *letter);
    }
  } else if (rna->ext.choice == 0) {
    move_qualifiers(feature, "product", [rna](const char* value) {
      const auto letter = trna_name_letter(value);
      if (!letter || rna->ext.choice != 0) return false;
      set_amino_acid(new_trna_ext(rna), *letter);
      return true;
    });
  }
}

}  // namespace

bool ParseCodeBreak(SeqFeat* coding_region, const char* value) {
  auto* coding = coding_region && coding_region->data.choice == SEQFEAT_CDREGION
                     ? record_of<CdRegion>(coding_region->data)
                     : nullptr;
  if (!coding) return false;
  const QuietLocationReading quiet;
  std::optional<PlacedAminoAcid> read = read_placed(coding_region, value);
  if (!read) return false;
  CodeBreak** link = &coding->code_break;
  for (; *link; link = &(*link)->next) {
    if (is_same_place((*link)->loc, read->location.get())) {
      return letter_of(**link) == read->letter;
    }
  }
  *link = CodeBreakNew();
  (*link)->loc = read->location.release();
  (*link)->aa.choice = CODEBREAK_ZORVEAA;
  (*link)->aa.value.int_value = read->letter;
  return true;
}

bool ParseAnticodon(SeqFeat* trna, const char* value) {
  RnaRef* rna = trna ? trna_of(trna) : nullptr;
  if (!rna || (rna->ext.choice != 0 && rna->ext.choice != RNAEXT_TRNA)) return false;
  const QuietLocationReading quiet;
  std::optional<PlacedAminoAcid> read = read_placed(trna, value);
  if (!read) return false;
  auto* ext = rna->ext.choice != 0 ? record_of<TrnaExt>(rna->ext) : nullptr;
  const bool contradicts =
      ext && ((ext->aatype != 0 && letter_of(*ext) != read->letter) ||
              (ext->anticodon && !is_same_place(ext->anticodon, read->location.get())));
  if (contradicts) return false;
  if (!ext) ext = new_trna_ext(rna);
  if (ext->aatype == 0) set_amino_acid(ext, read->letter);
  if (!ext->anticodon) ext->anticodon = read->location.release();
  return true;
}

void CleanUpSeqFeat(SeqFeat* feature) {
  if (!feature) return;
  if (feature->data.choice == SEQFEAT_CDREGION) {
    move_qualifiers(feature, "transl_except",
                    [&](const char* value) { return ParseCodeBreak(feature, value); });
  } else if (RnaRef* rna = trna_of(feature)) {
    name_amino_acid(feature, rna);
    move_qualifiers(feature, "anticodon",
                    [&](const char* value) { return ParseAnticodon(feature, value); });
  }
}

void BasicSeqEntryCleanup(SeqEntry* entry) {
  for (SeqEntry& top : each(entry)) {
    each_feature_in(&top, [](SeqFeat& feature) { CleanUpSeqFeat(&feature); });
  }
}

}  // namespace quorl
