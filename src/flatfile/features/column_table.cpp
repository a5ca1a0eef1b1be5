#include "flatfile/features/column_table.h"

#include <utility>

#include "flatfile/features/collect.h"
#include "flatfile/features/type_names.h"
#include "flatfile/features/value_texts.h"
#include "flatfile/items.h"
#include "objects/content_visitors.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/features/feature_definitions.h"
#include "objects/features/feature_label.h"
#include "objects/features/gene_rna_protein.h"
#include "objects/ids/seqid.h"
#include "objects/organism.h"
#include "objects/sequence.h"
#include "objmgr/kx_cache.h"
#include "runtime/text/text.h"
#include "seqaccess/flat_terms/flat_location.h"
#include "seqaccess/locations/offsets.h"
#include "seqaccess/locations/seqloc.h"
#include "seqaccess/residues/trna_codons.h"

namespace quorl {

namespace {

// A value stays in its column and on its line.
std::string cell(std::string_view text) {
  std::string value(text);
  for (char& c : value) {
    if (c == '\t' || c == '\n' || c == '\r') c = ' ';
  }
  return value;
}

std::string end_text(int32_t position, bool is_partial, char mark) {
  return (is_partial ? std::string(1, mark) : "") + std::to_string(int64_t{position} + 1);
}

class TableWriter {
 public:
  TableWriter(FFJob& job, Bioseq* sequence, const SeqFeat& feature,
              const FeatureIndexContext& context)
      : job_(job), sequence_(sequence), feature_(feature), context_(context) {}

  std::string write();

 private:
  void flag(const char* name) { (text_ += "\t\t\t") += std::string(name) + "\n"; }
  void AddOneFtableQual(const std::string& name, std::string_view value) {
    if (has_text(name) && has_text(value)) text_ += "\t\t\t" + name + "\t" + cell(value) + "\n";
  }
  void qualifiers(const char* name, const ValNode* texts) {
    for (const ValNode& node : each(texts)) AddOneFtableQual(name, view(record_of<char>(&node)));
  }

  void add_data();
  void add_gene(const GeneRef& gene);
  void add_protein(const ProtRef& protein);
  void add_coding_region(const CdRegion& region);
  void add_rna(const RnaRef& rna);
  void add_trna(const TrnaExt& trna);
  void add_product_id(const char* name, const Bioseq* product);
  void PrintFTUserObj(const UserObject& object);
  void add_cross_references(const ValNode* tags);
  std::string position(const SeqLoc* location);
  bool is_genome_of_set() const;

  FFJob& job_;
  Bioseq* sequence_;
  const SeqFeat& feature_;
  const FeatureIndexContext& context_;
  std::string text_;
  bool pseudo_ = false;
  const ValNode* more_references_ = nullptr;  // of the gene or the protein
};

std::string SeqIdWriteForTable(const SeqId* ids, const FFJob& job, bool allow_number) {
  const SeqId *accession = nullptr, *general = nullptr, *local = nullptr, *number = nullptr;
  for (const SeqId& id : each(ids)) {
    if (text_id(&id)) accession = &id;
    if (id.choice == SEQID_GENERAL && !IsSkippableDbtag(record_of<Dbtag>(&id))) general = &id;
    if (id.choice == SEQID_LOCAL) local = &id;
    if (id.choice == SEQID_KX) number = &id;
  }
  std::string text;
  const auto add = [&](const SeqId* id) {
    if (!id) return;
    if (!text.empty()) text += "|";
    text += single_id_text(*id, SEQID_TEXT_FASTA_SHORT);
  };
  add(accession);
  add(general);
  if (text.empty() && !job.has(ModeFlag::skip_local_ids)) add(local);
  if (text.empty() && allow_number) add(number);
  return text;
}

void TableWriter::add_product_id(const char* name, const Bioseq* product) {
  if (product) return AddOneFtableQual(name, SeqIdWriteForTable(product->id, job_, false));
  const SeqId* id = SeqLocIdForProduct(feature_.product);
  if (!id) return;
  const Owned<SeqId, SeqIdSetFree> known(id->choice == SEQID_KX ? GetSeqIdForKX(id->data.int_value)
                                                                : nullptr);
  SeqId alone = *id;
  alone.next = nullptr;
  AddOneFtableQual(name, SeqIdWriteForTable(known ? known.get() : &alone, job_, true));
}

std::string TableWriter::position(const SeqLoc* location) {
  Owned<SeqLoc, SeqLocFree> mapped;
  if (job_.location) {
    mapped = in_shown_stretch(job_, location);
    location = mapped.get();
  }
  return FFFlatLoc(sequence_, location, job_.master_style, &job_.release_problem);
}

// In a set of a genome and its products, does this page show the genome?
bool TableWriter::is_genome_of_set() const {
  if (sequence_->index.parent_type != OBJ_BIOSEQSET ||
      static_cast<const BioseqSet*>(sequence_->index.parent)->class_ != SETCLASS_GEN_PROD_SET) {
    return false;
  }
  const auto info = first_descriptor<MolInfo>(sequence_, DESCR_MOLINFO);
  return info && info->biomol == BIOMOL_GENOMIC;
}

void TableWriter::add_gene(const GeneRef& gene) {
  AddOneFtableQual("gene", view(gene.locus));
  qualifiers("gene_syn", gene.syn);
  AddOneFtableQual("gene_desc", view(gene.desc));
  AddOneFtableQual("map", view(gene.maploc));
  AddOneFtableQual("locus_tag", view(gene.locus_tag));
  pseudo_ |= gene.pseudo;
  more_references_ = gene.db;
}

void TableWriter::add_protein(const ProtRef& protein) {
  qualifiers("product", protein.name);
  AddOneFtableQual("prot_desc", view(protein.desc));
  qualifiers("function", protein.activity);
  qualifiers("EC_number", protein.ec);
  more_references_ = protein.db;
}

void TableWriter::add_coding_region(const CdRegion& region) {
  Bioseq* product = loaded_product(feature_);
  const SeqFeat* best = product ? SeqMgrGetBestProteinFeature(product, nullptr) : nullptr;
  const ProtRef* protein = best ? record_of<ProtRef>(best->data) : SeqMgrGetProtXref(&feature_);
  if (protein) add_protein(*protein);
  if (best) AddOneFtableQual("prot_note", view(best->comment));
  if (region.frame > 1) AddOneFtableQual("codon_start", std::to_string(region.frame));
  for (const CodeBreak& exception : each(region.code_break)) {
    const std::string symbol = residue_symbol(exception);
    for (const SeqLoc& part : parts_of(exception.loc)) {  // in the table's own positions
      const std::string where = FFFlatLoc(sequence_, &part, false, &job_.release_problem);
      AddOneFtableQual("transl_except", "(pos:" + where + ",aa:" + symbol + ")");
    }
  }
  add_product_id("protein_id", product);
  if (!product || !is_genome_of_set()) return;
  FeatureIndexContext coding = {};
  if (SeqMgrGetCDSgivenProduct(product, &coding) && coding.bioseq) {
    AddOneFtableQual("transcript_id", SeqIdWriteForTable(coding.bioseq->id, job_, false));
  }
}

void TableWriter::add_trna(const TrnaExt& trna) {
  char label[256] = "";
  FeatDefLabel(&feature_, label, sizeof label, 1);
  AddOneFtableQual("product", label);
  char codons[64] = "";
  if (ComposeCodonsRecognizedString(&trna, codons, sizeof codons) > 0) {
    AddOneFtableQual("codon_recognized", codons);
  }
  const std::string where = trna.anticodon ? position(trna.anticodon) : "";
  if (where.empty()) return;
  std::string_view symbol = label;
  if (Qel_StringNICmp(label, "tRNA-", 5) == 0) symbol.remove_prefix(5);
  AddOneFtableQual("anticodon", "(pos:" + where + ",aa:" + std::string(symbol) + ")");
}

void TableWriter::add_rna(const RnaRef& rna) {
  if (rna.ext.value.pointer_value && rna.ext.choice == RNAEXT_NAME) {
    const char* name = record_of<char>(rna.ext);
    const bool is_kind = rna.type == RNA_OTHER &&
                         (Qel_StringICmp(name, "misc_RNA") == 0 ||
                          Qel_StringICmp(name, "ncRNA") == 0 || Qel_StringICmp(name, "tmRNA") == 0);
    if (!is_kind) AddOneFtableQual("product", name);
  } else if (rna.ext.value.pointer_value && rna.ext.choice == RNAEXT_TRNA) {
    add_trna(*record_of<TrnaExt>(rna.ext));
  } else if (rna.ext.value.pointer_value && rna.ext.choice == RNAEXT_GEN) {
    const auto& general = *record_of<RNAGen>(rna.ext);
    AddOneFtableQual("ncRNA_class", view(general.class_));
    AddOneFtableQual("product", view(general.product));
    for (const RNAQual& own : each(general.quals))
      AddOneFtableQual(std::string(view(own.qual)), view(own.val));
  }
  Bioseq* product = loaded_product(feature_);
  add_product_id("transcript_id", product);
  if (!product || !is_genome_of_set()) return;
  const auto coding = features_on(product, SEQFEAT_CDREGION).list();
  const Bioseq* protein = coding.size() == 1 ? loaded_product(*coding[0].feature) : nullptr;
  if (protein) AddOneFtableQual("protein_id", SeqIdWriteForTable(protein->id, job_, false));
}

void TableWriter::add_data() {
  const SeqFeatData& data = feature_.data;
  const int32_t number = data.value.int_value;
  if (!data.value.pointer_value) return;
  switch (data.choice) {
    case SEQFEAT_GENE:
      return add_gene(*record_of<GeneRef>(data));
    case SEQFEAT_CDREGION:
      return add_coding_region(*record_of<CdRegion>(data));
    case SEQFEAT_RNA:
      return add_rna(*record_of<RnaRef>(data));
    case SEQFEAT_PROT:
      add_protein(*record_of<ProtRef>(data));
      AddOneFtableQual("prot_note", view(feature_.comment));
      return add_product_id("protein_id", loaded_product(feature_));
    case SEQFEAT_REGION:
      return AddOneFtableQual("region_name", view(record_of<char>(data)));
    case SEQFEAT_HET:
      return AddOneFtableQual("heterogen", view(record_of<char>(data)));
    case SEQFEAT_BOND:
      return AddOneFtableQual("bond_type", view(bond_name(number)));
    case SEQFEAT_SITE:
      return AddOneFtableQual("site_type", view(site_name(number)));
    case SEQFEAT_PSEC_STR:
      return AddOneFtableQual("sec_str_type", view(structure_name(number)));
    case SEQFEAT_BIOSRC:
      text_ += PrintBioSourceFtableEntry(*record_of<BioSource>(data));
      return;
  }
}

std::string go_line(const GoTerm& term) {
  std::string line = cell(term.text) + "|" + term.id + "|";
  line += term.literature_number ? std::to_string(term.literature_number) : term.reference;
  line += "|" + term.evidence;
  line.resize(line.find_last_not_of('|') + 1);
  return line;
}

void TableWriter::PrintFTUserObj(const UserObject& object) {
  if (is_type(object, "GeneOntology")) {
    for (const UserField& field : each(object.data)) {
      const char* name = has_label(field, "Process")     ? "go_process"
                         : has_label(field, "Component") ? "go_component"
                         : has_label(field, "Function")  ? "go_function"
                                                         : nullptr;
      if (!name) continue;
      for (const GoTerm& term : go_terms(&field)) AddOneFtableQual(name, go_line(term));
    }
  }
  const Nomenclature names = read_nomenclature(object);
  if (has_text(names.symbol)) {
    AddOneFtableQual("nomenclature",
                     names.status + "|" + names.symbol + "|" + names.name + "|" + names.source);
  }
}

void TableWriter::add_cross_references(const ValNode* tags) {
  for (const ValNode& node : each(tags)) {
    const auto* tag = record_of<Dbtag>(&node);
    if (tag && has_text(view(tag->db)) && tag->tag) {
      AddOneFtableQual("db_xref", std::string(tag->db) + ":" + number_text(tag->tag));
    }
  }
}

std::string TableWriter::write() {
  std::string key(view(FindKeyFromFeatDefType(context_.subtype, false)));
  if (key == "Gene") key = "gene";
  if (key == "Src") key = "source";
  text_ = PrintFtableIntervals(sequence_, feature_.location, has_text(key) ? key : "???");
  pseudo_ = feature_.pseudo;
  add_data();
  if (pseudo_) flag("pseudo");
  if (const GeneRef* gene = SeqMgrGetGeneXref(&feature_)) {
    if (SeqMgrGeneIsSuppressed(gene)) {
      AddOneFtableQual("gene", "-");
    } else {
      AddOneFtableQual("gene", view(gene->locus));
      AddOneFtableQual("locus_tag", view(gene->locus_tag));
    }
  }
  AddOneFtableQual("note", view(feature_.comment));
  if (feature_.exp_ev == 1) AddOneFtableQual("evidence", "experimental");
  if (feature_.exp_ev == 2) AddOneFtableQual("evidence", "not_experimental");
  if (has_text(view(feature_.except_text))) {
    AddOneFtableQual("exception", feature_.except_text);
  } else if (feature_.except) {
    flag("exception");
  }
  for (const VQQual& own : each(feature_.qual))
    AddOneFtableQual(std::string(view(own.qual)), view(own.val));
  for (UserObject* first : {feature_.ext, feature_.exts}) {
    VisitUserObjectsInUop(first, this, [](UserObject* object, void* data) {
      static_cast<TableWriter*>(data)->PrintFTUserObj(*object);
    });
  }
  add_cross_references(more_references_);
  add_cross_references(feature_.dbxref);
  return std::move(text_);
}

}  // namespace

std::string PrintFtableIntervals(Bioseq* sequence, const SeqLoc* location, const std::string& key) {
  if (!location) return "";
  if (location->choice == SEQLOC_PNT) {
    const auto& point = *record_of<SeqPnt>(location);
    const bool is_site = point.fuzz && point.fuzz->choice == FUZZ_LIM && point.fuzz->a == LIM_TR;
    PlaceInBioseq place;
    if (is_site) place = find_in_bioseq({point.point, point.id}, sequence);
    const int64_t before = int64_t{place.offset} + (place.turned ? 0 : 1);
    if (before > 0) {
      return std::to_string(before) + "^\t" + std::to_string(before + 1) + "\t" + key + "\n";
    }
  }
  std::string text;
  for (const SeqLoc& part : parts_of(location)) {
    const int32_t start = GetOffsetInBioseq(&part, sequence, OFFSET_BIO_START);
    const int32_t stop = GetOffsetInBioseq(&part, sequence, OFFSET_BIO_STOP);
    if (start < 0 || stop < 0) continue;
    bool partial5 = false, partial3 = false;
    CheckSeqLocForPartial(&part, &partial5, &partial3);
    const bool is_first = text.empty();
    text += end_text(start, partial5, '<') + "\t" + end_text(stop, partial3, '>');
    text += is_first ? "\t" + key + "\n" : "\n";
  }
  return text;
}

std::string PrintFtableLocAndQuals(FFJob& job, Bioseq* sequence, const SeqFeat& feature,
                                   const FeatureIndexContext& context) {
  return TableWriter(job, sequence, feature, context).write();
}

std::string PrintBioSourceFtableEntry(const BioSource& source) {
  std::string text;
  const auto add = [&](const char* name, std::string_view value) {
    if (!name) return;
    text += "\t\t\t" + std::string(name);
    if (has_text(value)) text += "\t" + cell(value);
    text += "\n";
  };
  const OrgRef* organism = source.org;
  if (organism && has_text(view(organism->taxname))) add("organism", organism->taxname);
  for (const OrgMod& mod : each(organism && organism->orgname ? organism->orgname->mod : nullptr)) {
    add(modifier_name(mod.subtype), view(mod.subname));
  }
  for (const SubSource& sub : each(source.subtype)) {
    add(subsource_name(sub.subtype), view(sub.name));
  }
  return text;
}

}  // namespace quorl
