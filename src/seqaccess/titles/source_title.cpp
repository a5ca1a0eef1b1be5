/*
 * Composes titles from the organism and the qualifiers of a biological source. One function
 * strings together name, strain, chromosome, clones, map and suffix; the other describes a
 * complete or partial chromosome, plasmid, organelle or segment and picks its ending. Both read
 * qualifiers through the same helper, and an empty result tells the caller to try something else.
 * The rules argument selects between the FASTA and the record wording where the two differ.
 */
#include "seqaccess/titles/source_title.h"

#include "objects/descriptor.h"
#include "objects/organism.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// The last qualifier of a kind that says anything.
std::string qualifier(const BioSource* source, uint8_t subtype) {
  std::string found;
  for (const SubSource& entry : each(source->subtype)) {
    if (entry.subtype == subtype && Qel_StringDoesHaveText(entry.name)) found = entry.name;
  }
  return found;
}

std::string strain_of(const OrgRef* organism, const std::string& name, TitleRules rules) {
  for (const OrgMod& modifier : each(organism->orgname ? organism->orgname->mod : nullptr)) {
    if (modifier.subtype != ORGMOD_STRAIN || Qel_StringHasNoText(modifier.subname)) continue;
    const std::string strain = modifier.subname;
    // A strain that already ends the name is not repeated. FASTA titles then try the next strain,
    // so a second one can still be named.
    if (!StrainNotAtEndOfTaxname(name, strain, rules)) {
      if (rules == TitleRules::record) break;  // only the first strain counts
      continue;
    }
    // Of "A; B" only "A" is named, although the test above compares the whole value with the name.
    std::string first = strain.substr(0, strain.find(';'));
    TrimNonPeriodPunctuationFromEnd(&first);
    return " strain " + first;
  }
  return "";
}

std::string labelled(const char* label, const std::string& value) {
  return value.empty() ? "" : label + value;
}

// "plasmid pX1", but an element that says what it is keeps its name alone.
std::string plasmid_text(const std::string& name) {
  const bool tells =
      contains_ignoring_case(name, "plasmid") || contains_ignoring_case(name, "element");
  return tells ? name : "plasmid " + name;
}

}  // namespace

// `source` must not be null. Pooled clones are never listed or counted.
std::string clones_text(const BioSource* source, bool pooled) {
  const std::string clones = qualifier(source, SUBSOURCE_CLONE);
  if (clones.empty()) return "";
  if (pooled) return ", pooled multiple clones";
  const int32_t count = GetNumClones(clones);
  // "a;b;c" is 3 clones and is written out; with a fourth the text becomes ", 4 clones".
  return count < 4 ? " clone " + clones : ", " + std::to_string(count) + " clones";
}

std::string UseOrgMods(const BioSource* source, const char* suffix, uint8_t technique,
                       bool pooled_clones, TitleRules rules) {
  if (!source || !source->org) return "";
  std::string text = or_empty(source->org->taxname);
  // The name is still bare here, which the test for a strain at its end relies on; the other parts
  // have to come after.
  text += strain_of(source->org, text, rules);
  text += labelled(" chromosome ", qualifier(source, SUBSOURCE_CHROMOSOME));
  text += clones_text(source, pooled_clones);
  text += labelled(" map ", qualifier(source, SUBSOURCE_MAP));
  if (technique == TECH_WGS) {
    text += labelled(" plasmid ", qualifier(source, SUBSOURCE_PLASMID_NAME));
  }
  text += labelled(" ", or_empty(suffix));
  // Every label starts with a blank or comma, so without a name the text would begin with a blank:
  // " chromosome 3" becomes "Chromosome 3".
  trim_blanks(&text);
  if (!text.empty()) text[0] = to_upper(text[0]);
  return text;
}

std::string MakeCompleteChromTitle(const BioSource* source, uint8_t completeness,
                                   TitleRules rules) {
  const std::string name = source && source->org ? or_empty(source->org->taxname) : "";
  // A name that is not empty also proves that `source` is not null, which the lines below depend
  // on.
  if (name.empty()) return "";
  const std::string plasmid = qualifier(source, SUBSOURCE_PLASMID_NAME);
  const std::string chromosome = qualifier(source, SUBSOURCE_CHROMOSOME);
  const std::string segment = qualifier(source, SUBSOURCE_SEGMENT);
  const Organelle& words = organelle(source->genome, rules);
  std::string compartment = plasmid.empty() ? words.by_itself : words.with_plasmid;
  const bool viral = source->genome == GENOME_PROVIRAL || source->genome == GENOME_VIRION;
  // Without this a provirus whose name contains "virus" would take the compartment branch, and its
  // segment or chromosome would go unnamed or be worded differently.
  if (viral && is_viral_name(name)) compartment.clear();
  // Completeness outside this range, unknown included, is worded as complete.
  const bool partial = completeness >= COMPLETENESS_PARTIAL && completeness <= COMPLETENESS_NO_ENDS;
  const std::string ending = partial ? ", partial sequence" : ", complete sequence";
  const std::string genome_ending = partial ? ", genome" : ", complete genome";
  // Segments and chromosomes end in ", complete sequence" in FASTA titles but in ", complete
  // genome" in records.
  const std::string& part_ending = rules == TitleRules::fasta ? ending : genome_ending;

  std::string text = name;
  bool lower_case = rules == TitleRules::record;
  // The first branch that fits wins, from a name that mentions a plasmid down to the bare genome.
  // A mitochondrial plasmid pX1 thus gives "mitochondrial plasmid pX1, complete sequence", and an
  // unnamed plasmid is still called one.
  if (contains_ignoring_case(name, "plasmid")) {
    text += ending;
    lower_case = true;
  } else if (source->genome == GENOME_PLASMID) {
    text += (plasmid.empty() ? " unnamed plasmid" : " " + plasmid_text(plasmid)) + ending;
    lower_case = true;
  } else if (!plasmid.empty()) {
    text += " " + (compartment.empty() ? "" : compartment + " ") + plasmid_text(plasmid) + ending;
    lower_case = true;
  } else if (!compartment.empty()) {
    text += " " + compartment +
            (chromosome.empty() ? genome_ending : " chromosome " + chromosome + ending);
  } else if (!segment.empty()) {
    const bool tells = contains(segment, "DNA") || contains(segment, "RNA") ||
                       contains(segment, "segment") || contains(segment, "Segment");
    text += (tells ? " " : " segment ") + segment + part_ending;
  } else if (!chromosome.empty()) {
    text += " chromosome " + chromosome + part_ending;
  } else {
    text += genome_ending;
  }
  // Runs before the first letter is raised. FASTA titles come here only from the plasmid branches,
  // record titles from all of them.
  if (lower_case) LowercasePlasmidOrElement(&text);
  if (rules == TitleRules::record) text[0] = to_upper(text[0]);
  return text;
}

}  // namespace quorl
