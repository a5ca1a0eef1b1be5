/*
 * Checks the words of qualifiers against fixed vocabularies and forms, and derives the names of
 * RNAs. An inference is taken apart from the left: the longest known prefix, an optional note on
 * the species, a colon, and then the records, which are looked into only for similarities. The
 * first fault met is the one told. For the name of an RNA the extension comes first, and the
 * qualifier "product" stands in when that says nothing.
 */
#include "record_utils/feature_terms.h"

#include <algorithm>
#include <string_view>

#include "objects/features/feature.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "runtime/record.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/accession_check.h"

namespace quorl {

namespace {

constexpr const char* kNcRnaClasses[] = {
    "antisense_RNA",  "autocatalytically_spliced_intron",
    "ribozyme",       "hammerhead_ribozyme",
    "RNase_P_RNA",    "RNase_MRP_RNA",
    "telomerase_RNA", "guide_RNA",
    "rasiRNA",        "scRNA",
    "siRNA",          "miRNA",
    "piRNA",          "snoRNA",
    "snRNA",          "SRP_RNA",
    "vault_RNA",      "Y_RNA",
    "other",
};

// No kind begins with another one, and the first that fits decides. A longer name added behind its
// own beginning would never be reached.
constexpr std::string_view kMobileElements[] = {"transposon",
                                                "retrotransposon",
                                                "integron",
                                                "insertion sequence",
                                                "non-LTR retrotransposon",
                                                "SINE",
                                                "MITE",
                                                "LINE",
                                                "other"};
constexpr std::string_view kRepeatTypes[] = {"tandem", "inverted",  "flanking", "terminal",
                                             "direct", "dispersed", "other"};

constexpr std::string_view kSimilarity = "similar to ";
constexpr std::string_view kSameSpecies = " (same species)";
// Some begin with others, such as those for RNA, so the longest match is taken and the order is
// free.
constexpr std::string_view kInferencePrefixes[] = {
    "similar to sequence",
    "similar to AA sequence",
    "similar to DNA sequence",
    "similar to RNA sequence",
    "similar to RNA sequence, mRNA",
    "similar to RNA sequence, EST",
    "similar to RNA sequence, other RNA",
    "profile",
    "nucleotide motif",
    "protein motif",
    "ab initio prediction",
    "alignment",
};

bool begins_with(std::string_view text, std::string_view prefix) {
  return std::ranges::equal(text.substr(0, prefix.size()), prefix, {}, to_lower, to_lower);
}

// The longest one that the text begins with; empty for none.
std::string_view inference_prefix(std::string_view text) {
  std::string_view longest;
  for (const std::string_view prefix : kInferencePrefixes) {
    if (prefix.size() > longest.size() && begins_with(text, prefix)) longest = prefix;
  }
  return longest;
}

// What a similarity was found to: "INSD:AY411252.1", or several such, divided by commas.
InferenceFault check_records(std::string_view records, bool check_accessions) {
  // A missing colon is told before a space, so "AY 1" is a single field.
  if (records.find(':') == std::string_view::npos) return InferenceFault::single_field;
  if (records.find(' ') != std::string_view::npos) return InferenceFault::spaces;
  while (check_accessions && !records.empty()) {
    const std::string_view one = records.substr(0, records.find(','));
    const std::string accession(one.substr(one.find(':') + 1));  // all of it without a database
    // Told only when the accession is good without a version but not with one; text that is no
    // accession at all passes.
    if (ValidateAccn(accession.c_str()) == ACCN_VALID &&
        ValidateAccnDotVer(accession.c_str()) != ACCN_VALID) {
      return InferenceFault::accession_version;
    }
    // Drops the piece and its comma, but the last piece has none: "INSD:AF1" is 8 long, and 9 is
    // cut to 8.
    records.remove_prefix(std::min(one.size() + 1, records.size()));
  }
  return InferenceFault::none;
}

const char* first_value(const SeqFeat* feature, const char* name) {
  for (const VQQual& qualifier : each(feature->qual)) {
    // Qualifiers without text are passed over, so a later one of the same name can answer.
    if (Qel_StringICmp(qualifier.qual, name) == 0 && Qel_StringDoesHaveText(qualifier.val)) {
      return qualifier.val;
    }
  }
  return nullptr;
}

}  // namespace

void AddQualifierToFeature(SeqFeat* feature, const char* name, const char* value) {
  if (!feature || !name) return;
  // Points to the link, not to the qualifier, so an empty list needs no case of its own.
  VQQual** end = &feature->qual;
  while (*end) end = &(*end)->next;
  *end = VQQualNew();
  (*end)->qual = Qel_StringSave(name);
  (*end)->val = Qel_StringSave(value);
}

bool ValidateECnumber(const char* text) {
  if (Qel_StringHasNoText(text)) return false;
  int periods = 0, digits = 0, open = 0;
  // Never reset: after an open field a digit is wrong, so "1.-.1.1" fails while "1.1.-.-" passes.
  bool was_open = false;
  const auto field_is_good = [&] {
    // Digits alone, or one open sign alone: "1-" and "--" fail, and so does an empty field.
    return (digits > 0 && open == 0) || (digits == 0 && open == 1);
  };
  for (; *text; ++text) {
    if (is_digit(*text)) {
      if (was_open) return false;
      ++digits;
    } else if (*text == '-' || *text == 'n') {
      ++open;
      was_open = true;
    } else if (*text == '.') {
      if (!field_is_good()) return false;
      ++periods;
      digits = open = 0;
    }
  }
  // The last field has no period behind it and is tested here.
  return periods == 3 && field_is_good();
}

bool ValidateMobileElement(std::string_view text) {
  for (const std::string_view kind : kMobileElements) {
    if (!begins_with(text, kind)) continue;
    const std::string_view name = text.substr(kind.size());
    // "transposon:Tn5" leaves ":Tn5", which is good; a colon alone isn't.
    if (name.starts_with(':')) return name.size() > 1;
    // Without a colon just blanks may follow, and "other" has to have a name.
    return Qel_StringHasNoText(std::string(name).c_str()) && kind != "other";
  }
  return false;
}

bool is_repeat_type(std::string_view text) {
  return std::ranges::any_of(kRepeatTypes, [text](std::string_view type) {
    // With equal sizes the prefix test is an equality that ignores case.
    return text.size() == type.size() && begins_with(text, type);
  });
}

bool IsStringInNcRNAClassList(const char* text) {
  return text && std::ranges::any_of(kNcRnaClasses, [text](const char* name) {
           return Qel_StringICmp(name, text) == 0;
         });
}

InferenceFault ValidateInferenceQualifier(const char* value, bool check_accession) {
  if (Qel_StringHasNoText(value)) return InferenceFault::empty;
  std::string_view text = value;
  const std::string_view prefix = inference_prefix(text);
  if (prefix.empty()) return InferenceFault::bad_prefix;
  text.remove_prefix(prefix.size());
  const bool is_similarity = prefix.starts_with(kSimilarity);
  if (begins_with(text, kSameSpecies)) {
    if (!is_similarity) return InferenceFault::same_species;
    text.remove_prefix(kSameSpecies.size());
  }
  // Catches what the prefix left over, too: "similar to sequences:x" leaves "s:x".
  if (text.size() < 2 || text[0] != ':') return InferenceFault::bad_body;
  // For other prefixes, text of any form behind the colon will do. "similar to DNA sequence (same
  // species):INSD:AY411252" hands on "INSD:AY411252", which lacks a version.
  return is_similarity ? check_records(text.substr(1), check_accession) : InferenceFault::none;
}

std::string GetRNARefProductString(const RnaRef* rna) {
  const void* data = rna ? rna->ext.value.pointer_value : nullptr;
  if (!data) return "";
  switch (rna->ext.choice) {
    case RNAEXT_NAME:
      return static_cast<const char*>(data);
    case RNAEXT_TRNA: {
      const char* symbol = amino_acid_symbol(*static_cast<const TrnaExt*>(data));
      return symbol ? std::string("tRNA-") + symbol : "";
    }
    case RNAEXT_GEN: {
      const char* product = static_cast<const RNAGen*>(data)->product;
      return product ? product : "";
    }
    default:
      return "";
  }
}

std::string GetRNAProductString(const SeqFeat* feature) {
  if (!feature || feature->data.choice != SEQFEAT_RNA) return "";
  const std::string name = GetRNARefProductString(record_of<RnaRef>(feature->data));
  // These only tell the kind of RNA.
  const bool names_nothing =
      Qel_StringHasNoText(name.c_str()) || name == "ncRNA" || name == "tmRNA" || name == "misc_RNA";
  const char* product = names_nothing ? first_value(feature, "product") : nullptr;
  // Without a product the name is given even if it only tells the kind, such as "ncRNA".
  return product ? product : name;
}

}  // namespace quorl
