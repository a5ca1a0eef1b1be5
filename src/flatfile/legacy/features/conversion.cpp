/*
 * Turns one feature record into a PrintedFeature: a key, a location, flags and a list of
 * qualifiers. The nucleotide path runs a short-lived object that picks the key, copies the shared
 * fields, adds what the kind of data calls for and closes with the gene's cross-references, the
 * pseudo mark and the comment. The protein path looks in two tables first and then in a switch.
 * Notes pile up in the SortStruct instead of the qualifiers, and its gene is read here, so it has
 * to be filled before. The result tells whether to print the feature.
 */
#include "flatfile/legacy/features/conversion.h"

#include <algorithm>
#include <utility>

#include "flatfile/items.h"
#include "flatfile/legacy/features/coding_product.h"
#include "flatfile/legacy/features/genes.h"
#include "flatfile/legacy/features/protein_features.h"
#include "flatfile/legacy/features/qualifiers.h"
#include "flatfile/legacy/features/source_feature.h"
#include "flatfile/legacy/location_text.h"
#include "flatfile/legacy/messages.h"
#include "flatfile/text/flat_text.h"
#include "objects/descriptor.h"
#include "objects/features/feature.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "objects/outside.h"
#include "objects/sequence.h"
#include "objmgr/bioseq_index.h"
#include "runtime/asn/type_path.h"
#include "seqaccess/flat_terms/amino_acid_names.h"
#include "seqaccess/flat_terms/feature_keys.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/record_texts.h"
#include "seqaccess/residues/trna_codons.h"

namespace quorl {
namespace {

// Looks at the name alone, so a qualifier without a value counts as present and keeps a derived
// one from being added.
bool has_own(const SeqFeat& feature, const char* name) {
  for (const VQQual& qualifier : each(feature.qual)) {
    if (view(qualifier.qual) == name) return true;
  }
  return false;
}
// The first one of that name wins. An absent qualifier and one with an empty value look the same
// to the caller.
std::string_view own_value(const SeqFeat& feature, const char* name) {
  for (const VQQual& qualifier : each(feature.qual)) {
    if (view(qualifier.qual) == name) return view(qualifier.val);
  }
  return {};
}

// The choice must be tested before the value is read as a text or as an RNAGen. A tRNA extension,
// or a general one without data, gives an empty name, and convert_rna() then adds no product from
// it.
std::string rna_name(const RnaRef& rna) {
  if (rna.ext.choice == RNAEXT_NAME) return std::string(view(record_of<char>(rna.ext)));
  if (rna.ext.choice != RNAEXT_GEN || !rna.ext.value.pointer_value) return "";
  return std::string(view(record_of<RNAGen>(rna.ext)->product));
}

// Types without a key of their own end in two ways: RNA_UNKNOWN gives null, which makes convert()
// drop the feature, while a number that isn't listed becomes misc_RNA and is printed.
const char* rna_key(uint8_t type) {
  switch (type) {
    case RNA_PREMSG:
      return "precursor_RNA";
    case RNA_MRNA:
      return "mRNA";
    case RNA_TRNA:
      return "tRNA";
    case RNA_RRNA:
      return "rRNA";
    case RNA_SNRNA:
      return "snRNA";
    case RNA_SCRNA:
      return "scRNA";
    case RNA_SNORNA:
      return "snoRNA";
    case RNA_UNKNOWN:
      return nullptr;
    default:
      return "misc_RNA";
  }
}

}  // namespace

// The result is a literal or, for an imported feature, the record's own string, which lives no
// longer than the feature. A bond, for one, falls to the default and gets null.
const char* GetNAFeatKey(const Awp& run, const SeqFeat& feature) {
  switch (feature.data.choice) {
    case SEQFEAT_GENE:
      // A gene shown as misc_feature still gets its gene qualifiers, since convert_by_kind() goes
      // by the kind of data and not by the key.
      return run.show_gene ? "gene" : "misc_feature";
    case SEQFEAT_CDREGION:
      return "CDS";
    case SEQFEAT_RNA:
      return rna_key(record_of<RnaRef>(feature.data)->type);
    case SEQFEAT_SEQ:
    case SEQFEAT_REGION:
    case SEQFEAT_COMMENT:
    case SEQFEAT_SITE:
    case SEQFEAT_RSITE:
      return "misc_feature";
    case SEQFEAT_IMP:
      return record_of<ImpFeat>(feature.data)->key;
    case SEQFEAT_BIOSRC:
      return "source";
    default:
      return nullptr;
  }
}

// Compares the feature's location with one made for the whole sequence from its best id. Every
// result but SEQLOC_COMP_NONE will do, so the feature need not cover the sequence from end to end.
// The id returned comes from the feature's data, not from the temporary location, which is freed
// on return.
const SeqId* CheckXrefFeat(const Bioseq& sequence, const SeqFeat& feature) {
  const auto* other = record_of<SeqLoc>(feature.data);
  const SeqId* id = other ? SeqLocId(other) : nullptr;
  if (!id || is_archive_id(id->choice)) return nullptr;
  const Owned<SeqLoc, SeqLocFree> whole(whole_location(SeqIdFindBest(sequence.id, 0)));
  return SeqLocCompare(feature.location, whole.get()) == SEQLOC_COMP_NONE ? nullptr : id;
}

namespace {

// Shared by both conversions: what every feature hands over.
void begin_conversion(SortStruct& from, PrintedFeature& to) {
  const SeqFeat& feature = *from.feature;
  // Asked of the SortStruct and not of the feature, because a mapped location may be set there.
  to.location = from.location();
  to.comment = view(feature.comment);
  to.partial = feature.partial;
  to.pseudo = feature.pseudo;
  to.evidence = feature.exp_ev;
  // The text that an imported feature came with is about the whole sequence.
  if (feature.data.choice == SEQFEAT_IMP && !from.mapped_location) {
    to.location_text = view(record_of<ImpFeat>(feature.data)->loc);
  }
}

// The pointer becomes the answer, false for null. Both callers then return Conversion::nothing, so
// a cross-reference that names no usable sequence doesn't print an empty misc_feature.
bool add_cross_reference(const VQEntry& entry, SortStruct& from) {
  const SeqId* id = CheckXrefFeat(*entry.sequence, *from.feature);
  if (id) {
    NoteToCharPtrStack(from.notes, "Cross-reference: " + seqid_text(id, SEQID_TEXT_FASTA_LONG));
  }
  return id;
}

// One DESCR_MODIF descriptor holds a list of numbers, hence the inner loop. Only the descriptors
// on the sequence itself are searched.
bool has_modifier(const Bioseq& sequence, int32_t modifier) {
  for (const SeqDescr& own : each(sequence.descr)) {
    if (own.choice != DESCR_MODIF) continue;
    for (const ValNode& one : each(record_of<ValNode>(&own))) {
      if (one.data.int_value == modifier) return true;
    }
  }
  return false;
}

// Holds only references, so it must not outlive the arguments it was made from. It is meant for
// one call of convert(): a second one would add the qualifiers and notes again.
class NucleotideFeature {
 public:
  NucleotideFeature(const Awp& run, const VQEntry& entry, SortStruct& from, PrintedFeature& to)
      : run_(run), entry_(entry), from_(from), feature_(*from.feature), to_(to) {}

  // The key comes first, so a kind without one is dropped before to_ is touched. The step for the
  // kind must run before the comment becomes a note, because add_exception() may use the comment
  // up; the other way round, the same text would be printed as exception and as note.
  Conversion convert() {
    const char* key = GetNAFeatKey(run_, feature_);
    if (!key) return Conversion::drop;
    begin_conversion(from_, to_);
    to_.key = key;
    to_.product = feature_.product;
    const Conversion result = convert_by_kind();
    // With any other result to_ stays half filled: it has a key and a location, but the closing
    // steps are left out.
    if (result != Conversion::print) return result;
    if (from_.gene.reference) GetDBXrefFromGene(*from_.gene.reference, to_);
    if (feature_.pseudo) add("pseudo");
    if (!to_.comment.empty()) NoteToCharPtrStack(from_.notes, to_.comment);
    return Conversion::print;
  }

 private:
  // Passes no value at all, which is not the same as an empty one. It serves marks such as pseudo.
  void add(std::string_view name) { AddVQQual(to_.qualifiers, name, std::nullopt); }
  void add(std::string_view name, std::string_view value) {
    AddVQQual(to_.qualifiers, name, value);
  }
  // What the feature's own list says goes before the derived value. The check is against the
  // record, not against what was already added to to_.
  void add_missing(const char* name, const char* value) {
    if (value && !has_own(feature_, name)) add(name, value);
  }

  // Kinds that have a key but nothing special to tell, such as SEQFEAT_COMMENT and SEQFEAT_RSITE,
  // take the default and print with just what convert() adds.
  Conversion convert_by_kind() {
    switch (feature_.data.choice) {
      case SEQFEAT_GENE:
        convert_gene(*record_of<GeneRef>(feature_.data));
        return Conversion::print;
      case SEQFEAT_CDREGION:
        return convert_coding_region();
      case SEQFEAT_RNA:
        convert_rna(*record_of<RnaRef>(feature_.data));
        return Conversion::print;
      case SEQFEAT_SEQ:
        return add_cross_reference(entry_, from_) ? Conversion::print : Conversion::nothing;
      case SEQFEAT_IMP:
        return convert_import();
      case SEQFEAT_REGION:
        NoteToCharPtrStack(from_.notes,
                           "Region: " + std::string(view(record_of<char>(feature_.data))));
        return Conversion::print;
      case SEQFEAT_SITE:
        NoteToCharPtrStack(from_.notes, site_note(feature_.data.value.int_value));
        return Conversion::print;
      case SEQFEAT_BIOSRC:
        convert_source(*record_of<BioSource>(feature_.data));
        return Conversion::print;
      default:
        return Conversion::print;
    }
  }

  // The gene's name is the locus, else the first synonym, else the description, and what is left
  // over becomes notes. Without a locus, synonyms b and c and a description d give the gene b and
  // the notes d and c, in that order.
  void convert_gene(const GeneRef& gene) {
    const ValNode* synonym = gene.syn;
    if (gene.locus) {
      add("gene", gene.locus);
    } else if (synonym && synonym->data.pointer_value) {
      add("gene", record_of<char>(synonym));
      // Steps past the synonym just used, or the loop below would repeat it as a note.
      synonym = synonym->next;
    } else if (gene.desc) {
      add("gene", gene.desc);
    }
    // Asks gene.syn and not the local pointer, which is null by now if the only synonym became the
    // name; the description must still be noted then.
    if (gene.desc && (gene.locus || gene.syn)) NoteToCharPtrStack(from_.notes, gene.desc);
    add_missing("allele", gene.allele);
    add_missing("map", gene.maploc);
    for (const ValNode& other : each(synonym)) {
      if (other.data.pointer_value) NoteToCharPtrStack(from_.notes, record_of<char>(&other));
    }
    if ((gene.pseudo || feature_.pseudo) && !has_own(feature_, "pseudo")) add("pseudo");
    GetDBXrefFromGene(gene, to_);
  }

  // Three places can say it: the feature's flag, its gene, or a plain qualifier. The answer lifts
  // the strict check of the product, holds back the translation and lets an imported CDS through
  // without further questions.
  bool is_pseudo() const {
    return feature_.pseudo || from_.gene.pseudo || has_own(feature_, "pseudo");
  }

  Conversion convert_coding_region() {
    // Comes before anything is added, so a region that is dropped leaves no qualifiers or notes of
    // its own behind.
    if (run_.mode == MODE_STRICT && !is_pseudo() && !has_sound_product()) return Conversion::drop;
    const auto& region = *record_of<CdRegion>(feature_.data);
    // A frame of 0 isn't set and reads as 1, so frames 0 and 1 both give codon_start 1, and frame
    // 3 gives 3.
    add_missing("codon_start", std::to_string(std::max<int>(region.frame, 1)).c_str());
    // A marked conflict stays unknown unless the product's residues can be had. Then an equal
    // translation clears it, and a different one confirms it.
    Conflict conflict = region.conflict ? Conflict::unknown : Conflict::none;
    if (!run_.genome_view && ProductIsLocal(entry_, feature_)) {
      if (std::optional<std::string> residues = GetProductFromCDS(run_, feature_)) {
        if (region.conflict) {
          conflict = CompareTranslation(feature_, *residues) ? Conflict::none : Conflict::confirmed;
        }
        // The residues of a pseudo region still settle the conflict above, but they aren't
        // printed.
        if (!is_pseudo()) add("translation", *residues);
      }
    }
    if (feature_.pseudo) add("pseudo");
    add_exception();
    // Has to follow the comparison, since it is handed the settled conflict.
    GatherProductGeneInfo(run_, from_, conflict);
    return Conversion::print;
  }

  // What a strict report asks of a coding region.
  bool has_sound_product() const {
    // Always returns false, so a check can report and fail in one statement. The message depends
    // on error_messages; the drop doesn't.
    const auto refuse = [&](const char* problem) {
      if (run_.error_messages) {
        const Owned<char> place(SeqLocPrint(feature_.location));
        post_error(kLegacyFlat, SEV_ERROR, 6, 10, "Dropping CDS due to missing %s: %s", problem,
                   place ? place.get() : "");
      }
      return false;
    };
    const SeqId* id = GetProductSeqId(feature_.product);
    if (!id) return refuse("product");
    // Without version_checks it is enough that a product is named; it isn't even looked up.
    if (!run_.version_checks) return true;
    const auto is_accession = [](const SeqId* one) {
      return is_international(one->choice) || one->choice == SEQID_KX;
    };
    if (!is_accession(id)) return refuse("EMBL/DDBJ/VQ protein accession");
    const Bioseq* product = BioseqFind(id);
    if (!product) return refuse("protein");
    // Two questions are put to the ids of the product together, and different ids may answer them.
    // An id is read as a TextSeqId only after its kind is tested, as the data of other kinds has
    // another form.
    bool has_accession = false, has_version = false;
    for (const SeqId& one : each(product->id)) {
      has_accession |= is_accession(&one);
      if (!is_international(one.choice) && one.choice != SEQID_OTHER) continue;
      const auto* text = record_of<TextSeqId>(&one);
      has_version |= text && text->accession && text->version > 0;
    }
    if (!has_accession) return refuse("EMBL/DDBJ/VQ protein accession");
    // A missing version matters only when versions are shown; refuse() then reports it and
    // supplies the false.
    return has_version || !run_.show_version || refuse("protein accession.version");
  }

  // Without the except flag only the feature's own qualifier is passed on. With it, the
  // explanation is the first that isn't empty of the exception text, the own qualifier and the
  // comment, else a fixed phrase. Two kinds of text are special: slippage goes to the notes, and
  // trans splicing adds nothing.
  void add_exception() {
    if (!feature_.except) {
      const std::string_view own = own_value(feature_, "exception");
      if (!own.empty()) add("exception", own);
      return;
    }
    const std::string_view text = view(feature_.except_text);
    if (text == "ribosomal slippage" || text == "ribosome slippage") {
      NoteToCharPtrStack(from_.notes, text);
    } else if (text == "trans splicing" || text == "trans-splicing") {
      return;
    } else if (!text.empty()) {
      add("exception", text);
    } else if (const std::string_view own = own_value(feature_, "exception"); !own.empty()) {
      add("exception", own);
    } else if (!to_.comment.empty()) {
      // Empties the comment, so that convert() doesn't print it a second time as a note.
      add("exception", std::exchange(to_.comment, {}));
    } else {
      add("exception", "No explanation supplied");
    }
  }

  // For precursor and transfer RNA a product qualifier of the feature's own holds back the name
  // from the data. For the other types the name is added regardless.
  void convert_rna(const RnaRef& rna) {
    const std::string name = rna_name(rna);
    const bool own_holds = rna.type == RNA_PREMSG || rna.type == RNA_TRNA;
    if (!name.empty() && !(own_holds && has_own(feature_, "product"))) {
      AddVQQualEx(to_.key, to_.qualifiers, "product", name);
    }
    if (own_holds) {
      // Precursor RNA comes here too. With null in place of a tRNA extension, only the feature's
      // own anticodon qualifier can still add something.
      DotRNAQuals(rna.ext.choice == RNAEXT_TRNA ? record_of<TrnaExt>(rna.ext) : nullptr);
    }
    if (rna.pseudo && !has_own(feature_, "pseudo")) add("pseudo");
  }

  // One stretch is told without its strand.
  std::optional<std::string> anticodon_position(const SeqLoc* location) const {
    if (!location || location->choice != SEQLOC_INT) return FlatLoc(entry_.sequence, location);
    const auto* interval = record_of<SeqInt>(location);
    // Positions are stored from 0 and printed from 1: an interval from 33 to 35 gives 34..36.
    return std::to_string(interval->from + 1) + ".." + std::to_string(interval->to + 1);
  }

  // Adds a product such as tRNA-Ser if there is none, then at most one anticodon. Its place comes
  // from a location, else from the feature's extension, else the own qualifier is taken as it is.
  // The first two need the amino acid's symbol.
  void DotRNAQuals(const TrnaExt* trna) {
    std::string symbol;
    // With an aatype of 0 the symbol stays empty, which rules out a made product and a made
    // anticodon. A type that is set but yields no symbol becomes OTHER, so both can still be made.
    if (trna && trna->aatype) {
      symbol = Get3LetterSymbol(trna->aatype, trna->aa);
      if (symbol.empty()) symbol = "OTHER";
      if (!has_own(feature_, "product") && !VQQualPresent("product", to_.qualifiers)) {
        add("product", "tRNA-" + symbol);
      }
    }
    const SeqLoc* anticodon = trna ? trna->anticodon : nullptr;
    // An extra location takes the place of the record's anticodon, but only if the record has one
    // at all.
    if (anticodon && !from_.extra_locations.empty()) anticodon = from_.extra_locations[0].get();
    const bool has_texts = !from_.mapped_location;  // which are about the whole sequence
    char range[64];
    if (const auto position = anticodon_position(anticodon); position && !symbol.empty()) {
      add("anticodon", "(pos:" + *position + ",aa:" + symbol + ")");
    } else if (has_texts && !symbol.empty() && feature_.ext && QualLocWrite(feature_.ext, range)) {
      add("anticodon", std::string("(pos:") + range + ",aa:" + symbol + ")");
    } else if (has_texts && has_own(feature_, "anticodon")) {
      add("anticodon", own_value(feature_, "anticodon"));
    }
    if (trna) ComposetRNANote(*trna);
  }

  void ComposetRNANote(const TrnaExt& trna) {
    char codons[128];
    const int16_t count = ComposeCodonsRecognizedString(&trna, codons, sizeof codons);
    // With no codon recognized there is nothing to note; otherwise the count picks the singular or
    // the plural.
    if (count == 0) return;
    NoteToCharPtrStack(from_.notes, codons,
                       count == 1 ? "codon recognized:" : "codons recognized:");
  }

  // Looks further only at an imported CDS that isn't pseudo. That one is reported but still
  // printed, unless the mode is strict and the feature brings its own translation. Turning the
  // messages off doesn't change the result.
  Conversion convert_import() {
    if (to_.key != "CDS" || is_pseudo()) return Conversion::print;
    if (run_.error_messages) {
      post_error(kLegacyFlat, SEV_INFO, 6, 10, "ConvertToNAImpFeat: Non-pseudo ImpFeat CDS found");
    }
    if (run_.mode != MODE_STRICT || !has_own(feature_, "translation")) return Conversion::print;
    if (run_.error_messages) {
      post_error(kLegacyFlat, SEV_ERROR, 6, 10, "ImpFeat CDS with /translation found");
    }
    return Conversion::drop;
  }

  void convert_source(const BioSource& source) {
    const std::string name = organism_name(source.org);
    add("organism", name.empty() ? "unknown" : name);
    // A source may have no organism record; the guard then gives an empty list, and the organism
    // was printed as unknown if no name was found.
    for (const ValNode& text : each(source.org ? source.org->mod : nullptr)) {
      if (text.data.pointer_value) NoteToCharPtrStack(from_.notes, record_of<char>(&text));
    }
    AddBioSourceToVQQual(run_, source, to_, from_.notes);
  }

  const Awp& run_;
  const VQEntry& entry_;
  SortStruct& from_;
  const SeqFeat& feature_;
  PrintedFeature& to_;
};

// Kinds whose data is a number with a name.
struct NamedKind {
  uint8_t kind;
  // The type names the enumeration in which AsnEnumStr() looks up the number.
  const char *key, *qualifier, *type;
};
// Searched before the switch in ConvertToAAImpFeat(), so a kind listed here never reaches it. In
// FMT_PROTEIN a qualifier that the vocabulary lacks is printed only if kOfProteins in
// import_feature.cpp has it, so a new row may need an entry there too.
constexpr NamedKind kNamedKinds[] = {
    {SEQFEAT_BOND, "Bond", "bond_type", "SeqFeatData.bond"},
    {SEQFEAT_SITE, "Site", "site_type", "SeqFeatData.site"},
    {SEQFEAT_PSEC_STR, "SecStr", "sec_str_type", "SeqFeatData.psec-str"},
};
// Kinds whose data is a text.
struct TextKind {
  uint8_t kind;
  const char *key, *qualifier;
};
constexpr TextKind kTextKinds[] = {
    {SEQFEAT_REGION, "Region", "region_name"},
    {SEQFEAT_NON_STD_RESIDUE, "NonStdResidue", "non-std-residue"},
    {SEQFEAT_HET, "Het", "heterogen"},
};

}  // namespace

Conversion ConvertToNAImpFeat(const Awp& run, const VQEntry& entry, SortStruct& from,
                              PrintedFeature& to) {
  return NucleotideFeature(run, entry, from, to).convert();
}

// Here the comment becomes a note at once, ahead of the notes that the kind adds, and even if the
// feature is dropped in the end.
Conversion ConvertToAAImpFeat(const Awp& run, const VQEntry& entry, SortStruct& from,
                              PrintedFeature& to) {
  const SeqFeat& feature = *from.feature;
  begin_conversion(from, to);
  if (!to.comment.empty()) NoteToCharPtrStack(from.notes, to.comment);
  const uint8_t kind = feature.data.choice;
  for (const NamedKind& row : kNamedKinds) {
    if (row.kind != kind) continue;
    const char* name = AsnEnumStr(row.type, int16_t(feature.data.value.int_value));
    to.key = row.key;
    AddVQQual(to.qualifiers, row.qualifier, view(name));
    return Conversion::print;
  }
  for (const TextKind& row : kTextKinds) {
    if (row.kind != kind) continue;
    to.key = row.key;
    AddVQQual(to.qualifiers, row.qualifier, view(record_of<char>(feature.data)));
    return Conversion::print;
  }
  switch (kind) {
    case SEQFEAT_GENE:
      to.key = "gene";
      // A gene describes itself: from.gene is filled from its own data, and no qualifier is added
      // here.
      GeneRefInfoToGsp(from.gene, record_of<GeneRef>(feature.data), &feature);
      return Conversion::print;
    case SEQFEAT_CDREGION:
      to.key = "CDS";
      if (from.gene.reference && has_id_of(entry.sequence, {SEQID_OTHER})) {
        GetDBXrefFromGene(*from.gene.reference, to);
      }
      return Conversion::print;
    case SEQFEAT_PROT: {
      const auto& protein = *record_of<ProtRef>(feature.data);
      const char* key = peptide_key(protein.processed);
      to.key = key ? key : "Protein";
      // A processed peptide is known by its key alone. Only a protein without such a key hands its
      // names, EC numbers and activities to the gene.
      if (!key) GetProtRefInfo(run, protein, from.gene, from.notes);
      // Keeps a partial mark of the feature itself and adds the one from the sequence's
      // descriptors.
      to.partial |= has_modifier(*entry.sequence, KXBBMOD_PARTIAL);
      return Conversion::print;
    }
    case SEQFEAT_SEQ:
      to.key = "misc_feature";
      return add_cross_reference(entry, from) ? Conversion::print : Conversion::nothing;
    case SEQFEAT_IMP:
      to.key = view(record_of<ImpFeat>(feature.data)->key);
      return Conversion::print;
    case SEQFEAT_COMMENT:
      to.key = "misc_feature";
      return Conversion::print;
    // RNA and source features, among others, end here, as neither the tables nor the cases above
    // list them.
    default:
      if (run.error_messages) {
        post_error(kLegacyFlat, SEV_WARNING, 6, 10,
                   "Unimplemented type of feat in ConvertToAAImpFeat");
      }
      return Conversion::drop;
  }
}

}  // namespace quorl
