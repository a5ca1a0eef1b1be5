/*
 * Fills the slots of one feature with what its qualifiers will say, and clears what would be said
 * twice. gather_values runs one Gatherer, whose steps write to the same QualValueArray: the gene
 * first, then what the kind of feature holds, then comment, references and the feature's own
 * qualifiers, last the clearing of repetitions. Later steps read what earlier ones left, so their
 * order is part of the result. Slots can point into the record, which must outlive the values;
 * texts made here go in through keep_text or keep_list, which own them.
 */
#include "flatfile/features/gather_values.h"

#include <algorithm>
#include <utility>

#include "flatfile/features/feature_gene.h"
#include "flatfile/features/type_names.h"
#include "flatfile/features/value_texts.h"
#include "flatfile/items.h"
#include "objects/annotation.h"
#include "objects/content_visitors.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/genetic_code.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "record_utils/feature_terms.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/amino_acid_names.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/records/record_texts.h"

namespace quorl {

namespace {

using enum Slot;

// The words of the pages, which differ from those of the feature table for some.
const char* site_words(int32_t type) {
  switch (type) {
    case SITE_INHIBIT:
      return "inhibition";
    case SITE_SIGNAL_PEPTIDE:
      return "signal peptide";
    case SITE_TRANSIT_PEPTIDE:
      return "transit peptide";
    case SITE_TRANSMEMBRANE_REGION:
      return "transmembrane region";
    case SITE_NITROSYLATION + 1:  // the next number means any other site here, too
      return site_name(SITE_OTHER);
    default:
      return site_name(type);
  }
}

// Ignores case. The sizes are compared first, as the comparison with a limit runs on terminated
// copies of the two views.
bool same_text(std::string_view a, std::string_view b) {
  return a.size() == b.size() && Qel_StringNICmp(std::string(a).c_str(), std::string(b).c_str(),
                                                 static_cast<ptrdiff_t>(a.size()) + 1) == 0;
}
// Asks for text in a first, so that two empty values do not count as a repetition.
bool both_same(std::string_view a, std::string_view b) { return has_text(a) && same_text(a, b); }

// Serves one feature, once. It holds references to the shown feature and to the values, so both
// must live until gather() returns.
class Gatherer {
 public:
  Gatherer(const ShownFeature& shown, QualValueArray& values)
      : shown_(shown),
        job_(shown.job),
        feature_(shown.feature),
        subtype_(shown.block.subtype),
        values_(values) {}

  // The order matters: the gene and the type fill the names that the comment is compared with, and
  // the feature's own qualifiers come after them because they do not replace a filled slot.
  void gather() {
    gather_partial();
    pseudo_ = feature_.pseudo;
    // A feature is pseudo if it or its gene is. This must be known before gather_by_type, which
    // gives a pseudo feature no translation, peptide or transcription.
    pseudo_ |= gather_gene(shown_, values_);
    // The synonyms change their slot, and the exchange empties the old one, so they are not told
    // twice.
    if (!job_.has(ModeFlag::separate_synonyms) && values_.has(gene_syn)) {
      values_[gene_syn_joined] = std::exchange(values_[gene_syn], {});
    }
    gather_by_type();
    RecordUserObjectsInQVP();
    // A dump wants them in the plain slot after all, so they move back once the steps that fill
    // the slots by type are over.
    if (job_.mode == FLATMODE_DUMP && values_.has(gene_syn_joined)) {
      values_[gene_syn] = std::exchange(values_[gene_syn_joined], {});
    }
    // Has to follow gather_by_type, since an RNA can still turn pseudo_ on and the flag is written
    // here.
    gather_common();
    drop_told_comment();
    gather_qualifiers();
    // Needs the experiment and inference qualifiers from gather_qualifiers and the old evidence
    // number from gather_common.
    gather_evidence();
    fold_maps();
    drop_repetitions();
    // Read at the end, so the index gets the name that is left when all steps have had their say.
    const std::string_view name = values_.text(Slot::gene);
    if (shown_.section.index && has_text(name)) shown_.section.index->genes.emplace_back(name);
  }

 private:
  void set_flag(Slot slot, bool on = true) {
    // An absent flag leaves the slot empty. A stored 0 would still make has() true, and the
    // printer would take the flag as set.
    if (on) values_[slot] = int32_t{1};
  }
  void set_list(Slot slot, const ValNode* list) {
    // A null pointer in the slot would count as a value for has(), so it is not stored.
    if (list) values_[slot] = list;
  }

  void gather_partial();
  void gather_by_type();
  void gather_coding_region(const CdRegion& region);
  void gather_protein_names(const ProtRef& protein);
  void gather_protein(const ProtRef& protein);
  void gather_rna(const RnaRef& rna);
  void gather_trna(const TrnaExt& trna);
  void gather_region();
  void RecordUserObjectsInQVP();
  void gather_common();
  void gather_annotation_comment();
  void drop_told_comment();
  void gather_qualifiers();
  void gather_evidence();
  void fold_maps();
  void drop_repetitions();
  void find_product();

  const ShownFeature& shown_;
  const FFJob& job_;
  const SeqFeat& feature_;
  const uint8_t subtype_;
  QualValueArray& values_;
  // Gathered from the feature, its gene and its RNA. It stays true even where gather_common does
  // not write the flag.
  bool pseudo_ = false;
  // The EC numbers of the protein, set by gather_protein_names or gather_protein and compared with
  // the comment in drop_told_comment.
  const ValNode* protein_ec_ = nullptr;
  std::string_view protein_comment_;  // of the protein that a protein feature makes
};

// Says /partial only where the location does not show it by itself. Nothing is written for a
// location with fuzzy ends, for a coding region on its protein, or under strict rules.
void Gatherer::gather_partial() {
  if (!feature_.partial || shown_.block.placement == Placement::coding_on_protein ||
      job_.is_strict() || LookForFuzz(shown_.location)) {
    return;
  }
  // An imported feature may carry its location as text, where "<" or ">" already shows the open
  // end, as in "<1..200".
  if (feature_.data.choice == SEQFEAT_IMP) {
    const std::string_view text = view(record_of<ImpFeat>(feature_.data)->loc);
    if (text.find_first_of("<>") != text.npos) return;
  }
  constexpr uint32_t kEnds = PARTIAL_START | PARTIAL_STOP | PARTIAL_INTERNAL | PARTIAL_OTHER;
  // Any one of the four bits is enough to leave the flag out.
  set_flag(partial, !(SeqLocPartialCheck(shown_.location) & kEnds));
}

// Sets values_.product and its number. The loaded product is preferred, and one is fetched only if
// the job allows far products. With always_translate the product stays null, so the protein is
// made from the coding region instead.
void Gatherer::find_product() {
  if (job_.always_translate) return;
  values_.product = loaded_product(feature_);
  const SeqId* id = SeqLocIdForProduct(feature_.product);
  if (!values_.product && id && job_.far_products) {
    // The lock belongs to the values, not to this object, because the printer still reads the
    // product after gathering has ended.
    values_.fetched.reset(BioseqLockById(id));
    values_.product = values_.fetched.get();
  }
  if (values_.product) values_.product_number = kx_number(values_.product->id);
}

void Gatherer::gather_by_type() {
  // Without data there is nothing to read, so the cases below can use the record behind the
  // pointer without asking again.
  if (!feature_.data.value.pointer_value && feature_.data.choice != SEQFEAT_COMMENT) return;
  const int32_t number = feature_.data.value.int_value;
  switch (feature_.data.choice) {
    case SEQFEAT_CDREGION:
      return gather_coding_region(*record_of<CdRegion>(feature_.data));
    case SEQFEAT_PROT:
      return gather_protein(*record_of<ProtRef>(feature_.data));
    case SEQFEAT_RNA:
      return gather_rna(*record_of<RnaRef>(feature_.data));
    case SEQFEAT_REGION:
      return gather_region();
    case SEQFEAT_BOND:
      // A number without a name leaves the slot empty. The page decides the slot: bond_type on a
      // protein page, bond elsewhere; sites are treated the same way.
      if (const char* name = bond_name(number)) {
        values_[shown_.on_protein_page ? bond_type : bond] = name;
      }
      return;
    case SEQFEAT_SITE:
      if (const char* name = site_words(number)) {
        values_[shown_.on_protein_page ? site_type : site] = name;
      }
      return;
    case SEQFEAT_PSEC_STR:
      values_[sec_str_type] = number;
      return;
    case SEQFEAT_HET:
      return values_.set_text(heterogen, record_of<char>(feature_.data));
    default:
      return;
  }
}

// If several entries give a number, the last one wins. The result is 0 when the region names no
// code by number.
int32_t genetic_code_of(const CdRegion& region) {
  int32_t code = 0;
  if (!region.code) return 0;
  for (const ValNode& entry : each(record_of<ValNode>(region.code))) {
    if (entry.choice == GENCODE_ID) code = entry.data.int_value;
  }
  return code;
}

// On a protein only the place of the coding region, its code and an unusual frame are told. On
// nucleotides the product, its names and the translation follow.
void Gatherer::gather_coding_region(const CdRegion& region) {
  const int32_t code = genetic_code_of(region);
  const bool is_on_protein = shown_.block.placement == Placement::coding_on_protein;
  // The standard code goes without saying, but other programs are told.
  const int32_t silent = shown_.section.exchange && !is_on_protein ? 0 : 1;
  // With silent at 1, code 1 is left out and code 2 is written. With silent at 0, code 1 is
  // written too, while 0, for no code, never is.
  if (code > silent) values_[transl_table] = code;
  if (is_on_protein) {
    if (feature_.location) set_list(coded_by, feature_.location);
    // Here frame 1 goes unsaid, whereas on nucleotides codon_start is written in any case.
    if (region.frame > 1) values_[codon_start] = int32_t{region.frame};
    return;
  }
  // A frame of 0 means that none was set, and counts as 1.
  const int32_t frame = std::max<int32_t>(region.frame, 1);
  const SeqLoc* stretch = job_.location.get();
  // When only a stretch is shown, its start may cut the region inside a codon, so the frame is
  // worked out for the stretch.
  values_[codon_start] = stretch ? frame_in_stretch(frame, shown_.location, stretch) : frame;
  if (region.code_break) values_[transl_except] = static_cast<const CodeBreak*>(region.code_break);
  // Must come before the lines below, which read values_.product.
  find_product();
  if (region.conflict && SeqLocLen(feature_.product) > 0) {
    values_[prot_conflict] = "Protein sequence is in conflict with the conceptual translation";
  }
  // Kept even if the product could not be loaded, as the printer then takes the accession from
  // this identifier.
  set_list(protein_id, SeqLocIdForProduct(feature_.product));

  // A protein named on the feature itself goes before the one that the product's own feature
  // names.
  const ProtRef* protein = SeqMgrGetProtXref(&feature_);
  if (Bioseq* product = values_.product) {
    for (const SeqDescr& descriptor : each(product->descr)) {
      // The search ends at the first comment, even if that one is blank and leaves the slot empty.
      if (descriptor.choice == DESCR_COMMENT) {
        values_.set_text(prot_comment, record_of<char>(&descriptor));
        break;
      }
    }
    const auto info = first_descriptor<MolInfo>(product, DESCR_MOLINFO);
    if (info && info->tech > TECH_STANDARD && info->tech != TECH_CONCEPT_TRANS &&
        info->tech != TECH_CONCEPT_TRANS_A) {
      values_.set_text(prot_method, StringForSeqTech(info->tech));
    }
    // The best protein feature is looked up in the index, so the product must be indexed first.
    index_features_once(product);
    const SeqFeat* best = SeqMgrGetBestProteinFeature(product, nullptr);
    const auto* named = best ? record_of<ProtRef>(best->data) : nullptr;
    // Only the comment of an unprocessed protein speaks for the whole product. One of a mature or
    // signal peptide would not.
    if (named && named->processed == PROT_NOT_SET) values_.set_text(prot_note, best->comment);
    if (!protein) protein = named;
  }
  if (protein) gather_protein_names(*protein);
  const bool has_source =
      values_.product || job_.translate_without_product || job_.always_translate;
  // Only marks that a translation is to be printed. The letters are made or read when the
  // qualifier is printed.
  set_flag(translation, !pseudo_ && has_source && !job_.hide_translations);
}

// The first name becomes the product and the others go into a slot of their own, chosen by the
// mode. With a single name, next is null and that slot stays empty.
void Gatherer::gather_protein_names(const ProtRef& protein) {
  if (protein.name) {
    values_.set_text(cds_product, record_of<char>(protein.name));
    set_list(job_.has(ModeFlag::protein_names_in_note) ? prot_names : product_more,
             protein.name->next);
  }
  values_.set_text(prot_desc, protein.desc);
  set_list(prot_activity, protein.activity);
  set_list(prot_EC_number, protein.ec);
  protein_ec_ = protein.ec;
}

// A protein shown on itself tells only what it derives from. In other places names, activity, EC
// numbers and product are gathered.
void Gatherer::gather_protein(const ProtRef& protein) {
  if (shown_.block.placement == Placement::protein_on_itself) {
    if (feature_.location) set_list(derived_from, feature_.location);
    if (Bioseq* made = loaded_product(feature_)) {
      const SeqFeat* best = SeqMgrGetBestProteinFeature(made, nullptr);
      // Kept for drop_told_comment, which clears the feature's comment if it only repeats this
      // one.
      if (best) protein_comment_ = view(best->comment);
    }
    return;
  }
  const bool reference = shown_.reference_collection;
  if (protein.name) {
    values_.set_text(product, record_of<char>(protein.name));
    set_list(prot_names, protein.name->next);
  }
  // The protein format has a name slot for the description, and leaves out the activity of a
  // mature peptide.
  const bool is_protein_format = job_.format == FLAT_PELGRITH;
  values_.set_text(is_protein_format ? name : prot_desc, protein.desc);
  if (!is_protein_format || protein.processed != PROT_MATURE) {
    set_list(prot_activity, protein.activity);
  }
  set_list(prot_EC_number, protein.ec);
  protein_ec_ = protein.ec;
  // Records of the reference collection get their protein identifiers even if the mode turns them
  // off for others.
  if (reference || !job_.has(ModeFlag::no_protein_ids)) {
    set_list(protein_id, SeqLocIdForProduct(feature_.product));
    if (feature_.product) find_product();
  }
  if (!pseudo_ && job_.peptides && protein.processed >= PROT_MATURE) set_flag(peptide);
  set_flag(calculated_mol_wt, !pseudo_ && reference && shown_.on_protein_page);
  if (reference) return;
  // For records outside the reference collection, signal peptides and the kinds numbered after
  // them show no product name.
  if (protein.processed >= PROT_SIGNAL_PEPTIDE) values_.clear(product);
  // The name of a preprotein on nucleotides moves from product to encodes, so it stands in one of
  // them only.
  if (protein.processed == PROT_PREPROTEIN && shown_.on_nucleotides && values_.has(product)) {
    values_[encodes] = std::exchange(values_[product], {});
  }
}

void Gatherer::gather_trna(const TrnaExt& trna) {
  const std::string symbol = Get3LetterSymbol(trna.aatype, trna.aa);
  if (std::ranges::any_of(symbol, is_letter)) {  // a gap carries nothing
    // The text is built here, so the values must keep it; set_text would store a pointer to a
    // string that ends with this method.
    values_.keep_text(product, "tRNA-" + symbol);
    values_.keep_text(trna_aa, symbol);
  }
  if (trna.anticodon) set_list(anticodon, trna.anticodon);
  // The slot holds the whole record, and the codons are spelled out only on printing.
  values_[job_.has(ModeFlag::codons_in_note) ? trna_codons : codon_recognized] = &trna;
}

void Gatherer::gather_rna(const RnaRef& rna) {
  // Adds to what the feature and its gene said, and never takes it back.
  pseudo_ |= rna.pseudo;
  const bool as_qualifier =
      shown_.reference_collection || job_.mode == FLATMODE_TOOL || job_.mode == FLATMODE_DUMP;
  // The same identifier is a qualifier of its own in some modes and part of the note in the
  // others.
  set_list(as_qualifier ? transcript_id : tscpt_id_note, SeqLocIdForProduct(feature_.product));
  if (feature_.product) find_product();
  set_flag(transcription, subtype_ == FEATDEF_MRNA && !pseudo_ && job_.transcriptions);
  if (!rna.ext.value.pointer_value) return;
  if (rna.ext.choice == RNAEXT_TRNA) return gather_trna(*record_of<TrnaExt>(rna.ext));
  if (rna.ext.choice == RNAEXT_NAME) {
    const char* text = record_of<char>(rna.ext);
    // A name that only repeats the kind of RNA, such as "ncRNA" in any case, is no product.
    const bool is_kind =
        rna.type == RNA_OTHER &&
        (same_text(text, "ncRNA") || same_text(text, "tmRNA") || same_text(text, "misc_RNA"));
    if (!is_kind) values_.set_text(product, text);
    // A tRNA known by name alone loses that name where illegal qualifiers are dropped. This comes
    // after set_text in order to replace its value.
    if (rna.type == RNA_TRNA && job_.has(ModeFlag::drop_illegal_qualifiers)) {
      values_[product] = "tRNA-OTHER";
    }
    return;
  }
  // What is neither a tRNA nor a name is read as the general form, with product, class and
  // qualifiers.
  const auto& general = *record_of<RNAGen>(rna.ext);
  values_.set_text(product, general.product);
  if (has_text(view(general.class_))) {
    const bool is_known = IsStringInNcRNAClassList(general.class_);
    // A class outside the list is printed as "other", and its own word goes to the note so that it
    // is not lost.
    values_.set_text(rna_ncRNA_class, is_known ? general.class_ : "other");
    if (!is_known) values_.set_text(ncRNA_note, general.class_);
  }
  for (const RNAQual& qualifier : each(general.quals)) {
    if (same_text(view(qualifier.qual), "tag_peptide")) {
      values_.set_text(rna_tag_peptide, qualifier.val);
    }
  }
}

void Gatherer::gather_region() {
  const bool is_name = shown_.on_protein_page && subtype_ == FEATDEF_REGION;
  values_.set_text(is_name ? region_name : region, record_of<char>(feature_.data));
  // The scores may hang on either of the two fields. The first object found ends the search, even
  // if its definition is blank.
  for (UserObject* objects : {feature_.ext, feature_.exts}) {
    if (const UserObject* scores = FindUopByTag(objects, "pelmaxScoreData")) {
      values_.keep_text(pelmax_definition, std::string(field_text(*scores, "definition")));
      return;
    }
  }
}

// Stores pointers to the user objects that the printer knows how to read. If one type occurs
// twice, the object visited last wins, and those in exts are visited after the one in ext.
void Gatherer::RecordUserObjectsInQVP() {
  const auto visit = [](UserObject* object, void* data) {
    // The visitor is a plain function without captures, so the gatherer comes through the data
    // pointer.
    auto& gatherer = *static_cast<Gatherer*>(data);
    QualValueArray& values = gatherer.values_;
    const std::string_view type = view(object->type ? object->type->str : nullptr);
    if (type == "ModelEvidence") values[model_evidence] = static_cast<const UserObject*>(object);
    if (type == "OfficialNomenclature") {
      values[nomenclature_uop] = static_cast<const UserObject*>(object);
    }
    if (type != "GeneOntology" || gatherer.job_.hide_go_terms) return;
    for (const UserField& field : each(object->data)) {
      // Each category of terms is a field that holds further fields; one of another kind has no
      // terms to print.
      if (field.choice != USERFIELD_FIELDS) continue;
      const UserField* category = &field;
      if (has_label(field, "Process")) values[GO_process] = category;
      if (has_label(field, "Component")) values[GO_component] = category;
      if (has_label(field, "Function")) values[GO_function] = category;
    }
  };
  if (feature_.ext) VisitUserObjectsInUop(feature_.ext, this, visit);
  if (feature_.exts) VisitUserObjectsInUop(feature_.exts, this, visit);
}

// Of the features taken over from flat files, those that may be /pseudo in a release.
bool may_be_pseudo(uint8_t subtype) {
  constexpr uint8_t kAllowed[] = {
      FEATDEF_C_REGION,    FEATDEF_IMP_CDS,   FEATDEF_D_SEGMENT,       FEATDEF_EXON,
      FEATDEF_INTRON,      FEATDEF_J_SEGMENT, FEATDEF_MAT_PEPTIDE,     FEATDEF_MISC_FEATURE,
      FEATDEF_MISC_RNA,    FEATDEF_N_REGION,  FEATDEF_PROMOTER,        FEATDEF_S_REGION,
      FEATDEF_SIG_PEPTIDE, FEATDEF_SOURCE,    FEATDEF_TRANSIT_PEPTIDE, FEATDEF_V_REGION,
      FEATDEF_V_SEGMENT,   FEATDEF_VIRION};
  // The list matters only between the two bounds. Subtypes outside that range pass without a look
  // at it.
  return subtype < FEATDEF_ALLELE || subtype > FEATDEF_35_SIGNAL ||
         std::ranges::find(kAllowed, subtype) != std::end(kAllowed);
}

// The last comment with text wins. A policy to show it in the page's comment ends the method
// before anything is stored, wherever it stands among the descriptors.
void Gatherer::gather_annotation_comment() {
  const char* comment = nullptr;
  for (const AnnotDesc& descriptor :
       each(shown_.context.annot ? shown_.context.annot->desc : nullptr)) {
    if (!descriptor.data.pointer_value) continue;
    if (descriptor.choice == ANNOTDESC_COMMENT && has_text(record_of<char>(&descriptor))) {
      comment = record_of<char>(&descriptor);
    }
    if (descriptor.choice != ANNOTDESC_USER) continue;
    const auto& object = *record_of<UserObject>(&descriptor);
    // Then the comment stands at the head of the page.
    if (is_type(object, "AnnotDescCommentPolicy") &&
        same_text(field_text(object, "Policy"), "ShowInComment")) {
      return;
    }
  }
  values_.set_text(seqannot_note, comment);
}

void Gatherer::gather_common() {
  const bool drops = job_.has(ModeFlag::drop_illegal_qualifiers);
  // Repeat regions never get the flag, and where illegal qualifiers are dropped only the subtypes
  // of may_be_pseudo do.
  set_flag(Slot::pseudo,
           pseudo_ && subtype_ != FEATDEF_REPEAT_REGION && (!drops || may_be_pseudo(subtype_)));
  values_.set_text(seqfeat_note, feature_.comment);
  gather_annotation_comment();
  // Only a stopover: gather_evidence turns the number into words and clears the slot.
  if (feature_.exp_ev) values_[evidence] = int32_t{feature_.exp_ev};
  if (feature_.except && has_text(view(feature_.except_text))) {
    ExceptionTexts texts =
        ParseException(feature_.except_text, shown_.reference_collection, !drops, subtype_);
    // The texts live in a local object, so the values take them over.
    values_.keep_text(exception, std::move(texts.exception));
    values_.keep_text(exception_note, std::move(texts.note));
    set_flag(ribosomal_slippage, texts.ribosomal_slippage);
    set_flag(trans_splicing, texts.trans_splicing);
  }
  set_list(db_xref, feature_.dbxref);
  set_list(citation, feature_.cit);
}

// Clears the feature's comment if a name, an EC number or the protein's comment already says the
// same. Product, EC number and protein comment are compared without regard to case, gene and
// coding region product exactly.
void Gatherer::drop_told_comment() {
  const std::string_view comment = values_.text(seqfeat_note);
  if (comment.empty()) return;
  const bool holds_site =
      has_text(values_.text(site)) && comment.find(values_.text(site)) != comment.npos;
  // Here the comment stays and the site goes: with the site "inhibition", the comment "inhibition
  // by zinc" says more.
  if (holds_site) values_.clear(site);
  bool is_told = same_text(comment, values_.text(product)) ||
                 comment == values_.text(cds_product) || comment == values_.text(gene) ||
                 both_same(protein_comment_, comment);
  for (const ValNode& number : each(protein_ec_)) {
    is_told |= same_text(comment, view(record_of<char>(&number)));
  }
  if (is_told) values_.clear(seqfeat_note);
}

// Writes a qualifier without a slot as a finished line, slash and quotes included, for the printer
// to copy.
std::string illegal_line(const VQQual& qualifier) {
  const std::string name = "/" + std::string(view(qualifier.qual));
  std::string value(view(qualifier.val));
  if (is_bare_qualifier(qualifier.qual)) return value.empty() ? name : name + "=" + value;
  // A value that is empty or made of quotes alone leaves just the name.
  if (value.find_first_not_of('"') == value.npos) return name;
  // A quote inside would end the value early, so x with the value a "b" c becomes /x="a 'b' c".
  std::replace(value.begin(), value.end(), '"', '\'');
  return name + "=\"" + value + "\"";
}

// A slot gets the first qualifier of its name, and the printer finds the others by walking the
// list on from there. A slot filled by an earlier step is left alone.
void Gatherer::gather_qualifiers() {
  TextList without_place;
  for (const VQQual& qualifier : each(feature_.qual)) {
    const Slot slot = VqqualToFeaturIndex(view(qualifier.qual));
    const VQQual* run = &qualifier;
    if (slot == featqual_product) {
      // The first product fills the slot if the gene, the type or the RNA left it empty; the next
      // one starts the extra products.
      if (!values_.has(product)) {
        values_.set_text(product, qualifier.val);
      } else if (!values_.has(xtra_products)) {
        values_[xtra_products] = run;
      }
    } else if (slot != Slot::none) {
      if (!values_.has(slot)) values_[slot] = run;
    } else if (qualifier.qual && qualifier.val) {
      without_place.push_back(illegal_line(qualifier));
    }
  }
  // Where illegal qualifiers are dropped, the lines collected above are simply forgotten.
  if (!job_.has(ModeFlag::drop_illegal_qualifiers)) {
    values_.keep_list(illegal, std::move(without_place));
  }
  const VQQual* rna_class = values_.get<const VQQual*>(ncRNA_class);
  // An unknown class is treated as in gather_rna. The original slot is cleared, or the word would
  // be printed beside "other".
  if (rna_class && has_text(view(rna_class->val)) && !IsStringInNcRNAClassList(rna_class->val)) {
    values_.set_text(ncRNA_note, rna_class->val);
    values_[rna_ncRNA_class] = "other";
    values_.clear(ncRNA_class);
  }
}

void Gatherer::gather_evidence() {
  const int32_t old_evidence = values_.get<int32_t>(evidence);
  // The old number speaks only if no experiment or inference qualifier does. 1 and 2 have words,
  // and other numbers give nothing.
  if (old_evidence > 0 && !values_.has(experiment) && !values_.has(inference)) {
    if (old_evidence == 1) {
      values_[exp_ev_experiment] = "experimental evidence, no additional details recorded";
    } else if (old_evidence == 2) {
      values_[exp_ev_inference] = "non-experimental evidence, no additional details recorded";
    }
  }
  values_.clear(evidence);
  if (job_.mode != FLATMODE_DUMP && values_.has(inference)) {
    TextList good;
    // The run goes on to the end of the feature's list, so other names are passed over. Blank
    // inferences are dropped, and if none is left both slots are empty.
    for (const VQQual& qualifier : each(values_.get<const VQQual*>(inference))) {
      if (same_text(view(qualifier.qual), "inference") && has_text(view(qualifier.val))) {
        good.emplace_back(qualifier.val);
      }
    }
    values_.keep_list(inference_good, std::move(good));
    values_.clear(inference);
  }
  // Comes last, since the steps above fill some of the very slots cleared here.
  if (!job_.hide_evidence) return;
  for (const Slot slot :
       {experiment, exp_ev_experiment, exp_ev_inference, inference, inference_good}) {
    values_.clear(slot);
  }
}

// Puts the first map found, in the order cyt, gen, rad, into gene_map unless that is filled
// already, and drops the three slots in any case.
void Gatherer::fold_maps() {
  if (!job_.has(ModeFlag::one_map)) return;
  for (const Slot slot : {cyt_map, gen_map, rad_map}) {
    const VQQual* qualifier = values_.get<const VQQual*>(slot);
    if (qualifier && !values_.has(gene_map)) values_.set_text(gene_map, qualifier->val);
    values_.clear(slot);
  }
}

// What one qualifier says, the note needs not repeat. Case counts, but for standard names and
// synonyms.
void Gatherer::drop_repetitions() {
  const auto equal = [&](Slot a, Slot b) {
    return has_text(values_.text(a)) && values_.text(a) == values_.text(b);
  };
  const auto holds = [&](Slot whole, Slot part) {
    // An empty part would be found in every text, so it has to have text of its own.
    return has_text(values_.text(part)) &&
           values_.text(whole).find(values_.text(part)) != std::string_view::npos;
  };
  // The description goes first. Once cleared, it can no longer make the next line drop a comment
  // that it held.
  if (equal(prot_desc, gene) || equal(prot_desc, cds_product)) values_.clear(prot_desc);
  if (holds(prot_desc, seqfeat_note)) values_.clear(seqfeat_note);
  const VQQual* standard = values_.get<const VQQual*>(standard_name);
  for (const VQQual& qualifier : each(standard)) {
    // Only standard names in direct succession count; the first qualifier of another name ends the
    // run.
    if (!same_text(view(qualifier.qual), "standard_name")) break;
    if (both_same(values_.text(prot_desc), view(qualifier.val))) values_.clear(prot_desc);
  }
  // A synonym drops the description only if a coding region product remains to name the protein,
  // and only with the same case.
  for (const ValNode& node : each(values_.gene_synonyms)) {
    const std::string_view synonym = view(record_of<char>(&node));
    if (values_.has(cds_product) && synonym == values_.text(prot_desc)) values_.clear(prot_desc);
    if (job_.format != FLAT_PELGRITH && shown_.block.placement != Placement::coding_on_protein &&
        both_same(values_.text(seqfeat_note), synonym)) {
      values_.clear(seqfeat_note);
    }
  }
  if (equal(prot_comment, prot_note)) values_.clear(prot_comment);
  if (holds(prot_note, seqfeat_note)) values_.clear(seqfeat_note);
  // The allele of the gene takes the place of the feature's own.
  if (values_.has(gene_allele)) values_.clear(allele);
  if (equal(seqfeat_note, product) ||
      (standard && values_.text(seqfeat_note) == view(standard->val))) {
    values_.clear(seqfeat_note);
  }
}

}  // namespace

// The values may point into the record and must not be used after it is freed.
void gather_values(const ShownFeature& shown, QualValueArray& values) {
  Gatherer(shown, values).gather();
}

}  // namespace quorl
