/*
 * Tests single texts of a source: primer sequences, structured notes, names within the taxname,
 * parentheses, SGML and sexes. Some functions only answer yes or no, while others report to the
 * ValidStruct themselves. The searches for note tags and SGML entities use word automata that are
 * built on first use and kept in that state, so later texts share them.
 */
#include "validator/source/source_texts.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

#include "objects/organism.h"
#include "runtime/text/sgml.h"
#include "runtime/text/word_automaton.h"
#include "validator/records.h"

namespace quorl {
namespace {

// clang-format off
constexpr const char* kNoteTags[] = {
    "acronym:", "anamorph:", "authority:", "biotype:", "biovar:", "bio_material:", "breed:",
    "cell_line:", "cell_type:", "chemovar:", "chromosome:", "clone:", "clone_lib:", "collected_by:",
    "collection_date:", "common:", "country:", "cultivar:", "culture_collection:", "dev_stage:",
    "dosage:", "ecotype:", "endogenous_virus_name:", "environmental_sample:", "forma:",
    "forma_specialis:", "frequency:", "fwd_pcr_primer_name", "fwd_pcr_primer_seq",
    "fwd_primer_name", "fwd_primer_seq", "genotype:", "germline:", "group:", "haplogrop:",
    "haplotype:", "identified_by:", "insertion_seq_name:", "isolate:", "isolation_source:",
    "lab_host:", "lat_lon:", "left_primer:", "linkage_group:", "map:", "mating_type:",
    "metagenome_source:", "metagenomic:", "nat_host:", "pathovar:", "placement:", "plasmid_name:",
    "plastid_name:", "pop_variant:", "rearranged:", "rev_pcr_primer_name", "rev_pcr_primer_seq",
    "rev_primer_name", "rev_primer_seq", "right_primer:", "segment:", "serogroup:", "serotype:",
    "serovar:", "sex:", "specimen_voucher:", "strain:", "subclone:", "subgroup:", "substrain:",
    "subtype:", "sub_species:", "synonym:", "taxon:", "teleomorph:", "tissue_lib:", "tissue_type:",
    "transgenic:", "transposon_name:", "type:", "variety:"};
// Compared whole and with their case, angle brackets included: "<i>" is known, "<I>" is not.
constexpr const char* kModifiedBases[] = {
    "<ac4c>", "<chm5u>", "<cm>", "<cmnm5s2u>", "<cmnm5u>", "<d>", "<fm>", "<gal q>", "<gm>", "<i>",
    "<i6a>", "<m1a>", "<m1f>", "<m1g>", "<m1i>", "<m22g>", "<m2a>", "<m2g>", "<m3c>", "<m5c>",
    "<m6a>", "<m7g>", "<mam5u>", "<mam5s2u>", "<man q>", "<mcm5s2u>", "<mcm5u>", "<mo5u>",
    "<ms2i6a>", "<ms2t6a>", "<mt6a>", "<mv>", "<o5u>", "<osyw>", "<p>", "<q>", "<s2c>", "<s2t>",
    "<s2u>", "<s4u>", "<t>", "<t6a>", "<tm>", "<um>", "<yw>", "<x>", "<OTHER>"};
// Finding one of these is only the first hurdle; StringHasSgml then converts the text to see
// whether it really changes.
constexpr const char* kSgmlEntities[] = {
    "&gt;", "&lt;", "&amp;", "&agr;", "&Agr;", "&bgr;", "&Bgr;", "&ggr;", "&Ggr;", "&dgr;", "&Dgr;",
    "&egr;", "&Egr;", "&zgr;", "&Zgr;", "&eegr;", "&EEgr;", "&thgr;", "&THgr;", "&igr;", "&Igr;",
    "&kgr;", "&Kgr;", "&lgr;", "&Lgr;", "&mgr;", "&Mgr;", "&ngr;", "&Ngr;", "&xgr;", "&Xgr;",
    "&ogr;", "&Ogr;", "&pgr;", "&Pgr;", "&rgr;", "&Rgr;", "&sgr;", "&Sgr;", "&sfgr;", "&tgr;",
    "&Tgr;", "&ugr;", "&Ugr;", "&phgr;", "&PHgr;", "&khgr;", "&KHgr;", "&psgr;", "&PSgr;", "&ohgr;",
    "&OHgr;"};
// clang-format on
constexpr const char* kSexes[] = {"female",    "male",    "hermaphrodite", "unisexual",
                                  "bisexual",  "asexual", "monoecious",    "monecious",
                                  "dioecious", "diecious"};

// A text whose plain form would be longer than this is not converted, and StringHasSgml answers
// false for it.
constexpr size_t kLongestSgml = 253;

// Builds the automaton on the first call and returns the stored one after that, when the list is
// no longer looked at. Each stored pointer must therefore always be used with the same list.
TextFsa* words(TextFsa** automaton, std::span<const char* const> list) {
  if (!*automaton) {
    *automaton = TextFsaNew();
    for (const char* word : list) TextFsaAdd(*automaton, word);
  }
  return *automaton;
}

}  // namespace

// Sets bad_char on every path; it stays zero if the text is empty or its overall form is wrong, so
// no single character can be blamed. Otherwise the scan stops at the first letter or modified base
// that is not allowed.
bool PrimerSeqIsValid(const char* text, char* bad_char) {
  *bad_char = 0;
  if (!has_text(text)) return false;
  const std::string_view all(text);
  const auto has = [&](char c) { return all.find(c) != all.npos; };
  // Several primers stand in parentheses, with commas between them.
  if (has(';')) return false;
  // With a comma the whole text must be enclosed, as in "(ACGT,GGTA)". Without one no parentheses
  // are allowed, so "(ACGT)" is refused.
  if (has(',') ? !(all.starts_with('(') && all.ends_with(')')) : has('(') || has(')')) return false;

  for (size_t i = 0; i < all.size(); ++i) {
    if (std::strchr("(),:", all[i])) continue;
    if (all[i] == '<') {
      // If no '>' follows, the end becomes the length of the text. The piece then has no closing
      // bracket, matches no known base, and leaves bad_char at zero.
      const size_t end = std::min(all.find('>', i), all.size());
      const std::string_view base = all.substr(i, end - i + 1);
      const bool is_known =
          std::ranges::any_of(kModifiedBases, [&](auto one) { return base == one; });
      if (!is_known) {
        *bad_char = end < all.size() ? '>' : 0;
        return false;
      }
      // Moves to the '>', and the loop's own step goes past it, so the letters within the brackets
      // are not tested as bases.
      i = end;
    } else if (!is_letter(all[i]) || !std::strchr("ABCDGHKMNRSTVWY", to_upper(all[i]))) {
      *bad_char = to_lower(all[i]);
      return false;
    }
  }
  return true;
}

// Feeds the text through the automaton one character at a time, carrying the position in at. Each
// tag that begins a word is reported, so one note can give several warnings.
void ValidateSourceQualTags(ValidStruct* state, const char* text) {
  if (!has_text(text)) return;
  TextFsa* tags = words(&state->sourceQualFsa, kNoteTags);
  int32_t at = 0;
  for (const char* c = text; *c; ++c) {
    const TextFsaMatch* match;
    at = TextFsaNext(tags, at, *c, &match);
    if (!match) continue;
    // A match is noticed at its last character, so the start is counted back by the length of the
    // word.
    const char* start = c + 1 - match->word.size();
    // A tag counts at the start of the text or after white space or a semicolon. "strain:" is
    // reported in "x; strain:K12" but not in "mystrain:K12".
    if (start == text || std::strchr(" \t\r\n;", start[-1])) {
      ValidErr(state, SEV_WARNING, DescrError::StructuredSourceNote,
               "Source note has structured tag '%s'", std::string(match->word).c_str());
    }
  }
}

// Returns whether the value stands in the taxname, and warns if a kind named below does not. With
// either text empty it answers false without a warning.
bool ValidateOrgModInTaxName(ValidStruct* state, const OrgMod* mod, const char* taxname,
                             bool variety_found) {
  if (!has_text(mod->subname) || !has_text(taxname)) return false;
  const char* rest = taxname;
  // Skips the first two words, normally genus and species. For "Canis lupus familiaris" the search
  // begins at "familiaris", so a subspecies "lupus" is not found.
  for (int word = 0; word < 2; ++word) rest = SkipSpaces(SkipToSpace(rest));
  for (const char* found = rest; (found = std::strstr(found, mod->subname)); ++found) {
    const char behind = found[std::strlen(mod->subname)];
    // No letter may touch the match on either side, so "alba" is not found within "albata". The
    // search then goes on one character further, as a whole word may still follow.
    if ((found == rest || !is_letter(found[-1])) && !is_letter(behind)) return true;
  }
  const char* kind = nullptr;
  switch (mod->subtype) {
    case ORGMOD_VARIETY:
      kind = "Variety";
      break;
    case ORGMOD_SUB_SPECIES:
      // A variety already found in the taxname excuses a subspecies that is missing from it.
      if (variety_found) return false;
      kind = "Subspecies";
      break;
    case ORGMOD_FORMA:
      kind = "Forma";
      break;
    case ORGMOD_FORMA_SPECIALIS:
      kind = "Forma specialis";
      break;
    default:
      // Other subtypes, such as pathovar and biovar, give no warning when they are missing from
      // the name.
      return true;
  }
  ValidErr(state, SEV_WARNING, DescrError::BioSourceInconsistency,
           "%s value specified is not found in taxname", kind);
  return false;
}

// Keeps a separate depth for round and square brackets. A null text counts as balanced.
bool UnbalancedParentheses(const char* text) {
  int round = 0, square = 0;
  for (; text && *text; ++text) {
    round += (*text == '(') - (*text == ')');
    square += (*text == '[') - (*text == ']');
    // A closing bracket before its opening one decides at once; without this ")(" would end at
    // zero and pass.
    if (round < 0 || square < 0) return true;
  }
  return round != 0 || square != 0;
}

// Goes from cheap to costly: an '&', then a known entity, then the conversion. The text counts as
// SGML only if the plain form is not empty and differs from the original.
bool StringHasSgml(ValidStruct* state, const char* text) {
  if (!text || !std::strchr(text, '&')) return false;
  if (!has_word_of(words(&state->sgmlFsa, kSgmlEntities), text)) return false;
  // The message level is raised for the conversion and put back afterwards, so no return may be
  // placed between the two calls.
  const int16_t level = ErrSetMessageLevel(SEV_REJECT);
  const size_t length = Qel_Sgml2AsciiLen(text);
  // One more than the length leaves room for the terminating zero.
  std::string plain(length + 1, '\0');
  if (length <= kLongestSgml) Qel_Sgml2Ascii(text, plain.data(), plain.size());
  ErrSetMessageLevel(level);
  return length <= kLongestSgml && has_text(plain.c_str()) && !equal_text(plain.c_str(), text);
}

void report_sgml(ValidStruct* state, const char* what, const char* text) {
  if (!StringHasSgml(state, text)) return;
  ValidErr(state, SEV_WARNING, GenericError::SgmlPresentInText, "%s %s has SGML", what, text);
}

// Also used for mating types, where a match is the fault rather than the proof.
bool IsValidSexValue(const char* text) {
  return std::ranges::any_of(kSexes, [&](const char* sex) { return same_text(text, sex); });
}

// A digit must stand between "(LMID " and the next closing parenthesis: "(LMID 123)" passes,
// "(LMID )" and an unclosed "(LMID 123" do not.
bool StringHasLMID(const char* text) {
  const char* start = Qel_StringStr(text, "(LMID ");
  const char* end = Qel_StringChr(start, ')');
  return end && std::any_of(start, end, is_digit);
}

}  // namespace quorl
