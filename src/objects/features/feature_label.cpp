/*
 * Writes the label of a feature into a buffer of the caller: its type (kind 0), its content (kind
 * 1) or both as "type: content" (kind 2). FeatDefLabel first settles the type text, then hands the
 * rest of the buffer to write_content. Publications are written directly; for other features
 * content_of picks one text that fits the kind of data. When there is no such text, the qualifiers
 * and the comment take its place. The type text is passed along too, since RNA and imported
 * features use it as a prefix or as a substitute.
 */
#include "objects/features/feature_label.h"

#include <optional>
#include <string>
#include <utility>

#include "objects/citation/publication.h"
#include "objects/citation/publication_label.h"
#include "objects/codec/descriptor_node.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/general.h"
#include "objects/label.h"
#include "objects/organism.h"
#include "objects/outside.h"
#include "objects/residue_codes.h"
#include "objects/sequence.h"
#include "runtime/asn/type_path.h"
#include "runtime/record.h"
#include "runtime/text/text.h"

namespace quorl {

namespace {

// No text is not the same as an empty one: only then do the qualifiers speak for the feature.
using Content = std::optional<std::string>;

Content present(const char* text) { return text ? Content(text) : std::nullopt; }
Content first_text(const ValNode* texts) {
  return texts ? present(record_of<char>(texts)) : std::nullopt;
}
Content first_tag(const ValNode* tags) {
  if (!tags) return std::nullopt;
  // Starts out empty, so a tag for which nothing is written still counts as content, if an empty
  // one, and keeps the qualifiers out of the label.
  char label[256] = "";
  DbtagLabel(record_of<Dbtag>(tags), label, sizeof label);
  return label;
}
bool contains(const char* text, const char* part) { return Qel_StringStr(text, part); }

Content gene_text(const GeneRef* gene) {
  if (!gene) return std::nullopt;
  // The first name that is not null wins, even when it is empty. A gene without a locus but with
  // the description "kinase" is shown as "kinase". Synonyms, database tags and the map location
  // follow, in that order.
  for (const char* name : {gene->locus, gene->desc, gene->locus_tag}) {
    if (name) return name;
  }
  if (gene->syn) return first_text(gene->syn);
  if (gene->db) return first_tag(gene->db);
  return present(gene->maploc);
}
Content protein_text(const ProtRef* protein) {
  if (!protein) return std::nullopt;
  if (protein->name) return first_text(protein->name);
  return protein->desc ? present(protein->desc) : first_tag(protein->db);
}
Content organism_text(const OrgRef* organism) {
  if (!organism) return std::nullopt;
  for (const char* name : {organism->taxname, organism->common}) {
    if (name) return name;
  }
  return first_tag(organism->db);
}

// The last cross-reference of a kind.
template <class T>
const T* xref_to(const SeqFeat& feature, uint8_t kind) {
  const T* found = nullptr;
  for (const SeqFeatXref& xref : each(feature.xref)) {
    if (xref.data.choice == kind) found = record_of<T>(xref.data);
  }
  return found;
}

// Takes null, so the results of the searches in product_name can be passed in unchecked.
const ProtRef* protein_of(const SeqFeat* feature) {
  return feature && feature->data.choice == SEQFEAT_PROT ? record_of<ProtRef>(feature->data)
                                                         : nullptr;
}

// The name that the protein gives itself on its own sequence.
const ProtRef* product_name(const SeqFeat& feature) {
  // Follows the feature to the sequence of its product. The best protein feature there comes
  // first; the first one found is used if there is no best one or if it carries no protein data.
  Bioseq* sequence = sequence_made_by(&feature);
  if (!sequence) return nullptr;
  if (const ProtRef* best = protein_of(SeqMgrGetBestProteinFeature(sequence, nullptr))) return best;
  return protein_of(first_protein_feature(sequence));
}

// An empty cross-reference says that the feature belongs to no gene.
bool names_no_gene(const GeneRef& gene) {
  // An empty locus counts as missing, while the other fields must be null. A gene marked as pseudo
  // does say something, so it does not count as empty.
  return (!gene.locus || !*gene.locus) && !gene.allele && !gene.desc && !gene.maploc &&
         !gene.locus_tag && !gene.db && !gene.syn && !gene.pseudo;
}

Content coding_region_text(const SeqFeat& feature) {
  const auto* protein = xref_to<ProtRef>(feature, SEQFEAT_PROT);
  if (!protein) protein = product_name(feature);
  // The order is the feature's own cross-reference to a protein, then the product, then a gene. A
  // protein ends the search even if it has no text; the qualifiers then speak for the feature.
  if (protein) return protein_text(protein);
  const auto* gene = xref_to<GeneRef>(feature, SEQFEAT_GENE);
  // The test is needed for a gene whose locus is an empty string: gene_text would return that
  // string as content, and the qualifiers would be left out.
  return gene && names_no_gene(*gene) ? std::nullopt : gene_text(gene);
}

Content rna_text(const SeqFeat& feature, const RnaRef& rna, uint8_t kind, const char* type_label) {
  // Only kind 1 needs the prefix, since kind 2 has already written the type. For the type tRNA and
  // the symbol Ala, kind 1 gives "tRNA-Ala" and kind 2 gives "tRNA: Ala".
  const std::string prefix = kind == 1 ? std::string(type_label) + "-" : "";
  const auto with_prefix = [&](const char* text) {
    // Avoids naming the type twice: for the type rRNA, "16S rRNA" stays as it is, while "16S"
    // becomes "rRNA-16S" in kind 1.
    return contains(text, type_label) ? std::string(text) : prefix + text;
  };
  switch (rna.ext.choice) {
    case 0:
      return feature.comment ? with_prefix(feature.comment) : type_label;
    case RNAEXT_NAME: {
      const char* name = record_of<char>(rna.ext);
      if (!name) return type_label;
      // These names only repeat the type, so the qualifier "product" may replace them. The first
      // such qualifier settles it: if it has no value, the general name stays.
      for (const char* general : {"ncRNA", "tmRNA", "misc_RNA"}) {
        if (Qel_StringCmp(name, general)) continue;
        for (const VQQual& qualifier : each(feature.qual)) {
          if (Qel_StringICmp(qualifier.qual, "product")) continue;
          if (qualifier.val) name = qualifier.val;
          break;
        }
        break;
      }
      return with_prefix(name);
    }
    case RNAEXT_TRNA: {
      const auto* trna = record_of<TrnaExt>(rna.ext);
      if (!trna || trna->aatype < AATYPE_IUPACAA || trna->aatype > AATYPE_ZORVSTDAA) {
        return std::nullopt;
      }
      if (const char* symbol = amino_acid_symbol(*trna)) return prefix + symbol;
      // Without a known amino acid, kind 1 is left with the bare prefix. In the other kinds the
      // prefix is empty, so there is no content and the qualifiers are used.
      return prefix.empty() ? std::nullopt : Content(prefix);
    }
    case RNAEXT_GEN: {
      const auto* general = record_of<RNAGen>(rna.ext);
      if (!general) return std::nullopt;
      // The product is preferred to the class. Texts that are null or blank are skipped; if
      // neither has text, the qualifiers are used.
      for (const char* text : {general->product, general->class_}) {
        if (Qel_StringDoesHaveText(text)) return prefix + text;
      }
      return std::nullopt;
    }
    default:
      return std::nullopt;
  }
}

// The value of the first qualifier of that name that has one; of any name for null.
const char* qualifier_value(const SeqFeat& feature, const char* name) {
  for (const VQQual& qualifier : each(feature.qual)) {
    if (qualifier.val && (!name || !Qel_StringICmp(qualifier.qual, name))) return qualifier.val;
  }
  return nullptr;
}

// Reached only for kind 1. Keys are compared without regard to case. For "misc_feature" there is
// no content, so that its qualifiers and comment are shown.
Content imported_text(const SeqFeat& feature, const char* key, const char* type_label) {
  const auto is = [key](const char* name) { return !Qel_StringICmp(key, name); };
  if (is("CDS")) return "[CDS]";
  if (is("misc_feature")) return std::nullopt;
  if (is("repeat_unit") || is("repeat_region")) {
    const char* family = qualifier_value(feature, "rpt_family");
    return family ? family : type_label;
  }
  if (is("STS")) {
    if (const char* name = qualifier_value(feature, "standard_name")) return name;
    if (Qel_StringHasNoText(feature.comment)) return type_label;
    // Takes at most the first 63 characters, then cuts at the first semicolon: "WI-123; from map"
    // gives "WI-123". Without a semicolon, find returns npos and substr keeps the whole piece.
    const std::string comment(feature.comment, strnlen(feature.comment, 63));
    return comment.substr(0, comment.find(';'));
  }
  // The names are tried in this order, and the null at the end accepts any qualifier that has a
  // value. The cast gives the list one element type; a bare nullptr beside the strings would not
  // compile.
  for (const char* name :
       {"standard_name", "function", "number", static_cast<const char*>(nullptr)}) {
    if (const char* value = qualifier_value(feature, name)) return value;
  }
  return type_label;
}

Content content_of(const SeqFeat& feature, uint8_t kind, const char* type_label) {
  const SeqFeatData& data = feature.data;
  const auto named_value = [&](const char* path) {
    // Looks up the name of the stored number in the type definition at that path. A number without
    // a name gives no content.
    return present(AsnEnumStr(path, static_cast<int16_t>(data.value.int_value)));
  };
  switch (data.choice) {
    case SEQFEAT_GENE:
      return gene_text(record_of<GeneRef>(data));
    case SEQFEAT_ORG:
      return organism_text(record_of<OrgRef>(data));
    case SEQFEAT_CDREGION:
      return coding_region_text(feature);
    case SEQFEAT_PROT:
      return protein_text(record_of<ProtRef>(data));
    case SEQFEAT_RNA:
      return data.value.pointer_value
                 ? rna_text(feature, *record_of<RnaRef>(data), kind, type_label)
                 : std::nullopt;
    case SEQFEAT_IMP:
      // With kind 2, an imported feature has no content of its own, so its qualifiers and comment
      // follow the type.
      return kind == 1 && data.value.pointer_value
                 ? imported_text(feature, record_of<ImpFeat>(data)->key, type_label)
                 : std::nullopt;
    case SEQFEAT_REGION: {
      const char* region = record_of<char>(data);
      // A region named "Domain" shows its comment, because type_text already shows "Domain" as the
      // type: with the comment "SH3", kind 2 gives "Domain: SH3".
      return present(!Qel_StringICmp(region, "Domain") && feature.comment ? feature.comment
                                                                          : region);
    }
    case SEQFEAT_COMMENT:
      return present(feature.comment);
    case SEQFEAT_BOND:
      return named_value("SeqFeatData.bond");
    case SEQFEAT_SITE:
      return named_value("SeqFeatData.site");
    case SEQFEAT_PSEC_STR:
      return named_value("SeqFeatData.psec-str");
    case SEQFEAT_RSITE: {
      const auto* site = record_of<RsiteRef>(data);
      if (site && site->choice == RSITE_STR) return present(record_of<char>(site));
      if (!site || site->choice != RSITE_DB) return std::nullopt;
      const auto* tag = record_of<Dbtag>(site);
      // A database tag without a text id is shown as "?", which still counts as content.
      return tag && tag->tag && tag->tag->str ? tag->tag->str : "?";
    }
    case SEQFEAT_USER: {
      const auto* object = record_of<UserObject>(data);
      if (!object) return std::nullopt;
      if (object->class_name) return object->class_name;
      return object->type ? present(object->type->str) : std::nullopt;
    }
    case SEQFEAT_NON_STD_RESIDUE:
    case SEQFEAT_HET:
      return present(record_of<char>(data));
    case SEQFEAT_BIOSRC: {
      const auto* source = record_of<BioSource>(data);
      return source ? organism_text(source->org) : std::nullopt;
    }
    default:
      return std::nullopt;
  }
}

void add_publications(LabelWriter& label, const Pub* pubs) {
  const char* separator = "";
  for (const Pub& pub : each(pubs)) {
    // The exchange hands out the empty text before the first publication and a comma before the
    // later ones, so no comma is left over at the end.
    label.add(std::exchange(separator, ","));
    label.add_by([&](char* at, int16_t room) { return PubLabel(&pub, at, room, 1); });
  }
}

// The qualifiers note=a and partial (without a value) and the comment "text" give "/note=a
// /partial; text". A comment alone gets no separator.
void add_qualifiers_and_comment(LabelWriter& label, const SeqFeat& feature) {
  const char* separator = "/";
  for (const VQQual& qualifier : each(feature.qual)) {
    label.add(std::exchange(separator, " /"));
    label.add(qualifier.qual);
    if (qualifier.val) {
      label.add("=");
      label.add(qualifier.val);
    }
  }
  if (feature.comment && feature.qual) label.add("; ");
  label.add(feature.comment);
}

int16_t write_content(const SeqFeat& feature, char* buffer, int16_t room, uint8_t kind,
                      const char* type_label) {
  LabelWriter label(buffer, room);
  const SeqFeatData& data = feature.data;
  if (data.choice == SEQFEAT_PUB) {
    add_publication(label, record_of<Pubdesc>(data));
    return label.written();
  }
  const bool is_site_reference = data.choice == SEQFEAT_IMP && data.value.pointer_value &&
                                 !Qel_StringICmp(record_of<ImpFeat>(data)->key, "Site-ref");
  // A reference to a site is described by its publications. Without any, content_of is skipped as
  // well, and the qualifiers and the comment are written.
  if (is_site_reference && feature.cit && record_of<Pub>(feature.cit)) {
    add_publications(label, record_of<Pub>(feature.cit));
    return label.written();
  }
  const Content content = is_site_reference ? std::nullopt : content_of(feature, kind, type_label);
  // Tests whether there is a text, not whether it is empty. An empty one writes nothing here, and
  // for kind 1 FeatDefLabel then falls back to the type.
  if (content) {
    label.add(*content);
  } else {
    add_qualifiers_and_comment(label, feature);
  }
  return label.written();
}

// The type, as labels show it.
std::string type_text(const SeqFeat& feature) {
  const SeqFeatData& data = feature.data;
  const uint8_t key = FindFeatDefType(&feature);
  // Without a definition the label shows what is known: the key of an imported feature, such as
  // "[foo]", or else the number of the choice, such as "[Unknown=40]".
  if (key == FEATDEF_BAD) {
    if (data.choice == SEQFEAT_IMP && data.value.pointer_value) {
      const char* imported = record_of<ImpFeat>(data)->key;
      return std::string("[") + (imported ? imported : "") + "]";
    }
    return "[Unknown=" + std::to_string(data.choice) + "]";
  }
  const FeatDef* definition = feature_definition(key);
  // The empty result tells FeatDefLabel to give up and return 0.
  if (!definition) return {};
  if (data.choice == SEQFEAT_IMP && key == FEATDEF_IMP_CDS) return "[CDS]";
  // Must test the same as the region case in content_of. If the two differed, the comment could
  // appear under another type or "Domain" could be lost.
  if (data.choice == SEQFEAT_REGION && feature.comment &&
      !Qel_StringICmp(record_of<char>(data), "Domain")) {
    return "Domain";
  }
  return definition->typelabel;
}

}  // namespace

const char* amino_acid_symbol(const TrnaExt& trna) {
  constexpr uint8_t kAlphabets[] = {0, SEQCODE_IUPACAA, SEQCODE_ZORVEAA, SEQCODE_ZORV8AA,
                                    SEQCODE_ZORVSTDAA};
  // Guards the index into kAlphabets, whose entry 0 only fills the place of an unset type.
  if (trna.aatype < AATYPE_IUPACAA || trna.aatype > AATYPE_ZORVSTDAA) return nullptr;
  const uint8_t alphabet = kAlphabets[trna.aatype];
  uint8_t residue = trna.aa;
  // The table of three-letter symbols is looked up with ZORVSTDAA residues, so a residue in
  // another alphabet is mapped to that one first.
  if (alphabet != SEQCODE_ZORVSTDAA) {
    const SeqMapTable* map = SeqMapTableFindObj(SEQCODE_ZORVSTDAA, alphabet);
    if (!map) return nullptr;
    // Tables begin at the residue start_at: if that is 65, residue 67 is entry 2. Residues before
    // the start or past the end of the map become kNoResidue.
    const int index = residue - map->start_at;
    residue = index >= 0 && index < map->num ? map->table[index] : kNoResidue;
  }
  const SeqCodeTable* symbols = SeqCodeTableFindObj(SEQCODE_IUPACAA3);
  if (!symbols) return nullptr;
  const int index = residue - symbols->start_at;
  return index >= 0 && index < symbols->num ? symbols->symbols[index] : nullptr;
}

const char* FeatDefTypeLabel(const SeqFeat* feature) {
  const uint8_t key = FindFeatDefType(feature);
  // Key 0 is tested here because feature_definition(0) would return the first entry of the table,
  // not null.
  const FeatDef* definition = key ? feature_definition(key) : nullptr;
  return definition ? definition->typelabel : nullptr;
}

int16_t FeatDefLabel(const SeqFeat* feature, char* buffer, int16_t length, uint8_t kind) {
  if (!feature || !buffer || length < 1) return 0;
  LabelWriter label(buffer, length);
  // The types and their labels come from this table, so without it there is no label and the
  // result is 0.
  if (!FeatDefSetLoad()) return 0;
  const std::string type = type_text(*feature);
  if (type.empty()) return 0;
  if (kind == 0 || kind == 2) label.add(type);
  if (kind == 0) return label.written();
  if (kind == 2) label.add(": ");
  // write_content gets the place and the room that are left after the type, and sets up its own
  // writer on them.
  label.add_by([&](char* at, int16_t room) {
    return write_content(*feature, at, room, kind, type.c_str());
  });
  // Only for kind 1, so that a feature with nothing to say still gets a label. Kind 2 already has
  // its type and ends after the colon.
  if (kind == 1 && label.written() == 0) label.add(type);
  return label.written();
}

}  // namespace quorl
