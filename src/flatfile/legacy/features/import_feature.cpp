/*
 * Checks a converted feature against the vocabulary of keys and qualifiers, and writes it as text.
 * ValidateNAImpFeat() may change the key and the qualifiers in place and tells whether the feature
 * can stand. PrintImpFeat() works on a copy and writes the key, the location and then the
 * qualifiers. The helpers that write get no handle: they add to the paragraph opened by
 * ff_StartPrint(), so they may run only before ff_EndPrint(), and the order of calls is the order
 * of the text.
 */
#include "flatfile/legacy/features/import_feature.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "flatfile/legacy/html_links.h"
#include "objects/features/feature.h"
#include "runtime/record.h"
#include "runtime/text/paragraph_printer.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/feature_keys.h"
#include "seqaccess/flat_terms/qualifier_check.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {
namespace {

// With an indent of 21 the text starts in column 22, which is why PrintImpFeat() tabs to
// kTextIndent + 1.
constexpr int16_t kKeyIndent = 5, kTextIndent = 21;

// Qualifiers that only features of proteins have; the vocabulary lacks them.
constexpr std::string_view kOfProteins[] = {"site_type",       "bond_type", "region_name",
                                            "sec_str_type",    "heterogen", "name",
                                            "non-std-residue", "coded_by"};
// Qualifiers that say all by being there.
constexpr std::string_view kWithoutValue[] = {
    "chloroplast",  "chromoplast", "cyanelle",     "germline", "kinetoplast",
    "macronuclear", "partial",     "proviral",     "pseudo",   "rearranged",
    "virion",       "focus",       "mitochondrion"};

template <size_t N>
bool is_in(const std::string_view (&names)[N], std::string_view name) {
  return std::ranges::find(names, name) != std::end(names);
}

Qualifiers from_records(const VQQual* records) {
  Qualifiers qualifiers;
  for (const VQQual& record : each(records)) {
    PrintedQualifier& qualifier = qualifiers.emplace_back();
    if (record.qual) qualifier.name = record.qual;
    // A null value leaves the optional unset, which keeps no value apart from an empty one.
    if (record.val) qualifier.value = record.val;
  }
  return qualifiers;
}

// "~" may be a line end, and "~~" a tilde. Quotes would end the value.
std::string text_value(std::string_view value, bool has_tildes) {
  std::string text;
  for (size_t i = 0; i < value.size(); ++i) {
    if (value[i] == '"') {
      text += '\'';
    } else if (has_tildes && value[i] == '~') {
      // With tildes on, a~b becomes two lines and a~~b becomes a~b. The length is checked first,
      // so a tilde at the very end isn't read past and becomes a line end.
      const bool is_tilde = i + 1 < value.size() && value[i + 1] == '~';
      text += is_tilde ? '~' : '\n';
      // Skips the second tilde of a pair, as true adds 1. Three tildes give a tilde and a line
      // end.
      i += is_tilde;
    } else {
      text += value[i];
    }
  }
  return text;
}

void print_quoted(std::string_view name, std::string_view value, bool has_tildes) {
  ff_AddString("=\"");
  // A value of just two quotes stands for an empty one. text_value() would make two apostrophes of
  // it.
  if (value != "\"\"") {
    const std::string text = text_value(value, has_tildes);
    if (name == "note") {
      www_note_kx(text);
    } else if (name == "db_xref") {
      www_db_xref(text);
    } else if (name == "protein_id" || name == "transcript_id") {
      www_protein_id(text);
    } else if (name == "coded_by") {
      www_coded_by(text);
    } else {
      ff_AddOutsideText(text, get_www());
    }
  }
  ff_AddChar('"');
}

// Of a record's own feature the notes have tildes.
void print_qualifier(const Awp& run, const PrintedQualifier& qualifier, bool is_own) {
  const std::string& name = qualifier.name;
  const std::string value = qualifier.value.value_or("");
  const int16_t number = VQQualNameValid(name.c_str());
  if (number < 0) {
    // A negative number means that the vocabulary lacks the name. In FMT_PROTEIN the list above
    // then decides, elsewhere the flag that drops invalid ones.
    const bool is_shown =
        run.format == FMT_PROTEIN ? is_in(kOfProteins, name) : !run.flags.drop_invalid;
    if (!is_shown) return;
  }
  const bool has_tildes = is_own && name == "note";
  // Nothing is written before this, so a qualifier that isn't shown leaves no empty line.
  NewContLine();
  ff_AddChar('/');
  ff_AddOutsideText(name, get_www());
  if (number < 0) {
    // Without a class to go by the value decides: if it is empty, the bare name is printed.
    if (!value.empty()) print_quoted(name, value, has_tildes);
    return;
  }
  switch (x_ParFlat_VQQual_names()[number].value_class) {
    case QualClassNoValue:
      if (!is_in(kWithoutValue, name)) print_quoted(name, value, has_tildes);
      return;
    case QualClassText:
    case QualClassNote:
    case QualClassEcNumber:
      return print_quoted(name, value, has_tildes);
    default:
      ff_AddChar('=');
      if (name == "transl_table") {
        www_gcode(value);
      } else {  // (seq:"cug",aa:Ser)
        // The quotes inside a codon's value belong to it, and text_value() would turn them into
        // apostrophes.
        ff_AddOutsideText(name == "codon" ? value : text_value(value, false), get_www());
      }
  }
}

// All notes as one at the end, a line for each.
void join_notes(Qualifiers& qualifiers) {
  std::string note;
  std::erase_if(qualifiers, [&](const PrintedQualifier& one) {
    if (one.name != "note") return false;
    const std::string text = one.value.value_or("");
    // Empty notes leave no blank line: a, an empty one and b give two lines.
    if (!note.empty() && !text.empty()) note += '\n';
    note += text;
    return true;
  });
  if (!note.empty()) qualifiers.push_back({"note", note});
}

}  // namespace

bool ValidateNAImpFeat(const Awp& run, const SeqFeat* from, PrintedFeature& feature) {
  const Owned<char> old_key(Qel_StringSave(feature.key.c_str()));
  char* key = old_key.get();
  const int16_t number = VQFeatKeyNameValid(&key, run.error_messages);
  // The check may put another string into key. Only then does it get an owner of its own;
  // otherwise the same string would be freed twice.
  const Owned<char> new_key(key == old_key.get() ? nullptr : key);
  if (new_key) feature.key = new_key.get();
  if (number < 0) return false;
  // The check works on a linked list and may change it through the pointer, so the qualifiers are
  // copied out, read back and the list is freed here. A key that isn't valid returns earlier and
  // leaves them untouched.
  VQQual* records = VQQualCopy(feature.qualifiers);
  const int fault = VQFeatKeyQualValid(from ? from->cit : nullptr, number, &records,
                                       run.error_messages, run.flags.drop_invalid);
  feature.qualifiers = from_records(records);
  VQQualFree(records);
  // Only a missing qualifier fails the feature; other faults don't.
  return fault != QUALIFIER_MISSING;
}

// Takes the feature by value, so joining the notes doesn't touch the caller's. A null item means
// that the feature isn't the record's own: its notes become one, and their tildes stay as they
// are.
void PrintImpFeat(const Awp& run, const VQEntry& entry, PrintedFeature feature,
                  const ItemRef* item) {
  if (!item) join_notes(feature.qualifiers);
  const bool embl = is_embl_layout(run);
  ff_StartPrint(kKeyIndent, kTextIndent, embl ? 78 : 79, embl ? "FT" : nullptr);
  if (item && !run.location) {
    www_featkey(feature.key, entry.kx_number, *item);
  } else {
    ff_AddOutsideText(feature.key, get_www());
  }
  TabToColumn(kTextIndent + 1);
  ff_AddOutsideText(feature.location_text, get_www());
  constexpr uint32_t kShownEnds = PARTIAL_START | PARTIAL_STOP | PARTIAL_INTERNAL | PARTIAL_OTHER;
  // The mark is needed only if none of the four kinds of partial end shows in the location.
  if (feature.partial && (SeqLocPartialCheck(feature.location) & kShownEnds) == 0) {
    NewContLine();
    ff_AddString("/partial");
  }
  for (const PrintedQualifier& qualifier : feature.qualifiers) {
    print_qualifier(run, qualifier, item);
  }
  ff_EndPrint();
}

}  // namespace quorl
