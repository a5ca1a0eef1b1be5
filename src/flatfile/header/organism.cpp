/*
 * Writes the source and organism parts of a record in two stages. AddSourceBlock and
 * AddOrganismBlock only note which item a block is made from; FormatSourceBlock and
 * FormatOrganismBlock later find the data again through that item and build the text. Both
 * formatting functions share the rules for organelle words and fall back on "Unknown." for a
 * missing name. They also fill the exchange record of the section, if it has one.
 */
#include "flatfile/header/organism.h"

#include <utility>

#include "flatfile/blocks.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/database_blocks.h"
#include "objects/features/feature.h"
#include "objects/organism.h"
#include "runtime/text/text.h"

namespace quorl {

// The word ends in a blank, so callers can put the name right behind it. Any other genome gives an
// empty string.
std::string organelle_prefix(uint8_t genome, bool capital) {
  const char* word = nullptr;
  switch (genome) {
    case GENOME_CHLOROPLAST:
      word = "chloroplast ";
      break;
    case GENOME_CHROMOPLAST:
      word = "chromoplast ";
      break;
    case GENOME_KINETOPLAST:
      word = "kinetoplast ";
      break;
    case GENOME_MITOCHONDRION:
      word = "mitochondrion ";
      break;
    case GENOME_PLASTID:
      word = "plastid ";
      break;
    case GENOME_CYANELLE:
      word = "cyanelle ";
      break;
    case GENOME_NUCLEOMORPH:
      word = "nucleomorph ";
      break;
    case GENOME_APICOPLAST:
      word = "apicoplast ";
      break;
    case GENOME_LEUCOPLAST:
      word = "leucoplast ";
      break;
    case GENOME_PROPLASTID:
      word = "proplastid ";
      break;
    case GENOME_HYDROGENOSOME:
      word = "hydrogenosome ";
      break;
    case GENOME_CHROMATOPHORE:
      word = "chromatophore ";
      break;
    default:
      return "";
  }
  std::string prefix = word;
  if (capital) prefix[0] = to_upper(prefix[0]);
  return prefix;
}

namespace {

struct OtherName {
  std::string_view opening = " (";
  std::string_view name;
};

// The name in parentheses: the first kind of modifier that the organism has exactly once.
OtherName other_name(const OrgRef& organism) {
  struct NameKind {
    uint8_t subtype;
    std::string_view opening;
  };
  // The order is the precedence: an earlier kind wins over a later one.
  static constexpr NameKind kKinds[] = {
      {ORGMOD_METAGENOME_SOURCE, " ("},
      {ORGMOD_SYNONYM, " ("},
      {ORGMOD_ACRONYM, " ("},
      {ORGMOD_ANAMORPH, " (anamorph: "},
      {ORGMOD_COMMON, " ("},
      {ORGMOD_VQ_SYNONYM, " ("},
      {ORGMOD_VQ_ACRONYM, " ("},
      {ORGMOD_VQ_ANAMORPH, " (anamorph: "},
  };
  for (const NameKind& kind : kKinds) {
    // Counted anew for each kind. With two synonyms and one acronym the synonyms are passed over
    // as ambiguous and the acronym is taken.
    int count = 0;
    const char* name = nullptr;
    for (const OrgMod& mod : each(organism.orgname ? organism.orgname->mod : nullptr)) {
      if (mod.subtype != kind.subtype) continue;
      name = mod.subname;
      ++count;
    }
    if (count == 1 && has_text(view(name))) return {kind.opening, name};
  }
  // The common name is the last resort and may be empty, so callers check for text.
  return {" (", view(organism.common)};
}

// The item of a block: a source, an organism of the old style, or the source line of an old record.
struct BlockSource {
  const BioSource* source = nullptr;
  const OrgRef* organism = nullptr;
  std::string_view old_line = {};
};

// Tries the item as a source first, then as a descriptor. What is not found stays null or empty,
// and the formatting functions cope with that.
BlockSource source_of_block(const FFBlock& block) {
  BlockSource found;
  found.source = source_at(block.item);
  if (found.source) {
    found.organism = found.source->org;
  } else if (const SeqDescr* descriptor = descriptor_at(block.item)) {
    if (descriptor->choice == DESCR_ORG) found.organism = record_of<OrgRef>(descriptor);
    if (descriptor->choice == DESCR_MARDECK) {
      found.old_line = view(record_of<VQBlock>(descriptor)->source);
    }
  }
  return found;
}

// Gives 0 when no "taxon" tag has a number; of several tags the last counts.
int32_t taxonomy_number(const OrgRef* organism) {
  int32_t number = 0;
  for (const ValNode& node : each(organism ? organism->db : nullptr)) {
    const auto* tag = record_of<Dbtag>(&node);
    if (tag && tag->tag && view(tag->db) == "taxon") number = tag->tag->id;
  }
  return number;
}

std::string_view lineage_of(const OrgRef* organism) {
  if (!organism || !organism->orgname) return {};
  std::string_view lineage = view(organism->orgname->lineage);
  if (has_text(lineage)) return lineage;
  for (const OrgMod& mod : each(organism->orgname->mod)) {
    // Reached only when the lineage proper is blank. Of several old lineages the last is used.
    if (mod.subtype == ORGMOD_OLD_LINEAGE) lineage = view(mod.subname);
  }
  return lineage;
}

}  // namespace

void AddSourceBlock(FFWork& work) {
  auto block = std::make_unique<FFBlock>(BLOCK_SOURCE);
  const auto old_block = first_descriptor<VQBlock>(work.bioseq, DESCR_MARDECK);
  const bool is_old_style = !work.job.database_style && is_database_style(work.job.format);
  // The source line of the old database block is preferred only in the old style and only if it
  // holds text; otherwise the source descriptor serves.
  block->item = is_old_style && old_block && has_text(view(old_block->source))
                    ? old_block.item
                    : source_of(work.bioseq).item;
  Asn2vqAddBlock(work, std::move(block));
}

void AddOrganismBlock(FFWork& work) {
  auto block = std::make_unique<FFBlock>(BLOCK_ORGANISM);
  block->item = source_of(work.bioseq).item;
  Asn2vqAddBlock(work, std::move(block));
}

// There are three layouts: the new database style gives organelle, name and other name; the old
// one gives the common name or old source line with modifiers and a period; the EMBL style gives
// the name with the common name in parentheses.
std::string FormatSourceBlock(FFJob& job, FFSection& section, const FFBlock& block) {
  const BlockSource from = source_of_block(block);
  const OrgRef* organism = from.organism;
  const bool is_new = job.database_style && is_database_style(job.format);
  std::string_view name = view(organism ? organism->taxname : nullptr);
  OtherName other = {" (", view(organism ? organism->common : nullptr)};
  if (job.database_style && organism) other = other_name(*organism);
  std::string prefix = organelle_prefix(from.source ? from.source->genome : 0, !is_new);
  // A name that already starts with the organelle must not show it twice. The comparison heeds
  // case and includes the blank behind the word.
  if (name.starts_with(prefix)) prefix.clear();
  // The old source line comes before the common name, and without either the scientific name
  // stands in, so common has text from here on.
  std::string_view common = has_text(from.old_line) ? from.old_line : other.name;
  if (!has_text(common)) common = has_text(name) ? name : "Unknown.";
  if (!has_text(name)) name = "Unknown.";

  Paragraph text = job.FFStartPrint({.label = "SOURCE", .code = "OS"});
  // Marks where the label ends, so that the exchange record below gets the source without it.
  const size_t start = text.size();
  // Gives, for instance, "mitochondrion Homo sapiens (human)".
  if (is_new) {
    text.add(prefix).FFAddOneString(name, Tildes::to_space);
    if (has_text(other.name))
      text.add(other.opening).FFAddOneString(other.name, Tildes::to_space).add(")");
  } else if (is_database_style(job.format)) {
    text.FFAddOneString(common, Tildes::to_space);
    for (const ValNode& mod : each(organism ? organism->mod : nullptr)) {
      const std::string_view words = view(record_of<char>(&mod));
      if (has_text(words)) text.add(" ").FFAddOneString(words, Tildes::to_space);
    }
    text.FFAddPeriod();
  } else {
    text.add(name);
    // When the common name was missing, common is the same as name, and this test keeps it from
    // being repeated in parentheses.
    if (Qel_StringICmp(std::string(common).c_str(), std::string(name).c_str()) != 0) {
      text.add(" (").add(common).add(")");
    }
  }
  if (section.exchange) section.exchange->set(&VQSeq::source, text.text().substr(start));
  return text.FFEndPrint();
}

std::string FormatOrganismBlock(FFJob& job, FFSection& section, const FFBlock& block) {
  const BlockSource from = source_of_block(block);
  // An organism that comes from an old descriptor without a source is not used here and reads as
  // unknown.
  const OrgRef* organism = from.source ? from.organism : nullptr;
  std::string_view name = view(organism ? organism->taxname : nullptr);
  std::string prefix = organelle_prefix(from.source ? from.source->genome : 0, true);
  if (name.starts_with(prefix)) prefix.clear();
  if (!has_text(name)) name = "Unknown.";
  std::string_view lineage = lineage_of(organism);
  if (!has_text(lineage)) lineage = "Unclassified.";

  if (section.exchange) {
    // The newer style leaves the organelle out of the organism, as the printed line does below.
    section.exchange->set(&VQSeq::organism, (job.database_style ? "" : prefix) + std::string(name));
    section.exchange->set(&VQSeq::taxonomy, lineage);
  }

  if (is_database_style(job.format)) {
    Paragraph line = job.FFStartPrint({.label = "ORGANISM", .indent = 2});
    if (!job.database_style) line.add(prefix);
    // Compares seven letters without case, so the fallback "Unknown." set above gets an empty
    // address instead of a taxonomy link.
    const bool is_known = Qel_StringNICmp(std::string(name).c_str(), "Unknown", 7) != 0;
    line.add_link(is_known ? taxonomy_address(job, name, taxonomy_number(organism)) : "", name);
    // The lineage is a paragraph of its own, without a label, below the organism line.
    Paragraph lines = job.FFStartPrint({});
    lines.FFAddOneString(lineage, Tildes::to_space).FFAddPeriod();
    return line.FFEndPrint() + lines.FFEndPrint();
  }
  Paragraph lines = job.FFStartPrint({.code = "OC", .separator = false});
  lines.FFAddOneString(lineage, Tildes::to_space).FFAddPeriod();
  std::string text = lines.FFEndPrint();
  // The OG line names the organelle. It is missing when the name already starts with that word,
  // because the prefix was cleared above.
  if (!prefix.empty()) {
    text += job.FFStartPrint({.code = "OG", .separator = false}).add(prefix).printed();
    // The prefix ends in a blank, which is cut off before the newline is added.
    text.resize(text.find_last_not_of(' ') + 1);
    text += '\n';
  }
  return text;
}

}  // namespace quorl
