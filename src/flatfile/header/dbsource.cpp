// The DBSOURCE block of a protein: the nucleotides that code for it, or the database that it comes
// from.
#include <algorithm>
#include <vector>

#include "flatfile/blocks.h"
#include "flatfile/items.h"
#include "flatfile/text/links.h"
#include "objects/database_blocks.h"
#include "objects/entry.h"
#include "objects/features/feature.h"
#include "objects/ids/seqid.h"
#include "objects/sequence.h"
#include "objmgr/entries.h"
#include "objmgr/kx_cache.h"
#include "search_api/report/report_links.h"
#include "seqaccess/features/placement.h"
#include "seqaccess/ids/accession_class.h"
#include "seqaccess/ids/display_label.h"
#include "seqaccess/locations/seqloc.h"

namespace quorl {

namespace {

// An identifier in words: "embl locus HSABC, accession X12345.1".
struct NamedId {
  std::string before, accession, after;
  bool empty() const { return before.empty() && accession.empty(); }
};

NamedId pdb_name(const PDBSeqId& id) {
  std::string text;
  const auto add = [&](const std::string& part) { text += (text.empty() ? "" : ", ") + part; };
  if (has_text(view(id.mol))) add("molecule " + std::string(id.mol));
  if (id.chain) add("chain " + std::to_string(id.chain));
  const std::string release = asn2vq_PrintDate(id.rel);
  if (!release.empty()) add("release " + release);
  return text.empty() ? NamedId() : NamedId{"pdb: " + text + ";", "", ""};
}

NamedId WriteDbsourceID(const SeqId& id) {
  switch (id.choice) {
    case SEQID_LOCAL: {
      const auto& local = *record_of<ObjectId>(&id);
      const bool has_name = has_text(view(local.str)) || local.id > 0;
      return has_name ? NamedId{number_text(&local), "", ""} : NamedId();
    }
    case SEQID_KX:
      return {"kx: " + std::to_string(id.data.int_value), "", ""};
    case SEQID_PDB:
      return pdb_name(*record_of<PDBSeqId>(&id));
  }
  const TextSeqId* text = id.choice == SEQID_NAMED_ANNOT_TRACK ? nullptr : text_id(&id);
  if (!text) return {};
  NamedId name;
  const char* separator = "";
  switch (id.choice) {
    case SEQID_EMBL:
      name.before = "embl ";
      separator = ",";
      break;
    case SEQID_SWISSPROT:
      name.before = "UniProtKB: ";
      separator = ",";
      break;
    case SEQID_PIR:
      name.before = "UniProtKB: ";
      break;
    case SEQID_OTHER:
      name.before = "TOVLITH: ";
      break;
    case SEQID_PRF:
      name.before = "prf: ";
      break;
  }
  const bool has_name = has_text(view(text->name)), has_accession = has_text(view(text->accession));
  if (!has_name && !has_accession) return {};
  if (has_name) name.before += "locus " + std::string(text->name);
  if (has_accession) {
    if (has_name) name.before += std::string(separator) + " ";
    name.before += "accession ";
    name.accession = text->accession;
    if (text->version > 0 && id.choice != SEQID_SWISSPROT) {
      name.accession += "." + std::to_string(text->version);
    }
  }
  if (has_text(view(text->release)) && id.choice != SEQID_SWISSPROT) {
    name.after = " release " + std::string(text->release);
  }
  if (id.choice == SEQID_PIR || id.choice == SEQID_SWISSPROT || id.choice == SEQID_PRF) {
    name.after += ";";
  }
  return name;
}

std::string print_date(const Date* date) {
  std::string text = asn2vq_PrintDate(date);
  if (!text.empty() && !text.ends_with('.')) text += ".";
  return text + "\n";
}

std::string joined(const ValNode* texts, const char* separator) {
  std::string all;
  for (const ValNode& node : each(texts)) {
    const std::string_view text = view(record_of<char>(&node));
    if (has_text(text)) (all += all.empty() ? "" : separator) += text;
  }
  return all;
}

class SourceWriter {
 public:
  SourceWriter(FFWork& work, Paragraph& text) : work_(work), job_(work.job), text_(text) {}

  bool write() {
    const SeqId* own = source_id(work_.bioseq->id);
    if (!own) return false;
    const SeqId* last = own;
    switch (own->choice) {
      case SEQID_PIR:
      case SEQID_SWISSPROT:
      case SEQID_PRF:
      case SEQID_PDB:
        add_id(*own);
        break;
      case SEQID_LOCAL:
      case SEQID_PATENT:
      case SEQID_NAMED_ANNOT_TRACK:
        break;
      case SEQID_GENERAL:
        if (!view(record_of<Dbtag>(own)->db).starts_with("PID")) break;
        [[fallthrough]];
      default:
        last = add_coding_sequences(*own);
    }
    add_block_of(last->choice);
    return has_id_;
  }

 private:
  void add_id(const SeqId& id) {
    const NamedId name = WriteDbsourceID(id);
    if (name.empty()) return;
    text_.FFAddOneString(name.before, Tildes::classic, Quotes::to_apostrophes);
    if (!name.accession.empty()) FF_www_dbsource(name.accession, id);
    text_.FFAddOneString(name.after, Tildes::classic, Quotes::to_apostrophes).add("\n");
    has_id_ = true;
  }

  void FF_www_dbsource(const std::string& shown, const SeqId& id) {
    const std::string accession(view(text_id(&id)->accession));
    if (!job_.html) {
      text_.add(shown);
    } else if (id.choice == SEQID_SWISSPROT) {
      text_.add_link(page_address(job_, Page::protein_database, MakeURLSafe(accession)), shown);
    } else {
      FF_www_nuc_or_prot_id(job_, text_, shown, GetKXForSeqId(&id),
                            IS_ntdb_accession(accession.c_str()));
    }
  }

  // Each sequence that the coding region, or the protein that this one was cut from, lies on.
  const SeqId* add_coding_sequences(const SeqId& own) {
    const SeqFeat* maker = SeqMgrGetCDSgivenProduct(work_.bioseq, nullptr);
    if (!maker) maker = SeqMgrGetPROTgivenProduct(work_.bioseq, nullptr);
    const SeqLoc* location = maker ? maker->location : nullptr;
    const SeqId* last = &own;
    if (!location) {
      add_id(own);
      return last;
    }
    // In a larger record the coding sequence should be at hand; then nobody knows which one it is.
    const SeqEntry* top = top_entry_of(work_.bioseq);
    const bool is_alone = top && top->choice == ENTRY_SEQ;
    if (!is_alone && !BioseqFindFromSeqLoc(location)) return last;
    std::vector<const SeqId*> written;
    for (const SeqLoc& part : parts_of(location)) {
      const SeqId* id = SeqLocId(&part);
      const bool is_there = std::any_of(written.begin(), written.end(),
                                        [&](const SeqId* other) { return SeqIdMatch(id, other); });
      if (!id || is_there) continue;
      written.push_back(id);
      const Bioseq* sequence = BioseqFind(id);
      const Owned<SeqId, SeqIdSetFree> known(
          !sequence && id->choice == SEQID_KX ? GetSeqIdForKX(id->data.int_value) : nullptr);
      const SeqId* ids = sequence ? sequence->id : known.get();
      const SeqId* best = ids ? source_id(ids) : id;
      add_id(best ? *best : *id);
      if (sequence && best) last = best;
    }
    return last;
  }

  void add_block_of(uint8_t kind) {
    switch (kind) {
      case SEQID_PIR:
        return AddPIRBlock();
      case SEQID_SWISSPROT:
        return AddSPBlock();
      case SEQID_PRF:
        return AddPRFBlock();
      case SEQID_PDB:
        return AddPDBBlock();
    }
  }
  // Fields, each on a line of its own; the last one ends with a period.
  void field(const char* label, std::string_view value) {
    if (has_text(value))
      begin_field(label).FFAddOneString(value, Tildes::keep, Quotes::to_apostrophes);
  }
  FFString& begin_field(const char* label) {
    if (has_field_) text_.add(";\n");
    has_field_ = true;
    return text_.add(label);
  }
  // What has no text leaves its place empty.
  template <class Add>
  void add_references(const SeqId* ids, Add add) {
    if (ids) begin_field("xrefs: ");
    for (const SeqId& id : each(ids)) {
      add(id);
      if (id.next) text_.add(", ");
    }
  }
  void add_reference(const SeqId& id) {
    const int32_t number = id.choice == SEQID_KX ? id.data.int_value : 0;
    std::string name = number ? accession_of_number(number) : "";
    if (name.empty()) name = single_id_text(id, SEQID_TEXT_ACC_VERSION);
    const bool is_nucleotide = IS_ntdb_accession(name.substr(0, name.find('.')).c_str());
    if (number > 0) {
      FF_www_nuc_or_prot_id(job_, text_, name, number, is_nucleotide);
    } else {
      text_.add(name);
    }
  }
  void add_reference_with_kind(const SeqId& id) {
    const char* word = kind_word(id.choice);
    if (word) text_.add(word).add(single_id_text(id, SEQID_TEXT_ACC_VERSION));
  }
  static const char* kind_word(uint8_t choice) {
    switch (choice) {
      case SEQID_MARDECK:
        return "mardeck ";
      case SEQID_EMBL:
        return "embl ";
      case SEQID_PIR:
      case SEQID_SWISSPROT:
        return "UniProtKB ";
      case SEQID_KX:
        return "kx: ";
      case SEQID_DDBJ:
        return "ddbj ";
      case SEQID_PRF:
        return "prf ";
      default:
        return nullptr;
    }
  }

  void AddSPBlock();
  void AddPIRBlock();
  void AddPRFBlock();
  void AddPDBBlock();

  FFWork& work_;
  FFJob& job_;
  Paragraph& text_;
  bool has_id_ = false, has_field_ = false;
};

void SourceWriter::AddSPBlock() {
  const auto block = first_descriptor<SPBlock>(work_.bioseq, DESCR_SP);
  if (!block) return;
  if (block->class_ == 1) text_.add("class: standard.\n");
  if (block->class_ == 2) text_.add("class: preliminary.\n");
  if (block->extra_acc) text_.add("extra accessions:").add(joined(block->extra_acc, ",")).add("\n");
  if (block->imeth) text_.add("seq starts with Met");
  if (block->plasnm) text_.add("plasmid:").add(joined(block->plasnm, ",")).add(",");
  if (block->created) text_.add("created: ").add(print_date(block->created));
  if (block->sequpd) text_.add("sequence updated: ").add(print_date(block->sequpd));
  if (block->annotupd) text_.add("annotation updated: ").add(print_date(block->annotupd));
  add_references(block->seqref, [&](const SeqId& id) { add_reference(id); });
  bool is_first = true;
  for (const ValNode& node : each(block->dbref)) {
    const auto* tag = record_of<Dbtag>(&node);
    if (!tag || !tag->tag) continue;
    std::string value = number_text(tag->tag);
    for (const std::string_view prefix : {"GO:", "MGI:", "HGNC:"}) {
      if (value.starts_with(prefix)) value.erase(0, prefix.size());
    }
    text_.add(is_first ? "\nxrefs (non-sequence databases): " : ", ");
    FF_www_db_xref(job_, text_, view(tag->db), value, work_.bioseq);
    is_first = false;
  }
}

void SourceWriter::AddPIRBlock() {
  const auto block = first_descriptor<PirBlock>(work_.bioseq, DESCR_PIR);
  if (!block) return;
  // The marks between these fields stand on lines of their own.
  const auto line = [&](const char* label, const char* value) {
    field(label, view(value));
    if (has_text(view(value))) text_.add("\n");
  };
  line("host:", block->host);
  line("source: ", block->source);
  line("summary: ", block->summary);
  line("genetic: ", block->genetic);
  line("includes: ", block->includes);
  line("placement: ", block->placement);
  line("superfamily: ", block->superfamily);
  line("xref: ", block->cross_reference);
  line("PIR dates: ", block->date);
  if (block->had_punct) begin_field("punctuation in sequence");
  add_references(block->seqref, [&](const SeqId& id) { add_reference_with_kind(id); });
  text_.add(".");
}

void SourceWriter::AddPRFBlock() {
  const auto block = first_descriptor<PrfBlock>(work_.bioseq, DESCR_PRF);
  if (!block || !block->extra_src) return;
  const PrfExtraSrc& source = *block->extra_src;
  field("host:", view(source.host));
  field("part: ", view(source.part));
  field("state: ", view(source.state));
  field("strain: ", view(source.strain));
  field("taxonomy: ", view(source.taxon));
  text_.add(".");
}

void SourceWriter::AddPDBBlock() {
  const auto block = first_descriptor<PdbBlock>(work_.bioseq, DESCR_PDB);
  if (!block) return;
  field("deposition: ", asn2vq_PrintDate(block->deposition));
  field("class: ", view(block->class_));
  field("source: ", joined(block->source, ", "));
  field("Exp. method: ", view(block->exp_method));
  if (block->replace) {
    field("ids replaced: ", joined(block->replace->ids, ", "));
    field("replacement date: ", asn2vq_PrintDate(block->replace->date));
  }
  text_.add(".");
}

}  // namespace

void AddDbsourceBlock(FFWork& work) {
  Paragraph text = work.job.FFStartPrint({.label = "DBSOURCE", .code_again = false});
  const size_t start = text.size();
  if (!SourceWriter(work, text).write()) text.add("UNKNOWN");
  if (work.exchange()) work.exchange()->set(&VQSeq::source_db, one_line(text.text().substr(start)));
  Asn2vqAddBlock(work, BLOCK_DBSOURCE, {}, text.FFEndPrint());
}

}  // namespace quorl
